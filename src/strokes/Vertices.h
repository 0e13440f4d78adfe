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

// Above 0 for a clockwise one
inline double GetTwiceArea(const Texture::CPolygon& polygon) {
    double area = 0;
    for (int i = 2; i < polygon.n; ++i)
        area += T2DWinding::Cross(PlaceOf(polygon.v[0]), PlaceOf(polygon.v[i - 1]), PlaceOf(polygon.v[i]));
    return area;
}

// Whether the edge from that vertex to the next is soft
template <class Polygon>
auto& EdgeOf(Polygon& polygon, int from) {
    return polygon.v[GetTwiceArea(polygon) > 0 ? (from + 1) % polygon.n : from].edge;
}

inline void SoftenEdge(Texture::CPolygon& polygon, int from) { EdgeOf(polygon, from) = 1; }

// What lies on a border of the texture lies on the border of the stroke; all other edges are seams. At either
// end of the stroke, the caps of so many pieces are borders too.
template <class Pieces>
void SoftenBorders(Pieces& pieces, int caps) {
    for (Texture::CPolygon& piece : pieces)
        for (int i = 0; i < piece.n; ++i)
            if (const float v = piece.v[i].v; (v == 0 || v == 1) && piece.v[(i + 1) % piece.n].v == v)
                SoftenEdge(piece, i);
    auto first = pieces.begin();
    auto last  = pieces.rbegin();
    for (; caps > 0 && first != pieces.end(); --caps, ++first, ++last) {
        if (first->n == 4)
            SoftenEdge(*first, 0);
        if (last->n == 4)
            SoftenEdge(*last, 2);
    }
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

// For an arc whose radius is so many tolerances; it keeps to an eighth of one.
inline int GetFanSteps(double radius, double sweep) {
    constexpr int mostSteps = 200;
    return std::clamp(ToInt(std::ceil(std::sqrt(radius) * std::abs(sweep))), 1, mostSteps);
}

inline T2DDblSize GetOffset(double radius, double angle) {
    return {radius * std::cos(angle), radius * std::sin(angle)};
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
