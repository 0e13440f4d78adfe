/*
 * Implements a colour that is defined by its inks and carries an RGB form beside them. Whichever
 * form is set, the other is derived from it through the current CMYKMapper. Only the inks are
 * stored, so both ways of loading end in SetKYMC to rebuild the RGB form.
 */
#include "src/colour/CMYKColour.h"

#include "platform/base/Resources.h"
#include "platform/base/Text.h"
#include "platform/base/TextIds.h"
#include "platform/objects/Archive.h"
#include "platform/objects/Fields.h"
#include "platform/pixels/CMYKMapper.h"
#include "src/colour/ColourVisitor.h"

namespace TovixGDI {

TOVIX_CLASS_IMPL(CCMYKColour, CColour::GetThisClass(), colourClassSchema)

CCMYKColour::CCMYKColour(DWORD kymc, CString colourName, short colourTint)
    : ValueColour(std::move(colourName), colourTint) {
    SetKYMC(kymc);
}

void CCMYKColour::SetKYMC(DWORD kymc) {
    value = kymc;
    shown = Kernel::CMYKMapper::Current().KymcToRgb(kymc);
}

// The given RGB is kept as it is, not recomputed from the inks, so GetUntintedRGB returns exactly
// what was set.
void CCMYKColour::SetRGB(DWORD rgb) {
    value = Kernel::CMYKMapper::Current().RgbToKymc(rgb);
    shown = rgb;
}

void CCMYKColour::Accept(CColourVisitor* visitor) { visitor->VisitCMYKColour(this); }

CString CCMYKColour::GetDisplayName() const {
    // MulDiv rounds to the nearest whole number: inks of 127 and 128 both show as 50 per cent.
    const auto percent = [](BYTE ink) { return MulDiv(ink, 100, 255); };
    return Format(LoadLocalisedString(TextId::CmykColour), percent(CyanOf(value)), percent(MagentaOf(value)),
                  percent(YellowOf(value)), percent(BlackOf(value)));
}

void CCMYKColour::SerializeValue(CArchive& archive) {
    TCFF::Serialize(archive, value);
    if (archive.IsLoading())
        SetKYMC(value);
}

const TovixFields::List<CCMYKColour>& CCMYKColour::Fields() {
    static const TovixFields::List<CCMYKColour> list{
        TovixFields::Field(&CCMYKColour::value, "kymc").Always()};
    return list;
}

bool CCMYKColour::SetProperties(IClassProperty* node) {
    const bool read = ValueColour::SetProperties(node);
    // Runs whatever the base class answered, so that the RGB form matches the inks in either case.
    SetKYMC(value);
    return read;
}

} // namespace TovixGDI
