#pragma once

#include "src/lines/LineStyle.h"

namespace TovixGDI {

class CChain;

// Receives what a line style generates. One line arrives as:
//   its line ends, and dots in its pattern   VisitOutline
//   for the whole line, or for each dash     OuterLine, InnerLine, SetJoin, SetLineCap, SetResolution,
//                                            the points of both edges from start to end, ClosePolygon
//   texts in its pattern                     VisitText
//   at the end                               Flush; in endless patterns now and then before
// All but the texts are one shape, to be filled by winding: outlines are wound as the pieces are, their rims
// anticlockwise on the page. The points of the two edges come in no fixed alternation. Chains send
// VisitObject and never Flush.
class CLineStyleVisitor {
public:
    virtual void AddInnerPoint(const CPoint&)                                         = 0;
    virtual void AddOuterPoint(const CPoint&)                                         = 0;
    virtual void VisitObject(const T2DLtGeneral& placement, const CChain&, int index) = 0;
    virtual void VisitOutline(const T2DOutline&)                                      = 0;

    virtual void VisitText(const T2DOutline& letters) { VisitOutline(letters); }
    virtual void RestrictOutput(int /*shortestPiece*/) {}
    virtual void ClosePolygon(bool /*closed*/) {}
    virtual void Flush() {}
    virtual void OuterLine(int /*width*/) {} // of the two thin lines of a double line; else 0
    virtual void InnerLine(int /*width*/) {}
    virtual void SetLineEndWidths(int, int) {}
    virtual void SetJoin(CLineStyle::JoinStyle, double /*miterLimit*/) {}
    virtual void SetLineCap(CLineStyle::LineCap) {}
    virtual void SetResolution(double) {}

    // For all that follows: where it may show, as an even-odd area. Empty, as at first: everywhere. The outer
    // one of a double line can have an area of its own.
    struct Limit {
        T2DPolyPolygon area, outerArea;
    };
    virtual void LimitTo(Limit) {}
    virtual bool ClipsToLimit() const { return false; } // also a line of any number of points

    // For all that follows: which way round its shape a closed path runs. Unknown, as at first: it may cross
    // itself.
    enum class Turn { Unknown, Clockwise, Anticlockwise };
    virtual void SetTurn(Turn) {}

    // Between these two, lines are the rims of one shape: they fill as one, within this limit, and no other
    // one or turn holds.
    virtual void BeginRims(Limit, Turn) {}
    virtual void EndRims() {}

    // Between these two come the lines of all paths of one object. A translucent one fills them as one: no
    // path shows where another's line lies on it.
    virtual void BeginPaths() {}
    virtual void EndPaths() {}

    // About this many points will follow on each edge.
    virtual void ExpectPoints(size_t) {}

    virtual void WarnOfUnfinishedLine() {} // more dashes or objects were due than one line may have

    // In the line's units. Patterns may leave out what cannot reach it. Nothing: everything is wanted.
    virtual std::optional<CRect> GetVisibleArea() const { return std::nullopt; }

protected:
    ~CLineStyleVisitor() = default;
};

} // namespace TovixGDI
