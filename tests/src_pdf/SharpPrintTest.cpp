// What must reach the page in one piece, or as shapes
#include "TovixGDI/Colours.h"
#include "TovixGDI/DeviceContexts.h"
#include "TovixGDI/Fills.h"
#include "TovixGDI/LineStyles.h"
#include "TovixGDI/RenderContexts.h"
#include "TovixGDI/WinMetafiles.h"
#include "tests/src_pdf/Publication.h"

namespace test {
namespace {

using testing::HasSubstr, testing::Not;

struct SharpPrint : Publication {
    // Just the rows of type smask are counted, so a picture without a soft mask does not show up
    // here.
    int CountPictures() const { return CountOf(Ask("pdfimages -list %s"), " smask "); }
};

// The last colour comes at the end of the axis, wherever its stop lies. The first starts at its stop from a
// context, and at the axis on a recorded page.
TEST_F(SharpPrint, LinearGradientsAreOneShadingOfAllTheirColours) {
    const CRect box = Points(0, 0, 400, 100);
    CFillLinear three, two;
    for (CFillLinear* const fill : {&three, &two}) {
        fill->Clear();
        // Coordinates are thousandths of a point, so the axis spans 400 points, and a stop at a
        // quarter of GradientEnd lies at x 100.
        fill->SetControls(T2DDblPoint(0, 0), T2DDblPoint(400'000, 0));
    }
    three.Add(CRGBColour(RGB(200, 0, 0)), 0);
    three.Add(CRGBColour(RGB(0, 200, 0)), GradientEnd / 4);
    three.Add(CRGBColour(RGB(0, 0, 200)), GradientEnd);
    two.Add(CRGBColour(RGB(0, 0, 0)), GradientEnd / 2);
    two.Add(CRGBColour(RGB(200, 200, 200)), GradientEnd * 3 / 4);
    const CGDIBrush first(&three, nullptr), second(&two, nullptr);
    // atMiddle is the grey of the second gradient at x 200, where its first stop lies. If the
    // colour starts there, it is 0 at x 200 and halfway to 200 at x 300, so 100. If it starts at x
    // 0, it has reached 100 by x 200 and 150 by x 300.
    const auto      expect = [&](int atMiddle) {
        const std::string source = Source();
        EXPECT_EQ(CountOf(source, "/ShadingType 2"), 2);
        // A stitching function joins the pieces of a gradient. The three colours need one in
        // either case; the two need one just when a part of the axis lies before the first stop.
        EXPECT_EQ(CountOf(source, "/FunctionType 3"), atMiddle ? 1 : 2);
        const auto page = Poppler();
        EXPECT_NEAR(GreenOf(ColourAt(*page, 100, 50)), 200, 4);
        EXPECT_NEAR(BlueOf(ColourAt(*page, 398, 50)), 200, 4);
        EXPECT_NEAR(RedOf(ColourAt(*page, 200, 150)), atMiddle, 3);
        EXPECT_NEAR(RedOf(ColourAt(*page, 300, 150)), (atMiddle + 200) / 2, 3);
    };
    Publish([&](CRenderContext& page) {
        const CBrushSession above(&page, first);
        page.Rectangle(box);
        const CBrushSession below(&page, second);
        page.Rectangle(Points(0, 100, 400, 200));
    });
    expect(0);
    PublishTree([&](IRenderTarget& page) {
        page.DrawRectangle(box, &first, nullptr);
        page.DrawRectangle(Points(0, 100, 400, 200), &second, nullptr);
    });
    expect(100);
}

TEST_F(SharpPrint, GradientsInBandsLetNoPaperThroughHoweverSmallTheyAreShown) {
    settings.pdfVersion = PDFSettings::Pdf13;
    // Neither colour has any green, while white paper has 255 of it. Green in a pixel therefore
    // measures the paper that shows through a seam: a fiftieth of it would give 5, over the limit
    // of 3.
    CFillLinear dark;
    dark.Clear();
    dark.Add(CRGBColour(RGB(90, 0, 0)), 0);
    dark.Add(CRGBColour(RGB(0, 0, 90)), GradientEnd);
    dark.SetControls(T2DDblPoint(0, 0), T2DDblPoint(400'000, 300'000));
    Publish([&](CRenderContext& page) {
        const CBrushSession ink(&page, CGDIBrush(&dark, nullptr));
        page.Rectangle(MixedPage::paper);
    });
    EXPECT_THAT(Source(), Not(HasSubstr("/ShadingType")));
    for (const int dpi : {6, 30, 72}) {
        const auto page = Poppler(dpi);
        for (int y = 1; y + 2 < page->Height(); ++y)
            for (int x = 1; x + 2 < page->Width(); ++x)
                ASSERT_LT(GreenOf(ColourAt(*page, x, y)), 3) << dpi << ": " << x << ", " << y;
    }
}

TEST_F(SharpPrint, LargeFadingBlackIsOnePictureThatKeepsTheInksBeneath) {
    settings.colourSpace    = PDFSettings::ColourSpace::Cmyk;
    settings.overprintBlack = settings.retainSpotColour = true;
    settings.transAreaDpi                               = 600;
    const CCMYKColour   cyan(MakeKymc(150, 0, 0, 0));
    const CFillSolid    black(CCMYKColour(MakeKymc(0, 0, 0, 255)));
    CTransparencyLinear fade;
    fade.SetControls(T2DDblPoint(0, 0), T2DDblPoint(0, 300'000));
    CCMYKColour spot(MakeKymc(0, 200, 0, 0), u"Brick");
    spot.SetIsSpotColour(true);
    const CGDIBrush ground(&cyan), shadow(&black, &fade), brick(&spot);
    PublishTree([&](IRenderTarget& page) {
        page.DrawRectangle(MixedPage::paper, &ground, nullptr);
        page.DrawRectangle(Points(10, 10, 30, 30), &brick, nullptr);
        page.DrawRectangle(MixedPage::paper, &shadow, nullptr);
    });
    EXPECT_EQ(CountPictures(), 2); // what knocks out, which is nothing here, and the black above it
    Separate();
    // The cyan must keep its 150 beneath the black, which may not knock it out. Over 300 rows the
    // black changes by 255, less than 1 a row, so a step of more than 3 would betray a band or a
    // seam.
    const auto kept = GetPlate("Cyan"), laid = GetPlate("Black");
    for (int y = 2; y < 298; ++y) {
        ASSERT_NEAR(InkAt(*kept, 200, y), 150, 3) << y;
        ASSERT_LE(std::abs(InkAt(*laid, 200, y) - InkAt(*laid, 200, y - 1)), 3) << y;
    }
}

TEST_F(SharpPrint, APictureOfALineHasRoomForItsHead) {
    CLineStyleSolid line(16'000);
    line.SetFinishLineEnd(LineEnd::TriangularArrowFilled);
    line.SetIsInternalEnds(true);
    CFillSolid pink(RGB(200, 60, 160));
    pink.SetBlendMode(Fill::Multiply);
    T2DCurve curve; // whose last control point leads elsewhere
    curve.StartCurve({20'000, 75'000});
    curve.AddCubic({10'000, 70'000}, {110'000, 135'000}, {170'000, 75'000});
    // Of the topmost row, where the head has a corner
    const auto measureTop = [](const TovixPixels::View& page) {
        for (int y = 0; y < page.height; ++y) {
            int marked = 0;
            for (int x = 0; x < page.width; ++x)
                marked += GreenOf(ColourAt(page, x, y)) < 128;
            if (marked)
                return marked;
        }
        return 0;
    };
    // Blend modes came with PDF 1.4, so under 1.3 the multiplied line has to become a picture.
    settings.pdfVersion = PDFSettings::Pdf13;
    Publish([&](CRenderContext& page) {
        const CPenSession pen(&page, &pink, &line);
        page.PolyLine(curve);
    });
    EXPECT_LT(measureTop(*Poppler()), 8);
}

TEST_F(SharpPrint, ALineWhosePressureChangesItsWidthAloneIsAShape) {
    // The width grows from a tenth to the whole of 20 points. The line runs from x 50 to 300, so
    // at 110 it has done 0.24 of its length: (0.1 + 0.9 * 0.24) * 20 is about 6 points. At 290 it
    // is about 19.
    auto width = std::make_unique<T2DDblCurve>();
    width->StartCurve({0, .1});
    width->AddLine({1, 1});
    CPressureProfile grows(std::move(width), u"");
    grows.SetScaleOpacity(0);
    CLineStyleSolid river(20'000);
    river.SetPressureProfile(&grows);
    const CFillSolid blue(RGB(0, 0, 200));
    const CGDIPen    pen(&blue, nullptr, &river);
    const auto       expect = [&] {
        EXPECT_EQ(CountPictures(), 0);
        const auto page    = Poppler();
        const auto widthAt = [&](int x) {
            int count = 0;
            for (int y = 50; y < 150; ++y)
                count += RedOf(ColourAt(*page, x, y)) < 128;
            return count;
        };
        EXPECT_NEAR(widthAt(110), 5, 1);
        EXPECT_NEAR(widthAt(290), 19, 1);
    };
    Publish([&](CRenderContext& page) {
        const CPenSession blueLine(&page, pen);
        page.LineTo(50'000, 100'000, 300'000, 100'000);
    });
    expect();
    PublishTree([&](IRenderTarget& page) { page.DrawLine({50'000, 100'000}, {300'000, 100'000}, &pen); });
    expect();
}

// Hatches of 6 points; and pictures of which one colour leaves the ground alone
TEST_F(SharpPrint, PlacedMetafilesKeepTheirHatchesAndWhatTheyCombineWithTheGround) {
    // The 4000 by 3000 units land on paper of 400 by 300 points, ten to a point. At 288 dpi a
    // point is 4 pixels, so a square of 1000 units covers 400 pixels, and the first has its middle
    // at x 200.
    CEnhMetafile file;
    auto         dc   = file.CreateDCW(CRect(0, 0, 4000, 3000), 720, {}, {}, true);
    const auto   draw = [&](int left) {
        const CPoint corners[] = {{left, 0}, {left + 1000, 0}, {left + 1000, 1000}, {left, 1000}};
        dc->Polygon(corners, 4);
    };
    CBrush level;
    level.CreateHatchBrush(0, RGB(0, 0, 0));
    dc->SelectObject(&level);
    dc->SetBkColor(RGB(255, 255, 0));
    draw(0);
    // So far the gaps between the lines were filled with yellow, as a device context is opaque by
    // default. From here on they leave the ground as it is.
    dc->SetBkMode(TRANSPARENT);
    draw(1500);
    CLtBitmap white(CSize(9, 9), 24), black(CSize(9, 9), 24);
    // AND with ones, OR with zeros and XOR with zeros give back what was there, so the green must
    // come through in the three places.
    white.Clear(~0u);
    black.Clear(0u);
    int left = 0;
    for (const auto& [picture, rop] :
         {std::pair(&white, SRCAND), std::pair(&black, SRCPAINT), std::pair(&black, SRCINVERT)}) {
        dc->Stretch(CRect(left, 2000, left + 800, 2800), picture->CreateAsHBITMAP(), CRect(0, 0, 9, 9), rop);
        left += 1000;
    }
    file.CloseDC(std::move(dc));

    Publish([&](CRenderContext& page) {
        const CBrushSession ground(&page, RGB(0, 200, 0));
        page.Rectangle(MixedPage::paper);
        page.PlayMetaFile(&file, MixedPage::paper);
    });
    const auto page    = Poppler(288);
    const auto countOf = [&](COLORREF colour, int x) {
        int count = 0;
        // 288 rows are 72 points, or 12 hatches of 24 pixels. 36 black rows among them make lines
        // of 3 pixels, and the other 252 show the gaps.
        for (int y = 40; y < 40 + 288; ++y)
            count += ColourAt(*page, x, y) == colour;
        return count;
    };
    EXPECT_NEAR(countOf(RGB(0, 0, 0), 200), 36, 14); // the edges of lines are soft
    EXPECT_NEAR(countOf(RGB(255, 255, 0), 200), 252, 14);
    EXPECT_NEAR(countOf(RGB(0, 200, 0), 800), 252, 14);
    for (const int x : {160, 560, 960})
        EXPECT_EQ(ColourAt(*page, x, 960), COLORREF(RGB(0, 200, 0))) << x;
}

} // namespace
} // namespace test
