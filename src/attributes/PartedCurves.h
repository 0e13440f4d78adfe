#pragma once

#include "platform/geometry/Curve.h"

namespace TovixGDI {

// Draws a shape of closed and open curves, of which each has a line of its own kind. It counts as open, so it
// is filled as a whole or not at all. False: its curves are all of one kind, so it is drawn as it is.
template <class Fill, class Line>
bool DrawInParts(const T2DPolyCurve& curves, bool fillOpen, bool lineFirst, Fill fill, Line line) {
    T2DPolyCurve closed, open;
    for (const T2DCurve& curve : curves.curves)
        if (!curve.points.empty())
            (curve.IsClosed() ? closed : open).Add(curve);
    if (closed.curves.empty() || open.curves.empty())
        return false;

    const auto lines = [&] {
        line(closed);
        line(open);
    };
    if (lineFirst)
        lines();
    if (fillOpen) {
        T2DPolyCurve filled = curves;
        for (T2DCurve& curve : filled.curves)
            curve.SetIsClosed(true);
        fill(filled);
    }
    if (!lineFirst)
        lines();
    return true;
}

} // namespace TovixGDI
