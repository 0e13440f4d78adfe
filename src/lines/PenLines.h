#pragma once

#include "src/lines/LineStyle.h"

#include <span>

namespace TovixGDI {

// What a solid or dashed line consists of, for devices whose pens draw along the middle of a path
struct PenLines {
    struct Line {
        double         width;
        T2DPolyPolygon paths; // a dash is one of its own
    };

    std::vector<Line> lines;
    T2DPolyPolygon    ends; // to be filled by winding
};

// Nothing: it has parts that pens cannot draw.
std::optional<PenLines> GetPenLines(const CLineStyle&, const T2DArrayPoint&, const std::vector<int>& counts,
                                    bool closed, double resolution);

// For what makes the dashes itself: how much of an open line to leave out at its end, in their units. That is
// one more dash that has hardly begun. It comes of rounding, and our own dashes let the gap run on to the
// end.
double GetStrayDash(std::span<const double> dashes, double length);

} // namespace TovixGDI
