// Marks in whole pixels, and on the device context
#include "platform/gdi/DeviceContext.h"
#include "src/bitmaps/LtBitmap.h"
#include "src/bitmaps/MemoryBitmap.h"
#include "tests/rendertarget/Target.h"

#include <agg_pixfmt_rgba.h>
#include <agg_renderer_base.h>
#include <agg_renderer_primitives.h>

#include <random>

using namespace test;

namespace {

const DiscretePen   pen{.colour = RGB(1, 2, 3)};
const DiscreteBrush brush{RGB(200, 100, 50)};

TEST(TargetMarks, AreThoseOfAgg) {
    // The fixed seed gives the same 300 drawings on every run. Coordinates run from -20 to 79 on a
    // target of 60 pixels, so marks may also start or end outside it on either side.
    std::mt19937 random(1);
    const auto   anywhere = [&] { return int(random() % 100) - 20; };
    for (int round = 0; round < 300; ++round) {
        Target                                   ours({60, 60}), theirs({60, 60});
        const TovixPixels::View                  view = theirs.View();
        agg::rendering_buffer                    rows(view.bits, 60, 60, int(view.pitch));
        agg::pixfmt_bgra32                       format(rows);
        agg::renderer_base                       base(format);
        agg::renderer_primitives<decltype(base)> marks(base);
        marks.line_color({1, 2, 3});
        marks.fill_color({200, 100, 50});
        // Right and bottom are left out of this rectangle but belong to agg's clip box, so 50, 55
        // here and 49, 54 there bound the same pixels.
        ours.SetDeviceClipRect({5, 6, 50, 55});
        base.clip_box(5, 6, 49, 54);

        const int x = anywhere(), y = anywhere(), toX = anywhere(), toY = anywhere();
        // Widths of 5 to 24 meet heights of 5 to 19 in each pairing once, as 20 * 15 is 300. Round
        // 47 draws 12 by 7.
        const int width = 5 + round % 20, height = 5 + round / 20;
        ours.DiscreteRectangle({toX, y, toX + width, y + height}, pen, brush);
        marks.outlined_rectangle(toX, y, toX + width, y + height);
        ours.DiscreteEllipse({x + width, toY - height, x - width, toY + height}, pen, brush);
        marks.solid_ellipse(x, toY, width, height);
        marks.ellipse(x, toY, width, height);
        // Pen pixels of ours within two of either tip are copied into agg's picture before the
        // comparison. The first byte is blue, which is 3 for the pen and 50 for the brush. This
        // has to come before the lines are drawn, as they have the pen's colour too.
        for (const int tip : {x - width, x + width}) // which theirs may fall short of
            for (int column = std::min(x, tip); column <= std::max(x, tip); ++column)
                if (base.inbox(column, toY) && ours.At(column, toY)[0] == 3 && std::abs(column - tip) < 3)
                    base.copy_pixel(column, toY, {1, 2, 3});
        ours.DiscreteLine({x, y}, {toX, toY}, pen);
        marks.line(x * 256, y * 256, toX * 256, toY * 256);
        ASSERT_EQ(Distance(ours.View(), view), 0) << round;
    }
}

TEST(TargetMarks, DashesStartAfreshAtEveryVertexAndKeepTheirPlaceOutOfSight) {
    const auto row = [](int style, const T2DArrayPoint& points) {
        Target target({30, 1});
        EXPECT_TRUE(target.DiscretePolyPolyline(points, {.style = style}));
        std::string drawn;
        for (int x = 0; x < 30; ++x)
            drawn += target.At(x, 0) == black ? '#' : '.';
        return drawn;
    };
    // Three marked and three empty pixels alternate. The gap begun at pixel 9 has two more to go,
    // but the vertex at 10 starts a new dot. The end at 24 stays unmarked.
    EXPECT_EQ(row(2, Path({{0, 0}, {10, 0}, {24, 0}})), "###...###.###...###...##......");
    // Nine marked and six empty pixels make a period of 15. Pixel 0 is 1500000003 steps from the
    // start, at place 3 of the period, so six pixels of its dash remain. The whole length exceeds
    // an int.
    EXPECT_EQ(row(3, Path({{-1500000003, 0}, {INT_MAX, 0}})), "######......#########......###");
    EXPECT_EQ(row(4, Path({{29, 0}, {0, 0}})), "...###......#########......###");
    EXPECT_EQ(row(9, Path({{0, 0}, {30, 0}})), std::string(30, '.'));
    EXPECT_FALSE(Target({4, 4}, Cmyka).DiscreteHLine(1, 0, 4, pen));
}

TEST(TargetMarks, LandInTheOpenGroupAtTheirOwnPlace) {
    Target target;
    target.SetViewTransform(T2DLtScale(2));
    target.PushTransparencyGroup({10, 10, 30, 30}, {.opacity = 51});
    target.DiscreteSetPixel(6, 7, 0);
    target.DiscreteVLine(10, 0, 20, {});
    target.PopTransparencyGroup();
    // The view doubles (6, 7) to (12, 14). An opacity of 51 in 255 is 0.2, which leaves 255 * 0.8
    // = 204 of white. Of the line, the 20 pixels between y 10 and 30 lie in the group, and the
    // single pixel makes 21.
    EXPECT_EQ(target.At(12, 14)[0], 204);
    EXPECT_NEAR(target.GetInkedArea(), 21 * 0.2, 1e-6);
}

TEST(TargetMarksHostile, HugeOnesCostOnlyWhatShows) {
    for (const int radius : {3000, 1000000000}) {
        Target target;
        // The top of the circle touches row 10 at column 20. Even with a radius of 3000 it sinks
        // by only 400 / 6000 of a pixel over 20 columns, so the rim marks that row from side to
        // side: 40 pixels.
        target.DiscreteEllipse({20 - radius, 10, 20 + radius, 10 + 2 * radius}, {}, {.style = 0});
        EXPECT_EQ(target.At(0, 10), black);
        EXPECT_EQ(target.GetInkedArea(), 40);
    }
    Target target;
    target.DiscreteLine({INT_MIN, INT_MIN}, {INT_MAX, INT_MAX}, {});
    EXPECT_EQ(target.GetInkedArea(), 40);
    target.DiscreteRectangle({INT_MAX, INT_MAX, INT_MIN, INT_MIN}, {}, {});
    EXPECT_EQ(target.GetInkedArea(), 1600);
}

TEST(DeviceTarget, EveryFormOfARectangleMarksTheSamePixels) {
    const auto marked = [](auto mark) {
        BitmapDeviceRenderTarget target;
        target.Create({20, 20});
        target.Clear(CRGBColour(0xFFFFFF));
        target.SetViewTransform(T2DLtScale(0.1));
        target.DeviceSelectStockObject(NULL_BRUSH);
        mark(target);
        return target.Detach(nullptr);
    };
    const auto plain = marked([](DeviceMarks& marks) { marks.DeviceRectangle(30, 40, 120, 150); });
    EXPECT_EQ(PixelOf(plain->GetView(), 3, 9)[0], 0);
    EXPECT_EQ(PixelOf(plain->GetView(), 4, 9)[0], 255);

    T2DOutline outline;
    outline.items.push_back({T2DPolyPolygon(CRect(30, 40, 120, 150)), true});
    EXPECT_EQ(Distance(*plain, *marked([&](DeviceMarks& marks) { marks.DeviceOutline(outline); })), 0);
    // Two pixels are 20 units at this scale, so growing {50, 60, 100, 130} by 2 gives the plain
    // rectangle {30, 40, 120, 150} again.
    EXPECT_EQ(Distance(*plain, *marked([](DeviceMarks& marks) {
                  marks.DeviceRectangle(CRect(50, 60, 100, 130), 2);
              })),
              0);
}

TEST(DeviceTarget, MarksReachThePixelsOfTheAttachedBitmapOnly) {
    using BitmapRenderBlendFormat::Alpha, BitmapRenderBlendFormat::Opaque;
    BitmapDeviceRenderTarget target;
    EXPECT_FALSE(target.DeviceLine(0, 0, 5, 5));
    EXPECT_EQ(target.Create({9, 9}, Cmyka, Opaque), 1);
    EXPECT_EQ(target.Create({0, 9}), 2);
    ASSERT_EQ(target.Create({20, 20}), 0);
    EXPECT_EQ(target.Attach(target.GetBitmap(), Alpha), 1);

    const TovixPixels::View view = target.GetBitmap()->GetView();
    const CGDIBrush         red(RGB(255, 0, 0));
    target.SetViewTransform(T2DLtScale(0.1));
    target.DrawRectangle({0, 0, 200, 200}, &red, nullptr);
    target.DeviceSetROP2(R2_XORPEN);
    target.DeviceSelectStockObject(WHITE_BRUSH);
    // White combined by exclusive or inverts what is there. Red has no blue, so a first byte of
    // 255 tells an inverted pixel, and (8, 9) loses its red.
    target.DeviceSmallEllipse({100, 100}, 4);
    int inverted = 0;
    for (int i = 0; i < 400; ++i)
        inverted += PixelOf(view, i % 20, i / 20)[0] == 255;
    EXPECT_EQ(inverted, 12);
    EXPECT_EQ(PixelOf(view, 8, 9)[2], 0);
    EXPECT_EQ(target.MakeRect({100, 100}, 5, true), CRect(80, 80, 120, 120));
    CPoint point(47, 42);
    // At 10 units to a pixel the point is at 4.7 and 4.2, which round to 5 and 4. The middles of
    // those pixels are at 55 and 45.
    target.DeviceAlign(point);
    EXPECT_EQ(point, CPoint(55, 45));

    // A refusal with 3 leaves the target without a device, whereas the refused `Attach` above left
    // the earlier bitmap in place for the marks that followed.
    EXPECT_EQ(target.Attach(Kernel::MakePtr<CMemoryBitmap>(9, 9, 32, Kernel::ColourOrder::Bgr), Opaque), 3);
    EXPECT_EQ(target.GetDevice(), nullptr);
    EXPECT_EQ(target.Attach(Kernel::MakePtr<CLtBitmap>(CSize(9, 9), 24), Opaque), 2);
    EXPECT_FALSE(target.DeviceSetPixel(1, 1, 0));
}

} // namespace
