// Picking colours, capturing curves, wire frames
#include "platform/gdi/DeviceContext.h"
#include "platform/gdi/Metafile.h"
#include "platform/geometry/Fit.h"
#include "platform/geometry/Line.h"
#include "src/colour/CMYKColour.h"
#include "src/colour/ColourAttributes.h"
#include "src/colour/DrawModes.h"
#include "src/fills/meshes/WarpMesh.h"
#include "src/lines/OutlineGenerator.h"
#include "src/render/DrawingSessions.h"
#include "tests/devices/Canvas.h"
#include "tests/rendertarget/Target.h"
#include "tests/support/LineKinds.h"
#include "tests/support/MixedPage.h"
#include "tests/support/PageMeasure.h"

#include <TovixGDI/Fills.h>
#include <TovixGDI/Screens.h>

#include <cairo.h>

#include <algorithm>
#include <random>
#include <set>

using namespace test;
using Kernel::MakePtr;

namespace {

// Checks the contexts that do something other than paint a page: CColourRC collects the colours
// under a point, CVectorRC collects shapes as curves, and CWireFrameRC draws outlines. The fitting
// and splitting of lines are tested in between. Most picking and capturing tests send the same
// drawing to the tested context and to a bitmap, or replay the captured curves, and then compare
// pixels. The scale declared here takes page units to pixels, a thousand to one, and is added
// after other transforms.
const T2DLtScale toPixels(1. / 1000);

// ---- Picking

TEST(Picking, AgreesWithTheDrawnPage) {
    MixedPage page = MixedPage::Make();
    // Items with any other blend mode are taken out, so the comparison covers normal blending
    // alone.
    std::erase_if(page.items,
                  [](const auto& item) { return item.brush && item.brush->GetBlendMode() != Fill::Normal; });
    // A box across the top with a translucent colour and a linear fade, so the picker has to
    // combine both kinds of transparency at a point.
    MixedPage::Item&    fading = page.AddBox({10, 10, 390, 60}, 0);
    CTransparencyLinear ramp;
    ramp.SetDefaultControls(fading.box);
    const CFillSolid veil(Translucent(RGB(90, 0, 160), 170));
    fading.brush     = MakePtr<CGDIBrush>(&veil, &ramp);
    const auto drawn = page.DrawInContext();

    CColourRC picker;
    // Without a rectangle and a target there is no stack yet; the loop below may rely on one
    // because both have been set.
    EXPECT_FALSE(picker.GetColourStack());
    picker.SetRect({{}, MixedPage::points});
    picker.SetViewTransform(toPixels);
    std::mt19937 random(2);
    int          layers = 0;
    for (int i = 0; i < 500; ++i) {
        const CPoint at(random() % 400, random() % 300);
        picker.SetTarget(at);
        // The page is rendered again for each point, as the picker gathers the layers under one
        // target at a time.
        picker.Render(&page);
        const CPickedColourStack& stack  = *picker.GetColourStack();
        // The two sides hold red and blue in opposite order, so one is swapped before the channels
        // are compared.
        const DWORD               picked = SwapRedAndBlue(stack.GetBlendedRGB()->GetRGB()),
                    seen                 = PixelAt(*drawn, at.x, at.y);
        // Allows a rounding error of 2 for each layer: three layers may differ by 6, while an
        // empty stack has to match the paper exactly.
        for (const int shift : {0, 8, 16})
            ASSERT_NEAR(picked >> shift & 255, seen >> shift & 255, 2 * stack.GetSize())
                << at.x << " " << at.y;
        layers += stack.GetSize();
    }
    // Shows that the points did hit something, more than one layer for every two points; on bare
    // paper the comparison would mean little.
    EXPECT_GT(layers, 250);
}

TEST(Picking, KeepsSpotColoursAndInks) {
    CColourRC picker;
    picker.SetRect({0, 0, 100, 100});
    picker.SetTarget({12, 70});
    CPickedColourStack& stack = *picker.GetColourStack();
    // With a target but nothing drawn, the blend is no ink at all.
    EXPECT_EQ(stack.GetBlended()->GetCMYK(), 0u);

    CCMYKColour spot(0x10204000, u"House blue");
    spot.SetIsSpotColour(true);
    const CBrushSession ink(&picker, &spot);
    const CFontSession  font(&picker, CGDIFont(u"DejaVu Sans", -80));
    // The leading space pushes the letter off the target, so nothing is picked. Without it the
    // stem covers 12, 70, which shows that the letter's shape counts and not its box.
    picker.TextOutW(CPoint(0, 90), u" I");
    EXPECT_EQ(stack.GetSize(), 0);
    picker.TextOutW(CPoint(0, 90), u"I");
    EXPECT_EQ(stack.GetBlended()->GetColourName(), u"House blue");

    // Both ends of the gradient have the same black, so the colour at the target does not depend
    // on the position.
    CFillLinear black;
    black.Clear();
    black.Add(CCMYKColour(0x000000C8), 0);
    black.Add(CCMYKColour(0x000000C8), GradientEnd);
    const CTransparencyFlat half(128);
    Paint(picker, {0, 0, 100, 100}, &black, &half);

    // Taken before the target moves: that empties the live stack, while the copy must keep its two
    // layers.
    const CPickedColourStack copy = stack;
    picker.SetTarget({0, 0});
    // An index past the end or below zero gives null.
    EXPECT_FALSE(stack.GetAt(0) || copy.GetAt(-1));
    ASSERT_EQ(copy.GetSize(), 2);
    EXPECT_EQ(copy.GetAt(1)->GetOpacity(), 128);
    // Half of the spot colour's 0x10, 0x20 and 0x40 gives 8, 16 and 32, and half of the black's
    // 0xC8 gives 100. The bytes keep the order in which the colours were written.
    const DWORD mixed = copy.GetBlended()->GetUntintedKYMC();
    for (const auto& [shift, level] : {std::pair{24, 8}, {16, 16}, {8, 32}, {0, 100}})
        EXPECT_NEAR(mixed >> shift & 255, level, 1);
}

// Draws one square into a bitmap and into the picker under the same pushed change, and expects the
// same colour from both.
TEST(Picking, SolidColoursArePickedAsShown) {
    CRGBColour spot(RGB(0, 120, 60));
    spot.SetIsSpotColour(true);
    spot.SetName(u"House green");
    const CRGBColour        plain(RGB(0, 200, 0)), blue(RGB(0, 0, 255));
    const CDrawModeMono     greys;
    const CColourAttributes brighter(60, 0);
    const struct {
        const char*                          what;
        // True where a spot colour is still a spot colour after the change: lightening keeps it,
        // darkening and recolouring do not.
        bool                                 staysItself; // a spot colour
        std::function<void(CRenderContext&)> push;
    } cases[] = {{"nothing", true, [](CRenderContext&) {}},
                 {"lighter", true, [](CRenderContext& on) { on.PushShade(40); }},
                 {"darker", false, [](CRenderContext& on) { on.PushShade(-40); }},
                 {"recoloured", false, [&](CRenderContext& on) { on.PushReColour(&blue); }},
                 {"brighter", false, [&](CRenderContext& on) { on.PushColourAttributes(&brighter); }},
                 {"grey", false, [&](CRenderContext& on) { on.PushDrawMode(&greys); }}};
    for (const auto& [what, staysItself, push] : cases)
        for (const CRGBColour& colour : {plain, spot}) {
            SCOPED_TRACE(what);
            // New contexts for each case, so what push puts on them need not be popped.
            CBitmapRC page;
            page.Create(CSize(10, 10), CBitmapRC::Depth32);
            CColourRC picker;
            picker.SetRect({0, 0, 10, 10});
            picker.SetTarget({5, 5});
            for (CRenderContext* context :
                 {static_cast<CRenderContext*>(&page), static_cast<CRenderContext*>(&picker)}) {
                push(*context);
                const CBrushSession brush(context, &colour);
                context->Rectangle({0, 0, 10, 10});
            }
            const CPickedColourStack& stack = *picker.GetColourStack();
            ASSERT_EQ(stack.GetSize(), 1);
            const auto picked = stack.GetBlendedRGB();
            // The mask drops the top byte, which is not part of the colour.
            EXPECT_EQ(SwapRedAndBlue(picked->GetRGB()), PixelAt(*page.GetBitmap(), 5, 5) & 0xFFFFFF);
            // A plain colour must not turn into a spot colour in any case, hence the second
            // condition.
            EXPECT_EQ(stack.GetAt(0)->GetColour()->IsSpotColour(), staysItself && colour.IsSpotColour());
        }
}

// ---- Fitting

double FurthestFrom(const T2DArrayPoint& polygon, const T2DArrayPoint& points) {
    // Measures one way: for each point the nearest place on the polygon, then the largest of
    // these. For a line from 0, 0 to 100, 0 and the points 50, 30 and 50, 10 the answer is 30. No
    // points give 0.
    double furthest = 0;
    for (const CPoint point : points) {
        // A single point has no segment for the loop to measure, so its distance is taken
        // directly.
        double nearest = polygon.size() == 1 ? T2DDblPoint(point).Distance(polygon[0]) : 1e300;
        // Joins neighbours in the list and does not close the polygon; a closed shape has to
        // repeat its first point.
        for (size_t i = 1; i < polygon.size(); ++i)
            nearest = std::min(nearest, T2DStraightLine(polygon[i - 1], polygon[i]).SegmentDistance(point));
        furthest = std::max(furthest, nearest);
    }
    return furthest;
}

TEST(FittingHostile, StaysWithinTheTolerance) {
    std::mt19937 random(4);
    for (int round = 0; round < 200; ++round) {
        T2DArrayPoint walk;
        double        angle = 0;
        // Lengths run from 1 to 50 points, so a lone point and a single segment are tried as well.
        for (CPoint at; walk.size() < 1u + round % 50;) {
            walk.push_back(at);
            // Turns between -40 and 59 steps, so the walk tends to curl one way. About one turn in
            // ten is sharper.
            angle += (int(random() % 100) - 40) * (random() % 10 ? 0.008 : 0.06);
            // About one step in seven is either 0, which repeats the point, or a jump of 40'000;
            // the rest are below 3000.
            const double step = random() % 7 ? random() % 3000 : random() % 2 * 40'000;
            at.Offset(int(step * std::cos(angle)), int(step * std::sin(angle)));
        }
        T2DCurve curve;
        T2DGeometry::FitCurve(&curve, walk, round % 2, 250);
        // FitCurve was told to close the odd rounds itself. The walk gets its closing point
        // afterwards, so that the measurement includes the last side.
        if (round % 2)
            walk.AddClose();
        // Both directions are needed: the first finds a curve that strays from the walk, the
        // second one that skips part of it.
        ASSERT_LE(FurthestFrom(walk, curve.GetPoints()), 250) << round;
        ASSERT_LE(FurthestFrom(curve.GetPoints(), walk), 250) << round;

        T2DArrayPoint thin = walk;
        T2DGeometry::Thin(&thin, nullptr, 250);
        // The small excess over 250 leaves room for rounding.
        ASSERT_LE(FurthestFrom(thin, walk), 250.001) << round;
        // Thinning may drop points in the middle, but the two ends have to stay.
        ASSERT_TRUE(thin.front() == walk.front() && thin.back() == walk.back()) << round;
    }
}

TEST(Fitting, ACircleNeedsFewPointsAndASpikeItsTip) {
    T2DPolyPolygon shapes;
    shapes.points.AppendEllipse({0, 0, 200'000, 200'000}, 10'000);
    // The ellipse went into the points alone, so its count is entered by hand before another shape
    // is added.
    shapes.counts = {int(shapes.points.size())};
    // The point at 50 lies on the way and may go. The one at 100 is the tip of a spike that turns
    // back to 70; it lies on the same line but must stay, which leaves 4 of 5.
    shapes += T2DPolyPolygon(Path({{0, 0}, {50, 0}, {100, 0}, {70, 0}, {70, 70}}));
    T2DGeometry::Thin(&shapes.points, &shapes.counts, 10);
    EXPECT_LE(shapes.counts[0], 320); // chords that leave the circle by ten units are 225 in number
    EXPECT_EQ(shapes.counts[1], 4);
}

TEST(Fitting, CirclesComeBackAsFewCubicsAndBoxesAsLines) {
    T2DCurve curve;
    for (const int radius : {10, 72, 700})
        for (const double flatness : {25, 250}) {
            T2DPolyPolygon circle;
            // The circle is flattened first, coarsely or finely, so the fit has to find the arcs
            // again from a polygon.
            MixedPage::Oval({0, 0, 2 * radius, 2 * radius})->ExpandAdaptive(&circle, flatness);
            T2DGeometry::FitCurve(&curve, circle.points, true, 800);
            // One starting point and three more for each cubic, so at most eight cubics or 25
            // points.
            EXPECT_LE(curve.points.size(), 1 + 3 * 8u) << radius;
        }
    const T2DArrayPoint box({0, 0, 9000, 5000}, true);
    // Reuses the curve of the last circle, so the equality also shows that FitCurve replaces what
    // was there.
    T2DGeometry::FitCurve(&curve, box, true, 800);
    EXPECT_EQ(curve.points, box);
}

TEST(Fitting, SplitLinesKeepOrderAndDirection) {
    T2DPolyPolygon frame(CRect(0, 0, 100, 100)), pieces;
    // Under the even-odd rule the inner square is a hole.
    frame += CRect(40, 40, 60, 60);
    T2DGeometricLineOperations::Split(Path({{120, 50}, {10, 50}, {10, -20}}), frame, T2DFill::EvenOdd,
                                      &pieces);
    // The line enters at 100, leaves at the hole's edge 60, comes back in at 40, turns at 10 and
    // ends at the upper edge. The pieces run the way the line was drawn and keep its corner.
    EXPECT_EQ(pieces.points, Path({{100, 50}, {60, 50}, {40, 50}, {10, 50}, {10, 0}}));
    EXPECT_EQ(pieces.counts, (CArray<int>{2, 3}));
}

// ---- Capturing

Kernel::CPtr<CLtBitmap> FillWithCairo(const CVectorRC& captured) {
    // Paints captured curves with a second, independent renderer, so that faults shared by capture
    // and drawing do not cancel out. It expects page units and returns 400 by 300 pixels.
    const auto bitmap  = MakePtr<CLtBitmap>(400, 300, 32, Kernel::ColourOrder::Bgr);
    const auto surface = cairo_image_surface_create(CAIRO_FORMAT_RGB24, 400, 300);
    const auto cairo   = cairo_create(surface);
    cairo_set_source_rgb(cairo, 1, 1, 1);
    cairo_paint(cairo);
    cairo_scale(cairo, 1. / 1000, 1. / 1000);
    // index walks the attributes in step with the shapes, so the two lists must be equally long;
    // at() throws if the attributes run out.
    for (int index = 0; const auto& shape : captured.GetPolyPolyCurve().curves) {
        for (const T2DCurve& curve : shape->curves) {
            // Leaves no current point, so cairo takes the first cairo_line_to of the curve as a
            // move.
            cairo_new_sub_path(cairo);
            // A control point starts a cubic and uses up three points: two are skipped in the body
            // and the third by the loop.
            for (const CPoint* p = curve.points.data(); p != curve.points.data() + curve.points.size(); ++p)
                if (curve.IsControl(int(p - curve.points.data())))
                    cairo_curve_to(cairo, p[0].x, p[0].y, p[1].x, p[1].y, p[2].x, p[2].y), p += 2;
                else
                    cairo_line_to(cairo, p->x, p->y);
        }
        const auto&    paint = *captured.GetPolyCurveAtts().at(index++);
        // A shape with a real pen is stroked and the others are filled; none gets both.
        const bool     line  = paint.pen && !paint.pen->IsNone();
        // Reduces a fill to one colour, which is enough for the solid colours drawn here.
        const COLORREF rgb =
            (line ? paint.pen->GetFill() : paint.brush->GetFill())->GetLastColour()->GetRGB();
        cairo_set_source_rgb(cairo, RedOf(rgb) / 255., GreenOf(rgb) / 255., BlueOf(rgb) / 255.);
        cairo_set_line_width(cairo, line ? paint.pen->GetLineStyle()->GetWidth() : 0);
        line ? cairo_stroke(cairo) : cairo_fill(cairo);
    }
    cairo_destroy(cairo);
    // A row is 400 pixels of 4 bytes, 1600 in all. The copy has to be made before the surface is
    // destroyed, as the surface owns the data.
    for (int y = 0; y < 300; ++y)
        std::copy_n(cairo_image_surface_get_data(surface) + 1600 * y, 1600, bitmap->GetView().Row(y));
    cairo_surface_destroy(surface);
    return bitmap;
}

// Takes any context, so that the capture and the bitmap receive exactly the same calls.
void DrawClippedAndBent(CRenderContext& context) {
    // Set before the clips, so these are turned along with the shapes.
    const CTransformSession turned(&context, T2DLtRotate(-800) + T2DLtTranslate(30'000, -20'000));
    const CBrushSession     green(&context, RGB(0, 140, 70));
    {
        // The inner block ends both clips before the bent part begins. Together they keep what
        // lies inside the oval and below 25'000.
        const ClipAreaSession oval(context, *MixedPage::Oval({10, 10, 230, 150}), nullptr);
        const ClipAreaSession box(context, T2DArrayPoint({0, 25'000, 400'000, 300'000}, true));
        const CFontSession    font(&context, CGDIFont(u"DejaVu Sans", -70'000));
        context.Rectangle({0, 0, 60'000, 200'000});
        context.Ellipse({150'000, 90'000, 260'000, 170'000});
        // Lies wholly to the right of the oval and should leave nothing behind.
        context.Ellipse({300'000, 0, 360'000, 50'000});
        context.TextOutW(CPoint(70'000, 85'000), u"Bags");
        const CPenSession pen(&context, RGB(0, 0, 200), 1500.);
        context.LineTo(100'000, 0, 110'000, 200'000);
    }
    const auto arch = MakePtr<CWarpMesh>();
    arch->SetFromT2DEnvelopeStyle(1);
    // The mesh covers somewhat more than the rectangle drawn at the end, so the whole rectangle is
    // bent.
    arch->SetSrcBBox({20'000, 180'000, 340'000, 260'000});
    // Cuts the rectangle's right end, which reaches 330'000, at 300'000.
    const ClipAreaSession left(context, T2DArrayPoint({0, 0, 300'000, 300'000}, true));
    const CMeshSession    bent(&context, arch.get());
    const CPenSession     pen(&context, RGB(200, 0, 0), 8000.);
    context.Rectangle({30'000, 190'000, 330'000, 250'000});
}

TEST(Capture, ShowsTheDrawnPage) {
    const T2DLtGeneral view = T2DLtScale(0.9) + T2DLtTranslate(15'000, 10'000);
    CVectorRC          captured;
    captured.SetViewTransform(view);
    DrawClippedAndBent(captured);
    // One set of attributes for each shape, which FillWithCairo counts on.
    ASSERT_EQ(captured.GetPolyCurveAtts().size(), captured.GetPolyPolyCurve().curves.size());

    CBitmapRC direct;
    direct.Create(MixedPage::points, CBitmapRC::Depth32);
    direct.Clear(0xFFFFFF);
    // The bitmap needs the step to pixels in its view; for the capture, FillWithCairo does that
    // scaling later.
    direct.SetViewTransform(view + toPixels);
    DrawClippedAndBent(direct);
    const auto filled = FillWithCairo(captured);
    ShowOpaque(*filled, "captured");
    // Two renderers smooth edges differently, so a small share of differing pixels is accepted.
    EXPECT_LT(WrongPixels(*filled, *direct.GetBitmap()), 0.05);
}

TEST(Capture, KeepsCurvesThatNeedNoCuttingAndDropsWhatIsOutside) {
    CVectorRC               context;
    const CBrushSession     ink(&context, RGB(0, 0, 0));
    // The clip is set before the shift and stays at 100'000 to 200'000, while the ovals drawn
    // later move right by 100'000.
    const ClipAreaSession   clip(context, T2DArrayPoint({100'000, 0, 200'000, 100'000}, true));
    const CTransformSession moved(&context, T2DLtTranslate(100'000, 0));
    const auto              inside = MixedPage::Oval({10, 10, 90, 90});
    // Lands at 210'000 to 290'000, outside the clip, and is dropped; the next one lands at 110'000
    // to 190'000 and is kept.
    context.PolyCurve(*MixedPage::Oval({110, 10, 190, 90}));
    context.PolyCurve(*inside);
    ASSERT_EQ(context.GetPolyCurveAtts().size(), 1u);
    // Captured curves already include the transform, so the original gets it too. Equality then
    // means that the curve was neither flattened nor cut.
    inside->Transform(context.GetCurrentTransform());
    EXPECT_EQ(context.GetPolyPolyCurve().GetAt(0)->curves, inside->curves);
    context.Reset();
    EXPECT_TRUE(context.GetPolyCurveAtts().empty() && context.GetPolyPolyCurve().curves.empty());
}

TEST(Capture, TextKeepsItsShapeWhereAClipCutsOrBendsIt) {
    const auto round = MixedPage::Oval({10, 10, 110, 80});
    const auto arch  = MakePtr<CWarpMesh>();
    arch->SetFromT2DEnvelopeStyle(1);
    arch->SetSrcBBox({0, 0, 120'000, 90'000});
    // Writes six lines of text from 20'000 to 70'000, enough for the oval's edge to cut through
    // letters.
    const auto write = [](CRenderContext& context) {
        const CFontSession  font(&context, CGDIFont(u"DejaVu Sans", -8000));
        const CBrushSession ink(&context, RGB(0, 0, 0));
        for (int y = 20'000; y < 80'000; y += 10'000)
            context.TextOutW(CPoint(15'000, y), u"Bags of quick boxes");
    };
    for (const bool bent : {false, true}) {
        CVectorRC captured;
        CBitmapRC direct, again;
        for (CBitmapRC* page : {&direct, &again}) {
            // Shows 120'000 by 90'000 units on 480 by 360 pixels, four pixels to a thousand units,
            // so that small letters are large enough to compare.
            page->Create(CSize(480, 360), CBitmapRC::Depth32, {0, 0, 120'000, 90'000});
            page->Clear(0xFFFFFF);
        }
        for (CRenderContext* context :
             {static_cast<CRenderContext*>(&captured), static_cast<CRenderContext*>(&direct)}) {
            const ClipAreaSession clip(*context, *round, nullptr);
            // A null mesh stands for the straight case.
            const CMeshSession    mesh(context, bent ? arch.get() : nullptr);
            write(*context);
        }
        const FillModeSession winding(again, WINDING);
        const CBrushSession   ink(&again, RGB(0, 0, 0));
        // The capture is already clipped and bent, so it is replayed here without clip or mesh.
        for (const auto& shape : captured.GetPolyPolyCurve().curves)
            again.PolyCurve(*shape);
        ShowOpaque(*again.GetBitmap(), bent ? "captured-text-bent" : "captured-text");

        int64_t all = 0, stray = 0;
        for (int i = 0; i < 480 * 360; ++i) {
            // One channel is enough for black on white.
            const int a = PixelAt(*direct.GetBitmap(), i % 480, i / 480) & 255,
                      b = PixelAt(*again.GetBitmap(), i % 480, i / 480) & 255;
            // Differences are weighed against the ink of the direct drawing, not against the
            // mostly white page, where they would look small. If nothing was drawn, the division
            // by zero gives no number below the limit and the test fails.
            all += 255 - a;
            stray += std::abs(a - b);
        }
        EXPECT_LT(double(stray) / double(all), 0.04) << bent;
    }
}

TEST(Capture, PicturesAndBentFillsBecomePictureFills) {
    const CRect box(0, 0, 500'000, 400'000);
    // The argument turns strokes off, which the check on the number of shapes below relies on.
    CVectorRC   context(false);
    const auto  lastPicture = [&] {
        // The cast to a reference throws if the last shape is not filled with a picture, so the
        // test fails there.
        return dynamic_cast<const CFillBitmap&>(*context.GetPolyCurveAtts().back()->brush->GetFill())
            .GetBitmapForFill();
    };
    // Pairs the depth that goes in with the one kept: 4 becomes 8, 16 becomes 24 and 48 becomes
    // 32, while 24 and 40 stay.
    for (const auto& [depth, kept] : {std::pair{4, 8}, {16, 24}, {24, 24}, {48, 32}, {40, 40}}) {
        const bool      inks = depth == 40; // and alpha
        const CLtBitmap picture(6, 6, depth, inks ? Kernel::ColourOrder::Cmyk : Kernel::ColourOrder::Bgr);
        context.DrawBitmap(&picture, box);
        EXPECT_EQ(lastPicture()->GetBitsPerPixel(), kept);
    }

    const auto arch = MakePtr<CWarpMesh>();
    arch->SetFromT2DEnvelopeStyle(1);
    arch->SetSrcBBox(box);
    // Bends the ramp together with the outline, so it can no longer be kept as a plain gradient.
    arch->SetWarpFill(true);
    context.Reset();
    const CMeshSession  bent(&context, arch.get());
    const CPenSession   pen(&context, RGB(0, 0, 0), 900.);
    const CBrushSession ramp(&context, *CGDIBrush::CreateLinearFillBrush(box, 0, 0xFFFFFF));
    context.Rectangle(box);
    ASSERT_EQ(context.GetPolyCurveAtts().size(), 1u) << "no strokes were asked for";
    // The bent ramp was turned into a picture about 1024 pixels wide, whatever the size of the box
    // in page units.
    EXPECT_NEAR(lastPicture()->Width(), 1024, 100);
}

TEST(Capture, AMetafileBecomesItsShapesAndMarksAreLeftOut) {
    const auto dc = TovixDC::RecordWmf({0, 0, 100, 100});
    dc->SetWindowExt({100, 100});
    // Without a pen the triangle is a fill alone and gives a single shape.
    dc->SelectStockObject(NULL_PEN);
    const CPoint triangle[] = {{10, 10}, {90, 10}, {50, 60}};
    dc->Polygon(triangle, 3);
    const MetafileHandle picture = TovixDC::FinishWmf(*dc);
    const CRect          box(0, 0, 100'000, 100'000);

    CVectorRC context;
    context.SetPicMode(RC_PicMode::Whole);
    // A mark that the capture should leave out; if it were kept, the count below would be 2.
    context.SurfaceRectangle(box);
    context.PlayMetaFile(picture, box);
    ASSERT_EQ(context.GetPolyCurveAtts().size(), 1u);
    // The metafile's 100 units are stretched over 100'000, so the triangle from 10, 10 to 90, 60
    // grows a thousandfold.
    EXPECT_EQ(context.GetPolyPolyCurve().GetAt(0)->GetBBox(), CRect(10'000, 10'000, 90'000, 60'000));

    context.Reset();
    // In this mode the metafile is not played; its place is captured as one shape without a fill.
    context.SetPicMode(RC_PicMode::Box);
    context.PlayMetaFile(picture, box);
    ASSERT_EQ(context.GetPolyCurveAtts().size(), 1u);
    EXPECT_TRUE(context.GetPolyCurveAtts()[0]->brush->IsNone()) << "the box, without its cross";
}

// ---- Wire frames

TEST(WireFrame, ShowsOutlinesAndHowLinesAreBuilt) {
    const auto offset = MakePtr<CLineStyleSolid>(1000), plain = MakePtr<CLineStyleSolid>(9000);
    offset->SetOffset(9000);
    const auto swelling = MakeSwellingLine(20'000);
    swelling->SetJoinStyle(CLineStyle::Join_Rounded);
    const auto edge = MakeInkStroke(20'000);
    edge->SetAddInner(false);
    const struct {
        Kernel::CPtr<CLineStyle> line;
        // Chooses whether the square is sent as a curve or as a polygon, which are separate calls
        // of the context.
        bool                     curved;
        std::set<DWORD>          colours; // as 0xRRGGBB
        // A lower bound for the pixels in the cell that are not white, so that a missing outline
        // is noticed even when the colours occur.
        int                      leastPixels;
    } cases[] = {{plain, true, {0}, 150},
                 {plain, false, {0}, 150},
                 {swelling, true, {0x10DE20, 0xFF0000}, 400},
                 {MakeInkStroke(20'000), true, {0}, 450},
                 {MakeInkStroke<CStroke_SprayBrush>(20'000), true, {0}, 450},
                 {edge, true, {0xFF0000}, 300},
                 {offset, false, {0, 0x00C8FF, 0xDC4BFF}, 700}};

    CWireFrameRC wires;
    // One cell of 100 pixels for each case and a last one for the picture.
    wires.SetRect({0, 0, 100 * std::size(cases) + 100, 100});
    wires.Erase({0, 0, 9999, 100});
    // A fill is set although a wire frame should not show it; the white centre checked below
    // depends on that.
    const CBrushSession fill(&wires, RGB(1, 2, 3));
    for (int left = 0; const auto& [line, curved, colours, leastPixels] : cases) {
        // Scales first and then shifts by whole pixels, so each case lands in its own cell.
        wires.SetViewTransform(toPixels + T2DLtTranslate(left, 0));
        const CPenSession pen(&wires, CGDIPen(CFillSolid::GetStockBlack(), line.get()));
        const CRect       box(20'000, 20'000, 80'000, 80'000);
        T2DPolyCurve      curves;
        curves.AddRect(box);
        curved ? wires.PolyCurve(curves) : wires.PolyPolygon(box);

        std::multiset<DWORD> seen;
        for (int i = 0; i < 100 * 100; ++i)
            seen.insert(ColourAt(wires, left + i % 100, i / 100));
        // Erasing by value removes every white pixel from the set, not just one of them.
        seen.erase(0xFFFFFF);
        EXPECT_GE(std::ssize(seen), leastPixels) << left;
        for (const DWORD colour : colours)
            EXPECT_TRUE(seen.contains(colour)) << left << " " << colour;
        EXPECT_EQ(ColourAt(wires, left + 50, 50), 0xFFFFFFu);
        left += 100;
    }
    // The view still belongs to the last case, whose cell starts at 600, so the picture covers 720
    // to 780 in the spare cell.
    wires.DrawBitmap(MixedPage::MakePicture(24).get(), {120'000, 20'000, 180'000, 80'000});
    ShowOpaque(*wires.GetBitmap(), "wire-frames");
    // The diagonals of the cross meet at 750, 50. At row 30 they pass through 730 and 770, so the
    // point between them is white.
    EXPECT_EQ(ColourAt(wires, 750, 50), 0u);
    EXPECT_EQ(ColourAt(wires, 750, 30), 0xFFFFFFu);
}

TEST(WireFrame, ShowsWhatAMeshBends) {
    const CRect  box(20'000, 20'000, 80'000, 80'000);
    CWireFrameRC wires;
    wires.SetRect({0, 0, 100, 100});
    wires.Erase({0, 0, 100, 100});
    wires.SetViewTransform(toPixels);
    CWarpMesh mesh;
    mesh.SetSrcBBox(box);
    mesh.SetFromT2DEnvelopeStyle(4);
    const CMeshSession bent(&wires, &mesh);
    wires.Rectangle(box);

    T2DPolyPolygon path(box);
    // Bends the same box by the mesh in force on the context, which gives the places where the
    // outline should have been drawn.
    wires.ApplyMeshStack(&path.points, &path.counts);
    int dark = 0;
    for (const CPoint& point : path.points) {
        const CPoint at = toPixels.ApplyTo(point);
        // A point may round to either side of a pixel's edge, so the pixel to the left and the one
        // above count as well.
        dark += std::min({ColourAt(wires, at.x, at.y), ColourAt(wires, at.x - 1, at.y),
                          ColourAt(wires, at.x, at.y - 1)}) == 0;
    }
    // Leaves a tenth of the points for those that rounding puts further off.
    EXPECT_GE(dark, 0.9 * std::ssize(path.points));
}

TEST(WireFrame, LinesStayOpenAndPaintedOnesShowTheirBox) {
    CWireFrameRC wires;
    wires.SetRect({0, 0, 100, 100});
    wires.Erase({0, 0, 100, 100});
    wires.SetViewTransform(toPixels);
    const CPoint corner[] = {{10'000, 10'000}, {50'000, 10'000}, {50'000, 50'000}};
    // The line has to stay open: a closing side from 50, 50 back to 10, 10 would run through 30,
    // 30, which is checked to be white.
    wires.PolyLine(T2DArrayPoint(corner, 3));
    COutlineGeneratorPressure outline({60, 60, 90, 90});
    // With no bitmap the generator supplies the box, drawn from 60 to 90. The points on its left
    // and lower edge are black, and its centre is white because it gets no cross.
    wires.DrawBitmap(nullptr, &outline);

    for (const CPoint on : {CPoint(30, 10), CPoint(50, 30), CPoint(60, 75), CPoint(75, 90)})
        EXPECT_EQ(ColourAt(wires, on.x, on.y), 0u);
    for (const CPoint off : {CPoint(30, 30), CPoint(75, 75)})
        EXPECT_EQ(ColourAt(wires, off.x, off.y), 0xFFFFFFu);
}

} // namespace
