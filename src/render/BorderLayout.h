#pragma once

#include "platform/geometry/Point.h"
#include "src/attributes/Pictures.h"

#include <vector>

namespace TovixGDI {

// One tile, stretched over a rectangle in logical units
struct BorderPiece {
    T2DDblRect place;
    int        tile    = 0;
    DWORD      exposed = 0; // of BorderFlags::AllSides: the edges that have no neighbour
};

struct BorderShape {
    CRect          rect;     // normalised
    double         sides[4]; // left, right, top, bottom
    unsigned       size   = 0;
    double         aspect = 1; // of the tube's picture
    RC_BorderFlags flags  = 0;
};

// Of repeated pieces, only those that touch `visible`, and none shorter than `shortest`: that bounds their
// number by the pixels to be filled.
std::vector<BorderPiece> LayOutBorder(const BorderShape&, const T2DDblRect& visible,
                                      T2DDblSize shortest = {});

} // namespace TovixGDI
