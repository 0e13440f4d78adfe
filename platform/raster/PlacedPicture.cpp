#include "platform/raster/PlacedPicture.h"

#include <algorithm>
#include <cmath>

using TovixPixels::View;

namespace {

// A row that starts so far out ends outside the picture, and within 64 bits.
constexpr double  longestStep = (1 << 29) / PlacedPicture::longestRow;
constexpr int64_t farthest    = int64_t(1) << 62;

__int128_t ToFixed(double pixels, double repetition) {
    constexpr double limit = 0x1p60;
    const double     held  = std::clamp(repetition ? std::fmod(pixels, repetition) : pixels, -limit, limit);
    return std::isnan(held) ? 0 : __int128_t(std::nearbyint(held * 0x1p32));
}

double PeriodOf(int side, SampleExtend extend) {
    return extend == SampleExtend::Reflect ? 2.0 * side : extend == SampleExtend::Repeat ? side : 0;
}

// Of the device pixel (0, 0). Positions are taken to 1/256 pixel: rounding errors of a map must not choose
// between two pixels.
T2DDblPoint FindCentre(const T2DLtGeneral& map, SampleFilter filter) {
    const T2DDblPoint centre   = map.ApplyTo(T2DDblPoint(0.5, 0.5));
    const double      rounding = filter == SampleFilter::Nearest ? 1.0 / 512 : 0;
    return {centre.x + rounding, centre.y + rounding};
}

} // namespace

PlacedPicture::Axis::Axis(double atOrigin, double alongRow, double alongColumn, double repetition)
    : period(ToSamplePosition(repetition)), start(ToFixed(atOrigin, repetition)),
      perColumn(ToFixed(std::clamp(alongRow, -longestStep, longestStep), repetition)),
      perRow(ToFixed(alongColumn, repetition)) {}

int64_t PlacedPicture::Axis::At(int x, int y) const {
    const __int128_t position = start + perColumn * x + perRow * y;
    if (position >= -farthest && position <= farthest)
        return int64_t(position);
    return int64_t(period ? position % period : position < 0 ? -farthest : farthest);
}

PlacedPicture::PlacedPicture(const View& source, SampleRule sampleRule, const T2DLtGeneral& map)
    : picture(source), rule(sampleRule),
      u(FindCentre(map, rule.filter).x, map.m11, map.m12, PeriodOf(picture.width, rule.extend)),
      v(FindCentre(map, rule.filter).y, map.m21, map.m22, PeriodOf(picture.height, rule.extend)) {}

void PlacedPicture::Sample(int x, int y, int count, BYTE* out) const {
    SampleRow(picture, u.At(x, y), v.At(x, y), u.GetStep(), v.GetStep(), count, rule, out);
}
