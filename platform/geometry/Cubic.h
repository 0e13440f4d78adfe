#pragma once

#include "platform/geometry/Point.h"

#include <algorithm>

// A cubic Bézier curve as a polynomial: ((a t + b) t + c) t + d
struct T2DCubic {
    T2DDblPoint a, b, c, d;

    explicit T2DCubic(const T2DDblPoint (&p)[4])
        : a(p[3].x - p[0].x + 3 * (p[1].x - p[2].x), p[3].y - p[0].y + 3 * (p[1].y - p[2].y)),
          b(3 * (p[0].x - 2 * p[1].x + p[2].x), 3 * (p[0].y - 2 * p[1].y + p[2].y)),
          c(3 * (p[1].x - p[0].x), 3 * (p[1].y - p[0].y)), d(p[0]) {}

    T2DDblPoint At(double t) const {
        return {((a.x * t + b.x) * t + c.x) * t + d.x, ((a.y * t + b.y) * t + c.y) * t + d.y};
    }

    // Equal steps of t whose chords stay within the tolerance: the root of 0.75 M / tolerance, M being the
    // larger second difference of the control points. From 1 to `most`.
    int GetSteps(double tolerance, int most) const {
        const double atStart = T2DDblSize(b.x, b.y).SqrLength();
        const double atEnd   = T2DDblSize(b.x + 3 * a.x, b.y + 3 * a.y).SqrLength();
        const double steps   = std::sqrt(std::sqrt(std::max(atStart, atEnd)) * (0.25 / tolerance));
        return steps < most - 1 ? int(steps) + 1 : steps == steps ? most : 1;
    }

    // Then its chord leaves the winding inside the rectangle as it is.
    static bool IsBeyondOneSide(const T2DDblPoint (&p)[4], const T2DDblRect& rect) {
        const auto all = [&](auto beyond) {
            return beyond(p[0]) && beyond(p[1]) && beyond(p[2]) && beyond(p[3]);
        };
        return all([&](T2DDblPoint q) { return q.x < rect.left; }) ||
               all([&](T2DDblPoint q) { return q.x > rect.right; }) ||
               all([&](T2DDblPoint q) { return q.y < rect.top; }) ||
               all([&](T2DDblPoint q) { return q.y > rect.bottom; });
    }
};
