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
    CutToLimit(limited);
    outline += std::exchange(limited, {});
}

void COutlineLineVisitor::VisitOutline(const T2DOutline& given) {
    if (collectEnds)
        ends.items.insert(ends.items.end(), given.items.begin(), given.items.end());
}

void COutlineLineVisitor::VisitObject(const T2DLtGeneral&, const CChain&, int) {
    TC_VERIFY(!"the object of a chain has no outline");
}

} // namespace TovixGDI
