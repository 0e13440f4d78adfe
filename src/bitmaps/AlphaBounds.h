#pragma once

#include "src/bitmaps/Bitmap.h"

namespace TovixGDI {

struct AlphaBoundsScan {
    CRect    bounds;       // out; (width, height, 0, 0) when nothing is visible
    bool     noKey = true; // visible is then an alpha above 1
    COLORREF key   = 0;    // a colour or a PALETTEINDEX: visible is whatever differs from it
};

// The smallest rectangle around the visible pixels. False: the bitmap has no layout.
bool FindAlphaBounds(const CBitmap*, AlphaBoundsScan&);

} // namespace TovixGDI
