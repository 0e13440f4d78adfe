/*
 * Builds a page of test items and draws it through a render context, a render target or a
 * recorder. Make fills the item list, the opaque items first, and Render and Draw walk it in
 * order, so later items lie over earlier ones. Positions are written in points and scaled to
 * application units once, as an item is added; the bitmap functions append the inverse scale to
 * the caller's transform, which gives a pixel to the point. The state pushed for an item is undone
 * before the next one.
 */
#include "tests/support/MixedPage.h"

#include "src/colour/RGBColour.h"
#include "src/devices/BitmapRC.h"
#include "src/fills/Transparency.h"
#include "src/fills/pictures/FillBitmap.h"
#include "src/lines/LineStyleDashed.h"
#include "src/lines/LineStyleSolid.h"
#include "src/render/DrawingSessions.h"
#include "src/rendertarget/BitmapRenderTarget.h"
#include "src/rendertree/TreeRenderTarget.h"

#include <algorithm>

namespace test {

using namespace TovixGDI;
using Kernel::MakePtr;

namespace {

const T2DLtScale fromPoints(1000);

// To be applied once: a box already in units, such as that of a finished item, would grow a
// thousandfold again.
CRect InUnits(const CRect& box) { return fromPoints.ApplyTo(box, false); }

// Corners are in points. Whether the outline is closed matters later: Render sends closed ones to
// PolyPolygon and open ones to PolyPolyline.
T2DPolyPolygon Through(std::initializer_list<CPoint> corners, bool closed) {
    T2DArrayPoint points(corners.begin(), int(corners.size()));
    if (closed)
        points.AddClose();
    points.Transform(fromPoints);
    return points;
}

// Transforms apply from left to right: the centre goes to the origin, the turn happens there, and
// the centre goes back. Angles are in hundredths of a degree, so 20 becomes 2000. The box must be
// in the units of the drawing, as an item's box is.
T2DLtGeneral TurnAbout(const CRect& box, int degrees) {
    const CPoint centre = box.CenterPoint();
    return T2DLtTranslate(-centre.x, -centre.y) + T2DLtRotate(degrees * 100) +
           T2DLtTranslate(centre.x, centre.y);
}

// The height is negative, which by GDI custom asks for the height of the characters rather than of
// the line. A box from 112 to 136 points gives -24000.
CGDIFont FontOf(const MixedPage::Item& item) {
    CGDIFont font(u"DejaVu Sans", -item.box.Height());
    font.lfUnderline = item.underline;
    return font;
}

// The width of the box is not used in drawing, so callers pass boxes of no width. As with the
// other Add methods, the reference points into the vector and holds until the next item is added.
MixedPage::Item& AddText(MixedPage& page, const CRect& box, const CString& text,
                         Kernel::CPtr<const CGDIBrush> brush) {
    return page.items.emplace_back(MixedPage::Item{.text = text, .box = InUnits(box), .brush = brush});
}

void AddOpaqueItems(MixedPage& page) {
    page.AddBox({20, 20, 200, 70}, 0).brush =
        CGDIBrush::CreateLinearFillBrush(InUnits({20, 20, 200, 70}), RGB(250, 200, 0), RGB(0, 90, 200));
    // The reference is used up before the next item is added. Its box is in units by now, so the
    // gradient takes it without InUnits.
    MixedPage::Item& oval = page.AddOval({215, 15, 295, 75}, 0);
    oval.brush            = CGDIBrush::CreateLinearFillBrush(oval.box, RGB(0, 160, 60), RGB(240, 240, 255));
    oval.pen              = CGDIPen::CreateSolidPen(RGB(120, 0, 0), 2500);

    // The outline crosses itself and goes twice round its middle. Alternate filling leaves that
    // middle open at 305, winding fills it at 345.
    for (const int left : {305, 345}) // a star with a hole, and one without
        page.items.push_back(
            {.polygons = Through(
                 {{left + 20, 20}, {left + 34, 70}, {left - 2, 38}, {left + 42, 38}, {left + 6, 70}}, true),
             .brush   = CGDIBrush::CreateSolidBrush(RGB(200, 30, 90)),
             .winding = left > 305});

    CLineStyleDashed dashes(4000, 300, 200);
    dashes.SetFinishLineEnd(LineEnd::TriangularArrowFilled);
    const CFillSolid navy(RGB(0, 0, 110));
    page.items.push_back({.polygons = Through({{20, 95}, {120, 82}, {190, 100}}, false),
                          .pen      = MakePtr<CGDIPen>(&navy, &dashes)});
    // Closed but without a brush: it takes the polygon call, and what shows is the outline.
    page.items.push_back({.polygons = Through({{225, 125}, {255, 92}, {285, 125}}, true),
                          .pen      = CGDIPen::CreateSolidPen(RGB(0, 110, 110), 8000)});

    AddText(page, {20, 112, 20, 136}, u"Underlined", CGDIBrush::CreateSolidBrush(0)).underline = true;
    // The text box has no width, so the gradient gets its own box, 70 points across.
    AddText(page, {300, 95, 300, 125}, u"Hue",
            CGDIBrush::CreateLinearFillBrush(InUnits({300, 95, 370, 125}), RGB(255, 0, 0), RGB(0, 0, 255)))
        .underline = true;

    page.AddPicture({20, 150, 100, 210}, MixedPage::MakePicture(8));
    MixedPage::Item& turned = page.AddPicture({120, 155, 190, 205}, MixedPage::MakePicture(24));
    turned.transform        = TurnAbout(turned.box, 20);
    // The oval reaches from 145 down to 215 but the box ends at 190, so the result has a curved
    // top and a straight bottom.
    page.AddBox({200, 140, 290, 190}, RGB(250, 130, 0)).clip = MixedPage::Oval({210, 145, 280, 215});

    const auto tiles = MakePtr<CFillBitmap>();
    tiles->SetBitmapForFill(MixedPage::MakePicture(24));
    // Needs units, where AddOval takes points; both start from the same box, so the picture is
    // laid over the bounds of the oval.
    tiles->SetControlsForNonTiling(InUnits({305, 145, 385, 205}));
    page.AddOval({305, 145, 385, 205}, 0).brush = MakePtr<CGDIBrush>(tiles.get(), nullptr);

    // Runs under several of the translucent items, which thus blend with something dark as well as
    // with the paper.
    page.AddBox({20, 235, 380, 255}, RGB(40, 40, 40));
}

void AddTransparentItems(MixedPage& page) {
    page.AddOval({30, 195, 110, 270}, RGB(255, 0, 0), 128).pen =
        CGDIPen::CreateSolidPen(RGB(0, 0, 200), 6000);
    page.AddBox({90, 220, 160, 280}, RGB(0, 200, 0), 100);

    // Multiplying cannot lighten: white beneath turns into (255, 220, 0), and black stays black.
    CFillSolid yellow(RGB(255, 220, 0));
    yellow.SetBlendMode(Fill::Multiply);
    page.AddOval({70, 240, 140, 290}, 0).brush = MakePtr<CGDIBrush>(&yellow, nullptr);

    MixedPage::Item& soft = page.AddBox({165, 215, 245, 285}, RGB(130, 0, 220));
    soft.clip             = MixedPage::Oval({170, 215, 240, 285});
    // In units, so 8 points. Feathering goes with a clip; without one the value has no effect.
    soft.feather          = 8000;

    MixedPage::Item& veil = page.AddPicture({250, 215, 320, 275}, MixedPage::MakePicture(32));
    veil.transform        = TurnAbout(veil.box, -15);
    page.items.push_back({.polygons = Through({{150, 10}, {260, 60}, {330, 30}}, false),
                          .pen      = CGDIPen::CreateSolidPen(0, 7000, 120)});
    AddText(page, {328, 230, 328, 270}, u"Oh", CGDIBrush::CreateSolidBrush(RGB(0, 200, 255), 150));
    page.AddBox({120, 262, 200, 268}, RGB(0, 0, 0)); // over what has been flattened
}

} // namespace

// The opaque page is the beginning of the full one, item for item. The translucent items come last
// because they need something beneath them.
MixedPage MixedPage::Make(bool opaque) {
    MixedPage page;
    AddOpaqueItems(page);
    if (!opaque)
        AddTransparentItems(page);
    return page;
}

// Takes points and scales them itself, so a box in units must not be passed. The box {215, 15,
// 295, 75} gives radii of 40000 and 30000 about (255000, 45000); 36000 is the full turn in
// hundredths of a degree.
Kernel::CPtr<T2DPolyCurve> MixedPage::Oval(const CRect& inPoints) {
    const CRect box = InUnits(inPoints);
    T2DCurve    curve;
    curve.AppendEllipse(T2DDblSize(box.Width() / 2.0, box.Height() / 2.0), 0, 36000, box.CenterPoint(), true);
    const auto oval = MakePtr<T2DPolyCurve>();
    oval->Add(curve);
    return oval;
}

// The curve is enough for drawing; the box is kept for callers that fit a gradient or a turn to
// the item.
MixedPage::Item& MixedPage::AddOval(const CRect& box, COLORREF colour, BYTE opacity) {
    return items.emplace_back(
        Item{.curve = Oval(box), .box = InUnits(box), .brush = CGDIBrush::CreateSolidBrush(colour, opacity)});
}

MixedPage::Item& MixedPage::AddBox(const CRect& box, COLORREF colour, BYTE opacity) {
    return items.emplace_back(Item{.polygons = T2DArrayPoint(InUnits(box), true),
                                   .box      = InUnits(box),
                                   .brush    = CGDIBrush::CreateSolidBrush(colour, opacity)});
}

MixedPage::Item& MixedPage::AddPicture(const CRect& box, Kernel::CPtr<const CBitmap> picture) {
    return items.emplace_back(Item{.picture = picture, .box = InUnits(box)});
}

Kernel::CPtr<CLtBitmap> MixedPage::MakePicture(int bitsPerPixel) {
    const auto picture = MakePtr<CLtBitmap>(160, 120, bitsPerPixel, Kernel::ColourOrder::Bgr);
    if (bitsPerPixel == 8) {
        RGBQUAD colours[256];
        // Runs from (0, 255, 160) to (255, 0, 160), so neighbouring indices have similar colours.
        for (int i = 0; i < 256; ++i)
            colours[i] = TovixPixels::ToQuad(RGB(i, 255 - i, 160));
        picture->SetPalette(colours, 256, 0);
    }
    const TovixPixels::View view = picture->GetView();
    for (int y = 0; y < view.height; ++y)
        for (int x = 0; x < view.width; ++x) {
            // Stored as blue, green, red, alpha. Green is 250 in the top left 50 by 40 pixels,
            // which makes a flipped picture recognisable. Alpha is 0 up to x = 33, rises by 3 a
            // pixel, and is 255 from x = 119.
            const BYTE pixel[] = {BYTE(x + y / 2), BYTE(x < 50 && y < 40 ? 250 : 2 * y), BYTE(240 - x),
                                  BYTE(std::clamp(3 * x - 100, 0, 255))};
            // Copies the first 1, 3 or 4 bytes. With 8 bits the blue value thus serves as palette
            // index, at most 159 + 59 = 218.
            std::copy_n(pixel, bitsPerPixel / 8, view.Row(y) + x * bitsPerPixel / 8);
        }
    picture->SetTransparent(bitsPerPixel == 32);
    return picture;
}

void MixedPage::Render(CRenderContext* context) {
    for (const Item& item : items) {
        // Asked before anything is pushed for the item, so leaving here keeps the stacks balanced.
        if (context->AbortDraw())
            return;
        // Made before the clip, so the clip is placed under the item's transform and is undone
        // before it.
        const CTransformSession        placed(context, item.transform);
        // Declared ahead of the session that gets its address, and so outlives it.
        const ClipParameters           parameters(nullptr, item.feather, ALTERNATE);
        std::optional<ClipAreaSession> clipped;
        if (item.clip)
            clipped.emplace(*context, *item.clip, &parameters);
        // Set for each item, or the winding star would pass its mode on to what follows.
        context->SetPolyFillMode(item.winding ? WINDING : ALTERNATE);
        // Pushed even when null, so that the two pops below match for every item.
        context->PushBrush(item.brush.get());
        context->PushPen(item.pen.get());
        if (item.picture) {
            context->DrawBitmap(item.picture.get(), item.box);
        } else if (!item.text.empty()) {
            const CFontSession font(context, FontOf(item));
            context->TextOutW(CPoint(item.box.left, item.box.bottom), item.text);
        } else if (item.curve) {
            context->PolyCurve(*item.curve);
        } else if (item.polygons.IsClosed()) {
            context->PolyPolygon(item.polygons);
        } else {
            context->PolyPolyline(item.polygons);
        }
        context->PopPen();
        context->PopBrush();
    }
}

// Sets no view transform; the caller does that first. The pushes are undone by hand here, so a
// return from inside the loop would leave the target unbalanced.
void MixedPage::Draw(IRenderTarget& target) const {
    if (distortion)
        target.PushDistortion(distortion);
    for (const Item& item : items) {
        const CGDIBrush* const brush = item.brush.get();
        const CGDIPen* const   pen   = item.pen.get();
        target.PushWorldTransform(item.transform);
        if (item.clip)
            target.PushClipArea(item.clip.get(), {.featherWidth = item.feather});
        target.SetPolygonFillMode(item.winding ? RenderTargetFillMode::Winding
                                               : RenderTargetFillMode::Alternate);
        if (item.picture) {
            target.DrawBitmap(item.picture.get(), item.box, brush, nullptr,
                              RenderTargetBitmapQuality::Bilinear);
        } else if (!item.text.empty()) {
            const CGDIFont font = FontOf(item);
            target.DrawTextPos(CPoint(item.box.left, item.box.bottom), item.text, {}, brush, pen, &font,
                               nullptr, TextAlign::Baseline | TextAlign::Left, false);
        } else if (item.curve) {
            target.DrawPolyCurve(item.curve.get(), brush, pen);
        } else {
            // One call serves closed and open outlines, told apart by the flag, where Render needs
            // two.
            target.DrawPolyPolygon(item.polygons.points, item.polygons.counts, item.polygons.IsClosed(),
                                   brush, pen);
        }
        if (item.clip)
            target.PopClipArea();
        target.PopWorldTransform();
    }
    if (distortion)
        target.PopDistortion();
}

Kernel::CPtr<CBitmap> MixedPage::DrawInContext(const T2DLtGeneral& view) {
    CBitmapRC context;
    context.Create(points, CBitmapRC::Depth32);
    // The view works in application units and comes first: a shift by 10000 moves the page by 10
    // pixels.
    context.SetViewTransform(view + fromPoints.GetInverse());
    context.Render(this);
    return context.DetachBitmap();
}

Kernel::CPtr<CBitmap> MixedPage::DrawInTarget(const T2DLtGeneral& view) const {
    BitmapRenderTarget target;
    target.Create(points, BitmapRenderPixelFormat::Rgba, BitmapRenderBlendFormat::Opaque);
    target.Clear(CRGBColour(RGB(255, 255, 255)));
    target.SetViewTransform(view + fromPoints.GetInverse());
    Draw(target);
    const auto bitmap = target.Detach(nullptr);
    bitmap->SetTransparent(false);
    return bitmap;
}

Kernel::CPtr<RenderTree> MixedPage::Record(const T2DLtGeneral& world) const {
    TreeRenderTarget recorder;
    recorder.BeginDraw();
    // An inch has 72 points, hence 72000 units, and 96 pixels. The paper becomes 533.3 by 400
    // pixels, rounded up to 534 for the clip.
    recorder.SetViewTransform(T2DLtScale(96. / 72000));
    recorder.SetDeviceClipRect({0, 0, 534, 400});
    // Lies outside the transforms of the items, so an item is first turned in its place and then
    // moved with the page.
    recorder.PushWorldTransform(world);
    Draw(recorder);
    recorder.PopWorldTransform();
    recorder.EndDraw();
    return recorder.GetTree();
}

} // namespace test
