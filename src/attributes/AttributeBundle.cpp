/*
 * Sets, copies, transforms and stores a fill, a transparency and a line style, held by counted
 * pointers that other bundles may share. A shared object is therefore not changed in place: the
 * transforms clone it, change the clone and replace the pointer. Cloning, loading single members
 * and reading properties all end in the three setters, which share an object that is already
 * counted and put a stock object in the place of null.
 */
#include "src/attributes/AttributeBundle.h"

#include "platform/objects/PropertyHelpers.h"
#include "src/colour/GDIArchive.h"
#include "src/fills/Transparency.h"

namespace TovixGDI {
namespace {

// A count of 0 means that no counted pointer owns the object, as with a local variable. A pointer
// taken to it would delete it on release, so the setters clone it instead.
bool IsHeld(const Kernel::CRefCount& object) { return object.GetRefCount() != 0; }

Kernel::CPtr<const CFill> MakeTransparency(BYTE opacity) {
    if (opacity == 255)
        return CTransparency::GetNull();
    return Kernel::MakePtr<CTransparencyFlat>(opacity);
}

Kernel::CPtr<const CFill> Transformed(const Kernel::CPtr<const CFill>& fill, const T2DLtGeneral& transform) {
    if (fill->IsNone() || fill->IsSolid())
        return fill;
    const Kernel::CPtr<CFill> copy = fill->CloneWithAdjustments();
    copy->Transform(transform);
    return copy;
}

// Writes the member and answers it, or answers what is read in its place
template <class T>
Kernel::CPtr<const T> Exchange(CArchive& archive, const Kernel::CPtr<const T>& member) {
    // When writing, the member itself is the answer, so the caller sees no difference and sets
    // nothing.
    if (archive.IsLoading())
        return archive.ReadShared<T>();
    archive.WriteObject(member.get());
    return member;
}

template <class T>
Kernel::CPtr<T> Load(IClassProperty* node, const char* key) {
    Kernel::CPtr<T> object;
    CP_LoadObject(node, key, object);
    return object;
}

} // namespace

// Null gives a black fill here, whereas the other two setters turn null into their null object.
void CAttributeBundle::SetFill(const CFill* given) {
    if (!given)
        fill = CFillSolid::GetStockBlack();
    else if (IsHeld(*given))
        fill = given;
    else if (given->IsNone() && IsPlainNoneFill(*given))
        fill = CFill::GetNull();
    else
        fill = given->CloneWithAdjustments();
}

void CAttributeBundle::SetTransparency(const CFill* given) {
    if (given && IsHeld(*given))
        transparency = given;
    else if (!given || (given->IsNone() && IsPlainNoneTransparency()))
        transparency = CTransparency::GetNull();
    else
        transparency = given->CloneWithAdjustments();
}

void CAttributeBundle::SetLineStyle(const CLineStyle* given) {
    if (given && IsHeld(*given))
        lineStyle = given;
    else if (!given || given->IsNone())
        lineStyle = CLineStyle::GetNull();
    else
        lineStyle = given->Clone();
}

void CAttributeBundle::Set(const CFill* newFill, const CFill* newTransparency, const CLineStyle* newStyle) {
    SetFill(newFill);
    SetTransparency(newTransparency);
    SetLineStyle(newStyle);
}

void CAttributeBundle::SetSolid(COLORREF colour, BYTE opacity) {
    if (colour == RGB(0, 0, 0))
        fill = CFillSolid::GetStockBlack();
    else if (colour == RGB(255, 255, 255))
        fill = CFillSolid::GetStockWhite();
    else
        fill = Kernel::MakePtr<CFillSolid>(colour);
    transparency = MakeTransparency(opacity);
    lineStyle    = CLineStyle::GetNull();
}

void CAttributeBundle::SetSolid(const CColour* colour, BYTE opacity) {
    // Sets the opacity and removes the line; the black fill stays only if no colour is given. A
    // given colour gets a new fill even when it is black.
    SetSolid(RGB(0, 0, 0), opacity);
    if (colour)
        fill = Kernel::MakePtr<CFillSolid>(*colour);
}

// Compares pointers, not contents: two bundles that each made their own red fill answer false.
bool CAttributeBundle::SharesAllWith(const CAttributeBundle& other) const {
    return fill == other.fill && transparency == other.transparency && lineStyle == other.lineStyle;
}

void CAttributeBundle::CloneMembers() {
    // The temporary pointers live until Set returns and count as holders, so the setters share
    // these clones and do not copy them again.
    Set(fill->CloneWithAdjustments().get(), transparency->CloneWithAdjustments().get(),
        lineStyle->Clone().get());
}

void CAttributeBundle::CloneMembersGDI() {
    Set(fill->CloneGDI().get(), transparency->CloneGDI().get(), lineStyle->CloneGDI().get());
}

void CAttributeBundle::TransformMembers(const T2DLtGeneral& transform, bool scaleLineWidth) {
    fill         = Transformed(fill, transform);
    transparency = Transformed(transparency, transform);
    if (lineStyle->IsNone())
        return;

    const Kernel::CPtr<CLineStyle> copy     = lineStyle->Clone();
    const bool                     scalable = copy->IsScalable();
    // The flag is raised for the Transform call alone. Without putting it back, one call with
    // scaleLineWidth would leave the style scalable for good.
    copy->SetScalable(scalable || scaleLineWidth);
    copy->Transform(transform);
    copy->SetScalable(scalable);
    lineStyle = copy;
}

void CAttributeBundle::SerializeFill(CArchive& archive) {
    if (const auto object = Exchange(archive, fill); object != fill)
        SetFill(object.get());
}

void CAttributeBundle::SerializeTransparency(CArchive& archive) {
    if (const auto object = Exchange(archive, transparency); object != transparency)
        SetTransparency(object.get());
}

void CAttributeBundle::SerializeLineStyle(CArchive& archive) {
    if (const auto object = Exchange(archive, lineStyle); object != lineStyle)
        SetLineStyle(object.get());
}

void CAttributeBundle::SerializePaintRecords(CGDIArchive* archive) {
    // The records follow each other in this order, which reading and writing must share. The line
    // style is not among them.
    archive->SerializeRecord(fill);
    archive->SerializeRecord(transparency);
}

bool CAttributeBundle::SetProperties(IClassProperty* node) {
    // An empty pointer from Load becomes the setter's stock object, so this still answers true,
    // and the earlier value is not kept.
    SetFill(Load<CFill>(node, fillKey).get());
    SetTransparency(Load<CFill>(node, transparencyKey).get());
    SetLineStyle(Load<CLineStyle>(node, lineStyleKey).get());
    return true;
}

} // namespace TovixGDI
