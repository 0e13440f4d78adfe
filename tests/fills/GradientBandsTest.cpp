/*
 * Checks how gradients are cut into flat polygons, each with one colour, against what the same
 * fills draw as pixels. MakeShapes supplies stretched and turned gradients, GetPolyPolygons fills
 * a Bands with outlines and colours, and Bands::At tells which colour would show at a point. The
 * tests sample a coarse grid of points for wrong colours and for holes, and count the bands.
 */
#include "tests/fills/Samples.h"

namespace test {
namespace {

const CRect area(-3000, 2000, 97000, 82000);

// Polygon groups and colours run in parallel, so items[band] is painted with colours[band]. At
// returns a pointer that the colours own, good only while the Bands lives.
struct Bands {
    T2DOutline  outline;
    BandColours colours;

    // What shows at a point when they are painted from the last to the first; null: nothing
    const CColour* At(CPoint point) const {
        // Later bands are painted first, so the first band that holds the point is the one left on
        // top.
        for (size_t band = 0; band < colours.size(); ++band) {
            const T2DPolyPolygon& polygons = outline.items[band].polygons;
            // Even-odd rule: a point within an outer ring and its hole flips twice and counts as
            // outside.
            bool                  inside   = false;
            for (int i = 0; i < std::ssize(polygons.counts); ++i)
                inside ^= polygons.points.GetPolygon(i, polygons.counts).IsPointInside(point);
            if (inside)
                return colours[band].get();
        }
        return nullptr;
    }
};

std::vector<CPtr<CFill>> MakeShapes() {
    std::vector<CPtr<CFill>> shapes = {MakePtr<CFillLinear>(), MakePtr<CFillEllipse>(),
                                       MakePtr<CFillConical>(), MakePtr<CFillSquare>()};
    for (const auto& fill : shapes)
        fill->Transform(T2DLtScale(70, 50) + T2DLtRotate(-2000) + T2DLtTranslate(20000, 4000));
    return shapes;
}

TEST(GradientBands, ShowWhatThePixelsShow) {
    const CPoint         corners[] = {{-3000, 2000}, {97000, 2000}, {-3000, 82000}, {-3000, 2000}};
    const T2DPolyPolygon triangle(T2DArrayPoint(corners, 4));
    for (const auto& fill : MakeShapes()) {
        SCOPED_TRACE(NameOf(*fill));
        fill->SetShade(20);
        Bands whole, clipped;
        fill->GetPolyPolygons(&whole.outline, whole.colours, area, 128, false, nullptr);
        fill->GetPolyPolygons(&clipped.outline, clipped.colours, &triangle, 128, false, nullptr);

        const auto map = MakeMap(1000, 830);
        fill->Draw(map.get(), T2DLtScale(0.01), nullptr);
        for (int y = 33; y < 820; y += 61)
            for (int x = 7; x < 960; x += 59) {
                // With a slope of -0.8 and x ending in 37, the slanted edge never passes at a
                // multiple of 100, so no sample lies on it and inside is never in doubt.
                const CPoint point(x * 100 + 37, y * 100);
                ASSERT_TRUE(whole.At(point));
                ASSERT_NEAR(RedOf(whole.At(point)->GetRGB()), BYTE(test::At(*map, x, y)), 7)
                    << x << ", " << y;
                ASSERT_EQ(clipped.At(point) != nullptr, triangle.points.IsPointInside(point))
                    << x << ", " << y;
            }
    }
}

TEST(GradientBands, FewStepsOrOneColourLeaveNoHoles) {
    const T2DPolyPolygon polygon(area);
    for (const auto& fill : MakeShapes())
        for (int steps : {-1, 2, 5, 16}) {
            if (steps == 16)
                static_cast<CFillGradient&>(*fill).SetColourIntPairs(MakeStops({{red, 0}}));
            Bands bands;
            fill->GetPolyPolygons(&bands.outline, bands.colours, &polygon, steps, true, nullptr);
            for (int y = 3011; y < 82000; y += 2900)
                for (int x = 13; x < 97000; x += 3100) {
                    ASSERT_TRUE(bands.At({x, y})) << NameOf(*fill) << steps;
                    ASSERT_TRUE(bands.At({x, y})->IsCMYKPreferred());
                }
        }
}

TEST(GradientBands, Counts) {
    const auto count = [](const CFill& fill, const CRect& rect, int steps) {
        Bands bands;
        fill.GetPolyPolygons(&bands.outline, bands.colours, rect, steps, false, nullptr);
        return bands.outline.GetSize();
    };
    const CRect around(-500, -500, 1500, 1500);
    EXPECT_EQ(count(CFillLinear(), around, 2), 4);
    EXPECT_EQ(count(CFillLinear(), around, 7), 8);
    // The rectangle ends at -100, before the gradient starts at 0, so one colour covers it.
    EXPECT_EQ(count(CFillLinear(), {-900, 0, -100, 50}, 8), 1);
    EXPECT_EQ(count(CFillLinear(), around, 2000000000), 258); // equal steps merge
    EXPECT_EQ(count(CFillConical(), around, 4), 3);
    EXPECT_EQ(count(CFillEllipse(), around, 4), 5);
    EXPECT_EQ(count(CFillFractal(), around, 4), 0);
}

} // namespace
} // namespace test
