// 20,000 filled and outlined polygons of 64 colours on A4 at 300 dpi
#include "bench/support/Measure.h"

#include <TovixGDI/DeviceContexts.h>
#include <TovixGDI/Devices.h>
#include <TovixGDI/LineStyles.h>
#include <TovixGDI/Metafiles.h>
#include <TovixGDI/RenderContexts.h>

#include <cairo-script-interpreter.h>
#include <cairo-script.h>

#include <random>

using namespace TovixGDI;

namespace {

constexpr CSize size(2480, 3508);
// At 300 dpi, 240 units to the pixel make 72000 to the inch. The pen is 480 units, or two pixels,
// wide.
constexpr int   unitsPerPixel = 240, lineWidth = 2 * unitsPerPixel;
constexpr CRect sheet(0, 0, size.cx* unitsPerPixel, size.cy* unitsPerPixel);

struct Shape {
    T2DArrayPoint corners;
    COLORREF      colour;
};

// The fixed seed gives the same shapes in each run. The corners fall at random in a box of 60
// pixels, so outlines may cross themselves.
std::vector<Shape> MakeShapes() {
    std::mt19937       random(1);
    std::vector<Shape> shapes(20000);
    for (Shape& shape : shapes) {
        // The box starts at 2419 at most, and a corner adds up to 59, so x ends at 2478 and stays
        // on a page of 2480.
        const CPoint at(random() % (size.cx - 60), random() % (size.cy - 60));
        for (int i = 0; i < 6; ++i)
            shape.corners.emplace_back((at.x + random() % 60) * unitsPerPixel,
                                       (at.y + random() % 60) * unitsPerPixel);
        // The closing point makes one more than the six corners, which is why the other drawing
        // functions below leave one out.
        shape.corners.AddClose();
        // Four levels in each channel, 0, 80, 160 and 240, make the 64 colours.
        shape.colour = RGB(random() % 4 * 80, random() % 4 * 80, random() % 4 * 80);
    }
    return shapes;
}

// Made once, before main, so that the contenders draw the same shapes and making them is not
// timed.
const std::vector<Shape> shapes = MakeShapes();

void Draw(CRenderContext& context) {
    CLineStyleSolid line(lineWidth);
    line.SetJoinStyle(CLineStyle::Join_Rounded);
    const CPenSession pen(&context, nullptr, &line);
    for (const Shape& shape : shapes) {
        const CBrushSession brush(&context, shape.colour);
        context.Polygon(shape.corners);
    }
}

// The shapes keep their units, and the world transform brings them, and the pen's width with them,
// to the scale of the file.
void Draw(CDC& dc, const T2DLtGeneral& toFile) {
    CPen pen(PS_SOLID, lineWidth, RGB(0, 0, 0));
    dc.State().world = toFile;
    dc.SelectObject(&pen);
    for (const Shape& shape : shapes) {
        CBrush brush(shape.colour);
        dc.SelectObject(&brush);
        // Polygon closes the figure itself, so the closing point is left out.
        dc.Polygon(shape.corners.data(), int(shape.corners.size()) - 1);
    }
}

// Sets no line width, since cairo's default of 2 is already the two pixels of the other pens.
cairo_surface_t* RecordWithCairo() {
    const cairo_rectangle_t all{0, 0, double(size.cx), double(size.cy)};
    cairo_surface_t* const  recording = cairo_recording_surface_create(CAIRO_CONTENT_COLOR_ALPHA, &all);
    cairo_t* const          cairo     = cairo_create(recording);
    cairo_set_fill_rule(cairo, CAIRO_FILL_RULE_EVEN_ODD);
    cairo_set_line_join(cairo, CAIRO_LINE_JOIN_ROUND);
    for (const Shape& shape : shapes) {
        // The corners are multiples of 240, so the whole-number division loses nothing. With no
        // current point, the first cairo_line_to acts as a move.
        for (const CPoint point : std::span(shape.corners).subspan(1))
            cairo_line_to(cairo, point.x / unitsPerPixel, point.y / unitsPerPixel);
        cairo_close_path(cairo);
        // Red is in the low byte. Blue needs no mask, because RGB leaves the top byte zero.
        cairo_set_source_rgb(cairo, (shape.colour & 255) / 255., (shape.colour >> 8 & 255) / 255.,
                             (shape.colour >> 16) / 255.);
        // Keeps the path for the outline. cairo_stroke then clears it, so the next shape starts
        // with an empty one.
        cairo_fill_preserve(cairo);
        cairo_set_source_rgb(cairo, 0, 0, 0);
        cairo_stroke(cairo);
    }
    cairo_destroy(cairo);
    return recording;
}

// The device writes through a pointer to script, so it is destroyed, with its output finished,
// before the string is returned.
std::string WriteScript(cairo_surface_t* recording) {
    std::string           script;
    cairo_device_t* const device = cairo_script_create_for_stream(
        [](void* text, const unsigned char* bytes, unsigned length) {
        static_cast<std::string*>(text)->append(reinterpret_cast<const char*>(bytes), length);
        return CAIRO_STATUS_SUCCESS;
        },
        &script);
    cairo_script_from_recording_surface(device, recording);
    cairo_device_destroy(device);
    return script;
}

void ReadScript(const std::string& script) {
    // When the script asks for a surface it gets an unbounded recording, whatever size it names.
    // Loading thus rebuilds the drawing without turning it into pixels.
    const cairo_script_interpreter_hooks_t hooks{
        .surface_create = [](void*, cairo_content_t content, double, double, long) {
            return cairo_recording_surface_create(content, nullptr);
        }};
    cairo_script_interpreter_t* const reader = cairo_script_interpreter_create();
    cairo_script_interpreter_install_hooks(reader, &hooks);
    cairo_script_interpreter_feed_string(reader, script.data(), int(script.size()));
    cairo_script_interpreter_destroy(reader);
}

std::unique_ptr<TMetaFile> Record() {
    TovixMetaFileRC recorder;
    Draw(recorder);
    return recorder.DetachMetaFile();
}

} // namespace

int main() {
    CBitmapRC page;
    page.Create(size, CBitmapRC::Depth32, sheet);
    cairo_surface_t* const recording = RecordWithCairo();
    cairo_surface_t* const image     = cairo_image_surface_create(CAIRO_FORMAT_ARGB32, size.cx, size.cy);
    cairo_t* const         cairo     = cairo_create(image);
    cairo_set_source_surface(cairo, recording, 0, 0);
    const double replay = bench::Time([&] {
        // Tells cairo that the pixels may have changed behind its back, so that a pass does not
        // build on what it kept of the image.
        cairo_surface_mark_dirty(image);
        cairo_paint(cairo);
    });

    // An enhanced metafile's frame is in hundredths of a millimetre, so this is 210 x 297 mm. The
    // older format has 16-bit coordinates: 8 units to the pixel give 19840 x 28064, which still
    // fits below 32767.
    const auto enhanced = TovixDC::RecordEmf({0, 0, 21000, 29700}),
               older    = TovixDC::RecordWmf({0, 0, 8 * size.cx, 8 * size.cy});
    // Goes from 72000 units to the inch down to 96, so the sheet's width of 595200 becomes 793.6.
    Draw(*enhanced, T2DLtScale(96. / 72000));
    // Here the same width becomes 19840, the width given to RecordWmf.
    Draw(*older, T2DLtScale(8. / unitsPerPixel));
    const MetafileHandle emf = TovixDC::FinishEmf(*enhanced), wmf = TovixDC::FinishWmf(*older);
    const auto           document = Record();

    // Playing is timed once and reported twice, while drawing directly is timed anew for each
    // format.
    const auto compare = [&](const char* what, auto play) {
        const double ours = bench::Time(play);
        bench::Report(what, ours, "drawing directly", bench::Time([&] { Draw(page); }));
        bench::Report(what, ours, "cairo's replay", replay);
    };
    compare("playing an enhanced metafile", [&] { page.PlayMetaFile(emf, sheet); });
    compare("playing a Windows metafile", [&] { page.PlayMetaFile(wmf, sheet); });
    // Played into its own bounding box, so it is not scaled.
    compare("playing an own metafile", [&] { document->Play(&page, document->GetBBox()); });

    bench::Compare("recording", Record, "cairo", [] { cairo_surface_destroy(RecordWithCairo()); });

    Kernel::CPtr<Kernel::RefRawData> file;
    std::string                      script;
    // Timed alone so that it can be taken off the saving time below, as cairo's script is given no
    // thumbnail to draw.
    const double                     thumbnail = bench::Time([&] {
        PlayTMetaFileToBitmap(document.get(), {240, 320}, Kernel::ColourOrder::Bgr, false, false);
    });
    // Fills file and script as well, which the loading below reads, so it has to run first.
    bench::Report("saving, less drawing the thumbnail",
                  bench::Time([&] { ExportMetafile(document.get(), file); }) - thumbnail, "cairo's script",
                  bench::Time([&] { script = WriteScript(recording); }));
    bench::Compare(
        "loading", [&] { ImportMetafile(file->GetBytes()); }, "cairo's script", [&] { ReadScript(script); });
}
