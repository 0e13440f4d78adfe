#include "src/rendertarget/ColourRamp.h"

#include "src/fills/gradients/ColourIntPairs.h"
#include "src/rendertarget/FillSpanSources.h"

#include <algorithm>

namespace TovixGDI {
namespace {

constexpr int rampSize = std::tuple_size_v<ColourRamp>;

// Inks go in rounded 256ths of the way, light and opacity in steps with 14 bits of fraction.
SpanColour Between(SpanColour from, SpanColour to, int step, int steps, bool inks) {
    const int  share   = RoundHalfUp(256.0 * step / steps);
    const auto channel = [&](BYTE a, BYTE b) {
        return BYTE(a + (inks ? (b - a) * share >> 8 : (b - a) * (1 << 14) / steps * step >> 14));
    };
    SpanColour mixed{0, channel(from.alpha, to.alpha)};
    for (int shift = 0; shift < 32; shift += 8)
        mixed.colour |= DWORD(channel(BYTE(from.colour >> shift), BYTE(to.colour >> shift))) << shift;
    return mixed;
}

} // namespace

std::vector<RampStop> GetRampStops(const ColourIntPairs& list, SpanFormat format,
                                   const CGDIColourTransform* transform) {
    std::vector<RampStop> stops;
    for (const CColourIntPair& stop : list)
        stops.push_back({std::clamp(stop.GetValue(), 0, GradientEnd),
                         GetSpanColour(stop.GetColourOrBlack(), format, transform)});
    return stops;
}

ColourRamp MakeColourRamp(std::vector<RampStop> stops, SpanFormat format) {
    std::ranges::stable_sort(stops, {}, &RampStop::position);
    const auto entryOf = [](const RampStop& stop) { return RoundHalfUp(stop.position * 0.0001 * rampSize); };

    ColourRamp ramp;
    ramp.fill(stops.empty() ? SpanColour{0, 0} : stops.front().colour);
    if (stops.empty())
        return ramp;

    const RampStop* from = &stops.front();
    for (const RampStop& to : stops) {
        if (to.position == from->position)
            continue;
        const int start = entryOf(*from), end = entryOf(to);
        for (int entry = start; entry < end; ++entry)
            ramp[entry] =
                Between(from->colour, to.colour, entry - start, end - start + 1, format == SpanFormat::Cmyk);
        from = &to;
    }
    std::fill(ramp.begin() + entryOf(*from), ramp.end(), from->colour);
    return ramp;
}

ColourRamp MakeColourRamp(const ColourIntPairs& list, SpanFormat format,
                          const CGDIColourTransform* transform) {
    return MakeColourRamp(GetRampStops(list, format, transform), format);
}

} // namespace TovixGDI
