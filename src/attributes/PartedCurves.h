#pragma once

#include "platform/geometry/Curve.h"

#include <algorithm>

namespace TovixGDI {

// Draws a shape of closed and open curves, of which each has a line of its own kind, and only the closed ones
// are filled unless all are to be. False: its curves are all of one kind, so it is drawn as it is.
template <class Fill, class Line>
bool DrawInParts(const T2DPolyCurve& curves, bool fillOpen, bool lineFirst, Fill fill, Line line) {
    const auto has = [&](bool closed) {
        return std::ranges::any_of(curves.curves, [closed](const T2DCurve& curve) {
            return !curve.points.empty() && curve.IsClosed() == closed;
        });
    };
    if (!has(true) || !has(false))
        return false;
    T2DPolyCurve closed, open, filled;
    for (const T2DCurve& curve : curves.curves) {
        (curve.IsClosed() ? closed : open).Add(curve);
        if (fillOpen || curve.IsClosed())
            filled.Add(curve);
    }
    for (T2DCurve& curve : filled.curves)
        curve.SetIsClosed(true);

    const auto lines = [&] {
        line(closed);
        line(open);
    };
    if (lineFirst)
        lines();
    fill(filled);
    if (!lineFirst)
        lines();
    return true;
}

} // namespace TovixGDI
