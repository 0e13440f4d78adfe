/*
 * Samples rows of pixels along straight walks through small pictures and compares them with the
 * filters of Anti-Grain Geometry, with the same picture in another layout, and with the same row
 * taken in pieces or without AVX2. ForEachRule repeats a check for each filter with each way of
 * going on beyond the border. Sampled returns the raw samples, Seen turns them into red, green,
 * blue and alpha, and Stock gives the library's answer.
 */
#include "platform/raster/Sampler.h"

#include "platform/pixels/PixelServices.h"
#include "tests/raster/TestPictures.h"
#include "tests/support/Pixels.h"

#include <agg_image_accessors.h>
#include <agg_pixfmt_rgba.h>
#include <agg_span_image_filter_rgba.h>
#include <agg_span_interpolator_linear.h>
#include <gtest/gtest.h>

using TovixPixels::Layout;
using TovixPixels::View;

namespace {

using Bytes = std::vector<BYTE>;

// A start and the step from one sample to the next, both in source pixels: sample i lies at u + i
// * du, v + i * dv.
struct Walk {
    double u, v, du, dv;
};

// In whole 256ths. They enlarge, reduce, turn and run backwards, over several copies of a small picture.
constexpr Walk walks[] = {{-40.25, 7.5, 0.375, 0},
                          {70.5, -30.125, -0.4140625, 0.26171875},
                          {-300.75, 200.00390625, 2.35546875, -1.171875},
                          {3.5, -0.25, 1, 0},
                          {5, 5, 53.5, 0.0078125}};

constexpr int length = 301;

constexpr SampleExtend extends[] = {SampleExtend::Transparent, SampleExtend::Clamp, SampleExtend::Repeat,
                                    SampleExtend::Reflect};

template <class Function>
void ForEachRule(Function function) {
    // The trace puts filter and border into a failure message. A return inside the callback skips
    // one rule, not the rest.
    for (int filter = 0; filter < sampleFilterCount; ++filter)
        for (const SampleExtend extend : extends) {
            SCOPED_TRACE(testing::Message() << "filter " << filter << ", extend " << int(extend));
            function(SampleRule{SampleFilter(filter), extend});
        }
}

Bytes Sampled(const View& source, const Walk& walk, SampleRule rule, int count = length, int first = 0) {
    // A sample can be larger than a source pixel: with a transparent border, Bgr24 gives four
    // bytes.
    Bytes         out(size_t(count) * GetSampleSize(GetSampledLayout(source, rule.extend)));
    // The steps become whole numbers before first is multiplied in, so a row begun in the middle
    // lands on the very positions of the full row.
    const int64_t du = ToSamplePosition(walk.du), dv = ToSamplePosition(walk.dv);
    SampleRow(source, ToSamplePosition(walk.u) + first * du, ToSamplePosition(walk.v) + first * dv, du, dv,
              count, rule, out.data());
    return out;
}

// As red, green, blue and alpha
Bytes Seen(const View& source, const Walk& walk, SampleRule rule) {
    Bytes      samples = Sampled(source, walk, rule), seen(4 * length);
    const View row{.layout      = GetSampledLayout(source, rule.extend),
                   .width       = length,
                   .height      = 1,
                   .bits        = samples.data(),
                   .alphaCounts = source.HasTransparency() || rule.extend == SampleExtend::Transparent};
    Kernel::CopyPixels({Layout::Rgb32, length, 1, seen.data()}, row);
    return seen;
}

// ---- The stock filters of Anti-Grain Geometry

void Calculate(agg::image_filter_lut& table, SampleFilter filter) {
    using namespace agg;
    using enum SampleFilter;
    // Fills the table when the name is the wanted one. Nearest is not in the list, so its table
    // stays empty, and StockWith does not use it in that case.
    const auto take = [&](SampleFilter name, auto kernel) {
        if (name == filter)
            table.calculate(kernel);
    };
    take(Bilinear, image_filter_bilinear());
    take(Bicubic, image_filter_bicubic());
    take(Spline16, image_filter_spline16());
    take(Spline36, image_filter_spline36());
    take(Kaiser, image_filter_kaiser(6.33));
    take(Quadric, image_filter_quadric());
    take(CatmullRom, image_filter_catrom());
    take(Gaussian, image_filter_gaussian());
    take(Bessel, image_filter_bessel());
    take(Mitchell, image_filter_mitchell(1. / 3, 1. / 3));
    take(Sinc, image_filter_sinc(4));
    take(Lanczos, image_filter_lanczos(4));
    take(Blackman, image_filter_blackman(4));
    take(Hanning, image_filter_hanning());
    take(Hamming, image_filter_hamming());
    take(Hermite, image_filter_hermite());
}

template <class Accessor>
Bytes StockWith(const View& source, const Walk& walk, SampleFilter filter) {
    agg::rendering_buffer rows(source.bits, source.width, source.height, int(source.pitch));
    agg::pixfmt_rgba32    format(rows);
    Accessor              accessor(format);
    agg::image_filter_lut table;
    Calculate(table, filter);

    // Its filters read their tables one entry off, which a start 1/256 pixel earlier makes up for.
    const double      early = filter == SampleFilter::Nearest ? 0 : 1. / 256;
    // The span generators start at x + 0.5, so half a step is taken off to put the first sample on
    // the start: with a step of 53.5, 26.75 goes off here and comes back there. The zeros keep the
    // row number from having an effect.
    agg::trans_affine map(walk.du, walk.dv, 0, 0, walk.u - early - walk.du / 2, walk.v - early - walk.dv / 2);
    using Interpolator = agg::span_interpolator_linear<>;
    Interpolator interpolator(map);

    Bytes       out(4 * length);
    auto* const span = reinterpret_cast<agg::rgba8*>(out.data());
    if (filter == SampleFilter::Nearest)
        agg::span_image_filter_rgba_nn<Accessor, Interpolator>(accessor, interpolator)
            .generate(span, 0, 0, length);
    else
        agg::span_image_filter_rgba<Accessor, Interpolator>(accessor, interpolator, table)
            .generate(span, 0, 0, length);
    return out;
}

Bytes Stock(const View& source, const Walk& walk, SampleRule rule) {
    using namespace agg;
    // Clamp is what remains for the last return. Transparent has no counterpart here, so callers
    // have to leave it out.
    if (rule.extend == SampleExtend::Repeat)
        return StockWith<image_accessor_wrap<pixfmt_rgba32, wrap_mode_repeat, wrap_mode_repeat>>(source, walk,
                                                                                                 rule.filter);
    if (rule.extend == SampleExtend::Reflect)
        return StockWith<image_accessor_wrap<pixfmt_rgba32, wrap_mode_reflect, wrap_mode_reflect>>(
            source, walk, rule.filter);
    return StockWith<image_accessor_clone<pixfmt_rgba32>>(source, walk, rule.filter);
}

} // namespace

TEST(SampleFilters, MatchTheStockOnesOnOpaqueNoise) {
    const View noise = test::Noise(Layout::Rgb32, 23, 17);
    // Full alpha keeps the weighting of colours by alpha out of the comparison.
    Kernel::SetAlpha(noise, 255);
    ForEachRule([&](SampleRule rule) {
        if (rule.extend == SampleExtend::Transparent)
            return;
        for (const Walk& walk : walks) {
            // Off the pixel centres: there the stock window lies one pixel further left.
            const Walk off{walk.u + 1. / 256, walk.v + 1. / 256, walk.du, walk.dv};
            Bytes      ours = Sampled(noise, off, rule), theirs = Stock(noise, off, rule);
            for (int i = 0; i < length; ++i) {
                // Starts and steps are whole 256ths, so doubles hold the positions exactly and the
                // test for zero can be strict.
                const auto onCentre = [&](double start, double step) {
                    return std::fmod(start + i * step - 0.5, 1) == 0;
                };
                // These samples are made to agree. In the second walk number 117 is one:
                // -30.12109375 + 117 * 0.26171875 is 0.5, the centre of the first row.
                if (onCentre(off.u, off.du) || onCentre(off.v, off.dv))
                    std::copy_n(&ours[4 * i], 4, &theirs[4 * i]);
            }
            EXPECT_LE(LargestDifference(ours, theirs), 1) << walk.du;
        }
    });
}

TEST(SampleFilters, EveryLayoutLooksAsItsCopyIn32Bits) {
    for (const Layout layout : test::AllLayouts()) {
        if (IsInk(layout))
            continue;
        View source = test::Noise(layout, 23, 17);
        if (IsPalette(layout))
            source.transparentIndex = 1;
        const View copy = test::Blank(Layout::Rgb32, source.width, source.height);
        for (int y = 0; y < copy.height; ++y)
            TovixPixels::ReadAsSeen(source, 0, y, copy.width,
                                    reinterpret_cast<TovixPixels::Colour32*>(copy.Row(y)));
        ForEachRule([&](SampleRule rule) {
            EXPECT_EQ(Seen(source, walks[1], rule), Seen(copy, walks[1], rule)) << int(layout);
        });
    }
}

TEST(SampleFilters, InksAreFilteredAsColoursAre) {
    const View inks   = test::Noise(Layout::Cmyka40, 23, 17),
               planar = test::Picture(Layout::Cmyk32A8, test::WordsOf(inks), 17);
    ForEachRule([&](SampleRule rule) {
        // Inks and alpha come as five bytes a sample, whether the source keeps alpha beside the
        // inks or in a plane of its own.
        const Bytes sampled = Sampled(inks, walks[1], rule);
        EXPECT_EQ(Sampled(planar, walks[1], rule), sampled);
        for (const int first : {0, 1}) { // three of the inks at a time
            test::Words words = test::WordsOf(inks);
            // Moves three inks to the low bytes and puts alpha above them: with first at 1,
            // 0xAA44332211 becomes 0xAA443322. The two rounds together take in all four inks.
            for (uint64_t& word : words)
                word = (word >> 8 * first & 0xFFFFFF) | word >> 32 << 24;
            Bytes part;
            for (int i = 0; i < length; ++i)
                for (const int channel : {first, first + 1, first + 2, 4})
                    part.push_back(sampled[5 * i + channel]);
            EXPECT_EQ(part, Sampled(test::Picture(Layout::Rgb32, words, 17), walks[1], rule));
        }
    });
}

TEST(SampleFilters, AConstantStaysConstant) {
    for (const Layout layout : {Layout::Grey8, Layout::Bgr24, Layout::Bgr32, Layout::Cmyk32, Layout::Cmyka40})
        for (const uint64_t word : {0xFFFFFFFFFF, 0x8080FFFFFF, 0x0101FE7F03}) {
            const View source = test::Picture(layout, test::Words(11 * 9, word), 9);
            ForEachRule([&](SampleRule rule) {
                if (rule.extend == SampleExtend::Transparent)
                    return;
                const Bytes sampled = Sampled(source, walks[1], rule);
                // The pixels are all equal, so the first one serves for each sample. Kernels with
                // negative weights must neither overshoot 255 nor shift a colour whose alpha is
                // just 1.
                for (size_t i = 0; i < sampled.size(); ++i)
                    ASSERT_EQ(sampled[i], source.bits[i % GetSampleSize(layout)]) << int(layout);
            });
        }
}

TEST(SampleFilters, WhatIsNotSeenLendsNoColour) {
    View keyed =
        test::Picture(Layout::Pal8, {0, 1, 1, 0, 0, 0, 1, 0, 1}, 3, test::PaletteOf({0x00FF00, 0x3264C8}));
    keyed.transparentIndex = 0;
    const View faint = test::Picture(Layout::Rgb32, {0x0000FF00, 0x803264C8, 0x203264C8, 0x00FFFFFF}, 2);
    for (const View& source : {keyed, faint})
        ForEachRule([&](SampleRule rule) {
            // The walk goes from -2 to 4 across and from 0.1 to 1.6 down, so it meets the border
            // as well as clear and visible pixels.
            const Bytes seen  = Seen(source, {-2, 0.1, 0.02, 0.005}, rule);
            int         shown = 0;
            for (int i = 0; i < length; ++i)
                if (seen[4 * i + 3] > 0) {
                    ++shown;
                    // 0x3264C8 holds 200, 100 and 50 from its low byte up. Green or white mixed in
                    // from the clear pixels would change them.
                    ASSERT_EQ(Bytes(&seen[4 * i], &seen[4 * i + 3]), (Bytes{200, 100, 50}));
                }
            EXPECT_GT(shown, 20);
        });
}

TEST(SampleFilters, ATransparentBorderFadesThePicture) {
    const View red = test::Picture(Layout::Bgr24, test::Words(4, 0xFF0000), 2);
    // The samples lie at -0.5, 0 and 0.5. The first is centred on a pixel outside and is wholly
    // clear, the second lies halfway and has its alpha of 127.5 rounded to 128, and the third is
    // on the centre of the first pixel. The colour keeps its strength while alpha fades.
    EXPECT_EQ(Sampled(red, {-0.5, 1, 0.5, 0}, {SampleFilter::Bilinear, SampleExtend::Transparent}, 3),
              (Bytes{0, 0, 0, 0, 255, 0, 0, 128, 255, 0, 0, 255}));
}

TEST(SampleFilters, NeitherTheCutNorTheProcessorChangesASample) {
    for (const Layout layout : {Layout::Grey8, Layout::Bgr24, Layout::Bgr32, Layout::Cmyka40, Layout::Pal4}) {
        const View source = test::Noise(layout, 41, 29);
        ForEachRule([&](SampleRule rule) {
            for (Walk walk : walks) {
                walk.du *= 1.0003;
                const Bytes whole = Sampled(source, walk, rule);
                ASSERT_EQ(whole, WithoutAvx2([&] { return Sampled(source, walk, rule); })) << int(layout);
                Bytes pieces;
                // The pieces grow by one: lengths 1 to 24 make 300 samples, and the last piece is
                // cut to the single one left.
                for (int first = 0, count = 1; first < length; first += count++) {
                    const Bytes piece = Sampled(source, walk, rule, std::min(count, length - first), first);
                    pieces.insert(pieces.end(), piece.begin(), piece.end());
                }
                ASSERT_EQ(whole, pieces) << int(layout);
            }
        });
    }
}

TEST(SampleFiltersHostile, NoWalkLeavesTheSmallestPictures) {
    // The first three have huge or undefined values. The last two creep from -9 across the picture
    // and, at 0.11 a sample, out again to about 13.
    const Walk wild[] = {{1e18, -1e18, 1e18, 1e18},
                         {0.5, 0.5, -1e9, 3e8},
                         {NAN, 2, 0, 0},
                         {-9, -9, 0.11, 0.1},
                         {-9, 9.5, 0.11, 0}};
    for (const Layout layout : {Layout::Grey8, Layout::Bgr24, Layout::Bgr32, Layout::Cmyk32, Layout::Cmyka40})
        for (const int side : {1, 2, 5, 10}) {
            const Picture source(layout, side, side, 255);
            ForEachRule([&](SampleRule rule) {
                for (const Walk& walk : wild) {
                    const Bytes sampled = Sampled(source.view, walk, rule, 200);
                    // With a transparent border the values are not compared, and the call just has
                    // to finish. Otherwise each byte has to be 255, so a different one read from
                    // outside the picture could show.
                    if (rule.extend != SampleExtend::Transparent) {
                        ASSERT_EQ(sampled, Bytes(sampled.size(), 255));
                    }
                }
            });
        }
}
