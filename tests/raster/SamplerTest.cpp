/*
 * Holds SampleRow, which fetches a row of samples along a straight walk through a picture, against
 * slow reference formulas in double precision. Sampled turns a walk in pixels into fixed-point
 * positions and collects the bytes; Bilinear recomputes the smooth result, and the first test
 * recomputes the nearest one itself. The same walks run again with AVX2 switched off, so that both
 * code paths must agree byte for byte. The remaining tests fix the position of pixel centres, the
 * weight of clear pixels and the behaviour at extreme positions.
 */
#include "platform/raster/Sampler.h"

#include "tests/raster/TestPictures.h"

#include <gtest/gtest.h>

#include <cmath>

using TovixPixels::Layout;

namespace {

// Start and step per sample, in source pixels. Whole numbers are pixel borders, so the centre of
// the first pixel is (0.5, 0.5).
struct Walk {
    double u, v, du, dv;
};

std::vector<BYTE> Sampled(const TovixPixels::View& source, const Walk& walk, int count, bool smooth = true) {
    // A sample can be larger than a stored pixel: ink with a separate alpha plane gives five
    // bytes, the last being the alpha.
    std::vector<BYTE> out(size_t(count) * GetSampleSize(source.layout));
    SampleRow(source, ToSamplePosition(walk.u), ToSamplePosition(walk.v), ToSamplePosition(walk.du),
              ToSamplePosition(walk.dv), count, smooth, out.data());
    return out;
}

// The textbook's formula
std::vector<BYTE> Bilinear(const Picture& source, const Walk& walk, int count) {
    // Without transparency the last byte is an ordinary channel and must not weigh the others.
    const bool        weighted = source.view.HasTransparency();
    std::vector<BYTE> out;
    for (int i = 0; i < count; ++i) {
        // The half moves pixel centres onto whole numbers: at 2.75 x becomes 2.25, so column 2
        // weighs 0.75 and column 3 weighs 0.25.
        const double x = walk.u + i * walk.du - 0.5, y = walk.v + i * walk.dv - 0.5;
        double       sums[5] = {}, plain[5] = {}, total = 0;
        for (const double column : {std::floor(x), std::floor(x) + 1})
            for (const double row : {std::floor(y), std::floor(y) + 1}) {
                // The pixel is clamped but the weight comes from the unclamped column and row.
                // Outside the picture both neighbours become the same border pixel, and the
                // weights still add up to 1.
                const BYTE*  pixel  = source.At(std::clamp(int(column), 0, source.view.width - 1),
                                                std::clamp(int(row), 0, source.view.height - 1));
                const double weight = (1 - std::abs(x - column)) * (1 - std::abs(y - row)),
                             alpha  = pixel[source.size - 1];
                total += weight * alpha;
                for (int channel = 0; channel < source.size; ++channel) {
                    plain[channel] += weight * pixel[channel];
                    sums[channel] += weight * alpha * pixel[channel];
                }
            }
        // Colours are divided by the summed alpha, while the alpha itself is the plain average.
        // Where all neighbours are clear the plain average also serves the colours, which avoids a
        // division by zero.
        for (int channel = 0; channel < source.size; ++channel)
            out.push_back(BYTE((weighted && total > 0 && channel < source.size - 1 ? sums[channel] / total
                                                                                   : plain[channel]) +
                               0.5));
    }
    return out;
}

TEST(SampleRowHostile, IsBilinearOrNearestAtEveryLengthInsideAndOutside) {
    std::mt19937 dice(1);
    // Multiples of 1/256 from low up to but not including high. Such fractions are exact in
    // binary, so the reference and the fixed-point walk start from the same point.
    const auto   on256ths = [&](int low, int high) {
        return low + double(dice() % (256 * (high - low))) / 256;
    };
    for (const Layout layout :
         {Layout::Grey8, Layout::GreyA16, Layout::Bgr24, Layout::Bgr32, Layout::Cmyk32, Layout::Cmyka40})
        for (int count = 1; count <= 200; ++count) {
            // Every tenth picture is just 1 to 5 pixels wide, so that the clamping at both sides
            // meets within one row.
            Picture source          = Picture::Noise(layout, count % 10 ? 61 : 1 + count / 50, 47);
            source.view.alphaCounts = count % 3 != 0;
            if (count % 2) { // the bottom row first in memory
                // Row(46) has to be taken before the pitch changes sign, as it is computed from
                // the pitch.
                source.view.bits  = source.view.Row(46);
                source.view.pitch = -source.view.pitch;
            }
            // Three walks in four move at most a quarter of a pixel per sample, which enlarges;
            // the rest move up to four pixels and skip some.
            const double pace = count % 4 ? 16 : 1;
            const Walk   walk{on256ths(-5, 66), on256ths(-5, 52),
                            std::round(on256ths(-4, 4) * 256 / pace) / 256,
                            count % 5 ? std::round(on256ths(-4, 4) * 256 / pace) / 256 : 0};
            const auto   ours = Sampled(source.view, walk, count);
            // The bool is the tolerance: opaque pictures must match exactly, and those with alpha
            // may differ by one level.
            ASSERT_LE(LargestDifference(ours, Bilinear(source, walk, count)), source.view.HasTransparency())
                << int(layout) << " " << count;
            ASSERT_TRUE(ours == WithoutAvx2([&] { return Sampled(source.view, walk, count); }))
                << int(layout) << " " << count;

            std::vector<BYTE> nearest;
            for (int i = 0; i < count; ++i) {
                const BYTE* pixel =
                    source.At(std::clamp(int(std::floor(walk.u + i * walk.du)), 0, source.view.width - 1),
                              std::clamp(int(std::floor(walk.v + i * walk.dv)), 0, 46));
                nearest.insert(nearest.end(), pixel, pixel + source.size);
            }
            ASSERT_EQ(Sampled(source.view, walk, count, false), nearest) << int(layout) << " " << count;
        }
}

TEST(SampleRow, CentresGiveThePixelsAndNearestTakesTheOneThatHoldsThePoint) {
    const Picture source = Picture::Noise(Layout::Rgb32, 20, 3);
    // Offsets this small must round away. The expected bytes run from row 1 to the start of row 2,
    // which works because rows have no padding.
    EXPECT_EQ(Sampled(source.view, {0.5 - 1e-7, 1.5 + 1e-7, 1 + 1e-9, 0}, 20),
              std::vector(source.At(0, 1), source.At(0, 2)));
    // Nearest does not round the position: 0.99 is still in column 0 and 1.01 already in row 1.
    EXPECT_EQ(Sampled(source.view, {0.99, 1.01, 1, 0}, 20, false),
              std::vector(source.At(0, 1), source.At(0, 2)));
    EXPECT_EQ(Sampled(source.view, {-3, 9, 0, 0}, 1, false), std::vector(source.At(0, 2), source.At(1, 2)));
}

TEST(SampleRow, AClearPixelLendsNoColourAlsoWithAPlane) {
    Picture inks(Layout::Cmyk32A8, 2, 1);
    BYTE    alpha[] = {0, 200};
    inks.bytes      = {255, 255, 255, 255, 10, 20, 30, 40};
    inks.view.alpha = alpha;
    // The point lies midway between both pixels. The alpha is (0 + 200) / 2 = 100, and the first
    // ink is 0.5 * 200 * 10 / 100 = 10, not the 132 of a plain average.
    EXPECT_EQ(Sampled(inks.view, {1, 0.5, 0, 0}, 1), (std::vector<BYTE>{10, 20, 30, 40, 100}));
}

TEST(SampleRowHostile, WildPositionsReadOnlyTheSource) {
    const int64_t wild[] = {INT64_MIN,
                            INT64_MAX,
                            0,
                            -1,
                            int64_t(5) << 32,
                            int64_t(1) << 62,
                            ToSamplePosition(NAN),
                            ToSamplePosition(-1e300)};
    // With one value in all bytes, any mixture of pixels inside the source gives 77 again,
    // wherever a wild position is clamped to.
    const Picture source(Layout::Bgr24, 9, 9, 77);
    for (const int64_t u : wild)
        for (const int64_t du : wild)
            for (const int64_t dv : wild) {
                std::vector<BYTE> out(3 * 20);
                // The start at -1 runs the nearest sampler, the other starts the smooth one.
                SampleRow(source.view, u, wild[4], du, dv, 20, u != -1, out.data());
                ASSERT_EQ(std::ranges::count(out, 77), 60);
            }
}

} // namespace
