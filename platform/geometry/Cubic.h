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

    // Of no certain length, and never nothing, unless all points are one: also where a control point lies on
    // its end
    T2DDblPoint GetDirection(double t) const {
        constexpr double inside = 1e-6;
        t                       = std::clamp(t, inside, 1 - inside);
        return {(3 * a.x * t + 2 * b.x) * t + c.x, (3 * a.y * t + 2 * b.y) * t + c.y};
    }

    // Looked at in a few places, and where it turns back between them. The ends are left out: where a control
    // point lies on one, every cubic bends without limit, to no effect.
    bool BendsWithin(double radius) const {
        constexpr int places = 16;
        for (int i = 0; i < places; ++i) {
            const double      t   = (i + 0.5) / places;
            const T2DDblPoint way = GetDirection(t), change = GetChange(t);
            const double      speed = way.x * way.x + way.y * way.y;
            if (std::abs(way.x * change.y - way.y * change.x) * radius > speed * std::sqrt(speed))
                return true;
        }
        for (int i = 1; i < places; ++i)
            if (TurnsBackWithin(radius, (i - 0.5) / places, (i + 0.5) / places))
                return true;
        return false;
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

private:
    T2DDblPoint GetChange(double t) const { return {6 * a.x * t + 2 * b.x, 6 * a.y * t + 2 * b.y}; } // of way

    // There it is slowest, and changes across its way, or has none.
    bool TurnsBackWithin(double radius, double from, double to) const {
        constexpr int halvings  = 20;
        const auto    slowsDown = [&](double t) {
            const T2DDblPoint way = GetDirection(t), change = GetChange(t);
            return way.x * change.x + way.y * change.y < 0;
        };
        if (!slowsDown(from) || slowsDown(to))
            return false;
        for (int i = 0; i < halvings; ++i) {
            const double middle             = (from + to) / 2;
            (slowsDown(middle) ? from : to) = middle;
        }
        const T2DDblPoint way = GetDirection(to), change = GetChange(to);
        return way.x * way.x + way.y * way.y < radius * std::hypot(change.x, change.y);
    }
};
