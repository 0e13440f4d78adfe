#include "src/colour/PantoneColour.h"

#include "platform/base/Verify.h"
#include "platform/objects/PropertyHelpers.h"
#include "platform/pixels/CMYKMapper.h"
#include "src/colour/ColourChain.h"
#include "src/colour/ColourIds.h"
#include "src/colour/ColourVisitor.h"
#include "src/colour/GDIArchive.h"

#include <algorithm>
#include <cmath>

namespace TovixGDI {

TOVIX_CLASS_IMPL(CPantoneColour, CColour::GetThisClass(), colourClassSchema)

static const CGDIArchive::Record<CPantoneColour> record(ColourRecord::Pantone);

namespace {

enum Schema { WithValues = 1, WithSpotFlag = 2 };

BYTE Level(double value) { return BYTE(ToInt(value)); }

bool AlmostEqual(std::initializer_list<double> a, std::initializer_list<double> b) {
    return std::ranges::equal(a, b, [](double x, double y) { return std::abs(x - y) <= 1e-6; });
}

} // namespace

CPantoneColour::CPantoneColour(const TCPantoneColour& swatch) { *this = swatch; }

CPantoneColour& CPantoneColour::operator=(const TCPantoneColour& swatch) {
    TCPantoneColour::operator=(swatch);
    name   = pantoneName;
    tint   = 0;
    device = false;
    spot   = !process;
    return *this;
}

std::unique_ptr<CColour> CPantoneColour::Clone() const { return std::make_unique<CPantoneColour>(*this); }

DWORD CPantoneColour::GetUntintedRGB() const { return RGB(Level(R), Level(G), Level(B)); }

DWORD CPantoneColour::GetUntintedKYMC() const {
    if (process)
        return MakeKymc(Level(C), Level(M), Level(Y), Level(K));
    return Kernel::CMYKMapper::Current().RgbToKymc(GetUntintedRGB());
}

// The swatch book knows better than a profile how its inks look.
DWORD CPantoneColour::_GetRGB(const CGDIColourTransform* transform) const {
    return ColourChain(transform, COLOR_RGB, COLOR_RGB)(GetTintedRGB(GetUntintedRGB(), tint));
}

DWORD CPantoneColour::_GetKYMC(const CGDIColourTransform*) const {
    return GetTintedKYMC(GetUntintedKYMC(), tint);
}

CPantoneColour::CPantoneColour(WORD first, WORD second, WORD third, const CString& colourName,
                               short colourTint)
    : CColour(colourName, colourTint) {
    CPantoneColour::Set(first, second, third);
}

void CPantoneColour::Set(WORD, WORD, WORD) { SetRGB(0); }
int  CPantoneColour::Pick(void*) { return TC_VERIFY(!"swatches are picked by the host"); }

void CPantoneColour::SetRGB(DWORD) { TC_VERIFY(!"the values of a swatch cannot be set"); }

bool CPantoneColour::EqualColourValue(const CColour* other, TCIsEqualFlag::Type) const {
    const auto* same = AsSameKind<CPantoneColour>(other);
    if (!same || same->process != process || same->hasRGB != hasRGB)
        return false;
    return (!process || AlmostEqual({C, M, Y, K}, {same->C, same->M, same->Y, same->K})) &&
           (!hasRGB || AlmostEqual({R, G, B}, {same->R, same->G, same->B}));
}

void CPantoneColour::Accept(CColourVisitor* visitor) { visitor->VisitPantoneColour(this); }

void CPantoneColour::LookUpSwatch() {
    pantoneName = name;
    if (const TCPantoneColour* swatch = TCPantonePalettes::Instance().FindColour(name, true))
        TCPantoneColour::operator=(*swatch);
}

void CPantoneColour::SerializeData(CArchive& archive) {
    WORD unused[3] = {};
    TCFF::SerializeBuffer(archive, unused, sizeof unused);
}

void CPantoneColour::Serialize(CArchive& archive) {
    const int schema = SerializeHead(archive, WithSpotFlag);
    SerializeData(archive);
    if (schema >= WithValues)
        TCPantoneColour::Serialize(archive);
    if (archive.IsLoading())
        LookUpSwatch();
    if (schema >= WithSpotFlag)
        TCFF::Serialize(archive, spot);
    else
        spot = !process;
}

// The record holds no values.
void CPantoneColour::SerializeMetaFile(CGDIArchive* archive) {
    SerializeRecordHead(archive, record.id);
    SerializeData(*archive);
}

// The base leaves out a spot flag that is off, but for an ink of its own the default is on.
bool CPantoneColour::GetProperties(IClassProperty* node) const {
    if (!CColour::GetProperties(node) || !TCPantoneColour::GetProperties(node))
        return false;
    if (!node->ContainsAttribute("isSpotColour"))
        CP_SaveTypeDefault(node, "isSpot", spot, !process);
    return true;
}

bool CPantoneColour::SetProperties(IClassProperty* node) {
    if (!CColour::SetProperties(node) || !TCPantoneColour::SetProperties(node))
        return false;
    LookUpSwatch();
    if (!node->ContainsAttribute("isSpotColour"))
        CP_LoadTypeDefault(node, "isSpot", spot, !process);
    return true;
}

} // namespace TovixGDI
