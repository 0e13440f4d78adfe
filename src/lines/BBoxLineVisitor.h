/*
 * Gathers the bounding box of a line from the calls that would otherwise draw it. Points, objects
 * and outlines enlarge one box as they come; the two widths are only noted, and count when GetBBox
 * is asked.
 */
#pragma once

#include "src/lines/LineStyleVisitor.h"

namespace TovixGDI {

// Measures a line.
class CBBoxLineVisitor : public CLineStyleVisitor {
public:
    CBBoxLineVisitor() = default;
    explicit CBBoxLineVisitor(const CRect& start) : box(start) {}
    virtual ~CBBoxLineVisitor() = default;

    // Replaces the box but keeps the widths noted so far.
    void   SetRect(const CRect& rect) { box = rect; }
    TCRect GetBBox() const;

    void AddInnerPoint(const CPoint& point) override { box |= point; }
    void AddOuterPoint(const CPoint& point) override { box |= point; }
    void VisitObject(const T2DLtGeneral& placement, const CChain&, int index) override;
    void VisitOutline(const T2DOutline&) override;
    void OuterLine(int width) override { outerLineWidth = width; }
    void InnerLine(int width) override { innerLineWidth = width; }

    virtual T2DLtGeneral GetRasterTransform() const { return {}; }

private:
    TCRect box;
    int    outerLineWidth = 0;
    int    innerLineWidth = 0;
};

} // namespace TovixGDI
