// Pictures that are drawn much smaller than they are. A filter reaches only a few of their pixels, so that
// fine lines would break; the mean of whole boxes of pixels stands for those that a step passes.
#pragma once

#include "platform/geometry/Transform.h"
#include "platform/pixels/View.h"

namespace TovixGDI {

// Otherwise than by quarters, after which pixels still lie on pixels
bool IsTurnedFreely(const T2DLtGeneral&);

// Pixels for a smaller copy, in the layout of the picture's samples. Empty: no memory.
TovixPixels::View MakeReduced(const TovixPixels::View& picture, int width, int height);

// A pixel for each that is drawn, as nearly as whole ones allow, along the sides where a step is longer than
// so many of the picture's own. Any other size would show some of its rows and columns twice, or leave them
// out.
CSize GetReducedSize(const TovixPixels::View& picture, const T2DLtGeneral& toPicture, double longestStep);

// Changes a picture that is repeated, and the way into it, to that size. False: nothing has changed.
bool ReduceTile(TovixPixels::View& picture, T2DLtGeneral& toPicture, double longestStep);

} // namespace TovixGDI
