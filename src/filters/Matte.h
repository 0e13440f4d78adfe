#pragma once

#include "platform/pixels/ColourRows.h"

// Palettes have no half-transparent pixels, so these are laid onto a colour first.

namespace TovixGDI {

// Opaque; fractions are dropped.
template <class Colour>
constexpr Colour MixWithMatte(Colour colour, Colour matte) {
    using TovixPixels::Channel;
    constexpr unsigned full  = TovixPixels::fullChannel<Colour>;
    const unsigned     alpha = Channel(colour, 3);
    const auto         mix   = [&](int i) {
        return (Channel(colour, i) * alpha + Channel(matte, i) * (full - alpha)) / full;
    };
    return TovixPixels::Pack<Colour>(mix(0), mix(1), mix(2), full);
}

bool ScanPartialAlpha(const TovixPixels::View&); // is any pixel neither clear nor opaque?

struct FlattenOntoMatteParams {
    COLORREF matte;
    bool     fillTransparent;          // clear pixels too become the matte
    bool     foundTransparent = false; // the answer: clear ones were left
};

// In place, for layouts with alpha
void FlattenOntoMatte(const TovixPixels::View&, FlattenOntoMatteParams&);

} // namespace TovixGDI
