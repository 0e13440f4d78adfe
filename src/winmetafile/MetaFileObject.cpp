/*
 * Stores drawing calls in an archive as records and performs them on a render context when they
 * are read back. A constructor that gets an archive keeps its arguments and at once writes the
 * record's number, then its data. ReadAndExecuteObject reads one record and runs its Execute.
 * SerializeItems works in both directions, so the order of the calls in a SerializeMetaFile is
 * also the layout of the stored record.
 */
#include "src/winmetafile/MetaFileObject.h"

#include "platform/base/Verify.h"
#include "src/colour/GDIArchive.h"
#include "src/render/RenderContext.h"

namespace TovixGDI {
namespace {

const CGDIArchive::Record<CPolyPolygonObject> polyPolygonRecord(1);
const CGDIArchive::Record<CPushBrushObject>   pushBrushRecord(102);
const CGDIArchive::Record<CPopBrushObject>    popBrushRecord(103);

template <class Items>
void SerializeItems(CArchive& archive, Items& items) {
    size_t count = items.size();
    TCFF::SerializeAsWord(archive, count);
    // Comes before resize, so that a count from the archive is looked at before memory is taken
    // for it. sizeof does not evaluate items[0], so an empty list does no harm here.
    if (archive.IsLoading())
        archive.Require(count, sizeof items[0]);
    items.resize(count);
    for (auto& item : items)
        TCFF::Serialize(archive, item);
}

} // namespace

TOVIX_CLASS_IMPL(CMetaFileObject, nullptr, 0)
TOVIX_CLASS_IMPL(CPolyPolygonObject, CMetaFileObject::GetThisClass(), 0)
TOVIX_CLASS_IMPL(CPushBrushObject, CMetaFileObject::GetThisClass(), 0)
TOVIX_CLASS_IMPL(CPopBrushObject, CMetaFileObject::GetThisClass(), 0)

void CGDIArchive::ReadAndExecuteObject(CRenderContext* context) {
    ReadRecord<CMetaFileObject>()->Execute(context);
}

void CMetaFileObject::Execute(CRenderContext*) const { TC_VERIFY(!"every kind overrides this"); }
void CMetaFileObject::SerializeMetaFile(CGDIArchive*) { TC_VERIFY(!"every kind overrides this"); }

CPolyPolygonObject::CPolyPolygonObject(const T2DArrayPoint* allPoints, const CArray<int>* ofEach,
                                       CGDIArchive* archive)
    : points(*allPoints), counts(*ofEach) {
    SerializeMetaFile(archive);
}

void CPolyPolygonObject::Execute(CRenderContext* context) const { context->PolyPolygon(points, counts); }

void CPolyPolygonObject::SerializeMetaFile(CGDIArchive* archive) {
    // A word holds 65535 at most, so 65536 points throw, and do so before the record's number is
    // in the archive.
    if (archive->IsStoring() && std::max(points.size(), counts.size()) > mostPoints)
        AfxThrowArchiveException(CArchiveException::badIndex);
    archive->SerializeRecordID(polyPolygonRecord.id);
    SerializeItems(*archive, points);
    SerializeItems(*archive, counts);
}

CPushBrushObject::CPushBrushObject(const CGDIBrush* given, CGDIArchive* archive) {
    // A null brush leaves the member as CGDIBrush::GetNull(), so there is always a brush to write.
    if (dynamic_cast<const CSurfaceBrush*>(given)) // it has no record, and the reader expects one
        brush = Kernel::MakePtr<CGDIBrush>(*given);
    else if (given)
        brush = given->Clone();
    SerializeMetaFile(archive);
}

void CPushBrushObject::Execute(CRenderContext* context) const { context->PushRecordedBrush(brush.get()); }

void CPushBrushObject::SerializeMetaFile(CGDIArchive* archive) {
    archive->SerializeRecordID(pushBrushRecord.id);
    archive->SerializeRecord(brush);
}

CPopBrushObject::CPopBrushObject(CGDIArchive* archive) { SerializeMetaFile(archive); }

void CPopBrushObject::Execute(CRenderContext* context) const { context->PopRecordedBrush(); }
void CPopBrushObject::SerializeMetaFile(CGDIArchive* archive) {
    archive->SerializeRecordID(popBrushRecord.id);
}

} // namespace TovixGDI
