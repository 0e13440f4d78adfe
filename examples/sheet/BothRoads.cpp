// One postcard on both drawing roads. They share shapes, pens, brushes, fonts and pictures: a render context
// has them pushed on its stacks, a render target is given them with each call.

#include "Landscape.h"
#include "Panels.h"

#include <TovixGDI/Colours.h>
#include <TovixGDI/Devices.h>
#include <TovixGDI/Fills.h>
#include <TovixGDI/RenderTargets.h>

namespace sheet {
namespace {

// Neither brush nor pen may be null, since DrawOnRenderContext dereferences both. A shape without
// an outline carries a CPenNone instead.
struct Shape {
    T2DCurve        outline;
    CPtr<CGDIBrush> brush;
    CPtr<CGDIPen>   pen;
};

// Every place is in the coordinates of the paper, not in pixels of a bitmap. Each road maps the
// paper to its own bitmap, so the same numbers serve both.
struct Postcard {
    CRect              paper;
    CPtr<CGDIBrush>    background;
    CRect              pictureBox;
    CPtr<CBitmap>      picture;
    T2DPolyCurve       pictureClip;
    std::vector<Shape> shapes;
    CString            text;
    CPoint             textStart;
    CGDIFont           font;
    CGDIBrush          textBrush;
};

T2DCurve MakeCircle(CPoint centre, int radius) {
    T2DCurve circle;
    circle.AppendEllipse(CSize(radius, radius), 0, 36000, centre, true);
    return circle;
}

// The star is built round the origin, because the turns are about the origin, and only then moved
// to its centre.
T2DCurve MakeStar(CPoint centre, int radius) {
    T2DCurve star;
    star.StartCurve({0, -radius});
    // StartCurve has set corner 0. The other nine follow in steps of 36 degrees, even ones on the
    // full radius and odd ones on half of it: with a radius of 36, corner 1 lies at 18 and corner
    // 2 at 36.
    for (int corner = 1; corner < 10; ++corner)
        star.AddLine(T2DLtRotate(corner * 3600).ApplyTo(CPoint(0, corner % 2 ? -radius / 2 : -radius)));
    star.AddClose();
    // The turn of 12 degrees has to come before the move; the other way round it would swing the
    // whole star about the origin of the page.
    star.Transform(T2DLtRotate(1200) + T2DLtTranslate(centre.x, centre.y));
    return star;
}

Postcard MakePostcard(const CRect& paper) {
    const auto at = [&](double x, double y) { return PointIn(paper, x, y); };

    Postcard card{
        .paper      = paper,
        .background = CGDIBrush::CreateLinearFillBrush(paper, RGB(255, 240, 208), RGB(208, 230, 246)),
        .pictureBox = CRect(paper.TopLeft() + CSize(20 * pixel, 16 * pixel), CSize(170 * pixel, 170 * pixel)),
        .text       = u"Greetings from the lake",
        .textStart  = at(0.07, 0.91),
        .font       = MakeFont(u"Liberation Serif", 32 * pixel, true),
        .textBrush  = CGDIBrush(ink)};
    card.picture = MakeLandscape(InPixels(card.pictureBox));
    // The box is 170 pixels square, so a radius of 85 touches all four of its sides.
    card.pictureClip.Add(MakeCircle(card.pictureBox.CenterPoint(), 85 * pixel));

    const auto addDisc = [&](CPoint centre, COLORREF colour) {
        card.shapes.push_back(
            {MakeCircle(centre, 42 * pixel), CGDIBrush::CreateSolidBrush(colour, 150), MakePtr<CPenNone>()});
    };
    // The centres are 0.15 of the paper's width apart and the discs 84 pixels across, so
    // neighbours overlap on paper narrower than 560 pixels.
    addDisc(at(0.54, 0.56), teal);
    addDisc(at(0.69, 0.56), coral);
    addDisc(at(0.84, 0.56), blue);

    const CPoint stamp = at(0.8, 0.2);
    const auto   glow  = MakePtr<CFillRadial>();
    glow->Clear();
    glow->Add(CRGBColour(white), 0);
    glow->Add(CRGBColour(gold), GradientEnd);
    glow->SetControls(stamp, stamp + CSize(24 * pixel, 0));
    card.shapes.push_back({MakeStar(stamp, 36 * pixel),
                           MakePtr<CGDIBrush>(glow.get(), CTransparency::GetNull()),
                           CGDIPen::CreateSolidPen(coral, 2 * pixel)});
    return card;
}

CPtr<CBitmap> DrawOnRenderContext(const Postcard& card) {
    CBitmapRC context;
    Require(context.Create(InPixels(card.paper), CBitmapRC::Depth32, card.paper),
            "there is no memory for a render context");
    {
        const CBrushSession brush(&context, *card.background);
        context.Rectangle(card.paper);
    }

    // The push needs its pop: a clip left on the stack would cut the discs, the star and the text
    // to the circle too.
    context.PushClipCurveArea(card.pictureClip);
    context.DrawBitmap(card.picture.get(), card.pictureBox);
    context.PopClipArea();

    for (const Shape& shape : card.shapes) {
        const CBrushSession brush(&context, *shape.brush);
        const CPenSession   pen(&context, *shape.pen);
        context.Curve(shape.outline);
    }

    const CFontSession  font(&context, card.font);
    const CBrushSession brush(&context, card.textBrush);
    context.TextOutW(card.textStart, card.text);

    // The drawing calls are not checked one by one; errors are asked for once, before the bitmap
    // is handed out.
    Require(!context.HadError(), "the postcard could not be drawn");
    return context.GetBitmap();
}

CPtr<CBitmap> DrawOnRenderTarget(const Postcard& card) {
    const CSize        pixels = InPixels(card.paper);
    BitmapRenderTarget target;
    Require(target.Create(pixels, BitmapRenderPixelFormat::Rgba, BitmapRenderBlendFormat::Opaque) ==
                BitmapRenderTarget::Success,
            "there is no memory for a render target");
    // Takes the paper to the bitmap, its top left corner to pixel 0, 0, so the calls below can use
    // the card's coordinates unchanged.
    target.SetViewTransform(T2DLtGeneral(CRect(CPoint(), pixels), card.paper));

    target.DrawRectangle(card.paper, card.background.get(), nullptr);

    target.PushClipArea(&card.pictureClip, {});
    target.DrawBitmap(card.picture.get(), card.pictureBox, nullptr, nullptr,
                      RenderTargetBitmapQuality::Bilinear);
    target.PopClipArea();

    for (const Shape& shape : card.shapes)
        target.DrawCurve(shape.outline, shape.brush.get(), shape.pen.get());

    target.DrawTextPos(card.textStart, card.text, {}, &card.textBrush, nullptr, &card.font, nullptr, 0,
                       false);
    return target.Detach(nullptr);
}

} // namespace

void DrawBothRoads(CRenderContext& page, const CRect& area) {
    const CRect body =
        DrawHeading(page, area, u"Two roads", u"Shapes, gradients, picture, text, clip and transparency");
    const auto cells = Split(body, 2, 1, 12 * pixel);

    const CRect left  = DrawCaption(page, cells[0], u"On a render context");
    const CRect right = DrawCaption(page, cells[1], u"On a render target");
    page.DrawBitmap(Once(left, [&] { return DrawOnRenderContext(MakePostcard(left)); }).get(), left);
    // The card is laid out for the left box here too, so both roads get the same coordinates; only
    // the finished bitmap goes to the right box.
    page.DrawBitmap(Once(right, [&] { return DrawOnRenderTarget(MakePostcard(left)); }).get(), right);
}

} // namespace sheet
