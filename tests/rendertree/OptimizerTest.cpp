/*
 * Runs recorded pages through RenderTreeOptimizer and checks the tree that comes out. A page is
 * recorded with Record, the optimizer visits it through Accept while asking a stub device what it
 * can draw itself, and the result is compared by shape, node count or pixels. The device draws
 * nothing, so its answers and its transparency setting alone steer the grouping. Refused
 * neighbours are gathered in a SimpleGroup, as long as that does not change what lies on top of
 * what. The recorded tree is only read, so several optimizers may share it.
 */
#include "src/rendertree/output/RenderTreeDevice.h"
#include "tests/rendertree/Recording.h"
#include "tests/support/MixedPage.h"

#include <algorithm>
#include <random>
#include <thread>

using namespace test;

namespace {

// Refuses what is red; draws nothing
struct Fussy : RenderTreeDevice {
    explicit Fussy(RenderTreeDeviceSettings::Transparency transparency) {
        settings.transparency = transparency;
    }

    // The brush and its fill are read without a check, so a page for this device has to paint with
    // a filled brush. Red must be exactly 255 to be refused: 254 would still be Native.
    DevicePenBrushAction::Type GetPenBrushAction(const CGDIBrush* brush, const CGDIPen*, bool,
                                                 bool) override {
        return RedOf(brush->GetFill()->GetLastColour()->GetRGB()) == 255 ? DevicePenBrushAction::Raster
                                                                         : DevicePenBrushAction::Native;
    }
    DeviceBitmapAction::Type GetBitmapAction(const CBitmap*, const CRect&, const CGDIBrush*) override {
        return DeviceBitmapAction::Native;
    }

    const RenderTreeDeviceSettings* GetSettings() const override { return &settings; }

    CRect GetBleedBox() override { return {}; }
    bool  SupportsText(const CGDIFont*, const CString&, const CWordArray&,
                       const T2DLtGeneral&) const override {
        return false;
    }
    void SetWorldTransform(const T2DLtGeneral&) override {}
    void SetPolyFillMode(RenderTargetFillMode::Type) override {}
    void SetBrush(const CGDIBrush*) override {}
    void SetPen(const CGDIPen*) override {}
    bool PushPolyPolygonClip(const CPoint*, const int*, int) override { return false; }
    bool PushPolyCurveClip(const T2DPolyCurve*) override { return false; }
    bool PopClip() override { return false; }
    bool DrawTextW(const CGDIFont*, const CPoint&, const CString&, const CWordArray&, const CDWordArray&,
                   bool) override {
        return false;
    }
    bool DrawPolyCurve(const T2DPolyCurve*) override { return false; }
    bool DrawPolyPolygon(const CPoint*, const int*, int, bool) override { return false; }
    bool DrawBitmap(const CBitmap*, const CRect&, const IPictureResource*) override { return false; }

    RenderTreeDeviceSettings settings;
};

using enum RenderTreeDeviceSettings::Transparency;

// Optimizes on construction, so the new tree can be read at once through the arrow. The optimizer
// keeps a pointer to the device beside it, so device must stay declared first, to be built before
// it and destroyed after it. The tree belongs to this object: take from a temporary only values,
// such as the string of ShapeOf.
struct Optimized {
    Optimized(RenderTree& recorded, RenderTreeDeviceSettings::Transparency transparency)
        : device(transparency) {
        recorded.Accept(optimizer);
    }

    const RenderTree* operator->() const { return optimizer.GetTree(); }

    Fussy               device;
    RenderTreeOptimizer optimizer{&device, T2DLtScale(1)};
};

// In the fifth case the accepted box at 50 touches neither neighbour, so the third box may move
// ahead of it and join the first. In the last case the box from 12 to 30 overlaps the third from
// 12 to 15. Joining would put the third beneath it, so all three stay apart.
TEST(Optimizer, GathersWhatLiesCloseAndKeepsTheOrderOfWhatOverlaps) {
    const struct {
        RenderTreeDeviceSettings::Transparency transparency;
        std::vector<std::array<int, 3>>        boxes; // left, right; 1: refused
        const char*                            shape;
    } cases[] = {{None, {{0, 10, 1}, {10, 20, 1}}, "Rectangle Rectangle"},
                 {Alpha, {{0, 10, 1}, {10, 20, 1}}, "SimpleGroup(Rectangle Rectangle)"},
                 {None, {{0, 30, 1}, {10, 20, 1}}, "SimpleGroup(Rectangle Rectangle)"},
                 {Mask, {{0, 10, 1}, {5, 15, 0}, {0, 10, 1}}, "Rectangle Rectangle Rectangle"},
                 {Mask, {{0, 10, 1}, {50, 60, 0}, {0, 10, 1}}, "SimpleGroup(Rectangle Rectangle) Rectangle"},
                 {Mask, {{0, 10, 1}, {12, 30, 0}, {5, 15, 1}}, "Rectangle Rectangle Rectangle"}};
    for (const auto& each : cases) {
        const auto        tree     = Record([&](IRenderTarget& target) {
            for (const auto& [left, right, refused] : each.boxes)
                Paint(target, {left, 0, right, 10}, CGDIBrush(RGB(255 * refused, 0, 0)));
        });
        const std::string recorded = ShapeOf(tree->GetRoot());
        EXPECT_EQ(ShapeOf(Optimized(*tree, each.transparency)->GetRoot()), each.shape);
        // Optimizing must leave the recorded tree as it was, since it may be replayed elsewhere.
        EXPECT_EQ(ShapeOf(tree->GetRoot()), recorded);
    }
}

// What a device takes as it is would lose its own resolution.
TEST(Optimizer, PicturesJoinOnlyWhatTheyOverlap) {
    // The picture is accepted by the device. From 5 to 15 it covers part of the red box and has to
    // be rendered with it; from 11 on it leaves a gap of one pixel and stays a Bitmap of its own.
    const auto picture = MixedPage::MakePicture(24);
    for (const auto& [left, shape] :
         {std::pair(5, "SimpleGroup(Rectangle Bitmap)"), std::pair(11, "Rectangle Bitmap")}) {
        const auto tree = Record([&](IRenderTarget& target) {
            Paint(target, {0, 0, 10, 10}, CGDIBrush(RGB(255, 0, 0)));
            target.DrawBitmap(picture.get(), {left, 0, left + 10, 10}, nullptr, nullptr,
                              RenderTargetBitmapQuality::Nearest);
        });
        EXPECT_EQ(ShapeOf(Optimized(*tree, Alpha)->GetRoot()), shape);
    }
}

// Only the sanitizer can tell: a race leaves the same pixels.
TEST(OptimizerThreads, DevicesAndAWindowReadOneTree) {
    const auto tree  = Record([](IRenderTarget& target) {
        for (int i = 0; i < 40; ++i)
            Paint(target, {i, 0, i + 9, 9}, CGDIBrush(RGB(255, i, 0)));
    });
    const auto drawn = tree->GetBitmap({}, {}, false);

    // Declared after the tree and the bitmap, so the threads are joined before either goes. Each
    // expects 42 nodes: the root, one group and the 40 overlapping rectangles.
    std::vector<std::jthread> devices;
    for (int i = 0; i < 3; ++i)
        devices.emplace_back([&] { EXPECT_EQ(Optimized(*tree, Alpha)->GetTotalNodeCount(), 42); });
    EXPECT_EQ(Distance(*tree->GetBitmap({}, {}, false), *drawn), 0);
}

TEST(OptimizerHostile, RandomPagesStayTheSame) {
    std::mt19937 random(3);
    for (int round = 0; round < 30; ++round) {
        const auto      tree   = Record([&](IRenderTarget& target) {
            for (int i = 0; i < 120; ++i) {
                // Layers open at 20, 60 and 100 and close at 39, 79 and 119, which leaves 60 loose
                // ellipses and three layers under the root.
                if (i % 40 == 20)
                    target.PushLayer(u"", true, false);
                // About three of four ellipses get full red and are refused.
                const CGDIBrush brush(RGB(random() % 4 ? 255 : 0, random() % 256, random() % 256));
                target.DrawEllipse(
                           CRect(CPoint(random() % 90, random() % 90), CSize(4 + random() % 20, 4 + random() % 20)),
                           &brush, nullptr, 0, 36000);
                if (i % 40 == 39)
                    target.PopLayer();
            }
        });
        const auto      before = tree->GetBitmap({}, {}, false);
        const auto      nodes  = ChildrenOf(tree->GetRoot()).size();
        const Optimized arranged(*tree, Alpha);
        EXPECT_EQ(Distance(*arranged->GetBitmap({}, {}, false), *before), 0);
        EXPECT_LT(ChildrenOf(arranged->GetRoot()).size(), nodes);

        const std::string shape = ShapeOf(arranged->GetRoot());
        // In a shape such as "A(B C) D" each space and each opening bracket stands before one more
        // node: 2 + 1, plus the first node and the root, makes 5. An empty group would break the
        // sum, as its bracket has no node after it.
        EXPECT_EQ(arranged->GetTotalNodeCount(),
                  2 + std::ranges::count(shape, ' ') + std::ranges::count(shape, '('));
    }
}

} // namespace
