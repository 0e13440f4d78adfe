#include "src/colour/CMYKColour.h"

#include "platform/base/Resources.h"
#include "platform/base/Text.h"
#include "platform/objects/PropertyHelpers.h"
#include "platform/pixels/CMYKMapper.h"
#include "src/colour/ColourIds.h"
#include "src/colour/ColourVisitor.h"
#include "src/colour/GDIArchive.h"

namespace TovixGDI {

TOVIX_CLASS_IMPL(CCMYKColour, CColour::GetThisClass(), colourClassSchema)

static const CGDIArchive::Record<CCMYKColour> record(ColourRecord::Cmyk);

CCMYKColour::CCMYKColour(DWORD kymc, CString colourName, short colourTint)
    : CColour(std::move(colourName), colourTint) {
    SetKYMC(kymc);
}

std::unique_ptr<CColour> CCMYKColour::Clone() const { return std::make_unique<CCMYKColour>(*this); }

void CCMYKColour::SetKYMC(DWORD kymc) {
    value = kymc;
    shown = Kernel::CMYKMapper::Current().KymcToRgb(kymc);
}

void CCMYKColour::SetRGB(DWORD rgb) {
    value = Kernel::CMYKMapper::Current().RgbToKymc(rgb);
    shown = rgb;
}

bool CCMYKColour::EqualColourValue(const CColour* other, TCIsEqualFlag::Type) const {
    const auto* same = AsSameKind<CCMYKColour>(other);
    return same && same->value == value;
}

void CCMYKColour::Accept(CColourVisitor* visitor) { visitor->VisitCMYKColour(this); }

CString CCMYKColour::GetDisplayName() const {
    const auto percent = [](BYTE ink) { return MulDiv(ink, 100, 255); };
    return Format(LoadLocalisedString(ColourText::Cmyk), percent(CyanOf(value)), percent(MagentaOf(value)),
                  percent(YellowOf(value)), percent(BlackOf(value)));
}

void CCMYKColour::SerializeValue(CArchive& archive) {
    TCFF::Serialize(archive, value);
    if (archive.IsLoading())
        SetKYMC(value);
}

void CCMYKColour::Serialize(CArchive& archive) {
    SerializeHead(archive);
    SerializeValue(archive);
}

void CCMYKColour::SerializeMetaFile(CGDIArchive* archive) {
    SerializeRecordHead(archive, record.id);
    SerializeValue(*archive);
}

bool CCMYKColour::GetProperties(IClassProperty* node) const {
    CColour::GetProperties(node);
    CP_SaveType(node, "kymc", value);
    return true;
}

bool CCMYKColour::SetProperties(IClassProperty* node) {
    if (CP_LoadTypeDefault(node, "kymc", value) || node->GetLoadDefaults())
        SetKYMC(value);
    return CColour::SetProperties(node);
}

} // namespace TovixGDI
