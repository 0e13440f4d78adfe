#include "platform/pixels/Formats.h"

#include "platform/pixels/View.h"

#include <algorithm>
#include <optional>
#include <tuple>

namespace Kernel {

using TovixPixels::Layout;
using TovixPixels::Model;

namespace {

// The bits that tell the shades of a pixel apart: of one channel, or of a palette's index
int ShadeBits(Layout layout) {
    const TovixPixels::LayoutInfo& info = Describe(layout);
    if (info.model == Model::Palette)
        return info.bitsPerPixel;
    return layout == Layout::Rgb16 || layout == Layout::Bgr16 ? 5 : info.bitsPerChannel;
}

// What a conversion costs, the worst first: colour, alpha, depth, a change of model, wasted room, byte order
auto Loss(Layout fromLayout, Layout toLayout) {
    const TovixPixels::LayoutInfo &from = Describe(fromLayout), &to = Describe(toLayout);

    // A conversion builds no palette, so colours are kept only by a layout that stores them.
    int colour = 0;
    if (from.model != Model::Grey && to.model == Model::Grey)
        colour = 2;
    else if (from.model != Model::Grey && to.model == Model::Palette)
        colour = 1;
    const int needed = from.model == Model::Palette && to.model != Model::Palette ? 8 : ShadeBits(fromLayout);
    return std::tuple(colour, from.alpha && !to.alpha, std::max(0, needed - ShadeBits(toLayout)),
                      IsInk(fromLayout) != IsInk(toLayout), to.bitsPerPixel, from.model != to.model);
}

} // namespace

SupportedFormat::Type SupportedFormat::operator&(Type format, Type mask) {
    const auto common = Type(DWORD(format) & DWORD(mask));
    return format == Pal4 && common != Pal4 ? None : common;
}

bool HasAlpha(SupportedFormat::Type format) { return DWORD(format) & DWORD(SupportedFormat::withAlpha); }

SupportedFormat::Type NearestSupportedFormat(SupportedFormat::Type format, SupportedFormat::Type mask) {
    if (TovixPixels::GetLayout(format) != Layout::None && (format & mask))
        return format;
    const Layout from =
        TovixPixels::GetLayout(format) == Layout::None ? Layout::Bgr24 : TovixPixels::GetLayout(format);
    std::optional<Layout> best;
    for (int number = 1; number < int(std::size(TovixPixels::layoutInfos)); ++number) {
        const auto to = Layout(number);
        if (to != Layout::Cmyk32A8 && (GetFormat(to) & mask) && (!best || Loss(from, to) < Loss(from, *best)))
            best = to;
    }
    return GetFormat(best.value_or(Layout::None));
}

BMFORMAT GetBitmapFormat(SupportedFormat::Type format) {
    switch (format) {
    case SupportedFormat::Bgr24:
        return BM_RGBTRIPLETS;
    case SupportedFormat::Rgb24:
        return BM_BGRTRIPLETS;
    case SupportedFormat::Bgr32:
        return BM_xRGBQUADS;
    case SupportedFormat::Rgb32:
        return BM_xBGRQUADS;
    case SupportedFormat::Cmyk32:
        return BM_KYMCQUADS;
    case SupportedFormat::Cmyka40:
        return BM_KYMCA40;
    case SupportedFormat::Bgr48:
        return BM_BGR48;
    case SupportedFormat::Rgb48:
        return BM_RGB48;
    case SupportedFormat::Bgr64:
        return BM_BGRA64;
    case SupportedFormat::Rgb64:
        return BM_RGBA64;
    default:
        return BM_NONE;
    }
}

} // namespace Kernel
