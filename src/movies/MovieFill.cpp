/*
 * Turns the gradient and picture fills of a movie into sources that deliver rows of colours.
 * Prepare inverts the map from the fill to the pixels and chooses the source. A gradient is worked
 * out beforehand as 256 finished colours, so that each pixel needs only its place among them. A
 * picture is sampled along each row, with four samples averaged where it is shrunk, and its
 * colours are transformed afterwards.
 */
#include "src/movies/MovieFill.h"

#include "platform/raster/Sampler.h"

#include <algorithm>
#include <bit>

namespace TovixGDI::player {
namespace {

// Bytes as the light that they stand for, from 0 to 1, and back
double ToLight(BYTE value) {
    const double level = value / 255.;
    // The sRGB curve: straight near black, a power above. Byte 128 gives about 0.216.
    return level <= 0.04045 ? level / 12.92 : std::pow((level + 0.055) / 1.055, 2.4);
}

BYTE FromLight(double light) {
    constexpr int     steps = 4096;
    // Filled on the first call, since a power for every colour would be slow. The index is not
    // checked, so light must lie within 0 to 1; the extra entry is for exactly 1. Light 0.5 reads
    // entry 2048, which is 188.
    static const auto table = [] {
        std::array<BYTE, steps + 1> bytes;
        for (int i = 0; i <= steps; ++i) {
            const double level = double(i) / steps;
            bytes[i]           = BYTE(RoundHalfUp(
                          255 * (level <= 0.0031308 ? level * 12.92 : 1.055 * std::pow(level, 1 / 2.4) - 0.055)));
        }
        return bytes;
    }();
    return table[RoundHalfUp(light * steps)];
}

class GradientSource : public SpanSource {
public:
    GradientSource(const TovixSWF::Fill& style, const TovixSWF::ColourTransform& colours,
                   const T2DLtGeneral& fromPixels)
        : style(style), toSquare(fromPixels + T2DLtScale(1. / TovixSWF::Fill::GradientReach)),
          focus(style.kind == TovixSWF::Fill::Focal ? std::clamp(style.focus, -0.98, 0.98) : 0) {
        // Since next only moves forward, the stops must be in order of ratio, and there must be at
        // least one. With stops at 50 and 150, ratio 100 mixes them half and half; up to 50 and
        // beyond 150 low and high are the same stop or part is 0 or 1, so the end colours carry
        // on. Two stops at one ratio make a hard edge.
        size_t next = 0;
        for (int ratio = 0; ratio < 256; ++ratio) {
            while (next < style.stops.size() && style.stops[next].ratio < ratio)
                ++next;
            const TovixSWF::Stop& low  = style.stops[next ? next - 1 : 0];
            const TovixSWF::Stop& high = style.stops[std::min(next, style.stops.size() - 1)];
            const double          part =
                high.ratio > low.ratio ? double(ratio - low.ratio) / (high.ratio - low.ratio) : 0;
            const auto mix = [&](BYTE TovixSWF::Colour::*channel) {
                const BYTE from = low.colour.*channel, to = high.colour.*channel;
                // Alpha is no light and is mixed as it is. Equal bytes need no mixing, which
                // spares the powers.
                return style.linear && channel != &TovixSWF::Colour::a && from != to
                           ? FromLight(Between(ToLight(from), ToLight(to), part))
                           : BYTE(RoundHalfUp(Between(from, to, part)));
            };
            ramp[ratio] =
                std::bit_cast<DWORD>(colours.ApplyTo({mix(&TovixSWF::Colour::r), mix(&TovixSWF::Colour::g),
                                                      mix(&TovixSWF::Colour::b), mix(&TovixSWF::Colour::a)}));
        }
    }

    void Generate(DWORD* colours, BYTE*, int x, int y, int count) const override {
        for (int i = 0; i < count; ++i) {
            // Taken at the middle of the pixel. A place of 1.25 becomes 0.25 when repeated and
            // 0.75 when reflected; otherwise the clamp below holds it at the last colour.
            double place = PlaceOf(toSquare.ApplyTo(T2DDblPoint(x + i + 0.5, y + 0.5)));
            if (style.spread == TovixSWF::Fill::Repeat)
                place -= std::floor(place);
            else if (style.spread == TovixSWF::Fill::Reflect)
                place = std::abs(std::remainder(place, 2));
            colours[i] = ramp[Clamp<BYTE>(place * 255 + 0.5)];
        }
    }

private:
    // The circles grow from the focus to the unit circle.
    double PlaceOf(T2DDblPoint at) const {
        if (style.kind == TovixSWF::Fill::Linear)
            return (at.x + 1) / 2;
        // Solves for the circle through the point, where circle t has radius t and its centre at
        // focus * (1 - t). With focus 0.5, the point (1, 0) gives (0.25 + 0.5) / 0.75 = 1, the
        // rim. With focus 0 this is the distance from the middle.
        const double x = at.x - focus, rest = 1 - focus * focus;
        return (x * focus + std::sqrt(x * x + rest * at.y * at.y)) / rest;
    }

    // Only referred to, so the style must outlive the source.
    const TovixSWF::Fill&  style;
    const T2DLtGeneral     toSquare;
    // Kept off the rim, where the divisor in PlaceOf would be 0; at 0.98 it is still 0.0396.
    const double           focus;
    std::array<DWORD, 256> ramp;
};

// Colours weigh as much as they cover.
DWORD MeanOf(DWORD a, DWORD b, DWORD c, DWORD d) {
    constexpr DWORD every2nd = 0x00FF00FF, halves = 0x00020002;
    // With equal alphas a plain mean is right, and two channels are summed at once in 16 bits
    // each: 4 * 255 + 2 fits without a carry into the neighbour.
    if (((a ^ b) | (a ^ c) | (a ^ d)) >> 24 == 0) {
        const auto mean = [&](int shift) {
            const DWORD sum = (a >> shift & every2nd) + (b >> shift & every2nd) + (c >> shift & every2nd) +
                              (d >> shift & every2nd);
            return (sum + halves) >> 2 & every2nd;
        };
        return mean(0) | mean(8) << 8;
    }
    // Cannot be 0 here, because the alphas differ. One opaque red beside three clear pixels gives
    // alpha 64 and still full red, where a plain mean would darken it.
    const DWORD cover  = (a >> 24) + (b >> 24) + (c >> 24) + (d >> 24);
    DWORD       result = (cover + 2) / 4 << 24;
    for (const int shift : {0, 8, 16}) {
        DWORD sum = 0;
        for (const DWORD colour : {a, b, c, d})
            sum += BYTE(colour >> shift) * (colour >> 24);
        result |= (sum + cover / 2) / cover << shift;
    }
    return result;
}

class PictureSource : public SpanSource {
public:
    PictureSource(const TovixSWF::Fill& style, MoviePicture& picture, const TovixSWF::ColourTransform& change,
                  const T2DLtGeneral& fromPixels)
        : toPicture(fromPixels),
          view(picture.GetFor(toPicture)), reach{GetReach(toPicture.m11, toPicture.m12),
                                                 GetReach(toPicture.m21, toPicture.m22)},
          rule{style.smooth || IsReduced() || toPicture != fromPixels ? SampleFilter::Bilinear
                                                                      : SampleFilter::Nearest,
               style.tiled ? SampleExtend::Repeat : SampleExtend::Clamp},
          change(change) {}

    void Generate(DWORD* colours, BYTE*, int x, int y, int count) const override {
        const T2DDblPoint from = toPicture.ApplyTo(T2DDblPoint(x + 0.5, y + 0.5));
        IsReduced() ? Average(from, colours, count) : Sample(from, colours, count);
        // Samples may come with blue first; they are put in the order of Colour before the
        // transform sees them.
        const bool swaps   = GetSampledLayout(view, rule.extend) == TovixPixels::Layout::Bgr32,
                   changes = !change.IsIdentity();
        for (DWORD& word : std::span(colours, count)) {
            auto colour = std::bit_cast<TovixSWF::Colour>(word);
            if (swaps)
                std::swap(colour.r, colour.b);
            // A fully clear pixel stays clear, whatever the transform would do to its alpha.
            word = std::bit_cast<DWORD>(changes && colour.a ? change.ApplyTo(colour) : colour);
        }
    }

private:
    // A smooth sample is the mean of a square as large as a pixel of the picture. Up to two of them beside
    // each other fill the larger square that a pixel on the stage covers.
    static double GetReach(double along, double across) {
        // At a step of 1.5 the samples lie 0.25 to either side, and from 2 on 0.5. The margin
        // above 1 keeps rounding errors from turning on the averaging.
        const double step = std::hypot(along, across);
        return step > 1.01 ? std::min(step - 1, 1.) / 2 : 0;
    }
    bool IsReduced() const { return reach.cx > 0 || reach.cy > 0; }

    void Sample(T2DDblPoint from, DWORD* colours, int count) const {
        // The map is linear, so along a row both picture coordinates advance by constant steps.
        SampleRow(view, ToSamplePosition(from.x), ToSamplePosition(from.y), ToSamplePosition(toPicture.m11),
                  ToSamplePosition(toPicture.m21), count, rule, reinterpret_cast<BYTE*>(colours));
    }

    void Average(T2DDblPoint middle, DWORD* colours, int count) const {
        // One block holds the four rows. Where one reach is 0, samples coincide in pairs, which
        // leaves the mean right.
        std::vector<DWORD> corners(4 * size_t(count));
        DWORD *const a = corners.data(), *const b = a + count, *const c = b + count, *const d = c + count;
        Sample({middle.x - reach.cx, middle.y - reach.cy}, a, count);
        Sample({middle.x + reach.cx, middle.y - reach.cy}, b, count);
        Sample({middle.x - reach.cx, middle.y + reach.cy}, c, count);
        Sample({middle.x + reach.cx, middle.y + reach.cy}, d, count);
        for (int i = 0; i < count; ++i)
            colours[i] = MeanOf(a[i], b[i], c[i], d[i]);
    }

    // The order matters, as members are initialised in it: GetFor is handed toPicture and may
    // change it, reach is measured on the result, and rule needs both.
    T2DLtGeneral                    toPicture;
    const TovixPixels::View         view;
    const T2DDblSize                reach; // of the samples that are averaged, from the middle
    const SampleRule                rule;
    const TovixSWF::ColourTransform change;
};

} // namespace

MovieFill::MovieFill(const TovixSWF::Fill& style, MoviePicture* picture,
                     const TovixSWF::ColourTransform& colours, double unitsPerTwip)
    : style(style), picture(picture), colours(colours), unitsPerTwip(unitsPerTwip) {}

std::unique_ptr<SpanSource> MovieFill::Prepare(const FillDrawing& drawing, SpanFormat format,
                                               const CRect&) const {
    // The leftmost map applies first: from the fill to twips, to the units of the curves, then to
    // pixels.
    const T2DLtGeneral toPixels = style.matrix + T2DLtScale(unitsPerTwip) + drawing.transform;
    // Scaled up first: a short gradient is a very small map.
    const double size =
        std::abs(toPixels.m11) + std::abs(toPixels.m12) + std::abs(toPixels.m21) + std::abs(toPixels.m22);
    // The factor cancels out again. For a scale of 0.0001 both ways, size is 0.0002 and the factor
    // 5000, so 0.5 is inverted to 2, and 2 * 5000 = 10000 is the true inverse. A size of 0 must
    // not be divided by.
    const T2DLtScale   normalised(size > 0 ? 1 / size : 1);
    const T2DLtGeneral fromPixels = (normalised + toPixels).GetInverse() + normalised;
    if (format != SpanFormat::Rgba)
        return nullptr;
    if (style.kind == TovixSWF::Fill::Picture)
        return picture ? std::make_unique<PictureSource>(style, *picture, colours, fromPixels) : nullptr;
    // Without stops there is no ramp to build, as its loop reads the first one unasked.
    return style.stops.empty() ? nullptr : std::make_unique<GradientSource>(style, colours, fromPixels);
}

} // namespace TovixGDI::player
