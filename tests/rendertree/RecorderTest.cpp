// What is recorded, and what nodes tell of themselves
#include "platform/base/Host.h"
#include "src/colour/CMYKColour.h"
#include "tests/rendertree/Recording.h"

#include <gmock/gmock.h>

#include <thread>

using namespace test;
using Kernel::MakePtr;

namespace {

// The index counts the direct children of the root. A wrong index or another kind of node throws,
// which fails the test instead of reading a wrong object.
const TreeNodeText& TextAt(const RenderTree& tree, size_t index) {
    return dynamic_cast<const TreeNodeText&>(*ChildrenOf(tree.GetRoot()).at(index));
}

TEST(Recorder, EachCallBecomesItsSimplestNode) {
    struct Missing : IPictureResource {
        Kernel::CPtr<const CBitmap> GetBitmap(bool) const override { return nullptr; }
        const TCFileName&           GetFileName() const override { return name; }
        CSize                       GetOriginalSize() const override { return {}; }
        TCFileName                  name{u"lost.png"};
    } missing;
    // At the scale of 0.001 this is 90 pixels wide and fits the page of 100.
    const CRect         box(0, 0, 90'000, 90'000);
    const T2DArrayPoint two = Path({{0, 0}, {9, 9}}), ring(box, true);
    T2DPolyPolyCurve    single;
    single.Add(MakePtr<T2DPolyCurve>());
    single.GetAt(0)->AddRect(box);

    using To = IRenderTarget&;
    const std::pair<std::function<void(To)>, const char*>
        cases[] = {{[&](To to) { to.DrawPolyPolyline(two, {2}, nullptr); }, "Line"},
                   {[&](To to) { to.DrawPolyPolygon(ring, {3}, true, nullptr, nullptr); }, "Polygon"},
                   {[&](To to) {
        // The counts use up the points of the ring, 2 + 3. The next case asks for 4 + 4, more than
        // an outline of a box has, and must leave no node at all.
        to.DrawPolyPolygonLine(ring, {2, 3}, true, nullptr);
                    },
                    "PolyPolygon"},
                   {[&](To to) {
        to.DrawPolyPolygon(ring, {4, 4}, true, nullptr, nullptr);
                    },
                    ""},
        {[&](To to) { to.DrawPolyPolyCurve(&single, nullptr, nullptr); }, "PolyCurve"},
        {[&](To to) {
        to.DrawBitmap(nullptr, {0, 0, 0, 9}, nullptr, nullptr, {});
         },
         ""},
        {[&](To to) { to.DrawTextBBox(box, u"a", {}, nullptr, nullptr, nullptr, nullptr, 0, false); },
         "Rectangle Line Line"},
        {[&](To to) { to.DrawTiledFrameResource(&missing, box, {}, nullptr, {}); }, "Rectangle Line Line"},
        {[&](To to) { to.DrawBitmapResource(&missing, box, nullptr, {}); },
         "Rectangle Line Line ClipAreaPolygon(Rectangle Text)"},
        {[&](To to) {
        // Neither PopLayer finds a layer to close, so both have to be ignored: the rectangle still
        // lands in the simple group. The two groups are left open, and EndDraw has to yield a
        // whole tree all the same.
        to.PopLayer(), to.PushBlendBackground(box), to.PushSimpleGroup(), to.PopLayer(), Paint(to, box);
         },
         "BlendBackground(SimpleGroup(Rectangle))"}};
    for (const auto& [call, shape] : cases)
        EXPECT_EQ(ShapeOf(Record(call, {100, 100}, T2DLtScale(0.001))->GetRoot()), shape);
}

TEST(Recorder, SharesWhatIsCountedAndCopiesLocals) {
    // This brush lives under a reference count, so the node can hold the very same object. The one
    // on the stack below has to be copied, as it changes and then dies before the replay.
    const auto counted = CGDIBrush::CreateSolidBrush(RGB(1, 2, 3));
    const auto tree    = Record([&](IRenderTarget& target) {
        Paint(target, {0, 0, 5, 5}, *counted);
        CGDIBrush local(RGB(255, 0, 0));
        Paint(target, {0, 0, 5, 5}, local);
        // The rectangle painted before this must keep its red, so a node may not look at the brush
        // again later.
        local.SetFill(CFillSolid::GetStockBlack());
        Paint(target, {5, 0, 10, 5}, local);
        // The last rectangle would cover all three pixels tested below if the suppressed brush
        // were still used.
        target.SetSupressBrush(true);
        Paint(target, {0, 0, 40, 40}, local);
    });
    EXPECT_EQ(tree->GetRoot()->GetFirstChild()->AsGraphic()->GetBrush(), counted.get());
    Target target;
    ReplayInStripes(target, *tree, 40);
    EXPECT_EQ(target.At(2, 2), (Pixel{0, 0, 255, 255}));
    EXPECT_EQ(target.At(7, 2), black);
    EXPECT_EQ(target.At(20, 20), white);
}

TEST(Recorder, AlignsWrapsAndCutsText) {
    const CGDIFont   font(u"DejaVu Sans", -100);
    // Seven glyphs, one for each character of "one two".
    const CWordArray glyphs(7, 40);
    const CRect      nominal = font.GetNominalBBox({}, &glyphs), box(1000, 1000, 1300, 1400);
    const auto       tree    = Record([&](IRenderTarget& target) {
        const auto inBox = [&](unsigned flags) {
            target.DrawTextBBox(box, u"one two", glyphs, nullptr, nullptr, &font, nullptr, flags, false);
        };
        // The children of the root come in this order: 0 is the aligned text, 1 the one with the
        // ellipsis, 2 and 3 the two wrapped lines, and 4 the text without a box.
        inBox(TextAlign::Right | TextAlign::Bottom);
        inBox(TextAlign::Ellipsis);
        inBox(TextAlign::WordWrap);
        target.DrawTextPos({}, u"", CWordArray(6, 42), nullptr, nullptr, &font, nullptr, 0x11, false);
    });
    // The origin is set back from the corner of the box by the right and bottom of the nominal
    // box, so that the text ends at 1300 and 1400.
    EXPECT_EQ(TextAt(*tree, 0).GetPosition(), CPoint(1300 - nominal.right, 1400 - nominal.bottom));
    EXPECT_EQ(TextAt(*tree, 0).GetGlyphs().size(), 7u);
    EXPECT_EQ(TextAt(*tree, 0).GetState().fillMode, RenderTargetFillMode::Winding);
    EXPECT_TRUE(TextAt(*tree, 1).GetText().ends_with(u"..."));
    EXPECT_EQ(TextAt(*tree, 3).GetPosition(), CPoint(1000, 1000 + nominal.Height()));
    // Once a text is cut or wrapped, the glyphs given for the whole string no longer match its
    // characters, so the parts must not carry them.
    for (const size_t part : {1, 2, 3})
        EXPECT_TRUE(TextAt(*tree, part).GetGlyphs().empty());
    // Six glyphs of 42, which is 2a in hexadecimal: four are written out and dots stand for the
    // rest.
    EXPECT_THAT(TextAt(*tree, 4).AsStringA(), testing::EndsWith(" \"g+002ag+002ag+002ag+002a...\""));
}

TEST(Recorder, BoxesAndVisibilityFollowTheClips) {
    const auto tree = Record([](IRenderTarget& target) {
        Paint(target, {11, 21, 29, 39});
        // The page ends at 100. A rectangle that starts at 102 is out, while one that just touches
        // the clip, as further down at 50, still counts as in.
        EXPECT_FALSE(target.IsRectInClip({102, 0, 110, 10}));
        target.PushClipRect({});
        EXPECT_FALSE(target.IsRectInClip({0, 0, 10, 10}));
        // Nothing of this can be seen, yet a node is recorded; its device box is empty.
        Paint(target, {0, 0, 10, 10});
        // A clip rectangle replaces the one around it and is not intersected with it. Otherwise
        // the empty one would hide all that follows.
        target.PushClipRect({50, 50, 60, 60});
        EXPECT_TRUE(target.IsRectInClip({40, 40, 50, 50}));
        Paint(target, {0, 0, 100, 55});
    });
    const auto top  = ChildrenOf(tree->GetRoot());
    // The box is written as top, left; bottom, right, and lies one pixel outside the painted 11,
    // 21, 29, 39 on each side.
    EXPECT_THAT(top[0]->AsStringA(), testing::EndsWith(") 20,10; 40,30"));
    EXPECT_EQ(ChildrenOf(top[1])[0]->GetDeviceBBox(), CRect());
    // The paint is cut to 50, 50, 60, 55 by the inner clip and then doubled by the view.
    EXPECT_EQ(top[1]->GetExactBBox(T2DLtScale(2), 1), CRect(100, 100, 120, 110));
    EXPECT_EQ(tree->GetTotalBBox(), CRect(10, 20, 61, 56));
    // The root, three rectangles and two clips.
    EXPECT_EQ(tree->GetTotalNodeCount(), 6);
    // Halved, the corners are 0.5 and 2.5; rounding outwards gives 0 and 3.
    EXPECT_EQ(tree->ToRecordedPixels({1, 1, 5, 5}, T2DLtScale(2)), CRect(0, 0, 3, 3));
}

TEST(TreeNodes, TellWhatTheyHoldAndCover) {
    const CCMYKColour cyan(0xFF000000);
    const auto        tree = Record([&](IRenderTarget& target) {
        target.PushSimpleGroup(); // two corners, half of them in inks
        Paint(target, {0, 0, 10, 10}, CGDIBrush(&cyan));
        Paint(target, {80, 80, 90, 90});
        target.PopSimpleGroup();
        target.PushTransparencyGroup({}, {.blendMode = Fill::Multiply});
        Paint(target, {40, 40, 50, 50}, CGDIBrush(&cyan));
        target.PopTransparencyGroup();
        target.PushTransparencyGroup({}, {});
        Paint(target, {45, 45, 55, 55}, Blending(0, Fill::Erase));
        target.PopTransparencyGroup();
    });
    const auto        top  = ChildrenOf(tree->GetRoot());
    // Two boxes of equal size, one in inks: half is not enough to prefer CMYK.
    EXPECT_FALSE(top[0]->IsCMYKPreferred() || top[0]->UsesBlendModes());
    EXPECT_TRUE(top[1]->IsCMYKPreferred() && top[1]->UsesBlendModes());
    // The box of the first group spans this rectangle, but neither of its two corners touches it.
    // The rectangle in the third group overlaps this one from 45 to 50 and so is not the first
    // there.
    EXPECT_TRUE(ChildrenOf(top[1])[0]->IsDrawnFirst());
    EXPECT_FALSE(ChildrenOf(top[2])[0]->IsDrawnFirst());
    // A rubber inside a transparency group works on that group alone, so the group reports a blend
    // mode but no erasing to what surrounds it.
    EXPECT_TRUE(top[2]->UsesBlendModes() && !top[2]->UsesBlendErase());

    // A copy takes the values of a node, its box among them, but none of its links: a node that
    // shared them would seem to stand in a tree that does not know it.
    const TreeNodeSimpleGroup copy = dynamic_cast<const TreeNodeSimpleGroup&>(*top[0]);
    EXPECT_EQ(copy.GetDeviceBBox(), top[0]->GetDeviceBBox());
    EXPECT_FALSE(copy.GetParent() || copy.GetNext() || copy.GetFirstChild());
}

TEST(RenderTree, SharesOnlyWithTheLastTwoValues) {
    RenderTree tree;
    const auto identity = &tree.BeginTree()->GetTransform();
    const auto make     = [&](double scale) { return tree.MakeTransform(T2DLtScale(scale)); };
    const auto first    = make(2);
    make(3);
    // Finding the 2 again does not make it the newest value. The last two are still 2 and 3, so
    // the 4 pushes the 2 out and the next request for it makes a new transform.
    EXPECT_EQ(make(2), first);
    make(4);
    EXPECT_NE(make(2), first);
    // The identity that the tree began with is found however many values came after it.
    EXPECT_EQ(make(1), identity);
}

TEST(Recorder, PastItsTimeItAbortsTheFlagAndGoesOn) {
    for (const bool userAborts : {false, true}) {
        const auto       flag = MakePtr<AbortFlag>();
        TreeRenderTarget recorder;
        recorder.SetAbortFlag(flag.get());
        recorder.SetMaximumAllowedDrawTime(1);
        // Painted before BeginDraw, so it is not in the tree: the count of 2 below is the root and
        // the later rectangle, which is recorded although the time was already over.
        Paint(recorder, {0, 0, 9, 9});
        recorder.BeginDraw();
        std::this_thread::sleep_for(std::chrono::milliseconds(20));
        Paint(recorder, {0, 0, 9, 9});
        recorder.EndDraw();
        EXPECT_TRUE(*flag->GetPtr() != 0 && recorder.DrawExceededMaximumAllowedTime());
        EXPECT_EQ(recorder.GetTree()->GetTotalNodeCount(), 2);
        if (userAborts)
            flag->Abort();
        // Takes back what the overrun did to the flag, but not an abort by the user, even one that
        // came after the overrun.
        flag->ClearOverrun();
        EXPECT_EQ(flag->IsAborting(), userAborts);
    }
}

TEST(TreeVisitor, ByItselfReachesEveryLeafInEveryKindOfGroup) {
    struct Counter : RenderTreeVisitor {
        // The one method overridden here: the count is right only if the default handling of each
        // group goes on to its children and that of each leaf ends in this call.
        void VisitDrawNode(const TreeNode*) override { ++leaves; }
        int  leaves = 0;
    } counter;
    const auto tree = Record([](IRenderTarget& target) {
        const CRect    box(0, 0, 9, 9);
        const CGDIFont font(u"DejaVu Sans", -9);
        const CGDIPen  pen(COLORREF(0), 1);
        const auto     picture = Target({2, 2}).Detach(nullptr);
        T2DCurve       oval;
        AppendEllipseOrPie(oval, box, 0, 36000);
        T2DPolyCurve ovals;
        ovals.Add(oval);

        // The groups are left open on purpose of nesting: each following call lands deeper, so one
        // group that did not pass the visit on would lose all leaves below it.
        target.PushClipRect(box);
        target.PushClipArea(box, {});
        target.PushClipArea(&ovals, {});
        target.PushLayer(u"", true, false);
        target.PushBlendTexture({});
        target.PushTransparencyGroup({}, {});
        target.DrawLine({0, 0}, {9, 9}, &pen);
        target.DrawPolygon({box, true}, nullptr, &pen);
        target.DrawCurve(oval, nullptr, &pen);
        target.DrawPolyCurve(&ovals, nullptr, &pen);
        target.DrawTextPos({0, 9}, u"a", {}, nullptr, &pen, &font, nullptr, 0, false);
        target.PushDistortion(nullptr);
        target.DrawBitmap(picture.get(), box, nullptr, nullptr, {});
        target.DrawTiledFrame(picture.get(), box, {}, {}, nullptr, {});
    });
    counter.VisitTree(tree.get());
    // Line, polygon, curve, poly curve, text, bitmap and tiled frame.
    EXPECT_EQ(counter.leaves, 7);
}

TEST(TreeVisitor, StopsAtAnAbortAndPumpsOnlyIfItMay) {
    struct Counter : RenderTreeVisitor {
        void VisitDrawNode(const TreeNode*) override {
            // The third leaf is the first one of the second group, so the abort has to end both
            // the walk through that group and the walk through the root, with three of six leaves
            // unseen.
            if (++leaves == 3)
                Abort();
            // PumpUI tells whether to stop, also for a visitor that may not pump.
            EXPECT_EQ(PumpUI(), leaves == 3);
        }
        int leaves = 0;
    };
    const auto tree   = Record([](IRenderTarget& target) {
        for (int i = 0; i < 3; ++i) {
            target.PushSimpleGroup();
            Paint(target, {0, 0, 9, 9});
            target.DrawEllipse({0, 0, 9, 9}, nullptr, nullptr, 0, 9000);
            target.PopSimpleGroup();
        }
    });
    int        pumped = 0;
    Host().pump       = [&] { return ++pumped; };
    // The pass without permission comes first, because the counter of pumps is not reset between
    // the two.
    for (const bool may : {false, true}) {
        Counter counter;
        if (may)
            counter.SetCanPumpUI();
        tree->Accept(counter);
        EXPECT_EQ(counter.leaves, 3);
        EXPECT_EQ(pumped > 0, may);
    }
    // The hook refers to a local variable and the host outlives this test.
    Host().pump = nullptr;
}

} // namespace
