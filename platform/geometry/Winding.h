#pragma once

#include "platform/geometry/Point.h"

#include <span>

// How rings wind round points; for the geometry's own sources
namespace T2DWinding {

// Above 0 when b lies clockwise of a on the page, seen from the origin
inline double Cross(T2DDblPoint origin, T2DDblPoint a, T2DDblPoint b) {
    return (a.x - origin.x) * (b.y - origin.y) - (a.y - origin.y) * (b.x - origin.x);
}

// What the edge from a to b adds to the winding round a point: 1 or -1 where it passes on the right
inline int OfEdge(T2DDblPoint a, T2DDblPoint b, T2DDblPoint point) {
    if ((a.y <= point.y) == (b.y <= point.y))
        return 0;
    const double side = Cross(a, b, point);
    return a.y < b.y ? side > 0 : -(side < 0);
}

inline int OfRing(std::span<const CPoint> ring, T2DDblPoint point) {
    int winding = 0;
    for (size_t i = 0, before = ring.size() - 1; i < ring.size(); before = i++)
        winding += OfEdge(ring[before], ring[i], point);
    return winding;
}

} // namespace T2DWinding
