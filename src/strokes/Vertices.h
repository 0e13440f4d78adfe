#pragma once

#include "platform/geometry/Line.h"
#include "platform/geometry/Winding.h"
#include "platform/raster/Texture.h"

#include <algorithm>
#include <numbers>
#include <optional>

// The geometry of corners that the visitors and the stroker share

namespace TovixGDI {

// Of the angle between two normals: above the first a corner is always mitred, below the second rounded.
constexpr double slightBendCosine = 1 - std::numbers::pi / 120, reversalCosine = std::numbers::pi / 180 - 1;

inline T2DDblPoint PlaceOf(const Texture::CVertex& vertex) { return {vertex.x, vertex.y}; }

inline void MoveTo(Texture::CVertex& vertex, T2DDblPoint point) {
    vertex.x = Clamp<float>(point.x);
    vertex.y = Clamp<float>(point.y);
}

// Between two steps of one length; 0 when they have none
inline double GetCosine(T2DDblSize a, T2DDblSize b) {
    return a.SqrLength() > 1e-6 ? (a.cx * b.cx + a.cy * b.cy) / a.SqrLength() : 0;
}

// At right angles to the way from a to b, on its outer side
inline T2DDblSize GetNormal(T2DDblPoint a, T2DDblPoint b, double length) {
    const double scale = length / a.Distance(b);
    return {(b.y - a.y) * scale, (a.x - b.x) * scale};
}

// For an arc whose radius is so many tolerances
inline int GetFanSteps(double radius, double sweep) {
    constexpr int mostSteps = 200;
    return std::clamp(ToInt(std::ceil(std::sqrt(radius * std::abs(sweep) / std::numbers::pi))), 1, mostSteps);
}

inline T2DDblSize GetWholeOffset(double radius, double angle) {
    return {std::rint(radius * std::cos(angle)), std::rint(radius * std::sin(angle))};
}

// Of two endless lines. None: the sine of the angle between them is below `leastSine`.
inline std::optional<T2DDblPoint> GetCrossing(T2DDblPoint a1, T2DDblPoint a2, T2DDblPoint b1, T2DDblPoint b2,
                                              double leastSine) {
    const T2DVector a(a1, a2), b(b1, b2), between(a1, b1);
    const double    cross = a.x * b.y - a.y * b.x;
    if (!(cross * cross > leastSine * leastSine * a1.SqrDistance(a2) * b1.SqrDistance(b2)))
        return std::nullopt;
    return PointBetween(a1, a2, (between.x * b.y - between.y * b.x) / cross);
}

inline bool IsInBoxOf(T2DDblPoint point, T2DDblPoint a, T2DDblPoint b, double margin) {
    return point.x > std::min(a.x, b.x) - margin && point.x < std::max(a.x, b.x) + margin &&
           point.y > std::min(a.y, b.y) - margin && point.y < std::max(a.y, b.y) + margin;
}

} // namespace TovixGDI
