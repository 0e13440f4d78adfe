// The PDF device: gradients as shadings, and fills that hold spot colours, each on its own plate

#include "platform/base/Resources.h"
#include "platform/base/TextIds.h"
#include "platform/raster/Plane.h"
#include "src/attributes/Brush.h"
#include "src/bitmaps/CMYKBitmap.h"
#include "src/bitmaps/LtBitmap.h"
#include "src/colour/CMYKColour.h"
#include "src/fills/NeutralFill.h"
#include "src/fills/gradients/FillEllipse.h"
#include "src/fills/gradients/FillLinear.h"
#include "src/fills/gradients/InkStops.h"
#include "src/pdf/PDFDevice.h"
#include "src/rendertree/output/OutputColours.h"

#include <algorithm>
#include <array>

namespace TovixGDI {
namespace {

constexpr size_t mostSpots = 4; // in the bands of a gradient

bool IsPaper(const CColour& colour) { return (colour.GetRGB() & 0xFFFFFF) == 0xFFFFFF; }

// Given that there is one spot colour in it: is there nothing else but paper?
bool IsOfOneInk(const CFill& fill, const CColour* recolour) {
    const auto* const gradient = dynamic_cast<const CFillGradient*>(&fill);
    return recolour || fill.GetReColour() ||
           (gradient && std::ranges::all_of(gradient->GetColourIntPairs(), [](const CColourIntPair& stop) {
                const CColour& colour = stop.GetColourOrBlack();
                return colour.IsSpotColour() || IsPaper(colour);
            }));
}

// Leads from the circle around the origin whose radius is 1
T2DLtGeneral FromCircle(const CFillEllipse& fill) {
    const T2DDblPoint centre = fill.GetCentre(), first = fill.GetRadius1(), second = fill.GetRadius2();
    return {first.x - centre.x, second.x - centre.x, centre.x,
            first.y - centre.y, second.y - centre.y, centre.y};
}

// Does one shading paint it, along its axis or from its centre?
bool IsPlainShading(const CFill& fill) {
    const auto* const gradient = dynamic_cast<const CFillGradient*>(&fill);
    if (!gradient || gradient->GetColourIntPairs().size() < 2 ||
        !std::all_of(gradient->GetColourIntPairs().begin(), gradient->GetColourIntPairs().end() - 1,
                     [](const CColourIntPair& stop) { return stop.IsStraight(); }))
        return false;
    if (const auto* const round = dynamic_cast<const CFillEllipse*>(&fill)) // bands end at the rim
        return gradient->GetColourIntPairs().size() == 2 &&
               gradient->GetColourIntPairs()[1].GetValue() == GradientEnd &&
               std::abs(FromCircle(*round).GetDeterminant()) >= 1;
    const auto* const linear = dynamic_cast<const CFillLinear*>(&fill);
    return linear && !linear->GetRepeat();
}

bool HasBands(const CFill& fill) {
    const Fill::FillType kind = fill.GetFillType();
    return kind == Fill::Linear || kind == Fill::Radial || kind == Fill::Ellipse || kind == Fill::Square ||
           kind == Fill::Conical;
}

} // namespace

// The stops in the inks that a press has for them
struct CPDFDevice::Separated {
    std::vector<TovixPDF::Ref>     spots;
    std::vector<TovixPDF::Mixture> stops;
};

bool CPDFDevice::IsSupportedExtendedFill(const CFill& fill) const {
    return KeepsSpots(fill) || (GetViewerVersion() >= 5 && IsPlainShading(fill) && !fill.HasAlphaChannel() &&
                                !static_cast<const CFillGradient&>(fill).HasAdjustments());
}

// A fill whose spot colours would leave their plates if anybody else made its bands. What has none here
// becomes a picture, which must be of one ink where the page is none of inks.
bool CPDFDevice::KeepsSpots(const CFill& fill) const {
    if (fill.GetType() < Fill::Gradient || !IsRetainSpotColours() ||
        fill.HasAlphaChannel(
            {.recolour = GetReColour(), .transparencyAttributes = GetTransparencyAttributes()}))
        return false;
    const size_t spots = GetSpots(fill).size();
    return FitsBands(fill) || (spots == 1 && IsOfOneInk(fill, GetReColour())) ||
           (spots > 0 && spots <= GetMostPlates() && IsCMYK());
}

bool CPDFDevice::FitsBands(const CFill& fill) const {
    const size_t spots = HasBands(fill) ? GetSpots(fill).size() : 0;
    return spots > 0 && spots <= mostSpots;
}

bool CPDFDevice::StaysOnItsPlate(const CColour& colour) const {
    return IsRetainSpotColours() && colour.IsSpotColour() && !colour.IsRegistration();
}

// Those that the fill is painted with, one for each plate. The registration colour has no plate of its own to
// share, so it must be alone.
ColourList CPDFDevice::GetSpots(const CFill& fill) const {
    const auto* const           gradient = dynamic_cast<const CFillGradient*>(&fill);
    std::vector<const CColour*> painted;
    if (const CColour* const recolour = GetReColour() ? GetReColour() : fill.GetReColour())
        painted.push_back(recolour);
    else if (gradient && fill.GetFillType() != Fill::Bitmap) // which has stops for recolouring
        for (const CColourIntPair& stop : gradient->GetColourIntPairs())
            painted.push_back(&stop.GetColourOrBlack());

    const bool registered = IsRetainSpotColours() && std::ranges::any_of(painted, &CColour::IsRegistration) &&
                            std::ranges::all_of(painted, [](const CColour* colour) {
                                return colour->IsRegistration() || IsPaper(*colour);
                            });
    ColourList spots;
    for (const CColour* const colour : painted) {
        if (!StaysOnItsPlate(*colour) && !(registered && colour->IsRegistration()))
            continue;
        auto spot = colour->NewAsUnlinked();
        spot->SetTint(0);
        if (std::ranges::none_of(spots, [&](const auto& known) { return PrintsAs(*spot, *known); }))
            spots.push_back(std::move(spot));
    }
    return spots;
}

// With the greys that its blend mode needs, and all stops
Kernel::CPtr<const CFillGradient> CPDFDevice::MakeFillForInks(const CFillGradient& fill) const {
    const bool inks =
        IsShownInInks(fill.GetColourIntPairs().front().GetColourOrBlack()) || IsPlate(GetDrawMode());
    const auto neutral =
        inks ? MakeNeutralInInks(fill, fill.GetBlendMode(), BurntPaper::TurnsBlack) : nullptr;
    const auto copy =
        boost::static_pointer_cast<CFillGradient>(neutral ? neutral : fill.CloneWithAdjustments());
    ColourIntPairs stops = GetSeenStops(copy->GetColourIntPairs());
    if (inks) {
        stops.SetColourTransform(GetColourTransform(true));
        stops.SetReColour(GetReColour() ? GetReColour() : fill.GetReColour());
        stops = MakeInkStops(stops, LastStop::AtTheEnd).Clone();
    }
    copy->SetColourIntPairs(stops);
    return copy;
}

// In the passes of a picture. The first colour chooses the model that the page shows.
auto CPDFDevice::Separate(const CFillGradient& fill) -> Separated {
    Separated  separated;
    const bool cmyk     = IsShownInInks(fill.GetColourIntPairs().front().GetColourOrBlack());
    const auto getStops = [&](bool adjusted, bool inInks, const CDrawMode* mode) {
        return fill.GetProcessedStops({.colourTransform  = GetColourTransform(inInks),
                                       .recolour         = GetReColour(),
                                       .drawMode         = mode,
                                       .colourAttributes = adjusted ? GetColourAttributes() : nullptr});
    };
    const PlatePasses passes(GetPlateDevice(), true, GetDrawMode());
    passes.Draw([&](const CDrawMode* mode, const PlatePasses::Spot& spot) {
        if (spot && spot->IsRegistration()) // which no mixture can name
            return true;
        const ColourIntPairs inks = getStops(true, true, mode);
        separated.stops.resize(inks.size());
        for (int i = 0; i < int(inks.size()); ++i) {
            const DWORD          kymc   = inks.GetKYMC(i);
            std::vector<double>& levels = separated.stops[i].levels;
            if (spot)
                levels.insert(levels.end() - 4, CyanOf(kymc) / 255.0);
            else
                levels = {CyanOf(kymc) / 255.0, MagentaOf(kymc) / 255.0, YellowOf(kymc) / 255.0,
                          BlackOf(kymc) / 255.0};
        }
        if (spot)
            separated.spots.push_back(MakeSpotColour(spot.get()));
        return true;
    });
    if (const ColourList spots = GetSpots(fill); spots.size() == 1 && spots[0]->IsRegistration()) {
        separated.spots = {MakeSpotColour(spots[0].get())};
        for (TovixPDF::Mixture& stop : separated.stops)
            stop.levels = {stop.levels.back(), 0, 0, 0, 0};
    }

    if (const CDrawMode* const plate = GetDrawMode(); plate && plate->CanSeparate()) {
        const ColourIntPairs inks = getStops(true, true, plate->GetBlendingMode());
        for (int i = 0; i < int(separated.stops.size()); ++i)
            separated.stops[i].shown = ToProcessColour(GreyOfInk(plate->GetInk(inks.GetKYMC(i))), false);
        return separated;
    }

    // What is changed about other colours leaves the spot colours as they are.
    const ColourIntPairs shown[] = {getStops(false, cmyk, GetDrawMode()),
                                    getStops(true, cmyk, GetDrawMode())};
    for (int i = 0; i < int(separated.stops.size()); ++i) {
        TovixPDF::Mixture& stop = separated.stops[i];
        const bool         onSpot =
            std::any_of(stop.levels.begin(), stop.levels.end() - 4, [](double level) { return level > 0; });
        stop.shown = ToProcessColour(cmyk ? shown[!onSpot].GetKYMC(i) : shown[!onSpot].GetRGB(i), cmyk);
    }
    return separated;
}

// Fills the clip, of which the box in logical units is all that shows.
void CPDFDevice::ExtendedFill(const CRect& box) {
    const CFill& fill = *brush->GetFill();
    if (fill.IsBlank() || (IsPlainShading(fill) && Shade(static_cast<const CFillGradient&>(fill))))
        return;

    TovixPDF::Content&       content = GetContent();
    const TovixPDF::Effects& effects = content.GetEffects();
    const bool grouped = effects.fillOpacity != 255 || effects.blendMode != "Normal"; // bands overlap
    if (grouped)
        content.BeginGroup();
    if (FitsBands(fill))
        FillWithBands(static_cast<const CFillGradient&>(fill), box);
    else
        FillWithPicture(fill, box);
    if (grouped) {
        const T2DDblRect shown = (GetCurrentTransform() + GetLtToPdf()).ApplyToDRect(T2DDblRect(box));
        content.EndGroup({shown.left, shown.top, shown.right, shown.bottom});
    }
}

// As on bitmaps: from the first stop's place to the end of the axis. False: it needs bands.
bool CPDFDevice::Shade(const CFillGradient& given) {
    const auto                          fill    = MakeFillForInks(given);
    const Separated                     inks    = Separate(*fill);
    const std::vector<TovixPDF::Colour> colours = GetDocument().MixInks(inks.spots, inks.stops);
    if (colours.empty())
        return false;
    const ColourIntPairs&                stops = fill->GetColourIntPairs();
    std::vector<TovixPDF::Content::Stop> ramps;
    const auto                           add = [&](double place, const TovixPDF::Colour& colour) {
        if (ramps.empty() || place > ramps.back().place) // of two at one place the first counts
            ramps.push_back({place, colour});
    };
    add(0, colours[0]);
    for (size_t i = 0; i + 1 < colours.size(); ++i)
        add(std::min(stops[i].GetValue(), GradientEnd - 1) / double(GradientEnd), colours[i]);
    add(1, colours.back()); // also where the first stands at the end

    const T2DLtGeneral toPage = GetCurrentTransform() + GetLtToPdf();
    if (const auto* const round = dynamic_cast<const CFillEllipse*>(fill.get())) {
        GetContent().Concat(FromCircle(*round) + toPage);
        GetContent().ShadeRound(0, 1, ramps);
        return true;
    }
    const auto&       linear   = static_cast<const CFillLinear&>(*fill);
    const T2DDblPoint start    = toPage.ApplyTo(linear.GetStart());
    T2DDblPoint       end      = toPage.ApplyTo(linear.GetEnd());
    constexpr double  shortest = 0.01; // points; an axis without length paints nothing
    if (start.Distance(end) < shortest)
        end = {start.x + shortest, start.y};
    GetContent().Shade(start, end, ramps);
    return true;
}

void CPDFDevice::FillWithPicture(const CFill& fill, CRect box) {
    constexpr double    mostPixels = 1e8;
    const T2DLtGeneral& map        = GetCurrentTransform();
    if (map.HasInverse())
        box = Intersection(box, map.GetInverse().ApplyToMaxRect(page));
    const double across = std::abs(box.Width() * map.GetScale().GetX()),
                 down   = std::abs(box.Height() * map.GetScale().GetY()),
                 finest = GetSettingsInForce().GetRasterDpi() / 72000.0;
    if (across < 1 || down < 1)
        return;
    const double        pixels = std::min(finest, std::sqrt(mostPixels / across / down)); // to a unit
    const CSize         size(std::max(int(across * pixels), 1), std::max(int(down * pixels), 1));
    const PlatedPicture picture = PlatePasses(this, true, GetDrawMode()).Make([&](const CDrawMode* mode) {
        const bool inInks = !mode || !mode->IsSpot(); // a spot colour's plate takes the light of pictures

        Kernel::CPtr<CBitmap> drawn;
        if (inInks)
            drawn = Kernel::MakePtr<CCMYKBitmap>(size.cx, size.cy, 32);
        else
            drawn = Kernel::MakePtr<CLtBitmap>(size, 24);
        if (!fill.Draw_LPF(drawn.get(), {.transform        = T2DLtGeneral(drawn->GetClipRect(), box),
                                         .colourTransform  = inInks ? GetColourTransform(true) : nullptr,
                                         .recolour         = GetReColour(),
                                         .drawMode         = mode,
                                         .colourAttributes = GetColourAttributes()}))
            drawn = nullptr;
        return drawn;
    });
    if (!picture.bitmap || !DrawPicture(picture, box, map))
        OutputWarning(LoadLocalisedString(TextId::PictureFailed));
}

// The bands come from a gradient whose ink tells the place along it.
void CPDFDevice::FillWithBands(const CFillGradient& given, const CRect& box) {
    const auto           held   = MakeFillForInks(given);
    const CFillGradient& fill   = *held;
    const auto           places = boost::static_pointer_cast<CFillGradient>(fill.Clone());
    places->SetShade(0);
    places->Clear();
    places->Add(CCMYKColour(MakeKymc(0, 0, 0, 0)), 0);
    places->Add(CCMYKColour(MakeKymc(0, 0, 0, 255)), GradientEnd);

    const T2DLtGeneral& map = GetCurrentTransform();
    T2DOutline          bands;
    BandColours         colours;
    const T2DLtGeneral  toPlace = MakeBands(
         *places, &bands, colours, {nullptr, box, CountBands(fill, map.ApplyTo(box, false)), true}, {}, map);
    if (colours.empty()) // repeated too finely
        return FillWithPicture(fill, box);

    const Separated               inks = Separate(fill);
    ColourIntPairs::Place         last{-1};
    std::vector<TovixPDF::Colour> ends;
    const auto                    paint = [&](double place, const T2DPolyPolygon& band) {
        const ColourIntPairs::Place at = fill.GetColourIntPairs().FindPlace(place);
        if (at.from != last.from || at.to != last.to)
            ends = GetDocument().MixInks(inks.spots, std::array{inks.stops[at.from], inks.stops[at.to]});
        last                    = at;
        TovixPDF::Colour colour = ends[0];
        for (size_t i = 0; i < colour.levels.size(); ++i)
            colour.levels[i] += at.share * (ends[1].levels[i] - colour.levels[i]);
        GetContent().SetFill(colour);
        OutputPolygons(band.points.data(), band.counts.data(), int(band.counts.size()), true, toPlace + map,
                                          PathUse::Fill);
        GetContent().Paint(true, false, true);
    };
    for (size_t i = colours.size(); i-- > 0;)
        paint(BlackOf(colours[i]->GetKYMC()) / 255.0, bands.items[i].polygons);
}

} // namespace TovixGDI
