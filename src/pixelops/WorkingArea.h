// The rectangles that callers hand to pixel operations.
#pragma once

#include "platform/base/Rect.h"
#include "platform/pixels/View.h"

namespace TovixGDI {

// The rectangle in order and inside the bitmap; all of it for none. One that lies wholly at or above row 0
// was given with y upwards and is mirrored.
CRect GetWorkingRect(const TovixPixels::View&, const CRect*);

} // namespace TovixGDI
