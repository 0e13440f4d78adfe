/*
 * Keeps one gradient stop: an owned colour that may be missing, a position, and the curve towards
 * the next stop. The type decides which curve data counts; points or a spline left from an earlier
 * type stay in the object but are neither compared, copied nor stored. For drawing, a stop turns
 * into a gradient position that carries a device word or an alpha along with the curve. Reading
 * and writing share one routine, so the order of its calls is the format.
 */
#include "src/fills/gradients/ColourIntPair.h"

#include "platform/objects/PropertyHelpers.h"
#include "src/colour/ColourVisitor.h"
#include "src/colour/GDIArchive.h"
#include "src/colour/RGBColour.h"
#include "src/fills/Records.h"
#include "src/fills/gradients/GradientColPos.h"

namespace TovixGDI {

namespace {

const CGDIArchive::Record<CColourIntPair> record(Fill::StopRecord);

} // namespace

TOVIX_CLASS_IMPL(CColourIntPair, nullptr, 10)

CColourIntPair::CColourIntPair()  = default;
// Defined here because the header only declares CColour, and destroying the owned colour needs the
// full type.
CColourIntPair::~CColourIntPair() = default;

CColourIntPair::CColourIntPair(const CColour& stopColour, int position)
    : colour(stopColour.Clone()), value(position) {}

CColourIntPair::CColourIntPair(const CColourIntPair& other)
    : IPropHandler(), TCObject(), colour(other.colour ? other.colour->Clone() : nullptr), value(other.value) {
    // The type starts as Linear and is changed by the setters, so only the curve in use is copied.
    if (other.type == Bezier)
        SetBezier(other.p1, other.p2);
    else if (other.type == Spline)
        SetSpline(other.spline);
}

// The members start at their defaults, so the source is left without a colour, at position 0 and
// Linear.
CColourIntPair::CColourIntPair(CColourIntPair&& other) noexcept { swap(other); }

// The argument is already a copy or a moved stop, so assigning a stop to itself works, and a copy
// that throws leaves this one unchanged.
CColourIntPair& CColourIntPair::operator=(CColourIntPair other) noexcept {
    swap(other);
    return *this;
}

void CColourIntPair::swap(CColourIntPair& other) noexcept {
    std::swap(colour, other.colour);
    std::swap(value, other.value);
    std::swap(type, other.type);
    std::swap(p1, other.p1);
    std::swap(p2, other.p2);
    std::swap(spline, other.spline);
}

const CColour& CColourIntPair::GetColourOrBlack() const {
    // One black serves all stops without a colour. Callers get a reference to it or to the owned
    // colour, which ends when that colour is replaced.
    static const CRGBColour black;
    return *(colour ? colour.get() : &black);
}

void CColourIntPair::SetColour(const CColour& newColour) { colour = newColour.Clone(); }

BYTE CColourIntPair::GetAlpha() const { return BYTE(GetColourOrBlack().GetAlpha()); }

void CColourIntPair::SetAlpha(BYTE alpha) {
    // Without a colour there is nowhere to keep an alpha, so the call has no effect.
    if (colour)
        colour->SetAlpha(alpha);
}

void CColourIntPair::SetBezier(T2DDblPoint first, T2DDblPoint second) {
    type = Bezier;
    p1   = first;
    p2   = second;
}

void CColourIntPair::SetSpline(Kernel::CSpline curve) {
    type   = Spline;
    spline = std::move(curve);
}

bool CColourIntPair::IsStraight() const {
    if (type == Bezier)
        return CGradientColPosBezier::IsStraight(p1, p2);
    // A spline with two knots has only its ends and counts as straight.
    return type == Linear || spline.GetKnotCount() == 2;
}

bool CColourIntPair::GetBezierPoints(T2DDblPoint& first, T2DDblPoint& second) const {
    if (type != Bezier)
        return false;
    first  = p1;
    second = p2;
    return true;
}

bool CColourIntPair::GetSpline(Kernel::CSpline& curve) const {
    if (type == Spline) {
        curve = spline;
        return true;
    }
    curve = {};
    curve.AddKnot(0, 0);
    // A bent Bezier is sampled at 1/6 to 5/6, which gives seven knots with the ends. A straight
    // curve, Linear included, gets the two ends alone.
    for (int sixth = 1; sixth < 6 && !IsStraight(); ++sixth) {
        const double x = sixth * (1.0 / 6);
        curve.AddKnot(x, CGradientColPosBezier::Evaluate(p1, p2, x));
    }
    curve.AddKnot(1, 1);
    return false;
}

std::unique_ptr<CGradientColPos> CColourIntPair::GetColourGradient(DWORD word) const {
    if (type == Bezier)
        return std::make_unique<CGradientColPosBezier>(word, value, p1, p2);
    if (type == Spline)
        return std::make_unique<CGradientColPosSpline>(word, value, spline);
    return std::make_unique<CGradientColPos>(word, value);
}

std::unique_ptr<CGradientColPos> CColourIntPair::GetAlphaGradient(BYTE alpha) const {
    return GetColourGradient(alpha);
}

void CColourIntPair::MakeGDISafe() {
    if (colour)
        colour = colour->CloneGDI();
}

void CColourIntPair::Accept(CColourVisitor* visitor) {
    if (colour)
        colour->Accept(visitor);
}

void CColourIntPair::Accept(CColourReplaceVisitor* visitor) {
    // This visitor is handed the owning pointer, not the colour as above.
    if (colour)
        visitor->Replace(colour);
}

bool CColourIntPair::IsEqual(const CColourIntPair& other, TCIsEqualFlag::Type flag) const {
    // If either colour is missing, the pointers are compared: two missing ones are equal, but a
    // missing one differs from an explicit black.
    const bool sameColour =
        colour && other.colour ? colour->IsEqual(*other.colour, flag) : colour == other.colour;
    return sameColour && value == other.value && type == other.type &&
           (type != Bezier || (p1 == other.p1 && p2 == other.p2)) &&
           (type != Spline || spline == other.spline);
}

void CColourIntPair::Serialize(CArchive& archive) {
    const int schema = TCFF::SerializeSchema(archive, 0, 1);
    if (archive.IsStoring())
        archive.WriteOwned(colour.get());
    else
        colour = archive.ReadOwned<CColour>();
    TCFF::SerializeAsWord(archive, value);
    // Schema 0 ends here and leaves the curve as it was, which is Linear in a new stop.
    if (schema == 0)
        return;

    BYTE curve = BYTE(type);
    TCFF::Serialize(archive, curve);
    // An unknown curve number, say 7, is read as Linear, and no curve data is then expected after
    // it.
    type = curve <= Spline ? Type(curve) : Linear;
    if (type == Bezier) {
        p1.Serialize(archive);
        p2.Serialize(archive);
    } else if (type == Spline) {
        spline.Serialize(archive);
    }
}

void CColourIntPair::SerializeMetaFile(CGDIArchive* archive) {
    archive->SerializeRecordID(record.id);
    // A missing colour is written as black, so it comes back as a real colour.
    if (archive->IsStoring())
        archive->WriteRecord(GetColourOrBlack());
    else
        colour = archive->ReadRecord<CColour>();
    TCFF::SerializeAsWord(*archive, value);
}

bool CColourIntPair::GetProperties(IClassProperty* node) const {
    if (colour)
        CP_SaveObject(node, nullptr, colour);
    CP_SaveTypeDefault(node, "value", value);
    CP_SaveEnum(node, "type", type);
    if (type == Bezier) {
        CP_SaveType(node, "p1", p1);
        CP_SaveType(node, "p2", p2);
    } else if (type == Spline) {
        spline.GetProperties(node->AddProperty("spline"));
    }
    return true;
}

bool CColourIntPair::SetProperties(IClassProperty* node) {
    CP_LoadObject(node, nullptr, colour);
    CP_LoadTypeDefault(node, "value", value);
    // The type must be loaded before the curve, since it decides which of the two is looked for.
    CP_LoadEnum(node, "type", type);
    if (type == Bezier) {
        CP_LoadTypeDefault(node, "p1", p1);
        CP_LoadTypeDefault(node, "p2", p2);
    } else if (IClassProperty* child = node->GetChild("spline"); child && type == Spline) {
        spline.SetProperties(child);
    }
    return true;
}

} // namespace TovixGDI
