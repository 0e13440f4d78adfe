// A screen tells no history
#include "platform/base/Host.h"
#include "tests/rendertarget/Target.h"
#include "tests/support/MixedPage.h"

#include <TovixGDI/Screens.h>

#include <algorithm>
#include <cstring>
#include <random>
#include <thread>

using namespace test;
using Kernel::MakePtr;

namespace {

// Checks that a screen redrawn piece by piece ends up with the same pixels as one drawn afresh.
// Document holds the page, its scroll and its counters, and reports the areas that a move or
// scroll made stale; Screen ties it to an opaque bitmap and redraws what was reported. The
// expected picture comes from a second screen built from the same page and scroll. Areas travel in
// page units, a thousand to the pixel, so they depend on the scroll at the moment they are
// computed. The later tests put CScreenRC and CLocalScreenRC through checks of the same kind.
constexpr CRect window(0, 0, 300, 220);

// The mixed page in a window, with a translucent shape that moves over it
struct Document : RenderTargetDraw, CRenderer {
    // The oval is appended last, so page.items.back() is the moving shape for GetShapeBox and
    // Change. An item added after it would be moved in its place.
    Document() { page.AddOval({0, 0, 60, 50}, RGB(0, 200, 90), 120); }

    // Scales first and shifts by whole pixels afterwards: with scroll.x at 20, page x 50'000 lands
    // on pixel 50 - 20 = 30.
    T2DLtGeneral GetView() const { return T2DLtScale(1. / 1000) + T2DLtTranslate(-scroll.x, -scroll.y); }
    // Inverts the current view, so the answer changes with scroll: with scroll.x at 20, pixel 30
    // gives page x 50'000.
    CRect        ToPage(const CRect& pixels) const { return GetView().GetInverse().ApplyTo(pixels, false); }
    // Uses the shape's present transform, so a caller that wants the old place has to ask before
    // moving it.
    CRect GetShapeBox() const { return page.items.back().transform.ApplyToMaxRect(page.items.back().box); }

    void Render(CRenderContext* context) override {
        ++calls;
        page.Render(context);
    }
    // The counting road into the page; the overload for a bare target below leaves the counters
    // and the hook alone.
    void Draw(RenderTargetContext* context) override {
        ++calls;
        // The cast succeeds when the screen is recording into a tree and fails when it draws
        // directly; the bool adds 1 or 0.
        recorded += dynamic_cast<TreeRenderTarget*>(context->GetRenderTarget()) != nullptr;
        // Runs after calls has been raised, so a hook sees 1 during the first call, and before the
        // page is drawn, so it can upset the target first.
        if (before)
            before(*context);
        Draw(*context->GetRenderTarget());
    }
    void Draw(IRenderTarget& target) const {
        page.Draw(target);
        // Adds a box for a picture file by name, so the comparisons cover that kind of drawing as
        // well.
        target.DrawPictureBox(CRect(20'000, 30'000, 220'000, 170'000), u"missing.png", true);
    }
    // Counts as one call although two targets are drawn, because the back buffer goes through the
    // plain overload.
    void DrawWithBackBuffer(RenderTargetContext* context, RenderTargetContext* back) override {
        Draw(context);
        Draw(*back->GetRenderTarget());
    }

    // Moves the shape or scrolls, and tells the screen.
    template <class Scroll, class Invalidate>
    void Change(std::mt19937& random, Scroll scrollScreen, Invalidate invalidate) {
        // One change in two moves the shape, the others scroll.
        if (random() % 2) {
            // The old place must be reported before the transform changes and the new place after
            // it, or the shape would leave a trail behind.
            invalidate(GetShapeBox(), random() % 2);
            // Offsets reach 339 by 249 pixels in a window of 300 by 220, so the shape can also
            // leave the view entirely.
            page.items.back().transform = T2DLtTranslate(random() % 340 * 1000, random() % 250 * 1000);
            return invalidate(GetShapeBox(), random() % 2);
        }
        // Gives -30 to 30 across and -20 to 20 down. The cast comes before the subtraction because
        // the generator's numbers are unsigned and would wrap below zero.
        const int dx = int(random() % 61) - 30, dy = int(random() % 41) - 20;
        scroll.Offset(dx, dy);
        // Scrolling the document forward by dx moves the pixels already on the screen back by dx,
        // hence the signs.
        scrollScreen(-dx, -dy);
        // Finds where the scroll laid bare a strip: dx = 10 exposes pixels 290 to 300 at the
        // right, dx = -10 exposes 0 to 10 at the left. A dx of 0 gives an empty strip.
        const int x = dx > 0 ? window.right - dx : 0, y = dy > 0 ? window.bottom - dy : 0;
        // scroll has already changed here, so ToPage turns the strips into page units of the new
        // view, the one the next update draws with.
        invalidate(ToPage({x, 0, x + std::abs(dx), window.bottom}), true);
        invalidate(ToPage({0, y, window.right, y + std::abs(dy)}), true);
    }

    MixedPage                                 page = MixedPage::Make();
    // Counted in pixels, unlike the page's own units.
    CPoint                                    scroll;
    // The two are equal when each call so far was recorded, and recorded stays at 0 when the
    // screen draws directly.
    int                                       calls = 0, recorded = 0;
    // Optional; an empty function is skipped.
    std::function<void(RenderTargetContext&)> before;
};

// Keeps a reference to its document, so the document has to outlive it.
struct Screen : ScreenDrawing {
    explicit Screen(Document& document, BitmapRenderPixelFormat::Type format = Rgba) : document(document) {
        target->Create(window.Size(), format, BitmapRenderBlendFormat::Opaque);
        SetRenderContext(MakePtr<RenderTargetContext>(target.get()));
        Create(window);
        // Makes the first Update draw the whole window. Tests that want to choose the areas
        // themselves call ClearInvalidAreas first.
        InvalidateAll();
    }

    void InvalidateAll() { AddInvalidArea(document.ToPage(window)); }

    // Sets the view anew each time, as the document may have scrolled since the last update; a
    // back buffer needs the same view to show the same picture.
    void Update(bool useTree, bool unlimited = true) {
        target->SetViewTransform(document.GetView());
        if (back)
            back->SetViewTransform(document.GetView());
        Draw(&document, true, unlimited, useTree);
    }

    // Draws the present state from scratch, directly and without a tree, and compares bitmaps; 0
    // means equal.
    int DistanceFromFresh(const BitmapRenderTarget& drawn) const {
        // A separate document keeps the counters and the hook of the tested one out of the
        // reference drawing. It is declared before the screen that refers to it, so it is
        // destroyed after it.
        Document same;
        same.page   = document.page;
        same.scroll = document.scroll;
        // Takes over the pixel format, so that the two bitmaps are comparable.
        Screen fresh(same, drawn.GetPixelFormat());
        fresh.Update(false);
        return Distance(*fresh.target->GetBitmap(), *drawn.GetBitmap());
    }

    Document&                        document;
    // back stays null unless a test supplies a back buffer, which is why Update checks it.
    Kernel::CPtr<BitmapRenderTarget> target = MakePtr<BitmapRenderTarget>(), back;
};

// With Num Lock a page is recorded however long that takes.
class Screens : public testing::Test {
protected:
    Screens() {
        Host().keyToggled = [](int key) { return key == VK_NUMLOCK; };
    }
    // The host is shared with other tests, so the key hook must not outlast the fixture.
    ~Screens() override { Host().keyToggled = nullptr; }

    Document     document;
    // A fixed seed repeats the same moves in each run, so a failure can be reproduced.
    std::mt19937 random{5};
};

TEST_F(Screens, NothingIsDrawnBeyondTheWindow) {
    for (const bool useTree : {false, true}) {
        Screen screen(document);
        screen.Update(useTree);
        // A copy is needed, because the second update draws into the same bitmap.
        const auto before = screen.target->GetBitmap()->Clone();
        CRect      part   = window;
        part.right /= 2;
        screen.SetRect(part);
        // The page is the same in both drawings, so this new erase colour is what makes pixels in
        // the left half differ.
        screen.SetEraseColour(0, 0);
        // Reports the whole window on purpose, although the screen now covers just its left 150
        // pixels.
        screen.InvalidateAll();
        screen.Update(useTree);
        int changed = 0, beyond = 0;
        // Compares the first three bytes of a pixel and leaves out the fourth. Differences at x
        // below 150 count as changed, the rest as beyond.
        for (int y = 0; y < window.bottom; ++y)
            for (int x = 0; x < window.right; ++x)
                if (std::memcmp(screen.target->GetBitmap()->GetView().Row(y) + 4 * x,
                                before->GetView().Row(y) + 4 * x, 3) != 0)
                    ++(x < part.right ? changed : beyond);
        EXPECT_GT(changed, 0);
        EXPECT_EQ(beyond, 0);
    }
}

TEST_F(Screens, AfterMovesAndScrollsEqualAFreshDrawingOnAllThreads) {
    for (const auto format : bothFormats)
        for (const bool useTree : {false, true}) {
            Screen screen(document, format);
            // Counts start afresh for this format and mode, while the moves and the scroll carry
            // on from the previous round.
            document.calls = document.recorded = 0;
            for (int step = 0; step < 25; ++step) {
                screen.Update(useTree);
                document.Change(
                    random, [&](int dx, int dy) { screen.Scroll(dx, dy); },
                    [&](const CRect& area, bool join) {
                    // One step in three, from step 0 on, lets the screen decide about merging;
                    // there the join flag is dropped.
                    step % 3 ? screen.AddInvalidArea(area, join) : screen.AddInvalidAreaSmartMerge(area);
                    });
            }
            // The loop ends with a change, which still has to be drawn before the comparison.
            screen.Update(useTree);
            EXPECT_EQ(screen.DistanceFromFresh(*screen.target), 0) << format << useTree;
            // With a tree every call must have been recorded, without one none.
            EXPECT_EQ(document.recorded, useTree ? document.calls : 0);
        }
}

TEST_F(Screens, AnOverrunIsDrawnAgainDirectlyAndEndsRecording) {
    Screen screen(document);
    screen.back = MakePtr<BitmapDeviceRenderTarget>();
    screen.back->Create(window.Size(), Rgba, BitmapRenderBlendFormat::Opaque);
    screen.SetBackBufferRenderContext(MakePtr<RenderTargetContext>(screen.back.get()));
    // Sleeps 30 ms past the limit during the first call, so the recording overruns and the repeat
    // does not.
    document.before = [&](RenderTargetContext&) {
        if (document.calls == 1)
            std::this_thread::sleep_for(std::chrono::milliseconds(ScreenDrawing::recordingTimeLimit + 30));
    };
    int reports = 0;
    Host().log  = [&](std::string_view) { ++reports; };
    // Passing false for unlimited lets the time limit apply, in spite of the fixture's Num Lock.
    screen.Update(true, false);
    // The hook refers to a local counter and has to go before the test returns.
    Host().log = nullptr;
    EXPECT_EQ(reports, 1);
    // One call was the recording that took too long, the other the direct drawing that replaced
    // it.
    EXPECT_EQ(document.calls, 2);
    EXPECT_FALSE(screen.IsAborting());
    EXPECT_EQ(screen.DistanceFromFresh(*screen.target), 0);
    EXPECT_EQ(screen.DistanceFromFresh(*screen.back), 0);

    // The count stays at the 1 from the overrun, so this second update was drawn directly although
    // a tree was asked for.
    screen.InvalidateAll();
    screen.Update(true, false);
    EXPECT_EQ(document.recorded, 1);
}

TEST_F(Screens, HostileHostsLeaveTheNextRedrawRight) {
    for (const bool useTree : {false, true})
        for (const bool abort : {false, true}) {
            Screen screen(document);
            // Leaves the target's stacks in disorder: it pops a clip it did not push, then pushes
            // transforms, clips and groups that it does not pop.
            document.before = [&](RenderTargetContext& context) {
                IRenderTarget& target = *context.GetRenderTarget();
                target.PopClipRect();
                target.PushWorldTransform(T2DLtScale(2));
                target.PushClipArea(CRect(0, 0, 50'000, 50'000), {.featherWidth = 5000});
                target.PushClipRect({0, 0, 5, 5});
                target.PushDistortion(nullptr);
                // Without an abort the groups nest 5000 deep; with one, two are enough.
                for (int i = 0; i < (abort ? 2 : 5000); ++i)
                    target.PushSimpleGroup();
                target.PushTransparencyGroup({}, {.opacity = 9});
                context.SetAbort(abort);
            };
            screen.Update(useTree);
            EXPECT_EQ(screen.IsAborting(), abort);
            // The areas count as dealt with even after an abort, so the test has to report the
            // window again below.
            EXPECT_FALSE(screen.HasInvalidAreas());

            // The abort flag survives the update and must be taken back before the screen is used
            // again.
            screen.SetAbort(false);
            document.before = nullptr;
            screen.InvalidateAll();
            screen.Update(useTree);
            EXPECT_EQ(screen.DistanceFromFresh(*screen.target), 0) << useTree << abort;
        }
}

TEST_F(Screens, DrawJoinedAreasInOneCallAndNothingBetweenThem) {
    // A joined pair costs one call and a separate pair two. An empty area adds no call, whether it
    // follows a joined one or stands alone.
    const struct {
        std::vector<CInvalidArea> areas;
        int                       calls;
    } cases[] = {{{{{10, 10, 90, 90}, true}, {{200, 120, 280, 200}, true}}, 1},
                 {{{{10, 10, 90, 90}, false}, {{200, 120, 280, 200}, false}}, 2},
                 {{{{10, 10, 90, 90}, true}, {{}, false}}, 1},
                 {{{{}, false}}, 0}};
    for (const auto& [areas, calls] : cases) {
        Screen screen(document);
        // Removes the whole window that the constructor reported, which would hide what the listed
        // areas do.
        screen.ClearInvalidAreas();
        // Serves as a mark for untouched pixels, and reads the same in either byte order.
        screen.target->Clear(CRGBColour(0x020102)); // no grey: the page has them all
        for (const CInvalidArea& each : areas)
            screen.AddInvalidArea(document.ToPage(each.area), each.combineWithNext);
        document.calls = 0;
        screen.Update(true);
        EXPECT_EQ(document.calls, calls);
        // A pixel must have lost the mark exactly when one of the areas holds it, so the gap
        // between joined areas has to keep it. The right and bottom edges of an area lie outside
        // it.
        for (int y = 0; y < window.bottom; ++y)
            for (int x = 0; x < window.right; ++x)
                ASSERT_EQ(
                    PixelOf(*screen.target->GetBitmap(), x, y) != (Pixel{2, 1, 2, 255}),
                    std::ranges::any_of(areas, [&](auto& each) { return each.area.PtInRect(CPoint(x, y)); }));
    }
}

// The page has a translucent shape, whose blending must not leave transparency in the bitmap on
// either road.
TEST_F(Screens, AnOpaqueTargetsBitmapIsOpaque) {
    Document document;
    Screen   screen(document);
    for (const bool useTree : {false, true}) {
        screen.InvalidateAll();
        screen.Update(useTree);
        EXPECT_FALSE(screen.target->GetBitmap()->IsTransparent());
    }
}

TEST_F(Screens, EraseToTheColourOfTheirKindOfBitmap) {
    Document document;
    for (const auto format : bothFormats) {
        Screen screen(document, format);
        // The first colour is for Rgba and the second for the ink format. Both are read from the
        // low byte up: 0x010203 gives 3, 2, 1 and 0x281E140A gives 10, 20, 30, 40.
        screen.SetEraseColour(0x010203, 0x281E140A);
        screen.Erase({0, 0, 5, 5});
        // The last pixel inside the erased square.
        Pixel erased = PixelOf(screen.target->GetBitmap()->GetView(), 4, 4);
        if (format != Rgba) { // whose alpha nobody looks at
            EXPECT_EQ(erased.back(), 255);
        }
        // Drops the alpha, so that just the colour channels are compared.
        erased.pop_back();
        EXPECT_EQ(erased, format == Rgba ? (Pixel{3, 2, 1}) : (Pixel{10, 20, 30, 40}));
    }
}

TEST_F(Screens, MergeNeighboursAndKeepAreasWhenTheyAreToldTo) {
    Screen screen(document);
    screen.ClearInvalidAreas();
    // Areas now survive an update, which the last check relies on.
    screen.SetAutoClearInvalidAreas(false);
    // The first two squares share the edge at x = 10 and become one area; the third lies apart.
    // That makes two calls.
    for (const CRect& area : {CRect(10, 0, 20, 10), CRect(0, 0, 10, 10), CRect(100, 100, 110, 110)})
        screen.AddInvalidAreaSmartMerge(document.ToPage(area));
    Host().keyToggled = nullptr;
    screen.Update(true);
    EXPECT_EQ(document.calls, 2);
    EXPECT_EQ(document.recorded, 0) << "unlimited, and without Num Lock";
    // An inactive screen draws nothing, so the count stays at 2 and the areas stay too.
    screen.SetActive(false);
    screen.Update(true);
    EXPECT_EQ(document.calls, 2);
    EXPECT_TRUE(screen.HasInvalidAreas());
}

// ---- The first road

void DrawAll(CScreenRC& screen, Document& document) {
    // Both the tested screen and the fresh one go through here, so they differ in nothing but
    // their history.
    screen.SetRect(window);
    screen.SetViewTransform(document.GetView());
    screen.AddInvalidRegion(document.ToPage(window), false, false, false);
    screen.Update(&document, true, true);
}

TEST_F(Screens, ScreenContextsEqualAFreshDrawingOnAllThreads) {
    for (const bool exact : {false, true}) {
        CScreenRC screen(RC_ColourOrder::Bgr, exact ? 4 : 1), fresh;
        DrawAll(screen, document);
        for (int step = 0; step < 25; ++step) {
            document.Change(
                random,
                [&](int dx, int dy) {
                screen.Scroll(dx, dy);
                // The view follows the scroll at once, because the strips that Change reports next
                // are in page units of the new view.
                screen.SetViewTransform(document.GetView());
                },
                [&](const CRect& area, bool join) { screen.AddInvalidRegion(area, join, false, step % 2); });
            // Updates after each change, so no further update is needed after the loop.
            screen.Update(&document, true, exact);
        }
        DrawAll(fresh, document);
        EXPECT_EQ(Distance(*screen.GetBitmap(), *fresh.GetBitmap()), 0) << exact;
    }
}

TEST(ScreenRC, DeviceTextBetweenJoinedRegionsStays) {
    struct Words : CRenderer {
        void Render(CRenderContext* context) override {
            const CFontSession  font(context, CGDIFont(u"DejaVu Sans", -40));
            const CBrushSession ink(context, RGB(0, 0, 0));
            context->TextOutW(CPoint(10, 60), u"Between them");
        }
    } words;
    CScreenRC screen;
    screen.SetRect(window);
    screen.AddInvalidRegion(window, false, false, false);
    screen.Update(&words, true, true);
    // Has to be a copy; compared with the live bitmap, the check at the end would hold by itself.
    const auto before = screen.GetBitmap(nullptr, nullptr, true);
    // These two regions are joined and leave pixels 40 to 250 between them. The text crosses that
    // gap and must neither vanish nor be drawn twice there.
    screen.AddInvalidRegion({0, 0, 40, 100}, true, false, false);
    screen.AddInvalidRegion({250, 0, 300, 100}, true, false, false);
    screen.Update(&words, true, true);
    // Row 48 lies 12 above the y of 60 at which the text stands, so it cuts through the letters.
    for (int x = 0; x < window.right; ++x)
        ASSERT_EQ(PixelOf(*screen.GetBitmap(), x, 48)[0], PixelOf(*before, x, 48)[0]) << x;
}

TEST(ScreenRC, AnErrorStaysForItsUpdateAndTheOtherAreasAreDrawn) {
    struct Page : CRenderer {
        int  calls = 0;
        void Render(CRenderContext* context) override {
            // The first call of the whole test reports an error and still paints; the calls of the
            // second round find a higher count and succeed.
            if (calls++ == 0)
                context->OnError(RcError::DrawingFailed);
            const CBrushSession red(context, RGB(255, 0, 0));
            context->Rectangle(window);
        }
    } page;
    CScreenRC screen;
    screen.SetRect(window);
    for (const bool failed : {true, false}) {
        screen.AddInvalidRegion({0, 0, 100, 220}, false, false, false);
        screen.AddInvalidRegion({100, 0, 300, 220}, false, false, false);
        screen.Update(&page, true, true);
        EXPECT_EQ(screen.HadError(), failed);
        // Blue comes first in a pixel, and red paint leaves it at 0.
        const auto isRed = [&](int x) { return PixelOf(*screen.GetBitmap(), x, 50)[0] == 0; };
        // In the failed round one of the two areas stays unpainted, in the next both are red.
        EXPECT_EQ(isRed(50) + isRed(200), failed ? 1 : 2);
    }
}

TEST(ScreenRC, PaintsWhatTheWindowAsksFor) {
    const auto store = TovixPixels::PixelStore::Make(40, 40, TovixPixels::Layout::Bgr32);
    // Counts the bytes of value 0x30, one for each pixel in the erase colour, then fills the store
    // with 7 so that the next count starts from nothing.
    const auto count = [&] {
        const auto painted = std::count(store->bits, store->bits + 40 * store->stride, 0x30);
        std::fill_n(store->bits, 40 * store->stride, 7);
        return painted;
    };
    // Its result is dropped; the call is here for the filling.
    count();
    CScreenRC screen;
    // 13 pixels wide and 10 high, with its corner at 10, 20 on the window.
    screen.SetRect({10, 20, 23, 30});
    screen.SetEraseCol(0x102030);
    // Leaves out the screen's column 0, so 12 columns carry the colour.
    screen.Erase({1, 0, 13, 10});

    CDC dc(store);
    // Draws at the corner of the device, not at the screen's own place: 12 coloured columns by the
    // 5 rows asked for. The fourth byte keeps its 7.
    screen.PaintToDevice(&dc, {0, 0, 40, 5});
    EXPECT_EQ(PixelOf(*store, 12, 4), (Pixel{0x30, 0x20, 0x10, 7}));
    EXPECT_EQ(count(), 12 * 5);

    // UpdateDC puts the screen at its own place, where the coloured columns are 11 to 22. The clip
    // leaves 11 to 17 and rows 25 to 29, which is 7 by 5.
    dc.IntersectClipRect({0, 25, 18, 40});
    screen.UpdateDC(&dc);
    EXPECT_EQ(PixelOf(*store, 11, 25)[0], 0x30);
    EXPECT_EQ(count(), 7 * 5);

    // Going inactive also gives up the bitmap's size, down to one pixel.
    screen.SetActive(false);
    screen.UpdateDC(&dc);
    EXPECT_EQ(count(), 0);
    EXPECT_EQ(screen.GetSize(), CSize(1, 1));
}

TEST(LocalScreenRCHostile, TakesBlendsAndPutsBack) {
    CScreenRC screen;
    screen.SetRect({0, 0, 40, 40});
    screen.Clear(0xC8C8C8);
    CLtBitmap veil(8, 8, 32, Kernel::ColourOrder::Bgr), grey(8, 8, 8, Kernel::ColourOrder::Grey);
    // Black with alpha 128 in every pixel: i / 32 is the row, i % 32 the byte in it, and each
    // fourth byte is alpha. Over 200 it gives about 100.
    for (int i = 0; i < 8 * 8 * 4; ++i)
        veil.GetView().Row(i / 32)[i % 32] = i % 4 == 3 ? 128 : 0;

    for (const int left : {0, 20}) {
        const CRect    place(left, 10, left + 10, 20);
        CLocalScreenRC local(place);
        // The two rounds take the background by different ways, from the screen itself and from
        // its device, and must end alike.
        left == 0 ? local.CopyBitmapFrom(&screen) : local.CopyBitmapFrom(screen.GetBitmapDC(), place);
        // Covers x from left - 4 to left + 3 and y from 16 to 23, so it overlaps the local area
        // just at its lower left.
        local.BlendBitmap(&veil, {left - 4, 16, left + 99, 99});
        // Far out of range and expected to leave no trace, as is the grey bitmap below.
        local.BlendBitmap(&veil, {INT_MIN, INT_MAX - 2, INT_MAX, INT_MAX});
        local.BlendBitmap(&grey, place);
        const CBrushSession ink(&local, RGB(0, 0, 0));
        local.Rectangle({left + 8, 0, 99, 12});
        local.UpdateDC(screen.GetBitmapDC());

        // Inside the veil 100, one pixel to its right 200, below the local area 200, inside the
        // black rectangle 0, and to the right of the local area 200, although veil and rectangle
        // reach further than the area.
        for (const auto& [x, y, level] :
             {std::array{3, 19, 100}, {4, 19, 200}, {3, 20, 200}, {9, 11, 0}, {10, 11, 200}})
            EXPECT_EQ(PixelOf(*screen.GetBitmap(), left + x, y)[0], level) << x << " " << y;
    }
}

} // namespace
