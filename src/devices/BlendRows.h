#pragma once

#include "platform/base/Types.h"

// Some of what Blend.h does with bitmaps, for one row
namespace TovixGDI::blendrows {

void Multiply(BYTE* covers, const BYTE* factors, int count);
void MultiplyByPaper(BYTE* covers, const BYTE* paper, BYTE opacity, int count);
// RGB pixels get the colour's fourth byte.
void Flatten(BYTE* pixels, const BYTE* alpha, const BYTE* mask, DWORD colour, bool cmyk, int count);

} // namespace TovixGDI::blendrows
