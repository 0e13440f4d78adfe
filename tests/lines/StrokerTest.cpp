/*
 * Strokes paths with many line styles and checks the geometry that results. A test sets up a style
 * and a path and then looks at pixels on a Canvas, at the edge points a Recorder notes, at the
 * polygons a COutlineLineVisitor gathers, or at the moved path or box that the style itself
 * returns. GetDistance and GetWinding probe those polygons at single points. The first tests hold
 * pixels against those of AGG; later ones use areas, distances and boxes that follow from the
 * width and the path. On a canvas 1000 units make a pixel. Random input comes from generators with
 * fixed seeds, so a failing round can be repeated.
 */
#include "platform/geometry/Clip.h"
#include "platform/geometry/Line.h"
#include "platform/geometry/MovedRims.h"
#include "platform/geometry/Winding.h"
#include "tests/lines/LineTools.h"

#include <agg_conv_dash.h>
#include <agg_conv_stroke.h>
#include <agg_path_storage.h>
#include <agg_rasterizer_scanline_aa.h>
#include <agg_scanline_u.h>

#include <numbers>
#include <random>

namespace test {
namespace {

using testing::ElementsAre;

const Points corner = {{0, 0}, {100, 0}, {100, 100}};
// The first point is repeated at the end; the test of the first corner also strokes it without
// that repetition.
const Points square = {{0, 0}, {100, 0}, {100, 100}, {0, 100}, {0, 0}};

// Renders the same style and path with AGG and returns one coverage byte a pixel, row by row, in a
// square of the given side. Widths, dashes and points are divided by 1000, because AGG works in
// pixels here.
std::vector<BYTE> StrokeWithAgg(const CLineStyle& style, const Points& path, bool closed, int side) {
    agg::path_storage line;
    for (size_t i = 0; i < path.size(); ++i)
        line.vertices().add_vertex(path[i].x / 1000.0, path[i].y / 1000.0,
                                   i ? agg::path_cmd_line_to : agg::path_cmd_move_to);
    if (closed)
        line.close_polygon();

    // The dash converter and the plain path are different types. Copying either one into a
    // path_storage gives the stroker below a single input type; a dashed line arrives there as
    // many short open paths, each of which gets its own caps.
    agg::path_storage pieces;
    if (const auto* dashed = dynamic_cast<const CLineStyleDashed*>(&style)) {
        agg::conv_dash dashes(line);
        dashes.add_dash(dashed->GetSegmentLength(0) / 1000.0, dashed->GetSegmentLength(1) / 1000.0);
        pieces.concat_path(dashes);
    } else {
        pieces.concat_path(line);
    }

    // Both tables are indexed with the style's own enumeration values, so their order has to
    // follow those enumerations. The last two caps are both drawn round.
    const agg::line_join_e joins[] = {agg::miter_join_revert, agg::round_join, agg::bevel_join};
    const agg::line_cap_e  caps[]  = {agg::butt_cap, agg::square_cap, agg::round_cap, agg::round_cap};
    agg::conv_stroke       stroke(pieces);
    stroke.width(style.GetWidth() / 1000);
    stroke.line_join(joins[style.GetJoinStyle()]);
    stroke.line_cap(caps[style.GetLineCap()]);
    stroke.miter_limit(style.GetMiter());
    // AGG's default scale is 1. A finer one keeps the chords of its round joins and caps from
    // adding to the differences that the tests measure.
    stroke.approximation_scale(8);

    agg::rasterizer_scanline_aa<> rasterizer;
    // The copy below computes its index from row and column without a check, so it is this box
    // that confines the spans to the buffer.
    rasterizer.clip_box(0, 0, side, side);
    rasterizer.add_path(stroke);
    std::vector<BYTE> ink(side * side);
    agg::scanline_u8  row;
    // False when the stroke has left no cells, in which case the ink stays zero. The scanline has
    // to be reset to the range of columns before the sweep, since that sizes its array of covers.
    if (rasterizer.rewind_scanlines()) {
        row.reset(rasterizer.min_x(), rasterizer.max_x());
        while (rasterizer.sweep_scanline(row))
            for (const auto& span : std::span(row.begin(), row.num_spans()))
                std::copy_n(span.covers, span.len, &ink[row.y() * side + span.x]);
    }
    return ink;
}

TEST(Stroker, CoversWhatAnotherStrokerCovers) {
    constexpr int side = 200;
    std::mt19937  random(7);
    // The three settings run through their combinations at different speeds: joins change each
    // round, caps every third and closing every twelfth, so 24 rounds make a full set and 240
    // repeat it ten times with new points. Round 17, for example, has join 2, cap 1 (17 / 3 = 5, 5
    // % 4 = 1) and is closed.
    for (int round = 0; round < 240; ++round) {
        CLineStyleSolid style(1500 + random() % 14000);
        style.SetJoinStyle(CLineStyle::JoinStyle(round % 3));
        style.SetLineCap(CLineStyle::LineCap(round / 3 % 4));
        const bool closed = round / 12 % 2;

        Points path(3 + random() % 4);
        // Points keep 20 pixels away from the borders of the canvas, more than the 7.75 that half
        // of the widest line takes up.
        for (CPoint& point : path)
            point = {int(20000 + random() % 160000), int(20000 + random() % 160000)};
        if (closed)
            path.push_back(path.front());

        Canvas canvas(side, side);
        canvas.Draw(style, path, closed);
        const std::vector<BYTE> theirs = StrokeWithAgg(style, path, closed, side);

        // Where edges cross inside one pixel, each scan converter's sum depends on how the corner was cut.
        int worst = 0, sum = 0;
        for (size_t i = 0; i < theirs.size(); ++i) {
            const int difference = std::abs(canvas.ink[i] - theirs[i]);
            worst                = std::max(worst, difference);
            sum += difference;
        }
        // One pixel may be off by half the range, which happens where edges cross in it. The mean
        // below is the strict test: it is taken over the inked area, so that empty canvas cannot
        // dilute it.
        EXPECT_LE(worst, 128) << round;
        EXPECT_LE(sum / canvas.GetInkedArea(), 2.6) << round; // levels a pixel; thin lines are all edge
        EXPECT_EQ(canvas.fillMode, 1);
    }
}

// Straight lines that end in a gap: near a vertex our dashes stretch to meet it.
TEST(Stroker, DashesCoverWhatAnotherStrokersCover) {
    constexpr int side = 200;
    std::mt19937  random(8);
    for (int round = 0; round < 60; ++round) {
        CLineStyleDashed style(1500 + random() % 5000, 20 + random() % 300, 150 + random() % 200);
        style.SetLineCap(CLineStyle::LineCap(round % 4));
        // With a dash d and a gap g the path ends 0.1 (d + g) + 500 before a fourth dash would
        // start. The third dash is still whole as long as 0.9 g - 500 is more than 0.1 d, which is
        // why gaps start at 150 while dashes may be as short as 20.
        const double length = 2.9 * (style.GetSegmentLength(0) + style.GetSegmentLength(1)) - 500;
        // The last round has 59 * 0.026 = 1.534, just under a right angle, so the path runs right
        // and down from its start and cannot leave the canvas at the left or the top.
        const double angle  = round * 0.026;
        const Points path   = {
              {20'000, 20'000},
              {20'000 + int(length * std::cos(angle)), 20'000 + int(length * std::sin(angle))}};

        Canvas canvas(side, side);
        canvas.Draw(style, path);
        const std::vector<BYTE> theirs = StrokeWithAgg(style, path, false, side);
        int                     worst  = 0;
        for (size_t i = 0; i < theirs.size(); ++i)
            worst = std::max(worst, std::abs(canvas.ink[i] - theirs[i]));
        EXPECT_LE(worst, 32) << round;
    }
}

// A dash without length and with extended caps is a square. Its sides must follow the slope of the
// path, 20,000 / 60,000, and not the axes.
TEST(Stroker, SquareDotsTurnWithTheirPath) {
    CLineStyleDashed dots(6400, 0, 200);
    dots.SetLineCap(CLineStyle::Extended);
    const Recorder drawn(dots, {{0, 0}, {60'000, 20'000}});
    // An edge with extended caps has four points, as in the table of the next test, so points 0
    // and 3 are the two ends of the first dot. More than four shows that another dot follows.
    ASSERT_GT(drawn.inner.size(), 4u);
    const CSize edge = drawn.inner[3] - drawn.inner[0];
    EXPECT_NEAR(double(edge.cy) / edge.cx, 1. / 3, 0.02);
}

TEST(Stroker, GivesTheEdgesOfCapsJoinsAndAlignments) {
    using Style        = CLineStyle;
    const Points level = {{0, 0}, {100, 0}};
    // The line is 10 wide, so its edges lie 5 to either side, with the inner one at positive y
    // when the path goes right. In "short leg" the inner corner would be at (95, 5), beyond the
    // end of a leg that is 3 long, so the edge goes through the vertex (100, 0) instead. In
    // "offset" both edges move by 20 to the outer side, from 5 and -5 to -15 and -25.
    const struct {
        const char* what;
        void (*set)(Style&);
        Points path, inner, outer;
    } cases[] =
        {
            {"flat", [](Style&) {}, level, {{0, 5}, {100, 5}}, {{0, -5}, {100, -5}}},
            {"repeated points",
             [](Style&) {},
             {{0, 0}, {0, 0}, {100, 0}, {100, 0}},
             {{0, 5}, {100, 5}},
             {{0, -5}, {100, -5}}},
            {"extended",
             [](Style& s) { s.SetLineCap(Style::Extended); },
             level,
             {{-5, 5}, {0, 5}, {100, 5}, {105, 5}},
             {{-5, -5}, {0, -5}, {100, -5}, {105, -5}}},
            {"round",
             [](Style& s) {
        // The middle of each quarter arc is at 5 * cos 45° = 3.54, which rounds to 4. The points
        // at (0, 5) and (100, 5) come twice, once from the cap and once from the side.
        s.SetLineCap(Style::Round);
             },
             level,
             {{-5, 0}, {-4, 4}, {0, 5}, {0, 5}, {100, 5}, {100, 5}, {104, 4}, {105, 0}},
             {{-5, 0}, {-4, -4}, {0, -5}, {0, -5}, {100, -5}, {100, -5}, {104, -4}, {105, 0}}},
            {"miter", [](Style&) {}, corner, {{0, 5}, {95, 5}, {95, 100}}, {{0, -5}, {105, -5}, {105, 100}}},
            {"over the limit",
             [](Style& s) {
        // A right angle has a miter of 1 / sin 45° = 1.414 half widths, just over this limit, so
        // the tip at (105, -5) is replaced by a cut from (100, -5) to (105, 0). The inner edge
        // does not change.
        s.SetMiter(1.4);
             },
             corner,
             {{0, 5}, {95, 5}, {95, 100}},
             {{0, -5}, {100, -5}, {105, 0}, {105, 100}}},
      {"short leg",
       [](Style&) {},
       {{0, 0}, {100, 0}, {100, 3}},
       {{0, 5}, {100, 5}, {100, 0}, {95, 0}, {95, 3}},
       {{0, -5}, {105, -5}, {105, 3}}},
      {"inner", [](Style& s) { s.SetAlignInner(); }, corner, {{0, 10}, {90, 10}, {90, 100}}, corner},
      {"outer", [](Style& s) { s.SetAlignOuter(); }, corner, corner, {{0, -10}, {110, -10}, {110, 100}}},
      {"offset",
       [](Style& s) { s.SetOffset(20); },
       corner,
       {{0, -15}, {115, -15}, {115, 100}},
       {{0, -25}, {125, -25}, {125, 100}}},
      {"taper",
       [](Style& s) {
        // The values shorten, in this order, the start and the end of the inner edge and the start
        // and the end of the outer one: 1 and 100 - 2 = 98, then 3 and 100 - 4 = 96.
        s.SetTaper(Style::Taper{1, 2, 3, 4}.data());
       },
       level,
       {{1, 5}, {98, 5}},
       {{3, -5}, {96, -5}}},
        {"taper along short pieces",
         [](Style& s) {
        // Cutting 15 off the start uses up the whole first piece and half of the second, so the
        // points at 0 and 10 vanish and the edge starts at 15. At the end, 25 takes away 100, 90
        // and 80 and leaves 75. The outer edge, with zeros, keeps all six points.
        s.SetTaper(Style::Taper{15, 25, 0, 0}.data());
         },
         {{0, 0}, {10, 0}, {20, 0}, {80, 0}, {90, 0}, {100, 0}},
         {{15, 5}, {20, 5}, {75, 5}},
         {{0, -5}, {10, -5}, {20, -5}, {80, -5}, {90, -5}, {100, -5}}},
        {"taper with a cut corner",
         [](Style& s) {
        // The end of the path is now the end of the downward leg, so the tapers of 2 and 4 shorten
        // y, to 98 and 96, while the two points of the cut corner stay where they are.
        s.SetTaper(Style::Taper{1, 2, 3, 4}.data());
        s.SetJoinStyle(Style::Join_Beveled);
         },
         corner,
         {{1, 5}, {95, 5}, {95, 98}},
         {{3, -5}, {100, -5}, {105, 0}, {105, 96}}},
        {"round corner of a line on its inside",
         [](Style& s) {
        // With the whole width on the inner side the outer edge is the path itself. The arc there
        // has a radius of zero and must come out as one point, not as several equal ones.
        s.SetAlignInner();
        s.SetJoinStyle(Style::Join_Rounded);
         },
         corner,
         {{0, 10}, {90, 10}, {90, 100}},
         corner},
        };
    for (const auto& expected : cases) {
        // A new style for each case, so that no setting carries over into the next.
        CLineStyleSolid style(10);
        expected.set(style);
        const Recorder got(style, expected.path);
        EXPECT_EQ(got.inner, expected.inner) << expected.what;
        EXPECT_EQ(got.outer, expected.outer) << expected.what;
        EXPECT_EQ(got.calls, "SCF") << expected.what;
    }
}

// The star crosses itself and winds twice round its middle. By the winding rule that middle
// belongs to the star; by the even-odd rule the dashes in it would count as spilt.
TEST(Stroker, DashesStayWithinAStarDrawnInOneStroke) {
    const Points corners = {
        {50'000, 5'000}, {76'000, 86'000}, {7'000, 36'000}, {93'000, 36'000}, {24'000, 86'000}};
    const T2DArrayPoint star(corners.data(), int(corners.size()));
    CLineStyleDashed    style(4000, 200, 100);
    style.SetAlignInner();
    COutlineLineVisitor line;
    style.Generate(star, true, &line, 0);

    const CRect    page(0, 0, 100'000, 100'000);
    T2DPolyPolygon outside, spilt;
    T2DShapeMan::Intersect(star, T2DFill::Winding, page, T2DFill::EvenOdd, &outside);
    // The first intersection leaves the star cut to the page. Adding the page as one more ring and
    // filling by the even-odd rule turns that round: what is left is the page without the star.
    outside += T2DPolyPolygon(page);
    T2DShapeMan::Intersect(line.GetOutline(), T2DFill::Winding, outside, T2DFill::EvenOdd, &spilt);
    // Makes sure that there are dashes at all, since an empty outline would pass the next check.
    // 1e8 square units are 100 pixels and the 1e5 allowed outside is a tenth of one, for roundings
    // along the edges. The sign of an area depends on direction, hence the absolute values.
    EXPECT_GT(std::abs(T2DShapeMan::GetWoundArea(line.GetOutline())), 1e8);
    EXPECT_LT(std::abs(T2DShapeMan::GetWoundArea(spilt)), 1e5);
}

// The recorded edge starts at the second corner and ends with the first, which is joined last. All
// four corners must be mitred, whether the path has four points or five.
TEST(Stroker, JoinsTheFirstCornerOfAClosedPathWhetherItIsRepeatedOrNot) {
    const Points ring = {{105, -5}, {105, 105}, {-5, 105}, {-5, -5}};
    EXPECT_EQ(Recorder(CLineStyleSolid(10), square, true).outer, ring);
    EXPECT_EQ(Recorder(CLineStyleSolid(10), Points(square.begin(), square.end() - 1), true).outer, ring);
}

TEST(Stroker, SaysNothingWithoutALengthOrAWidth) {
    CLineStyleSolid style(10);
    for (const Points& path : {Points{}, Points{{1, 1}}, Points{{1, 1}, {1, 1}, {1, 1}}})
        EXPECT_EQ(Recorder(style, path).calls, "");
    style.SetFinishLineEnd(LineEnd::Diamond);
    // A path without a length has no edges, but its line end is still reported.
    EXPECT_EQ(Recorder(style, {{1, 1}, {1, 1}}).calls, "O");
    // Without a width even the line end goes, although this path does have a length.
    style.SetWidth(0);
    EXPECT_EQ(Recorder(style, corner).calls, "");
    EXPECT_EQ(Recorder(*CLineStyle::GetNull(), corner).calls, "");
}

// Strokes a narrow V with round caps and a round join and measures how far the chords of the arcs
// cut into the true circles. The legs are 900,000 long, so that chords and sides can be told apart
// by length at all widths.
TEST(Stroker, KeepsArcsRoundAtEveryWidth) {
    constexpr int resolution = 1000;
    for (int width = 2000; width < 200'000; width += width / 7) {
        CLineStyleSolid style(width);
        style.SetJoinStyle(CLineStyle::Join_Rounded);
        style.SetLineCap(CLineStyle::Round);
        const Recorder got(style, {{-900'000, 0}, {0, 0}, {-900'000, 150'000}}, false, resolution);

        int chords = 0;
        for (size_t i = 1; i < got.outer.size(); ++i) {
            const T2DDblPoint from = got.outer[i - 1], to = got.outer[i];
            // A side of the V, not a chord of an arc.
            if (from.Distance(to) > 500'000)
                continue;
            const T2DDblPoint middle((from.x + to.x) / 2, (from.y + to.y) / 2);
            // An arc is centred on one of the three points of the path; the nearest one is taken
            // as its centre.
            const double      radius = std::min({middle.Distance({0, 0}), middle.Distance({-900'000, 0}),
                                                 middle.Distance({-900'000, 150'000})});
            // The middle of a chord is where it departs furthest from the circle. A quarter of the
            // resolution is allowed, and 2 units for rounding: at a width of 2000 the middle has
            // to be at least 1000 - 250 - 2 = 748 from the centre.
            EXPECT_GE(radius, width / 2 - resolution / 4 - 2) << width;
            ++chords;
        }
        // Without chords the loop would have checked nothing.
        EXPECT_GE(chords, 6);
    }
}

TEST(Stroker, DrawsDoubleLinesAsTwoThinOnesOnTheEdges) {
    const struct {
        CLineStyle::MultiStyle layout;
        int                    outer, inner;
    } cases[] = {{CLineStyle::Multi_ThickInner, 4, 8},
                 {CLineStyle::Multi_ThickOuter, 8, 4},
                 {CLineStyle::Multi_ThickInnerOuter, 8, 8},
                 {CLineStyle::Multi_ThinInnerOuter, 4, 4}};
    for (const auto& [layout, outer, inner] : cases) {
        CLineStyleSolid style(16000);
        style.SetMultiStyle(layout);
        const Points frame = {{20000, 20000}, {80000, 20000}, {80000, 80000}, {20000, 80000}, {20000, 20000}};

        Canvas closed(100, 100), open(100, 100);
        closed.Draw(style, frame, true);
        open.Draw(style, Points(frame.begin(), frame.begin() + 3));
        // The two lines are centred on the edges of the wide one, 8 pixels from a frame with sides
        // of 60. The outer one thus runs along a square of 76 and the inner one along a square of
        // 44. The open path has two legs, which are 60 + 8 long on the outside of its corner and
        // 60 - 8 on the inside.
        EXPECT_NEAR(closed.GetInkedArea(), 4 * 76 * outer + 4 * 44 * inner, 1);
        EXPECT_NEAR(open.GetInkedArea(), 2 * 68 * outer + 2 * 52 * inner, 1);
        EXPECT_EQ(closed.At(50, 20), 0);
        // The outer line is centred at 20,000 - 8000 = 12,000. The box adds half a thickness,
        // taken from the thicker of the two lines, and two per cent more: 4080 for a line of 8
        // pixels.
        EXPECT_EQ(style.GetBBox(frame.data(), 5, true).top, 12000 - 510 * std::max(outer, inner));
    }
}

// Half the line is wider than the shape's distance from its middle, so the inner edge folds over
// itself. If the folded part wound against the outer edge, the two would cancel and leave a hole.
TEST(Stroker, AWideLineRoundASmallShapeLeavesNoHole) {
    Points disc;
    for (int i = 0; i < 16; ++i)
        disc.emplace_back(ToInt(50'000 + 10'000 * std::cos(i * std::numbers::pi / 8)),
                          ToInt(50'000 + 10'000 * std::sin(i * std::numbers::pi / 8)));
    // The disc comes in both directions, which puts its inside once on the inner and once on the
    // outer edge of the line.
    const Points shapes[] = {{{40'000, 40'000}, {60'000, 40'000}, {60'000, 60'000}, {40'000, 60'000}},
                             {{40'000, 60'000}, {50'000, 40'000}, {60'000, 60'000}},
                             disc,
                             Points(disc.rbegin(), disc.rend())};
    for (const Points& shape : shapes)
        for (int width = 22'000; width < 60'000; width += 3000)
            for (const auto join :
                 {CLineStyle::Join_Direct, CLineStyle::Join_Rounded, CLineStyle::Join_Beveled}) {
                CLineStyleSolid style(width);
                style.SetJoinStyle(join);
                Canvas canvas(100, 100);
                canvas.Draw(style, shape, true);
                int holes = 0;
                for (int y = 42; y < 58; ++y)
                    for (int x = 42; x < 58; ++x)
                        holes += canvas.At(x, y) < 250;
                EXPECT_EQ(holes, 0) << shape.size() << " corners, width " << width << ", join " << join;
            }
}

// Its arm, which is narrower than the line, has the longest edges. It is a little bent, and as many points as
// a fine output asks for lie on it.
TEST(Stroker, TheInnerOneOfADoubleLineEndsWhereTheShapeIsTooNarrowForIt) {
    for (const int pieces : {1, 20, 1000}) {
        // Bends the arm by up to 1850 at its ends, 37,000 from the middle at 93,000. The square is
        // then 1.369e9, which still fits an int; an arm reaching further than 46,340 from the
        // middle would overflow it.
        const auto sag    = [&](int x) { return pieces == 1 ? 0 : (x - 93'000) * (x - 93'000) / 740'000; };
        Points     hammer = {{10'000, 30'000}, {50'000, 30'000}};
        // The arm is built flat, out along its upper side and back along the lower one, 8000
        // further down. The loop after these moves and bends both sides by the same amount, which
        // keeps the arm equally wide.
        for (int i = 0; i <= pieces; ++i)
            hammer.emplace_back(56'000 + 74'000 * i / pieces, 0);
        for (int i = pieces; i >= 0; --i)
            hammer.emplace_back(56'000 + 74'000 * i / pieces, 8000);
        // The first two points belong to the head, which stays straight; its other two are added
        // after the bending for the same reason.
        for (CPoint& point : std::span(hammer).subspan(2))
            point.y += 46'000 + sag(point.x);
        hammer.insert(hammer.end(), {{50'000, 70'000}, {10'000, 70'000}});

        for (const auto join : {CLineStyle::Join_Direct, CLineStyle::Join_Beveled}) {
            CLineStyleSolid line(12'000);
            line.SetMultiStyle(CLineStyle::Multi_ThinInnerOuter);
            line.SetJoinStyle(join);
            Canvas canvas(150, 100);
            canvas.Draw(line, hammer, true);
            // In the head there is room: the inner line is centred 6000 below the edge at 30,000
            // and is 3000 thick, so it fills the rows from 34.5 to 37.5.
            EXPECT_GT(canvas.At(44, 36), 250);
            // The middle of the arm is 4000 from either side, less than the 6000 at which the
            // inner line runs, so nothing may be drawn there.
            for (int x = 64; x < 120; ++x)
                EXPECT_EQ(canvas.At(x, (50'000 + sag(x * 1000)) / 1000), 0)
                    << x << ", in " << pieces << " pieces, join " << join;
        }
    }
}

// However finely a curve is flattened, also into pieces that are shorter than the line is wide
TEST(Stroker, LinesBesideTheirPathKeepTheirDistanceAtInnerCorners) {
    T2DCurve hook, wave, heart, egg;
    hook.StartCurve({20'000, 120'000});
    hook.AddCubic({20'000, 20'000}, {100'000, 40'000}, {80'000, 100'000});
    hook.AddLine({125'000, 125'000});
    wave.StartCurve({30'000, 110'000});
    wave.AddCubic({30'000, 10'000}, {70'000, 10'000}, {70'000, 70'000});
    wave.AddCubic({70'000, 130'000}, {110'000, 130'000}, {110'000, 30'000});
    heart.StartCurve({70'000, 50'000}); // its inner corner is where the ring starts
    heart.AddCubic({90'000, 10'000}, {130'000, 30'000}, {120'000, 70'000});
    heart.AddLine({70'000, 124'000});
    heart.AddLine({20'000, 70'000});
    heart.AddCubic({10'000, 30'000}, {50'000, 10'000}, {70'000, 50'000});
    heart.AddClose();
    egg.StartCurve({30'000, 90'000}); // the loop at its start has the longest pieces of all
    egg.AddCubic({30'000, 10'000}, {140'000, 10'000}, {140'000, 90'000});
    egg.AddCubic({140'000, 150'000}, {85'000, 104'000}, {30'000, 90'000});
    egg.AddClose();

    // A double line of twice the distance has its two lines centred at that distance on either
    // side, so the same limits can serve all three styles.
    constexpr int   distance = 12'000, thickness = 4000;
    CLineStyleSolid outer(thickness), inner(thickness), both(2 * distance);
    outer.SetOffset(distance);
    inner.SetOffset(-distance);
    both.SetMultiStyle(CLineStyle::Multi_ThinInnerOuter); // each as thick as a quarter of the width

    // A flatness of 2 units cuts the curves into pieces far shorter than the line is wide. At an
    // inner corner many pieces in a row then have to give way, not just the two that meet there.
    for (const T2DCurve* curve : {&hook, &wave, &heart, &egg})
        for (CLineStyleSolid* style : {&outer, &inner, &both})
            for (const double flatness : {250.0, 20.0, 2.0}) {
                SCOPED_TRACE(testing::Message()
                             << "curve " << (curve == &wave) + 2 * (curve == &heart) + 3 * (curve == &egg)
                             << ", offset " << style->GetOffset() << ", " << flatness);
                T2DArrayPoint path;
                curve->ExpandAdaptive(&path, flatness);
                Canvas canvas(150, 150);
                canvas.Draw(*style, Points(path.begin(), path.end()), curve->IsClosed());

                // Half the thickness of one line: the double one is 24,000 wide and its lines are
                // 6000 each, which gives 3000; the single ones give 2000.
                const double half    = style == &both ? distance / 4 : thickness / 2;
                // Starts at infinity, so a canvas without ink would pass the check of distances.
                // It is the check of the area that catches a line that is gone.
                double       nearest = HUGE_VAL, length = 0;
                for (size_t i = 1; i < path.size(); ++i) {
                    const T2DLine piece(path[i - 1], path[i]);
                    length += piece.a.Distance(piece.b);
                    for (int y = 0; y < 150; ++y)
                        for (int x = 0; x < 150; ++x)
                            if (canvas.At(x, y) > 128)
                                nearest = std::min(
                                    nearest, piece.SegmentDistance({x * 1000 + 500.0, y * 1000 + 500.0}));
                }
                // One pixel is allowed, as a pixel counts when it is more than half covered and is
                // measured from its centre. A single line has to stay 12,000 - 2000 - 1000 = 9000
                // away.
                EXPECT_GT(nearest, distance - half - 1000);
                // The last part is the area in pixels of one line as long as the path. Lines on
                // the inside of a bend are shorter, so 0.6 of it is enough for one line and 1.5
                // for two.
                EXPECT_GT(canvas.GetInkedArea(), (style == &both ? 1.5 : 0.6) * length * 2 * half / 1e6);
            }
}

TEST(Stroker, APathThatMovesInwardsFurtherThanThereIsRoomIsGone) {
    T2DArrayPoint ellipse, star;
    ellipse.AppendEllipse(CRect(0, 0, 50'000, 35'000), -1);
    // The eleventh point takes its angle from i % 10 and so repeats the first exactly, which
    // closes the star.
    for (int i = 0; i <= 10; ++i) {
        const double radius = i % 2 ? 11'000 : 26'000, angle = i % 10 * std::numbers::pi / 5;
        star.push_back(T2DDblPoint(radius * std::sin(angle), -radius * std::cos(angle)).Round());
    }
    CLineStyleSolid style(600);
    for (const double offset : {-9000, -12'000, -18'000, -20'000, -26'000, -60'000}) {
        style.SetOffset(offset);
        // The ellipse is 35,000 high, so there is no room beyond 17,500. The star is deepest at
        // its centre, 11,000 from its notches; the limit of 10,000 lies between -9000, where
        // something is left, and -12,000, where nothing is.
        EXPECT_EQ(style.ApplyOffset(ellipse, true).empty(), offset < -17'500) << offset;
        EXPECT_EQ(style.ApplyOffset(star, true).empty(), offset < -10'000) << offset;
    }

    // The rims of a ring, which is 10,000 wide
    T2DPolyPolygon ring(CRect(20'000, 20'000, 80'000, 80'000));
    ring += CRect(30'000, 30'000, 70'000, 70'000);
    // The rims move towards each other and meet after 5000. At -7000 and -15,000 the outer rim
    // alone would still be a square, so it must vanish because of the hole and not for lack of
    // size.
    for (const double offset : {-2000, -7000, -15'000, -40'000}) {
        style.SetOffset(offset);
        COutlineLineVisitor line;
        style.Generate(ring.points, ring.counts, true, &line, 10);
        EXPECT_EQ(line.GetOutline().IsEmpty(), offset < -5000) << offset;
    }
}

// However many pieces its curve has come in
TEST(Stroker, APathBesideATighterLoopNeverTurnsBack) {
    T2DCurve loop;
    loop.StartCurve({0, 50'000});
    // The control points lie crosswise, the first to the right of the second, so the curve crosses
    // itself in a loop.
    loop.AddCubic({85'000, 0}, {-28'000, 0}, {57'000, 50'000});
    CLineStyleSolid line(600);
    for (const double tolerance : {1., 30., 120.})
        for (const double offset : {6500, 8500, 11'300}) {
            T2DArrayPoint path;
            loop.ExpandAdaptive(&path, tolerance);
            line.SetOffset(offset);
            const T2DArrayPoint moved = line.ApplyOffset(path, false);
            ASSERT_GT(moved.size(), 4u);
            for (size_t i = 2; i < moved.size(); ++i) {
                const T2DVector in(moved[i - 2], moved[i - 1]), out(moved[i - 1], moved[i]);
                // The product of the directions is their cosine times both lengths, so -0.5 allows
                // turns of up to 120 degrees. A path that doubles back on itself comes near -1.
                EXPECT_GE(in.x * out.x + in.y * out.y, -0.5 * in.Mod() * out.Mod())
                    << tolerance << ' ' << offset << ' ' << i;
            }
        }
}

TEST(Stroker, ALineRoundAStarIsThereAtEveryDistance) {
    for (const int points : {4, 5, 8, 24}) {
        T2DArrayPoint star;
        for (int i = 0; i < 2 * points; ++i) {
            // Tips and notches alternate, starting with a tip straight above the centre, at y =
            // -24,000.
            const double angle = i * std::numbers::pi / points, radius = i % 2 ? 12'000 : 24'000;
            star.push_back(T2DDblPoint(radius * std::sin(angle), -radius * std::cos(angle)).Round());
        }
        star.AddClose();
        CLineStyleSolid line(1500);
        line.SetJoinStyle(CLineStyle::Join_Rounded);
        for (int distance = 100; distance <= 9000; distance += 100) {
            line.SetOffset(distance);
            const CRect box = line.ApplyOffset(star, true).GetBBox();
            // A rounded tip reaches exactly as far as the path has moved: -24,100 at a distance of
            // 100. If the tip were lost at some distance, the top of the box would drop.
            EXPECT_NEAR(box.top, -24'000 - distance, 10) << points << " points, " << distance;
        }
    }
}

// The sides of these lie in the ink of others, but for their ends.
TEST(Stroker, AStarDrawnInOneStrokeKeepsAllSidesWhenItMoves) {
    // Stepping over tips makes a star whose sides cross: 5 and 2 visit the tips 0, 2, 4, 1 and 3.
    for (const auto& [tips, step] : {std::pair(5, 2), {7, 2}, {7, 3}, {9, 4}})
        for (const double turned : {0.0, 0.7})
            for (const int distance : {3000, 5000, 8000}) {
                SCOPED_TRACE(testing::Message() << tips << '/' << step << ", " << turned << ", " << distance);
                T2DArrayPoint star;
                for (int i = 0; i < tips; ++i) {
                    const double angle = turned + i * step * 2 * std::numbers::pi / tips;
                    star.push_back(T2DDblPoint(27'000 * std::sin(angle), -27'000 * std::cos(angle)).Round());
                }
                star.AddClose();
                CLineStyleSolid line(1500);
                // The sharpest tips, those of 9/4, have an angle of 20 degrees and a miter of 1 /
                // sin 10° = 5.8. A limit of 10 keeps them all pointed, so a corner stays one point
                // and the moved star has as many points as the star.
                line.SetJoinStyle(CLineStyle::Join_Direct, 10);
                line.SetOffset(distance);
                const T2DArrayPoint moved = line.ApplyOffset(star, true);
                EXPECT_EQ(moved.size(), star.size());

                // The outer line of this double line is centred half its width from the path,
                // which is where the moved star runs. Points along each moved side, also near its
                // ends, must therefore lie in the ink.
                CLineStyleSolid twin(2 * distance);
                twin.SetJoinStyle(CLineStyle::Join_Direct, 10);
                twin.SetMultiStyle(CLineStyle::Multi_ThinInnerOuter);
                COutlineLineVisitor lines;
                twin.Generate(star, true, &lines, 10);
                for (size_t i = 1; i < moved.size(); ++i)
                    for (const double share : {0.1, 0.5, 0.9})
                        EXPECT_NE(
                            T2DWinding::OfRing(lines.GetOutline().points,
                                               PointBetween(T2DDblPoint(moved[i - 1]), moved[i], share)),
                            0);
            }
}

TEST(Stroker, SweepsTheNibAndNothingElse) {
    CLineStyleCalligraphic nib(10000);
    // At this angle the nib lies flat. It widens a path by 5000 to the left and right and by
    // nothing up or down, as the box shows, and a level stroke has no area at all.
    nib.SetNibAngle(0);
    const Points sharpVee = {{20000, 10000}, {30000, 90000}, {40000, 10000}};
    EXPECT_EQ(CRect(nib.GetBBox(sharpVee.data(), 3, false)), CRect(15000, 10000, 45000, 90000));

    const auto inked = [&](const Points& path) {
        Canvas canvas(100, 100);
        canvas.Draw(nib, path);
        return canvas.GetInkedArea();
    };
    EXPECT_NEAR(inked({{10000, 50000}, {90000, 50000}}), 0, 0.01);
    // The area is the width of the nib times the height travelled: 30 pixels down each of the two
    // legs.
    EXPECT_NEAR(inked({{20000, 10000}, {60000, 40000}, {30000, 70000}}), 10 * 60, 1);
    // The legs drift apart by a quarter of a pixel for each one in height, so strokes 10 wide
    // overlap up to 40 above the tip. That is a triangle of 10 * 40 / 2 = 200, which counts once
    // and not twice.
    EXPECT_NEAR(inked(sharpVee), 2 * 10 * 80 - 10 * 40 / 2, 2); // the legs overlap in a triangle

    nib.SetNibAngle(4500); // up and to the right
    EXPECT_NEAR(inked({{10000, 90000}, {90000, 10000}}), 0, 0.1);
}

// The path ends where it began but is not drawn as closed. Both lines must still run round all
// three sides.
TEST(Stroker, ADoubleLineThatComesBackToItsStartIsDoubleOnAllSides) {
    CLineStyleSolid style(12 * Canvas::unit);
    style.SetMultiStyle(CLineStyle::Multi_ThickInnerOuter);
    Points triangle;
    for (const CPoint corner : {CPoint(50, 20), {100, 100}, {5, 100}, {50, 20}})
        triangle.emplace_back(corner.x * Canvas::unit, corner.y * Canvas::unit);
    Canvas canvas(120, 120);
    canvas.Draw(style, triangle);
    canvas.Show("line-double-back");
    for (const int x : {20, 34, 67, 81}) // the two lines on each side of the hollow
        EXPECT_EQ(canvas.At(x, 60), 255) << x;
    // At this height the path itself passes at 27.5 and 75, between its two lines, and 50 is in
    // the hollow.
    for (const int x : {27, 50, 75})
        EXPECT_EQ(canvas.At(x, 60), 0) << x;
    // The base is at 100 and its inner line is centred 6 above it, 6 thick, so it covers the rows
    // from 91 to 97.
    EXPECT_EQ(canvas.At(50, 94), 255);
}

// The distance to the nearest side. Only pairs of neighbouring points are measured, so a rim has
// to repeat its first point for its last side to count. Without sides the result is the starting
// value.
double GetDistance(const T2DPolyPolygon& rims, T2DDblPoint from) {
    double least = 1e9;
    rims.ForEachPolygon([&](std::span<const CPoint> rim) {
        for (size_t i = 1; i < rim.size(); ++i)
            least = std::min(least, T2DStraightLine(rim[i - 1], rim[i]).SegmentDistance(from));
    });
    return least;
}

// Adds up the turns of all rings. Not zero means ink by the winding rule; an odd sum means inside
// by the even-odd rule, whichever way the holes run.
int GetWinding(const T2DPolyPolygon& polygons, T2DDblPoint point) {
    int winding = 0;
    polygons.ForEachPolygon(
        [&](std::span<const CPoint> ring) { winding += T2DWinding::OfRing(ring, point); });
    return winding;
}

// Also in arms and stems that are narrower than the line
TEST(Stroker, TheInnerLineOfADoubleLineKeepsItsDistanceFromTheWholeShape) {
    T2DArrayPoint star;
    for (int i = 0; i <= 10; ++i) {
        const double radius = i % 2 ? 14'000 : 33'000, angle = i % 10 * std::numbers::pi / 5;
        star.push_back(T2DDblPoint(radius * std::sin(angle), -radius * std::cos(angle)).Round());
    }
    T2DPolyPolygon ring(CRect(-30'000, -30'000, 30'000, 30'000));
    ring += CRect(-12'000, -16'000, 20'000, 16'000);
    const CLineStyleSolid  solid;
    const CLineStyleDashed dashed(0, 150, 60);
    for (const T2DPolyPolygon& shape : {T2DPolyPolygon(star), ring})
        for (const CLineStyle* kind :
             {static_cast<const CLineStyle*>(&solid), static_cast<const CLineStyle*>(&dashed)})
            for (const int width : {4000, 8000, 12'000, 24'000}) {
                SCOPED_TRACE(testing::Message() << shape.counts.size() << " rims, width " << width
                                                << (kind == &dashed ? ", dashed" : ""));
                // The kinds are shared by all rounds and are const, so each round changes a copy.
                const auto style = kind->Clone();
                style->SetWidth(width);
                style->SetAlignInner();
                style->SetMultiStyle(CLineStyle::Multi_ThinInnerOuter); // each a quarter as wide
                COutlineLineVisitor line;
                style->Generate(shape.points, shape.counts, true, &line, 10);

                // Corners are mitred: those of notches and holes inwards, and the sharp ones of the star
                // outwards.
                constexpr double spare = 100;
                const double     half  = width / 8.0;
                int              stray = 0, missing = 0, inner = 0;
                for (double y = -42'100; y < 42'000; y += 700)
                    for (double x = -42'100; x < 42'000; x += 700) {
                        const bool   inked    = GetWinding(line.GetOutline(), {x, y}) != 0;
                        const bool   within   = GetWinding(shape, {x, y}) % 2 != 0;
                        const double distance = GetDistance(shape, {x, y});
                        // With a width of 8000 half a thin line is 1000. Ink inside the shape may
                        // then lie up to 1600 from the rims, or from 6900 on, where the inner line
                        // is; outside it may reach 4100, because of the miters.
                        stray += inked && distance > (within ? 1.5 : 4) * half + spare &&
                                 !(within && distance > width - half - spare);
                        // Dashed lines are left out, as their gaps are rightly empty.
                        missing += !inked && distance < half - spare && kind == &solid;
                        inner += inked && within && std::abs(distance - width) < half;
                    }
                EXPECT_EQ(stray, 0);
                EXPECT_EQ(missing, 0);
                // The widest wall of the ring is 18,000 thick, so its middle is 9000 from both
                // rims: an inner line at 8000 fits in and one at 12,000 does not. More than 40
                // points, and not just one, are asked for, so that a stray scrap does not pass for
                // a line.
                EXPECT_EQ(inner > 40, width <= 8000) << inner; // the others have no room
            }
}

// Also at corners that are cut, which is nearer to the path than the line is elsewhere
TEST(Stroker, ALineBesideAShapeIsWholeAtItsCorners) {
    const Points shapes[] = {{{0, 0}, {40'000, 0}, {40'000, 40'000}, {0, 40'000}},
                             {{0, 0}, {48'000, 10'000}, {0, 20'000}},
                             {{20'000, 0}, {26'000, 30'000}, {60'000, 36'000}, {0, 40'000}}};
    for (const Points& corners : shapes)
        for (const auto join :
             {CLineStyle::Join_Direct, CLineStyle::Join_Rounded, CLineStyle::Join_Beveled}) {
            SCOPED_TRACE(testing::Message() << corners.size() << " corners, the last at " << corners.back().y
                                            << ", join " << join);
            const T2DArrayPoint shape(corners.data(), int(corners.size()));
            CLineStyleSolid     style(1600);
            style.SetJoinStyle(join);
            style.SetOffset(5000);
            COutlineLineVisitor line;
            style.Generate(shape, {int(shape.size())}, true, &line, 10);
            const T2DArrayPoint middle = style.ApplyOffset(shape, true);
            // The moved path runs along the middle of the line and includes the sides that cut
            // corners. The line is 1600 wide, so at the middle of every side the points 700 to the
            // left and right must be inked as well.
            for (size_t i = 1; i < middle.size(); ++i) {
                const T2DLine side(middle[i - 1], middle[i]);
                for (const double aside : {-700, 0, 700})
                    EXPECT_NE(GetWinding(line.GetOutline(), side.Parallel(aside).GetParametricPoint(0.5)), 0)
                        << i << ", " << aside;
            }
        }
}

// The inner lines of the rim and of the hole share the space between them. Directions are tested
// one degree apart, so a line that breaks off part of the way round would give a count between 0
// and 360.
TEST(Stroker, ADoubleLineInARingGoesAllTheWayRoundOrNowhere) {
    CLineStyleSolid style(10'000);
    style.SetMultiStyle(CLineStyle::Multi_ThickInnerOuter);
    for (int radius = 15'050; radius < 17'000; radius += 100) { // from 16,000 on there is no room
        T2DArrayPoint rim, hole;
        rim.AppendEllipse(26'000, 26'000, 0, 36'000, 48, 0, 0, true);
        // The sweep is negative, so the hole runs against the rim.
        hole.AppendEllipse(radius, radius, 0, -36'000, 40, 0, 0, true);
        T2DPolyPolygon ring(rim);
        ring += hole;
        COutlineLineVisitor line;
        style.Generate(ring.points, ring.counts, true, &line, 100);
        int inked = 0;
        for (int i = 0; i < 360; ++i) {
            // Halfway between rim and hole. At a radius of 15,050 that is 5475 from either, well
            // inside a line that covers 2500 to 7500 from its rim.
            const double angle = i * std::numbers::pi / 180, middle = (26'000 + radius) / 2.0;
            inked += GetWinding(line.GetOutline(), {middle * std::sin(angle), middle * std::cos(angle)}) != 0;
        }
        EXPECT_EQ(inked, radius < 15'500 ? 360 : 0) << radius;
    }
}

TEST(Stroker, RoundDotsOfAnAlignedLineLieStraightBesideItsPath) {
    T2DArrayPoint ellipse;
    ellipse.AppendEllipse(CRect(0, 0, 40'000, 48'000), 400);
    CLineStyleDashed dots(5000, 0, 200);
    dots.SetLineCap(CLineStyle::Round);
    dots.SetAlignOuter();
    COutlineLineVisitor line;
    dots.Generate(ellipse, true, &line, 0);
    // Makes sure that there are dots to measure.
    EXPECT_GT(line.GetOutline().counts.size(), 10u);
    line.GetOutline().ForEachPolygon([&](std::span<const CPoint> dot) {
        const CPoint middle = T2DArrayPoint(dot.data(), int(dot.size())).GetBBox().CenterPoint();
        // The dots are 5000 wide and wholly outside, so their centres are half of that from the
        // path. The tolerance of 25 is one per cent of it.
        EXPECT_NEAR(GetDistance(ellipse, middle), 2500, 25);
    });
}

// Also where they end just behind a corner, or behind a point of a flattened curve: nothing lies on the path.
// Curves begin with shorter steps than they go on with; rounded to units, these turn by more than the curve.
TEST(Stroker, ADoubleLineAlongAnArcEndsFlat) {
    for (int radius = 9000; radius < 25'000; radius += 500)
        for (const int side : {1, -1}) {
            Points path;
            // Distances along the arc from its start at x = 0. From there the path runs to the
            // left, so with a flat end the ink has to stop at x = 0, and 100 units are allowed for
            // the slight slant of the first piece.
            for (const int along : {0, 38, 77, 154, 308, 616, 1232, 2464, 3700, 4900}) {
                const double angle = double(along) / radius;
                path.emplace_back(RoundHalfUp(-radius * std::sin(angle)),
                                  RoundHalfUp(side * radius * std::cos(angle)));
            }
            CLineStyleSolid style(8000);
            style.SetMultiStyle(CLineStyle::Multi_ThickInnerOuter);
            COutlineLineVisitor line;
            Generate(style, path, line);
            EXPECT_LT(line.GetOutline().GetBBox().right, 100) << radius << ", " << side;
        }
}

TEST(Stroker, TheLinesOfADoubleLineEndPlainly) {
    // Samples each piece of the path at 101 places. The two lines of a double line leave the path
    // between them blank, so any ink there comes from an end or a corner that juts out.
    const auto expectClearPath = [](const CLineStyle& style, const Points& path) {
        Canvas canvas(150, 100);
        canvas.Draw(style, path);
        int inked = 0;
        for (size_t i = 1; i < path.size(); ++i)
            for (int step = 0; step <= 100; ++step) {
                const CPoint at = PointBetween(path[i - 1], path[i], step / 100.0).Round();
                inked += canvas.At(at.x / Canvas::unit, at.y / Canvas::unit) > 0;
            }
        EXPECT_EQ(inked, 0);
    };

    for (const double flatness : {250.0, 60.0, 5.0})
        for (int width = 8000; width < 14'000; width += 171) {
            SCOPED_TRACE(testing::Message() << "flatness " << flatness << ", width " << width);
            CLineStyleDashed dashes(width, 200, 100);
            dashes.SetMultiStyle(CLineStyle::Multi_ThinInnerOuter);
            T2DCurve ellipse;
            ellipse.AppendEllipse({60'000, 40'000}, 0, 36'000, {75'000, 50'000}, false);
            T2DArrayPoint path;
            ellipse.ExpandAdaptive(&path, flatness);
            expectClearPath(dashes, {path.begin(), path.end()});
        }

    CLineStyleSolid solid(20'000);
    solid.SetMultiStyle(CLineStyle::Multi_ThinInnerOuter);
    // The length of the second leg, from a single unit to twice the width of the line. Reversed,
    // the short leg comes first, which tests the start of the line in the same way as the end.
    for (const int beyond : {1, 150, 1000, 5000, 40'000}) {
        SCOPED_TRACE(beyond);
        Points path = {{20'000, 50'000}, {90'000, 50'000}, {90'000, 50'000 + beyond}};
        expectClearPath(solid, path);
        std::ranges::reverse(path);
        expectClearPath(solid, path);
    }

    // In a bend that is tighter than half the line
    solid.SetWidth(30'000);
    for (const double flatness : {250.0, 60.0, 5.0})
        for (const double radius : {4500.0, 7500.0, 10'500.0, 13'500.0})
            for (int turn = 1; turn <= 6; ++turn) {
                SCOPED_TRACE(testing::Message()
                             << "flatness " << flatness << ", radius " << radius << ", turn " << turn);
                const double angle  = turn * std::numbers::pi / 8;
                // A chord over an angle a departs from its arc by about r * a² / 8, which gives
                // the angle a flatness allows. With 250 and 4500 that is 0.667, so a turn of 6
                // (2.356) takes 4 pieces.
                const int    pieces = int(std::ceil(angle / std::sqrt(8 * flatness / radius)));
                Points       path   = {{20'000, 40'000}};
                for (int i = 0; i <= pieces; ++i) {
                    const double at = angle * i / pieces;
                    path.emplace_back(ToInt(80'000 + radius * std::sin(at)),
                                      ToInt(40'000 + radius * (1 - std::cos(at))));
                    path.push_back(path.back()); // as hosts may
                }
                expectClearPath(solid, path);
                std::ranges::reverse(path);
                expectClearPath(solid, path);
            }
}

TEST(Visitors, KeepTheOutlineAndOnRequestTheEnds) {
    CLineStyleSolid style(10);
    style.SetStartLineEnd(LineEnd::VerticalLine);

    COutlineLineVisitor whole, outerOnly(true, false, true);
    Generate(style, corner, whole);
    Generate(style, corner, outerOnly);
    // The outline goes forwards along the inner edge, back along the outer one and repeats its
    // first point: 3 + 3 + 1 = 7.
    EXPECT_EQ(Points(whole.GetOutline().points),
              (Points{{0, 5}, {95, 5}, {95, 100}, {105, 100}, {105, -5}, {0, -5}, {0, 5}}));
    // Without the inner edge the outer one is closed on itself, still in reverse order.
    EXPECT_EQ(Points(outerOnly.GetOutline().points), (Points{{105, 100}, {105, -5}, {0, -5}, {105, 100}}));
    EXPECT_TRUE(whole.GetEnds().IsEmpty());
    EXPECT_EQ(outerOnly.GetEnds().GetBBox(), CRect(-10, -25, 3, 25));

    const T2DArrayPoint points(square.data(), 5);
    style.Generate(points, {2, 3, 9}, false, &whole, 0); // the last count has no points
    // The visitor still holds the outline from above, the first 7. The counts of 2 and 3 use up
    // the five points and add 2 * 2 + 1 and 2 * 3 + 1; the count of 9 adds no polygon.
    EXPECT_THAT(whole.GetOutline().counts, ElementsAre(7, 5, 7));
}

TEST(Boxes, OfEveryFormOfPathAgree) {
    const CLineStyleSolid style(10);
    const CRect           rect(0, 0, 100, 100), expected(-5, -5, 105, 105);
    T2DOutline            outline;
    outline.AddRect(rect);
    auto curves = Kernel::MakePtr<T2DPolyCurve>();
    curves->AddRect(rect);
    T2DPolyPolyCurve nested;
    nested.Add(curves);
    const int counts[] = {2, 3};

    EXPECT_EQ(CRect(style.GetBBox(rect)), expected);
    EXPECT_EQ(CRect(style.GetBBox(outline)), expected);
    EXPECT_EQ(CRect(style.GetBBox(nested)), expected);
    // The counts split the square into a single side and a corner of two sides. Both have a flat
    // end at x = 100, so the box does not grow on the right, while the miter at (0, 100) takes it
    // to -5 and 105.
    EXPECT_EQ(CRect(style.GetBBox(square.data(), counts, 2, false)), CRect(-5, -5, 100, 105));
    EXPECT_EQ(CRect(style.GetBBox(nullptr, 3, false)), CRect());
    EXPECT_EQ(CRect(CLineStyleDashed(10, 100, 900).GetBBox(rect)), expected);
    EXPECT_EQ(CRect(CLineStyleNone().GetBBox(rect)), CRect());
}

// The path is empty, so the right side of the box shows how much the guess adds. Cut corners
// reduce that to half the width, 5, and the flag leaves out the line end, which otherwise raises
// it to 53.
TEST(Boxes, TheGuessGoesByWidthMiterAndEnds) {
    CLineStyleSolid plain(10);
    EXPECT_EQ(plain.GetApproxBBox({}).right, 20);
    plain.SetJoinStyle(CLineStyle::Join_Beveled);
    plain.SetStartLineEnd(LineEnd::TriangularArrowFilled);
    EXPECT_EQ(plain.GetApproxBBox({}, true).right, 5);
    EXPECT_EQ(plain.GetApproxBBox({}).right, 53);
}

// All that is drawn at the resolution that boxes are measured with
CRect MeasureInk(const CLineStyle& style, const T2DArrayPoint& path) {
    COutlineLineVisitor ink(false, false, true);
    style.Generate(path, false, &ink, 0);
    CRect box;
    box.UnionRect(ink.GetOutline().GetBBox(), ink.GetEnds().GetBBox());
    return box;
}

// The box holds the other one if joining the two does not enlarge it. It is taken by value, so
// growing it for roundings does not touch the caller's; both boxes are printed on failure.
testing::AssertionResult Holds(CRect box, const CRect& inner) {
    box.InflateRect(2, 2); // for roundings
    CRect both;
    both.UnionRect(box, inner);
    return testing::AssertionResult(both == box) << testing::PrintToString(std::pair(box, inner));
}

TEST(Boxes, HoldEveryKindWithEveryJoinCapAndLayout) {
    const auto   kinds = MakeEveryKind();
    std::mt19937 random(3);
    for (int round = 0; round < 6000; ++round) {
        const auto style = kinds[round % kinds.size()]->Clone();
        style->SetWidth(1000);
        style->SetJoinStyle(CLineStyle::JoinStyle(random() % 3));
        style->SetLineCap(CLineStyle::LineCap(random() % 3));
        style->SetOffset(random() % 2 * 2000);
        if (random() % 2)
            style->SetMultiStyle(CLineStyle::MultiStyle(random() % 5));
        if (random() % 3 == 0)
            style->SetFinishLineEnd(LineEnd::Type(random() % 42));
        if (random() % 2)
            style->SetAlignOuter();

        T2DArrayPoint path;
        for (int i = 0; i < 3; ++i)
            path.emplace_back(random() % 50000, random() % 50000);
        const CRect box = style->GetBBox(path, false), guess = style->GetApproxBBox(path.GetBBox());
        // For a chain the measured box stands in for the ink, so the second check below holds by
        // itself and just the guess is tested.
        const bool  isChain = dynamic_cast<CLineStyleChain*>(style.get()); // its objects have no outline
        const CRect ink     = isChain ? box : MeasureInk(*style, path);
        ASSERT_TRUE(Holds(guess, ink)) << round;
        // A dashed line has the box of the solid one, beyond which the cap of a dash can stand at a corner.
        if (!dynamic_cast<CLineStyleDashed*>(style.get())) {
            ASSERT_TRUE(Holds(box, ink)) << round;
        }
    }
}

TEST(Boxes, TheGuessHoldsObjectsLongerThanTheChainIsWide) {
    struct Rods : CChain {
        using CChain::CChain;
        int                     GetSize() const override { return 1; }
        std::unique_ptr<CChain> BaseClone() const override { return std::make_unique<Rods>(*this); }
        // A rod reaches 500 from its place along the chain but 10 across it, so a guess that went
        // by the width across alone would be too small at the ends.
        CRect                   GetVisibleBox(const T2DLtGeneral& placement, int) const override {
            return placement.ApplyTo(CRect(-500, -10, 500, 10), true);
        }
    } rods(1000);
    const CLineStyleChain style(200, &rods);
    const T2DArrayPoint   path(CRect(0, 0, 50'000, 50'000), true);
    EXPECT_TRUE(Holds(style.GetApproxBBox(path.GetBBox()), style.GetBBox(path, true)));
}

TEST(Boxes, OfADoubleLineHoldTheTipsOfItsThinLines) {
    const Points     vee = {{0, -3000}, {8000, 0}, {0, 3000}}; // miters are 2.85 half widths long
    CLineStyleSolid  solid(1000);
    CLineStyleDashed dashed(1000, 100, 100);
    for (CLineStyle* style : std::initializer_list<CLineStyle*>{&solid, &dashed}) {
        style->SetMultiStyle(CLineStyle::Multi_ThickOuter);
        // The outer line is centred 500 from the path and is half as thick as the whole, so its
        // edge is at 500 + 250. The legs meet at twice atan(3 / 8), which makes the miter 1 / sin
        // 20.56° = 2.848 times that distance.
        EXPECT_NEAR(style->GetBBox(vee.data(), 3, false).right, 8000 + 2.848 * (500 + 250), 3);
    }
}

TEST(HostileLines, ADoubleLineThatBuriesItself) {
    CLineStyleSolid style(20'000);
    style.SetMultiStyle(CLineStyle::Multi_ThinInnerOuter);
    std::mt19937  random(5);
    T2DArrayPoint scribble;
    for (int i = 0; i < 10'000; ++i)
        scribble.emplace_back(random() % 50'000, random() % 50'000);
    // The order matters: it is the ink that has to hold the box of the points. Edges that cover
    // each other ten thousand times over must not make the line vanish.
    EXPECT_TRUE(Holds(MeasureInk(style, scribble), scribble.GetBBox()));
}

} // namespace
} // namespace test
