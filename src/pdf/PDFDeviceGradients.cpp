// The PDF device: gradients, as shadings where PDF has them, and else as bands

#include "src/attributes/Brush.h"
#include "src/colour/CMYKColour.h"
#include "src/fills/gradients/FillLinear.h"
#include "src/pdf/PDFDevice.h"
#include "src/print/DrawModeSep.h"
#include "src/rendertree/output/OutputColours.h"

#include <algorithm>

namespace TovixGDI {
namespace {

constexpr size_t mostSpots = 4; // beside the four process inks, as many as PDF 1.3 can mix

// Does one shading in the direction of its axis paint it?
bool IsPlainAxis(const CFill& fill) {
    const auto* const linear = dynamic_cast<const CFillLinear*>(&fill);
    return linear && !linear->GetRepeat() && linear->GetColourIntPairs().size() == 2 &&
           linear->GetColourIntPairs()[0].IsStraight();
}

bool HasBands(const CFill& fill) {
    const Fill::FillType kind = fill.GetFillType();
    return kind == Fill::Linear || kind == Fill::Radial || kind == Fill::Ellipse || kind == Fill::Square ||
           kind == Fill::Conical;
}

} // namespace

// The stops in the inks that a press has for them
struct CPDFDevice::Separated {
    std::vector<pdf::Ref>     spots;
    std::vector<pdf::Mixture> stops;
};

bool CPDFDevice::IsSupportedExtendedFill(const CFill& fill) const {
    const auto* const gradient = dynamic_cast<const CFillGradient*>(&fill);
    return gradient && !gradient->GetColourIntPairs().empty() && !gradient->HasAlphaChannel() &&
           (KeepsSpots(fill) ||
            (GetViewerVersion() >= 5 && IsPlainAxis(fill) && !gradient->HasAdjustments()));
}

// A gradient whose spot colours would leave their plates if anybody else made its bands
bool CPDFDevice::KeepsSpots(const CFill& fill) const {
    const auto* const gradient = dynamic_cast<const CFillGradient*>(&fill);
    const size_t      spots    = gradient && HasBands(fill) ? GetSpots(*gradient).size() : 0;
    return spots > 0 && spots <= mostSpots;
}

bool CPDFDevice::StaysOnItsPlate(const CColour& colour) const {
    return IsRetainSpotColours() && colour.IsSpotColour() && !colour.IsRegistration();
}

// Those that the gradient is painted with, one for each plate
ColourList CPDFDevice::GetSpots(const CFillGradient& fill) const {
    ColourList spots;
    const auto add = [&](const CColour& colour) {
        if (!StaysOnItsPlate(colour))
            return;
        auto linked = colour.GetLinkedSpot();
        auto spot   = linked ? std::move(linked) : colour.Clone();
        if (std::ranges::none_of(spots,
                                 [&](const auto& known) { return known->GetName() == spot->GetName(); }))
            spots.push_back(std::move(spot));
    };
    if (fill.GetReColour())
        add(*fill.GetReColour());
    else
        for (const CColourIntPair& stop : fill.GetColourIntPairs())
            add(stop.GetColourOrBlack());
    return spots;
}

// By the draw modes that make plates. The first colour chooses the model that the page shows. What the device
// changes about colours leaves those with a plate as they are.
auto CPDFDevice::Separate(const CFillGradient& fill) -> Separated {
    Separated        separated;
    CDrawModeSepCMYK process;
    const ColourList spots = GetSpots(fill);
    for (const auto& spot : spots) {
        process.AddExcludedColour(spot.get());
        separated.spots.push_back(MakeSpotColour(spot.get()));
    }
    const bool cmyk     = IsShownInInks(fill.GetColourIntPairs().front().GetColourOrBlack());
    const auto getStops = [&](bool changed, bool inInks, const CDrawMode* mode) {
        FillDrawing drawing{.colourTransform = GetColourTransform(inInks), .drawMode = mode};
        if (changed) {
            drawing.recolour         = GetReColour();
            drawing.colourAttributes = GetColourAttributes();
            drawing.shade            = GetShade() != 0 ? std::optional(GetShade()) : std::nullopt;
        }
        return fill.GetProcessedStops(drawing);
    };
    const ColourIntPairs shown[] = {getStops(false, cmyk, GetDrawMode()),
                                    getStops(true, cmyk, GetDrawMode())},
                         inks[]  = {getStops(false, true, process.GetBlendingMode()),
                                    getStops(true, true, process.GetBlendingMode())};
    for (int i = 0; i < int(shown[0].size()); ++i) {
        pdf::Mixture& stop   = separated.stops.emplace_back();
        bool          onSpot = false;
        for (const auto& spot : spots) {
            const CDrawModeSepSpot plate(*spot);
            stop.levels.push_back(BlackOf(getStops(false, true, &plate).GetKYMC(i)) / 255.0);
            onSpot |= stop.levels.back() > 0;
        }
        const DWORD kymc = inks[!onSpot].GetKYMC(i);
        for (const BYTE ink : {CyanOf(kymc), MagentaOf(kymc), YellowOf(kymc), BlackOf(kymc)})
            stop.levels.push_back(ink / 255.0);
        const ColourIntPairs& look = shown[!onSpot];
        stop.shown                 = ToProcessColour(cmyk ? look.GetKYMC(i) : look.GetRGB(i), cmyk);
    }
    return separated;
}

// Fills the clip, of which the box in logical units is all that shows.
void CPDFDevice::ExtendedFill(const CRect& box) {
    const auto&     fill = static_cast<const CFillGradient&>(*brush->GetFill());
    const Separated inks = Separate(fill);
    const auto      mix  = [&](int from, int to) {
        return GetDocument().MixInks(inks.spots, inks.stops[from], inks.stops[to]);
    };
    if (!IsPlainAxis(fill))
        return FillWithBands(fill, box, mix);

    const auto&           linear = static_cast<const CFillLinear&>(fill);
    const ColourIntPairs& stops  = fill.GetColourIntPairs();
    const auto [from, to]        = mix(0, 1);
    const T2DLtGeneral toPage    = GetCurrentTransform() + GetLtToPdf();
    const T2DDblPoint  start = toPage.ApplyTo(linear.GetStart()), end = toPage.ApplyTo(linear.GetEnd());
    constexpr double   shortest = 0.01; // points; an axis without length paints nothing
    const double       length   = start.Distance(end);
    if (length < shortest)
        return GetContent().Shade(start, {start.x + shortest, start.y}, from, to);
    const double near = double(stops[0].GetValue()) / GradientEnd,
                 far  = double(stops[1].GetValue()) / GradientEnd;
    GetContent().Shade(PointBetween(start, end, near),
                       PointBetween(start, end, std::max(far, near + shortest / length)), from, to);
}

// The bands come from a gradient whose ink tells the place along it.
void CPDFDevice::FillWithBands(const CFillGradient& fill, const CRect& box, const Ends& mix) {
    const auto places = boost::static_pointer_cast<CFillGradient>(fill.Clone());
    places->SetShade(0);
    places->Clear();
    places->Add(CCMYKColour(MakeKymc(0, 0, 0, 0)), 0);
    places->Add(CCMYKColour(MakeKymc(0, 0, 0, 255)), GradientEnd);

    const T2DLtGeneral& map = GetCurrentTransform();
    T2DOutline          bands;
    BandColours         inks;
    MakeBands(*places, &bands, inks, {nullptr, box, CountBands(fill, map.ApplyTo(box, false)), true}, {},
              map);

    pdf::Content&       content = GetContent();
    const pdf::Effects& effects = content.GetEffects();
    const bool          grouped = effects.fillOpacity != 255 || effects.blendMode != "Normal"; // they overlap
    if (grouped)
        content.BeginGroup();
    ColourIntPairs::Place               last{-1};
    std::pair<pdf::Colour, pdf::Colour> ends;
    const auto                          paint = [&](double place, const T2DPolyPolygon& band) {
        const ColourIntPairs::Place at = fill.GetColourIntPairs().FindPlace(place);
        if (std::exchange(last, at).from != at.from || last.to != at.to)
            ends = mix(at.from, at.to);
        pdf::Colour colour = ends.first;
        for (size_t i = 0; i < colour.levels.size(); ++i)
            colour.levels[i] += at.share * (ends.second.levels[i] - colour.levels[i]);
        content.SetFill(colour);
        OutputPolygons(band.points.data(), band.counts.data(), int(band.counts.size()), true, map);
        content.Paint(true, false, true);
    };
    if (inks.empty()) // repeated so finely that only its middle is seen
        paint(0.5, T2DPolyPolygon(box));
    for (size_t i = inks.size(); i-- > 0;)
        paint(BlackOf(inks[i]->GetKYMC()) / 255.0, bands.items[i].polygons);
    if (grouped) {
        const T2DDblRect shown = (map + GetLtToPdf()).ApplyToDRect(T2DDblRect(box));
        content.EndGroup({shown.left, shown.top, shown.right, shown.bottom});
    }
}

} // namespace TovixGDI
