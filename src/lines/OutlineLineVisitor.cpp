/*
 * Gathers a line's polygons into one shape; under a limit they wait in a second one, which Flush
 * cuts and then adds.
 */
#include "src/lines/OutlineLineVisitor.h"

#include "platform/base/Verify.h"

namespace TovixGDI {

void COutlineLineVisitor::AddInnerPoint(const CPoint& point) {
    if (!skipInner)
        CObjectsLineVisitor::AddInnerPoint(point);
}

void COutlineLineVisitor::AddOuterPoint(const CPoint& point) {
    if (!skipOuter)
        CObjectsLineVisitor::AddOuterPoint(point);
}

void COutlineLineVisitor::VisitPolygon(T2DArrayPoint&& polygon) {
    Append(IsLimited() ? limited : outline, std::move(polygon));
}

void COutlineLineVisitor::Flush() {
    if (HasMoreRims())
        return;
    // A line that would take too long to cut stays as it was and is added whole.
    CutToLimit(limited);
    outline += std::exchange(limited, {});
}

void COutlineLineVisitor::VisitOutline(const T2DOutline& given) {
    if (!collectEnds)
        return;
    // Each piece is a copy, since the cut changes its polygons in place and the given outline is
    // const.
    for (T2DOutline::Item piece : given.items) {
        CutToLimit(piece.polygons);
        ends.items.push_back(std::move(piece));
    }
}

void COutlineLineVisitor::VisitObject(const T2DLtGeneral&, const CChain&, int) {
    TC_VERIFY(!"the object of a chain has no outline");
}

} // namespace TovixGDI
