#include "platform/pixels/Greys.h"
#include "platform/pixels/PixelRows.h"
#include "platform/pixels/Shuffle.h"

#include <cmath>
#include <cstring>

namespace Kernel {

using namespace TovixPixels;

namespace {

// The table belongs to the bitmap as its pixels do.
void MakePaletteGrey(const View& view) {
    for (const RGBQUAD& entry : view.palette)
        const_cast<RGBQUAD&>(entry) = ToQuad(GreyOf(ToColour(entry)) * 0x010101);
}

bool MakeBlackInk(const View& to, const View& from) {
    return ForRuns(to, CommonArea(to, from), [&](const View& band, const Area& run) {
        Colour32 colours[runLength];
        uint64_t words[runLength];
        ReadAsSeen(from, run.fromX, run.fromY, run.width, colours);
        for (int i = 0; i < run.width; ++i)
            words[i] = uint64_t(255 - GreyOf(colours[i])) << 24 | uint64_t(Channel(colours[i], 3)) << 32;
        GetStoredRows(to.layout).write(band, run.toX, run.toY, run.width, words);
    });
}

// The share of a channel at a hue in degrees, between the least and the most of the colour
double ChannelAtHue(double least, double most, double hue) {
    hue -= 360 * std::floor(hue / 360);
    if (hue < 60)
        return least + (most - least) * hue / 60;
    if (hue < 180)
        return most;
    return hue < 240 ? least + (most - least) * (240 - hue) / 60 : least;
}

} // namespace

bool ClearImage(const View& view, COLORREF colour, const CRect* rect) {
    const Area area = CommonArea(view, view, rect, rect);
    if (area.IsEmpty())
        return false;
    uint64_t word = GetStoredForm(view, colour);
    if (IsWide(view.layout)) // white stays white: each high byte fills the low one too
        word = (word & 0xFF00FF00FF00FF00) | (word >> 8 & 0x00FF00FF00FF00FF);

    if (Describe(view.layout).bitsPerPixel < 8 || view.layout == Layout::Cmyk32A8)
        return ChangeStored(view, rect, [word](uint64_t) { return word; });

    const size_t size = RowBytes(view.layout, 1), bytes = size * area.width;
    BYTE*        first = view.Row(area.toY) + area.toX * size;
    std::memcpy(first, &word, size);
    for (size_t done = size; done < bytes; done *= 2)
        std::memcpy(first + done, first, std::min(done, bytes - done));
    ParallelRows(area.height - 1, area.width, [&](int top, int bottom) {
        for (int y = top; y < bottom; ++y)
            std::memcpy(first + (y + 1) * view.pitch, first, bytes);
    });
    return true;
}

bool MakeGreyscale(const View& to, const View& from) {
    const bool inPlace = to.bits == from.bits && !to.IsEmpty();
    if (inPlace && IsPalette(to.layout)) {
        MakePaletteGrey(to);
        return true;
    }
    if (IsInk(to.layout))
        return MakeBlackInk(to, from);
    return WithWorkingColour(to, from, [&]<class Colour>(Colour) {
        return ColourPass<Colour>(
            to, from, CommonArea(to, from),
            [](Colour* colours, int count, int, int) { MakeGrey(colours, count); },
            inPlace ? nullptr : ReadAsSeen<Colour>);
    });
}

bool SwapColourOrder(const View& view) {
    const Model model = Describe(view.layout).model;
    if (model == Model::Grey || model == Model::Palette)
        return false;
    const bool     packed   = GetChannelPlaces(view.layout).count == 0;
    const int      bits     = packed ? 5 : Describe(view.layout).bitsPerChannel;
    const int      distance = packed ? 11 : 2 * bits;
    const uint64_t first    = (uint64_t(1) << bits) - 1;
    return ChangeStored(view, nullptr, [=](uint64_t word) {
        const uint64_t difference = (word ^ word >> distance) & first;
        return word ^ difference ^ difference << distance;
    });
}

bool InvertPixels(const View& view) {
    return ChangeStored(
        view, nullptr, [colour = ~GetStoredRows(view.layout).alpha](uint64_t word) { return word ^ colour; });
}

bool IsKOnly(const View& view) {
    return IsInk(view.layout) && ScanStored(view, [](std::span<const uint64_t> words) {
               return std::ranges::none_of(words, [](uint64_t word) { return word & 0xFFFFFF; });
           });
}

std::array<double, 3> RGBToHSL(COLORREF colour) {
    const int    red = Channel(colour, 0), green = Channel(colour, 1), blue = Channel(colour, 2);
    const int    most = std::max({red, green, blue}), least = std::min({red, green, blue});
    const double range = most - least, lightness = (most + least) / 510.0;
    if (range == 0)
        return {0, 0, lightness};

    double sixths = 4 + (red - green) / range;
    if (most == red)
        sixths = (green - blue) / range + (green < blue ? 6 : 0);
    else if (most == green)
        sixths = 2 + (blue - red) / range;
    return {60 * sixths, range / (255 - std::abs(most + least - 255)), lightness};
}

COLORREF HSLToRGB(const std::array<double, 3>& hsl) {
    const auto [hue, saturation, lightness] = hsl;
    const double reach                      = saturation * std::min(lightness, 1 - lightness);
    const auto   level                      = [&](double turn) {
        const double share = ChannelAtHue(lightness - reach, lightness + reach, hue + turn);
        return share > 0 ? int(std::min(share, 1.0) * 255 + 0.5) : 0;
    };
    return RGB(level(120), level(0), level(-120));
}

// Black takes the colour, white stays, and greys lie between.
void Recolour(int red, int green, int blue, int& r, int& g, int& b) {
    const int level = GreyLevel(red, green, blue);
    for (int* channel : {&r, &g, &b})
        *channel += ((255 - *channel) * level + 127) / 255;
}

void Recolour(int cyan, int magenta, int yellow, int black, int& c, int& m, int& y, int& k) {
    const int level = StrengthOf(cyan, magenta, yellow, black);
    for (int* ink : {&c, &m, &y, &k})
        *ink = (*ink * level + 127) / 255;
}

} // namespace Kernel
