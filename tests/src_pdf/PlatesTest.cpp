/*
 * Draws small pages in process and spot colours, publishes them as PDF, splits the file into
 * printing plates and measures the ink at points inside the drawn shapes. A page reaches the file
 * along two roads: Publish draws it through a rendering context, PublishTree through a render
 * target, and many tests take both and expect the same ink. The fixture's settings are shared by
 * all rounds of a test, so they are changed before publishing; Separate follows, and only then
 * does GetPlate give the plates of that file. Tests that ask how the finished page appears use
 * Look instead. The wanted amounts are either numbers that follow from the inks, or are read from
 * a bitmap drawn through the same draw mode or from plates published earlier.
 */
#include "platform/common/Memory.h"
#include "platform/pixels/PixelServices.h"
#include "src/bitmaps/CMYKBitmap.h"
#include "src/bitmaps/MonoBitmap.h"
#include "src/colour/CMYKColour.h"
#include "src/colour/ColourAttributes.h"
#include "src/colour/RGBColour.h"
#include "src/colour/RegistrationColour.h"
#include "src/fills/FillSolid.h"
#include "src/fills/Transparency.h"
#include "src/fills/gradients/FillConical.h"
#include "src/fills/gradients/FillLinear.h"
#include "src/fills/pictures/FillBitmap.h"
#include "src/lines/LineStyleSolid.h"
#include "src/print/DrawModeSep.h"
#include "src/render/DrawingSessions.h"
#include "src/rendertree/TreeBitmaps.h"
#include "tests/src_pdf/Publication.h"
#include "tests/support/Pictures.h"
#include "tests/support/WideDocument.h"

namespace {

using namespace test;
using Kernel::MakePtr;
using testing::HasSubstr;
using testing::Not;
using ColourSpace = PDFSettings::ColourSpace;

// The starting point is a file in inks that keeps its spot colours. Tests that need something else
// overwrite these settings themselves, and what they set stays in force for their later rounds.
struct PdfPlates : Publication {
    PdfPlates() {
        settings.retainSpotColour = true;
        settings.colourSpace      = ColourSpace::Cmyk;
    }
};

// Whatever inks it has of its own
TEST_F(PdfPlates, ARecolouredPictureIsAsStrongInAShapeAsPlaced) {
    // MakeKymc takes cyan, magenta, yellow and black in this order, each from 0 to 255, and puts
    // cyan in the highest byte: 0xFF000000 elsewhere in these tests is full cyan and 0x000000FF
    // full black.
    CCMYKColour pink(MakeKymc(0, 200, 100, 0), u"Pink");
    pink.SetIsSpotColour(true);
    const auto light = MakePtr<CLtBitmap>(CSize(8, 8), 24);
    light->Clear(0x4080C0);
    std::vector<Kernel::CPtr<CBitmap>> pictures{light};
    // Cyan alone at 200, black alone at 128, and a mixture of all four inks (30, 100, 60, 20).
    // With the light picture before them they make four columns.
    for (const DWORD inks : {0xC8000000u, 0x00000080u, 0x1E643C14u}) {
        pictures.push_back(MakePtr<CCMYKBitmap>(8, 8, 32));
        Kernel::ClearImage(*pictures.back(), inks);
    }
    const CTransparencyFlat half(BYTE(128));
    const auto              draw = [&](CRenderContext& context) {
        // Fills a row of shapes with the pictures and places the same pictures directly above.
        // Called for 0 and 100 it gives four rows of 50: placed, filled, placed at half opacity
        // and filled at half opacity.
        const auto drawThrough = [&](const CFill* transparency, int top) {
            for (int i = 0; i < int(pictures.size()); ++i) {
                const int   left = i * 50;
                CFillBitmap fill;
                fill.SetBitmapForFill(pictures[i]);
                fill.SetControlsForNonTiling(Points(left, top + 50, left + 50, top + 100));
                const CBrushSession filled(&context, &fill, transparency);
                context.Rectangle(Points(left, top + 50, left + 50, top + 100));
                // DrawBitmap has no argument for opacity, so the transparency comes from the brush
                // that is current. This brush has an empty fill and is selected after the shape is
                // drawn, replacing the picture fill.
                const CBrushSession placed(&context, CGDIBrush::GetNull()->GetFill(), transparency);
                context.DrawBitmap(pictures[i].get(), Points(left, top, left + 50, top + 50));
            }
        };
        context.PushReColour(&pink);
        drawThrough(nullptr, 0);
        drawThrough(&half, 100);
        context.PopReColour();
    };
    const CDrawModeSepSpot plate(pink);
    CBitmapRC              shown;
    // The bitmap is the measure for the file: the same drawing, seen through the plate's draw
    // mode. The mode has to be pushed before drawing and is popped before the pixels are read.
    shown.Create(MixedPage::points, CBitmapRC::Depth32, MixedPage::paper);
    shown.PushDrawMode(&plate);
    draw(shown);
    shown.PopDrawMode();
    for (const auto version : {PDFSettings::Pdf17, PDFSettings::PdfX1a}) {
        settings.pdfVersion = version;
        Publish(draw);
        Separate();
        const auto printed = GetPlate("Pink");
        // Both loops step through the middles of the 50 wide cells, 25, 75, 125 and 175, which
        // keeps the samples off the edges, where smoothing would disturb them.
        for (int x = 25; x < 200; x += 50)
            for (int y = 25; y < 200; y += 50)
                EXPECT_NEAR(InkAt(*printed, x, y), InkAt(*shown.GetBitmap(), x, y), 3)
                    << x << " " << y << " " << version;
    }
}

// By its lightness alone, whatever that colour looks like. A shade leaves gradients as they are.
TEST_F(PdfPlates, WhatIsRecolouredInASpotColourIsOnItsPlate) {
    CRGBColour  fire(RGB(230, 60, 20), u"Fire");
    // Pink carries a tint of 40 and so prints at less than full strength; varnish has no process
    // ink at all, so its strength cannot be found from its looks.
    CCMYKColour pink(MakeKymc(0, 255, 0, 0), u"Pink", 40), varnish(0, u"Varnish");
    const auto  grey = MakePtr<CLtBitmap>(CSize(8, 8), 24);
    grey->Clear(0x666666);
    const CCMYKColour       cyan(0xFF000000);
    // Equal parts of light at 51 of 255 should become 255 - 51 = 204 of ink on the plate. The grey
    // picture, at 0x66 = 102, should become 153.
    const CRGBColour        dark(RGB(51, 51, 51));
    const CTransparencyFlat half(BYTE(128));
    const WideDocument      colours;
    // The fixture takes its colour transforms from this document. It is declared outside the loops
    // because the pointer has to stay valid for every publishing below.
    manager = &colours;
    for (CColour* const spot : std::initializer_list<CColour*>{&fire, &pink, &varnish}) {
        spot->SetIsSpotColour(true);
        // Draws the row twice under the recolouring, first plainly and then at y 50 to 100 under a
        // shade of 50. The pops come in the reverse order of the pushes.
        const auto draw = [&](CRenderContext& context) {
            const auto drawRow = [&](int top) {
                // Gives cell number column of the current row. Columns 0 to 3 are filled shapes
                // and column 4 is the placed picture.
                const auto box = [top](int column) {
                    return Points(column * 50, top, column * 50 + 50, top + 50);
                };
                const CFillSolid black(dark), light(cyan);
                CFillBitmap      picture;
                picture.SetBitmapForFill(grey);
                picture.SetControlsForNonTiling(box(2));
                // Both ends have the same colour, so the whole cell has one even amount of ink and
                // can be measured at its middle, although it is still drawn as a gradient.
                CFillLinear even;
                even.SetDefaultControls(box(3));
                even.Clear();
                even.Add(dark, 0);
                even.Add(dark, GradientEnd);
                const CFill* const fills[] = {&black, &light, &picture, &even};
                for (int column = 0; column < 4; ++column) {
                    const CBrushSession brush(&context, fills[column], nullptr);
                    context.Rectangle(box(column));
                }
                const CBrushSession placed(&context, CGDIBrush::GetNull()->GetFill(), &half);
                context.DrawBitmap(grey.get(), box(4));
            };
            context.PushReColour(spot);
            drawRow(0);
            context.PushShade(50);
            drawRow(50);
            context.PopShade();
            context.PopReColour();
        };
        // The tint tells how much of the colour is taken away: 40 leaves 0.6 of the ink, so the
        // dark box of pink should print 204 * 0.6, about 122. Without a tint the factor is 1.
        const double           full = 1 - spot->GetTint() / 100.0;
        const CDrawModeSepSpot plate(*spot);
        CBitmapRC              shown;
        shown.Create(MixedPage::points, CBitmapRC::Depth32, MixedPage::paper);
        // The bitmap gets the transform of the document the file is made with. With another one
        // the two could turn the same colours into different lightness, and the comparison would
        // say nothing about plates.
        shown.SetColourTransform(colours.GetWorkingTransform(false, {}).get());
        shown.PushDrawMode(&plate);
        draw(shown);
        shown.PopDrawMode();
        // These numbers anchor the bitmap itself before the file is compared with it. The shade of
        // 50 halves the solid box from 204 to 102, while the gradient in the same row is still
        // wanted at 204.
        EXPECT_NEAR(InkAt(*shown.GetBitmap(), 25, 25), 204 * full, 2);
        EXPECT_NEAR(InkAt(*shown.GetBitmap(), 25, 75), 102 * full, 2);
        EXPECT_NEAR(InkAt(*shown.GetBitmap(), 125, 25), 153 * full, 2);
        EXPECT_NEAR(InkAt(*shown.GetBitmap(), 175, 75), 204 * full, 2);
        for (const auto version : {PDFSettings::Pdf17, PDFSettings::PdfX1a}) {
            settings.pdfVersion = version;
            Publish(draw);
            Separate();
            const auto printed = GetPlate(ToUtf8(spot->GetName()));
            for (int x = 25; x < 250; x += 50)
                for (const int y : {25, 75})
                    EXPECT_NEAR(InkAt(*printed, x, y), InkAt(*shown.GetBitmap(), x, y), 3)
                        << ToUtf8(spot->GetName()) << " " << x << " " << y << " " << version;
        }
    }
}

// The text of its value is its name: a step more of an ink, which the text does not tell, makes no other
// plate.
TEST_F(PdfPlates, ASpotColourWithoutANameHasOnePlateOnEveryOutput) {
    // In whole percent 48 is 19, 16 is 6, and both 255 and 254 round to 100, so the first two
    // colours have the same text. The third has the inks of the first but a name, and the fourth
    // has 200, which is 78 percent.
    CCMYKColour nameless(MakeKymc(48, 255, 16, 0)), nearly(MakeKymc(48, 254, 16, 0)),
        named(MakeKymc(48, 255, 16, 0), u"Pink"), other(MakeKymc(48, 200, 16, 0));
    MixedPage page;
    int       column = 0;
    for (CCMYKColour* const spot : {&nameless, &nearly, &named, &other}) {
        spot->SetIsSpotColour(true);
        const CFillSolid fill(*spot);
        // Every colour gets two neighbouring boxes, an opaque one and one at half opacity. Four
        // colours make eight boxes of 50, numbered from the left in the order of the tables below.
        for (const BYTE opacity : {255, 128}) {
            const CTransparencyFlat veil(opacity);
            // The opaque box gets no transparency at all instead of one of 255, so it is a plain
            // solid fill.
            page.AddBox({column * 50, 0, column * 50 + 50, 50}, 0).brush =
                MakePtr<CGDIBrush>(&fill, opacity < 255 ? &veil : nullptr);
            ++column;
        }
    }
    CDrawModeColourCount counted;
    CBitmapRC            counting;
    // The mode counts while the page is rendered through it, so the bitmap serves only as
    // something to draw on and its pixels are not looked at.
    counting.Create(MixedPage::points, CBitmapRC::Depth32, MixedPage::paper);
    counting.PushDrawMode(&counted);
    counting.Render(&page);
    counting.PopDrawMode();
    // Four spot colours but three plates: the first two share one, the named colour has its own
    // although its inks are equal, and the last differs visibly.
    EXPECT_EQ(counted.UsedColours(), 3);

    settings.pdfVersion = PDFSettings::PdfX1a;
    Publish(page);
    Separate();
    // Each row has a colour, the name its plate is asked for by, and the ink in boxes 0 to 7. The
    // first fills boxes 0 to 3, as it also has to hold what was drawn in the colour that is a step
    // lighter.
    const struct {
        const CColour& spot;
        const char*    file;
        int            wanted[8];
    } plates[] = {{nameless, "C=19?M=100?Y=6?K=0", {255, 128, 255, 128, 0, 0, 0, 0}},
                  {named, "Pink", {0, 0, 0, 0, 255, 128, 0, 0}},
                  {other, "C=19?M=78?Y=6?K=0", {0, 0, 0, 0, 0, 0, 255, 128}}};
    for (const auto& [spot, file, wanted] : plates) {
        const CDrawModeSepSpot plate(spot);
        CBitmapRC              shown;
        shown.Create(MixedPage::points, CBitmapRC::Depth32, MixedPage::paper);
        shown.PushDrawMode(&plate);
        shown.Render(&page);
        shown.PopDrawMode();
        // The same plate made in three ways: by a bitmap context, from the recorded page by a
        // render target, and from the published file. All three are held to the same numbers, not
        // only to each other.
        const std::pair<const char*, Kernel::CPtr<const CBitmap>> outputs[] = {
            {"context", shown.GetBitmap()},
            {"target", GetRenderTreeSeparation(page.Record().get(), MixedPage::points, {}, &plate)},
            {"PDF", GetPlate(file)}};
        for (const auto& [output, got] : outputs)
            for (int i = 0; i < 8; ++i)
                EXPECT_NEAR(InkAt(*got, i * 50 + 25, 25), wanted[i], 2)
                    << file << ", box " << i << ", " << output;
    }
}

// A translucent box lies over the lower half of each sign; beneath it PDF/X and PDF 1.3 have a picture.
TEST_F(PdfPlates, BlackOverprintsWhereThePageIsFlattenedAsItDoesBeside) {
    // The spot looks like yellow at 200. This matters below, where a file without spot colours has
    // to show it as that much yellow.
    CCMYKColour spot(MakeKymc(0, 0, 200, 0), u"Gold");
    spot.SetIsSpotColour(true);
    const CCMYKColour cyan(MakeKymc(200, 0, 0, 0)), black(MakeKymc(0, 0, 0, 255)),
        rich(MakeKymc(0, 80, 0, 255)), nearlyBlack(MakeKymc(0, 0, 0, 254));
    MixedPage  page;
    // Adds a box without a colour of its own and gives it a solid brush. The item is returned so
    // that a caller can turn it into text.
    const auto add = [&](const CRect& box, const CColour& colour) -> MixedPage::Item& {
        auto& item = page.AddBox(box, 0);
        item.brush = MakePtr<CGDIBrush>(&colour);
        return item;
    };
    add({0, 0, 400, 100}, cyan);
    add({0, 100, 400, 200}, spot);
    for (const int top : {0, 100}) {
        // The sign is a full block, so text covers its box evenly and can be measured like a
        // shape. Each row has four signs: black text, a black shape, black with magenta, and a
        // black one step short of full.
        add({10, top + 20, 90, top + 80}, black).text = u"\u2588";
        add({110, top + 20, 190, top + 80}, black);
        add({210, top + 20, 290, top + 80}, rich);
        add({310, top + 20, 390, top + 80}, nearlyBlack);
        // The veil has 254 of black, not 255, so it does not overprint itself. It takes away half
        // of the ink beneath it, whatever the signs do.
        page.AddBox({0, top + 50, 400, top + 90}, 0).brush = MakePtr<CGDIBrush>(&nearlyBlack, BYTE(128));
    }
    for (const auto version : {PDFSettings::PdfX1a, PDFSettings::Pdf13})
        for (const bool textAlone : {true, false})
            for (const bool recorded : {false, true}) {
                settings.pdfVersion         = version;
                // PDF/X-1a keeps Gold as a plate and PDF 1.3 is published without spot colours, so
                // both ways of carrying the lower ground are covered.
                settings.retainSpotColour   = version == PDFSettings::PdfX1a;
                settings.overprintBlackText = textAlone;
                settings.overprintBlack     = !textAlone;
                recorded ? PublishTree([&](IRenderTarget& target) { page.Draw(target); }) : Publish(page);
                Separate();
                // A plate of its own shows the spot at full strength, 255. Converted to process
                // inks, the same ground is only the 200 of yellow that Gold is made of.
                const char* const ofGold = settings.retainSpotColour ? "Gold" : "Yellow";
                const int         gold   = settings.retainSpotColour ? 255 : 200;
                for (const auto& [name, top, full] : {std::tuple("Cyan", 0, 200), {ofGold, 100, gold}}) {
                    const auto plate = GetPlate(name);
                    // Just one of the two settings is on in a round, so either the text or the
                    // shapes keep the ground. On the cyan row with text alone, text is 200 and
                    // shape 0; otherwise they change places.
                    const int  text = textAlone ? full : 0, shape = full - text;
                    // The samples are text, black shape, rich black and nearly black. Rich black
                    // follows the setting for shapes in spite of its magenta; nearly black knocks
                    // out in every round.
                    for (const auto& [x, ink] : {std::pair(25, text), {150, shape}, {250, shape}, {350, 0}}) {
                        const std::string where =
                            FormatA("%s %d, %d %d %d", name, x, version, textAlone, recorded);
                        EXPECT_NEAR(InkAt(*plate, x, top + 40), ink, 2) << where;
                        // At top + 60 the veil lies above the signs, so half of what is left there
                        // remains: 200 becomes 100, and a ground that was knocked out stays 0.
                        EXPECT_NEAR(InkAt(*plate, x, top + 60), ink / 2, 2) << where << " flattened";
                    }
                }
                const auto own = GetPlate("Black");
                EXPECT_EQ(InkAt(*own, 25, 40), 255);
                // Above the veil the text is plain full black. Under it 254 is laid over 255 at
                // half opacity, which may differ from 255 by one.
                EXPECT_NEAR(InkAt(*own, 25, 60), 255, 1);
                // The rich black's magenta of 80 is halved by the veil as well, which shows that
                // the other ink of an overprinting sign is still printed.
                EXPECT_NEAR(InkAt(*GetPlate("Magenta"), 250, 60), 40, 2);
            }
}

// Type lies beneath a cut line and a varnish that are multiplied. Nothing of it becomes a picture.
TEST_F(PdfPlates, FullSpotColoursThatMultiplyStayShapesWhereNothingBlends) {
    // Makes a solid fill of a named spot colour that multiplies. The fill is returned by itself,
    // as one is used for a brush and the other for a pen.
    const auto multiplied = [](const char16_t* name, DWORD kymc) {
        CCMYKColour spot(kymc, name);
        spot.SetIsSpotColour(true);
        const auto fill = MakePtr<CFillSolid>(spot);
        fill->SetBlendMode(Fill::Multiply);
        return fill;
    };
    const auto        varnish = multiplied(u"Varnish", 0), cut = multiplied(u"Cut", MakeKymc(0, 255, 0, 0));
    const CCMYKColour black(MakeKymc(0, 0, 0, 255));
    MixedPage         page;
    page.AddBox({20, 20, 200, 130}, 0).brush = MakePtr<CGDIBrush>(&black);
    auto& line                               = page.AddBox({40, 40, 300, 100}, 0);
    line.brush                               = nullptr;
    // The pen is 10 points wide and lies evenly about the box edge, so at y 40 it covers 35 to 45.
    // The point (100, 40) is therefore on the line and on the black box at once.
    line.pen = MakePtr<CGDIPen>(cut.get(), nullptr, MakePtr<CLineStyleSolid>(10'000).get());
    for (const bool recorded : {false, true})
        for (const auto version : {PDFSettings::PdfX1a, PDFSettings::Pdf13}) {
            const std::string where = FormatA("%d %d", recorded, version);
            settings.pdfVersion     = version;
            // The varnish is the third item and belongs only to the PDF/X rounds. The rounds
            // alternate between the versions, so it is added when just two items are there and cut
            // off again for PDF 1.3.
            if (version == PDFSettings::PdfX1a && page.items.size() == 2)
                page.AddBox({10, 10, 350, 140}, 0).brush = MakePtr<CGDIBrush>(varnish.get(), nullptr);
            else if (version == PDFSettings::Pdf13)
                page.items.resize(2); // readers without overprint would hide the type
            recorded ? PublishTree([&](IRenderTarget& target) { page.Draw(target); }) : Publish(page);
            // The file's own text is searched for an image, since correct plates alone would not
            // reveal that type had been turned into pixels.
            EXPECT_THAT(Source(), Not(HasSubstr("/Subtype /Image"))) << where;
            Separate();
            EXPECT_EQ(InkAt(*GetPlate("Black"), 100, 40), 255) << where;
            EXPECT_EQ(InkAt(*GetPlate("Cut"), 100, 40), 255) << where;
            // The varnish is asked for only where it was drawn. Its fill has no process ink, so a
            // full plate has to come from the spot colour itself.
            if (version == PDFSettings::PdfX1a) {
                EXPECT_EQ(InkAt(*GetPlate("Varnish"), 100, 70), 255) << where;
            }
        }

    // Lines that reach the file as outlines
    CLineStyleSolid twin(12'000), arrow(8'000);
    // A line of several strokes and one with an arrowhead: both should stay shapes and multiply
    // like the simple line above.
    twin.SetMultiStyle(CLineStyle::Multi_ThickInnerOuter);
    arrow.SetFinishLineEnd(LineEnd::TriangularArrowFilled);
    for (const CLineStyle* const style : {&twin, &arrow}) {
        PublishTree([&](IRenderTarget& target) {
            target.DrawRectangle(Points(20, 20, 200, 130), MakePtr<CGDIBrush>(&black).get(), nullptr);
            // Points scales whole rectangles, so the top left corner of one is used to get a
            // scaled point. The sizes given with it have no effect here.
            target.DrawLine(Points(40, 40, 0, 0).TopLeft(), Points(300, 40, 0, 0).TopLeft(),
                            MakePtr<CGDIPen>(cut.get(), nullptr, style).get());
        });
        EXPECT_THAT(Source(), Not(HasSubstr("/Subtype /Image")));
        Separate();
        // The compound line is 12 wide about y 40 and so reaches from 34 to 46. It is measured at
        // 36, away from its middle, where it need not have ink; the arrow's line is solid at its
        // middle.
        const int y = style == &twin ? 36 : 40;
        EXPECT_EQ(InkAt(*GetPlate("Black"), 100, y), 255);
        EXPECT_EQ(InkAt(*GetPlate("Cut"), 100, y), 255);
    }
}

// When the flattened area has more spot colours than can be kept, a colour with ink can be
// converted to process inks, but one without would vanish. So Cut, the fourth, is given up and
// Varnish, the fifth, stays.
TEST_F(PdfPlates, OfTooManySpotColoursInAPictureTheFirstAndThoseWithoutInkStay) {
    const char16_t* const names[] = {u"Brick", u"Sea", u"Moss", u"Cut", u"Varnish"};
    const CCMYKColour     black(MakeKymc(0, 0, 0, 255));
    MixedPage             page;
    for (int i = 0; i < 5; ++i) {
        // The first four colours differ only in name, each made of 200 magenta. Only the order and
        // the lack of ink in the fifth can decide which of them are kept.
        CCMYKColour spot(i == 4 ? 0 : MakeKymc(0, 200, 0, 0), names[i]);
        spot.SetIsSpotColour(true);
        page.AddBox({20 + 60 * i, 50, 60 + 60 * i, 90}, 0).brush = MakePtr<CGDIBrush>(&spot);
    }
    // The veil covers all five boxes, so they are flattened together. At an opacity of 100 it
    // leaves 155 of 255 of what is beneath.
    page.AddBox({10, 20, 390, 130}, 0).brush = MakePtr<CGDIBrush>(&black, BYTE(100));
    settings.pdfVersion                      = PDFSettings::PdfX1a;
    for (const bool recorded : {false, true}) {
        recorded ? PublishTree([&](IRenderTarget& target) { page.Draw(target); }) : Publish(page);
        // One warning is wanted in each round, not one more than in the round before. The
        // assertion stops the test here, as the next line reads the first warning.
        ASSERT_EQ(warnings.size(), 1u);
        EXPECT_THAT(ToUtf8(warnings[0]), HasSubstr("Cut"));
        Separate();
        // A kept spot should have about 255 * 155 / 255 = 155 on its plate, safely above 140.
        // Index 3 is left out because Cut has no plate to ask for.
        for (const int i : {0, 1, 2, 4})
            EXPECT_GT(InkAt(*GetPlate(ToUtf8(names[i])), 40 + 60 * i, 70), 140) << i << recorded;
        // This is the middle of the box of Cut, 40 + 60 * 3. Its 200 of magenta come through the
        // veil as about 122.
        EXPECT_GT(InkAt(*GetPlate("Magenta"), 220, 70), 100) << recorded;
    }
}

// Gold lies beneath the upper row and cyan beneath the lower one.
TEST_F(PdfPlates, BlackOverprintsWhereItFadesIsClippedSoftlyOrLiesInAGroup) {
    CCMYKColour gold(MakeKymc(0, 0, 200, 0), u"Gold");
    gold.SetIsSpotColour(true);
    const CCMYKColour cyan(MakeKymc(200, 0, 0, 0)), black(MakeKymc(0, 0, 0, 255)),
        rich(MakeKymc(0, 80, 0, 255)), magenta(MakeKymc(0, 255, 0, 0));
    // The soft edge has a width of 10000, which is 10 points on this page, so half of the ink is
    // wanted 5 points inside the clip.
    const ClipParameters soft(nullptr, 10000, ALTERNATE);
    for (const auto version : {PDFSettings::Pdf13, PDFSettings::Pdf14, PDFSettings::Pdf17})
        for (const bool spots : {true, false}) {
            const std::string where     = FormatA("%d %d", version, spots);
            // The gold ground is 255 on its own plate, or 200 of yellow when spot colours are not
            // retained. The cyan ground is 200 in both cases.
            const int         paper     = spots ? 255 : 200;
            settings.pdfVersion         = version;
            settings.retainSpotColour   = spots;
            settings.overprintBlackText = true;
            // Has to be reset in each round, because the second half of the loop turns it on for
            // the group and the setting would carry over.
            settings.overprintBlack     = false;
            Publish([&](CRenderContext& context) {
                const CFontSession font(&context, CGDIFont(u"DejaVu Sans", -80000));
                for (const int top : {0, 100}) {
                    const CBrushSession ground(&context, top ? &cyan : &gold);
                    context.Rectangle(Points(0, top, 400, top + 100));
                    // The text fades from opaque at x 10 to clear at x 70, which leaves about half
                    // of its black at x 40.
                    CTransparencyLinear fading;
                    fading.SetDefaultControls(Points(10, top, 70, top + 100));
                    {
                        // The inner scope ends this session, so the fading brush is gone before
                        // the solid one is selected for the clipped drawing.
                        const CBrushSession fades(&context, MakePtr<CFillSolid>(black).get(), &fading);
                        context.TextOutW(CPoint(10'000, (top + 80) * 1000), u"\u2588");
                    }
                    const CBrushSession brush(&context, &black);
                    // The clip is a path in thousandths of a point, from 110 to 170 across and 10
                    // to 90 down in each row. Both the second text and the rectangle are cut by
                    // it.
                    T2DArrayPoint       area;
                    for (const CPoint corner : {CPoint(110, 10), {170, 10}, {170, 90}, {110, 90}})
                        area.push_back({corner.x * 1000, (corner.y + top) * 1000});
                    context.PushClipArea(&area, nullptr, &soft);
                    context.TextOutW(CPoint(105'000, (top + 80) * 1000), u"\u2588");
                    context.Rectangle(Points(160, top, 200, top + 100)); // is no text
                    context.PopClipArea();
                }
            });
            Separate();
            const auto ofGold = GetPlate(spots ? "Gold" : "Yellow"), ofCyan = GetPlate("Cyan"),
                       ofBlack = GetPlate("Black");
            // Bare ground at 5 and 250, fading text from 20 to 60, and clipped text from 110 to
            // 150. The ground has to be exactly whole at all of them, also where the text is only
            // partly opaque.
            for (const int x : {5, 20, 40, 60, 110, 115, 150, 250}) {
                EXPECT_EQ(InkAt(*ofGold, x, 50), paper) << x << " " << where;
                EXPECT_EQ(InkAt(*ofCyan, x, 150), 200) << x << " " << where;
            }
            // Here the black rectangle lies in the soft edge, 5 points from where the clip ends.
            // As a shape it knocks out under these settings, so some of the ground has to be gone.
            EXPECT_LE(InkAt(*ofGold, 165, 50), 200) << where;
            EXPECT_NEAR(InkAt(*ofBlack, 40, 50), 127, 4) << where;
            // The point lies halfway through the soft edge, where the ink changes quickly from one
            // pixel to the next; hence the wide tolerance.
            EXPECT_NEAR(InkAt(*ofBlack, 115, 50), 127, 25) << where;
            EXPECT_EQ(InkAt(*ofBlack, 140, 150), 255) << where;

            settings.overprintBlack = true;
            // In the group: black alone, black on what is translucent and knocks out, and black with magenta.
            // The finer one is made in tiles.
            settings.transAreaDpi = version == PDFSettings::Pdf17 ? 600 : 150;
            PublishTree([&](IRenderTarget& target) {
                target.DrawRectangle(Points(0, 0, 400, 100), MakePtr<CGDIBrush>(&gold).get(), nullptr);
                target.DrawRectangle(Points(0, 100, 400, 200), MakePtr<CGDIBrush>(&cyan).get(), nullptr);
                target.PushTransparencyGroup({}, {});
                // Half magenta lies at 100 to 300. One black box stands clear of it, one stands
                // upon it and the rich black stands to the right, so the columns show each case by
                // itself.
                const CGDIBrush half(&magenta, 128), solid(&black), both(&rich);
                target.DrawRectangle(Points(100, 0, 300, 200), &half, nullptr);
                target.DrawRectangle(Points(20, 20, 80, 180), &solid, nullptr);
                target.DrawRectangle(Points(120, 20, 180, 180), &solid, nullptr);
                target.DrawRectangle(Points(320, 20, 380, 180), &both, nullptr);
                target.PopTransparencyGroup();
            });
            Separate();
            // Magenta at half opacity leaves 127 of 255 of the ground, and black on top of it
            // takes no more: 110, 150 and 250 want the same. Where only black or rich black lies
            // on the ground, it stays whole. The rows of zeros show that neither ground reaches
            // the other row.
            const struct {
                const char* plate;
                int         y, amounts[5]; // at 50, 110, 150, 250 and 350
            } wanted[] = {{spots ? "Gold" : "Yellow", 50, {paper, paper / 2, paper / 2, paper / 2, paper}},
                          {"Cyan", 150, {200, 100, 100, 100, 200}},
                          {spots ? "Gold" : "Yellow", 150, {}},
                          {"Cyan", 50, {}},
                          {"Magenta", 50, {0, 128, 128, 128, 80}},
                          {"Black", 150, {255, 0, 255, 0, 255}}};
            // The amounts are read at the middle heights of the rows, 50 for gold and 150 for
            // cyan. The plate is fetched once for its five points.
            for (const auto& [name, y, amounts] : wanted)
                for (const auto plate = GetPlate(name); const int i : {0, 1, 2, 3, 4})
                    EXPECT_NEAR(InkAt(*plate, std::array{50, 110, 150, 250, 350}[i], y), amounts[i], 2)
                        << name << " " << i << " " << where;
        }
}

// What is in one text object of a file knocks itself out.
TEST_F(PdfPlates, TextLiesOnTheTranslucentOutlinesOfTextsBeforeIt) {
    CCMYKColour coral(MakeKymc(0, 160, 120, 0), u"Coral");
    coral.SetIsSpotColour(true);
    const CCMYKColour cyan(MakeKymc(128, 0, 0, 0)), black(MakeKymc(0, 0, 0, 255));
    const CFillSolid  ink(black);
    // The pen is 20 points wide and half opaque, and the items that use it have no brush. Around a
    // box edge at x 50 it covers 40 to 60.
    const auto        shadow = MakePtr<CGDIPen>(&ink, MakePtr<CTransparencyFlat>(BYTE(128)).get(),
                                         MakePtr<CLineStyleSolid>(20'000).get());
    MixedPage         page;
    const auto        write = [&](const CRect& box) -> MixedPage::Item& {
        auto& item = page.AddBox(box, 0);
        item.text  = u"\u2588";
        item.brush = nullptr;
        return item;
    };
    page.AddBox({0, 0, 400, 200}, 0).brush = MakePtr<CGDIBrush>(&cyan);
    // The same outline is drawn twice so that the two have to add up. If both knocked each other
    // out as one object, only a single layer of 128 would be seen.
    write({50, 50, 150, 150}).pen          = shadow;
    write({50, 50, 150, 150}).pen          = shadow;
    // This text starts at 60, inside the outlines, and is opaque. It has to knock out the cyan
    // wholly and show at full strength.
    write({60, 60, 140, 140}).brush        = MakePtr<CGDIBrush>(&coral);
    write({300, 100, 320, 120}).brush      = MakePtr<CGDIBrush>(&black);
    for (const auto version : {PDFSettings::Pdf14, PDFSettings::Pdf17})
        for (const bool overprints : {false, true})
            for (const bool recorded : {false, true}) {
                const std::string where = FormatA("%d %d %d", version, overprints, recorded);
                settings.pdfVersion     = version;
                settings.overprintBlack = overprints;
                recorded ? PublishTree([&](IRenderTarget& target) { page.Draw(target); }) : Publish(page);
                Separate();
                EXPECT_EQ(InkAt(*GetPlate("Coral"), 80, 100), 255) << where;
                EXPECT_EQ(InkAt(*GetPlate("Cyan"), 80, 100), 0) << where;
                // Two layers of half opacity leave about a quarter of the paper: 255 * (1 - (127 /
                // 255) * (127 / 255)) is 192. The point lies left of the coral text, which begins
                // at 60.
                EXPECT_NEAR(InkAt(*GetPlate("Black"), 46, 100), 192, 2) << where; // both
            }
}

// Gold lies beneath the upper row and cyan beneath the lower one.
TEST_F(PdfPlates, BlackThatMultipliesLeavesOtherInksWhole) {
    // The copy is taken before the first colour is marked as a spot, so it needs the mark itself.
    // It keeps the name, and its tint of 50 puts about 128 of ink on the plate called Gold.
    CCMYKColour gold(MakeKymc(0, 0, 200, 0), u"Gold"), pale = gold;
    gold.SetIsSpotColour(true);
    pale.SetIsSpotColour(true);
    pale.SetTint(50);
    const CCMYKColour cyan(MakeKymc(128, 0, 0, 0)), black(MakeKymc(0, 0, 0, 255));
    const auto        ink = MakePtr<CFillSolid>(black);
    ink->SetBlendMode(Fill::Multiply);
    const auto  brush = MakePtr<CGDIBrush>(ink.get(), nullptr);
    // A spot colour that looks black is still a colour with a plate of its own. Its ink belongs on
    // Night and not on Black.
    CCMYKColour night(MakeKymc(0, 0, 0, 255), u"Night");
    night.SetIsSpotColour(true);
    const auto spotInk = MakePtr<CFillSolid>(night);
    spotInk->SetBlendMode(Fill::Multiply);
    const auto picture = MakePtr<CMonoBitmap>();
    picture->CreateNoFill(8, 8, 8, Kernel::ColourOrder::Grey, Kernel::BitmapOrigin::Top);
    // The bitmap is made without being filled, so its pixels have to be set before use. Zero is
    // black in this grey picture, and the brush then prints it as full ink.
    picture->Clear(0);
    MixedPage page;
    for (const int top : {0, 100}) {
        // Each row has the same four things in multiplied black on its ground: a shape, a letter,
        // an outline and a coloured picture.
        page.AddBox({0, top, 400, top + 100}, 0).brush     = MakePtr<CGDIBrush>(top ? &cyan : &pale);
        page.AddBox({10, top + 20, 90, top + 80}, 0).brush = brush;
        auto& letter                                       = page.AddBox({110, top + 20, 190, top + 80}, 0);
        letter.text                                        = u"\u2588";
        letter.brush                                       = brush;
        auto& line                                         = page.AddBox({220, top + 30, 280, top + 70}, 0);
        line.brush                                         = nullptr;
        // An outline of 20 points about x 220 covers 210 to 230, so the sample at 220 is in the
        // middle of the line.
        line.pen = MakePtr<CGDIPen>(ink.get(), nullptr, MakePtr<CLineStyleSolid>(20'000).get());
        page.AddPicture({310, top + 20, 390, top + 80}, picture).brush =
            MakePtr<CGDIBrush>(spotInk.get(), nullptr);
    }
    settings.overprintBlack = settings.overprintBlackText = true;
    for (const auto version : {PDFSettings::Pdf14, PDFSettings::Pdf17})
        for (const bool recorded : {false, true}) {
            settings.pdfVersion = version;
            recorded ? PublishTree([&](IRenderTarget& target) { page.Draw(target); }) : Publish(page);
            Separate();
            const auto ofGold = GetPlate("Gold"), ofCyan = GetPlate("Cyan"), own = GetPlate("Black"),
                       ofNight = GetPlate("Night");
            // The ground by itself, then shape, letter, line and picture. The wanted 128 is the
            // same at all of them, since multiplying black adds to the ground's ink without
            // removing it.
            for (const int x : {5, 50, 140, 220, 350}) {
                const std::string where = FormatA("%d, %d %d", x, version, recorded);
                EXPECT_NEAR(InkAt(*ofGold, x, 50), 128, 2) << where;
                EXPECT_NEAR(InkAt(*ofCyan, x, 150), 128, 2) << where;
                // The picture at 350 is printed with the spot colour, so it is looked for on
                // Night; the other things are looked for on Black. At 5 nothing was drawn in
                // black.
                EXPECT_EQ(InkAt(x == 350 ? *ofNight : *own, x, 50), x == 5 ? 0 : 255) << where;
            }
        }
}

// Also where the page is flattened, and on a page that is a plate
TEST_F(PdfPlates, BlackThatIsLightenedKnocksOut) {
    const CCMYKColour magenta(MakeKymc(0, 128, 0, 0)), black(MakeKymc(0, 0, 0, 255));
    CDrawModeSepCMYK  plate(CDrawModeSepCMYK::SepMagenta);
    // Number 3 is black, counting cyan, magenta and yellow from 0. With it black overprints on the
    // magenta plate, as overprintBlack makes it do in an ordinary page.
    plate.AddOverPrintProcess(3);
    Drawing page([&](CRenderContext& context) {
        const auto fill = [&](const CColour& colour, const CRect& box, BYTE opacity = 255) {
            const CBrushSession brush(&context, CGDIBrush(&colour, opacity));
            context.Rectangle(box);
        };
        fill(magenta, Points(0, 0, 400, 100));
        // A shade makes the black lighter than full, so it may no longer overprint and has to
        // leave a hole in the magenta. The black at 120 is drawn after the pop and is full again.
        context.PushShade(40);
        fill(black, Points(20, 20, 80, 80));
        context.PopShade();
        fill(black, Points(120, 20, 180, 80));
        const CColourAttributes brighter(50, 0);
        context.PushColourAttributes(&brighter);
        fill(black, Points(220, 20, 280, 80));
        context.PopColourAttributes();
        // A translucent band of full black across all boxes brings flattening into the page. It
        // overprints, so at y 55 the magenta has to be the same as at y 30, outside the band.
        fill(black, Points(0, 50, 400, 60), 128);
    });
    settings.overprintBlack = true;
    // Without a mode the file is an ordinary page with four inks. With the plate the page itself
    // is the magenta separation, printed in black, and so the same amounts are read from Black
    // below.
    for (const auto version : {PDFSettings::PdfX1a, PDFSettings::Pdf17})
        for (const CDrawMode* const mode :
             {static_cast<const CDrawMode*>(nullptr), static_cast<const CDrawMode*>(&plate)}) {
            settings.pdfVersion = version;
            Publish(page, mode);
            Separate();
            const auto shown = GetPlate(mode ? "Black" : "Magenta");
            // The bare ground and the full black want the 128 of the ground; the shaded and the
            // brightened black want 0.
            for (const auto& [x, ink] : {std::pair(10, 128), {50, 0}, {150, 128}, {250, 0}})
                for (const int y : {30, 55})
                    EXPECT_NEAR(InkAt(*shown, x, y), ink, 2)
                        << x << "," << y << " " << version << (mode ? " plate" : "");
        }
}

// Registration colour belongs on every plate. Where a translucent box forces it into a picture,
// the spot plates still have to get it, even the plate of a colour used elsewhere on the page.
TEST_F(PdfPlates, AllHoldWhatIsRegisteredWhereItBecomesAPicture) {
    CCMYKColour lagoon(MakeKymc(220, 0, 110, 0), u"Lagoon"), pink(MakeKymc(0, 200, 100, 0), u"Pink");
    lagoon.SetIsSpotColour(true);
    pink.SetIsSpotColour(true);
    const CRegistrationColour everywhere;
    MixedPage                 page;
    page.AddBox({0, 0, 100, 100}, 0).brush  = MakePtr<CGDIBrush>(&lagoon);
    page.AddBox({200, 0, 250, 50}, 0).brush = MakePtr<CGDIBrush>(&everywhere);
    // The yellow veil runs from the lagoon box across bare paper into the registered box, and has
    // an opacity of 64. Pink is drawn far below it, so it takes no part in what is flattened.
    page.AddBox({20, 20, 230, 40}, RGB(255, 255, 0), 64);
    page.AddBox({0, 200, 100, 300}, 0).brush = MakePtr<CGDIBrush>(&pink);
    for (const auto& [version, space] : {std::pair(PDFSettings::PdfX1a, ColourSpace::Cmyk),
                                         {PDFSettings::Pdf13, ColourSpace::Cmyk},
                                         {PDFSettings::PdfX3, ColourSpace::Rgb}})
        for (const bool recorded : {false, true}) {
            settings.pdfVersion  = version;
            settings.colourSpace = space;
            recorded ? PublishTree([&](IRenderTarget& target) { page.Draw(target); }) : Publish(page);
            Separate();
            for (const CString& name : {lagoon.GetName(), pink.GetName()}) {
                const auto plate = GetPlate(ToUtf8(name));
                // Lagoon and pink take turns: at (10, 10) only the first plate has ink, at (50,
                // 250) only the second. So the registration ink is not got by mixing the plates.
                const int  own   = name == lagoon.GetName() ? 255 : 0;
                EXPECT_EQ(InkAt(*plate, 240, 10), 255) << version << recorded;
                // The veil has no spot ink and takes its share away: 255 * (255 - 64) / 255 = 191.
                EXPECT_NEAR(InkAt(*plate, 210, 30), 191, 2) << version << recorded;
                EXPECT_EQ(InkAt(*plate, 150, 30), 0) << version << recorded;
                EXPECT_EQ(InkAt(*plate, 10, 10), own) << version << recorded;
                EXPECT_EQ(InkAt(*plate, 50, 250), 255 - own) << version << recorded;
            }
            const auto seen = Look(); // by a reader that knows no overprinting
            // Registered black under a quarter of yellow light gives a red of about 64, so the
            // limit is 80. On paper alone the yellow leaves red nearly full.
            EXPECT_LE(RedOf(ColourAt(*seen, 210, 30)), 80) << version << recorded;
            EXPECT_GE(RedOf(ColourAt(*seen, 150, 30)), 240) << version << recorded;
        }
}

// Here the file is made in light, not in inks, and its spots are shown on paper both opaque,
// fading and half covering. The plate has to be right, the page has to look as on the screen, and
// nothing may be left on the process plates.
TEST_F(PdfPlates, PagesOfLightKeepASpotColourThatLiesOnPaper) {
    CRGBColour rouge(RGB(200, 40, 90), u"Rouge");
    rouge.SetIsSpotColour(true);
    const CFillSolid    solid(rouge);
    CTransparencyLinear fading;
    // Opacity falls evenly from the left edge to x 100. At x 10 it is nine tenths, which gives 229
    // of ink, and at 90 it is one tenth, 25.
    fading.SetDefaultControls(Points(0, 0, 100, 100));
    const CTransparencyFlat half(BYTE(128));
    MixedPage               page;
    page.AddBox({0, 0, 100, 100}, 0).brush    = MakePtr<CGDIBrush>(&solid, &fading);
    page.AddOval({200, 0, 300, 100}, 0).brush = MakePtr<CGDIBrush>(&solid, &half);
    for (int i = 0; i < 12; ++i) // more than are flattened one by one
        page.AddOval({i * 30, 150, i * 30 + 30, 180}, 0).brush = MakePtr<CGDIBrush>(&solid, &half);
    // Drawn before any file is made and kept for all rounds, as the page itself does not change.
    const auto       screen = page.DrawInContext();
    // The memory budget belongs to the whole process. It is put back at the end of the scope, also
    // when the test leaves early, so that later tests do not run with little memory.
    MemoryManager&   memory = MemoryManager::GetInstance();
    const size_t     budget = memory.GetBudget();
    const AtScopeEnd reset([&] { memory.SetBudget(budget); });
    settings.colourSpace = ColourSpace::Rgb;
    for (const auto& [version, room] : {std::pair(PDFSettings::Pdf17, budget),
                                        {PDFSettings::Pdf17, 1 << 18}, // which makes it in bands
                                        {PDFSettings::Pdf13, budget},
                                        {PDFSettings::PdfX3, budget}})
        for (const bool recorded : {false, true}) {
            settings.pdfVersion = version;
            memory.SetBudget(room);
            recorded ? PublishTree([&](IRenderTarget& target) { page.Draw(target); }) : Publish(page);
            // The colour must not be given up or converted silently, so a warning counts as a
            // failure too.
            EXPECT_TRUE(warnings.empty());
            EXPECT_LE(WrongPixels(*Look(), *screen), 0.1) << version << recorded;
            Separate();
            const auto own = GetPlate("Rouge"), magenta = GetPlate("Magenta");
            for (const auto& [x, ink] : {std::pair(10, 229), {50, 127}, {90, 25}, {250, 128}}) {
                EXPECT_NEAR(InkAt(*own, x, 50), ink, 3) << version << recorded;
                // The spot has to lie on its own plate only. Ink on the magenta plate would mean
                // it had been printed twice or converted.
                EXPECT_EQ(InkAt(*magenta, x, 50), 0) << version << recorded;
            }
            // The middle of the last of the twelve ovals, 330 + 15. It shows that the one drawn
            // last is kept when they are flattened together.
            EXPECT_NEAR(InkAt(*own, 345, 165), 128, 2) << version << recorded;
        }
}

// A page that is drawn through a draw mode of the host's, which settles the inks
TEST_F(PdfPlates, APageMayBeAPlate) {
    const WideDocument colours;
    manager = &colours;
    CCMYKColour pink(MakeKymc(0, 200, 100, 0), u"Pink");
    pink.SetIsSpotColour(true);
    const CCMYKColour cyan(0xFF000000), magenta(0x00C80000);
    CDrawModeSepCMYK  process(CDrawModeSepCMYK::SepMagenta);
    // With the spot excluded, the magenta plate must not show the 200 of magenta that pink is made
    // of. Only the plate of the spot itself has it.
    process.AddExcludedColour(&pink);
    const CDrawModeSepSpot own(pink);
    // The plate of the spot wants pink at full strength and no magenta. The magenta plate wants
    // the reverse, with its own 200 left as it is.
    const struct {
        const CDrawMode& plate;
        int              pink, magenta;
    } cases[] = {{own, 255, 0}, {process, 0, 200}};
    for (const auto& [version, space] : {std::pair(PDFSettings::Pdf17, ColourSpace::Cmyk),
                                         {PDFSettings::Pdf13, ColourSpace::Cmyk},
                                         {PDFSettings::Pdf13, ColourSpace::Grayscale}})
        for (const auto& wanted : cases) {
            settings.pdfVersion  = version;
            settings.colourSpace = space;
            // The draw mode is pushed inside the page and popped before it ends, as a host would
            // do it, instead of being handed to Publish.
            Publish([&](CRenderContext& context) {
                context.PushDrawMode(&wanted.plate);
                for (const CColour* const colour : std::initializer_list<const CColour*>{&pink, &magenta}) {
                    const CRect  box = colour == &pink ? Points(0, 0, 100, 100) : Points(100, 0, 200, 100);
                    // Both ends are equal, so the round gradient is even in colour; it still takes
                    // the path of a gradient through the draw mode.
                    CFillConical round;
                    round.SetDefaultControls(box);
                    round.Clear();
                    round.Add(*colour, 0);
                    round.Add(*colour, GradientEnd);
                    const CBrushSession brush(&context, &round, nullptr);
                    context.Rectangle(box);
                }
                const CRect         apart = Points(200, 0, 300, 100);
                const CBrushSession beneath(&context, &cyan);
                context.Rectangle(apart);
                CFillSolid difference(pink);
                difference.SetBlendMode(Fill::Difference);
                const CBrushSession above(&context, &difference, nullptr);
                context.Rectangle(apart);
                context.PopDrawMode();
            });
            Separate();
            const auto black = GetPlate("Black");
            // The plate is printed in black whatever ink it stands for. The samples lie beside the
            // middle of the cones at (50, 50) and (150, 50), where all their rays meet.
            EXPECT_NEAR(InkAt(*black, 30, 60), wanted.pink, 2) << version;
            EXPECT_NEAR(InkAt(*black, 130, 60), wanted.magenta, 2) << version;
            EXPECT_EQ(InkAt(*black, 250, 50), 255) << version; // as bitmaps show these plates
            // No shape reaches this point, so the plate has to leave the paper clean there.
            EXPECT_EQ(InkAt(*black, 50, 150), 0) << version;
        }
}

// Shades and brightness change a colour's inks, of which the plate then takes one: as greys, on every page
TEST_F(PdfPlates, APageThatIsAPlateHasItsInkOfChangedColours) {
    const WideDocument colours;
    manager = &colours;
    const CCMYKColour cyan(0xFF000000), yellow(0x0000FF00), black(0x000000FF);
    const CRGBColour  red(RGB(200, 40, 60));
    CColourAttributes brighter;
    brighter.SetBrightness(60);
    // The upper row is cyan, black and a colour of light under a shade of 40. The lower row is
    // yellow under brightness, as a plain fill, a straight and a round gradient, to take the
    // changed colour along each of these ways.
    const auto draw = [&](CRenderContext& context) {
        context.PushShade(40);
        int left = 0;
        for (const CColour* const colour : std::initializer_list<const CColour*>{&cyan, &black, &red}) {
            const CBrushSession brush(&context, colour);
            context.Rectangle(Points(left, 0, left + 50, 50));
            left += 50;
        }
        context.PopShade();
        context.PushColourAttributes(&brighter);
        const CRect  place = Points(50, 50, 100, 100), turned = Points(100, 50, 150, 100);
        CFillLinear  straight;
        CFillConical round;
        straight.SetDefaultControls(place);
        round.SetDefaultControls(turned);
        for (CFillGradient* const gradient : std::initializer_list<CFillGradient*>{&straight, &round}) {
            // Equal ends once more: with a single colour, a difference between the plates is due
            // to the change of colour and not to the position in the gradient.
            gradient->Clear();
            gradient->Add(yellow, 0);
            gradient->Add(yellow, GradientEnd);
        }
        const CFillSolid   plain(yellow);
        const CFill* const fills[] = {&plain, &straight, &round};
        for (int i = 0; i < 3; ++i) {
            const CBrushSession brush(&context, fills[i], nullptr);
            context.Rectangle(Points(i * 50, 50, i * 50 + 50, 100));
        }
        context.PopColourAttributes();
    };
    // This first file, in inks and without a draw mode, is the measure. Its four plates are kept
    // before anything else is published.
    Publish(draw);
    Separate();
    const std::string     names[] = {"Cyan", "Magenta", "Yellow", "Black"};
    Kernel::CPtr<CBitmap> wanted[4];
    for (int ink = 0; ink < 4; ++ink)
        wanted[ink] = GetPlate(names[ink]);
    // A shade of 40 leaves 60 percent of full black: 255 * 0.6 = 153. This fixed number makes sure
    // that the shade has an effect before the plates are compared with each other.
    EXPECT_NEAR(InkAt(*wanted[3], 75, 25), 153, 2);

    Drawing page(draw);
    for (const ColourSpace space : {ColourSpace::Cmyk, ColourSpace::Grayscale})
        for (int ink = 0; ink < 4; ++ink) {
            // The ink numbers run from cyan to black, in the same order as the names above, so
            // each plate is compared with the one of the same index.
            const CDrawModeSepCMYK plate{CDrawModeSepCMYK::SepColour(ink)};
            settings.colourSpace = space;
            Publish(page, &plate);
            Separate();
            // The plate of any ink is printed in black alone. Ink on the cyan plate would mean
            // that the changed colour came through as a colour again.
            const auto printed = GetPlate("Black"), beside = GetPlate("Cyan");
            // The middle of each cell, except in the last: the sample for the round gradient is
            // moved from its centre (125, 75) to (120, 85).
            for (const CPoint at : {CPoint(25, 25), {75, 25}, {125, 25}, {25, 75}, {75, 75}, {120, 85}}) {
                EXPECT_NEAR(InkAt(*printed, at.x, at.y), InkAt(*wanted[ink], at.x, at.y), 2)
                    << names[ink] << " at " << at.x << ' ' << at.y << ", " << int(space);
                EXPECT_EQ(InkAt(*beside, at.x, at.y), 0) << names[ink] << " at " << at.x << ' ' << at.y;
            }
        }
}

// These look at all inks beneath them, of which a reader of one plate sees one.
TEST_F(PdfPlates, HueAndItsLikeBlendAllInksOnAPageThatIsAPlate) {
    const CCMYKColour cyan(MakeKymc(128, 0, 0, 0)), yellow(MakeKymc(0, 0, 255, 0));
    MixedPage         page;
    page.AddBox({0, 0, 400, 100}, 0).brush = MakePtr<CGDIBrush>(&cyan);
    int left                               = 0;
    // Each mode has a column with a rectangle in the upper half and an oval in the lower half, all
    // in yellow over cyan. The two shapes should blend alike.
    for (const auto mode : {Fill::Hue, Fill::Saturation, Fill::Color, Fill::Luminosity}) {
        CFillSolid fill(yellow);
        fill.SetBlendMode(mode);
        page.AddBox({left, 0, left + 50, 50}, 0).brush    = MakePtr<CGDIBrush>(&fill, nullptr);
        page.AddOval({left, 50, left + 50, 100}, 0).brush = MakePtr<CGDIBrush>(&fill, nullptr);
        left += 50;
    }
    const auto record = [&](IRenderTarget& target) { page.Draw(target); };
    Publish(page);
    Separate();
    // Taken from the ordinary page before the loop publishes new files. The blended result for
    // each ink is what its single plate has to show.
    const auto cyans = GetPlate("Cyan"), yellows = GetPlate("Yellow");
    // Only the two inks used on this page are followed, 0 for cyan and 2 for yellow. Neither can
    // be found from its own plate alone.
    for (const int ink : {0, 2})
        for (const bool recorded : {false, true}) {
            const CDrawModeSepCMYK plate{CDrawModeSepCMYK::SepColour(ink)};
            recorded ? PublishTree(record, &plate) : Publish(page, &plate);
            Separate();
            const auto printed = GetPlate("Black");
            for (int x = 25; x < 200; x += 50)
                for (const int y : {25, 75})
                    EXPECT_NEAR(InkAt(*printed, x, y), InkAt(ink == 0 ? *cyans : *yellows, x, y), 3)
                        << ink << " at " << x << ' ' << y << ", " << recorded;
        }
}

// A spot plate on which black overprints: black drawn on the gold leaves it whole, in a shape, a
// translucent shape, a letter and an outline. Another colour drawn there still knocks it out.
TEST_F(PdfPlates, WhatOverprintsIsLeftOutOfAPageThatIsAPlate) {
    CCMYKColour gold(MakeKymc(30, 90, 200, 0), u"Gold");
    gold.SetIsSpotColour(true);
    const CCMYKColour black(MakeKymc(0, 0, 0, 255)), cyan(MakeKymc(255, 0, 0, 0));
    MixedPage         page;
    page.AddBox({0, 0, 400, 100}, 0).brush   = MakePtr<CGDIBrush>(&gold);
    page.AddBox({10, 20, 50, 80}, 0).brush   = MakePtr<CGDIBrush>(&black);
    page.AddBox({110, 20, 150, 80}, 0).brush = MakePtr<CGDIBrush>(&black, BYTE(128));
    auto& letter                             = page.AddBox({60, 20, 100, 80}, 0);
    letter.text                              = u"\u2588";
    letter.brush                             = MakePtr<CGDIBrush>(&black);
    // A cyan box from 170 to 230 with a black outline of 20 points, which covers 160 to 180. One
    // item has to be split: its fill takes the gold away and its line leaves it.
    auto& lined                              = page.AddBox({170, 30, 230, 70}, 0);
    lined.brush                              = MakePtr<CGDIBrush>(&cyan);
    lined.pen                                = MakePtr<CGDIPen>(&black, 20'000.);
    CDrawModeSepSpot plate(gold);
    // Has to be set before publishing, as the plate decides by it which inks are left out; hence
    // the plate is not constant.
    plate.AddOverPrintProcess(3);
    for (const auto version : {PDFSettings::Pdf17, PDFSettings::Pdf13})
        for (const bool recorded : {false, true}) {
            settings.pdfVersion = version;
            recorded ? PublishTree([&](IRenderTarget& target) { page.Draw(target); }, &plate)
                     : Publish(page, &plate);
            Separate();
            const auto printed = GetPlate("Black");
            // At 165 the sample is on the outline but outside the cyan, so the gold stays at 255.
            // At 200 it is in the fill, which leaves 0.
            for (const auto& [x, ink] : {std::pair(30, 255), {80, 255}, {130, 255}, {165, 255}, {200, 0}})
                EXPECT_EQ(InkAt(*printed, x, 50), ink) << x << " " << version << recorded;
        }
}

// Black where nothing is drawn; a second Render leaves the first as it is.
TEST_F(PdfPlates, ANegativeHasBlackPaper) {
    const CDrawModeInvert negative;
    // Makes a page with one black box. The values are copied into the drawing, which is rendered
    // only after this function has returned.
    const auto            drawBox = [](int left, BYTE opacity) {
        return Drawing([=](CRenderContext& context) {
            const CBrushSession brush(&context, RGB(0, 0, 0), opacity);
            context.Rectangle(Points(left, 50, left + 50, 100));
        });
    };
    for (const auto& [version, space] : {std::pair(PDFSettings::Pdf17, ColourSpace::Rgb),
                                         {PDFSettings::Pdf13, ColourSpace::Rgb},
                                         {PDFSettings::Pdf17, ColourSpace::Grayscale},
                                         {PDFSettings::Pdf13, ColourSpace::Grayscale}}) {
        settings.pdfVersion  = version;
        settings.colourSpace = space;
        // The steps that Publish otherwise does are written out, since two drawings have to be
        // rendered into one page while the mode stays pushed.
        Open();
        device->BeginPage(MixedPage::paper);
        CPdfRC context;
        context.SetPDFSettings(&settings);
        ASSERT_TRUE(context.Create(MixedPage::paper, device->GetHandle()));
        context.PushDrawMode(&negative);
        Drawing solid = drawBox(50, 255), half = drawBox(150, 128);
        context.Render(&solid);
        context.Render(&half);
        context.PopDrawMode();
        device->EndPage();
        Close();
        const auto seen = Look();
        // The black box becomes white, the half black one about 128, and the untouched page black.
        // If the second Render painted the paper again, the first box would be lost.
        EXPECT_EQ(ColourAt(*seen, 75, 75), 0xFFFFFFu) << version;
        EXPECT_NEAR(BYTE(ColourAt(*seen, 175, 75)), 128, 2) << version;
        EXPECT_EQ(ColourAt(*seen, 250, 75), 0u) << version;
    }
}

// One context for a document: what is pushed once, on the first page, holds for all.
TEST_F(PdfPlates, WhatIsPushedStaysInForceOnTheNextPage) {
    const CDrawModeInvert  negative;
    const CDrawModeSepCMYK plate(CDrawModeSepCMYK::SepMagenta);
    const CCMYKColour      green(MakeKymc(0, 200, 0, 200));
    CCMYKColour            pink(MakeKymc(0, 200, 100, 0), u"Pink");
    pink.SetIsSpotColour(true);
    // A translucent ellipse in a spot colour with more than one ink, so that each of the pushed
    // changes has something to act on.
    Drawing                                    page([&](CRenderContext& context) {
        const CBrushSession half(&context, &pink, 120);
        context.Ellipse(Points(20, 20, 200, 200));
    });
    // Each entry changes the context in one way and does not undo it. A test round uses one of
    // them, so a failure names what was lost.
    const std::function<void(CRenderContext&)> pushes[] = {
        [&](CRenderContext& context) { context.PushDrawMode(&negative); },
        [&](CRenderContext& context) { context.PushDrawMode(&plate); },
        [&](CRenderContext& context) { context.PushReColour(&green); },
        [](CRenderContext& context) { context.PushShade(60); }};
    for (const int version : {PDFSettings::Pdf17, PDFSettings::Pdf13})
        for (const auto& push : pushes) {
            settings.pdfVersion = version;
            Open();
            CPdfRC context(RC_ColourOrder::Cmyk);
            context.SetPDFSettings(&settings);
            // The context is created anew for the second page while the push happens only before
            // the first. Both pages get the same drawing.
            for (const bool first : {true, false}) {
                device->BeginPage(MixedPage::paper);
                ASSERT_TRUE(context.Create(MixedPage::paper, device->GetHandle()));
                first ? push(context) : void();
                context.Render(&page);
                EXPECT_FALSE(context.HadError());
                device->EndPage();
            }
            // The context is destroyed after the last page is ended and before the document is
            // closed.
            context.Destroy();
            Close();
            const auto see = [&](int number) {
                // Renders a single page and takes a checksum of its pixels. The doubled percent
                // sign leaves a plain %s in the command after formatting, for the file's name.
                return Ask(FormatA("pdftoppm -r 36 -f %d -l %d %%s | md5sum", number, number));
            };
            // Equal checksums mean that the two pages agree in every pixel. The difference of the
            // addresses is the index of the push and is printed on failure.
            EXPECT_EQ(see(2), see(1)) << version << ", " << &push - pushes;
        }
}

// The page published through the context is the measure for the one published from its record,
// with the same draw mode. Pictures with and without a palette, a gradient, a plain box and a
// translucent oval are compared.
TEST_F(PdfPlates, ARecordedPageLooksThroughADrawModeAsAnyOther) {
    const auto colours = MakePtr<CLtBitmap>(CSize(8, 8), 24), greys = MakePtr<CLtBitmap>(CSize(8, 8), 8);
    colours->Clear(RGB(60, 160, 220));
    // The palette has to be there before the picture is cleared to a colour, because with 8 bits a
    // pixel holds an index and not the colour.
    greys->SetGreyScalePalette();
    greys->Clear(RGB(80, 80, 80));
    CFillConical round;
    round.SetDefaultControls(Points(220, 20, 300, 100));
    round.Clear();
    round.Add(CRGBColour(RGB(60, 160, 220)), 0);
    round.Add(CRGBColour(RGB(0, 80, 200)), GradientEnd);
    MixedPage page;
    page.AddPicture({20, 20, 100, 100}, colours);
    page.AddPicture({120, 20, 200, 100}, greys);
    page.AddBox({220, 20, 300, 100}, 0).brush = MakePtr<CGDIBrush>(&round, nullptr);
    page.AddBox({20, 120, 100, 200}, RGB(200, 220, 40));
    page.AddOval({120, 120, 200, 200}, RGB(60, 160, 220), 128);

    const CDrawModeInvert  negative;
    const CDrawModeMono    grey;
    const CDrawModeSepCMYK cyan(CDrawModeSepCMYK::SepCyan);
    for (const ColourSpace space : {ColourSpace::Rgb, ColourSpace::Cmyk})
        for (const CDrawMode* const mode : std::initializer_list<const CDrawMode*>{&negative, &grey, &cyan}) {
            settings.colourSpace = space;
            Publish(page, mode);
            const auto wanted = Look();
            PublishTree([&](IRenderTarget& target) { page.Draw(target); }, mode);
            const auto seen = Look();
            const auto what = FormatA("%d-%s", int(space), mode->GetRuntimeClassName());
            Show(seen->GetView(), "mode-tree-" + what);
            // One point for each object, and two for the gradient, whose colour changes round its
            // centre.
            for (const CPoint at : {CPoint(60, 60), {160, 60}, {240, 80}, {280, 40}, {60, 160}, {160, 160}}) {
                if (at == CPoint(160, 60) && space == ColourSpace::Cmyk && mode == &grey)
                    continue; // black ink on both roads, which readers show otherwise in a grey picture
                // The colours are compared one channel at a time, since a small difference in a
                // higher byte would be a large one in the whole number.
                for (const int shift : {0, 8, 16})
                    EXPECT_NEAR(BYTE(ColourAt(*seen, at.x, at.y) >> shift),
                                BYTE(ColourAt(*wanted, at.x, at.y) >> shift), 3)
                        << what << ", at " << at.x << ' ' << at.y << ", " << shift;
            }
            // Nothing is drawn here. The background has to be what the mode makes of paper, which
            // is not white in a negative.
            EXPECT_EQ(ColourAt(*seen, 350, 250), GetPaperColour(mode)) << what;
        }
}

// As in a window in inks
TEST_F(PdfPlates, BlackInAGroupThatLightensLeavesTheInksBeneath) {
    // In light these three modes leave what is beneath unchanged when black is laid on it: the
    // lighter of the two wins, or nothing is taken off.
    constexpr Fill::BlendMode modes[] = {Fill::Screen, Fill::Lighten, Fill::Difference};
    PublishTree([&](IRenderTarget& target) {
        const CCMYKColour cyan(MakeKymc(255, 0, 0, 0));
        const CGDIBrush   ground(&cyan);
        target.DrawRectangle(MixedPage::paper, &ground, nullptr);
        int left = 0;
        for (const Fill::BlendMode mode : modes) {
            // The mode belongs to the group and not to the black box inside it. The box is drawn
            // normally and the finished group is then blended with the cyan.
            target.PushTransparencyGroup({}, {.blendMode = mode});
            target.DrawRectangle(Points(left, 0, left + 90, 90), CGDIBrush::GetStockBlack(), nullptr);
            target.PopTransparencyGroup();
            left += 100;
        }
    });
    Separate();
    // If the black were treated as ink, it would show on its plate or take away the cyan. The
    // ground has to stay at 255 with the other three plates empty; each box is 90 wide and
    // measured at its middle.
    for (const auto& [name, ink] : {std::pair("Cyan", 255), {"Magenta", 0}, {"Yellow", 0}, {"Black", 0}})
        for (size_t i = 0; i < std::size(modes); ++i)
            EXPECT_EQ(InkAt(*GetPlate(name), int(i) * 100 + 45, 45), ink) << name << ", mode " << modes[i];
}

// Blended by readers, in a mode that does the same in a negative, or where PDF has none, made into a picture
TEST_F(PdfPlates, WhatBlendsInANegativeIsThatOfTheFinishedPage) {
    settings.colourSpace = ColourSpace::Rgb;
    const CDrawModeInvert negative;
    for (const auto version : {PDFSettings::Pdf17, PDFSettings::Pdf13})
        for (const auto& [mode, wanted] : {std::pair(Fill::Multiply, 78), {Fill::Difference, 100}}) {
            settings.pdfVersion = version;
            // The blend mode is captured with an initialiser because not every compiler lets a
            // lambda capture a name from a structured binding.
            Publish([&, mode = mode](CRenderContext& context) {
                context.PushDrawMode(&negative);
                {
                    // The scope puts the ground's brush away before the blending brush is made.
                    // The ground stays on the page as what is blended with.
                    const CBrushSession beneath(&context, RGB(200, 200, 200));
                    context.Rectangle(Points(0, 0, 200, 100));
                }
                CFillSolid grey(RGB(100, 100, 100));
                grey.SetBlendMode(mode);
                {
                    const CBrushSession above(&context, &grey, nullptr);
                    context.Rectangle(Points(20, 20, 80, 80));
                    context.Ellipse(Points(120, 20, 180, 80));
                }
                context.PopDrawMode();
            });
            const auto seen = Look();
            // The rectangle and the ellipse have to agree. Each shows the inverse of the blended
            // value: 255 - 78 = 177 for multiply and 155 for difference.
            for (const int x : {50, 150})
                EXPECT_NEAR(BYTE(ColourAt(*seen, x, 50)), 255 - wanted, 2) << version << ' ' << mode;
            // Beside the shapes only the ground is seen, inverted from 200 to 55. This shows that
            // the negative is applied once and not again where blending takes place.
            EXPECT_NEAR(BYTE(ColourAt(*seen, 10, 50)), 55, 2) << version << ' ' << mode;
        }
}

} // namespace
