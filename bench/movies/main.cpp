// 20,000 filled and outlined polygons as a movie, beside cairo

#include "TovixGDI/Movies.h"
#include "TovixGDI/RenderContexts.h"
#include "bench/support/Measure.h"

#include <cairo-pdf.h>

#include <cstring>
#include <random>

using namespace TovixGDI;

namespace {

// Units to the pixel: the page is 757760 units wide.
constexpr int   pixel = 740;
constexpr CSize size(1024, 768);

// Starts from the same seed at each call, so the movie and cairo get the same polygons without
// storing them. The points are overwritten for the next polygon, so draw must be done with them
// when it returns.
template <class Draw>
void ForEachPolygon(Draw draw, int count = 20'000) {
    std::minstd_rand random(1);
    T2DArrayPoint    points;
    points.resize(6);
    for (int i = 0; i < count; ++i) {
        // Braces fix the order of the two random calls, which parentheses would leave open. The
        // corner is at most 728159, and a point adds up to 29599, so x ends at 757758, within the
        // page.
        const CPoint corner{int(random() % ((size.cx - 40) * pixel)),
                            int(random() % ((size.cy - 40) * pixel))};
        for (CPoint& point : points)
            point = corner + CSize{int(random() % (40 * pixel)), int(random() % (40 * pixel))};
        draw(points, COLORREF(random() & 0xFFFFFF));
    }
}

// Writes a movie of one frame. The drawing stands between StartObject and EndObject, and the frame
// is ended before the file is written.
void Export(const CString& path, int fillMode, int polygons = 20'000) {
    CSWFScoutExporter writer;
    writer.Init();
    // The context is handed the addresses of this list and of the writer, so both are declared
    // before it and outlive it.
    const CArray<int> order = {0};
    CSWFRC context(&writer, &order, CRect(0, 0, size.cx * pixel, size.cy * pixel), 24, 0xFFFFFF, false, 8, 0);
    context.Create();
    context.SetPolyFillMode(fillMode);
    context.StartObject();
    const CPenSession pen(&context, RGB(0, 0, 0), double(pixel));
    ForEachPolygon(
        [&](const T2DArrayPoint& points, COLORREF colour) {
        const CBrushSession brush(&context, colour);
        context.Polygon(points);
        },
        polygons);
    context.EndObject();
    context.EndAnimationFrame(nullptr, true, 1, false, false);
    context.WriteFile(path);
}

// It takes the surface over.
void DrawWithCairo(cairo_surface_t* surface) {
    // The context holds its own reference to the surface. For a PDF, releasing the last one
    // finishes the file, so writing it is part of the time.
    cairo_t* const cairo = cairo_create(surface);
    cairo_set_fill_rule(cairo, CAIRO_FILL_RULE_EVEN_ODD);
    cairo_set_line_join(cairo, CAIRO_LINE_JOIN_ROUND);
    cairo_set_line_width(cairo, 1);
    ForEachPolygon([&](const T2DArrayPoint& points, COLORREF colour) {
        // Divides as double, since these corners fall between pixels.
        for (const CPoint point : points)
            cairo_line_to(cairo, double(point.x) / pixel, double(point.y) / pixel);
        cairo_close_path(cairo);
        // The cast keeps the low byte, so of 0x123456 red is 0x56 and blue is 0x12.
        cairo_set_source_rgb(cairo, BYTE(colour) / 255.0, BYTE(colour >> 8) / 255.0,
                             BYTE(colour >> 16) / 255.0);
        cairo_fill_preserve(cairo);
        cairo_set_source_rgb(cairo, 0, 0, 0);
        cairo_stroke(cairo);
    });
    cairo_destroy(cairo);
    cairo_surface_destroy(surface);
}

// What each frame costs, however little is on it
void MeasureLargeFrame(const CString& path) {
    constexpr CSize screen(1920, 1080);
    // Replaces the movie at path, so the caller does this last.
    Export(path, ALTERNATE, 1);
    CLtBitmap             canvas(screen, 32);
    std::vector<COLORREF> frame(size_t(screen.cx) * screen.cy);
    TCShockwaveFlash      player(screen);
    player.put_Movie(path);
    bench::Compare(
        "a frame of 1920 x 1080 with one polygon (goal x0.67)",
        [&] { player.Invalidate(), player.Draw(canvas); }, "filling and copying",
        [&] {
        // The yardstick is one pass of writing 1920 x 1080 x 4 = 8294400 bytes and one of copying
        // them.
        std::ranges::fill(frame, 0xFFFFFF);
        std::memcpy(canvas.GetBits(), frame.data(), canvas.GetTotalBytes());
        });
}

} // namespace

int main() {
    // The PDF and the movies share this path, each replacing the one before.
    const TCFileName path(TCFileName::GetNewTempFileName());
    const double     pdf = bench::Time(
        [&] { DrawWithCairo(cairo_pdf_surface_create(ToUtf8(CString(path)).c_str(), size.cx, size.cy)); });
    bench::Report("export, by the winding rule (crossing ones are united)",
                  bench::Time([&] { Export(path, WINDING); }), "cairo's PDF", pdf);
    // Comes after the export by the winding rule because the player below loads the file that this
    // one leaves.
    bench::Report("export", bench::Time([&] { Export(path, ALTERNATE); }), "cairo's PDF", pdf);

    // Creating and releasing the image is part of this time.
    const double drawing =
        bench::Time([] { DrawWithCairo(cairo_image_surface_create(CAIRO_FORMAT_ARGB32, size.cx, size.cy)); });
    CLtBitmap        canvas(size, 32);
    TCShockwaveFlash player(size);
    bench::Report("loading, and the first frame",
                  bench::Time([&] { player.put_Movie(path), player.Draw(canvas); }), "cairo's drawing",
                  drawing);
    bench::Report("a frame", bench::Time([&] { player.Invalidate(), player.Draw(canvas); }),
                  "cairo's drawing", drawing);
    // Without a call to Invalidate, the drawing is skipped unless the player reports a change.
    bench::Report("an unchanged frame",
                  bench::Time([&] { player.Advance(), player.HasChanged() && player.Draw(canvas); }),
                  "cairo's drawing", drawing);
    MeasureLargeFrame(path);
    path.DeleteFile();
}
