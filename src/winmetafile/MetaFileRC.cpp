/*
 * Writes polygons, brush pushes and pops, and pen pops to an archive as records; the stack
 * overrides write first and then call CRenderContext, so that its own stacks keep step with the
 * stream.
 */
#include "src/winmetafile/MetaFileRC.h"

#include "src/colour/GDIArchive.h"

namespace TovixGDI {
namespace {

// No object reads these back.
namespace RecordId {
constexpr int32_t polygon = 0, popPen = 203, head = 500;
}

} // namespace

// The archive is held by reference, so it must not be null and must outlive this object.
CMetaFileRC::CMetaFileRC(CGDIArchive* openForStoring)
    : CRenderContext(RC_ColourOrder::Bgr), archive(*openForStoring) {}

bool CMetaFileRC::Create(const CRect& page) {
    archive << RecordId::head << page.left << page.top << page.right << page.bottom;
    return true;
}

const CGDIPen* CMetaFileRC::PopPen() {
    archive << RecordId::popPen;
    return CRenderContext::PopPen();
}

void CMetaFileRC::PushBrush(const CGDIBrush* brush) {
    const CPushBrushObject written(brush, &archive);
    CRenderContext::PushBrush(brush);
}

const CGDIBrush* CMetaFileRC::PopBrush() {
    const CPopBrushObject written(&archive);
    return CRenderContext::PopBrush();
}

// The stream has never held the number of points here.
void CMetaFileRC::DoPolygon(const T2DArrayPoint& points) {
    archive << RecordId::polygon;
    for (const CPoint point : points)
        archive << point.x << point.y;
}

void CMetaFileRC::DoPolyPolygon(const T2DArrayPoint& points, const CArray<int>& counts) {
    // Both sizes are held against one limit before the record is begun, so a refused shape adds
    // nothing to the stream.
    if (std::max(points.size(), counts.size()) > CPolyPolygonObject::mostPoints) {
        OnError(RcError::DrawingFailed);
        return;
    }
    const CPolyPolygonObject written(&points, &counts, &archive);
}

} // namespace TovixGDI
