// Where a warp has moved a shape out of a fill that another one has bent, it has the colours of the fill's
// border: those of the nearest pixel. Which one that is does not depend on the part that is drawn, and
// render contexts and targets look for it in the same pixels.
#pragma once

#include "platform/geometry/Transform.h"
#include "src/pixelops/Alpha.h"

#include <algorithm>

namespace TovixGDI {

// The device's pixels, if rectangles are upright there, else such as large
inline T2DLtGeneral GetUprightGrid(const T2DLtGeneral& toDevice) {
    return toDevice.IsRotateOrShear() ? toDevice.GetScale() : toDevice;
}

// An area with the border that its pixels take after. getWay(area): how far from an opaque fill, as it is
// bent there, the farthest pixel of an area is; negative: nothing of the fill lies there.
template <class GetWay>
CRect WithBorder(const CRect& area, GetWay getWay) {
    constexpr int farthest = 2048;
    const auto    widened  = [&](int margin) {
        CRect wide = area;
        wide.InflateRect(margin, margin);
        return wide;
    };
    for (const int margin : {0, farthest / 16, farthest})
        if (const int way = getWay(widened(margin)); way >= 0)
            return widened(std::min(way, farthest));
    return area;
}

} // namespace TovixGDI
