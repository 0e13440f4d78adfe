// Large pictures that are made smaller: only what is needed is read, and never all of it at once.
#pragma once

#include "platform/base/Rect.h"
#include "platform/pixels/View.h"

#include <functional>

// A part of a picture that lies inside it, in place. Its pixels are whole bytes, and it has no plane.
TovixPixels::View GetPart(TovixPixels::View, const CRect&);

// The smooth filter of ResampleBitmap, for a part of the target: `to` begins at pixel `first` of a picture of
// `whole` pixels. Of the source it reads only what it needs, some rows at a time. Both have one layout
// without a palette or a plane. False: read() has answered other than what it was asked for.
//
// Boxes: each pixel is the mean of what it covers, which is sharper.
bool ResamplePart(const TovixPixels::View& to, CPoint first, CSize whole, CSize source,
                  const std::function<TovixPixels::View(const CRect&)>& read, bool boxes = false);
