#include "platform/codecs/Conversion.h"
#include "platform/pixels/PixelRows.h"
#include "platform/pixels/PixelServices.h"

namespace TovixIMG {

using namespace TovixPixels;
using ImportLib::ExportOptions;

namespace {

bool Writes(const Codec::Format& format, Layout layout) {
    return std::ranges::find(format.layouts, layout) != format.layouts.end();
}

bool KeepsTransparency(const Codec::Format& format, const ExportOptions& options) {
    return options.transparent && !options.sourceHadNoAlpha && format.caps.transparentFormats;
}

bool HasAlpha(const View& view) { return view.alphaCounts && (Describe(view.layout).alpha || view.alpha); }

// Can the transparent index, grey or colour go into the file as such?
bool KeepsMark(const Codec::Format& format, Layout layout) {
    if (IsPalette(layout))
        return format.caps.transparentFormats & Kernel::SupportedFormat::Pal8;
    return format.keepsKeys && !IsWide(layout);
}

// What loses least where a layout cannot be written. Every format has Pal8 or Bgr24.
Layout NextBest(Layout layout) {
    switch (layout) {
    case Layout::Pal1:
        return Layout::Pal2;
    case Layout::Pal2:
        return Layout::Pal4;
    case Layout::Pal4:
    case Layout::Grey8:
    case Layout::Bgr24:
    case Layout::Bgr32:
        return Layout::Pal8;
    case Layout::Grey16:
        return Layout::Grey8;
    case Layout::Rgb48:
        return Layout::Bgr48;
    case Layout::Rgb64:
    case Layout::GreyA32:
        return Layout::Bgr64;
    case Layout::Cmyk32A8:
        return Layout::Cmyka40;
    default:
        return Describe(layout).alpha ? Layout::Bgr32 : Layout::Bgr24;
    }
}

// Greys become a palette where they must, and what will not be written is forgotten.
Picture Relabel(Picture picture, const Codec::Format& format, const ExportOptions& options) {
    View& view = picture.view;
    if (view.layout == Layout::Grey8 && !Writes(format, Layout::Grey8)) {
        view.layout  = Layout::Pal8;
        view.palette = GreyPalette(8);
    }
    view.palette = view.UsablePalette();
    if (options.sourceHadNoAlpha)
        view.alphaCounts = false;

    const bool keeps = KeepsTransparency(format, options);
    if (!keeps || !view.alphaCounts ||
        view.transparentIndex >= 1 << std::min<int>(Describe(view.layout).bitsPerPixel, 8))
        view.transparentIndex = -1;
    if (!keeps || view.HasTransparency() || Describe(view.layout).alpha || IsPalette(view.layout) ||
        IsInk(view.layout))
        picture.keyColour.reset();
    return picture;
}

Layout ChooseLayout(const Picture& picture, const Codec::Format& format, const ExportOptions& options) {
    Layout layout = picture.view.layout;
    if (!KeepsTransparency(format, options))
        layout = HasAlpha(picture.view) ? WithoutAlpha(WithAlpha(layout)) : WithoutAlpha(layout);
    else if (HasAlpha(picture.view) || (picture.HasTransparency() && !KeepsMark(format, layout)))
        layout = WithAlpha(layout);

    // Before deep colours are narrowed, the other order of their channels is tried.
    while (!Writes(format, layout)) {
        const Layout twin = layout == Layout::Bgr48 ? Layout::Rgb48 : Layout::Rgb64;
        const bool   deep = layout == Layout::Bgr48 || layout == Layout::Bgr64;
        layout            = deep && Writes(format, twin) ? twin : NextBest(layout);
    }
    return layout;
}

View Converted(const Picture& picture, Layout layout) {
    View shape    = {layout, picture.view.width, picture.view.height};
    shape.palette = picture.view.palette;
    View view     = NewPixels(shape);
    if (!view.IsEmpty())
        CopyAsSeen(view, picture);
    if (!Describe(layout).alpha)
        view.transparentIndex = picture.view.transparentIndex;
    return view;
}

View OnWhite(const Picture& picture) {
    const View view = Converted(picture, WithAlpha(picture.view.layout));
    Kernel::BlendMatteWithAlpha(view, IsInk(view.layout) ? 0 : RGB(255, 255, 255));
    return view;
}

// Into a palette made for it, whose last entry stands for what is less than half opaque
View Quantised(const Picture& picture) {
    constexpr int entries = 256;
    const View    colours = Converted(picture, Layout::Rgb32);
    const auto    isClear = [](uint64_t word) { return Channel(Colour32(word), 3) < 128; };
    const bool    anyClear =
        !ScanStored(colours, [&](auto words) { return std::ranges::none_of(words, isClear); });

    Kernel::CQuantizer quantizer(entries - anyClear, 8);
    ScanStored(colours, [&](auto words) {
        for (const uint64_t word : words)
            if (!isClear(word))
                quantizer.AddColour(DWORD(word), 1);
        return true;
    });
    RGBQUAD palette[entries] = {};
    quantizer.SetColourTable(palette);
    int clear = entries - anyClear;
    while (clear > 1 && TovixPixels::ToColour(palette[clear - 1]) == 0) // black, and needed, is the first
        --clear;

    View shape    = {Layout::Pal8, colours.width, colours.height};
    shape.palette = palette;
    View indices  = NewPixels(shape);
    if (indices.IsEmpty())
        return {};
    View visible    = indices;
    visible.palette = indices.palette.first(clear);
    indices.palette = indices.palette.first(clear + anyClear);
    Kernel::CopyPixels(visible, colours);
    if (anyClear) {
        StoredPass(indices, colours,
                   [&](uint64_t index, uint64_t word) { return isClear(word) ? clear : index; });
        indices.transparentIndex = clear;
    }
    return indices;
}

} // namespace

Layout PlanExport(const Picture& picture, const Codec::Format& format, const ExportOptions& options) {
    return ChooseLayout(Relabel(picture, format, options), format, options);
}

Picture Export(const Picture& original, const Codec::Format& format, const ExportOptions& options) {
    Picture      picture = Relabel(original, format, options);
    const Layout layout  = ChooseLayout(picture, format, options);
    if (HasAlpha(picture.view) && !KeepsTransparency(format, options))
        picture.view = OnWhite(picture);

    const View& view = picture.view;
    if (IsPalette(layout) && (!IsPalette(view.layout) || HasAlpha(view)))
        picture.view = Quantised(picture);
    else if (layout != view.layout || (Describe(layout).alpha && (view.alpha || !view.alphaCounts)))
        picture.view = Converted(picture, layout);

    if (Describe(layout).alpha || IsPalette(layout))
        picture.keyColour.reset();
    return picture;
}

} // namespace TovixIMG
