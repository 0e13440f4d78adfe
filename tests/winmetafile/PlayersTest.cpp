/*
 * Plays old-style and enhanced metafiles onto bitmaps and checks the pixels, the order of drawing
 * calls and the state that remains afterwards. Most tests record a picture in memory, or put one
 * together from raw records, then play it into a Page and compare. The comparison is with known
 * colours, with the same file played in another RC_PicMode, or with the output of other tools.
 * Tests that care about calls instead of pixels play into a Recorder, which lists what it was
 * asked to draw. The later tests leave the bitmaps: they walk a file for its colours and fonts,
 * load a line end from a resource, replay archived objects and feed in damaged files.
 */
#include "TovixGDI/Bitmaps.h"
#include "TovixGDI/Colours.h"
#include "TovixGDI/Devices.h"
#include "TovixGDI/Fills.h"
#include "TovixGDI/LineStyles.h"
#include "TovixGDI/WinMetafiles.h"
#include "platform/base/ByteWriter.h"
#include "platform/gdi/Records.h"
#include "platform/gdi/Shapes.h"
#include "platform/pixels/PixelServices.h"
#include "src/colour/GDIArchive.h"
#include "src/lines/LineEndFactory.h"
#include "src/render/BorrowingSessions.h"
#include "tests/support/Damage.h"
#include "tests/support/Metafiles.h"
#include "tests/support/PageMeasure.h"
#include "tests/support/Pictures.h"
#include "tests/support/Pixels.h"
#include "tests/support/Recorder.h"

using namespace TovixGDI;
using namespace TovixDC::wmf;
using test::Assemble, test::GetColour, test::GetStrayInk;

namespace {

// A COLORREF keeps red in its lowest byte, green in the next and blue in the third. So the tests
// read red with "& 255", green with ">> 8 & 255" and blue with ">> 16".
constexpr COLORREF red = RGB(255, 0, 0), green = RGB(0, 255, 0), blue = RGB(0, 0, 255),
                   white = RGB(255, 255, 255);

// A bitmap to play into, white and opaque at the start so that untouched pixels compare equal to
// white. The mode decides how a metafile is drawn. Tests make two pages that differ in nothing
// else and expect the same picture from both.
struct Page : CBitmapRC {
    explicit Page(CSize size, RC_PicMode mode = RC_PicMode::Records) {
        Create(size, Depth32);
        Clear(0xFFFFFFFF);
        SetPicMode(mode);
    }
    HBITMAP  Pixels() const { return GetBitmap()->GetHBITMAP(); }
    COLORREF At(int x, int y) const { return GetColour(*GetBitmap(), x, y); }
};

// A red square on the left, a green one on the right
HMETAFILE TwoSquares() {
    // The older records list their values backwards: the window is height 10, then width 20, and
    // the rectangle is bottom 10, right 20, top 0, left 10. Polygon alone gives its points as x, y
    // after their count. Objects take the lowest free slot, so the pen is 0, the red brush 1 and
    // the green one 2. The red square has to stay a Polygon and the green one a Rectangle, since
    // the test of CMetaFilePlayerDC tells them apart.
    return Assemble({{SetWindowExt, 10, 20},
                     {CreatePen, PS_NULL, 0, 0, 0, 0},
                     {SelectObject, 0},
                     {CreateBrush, BS_SOLID, 0x00FF, 0, 0},
                     {SelectObject, 1},
                     {Polygon, 4, 0, 0, 10, 0, 10, 10, 0, 10},
                     {CreateBrush, BS_SOLID, 0xFF00, 0, 0},
                     {SelectObject, 2},
                     {Rectangle, 10, 20, 0, 10}});
}

// Text, a clip, and a picture of four colours of which the upper two are drawn
HENHMETAFILE MixedEmf() {
    const auto     dc = TovixDC::RecordEmf({0, 0, 5292, 2646}); // 200 x 100 pixels
    const LOGFONTW face{.lfHeight = -30, .lfFaceName = u"Liberation Sans"};
    CFont          font;
    font.CreateFontIndirectW(&face);
    dc->SelectObject(&font);
    dc->SetBkMode(TRANSPARENT);
    dc->SetTextColor(blue);
    // The two spaces at the end are there on purpose: TextStaysTextAndGoesThroughTheFontMap
    // expects the text to arrive as "Hi", without them.
    dc->ExtTextOut(5, 5, 0, nullptr, u"Hi  ");

    // Pixels are three bytes in the order blue, green, red. Byte 2 is therefore the red of the
    // first pixel, and byte 4 the green of the second.
    const HBITMAP picture = TovixPixels::PixelStore::Make(2, 2, TovixPixels::Layout::Bgr24);
    picture->bits[2] = picture->bits[4] = 255;
    // The picture is stretched to 100 x 100 but the clip ends at y = 50. On a page of 200 x 100,
    // (110, 25) is red, (190, 25) is green and (110, 75) stays white; other tests rely on these
    // three.
    dc->IntersectClipRect({100, 0, 200, 50});
    dc->Stretch({100, 0, 200, 100}, picture, {0, 0, 2, 1});
    return TovixDC::FinishEmf(*dc);
}

} // namespace

TEST(Players, FilesOfOtherProgramsAgreeWithAnotherRenderer) {
    for (const int which : {0, 1}) {
        const test::TempFolder folder;
        const HENHMETAFILE     file = TovixDC::OpenEmf(test::MakeStrangersEmf(folder, which));
        ASSERT_TRUE(file);

        // The other renderer shows the bounds, where we are given the frame.
        const CSize      size(640, MulDiv(640, file->bounds.Height(), file->bounds.Width()));
        // Pixels for each hundredth of a millimetre, the unit of the frame. This brings the frame
        // into the device pixels in which the bounds are given.
        const T2DLtScale toPixels(0.01 * file->device.cx / file->millimetres.cx,
                                  0.01 * file->device.cy / file->millimetres.cy);
        // A place far from the origin, which the view transform below takes back to (0, 0). A
        // player that mixed up page units and pixels would draw outside the bitmap.
        const CRect      place(CPoint(5000, -3000), size);
        Page             page(size);
        page.SetViewTransform(T2DLtTranslate(-place.left, -place.top));
        // The frame goes to device pixels first and then through the mapping that lays the bounds
        // on the place. The bounds thus fill the page exactly, as they do in the other renderer,
        // while the player still gets the frame it expects.
        page.PlayMetaFile(file, (toPixels + T2DLtGeneral(place, file->bounds)).ApplyTo(file->frame, false),
                          {}, 1);

        test::Show(*page.Pixels(), "metafile-records-" + std::to_string(which));
        const HBITMAP theirs = test::ReadWithOtherTools(
            folder, "emf2svg-conv -i in.emf -o out.svg && rsvg-convert -w 1280 out.svg -o out.png", size);
        EXPECT_LT(GetStrayInk(page.Pixels(), theirs), 0.05) << which;
    }
}

TEST(Players, RecordsAndDirectPlayingAgreeTurnedMirroredAndClipped) {
    // The mirrored rectangle has its left edge, 680, to the right of its right edge, 120. It must
    // reach the player as it is, because normalising it would lose the reflection.
    const CRect        upright(120, 180, 680, 600), mirrored(680, 180, 120, 600), visible(0, 0, 500, 800);
    // Angles are in hundredths of a degree, so this turns by 30 degrees. The two shifts make (400,
    // 400), the middle of the page, the fixed point.
    const T2DLtGeneral turned = T2DLtTranslate(-400, -400) + T2DLtRotate(3000) + T2DLtTranslate(400, 400);
    for (const int which : {0, 1}) {
        const test::TempFolder folder;
        const HENHMETAFILE     enhanced = TovixDC::OpenEmf(test::MakeStrangersEmf(folder, which));
        // Each picture is played as it was read and again after conversion to the older kind, so
        // both players are put to the same test. The index of the handle, 0 or 1, tells them apart
        // in names and messages.
        for (const MetafileHandle& file :
             {MetafileHandle(enhanced), MetafileHandle(TovixDC::ToWmf(enhanced))})
            for (int i = 0; const auto& [rect, transform] :
                            {std::pair(upright, T2DLtGeneral()), {upright, turned}, {mirrored, {}}}) {
                Page records({800, 800}), direct({800, 800}, RC_PicMode::Whole);
                for (Page* page : {&records, &direct}) {
                    // The clip is set before the transform, and stays upright while the picture
                    // turns. That is why the loop below can expect white in the columns right of
                    // 500 for all three placings.
                    const ClipAreaSession   clip(*page, T2DArrayPoint(visible, true));
                    const CTransformSession placed(page, transform);
                    page->PlayMetaFile(file, rect, {}, 1);
                    // Looks at every row but only each third column, starting one beyond the edge
                    // at 501.
                    for (int y = 0; y < 800; ++y)
                        for (int x = visible.right + 1; x < 800; x += 3)
                            ASSERT_EQ(page->At(x, y), white);
                }
                // The counter moves on here, once for each placing, so the pictures of one file
                // are numbered 0 to 2.
                const std::string name = FormatA("metafile-%d-%d-%d", which, file.index(), i++);
                test::Show(*records.Pixels(), name);
                test::Show(*direct.Pixels(), name + "-direct");
                EXPECT_LT(GetStrayInk(records.Pixels(), direct.Pixels()), 0.05) << name;
            }
    }
}

// Fifteen units make a pixel here, so a pen of width 1 would be a fifteenth of a pixel wide if it
// were scaled. Both it and the pen of width 0 must come out one pixel wide in both modes.
TEST(Players, ThinPensAreAPixelWideOnBitmaps) {
    for (const int width : {0, 1}) {
        const auto dc = TovixDC::RecordEmf({0, 0, 2540, 2540});
        dc->SetMapMode(MM_ANISOTROPIC);
        dc->SetWindowExt({1440, 1440});
        dc->SetViewportExt({96, 96});
        CPen pen(PS_SOLID, width, COLORREF(0));
        dc->SelectObject(&pen);
        dc->MoveTo({720, 144});
        dc->LineTo({720, 1296});
        const HENHMETAFILE file = TovixDC::FinishEmf(*dc);
        for (const RC_PicMode mode : {RC_PicMode::Records, RC_PicMode::Whole}) {
            Page page({100, 100}, mode);
            page.PlayMetaFile(file, {0, 0, 100, 100});
            // The line is at 720 / 15 = 48 of 96 pixels, which is x = 50 on the page, the border
            // between two columns. Its ink may be split between them, so the darkness of the whole
            // row is added up: one black pixel or two half grey ones both give 255.
            int ink = 0;
            for (int x = 0; x < 100; ++x)
                ink += 255 - (page.At(x, 50) & 255);
            EXPECT_NEAR(ink, 255, 3) << width << " " << int(mode);
        }
    }
}

// Its unit is ten pixels wide.
TEST(Players, HairlinesOfACoarseFileLookAsInTheWholePicture) {
    // The pen styles run from 0 to 4 and the pens are created in that order, so a style is also
    // the slot of its pen. The lines lie at y = 4, 12, 20, 28 and 36 in a window of 40.
    std::vector<std::vector<int>> records = {{SetWindowExt, 40, 40}};
    for (const int style : {PS_SOLID, PS_DASH, PS_DOT, PS_DASHDOT, PS_DASHDOTDOT}) {
        const int y = 4 + 8 * style;
        records.insert(records.end(), {{CreatePen, style, 0, 0, 0, 0}, {SelectObject, style}});
        records.push_back({Polyline, 2, 2, y, 38, y});
    }
    CMetafile file;
    file.FromHandle(Assemble(records));
    Page plain({400, 400}), whole({400, 400}, RC_PicMode::Whole);
    for (Page* const page : {&plain, &whole})
        page->PlayMetaFile(&file, {0, 0, 400, 400});
    test::Show(*plain.Pixels(), "metafile-hairlines");
    EXPECT_LT(test::WrongPixels(*plain.Pixels(), *whole.Pixels(), 160), 0.1);
}

TEST(Players, SinglePixelsOfTheOlderKindAreOnesOfThePage) {
    // SetPixel gives its colour in two words, then y, then x. The point (300, 500) of a window of
    // 1000 falls on (30, 50) of the page. Scaled, it would cover a tenth of a pixel each way; it
    // has to fill one page pixel and leave its neighbours white.
    const HMETAFILE file = Assemble({{SetWindowExt, 1000, 1000}, {SetPixel, 0, 0, 500, 300}});
    Page            page({100, 100});
    page.PlayMetaFile(file, {0, 0, 100, 100});
    EXPECT_EQ(page.At(30, 50), 0u);
    EXPECT_EQ(page.At(29, 50), white);
    EXPECT_EQ(page.At(31, 50), white);
}

// A unit is half a page pixel: 1000 units on 500 pixels. The plain pens, 6 units wide, come out 3
// pixels wide and the geometric ones, 20 units wide, 10 pixels. Twelve lines with 80 units between
// them end at y = 900, still inside the window.
TEST(Players, DashesLookAsInTheWholePicture) {
    const auto dc = TovixDC::RecordEmf({0, 0, 5000, 5000});
    dc->SetMapMode(MM_ANISOTROPIC);
    dc->SetWindowExt({1000, 1000});
    dc->SetViewportExt({189, 189});
    int y = 20;
    for (const int kind : {0, int(PS_GEOMETRIC | PS_ENDCAP_FLAT), int(PS_GEOMETRIC | PS_ENDCAP_ROUND)})
        for (const int dashes : {PS_DASH, PS_DOT, PS_DASHDOT, PS_DASHDOTDOT}) {
            CPen pen(kind | dashes, kind ? 20 : 6, COLORREF(0));
            dc->SelectObject(&pen);
            dc->MoveTo({20, y});
            dc->LineTo({980, y});
            y += 80;
        }
    const HENHMETAFILE file = TovixDC::FinishEmf(*dc);
    Page               records({500, 500}), whole({500, 500}, RC_PicMode::Whole);
    for (Page* const page : {&records, &whole})
        page->PlayMetaFile(file, {0, 0, 500, 500});
    test::Show(*records.Pixels(), "metafile-dashes");
    EXPECT_LT(test::WrongPixels(*records.Pixels(), *whole.Pixels(), 160), 4);
}

// Dots too: lines that end where they begin
TEST(Players, PensKeepTheirEndsAndJoinsInEveryKindAndMode) {
    constexpr int plain = PS_SOLID, flat = PS_ENDCAP_FLAT | PS_JOIN_MITER, dashed = PS_DASH | PS_ENDCAP_FLAT;
    for (const bool older : {false, true}) {
        // An enhanced file takes its frame in hundredths of a millimetre, the older kind its box
        // in pixels. Both describe a square of 200 pixels, so the same drawing calls serve for
        // either.
        const CRect frame(0, 0, 5292, 5292); // 200 pixels
        const auto  dc = older ? TovixDC::RecordWmf({0, 0, 200, 200}) : TovixDC::RecordEmf(frame);
        for (int x = 30; const int style : {plain, flat, dashed, PS_GEOMETRIC | PS_JOIN_BEVEL}) {
            CPen pen(style, 20, COLORREF(0));
            dc->SelectObject(&pen);
            // Each pen draws a sharp corner, which shows its join and ends, and a polyline of two
            // equal points. The MoveTo and LineTo further down make the same kind of dot by the
            // other way of drawing a line.
            const CPoint corner[] = {{x - 15, 80}, {x, 30}, {x + 15, 80}}, dot[] = {{x, 130}, {x, 130}};
            dc->Polyline(corner, 3);
            dc->Polyline(dot, 2);
            dc->MoveTo({x, 170});
            dc->LineTo({x, 170});
            x += 45;
        }
        const MetafileHandle file =
            older ? MetafileHandle(TovixDC::FinishWmf(*dc)) : MetafileHandle(TovixDC::FinishEmf(*dc));
        Page records({200, 200}), whole({200, 200}, RC_PicMode::Whole);
        for (Page* const page : {&records, &whole})
            page->PlayMetaFile(file, {0, 0, 200, 200});
        test::Show(*records.Pixels(), FormatA("metafile-pens-%d", older));
        EXPECT_LT(test::WrongPixels(*records.Pixels(), *whole.Pixels(), 160), 0.1) << older;
        // The first pen is PS_SOLID without further flags, which means round ends. A line without
        // length then still leaves a disc 20 wide, and its middle must be black for the polyline
        // as well as for the single line.
        EXPECT_EQ(records.At(30, 130), 0u) << older;
        EXPECT_EQ(records.At(30, 170), 0u) << older;
    }
}

// In Records mode an enhanced picture is normally turned into the older kind before it is played.
// That kind has neither opacity for single pixels nor free dash lengths, so this picture must be
// played from the enhanced file. Playing it by its handle gives the result to compare with.
TEST(Players, WhatTheOlderKindCannotHoldIsPlayedFromTheNewerOne) {
    const auto    dc     = TovixDC::RecordEmf({0, 0, 5292, 2646}); // 200 x 100 pixels
    const HBITMAP fading = TovixPixels::PixelStore::Make(16, 1, TovixPixels::Layout::Bgr32);
    // The picture is black and its opacity climbs from 0 to 17 * 15 = 255. Near the middle, x =
    // 100, the opacity is 119 or 136, which over white leaves a grey close to 127; hence the wide
    // tolerance of 20.
    for (int x = 0; x < 16; ++x)
        fading->bits[4 * x + 3] = BYTE(17 * x);
    fading->alphaCounts = true;
    dc->Sink()->Picture(dc->State(), {fading, {0, 0, 16, 1}, {0, 0, 200, 40}, SRCCOPY, true});
    // Dashes of 30 with gaps of 10. Starting at x = 0 the first gap runs from 30 to 40, so the
    // page must be white at 35.
    const DWORD    lengths[] = {30, 10};
    const LOGBRUSH ink{BS_SOLID, blue};
    CPen           pen(PS_GEOMETRIC | PS_USERSTYLE | PS_ENDCAP_FLAT, 10, &ink, 2, lengths);
    dc->SelectObject(&pen);
    dc->MoveTo({0, 70});
    dc->LineTo({200, 70});

    CEnhMetafile picture;
    ASSERT_TRUE(picture.FromHEnhMetafile(TovixDC::FinishEmf(*dc)));
    Page page({200, 100}), byHandle({200, 100});
    page.PlayMetaFile(&picture, {0, 0, 200, 100});
    byHandle.PlayMetaFile(picture.GetHandle(), {0, 0, 200, 100});
    EXPECT_EQ(test::WrongPixels(*page.Pixels(), *byHandle.Pixels()), 0);
    EXPECT_NEAR(page.At(100, 20) & 255, 127, 20);
    EXPECT_EQ(page.At(35, 70), white);
}

TEST(Players, LinesFadeWithTheRestOfThePicture) {
    const auto dc = TovixDC::RecordEmf({0, 0, 2646, 2646});
    CPen       pen(PS_SOLID, 20, COLORREF(0));
    dc->SelectObject(&pen);
    dc->MoveTo({10, 50});
    dc->LineTo({90, 50});
    Page                page({100, 100});
    // Only the opacity of this brush may reach the picture, not its colour. A black line at half
    // strength over white gives 127, whereas a line in the white of the brush would not show.
    const CBrushSession half(&page, white, BYTE(128));
    page.PlayMetaFile(TovixDC::FinishEmf(*dc), {0, 0, 100, 100});
    EXPECT_NEAR(page.At(50, 50) & 255, 127, 1);
}

// As office programs write them: strips that touch, drawn twice by exclusive or, with a black shape in
// between
// The fourth byte of such a picture counts for nothing, and is mostly 0.
TEST(Players, AnOpaquePictureFadesAsAWhole) {
    const auto    dc  = TovixDC::RecordEmf({0, 0, 2646, 2646}); // 100 pixels
    // Within this test the name means a picture of one red pixel, and hides the colour constant.
    const HBITMAP red = TovixPixels::PixelStore::Make(1, 1, TovixPixels::Layout::Bgr24);
    red->bits[2]      = 255;
    // The opacity of 254 is there to get an AlphaBlend record, which the loop below looks for and
    // changes.
    dc->Stretch({0, 0, 100, 100}, red, {0, 0, 1, 1}, SRCCOPY, false, 254);
    std::vector<BYTE> bytes = TovixDC::Bits(TovixDC::FinishEmf(*dc));
    for (const auto& record : TovixDC::OpenEmf(bytes)->records)
        if (record.type == TovixDC::emf::AlphaBlend) {
            // The four bytes at 40 hold the blend function: the operation, flags, the opacity of
            // the whole and whether the pixels have their own. The code sets half opacity, turns
            // the last one off and zeroes the fourth byte of the pixel. A player that still used
            // that byte would draw nothing at all.
            constexpr size_t operation = 40, opacity = operation + 2, usesAlpha = operation + 3;
            bytes[record.offset + opacity]         = 128;
            bytes[record.offset + usesAlpha]       = 0;
            bytes[record.offset + record.size - 1] = 0;
        }
    Page page({100, 100});
    page.PlayMetaFile(TovixDC::OpenEmf(bytes), {0, 0, 100, 100});
    // Half of a red picture over white keeps red at 255 and lowers green to 255 - 128 = 127.
    EXPECT_NEAR(page.At(50, 50) >> 8 & 255, 127, 1);
    EXPECT_GE(page.At(50, 50) & 255, 254u);
}

// Over black and over white
TEST(Players, ShapesCombineWithWhatLiesBeneathAsInTheWholePicture) {
    for (int code = R2_BLACK; code <= R2_WHITE; ++code) {
        const auto dc = TovixDC::RecordEmf({0, 0, 2646, 2646});
        CBrush     black(COLORREF(0)), orange(RGB(255, 160, 0));
        dc->SelectObject(&black);
        dc->Draw(TovixDC::MakeBox(CRect(0, 0, 50, 100)), true, false);
        dc->SetROP2(code);
        dc->SelectObject(&orange);
        dc->Draw(TovixDC::MakeBox(CRect(20, 20, 80, 80)), true, false);
        const HENHMETAFILE file = TovixDC::FinishEmf(*dc);
        Page               records({100, 100}), whole({100, 100}, RC_PicMode::Whole);
        for (Page* const page : {&records, &whole})
            page->PlayMetaFile(file, {0, 0, 100, 100});
        // For these four codes the result over black is not compared. R2_MASKPENNOT, for one,
        // takes the pen and the inverse of the ground: orange over black, but black over white.
        // Over white every code has to agree.
        const bool turnsGround = code == R2_NOTMERGEPEN || code == R2_MASKPENNOT || code == R2_NOTMASKPEN ||
                                 code == R2_MERGEPENNOT;
        EXPECT_EQ(records.At(65, 50), whole.At(65, 50)) << code;
        if (!turnsGround) {
            EXPECT_EQ(records.At(35, 50), whole.At(35, 50)) << code;
        }
    }
}

// A page in inks has no red, green and blue to combine bit by bit, so the result on white paper
// has to be worked out beforehand. RGB(0, 160, 230) by exclusive or with white is RGB(255, 95,
// 25). R2_NOTXORPEN gives the colour itself there, and R2_NOT gives black.
TEST(Players, ExclusiveOrLeavesItsColoursOnPaperInInksToo) {
    constexpr COLORREF colour = RGB(0, 160, 230);
    for (const auto& [code, onPaper] :
         {std::pair(R2_XORPEN, colour ^ white), {R2_NOTXORPEN, colour}, {R2_NOT, COLORREF(0)}}) {
        const auto dc = TovixDC::RecordEmf({0, 0, 2646, 2646});
        // The left half is painted with the operation under test, the right half simply with the
        // colour that should result. Equal inks in both halves mean that the operation was
        // translated properly.
        for (int x = 0; const auto& [paint, operation] : {std::pair(colour, code), {onPaper, R2_COPYPEN}}) {
            dc->Paint(TovixDC::MakeBox(CRect(x, 0, x + 50, 100)),
                      std::make_shared<TovixDC::Brush>(TovixDC::Brush{.colour = paint}), operation);
            x += 50;
        }
        CBitmapRC page(RC_ColourOrder::Cmyk);
        page.Create(CSize(100, 100), CBitmapRC::Depth32);
        // In inks, zero in all channels is bare paper, so this is the white ground.
        page.Clear(0);
        page.PlayMetaFile(TovixDC::FinishEmf(*dc), {0, 0, 100, 100});
        for (int ink = 0; ink < 4; ++ink)
            EXPECT_NEAR(page.GetBitmap()->GetBits({25, 50})[ink], page.GetBitmap()->GetBits({75, 50})[ink], 1)
                << code << " " << ink;
    }
}

// The file shows a gradient within an ellipse by drawing strips twice with exclusive or and a
// black shape in between. A strip is 2 units high, only 0.12 pixels on the smallest page. Strips
// blended one by one would let the ground through at their edges, so they have to act as one
// gradient.
TEST(Players, AGradientInStripsFillsItsShapeAsOne) {
    const auto dc = TovixDC::RecordEmf({0, 0, 2540, 2540});
    dc->SetMapMode(MM_ANISOTROPIC);
    dc->SetWindowExt({1000, 1000});
    dc->SetViewportExt({96, 96});
    const auto drawStrips = [&](int axis) { // from red at the top to blue, and back again beyond the axis
        CPen none(PS_NULL, 0, COLORREF(0));
        dc->SelectObject(&none);
        for (int i = 0; i < 250; ++i)
            for (const bool mirrored : {false, true}) {
                CBrush     brush(RGB(250 - i, 0, i));
                // The plain strips run down from 0 to 500. The mirrored ones run up from twice the
                // axis, so with an axis of 500 they go from 1000 to 500 and meet the others in
                // blue.
                const int  top = mirrored ? 2 * axis - 2 * i : 2 * i, next = mirrored ? top - 2 : top + 2;
                const auto from = dc->SelectObject(&brush);
                // With an axis of 1000 the mirrored strips would begin at 2000, far below the
                // window, so only the upper half is drawn.
                if (!mirrored || axis < 1000)
                    dc->Polygon(
                        std::array<CPoint, 4>{{{1001, top}, {-1, top}, {-1, next}, {1001, next}}}.data(), 4);
                // The old brush goes back before the loop ends, since the new one is destroyed
                // there and must not still be selected.
                dc->SelectObject(from);
            }
    };
    // The order of these steps makes the picture. The plain gradient fills the upper half; the
    // first exclusive or turns it black and mixes the lower half with white. The circle then
    // becomes black, and the second exclusive or puts the colours there, since black combined with
    // a colour gives the colour. Outside the circle, the upper half gets its gradient back and the
    // lower half returns to white.
    drawStrips(1000);
    dc->SetROP2(R2_XORPEN);
    drawStrips(500);
    dc->SetROP2(R2_COPYPEN);
    dc->SelectStockObject(BLACK_BRUSH);
    std::vector<CPoint> circle;
    for (int angle = 0; angle < 360; angle += 5)
        circle.push_back(T2DLtRotate(100 * angle).ApplyTo(T2DDblPoint(500, 0)).Round() + CSize(500, 500));
    dc->Polygon(circle.data(), int(circle.size()));
    dc->SetROP2(R2_XORPEN);
    drawStrips(500);
    const HENHMETAFILE file = TovixDC::FinishEmf(*dc);
    for (const int size : {60, 100, 700}) {
        Page page({size, size});
        page.PlayMetaFile(file, {0, 0, size, size});
        const auto at = [&](int x, int y) { return page.At(x * size / 100, y * size / 100); };
        for (const int y : {10, 30, 49, 70, 90}) {
            // Strip i lies at y = 2 * i of 1000, so at a height given in hundredths the blue is 5
            // * y, mirrored below the middle. At y = 30 it is 150, and red is 250 - 150 = 100.
            const int blueness = 5 * std::min(y, 100 - y);
            EXPECT_NEAR(at(50, y) & 255, 250 - blueness, 10) << size << " " << y;
            EXPECT_NEAR(at(50, y) >> 16, blueness, 10) << size << " " << y;
        }
        EXPECT_NEAR(at(2, 40) >> 16, 200, 10) << size; // the plain one shows beside the ellipse
        EXPECT_EQ(at(2, 90), white);
    }
}

// As the library cuts a line with a notch for a printer: each block laps over the next, and their places are
// rounded to units that are coarser than those of the page.
TEST(Players, NoGroundShowsBetweenTheBlocksOfALineThatIsMadeSmaller) {
    const auto dc = TovixDC::RecordEmf({0, 0, 12000, 8000});
    dc->SetMapMode(MM_ANISOTROPIC);
    dc->SetWindowExt({30720, 15360});
    dc->SetViewportExt({1920, 960});
    // Sends a block as a black picture with one pixel for each of its units. The destination is
    // 2.5604 times as large, in a window where 16 units make a pixel, so the edges are rounded and
    // seldom fall on page pixels.
    const auto send = [&](const CRect& block) {
        dc->Stretch(T2DLtScale(2.5604).ApplyTo(block, false),
                    TovixPixels::PixelStore::Make(block.Width(), block.Height(), TovixPixels::Layout::Bgr24),
                    CRect(CPoint(), block.Size()));
    };
    constexpr int width = 1464, whole = 128, side = 8, bottom = 400;
    send({0, 0, width, whole + 1});
    // Each step is 8 high and one more to lap over the next. The notch widens by 8 to either side,
    // up to 272 at the last step, so the left part still reaches 732 - 272 = 460 and the right
    // part starts at 1004. The columns checked below, 100 and 1364, are thus black all the way
    // down.
    for (int y = whole; y < bottom; y += side) {
        const int notch = y - whole + side;
        send({0, y, width / 2 - notch, y + side + 1});
        send({width / 2 + notch, y, width, y + side + 1});
    }
    CEnhMetafile picture;
    ASSERT_TRUE(picture.FromHEnhMetafile(TovixDC::FinishEmf(*dc)));

    // Page units are thousandths of a point, as the scale dpi / 72000 shows. These numbers are the
    // 120 x 80 millimetres of the frame.
    constexpr CRect paper(0, 0, 340'200, 226'800);
    for (const int dpi : {72, 96, 120}) {
        const T2DLtScale toPixels(dpi / 72000.);
        Page             page(toPixels.ApplyTo(paper, false).Size());
        page.SetViewTransform(toPixels);
        page.PlayMetaFile(&picture, paper);
        // Page pixels for each unit of a block: at 96 dpi 2.56 / 16 = 0.16, so a step of 8 is 1.28
        // pixels high. At 72 dpi it is 0.96, less than a pixel. The first and last rows are left
        // out because the edge of the line may cover them partly.
        const double scale = 2.56 / 16 * dpi / 96;
        for (int y = 1; y < int(scale * bottom) - 1; ++y)
            for (const int x : {100, width - 100})
                EXPECT_EQ(page.At(int(scale * x), y), 0u) << dpi << " " << x << " " << y;
    }
}

// Nested square rings, 2 units wide, each with a little more green than the one outside it. On the
// page of 73 pixels a ring is about 0.15 pixels wide, so many rings share each pixel and the white
// ground must not show through their seams.
TEST(Players, RingsNarrowerThanAPixelLetNothingThrough) {
    const auto dc = TovixDC::RecordEmf({0, 0, 2540, 2540});
    dc->SetMapMode(MM_ANISOTROPIC);
    dc->SetWindowExt({1000, 1000});
    dc->SetViewportExt({96, 96});
    CPen none(PS_NULL, 0, COLORREF(0));
    dc->SelectObject(&none);
    for (int i = 0; i < 250; ++i) {
        CBrush     brush(RGB(255, i, 0));
        const auto before = dc->SelectObject(&brush);
        CPoint     points[8];
        for (int corner = 0; corner < 8; ++corner) {
            // The first four corners make the outer square and the last four the inner one, which
            // lies 2 units further in. As the fill mode is the default, alternate one, the inner
            // square is a hole.
            const int near = 2 * i + corner / 4 * 2, far = 1000 - near;
            points[corner] = {corner % 4 == 1 || corner % 4 == 2 ? far : near, corner % 4 < 2 ? near : far};
        }
        const int counts[] = {4, 4};
        // The innermost ring spans 498 to 502 and its hole would have no size, so it is drawn as a
        // plain square.
        i < 249 ? dc->PolyPolygon(points, counts, 2) : dc->Polygon(points, 4);
        dc->SelectObject(before);
    }
    const HENHMETAFILE file = TovixDC::FinishEmf(*dc);
    for (const int size : {73, 300}) {
        Page page({size, size});
        page.PlayMetaFile(file, {0, 0, size, size});
        for (const double x : {.1, .25, .45, .6}) {
            const COLORREF colour = page.At(int(x * size), size / 2);
            // Compares red and blue together. Red must be full and blue empty, so even a trace of
            // the white ground would show up as blue.
            EXPECT_EQ(colour & 0xFF00FF, red) << size << " " << x;
            // Ring i begins at 2 * i of 1000, so at the fraction x the green is 500 * x, counted
            // from the nearer side. At 0.6 it is 500 * 0.4 = 200.
            EXPECT_NEAR(colour >> 8 & 255, 500 * std::min(x, 1 - x), 8) << size << " " << x;
        }
    }
}

TEST(Players, AWholeMetafileKeepsToAllThatHoldsForOtherDrawing) {
    const CClip                      frame({0, 0, 10, 20});
    const CDrawModeMono              greys;
    const CTransparencyFlat          half(128);
    const CGDIBrush                  veil(CFill::GetNull(), &half);
    const CRect                      place(0, 0, 40, 20);
    const T2DArrayPoint              left(CRect(0, 0, 10, 20), true);
    const ClipParameters             soft(nullptr, 4, ALTERNATE);
    // Each case sets one kind of state on the page: nothing, a clip path, a device clip rectangle,
    // a device clip of two boxes, a soft clip area, drawing in greys, or a brush with half
    // transparency. Drawing the file as a whole must respect it exactly as drawing its records
    // does, down to the last pixel.
    const std::function<void(Page&)> cases[] = {[](Page&) {},
                                                [&](Page& page) { page.PushClip(&frame); },
                                                [](Page& page) {
        page.SetDeviceClipRect({5, 0, 25, 20});
                                                },
                                                [](Page& page) {
        page.AddDeviceClipRegion({0, 0, 5, 20}), page.AddDeviceClipRegion({15, 5, 25, 10});
    },
                                     [&](Page& page) { page.PushClipArea(&left, nullptr, &soft); },
                                     [&](Page& page) { page.PushDrawMode(&greys); },
                                     [&](Page& page) { page.PushBrush(&veil); }};
    for (int which = 0; const auto& push : cases) {
        Page whole({40, 20}, RC_PicMode::Whole), records({40, 20});
        for (Page* page : {&whole, &records}) {
            push(*page);
            page->PlayMetaFile(TwoSquares(), place);
        }
        for (int i = 0; i < 800; ++i)
            ASSERT_EQ(whole.At(i % 40, i / 40), records.At(i % 40, i / 40)) << which << " " << i;
        ++which;
    }

    // A bitmap with alpha must become opaque where the file draws. The first pixel of row 10 lies
    // in the red square.
    CAlphaBitmapRC layer(place.Size(), place, RC_ColourOrder::Bgr);
    layer.SetPicMode(RC_PicMode::Whole);
    layer.PlayMetaFile(TwoSquares(), place);
    EXPECT_EQ(*layer.GetAlphaBitmap()->GetView().Row(10), 255);
}

// Checks the form in which a picture reaches the drawing context. Records mode asks for the older
// kind, except where a round clip would be lost, Box mode leaves each picture in its own kind, and
// Whole mode asks for the enhanced kind. Whatever the form, it must arrive as a single object.
TEST(Players, APictureArrivesInTheKindThatTheModeAsksFor) {
    struct Listener : test::Recorder {
        void PlayMetaFileFromHandle(const MetafileHandle& file, const CRect&, const CString&, int) override {
            enhanced = std::holds_alternative<HENHMETAFILE>(file);
        }
        // Stays empty if the call does not come, and then equals neither true nor false, so the
        // comparison below fails.
        std::optional<bool> enhanced;
    };
    const auto            recording = TovixDC::RecordEmf({0, 0, 2646, 2646});
    const TovixDC::Region disc{TovixDC::MakeRoundBox({0, 0, 100, 100}, {100, 100})};
    recording->SelectClipRgn(&disc);
    recording->Draw(TovixDC::MakeBox({0, 0, 100, 100}), true, true);

    CMetafile    older;
    CEnhMetafile newer, roundlyClipped;
    ASSERT_TRUE(older.FromHandle(TwoSquares()) && newer.FromHEnhMetafile(MixedEmf()) &&
                roundlyClipped.FromHEnhMetafile(TovixDC::FinishEmf(*recording)));
    const std::tuple<RC_PicMode, const CGDIMetafile*, bool> cases[] = {
        {RC_PicMode::Records, &older, false},
        {RC_PicMode::Records, &newer, false},
        {RC_PicMode::Records, &roundlyClipped, true}, // which the older kind would cut to a rectangle
        {RC_PicMode::Box, &older, false},
        {RC_PicMode::Box, &newer, true},
        {RC_PicMode::Whole, &older, true},
        {RC_PicMode::Whole, &newer, true}};
    for (const auto& [mode, picture, enhanced] : cases) {
        Listener context;
        context.SetPicMode(mode);
        context.PlayMetaFile(picture, {0, 0, 100, 100});
        EXPECT_EQ(context.enhanced, enhanced) << int(mode);
        EXPECT_EQ(context.GetObjectCount(), 1u);
    }
}

// Files without transparency show a picture with holes by combining two or three pictures with the
// ground. The player has to see that they belong together. Whatever the way, the left half must
// turn red and the right half must keep the green that was there.
TEST(Players, APictureAndItsMaskAreOnePictureWithHoles) {
    const auto halves = [](COLORREF left, COLORREF right) {
        const HBITMAP picture = TovixPixels::PixelStore::Make(2, 1, TovixPixels::Layout::Bgr24);
        const CRect   first(0, 0, 1, 1), second(1, 0, 2, 1);
        Kernel::ClearImage(*picture, left, &first);
        Kernel::ClearImage(*picture, right, &second);
        return picture;
    };
    // The mask is black where the picture counts and white in the hole. With "and" it blackens the
    // left half and leaves the right as it is; "or" or exclusive or with red and black then
    // colours the left only.
    const std::pair<HBITMAP, DWORD> mask{halves(0, white), SRCAND}, combined{halves(red, 0), SRCINVERT};
    // The fifth way shows why the order counts. On the right, green is combined with blue, kept by
    // the white of the mask and combined with blue again, which gives green back. On the left, the
    // mask wipes out the first step and the last one puts red on black. The sixth does the same
    // with a black box in place of the mask.
    const std::vector<std::pair<HBITMAP, DWORD>> ways[] = {
        {mask, {halves(red, 0), SRCPAINT}},
        {{halves(white, 0), SRCPAINT}, {halves(red, white), SRCAND}},
        {mask, combined},
        {combined, mask, combined},
        {{halves(red, blue), SRCINVERT}, mask, {halves(red, blue), SRCINVERT}},
        {{halves(red, blue), SRCINVERT}, {nullptr, 0}, {halves(red, blue), SRCINVERT}}}; // a shape for a mask
    const CRect box(0, 0, 200, 100), left(0, 0, 100, 100), whole(0, 0, 2, 1);
    const auto  fill = [](CDC& dc, const CRect& area, COLORREF colour) {
        dc.Paint(TovixDC::MakeBox(area), std::make_shared<TovixDC::Brush>(TovixDC::Brush{.colour = colour}),
                  R2_COPYPEN);
    };
    for (const auto& way : ways) {
        const auto older = TovixDC::RecordWmf(box), newer = TovixDC::RecordEmf({0, 0, 5292, 2646});
        for (CDC* const dc : {older.get(), newer.get()}) {
            fill(*dc, box, green);
            // An entry without a picture stands for filling the left half with black.
            for (const auto& [picture, operation] : way)
                picture ? void(dc->Stretch(box, picture, whole, operation)) : fill(*dc, left, 0);
        }
        for (const MetafileHandle& file :
             {MetafileHandle(TovixDC::FinishWmf(*older)), {TovixDC::FinishEmf(*newer)}}) {
            Page page({200, 100});
            page.PlayMetaFile(file, box);
            EXPECT_EQ(page.At(50, 50), red) << file.index() << " " << &way - ways;
            EXPECT_EQ(page.At(150, 50), green) << file.index() << " " << &way - ways;
        }
    }
}

TEST(Players, ABitmapPictureIsDrawnToo) {
    CDiBitmap     picture;
    const HBITMAP photo = TovixPixels::PixelStore::Make(40, 30, TovixPixels::Layout::Bgr24);
    Kernel::CopyPixels(*photo, test::Photograph(40, 30));
    ASSERT_TRUE(picture.FromMemory(photo->ToDib(), true));
    Page page({80, 60});
    picture.PlayMetaFile(&page);
    // The second copy has the size of the picture and is shifted by (40, 30), so (5, 7) of the
    // first corresponds to (45, 37). The last check makes sure that something was drawn, as two
    // blank places would be equal too.
    page.PlayMetaFile(&picture, {40, 30, 80, 60});
    EXPECT_EQ(page.At(5, 7), page.At(45, 37));
    EXPECT_NE(page.At(5, 7), white);
}

// One pixel is red, the others are 0, or white in 16 bits.
TEST(Players, APastedPictureIsClearWhereItsHeaderSaysSo) {
    constexpr DWORD alphaMask = 0xFF000000;
    const struct {
        const char* name;
        DWORD       depth, mask, red;
        COLORREF    elsewhere;
    } cases[] = {{"mask", 32, alphaMask, 0xFFFF0000, green},
                 {"no mask", 32, 0, 0xFFFF0000, 0},
                 {"unused mask", 32, alphaMask, 0x00FF0000, 0},
                 {"16 bits", 16, 0, 0xFFFFF800, white}};
    for (const auto& [name, depth, mask, first, elsewhere] : cases) {
        SCOPED_TRACE(name);
        // A header of 124 bytes takes the first 31 numbers, and four remain for the 2 x 2 pixels.
        // Number 3 holds one plane and the depth, and the 3 after it says that colour masks are
        // given, which are numbers 10 to 13.
        DWORD v5[35] = {124, 2, 2, 1 | depth << 16, 3};
        // In 16 bits a row of two pixels fills one number. The first row has red, 0xF800, in its
        // low half and white in its high half; number 32 is the second row, all white.
        if (depth == 16)
            v5[10] = 0xF800, v5[11] = 0x07E0, v5[12] = 0x1F, v5[32] = 0xFFFFFFFF;
        else
            v5[10] = 0xFF0000, v5[11] = 0xFF00, v5[12] = 0xFF, v5[13] = mask;
        // Rows are stored from the bottom up, so the first pixel is the lower left one. That is
        // why red is expected at (0, 1), and the other colour at (1, 0) in the top row.
        v5[31] = first;
        const std::span<const BYTE> packed(reinterpret_cast<const BYTE*>(v5), sizeof v5);

        CMemoryDIB pasted;
        CDiBitmap  picture, stored;
        ASSERT_TRUE(pasted.FromResourceHGlobal(packed) && picture.FromMemory(packed, true));
        Kernel::CPtr<Kernel::RefRawData> file;
        ASSERT_TRUE(picture.ToRaw(file) && stored.FromRaw(file));
        // The same pixels by four ways: the bitmap as pasted, a copy of it, the picture made from
        // it, and that picture after it was stored and read again. None of them may lose what the
        // header says about opacity.
        const std::function<void(Page&)> ways[] = {
            [&](Page& page) { page.DrawBitmap(&pasted, CRect(0, 0, 2, 2)); },
            [&](Page& page) { page.DrawBitmap(pasted.Clone().get(), CRect(0, 0, 2, 2)); },
            [&](Page& page) { picture.PlayMetaFile(&page); },
            [&](Page& page) { stored.PlayMetaFile(&page); }};
        for (const auto& draw : ways) {
            Page page({2, 2});
            // On a green ground a clear pixel shows green, and a black one that was taken for
            // opaque shows 0. With a mask but no opacity in any pixel, the mask is to be
            // disregarded and the picture drawn opaque.
            page.Clear(0xFF00FF00);
            draw(page);
            EXPECT_EQ(page.At(0, 1), red) << &draw - ways;
            EXPECT_EQ(page.At(1, 0), elsewhere) << &draw - ways;
        }
    }
    Page page({2, 2});
    page.Clear(0xFF00FF00);
    // A picture that was never loaded draws nothing and leaves the ground alone.
    CDiBitmap().PlayMetaFile(&page);
    EXPECT_EQ(page.At(1, 0), green);
}

TEST(Players, MapperKeyAndRecolouringApplyOnBothWays) {
    // Red is to be replaced by blue, and green is the key colour that is left out. In the 40 x 20
    // page the red square thus appears blue and the green one leaves the white paper.
    CColourMapper    mapper;
    const CRGBColour replacement(blue);
    mapper.PushBack(red, &replacement);
    CTransparencyAttributes keys;
    keys.SetTransparencyColour(green);

    for (const RC_PicMode mode : {RC_PicMode::Records, RC_PicMode::Whole}) {
        Page page({40, 20}, mode);
        page.PushColourMapper(&mapper);
        page.PushTransparencyAttributes(&keys);
        page.PlayMetaFile(TwoSquares(), {0, 0, 40, 20});
        EXPECT_EQ(page.At(10, 10), blue);
        EXPECT_EQ(page.At(30, 10), white);

        Page plain({200, 100}, mode), shaded({200, 100}, mode);
        shaded.PushShade(-50);
        for (Page* each : {&plain, &shaded})
            each->PlayMetaFile(MixedEmf(), {0, 0, 200, 100});
        EXPECT_EQ(plain.At(110, 25), red);
        EXPECT_EQ(plain.At(190, 25), green);
        EXPECT_EQ(plain.At(110, 75), white);
        // The two colours are compared as plain numbers, so a difference of 1 allows for rounding
        // in the red byte, while green and blue have to be 0.
        EXPECT_NEAR(shaded.At(110, 25), RGB(128, 0, 0), 1);
    }
}

// The fade runs from x = 100 to 140 on the page, exactly across the picture. It must not be fitted
// anew to each square in it, so the red square has to match a rectangle of the same place drawn
// directly with the same fade.
TEST(Players, TheCallersTransparencyKeepsItsPlace) {
    CTransparencyLinear fade;
    fade.SetControls(T2DDblPoint(100, 0), T2DDblPoint(140, 0));
    Page                played({200, 20}), drawn({200, 20});
    const CBrushSession veil(&played, CFill::GetNull(), &fade);
    played.PlayMetaFile(TwoSquares(), {100, 0, 140, 20});

    const CFillSolid    fill(red);
    const CBrushSession brush(&drawn, &fill, &fade);
    drawn.Rectangle({100, 0, 120, 20});
    // Blue is compared because it shows the strength of red over white: 0 where red is solid and
    // 255 where it is clear.
    for (const int x : {102, 110, 118})
        EXPECT_NEAR(played.At(x, 10) >> 16, drawn.At(x, 10) >> 16, 2) << x;
    EXPECT_NE(played.At(102, 10), played.At(118, 10));
}

TEST(Players, TheCallersTransparencyHoldsForTextToo) {
    CBrush         brush(blue);
    const auto     dc       = TovixDC::RecordEmf({0, 0, 2646, 2646}); // 100 pixels
    const CPoint   square[] = {{0, 50}, {100, 50}, {100, 100}, {0, 100}};
    const LOGFONTW face{.lfHeight = -50, .lfFaceName = u"Liberation Sans"};
    CFont          font;
    font.CreateFontIndirectW(&face);
    dc->SelectObject(&font);
    dc->SetBkMode(TRANSPARENT);
    dc->SetTextColor(blue);
    dc->ExtTextOut(0, 0, 0, nullptr, u"HHH");
    dc->SelectObject(&brush);
    dc->Polygon(square, 4);
    const HENHMETAFILE file = TovixDC::FinishEmf(*dc);

    for (const RC_PicMode mode : {RC_PicMode::Records, RC_PicMode::Whole}) {
        Page page({100, 100}, mode);
        {
            // The veil ends with this block, before the pixels are read, so that it is in force
            // for this one picture.
            const CBrushSession veil(&page, white, BYTE(60));
            page.PlayMetaFile(file, {0, 0, 100, 100});
        }
        test::Show(*page.GetBitmap(), "veiled-text");
        // Blue over white lowers the red byte, so the darkest one among the letters shows how
        // strongly they were drawn. Thin edges are lighter, so a minimum is needed instead of a
        // single pixel. It must match the square below, which has the same colour and went through
        // the same veil.
        BYTE darkest = 255; // of the letters
        for (int y = 0; y < 48; ++y)
            for (int x = 0; x < 100; ++x)
                darkest = std::min(darkest, BYTE(page.At(x, y)));
        EXPECT_NEAR(darkest, BYTE(page.At(50, 75)), 2) << int(mode);
    }
}

TEST(Players, TextStaysTextAndGoesThroughTheFontMap) {
    struct Map : TCFontMap {
        bool Substitute(LOGFONTW& font) const override {
            // Copies the closing zero of the literal as well, so nothing of a longer name remains
            // behind it.
            return std::ranges::copy(u"DejaVu Serif", font.lfFaceName), true;
        }
    } map;
    struct Listener : test::Recorder {
        // Asked while the text is being drawn, which makes it a good moment to note the font in
        // use. Answering false lets the text go on as text.
        bool NeedVectorText(const CString&, const CWordArray*) const override {
            return face = CurrentFont()->lfFaceName, false;
        }
        mutable CString face;
    } context;
    context.SetFontMap(&map);
    context.PlayMetaFile(MixedEmf(), {0, 0, 200000, 100000});
    EXPECT_THAT(context.Kinds(), testing::ElementsAre("text", "bitmap"));
    EXPECT_EQ(context.calls[0].text, u"Hi");
    EXPECT_EQ(context.face, u"DejaVu Serif");
}

// PatBlt gives its operation as two words, the low one first, then height, width, y and x.
// 0x005A0049 combines the pattern with the ground, so it is left out. The polygon claims 500
// points but has one, and is skipped without an empty box in its place. Only 0x00F00021, a plain
// fill, remains; its 5 of 10 units cover half of the 200000.
TEST(Players, WhatCombinesPixelsIsLeftOutAndADamagedRecordGetsNoBox) {
    test::Recorder context;
    context.PlayMetaFile(Assemble({{SetWindowExt, 10, 10},
                                   {PatBlt, 0x0049, 0x005A, 5, 5, 0, 0},
                                   {Polygon, 500, 1, 1},
                                   {PatBlt, 0x0021, 0x00F0, 5, 5, 0, 0}}),
                         {0, 0, 200000, 200000});
    ASSERT_THAT(context.Kinds(), testing::ElementsAre("fill"));
    EXPECT_EQ(context.calls[0].shape.GetBBox(), CRect(0, 0, 100000, 100000));
}

// Spreadsheets fill their cells so.
TEST(Players, ARectangleIsPaintedWhicheverRecordAsksForIt) {
    // The three records carry the same plain fill of 5 x 5 units. The latter two are usually for
    // bitmaps, and without one they have a spare word before the destination. None of them needs a
    // source, so each must paint with the red brush.
    const std::vector<int> records[] = {{PatBlt, 0x21, 0xF0, 5, 5, 0, 0},
                                        {DibBitBlt, 0x21, 0xF0, 0, 0, 0, 5, 5, 0, 0},
                                        {DibStretchBlt, 0x21, 0xF0, 5, 5, 0, 0, 0, 5, 5, 0, 0}};
    for (const auto& record : records) {
        Page page({10, 10});
        page.PlayMetaFile(
            Assemble(
                {{SetWindowExt, 10, 10}, {CreateBrush, BS_SOLID, 0xFF, 0, 0}, {SelectObject, 0}, record}),
            {0, 0, 10, 10});
        EXPECT_EQ(page.At(2, 2), red) << record[0];
        EXPECT_EQ(page.At(7, 7), white) << record[0];
    }
}

TEST(Players, TheHostHearsOfRecordsThatWereLeftOut) {
    CMetafile sound, damaged;
    sound.FromHandle(TwoSquares());
    // The polygon claims 500 points and has one. The rectangle after it is sound, so the damage
    // lies in a single record.
    damaged.FromHandle(Assemble({{SetWindowExt, 10, 10}, {Polygon, 500, 1, 1}, {Rectangle, 10, 10, 0, 0}}));
    for (const RC_PicMode mode : {RC_PicMode::Records, RC_PicMode::Whole}) {
        Page page({20, 10}, mode);
        // The sound file comes first, on the same page: the list must still be empty after it, so
        // the single warning found later comes from the damaged one.
        page.PlayMetaFile(&sound, {0, 0, 20, 10});
        EXPECT_THAT(page.GetDevice()->GetOutputWarnings(), testing::IsEmpty());
        page.PlayMetaFile(&damaged, {0, 0, 20, 10});
        EXPECT_THAT(page.GetDevice()->GetOutputWarnings(),
                    testing::ElementsAre(u"Parts of a metafile picture could not be drawn."));
    }
}

// A newer player draws all of such a file, an older one what is not handed over to it.
TEST(Players, TheHostHearsOfWhatOnlyNewerPlayersDraw) {
    enum { Header = 0x4001, HandOver = 0x4004, FillPath = 0x4014 };
    // Builds a file of comments with extended records, each followed by an ordinary box if asked,
    // and one more box at the end. Returns whether the page has a warning after playing it. The
    // first argument goes into the flags of the header comment and says that the file holds
    // everything in both forms.
    const auto warns = [](bool drawsTwice, std::vector<int> extended, bool ordinaryFollows) {
        const auto dc = TovixDC::RecordEmf({0, 0, 5292, 2646});
        ByteWriter out;
        out.bytes = TovixDC::Bits(TovixDC::FinishEmf(*dc));
        // Keeps the header of an empty recording and cuts off the rest, so that the records
        // appended below become the content.
        out.bytes.resize(TovixDC::OpenEmf(out.bytes)->records[0].size);
        const auto box     = [&] { out.U32(TovixDC::emf::Rectangle).U32(24).U32(0).U32(0).U32(50).U32(50); };
        const auto comment = [&](int type, int flags) {
            // The record takes 28 bytes, of which 16 are data: a mark of 4 and an extended record
            // of 12, with its type and flags, its own size and a data size of 0.
            out.U32(TovixDC::emf::Comment).U32(28).U32(16).U32(0x2B464D45);
            out.U16(type).U16(flags).U32(12).U32(0);
        };
        comment(Header, drawsTwice);
        for (const int type : extended) {
            comment(type, 0);
            if (ordinaryFollows)
                box();
        }
        box();
        CEnhMetafile picture;
        Page         page({200, 100});
        EXPECT_TRUE(picture.FromMemory(out.bytes));
        page.PlayMetaFile(&picture, {0, 0, 200, 100});
        // The box has the default black outline, so its top edge must show. The ordinary records
        // are thus drawn in every case, warning or not.
        EXPECT_NE(page.At(25, 0), white);
        return !page.GetDevice()->GetOutputWarnings().empty();
    };
    // A FillPath without an ordinary record after it is lost to an older player, and that calls
    // for a warning even when the header promises both forms. With a box after each extended
    // record nothing is missing. HandOver alone draws nothing itself, so it needs no warning.
    EXPECT_TRUE(warns(false, {FillPath, HandOver}, false));
    EXPECT_TRUE(warns(true, {FillPath, HandOver}, false));
    EXPECT_FALSE(warns(true, {FillPath, HandOver}, true));
    EXPECT_FALSE(warns(true, {FillPath}, true));
    EXPECT_FALSE(warns(false, {HandOver}, false));
}

// Fills the same path twice, drops it and fills again. The first fill must not use up the path,
// and the fill after AbortPath must draw nothing, which leaves two calls.
TEST(Players, APathStaysForTheNextFill) {
    const auto dc = TovixDC::RecordEmf({0, 0, 5292, 2646});
    ByteWriter out;
    out.bytes = TovixDC::Bits(TovixDC::FinishEmf(*dc));
    out.bytes.resize(TovixDC::OpenEmf(out.bytes)->records[0].size);
    out.U32(TovixDC::emf::BeginPath).U32(8);
    out.U32(TovixDC::emf::Rectangle).U32(24).U32(0).U32(0).U32(50).U32(50);
    out.U32(TovixDC::emf::EndPath).U32(8);
    for (const auto record :
         {TovixDC::emf::FillPath, TovixDC::emf::FillPath, TovixDC::emf::AbortPath, TovixDC::emf::FillPath})
        out.U32(record).U32(24).U32(0).U32(0).U32(0).U32(0);
    test::Recorder context;
    context.PlayMetaFile(TovixDC::OpenEmf(out.bytes), {0, 0, 200000, 100000});
    EXPECT_THAT(context.Kinds(), testing::ElementsAre("fill", "fill"));
}

TEST(Players, AZeroAmongTheWidthsOfATextLeavesTheFontsOwn) {
    // Gives the column of the rightmost ink in row 8 for two letters with the given widths, or 0
    // if there is none. The window matches the page, so a width is a number of pixels.
    const auto lastInk = [](std::vector<int> widths) {
        widths.insert(widths.begin(), {ExtTextOut, 0, 0, 2, 0, 'H' | 'H' << 8});
        Page page({60, 20});
        page.PlayMetaFile(Assemble({{SetWindowExt, 20, 60}, widths}), {0, 0, 60, 20});
        int x = 59;
        while (x > 0 && page.At(x, 8) == white)
            --x;
        return x;
    };
    // The first width decides where the second letter stands. A zero there means the width from
    // the font, so the text must end where it does without widths; taken literally, both letters
    // would lie on each other. The last width moves nothing that is visible.
    EXPECT_EQ(lastInk({0, 30}), lastInk({}));
    EXPECT_GT(lastInk({30, 30}), 30);
}

// Letters that are moved up or down one by one, as in formulas, have a second distance each.
TEST(Players, AZeroAmongTheHeightsOfATextLeavesItsWidths) {
    const auto draw = [](int options, std::vector<int> distances) {
        distances.insert(distances.begin(), {ExtTextOut, 0, 0, 2, options, 'H' | 'H' << 8});
        Page page({60, 20});
        page.PlayMetaFile(Assemble({{SetWindowExt, 20, 60}, distances}), {0, 0, 60, 20});
        std::vector<int> ink;
        for (int x = 0; x < 60; ++x)
            if (page.At(x, 8) != white)
                ink.push_back(x);
        return ink;
    };
    // With the option 0x2000 the distances come in pairs, across and up. The zeros are heights
    // here and mean no shift; if they were taken for missing widths, the letters would stand
    // elsewhere than with 30 and 20 alone.
    const std::vector<int> ink = draw(0x2000, {30, 0, 20, 0});
    EXPECT_EQ(ink, draw(0, {30, 20}));
    EXPECT_GT(ink.back(), 30);
}

TEST(Players, LettersOfFormulasStandHigherOrLowerThanTheOthers) {
    enum { Pairs = 0x2000, Plain = 0, HH = 'H' | 'H' << 8 };
    const auto draw = [](int height, std::vector<std::vector<int>> texts) {
        texts.insert(texts.begin(), {SetWindowExt, height, 120});
        Page page({120, 60});
        page.PlayMetaFile(Assemble(texts), {0, 0, 120, 60});
        return page.DetachLtBitmap();
    };
    for (const int height : {60, -60}) { // the page's y runs down, or up
        // In a window of negative height y grows upwards, so the line is at -30 and a letter is
        // raised by adding. Both windows put the text at the same place on the page.
        const int  up = height < 0 ? 1 : -1, line = height < 0 ? -30 : 30;
        // Each pair moves the letters that follow. The third letter starts at 5 + 20 + 20 = 45 and
        // 15 higher; the fourth at 65 and 15 - 25 = -10, thus 10 lower than the line. The pairs
        // are the same for both windows: a positive height means up on the page, whichever way y
        // runs.
        const auto steps =
            draw(height, {{ExtTextOut, line, 5, 4, Pairs, HH, HH, 20, 0, 20, 15, 20, -25, 20, 0}});
        const auto apart = draw(height, {{ExtTextOut, line, 5, 2, Plain, HH, 20, 20},
                                         {ExtTextOut, line + 15 * up, 45, 1, Plain, 'H'},
                                         {ExtTextOut, line - 10 * up, 65, 1, Plain, 'H'}});
        test::Show(*steps, FormatA("metafile-steps-%d", height));
        EXPECT_EQ(test::WrongPixels(*steps, *apart), 0) << height;
    }
}

TEST(Players, LettersStruckOverOthersStayThereInTheNewerKind) {
    const auto dc = TovixDC::RecordEmf({0, 0, 5292, 2646}); // 200 x 100 pixels
    // The second distance is 0, so the second H stands on the first dash, both at 90. In the older
    // kind a zero would mean the font's own width and push them apart, so the picture has to match
    // the one played directly from the enhanced file.
    dc->ExtTextOut(5, 5, 0, nullptr, u"H-H-", CDWordArray{90, 0, 60, 0});
    CEnhMetafile picture;
    ASSERT_TRUE(picture.FromHEnhMetafile(TovixDC::FinishEmf(*dc)));
    Page page({200, 100}), byHandle({200, 100});
    page.PlayMetaFile(&picture, {0, 0, 200, 100});
    byHandle.PlayMetaFile(picture.GetHandle(), {0, 0, 200, 100});
    EXPECT_EQ(test::WrongPixels(*page.Pixels(), *byHandle.Pixels()), 0);
}

TEST(Players, ThePlayerForDeviceContextsReplacesOnlyTheColoursOfPolygons) {
    CColourMapper    mapper;
    const CRGBColour replacement(blue);
    mapper.PushBack(red, &replacement);
    mapper.PushBack(green, &replacement);
    Page page({20, 10});
    // The mapper would change both colours. Only the red square turns blue, because it comes from
    // a Polygon record; the green Rectangle keeps its colour.
    EXPECT_TRUE(CMetaFilePlayerDC(page.GetBitmapDC(), &mapper).PlayMetaFile(TwoSquares()));
    EXPECT_EQ(page.At(5, 5), blue);
    EXPECT_EQ(page.At(15, 5), green);
}

TEST(Walkers, ColoursFontsAndCompatibility) {
    CMetafile     picture;
    CColourMapper colours;
    picture.FromHandle(TwoSquares());
    picture.FillMap(&colours);
    EXPECT_THAT(colours.GetEntries(), testing::ElementsAre(testing::Key(red), testing::Key(green)));
    EXPECT_TRUE(picture.IsRCCompatible());

    colours.RemoveAll();
    // No brush or pen is created in this file, so no colour may be reported for it.
    picture.FromHandle(
        Assemble({{Arc, 1, 2, 3, 4, 9, 9, 0, 0}, {SetRop2, R2_XORPEN}, {SetRop2, R2_COPYPEN}}));
    picture.FillMap(&colours);
    EXPECT_EQ(colours.GetCount(), 0);
    EXPECT_FALSE(picture.IsRCCompatible());

    CEnhMetafile          enhanced;
    std::vector<LOGFONTW> fonts;
    enhanced.FromHEnhMetafile(MixedEmf());
    enhanced.GetFonts(&fonts);
    // The second call must add nothing, as the font is already in the list; one entry is expected
    // below.
    enhanced.GetFonts(&fonts);
    enhanced.FillMap(&colours);
    ASSERT_EQ(fonts.size(), 1u);
    EXPECT_EQ(CString(fonts[0].lfFaceName), u"Liberation Sans");
    EXPECT_THAT(colours.GetEntries(), testing::Contains(testing::Key(blue)));

    for (const float shear : {0.f, 0.5f}) {
        ByteWriter file{TovixDC::Bits(MixedEmf())};
        // The first 108 bytes are the header. One record follows in place of the rest: a world
        // transform that doubles the size and shifts by (5, 5), with or without shear. Scaling and
        // shifting are compatible, shear is not.
        file.bytes.resize(108);
        file.U32(TovixDC::emf::SetWorldTransform).U32(32).F32(2).F32(shear).F32(0).F32(2).F32(5).F32(5);
        ASSERT_TRUE(enhanced.FromMemory(file.bytes));
        EXPECT_EQ(enhanced.IsRCCompatible(), shear == 0);
    }
}

TEST(Walkers, ALineEndTakesItsShapeFromAResource) {
    // A polygon of two points encloses nothing and is to be ignored; otherwise the box below would
    // reach to 99. The second record has two triangles, which make one outline with two counts and
    // a box of 30 x 40. The bytes are static, so they outlive this test.
    static const std::vector<BYTE> picture =
        TovixDC::Bits(Assemble({{Polygon, 2, 0, 0, 99, 99},
                                {PolyPolygon, 2, 3, 3, 0, 0, 10, 0, 0, 10, 20, 0, 30, 0, 20, 40}}),
                      true);
    // Must come before the resource is added, because it creates the factory with the shapes
    // available at this point.
    CLineEndFactory::Instance(); // other tests go on seeing the built-in shape
    AddResource(nullptr, LineEndTypeToResource(LineEnd::Type(3)), "WMF", picture);
    const CMetaFileLineEnds shape{LineEnd::Type(3)};
    ASSERT_EQ(shape.GetOutline().GetSize(), 1);
    EXPECT_EQ(shape.GetOutline().GetAt(0).counts.size(), 2u);
    EXPECT_EQ(shape.GetOutline().GetBBox(), CRect(0, 0, 30, 40));
}

TEST(RecordedObjects, AStreamDrawsAgainAndPopsOnlyItsOwnBrushes) {
    const T2DArrayPoint corners = test::Points({{0, 0}, {20, 0}, {0, 20}});
    const CArray<int>   counts{3};
    const CGDIBrush     recorded(red), hosts(blue);
    // Fixes the length of the stored form, so that a change to the layout does not go unnoticed.
    EXPECT_EQ(test::Archived([&](CGDIArchive& out) { CPolyPolygonObject(&corners, &counts, &out); }).size(),
              36u);

    const auto stream = test::Archived([&](CGDIArchive& out) {
        // The object writes itself to the archive as it is made. The braces are needed: with
        // parentheses the line would declare a reference named out.
        CPopBrushObject{&out};
        CPushBrushObject(&recorded, &out);
        CPolyPolygonObject(&corners, &counts, &out);
        CPopBrushObject{&out};
        // A number that belongs to no known kind of object. Reading it must throw.
        out << int32_t(305);
    });
    Page       page({20, 20});
    page.PushBrush(&hosts);
    test::Loaded(stream, [&](CGDIArchive& in) {
        // Reads the pop, the push, the polygon and the second pop. The first pop finds no brush
        // pushed by the stream and must leave the one of the host, which the last line of the test
        // expects to find still on top.
        for (int i = 0; i < 4; ++i)
            in.ReadAndExecuteObject(&page);
        EXPECT_THROW(in.ReadAndExecuteObject(&page), CArchiveException);
    });
    EXPECT_EQ(page.At(3, 3), red);
    EXPECT_EQ(page.PopBrush(), &hosts);
}

TEST(Players, HostileFilesLeaveTheStacksAsTheyWere) {
    const test::Mistakes quiet;
    // Plays one damaged file in both modes and checks the state of the page, not the picture. A
    // file may break off after it saved a state or set a clip, and the player has to undo whatever
    // it pushed. A failed assertion leaves only this lambda, so the remaining files are still
    // tried.
    const auto           play = [](const MetafileHandle& file) {
        for (const RC_PicMode mode : {RC_PicMode::Records, RC_PicMode::Whole}) {
            Page page({32, 16}, mode);
            page.PlayMetaFile(file, {0, 0, 32, 16}, {}, 1);
            ASSERT_EQ(page.GetWorldTransformStackSize(), 1u);
            ASSERT_TRUE(!page.GetClipArea() || page.GetClipArea()->IsEmpty());
            ASSERT_TRUE(!page.PopPen() && !page.PopBrush() && !page.PopFont());
        }
    };
    test::ForEachDamaged(TovixDC::Bits(MixedEmf()), 400,
                         [&](std::vector<BYTE> bytes) { play(TovixDC::OpenEmf(std::move(bytes))); });
    test::ForEachDamaged(TovixDC::Bits(TwoSquares()), 400,
                         [&](std::vector<BYTE> bytes) { play(TovixDC::OpenWmf(std::move(bytes))); });
}
