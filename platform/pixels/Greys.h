#pragma once

#include "platform/pixels/ColourRows.h"
#include "platform/pixels/PixelServices.h"

#include <algorithm>

namespace TovixPixels {

// As light as the colour looks
template <class Colour>
constexpr unsigned GreyOf(Colour colour) {
    return Kernel::GreyLevel(Channel(colour, 0), Channel(colour, 1), Channel(colour, 2));
}

// How much of another colour takes the place of four inks, 0 to 255: all of it for black
constexpr unsigned StrengthOf(unsigned cyan, unsigned magenta, unsigned yellow, unsigned black) {
    return std::min((41 * cyan + 52 * magenta + 6 * yellow + 100 * black) / 100, 255u);
}

template <class Colour>
void MakeGrey(Colour* colours, int count) { // alpha stays
    for (int i = 0; i < count; ++i)
        colours[i] = GreyOf(colours[i]) * Pack<Colour>(1, 1, 1, 0) | (colours[i] & alphaBits<Colour>);
}

inline bool HoldsOnlyGreys(const View& view) {
    return Describe(view.layout).model == Model::Grey ||
           (IsPalette(view.layout) && std::ranges::all_of(view.UsablePalette(), [](RGBQUAD entry) {
                return entry.rgbRed == entry.rgbGreen && entry.rgbGreen == entry.rgbBlue;
            }));
}

} // namespace TovixPixels
