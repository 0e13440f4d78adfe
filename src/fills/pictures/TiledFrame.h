// A picture of a frame, laid around a rectangle
#pragma once

#include "platform/geometry/Transform.h"
#include "platform/objects/RefCount.h"
#include "src/fills/pictures/FrameParams.h"

namespace TovixGDI {

class CBitmap;

// The frame as one bitmap with alpha, to be stretched over the logical rectangle; it is no finer than the
// picture or the device. Null: there is nothing to draw. Throws when there is no memory.
//
// The portal, in the picture's pixels, cuts it into nine pieces. The corners keep their size, at
// `logicalUnits` a pixel, unless the rectangle is too small for them; edges and centre are repeated a whole
// number of times, stretched to fit. A side that is 0 (left, right, top, bottom) is left out with its
// corners. A picture without a portal is one piece.
Kernel::CPtr<CBitmap> ComposeTiledFrame(const CBitmap&      picture, const CRect&, const CFrameParams&,
                                        const T2DLtGeneral& toDevice);

} // namespace TovixGDI
