/*
 * Implements a continuous line by choosing, per visitor, how its edges are produced. Generate
 * sends a line with a valid pressure profile to the pressure helper when a drawing visitor asks,
 * and lets the plain helper outline it otherwise. The remaining methods carry the profile and the
 * double-line layout through blending, masked copying, comparison and archiving, each adding its
 * part to what the base class does.
 */
#include "src/lines/LineStyleSolid.h"

#include "platform/common/Interpolater.h"
#include "platform/objects/Archive.h"
#include "platform/objects/PropertyHelpers.h"
#include "src/lines/BBoxLineVisitor.h"
#include "src/lines/DrawingLineVisitor.h"
#include "src/lines/LineStyleSolidHelper.h"
#include "src/lines/LineStyleSolidPressureHelper.h"
#include "src/lines/PressureProfile.h"

namespace TovixGDI {
namespace {

// The first archives had a flag for each thick line.
CLineStyle::MultiStyle ReadThickFlags(CArchive& archive) {
    bool thickOuter = false, thickInner = false;
    archive >> thickOuter >> thickInner;
    if (thickOuter)
        return thickInner ? CLineStyle::Multi_ThickInnerOuter : CLineStyle::Multi_ThickOuter;
    return thickInner ? CLineStyle::Multi_ThickInner : CLineStyle::Multi_None;
}

} // namespace

TOVIX_CLASS_IMPL(CLineStyleSolid, CLineStyle::GetThisClass(), 1)

Kernel::CPtr<CLineStyle> CLineStyleSolid::Clone() const { return Kernel::MakePtr<CLineStyleSolid>(*this); }

// The richer kind knows how to become solid.
Kernel::CPtr<CLineStyle> CLineStyleSolid::MakeTween(const CLineStyle& other, const TCInterpolater& at) const {
    // Two solid lines, or a solid one and none, are left to the base class. Any other kind blends
    // from its own side, so the interpolater is inverted: a quarter of the way from here is three
    // quarters of the way from there.
    if (other.IsNone() || other.IsSolid())
        return CLineStyle::MakeTween(other, at);
    return other.MakeTween(*this, *at.CloneInverted());
}

void CLineStyleSolid::Generate(const CPoint* points, int count, bool closed, CLineStyleVisitor* visitor,
                               double resolution) const {
    if (HasValidPressureProfile() && dynamic_cast<CDrawingLineVisitor*>(visitor)) {
        CLineStyleSolidPressureHelper().Generate(*this, visitor, points, count, closed, resolution);
        return;
    }
    CLineStyleSolidHelper(*this, visitor, resolution).Generate(points, count, closed);

    // A pressure line is drawn along its whole path and in its middle, whatever would shorten or shift it.
    if (HasValidPressureProfile() && dynamic_cast<CBBoxLineVisitor*>(visitor)) {
        // The temporary style takes over width, join, miter and cap but neither profile nor
        // layout, so the nested call takes the plain route and does not come back here.
        CLineStyleSolid whole(GetWidth());
        whole.SetJoinStyle(GetJoinStyle(), GetMiter());
        whole.SetLineCap(GetLineCap());
        whole.Generate(points, count, closed, visitor, resolution);
    }
}

void CLineStyleSolid::SetMasked(const CLineStyle& source, DWORD mask) {
    CLineStyle::SetMasked(source, mask);
    // A source of another kind has no profile to offer, so this line then keeps its own.
    if (mask & Mask_KindData && source.IsSolid())
        SetPressureProfile(source.GetPressureProfile());
}

bool CLineStyleSolid::IsEqualMasked(const CLineStyle& other, DWORD mask) const {
    if (!other.IsSolid() || !CLineStyle::IsEqualMasked(other, mask))
        return false;
    const CPressureProfile* mine   = GetPressureProfile();
    const CPressureProfile* theirs = other.GetPressureProfile();
    // Two profiles are compared by content. If either is missing, the pointers match just when
    // both are null.
    return !(mask & Mask_KindData) || (mine && theirs ? *mine == *theirs : mine == theirs);
}

void CLineStyleSolid::Serialize(CArchive& archive) {
    // Saving writes schema 1; loading replaces the value with the archived one, so the older flags
    // are read for schema 0. Schema, base data and layout must keep this order.
    int schema = 1;
    TCFF::SerializeSchema(archive, schema);
    CLineStyle::Serialize(archive);

    MultiStyle layout = GetMultiStyle();
    if (schema >= 1)
        TCFF::SerializeAsWord(archive, layout);
    else
        layout = ReadThickFlags(archive);
    if (archive.IsLoading())
        SetMultiStyle(layout);
}

} // namespace TovixGDI
