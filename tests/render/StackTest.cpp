/*
 * Checks the stacks of a render context: what is pushed must reach the device, nest properly and
 * come back on a pop. Most tests push, look at the device or at its state, pop and look again.
 * Pushed objects are borrowed, so they are declared before the pushes and must live until the
 * pops. Transforms act at the moment a clip area is pushed, and a page rendered through Render
 * must leave the host's stacks as it found them. The later tests do the same with exceptions,
 * surplus pops, null objects and unusable point counts.
 */
#include "src/colour/ColourMapper.h"
#include "src/colour/ColourProcessing.h"
#include "src/colour/DrawMode.h"
#include "src/fills/FillSolid.h"
#include "src/lines/LineStyleSolid.h"
#include "src/pixelops/TransparencyAttributes.h"
#include "tests/support/Recorder.h"

#include <functional>

using namespace test;

namespace {

// No counts are given, so all the points form one closed polygon. The rectangle is in the
// coordinates of the current world transform.
void PushSquare(Recorder& context, const CRect& rect, const ClipParameters* parameters = nullptr) {
    const T2DArrayPoint points(rect, true);
    context.PushClipArea(&points, nullptr, parameters);
}

// The device gets the very objects that were pushed, as the compared addresses show. A shade
// replaces the one before it and isn't added to it: 20 followed by -30 gives -30, and the pop
// brings back 20.
TEST(Stacks, TheDeviceFollowsPushesAndPops) {
    Recorder                context;
    const CDevice&          device = context.Device();
    const CGDIFont          font(u"Any", 12);
    const CRGBColour        red(RGB(255, 0, 0));
    const CColourAttributes brighter(10, 0);
    CTransparencyAttributes keyed;
    const CDrawMode         mode;

    context.PushFont(&font);
    context.PushReColour(&red);
    context.PushShade(20);
    context.PushShade(-30);
    context.PushColourAttributes(&brighter);
    context.PushTransparencyAttributes(&keyed);
    context.PushDrawMode(&mode);
    EXPECT_EQ(device.GetFont(), &font);
    EXPECT_EQ(device.GetReColour(), &red);
    EXPECT_EQ(device.GetShade(), -30);
    EXPECT_EQ(device.GetColourAttributes(), &brighter);
    EXPECT_EQ(device.GetTransparencyAttributes(), &keyed);
    EXPECT_EQ(device.GetDrawMode(), &mode);

    EXPECT_EQ(context.PopFont(), &font);
    EXPECT_EQ(context.PopReColour(), &red);
    EXPECT_EQ(context.PopShade(), -30);
    EXPECT_EQ(context.PopColourAttributes(), &brighter);
    EXPECT_EQ(context.PopTransparencyAttributes(), &keyed);
    EXPECT_EQ(context.waits, 0);
    EXPECT_EQ(context.PopDrawMode(), &mode);
    // Of the pops here only that of the draw mode waits, because the mode may be destroyed as soon
    // as the pop returns.
    EXPECT_EQ(context.waits, 1) << "queued drawing still borrows the mode";

    // An empty stack doesn't look the same everywhere: font, colour attributes and transparency
    // attributes fall back to a shared null object, recolouring and draw mode to a null pointer.
    EXPECT_EQ(device.GetFont(), CGDIFont::GetNull());
    EXPECT_EQ(device.GetReColour(), nullptr);
    EXPECT_EQ(device.GetShade(), 20);
    EXPECT_EQ(device.GetColourAttributes(), CColourAttributes::GetNull());
    EXPECT_EQ(device.GetTransparencyAttributes(), CTransparencyAttributes::GetNull());
    EXPECT_EQ(device.GetDrawMode(), nullptr);
}

// The flag has to be stacked along with the texture; 0 makes the paper transparent and 1 doesn't.
// If only the texture came back, the first one would show with the flag of the second.
TEST(Stacks, AnEarlierPaperTextureComesBackWithItsOwnFlag) {
    Recorder         context;
    const CFillSolid first, second;
    context.PushPaperTexture(&first, 1);
    context.PushPaperTexture(&second, 0);
    EXPECT_TRUE(context.Device().IsPaperTextureTransparent());

    EXPECT_EQ(context.PopPaperTexture(), &second);
    EXPECT_EQ(context.Device().GetPaperTexture(), &first);
    EXPECT_FALSE(context.Device().IsPaperTextureTransparent());

    context.PopPaperTexture();
    const CFill* texture = &first;
    int          flag    = 7;
    // With no texture left the call returns false and clears the pointer but leaves the caller's
    // flag untouched.
    EXPECT_FALSE(context.CurrentPaperTexture(&texture, flag));
    EXPECT_EQ(texture, nullptr);
    EXPECT_EQ(flag, 7);
}

TEST(Stacks, ColoursAreMappedAdjustedAndShaded) {
    Recorder                context;
    const CColourAttributes neutral, brighter(10, 0);
    context.PushColourAttributes(&neutral);
    // Attributes that change nothing are reported as none.
    EXPECT_EQ(context.CurrentColourAttributes(), nullptr);
    // The top byte isn't part of the colour and is dropped; the rest reads as red 1, green 2 and
    // blue 3.
    EXPECT_EQ(context.ApplyShadeAndReColour(0xFF030201), RGB(1, 2, 3));

    context.PushColourAttributes(&brighter);
    // Brightness adds 10 to each channel and stops at 255, so 250 doesn't wrap round.
    EXPECT_EQ(context.ApplyShadeAndReColour(RGB(0, 90, 250)), RGB(10, 100, 255));
    context.PushShade(-50);
    // The shade works on the adjusted colour: 10, 100 and 255 are halved to 5, 50 and 128. Shading
    // first would give 10, 55 and 135.
    EXPECT_EQ(context.ApplyShadeAndReColour(RGB(0, 90, 250)), RGB(5, 50, 128));

    CColourMapper     mapper;
    const CCMYKColour ink(0x11223344);
    mapper.PushBack(RGB(1, 2, 3), &ink);
    context.PushColourMapper(&mapper);
    EXPECT_EQ(*context.MapColour(RGB(1, 2, 3)), ink);
    // A colour that the mapper doesn't list passes through as it is, without the shade and
    // brightness that are still pushed.
    EXPECT_EQ(context.MapColour(RGB(4, 5, 6))->GetRGB(), RGB(4, 5, 6));
}

// The point (1, 1) is doubled to (2, 2), shifted to (102, 2) and then scaled by the view to (1020,
// 20). The world transform alone stops before the last step.
TEST(Stacks, TheLastTransformPushedAppliesFirstAndTheViewLast) {
    Recorder   context;
    const auto onDevice = [&] { return context.Device().GetCurrentTransform().ApplyTo(CPoint(1, 1)); };
    context.SetViewTransform(T2DLtScale(10));
    context.PushWorldTransform(T2DLtTranslate(100, 0));
    context.PushWorldTransform(T2DLtScale(2));
    EXPECT_EQ(onDevice(), CPoint(1020, 20));
    EXPECT_EQ(context.Device().GetWorldTransform().ApplyTo(CPoint(1, 1)), CPoint(102, 2));

    // The call returns the previous mode. Without mapping the device uses neither the view nor the
    // world transforms pushed so far, and a transform pushed now belongs to this mode alone: it is
    // set aside when mapping returns and is there again the next time mapping is switched off.
    EXPECT_TRUE(context.SetMapMode(false));
    EXPECT_EQ(onDevice(), CPoint(1, 1));
    context.PushWorldTransform(T2DLtTranslate(0, 7));
    context.SetMapMode(true);
    EXPECT_EQ(onDevice(), CPoint(1020, 20));
    context.SetMapMode(false);
    EXPECT_EQ(onDevice(), CPoint(1, 8));
    context.SetMapMode(true);

    EXPECT_EQ(context.PopWorldTransform(), T2DLtScale(2));
    EXPECT_EQ(onDevice(), CPoint(1010, 10));

    // Setting a transform replaces the whole stack with a single entry. That last entry can't be
    // popped: the pop returns identity and the device keeps its transform.
    context.SetWorldTransform(context.GetTopWorldTransform());
    EXPECT_EQ(context.GetWorldTransformStackSize(), 1u);
    EXPECT_TRUE(context.PopWorldTransform().IsIdentity());
    EXPECT_EQ(onDevice(), CPoint(1010, 10));

    // The second rectangle is mapped onto the first, which is a scale of 3: (1, 1) becomes (3, 3),
    // then (103, 3) and on the device (1030, 30).
    const CTransformSession fitted(&context, CRect(0, 0, 6, 6), CRect(0, 0, 2, 2));
    EXPECT_EQ(onDevice(), CPoint(1030, 30));
}

// Each clip rectangle is cut by those below it, so 40 to 90 within 0 to 50 leaves 40 to 50. The
// inner scope ends before the last check so that its session has popped.
TEST(Stacks, ClipRectanglesIntersect) {
    Recorder           context;
    const CClipSession outer(&context, CRect(0, 0, 50, 50));
    {
        const CClipSession inner(&context, CRect(40, 10, 90, 20));
        EXPECT_EQ(context.Device().GetState().frameClipRect, CRect(40, 10, 50, 20));
        // With one pixel added, 38 reaches 39 and stays short of the clip at 40, while a right
        // edge at 40 reaches 41 and overlaps it.
        EXPECT_FALSE(context.RectVisible({0, 0, 38, 50}));
        EXPECT_TRUE(context.RectVisible({0, 0, 40, 50})) << "a pixel is given all round";
    }
    EXPECT_EQ(context.Device().GetState().frameClipRect, CRect(0, 0, 50, 50));
}

// Clip areas are kept in world units, so the tiny view scale must not cost them precision. The
// second square becomes 60 to 200 by 80 to 200, and cut by the first it is 60 to 100 by 80 to 100.
TEST(Stacks, ClipAreasIntersectAfterTheWorldTransform) {
    Recorder context;
    context.SetViewTransform(T2DLtScale(0.01));
    PushSquare(context, {0, 0, 100, 100});
    context.PushWorldTransform(T2DLtScale(2));
    PushSquare(context, {30, 40, 100, 100});
    EXPECT_EQ(context.Device().GetClipArea()->GetBBox(), CRect(60, 80, 100, 100));
    // The top entry of the device's list holds its own polygons before they are cut; the result of
    // all entries is kept apart from them.
    EXPECT_EQ(context.Device().GetState().clipAreas->polygons.GetBBox(), CRect(60, 80, 200, 200));

    PushSquare(context, {500, 500, 600, 600});
    // An empty area means that there is no clip, so a clip that covers nothing needs a different
    // form. Confusing the two would show everything where nothing should be seen.
    EXPECT_FALSE(context.GetClipArea()->IsEmpty()) << "a clip that leaves nothing is still a clip";
    EXPECT_EQ(Area(*context.GetClipArea()), 0);

    context.PopClipArea();
    context.PopClipArea();
    // The first square keeps its size although the scale of 2 is still in force, because it was
    // transformed when it was pushed.
    EXPECT_EQ(Area(*context.Device().GetClipArea()), 100 * 100);
    context.PopClipArea();
    EXPECT_TRUE(context.Device().GetClipArea()->IsEmpty());
    EXPECT_EQ(context.Device().GetState().clipAreas, nullptr);
}

// The outer square has 10000 units and the inner one 2500. ALTERNATE makes the inner one a hole
// and leaves 7500, while WINDING fills it. The larger square pushed afterwards has default
// parameters and must not change how the earlier one is filled.
TEST(Stacks, AClipAreaHasItsOwnFillMode) {
    T2DPolyPolygon nested(CRect(0, 0, 100, 100));
    nested += T2DPolyPolygon(CRect(25, 25, 75, 75));
    for (const auto& [mode, area] : {std::pair{ALTERNATE, 7500}, {WINDING, 10000}}) {
        Recorder             context;
        const ClipParameters parameters(nullptr, 0, mode);
        context.PushClipArea(&nested.points, &nested.counts, &parameters);
        PushSquare(context, {-10, -10, 200, 200});
        EXPECT_EQ(Area(*context.GetClipArea()), area);
    }
}

// A feather of 10 becomes 2.6, 2.5 and 5, rounded to 3, 2 and 5. The sign of the scale is ignored,
// so mirroring doesn't make a feather negative.
TEST(Stacks, FeathersScaleWithTheWorld) {
    for (const auto& [scale, feather] : {std::pair{0.26, 3}, {0.25, 2}, {-0.5, 5}}) {
        Recorder             context;
        const ClipParameters parameters(nullptr, 10, ALTERNATE);
        context.PushWorldTransform(T2DLtScale(scale, 1));
        PushSquare(context, {0, 0, 100, 100}, &parameters);
        // The plain area on top checks that a feathered one further down is still found.
        PushSquare(context, {0, 0, 100, 100});
        EXPECT_EQ(context.Device().GetState().clipAreas->below->parameters.feather, feather);
        EXPECT_TRUE(context.Device().HasFeatheredClipArea());
    }
}

// A pixel is 10 units here. The first area covers 1.2 to 9.8 pixels and is widened to whole
// pixels, 1 to 10, which is 10 to 100 in units. The second still extends the invalid region but
// adds no clip rectangle on the device.
TEST(Stacks, InvalidAreasReachTheDeviceInPixels) {
    Recorder context;
    context.SetViewTransform(T2DLtScale(0.1));
    context.AddInvalidRegion({12, 12, 98, 98}, true, true, true);
    context.AddInvalidRegion({200, 200, 202, 202}, false, false, true); // less than a pixel

    EXPECT_EQ(context.GetInvalidStack().back().area, CRect(10, 10, 100, 100));
    EXPECT_EQ(context.GetInvalidRegion(), CRect(10, 10, 202, 202));
    EXPECT_THAT(context.Device().GetClipRects(), testing::ElementsAre(CRect(1, 1, 10, 10)));
    // While invalid areas exist, anything outside them counts as hidden; removing them makes it
    // visible again.
    EXPECT_FALSE(context.RectVisible({500, 500, 600, 600}));

    context.RemoveInvalidRegions(true);
    EXPECT_FALSE(context.InvalidRegionsExist());
    EXPECT_TRUE(context.RectVisible({500, 500, 600, 600}));
}

// Destroy empties the stacks, while modes that were set and not pushed are handed to the next
// device.
TEST(Stacks, ANewDeviceGetsTheModesButNothingThatWasPushed) {
    Recorder            context;
    const CDrawMode     mode;
    const CColourMapper mapper;
    const auto          transform = Kernel::MakePtr<CGDIColourTransform>();
    context.PushDrawMode(&mode);
    context.PushColourMapper(&mapper);
    context.PushBrush(CGDIBrush::GetStockBlack());
    context.PushWorldTransform(T2DLtScale(3));
    PushSquare(context, {0, 0, 1, 1});
    context.SetPolyFillMode(WINDING);
    context.SetRCFlag(RC_Flags::IgnoreBlendModes, true);
    context.SetColourTransform(transform.get());

    context.Destroy();
    context.Open();
    EXPECT_EQ(context.CurrentDrawMode(), nullptr);
    EXPECT_EQ(context.CurrentColourMapper(), nullptr);
    EXPECT_FALSE(context.IsValidBrush());
    EXPECT_TRUE(context.Device().GetCurrentTransform().IsIdentity());
    EXPECT_TRUE(context.GetClipArea()->IsEmpty());
    EXPECT_EQ(context.Device().fillMode, TagPolyFillMode::Winding);
    EXPECT_EQ(context.Device().GetRCFlags(), RC_Flags::IgnoreBlendModes);
    EXPECT_EQ(context.Device().GetColourTransform(), transform.get());
}

TEST(Stacks, TheNextPageHoldsWhatTheHostPushedAndNothingThatARendererLeft) {
    // Makes TellNewDevice callable from the test.
    struct Pages : Recorder {
        using Recorder::TellNewDevice;
    } context;
    struct Leaving : CRenderer {
        // The tint is a member, so it outlives Render and the pointer left on the stack stays
        // valid until Render has cleaned up.
        const CRGBColour tint{RGB(0, 200, 0)};
        void             Render(CRenderContext* page) override { page->PushReColour(&tint); }
    } page;
    // Pushed before Render and so owned by the host, unlike the tint pushed within it. Opening a
    // device again without Destroy must keep the one and not bring back the other.
    context.PushShade(20);
    context.Render(&page);

    context.Open();
    context.TellNewDevice();
    EXPECT_EQ(context.Device().GetReColour(), nullptr);
    EXPECT_EQ(context.Device().GetShade(), 20);
}

// SetRCFlag returns the old value, which is why the same call gives false and then true. NullPen
// only hides the pen, whose session is still in force. SetModesFrom copies flags, quality and
// smoothing, but leaves the copy its own resolution and its own choice about threaded loading.
TEST(Stacks, ModesAreTakenOverAndFlagsHideAttributes) {
    Recorder          source, copy;
    const CPenSession pen(&copy, RGB(1, 2, 3), 5.0);
    EXPECT_FALSE(source.SetRCFlag(RC_Flags::NullPen, true));
    EXPECT_TRUE(source.SetRCFlag(RC_Flags::NullPen, true));
    source.SetDrawQuality(TagDrawQuality::Aliased);
    source.SetBitmapSmoothing(RC_BitmapSmoothing::Smooth);
    source.SetIsForCurrentScreen(true);
    source.SetRasterDpi(300);
    source.SetAllowThreadedLoad(false);
    // A resolution of 0 is raised to 1, so it can be divided by.
    copy.SetRasterDpi(0);

    EXPECT_TRUE(copy.IsValidPen());
    copy.SetModesFrom(source);
    EXPECT_FALSE(copy.IsValidPen());
    EXPECT_EQ(copy.Device().GetDrawQuality(), TagDrawQuality::Aliased);
    EXPECT_EQ(copy.Device().GetTextQuality(), TextQuality::Screen);
    EXPECT_TRUE(copy.Device().GetSmoothDraw());
    EXPECT_EQ(copy.GetRasterDpi(), 1) << "its own resolution stays";
    EXPECT_TRUE(copy.AllowThreadedLoad());
}

// Also meant for stacks that are empty and for a context without a device. Where a pop returns an
// object, null says that there was none; the other pops just have to get through.
void PopEverything(Recorder& context) {
    EXPECT_EQ(context.PopPen(), nullptr);
    EXPECT_EQ(context.PopBrush(), nullptr);
    EXPECT_EQ(context.PopEdge(), nullptr);
    EXPECT_EQ(context.PopFont(), nullptr);
    EXPECT_EQ(context.PopPath(), nullptr);
    EXPECT_EQ(context.PopClip(), nullptr);
    EXPECT_EQ(context.PopMesh(), nullptr);
    EXPECT_EQ(context.PopSurfacePen(), nullptr);
    EXPECT_EQ(context.PopSurfaceBrush(), nullptr);
    context.PopPaperTexture();
    context.PopColourMapper();
    context.PopReColour();
    context.PopShade();
    context.PopColourAttributes();
    context.PopTransparencyAttributes();
    context.PopImageAdjustments();
    context.PopDrawMode();
    context.PopLayerEffects();
    context.PopLayer();
    context.PopAnimationObjectID();
    context.PopClipArea();
    context.PopWorldTransform();
}

// A host without sessions: what it has pushed is gone when its exception arrives.
struct Careless : CRenderer {
    void Render(CRenderContext* context) override {
        const CGDIPen                 pen(RGB(0, 0, 0), 1.);
        const CGDIBrush               brush(RGB(0, 0, 0));
        const CGDIFont                font(u"Any", 12);
        const CPath                   path;
        const CFillSolid              paper;
        const CColourMapper           mapper;
        const CRGBColour              red(RGB(255, 0, 0));
        const CColourAttributes       brighter(10, 0);
        const CTransparencyAttributes keyed;
        const CDrawMode               mode;
        const CClip                   clip(CRect(0, 0, 1, 1));
        const CSurfacePen             surfacePen(CSurfacePen::Solid, 1, 0);
        const CSurfaceBrush           surfaceBrush(&red);
        // Two rounds put more than one entry on each stack, so popping just one isn't enough. The
        // first round also switches mapping off, so the second sets its transform in the other
        // mode.
        for (int i = 0; i < 2; ++i) {
            context->PushPen(&pen);
            context->PushEdge(&pen);
            context->PushBrush(&brush);
            context->PushFont(&font);
            context->PushPath(&path);
            context->PushPaperTexture(&paper, 1);
            context->PushColourMapper(&mapper);
            context->PushReColour(&red);
            context->PushShade(30);
            context->PushColourAttributes(&brighter);
            context->PushTransparencyAttributes(&keyed);
            context->PushDrawMode(&mode);
            context->PushClip(&clip);
            context->PushClipArea(nullptr);
            context->PushMesh(nullptr);
            context->PushSurfacePen(&surfacePen);
            context->PushSurfaceBrush(&surfaceBrush);
            context->SetWorldTransform(T2DLtScale(2));
            context->SetMapMode(false);
        }
        // All the objects above are destroyed on the way out, so cleaning up may compare or drop
        // the pushed pointers but must not read through them.
        throw std::runtime_error("a record without a name");
    }
};

TEST(StacksHostile, AnExceptionOutOfThePageLeavesThemAsTheyWere) {
    Recorder                context;
    const CDevice&          device = context.Device();
    const CTransformSession world(&context, T2DLtScale(3));
    context.PushShade(5);
    PushSquare(context, {0, 0, 10, 10});
    // Gathers what the context reports and what the device holds, since the two could drift apart
    // after an exception. The host's own shade, clip area and scale are part of it and have to
    // survive the page.
    const auto getState = [&] {
        const CFill* paper = nullptr;
        int          flag  = 0;
        return std::tuple(std::tuple(context.CurrentPen(), context.CurrentEdge(), context.CurrentBrush(),
                                     context.CurrentPath(), context.CurrentColourMapper(),
                                     context.CurrentSurfacePen(), context.CurrentSurfaceBrush(),
                                     context.GetTopClip(), context.GetClipArea(),
                                     context.GetMeshStack().Size(), context.GetWorldTransformStackSize(),
                                     context.IsMapping(), context.CurrentPaperTexture(&paper, flag)),
                          std::tuple(device.GetFont(), device.GetReColour(), device.GetShade(),
                                     device.GetColourAttributes(), device.GetTransparencyAttributes(),
                                     device.GetDrawMode(), device.GetState().clipAreas,
                                     device.GetState().paperTexture, device.GetState().currentTransform.m11));
    };
    const auto before = getState();
    Careless   page;
    EXPECT_THROW(context.Render(&page), std::runtime_error);
    EXPECT_EQ(getState(), before);
    EXPECT_TRUE(context.RectVisible({5, 5, 6, 6}));
}

// The line style of a clip area is cloned during the push, and here that throws. The push must
// then have no effect at all: both the context and the device keep the 10 by 10 square.
TEST(StacksHostile, AClipAreaThatThrowsHasNotBeenPushed) {
    struct NoMemoryLine : CLineStyleSolid {
        using CLineStyleSolid::CLineStyleSolid;
        Kernel::CPtr<CLineStyle> Clone() const override { throw std::bad_alloc(); }
    };
    Recorder context;
    PushSquare(context, {0, 0, 10, 10});
    const auto           area = context.Device().GetState().clipAreas;
    const NoMemoryLine   edge(1);
    const ClipParameters parameters(&edge, 0, ALTERNATE);
    EXPECT_THROW(PushSquare(context, {2, 2, 4, 4}, &parameters), std::bad_alloc);
    EXPECT_EQ(Area(*context.GetClipArea()), 100);
    EXPECT_EQ(context.Device().GetState().clipAreas, area);
}

// Surplus pops must not leave a stack out of step. The clip session that follows pushes and pops
// once, and the distant rectangle is visible only if its clip really went away.
TEST(StacksHostile, PopsWithoutPushesChangeNothing) {
    const Mistakes quiet;
    Recorder       context;
    PopEverything(context);
    PopEverything(context);
    EXPECT_EQ(context.Device().GetFont(), CGDIFont::GetNull());

    { const CClipSession clip(&context, CRect(0, 0, 1, 1)); }
    EXPECT_TRUE(context.RectVisible({500, 500, 600, 600}));

    // Without a device, pushes and pops have nothing to pass their values to and must still be
    // harmless.
    context.Destroy();
    PopEverything(context);
    context.PushShade(5);
    context.PushFont(nullptr);
    PushSquare(context, {0, 0, 9, 9});
    EXPECT_FALSE(context.IsValidPen());
}

// A null push takes a place on its stack. The null brush hides the red, green and blue one below
// it until its own pop, and if it were skipped, that pop would remove the session's brush. A null
// clip restricts nothing.
TEST(StacksHostile, NullAttributesDoNothingAndPairWithTheirPops) {
    Recorder            context;
    const CBrushSession brush(&context, RGB(1, 2, 3));
    context.PushBrush(nullptr);
    context.PushPen(nullptr);
    context.PushEdge(nullptr);
    context.PushFont(nullptr);
    context.PushClip(nullptr);
    context.PushColourAttributes(nullptr);
    context.PushTransparencyAttributes(nullptr);
    EXPECT_FALSE(context.IsValidBrush() || context.IsValidPen() || context.IsValidEdge());
    EXPECT_EQ(context.CurrentColourAttributes(), nullptr);
    EXPECT_TRUE(context.RectVisible({0, 0, 5, 5}));

    context.PopBrush();
    EXPECT_TRUE(context.IsValidBrush());
}

// An unusable clip area hides everything instead of being ignored, since ignoring it would draw
// outside the area the caller wanted. It still takes an entry, so the pop that belongs to it
// brings back the square of 100 units and doesn't remove it.
TEST(StacksHostile, AClipAreaWithoutPointsOrWithWrongCountsHidesEverythingUntilItIsPopped) {
    const T2DArrayPoint                  points(CRect(0, 0, 5, 5), true), none;
    const CArray<int>                    counts{3, 1000};
    const std::function<void(Recorder&)> pushes[] = {
        [&](Recorder& on) { on.PushClipArea(&points, &counts); },
        [&](Recorder& on) { on.PushClipArea(&none); },
        [&](Recorder& on) { on.PushClipArea(nullptr); },
        [&](Recorder& on) { on.PushClipCurveArea(T2DPolyCurve()); },
    };
    for (const auto& push : pushes) {
        Mistakes mistakes;
        Recorder context;
        PushSquare(context, {0, 0, 10, 10});
        push(context);
        // Only the first push has counts that don't fit its points, so it alone reports a mistake:
        // the comparison gives 1 for it and 0 for the others.
        EXPECT_EQ(mistakes.count, &push == pushes);
        EXPECT_EQ(Area(*context.GetClipArea()), 0);
        context.PopClipArea();
        EXPECT_EQ(Area(*context.GetClipArea()), 100);
    }
}

} // namespace
