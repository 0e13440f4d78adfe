// Brush strokes as edges, where pages leave as files
#include "platform/gdi/Metafile.h"
#include "src/print/WindowsMetaFileRC.h"
#include "tests/src_pdf/Publication.h"
#include "tests/strokes/Strokes.h"
#include "tests/support/Movies.h"
#include "tests/support/PrintJob.h"

namespace strokes {
namespace {

// A black page cut to a rectangle with a ragged brush edge is drawn once straight into a bitmap,
// then sent through an output and back to pixels, and both pictures must match. The fixture holds
// the page and the direct picture; a test brings the picture from its own route to ExpectSame. The
// routes are PDF at two versions, a print job read back by Ghostscript, a played Windows metafile
// and a Flash movie.
struct ClipEdges : test::Publication {
    // Members are initialised in the order of their declaration, and direct already runs the
    // lambda of page, which reads edge. So edge has to come first and direct last.
    const CPtr<CLineStyleStroke> edge = MakeStroke(MakeBrush(MakeInk({128, 32}, true)), 80, true, false);

    Drawing page{[this](CRenderContext& context) {
        const T2DArrayPoint  area(CRect(50'000, 50'000, 350'000, 250'000), true);
        const ClipParameters ragged(edge.get(), 0, ALTERNATE);
        context.PushClipArea(&area, nullptr, &ragged);
        const CBrushSession brush(&context, RGB(0, 0, 0));
        // The fill covers the whole paper, so the outline of the black area comes from the clip
        // and its edge alone.
        context.Rectangle(test::MixedPage::paper);
        context.PopClipArea();
    }};

    const CPtr<CBitmap> direct = page.DrawInContext();

    void ExpectSame(const TovixPixels::View& seen, const std::string& name) {
        test::Show(seen, "clip-edge-" + name);
        EXPECT_LE(test::WrongPixels(seen, *direct), 0.2) << name;
    }
};

TEST_F(ClipEdges, StayInPdf) {
    for (const auto version : {PDFSettings::Pdf13, PDFSettings::Pdf17}) {
        settings.pdfVersion = version;
        Publish(page);
        ExpectSame(*Look(), FormatA("pdf-%d", version));
    }
}

TEST_F(ClipEdges, StayInPrint) {
    test::PrintJob job;
    EXPECT_TRUE(job.Print(page));
    EXPECT_GT(job.context.EndDoc(), 0);
    ExpectSame(*test::Ghostscript(job.Path()), "print");
}

TEST_F(ClipEdges, StayInWindowsMetafiles) {
    CRect window;
    int   dpi = 0;
    CWindowsMetaFileRC::CalculateDevRect(&window, &dpi, test::MixedPage::paper, 72000);
    const auto         recording = TovixDC::RecordWmf(window);
    CWindowsMetaFileRC context;
    ASSERT_TRUE(context.InitOnDC(recording.get(), window, dpi, 288, test::MixedPage::paper));
    context.Render(&page);
    CBitmapRC played;
    played.SetNeedsDevice(true);
    played.Create(test::MixedPage::points, CBitmapRC::Depth32);
    ASSERT_TRUE(TovixDC::Play(TovixDC::FinishWmf(*recording), CRect({}, test::MixedPage::points),
                              *played.GetBitmapDC()));
    ExpectSame(*played.GetBitmap(), "wmf");
}

TEST_F(ClipEdges, StayInMovies) {
    test::MovieExport movie(test::MixedPage::paper);
    movie.Object(0, {}, [&](CRenderContext& on) { page.Render(&on); });
    movie.Show();
    movie.Save();
    TCShockwaveFlash player(test::MixedPage::points);
    const auto       picture = MakePtr<CLtBitmap>(test::MixedPage::points, 32);
    EXPECT_TRUE(player.put_Movie(movie.folder.Name("movie.swf")));
    EXPECT_TRUE(player.Draw(*picture));
    ExpectSame(*picture, "movie");
}

} // namespace
} // namespace strokes
