// Groups: their children, bounds and stored form
#include "src/metafile/GroupRecord.h"

#include "src/fills/meshes/WarpMesh.h"
#include "src/metafile/RecordFields.h"

#include <algorithm>

namespace TovixGDI {
namespace {

// A mirroring or turning transform can swap the edges: left 10 and right 30 may become -10 and
// -30, which normalising turns into -30 and -10. The comparisons of edges in this file need that
// order.
CRect MappedUpright(const CRect& rect, const T2DLtGeneral& transform) {
    CRect mapped = transform.ApplyTo(rect, false);
    mapped.NormalizeRect();
    return mapped;
}

// Unlike a CRect's own operations, these keep flat boxes.
CRect Intersection(const CRect& a, const CRect& b) {
    // Boxes that do not meet give a left beyond the right, or a top beyond the bottom: 0 to 10
    // with 20 to 30 gives 20 to 10. The caller has to test for that.
    return {std::max(a.left, b.left), std::max(a.top, b.top), std::min(a.right, b.right),
            std::min(a.bottom, b.bottom)};
}

// With noBounds on one side the result is the other box, since its edges are the extremes of int.
// So the first record needs no case of its own.
CRect Union(const CRect& a, const CRect& b) {
    return {std::min(a.left, b.left), std::min(a.top, b.top), std::max(a.right, b.right),
            std::max(a.bottom, b.bottom)};
}

// The pen goes before the edge, and the first that is not none decides, even if its style is null.
const CLineStyle* GetOutlineStyle(const TMetafileRecord& record) {
    for (const CGDIPen* pen : {record.pen.get(), record.edge.get()})
        if (pen && !pen->IsNone())
            return pen->GetLineStyle();
    return nullptr;
}

} // namespace

TOVIX_CLASS_IMPL(TMRTransform, nullptr, 1)

TMRTransform::TMRTransform(const TMRTransform& other)
    : IPropHandler(), TMetafileRecord(other), transform(other.transform), bounds(other.bounds) {
    // The children are cloned in depth, so the copy shares no record with the original, and the
    // bounds are taken over without being calculated again.
    children.reserve(other.children.size());
    for (const auto& child : other.children)
        AddRecord(child->CloneRecord());
}

std::unique_ptr<TMetafileRecord> TMRTransform::CloneRecord() const {
    return std::make_unique<TMRTransform>(*this);
}

// The transform stays.
void TMRTransform::Reset() {
    children.clear();
    bounds = noBounds;
}

// Dropping null here keeps the promise that no child is null, on which the loops over the children
// rely.
void TMRTransform::AddRecord(std::unique_ptr<TMetafileRecord> record) {
    if (record)
        children.push_back(std::move(record));
}

void TMRTransform::SubstituteText(const CString& from, const CString& to) {
    for (const auto& child : children)
        child->SubstituteText(from, to);
}

void TMRTransform::SubstituteBitmap(const CLtBitmap* bitmap) {
    for (const auto& child : children)
        child->SubstituteBitmap(bitmap);
}

// A group is visited before its children. The visitor may change the children of the group that it
// is given, but not those of a group further up, whose loop is still running.
void TMRTransform::ForEachRecord(const std::function<void(TMetafileRecord&)>& visit) {
    visit(*this);
    for (const auto& child : children)
        child->ForEachRecord(visit);
}

// ---- Bounds

CRect TMRTransform::GetBBox() const { return bounds.IsRectEmpty() ? CRect() : bounds; }
// There are 72000 units to the inch, so at 96 dpi a box 72000 wide becomes 96 wide. GetBBox is
// virtual, and a mesh scales its own box.
CRect TMRTransform::GetBBox(int dpi) const { return T2DLtScale(dpi / 72000.).ApplyTo(GetBBox(), false); }

void TMRTransform::AddRecordToBounds(const TMetafileRecord* record, const CRect& clip) {
    CRect box = record->GetShownBox();
    // Only a point is left out; a level or upright line has one side of zero and counts.
    if (box.Width() == 0 && box.Height() == 0)
        return;
    box.NormalizeRect();
    if (const CLineStyle* style = GetOutlineStyle(*record)) {
        // The exact box costs as much as making the line, and most records lie well inside.
        if (Union(bounds, MappedUpright(style->GetApproxBBox(box), transform)) == bounds)
            return;
        // The exact box is taken only where it is larger, so a style never shrinks the record's
        // own box.
        if (const CRect withLine = style->GetBBox(box);
            withLine.Width() > box.Width() || withLine.Height() > box.Height())
            box = withLine;
    }
    box = MappedUpright(box, transform);
    // The clip is already in the parent's units, so it is applied only after the mapping.
    if (!clip.IsRectEmpty())
        box = Intersection(box, clip);
    if (box.left <= box.right && box.top <= box.bottom)
        bounds = Union(bounds, box);
}

// A clip holds for the children after it, and each new one replaces the last instead of narrowing
// it. With a clip from 0 to 100, a record from 50 to 200 adds 50 to 100. An empty clip box lifts
// the clip.
void TMRTransform::CalculateBounds() {
    bounds = noBounds;
    CRect clip;
    for (const auto& child : children)
        if (!child->IsClip())
            AddRecordToBounds(child.get(), clip);
        else if ((clip = child->GetClipBox()) != CRect())
            clip = MappedUpright(clip, transform);
    // If no child has added anything, the last clip stands for the bounds.
    if (bounds == noBounds)
        bounds = clip;
}

bool TMRTransform::IsClip() const {
    // Without the first test an empty group would pass for a clip, as all_of is true for an empty
    // range.
    return !children.empty() &&
           std::ranges::all_of(children, [](const auto& child) { return child->IsClip(); });
}

// ---- Properties

bool TMRTransform::GetProperties(IClassProperty* node) const {
    if (!TMetafileRecord::GetProperties(node))
        return false;
    CP_SaveType(node, "Bounds", bounds);
    CP_SaveTypeDefault(node, "Transform", transform);
    return CP_SaveList(node, "Records", children);
}

bool TMRTransform::SetProperties(IClassProperty* node) {
    TMetafileRecord::SetProperties(node);
    CP_LoadTypeDefault(node, "Bounds", bounds);

    // Older files have the six numbers in a child.
    if (const IClassProperty* older = node->GetChild("Transform");
        !CP_LoadTypeDefault(node, "Transform", transform) && older)
        for (const auto& [key, number] : {std::pair("m11", &transform.m11),
                                          {"m12", &transform.m12},
                                          {"m13", &transform.m13},
                                          {"m21", &transform.m21},
                                          {"m22", &transform.m22},
                                          {"m23", &transform.m23}})
            CP_LoadType(older, key, *number);

    CP_LoadList(node, "Records", children);
    // Keeps the rule that no child is null, whatever the list has yielded.
    std::erase(children, nullptr);
    return true;
}

// ---- Meshes

TOVIX_CLASS_IMPL(TMRMesh, TMRTransform::GetThisClass(), 1)

TMRMesh::TMRMesh(const T2DMesh_Net* given) : mesh(given ? given->Clone() : nullptr) {}

// The children are cloned, but the copy shares the mesh, which is const here.
std::unique_ptr<TMetafileRecord> TMRMesh::CloneRecord() const { return std::make_unique<TMRMesh>(*this); }

// The mesh's own box is counted in sides of the group's.
CRect TMRMesh::GetBBox() const {
    if (!mesh)
        return {};
    const CRect      box   = TMRTransform::GetBBox();
    const T2DDblRect share = mesh->GetBBox();
    // Left and top are counted from the near edges, right and bottom from the far ones. For a box
    // from 100 to 300 and a share from 0.1 to 1.25, the result runs from 120 to 350. A share from
    // 0 to 1 gives the box itself.
    return {SaturatedSum(box.left, ToInt(share.left * box.Width())),
            SaturatedSum(box.top, ToInt(share.top * box.Height())),
            SaturatedSum(box.right, ToInt((share.right - 1) * box.Width())),
            SaturatedSum(box.bottom, ToInt((share.bottom - 1) * box.Height()))};
}

bool TMRMesh::GetProperties(IClassProperty* node) const {
    // Written only where it differs from the group's box, which SetProperties assumes when the
    // entry is missing.
    if (const auto* warp = dynamic_cast<const CWarpMesh*>(mesh.get());
        warp && warp->GetSrcBBox() != TMRTransform::GetBBox())
        CP_SaveType(node, "SourceBox", warp->GetSrcBBox());
    return TMRTransform::GetProperties(node) && CP_SaveObject(node, "Mesh", mesh);
}

bool TMRMesh::SetProperties(IClassProperty* node) {
    // This has to come first, because the bounds that it reads are the default for the covered box
    // below.
    TMRTransform::SetProperties(node);
    Kernel::CPtr<T2DMesh_Net> read;
    if (CP_LoadObject(node, "Mesh", read))
        read = read->Clone();                                // another record may name the same one
    if (auto* warp = dynamic_cast<CWarpMesh*>(read.get())) { // which does not store what it covers
        CRect covered = TMRTransform::GetBBox();
        CP_LoadType(node, "SourceBox", covered);
        warp->SetSrcBBox(covered, true);
    }
    mesh = read;
    return true;
}

} // namespace TovixGDI
