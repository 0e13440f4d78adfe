// Pictures that are drawn much smaller than they are. A filter reaches only a few of their pixels, so that
// fine lines would break; the mean of whole boxes of pixels stands for those that a step passes.
#pragma once

#include "platform/geometry/Transform.h"
#include "platform/pixels/View.h"

namespace TovixGDI {

// Each changes the picture, and the way from device pixels into it, where a step is longer than one and a
// half pixels. Without memory nothing changes.

// As much as shows in the area. It gives the same samples whatever the area. False: nothing has changed.
bool ReduceWhatShows(pixels::View& picture, T2DLtGeneral& toPicture, const CRect& area);

// All of it, for one that is repeated. False: nothing has changed.
bool ReduceTile(pixels::View& picture, T2DLtGeneral& toPicture);

} // namespace TovixGDI
