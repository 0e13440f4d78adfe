// One drawing, finished and as a wire frame

#include "Brushes.h"
#include "Landscape.h"
#include "Panels.h"

#include <TovixGDI/Fills.h>
#include <TovixGDI/LineStyles.h>
#include <TovixGDI/Screens.h>

namespace sheet {
namespace {

T2DPolyCurve MakeWave(const CRect& box) {
    T2DCurve wave;
    wave.StartCurve(PointIn(box, 0, 0.7));
    wave.AddCubic(PointIn(box, 0.35, -1), PointIn(box, 0.6, 2), PointIn(box, 1, 0.3));
    T2DPolyCurve shape;
    shape.Add(wave);
    return shape;
}

void DrawLine(CRenderContext& context, const CRect& box, const CLineStyle& style, COLORREF colour) {
    const CFillSolid  fill(colour);
    const CPenSession pen(&context, CGDIPen(&fill, &style));
    context.PolyCurve(MakeWave(box));
}

void DrawCard(CRenderContext& context, const CRect& card) {
    const auto part = [&](double left, double top, double right, double bottom) {
        return CRect(PointIn(card, left, top), PointIn(card, right, bottom));
    };
    FillBox(context, part(0, 0, 0.998, 0.997), pale);
    const CRect photo = part(0.06, 0.07, 0.52, 0.52);
    context.DrawBitmap(MakeLandscape(InPixels(photo)).get(), photo);
    {
        const int   radius = card.Height() / 7;
        const CRect sun(PointIn(card, 0.76, 0.22) - CSize(radius, radius), CSize(2 * radius, 2 * radius));
        const CBrushSession glow(&context, *CGDIBrush::CreateLinearFillBrush(sun, gold, coral));
        context.Ellipse(sun);
    }
    Write(context, PointIn(card, 0.76, 0.52), u"Lake",
          {.size = card.Height() / 6, .bold = true, .colour = blue, .align = TextAlign::Centre});

    auto swell = std::make_unique<T2DDblCurve>();
    swell->StartCurve({0, 0.1});
    swell->AddCubic({0.3, 1.3}, {0.7, 1.3}, {1, 0.1});
    CLineStyleSolid swelling(22 * pixel);
    swelling.AssignPressureProfile(std::make_unique<CPressureProfile>(std::move(swell), CString()));
    swelling.GetPressureProfile()->SetScaleOpacity(0);
    DrawLine(context, part(0.06, 0.6, 0.94, 0.72), swelling, teal);

    CLineStyleStroke bristles(30. * pixel);
    bristles.GetStroke().SetBrush(Once(card, [] { return MakeDryBristles(); }).get());
    bristles.SetSeed(7);
    DrawLine(context, part(0.06, 0.78, 0.94, 0.9), bristles, blue);
}

} // namespace

void DrawWireFrame(CRenderContext& page, const CRect& area) {
    const CRect body  = DrawHeading(page, area, u"Wire frames", u"The same calls, on another render context");
    const auto  cells = Split(body, 2, 1, 12 * pixel);
    DrawCard(page, DrawCaption(page, cells[0], u"Finished"));

    const CRect card      = DrawCaption(page, cells[1], u"Outlines, and the pieces that lines are built of");
    const auto  drawWires = [&] {
        const CRect  pixels(CPoint(), InPixels(card));
        CWireFrameRC wires;
        wires.SetRect(pixels);
        wires.SetViewTransform(T2DLtGeneral(pixels, card));
        wires.Erase(pixels);
        DrawCard(wires, card);
        Require(!wires.HadError(), "the wire frame failed");
        return wires.GetBitmap();
    };
    page.DrawBitmap(Once(card, drawWires).get(), card);
}

} // namespace sheet
