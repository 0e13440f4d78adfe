#pragma once

#include "platform/pixels/View.h"

// Gives every pixel one hue (degrees) and one saturation (per cent); lightness and alpha stay. False: not
// 24- or 32-bit RGB.
bool Colourise(const TovixPixels::View&, int hue, int saturation);
