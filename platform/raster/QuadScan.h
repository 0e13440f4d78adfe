// Fills a quadrilateral with values that run along its edges, and from there along each row.
#pragma once

#include "platform/base/Rect.h"

#include <algorithm>
#include <array>
#include <cmath>

namespace TovixRaster {

// Values: anything that can be added, subtracted and multiplied by a double
template <class Values>
struct QuadVertex {
    double x, y;
    Values values;
};

// The values hold at the centre of pixel `first`. That is where the quad begins in this row, whatever the
// clip leaves of it, so that no pixel depends on the clip.
template <class Values>
struct QuadSpan {
    int    y, from, to, first;
    Values values, step;
};

// The first pixel whose centre is not before a place
inline int FirstPixelFrom(double place) {
    const double held  = std::clamp(place - 0.5, -1e9, 1e9);
    const int    whole = int(held);
    return whole + (whole < held);
}

// span(QuadSpan) for the pixels whose centres the quad holds, even-odd where it is folded. An edge is worked
// out from its upper end, so quads that share it leave no pixel out and take none twice.
template <class Values, class Span>
void ScanQuad(const std::array<QuadVertex<Values>, 4>& quad, const CRect& clip, Span&& span) {
    const auto all = [&](auto test) { return std::ranges::all_of(quad, test); };
    if (!all([](const auto& v) { return std::abs(v.x) + std::abs(v.y) < 1e15; }) ||
        all([&](const auto& v) { return v.x < clip.left; }) ||
        all([&](const auto& v) { return v.x > clip.right; }))
        return;

    struct Edge {
        int                top, bottom; // rows
        QuadVertex<Values> start;
        double             slope;
        Values             change;

        double X(double y) const { return start.x + (y - start.y) * slope; }
        Values At(double y) const { return start.values + change * (y - start.y); }
    };
    Edge edges[4];
    int  count = 0, y = clip.bottom;
    for (int i = 0; i < 4; ++i) {
        const bool  down  = quad[i].y < quad[(i + 1) & 3].y;
        const auto &upper = quad[down ? i : (i + 1) & 3], &lower = quad[down ? (i + 1) & 3 : i];
        const int   top    = std::max(FirstPixelFrom(upper.y), clip.top);
        const int   bottom = std::min(FirstPixelFrom(lower.y), clip.bottom);
        if (top >= bottom)
            continue;
        const double perRow = 1 / std::max(lower.y - upper.y, 1e-20);
        edges[count++]      = {top, bottom, upper, (lower.x - upper.x) * perRow,
                               (lower.values - upper.values) * perRow};
        y                   = std::min(y, top);
    }

    const auto between = [&](const Edge* left, const Edge* right, int row) {
        double x0 = left->X(row + 0.5), x1 = right->X(row + 0.5);
        if (x0 > x1) {
            std::swap(x0, x1);
            std::swap(left, right);
        }
        const int first = FirstPixelFrom(x0);
        const int from = std::max(first, clip.left), to = std::min(FirstPixelFrom(x1), clip.right);
        if (from >= to)
            return;
        const Values start = left->At(row + 0.5), change = right->At(row + 0.5) - start;
        const double perPixel = 1 / (x1 - x0);
        span(QuadSpan<Values>{row, from, to, first, start + change * ((first + 0.5 - x0) * perPixel),
                              change * std::min(perPixel, 1.0)});
    };

    // In stretches of rows that the same edges cross
    for (;;) {
        const Edge* crossing[4];
        int         crossed = 0, end = clip.bottom;
        for (const Edge* edge = edges; edge != edges + count; ++edge)
            if (edge->top > y) {
                end = std::min(end, edge->top);
            } else if (edge->bottom > y) {
                end                 = std::min(end, edge->bottom);
                crossing[crossed++] = edge;
            }
        if (crossed < 2)
            return;
        for (; y < end; ++y) {
            if (crossed == 4)
                std::ranges::sort(crossing, {}, [&](const Edge* edge) { return edge->X(y + 0.5); });
            for (int i = 0; i + 1 < crossed; i += 2)
                between(crossing[i], crossing[i + 1], y);
        }
    }
}

} // namespace TovixRaster
