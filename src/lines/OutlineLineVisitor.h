#pragma once

#include "src/lines/ObjectsLineVisitor.h"

namespace TovixGDI {

// Keeps the shape of a line, and on request its line ends. It cannot keep the objects of a chain. A line that
// is to lie on one side of its path lies on both where that has very many points: more than 32,768, or some
// thousands of small steps. Contexts and bitmap targets clip it instead.
class COutlineLineVisitor : public CObjectsLineVisitor {
public:
    explicit COutlineLineVisitor(bool skipInner = false, bool skipOuter = false, bool collectEnds = false)
        : skipInner(skipInner), skipOuter(skipOuter), collectEnds(collectEnds) {}

    const T2DPolyPolygon& GetOutline() const { return outline; } // to be filled by winding
    const T2DOutline&     GetEnds() const { return ends; }

    void SetVisibleArea(const CRect& area) { visibleArea = area; }

    void AddInnerPoint(const CPoint&) override;
    void AddOuterPoint(const CPoint&) override;
    void VisitPolygon(T2DArrayPoint&&) override;
    void VisitOutline(const T2DOutline&) override;
    void VisitObject(const T2DLtGeneral& placement, const CChain&, int index) override;
    void Flush() override;

    std::optional<CRect> GetVisibleArea() const override { return visibleArea; }

private:
    bool           skipInner, skipOuter, collectEnds;
    T2DPolyPolygon outline, limited; // of the line that is arriving, if it must be cut
    T2DOutline     ends;

    std::optional<CRect> visibleArea;
};

} // namespace TovixGDI
