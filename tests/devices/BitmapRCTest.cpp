/*
 * Draws small scenes into bitmaps in memory and checks pixels, opacities and counts of painted
 * pixels, either against numbers worked out by hand or against a second page drawn another way. A
 * test sets up a render context, pushes state such as clips, fills, pens or backgrounds, paints,
 * and then reads the bitmap back. Later tests go below the context: they drive its device, the
 * working maps of that device, the alpha plane beside the colours, and the threads that blend
 * queued shapes. The last ones feed in extreme or incomplete input and then paint a small square
 * to show that the page still works. Tests build their own pages, so their order does not matter.
 */
#include "platform/base/Host.h"
#include "platform/gdi/DeviceContext.h"
#include "src/bitmaps/CMYKBitmap.h"
#include "src/bitmaps/LtBitmap.h"
#include "src/bitmaps/MemoryBitmap.h"
#include "src/colour/CMYKColour.h"
#include "src/colour/ColourAttributes.h"
#include "src/colour/RGBColour.h"
#include "src/devices/AlphaBitmapRC.h"
#include "src/devices/AlphaDeviceSession.h"
#include "src/devices/BitmapDevice.h"
#include "src/devices/BitmapDeviceBlender.h"
#include "src/devices/DeviceThread.h"
#include "src/fills/FillTween.h"
#include "src/fills/Transparency.h"
#include "src/fills/gradients/FillLinear.h"
#include "src/fills/pictures/FillBitmap.h"
#include "src/lines/LineStyleSolid.h"
#include "src/lines/OutlineGenerator.h"
#include "tests/devices/Canvas.h"
#include "tests/support/LineKinds.h"

#include <gtest/gtest.h>

#include <functional>
#include <numeric>

using namespace TovixGDI;
using test::Canvas;
using test::ColourAt;
using test::Paint;

namespace {

// Colours as they are given; pixels read 0xRRGGBB.
constexpr COLORREF black = 0, red = 0x0000FF, blue = 0xFF0000;
// The two sets have opposite byte orders: red as given is 0x0000FF, which is the same number as
// isBlue. Paint with the first set and compare with the second, or red and blue change places
// without any complaint from the compiler.
constexpr DWORD    white = 0xFFFFFF, isRed = 0xFF0000, isBlue = 0x0000FF;

// Matches the default page of Canvas, 40 by 40 pixels with one unit to the pixel, so that painting
// it fills 1600 pixels.
const CRect  everything(0, 0, 40, 40);
// A null transparency with a type, for the calls of Paint that take a fill and a transparency.
const CFill* opaque = nullptr;

CFillSolid InMode(COLORREF colour, Fill::BlendMode mode) {
    CFillSolid fill(colour);
    fill.SetBlendMode(mode);
    return fill;
}

// The corners and parameters end with this call while the clip goes on working for the caller, so
// the tests rely on PushClipArea keeping no pointer to them.
void PushClipRect(CRenderContext& context, const CRect& rect, int feather = 0) {
    const T2DArrayPoint  corners(rect, true);
    const ClipParameters parameters(nullptr, feather, ALTERNATE);
    context.PushClipArea(&corners, nullptr, &parameters);
}

// Its left half is red, its right half blue.
Kernel::CPtr<CLtBitmap> MakePicture() {
    // The whole is cleared to blue first and the left half to red afterwards; the other way round
    // no red would be left. Column 9 is the last red one and column 10 the first blue one, which
    // the tests use to find out where a picture landed. The top byte 0xFF makes the pixels opaque.
    const auto  picture = Kernel::MakePtr<CLtBitmap>(CSize(20, 20), 32);
    const CRect left(0, 0, 10, 20);
    picture->Clear(0xFF000000 | blue);
    picture->Clear(0xFF000000 | red, &left);
    return picture;
}

// Counts what differs from white, with the top byte masked off. White paint therefore counts as
// unpainted, and a pixel that is black but fully transparent counts as painted.
int CountPainted(const CBitmapRC& context) {
    const TovixPixels::View view    = *context.GetBitmap();
    int                     painted = 0;
    // A single index runs over the picture row by row: the remainder by the width is the column,
    // the quotient the row.
    for (int i = 0; i < view.width * view.height; ++i)
        painted += (test::PixelAt(view, i % view.width, i / view.width) & white) != white;
    return painted;
}

// ---- The bitmap

TEST(BitmapRC, TheLogicalRectangleLiesInsideTheBorder) {
    // The border of 2 is added on both sides, so 100 by 50 becomes 104 by 54 and the first painted
    // pixel is (2, 2). The logical 1000 by 1000 units fill just the inner 100 by 50 pixels.
    CBitmapRC context;
    ASSERT_TRUE(context.Create(CSize(100, 50), CBitmapRC::Depth32, CRect(0, 0, 1000, 1000), nullptr, 2));
    // A refused Create leaves the earlier bitmap in use, as the size read next shows.
    EXPECT_FALSE(context.Create(CSize(0, 10), CBitmapRC::Depth32));
    EXPECT_EQ(context.GetBitmap()->Size(), CSize(104, 54));
    Paint(context, CRect(0, 0, 1000, 1000), red);
    EXPECT_EQ(CountPainted(context), 100 * 50);
    EXPECT_EQ(ColourAt(context, 2, 2), isRed);
    // A pixel is 1000 / 100 = 10 units wide and 1000 / 50 = 20 units high. The flatness is a
    // quarter of their geometric mean: 14.14 / 4, about 3.54 units.
    EXPECT_DOUBLE_EQ(context.GetDeviceCurveFlatness(), std::sqrt(10. * 20) / 4);
}

TEST(BitmapRC, AnAttachedBitmapKeepsItsLayout) {
    using Kernel::ColourOrder::Type;
    // The bytes of one painted pixel as they lie in memory. Red ends up third in Bgr and first in
    // Rgb, inks keep the order in which MakeKymc takes them, and a pixel of 40 bits has a fifth
    // byte that painting sets to 255.
    const struct {
        int               depth;
        Type              order;
        std::vector<BYTE> pixel;
    } cases[] = {{32, Type::Bgr, {0, 0, 255, 255}},
                 {32, Type::Rgb, {255, 0, 0, 255}},
                 {24, Type::Bgr, {0, 0, 255}},
                 {32, Type::Cmyk, {1, 2, 3, 4}},
                 {40, Type::Cmyk, {1, 2, 3, 4, 255}}};
    for (const auto& c : cases) {
        const auto bitmap = Kernel::MakePtr<CMemoryBitmap>();
        ASSERT_TRUE(bitmap->Create(40, 40, c.depth, c.order));
        CBitmapRC context;
        context.AttachBitmap(bitmap.get());
        EXPECT_EQ(context.IsCMYK(), c.order == Type::Cmyk);

        // Both colours are named objects because Paint gets a pointer to one of them. The cast
        // gives the two arms of the conditional a common type.
        const CCMYKColour inks(MakeKymc(1, 2, 3, 4));
        const CRGBColour  light(red);
        Paint(context, CRect(5, 6, 9, 9), context.IsCMYK() ? static_cast<const CColour*>(&inks) : &light);
        const BYTE* const pixel = bitmap->GetBits(CPoint(5, 6));
        EXPECT_EQ(std::vector(pixel, pixel + c.depth / 8), c.pixel);
        // The pixel to the left must still be zero. A wrong pixel size or a shape that starts one
        // column early would show up here.
        EXPECT_EQ(std::vector(pixel - c.depth / 8, pixel), std::vector<BYTE>(c.depth / 8));
    }
}

TEST(BitmapRC, ItsBitmapHasTheResolutionOfThePage) {
    // In units of 1/72000 inch this page is 595200 / 72000 = 8.267 inches wide, and 1240 pixels
    // over that width make 150 dpi. The height gives the same: 841920 / 72000 = 11.693 inches for
    // 1754 pixels. The border of 3 pixels must not enter into it.
    const CRect a4(0, 0, 595'200, 841'920);
    for (const auto order : {RC_ColourOrder::Bgr, RC_ColourOrder::Cmyk}) {
        CBitmapRC page(order);
        ASSERT_TRUE(page.Create(CSize(1240, 1754), CBitmapRC::Depth32, a4, nullptr, 3));
        EXPECT_EQ(page.GetBitmap()->GetXResolution(), 150);
        EXPECT_EQ(page.GetBitmap()->GetYResolution(), 150);
        // With one unit to the pixel the rectangle says nothing about inches, so the resolution
        // stays 0.
        ASSERT_TRUE(page.Create(CSize(40, 40), CBitmapRC::Depth32, everything));
        EXPECT_EQ(page.GetBitmap()->GetXResolution(), 0) << "in pixels";
        // What the host sets wins over what the page size implies: the same page that gave 150
        // before now reports 96.
        page.SetRasterDpi(96);
        ASSERT_TRUE(page.Create(CSize(1240, 1754), CBitmapRC::Depth32, a4));
        EXPECT_EQ(page.GetBitmap()->GetXResolution(), 96) << "as the host says";
    }
}

// A host's own units do not tell the resolution: the name is as high as on a screen then.
TEST(BitmapRC, TheNameOfAMissingPictureCanBeReadAtEveryResolution) {
    constexpr int onAScreen = 96;
    // A zero in told means that SetRasterDpi is not called. Units of 72000 to the inch let the
    // page work out its resolution; with other units the lettering falls back to the size for 96
    // dpi, unless the host tells the resolution as in the row with 300 told.
    const struct {
        int dpi, unitsToTheInch, told, shownFor;
    } cases[] = {{96, 72'000, 0, 96},      {150, 72'000, 0, 150},     {300, 72'000, 0, 300},
                 {600, 72'000, 0, 600},    {300, 300, 0, onAScreen},  {300, 300, 300, 300},
                 {96, 1440, 0, onAScreen}, {300, 2540, 0, onAScreen}, {300, 914'400, 0, onAScreen}};
    for (const auto& [dpi, units, told, shownFor] : cases) {
        CBitmapRC page;
        if (told)
            page.SetRasterDpi(told);
        // The page is two inches wide and one inch high, whatever the resolution and units of the
        // row.
        ASSERT_TRUE(page.Create(CSize(2 * dpi, dpi), CBitmapRC::Depth32, CRect(0, 0, 2 * units, units)));
        page.Clear(0xFFFFFFFF);
        page.DrawPictureBox(CRect(0, 0, 2 * units, units), u"bridge.png", false);
        // Starts out as an empty range: if nothing is painted, the height comes out as 1 - dpi and
        // the check fails.
        int first = dpi, last = 0;
        for (int y = 0; y < dpi; ++y)
            for (int x = 0; x < 2 * dpi; ++x)
                if (ColourAt(page, x, y) != white) {
                    // Rows are scanned from the top, so the latest hit is the lowest row and can
                    // simply be stored.
                    first = std::min(first, y);
                    last  = y;
                }
        // The lettering is about 0.12 inch high: 11.5 pixels at 96 dpi and 72 at 600, give or take
        // 0.02 inch.
        EXPECT_NEAR(last - first + 1, 0.12 * shownFor, 0.02 * shownFor) << dpi << ' ' << units;
    }
}

TEST(BitmapRC, HandsOutItsBitmapOrACopy) {
    Canvas canvas;
    Paint(canvas, CRect(10, 10, 20, 20), red);
    // The copy starts at page column 10, so its column 9 is page column 19, the last red one, and
    // its column 10 is already white.
    const CRect part(10, 10, 30, 15);
    // Set on the bitmap of the page before copying, with different values for the two directions,
    // so that a copy that swaps or drops them is noticed.
    canvas.GetBitmap()->SetResolution(300, 150);
    const auto copy = canvas.GetBitmap(nullptr, &part);
    EXPECT_EQ(copy->Size(), CSize(20, 5));
    EXPECT_EQ(CSize(copy->GetXResolution(), copy->GetYResolution()), CSize(300, 150));
    EXPECT_EQ(test::PixelAt(*copy, 9, 0) & white, isRed);
    EXPECT_EQ(test::PixelAt(*copy, 10, 0) & white, white);

    // Held in a pointer of its own, so that the bitmap outlives its detaching and can be compared
    // with what DetachBitmap returns.
    const auto own = canvas.GetBitmap();
    EXPECT_EQ(canvas.DetachBitmap(), own);
    EXPECT_FALSE(canvas.GetBitmap());

    Canvas other;
    ASSERT_TRUE(other.SetColourOrder(RC_ColourOrder::Cmyk));
    EXPECT_TRUE(other.GetCMYKBitmap());
    EXPECT_FALSE(other.IsDeviceDCAttached());
}

// ---- Shapes

TEST(BitmapRC, InksHaveNoBitmapsOfFewerBits) {
    for (const int depth : {1, 4, 8, 16, 24, 32, 40}) {
        // A new context for each depth, so that the error of a refused one cannot be taken for
        // that of the next.
        CBitmapRC context(RC_ColourOrder::Cmyk);
        EXPECT_EQ(context.Create({8, 8}, CBitmapRC::BIT_DEPTH(depth)), depth >= 32) << depth;
        EXPECT_EQ(context.HadError(), depth < 32) << depth;
    }
}

TEST(BitmapRC, AnErrorEndsWithItsPageAndTheHostsAbortDoesNot) {
    struct Document : CRenderer {
        bool bad = false;
        // The error is raised before painting, so the red that follows must not reach the page:
        // the test expects white there.
        void Render(CRenderContext* page) override {
            if (bad)
                page->OnError(RcError::DrawingFailed);
            Paint(*page, everything, red);
        }
    } document;
    Canvas canvas;
    // One canvas serves the three rounds. The good page after the bad one proves that Render
    // starts without the error of the page before.
    for (const bool bad : {false, true, false}) {
        canvas.Clear(white);
        document.bad = bad;
        canvas.Render(&document);
        EXPECT_EQ(canvas.HadError(), bad);
        EXPECT_EQ(canvas.At(5, 5), bad ? white : isRed);
    }

    // This size cannot be allocated. Unlike an error raised while rendering, the missing bitmap
    // outlasts the next Render, because there is still nothing to draw on; a Create that succeeds
    // ends it.
    EXPECT_FALSE(canvas.Create(CSize(INT_MAX, INT_MAX), CBitmapRC::Depth32));
    EXPECT_TRUE(canvas.HadError());
    document.bad = false;
    canvas.Render(&document);
    EXPECT_EQ(canvas.GetError(), RcError::NoBitmap) << "nothing was drawn";
    ASSERT_TRUE(canvas.Create(CSize(40, 40), CBitmapRC::Depth32));
    Paint(canvas, everything, red);
    EXPECT_FALSE(canvas.HadError());
    EXPECT_EQ(canvas.At(5, 5), isRed);

    document.bad = true;
    canvas.Clear(white);
    // An abort by the host holds through both Render and Create, whereas the error of a page is
    // dropped.
    canvas.Abort();
    canvas.Render(&document);
    ASSERT_TRUE(canvas.Create(CSize(40, 40), CBitmapRC::Depth32));
    EXPECT_TRUE(canvas.AbortDraw());
}

TEST(BitmapRC, DrawingBeforeCreateIsAnError) {
    // Each entry reaches the missing bitmap by another way: filled box, ellipse, text and line.
    // They run on pages of their own, so one error cannot stand in for another.
    const std::function<void(CBitmapRC&)> drawings[] = {[](CBitmapRC& page) { page.Rectangle(everything); },
                                                        [](CBitmapRC& page) { page.Ellipse(everything); },
                                                        [](CBitmapRC& page) {
        page.TextOutW({5, 20}, u"Text");
                                                        },
                                                        [](CBitmapRC& page) { page.LineTo(0, 0, 20, 20); }};
    for (const auto& draw : drawings) {
        std::string log;
        // The log belongs to the host and is shared by the whole process. It captures a local
        // string by reference, so it has to be taken out again before that string goes.
        Host().log = [&](std::string_view text) { log += text; };
        CBitmapRC page;
        {
            // The sessions are opened and closed within this block, so selecting and restoring
            // font, brush and pen is also tried without a bitmap, while the log is still
            // listening.
            const CGDIFont      font(u"DejaVu Sans", -20);
            const CFontSession  lettering(&page, font);
            const CBrushSession ink(&page, red);
            const CPenSession   pen(&page, red, 2.);
            page.Clear(white);
            draw(page);
        }
        Host().log = nullptr;
        EXPECT_EQ(page.GetError(), RcError::NoBitmap);
        EXPECT_NE(log.find("No bitmap"), log.npos) << log;
    }
}

TEST(BitmapRC, ATransparentPictureIsDrawnOnAsSuch) {
    // Four pixels in one row, all transparent but the first. That one opaque pixel makes the alpha
    // bytes uneven, so the bitmap has to be treated as a picture with opacities.
    const auto picture = Kernel::MakePtr<CLtBitmap>(4, 1, 32, Kernel::ColourOrder::Bgr);
    picture->SetAlphaToValue(0);
    picture->GetView().Row(0)[3] = 255; // something shows already
    CBitmapRC page;
    page.AttachBitmap(picture.get());
    const CBrushSession half(&page, RGB(255, 0, 0), 128);
    page.Rectangle(CRect(2, 0, 4, 1));
    // Twelve bytes on is the fourth pixel, inside the rectangle of columns 2 and 3. Its alpha
    // takes the 128 of the brush while red stays at 255, so the colour is not multiplied by the
    // opacity.
    const BYTE* const drawn = picture->GetView().Row(0) + 12;
    EXPECT_NEAR(drawn[3], 128, 1);
    EXPECT_EQ(drawn[2], 255);
}

TEST(BitmapRC, BlackPaperIsOpaque) {
    CBitmapRC page;
    page.Create(everything.Size(), CBitmapRC::Depth32);
    // This black is plain 0, with nothing in the alpha byte. The page must still count as opaque:
    // drawn on a white canvas it has to show black at (5, 5), not the white beneath.
    page.Clear(black);
    Paint(page, {10, 10, 30, 30}, RGB(255, 255, 255));
    EXPECT_FALSE(page.GetBitmap()->IsTransparent());
    Canvas placed;
    placed.DrawBitmap(page.GetBitmap().get(), everything);
    EXPECT_EQ(placed.At(5, 5), 0u);
    EXPECT_EQ(placed.At(20, 20), white);
}

TEST(BitmapRC, APageWithoutPaperIsATransparentPicture) {
    const CTransparencyFlat half(128);
    const CFillSolid        veil(blue);
    // The same scene goes onto three pages: an opaque white one for comparison, a transparent
    // picture, and a page with an alpha plane. It mixes an antialiased ellipse, a half transparent
    // veil, text and a picture, so that different ways of writing opacity are covered.
    const auto              draw = [&](CRenderContext& page) {
        const CBrushSession brush(&page, red);
        page.Ellipse({4, 4, 36, 36});
        Paint(page, {10, 15, 30, 25}, &veil, &half);
        const CFontSession font(&page, CGDIFont(u"DejaVu Sans", -14));
        page.TextOutW(CPoint(2, 39), u"Bag");
        page.DrawBitmap(MakePicture().get(), {30, 0, 40, 10});
    };
    Canvas white40;
    draw(white40);

    const auto picture = Kernel::MakePtr<CLtBitmap>(everything.Size(), 32);
    picture->Clear(0);
    picture->SetTransparent(true);
    CBitmapRC onPicture;
    onPicture.AttachBitmap(picture.get());
    onPicture.SetAllowFastBitmapBlend(true);
    CAlphaBitmapRC onPlane(everything.Size(), everything, RC_ColourOrder::Bgr);
    for (CBitmapRC* const page : {&onPicture, static_cast<CBitmapRC*>(&onPlane)}) {
        draw(*page);
        // Carries the opacities of the plane into the top bytes of the bitmap, so it must come
        // after the drawing. In the first round it meets a plane on which nothing has been drawn
        // yet.
        onPlane.SetBitmapAlpha();
        test::Show(*page->GetBitmap(), "page-without-paper");
        ASSERT_TRUE(page->GetBitmap()->IsTransparent());
        EXPECT_EQ(test::PixelAt(*page->GetBitmap(), 0, 0) >> 24, 0u);
        // Laying the transparent result on white must give what drawing on white gave directly,
        // within 3 levels for each colour byte.
        Canvas onWhite;
        onWhite.DrawBitmap(page->GetBitmap().get(), everything);
        for (int i = 0; i < 1600; ++i)
            for (const int shift : {0, 8, 16})
                ASSERT_NEAR(onWhite.At(i % 40, i / 40) >> shift & 255,
                            white40.At(i % 40, i / 40) >> shift & 255, 3)
                    << i % 40 << " " << i / 40;
    }

    // Whether a copy is transparent depends on the part that is copied. The empty corner gives a
    // transparent picture, while the 4 by 4 pixels that red covers completely give an opaque one,
    // though both come from the same page.
    const CRect nothing(0, 0, 2, 2), inked(13, 18, 17, 22);
    onPicture.Clear(0);
    EXPECT_TRUE(onPicture.GetBitmap(nullptr, nullptr, true)->IsTransparent());
    Paint(onPicture, inked, red);
    EXPECT_TRUE(onPicture.GetBitmap(nullptr, &nothing)->IsTransparent());
    EXPECT_FALSE(onPicture.GetBitmap(nullptr, &inked)->IsTransparent());
}

TEST(BitmapRC, ModesSetBeforeCreateHoldAndOutliveIt) {
    for (const RC_ColourOrder order : {RC_ColourOrder::Bgr, RC_ColourOrder::Cmyk}) {
        CBitmapRC context(order);
        context.SetRasterDpi(300);
        context.SetDeviceSmoothDraw(true);
        // The setter returns the previous value, here the default of 1. The same call on the
        // device below is therefore a way to read the gamma: it returns 1.5 and sets 1.5 again.
        EXPECT_EQ(context.SetIntensityGamma(1.5), 1);
        // The second Create replaces a bitmap that was already set up, and the modes have to
        // survive that as well.
        for (int i = 0; i < 2; ++i) {
            context.Create(CSize(4, 4), CBitmapRC::Depth32);
            EXPECT_EQ(context.GetBitmap()->GetXResolution(), 300);
            EXPECT_EQ(context.GetBitmap()->GetYResolution(), 300);
            EXPECT_TRUE(context.GetDevice()->GetSmoothDraw());
            EXPECT_EQ(context.GetDevice()->SetIntensityGamma(1.5), 1.5);
        }
    }
}

TEST(BitmapRC, ThePenComesFirstIfItsStyleSaysSo) {
    for (const bool first : {false, true}) {
        Canvas          canvas;
        CLineStyleSolid style(6);
        style.SetDrawnBeforeFill(first);
        const CFillSolid  ink(blue);
        const CPenSession pen(&canvas, &ink, &style);
        Paint(canvas, CRect(10, 10, 30, 30), red);
        EXPECT_EQ(canvas.At(11, 20), first ? isRed : isBlue);
        EXPECT_EQ(canvas.At(7, 7), isBlue);
        // The fill set for drawing must not stay behind on the device.
        EXPECT_FALSE(canvas.GetDevice()->GetFill());
    }
}

TEST(BitmapRC, OpenCurvesAreFilledOnRequestAndStayOpen) {
    // Two sides of a triangle without the third, which would run along the diagonal from (35, 35)
    // back to (5, 5).
    T2DCurve corner;
    corner.StartCurve({5, 5});
    corner.AddLine({35, 5});
    corner.AddLine({35, 35});
    for (const bool fill : {false, true}) {
        Canvas              canvas;
        const CPenSession   pen(&canvas, blue, 4.0);
        const CBrushSession brush(&canvas, red);
        canvas.SetFillUnclosedCurves(fill);
        canvas.Curve(corner);
        EXPECT_EQ(canvas.At(20, 5), isBlue);
        // This pixel lies just inside the diagonal, less than the 2 units of half a line width
        // away from it. It would be blue if filling closed the curve for the pen as well.
        EXPECT_EQ(canvas.At(21, 20), fill ? isRed : white);
    }
}

TEST(BitmapRC, ALineOfOneUnitIsOnePixelWideAllRound) {
    Canvas canvas;
    canvas.DetachDeviceDC(nullptr);
    {
        const CPenSession pen(&canvas, black, 1.0);
        canvas.Rectangle(CRect(10, 10, 30, 20));
    }
    // 2 * (20 + 10) = 60 pixels is a ring of 21 by 11 outside and 19 by 9 inside: 231 - 171. The
    // right and bottom lines thus lie at 30 and 20; a ring within 20 by 10 would have 56.
    EXPECT_EQ(CountPainted(canvas), 2 * (20 + 10));

    canvas.Clear(white);
    canvas.DrawPictureBox(CRect(10, 10, 30, 30), {}, true);
    EXPECT_EQ(canvas.At(20, 9), 0u) << "the frame of a missing picture";
}

// Of one even colour
Kernel::CPtr<CLineStyleStroke> MakeColourStroke(COLORREF colour) {
    // The local pointer to the texture ends on return and the callers draw with the stroke later,
    // so the stroke has to keep the texture alive itself.
    const auto texture = Kernel::MakePtr<CLtBitmap>(CSize(16, 16), 32);
    texture->Clear(0xFF000000 | colour);
    const auto stroke = test::MakeInkStroke(8);
    stroke->GetStroke().SetTexture(texture.get());
    return stroke;
}

TEST(BitmapRC, WhatChangesColoursChangesAColourEdgeAsItDoesAPicture) {
    const COLORREF    colour = RGB(200, 100, 40);
    const CRGBColour  tint(blue);
    CColourAttributes brighter;
    brighter.SetBrightness(40);
    // The changes are pushed and not popped, since each one gets a canvas of its own. They capture
    // tint and brighter by reference, so both must live as long as the loop.
    const std::function<void(CRenderContext&)> changes[] = {
        [](CRenderContext& context) { context.PushShade(-50); },
        [&](CRenderContext& context) { context.PushReColour(&tint); },
        [&](CRenderContext& context) { context.PushColourAttributes(&brighter); }};

    const auto picture = Kernel::MakePtr<CLtBitmap>(CSize(4, 4), 24);
    picture->Clear(colour);
    for (const auto& change : changes) {
        Canvas canvas;
        change(canvas);
        canvas.DrawBitmap(picture.get(), CRect(0, 0, 4, 4));
        const CEdgeSession edge(&canvas, CFillSolid::GetStockBlack(), MakeColourStroke(colour).get());
        Paint(canvas, CRect(12, 12, 32, 32), black);
        // 0xC86428 is the given colour, 200, 100 and 40. Without this check a change that does
        // nothing would pass, as edge and picture would agree anyway.
        EXPECT_NE(canvas.At(1, 1), 0xC86428u);
        // Row 13 lies within the 8 wide stroke along the top edge at 12. The message gives the
        // index of the change that failed.
        EXPECT_EQ(canvas.At(22, 13), canvas.At(1, 1)) << &change - changes;
    }
}

TEST(BitmapRC, AMiterReachesInFromCurvesFarOutside) {
    // Their chords meet bluntly, their tangents in a point.
    T2DCurve cusp;
    cusp.StartCurve({-300, -200});
    cusp.AddCubic({-300, 10}, {-130, 10}, {-30, 20});
    cusp.AddCubic({-130, 30}, {-300, 30}, {-300, 240});
    // The curves meet at (-30, 20) with tangents that rise 10 for every 100 across. Half the
    // width, 6, divided by the sine of 5.7 degrees puts the tip about 60 units further on, near x
    // = 30. Discarding the curve because its own points lie left of the page would lose the pixel
    // at (0, 20).
    CLineStyleSolid style(12);
    style.SetJoinStyle(CLineStyle::Join_Direct, 20);

    Canvas            canvas;
    const CPenSession pen(&canvas, CFillSolid::GetStockBlack(), &style);
    canvas.Curve(cusp);
    EXPECT_EQ(canvas.At(0, 20), 0u);
}

TEST(BitmapRC, ALineBesideItsPathReachesInWithItsCorners) {
    T2DArrayPoint square;
    for (const CPoint& corner : {CPoint(-175, -20), CPoint(-135, 20), CPoint(-175, 60), CPoint(-215, 20)})
        square.push_back(corner);
    CLineStyleSolid style(2);
    // An offset of 100 moves the sides by 100 but the corner by 100 times the root of 2, about
    // 141, so the right corner goes from -135 to about 6. Widening the bounds by just 100 would
    // end at -35 and wrongly leave the line out.
    style.SetOffset(100);

    Canvas            canvas;
    const CPenSession pen(&canvas, CFillSolid::GetStockBlack(), &style);
    canvas.Polygon(square);
    EXPECT_EQ(canvas.At(5, 20), 0u);
}

TEST(BitmapRC, PaintAndItsOpacities) {
    const CFillSolid        ink(black), translucentInk(black, {}, 128);
    const CTransparencyFlat half(128);
    CTransparencyLinear     fade;
    fade.SetControls(T2DDblPoint(0, 0), T2DDblPoint(40, 0));
    const CFillSolid difference = InMode(0x646464, Fill::Difference);

    // Black on white leaves 255 - 128 = 127 at half opacity, and 191 when two halves multiply to a
    // quarter. The fade is still about three quarters opaque at column 10. Difference of 100 and
    // white gives 155; with modes ignored the plain 100 remains.
    const struct {
        const char*  what;
        const CFill *fill, *transparency;
        DWORD        flags;
        int          level;
    } cases[] = {{"flat", &ink, &half, 0, 127},
                 {"alpha of the colour", &translucentInk, opaque, 0, 127},
                 {"both", &translucentInk, &half, 0, 191},
                 {"map", &ink, &fade, 0, 65},
                 {"mode", &difference, opaque, 0, 155},
                 {"modes ignored", &difference, opaque, RC_Flags::IgnoreBlendModes, 100}};
    for (const auto& c : cases) {
        Canvas canvas;
        canvas.SetRCFlags(c.flags);
        Paint(canvas, everything, c.fill, c.transparency);
        EXPECT_NEAR(canvas.At(10, 10) & 255, c.level, 3) << c.what;
    }
}

TEST(BitmapRC, Paper) {
    const CTransparencyFlat low(64);
    for (const int flag : {1, 0}) {
        Canvas canvas;
        Paint(canvas, everything, blue);
        // Red gets a quarter of its strength, 64 of 255. With flag 1 it mixes with white, 255 - 64
        // = 0xBF in green and blue; with flag 0 it mixes with the blue below, giving 0x40 red and
        // 0xBF blue.
        canvas.PushPaperTexture(&low, flag);
        Paint(canvas, CRect(10, 10, 20, 20), red);
        // An opaque paper shows its white. A transparent one takes its shade as its opacity, if it has one.
        EXPECT_EQ(canvas.At(10, 10), flag ? 0xFFBFBFu : 0x4000BFu);
        EXPECT_EQ(canvas.At(9, 10), isBlue);
        EXPECT_EQ(test::PixelAt(*canvas.GetBitmap(), 10, 10) >> 24, 255u)
            << "a transparent bitmap gets no hole";
    }
}

TEST(Intensity, CoverageAddsUpToTheAreaAndFollowsQualityAndGamma) {
    const T2DDblPoint triangle[] = {{1.25, 2.5}, {30.5, 7.75}, {12, 33.1}};
    const int         count      = 3;
    // Half the cross product of two sides: (29.25 * 30.6 - 10.75 * 5.25) / 2, about 419 pixels.
    const double      area       = ((30.5 - 1.25) * (33.1 - 2.5) - (12 - 1.25) * (7.75 - 2.5)) / 2;

    const auto covered = [&](TagDrawQuality quality, double gamma) {
        CMemoryBitmap mask;
        mask.Create(40, 40, 8, Kernel::ColourOrder::Bgr);
        CIntensityGenerator generator;
        generator.SetGamma(gamma);
        generator.IPolyDblPolygon(mask, triangle, &count, 1, {}, quality);
        // The mask holds one byte per pixel, 40 * 40 = 1600 in all. Their sum divided by 255 is
        // the covered area in pixels, with partly covered ones counted in part.
        return std::accumulate(mask.GetBits(), mask.GetBits() + 1600, 0.) / 255;
    };
    EXPECT_NEAR(covered(TagDrawQuality::Normal, 1), area, 1);
    EXPECT_LT(covered(TagDrawQuality::Normal, 2), area - 10);
    EXPECT_NEAR(covered(TagDrawQuality::Aliased, 1), area, 5);
    // Aliased quality follows gamma too: just below 1 the shape loses more than 40 pixels, and at
    // 0.1 it gains more than 25.
    EXPECT_LT(covered(TagDrawQuality::Aliased, 0.99), area - 40);
    EXPECT_GT(covered(TagDrawQuality::Aliased, 0.1), area + 25);
}

TEST(Intensity, OverlapsFollowTheFillModeAndCallsAddUp) {
    // Two squares running the same way round, from 0 to 6 and from 4 to 9, so (5, 5) lies in both.
    // Two crossings cancel out under the alternate rule and add up under the winding rule. The
    // second square also sticks out of the 8 by 8 mask.
    const CPoint        boxes[]  = {{0, 0}, {6, 0}, {6, 6}, {0, 6}, {4, 4}, {9, 4}, {9, 9}, {4, 9}};
    const int           counts[] = {4, 4};
    CIntensityGenerator generator;
    for (const auto mode : {TagPolyFillMode::Alternate, TagPolyFillMode::Winding}) {
        const CMemoryBitmap mask(8, 8, 8, Kernel::ColourOrder::Bgr);
        generator.SetPolygonFillMode(mode);
        generator.IPolyPolygon(mask, boxes, counts, 2, {}, TagDrawQuality::Normal);
        EXPECT_EQ(*mask.GetBits(CPoint(5, 5)), mode == TagPolyFillMode::Winding ? 255 : 0);
    }
    const CMemoryBitmap mask(8, 8, 8, Kernel::ColourOrder::Bgr);
    for (const int level : {127, 191}) {
        // Shifted by half a pixel, the box covers half of column 0. The first call leaves 127; the
        // second covers half of what is left, 127 + 128 / 2 = 191, so calls on one mask build up
        // without overflowing.
        generator.IPolygon(mask, boxes, 4, T2DLtTranslate(0.5, 0), TagDrawQuality::Normal);
        EXPECT_NEAR(*mask.GetBits(CPoint(0, 2)), level, 1);
    }

    Canvas canvas;
    EXPECT_EQ(canvas.SetIntensityGamma(1.5), 1);
    canvas.SetViewTransform(T2DLtTranslate(0.5, 0));
    Paint(canvas, everything, black);
    // Half coverage raised to the gamma of 1.5 is about 0.356, or 91 of 255, which black takes
    // away from white.
    EXPECT_NEAR(canvas.At(0, 2) & 255, 255 - 91, 1);
}

// ---- Clips

TEST(BitmapRC, AllKindsOfClipNarrowEachOther) {
    Canvas             canvas;
    // Frame and clip areas intersect, while device regions add up among themselves: rows 0 to 4
    // and 10 to 39. With columns 2 to 19 and rows below 15 that leaves 18 columns and 5 + 5 rows.
    const CClipSession frame(&canvas, CRect(2, 0, 40, 40));
    canvas.AddDeviceClipRegion(CRect(0, 0, 40, 5));
    canvas.AddDeviceClipRegion(CRect(0, 10, 40, 40));
    PushClipRect(canvas, CRect(0, 0, 20, 40));
    PushClipRect(canvas, CRect(0, 0, 40, 15));
    Paint(canvas, everything, red);
    EXPECT_EQ(CountPainted(canvas), 18 * 10);

    // Has nothing in common with the areas below it. The result must be an empty clip that lets
    // nothing through, not the absence of a clip.
    PushClipRect(canvas, CRect(30, 30, 40, 40));
    Paint(canvas, everything, blue);
    EXPECT_EQ(CountPainted(canvas), 18 * 10) << "areas with nothing in common";

    // Takes away the disjoint area and then the one that ended at row 15, which leaves columns 2
    // to 19 and the 35 rows of the two device regions.
    canvas.PopClipArea();
    canvas.PopClipArea();
    Paint(canvas, everything, blue);
    EXPECT_EQ(CountPainted(canvas), 18 * 35);
}

TEST(BitmapRC, AClipKeepsItsOwnFillRule) {
    T2DPolyPolygon frame(everything);
    frame += T2DPolyPolygon(CRect(10, 10, 30, 30));
    for (const int rule : {ALTERNATE, WINDING}) {
        Canvas               canvas;
        const ClipParameters parameters(nullptr, 0, rule);
        canvas.PushClipArea(&frame.points, &frame.counts, &parameters);
        // Set after the clip was pushed and always to the opposite rule. If the clip looked at the
        // current mode when painting, the inner square would come out the wrong way.
        canvas.SetPolyFillMode(rule == WINDING ? ALTERNATE : WINDING);
        Paint(canvas, everything, red);
        EXPECT_EQ(canvas.At(20, 20), rule == WINDING ? isRed : white);
    }
}

TEST(BitmapRC, AFeatheredClipFadesOutTowardsItsOutline) {
    Canvas canvas(100);
    // Mirrors and halves: logical 20 to 180 becomes pixels 90 down to 10, and the feather of 32
    // units becomes 16 pixels. So column 8 is outside, 18 is half way up the slope, and 28 is past
    // its end and fully black.
    canvas.SetViewTransform(T2DLtScale(-0.5, 0.5) + T2DLtTranslate(100, 0));
    PushClipRect(canvas, CRect(20, 20, 180, 180), 32);
    Paint(canvas, CRect(0, 0, 200, 200), black);
    test::ShowOpaque(*canvas.GetBitmap(), "feathered-clip");

    EXPECT_EQ(canvas.At(8, 50), white);
    EXPECT_NEAR(canvas.At(18, 50) & 255, 120, 25);
    EXPECT_EQ(canvas.At(28, 50), 0u);
    // From the outline to the middle the page may only get darker; a step back would mean a seam
    // in the slope.
    for (int x = 1; x < 50; ++x)
        EXPECT_LE(canvas.At(x, 50), canvas.At(x - 1, 50));
}

TEST(BitmapRC, ClipAreasHoldForMarks) {
    Canvas canvas;
    PushClipRect(canvas, CRect(0, 0, 10, 40));
    canvas.DeviceLine(0, 5, 40, 5);
    EXPECT_EQ(CountPainted(canvas), 10);
    canvas.PopClipArea();
    canvas.DeviceLine(0, 5, 40, 5);
    EXPECT_EQ(CountPainted(canvas), 40);
}

// ---- Erasing

TEST(BitmapRC, ErasingRevealsTheBackgroundAsFarAsItReaches) {
    // The black of the eraser must not show anywhere. Without a background it changes nothing, and
    // with one it brings back what lay there before the push: red up to column 14 and white from
    // 15 on. Column 20 is outside the rectangle and keeps its blue.
    const CFillSolid eraser = InMode(black, Fill::Erase);
    Canvas           canvas;
    Paint(canvas, CRect(0, 0, 15, 40), red);
    Paint(canvas, everything, &eraser, opaque);
    EXPECT_EQ(CountPainted(canvas), 15 * 40) << "without a background";

    canvas.PushBlendBackground(CRect(10, 10, 20, 20));
    Paint(canvas, everything, blue);
    Paint(canvas, everything, &eraser, opaque);
    canvas.PopBlendBackground(false);
    EXPECT_EQ(canvas.At(14, 10), isRed);
    EXPECT_EQ(canvas.At(15, 19), white);
    EXPECT_EQ(canvas.At(20, 19), isBlue);
}

TEST(BitmapRC, ErasingRevealsInksToo) {
    const CFillSolid  eraser = InMode(black, Fill::Erase);
    const CCMYKColour cyan(MakeKymc(200, 0, 0, 0)), grey(MakeKymc(0, 0, 0, 150));
    CBitmapRC         onPaper(RC_ColourOrder::Cmyk);
    onPaper.Create(everything.Size(), CBitmapRC::Depth32);
    onPaper.Clear(0);
    CAlphaBitmapRC onNothing(everything.Size(), everything, RC_ColourOrder::Cmyk);
    for (CBitmapRC* const page : {&onPaper, static_cast<CBitmapRC*>(&onNothing)}) {
        Paint(*page, CRect(0, 0, 15, 40), &cyan);
        page->PushBlendBackground({});
        Paint(*page, everything, &grey);
        Paint(*page, CRect(10, 10, 20, 20), &eraser, opaque);
        page->PopBlendBackground(false);
    }
    // Must come before the comparison, since the page with an alpha plane holds its colours apart
    // from the paper until then. In row 15 the grey stays at columns 9 and 20, and between them
    // the eraser reveals the first ink or bare paper.
    onNothing.BlendToWhite();
    for (CBitmapRC* const page : {&onPaper, static_cast<CBitmapRC*>(&onNothing)})
        for (const auto& [x, inks] : {std::pair(9, 150u), {14, 200u << 24}, {15, 0u}, {20, 150u}})
            EXPECT_EQ(ReverseInks(reinterpret_cast<const DWORD*>(page->GetBitmap()->GetView().Row(15))[x]),
                      inks)
                << x;
}

// ---- Pictures

TEST(BitmapRC, BothRoadsPlaceAPictureAlike) {
    for (const bool fast : {false, true}) {
        Canvas canvas;
        canvas.SetAllowFastBitmapBlend(fast);
        canvas.AddDeviceClipRegion(CRect(0, 25, 40, 30));
        const auto picture = MakePicture();
        EXPECT_EQ(canvas.CanPerformFastBitmapBlend(picture.get()), fast);
        // The picture is doubled to 40 by 40, so its red half covers columns -10 to 9 and blue
        // starts at 10. On the page 30 columns remain, and the device region leaves 5 rows of
        // them.
        canvas.DrawBitmap(picture.get(), CRect(-10, -5, 30, 35));
        EXPECT_EQ(canvas.At(9, 27), isRed);
        EXPECT_EQ(canvas.At(10, 27), isBlue);
        EXPECT_EQ(CountPainted(canvas), 30 * 5);

        const CTransparencyFlat half(128);
        const CBrushSession     brush(&canvas, CFill::GetNull(), &half);
        // A copy on the stack that no counted pointer owns, so drawing must not depend on sharing
        // the ownership of the picture.
        const CLtBitmap         uncounted(*picture);
        // Left is 60 and right is 20, so red runs from 60 down to 40 and blue from 40 to 20.
        // Column 35 is therefore blue at half opacity over white: 127 in red and 255 in blue.
        canvas.DrawBitmap(&uncounted, CRect(60, 0, 20, 40)); // mirrored
        EXPECT_NEAR(canvas.At(35, 27) >> 16, 127, 2);
        EXPECT_NEAR(canvas.At(35, 27) & 255, 255, 1);
    }
}

TEST(BitmapRC, AMaskServesOnePictureAndStaysWithItUnderAClip) {
    Canvas canvas;
    canvas.SetAllowFastBitmapBlend(true);
    const auto mask = Kernel::MakePtr<CMemoryBitmap>();
    // A single opaque pixel at (12, 7). With the picture placed at (-5, -5) it has to land on (7,
    // 2), in the blue half; a mask aligned with the page or the clip would put it elsewhere.
    mask->Create(20, 20, 8, Kernel::ColourOrder::Bgr);
    *mask->GetBits(CPoint(12, 7)) = 255;

    canvas.DrawBitmapWithMask(MakePicture().get(), CRect(-5, -5, 15, 15), mask);
    EXPECT_EQ(CountPainted(canvas), 1);
    EXPECT_EQ(canvas.At(7, 2), isBlue);

    // This picture lies wholly off the page, so its mask is not used up by any blending. The next
    // shape must still fill all 1600 pixels, which shows that the mask does not wait for it.
    canvas.DrawBitmapWithMask(MakePicture().get(), CRect(100, 100, 120, 120), mask);
    Paint(canvas, everything, red);
    EXPECT_EQ(CountPainted(canvas), 1600);
}

TEST(BitmapRC, AMaskOfAnotherSizeThanThePlacedPictureIsStretchedAndTurnedWithIt) {
    const auto mask = Kernel::MakePtr<CMemoryBitmap>();
    mask->Create(20, 20, 8, Kernel::ColourOrder::Bgr);
    for (int i = 0; i < 100; ++i)
        *mask->GetBits(CPoint(i % 10, i / 10)) = 255; // the left upper quarter

    // A mask that already has the size of the picture on the page is taken in page pixels and not
    // turned: its quarter stays at the upper left, around (2, 2). With another size it is
    // stretched and turned along, so after the quarter turn at double size its 20 by 20 pixels lie
    // at the lower left, around (2, 38).
    const struct {
        const char*  what;
        T2DLtGeneral place;
        CPoint       inside;
        int          painted;
    } cases[] = {
        {"as it is", {}, {2, 2}, 100},
        {"twice as large", T2DLtScale(2), {18, 18}, 400},
        {"half as large", T2DLtScale(0.5), {4, 4}, 25},
        {"a pixel wider", T2DLtScale(1.05, 1), {9, 9}, 100},
        {"turned, but of the page's size", T2DLtRotate(9000) + T2DLtTranslate(0, 20), {2, 2}, 100},
        {"turned and larger", T2DLtRotate(9000) + T2DLtScale(2) + T2DLtTranslate(0, 40), {2, 38}, 400}};
    for (const auto& [what, place, inside, painted] : cases) {
        SCOPED_TRACE(what);
        Canvas canvas;
        canvas.SetViewTransform(place);
        canvas.DrawBitmapWithMask(MakePicture().get(), CRect(0, 0, 20, 20), mask);
        EXPECT_EQ(CountPainted(canvas), painted);
        EXPECT_NE(canvas.At(inside.x, inside.y), white);
    }
}

TEST(BitmapRC, APictureInAPath) {
    Canvas canvas;
    canvas.DrawBitmap(*MakePicture(), CRect(0, 0, 20, 20), T2DArrayPoint(CRect(5, 5, 35, 35), true), nullptr);
    EXPECT_EQ(CountPainted(canvas), 15 * 15);
    EXPECT_EQ(canvas.At(10, 5), isBlue);
    // The path serves as a clip for this picture only, and the page must have its full clip back
    // afterwards.
    EXPECT_EQ(canvas.GetDeviceClipRect(), everything);
}

TEST(BitmapRC, ABrushRecoloursPictures) {
    const auto picture = Kernel::MakePtr<CLtBitmap>(CSize(4, 4), 32);
    picture->Clear(0xFF333333);
    const CRGBColour  light(red);
    const CCMYKColour inks(MakeKymc(50, 200, 10, 40)); // which print as they are
    for (const auto order : {RC_ColourOrder::Bgr, RC_ColourOrder::Cmyk}) {
        CBitmapRC context(order);
        context.Create(CSize(40, 40), CBitmapRC::Depth32);
        context.SetRCFlag(RC_Flags::RecolourBitmaps, true);
        const bool          cmyk = context.IsCMYK();
        const CBrushSession brush(&context, cmyk ? static_cast<const CColour*>(&inks) : &light);
        context.DrawBitmap(picture.get(), CRect(5, 5, 25, 25));
        // The grey 0x33 is one fifth light, so the brush acts with four fifths: inks of 50, 200,
        // 10 and 40 become 40, 160, 8 and 32. On a page of light, red keeps 0xFF while green and
        // blue rise to 0x33.
        EXPECT_EQ(test::PixelAt(*context.GetBitmap(), 10, 10),
                  cmyk ? ReverseInks(MakeKymc(40, 160, 8, 32)) : 0xFFFF3333);
    }
}

TEST(BitmapDevice, PixelsKeepTheirPlaceUnderAClipAndStayTheCallers) {
    Canvas           canvas;
    CDevice&         device = *canvas.GetDevice();
    CMemoryBitmap    covers;
    const CFillSolid ink(black);
    // Two opaque pixels: (12, 7) lands on (7, 2) inside the clip, and (19, 19) on (14, 14) outside
    // it. The second must be left out on the page yet stay in the mask, which belongs to the
    // caller.
    covers.Create(20, 20, 8, Kernel::ColourOrder::Bgr);
    *covers.GetBits(CPoint(12, 7)) = *covers.GetBits(CPoint(19, 19)) = 255;
    PushClipRect(canvas, CRect(0, 0, 10, 10));

    device.SetFill(&ink);
    EXPECT_TRUE(device.BlendBitmapAsPoly(&covers, CRect(-5, -5, 15, 15), Texture::Nearest));
    EXPECT_EQ(canvas.At(7, 2), 0u);
    EXPECT_EQ(CountPainted(canvas), 1);
    EXPECT_EQ(*covers.GetBits(CPoint(19, 19)), 255);

    // Pixels are laid one to one here and not stretched to the rectangle; only its upper left
    // corner counts. Picture column 10 falls on page column 5, and of the 20 rows starting at -15
    // just the first 5 page rows are reached.
    EXPECT_TRUE(device.BlendBitmapAsPoly(MakePicture().get(), CRect(-5, -15, 500, 500), Texture::Nearest));
    EXPECT_EQ(canvas.At(4, 4), isRed);
    EXPECT_EQ(canvas.At(5, 4), isBlue);
    EXPECT_EQ(CountPainted(canvas), 10 * 5);
}

TEST(BitmapRC, PixelsOfALineThatCannotBeBlendedAreAnError) {
    Canvas                    canvas;
    const CLtBitmap           neitherMaskNorColours(CSize(8, 8), 24);
    // The same unusable bitmap is an error only where it meets the page: the outline at 50 is off
    // the 40 pixel canvas and passes silently.
    COutlineGeneratorPressure outside(CRect(50, 50, 58, 58)), inside(CRect(0, 0, 8, 8));
    canvas.DrawBitmap(&neitherMaskNorColours, &outside);
    EXPECT_FALSE(canvas.HadError());
    canvas.DrawBitmap(&neitherMaskNorColours, &inside);
    EXPECT_TRUE(canvas.HadError());
}

// ---- Working maps

CBitmapDevice& DeviceOf(CBitmapRC& context) { return dynamic_cast<CBitmapDevice&>(*context.GetDevice()); }

TEST(WorkingMaps, HoldWhatDrawingLaysOnThePage) {
    const CRect         area(8, 4, 36, 30);
    // Shifts page coordinates so that the corner (8, 4) of the area becomes the origin of the
    // maps.
    const T2DLtGeneral  toMap = T2DLtTranslate(-area.left, -area.top);
    const auto          ramp  = CGDIBrush::CreateLinearFillBrush(everything, red, blue);
    CTransparencyLinear fade;
    fade.SetControls(T2DDblPoint(0, 0), T2DDblPoint(0, 40));

    // Black on white turns into a level by subtraction: a page pixel of 55 means an opacity of
    // 200. An ASSERT in here leaves just the lambda, so the test goes on with the next map.
    const auto expectLevels = [&](const CBitmap* map, const Canvas& blackOnWhite) {
        ASSERT_TRUE(map && map->Size() == area.Size());
        for (int y = 0; y < area.Height(); ++y)
            for (int x = 0; x < area.Width(); ++x)
                ASSERT_NEAR(map->GetView().Row(y)[x],
                            255 - (blackOnWhite.At(area.left + x, area.top + y) & 255), 1);
    };
    Canvas coloured, faded, clipped;
    Paint(coloured, everything, *ramp);
    Paint(faded, everything, CFillSolid::GetStockBlack(), &fade);
    PushClipRect(clipped, CRect(12, 0, 40, 20));
    PushClipRect(clipped, CRect(0, 6, 30, 40), 6);
    Paint(clipped, everything, black);

    CBitmapDevice& device = DeviceOf(clipped);
    // The corners are given the wrong way round on purpose. The maps must still have the size of
    // the area, 28 by 26.
    device.SetBlendingRect(CRect(area.BottomRight(), area.TopLeft()));
    // Maps come from what is set on the device; with neither fill, transparency nor paper there is
    // nothing to build, and both calls say so.
    EXPECT_FALSE(device.CreateBlendingBitmaps(toMap) || device.CreatePaperTextureMap(toMap)) << "no paint";
    device.SetTransparency(&fade);
    device.SetFill(CFillSolid::GetStockBlack());
    EXPECT_TRUE(device.CreateBlendingBitmaps(toMap) && !device.GetFillBitmap())
        << "a plain colour needs none";

    device.SetFill(ramp->GetFill());
    device.SetPaperTexture(&fade, 0);
    ASSERT_TRUE(device.CreateBlendingBitmaps(toMap) && device.CreatePaperTextureMap(toMap) &&
                device.CreateClipBitmap(toMap));
    expectLevels(device.GetTransparencyMap(), faded);
    expectLevels(device.GetPaperTextureMap(), faded);
    expectLevels(device.GetClipBitmap(), clipped);
    for (int x = 0; x < area.Width(); ++x)
        EXPECT_EQ(test::PixelAt(*device.GetFillBitmap(), x, 3) & white, coloured.At(area.left + x, 7));

    // Again with swapped corners: the fill map must carry the ordered rectangle as its clip.
    device.SetClippingRect(CRect(5, 5, 0, 0));
    ASSERT_TRUE(device.CreateFillMap(toMap));
    EXPECT_EQ(device.GetFillBitmap()->GetClipRect(), CRect(0, 0, 5, 5));
}

TEST(WorkingMaps, AFillMapOfTheHostsServesTheNextShapeOnly) {
    const auto grey = CGDIBrush::CreateLinearFillBrush(everything, 0x808080, 0x808080);
    const auto ramp = CGDIBrush::CreateLinearFillBrush(CRect(0, 0, 20, 20), red, blue);
    for (const auto order : {RC_ColourOrder::Bgr, RC_ColourOrder::Cmyk}) {
        CBitmapRC context(order), wanted(order);
        context.Create(CSize(40, 40), CBitmapRC::Depth32);
        wanted.Create(CSize(40, 40), CBitmapRC::Depth32);

        CBitmapDevice&                 device = DeviceOf(context);
        // The map is made on a clone, so the fill and the blending rectangle of the page's own
        // device stay untouched.
        const std::unique_ptr<CDevice> copy   = device.Clone();
        auto&                          maker  = dynamic_cast<CBitmapDevice&>(*copy);
        maker.SetBlendingRect(CRect(0, 0, 20, 20));
        maker.SetFill(ramp->GetFill());
        ASSERT_TRUE(maker.CreateFillMap({}));
        device.SetFillBitmap(maker.GetFillBitmap());
        // Holds for one shape: the first box takes the ramp from the map in place of its grey, and
        // the second is grey again. The first box starts at row -5, so its visible part is 20 by
        // 20, just the size of the map.
        device.SetSkipFillCreate();
        Paint(context, CRect(10, -5, 30, 20), *grey);
        Paint(context, CRect(10, 20, 30, 40), *grey);

        Paint(wanted, CRect(10, 20, 30, 40), *grey);
        // The map starts at the left edge of the shape, column 10, so the expected picture is the
        // ramp moved 10 to the right.
        wanted.PushWorldTransform(T2DLtTranslate(10, 0));
        Paint(wanted, CRect(0, 0, 20, 20), *ramp);
        EXPECT_TRUE(test::SamePixels(*context.GetBitmap(), *wanted.GetBitmap())) << int(order);
    }
}

// ---- Text at the scale of the device

TEST(BitmapRC, TextLooksAlikeStraightAndThroughCovers) {
    Canvas direct(80), covered(80);
    // Covers the whole page and so hides nothing, but it makes the text pass through a cover
    // instead of going straight onto the page.
    PushClipRect(covered, CRect(0, 0, 80, 80));
    for (Canvas* canvas : {&direct, &covered}) {
        const CBrushSession brush(canvas, red);
        const CFontSession  font(canvas, u"DejaVu Sans", -24);
        // Text drawn as outlines would take another way and make the comparison meaningless.
        ASSERT_FALSE(canvas->NeedVectorText(u"Tovix", nullptr));
        canvas->TextOutW(CPoint(5, 40), u"Tovix", TextAlign::Baseline);
    }
    test::ShowOpaque(*covered.GetBitmap(), "device-text");
    // Two empty pages would also be alike, so there must be enough paint first.
    EXPECT_GT(CountPainted(direct), 200);
    for (int i = 0; i < 80 * 80; ++i)
        ASSERT_NEAR(direct.At(i % 80, i / 80) & 255, covered.At(i % 80, i / 80) & 255, 1);
}

TEST(BitmapRC, ATurnedFontIsTurnedAtEveryScale) {
    CGDIFont upwards(u"DejaVu Sans", -16);
    // In tenths of a degree, so the line runs straight up from (20, 70).
    upwards.lfEscapement = 900;
    Canvas              canvas(80);
    const CBrushSession brush(&canvas, black);
    const CFontSession  font(&canvas, upwards);
    canvas.TextOutW(CPoint(20, 70), u"HHHH");
    EXPECT_GT(CountPainted(canvas), 100);
    // White over columns 0 to 20 must remove everything. Text that was not turned would run on to
    // the right of them and leave pixels behind.
    Paint(canvas, CRect(0, 0, 21, 80), COLORREF(white));
    EXPECT_EQ(CountPainted(canvas), 0);
}

TEST(BitmapDevice, TinyTextBecomesABlockForEachWord) {
    Canvas             canvas;
    const CFontSession font(&canvas, u"DejaVu Sans", -3);
    const CFillSolid   ink(black);
    // Five characters with an advance of 4 each, starting at 2: the words cover 2 to 10 and 14 to
    // 22, and the space between them stays white at column 12. The blocks are a quarter black,
    // 0xBF, not solid.
    const CDWordArray  advances(5, 4);
    auto&              device = dynamic_cast<CBitmapDevice&>(*canvas.GetDevice());
    device.SetFill(&ink);
    EXPECT_TRUE(device.ProcessTextOut({2, 8}, u"ab cd", nullptr, &advances, CRect(2, 5, 22, 9), true));
    EXPECT_EQ(canvas.At(5, 6), 0xBFBFBFu);
    EXPECT_EQ(canvas.At(12, 6), white);
    EXPECT_EQ(canvas.At(17, 6), 0xBFBFBFu);
}

// ---- With an alpha plane

int AlphaAt(const CAlphaBitmapRC& context, int x, int y) {
    return context.GetAlphaBitmap()->GetView().Row(y)[x];
}

TEST(AlphaBitmapRC, FlattenedItLooksAsIfDrawnOnWhite) {
    for (const auto order : {RC_ColourOrder::Bgr, RC_ColourOrder::Cmyk}) {
        CAlphaBitmapRC isolated(CSize(40, 40), everything, order);
        CBitmapRC      direct(order);
        direct.Create(CSize(40, 40), CBitmapRC::Depth32);
        for (CBitmapRC* context : {&direct, static_cast<CBitmapRC*>(&isolated)}) {
            const CBrushSession brush(context, RGB(200, 30, 90), BYTE(100));
            context->Ellipse(CRect(2, 2, 30, 38));
            context->DrawBitmap(MakePicture().get(), CRect(15, 5, 39, 25));
            Paint(*context, CRect(0, 20, 40, 30), blue, BYTE(128));
        }
        EXPECT_EQ(AlphaAt(isolated, 39, 39), 0);
        // The opacity must be read before BlendToWhite. At (39, 28) just the last strip was drawn,
        // so its own 128 appears there.
        EXPECT_EQ(AlphaAt(isolated, 39, 28), 128);

        isolated.BlendToWhite();
        const BYTE *flat = isolated.GetBitmap()->GetBits(), *drawn = direct.GetBitmap()->GetBits();
        // The fourth byte counts for inks, where it is one of the colours, and is skipped for
        // light, where the two pages may differ in it.
        for (int i = 0; i < 4 * 1600; ++i)
            ASSERT_LE(direct.IsCMYK() || i % 4 != 3 ? std::abs(flat[i] - drawn[i]) : 0, 5) << i;
    }
}

TEST(AlphaBitmapRC, AGroupIsErasedAndBlendedApartFromItsBackground) {
    const CFillSolid eraser = InMode(black, Fill::Erase), multiply = InMode(0x808080, Fill::Multiply);
    CAlphaBitmapRC   context(CSize(40, 40), everything, RC_ColourOrder::Bgr);
    Paint(context, CRect(20, 20, 40, 40), red);

    // From here the shapes form a group. Multiply over the empty part keeps its own 0x808080, and
    // over the red it gives 0x800000. The eraser takes away the group and not the red below, so
    // (35, 25) is red again and (35, 15) is fully transparent.
    context.PushBlendBackground(CRect(10, 10, 40, 40));
    Paint(context, CRect(10, 10, 40, 30), &multiply, opaque);
    Paint(context, CRect(30, 0, 40, 40), &eraser, opaque);
    context.PopBlendBackground(false);

    EXPECT_EQ(ColourAt(context, 15, 15), 0x808080u) << "over paper";
    EXPECT_EQ(ColourAt(context, 20, 20), 0x800000u) << "over the background";
    EXPECT_EQ(ColourAt(context, 35, 25), isRed);
    EXPECT_EQ(AlphaAt(context, 35, 15), 0);

    ASSERT_TRUE(context.SetBitmapAlpha());
    EXPECT_EQ(test::PixelAt(*context.GetBitmap(), 35, 15) >> 24, 0u);
    EXPECT_EQ(test::PixelAt(*context.GetBitmap(), 35, 25) >> 24, 255u);
}

TEST(AlphaBitmapRC, ABackgroundIsSetTakenAnewAndDropped) {
    Canvas modes;
    modes.SetDrawQuality(TagDrawQuality::Aliased);
    // 36 pixels and a border of 2 on both sides make a plane of 40. The logical rectangle starts
    // at 2 too, so units and pixels coincide in this test. The drawing quality comes from the
    // other context.
    CAlphaBitmapRC context(CSize(36, 36), CRect(2, 2, 38, 38), &modes, 2);
    ASSERT_EQ(context.GetAlphaBitmap()->Size(), CSize(40, 40));
    EXPECT_EQ(context.GetDrawQuality(), TagDrawQuality::Aliased);

    const CRect part(10, 10, 30, 30);
    Paint(context, CRect(0, 0, 15, 40), red);
    // Sets the drawing so far aside within the rectangle: the red at (12, 12) goes while the red
    // outside at (5, 12) stays.
    context.SetBlendBackground(part);
    EXPECT_EQ(std::pair(AlphaAt(context, 5, 12), AlphaAt(context, 12, 12)), std::pair(255, 0));
    Paint(context, CRect(20, 0, 25, 40), blue);
    // The order matters: first the background is joined with what was drawn since, then the result
    // is taken as the new background. That way red and blue are both there after the pop.
    context.BlendBlendBackground();
    context.UpdateBlendBackground(); // both are in it now
    context.PopBlendBackground(true);
    EXPECT_EQ(std::pair(AlphaAt(context, 12, 12), AlphaAt(context, 22, 12)), std::pair(255, 255));
    EXPECT_EQ(AlphaAt(context, 17, 12), 0);

    context.SetBlendBackground(part);
    // Drops the background for good, so the pop that follows has nothing to bring back and the
    // area stays empty.
    context.ResetBlendBackground();
    context.PopBlendBackground(false);
    EXPECT_EQ(AlphaAt(context, 12, 12), 0) << "it does not come back";

    // The picture is 20 by 20, and the plane must follow it: empty at (19, 19), with the opacity
    // of 70 where paint went on.
    context.AttachBitmap(MakePicture().get());
    Paint(context, CRect(0, 0, 5, 5), red, BYTE(70));
    EXPECT_EQ(std::pair(AlphaAt(context, 4, 4), AlphaAt(context, 19, 19)), std::pair(70, 0));
}

TEST(AlphaBitmapRC, MarksTakeTheCurrentPenAndBrushOrTheHostsObjects) {
    CAlphaBitmapRC context(CSize(40, 40), everything, RC_ColourOrder::Bgr);
    context.SetDrawDeviceToAlpha(true);
    const CPenSession   pen(&context, blue, 3.0, BYTE(200));
    const CBrushSession brush(&context, red, BYTE(60));
    // The second round draws over the first. Marks replace the plane and do not add to it, so the
    // inverted values are exactly 255 - 60 = 195 and 255 - 200 = 55.
    for (const bool invert : {false, true}) {
        const CAlphaDeviceSession session(&context, invert);
        context.DeviceRectangle(CRect(5, 5, 20, 20));
        EXPECT_EQ(std::pair(ColourAt(context, 12, 12), ColourAt(context, 6, 12)), std::pair(isRed, isBlue));
        EXPECT_EQ(AlphaAt(context, 12, 12), invert ? 195 : 60);
        EXPECT_EQ(AlphaAt(context, 6, 12), invert ? 55 : 200);
    }
    // The plane has a brush of its own, whose grey level is written as the opacity: 0x21 here.
    CBrush                    colour(blue), level(0x212121);
    const CAlphaDeviceSession session(&context, nullptr, &colour, nullptr, &level);
    context.DevicePatBlt(30, 30, 5, 5, PATCOPY);
    EXPECT_EQ(std::pair(ColourAt(context, 32, 32), AlphaAt(context, 32, 32)), std::pair(isBlue, 0x21));
}

TEST(AlphaBitmapRC, MarksWriteTheirOpacityIntoThePlane) {
    CAlphaBitmapRC context(CSize(40, 40), everything, RC_ColourOrder::Bgr);
    context.SetDrawDeviceToAlpha(true);
    {
        const CAlphaDeviceSession session(&context, PS_SOLID, BS_SOLID, red, 90,
                                          CAlphaDeviceSession::noBackground, 1);
        context.DeviceRectangle(CRect(5, 5, 20, 20));
    }
    // Outside the session a mark is fully opaque, and the background mode that the session changed
    // is back to OPAQUE.
    context.DeviceSetPixel(30, 30, blue);
    EXPECT_EQ(ColourAt(context, 10, 10), isRed);
    EXPECT_EQ(AlphaAt(context, 10, 10), 90);
    EXPECT_EQ(AlphaAt(context, 30, 30), 255);
    EXPECT_EQ(context.GetBitmapDC()->State().backMode, OPAQUE);

    // Colours and plane must move together: the pixel set at column 30 has its opacity at 33 now.
    context.Scroll(3, 0);
    EXPECT_EQ(AlphaAt(context, 33, 30), 255);
    context.Clear();
    EXPECT_EQ(AlphaAt(context, 33, 30), 0);
    EXPECT_EQ(CountPainted(context), 0);
}

// ---- Threads

// Every attribute is gone, and every picture changed, long before the queue is blended.
void DrawWithPassingState(CBitmapRC& context) {
    const CFillSolid eraser  = InMode(black, Fill::Erase);
    const auto       picture = MakePicture();
    for (int i = 0; i < 1500; ++i) {
        const CRect      box(CPoint(i * 37 % 260, i * 53 % 260), CSize(40, 40));
        const CRGBColour recolour(RGB(BYTE(i), 90, 200));
        // Filling, recolouring and box are locals of one round, so a queued shape that kept
        // pointers to them would read dead objects.
        CFillLinear      fill;
        fill.SetDefaultControls(box);
        fill.SetBlendMode(Fill::BlendMode(i % 16));
        context.PushReColour(&recolour);
        if (i % 7 == 0)
            PushClipRect(context, CRect(box.TopLeft(), CSize(25, 60)), i % 3 * 4);
        Paint(context, box, i % 5 ? &fill : static_cast<const CFill*>(&eraser), opaque);
        // Runs in every round though a clip is pushed in every seventh only, so popping must also
        // bear an empty stack.
        context.PopClipArea();
        context.PopReColour();
        // From here on the erasers have a background to reveal; before, they change nothing. It
        // stays pushed to the end.
        if (i == 1100)
            context.PushBlendBackground({});
        // A mark goes onto the bitmap directly, so what was queued before it has to be blended
        // first.
        if (i == 1200)
            context.DeviceLine(0, 0, 300, 300);
        if (i == 1300) {
            context.DrawBitmap(picture.get(), box);
            // Wiped right after the drawing call. A queued blend that still read this picture
            // would draw it empty, and the pages would differ.
            picture->Clear(0);
        }
    }
}

TEST(BitmapRCThreads, QueuedDrawingNeedsNothingOfTheHosts) {
    Canvas one(300), eight(300, 8);
    DrawWithPassingState(one);
    // Still open when the pages are compared, so it is GetBitmap that has to wait for the queue.
    const CBitmapDeviceBlenderThreadSession session(&eight);
    DrawWithPassingState(eight);
    EXPECT_TRUE(test::SamePixels(*one.GetBitmap(), *eight.GetBitmap()));
}

TEST(BitmapRCThreads, NothingIsQueuedWithoutASessionOrWhileSynchronous) {
    Canvas                  canvas(40, 8);
    // Taken once at the start, so that reading pixels does not call the canvas and so finish a
    // queue unnoticed.
    const TovixPixels::View view = *canvas.GetBitmap();
    Paint(canvas, everything, red);
    EXPECT_EQ(test::PixelAt(view, 0, 0) & white, isRed);
    {
        const CBitmapDeviceBlenderThreadSession session(&canvas);
        {
            const CSynchronousRenderSession synchronous(&canvas);
            Paint(canvas, everything, blue);
            EXPECT_EQ(test::PixelAt(view, 0, 0) & white, isBlue);
        }
        // Queued again, as the synchronous session has ended. It is therefore read only after the
        // outer session has closed.
        Paint(canvas, everything, black);
    }
    EXPECT_EQ(test::PixelAt(view, 0, 0) & white, 0u);
    EXPECT_FALSE(Canvas(40, 1).GetDeviceBlenderThread());
}

// Every kind of job, between shapes of the render context's own. Without threads the device is called.
void DrawJobs(CBitmapRC& context) {
    CBitmapDevice&     device  = DeviceOf(context);
    const auto         picture = MakePicture();
    const auto         stroke  = MakeColourStroke(RGB(0, 200, 0));
    const CFontSession font(&context, u"DejaVu Sans", -20);
    for (int i = 0; i < 200; ++i) {
        const CRect               box(CPoint(i * 37 % 70, i * 53 % 70), CSize(30, 30));
        const CFillSolid          ink(RGB(BYTE(i * 40), 90, BYTE(i)));
        const CGDIPen             edge(&ink, stroke.get());
        const T2DPolyPolygon      shape(box);
        COutlineGeneratorPressure outline(box);
        const auto text = Kernel::MakePtr<CBitmapDeviceTextBlendData>(CPoint(box.left, box.bottom), u"Hi",
                                                                      nullptr, nullptr, box, false);
        // The device is set up first, the job takes its state from there, and below both are
        // cleared again right after the start. A job has to hold its own fill and edge by then.
        device.SetFill(&ink);
        device.SetEdge(i % 8 == 0 ? &edge : nullptr);
        CDeviceThread* const thread = context.GetDeviceThread();
        // The arms hand the same shape either to a thread or straight to the device; the casts to
        // void give them one type. The thread takes over the polygon made with new.
        if (i % 4 == 0)
            thread ? thread->SetData(new T2DPolyPolygon(shape))
                   : void(device.PolyPolygon(shape.points, shape.counts));
        else if (i % 4 == 1)
            thread ? thread->SetData(picture, box, Texture::Smooth)
                   : context.ProcessBitmap(picture.get(), box, Texture::Smooth);
        else if (i % 4 == 2)
            thread ? thread->SetData(picture, &outline) : context.ProcessBitmap(picture.get(), &outline);
        else
            thread ? thread->SetData(text)
                   : void(device.ProcessTextOut(text->position, text->text, nullptr, nullptr, box, false));
        if (thread)
            thread->Start();
        device.SetFill(nullptr);
        device.SetEdge(nullptr);
        // Every third round the context draws a translucent shape itself. Translucent paint
        // depends on what lies below, so a job blended out of turn changes the pixels.
        if (i % 3 == 0)
            Paint(context, box, blue, BYTE(60));
    }
}

TEST(DeviceThreads, JobsAreBlendedInTheOrderOfTheCalls) {
    Canvas one(100);
    one.DetachDeviceDC(nullptr); // text on a thread never goes straight onto it
    DrawJobs(one);
    for (const bool inSession : {false, true}) {
        Canvas four(100, 4);
        if (!four.GetDeviceBlenderThread())
            GTEST_SKIP() << "one processor";
        // A null pointer opens no session, so in the first round the jobs must keep their order
        // without one.
        const CBitmapDeviceBlenderThreadSession session(inSession ? &four : nullptr);
        DrawJobs(four);
        EXPECT_TRUE(test::SamePixels(*one.GetBitmap(), *four.GetBitmap())) << inSession;
        EXPECT_FALSE(four.HadError());

        CDeviceThread* const thread = four.GetDeviceThread();
        // Opening a synchronous session has to settle even a job that was never started. Without a
        // fill it cannot be drawn, which becomes an error of the canvas, and inside the session no
        // thread is handed out.
        thread->SetData(new T2DPolyPolygon(everything)); // without a fill, and never started
        const CSynchronousRenderSession synchronous(&four);
        EXPECT_TRUE(four.HadError());
        EXPECT_FALSE(four.GetDeviceThread());
    }
}

TEST(DeviceThreads, AHostsOwnEntityWaitsForItsBlender) {
    Canvas           canvas;
    const CFillSolid ink(red);
    const auto       entity = Kernel::MakePtr<CBitmapDeviceBlendEntity>();
    CDeviceThread    thread;
    thread.SetFromDevice(canvas.GetDevice())->SetFill(&ink);
    // With an entity of the host the thread only prepares the shape and leaves the blending to
    // others: the page is still empty when the thread reports that it is done.
    thread.SetDeviceEntity(entity);
    thread.SetData(new T2DPolyPolygon(CRect(5, 5, 15, 15)));
    EXPECT_FALSE(*thread.GetDoneHandle());
    thread.Start();
    // Blocks until the value is no longer false, so it must come after Start or it would never
    // return.
    thread.GetDoneHandle()->wait(false);
    EXPECT_EQ(CountPainted(canvas), 0);

    // Blends a copy, so that the entity itself is left for the blender thread below.
    CBitmapDeviceBlender().BlendEntity(Kernel::MakePtr<CBitmapDeviceBlendEntity>(*entity));
    EXPECT_EQ(CountPainted(canvas), 100);

    canvas.Clear(white);
    CBitmapDeviceBlenderThread blender(2);
    blender.AddEntity(entity);
    EXPECT_FALSE(blender.IsIdle());
    EXPECT_TRUE(blender.WaitUntilFinished() && thread.Finish());
    EXPECT_EQ(CountPainted(canvas), 100);
}

// ---- Bad input

TEST(BitmapRCHostile, WithoutABitmapNothingHappens) {
    CAlphaBitmapRC context;
    EXPECT_FALSE(context.Create(CSize(INT32_MAX, INT32_MAX), CBitmapRC::Depth32));
    EXPECT_EQ(context.GetError(), RcError::NoBitmap);
    // Clears the error, so that the calls below really try to draw and are not turned away because
    // of it. None of them may touch the missing bitmap or plane.
    context.Reset();
    Paint(context, everything, red);
    PushClipRect(context, everything);
    context.PopClipArea();
    context.PushBlendBackground(everything);
    context.PopBlendBackground(true);
    context.BlendToWhite();
    context.Clear();
    context.DrawBitmap(MakePicture().get(), everything);
    EXPECT_FALSE(context.SetBitmapAlpha());
}

TEST(BitmapRCHostile, AfterWildObjectsTheNextOneIsRight) {
    // The width of the first is 2^32 - 1, too much for an int, and the second lies at the far end
    // of the range. Scales of 0 and NaN have no inverse, so converting back to logical units gives
    // nothing usable either.
    const CRect huge(INT32_MIN, INT32_MIN, INT32_MAX, INT32_MAX), far(INT32_MAX - 9, 0, INT32_MAX, 9);
    for (const double scale : {1., 1e-30, 1e30, 0., double(NAN)})
        for (const bool fast : {false, true}) {
            Canvas canvas;
            canvas.SetAllowFastBitmapBlend(fast);
            canvas.PushWorldTransform(T2DLtScale(scale));
            for (const CRect& rect : {huge, far, CRect()}) {
                const CFillLinear gradient;
                const CPenSession pen(&canvas, red, 3.0);
                Paint(canvas, rect, &gradient, &gradient);
                canvas.Ellipse(rect);
                canvas.DrawBitmap(MakePicture().get(), rect);
                canvas.PushBlendBackground(rect);
                for (const int feather : {0, 5, INT32_MAX}) {
                    PushClipRect(canvas, rect, feather);
                    Paint(canvas, everything, red);
                    canvas.PopClipArea();
                    canvas.Reset();
                }
            }
            // These run after Reset and may find nothing left to pop, which must do no harm.
            // Afterwards a box of 2 by 2 has to come out with exactly 4 pixels.
            canvas.PopWorldTransform();
            canvas.PopClipArea();
            canvas.PopBlendBackground(true);
            canvas.ReleaseSynchronousRender();

            canvas.Clear(white);
            Paint(canvas, CRect(1, 1, 3, 3), blue);
            EXPECT_EQ(CountPainted(canvas), 4) << scale;
        }
}

TEST(BitmapRCHostile, ADepthWithoutThoseColoursIsRefused) {
    CBitmapRC inks(RC_ColourOrder::Cmyk), light;
    EXPECT_FALSE(inks.Create(CSize(4, 4), CBitmapRC::Depth24));
    EXPECT_FALSE(light.Create(CSize(4, 4), CBitmapRC::Depth40));
}

TEST(BitmapRCHostile, UnfinishedPaintDrawsNothingAndThePageGoesOn) {
    const CFillTween          noEnds;
    const CFillBitmap         noPicture;
    const CTransparencyBitmap noLevels;
    Canvas                    canvas;
    Paint(canvas, everything, &noEnds, opaque);
    Paint(canvas, everything, &noPicture, opaque);
    Paint(canvas, everything, CFillSolid::GetStockBlack(), &noLevels);
    // A paper without levels holds back even a plain red. After it is popped, the 4 blue pixels
    // are the only ones on the page.
    canvas.PushPaperTexture(&noLevels, 0);
    Paint(canvas, everything, red);
    canvas.PopPaperTexture();

    Paint(canvas, CRect(1, 1, 3, 3), blue);
    EXPECT_EQ(CountPainted(canvas), 4);
}

TEST(BitmapRC, AMarkedPixelShowsWithoutADeviceContextToo) {
    const T2DLtGeneral views[] = {{},
                                  T2DLtScale(0.5),
                                  T2DLtScale(0.001),
                                  T2DLtScale(2),
                                  T2DLtScale(5),
                                  {0, -0.001, 20, 0.001, 0, 0}, // a quarter turn
                                  {0.001, 0, 0, 0, -0.001, 20}, // mirrored
                                  T2DLtScale(0.001) + T2DLtRotate(TCAngle(3000)) + T2DLtTranslate(6, 0)};
    for (const T2DLtGeneral& view : views)
        for (CPoint pixel : {CPoint(10, 10), CPoint(15, 5)}) {
            Canvas canvas;
            canvas.SetNeedsDevice(false);
            canvas.Create(everything.Size(), CBitmapRC::Depth32);
            canvas.Clear(white);
            canvas.SetViewTransform(view);
            // The pixel goes to logical units and back, and the rounded result is the one to
            // check. At scale 5, 15 becomes 3 and returns as 15; at scale 2, 15 has no whole unit
            // and ends on a neighbouring pixel.
            CPoint at = pixel;
            canvas.DPtoLP(at);
            canvas.LPtoDP(pixel = at); // where units are coarser, not every one has a place
            canvas.SurfaceSetPixel(at.x, at.y, black);
            EXPECT_EQ(canvas.At(pixel.x, pixel.y) & 255, 0u) << view.m11 << ' ' << view.m12;
            EXPECT_EQ(CountPainted(canvas), 1) << view.m11 << ' ' << view.m12;
            canvas.SurfaceLine(at.x, at.y, at.x + 5, at.y);
            // Five units make at least 5 pixels from scale 1 up. In smaller views the line may
            // shrink into a single pixel, so nothing is asked there.
            EXPECT_TRUE(view.m11 < 1 || CountPainted(canvas) > 4) << view.m11;
        }
}

TEST(BitmapRCHostile, ClipAreasThatAreNeverPoppedDoNotExhaustTheStack) {
    Canvas canvas;
    canvas.SetNeedsDevice(false);
    // A hundred thousand equal areas, none of them popped. Combining or releasing them with one
    // nested call for each could use up the stack, and the canvas also has to let go of them at
    // its end.
    for (int i = 0; i < 100'000; ++i)
        PushClipRect(canvas, CRect(1, 1, 3, 3));
    Paint(canvas, everything, blue);
    EXPECT_EQ(CountPainted(canvas), 4);
}

TEST(BitmapRCHostile, AClipThatFadesOverAMillionPixelsNeedsNoMoreMemoryThanOthers) {
    Canvas canvas;
    // Even the middle of the page is just 20 pixels from the outline, 20 / 1000000 of the way to
    // opaque, which rounds to 0. An empty page without an error is thus the right result.
    PushClipRect(canvas, everything, 1'000'000);
    Paint(canvas, everything, red);
    EXPECT_EQ(canvas.GetError(), RcError::None);
    EXPECT_EQ(CountPainted(canvas), 0);
}

} // namespace
