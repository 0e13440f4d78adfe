// The signs and orders that every caller relies on

#include "TovixGDI/Geometry.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <numbers>
#include <random>

using std::numbers::pi;

namespace {

using Points = std::vector<CPoint>;

TEST(Conventions, PositiveAnglesTurnAnticlockwiseOnThePage) {
    // Angles are in hundredths of a degree and y grows downward, so 9000 takes 100, 0 up to 0,
    // -100. For 3000 the exact answer 86.6, -50 rounds to 87, -50.
    const std::pair<int, CPoint> turns[] = {
        {0, {100, 0}}, {9000, {0, -100}}, {18000, {-100, 0}}, {-9000, {0, 100}}, {3000, {87, -50}}};
    for (const auto& [angle, right] : turns) {
        EXPECT_EQ(T2DLtRotate(angle).ApplyTo(CPoint(100, 0)), right);
        // Two whole turns more must change nothing.
        EXPECT_EQ(T2DLtRotate(angle + 72000).ApplyTo(CPoint(100, 0)), right);
        EXPECT_EQ((T2DLtScale(2, 5) + T2DLtRotate(angle)).GetRotation().GetAngle(), angle);

        // A remainder keeps the sign in C++, so a whole turn is added first: -9000 becomes 27000,
        // or 3 pi / 2.
        const double radians = (angle + 36000) % 36000 * pi / 18000;
        // ClockwiseAngle counts the same way as T2DLtRotate: 0, -100 gives pi / 2, although that
        // turn looks anticlockwise on the page.
        EXPECT_NEAR(T2DVector(CPoint(), right).ClockwiseAngle(), radians, 0.01);
        // The second point is the centre. Moving both by 5, 7 must leave the angle alone.
        EXPECT_NEAR(T2DGeometry::CalcAngleFloat(right + CSize(5, 7), {5, 7}), radians, 0.01);
        EXPECT_NEAR(T2DVector(CPoint(), right).AntiClockwiseAngle(), angle ? 2 * pi - radians : 0, 0.01);
    }
    // The six numbers go row by row with the move last in each row: here x' = -y and y' = x.
    EXPECT_EQ(T2DLtRotate(27000), T2DLtGeneral(0, -1, 0, 1, 0, 0));
    EXPECT_EQ(T2DLtRotate::Radians(pi / 2), T2DLtRotate(9000));
    EXPECT_EQ(T2DLtRotate(-18000).GetAngle(), 18000);
    EXPECT_DOUBLE_EQ(T2DLine({0, 0}, {1, 1}).GetAngle(), pi / 4);
}

TEST(Conventions, TheLeftOperandActsFirst) {
    const T2DLtScale     twice(2);
    const T2DLtTranslate move(10, 0);
    // Scaled first, 1, 1 becomes 2, 2 and then moves to 12, 2.
    EXPECT_EQ((twice + move).ApplyTo(CPoint(1, 1)), CPoint(12, 2));
    T2DLtGeneral stack = twice;
    // AddRight makes the new part act before what is there: 1, 1 moves to 11, 1 and is then
    // doubled to 22, 2. Pushing the inverse undoes it.
    stack.AddRight(move); // a push
    EXPECT_EQ(stack.ApplyTo(CPoint(1, 1)), CPoint(22, 2));
    stack.AddRight(move.GetInverse());
    EXPECT_EQ(stack, twice);
    stack += move; // the view comes after all that was pushed
    EXPECT_EQ(stack.ApplyTo(CPoint(1, 1)), CPoint(12, 2));
    // An XFORM goes column by column, unlike the constructor with six numbers: x = 1 x 10 + 3 x
    // 100 + 5 = 315 and y = 2 x 10 + 4 x 100 + 6 = 426.
    EXPECT_EQ(T2DLtGeneral(XFORM{1, 2, 3, 4, 5, 6}).ApplyTo(CPoint(10, 100)), CPoint(315, 426));
    EXPECT_EQ(T2DLtGeneral(T2DLtGeneral(1, 2, 3, 4, 5, 6).GetXForm()), T2DLtGeneral(1, 2, 3, 4, 5, 6));
}

TEST(Conventions, RectanglesMapToFromAndStayMirrored) {
    const CRect        from(0, 0, 10, 20), mirrored(200, 100, 100, 140);
    // The target comes first, the source second. This one gives x' = 200 - 10x and y' = 100 + 2y.
    // The flag of ApplyTo decides whether left and right are put in order or stay mirrored.
    const T2DLtGeneral map(mirrored, from);
    EXPECT_EQ(map.ApplyTo(from, false), mirrored);
    EXPECT_EQ(map.ApplyTo(from, true), CRect(100, 100, 200, 140));
    EXPECT_EQ(map.GetFlip(), T2DLtScale(-1, 1));
    EXPECT_EQ(map.GetScale(), T2DLtScale(10, 2));
    EXPECT_EQ(map.ApplyTo(CSize(1, 1)), CSize(-10, 2));
    // A plain length grows by the root of the area's scale: 100 x sqrt(10 x 2) = 447.2.
    EXPECT_EQ(map.ApplyTo(100), 447);
    // The corner 10, 20 goes to 20, -10, yet the rectangle comes back in order even with false,
    // unlike the mirrored one above.
    EXPECT_EQ(T2DLtRotate(9000).ApplyTo(from, false), CRect(0, -10, 20, 0));

    const T2DLtGeneral window(CRect(0, 0, 100, 50), CRect(0, 0, 1000, 1000));
    EXPECT_EQ(window.ApplyTo(CPoint(1000, 1000)), CPoint(100, 50));
    EXPECT_EQ(window.ApplyTo(CSize(100, 200)), CSize(10, 10)); // a font's width and height

    T2DArrayPoint corners;
    T2DLtRotate(9000).ApplyTo(&corners, from);
    EXPECT_EQ(corners, (Points{{0, 0}, {0, -10}, {20, -10}, {20, 0}}));

    T2DLtGeneral three;
    // Three points and their targets fix the map: a step of 2 in x goes to 0, 4 and a step of 1 in
    // y to -3, 0, so 3, 2 lands on 10 - 3, 10 + 4.
    three.Set({1, 1}, {3, 1}, {1, 2}, {10, 10}, {10, 14}, {7, 10});
    EXPECT_EQ(three.ApplyTo(CPoint(3, 2)), CPoint(7, 14));
    // Halves round upward, for negative numbers too: -0.5 gives 0, not -1.
    EXPECT_EQ(T2DDblPoint(-0.5, 2.5).Round(), CPoint(0, 3));
    // The point is kept as fractions of the rectangle, 0.5 and 0.25, which in the mirrored one are
    // 200 - 50 and 100 + 10.
    EXPECT_EQ(T2DDblPoint(CPoint(5, 5), from).GetMappedPoint(mirrored), CPoint(150, 110));
    // The two zeros compare equal, so their hashes must agree.
    EXPECT_EQ(T2DDblPoint(0.0, 1).GetHash(), T2DDblPoint(-0.0, 1).GetHash());
}

TEST(Conventions, ArcsRunClockwiseFromTheTopAndMakeARoundedRectangle) {
    T2DArrayPoint ring;
    // Radii, start, sweep, then the centre after the -1. Here 0 is the top and angles grow
    // clockwise, so 27000 is the left end and a sweep of 9000 reaches the top.
    ring.AppendEllipse(100, 50, 27000, 9000, -1, 100, 50, false);
    EXPECT_EQ(ring.front(), CPoint(0, 50));
    EXPECT_EQ(ring.back(), CPoint(100, 0));
    // The other corners follow in clockwise order, each starting where a straight edge from the
    // last one ends, so no edge has to be added by hand.
    ring.AppendEllipse(100, 50, 0, 9000, -1, 900, 50, false);
    ring.AppendEllipse(100, 50, 9000, 9000, -1, 900, 450, false);
    ring.AppendEllipse(100, 50, 18000, 9000, -1, 100, 450, false);
    ring.AddClose();
    EXPECT_EQ(ring.GetBBox(), CRect(0, 0, 1000, 500));
    for (size_t i = 1; i < ring.size(); ++i) // always onward round the centre: it cannot cross itself
        EXPECT_GT((ring[i - 1].x - 500) * (ring[i].y - 250), (ring[i - 1].y - 250) * (ring[i].x - 500));

    T2DArrayPoint diamond;
    diamond.AppendEllipse(CRect(0, 0, 20, 10), 4);
    EXPECT_EQ(diamond, (Points{{10, 0}, {20, 5}, {10, 10}, {0, 5}, {10, 0}}));

    T2DCurve pie, whole;
    pie.AddLine({0, 0});
    // From 9000, on the right, a sweep of 13500 ends at 22500: x = -0.707 x 100 and y = 0.707 x
    // 50, rounded to -71, 35.
    pie.AppendEllipse({100, 50}, 9000, 13500, {0, 0}, false);
    EXPECT_EQ(pie.points[1], CPoint(100, 0));
    EXPECT_EQ(pie.points.back(), CPoint(-71, 35));
    EXPECT_FALSE(pie.IsClosed());
    whole.AppendEllipse({100, 50}, 0, 36000, {0, 0}, false);
    EXPECT_TRUE(whole.IsClosed());
    // A start and three points for each of four cubics.
    EXPECT_EQ(whole.points.size(), 13u);
    EXPECT_EQ(whole.GetBBox(), CRect(-100, -50, 100, 50));
}

// A turn and a move by the right side bring a picture of 40 x 30 onto the target of 30 x 40. Printing tells a
// mirror by where the first and third corners lie, and must find none here.
TEST(Conventions, QuarterTurnsPlaceAPictureUnmirrored) {
    const CRect                           picture(0, 0, 40, 30);
    const std::tuple<int, CPoint, Points> turns[] = {
        {-9000, {30, 0}, {{30, 0}, {30, 40}, {0, 40}, {0, 0}}},
        {9000, {0, 40}, {{0, 40}, {0, 0}, {30, 0}, {30, 40}}},
        {18000, {40, 30}, {{40, 30}, {0, 30}, {0, 0}, {40, 0}}}}; // looks like both mirrors
    for (const auto& [angle, move, expected] : turns) {
        // The turn acts first. For -9000, x, y becomes -y, x, so the corner 40, 0 goes to 0, 40
        // and the move by 30, 0 takes it to 30, 40.
        const T2DLtGeneral placement = T2DLtRotate(angle) + T2DLtTranslate(move.x, move.y);
        T2DArrayPoint      corners;
        placement.ApplyTo(&corners, picture);
        EXPECT_EQ(corners, expected);
        EXPECT_EQ(placement.GetRotation().GetAngle(), angle);
    }
}

// Half of a nib 10 wide is (cos, -sin) x 5: it must go round with the drawing that holds it.
TEST(Conventions, ANibTurnsWithItsDrawing) {
    const auto offset = [](TCAngle nib) { return T2DDblPoint(nib.Cos() * 5, -nib.Sin() * 5); };
    EXPECT_EQ(offset(0), T2DDblPoint(5, 0));
    EXPECT_EQ(offset(9000), T2DDblPoint(0, -5));
    for (const int turn : {9000, 3000, -12000}) {
        const T2DLtGeneral map    = T2DLtScale(3) + T2DLtRotate(turn);
        // The angle of the map's turn is added to the nib's own. The scale of 3 changes only the
        // length, hence the factor in the check below.
        const T2DDblPoint  turned = offset(4500 + map.PolarDecompose().turn.GetAngle().Get());
        EXPECT_NEAR(map.ApplyTo(offset(4500)).Distance({3 * turned.x, 3 * turned.y}), 0, 1e-12);
    }
}

// The bands of gradients are cut in a frame that lays their axis along x.
TEST(Conventions, TurningBackByAnAxisAngleLaysTheAxisAlongX) {
    // Each row has the end of an axis, its angle, and the turn that brings it back to x. For
    // 1000000, 200 the angle is 1.15 hundredths short of a whole turn, hence 35999 and 1.
    const std::tuple<CPoint, int, int> axes[] = {{{0, -1000000}, 9000, 27000},
                                                 {{1000000, 10}, 0, 0},
                                                 {{1000000, 200}, 35999, 1},
                                                 {{-1000000, 0}, 18000, 18000}};
    for (const auto& [end, hundredths, back] : axes) {
        const double radians = T2DGeometry::CalcAngleFloat(end, {});
        TCAngle      angle   = TCAngle::FromRadians(radians);
        // An angle just short of a whole turn may round up to 36000, as for 1000000, 10, and must
        // then count as 0.
        angle.Normalise();
        EXPECT_EQ(angle, hundredths);
        EXPECT_EQ(T2DLtRotate::Radians(-radians).ApplyTo(end), CPoint(1000000, 0));
        // Whole hundredths are off by up to half of one, 0.0000873 radians, which is 87.3 at a
        // distance of 1000000. The exact radians above have no such error.
        EXPECT_LT(T2DLtRotate(back).ApplyTo(T2DDblPoint(end)).Distance({1000000, 0}), 88); // half a hundredth
    }

    T2DArrayPoint circle; // the base shape of elliptical bands
    circle.AppendEllipse(1000, 1000, 0, 36000, 180, 50, 70, true);
    EXPECT_EQ(circle.size(), 181u);
    T2DLtGeneral quarter;
    // The centre stays, x shrinks to a tenth and y to a twentieth, so a radius of 1000 becomes 100
    // by 50 round 50, 70.
    quarter.Set({50, 70}, {1050, 70}, {50, 1070}, {50, 70}, {150, 70}, {50, 120});
    circle.Transform(quarter);
    EXPECT_EQ(circle.GetBBox(), CRect(-50, 20, 150, 120));
}

TEST(Conventions, APositiveOffsetGoesOutOfAClockwiseRing) {
    T2DArrayDblPoint square, out;
    square.assign({{0, 0}, {10, 0}, {10, 10}, {0, 10}, {0, 0}});
    // With closed set, the outcome repeats its first point at the end; without it the last point
    // is left off, as the two sorts of expected lists show.
    const auto offset = [&](T2DLineExpander expander, bool closed, double by) {
        expander.GenerateOffsetPolyline(square, closed, by, &out);
        Points rounded;
        for (const T2DDblPoint& point : out)
            rounded.push_back(point.Round());
        return rounded;
    };
    EXPECT_EQ(offset({}, true, 2), (Points{{-2, -2}, {12, -2}, {12, 12}, {-2, 12}, {-2, -2}}));
    // Inward, the offset edges meet at the corners, so even the rounded kind adds no arcs.
    EXPECT_EQ(offset(T2DLineExpander::Rounded, true, -2), (Points{{2, 2}, {8, 2}, {8, 8}, {2, 8}, {2, 2}}));
    const Points bevelled{{0, -2}, {10, -2}, {12, 0}, {12, 10}, {10, 12}, {0, 12}, {-2, 10}, {-2, 0}};
    EXPECT_EQ(offset(T2DLineExpander::Bevelled, false, 2), bevelled);
    // A right angle needs a mitre of sqrt(2) = 1.414. The limit of 1.4 is just below that, so the
    // corners are cut off.
    EXPECT_EQ(offset({T2DLineExpander::Mitred, 1.4}, false, 2), bevelled);

    EXPECT_GT(offset(T2DLineExpander::Rounded, true, 2).size(), 20u);
    // Here out still holds the rounded ring from the line above. Clamping a point gives the
    // nearest one of the square, which must be 2 away all round.
    for (const T2DDblPoint& point : out)
        EXPECT_NEAR(point.Distance({std::clamp(point.x, 0.0, 10.0), std::clamp(point.y, 0.0, 10.0)}), 2,
                    1e-9);
    EXPECT_EQ(T2DVector(CPoint(), CPoint(3, 1)).CWPerpendicular().AsCPoint(), CPoint(1, -3));
}

TEST(Transform, RandomOnesRecomposeInvertAndFitExactly) {
    std::mt19937 dice(1);
    const auto   any = [&] { return std::uniform_real_distribution(-5.0, 5.0)(dice); };
    for (int i = 0; i < 2000; ++i) {
        const T2DLtGeneral map(any(), any(), any(), any(), any(), any());
        const auto         parts = map.PolarDecompose();
        // The parts act from left to right. The scale works along axes that turn2 sets and its
        // inverse undoes, and only then come the mirror, the turn and the move.
        ASSERT_TRUE(
            (parts.turn2.GetInverse() + parts.scale + parts.turn2 + parts.flip + parts.turn + parts.move)
                .IsAlmostEqual(map, 1e-12));
        // The scale is never negative, as a mirror belongs in flip, and turn2 stays within 45
        // degrees either way.
        ASSERT_TRUE(parts.scale.GetX() >= 0 && parts.scale.GetY() >= 0 &&
                    std::abs(parts.turn2.GetAngle().Get()) <= 4500);
        ASSERT_TRUE((map + map.GetInverse()).IsAlmostEqual({}, 1e-8));

        // The factor is between 1 and 11, so an even scale with a turn must show no skew, no
        // mirror and no second turn.
        const T2DLtGeneral zoom = T2DLtScale(6 + any()) + T2DLtRotate::Radians(any());
        ASSERT_TRUE(zoom.PolarDecompose().turn2.IsIdentity() && zoom.GetSkew().IsIdentity() &&
                    zoom.GetFlip().IsIdentity());

        // One is added to each size so that no rectangle is empty. The page must then land on the
        // pixels exactly, without an edge lost to rounding.
        const CRect page(CPoint(dice() % 9999, 0), CSize(1 + dice() % 900000, 1 + dice() % 900000));
        const CRect pixels(0, 0, 1 + dice() % 9000, 1 + dice() % 9000);
        ASSERT_EQ(T2DLtGeneral(pixels, page).ApplyToMaxRect(page), pixels);
    }
    EXPECT_DOUBLE_EQ((T2DLtShearX(0.3) + T2DLtRotate(1234)).GetShearX(), 0.3);
}

TEST(TransformHostile, SingularAndWildOnesAnswer) {
    // The rows of the first are proportional, so its determinant is 0 up to rounding. An inverse
    // that does not exist comes back as all zeros.
    for (const T2DLtGeneral& map :
         {T2DLtGeneral(0.1, 0.3, 1, 0.2, 0.6, 1), T2DLtGeneral(0, 0, 0, 0, 0, 0),
          T2DLtGeneral(NAN, 0, 0, 0, 1, 0), T2DLtGeneral(1, 0, HUGE_VAL, 0, 1, 0)}) {
        EXPECT_FALSE(map.HasInverse());
        EXPECT_EQ(map.GetInverse(), T2DLtGeneral(0, 0, 0, 0, 0, 0));
        EXPECT_EQ(map.GetShearX(), 0);
        // These two results are not checked; the calls only have to return.
        map.GetRotation().GetAngle();
        map.ApplyToMaxRect({0, 0, 9, 9});
    }
    // The determinant is a mere 1e-18, yet the map can be undone, so smallness alone must not
    // count as singular.
    EXPECT_TRUE(T2DLtScale(1e-9).HasInverse());
    const CRect all(INT32_MIN, INT32_MIN, INT32_MAX, INT32_MAX);
    // Coordinates beyond the range of an int stop at its ends instead of wrapping.
    EXPECT_EQ(T2DLtScale(50).ApplyToMaxRect(all), all);
    // The source has no width, so x is only moved, 5 + (2 - 1) = 6, while y is scaled by 4 / 2: 5
    // + (3 - 1) x 2 = 9.
    EXPECT_EQ(T2DLtGeneral(CRect(5, 5, 9, 9), CRect(1, 1, 1, 3)).ApplyTo(CPoint(2, 3)), CPoint(6, 9));
}

} // namespace
