// Mirrors and turns. Pixels move as they are stored; of separate alpha planes only that of Cmyk32A8 goes
// along.
#pragma once

#include "platform/pixels/View.h"

#include <optional>

class TCAngle;

namespace TovixGDI {

// In place. False: the view has no layout.
bool FlipV(const TovixPixels::View&);
bool FlipH(const TovixPixels::View&);
bool Rotate180(const TovixPixels::View&);

// Left is anticlockwise. False unless the target has the source's layout, with width and height exchanged.
bool RotateLeft90(const TovixPixels::View& to, const TovixPixels::View& from);
bool RotateRight90(const TovixPixels::View& to, const TovixPixels::View& from);

// Each target pixel takes the source pixel that lies at its offset from the centre turned by minus the angle,
// between any two layouts. What lies outside the source becomes white with alpha 0, or this stored word
// between bitmaps of one layout.
bool RotateNearest(const TovixPixels::View& to, const TovixPixels::View& from, TCAngle,
                   std::optional<uint64_t> outside = {});

} // namespace TovixGDI
