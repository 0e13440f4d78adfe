#include "platform/pixels/View.h"

#include <algorithm>
#include <array>

namespace TovixPixels {

namespace {

namespace Format = Kernel::SupportedFormat;
namespace Order  = Kernel::ColourOrder;

// In the order of the layouts
constexpr Format::Type formats[] = {
    Format::None,   Format::Grey8,   Format::Pal1,    Format::Pal2,   Format::Pal4,  Format::Pal8,
    Format::Rgb16,  Format::Rgb24,   Format::Rgb32,   Format::Bgr16,  Format::Bgr24, Format::Bgr32,
    Format::Cmyk32, Format::Cmyka40, Format::Cmyk32,  Format::Rgb48,  Format::Bgr48, Format::Rgb64,
    Format::Bgr64,  Format::Grey16,  Format::GreyA16, Format::GreyA32};

static_assert(std::size(formats) == std::size(layoutInfos));

template <int steps>
constexpr auto greys = [] {
    std::array<RGBQUAD, steps> ramp;
    for (int i = 0; i < steps; ++i)
        ramp[i] = ToQuad(i * 255 / (steps - 1) * 0x010101);
    return ramp;
}();

} // namespace

Layout GetLayout(int bitsPerPixel, Order::Type order) {
    switch (bitsPerPixel) {
    case 1:
        return Layout::Pal1;
    case 2:
        return Layout::Pal2;
    case 4:
        return Layout::Pal4;
    case 8:
        return order == Order::Grey ? Layout::Grey8 : Layout::Pal8;
    }
    for (int number = 1; number < int(std::size(layoutInfos)); ++number)
        if (layoutInfos[number].bitsPerPixel == bitsPerPixel && GetColourOrder(Layout(number)) == order)
            return Layout(number);
    return Layout::None;
}

Layout GetLayout(Format::Type format) {
    const auto found = std::ranges::find(formats, format);
    return found == std::end(formats) ? Layout::None : Layout(found - formats);
}

Order::Type GetColourOrder(Layout layout) {
    switch (Describe(layout).model) {
    case Model::Grey:
        return Describe(layout).alpha ? Order::GreyAlpha : Order::Grey;
    case Model::Rgb:
        return Order::Rgb;
    case Model::Cmyk:
        return Order::Cmyk;
    default:
        return Order::Bgr;
    }
}

Format::Type GetFormat(Layout layout) { return formats[int(layout)]; }

std::span<const RGBQUAD> GreyPalette(int bitsPerPixel) {
    switch (bitsPerPixel) {
    case 1:
        return greys<2>;
    case 2:
        return greys<4>;
    case 4:
        return greys<16>;
    default:
        return greys<256>;
    }
}

std::span<const RGBQUAD> View::UsablePalette() const {
    if (!IsPalette(layout))
        return {};
    const int depth = Describe(layout).bitsPerPixel;
    return palette.empty() ? GreyPalette(depth) : palette.first(std::min(palette.size(), size_t(1) << depth));
}

} // namespace TovixPixels
