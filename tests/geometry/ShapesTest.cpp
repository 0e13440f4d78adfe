/*
 * Holds curves, polygons, clips, lengths and line outlines against answers worked out by a second
 * route or by hand. OnCubic evaluates a curve directly, DistanceTo measures how far a point is
 * from a polyline, and Holds decides what a set of rings covers, so flattening and clipping are
 * not judged by their own results. The random shapes come from one generator shared by the tests,
 * so what a test gets depends on which tests ran before it in the same process. The last test
 * feeds in extreme numbers and for the most part asks only that the calls return.
 */
#include "TovixGDI/Geometry.h"

#include <gtest/gtest.h>

#include <numbers>
#include <random>

namespace {

using Points = std::vector<CPoint>;

std::mt19937 dice(1);

// Coordinates run from 0 to size - 1. The braces fix the order, so x takes the first number and y
// the second.
CPoint AnyPoint(int size) { return {int(dice() % size), int(dice() % size)}; }

T2DArrayPoint ArrayOf(const Points& points) { return {points.data(), int(points.size())}; }

// By Bernstein's polynomials
T2DDblPoint OnCubic(const std::vector<T2DDblPoint>& p, double t) {
    // The four weights add up to 1. At t = 0 only the first is left and at t = 1 only the last, so
    // the curve starts and ends on its outer points.
    const double s = 1 - t, a = s * s * s, b = 3 * s * s * t, c = 3 * s * t * t, d = t * t * t;
    return {a * p[0].x + b * p[1].x + c * p[2].x + d * p[3].x,
            a * p[0].y + b * p[1].y + c * p[2].y + d * p[3].y};
}

// Works for whole and for fractional points alike. A line of fewer than two points has no segment
// and is infinitely far away.
template <class Line>
double DistanceTo(const Line& line, T2DDblPoint point) {
    double least = HUGE_VAL;
    for (size_t i = 1; i < line.size(); ++i)
        least = std::min(least, T2DLine(line[i - 1], line[i]).SegmentDistance(point));
    return least;
}

// By the angle that the rings sweep out
bool Holds(const T2DPolyPolygon& rings, T2DFill fill, T2DDblPoint point) {
    double swept = 0;
    rings.ForEachPolygon([&](std::span<const CPoint> ring) {
        for (size_t i = 0; i < ring.size(); ++i) {
            // The last point is joined to the first, so a ring may be open or closed: a repeated
            // first point adds an angle of 0.
            const T2DVector a(point, ring[i]), b(point, ring[(i + 1) % ring.size()]);
            // The signed angle at which the point sees this edge. Round a whole ring these add up
            // to 2 pi for each time it goes round the point, and to 0 if the point is outside.
            swept += std::atan2(a.x * b.y - a.y * b.x, a.x * b.x + a.y * b.y);
        }
    });
    const long winding = std::lround(swept / (2 * std::numbers::pi));
    // A ring that runs the other way gives a negative number, so an odd one is found by != 0 and
    // not by == 1.
    return fill == T2DFill::Winding ? winding != 0 : winding % 2 != 0;
}

TEST(Curve, RandomCubicsStayWithinToleranceAndInsideTheirBox) {
    for (int i = 0; i < 200; ++i) {
        T2DDblCurve curve;
        curve.StartCurve(AnyPoint(10000));
        curve.AddCubic(AnyPoint(10000), AnyPoint(10000), AnyPoint(10000));
        T2DArrayDblPoint flat;
        curve.ExpandAdaptive(&flat, 10);
        ASSERT_LT(flat.size(), 50u);
        // The order is left, right, top, bottom.
        T2DDblRect box(flat[0].x, flat[0].x, flat[0].y, flat[0].y);
        for (int step = 0; step <= 500; ++step) {
            // The curve is sampled more finely than it was flattened, so a bulge between two
            // points of flat would be noticed.
            const T2DDblPoint point = OnCubic(curve.points, step / 500.0);
            ASSERT_LE(DistanceTo(flat, point), 10);
            box |= point;
        }
        const T2DDblRect ours = curve.GetBBox();
        // Samples 1/500 apart can just miss an extreme, hence 0.2 of play for the four sides
        // together.
        ASSERT_LT(std::abs(ours.left - box.left) + std::abs(ours.right - box.right) +
                      std::abs(ours.top - box.top) + std::abs(ours.bottom - box.bottom),
                  0.2);
    }
}

TEST(Curve, OnlyWhatLiesBeyondTheWidenedClipBecomesAChord) {
    T2DCurve curve;
    curve.StartCurve({150, 0});
    // The curve starts and ends at x = 150 and bulges to the right, so no part comes nearer to the
    // clip, which ends at x = 100.
    curve.AddCubic({900, 0}, {900, 100}, {150, 100});
    curve.SetIsClosed(true);
    const CRect   clip(0, 0, 100, 100);
    T2DArrayPoint flat, whole;
    curve.ExpandToDevice(&whole, 1, 60, nullptr);
    // Widened by 60 the clip reaches x = 160 and takes in the ends, so the curve must be flattened
    // in full. Widened by 40 it stops at 140, and the chord with the closing point is enough.
    curve.ExpandToDevice(&flat, 1, 60, &clip);
    EXPECT_EQ(flat, whole);
    curve.ExpandToDevice(&flat, 1, 40, &clip);
    EXPECT_EQ(flat, (Points{{150, 0}, {150, 100}, {150, 0}}));
}

TEST(Curve, PolyCurvesKeepTheirPolygonsAndSharedOnesStayUntouched) {
    const auto rectangle = Kernel::MakePtr<T2DPolyCurve>();
    rectangle->AddRect({0, 0, 4, 2});
    EXPECT_TRUE(rectangle->IsRect() && rectangle->IsClosed());

    T2DPolyPolyCurve all;
    all.Add(rectangle);
    all.Add(Kernel::MakePtr<T2DPolyCurve>());
    // The second count asks for 99 points where two are left; the outline below must show 2.
    const std::vector counts{2, 99};
    all.GetAt(1)->AddCurves(ArrayOf({{0, 9}, {5, 9}, {1, 1}, {2, 2}}), &counts);
    // The rectangle is still held outside, so the transform has to work on a copy of it. Its own
    // box must stay as it was.
    all.Transform(T2DLtScale(10));
    EXPECT_EQ(rectangle->GetBBox(), CRect(0, 0, 4, 2));

    T2DOutline outline;
    all.ExpandAdaptive(&outline, 1);
    EXPECT_TRUE(outline.IsClosed(0) && !outline.IsClosed(1));
    EXPECT_EQ(outline.GetAt(1).counts, (std::vector{2, 2}));
    EXPECT_EQ(outline.GetBBox(), CRect(0, 0, 50, 90));
}

TEST(Clip, IntersectionsAgreeWithTheFillRulesAtSamplePoints) {
    for (int i = 0; i < 100; ++i) {
        T2DArrayPoint rings[2];
        for (T2DArrayPoint& ring : rings) {
            // The comparison adds 1 for the first ring. For i % 10 of 0 or 1 both are rectangles,
            // for 2 only the first is, and otherwise neither starts as one.
            if (i % 10 < 2 + (&ring == rings))
                ring.AppendRect({AnyPoint(100000), AnyPoint(100000)}, true);
            // A rectangle stays as it is, while other rings are filled up with random points to
            // nine, whose edges will mostly cross.
            while (ring.size() < 5 || (!ring.IsRect() && ring.size() < 9))
                ring.push_back(AnyPoint(100000));
            ring.AddClose();
        }
        // The remainders by 2 and by 3 go through all four pairs of fill rules in every six
        // rounds.
        const T2DFill first   = i % 2 ? T2DFill::Winding : T2DFill::EvenOdd,
                      second  = i % 3 ? T2DFill::Winding : T2DFill::EvenOdd;
        // The first shape is also where the result goes, so Intersect must not write there before
        // it has finished reading.
        T2DPolyPolygon common = rings[0];
        const bool     any    = T2DShapeMan::Intersect(common, first, rings[1], second, &common);
        ASSERT_EQ(any, common.IsClosed());
        for (int sample = 0; sample < 100; ++sample) {
            const CPoint point = AnyPoint(100000);
            // Corners of the result are whole numbers, so its edges may shift a little. Points
            // within 3 of an edge prove nothing and are passed over.
            if (DistanceTo(rings[0], point) < 3 || DistanceTo(rings[1], point) < 3)
                continue;
            // The result is always read by the even-odd rule, whichever rules its sources had.
            ASSERT_EQ(Holds(common, T2DFill::EvenOdd, point),
                      Holds(rings[0], first, point) && Holds(rings[1], second, point))
                << i;
            ASSERT_EQ(rings[0].IsPointInside(point), Holds(rings[0], T2DFill::EvenOdd, point));
        }
    }
}

TEST(Polygon, OrientTurnsHolesTheOtherWay) {
    T2DPolyPolygon rings;
    // The third rectangle lies in the second, and the first, given mirrored, lies in the third.
    // Depths of 2, 0, 1 and 0 make only the third a hole, whatever direction they were added in.
    for (const CRect& rect :
         {CRect(30, 30, 20, 40), CRect(100, 0, 0, 100), CRect(0, 0, 50, 50), CRect(200, 0, 300, 100)})
        rings += rect;
    rings.Orient(1);
    std::vector<bool> clockwise;
    rings.ForEachPolygon([&](std::span<const CPoint> p) {
        // Compares the directions of the first two edges. With y downward, a positive cross
        // product is a turn to the right, which is clockwise.
        clockwise.push_back((p[1].x - p[0].x) * (p[2].y - p[1].y) > (p[1].y - p[0].y) * (p[2].x - p[1].x));
    });
    EXPECT_EQ(clockwise, (std::vector{true, true, false, true}));
}

TEST(Polygon, CleaningKeepsCornersSpikesAndClosure) {
    const Points  points{{0, 0},   {0, 0}, {5, 0}, {10, 0}, {20, 0}, {10, 0},
                        {10, 10}, {0, 1}, {0, 0}, {0, 0},  {7, 7}};
    T2DArrayPoint array = ArrayOf(points);
    std::vector   counts{9, 2};
    // Without a tolerance only the repeated point at the start goes, so 9 becomes 8. The second
    // polygon keeps its two points.
    array.Clean(1, 0, &counts);
    EXPECT_EQ(counts, (std::vector{8, 2}));
    // Now the points along the straight edge and 0, 1 next to the corner go as well. The spike out
    // to 20, 0 stays, although the line runs back over itself there.
    array.Clean(2, 1, &counts);
    EXPECT_EQ(array.GetPolygon(0, counts), (Points{{0, 0}, {20, 0}, {10, 0}, {10, 10}, {0, 0}}));
    EXPECT_EQ(array.GetPolygon(1, counts), (Points{{0, 0}, {7, 7}}));
}

TEST(Polygon, LoopsInsideTheBodyGoButOneRoundAHoleStays) {
    // A line 20 wide that turns a corner, and one that goes right round a square
    T2DArrayPoint inner = ArrayOf({{-100, 10}, {0, 10}, {-10, 0}, {-10, 100}}),
                  body  = ArrayOf({{-100, -10}, {10, -10}, {10, 100}});
    // One side followed by the other in reverse makes the closed outline of the line, the body
    // that loops are tested against.
    body.AppendReverse(inner);
    inner.CleanInnerLoops(body);
    // At the inside of the corner the side overshoots and crosses itself at -10, 10. The small
    // loop lies in the body, so that crossing takes the place of its two points.
    EXPECT_EQ(inner, (Points{{-100, 10}, {-10, 10}, {-10, 100}}));

    const T2DArrayPoint edges[] = {ArrayOf({{-200, -10}, {10, -10}, {10, 110}, {-110, 110}, {-110, -99}}),
                                   ArrayOf({{-200, 10}, {-10, 10}, {-10, 90}, {-90, 90}, {-90, -99}})};
    body                        = edges[0];
    body.AppendReverse(edges[1]);
    // Each side crosses itself where the line meets its own start, but these loops go round the
    // hole in the middle and must be left alone.
    for (const T2DArrayPoint& edge : edges) {
        T2DArrayPoint cleaned = edge;
        cleaned.CleanInnerLoops(body);
        EXPECT_EQ(cleaned, edge);
    }
}

TEST(CurveMetrics, FindsPointsByLength) {
    const CPoint    path[] = {{0, 0}, {30, 0}, {30, 0}, {30, -40}};
    // The two points are closed at first; appending must move the closing segment to the new end.
    // The lengths are then 30, 0, 40 and 50, and without the empty one 120 in all.
    T2DCurveMetrics metrics(path, 2, true);
    metrics.Append(path + 2, 2);
    metrics.RemoveZeroLengthSegments();
    EXPECT_EQ(metrics.GetLength(), 120);
    EXPECT_EQ(metrics.GetLength(1), 40);
    CPoint point;
    double angle = 0, distance = 0;
    // A distance of 30 falls exactly on the corner, and the angle is that of the segment which
    // starts there, going up.
    EXPECT_TRUE(metrics.GetDataAtDistance(&point, &angle, 30));
    EXPECT_DOUBLE_EQ(angle, std::numbers::pi / 2);
    // 95 is 30 + 40 + 25, halfway along the closing segment of 50.
    metrics.GetDataAtDistance(&point, &angle, 95);
    EXPECT_EQ(point, CPoint(15, -20));
    // Beyond the end the last point is given, here the start again, and the angle may be left out.
    metrics.GetDataAtDistance(&point, nullptr, 1e9);
    EXPECT_EQ(point, CPoint(0, 0));

    T2DCurve circle;
    circle.AppendEllipse({10000, 10000}, 0, 36000, {0, 0}, true);
    // The nodes are the ends of the four quarters, so node 2 is half way round: pi x 10000.
    EXPECT_TRUE(T2DCurveMetrics(circle, true).GetDistanceAtNode(2, &distance));
    EXPECT_NEAR(distance, 31416, 10);
}

TEST(CurveMetrics, FindsPointsByX) {
    T2DDblCurve curve;
    curve.StartCurve({0, 0});
    // The x of the control points never falls, so each x belongs to one y and the curve can be
    // asked by x.
    curve.AddCubic({0.1, 0.9}, {0.2, 0.3}, {1, 1});
    const T2DDblCurveMetrics metrics(curve, 1e-5);
    T2DBezCurve              bezier;
    bezier.SetCubic(curve.points[0], curve.points[1], curve.points[2], curve.points[3]);
    // 0.0625 is exact in binary, so the sum reaches 1 without an error and the end of the curve is
    // tested too.
    for (double t = 0; t <= 1; t += 0.0625) {
        const T2DDblPoint point = OnCubic(curve.points, t);
        EXPECT_NEAR(metrics.GetPointAtParam(point.x).y, point.y, 1e-4);
        EXPECT_NEAR(bezier.EvaluateYFromX(point.x, 0.001), point.y, 1e-4);
    }
    EXPECT_EQ(metrics.GetPointAtParam(-1), T2DDblPoint(0, 0));
    EXPECT_EQ(metrics.GetPointAtParam(7), T2DDblPoint(1, 1));
}

TEST(Line, CrossingsClippingAndTiles) {
    T2DDblPoint crossing, from(-10, 0), to(30, 20);
    // Lines count as endless here: they meet at 5, 5, far beyond the points that define them.
    EXPECT_TRUE(T2DGeometry::Intersection({{0, 0}, {1, 1}}, {{10, 0}, {9, 1}}, &crossing));
    EXPECT_EQ(crossing, T2DDblPoint(5, 5));
    EXPECT_FALSE(T2DGeometry::Intersection({{0, 0}, {1, 1}}, {{1, 0}, {3, 2}}, &crossing));
    // At x = 20 the line is already at y = 15, so it misses the rectangle. Both ends must stay as
    // they were, for the next call starts from them.
    EXPECT_FALSE(T2DGeometry::ClipToRect(&from, &to, {20, 40, 0, 10}));
    EXPECT_TRUE(T2DGeometry::ClipToRect(&from, &to, {0, 40, 0, 10}));
    EXPECT_TRUE(from == T2DDblPoint(0, 5) && to == T2DDblPoint(10, 10));

    std::vector<CRect> tiles;
    // Ten wide with tiles of at most 9 makes two of 5, and three high with at most 2 makes rows of
    // 1 and 2: sizes are evened out, not cut from one end.
    T2DGeometry::GetTilesBySize(&tiles, {0, 0, 10, 3}, 9, 2);
    EXPECT_EQ(tiles, (std::vector<CRect>{{0, 0, 5, 1}, {5, 0, 10, 1}, {0, 1, 5, 3}, {5, 1, 10, 3}}));
    // The width is 2^32 - 1, more than an int holds, and half of it from the left is -1.
    T2DGeometry::GetTilesByCount(&tiles, {INT32_MIN, 0, INT32_MAX, 1}, 2, 1);
    EXPECT_EQ(tiles.back(), CRect(-1, 0, INT32_MAX, 1));
}

TEST(Line, BlocksTakeAStepInTheirProfileAtOnce) {
    T2DArrayDblPoint path, profile;
    path.assign({{0, 0}, {75, 0}, {100, 0}});
    // Two entries at one position make a step: the width falls at 0.5 and rises at 0.75. It must
    // not slope there.
    profile.assign({{0, 1}, {0.5, 1}, {0.5, 0.25}, {0.75, 0.25}, {0.75, 0.5}, {1, 0.5}});
    T2DLEPolygons outer, inner;
    T2DLineExpander().GenerateBlocksWithPressure(path, false, profile, 8, &outer, &inner);

    std::vector<double> widths;
    for (const T2DLEPolygon& block : outer)
        widths.insert(widths.end(), {-block.points[1].y, -block.points[2].y});
    EXPECT_EQ(widths, (std::vector<double>{8, 8, 2, 2, 4, 4}));
}

TEST(ShapesHostile, TinyAndWildShapesAnswer) {
    const int    whole[] = {INT32_MIN, INT32_MAX, 0, 1, 500};
    const double wild[]  = {NAN, HUGE_VAL, -1e308, 0, -1, 0.5};
    for (int i = 0; i < 1500; ++i) {
        const auto  number = [&] { return wild[dice() % std::size(wild)]; };
        T2DCurve    curve;
        T2DDblCurve exact;
        // The count runs from 0 to 6, so empty curves and single points are among them.
        for (int count = i % 7; count > 0; --count) {
            curve.AddLine({whole[dice() % 5], whole[dice() % 5]});
            exact.AddLine({number(), number()});
            // The kinds are random too, so a curve point may come without the others that make up
            // its cubic.
            curve.kinds.back() = exact.kinds.back() = BYTE(dice() % 4 << 4);
        }
        T2DArrayPoint points = ArrayOf(curve.points), flat;
        curve.ExpandAdaptive(&flat, number());
        // A tolerance of 0, below 0 or not a number must not make flattening run on: six points at
        // most may give no more than 2001.
        ASSERT_LE(flat.size(), 2001u);
        // The counts need not fit the points: the first may be -1 or 0, and together they may ask
        // for more than there are.
        T2DPolyPolygon polygons(points, {int(dice() % 5) - 1, 4}, true), common;
        polygons.Orient(1);
        polygons.Clean();
        T2DShapeMan::GpcPolygonClip(polygons, points, &common);
        // The points are both what is cleaned and the body it is tested against, so they change
        // while they are being read unless the call takes care of it.
        points.CleanInnerLoops(points);
        points.Clean(2, whole[i % 5]);
        points.AppendEllipse(whole[i % 5], whole[i % 4], whole[i % 3], whole[i / 5 % 5], i % 4 - 1, 0,
                             whole[i % 2], true);
        curve.AppendEllipse({number(), number()}, whole[i % 5], whole[i / 5 % 5], {}, false);
        curve.GetBBox();
        CPoint point;
        T2DCurveMetrics(points.data(), i % 2, true).GetDataAtDistance(&point, nullptr, number());
        T2DCurveMetrics(curve, i % 2).GetDataAtDistance(&point, nullptr, number());

        const T2DDblCurveMetrics metrics(exact, number());
        metrics.GetPointAtParam(number());
        T2DArrayDblPoint offset;
        T2DLineExpander(i % 3, number())
            .GenerateOffsetPolyline(metrics.GetPoints(), i % 2, number(), &offset);
        T2DBezCurve bezier;
        bezier.SetCubic({-2, 0}, {number(), number()}, {number(), 0}, {1, 1});
        bezier.EvaluateYFromX(number(), number());
    }
}

} // namespace
