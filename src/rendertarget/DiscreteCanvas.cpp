/*
 * Draws lines, bars, frames and ellipses straight into the bytes of a pixel plane, without
 * smoothing. Line, Frame and Ellipse work out which pixels they need and hand them to Bar as runs
 * with both ends included. Bar alone clips, writes and widens the painted box. Line and Ellipse
 * also cut their loops to the clip beforehand, so that far-off coordinates cost no steps.
 */
#include "src/rendertarget/DiscreteCanvas.h"

#include "src/colour/ColOrder.h"
#include "src/rendertarget/IDiscreteRenderTarget.h"

#include <algorithm>
#include <cstring>

namespace TovixGDI {
namespace {

// A pixel each; empty: nothing is drawn
std::string_view GetPattern(int style) {
    switch (style) {
    case DiscretePen::Solid:
        return "#";
    case DiscretePen::Dotted:
        return "###...";
    case DiscretePen::Dashed:
        return "#########......";
    case DiscretePen::DotDash:
        return "###......#########......";
    default:
        return {};
    }
}

// How far a line has gone across after so many of its steps along. It advances in 256ths of a pixel, and its
// remainder is one step ahead.
int64_t Across(int64_t rise, int64_t steps, int64_t step) {
    // The remainder is kept within 1 to steps, so the last division rounds down for falling lines
    // too. For rise 3 in 6 steps, whole is 127 and remainder 6, and steps 0 to 5 give 0, 0, 1, 1,
    // 2, 2. Steps must not be 0.
    int64_t whole = rise * 256 / steps, remainder = rise * 256 % steps;
    if (remainder <= 0) {
        remainder += steps;
        --whole;
    }
    // Both factors can reach about 32 bits, so their product needs more than 64.
    return (step * whole + int64_t((__int128(step + 1) * remainder - 1) / steps)) >> 8;
}

// The distances from the upright axis that an ellipse's outline covers in one row
struct Run {
    int64_t inner = 0, outer = 0;
};

// By distance from the centre. From the top, each step goes to the neighbour that lies nearest the curve.
std::vector<Run> WalkEllipse(int64_t radiusX, int64_t radiusY) {
    // How far a point is off the curve, multiplied out so that it stays in whole numbers.
    const auto error = [&](int64_t x, int64_t y) {
        return std::abs(x * x * radiusY * radiusY + (y * y - radiusY * radiusY) * radiusX * radiusX);
    };
    std::vector<Run> rows(radiusY + 1);
    // A row's inner end is set on entering it, its outer end on every step within it. Radii of 2
    // and 2 give 0 to 1 in row 2, and 2 to 2 in rows 1 and 0.
    for (int64_t x = 0, y = radiusY; y > 0;) {
        const int64_t aside = error(x + 1, y), down = error(x, y - 1);
        const bool    diagonal = error(x + 1, y - 1) < std::min(aside, down);
        x += diagonal || aside <= down;
        if (diagonal || aside > down)
            rows[--y].inner = x;
        rows[y].outer = x;
    }
    rows[0].outer = std::max(rows[0].outer, radiusX); // the tips of a flat one
    return rows;
}

// For ellipses too large to be walked
Run ComputeRun(double radiusX, double radiusY, int64_t row) {
    const auto reach = [&](double y) {
        return radiusX * std::sqrt(std::max(0.0, 1 - y * y / (radiusY * radiusY)));
    };
    // The outline in a row spans from the curve at the row's far edge to the curve at its near
    // edge. In the top row the far edge lies beyond the ellipse, where reach is 0, so the two
    // halves meet.
    const int64_t middle = std::llround(reach(row));
    const int64_t outer  = std::max(middle, row == 0 ? int64_t(radiusX) : int64_t(reach(row - 0.5)));
    return {std::min(middle, int64_t(std::ceil(reach(row + 0.5)))), outer};
}

} // namespace

void DiscreteCanvas::Line(CPoint from, CPoint to, COLORREF colour, int style) {
    const std::string_view pattern = GetPattern(style);
    const int64_t          width = int64_t(to.x) - from.x, height = int64_t(to.y) - from.y;
    const bool             steep = std::abs(width) < std::abs(height);
    const int64_t          start = steep ? from.y : from.x, run = steep ? height : width;
    const int64_t          low = steep ? clip.top : clip.left, high = steep ? clip.bottom : clip.right;

    // Only the steps within the clip's columns, or rows
    const int64_t first = std::max<int64_t>(run > 0 ? low - start : start - high + 1, 0);
    const int64_t end   = std::min(run > 0 ? high - start : start - low + 1, std::abs(run));
    for (int64_t step = first; step < end && !pattern.empty(); ++step) {
        if (pattern[step % pattern.size()] != '#')
            continue;
        const int64_t along = run > 0 ? start + step : start - step;
        const int64_t across =
            (steep ? from.x : from.y) + Across(steep ? width : height, std::abs(run), step);
        const int64_t x = steep ? across : along, y = steep ? along : across;
        Bar(x, y, x, y, colour);
    }
}

void DiscreteCanvas::Bar(int64_t left, int64_t top, int64_t right, int64_t bottom, COLORREF colour) {
    const CRect part =
        Intersection(clip, {Clamp<int>(std::min(left, right)), Clamp<int>(std::min(top, bottom)),
                            Clamp<int>(std::max(left, right) + 1), Clamp<int>(std::max(top, bottom) + 1)});
    // The alpha byte is set to full, so overlapping bars of one colour leave no trace.
    const DWORD pixel = SwapRedAndBlue(colour) | 0xFF000000;
    for (int y = part.top; y < part.bottom; ++y)
        for (int x = part.left; x < part.right; ++x)
            std::memcpy(pixels.At(x, y), &pixel, sizeof pixel);
    painted.UnionRect(painted, part);
}

// The right and bottom edges are drawn on those coordinates themselves, so a rect from 0 to 3 is 4
// pixels wide.
void DiscreteCanvas::Frame(const CRect& rect, COLORREF colour) {
    for (const int y : {rect.top, rect.bottom})
        Bar(rect.left, y, rect.right, y, colour);
    for (const int x : {rect.left, rect.right})
        Bar(x, rect.top, x, rect.bottom, colour);
}

void DiscreteCanvas::Ellipse(CPoint centre, int64_t radiusX, int64_t radiusY, COLORREF colour, bool filled) {
    // Up to this radius the products in WalkEllipse stay within about 2^56, and the list of rows
    // stays short.
    constexpr int64_t      largestWalked = 1 << 14;
    const std::vector<Run> walked =
        std::max(radiusX, radiusY) <= largestWalked ? WalkEllipse(radiusX, radiusY) : std::vector<Run>();

    const int64_t end = std::min<int64_t>(centre.y + radiusY + 1, clip.bottom);
    for (int64_t y = std::max<int64_t>(centre.y - radiusY, clip.top); y < end; ++y) {
        const int64_t row = std::abs(y - centre.y);
        const Run     run = walked.empty() ? ComputeRun(radiusX, radiusY, row) : walked[row];
        // A filled row is drawn as two halves that share the centre column.
        for (const int side : {-1, 1})
            Bar(centre.x + (filled ? 0 : side * run.inner), y, centre.x + side * run.outer, y, colour);
    }
}

} // namespace TovixGDI
