/*
 * Compares text drawn as glyph runs with the same text drawn as outlines. Lettering fixes the
 * font, the scale and the size of the target, so that the switch alone makes the difference. Runs
 * snap to whole pixels, which the first test measures; pens, edges, distortions and some
 * transforms must make the target fall back to outlines, and there the two have to agree exactly.
 */
#include "Target.h"
#include "tests/support/LineKinds.h"

namespace test {
namespace {

// Ten units to the pixel
struct Lettering : Target {
    explicit Lettering(bool runs, const T2DLtGeneral& world = {}) : Target({90, 40}) {
        SetGlyphRunsEnabled(runs);
        SetViewTransform(T2DLtScale(0.1));
        SetWorldTransform(world);
    }

    TovixPixels::View Write(CPoint at, const CGDIBrush& brush = {}, const CDWordArray* widths = nullptr,
                            const CGDIPen* pen = nullptr) {
        const CGDIFont font(u"Liberation Sans", -250);
        DrawTextPos(at, u"HOw", {}, &brush, pen, &font, widths, 0, false);
        return View();
    }
};

TEST(GlyphRuns, StartOnAWholePixel) {
    EXPECT_EQ(Distance(Lettering(true).Write({50, 300}), Lettering(false).Write({50, 300})), 0);
    // 53 units are 5.3 pixels and 297 are 29.7, so the run snaps to (5, 30), where the outlines of
    // the reference start.
    EXPECT_EQ(Distance(Lettering(true).Write({53, 297}), Lettering(false).Write({50, 300})), 0);
    EXPECT_GT(Distance(Lettering(false).Write({53, 297}), Lettering(false).Write({50, 300})), 40);
}

TEST(GlyphRuns, PaintOverlapsOnceAndNothingWithoutWidth) {
    const CGDIBrush   half(COLORREF(0), 128);
    const CDWordArray tight{10, 10, 10}, none{0, 0, 0};
    const Target      blank({90, 40});
    // One black coat at alpha 128 takes white to 127, a distance of 128; overlaps painted twice
    // would reach about 192.
    for (const bool runs : {true, false})
        EXPECT_NEAR(Distance(Lettering(runs).Write({50, 300}, half, &tight), blank.View()), 128, 1);
    EXPECT_EQ(Distance(Lettering(true).Write({50, 300}, half, &none), blank.View()), 0);
}

TEST(GlyphRuns, GiveWayToOutlines) {
    const CGDIPen pen(COLORREF(0), 10);
    const CPoint  between(53, 297);
    EXPECT_EQ(Distance(Lettering(true).Write(between, {}, nullptr, &pen),
                       Lettering(false).Write(between, {}, nullptr, &pen)),
              0);
    // The first world mirrors, and its 900 units bring the letters back onto the 90 pixels; the
    // second slants them.
    for (const T2DLtGeneral& world : {T2DLtGeneral(-1, 0, 900, 0, 1, 0), T2DLtGeneral(1, 0.3, 0, 0, 1, 0)})
        EXPECT_EQ(Distance(Lettering(true, world).Write(between), Lettering(false, world).Write(between)), 0);

    Lettering forced(true);
    forced.SetDrawTextAsVector(true);
    EXPECT_EQ(Distance(forced.Write(between), Lettering(false).Write(between)), 0);
    EXPECT_FALSE(Lettering(true, T2DLtRotate(TCAngle(3000))).CheckNeedToOutputTextAsVector(nullptr, nullptr));
}

TEST(GlyphRuns, GiveWayToEdgesAndDistortions) {
    struct Slant : RenderTargetDistortion {
        bool IsDistortFills() const override { return false; }
        bool IsDistortLineStyles() const override { return true; }
        void DistortPolyPolygon(T2DPolyPolygon& shape, double) const override {
            shape.Transform(T2DLtShearX(0.3));
        }
    };
    const CGDIBrush edged(CFillSolid::GetStockBlack(), nullptr, MakeInkStroke(30).get());
    const auto      write = [&](bool runs, bool bent) {
        Lettering target(runs);
        if (bent)
            target.PushDistortion(Kernel::MakePtr<Slant>());
        return target.Write({53, 297}, bent ? CGDIBrush() : edged);
    };
    for (const bool bent : {false, true}) {
        EXPECT_EQ(Distance(write(true, bent), write(false, bent)), 0);
        // Without this check, an edge or a distortion that had no effect at all would pass the
        // comparison above.
        EXPECT_GT(Distance(write(true, bent), Lettering(false).Write({53, 297})), 100) << bent;
    }
}

} // namespace
} // namespace test
