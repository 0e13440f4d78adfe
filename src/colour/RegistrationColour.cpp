#include "src/colour/RegistrationColour.h"

#include "platform/base/Resources.h"
#include "src/colour/ColourIds.h"
#include "src/colour/ColourVisitor.h"
#include "src/colour/GDIArchive.h"

namespace TovixGDI {

TOVIX_CLASS_IMPL(CRegistrationColour, CColour::GetThisClass(), colourClassSchema)

static const CGDIArchive::Record<CRegistrationColour> record(ColourRecord::Registration);

std::unique_ptr<CColour> CRegistrationColour::Clone() const {
    return std::make_unique<CRegistrationColour>(*this);
}

bool CRegistrationColour::EqualColourValue(const CColour* other, TCIsEqualFlag::Type) const {
    return AsSameKind<CRegistrationColour>(other) != nullptr;
}

void CRegistrationColour::Accept(CColourVisitor* visitor) { visitor->VisitRegistrationColour(this); }

CString CRegistrationColour::GetDisplayName() const { return LoadLocalisedString(ColourText::Registration); }

void CRegistrationColour::Serialize(CArchive& archive) { SerializeHead(archive); }

void CRegistrationColour::SerializeMetaFile(CGDIArchive* archive) { SerializeRecordHead(archive, record.id); }

} // namespace TovixGDI
