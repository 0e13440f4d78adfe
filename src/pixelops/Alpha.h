// Passes that change nothing but alpha. Those with two bitmaps walk the common area.
#pragma once

#include "platform/base/Rect.h"
#include "platform/pixels/View.h"

namespace TovixGDI {

struct AlphaFadeParams {
    BYTE         fade;
    const CRect* rect = nullptr; // of both bitmaps
};

// alpha = the source's first stored channel AND fade. False: no alpha was written.
bool SetBitmapAlphaFade(const TovixPixels::View& to, const TovixPixels::View& source, const AlphaFadeParams&);

// Full alpha wherever the coverage has any, else 0. These two answer false only for a view without a layout.
bool SetAlphaFromCoverage(const TovixPixels::View& to, const TovixPixels::View& coverage);
bool SetAlphaOpaque(const TovixPixels::View&);

// Every pixel that the other bitmap, of the same size and with alpha of 8 bits, does not have opaque takes
// after the nearest that it has. How far the farthest of them had to go; negative: it has none.
int SpreadBorder(const TovixPixels::View& picture, const TovixPixels::View& reached);

// Each byte of an 8-bit mask less the first stored byte of the source's pixel, at least 0
bool ClipMaskSubtract(const TovixPixels::View& mask, const TovixPixels::View& source);

} // namespace TovixGDI
