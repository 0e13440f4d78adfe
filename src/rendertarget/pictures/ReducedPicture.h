#pragma once

#include "platform/geometry/Transform.h"
#include "platform/pixels/View.h"

namespace TovixGDI {

// What ReduceTile does to a picture that is repeated, for one that is not: only as much as shows in the area
// is made. It gives the same samples whatever the area. False: nothing has changed.
bool ReduceWhatShows(TovixPixels::View& picture, T2DLtGeneral& toPicture, const CRect& area);

} // namespace TovixGDI
