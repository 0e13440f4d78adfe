// The examples at the heads of the headers, as they are printed there. Each draws something.
#include "examples/sheet/Published.h"
#include "tests/publication/Materials.h"
#include "tests/support/Files.h"
#include "tests/support/PageMeasure.h"

#include "platform/pixels/PixelServices.h"

#include <TovixGDI/Codecs.h>
#include <TovixGDI/Colours.h>
#include <TovixGDI/Devices.h>
#include <TovixGDI/Filters.h>
#include <TovixGDI/Metafiles.h>
#include <TovixGDI/Movies.h>
#include <TovixGDI/Pdf.h>
#include <TovixGDI/Printing.h>
#include <TovixGDI/RenderTargets.h>
#include <TovixGDI/RenderTrees.h>
#include <TovixGDI/Screens.h>
#include <TovixGDI/Strokes.h>

#include <gtest/gtest.h>

#include <filesystem>

namespace test {
namespace {

// In thousandths of a point: the page is 595 by 842 points and the box starts an inch, 72 points,
// from its corner. The box covers about 15 per cent of the page.
constexpr CRect a4(0, 0, 595000, 842000), box(72000, 72000, 300000, 400000);

// Wrong to an empty page of its size
void ExpectDrawn(const TovixPixels::View& page) {
    // The page has to differ from a white one and from a black one, as either may be what an
    // example leaves when it draws nothing. More than one per cent is asked for, so that a few
    // stray pixels do not pass.
    const auto empty = MakePtr<CLtBitmap>(CSize(page.width, page.height), 24);
    empty->Clear(white);
    EXPECT_GT(WrongPixels(page, *empty), 1);
    empty->Clear(0);
    EXPECT_GT(WrongPixels(page, *empty), 1);
}

struct Red : CRenderer {
    void Render(CRenderContext* context) override { FillBox(*context, box, coral); }
};

TEST(HeaderExamples, OfBitmaps) {
    // An example is compiled in the scope of its test. It needs the names declared before it, and
    // names such as context come out of it, so a name here cannot be changed alone.
    const CRect& pageInLogicalUnits = a4;
#include "examples/BitmapRC.inc"
    ExpectDrawn(*context.GetBitmap());
}

TEST(HeaderExamples, OfBrushStrokes) {
    CBitmapRC context;
    context.Create(CSize(595, 842), CBitmapRC::Depth32, a4);
    context.Clear(0xFFFFFFFF);
    const auto ink = MakePtr<CLtBitmap>(32, 16, 8, Kernel::ColourOrder::Grey);
    ink->Clear(white);
    T2DCurve path;
    // An ellipse round the middle of the page, in the page's units, of which a pixel has 1000.
    path.AppendEllipse(T2DDblSize(200'000, 300'000), 0, 36000, a4.CenterPoint(), true);
    {
#include "examples/Strokes.inc"
    } ExpectDrawn(*context.GetBitmap());
}

TEST(HeaderExamples, OfTargets) {
    const CGDIBrush brush(coral);
    // Both examples declare a picture, so the first is kept in a block of its own.
    const CGDIPen   pen(blue, 3000.);
    {
#include "examples/BitmapRenderTarget.inc"
        ExpectDrawn(*picture);
    }
#include "examples/TreeRenderTarget.inc"
    const auto page = MakePtr<CLtBitmap>(picture->Size(), 24);
    page->Clear(white);
    EXPECT_TRUE(Kernel::CopyPixels(*page, *picture));
    ExpectDrawn(*page);
}

TEST(HeaderExamples, OfMetafiles) {
    const TempFolder folder;
    const CString    path        = folder.Name("drawing");
    const auto       DrawPicture = [](CRenderContext& on) { FillBox(on, box, coral); };
#include "examples/TovixMetaFileRC.inc"
    // The recording's bounds have to be exactly those of the filled box.
    EXPECT_EQ(recorder.GetMetaFile()->GetBBox(), box);
    EXPECT_FALSE(ReadFile(folder.Path("drawing")).empty());
}

TEST(HeaderExamples, OfPdf) {
    const TempFolder           folder;
    const CString              path = folder.Name("page.pdf");
    const PDFSettings          settings;
    CSummaryInformation* const summary   = nullptr;
    // The first example becomes the body of this lambda, which stands ready for the second to
    // call.
    const auto                 DrawPages = [&](CPDFDevice& device) {
        Red          page;
        PDF_s* const handle = device.GetHandle();
#include "examples/PdfRC.inc"
    };
#include "examples/PDFDevice.inc"
    ExpectDrawn(*Ghostscript(folder.Path("page.pdf")));
}

TEST(HeaderExamples, OfPrinters) {
    const TempFolder folder;
    const CString    name = folder.Name("page.ps");
    const DOCINFOW   document{u"Page", name};
    const TCPrinter  printer;
    // 72000 page units are an inch, which becomes 600 device pixels.
    const auto       fromThePageToDevicePixels = T2DLtScale(600 / 72000.);
    Red              page;
#include "examples/PrinterRC.inc"
    EXPECT_TRUE(printed);
    ExpectDrawn(*Ghostscript(folder.Path("page.ps")));
}

TEST(HeaderExamples, OfMovies) {
    const TempFolder folder;
    const CString    path = folder.Name("ball.swf");
    {
        const TCFileName      name(path);
        // 240 by 180 points, which is 320 by 240 pixels at 96 to the inch, the size of the bitmap
        // below.
        const CRect           page(0, 0, 240'000, 180'000);
        const MotionTransform motion;
#include "examples/SWFRC.inc"
    }
    const auto picture = MakePtr<CLtBitmap>(CSize(320, 240), 32);
    CBitmap&   bitmap  = *picture;
#include "examples/ShockwaveFlash.inc"
    ExpectDrawn(*picture);
}

TEST(HeaderExamples, OfPictureFiles) {
    const TempFolder folder;
    const auto       home = std::filesystem::current_path();
    // The examples use bare file names, so they run inside the folder. The checks before the way
    // back do not leave the test when they fail.
    std::filesystem::current_path(folder.Path());
    const auto picture = MakePicture("24 bits");
    EXPECT_TRUE(TovixIMG::LibJPEG::Save(picture.get(), u"photo.jpg"));
    EXPECT_TRUE(TovixIMG::LibPNG::Save(picture.get(), u"photo.psd")); // told by its content
    {
#include "examples/Codecs.inc"
    } {
#include "examples/Filters.inc"
    } sheet::PublishFilters();
    std::filesystem::current_path(home);
    ExpectDrawn(*LoadPng(folder.Path("photo.png")));
    EXPECT_FALSE(ReadFile(folder.Path("photo.jp2")).empty());
}

TEST(HeaderExamples, OfThePicker) {
    const CRect  window(0, 0, 595, 842);
    const auto   view = T2DLtScale(0.001);
    // The mouse at 100, 100 falls on 100000, 100000 of the page, which is inside the box.
    const CPoint mouse(100, 100);
    Red          page;
#include "examples/ColourRC.inc"
    ASSERT_TRUE(colour);
    EXPECT_EQ(colour->GetRGB(), coral);
}

} // namespace
} // namespace test
