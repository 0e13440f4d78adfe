/*
 * Writes small pages to PDF files and judges them from outside: readers turn them back into
 * pixels, Ghostscript splits them into ink plates, and the text of the file is searched for
 * operators and names. A page takes one of two roads, straight through a drawing context (Publish)
 * or recorded as a tree and played back (PublishTree), and many tests demand the same of both.
 * Settings are changed first, then the page is written, then the file and the warnings are looked
 * at, since each writing replaces them. Lengths are thousandths of a point, so at 72 dpi a pixel
 * is a point.
 */
#include "platform/base/Host.h"
#include "platform/codecs/Libraries.h"
#include "platform/common/Memory.h"
#include "platform/pixels/PixelServices.h"
#include "src/bitmaps/CMYKBitmap.h"
#include "src/bitmaps/MemoryBitmap.h"
#include "src/bitmaps/MonoBitmap.h"
#include "src/colour/CMYKColour.h"
#include "src/colour/ColourManager.h"
#include "src/colour/RGBColour.h"
#include "src/colour/RegistrationColour.h"
#include "src/fills/FillSolid.h"
#include "src/fills/Transparency.h"
#include "src/fills/gradients/FillConical.h"
#include "src/fills/gradients/FillCorners.h"
#include "src/fills/gradients/FillEllipse.h"
#include "src/fills/gradients/FillLinear.h"
#include "src/fills/gradients/FillSquare.h"
#include "src/fills/meshes/WarpMesh.h"
#include "src/fills/pictures/FillBitmap.h"
#include "src/lines/LineStyleCAD.h"
#include "src/lines/LineStyleDashed.h"
#include "src/lines/LineStyleSolid.h"
#include "src/metafile/TovixMetaFileRC.h"
#include "src/print/DrawModeSep.h"
#include "src/render/DrawingSessions.h"
#include "src/rendertarget/BitmapRenderTarget.h"
#include "src/resources/BitmapResource.h"
#include "src/strokes/LineStyleStroke.h"
#include "src/strokes/StrokeBrush.h"
#include "src/winmetafile/SummaryInformation.h"
#include "tests/colour/Samples.h"
#include "tests/src_pdf/Publication.h"
#include "tests/support/Filters.h"
#include "tests/support/Pictures.h"
#include "tests/support/Pixels.h"

#include <fstream>

namespace {

using namespace test;
using Kernel::MakePtr;
using testing::AllOf;
using testing::HasSubstr;
using testing::Not;
using Transparency = PDFSettings::Transparency;
using ColourSpace  = PDFSettings::ColourSpace;

struct Pages : Publication {
    // Both roads
    void ExpectAsDrawnDirectly(MixedPage& page, const std::string& name, int levels = 24) {
        // The reference is drawn once, without any PDF, and both files are held against it.
        // Comparing them only with each other would miss a mistake that the two roads share.
        const auto direct = page.DrawInContext();
        for (const std::string road : {"tree-", "context-"}) {
            // The tree goes first and the context second, so the context's file is the one that
            // callers find when they use Look or Source afterwards.
            road == "tree-" ? PublishTree([&](IRenderTarget& target) { page.Draw(target); }) : Publish(page);
            const auto seen = Look();
            Show(*seen, "pdf-" + road + name);
            EXPECT_LE(WrongPixels(*seen, *direct, levels), 0.05) << road << name;
        }
    }
};

TEST_F(Pages, LookAsInABitmapUnderEverySetting) {
    MixedPage page = MixedPage::Make();
    // One version for each way of treating transparency: kept as alpha, cut out by a mask, cut
    // into strips, or flattened into the picture. The page is the same each time, so a difference
    // comes from the settings.
    for (const auto& [version, transparency] : {std::pair{PDFSettings::Pdf17, Transparency::Alpha},
                                                {PDFSettings::Pdf13, Transparency::Mask},
                                                {PDFSettings::Pdf14, Transparency::Strip},
                                                {PDFSettings::PdfX3, Transparency::None}}) {
        settings.pdfVersion   = version;
        settings.transparency = transparency;
        ExpectAsDrawnDirectly(page, FormatA("mixed-%d", transparency));
    }
}

TEST_F(Pages, HolesCapsStopsAndBlendsStayVectors) {
    MixedPage  page;
    // Adds a line from 30 to 170 points at the height y. As a polygon of two points it has no
    // area, so what shows is the pen with its caps.
    const auto line = [&](int y, const CLineStyle& style) {
        const CFillSolid black;
        page.items.push_back(
            {.polygons = T2DArrayPoint(std::array{CPoint(30'000, y), CPoint(170'000, y)}.data(), 2),
             .pen      = MakePtr<CGDIPen>(&black, &style)});
    };
    CLineStyleSolid capped(16'000);
    for (const auto cap : {CLineStyle::Flat, CLineStyle::Extended, CLineStyle::Projecting}) {
        capped.SetLineCap(cap);
        // The bracket adds one more step for values above 0: a cap of value 0 lies at 130 points,
        // one of value 1 at 150 and one of value 2 at 160. The lines are 16 points thick, so the
        // first keeps clear of the others.
        line(130'000 + 10'000 * (cap + (cap > 0)), capped);
    }
    line(195'000, CLineStyleDashed(8000, 200, 100));

    // A rectangle that runs against the triangle around it is a hole, and one that runs with it is none.
    const CPoint  corners[] = {{100, 10}, {190, 110}, {10, 110}, {100, 10}, {90, 70},   {60, 70},   {60, 100},
                               {90, 100}, {90, 70},   {110, 70}, {140, 70}, {140, 100}, {110, 100}, {110, 70}};
    // The fourteen points are three closed outlines of 4, 5 and 5 points. By the winding rule the
    // left square counts 1 - 1 = 0 and is a hole, the right one 1 + 1 = 2 and is filled. That is
    // why pixel (75, 85) must be white and (125, 85) green.
    T2DArrayPoint points(corners, 14);
    points.Transform(T2DLtScale(1000));
    page.items.push_back({.polygons = T2DPolyPolygon(points, {4, 5, 5}),
                          .brush    = CGDIBrush::CreateSolidBrush(RGB(0, 120, 0)),
                          .winding  = true});

    CFillLinear ramp;
    ramp.Clear();
    ramp.Add(CRGBColour(RGB(255, 0, 0)), 0);
    ramp.Add(CRGBColour(RGB(0, 0, 255)), GradientEnd);
    ramp.SetDefaultControls(Points(200, 10, 390, 60));
    page.AddBox({200, 10, 390, 60}, 0).brush = MakePtr<CGDIBrush>(&ramp, nullptr);
    page.AddBox({200, 100, 390, 150}, RGB(200, 120, 40));
    for (int mode = Fill::Normal; mode <= Fill::Exclusion; ++mode) {
        // Opaque paint in Normal mode would hide what lies below and prove nothing, so it gets an
        // opacity of 128. The other modes are opaque and show their effect on the orange box
        // beneath them. Each small box starts 15 points after the one before and is 12 wide, which
        // leaves a gap of 3.
        CFillSolid fill(RGB(60, 160, 220), {}, mode == Fill::Normal ? 128 : 255);
        fill.SetBlendMode(Fill::BlendMode(mode));
        page.AddBox({205 + 15 * mode, 110, 217 + 15 * mode, 140}, 0).brush =
            MakePtr<CGDIBrush>(&fill, nullptr);
    }
    ExpectAsDrawnDirectly(page, "vectors", 4);
    const auto seen = Look();
    EXPECT_EQ(ColourAt(*seen, 75, 85), 0xFFFFFFu);
    EXPECT_EQ(ColourAt(*seen, 125, 85), RGB(0, 120, 0));
    // Without an image in the file nothing was rasterised. The operators "re" and "sh" show that
    // rectangles and the gradient went out as such, which the comparison of pixels alone could not
    // tell.
    EXPECT_THAT(Source(), AllOf(Not(HasSubstr("/Subtype /Image")), HasSubstr(" re"), HasSubstr(" sh")));

    // Moving the last stop must not shorten the ramp. At x = 355 the pixel is 155 of 190 points
    // along the axis, and 255 x 155 / 190 is 208 of blue. A ramp that had ended before that point
    // would show 255.
    ramp.GetColourIntPairs().back().SetValue(8000);
    page.AddBox({200, 10, 390, 60}, 0).brush = MakePtr<CGDIBrush>(&ramp, nullptr);
    Publish(page);
    EXPECT_NEAR(BlueOf(ColourAt(*Look(), 355, 30)), 208, 4); // it ends with its axis
}

// On bent lines as on straight ones: each would make the file larger.
TEST_F(Pages, DashesAreLeftToTheReader) {
    const CFillSolid black;
    CLineStyleDashed many(1000);
    // An entry of 200 is twice the width of the line: 2 x 1000 units are the 2 points that stand
    // in the dash array of the file. Ten entries are asked for and eight are written, with one
    // warning.
    many.SetSegmentSpacing(CWordArray(10, 200));
    const auto       pen       = MakePtr<CGDIPen>(&black, &many);
    constexpr CPoint corners[] = {{20'000, 20'000}, {180'000, 20'000}, {100'000, 180'000}};
    MixedPage        page;
    page.items.push_back({.polygons = T2DArrayPoint(corners, 2), .pen = pen});
    page.items.push_back({.polygons = T2DArrayPoint(corners, 3), .pen = pen});
    page.AddOval({220, 20, 380, 130}, RGB(250, 220, 100)).pen = pen;
    auto& letter                                              = page.AddBox({220, 140, 300, 190}, 0);
    letter.text                                               = u"S";
    letter.pen                                                = pen;
    // The count of moves tells whether the dashes were cut into separate pieces. The straight line
    // alone is 160 points long and repeats every 4, so cutting it would need 40 moves, where a
    // dash array needs one for the whole line.
    for (const bool recorded : {false, true}) {
        recorded ? PublishTree([&](IRenderTarget& target) { page.Draw(target); }) : Publish(page);
        EXPECT_THAT(Source(), HasSubstr("[2 2 2 2 2 2 2 2]0 d"));
        EXPECT_LE(CountOf(Source(), " m "), 6) << recorded; // the oval is filled by itself
        EXPECT_EQ(warnings.size(), 1u);
    }
}

TEST_F(Pages, TheDeviceSaysWhatItCannotPaint) {
    using namespace DevicePenBrushAction;
    const CFillSolid black;
    CFillSolid       multiplied, erasing;
    multiplied.SetBlendMode(Fill::Multiply);
    erasing.SetBlendMode(Fill::Erase);
    CFillLinear straight, threefold, repeated;
    // A stop between the two ends makes this ramp one of three colours. Its row below expects
    // plain Native, so more stops alone are no reason to leave the gradient to bands.
    threefold.Add(CRGBColour(0), 5000);
    repeated.SetRepeat(true);
    const CLineStyleSolid plain(1000);
    CLineStyleSolid       inner(1000), arrow(1000);
    inner.SetAlignInner();
    arrow.SetFinishLineEnd(LineEnd::TriangularArrowFilled);

    // Each row is a version, a brush, an outline with its style, and the action that the device
    // must answer. The same multiplied fill appears with different versions, and the same black
    // fill with different outlines, so neighbouring rows show which of the inputs changes the
    // answer.
    const struct {
        int               version;
        const CFill *     inside, *outline;
        const CLineStyle* style;
        Type              action;
    } cases[] = {{2, &black, &black, &plain, Native},
                 {2, &multiplied, &black, &plain, Native | Apart},
                 {0, &multiplied, &black, nullptr, Native | Raster},
                 {5, &multiplied, &black, nullptr, Native | Raster},
                 {2, &erasing, &black, nullptr, Native | Raster},
                 {1, &straight, &black, &plain, Native | Apart},
                 {0, &straight, &black, nullptr, Native | Bands},
                 {2, &threefold, &black, nullptr, Native},
                 {2, &repeated, &black, nullptr, Native | Bands},
                 {2, &black, &straight, &plain, Native | Raster},
                 {2, &black, &black, &inner, Native | LineAsPolygons},
                 {2, &black, &black, &arrow, Native | EndsAsPolygons}};
    // The device is made anew for each row, after the version is set, so it has seen no other
    // version. The index of the row goes into the message, since the rows have no names.
    for (const auto& item : cases) {
        settings.pdfVersion = item.version;
        const CGDIBrush brush(item.inside, nullptr);
        const CGDIPen   pen(item.outline, item.style);
        EXPECT_EQ(CPDFDevice(&settings).GetPenBrushAction(&brush, &pen, false, false), item.action)
            << &item - cases;
    }
}

// Makes a bitmap of 16 x 16 pixels that all hold the lowest bytes of the word. With 32 bits,
// 0x0A3C78C8 is laid down as C8 78 3C 0A, which is cyan 200, magenta 120, yellow 60 and black 10.
// The offset i % 16 * depth / 8 needs a depth of whole bytes.
Kernel::CPtr<CBitmap> Filled(Kernel::CPtr<CBitmap> bitmap, int depth, Kernel::ColourOrder::Type order,
                             uint64_t word) {
    bitmap->CreateNoFill(16, 16, depth, order, Kernel::BitmapOrigin::Top);
    for (int i = 0; i < 256; ++i)
        memcpy(bitmap->GetView().Row(i / 16) + i % 16 * depth / 8, &word, depth / 8);
    return bitmap;
}

// Ten fields of 30 points lie on a strip of the spot colour, and each does something else to the
// plates: it knocks the gold out, prints over it, carries a picture or a tint, or stands on a
// layer. The table near the end holds the ink of each field, column by column.
TEST_F(Pages, PlatesShowInksOverprintRegistrationAndLayersExactly) {
    settings.colourSpace      = ColourSpace::Cmyk;
    settings.retainSpotColour = settings.overprintBlackText = true;
    for (PDFImageSettings& image : settings.images)
        image = {PDFImageSettings::Jpeg, 1};
    CCMYKColour gold(MakeKymc(0, 40, 200, 10), u"Gold Ω"), tint = gold;
    gold.SetIsSpotColour(true);
    tint.SetIsSpotColour(true);
    tint.SetTint(40);
    const CCMYKColour         black(MakeKymc(0, 0, 0, 255)), nearlyBlack(MakeKymc(0, 0, 0, 254));
    const CRegistrationColour everywhere;

    Publish([&](CRenderContext& context) {
        int        column = 0;
        // The counter is raised before the rectangle is worked out, so the first call gives 0 to
        // 30 points and the second 30 to 60. Every field has to call this once, or the later ones
        // no longer match the columns of the tables.
        const auto next   = [&] { return ++column, Points(column * 30 - 30, 0, column * 30, 30); };
        const auto fill   = [&](const CColour& colour, const CRect& rect) {
            const CBrushSession brush(&context, CGDIBrush(&colour));
            context.Rectangle(rect);
        };
        fill(gold, Points(0, 0, 400, 30));
        fill(black, next());
        {
            const CBrushSession brush(&context, CGDIBrush(&black));
            const CFontSession  font(&context, CGDIFont(u"DejaVu Sans", -30'000));
            context.TextOutW(CPoint(next().left, 23'000), u"█");
        }
        // The settings are changed while the page is being drawn, so the order matters. The black
        // field before this line knocks the gold out (0 on its plate), the one after it prints
        // over it (255). Black of 254 is not full black and knocks out all the same.
        settings.overprintBlack = true;
        fill(nearlyBlack, next());
        fill(black, next());
        context.DrawBitmap(Filled(MakePtr<CCMYKBitmap>(), 32, Kernel::ColourOrder::Cmyk, 0x0A3C78C8).get(),
                           next());
        // Recolouring puts a grey picture on the plate of the gold: grey 64 leaves 255 - 64 = 191
        // of ink. The recolouring is popped at once, or the tint and the registration colour after
        // it would be recoloured too.
        context.PushReColour(&gold);
        context.DrawBitmap(Filled(MakePtr<CMonoBitmap>(), 8, Kernel::ColourOrder::Grey, 64).get(), next());
        context.PopReColour();
        fill(tint, next());
        fill(everywhere, next());
        // The hidden layer comes first. Its field must show the gold strip and no black or cyan,
        // while the visible one has full ink on each plate.
        for (const bool visible : {false, true}) {
            context.BeginLayer(u"Marks", visible, true);
            fill(everywhere, next());
            context.EndLayer();
        }
    });
    EXPECT_THAT(Ask("pdfimages -list %s"), HasSubstr("cmyk 4 8 jpeg"));
    // The tiffsep device writes one grey file for each ink beside plate.tif, with the name of the
    // ink in the file's name. At 72 dpi a point is a pixel, so the fields can be found again by
    // their coordinates.
    Ask("gs -q -dSAFER -sDEVICE=tiffsep -r72 -o " + folder.Path("plate.tif") + " %s");

    // Column 6 is the tint of 40, which takes 40 percent of the ink away: 255 x 0.6 = 153. Column
    // 4 is the CMYK picture, which has nothing on the gold plate and its own 10 of black and 200
    // of cyan.
    const std::pair<const char*, std::vector<int>> plates[] = {
        {"Gold*", {0, 255, 0, 255, 0, 191, 153, 255, 255, 255}},
        {"Black?", {255, 255, 254, 255, 10, 0, 0, 255, 0, 255}},
        {"Cyan?", {0, 0, 0, 0, 200, 0, 0, 255, 0, 255}}};
    for (const auto& [name, wanted] : plates) {
        test::Run(
            FormatA("convert %s?%s.tif png24:%s", folder.Path("plate"), name, folder.Path("plate.png")));
        const auto       plate = LoadPng(folder.Path("plate.png"));
        std::vector<int> inks;
        // Plates are dark where ink lies, so the ink is 255 less the grey. The sample is taken 10
        // points into each field, which hits the block letter as well.
        for (size_t column = 0; column < wanted.size(); ++column)
            inks.push_back(255 - BYTE(ColourAt(*plate, int(column) * 30 + 10, 15)));
        EXPECT_EQ(inks, wanted) << name;
    }
}

TEST_F(Pages, ATintedGradientStaysOnItsSpotColoursPlate) {
    const CRGBColour white(0xFFFFFF);
    CRGBColour       spot(RGB(200, 30, 40), u"House Red"), pale = spot;
    spot.SetIsSpotColour(true);
    pale.SetIsSpotColour(true);
    pale.SetTint(100);
    settings.retainSpotColour = true;
    settings.colourSpace      = ColourSpace::Cmyk;
    for (const auto version : {PDFSettings::Pdf17, PDFSettings::PdfX1a}) {
        settings.pdfVersion = version;
        const auto draw     = [&](CRenderContext& context) {
            // Both ramps start with the full spot colour. One ends in the same ink at a tint of
            // 100, the other in plain white, and both have to fade on the spot plate alone.
            // Halfway, at x = 200, that is 128 of ink, with no cyan or magenta.
            for (const CRGBColour* const end : {static_cast<const CRGBColour*>(&pale), &white}) {
                CFillLinear ramp;
                ramp.Clear();
                ramp.Add(spot, 0);
                ramp.Add(*end, GradientEnd);
                ramp.SetDefaultControls(Points(0, 0, 400, 50));
                const CBrushSession brush(&context, CGDIBrush(&ramp, nullptr));
                context.Rectangle(end == &pale ? Points(0, 0, 400, 50) : Points(0, 50, 400, 100));
            }
        };
        Publish(draw);
        EXPECT_TRUE(warnings.empty());
        Ask("gs -q -dSAFER -sDEVICE=tiffsep -r72 -o " + folder.Path("plate.tif") + " %s");
        for (const auto& [name, wanted] : {std::pair{"House*", 128}, {"Cyan?", 0}, {"Magenta?", 0}}) {
            test::Run(
                FormatA("convert %s?%s.tif png24:%s", folder.Path("plate"), name, folder.Path("plate.png")));
            for (const int y : {25, 75})
                EXPECT_NEAR(255 - BYTE(ColourAt(*LoadPng(folder.Path("plate.png")), 200, y)), wanted, 2)
                    << name;
        }
    }
}

TEST_F(Pages, AGradientBetweenInksKeepsEachOnItsPlate) {
    CCMYKColour pink(MakeKymc(0, 200, 100, 0), u"Hot pink"), deep(MakeKymc(150, 100, 0, 0), u"Deep");
    pink.SetIsSpotColour(true);
    deep.SetIsSpotColour(true);
    // The swatch stands for the pink through a palette. As it is used in two of the ramps beside
    // the pink itself, the ink has to be recognised behind it.
    const PaletteColour swatch(&pink);
    const CRGBColour    mist(RGB(200, 220, 240));
    const CColour*      ends[][2] = {{&swatch, &mist}, {&mist, &pink}, {&swatch, &deep}};
    const auto          draw      = [&](CRenderContext& context) {
        for (int i = 0; i < 3; ++i) {
            CFillLinear ramp;
            ramp.Clear();
            ramp.Add(*ends[i][0], 0);
            ramp.Add(*ends[i][1], GradientEnd);
            ramp.SetControls(T2DArrayPoint(std::vector<CPoint>{{0, 0}, {400'000, 0}}.data(), 2));
            const CBrushSession brush(&context, CGDIBrush(&ramp, nullptr));
            context.Rectangle(Points(0, i * 100, 400, i * 100 + 100));
        }
    };
    Drawing   page(draw);
    // The same page drawn into a CMYK bitmap shows how the mixtures look without any spot plates.
    // It is the reference for the composite at the end of this test.
    CBitmapRC inks(RC_ColourOrder::Cmyk);
    inks.Create(MixedPage::points, CBitmapRC::Depth32, MixedPage::paper);
    page.Render(&inks);

    settings.retainSpotColour = true;
    settings.colourSpace      = ColourSpace::Cmyk;
    for (const auto version : {PDFSettings::Pdf17, PDFSettings::PdfX1a}) {
        settings.pdfVersion = version;
        Publish(page);
        EXPECT_TRUE(warnings.empty());
        Ask("gs -q -dSAFER -sDEVICE=tiffsep -r72 -o " + folder.Path("plate.tif") + " %s");
        const auto plate = [&](const char* name) {
            test::Run(
                FormatA("convert %s?%s.tif png24:%s", folder.Path("plate"), name, folder.Path("plate.png")));
            return LoadPng(folder.Path("plate.png"));
        };
        const auto first = plate("Hot*"), second = plate("Deep*"), cyan = plate("Cyan?");
        for (const int x : {40, 200, 360}) {
            // What is left of the first ink at x: at 40 it is 255 x 360 / 400 = 229, at 200 it is
            // 127 and at 360 it is 25. The second ramp runs the other way and so wants 255 less
            // that, and the third hands over from the first ink to the second.
            const int faded = 255 * (400 - x) / 400;
            for (const auto& [seen, wanted] :
                 {std::pair{first, std::array{faded, 255 - faded, faded}}, {second, {0, 0, 255 - faded}}})
                for (int i = 0; i < 3; ++i)
                    EXPECT_NEAR(255 - BYTE(ColourAt(*seen, x, i * 100 + 50)), wanted[i], 2) << x << " " << i;
            // The third ramp runs between two spot inks, so nothing of the cyan in their mixtures
            // may reach the process plate. The first ramp ends in a light blue without an ink of
            // its own, so near that end cyan has to show.
            EXPECT_NEAR(255 - BYTE(ColourAt(*cyan, x, 250)), 0, 1);
            EXPECT_GT(255 - BYTE(ColourAt(*cyan, 360, 50)), 20);
        }

        // Without those inks it looks as it does on the screen.
        Ask("gs -q -dSAFER -sDEVICE=bitcmyk -dGrayValues=256 -r72 -o " + folder.Path("all.raw") + " %s");
        // The raw file has no header, just four bytes for each pixel: 400 x 300 x 4 = 480,000. The
        // byte of an ink is at (y x 400 + x) x 4 + ink, the same order that the bitmap of inks has
        // in its rows.
        std::ifstream     raw(folder.Path("all.raw"), std::ios::binary);
        const std::string all(std::istreambuf_iterator<char>(raw), {});
        ASSERT_EQ(all.size(), 400u * 300 * 4);
        for (const CPoint at :
             {CPoint(40, 50), CPoint(200, 50), CPoint(300, 150), CPoint(100, 250), CPoint(300, 250)})
            for (int ink = 0; ink < 4; ++ink)
                EXPECT_NEAR(BYTE(all[(at.y * 400 + at.x) * 4 + ink]),
                            inks.GetBitmap()->GetView().Row(at.y)[4 * at.x + ink], 3)
                    << version << " " << at.x << " " << at.y << " " << ink;
    }
}

// The plates that the draw modes make of the same page in inks are what is wanted.
TEST_F(Pages, FillsOfEveryKindKeepEachInkOnItsPlate) {
    // The second spot colour carries the name of a process ink on purpose. Its plate is looked up
    // as "Black*spot*", so it must not be merged with the process black.
    CCMYKColour pink(MakeKymc(0, 200, 100, 0), u"Hot pink"), deep(MakeKymc(150, 100, 0, 0), u"Black");
    pink.SetIsSpotColour(true);
    deep.SetIsSpotColour(true);
    const PaletteColour swatch(&pink);
    const CFillLinear   linear;
    const CFillRadial   radial;
    const CFillEllipse  ellipse;
    const CFillSquare   square;
    const CFillConical  conical;
    MixedPage           page;
    // The fills are cloned from default ones, which lets one loop treat all five kinds. They stand
    // in a grid of three columns, 130 points apart, and two rows, 140 apart: number 4 begins at
    // 140, 150. The sixth place is taken by the picture fill below.
    for (int i = 0; const CFillGradient* const kind : std::initializer_list<const CFillGradient*>{
                        &linear, &radial, &ellipse, &square, &conical}) {
        const CRect box(i % 3 * 130 + 10, i / 3 * 140 + 10, i % 3 * 130 + 120, i / 3 * 140 + 130);
        const auto  fill = boost::static_pointer_cast<CFillGradient>(kind->Clone());
        fill->Clear();
        fill->Add(swatch, 0);
        fill->Add(CRGBColour(RGB(200, 220, 240)), GradientEnd / 2);
        fill->Add(deep, GradientEnd);
        fill->SetDefaultControls(Points(box.left, box.top, box.right, box.bottom));
        // The counter rises here, in the last statement, because the box is worked out from it
        // first. The second fill also gets a flat transparency of half, so one of the gradients
        // has to keep its plate while it is blended or flattened.
        page.AddBox(box, 0).brush =
            MakePtr<CGDIBrush>(fill.get(), i++ == 1 ? MakePtr<CTransparencyFlat>(BYTE(128)).get() : nullptr);
    }
    const auto tinted = MakePtr<CFillBitmap>();
    const auto grey   = MakePtr<CLtBitmap>(CSize(8, 8), 24);
    grey->Clear(0x606060);
    tinted->SetBitmapForFill(grey);
    tinted->SetControlsForNonTiling(Points(270, 150, 380, 270));
    const PaletteColour half(&pink, 50);
    tinted->SetReColour(&half);
    page.AddBox({270, 150, 380, 270}, 0).brush = MakePtr<CGDIBrush>(tinted.get(), nullptr);

    // Draws the page through a draw mode into a CMYK bitmap, and so gives the plate that the PDF
    // should match. The mode is popped before the bitmap is detached, as it is only borrowed for
    // this one drawing.
    const auto drawThrough = [&](const CDrawMode& mode) {
        CBitmapRC inks(RC_ColourOrder::Cmyk);
        inks.Create(MixedPage::points, CBitmapRC::Depth32, MixedPage::paper);
        inks.PushDrawMode(&mode);
        inks.Render(&page);
        inks.PopDrawMode();
        return inks.DetachBitmap();
    };
    // Both spot inks are excluded from the process plates. Without that their CMYK mixtures would
    // appear in the reference for cyan, and the PDF would be asked for ink that belongs elsewhere.
    CDrawModeSepCMYK process;
    process.AddExcludedColour(&pink);
    process.AddExcludedColour(&deep);
    const std::pair<const char*, Kernel::CPtr<CBitmap>> plates[] = {
        {"Hot*", drawThrough(CDrawModeSepSpot(pink))},
        {"Black*spot*", drawThrough(CDrawModeSepSpot(deep))},
        {"Cyan?", drawThrough(*process.GetBlendingMode())}};
    const auto screen = page.DrawInContext();

    settings.retainSpotColour = true;
    for (const auto& [version, space] : {std::pair(PDFSettings::Pdf17, ColourSpace::Cmyk),
                                         {PDFSettings::PdfX1a, ColourSpace::Cmyk},
                                         {PDFSettings::Pdf17, ColourSpace::Rgb}})
        for (const bool recorded : {false, true}) {
            settings.pdfVersion  = version;
            settings.colourSpace = space;
            recorded ? PublishTree([&](IRenderTarget& target) { page.Draw(target); }) : Publish(page);
            EXPECT_TRUE(warnings.empty()) << recorded;
            Ask("gs -q -dSAFER -sDEVICE=tiffsep -r72 -o " + folder.Path("plate.tif") + " %s");
            for (const auto& [name, wanted] : plates) {
                // In RGB the process inks come from the reader's own conversion, so the cyan plate
                // has no fixed value. The name is bound by reference into the table, so comparing
                // addresses tells which row this is.
                if (space == ColourSpace::Rgb && &name == &plates[2].first)
                    continue; // the reader's own inks
                test::Run(FormatA("convert %s?%s.tif png24:%s", folder.Path("plate"), name,
                                  folder.Path("plate.png")));
                const auto plate = LoadPng(folder.Path("plate.png"));
                for (int i = 0; i < 6; ++i)
                    for (const CPoint at : {CPoint(15, 20), {48, 40}, {60, 90}, {100, 30}}) {
                        // Four spots inside each shape, given from its upper left corner. The
                        // wanted value is the first of the four bytes of a pixel, for the spot
                        // plates as for cyan.
                        const CPoint place(i % 3 * 130 + 10 + at.x, i / 3 * 140 + 10 + at.y);
                        EXPECT_NEAR(255 - BYTE(ColourAt(*plate, place.x, place.y)),
                                    wanted->GetView().Row(place.y)[4 * place.x], 12)
                            << name << version << recorded << " shape " << i << " at " << at.x;
                    }
            }
            if (space == ColourSpace::Rgb) {
                EXPECT_LE(WrongPixels(*Look(), *screen), 0.05) << recorded;
            }
        }
}

TEST_F(Pages, OneThatBeginsBesideTheOriginIsToldAndItsContentCanBeMoved) {
    // The spread is two pages wide and its content lies on the right one, from 400 to 800 points.
    // The page on which it should appear is either that right rectangle itself or the ordinary
    // sheet with the content moved left by one width.
    constexpr int width = MixedPage::paper.right;
    const CRect   right(width, 0, 2 * width, MixedPage::paper.bottom);
    MixedPage     spread;
    spread.AddBox({400, 0, 600, 300}, RGB(255, 0, 0));
    spread.AddBox({600, 0, 800, 300}, RGB(255, 0, 0), 128); // is flattened
    TreeRenderTarget recorder;
    recorder.BeginDraw();
    // The tree is recorded in pixels of one point each, hence the scale of 0.001, and its clip
    // spans both pages. With the clip of one page the right half would not have been recorded at
    // all.
    recorder.SetViewTransform(T2DLtScale(0.001));
    recorder.SetDeviceClipRect({0, 0, 800, 300});
    spread.Draw(recorder);
    recorder.EndDraw();

    settings.pdfVersion = PDFSettings::Pdf13;
    // The order counts: what comes before TreeAsItIs is drawn through a context, the rest through
    // the tree.
    enum Way { AsItIs, ByView, ByPoints, TreeAsItIs, TreeByPoints };
    for (const Way way : {AsItIs, ByView, ByPoints, TreeAsItIs, TreeByPoints}) {
        const bool   lost = way == AsItIs || way == TreeAsItIs;
        // Only the two ways that move nothing get the rectangle beside the origin. They lose their
        // content and must say so with one warning; the others must be silent and show red on both
        // sides.
        const CRect& page = lost ? right : MixedPage::paper;
        Open();
        if (way < TreeAsItIs) {
            device->BeginPage(page);
            CPdfRC context;
            context.SetPDFSettings(&settings);
            ASSERT_TRUE(context.Create(page, device->GetHandle()));
            if (way == ByView)
                context.SetViewTransform(T2DLtTranslate(-width, 0));
            // This shift is in points, so the width is divided by 1000: 400,000 units become 400.
            // The shift of the view above it is in units and takes the width as it is.
            if (way == ByPoints)
                context.PDFTranslate(-width / 1000., 0);
            context.Render(&spread);
            EXPECT_EQ(context.GetPDFDevice()->GetOutputWarnings().size(), size_t(lost)) << way;
            device->EndPage();
        } else {
            PDFRenderTreeVisitor visitor(device.get());
            visitor.BeginPage(page, {}, {});
            if (way == TreeByPoints)
                device->PDFTranslate(-width / 1000., 0);
            visitor.Render(recorder.GetTree());
            visitor.EndPage();
            EXPECT_EQ(device->GetOutputWarnings().size(), size_t(lost)) << way;
        }
        Close();
        const auto seen = Look();
        EXPECT_EQ(ColourAt(*seen, 20, 20), lost ? 0xFFFFFFu : RGB(255, 0, 0)) << way;
        EXPECT_EQ(ColourAt(*seen, 380, 20) == 0xFFFFFFu, lost) << way;
    }
}

// A rectangle of 420 x 595 was surely meant in pixels, as in thousandths of a point it is smaller
// than one point. A sheet of that size in points and a square of 3 points must both pass without a
// word.
TEST(PdfPage, OneThatWasMeantInPixelsIsLogged) {
    std::string log;
    Host().log = [&](std::string_view text) { log += text; };
    const CPDFDevice sheet({0, 0, 420'000, 595'000}, nullptr, false), dot({0, 0, 3000, 3000}, nullptr, false);
    EXPECT_EQ(log, "");
    const CPDFDevice pixels({0, 0, 420, 595}, nullptr, false);
    // The log holds a reference to the local string, so it is taken away before the test ends.
    Host().log = nullptr;
    EXPECT_THAT(log, testing::HasSubstr("0.42 x 0.595 points"));
}

TEST_F(Pages, OneThatIsNotAsHighAsItsRectangleIsTold) {
    MixedPage content;
    for (const auto& [height, told] : {std::pair(300., false), {300.4, false}, {842., true}, {200., true}}) {
        Open();
        // The page is begun past the device, with a height of its own, while the context is made
        // for a sheet of 300 points. A difference of 0.4 is let pass; 842 and 200 are told, so
        // both too high and too low count.
        PDF_begin_page_ext(device->GetHandle(), 400, height, "");
        CPdfRC context;
        ASSERT_TRUE(context.Create(MixedPage::paper, device->GetHandle()));
        context.Render(&content);
        EXPECT_EQ(context.GetPDFDevice()->GetOutputWarnings().size(), size_t(told)) << height;
        device->EndPage();
        Close();
    }
}

TEST_F(Pages, WhatIsRenderedNextLeavesThePageAsItWas) {
    MixedPage content, marks;
    content.AddBox({50, 50, 300, 200}, RGB(150, 0, 50));
    content.AddOval({60, 60, 200, 150}, RGB(0, 0, 250), 128);
    marks.AddBox({10, 10, 12, 30}, 0);
    // The mark is translucent but lies beside the content, so the two do not blend. What it needs
    // is to be drawn by a later Render without disturbing the page that was flattened before.
    marks.AddOval({290, 190, 390, 290}, 0, 128).pen = MakePtr<CGDIPen>(RGB(0, 0, 0), 3000); // beside it
    MixedPage both                                  = content;
    both.items.insert(both.items.end(), marks.items.begin(), marks.items.end());
    const auto direct = both.DrawInContext();

    settings.pdfVersion = PDFSettings::Pdf13;
    for (const auto method : {Transparency::None, Transparency::Strip, Transparency::Mask}) {
        settings.transparency = method;
        Open();
        CPdfRC context;
        context.SetPDFSettings(&settings);
        // The context is made before the first page and serves for two. What it remembers of one
        // page has to be dropped when the next begins.
        ASSERT_TRUE(context.Create(MixedPage::paper, device->GetHandle()));
        device->BeginPage(MixedPage::paper);
        context.Render(&content);
        device->EndPage();
        device->BeginPage(MixedPage::paper);
        context.Render(&content); // the page before does not count
        // This is a reference to the context's own list. It is empty after the first Render of the
        // page and holds one warning after the second, which the same name then shows.
        const auto& warnings = context.GetPDFDevice()->GetOutputWarnings();
        EXPECT_TRUE(warnings.empty());
        context.Render(&marks);
        EXPECT_EQ(warnings.size(), 1u);
        EXPECT_FALSE(context.HadError());
        device->EndPage();
        Close();
        // The second page is the one that had two Renders, so it is the one that is looked at.
        const auto seen = Ghostscript(path, 72, 2);
        Show(*seen, "pdf-next-" + std::to_string(int(method)));
        EXPECT_LE(WrongPixels(*seen, *direct), 0.1) << int(method);
    }
}

TEST_F(Pages, AStampThatComesAfterAFlattenedPageIsLeftOutAndTold) {
    settings.pdfVersion = PDFSettings::Pdf13;
    const auto box      = [](CRenderContext& on, const CRect& rect, COLORREF colour, BYTE opacity) {
        const CBrushSession brush(&on, colour, opacity);
        on.Rectangle(rect);
    };
    // What was rendered may be gone, or the context reset, by the time the stamp comes. A
    // translucent stamp would have to be flattened with the page beneath, and in none of these
    // cases may the context go back to the old drawing, least of all to one that is destroyed.
    for (const auto& [lives, reset] : {std::pair(true, false), {true, true}, {false, false}}) {
        Open();
        device->BeginPage(MixedPage::paper);
        CPdfRC context;
        context.SetPDFSettings(&settings);
        ASSERT_TRUE(context.Create(MixedPage::paper, device->GetHandle()));
        auto page = std::make_unique<Drawing>([&](CRenderContext& on) {
            box(on, Points(0, 0, 300, 200), RGB(250, 220, 0), 255);
            box(on, Points(50, 120, 100, 180), RGB(0, 0, 0), 128);
        });
        context.Render(page.get());
        if (!lives)
            page = nullptr;
        if (reset)
            context.Reset();
        // The first stamp is translucent and is left out, so the yellow stays at (75, 75). The
        // second is opaque, needs nothing from below and is drawn.
        box(context, Points(50, 50, 100, 150), RGB(200, 0, 0), 120);
        box(context, Points(150, 50, 200, 100), RGB(0, 0, 200), 255);
        EXPECT_FALSE(context.HadError());
        EXPECT_EQ(context.GetPDFDevice()->GetOutputWarnings().size(), 1u);
        device->EndPage();
        Close();
        const auto seen = Look();
        EXPECT_EQ(ColourAt(*seen, 75, 75), RGB(250, 220, 0)) << lives;
        // Black of half opacity on a red channel of 250 gives about 124. Had the red stamp been
        // laid on it as well, the value would be near 160, so the limit of 130 tells the two
        // apart.
        EXPECT_LT(BYTE(ColourAt(*seen, 75, 140)), 130) << lives;
        EXPECT_EQ(ColourAt(*seen, 175, 75), RGB(0, 0, 200)) << lives;
    }
}

// As the second page of a host that draws only its first through Render
TEST_F(Pages, OneThatIsDrawnDirectlyIsFlattenedByTheRendererOfTheLast) {
    settings.pdfVersion = PDFSettings::Pdf13;
    Drawing page([](CRenderContext& on) {
        // The opacity also serves as the left edge: the boxes start at 200, 120 and 40 points and
        // are 40 wide, so they never touch. The letterhead ends at 20 and they begin at 50, so it
        // does not blend with them either.
        for (const BYTE opacity : {200, 120, 40}) {
            const CBrushSession brush(&on, RGB(200, 0, 0), opacity);
            on.Rectangle(Points(opacity, 50, opacity + 40, 100));
        }
    });
    Open();
    CPdfRC context;
    context.SetPDFSettings(&settings);
    for (const bool first : {true, false}) {
        device->BeginPage(MixedPage::paper);
        ASSERT_TRUE(context.Create(MixedPage::paper, device->GetHandle()));
        const CBrushSession black(&context, RGB(0, 0, 0));
        context.Rectangle(Points(0, 0, 300, 20)); // a letterhead
        // The first page goes through the context's Render, the second calls the drawing itself
        // with the same context. Both have to be flattened alike and without a warning.
        first ? context.Render(&page) : page.Render(&context);
        EXPECT_EQ(context.GetPDFDevice()->GetOutputWarnings().size(), 0u);
        device->EndPage();
    }
    context.Destroy();
    Close();
    // Each page is turned into pixels and reduced to a checksum, so equality means that no pixel
    // differs. The doubled percent signs leave %s standing for Ask, which puts the file's path
    // there.
    const auto see = [&](int number) {
        return Ask(FormatA("pdftoppm -r 36 -f %d -l %d %%s | md5sum", number, number));
    };
    EXPECT_EQ(see(2), see(1));
}

TEST_F(Pages, WhatLiesOffThePageIsNotFlattened) {
    MixedPage page;
    // The triangles reach 2,000 and 500,000 points away from the page. A picture as large as the
    // shape could not be held, so the flattened area has to be cut to the page first.
    for (const int reach : {2'000'000, 500'000'000}) {
        const CPoint corners[] = {{-reach, 100'000}, {reach, reach}, {200'000, -reach}, {-reach, 100'000}};
        page.items.push_back({.polygons = T2DArrayPoint(corners, 4),
                              .brush    = CGDIBrush::CreateSolidBrush(RGB(200, 30, 40), 90)});
    }
    for (const auto version :
         {PDFSettings::Pdf13, PDFSettings::PdfX3}) { // which take no alpha, whatever is set
        settings.pdfVersion = version;
        for (const bool tree : {false, true}) {
            tree ? PublishTree([&](IRenderTarget& target) { page.Draw(target); }) : Publish(page);
            EXPECT_LE(WrongPixels(*Look(), *page.DrawInContext()), 0.05) << tree;
            std::istringstream list(Ask("pdfimages -list %s | tail -n +3"));
            // The width begins at character 19 of a line of the table, and stoi stops at the blank
            // after it. The page is 400 x 300 / 72 = 1667 pixels wide, so 1700 leaves a little
            // room.
            for (std::string line; std::getline(list, line);)
                EXPECT_LE(std::stoi(line.substr(19)), 1700) << line; // 400 points at 300 dpi
        }
    }
}

TEST_F(Pages, OnlyWhatASoftClipShowsIsFlattened) {
    MixedPage page;
    auto&     shadow = page.AddBox({0, 0, 400, 300}, RGB(0, 0, 90));
    shadow.clip      = MixedPage::Oval({50, 60, 110, 120});
    // The box covers the whole page but shows through an oval of 60 points with a soft edge of 10.
    // With that edge on both sides it is 80 points, or 333 pixels at 300 dpi, where the whole page
    // would take 1667.
    shadow.feather   = 10'000;
    Publish(page);
    EXPECT_LE(WrongPixels(*Look(), *page.DrawInContext()), 0.05);
    EXPECT_LE(std::stoi(Ask("pdfimages -list %s | awk 'NR == 3 {print $4}'")), 400); // 60 points at 300 dpi
}

// Readers paint every pixel that a path touches.
TEST_F(Pages, FillsWithoutAreaAndDashesWithoutLengthLeaveNothing) {
    Publish([](CRenderContext& context) {
        const CBrushSession black(&context, RGB(0, 0, 0));
        // A polygon of two points encloses nothing, so the brush has nothing to fill. Written as a
        // path it would still leave a hair line from edge to edge at a height of 50 points.
        context.Polygon(T2DArrayPoint(std::array{CPoint(10'000, 50'000), CPoint(390'000, 50'000)}.data(), 2));
        for (const auto cap : {CLineStyle::Flat, CLineStyle::Round}) {
            CLineStyleDashed dashes(6000, 200, 100);
            dashes.SetLineCap(cap);
            const CFillSolid  ink;
            const CPenSession pen(&context, CGDIPen(&ink, &dashes));
            const int         y = 100'000 + 50'000 * (cap == CLineStyle::Round);
            // A dash is 12 points and a gap 6, so eight of each are 144 points and end at 164,
            // just where a ninth dash would begin with no length. With round caps that dash would
            // be a dot.
            context.LineTo(20'000, y, 164'000, y); // eight dashes and eight gaps
        }
    });
    const auto seen = Look();
    Show(*seen, "pdf-nothing");
    for (int i = 0; i < 20; ++i) {
        EXPECT_EQ(ColourAt(*seen, 200, 40 + i), 0xFFFFFFu) << i;
        // The last real dash runs from 146 to 158, and a round cap adds 3 points, up to 161. From
        // 162 on the page has to be white, while 150 lies inside that dash and is black.
        EXPECT_EQ(ColourAt(*seen, 162 + i, 100), 0xFFFFFFu) << i;
        EXPECT_EQ(ColourAt(*seen, 162 + i, 150), 0xFFFFFFu) << i;
    }
    EXPECT_EQ(ColourAt(*seen, 150, 100), 0u);
}

TEST_F(Pages, WhatLosesItsWidthOnTheWayLeavesNothing) {
    // The bar has no width at all. It serves as a clip area, which then lets nothing through, and
    // as the place into which a metafile is played.
    const CRect bar(100'000, 50'000, 100'000, 250'000), box(50'000, 50'000, 350'000, 250'000);
    Publish([&](CRenderContext& context) {
        const CBrushSession black(&context, RGB(0, 0, 0));
        {
            const ClipAreaSession clip(context, T2DArrayPoint(bar, true));
            context.Rectangle(MixedPage::paper);
        }
        // Scaling by 0 across presses the shapes into a line, upright the first time and turned by
        // 30 degrees the second. Fill, outline and gradient each take their own way to the file,
        // so all three are tried under both.
        for (const T2DLtGeneral& flat : {T2DLtScale(0, 1) + T2DLtTranslate(200'000, 0),
                                         T2DLtScale(0, 1) + T2DLtRotate(3000) + T2DLtTranslate(200'000, 0)}) {
            const CTransformSession squeezed(&context, flat);
            context.Rectangle(box);
            const CPenSession pen(&context, RGB(0, 0, 0), 3000.);
            context.Ellipse(box);
            const auto          gradient = CGDIBrush::CreateLinearFillBrush(box, RGB(0, 0, 0), RGB(90, 0, 0));
            const CBrushSession shaded(&context, *gradient);
            context.Rectangle(box);
        }
        TovixMetaFileRC recorder;
        {
            const CBrushSession ink(&recorder, RGB(0, 0, 0));
            recorder.Rectangle(box);
        }
        recorder.GetMetaFile()->Play(&context, bar);
    });
    const auto seen = Look();
    Show(*seen, "pdf-squeezed");
    const CSize size  = seen->GetSize();
    int         inked = 0;
    for (int y = 0; y < size.cy; ++y)
        for (int x = 0; x < size.cx; ++x)
            inked += ColourAt(*seen, x, y) != 0xFFFFFFu;
    // Any pixel that is not white counts, even one that is faintly grey. Readers draw at least a
    // thin line for a path without width, so the path must not be in the file.
    EXPECT_EQ(inked, 0);
}

TEST_F(Pages, WhatIsBentHasOnlyThePointsThatItNeeds) {
    const auto arch = MakePtr<CWarpMesh>();
    arch->SetFromT2DEnvelopeStyle(1);
    arch->SetSrcBBox(MixedPage::paper);
    const CGDIBrush red(RGB(200, 30, 40));
    // The mesh bends an ellipse as large as the page. The size of the file is the measure for the
    // number of points, as there is little else in it.
    Publish([&](CRenderContext& context) {
        const CMeshSession  bent(&context, arch.get());
        const CBrushSession paint(&context, red);
        context.Ellipse(MixedPage::paper);
    });
    EXPECT_LE(std::filesystem::file_size(path), 12'000);
}

TEST_F(Pages, ARecordedOneLastsWhileTheWindowRecordsAnew) {
    const auto       picture = MixedPage::MakePicture(24);
    TreeRenderTarget window;
    const auto       record = [&](bool filled) {
        window.BeginDraw();
        window.SetDeviceClipRect(MixedPage::paper);
        if (filled)
            window.DrawBitmap(picture.get(), MixedPage::paper, nullptr, nullptr,
                                    RenderTargetBitmapQuality::Bilinear);
        window.EndDraw();
    };
    record(true);
    bool held   = false;
    // The visitor calls this while it plays the tree, and the window then records an empty one in
    // its place. The visitor must keep its own hold on the old tree, or the picture would vanish
    // halfway.
    Host().pump = [&] {
        // Two holders mean that the window and the visitor share the tree. The result is gathered
        // with "or", because after the first call the window has a new tree that nobody else
        // holds.
        held |= window.GetTree()->GetRefCount() > 1;
        record(false);
        return true;
    };
    Open();
    PDFRenderTreeVisitor visitor(device.get());
    visitor.SetCanPumpUI();
    visitor.BeginPage(MixedPage::paper, {}, {});
    visitor.Render(window.GetTree());
    visitor.EndPage();
    // The function refers to locals of this test, so it is removed before anything else can call
    // it.
    Host().pump = nullptr;
    Close();
    EXPECT_TRUE(held);
    // The picture is 160 pixels wide. That it is in the file shows that the recording with the
    // picture was written and not the empty one.
    EXPECT_EQ(Ask("pdfimages -list %s | awk '$3 == \"image\" {print $4}'"), "160 ");
}

// A circle of 11 metres, of which the page has some centimetres
TEST_F(Pages, RecordedOnesHoldOnlyThoseLabelsOfALineThatShow) {
    CLineStyleCAD pipe;
    pipe.AddDash(8);
    pipe.AddText(u"GAS", 0, 0, 0, 1);
    pipe.SetWidth(3000);
    const CFillSolid black;
    const CGDIPen    pen(&black, &pipe);
    PublishTree([&](IRenderTarget& target) {
        // The ellipse is 32,000 points across, so its line is about 100,000 points long and would
        // carry thousands of labels. The page shows a short piece of it on the left, and the limit
        // on the size of the file holds just if the rest is dropped.
        target.DrawEllipse(CRect(-15'800'000, 100'000, 16'200'000, 32'100'000), nullptr, &pen, 0, 36000);
    });
    Show(*Look(), "pdf-labels");
    EXPECT_LE(std::filesystem::file_size(path), 40'000);
}

TEST_F(Pages, NoPaperShowsAlongTheEdgesOfABentPicture) {
    const auto arch = MakePtr<CWarpMesh>();
    arch->SetFromT2DEnvelopeStyle(4);
    arch->SetSrcBBox(Points(20, 20, 120, 120));
    arch->SetWarpFill(true);
    CLtBitmap picture(CSize(100, 100), 24);
    // The picture is black and the ground dark, with no channel above 60. A channel above 80 can
    // then only be paper that shines through between the bent picture and its surroundings.
    picture.Clear(0);
    const CGDIBrush ground(RGB(20, 60, 60));
    Publish([&](CRenderContext& context) {
        {
            const CBrushSession paint(&context, ground);
            context.Rectangle(MixedPage::paper);
        }
        const CMeshSession bent(&context, arch.get());
        context.DrawBitmap(&picture, Points(20, 20, 120, 120));
    });
    int white = 0;
    for (const TovixPixels::Colour32 colour : ColoursOf(*Ghostscript(path, 300, 1, 1)))
        white += (colour & 255) > 80;
    EXPECT_EQ(white, 0);
}

TEST_F(Pages, ALargeTranslucentGroupIsOnePicture) {
    const CGDIBrush blue(RGB(0, 0, 200));
    // The group is 380 points wide, which at 600 dpi is 3167 pixels. The list must show one
    // picture of that width with one soft mask, not a row of tiles.
    settings.transAreaDpi                = 600;
    settings.images[PDFSettings::Colour] = {PDFImageSettings::Zip, 9, true, 72}; // not for what has alpha
    PublishTree([&](IRenderTarget& target) {
        target.PushTransparencyGroup({}, {.opacity = 128});
        target.DrawRectangle(Points(10, 10, 390, 290), &blue, nullptr);
        target.DrawEllipse(Points(100, 50, 300, 250), CGDIBrush::CreateSolidBrush(0xFFFFFF).get(), nullptr, 0,
                           36000);
        target.PopTransparencyGroup();
    });
    EXPECT_EQ(Ask("pdfimages -list %s | tail -n +3 | awk '{print $3, $4}'"), "image 3167 smask 3167 ");
    const auto seen = Ghostscript(path, 72, 1, 1); // where two pictures meet, it draws a line
    // One row and one column are followed across the group, away from the ellipse. Half of blue on
    // white leaves 127 in the red channel, and a seam between tiles would stand out from that.
    for (int x = 15; x < 385; ++x)
        EXPECT_NEAR(RedOf(ColourAt(*seen, x, 20)), 127, 3) << x;
    for (int y = 15; y < 285; ++y)
        EXPECT_NEAR(RedOf(ColourAt(*seen, 20, y)), 127, 3) << y;
    // The white ellipse covers the blue inside the group before the opacity is applied. The middle
    // therefore stays white; had each shape been faded by itself, blue would show through it.
    EXPECT_GT(RedOf(ColourAt(*seen, 200, 150)), 250);
}

TEST_F(Pages, ALargePictureThatBlendsIsOneInItsOwnPixels) {
    settings.colourSpace  = ColourSpace::Cmyk;
    // At 72 dpi the area of 280 points would be just 280 pixels wide. The list has to show 2400,
    // which means that the blended picture keeps its own pixels and is not redrawn at the
    // resolution for transparent areas.
    settings.transAreaDpi = 72;
    const auto picture    = MakePtr<CLtBitmap>(CSize(2400, 2400), 24);
    picture->Clear(0x808080);
    CFillNone  plain, multiplied;
    CFillSolid ink(RGB(0, 0, 200));
    multiplied.SetBlendMode(Fill::Multiply);
    ink.SetBlendMode(Fill::Multiply);
    const CTransparencyFlat half(BYTE(128));
    // Three reasons to blend: an opacity of half, the mode Multiply, and a coloured brush with
    // both. Each has to end as one picture of one even colour, which the row and the column of
    // samples check for seams.
    for (const CGDIBrush& brush :
         {CGDIBrush(&plain, &half), CGDIBrush(&multiplied, nullptr), CGDIBrush(&ink, &half)}) {
        PublishTree([&](IRenderTarget& target) {
            target.DrawBitmap(picture.get(), Points(10, 10, 290, 290), &brush, nullptr,
                              RenderTargetBitmapQuality::Bicubic);
        });
        EXPECT_EQ(Ask("pdfimages -list %s | tail -n +3 | awk '{print $4, $5}'"), "2400 2400 ");
        const auto seen = Ghostscript(path, 72, 1, 1);
        for (int at = 15; at < 285; ++at) {
            EXPECT_EQ(ColourAt(*seen, at, 20), ColourAt(*seen, 15, 20)) << at;
            EXPECT_EQ(ColourAt(*seen, 20, at), ColourAt(*seen, 15, 20)) << at;
        }
    }
}

TEST_F(Pages, WhatIsOpaqueIsOnePictureHoweverLarge) {
    const auto picture = MakePtr<CLtBitmap>(CSize(2400, 2400), 24);
    Kernel::CopyPixels(*picture, Photograph(2400, 2400));
    CTransparencyLinear fading;
    fading.SetDefaultControls(Points(10, 10, 290, 290));
    const CGDIBrush panel(MakePtr<CFillSolid>(RGB(0, 0, 200)).get(), &fading);
    // Draws a fading panel over either a photograph or six strips in different spot colours, and
    // returns the widths of the pictures in the file. Soft masks are in the list too, so just the
    // rows marked "image" count.
    const auto      publish = [&](bool withSpots) {
        PublishTree([&](IRenderTarget& target) {
            for (int i = 0; i < 6 && withSpots; ++i) {
                // The strips are named Pa to Pf and stand 40 points apart, 30 wide. The plates are
                // later found by these names, and sampled in the middle of each strip.
                CCMYKColour spot(MakeKymc(0, 200, 0, 0), {u'P', char16_t(u'a' + i)});
                spot.SetIsSpotColour(true);
                target.DrawRectangle(Points(20 + 40 * i, 20, 50 + 40 * i, 280),
                                          MakePtr<CGDIBrush>(&spot).get(), nullptr);
            }
            if (!withSpots)
                target.DrawBitmap(picture.get(), Points(10, 10, 290, 290), nullptr, nullptr,
                                       RenderTargetBitmapQuality::Bicubic);
            target.DrawRectangle(Points(10, 10, 290, 290), &panel, nullptr);
        });
        return Ask("pdfimages -list %s | awk '$3 == \"image\" {print $4}'");
    };
    settings.colourSpace  = ColourSpace::Cmyk;
    settings.pdfVersion   = PDFSettings::Pdf13; // where the panel is flattened
    settings.transAreaDpi = 600;
    // The first width is the photograph's own, the second is the panel: 280 points at 600 dpi are
    // 2333.3, rounded up. Asked for 300 dpi, both come to about 1167.
    EXPECT_EQ(publish(false), "2400 2334 ");
    settings.images.fill({PDFImageSettings::Zip, 9, true, 300});
    EXPECT_EQ(publish(false), "1167 1168 ");
    // A flattened area may hold grey parts, so it is reduced just when the grey setting allows it
    // as well. Here the photograph still shrinks to 1167 and the panel stays at 2334.
    settings.images[PDFSettings::Grey].downsample = false; // grey letters may lie below
    EXPECT_EQ(publish(false), "1167 2334 ");

    settings.retainSpotColour = true; // more than one picture has room for
    publish(true);
    EXPECT_TRUE(warnings.empty());
    Separate();
    for (int i = 0; i < 6; ++i)
        EXPECT_GT(InkAt(*GetPlate({'P', char('a' + i)}), 35 + 40 * i, 250), 10) << i;
}

// Where pictures only meet, cairo lets the paper shine through.
TEST_F(Pages, NoLightLinesShowBetweenFlattenedPictures) {
    CCMYKColour spot(MakeKymc(0, 200, 0, 0), u"Coral");
    spot.SetIsSpotColour(true);
    const CGDIBrush         coral(&spot);
    const CTransparencyFlat some(BYTE(200));
    const CGDIBrush         panel(MakePtr<CFillSolid>(RGB(0, 0, 80)).get(), &some);
    settings.colourSpace      = ColourSpace::Cmyk;
    settings.pdfVersion       = PDFSettings::Pdf13;
    settings.transAreaDpi     = 600;
    settings.retainSpotColour = true; // so they stay in tiles
    PublishTree([&](IRenderTarget& target) {
        target.DrawRectangle(Points(20, 20, 30, 30), &coral, nullptr);
        target.DrawRectangle(Points(10, 10, 290, 290), &panel, nullptr);
    });
    // There has to be more than one picture, or no seam could exist and the test would prove
    // nothing.
    EXPECT_GT(CountOf(Ask("pdfimages -list %s"), " image "), 1);
    Ask("pdftocairo -r 100 -png -singlefile %s " + folder.Path("seen"));
    const auto seen = LoadPng(folder.Path("seen.png"));
    // At 100 dpi pixel 60 is 43 points in, past the small square of spot colour, which ends at 30.
    // Pixel 399 is 287 points, still inside the panel, so the rows and columns should have one
    // even colour.
    for (int at = 60; at < 400; ++at) {
        EXPECT_EQ(ColourAt(*seen, at, 380), ColourAt(*seen, 60, 380)) << at;
        EXPECT_EQ(ColourAt(*seen, 380, at), ColourAt(*seen, 60, 380)) << at;
    }
}

TEST_F(Pages, FlattenedLettersStaySharpAndBrightInFewerColours) {
    const CGDIBrush dark(RGB(20, 20, 60)), white(RGB(255, 255, 255));
    const CGDIFont  font(u"DejaVu Sans", -9000);
    settings.pdfVersion   = PDFSettings::Pdf13;
    settings.transAreaDpi = 600;
    const auto publish    = [&] {
        PublishTree([&](IRenderTarget& target) {
            target.DrawRectangle(MixedPage::paper, &dark, nullptr);
            // An opacity of 254 can hardly be seen, yet it forces the group to be flattened in PDF
            // 1.3. The letters thus become a picture without losing their contrast.
            target.PushTransparencyGroup({}, {.opacity = 254});
            for (int y = 20; y < 290; y += 12)
                target.DrawTextPos(CPoint(10'000, 1000 * y), CString(70, u'S'), {}, &white, nullptr, &font,
                                      nullptr, 0, false);
            target.PopTransparencyGroup();
        });
        return Ask("pdfimages -list %s | tail -n +3 | awk '{print $3, $4}'");
    };
    // Gives the share of the page that is lighter than 75 percent, which is the white letters. If
    // they grew thinner or greyer, the share would fall, so it measures sharpness and brightness
    // at once.
    const auto getLight = [&] {
        return std::stod(
            Ask("pdftoppm -r 600 -gray %s | convert - -threshold 75%% -format '%%[fx:mean]' info:"));
    };
    EXPECT_EQ(publish(), "image 3251 mask 3251 ");
    const double light = getLight();
    settings.images.fill({PDFImageSettings::Zip, 9, true, 100});
    // At 100 dpi the colours shrink to a sixth, 3251 / 6 = 542 pixels, but the mask stays as it
    // was. The edges of the letters come from the mask, so they keep their shape.
    EXPECT_EQ(publish(), "image 542 mask 3251 ");
    EXPECT_NEAR(getLight(), light, light / 10);
}

TEST_F(Pages, NoFlattenedPictureIsTooLongForReaders) {
    CTransparencyLinear fading;
    fading.SetDefaultControls(Points(0, 0, 400, 4));
    const CGDIBrush panel(MakePtr<CFillSolid>(RGB(0, 0, 200)).get(), &fading);
    settings.pdfVersion   = PDFSettings::Pdf13;
    settings.transAreaDpi = 6000; // 33,333 pixels in all
    PublishTree([&](IRenderTarget& target) { target.DrawRectangle(Points(0, 0, 400, 4), &panel, nullptr); });
    Ask("pdftocairo -r 72 -png -singlefile %s " + folder.Path("seen"));
    // Cairo takes no picture wider than 32,767 pixels and would leave this one out. The panel is
    // almost opaque at its left end, so at x = 20 the red channel must be low; white would mean
    // that the picture was not drawn.
    EXPECT_LT(RedOf(ColourAt(*LoadPng(folder.Path("seen.png")), 20, 2)), 100);
}

TEST_F(Pages, ThePageBetweenFlattenedPartsStaysAsItIs) {
    settings.pdfVersion   = PDFSettings::Pdf13;
    settings.transAreaDpi = 600;
    const CGDIBrush paper(RGB(240, 220, 180)), red(RGB(200, 0, 0));
    PublishTree([&](IRenderTarget& target) {
        target.DrawRectangle(MixedPage::paper, &paper, nullptr);
        target.PushTransparencyGroup({}, {.opacity = 128});
        target.DrawRectangle(Points(10, 10, 40, 40), &red, nullptr);
        target.DrawRectangle(Points(360, 260, 390, 290), &red, nullptr);
        target.PopTransparencyGroup();
    });
    // Each box is 30 points, which is 250 pixels at 600 dpi, and a few more at the edges make 259.
    // One picture around both would be over 3000 wide and would turn the paper between them into
    // pixels.
    EXPECT_EQ(Ask("pdfimages -list %s | awk '$3 == \"image\" {print $4}'"), "259 259 ");
}

TEST_F(Pages, EnlargedPicturesAreSmoothWhereTheHostAsksForIt) {
    CLtBitmap two(CSize(2, 1), 24);
    // One row of two pixels, three bytes each: the left becomes white and the right stays black.
    // Stretched over 400 points their middles lie at 100 and 300.
    std::fill_n(two.GetView().Row(0), 6, 0);
    std::fill_n(two.GetView().Row(0), 3, 255);
    const CRect box = Points(0, 0, 400, 300);
    for (const auto space : {ColourSpace::Rgb, ColourSpace::Cmyk})
        for (const bool smooth : {false, true})
            for (const bool recorded : {false, true}) {
                settings.colourSpace = space;
                if (recorded)
                    PublishTree([&](IRenderTarget& target) {
                        target.DrawBitmap(&two, box, nullptr, nullptr,
                                          smooth ? RenderTargetBitmapQuality::Bilinear
                                                 : RenderTargetBitmapQuality::Nearest);
                    });
                else
                    Publish([&](CRenderContext& context) {
                        if (smooth)
                            context.SetBitmapSmoothing(RC_BitmapSmoothing::Smooth);
                        context.DrawBitmap(&two, box);
                    });
                const int grey = RedOf(ColourAt(*Ghostscript(path, 72, 1, 1), 180, 150));
                // At x = 180 the nearest pixel is the white one, which gives 255. Between the
                // middles it is (300 - 180) / 200 = 0.6 of white, or 153. Readers smooth in their
                // own way, so the smooth case has a wide margin.
                EXPECT_NEAR(grey, smooth ? 140 : 255, smooth ? 60 : 3) << recorded;
            }
}

TEST_F(Pages, EnlargedMasksAreSmoothWherePicturesAre) {
    // The picture has as many pixels as the page has points, so it is not enlarged. Just the mask
    // of two pixels is, and a soft step can come from nothing else.
    const auto black = MakePtr<CLtBitmap>(CSize(400, 300), 24);
    black->Clear(RGB(0, 0, 0));
    const auto mask           = MakePtr<CMemoryBitmap>(2, 1, 8, Kernel::ColourOrder::Grey);
    mask->GetView().Row(0)[0] = 255;
    CTransparencyBitmap fade;
    fade.SetBitmapForFill(mask);
    fade.SetControlsForNonTiling(T2DDblRect(MixedPage::paper));
    const CGDIBrush faded(CFill::GetNull(), &fade);

    const auto greyOf = [](const TovixPixels::View& page) { return int(BYTE(ColourAt(page, 180, 150))); };
    for (const bool smooth : {false, true})
        for (const bool asFill : {false, true}) {
            Drawing    page([&](CRenderContext& context) {
                if (smooth)
                    context.SetBitmapSmoothing(RC_BitmapSmoothing::Smooth);
                const CBrushSession brush(&context, asFill ? faded : *CGDIBrush::GetNull());
                if (asFill)
                    context.DrawBitmap(black.get(), MixedPage::paper);
                else
                    context.DrawBitmapWithMask(black.get(), MixedPage::paper, mask);
            });
            const auto draw = [&](IRenderTarget& target) {
                target.DrawBitmap(black.get(), MixedPage::paper, &faded, nullptr,
                                  smooth ? RenderTargetBitmapQuality::Bilinear
                                         : RenderTargetBitmapQuality::Nearest);
            };
            // The first value is the direct drawing and the next the file made through a context.
            // A mask in the brush can also be drawn on targets, which adds a bitmap and a recorded
            // tree.
            std::vector<int> greys{greyOf(*page.DrawInContext())};
            Publish(page);
            greys.push_back(greyOf(*Poppler()));
            if (asFill) {
                BitmapRenderTarget target;
                target.Create(MixedPage::points, BitmapRenderPixelFormat::Rgba,
                              BitmapRenderBlendFormat::Opaque);
                target.Clear(CRGBColour(RGB(255, 255, 255)));
                target.SetViewTransform(T2DLtScale(0.001));
                draw(target);
                greys.push_back(greyOf(*target.Detach(nullptr)));
                PublishTree(draw);
                greys.push_back(greyOf(*Poppler()));
            }
            for (const int grey : greys)
                EXPECT_NEAR(grey, smooth ? 105 : 0, smooth ? 25 : 3)
                    << testing::PrintToString(greys) << smooth << asFill;
        }
}

TEST_F(Pages, ManyTranslucentObjectsAreFlattenedTogether) {
    MixedPage page;
    page.AddBox({20, 20, 380, 200}, RGB(240, 220, 120));
    const CFillSolid black;
    for (int i = 0; i < 120; ++i) {
        // The boxes move 3.5 points to the right each time and start over from the top after
        // twenty. They overlap heavily, from 20 points left of the page to beyond its right edge.
        const CRect      box(CPoint(7 * i / 2 - 20, 20 + i % 20 * 10), CSize(35, 40)); // also across the edge
        const COLORREF   colour  = RGB(2 * i, 90, 255 - 2 * i);
        const BYTE       opacity = i % 3 ? 120 : 255;
        MixedPage::Item& item =
            i % 4 ? page.AddOval(box, colour, opacity) : page.AddBox(box, colour, opacity);
        item.pen = i % 2 ? nullptr : MakePtr<CGDIPen>(&black, MakePtr<CLineStyleSolid>(3000.).get());
    }
    const auto direct = page.DrawInContext();
    for (const auto& [version, transparency] : {std::pair{PDFSettings::Pdf13, Transparency::Mask},
                                                {PDFSettings::Pdf14, Transparency::Strip},
                                                {PDFSettings::PdfX3, Transparency::None}}) {
        settings.pdfVersion   = version;
        settings.transparency = transparency;
        int drawn             = 0;
        // The page is drawn anew for each picture that is made of it, so the counter shows how
        // often that happens. One picture for each of the 80 translucent shapes would need far
        // more than the 15 that are allowed.
        Publish([&](CRenderContext& context) { ++drawn, page.Render(&context); });
        const auto seen = Look();
        Show(*seen, FormatA("pdf-together-%d", transparency));
        EXPECT_LE(WrongPixels(*seen, *direct, 24), 0.1) << int(transparency);
        EXPECT_LE(drawn, 15) << int(transparency);
    }
}

TEST_F(Pages, WhatIsTooLargeToHoldIsOnePictureMadeInBands) {
    MemoryManager&   memory = MemoryManager::GetInstance();
    const size_t     budget = memory.GetBudget();
    // The budget belongs to a manager that the whole process shares, so it is put back however the
    // test ends.
    const AtScopeEnd reset([&] { memory.SetBudget(budget); });
    MixedPage        page   = MixedPage::Make();
    const auto       direct = page.DrawInContext();
    for (const auto& [version, transparency] : {std::pair{PDFSettings::Pdf17, Transparency::Alpha},
                                                {PDFSettings::Pdf13, Transparency::Mask},
                                                {PDFSettings::PdfX3, Transparency::None}}) {
        settings.pdfVersion   = version;
        settings.transparency = transparency;
        // The last round left the small budget behind. The count of pictures to compare with has
        // to come from a run that has memory enough.
        memory.SetBudget(budget);
        Publish(page);
        const std::string whole = Ask("pdfimages -list %s | wc -l");
        memory.SetBudget(1 << 18); // 10,000 pixels, or half a picture of the page's
        Publish(page);
        const auto seen = Look();
        Show(*seen, FormatA("pdf-bands-%d", transparency));
        EXPECT_LE(WrongPixels(*seen, *direct, 24), 0.05) << int(transparency);
        // The bands are a matter of how the picture is made. In the file there must be as many
        // pictures as before, and running short may not bring a warning.
        EXPECT_EQ(Ask("pdfimages -list %s | wc -l"), whole) << int(transparency);
        EXPECT_TRUE(warnings.empty()) << int(transparency);
    }
}

TEST_F(Pages, ALargeFadedPictureIsDownsampledAndCompressedAsSmallOnesAre) {
    MemoryManager&   memory = MemoryManager::GetInstance();
    const AtScopeEnd reset([&, budget = memory.GetBudget()] { memory.SetBudget(budget); });
    memory.SetBudget(1 << 18); // 10,000 pixels
    const auto picture = MakePtr<CLtBitmap>(CSize(400, 300), 24);
    Kernel::CopyPixels(*picture, Photograph(400, 300));
    Kernel::CPtr<CLtBitmap> whole;
    for (const auto space : {ColourSpace::Rgb, ColourSpace::Cmyk})
        for (const int dpi : {72, 300}) { // the second is made in bands
            settings.colourSpace = space;
            settings.images.fill({PDFImageSettings::Jpeg, 12, true, dpi});
            Publish([&](CRenderContext& page) {
                CTransparencyLinear fading;
                fading.SetControls(T2DDblPoint(20'000, 0), T2DDblPoint(100'000, 0));
                const CFillNone     none;
                const CBrushSession brush(&page, &none, &fading);
                page.DrawBitmap(picture.get(), Points(20, 20, 100, 80));
            });
            EXPECT_THAT(Ask("pdfimages -list %s"),
                        HasSubstr(FormatA("image %s %s 8 jpeg", dpi == 72 ? "80 60" : "333 250",
                                          space == ColourSpace::Rgb ? "rgb 3" : "cmyk 4")));
            const auto seen = Poppler();
            // The small version, which fits into memory, is the model for the one in bands. It is
            // taken in the first round of the inner loop, so 72 has to stand before 300.
            whole           = dpi == 72 ? seen : whole;
            EXPECT_LE(WrongPixels(*seen, *whole, 40), 0.05);
        }
}

TEST_F(Pages, ABannerIsCoarserWhereMemoryIsShortOrReadersShowNoMore) {
    MemoryManager&   memory = MemoryManager::GetInstance();
    const size_t     budget = memory.GetBudget();
    const AtScopeEnd reset([&] { memory.SetBudget(budget); });
    const CRect      banner  = Points(0, 0, 20'000, 200);
    // Writes a banner of 20,000 points and checks what holds in both cases: two warnings, of which
    // the first is about the length, and a fade that is half done in the middle. The callers look
    // at the second warning, which names the resolution.
    const auto       publish = [&] {
        Open();
        device->BeginPage(banner);
        CPdfRC context;
        context.SetPDFSettings(&settings);
        ASSERT_TRUE(context.Create(banner, device->GetHandle()));
        Drawing page([&](CRenderContext& target) {
            CTransparencyLinear fading;
            fading.SetDefaultControls(banner);
            const CFillSolid    red(RGB(200, 30, 40));
            const CBrushSession brush(&target, CGDIBrush(&red, &fading));
            target.Rectangle(banner);
        });
        context.Render(&page);
        EXPECT_FALSE(context.HadError());
        warnings = context.GetPDFDevice()->GetOutputWarnings();
        ASSERT_EQ(warnings.size(), 2u);
        EXPECT_THAT(ToUtf8(warnings[0]), HasSubstr("20000 points")); // more than readers take
        device->EndPage();
        device->Close();
        // At 8 dpi pixel 1111 is 9,999 points, the middle of the banner. There half of the red 200
        // and half of the white 255 make 227.
        EXPECT_NEAR(RedOf(ColourAt(*Poppler(8), 1111, 11)), 227, 3);
    };
    settings.transAreaDpi = 300; // 83,333 pixels wide
    publish();
    // A width of 65,000 pixels over 20,000 points is just under 234 dpi, so 233 is told instead of
    // the 300 that were asked for.
    EXPECT_THAT(ToUtf8(warnings[1]), HasSubstr("233 DPI"));
    EXPECT_THAT(Ask("pdfimages -list %s"), HasSubstr(" 65000 "));

    memory.SetBudget(24 << 20); // a million pixels
    settings.pdfVersion   = PDFSettings::Pdf14;
    settings.transparency = Transparency::Strip;
    publish();
    // At 36 dpi the banner is 10,000 x 100 pixels, which is the million that the budget has room
    // for.
    EXPECT_THAT(ToUtf8(warnings[1]), HasSubstr("36 DPI"));
}

TEST_F(Pages, ColourSpacesHoldNothingElse) {
    MixedPage page        = MixedPage::Make();
    settings.transAreaDpi = 72;
    settings.colourSpace  = ColourSpace::Grayscale;
    // In greys the file may name neither RGB nor CMYK, neither as a colour space nor by the
    // operator "rg". A picture, a gradient or a flattened area that was forgotten would leave one
    // of them behind.
    Publish(page);
    EXPECT_THAT(Source(),
                AllOf(Not(HasSubstr("/DeviceRGB")), Not(HasSubstr(" rg ")), Not(HasSubstr("/DeviceCMYK"))));

    const auto draw      = [&](IRenderTarget& target) { page.Draw(target); };
    settings.colourSpace = ColourSpace::Spot;
    PublishTree(draw);
    EXPECT_THAT(Source(), HasSubstr("/Group << /CS /DeviceCMYK"));
    // The four numbers are the share of the page that cyan, magenta, yellow and black cover. The
    // first three must be exactly nothing, so even the greys in pictures are made of black ink
    // alone.
    EXPECT_THAT(Ask("gs -q -dSAFER -sDEVICE=inkcov -o - %s"),
                testing::StartsWith(" 0.00000 0.00000 0.00000 0.4"));

    settings.colourSpace  = ColourSpace::Cmyk;
    settings.pdfVersion   = PDFSettings::PdfX1a;
    settings.transparency = Transparency::Mask;
    Publish(page); // the writer would refuse anything else
    EXPECT_THAT(Source(),
                AllOf(HasSubstr("(CGATS TR 001)"), HasSubstr("/GTS_PDFXConformance (PDF/X-1a:2001)"),
                      Not(HasSubstr("/DeviceRGB"))));
    EXPECT_THAT(Ask("pdffonts %s"), HasSubstr("Identity-H yes yes"));
    PublishTree(draw);

    // The file of the last writing is removed, so that the check at the end can tell whether the
    // failed one has left anything.
    std::filesystem::remove(path);
    settings.colourSpace = ColourSpace::Rgb;
    // PDF/X-1a allows no RGB. The writer refuses, and that has to reach the caller as an
    // exception.
    EXPECT_THROW(Publish(page), CPDFException);
    try {
        device->Close();
    } catch (const CPDFException& failure) {
        // Room for 26 letters and the closing zero. The text is longer and must be cut: 21 letters
        // for the first line, two line breaks and "The" fill the buffer exactly.
        char16_t message[27];
        failure.GetErrorMessage(message, std::size(message));
        EXPECT_EQ(CString(message), u"Failed to create PDF:\n\nThe");
    }
    EXPECT_FALSE(std::filesystem::exists(path));
}

TEST_F(Pages, HiddenLayersAreWrittenOnlyWhereTheyCanStayHidden) {
    MixedPage shown, hidden;
    shown.AddBox({0, 0, 50, 50}, RGB(255, 0, 0));
    hidden.AddBox({50, 0, 100, 50}, RGB(0, 0, 255));
    // Layers came with PDF 1.5. In the other versions a hidden one could not stay hidden, so its
    // content has to be left out altogether.
    for (const auto& [version, recorded] : {std::pair{PDFSettings::Pdf14, true},
                                            {PDFSettings::Pdf15, true},
                                            {PDFSettings::Pdf14, false},
                                            {PDFSettings::PdfX3, false},
                                            {PDFSettings::Pdf15, false}}) {
        settings.pdfVersion = version;
        if (recorded)
            PublishTree([&](IRenderTarget& target) {
                for (const MixedPage* layer : {&hidden, &shown, &hidden}) {
                    target.PushLayer(u"Layer", layer == &shown, true);
                    layer->Draw(target);
                    target.PopLayer();
                }
            });
        else
            Publish([&](CRenderContext& context) { // a host that ends what has begun
                for (MixedPage* layer : {&hidden, &shown, &hidden}) {
                    // The context may refuse to begin a layer, and then it must not be ended. The
                    // layer within is begun and ended before the content, so it checks that
                    // nesting leaves the outer one in force.
                    const bool begun = context.BeginLayer(u"Layer", layer == &shown, true);
                    if (layer == &hidden && context.BeginLayer(u"Within", true, true))
                        context.EndLayer();
                    layer->Render(&context);
                    if (begun)
                        context.EndLayer();
                }
            });
        EXPECT_EQ(ColourAt(*Poppler(), 25, 25), RGB(255, 0, 0));
        EXPECT_EQ(ColourAt(*Poppler(), 75, 25), 0xFFFFFFu);
        // Layers of the same name and state are written once. The tree has a hidden and a visible
        // "Layer", which makes two; the context adds "Within" and has three.
        EXPECT_EQ(CountOf(Source(), "/Type /OCG"), version != PDFSettings::Pdf15 ? 0 : recorded ? 2 : 3);
        // The blue is in the hidden layer only, so its colour operator may be in the file just
        // where the version can hide it.
        EXPECT_EQ(CountOf(Source(), "0 0 1 rg") > 0, version == PDFSettings::Pdf15);
    }

    // An error that is reported to the visitor stops the page and leaves one warning. It is tried
    // on the device of the last writing, whose list was still empty.
    PDFRenderTreeVisitor visitor(device.get());
    visitor.OnError(1);
    EXPECT_TRUE(visitor.IsAborting());
    EXPECT_THAT(device->GetOutputWarnings(),
                testing::ElementsAre(u"An error occurred and rendering of this page was abandoned"));
}

TEST_F(Pages, AHiddenLayerStaysOutOfWhatIsFlattenedAboveIt) {
    MixedPage hidden, above;
    hidden.AddBox({0, 0, 100, 50}, RGB(0, 0, 255));
    // The hidden layer has something translucent too, so it asks for flattening by itself. That
    // must neither bring it onto the page nor mix it into what is flattened above it.
    hidden.AddBox({0, 0, 20, 50}, 0, 128);
    above.AddOval({0, 0, 100, 50}, RGB(255, 0, 0), 128);
    settings.transparency = Transparency::Mask;
    // Half of red on white paper is 255 in red and 127 in green. Had the blue box been part of the
    // background, red would be near 127 as well.
    const auto expectPink = [&](const char* road) {
        const COLORREF seen = ColourAt(*Poppler(), 50, 25);
        EXPECT_NEAR(RedOf(seen), 255, 2) << road;
        EXPECT_NEAR(GreenOf(seen), 127, 2) << road;
    };
    for (const auto version : {PDFSettings::Pdf15, PDFSettings::Pdf14}) {
        settings.pdfVersion = version;
        Publish([&](CRenderContext& context) {
            context.BeginLayer(u"Drafts", false, true);
            hidden.Render(&context);
            context.EndLayer();
            above.Render(&context);
        });
        expectPink("context");
    }
    // The last case turns the whole page into one bitmap, so there is no layer left in which the
    // drafts could hide. They have to be skipped when the bitmap is drawn.
    for (const auto& [version, asBitmap] :
         {std::pair{PDFSettings::Pdf15, false}, {PDFSettings::PdfX3, false}, {PDFSettings::Pdf15, true}}) {
        settings.pdfVersion   = version;
        settings.pageAsBitmap = asBitmap;
        PublishTree([&](IRenderTarget& target) {
            target.PushLayer(u"Drafts", false, true);
            hidden.Draw(target);
            target.PopLayer();
            above.Draw(target);
        });
        expectPink("tree");
    }
}

TEST_F(Pages, APictureOfATreeKeepsItsBrushInAnotherColourSpace) {
    CCMYKColour gold(MakeKymc(0, 40, 200, 10), u"Gold");
    gold.SetIsSpotColour(true);
    const auto multiplied = MakePtr<CFillNone>();
    multiplied->SetBlendMode(Fill::Multiply);
    MixedPage page;
    page.AddPicture({0, 0, 80, 60}, MixedPage::MakePicture(24)).brush = MakePtr<CGDIBrush>(&gold);
    // Two brushes that mean more than a colour: a spot ink and a blend mode. Converting the pixels
    // of the picture to CMYK must not replace the brush, so the file is searched for both names.
    page.AddPicture({100, 0, 180, 60}, MixedPage::MakePicture(24)).brush =
        MakePtr<CGDIBrush>(multiplied.get(), nullptr);
    settings.colourSpace      = ColourSpace::Cmyk;
    settings.retainSpotColour = true;
    PublishTree([&](IRenderTarget& target) { page.Draw(target); });
    for (const char* name : {"/Gold", "/Multiply"})
        EXPECT_GT(CountOf(Source(), name), 0) << name;

    page.items.clear();
    page.AddPicture({0, 0, 80, 60},
                    Filled(MakePtr<CCMYKBitmap>(), 32, Kernel::ColourOrder::Cmyk, 0x0A3C78C8));
    settings.colourSpace = ColourSpace::Spot;
    PublishTree([&](IRenderTarget& target) { page.Draw(target); });
    // The picture covers 80 x 60 of 400 x 300 points, which is 0.04 of the page. All of that has
    // to be black ink, although the picture itself is in CMYK.
    EXPECT_THAT(Ask("gs -q -dSAFER -sDEVICE=inkcov -o - %s"),
                testing::ContainsRegex("^ *0.00000 +0.00000 +0.00000 +0.0[1-9]"));
}

TEST_F(Pages, PicturesKeepTheirPixelsForThePress) {
    // Four kinds of pixels that are easily turned into something larger: one bit, a palette, plain
    // grey and a palette with a transparent entry. Each has to keep its size, and the first its
    // single bit.
    const auto    lines = MixedPage::MakePicture(24), keyed = MixedPage::MakePicture(8);
    const RGBQUAD blackAndWhite[] = {TovixPixels::ToQuad(0), TovixPixels::ToQuad(0xFFFFFF)};
    ASSERT_TRUE(lines->SetColourDepth(1, blackAndWhite));
    keyed->SetTransparentColour(PALETTEINDEX(100));
    MixedPage page;
    page.AddPicture({0, 0, 80, 60}, lines);
    page.AddPicture({100, 0, 180, 60}, MixedPage::MakePicture(8));
    page.AddPicture({200, 0, 280, 60}, Filled(MakePtr<CMonoBitmap>(), 8, Kernel::ColourOrder::Grey, 64));
    page.AddPicture({300, 0, 380, 60}, keyed);
    // Prints the amount of each ink, rounded to one decimal. The doubled percent signs are for
    // awk, as Ask fills in the path like a format.
    const std::string inks = "gs -q -dSAFER -sDEVICE=ink_cov -o - %s |"
                             "awk '{printf \"%%.1f %%.1f %%.1f %%.1f\", $1, $2, $3, $4}'";
    settings.transparency  = Transparency::Mask;
    for (const auto& [version, space] :
         {std::pair(PDFSettings::PdfX1a, ColourSpace::Cmyk), {PDFSettings::PdfX3, ColourSpace::Rgb}}) {
        settings.pdfVersion  = version;
        settings.colourSpace = space;
        Publish([&](CRenderContext& context) {
            context.SetBitmapSmoothing(RC_BitmapSmoothing::Smooth); // as the page draws on targets
            page.Render(&context);
        });
        const std::string direct = Ask(inks);
        EXPECT_THAT(Ask("pdfimages -list %s"), HasSubstr("image 160 120 gray 1 1 "));
        PublishTree([&](IRenderTarget& target) { page.Draw(target); });
        // The context's file sets the measure, and the tree has to use the same amount of every
        // ink. A picture that went through RGB on one of the roads would have its black split over
        // the inks.
        EXPECT_EQ(Ask(inks), direct);
        EXPECT_THAT(Ask("pdfimages -list %s"), HasSubstr("image 160 120 gray 1 1 "));
        EXPECT_EQ(Ask("pdfimages -list %s | awk '$3 == \"image\" {print $4 \"x\" $5}'"),
                  "160x120 160x120 16x16 160x120 ");
    }
}

TEST_F(Pages, APictureOfATreeKeepsItsTransparentColourInInks) {
    // Every pixel has the colour that counts as transparent, so nothing of the picture may show.
    // The comparison with that colour belongs before the conversion to inks, for the converted
    // pixels no longer have its RGB value.
    const auto keyed = Filled(MakePtr<CLtBitmap>(), 24, Kernel::ColourOrder::Bgr, 0);
    keyed->SetTransparentColour(RGB(0, 0, 0));
    MixedPage page;
    page.AddPicture({0, 0, 80, 60}, keyed);
    settings.colourSpace = ColourSpace::Cmyk;
    PublishTree([&](IRenderTarget& target) { page.Draw(target); });
    EXPECT_EQ(ColourAt(*Poppler(), 40, 30), 0xFFFFFFu);
}

TEST_F(Pages, PicturesAreReducedMaskedAndStripped) {
    // Draws one bitmap straight on the device, on a page of just its size, and returns the list of
    // pictures. At 160 x 120 points a pixel is a point, so the files can be compared with the
    // bitmap by position.
    const auto place = [&](const CBitmap& bitmap, const T2DLtGeneral& transform = {}) {
        Open();
        device->BeginPage(Points(0, 0, 160, 120));
        EXPECT_TRUE(
            device->DrawBitmap(&bitmap, Points(0, 0, 160, 120), transform, CGDIBrush::GetNull(), nullptr));
        Close();
        return Ask("pdfimages -list %s");
    };
    const auto photo = MixedPage::MakePicture(24), veil = MixedPage::MakePicture(32),
               keyed = MixedPage::MakePicture(8);
    // The upper left quarter gets palette entry 7, which then becomes the transparent one. Point
    // (40, 30) lies in it and must be paper, and (120, 30) beside it has to keep its grey.
    for (int y = 0; y < 60; ++y)
        memset(keyed->GetView().Row(y), 7, 80);
    keyed->SetTransparentColour(PALETTEINDEX(7));
    ASSERT_TRUE(keyed->IsTransparent());

    EXPECT_THAT(place(*veil), HasSubstr("smask 160 120 gray 1 8"));
    EXPECT_THAT(place(*keyed), HasSubstr(" mask 160 120 - 1 1"));
    EXPECT_EQ(ColourAt(*Poppler(), 40, 30), 0xFFFFFFu);
    // The bytes are 0, 0, 0, 0x80: black with the same half opacity in every pixel. A mask that is
    // even all over can be given as one number, so none should be in the file, and the page shows
    // 127.
    const auto flat = Filled(MakePtr<CLtBitmap>(), 32, Kernel::ColourOrder::Bgr, 0x80000000);
    flat->SetTransparent(true);
    EXPECT_THAT(place(*flat), Not(HasSubstr("mask")));
    EXPECT_NEAR(BYTE(ColourAt(*Poppler(), 40, 30)), 127, 1);

    settings.transparency = Transparency::Strip;
    EXPECT_THAT(place(*keyed), AllOf(HasSubstr("1 1 image"), Not(HasSubstr("mask"))));
    EXPECT_EQ(ColourAt(*Poppler(), 40, 30), 0xFFFFFFu);
    EXPECT_NEAR(BYTE(ColourAt(*Poppler(), 120, 30)), BYTE(ColourAt(*keyed, 120, 30)), 2);

    // At 18 dpi the 160 x 120 points need 40 x 30 pixels.
    settings.images[PDFSettings::Colour] = {PDFImageSettings::Zip, 9, true, 18};
    EXPECT_THAT(place(*photo), AllOf(HasSubstr("image 40 30 rgb"), Not(HasSubstr("mask"))));
    for (const CPoint point : {CPoint(1, 1), CPoint(100, 80), CPoint(158, 118)})
        EXPECT_NEAR(BYTE(ColourAt(*Poppler(), point.x, point.y)), BYTE(ColourAt(*photo, point.x, point.y)),
                    4);
    // Enlarged five times, the picture has 160 pixels on 800 points, which is 14.4 dpi. That is
    // below the 18 asked for, so nothing is taken away.
    EXPECT_THAT(place(*photo, T2DLtScale(5)), HasSubstr("image 160 120 rgb"));

    // Across it has 160 pixels on 160 points, or 72 dpi, and down 120 on 60, or 144; the lower
    // value is told. The second picture has 720 dpi and stays without a warning. The name comes
    // without its folder.
    device->CheckBitmapWarnings(photo.get(), u"/photos/sea.jpg", Points(0, 0, 160, 60), {});
    device->CheckBitmapWarnings(photo.get(), u"fine.jpg", Points(0, 0, 16, 12), {});
    EXPECT_THAT(
        device->GetOutputWarnings(),
        testing::ElementsAre(testing::ResultOf(
            ToUtf8, testing::StartsWith(
                        "Image \"sea.jpg\" effective resolution is 72 DPI, which is below 200 DPI.\r\n"))));
}

TEST_F(Pages, BlackAndWhiteIsReducedOnlyWhereThatTakesFewerBytes) {
    constexpr int    side = 1200; // pixels, in two inches
    const CRGBColour red(0x0000FF);
    const CGDIBrush  recolouring(&red, 255);
    const RGBQUAD    colours[] = {{255, 255, 255}, {0, 0, 0}};
    // The generator starts from its default seed, so the patterns are the same on each run and the
    // sizes can be relied on.
    std::minstd_rand random;
    BYTE             shapes[1 << 14];
    std::ranges::generate(shapes, [&] { return BYTE(random() >> 8 & 1); });
    for (const bool isScreened : {false, true})
        for (const bool isTransparent : {false, true})
            for (const CGDIBrush* brush : {CGDIBrush::GetNull(), &recolouring}) {
                const auto drawing = MakePtr<CLtBitmap>(side, side, 1, Kernel::ColourOrder::Bgr);
                drawing->SetPalette(colours, 2, 0);
                for (int y = 0; y < side; ++y)
                    for (int x = 0; x < side; ++x) {
                        // Screened pixels are random one by one, which packs badly. Shapes are
                        // slanting blocks, 11 pixels wide and 37 high, each with one random value.
                        // The index stays inside the table: at most (1598 / 11) x 64 + 32 = 9312
                        // of 16,384.
                        const bool dark =
                            isScreened ? random() >> 8 & 1 : shapes[(x + y / 3) / 11 * 64 + y / 37];
                        // Eight pixels share a byte, the leftmost in the highest bit: pixel 10 is
                        // bit 5 of byte 1. The bit is added to what is there, so the bitmap has to
                        // start out as zeros.
                        drawing->GetView().Row(y)[x / 8] |= BYTE(dark << (7 - x % 8));
                    }
                if (isTransparent)
                    drawing->SetTransparentColour(PALETTEINDEX(0));
                uintmax_t bytes[2];
                for (const bool reduced : {false, true}) {
                    // The drawing has 600 dpi. The screen may go down to 200 and the shapes to
                    // 400, both of which would be real reductions.
                    settings.images[PDFSettings::Mono] = {PDFImageSettings::Ccitt, 9, reduced,
                                                          isScreened ? 200 : 400};
                    Open();
                    device->BeginPage(Points(0, 0, 144, 144));
                    EXPECT_TRUE(
                        device->DrawBitmap(drawing.get(), Points(0, 0, 144, 144), {}, brush, nullptr));
                    Close();
                    bytes[reduced] = std::filesystem::file_size(path);
                }
                // The second file is the one that was allowed to shrink, and it may not be larger
                // than the first. For the screen it must be smaller; for the shapes the sizes must
                // be equal, which shows that the original was kept.
                EXPECT_LE(bytes[1], bytes[0]) << isScreened << isTransparent << brush->IsNone();
                EXPECT_EQ(bytes[1] < bytes[0], isScreened) << isTransparent << brush->IsNone();
            }
}

// Masks of one bit, and strips, would have all of a thin stroke or nothing.
TEST_F(Pages, ThinStrokesStayInAPictureThatIsMadeSmaller) {
    // A stroke of 2 pixels at 600 dpi is a third of a pixel once the picture is reduced to 100
    // dpi. Choosing one pixel in six would drop some strokes and thicken others.
    constexpr int side = 1200, step = 20, stroke = 2; // pixels, in two inches
    const RGBQUAD colours[] = {{255, 255, 255}, {0, 0, 0}};
    for (PDFImageSettings& images : settings.images)
        images = {PDFImageSettings::Zip, 9, true, 100};
    for (const auto& [method, depth] :
         {std::pair{Transparency::Mask, 1}, {Transparency::Mask, 32}, {Transparency::Strip, 1}}) {
        const auto lines = MakePtr<CLtBitmap>(side, side, depth, Kernel::ColourOrder::Bgr);
        if (depth == 1) {
            lines->SetPalette(colours, 2, 0);
            lines->SetTransparentColour(PALETTEINDEX(0));
        }
        for (int y = 0; y < side; ++y)
            for (int x = 0; x < side; ++x) {
                BYTE* const row = lines->GetView().Row(y);
                if (const bool dark = x % step < stroke; depth == 1)
                    row[x / 8] |= BYTE(dark << (7 - x % 8));
                else
                    row[4 * x] = BYTE(x / 5), row[4 * x + 1] = BYTE(y / 5), row[4 * x + 3] = BYTE(-dark);
            }
        lines->SetTransparent(true);

        settings.transparency = method;
        Open();
        device->BeginPage(Points(0, 0, 144, 144));
        EXPECT_TRUE(
            device->DrawBitmap(lines.get(), Points(0, 0, 144, 144), {}, CGDIBrush::GetNull(), nullptr));
        Close();
        const auto look = Look();
        Show(*look, FormatA("pdf-strokes-%d-%d", int(method), depth));
        double red = 0;
        // The mean of the red channel over the whole page. Strokes cover 2 of 20 pixels, so a
        // tenth is missing from white: 255 - 25.5 = 229.5. The varying blue and green do not enter
        // into it.
        for (int y = 0; y < 144; ++y)
            for (int x = 0; x < 144; ++x)
                red += BYTE(ColourAt(*look, x, y)) / 144. / 144;
        EXPECT_NEAR(red, 255 - 255. * stroke / step, 5) << int(method) << " " << depth;
    }
}

// Readers reduce a picture and its mask apart.
TEST_F(Pages, NothingThatIsHiddenShowsAroundACutOut) {
    const CSize size(600, 600);
    // The edges lie at 101 and 499, not on multiples of the usual block sizes. When the picture is
    // reduced, some blocks therefore hold shown and hidden pixels together, which is where the
    // hidden colour could leak.
    const CRect middle(101, 101, 499, 499);
    const auto  veiled = MakePtr<CLtBitmap>(size, 32), keyed = MakePtr<CLtBitmap>(size, 24);
    const auto  inks = MakePtr<CCMYKBitmap>(size.cx, size.cy, 40);
    veiled->Clear(0);
    veiled->Clear(0xFFFFFFFF, &middle);
    veiled->SetTransparent(true);
    keyed->Clear(0x00FF00);
    keyed->Clear(0xFFFFFF, &middle);
    keyed->SetTransparentColour(RGB(0, 255, 0));
    for (int y = 0; y < size.cy; ++y)
        for (int x = 0; x < size.cx; ++x) {
            const bool shows = middle.PtInRect({x, y});
            // Four inks and then the alpha: shown pixels have no ink and full alpha, hidden ones
            // full black and none.
            const BYTE pixel[]{0, 0, 0, BYTE(shows ? 0 : 255), BYTE(shows ? 255 : 0)};
            std::ranges::copy(pixel, inks->GetView().Row(y) + 5 * x);
        }
    inks->SetTransparent(true);

    for (const auto version : {PDFSettings::Pdf13, PDFSettings::Pdf15})
        for (const bool reduced : {false, true}) {
            settings.pdfVersion                             = version;
            settings.images[PDFSettings::Colour].downsample = reduced;
            Publish([&](CRenderContext& page) {
                int left = 5;
                for (const Kernel::CPtr<CBitmap>& picture :
                     {Kernel::CPtr<CBitmap>(veiled), Kernel::CPtr<CBitmap>(keyed),
                      Kernel::CPtr<CBitmap>(inks)})
                    page.DrawBitmap(picture.get(), Points(left, 5, left + 60, 65)), left += 65;
            });
            const auto seen    = Poppler(150);
            int        darkest = 255;
            // What is shown is white and so is the paper, so the darkest channel of the whole page
            // should be close to 255. A rim of the hidden black or green would pull it down.
            for (const auto colour : ColoursOf(*seen))
                darkest =
                    std::min({darkest, int(BYTE(colour)), int(BYTE(colour >> 8)), int(BYTE(colour >> 16))});
            EXPECT_GE(darkest, 250) << version << reduced;
        }
}

TEST_F(Pages, AFineGrainedPictureInAShapeIsAveraged) {
    const auto picture = MakePtr<CLtBitmap>(CSize(900, 900), 24);
    // A chessboard of single pixels, 900 on 80 points. A reader at 300 dpi has 333 pixels for
    // them, and picking single ones would give stripes of black and white where an even grey is
    // right.
    for (int y = 0; y < 900; ++y)
        for (int x = 0; x < 900; ++x)
            memset(picture->GetView().Row(y) + 3 * x, (x + y) % 2 ? 255 : 0, 3);
    CFillBitmap stretched, tiled;
    // One fill is stretched over the shape, the other repeats in tiles of 40 points, so the same
    // picture has to be averaged at two sizes.
    stretched.SetControlsForNonTiling(T2DDblRect(Points(10, 10, 90, 90)));
    tiled.SetControlsForTiling({150'000, 50'000}, {190'000, 50'000}, {150'000, 10'000});
    Publish([&](CRenderContext& page) {
        for (CFillBitmap* const fill : {&stretched, &tiled}) {
            fill->SetBitmapForFill(picture);
            const CBrushSession brush(&page, fill, CTransparency::GetNull());
            page.Rectangle(fill == &tiled ? Points(110, 10, 190, 90) : Points(10, 10, 90, 90));
        }
    });
    const auto seen = Poppler(300);
    for (const int left : {20, 120})
        for (int i = 0; i < 250; ++i)
            EXPECT_NEAR(BYTE(ColourAt(*seen, left * 300 / 72 + i, 90 + i)), 127, 40) << left << " " << i;
}

TEST_F(Pages, APhotographIsCoarserOnTheWebAndTheShapeThatItFillsIsSharp) {
    const auto photo = MakePtr<CLtBitmap>(CSize(300, 200), 24);
    photo->Clear(RGB(0, 0, 0));
    CFillBitmap fill;
    fill.SetBitmapForFill(photo);
    fill.SetControlsForNonTiling(T2DDblRect(MixedPage::paper));
    const CGDIBrush inside(&fill, nullptr);
    const CGDIPen   line(&fill, MakePtr<CLineStyleSolid>(12'000.0).get());
    const CGDIFont  font(u"Liberation Sans", -90'000);
    settings = PDFSettings(true);
    PublishTree([&](IRenderTarget& target) {
        target.DrawEllipse(Points(20, 20, 180, 120), &inside, nullptr, 0, 36000);
        target.DrawTextPos(CPoint(20'000, 220'000), u"OS", {}, &inside, nullptr, &font, nullptr, 0, false);
        target.DrawEllipse(Points(220, 20, 380, 120), nullptr, &line, 0, 36000);
    });
    // The photograph is plain black, so grey can come only from the edges of the shapes. If a
    // shape were drawn into the coarse picture, its edge would be as broad as the picture's
    // pixels, and the count of greys would rise far above the limit.
    int black = 0, grey = 0;
    for (const TovixPixels::Colour32 colour : ColoursOf(*Poppler(600))) {
        black += BYTE(colour) < 30;
        grey += BYTE(colour) >= 30 && BYTE(colour) < 225;
    }
    EXPECT_GT(black, 1'000'000);
    EXPECT_LT(grey, 30'000); // a pixel along each edge
}

TEST_F(Pages, AResourcesJpegIsPassedOnWhileItShowsTheSame) {
    const Filters filters;
    test::Run("convert -size 160x120 -seed 1 plasma: -quality 50 " + folder.Path("photo.jpg"));
    const auto resource = MakePtr<BitmapResource>();
    ASSERT_TRUE(resource->Create(TCFileName(folder.Name("photo.jpg")), true, nullptr));
    // Takes the picture out of the file again without decoding it and compares it byte for byte
    // with the original. The copy is removed after a match, so that the next call cannot find it
    // again.
    const auto isPassedOn = [&] {
        Publish([&](CRenderContext& context) {
            context.DrawBitmapResource(resource.get(), Points(0, 0, 160, 120));
        });
        Ask("pdfimages -j %s " + folder.Path("i"));
        return test::Run(FormatA("cd %s && cmp photo.jpg i-000.jpg && rm i-000.jpg", folder.Path())).status ==
               0;
    };
    resource->SetIgnoreICCProfile(true);
    EXPECT_TRUE(isPassedOn());
    settings.pdfVersion = PDFSettings::PdfX3;
    // The same picture in PDF/X-3 is not passed on as it came. Going back to PDF 1.5 afterwards
    // makes sure that the last check is about the rotation alone.
    EXPECT_FALSE(isPassedOn());
    settings.pdfVersion = PDFSettings::Pdf15;
    // Two turns to the left keep the size of 160 x 120 but put the picture upside down. The
    // original bytes would show it the wrong way round, and comparing sizes would not notice.
    resource->ExifRotateLeft();
    resource->ExifRotateLeft();
    EXPECT_FALSE(isPassedOn());
}

TEST_F(Pages, PicturesThatLeaveTheirInksByAPlainFormulaAreLoggedOnceForAPage) {
    const CCMYKBitmap picture(20, 20, 32);
    const CRect       places[] = {Points(0, 0, 20, 20), Points(30, 0, 50, 20), Points(60, 0, 80, 20)};
    TreeRenderTarget  recorder;
    // Recorded once and played in each round, so the tree must not remember that its pictures were
    // already reported.
    recorder.BeginDraw();
    for (const CRect& place : places)
        recorder.DrawBitmap(&picture, place, nullptr, nullptr, RenderTargetBitmapQuality::Nearest);
    recorder.EndDraw();
    for (const auto space : {ColourSpace::Rgb, ColourSpace::Native})
        for (const bool recorded : {false, true}) {
            int              told = 0;
            // Declared after the counter, so it runs before the counter is gone and the log never
            // writes to a dead variable.
            const AtScopeEnd quiet([] { Host().log = nullptr; });
            Host().log = [&](std::string_view line) { told += line.find("plain formula") != line.npos; };
            settings.colourSpace = space;
            if (recorded) {
                Open();
                device->BeginPage(MixedPage::paper);
                PDFRenderTreeVisitor(device.get()).Render(recorder.GetTree());
                device->EndPage();
                Close();
            } else {
                Publish([&](CRenderContext& context) {
                    for (const CRect& place : places)
                        context.DrawBitmap(&picture, place);
                });
            }
            // Three pictures on a page are told once when they have to leave their inks for RGB,
            // and not at all when they may stay in them.
            EXPECT_EQ(told, space == ColourSpace::Rgb) << recorded;
        }
}

TEST_F(Pages, InksOfAPlainFormulaAreLoggedOnce) {
    settings.colourSpace = ColourSpace::Cmyk;
    MixedPage        content;
    TreeRenderTarget recorder;
    recorder.BeginDraw();
    recorder.EndDraw();
    for (const bool recorded : {false, true}) {
        int told   = 0;
        Host().log = [&](std::string_view line) { told += line.find("plain formula") != line.npos; };
        // The device is opened by hand, because two pages have to go into one document.
        device     = std::make_unique<CPDFDevice>(&settings);
        device->Open(FromUtf8(path));
        for (int page = 0; page < 2; ++page) {
            device->BeginPage(MixedPage::paper);
            if (recorded) {
                PDFRenderTreeVisitor(device.get()).Render(recorder.GetTree());
            } else {
                // Each page has a context of its own, and still there may be just one message for
                // the file. What was already told therefore cannot be remembered in the context
                // alone.
                CPdfRC context(RC_ColourOrder::Cmyk);
                context.SetPDFSettings(&settings);
                context.Create(MixedPage::paper, device->GetHandle());
                context.Render(&content);
            }
            device->EndPage();
        }
        Close();
        Host().log = nullptr;
        EXPECT_EQ(told, 1) << recorded;
    }
}

TEST_F(Pages, ProfilesComeFromTheColourManager) {
    struct Manager : IColourManager {
        CString                                 inks;
        bool                                    IsCMYKDocument() const override { return true; }
        Kernel::CPtr<const CGDIColourTransform> GetWorkingTransform(bool           cmyk,
                                                                    const CString& profile) const override {
            const auto transform = MakePtr<CGDIColourTransform>();
            // A profile that is asked for by name goes first. Without one it is the ink profile
            // that the test has chosen, or sRGB for colours of the screen.
            transform->SetDestinationProfile(!profile.empty() ? profile : cmyk ? inks : u"sRGB.icc", cmyk);
            return transform;
        }
    } manager;
    // The manager is handed over before the file is opened, since the profiles are decided then.
    // The return value is the text of the file, in which the tests look for the names of the
    // spaces.
    const auto publish = [&](const CString& inks) {
        manager.inks = inks;
        device       = std::make_unique<CPDFDevice>(&settings);
        device->SetColourManager(&manager, true);
        settings.OnPreOpen(device.get());
        device->Open(FromUtf8(path));
        device->BeginPage(MixedPage::paper);
        Close();
        return Source();
    };
    settings.colourSpace           = ColourSpace::Native;
    settings.includeColourProfiles = true;
    EXPECT_THAT(publish(u"default_cmyk.icc"),
                AllOf(HasSubstr("/DefaultRGB"), HasSubstr("/DefaultCMYK"), Not(HasSubstr("/OutputIntents"))));
    settings.pdfVersion = PDFSettings::PdfX1;
    // For PDF/X the ink profile becomes the output intent instead of a default space. A profile of
    // a known printing condition is given by its identifier, FOGRA39, and one that is unknown is
    // embedded.
    EXPECT_THAT(publish(u"default_cmyk.icc"),
                AllOf(HasSubstr("/DestOutputProfile"), Not(HasSubstr("/DefaultCMYK"))));
    EXPECT_THAT(publish(u"CoatedFOGRA39.icc"), HasSubstr("/OutputConditionIdentifier (FOGRA39)"));
    // One profile does not exist and the other is not for inks. In both cases the export has to
    // fail.
    for (const char16_t* const noPress : {u"missing.icc", u"sRGB.icc"}) {
        settings.outputIntent = noPress;
        EXPECT_THROW(publish(u"default_cmyk.icc"), CPDFException)
            << "it would claim a press that it is not for";
    }
}

// A manager with fixed profiles, for tests that compare colours between pages. Both the source and
// the destination profiles are set, so nothing depends on the settings of the machine.
struct Colours : IColourManager {
    bool                                    IsCMYKDocument() const override { return false; }
    Kernel::CPtr<const CGDIColourTransform> GetWorkingTransform(bool cmyk, const CString&) const override {
        const auto transform = MakePtr<CGDIColourTransform>();
        transform->SetLogColSpaceRgb(u"sRGB.icc");
        transform->SetLogColSpaceCmyk(u"default_cmyk.icc");
        transform->SetDestinationProfile(cmyk ? u"default_cmyk.icc" : u"sRGB.icc", cmyk);
        return transform;
    }
};

TEST_F(Pages, AColourHasOneGreyOnEveryPageAndRoad) {
    const Colours colours;
    manager = &colours;
    const CCMYKColour black(MakeKymc(0, 0, 0, 255)), brick(MakeKymc(0, 255, 230, 10));
    MixedPage         page;
    page.AddBox({0, 0, 50, 50}, 0).brush   = MakePtr<CGDIBrush>(&black);
    page.AddBox({50, 0, 100, 50}, 0).brush = MakePtr<CGDIBrush>(&brick);
    // The word is laid down as 00 FF E6 0A, which is magenta 255, yellow 230 and black 10. That is
    // the same brick as in the box before it, so greys 1 and 2 have to agree, and for the two reds
    // 3 and 4.
    page.AddPicture({100, 0, 150, 50},
                    Filled(MakePtr<CCMYKBitmap>(), 32, Kernel::ColourOrder::Cmyk, 0x0AE6FF00));
    page.AddBox({150, 0, 200, 50}, RGB(200, 30, 40));
    const auto red = MakePtr<CLtBitmap>(CSize(16, 16), 24);
    red->Clear(RGB(200, 30, 40));
    page.AddPicture({200, 0, 250, 50}, red);

    MixedPage crowded = page; // mostly in light, and blended
    // The translucent box lies below the row of samples but makes the page one that has to be
    // blended. The colours above it must not change because of that.
    crowded.AddBox({0, 100, 400, 300}, RGB(200, 30, 40), 128);
    for (const ColourSpace space : {ColourSpace::Grayscale, ColourSpace::Spot}) {
        settings.colourSpace = space;
        std::vector<int> greys;
        for (MixedPage* const each : {&page, &crowded})
            for (const bool recorded : {false, true}) {
                recorded ? PublishTree([&](IRenderTarget& target) { each->Draw(target); }) : Publish(*each);
                const auto seen = Look();
                for (int i = 0; i < 5; ++i) {
                    const int grey = GreenOf(ColourAt(*seen, 25 + 50 * i, 25));
                    greys.push_back(grey);
                    // The value is added first and then compared with the one that the first page
                    // on the first road gave for the same place. In that first round it is
                    // compared with itself.
                    EXPECT_NEAR(grey, greys[i], 1) << i << recorded << (each == &crowded) << int(space);
                }
                EXPECT_THAT(Source(), Not(HasSubstr("/DeviceRGB")));
                EXPECT_EQ(Source().find("/DeviceCMYK") == std::string::npos, space == ColourSpace::Grayscale);
            }
        EXPECT_LT(greys[0], 40);
        EXPECT_NEAR(greys[1], greys[2], 1);
        EXPECT_NEAR(greys[3], greys[4], 1);
    }
}

TEST_F(Pages, ASpotColourLooksAsTheSameColourBesideIt) {
    const Colours colours;
    manager                   = &colours;
    settings.retainSpotColour = true;
    CRGBColour  red(RGB(200, 30, 40)), spot(RGB(200, 30, 40), u"House Red");
    CCMYKColour signal(MakeKymc(0, 200, 180, 0)), ink(MakeKymc(0, 200, 180, 0), u"Signal");
    spot.SetIsSpotColour(true);
    ink.SetIsSpotColour(true);
    for (const bool embedded : {false, true}) {
        settings.includeColourProfiles = embedded;
        Publish([&](CRenderContext& page) {
            page.SetColourTransform(colours.GetWorkingTransform(false, {}).get());
            // The colours stand in pairs, first the plain one and then the spot colour with the
            // same values. Each is painted as a flat box and, below it, as a gradient that has the
            // same colour at both ends.
            const CColour* const pairs[] = {&red, &spot, &signal, &ink};
            for (int i = 0; i < 4; ++i) {
                CFillRadial round;
                round.Clear();
                round.Add(*pairs[i], 0);
                round.Add(*pairs[i], GradientEnd);
                const CBrushSession plain(&page, pairs[i]);
                page.Rectangle(Points(i * 100, 0, i * 100 + 80, 60));
                const CBrushSession shaded(&page, CGDIBrush(&round, nullptr));
                page.Rectangle(Points(i * 100, 100, i * 100 + 80, 160));
            }
        });
        const std::string png = folder.Path("seen.png");
        for (const std::string reader :
             {"pdftoppm -r 72 -png %s > ", "mutool draw -q -r 72 -F png -o - %s > "}) {
            Ask(reader + png);
            const auto seen = LoadPng(png);
            // The reference is the flat box of the plain colour: i / 2 x 200 + 40 gives 40 for the
            // first pair and 240 for the second. The shift picks one channel after the other, as a
            // difference could be in any of them.
            for (int i = 0; i < 4; ++i)
                for (const int y : {30, 130})
                    for (const int shift : {0, 8, 16})
                        EXPECT_NEAR(BYTE(ColourAt(*seen, i * 100 + 40, y) >> shift),
                                    BYTE(ColourAt(*seen, i / 2 * 200 + 40, 30) >> shift), 1)
                            << reader << i << " " << y << embedded;
        }
    }
}

TEST_F(Pages, ASpotColourHasAPlateWhateverItsName) {
    settings.retainSpotColour = true;
    settings.colourSpace      = ColourSpace::Cmyk;
    // In PDF "All" means every plate and "None" means no plate, and "Cyan" is a process ink. A
    // spot colour with such a name must still get a plate of its own, with full ink, and leave the
    // process cyan empty.
    for (const CString name : {u"All", u"None", u"Cyan"}) {
        CCMYKColour colour(MakeKymc(0, 200, 180, 0), name);
        colour.SetIsSpotColour(true);
        Publish([&](CRenderContext& context) {
            const CBrushSession brush(&context, &colour);
            context.Rectangle(MixedPage::paper);
        });
        Ask("gs -q -dSAFER -sDEVICE=tiffsep -r9 -o " + folder.Path("plate.tif") + " %s");
        for (const auto& [plate, ink] : {std::pair(ToUtf8(name) + "*spot*", "1"), {"Cyan?", "0"}})
            EXPECT_EQ(test::Run(FormatA("convert %s?%s.tif -format '%%[fx:round(1-mean)]' info:",
                                        folder.Path("plate"), plate))
                          .output,
                      ink)
                << plate;
    }
}

TEST_F(Pages, WhatBecomesAPictureKeepsItsSpotColours) {
    settings.retainSpotColour = true;
    std::vector<CCMYKColour> spots;
    for (const CString name : {u"Signal", u"Second", u"Third", u"Fourth", u"Fifth"}) {
        spots.emplace_back(MakeKymc(0, 200, 180, 0), name);
        spots.back().SetIsSpotColour(true);
    }
    // A gradient between four corners, with the spot colour in one and pure cyan in the other
    // three. In the middle each corner counts a quarter: 64 of the spot ink and 191 of cyan.
    const auto corners = MakePtr<CFillFourColour>();
    corners->Clear();
    corners->Add(spots[0], 0);
    for (int i = 1; i < 4; ++i)
        corners->Add(CCMYKColour(MakeKymc(255, 0, 0, 0)), i * GradientEnd / 3);
    corners->SetDefaultControls(Points(200, 0, 300, 100));

    const struct {
        int         version;
        ColourSpace space;
        size_t      colours, lost; // overlaid by something translucent
    } cases[] = {{PDFSettings::PdfX1a, ColourSpace::Cmyk, 1, 0},
                 {PDFSettings::PdfX1a, ColourSpace::Cmyk, 5, 1},
                 {PDFSettings::Pdf17, ColourSpace::Cmyk, 5, 0},
                 {PDFSettings::Pdf13, ColourSpace::Rgb, 1, 1}};
    for (const auto& item : cases)
        for (const bool recorded : {false, true}) {
            settings.pdfVersion  = item.version;
            settings.colourSpace = item.space;
            MixedPage page;
            // Each box starts 20 points below the one before, so the top strip shows the first
            // colour alone. That is where the samples at y = 10 are taken.
            for (size_t i = 0; i < item.colours; ++i)
                page.AddBox({0, int(i) * 20, 100, 100}, 0).brush = MakePtr<CGDIBrush>(&spots[i]);
            page.AddBox({50, 0, 150, 100}, 0, 128);
            if (item.lost == 0)
                page.AddBox({200, 0, 300, 100}, 0).brush = MakePtr<CGDIBrush>(corners.get(), nullptr);
            recorded ? PublishTree([&](IRenderTarget& target) { page.Draw(target); }) : Publish(page);
            EXPECT_EQ(warnings.size(), item.lost) << &item - cases << recorded;
            for (size_t i = 0; i < warnings.size(); ++i)
                EXPECT_THAT(ToUtf8(warnings[i]),
                            HasSubstr(ToUtf8(spots[item.colours - item.lost + i].GetName())));
            if (item.lost > 0)
                continue;
            Separate();
            const auto signal = GetPlate("Signal"), cyan = GetPlate("Cyan"), black = GetPlate("Black");
            EXPECT_EQ(InkAt(*signal, 25, 10), 255);
            // Black of opacity 128 covers half: 127 of the spot ink are left and 128 of black are
            // added. The sample at 25 lies outside the black and keeps its full ink.
            EXPECT_NEAR(InkAt(*signal, 75, 10), 127, 2);
            EXPECT_NEAR(InkAt(*black, 75, 10), 128, 2);
            EXPECT_NEAR(InkAt(*signal, 250, 50), 64, 4);
            EXPECT_NEAR(InkAt(*cyan, 250, 50), 191, 4);
        }
}

TEST_F(Pages, WhatIsRegisteredStandsOnTheSpotPlatesOfFlattenedAreasToo) {
    settings.retainSpotColour = true;
    settings.colourSpace      = ColourSpace::Cmyk;
    settings.pdfVersion       = PDFSettings::PdfX1a;
    CCMYKColour spot(MakeKymc(220, 0, 110, 0), u"Lagoon");
    spot.SetIsSpotColour(true);
    const CRegistrationColour everywhere;
    MixedPage                 page;
    // This box has the single task of bringing the spot ink into the file. It does not touch the
    // registered area, which must be on that plate nevertheless.
    page.AddBox({0, 0, 20, 50}, 0).brush    = MakePtr<CGDIBrush>(&spot);
    page.AddBox({100, 0, 150, 50}, 0).brush = MakePtr<CGDIBrush>(&everywhere);
    page.AddBox({110, 10, 140, 40}, RGB(255, 255, 0), 64);
    for (const bool recorded : {false, true}) {
        recorded ? PublishTree([&](IRenderTarget& target) { page.Draw(target); }) : Publish(page);
        Separate();
        for (const char* const name : {"Lagoon", "Cyan", "Black"}) {
            const auto plate = GetPlate(name);
            // Yellow with an opacity of 64 takes a quarter of what lies below: 255 - 64 = 191, on
            // the spot plate as on the others. At x = 105 nothing covers the area, and it stays at
            // 255.
            EXPECT_NEAR(InkAt(*plate, 125, 25), 191, 2) << name << recorded;
            EXPECT_EQ(InkAt(*plate, 105, 25), 255) << name << recorded;
        }
    }
}

// One that is flattened beside a blend background, and one that shows where that is erased
TEST_F(Pages, BlendBackgroundsLeaveSpotPlatesAlone) {
    settings.retainSpotColour = true;
    settings.colourSpace      = ColourSpace::Cmyk;
    CCMYKColour solid(MakeKymc(220, 0, 110, 0), u"Lagoon"), tint(MakeKymc(220, 0, 110, 0), u"Lagoon", 80);
    solid.SetIsSpotColour(true);
    tint.SetIsSpotColour(true);
    CFillSolid multiplied(tint), hole;
    multiplied.SetBlendMode(Fill::Multiply);
    hole.SetBlendMode(Fill::Erase);
    for (const int version : {PDFSettings::Pdf13, PDFSettings::Pdf14}) {
        settings.pdfVersion = version;
        Publish([&](CRenderContext& context) {
            const auto fill = [&](const CGDIBrush& paint, const CRect& box) {
                const CBrushSession brush(&context, paint);
                context.Rectangle(box);
            };
            // A multiplied tint of 80 has a fifth of the ink, which is 51. In PDF 1.3 it has to be
            // flattened, and this happens beside the blend background.
            fill(CGDIBrush(&multiplied, nullptr), Points(0, 0, 50, 50));
            fill(CGDIBrush(&solid), Points(100, 0, 150, 50));
            context.PushBlendBackground({});
            fill(CGDIBrush(RGB(255, 255, 0)), Points(100, 0, 150, 50));
            // The yellow covers the spot colour, and the hole is erased from the yellow only.
            // Inside it the full spot ink must show again, and no yellow may be left.
            fill(CGDIBrush(&hole, nullptr), Points(110, 10, 140, 40));
            context.PopBlendBackground(false);
        });
        Separate();
        const auto lagoon = GetPlate("Lagoon"), yellow = GetPlate("Yellow");
        EXPECT_NEAR(InkAt(*lagoon, 25, 25), 51, 1) << version;
        EXPECT_EQ(InkAt(*lagoon, 125, 25), 255) << version;
        EXPECT_EQ(InkAt(*yellow, 125, 25), 0) << version;
    }
}

// Each lies on type, which stays type. Only what is placed, or fades, is a picture.
TEST_F(Pages, WhatReadersCanBlendLeavesThePageBeneathItAsItIs) {
    CFillSolid multiplied(RGB(120, 180, 240));
    multiplied.SetBlendMode(Fill::Multiply);
    CFillNone plain;
    plain.SetBlendMode(Fill::Multiply);
    CTransparencyLinear fading;
    fading.SetDefaultControls(Points(20, 20, 300, 130));
    const auto picture = MakePtr<CLtBitmap>(CSize(30, 20), 24);
    picture->Clear(RGB(120, 180, 240));
    const CLineStyleSolid border(4000);
    const CFillSolid      opaque(RGB(0, 90, 0));

    using Change                                 = std::function<void(MixedPage&)>;
    // Each case adds one thing over the type and names a piece of the file that must then be
    // there. "/Width 30" is the picture with its own pixels, "/SMask" the fade as a soft mask, and
    // " re S " an outline that is still a stroked rectangle.
    const std::pair<Change, const char*> cases[] = {{[&](MixedPage& page) {
        page.AddPicture({20, 20, 300, 130}, picture).brush = MakePtr<CGDIBrush>(&plain, nullptr);
                                                     },
                                                     "/Width 30"},
                                                    {[&](MixedPage& page) {
        auto& shape = page.AddBox({20, 20, 300, 130}, 0);
        shape.brush = MakePtr<CGDIBrush>(&multiplied, &fading);
                                                     },
                                                     "/SMask"},
                                         {[&](MixedPage& page) {
        auto& shape = page.AddBox({20, 20, 300, 130}, 0);
        shape.brush = MakePtr<CGDIBrush>(&multiplied, &fading);
        shape.pen   = MakePtr<CGDIPen>(&opaque, nullptr, &border);
                                          },
                                          " re S "}};
    for (const auto& [change, held] : cases)
        for (const bool recorded : {false, true}) {
            MixedPage page;
            auto&     type = page.AddBox({40, 30, 200, 110}, RGB(0, 0, 0));
            // A full block letter, so the sample hits black type. Black multiplied with anything
            // is black, so the same value is wanted for every case.
            type.text      = u"\u2588";
            change(page);
            recorded ? PublishTree([&](IRenderTarget& target) { page.Draw(target); }) : Publish(page);
            EXPECT_THAT(Source(), AllOf(HasSubstr(held), HasSubstr("/Multiply"))) << recorded;
            const auto seen = Look();
            EXPECT_EQ(ColourAt(*seen, 100, 80), 0u) << recorded; // through what is multiplied
        }
}

TEST_F(Pages, SoftShapesAreBlendedUnlessTheHostIgnoresBlendModes) {
    CFillSolid cyan(RGB(0, 255, 255));
    cyan.SetBlendMode(Fill::Multiply);
    ClipParameters soft;
    soft.feather = 5000;
    for (const bool ignored : {false, true}) {
        Publish([&](CRenderContext& context) {
            // Cyan multiplied with yellow is green. If blend modes are ignored, cyan simply covers
            // the yellow.
            context.SetRCFlag(RC_Flags::IgnoreBlendModes, ignored);
            {
                const CBrushSession yellow(&context, RGB(255, 255, 0));
                context.Rectangle(Points(0, 0, 300, 50));
            }
            const CBrushSession brush(&context, &cyan, nullptr);
            context.Rectangle(Points(0, 0, 50, 50));
            const T2DArrayPoint   area(Points(100, 0, 300, 50), true);
            // The second and third shape are drawn inside a clip with a soft edge, which takes
            // another way than the plain box. The clip reaches from 100 to 300 points, so at the
            // sampled middles its softness no longer counts.
            const ClipAreaSession inside(context, area, nullptr, &soft);
            context.Rectangle(Points(100, 0, 150, 50));
            context.Ellipse(Points(200, 0, 250, 50));
        });
        const auto page = Look();
        for (const int x : {25, 125, 225})
            EXPECT_EQ(page->GetColAtPixel(x, 25) & 0xFFFFFF, ignored ? RGB(0, 255, 255) : RGB(0, 255, 0))
                << x << ignored;
    }
}

// In the strength that the printer's plates have
TEST_F(Pages, WhatIsRecolouredOrShadedKeepsItsPlate) {
    CCMYKColour lagoon(MakeKymc(220, 0, 110, 0), u"Lagoon"), half(MakeKymc(220, 0, 110, 0), u"Lagoon", 50);
    lagoon.SetIsSpotColour(true);
    half.SetIsSpotColour(true);
    const auto grey = MakePtr<CLtBitmap>(CSize(8, 8), 24);
    grey->Clear(0x808080);
    const CTransparencyFlat faded(BYTE(128));
    const CCMYKColour       cyan(MakeKymc(255, 0, 0, 0));
    const CGDIBrush         fadedPicture(CGDIBrush::GetNull()->GetFill(), &faded);
    const auto              ramp = [](const CColour& colour) {
        CFillLinear fill;
        fill.Clear();
        fill.Add(colour, 0);
        fill.Add(CRGBColour(0xFFFFFF), GradientEnd);
        fill.SetDefaultControls(Points(0, 0, 40, 40));
        return fill;
    };
    const CFillLinear greys = ramp(CRGBColour(RGB(64, 64, 64))), registered = ramp(CRegistrationColour());
    CFillBitmap       pictured;
    pictured.SetBitmapForFill(grey);
    pictured.SetControlsForNonTiling(Points(0, 0, 40, 40));

    // One way to put ink on the spot plate: recolour, brush, shade, and whether a picture or a
    // shape is drawn. The name goes into the message when the plate is wrong.
    struct Cell {
        const char*     name;
        const CColour*  recolour;
        const CGDIBrush brush;
        int             shade   = 0;
        bool            picture = false;
    };
    const Cell cells[] = {{"a picture in a tint", &half, CGDIBrush(), 0, true},
                          {"a faded picture", &lagoon, fadedPicture, 0, true},
                          {"a shaded picture", &lagoon, CGDIBrush(), 50, true},
                          {"a shaded shape", nullptr, CGDIBrush(&lagoon), 50},
                          {"a grey shape in a tint", &half, CGDIBrush(RGB(128, 128, 128))},
                          {"a translucent shape", &lagoon, CGDIBrush(RGB(128, 128, 128), 128)},
                          {"a picture fill", &lagoon, CGDIBrush(&pictured, nullptr)},
                          {"a gradient", &lagoon, CGDIBrush(&greys, nullptr)},
                          {"a gradient in every ink", nullptr, CGDIBrush(&registered, nullptr)},
                          {"what is no longer in it", &cyan, CGDIBrush(&lagoon)}};
    const auto draw    = [&](CRenderContext& context) {
        for (size_t i = 0; i < std::size(cells); ++i) {
            const Cell&             cell = cells[i];
            // Every cell is drawn at the origin and moved 40 points further to the right than the
            // last. Gradients and picture fills are set up for that one place, so they move along
            // with it.
            const CTransformSession place(&context, T2DLtTranslate(double(i) * 40'000, 0));
            const CBrushSession     brush(&context, cell.brush);
            // Recolour and shade are pushed for every cell, even when they are null and 0, so that
            // the two pops below always match. They come off in the opposite order.
            context.PushReColour(cell.recolour);
            context.PushShade(cell.shade);
            cell.picture ? context.DrawBitmap(grey.get(), Points(0, 0, 40, 40))
                            : context.Rectangle(Points(0, 0, 40, 40));
            context.PopShade();
            context.PopReColour();
        }
    };
    // The draw mode makes the spot plate of the same drawing in a bitmap. It is the measure for
    // the PDF, so the test needs no values of its own for the cells.
    const CDrawModeSepSpot mode(lagoon);
    CBitmapRC              plate;
    plate.Create(MixedPage::points, CBitmapRC::Depth32, MixedPage::paper);
    plate.PushDrawMode(&mode);
    draw(plate);
    plate.PopDrawMode();

    settings.retainSpotColour = true;
    settings.colourSpace      = ColourSpace::Cmyk;
    for (const auto version : {PDFSettings::Pdf17, PDFSettings::PdfX1a}) {
        settings.pdfVersion = version;
        Publish(draw);
        EXPECT_TRUE(warnings.empty());
        Separate();
        const auto printed = GetPlate("Lagoon");
        for (size_t i = 0; i < std::size(cells); ++i)
            EXPECT_NEAR(InkAt(*printed, int(i) * 40 + 20, 20),
                        InkAt(*plate.GetBitmap(), int(i) * 40 + 20, 20), 5)
                << cells[i].name << version;
    }
}

TEST_F(Pages, BoxesLinksAndFieldsLieWhereTheyAreTold) {
    settings.openPageWidth = settings.optimiseForWeb = true;
    Open();
    CSummaryInformation summary(u"Host");
    summary.author = u"Ἀριάδνη";
    settings.OnPostOpen(device.get(), &summary);
    device->BeginPage(MixedPage::paper);
    // Heights are counted from the top here and from the bottom in the file. On a page of 300
    // points the box from 20 to 270 therefore runs from 300 - 270 = 30 to 280. The empty bleed box
    // that follows is written with the same values.
    device->SetTrimBox(Points(10, 20, 390, 270));
    device->SetBleedBox({});
    device->AddLocalLink(Points(1, 2, 3, 4), 2);
    device->AddAnchorLink(Points(5, 6, 7, 8), {30'500, 70'000}, 1, nullptr);
    device->AddWebLink(Points(0, 0, 9, 9), u"http://example.org/\\");
    device->AddNote({50'000, 60'000}, {30, 20}, u"c", u"t", u"help", false);
    device->AddBookMark(u"point", 0, 1, {-5000, 100'000}, true, nullptr);

    const auto  picture = MixedPage::MakePicture(32);
    // The size is no whole number of points. The template is rounded down, from 50.999 x 20.5 to
    // the 50 x 20 that the file must show.
    const CRect box(0, 0, 50'999, 20'500);
    const int   icon = device->CreateFormImageTemplate(picture.get(), box);
    EXPECT_EQ(device->FormImageTemplate(CPDFDevice::GetVirtualFileName(picture.get()), {}), icon);
    EXPECT_EQ(device->CreateFormImageTemplate(u"missing.png", box), -1);
    EXPECT_EQ(device->FormImageTemplate(u"missing.png", box), -1);
    const int script = device->FormAction(u"JavaScript", u"scriptname = {open it} script={" +
                                                             settings.GetSlideshowOpenJS() + u"}");
    // Scripts are kept by their name: the second call has another text but the same name, and gets
    // the first action back. Actions without a name are new each time.
    EXPECT_EQ(device->FormAction(u"JavaScript", u"script=other scriptname={ open it}"), script);
    EXPECT_NE(device->FormAction(u"ResetForm", {}), device->FormAction(u"ResetForm", {}));
    device->FormButton(u"b", Points(100, 100, 150, 120),
                       Format(u"icon=%d action {activate %d}", icon, script));
    // The brace is not closed, so the options cannot be read. The field is dropped, while the rest
    // of the page goes on.
    device->FormTextField(u"left out", box, u"value={");
    device->EndPage();
    device->BeginPage(MixedPage::paper);
    device->AddPageBookMark(u"page", 0, 2, true, Points(0, 0, 100, 200));
    // Pages are counted from 1, so a link to page 0 is a mistake of the caller and is thrown,
    // unlike a link to a page that is merely missing.
    EXPECT_THROW(device->AddLocalLink({}, 0), CPDFException);
    Close();

    const std::string source = Source();
    for (const char* wanted :
         {"/TrimBox [ 10 30 390 280 ]", "/BleedBox [ 10 30 390 280 ]", "/Rect [ 1 296 3 298 ]",
          "/XYZ 30 201 null", "(http://example.org/)", "/Rect [ 50 220 80 240 ]", "/Name /Help",
          "/XYZ 0 170 null", "/XYZ 0 200 null", "/Rect [ 100 150 150 170 ]", "/BBox [ 0 0 50 20 ]", "/SMask",
          "app.fs.loop = false;", "/FitH null"})
        EXPECT_THAT(source, HasSubstr(wanted));
    EXPECT_THAT(source, Not(HasSubstr("left out")));
    EXPECT_THAT(Ask("pdfinfo %s"),
                AllOf(HasSubstr("Author: Ἀριάδνη"), HasSubstr("Creator: Host"), HasSubstr("Optimized: yes")));
}

// The sheet is larger than the page on every side, whether the page's device knows the trim box or not.
TEST_F(Pages, FieldsAndLinksLieWhereTheirPageDrawsTheBox) {
    const CRect sheet = Points(0, 0, 340, 240), trim = Points(20, 20, 320, 220), box = Points(10, 10, 60, 30);
    Open();
    for (const bool isTold : {false, true}) {
        device->BeginPage(sheet);
        device->SetTrimBox(trim);
        CPdfRC context;
        ASSERT_TRUE(context.Create(sheet, device->GetHandle()));
        // The content is moved by the 20 points that the trim box lies inside the sheet. The box
        // from 10 to 60 is drawn from 30 to 80, and down from 30 to 50, which in a file counted
        // from 240 is 190 to 210.
        context.SetViewTransform(T2DLtTranslate(20'000, 20'000));
        if (isTold)
            context.GetPDFDevice()->SetTrimBox(trim);
        context.FormTextField(isTold ? u"b" : u"a", box, {});
        context.GetPDFDevice()->AddWebLink(box, u"http://example.org/");
        context.GetPDFDevice()->AddAnchorLink(box, box.TopLeft(), 1, nullptr);
        context.GetPDFDevice()->AddAnchorLink(box, box.TopLeft(), 1, &sheet); // as it lies on that paper
        context.GetPDFDevice()->AddBookMark(u"c", 0, 1, box.TopLeft(), true, &sheet);
        device->EndPage();
    }
    Close();
    const std::string source = Source();
    // Two pages with a field and three links each make eight rectangles, all in the same place.
    // The anchors are counted too, so that a page whose device knows the trim box cannot differ
    // from one whose device does not.
    for (const auto& [wanted, count] : {std::pair{"/Rect [ 30 190 80 210 ]", 8},
                                        {"/XYZ 30 211 null", 2},
                                        {"/XYZ 10 231 null", 2},
                                        {"/XYZ 10 230 null", 2}}) {
        int found = 0;
        for (size_t at = 0; (at = source.find(wanted, at)) != source.npos; ++at)
            ++found;
        EXPECT_EQ(found, count) << wanted;
    }
}

TEST_F(Pages, FieldsRunAsTheirPageDoes) {
    constexpr int side  = 200;
    const CRect   sheet = Points(0, 0, side, side);
    const CString look  = u" bordercolour={gray 0} items={one two three} ";
    const auto    draw  = [&](int angle) {
        Open();
        device->BeginPage(sheet);
        CPdfRC context;
        EXPECT_TRUE(context.Create(sheet, device->GetHandle()));
        // The sheet is turned about its middle: it is moved so that the middle is the origin,
        // turned, and moved back. The 200 points are 200,000 units, so half of them is side x 500.
        context.SetViewTransform(T2DLtTranslate(-side * 500, -side * 500) + T2DLtRotate(TCAngle(angle)) +
                                     T2DLtTranslate(side * 500, side * 500));
        context.FormTextField(u"a", Points(10, 10, 110, 30),
                                  u"value={A value that has no room at all}" + look);
        context.FormButton(u"b", Points(10, 40, 110, 60), u"caption=Send" + look);
        context.FormListBox(u"c", Points(10, 70, 110, 100), u"value=two" + look);
        context.FormComboBox(u"d", Points(10, 110, 110, 130), u"value=two" + look);
        context.FormCheckBox(u"e", Points(120, 10, 150, 30), u"value=on" + look);
        device->EndPage();
        Close();
        warnings = context.GetPDFDevice()->GetOutputWarnings();
        // Drawn at 288 dpi and reduced to a quarter, which gives 72 dpi with smooth edges, and
        // then turned back. Four percent signs are needed because the text passes through two
        // rounds of formatting.
        Ask(FormatA("pdftoppm -r 288 %%s | convert - -scale 25%%%% -rotate %d png24:%s", angle / 100,
                        folder.Path("back.png")));
        return LoadPng(folder.Path("back.png"));
    };
    const auto upright = draw(0);
    for (const int angle : {9000, 18'000, 27'000}) {
        const auto turnedBack = draw(angle);
        Show(*turnedBack, FormatA("pdf-fields-%d", angle / 100));
        EXPECT_LE(WrongPixels(*turnedBack, *upright), 0.05) << angle;
        EXPECT_TRUE(warnings.empty());
    }
    // Fields can be turned in quarter turns only. At 30 degrees each of the five gives a warning,
    // and no rotation of 30 may be written.
    draw(3000);
    EXPECT_EQ(warnings.size(), 5u);
    EXPECT_THAT(Source(), Not(HasSubstr("/R 30")));
}

// In steps of pixels
T2DArrayPoint TraceSquare(int points) {
    const CSize   steps[] = {{50, 0}, {0, 50}, {-50, 0}, {0, -50}};
    T2DArrayPoint traced;
    CPoint        at(150'000, 20'000);
    // Steps of two directions take turns, which makes a staircase for each side of a square that
    // stands on its corner. With 19,200 points a side has 4800 steps of 0.05 points, so it runs
    // 120 points across and 120 down. The count must be divisible by 8, or the outline would not
    // close.
    for (int i = 0; i < points; ++i, at = at + steps[(i / (points / 4) + i % 2) % 4])
        traced.push_back(at);
    return traced;
}

// Where it is flattened, cutting it would take minutes.
TEST_F(Pages, ALineWithinATracedOutlineIsDrawnAtOnce) {
    const T2DArrayPoint traced = TraceSquare(19'200);
    CLineStyleSolid     line(14'000.);
    // A line that lies inside its outline is usually made by drawing it twice as wide and clipping
    // it to the shape. With 19,200 corners that clip is what costs the time when it has to be cut
    // with others.
    line.SetAlignInner();
    settings.pdfVersion = PDFSettings::Pdf13;
    for (const int opacity : {255, 120}) {
        const auto    solid = CGDIPen::CreateSolidPen(RGB(200, 0, 0), 1, BYTE(opacity));
        const CGDIPen pen(solid->GetFill(), solid->GetTransparency(), &line);
        Drawing       page([&](CRenderContext& context) {
            const CPenSession drawn(&context, pen);
            context.Polygon(traced);
        });
        Publish(page);
        EXPECT_LE(WrongPixels(*Look(), *page.DrawInContext()), opacity == 255 ? 0.05 : 1);
    }
}

// Its picture holds the page already, and each clip would be cut with the other.
TEST_F(Pages, ALineWithinATracedOutlineHasOneClipOnTexturedPaper) {
    const T2DArrayPoint traced = TraceSquare(4800);
    CLineStyleSolid     line(4000.);
    line.SetAlignInner();
    CFillLinear paper;
    paper.SetDefaultControls(traced.GetBBox());
    Drawing page([&](CRenderContext& context) {
        const CPenSession drawn(&context, CFillSolid::GetStockBlack(), &line);
        // The texture lies over whatever is drawn until it is popped, and its gradient spans the
        // outline's own bounds. In PDF 1.3 the line on this paper has to become a picture.
        context.PushPaperTexture(&paper, 0);
        context.Polygon(traced);
        context.PopPaperTexture();
    });
    settings.pdfVersion = PDFSettings::Pdf13;
    Publish(page);
    // The path that is closed and then used as a clip is counted by its operators. A second one
    // would mean that the outline was applied to the picture again.
    EXPECT_EQ(CountOf(Source(), " h W"), 1);
    EXPECT_LE(WrongPixels(*Look(), *page.DrawInContext()), 0.05);
}

// What was drawn before or around a Render cannot be flattened with what is drawn in it, or after it.
TEST_F(Pages, AnEdgeThatBlendsLeavesWhatLiesBeneathIt) {
    const auto colours = MakePtr<CLtBitmap>(CSize(8, 8), 24);
    colours->Clear(RGB(230, 120, 90));
    const auto tip = MakePtr<CStroke_Brush>();
    tip->AppendTexture(colours.get());
    CLineStyleStroke rope(12'000.);
    // The edge is drawn with a brush that has a picture as its tip, so it becomes a bitmap. The
    // multiplied green inside must still blend with the yellow that is on the page already.
    rope.GetStroke().SetBrush(tip.get());
    CFillSolid green(RGB(150, 220, 120));
    green.SetBlendMode(Fill::Multiply);

    Drawing ground([](CRenderContext& context) {
        const CBrushSession brush(&context, RGB(255, 255, 0));
        context.Rectangle(Points(0, 0, 200, 200));
    });
    Drawing blended([&](CRenderContext& context) {
        const CBrushSession brush(&context, &green, nullptr);
        const CEdgeSession  edge(&context, nullptr, &rope);
        context.Ellipse(Points(50, 50, 150, 150));
    });
    // A Render inside a Render. The ground is not part of the outer drawing's own calls but comes
    // through the context, which has to keep track of both.
    Drawing nested([&](CRenderContext& context) {
        context.Render(&ground);
        blended.draw(context);
    });

    // The ground is drawn by another context on the same page. The one under test cannot know of
    // it, and must not paint over it with paper.
    const auto onOthers = [&](CPdfRC& page) {
        CPdfRC other;
        other.SetPDFSettings(&settings);
        ASSERT_TRUE(other.Create(MixedPage::paper, device->GetHandle()));
        other.Render(&ground);
        page.Render(&blended);
    };
    const std::function<void(CPdfRC&)> ways[] = {
        [&](CPdfRC& page) { ground.draw(page), blended.draw(page); },
        [&](CPdfRC& page) { ground.draw(page), page.Render(&blended); },
        [&](CPdfRC& page) { page.Render(&ground), blended.draw(page); },
        [&](CPdfRC& page) { page.Render(&ground), page.Render(&blended); },
        onOthers,
        [&](CPdfRC& page) { page.Render(&nested); }};
    for (const auto& draw : ways) {
        Open();
        CPdfRC context; // may be older than its page
        context.SetPDFSettings(&settings);
        ASSERT_TRUE(context.Create(MixedPage::paper, device->GetHandle()));
        device->BeginPage(MixedPage::paper);
        draw(context);
        EXPECT_FALSE(context.HadError());
        device->EndPage();
        Close();
        const auto seen = Look();
        // Multiplied, the green (150, 220, 120) and the yellow (255, 255, 0) give (150, 220, 0).
        // The sample at 52 lies in the corner of the oval's box but outside the oval, so it shows
        // whether a picture has covered the ground with white.
        EXPECT_EQ(ColourAt(*seen, 100, 100), RGB(150, 220, 0)) << &draw - ways;
        EXPECT_EQ(ColourAt(*seen, 52, 52), RGB(255, 255, 0)) << &draw - ways;
    }
}

TEST_F(Pages, AFileOpensWhereTheHostSaysInTheViewOfTheSettings) {
    for (const auto& [view, type, options, place, page] :
         {std::tuple{&PDFSettings::openPageWidth, "GoTo", "destination {page 2 top 60}", "[ 3 0 R /FitH 60 ]",
                     2},
          {&PDFSettings::openPageWidth, "GoTo", "destination {page 2}", "[ 3 0 R /FitH null ]", 2},
          {&PDFSettings::openPageFull, "GoTo", "destination {page 2 top 60}", "[ 3 0 R /Fit ]", 2},
          {&PDFSettings::openPageFull, "GoTo", "destination {page 9}", "[ 3 0 R /Fit ]", 1},
          {&PDFSettings::openPageFull, "ResetForm", "", "<< /D [ 3 0 R /Fit ] /Next ", 1}}) {
        // The settings start afresh each time, so that just one of the two views is switched on.
        settings         = PDFSettings();
        settings.*view   = true;
        device           = std::make_unique<CPDFDevice>(&settings);
        // The action has to be made before the document is opened, since its number goes into the
        // options for opening. The settings then have to join their view to it once the file is
        // open.
        const int action = PDF_create_action(device->GetHandle(), type, options);
        ASSERT_TRUE(device->Open(FromUtf8(path), FormatA("action {open %d}", action)));
        settings.OnPostOpen(device.get(), nullptr);
        for (int number = 1; number <= 2; ++number) {
            device->BeginPage(Points(0, 0, 100, 100));
            device->EndPage();
        }
        // The target can be fixed only now, when it is known which pages came. A destination on
        // page 9 falls back to the first page, and an action of another kind is kept to follow
        // after the view.
        Close();
        EXPECT_THAT(Source(), AllOf(HasSubstr(FormatA("/OpenAction %s", place)),
                                    HasSubstr(FormatA("%%%% Page %d 3 0 obj", page))))
            << options;
    }
}

TEST_F(Pages, WhatCannotBeMadeOrLeadsToPagesThatNeverCameIsLeftOutAndTold) {
    Open();
    const int leap = device->FormAction(u"GoTo", u"destination={page 9}");
    device->BeginPage(MixedPage::paper);
    // The number of the target is also the left edge of the link, so the rectangles in the file
    // tell which of the three were written. Page 2 does not exist yet at this moment and must
    // still be accepted.
    for (const int target : {1, 2, 7})
        device->AddLocalLink(Points(target, 2, 30, 40), target);
    device->FormButton(u"leap", Points(0, 0, 9, 9), Format(u"action={activate %d}", leap));
    device->FormTextField(u"leap", Points(0, 0, 9, 9), {});
    // The code point is not a character, so no font has a sign for it. The field after it has a
    // value of six letters where four are allowed.
    device->FormTextField(u"signs", Points(0, 0, 9, 9), u"value={\uFDD0}");
    device->FormTextField(u"short", Points(0, 0, 9, 9), u"maxlength=4 value=longer");
    device->AddNote({}, {20, 20}, {}, {}, u"star", false);
    // The chapter leads to a page that never comes, but a bookmark beneath it leads to one that
    // does. It must stay as the parent, while the two that lead nowhere and hold nothing useful
    // are dropped.
    const int chapter = device->AddBookMark(u"chapter", 0, 7, true);
    device->AddBookMark(u"section", chapter, 2, true);
    device->AddBookMark(u"gone", chapter, 8, true);
    device->AddBookMark(u"gone too", 0, 8, true);
    device->EndPage();
    device->BeginPage(MixedPage::paper);
    device->EndPage();
    Close();
    const std::string source = Source();
    EXPECT_THAT(source,
                AllOf(HasSubstr("/Rect [ 1 "), HasSubstr("/Rect [ 2 "), Not(HasSubstr("/Rect [ 7 "))));
    EXPECT_THAT(source, AllOf(HasSubstr("(chapter)"), HasSubstr("(section)"), Not(HasSubstr("(gone"))));
    std::string told;
    for (const CString& warning : device->GetOutputWarnings())
        told += ToUtf8(warning) + "\n";
    EXPECT_THAT(told, AllOf(HasSubstr("'leap' is taken"), HasSubstr("'signs' lacks"),
                            HasSubstr("'short' is longer"), HasSubstr("'star'"), HasSubstr("page 7 "),
                            HasSubstr("page 8 "), HasSubstr("page 9 "), Not(HasSubstr("page 2 "))));
}

TEST_F(Pages, AFileThatCannotBeMadeIsNamedInTheLog) {
    std::string log;
    Host().log = [&](std::string_view text) { log += text; };
    // The folder does not exist. Opening answers false instead of throwing, and the log gets the
    // path, as the caller has nothing else to show for it.
    EXPECT_FALSE(CPDFDevice(&settings).Open(folder.Name("none/a.pdf"), settings.GetOpenOptions()));
    Host().log = nullptr;
    EXPECT_EQ(log, "A file is not written: bad path: " + folder.Path("none/a.pdf"));
}

TEST(PdfError, AMessageThatIsTooLongEndsWithAWholeLetter) {
    // The letter takes three bytes, so 200 of them and the "x" are 601. The message is cut to 1 +
    // 170 x 3 = 511 bytes. The "x" in front shifts the letters, so that a cut at just any byte
    // would often split one.
    EXPECT_EQ(CPDFException(("x" + ToUtf8(CString(200, u'語'))).c_str()).what(),
              "x" + ToUtf8(CString(170, u'語')));
}

TEST_F(Pages, AHostKeepsTheDocumentItselfAndAddsThroughTheContext) {
    const CString poster = folder.Name("poster.png");
    ASSERT_TRUE(TovixIMG::LibPNG::Save(MixedPage::MakePicture(24).get(), poster));
    // The handle belongs to the test and is deleted at its end. The context is declared later, so
    // it is destroyed first, while the handle still exists.
    const std::unique_ptr<PDF_s, decltype(&PDF_delete)> host(PDF_new2(PdfErrorHandler), PDF_delete);
    const int greeting = PDF_create_action(host.get(), "JavaScript", "script=greet()");
    // The first attempt fails because there is no such folder. The same handle must then still be
    // able to begin a document.
    EXPECT_EQ(PDF_begin_document(host.get(), folder.Path("no/such").c_str(), 0, ""), -1);
    ASSERT_NE(PDF_begin_document(host.get(), path.c_str(), 0, FormatA("action {open %d}", greeting).c_str()),
              -1);
    PDF_begin_page_ext(host.get(), 400, 300, "");

    CPdfRC context;
    context.SetPDFSettings(&settings);
    ASSERT_TRUE(context.Create(MixedPage::paper, host.get()));
    // The mode Whole is asked for and Records is answered, so this context does not take over the
    // choice.
    context.SetPicMode(RC_PicMode::Whole);
    EXPECT_EQ(context.GetPicMode(), RC_PicMode::Records);
    context.CreateVirtualFile(u"clip", "frames", 6);
    const CRect box   = Points(300, 10, 390, 60);
    const int   still = context.CreateAnnotationPosterImage(poster, box),
              framed  = context.CreateAnnotationPosterTemplate(poster, box);
    // Posters are kept by their path: asked again, with an empty box, the context gives the same
    // number. The two annotations below need these numbers in their options.
    EXPECT_EQ(context.AnnotationPosterImage(poster, {}), still);
    EXPECT_EQ(context.AnnotationPosterTemplate(poster, {}), framed);
    context.MovieAnnotation({}, box, Format(u"file=clip poster=%d", still));
    context.ScreenAnnotation({}, Points(300, 70, 390, 120),
                             Format(u"file=clip mimetype=video/mp4 poster=%d", framed));
    // PDFlib refuses to delete a virtual file that is still locked. That it agrees here means that
    // the annotations have finished with the data.
    EXPECT_NE(PDF_delete_pvf(host.get(), "clip", 0), -1);
    context.FormGroupBox(u"size", {}, u"type=radiobutton");
    context.FormRadioButton(u"size.large", Points(300, 130, 320, 150), u"value=on");
    context.FormTextField(u"name", Points(300, 160, 390, 180),
                          Format(u"value=Žofie font=%d", context.FormLoadFont(u"DejaVu Serif Bold")));
    context.GetPDFDevice()->AddLaunchLink(box, u"notes.txt");

    // These two work on the page of the file, so they are counted in points from the lower left
    // corner. The frame of 100 x 300 points becomes 50 x 150 and lies from 10 to 60 across and
    // from 150 to 300 down.
    context.PDFTranslate(10, 0);
    context.PDFScale(0.5, 0.5); // from the lower left corner of the paper
    {
        const CClip         frame(Points(0, 0, 100, 300));
        const CBrushSession ink(&context, RGB(255, 0, 0));
        context.PushClip(&frame);
        context.Rectangle(MixedPage::paper);
        context.PopClip();
    }
    PDF_end_page_ext(host.get(), "");
    PDF_close(host.get());

    ExpectSound();
    const std::string source = Source();
    for (const char* wanted : {"/Subtype /Movie", "/Subtype /Screen", "frames", "(notes.txt)", "greet",
                               "/DejaVuSerif-Bold", "(size)"})
        EXPECT_THAT(source, HasSubstr(wanted));
    const auto page = Poppler();
    Show(*page, "pdf-host");
    // One sample just inside the upper left corner of the red, and three just outside on the left,
    // above and on the right. An error of a few points in the shift or the scale would hit one of
    // them.
    EXPECT_EQ(ColourAt(*page, 12, 152), RGB(255, 0, 0));
    for (const CPoint beside : {CPoint(8, 152), CPoint(12, 148), CPoint(62, 152)})
        EXPECT_EQ(ColourAt(*page, beside.x, beside.y), 0xFFFFFFu);
}

TEST_F(Pages, AMissingPictureIsACrossedBoxWithItsName) {
    Publish([](CRenderContext& context) {
        context.DrawBitmap(nullptr, Points(20, 20, 220, 220), u"gone/lake.png");
    });
    const auto page = Look();
    // The middle of the cross, a point on the left edge, and one on the diagonal from the upper
    // right to the lower left, where across and down add up to 240.
    for (const CPoint onLine : {CPoint(120, 120), CPoint(20, 150), CPoint(180, 59)})
        EXPECT_NE(ColourAt(*page, onLine.x, onLine.y), 0xFFFFFFu);
    EXPECT_EQ(Ask("pdftotext %s -"), "lake.png "); // whose folder is nobody's business
    EXPECT_EQ(warnings.size(), 1u);
}

TEST_F(Pages, AContextCallsBackAndStartsAfresh) {
    Open();
    device->BeginPage(MixedPage::paper);
    CPdfRC context;
    ASSERT_TRUE(context.Create(MixedPage::paper, device->GetHandle())); // without settings
    // With no settings given the context falls back to 300 dpi: 72,000 units are an inch and
    // become 300 pixels.
    EXPECT_EQ(context.GetRasterTransform().ApplyTo(CPoint(72'000, 0)).x, 300);
    int calls = 0;
    context.SetObjectCallback([](void* count) { ++*static_cast<int*>(count); }, &calls);
    // Aborted before anything is drawn. The callback must not have been called by then, and Reset
    // further down has to lift the abort again.
    context.Abort();
    EXPECT_TRUE(context.AbortDraw());
    EXPECT_EQ(calls, 0);

    // This clip is left standing on purpose. If Reset did not take it away, the line after it
    // would be invisible and the last sample would find white paper.
    context.GetPDFDevice()->PushClipArea(nullptr, nullptr); // hides everything
    context.Reset();
    CLineStyleDashed dashes(9000);
    // An entry of 500 is five times the width of 9 points, so the first dash runs from 0 to 45 and
    // covers the sample at 20. Ten entries again bring one warning.
    dashes.SetSegmentSpacing(CWordArray(10, 500));
    const CPenSession pen(&context, CGDIPen(nullptr, &dashes));
    context.LineTo(0, 20'000, 100'000, 20'000);
    EXPECT_GT(calls, 0);
    EXPECT_EQ(context.GetPDFDevice()->GetOutputWarnings().size(), 1u);
    Close();
    EXPECT_EQ(ColourAt(*Poppler(), 20, 20), 0u);

    EXPECT_THROW(Publish([](CRenderContext& other) {
                     // A position that is not a number cannot be written. The failure arises deep
                     // in the drawing and has to come out of Publish, after the two sessions have
                     // been undone on the way.
                     const CTransformSession nowhere(&other, T2DLtTranslate(NAN, 0));
                     const CPenSession       line(&other, CGDIPen(0u, 1000));
                     other.LineTo(0, 0, 9, 9);
                 }),
                 CPDFException);
}

} // namespace
