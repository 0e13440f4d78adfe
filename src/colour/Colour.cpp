/*
 * Gives all kinds of colour their shared behaviour: tints, conversion, names, comparison and
 * storage. A derived class supplies the untinted value. GetRGB and GetKYMC tint it in the model in
 * which the colour is defined and then apply the transform; for the opposite model they hand over
 * to _GetRGB or _GetKYMC, which start from the tinted value without a transform. The BGR and CMYK
 * words are only rearrangements of these two results.
 */
#include "src/colour/Colour.h"

#include "platform/base/Resources.h"
#include "platform/base/Text.h"
#include "platform/base/TextIds.h"
#include "platform/base/Verify.h"
#include "platform/common/NamedColours.h"
#include "platform/icm/Tones.h"
#include "platform/objects/Fields.h"
#include "platform/pixels/PixelServices.h"
#include "src/colour/CMYKColour.h"
#include "src/colour/ColourChain.h"
#include "src/colour/ColourIds.h"
#include "src/colour/ColourVisitor.h"
#include "src/colour/GDIArchive.h"
#include "src/colour/RGBColour.h"
#include "src/colour/RefColour.h"

namespace TovixGDI {

TOVIX_ABSTRACT_CLASS_IMPL(CColour, nullptr, colourClassSchema)

namespace {

void TranslateStandardName(CString& name) {
    static constexpr auto names = [] {
        // Names are paired by position, so the stored names must fill the ids right up to the
        // first shown one, and both blocks must have the same order and length.
        std::array<Transmap::Spec, TextId::FirstShownColour - TextId::FirstStoredColour> specs{};
        for (int i = 0; i < std::ssize(specs); ++i)
            specs[i] = {int(TextId::FirstStoredColour) + i, int(TextId::FirstShownColour) + i};
        return specs;
    }();
    if (!name.empty())
        Transmap::Translate(names.data(), int(names.size()), name);
}

} // namespace

BYTE CMYKToGrey(BYTE cyan, BYTE magenta, BYTE yellow, BYTE black) {
    return BYTE(255 - Kernel::InkLevel(cyan, magenta, yellow, black));
}

CColour::CColour(CString colourName, short colourTint, short opacity)
    : name(std::move(colourName)), tint(colourTint), alpha(opacity) {}

// The fields are listed by hand, so a new one must be added here and in the assignment as well.
// Unlike assignment, a copy takes over the scheme index.
CColour::CColour(const CColour& other)
    : name(other.name), tint(other.tint), alpha(other.alpha), spot(other.spot),
      schemeIndex(other.schemeIndex) {}

CColour& CColour::operator=(const CColour& other) {
    name  = other.name;
    tint  = other.tint;
    alpha = other.alpha;
    spot  = other.spot;
    return *this;
}

// Three cases, in this order: a colour that devices can use is copied whole, a linked spot colour
// becomes an unlinked one, and anything else is reduced to a nameless RGB or CMYK value.
std::unique_ptr<CColour> CColour::CloneGDI() const {
    if (IsGDIColour())
        return Clone();
    auto spot = GetLinkedSpot();
    return spot ? std::move(spot) : MakePlainColour();
}

std::unique_ptr<CColour> CColour::GetLinkedSpot() const {
    return IsLinked() && IsSpotColour() ? NewAsUnlinked() : nullptr;
}

std::unique_ptr<CColour> CColour::NewAsUnlinked() const { return Clone(); }

// Value and tint are handed over separately; passing the tinted value together with the tint would
// apply the tint twice.
std::unique_ptr<CColour> CColour::MakePlainColour() const {
    std::unique_ptr<CColour> plain;
    if (IsCMYKPreferred())
        plain = std::make_unique<CCMYKColour>(GetUntintedKYMC(), CString(), tint);
    else
        plain = std::make_unique<CRGBColour>(GetUntintedRGB(), CString(), tint);
    plain->SetAlpha(alpha);
    return plain;
}

// Tints

BYTE CColour::GetTintedColour(BYTE channel, int tint) {
    // The room is the distance to white for a positive tint and to black otherwise. Channel 100
    // becomes 100 + 155 * 50 / 100 = 177 at tint 50, and 50 at tint -50. Tints from -100 to 100
    // keep the result within a byte.
    const int64_t room = tint > 0 ? 255 - channel : channel;
    return BYTE(channel + room * tint / 100);
}

DWORD CColour::GetTintedRGB(DWORD rgb, int tint) {
    // Returning early also keeps the highest byte, which RGB() below sets to 0.
    if (tint == 0)
        return rgb;
    return RGB(GetTintedColour(RedOf(rgb), tint), GetTintedColour(GreenOf(rgb), tint),
               GetTintedColour(BlueOf(rgb), tint));
}

DWORD CColour::GetTintedKYMC(DWORD kymc, int tint) {
    if (tint == 0)
        return kymc;
    // Ink runs against light, so it is inverted, tinted as a channel and inverted back. Ink 200 at
    // tint 50: 55 becomes 155, which is ink 100. A negative tint adds ink even where there was
    // none.
    const auto tinted = [tint](BYTE ink) { return BYTE(255 - GetTintedColour(255 - ink, tint)); };
    return MakeKymc(tinted(CyanOf(kymc)), tinted(MagentaOf(kymc)), tinted(YellowOf(kymc)),
                    tinted(BlackOf(kymc)));
}

// The second tint works on the room that the first has left: 50 and 50 give 75, while 50 and then
// -50 give 50 - 75 = -25. The order matters, for -50 and then 50 give 25.
short CColour::CombineTints(short first, short onTop) {
    return short(first + MulDiv(onTop >= 0 ? 100 - first : 100 + first, onTop, 100));
}

// Values

DWORD CColour::GetRGB(const CGDIColourTransform* transform) const {
    // _GetRGB asks GetKYMC, which answers such a colour directly. The two would call each other
    // without end if IsCMYKPreferred did not give both the same answer.
    if (IsCMYKPreferred())
        return _GetRGB(transform);
    const DWORD rgb = GetTintedRGB(GetUntintedRGB(), tint);
    return !transform || IsDeviceCol() ? rgb : ColourChain(transform, COLOR_RGB, COLOR_RGB)(rgb);
}

DWORD CColour::GetKYMC(const CGDIColourTransform* transform) const {
    if (!IsCMYKPreferred())
        return _GetKYMC(transform);
    const DWORD kymc = GetTintedKYMC(GetUntintedKYMC(), tint);
    // Registration must stay on every plate, and a transform could change its mixture of inks.
    const bool  done = IsDeviceCol() || IsRegistration();
    return !transform || done ? kymc : ColourChain(transform, COLOR_CMYK, COLOR_CMYK)(kymc);
}

DWORD CColour::_GetRGB(const CGDIColourTransform* transform) const {
    // GetKYMC is asked without a transform, so that colour management is applied once, by the
    // chain.
    return ColourChain(transform, COLOR_CMYK, COLOR_RGB)(GetKYMC());
}

DWORD CColour::_GetKYMC(const CGDIColourTransform* transform) const {
    const DWORD       rgb = GetRGB();
    const ColourChain chain(transform, COLOR_RGB, COLOR_CMYK);

    // Greys print on the black plate alone, so that text needs no register.
    const bool neutral = IsGrey(rgb) && rgb >> 24 == 0;
    // The three channels are equal here, so any of them can serve as the grey level.
    if (neutral && chain.IsManaged())
        return (*TovixICM::GetBlackInkOfGreys(chain.GetHTransform()))[RedOf(rgb)];
    const DWORD kymc = chain(rgb);
    if (!neutral || kymc == BlackOf(kymc)) // what is black ink alone already keeps its strength
        return kymc;
    // A grey mixed from several inks is replaced by black of the same darkness: if the mixture
    // looks like grey 200, the result is 55, which fills the lowest byte, black, and leaves the
    // other inks at 0.
    return 255u - CMYKToGrey(CyanOf(kymc), MagentaOf(kymc), YellowOf(kymc), BlackOf(kymc));
}

DWORD CColour::GetBGR(const CGDIColourTransform* transform) const {
    return SwapRedAndBlue(GetRGB(transform));
}

DWORD CColour::GetCMYK(const CGDIColourTransform* transform) const { return ReverseInks(GetKYMC(transform)); }

DWORD CColour::Get(ColOrder::Ord order, const CGDIColourTransform* transform) const {
    switch (order) {
    case ColOrder::RGB:
        return GetRGB(transform);
    case ColOrder::BGR:
        return GetBGR(transform);
    case ColOrder::KYMC:
        return GetKYMC(transform);
    default:
        return GetCMYK(transform);
    }
}

DWORD CColour::BGRtoCMYK(DWORD bgr, const CGDIColourTransform* transform) {
    return ReverseInks(ColourChain(transform, COLOR_RGB, COLOR_CMYK)(SwapRedAndBlue(bgr)));
}

DWORD CColour::CMYKtoBGR(DWORD cmyk, const CGDIColourTransform* transform) {
    return SwapRedAndBlue(ColourChain(transform, COLOR_CMYK, COLOR_RGB)(ReverseInks(cmyk)));
}

// The weights add up to 100, so white gives 25500 / 100 = 255; fractions are cut off.
BYTE CColour::GetIntensity() const { return BYTE(WeighRgb(GetRGB()) / 100); }

bool CColour::IsGray() const { return IsGrey(GetRGB()); }

// Names

CString CColour::GetName() const { return name.empty() ? GetDisplayName() : name; }

CString CColour::GetColourName() const { return GetName(); }

CString CColour::GetNameWithTint() const {
    return tint == 0 ? GetName() : Format(LoadLocalisedString(TextId::TintedColour), GetName(), int(tint));
}

// Kept as a name, the text of the value would outlive the value.
void CColour::SetName(const CString& newName) {
    name = newName.empty() || newName == GetDisplayName() ? CString() : newName;
}

// Comparing

bool CColour::IsEqual(const CColour& other, TCIsEqualFlag::Type flag) const {
    return tint == other.tint && alpha == other.alpha && spot == other.spot && name == other.name &&
           EqualColourValue(&other, flag);
}

bool CColour::EqualColour(const CColour* other) const {
    // A reference is asked in its turn, so that it can compare the colour it stands for. A null
    // pointer fails the cast and goes on to EqualColourValue.
    if (const auto* reference = dynamic_cast<const CRefColour*>(other))
        return reference->EqualColour(this);
    return EqualColourValue(other, TCIsEqualFlag::Normal);
}

// Name, alpha and spot flag are left out, so colours that differ only in these share a hash and
// still need IsEqual to tell them apart.
DWORD CColour::GetHash() const { return GetUntintedRGB() ^ DWORD(tint + 2); }

void CColour::Accept(CColourVisitor* visitor) { visitor->VisitColour(this); }

// Stored forms

void CColour::Serialize(CArchive& archive) {
    TCFF::SerializeSchema(archive, 0, 0);
    TCFF::Serialize(archive, name);
    TCFF::Serialize(archive, tint);
}

int CColour::SerializeHead(CArchive& archive, int schema) {
    const int inForce = TCFF::SerializeSchema(archive, 0, schema);
    // The class is named to bypass virtual dispatch; a plain Serialize call would land in the
    // derived class again. The derived schema comes before the base fields, and loading follows
    // the same order.
    CColour::Serialize(archive);
    return inForce;
}

void CColour::SerializeMetaFile(CGDIArchive* archive) {
    TCFF::Serialize(*archive, name);
    TCFF::Serialize(*archive, tint);
}

void CColour::SerializeRecordHead(CGDIArchive* archive, int recordId) {
    archive->SerializeRecordID(recordId);
    archive->SerializingBaseClass();
    CColour::SerializeMetaFile(archive);
    archive->SerializingParentClass();
}

void CColour::WritePlainRecord(CGDIArchive* archive) const {
    if (TC_VERIFY(archive->IsStoring()))
        MakePlainColour()->SerializeMetaFile(archive);
}

const TovixFields::List<CColour>& CColour::Fields() {
    using TovixFields::Field;
    static const TovixFields::List<CColour> list{
        Field(&CColour::name, "name"), Field(&CColour::tint, "tint"),
        Field(&CColour::alpha, "alpha").Default(opaque), Field(&CColour::spot, "isSpotColour"),
        Field(&CColour::schemeIndex, "SchemeIndex").Default(noSchemeIndex)};
    return list;
}

bool CColour::GetProperties(IClassProperty* node) const { return Fields().Save(node, *this); }

bool CColour::SetProperties(IClassProperty* node) {
    Fields().Load(node, *this);
    // The tint arithmetic relies on this range. A tint outside it is dropped, not clamped: 150
    // becomes 0, not 100.
    if (tint < -100 || tint > 100)
        tint = 0;
    TranslateStandardName(name);
    return true;
}

} // namespace TovixGDI
