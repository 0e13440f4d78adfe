#pragma once

#include "platform/base/Rect.h"

#include <span>

namespace T2DShapeMan {

// The path as the box sees it: of points that follow each other beyond one side, only the first and the last
// matter. So a small area costs little in the outline of a whole coast.
template <class Path>
void AssignSeen(Path& path, std::span<const CPoint> points, const CRect& box) {
    path.clear();
    unsigned shared  = 0; // sides beyond which all points lie, from the first of a run on
    bool     hasLast = false;
    for (const CPoint& point : points) {
        const unsigned sides = unsigned(point.x < box.left) | unsigned(point.x > box.right) << 1 |
                               unsigned(point.y < box.top) << 2 | unsigned(point.y > box.bottom) << 3;
        const bool goesOn = shared & sides;
        if (goesOn && hasLast)
            path.pop_back();
        path.emplace_back(point.x, point.y);
        hasLast = goesOn;
        shared  = goesOn ? shared & sides : sides;
    }
}

} // namespace T2DShapeMan
