/*
 * Implements the two transparencies that have no shape: one that leaves everything opaque and one
 * with a single level. Both prepare the same kind of flat source, whatever the drawing, format or
 * area. The level is not a field of its own but the intensity of the solid fill's colour, so
 * setting, tweening and storing it all go through that colour.
 */
#include "src/fills/Transparency.h"

#include "platform/common/Interpolater.h"
#include "src/colour/GDIArchive.h"
#include "src/colour/MonoColour.h"
#include "src/fills/Records.h"
#include "src/fills/SpanMaps.h"

namespace TovixGDI {

namespace {

const CGDIArchive::Record<CTransparencyFlat> flatRecord(Fill::FlatTransparencyRecord);
const CGDIArchive::Record<CTransparencyNone> noneRecord(Fill::NoTransparencyRecord);
const CGDIArchive::Record<CTransparencyNone> bitmapRecord(Fill::BitmapTransparencyRecord); // holds no picture

// The product repeats the level in all four bytes, 0x80 becoming 0x80808080; the second argument
// gives it once more as alpha.
std::unique_ptr<SpanSource> MakeLevelSource(BYTE level) { return MakeFlatSource(level * 0x01010101u, level); }

} // namespace

const CFill* CTransparency::GetNull() {
    // The static pointer keeps the object alive, so callers borrow the result and must not release
    // it.
    static const auto none = Kernel::MakePtr<CTransparencyNone>();
    return none.get();
}

// CTransparencyNone

TOVIX_CLASS_IMPL(CTransparencyNone, CFillNone::GetThisClass(), 10)

Kernel::CPtr<CFill> CTransparencyNone::Clone() const { return Kernel::MakePtr<CTransparencyNone>(*this); }

std::unique_ptr<SpanSource> CTransparencyNone::Prepare(const FillDrawing&, SpanFormat, const CRect&) const {
    return MakeLevelSource(255);
}

Kernel::CPtr<CFill> CTransparencyNone::MakeTween(const CFill* other, const TCInterpolater* place) const {
    // Against another kind of fill, no transparency counts as a flat one at its default level of
    // 255.
    return other->IsNone() ? Clone() : CTransparencyFlat().MakeTween(other, place);
}

Kernel::CPtr<CFill> CTransparencyNone::MakeTweenSolid(const CFillSolid*     other,
                                                      const TCInterpolater* place) const {
    return MakeTween(other, place);
}

void CTransparencyNone::Serialize(CArchive& archive) {
    // The schema comes before the base's data in reading and writing alike, so the order of these
    // calls is the file format.
    TCFF::SerializeSchema(archive, 0, 0);
    CFillNone::Serialize(archive);
}

// CTransparencyFlat

TOVIX_CLASS_IMPL(CTransparencyFlat, CFillSolid::GetThisClass(), 10)

CTransparencyFlat::CTransparencyFlat(BYTE level) : CFillSolid(CMonoColour(level)) {}

BYTE CTransparencyFlat::GetLevel() const { return colour->GetIntensity(); }
void CTransparencyFlat::SetLevel(BYTE level) { SetColour(CMonoColour(level)); }

Kernel::CPtr<CFill> CTransparencyFlat::Clone() const { return Kernel::MakePtr<CTransparencyFlat>(*this); }

std::unique_ptr<SpanSource> CTransparencyFlat::Prepare(const FillDrawing&, SpanFormat, const CRect&) const {
    return MakeLevelSource(GetLevel());
}

Kernel::CPtr<CFill> CTransparencyFlat::MakeTweenSolid(const CFillSolid*     other,
                                                      const TCInterpolater* place) const {
    // The mixed colour is reduced to its intensity, so the result is a level even if the other
    // fill's colour is not grey.
    return Kernel::MakePtr<CTransparencyFlat>(colour->MakeTween(other->GetColour(), place)->GetIntensity());
}

void CTransparencyFlat::Serialize(CArchive& archive) {
    TCFF::SerializeSchema(archive, 0, 0);
    CFillSolid::Serialize(archive);
}

} // namespace TovixGDI
