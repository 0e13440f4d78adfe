// Conversion between any two layouts, plain or dithered.
#pragma once

#include "platform/pixels/View.h"

namespace TovixGDI {

class CBitmap;

// The numbers are those that hosts and export settings pass.
enum class DitherMode : int { None, Ordered, FloydSteinberg };

// Converts the common area. Alpha travels as it is stored, so it arrives as 0 from layouts without any.
// False: an unknown mode or layout, and nothing was written.
bool DitherPixels(const pixels::View& to, const pixels::View& from, DitherMode);

// For hosts. The target's own depth holds, whatever the third argument says.
void Dither(CBitmap* to, const CBitmap* from, int bitsPerPixel, int mode);
void Dither(void* packedDib, const CBitmap* from, int bitsPerPixel, int mode); // an HGLOBAL

// Lays the picture onto a colour. A CMYK picture takes the word as inks, cyan lowest: 0 is paper.
void RemoveAlpha(CBitmap*, COLORREF matte);

} // namespace TovixGDI
