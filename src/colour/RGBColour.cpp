#include "src/colour/RGBColour.h"

#include "platform/base/Resources.h"
#include "platform/base/Text.h"
#include "platform/objects/PropertyHelpers.h"
#include "platform/pixels/CMYKMapper.h"
#include "src/colour/ColourIds.h"
#include "src/colour/ColourVisitor.h"
#include "src/colour/GDIArchive.h"

namespace TovixGDI {

TOVIX_CLASS_IMPL(CRGBColour, CColour::GetThisClass(), colourClassSchema)

static const CGDIArchive::Record<CRGBColour> record(ColourRecord::Rgb);

CRGBColour::CRGBColour(DWORD rgb, CString colourName, short colourTint, short opacity)
    : CColour(std::move(colourName), colourTint, opacity), value(rgb) {}

std::unique_ptr<CColour> CRGBColour::Clone() const { return std::make_unique<CRGBColour>(*this); }

DWORD CRGBColour::GetUntintedKYMC() const { return Kernel::CMYKMapper::Current().RgbToKymc(value); }

bool CRGBColour::EqualColourValue(const CColour* other, TCIsEqualFlag::Type) const {
    const auto* same = AsSameKind<CRGBColour>(other);
    return same && same->value == value;
}

void CRGBColour::Accept(CColourVisitor* visitor) { visitor->VisitRGBColour(this); }

CString CRGBColour::GetDisplayName() const {
    return Format(LoadLocalisedString(ColourText::Rgb), int(RedOf(value)), int(GreenOf(value)),
                  int(BlueOf(value)));
}

void CRGBColour::Serialize(CArchive& archive) {
    SerializeHead(archive);
    TCFF::Serialize(archive, value);
}

void CRGBColour::SerializeMetaFile(CGDIArchive* archive) {
    SerializeRecordHead(archive, record.id);
    TCFF::Serialize(*archive, value);
}

bool CRGBColour::GetProperties(IClassProperty* node) const {
    CColour::GetProperties(node);
    CP_SaveTypeDefault(node, "rgb", value);
    return true;
}

bool CRGBColour::SetProperties(IClassProperty* node) {
    CP_LoadTypeDefault(node, "rgb", value);
    return CColour::SetProperties(node);
}

} // namespace TovixGDI
