// A replay is the drawing that was recorded
#include "bench/page/TargetRoad.h"
#include "platform/pixels/PixelServices.h"
#include "src/colour/CMYKColour.h"
#include "src/colour/DrawModes.h"
#include "src/fills/meshes/WarpMesh.h"
#include "src/print/DrawModeSep.h"
#include "src/rendertarget/WarpMeshDistortion.h"
#include "tests/devices/Pages.h"
#include "tests/rendertree/Recording.h"
#include "tests/support/LineKinds.h"
#include "tests/support/MixedPage.h"
#include "tests/support/PageMeasure.h"

#include <TovixGDI/Fills.h>
#include <TovixGDI/LineStyles.h>

#include <tbb/global_control.h>

#include <random>
#include <thread>

using namespace test;
using Kernel::MakePtr;

namespace {

// In units of a thousandth of a pixel, as the view below has them, the page is 400'000 by 720'000.
constexpr CSize  pageSize(400, 720);
const T2DLtScale pageView(1. / 1000);

// Lifts and lowers what lies in its space
class Wave : public RenderTargetDistortion {
public:
    explicit Wave(bool bendsLines) : bendsLines(bendsLines) {}

    bool IsDistortFills() const override { return false; }
    // Lets one page hold both cases: lines that are bent along with the shape, and lines that keep
    // their own form.
    bool IsDistortLineStyles() const override { return bendsLines; }

    void DistortPolyPolygon(T2DPolyPolygon& polygons, double) const override {
        // A point at x = 0 and y = 30'000 goes to 10'000; elsewhere the sine moves it by up to
        // 3000 more, up or down.
        for (CPoint& point : polygons.points)
            point.y = RoundHalfUp(point.y / 3. + height * std::sin(point.x / 9000.));
    }

    // The rectangle comes in the space that "to" leads to, but the wave works in its own, so it is
    // taken back, bent and brought forward again. A top of 30'000 becomes 6999 and a bottom of
    // 60'000 becomes 23'001: a third, then the full height of the wave, then one unit for
    // rounding. A smaller box would cut ink off in a replay by stripes.
    CRect GetDestBBox(const CRect& rect, const T2DLtGeneral& to) const override {
        CRect own  = to.GetInverse().ApplyToMaxRect(rect);
        own.top    = own.top / 3 - height - 1;
        own.bottom = own.bottom / 3 + height + 1;
        return to.ApplyToMaxRect(own);
    }

private:
    static constexpr int height = 3000;
    bool                 bendsLines;
};

// Has a reference count, but is used both through a counted pointer and as a plain local, so that
// a recorder meets both kinds of ownership.
struct Resource : IPictureResource, Kernel::CRefCount {
    Kernel::CPtr<const CBitmap> GetBitmap(bool) const override { return picture; }
    const TCFileName&           GetFileName() const override { return name; }
    CSize                       GetOriginalSize() const override { return picture->Size(); }

    Kernel::CPtr<const CBitmap> picture = MixedPage::MakePicture(24);
    TCFileName                  name;
};

// Lets the shapes below be written in pixels: 10 becomes 10'000 units.
T2DArrayPoint InPoints(std::initializer_list<CPoint> points) {
    T2DArrayPoint path = Path(points);
    path.Transform(T2DLtScale(1000));
    return path;
}

CRect InPoints(const CRect& rect) { return T2DLtScale(1000).ApplyTo(rect, false); }

std::vector<Kernel::CPtr<CLineStyle>> MakeLines() {
    // DrawLines places the styles by their index, and the settings after the list go by index too,
    // so a new style belongs at the end.
    std::vector<Kernel::CPtr<CLineStyle>> lines = {MakePtr<CLineStyleSolid>(0),
                                                   MakePtr<CLineStyleSolid>(3000),
                                                   MakePtr<CLineStyleSolid>(6000),
                                                   MakePtr<CLineStyleSolid>(2000),
                                                   MakePtr<CLineStyleSolid>(9000),
                                                   MakePtr<CLineStyleCalligraphic>(7000),
                                                   MakePtr<CLineStyleDashed>(3000, 200, 100),
                                                   MakeSwellingLine(9000),
                                                   MakeInkStroke(9000),
                                                   MakeInkStroke<CStroke_SprayBrush>(9000)};
    lines[1]->SetStartLineEnd(LineEnd::DoubleBarb);
    lines[1]->SetFinishLineEnd(LineEnd::TriangularArrowFilled);
    lines[1]->SetEndScale(200);
    lines[2]->SetMultiStyle(CLineStyle::Multi_ThickInnerOuter);
    lines[3]->SetOffset(7000);
    lines[4]->SetLineCap(CLineStyle::Round);
    return lines;
}

void DrawShapes(IRenderTarget& target) {
    const CGDIBrush teal(RGB(20, 160, 160), 200);
    const CGDIPen   pen(RGB(120, 0, 60), 2000);
    target.DrawEllipse(InPoints({10, 10, 50, 50}), &teal, &pen, 3000, 25000);
    target.DrawLine({55'000, 10'000}, {75'000, 50'000}, &pen);
    target.DrawCurve(MixedPage::Oval({80, 10, 110, 50})->curves[0], &teal, &pen);
    // Two triangles, each closed by repeating its first point. The second lies inside the first,
    // so the fill mode decides whether it is a hole.
    target.DrawPolyPolygon(
        InPoints({{115, 10}, {155, 10}, {135, 50}, {115, 10}, {128, 16}, {142, 16}, {135, 30}, {128, 16}}),
        {4, 4}, true, &teal, &pen);
    T2DOutline outline;
    // The two rectangles overlap from 170 to 180, so the outline crosses itself.
    outline.AddRect(InPoints({160, 10, 180, 35}));
    outline.AddRect(InPoints({170, 25, 190, 50}));
    target.DrawOutline(outline, &teal, &pen);
    T2DPolyPolyCurve ovals;
    ovals.Add(MixedPage::Oval({195, 10, 220, 35}));
    ovals.Add(MixedPage::Oval({205, 25, 230, 50}));
    // Holds for the next shape alone. A replay has to set it for that node and put it back for the
    // ones after it.
    target.SetIntensityGamma(2);
    target.DrawPolyPolyCurve(&ovals, &teal, nullptr);
    target.SetIntensityGamma(1);

    const CLtBitmap local(*MixedPage::MakePicture(32));
    CFrameParams    frame;
    frame.portal = {30, 30, 130, 90};
    // The box has its sides swapped, 275 to 235 and 50 to 10. Code that takes a negative width for
    // an empty box would lose this picture.
    target.DrawBitmap(&local, InPoints({275, 50, 235, 10}), nullptr, nullptr,
                      RenderTargetBitmapQuality::Bicubic);
    target.DrawBitmapResource(MakePtr<Resource>().get(), InPoints({280, 10, 310, 50}), &teal, {});
    // Dies at the end of this function, before the tree is replayed, so a node that kept just a
    // pointer to it would read freed memory.
    const Resource uncounted;
    target.DrawTiledFrameResource(&uncounted, InPoints({320, 10, 390, 50}), frame, nullptr, {});
}

void DrawLines(IRenderTarget& target) {
    const CFillSolid navy(RGB(0, 0, 110));
    for (int i = 0; const auto& line : MakeLines()) {
        const CGDIPen pen(&navy, line.get());
        // Styles 0, 3, 6 and 9 are drawn under an uneven stretch of 0.8 by 1.5, which changes the
        // thickness of a line with its direction. Five styles make a row: number 7 stands in
        // column 2 of row 1, at 176'000 and 140'000.
        target.PushWorldTransform(T2DLtScale(i % 3 ? 1 : 0.8, i % 3 ? 1 : 1.5) +
                                  T2DLtTranslate(20'000 + i % 5 * 78'000, 85'000 + i / 5 * 55'000));
        target.DrawPolygon(InPoints({{0, 0}, {25, 15}, {50, 0}}), nullptr, &pen);
        target.PopWorldTransform();
        ++i;
    }
}

void DrawTexts(IRenderTarget& target) {
    const CGDIBrush ink;
    const CGDIPen   pen(RGB(255, 0, 0), 1500);
    CGDIFont        font(u"DejaVu Sans", -24'000);
    // Both stay on for the turned text at the end, whose lines have to turn with it.
    font.lfUnderline = font.lfStrikeOut = true;
    // One width for each of the five letters of "Turns".
    const CDWordArray widths(5, 14'000);
    target.DrawTextPos({10'000, 205'000}, u"... ", {}, &ink, nullptr, &font, nullptr, 0, false);
    target.DrawTextPos({60'000, 205'000}, u"a\u0416é", {}, &ink, &pen, &font, nullptr, 0, true);
    CGDIFont madeUp(u"DejaVu Math TeX Gyre", -40'000); // it has neither style
    madeUp.lfItalic = true;
    madeUp.lfWeight = FW_BOLD;
    target.DrawTextPos({160'000, 215'000}, u"Åj", {}, &ink, nullptr, &madeUp, nullptr, 0, false);
    // The escapement counts tenths of a degree, so this is a turn of 300 degrees.
    font.lfEscapement = 3000;
    target.DrawTextPos({130'000, 225'000}, u"Turns", {}, &ink, nullptr, &font, &widths, 0, false);
}

// Mixes two kinds of coordinates: the rectangles of PushTransparencyGroup and PushClipRect are
// device pixels, while shapes and clip areas go through the world transform. DrawEverything shifts
// the latter by 300 pixels, and the pixel values here already count on that shift.
void DrawGroups(IRenderTarget& target) {
    const auto mask = MakePtr<CLtBitmap>(90, 50, 8, Kernel::ColourOrder::Grey);
    // The largest value is 2 * 89 + 49 = 227, so the ramp does not wrap around in a byte.
    for (int y = 0; y < 50; ++y)
        for (int x = 0; x < 90; ++x)
            mask->GetView().Row(y)[x] = BYTE(2 * x + y);
    target.PushLayer(u"Layer", true, false);
    target.PushBlendTexture({});
    // The rectangle is 90 by 50 pixels, the size of the mask. The ellipse ends up at 230 to 320
    // and 485 to 540, so the group cuts it on the right and at the bottom.
    target.PushTransparencyGroup({210, 480, 300, 530}, {.mask = mask, .blendMode = Fill::Multiply});
    target.PushSimpleGroup();
    target.DrawEllipse(InPoints({230, 185, 320, 240}), CGDIBrush::GetStockBlack(), nullptr, 0, 36000);
    target.PopSimpleGroup();
    target.PopTransparencyGroup();
    target.PopBlendTexture();
    target.PopLayer();

    target.PushClipRect({330, 480, 355, 500});
    // Lies wholly outside the rectangle pushed before it. As the inner one replaces the outer, the
    // green still shows, here from 365 to 390.
    target.PushClipRect({365, 510, 390, 530});
    target.PushClipArea(T2DPolyPolygon(InPoints({{325, 180}, {395, 180}, {395, 235}, {350, 215}})), {});
    Paint(target, InPoints({320, 170, 400, 240}), CGDIBrush(RGB(0, 150, 0)));
    // Groups are closed in the reverse of the order in which they were opened.
    target.PopClipArea();
    target.PopClipRect();
    target.PopClipRect();
}

void DrawBent(IRenderTarget& target) {
    const CGDIBrush gold(RGB(250, 190, 0));
    const CGDIPen   pen(RGB(90, 40, 0), 9000);
    for (const bool bendsLines : {false, true}) {
        target.PushDistortion(MakePtr<Wave>(bendsLines));
        for (const int left : {20'000, 110'000}) { // each in a space of its own
            // The bool shifts the second pair by 190'000, so the four shapes start at 20'000,
            // 210'000, 110'000 and 300'000 and do not lie on one another.
            target.PushWorldTransform(T2DLtRotate(left / 200) +
                                      T2DLtTranslate(left + bendsLines * 190'000, 270'000));
            target.PushWorldTransform(T2DLtTranslate(5000, 30'000));
            target.DrawEllipse(InPoints({0, 0, 60, 70}), &gold, &pen, 0, 36000);
            target.PopWorldTransform();
            target.PopWorldTransform();
        }
        target.PopDistortion();
    }

    // The source box of the warp has to hold what is drawn in it: the picture fills 0 to 50, and
    // the rectangle, moved by 55, spans 60 to 95 of its 100.
    const CRect box  = InPoints({0, 0, 100, 50});
    const auto  arch = MakePtr<CWarpMesh>();
    arch->SetFromT2DEnvelopeStyle(1);
    arch->SetSrcBBox(box);
    arch->SetWarpFill(true);
    target.PushDistortion(MakePtr<WarpMeshDistortion>(arch));
    // Pushed after the distortion, so the source box of the mesh is moved along with the picture
    // and the rectangle.
    target.PushWorldTransform(T2DLtTranslate(30'000, 345'000));
    target.DrawBitmap(MixedPage::MakePicture(24).get(), InPoints({0, 0, 50, 50}), nullptr, nullptr, {});
    target.PushWorldTransform(T2DLtTranslate(55'000, 0));
    target.DrawRectangle(InPoints({5, 5, 40, 45}), &gold, &pen);
    target.PopWorldTransform();
    target.PopWorldTransform();
    target.PopDistortion();
}

// Every kind of node, from attributes that are gone when it returns
void DrawEverything(IRenderTarget& target) {
    // This and the fill mode below are set and not put back, so a replay has to restore them
    // itself to leave its target unchanged.
    target.SetFillUnclosedCurves(true);
    MixedPage::Make().Draw(target);
    target.SetPolygonFillMode(RenderTargetFillMode::Alternate);
    // Puts the parts below the mixed page, in the lower 420 pixels.
    target.PushWorldTransform(T2DLtTranslate(0, 300'000));
    for (const auto part : {DrawShapes, DrawLines, DrawTexts, DrawGroups, DrawBent})
        part(target);
    target.PopWorldTransform();
}

// A target with the view of the recorded page. With a zoom both the bitmap and the view grow: 2
// gives 800 by 1440 pixels, and 1000 units are then two pixels.
struct Page : Target {
    explicit Page(BitmapRenderPixelFormat::Type format = Rgba, double zoom = 1)
        : Target(T2DLtScale(zoom).ApplyTo(pageSize), format) {
        SetViewTransform(pageView + T2DLtScale(zoom));
    }
};

TEST(ReplayThreads, EqualsDirectDrawingWholeAndInStripes) {
    const auto tree = Record(DrawEverything, pageSize, pageView);
    for (const auto format : bothFormats) {
        Page direct(format);
        DrawEverything(direct);
        Show(direct.View(), format == Rgba ? "tree-everything" : "tree-everything-inks");

        for (const int threads : {1, 8}) {
            // The limit holds for the whole process while this object lives, so it has to stay in
            // scope until the replay is done. One thread and eight must give the same pixels.
            const tbb::global_control limit(tbb::global_control::max_allowed_parallelism, threads);
            Page                      replayed(format);
            DrawRenderTreeInArea(&replayed, {{}, pageSize}, tree.get(), nullptr);
            Show(replayed.View(), "tree-replayed");
            EXPECT_EQ(Distance(replayed.View(), direct.View()), 0) << threads;
        }
        Page striped(format); // thin stripes show every box that is too small
        ReplayInStripes(striped, *tree, 2);
        Show(striped.View(), "tree-striped");
        EXPECT_EQ(Distance(striped.View(), direct.View()), 0);
    }
}

// A recorder is a target like others, so a replay into it has to hand over each attribute and
// group that a direct drawing would.
TEST(Replay, ATreeCanBeRecordedFromATree) {
    const auto tree = Record(DrawEverything, pageSize, pageView);
    const auto copy = Record(
        [&](IRenderTarget& recorder) {
        DrawRenderTreeInArea(&recorder, {{}, pageSize}, tree.get(), nullptr);
        },
        pageSize, pageView);
    EXPECT_EQ(Distance(*copy->GetBitmap({}, {}, false), *tree->GetBitmap({}, {}, false)), 0);
}

// Each leaf alone, under a stretch: its ink lies in the box, and reaches nearly to its sides.
TEST(Replay, ExactBoxesHoldTheInk) {
    const auto         tree = Record(DrawEverything, pageSize, pageView);
    // Makes the page twice as wide and half as high, which gives the 800 by 360 pixels of the
    // target below. An uneven scale shows a box that reckons the width of a line with one factor
    // for both directions.
    const T2DLtGeneral view = pageView + T2DLtScale(2, 0.5);

    // Calls itself through the std::function, which is captured by reference because it is not yet
    // set when the lambda is made.
    const std::function<void(const TreeNode*)> check = [&](const TreeNode* node) {
        // The comma with void() lets the call be returned from a function without a result.
        if (node->AsGroup())
            return std::ranges::for_each(ChildrenOf(node), check), void();
        // A new, transparent target for each leaf, so that any alpha found in it is ink of this
        // one.
        BitmapRenderTarget target;
        target.Create({800, 360}, Rgba, BitmapRenderBlendFormat::Alpha);
        target.SetViewTransform(view);
        // Draws the leaf within the groups around it, since their clips and distortions change
        // where its ink falls.
        RenderTargetRenderTreeVisitor(target, {{}, pageSize}, nullptr).VisitWithParents(node);

        CRect       ink;
        const Plane pixels(target.GetBitmap()->GetView(), {});
        for (int y = 0; y < 360; ++y)
            for (int x = 0; x < 800; ++x)
                if (pixels.At(x, y)[3] > 8)
                    ink.UnionRect(ink, CRect(x, y, x + 1, y + 1));
        const CRect box = node->GetExactBBox(view, 1);
        EXPECT_EQ(Intersection(box, ink), ink) << node->AsStringA();

        const TreeNodeGraphic* const shape = node->AsGraphic();
        const CLineStyle* const      line  = shape ? shape->GetPen()->GetLineStyle() : nullptr;
        // The box has to be tight just for plain solid lines directly under the root. For text,
        // for other styles and for leaves cut by a group around them it may be larger than the
        // ink, so there the first check is the only one.
        if (line && line->IsSolid() && line->IsMultiStyleNone() && line->GetWidth() > 0 &&
            !line->HasValidPressureProfile() && !node->GetParent()->GetParent() &&
            !dynamic_cast<const TreeNodeText*>(node)) {
            // Three pixels of slack on each side: grown by that much, the ink must hold the whole
            // box.
            ink.InflateRect(3, 3);
            EXPECT_EQ(Intersection(box, ink), box) << node->AsStringA();
        }
    };
    check(tree->GetRoot());
}

TEST(Replay, MasksAndClipRectanglesFollowAnotherView) {
    const auto draw = [](IRenderTarget& target) {
        target.PushWorldTransform(T2DLtTranslate(0, 300'000));
        DrawGroups(target);
        target.PopWorldTransform();
    };
    // The tree is recorded at the size of the first page and replayed at twice that. The group and
    // clip rectangles were given in pixels, so the replay has to double them as well, and the mask
    // with them.
    Page direct, zoomed(Rgba, 2);
    draw(direct);
    DrawRenderTreeInArea(&zoomed, zoomed.GetDeviceClipRect(), Record(draw, pageSize, pageView).get(),
                         nullptr);
    const auto halved =
        zoomed.GetBitmap()->CreateResizedClone(pageSize.cx, pageSize.cy, ResampleOption::Nearest);
    // Scaling makes edges differ a little, so a share of less than 2 percent of the pixels may be
    // off.
    EXPECT_LT(WrongPixels(*halved, direct.View(), 6), 0.02);
    // The pixel lies in the masked ellipse: without this, two empty pages would pass as equal.
    EXPECT_NE(direct.At(280, 510), white);
}

TEST(Replay, AGroupIsCutToItsRectangle) {
    const auto tree = Record([](IRenderTarget& target) {
        for (const int left : {5, 50}) { // nothing of the second lies in its rectangle
            target.PushTransparencyGroup(CRect(left, 5, left + 10, 15), {});
            Paint(target, {0, 0, 20, 20});
            target.PopTransparencyGroup();
        }
    });
    Target     target;
    ReplayInStripes(target, *tree, 4);
    // The first group leaves the 10 by 10 pixels of its rectangle, and the second adds none.
    EXPECT_EQ(target.GetInkedArea(), 100);
}

TEST(Replay, UpToOneNode) {
    const auto      tree = Record([](IRenderTarget& target) {
        Paint(target, {0, 0, 10, 10});
        // Halves the three rectangles in the group: 50 pixels each instead of 100.
        target.PushClipArea(CRect(0, 0, 100, 5), {});
        for (const int left : {10, 20, 30})
            Paint(target, {left, 0, left + 10, 10});
        target.PopClipArea();
        Paint(target, {40, 0, 50, 10});
    });
    const TreeNode *clip = ChildrenOf(tree->GetRoot())[1], *middle = ChildrenOf(clip)[1];
    const struct {
        const TreeNode* node;
        bool            below;
        double          area;
    } cases[] = {{middle, true, 200}, {middle, false, 50}, {clip, false, 150}, {tree->GetRoot(), true, 350}};
    for (const auto& [node, below, area] : cases) {
        const auto                    target = MakePtr<Target>(CSize(100, 100));
        RenderTargetRenderTreeVisitor visitor(target);
        // VisitWithBelow also draws what comes earlier in the tree, VisitWithParents just the node
        // and its contents inside the groups around it.
        below ? visitor.VisitWithBelow(node) : visitor.VisitWithParents(node);
        EXPECT_EQ(target->GetInkedArea(), area);
    }
}

TEST(Replay, AlignedLinesAreSharpAtEveryWidth) {
    // At a tenth of a pixel per unit these lines are 0.3, 1 and 2 pixels thick, and lie at 10.3.
    // Aligned, the second fills row 10 exactly and the third rows 9 and 10, while the thinnest
    // just tints row 10.
    for (const int width : {3, 10, 20}) {
        const auto tree = Record(
            [&](IRenderTarget& target) {
            const CGDIPen pen(RGB(0, 0, 0), width);
            target.PushPixelAligned();
            target.DrawLine({0, 103}, {400, 103}, &pen);
            },
            {40, 40}, T2DLtScale(0.1));
        Target target;
        target.SetViewTransform(T2DLtScale(0.1));
        // Stripes of one row: if a line were aligned to the stripe and not to the page, it would
        // show in the wrong row or in two.
        ReplayInStripes(target, *tree, 1);
        EXPECT_EQ(target.At(20, 10) == black, width >= 10);
        EXPECT_NE(target.At(20, 10), white);
        EXPECT_EQ(target.At(20, 9), width <= 10 ? white : black);
        EXPECT_EQ(target.At(20, 11), white);
    }
}

TEST(Replay, AlignedLinesKeepTheirPlaceWhereUnitsArePixels) {
    const auto tree = Record(
        [](IRenderTarget& target) {
        const CGDIPen pen(RGB(0, 0, 0), 1);
        target.PushPixelAligned();
        // The middle of the line runs on the border between rows 9 and 10, where half a pixel of
        // error in the alignment would pick the wrong one. Row 10 has to win.
        target.DrawLine({0, 10}, {40, 10}, &pen);
        },
        {40, 40});
    Target target;
    ReplayInStripes(target, *tree, 1);
    EXPECT_EQ(target.At(20, 10), black);
    EXPECT_EQ(target.At(20, 9), white);
    EXPECT_EQ(target.At(20, 11), white);
}

TEST(Replay, ALayerErasesOnlyItself) {
    const auto tree   = Record([](IRenderTarget& target) {
        Paint(target, {0, 0, 20, 20});
        for (const int top : {0, 25}) {
            target.PushLayer(u"", true, false);
            Paint(target, {0, top, 20, top + 10}, CGDIBrush(RGB(255, 0, 0)));
            target.PushTransparencyGroup({}, {});
            // Has its own group, in which there is nothing to erase, so the red around it stays.
            Paint(target, {5, top, 10, top + 5}, Blending(0, Fill::Erase));
            target.PopTransparencyGroup();
            // Stands directly in the layer and takes the red away there. The black painted before
            // the layer has to show through, which needs the layer to be drawn as a group of its
            // own.
            Paint(target, {10, top, 15, top + 5}, Blending(0, Fill::Erase));
            target.PopLayer();
        }
    });
    const auto layers = ChildrenOf(tree->GetRoot());
    EXPECT_TRUE(dynamic_cast<const TreeNodeLayer&>(*layers[1]).NeedsBlendEraseGroup());
    // Nothing was painted beneath the second layer, so erasing it together with what is below
    // makes no difference and the extra group can be spared.
    EXPECT_FALSE(dynamic_cast<const TreeNodeLayer&>(*layers[2]).NeedsBlendEraseGroup());
    Target target;
    ReplayInStripes(target, *tree, 40);
    EXPECT_EQ(target.At(12, 2), black);
}

TEST(Replay, WhatIsErasedInABlendBackgroundIsSoWithNothingUnderIt) {
    const auto draw = [](IRenderTarget& target) {
        target.PushBlendBackground({});
        Paint(target, {0, 0, 20, 20});
        Paint(target, {5, 5, 15, 15}, Blending(0, Fill::Erase));
        target.PopBlendBackground(false);
    };
    Target direct({40, 40}, Rgba, BitmapRenderBlendFormat::Opaque),
        replayed({40, 40}, Rgba, BitmapRenderBlendFormat::Opaque);
    draw(direct);
    ReplayInStripes(replayed, *Record(draw), 40);
    // 400 pixels painted less the 100 erased, both in the direct drawing and in the replay.
    EXPECT_EQ(direct.GetInkedArea(), 300);
    EXPECT_EQ(replayed.GetInkedArea(), 300);
}

// What is drawn before a rubber and after it fades in two layers, also where the rubber is not.
TEST(Replay, ARubberWithinASoftClipLeavesNoSeams) {
    const CLineStyleSolid thick(5);
    for (const bool stroked : {false, true}) {
        const CGDIBrush rubber = Blending(0, Fill::Erase);
        const CGDIPen   pen(rubber.GetFill(), &thick);
        const auto      draw = [&](IRenderTarget& target) {
            target.PushBlendBackground({});
            // The clip reaches 20 pixels past the page above and below, so its soft edge shows
            // just at the left and right sides.
            target.PushClipArea(CRect(5, -20, 35, 60), {.featherWidth = 12});
            Paint(target, {0, 0, 40, 40}, CGDIBrush(RGB(255, 0, 0)));
            if (stroked) {
                // Cuts the thick line to the same 15 to 25 by 5 to 10 that the other case erases
                // with a brush, so that a rubber in a pen is put to the same test.
                target.PushClipArea(CRect(15, 5, 25, 10), {});
                target.DrawLine({0, 8}, {40, 8}, &pen);
                target.PopClipArea();
            } else {
                Paint(target, {15, 5, 25, 10}, rubber);
            }
            Paint(target, {0, 0, 40, 40}, CGDIBrush(RGB(0, 0, 255)));
            target.PopClipArea();
            target.PopBlendBackground(false);
        };
        Target direct({40, 40}), replayed({40, 40});
        draw(direct);
        // The rubber lies in rows 5 to 10, that is in the first two stripes of 8 rows. The other
        // three must still fade red and blue separately, or the soft edge would change its colour
        // from one stripe to the next.
        ReplayInStripes(replayed, *Record(draw), 8);
        EXPECT_EQ(Distance(replayed.View(), direct.View()), 0) << stroked;
    }
}

// Elsewhere, the rubbers of a whole page would make each redraw of a small part slow.
TEST(Replay, ARubberBesideThePartIsDrawnOnlyWithinASoftClip) {
    // Counts the shapes that reach the target instead of drawing them; a rectangle arrives as a
    // polygon.
    struct Counting : Target {
        int  shapes = 0;
        void DrawPolyPolygon(const T2DArrayPoint&, const CArray<int>&, bool, const CGDIBrush*,
                             const CGDIPen*) override {
            ++shapes;
        }
    };
    for (const auto& [recorded, open] : {std::pair(0, 0), {6, 0}, {0, 6}}) { // widths of soft edges
        const auto tree = Record([&](IRenderTarget& page) {
            page.PushClipArea(CRect(0, 0, 40, 40), {.featherWidth = recorded});
            Paint(page, {0, 0, 10, 10});
            // Lies outside the area of 0 to 10 that is replayed below, so it can be left out
            // unless a soft edge is involved.
            Paint(page, {20, 20, 30, 30}, Blending(0, Fill::Erase));
            page.PopClipArea();
        });
        Counting   target;
        // A soft clip that is already open on the target counts just like a recorded one: the
        // replay has to look at both.
        target.PushClipArea(CRect(0, 0, 40, 40), {.featherWidth = open});
        DrawRenderTreeInArea(&target, {0, 0, 10, 10}, tree.get(), nullptr);
        EXPECT_EQ(target.shapes, recorded || open ? 2 : 1) << recorded << ' ' << open;

        // Where that will be replayed is not known.
        const auto again = Record([&](IRenderTarget& page) {
            DrawRenderTreeInArea(&page, {0, 0, 10, 10}, tree.get(), nullptr);
        });
        // The root, the clip and both rectangles, even with hard edges throughout.
        EXPECT_EQ(again->GetTotalNodeCount(), tree->GetTotalNodeCount());
    }
}

TEST(Replay, ASmallAreaLeavesTheTargetAsItWas) {
    Page target;
    // Two transforms on the stack, so that the test can tell a replay that restores the current
    // one from a replay that also disturbs the one beneath.
    target.PushWorldTransform(T2DLtScale(2));
    target.PushWorldTransform(T2DLtScale(3));
    target.SetIntensityGamma(0.5);
    // The recorded lines must not bring the pen back for good: the target has to suppress it again
    // after the replay.
    target.SetSupressPen(true);
    DrawRenderTreeInArea(&target, {20, 110, 84, 140}, Record(DrawEverything, pageSize, pageView).get(),
                         nullptr);

    EXPECT_GT(target.GetInkedArea(), 100);
    // Above the replayed area, which starts at row 110, though the page has ink to draw outside
    // it.
    EXPECT_EQ(target.At(30, 30), white);
    EXPECT_EQ(target.GetIntensityGamma(), 0.5);
    EXPECT_EQ(target.GetPolygonFillMode(), RenderTargetFillMode::Alternate);
    // The page turns filling of unclosed curves on, so finding it off shows that the setting was
    // put back.
    EXPECT_TRUE(target.HasSupressedPen() && !target.IsFillUnclosedCurves());
    EXPECT_EQ(target.GetDeviceClipRect(), CRect({}, pageSize));
    target.PopWorldTransform();
    EXPECT_EQ(target.GetWorldTransform(), T2DLtScale(2));
}

// ---- Bitmaps and plates

TEST(TreeBitmap, AtAnotherScaleAgreesWithCairo) {
    page::Scene scene = page::MakePage();
    std::erase_if(scene.items, [](const page::Item& item) { // circles stay circles, unlike cairo's
        return item.paint.kind != page::Paint::Solid && !item.transform.IsIdentity();
    });
    const page::TargetRoad road(scene);
    const auto             tree = Record(
        [&](IRenderTarget& target) {
        // Lays white under the scene, as a tree starts out transparent.
        Paint(target, page::toUnits.ApplyToMaxRect({0, 0, 700, 500}), CGDIBrush(0xFFFFFF));
        road.DrawOn(target);
        },
        {140, 100}, page::toPixels + T2DLtScale(0.2));
    page::CairoRoad theirs(scene);
    Draw(theirs);
    page::ExpectAlike(*tree->GetBitmap({700, 500}, {}, false), theirs.GetPixels(), FindEdges(scene));
}

TEST(TreeBitmap, PartsSizesAndAborts) {
    const auto tree = Record(
        [](IRenderTarget& target) {
        Paint(target, {0, 0, 250, 1000});
        },
        {100, 60}, T2DLtScale(0.1));
    // No size is given, so the bitmap gets that of the page, 100 by 60. The part is 500 of the
    // 1000 units across, which stretches it to double width: the paint ends at 250 / 500 * 100 =
    // 50.
    const auto half = GetRenderTreeBitmap(tree.get(), {}, {0, 0, 500, 600}, true);
    ASSERT_EQ(half->Size(), CSize(100, 60));
    EXPECT_EQ(PixelOf(*half, 49, 30).back(), 255);
    // Five channels, the inks and the alpha, all empty past the edge.
    EXPECT_EQ(PixelOf(*half, 50, 30), Pixel(5, 0));

    const auto flag = MakePtr<AbortFlag>();
    // Aborted before the start: the result is null and not a half-drawn bitmap.
    flag->Abort();
    EXPECT_FALSE(GetRenderTreeBitmap(tree.get(), {}, {}, false, flag.get()));
    // More pixels than can be held gives null too, as does a tree in which no drawing was ever
    // begun.
    EXPECT_FALSE(tree->GetBitmap({1 << 30, 1 << 30}, {}, false));
    EXPECT_FALSE(RenderTree().GetBitmap({}, {}, false));
}

TEST(TreeBitmap, Plates) {
    struct Cyan : CDrawMode {
        // Claims any bitmap, so the plate comes from Separate below and not from processing the
        // finished picture.
        bool                  CanSeparate(const CBitmap*) const override { return true; }
        Kernel::CPtr<CBitmap> Separate(const CBitmap* inks) const override {
            const auto plate =
                MakePtr<CLtBitmap>(inks->Width(), inks->Height(), 8, Kernel::ColourOrder::Grey);
            Kernel::StripChannel(*plate, *inks, 0);
            return fails ? nullptr : plate;
        }
        bool fails = false;
    } cyan;
    const auto tree  = Record([](IRenderTarget& target) {
        // The first ink is 200 of 255. Under an opacity of 128 about 100 of it is left, and a
        // plate is 255 where there is no ink, hence 155 in the painted half.
        const CCMYKColour ink(0xC8000000);
        Paint(target, {0, 0, 50, 100}, CGDIBrush(&ink, 128));
    });
    const auto plate = GetRenderTreeSeparation(tree.get(), {}, {}, &cyan);
    EXPECT_NEAR(PixelOf(*plate, 10, 10)[0], 255 - 100, 1);
    EXPECT_EQ(PixelOf(*plate, 60, 10), Pixel{255});

    const CDrawModeInvert negative;
    const auto            processed = GetRenderTreeSeparation(tree.get(), {}, {}, &negative);
    // A mode that makes no plate is applied to the picture as a whole: the bare paper turns black.
    EXPECT_EQ(PixelOf(*processed, 60, 10), black);
    cyan.fails = true;
    // A failed separation must reach the caller as null.
    EXPECT_FALSE(GetRenderTreeSeparation(tree.get(), {}, {}, &cyan));
}

TEST(TreeBitmap, PlatesHavePaperBeneath) {
    CCMYKColour spot(0xC8000000, u"Lagoon");
    spot.SetIsSpotColour(true);
    const CDrawModeSepSpot spotPlate(spot);
    const CDrawModeSepCMYK blackPlate(CDrawModeSepCMYK::SepBlack);
    const CCMYKColour      black(MakeKymc(0, 0, 0, 200));
    const struct {
        const CColour&   ink;
        const CDrawMode& plate;
        // The black ink shows with its 200 on the black plate. A spot colour prints at full
        // strength on the plate of its own, whatever amounts of the other inks describe it.
        int              full;
    } cases[] = {{black, blackPlate, 200}, {spot, spotPlate, 255}};
    for (const auto& [ink, mode, full] : cases)
        for (const Fill::BlendMode blend : {Fill::Multiply, Fill::Lighten, Fill::Screen, Fill::Overlay}) {
            const auto tree = Record([&](IRenderTarget& target) {
                CFillSolid fill(ink);
                fill.SetBlendMode(blend);
                Paint(target, {0, 0, 50, 100}, CGDIBrush(&fill, nullptr));
            });
            // Over white paper Multiply keeps the ink, which gives 55 for the black and 0 for the
            // spot colour. Lighten, Screen and Overlay with white give white, so the plate stays
            // at 255. Without paper beneath, the ink would come out the same in all four modes.
            EXPECT_NEAR(BYTE(GetRenderTreeSeparation(tree.get(), {}, {}, &mode)->GetColAtPixel(10, 10)),
                        blend == Fill::Multiply ? 255 - full : 255, 1)
                << full << ", blend mode " << blend;
        }
}

// ---- Bad input

TEST(Replay, StripesDrawTextAsTheirTargetDoes) {
    const auto drawText = [](IRenderTarget& target) {
        const CGDIFont font(u"DejaVu Sans", -200);
        // At this view the text starts at 10.4 and 40.4, between pixels, where a different way of
        // placing glyphs would show.
        target.DrawTextPos({104, 404}, u"Hog", {}, CGDIBrush::GetStockBlack(), nullptr, &font, nullptr,
                           TextAlign::Baseline | TextAlign::Left, false);
    };
    Target direct({100, 100}), replayed({100, 100});
    for (Target* target : {&direct, &replayed}) {
        target->SetViewTransform(T2DLtScale(0.1));
        // A setting of the target that the tree does not hold, so the replay has to take it over
        // from there.
        target->SetGlyphRunsEnabled(true);
    }
    drawText(direct);
    DrawRenderTreeInArea(&replayed, {0, 0, 100, 100}, Record(drawText, {100, 100}, T2DLtScale(0.1)).get(),
                         nullptr);
    EXPECT_EQ(Distance(direct.View(), replayed.View()), 0);
}

TEST(ReplayHostile, APictureThatCannotBeDrawnIsNotKeptQuiet) {
    // Says that it bends fills and then yields no bitmap, which stands for any failure in the
    // middle of a replay.
    struct Failing : WarpMeshDistortion {
        Failing() : WarpMeshDistortion(nullptr) {}
        bool                  IsDistortFills() const override { return true; }
        Kernel::CPtr<CBitmap> DistortBitmap(Kernel::CPtr<const CBitmap>, const CRect&, const T2DLtGeneral&,
                                            const T2DLtGeneral&, CRect&, const CRect*) const override {
            return nullptr;
        }
        using WarpMeshDistortion::DistortBitmap;
    };
    const auto tree = Record([](IRenderTarget& target) {
        target.PushDistortion(Kernel::MakePtr<Failing>());
        target.DrawBitmap(MixedPage::MakePicture(24).get(), {0, 0, 50, 50}, nullptr, nullptr,
                          RenderTargetBitmapQuality::Nearest);
        target.PopDistortion();
    });
    for (const int side : {20, 100}) { // on the target itself, and in stripes
        Target target({side, side});
        DrawRenderTreeInArea(&target, {0, 0, side, side}, tree.get(), nullptr);
        // Nobody looks at a replay while it runs, so the failure has to come out in the result of
        // EndDraw, also when it happened in a stripe.
        EXPECT_NE(target.EndDraw(), 0) << side;
    }
    EXPECT_FALSE(tree->GetBitmap({100, 100}, {}, false));
}

TEST(ReplayHostile, GroupsThousandsDeep) {
    // The smaller depth is recorded whole. The larger one goes past what the recorder accepts: it
    // drops groups and reports that, but has to keep a tree that can still be drawn.
    for (const int depth : {4000, 60'000}) {
        TreeRenderTarget recorder;
        recorder.BeginDraw();
        for (int i = 0; i < depth; ++i)
            i % 3 == 0   ? recorder.PushLayer(u"", true, false)
            : i % 3 == 1 ? recorder.PushClipArea(CRect(0, 0, 80, 10), {})
                         : recorder.PushTransparencyGroup({}, {});
        // Cut by the clips to the top ten rows, so 10 by 10 pixels remain at either depth. The
        // groups are left open.
        Paint(recorder, {0, 0, 10, 100});
        // Lies beyond the clips, which end at 80, so it erases nothing and must not widen the box.
        // It does bring a rubber into the deep nesting.
        Paint(recorder, {90, 0, 95, 100}, Blending(0, Fill::Erase));
        EXPECT_EQ(recorder.EndDraw() != 0, depth > 4000);
        EXPECT_EQ(recorder.HasLostGroups(), depth > 4000);
        // Box and replay have to get through the nesting without using up the call stack.
        EXPECT_EQ(recorder.GetTree()->GetRoot()->GetExactBBox({}, 1), CRect(0, 0, 10, 10));

        Target target({100, 100});
        DrawRenderTreeInArea(&target, {0, 0, 100, 100}, recorder.GetTree(), nullptr);
        EXPECT_EQ(target.GetInkedArea(), 100);
    }
}

TEST(ReplayHostile, PushesAndPopsInAnyOrder) {
    std::mt19937 random(1);
    // Eight of nine numbers lie from -10 to 109, near the page. The rest take any value of an int,
    // so rectangles may be inverted or too wide for their width to fit in one.
    const auto   number = [&] { return random() % 9 ? int(random() % 120) - 10 : int(random()); };
    const auto   rect   = [&] { return CRect(number(), number(), number(), number()); };

    // One recorder for all rounds, so whatever a round leaves pushed meets the next one.
    TreeRenderTarget            to;
    // The pops are drawn as freely as the pushes, so many find another kind of group open or none.
    // Scaling by 0, one choice in three, gives a transform that cannot be inverted.
    const std::function<void()> calls[] = {[&] {
        to.PushClipArea(rect(), {});
                                           },
                                           [&] {
        to.PopClipArea();
    },
                                [&] {
        to.PushClipArea(nullptr, {});
    },
        [&] { to.PopClipArea(); }, [&] { to.PushClipRect(rect()); }, [&] { to.PopClipRect(); },
        [&] { to.PushLayer(u"", true, true); }, [&] { to.PopLayer(); }, [&] { to.PushBlendTexture({}); },
        [&] { to.PopBlendTexture(); }, [&] { to.PushTransparencyGroup({}, {}); },
        [&] { to.PopTransparencyGroup(); }, [&] { to.PushDistortion(nullptr); }, [&] { to.PopDistortion(); },
        [&] { to.PushWorldTransform(T2DLtScale(random() % 3)); }, [&] { to.PopWorldTransform(); },
        [&] { to.SetWorldTransform(T2DLtRotate(number())); }, [&] { Paint(to, rect()); },
        [&] { to.DrawPictureBox(rect(), u"x", true); }, [&] { Paint(to, rect()); }, [&] {
            // The second count may be negative or far more than the points that are there.
            to.DrawPolyPolygon(T2DArrayPoint(rect(), true), {3, number()}, true, nullptr, nullptr);
        }};
    for (int round = 0; round < 200; ++round) {
        // One round in ten draws without BeginDraw, the very first among them, when the recorder
        // has no tree yet.
        if (round % 10 != 0)
            to.BeginDraw();
        for (int i = 0; i < 40; ++i)
            calls[random() % std::size(calls)]();
        to.EndDraw();

        Target target({60, 60});
        DrawRenderTreeInArea(&target, {0, 0, 60, 60}, to.GetTree(), nullptr);
        target.PaintAll();
        // All 60 by 60 pixels must take the paint: a clip that the replay forgot to pop would
        // leave some of them bare.
        ASSERT_EQ(target.GetInkedArea(), 3600) << "the replay has left something pushed";
    }
}

TEST(ReplayHostileThreads, AnAbortAtAnyMomentLeavesTheNextReplayRight) {
    const auto tree = Record(DrawEverything, pageSize, pageView);
    Page       right, target;
    DrawRenderTreeInArea(&right, {{}, pageSize}, tree.get(), nullptr);
    // Ten moments from 0 to 2.7 milliseconds. Even steps go through DrawRenderTreeInArea and odd
    // ones through a visitor that works on the target itself, so both ways of unwinding are met.
    for (int delay = 0; delay < 3000; delay += 300) {
        const auto         flag = MakePtr<AbortFlag>();
        // Declared after the flag and joined at the end of each round, so it cannot abort a later
        // replay or touch a flag that is gone.
        const std::jthread user([&] {
            std::this_thread::sleep_for(std::chrono::microseconds(delay));
            flag->Abort();
        });
        if (delay % 600 == 0)
            DrawRenderTreeInArea(&target, {{}, pageSize}, tree.get(), flag.get());
        else
            RenderTargetRenderTreeVisitor(target, {{}, pageSize}, flag.get()).VisitTree(tree.get());
    }
    target.Clear(CRGBColour(0xFFFFFF));
    // The whole page as a single stripe. Clear resets the pixels but not the state, so a
    // transform, clip or group left over from an aborted replay would show as a difference.
    ReplayInStripes(target, *tree, pageSize.cy);
    EXPECT_EQ(Distance(target.View(), right.View()), 0);
}

} // namespace
