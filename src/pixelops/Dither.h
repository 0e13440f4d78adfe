// Conversion between any two layouts, plain or dithered.
#pragma once

#include "platform/pixels/View.h"

namespace TovixGDI {

// The numbers are those that hosts and export settings pass.
enum class DitherMode : int { None, Ordered, FloydSteinberg };

// Converts the common area. Alpha travels as it is stored, so it arrives as 0 from layouts without any.
// False: an unknown mode or layout, and nothing was written.
//
// Around holes, what is clear passes no error on to its neighbours: the caller gives it an entry of its own.
bool DitherPixels(const TovixPixels::View& to, const TovixPixels::View& from, DitherMode,
                  bool aroundHoles = false);

} // namespace TovixGDI
