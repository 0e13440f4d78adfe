// Text as curves, which are then painted like any other shape

#include "Panels.h"

#include <TovixGDI/Fills.h>

namespace sheet {
namespace {

// Centred on the point. The library joins the letters and finds their direction.
T2DPolyPolyCurve MakeOutlines(const CGDIFont& font, const CString& text, CPoint onBaseline) {
    const CPoint     start = onBaseline - CSize(font.GetTextExtent(text).cx / 2, 0);
    T2DPolyPolyCurve glyphs;
    T2DOutlineTextScaled(font).GetOutlineApp(&glyphs, start, text, nullptr, nullptr, nullptr, false);
    Require(!glyphs.IsEmpty(), "a font is missing");
    return glyphs;
}

void DrawLatin(CRenderContext& page, const CRect& box) {
    const CBrushSession brush(&page, gold);
    const CPenSession   pen(&page, ink, 1.2 * pixel);
    page.DrawOutline(MakeOutlines(MakeFont(u"Liberation Serif", 70 * pixel, true), u"Sphinx of black quartz",
                                  PointIn(box, 0.5, 0.7)));
}

void DrawArabic(CRenderContext& page, const CRect& box) {
    const CBrushSession brush(&page, *CGDIBrush::CreateLinearFillBrush(box, coral, blue));
    page.DrawOutline(MakeOutlines(MakeFont(u"DejaVu Sans", 54 * pixel), u"الخط الجميل يزيد الحق وضوحًا",
                                  PointIn(box, 0.5, 0.66)));
}

} // namespace

void DrawText(CRenderContext& page, const CRect& area) {
    const CRect body  = DrawHeading(page, area, u"Text", u"Shaped, and drawn as outlines");
    const auto  cells = Split(body, 1, 2, 10 * pixel);

    const CRect latin = DrawCaption(page, cells[0], u"Latin, with a brush and a pen");
    const CRect arabic =
        DrawCaption(page, cells[1], u"Arabic, joined and from right to left, with a gradient");
    FillBox(page, latin, pale);
    FillBox(page, arabic, pale);

    const int previous = page.SetPolyFillMode(WINDING);
    DrawLatin(page, latin);
    DrawArabic(page, arabic);
    page.SetPolyFillMode(previous);
}

} // namespace sheet
