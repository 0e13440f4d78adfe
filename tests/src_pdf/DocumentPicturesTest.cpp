// Pictures of documents on output that lasts, whatever memory or their files have come to
#include "platform/base/Host.h"
#include "src/print/PrinterRC.h"
#include "src/rendertarget/BitmapRenderTarget.h"
#include "src/rendertree/TreeBitmaps.h"
#include "src/resources/BitmapResource.h"
#include "src/resources/ResolutionManager.h"
#include "tests/src_pdf/Publication.h"
#include "tests/support/Filters.h"
#include "tests/support/Pictures.h"
#include "tests/support/PrintJob.h"

namespace {

using namespace test;
using testing::AllOf;
using testing::Contains;
using testing::HasSubstr;
using testing::Not;

const CRect place = Points(20, 20, 180, 140);

struct DocumentPictures : Publication {
    Filters filters;

    // The level belongs to a manager that the whole process shares, so it goes back to 0 here.
    // Otherwise a test that raises it would leave the tests after it with reduced pictures.
    ~DocumentPictures() override { SetLowLevel(0); }

    static void SetLowLevel(int level) {
        BitmapResourceResolutionManager::GetInstance().SetLowResSubSamplingIndex(level);
    }

    // Makes a JPEG of 320 x 240 pixels in the test's folder and loads it once while the file is
    // whole. The callers can then drop the pixels, cut the file or remove it, and see what the
    // outputs make of that.
    Kernel::CPtr<BitmapResource> Link(const std::string& name) {
        test::Run("convert -size 320x240 plasma:red-blue -quality 95 " + folder.Path(name));
        const auto picture = Kernel::MakePtr<BitmapResource>();
        EXPECT_TRUE(picture->Create(folder.Name(name), false, nullptr) && picture->GetBitmap(true));
        return picture;
    }

    // pdfimages puts two lines of heading above its table, which tail skips; columns 4 and 5 are
    // width and height. Two pictures come back as "320x240 320x240 ", with a blank after each.
    std::string GetSizes() const {
        return Ask("pdfimages -list %s | tail -n +3 | awk '{print $4 \"x\" $5}'");
    }
};

struct DocumentPicturesWithFaults : DocumentPictures, testing::WithParamInterface<bool> {};

INSTANTIATE_TEST_SUITE_P(MissingAndCutOff, DocumentPicturesWithFaults, testing::Bool());

TEST_P(DocumentPicturesWithFaults, AreNamedOnEveryOutput) {
    const bool        isCut   = GetParam();
    // Half a JPEG still decodes to a picture, so the page has no text. A file that is gone leaves
    // a box with its name, which pdftotext finds.
    const std::string box     = isCut ? " " : "kunde.jpg ";
    const auto        picture = Link("kunde.jpg");
    // The pixels are dropped before the file is damaged. Were they still in memory, the outputs
    // could draw them and notice nothing.
    picture->Unload();
    if (isCut)
        std::filesystem::resize_file(folder.Path("kunde.jpg"),
                                     std::filesystem::file_size(folder.Path("kunde.jpg")) / 2);
    else
        std::filesystem::remove(folder.Path("kunde.jpg"));
    const auto isNamed = Contains(AllOf(testing::ResultOf(ToUtf8, HasSubstr("kunde.jpg")),
                                        testing::ResultOf(ToUtf8, Not(HasSubstr("/")))));
    const auto draw    = [&](CRenderContext& page) { page.DrawBitmapResource(picture.get(), place); };
    const auto drawOn  = [&](IRenderTarget& page) {
        page.DrawBitmapResource(picture.get(), place, CGDIBrush::GetNull(), {});
    };

    Publish(draw);
    EXPECT_THAT(warnings, isNamed);
    EXPECT_EQ(Ask("pdftotext %s -"), box);
    PublishTree(drawOn);
    EXPECT_THAT(device->GetOutputWarnings(), isNamed);
    EXPECT_EQ(Ask("pdftotext %s -"), box);

    PrintJob job;
    Drawn    paper(draw);
    EXPECT_TRUE(job.Print(paper));
    EXPECT_THAT(job.context.GetDevice()->GetOutputWarnings(), isNamed);

    CBitmapRC bitmap;
    bitmap.Create(CSize(200, 200), CBitmapRC::Depth32);
    draw(bitmap);
    EXPECT_THAT(bitmap.GetDevice()->GetOutputWarnings(), isNamed);
    EXPECT_FALSE(bitmap.HadError());

    BitmapRenderTarget target;
    target.Create(CSize(200, 200), BitmapRenderPixelFormat::Rgba, BitmapRenderBlendFormat::Opaque);
    drawOn(target);
    // Ended without a list for warnings, a missing file comes back as the result NoBitmap. Ended
    // with one, the same drawing counts as a success and the name goes into the list, so it is
    // drawn and ended twice.
    EXPECT_EQ(target.EndDraw(), isCut ? BitmapRenderTarget::Success : BitmapRenderTarget::NoBitmap);
    drawOn(target);
    EXPECT_EQ(target.EndDraw(warnings), BitmapRenderTarget::Success);
    EXPECT_THAT(warnings, isNamed);
}

// Something translucent lies on the picture, so a bitmap is made of both.
TEST_F(DocumentPictures, AreNamedWhereMemoryEndsAsTheyAreFlattened) {
    struct Fleeting : IPictureResource {
        Kernel::CPtr<const TovixGDI::CBitmap> picture = MixedPage::MakePicture(24);
        TCFileName                            name    = TCFileName(u"kunde.jpg");
        bool                                  isLost  = false;

        Kernel::CPtr<const TovixGDI::CBitmap> GetBitmap(bool) const override {
            return isLost ? nullptr : picture;
        }
        const TCFileName& GetFileName() const override { return name; }
        CSize             GetOriginalSize() const override { return picture->Size(); }
    } picture;
    const auto draw = [&](CRenderContext& page) {
        // The cast gives null for a context that is not a CBitmapRC. The picture is thus lost just
        // while it is drawn into a bitmap, as flattening does, and is there again for the file or
        // the printer itself.
        picture.isLost = dynamic_cast<const CBitmapRC*>(&page);
        page.DrawBitmapResource(&picture, place);
        MixedPage veil;
        veil.AddBox({40, 40, 160, 120}, 0xFFFFFF, 128);
        veil.Render(&page);
    };
    const auto isNamed  = Contains(testing::ResultOf(ToUtf8, HasSubstr("kunde.jpg")));
    // PDF 1.3 knows no transparency, so the veil of half opacity forces the picture and itself
    // into one bitmap.
    settings.pdfVersion = PDFSettings::Pdf13;
    Publish(draw);
    EXPECT_THAT(warnings, isNamed);

    PrintJob job;
    Drawn    paper(draw);
    EXPECT_TRUE(job.Print(paper));
    EXPECT_THAT(job.context.GetDevice()->GetOutputWarnings(), isNamed);
}

// Lost between the recording and the output: the rest of the page stays, with a box where the picture was.
TEST_F(DocumentPictures, ATreeOutlivesThem) {
    const auto       picture = Link("a.jpg");
    TreeRenderTarget recorder;
    recorder.BeginDraw();
    recorder.SetDeviceClipRect({0, 0, 100, 100});
    const CGDIBrush red(RGB(255, 0, 0));
    recorder.DrawRectangle({0, 0, 100, 40}, &red, CGDIPen::GetNull());
    recorder.DrawBitmapResource(picture.get(), {0, 50, 100, 100}, CGDIBrush::GetNull(), {});
    recorder.EndDraw();
    picture->Unload();
    std::filesystem::remove(folder.Path("a.jpg"));

    std::string log;
    Host().log        = [&](std::string_view line) { log += line; };
    const auto bitmap = GetRenderTreeBitmap(recorder.GetTree(), {}, {}, false);
    Host().log        = nullptr;
    ASSERT_TRUE(bitmap);
    // Colours are 0xBBGGRR, so 0x0000FF is the red rectangle. Row 50 is the upper edge of the box
    // that took the picture's place, and it is black.
    EXPECT_EQ(ColourAt(bitmap->GetView(), 50, 20), 0x0000FFu);
    EXPECT_EQ(ColourAt(bitmap->GetView(), 50, 50), 0u);
    EXPECT_THAT(log, HasSubstr("a.jpg"));
}

TEST_F(DocumentPictures, AreWholeOnOutputThatLastsAndReducedInBitmaps) {
    SetLowLevel(2);
    const std::vector pictures{Link("a.jpg"), Link("b.jpg")};
    // Drops the loaded pixels and has them read anew at level 2, which halves each side twice: 320
    // x 240 becomes 80 x 60. The output that follows starts from the small pictures.
    const auto        reduce = [&] {
        for (const auto& picture : pictures) {
            picture->Dispose(false);
            EXPECT_EQ(picture->GetSize(), CSize(80, 60));
        }
    };
    const CRect halves[] = {Points(10, 10, 90, 100), Points(110, 10, 190, 100)};

    reduce();
    Publish([&](CRenderContext& page) {
        for (int i = 0; i < 2; ++i)
            page.DrawBitmapResource(pictures[i].get(), halves[i]);
    });
    const auto tellsOfASmallerOne = Contains(testing::ResultOf(ToUtf8, HasSubstr("smaller")));
    EXPECT_THAT(warnings, Not(tellsOfASmallerOne));
    EXPECT_EQ(GetSizes(), "320x240 320x240 ");

    reduce();
    PublishTree([&](IRenderTarget& page) {
        for (int i = 0; i < 2; ++i)
            page.DrawBitmapResource(pictures[i].get(), halves[i], CGDIBrush::GetNull(), {});
        // Both are reduced again once they are recorded. What is loaded when the tree is written
        // is small, so the whole pixels have to be fetched at that moment.
        reduce();
    });
    EXPECT_EQ(GetSizes(), "320x240 320x240 ");

    reduce();
    // The small pixels are loaded before the file goes. With nothing larger left to read, 80 x 60
    // is written and a warning tells of it.
    std::filesystem::remove(folder.Path("a.jpg"));
    Publish([&](CRenderContext& page) { page.DrawBitmapResource(pictures[0].get(), halves[0]); });
    EXPECT_EQ(GetSizes(), "80x60 ");
    EXPECT_THAT(warnings, tellsOfASmallerOne);
}

} // namespace
