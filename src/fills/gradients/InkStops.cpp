/*
 * Prepares colours of light for being mixed in inks. MakeInkStops walks the list of stops, decides
 * for each grey whether it prints in black alone or in all inks, and lets a Way test each stretch
 * between two colours of light. The Way converts up to 33 places to inks, looks at them through
 * the proof, and halves the stretch until straight mixing of inks shows nearly the same colours.
 * MixInLight serves areas instead: it has the source made in light and wraps it in a conversion to
 * inks.
 */
#include "src/fills/gradients/InkStops.h"

#include "platform/icm/Tones.h"
#include "src/colour/ColourChain.h"
#include "src/colour/ColourProcessing.h"
#include "src/colour/ColourSpaceTransform.h"
#include "src/colour/DrawMode.h"
#include "src/colour/InkGrey.h"
#include "src/fills/gradients/GradientColPos.h"
#include "src/fills/pictures/PictureInks.h"

#include <algorithm>

namespace TovixGDI {
namespace {

constexpr int parts = 32; // at most, of the way from one stop to the next

// Its inks are still to be found.
bool IsOfLight(const CColour& colour) {
    // Inks that are given, by a colour of their own or by an InkGrey's rule, must not be worked
    // out again from light.
    return !colour.IsCMYKPreferred() && !colour.IsSpotColour() && !colour.IsRegistration() &&
           !dynamic_cast<const InkGrey*>(&colour);
}

// Rounds each byte to the nearest: from 10 to 20 at share 0.25 gives 13. The share must lie
// between 0 and 1, or the result may leave the byte.
DWORD Mix(DWORD from, DWORD to, double share) {
    DWORD mixed = 0;
    for (int shift = 0; shift < 32; shift += 8) {
        const int a = BYTE(from >> shift), b = BYTE(to >> shift);
        mixed |= DWORD(BYTE(a + (b - a) * share + 0.5)) << shift;
    }
    return mixed;
}

bool DifferVisibly(DWORD a, DWORD b) {
    // For each channel alone: a difference of 3 passes, 4 does not. The top byte is not compared.
    constexpr int visible = 3;
    return std::abs(RedOf(a) - RedOf(b)) > visible || std::abs(GreenOf(a) - GreenOf(b)) > visible ||
           std::abs(BlueOf(a) - BlueOf(b)) > visible;
}

// The colours of light from one stop to the next, at even places
class Way {
public:
    Way(const ColourChain& toInks, const HTRANSFORM& proof, const CColourIntPair& from, int start,
        const CColourIntPair& to, int end)
        : proof(proof), count(std::min(parts, end - start)) {
        // The top byte is cut off so that comparing two colours later means their red, green and
        // blue alone; alpha travels separately.
        const DWORD first = from.GetColourOrBlack().GetRGB() & 0xFFFFFF,
                    last  = to.GetColourOrBlack().GetRGB() & 0xFFFFFF;
        const auto curve  = from.GetColourGradient(0);
        greys             = IsGrey(first) && IsGrey(last);
        // The count is never more than the distance, so no two places coincide: a stretch of 5 has
        // steps of 1, one of 1000 has 32 steps of 31 or 32. The ends take shares 0 and 1 without
        // asking the curve, which makes them exactly the stops' colours.
        for (int i = 0; i <= count; ++i) {
            const int    place = start + int(int64_t(end - start) * i / count);
            const double share = i == 0       ? 0
                                 : i == count ? 1
                                              : curve->GetRangePos(double(place) / GradientEnd, end);
            places[i]          = place;
            shares[i]          = share;
            colours[i]         = Mix(first, last, share);
            alphas[i]          = BYTE(Mix(from.GetAlpha(), to.GetAlpha(), share));
        }
        // Both ends being grey, every mix between them is grey too, as its three channels are
        // mixed from the same numbers. Red can therefore stand for the level.
        if (greys) {
            const auto& black = *TovixICM::GetBlackInkOfGreys(toInks.GetHTransform());
            std::transform(colours, colours + count + 1, inks, [&](DWORD rgb) { return black[RedOf(rgb)]; });
        } else {
            toInks.Convert(colours, inks, count + 1);
        }
        Show(inks, shown, count + 1);
    }

    // Those that must stand between the two
    ColourIntPairs GetStopsBetween() const {
        ColourIntPairs found;
        // First the original stretch is tried along its own curve. If that is good enough, no
        // stops are added and the first stop keeps its curve.
        if (count > 1 && colours[0] != colours[count] && !Fits(0, count, [&](int i) { return shares[i]; }))
            Split(0, count, found);
        return found;
    }

private:
    void Show(const DWORD* kymc, DWORD* rgb, int number) const {
        CColourSpaceTransform::TransformColours(proof, kymc, rgb, number, COLOR_CMYK, COLOR_RGB);
    }

    // Do the inks that are mixed between two places show the colours there?
    template <class ShareAt>
    bool Fits(int first, int last, ShareAt shareAt) const {
        DWORD mixed[parts], seen[parts];
        for (int i = first + 1; i < last; ++i)
            mixed[i - first - 1] = Mix(inks[first], inks[last], shareAt(i));
        const int between = last - first - 1;
        Show(mixed, seen, between);
        return std::equal(seen, seen + between, shown + first + 1,
                          [](DWORD a, DWORD b) { return !DifferVisibly(a, b); });
    }

    // Called only for a stretch that does not fit and has a place inside. The left half is
    // finished before the middle is added and the right half comes last, so the stops arrive in
    // rising order: 8 before 16 before 24. Halves are tested with even shares, because the new
    // stops are joined by straight lines. A half of one step ends the recursion.
    void Split(int first, int last, ColourIntPairs& found) const {
        const int middle = (first + last) / 2;
        for (const auto& [from, to] : {std::pair(first, middle), std::pair(middle, last)}) {
            if (to - from > 1 && !Fits(from, to, [=](int i) { return double(i - from) / (to - from); }))
                Split(from, to, found);
            if (to == middle)
                found.push_back(MakeStop(middle));
        }
    }

    CColourIntPair MakeStop(int i) const {
        // A way between two colours can cross grey: red to cyan is 128, 128, 128 halfway. Black
        // ink alone there would stand out among neighbours made of all inks.
        if (IsGrey(colours[i]) && !greys)
            return {InkGrey(RedOf(colours[i]), GreyRule::Mixed, alphas[i]), places[i]};
        return {CRGBColour(colours[i], {}, 0, alphas[i]), places[i]};
    }

    // Only a reference, so the transform must outlive the Way.
    const HTRANSFORM& proof;
    const int         count;
    bool              greys;
    int               places[parts + 1];
    double            shares[parts + 1];
    BYTE              alphas[parts + 1];
    DWORD             colours[parts + 1], inks[parts + 1], shown[parts + 1];
};

} // namespace

ColourIntPairs GetSeenStops(ColourIntPairs stops) {
    // The first and last stop are kept wherever they stand. With fewer than three there is nothing
    // between them, and for an empty list the range would be invalid.
    if (stops.size() > 2)
        stops.erase(std::remove_if(stops.begin() + 1, stops.end() - 1,
                                   [](const CColourIntPair& stop) { return stop.GetValue() >= GradientEnd; }),
                    stops.end() - 1);
    return stops;
}

ColourIntPairs MakeInkStops(const ColourIntPairs& all, LastStop last) {
    const ColourIntPairs given = last == LastStop::AtTheEnd ? GetSeenStops(all) : all;

    const ColourChain toInks(given.ColourTransform(), COLOR_RGB, COLOR_CMYK);
    const bool        ofSpot = given.DrawMode() && given.DrawMode()->IsSpot();
    const HTRANSFORM  proof  = toInks.IsManaged() && !given.ReColour() && !ofSpot
                                   ? TovixICM::MakeProof(toInks.GetHTransform())
                                   : nullptr;
    if (!proof || given.size() < 2)
        return given;

    // Between greys there is black ink alone. Beside another colour a grey has all inks, or a gradient into
    // black would end in a light rim.
    const auto isOfLight = [&](size_t i) {
        // The bound also covers the stop before the first, whose index wraps round to the largest
        // size_t, and the one after the last.
        return i < given.size() && IsOfLight(given[i].GetColourOrBlack());
    };
    const auto isGrey    = [&](size_t i) { return isOfLight(i) && given[i].GetColourOrBlack().IsGray(); };
    const auto fadesInto = [&](size_t i, size_t other) {
        // The other must be tested for light first: beyond the list isGrey is false too, and would
        // pass for a colour.
        return isGrey(i) && isOfLight(other) && !isGrey(other);
    };
    const auto mixed = [](const CColourIntPair& stop) {
        CColourIntPair copy(stop);
        copy.SetColour(InkGrey(RedOf(stop.GetColourOrBlack().GetRGB()), GreyRule::Mixed, stop.GetAlpha()));
        return copy;
    };

    // Copied and then emptied rather than made new, since a list carries more than stops, such as
    // its colour transform and draw mode.
    ColourIntPairs stops = given;
    stops.clear();
    for (size_t i = 0; i < given.size(); ++i) {
        const bool fadesBefore = fadesInto(i, i - 1), fadesAfter = fadesInto(i, i + 1);
        // A later grey that fades only into what follows is first added as given, to match the
        // stretch before it; its second form comes below.
        stops.push_back(fadesBefore || (i == 0 && fadesAfter) ? mixed(given[i]) : given[i]);
        if (i + 1 == given.size())
            break;
        const bool atEnd = last == LastStop::AtTheEnd && i + 2 == given.size();
        const int  start = given[i].GetValue(), end = atEnd ? GradientEnd : given[i + 1].GetValue();
        // With no whole place between the stops there is room neither for a second form nor for
        // further stops.
        if (end - start < 2)
            continue;
        // For black, grey, red the grey at 400 stays as given and a mixed twin follows at 401; for
        // red, grey, black it is the other way round.
        if (i > 0 && fadesAfter != fadesBefore && isGrey(i)) { // it changes its inks in its place
            stops.push_back(fadesAfter ? mixed(given[i]) : given[i]);
            stops.back().SetValue(start + 1);
        }
        if (!isOfLight(i) || !isOfLight(i + 1))
            continue;
        const ColourIntPairs between =
            Way(toInks, proof, given[i], start, given[i + 1], end).GetStopsBetween();
        // The bend now lies in the places of the new stops, so the curve would be applied twice.
        // This must precede the insertion, while the last stop is still the one that starts the
        // stretch.
        if (!between.empty())
            stops.back().SetLinear();
        stops.insert(stops.end(), between.begin(), between.end());
    }
    return stops;
}

std::unique_ptr<SpanSource> MixInLight(const std::vector<const CColour*>& colours,
                                       const CFillAttributes& rules, Fill::BlendMode mode,
                                       const std::function<std::unique_ptr<SpanSource>()>& makeLight) {
    const auto passesUnchanged = [&](const CColour* colour) {
        return IsOfLight(*colour) &&
               GetProcessedColourValue(rules.colourAttributes, rules.colourTransform, true, *colour,
                                       rules.recolour, rules.drawMode,
                                       rules.shade) == colour->GetKYMC(rules.colourTransform);
    };
    // The source is made only after these tests, so a refusal costs no source. An empty list of
    // colours passes them.
    if (!ColourChain(rules.colourTransform, COLOR_RGB, COLOR_CMYK).IsManaged() ||
        !std::ranges::all_of(colours, passesUnchanged))
        return nullptr;
    auto light = makeLight();
    // One test for two cases: no source could be made, which gives null, or some colour is not
    // grey, which takes the ordinary conversion. Greys alone go on to inks chosen for them and the
    // blend mode.
    if (!light || !std::ranges::all_of(colours, &CColour::IsGray))
        return light ? MakeInkSource(std::move(light), rules.colourTransform) : nullptr;
    return MakeInkSource(std::move(light), rules.colourTransform,
                         GetInksOfGreyColours(mode, rules.colourTransform));
}

} // namespace TovixGDI
