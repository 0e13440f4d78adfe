#include "platform/codecs/Conversion.h"
#include "platform/pixels/PixelRows.h"
#include "platform/pixels/PixelServices.h"

#include <cstring>

namespace TovixIMG {

using namespace TovixPixels;

namespace {

// Colours blue first, in channels of whole bytes
Layout Canonical(Layout layout, bool allowWide) {
    const LayoutInfo& info = Describe(layout);
    if (IsPalette(layout) || IsInk(layout))
        return layout;
    const bool   wide   = allowWide && IsWide(layout);
    const Layout opaque = info.model == Model::Grey ? (wide ? Layout::Grey16 : Layout::Grey8)
                                                    : (wide ? Layout::Bgr48 : Layout::Bgr24);
    return info.alpha ? WithAlpha(opaque) : opaque;
}

// One row of means over cells of the band's height and so many columns. Colours weigh as much as they show,
// so that what is hidden does not bleed into the edges.
template <class Sample>
void AverageBand(BYTE* row, int width, const View& band, int cellWidth) {
    constexpr int mostChannels = 5;
    const int     channels     = Describe(band.layout).bitsPerPixel / (8 * sizeof(Sample));
    const int     colours      = channels - Describe(band.layout).alpha;
    const int     area         = cellWidth * band.height;

    for (int x = 0; x < width; ++x, row += channels * sizeof(Sample)) {
        uint64_t sums[mostChannels] = {}, weights = 0;
        for (int y = 0; y < band.height; ++y) {
            const Sample* pixel =
                reinterpret_cast<const Sample*>(band.Row(y)) + size_t(x) * cellWidth * channels;
            for (int i = 0; i < cellWidth; ++i, pixel += channels) {
                const uint64_t weight = colours < channels ? pixel[colours] : 1;
                weights += weight;
                for (int channel = 0; channel < colours; ++channel)
                    sums[channel] += pixel[channel] * weight;
            }
        }
        Sample mean[mostChannels] = {};
        for (int channel = 0; channel < colours && weights; ++channel)
            mean[channel] = Sample((sums[channel] + weights / 2) / weights);
        if (colours < channels)
            mean[colours] = Sample((weights + area / 2) / area);
        std::memcpy(row, mean, channels * sizeof(Sample));
    }
}

void Average(const View& to, const Picture& from, int cellWidth, int cellHeight) {
    const auto average = IsWide(to.layout) ? AverageBand<WORD> : AverageBand<BYTE>;
    const bool asItIs  = to.layout == from.view.layout && from.view.alphaCounts;
    ParallelRows(to.height, int64_t(from.view.width) * cellHeight, [&](int top, int bottom) {
        const View converted = asItIs ? View() : NewPixels({to.layout, from.view.width, cellHeight});
        if (!asItIs && converted.IsEmpty())
            throw std::bad_alloc();
        for (int y = top; y < bottom; ++y) {
            const View band = RowsOf(from.view, y * cellHeight, cellHeight);
            if (!asItIs)
                CopyAsSeen(converted, {band, from.keyColour});
            average(to.Row(y), to.width, asItIs ? band : converted, cellWidth);
        }
    });
}

// Whether the means of its colours are greys too
bool HasOnlyGreys(const View& indexed) {
    return std::ranges::all_of(indexed.UsablePalette(), [](const RGBQUAD& entry) {
        return entry.rgbRed == entry.rgbGreen && entry.rgbGreen == entry.rgbBlue;
    });
}

Picture Opaque(Picture picture) {
    picture.keyColour.reset();
    picture.view.transparentIndex = -1;
    picture.view.alphaCounts      = !Describe(picture.view.layout).alpha;
    return picture;
}

} // namespace

ImportLib::Info DescribePicture(const Picture& picture) {
    const View& view = picture.view;
    return {.width          = view.width,
            .height         = view.height,
            .xResolution    = picture.xResolution,
            .yResolution    = picture.yResolution,
            .bitsPerPixel   = Describe(view.layout).bitsPerPixel,
            .bitsPerChannel = Describe(view.layout).bitsPerChannel,
            .colourOrder    = GetColourOrder(view.layout)};
}

Picture PlanImport(const Picture& stored, const ImportLib::ImportOptions& options, int halvings) {
    Picture plan = options.makeOpaque ? Opaque(stored) : stored;
    View&   view = plan.view;

    // Indices have no mean, and the nearest entry would turn thin lines and fine screens into black or white.
    const bool forced  = options.forceAlpha && GetColourOrder(view.layout) == Kernel::ColourOrder::Bgr;
    const bool indexed = IsPalette(view.layout);
    const bool mixed   = forced || halvings > 0 || (indexed && !options.keepPalette);
    const bool toGreys =
        indexed && mixed && !forced && options.keepPalette && !plan.HasTransparency() && HasOnlyGreys(view);

    Layout layout = toGreys            ? Layout::Pal8
                    : indexed && mixed ? Layout::Bgr24
                                       : Canonical(view.layout, options.allow16Bits);
    if (forced || (mixed && plan.HasTransparency())) {
        layout = WithAlpha(layout);
        plan.keyColour.reset();
        view.transparentIndex = -1;
    }

    View shape{layout, std::max(view.width >> halvings, 1), std::max(view.height >> halvings, 1)};
    shape.transparentIndex = view.transparentIndex;
    if (IsPalette(layout) && !toGreys)
        shape.palette = view.palette;
    view = shape;
    return plan;
}

void Import(const View& to, const Picture& stored, int halvings, const ImportLib::ImportOptions& options) {
    const Picture from       = options.makeOpaque ? Opaque(stored) : stored;
    const int     cellWidth  = std::min(1 << halvings, from.view.width);
    const int     cellHeight = std::min(1 << halvings, from.view.height);
    View          target     = to;
    if (halvings > 0 && to.layout == Layout::Pal8) // its palette is that of all greys
        target.layout = Layout::Grey8;
    if (halvings == 0)
        CopyAsSeen(to, from);
    else
        Average(target, from, cellWidth, cellHeight);
}

} // namespace TovixIMG
