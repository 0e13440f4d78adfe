/*
 * Unites the boxes of what a line draws and widens the result for the thin lines along its edges.
 */
#include "src/lines/BBoxLineVisitor.h"

#include "platform/base/Numbers.h"
#include "src/lines/Chain.h"

namespace TovixGDI {

TCRect CBBoxLineVisitor::GetBBox() const {
    TCRect result = box;
    if (outerLineWidth != 0 && innerLineWidth != 0) { // the thin lines straddle the edges
        // Slightly over half the wider line: widths 200 and 80 give a margin of 102.
        const int margin = ToInt(std::max(outerLineWidth, innerLineWidth) * 0.51);
        result.InflateRect(margin, margin);
    }
    return result;
}

void CBBoxLineVisitor::VisitObject(const T2DLtGeneral& placement, const CChain& chain, int index) {
    box |= chain.GetVisibleBox(placement, index);
}

void CBBoxLineVisitor::VisitOutline(const T2DOutline& outline) { box |= outline.GetBBox(); }

} // namespace TovixGDI
