/*
 * Completes a colour held as one RGB number: how it turns into inks, shows its levels to a user
 * and hands its field to the shared ValueColour code, which saves, loads and compares through
 * SerializeValue and Fields.
 */
#include "src/colour/RGBColour.h"

#include "platform/base/Resources.h"
#include "platform/base/Text.h"
#include "platform/base/TextIds.h"
#include "platform/objects/Archive.h"
#include "platform/objects/Fields.h"
#include "platform/pixels/CMYKMapper.h"
#include "src/colour/ColourVisitor.h"

namespace TovixGDI {

TOVIX_CLASS_IMPL(CRGBColour, CColour::GetThisClass(), colourClassSchema)

CRGBColour::CRGBColour(DWORD rgb, CString colourName, short colourTint, short opacity)
    : ValueColour(std::move(colourName), colourTint, opacity), value(rgb) {}

DWORD CRGBColour::GetUntintedKYMC() const { return Kernel::CMYKMapper::Current().RgbToKymc(value); }

void CRGBColour::Accept(CColourVisitor* visitor) { visitor->VisitRGBColour(this); }

// Shows the stored value before any tint, whereas CTweenColour shows its tinted one.
CString CRGBColour::GetDisplayName() const {
    return Format(LoadLocalisedString(TextId::RgbColour), int(RedOf(value)), int(GreenOf(value)),
                  int(BlueOf(value)));
}

void CRGBColour::SerializeValue(CArchive& archive) { TCFF::Serialize(archive, value); }

const TovixFields::List<CRGBColour>& CRGBColour::Fields() {
    // Built once, on first use. Properties are saved under this key, so a changed key would no
    // longer match them.
    static const TovixFields::List<CRGBColour> list{TovixFields::Field(&CRGBColour::value, "rgb")};
    return list;
}

} // namespace TovixGDI
