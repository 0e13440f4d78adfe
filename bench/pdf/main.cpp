// Shapes, text and pictures through the PDF device, beside cairo's PDF surface and Qt's writer

#include "TovixGDI/Pdf.h"
#include "TovixGDI/RenderContexts.h"
#include "bench/support/BareLcms.h"
#include "bench/support/Programs.h"
#include "src/attributes/Brush.h"
#include "src/attributes/Pen.h"
#include "src/bitmaps/LtBitmap.h"
#include "src/text/Font.h"

#include <QGuiApplication>
#include <QPainter>
#include <QPdfWriter>
#include <cairo-pdf.h>

using namespace TovixGDI;

namespace {

// In thousandths of a point: 595 x 842 points, which is A4. Cairo's surface below takes the same
// size in points.
constexpr CRect paper(0, 0, 595'000, 842'000);
// Shared by the jobs, which write here one after another. Each timed write deletes the file first,
// and main deletes the last one.
const CString   path = TCFileName::GetNewTempFileName(u"pdf");

// One document described twice, as a drawing function for our device and one for cairo. The two
// writers open the file, call their function for each page and close it again, so the functions
// contain drawing alone.
struct Job {
    std::string                                name;
    int                                        pages;
    std::function<void(CPDFDevice&, int page)> ours;
    std::function<void(cairo_t*, int page)>    theirs;

    void WriteOurs() const {
        // The device gets the address of these settings, so they are declared first and outlive
        // it. The order of the calls counts: the settings are filled in before the device is made,
        // OnPreOpen comes before Open and OnPostOpen after it, when there is an open document to
        // work on.
        PDFSettings settings;
        settings.embedFonts         = true;
        settings.excludeCommonFonts = false;
        CPDFDevice device(&settings);
        settings.OnPreOpen(&device);
        device.Open(path);
        settings.OnPostOpen(&device, nullptr);
        for (int page = 0; page < pages; ++page) {
            device.BeginPage(paper);
            ours(device, page);
            device.EndPage();
        }
        device.Close();
    }

    void WriteTheirs() const {
        cairo_surface_t* const surface = cairo_pdf_surface_create(ToUtf8(path).c_str(), 595, 842);
        cairo_t* const         cairo   = cairo_create(surface);
        for (int page = 0; page < pages; ++page) {
            theirs(cairo, page);
            cairo_show_page(cairo);
        }
        // The surface is referenced by the context as well, so both have to be released; the last
        // release finishes the PDF. It belongs to the timed work, as closing the device does on
        // our side.
        cairo_destroy(cairo);
        cairo_surface_destroy(surface);
    }

    void Compare() const {
        // Takes a pointer to one of the two writers, so both are timed in the same way. The length
        // is read after the timing, from the file that the last run left, and cut to whole
        // kilobytes.
        const auto write = [&](auto member) {
            const double time = bench::Time([&] { TCFileName(path).DeleteFile(), (this->*member)(); });
            return std::pair(time, TCFileName(path).GetFileLength() / 1024);
        };
        // Both write to the same path. Separate declarators are evaluated from left to right, so
        // the size of our file is read before cairo's replaces it.
        const auto own = write(&Job::WriteOurs), other = write(&Job::WriteTheirs);
        bench::Report(FormatA("%s (%d KB, cairo's %d)", name, own.second, other.second), own.first, "cairo",
                      other.first);
    }
};

// Of ten points: every other one is three cubics.
template <class Draw>
void ForEachShape(int page, Draw draw) {
    // Seeded by the page, so both sides draw the same shapes. The 1 is needed because this
    // generator treats a seed of 0 as 1, which would make the first two pages alike.
    std::minstd_rand random(page + 1);
    T2DArrayPoint    points;
    points.resize(10);
    for (int i = 0; i < 2500; ++i) {
        // The furthest point lies just below 590'000 across and 840'000 down, so the shapes stay
        // on the paper. At 2500 a page, the 50,000 of the job's name are reached with 20 pages.
        const CPoint corner(int(random() % 550'000), int(random() % 800'000));
        for (CPoint& point : points)
            point = corner + CSize(int(random() % 40'000), int(random() % 40'000));
        draw(points, i % 2 == 1, COLORREF(random() & 0xFFFFFF));
    }
}

Job MakeShapes(int pages) {
    return {"50,000 polygons and curves", pages,
            [](CPDFDevice& device, int page) {
        T2DPolyCurve curves;
        // One curve serves for each curved shape of the page. The reference holds because nothing
        // more is added to the list.
        T2DCurve&    curve = curves.curves.emplace_back();
        ForEachShape(page, [&](const T2DArrayPoint& p, bool curved, COLORREF colour) {
            const CGDIBrush brush(colour);
            const int       count = int(p.size());
            device.SetBrushAndPen(&brush, nullptr);
            if (!curved)
                return device.PolyPolygon(p.data(), &count, 1, true);
            curve.StartCurve(p[0]);
            // Starts at 1, 4 and 7, so the last cubic ends at point 9; a number of points other
            // than 1 + 3n would read past the end.
            for (int i = 1; i < count; i += 3)
                curve.AddCubic(p[i], p[i + 1], p[i + 2]);
            curve.SetIsClosed(true);
            return device.PolyCurve(curves);
        });
            },
            [](cairo_t* cairo, int page) {
        ForEachShape(page, [&](const T2DArrayPoint& p, bool curved, COLORREF colour) {
            // A COLORREF has red in its lowest byte, then green, then blue.
            cairo_set_source_rgb(cairo, BYTE(colour) / 255.0, BYTE(colour >> 8) / 255.0,
                                 BYTE(colour >> 16) / 255.0);
            cairo_move_to(cairo, p[0].x / 1e3, p[0].y / 1e3);
            for (size_t i = 1; i < p.size(); i += curved ? 3 : 1)
                if (curved)
                    cairo_curve_to(cairo, p[i].x / 1e3, p[i].y / 1e3, p[i + 1].x / 1e3, p[i + 1].y / 1e3,
                                   p[i + 2].x / 1e3, p[i + 2].y / 1e3);
                else
                    cairo_line_to(cairo, p[i].x / 1e3, p[i].y / 1e3);
            cairo_close_path(cairo);
            cairo_fill(cairo);
        });
    }};
}

template <class Draw>
void ForEachLine(int page, Draw draw) {
    constexpr const char* words[] = {"the",   "printer", "shop",    "accepts", "files", "with",
                                     "inks",  "and",     "spot",    "colours", "real",  "text",
                                     "bleed", "Layers",  "links",   "forms",   "for",   "screen",
                                     "of",    "quickly", "jumping", "zebra"};
    std::minstd_rand      random(page + 1);
    for (int i = 0; i < 400; ++i) {
        std::string line;
        // Adds words until there are at least 24 characters. As the longest word has 7, a line can
        // reach 23 + 1 + 7 = 31.
        while (line.size() < 24)
            line += (line.empty() ? "" : " ") + std::string(words[random() % std::size(words)]);
        draw(CPoint(20 + i / 100 * 140, 20 + i % 100 * 8), line);
    }
}

// The font is made once and lives in the lambda, so each page sets the same object. Its size of
// 7000 thousandths of a point matches cairo's 7.
Job MakeText() {
    return {"8,000 lines of text", 20,
            [font = CGDIFont(u"DejaVu Sans", -7000)](CPDFDevice& device, int page) {
        device.SetFont(&font);
        device.SetBrushAndPen(CGDIBrush::GetStockBlack(), nullptr);
        ForEachLine(page, [&](CPoint at, const std::string& line) {
            device.ProcessTextOut({at.x * 1000, at.y * 1000}, FromUtf8(line), nullptr, nullptr, {}, false);
        });
            },
            [](cairo_t* cairo, int page) {
        cairo_select_font_face(cairo, "DejaVu Sans", CAIRO_FONT_SLANT_NORMAL, CAIRO_FONT_WEIGHT_NORMAL);
        cairo_set_font_size(cairo, 7);
        ForEachLine(page, [&](CPoint at, const std::string& line) {
            cairo_move_to(cairo, at.x, at.y);
            cairo_show_text(cairo, line.c_str());
        });
    }};
}

constexpr CSize photoSize(1600, 1200);

// The number goes into one byte, so it tells at most 256 photographs apart; the largest set made
// here has 60.
Kernel::CPtr<CLtBitmap> MakePhotograph(int number) {
    const auto photo = Kernel::MakePtr<CLtBitmap>(photoSize.cx, photoSize.cy, 32, Kernel::ColourOrder::Bgr);
    bench::FillLikePhotograph(photo->GetView());
    photo->GetView().Row(0)[0] = BYTE(number); // equal ones are stored once
    photo->SetTransparent(false);
    return photo;
}

std::vector<Kernel::CPtr<CLtBitmap>> MakePhotographs(int count) {
    std::vector<Kernel::CPtr<CLtBitmap>> photos;
    for (int i = 0; i < count; ++i)
        photos.push_back(MakePhotograph(i));
    return photos;
}

// Cairo's surfaces are made once, since it knows a picture again by its surface.
Job MakeJobOfPictures(const std::string& name, int pages, int pagesToPhoto,
                      std::vector<Kernel::CPtr<CLtBitmap>> photos) {
    // Cairo's image surfaces use the pixels in place. The photographs captured by our lambda keep
    // those pixels alive for cairo's lambda in the same job, so that capture must stay. The
    // surfaces are held by shared_ptr because std::function needs a lambda that can be copied.
    std::vector<std::shared_ptr<cairo_surface_t>> surfaces;
    for (const auto& photo : photos)
        surfaces.emplace_back(cairo_image_surface_create_for_data(photo->GetView().Row(0), CAIRO_FORMAT_RGB24,
                                                                  photoSize.cx, photoSize.cy,
                                                                  int(photo->GetView().pitch)),
                              cairo_surface_destroy);
    // Page 8 with four pages to a photo gives 2, the third photo. Over 200 pages, 50 pages have
    // one, and the four photographs are used in turn.
    const auto getIndex = [=, count = int(photos.size())](int page) { return page / pagesToPhoto % count; };
    return {name, pages,
            [=](CPDFDevice& device, int page) {
        if (page % pagesToPhoto == 0)
            device.DrawBitmap(photos[getIndex(page)].get(), {0, 0, 400'000, 300'000}, {},
                              CGDIBrush::GetNull(), nullptr);
            },
            [=](cairo_t* cairo, int page) {
        if (page % pagesToPhoto != 0)
            return;
        // The scale stays in the context from page to page, so without this the second photo would
        // be drawn at 0.25 * 0.25. A quarter of 1600 x 1200 gives the 400 x 300 points that our
        // side uses.
        cairo_identity_matrix(cairo);
        cairo_scale(cairo, 0.25, 0.25);
        cairo_set_source_surface(cairo, surfaces[getIndex(page)].get(), 0, 0);
        cairo_paint(cairo);
    }};
}

// As JPEG, in processor time
void CompareWithQt(const std::vector<Kernel::CPtr<CLtBitmap>>& photos) {
    PDFSettings settings;
    for (PDFImageSettings& image : settings.images)
        image.compression = PDFImageSettings::Jpeg;
    const auto ours = [&] {
        CPDFDevice device(&settings);
        device.Open(path);
        settings.OnPostOpen(&device, nullptr);
        for (const auto& photo : photos) {
            device.BeginPage(paper);
            device.DrawBitmap(photo.get(), {0, 0, 400'000, 300'000}, {}, CGDIBrush::GetNull(), nullptr);
            device.EndPage();
        }
        device.Close();
    };
    const auto theirs = [&] {
        QPdfWriter writer(QString::fromStdU16String(path));
        // At 72 dots per inch a unit is a point, so the rectangle below has the size that our side
        // gives in thousandths.
        writer.setResolution(72);
        // Declared after the writer and so destroyed before it, which ends the document while the
        // lambda is still being timed.
        QPainter painter(&writer);
        for (const auto& photo : photos) {
            const TovixPixels::View view = photo->GetView();
            painter.drawImage(QRect(0, 0, 400, 300), QImage(view.Row(0), view.width, view.height,
                                                            int(view.pitch), QImage::Format_RGB32));
            writer.newPage();
        }
    };
    bench::Report(FormatA("%d photographs as JPEG", photos.size()), bench::Time<bench::ProcessorClock>(ours),
                  "QPdfWriter", bench::Time<bench::ProcessorClock>(theirs));
    bench::Report("the same on 8 threads (goal x1.7)", bench::Time(ours, 8), "on one", bench::Time(ours));
}

// Dots all over the page, some of them across its edge
void CompareFlattening() {
    struct Dots : CRenderer {
        void Render(CRenderContext* page) override {
            const CBrushSession red(page, RGB(200, 0, 0), BYTE(128));
            // The factors share no divisor with 590 or 830, so a place recurs only after 48,970
            // dots and no two of these coincide. Dot 1 has its corner at 249 across and 149 down.
            // A dot may begin at 589 and reach 597, beyond the paper's 595. The products stay near
            // a thousand million and fit an int.
            for (int i = 0; i < 10'000; ++i)
                page->Ellipse(
                    CRect(CPoint(i * 7919 % 590 * 1000, i * 104729 % 830 * 1000), CSize(8000, 8000)));
        }
    } dots;
    // Writes the same page in the version given. PDF 1.3 knows no transparency, so there the dots
    // have to be flattened, while 1.7 can keep them translucent. The page is rendered between
    // BeginPage and EndPage of the device whose handle it draws on. The result tells whether
    // rendering went without an error.
    const auto write = [&](const CString& name, PDFSettings::PdfVersion version) {
        PDFSettings settings;
        settings.pdfVersion = version;
        CPDFDevice device(&settings);
        settings.OnPreOpen(&device);
        device.Open(name, settings.GetOpenOptions());
        settings.OnPostOpen(&device, nullptr);
        device.BeginPage(paper);
        CPdfRC page;
        page.SetPDFSettings(&settings);
        page.Create(paper, device.GetHandle());
        page.Render(&dots);
        device.EndPage();
        device.Close();
        return !page.HadError();
    };
    const TCFileName translucent(TCFileName::GetNewTempFileName(u"pdf"));
    // Written once and outside the timing, as input for Ghostscript. It keeps its transparency, so
    // that Ghostscript has the flattening to do, and it has a path of its own because our timed
    // runs write to the shared one.
    write(translucent, PDFSettings::Pdf17);
    const std::string flatten = "gs -q -dSAFER -sDEVICE=pdfwrite -dCompatibilityLevel=1.3 -o /dev/null ";
    bench::Compare(
        "10,000 translucent dots, flattened", [&] { return write(path, PDFSettings::Pdf13); },
        bench::Peer{"Ghostscript", flatten + "-c showpage"}, flatten + ToUtf8(CString(translucent)));
    translucent.DeleteFile();
}

} // namespace

int main(int argc, char** argv) {
    // The 0 keeps a value that the user has already set. It has to come before the application is
    // made, since Qt chooses its platform then.
    setenv("QT_QPA_PLATFORM", "offscreen", 0);
    const QGuiApplication application(argc, argv); // which fonts and pictures of Qt want

    // A hundred times as many pages shows whether memory grows with the length of the document.
    for (const int pages : {20, 2000}) {
        MakeShapes(pages).WriteOurs();
        std::printf("most memory in use for %d pages of shapes: %d MB\n", pages, bench::TakePeakMemory());
    }
    MakeShapes(20).Compare();
    MakeText().Compare();
    MakeJobOfPictures("200 pages, four photographs on fifty of them", 200, 4, MakePhotographs(4)).Compare();
    // Kept in a variable, since it is used again below to compare 8 threads with one on the same
    // photographs.
    const Job pictures = MakeJobOfPictures("24 photographs of 1600 x 1200", 24, 1, MakePhotographs(24));
    pictures.Compare();
    CompareWithQt(MakePhotographs(60));
    CompareFlattening();
    // Deletes the old file first, as Compare does, so that these times include the same work.
    const auto write = [&] { TCFileName(path).DeleteFile(), pictures.WriteOurs(); };
    bench::Report("the photographs on 8 threads", bench::Time(write, 8), "on one", bench::Time(write));
    TCFileName(path).DeleteFile();
}
