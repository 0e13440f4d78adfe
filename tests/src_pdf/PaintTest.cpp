// Each kind of object under each way of changing its paint, as PDF and as printed

#include "src/bitmaps/LtBitmap.h"
#include "src/colour/CMYKColour.h"
#include "src/colour/ColourAttributes.h"
#include "src/colour/RGBColour.h"
#include "src/fills/FillSolid.h"
#include "src/fills/Transparency.h"
#include "src/fills/gradients/FillEllipse.h"
#include "src/fills/gradients/FillLinear.h"
#include "src/lines/LineStyleDashed.h"
#include "src/lines/LineStyleSolid.h"
#include "src/render/DrawingSessions.h"
#include "tests/src_pdf/Publication.h"
#include "tests/support/Pictures.h"
#include "tests/support/PrintJob.h"

namespace {

using namespace test;
using Kernel::MakePtr;
using testing::AllOf, testing::HasSubstr, testing::Not;

// MakeRows makes one of these for each column of a row, lets the change of that row edit it, and
// only then turns it into a brush, perhaps a pen, and the transform of an item. A change may thus
// either alter the fill in place or put another in its stead.
struct Paint {
    // The transparency starts as null, and brush and pen are then given a null pointer for it;
    // only the second change sets one.
    Kernel::CPtr<CFill> fill, transparency{};
    T2DLtGeneral        transform{};
};

// Spreads the colours evenly from 0 to GradientEnd, so three of them lie at 0, half of GradientEnd
// and GradientEnd. It needs at least two colours, as the divisor is their number less one.
Kernel::CPtr<CFill> Ramp(std::initializer_list<COLORREF> colours) {
    const auto ramp = MakePtr<CFillLinear>();
    ramp->Clear();
    // The loop must go by reference: the index of a colour is its address less that of the first,
    // which a copy would not give.
    for (const COLORREF& colour : colours)
        ramp->Add(CRGBColour(colour), int((&colour - colours.begin()) * GradientEnd / (colours.size() - 1)));
    // The controls are in thousandths of the units of the boxes, so the ramp runs corner to corner
    // from -13 to 13, inside the box of MakeRows that reaches from -17 to 17. Beyond the controls
    // the shape shows what lies past the ends of the ramp.
    ramp->SetControls(T2DDblPoint(-13'000, -13'000), T2DDblPoint(13'000, 13'000));
    return ramp;
}

// Rows of an outlined oval, a gradient that PDF has, one that it has not, and a picture; each over a bar
MixedPage MakeRows() {
    const CRGBColour                  green(RGB(0, 130, 40));
    // Each entry makes one row, from the top down. An entry added here lengthens the page by 50,
    // as the loop takes its rows from the size of this array.
    const std::function<void(Paint&)> changes[] = {
        [](Paint& paint) { paint.transform = T2DLtScale(1.2, 0.5); },
        [](Paint& paint) { paint.transparency = MakePtr<CTransparencyFlat>(BYTE(128)); },
        [](Paint& paint) { paint.fill->SetShade(50); }, // of one colour, its tint
        [&](Paint& paint) { paint.fill->SetReColour(&green); },
        [](Paint& paint) { paint.fill->SetBlendMode(Fill::Multiply); },
        [](Paint& paint) {
        // The fill is replaced in all four columns, so the picture, which otherwise starts with an
        // empty fill, gets a ramp from black to white as well.
        paint.fill = Ramp({0, 0xFFFFFF});
        }};
    // The box is centred on the origin, so a scale keeps the middle of the shape in place and the
    // translation alone decides where it lies.
    const CRect           box(-17, -17, 17, 17);
    const CLineStyleSolid line(5000);
    MixedPage             page;
    for (int row = 0; row < int(std::size(changes)); ++row) {
        // The bar runs behind the middle of the row, at 20 to 30 in the first one where the shapes
        // are centred on 25, so that what transparency and blending let through can be seen.
        page.AddBox({10, row * 50 + 20, 240, row * 50 + 30}, RGB(250, 220, 0));
        // The fills are made anew for every row because the changes alter them through their
        // pointers; shared ones would carry a shade or a recolouring into the rows below.
        Paint paints[] = {{MakePtr<CFillSolid>(RGB(200, 60, 30))},
                          {Ramp({RGB(255, 0, 0), RGB(0, 0, 255)})},
                          {Ramp({RGB(255, 0, 0), RGB(0, 200, 0), RGB(0, 0, 255)})},
                          {MakePtr<CFillNone>()}};
        for (int column = 0; Paint & paint : paints) {
            changes[row](paint);
            MixedPage::Item& item =
                column < 3 ? page.AddOval(box, 0) : page.AddPicture(box, MixedPage::MakePicture(24));
            // This has to follow the change, which may have put another fill or transparency into
            // the paint.
            item.brush = MakePtr<CGDIBrush>(paint.fill.get(), paint.transparency.get());
            // Only the first column is outlined, and not in the row that scales, where the
            // transform is no longer the identity. Stretched lines have a test of their own below.
            if (column == 0 && paint.transform.IsIdentity())
                item.pen = MakePtr<CGDIPen>(paint.fill.get(), paint.transparency.get(), &line);
            // The scale comes first and the translation last, so the distance is not scaled. The
            // column is counted up before use: the first shape of the third row is centred on
            // 50'000, 125'000.
            item.transform = paint.transform + T2DLtTranslate(++column * 50'000, row * 50'000 + 25'000);
        }
    }
    return page;
}

struct Paints : Publication {
    MixedPage page = MakeRows();

    // Reads the file back through Ghostscript and holds it against a bitmap drawn without PDF. The
    // limit is for what WrongPixels returns; tests of fine shapes pass a smaller one. A failure
    // does not end the test, so the remaining ways are still compared, and the name tells which
    // one failed.
    static void ExpectAs(const CBitmap& direct, const std::string& file, const std::string& name,
                         double wrong = 0.05) {
        const auto seen = Ghostscript(file);
        Show(*seen, "paints-" + name);
        EXPECT_LE(WrongPixels(*seen, direct), wrong) << name;
    }
};

TEST_F(Paints, LookInAPdfAsOnABitmap) {
    Publish(page);
    ExpectAs(*page.DrawInContext(), path, "context");
    // Both ways of publishing are read back from the same path, so the first result has to be
    // compared before this call. The tree is measured against a drawing in a target, not in a
    // context.
    PublishTree([&](IRenderTarget& target) { page.Draw(target); });
    ExpectAs(*page.DrawInTarget(), path, "tree");
}

TEST_F(Paints, LookOnPaperAsOnABitmap) {
    PrintJob job;
    // The resolution is set before anything is printed; 288 is four dots to each 72nd of an inch.
    job.context.SetRasterDpi(288);
    job.Print(page);
    // The job has to be ended before its file is read, and a failed one stops the test here
    // instead of comparing a file that may not be whole.
    ASSERT_GT(job.context.EndDoc(), 0);
    ExpectAs(*page.DrawInContext(), job.Path(), "printed");
}

// Where a line is wider than its bends, readers leave holes; on whole pixels of a printer its edges had
// steps.
TEST_F(Paints, WideLinesRoundSmallBendsAreWhole) {
    // One function draws for the bitmap, the PDF and the printer, so the three can differ only by
    // the way they are produced.
    Drawing    lines([](CRenderContext& context) {
        const auto dots = MakePtr<CLineStyleDashed>(8000, 0, 200);
        const auto draw = [&](double width, auto shape) {
            const CPenSession pen(&context, RGB(0, 0, 120), width);
            shape();
        };
        // The radius is 4'000 and half the line is 8'000, so the inner edge passes the centre and
        // the whole should be a full disc with a radius of 12'000.
        draw(16'000, [&] { context.Ellipse(CRect(30'000, 30'000, 38'000, 38'000)); });
        draw(12'000, [&] { context.Ellipse(CRect(70'000, 20'000, 80'000, 90'000)); });
        // At its tip this curve bends with a radius of 5'000, a third of half the line's width of
        // 15'000.
        draw(30'000, [&] {
            T2DCurve hairpin;
            hairpin.StartCurve({120'000, 120'000});
            hairpin.AddCubic({120'000, 0}, {160'000, 0}, {160'000, 120'000});
            context.PolyLine(hairpin);
        });
        // The last point equals the first, yet the curve stays open, so two ends meet at 200'000,
        // 80'000 and not a join.
        draw(8'000, [&] {
            T2DCurve corner; // that is not closed
            corner.StartCurve({200'000, 80'000});
            for (const CPoint point : {CPoint(230'000, 20'000), {260'000, 80'000}, {200'000, 80'000}})
                corner.AddLine(point);
            context.Curve(corner);
        });
        for (const auto cap : {CLineStyle::Extended, CLineStyle::Flat}) {
            // Both passes use the same style, so the cap is set before the pen of that pass is
            // made.
            dots->SetLineCap(cap);
            const CGDIPen     pen(CFillSolid::GetStockBlack(), dots.get());
            const CPenSession session(&context, pen);
            // The value of the cap also places the line, which keeps the two from covering each
            // other.
            context.LineTo(20'000, 150'000 + 20'000 * cap, 300'000, 150'000 + 20'000 * cap);
        }
    });
    const auto direct = lines.DrawInContext();
    Publish(lines);
    ExpectAs(*direct, path, "wide", 0.02);
    PrintJob job;
    job.Print(lines);
    ASSERT_GT(job.context.EndDoc(), 0);
    ExpectAs(*direct, job.Path(), "wide-printed", 0.02);
}

// Readers cut it off there.
TEST_F(Paints, ALineIsRoundWhereItsCurveTurnsBackInAPointOrNearly) {
    // Draws twelve curves, a row for each width and a column for each offset, and leaves the
    // drawing itself to the caller, so that a context and a target get the same curves and pens.
    const auto draw = [](auto drawCurve) {
        for (int row = 0; const double width : {24'000, 8'000, 4'000}) {
            for (int column = 0; const int beside : {0, 30, -100, 600}) {
                const int       x = 90'000 * column++, y = 90'000 * row;
                CLineStyleSolid line(width);
                // The column has already been counted up above, so the first and third curves have
                // bevelled joins and the second and fourth direct ones.
                line.SetJoinStyle(column % 2 ? CLineStyle::Join_Beveled : CLineStyle::Join_Direct);
                T2DCurve curve;
                curve.StartCurve({x + 20'000, y + 20'000});
                // Halfway along, the curve moves sideways by -1.5 times the offset and not at all
                // up or down. With 0 it stops there and turns back in a point at 50'000, 65'000 of
                // its cell; 30 and 600 make a small and a larger loop, and -100 a very narrow
                // bend.
                curve.AddCubic({x + 80'000 + beside, y + 80'000}, {x + 20'000 - beside, y + 80'000},
                               {x + 80'000, y + 20'000});
                drawCurve(curve, CGDIPen(CFillSolid::GetStockBlack(), &line));
            }
            ++row;
        }
    };
    Drawing    lines([&](CRenderContext& context) {
        draw([&](const T2DCurve& curve, const CGDIPen& pen) {
            const CPenSession session(&context, pen);
            context.Curve(curve);
        });
    });
    const auto direct = lines.DrawInContext();
    Publish(lines);
    ExpectAs(*direct, path, "tips", 0.01);
    PublishTree([&](IRenderTarget& target) {
        // The curve goes straight to the target with a pen and no brush, and is still compared
        // with the bitmap that was drawn through a context.
        draw([&](const T2DCurve& curve, const CGDIPen& pen) { target.DrawCurve(curve, nullptr, &pen); });
    });
    ExpectAs(*direct, path, "tips-recorded", 0.01);
    PrintJob job;
    job.Print(lines);
    ASSERT_GT(job.context.EndDoc(), 0);
    ExpectAs(*direct, job.Path(), "tips-printed", 0.01);
}

TEST_F(Paints, GradientsRepeatStepAndBrightenAndLinesStretch) {
    MixedPage         shapes;
    CColourAttributes bright;
    bright.SetBrightness(60);
    const auto repeated = MakePtr<CFillLinear>(), step = MakePtr<CFillLinear>(),
               pale = MakePtr<CFillLinear>();
    // All three start at 100'000, 0. The first ends after a short slanting way, so it has to
    // repeat to fill its bar; the second ends where it starts, which leaves no length to blend
    // over; the third ends at 300'000, within its bar.
    for (const auto& [fill, end] :
         {std::pair{repeated, CPoint(150, 20)}, {step, {100, 0}}, {pale, {300, 0}}}) {
        fill->Clear();
        fill->Add(CRGBColour(RGB(255, 0, 0)), 0);
        fill->Add(CRGBColour(RGB(0, 0, 255)), GradientEnd);
        fill->SetControls(T2DDblPoint(100'000, 0), T2DDblPoint(end.x * 1000, end.y * 1000));
        // The comparisons count as 0 or 1 and set the bars below each other, at 10, 50 and 90.
        shapes
            .AddBox({10, 10 + 40 * (fill == step) + 80 * (fill == pale), 390,
                     40 + 40 * (fill == step) + 80 * (fill == pale)},
                    0)
            .brush = MakePtr<CGDIBrush>(fill.get(), nullptr);
    }
    repeated->SetRepeat(true);
    pale->SetColourAttributes(&bright);
    const CFillSolid       blue(RGB(0, 0, 120));
    const CLineStyleSolid  plain(6000);
    const CLineStyleDashed dashed(6000, 200, 100);
    // The casts give both entries one type, without which the list could not be deduced.
    for (const CLineStyle* const style :
         {static_cast<const CLineStyle*>(&plain), static_cast<const CLineStyle*>(&dashed)}) {
        MixedPage::Item& oval = shapes.AddOval({-15, -50, 15, 50}, RGB(250, 220, 100));
        oval.pen              = MakePtr<CGDIPen>(&blue, style);
        // Scaling first makes the oval of 30 by 100 one of 120 by 100, and turning it afterwards
        // keeps the stretch along its own axis. Both lie below the bars, from about 160 down.
        oval.transform        = T2DLtScale(4, 1) + T2DLtRotate(style == &plain ? 0 : 2000) +
                         T2DLtTranslate(style == &plain ? 100'000 : 290'000, 210'000);
    }
    Publish(shapes);
    ExpectAs(*shapes.DrawInContext(), path, "gradients-context");
    PublishTree([&](IRenderTarget& target) { shapes.Draw(target); });
    ExpectAs(*shapes.DrawInTarget(), path, "gradients-tree");
}

// One that is red throughout looks as plain red does.
TEST_F(Paints, ARoundGradientHasTheEdgeOfItsShape) {
    const CRGBColour red(RGB(220, 0, 0));
    CFillRadial      round;
    round.Clear();
    round.Add(red, 0);
    round.Add(red, GradientEnd);
    round.SetDefaultControls(Points(110, 10, 190, 70));
    const CGDIBrush plain(&red), shaded(&round, nullptr);
    const CRect     left = Points(10, 10, 90, 70), right = Points(110, 10, 190, 70);

    // At 72 dots to the inch a pixel is a point, and the right box is the left one moved by 100,
    // so each pixel is compared with the one 100 further right.
    const auto expectAlike = [&](const char* way) {
        const std::string png = folder.Path("seen.png");
        Ask("pdftoppm -r 72 -png %s > " + png);
        const auto seen  = LoadPng(png);
        int        worst = 0;
        for (int y = 0; y < 80; ++y)
            for (int x = 0; x < 100; ++x)
                worst = std::max(worst,
                                 std::abs(BYTE(ColourAt(*seen, x, y)) - BYTE(ColourAt(*seen, x + 100, y))));
        EXPECT_LE(worst, 40) << way; // 255 where the edge is hard
    };
    Publish([&](CRenderContext& page) {
        const CBrushSession first(&page, plain);
        page.Ellipse(left);
        const CBrushSession second(&page, shaded);
        page.Ellipse(right);
    });
    expectAlike("context");
    PublishTree([&](IRenderTarget& page) {
        page.DrawEllipse(left, &plain, nullptr, 0, 36000);
        page.DrawEllipse(right, &shaded, nullptr, 0, 36000);
    });
    expectAlike("tree");
}

TEST_F(Paints, GradientsOfTwoStopsStartWhereTheFirstOneLies) {
    const CRect                       box     = Points(10, 10, 90, 90);
    const Kernel::CPtr<CFillGradient> kinds[] = {MakePtr<CFillLinear>(), MakePtr<CFillRadial>(),
                                                 MakePtr<CFillEllipse>()};
    MixedPage                         shapes;
    for (int i = 0; i < 3; ++i) {
        kinds[i]->Clear();
        // The first stop lies a quarter of the way in, so each kind of gradient has a stretch
        // before it for which no stop gives a colour.
        kinds[i]->Add(CRGBColour(RGB(255, 220, 0)), GradientEnd / 4);
        kinds[i]->Add(CRGBColour(RGB(0, 0, 160)), GradientEnd);
        kinds[i]->SetDefaultControls(box);
        MixedPage::Item& oval = shapes.AddOval({10, 10, 90, 70}, 0);
        oval.brush            = MakePtr<CGDIBrush>(kinds[i].get(), nullptr);
        // Shapes and controls are the same for all three, and only the transform sets them apart,
        // so it has to move the gradient along with its oval.
        oval.transform        = T2DLtTranslate(i * 100'000, 0);
    }
    Publish(shapes);
    ExpectAs(*shapes.DrawInContext(), path, "first-stops");
}

TEST_F(Paints, OfSeveralColoursAtTheEndOfAGradientTheLastOneShows) {
    CFillLinear ramp;
    ramp.Clear();
    // Two colours share the last place, and the order in which they are added decides which of
    // them counts as the last.
    for (const auto& [colour, place] :
         {std::pair{RGB(255, 0, 0), 0}, {RGB(0, 0, 255), GradientEnd}, {RGB(255, 255, 0), GradientEnd}})
        ramp.Add(CRGBColour(colour), place);
    ramp.SetControls(T2DDblPoint(10'000, 0), T2DDblPoint(100'000, 0));
    const CGDIBrush brush(&ramp, nullptr);
    for (const auto version : {PDFSettings::Pdf17, PDFSettings::Pdf13}) { // a shading, and bands
        // The settings are read in publishing, so they are changed before it.
        settings.pdfVersion = version;
        Publish([&](CRenderContext& context) {
            const CBrushSession filled(&context, brush);
            context.Rectangle(Points(10, 10, 190, 60));
        });
        EXPECT_EQ(ColourAt(*Look(), 150, 30), RGB(255, 255, 0)) << version;
        // At 90 the ramp from 10 to 100 is eight ninths through. Running from red straight to
        // yellow it has no blue there, so any blue would come from the stop that is hidden.
        EXPECT_LT(BlueOf(ColourAt(*Look(), 90, 30)), 5) << version;

        // Those of targets run to the first of them.
        PublishTree(
            [&](IRenderTarget& target) { target.DrawRectangle(Points(10, 10, 190, 60), &brush, nullptr); });
        EXPECT_EQ(ColourAt(*Look(), 150, 30), RGB(255, 255, 0)) << version;
        // Running from red to blue, the same place has about 227 of blue, and yellow begins only
        // past the end.
        EXPECT_GT(BlueOf(ColourAt(*Look(), 90, 30)), 200) << version;
    }
}

TEST_F(Paints, InksStayInksWhereThePageTakesBoth) {
    // The first two values are cyan and magenta, whatever the name of the function suggests; the
    // plates checked at the end of this test bear that out.
    const CCMYKColour full(MakeKymc(0, 0, 0, 255)), half(MakeKymc(0, 0, 0, 128));
    CFillRadial       round;
    round.Clear();
    round.Add(full, 0);
    round.Add(half, GradientEnd);
    round.SetDefaultControls(Points(10, 10, 100, 100));
    CTransparencyLinear fading;
    fading.SetDefaultControls(Points(110, 10, 200, 100));

    settings.colourSpace = PDFSettings::ColourSpace::Native;
    Publish([&](CRenderContext& context) {
        const CGDIBrush     shaded(&round, nullptr), faded(MakePtr<CFillSolid>(full).get(), &fading);
        const CBrushSession first(&context, shaded);
        context.Rectangle(Points(10, 10, 100, 100));
        const CBrushSession second(&context, faded);
        context.Rectangle(Points(110, 10, 200, 100));
    });
    // No RGB may appear anywhere in the source, so the fading transparency must not bring it in
    // either.
    EXPECT_THAT(Source(), AllOf(HasSubstr("/DeviceCMYK"), Not(HasSubstr("/DeviceRGB"))));

    const CLtBitmap   lines(16, 16, 1, Kernel::ColourOrder::Bgr); // black
    const CCMYKColour blue(MakeKymc(255, 128, 0, 0));
    const CGDIBrush   ink(&blue);
    PublishTree([&](IRenderTarget& target) {
        target.DrawBitmap(&lines, Points(10, 10, 100, 100), &ink, nullptr,
                          RenderTargetBitmapQuality::Bilinear);
    });
    // The plates are asked for only after separating. Exact amounts are expected, as a detour
    // through RGB would be likely to change them.
    Separate();
    EXPECT_EQ(InkAt(*GetPlate("Cyan"), 50, 50), 255);
    EXPECT_EQ(InkAt(*GetPlate("Magenta"), 50, 50), 128);
}

TEST_F(Paints, GradientsOfSpotColoursAreInProcessInksUnlessTheirPlatesAreKept) {
    // Both stops have the same name and inks and differ only in the last value, so a single plate
    // can carry the whole gradient.
    CCMYKColour spot(MakeKymc(220, 0, 110, 0), u"Lagoon", 0), tint(MakeKymc(220, 0, 110, 0), u"Lagoon", 80);
    spot.SetIsSpotColour(true);
    tint.SetIsSpotColour(true);
    const CRect                       box     = Points(10, 10, 100, 100);
    const Kernel::CPtr<CFillGradient> kinds[] = {MakePtr<CFillLinear>(), MakePtr<CFillRadial>()};
    for (const auto& gradient : kinds) {
        gradient->Clear();
        gradient->Add(spot, 0);
        gradient->Add(tint, GradientEnd);
        gradient->SetDefaultControls(box);
    }
    settings.colourSpace = PDFSettings::ColourSpace::Cmyk;
    for (const bool kept : {false, true}) {
        settings.retainSpotColour = kept;
        Publish([&](CRenderContext& context) {
            for (const auto& gradient : kinds) {
                const CGDIBrush     shaded(gradient.get(), nullptr);
                const CBrushSession session(&context, shaded);
                context.Rectangle(box);
            }
        });
        // One shading for each kind is expected whether or not the plates are kept, so neither
        // gradient may be broken up into bands or left out.
        EXPECT_EQ(CountOf(Source(), "/ShadingType"), 2);
        EXPECT_EQ(CountOf(Source(), "/Separation") > 0, kept);
    }
}

} // namespace
