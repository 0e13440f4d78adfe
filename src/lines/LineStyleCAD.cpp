/*
 * Keeps a line pattern as an ordered list of owned segments with a scale, and leaves the drawing
 * to a helper made for each call. The width is held by the base and passed on to the worker and
 * the segments, and SetWidth is what brings them together. Masked copying of the pattern and both
 * ways of loading therefore end with SetWidth. AddSegment does not pass the width on, so set it
 * after adding segments.
 */
#include "src/lines/LineStyleCAD.h"

#include "platform/objects/Persist.h"
#include "src/lines/LineFields.h"
#include "src/lines/LineStyleCADHelper.h"

namespace TovixGDI {
namespace {

bool SaveSegments(IClassProperty* node, const char* key, const CLineStyleCAD::Segments& segments) {
    return CP_SaveList(node, key, segments);
}

// A segment that cannot be read is left out.
bool LoadSegments(IClassProperty* node, const char* key, CLineStyleCAD::Segments& segments) {
    const IClassProperty* list = node->GetChild(key);
    // A list that is there replaces the old segments. If it is missing, they are cleared only when
    // the node asks for defaults, and stay otherwise.
    if (list || node->GetLoadDefaults())
        segments.clear();
    if (!list)
        return true;
    for (IClassProperty* item : list->GetChildren(IClassProperty::ITEM_TAG))
        if (std::unique_ptr<CLineStyleCADSegment> segment; CP_LoadObject(item, nullptr, segment))
            segments.push_back(std::move(segment));
    return true;
}

} // namespace

// Creates the template's members for this kind here, as their bodies are in LineFields.h and not
// in the header that declares them.
template class PatternLineStyle<CLineStyleCAD>;

TOVIX_CLASS_IMPL(CLineStyleCAD, CLineStyle::GetThisClass(), 1)

const TovixFields::List<CLineStyleCAD>& CLineStyleCAD::Fields() {
    static const TovixFields::List<CLineStyleCAD> list{
        TovixFields::Field(&CLineStyleCAD::segments, "segments")
            .Stored(SaveSegments, LoadSegments)
            .Mask(Mask_Pattern),
        NumberField(&CLineStyleCAD::scale, "scale", 1).Mask(Mask_Pattern)};
    return list;
}

CLineStyleCAD::CLineStyleCAD() { worker.SetLineCap(Round); }

CLineStyleCAD::CLineStyleCAD(const CLineStyleCAD& other)
    : IPropHandler(), PatternLineStyle(other), worker(other.worker) {
    // This is the list of this class, so it adds just the segments and the scale; the base and the
    // worker are already copied.
    Fields().Copy(*this, other);
}

void CLineStyleCAD::AddSegment(std::unique_ptr<CLineStyleCADSegment> segment) {
    // Null is dropped here because the loops over the segments use each pointer without a test.
    if (segment)
        segments.push_back(std::move(segment));
}

void CLineStyleCAD::AddDash(double length) { AddSegment(std::make_unique<CLineStyleCADSegmentDash>(length)); }

void CLineStyleCAD::AddDot() { AddSegment(std::make_unique<CLineStyleCADSegmentDot>()); }

void CLineStyleCAD::AddSpace(double length) {
    AddSegment(std::make_unique<CLineStyleCADSegmentSpace>(length));
}

void CLineStyleCAD::AddText(const CString& text, double angle, double xOffset, double yOffset,
                            double textScale) {
    AddSegment(std::make_unique<CLineStyleCADSegmentText>(text, angle, xOffset, yOffset, textScale));
}

void CLineStyleCAD::AddShape(const CLineStyleCADShape* shape, double angle, double xOffset, double yOffset,
                             double shapeScale) {
    AddSegment(std::make_unique<CLineStyleCADSegmentShape>(shape, angle, xOffset, yOffset, shapeScale));
}

void CLineStyleCAD::SetWidth(double value) {
    CLineStyle::SetWidth(value);
    worker.SetWidth(value);
    for (const auto& segment : segments)
        segment->SetWidth(value);
}

void CLineStyleCAD::ChangeUnits(double perUnit) {
    scale *= perUnit;
    for (const auto& segment : segments)
        segment->ChangeUnits(perUnit);
}

void CLineStyleCAD::Generate(const CPoint* points, int count, bool closed, CLineStyleVisitor* visitor,
                             double resolution) const {
    CLineStyleCADHelper(*this, visitor, resolution).Generate(points, count, closed);
}

double CLineStyleCAD::GetReach() const {
    // The largest single reach counts, not the sum: 3, 2 and a segment of 7 give 7.
    double reach = std::max(CLineStyle::GetReach(), worker.GetReach());
    for (const auto& segment : segments)
        reach = std::max(reach, segment->GetReach());
    return reach;
}

void CLineStyleCAD::SetMasked(const CLineStyle& source, DWORD mask) {
    // Copies the width before the pattern. If a target of width 2 takes only the pattern of a
    // source of width 5, its segments must be set back to 2.
    PatternLineStyle::SetMasked(source, mask);
    if (mask & Mask_Pattern)
        SetWidth(GetWidth()); // the dots came with the source's
}

void CLineStyleCAD::Serialize(CArchive& archive) {
    int schema = 0;
    TCFF::SerializeSchema(archive, schema);
    CLineStyle::Serialize(archive);

    if (archive.IsStoring()) {
        archive << int32_t(segments.size());
        for (const auto& segment : segments)
            Persist::WritePointer(archive, segment.get());
    } else {
        // Clears what the object held before, or the read segments would be added to it. The order
        // read is the order of the pattern.
        segments.clear();
        for (DWORD count = archive.ReadCount(sizeof(WORD)); count > 0; --count)
            AddSegment(Persist::ReadOwned<CLineStyleCADSegment>(archive));
    }
    SerializeNumber(archive, scale, 1);
    // The base has read the width straight into its member. Only now, with the segments in place,
    // can it reach them and the worker.
    if (archive.IsLoading())
        SetWidth(GetWidth());
}

bool CLineStyleCAD::SetProperties(IClassProperty* node) {
    if (!PatternLineStyle::SetProperties(node))
        return false;
    SetWidth(GetWidth());
    return true;
}

} // namespace TovixGDI
