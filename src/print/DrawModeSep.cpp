/*
 * Turns the colours and pictures of a page into one printing plate, either for a process ink or
 * for a spot colour. The base class holds the screen, the overprint lists and a set of reference
 * blacks and solid inks, and decides through CanDrawColour what a plate leaves alone. The derived
 * classes reduce single colours, RGB or ink channels and whole bitmaps to an ink amount: 255 minus
 * the ink in RGB, the ink itself in CMYK. Their page header and footer strings belong together, as
 * the footer resets values that the header sets.
 */
#include "src/print/DrawModeSep.h"

#include "platform/base/Resources.h"
#include "platform/base/Text.h"
#include "platform/base/TextIds.h"
#include "platform/base/Verify.h"
#include "platform/objects/Fields.h"
#include "platform/pixels/Greys.h"
#include "src/bitmaps/CMYKBitmap.h"
#include "src/bitmaps/Dib.h"
#include "src/colour/CMYKColour.h"
#include "src/colour/ChangeColours.h"
#include "src/colour/ColourChain.h"
#include "src/colour/ColourIds.h"
#include "src/colour/DrawModes.h"
#include "src/colour/GDIColourTransform.h"
#include "src/colour/MonoColour.h"
#include "src/colour/RGBColour.h"
#include "src/fills/pictures/ReColourBitmapHelper.h"
#include "src/pixelops/CMYK_Mapper.h"

#include <algorithm>

namespace TovixGDI {
namespace {

constexpr const char* usualDot = "/ppDefDot";
// Sets back to 0 the three values that both page headers define. A further value defined in a
// header that must not outlast its page needs a line here too.
constexpr const char* footer =
    "tovixdict begin\n/ppsepmode 0 def\n/ppminc 0 def\n/ppyinm 0 def\nend %tovixdict\n";
constexpr const char* mixingLines = "/ppminc 50.000000 def\n/ppyinm 30.000000 def\n";

constexpr const char* inkNames[]      = {"Cyan", "Magenta", "Yellow", "Black"};
// The order is that of the Reference enum and of the constructor's push_back calls, since saving
// and loading pair key and colour by index. The strings are stored keys: under a changed spelling,
// values saved earlier are not found.
constexpr const char* referenceKeys[] = {"CMYKSolidBlack", "RGBBlack",      "MonoBlack",
                                         "CMYKPureBlack",  "CYMKSolidCyan", "CMYKSolidMagenta",
                                         "CMYKSolidYellow"};

// Anything else would be run as a program.
bool IsPlainName(std::string_view text) {
    // The name must start with a slash and be 2 to 127 characters long. "/ppDefDot" passes, while
    // "/" alone and "/a b" do not.
    return text.size() > 1 && text.size() < 128 && text[0] == '/' &&
           std::ranges::all_of(text.substr(1), [](char c) {
               // Delimiters and blanks would end the name and start another token. Bytes above 126
               // fail whether char is signed or not.
               return c > ' ' && c < 127 && std::string_view("()<>[]{}/%").find(c) == std::string_view::npos;
           });
}

bool IsRegistration(const CColour* colour) { return colour && colour->IsRegistration(); }

// Tells whether a recolouring has ink amounts of its own. These are then scaled by the strength of
// each pixel, with no way round through RGB.
bool IsGivenInInks(const CColour* recolour) {
    return recolour && (recolour->IsKindOf(CCMYKColour::GetThisClass()) || recolour->IsRegistration());
}

// A plate is always of inks, whatever else is drawn through the transform.
DWORD InksOf(const CColour& colour, const CGDIColourTransform* transform) {
    return colour.GetKYMC(ForSurface(transform, true));
}

int GreyOf(DWORD rgb) { return int(Kernel::GreyLevel(RedOf(rgb), GreenOf(rgb), BlueOf(rgb))); }
// A tint of 0 is full ink and gives 0, and 100 gives 255. A tint of 50 gives 128, as MulDiv rounds
// 127.5 up. Tints below 0 count as 0.
int LightOf(const CColour& tinted) { return MulDiv(std::clamp<int>(tinted.GetTint(), 0, 100), 255, 100); }

// How much of the recolouring colour a pixel or a colour takes, 0 to 255
int StrengthOfLight(DWORD rgb, const CColour& recolour, const CColour* colour, int shade,
                    const CGDIColourTransform* transform) {
    // At shade 0 a given colour is measured by its own RGB; with any other shade the passed value
    // counts.
    const int grey = GreyOf(colour && shade == 0 ? colour->GetRGB(transform) : rgb);
    // Without a colour the scale runs from the recolouring colour's grey, full strength, to white,
    // none. With one it is plain darkness, 255 less the grey.
    const int full = colour ? 255 : GreyOf(recolour.GetRGB(transform));
    // For a recolouring grey of 55, a pixel of grey 155 gives MulDiv(255, 100, 200) = 128 and so a
    // strength of 127. Pixels darker than 55 are held at 255 by the max. A full of 255 is taken
    // apart because the divisor would be 0.
    return 255 - (full == 255 ? grey : std::max(MulDiv(255, grey - full, 255 - full), 0));
}

int StrengthOfInks(DWORD kymc, const CColour* colour, int shade, const CGDIColourTransform* transform) {
    if (colour && shade == 0)
        kymc = InksOf(*colour, transform);
    return int(TovixPixels::StrengthOf(CyanOf(kymc), MagentaOf(kymc), YellowOf(kymc), BlackOf(kymc)));
}

// ---- What is stored otherwise than it is held

bool SaveDot(IClassProperty* node, const char* key, const std::string& procedure) {
    CP_SaveTypeDefault(node, key, FromCodePage(procedure, 0));
    return true;
}

bool LoadDot(IClassProperty* node, const char* key, std::string& procedure) {
    // Filled with the present procedure first, so that the same value goes back if the load leaves
    // it untouched.
    CString stored = FromCodePage(procedure, 0);
    CP_LoadTypeDefault(node, key, stored);
    procedure = ToCodePage(stored, 0);
    return true;
}

using InkFlags = std::array<bool, 4>;

// Each flag has a key of its own, made of ink name and key: with "OverPrint" they are
// CyanOverPrint, MagentaOverPrint, YellowOverPrint and BlackOverPrint. LoadInkFlags must build
// them in the same way.
bool SaveInkFlags(IClassProperty* node, const char* key, const InkFlags& flags) {
    for (size_t ink = 0; ink < flags.size(); ++ink)
        CP_SaveTypeDefault(node, (std::string(inkNames[ink]) + key).c_str(), flags[ink]);
    return true;
}

bool LoadInkFlags(IClassProperty* node, const char* key, InkFlags& flags) {
    for (size_t ink = 0; ink < flags.size(); ++ink)
        CP_LoadTypeDefault(node, (std::string(inkNames[ink]) + key).c_str(), flags[ink]);
    return true;
}

void SetInks(DWORD kymc, BYTE* cyan, BYTE* magenta, BYTE* yellow, BYTE* black) {
    *cyan    = CyanOf(kymc);
    *magenta = MagentaOf(kymc);
    *yellow  = YellowOf(kymc);
    *black   = BlackOf(kymc);
}

} // namespace

TOVIX_ABSTRACT_CLASS_IMPL(CDrawModeSep, CDrawMode::GetThisClass(), colourClassSchema)
TOVIX_CLASS_IMPL(CDrawModeSepCMYK, CDrawModeSep::GetThisClass(), colourClassSchema)
TOVIX_CLASS_IMPL(CDrawModeSepSpot, CDrawModeSep::GetThisClass(), colourClassSchema)

// ---- Every plate

CDrawModeSep::CDrawModeSep(double screenAngle, double lines)
    : angle(screenAngle), resolution(lines > 0 ? lines : 0), dotProcedure(usualDot) {
    // placeholder
    name = LoadLocalisedString(TextId::GenericPlate);
    // The colours must be added in the order of the Reference enum, because Is() uses its values
    // as indices. This first one has all four inks full.
    references.push_back(std::make_unique<CCMYKColour>(0xFFFFFFFF));
    references.push_back(std::make_unique<CRGBColour>(0));
    references.push_back(std::make_unique<CMonoColour>(BYTE(0)));
    // Cyan is in the top byte and black in the lowest, so these are PureBlack, SolidCyan,
    // SolidMagenta and SolidYellow.
    for (const DWORD inks : {0x000000FFu, 0xFF000000u, 0x00FF0000u, 0x0000FF00u})
        references.push_back(std::make_unique<CCMYKColour>(inks));
}

// The colour lists own their colours and have to be cloned one by one. A new member must be added
// here by hand, or copies made through Clone() get its default instead of its value.
CDrawModeSep::CDrawModeSep(const CDrawModeSep& other)
    : CDrawMode(other), overPrintColours(CloneColours(other.overPrintColours)), angle(other.angle),
      resolution(other.resolution), dotProcedure(other.dotProcedure), inkOverPrints(other.inkOverPrints),
      overPrint(other.overPrint), references(CloneColours(other.references)) {}

// Keeps a clone, so the caller's colour may change or go away afterwards. Null is ignored.
void CDrawModeSep::AddOverPrintColour(const CColour* colour) {
    if (colour)
        overPrintColours.push_back(colour->Clone());
}

void CDrawModeSep::AddOverPrintProcess(int ink) {
    if (ink >= 0 && ink < 4)
        inkOverPrints[ink] = true;
}

bool CDrawModeSep::Is(const CColour& colour, Reference which) const {
    return colour.EqualColour(references[which].get());
}

bool CDrawModeSep::IsSolidInk(const CColour& colour, int ink) const {
    // Black has three equals: black ink alone, RGB black and mono black. The black of all four
    // inks is not among them. The other inks rely on SolidCyan, SolidMagenta and SolidYellow being
    // consecutive.
    return ink == 3 ? Is(colour, PureBlack) || Is(colour, RgbBlack) || Is(colour, MonoBlack)
                    : Is(colour, Reference(SolidCyan + ink));
}

// All of that ink; a spot colour that looks like it has a plate of its own.
bool CDrawModeSep::IsProcessInk(const CColour& colour, int ink) const {
    return !colour.IsSpotColour() && colour.GetTint() == 0 && IsSolidInk(colour, ink);
}

bool CDrawModeSep::CanDrawColour(const CColour& colour) const {
    // Asked first, so that no overprint entry can keep a registration mark off a plate.
    if (colour.IsRegistration())
        return true;
    for (int ink = 0; ink < 4; ++ink)
        if (inkOverPrints[ink] && IsProcessInk(colour, ink))
            return false;
    // Spot colours are compared only with spot colours, by whether they print as the same one. For
    // the rest, shades of an overprinting colour are left out as well.
    return std::ranges::none_of(overPrintColours, [&](const auto& over) {
        return over && over->IsSpotColour() == colour.IsSpotColour() &&
               (over->IsSpotColour() ? PrintsAs(colour, *over) : colour.IsAShadeOf(over.get()));
    });
}

bool CDrawModeSep::CanDrawColour(BYTE red, BYTE green, BYTE blue, const CColour* colour) const {
    return IsRegistration(colour) || std::ranges::none_of(overPrintColours, [&](const auto& over) {
               // With no colour to go by, the RGB value itself is tested as a shade of the
               // overprinting colour.
               if (!over || !colour)
                   return over && over->HasAShadeOf(red, green, blue);
               return over->IsSpotColour() == colour->IsSpotColour() && PrintsAs(*colour, *over);
           });
}

// Each pointer may be null when that value is not wanted.
bool CDrawModeSep::GetScreenInfo(double* screenAngle, double* lines, CString* dot) const {
    if (screenAngle)
        *screenAngle = angle;
    if (lines)
        *lines = resolution;
    if (dot)
        *dot = FromCodePage(dotProcedure, 0);
    return true;
}

std::string CDrawModeSep::GetScreenLine() const {
    TC_VERIFY(dotProcedure == usualDot);
    // Huge, infinite and NaN values become 0, as the comparison fails for them. %lf would write
    // 1e300 with 301 digits before the point, and infinity as a word instead of a number.
    const auto tame = [](double value) { return std::abs(value) < 1e9 ? value : 0; };
    return FormatA("%lf %lf %s ppScrDot\n", tame(resolution), tame(angle),
                   IsPlainName(dotProcedure) ? dotProcedure.c_str() : usualDot);
}

const TovixFields::List<CDrawModeSep>& CDrawModeSep::Fields() {
    using TovixFields::Field;
    using Mode = CDrawModeSep;
    // One list serves saving and loading, so the keys cannot drift apart. It is built at the first
    // call and shared by all objects. The reference colours are not in it and are stored
    // separately.
    static const TovixFields::List<Mode> list{
        Field(&Mode::overPrintColours, "OverPrintColours").Stored(SaveColours, LoadColours),
        Field(&Mode::angle, "Angle"),
        Field(&Mode::resolution, "Resolution"),
        Field(&Mode::dotProcedure, "DotProc").Stored(SaveDot, LoadDot),
        Field(&Mode::inkOverPrints, "OverPrint").Stored(SaveInkFlags, LoadInkFlags),
        Field(&Mode::overPrint, "IsOverPrint")};
    return list;
}

bool CDrawModeSep::GetProperties(IClassProperty* node) const {
    CDrawMode::GetProperties(node);
    Fields().Save(node, *this);
    for (size_t i = 0; i < references.size(); ++i)
        CP_SaveObject(node, referenceKeys[i], references[i]);
    return true;
}

bool CDrawModeSep::SetProperties(IClassProperty* node) {
    CDrawMode::SetProperties(node);
    Fields().Load(node, *this);
    for (size_t i = 0; i < references.size(); ++i)
        CP_LoadObject(node, referenceKeys[i], references[i]);
    return true;
}

// ---- Process plates

CDrawModeSepCMYK::CDrawModeSepCMYK(SepColour ink, double screenAngle, double lines)
    : CDrawModeSep(screenAngle, lines), plate(ink) {
    // GetInkIndex() may be used here because plate is set in the initialiser list. The name needs
    // the four ink texts to have consecutive ids from FirstInk on.
    const CString letters = LoadLocalisedString(TextId::InkLetters);
    name = LoadLocalisedString(TextId::ProcessPlate) + LoadLocalisedString(TextId::FirstInk + GetInkIndex());
    // The min keeps the start inside the string, so a localised text with too few letters gives an
    // empty print name.
    printName = letters.substr(std::min<size_t>(GetInkIndex(), letters.size()), 1);
}

// allInks is left out of the list on purpose: its default initialiser then ties it to the new
// object. Copied from the other plate, it would go on referring to that one, even after its end.
CDrawModeSepCMYK::CDrawModeSepCMYK(const CDrawModeSepCMYK& other)
    : CDrawModeSep(other), plate(other.plate), excludedColours(CloneColours(other.excludedColours)) {}

std::unique_ptr<CDrawMode> CDrawModeSepCMYK::Clone() const {
    return std::make_unique<CDrawModeSepCMYK>(*this);
}

void CDrawModeSepCMYK::AddExcludedColour(const CColour* colour) {
    if (colour)
        excludedColours.push_back(colour->Clone());
}

bool CDrawModeSepCMYK::IsOverPrint(bool text, const CColour* colour) const {
    // With a colour given, only the untinted solid ink of this very plate overprints.
    // IsKnownPlate() comes first because plate then serves as an index into the references.
    return CDrawModeSep::IsOverPrint(text, colour) &&
           (!colour || (IsKnownPlate() && IsProcessInk(*colour, plate)));
}

template <class... Channels>
bool CDrawModeSepCMYK::IsExcluded(const CColour* recolour, const CColour* colour,
                                  Channels... channels) const {
    // The recolouring colour decides before the drawn colour, and channel values count only when
    // neither is given. Three channels are taken as RGB and four as inks. A call without channels
    // compares colours alone.
    return std::ranges::any_of(excludedColours, [&](const auto& excluded) {
        if (!excluded)
            return false;
        if (recolour || colour) // what is recoloured prints as that colour alone
            return PrintsAs(recolour ? *recolour : *colour, *excluded);
        if constexpr (sizeof...(channels) > 0)
            return excluded->HasAShadeOf(channels...);
        return false;
    });
}

// The order of the cases matters: registration comes before exclusion, so an excluded colour
// cannot remove it, and exclusion comes before any reckoning of ink. For a recolouring given in
// inks, 128 of this ink at a strength of 127 gives MulDiv(128, 127, 255) = 64 and a grey of 191. A
// colour whose RGB is the passed value supplies its own inks, which a conversion back from RGB
// might not give. What remains is converted from RGB.
void CDrawModeSepCMYK::Process(BYTE* red, BYTE* green, BYTE* blue, const CGDIColourTransform* transform,
                               const CColour* recolour, const CColour* colour, int shade) const {
    const DWORD rgb = RGB(*red, *green, *blue);
    int         ink;
    if (!recolour && IsRegistration(colour))
        ink = CyanOf(InksOf(*colour, transform));
    else if (IsExcluded(recolour, colour, *red, *green, *blue))
        ink = 0;
    else if (IsGivenInInks(recolour))
        ink = MulDiv(GetInk(InksOf(*recolour, transform)),
                     StrengthOfLight(rgb, *recolour, colour, shade, transform), 255);
    else if (!recolour && colour && colour->GetRGB(transform) == rgb)
        ink = GetInk(InksOf(*colour, transform));
    else
        ink = GetInk(ColourChain(ForSurface(transform, true), COLOR_RGB, COLOR_CMYK)(rgb));
    *red = *green = *blue = BYTE(255 - ink);
}

void CDrawModeSepCMYK::Process(BYTE* cyan, BYTE* magenta, BYTE* yellow, BYTE* black,
                               const CGDIColourTransform* transform, const CColour* recolour,
                               const CColour* colour, int shade) const {
    // Registration keeps its four separate amounts, while the other cases put this plate's ink
    // into all four channels.
    if (!recolour && IsRegistration(colour)) {
        SetInks(InksOf(*colour, transform), cyan, magenta, yellow, black);
        return;
    }
    const DWORD kymc = MakeKymc(*cyan, *magenta, *yellow, *black);
    int         ink  = GetInk(kymc);
    if (IsExcluded(recolour, colour, *cyan, *magenta, *yellow, *black))
        ink = 0;
    else if (IsGivenInInks(recolour))
        ink =
            MulDiv(GetInk(InksOf(*recolour, transform)), StrengthOfInks(kymc, colour, shade, transform), 255);
    *cyan = *magenta = *yellow = *black = BYTE(ink);
}

DWORD CDrawModeSepCMYK::Process(const CColour& colour, const CGDIColourTransform* transform) const {
    if (colour.IsRegistration())
        return colour.GetRGB(transform);
    // The factor copies one byte to red, green and blue: an ink of 128 leaves 127 and gives
    // 0x7F7F7F.
    return IsExcluded(nullptr, &colour) ? 0xFFFFFF : (255 - GetInk(InksOf(colour, transform))) * 0x010101;
}

void CDrawModeSepCMYK::Process(CBitmap* bitmap, const CGDIColourTransform* transform,
                               const CColour* recolour) const {
    // A plain picture is separated by a temporary plate that has the same ink but no excluded
    // colours, so its pixels are not tested against them. With a recolouring, the exclusion is
    // judged by that colour and this object can do the work.
    if (recolour || excludedColours.empty())
        ProcessPixels(bitmap, transform, recolour);
    else
        CDrawModeSepCMYK(plate).ProcessPixels(bitmap, transform, nullptr);
}

void CDrawModeSepCMYK::ProcessBlended(CBitmap* bitmap, const CGDIColourTransform* transform) const {
    // Calls ProcessPixels on this object itself, so here the excluded colours do apply to single
    // pixels.
    ProcessPixels(bitmap, transform, nullptr);
}

// A profile is slow for single pixels, so the picture passes it as a whole.
void CDrawModeSepCMYK::ProcessPixels(CBitmap* bitmap, const CGDIColourTransform* transform,
                                     const CColour* recolour) const {
    const TovixPixels::View view = bitmap ? bitmap->GetView() : TovixPixels::View();
    const ColourChain       chain(ForSurface(transform, true), COLOR_RGB, COLOR_CMYK,
                            bitmap ? bitmap->GetLogicalColourSpace() : nullptr);
    // The quick way needs RGB pixels stored directly and a managed conversion. A recolouring given
    // in inks needs the strength of each pixel instead of its converted inks. These cases, and a
    // null bitmap, go to the base class.
    if (view.IsEmpty() || !chain.IsManaged() || IsGivenInInks(recolour) || TovixPixels::IsInk(view.layout) ||
        TovixPixels::IsPalette(view.layout)) {
        CDrawMode::Process(bitmap, transform, recolour);
        return;
    }
    CCMYKBitmap             separated(view.width, view.height, 32);
    const TovixPixels::View inks = separated.GetView();
    // The whole picture must be converted before ChangeColours starts, because that overwrites the
    // RGB values the conversion reads. A failure here throws before any pixel is replaced.
    if (!chain.Convert(inks, view))
        throw std::bad_alloc();
    ChangeColours(view, [&](DWORD rgb, int x, int y) {
        const bool excluded = IsExcluded(recolour, nullptr, RedOf(rgb), GreenOf(rgb), BlueOf(rgb));
        // Each pixel has four bytes with cyan first, so the ink index is also the offset within
        // the pixel.
        return DWORD(255 - (excluded ? 0 : inks.Row(y)[4 * x + GetInkIndex()])) * 0x010101;
    });
}

bool CDrawModeSepCMYK::CanSeparate(const CBitmap* bitmap) const {
    return bitmap && (bitmap->IsCMYK() || bitmap->IsKYMC());
}

Kernel::CPtr<CBitmap> CDrawModeSepCMYK::Separate(const CBitmap* bitmap) const {
    const auto inks = Kernel::MakePtr<CDib>();
    // In a KYMC bitmap the channels run the other way: cyan, index 0, is channel 3 and black is
    // channel 0. Whatever is not CMYK is read in that order, so ask CanSeparate first. A null
    // bitmap or a failed extraction gives null.
    return bitmap && inks->CreateFromChannel(bitmap, bitmap->IsCMYK() ? GetInkIndex() : 3 - GetInkIndex())
               ? inks
               : nullptr;
}

void CDrawModeSepCMYK::AllInks::Process(BYTE* red, BYTE* green, BYTE* blue, const CGDIColourTransform*,
                                        const CColour* recolour, const CColour* colour, int) const {
    // No channels are passed, so a pixel's looks exclude nothing here; only a given colour does.
    // The others keep all their inks, and ProcessBlended can take this plate's share from the
    // blended result.
    if (plate.IsExcluded(recolour, colour))
        *red = *green = *blue = 255;
}

void CDrawModeSepCMYK::AllInks::Process(BYTE* cyan, BYTE* magenta, BYTE* yellow, BYTE* black,
                                        const CGDIColourTransform*, const CColour* recolour,
                                        const CColour* colour, int) const {
    if (plate.IsExcluded(recolour, colour))
        *cyan = *magenta = *yellow = *black = 0;
}

void CDrawModeSepCMYK::AllInks::Process(CBitmap* bitmap, const CGDIColourTransform* transform,
                                        const CColour* recolour) const {
    // Without a recolouring IsExcluded is false, and the bitmap stays as it is.
    if (plate.IsExcluded(recolour, nullptr))
        CDrawMode::Process(bitmap, transform, recolour);
}

// Documents that name no plate get the black one, for without an ink the lines would end the job.
std::string CDrawModeSepCMYK::PsPageHeader() const {
    // The cyan plate, for example, writes "ppcs ppssrgbp" and then "/ppink ppcs def".
    const std::string ink = std::array{"ppcs", "ppms", "ppys", "ppbs"}[GetInkIndex()];
    return std::string("tovixdict begin\n/ppsepmode 1 def\n") + mixingLines + GetScreenLine() + ink +
           " ppssrgbp\n/ppink " + ink + " def\nend %tovixdict\n";
}

std::string CDrawModeSepCMYK::PsPageFooter() const { return footer; }

bool CDrawModeSepCMYK::GetProperties(IClassProperty* node) const {
    CDrawModeSep::GetProperties(node);
    // A plate outside the four inks is not written.
    if (IsKnownPlate())
        CP_SaveType(node, "SeparationColour", plate);
    SaveColours(node, "ExcludedColours", excludedColours);
    return true;
}

bool CDrawModeSepCMYK::SetProperties(IClassProperty* node) {
    CDrawModeSep::SetProperties(node);
    // The value -1 is no known plate: GetInkIndex() takes it as black, but IsOverPrint() then
    // refuses every given colour.
    CP_LoadEnum(node, "SeparationColour", plate, SepColour(-1));
    LoadColours(node, "ExcludedColours", excludedColours);
    return true;
}

// ---- Spot plates

CDrawModeSepSpot::CDrawModeSepSpot() : spot(std::make_unique<CCMYKColour>(0x000000FF)) {}

CDrawModeSepSpot::CDrawModeSepSpot(const CColour& colour, double screenAngle, double lines)
    : CDrawModeSep(screenAngle, lines), spot(colour.Clone()) {
    printName = colour.GetColourName();
    name      = LoadLocalisedString(TextId::SpotPlate) + u" " + printName;
}

CDrawModeSepSpot::CDrawModeSepSpot(const CDrawModeSepSpot& other)
    : CDrawModeSep(other), spot(other.spot->Clone()) {}

std::unique_ptr<CDrawMode> CDrawModeSepSpot::Clone() const {
    return std::make_unique<CDrawModeSepSpot>(*this);
}

// IsSolidInk covers the three single blacks, and the black of all four inks is added here. The
// tint is not looked at.
bool CDrawModeSepSpot::IsBlackSpot() const { return IsSolidInk(*spot, 3) || Is(*spot, SolidBlack); }

bool CDrawModeSepSpot::IsPlateOf(const CColour& recolour) const {
    return !recolour.IsRegistration() && PrintsAs(recolour, *spot);
}

// What has been recoloured is a shade of that colour's own value.
template <class... Channels>
void CDrawModeSepSpot::FindShade(const CColour& recolour, int& amount, Channels... channels) const {
    // The callers preset amount to no ink, 255 in RGB and 0 in inks, and that stands if
    // HasAShadeOf writes nothing.
    if (spot->EqualColour(&recolour)) {
        spot->HasAShadeOf(channels..., &amount);
        return;
    }
    // The shade is measured on an unlinked copy with its tint cleared, so the amount is relative
    // to the full colour and the recolouring itself is not altered.
    const auto full = recolour.NewAsUnlinked();
    full->SetTint(0);
    full->HasAShadeOf(channels..., &amount);
}

void CDrawModeSepSpot::Process(BYTE* red, BYTE* green, BYTE* blue, const CGDIColourTransform* transform,
                               const CColour* recolour, const CColour* colour, int shade) const {
    // Starts at white, which is what a colour of another plate keeps.
    int light = 255;
    if (!recolour && IsRegistration(colour)) {
        light -= CyanOf(InksOf(*colour, transform));
    } else if (IsRegistration(recolour)) {
        light -= MulDiv(BlackOf(InksOf(*recolour, transform)),
                        StrengthOfLight(RGB(*red, *green, *blue), *recolour, colour, shade, transform), 255);
    } else if (!recolour && !colour) {
        // With no colour known, the pixel itself is tested as a shade of the spot colour.
        spot->HasAShadeOf(*red, *green, *blue, &light);
    } else if (PrintsAs(recolour ? *recolour : *colour, *spot)) {
        if (recolour)
            FindShade(*recolour, light, *red, *green, *blue);
        else
            light = LightOf(*colour);
        // The shade takes away part of the ink: a tint of 50 gives 128, and a shade of 20 adds 127
        // * 20 / 100 = 25, making 153. The clamp keeps a negative shade from adding ink.
        light += (255 - light) * std::clamp(shade, 0, 100) / 100;
    }
    *red = *green = *blue = BYTE(light);
}

void CDrawModeSepSpot::Process(BYTE* cyan, BYTE* magenta, BYTE* yellow, BYTE* black,
                               const CGDIColourTransform* transform, const CColour* recolour,
                               const CColour* colour, int shade) const {
    if (!recolour && IsRegistration(colour)) {
        SetInks(InksOf(*colour, transform), cyan, magenta, yellow, black);
        return;
    }
    int ink = 0;
    if (IsRegistration(recolour)) {
        ink =
            MulDiv(BlackOf(InksOf(*recolour, transform)),
                   StrengthOfInks(MakeKymc(*cyan, *magenta, *yellow, *black), colour, shade, transform), 255);
    } else if (!recolour && !colour) {
        spot->HasAShadeOf(*cyan, *magenta, *yellow, *black, &ink);
    } else if (PrintsAs(recolour ? *recolour : *colour, *spot)) {
        if (recolour)
            FindShade(*recolour, ink, *cyan, *magenta, *yellow, *black);
        else
            ink = 255 - LightOf(*colour);
        // Mirrors the RGB version: a tint of 50 is an ink of 127, and a shade of 20 leaves 102,
        // which is 255 - 153.
        ink -= ink * std::clamp(shade, 0, 100) / 100;
    }
    *cyan = *magenta = *yellow = *black = BYTE(ink);
}

DWORD CDrawModeSepSpot::Process(const CColour& colour, const CGDIColourTransform* transform) const {
    if (colour.IsRegistration())
        return colour.GetRGB(transform);
    // A tint of 50 gives 0x808080, and a colour that does not print as the spot gives white.
    return PrintsAs(colour, *spot) ? LightOf(colour) * 0x010101 : 0xFFFFFF;
}

void CDrawModeSepSpot::Process(CBitmap* bitmap, const CGDIColourTransform* transform,
                               const CColour* recolour) const {
    if (!bitmap)
        return;
    if (recolour && (recolour->IsRegistration() || PrintsAs(*recolour, *spot))) {
        CDrawMode::Process(bitmap, transform, recolour);
    } else if (!recolour && IsBlackSpot()) {
        // A picture with no recolouring goes on a black plate as a whole, recoloured in the spot
        // colour.
        CReColourBitmapHelper(bitmap, transform, spot.get()).ReColourBitmap();
    } else { // no ink; its holes stay holes
        // The copy has to be made before the clearing, as the old alpha is taken from it
        // afterwards.
        const Kernel::CPtr<const CBitmap> before = bitmap->IsTransparent() ? bitmap->Clone() : nullptr;
        // For a palette picture it is enough to turn every entry white; the pixels keep their
        // indices.
        if (TovixPixels::IsPalette(bitmap->GetView().layout) && bitmap->GetPalette())
            std::fill_n(bitmap->GetPalette(), bitmap->GetPaletteSize(), TovixPixels::ToQuad(0xFFFFFF));
        else if (Kernel::ClearImage(*bitmap, bitmap->IsCMYK() ? 0 : 0xFFFFFF); before)
            Kernel::CopyAlpha(*bitmap, before->GetSourceView());
        else
            Kernel::SetAlpha(*bitmap, 255);
    }
}

void CDrawModeSepSpot::ProcessBlended(CBitmap* bitmap, const CGDIColourTransform* transform) const {
    // Names the base class to pass by this class's own bitmap Process, which without a recolouring
    // would blank the picture or, on a black plate, recolour all of it.
    CDrawMode::Process(bitmap, transform, nullptr);
}

std::string CDrawModeSepSpot::PsPageHeader() const {
    // Unlike the header of a process plate, this one selects no ink.
    return "tovixdict begin\n" + GetScreenLine() + mixingLines + "/ppsepmode 1 def\nend %tovixdict\n";
}

std::string CDrawModeSepSpot::PsPageFooter() const { return footer; }

bool CDrawModeSepSpot::GetProperties(IClassProperty* node) const {
    CDrawModeSep::GetProperties(node);
    CP_SaveObject(node, "Colour", spot);
    return true;
}

bool CDrawModeSepSpot::SetProperties(IClassProperty* node) {
    CDrawModeSep::SetProperties(node);
    CP_LoadObject(node, "Colour", spot);
    return true;
}

} // namespace TovixGDI
