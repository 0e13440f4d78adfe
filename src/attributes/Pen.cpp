/*
 * Builds, copies, stores and judges the pens that draw outlines. The deep, process-colour and
 * transformed copies all start from a plain copy that shares its members, and then work on the
 * members of that copy. The null pen is one shared object, from which CPenNone is copied. A
 * surface pen goes another way: it holds a device pen in pixels and derives a logical pen from its
 * style, width and colour once a scale is asked for.
 */
#include "src/attributes/Pen.h"

#include "platform/base/Verify.h"
#include "platform/gdi/Objects.h"
#include "platform/objects/PropertyHelpers.h"
#include "src/colour/GDIArchive.h"
#include "src/fills/FillSolid.h"
#include "src/lines/LineStyleChain.h"
#include "src/lines/LineStyleDashed.h"
#include "src/lines/LineStyleSolid.h"

namespace TovixGDI {
namespace {

const CGDIArchive::Record<CGDIPen> penRecord(200);

constexpr WORD dotLength = 300; // per cent of the width, and of the gaps as well

} // namespace

TOVIX_CLASS_IMPL(CGDIPen, nullptr, 10)
TOVIX_CLASS_IMPL(CPenNone, CGDIPen::GetThisClass(), 10)
TOVIX_CLASS_IMPL(CSurfacePen, CGDIPen::GetThisClass(), 10)

CGDIPen::CGDIPen() : CGDIPen(nullptr, nullptr, nullptr) {}

CGDIPen::CGDIPen(const CFill* newFill, const CFill* newTransparency, const CLineStyle* style) {
    Set(newFill, newTransparency, style);
}

CGDIPen::CGDIPen(const CFill* newFill, const CLineStyle* style) : CGDIPen(newFill, nullptr, style) {}

CGDIPen::CGDIPen(COLORREF colour, double width, BYTE opacity) {
    SetSolid(colour, opacity);
    lineStyle = Kernel::MakePtr<CLineStyleSolid>(width);
}

CGDIPen::CGDIPen(const CColour* colour, double width) {
    SetSolid(colour, 255);
    lineStyle = Kernel::MakePtr<CLineStyleSolid>(width);
}

const CGDIPen* CGDIPen::GetNull() {
    static const auto pen = Kernel::MakePtr<CGDIPen>(CFill::GetNull(), nullptr, nullptr);
    return pen.get();
}

Kernel::CPtr<CGDIPen> CGDIPen::CreateSolidPen(COLORREF colour, double width, BYTE opacity) {
    return Kernel::MakePtr<CGDIPen>(colour, width, opacity);
}

Kernel::CPtr<CGDIPen> CGDIPen::Clone() const { return Kernel::MakePtr<CGDIPen>(*this); }

// The qualified call passes over the overrides of Clone, so the copy is a plain CGDIPen, whatever
// kind of pen it was made from.
Kernel::CPtr<CGDIPen> CGDIPen::DeepClone() const {
    const auto copy = CGDIPen::Clone();
    copy->CloneMembers();
    return copy;
}

Kernel::CPtr<CGDIPen> CGDIPen::CloneGDI() const {
    const auto copy = CGDIPen::Clone();
    copy->CloneMembersGDI();
    return copy;
}

Kernel::CPtr<CGDIPen> CGDIPen::GetTransformed(const T2DLtGeneral& transform, bool scaleLineWidth) const {
    const auto copy = CGDIPen::Clone();
    copy->TransformMembers(transform, scaleLineWidth);
    return copy;
}

bool CGDIPen::IsNone() const {
    if (lineStyle->IsNone())
        return true;
    return fill->IsNone() && !lineStyle->IsStroke() && !dynamic_cast<const CLineStyleChain*>(lineStyle.get());
}

// Brush strokes and pressure profiles count as transparent even where the transparency itself is
// none.
bool CGDIPen::IsTransparent() const {
    return !transparency->IsNone() || lineStyle->IsStroke() || lineStyle->HasValidPressureProfile();
}

bool CGDIPen::HasLineEnds() const {
    return lineStyle->GetStartLineEnd() != LineEnd::None || lineStyle->GetFinishLineEnd() != LineEnd::None;
}

// The order of these calls is the stored layout: if it changed, pens stored before would be read
// wrongly.
void CGDIPen::Serialize(CArchive& archive) {
    TCFF::SerializeSchema(archive, 0, 0);
    SerializeFill(archive);
    SerializeLineStyle(archive);
    SerializeTransparency(archive);
}

void CGDIPen::SerializeMetaFile(CGDIArchive* archive) { SerializePaintRecords(archive); }

bool CGDIPen::GetProperties(IClassProperty* node) const {
    CP_SaveObject(node, fillKey, fill);
    CP_SaveObject(node, lineStyleKey, lineStyle);
    CP_SaveObject(node, transparencyKey, transparency);
    return true;
}

CPenNone::CPenNone() : CGDIPen(*GetNull()) {}

Kernel::CPtr<CGDIPen> CPenNone::Clone() const { return Kernel::MakePtr<CPenNone>(*this); }

void CPenNone::Serialize(CArchive& archive) {
    TCFF::SerializeSchema(archive, 0, 0);
    CGDIPen::Serialize(archive);
}

// A width of 0 becomes 1 before the device pen is made from it. Clones share that device pen
// through its shared_ptr.
CSurfacePen::CSurfacePen(int penStyle, int pixels, COLORREF penColour)
    : style(penStyle), width(pixels == 0 ? 1 : pixels), colour(penColour) {
    const int deviceStyle = style == Solid ? PS_SOLID : style == Dotted ? PS_DOT : PS_DASHDOT;
    if (style != None)
        devicePen = std::make_shared<CPen>(deviceStyle, width, colour);
}

Kernel::CPtr<CGDIPen> CSurfacePen::Clone() const { return Kernel::MakePtr<CSurfacePen>(*this); }

const CGDIPen* CSurfacePen::GetPen(double scale) const {
    // Only the pen for the latest scale is kept. The null test gets the first one made even for a
    // scale of 0, which scaledFor holds from the start.
    if (!scaledPen || scaledFor != scale) {
        scaledPen = MakePen(scale);
        scaledFor = scale;
    }
    return scaledPen.get();
}

Kernel::CPtr<CGDIPen> CSurfacePen::MakePen(double scale) const {
    if (style == Solid || style == DashDot) {
        // The thickness is rounded to whole units, with ties to even: 1.5 and 2.5 both give 2. One
        // that would round to 0, such as 0.4, stays as it is, or the line would lose its width.
        const double thickness = scale * width, whole = RoundHalfEven(thickness);
        return CreateSolidPen(colour, whole == 0 ? thickness : whole); // units may be coarser than pixels
    }
    if (style == Dotted) {
        // Dots keep the unrounded width: at a thickness of 2.5 they are 7.5 long.
        const auto dots = Kernel::MakePtr<CLineStyleDashed>(scale * width);
        dots->SetSegmentSpacing({dotLength});
        return Kernel::MakePtr<CGDIPen>(Kernel::MakePtr<CFillSolid>(colour).get(), dots.get());
    }
    TC_VERIFY(style == None);
    return Kernel::MakePtr<CPenNone>();
}

void CSurfacePen::Serialize(CArchive& archive) {
    TCFF::SerializeSchema(archive, 0, 0);
    CGDIPen::Serialize(archive);
}

} // namespace TovixGDI
