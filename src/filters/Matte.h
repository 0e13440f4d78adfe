#pragma once

#include "platform/pixels/View.h"

// Palettes have no half-transparent pixels, so these are laid onto a colour first.

namespace TovixGDI {

bool ScanPartialAlpha(const pixels::View&); // is any pixel neither clear nor opaque?

struct FlattenOntoMatteParams {
    COLORREF matte;
    bool     fillTransparent;          // clear pixels too become the matte
    bool     foundTransparent = false; // the answer: clear ones were left
};

// In place, for layouts with alpha
void FlattenOntoMatte(const pixels::View&, FlattenOntoMatteParams&);

} // namespace TovixGDI
