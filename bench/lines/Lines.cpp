// Outlining only: nobody paints. Ours works at 1000 units to the pixel.

#include "bench/support/Measure.h"

#include <TovixGDI/LineStyles.h>

#include <agg_conv_stroke.h>
#include <agg_path_storage.h>
#include <cairo.h>

#include <random>

using namespace TovixGDI;

namespace {

// Width and flatness are in pixels. Ours gets them times unit, so 6 becomes 6000, while AGG and
// cairo get points divided by unit.
constexpr double unit = 1000, width = 6, flatness = 0.25;

// A walk over a page of 2400 pixels that turns by any angle
T2DArrayPoint MakePath(int segments) {
    // The number of segments is the seed, so the same length gives the same path in every run.
    std::mt19937                           random(segments);
    std::uniform_real_distribution<double> step(-40, 40);

    T2DArrayPoint path;
    T2DDblPoint   at(1200, 1200);
    // One point more than segments: 99 give a line of 100 points.
    for (int i = 0; i <= segments; ++i) {
        at = {std::clamp(at.x + step(random), 0.0, 2400.0), std::clamp(at.y + step(random), 0.0, 2400.0)};
        path.push_back(T2DDblPoint(at.x * unit, at.y * unit).Round());
    }
    return path;
}

// Takes the polygons as a drawing road does, a visitor to each line.
class Taker : public CFillingLineVisitor {
public:
    // Summed over all calls to FillPolygons, as a line may arrive in several parts.
    size_t points = 0;

private:
    int  SetFillMode(int mode) override { return mode; }
    void FillPolygons(const T2DPolyPolygon& polygons) override { points += polygons.points.size(); }
    void VisitObject(const T2DLtGeneral&, const CChain&, int) override {}
};

// Each round has a new visitor, so the result is the number of points of one outline and not of
// all rounds. With times at 0 it is 0.
size_t Outline(const CLineStyle& style, const T2DArrayPoint& path, int times) {
    size_t points = 0;
    for (int i = 0; i < times; ++i) {
        Taker taker;
        style.Generate(path, false, &taker, flatness * unit);
        points = taker.points;
    }
    return points;
}

// AGG's points are only counted, not kept; its arcs are as fine as ours (an error of 1/8 pixel over the
// scale).
void CompareWithAgg(const std::string& what, const T2DArrayPoint& path, int times,
                    CLineStyle::JoinStyle join) {
    CLineStyleSolid style(width * unit);
    style.SetJoinStyle(join);

    // Filled before the timing. The first point is told from the rest by its address, so the loop
    // has to run over references.
    agg::path_storage line;
    for (const CPoint& point : path)
        line.vertices().add_vertex(point.x / unit, point.y / unit,
                                   &point == path.data() ? agg::path_cmd_move_to : agg::path_cmd_line_to);

    volatile size_t kept;
    bench::Compare(
        what, [&] { kept = Outline(style, path, times); }, "AGG conv_stroke",
        [&] {
        // The stroke is set up within the measured time but only once. Each round then starts over
        // with rewind.
        agg::conv_stroke stroke(line);
        stroke.width(width);
        stroke.line_join(join == CLineStyle::Join_Rounded ? agg::round_join : agg::miter_join_revert);
        // 0.125 / (0.25 / 4) is 2, which allows arcs an error of 1/16 pixel.
        stroke.approximation_scale(0.125 / (flatness / 4));
        for (int i = 0; i < times; ++i) {
            size_t points = 0;
            stroke.rewind(0);
            // The comparison is true for every point here, so it counts them all, and it uses x
            // and y so that their computation cannot be dropped.
            for (double x, y; !agg::is_stop(stroke.vertex(&x, &y));)
                points += x + y > -1e9;
            kept = points;
        }
        });
}

// For its extents cairo builds the outline and paints nothing.
void CompareDashesWithCairo(const std::string& what, const T2DArrayPoint& path, CLineStyle::LineCap cap) {
    // Dash and gap are in hundredths of the line's width: 200 and 150 are 12 and 9 pixels, the
    // lengths that cairo gets below.
    CLineStyleDashed style(width * unit, 200, 150);
    style.SetJoinStyle(CLineStyle::Join_Rounded);
    style.SetLineCap(cap);

    // A single pixel is enough, since cairo_stroke_extents heeds neither the surface's size nor
    // the clip.
    cairo_surface_t* surface  = cairo_image_surface_create(CAIRO_FORMAT_A8, 1, 1);
    cairo_t*         context  = cairo_create(surface);
    const double     dashes[] = {width * 2, width * 1.5};
    cairo_set_line_width(context, width);
    cairo_set_line_join(context, CAIRO_LINE_JOIN_ROUND);
    cairo_set_line_cap(context, cap == CLineStyle::Round ? CAIRO_LINE_CAP_ROUND : CAIRO_LINE_CAP_BUTT);
    cairo_set_dash(context, dashes, 2, 0);
    // Without a current point the first cairo_line_to acts as a move_to.
    for (const CPoint& point : path)
        cairo_line_to(context, point.x / unit, point.y / unit);

    double left, top, right, bottom;
    // Asking for the extents leaves cairo's path in place, so the task can be repeated without
    // building it again.
    bench::Compare(
        what, [&] { Outline(style, path, 1); }, "cairo",
        [&] { cairo_stroke_extents(context, &left, &top, &right, &bottom); });
    cairo_destroy(context);
    cairo_surface_destroy(surface);
}

} // namespace

int main() {
    // Shared by four of the comparisons, so that joins and caps are measured on the same line.
    const T2DArrayPoint longPath = MakePath(100'000);
    CompareWithAgg("outline of 100,000 segments, round joins", longPath, 1, CLineStyle::Join_Rounded);
    CompareWithAgg("outline of 100,000 segments, miter joins", longPath, 1, CLineStyle::Join_Direct);
    CompareWithAgg("outlines of 300 lines of 100 points, round joins", MakePath(99), 300,
                   CLineStyle::Join_Rounded);
    CompareDashesWithCairo("dashes along 100,000 segments, flat caps", longPath, CLineStyle::Flat);
    CompareDashesWithCairo("dashes along 100,000 segments, round caps", longPath, CLineStyle::Round);
}
