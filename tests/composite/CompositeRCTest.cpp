/*
 * Renders pages through a composite context onto a cairo sheet and judges them in two ways: by
 * their look, against the same page drawn directly, and by the log of what the device was given. A
 * typical test makes a sheet, changes its settings, puts a context on it, renders, and then reads
 * the bitmaps, texts, names, clips or calls. The sheet must be made before the context and outlive
 * it, and WrongPixels comes last because it ends the page. The session objects set a state for
 * their scope and undo it in reverse order. The device tests at the end ask the device directly
 * about bitmaps and colours, without rendering.
 */
#include "platform/pixels/PixelServices.h"
#include "src/bitmaps/CMYKBitmap.h"
#include "src/colour/CMYKColour.h"
#include "src/colour/ColourAttributes.h"
#include "src/colour/RGBColour.h"
#include "src/fills/FillTween.h"
#include "src/fills/Transparency.h"
#include "src/fills/gradients/FillConical.h"
#include "src/fills/gradients/FillSquare.h"
#include "src/fills/meshes/WarpMesh.h"
#include "src/fills/pictures/FillBitmap.h"
#include "src/lines/OutlineGenerator.h"
#include "src/pixelops/Picking.h"
#include "src/pixelops/TransparencyAttributes.h"
#include "src/render/DrawingSessions.h"
#include "tests/composite/CairoContext.h"
#include "tests/support/LineKinds.h"
#include "tests/support/Pictures.h"
#include "tests/support/Pixels.h"

#include <gtest/gtest.h>

#include <array>

namespace {

using namespace test;
using enum CompositeSettings::Transparency;
using ColourSpace = CompositeSettings::ColourSpace;

template <class Drawing>
struct Page : MixedPage {
    Drawing drawing;
    // The drawing is run again for each device and setting, and may be run again for flattening.
    // It has to restore every state it changes and give the same result each time.
    explicit Page(Drawing drawing) : drawing(drawing) {}
    void Render(CRenderContext* context) override { drawing(*context); }
};

// Through both devices under every transparency setting
void ExpectAsDrawnDirectly(MixedPage& page, const std::string& name) {
    // One direct picture serves as the reference for all eight combinations of sheet and
    // transparency.
    const auto direct = page.DrawInContext(turnedView);
    Show(*direct, "composite-" + name);
    for (const bool takesEverything : {true, false})
        for (const auto transparency : {None, Strip, Mask, Alpha}) {
            CairoSheet sheet(takesEverything);
            sheet.settings.transparency = transparency;
            CairoContext context(sheet);
            context.SetViewTransform(turnedView);
            context.Render(&page);

            const auto which =
                name + (takesEverything ? "-all-" : "-few-") + std::to_string(int(transparency));
            EXPECT_FALSE(context.HadError()) << which;
            // The limit is in per cent, so at most one pixel in 2000 may differ.
            EXPECT_LE(sheet.WrongPixels(*direct, "composite-" + which), 0.05) << which;
        }
}

TEST(CompositeRC, APageLooksAsWhenItIsDrawnDirectly) {
    MixedPage page = MixedPage::Make();
    ExpectAsDrawnDirectly(page, "page");
}

// Slants what it covers, so that bending twice, or in other coordinates, shows
struct Slant : CWarpMesh {
    Slant() {
        Create(1, 1, {-500'000, -500'000, 500'000, 500'000}, true);
        // The shift makes up for the shear at middle height, 0.5 * 0.5 - 0.25 = 0, so the upper
        // and lower halves lean to opposite sides.
        TransformNodes(T2DMatrix3x3(T2DLtShearX(0.5) + T2DLtTranslate(-0.25, 0)));
    }
};

TEST(CompositeRC, MeshesAdjustmentsAndSoftClipsReachTheBitmaps) {
    MixedPage bent, brighter, soft;
    bent.AddBox({0, 0, 60, 50}, RGB(200, 0, 0)).pen = CGDIPen::CreateSolidPen(0, 4000);
    bent.AddOval({30, 20, 100, 90}, RGB(0, 0, 255), 128);
    bent.AddBox({110, 0, 170, 60}, 0).brush =
        CGDIBrush::CreateLinearFillBrush({110'000, 0, 200'000, 60'000}, RGB(255, 0, 0), RGB(0, 255, 0));
    bent.AddPicture({180, 0, 240, 40}, MixedPage::MakePicture(24));
    brighter.AddPicture({20, 170, 100, 230}, MixedPage::MakePicture(32));
    brighter.AddPicture({110, 170, 190, 230}, MixedPage::MakePicture(8));
    const CRGBColour sepia(RGB(130, 60, 0)); // brightened first, and then recoloured
    const auto       ramp = Kernel::MakePtr<CFillSquare>();
    ramp->Clear();
    ramp->Add(CRGBColour(RGB(20, 40, 60)), 0);
    ramp->Add(CRGBColour(RGB(180, 160, 120)), GradientEnd);
    ramp->SetDefaultControls({195'000, 170'000, 225'000, 230'000});
    ramp->SetReColour(&sepia);
    brighter.AddBox({195, 170, 225, 230}, 0).brush = Kernel::MakePtr<CGDIBrush>(ramp.get(), nullptr);

    MixedPage::Item& line = soft.items.emplace_back();
    line.polygons = T2DArrayPoint(std::array<CPoint, 2>{{{200'000, 220'000}, {390'000, 220'000}}}.data(), 2);
    // The line is 30,000 thick and its feather 12,000 wide, so a good part of it lies in the soft
    // edge.
    line.pen      = CGDIPen::CreateSolidPen(0, 30'000);
    line.clip     = MixedPage::Oval({230, 170, 360, 270});
    line.feather  = 12'000;

    // A weight of one half, for the tween further down.
    const TCInterpolater middle(0, 0.5, 1);
    Slant                slant;
    Page                 page([&](CRenderContext& context) {
        {
            // One transform lies outside the mesh and one inside it. Points are moved by the inner
            // one, then bent, then scaled by the outer one, and a different order would give a
            // different picture.
            const CTransformSession before(&context, T2DLtScale(1.1) + T2DLtTranslate(10'000, 20'000));
            const CMeshSession      mesh(&context, &slant);
            const CTransformSession after(&context, T2DLtTranslate(0, 20'000));
            bent.Render(&context);
        }
        CColourAttributes attributes;
        attributes.SetBrightness(40);
        context.PushColourAttributes(&attributes);
        brighter.Render(&context);
        context.PopColourAttributes();
        soft.Render(&context);

        // Half of this fill is a picture in the key colour.
        const auto keyed = Kernel::MakePtr<CLtBitmap>(CSize(8, 8), 24);
        keyed->Clear(0xFF00FF);
        CFillBitmap picture;
        picture.SetBitmapForFill(keyed);
        picture.SetControlsForNonTiling({20'000, 240'000, 100'000, 280'000});
        const CFillSolid        green(RGB(0, 130, 40));
        // Mixed half and half with green, the picture's colour is no longer the key colour. It
        // therefore matters at which stage the key is applied, and both ways of drawing must agree
        // on it.
        const CFillTween        half(&middle, &picture, &green);
        const CBrushSession     brush(&context, &half, nullptr);
        CTransparencyAttributes key;
        // This colour reads the same in either byte order, so red and blue cannot be confused
        // here.
        key.SetTransparencyColour(0xFF00FF);
        context.PushTransparencyAttributes(&key);
        context.Rectangle({20'000, 240'000, 100'000, 280'000});
        context.PopTransparencyAttributes();
    });
    ExpectAsDrawnDirectly(page, "state");
}

TEST(CompositeRC, EffectsThatNoDeviceHasSurviveInBitmapsAndBands) {
    const auto ramp = [](const CRect& box) {
        return CGDIBrush::CreateLinearFillBrush(box, RGB(255, 0, 0), RGB(0, 200, 0));
    };
    const auto stripes = MixedPage::MakePicture(24);
    const auto fur     = MakeInkStroke(14'000);
    fur->SetAddInner(false);
    CWarpMesh arch;
    arch.SetFromT2DEnvelopeStyle(1);
    arch.SetSrcBBox({280'000, 180'000, 380'000, 270'000});

    Page page([&](CRenderContext& context) {
        // Cells of 66,000 by 56,000 in a grid that leaves 26,000 and 29,000 between them, so that
        // lines and edges do not run into the next cell. at(1, 2) starts at 117,000 and 195,000.
        const auto at = [](int column, int row) {
            return CRect(CPoint(25'000 + 92'000 * column, 25'000 + 85'000 * row), CSize(66'000, 56'000));
        };
        const auto zigzag = [](const CRect& box) {
            return T2DArrayPoint(
                std::array{box.TopLeft(), CPoint(box.right, box.top), box.BottomRight()}.data(), 3);
        };
        const CBrushSession blue(&context, RGB(0, 0, 200));
        {
            const CEdgeSession edge(&context, CFillSolid::GetStockBlack(), fur.get());
            context.Rectangle(at(0, 0));
        }
        // The two line styles go to columns 1 and 2. The index rises as each zigzag is drawn.
        for (int         column = 1;
             const auto& line : {MakeSwellingLine(16'000), Kernel::CPtr<CLineStyle>(MakeInkStroke(16'000))}) {
            const CPenSession pen(&context, CFillSolid::GetStockBlack(), line.get());
            context.PolyLine(zigzag(at(column++, 0)));
        }
        { // the outer half of a flattened line, and a line without area
            const CFillSolid  glass(RGB(200, 0, 0), {}, 150);
            const CPenSession pen(&context, &glass, Kernel::MakePtr<CLineStyleSolid>(14'000).get());
            context.Ellipse(at(3, 0));
            // Its box has no height, so a raster sized from the points alone would be empty. The
            // area has to allow for the line's width.
            T2DCurve level;
            level.StartCurve(at(0, 1).TopLeft());
            level.AddLine({at(0, 1).right, at(0, 1).top});
            context.Curve(level);
        }
        { // no hole where it winds twice
            T2DPolyPolygon twice(at(1, 1));
            // The second rectangle starts at the centre of the first and reaches 7000 and 8000
            // beyond its corner. The part they share would be a hole under the alternate rule.
            twice += T2DPolyPolygon(CRect(at(1, 1).CenterPoint(), CSize(40'000, 36'000)));
            // The gradient spans both rectangles, so the bands have to be cut by the combined
            // shape.
            const CBrushSession   bands(&context, *ramp(twice.GetBBox()));
            const FillModeSession winding(context, WINDING);
            context.PolyPolygon(twice);
        }
        { // a fill that goes as a bitmap
            CFillBitmap fill;
            fill.SetControlsForNonTiling(at(2, 1));
            fill.SetBitmapForFill(stripes);
            const CRGBColour    sepia(RGB(160, 90, 0));
            const CBrushSession pictured(&context, &fill, nullptr);
            // Recolouring has to reach the picture inside the fill, not just plain colours.
            context.PushReColour(&sepia);
            context.Ellipse(at(2, 1));
            context.PopReColour();
        }
        { // a picture that goes as a fill has no line
            CFillNone multiply;
            // There is no fill to paint, but its blend mode still applies to the picture. A device
            // cannot take that as it stands, so the picture is drawn by way of a fill while a pen
            // is set.
            multiply.SetBlendMode(Fill::Multiply);
            multiply.SetShade(1);
            const CBrushSession blending(&context, &multiply, nullptr);
            const CPenSession   pen(&context, RGB(0, 0, 0), 9000.0);
            context.DrawBitmap(stripes.get(), at(0, 2));
        }
        T2DArrayPoint corner = zigzag(at(1, 2));
        corner.AddClose();
        context.DrawBitmap(*stripes, at(1, 2), corner, nullptr);
        {
            const CMeshSession    bent(&context, &arch);
            // Pushed after the mesh, so the clip is bent along with the rectangle that it limits.
            const ClipAreaSession inside(context, *MixedPage::Oval({285, 185, 375, 265}), nullptr);
            context.Rectangle(arch.GetSrcBBox());
        }
        CFrameParams frame; // whose middle shows the page
        frame.portal       = {40, 30, 80, 60};
        frame.logicalUnits = T2DLtScale(250);
        frame.cutoutCentre = true;
        context.DrawTiledFrame(stripes.get(), at(3, 1), {}, frame);
    });
    ExpectAsDrawnDirectly(page, "effects");
}

TEST(CompositeRC, ThePixelsOfALineAreFlattenedWhereTheyLie) {
    const CRect  box(72'000, 36'000, 144'000, 108'000);
    Page         page([&](CRenderContext& context) {
        // Uses the raster transform of the context at hand, which differs between the direct
        // drawing and the composite one. The pixels then lie on that raster and need no scaling.
        const CRect pixels = context.GetRasterTransform().ApplyTo(box, false);
        CLtBitmap   colours(pixels.Size(), 32);
        colours.Clear(0xFF0000FF);
        COutlineGeneratorPressure outline(pixels);
        context.DrawBitmap(&colours, &outline);
    });
    CairoSheet   sheet(true);
    CairoContext context(sheet);
    context.Render(&page);
    EXPECT_LE(sheet.WrongPixels(*page.DrawInContext(), "composite-outline"), 0.05);
}

TEST(CompositeRC, ACurveClipIsKeptAfterTheWorldTransform) {
    CairoSheet              sheet(true);
    CairoContext            context(sheet);
    // Both clips below are given after this shift of 100,000 and have to move with it.
    const CTransformSession moved(&context, T2DLtTranslate(100'000, 0));
    const ClipAreaSession   box(context, T2DArrayPoint({0, 0, 20'000, 90'000}, true));
    const ClipAreaSession   oval(context, *MixedPage::Oval({0, 0, 40, 40}), nullptr);
    // The box ends at x = 20,000, where the oval is at its highest, so the cut leaves half the
    // width but the full height of 40,000.
    EXPECT_EQ(context.GetClipArea()->GetBBox(), CRect(100'000, 0, 120'000, 40'000));
}

TEST(CompositeRC, WithoutARendererNothingCanBeFlattened) {
    CairoSheet sheet(false);
    sheet.settings.transparency = None;
    CairoContext        context(sheet);
    // Rectangle is called without Render, so there is no page to draw again underneath. Under None
    // the translucent fill would need one, and the result must be an error.
    const CBrushSession veil(&context, RGB(0, 0, 255), 40);
    context.Rectangle({0, 0, 9000, 9000});
    EXPECT_TRUE(context.HadError());
    EXPECT_TRUE(sheet.bitmaps.empty()) << "which would be blank paper";
}

TEST(CompositeRC, FlatteningStartsFromTheModesThatThePageFound) {
    MixedPage  star = MixedPage::Make(true);
    Page       page([&](CRenderContext& context) {
        const MixedPage::Item& holed = star.items[2];
        const CBrushSession    red(&context, *holed.brush);
        context.PolyPolygon(holed.polygons);

        // The polygon before this was drawn with its hole. Flattening the veil draws it again from
        // the start of the page, and if this winding mode were still in force then, the hole would
        // be filled.
        const FillModeSession winding(context, WINDING);
        const CBrushSession   veil(&context, RGB(0, 0, 255), 40);
        context.Rectangle(holed.polygons.GetBBox());
    });
    CairoSheet sheet(true);
    sheet.settings.transparency = None;
    CairoContext context(sheet);
    // Set before Render, so it belongs to what the page found and must be in force when the page
    // is drawn again.
    context.PushWorldTransform(turnedView);
    context.Render(&page);
    EXPECT_LE(sheet.WrongPixels(*page.DrawInContext(turnedView), "composite-modes"), 0.01);
}

TEST(CompositeRC, WhatTheDeviceCanDrawStaysNative) {
    for (const bool takesEverything : {true, false})
        for (const auto transparency : {None, Mask, Alpha}) {
            MixedPage page = MixedPage::Make(true);
            // Takes out the items that may rightly become bitmaps. What is left has to arrive
            // without any.
            std::erase_if(page.items, [](const MixedPage::Item& item) {
                return item.picture || (item.brush && item.brush->GetFill()->GetType() == Fill::Other);
            });
            CairoSheet sheet(takesEverything);
            sheet.settings.transparency = transparency;
            CairoContext context(sheet);
            context.Render(&page);
            EXPECT_EQ(sheet.bitmaps.size(), 0u);
            // `fonts` follows takesEverything here, so the plain sheet gets its text as curves and
            // counts none.
            EXPECT_EQ(sheet.texts, takesEverything ? 2 : 0);

            // 72 by 36 points are an inch by half an inch, which gives 300 by 150 pixels at the
            // default 300 dpi.
            page.AddOval({100, 100, 172, 136}, RGB(0, 0, 255), 128);
            context.Render(&page);
            // The page is rendered a second time onto the same sheet, and its log goes on. Only
            // the new oval can account for the one bitmap, and a device that takes alpha draws it
            // natively.
            ASSERT_EQ(sheet.bitmaps.size(), takesEverything && transparency == Alpha ? 0u : 1u);
            for (const auto& [bitmap, box] : sheet.bitmaps) {
                EXPECT_EQ(box, page.items.back().box);
                EXPECT_NEAR(bitmap->Width(), 300, 1);
                EXPECT_NEAR(bitmap->Height(), 150, 1);
                // Under None the oval is merged with what lies below and keeps no transparency.
                // Under Mask and Alpha the bitmap carries its own.
                EXPECT_EQ(CCompositeDevice::GetTransparencyType(bitmap.get()), transparency == None   ? 0
                                                                               : transparency == Mask ? 1
                                                                                                      : 2);
            }
        }
}

TEST(CompositeRC, TextThatBecomesCurvesKeepsItsBars) {
    MixedPage page = MixedPage::Make(true);
    std::erase_if(page.items, [](const MixedPage::Item& item) { return item.text.empty(); });
    // The plain sheet accepts no pen, so this outline turns the first text into curves.
    page.items[0].pen = CGDIPen::CreateSolidPen(RGB(255, 0, 0), 3000);

    CairoSheet   sheet(false);
    CairoContext context(sheet);
    // Overrides the value taken from the sheet, which is false for a plain one.
    context.Device().fonts = true;
    context.Render(&page);
    EXPECT_EQ(sheet.texts, 1) << "the black fill alone";
    EXPECT_LE(sheet.WrongPixels(*page.DrawInContext(), "composite-bars"), 0.02);
}

TEST(CompositeRC, TextThatTheDeviceFailsToWriteComesAsOutlines) {
    MixedPage page = MixedPage::Make(true);
    std::erase_if(page.items, [](const MixedPage::Item& item) { return item.text.empty(); });
    const auto wrongPixels = [&](bool fonts) {
        CairoSheet   sheet(true);
        // With `fonts` true the device accepts the text and then fails to write it. With false it
        // is never asked. Both must end in the same outlines, so the two results are compared
        // exactly.
        CairoContext context(sheet);
        context.Device().fonts  = fonts;
        context.Device().writes = false;
        context.Render(&page);
        // A text that could not be written is not an error as long as the outlines can be drawn.
        EXPECT_FALSE(context.HadError());
        return sheet.WrongPixels(*page.DrawInContext(), "composite-unwritten");
    };
    EXPECT_EQ(wrongPixels(true), wrongPixels(false));
}

TEST(CompositeRC, GreySpotAndInkOutputsHoldNothingElse) {
    MixedPage page = MixedPage::Make();
    for (const auto space : {ColourSpace::Grayscale, ColourSpace::Spot, ColourSpace::Cmyk})
        for (const auto transparency : {None, Alpha})
            for (const bool gradientsAsBitmaps : {false, true}) {
                SCOPED_TRACE(testing::Message() << int(space) << int(transparency) << gradientsAsBitmaps);
                CairoSheet sheet(false);
                sheet.settings.colourSpace    = space;
                sheet.settings.transparency   = transparency;
                sheet.settings.renderAsBitmap = gradientsAsBitmaps;
                sheet.settings.transAreaDpi   = 100;
                // Only grey output works in RGB. Spot and Cmyk need a device that reports inks.
                CairoContext context(sheet, space != ColourSpace::Grayscale);
                context.Render(&page);
                EXPECT_FALSE(context.HadError());
                ExpectColourSpace(sheet);
            }
}

TEST(CompositeRC, PicturesGoUnchangedWhereTheyCan) {
    const auto keyed = MixedPage::MakePicture(8);
    // The key is given as a palette index, since the picture has 8 bits per pixel.
    keyed->SetTransparentColour(PALETTEINDEX(50));
    const auto inks = Kernel::MakePtr<CCMYKBitmap>(8, 8, 32);

    // A picture that needs no conversion reaches the device with its own resource and is logged as
    // "own". Otherwise the context makes a new bitmap and the log says "made". Here alpha needs
    // the Alpha setting, a key colour passes under Mask, and an ink bitmap passes only in the
    // Native colour space.
    const struct {
        Kernel::CPtr<const CBitmap>     picture;
        CompositeSettings::Transparency transparency;
        ColourSpace                     space;
        int                             version;
        bool                            unchanged;
    } cases[] = {{MixedPage::MakePicture(8), None, ColourSpace::Rgb, 2, true},
                 {MixedPage::MakePicture(8), None, ColourSpace::Rgb, 4, false},
                 {MixedPage::MakePicture(32), Alpha, ColourSpace::Rgb, 2, true},
                 {MixedPage::MakePicture(32), Mask, ColourSpace::Rgb, 2, false},
                 {keyed, Mask, ColourSpace::Rgb, 2, true},
                 {keyed, Strip, ColourSpace::Rgb, 2, false},
                 {inks, None, ColourSpace::Rgb, 2, false},
                 {inks, None, ColourSpace::Native, 2, true}};
    for (const auto& c : cases) {
        CairoSheet sheet(true);
        sheet.settings.transparency = c.transparency;
        sheet.settings.colourSpace  = c.space;
        sheet.settings.pdfVersion   = c.version;
        CairoContext context(sheet);
        Page page([&](CRenderContext& rc) { rc.DrawBitmap(c.picture.get(), {0, 0, 9000, 9000}, u"own"); });
        context.Render(&page);
        // The message is the index of the case that failed.
        EXPECT_EQ(context.Device().names, CStringArray{c.unchanged ? u"own" : u"made"}) << &c - cases;
    }
}

TEST(CompositeRC, APictureKeepsItsPixelsWhereverItLies) {
    for (const CRect& box : {CRect(0, 0, 40, 30), CRect(3, 7, 56, 11)}) {
        CairoSheet   sheet(true);
        CairoContext context(sheet);
        // Makes a unit a whole point, so the boxes are 40 by 30 and 53 by 4 points.
        context.SetViewTransform(T2DLtScale(1000));
        // The opacity forces a new bitmap. Even so it must keep the picture's own 160 by 120
        // pixels in both boxes, though the second is far flatter and has a different shape.
        const CBrushSession faint(&context, CFill::GetNull(), Kernel::MakePtr<CTransparencyFlat>(100).get());
        context.DrawBitmap(MixedPage::MakePicture(24).get(), box);
        ASSERT_EQ(sheet.bitmaps.size(), 1u);
        EXPECT_EQ(sheet.bitmaps[0].bitmap->Size(), CSize(160, 120));
        EXPECT_EQ(CCompositeDevice::GetFlatOpacity(sheet.bitmaps[0].bitmap.get()), 100);
    }
}

TEST(CompositeRC, AFadedPictureOfAFewPixelsKeepsTheirColours) {
    const CTransparencyFlat half(128);
    for (const CSize size : {CSize(2, 2), {3, 1}, {3, 3}, {5, 2}, {2, 40}}) {
        const auto picture = Kernel::MakePtr<CLtBitmap>(size, 24);
        Kernel::CopyPixels(*picture, Noise(TovixPixels::Layout::Bgr24, size.cx, size.cy));
        CairoSheet          sheet(true);
        CairoContext        context(sheet);
        const CBrushSession faint(&context, CFill::GetNull(), &half);
        // The box is 125 by about 83 pixels at 300 dpi, much more than the pictures have.
        // Smoothing while enlarging would create colours that the original does not contain.
        context.DrawBitmap(picture.get(), {1000, 1000, 31000, 21000});
        ASSERT_EQ(sheet.bitmaps.size(), 1u);
        TovixPixels::View seen = sheet.bitmaps[0].bitmap->GetSourceView();
        // Each pixel has the opacity 128 by now, so only the colours are compared.
        seen.alphaCounts       = false;
        EXPECT_EQ(ColoursOf(seen), ColoursOf(*picture)) << size.cx << " x " << size.cy;
    }
}

TEST(CompositeRC, BandsFollowTheDiagonalAndFillsTheRaster) {
    // There is about one band for two pixels of the diagonal, and 256 at most. Diagonals of 1000,
    // 5000 and 200,000 units are 4, 21 and 833 pixels at 300 dpi, which gives 2, 10 and the limit.
    for (const auto& [size, bands] :
         {std::pair{CSize(800, 600), 2}, {{3000, 4000}, 10}, {{160'000, 120'000}, 256}}) {
        CairoSheet          sheet(false);
        CairoContext        context(sheet);
        const CRect         box(CPoint(), size);
        const CBrushSession ramp(&context, *CGDIBrush::CreateLinearFillBrush(box, 0, 0xFFFFFF, 255));
        context.Rectangle(box);
        EXPECT_NEAR(sheet.calls, bands, 2);
    }
    {
        CairoSheet   sheet(false);
        CairoContext context(sheet);
        const CRect  box(0, 0, 160'000, 120'000);
        CFillConical rays;
        rays.Clear();
        // Black and white take turns over eight sections. Each section runs through the whole
        // range of greys and so needs its own bands.
        for (int i = 0; i <= 8; ++i)
            rays.Add(CRGBColour(i % 2 ? 0xFFFFFF : 0), i * GradientEnd / 8);
        rays.SetDefaultControls(box);
        const CBrushSession brush(&context, CGDIBrush(&rays, nullptr));
        context.Rectangle(box);
        EXPECT_GT(sheet.calls, 1000); // not 256 for all
    }
    CairoSheet          sheet(false);
    CairoContext        context(sheet);
    const CBrushSession red(&context, RGB(255, 0, 0), 77);
    EXPECT_FALSE(context.MakeFillBitmap({0, 0, 72000, 300}));
    // The bitmap is 300 pixels wide, so 299 is its last column and must be filled too. 0x4D is the
    // opacity 77, and the red is in the lowest byte.
    EXPECT_EQ(GetColAtPixel(*context.MakeFillTransBitmap({0, 0, 72000, 1000}), 299, 2), 0x4D0000FFu);
    EXPECT_EQ(context.GetTransparentBitmapSize({0, 0, 72000, 36000}, 600), CSize(600, 300));
    EXPECT_FALSE(context.HadError());
}

TEST(CompositeRCHostile, ARefusalOrAnAbortEndsThePageWithItsClipsBalanced) {
    MixedPage page = MixedPage::Make();
    for (const bool abort : {false, true})
        for (const int at : {0, 2, 3, 4, 6, 7, 8, 9, 10}) {
            CairoSheet sheet(true);
            sheet.settings.transparency          = None;
            sheet.settings.transAreaDpi          = 30;
            sheet.settings.convertTextToOutlines = true;
            CairoContext context(sheet);
            // A refusal is set up through the sheet and an abort through the callback below, both
            // at the same call.
            sheet.failAt    = abort ? -1 : at * 2;
            // The callback sees the number of the call before it is counted, so the abort falls
            // into exactly the call that would otherwise be refused.
            sheet.meanwhile = [&] { abort&& sheet.calls == at * 2 ? context.Abort() : void(); };
            context.Render(&page);
            // A refusal by the device is an error, an abort by the caller is not.
            EXPECT_EQ(context.HadError(), !abort);
            // No drawing call may follow the one that was stopped.
            EXPECT_EQ(sheet.calls, at * 2 + 1);
            EXPECT_EQ(sheet.clips, 0);
            // Feathered clips are not counted by the sheet, so the device's own record has to be
            // empty as well.
            EXPECT_TRUE(context.Device().soft.empty());
        }
}

TEST(CompositeRCHostile, TooLargeARasterIsAnErrorAndMissingSettingsAreTheDefaults) {
    MixedPage page;
    // One inch wide, translucent and clipped: at a million dpi its raster would have 10^12 pixels,
    // and it must fail with the clip taken off again.
    page.AddOval({0, 0, 72, 72}, 0, 100).clip = MixedPage::Oval({0, 0, 50, 50});
    for (const int dpi : {INT_MAX, 1'000'000, -5}) {
        CairoSheet sheet(false);
        sheet.settings.transAreaDpi = dpi;
        CairoContext context(sheet);
        if (dpi < 0) {
            // Without settings the -5 is not looked at, and the default of 300 dpi makes the inch
            // 300 pixels wide.
            context.SetPDFSettings(nullptr);
            context.Device().SetPDFSettings(nullptr);
        }
        context.Render(&page);
        EXPECT_EQ(context.HadError(), dpi > 0);
        EXPECT_EQ(sheet.clips, 0);
        EXPECT_EQ(sheet.bitmaps.empty() ? 0 : sheet.bitmaps[0].bitmap->Width(), dpi > 0 ? 0 : 300);
    }

    CairoSheet   sheet(false);
    CairoContext context(sheet);
    context.PushClip(CClip::GetNull());
    context.PopClip();
    // This pop and the next have nothing to undo and must not reach the sheet, whose PopClip would
    // fail the test. Only the null area pushed last remains as a clip.
    context.PopClip();
    context.PopClipArea();
    context.PushClipArea(nullptr);
    EXPECT_EQ(sheet.clips, 1);
    // The box has no width, so nothing may be drawn.
    context.DrawBitmap(MixedPage::MakePicture(32).get(), {5, 5, 5, 100});
    EXPECT_EQ(sheet.calls, 0);
    EXPECT_FALSE(context.Create(std::make_unique<CNullDevice>()));
}

// ---- What a device is told about bitmaps and colours

TEST(CompositeDevice, CountsTheColoursOfABitmap) {
    CairoSheet   sheet(true);
    CairoContext context(sheet);
    // `settings` is an index into the image settings: 2 for two colours, 1 for up to 256 and 0 for
    // more. The least depth follows the count too, and beyond 256 colours the bitmap keeps its 24
    // or 48 bits, while the alpha byte of 32 is dropped.
    const struct {
        int  depth, colours, settings, leastDepth;
        bool ccitt;
    } cases[] = {{24, 2, 2, 1, true},    {16, 2, 2, 1, false},   {48, 2, 2, 1, true},
                 {24, 16, 1, 4, false},  {24, 256, 1, 8, false}, {32, 257, 0, 24, false},
                 {48, 257, 0, 48, false}};
    for (const auto& c : cases) {
        CLtBitmap source(CSize(600, 2), 32), bitmap(source.Size(), c.depth);
        for (int x = 0; x < 600; ++x) {
            const CRect column(x, 0, x + 1, 2);
            // Column 1 of each run is white and the others have their number as colour, which
            // makes exactly `colours` different ones. With two these are black and white. At 600
            // columns even 257 all occur.
            source.Clear(x % c.colours == 1 ? 0xFFFFFF : x % c.colours, &column);
        }
        Kernel::CopyPixels(bitmap, source);
        SCOPED_TRACE(&c - cases);
        EXPECT_EQ(context.Device().GetPDFImageSettings(&bitmap), &sheet.settings.images[c.settings]);
        EXPECT_EQ(context.Device().GetMinimumBitmapDepth(&bitmap, false), c.leastDepth);
        EXPECT_EQ(context.Device().IsCcittCompatible(&bitmap), c.ccitt);
    }
}

TEST(CompositeDevice, ABitmapWithoutAlphaIsNotClear) {
    const auto bitmap = MixedPage::MakePicture(24);
    EXPECT_EQ(CCompositeDevice::GetFlatOpacity(bitmap.get()), -1);
    // Now alpha is said to count, but 24 bits hold none, so each pixel is taken as opaque.
    bitmap->SetTransparent(true);
    EXPECT_EQ(CCompositeDevice::GetFlatOpacity(bitmap.get()), 255);

    const CRect corner(0, 0, 1, 1);
    bitmap->Clear(0, &corner);
    // One clear pixel among opaque ones means that there is no single opacity any more, so the
    // answer is -1 and the type is two-level.
    bitmap->SetTransparentColour(0);
    EXPECT_EQ(CCompositeDevice::GetFlatOpacity(bitmap.get()), -1);
    EXPECT_EQ(CCompositeDevice::GetTransparencyType(bitmap.get()), CCompositeDevice::BT_TwoLevel);

    CLtBitmap wide(CSize(3, 3), 64);
    wide.SetTransparent(true);
    // This bitmap has 16 bits per channel, yet the opacity comes back on the scale up to 255.
    Kernel::SetAlpha(wide, 200);
    EXPECT_EQ(CCompositeDevice::GetFlatOpacity(&wide), 200);
}

TEST(CompositeDevice, KeepsSpotColoursAndNativeModelsWhenAsked) {
    CairoSheet   sheet(true);
    CairoContext context(sheet);
    CCMYKColour  spot(0x80402000, u"Logo");
    spot.SetIsSpotColour(true);
    // The default settings turn the inks into RGB. Native keeps the ink values, and only retaining
    // spot colours makes the whole colour compare equal. The device sees each change at once,
    // since it reads the sheet's settings through a pointer.
    EXPECT_FALSE(context.Device().ProcessDeviceColour(&spot)->IsCMYKPreferred());
    sheet.settings.colourSpace = ColourSpace::Native;
    EXPECT_EQ(context.Device().ProcessDeviceColour(&spot)->GetKYMC(), 0x80402000u);
    sheet.settings.retainSpotColour = true;
    EXPECT_EQ(*context.Device().ProcessDeviceColour(&spot), spot);
    // No colour gives no colour, not a default one.
    EXPECT_FALSE(context.Device().ProcessDeviceColour(nullptr));
}

} // namespace
