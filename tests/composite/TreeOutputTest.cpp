/*
 * Draws recorded test pages through a DeviceRenderTreeVisitor into an output device and compares
 * the result with the same page drawn directly. The first device writes to a CairoSheet, whose
 * settings and takesEverything flag decide what it accepts natively and what has to reach it as
 * polygons, bands or bitmaps. The later tests use DcRenderTreeDevice on a bitmap context or a
 * Windows metafile, which a separate program then reads back. Coordinates passed to AddBox and
 * AddOval are in points, while recorded page units are thousandths of a point.
 */
#include "platform/common/Progress.h"
#include "platform/gdi/DeviceContext.h"
#include "platform/gdi/Metafile.h"
#include "platform/pixels/PixelServices.h"
#include "src/bitmaps/CMYKBitmap.h"
#include "src/devices/BitmapRC.h"
#include "src/fills/Transparency.h"
#include "src/fills/pictures/FillBitmap.h"
#include "src/lines/LineStyleSolid.h"
#include "src/rendertree/output/DcRenderTreeDevice.h"
#include "src/rendertree/output/DeviceRenderTreeVisitor.h"
#include "tests/composite/CairoSheet.h"
#include "tests/rendertree/Recording.h"
#include "tests/support/PageMeasure.h"
#include "tests/support/Pictures.h"

#include <gtest/gtest.h>

namespace {

using namespace test;
using namespace TovixGDI;
using enum CompositeSettings::Transparency;
using ColourSpace = CompositeSettings::ColourSpace;

// Connects the visitor to a CairoSheet. Brush, pen and clips are kept in the sheet, while the
// transform and the fill rule are kept here and handed over with each shape or clip. The visitor
// must therefore set them before the call that uses them, because a leftover value changes the
// next shape.
class SheetDevice : public RenderTreeDevice {
public:
    explicit SheetDevice(CairoSheet& sheet) : sheet(sheet) {}

    const RenderTreeDeviceSettings* GetSettings() const override { return &sheet.settings; }
    CRect                           GetBleedBox() override { return paper; }

    // A sheet built with takesEverything false refuses all curves and all text here, which makes
    // the visitor find another form for them.
    bool SupportsPolyCurve(const T2DPolyCurve*) const override { return sheet.takesEverything; }
    bool SupportsText(const CGDIFont*, const CString&, const CWordArray&,
                      const T2DLtGeneral&) const override {
        return sheet.takesEverything;
    }
    // Collects one flag for the brush and at most one for the pen. Both pointers are dereferenced
    // untested, so neither may be null.
    DevicePenBrushAction::Type GetPenBrushAction(const CGDIBrush* brush, const CGDIPen* pen, bool,
                                                 bool) override {
        using namespace DevicePenBrushAction;
        Type action = 0;
        // A brush the sheet cannot fill becomes Bands only if it is opaque, linear and the device
        // is not rendering as a bitmap; failing one of these makes it Raster. An opaque linear
        // gradient thus gives Bands, and the same gradient with transparency gives Raster.
        if (!sheet.CanFill(*brush))
            action |= brush->IsTransparent() || brush->GetFill()->GetFillType() != Fill::Linear ||
                              sheet.settings.renderAsBitmap
                          ? Raster
                          : Bands;
        // The order matters: a pen whose fill is impossible needs a raster whatever its shape, so
        // line and end handling are asked about only after that.
        if (!sheet.CanFill(*pen))
            action |= Raster;
        else if (!sheet.CanStroke(*pen))
            action |= LineAsPolygons;
        else if (pen->HasLineEnds())
            action |= EndsAsPolygons;
        // Any special treatment also asks for fill and line to be handled apart. A brush needing
        // Bands with a plain pen returns Bands | Apart, and no flags at all returns Native.
        return action ? action | Apart : Native;
    }
    DeviceBitmapAction::Type GetBitmapAction(const CBitmap* bitmap, const CRect&, const CGDIBrush*) override {
        using namespace DeviceBitmapAction;
        // Tested before the colour space, so a transparent bitmap on a device without Alpha is
        // rasterised even where its colours would need converting.
        if (bitmap->IsTransparent() && sheet.settings.transparency != Alpha)
            return Raster;
        return sheet.settings.colourSpace == ColourSpace::Rgb && sheet.takesEverything ? Native : Convert;
    }

    void SetWorldTransform(const T2DLtGeneral& given) override { transform = given; }
    // Modes other than Winding leave the flag false, so this call also has to come when the rule
    // goes back, not just when winding starts.
    void SetPolyFillMode(RenderTargetFillMode::Type mode) override {
        winding = mode == RenderTargetFillMode::Winding;
    }
    void SetBrush(const CGDIBrush* brush) override { sheet.brush = brush; }
    void SetPen(const CGDIPen* pen) override { sheet.pen = pen; }

    // Polygons are closed and passed on as a curve, so both kinds of clip share one path with the
    // same transform, fill rule and refusal.
    bool PushPolyPolygonClip(const CPoint* points, const int* counts, int polygons) override {
        const T2DPolyCurve curve = CairoSheet::AsCurve(points, counts, polygons, true);
        return PushPolyCurveClip(&curve);
    }
    // With clips false the comma expression is never reached: nothing is pushed and the caller is
    // told so, hence it must not pop. With clips true the answer is true once the sheet has been
    // given the clip.
    bool PushPolyCurveClip(const T2DPolyCurve* curve) override {
        return clips && (sheet.PushClip(*curve, transform, winding), true);
    }
    bool PopClip() override { return sheet.PopClip(), true; }

    // Counts draws still open. BeginDraw and EndDraw must pair up even on an aborted page, which
    // the refusal test checks by expecting 0.
    void BeginDraw() override { ++open; }
    void EndDraw() override { --open; }

    bool DrawTextW(const CGDIFont* font, const CPoint& origin, const CString& text, const CWordArray&,
                   const CDWordArray&, bool) override {
        return sheet.DrawText(*font, origin, text, transform);
    }
    bool DrawPolyCurve(const T2DPolyCurve* curve) override { return sheet.Draw(*curve, transform, winding); }
    bool DrawPolyPolygon(const CPoint* points, const int* counts, int polygons, bool closed) override {
        return sheet.Draw(CairoSheet::AsCurve(points, counts, polygons, closed), transform, winding);
    }
    bool DrawBitmap(const CBitmap* bitmap, const CRect& rect, const IPictureResource*) override {
        return sheet.DrawBitmap(*bitmap, rect, transform);
    }

    // Must stay declared before clips, whose initial value is read through this reference; members
    // are initialised in declaration order.
    CairoSheet&  sheet;
    CRect        paper = MixedPage::paper;
    T2DLtGeneral transform;
    // Starts equal to takesEverything but is a separate switch, so a test can let the device clip
    // while it still refuses curves and text.
    bool         winding = false, clips = sheet.takesEverything;
    int          open = 0;
};

// Records the page under the given view, renders it and returns true if nothing raised the abort
// flag. The flag is the only way a failure is seen here, since Render's own outcome is not looked
// at. The recorded tree is a temporary that lives until Render returns.
bool Send(const MixedPage& page, RenderTreeDevice& device, const T2DLtGeneral& view = {}) {
    const auto              flag = Kernel::MakePtr<AbortFlag>();
    DeviceRenderTreeVisitor visitor(&device, flag.get());
    visitor.Render(page.Record(view).get());
    return !flag->IsAborting();
}

// Runs ten sheets: with and without full support, each in five ways. All are measured against one
// direct drawing made under the same turned view.
TEST(TreeOutput, APageLooksAsWhenItIsDrawnDirectly) {
    const MixedPage page   = MixedPage::Make();
    const auto      direct = page.DrawInTarget(turnedView);
    Show(*direct, "tree-output");
    for (const bool takesEverything : {true, false})
        for (const int way : {0, 1, 2, 3, 4}) {
            CairoSheet sheet(takesEverything);
            // Ways 0 to 3 are the transparency values themselves, so their numbers must stay valid
            // enumerators. Way 4 is an extra case: None again, but with the whole page as one
            // bitmap.
            sheet.settings.transparency = way == 4 ? None : CompositeSettings::Transparency(way);
            sheet.settings.pageAsBitmap = way == 4;
            SheetDevice device(sheet);

            const auto which =
                std::string("tree-output") + (takesEverything ? "-all-" : "-few-") + std::to_string(way);
            EXPECT_TRUE(Send(page, device, turnedView)) << which;
            EXPECT_LE(sheet.WrongPixels(*direct, which), 0.05) << which;
        }
}

// A distortion that is really an affine transform. Shapes and line styles are distorted, fills are
// not.
struct Slant : RenderTargetDistortion {
    const T2DLtGeneral by = T2DLtScale(0.8) + T2DLtShearX(0.2);

    bool  IsDistortFills() const override { return false; }
    bool  IsDistortLineStyles() const override { return true; }
    void  DistortPolyPolygon(T2DPolyPolygon& shape, double) const override { shape.Transform(by); }
    // The rectangle is in destination space, so it is taken back through the inverse of to,
    // slanted, and brought forward again. Leaving the shear aside, if to doubles sizes, an edge at
    // 100 goes to 50, then 40, then 80. The using line below keeps the base overloads visible,
    // which this override would otherwise hide.
    CRect GetDestBBox(const CRect& rect, const T2DLtGeneral& to) const override {
        return (to.GetInverse() + by + to).ApplyToMaxRect(rect);
    }
    using RenderTargetDistortion::GetDestBBox;
};

TEST(TreeOutput, WithoutBlendModesTooAndThroughADistortion) {
    MixedPage page = MixedPage::Make();
    std::erase_if(page.items, [](const MixedPage::Item& item) {
        return item.brush && item.brush->GetBlendMode() != Fill::Normal;
    });
    // The straight pass has to come first: the bent pass removes pictures from the shared page for
    // good.
    for (const bool bent : {false, true})
        for (const auto transparency : {None, Mask}) {
            // Set on the page before both Send and DrawInTarget, so the expected image goes
            // through the same distortion as the tested one.
            page.distortion = bent ? Kernel::MakePtr<Slant>() : nullptr;
            if (bent)
                std::erase_if(page.items, [](const MixedPage::Item& item) { return item.picture; });

            // Full support is paired with None and reduced support with Mask, so two passes cover
            // both kinds of device.
            CairoSheet sheet(transparency == None);
            sheet.settings.transparency = transparency;
            SheetDevice device(sheet);
            EXPECT_TRUE(Send(page, device, turnedView));
            const auto which = "tree-output-bent-" + std::to_string(bent) + std::to_string(int(transparency));
            EXPECT_LE(sheet.WrongPixels(*page.DrawInTarget(turnedView), which), 0.05) << which;
        }
}

// Checks two things on one page: that a backdrop included in a raster is not painted a second
// time, and that a clip uses its own fill rule.
TEST(TreeOutput, WhatLiesUnderARasterComesOnceAndClipsKeepTheirRule) {
    MixedPage page;
    // The half-transparent box lies under the Multiply oval from 80 to 150 across and 60 to 120
    // down. Painted twice, it would cover about 75% instead of 50% there, which the comparison
    // would show.
    page.AddBox({20, 20, 150, 120}, RGB(0, 0, 200), 128);
    CFillSolid multiply(RGB(255, 200, 0));
    multiply.SetBlendMode(Fill::Multiply);
    page.AddOval({80, 60, 220, 160}, 0).brush = Kernel::MakePtr<CGDIBrush>(&multiply, nullptr);

    // Bands leave the alternate rule behind, and then a shape that winds twice clips a picture.
    MixedPage::Item& bands = page.AddBox({240, 20, 380, 100}, 0);
    bands.brush            = CGDIBrush::CreateLinearFillBrush(bands.box, RGB(255, 0, 0), RGB(0, 0, 255));
    CFillBitmap picture;
    // Raw page units, not points: 20'000 is 20 points, matching the outer bounds of the two
    // rectangles below.
    picture.SetControlsForNonTiling(CRect(20'000, 170'000, 200'000, 290'000));
    picture.SetBitmapForFill(MixedPage::MakePicture(24));
    MixedPage::Item& twice = page.items.emplace_back();
    twice.polygons         = T2DPolyPolygon(CRect(20'000, 170'000, 140'000, 260'000));
    // The rectangles overlap from 70 to 140 across and 200 to 260 down. Winding fills that part,
    // while the alternate rule would leave a hole in the picture.
    twice.polygons += T2DPolyPolygon(CRect(70'000, 200'000, 200'000, 290'000));
    twice.brush   = Kernel::MakePtr<CGDIBrush>(&picture, nullptr);
    twice.winding = true;

    for (const auto transparency : {None, Alpha}) {
        CairoSheet sheet(false);
        sheet.settings.transparency = transparency;
        SheetDevice device(sheet);
        // The sheet was built without full support, which would turn clips off. They are switched
        // on here so that the fill rule of a clip is really exercised.
        device.clips = true;
        EXPECT_TRUE(Send(page, device));
        EXPECT_LE(sheet.WrongPixels(*page.DrawInTarget(), "tree-output-once"), 0.05) << int(transparency);
    }
}

// Sends two pages to the same sheet. The first must leave no bitmap at all, so whatever is counted
// after the second comes from the added oval.
TEST(TreeOutput, WhatTheDeviceCanDrawStaysNative) {
    for (const bool takesEverything : {true, false})
        for (const auto transparency : {None, Mask, Alpha}) {
            // Made afresh in each pass because an oval is added to it below.
            MixedPage page = MixedPage::Make(true);
            std::erase_if(page.items, [](const MixedPage::Item& item) {
                return item.picture || item.clip ||
                       (item.brush && item.brush->GetFill()->GetType() == Fill::Other);
            });
            CairoSheet sheet(takesEverything);
            sheet.settings.transparency = transparency;
            SheetDevice device(sheet);
            Send(page, device);
            EXPECT_EQ(sheet.bitmaps.size(), 0u);

            page.AddOval({100, 100, 172, 136}, RGB(0, 0, 255), 128);
            Send(page, device);
            // Full support together with Alpha is the one combination that can draw the
            // half-transparent oval itself; the other five must produce exactly one bitmap. The
            // assertion stops the test before the loop looks at a wrong number of them.
            ASSERT_EQ(sheet.bitmaps.size(), takesEverything && transparency == Alpha ? 0u : 1u);
            for (const auto& [bitmap, box] : sheet.bitmaps) {
                // The oval starts at 100 points, or 100'000 page units, and the bitmap may begin
                // up to 2.5 points off. It measures 72 by 36 points, so 300 by 150 pixels means
                // 300 dots per inch, with 20 pixels allowed for edges.
                EXPECT_NEAR(box.left, 100'000, 2500);
                EXPECT_NEAR(bitmap->Width(), 300, 20);
                EXPECT_NEAR(bitmap->Height(), 150, 20);
            }
        }
}

// In points
void DrawGroupsAndPictures(IRenderTarget& target) {
    const CGDIBrush red(RGB(255, 0, 0)), blue(RGB(0, 0, 255));
    // Scales points up to page units for everything until the matching PopWorldTransform at the
    // end.
    target.PushWorldTransform(T2DLtScale(1000));
    // The two blue bars are laid down first and run under all the later items, so wrong blending
    // with the backdrop becomes visible.
    Paint(target, {0, 40, 400, 60}, blue);
    Paint(target, {0, 190, 400, 210}, blue);

    target.PushLayer(u"erased", true, false);
    Paint(target, {20, 20, 120, 120}, red);
    // The hole runs from 30 to 90 down, across the blue bar at 40 to 60, so the result shows
    // whether erasing stayed inside the layer.
    Paint(target, {50, 30, 90, 90}, Blending(0, Fill::Erase));
    target.PopLayer();

    // The boxes overlap from 180 to 220 across and 50 to 90 down. Fading them as one group keeps
    // the red hidden there; fading each box separately would let it show through.
    target.PushTransparencyGroup({}, {.opacity = 128});
    Paint(target, {150, 20, 220, 90}, red);
    Paint(target, {180, 50, 250, 120});
    target.PopTransparencyGroup();

    const auto fading = Kernel::MakePtr<CFillSolid>(CRGBColour(RGB(100, 100, 100)));
    target.PushBlendTexture({fading});
    Paint(target, {280, 20, 380, 120}, red);
    target.PopBlendTexture();

    const auto inks = Kernel::MakePtr<CCMYKBitmap>(4, 4, 32);
    inks->Clear(0x0020C0F0);
    target.DrawBitmap(inks.get(), {20, 160, 120, 260}, nullptr, nullptr, RenderTargetBitmapQuality::Nearest);
    target.DrawTiledFrame(MixedPage::MakePicture(32).get(), {150, 160, 250, 260}, {}, {}, nullptr,
                          RenderTargetBitmapQuality::Bilinear);
    target.PopWorldTransform();
}

TEST(TreeOutput, LayersGroupsTexturesFramesAndInksLookAsOnTheScreen) {
    // Undoes the factor 1000 used while drawing, so one point becomes one unit on the target.
    const T2DLtGeneral view   = T2DLtScale(0.001);
    const auto         screen = Record(DrawGroupsAndPictures, MixedPage::points, view);
    Target             direct(MixedPage::points);
    direct.SetViewTransform(view);
    DrawRenderTreeInArea(&direct, {{}, MixedPage::points}, screen.get(), nullptr);
    Show(direct.View(), "tree-groups");

    // Returns null settings, while the inherited action methods still read sheet.settings. It is
    // used for the Alpha pass, so those answers are given for Alpha.
    struct WithoutSettings : SheetDevice {
        using SheetDevice::SheetDevice;
        const RenderTreeDeviceSettings* GetSettings() const override { return nullptr; }
    };
    for (const auto transparency : {None, Mask, Alpha}) {
        CairoSheet sheet(transparency == Alpha);
        sheet.settings.transparency = transparency;
        SheetDevice     told(sheet);
        WithoutSettings untold(sheet); // the defaults hold

        // No abort flag is passed in, so failure has to be asked of the visitor itself below.
        DeviceRenderTreeVisitor visitor(transparency == Alpha ? &untold : &told, nullptr);
        visitor.Render(Record(DrawGroupsAndPictures, MixedPage::points, view).get());
        const auto which = "tree-groups-" + std::to_string(int(transparency));
        EXPECT_FALSE(visitor.IsAborting()) << which;
        EXPECT_LE(sheet.WrongPixels(direct.View(), which), 0.05) << which;
    }
}

TEST(TreeOutput, ALargeRasterComesInTiles) {
    MixedPage page;
    page.AddBox({0, 0, 400, 300}, RGB(255, 0, 0), 128);
    CairoSheet sheet(false);
    // At 500 dots per inch the 400 by 300 point box is about 2778 by 2083 pixels, roughly 23
    // million bytes at 4 bytes each. That exceeds the 16 MiB limit checked below, so one bitmap
    // cannot hold it.
    sheet.settings.transAreaDpi = 500;
    SheetDevice device(sheet);
    EXPECT_TRUE(Send(page, device));
    EXPECT_GT(sheet.bitmaps.size(), 1u);
    for (const auto& placed : sheet.bitmaps)
        EXPECT_LE(placed.bitmap->Width() * placed.bitmap->Height() * 4, 16 << 20);
    EXPECT_LE(sheet.WrongPixels(*page.DrawInTarget(), "tree-output-tiles"), 0.05);
}

// Looks at the colour space of the delivered bitmaps instead of comparing images. With these
// spaces GetBitmapAction never answers Native.
TEST(TreeOutput, GreySpotAndInkOutputsHoldNothingElse) {
    const MixedPage page = MixedPage::Make();
    for (const auto space : {ColourSpace::Grayscale, ColourSpace::Spot, ColourSpace::Cmyk})
        for (const auto transparency : {None, Alpha}) {
            SCOPED_TRACE(testing::Message() << int(space) << int(transparency));
            CairoSheet sheet(false);
            sheet.settings.colourSpace  = space;
            sheet.settings.transparency = transparency;
            sheet.settings.transAreaDpi = 100;
            SheetDevice device(sheet);
            EXPECT_TRUE(Send(page, device));
            ExpectBitmapsInColourSpace(sheet); // flat colours are the device's to convert
        }
}

// Interrupts the page at each of 20 points, once by a refused sheet call and once by raising the
// abort flag from outside. Either way, clips, open draws and progress must end up settled.
TEST(TreeOutputHostile, ARefusalOrAnAbortEndsThePageWithItsClipsBalanced) {
    const MixedPage page = MixedPage::Make();
    for (const bool abort : {false, true})
        for (int at = 0; at < 20; ++at) {
            CairoSheet sheet(true);
            sheet.settings.transparency = None;
            sheet.settings.transAreaDpi = 30;
            SheetDevice             device(sheet);
            const auto              flag = Kernel::MakePtr<AbortFlag>();
            DeviceRenderTreeVisitor visitor(&device, flag.get());
            TCProgress              progress;
            progress.SetRange(0, 1000, 1, false);
            visitor.SetProgress(&progress);
            // In the abort runs -1 keeps the sheet from refusing, so the flag raised in meanwhile
            // is what stops the page.
            sheet.failAt    = abort ? -1 : at;
            sheet.meanwhile = [&] { abort&& sheet.calls == at ? flag->Abort() : void(); };
            visitor.Render(page.Record().get());

            SCOPED_TRACE(testing::Message() << abort << " at " << at);
            // A refused call must raise the flag as well. The page has to make enough sheet calls
            // to reach 19, or the last runs would fail here.
            EXPECT_TRUE(flag->IsAborting());
            // Leaves room for a few calls after the interruption: stopping at 5 allows 8 at most.
            EXPECT_LE(sheet.calls, at + 3);
            EXPECT_EQ(sheet.clips, 0);
            EXPECT_EQ(device.open, 0);
            // Progress must stand at its upper end even though the page was cut short.
            EXPECT_EQ(progress.GetPos(), progress.GetUpper());
        }
}

TEST(TreeOutputHostile, TooLargeARasterIsAnError) {
    MixedPage page;
    // The transparency and the oval clip on a device set to None call for a raster.
    page.AddOval({0, 0, 72, 72}, 0, 100).clip = MixedPage::Oval({0, 0, 50, 50});
    // The oval is one inch wide, so 1'000'000 dots per inch means a million pixels a side, and
    // about 694'000 for the 50-point clip alone. Both huge values must abort; the negative one
    // must still render. Clips end balanced in all three cases.
    for (const int dpi : {INT_MAX, 1'000'000, -5}) {
        CairoSheet sheet(true);
        sheet.settings.transparency = None;
        sheet.settings.transAreaDpi = dpi;
        SheetDevice device(sheet);
        EXPECT_EQ(Send(page, device), dpi < 0) << dpi;
        EXPECT_EQ(sheet.clips, 0);
    }
}

// ---- Device contexts

Kernel::CPtr<CBitmap> DrawOnContext(const MixedPage& page, bool compatible,
                                    const RenderTreeDeviceSettings* settings, const T2DLtGeneral& view = {}) {
    // Drawn at four times the final size, then reduced from 1600 by 1200 to 400 by 300, one pixel
    // per point, to match the direct drawing.
    CBitmapRC large;
    large.SetNeedsDevice(true);
    large.Create({1600, 1200}, CBitmapRC::Depth32);
    DcRenderTreeDevice device(large.GetBitmapDC(), compatible, settings, MixedPage::paper,
                              {0, 0, 1600, 1200});
    EXPECT_TRUE(Send(page, device, view));
    EXPECT_EQ(device.GetDrawMode(), nullptr); // as before
    return ScaledDown(*large.GetBitmap(), 4);
}

TEST(DcRenderTreeDevice, DrawsThePageInBothModes) {
    const MixedPage page   = MixedPage::Make();
    const auto      direct = page.DrawInTarget(turnedView);
    for (const bool compatible : {false, true})
        for (const auto transparency : {Alpha, Strip, Mask}) {
            RenderTreeDeviceSettings settings;
            settings.transparency = transparency;
            const auto drawn      = DrawOnContext(page, compatible, &settings, turnedView);
            const auto which = "tree-dc-" + std::to_string(compatible) + std::to_string(int(transparency));
            Show(*drawn, which);
            EXPECT_LE(WrongPixels(*drawn, *direct), 0.5) << which;
        }
}

TEST(DcRenderTreeDevice, KeepsCornersFaintPicturesOffsetsAndStretchedText) {
    MixedPage  page;
    // Adds a box that has a pen and no brush. The box is in points, but line width and offset are
    // in page units, so 24'000 is a 24-point line.
    const auto outline = [&](const CRect& box, double offset) {
        CLineStyleSolid line(24'000);
        line.SetJoinStyle(CLineStyle::Join_Rounded);
        line.SetOffset(offset);
        MixedPage::Item& item = page.AddBox(box, 0);
        item.brush            = nullptr;
        item.pen              = Kernel::MakePtr<CGDIPen>(CFillSolid::GetStockBlack(), &line);
    };
    outline({30, 30, 110, 100}, 0);
    outline({170, 40, 240, 90}, 10'000);
    const CTransparencyFlat faint(90);
    // The null fill means the brush contributes only its flat transparency to the picture.
    page.AddPicture({290, 20, 390, 100}, MixedPage::MakePicture(24)).brush =
        Kernel::MakePtr<CGDIBrush>(CFill::GetNull(), &faint);
    MixedPage::Item& text = page.items.emplace_back();
    text.text             = u"Wide";
    text.box              = {10'000, 180'000, 150'000, 240'000};
    text.brush            = CGDIBrush::GetStockBlack();
    // Stretches across only, so a device that scaled the font evenly would give letters of the
    // wrong shape.
    text.transform        = T2DLtScale(2, 1);

    for (const bool compatible : {false, true}) {
        // Passes null settings, so this also covers a context device that was given none. The
        // limit is 0.03 instead of the 0.5 used for the mixed page, so small losses count.
        const auto drawn = DrawOnContext(page, compatible, nullptr);
        Show(*drawn, "tree-dc-kept");
        EXPECT_LE(WrongPixels(*drawn, *page.DrawInTarget()), 0.03) << compatible;
    }
}

TEST(DcRenderTreeDevice, GreysAndBlackInkLeaveNoColour) {
    const MixedPage page  = MixedPage::Make();
    const auto      greys = page.DrawInTarget(turnedView);
    // Converts in place, with the same bitmap as source and destination. Spot output is held to
    // this grey image too.
    Kernel::MakeGreyscale(*greys, *greys);
    for (const auto space : {ColourSpace::Grayscale, ColourSpace::Spot})
        for (const bool compatible : {false, true}) {
            RenderTreeDeviceSettings settings;
            settings.colourSpace = space;
            const auto drawn     = DrawOnContext(page, compatible, &settings, turnedView);
            const auto which     = "tree-dc-grey-" + std::to_string(compatible) + std::to_string(int(space));
            Show(*drawn, which);
            EXPECT_LE(WrongPixels(*drawn, *greys), 0.5) << which;
        }
}

// Returns the finished metafile as bytes. The expected window has 40 units per point for a page of
// 400 by 300 points, and the units per inch found with it are passed on to Bits.
std::vector<BYTE> RecordWmf(const MixedPage& page) {
    CRect window;
    int   upi = 0;
    DcRenderTreeDevice::CalculateDeviceRect(window, &upi, MixedPage::paper, 72000, true);
    EXPECT_EQ(window, CRect(0, 0, 16000, 12000));
    const auto dc = TovixDC::RecordWmf(window);
    {
        // The inner block destroys the device before FinishWmf ends the recording on the context
        // it draws to.
        DcRenderTreeDevice device(dc.get(), true, nullptr, MixedPage::paper);
        EXPECT_TRUE(Send(page, device));
    }
    return TovixDC::Bits(TovixDC::FinishWmf(*dc), true, &window, upi);
}

// Needs wmf2gd to be runnable on the test machine. ASSERT_EQ returns from this function alone,
// which is why it returns void: a failed conversion skips loading the PNG, but the calling test
// goes on.
void ExpectAnotherProgramShows(std::span<const BYTE> wmf, const MixedPage& page, const std::string& which) {
    const TempFolder folder;
    WriteFile(folder.Path("page.wmf"), wmf);
    ASSERT_EQ(test::Run("wmf2gd --maxwidth=400 --maxheight=300 --maxsize -o " + folder.Path("page.png") +
                        " " + folder.Path("page.wmf"))
                  .status,
              0);
    const auto drawn = LoadPng(folder.Path("page.png"));
    Show(*drawn, which);
    EXPECT_LE(WrongPixels(*drawn, *page.DrawInTarget()), 0.5) << which;
}

TEST(DcRenderTreeDevice, AnotherProgramReadsItsWindowsMetafile) {
    MixedPage page = MixedPage::Make(true);
    // Keeps only solid, unclipped shapes with the alternate rule and without text or pictures.
    std::erase_if(page.items, [](const MixedPage::Item& item) {
        return item.picture || item.clip || item.winding || !item.text.empty() ||
               (item.brush && !item.brush->GetFill()->IsSolid());
    });
    // Strips along the top and bottom edges stretch the drawn area to the full 400 by 300, so the
    // converted image lines up with the direct one.
    page.AddBox({0, 0, 400, 2}, 0); // the reader shows only what is drawn on
    page.AddBox({0, 298, 400, 300}, 0);
    ExpectAnotherProgramShows(RecordWmf(page), page, "tree-wmf");
}

TEST(DcRenderTreeDevice, LettersThatAWindowsMetafileCannotHoldAreShapes) {
    MixedPage page;
    page.AddBox({0, 0, 400, 2}, 0);
    page.AddBox({0, 298, 400, 300}, 0);
    // Takes top in points and makes a text box 50 points high, converted to page units.
    const auto addText = [&](int top, const CString& text) {
        MixedPage::Item& item = page.items.emplace_back();
        item.text             = text;
        item.box              = {20'000, top * 1000, 380'000, (top + 50) * 1000};
        item.brush            = CGDIBrush::GetStockBlack();
    };
    addText(10, u"\u041B\u043E\u0434\u043A\u0430 \u2013 boat"); // Russian
    addText(80, u"\u039B\u03AD\u03BC\u03B2\u03BF\u03C2");       // Greek
    addText(150, u"\u0642\u0627\u0631\u0628");                  // Arabic
    ExpectAnotherProgramShows(RecordWmf(page), page, "tree-wmf-letters");

    page.items.clear();
    // These characters all exist in Windows code page 1252, where the dash is byte 96 and the
    // accented e is byte E9 in hexadecimal.
    addText(10, u"boat \u2013 caf\u00E9");
    const auto wmf = RecordWmf(page); // as text
    // Finding the single-byte string in the file shows that the letters were stored as text; as
    // shapes they would leave no such run of bytes.
    EXPECT_NE(std::string(wmf.begin(), wmf.end()).find("boat \x96 caf\xE9"), std::string::npos);
}

} // namespace
