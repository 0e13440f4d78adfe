#pragma once

#include "platform/geometry/Polygon.h"

#include <functional>
#include <optional>
#include <span>

namespace TovixGDI {

// Cuts a path into runs by a repeating list of lengths: the dashes and gaps of a dashed line, the segments of
// a CAD line.
struct PatternWalk {
    // The run's number counts from the start of the pattern and includes runs that were left out, so that
    // its entry is number % lengths.size().
    using Visit = std::function<void(uint64_t number, std::span<const CPoint> run)>;

    std::vector<int> lengths;            // none below 0, and not all 0
    size_t           firstEntry = 0;     // where in the pattern the path begins,
    int              firstUsed  = 0;     // and how much of that entry lies before it
    bool             snap       = false; // a run goes up to a tenth further to end on a corner
    size_t           mostRuns   = 0;

    // Whole periods that lie further than `reach` from the area are left out. No other run moves for it.
    std::optional<CRect> visibleArea;
    double               reach = 0;

    // Gives the rest of the path if it had to stop at mostRuns; else nothing.
    T2DArrayPoint Run(std::span<const CPoint> path, const Visit&) const;
};

} // namespace TovixGDI
