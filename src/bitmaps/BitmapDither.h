// Dithering and matting of whole bitmaps
#pragma once

#include "src/pixelops/Dither.h"

namespace TovixGDI {

class CBitmap;

// For hosts. The target's own depth holds, whatever the third argument says.
void Dither(CBitmap* to, const CBitmap* from, int bitsPerPixel, int mode);
void Dither(void* packedDib, const CBitmap* from, int bitsPerPixel, int mode); // an HGLOBAL

// Lays the picture onto a colour. A CMYK picture takes the word as inks, cyan lowest: 0 is paper.
void RemoveAlpha(CBitmap*, COLORREF matte);

} // namespace TovixGDI
