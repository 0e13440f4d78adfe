// Fills and transparencies on a render target
#include "platform/base/Processor.h"
#include "src/bitmaps/LtBitmap.h"
#include "src/bitmaps/MemoryBitmap.h"
#include "src/colour/CMYKColour.h"
#include "src/colour/GDIColourTransform.h"
#include "src/fills/pictures/Plasma.h"
#include "src/rendertarget/ColourRamp.h"
#include "tests/rendertarget/Target.h"
#include "tests/support/Profiles.h"

#include <TovixGDI/Fills.h>

#include <agg_color_rgba.h>
#include <agg_gradient_lut.h>

#include <random>

using namespace test;

namespace {

using Stops = std::vector<std::pair<COLORREF, int>>;

// Builds a fill or transparency from stops and control points. The default stops are cleared
// first, and the new ones are pushed straight into the list instead of through Add, so a test can
// hand over stops that are out of order or share a position.
template <class Kind, class... Controls>
Kernel::CPtr<Kind> Make(const Stops& stops, Controls... controls) {
    const auto fill = Kernel::MakePtr<Kind>();
    fill->Clear();
    for (const auto& [colour, position] : stops)
        fill->GetColourIntPairs().push_back({CRGBColour(colour), position}); // as they come
    fill->SetControls(T2DDblPoint(controls)...);
    return fill;
}

// Positions count up to 10000, the end of the gradient, so 5000 is halfway.
const Stops blackToWhite{{0, 0}, {0xFFFFFF, 10000}};

// Paints the whole of a 64 by 64 target that starts out black with alpha zero. An alpha of zero
// afterwards therefore means that the brush painted nothing there, which the tests below rely on.
// Either fill or transparency may be null.
TovixPixels::View Drawn(const CFill* fill, const CFill* transparency = nullptr,
                        BitmapRenderPixelFormat::Type format = Rgba) {
    Target target({64, 64}, format);
    target.Clear(Translucent(0, 0));
    target.PaintAll(CGDIBrush(fill, transparency));
    return target.View();
}

TEST(TargetFills, GradientsFollowTheirFormulas) {
    const CPoint centre(30, 20), first(50, 30), second(25, 45);
    // A point is taken apart into a parts of the first axis and b of the second: a = (25x + 5y) /
    // 550 and b = (-10x + 20y) / 550, where 550 = 20 * 25 + 5 * 10. The end of the first axis,
    // (20, 10), gives a = 1 and b = 0, so it lies on the rim, at 1.
    const auto   inEllipse = [](double x, double y) { // by the inverse of the axes (20, 10) and (-5, 25)
        return std::hypot(25 * x + 5 * y, -10 * x + 20 * y) / 550;
    };
    // The second list adds a middle stop that lies almost on the straight line from black to
    // white, so the same formulas hold for two stops and for three.
    for (const Stops& stops : {blackToWhite, Stops{{0, 0}, {0x808080, 5000}, {0xFFFFFF, 10000}}}) {
        const struct {
            Kernel::CPtr<CFill>                   fill, transparency;
            // Zero is the first control point and 1 the end of the gradient. For the linear kind
            // this is the projection on the axis (20, 10), whose squared length is 500.
            std::function<double(double, double)> place; // from the centre
        } cases[] = {
            {Make<CFillLinear>(stops, centre, first), Make<CTransparencyLinear>(stops, centre, first),
             [](double x, double y) { return (20 * x + 10 * y) / 500; }},
            {Make<CFillRadial>(stops, centre, first), Make<CTransparencyRadial>(stops, centre, first),
             [](double x, double y) { return std::hypot(x, y) / std::sqrt(500); }},
            {Make<CFillEllipse>(stops, centre, first, second),
             Make<CTransparencyEllipse>(stops, centre, first, second), inEllipse},
        };
        for (const auto& [fill, transparency, place] : cases) {
            const auto greys = Drawn(fill.get()), faded = Drawn(nullptr, transparency.get());
            const auto inks = Drawn(fill.get(), transparency.get(), Cmyka);
            for (int y = 0; y < 64; ++y)
                for (int x = 0; x < 64; ++x) {
                    // Ten right and five down from the centre, the linear case gives (200 + 50) /
                    // 500 = 0.5, a level of 127.5. The clamp stands for the end colours that go on
                    // beyond the control points.
                    const double level  = 255 * std::clamp(place(x - centre.x, y - centre.y), 0.0, 1.0);
                    // Where the formula is clamped the end colour itself is due, so just one step
                    // of rounding is allowed; in between, the ramp may be off by a little more.
                    const double within = level == 0 || level == 255 ? 1 : 3;
                    ASSERT_NEAR(PixelOf(greys, x, y)[1], level, within) << x << ' ' << y;
                    ASSERT_NEAR(PixelOf(faded, x, y)[3], level, within) << x << ' ' << y;
                    // Transparency must not depend on the pixel format or on whether there is a
                    // fill beside it, so these alphas have to match exactly.
                    ASSERT_EQ(PixelOf(inks, x, y)[4], PixelOf(faded, x, y)[3]);
                }
        }
    }
}

TEST(TargetFills, WorkedPixelsAndGradientsWithoutExtent) {
    const CPoint origin(10, 10), end(20, 10);
    // Returns -1 for an unpainted pixel, because a green of 0 could just as well be painted black.
    const auto   green = [](const Kernel::CPtr<CFill>& fill, int x) {
        const Pixel pixel = PixelOf(Drawn(fill.get()), x, 10);
        return pixel[3] ? pixel[1] : -1;
    };
    EXPECT_EQ(green(Make<CFillLinear>(blackToWhite, origin, end), 15), 127);
    // With just two stops their positions do not count. Pixel 11 is a tenth of the way, before the
    // first stop at 2000, and yet it gets 24, about a tenth of 255.
    EXPECT_EQ(green(Make<CFillLinear>({{0, 2000}, {0xFFFFFF, 8000}}, origin, end), 11), 24);
    // A linear gradient without length becomes a hard edge: the first colour at the point itself,
    // the last one a pixel further on. A radial one without a radius and an ellipse with a
    // collapsed axis paint nothing.
    EXPECT_EQ(green(Make<CFillLinear>(blackToWhite, origin, origin), 10), 0);
    EXPECT_EQ(green(Make<CFillLinear>(blackToWhite, origin, origin), 11), 255);
    EXPECT_EQ(green(Make<CFillRadial>(blackToWhite, origin, origin), 10), -1);
    // Three equal stops at one position leave no distance to divide by; their colour still fills
    // everything.
    EXPECT_EQ(green(Make<CFillLinear>(Stops(3, {0x4000, 500}), origin, end), 15), 0x40);
    EXPECT_EQ(green(Make<CFillLinear>({}, origin, end), 15), -1);
    EXPECT_EQ(green(Make<CFillEllipse>(blackToWhite, origin, end, origin), 15), -1);

    const auto inks = Make<CFillLinear>({}, origin, end);
    inks->Add(CCMYKColour(MakeKymc(200, 0, 0, 0)), 0);
    inks->Add(CCMYKColour(MakeKymc(0, 0, 0, 100)), GradientEnd);
    inks->GetColourIntPairs().back().SetAlpha(55);
    const CTransparencyFlat half(128);
    // Pixel 15 is halfway from 10 to 20, so the inks are 200 / 2 = 100 and 100 / 2 = 50, and the
    // alpha is (255 + 55) / 2 = 155. The flat transparency below makes that 155 * 128 / 255 = 78,
    // in either format.
    EXPECT_EQ(PixelOf(Drawn(inks.get(), nullptr, Cmyka), 15, 0), (Pixel{100, 0, 0, 50, 155}));
    EXPECT_EQ(PixelOf(Drawn(inks.get(), &half, Cmyka), 15, 0), (Pixel{100, 0, 0, 50, 78}));
    EXPECT_EQ(PixelOf(Drawn(inks.get(), &half), 15, 0)[3], 78);
}

TEST(TargetFills, BeyondTheEndsLieTheStopsListedFirstAndLast) {
    const struct {
        Stops stops;
        int   before, middle, beyond;
    } cases[] = {
        {{{0xC0C0C0, 10000}, {0x101010, 0}, {0x808080, 5000}}, 0xC0, 0x80, 0x80},
        {{{0xC0C0C0, 10000}, {0x404040, 0}}, 0xC0, 0x80, 0x40},
        {{{0x101010, 0}, {0x808080, 10}, {0x808080, 10000}}, 0x10, 0x80, 0x80}, // too close for the ramp
    };
    // The gradient covers 32 pixels, so of the columns tested below 5 lies before it, 32 exactly
    // in its middle and 60 beyond it.
    const CPoint start(16, 0), end(48, 0);
    for (const auto& [stops, before, middle, beyond] : cases) {
        const auto greys = Drawn(Make<CFillLinear>(stops, start, end).get());
        const auto faded = Drawn(nullptr, Make<CTransparencyLinear>(stops, start, end).get(), Cmyka);
        for (const auto& [x, level] : {std::pair(5, before), {32, middle}, {60, beyond}}) {
            EXPECT_EQ(PixelOf(greys, x, 9)[1], level) << x;
            EXPECT_EQ(PixelOf(faded, x, 9)[4], level) << x;
        }
    }
}

TEST(TargetFills, TheRampIsThatOfAgg) {
    std::mt19937 random(1);
    for (int round = 0; round < 50; ++round) {
        ColourIntPairs                                         stops;
        agg::gradient_lut<agg::color_interpolator<agg::rgba8>> theirs;
        // Steps of at least 1 keep the positions rising without duplicates. The first is at most
        // 2999 and the second at most 7999, so there are two stops or more to interpolate between.
        for (int position = random() % 3000; position <= GradientEnd; position += 1 + random() % 5000) {
            // One random word feeds both tables: the low three bytes are the colour, the top byte
            // is the alpha.
            const DWORD word = random();
            stops.Add({Translucent(word & 0xFFFFFF, word >> 24), position});
            theirs.add_color(position * 0.0001,
                             agg::rgba8(RedOf(word), GreenOf(word), BlueOf(word), word >> 24));
        }
        theirs.build_lut();
        const ColourRamp ours = MakeColourRamp(stops, SpanFormat::Rgba, nullptr);
        for (int i = 0; i < 256; ++i)
            ASSERT_EQ(ours[i].GetRgba(), RGB(theirs[i].r, theirs[i].g, theirs[i].b) | DWORD(theirs[i].a)
                                                                                          << 24);
    }
}

TEST(TargetFills, OtherKindsLookAsTheyDrawThemselves) {
    // A COLORREF has red in its lowest byte, so this runs from blue through green to red.
    const Stops  three{{0xFF0000, 0}, {0x00FF00, 5000}, {0x0000FF, 10000}};
    const CPoint centre(30, 30), first(60, 35), second(25, 5);

    const std::string   profile = pressProfile;
    CGDIColourTransform press;
    press.SetDestinationProfile(CString(profile.begin(), profile.end()), true);

    const auto corners = Kernel::MakePtr<CFillFourColour>();
    corners->SetDefaultControls({0, 0, 64, 64});
    const Kernel::CPtr<CFill> fills[] = {Make<CFillConical>(three, centre, first),
                                         Make<CFillSquare>(three, centre, first, second), corners};
    for (const auto& fill : fills) {
        // The fill's own Draw is the reference here. The target must give the very same bytes, in
        // RGB, in inks and in inks through a colour transform.
        CMemoryBitmap own(64, 64, 32, Kernel::ColourOrder::Bgr);
        ASSERT_TRUE(fill->Draw(&own, {}, nullptr));
        EXPECT_EQ(Distance(Drawn(fill.get()), own), 0);

        Target ownInks({64, 64}, Cmyka);
        ASSERT_TRUE(fill->Draw(ownInks.GetBitmap().get(), {}, nullptr));
        EXPECT_EQ(Distance(Drawn(fill.get(), nullptr, Cmyka), ownInks.View()), 0);

        Target managed({64, 64}, Cmyka);
        managed.SetColourTransform(&press);
        managed.PaintAll(CGDIBrush(fill.get(), nullptr));
        // Draws over the unmanaged inks left from the comparison above, so the fill has to replace
        // them completely.
        ASSERT_TRUE(fill->Draw(ownInks.GetBitmap().get(), {}, &press));
        EXPECT_EQ(Distance(managed.View(), ownInks.View()), 0);
    }

    const auto    fading = Make<CTransparencyConical>(blackToWhite, centre, first);
    CMemoryBitmap levels(64, 64, 8, Kernel::ColourOrder::Grey);
    ASSERT_TRUE(fading->Draw(&levels, {}, nullptr));
    // The alpha is the last channel in both formats, hence back(); it must equal the grey level
    // that the transparency draws by itself.
    for (const auto format : bothFormats)
        EXPECT_EQ(PixelOf(Drawn(nullptr, fading.get(), format), 9, 40).back(), *levels.GetBits({9, 40}));
}

TEST(TargetFills, WithoutAProfileASquareFillMixesTheInksThatALinearOneDoes) {
    const Stops  blackToRed{{0, 0}, {RGB(255, 0, 0), GradientEnd}};
    const CPoint centre(0, 0), right(50, 0), below(0, 50);
    const auto   square = Make<CFillSquare>(blackToRed, centre, right, below);
    const auto   linear = Make<CFillLinear>(blackToRed, centre, right);
    square->GetColourIntPairs().back().SetAlpha(55);
    linear->GetColourIntPairs().back().SetAlpha(55);

    // Pixel 10 is a fifth of the way to 50 for both kinds, so the alpha, for one, should be near
    // 255 - 200 / 5 = 215.
    const Pixel mixed    = PixelOf(Drawn(square.get(), nullptr, Cmyka), 10, 0);
    const Pixel expected = PixelOf(Drawn(linear.get(), nullptr, Cmyka), 10, 0);
    for (size_t channel = 0; channel < expected.size(); ++channel)
        EXPECT_NEAR(mixed[channel], expected[channel], 2) << channel;
}

TEST(TargetFills, PlasmaRepeatsItsMap) {
    // The control points span a square from 0 to 32 both ways. With a resolution of 32 one cell of
    // the map falls on one pixel, and the target shows the map twice across and twice down.
    const CPoint centre(16, 16), right(32, 16), top(16, 0);
    const auto   fill         = Make<CFillFractal>(blackToWhite, centre, right, top);
    const auto   transparency = Make<CTransparencyFractal>(blackToWhite, centre, right, top);
    fill->SetResolution(32);
    transparency->SetResolution(32);
    const auto map = GetPlasma({fill->GetSeed(), fill->GetGrain()}, 32, true);

    const auto greys = Drawn(fill.get()), inks = Drawn(fill.get(), transparency.get(), Cmyka);
    for (int y = 0; y < 64; y += 3)
        for (int x = 0; x < 64; ++x) {
            // Pixel (40, 33) reads cell 1 * 32 + 8 = 40. The ramp from black to white turns the
            // level into an equal grey, or an equal alpha for the transparency.
            const int level = (*map)[y % 32 * 32 + x % 32];
            ASSERT_NEAR(PixelOf(greys, x, y)[0], level, 2);
            ASSERT_NEAR(PixelOf(inks, x, y)[4], level, 2);
        }
    // Extreme resolutions must not fail: zero still gives black, and one too large to build a map
    // for leaves the pixel unpainted.
    fill->SetResolution(0);
    EXPECT_EQ(PixelOf(Drawn(fill.get()), 5, 5), black);
    fill->SetResolution(INT_MAX);
    EXPECT_EQ(PixelOf(Drawn(fill.get()), 5, 5)[3], 0);
}

// A gradient of one colour goes span by span through the table.
TEST(TargetFills, TheShortPathOfPlainColourGivesTheTablesBytes) {
    std::mt19937 random(2);
    for (const auto blend : {BitmapRenderBlendFormat::Opaque, BitmapRenderBlendFormat::Alpha})
        for (const bool avx2 : {false, true}) {
            // The same triangles are tried with and without AVX2. The loop ends with true, so the
            // last call allows it again.
            AllowAvx2(avx2);
            Target plain({90, 60}, Rgba, blend), general({90, 60}, Rgba, blend);
            for (Target* target : {&plain, &general}) {
                // Only a strip of the target gets this translucent colour, so the triangles cross
                // different backdrops.
                target->Clear(Translucent(0x123456, 100), {30, 0, 51, 60});
                target->SetViewTransform(T2DLtScale(0.1));
            }
            for (int i = 0; i < 40; ++i) {
                const auto       point    = [&] { return CPoint(int(random() % 900), int(random() % 600)); };
                const auto       triangle = Path({point(), point(), point()});
                const CRGBColour colour   = Translucent(random() & 0xFFFFFF, i % 4 ? random() % 256 : 255);
                CFillLinear      flat;
                flat.Clear();
                // A single stop makes the gradient one plain colour, though it is still a gradient
                // fill to the target, unlike the solid one.
                flat.Add(colour, 0);
                const CFillSolid solid(colour);
                const CGDIBrush  solidBrush(&solid, nullptr), flatBrush(&flat, nullptr);
                plain.DrawPolygon(triangle, &solidBrush, nullptr);
                general.DrawPolygon(triangle, &flatBrush, nullptr);
                // Comparing after each triangle stops at the first one that differs, before later
                // ones can cover it.
                ASSERT_EQ(Distance(plain.View(), general.View()), 0);
            }
        }
}

TEST(TargetFills, EnlargedTilesAreSmoothAndASinglePictureIsWhereItAsksForIt) {
    const auto picture = Kernel::MakePtr<CLtBitmap>(CSize(2, 2), 24);
    picture->Clear(0xFFFFFF);
    const CRect left(0, 0, 1, 2);
    picture->Clear(0, &left);
    for (const auto& [tiled, smooth, filter] : {std::tuple(false, false, FilterType::Nearest),
                                                {true, false, FilterType::Nearest},
                                                {false, true, FilterType::Nearest},
                                                {false, false, FilterType::Triangle}}) {
        CFillBitmap fill;
        fill.SetBitmapForFill(picture);
        fill.SetSmoothDraw(smooth);
        fill.SetFilterType(filter);
        // Centre, right and top put one tile on 0 to 64 both ways, the same area as the single
        // picture, so the cases differ only in smoothing.
        tiled ? fill.SetControlsForTiling({32, 32}, {64, 32}, {32, 0})
              : fill.SetControlsForNonTiling(CRect(0, 0, 64, 64));
        const TovixPixels::View drawn    = Drawn(&fill);
        int                     steepest = 0;
        for (int x = 1; x < 64; ++x)
            steepest = std::max(steepest, std::abs(PixelOf(drawn, x, 32)[1] - PixelOf(drawn, x - 1, 32)[1]));
        // Each picture pixel covers 32 target pixels. Unsmoothed, black meets white in one step of
        // 255; smoothed, the change spreads to roughly 255 / 32 = 8 a pixel. Comparing the two
        // conditions also demands the hard step in the first case.
        EXPECT_EQ(steepest < 20, tiled || smooth || filter != FilterType::Nearest) << steepest;
    }
}

TEST(TargetFillsHostile, WildControlPointsPaintWithinTheStops) {
    // Two positions lie outside the gradient as well, so control points and stops are wild at
    // once.
    const Stops greys{{0x404040, 0}, {0x606060, -7}, {0x808080, INT_MAX}};
    for (const double wild : {1e300, -1e300, 1e-300, std::nan(""), HUGE_VAL}) {
        const T2DDblPoint         origin(0, 0), far(wild, 3), other(1, wild);
        const Kernel::CPtr<CFill> fills[] = {
            Make<CFillLinear>(greys, far, origin), Make<CFillRadial>(greys, origin, far),
            Make<CFillEllipse>(greys, other, far, origin), Make<CFillFractal>(greys, origin, far, other)};
        for (const auto& fill : fills) {
            const Pixel pixel = PixelOf(Drawn(fill.get()), 9, 9);
            // Painting nothing is a valid answer to such points, but a painted pixel has to stay
            // between the darkest and the lightest stop.
            EXPECT_TRUE(pixel[3] == 0 || (pixel[0] >= 0x40 && pixel[0] <= 0x80));
        }
    }
}

} // namespace
