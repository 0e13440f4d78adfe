#include "src/render/MetaFileRC.h"

#include "platform/base/Verify.h"
#include "src/attributes/Brush.h"
#include "src/colour/GDIArchive.h"

namespace TovixGDI {
namespace {

namespace RecordId {
constexpr int32_t polygon = 0, polyPolygon = 1, pushBrush = 102, popBrush = 103, popPen = 203, head = 500;
}

} // namespace

TOVIX_CLASS_IMPL(CMetaFileObject, nullptr, 0)

void CMetaFileObject::Execute(CRenderContext*) const { TC_VERIFY(!"every kind overrides this"); }
void CMetaFileObject::SerializeMetaFile(CGDIArchive*) { TC_VERIFY(!"every kind overrides this"); }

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

void CMetaFileRC::PushBrush(const CGDIBrush* given) {
    const CGDIBrush& brush = given ? *given : *CGDIBrush::GetNull();
    archive << RecordId::pushBrush;
    if (dynamic_cast<const CSurfaceBrush*>(given)) // it has no record, and the reader expects one
        archive.WriteRecord(CGDIBrush(brush));
    else
        archive.WriteRecord(brush);
    CRenderContext::PushBrush(given);
}

const CGDIBrush* CMetaFileRC::PopBrush() {
    archive << RecordId::popBrush;
    return CRenderContext::PopBrush();
}

void CMetaFileRC::WritePoints(const T2DArrayPoint& points) {
    for (const CPoint point : points)
        archive << point.x << point.y;
}

// The stream has never held the number of points here.
void CMetaFileRC::DoPolygon(const T2DArrayPoint& points) {
    archive << RecordId::polygon;
    WritePoints(points);
}

void CMetaFileRC::DoPolyPolygon(const T2DArrayPoint& points, const CArray<int>& counts) {
    // The record counts in 16 bits. Nothing is written of one that no reader could get past.
    if (points.size() > UINT16_MAX || counts.size() > UINT16_MAX) {
        OnError(RcError::DrawingFailed);
        return;
    }
    archive << RecordId::polyPolygon << WORD(points.size());
    WritePoints(points);
    archive << WORD(counts.size());
    for (const int count : counts)
        archive << count;
}

} // namespace TovixGDI
