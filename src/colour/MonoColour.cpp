#include "src/colour/MonoColour.h"

#include "platform/base/Resources.h"
#include "platform/base/Text.h"
#include "platform/base/TextIds.h"
#include "platform/common/Interpolater.h"
#include "platform/objects/Archive.h"
#include "platform/objects/Fields.h"
#include "src/colour/ColourVisitor.h"

namespace TovixGDI {

TOVIX_CLASS_IMPL(CMonoColour, CColour::GetThisClass(), colourClassSchema)

CMonoColour::CMonoColour(BYTE level, int colourTint) : ValueColour({}, short(colourTint)), value(level) {}

CMonoColour::CMonoColour(const CColour& colour) { CMonoColour::SetRGB(colour.GetRGB()); }

void CMonoColour::SetRGB(DWORD rgb) { SetMono(BYTE(MulDiv(WeighRgb(rgb), 1, 100))); }

std::unique_ptr<CColour> CMonoColour::MakeTween(const CColour* other, const TCInterpolater* place) const {
    const auto* mono = dynamic_cast<const CMonoColour*>(other);
    if (!mono || !place)
        return CColour::MakeTween(other, place);
    return std::make_unique<CMonoColour>(BYTE(place->Between(value, mono->value)),
                                         place->Between(tint, mono->tint));
}

void CMonoColour::Accept(CColourVisitor* visitor) { visitor->VisitMonoColour(this); }

CString CMonoColour::GetDisplayName() const {
    return Format(LoadLocalisedString(TextId::MonoColour), int(value));
}

void CMonoColour::SerializeValue(CArchive& archive) { TCFF::Serialize(archive, value); }

const TovixFields::List<CMonoColour>& CMonoColour::Fields() {
    static const TovixFields::List<CMonoColour> list{
        TovixFields::Field(&CMonoColour::value, "mono").Always()};
    return list;
}

} // namespace TovixGDI
