// Conversions between any two layouts that settle a picture's transparency on the way.
#pragma once

#include "platform/base/Rect.h"
#include "platform/pixels/View.h"

namespace TovixGDI {

struct ColourKeyParams {
    const CRect* rect = nullptr; // of the source; it goes to the target's top left
    DWORD        key  = 0;       // compared with a pixel's colour and alpha byte
};

// Alpha 0 for pixels equal to the key, full for all others. The rest of a larger target is filled.
bool ConvertWithColourKey(const TovixPixels::View& to, const TovixPixels::View& from, const ColourKeyParams&);

// The common area laid over a colour; the result is opaque.
bool ConvertOverBackground(const TovixPixels::View& to, const TovixPixels::View& from, COLORREF background);

} // namespace TovixGDI
