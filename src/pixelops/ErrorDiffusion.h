// Floyd-Steinberg dithering.
#pragma once

#include "platform/pixels/View.h"

namespace TovixGDI {

// The common area, into a grey or palette layout. Every row runs from left to right. Around holes see
// Dither.h.
bool DiffuseErrors(const TovixPixels::View& to, const TovixPixels::View& from, bool aroundHoles);

} // namespace TovixGDI
