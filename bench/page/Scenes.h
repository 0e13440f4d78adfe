// The five scenes, and the pieces that they are made of
#pragma once

#include "bench/page/Scene.h"
#include "platform/fonts/TextOutline.h"
#include "src/text/Font.h"

#include <numbers>
#include <random>

namespace page {

// Makes the same items on every machine
class SceneMaker {
public:
    SceneMaker(std::string name, int width, int height) : scene{std::move(name), width, height} {}

    // Open to callers, who change its name or settings once the items are in and then move it out.
    Scene scene;

    // Divides 32 random bits by 2 to the power of 32, so the fraction is at least 0 and below 1.
    // The formula is written out because the standard fixes the numbers of mt19937, but not how
    // its distributions use them.
    double Between(double low, double high) { return low + (high - low) * (random() / 4294967296.0); }

    T2DDblPoint Anywhere() { return OnGrid(Between(0, scene.width), Between(0, scene.height)); }

    // Round about a centre, at changing distances
    Contour Around(T2DDblPoint centre, double radius, int corners) {
        Contour      ring;
        // The angles rise in even steps from a random start, and the distances vary between half
        // the radius and the whole. So the corners go round the centre in order, however uneven
        // the ring looks.
        const double first = Between(0, turn);
        for (int i = 0; i < corners; ++i) {
            const double angle    = first + turn * i / corners;
            const double distance = radius * Between(0.5, 1);
            ring.points.push_back(
                OnGrid(centre.x + distance * std::cos(angle), centre.y + distance * std::sin(angle)));
        }
        return ring;
    }

    // A smooth curve through such points
    Contour Blob(T2DDblPoint centre, double radius) {
        constexpr int count = 8;
        const Contour knots = Around(centre, radius, count);
        // Adding the count before the remainder makes the index wrap at both ends: -1 gives knot
        // 7, and 9 gives knot 1.
        const auto    knot  = [&](int i) { return knots.points[(i + count) % count]; };
        // The control points lie a sixth of the way between the two neighbours to either side of
        // the knot, so the curve passes through it without a corner. With neighbours at x = 0 and
        // 60 and the knot at 30, they lie at 20 and 40.
        const auto    lean  = [&](int i, int side) {
            return OnGrid(knot(i).x + side * (knot(i + 1).x - knot(i - 1).x) / 6,
                              knot(i).y + side * (knot(i + 1).y - knot(i - 1).y) / 6);
        };
        // One start and eight times three points make 25, and the last repeats the first, so the
        // curve is closed by its own points.
        Contour blob{{knot(0)}, true};
        for (int i = 0; i < count; ++i)
            blob.points.insert(blob.points.end(), {lean(i, 1), lean(i + 1, -1), knot(i + 1)});
        return blob;
    }

    Item& AddPolygon(double radius, BYTE opacity) {
        const int corners = 3 + int(random() % 6);
        return Add({.path  = {Around(Anywhere(), radius, corners)},
                    .paint = {.colour = Colour(), .opacity = opacity}});
    }

    Item& AddBlob(double radius, Paint::Kind kind, BYTE opacity) {
        // Drawn once and kept, since both the shape and its gradient are placed by it.
        const T2DDblPoint centre = Anywhere();
        const T2DDblPoint start =
            kind == Paint::Radial ? centre : OnGrid(centre.x - radius, centre.y - radius / 2);
        // With a radius of 400, a linear gradient runs from 400 left and 200 above the centre to
        // 400 right and 200 below. A radial one starts in the centre instead, and its circle has a
        // radius of about 447.
        const T2DDblPoint end = OnGrid(centre.x + radius, centre.y + radius / 2);
        return Add(
            {.path = {Blob(centre, radius)}, .paint = {kind, Colour(), Colour(), start, end, opacity}});
    }

    Item& AddBox(int side, bool onPixels, Paint::Kind kind) {
        // Rounded to whole pixels, a box with a whole side covers its pixels fully; elsewhere its
        // edges cover some of them in part.
        const T2DDblPoint start = onPixels ? T2DDblPoint(Anywhere().Round()) : Anywhere();
        const T2DDblPoint end(start.x + side, start.y + side);
        return Add({.kind  = Item::Box,
                    .paint = {kind, Colour(), Colour(), start, end, 128},
                    .box   = T2DDblRect(start.x, end.x, start.y, end.y)});
    }

    // Gives two more colours to the items made so far, so it has to come after the last of them.
    // As these colours are drawn at the end, the shapes are the same as they would be without it.
    void GiveFourStops() {
        for (Item& item : scene.items)
            item.paint.between = {Colour(), Colour()};
    }

    // Each point lies within one step of the point before it, across and down, so a line may
    // wander off the page. The start is among the points: 100 of them make 99 segments.
    Item& AddLine(int points, double step, double width) {
        Contour line{{Anywhere()}};
        for (int i = 1; i < points; ++i)
            line.points.push_back(OnGrid(line.points.back().x + Between(-step, step),
                                         line.points.back().y + Between(-step, step)));
        return Add({.kind = Item::Line, .path = {line}, .paint = {.colour = Colour()}, .size = width});
    }

    Item& AddPhoto(int width, int height, double scale) {
        // The first call makes the picture, and later ones share it. They must pass the same size,
        // because the transform centres the photo by the width and height given here.
        if (scene.picture.pixels.empty())
            MakePicture(width, height);
        const T2DDblPoint centre = Anywhere();
        return Add({.kind      = Item::Photo,
                    .transform = T2DLtTranslate(-width / 2., -height / 2.) + T2DLtScale(scale) +
                                 T2DLtRotate::Radians(Between(0, turn)) +
                                 T2DLtTranslate(centre.x, centre.y)});
    }

    Item& AddWord(T2DDblPoint origin, int height) {
        // From 3 to 8 letters; the spaces just give the word its length and are overwritten below.
        CString word(3 + random() % 6, u' ');
        for (char16_t& letter : word)
            letter = char16_t(u'a' + random() % 26);
        return Add({.kind   = Item::Word,
                    .path   = Outline(word, origin, height),
                    .size   = double(height),
                    .word   = word,
                    .origin = origin});
    }

private:
    static constexpr double turn = 2 * std::numbers::pi;

    COLORREF Colour() { return random() & 0xFFFFFF; }
    Item&    Add(Item item) { return scene.items.emplace_back(std::move(item)); }

    void MakePicture(int width, int height) {
        // Stays between 0 and 255, so each wave fits the byte into which it is shifted.
        const auto wave = [](double phase) { return DWORD(127.5 + 127.5 * std::sin(phase)); };
        scene.picture   = {width, height};
        for (int y = 0; y < height; ++y)
            for (int x = 0; x < width; ++x)
                scene.picture.pixels.push_back(0xFF000000 | wave(x / 23.) << 16 | wave(y / 17.) << 8 |
                                               wave((x + y) / 41.));
    }

    // Rewrites lines as cubics, since a contour is either curved throughout or not at all. The
    // first round takes the start alone and each later one adds three points, which keeps the
    // count at 1 + 3n, as Trace needs it. A line from A to B becomes A, B, B: its control points
    // lie on its ends, so it stays straight.
    static Contour AsCubics(const T2DCurve& curve) {
        Contour contour{{}, true};
        for (size_t i = 0; i < curve.points.size();) {
            const bool cubic = T2DNodeKind::StartsCubic(curve.kinds, i, curve.points.size());
            for (int k = 0; k < (i == 0 ? 1 : 3); ++k) {
                const CPoint point = curve.points[cubic ? i + k : i - (i > 0 && k == 0)];
                contour.points.push_back({double(point.x) / unitsPerPixel, double(point.y) / unitsPerPixel});
            }
            i += cubic ? 3 : 1;
        }
        return contour;
    }

    static Path Outline(const CString& word, T2DDblPoint origin, int height) {
        T2DPolyPolyCurve glyphs;
        // The outline is taken in logical units, 240 to a pixel, and AsCubics divides them back. A
        // height of 33 pixels thus asks for a font of 7920 units, and the points are far finer
        // than whole pixels.
        T2DOutlineTextScaled(TovixGDI::CGDIFont(fontName, -height * unitsPerPixel))
            .GetOutlineApp(&glyphs, T2DLtScale(unitsPerPixel).ApplyTo(origin).Round(), word, nullptr, nullptr,
                           nullptr, false);
        Path path;
        for (const auto& glyph : glyphs.curves)
            for (const T2DCurve& curve : glyph->curves)
                path.push_back(AsCubics(curve));
        return path;
    }

    // The fixed seed starts each maker on the same sequence. An extra draw, or one in another
    // place, changes whatever is made after it.
    std::mt19937 random{1};
};

// Must match the tables in MakeScene and its chain of cases, which all go by the same index.
constexpr int sceneCount = 5;

// On A4 at 300 dpi
inline Scene MakeScene(int index, bool fourStops = false) {
    constexpr const char* names[]  = {"20,000 small polygons", "200 large shapes", "50 pictures",
                                      "5,000 words", "300 polylines"};
    constexpr int         counts[] = {20000, 200, 50, 5000, 300};

    SceneMaker maker(names[index], 2480, 3508);
    // Words stand in 16 columns and 80 rows, 1280 to a layer, and each further layer lies 7 pixels
    // lower. Word 1300 is in column 4, row 1 of the second layer, at 633.2 across and 109.7 down.
    // Polygons alternate between half and full opacity, and blobs go through solid, linear and
    // radial paint.
    for (int i = 0; i < counts[index]; ++i)
        if (index == 0)
            maker.AddPolygon(maker.Between(8, 40), i % 2 ? 128 : 255);
        else if (index == 1)
            maker.AddBlob(maker.Between(300, 900), Paint::Kind(i % 3), 179);
        else if (index == 2)
            maker.AddPhoto(800, 600, maker.Between(0.5, 1.5));
        else if (index == 3)
            maker.AddWord(OnGrid(40 + i % 16 * 148.3, 60 + i / 16 % 80 * 42.7 + i / 1280 * 7), 33);
        else
            maker.AddLine(100, 60, 2 + i % 11);
    if (fourStops)
        maker.GiveFourStops();
    maker.scene.smooth = !fourStops;
    // The scene is a member of a local object, not a local itself, so without std::move it would
    // be copied.
    return std::move(maker.scene);
}

// Translucent, every other one on whole pixels, and each with colours of its own
inline Scene MakeBoxes(int side, Paint::Kind kind) {
    SceneMaker maker("10,000 boxes of " + std::to_string(side) + " pixels", 2480, 3508);
    for (int i = 0; i < 10000; ++i)
        maker.AddBox(side, i % 2, kind);
    maker.scene.smooth = false;
    if (kind != Paint::Solid) {
        maker.GiveFourStops();
        maker.scene.name += ", four stops";
    }
    return std::move(maker.scene);
}

} // namespace page
