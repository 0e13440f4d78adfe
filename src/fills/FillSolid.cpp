/*
 * Turns fills of one colour into span sources, copies, tweens and archive records. For the solid
 * fill, Prepare merges the fill's settings with those of the drawing, runs its colour through them
 * once and hands back a flat source in the format asked for. The none fill gives spans a blank
 * source, but drawn into a bitmap it works on the pixels already there. The shade fill exists to
 * be loaded, and LoseShadeFill then puts a none fill with the same shade in its place. Solid and
 * none hold a colour that is dereferenced unchecked, so whatever replaces it must leave an object
 * behind.
 */
#include "src/fills/FillSolid.h"

#include "platform/base/Verify.h"
#include "platform/common/Interpolater.h"
#include "platform/objects/PropertyHelpers.h"
#include "src/colour/ColourProcessing.h"
#include "src/colour/ColourVisitor.h"
#include "src/colour/DrawMode.h"
#include "src/colour/GDIArchive.h"
#include "src/fills/Records.h"
#include "src/fills/SpanMaps.h"
#include "src/fills/gradients/FillGradient.h"

namespace TovixGDI {

namespace {

constexpr COLORREF    white     = 0xFFFFFF;
constexpr const char* colourKey = "colour";

// The ids are the ones SerializeMetaFile writes for a fill that is no transparency, so both places
// change together. A shade record is bound to CFillNone, not to CFillShade.
const CGDIArchive::Record<CFillSolid> solidRecord(Fill::SolidRecord);
const CGDIArchive::Record<CFillNone>  noneRecord(Fill::NoneRecord);
const CGDIArchive::Record<CFillNone>  shadeRecord(Fill::ShadeRecord); // the record holds no shade

// The draw mode comes first and the shade works on its result. The colour transform and the
// recolour are passed through the draw mode, so without one they have no effect on the map.
void ProcessInPlace(CBitmap& map, const CFillAttributes& attributes) {
    if (attributes.drawMode)
        attributes.drawMode->Process(&map, attributes.colourTransform, attributes.recolour);
    if (attributes.shade != 0)
        CShadeHelper(&map, attributes.shade).Apply();
}

void ReportShadeFill() { TC_VERIFY(false); }

} // namespace

// SingleColourFill

SingleColourFill::SingleColourFill(std::unique_ptr<CColour> own) : colour(std::move(own)) {}

SingleColourFill::SingleColourFill(const SingleColourFill& other)
    : IPropHandler(), CFill(other), colour(other.colour->Clone()) {}

SingleColourFill::~SingleColourFill() = default;

void SingleColourFill::SetColour(const CColour& newColour) { colour = newColour.Clone(); }

bool SingleColourFill::Preview(CBitmap* map) const { return Draw(map, {}, nullptr); }

// The drawing is left out of account: transparency attributes imposed there do not change the
// answer. CFillTween::Prepare uses it to decide whether to mix by alpha.
bool SingleColourFill::HasAlphaChannel(const FillDrawing&) const { return GetAlpha() != 255; }

void SingleColourFill::SerializeColour(CArchive& archive) {
    // When the archive yields no colour the present one stays, which keeps the pointer from
    // becoming null.
    if (archive.IsStoring())
        archive.WriteOwned(colour.get());
    else if (auto loaded = archive.ReadOwned<CColour>())
        colour = std::move(loaded);
}

bool SingleColourFill::SetProperties(IClassProperty* node) {
    CP_LoadObject(node, colourKey, colour);
    return CFill::SetProperties(node);
}

// CFillSolid

TOVIX_CLASS_IMPL(CFillSolid, CFill::GetThisClass(), 10)

CFillSolid::CFillSolid() : CFillSolid(COLORREF(0)) {}

CFillSolid::CFillSolid(const CColour& own) : SingleColourFill(own.Clone()) {}

CFillSolid::CFillSolid(COLORREF rgb, const CString& name, short alpha)
    : SingleColourFill(std::make_unique<CRGBColour>(rgb, name, 0, alpha)) {}

const CFillSolid* CFillSolid::GetStockBlack() {
    static const auto fill = Kernel::MakePtr<CFillSolid>();
    return fill.get();
}

const CFillSolid* CFillSolid::GetStockWhite() {
    static const auto fill = Kernel::MakePtr<CFillSolid>(white);
    return fill.get();
}

COLORREF CFillSolid::GetRGBColour() const { return colour->GetRGB(); }

Kernel::CPtr<CFill> CFillSolid::Clone() const { return Kernel::MakePtr<CFillSolid>(*this); }

// This builds a new fill instead of copying, so of the base's settings just the blend mode is
// handed over. The constructor clones the temporary colour before it dies.
Kernel::CPtr<CFill> CFillSolid::CloneGDI() const {
    const auto copy = Kernel::MakePtr<CFillSolid>(*colour->CloneGDI());
    copy->SetBlendMode(GetBlendMode());
    return copy;
}

void CFillSolid::SetFrom(const CFill* source) {
    CFill::SetFrom(source);
    if (const auto* solid = dynamic_cast<const CFillSolid*>(source))
        SetColour(*solid->colour);
    else if (const auto* gradient = dynamic_cast<const CFillGradient*>(source);
             gradient && gradient->GetFirstColour())
        SetColour(*gradient->GetFirstColour());
}

CString CFillSolid::GetTypeAsString() const { return u"Solid"; }

std::unique_ptr<SpanSource> CFillSolid::Prepare(const FillDrawing& drawing, SpanFormat format,
                                                const CRect&) const {
    const CFillAttributes rules = CollectFillAttributes(drawing);
    const DWORD           word =
        GetProcessedColourValue(rules.colourAttributes, rules.colourTransform, format == SpanFormat::Cmyk,
                                *colour, rules.recolour, rules.drawMode, rules.shade);
    const BYTE alpha = GetAlpha();
    if (format == SpanFormat::Cmyk)
        return MakeFlatSource(ReverseInks(word), alpha);
    // As a transparency the fill has no colours: the red byte of the processed colour is its
    // level, so 0x404040 gives 64.
    if (format == SpanFormat::Opacity)
        return MakeFlatSource(0, RedOf(word));
    // Alpha goes into the top byte as well as alongside: 0x0000FF at alpha 128 becomes 0x800000FF
    // where red and blue are not swapped.
    return MakeFlatSource(
        (format == SpanFormat::Bgra ? SwapRedAndBlue(word) : word & white) | DWORD(alpha) << 24, alpha);
}

void CFillSolid::Accept(CColourVisitor* visitor) { colour->Accept(visitor); }

void CFillSolid::Accept(CColourReplaceVisitor* visitor) {
    // The visitor gets the pointer itself and may leave it null; a default colour then fills the
    // gap.
    visitor->Replace(colour);
    if (!colour)
        colour = std::make_unique<CRGBColour>();
}

void CFillSolid::SetShade(int percent) { colour->SetTint(Clamp<short>(percent)); }
int  CFillSolid::GetShade() const { return colour->GetTint(); }

// The other kind knows how it blends with one colour.
Kernel::CPtr<CFill> CFillSolid::MakeTween(const CFill* other, const TCInterpolater* place) const {
    // The ends change places here, so the place is inverted: 0.3 of the way from this fill to the
    // other is 0.7 of the way back.
    return other->MakeTweenSolid(this, place->CloneInverted().get());
}

Kernel::CPtr<CFill> CFillSolid::MakeTweenSolid(const CFillSolid* other, const TCInterpolater* place) const {
    return Kernel::MakePtr<CFillSolid>(*colour->MakeTween(other->GetColour(), place));
}

bool CFillSolid::IsEqual(const CFill& other, TCIsEqualFlag::Type flag) const {
    // The base has to agree first, because GetLastColour of another kind of fill can be null, as
    // for a tween without a second fill.
    return CFill::IsEqual(other, flag) && colour->IsEqual(*other.GetLastColour(), flag);
}

// The low four bits come out as 0001 whatever the colour, so the hash differs from the none fill's
// 0: a colour hash of 5 gives 0x51.
DWORD CFillSolid::GetHash() const { return colour->GetHash() << 4 ^ 1; }

void CFillSolid::Serialize(CArchive& archive) {
    TCFF::SerializeSchema(archive, 0, 0);
    CFill::Serialize(archive);
    SerializeColour(archive);
}

void CFillSolid::SerializeMetaFile(CGDIArchive* archive) {
    archive->SerializeRecordID(IsTransparency() ? Fill::FlatTransparencyRecord : Fill::SolidRecord);
    archive->SerializeRecord(colour);
}

bool CFillSolid::GetProperties(IClassProperty* node) const {
    return CFill::GetProperties(node) && CP_SaveObject(node, colourKey, colour);
}

// CFillNone

TOVIX_CLASS_IMPL(CFillNone, CFill::GetThisClass(), 10)

CFillNone::CFillNone(int percent) : SingleColourFill(std::make_unique<CRGBColour>(white)) {
    CFill::SetShade(percent);
}

Kernel::CPtr<CFill> CFillNone::Clone() const { return Kernel::MakePtr<CFillNone>(*this); }

CString CFillNone::GetTypeAsString() const { return u"None"; }

std::unique_ptr<SpanSource> CFillNone::Prepare(const FillDrawing&, SpanFormat, const CRect&) const {
    return MakeBlankSource();
}

bool CFillNone::DrawMap(CBitmap& map, const FillDrawing& drawing, const CRect&, bool) const {
    ProcessInPlace(map, CollectFillAttributes(drawing));
    return true;
}

// Tweening with nothing is tweening with white.
Kernel::CPtr<CFill> CFillNone::MakeTween(const CFill* other, const TCInterpolater* place) const {
    if (!other->IsNone())
        return CFillSolid::GetStockWhite()->MakeTween(other, place);
    // Both are none fills, so just the alpha is mixed: from 255 to 55, halfway gives 155.
    const auto tween = Clone();
    tween->SetAlpha(BYTE(place->Between(int(GetAlpha()), int(other->GetAlpha()))));
    return tween;
}

Kernel::CPtr<CFill> CFillNone::MakeTweenSolid(const CFillSolid* other, const TCInterpolater* place) const {
    // This does not loop: the other fill is solid, so MakeTween goes to stock white and from there
    // to the solid's own MakeTweenSolid. The place is inverted twice on the way: solid to none at
    // 0.3 arrives here as 0.7 and reaches the solid as 0.3 towards white.
    return MakeTween(other, place);
}

void CFillNone::Serialize(CArchive& archive) {
    const int schema = TCFF::SerializeSchema(archive, 0, 2);
    CFill::Serialize(archive);
    // White goes in first because files before schema 2 hold no colour, and it also stays when a
    // newer file yields none.
    if (archive.IsLoading())
        SetColour(CRGBColour(white));
    if (schema >= 2)
        SerializeColour(archive);
}

void CFillNone::SerializeMetaFile(CGDIArchive* archive) {
    archive->SerializeRecordID(IsTransparency() ? Fill::NoTransparencyRecord : Fill::NoneRecord);
}

bool CFillNone::GetProperties(IClassProperty* node) const {
    return CFill::GetProperties(node) && (GetAlpha() == 255 || CP_SaveObject(node, colourKey, colour));
}

// CFillShade

TOVIX_CLASS_IMPL(CFillShade, CFill::GetThisClass(), 10)

CFillShade::CFillShade(int percent) { CFill::SetShade(percent); }

CFillShade::CFillShade(const CFillShade& other) : IPropHandler(), CFill(other) { ReportShadeFill(); }

Kernel::CPtr<CFill> CFillShade::Clone() const { return Kernel::MakePtr<CFillShade>(*this); }

Fill::Type CFillShade::GetType() const {
    ReportShadeFill();
    return Fill::Invalid;
}

CString CFillShade::GetTypeAsString() const {
    ReportShadeFill();
    return {};
}

const CColour* CFillShade::GetLastColour() const {
    ReportShadeFill();
    return nullptr;
}

CColour* CFillShade::GetLastColour() {
    ReportShadeFill();
    return nullptr;
}

DWORD CFillShade::GetHash() const {
    ReportShadeFill();
    return 0;
}

std::unique_ptr<SpanSource> CFillShade::Prepare(const FillDrawing&, SpanFormat, const CRect&) const {
    ReportShadeFill();
    return MakeBlankSource();
}

bool CFillShade::Preview(CBitmap* map) const { return Draw(map, {}, nullptr); }

bool CFillShade::DrawMap(CBitmap& map, const FillDrawing& drawing, const CRect&, bool) const {
    ReportShadeFill();
    ProcessInPlace(map, CollectFillAttributes(drawing));
    return true;
}

void CFillShade::Serialize(CArchive& archive) {
    TCFF::SerializeSchema(archive, 0, 2);
    CFill::Serialize(archive);
    // One 16-bit variable serves both directions: storing writes the current shade from it,
    // loading overwrites it.
    auto word = int16_t(GetShade());
    TCFF::Serialize(archive, word);
    if (archive.IsLoading())
        SetShade(word);
}

void CFillShade::SerializeMetaFile(CGDIArchive* archive) {
    ReportShadeFill();
    archive->SerializeRecordID(Fill::ShadeRecord);
}

bool CFillShade::GetProperties(IClassProperty* node) const {
    CFill::GetProperties(node);
    CP_SaveType(node, "Shade", GetShade());
    return true;
}

Kernel::CPtr<CFill> LoseShadeFill(Kernel::CPtr<CFill> fill) {
    // A null fill fails the cast and comes back as null.
    if (dynamic_cast<CFillShade*>(fill.get()))
        return Kernel::MakePtr<CFillNone>(fill->GetShade());
    return fill;
}

} // namespace TovixGDI
