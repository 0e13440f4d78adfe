/*
 * Pins the colours that gradient and plasma fills give to single pixels. Entry runs a fill's span
 * generator for one pixel and ExpectEntries compares the grey it gets with a table, while
 * DifferenceFromCairo draws a whole map and sets it against Cairo's rendering of the same stops
 * and geometry. CornerColour does for corner fills what Entry does for others, but keeps all
 * channels. The plasma tests hold generated maps to fixed bytes. Several cases use huge, empty or
 * unusable settings, where colours must stay clamped or nothing may be drawn.
 */
#include "platform/pixels/PixelServices.h"
#include "src/fills/pictures/Plasma.h"
#include "tests/fills/Samples.h"
#include "tests/support/Cairo.h"

#include <cmath>
#include <numbers>

namespace test {
namespace {

// From black to white, the table entry that a pixel took
int Entry(const CFill& fill, int x, int y) {
    // One pixel is generated without a map, so coordinates in the thousand millions cost nothing.
    // The low byte is enough because black, grey and white have equal channels.
    DWORD colour = 0;
    fill.Prepare({}, SpanFormat::Bgra, {x, y, x + 1, y + 1})->Generate(&colour, nullptr, x, y, 1);
    return BYTE(colour);
}

struct Expected {
    int x, y, entry;
};

void ExpectEntries(const CFill& fill, std::initializer_list<Expected> table) {
    for (const auto [x, y, entry] : table)
        EXPECT_EQ(Entry(fill, x, y), entry) << NameOf(fill) << " at " << x << ", " << y;
}

// The largest difference in any channel. Cairo colours the middle of a pixel, we its corner.
int DifferenceFromCairo(const CFillGradient& fill, cairo_pattern_t* pattern,
                        const T2DLtGeneral& patternToPixels) {
    for (const CColourIntPair& stop : fill.GetColourIntPairs()) {
        const DWORD rgb = stop.GetColour()->GetRGB();
        cairo_pattern_add_color_stop_rgb(pattern, stop.GetValue() / 1e4, RedOf(rgb) / 255.0,
                                         GreenOf(rgb) / 255.0, BlueOf(rgb) / 255.0);
    }
    // Cairo wants the way from pixels back to the pattern, hence the inverse. The half-pixel shift
    // evens out the sampling points: for pixel 10 Cairo asks at 10.5 and lands on 10.
    const T2DLtGeneral   m = (patternToPixels + T2DLtTranslate(0.5, 0.5)).GetInverse();
    // cairo_matrix_t goes by columns (xx, yx, xy, yy, x0, y0), so m21 comes before m12.
    const cairo_matrix_t matrix{m.m11, m.m21, m.m12, m.m22, m.m13, m.m23};
    cairo_pattern_set_matrix(pattern, &matrix);

    constexpr int side   = 300;
    const auto    theirs = MakeMap(side, side);
    PaintWithCairo(*theirs, pattern);

    const auto a = BytesOf(*Drawn(fill, side, side)), b = BytesOf(*theirs);
    int        most = 0;
    for (size_t i = 0; i < a.size(); ++i)
        most = std::max(most, std::abs(a[i] - b[i]));
    return most;
}

// The channels differ in every stop, so swapped channels would show in the comparison.
template <class Kind>
CPtr<Kind> MakeForCairo(bool smooth) {
    const auto fill = MakePtr<Kind>();
    fill->SetColourIntPairs(
        smooth ? MakeStops({{RGB(250, 0, 40), 0}, {RGB(120, 130, 0), 5000}, {RGB(0, 20, 120), 10000}})
               : MakeStops({{RGB(255, 0, 40), 0}, {RGB(0, 255, 200), 10000}}));
    fill->SetSmoothDraw(smooth);
    return fill;
}

// The smooth road asks the stops only every fourth pixel, which rounds off the bend at the middle stop.
int AllowedDifference(bool smooth) { return smooth ? 4 : 2; }

TEST(GradientShapes, LinearAgreesWithCairo) {
    const std::pair<CPoint, CPoint> axes[] = {{{40, 0}, {260, 0}},
                                              {{260, 9}, {30, 9}},
                                              {{0, 250}, {0, 60}},
                                              {{50, 200}, {190, 90}},
                                              {{210, 60}, {120, 230}}};
    for (const auto& [start, end] : axes)
        for (bool smooth : {false, true})
            for (bool repeat : {false, true}) {
                const auto fill = MakeForCairo<CFillLinear>(smooth);
                fill->SetControls(start, end);
                fill->SetRepeat(repeat);
                cairo_pattern_t* pattern = cairo_pattern_create_linear(start.x, start.y, end.x, end.y);
                // Repeating means running back and forth: with the axis from 40 to 260, pixel 270
                // takes the colour of pixel 250.
                cairo_pattern_set_extend(pattern, repeat ? CAIRO_EXTEND_REFLECT : CAIRO_EXTEND_PAD);
                EXPECT_LE(DifferenceFromCairo(*fill, pattern, {}), AllowedDifference(smooth))
                    << start.x << smooth << repeat;
            }
}

TEST(GradientShapes, CirclesAndSkewedEllipsesAgreeWithCairo) {
    for (const T2DLtGeneral& shape :
         {T2DLtGeneral(T2DLtScale(0.13)), T2DLtScale(0.2, 0.09) + T2DLtShearX(0.7) + T2DLtRotate(2500)})
        for (bool smooth : {false, true}) {
            // With a radius of 130 the circle ends inside the 300-pixel map, so the flat colour
            // beyond it is compared too.
            const T2DLtGeneral placed = shape + T2DLtTranslate(140.25, 160);
            const auto         fill   = MakeForCairo<CFillEllipse>(smooth);
            fill->SetControls({0, 0}, {1000, 0}, {0, 1000});
            fill->Transform(placed);
            EXPECT_LE(DifferenceFromCairo(*fill, cairo_pattern_create_radial(0, 0, 0, 0, 0, 1000), placed),
                      AllowedDifference(smooth))
                << smooth;
        }
}

// 500 of 1000 is 127.5 and becomes 127; even the end point at 1000 gives 254, and 255 shows only
// past it.
TEST(GradientShapes, LinearStepsAreTruncated) {
    ExpectEntries(CFillLinear(),
                  {{-5, 0, 0}, {0, 7, 0}, {500, 900, 127}, {1000, 0, 254}, {1001, 0, 255}, {1005, 0, 255}});
}

TEST(GradientShapes, ALongLinearGradientReachesItsLastColourAndDoesNotTurn) {
    for (const bool smooth : {false, true})
        for (const int length : {5000, 66000, 300000, 1000000000}) {
            CFillLinear fill;
            fill.SetSmoothDraw(smooth);
            fill.SetControls({-1000, 0}, {double(length) - 1000, 0});
            const auto expect = [&](std::initializer_list<Expected> table) {
                for (const auto [x, y, entry] : table)
                    EXPECT_NEAR(Entry(fill, x, y), entry, 1) << length << smooth << " at " << x << ", " << y;
            };
            expect({{-1500, 0, 0}, {length / 2 - 1000, 7, 127}, {length - 1001, 0, 255}, {length, 0, 255}});
            fill.SetRepeat(true);
            // One and a half lengths from the start, the mirrored run is back at the middle.
            expect({{length / 2 - 1000, 7, 127}, {length + length / 2 - 1000, 0, 127}});

            const int fifth = length / 5; // across the gradient all is one colour
            fill.SetControls({0, 0}, {3. * fifth, 4. * fifth});
            // The axis is five fifths long. Projected onto its direction (3, 4) / 5, the first
            // point gives (-6 + 16) / 5 = 2 fifths and the second (12 - 2) / 5 = 2, so both sit at
            // 0.4 of the way: 0.4 * 255 = 102.
            expect({{-2 * fifth, 4 * fifth, 102}, {4 * fifth, -fifth / 2, 102}});
        }
}

// Start and end coincide, which leaves no length to divide by. The expected entries are those of
// an axis one pixel long: clamped outside, and under repeat 0 at even and 255 at odd pixels, even
// two thousand million pixels away.
TEST(GradientShapesHostile, AShortLinearGradientDoesNotWrapFarAway) {
    for (bool smooth : {false, true}) {
        CFillLinear fill;
        fill.Add(CRGBColour(0x808080), 5000);
        fill.SetSmoothDraw(smooth);
        fill.SetControls({0, 0}, {0, 0});
        ExpectEntries(
            fill,
            {{-2000000000, 0, 0}, {-8300, 0, 0}, {0, 5, 0}, {2, 0, 255}, {2100, 0, 255}, {8300, 0, 255}});
        fill.SetRepeat(true);
        ExpectEntries(fill, {{-2000000001, 0, 255}, {-8300, 0, 0}, {2101, 0, 255}, {2000000000, 0, 0}});
    }
}

TEST(GradientShapes, ATransparencyNeverRepeats) {
    CTransparencyLinear fade;
    fade.SetControls({10, 0}, {20, 0});
    fade.SetRepeat(true);
    const auto map = Drawn(fade, 40, 1, 8);
    // Mirrored, pixels 0 and 30 would show 0 and 255; the values expected here are the clamped
    // ends.
    EXPECT_EQ(At(*map, 0, 0), 255u);
    EXPECT_NEAR(At(*map, 15, 0), 127.5, 1);
    EXPECT_EQ(At(*map, 30, 0), 0u);
}

TEST(GradientShapes, OnlyTheRectangleIsWritten) {
    const auto map = MakeMap(20, 20, 32, Order::Cmyk, true);
    // The right edge of 30 lies beyond the 20-pixel map and must be clipped. So far from the
    // middle the fill is white, which in Cmyk order is 0, while alpha is 255.
    CFillRadial().Draw(map.get(), {}, {5, 6, 30, 9}, nullptr);
    for (int y = 0; y < 20; ++y)
        for (int x = 0; x < 20; ++x) {
            const bool inside = x >= 5 && y >= 6 && y < 9;
            ASSERT_EQ(At(*map, x, y), inside ? 0 : untouchedWord);
            ASSERT_EQ(At(*map->GetAlpha(), x, y), inside ? 255 : untouched);
        }
}

TEST(GradientShapes, ARadialFillStaysACircle) {
    CFillRadial fill;
    fill.Transform(T2DLtScale(3, 0.5));
    // The middle moves to 1500, 250 and the expected radius is 250. The point 63, 84 off the
    // middle is 105 away, like the two on the axes: 105 / 250 * 255 = 107.1.
    ExpectEntries(fill,
                  {{1500, 250, 0}, {1605, 250, 107}, {1500, 145, 107}, {1563, 334, 107}, {1760, 250, 255}});
}

TEST(GradientShapes, ConicalSteps) {
    // Entries follow the angle from straight up, the same on both sides: 45 degrees of 180 give
    // 64. At the centre no angle exists, and the middle entry 128 is expected.
    ExpectEntries(CFillConical(), {{500, 400, 0},
                                   {500, 600, 255},
                                   {600, 500, 128},
                                   {400, 500, 128},
                                   {600, 400, 64},
                                   {400, 400, 64},
                                   {600, 600, 191},
                                   {500, 500, 128},
                                   {513, 400, 10},
                                   {700, 450, 108}});
}

TEST(GradientShapes, ConicalFollowsTheAngle) {
    for (bool smooth : {false, true}) {
        CFillConical fill;
        // Grey 0x80 is 128 / 255 = 0.502, so a stop at 5020 leaves the ramp from black to white
        // straight.
        fill.Add(CRGBColour(0x808080), 5020);
        fill.SetSmoothDraw(smooth);
        fill.SetControls({0, 0}, {300, -400});
        for (int degrees = -180; degrees < 180; degrees += 7) {
            // Zero degrees is the direction of the control point at 300, -400, where the ramp
            // starts; it reaches 255 on the opposite side.
            const double angle = std::atan2(-4, 3) + degrees * std::numbers::pi / 180;
            EXPECT_NEAR(Entry(fill, int(900 * std::cos(angle)), int(900 * std::sin(angle))),
                        std::abs(degrees) * 255.0 / 180, smooth ? 1 : 3);
        }
    }
}

TEST(GradientShapes, SquareSteps) {
    // The larger of the two distances decides: 760, 240 is 260 from the middle both ways, and 260
    // / 500 * 255 = 132.6 rounds to 133.
    ExpectEntries(
        CFillSquare(),
        {{500, 500, 0}, {500, 2, 254}, {2, 500, 254}, {760, 240, 133}, {999, 999, 254}, {1001, 500, 255}});

    CFillSquare smooth;
    smooth.Add(CRGBColour(0x808080), 5020);
    smooth.SetSmoothDraw(true);
    ExpectEntries(smooth, {{500, 500, 0}, {400, 530, 51}, {530, 900, 204}, {-90000, 0, 255}});
}

template <class Kind>
DWORD CornerColour(bool tiled, int u, int v) {
    Kind fill;
    fill.SetDefaultControls({0, 255, 255, 0});
    fill.SetTiled(tiled);
    DWORD colour = 0;
    fill.Prepare({}, SpanFormat::Rgba, {u, v, u + 1, v + 1})->Generate(&colour, nullptr, u, v, 1);
    return colour;
}

TEST(GradientShapes, CornersMixByTheClosedFormulas) {
    for (int v = 0; v < 256; v += 51)
        for (int u = 0; u < 256; u += 51) {
            const double s = u / 256.0, t = v / 256.0;
            const DWORD  four = CornerColour<CFillFourColour>(false, u, v); // red, green, blue, yellow
            EXPECT_NEAR(RedOf(four), 255 * (1 - s), 1);
            EXPECT_NEAR(GreenOf(four), 255 * (s * (1 - t) + (1 - s) * t), 1);
            EXPECT_NEAR(BlueOf(four), 255 * s * t, 1);
            // Past this diagonal a point is outside the triangle, where colours are clamped and
            // the formulas no longer hold.
            if (u + v > 255)
                continue;
            const DWORD three = CornerColour<CFillThreeColour>(false, u, v); // magenta, yellow, cyan
            EXPECT_NEAR(RedOf(three), 255 * (1 - t), 1);
            EXPECT_NEAR(GreenOf(three), 255 * (s + t), 1);
            EXPECT_NEAR(BlueOf(three), 255 * (1 - s), 1);
        }
}

TEST(GradientShapes, CornersClampOrMirrorOutside) {
    // Clamping to the triangle moves a point straight back to the diagonal: 200 + 100 is 45 too
    // much, so each loses 23. Mirroring reflects at the edges, 260 to 250, and at the diagonal,
    // where 200, 100 becomes 255 - 100, 255 - 200.
    const struct {
        DWORD (*colour)(bool, int, int);
        bool   tiled;
        CPoint outside, inside;
    } cases[] = {{CornerColour<CFillThreeColour>, false, {200, 100}, {177, 77}},
                 {CornerColour<CFillThreeColour>, false, {255, 255}, {127, 127}},
                 {CornerColour<CFillThreeColour>, false, {-20, 300}, {0, 255}},
                 {CornerColour<CFillThreeColour>, true, {-10, 0}, {10, 0}},
                 {CornerColour<CFillThreeColour>, true, {260, 0}, {250, 0}},
                 {CornerColour<CFillThreeColour>, true, {200, 100}, {155, 55}},
                 {CornerColour<CFillFourColour>, false, {300, -10}, {255, 0}},
                 {CornerColour<CFillFourColour>, true, {300, -10}, {210, 10}}};
    for (const auto& [colour, tiled, outside, inside] : cases)
        EXPECT_EQ(colour(tiled, outside.x, outside.y), colour(false, inside.x, inside.y))
            << outside.x << ", " << outside.y;
}

TEST(Plasma, TheMapsThatDocumentsExpect) {
    const auto five = MakeMap(5, 5, 8), four = MakeMap(4, 4, 8);
    ASSERT_TRUE(GeneratePlasmaMapUnscaled({1, 40}, five.get()));
    EXPECT_EQ(BytesOf(*five), (std::vector<BYTE>{42,  0,   0, 0,  88, 0,  151, 149, 174, 255, 0,   47, 101,
                                                 183, 255, 0, 69, 1,  92, 73,  81,  154, 1,   109, 48}));
    // The same seed gives the same pattern again, although the map was used before. Here scaling
    // takes one off every value but 0: 42 becomes 41 and 255 becomes 254.
    ASSERT_TRUE(GeneratePlasmaMap({1, 40}, five.get()));
    EXPECT_EQ(BytesOf(*five), (std::vector<BYTE>{41,  0,   0, 0,  87, 0,  150, 148, 173, 254, 0,   46, 100,
                                                 182, 254, 0, 68, 0,  91, 72,  80,  153, 0,   108, 47}));
    ASSERT_TRUE(GeneratePlasmaMapUnscaled({1, 40}, four.get()));
    EXPECT_EQ(BytesOf(*four),
              (std::vector<BYTE>{97, 1, 115, 117, 183, 101, 255, 255, 155, 135, 200, 255, 88, 1, 154, 48}));
    EXPECT_FALSE(GeneratePlasmaMap({}, MakeMap(1, 9, 8).get()));
}

TEST(Plasma, TheFillTilesItsOwnSeedsMap) {
    CFillFractal fill;
    fill.SetResolution(4);
    fill.SetControls({2, 2}, {4, 2}, {2, 0});
    const auto other = BytesOf(*Drawn(fill, 8, 8));
    fill.SetSeed(1);
    EXPECT_NE(BytesOf(*Drawn(fill, 8, 8)), other);
    // One tile spans four pixels, a cell for each, and matches the 4 by 4 map of the test above.
    // Pixel 0, 1 is its fifth byte, 183; pixel 6, 6 wraps to 2, 2, which is 200.
    EXPECT_NEAR(BYTE(At(*Drawn(fill, 8, 8), 0, 1)), 183, 1);
    EXPECT_NEAR(BYTE(At(*Drawn(fill, 8, 8), 6, 6)), 200, 1);
}

TEST(PlasmaHostile, ImpossibleResolutionsDrawNothing) {
    CFillFractal fill;
    fill.SetGrain(2000000000);
    // Only 2 is usable here; with the others, even 1 and 4097, the pixel keeps its untouched
    // value.
    for (int cells : {-5, 0, 1, 2, 4097, 65535}) {
        fill.SetResolution(cells);
        EXPECT_EQ(At(*Drawn(fill, 4, 4), 0, 0) == untouchedWord, cells != 2) << cells;
    }
}

} // namespace
} // namespace test
