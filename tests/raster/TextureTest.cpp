/*
 * Checks Draw, which paints polygons with texture coordinates and opacities into a picture, from a
 * source picture or from the opacities alone. Small builders make quads and rings of quads, and
 * the results are compared with computed areas, exact bytes or a second run that must agree. Much
 * of it concerns ownership of pixels: neighbouring polygons share an edge, and a pixel there must
 * be painted once. The last tests cover the polygon's own methods and input with wild numbers.
 */
#include "platform/raster/Texture.h"

#include "tests/raster/TestPictures.h"
#include "tests/support/Pictures.h"

#include <gtest/gtest.h>

#include <numbers>
#include <numeric>

using namespace Texture;
using TovixPixels::Layout;

namespace {

// The vertices go into the polygon's fixed array without a check, so a list must not be longer
// than that array.
CPolygon PolygonOf(std::initializer_list<CVertex> vertices) {
    CPolygon polygon;
    std::ranges::copy(vertices, polygon.v);
    polygon.n = int(vertices.size());
    return polygon;
}

// The whole texture, from its left top clockwise
CPolygon Quad(T2DDblPoint a, T2DDblPoint b, T2DDblPoint c, T2DDblPoint d, float opacity = 1) {
    // The texture's v runs upwards, so the upper corners get 1. The edge flag is not given and
    // keeps its default, which marks a real border.
    const auto vertex = [&](float u, float v, T2DDblPoint at) {
        return CVertex{u, v, opacity, 1, float(at.x), float(at.y)};
    };
    return PolygonOf({vertex(0, 1, a), vertex(1, 1, b), vertex(1, 0, c), vertex(0, 0, d)});
}

// The callers list the rectangle as left, right, top, bottom.
CPolygon Upright(const T2DDblRect& r, float opacity = 1) {
    return Quad({r.left, r.top}, {r.right, r.top}, {r.right, r.bottom}, {r.left, r.bottom}, opacity);
}

// The covered area in pixels; a level of 51 counts as a fifth of one.
double Ink(const Picture& mask) { return std::accumulate(mask.bytes.begin(), mask.bytes.end(), 0.0) / 255; }

// Round (100, 100), between the radii 50 and 90, with soft borders and seams between the quads
std::vector<CPolygon> RingOfQuads(int count, float opacity, bool clockwise) {
    std::vector<CPolygon> ring;
    for (int i = 0; i < count; ++i) {
        const auto at = [&](int step, double radius) {
            // The remainder brings the last quad back to the very same vertices as the first.
            // Without it the rounding of a full turn would leave them slightly apart.
            const double angle = 2 * std::numbers::pi * (step % count) / count;
            return T2DDblPoint(100 + radius * std::cos(angle), 100 + radius * std::sin(angle));
        };
        CPolygon quad  = Quad(at(i, 90), at(i + 1, 90), at(i + 1, 50), at(i, 50), opacity);
        // Vertex 0 thus speaks for the edge to vertex 3, and vertex 2 for the edge to vertex 1.
        // The flags move with their vertices when the array is reversed, so the same edges remain
        // seams in both orders.
        quad.v[0].edge = quad.v[2].edge = 0; // walking anticlockwise, the radial edges leave these
        if (!clockwise)
            std::reverse(quad.v, quad.v + 4);
        ring.push_back(quad);
    }
    return ring;
}

TEST(Texture, ARingOfQuadsCoversItsAreaAndEveryInnerPixelOnce) {
    for (const bool clockwise : {true, false}) {
        // Const though Draw writes to them: the view holds a plain pointer to the bytes.
        const Picture mask(Layout::Grey8, 200, 200), half(Layout::Grey8, 200, 200);
        Draw(mask.view, nullptr, RingOfQuads(48, 1, clockwise), nullptr, {.smoothEdges = true});
        Draw(half.view, nullptr, RingOfQuads(48, 0.5, clockwise), nullptr, {.smoothEdges = true});
        // A regular polygon with 48 corners has the area 24 * sin(2 * pi / 48) * r * r. The
        // difference for both radii is about 17543 pixels, some 50 less than between true circles.
        EXPECT_NEAR(Ink(mask), 24 * std::sin(std::numbers::pi / 24) * (90 * 90 - 50 * 50), 4);
        // Levels between 0 and 255 show that the borders really are soft.
        EXPECT_GT(std::ranges::count_if(mask.bytes, [](BYTE level) { return level % 255 != 0; }), 600);
        for (int y = 0; y < 200; ++y)
            for (int x = 0; x < 200; ++x)
                ASSERT_TRUE(std::abs(std::hypot(x - 99.5, y - 99.5) - 70) > 19 || *half.At(x, y) == 128)
                    << x << " " << y;
    }
}

TEST(Texture, OpacitiesAloneGiveWhatAWhitePictureGives) {
    const Picture white(Layout::Grey8, 2, 2, 255);
    for (const float opacity : {1.f, 0.5f}) {
        const Picture  alone(Layout::Grey8, 200, 200), sampled(Layout::Grey8, 200, 200);
        const COptions options{.sampler = Nearest, .mode = Mode::Greatest, .smoothEdges = true};
        Draw(alone.view, nullptr, RingOfQuads(48, opacity, true), nullptr, options);
        Draw(sampled.view, nullptr, RingOfQuads(48, opacity, true), &white.view, options);
        EXPECT_TRUE(alone.bytes == sampled.bytes) << opacity;
    }
}

TEST(Texture, AGridWithVerticesOnPixelCentresOwnsEachPixelOnce) {
    std::mt19937 dice(1);
    T2DDblPoint  nodes[9][9];
    for (int i = 0; i < 81; ++i) {
        // The outermost nodes keep their coordinate across the rim, so the grid's outline stays a
        // square from 0.5 to 80.5. Inner coordinates move by up to 4 pixels either way and stay on
        // pixel centres, the hardest case for ownership.
        const auto moved = [&](int step) { return step * 10 + 0.5 + (step % 8 ? int(dice() % 9) - 4 : 0); };
        nodes[i / 9][i % 9] = {moved(i % 9), moved(i / 9)};
    }
    std::vector<CPolygon> grid;
    for (int y = 0; y < 8; ++y)
        for (int x = 0; x < 8; ++x)
            grid.push_back(Quad(nodes[y][x], nodes[y][x + 1], nodes[y + 1][x + 1], nodes[y + 1][x], 0.5));
    // Makes sure that the dice gave some dented quads, so that these are tested too.
    ASSERT_FALSE(std::ranges::all_of(grid, &CPolygon::IsConvex));
    const Picture mask(Layout::Grey8, 90, 90);
    Draw(mask.view, nullptr, grid, nullptr, {});
    // The square touches 81 centres in each direction, but those on one of two opposite sides
    // belong to it and those on the other do not, which leaves 80.
    EXPECT_EQ(std::ranges::count(mask.bytes, 128), 80 * 80);
    EXPECT_EQ(std::ranges::count(mask.bytes, 0), 90 * 90 - 80 * 80);
}

TEST(Texture, AnUprightPictureComesBackByteForByte) {
    for (const SourceSampler sampler : {Nearest, Smooth})
        for (const Layout layout : {Layout::Grey8, Layout::Bgr32, Layout::Rgb24}) {
            const Picture source = Picture::Noise(layout, 333, 77),
                          target(source.size == 1 ? layout : Layout::Bgr32, 333, 77);
            const CPolygon quad = Upright({0, 333, 0, 77});
            Draw(target.view, nullptr, {&quad, 1}, &source.view, {.sampler = sampler, .smoothEdges = true});
            // The index runs on through all rows as if they were one, which is possible since a
            // Picture has no padding.
            for (int i = 0; i < 333 * 77; ++i) {
                const BYTE *from = source.At(i, 0), *to = target.At(i, 0);
                if (layout == Layout::Rgb24)
                    ASSERT_TRUE(to[0] == from[2] && to[1] == from[1] && to[2] == from[0] && to[3] == 255)
                        << i;
                else
                    ASSERT_TRUE(from[source.size - 1] == 0 || std::equal(from, from + source.size, to)) << i;
            }
        }
}

TEST(Texture, ModesAndAlphas) {
    // The quad's opacity of 0.5 halves the alpha 102 to 51, a share of 0.2. On an opaque target
    // 100 becomes 100 + 0.2 * (200 - 100) = 120, and the fourth byte stays.
    const struct {
        COptions          options;
        // In the third case two shares of 0.2 give the alpha 0.2 + 0.8 * 0.2 = 0.36, or 92, and
        // the first colour (0.2 * 180 + 0.16 * 0) / 0.36 = 100. Greatest compares 200 * 0.5 = 100
        // with what is there: 90 gives way and 110 stays.
        std::vector<BYTE> below, above, expected;
    } cases[] = {{{.opaqueTarget = true}, {0, 100, 200, 7}, {255, 200, 0, 102}, {51, 120, 160, 7}},
                 {{}, {0, 100, 200, 0}, {255, 200, 0, 102}, {255, 200, 0, 51}},
                 {{}, {0, 100, 200, 51}, {180, 190, 20, 102}, {100, 150, 100, 92}},
                 {{.mode = Mode::Greatest}, {90}, {200}, {100}},
                 {{.mode = Mode::Greatest}, {110}, {200}, {110}}};
    for (const auto& [options, below, above, expected] : cases) {
        Picture source(below.size() == 1 ? Layout::Grey8 : Layout::Bgr32, 1, 1),
            target(source.view.layout, 1, 1);
        // The sizes are equal, so the assignment reuses the memory that the view points to.
        source.bytes        = above;
        target.bytes        = below;
        const CPolygon quad = Upright({0, 1, 0, 1}, 0.5);
        Draw(target.view, nullptr, {&quad, 1}, &source.view, options);
        EXPECT_LE(LargestDifference(target.bytes, expected), 1) << int(expected[0]);
    }
}

// Black and white squares of field pixels, black at the left top.
Picture Chequers(int size, int field) {
    Picture picture(Layout::Bgr24, size, size);
    for (int i = 0; i < size * size; ++i)
        std::fill_n(picture.At(i, 0), 3, (i % size / field + i / size / field) % 2 * 255);
    return picture;
}

TEST(Texture, AMuchReducedPictureShowsNoMoire) {
    // About 14 source pixels fall on one target pixel in each direction. Picking single ones would
    // give 0 or 255, and only an average over the whole area gives a steady 128.
    const Picture  source = Chequers(1000, 1), target(Layout::Bgr32, 70, 70);
    const CPolygon quad   = Upright({0, 70, 0, 70});
    Draw(target.view, nullptr, {&quad, 1}, &source.view, {.opaqueTarget = true});
    for (int i = 0; i < 70 * 70; ++i)
        ASSERT_NEAR(*target.At(i, 0), 128, 1);
}

TEST(TextureThreads, TilesEqualOneRun) {
    const Picture source = Chequers(900, 37), whole(Layout::Bgr32, 640, 420, 200),
                  tiled(Layout::Bgr32, 640, 420, 200);
    auto polygons = RingOfQuads(12, 1, true);
    // Reaches beyond the picture on three sides and lies over the ring with 0.8 opacity, so the
    // order of drawing matters within the tiles too.
    polygons.push_back(Quad({300, -40}, {700, 110}, {550, 510}, {150, 360}, 0.8f));
    // Its last corner is dented inwards.
    polygons.push_back(Quad({20, 230}, {140, 250}, {120, 400}, {90, 290}));
    const COptions options{.smoothEdges = true, .opaqueTarget = true};
    Draw(whole.view, nullptr, polygons, &source.view, options);
    for (int y = 0; y < 420; y += 53)
        for (int x = 0; x < 640; x += 97) {
            // The last column and row of tiles extend past the picture, to 679 and 424, and must
            // be cut there.
            const CRect tile(x, y, x + 97, y + 53);
            Draw(tiled.view, &tile, polygons, &source.view, options);
        }
    test::Show(whole.view, "texture");
    EXPECT_TRUE(whole.bytes == tiled.bytes);
}

TEST(Texture, PolygonsAreClippedAndAsked) {
    CPolygon quad = Upright({0, 10, 0, 10});
    // The clip goes beyond the quad at the right and the top, so those two edges are not cut. What
    // remains is 5 to 10 across and 0 to 8 down.
    quad.SetClipped({5, 20, -5, 8});
    ASSERT_EQ(quad.n, 4);
    for (const CVertex& vertex : std::span(quad.v, 4)) {
        EXPECT_FLOAT_EQ(vertex.u, vertex.x / 10);
        EXPECT_FLOAT_EQ(vertex.v, 1 - vertex.y / 10);
        EXPECT_EQ(vertex.edge, vertex.x == 10) << "the cuts, left and below, are seams";
    }
    // The result is 0 for a point inside or on the border and 1 for one outside. The left cut lies
    // at u = 5 / 10 = 0.5.
    EXPECT_EQ(quad.PtInPolygon_Texture(0.4, 0.5), 1);
    EXPECT_EQ(quad.PtInPolygon_Texture(0.5, 0.5), 0);
    EXPECT_EQ(quad.PtInPolygon_Texture(0.7, 0.5), 0);
    quad.SetClipped({30, 40, 0, 10});
    EXPECT_EQ(quad.n, 0);

    CPolygon star;
    // Each step is two fifths of a turn, which draws a five-pointed star. All its corners turn the
    // same way, so IsConvex cannot go by the direction of the turns alone.
    for (star.n = 0; star.n < 5; ++star.n)
        star.v[star.n] = {.x = std::cos(star.n * 2.513f), .y = std::sin(star.n * 2.513f)};
    EXPECT_FALSE(star.IsConvex());
    // Removed from the end, so the first three vertices keep their places and form a triangle.
    star.RemoveAt(4);
    star.RemoveAt(3);
    EXPECT_TRUE(star.IsConvex());
}

TEST(TextureHostile, WildPolygonsStayInsideTheirPictures) {
    std::mt19937  dice(1);
    const float   wild[] = {NAN, INFINITY, 3e38f, -3e38f, 1e9f, -5e9f, 1e-40f, 0, 0.5f, 1, 12, 39.5f};
    const Picture source = Picture::Noise(Layout::Bgr32, 37, 50), colours(Layout::Rgb32, 40, 30),
                  mask(Layout::Grey8, 40, 30);
    for (int i = 0; i < 3000; ++i) {
        const auto number = [&](float most) {
            // About one number in twelve is wild; the others lie between 0 and most, both
            // included.
            return dice() % 12 ? most * (dice() % 1000) / 999 : wild[dice() % std::size(wild)];
        };
        CPolygon polygon;
        for (CVertex& vertex : polygon.v)
            vertex = {number(1), number(1), number(1), 1, number(40), number(30), BYTE(dice() % 2)};
        // Usually 0 to 5 vertices, but in every fifth round from -2 to 19. The loop above fills
        // all slots of the array whatever the count.
        polygon.n = i % 5 ? dice() % 6 : int(dice() % 22) - 2;
        if (i % 7 == 0)
            polygon.SetClipped({3, 35, 3, 25});
        Draw(i % 2 ? colours.view : mask.view, nullptr, {&polygon, 1}, i % 3 ? &source.view : nullptr,
             {.smoothEdges = i % 4 < 2});
    }
    // Shows that some of the polygons were really painted, and not all rejected.
    EXPECT_GT(Ink(mask), 0);
}

} // namespace
