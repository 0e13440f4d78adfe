// What the helpers, the visitors and the stroker make of a path
#include "tests/strokes/Strokes.h"

#include "src/render/DrawingLineRendererRC.h"
#include "tests/support/Recorder.h"

#include <gmock/gmock.h>

namespace strokes {
namespace {

using testing::ElementsAre;
using Texture::CPolygon;
using Boundaries = std::vector<CStrokeRepeatInfo>;

// Takes coordinates in units just as they are, whereas MakePath takes pixels.
T2DArrayPoint Points(std::initializer_list<CPoint> points) {
    return T2DArrayPoint(points.begin(), int(points.size()));
}

// x, y, u and v of each vertex
std::vector<std::array<float, 4>> Corners(const CPolygon& polygon) {
    std::vector<std::array<float, 4>> corners;
    for (const Texture::CVertex& vertex : std::span(polygon.v, polygon.n))
        corners.push_back({vertex.x, vertex.y, vertex.u, vertex.v});
    return corners;
}

using Expected = std::vector<std::array<float, 4>>;

// The width is in units like the points, but MakeStroke wants pixels, hence the division.
CPtr<CLineStyleStroke> MakeBare(double width, CPtr<CStroke_Brush> brush = MakePtr<CStroke_Brush>()) {
    return MakeStroke(brush, width / unit);
}

// Sends the path through CStrokeHelper into a textured visitor and returns a copy of its polygons,
// since the visitor ends here. The empty scale leaves the coordinates alone, so the expectations
// can be read in the path's own numbers.
std::vector<CPolygon> Tile(const CLineStyleStroke& style, const T2DArrayPoint& path) {
    CStrokeVisitor_Textured visitor(nullptr, style.GetStroke(), style.GetSeed());
    CStrokeHelper(style, {}, path.data(), int(path.size()), false, style.GetPressureProfile())
        .Generate(visitor, 1);
    return visitor.GetPolygons();
}

std::vector<CStrokeVisitor_Sprayed::Dab> Spray(const CPtr<CStroke_SprayBrush>& brush,
                                               const T2DArrayPoint& path, int seed = 1,
                                               const CPressureProfile* profile = nullptr) {
    const auto             style = MakeBare(100, brush);
    CStrokeVisitor_Sprayed visitor(nullptr, style->GetStroke(), seed);
    CStrokeHelperSprayed(*style, {}, path.data(), int(path.size()), false, 0.75, profile)
        .Generate(visitor, nullptr);
    return visitor.GetPolygons();
}

// Vertices 0 and 2 are opposite corners, so this also holds for a turned dab.
T2DDblPoint CentreOf(const CPolygon& dab) {
    return {(dab.v[0].x + dab.v[2].x) / 2, (dab.v[0].y + dab.v[2].y) / 2};
}

CStrokeRepeatAreas MakeAreas(int divisor) {
    CStrokeRepeatAreas areas;
    for (const double start : {-0.2, 0.25, 0.75})
        areas.Add(start, divisor);
    return areas;
}

} // namespace

TEST(RepeatAreas, EndsKeepTheirProportionsAndTheMiddleFillsTheRest) {
    const auto layOut = [](const CStrokeRepeatAreas& areas, double length, CSize texture = {100, 100}) {
        return CStrokeRepeatAreas_Expanded(areas, texture, length, 10, 5).GetAreas();
    };
    EXPECT_EQ(layOut({}, 500, {100, 50}), (Boundaries{{0, 0, 0}, {500, 1, 1}}));
    // The start of -0.2 counts as 0, so the ends are the first and the last quarter of the
    // texture. They stay 5 long, and the middle is stretched over the 190 between them. At a
    // length of 8 they no longer fit, and each gets 4.
    EXPECT_EQ(layOut(MakeAreas(0), 200),
              (Boundaries{{0, 0, 0}, {5, 0.25, 0.25}, {195, 0.75, 0.75}, {200, 1, 1}}));
    EXPECT_EQ(layOut(MakeAreas(2), 8)[1].position, 4) << "too short: the ends share it";
    EXPECT_TRUE(layOut({}, 500, {0, 50}).empty());

    const Boundaries sliced = layOut(MakeAreas(2), 200);
    // There are 38 tiles of 5 in the middle 190. They have 39 boundaries, and the start and the
    // end of the whole make 41.
    ASSERT_EQ(sliced.size(), 38u + 3);
    TCRandom random(5);
    // At a boundary, texA is where the tile before ends in the texture and texB where the next one
    // starts. The slices start at 0.25 or 0.5 and are 0.25 wide. Each tile draws one number, in
    // order, so a generator with the same seed 5 foretells them all.
    for (int tile = 0; tile < 38; ++tile) {
        EXPECT_DOUBLE_EQ(sliced[tile + 1].position, 5 + 5 * tile);
        EXPECT_EQ(sliced[tile + 1].texB, random() > 16383 ? 0.5 : 0.25);
        EXPECT_EQ(sliced[tile + 2].texA, sliced[tile + 1].texB + 0.25);
    }
    EXPECT_EQ(layOut(MakeAreas(INT_MAX), 200).size(), CStrokeRepeatAreas_Expanded::mostTiles + 3u);

    CStrokeRepeatAreas middleOnly;
    middleOnly.Add(0, 0);
    middleOnly.Add(0, 6);
    const Boundaries tiles = layOut(middleOnly, 640, {240, 40});
    EXPECT_DOUBLE_EQ(tiles.back().texA, tiles.rbegin()[1].texB + 1 / 6.0);
}

TEST(FilledVisitor, MakesAPairOfPolygonsForEachPiece) {
    const auto style    = MakeBare(20);
    // The doubled first point makes a piece without length, which must add no polygons. The one
    // real piece gives two, which meet on the path at v = 0.5.
    auto       polygons = Tile(*style, Points({{0, 0}, {0, 0}, {100, 0}}));
    ASSERT_EQ(polygons.size(), 2u);
    EXPECT_EQ(Corners(polygons[0]),
              (Expected{{0, 0, 0, 0.5}, {0, -10, 0, 1}, {100, -10, 1, 1}, {100, 0, 1, 0.5}}));
    EXPECT_EQ(Corners(polygons[1]),
              (Expected{{0, 10, 0, 0}, {0, 0, 0, 0.5}, {100, 0, 1, 0.5}, {100, 10, 1, 0}}));

    // The profile's point at 0.25 splits the straight leg at x = 25, hence two pairs. There the
    // half-width is half of 10; at the end the pressure of 0 would give nothing, and 0.5 is kept.
    style->AssignPressureProfile(MakeProfile({{0, 1}, {0.25, 0.5}, {1, 0}}));
    polygons = Tile(*style, Points({{0, 0}, {100, 0}}));
    ASSERT_EQ(polygons.size(), 4u);
    EXPECT_EQ(Corners(polygons[2]),
              (Expected{{25, 0, 0.25, 0.5}, {25, -5, 0.25, 1}, {100, -0.5, 1, 1}, {100, 0, 1, 0.5}}))
        << "never less than a pixel wide";
}

// Curves come as more pieces the larger the output is.
TEST(FilledVisitor, CornersOfCurvesArePointedOrCutWhateverTheirPiecesAre) {
    const auto style = MakeBare(20);
    const auto isCut = [&](int pieces, double limit) {
        style->SetJoinStyle(CLineStyle::Join_Direct, limit);
        T2DArrayPoint path; // two arcs of 60 degrees that meet at the top: the way turns there by 140 degrees
        // The second arc is the first one mirrored, and i = 0 is the corner they share. The radius
        // of a million keeps rounding to whole units from turning the short pieces noticeably.
        for (int i = -pieces; i <= pieces; ++i) {
            const double angle = std::numbers::pi / 3 * std::abs(i) / pieces, first = std::numbers::pi / 9;
            const double x = 1e6 * (std::sin(first + angle) - std::sin(first)),
                         y = 1e6 * (std::cos(first) - std::cos(first + angle));
            path.push_back(T2DDblPoint(i < 0 ? -y : y, x).Round());
        }
        // Pieces come in pairs and a cut corner adds a single triangle, so an odd number means
        // that it was cut.
        return Tile(*style, path).size() % 2 == 1;
    };
    for (const int pieces : {5, 20, 200}) {
        // A turn of 140 degrees makes a point 1 / cos 70, or 2.92, times the width, between the
        // two limits. With 5 pieces the chords next to the corner lean 6 degrees off the curve and
        // would give only 1 / sin 26, or 2.28. Measured on them, the corner would stay pointed at
        // a limit of 2.8.
        EXPECT_TRUE(isCut(pieces, 2.8)) << pieces;
        EXPECT_FALSE(isCut(pieces, 3.05)) << pieces;
    }
}

TEST(FilledVisitor, JoinsCorners) {
    const auto style = MakeBare(20);
    const auto count = [&](CLineStyle::JoinStyle join, double limit, CPoint end) {
        style->SetJoinStyle(join, limit);
        return Tile(*style, Points({{0, 0}, {100, 0}, end})).size() - 4;
    };
    EXPECT_EQ(count(CLineStyle::Join_Direct, 2, {100, 100}), 0u);
    EXPECT_EQ(count(CLineStyle::Join_Direct, 1, {100, 100}), 1u);
    EXPECT_EQ(count(CLineStyle::Join_Beveled, 4, {100, -100}), 1u);
    EXPECT_EQ(count(CLineStyle::Join_Rounded, 4, {100, 100}), 5u);
    EXPECT_EQ(count(CLineStyle::Join_Rounded, 4, {200, 2}), 0u) << "too slight";
    // No point is possible where the path turns back, whatever the limit. The 10 triangles of this
    // half turn are twice the 5 of the rounded quarter turn above.
    EXPECT_EQ(count(CLineStyle::Join_Direct, 4, {0, 0}), 10u) << "straight back";

    // Round to an eighth of a pixel
    style->SetJoinStyle(CLineStyle::Join_Rounded);
    for (const CPolygon& piece : Tile(*style, Points({{0, 0}, {100, 0}, {100, 100}})))
        if (piece.n == 3) {
            // The middle of a triangle's outer edge is where it falls short of the circle most.
            // Five triangles to a quarter turn span 18 degrees each, and 10 * (1 - cos 9) is
            // 0.123, just within the limit; four would miss by 0.19.
            const T2DDblPoint rim((piece.v[1].x + piece.v[2].x) / 2, (piece.v[1].y + piece.v[2].y) / 2);
            EXPECT_NEAR(rim.Distance({100, 0}), 10, 0.126);
        }

    // A short piece between two corners folds on its inner side.
    style->SetJoinStyle(CLineStyle::Join_Direct, 4);
    // The middle piece is 9 long but the half-width is 10, so the inner sides of its two corners
    // cross before they reach their full depth. They meet 4.5 from the path, at (95.5, 4.5), which
    // leaves a triangle. Its v is 0.5 - 4.5 / 20, or 0.275.
    const CPolygon folded = Tile(*style, Points({{0, 0}, {100, 0}, {100, 9}, {0, 9}}))[3];
    ASSERT_EQ(folded.n, 3);
    EXPECT_THAT(Corners(folded)[0], ElementsAre(95.5, 4.5, testing::FloatEq(0.5), testing::FloatEq(0.275f)));

    // No blots: the opacity at a corner is that of its place, wherever in the texture that is.
    const auto sliced        = MakeBrush(MakeInk());
    sliced->GetRepeatAreas() = MakeAreas(2);
    const auto fading        = MakeBare(20, sliced);
    fading->SetJoinStyle(CLineStyle::Join_Rounded);
    fading->AssignPressureProfile(MakeProfile({{0, 1}, {1, 0}}, 1));
    // On the path x + y is the distance covered, out of 1000 in all. Vertices beside it are up to
    // 10 off in each direction, which is why 0.015 is allowed.
    for (const CPolygon& polygon : Tile(*fading, Points({{0, 0}, {900, 0}, {900, 100}})))
        for (const Texture::CVertex& vertex : std::span(polygon.v, polygon.n))
            EXPECT_NEAR(vertex.opacity, 1 - (vertex.x + vertex.y) / 1000, 0.015);
}

// Also where a jump falls on a vertex
TEST(RepeatAreas, EveryTileShowsOneSlice) {
    // At a width of 400 the square texture is 400 long and its slices are 100, so jumps fall on
    // the path's points at 500 to 800. A polygon that reached across a jump would break the steady
    // 1 / 400 of u per unit checked below.
    const auto brush          = MakeBrush(MakeInk({32, 32}));
    brush->GetRepeatAreas()   = MakeAreas(2);
    const auto          style = MakeBare(400, brush);
    const T2DArrayPoint path  = Points({{0, 0}, {500, 0}, {600, 0}, {700, 0}, {800, 0}, {2000, 0}});

    CStroker stroker(&style->GetStroke(), style->GetSeed(), nullptr, true, true);
    stroker.Stroke(path.data(), int(path.size()), 400, style.get(), false, nullptr);
    std::vector<CPolygon> polygons = Tile(*style, path);
    polygons.insert(polygons.end(), stroker.GetOuterPolygons().begin(), stroker.GetOuterPolygons().end());
    for (const CPolygon& polygon : polygons)
        if (polygon.v[0].x > 0 && polygon.v[2].x < 2000) {
            EXPECT_FLOAT_EQ(polygon.v[2].u - polygon.v[0].u, (polygon.v[2].x - polygon.v[0].x) / 400)
                << polygon.v[0].x;
        }
}

TEST(OutlineVisitor, GoesOutAndBackWithCaps) {
    const auto outline = [](CLineStyle::LineCap cap) {
        const auto style = MakeBare(8);
        style->SetLineCap(cap);
        const T2DArrayPoint    path = Points({{0, 0}, {50, 0}});
        CStrokeVisitor_Outline visitor(nullptr, style->GetStroke());
        CStrokeHelper(*style, {}, path.data(), 2, false, nullptr).Generate(visitor, 1);
        return std::vector<T2DDblPoint>(visitor.GetOutline());
    };
    using Ring = std::vector<T2DDblPoint>;
    // The ring runs out along one side and back along the other. The caps add their points at both
    // ends: one at the tip for a round cap, two for an extended one, each 4 beyond the path.
    EXPECT_EQ(outline(CLineStyle::Flat), (Ring{{0, -4}, {50, -4}, {50, 4}, {0, 4}}));
    EXPECT_EQ(outline(CLineStyle::Round), (Ring{{-4, 0}, {0, -4}, {50, -4}, {54, 0}, {50, 4}, {0, 4}}));
    EXPECT_EQ(outline(CLineStyle::Extended),
              (Ring{{-4, -4}, {0, -4}, {50, -4}, {54, -4}, {54, 4}, {50, 4}, {0, 4}, {-4, 4}}));
}

TEST(OutlineVisitor, FollowsCornersAndPressureAndFillsItsRing) {
    const auto style = MakeBare(8);
    style->SetJoinStyle(CLineStyle::Join_Direct, 10);
    const auto outline = [&](const T2DArrayPoint& path) {
        test::Recorder         context;
        const auto             renderer = MakePtr<DrawingLineRendererRC>(&context);
        CStrokeVisitor_Outline visitor(renderer.get(), style->GetStroke());
        CStrokeHelper(*style, {}, path.data(), int(path.size()), false, style->GetPressureProfile())
            .Generate(visitor, 1);
        visitor.Output();
        return std::abs(test::Area(context.Device().shapes.at(0)));
    };
    // A pointed corner adds on the outside just what the inside loses, so the area is the length
    // of 80 times the width. Cutting the corner would make it smaller.
    EXPECT_EQ(outline(Points({{0, 0}, {50, 0}, {50, 30}})), 80 * 8);
    style->AssignPressureProfile(MakeProfile({{0, 1}, {0.5, 0.5}, {1, 1}}));
    // The width goes from 8 to 4 and back, 6 on average.
    EXPECT_EQ(outline(Points({{0, 0}, {100, 0}})), 100 * 6);
}

TEST(StrokeVisitor, ClipsPolygons) {
    const T2DDblRect rect(0, 10, 0, 10);
    const auto       polygon = [](std::vector<T2DDblPoint> points) {
        // With u equal to x at every vertex, those that clipping adds on an edge must keep the two
        // equal, which shows that u is interpolated along with the position.
        CPolygon made{.n = int(points.size())};
        for (int i = 0; i < made.n; ++i)
            made.v[i] = {.u = float(points[i].x), .x = float(points[i].x), .y = float(points[i].y)};
        return made;
    };
    // The polygons lie inside, around the whole rectangle, across it with no vertex inside, beside
    // it, and past its corner. The last one's box overlaps the rectangle although the triangle
    // does not, so comparing boxes would not be enough.
    for (const auto& [points, touches] : std::vector<std::pair<std::vector<T2DDblPoint>, bool>>{
             {{{1, 1}, {5, 1}, {3, 4}}, true},
             {{{-9, -9}, {19, -9}, {19, 19}, {-9, 19}}, true},
             {{{-5, 4}, {15, 4}, {15, 6}}, true},
             {{{-9, 1}, {-1, 1}, {-3, 8}}, false},
             {{{-9, 5}, {5, -9}, {-9, -9}}, false}}) {
        CPolygon clipped;
        EXPECT_EQ(CStrokeVisitor::PolyRectClipSC(polygon(points), rect), touches);
        EXPECT_EQ(CStrokeVisitor::PolyRectClipSH(clipped, polygon(points), rect), touches);
        for (const Texture::CVertex& vertex : std::span(clipped.v, clipped.n)) {
            EXPECT_TRUE(vertex.x >= 0 && vertex.x <= 10 && vertex.y >= 0 && vertex.y <= 10);
            EXPECT_NEAR(vertex.u, vertex.x, 1e-5);
        }
    }
    // Every edge of the comb crosses y = 10, the closing one too. The 16 crossings and the 8
    // points inside would make 24 vertices, more than the 16 allowed.
    std::vector<T2DDblPoint> comb;
    for (int i = 0; i < 16; ++i)
        comb.emplace_back(i * 0.6, i % 2 ? 5 : 15);
    CPolygon clipped;
    EXPECT_TRUE(CStrokeVisitor::PolyRectClipSH(clipped, polygon(comb), rect));
    EXPECT_LE(clipped.n, 16);
}

TEST(Stroker, KeepsItsHalvesApartAndClosesCorners) {
    const CStroke       stroke;
    const T2DArrayPoint straight = Points({{0, 0}, {0, 0}, {100, 0}}),
                        square(CRect(0, 0, 40000, 40000), true);

    CStroker outer(&stroke, 0, nullptr, false, true);
    outer.Stroke(straight.data(), 3, 20, false, CLineStyle::Join_Direct, 4, nullptr);
    EXPECT_TRUE(outer.GetInnerPolygons().empty());
    ASSERT_EQ(outer.GetOuterPolygons().size(), 1u);
    EXPECT_EQ(Corners(outer.GetOuterPolygons().front()),
              (Expected{{0, 0, 0, 0}, {0, -10, 0, 1}, {100, -10, 1, 1}, {100, 0, 1, 0}}));

    // The corner where it closes has two halves, for u starts again there.
    CStroker both(&stroke, 0, nullptr, true, true);
    // Four blocks for the sides are always there. Of the four corners three are whole and the
    // closing one comes in two halves, so a cut gives 3 + 2 triangles and a round corner 3 * 7 +
    // 8. The stroker is used again each time, and its counts must not add up.
    for (const auto& [join, limit, triangles] : {std::tuple(CLineStyle::Join_Direct, 4, 0u),
                                                 {CLineStyle::Join_Direct, 1, 3 + 2},
                                                 {CLineStyle::Join_Beveled, 4, 3 + 2},
                                                 {CLineStyle::Join_Rounded, 4, 3 * 7 + 8}}) {
        both.Stroke(square.data(), 5, 16000, true, join, limit, nullptr);
        EXPECT_EQ(both.GetOuterPolygons().size(), 4 + triangles);
        EXPECT_EQ(both.GetBBox(), T2DDblRect(-8000, 48000, -8000, 48000));
        EXPECT_EQ(Corners(both.GetInnerPolygons().front())[0], (std::array<float, 4>{8000, 8000, 0, 0}));
        // A side is a quarter of the way round. A closing corner made in one piece would run from
        // u = 1 back to 0 and fail here.
        for (const CPolygon& block : both.GetOuterPolygons())
            EXPECT_LE(std::abs(block.v[0].u - block.v[2].u), 0.25);
    }

    const auto profile = MakeProfile({{0, 1}, {0.5, 0.5}, {1, 1}}, 1);
    CStroker   thinned(&stroke, 0, profile.get(), false, true);
    thinned.Stroke(straight.data(), 3, 20, false, CLineStyle::Join_Direct, 4, nullptr);
    ASSERT_EQ(thinned.GetOuterPolygons().size(), 2u);
    EXPECT_EQ(thinned.GetOuterPolygons().front().v[2].y, -5);
    EXPECT_EQ(thinned.GetOuterPolygons().front().v[2].opacity, 0.5);
}

TEST(Spray, SteadyDabsStandAtEvenSteps) {
    const auto brush = MakeSpray(MakeInk({64, 32}), true);
    const auto dabs  = Spray(brush, Points({{0, 0}, {0, 450}}));
    ASSERT_EQ(dabs.size(), 5u);
    EXPECT_EQ(Corners(dabs[2].first),
              (Expected{{-100, 250, 0, 0}, {100, 250, 1, 0}, {100, 150, 1, 1}, {-100, 150, 0, 1}}));
    EXPECT_EQ(dabs[2].first.v[0].opacity, 0.75);

    brush->SetRotateWithPath(1);
    const CPolygon turned = Spray(brush, Points({{0, 0}, {0, 450}}))[0].first;
    EXPECT_NEAR(turned.v[1].y - turned.v[0].y, 200, 1e-3) << "u runs along the path";

    // A fixed jitter stands at the end of its range, which is against the path.
    brush->SetJitterX(0.1);
    brush->SetJitterXController(Controller_Fixed);
    EXPECT_NEAR(CentreOf(Spray(brush, Points({{0, 0}, {0, 450}}))[1].first).y, 80, 1e-3);
}

TEST(Spray, GoesOnFromPieceToPieceAndClips) {
    const auto             style = MakeBare(100, MakeSpray(MakeInk({32, 32}), true));
    const T2DArrayPoint    first = Points({{0, 0}, {120, 0}}), second = Points({{120, 0}, {120, 100}});
    CStrokeVisitor_Sprayed visitor(nullptr, style->GetStroke(), 0);
    const CRect            elsewhere(1000, 1000, 2000, 2000);
    // Dabs stand 50 apart, at 0, 50 and 100, so 20 of the piece are left over and the next dab
    // comes 30 into the second one. A clip that keeps none of them must still move this position
    // on and widen the box, which is why the same visitor is passed again.
    CStrokeHelperSprayed(*style, {}, first.data(), 2, false, 1, nullptr).Generate(visitor, &elsewhere);
    EXPECT_TRUE(visitor.GetPolygons().empty());
    EXPECT_EQ(visitor.GetBBox(), T2DDblRect(-50, 150, -50, 50));
    CStrokeHelperSprayed(*style, {}, second.data(), 2, false, 1, nullptr).Generate(visitor, nullptr);
    EXPECT_EQ(CentreOf(visitor.GetPolygons().at(0).first), T2DDblPoint(120, 30));
}

TEST(Spray, ControllersDriveTexturesSizesAndOpacity) {
    const auto brush = MakeSpray(MakeInk({32, 32}), true);
    brush->AppendTexture(MakeInk({32, 32}).get());
    brush->AppendTexture(MakeInk({32, 32}).get());
    const T2DArrayPoint path    = Points({{0, 0}, {200, 0}});
    const auto          rising  = MakeProfile({{0, 0}, {1, 1}}, 1);
    const auto          indices = [&](StrokeBrushController controller) {
        brush->SetTextureController(controller);
        std::string text;
        for (const auto& dab : Spray(brush, path, 1, rising.get()))
            for (int i = 0; i < 3; ++i)
                if (dab.second == brush->GetTexture(i, -1))
                    text += char('0' + i);
        return text;
    };
    EXPECT_EQ(indices(Controller_Forward), "1201");
    EXPECT_EQ(indices(Controller_Backward), "2102");
    // The four dabs meet pressures of 0, 0.25, 0.5 and 0.75. Times 3 textures and cut to whole
    // numbers that is 0, 0, 1, 2. Inverted, the first gives 3, which has to be held to the last
    // index, 2.
    EXPECT_EQ(indices(Controller_Pressure), "0012");
    EXPECT_EQ(indices(Controller_InvertedPressure), "2210");
    // The texture choice draws from a sequence of its own, seeded with the stroke's seed of 1 plus
    // 8.
    TCRandom    random(1 + 8);
    std::string drawn;
    for (int i = 0; i < 4; ++i)
        drawn += char('0' + random() % 3);
    EXPECT_EQ(indices(Controller_Random), drawn);

    brush->SetAlphaController(Controller_Pressure);
    EXPECT_FLOAT_EQ(Spray(brush, path, 1, rising.get())[2].first.v[0].opacity, 0.75 * (0.1 + 0.9 * 0.25));

    brush->SetScaleController(Controller_Backward);
    const auto shrinking = Spray(brush, path);
    EXPECT_FLOAT_EQ(shrinking[0].first.v[0].y, 50 * (0.1 + 0.9 * 0.9));
    EXPECT_FLOAT_EQ(shrinking[1].first.v[0].y, 50 * (0.1 + 0.9 * 0.8));
    // The step shrinks with the size of the dab it starts from: 50 * 0.91 is 45.5.
    EXPECT_NEAR(CentreOf(shrinking[1].first).x, 50 * (0.1 + 0.9 * 0.9), 0.51);

    const auto varied = MakeSpray(MakeInk({32, 32}));
    EXPECT_EQ(Corners(Spray(varied, path, 3)[2].first), Corners(Spray(varied, path, 3)[2].first));
    EXPECT_NE(Corners(Spray(varied, path, 3)[2].first), Corners(Spray(varied, path, 4)[2].first));
    varied->SetOverlap(0);
    EXPECT_EQ(Spray(varied, Points({{0, 0}, {2000000000, 0}})).size(),
              size_t(CStrokeVisitor_Sprayed::mostDabs));
}

TEST(Spray, ItsBoxHasAMarginForOverlapAndJitter) {
    const auto brush = MakeSpray(MakeInk({32, 32}), true);
    const auto style = MakeBare(10, brush);
    brush->SetOverlap(0.25);
    EXPECT_EQ(style->GetBBox(Points({{0, 0}, {100, 0}}), false).top, -5 - 3);
    brush->SetOverlap(0.5);
    brush->SetJitterX(0.25);
    brush->SetJitterY(1);
    // The overlap of 0.5 and the jitter of 1 add up to 1.5 times the width of 10. The smaller
    // jitter of 0.25 adds nothing here. Above, 2.5 was rounded up to 3.
    EXPECT_EQ(style->GetBBox(Points({{0, 0}, {100, 0}}), false).top, -5 - 15);
}

TEST(PressureSettings, RespondThroughACacheThatCopiesShare) {
    CStroke_Pressure settings;
    EXPECT_EQ(settings.GetWidthAtParam(0.3), 1);
    const double upper = 0.8, lower = 0.2;
    settings.SetPressure(MakeProfile({{0, 0}, {1, 1}})->GetProfile());
    settings.SetPressureRange(&upper, &lower);
    settings.SetWidthScale(0.5);
    EXPECT_EQ(settings.GetPressureAtParam(0.5), upper);

    const CStroke_Pressure copy = settings;
    settings.CreatePressureCache(20, T2DLtScale(1000, 50));
    const StrokeDblCurveMetrics* const first = settings.GetPressureCache();
    // The copy was made before the cache and still sees it. Half the way between 0.2 and 0.8 is
    // 0.5, and the width scale of 0.5 takes off half of what is missing to 1, leaving 0.75. Before
    // there was a cache, the upper bound was returned instead.
    EXPECT_DOUBLE_EQ(copy.GetPressureAtParam(0.5), 0.5);
    EXPECT_DOUBLE_EQ(copy.GetWidthAtParam(0.5), 0.75);
    EXPECT_EQ(&copy.GetCriticalSection(), &settings.GetCriticalSection());
    copy.CreatePressureCache(40, T2DLtScale(1000, 50));
    EXPECT_NE(settings.GetPressureCache(), first);
    // Several caches are kept side by side: the request for 25 goes back to the one made for 20,
    // at its old address, so making the one for 40 must not have freed it.
    copy.CreatePressureCache(25, T2DLtScale(1000, 50));
    EXPECT_EQ(settings.GetPressureCache(), first);

    EXPECT_TRUE(copy == settings);
    settings.SetPressure(copy.GetPressure());
    EXPECT_FALSE(copy == settings);

    settings.SetOpacityScale(0.25);
    CStroke_Pressure read;
    test::Loaded(test::Archived([&](CArchive& archive) { settings.Serialize(archive); }),
                 [&](CArchive& archive) { read.Serialize(archive); });
    read.CreatePressureCache(20, T2DLtScale(1000, 50));
    // Pressure ends at 0.8, so the width is 1 - 0.5 * 0.2. At the start it is 0.2, and the opacity
    // is 1 - 0.25 * 0.8. Both fail if a scale or the range is lost in the archive.
    EXPECT_DOUBLE_EQ(read.GetWidthAtParam(1), 0.9);
    EXPECT_DOUBLE_EQ(read.GetOpacityAtParam(0), 0.8);
}

// The long legs of a wide stroke are cut by many pieces of a curve.
TEST(TexturedStroke, HasNoCracksAtAPrintersSize) {
    const auto full = MakePtr<CMonoBitmap>(256, 64, 8, CBitmap::Order::Bgr);
    full->ClearBitmapBits(nullptr, 255, false);
    CBitmapRC page;
    page.Create(CSize(3200, 2400), CBitmapRC::Depth32, CRect(0, 0, 40000, 30000));
    page.Clear(~0u);
    CLineStyleStroke brush(8555.0);
    brush.GetStroke().SetTexture(full.get());
    const CFillSolid  black(RGB(0, 0, 0));
    const CPenSession pen(&page, &black, &brush);
    T2DCurve          path;
    path.StartCurve({25626, 17364});
    path.AddLine({13753, 10017});
    path.AddCubic({10074, 23125}, {33259, 21256}, {18394, 5757});
    page.Curve(path);

    const TovixPixels::View& seen   = page.GetBitmap()->GetView();
    const auto               isDark = [&](int x, int y) { return InkAt(seen, x, y) > 245; };
    int                      cracks = 0;
    // A crack is a lighter pixel with nearly full ink 3 pixels away on two opposite sides. The
    // stroke's own edge has ink on one side only and does not count. The margin of 3 keeps those
    // neighbours within the page.
    for (int y = 3; y < seen.height - 3; ++y)
        for (int x = 3; x < seen.width - 3; ++x)
            cracks += InkAt(seen, x, y) < 155 &&
                      ((isDark(x - 3, y) && isDark(x + 3, y)) || (isDark(x, y - 3) && isDark(x, y + 3)));
    EXPECT_LT(cracks, 20);
}

} // namespace strokes
