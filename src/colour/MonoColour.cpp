#include "src/colour/MonoColour.h"

#include "platform/base/Resources.h"
#include "platform/base/Text.h"
#include "platform/common/Interpolater.h"
#include "platform/objects/PropertyHelpers.h"
#include "src/colour/ColourIds.h"
#include "src/colour/ColourVisitor.h"
#include "src/colour/GDIArchive.h"

namespace TovixGDI {

TOVIX_CLASS_IMPL(CMonoColour, CColour::GetThisClass(), colourClassSchema)

static const CGDIArchive::Record<CMonoColour> record(ColourRecord::Mono);

CMonoColour::CMonoColour(BYTE level, int colourTint) : CColour({}, short(colourTint)), value(level) {}

CMonoColour::CMonoColour(const CColour& colour) { CMonoColour::SetRGB(colour.GetRGB()); }

std::unique_ptr<CColour> CMonoColour::Clone() const { return std::make_unique<CMonoColour>(*this); }

void CMonoColour::SetRGB(DWORD rgb) { SetMono(BYTE(MulDiv(WeighRgb(rgb), 1, 100))); }

std::unique_ptr<CColour> CMonoColour::MakeTween(const CColour* other, const TCInterpolater* place) const {
    const auto* mono = dynamic_cast<const CMonoColour*>(other);
    if (!mono || !place)
        return CColour::MakeTween(other, place);
    return std::make_unique<CMonoColour>(BYTE(place->Between(value, mono->value)),
                                         place->Between(tint, mono->tint));
}

bool CMonoColour::EqualColourValue(const CColour* other, TCIsEqualFlag::Type) const {
    const auto* same = AsSameKind<CMonoColour>(other);
    return same && same->value == value;
}

void CMonoColour::Accept(CColourVisitor* visitor) { visitor->VisitMonoColour(this); }

CString CMonoColour::GetDisplayName() const {
    return Format(LoadLocalisedString(ColourText::Mono), int(value));
}

void CMonoColour::Serialize(CArchive& archive) {
    SerializeHead(archive);
    TCFF::Serialize(archive, value);
}

void CMonoColour::SerializeMetaFile(CGDIArchive* archive) {
    SerializeRecordHead(archive, record.id);
    TCFF::Serialize(*archive, value);
}

bool CMonoColour::GetProperties(IClassProperty* node) const {
    CColour::GetProperties(node);
    CP_SaveType(node, "mono", value);
    return true;
}

bool CMonoColour::SetProperties(IClassProperty* node) {
    CP_LoadTypeDefault(node, "mono", value);
    return CColour::SetProperties(node);
}

} // namespace TovixGDI
