#include "src/bitmaps/SupportedFormats.h"

#include "platform/pixels/PixelServices.h"
#include "src/bitmaps/CMYKBitmap.h"
#include "src/bitmaps/LtBitmap.h"
#include "src/bitmaps/MonoBitmap.h"
#include "src/pixelops/Alpha.h"
#include "src/pixelops/Conversion.h"

namespace TovixGDI {

using namespace pixels;
namespace Format = Kernel::SupportedFormat;

namespace {

constexpr COLORREF white = RGB(255, 255, 255);

Kernel::CPtr<CBitmap> MakeBitmap(Layout layout, int width, int height) {
    const int depth = Describe(layout).bitsPerPixel;
    switch (Describe(layout).model) {
    case Model::Grey:
        return Kernel::MakePtr<CMonoBitmap>(width, height, depth, GetColourOrder(layout));
    case Model::Cmyk:
        return Kernel::MakePtr<CCMYKBitmap>(width, height, depth);
    case Model::Palette:
        return Kernel::MakePtr<CLtBitmap>(width, height, depth, Kernel::ColourOrder::Rgb, false);
    default:
        return Kernel::MakePtr<CLtBitmap>(width, height, depth, GetColourOrder(layout), false);
    }
}

// The colour that transparent pixels read as. The bitmap's own word may name an index, or only lie near an
// entry.
COLORREF KeyOf(const CBitmap& source, const View& view) {
    const auto palette = view.UsablePalette();
    if (size_t(view.transparentIndex) < palette.size())
        return ToColour(palette[view.transparentIndex]);
    COLORREF key = 0;
    source.GetTransparencyColour(key);
    return key;
}

// Answers whether the pixels are there.
bool Fill(CBitmap& target, const CBitmap& source, bool makeOpaque, bool keepAlpha, COLORREF background) {
    const View from        = source.GetSourceView();
    const bool hasAlpha    = Kernel::HasAlpha(Kernel::GetImageType(target));
    bool       transparent = source.IsTransparent();
    bool       filled;
    if (source.IsTransparentIndexed()) {
        filled      = ConvertWithColourKey(target, from, {.key = KeyOf(source, from)});
        transparent = true;
    } else if (transparent && !(keepAlpha && hasAlpha)) {
        filled      = ConvertOverBackground(target, from, keepAlpha ? white : background);
        transparent = false;
    } else {
        filled = Kernel::CopyPixels(target, from);
    }
    target.SetTransparent(transparent);
    if (!transparent && hasAlpha && makeOpaque)
        SetAlphaOpaque(target);
    return filled;
}

// Null: the source has no pixels that could be read.
Kernel::CPtr<CBitmap> Convert(const CBitmap& source, Layout layout, bool makeOpaque, bool keepAlpha,
                              COLORREF background) {
    if (source.Width() <= 0 || source.Height() <= 0)
        return nullptr;
    const Kernel::CPtr<CBitmap> target = MakeBitmap(layout, source.Width(), source.Height());
    if (!Fill(*target, source, makeOpaque, keepAlpha, background))
        return nullptr;
    target->SetResolution(source.GetSafeXResolution(), source.GetSafeYResolution());
    return target;
}

// None: the source is to be handed over as it is.
Layout ChooseLayout(const CBitmap& source, Format::Type formats) {
    const Format::Type own = Kernel::GetImageType(source);
    if (own & formats)
        return Layout::None;
    if (source.IsTransparent() && Kernel::HasAlpha(formats))
        formats = formats & Format::withAlpha;
    return GetLayout(Kernel::NearestSupportedFormat(own, formats));
}

} // namespace

Kernel::CPtr<const CBitmap> ReturnSupported(const CBitmap* source, Format::Type formats, bool makeOpaque,
                                            bool keepAlpha, COLORREF background) {
    if (!source || !formats)
        return nullptr;
    const Layout layout = ChooseLayout(*source, formats);
    if (layout == Layout::None)
        return source;
    return Convert(*source, layout, makeOpaque, keepAlpha, background);
}

Kernel::CPtr<CBitmap> CloneToSupported(const CBitmap* source, Format::Type formats, bool makeOpaque,
                                       bool keepAlpha, COLORREF background) {
    if (!source || !formats)
        return nullptr;
    const Layout layout = ChooseLayout(*source, formats);
    return layout == Layout::None ? source->Clone()
                                  : Convert(*source, layout, makeOpaque, keepAlpha, background);
}

} // namespace TovixGDI
