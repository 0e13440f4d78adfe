#include "src/rendertarget/ColourRamp.h"

#include "src/fills/gradients/ColourIntPairs.h"
#include "src/fills/gradients/GradientColPos.h"
#include "src/fills/gradients/InkStops.h"
#include "src/rendertarget/FillSpanSources.h"

#include <algorithm>

namespace TovixGDI {
namespace {

constexpr int rampSize = std::tuple_size_v<ColourRamp>;

// Inks go in rounded 256ths of the way, light and opacity in steps with 14 bits of fraction.
void WriteBetween(DWORD from, DWORD to, int count, bool inks, DWORD* __restrict out) {
    const int steps = count + 1;
    int       way[4], slope[4];
    for (int i = 0; i < 4; ++i) {
        way[i]   = BYTE(to >> 8 * i) - BYTE(from >> 8 * i);
        slope[i] = way[i] * (1 << 14) / steps;
    }
    const auto moved = [from](int a, int b, int c, int d) {
        return from + DWORD(a) + (DWORD(b) << 8) + (DWORD(c) << 16) + (DWORD(d) << 24);
    };
    if (inks)
        for (int step = 0; step < count; ++step) {
            const auto share = int16_t(float(512 * step + steps) / float(2 * steps));
            const auto gone  = [&](int i) { return int16_t(way[i]) * share >> 8; };
            out[step]        = moved(gone(0), gone(1), gone(2), gone(3));
        }
    else
        for (int step = 0, a = 0, b = 0, c = 0, d = 0; step < count;
             ++step, a += slope[0], b += slope[1], c += slope[2], d += slope[3])
            out[step] = moved(a >> 14, b >> 14, c >> 14, d >> 14);
}

template <class Word>
void WriteRamp(std::span<const RampStop> sorted, bool inks, Word wordOf, DWORD* out) {
    const auto entryOf = [](const RampStop& stop) { return RoundHalfUp(stop.position * 0.0001 * rampSize); };

    const RampStop* from = &sorted.front();
    std::fill_n(out, entryOf(*from), wordOf(from->colour));
    for (const RampStop& to : sorted) {
        if (to.position == from->position)
            continue;
        const int start = entryOf(*from);
        WriteBetween(wordOf(from->colour), wordOf(to.colour), entryOf(to) - start, inks, out + start);
        from = &to;
    }
    std::fill(out + entryOf(*from), out + rampSize, wordOf(from->colour));
}

SpanColour Mix(SpanColour from, SpanColour to, double share) {
    const auto between = [share](BYTE a, BYTE b) { return BYTE(RoundHalfUp(a + (b - a) * share)); };
    SpanColour mixed{0, between(from.alpha, to.alpha)};
    for (int shift = 0; shift < 32; shift += 8)
        mixed.colour |= DWORD(between(BYTE(from.colour >> shift), BYTE(to.colour >> shift))) << shift;
    return mixed;
}

// A curve to the next stop as a stop for each entry that it passes
void AddCurve(const CColourIntPair& stop, int nextPosition, SpanColour next, std::vector<RampStop>& stops) {
    const RampStop from   = stops.back();
    const auto     curve  = stop.GetColourGradient(0);
    const int      length = nextPosition - stop.GetValue();
    const int      parts  = int(int64_t(length) * rampSize / GradientEnd);
    for (int part = 1; part < parts; ++part) {
        const double place = stop.GetValue() + double(length) * part / parts;
        stops.push_back({RoundHalfUp(place),
                         Mix(from.colour, next, curve->GetRangePos(place / GradientEnd, nextPosition))});
    }
}

} // namespace

std::vector<RampStop> GetRampStops(const ColourIntPairs& given, SpanFormat format,
                                   const CGDIColourTransform* transform, const CDrawMode* mode) {
    ColourIntPairs list = given;
    if (format == SpanFormat::Cmyk) {
        list.SetColourTransform(transform);
        list.SetDrawMode(mode);
        list = MakeInkStops(list, LastStop::InItsPlace);
    }
    std::vector<RampStop> stops;
    stops.reserve(list.size());
    const CColourIntPair* before = nullptr;
    for (const CColourIntPair& stop : list) {
        const int        position = std::clamp(stop.GetValue(), 0, GradientEnd);
        const SpanColour colour   = GetSpanColour(stop.GetColourOrBlack(), format, transform, mode);
        if (before && !before->IsStraight() && before->GetValue() >= 0 && position > before->GetValue())
            AddCurve(*before, position, colour, stops);
        stops.push_back({position, colour});
        before = &stop;
    }
    return stops;
}

void WriteColourRamp(std::span<const RampStop> stops, SpanFormat format, DWORD* words, DWORD* alphas) {
    std::vector<RampStop> sorted(stops.empty(), {0, {0, 0}});
    if (!std::ranges::is_sorted(stops, {}, &RampStop::position)) {
        sorted.assign(stops.begin(), stops.end());
        std::ranges::stable_sort(sorted, {}, &RampStop::position);
    }
    if (!sorted.empty())
        stops = sorted;

    const bool inks = format == SpanFormat::Cmyk, rgba = format == SpanFormat::Rgba;
    WriteRamp(
        stops, inks, [=](SpanColour stop) { return rgba ? stop.GetRgba() : stop.colour; }, words);
    if (alphas)
        WriteRamp(
            stops, inks, [](SpanColour stop) { return DWORD(stop.alpha); }, alphas);
}

ColourRamp MakeColourRamp(std::vector<RampStop> stops, SpanFormat format) {
    DWORD words[rampSize], alphas[rampSize];
    WriteColourRamp(stops, format, words, alphas);

    ColourRamp ramp;
    for (int entry = 0; entry < rampSize; ++entry)
        ramp[entry] = {format == SpanFormat::Rgba ? words[entry] & 0xFFFFFF : words[entry],
                       BYTE(alphas[entry])};
    return ramp;
}

ColourRamp MakeColourRamp(const ColourIntPairs& list, SpanFormat format, const CGDIColourTransform* transform,
                          const CDrawMode* mode) {
    return MakeColourRamp(GetRampStops(list, format, transform, mode), format);
}

} // namespace TovixGDI
