/*
 * Draws on small pages in memory and checks the pixels, either against rows of text or against a
 * second way of reaching the same picture: repeated shapes under exclusive or, or quarter pages
 * joined by blits. The shapes for the second way come from a seeded generator, so a seed repeats
 * its drawing within a run. Further tests cover alpha, scrolling, selected objects and the
 * measures of text.
 */
#include "platform/base/Text.h"
#include "platform/gdi/Shapes.h"
#include "platform/gdi/TextMetrics.h"
#include "platform/pixels/PixelServices.h"
#include "tests/gdi/Scene.h"

#include <gtest/gtest.h>

#include <random>

using TovixPixels::Layout;

namespace {

// A row of text for each row of pixels: '#' black, '.' white
std::string Print(const HBITMAP& page) {
    // The bar also follows the last row, so a page of 5 by 3 gives 18 characters.
    std::string text;
    for (int y = 0; y < page->height; ++y, text += '|')
        for (int x = 0; x < page->width; ++x)
            text += GetPixel(page, x, y) == 0xFFFFFF ? '.' : GetPixel(page, x, y) ? '?' : '#';
    return text;
}

// Goes by the stride, so bytes that pad a row are compared as well.
std::vector<BYTE> GetBytes(const HBITMAP& page) {
    return {page->bits, page->bits + page->stride * page->height};
}

// Coordinates run from -18 to 81, so shapes may cross the edges of a page 64 wide. The compiler
// chooses the order in which the pen's arguments draw their numbers: compare pictures within one
// run, not with stored ones.
void DrawRandomShape(CDC& dc, unsigned seed) {
    std::mt19937        random(seed);
    std::vector<CPoint> points(6);
    for (CPoint& point : points)
        point = {int(random() % 100) - 18, int(random() % 100) - 18};
    CPen   pen(random() % 5, random() % 2 ? 0 : random() % 9, random() & 0xFFFFFF);
    CBrush brush(random() & 0xFFFFFF);
    dc.SelectObject(&pen);
    dc.SelectObject(&brush);
    dc.SetPolyFillMode(1 + random() % 2);
    switch (random() % 5) {
    case 0:
        dc.Polygon(points.data(), 6);
        break;
    case 1:
        dc.Polyline(points.data(), 6);
        break;
    case 2:
        dc.Arc({points[0], points[1]}, points[2], points[3]);
        break;
    case 3:
        dc.DrawFocusRect({points[0], points[1]});
        break;
    default:
        // Mapped to the device before the region is made, so that a placement set by
        // QuartersEqualTheWhole moves the region too.
        dc.State().ToDevice().ApplyTo(points.data(), 6);
        dc.InvertRgn({TovixDC::MakeShape(TovixDC::MakeFigure(points, true))});
    }
}

} // namespace

TEST(DeviceContext, PaintsExactlyThesePixels) {
    // The boxes share just the pixel (2, 1), the one RGN_AND leaves and RGN_XOR takes out.
    const TovixDC::Region left{TovixDC::MakeBox(CRect(0, 0, 3, 2))},
        right{TovixDC::MakeBox(CRect(2, 1, 5, 3)), T2DFill::Winding};
    // The inner lambda copies mode, a parameter that is gone once clipped returns; the regions
    // outlive the cases and are held by reference.
    const auto clipped = [&](int mode) {
        return [&, mode](CDC& dc) {
            dc.SelectClipRgn(&left);
            dc.SelectClipRgn(&right, mode);
            dc.PatBlt(-9, -9, 99, 99, DSTINVERT);
        };
    };
    const std::pair<std::function<void(CDC&)>, const char*> cases[] =
        {
            {[](CDC& dc) {
        // The end point is left out: (4, 2) stays white.
        dc.LineTo({4, 2});
             },
             "#....|.##..|...#.|"},
            {[](CDC& dc) { dc.PatBlt(1, 1, 3, 1, DSTINVERT); }, ".....|.###.|.....|"},
            {[](CDC& dc) { dc.Draw(TovixDC::MakeBox(CRect(0, 0, 3, 2)), true, true); }, "####.|#..#.|####.|"},
            {[](CDC& dc) {
        dc.DrawFocusRect({0, 0, 5, 3});
             },
             "#.#.#|.....|#.#.#|"},
                                                            {[](CDC& dc) {
        // Runs counterclockwise round (0, 0), from straight below to the right: the lower right
        // quarter.
        dc.Arc({-4, -2, 4, 2}, {0, 9}, {9, 0});
                                                             },
                                                             ".....|...##|###..|"},
        {[](CDC& dc) {
        // The mode comes first, as MM_TEXT ignores extents. Then x is 30 / 10 = 3 and y is (0 -
        // 20) / -10 = 2.
        dc.SetMapMode(MM_ANISOTROPIC);
        dc.SetWindowOrg({0, 20});
        dc.SetWindowExt({10, -10});
        dc.SetPixelV({30, 0}, 0);
         },
         ".....|.....|...#.|"},
        {clipped(RGN_AND), ".....|..#..|.....|"}, {clipped(RGN_OR), "###..|#####|..###|"},
        {clipped(RGN_XOR), "###..|##.##|..###|"}, {clipped(RGN_DIFF), "###..|##...|.....|"},
        };
    for (const auto& [draw, expected] : cases)
        for (const Layout layout : {Layout::Bgr32, Layout::Pal1, Layout::Grey8, Layout::Rgb24}) {
            const HBITMAP page = MakePage({5, 3}, layout);
            CDC           dc(page);
            draw(dc);
            EXPECT_EQ(Print(page), expected);
        }
}

TEST(DeviceContext, ExclusiveOrTwiceRestoresEveryLayout) {
    for (int layout = 1; layout <= int(Layout::GreyA32); ++layout) {
        const HBITMAP page = MakePage({64, 64}, Layout(layout));
        CDC           dc(page);
        DrawScene(dc);
        const std::vector<BYTE> before = GetBytes(page);
        // Set after the scene, which has to be painted plainly to give a varied ground.
        dc.SetROP2(R2_XORPEN);
        for (int pass = 0; pass < 2; ++pass) {
            for (unsigned seed = 0; seed < 40; ++seed)
                DrawRandomShape(dc, seed);
            // The first pass must change the page, or shapes that draw nothing would pass; the
            // second must undo it.
            EXPECT_EQ(GetBytes(page) == before, pass == 1) << layout;
        }
    }
}

TEST(DeviceContext, QuartersEqualTheWhole) {
    for (unsigned seed = 0; seed < 300; ++seed) {
        const HBITMAP whole = MakePage({64, 64}), joined = MakePage({64, 64});
        CDC           wholeDc(whole), joinedDc(joined);
        DrawRandomShape(wholeDc, seed);
        for (const CPoint corner : {CPoint(0, 0), {32, 0}, {0, 32}, {32, 32}}) {
            CDC quarter(MakePage({32, 32}));
            // For the corner (32, 0), a point at (40, 10) lands on (8, 10) of the quarter.
            quarter.State().placement = T2DLtTranslate(-corner.x, -corner.y);
            DrawRandomShape(quarter, seed);
            // The source position is the corner again, since the quarter's placement maps it to
            // its pixel (0, 0).
            joinedDc.BitBlt(corner.x, corner.y, 32, 32, &quarter, corner.x, corner.y, SRCCOPY);
        }
        ASSERT_EQ(GetBytes(joined), GetBytes(whole)) << seed;
    }
}

TEST(DeviceContext, OnlyABlitBetweenEqualLayoutsTouchesAlpha) {
    const HBITMAP page = MakePage(), other = MakePage();
    Kernel::SetAlpha(*page, 77);
    CDC dc(page), from(other);
    DrawScene(dc);
    for (int i = 0; i < page->width * page->height; ++i)
        ASSERT_EQ(page->bits[4 * i + 3], 77);
    dc.BitBlt(0, 0, 1, 1, &from, 0, 0, SRCCOPY);
    EXPECT_EQ(page->bits[3], 255);
}

TEST(DeviceContext, ScrollsWithinItself) {
    const HBITMAP page = MakePage({3, 3});
    CDC           dc(page);
    dc.LineTo({2, 2});
    // Source and target overlap. Copying row by row from the top would read row 1 after
    // overwriting it and give "#..|#..|#..|".
    dc.BitBlt(0, 1, 3, 2, &dc, 0, 0, SRCCOPY);
    EXPECT_EQ(Print(page), "#..|#..|.#.|");
}

TEST(DeviceContext, WhatSelectObjectAnswersOutlivesTheObject) {
    CDC   dc;
    CPen* stock = nullptr;
    {
        CPen red(PS_DOT, 0, 255);
        stock = dc.SelectObject(&red);
    }
    // The CPen is destroyed by now, yet the pointer answered here must still lead to its colour
    // and be selectable again.
    CPen* red = dc.SelectObject(stock);
    EXPECT_EQ(red->data->colour, 255u);
    EXPECT_EQ(dc.SelectObject(red), stock);
    EXPECT_FALSE(dc.RestoreDC(1));
}

TEST(DeviceContext, TextIsMeasuredAsItIsDrawn) {
    const LOGFONTW face{.lfHeight = -2048, .lfFaceName = u"Liberation Sans"};
    TEXTMETRICW    metrics;
    ASSERT_TRUE(TovixDC::GetTextMetrics(face, metrics));
    EXPECT_EQ(std::tuple(metrics.tmAscent, metrics.tmDescent, metrics.tmExternalLeading),
              std::tuple(1854, 434, 67));

    CFont font;
    font.CreateFontIndirectW(&face);
    const HBITMAP page = MakePage({200, 200});
    CDC           dc(page);
    dc.SelectObject(&font);
    dc.SetMapMode(MM_ANISOTROPIC);
    dc.SetWindowExt({16, -16}); // y up, yet the letter stands upright
    dc.SetTextAlign(TA_RIGHT | TA_UPDATECP);
    // 3200 / 16 = 200, the right edge. TA_UPDATECP makes ExtTextOut start here instead of at its
    // own 0, 0, and then moves the position left by the 1479 units of the letter.
    dc.MoveTo({3200, 0});
    dc.ExtTextOut(0, 0, 0, nullptr, u"H");

    const ABC   abc = TovixDC::GetCharABC(face, 'H');
    const CRect ink = GetInkBox(page);
    EXPECT_NEAR(ink.right, 200 - abc.abcC / 16., 1);
    EXPECT_NEAR(ink.Width(), abc.abcB / 16., 2);
    EXPECT_NEAR(ink.bottom, 1854 / 16., 1);
    EXPECT_EQ(dc.State().position, CPoint(3200 - 1479, 0));

    CRect box(0, 0, 5000, 0);
    // HHH takes 4437 of the 5000 units, so the next H wraps; with the line break that makes three
    // lines, and the box shrinks to the widest.
    EXPECT_EQ(dc.DrawText(u"HHH H H\r\nH", box, DT_WORDBREAK | DT_CALCRECT), 3 * metrics.tmHeight);
    EXPECT_EQ(box.Width(), 3 * 1479);
    EXPECT_EQ(ToUtf8(TovixDC::CompactPath(u"/home/somebody/pictures/a.png", face, 14700)),
              "/home/s.../a.png");
}
