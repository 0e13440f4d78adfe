/*
 * Makes white pages, draws one fixed scene and measures what came out. DrawScene works through the
 * CDC it is given, so the same calls can reach a page by different routes and the results can be
 * compared. Both measures read through GetPixel and therefore see colours without their top byte.
 * The scene leaves its last font, text colours and alignment selected, as only the clipped picture
 * is wrapped in SaveDC and RestoreDC.
 */
#include "tests/gdi/Scene.h"

#include "platform/gdi/Shapes.h"
#include "platform/pixels/ColourRows.h"
#include "platform/pixels/PixelServices.h"

HBITMAP MakePage(CSize size, TovixPixels::Layout layout) {
    const HBITMAP page = TovixPixels::PixelStore::Make(size.cx, size.cy, layout);
    Kernel::ClearImage(*page, 0xFFFFFFFF);
    return page;
}

void DrawScene(CDC& dc, bool roundClip) {
    const LOGBRUSH blue{BS_SOLID, RGB(20, 60, 200)};
    CPen           thin(PS_SOLID, 0, RGB(0, 0, 0)), dashed(PS_DASH, 1, RGB(200, 0, 0)),
        wide(PS_SOLID, 9, RGB(0, 130, 60));
    CPen   square(PS_GEOMETRIC | PS_JOIN_MITER | PS_ENDCAP_FLAT, 7, &blue);
    CBrush yellow(RGB(250, 210, 40)), hatch;
    hatch.CreateHatchBrush(HS_DIAGCROSS, RGB(120, 0, 160));

    dc.SelectObject(&thin);
    dc.SelectObject(&yellow);
    for (const int rule : {ALTERNATE, WINDING}) {
        // ALTERNATE is 1 and WINDING is 2, so the stars start at x = 10 and x = 110. Their edges
        // cross, and only the second rule fills the middle.
        const int    x      = rule * 100 - 90;
        const CPoint star[] = {{x + 45, 10}, {x + 72, 92}, {x + 2, 41}, {x + 88, 41}, {x + 18, 92}};
        dc.SetPolyFillMode(rule);
        dc.Polygon(star, 5);
    }
    const CPoint zigzag[] = {{220, 80}, {250, 20}, {280, 80}, {310, 20}};
    dc.SelectObject(&square);
    dc.Polyline(zigzag, 4);
    dc.SelectObject(&dashed);
    dc.SelectObject(&hatch);
    dc.Draw(TovixDC::MakeBox(CRect(325, 15, 375, 90)), true, true);

    const CPoint curve[] = {{15, 170}, {50, 60}, {100, 240}, {150, 120}};
    const BYTE   kinds[] = {PT_MOVETO, PT_BEZIERTO, PT_BEZIERTO, PT_BEZIERTO};
    dc.SelectObject(&wide);
    dc.PolyDraw(curve, kinds, 4);

    const HBITMAP picture = MakePage({8, 8}, TovixPixels::Layout::Bgr24);
    for (int i = 0; i < 64; ++i)
        CDC(picture).SetPixelV({i % 8, i / 8}, RGB(i % 8 * 32, i / 8 * 32, 128));
    dc.SaveDC();
    // The clips belong to this one picture. RestoreDC drops them again, or the next picture, which
    // lies outside them, would not show.
    dc.IntersectClipRect({180, 110, 300, 180});
    // The region is made in either case, but narrows the clip only if roundClip is set.
    if (const TovixDC::Region round{TovixDC::MakeRoundBox({170, 105, 290, 195}, {999, 999})}; roundClip)
        dc.SelectClipRgn(&round, RGN_AND);
    dc.Stretch({170, 100, 298, 196}, picture, {0, 0, 8, 8});
    dc.RestoreDC(-1);
    // Left is greater than right here, so the picture is drawn mirrored.
    dc.Stretch({374, 110, 310, 174}, picture, {0, 0, 8, 8});

    LOGFONTW face{.lfHeight = -28, .lfUnderline = 1, .lfFaceName = u"Arial"};
    CFont    font;
    font.CreateFontIndirectW(&face);
    dc.SelectObject(&font);
    dc.SetBkColor(RGB(220, 235, 255));
    dc.ExtTextOut(15, 205, 0, nullptr, u"Gr\u00fc\u00dfe");
    face = {.lfHeight = -24, .lfEscapement = 200, .lfWeight = 700, .lfFaceName = u"Times New Roman"};
    font.CreateFontIndirectW(&face);
    dc.SelectObject(&font);
    dc.SetBkMode(TRANSPARENT);
    dc.SetTextColor(RGB(160, 20, 20));
    dc.SetTextAlign(TA_CENTER | TA_BASELINE);
    dc.ExtTextOut(250, 250, 0, nullptr, u"Turned text");
}

COLORREF GetPixel(const HBITMAP& page, int x, int y) {
    TovixPixels::Colour32 colour;
    TovixPixels::ReadAsSeen(*page, x, y, 1, &colour);
    return colour & 0xFFFFFF;
}

// The result runs from 0 for equal pages to 255. The size is taken from a, so b must be at least
// as large.
double GetMeanDifference(const HBITMAP& a, const HBITMAP& b) {
    double sum = 0;
    for (int y = 0; y < a->height; ++y)
        for (int x = 0; x < a->width; ++x) {
            const COLORREF one = GetPixel(a, x, y), other = GetPixel(b, x, y);
            for (int k = 0; k < 3; ++k)
                sum += std::abs(int(TovixPixels::Channel(one, k)) - int(TovixPixels::Channel(other, k)));
        }
    return sum / (3. * a->width * a->height);
}

// The box begins empty, and a union with an empty box gives the other one, so the first dark pixel
// sets it. A page without one gives back the empty box. Right and bottom lie one past the last
// such pixel.
CRect GetInkBox(const HBITMAP& page) {
    CRect box;
    for (int y = 0; y < page->height; ++y)
        for (int x = 0; x < page->width; ++x)
            if (TovixPixels::Channel(GetPixel(page, x, y), 1) < 200)
                box.UnionRect(box, CRect(x, y, x + 1, y + 1));
    return box;
}
