/*
 * Tests how a patterned line is cut up along its path: dashes in percent of the width, CAD
 * patterns of dashes, spaces, dots and texts, and chains of objects. Small helpers run a style
 * over a path through a Recorder and reduce what it noted to plain values, so that a test can
 * compare runs, indices or places with literals. Tests that need pixels draw on a Canvas instead,
 * often to compare two ways to the same picture. The last group feeds in huge paths, tiny patterns
 * and wild numbers, where the work must stay bounded and the remainder of the line must still be
 * there.
 */
#include "tests/lines/LineTools.h"

namespace test {
namespace {

using testing::ElementsAre;
using Runs = std::vector<Points>;

// Pattern entries alternate between dash and space and are percentages of the width, so 200 at a
// width of 10 is 20 units.
Runs GetDashes(double width, const CWordArray& pattern, const Points& path, bool closed = false) {
    CLineStyleDashed style(width);
    style.SetSegmentSpacing(pattern);
    // With segments only, an outline holds the course of the dash and not the area it inks, so the
    // expected points lie on the path although the line is 10 wide.
    style.SetGenerateSegmentsOnly(true);
    Runs runs;
    // The range is a member of the temporary Recorder, which therefore lives until the loop ends.
    for (const T2DOutline& outline : Recorder(style, path, closed).outlines)
        runs.push_back(outline.items.at(0).polygons.points);
    return runs;
}

Runs Level(std::initializer_list<std::pair<int, int>> spans) {
    Runs runs;
    for (const auto& [from, to] : spans)
        runs.push_back({{from, 0}, {to, 0}});
    return runs;
}

TEST(Dashes, FollowThePattern) {
    const Points level = {{0, 0}, {100, 0}};
    EXPECT_EQ(GetDashes(10, {100, 100}, level), Level({{0, 10}, {20, 30}, {40, 50}, {60, 70}, {80, 90}}));
    // An odd number of entries changes roles on the second pass: dash 10, space 20, dash 30, then
    // space 10, dash 20, space 30.
    EXPECT_EQ(GetDashes(10, {100, 200, 300}, level), Level({{0, 10}, {30, 60}, {70, 90}}));
    // A dash of no length still becomes 1 unit long, so with the space of 49 the next one begins
    // at 50. The one due at 100, on the end of the path, is not expected.
    EXPECT_EQ(GetDashes(10, {0, 490}, level), Level({{0, 1}, {50, 51}}));
    EXPECT_EQ(GetDashes(10, {700, 100}, level), Level({{0, 70}, {80, 100}}));
    // The dash of 95 leaves 5 units and is drawn out over them, whereas the last dash of the first
    // case stops at 90 and leaves its 10 free.
    EXPECT_EQ(GetDashes(10, {950, 100}, level), Level({{0, 100}})); // on to the vertex
    EXPECT_EQ(GetDashes(10, {}, level), Level({{0, 100}}));
    EXPECT_EQ(GetDashes(10, {0, 0}, level), Level({{0, 100}}));
    // A dash of 120 bends round the corner, the space of 50 ends at (100, 70), and the path cuts
    // the second dash short. The repeated corner adds no point to the run.
    EXPECT_EQ(GetDashes(10, {1200, 500}, {{0, 0}, {100, 0}, {100, 0}, {100, 100}}),
              (Runs{{{0, 0}, {100, 0}, {100, 20}}, {{100, 70}, {100, 100}}}));
}

TEST(Dashes, RunOnAcrossTheStartOfAClosedPath) {
    const Points square = {{0, 0}, {100, 0}, {100, 100}, {0, 100}, {0, 0}};
    // The perimeter is 400. Dashes cover 0 to 150 and 300 to 400, and as the second reaches the
    // start it is joined to the first: one run from (0, 100) over the origin to (100, 50).
    EXPECT_EQ(GetDashes(10, {1500, 1500}, square, true), (Runs{{{0, 100}, {0, 0}, {100, 0}, {100, 50}}}));
    // Here the space lies from 180 to 220, that is from (100, 80) to (80, 100), and everything
    // else is one run.
    EXPECT_EQ(GetDashes(10, {1800, 400}, square, true),
              (Runs{{{80, 100}, {0, 100}, {0, 0}, {100, 0}, {100, 80}}}));
    // The space ends exactly at the start, so nothing is left to join.
    EXPECT_EQ(GetDashes(10, {2000, 2000}, square, true), (Runs{{{0, 0}, {100, 0}, {100, 100}}}));

    const Points eight = {{0, 0}, {100, 0}, {100, 100}, {0, 0}, {-100, 0}, {-100, -100}, {0, 0}};
    // Each loop is 100 + 100 + 141.4 long, which is one dash of 100 and one space of 241.4. Both
    // dashes start at the origin but at different lengths along the path, and must stay two.
    EXPECT_EQ(GetDashes(10, {1000, 2414}, eight, true).size(), 2u); // each begins in the crossing

    Canvas       solid(12, 12), dashed(12, 12); // of a single dash
    const Points ring = {{3000, 3000}, {9000, 3000}, {9000, 9000}, {3000, 9000}};
    solid.Draw(CLineStyleSolid(2000), ring, true);
    // The dash is 100,000 long and the ring 24,000, so it meets itself and must close with a
    // proper corner, as the solid line does.
    dashed.Draw(CLineStyleDashed(2000, 5000, 100), ring, true);
    for (int i = 0; i < 144; ++i)
        EXPECT_EQ(dashed.At(i % 12, i / 12), solid.At(i % 12, i / 12)) << i;
}

TEST(Dashes, AreAsLongAlongACurveHoweverFinelyItIsFlattened) {
    for (const int pieces : {12, 100, 1000}) {
        constexpr double radius = 10'000;
        Points           arc;
        for (int i = 0; i <= pieces; ++i) {
            const double angle = std::numbers::pi * i / pieces;
            arc.push_back(T2DDblPoint(radius * std::cos(angle), radius * std::sin(angle)).Round());
        }
        // A period is 300 + 200 and the half circle about 31,416 long, so 62.8 periods fit and 63
        // dashes begin, the last at 62 * 500.
        const Runs   dashes = GetDashes(100, {300, 200}, arc);
        const CPoint last   = dashes.back().front();
        EXPECT_EQ(dashes.size(), 63u) << pieces;
        // The angle times the radius is the length along the true arc. The tolerance is a quarter
        // of a period.
        EXPECT_NEAR(std::atan2(last.y, last.x) * radius, 62 * 500, 125) << pieces; // they grew by up to 10 %
    }
}

TEST(Dashes, KeepTheirPlacesAndDotsTheirExistenceOnASlope) {
    // A dot of 1 and a space of 10 make steps of 11 on a path 109,997 long, which gives 10,000
    // dots.
    const Runs dots = GetDashes(10, {0, 100}, {{0, 0}, {77'780, 77'780}});
    ASSERT_EQ(dots.size(), 10'000u);
    // A step is 7.78 in x. If each were rounded to 8, the last dot would be more than 2,000 units
    // off.
    EXPECT_NEAR(dots.back()[0].x, 9999 * 11 / std::sqrt(2), 1);
}

TEST(Dashes, TellTheVisitorInOrder) {
    CLineStyleDashed style(10, 50, 200);
    // A path without length still gets two calls, one without points none at all.
    EXPECT_EQ(Recorder(style, {{5, 5}, {5, 5}}).calls, "RF");
    EXPECT_EQ(Recorder(style, {}).calls, "");

    const auto dashes = [](int count) {
        std::string calls;
        while (count-- > 0)
            calls += "SC";
        return calls + 'F';
    };
    style.SetStartLineEnd(LineEnd::Shield);
    // The period is 5 + 20, so 250 dashes fit exactly. The shield at the start comes first, as an
    // outline of its own.
    const Recorder many(style, {{0, 0}, {250 * 25, 0}});
    EXPECT_EQ(many.calls, "OR" + dashes(250));
    EXPECT_EQ(many.restriction, 1);
    EXPECT_EQ(Recorder(CLineStyleDashed(10, 300, 100), {{0, 0}, {9, 0}}).restriction, 2);
    // The length is rounded to whole units, 2.5 to 3.
    EXPECT_EQ(CLineStyleDashed(2.5, 100, 100).GetSegmentLength(0), 3);
    // The pattern has two entries, so 2 is the first index past its end.
    EXPECT_THROW(style.GetSegmentLength(2), std::out_of_range);
}

TEST(Dashes, CrumbsAreDroppedButNotADashThatGoesRound) {
    COutlineLineVisitor crumb, ring;
    // The second dash would begin at 200 and have 10 units left, a tenth of the width; it is
    // dropped.
    Generate(CLineStyleDashed(100, 100, 100), {{0, 0}, {210, 0}}, crumb);
    EXPECT_EQ(crumb.GetOutline().counts.size(), 1u);
    // The path is 3,000 long and starts in the middle of an edge. The dash of 9,000 covers all of
    // it and must come out as a single polygon.
    Generate(CLineStyleDashed(100, 9000, 100), {{0, 0}, {500, 0}, {500, 500}, {-500, 500}, {-500, 0}, {0, 0}},
             ring, true);
    EXPECT_EQ(ring.GetOutline().counts.size(), 1u);
}

// Lengths in the path's units; below 0 a space
Runs GetCADDashes(std::initializer_list<double> pattern, int length) {
    CLineStyleCAD style;
    for (const double entry : pattern)
        entry < 0 ? style.AddSpace(-entry) : style.AddDash(entry);
    // This cancels the pattern's own unit, so that entries count in units of the path.
    style.SetScale(1 / CLineStyleCAD::patternUnit);
    style.SetWidth(2);

    // Each dash has a round cap of three points at both ends of its edge.
    const Points edge = Recorder(style, {{0, 0}, {length, 0}}).inner;
    Runs         runs;
    // Eight points belong to a dash: three of a cap, the two ends of the edge at 3 and 4, and
    // three of the other cap.
    for (size_t i = 0; i < edge.size(); i += 8)
        runs.push_back({{edge.at(i + 3).x, 0}, {edge.at(i + 4).x, 0}});
    return runs;
}

TEST(CADLines, BeginAndEndInEqualDashes) {
    // What does not fit is taken from both end dashes alike: 9 + 10 + 10 + 10 + 9 is 48.
    EXPECT_EQ(GetCADDashes({10, -10}, 48), Level({{0, 9}, {19, 29}, {39, 48}}));
    EXPECT_EQ(GetCADDashes({10, -10}, 50), Level({{0, 10}, {20, 30}, {40, 50}}));
    EXPECT_EQ(GetCADDashes({7200, -7200}, 20000), Level({{0, 6400}, {13600, 20000}}));
    // Without spaces the dashes touch, and the two ends share what two whole dashes leave: 20000 -
    // 14400 is twice 2800.
    EXPECT_EQ(GetCADDashes({7200}, 20000), Level({{0, 2800}, {2800, 10000}, {10000, 17200}, {17200, 20000}}));
    // A pattern that starts with a space still gives a line that starts with a dash.
    EXPECT_EQ(GetCADDashes({-7200, 7200}, 19000), Level({{0, 5900}, {13100, 19000}}));
    EXPECT_EQ(GetCADDashes({0, -0.1}, 100), Runs());
}

TEST(CADLines, DotsAreAsWideAsTheLine) {
    CLineStyleCAD style;
    style.AddDot();
    style.AddSpace(1);
    EXPECT_EQ(Recorder(style, {{0, 0}, {100, 0}}).calls, "F"); // no width was set yet
    style.SetWidth(9);
    // A space of 1 is 7200 units, so dots stand at 0 and 7200; the next would be beyond the end.
    const Recorder small(style, {{0, 0}, {8000, 0}});
    ASSERT_EQ(small.calls, "OOF");
    EXPECT_EQ(small.outlines[1].GetBBox(), CRect(7196, -4, 7204, 4));

    style.SetScalable(true);
    // A scalable style takes the factor into its width, 9 * 100, and the dot grows with it to 450
    // on each side.
    style.Transform(T2DLtScale(100));
    EXPECT_EQ(Recorder(style, {{0, 0}, {100, 0}}).outlines.at(0).GetBBox(), CRect(-450, -450, 450, 450));
    EXPECT_EQ(style.GetWorkerLineStyle()->GetWidth(), 900);
}

TEST(CADLines, TextsStandOnTheMiddleOfTheirRun) {
    CLineStyleCAD style;
    style.AddText(u"H", 0, 100, 0, 1);
    // The empty text draws nothing but takes up its run of 7200, so the level path shows a single
    // letter.
    style.AddText(u"", 0, 0, 0, 1);
    const Recorder level(style, {{0, 0}, {14400, 0}}), down(style, {{0, 0}, {0, 7200}});
    ASSERT_EQ(level.calls, "OF");

    const CRect upright = level.outlines[0].GetBBox(), turned = down.outlines.at(0).GetBBox();
    EXPECT_EQ(upright.bottom, 0);
    EXPECT_NEAR(upright.top, -7000, 500); // a capital of ten points
    // The letter starts at the middle of its run, 3600, moved by the 100 given; the 700 allow for
    // the space before its stem.
    EXPECT_NEAR(upright.left, 3700 + 700, 500);
    // The letter turns with the path but its shift does not: 100 is still added to x, and is taken
    // out of what now runs along y.
    EXPECT_EQ(turned, CRect(100, upright.left - 100, 100 - upright.top, upright.right - 100));
}

TEST(CADLines, ATextThatIsCentredBetweenTheOnlyDashesIsDrawn) {
    CLineStyleCAD style;
    style.AddDash(0.3);
    style.AddText(u"A", 0, -3400, 0, 1);
    // The pattern is 2160 + 7200 + 2160 long and the path only 10,000, so not even one whole
    // pattern fits.
    style.AddDash(0.3);
    style.SetWidth(100);
    const Recorder line(style, {{0, 0}, {10'000, 0}});
    ASSERT_EQ(line.outlines.size(), 1u);
    EXPECT_NEAR(line.outlines[0].GetBBox().CenterPoint().x, 5000, 100);
}

std::vector<Recorder::Object> Place(const CChain& chain, const Points& path) {
    return Recorder(CLineStyleChain(&chain), path).objects;
}

template <class Get>
auto Each(const std::vector<Recorder::Object>& objects, Get get) {
    // A pointer to a data member yields a reference, which a vector cannot hold, hence the bare
    // type.
    std::vector<std::remove_cvref_t<std::invoke_result_t<Get, const Recorder::Object&>>> values;
    for (const auto& object : objects)
        values.push_back(std::invoke(get, object));
    return values;
}

TEST(Chains, PlaceTheirObjectsAtEqualSteps) {
    Beads      beads(30, 3);
    // Lengths are counted on round the corner: the fifth object is due at 120, which is (100, 20).
    const auto objects = Place(beads, {{0, 0}, {100, 0}, {100, 60}});
    EXPECT_EQ(Each(objects, &Recorder::Object::At),
              (Points{{0, 0}, {30, 0}, {60, 0}, {90, 0}, {100, 20}, {100, 50}}));
    EXPECT_THAT(Each(objects, &Recorder::Object::index), ElementsAre(0, 1, 2, 0, 1, 2));
    EXPECT_EQ(objects.back().placement.ApplyTo(CPoint(10, 0)), CPoint(100, 60)); // turned with the path

    beads.SetDabs(2);
    beads.SetOffset(7);
    // Two dabs at each step stand on either side of the path, 7 away from it.
    EXPECT_EQ(Each(Place(beads, {{0, 0}, {40, 0}}), &Recorder::Object::At),
              (Points{{0, -7}, {0, 7}, {30, -7}, {30, 7}}));
    EXPECT_TRUE(Recorder(CLineStyleChain(), {{0, 0}, {100, 0}}).objects.empty());
    // With a spacing of 0 there is no step to take, and nothing is placed.
    EXPECT_TRUE(Place(Beads(0), {{0, 0}, {100, 0}}).empty());
}

TEST(Chains, FollowAPathHoweverFinelyItIsDivided) {
    const Beads beads(30, 3);
    const auto  sparse = Place(beads, {{0, 0}, {100, 0}, {100, 200}});
    const auto  dense  = Place(beads, {{0, 0}, {95, 0}, {100, 0}, {100, 3}, {100, 200}});
    EXPECT_EQ(Each(dense, &Recorder::Object::At), Each(sparse, &Recorder::Object::At));

    const auto bow = [](double tolerance) {
        T2DCurve circle; // half of one
        circle.StartCurve({0, 50'000});
        circle.AddCubic({0, 22'386}, {22'386, 0}, {50'000, 0});
        circle.AddCubic({77'614, 0}, {100'000, 22'386}, {100'000, 50'000});
        T2DArrayPoint points;
        circle.ExpandToDevice(&points, tolerance, 0, nullptr);
        return Points(points.begin(), points.end());
    };
    const Points coarse = bow(500), fine = bow(5);
    int          differ = 0;
    // The count may differ where the end of the path lies close to a multiple of the spacing, so a
    // few of the 100 spacings are let through.
    for (int spacing = 2'000; spacing < 12'000; spacing += 100)
        differ += Place(Beads(spacing), coarse).size() != Place(Beads(spacing), fine).size();
    EXPECT_LE(differ, 2); // 6 where the curve beyond its chords is not counted
}

TEST(Chains, GrowTurnAndChoose) {
    Beads beads(30, 4);
    beads.SetOrderType(DlOrder::Directional);
    beads.SetRotationIncrement(9000);
    beads.SetScaleIncrement(0.5);
    const auto objects = Place(beads, {{0, 0}, {70, 0}});
    EXPECT_THAT(Each(objects, &Recorder::Object::index), ElementsAre(0, 1, 2));
    // Each object is turned by a further 90 degrees, as angles are in hundredths, and is half the
    // size of the one before: 8, 4, 2.
    EXPECT_THAT(Each(objects, [](auto& object) { return object.placement.ApplyTo(CSize(8, 0)); }),
                ElementsAre(CSize(8, 0), CSize(0, -4), CSize(-2, 0)));

    Beads random(30, 100);
    random.SetOrderType(DlOrder::Random);
    random.SetOffsetType(DlOffset::Random);
    random.SetOffset(5);
    random.SetSeed(1); // 41, 18467, 6334, 26500, 19169, 15724, 11478, 29358, 26962, 24464
    const auto drawn = Place(random, {{0, 0}, {120, 0}});
    // Each object takes two numbers, the first for its side and the second for its index: 18467 of
    // 32768 times 100 elements is 56, and 26500 gives 80.
    EXPECT_THAT(Each(drawn, &Recorder::Object::index), ElementsAre(56, 80, 47, 89, 74));
    EXPECT_THAT(Each(drawn, [](auto& object) { return object.At().y; }), ElementsAre(5, 5, 5, 5, -5));
}

TEST(Chains, AreScaledToTheLinesWidth) {
    Beads beads;
    beads.SetSpacingFromVisibleBoxes(0.5);
    EXPECT_EQ(beads.GetSpacing(), 15000);

    CLineStyleChain style(5000, &beads);
    EXPECT_EQ(style.GetChainWidth(), 10000);
    const Points path = {{0, 0}, {16000, 0}};
    // At half the chain's width the spacing is 7500, so the last object stands at 15000 and
    // reaches 2500 further.
    EXPECT_EQ(CRect(style.GetBBox(path.data(), 2, false)), CRect(-2500, -2500, 17500, 2500));

    style.Transform(T2DLtScale(2));
    // A style that is not scalable leaves its chain as it was.
    EXPECT_EQ(style.GetChain()->GetSpacing(), 15000);
    style.SetScalable(true);
    style.SetFinishLineEnd(LineEnd::TriangularArrowFilled); // is no part of the chain
    style.Transform(T2DLtScale(2));
    EXPECT_THAT((std::vector{style.GetWidth(), style.GetChainWidth(), style.GetChain()->GetSpacing()}),
                ElementsAre(10000, 20000, 30000));
}

TEST(HostileLines, WhatIsUnseenCostsNothingAndMovesNothing) {
    for (const auto& style : {MakeEveryKind()[2], MakeEveryKind()[5]}) {
        style->SetLineCap(CLineStyle::Round);
        const Points across = {
            {-9'000'000, -4'000'000}, {9'000'000, 4'090'000}, {9'000'000, 0}, {50'000, 70'000}};
        Canvas clipped(200, 100), whole(200, 100);
        // This canvas does not tell which part is visible, so the line is generated in full and
        // serves as the standard.
        whole.tellsWhatShows = false;
        clipped.Draw(*style, across);
        whole.Draw(*style, across);
        EXPECT_GT(clipped.GetInkedArea(), 500);
        EXPECT_EQ(clipped.ink, whole.ink);
        EXPECT_LT(clipped.polygons * 10, whole.polygons);
    }

    CLineStyleSolid road(6000); // a double line round a long coast
    road.SetMultiStyle(CLineStyle::Multi_ThickInner);
    Points coast;
    // The points run from -900,000 to 1,099,500, and the canvas shows 0 to 200,000: about a tenth
    // of them.
    for (int i = 0; i < 4000; ++i)
        coast.push_back(T2DDblPoint(-900'000 + 500 * i, 50'000 + 45'000 * std::sin(i * 0.07)).Round());
    Canvas part(200, 100), all(200, 100);
    all.tellsWhatShows = false;
    part.Draw(road, coast);
    all.Draw(road, coast);
    EXPECT_GT(part.GetInkedArea(), 500);
    EXPECT_EQ(part.ink, all.ink);

    Recorder seen; // also where each piece of the path is shorter than the pattern
    seen.visible = CRect(0, 0, 20'000, 20'000);
    T2DArrayPoint wide;
    wide.AppendEllipse(CRect(0, 0, 4'000'000, 4'000'000), 3000);
    CLineStyleCAD labelled;
    labelled.AddText(u"GAS", 0, 0, 0, 0.6);
    labelled.SetWidth(1000);
    Generate(labelled, Points(wide.begin(), wide.end()), seen);
    EXPECT_TRUE(seen.outlines.empty());
    // The first window lay in the empty corner of the ellipse's box; this one is at its top. A
    // text takes 0.6 * 7200 = 4320, so some five fit into 20,000.
    seen.visible = CRect(1'990'000, 0, 2'010'000, 20'000);
    Generate(labelled, Points(wide.begin(), wide.end()), seen);
    EXPECT_THAT(seen.outlines.size(), testing::AllOf(testing::Ge(3u), testing::Le(12u)));

    Canvas canvas(200, 100); // two million dashes long
    // Dash and space are one pixel each. The start is a multiple of 2000, so even pixels are
    // inked, 100 of the 200.
    canvas.Draw(CLineStyleDashed(1000, 100, 100), {{-2'000'000'000, 50'500}, {INT_MAX, 50'500}});
    EXPECT_NEAR(canvas.GetInkedArea(), 100, 0.5);
    EXPECT_EQ(canvas.At(100, 50), 255);
    EXPECT_LT(canvas.polygons, 120u);
}

TEST(HostileLines, EndlessPatternsEnd) {
    const Points     plane = {{INT_MIN, INT_MIN}, {INT_MAX, INT_MAX}};
    CLineStyleDashed fine(1e6, 0, 1);
    fine.SetLineCap(CLineStyle::Round);
    struct Warned final : CBBoxLineVisitor {
        void WarnOfUnfinishedLine() override { ++warnings; }
        int  warnings = 0;
    } visitor;
    Generate(fine, {{0, 0}, {1000000, 0}}, visitor, false, 1);
    EXPECT_EQ(visitor.warnings, 0);
    // Steps of about 10,000 on a diagonal of 6e9 would be some 600,000 dots; the path before
    // needed about 100. The visitor keeps its count from one call to the next.
    Generate(fine, plane, visitor, false, 1);
    EXPECT_EQ(visitor.GetBBox().right, INT_MAX); // the rest is there, solid
    EXPECT_EQ(visitor.warnings, 1);

    CLineStyleCAD cad;
    cad.AddDash(0.001);
    cad.SetWidth(10);
    EXPECT_EQ(cad.GetBBox(plane.data(), 2, false).right, INT_MAX);

    Beads swarm(1e-9);
    swarm.SetDabs(INT_MAX);
    swarm.SetScaleIncrement(1e10);
    EXPECT_LE(Place(swarm, plane).size(), 100'000u);
    Generate(CLineStyleChain(&swarm), plane, visitor, false, 1);
    EXPECT_EQ(visitor.warnings, 2);
}

TEST(HostileLines, ALongCADTextIsNotRepeatedWithoutEnd) {
    struct Counter final : CBBoxLineVisitor {
        // Texts are counted and not passed on to the base class, so the box below comes from the
        // other calls.
        void   VisitOutline(const T2DOutline&) override { ++texts; }
        size_t texts = 0;
    } counter;
    CLineStyleCAD style;
    // The path has room for 277,777 runs of 5000 letters each.
    style.AddText(CString(5000, u'S'), 0, 0, 0, 1);
    style.SetWidth(100);
    Generate(style, {{0, 0}, {2'000'000'000, 0}}, counter);
    EXPECT_THAT(counter.texts, testing::AllOf(testing::Gt(0u), testing::Lt(1000u)));
    EXPECT_EQ(counter.GetBBox().right, 2'000'000'050); // the rest is solid
}

TEST(HostileLines, WildNumbersAndTheEdgeOfThePlane) {
    const Points paths[] = {{{INT_MIN, INT_MIN}, {INT_MAX, INT_MAX}, {INT_MAX, INT_MIN}, {INT_MIN, INT_MIN}},
                            {{INT_MAX, 0}, {INT_MAX - 1, 0}, {INT_MAX, 0}},
                            {{5, 5}, {5, 5}, {90'000, 5}, {90'000, 5}, {5, 5}}};
    void (CLineStyle::*const setters[])(double) = {&CLineStyle::SetWidth, &CLineStyle::SetMiter,
                                                   &CLineStyle::SetOffset, &CLineStyle::SetEndScale,
                                                   &CLineStyle::SetInnerWidthScalar};
    int round                                   = 0;
    for (const auto& kind : MakeEveryKind())
        for (const auto setter : setters)
            for (const double wild : {0.0, -5000.0, 4e9, 1e300, double(INFINITY), double(NAN)}) {
                const auto style = kind->Clone();
                // The counter goes up once per style, and the different divisors below mix joins,
                // caps, ends and closing without a loop for each.
                style->SetJoinStyle(CLineStyle::JoinStyle(++round % 4));
                style->SetLineCap(CLineStyle::LineCap(round % 5));
                style->SetStartLineEnd(LineEnd::Type(round % 44));
                style->SetIsInternalEnds(round % 7 < 3);
                (*style.*setter)(wild);
                // The path over the whole plane is taken on every eleventh round; the others start
                // at the second path.
                for (const Points& path : std::span(paths).subspan(round % 11 == 0 ? 0 : 1)) {
                    Canvas canvas(20, 20);
                    canvas.Draw(*style, path, round % 13 < 4);
                    EXPECT_EQ(canvas.fillMode, 1);
                }
                // The result is not looked at: the call has to come back, whatever the number was.
                style->GetApproxBBox({INT_MIN, 0, INT_MAX, 9});
            }
}

} // namespace
} // namespace test
