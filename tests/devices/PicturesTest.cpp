// Frames, adjusted and managed colours, metafiles and warps on the bitmap render context

#include "platform/gdi/DeviceContext.h"
#include "platform/gdi/Metafile.h"
#include "platform/pixels/PixelServices.h"
#include "src/bitmaps/CMYKBitmap.h"
#include "src/bitmaps/DibSection.h"
#include "src/bitmaps/LtBitmap.h"
#include "src/fills/FillSolid.h"
#include "src/fills/gradients/FillLinear.h"
#include "src/fills/meshes/WarpMesh.h"
#include "src/fills/pictures/FillBitmap.h"
#include "src/fills/pictures/FilterParams.h"
#include "src/fills/pictures/FrameParams.h"
#include "tests/colour/Samples.h"
#include "tests/devices/Canvas.h"
#include "tests/support/Pixels.h"

#include <gtest/gtest.h>

#include <functional>

using namespace TovixGDI;
using test::Canvas;
using test::Paint;

namespace {

constexpr DWORD white = 0xFFFFFF;
const CRect     everything(0, 0, 40, 40);

// At 24 bits the picture has no alpha of its own, so a test that draws it sees only what the
// context does to its colours.
Kernel::CPtr<CLtBitmap> MakePlain(COLORREF colour) {
    const auto picture = Kernel::MakePtr<CLtBitmap>(CSize(8, 8), 24);
    picture->Clear(colour);
    return picture;
}

// The greatest difference in any one of the four bytes, so that alpha or the fourth ink counts as
// much as a colour: 0xFF404040 and 0x00404040 are 255 apart.
int Farthest(DWORD a, DWORD b) {
    int most = 0;
    for (const int shift : {0, 8, 16, 24})
        most = std::max(most, std::abs(BYTE(a >> shift) - BYTE(b >> shift)));
    return most;
}

// ---- Frames

// Nine greys in reading order, the corners 2 by 2 and the centre 6 by 6; a dark pixel marks each top piece.
constexpr DWORD Piece(int index) { return (40 + 20 * index) * 0x010101; }

// Column i % 3 and row i / 3 choose the cuts on either side of a piece, so piece 4 is the centre
// from 2 to 8, with level 40 + 20 * 4 = 120. Piece 8 has 200, so no level overflows its byte and
// none is white like the page.
Kernel::CPtr<CLtBitmap> MakeFramePicture() {
    const auto    picture = Kernel::MakePtr<CLtBitmap>(CSize(10, 10), 24);
    constexpr int cuts[]  = {0, 2, 8, 10};
    for (int i = 0; i < 9; ++i) {
        const CRect piece(cuts[i % 3], cuts[i / 3], cuts[i % 3 + 1], cuts[i / 3 + 1]);
        picture->Clear(Piece(i), &piece);
    }
    // This is the third pixel of the top piece, which begins at column 2, and in the lower of its
    // two rows. Tests that sample row 0 therefore never meet it.
    const CRect mark(4, 1, 5, 2);
    picture->Clear(0, &mark);
    return picture;
}

// The portal is the 6 by 6 centre of MakeFramePicture. One pixel of the picture is as wide as
// unitsPerPixel logical units, so 100 of them under a view of 0.01 give one pixel on the page.
CFrameParams MakeFrame(double unitsPerPixel) {
    CFrameParams frame;
    frame.portal       = CRect(2, 2, 8, 8);
    frame.logicalUnits = T2DLtScale(unitsPerPixel);
    return frame;
}

// The frame covers 3 to 37 by 5 to 30 on the page. With corners of 2 pixels, the top edge runs
// from 5 to 35, which is exactly five tiles of 6.
TEST(TiledFrame, CornersKeepTheirSizeAndEdgesRepeat) {
    Canvas canvas;
    canvas.SetViewTransform(T2DLtScale(0.01));
    canvas.DrawTiledFrame(MakeFramePicture().get(), CRect(300, 500, 3700, 3000), {}, MakeFrame(100));
    test::ShowOpaque(*canvas.GetBitmap(), "tiled-frame");

    // One place in each column and row of pieces. Column 6 is the second of its tile, beside the
    // mark in the third, which would otherwise be taken for a wrong grey.
    constexpr int xs[] = {4, 6, 35}, ys[] = {6, 7, 28};
    for (int i = 0; i < 9; ++i)
        EXPECT_EQ(canvas.At(xs[i % 3], ys[i / 3]), Piece(i)) << i;
    EXPECT_EQ(canvas.At(2, 5), white);
    // Row 6 shows row 1 of the picture, where the mark is, so it must come back at 7, 13, 19, 25
    // and 31 with plain grey between.
    for (int x = 5; x < 35; ++x)
        EXPECT_EQ(canvas.At(x, 6), (x - 5) % 6 == 2 ? 0 : Piece(1)) << x;
}

// Five times here, though the pieces end between pixels
TEST(TiledFrame, EdgesRepeatAsOftenOnCoarseDevices) {
    // Between grey corners of one pixel, each tile is three dark columns and then three light
    // ones. The frame is 32 picture pixels wide, so 30 remain for tiles of 6, and each of the five
    // goes from dark to light once.
    const auto  picture = MakePlain(RGB(128, 128, 128));
    const CRect dark(1, 0, 4, 8), light(4, 0, 7, 8);
    picture->Clear(0, &dark);
    picture->Clear(white, &light);
    CFrameParams frame = MakeFrame(100);
    frame.portal       = CRect(1, 1, 7, 7);
    // A tile of 600 units is 6 pixels wide at the first scale, but 4.98, 4.5 and 3.6 at the
    // others. Rounding each tile by itself would change how many fit.
    for (const double scale : {0.01, 0.0083, 0.0075, 0.006}) {
        Canvas canvas;
        canvas.SetViewTransform(T2DLtScale(scale));
        canvas.DrawTiledFrame(picture.get(), CRect(0, 0, 3200, 3200), {}, frame);
        // Beginning at 255 keeps the grey left corner from counting as a rise. The right corner
        // follows light columns and adds none either.
        int rises = 0, last = 255;
        // Rounding down leaves out a last pixel that the frame covers only in part, such as the
        // one at 26 when the width is 26.56.
        for (int x = 0; x < int(3200 * scale); ++x) {
            const int level = BYTE(canvas.At(x, 10));
            rises += last < 128 && level >= 128;
            last = level;
        }
        EXPECT_EQ(rises, 5) << scale;
    }
}

// Without its left side, the top edge begins at the very corner, so Piece(1) is where Piece(0)
// would be. The right side keeps its two pixels, 38 and 39, and the page shows through the centre
// up to 37.
TEST(TiledFrame, SidesAndCentreCanBeLeftOut) {
    CFrameParams frame = MakeFrame(1);
    frame.sides[0]     = 0;
    frame.cutoutCentre = true;
    Canvas canvas;
    canvas.DrawTiledFrame(MakeFramePicture().get(), everything, {}, frame);
    EXPECT_EQ(canvas.At(0, 0), Piece(1));
    EXPECT_EQ(canvas.At(39, 0), Piece(2));
    EXPECT_EQ(canvas.At(0, 20), white);
    EXPECT_EQ(canvas.At(38, 20), Piece(5));
    EXPECT_EQ(canvas.At(37, 20), white);
}

// The four bytes must arrive as they were, since a way through red, green and blue would not bring
// back the same split between black and the other inks.
TEST(TiledFrame, InksStayInks) {
    CCMYKBitmap picture(10, 10, 32);
    picture.Clear(0x40302010);
    CBitmapRC context(RC_ColourOrder::Cmyk);
    context.Create(CSize(40, 40), CBitmapRC::Depth32);
    context.DrawTiledFrame(&picture, everything, {}, MakeFrame(1));
    EXPECT_EQ(test::PixelAt(*context.GetBitmap(), 1, 20), 0x40302010u);
}

// Portals that are empty, huge, at the last pixel or reversed meet scales that are zero, negative,
// enormous or not a number. None of these may raise an error.
TEST(TiledFrameHostile, AnyParametersGiveAPictureOrNothing) {
    const CRect huge(INT32_MIN, INT32_MIN, INT32_MAX, INT32_MAX);
    for (const CRect& portal : {CRect(), huge, CRect(9, 9, 10, 10), CRect(8, 8, 2, 2)})
        for (const double units : {0., -3., 1e300, double(NAN)})
            for (const CRect& rect : {CRect(), CRect(30, 30, 10, 10), CRect(INT32_MIN, 0, INT32_MAX, 1)}) {
                CFrameParams frame = MakeFrame(units);
                frame.portal       = portal;
                Canvas canvas;
                canvas.DrawTiledFrame(MakeFramePicture().get(), rect, {}, frame);
                EXPECT_FALSE(canvas.HadError());
                // Only the reversed rectangle, from 30 back to 10, covers this pixel, and it is
                // drawn as if its sides were in order. The empty one covers nothing, and the
                // widest one has only row 0.
                EXPECT_EQ(canvas.At(20, 20) != white, rect.left == 30);
            }
}

// ---- Colours

TEST(BitmapRC, ShapesGradientsAndPicturesGoThroughTheSameColourTransform) {
    constexpr COLORREF orange = RGB(230, 120, 30);
    for (const bool inks : {false, true}) {
        const CGDIColourTransform transform = inks ? test::ToPress() : test::ToWideScreen();
        CBitmapRC                 context(inks ? RC_ColourOrder::Cmyk : RC_ColourOrder::Bgr);
        context.Create(CSize(40, 40), CBitmapRC::Depth32);
        context.SetColourTransform(&transform);

        Paint(context, CRect(0, 0, 10, 40), orange);
        Paint(context, CRect(10, 0, 20, 40), *CGDIBrush::CreateLinearFillBrush(everything, orange, orange));
        context.DrawBitmap(MakePlain(orange).get(), CRect(20, 0, 30, 40));

        const CRGBColour colour(orange);
        // The colour is put into the byte order of the bitmap, with full alpha in the case of
        // light, so that it can be compared with a pixel as it is stored.
        const DWORD      wanted = inks ? ReverseInks(colour.GetKYMC(&transform))
                                       : SwapRedAndBlue(colour.GetRGB(&transform)) | 0xFF000000;
        // Unless the transform moves the colour visibly, the checks below would also pass for a
        // context that ignored it.
        ASSERT_GT(
            Farthest(wanted, inks ? ReverseInks(colour.GetKYMC()) : SwapRedAndBlue(orange) | 0xFF000000), 5);
        for (const int x : {5, 15, 25})
            EXPECT_LE(Farthest(test::PixelAt(*context.GetBitmap(), x, 20), wanted), 1) << inks << " at " << x;
    }
}

// A filter with a result that is easy to foretell: each colour byte v becomes 255 - v. It works on
// the bitmap that it is given and ignores the clip, so the caller must hand it pixels that may be
// overwritten.
struct Inverter : CFilterParams {
    struct Filter : CImageFilter {
        bool CanRunInBands() const override { return false; }
        void SetClipRect(const CRect&) override {}
        void Apply(CBitmap* bitmap) override { Kernel::InvertPixels(*bitmap); }
    };
    std::unique_ptr<CImageFilter> CreateFilter() const override { return std::make_unique<Filter>(); }
};

// Each change is pushed onto a fresh canvas and tried on both roads. From 0x40, the filter gives
// 0xFF - 0x40 = 0xBF and the shade of -50 gives half, 0x20.
TEST(BitmapRC, WhatChangesAPicturesColoursHoldsOnTheFastRoadToo) {
    const Inverter          inverter;
    const CColourAttributes brighter(30, 0);
    const auto              picture = MakePlain(0x404040);

    const std::pair<std::function<void(Canvas&)>, DWORD> cases[] = {
        {[&](Canvas& canvas) { canvas.PushImageAdjustments(&inverter); }, 0xBFBFBF},
        {[&](Canvas& canvas) { canvas.PushColourAttributes(&brighter); }, 0x5E5E5E},
        {[&](Canvas& canvas) { canvas.PushShade(-50); }, 0x202020}};
    for (const auto& [push, wanted] : cases)
        for (const bool fast : {false, true}) {
            Canvas canvas;
            canvas.SetAllowFastBitmapBlend(fast);
            push(canvas);
            canvas.DrawBitmap(picture.get(), everything);
            EXPECT_LE(Farthest(canvas.At(20, 20), wanted), 1) << std::hex << canvas.At(20, 20);
        }
    // The inverter writes in place, so this fails if any of the six drawings let a change reach
    // the source. The mask drops the top byte, which is no colour here.
    EXPECT_EQ(picture->GetColAtPixel(0, 0) & white, 0x404040u);
}

// The slow road is checked first against the picture's own grey. Without that, two roads that both
// ignored the brush would agree and pass.
TEST(BitmapRC, ABrushRecoloursAPictureOnTheFastRoadToo) {
    const auto picture = MakePlain(0x404040);
    const auto draw    = [&](bool fast) {
        Canvas              canvas;
        const CBrushSession red(&canvas, RGB(255, 0, 0));
        canvas.SetRCFlag(RC_Flags::RecolourBitmaps, true);
        canvas.SetAllowFastBitmapBlend(fast);
        canvas.DrawBitmap(picture.get(), everything);
        return canvas.At(20, 20);
    };
    EXPECT_NE(draw(false), 0x404040u);
    EXPECT_EQ(draw(true), draw(false));
}

// The pen of 4 lies half outside the outline, so on the left it covers about 12 to 16. Pixel 13 is
// outside the stem and can only be blue, while 21 is in the middle, out of the pen's reach.
TEST(BitmapRC, TextWithAPenHasItsOutline) {
    Canvas              canvas;
    const CGDIFont      font(u"Liberation Sans", -150);
    const CFontSession  lettering(&canvas, font);
    const CBrushSession red(&canvas, RGB(255, 0, 0));
    const CPenSession   blue(&canvas, RGB(0, 0, 255), 4);
    canvas.TextOutW(CPoint(0, 60), u"I"); // its stem runs from 14 to 28
    EXPECT_EQ(canvas.At(13, 20), 0x0000FFu);
    EXPECT_EQ(canvas.At(21, 20), 0xFF0000u);
}

// The picture lives on the stack with no CPtr to it, so drawing must neither keep nor free it.
// With alpha 0 throughout, it must leave the page as it was cleared.
TEST(BitmapRC, APictureThatNobodyCountsKeepsItsAlpha) {
    CAlphaDibSection picture;
    picture.Create(8, 8, 32, Kernel::ColourOrder::Bgr, Kernel::BitmapOrigin::Top);
    picture.SetAlphaToValue(0);
    picture.SetTransparent(true);
    Canvas canvas;
    canvas.Clear(0);
    canvas.DrawBitmap(&picture, everything);
    EXPECT_EQ(canvas.At(20, 20), 0u);
}

// ---- Metafiles

// Red as drawing calls, black straight onto a device context, and both beyond the picture's rectangle
bool PlayEverywhere(CRenderContext& context, const MetafileHandle&, const CRect&, int, CDC* direct) {
    // With a device context at hand the player goes round the render context altogether, so
    // clipping has to hold there too. DSTINVERT turns the white page black, which tells this way
    // from the red one.
    if (direct)
        direct->PatBlt(0, 0, 40, 40, DSTINVERT);
    else
        Paint(context, everything, RGB(255, 0, 0));
    return true;
}

// The player paints all 40 by 40 pixels whatever rectangle it is given, so the white at row 8 is
// the work of the context's clipping to 10 to 30. Box mode leaves even the inside white, yet
// counts as one object like the others.
TEST(BitmapRC, AMetafileIsPlayedAsThePictureModeSaysAndStaysInItsRectangle) {
    // The player is shared by the whole process and must be put back at the end. The checks up to
    // there are EXPECT, because a failing ASSERT would return early and leave this player to later
    // tests.
    const MetafilePlayer previous = SetMetafilePlayer(PlayEverywhere);

    const std::pair<RC_PicMode, DWORD> cases[] = {
        {RC_PicMode::Records, 0xFF0000}, {RC_PicMode::Whole, 0}, {RC_PicMode::Box, white}};
    for (const auto& [mode, wanted] : cases) {
        Canvas canvas;
        canvas.SetPicMode(mode);
        canvas.PlayMetaFile(std::make_shared<const TovixDC::Emf>(), CRect(10, 10, 30, 30));
        EXPECT_EQ(canvas.At(20, 12), wanted);
        EXPECT_EQ(canvas.At(20, 8), white);
        EXPECT_EQ(canvas.GetObjectCount(), 1u);
    }
    // No Create comes before this, so there is no bitmap to play onto. Getting through the call is
    // the whole test.
    CBitmapRC withoutPage;
    withoutPage.SetPicMode(RC_PicMode::Whole);
    withoutPage.PlayMetaFile(std::make_shared<const TovixDC::Emf>(), CRect(10, 10, 30, 30));
    SetMetafilePlayer(previous);
}

// Reducing 10 pixels to 7 makes the choice of filter visible. Under a mirrored view both choices
// must give the same pixels, which shows that Lanczos3 is not used there.
TEST(BitmapRC, TheWidestFilterIsForPicturesThatAreMerelyScaled) {
    const auto draw = [](FilterType filter, const T2DLtGeneral& view) {
        Canvas canvas;
        canvas.SetResampleFilter(filter);
        canvas.SetBitmapSmoothing(RC_BitmapSmoothing::Smooth);
        canvas.SetViewTransform(view);
        canvas.DrawBitmap(MakeFramePicture().get(), CRect(0, 0, 7, 7));
        return canvas.DetachBitmap();
    };
    // x goes to 40 - x, which puts the picture at 33 to 40, still on the page.
    const T2DLtGeneral mirror = T2DLtScale(-1, 1) + T2DLtTranslate(40, 0);
    EXPECT_FALSE(test::SamePixels(*draw(FilterType::Lanczos3, {}), *draw(FilterType::Box, {})));
    EXPECT_TRUE(test::SamePixels(*draw(FilterType::Lanczos3, mirror), *draw(FilterType::Box, mirror)));
}

// One setting is for what is reduced, and the other for what is enlarged.
TEST(BitmapRC, PicturesAreSmoothWhenEnlargedWhateverReducesThem) {
    // Angles are in hundredths of a degree, so this is upright and turned by 20 degrees. Ten
    // pixels become 39 in both cases, an enlargement, where the resample filter should have no
    // say.
    for (const int turn : {0, 2000}) {
        const auto draw = [&](FilterType filter, RC_BitmapSmoothing smoothing) {
            Canvas canvas;
            canvas.SetResampleFilter(filter);
            canvas.SetBitmapSmoothing(smoothing);
            canvas.SetViewTransform(T2DLtRotate(turn));
            canvas.DrawBitmap(MakeFramePicture().get(), CRect(0, 0, 39, 39));
            return canvas.DetachBitmap();
        };
        // Nearest is the filter least likely to smooth by itself, so any smoothness here comes
        // from the other setting. The two checks then change one setting at a time.
        const auto smooth = draw(FilterType::Nearest, RC_BitmapSmoothing::Smooth);
        EXPECT_FALSE(test::SamePixels(*draw(FilterType::Nearest, RC_BitmapSmoothing::None), *smooth));
        EXPECT_TRUE(test::SamePixels(*draw(FilterType::Box, RC_BitmapSmoothing::Smooth), *smooth));
    }
}

// A picture as large as the page, turned by quarters, has one source pixel for each pixel of the
// page. Smoothing must then change nothing, at any depth and with either filter.
TEST(BitmapRC, PicturesAreNotSmoothedPixelForPixel) {
    for (const int depth : {24, 32, 40})
        for (const FilterType filter : {FilterType::Nearest, FilterType::Lanczos3})
            for (int quarters = 0; quarters < 4; ++quarters) {
                SCOPED_TRACE(FormatA("%d bits, filter %d, %d quarters", depth, int(filter), quarters));
                Kernel::CPtr<CBitmap> picture;
                if (depth == 40)
                    picture = Kernel::MakePtr<CCMYKBitmap>(40, 40, depth);
                else
                    picture = Kernel::MakePtr<CLtBitmap>(CSize(40, 40), depth);
                picture->Clear(depth == 40 ? 0 : 0xFFFFFFFF);
                const TovixPixels::View view = picture->GetView();
                // The steps are 1 and 2 in turn, giving 0, 1, 3, 4, 6, 7 and so on. As 40 is no
                // multiple of 3, the pattern shifts from row to row, and a slip of one pixel
                // either way would show. Only the first three bytes of a pixel are written; at 40
                // bits pixel 3 begins at byte 15.
                for (int i = 0; i < 1600; i += 1 + i % 3)
                    std::fill_n(view.Row(i / 40) + i % 40 * depth / 8, 3, 90);

                const auto draw = [&](bool smooth) {
                    CBitmapRC canvas(depth == 40 ? RC_ColourOrder::Cmyk : RC_ColourOrder::Bgr);
                    canvas.Create(CSize(40, 40), CBitmapRC::Depth32);
                    canvas.SetResampleFilter(smooth ? filter : FilterType::Nearest);
                    canvas.SetBitmapSmoothing(smooth ? RC_BitmapSmoothing::Smooth : RC_BitmapSmoothing::None);
                    // Turning about the middle, 20 and 20, brings the square back onto the page
                    // exactly, so no quarter moves it off or between pixels.
                    canvas.SetViewTransform(T2DLtTranslate(-20, -20) + T2DLtRotate(9000 * quarters) +
                                            T2DLtTranslate(20, 20));
                    canvas.DrawBitmap(picture.get(), everything);
                    return canvas.GetBitmap();
                };
                EXPECT_TRUE(test::SamePixels(*draw(true), *draw(false)));
            }
}

// Between pixels it would have a pale rim.
TEST(BitmapRC, APictureHasItsEdgesOnWholePixelsMirroredAndTurnedToo) {
    // Three quarters get 0x60, 0x80 and 0xA0 and the last keeps 0x40. The picture is thus
    // different under each turn and mirroring, and no part of it is lighter than 0xA0.
    const auto picture = MakePlain(0x404040);
    for (int i = 0; i < 3; ++i) {
        const CRect quarter(CPoint(4 * (i & 1), 4 * (i >> 1)), CSize(4, 4));
        picture->Clear(0x606060 + 0x202020 * i, &quarter);
    }
    // The second box is the first with left and right exchanged, which mirrors the picture once
    // more. Unturned, the first one lands on 10.6 to 30.1 by 10.8 to 30.3, so all its edges lie
    // between pixels.
    for (const CRect& box : {CRect(1030, 1060, 2980, 3010), CRect(2980, 1060, 1030, 3010)})
        for (int turn = 0; turn < 8; ++turn) {
            const auto draw = [&](Canvas& canvas, bool fast) {
                canvas.SetViewTransform(T2DLtTranslate(-2000, -2000) +
                                        T2DLtScale(turn < 4 ? 0.01 : -0.01, 0.01) +
                                        T2DLtRotate(9000 * (turn % 4)) + T2DLtTranslate(20.3, 20.2));
                canvas.SetAllowFastBitmapBlend(fast);
                canvas.DrawBitmap(picture.get(), box);
            };
            Canvas canvas, other;
            draw(canvas, false);
            draw(other, true);
            // One place well inside each quarter, to see that both roads agree on which way round
            // the picture is.
            for (const CPoint place : {CPoint(14, 14), CPoint(25, 14), CPoint(14, 25), CPoint(25, 25)})
                EXPECT_EQ(canvas.At(place.x, place.y), other.At(place.x, place.y)) << turn;
            // A pixel is either untouched page or a colour of the picture. Anything lighter than
            // 0xA0 but not white would be an edge mixed with the page.
            for (int i = 0; i < 1600; ++i) {
                const DWORD grey = canvas.At(i % 40, i / 40);
                ASSERT_TRUE(grey == white || grey <= 0xA0A0A0) << turn << ": " << i % 40 << ", " << i / 40;
            }
        }
}

// Wherever its edges lie between pixels
TEST(BitmapRC, APictureFillsAShapeWithThePixelsThatItIsDrawnWith) {
    for (const int size : {36, 12}) { // as it is, and three times as large
        const auto picture = Kernel::MakePtr<CLtBitmap>(CSize(size, size), 24);
        Kernel::CopyPixels(*picture, test::Photograph(size, size));
        // In pixels these are 1, 1.1, 1.46, 1.54 and 1.9, so the edge is tried on a pixel, near
        // one, and just before and after the half where rounding changes direction.
        for (const int offset : {100, 110, 146, 154, 190})
            for (const bool mirrored : {false, true}) {
                const CRect rect(offset, offset, offset + 3600, offset + 3600);
                CFillBitmap fill;
                fill.SetBitmapForFill(picture);
                fill.SetControlsForNonTiling(rect);
                Canvas drawn, filled;
                for (Canvas* canvas : {&drawn, &filled})
                    canvas->SetViewTransform(mirrored ? T2DLtScale(-0.01, 0.01) + T2DLtTranslate(40, 0)
                                                      : T2DLtScale(0.01));
                drawn.DrawBitmap(picture.get(), rect);
                Paint(filled, rect, &fill, nullptr);
                // These pixels are inside the picture in every case: the latest start is 3,
                // mirrored from offset 100, and the earliest end is 37. How the outermost edges
                // are covered is not compared.
                for (int y = 3; y < 36; ++y)
                    for (int x = 3; x < 36; ++x)
                        ASSERT_EQ(filled.At(x, y) & white, drawn.At(x, y) & white)
                            << size << " from " << offset << ": " << x << ", " << y;
            }
    }
}

// ---- Warps

TEST(BitmapRC, AWarpTakesFillsAndLineWidthsAlongIfItIsToldTo) {
    // The mesh doubles all x, so the shape reaches from 0 to 40. Pixel 10, with its middle at
    // 10.5, is then about a quarter along a ramp that is stretched too, 10.5 / 40 * 255 = 67, but
    // half along one that stays, 10.5 / 20 * 255 = 134.
    for (const bool along : {false, true}) {
        CWarpMesh mesh;
        mesh.Create(1, 1, everything, true);
        mesh.TransformNodes(T2DMatrix3x3(T2DLtScale(2, 1)));
        mesh.SetWarpFill(along);
        mesh.SetWarpLine(along);
        Canvas             canvas;
        const CMeshSession warped(&canvas, &mesh);

        CFillLinear ramp; // black to white
        ramp.SetControls(T2DDblPoint(0, 0), T2DDblPoint(20, 0));
        Paint(canvas, CRect(0, 0, 20, 10), &ramp, nullptr);
        EXPECT_NEAR(canvas.At(10, 5) & 255, along ? 67 : 134, 8);

        const CPenSession pen(&canvas, RGB(0, 0, 0), 4.0);
        // The line moves from x = 10 to 20 either way. Its width of 4 stays at 18 to 22 or is
        // stretched to 16 to 24, so 21 is black in both cases and 23 only when widths go along.
        canvas.LineTo(10, 20, 10, 40);
        EXPECT_EQ(canvas.At(21, 30), 0u);
        EXPECT_EQ(canvas.At(23, 30), along ? 0 : white);
        EXPECT_FALSE(canvas.HadError());
    }
}

// Of stripes that are finer than the page, a single pixel is black or white.
TEST(BitmapRC, AWarpedPictureIsAveragedWhereItIsReduced) {
    // Every second pixel is white, and as a row has an even number of them, the white ones stand
    // in columns one pixel wide.
    const auto stripes = Kernel::MakePtr<CLtBitmap>(CSize(400, 400), 24);
    for (int i = 0; i < 400 * 400; i += 2)
        std::fill_n(stripes->GetView().Row(i / 400) + i % 400 * 3, 3, 255);
    CWarpMesh mesh; // which leaves all in its place
    mesh.Create(1, 1, everything, true);
    mesh.SetWarpFill(true);

    CFillBitmap         fill;
    CTransparencyBitmap transparency;
    const CFillSolid    black(RGB(0, 0, 0));
    // The same stripes serve as a fill and as a transparency over black. Either way half of the
    // light remains, so the average is near 127. The cast gives both entries the one type that the
    // list needs.
    for (CFillBitmap* const picture : {&fill, static_cast<CFillBitmap*>(&transparency)})
        for (const bool tiled : {false, true}) {
            picture->SetBitmapForFill(stripes);
            // A tile 20 pixels wide takes twenty stripes into each pixel, and the picture spread
            // over the page takes ten.
            if (tiled)
                picture->SetDefaultControls(CRect(0, 0, 20, 20));
            else
                picture->SetControlsForNonTiling(everything);
            Canvas canvas;
            canvas.SetResampleFilter(FilterType::Triangle);
            const CMeshSession warped(&canvas, &mesh);
            picture == &fill ? Paint(canvas, everything, &fill, nullptr)
                             : Paint(canvas, everything, &black, &transparency);
            EXPECT_NEAR(canvas.At(20, 20) & 255, 127, 10) << (picture == &fill) << tiled;
        }
}

// The mesh moves nothing, so each colour must match that of the same fill without a mesh. The ramp
// has a recolouring of its own, which has to combine with the context's in the same way on both
// roads.
TEST(BitmapRC, AWarpedFillIsRecolouredAndBrightenedAsAnyOther) {
    const CRGBColour        sepia(RGB(130, 60, 0)), blue(RGB(20, 60, 200));
    const CColourAttributes bright(40, 0);
    CFillLinear             ramp;
    ramp.Clear();
    ramp.Add(CRGBColour(RGB(20, 40, 60)), 0);
    ramp.Add(CRGBColour(RGB(180, 160, 120)), GradientEnd);
    ramp.SetControls(T2DDblPoint(0, 0), T2DDblPoint(40, 0));
    ramp.SetReColour(&blue);
    CWarpMesh mesh; // which leaves all in its place
    mesh.Create(1, 1, everything, true);
    mesh.SetWarpFill(true);

    // Recolouring and brightness are tried alone, together and not at all. A null stands for no
    // change and is pushed like the rest.
    const std::pair<const CColour*, const CColourAttributes*> changes[] = {
        {nullptr, nullptr}, {&sepia, nullptr}, {nullptr, &bright}, {&sepia, &bright}};
    for (const auto& [recolour, brightness] : changes) {
        const auto draw = [&](const T2DMesh_Net* warp) {
            Canvas canvas;
            canvas.PushReColour(recolour);
            canvas.PushColourAttributes(brightness);
            canvas.PushMesh(warp);
            Paint(canvas, everything, &ramp, nullptr);
            return canvas.At(12, 20);
        };
        // The message shows which of the two changes were in force, as two digits.
        EXPECT_LE(Farthest(draw(&mesh), draw(nullptr)), 4) << !!recolour << !!brightness;
    }
}

} // namespace
