#include "src/attributes/Brush.h"

#include "platform/gdi/Objects.h"
#include "platform/objects/PropertyHelpers.h"
#include "src/colour/GDIArchive.h"
#include "src/colour/RGBColour.h"
#include "src/fills/Transparency.h"
#include "src/fills/gradients/FillLinear.h"

namespace TovixGDI {
namespace {

const CGDIArchive::Record<CGDIBrush>  brushRecord(100);
const CGDIArchive::Record<CBrushNone> noneRecord(101);

} // namespace

TOVIX_CLASS_IMPL(CGDIBrush, nullptr, 10)
TOVIX_CLASS_IMPL(CBrushNone, CGDIBrush::GetThisClass(), 10)
TOVIX_CLASS_IMPL(CSurfaceBrush, CGDIBrush::GetThisClass(), 10)

CGDIBrush::CGDIBrush() : CGDIBrush(nullptr, nullptr, nullptr) {}

CGDIBrush::CGDIBrush(const CFill* newFill, const CFill* newTransparency, const CLineStyle* edge) {
    Set(newFill, newTransparency, edge);
}

CGDIBrush::CGDIBrush(COLORREF colour, BYTE opacity) { SetSolid(colour, opacity); }
CGDIBrush::CGDIBrush(const CColour* colour, BYTE opacity) { SetSolid(colour, opacity); }

const CGDIBrush* CGDIBrush::GetNull() {
    static const auto brush = Kernel::MakePtr<CGDIBrush>(CFill::GetNull(), nullptr);
    return brush.get();
}

// Pictures take these from a brush that fills nothing.
bool CGDIBrush::IsPlainNoneFill(const CFill& none) const {
    return none.GetShade() == 0 && none.GetBlendMode() == Fill::Normal && none.GetAlpha() == 255;
}

const CGDIBrush* CGDIBrush::GetStockBlack() {
    static const auto brush = Kernel::MakePtr<CGDIBrush>();
    return brush.get();
}

const CGDIBrush* CGDIBrush::GetStockWhite() {
    static const auto brush = Kernel::MakePtr<CGDIBrush>(CFillSolid::GetStockWhite(), nullptr);
    return brush.get();
}

Kernel::CPtr<CGDIBrush> CGDIBrush::CreateSolidBrush(COLORREF colour, BYTE opacity) {
    return Kernel::MakePtr<CGDIBrush>(colour, opacity);
}

Kernel::CPtr<CGDIBrush> CGDIBrush::CreateLinearFillBrush(const CRect& rect, COLORREF first, COLORREF second,
                                                         BYTE opacity) {
    ColourIntPairs stops;
    stops.Add(CColourIntPair(CRGBColour(first), 0));
    stops.Add(CColourIntPair(CRGBColour(second), 10000));

    const auto gradient = Kernel::MakePtr<CFillLinear>();
    gradient->SetDefaultControls(rect);
    gradient->SetColourIntPairs(stops);

    const auto brush = CreateSolidBrush(RGB(0, 0, 0), opacity);
    brush->SetFill(gradient.get());
    return brush;
}

Kernel::CPtr<CGDIBrush> CGDIBrush::Clone() const { return Kernel::MakePtr<CGDIBrush>(*this); }

Kernel::CPtr<CGDIBrush> CGDIBrush::DeepClone() const {
    const auto copy = CGDIBrush::Clone();
    copy->CloneMembers();
    return copy;
}

Kernel::CPtr<CGDIBrush> CGDIBrush::CloneGDI() const {
    const auto copy = CGDIBrush::Clone();
    copy->CloneMembersGDI();
    return copy;
}

Kernel::CPtr<CGDIBrush> CGDIBrush::GetTransformed(const T2DLtGeneral& transform, bool scaleLineWidth) const {
    const auto copy = CGDIBrush::Clone();
    copy->TransformMembers(transform, scaleLineWidth);
    return copy;
}

bool CGDIBrush::IsSolid() const {
    return fill->IsSolid() && (transparency->IsNone() || transparency->IsSolid());
}

void CGDIBrush::Serialize(CArchive& archive) {
    TCFF::SerializeSchema(archive, 0, 0);
    SerializeFill(archive);
    SerializeTransparency(archive);
    if (archive.IsLoading())
        SetLineStyle(nullptr);
}

void CGDIBrush::SerializeMetaFile(CGDIArchive* archive) {
    archive->SerializeRecordID(brushRecord.id);
    SerializePaintRecords(archive);
}

bool CGDIBrush::GetProperties(IClassProperty* node) const {
    CP_SaveObject(node, fillKey, fill);
    CP_SaveObject(node, transparencyKey, transparency);
    CP_SaveObject(node, lineStyleKey, lineStyle);
    return true;
}

CBrushNone::CBrushNone() : CGDIBrush(CFill::GetNull(), nullptr) {}

Kernel::CPtr<CGDIBrush> CBrushNone::Clone() const { return Kernel::MakePtr<CBrushNone>(*this); }

void CBrushNone::Serialize(CArchive& archive) {
    TCFF::SerializeSchema(archive, 0, 0);
    CGDIBrush::Serialize(archive);
}

void CBrushNone::SerializeMetaFile(CGDIArchive* archive) {
    archive->SerializeRecordID(noneRecord.id);
    SerializePaintRecords(archive);
}

CSurfaceBrush::CSurfaceBrush(const CColour* colour)
    : CGDIBrush(colour), deviceBrush(colour ? std::make_shared<CBrush>(colour->GetRGB()) : nullptr) {}

Kernel::CPtr<CGDIBrush> CSurfaceBrush::Clone() const { return Kernel::MakePtr<CSurfaceBrush>(*this); }

void CSurfaceBrush::Serialize(CArchive& archive) {
    TCFF::SerializeSchema(archive, 0, 0);
    CGDIBrush::Serialize(archive);
}

} // namespace TovixGDI
