/*
 * Sweeps random and extreme polygons into byte masks, one cover per pixel, and compares them with
 * what Anti-Grain Geometry draws, with other sweeps of the same shape or with a computed area.
 * Holding sets up a rasterizer, MaskOf sweeps it and checks the form of the spans on the way, and
 * AreaOf adds up the covers. The shapes come from one generator that the tests share, so what a
 * test draws depends on the draws made before it.
 */
#include "platform/raster/Rasterizer.h"

#include "platform/common/Bands.h"
#include "platform/raster/Coverage.h"
#include "tests/raster/TestPictures.h"

#include <agg_gamma_functions.h>
#include <agg_rasterizer_scanline_aa.h>
#include <agg_scanline_u.h>
#include <gtest/gtest.h>

#include <numbers>
#include <numeric>

namespace {

using Ring = std::vector<T2DDblPoint>;
using Mask = std::vector<BYTE>;

// The fixed seed makes a full run repeatable, but a test run by itself starts at the head of the
// sequence and may get other shapes.
std::mt19937 dice(1);

double Between(double low, double high) { return std::uniform_real_distribution(low, high)(dice); }

// Crossing itself; now and then with upright and level edges on the borders of pixels
Ring RandomRing(const T2DDblRect& box) {
    Ring ring(3 + dice() % 9);
    for (size_t i = 0; i < ring.size(); ++i) {
        ring[i] = {Between(box.left, box.right), Between(box.top, box.bottom)};
        if (dice() % 5 == 0)
            ring[i] = ring[i].Round();
        // One corner in five takes the x of the one before, for an upright edge. Of the rest, one
        // in five takes its y, either exactly or with up to a pixel added, for an edge that is
        // level or nearly so.
        if (i > 0 && dice() % 5 == 0)
            ring[i].x = ring[i - 1].x;
        else if (i > 0 && dice() % 5 == 0)
            ring[i].y = ring[i - 1].y + Between(0, 1) * (dice() % 2);
    }
    return ring;
}

Rasterizer Holding(const Ring& ring, const CRect& clip, T2DFill fill = T2DFill::Winding) {
    Rasterizer rasterizer(clip);
    rasterizer.SetFill(fill);
    rasterizer.Add(ring.data(), int(ring.size()));
    return rasterizer;
}

// Also checks that the spans keep their order and the part.
Mask MaskOf(const Rasterizer& rasterizer, const CRect& part) {
    Mask mask(size_t(part.Width()) * part.Height());
    int  nextRow = part.top;
    rasterizer.Sweep(part, [&](int y, std::span<const CoverSpan> spans) {
        // Rows may be skipped but have to rise: after row 5 comes 6 or later. A failed assertion
        // leaves just this callback, so the sweep goes on and MaskOf still returns a mask.
        ASSERT_TRUE(y >= nextRow && y < part.bottom);
        nextRow = y + 1;
        // Here x is the end of the last span. Spans may touch but not overlap: after one at 4 of
        // length 3, the next may start at 7 but not at 6.
        for (int x = part.left; const CoverSpan& span : spans) {
            ASSERT_TRUE(span.x >= x && span.length > 0 && span.x + span.length <= part.right &&
                        span.cover != 0);
            x = span.x + span.length;
        }
        RenderSpans(spans, part, mask.data(), part.Width());
    });
    return mask;
}

Mask Cut(const Mask& whole, int width, const CRect& part) {
    Mask cut;
    for (int y = part.top; y < part.bottom; ++y)
        cut.insert(cut.end(), whole.begin() + y * width + part.left, whole.begin() + y * width + part.right);
    return cut;
}

// A span has either a cover for each pixel or, with covers null, one cover for its whole length.
// Ten pixels at 255 add 2550, which makes an area of 10.
double AreaOf(const Rasterizer& rasterizer) {
    double sum = 0;
    rasterizer.Sweep([&](int, std::span<const CoverSpan> spans) {
        for (const CoverSpan& span : spans)
            sum += span.covers ? std::accumulate(span.covers, span.covers + span.length, 0.0)
                               : double(span.cover) * span.length;
    });
    return sum / 255;
}

template <class Gamma = agg::gamma_none>
Mask AggMask(const Ring& ring, CSize size, T2DFill fill, Gamma gamma = {}) {
    agg::rasterizer_scanline_aa<agg::rasterizer_sl_no_clip> rasterizer;
    rasterizer.filling_rule(fill == T2DFill::Winding ? agg::fill_non_zero : agg::fill_even_odd);
    rasterizer.gamma(gamma);
    // The loop gives the first corner again, which adds just an edge of no length. The library
    // closes the polygon itself when the scanlines are rewound.
    rasterizer.move_to_d(ring[0].x, ring[0].y);
    for (const T2DDblPoint& point : ring)
        rasterizer.line_to_d(point.x, point.y);

    Mask             mask(size_t(size.cx) * size.cy);
    agg::scanline_u8 line;
    if (!rasterizer.rewind_scanlines())
        return mask;
    line.reset(rasterizer.min_x(), rasterizer.max_x());
    while (rasterizer.sweep_scanline(line))
        for (const auto& span : std::span(line.begin(), line.num_spans())) {
            // Both masks are written by RenderSpans, so they differ in their covers alone. The
            // page goes along as bounds because a ring may reach beyond it and this rasterizer
            // does not clip.
            const CoverSpan covers{span.x, span.len, span.covers, 255, line.y()};
            RenderSpans({&covers, 1}, CRect({}, size), mask.data(), size.cx);
        }
    return mask;
}

// A fifth corner in one of its sides sends a box the general way.
TEST(RasterizerHostile, AnUprightBoxHasTheCoversOfAnyPolygon) {
    const CRect clip(-3, 2, 120, 250);
    for (int round = 0; round < 3000; ++round) {
        const auto   snapped = [](double at) { return dice() % 3 ? at : std::round(at); };
        // x1 or y1 may lie below x0 or y0, so the boxes run round in both directions.
        const double size    = round % 3 == 0 ? 2 : round % 3 == 1 ? 50 : 300;
        const double x0 = snapped(Between(-10, 130)), x1 = snapped(x0 + Between(-size, size));
        const double y0 = snapped(Between(-10, 260)), y1 = snapped(y0 + Between(-size, size));
        const auto   fill = round % 2 ? T2DFill::Winding : T2DFill::EvenOdd;

        Rasterizer box = Holding({{x0, y0}, {x1, y0}, {x1, y1}, {x0, y1}}, clip, fill);
        Rasterizer polygon =
            Holding({{x0, y0}, {x1, y0}, {x1, (y0 + y1) / 2}, {x1, y1}, {x0, y1}}, clip, fill);
        for (Rasterizer* each : {&box, &polygon})
            round % 5 == 0 ? each->SetAntialias(false) : each->SetGammaPower(round % 5 == 1 ? 0.6 : 1);
        const CRect part = round % 4 ? clip : CRect(20, 30, 21 + dice() % 90, 31 + dice() % 90);
        ASSERT_EQ(MaskOf(box, part), MaskOf(polygon, part)) << round;
    }
}

TEST(Rasterizer, GivesTheCoversOfAggWithAndWithoutAvx2) {
    const std::pair<CSize, int> cases[] = {{{3, 3}, 400},   {{40, 40}, 400}, {{130, 20}, 200},
                                           {{3000, 9}, 60}, {{5, 900}, 60},  {{700, 500}, 20}};
    for (const auto& [size, count] : cases)
        for (int i = 0; i < count; ++i) {
            const CRect  page({}, size);
            // Over four rounds each fill rule meets a ring inside the page and one that may leave
            // it: on a page 40 wide, 0.4 lets x run from -16 to 56.
            const double beyond = i % 4 < 2 ? 0 : 0.4;
            const Ring   ring   = RandomRing(
                    {-beyond * size.cx, (1 + beyond) * size.cx, -beyond * size.cy, (1 + beyond) * size.cy});
            const T2DFill fill = i % 2 ? T2DFill::EvenOdd : T2DFill::Winding;
            const Mask    ours = MaskOf(Holding(ring, page, fill), page);
            ASSERT_EQ(LargestDifference(ours, AggMask(ring, size, fill)), 0) << size.cx << " " << i;
            ASSERT_TRUE(ours == WithoutAvx2([&] { return MaskOf(Holding(ring, page, fill), page); }))
                << size.cx << " " << i;
        }
}

TEST(Rasterizer, GammaAndThresholdAreThoseOfAgg) {
    const CRect page(0, 0, 200, 60);
    const Ring  ring       = RandomRing(page);
    Rasterizer  rasterizer = Holding(ring, page);
    rasterizer.SetGammaPower(1.5);
    EXPECT_TRUE(MaskOf(rasterizer, page) ==
                AggMask(ring, page.Size(), T2DFill::Winding, agg::gamma_power(1.5)));
    // The threshold takes the place of the gamma: the expected mask is cut at one half without the
    // power of 1.5. Nor does that power come back when antialiasing is turned on again below.
    rasterizer.SetAntialias(false);
    EXPECT_TRUE(MaskOf(rasterizer, page) ==
                AggMask(ring, page.Size(), T2DFill::Winding, agg::gamma_threshold(0.5)));
    rasterizer.SetAntialias(true);
    EXPECT_TRUE(MaskOf(rasterizer, page) == AggMask(ring, page.Size(), T2DFill::Winding));
}

TEST(Rasterizer, NeitherClipNorPartChangesACover) {
    const CRect page(0, 0, 500, 400);
    for (int i = 0; i < 60; ++i) {
        const double far  = i % 3 == 0 ? 1e8 : i % 3 == 1 ? 3000 : 100;
        const Ring   ring = RandomRing({-far / 9, 500 + far / 9, -100, 500});
        T2DDblCurve  curve;
        curve.StartCurve(ring[0]);
        curve.AddCubic({Between(-far, far), Between(-far, far)}, {Between(0, 500), Between(-far, far)},
                       ring[1]);
        const auto holding = [&](const CRect& clip) {
            Rasterizer rasterizer = Holding(ring, clip, T2DFill::EvenOdd);
            rasterizer.Add(curve);
            return rasterizer;
        };
        // The tile ends at 499, 399 at the most, so it lies inside the page, as Cut needs for its
        // offsets.
        const CRect tile(CPoint(dice() % 300, dice() % 200), CSize(1 + dice() % 200, 1 + dice() % 200));
        const Mask  expected = Cut(MaskOf(holding(page), page), page.Width(), tile);
        ASSERT_TRUE(MaskOf(holding(tile), tile) == expected) << i;
        ASSERT_TRUE(MaskOf(holding(page), tile) == expected) << i;
    }
}

TEST(Rasterizer, CoversSumToTheAreaWhereverTheShapeLies) {
    // Near the ends of int a margin of 70000 leaves room for the largest radius, 30000, so the
    // clip below does not overflow.
    const CPoint places[] = {
        {0, 0}, {-70000, 40000}, {16000000, -9000000}, {INT32_MAX - 70000, INT32_MIN + 70000}};
    const CSize radii[] = {{12, 9}, {400, 300}, {30000, 20}, {15, 20000}};
    for (const CPoint& centre : places)
        for (const CSize& radius : radii) {
            Ring   star; // round the centre, so it does not cross itself
            double area = 0, length = 0;
            for (int i = 0; i < 12; ++i) {
                const double angle = i * std::numbers::pi / 6, reach = Between(0.4, 1);
                star.emplace_back(reach * radius.cx * std::cos(angle), reach * radius.cy * std::sin(angle));
            }
            for (size_t i = 0; i < star.size(); ++i) {
                const T2DDblPoint a = star[i], b = star[(i + 1) % star.size()];
                area += (a.x * b.y - a.y * b.x) / 2;
                length += a.Distance(b);
            }
            Rasterizer rasterizer(CRect(centre - radius, centre + radius));
            rasterizer.Add(star.data(), int(star.size()), T2DLtTranslate(centre.x, centre.y));
            EXPECT_NEAR(AreaOf(rasterizer), area, length / 128) << centre.x << " " << radius.cx;
        }
}

TEST(Rasterizer, CurvesStayWithinTheTolerance) {
    for (const double radius : {5.0, 300.0, 1e6}) {
        T2DDblCurve circle; // its right end lies on x = 100
        circle.AppendEllipse({radius, radius}, 0, 36000, {100 - radius, 0}, true);
        // For the radius of 1e6 the clip keeps ten rows around the right end, where the arc is as
        // good as upright: 100 pixels times 10 rows make 1000.
        Rasterizer rasterizer(radius < 1e6 ? CRect(-600, -600, 600, 600) : CRect(0, -5, 200, 5));
        rasterizer.SetTolerance(0.02);
        rasterizer.Add(circle);
        // The factor matters: at a radius of 300 it adds about 79 pixels, more than the 38 or so
        // that the tolerance allows.
        const double area =
            radius < 1e6 ? std::numbers::pi * radius * radius * 1.00028 : 1000; // four cubics bulge so much
        EXPECT_NEAR(AreaOf(rasterizer), area, 0.02 * (radius < 1e6 ? 2 * std::numbers::pi * radius : 20));
    }
}

TEST(Rasterizer, TheInsideOfALargeShapeComesAsRuns) {
    int varied = 0;
    Holding({{10.5, 10}, {990.5, 10}, {900.5, 900}, {100.5, 900}}, {0, 0, 1000, 1000})
        .Sweep([&](int, std::span<const CoverSpan> spans) {
            for (const CoverSpan& span : spans)
                varied += span.covers ? span.length : 0;
        });
    // The shape is 890 rows high and 800 to 980 pixels wide, so fewer than three pixels a row with
    // covers of their own shows that the inside came as runs.
    EXPECT_LT(varied, 3 * 890);
}

TEST(Rasterizer, AReceiverMaySweepAgainOrThrow) {
    const CRect      page(0, 0, 900, 300);
    const Rasterizer outer = Holding(RandomRing(page), page), inner = Holding(RandomRing(page), page);
    const Mask       expected = MaskOf(outer, page);
    EXPECT_THROW(inner.Sweep([](int, auto) { throw std::bad_alloc(); }), std::bad_alloc);

    Mask mask(expected.size());
    outer.SweepBatches(page, [&](std::span<const CoverSpan> spans) {
        // A full sweep of another shape comes between receiving the spans and using them. Were the
        // two sweeps to share working memory, the spans of outer could be overwritten and the mask
        // would differ.
        MaskOf(inner, page);
        RenderSpans(spans, page, mask.data(), page.Width());
    });
    EXPECT_TRUE(mask == expected);
}

TEST(Coverage, KeptSpansReplayAndIntersect) {
    const CRect page(0, 0, 400, 300);
    Coverage    both;
    for (int i = 0; i < 30; ++i) {
        const Rasterizer a = Holding(RandomRing(page), page),
                         b = Holding(RandomRing(page), page, T2DFill::EvenOdd);
        const Mask maskA = MaskOf(a, page), maskB = MaskOf(b, page);
        Mask       product(maskA.size()), got(maskA.size());
        // Multiplies two covers and divides by 255 with rounding: 255 and 128 give 32640, adding
        // 127 and 128 makes 32895, and the shift by 8 leaves 128.
        std::ranges::transform(maskA, maskB, product.begin(),
                               [](int x, int y) { return BYTE((x * y + (x * y >> 8) + 128) >> 8); });

        both.AssignIntersection(Coverage(a).GetSpans(), Coverage(b));
        both.Render({0, 0, 400, 111}, got.data(), 400);
        both.Render({0, 111, 400, 300}, got.data() + 111 * 400, 400);
        ASSERT_TRUE(got == product) << i;
    }
}

TEST(RasterizerThreads, BandsOfOneShapeAtOnce) {
    const CRect      page(0, 0, 800, 600);
    const Rasterizer rasterizer = Holding(RandomRing(page), page);
    Mask             mask(800 * 600);
    // Each band writes its own 100 rows of 800 bytes, so the threads share the rasterizer but no
    // byte of the mask.
    ParallelFor(6, [&](int band) {
        rasterizer.Render({0, band * 100, 800, band * 100 + 100}, &mask[band * 80000], 800);
    });
    EXPECT_TRUE(mask == MaskOf(rasterizer, page));
}

TEST(RasterizerHostile, FarCornersStillCoverThePage) {
    const CRect page(0, 0, 300, 200);
    for (const double far : {2e4, 1.6e7, 3e9, 1e30, 1e300}) {
        // The first two shapes cover whole pixels of the page, all 300 by 200 and then the top 100
        // rows, so their sums are exact. The third has a side on the diagonal, which leaves 200 *
        // 200 / 2 and a little room for rounding.
        EXPECT_EQ(AreaOf(Holding({{-10, -10}, {far, -10}, {-10, 1000}}, page)), 60000) << far;
        EXPECT_EQ(AreaOf(Holding({{-far, -far}, {far, -far}, {far, 100}, {-far, 100}}, page)), 30000) << far;
        EXPECT_NEAR(AreaOf(Holding({{0, 0}, {far, far}, {0, far}}, page)), 20000, 2) << far;
    }
}

TEST(RasterizerHostile, WildPathsAndClipsLeaveItSound) {
    const double wild[]  = {NAN,        HUGE_VAL, -HUGE_VAL, 1e308, -1e308, 4194302, -4194302,
                            4194301.99, 1e-320,   0,         7.3,   55,     90};
    const CRect  clips[] = {{0, 0, 100, 100},
                            {},
                            {50, 50, 10, 10},
                            {INT32_MIN, INT32_MIN, INT32_MAX, INT32_MAX},
                            {INT32_MAX - 9, INT32_MIN, INT32_MAX, INT32_MIN + 9},
                            {4194200, -4194302, 4194302, -4194200}};
    const auto   point   = [&] {
        return T2DDblPoint(wild[dice() % std::size(wild)], wild[dice() % std::size(wild)]);
    };
    Rasterizer rasterizer;
    for (int i = 0; i < 1500; ++i) {
        const CRect clip = clips[i % std::size(clips)];
        T2DDblCurve curve;
        for (int count = dice() % 5; count > 0; --count)
            dice() % 3 || clip.left == INT32_MIN ? curve.AddLine(point())
                                                 : curve.AddCubic(point(), point(), point());
        rasterizer.Reset(clip);
        rasterizer.Add(curve, i % 7 ? T2DLtGeneral() : T2DLtScale(point().x));
        // A mask takes a byte per pixel, so the widest clip is swept in a piece of 302 by 50. With
        // an empty clip the part is larger than the clip.
        const CRect part = clip.left == INT32_MIN ? CRect(4194000, 0, 4194302, 50)
                           : clip.IsRectEmpty()   ? CRect(0, 0, 60, 60)
                                                  : clip;
        ASSERT_TRUE(MaskOf(rasterizer, part) == WithoutAvx2([&] { return MaskOf(rasterizer, part); })) << i;
    }
    // The corner with NaN has to be left out and its neighbours joined, which leaves a square of
    // 10 by 10. The rasterizer is the one that went through the rounds above.
    const T2DDblPoint square[] = {{1, 1}, {NAN, 5}, {11, 1}, {11, 11}, {1, 11}};
    rasterizer.Reset(clips[0]);
    rasterizer.Add(square, 5);
    EXPECT_EQ(AreaOf(rasterizer), 100);
}

} // namespace
