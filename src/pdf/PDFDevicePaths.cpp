// The PDF device: what it can paint, colours, lines, paths, shadings and clips

#include "src/pdf/PDFDevice.h"

#include "platform/base/Resources.h"
#include "platform/base/TextIds.h"
#include "platform/base/Verify.h"
#include "platform/geometry/Winding.h"
#include "src/attributes/Brush.h"
#include "src/attributes/Clip.h"
#include "src/attributes/Pen.h"
#include "src/colour/CMYKColour.h"
#include "src/colour/ColourProcessing.h"
#include "src/colour/RGBColour.h"
#include "src/colour/RegistrationColour.h"
#include "src/fills/NeutralFill.h"
#include "src/fills/gradients/FillGradient.h"
#include "src/lines/LineStyleChain.h"
#include "src/lines/LineStyleDashed.h"
#include "src/lines/LineStyleSolidPressureHelper.h"
#include "src/lines/PenLines.h"
#include "src/lines/Step.h"
#include "src/rendertree/output/OutputColours.h"

#include <algorithm>
#include <cmath>
#include <numeric>

namespace TovixGDI {
namespace {

using namespace DevicePenBrushAction;

// Judges whether a brush and pen can go into a PDF as they are, and writes colours, line styles,
// paths and clips into the page content. GetPenBrushAction joins the answers for fill,
// transparency, pen and their combination, so that a caller learns beforehand what needs polygons,
// bands or a picture. To draw, SetBrush and SetPen store the paints, then PolyPolygon or PolyCurve
// has ApplyPathState set the effects and the line, and FillAndOrStroke emit the outline, at times
// more than once. Clips are a stack: a push saves the content's state, and PopClipArea restores
// it.
constexpr std::string_view blendModes[CPDFDevice::c_blendModeCount] = {
    "Normal",    "Darken",    "Multiply",   "ColorBurn", "Lighten", "Screen",     "ColorDodge", "Overlay",
    "SoftLight", "HardLight", "Difference", "Exclusion", "Hue",     "Saturation", "Color",      "Luminosity"};

// In PDF these are the process inks, and every plate and no plate.
constexpr std::u16string_view reservedNames[] = {u"Cyan", u"Magenta", u"Yellow", u"Black", u"All", u"None"};

constexpr size_t mostDashes   = 8;
constexpr double clipFlatness = 10;

// Does a level or upright line lead straight on through the middle point?
bool LiesOnTheWay(CPoint before, CPoint point, CPoint after) {
    // Strict on both sides, so a line that doubles back keeps its turning point. At level height,
    // x of 0, 5, 10 leads through 5, but 0, 10, 5 does not lead through 10.
    const auto between = [](int a, int b, int c) { return (a < b && b < c) || (a > b && b > c); };
    return (before.x == point.x && point.x == after.x && between(before.y, point.y, after.y)) ||
           (before.y == point.y && point.y == after.y && between(before.x, point.x, after.x));
}

// The first side must be level: (0,0), (4,0), (4,3), (0,3), (0,0) passes, while the same box begun
// with an upright side does not and is drawn line by line. That the fifth point repeats the first
// is left to the caller to check.
bool IsRectangle(std::span<const CPoint> p) {
    return p.size() == 5 && p[0].x == p[3].x && p[1].x == p[2].x && p[0].y == p[1].y && p[2].y == p[3].y;
}

// Takes the first point that differs from points[0] as the direction and asks that the cross
// product of the later ones be zero. If all points are the same, the range is empty and the answer
// is true.
bool LiesInALine(std::span<const CPoint> points) {
    const auto other = std::ranges::find_if(points, [&](CPoint point) { return point != points[0]; });
    return std::all_of(other, points.end(),
                       [&](CPoint point) { return T2DWinding::Cross(points[0], *other, point) == 0; });
}

} // namespace

// ---- What it can paint

bool CPDFDevice::CanSetBrushAndPen(const CGDIBrush* inside, const CGDIPen* outline, bool closed,
                                   bool text) const {
    return GetPenBrushAction(inside, outline, closed, text) == Native;
}

Type CPDFDevice::GetPenBrushAction(const CGDIBrush* inside, const CGDIPen* outline, bool closed,
                                   bool text) const {
    if (GetPaperTexture())
        return Raster;
    inside  = inside ? inside : CGDIBrush::GetNull();
    outline = outline ? outline : CGDIPen::GetNull();
    return GetBrushAction(*inside, text) | GetPenAction(*outline, closed, text) |
           GetBrushPenAction(*inside, *outline, text);
}

Type CPDFDevice::GetBrushAction(const CGDIBrush& inside, bool text) const {
    if (inside.IsNone())
        return Native;
    return inside.HasEdge() ? Raster
                            : GetFillAction(*inside.GetFill(), text, true) |
                                  GetTransparencyAction(*inside.GetTransparency());
}

Type CPDFDevice::GetPenAction(const CGDIPen& outline, bool closed, bool text) const {
    if (outline.IsNone())
        return Native;
    const CLineStyle& style = *outline.GetLineStyle();
    Type              action =
        GetFillAction(*outline.GetFill(), text, false) | GetTransparencyAction(*outline.GetTransparency());
    if (style.HasValidPressureProfile())
        return VariesInWidthAlone(style) ? action | LineAsPolygons : Type(Raster);
    if (!style.IsSolid()) {
        if (style.IsStroke() || style.IsKindOf(CLineStyleChain::GetThisClass()))
            return Raster;
        if (!style.IsKindOf(CLineStyleDashed::GetThisClass()) && !GetSettingsInForce().noExtLineStyles)
            action |= LineAsPolygons;
    }
    // Some readers leave square dots out, and others paint flat ones as hairlines.
    if (const auto* const dashed = dynamic_cast<const CLineStyleDashed*>(&style);
        dashed && style.GetLineCap() != CLineStyle::Round && dashed->HasDots())
        action |= LineAsPolygons;
    // A PDF stroke has one width and runs centred on its path, and width 0 means the thinnest line
    // a reader can show. Lines of no width, multiple lines, lines beside the path and tapers are
    // therefore asked for as polygons. A taper counts on open paths alone, as a closed one has no
    // ends.
    if (std::abs(style.GetWidth()) <= CLineStyle::epsilon || !style.IsMultiStyleNone() || !style.IsOnPath() ||
        (!closed && style.HasTaper()))
        action |= LineAsPolygons;
    if (text && IsStretched()) // readers disagree on how wide a line is under an uneven text matrix
        action |= LineAsPolygons;
    if (!closed && outline.HasLineEnds())
        action |= style.IsInternalEnds() ? EndsAsPolygons | LineAsPolygons : EndsAsPolygons;
    return action;
}

Type CPDFDevice::GetFillAction(const CFill& fill, bool text, bool asBrush) const {
    const bool gradient = fill.GetType() == Fill::Gradient;
    // Asked first, since below version 5 Multiply is no supported blend mode and the tests that
    // follow would ask for a picture.
    if (MultipliesByOverprint(fill, asBrush))
        return Native;
    if (IsSupportedBlendMode(fill.GetBlendMode()) && KeepsSpots(fill))
        return text || !asBrush ? LineAsPolygons : Native; // it fills outlines, and the polygons of lines
    // A gradient that gets here with an alpha channel becomes a picture even where opacity is
    // supported, and so does one on a pen. Other fills with alpha do so just where opacity is not
    // supported.
    if (fill.GetType() == Fill::Other || !IsSupportedBlendMode(fill.GetBlendMode()) ||
        (gradient && !asBrush) || (fill.HasAlphaChannel() && (gradient || !CanAlphaTransparency())))
        return Raster;
    // What is left of the gradients belongs to a brush. For text, or of a kind that
    // IsSupportedExtendedFill turns down, they are split into bands unless the settings prefer a
    // picture.
    if (gradient && (text || !IsSupportedExtendedFill(fill)))
        return GetSettingsInForce().renderAsBitmap ? Raster : Native | Bands;
    return Native;
}

// All of an ink that has a plate of its own, multiplied, leaves the other plates as they are. So does
// overprinting, where the version cannot blend. But readers without it show the ink over all that it covers:
// what is read on screens has only its lines so.
bool CPDFDevice::MultipliesByOverprint(const CFill& fill, bool asBrush) const {
    // Tint, alpha and shade must leave the full ink, as overprinting can stand in for Multiply
    // just where nothing is thinned. From version 5 this is not needed, and a brush may do it for
    // PDF/X alone.
    if (fill.GetBlendMode() != Fill::Multiply || GetViewerVersion() >= 5 || !fill.IsSolid() ||
        fill.GetAlpha() != 255 || GetShade() != 0 || (asBrush && !GetSettingsInForce().IsPDFX()))
        return false;
    const CColour* const colour = GetReColour() ? GetReColour() : fill.GetLastColour();
    return colour && StaysOnItsPlate(*colour) && colour->GetTint() == 0 &&
           colour->GetAlpha() == CColour::opaque;
}

Type CPDFDevice::GetTransparencyAction(const CFill& transparency) const {
    return transparency.IsNone() || (CanAlphaTransparency() && transparency.IsSolid()) ? Native : Raster;
}

Type CPDFDevice::GetBrushPenAction(const CGDIBrush& inside, const CGDIPen& outline, bool text) const {
    if (outline.IsNone() || inside.IsNone())
        return Native;
    // Letters that are filled and stroked in one step have no fill beneath their line.
    const bool showsBeneath = outline.IsTransparent() || outline.GetFill()->HasAlphaChannel() ||
                              outline.GetBlendMode() != Fill::Normal;
    // One set of effects serves fill and stroke, with a single blend mode and overprint flag.
    // Paints that differ there, such as a black pen that overprints on a red brush, have to be
    // painted apart, and so do a line that goes beneath its fill and a brush that ExtendedFill
    // paints.
    return (text && showsBeneath) || outline.GetBlendMode() != inside.GetBlendMode() ||
                   outline.IsDrawnBeforeFill() || IsSupportedExtendedFill(&inside) ||
                   WantOverprint(outline.GetFill()->GetLastColour(), text) !=
                       WantOverprint(inside.GetFill()->GetLastColour(), text)
               ? Apart
               : Native;
}

bool CPDFDevice::IsSupportedBlendMode(int mode) const {
    // Normal passes at any version. Others need version 5, and the test is on the mode that the
    // draw mode turns them into, as ApplyBlendMode writes that one.
    return mode == Fill::Normal ||
           (GetViewerVersion() >= 5 && !BlendsOtherPlates(GetDrawMode(), Fill::BlendMode(mode)) &&
            Fill::IsStandard(GetBlendModeThrough(GetDrawMode(), Fill::BlendMode(mode))));
}

bool CPDFDevice::IsSupportedExtendedFill(const CGDIBrush* inside) const {
    return inside && IsSupportedExtendedFill(*inside->GetFill());
}

// Only what it paints itself can stay on the plate of a spot colour.
void CPDFDevice::CheckPaintWarnings(const CGDIBrush* inside, const CGDIPen* outline) {
    const auto warn = [&](const CColour* colour) {
        if (HoldsSpot(colour))
            WarnOfSpot(colour);
    };
    const auto check = [&](const CAttributeBundle* paint) {
        if (!paint || !IsRetainSpotColours())
            return;
        if (const auto* const gradient = dynamic_cast<const CFillGradient*>(paint->GetFill())) {
            for (const CColourIntPair& stop : gradient->GetColourIntPairs())
                warn(&stop.GetColourOrBlack());
        } else {
            warn(paint->GetFill()->GetLastColour());
        }
    };
    check(inside);
    check(outline);
}

void CPDFDevice::WarnOfSpot(const CColour* colour) const {
    OutputWarning(Format(LoadLocalisedString(TextId::SpotColourLost), colour->GetName()));
}

void CPDFDevice::WarnOfManySpots(const CColour* colour) const {
    OutputWarning(Format(LoadLocalisedString(TextId::ManySpotColours), colour->GetName(), GetMostPlates()));
}

// ---- Colours

void CPDFDevice::SetBrushAndPen(const CGDIBrush* inside, const CGDIPen* outline) {
    SetBrush(inside);
    SetPen(outline);
}

// Neither brush nor pen is null after a call of its setter, and the drawing code dereferences both
// without a test.
void CPDFDevice::SetBrush(const CGDIBrush* inside) { brush = inside ? inside : CGDIBrush::GetNull(); }
void CPDFDevice::SetPen(const CGDIPen* outline) { pen = outline ? outline : CGDIPen::GetNull(); }

bool CPDFDevice::MayOverprint(bool text) const {
    const PDFSettings& settings = GetSettings();
    return text ? settings.overprintBlackText : settings.overprintBlack;
}

IOverprint* CPDFDevice::GetOverprint() { return MayOverprint(true) || MayOverprint(false) ? this : nullptr; }

// As readers take it: an ink that the colour has none of stays.
int CPDFDevice::GetInksBeneath(const CColour& colour, bool text) const {
    if (!MayOverprint(text) || colour.IsDeviceCol() || colour.IsRegistration())
        return None;
    const bool ofSpot = IsRetainSpotColours() && colour.IsSpotColour();
    if (!ofSpot && !IsShownInInks(colour))
        return None;
    const DWORD inks =
        ofSpot ? colour.GetUntintedKYMC()
               : CreateProcessedCMYKColour(nullptr, colour, nullptr, nullptr, 0, GetColourTransform(true))
                     ->GetUntintedKYMC();
    if (BlackOf(inks) != 255)
        return None;
    // Inks at zero are the ones that stay. Black 255 with magenta 100 gives Spots, Cyan and
    // Yellow, while magenta is replaced.
    return Spots | (CyanOf(inks) ? None : Cyan) | (MagentaOf(inks) ? None : Magenta) |
           (YellowOf(inks) ? None : Yellow);
}

bool CPDFDevice::WantOverprint(const CColour* colour, bool text) const {
    if (!MayOverprint(text || GetRCFlags() & RC_Flags::Text)) // its outlines and lines are paths
        return false;
    if (colour && colour->IsDeviceCol()) // a band of a gradient, whose other bands knock out
        return false;
    const std::unique_ptr<CColour> onDevice = ProcessDeviceColour(colour);
    if (!onDevice)
        return IsRetainSpotColours();
    // A black in RGB is written without inks and cannot overprint, so ink or a retained spot
    // colour is required besides full black.
    return (onDevice->IsCMYKPreferred() || (IsRetainSpotColours() && onDevice->IsSpotColour())) &&
           BlackOf(onDevice->GetUntintedKYMC()) == 255;
}

TovixPDF::Colour CPDFDevice::ToProcessColour(DWORD value, bool cmyk) const {
    // Ink turns into lightness by subtraction: cyan 51 gives (255 - 51) / 255 = 0.8.
    if (IsPlate(GetDrawMode())) // its ink is on all four channels
        return {TovixPDF::Colour::Grey, {(cmyk ? 255 - CyanOf(value) : RedOf(value)) / 255.0}};
    if (cmyk)
        return {TovixPDF::Colour::Cmyk,
                {CyanOf(value) / 255.0, MagentaOf(value) / 255.0, YellowOf(value) / 255.0,
                 BlackOf(value) / 255.0}};
    const double red = RedOf(value) / 255.0, green = GreenOf(value) / 255.0, blue = BlueOf(value) / 255.0;
    if (GetSettingsInForce().colourSpace == CompositeSettings::ColourSpace::Grayscale && red == green &&
        green == blue)
        return {TovixPDF::Colour::Grey, {red}};
    return {TovixPDF::Colour::Rgb, {red, green, blue}};
}

// Where there is no such ink, it looks as the page shows the same colour beside it.
TovixPDF::Colour CPDFDevice::GetLook(const CColour& spot, bool cmyk) const {
    return ToProcessColour(
        GetProcessedColourValue(nullptr, GetColourTransform(cmyk), cmyk, spot, nullptr, GetDrawMode(), 0),
        cmyk);
}

TovixPDF::Ref CPDFDevice::MakeSpotColour(const CColour* given) {
    const CRegistrationColour everywhere;
    const auto                colour = (given ? *given : everywhere).Clone();
    colour->SetTint(0);
    CString name = colour->IsRegistration() ? u"All" : colour->GetName();
    // A spot colour that happens to be called Cyan becomes "Cyan (spot)", or readers would take it
    // for the process ink.
    if (HoldsSpot(colour.get()) && std::ranges::count(reservedNames, name) > 0)
        name += u" (spot)";
    return GetDocument().MakeSpotColour(name, GetLook(*colour, IsShownInInks(*colour)));
}

// Tint counts away from the full ink and PDF counts towards it: tint 30 gives 0.7. Values out of
// range are clamped, so -5 gives 1 and 120 gives 0.
TovixPDF::Colour CPDFDevice::ToTint(const CColour& spot) {
    return {
        TovixPDF::Colour::Spot, {std::clamp(100 - spot.GetTint(), 0, 100) / 100.0}, MakeSpotColour(&spot)};
}

void CPDFDevice::SetCurrentColour(const char* which, const CColour* colour, bool text) {
    TovixPDF::Content& content     = GetContent();
    // Assigned, not joined: this call has to come before ApplyPaint, which may add to the flag.
    // When pen and brush are both set, the later call decides for both.
    content.GetEffects().overprint = WantOverprint(colour, text);

    TovixPDF::Colour paint; // black, for a fill without a colour
    if (const std::unique_ptr<CColour> onDevice = ProcessDeviceColour(colour);
        onDevice && IsRetainSpotColours() && onDevice->IsSpotColour())
        paint = ToTint(*onDevice);
    else if (onDevice)
        paint = onDevice->IsCMYKPreferred() ? ToProcessColour(onDevice->GetKYMC(), true)
                                            : ToProcessColour(onDevice->GetRGB(), false);
    which&& std::string_view(which) == "stroke" ? content.SetStroke(paint) : content.SetFill(paint);
}

void CPDFDevice::SetCurrentColour(const char* which, const CFill& fill, bool text) {
    const CColour* const colour  = fill.GetLastColour();
    const bool           blends  = colour && !(GetRCFlags() & RC_Flags::IgnoreBlendModes);
    const auto           neutral = blends && (IsShownInInks(*colour) || IsPlate(GetDrawMode()))
                                       ? MakeNeutralInInks(fill, fill.GetBlendMode(), BurntPaper::DependsOnReader)
                                       : nullptr;
    SetCurrentColour(which, neutral ? neutral->GetLastColour() : colour, text);
}

// A plate is a page in greys, also where the others would be in inks.
COLORREF CPDFDevice::GetGreyOnPlate(const CColour& colour) const {
    if (colour.IsDeviceCol()) // a band of a gradient, whose ink is a grey or on all four channels
        return colour.IsCMYKPreferred() ? GreyOfInk(CyanOf(colour.GetKYMC())) : colour.GetRGB();
    return GetPrintedColour(colour, {.colourTransform  = GetColourTransform(true),
                                     .recolour         = GetReColour(),
                                     .drawMode         = GetDrawMode(),
                                     .colourAttributes = GetColourAttributes(),
                                     .shade            = GetShade()});
}

std::unique_ptr<CColour> CPDFDevice::ProcessDeviceColour(const CColour* colour, bool cmyk) const {
    if (colour && IsPlate(GetDrawMode())) {
        auto grey = std::make_unique<CRGBColour>(GetGreyOnPlate(*colour));
        grey->SetDeviceCol();
        return grey;
    }
    const CColour* const recolour = GetReColour();
    const CColour* const spot     = recolour ? recolour : colour;
    if (!colour || !StaysOnItsPlate(*spot) || (!recolour && GetShade() == 0))
        return CCompositeDevice::ProcessDeviceColour(colour, cmyk);
    auto tinted = spot->NewAsUnlinked();
    tinted->SetTint(0); // the plate tells shades of the full colour
    const auto  plate = MakePlateMode(*tinted);
    const DWORD inks = GetProcessedColourValue(GetColourAttributes(), GetColourTransform(true), true, *colour,
                                               recolour, plate.get(), GetShade());
    // Turns ink back into tint: cyan 102 is 102 / 2.55 = 40 percent ink and so tint 60.
    tinted->SetTint(short(100 - RoundHalfUp(CyanOf(inks) / 2.55)));
    return tinted;
}

// ---- The state of a path

void CPDFDevice::ApplyBlendMode(int mode) {
    const Fill::BlendMode through = GetBlendModeThrough(GetDrawMode(), Fill::BlendMode(mode));
    const bool            known   = Fill::IsStandard(through) && !(GetRCFlags() & RC_Flags::IgnoreBlendModes);
    // The mode is the index into blendModes, whose order has to match Fill::BlendMode. A mode that
    // is not standard falls back to Normal.
    GetContent().GetEffects().blendMode = blendModes[known ? through : Fill::Normal];
}

// Opacity and blend mode
void CPDFDevice::ApplyPaint(const CAttributeBundle& paint, bool stroke) {
    const CFill& transparency = *paint.GetTransparency();
    int          opacity      = transparency.IsSolid() && transparency.GetLastColour()
                                    ? transparency.GetLastColour()->GetIntensity()
                                    : 255;
    // Multiplies two values of 0 to 255 without dividing by 255: alpha 200 and opacity 100 give
    // 5140256 / 65536 = 78, as does 20000 / 255. An opaque fill leaves the opacity as it is.
    if (const int alpha = paint.GetFill()->GetAlpha(); alpha != 255)
        opacity = (alpha * opacity * 257 + 256) / 65536;
    TovixPDF::Effects& effects = GetContent().GetEffects();
    // Full opacity is written as well, or the value of an earlier paint would stay.
    if (opacity == 255 || TC_VERIFY(CanAlphaTransparency()))
        (stroke ? effects.strokeOpacity : effects.fillOpacity) = BYTE(opacity);
    // A fill that multiplies is the outline of a line here: real ones have become pictures.
    const bool overprints = MultipliesByOverprint(*paint.GetFill(), false);
    effects.overprint |= overprints;
    // Overprinting does the work of Multiply in that case, so Normal is written in its place. The
    // flag is joined by or, to keep what SetCurrentColour decided.
    ApplyBlendMode(overprints ? Fill::Normal : paint.GetBlendMode());
}

void CPDFDevice::ApplyLineStyle(double scale) {
    const CLineStyle& style = *pen->GetLineStyle();
    TovixPDF::Line    line{ConvertToPdf(std::abs(style.GetEffectiveWidth()) * scale)};
    // PDF allows no miter limit below 1, so a direct join with less is written as a bevel. Very
    // large limits are cut to 10000.
    if (style.GetJoinStyle() == CLineStyle::Join_Direct && style.GetMiter() >= 1)
        line.miterLimit = std::min(style.GetMiter(), 1e4);
    else
        line.join = style.GetJoinStyle() == CLineStyle::Join_Rounded ? TovixPDF::Line::RoundJoin
                                                                     : TovixPDF::Line::Bevelled;
    if (style.GetLineCap() != CLineStyle::Flat)
        line.cap =
            style.GetLineCap() == CLineStyle::Extended ? TovixPDF::Line::Square : TovixPDF::Line::RoundCap;

    if (style.IsKindOf(CLineStyleDashed::GetThisClass())) {
        const CWordArray& segments = static_cast<const CLineStyleDashed&>(style).GetSegmentSpacing();
        // Lengths are percentages of the line width: 300 at width 2 gives 6. A pattern of one
        // length is doubled by repeating its entry, so that dash and gap are both written; an
        // empty one leaves the line solid.
        for (size_t i = 0; !segments.empty() && i < std::clamp<size_t>(segments.size(), 2, mostDashes); ++i)
            line.dashes.push_back(segments[std::min(i, segments.size() - 1)] * line.width / 100);
        if (segments.size() > mostDashes)
            OutputWarning(Format(LoadLocalisedString(TextId::ManyDashes), segments.size(), mostDashes));
    }
    GetContent().SetLine(line);
}

bool CPDFDevice::WantFill(bool closed) const {
    return !brush->IsNone() && (closed || IsFillUnclosedCurves());
}

// A plate lacks the colours that overprint it: as paper they would knock out what lies beneath.
void CPDFDevice::LeaveOutOverprint(bool text) {
    // The brush or pen itself is replaced by the null one, so the later tests with IsNone and
    // WantFill skip it. Without a draw mode, and for fills that are not solid, nothing is left
    // out.
    const CDrawMode* const mode  = GetDrawMode();
    const auto             shows = [&](const CAttributeBundle& paint) {
        const CFill& fill = *paint.GetFill();
        if (!mode || !fill.IsSolid() || !fill.GetLastColour())
            return true;
        const CColour& colour = GetReColour() ? *GetReColour() : *fill.GetLastColour();
        if (colour.IsDeviceCol()) // a band of a gradient
            return true;
        return CanDrawShaded(*mode, colour, GetShadeOfFullInk(GetColourAttributes(), GetShade()),
                                         text || GetRCFlags() & RC_Flags::Text);
    };
    if (!shows(*brush))
        SetBrush(nullptr);
    if (!shows(*pen))
        SetPen(nullptr);
}

// False: there is nothing to draw.
bool CPDFDevice::ApplyPathState(bool closed, bool text) {
    LeaveOutOverprint(text);
    if (GetCurrentTransform().GetDeterminant() == 0) // readers show a hairline of it, and so of its pen
        return false;
    if (!pen->IsNone()) {
        SetCurrentColour("stroke", *pen->GetFill(), text);
        // An uneven transform goes into the content's matrix in FillAndOrStroke and widens the
        // line there, so the width stays unscaled. Otherwise the mean scale is worked into it
        // here.
        ApplyLineStyle(!text && IsStretched() ? 1 : GetMeanScale(GetCurrentTransform()));
        ApplyPaint(*pen, true);
    }
    if (WantFill(closed)) {
        // A shaded fill is painted by ExtendedFill, so no single colour is set for it. The brush
        // comes after the pen, and its blend mode is the one left in the shared effects.
        if (text || !IsSupportedExtendedFill(brush))
            SetCurrentColour("fill", *brush->GetFill(), text);
        ApplyPaint(*brush, false);
    }
    return !pen->IsNone() || WantFill(closed);
}

// ---- Paths

std::span<const CPoint> CPDFDevice::WithoutStrayDash(std::span<const CPoint> points) {
    // Reads the dashes that ApplyLineStyle has set, so the line must be applied before the path is
    // output.
    const std::vector<double>& dashes = GetContent().GetLine().dashes;
    if (dashes.empty() || points.size() < 2)
        return points;
    double length = 0;
    for (size_t i = 1; i < points.size(); ++i)
        length += T2DDblPoint(points[i]).Distance(points[i - 1]);
    const double stray = GetStrayDash(dashes, ConvertToPdf(length));
    const CPoint end = points.back(), before = points[points.size() - 2];
    const double last = ConvertToPdf(T2DDblPoint(end).Distance(before));
    // A stray dash as long as the last segment or longer cannot be cut off by moving the end point
    // along that segment, so the path stays whole.
    if (stray == 0 || stray >= last)
        return points;
    // The points may already be in mapped, and assigning a vector from its own range is undefined.
    if (points.data() != mapped.data())
        mapped.assign(points.begin(), points.end());
    // With a last segment of 10 and a stray dash of 0.5, the end moves back by 0.05 of the segment
    // and is rounded to whole units. The result lies in mapped and holds until another path is
    // output.
    mapped.back() = PointBetween(end, before, stray / last).Round();
    return mapped;
}

// Without kinds, a polygon
void CPDFDevice::OutputPath(std::span<const CPoint> points, std::span<const BYTE> kinds, bool closed,
                            const T2DLtGeneral& map, PathUse use) {
    // A path without area is left out of fills, as readers would still paint it as a hairline.
    if (!HasLength(points) || (use == PathUse::Fill && LiesInALine(points)))
        return;
    if (map != T2DLtGeneral()) {
        if (!map.ApplyTo(T2DDblPoint(1, 1)).IsFinite()) // rounding would hide it
            GetDocument().Fail(TovixPDF::ValueError, "A transform is not finite");
        mapped.assign(points.begin(), points.end());
        map.ApplyTo(mapped.data(), int(mapped.size()));
        points = mapped;
    }
    // The length is measured along straight segments, which would be wrong with control points. A
    // closed path has no loose end to shorten.
    if (!closed && use != PathUse::Fill && std::ranges::none_of(kinds, [](BYTE kind) {
            return (kind & T2DNodeKind::mask) == T2DNodeKind::control;
        }))
        points = WithoutStrayDash(points);
    TovixPDF::Content& content  = GetContent();
    const bool         repeated = closed && points.back() == points.front();
    if (repeated && kinds.empty() && IsRectangle(points))
        return content.Rectangle(ToPage(points[0]), ToPage(points[2]));

    content.MoveTo(ToPage(points[0]));
    for (size_t i = 1; i < points.size(); ++i) {
        // The last point is left out if it repeats the first, since ClosePath draws that side.
        // Points between go if they double the one before or lie on a straight way, but the start
        // of a curve is kept in the second case, as the curve would otherwise begin elsewhere.
        const bool last = i + 1 == points.size();
        if (T2DNodeKind::StartsCubic(kinds, i, points.size())) {
            content.CurveTo(ToPage(points[i]), ToPage(points[i + 1]), ToPage(points[i + 2]));
            i += 2;
        } else if (last ? !repeated
                        : points[i] != points[i - 1] &&
                              (T2DNodeKind::StartsCubic(kinds, i + 1, points.size()) ||
                               !LiesOnTheWay(points[i - 1], points[i], points[i + 1]))) {
            content.LineTo(ToPage(points[i]));
        }
    }
    if (closed)
        content.ClosePath();
}

void CPDFDevice::OutputPolygons(const CPoint* points, const int* counts, int polygons, bool closed,
                                const T2DLtGeneral& map, PathUse use) {
    // Each polygon starts where the one before ended, so counts of 4 and 3 read points 0 to 3 and
    // 4 to 6. Null arrays output nothing, and a negative count ends the loop.
    for (int i = 0; points && counts && i < polygons && counts[i] >= 0; points += counts[i++])
        OutputPath({points, size_t(counts[i])}, {}, closed, map, use);
}

void CPDFDevice::OutputCurves(const T2DPolyCurve& path, const T2DLtGeneral& map, PathUse use) {
    for (const T2DCurve& curve : path.curves)
        OutputPath(curve.points, curve.kinds, curve.IsClosed(), map, use);
}

// outputPath runs up to twice, once for a fill or shading of its own and once for the line,
// because painting or clipping uses a PDF path up. getBox is asked for shaded fills alone.
void CPDFDevice::FillAndOrStroke(bool                                                     closed,
                                 const std::function<void(const T2DLtGeneral&, PathUse)>& outputPath,
                                 const std::function<CRect()>&                            getBox) {
    TovixPDF::Content&  content = GetContent();
    const T2DLtGeneral& map     = GetCurrentTransform();
    const bool          evenOdd = GetPolyFillMode() == ALTERNATE,
               shaded           = WantFill(closed) && IsSupportedExtendedFill(brush);
    if (shaded) {
        // PDF can narrow a clip but not widen it, so the outline that clips the shading has to sit
        // between Save and Restore.
        content.Save();
        content.GetEffects().overprint = false;
        outputPath(map, PathUse::Fill);
        content.Clip(evenOdd);
        ExtendedFill(getBox());
        content.Restore();
    }
    // Painted in one step, a line knocks the fill out beneath it, which shows unless it is opaque and
    // unbroken; and some readers give it the opacity of the fill.
    const TovixPDF::Effects& effects = content.GetEffects();
    bool                     fill    = WantFill(closed) && !shaded;
    if (fill && (pen->IsNone() || effects.strokeOpacity != 255 || effects.fillOpacity != 255 ||
                 pen->GetBlendMode() != Fill::Normal || !pen->GetLineStyle()->IsSolid())) {
        outputPath(map, PathUse::Fill);
        content.Paint(std::exchange(fill, false), false, evenOdd);
    }
    if (!pen->IsNone() && IsStretched()) {
        content.Save();
        // Readers widen a line by the matrix in force, so an uneven transform has to be in it.
        // Coordinates are written in PDF units: the sum takes them back to the device's, applies
        // map and converts again, and the path itself goes out unmapped.
        content.Concat(GetLtToPdf().GetInverse() + map + GetLtToPdf());
        outputPath({}, PathUse::Any);
        content.Paint(fill, true, evenOdd);
        content.Restore();
    } else if (!pen->IsNone()) {
        outputPath(map, PathUse::Any);
        content.Paint(fill, true, evenOdd);
    }
}

bool CPDFDevice::PolyPolygon(const CPoint* points, const int* counts, int polygons, bool closed) {
    // Summed in 64 bits, so large counts cannot overflow. Nothing to draw still counts as success.
    const int64_t total = counts && polygons > 0 ? std::accumulate(counts, counts + polygons, int64_t(0)) : 0;
    if (total <= 0)
        return true;
    if (ApplyPathState(closed))
        FillAndOrStroke(
            closed,
            [&](const T2DLtGeneral& map, PathUse use) {
            OutputPolygons(points, counts, polygons, closed, map, use);
            },
            [&] { return T2DArrayPoint(points, int(total)).GetBBox(); });
    return true;
}

bool CPDFDevice::PolyCurve(const T2DPolyCurve& path) {
    if (!path.IsEmpty() && ApplyPathState(path.IsClosed()))
        FillAndOrStroke(
            path.IsClosed(), [&](const T2DLtGeneral& map, PathUse use) { OutputCurves(path, map, use); },
            [&] { return path.GetBBox(); });
    return true;
}

// ---- Clips

// A soft area clips what is drawn before that arrives.
void CPDFDevice::PushState(const T2DPolyPolygon* softArea, const ClipParameters* parameters,
                           const std::function<void()>& outputPath) {
    TovixPDF::Content& content = GetContent();
    // The entry goes in before the try, so PopClipArea finds one if the outline throws. It turns
    // true after the base class has taken the soft area, so that the pop asks the base class just
    // for areas that it holds.
    clips.push_back(false);
    content.Save();
    try {
        if (softArea) {
            CDevice::PushClipArea(softArea, parameters);
            clips.back() = true;
            return;
        }
        outputPath();
        content.Clip(parameters ? parameters->fillMode != WINDING : GetPolyFillMode() == ALTERNATE);
    } catch (...) {
        // Undoes the Save and the stack entry, so a failed push needs no pop by the caller.
        PopClipArea();
        throw;
    }
}

void CPDFDevice::PushClipArea(const CPoint* points, const int* counts, int polygons) {
    PushState(nullptr, nullptr, [&] { OutputPolygons(points, counts, polygons, true, {}, PathUse::Fill); });
}

void CPDFDevice::PushClipArea(const T2DPolyPolygon* given, const ClipParameters* parameters) {
    const T2DPolyPolygon  nothing;
    const T2DPolyPolygon& area = given ? *given : nothing;
    PushState(IsSoftClip(parameters) ? &area : nullptr, parameters, [&] {
        OutputPolygons(area.points.data(), area.counts.data(), int(area.counts.size()), true, {},
                       PathUse::Fill);
    });
}

void CPDFDevice::PushClipCurveArea(const T2DPolyCurve& path, const ClipParameters* parameters) {
    // The base class takes soft areas as polygons, so curves are flattened for those; a hard clip
    // keeps its curves.
    T2DPolyPolygon flat;
    if (IsSoftClip(parameters))
        path.ExpandAdaptive(&flat, clipFlatness);
    PushState(IsSoftClip(parameters) ? &flat : nullptr, parameters,
              [&] { OutputCurves(path, {}, PathUse::Fill); });
}

void CPDFDevice::PushClip(const CClip* clip) {
    const CRect& rect = (clip ? clip : CClip::GetNull())->GetClipRegion();
    PushState(nullptr, nullptr, [&] {
        // Tests for inequality, so a rectangle with swapped sides still gives an outline, while
        // one without width or height adds none.
        if (rect.left != rect.right && rect.top != rect.bottom)
            GetContent().Rectangle(ToPage(rect.TopLeft()), ToPage(rect.BottomRight()));
    });
}

// It also runs while an error unwinds, and after the host has ended the page.
void CPDFDevice::PopClipArea() {
    if (clips.empty())
        return;
    if (clips.back())
        CDevice::PopClipArea();
    clips.pop_back();
    // The entry leaves the stack even outside a page, where there is no content to restore.
    if (document->IsInPage())
        GetContent().Restore();
}

void CPDFDevice::SetClipArea(T2DPolyPolygon*) { TC_VERIFY(!"a PDF device takes clips only by pushing"); }

} // namespace TovixGDI
