// Brush strokes as edges, where pages leave as files
#include "tests/src_pdf/Publication.h"
#include "tests/strokes/Strokes.h"
#include "tests/support/Movies.h"
#include "tests/support/PrintJob.h"

namespace strokes {
namespace {

struct ClipEdges : test::Publication {
    const CPtr<CLineStyleStroke> edge = MakeStroke(MakeBrush(MakeInk({128, 32}, true)), 80, true, false);

    Drawing page{[this](CRenderContext& context) {
        const T2DArrayPoint  area(CRect(50'000, 50'000, 350'000, 250'000), true);
        const ClipParameters ragged(edge.get(), 0, ALTERNATE);
        context.PushClipArea(&area, nullptr, &ragged);
        const CBrushSession brush(&context, RGB(0, 0, 0));
        context.Rectangle(test::MixedPage::paper);
        context.PopClipArea();
    }};

    const CPtr<CBitmap> direct = page.DrawInContext();

    void ExpectSame(const pixels::View& seen, const std::string& name) {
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
