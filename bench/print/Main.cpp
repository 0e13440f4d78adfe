// Print jobs into a file, beside cairo's PostScript surface

#include "bench/support/BareLcms.h"
#include "bench/support/CrowdedPage.h"
#include "bench/support/Measure.h"
#include "platform/print/Printer.h"
#include "src/bitmaps/LtBitmap.h"
#include "src/fills/FillSolid.h"
#include "src/lines/LineStyleDashed.h"
#include "src/print/PrinterRC.h"
#include "src/render/Sessions.h"

#include <filesystem>
#include <unistd.h>

using namespace bench;

namespace {

// The process id keeps simultaneous runs apart. Ours and cairo write to this same path in turn, so
// a result has to be read before the other side prints.
const std::string path =
    std::filesystem::temp_directory_path() / ("print-" + std::to_string(getpid()) + ".ps");

template <class Drawing>
void Print(int pages, Drawing draw) {
    const auto dc = TCPrinter().CreatePrinterDC();
    CPrinterRC context;
    context.Create(CRect(0, 0, dc->GetDeviceCaps(HORZRES), dc->GetDeviceCaps(VERTRES)));
    context.AttachDeviceDC(dc.get());
    // Drawing units are thousandths of a point and the page has 600 dots per inch: 30,000 units
    // become 250 dots, the place cairo calls 30.
    context.SetViewTransform(T2DLtScale(600. / 72000));
    context.SetTransparentOptions(300, false, false, CPrinterRC::ImageWhole);
    const DOCINFOW document{u"Bench", FromUtf8(path)};
    dc->StartDocW(&document);
    for (int page = 0; page < pages; ++page) {
        context.StartPage();
        draw(context, page);
        context.EndPage();
    }
    // GDI reports failure as zero or less. Throwing keeps a broken job from passing as a fast one.
    if (context.EndDoc() <= 0)
        throw std::runtime_error("the job has failed");
}

template <class Ours, class Theirs>
void Measure(const std::string& what, int pages, Ours ours, Theirs theirs) {
    const auto   kilobytes = [] { return std::to_string(std::filesystem::file_size(path) / 1000) + " kB"; };
    const double taken     = Time([&] { Print(pages, ours); });
    // Has to be taken before cairo overwrites the file. Sizes are cut to whole thousands of bytes.
    const auto   size      = kilobytes();
    const double peer      = Time([&] { PrintWithCairo(path.c_str(), pages, theirs); });
    Report(what + ", " + size, taken, "cairo, " + kilobytes(), peer);
}

void MeasureShapes(const std::string& what, int pages, CrowdedPage page) {
    // One page object draws for both sides, so they get the same shapes.
    Measure(
        what, pages, [&](CPrinterRC& context, int) { context.Render(&page); },
        [&](cairo_t* cairo, int) { page.Draw(cairo); });
}

void MeasureText() {
    const char* const words = "Sphinx of black quartz";
    const CString     text  = FromUtf8(words);
    LOGFONTW          face{};
    // A negative height asks for the size of the characters without the leading: 66 dots at 600
    // per inch are 7.92 points, close to cairo's 8.
    face.lfHeight = -66;
    std::ranges::copy(u"DejaVu Sans", face.lfFaceName);
    CFont font;
    font.CreateFontIndirectW(&face);
    Measure(
        "20 pages of 400 short lines", 20,
        [&](CPrinterRC& context, int) {
        // Text goes straight to the device, past the view transform, so positions are in dots.
        // Five columns 940 apart and 80 rows 83 apart match cairo's 113 and 10 points; the last
        // line, 399, lands at 3760, 6557.
        CDC& dc = *context.GetDeviceDC();
        // The font belongs to MeasureText and so outlives the device context that Print creates
        // and drops.
        dc.SelectObject(&font);
        dc.SetBkMode(TRANSPARENT);
        for (int i = 0; i < 400; ++i)
            dc.ExtTextOut(i % 5 * 940, i / 5 * 83, 0, nullptr, text);
        },
        [&](cairo_t* cairo, int) {
        cairo_select_font_face(cairo, "DejaVu Sans", CAIRO_FONT_SLANT_NORMAL, CAIRO_FONT_WEIGHT_NORMAL);
        cairo_set_font_size(cairo, 8);
        for (int i = 0; i < 400; ++i) {
            // cairo places the baseline here, whereas GDI by default places the top of the text.
            cairo_move_to(cairo, 12 + i % 5 * 113, 20 + i / 5 * 10);
            cairo_show_text(cairo, words);
        }
    });
}

void MeasurePictures() {
    struct Photograph : CRenderer {
        CLtBitmap picture{1600, 1200, 32, Kernel::ColourOrder::Bgr};
        void      Render(CRenderContext* context) override {
            context->DrawBitmap(&picture, {0, 0, 400'000, 300'000});
        }
    } page;
    const TovixPixels::View view = page.picture.GetView();
    FillLikePhotograph(view);
    // Matches cairo's RGB24, which ignores the fourth byte.
    page.picture.SetTransparent(false);
    Measure(
        "six photographs of 1600 x 1200", 6, [&](CPrinterRC& context, int) { context.Render(&page); },
        [&](cairo_t* cairo, int) {
        // Rows may be stored in either direction; the lower of the first and last row addresses is
        // where the block starts. The stride is 1600 pixels of 4 bytes.
        cairo_surface_t* picture = cairo_image_surface_create_for_data(std::min(view.Row(0), view.Row(1199)),
                                                                       CAIRO_FORMAT_RGB24, 1600, 1200, 6400);
        // Drops any scale left by an earlier page; then 1600 x 0.25 gives 400 points, the same
        // width as our 400,000 units.
        cairo_identity_matrix(cairo);
        cairo_scale(cairo, 0.25, 0.25);
        cairo_set_source_surface(cairo, picture, 0, 0);
        cairo_paint(cairo);
        // Gives up only our own reference. The pixels stay with page, which outlives the whole
        // measurement.
        cairo_surface_destroy(picture);
        });
}

void MeasureDots() {
    struct Swamp : CRenderer {
        void Render(CRenderContext* context) override {
            CLineStyleDashed dots(1200, 0, 400);
            dots.SetLineCap(CLineStyle::Round);
            // Declared after dots, so the session ends before the line style it points to is gone.
            const CPenSession pen(context, CFillSolid::GetStockBlack(), &dots);
            for (int y = 30'000; y < 500'000; y += 4800)
                context->LineTo(CPoint(30'000, y), CPoint(390'000, y));
        }
    } page;
    Measure(
        "a dotted area", 1, [&](CPrinterRC& context, int) { context.Render(&page); },
        [&](cairo_t* cairo, int) {
        // Dashes of no length with round caps become dots 1.2 wide. They repeat every 4.8, as do
        // the 98 rows, which makes a square grid.
        constexpr double dots[] = {0, 4.8};
        cairo_set_dash(cairo, dots, 2, 0);
        cairo_set_line_cap(cairo, CAIRO_LINE_CAP_ROUND);
        cairo_set_line_width(cairo, 1.2);
        for (double y = 30; y < 500; y += 4.8) {
            cairo_move_to(cairo, 30, y);
            cairo_line_to(cairo, 390, y);
            cairo_stroke(cairo);
        }
        });
}

} // namespace

int main() {
    MeasurePictures(); // first: after the shapes, cairo leaves a heap that makes large blocks slow
    MeasureShapes("20 pages of 2,500 polygons", 20, CrowdedPage(2500, false, 0));
    MeasureShapes("one such page, every 25th translucent", 1, CrowdedPage(2500, false, 25));
    MeasureText();
    MeasureDots();
    std::filesystem::remove(path);
}
