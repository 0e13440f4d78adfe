/*
 * Paints through clips pushed on a small target and checks the result by inked area or single
 * pixels. Plain clip rectangles add up, while clip areas cut each other down, with hard or
 * feathered edges. Each test sets up clips, paints, and then reads back. Feathered areas are
 * popped before the pixels are read, since they are held as groups until then.
 */
#include "tests/rendertarget/Target.h"

#include <algorithm>

using namespace test;
using RenderTargetFillMode::Alternate, RenderTargetFillMode::Winding;

namespace {

// Each triangle is half of the 40 by 40 page, 800 pixels, and the two share a quarter of it, 400.
const T2DPolyPolygon upperLeft(Path({{0, 0}, {40, 0}, {0, 40}}));
const T2DPolyPolygon upperRight(Path({{0, 0}, {40, 0}, {40, 40}}));

// A square within a square, both the same way round
T2DPolyPolygon MakeFrame() {
    // Alternate leaves the inner 20 by 20 square as a hole, Winding fills it.
    T2DPolyPolygon frame(CRect(0, 0, 40, 40));
    return frame += CRect(10, 10, 30, 30);
}

TEST(TargetClips, RectanglesAddUpAndPaintTheirOverlapOnce) {
    Target target, copy;
    target.PushClipRect({0, 0, 20, 20});
    target.PushClipRect({10, 10, 30, 30});
    // Alpha 51 of 255 is 0.2, so painting the overlap twice would show. The union is 400 + 400 -
    // 100 = 700.
    target.PaintAll(CGDIBrush(COLORREF(0), 51));
    EXPECT_NEAR(target.GetInkedArea(), 700 * 0.2, 1e-6);
    // This one only touches the right edge of the second rectangle and still counts. The next lies
    // within the bounds of both together but meets neither.
    EXPECT_TRUE(target.IsRectInClip({30, 25, 35, 35}));
    EXPECT_FALSE(target.IsRectInClip({25, 0, 35, 8}));

    // An empty rectangle is still a clip and lets nothing through.
    copy.PushClipRect({});
    copy.PaintAll();
    EXPECT_EQ(copy.GetInkedArea(), 0);
    // Replaces the empty rectangle; were it kept, the pop below would remove it and leave both
    // copied ones.
    copy.SetClipRectsFrom(&target);
    copy.PopClipRect(); // the oldest
    copy.SetDeviceClipRect({-5, -5, 25, 99});
    EXPECT_EQ(copy.GetDeviceClipRect(), CRect(0, 0, 25, 40));
    copy.PaintAll();
    EXPECT_EQ(copy.GetInkedArea(), 15 * 20);
}

TEST(TargetClips, AreasNarrowEachOtherEachByItsOwnRule) {
    using Area = std::pair<T2DPolyPolygon, RenderTargetFillMode::Type>;
    // Its bounds overlap those of upperLeft, but the shapes don't meet: one needs x + y of 45 or
    // more, the other 40 or less.
    const T2DPolyPolygon lowerRight(Path({{40, 5}, {40, 40}, {5, 40}}));
    const struct {
        std::vector<Area> areas;
        double            left;
    } cases[] = {
        {{{upperLeft, Alternate}}, 800},
        {{{upperLeft, Alternate}, {upperLeft, Winding}}, 800},
        {{{upperLeft, Alternate}, {upperRight, Alternate}}, 400},
        {{{upperLeft, Alternate}, {CRect(0, 20, 40, 40), Alternate}}, 200},
        {{{MakeFrame(), Alternate}, {upperLeft, Winding}}, 600},
        {{{MakeFrame(), Winding}, {upperLeft, Alternate}}, 800},
        {{{upperLeft, Alternate}, {lowerRight, Alternate}, {upperRight, Alternate}}, 0},
        {{{CRect(0, 0, 9, 9), Alternate}, {CRect(20, 20, 30, 30), Alternate}}, 0},
        {{{{}, Alternate}}, 0},
    };
    // The frame under Alternate loses the half of its hole that lies in upperLeft, so 800 - 200 =
    // 600 remain. An area without polygons blocks everything.
    for (const auto& [areas, left] : cases) {
        Target target;
        for (const auto& [polygons, mode] : areas)
            target.PushClipArea(polygons, {mode});
        target.PaintAll();
        EXPECT_NEAR(target.GetInkedArea(), left, 0.2);
        for (size_t i = 0; i < areas.size(); ++i)
            target.PopClipArea();
        target.PaintAll();
        EXPECT_EQ(target.GetInkedArea(), 1600);
    }
}

TEST(TargetClips, AnAreaStaysWhereItWasPushed) {
    Target target;
    // The small device clip must not crop the area for good: once widened, the whole half-size
    // triangle shows, 20 * 20 / 2 = 200.
    target.SetDeviceClipRect({0, 0, 5, 5});
    target.PushWorldTransform(T2DLtScale(0.5));
    target.PushClipArea(upperLeft, {});
    target.PopWorldTransform();
    target.PaintAll();
    target.SetDeviceClipRect({0, 0, 40, 40});
    target.PaintAll();
    EXPECT_NEAR(target.GetInkedArea(), 200, 0.2);
}

// The ramp is a Gaussian's, cut off at two deviations on both sides of its middle.
TEST(TargetClips, ASoftEdgeFadesInsideTheOutlineAtAnyZoom) {
    for (const int feather : {24, 60000})
        for (const auto format : bothFormats)
            for (const double depth : {-0.1, 0.1, 0.3, 0.5, 0.7, 0.9, 1.1}) {
                // Whole pixels keep the outline on a pixel boundary, so the centre of pixel 0 lies
                // inside + 0.5 from it.
                const int inside = int(depth * feather);
                Target    target({3, 3}, format);
                target.Clear(Translucent(0, 0));
                target.SetViewTransform(T2DLtScale(feather / 1000.) + T2DLtTranslate(-inside, 0));
                // The other edges must stay further off than one ramp: at 24 pixels the scale is
                // 0.024, which puts the top edge 120 pixels away.
                target.PushClipArea(CRect(0, -5000, 9000, 5000), {.featherWidth = 1000});
                target.PaintAll();
                target.PopClipArea();

                // For feather 24 and depth 0.3, inside is 7, 7.5 / 24 gives -0.75 deviations, and
                // the expected alpha is about 54.
                const double deviations = std::clamp(((inside + 0.5) / feather - 0.5) * 4, -2.0, 2.0);
                const double expected   = 0.5 + std::erf(deviations / M_SQRT2) / std::erf(M_SQRT2) / 2;
                EXPECT_NEAR(target.At(0, 1).back(), 255 * expected, 3) << feather << ' ' << depth;
            }
}

TEST(TargetClips, SoftAndHardAreasWorkTogether) {
    Target target;
    target.PushClipArea(upperRight, {});
    target.PushClipArea(CRect(0, 0, 40, 40), {.featherWidth = 8});
    target.PaintAll();
    target.PopClipArea();
    EXPECT_EQ(target.At(25, 15), black);
    EXPECT_EQ(target.At(15, 25), white);
    // The centres of rows 3 and 4 lie half a pixel either side of the ramp's middle at 4, so their
    // values add up to full.
    EXPECT_NEAR(target.At(20, 3)[0] + target.At(20, 4)[0], 255, 2);

    Target fine;
    fine.SetViewTransform(T2DLtScale(0.01));
    // At this scale the feather is 0.4 pixel and the edge comes out hard: exactly 10 by 10 pixels,
    // even with the area still pushed.
    fine.PushClipArea(CRect(0, 0, 1000, 1000), {.featherWidth = 40}); // less than half a pixel
    fine.PaintAll();
    EXPECT_EQ(fine.GetInkedArea(), 100);
}

// What a rubber takes away is what a brush paints, though soft areas are groups. Clips and groups may be
// popped in any order.
TEST(TargetClips, ARubberReachesBeneathSoftAreas) {
    for (const auto format : bothFormats) {
        Target painted({40, 40}, format), erased({40, 40}, format);
        for (Target* const page : {&painted, &erased}) {
            const bool erases = page == &erased;
            page->Clear(Translucent(0, 0));
            page->PushBlendBackground({});
            // Filled before any area is pushed, so that the rubber has an opaque page to cut into.
            if (erases)
                page->PaintAll();
            page->PushClipArea(upperLeft, {});
            page->PushClipArea(CRect(0, 0, 40, 40), {.featherWidth = 12});
            page->PushClipArea(CRect(5, 0, 45, 40), {.featherWidth = 12});
            page->PaintAll(Blending(0, erases ? Fill::Erase : Fill::Normal));
            // The group closes while the three areas pushed inside it are still open.
            page->PopBlendBackground(false);
            for (int area = 0; area < 3; ++area)
                page->PopClipArea();
        }
        // A pixel painted to alpha 64 must be left at 191 by the rubber, also where both ramps
        // overlap.
        for (int y = 0; y < 40; ++y)
            for (int x = 0; x < 40; ++x)
                EXPECT_NEAR(painted.At(x, y).back() + erased.At(x, y).back(), 255, 2) << x << ' ' << y;
        // The corner lies outside upperLeft, so a leftover clip would keep it from filling.
        painted.PaintAll(); // nothing is left open
        EXPECT_EQ(painted.At(39, 39).back(), 255);
    }
}

} // namespace
