// Every page of the sample through every way out, held against the same page in a bitmap

#include "examples/sheet/Press.h"
#include "tests/publication/Proof.h"
#include "tests/support/PdfReading.h"

#include <TovixGDI/Codecs.h>
#include <TovixGDI/DeviceContexts.h>
#include <TovixGDI/Devices.h>
#include <TovixGDI/Metafiles.h>
#include <TovixGDI/Pdf.h>
#include <TovixGDI/RenderTargets.h>
#include <TovixGDI/RenderTrees.h>
#include <TovixGDI/Screens.h>

#include <gmock/gmock.h>

#include <algorithm>
#include <utility>

namespace {

using namespace test;
using testing::ContainsRegex;
using testing::HasSubstr;

// Sends the sample's pages through the exporters, turns the results back into pixels and has a
// Proof compare them with its wanted picture. PDF and PostScript go through Ghostscript in Rip,
// metafiles are played back by the library, and the ink tests split both sides into one plate per
// ink with GetPlate. The tree tests start from a metafile made by Record, which TreeProof plays
// both for the wanted picture and for the tree under test.
const CRect        onScreen(CPoint(), InPixels(paper));
// Takes page units to pixels. The bitmap targets and the tree recorder share it, so that their
// pictures can be laid over each other.
const T2DLtGeneral toScreen(onScreen, paper);

// Ghostscript's picture of a page, drawn four times as fine. Printers have hard edges; viewers smooth them.
CPtr<CBitmap> Rip(const std::string& file, int page, bool smooth, bool inks = false) {
    const TempFolder folder;
    // Ghostscript draws at four times dotsPerInch and averages each block of 4 by 4 pixels into
    // one, so the picture comes out at dotsPerInch. The device has 32 bits a pixel for four inks
    // and 24 for RGB.
    const Outcome    outcome = test::Run(
           FormatA("gs -q -dSAFER -sDEVICE=tiffscaled%d -r%d -dDownScaleFactor=4 %s -sPageList=%d -o %s %s",
                inks ? 32 : 24, 4 * dotsPerInch, smooth ? "-dTextAlphaBits=4 -dGraphicsAlphaBits=4" : "",
                   page, folder.Path("page.tif"), file));
    EXPECT_EQ(outcome.status, 0);
    // With -q a good run is silent, so a mere warning in the output fails the test too, even where
    // the status is 0.
    EXPECT_EQ(outcome.output, "");
    const CPtr<CBitmap> picture = inks ? CPtr<CBitmap>(MakePtr<CCMYKBitmap>()) : MakePtr<CLtBitmap>();
    // An EXPECT and not an ASSERT, because ASSERT returns without a value and cannot stand in a
    // function that returns one.
    EXPECT_TRUE(TovixIMG::LibTiff::Load(folder.Name("page.tif"), picture.get()));
    return picture;
}

struct WaysOut : testing::Test, PdfOnDisk {
    WaysOut() {
        // A check that fails inside the library becomes a failure of the running test, even if the
        // picture comes out right.
        Host().onVerify = [](const char* place) {
            ADD_FAILURE() << "a check failed at " << place;
            return false;
        };
    }
    ~WaysOut() override { Host().onVerify = nullptr; }

    const std::string job = folder.Path("job.ps");
};

// ---- From a render context

TEST_F(WaysOut, PdfForTheScreen) {
    WriteScreenPdf(path);
    ExpectSound();
    for (int number = 1; number <= pageCount; ++number)
        Proof(number).Expect(*Rip(path, number, true), "pdf", softEdges);

    EXPECT_THAT(Ask("pdftotext -f 2 %s -"),
                testing::AllOf(HasSubstr("A border of nine tiles"), HasSubstr(" holiday.jpg")));
    // The part [^}]* cannot cross a closing brace, so page and title have to stand in the same
    // outline entry.
    EXPECT_THAT(Ask("qpdf --json --json-key=outlines %s"),
                ContainsRegex("\"destpageposfrom1\": 2,[^}]*\"title\": \"Brush strokes\""));
    EXPECT_THAT(Ask("qpdf --json --json-key=acroform %s"), HasSubstr("\"fullname\": \"Reader of page 3\""));
    const std::string source = Source();
    EXPECT_EQ(CountOf(source, "/Subtype /Link"), pageCount);
    EXPECT_THAT(source, HasSubstr("(Master page)"));
}

TEST_F(WaysOut, PostScript) {
    WritePostScript(job);
    for (int number = 1; number <= pageCount; ++number)
        Proof(number).Expect(*Rip(job, number, false), "ps", hardEdges);
}

TEST_F(WaysOut, WindowsMetafile) {
    for (int number = 1; number <= pageCount; ++number) {
        Proof      proof(number);
        const auto bytes = MakeWindowsMetafile(proof.page);
        EXPECT_LT(bytes.size(), 30'000'000u) << "with every object as a bitmap, a page takes more";

        // By our own player; tests/outside has an office suite draw it.
        constexpr int finer = 2;
        // Played at twice the size and then scaled down, so that edges get averaged much as they
        // are in Rip. The rectangle onScreen starts at 0, 0, which makes right and bottom its
        // width and height.
        CLtBitmap     large(CSize(finer * onScreen.right, finer * onScreen.bottom), 24);
        large.Clear(white);
        ASSERT_TRUE(TovixDC::Play(TovixDC::OpenWmf(bytes), large.GetClipRect(), *large.GetBitmapDC()));
        proof.Expect(*ScaledDown(large, finer), "wmf", hardEdges);
    }
}

std::unique_ptr<TMetaFile> Record(Publication& page) {
    TovixMetaFileRC recorder;
    recorder.SetDPI(dotsPerInch);
    recorder.Render(&page);
    EXPECT_FALSE(recorder.HadError());
    return recorder.DetachMetaFile();
}

TEST_F(WaysOut, OwnMetafileSavedAndLoaded) {
    // Lets a loaded metafile be drawn wherever a renderer is expected. The file has to be set
    // before Render is called.
    struct Played : CRenderer {
        std::unique_ptr<TMetaFile> file;
        void Render(CRenderContext* context) override { file->Play(context, file->GetBBox()); }
    } played;
    for (int number = 1; number <= pageCount; ++number) {
        Proof proof(number);
        ASSERT_TRUE(ExportMetafile(Record(proof.page).get(), folder.Name("page.zip")));
        // The assignment is meant: it replaces the file of the page before, and the test stops
        // here if nothing was loaded.
        ASSERT_TRUE(played.file = ImportMetafile(folder.Name("page.zip")));
        proof.Expect(*DrawIntoBitmap(played), "own", softEdges);
    }
}

// ---- In inks

// As a film shows it: black for full ink
CPtr<CLtBitmap> GetPlate(const TovixPixels::View& inks, int ink, CPoint from = {}) {
    const auto plate = MakePtr<CLtBitmap>(onScreen.Size(), 24);
    for (int y = 0; y < onScreen.bottom; ++y) {
        BYTE* const       to  = plate->GetView().Row(y);
        // Four bytes a pixel, one for each ink, so adding ink picks the channel. The picture has
        // to reach at least a whole page beyond from, as nothing is clipped here.
        const BYTE* const row = inks.Row(from.y + y) + 4 * from.x + ink;
        // Runs over bytes, three to a pixel. For x = 3, 4 and 5 the index x / 3 * 4 is 4, so all
        // three colours of pixel 1 get the same value and the plate is grey. Full ink, 255, turns
        // into 0.
        for (int x = 0; x < 3 * onScreen.right; ++x)
            to[x] = 255 - row[x / 3 * 4];
    }
    return plate;
}

// In the order of the channels in a pixel, since the same index picks both name and channel.
const std::string inkNames[] = {"cyan", "magenta", "yellow", "black"};

TEST_F(WaysOut, PdfForThePress) {
    WritePressPdf(path);
    ExpectSound();
    // The trim box lies 8.64 points inside the bleed box on each side: 859.20 - 850.56 = 8.64
    // across and 1207.68 - 1199.04 = 8.64 down.
    EXPECT_THAT(Ask("pdfinfo -box %s"),
                testing::AllOf(HasSubstr("PDF/X-1a"), HasSubstr("BleedBox: 0.00 0.00 859.20 1207.68"),
                               HasSubstr("TrimBox: 8.64 8.64 850.56 1199.04")));
    const std::string source = Source();
    EXPECT_THAT(source, HasSubstr("/Separation /Lagoon"));
    // Counts cannot be negative, so a sum of 0 means that neither occurs. PDF/X-1a allows neither
    // RGB colours nor transparency.
    EXPECT_EQ(CountOf(source, "/DeviceRGB") + CountOf(source, "/SMask"), 0);

    constexpr int margin = bleed / pixel;
    const CSize   sheet(onScreen.right + 2 * margin, onScreen.bottom + 2 * margin);
    for (int number = 1; number <= pageCount; ++number) {
        const auto     ripped = Rip(path, number, false, true);
        const CBitmap& got    = *ripped;
        // Has to stop the test, because GetPlate reads a page's worth of pixels from the margin on
        // and relies on this size.
        ASSERT_EQ(got.Size(), sheet);
        EXPECT_GT(got.GetView().Row(0)[0], 200) << "the band's cyan reaches the corner of the bleed";

        Proof      proof(number, RC_ColourOrder::Cmyk);
        // Keeps hold of the picture in four inks, as proof.wanted is replaced by a single plate on
        // each turn below.
        const auto inks = proof.wanted;
        for (int ink = 0; ink < 4; ++ink) {
            proof.wanted = GetPlate(*inks, ink);
            proof.Expect(*GetPlate(got, ink, {margin, margin}), "press-" + inkNames[ink], hardEdges);
        }
    }
}

struct Plates : WaysOut, testing::WithParamInterface<int> {};

TEST_P(Plates, AreTheChannelsOfThePageInInks) {
    WritePlates(job, GetParam());
    Proof      proof(GetParam(), RC_ColourOrder::Cmyk);
    const auto inks = proof.wanted;

    // The strip across the top that is printed in the spot ink. The four process plates must be
    // empty there, and the spot plate must be empty everywhere else.
    const CRect band(0, 0, onScreen.right, spotBand.bottom / pixel);
    for (int ink = 0; ink < 4; ++ink) {
        proof.wanted = GetPlate(*inks, ink);
        proof.wanted->Clear(white, &band);
        // The plates are the pages of the job: inks 0 to 3 are on pages 1 to 4, and the spot ink
        // follows on page 5.
        proof.Expect(*Rip(job, ink + 1, false), "plate-" + inkNames[ink], hardEdges);
    }
    // Uses the last plate's bitmap again: all of it is made white, then the strip black for full
    // ink.
    proof.wanted->Clear(white);
    proof.wanted->Clear(0, &band);
    proof.Expect(*Rip(job, 5, false), "plate-spot", hardEdges);
}

// Range leaves out its end, hence the + 1 for the last page.
INSTANTIATE_TEST_SUITE_P(Page, Plates, testing::Range(1, pageCount + 1));

// ---- As a render tree. Trees record from render targets, on which the page's own metafile plays.

struct TreeProof : Proof, RenderTargetDraw {
    explicit TreeProof(int number) : Proof(number), file(Record(page)) {
        BitmapRenderTarget target;
        Create(target);
        target.Clear(CRGBColour(white));
        file->Play(&target, file->GetBBox());
        // From here on the wanted picture is the metafile played straight onto a bitmap target, so
        // that a comparison shows what the tree changes and not what recording does. The picture
        // drawn through a context is kept for TreeOnAScreen.
        inContext = std::exchange(wanted, target.Detach(nullptr));
    }

    // Used for the wanted picture and for the screen's target alike, as a difference in format,
    // view or colours would show up in the comparison.
    static void Create(BitmapRenderTarget& target) {
        target.Create(onScreen.Size(), BitmapRenderPixelFormat::Rgba, BitmapRenderBlendFormat::Opaque);
        target.SetViewTransform(toScreen);
        target.SetColourTransform(MakeColourTransform(Destination::Screen).get());
    }

    CPtr<RenderTree> MakeTree() const {
        TreeRenderTarget recorder;
        recorder.BeginDraw();
        recorder.SetViewTransform(toScreen);
        recorder.SetDeviceClipRect(onScreen);
        recorder.SetColourTransform(MakeColourTransform(Destination::Screen).get());
        file->Play(&recorder, file->GetBBox());
        recorder.EndDraw();
        return recorder.GetTree();
    }

    void Draw(RenderTargetContext* context) override {
        // The cast gives null for any other kind of target, so this tells whether the screen had
        // the page recorded as a tree or drawn directly.
        recorded = dynamic_cast<TreeRenderTarget*>(context->GetRenderTarget());
        file->Play(context->GetRenderTarget(), file->GetBBox());
    }
    void DrawWithBackBuffer(RenderTargetContext* context, RenderTargetContext*) override { Draw(context); }

    const std::unique_ptr<TMetaFile> file;
    CPtr<CBitmap>                    inContext;
    bool                             recorded = false;
};

TEST_F(WaysOut, TreeOnAScreen) {
    Host().keyToggled = [](int key) { return key == VK_NUMLOCK; }; // a tree, however long it takes
    for (int number = 1; number <= pageCount; ++number) {
        TreeProof  proof(number);
        const auto target = MakePtr<BitmapRenderTarget>();
        TreeProof::Create(*target);
        ScreenDrawing screen;
        screen.SetRenderContext(MakePtr<RenderTargetContext>(target.get()));
        screen.Create(onScreen);
        screen.AddInvalidArea(paper);
        screen.Draw(&proof, true, true, true);
        EXPECT_TRUE(proof.recorded);
        // The same records on the same kind of target, once directly and once by way of a tree,
        // have to give the same pixels.
        proof.Expect(*target->GetBitmap(), "screen", exact);

        // A render target has no stacks of edges and of recolouring, so those records do not play on one.
        proof.wanted = proof.inContext;
        proof.Expect(*target->GetBitmap(), "target", hardEdges,
                     {{u"Brush strokes", 3}, {u"Played pictures", 7}});
    }
    Host().keyToggled = nullptr;
}

TEST_F(WaysOut, TreeIntoPdf) {
    const ColourManager colours;
    PDFSettings         settings;
    // With its fonts inside the file, Ghostscript has no need to put others in their place.
    settings.embedFonts         = true;
    settings.excludeCommonFonts = false;
    for (int number = 1; number <= pageCount; ++number) {
        const TreeProof proof(number);
        CPDFDevice      document(&settings);
        // The settings take part three times, in this order: before opening, in the options for
        // it, and after it.
        settings.OnPreOpen(&document);
        ASSERT_TRUE(document.Open(FromUtf8(path), settings.GetOpenOptions()));
        settings.OnPostOpen(&document, nullptr);
        PDFRenderTreeVisitor visitor(&document);
        visitor.GetDevice()->SetColourManager(&colours);
        visitor.BeginPage(paper, {}, {});
        // The temporary pointer lives to the end of the statement, and so keeps the tree until
        // Render is done.
        visitor.Render(proof.MakeTree().get());
        visitor.EndPage();
        EXPECT_FALSE(visitor.IsAborting());
        // The file has to be finished before ExpectSound and Rip read it. Each turn writes a
        // document of one page, which is why Rip is asked for page 1.
        document.Close();
        ExpectSound();
        proof.Expect(*Rip(path, 1, true), "tree-pdf", softEdges);
    }
}

TEST_F(WaysOut, TreeOntoAPrinter) {
    const ColourManager            colours;
    const TCPrinter                printer = MakePrinter();
    const RenderTreeDeviceSettings settings;
    for (int number = 1; number <= pageCount; ++number) {
        const TreeProof         proof(number);
        PrinterRenderTreeDevice device(&printer, &settings);
        device.SetColourManager(&colours);
        const DOCINFOW document{u"Tree", FromUtf8(job)};
        ASSERT_TRUE(device.StartDocW(&document) && device.StartPage());
        DeviceRenderTreeVisitor visitor(&device);
        visitor.Render(proof.MakeTree().get());
        // Evaluated from left to right, so the page ends before the document, and the job is
        // complete when Rip reads it.
        ASSERT_TRUE(!visitor.IsAborting() && device.EndPage() && device.EndDoc());
        proof.Expect(*Rip(job, 1, false), "tree-ps", hardEdges);
    }
}

} // namespace
