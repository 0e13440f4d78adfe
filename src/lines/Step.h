#pragma once

#include "platform/base/Numbers.h"
#include "platform/base/Rect.h"

#include <algorithm>
#include <cmath>
#include <functional>
#include <span>

namespace TovixGDI {

// A vector for the inner loops of lines. Differences of points are exact, also across the whole plane.
struct Step {
    double x = 0, y = 0;

    static Step Between(CPoint from, CPoint to) { return {double(to.x) - from.x, double(to.y) - from.y}; }

    Step operator-() const { return {-x, -y}; }
    Step operator+(Step other) const { return {x + other.x, y + other.y}; }
    Step operator-(Step other) const { return {x - other.x, y - other.y}; }
    Step operator*(double factor) const { return {x * factor, y * factor}; }
    Step operator/(double divisor) const { return {x / divisor, y / divisor}; }

    double Dot(Step other) const { return x * other.x + y * other.y; }
    double Cross(Step other) const { return x * other.y - y * other.x; } // above 0: the other turns inward
    double Length() const { return std::sqrt(Dot(*this)); }
    Step   Inward() const { return {-y, x}; } // a quarter turn to the inner side
    Step   Turned(Step by) const { return {x * by.x - y * by.y, x * by.y + y * by.x}; } // by (cos, sin)

    CPoint From(CPoint start) const { return {Round(start.x + x), Round(start.y + y)}; }

private:
    // RoundHalfUp without branches, which the signs of a winding path would defeat: above 0, cutting is
    // floor.
    static int32_t Round(double value) {
        constexpr double least = INT32_MIN, most = INT32_MAX;
        value = value > least ? value : least;
        value = value < most ? value : most;
        return int32_t(int64_t(value + (0.5 - least)) + INT32_MIN);
    }
};

// Of a path without two distinct points no line shows, whatever its caps.
inline bool HasLength(std::span<const CPoint> path) {
    return std::ranges::adjacent_find(path, std::not_equal_to()) != path.end();
}

// Two stretches of a curve, and no corner?
inline bool IsSmooth(Step one, Step next) {
    return one.Dot(next) > std::cos(0.5) * one.Length() * next.Length();
}

// How much longer the curve is that these stretches stand for, over half of each. With it a line has as many
// dashes, labels and objects at every zoom.
inline double GetArcBeyond(Step one, Step next) {
    const double lengths = one.Length() * next.Length();
    return lengths > 0 && IsSmooth(one, next)
               ? (one.Length() + next.Length()) * (1 - one.Dot(next) / lengths) / 24
               : 0;
}

// Its distance from the origin
inline double GetFurthestCorner(const CRect& box) {
    return std::hypot(std::max(-double(box.left), double(box.right)),
                      std::max(-double(box.top), double(box.bottom)));
}

} // namespace TovixGDI
