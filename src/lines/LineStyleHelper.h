#pragma once

#include "src/lines/LineStyleVisitor.h"

#include <span>

namespace TovixGDI {

// Soft and patterned lines have no edges that keep to a unit or to one side of their path.
bool HasEdges(const CLineStyle&);

// The rims of a closed shape, all with its ink on the same side, and what a line that runs along all of them
// keeps to. With neither a limit nor a turn, each rim has a line of its own.
struct RimsOfShape {
    RimsOfShape(const CLineStyle&, const T2DArrayPoint&, const std::vector<int>& counts, double resolution,
                const CLineStyleVisitor* = nullptr);

    bool AreOne() const { return !limit.area.IsEmpty() || turn != CLineStyleVisitor::Turn::Unknown; }

    T2DPolyPolygon           rims;
    CLineStyleVisitor::Limit limit;
    CLineStyleVisitor::Turn  turn = CLineStyleVisitor::Turn::Unknown;
};

// What every kind does first with a path: offset it and place its line ends. Lives for one Generate.
class CLineStyleHelper {
public:
    CLineStyleHelper(const CLineStyleHelper&)            = delete;
    CLineStyleHelper& operator=(const CLineStyleHelper&) = delete;

protected:
    CLineStyleHelper(const CLineStyle& style, CLineStyleVisitor* visitor, double resolution)
        : style(style), visitor(visitor), resolution(resolution) {}
    ~CLineStyleHelper() = default;

    bool Init(const CPoint*, int count, bool isClosed); // false: there is nothing to draw, or nobody to tell
    void ProcessLineEnds();

    const CLineStyle&        style;
    CLineStyleVisitor* const visitor;
    const double             resolution;
    std::span<const CPoint>  path; // the caller's points, unless they had to be changed
    bool                     closed = false;

    bool HasSides() const; // of its own, where the path is closed

private:
    void FindLimits();

    T2DArrayPoint changedPath;
};

} // namespace TovixGDI
