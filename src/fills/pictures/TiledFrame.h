// A picture of a frame, laid around a rectangle
#pragma once

#include "platform/geometry/Transform.h"
#include "platform/objects/RefCount.h"
#include "src/fills/pictures/FrameParams.h"

#include <optional>

namespace TovixGDI {

class CBitmap;

// What is seen of a frame, with alpha. The frame has the same pixels whatever is seen of it, so that parts of
// a page meet.
struct TiledFrame {
    Kernel::CPtr<CBitmap> bitmap; // null: there is nothing to draw
    CRect                 part;   // in pixels of the frame: those that the bitmap holds
    CSize                 size;   // of the frame

    T2DDblRect GetPlace(const CRect&) const; // of the bitmap, where the frame is stretched over the rectangle
};

// The frame over the logical rectangle, no finer than the picture or the device. Without a visible area all
// of it can be seen. Throws when there is no memory.
//
// The portal, in the picture's pixels, cuts it into nine pieces. The corners keep their size, at
// `logicalUnits` a pixel, unless the rectangle is too small for them; edges and centre are repeated a whole
// number of times, stretched to fit. A side that is 0 (left, right, top, bottom) is left out with its
// corners. A picture without a portal is one piece.
TiledFrame ComposeTiledFrame(const CBitmap&      picture, const CRect&, const CFrameParams&,
                             const T2DLtGeneral& toDevice, const std::optional<CRect>& visible);

} // namespace TovixGDI
