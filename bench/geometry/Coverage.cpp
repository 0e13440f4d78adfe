// From points to spans on an A4 page at 300 dpi. Every rasterizer gets the same polygons; nothing is painted.

#include "bench/geometry/Benchmarks.h"

#include "platform/fonts/ShapeText.h"
#include "platform/geometry/Line.h"
#include "platform/raster/Rasterizer.h"

#include <agg_rasterizer_scanline_aa.h>
#include <agg_scanline_p.h>
#include <freetype/freetype.h>
#include <freetype/ftoutln.h>

#include <numbers>

namespace {

using Shape = std::vector<T2DArrayDblPoint>;

const CRect page(0, 0, 2480, 3508);

Shape Star(T2DDblPoint centre, T2DDblSize radii, int corners) {
    T2DArrayDblPoint ring;
    for (int i = 0; i < corners; ++i) {
        const T2DVector out(2 * std::numbers::pi * (i + Between(0, 0.8)) / corners, Between(0.5, 1));
        ring.emplace_back(centre.x + out.x * radii.cx, centre.y + out.y * radii.cy);
    }
    return {ring};
}

// Runs one cubic from the top 100 rows to row 3400 or below and a second one back to the first
// point, so the ring is closed and nearly as high as the page.
Shape Blob() {
    const auto anywhere = [](double top, double bottom) {
        return T2DDblPoint(Between(0, 2480), Between(top, bottom));
    };
    T2DDblCurve curve;
    curve.StartCurve(anywhere(0, 100));
    curve.AddCubic(anywhere(0, 1700), anywhere(1700, 3508), anywhere(3400, 3508));
    curve.AddCubic(anywhere(1700, 3508), anywhere(0, 1700), curve.points[0]);
    Shape shape(1);
    // Curves become chords here, outside the timing, so that no rasterizer is charged for
    // flattening.
    curve.ExpandAdaptive(&shape[0], 0.1);
    return shape;
}

// Shapes three to eight random letters and gives every contour of their outlines a ring of its
// own. The int() cuts a number from 3 up to 9 down to 8 at most.
Shape Word(const TovixFonts::FontSize& size) {
    CString text;
    for (int letters = int(Between(3, 9)); letters > 0; --letters)
        text += char16_t(Between('a', 'z'));
    const T2DLtTranslate start(Between(50, 2200), Between(50, 3450));
    T2DPolyDblCurve      outline;
    for (const TovixFonts::GlyphPlace& glyph : TovixFonts::ShapeText(size, text))
        size.Outline(glyph.glyph, {glyph.x, glyph.y}, start, &outline);
    Shape shape;
    for (const T2DDblCurve& contour : outline.curves)
        contour.ExpandAdaptive(&shape.emplace_back(), 0.1);
    return shape;
}

// Walks 100 random steps and makes a ring around the walk, 6 pixels wide. The ring may cross
// itself wherever the walk does.
Shape Stroke() {
    T2DArrayDblPoint line;
    // The limits keep the walk 8 to 10 pixels inside the page, more than the offset of 3 on each
    // side.
    for (T2DDblPoint at(Between(600, 1900), Between(600, 2900)); line.size() < 100; line.push_back(at))
        at = {std::clamp(at.x + Between(-80, 80), 10.0, 2470.0),
              std::clamp(at.y + Between(-80, 80), 10.0, 3500.0)};
    Shape            shape(1);
    T2DArrayDblPoint back;
    T2DLineExpander(T2DLineExpander::Bevelled).GenerateOffsetPolyline(line, false, 3, &shape[0]);
    T2DLineExpander(T2DLineExpander::Bevelled).GenerateOffsetPolyline(line, false, -3, &back);
    // The second side is added backwards, so that the ring goes out along one side and returns
    // along the other.
    shape[0].insert(shape[0].end(), back.rbegin(), back.rend());
    return shape;
}

// One rasterizer serves all shapes, as in SweepAgg, and is reset before each so that no edges
// carry over.
void SweepOurs(const std::vector<Shape>& shapes) {
    Rasterizer rasterizer;
    size_t     spans = 0;
    for (const Shape& shape : shapes) {
        rasterizer.Reset(page);
        for (const T2DArrayDblPoint& ring : shape)
            rasterizer.Add(ring.data(), int(ring.size()));
        rasterizer.SweepBatches(page, [&](std::span<const CoverSpan> batch) { spans += batch.size(); });
    }
    sink = spans;
}

void SweepAgg(const std::vector<Shape>& shapes) {
    agg::rasterizer_scanline_aa<> rasterizer;
    agg::scanline_p8              line;
    size_t                        spans = 0;
    rasterizer.clip_box(0, 0, page.right, page.bottom);
    for (const Shape& shape : shapes) {
        rasterizer.reset();
        for (const T2DArrayDblPoint& ring : shape) {
            // The ring is not closed by hand: AGG closes an open polygon at the next move_to or
            // before the sweep.
            rasterizer.move_to_d(ring[0].x, ring[0].y);
            for (size_t i = 1; i < ring.size(); ++i)
                rasterizer.line_to_d(ring[i].x, ring[i].y);
        }
        // False means that the shape left no cells to sweep. Otherwise this call has sorted them,
        // and the bounds read below are valid.
        if (!rasterizer.rewind_scanlines())
            continue;
        line.reset(rasterizer.min_x(), rasterizer.max_x());
        while (rasterizer.sweep_scanline(line))
            spans += line.num_spans();
    }
    sink = spans;
}

void SweepFreeType(FT_Library library, const std::vector<Shape>& shapes) {
    std::vector<FT_Vector> points;
    std::vector<char>      tags;
    std::vector<short>     ends;
    size_t                 spans = 0;
    // In direct mode FreeType fills no bitmap but passes its spans to the callback, with user as
    // the last argument.
    FT_Raster_Params       parameters{
              .flags      = FT_RASTER_FLAG_AA | FT_RASTER_FLAG_DIRECT,
              .gray_spans = [](int, int count, const FT_Span*, void* sum) { *static_cast<size_t*>(sum) += count; },
              .user       = &spans};
    for (const Shape& shape : shapes) {
        points.clear();
        ends.clear();
        for (const T2DArrayDblPoint& ring : shape) {
            for (const T2DDblPoint& point : ring)
                points.push_back({FT_Pos(point.x * 64), FT_Pos(point.y * 64)});
            // Each end is the index of a contour's last point. As a short it limits a shape to
            // 32,768 points.
            ends.push_back(short(points.size() - 1));
        }
        // Every tag says that the point lies on the outline, so there are only straight edges.
        // Tags left from an earlier shape have the same value and can stay.
        tags.resize(points.size(), FT_CURVE_TAG_ON);
        // The outline borrows the vectors' memory. It is built after the last push_back, which
        // could have moved the points.
        FT_Outline outline{short(ends.size()), short(points.size()), points.data(),
                           tags.data(),        ends.data(),          0};
        FT_Outline_Render(library, &outline, &parameters);
    }
    sink = spans;
}

// The shapes are made once, before any timing, and all three sweeps read the same ones. Our time
// is taken once and reported beside both others.
template <class Make>
void MeasureScene(FT_Library library, const std::string& what, int count, Make make) {
    std::vector<Shape> shapes(count);
    std::ranges::generate(shapes, make);
    const double ours = bench::Time([&] { SweepOurs(shapes); });
    bench::Report("coverage of " + what, ours, "AGG scanlines", bench::Time([&] { SweepAgg(shapes); }));
    bench::Report("", ours, "FreeType", bench::Time([&] { SweepFreeType(library, shapes); }));
}

} // namespace

void MeasureCoverage() {
    FT_Library library = nullptr;
    if (FT_Init_FreeType(&library) != 0)
        return;
    // 10 points at 300 dpi are 10 * 300 / 72 = 41.7 pixels, rounded to 42. The minus sign asks for
    // the height of the em and not of the cell.
    const TovixFonts::FontSize tenPoints(LOGFONTW{.lfHeight = -42, .lfFaceName = u"Liberation Serif"});
    // All scenes draw on the one generator in Between, so a scene put in front changes the shapes
    // of those after it.
    MeasureScene(library, "20,000 small polygons", 20000, [] {
        return Star({Between(40, 2440), Between(40, 3460)}, {Between(5, 30), Between(5, 30)},
                    int(Between(3, 10)));
    });
    MeasureScene(library, "200 page-high curved shapes", 200, Blob);
    MeasureScene(library, "5,000 words", 5000, [&] { return Word(tenPoints); });
    MeasureScene(library, "300 strokes of 100 points", 300, Stroke);
    FT_Done_FreeType(library);
}
