/*
 * Draws device primitives and surface marks into small bitmaps, or into a Recorder that keeps the
 * calls, and checks what comes out. A Sheet turns its pixels into rows of text, which a test
 * compares with expected rows or with those of a fresh Sheet. One table of primitives feeds the
 * tests for xor drawing, for the alpha plane and for contexts with no device context or an extreme
 * scale.
 */
#include "platform/gdi/DeviceContext.h"
#include "platform/pixels/PixelServices.h"
#include "src/colour/RGBColour.h"
#include "tests/support/Recorder.h"

#include <cmath>

using namespace test;

namespace {

// A small bitmap with a device context
class Sheet {
public:
    explicit Sheet(COLORREF            paper  = RGB(255, 255, 255),
                   TovixPixels::Layout layout = TovixPixels::Layout::Bgr32)
        : store(TovixPixels::PixelStore::Make(40, 40, layout)), dc(store) {
        Kernel::ClearImage(*store, paper);
        // Read back after the fill, so that Rows() compares with the paper as this layout stores
        // it.
        blank = Level(0, 0);
    }

    BYTE Level(int x, int y) const {
        // Only the first byte of a pixel is read: at 32 bits per pixel, x = 5 starts at byte 20,
        // and in Bgr32 that is blue. A drawing that changes only red or green does not show.
        return store->GetView().Row(y)[x * Describe(store->layout).bitsPerPixel / 8];
    }

    // '#' for what was drawn on
    std::vector<std::string> Rows(const CRect& area = {0, 0, 40, 40}) const {
        std::vector<std::string> rows;
        for (int y = area.top; y < area.bottom; ++y) {
            rows.emplace_back();
            for (int x = area.left; x < area.right; ++x)
                rows.back() += Level(x, y) == blank ? '.' : '#';
        }
        return rows;
    }

    // Has to stay above dc, which is built from it; members are initialised in the order of their
    // declaration.
    HBITMAP store;
    CDC     dc;
    BYTE    blank;
};

using Rows   = std::vector<std::string>;
using Marker = std::function<void(CRenderContext&)>;

// In units of a tenth of a pixel
const Marker primitives[] = {[](auto& on) { on.DeviceLine(10, 20, 300, 350); },
                             [](auto& on) { on.DeviceMoveTo(10, 20), on.DeviceLineTo(300, 20); },
                             [](auto& on) { on.DeviceRectangle(CRect(50, 50, 200, 300), 2); },
                             [](auto& on) { on.DeviceRectangle(CPoint(100, 100), 5, true); },
                             [](auto& on) {
    on.DeviceInvertRect({50, 50, 200, 300});
                             },
                             [](auto& on) {
    on.DeviceDrawFocusRect({50, 50, 200, 300});
},
             [](auto& on) {
    on.DeviceSmallEllipse({100, 100}, 7);
},
    [](auto& on) {
    on.DeviceEllipse({50, 50, 350, 300});
    }, [](auto& on) { on.DeviceArc(50, 50, 350, 300, 350, 175, 50, 175); },
    [](auto& on) { on.DevicePatBlt(10, 20, 100, 200, DSTINVERT); },
    [](auto& on) {
    on.DevicePolyline(Points({{10, 10}, {300, 50}, {20, 300}}));
    },
    [](auto& on) {
    T2DOutline outline;
    outline.AddRect({10, 10, 100, 100});
    outline.Add(Points({{200, 200}, {300, 250}}), false);
    on.DeviceOutline(outline);
    }, [](auto& on) {
        T2DCurve curve;
        curve.AppendEllipse({100, 150}, 0, 27000, {200, 200}, false);
        on.DeviceCurve(curve);
    }};

TEST(Surface, ASmallEllipseIsASquareWithoutCorners) {
    Sheet     sheet;
    CDeviceRC context(&sheet.dc);
    context.SetViewTransform(T2DLtScale(0.1));
    const CDeviceBrushSession black(&sheet.dc, BLACK_BRUSH);
    context.DeviceSmallEllipse({100, 100}, 5);
    // The centre goes to pixel (10, 10), but the size of 5 is in pixels already and is not scaled:
    // columns and rows 8 to 12 are touched, without the four corners.
    EXPECT_EQ(sheet.Rows({7, 7, 14, 14}),
              (Rows{".......", "..###..", ".#####.", ".#####.", ".#####.", "..###..", "......."}));
    context.DeviceSetROP2(R2_NOT);
    // Inverts the black pixels back to white. A pixel that the ellipse touched twice would stay
    // black.
    context.DeviceSmallEllipse({100, 100}, 5);
    EXPECT_EQ(sheet.Rows(), Sheet().Rows());
}

TEST(Surface, WhatIsDrawnTwiceInXorIsGone) {
    for (const Marker& draw : primitives) {
        SCOPED_TRACE(&draw - primitives);
        Sheet     sheet;
        CDeviceRC context(&sheet.dc);
        context.SetViewTransform(T2DLtScale(0.1));
        const TovixDC::State before = sheet.dc.State();
        {
            // Pen and brush are declared before the session and so outlive it; the block ends the
            // session before the restored state is checked below.
            CPen                    pen(PS_SOLID, 1, RGB(0, 0, 0));
            CBrush                  brush(RGB(90, 90, 90));
            const CDeviceXorSession inverting(&context, &pen, &brush);
            draw(context);
            // Without this, a primitive that draws nothing would pass the comparison after the
            // second draw.
            EXPECT_NE(sheet.Rows(), Sheet().Rows());
            draw(context);
            EXPECT_EQ(sheet.Rows(), Sheet().Rows());
        }
        EXPECT_EQ(sheet.dc.GetROP2(), R2_COPYPEN);
        EXPECT_EQ(*sheet.dc.State().brush, *before.brush);
    }
}

// Pairs a white colour plane with a black alpha plane. One call on the context is expected to mark
// both, and each Sheet judges its marks against its own paper.
class TwoSheets : public Recorder {
public:
    TwoSheets() {
        AttachDeviceDC(&colour.dc);
        SetViewTransform(T2DLtScale(0.1));
    }

    CDC* GetBitmapDC() override { return &colour.dc; }
    CDC* GetAlphaBitmapDC() override { return &alpha.dc; }
    bool GetDrawDeviceToAlpha() const override { return true; }

    Sheet colour, alpha{RGB(0, 0, 0), TovixPixels::Layout::Grey8};
};

TEST(Surface, EveryPrimitiveWaitsForQueuedDrawingAndReachesTheAlphaPlane) {
    std::vector<Marker> all(std::begin(primitives), std::end(primitives));
    all.push_back([](auto& on) { on.DeviceSetPixel(100, 100, RGB(0, 0, 0)); });
    for (const Marker& draw : all) {
        SCOPED_TRACE(&draw - all.data());
        TwoSheets context;
        CPen      pen(PS_SOLID, 3, RGB(255, 0, 0));
        CBrush    brush(RGB(0, 255, 0));
        // Drops the waits counted during setup; what counts from here is the session and the
        // drawing.
        context.waits = 0;
        {
            const CGenericDeviceSession selected(&context, &pen, &brush);
            draw(context);
        }
        EXPECT_GT(context.waits, 0);
        EXPECT_NE(context.colour.Rows(), Sheet().Rows());
        EXPECT_EQ(context.alpha.Rows(), context.colour.Rows());
        EXPECT_EQ(context.alpha.dc.State().pen->colour, RGB(0, 0, 0));
    }
}

TEST(Surface, ClipRegionsLimitTheDeviceContext) {
    Sheet     sheet;
    CDeviceRC context(&sheet.dc);
    context.SetDeviceClipRect({1, 0, 3, 1});
    context.DevicePatBlt(0, 0, 40, 40, DSTINVERT);

    T2DOutline two;
    two.AddRect({0, 1, 1, 2});
    two.AddRect({4, 1, 6, 2});
    // Replaces the first clip. If the two were joined, the top row would be flipped back to white;
    // if they were intersected, the second row would stay blank.
    context.SetClipRegion(two);
    context.DevicePatBlt(0, 0, 40, 40, DSTINVERT);
    EXPECT_EQ(sheet.Rows({0, 0, 7, 3}), (Rows{".##....", "#...##.", "......."}));
}

TEST(Surface, PointsAreAlignedAndSquaresSizedInPixels) {
    CDeviceRC context(nullptr);
    context.SetViewTransform(T2DLtScale(1 / 128.0));
    // At 128 units a pixel, 447 is 3.49 pixels and goes to the centre of pixel 3, 3.5 * 128 = 448,
    // while 449 is just over 3.5 and goes to 4.5 * 128 = 576. The exact half goes down.
    for (const auto& [x, aligned] : {std::pair{448, 448}, {447, 448}, {449, 576}}) {
        CPoint point(x, 0);
        context.DeviceAlign(point);
        EXPECT_EQ(point, CPoint(aligned, 64));
    }
    // Five pixels are 640 units, with two pixels before the point and three after; with the last
    // argument true the square is one pixel smaller, 512 units.
    EXPECT_EQ(context.MakeRect({0, 0}, 5, false), CRect(-256, -256, 384, 384));
    EXPECT_EQ(context.MakeRect({0, 0}, 5, true), CRect(-256, -256, 256, 256));

    CRect rect(1, 1, 129, 129);
    // Rounds outwards: 1 / 128 goes down to 0 and 129 / 128 up to 2.
    context.LPtoMaxDP(rect);
    EXPECT_EQ(rect, CRect(0, 0, 2, 2));
}

TEST(Surface, MarksUseTheSurfacePenAndBrush) {
    Sheet                      sheet;
    CDeviceRC                  context(&sheet.dc);
    const CRGBColour           blue(RGB(0, 0, 77));
    const CSurfacePenSession   pen(&context, CSurfacePen::Solid, 1, RGB(0, 0, 33));
    const CSurfaceBrushSession brush(&context, &blue);
    EXPECT_TRUE(context.SurfaceRectangle({2, 2, 8, 8}));
    EXPECT_EQ(sheet.Level(2, 5), 33);
    EXPECT_EQ(sheet.Level(5, 5), 77);
    // The surface pen is still pushed here, yet the device context has its black pen: a mark
    // leaves no pen of its own selected.
    EXPECT_EQ(sheet.dc.State().pen->colour, RGB(0, 0, 0));

    const CSurfacePenSession none(&context, CSurfacePen::None, 1, RGB(0, 0, 0));
    context.SurfaceLine(0, 20, 30, 20);
    EXPECT_EQ(sheet.Level(10, 20), sheet.blank);
}

TEST(Surface, LinesAndCurvesAreMarksOnEitherWay) {
    const T2DPolyPolygon lines(Points({{2, 2}, {12, 2}, {2, 4}, {12, 4}}), {2, 2});
    T2DPolyCurve         box;
    box.AddRect({20, 20, 30, 30});

    Sheet                    sheet;
    CDeviceRC                context(&sheet.dc);
    const CSurfacePenSession pen(&context, CSurfacePen::Solid, 1, RGB(0, 0, 33));
    EXPECT_TRUE(context.SurfacePolyPolyline(lines) && context.SurfacePolyCurve(box));
    // The lines stop before their end point at x = 12, so pixel 11 is the last one drawn.
    EXPECT_EQ(sheet.Rows({10, 2, 14, 5}), (std::vector<std::string>{"##..", "....", "##.."}));
    EXPECT_EQ(std::pair(sheet.Level(20, 25), sheet.Level(25, 25)), (std::pair<BYTE, BYTE>(33, 0)));

    // Has no device context, so the same marks arrive as recorded shapes, the box as a fill with a
    // pen and no brush.
    Recorder shapes;
    EXPECT_TRUE(shapes.SurfacePolyPolyline(lines) && shapes.SurfacePolyCurve(box));
    EXPECT_EQ(shapes.Kinds(), (std::vector<std::string>{"line", "line", "fill"}));
    EXPECT_TRUE(shapes.calls.back().pen && !shapes.calls.back().brush);
    EXPECT_EQ(shapes.GetObjectCount(), 0u);
}

TEST(Surface, ADeviceContextsRenderContextRefusesAllButMarks) {
    Sheet               sheet;
    CDeviceRC           context(&sheet.dc);
    // With a brush pushed, the blank sheet at the end cannot be put down to a missing brush.
    const CBrushSession brush(&context, RGB(0, 0, 0));
    const Mistakes      mistakes;
    context.Ellipse({2, 2, 30, 30});
    context.PolyPolygon(CRect(2, 2, 30, 30));
    context.LineTo(0, 0, 30, 30);
    context.DrawBitmap(nullptr, CRect(2, 2, 30, 30));
    context.TextOutW(CPoint(2, 30), u"Hi");
    EXPECT_EQ(mistakes.count, 5);
    EXPECT_EQ(sheet.Rows(), Sheet().Rows());
}

TEST(Surface, WithoutADeviceContextMarksAreShapesOnThePixelGrid) {
    Recorder context;
    context.SetViewTransform(T2DLtScale(1 / 21.0));
    EXPECT_DOUBLE_EQ(context.OneLogicalPixel(), 20);

    context.SurfaceRectangle({20, 22, 60, 65});
    context.SurfaceLine(20, 22, 60, 65);
    context.SurfaceSetPixel(200, 0, RGB(1, 2, 3));
    const CSurfacePenSession none(&context, CSurfacePen::None, 1, RGB(0, 0, 0));
    context.SurfaceRectangle({20, 22, 60, 65});

    ASSERT_EQ(context.calls.size(), 4u);
    // At 21 units a pixel, 20 and 22 both round to pixel 1, and 60 and 65 to pixel 3, so each side
    // is 42 units. The line runs between the pixel centres, 31.5 and 73.5 cut to whole units; the
    // rectangle without a pen keeps to the pixel edges, 21 and 63.
    EXPECT_EQ(context.calls[0].shape.GetBBox(), CRect(30, 30, 72, 72));
    EXPECT_TRUE(context.calls[0].pen && context.calls[0].brush);
    EXPECT_EQ(context.calls[1].shape.GetBBox(), CRect(31, 31, 73, 73));
    EXPECT_EQ(context.calls[2].shape.GetBBox(), CRect(0, 5, 10, 5)); // across its pixel
    EXPECT_EQ(context.calls[3].shape.GetBBox(), CRect(21, 21, 63, 63));
    EXPECT_FALSE(context.calls[3].pen);
}

TEST(SurfaceHostile, NoDeviceContextNoShapesAndFarCoordinates) {
    Mistakes  mistakes;
    CDeviceRC bare(nullptr);
    EXPECT_FALSE(bare.DeviceLine(0, 0, 5, 5));
    bare.Rectangle({0, 0, 5, 5});
    EXPECT_EQ(mistakes.count, 1);
    for (const Marker& draw : primitives)
        draw(bare);

    Sheet     sheet;
    CDeviceRC context(&sheet.dc);
    // The count asks for three points where two are given, so the call is refused.
    EXPECT_FALSE(context.DevicePolyPolygon(Points({{0, 0}, {9, 9}}), {3}));
    // These scales collapse everything to a point, go far beyond int, mirror, or are not a number
    // at all. No pixels are compared; coming through the loop is the test.
    for (const double scale : {0.0, 1e9, -1e30, std::nan("")}) {
        context.SetViewTransform(T2DLtScale(scale));
        for (const Marker& draw : primitives)
            draw(context);
        context.DrawPictureBox({INT_MIN, INT_MIN, INT_MAX, INT_MAX}, u"name", true);
    }
}

} // namespace
