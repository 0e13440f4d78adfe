/*
 * Drives a render context with shapes, texts, pictures and metafiles and checks which drawing
 * calls come out, how objects are counted, how errors stop a page and how meshes bend what is
 * drawn. A Recorder stands in for real output: the context's calls land in calls, shapes that get
 * as far as the device land in Device().shapes, and the device's outcome can be made to fail.
 * Pens, brushes, fonts and meshes are pushed by session objects that undo this when their scope
 * ends, so each is declared after its context. The metafile player is set outside any context and
 * is swapped for the length of a test.
 */
#include "platform/gdi/Metafile.h"
#include "src/bitmaps/CMYKBitmap.h"
#include "src/bitmaps/LtBitmap.h"
#include "src/bitmaps/MemoryBitmap.h"
#include "src/fills/Transparency.h"
#include "src/fills/meshes/WarpMesh.h"
#include "src/fills/pictures/FillBitmap.h"
#include "src/lines/LineStyleSolid.h"
#include "tests/support/Recorder.h"

#include <numbers>

using namespace test;
using testing::ElementsAre;

namespace {

// Several tests rely on there being exactly three points here: an array of counts fits only if its
// entries are valid and add up to 3.
const T2DArrayPoint corner = Points({{0, 0}, {100, 0}, {100, 100}});

T2DCurve OpenCurve() {
    T2DCurve curve;
    curve.AddPolyline(corner.data(), int(corner.size()));
    return curve;
}

Kernel::CPtr<TovixGDI::CBitmap> MakeBitmap(int size) {
    const auto bitmap = Kernel::MakePtr<CMemoryBitmap>();
    bitmap->Create(size, size, 32, Kernel::ColourOrder::Bgr, Kernel::BitmapOrigin::Top);
    return bitmap;
}

// Both pointers start out null, so a default Resource has neither picture nor preview and makes
// the context fall back to a drawn box.
struct Resource : IPictureResource {
    Kernel::CPtr<const TovixGDI::CBitmap> picture, preview;

    Kernel::CPtr<const TovixGDI::CBitmap> GetBitmap(bool full) const override {
        return full ? picture : preview;
    }
    const TCFileName& GetFileName() const override {
        // The name is returned by reference, so it has to outlive the call.
        static const TCFileName name(u"photo.png");
        return name;
    }
    CSize GetOriginalSize() const override { return {8, 8}; }
};

// Setting a player returns the one it replaces, and the destructor puts that back even when a
// failed ASSERT leaves the test early. Otherwise later tests would run with this test's player.
class PlayerSession {
public:
    explicit PlayerSession(MetafilePlayer player) : previous(SetMetafilePlayer(player)) {}
    ~PlayerSession() { SetMetafilePlayer(previous); }

private:
    MetafilePlayer previous;
};

// Draws two rectangles for one metafile and lifts the suspension of the count between them. The
// host must still see one object, so the context has to count correctly whatever the player does
// to the suspension. The first check shows that the clip area is already the target rectangle when
// the player starts.
bool PlayTwoRectangles(CRenderContext& context, const MetafileHandle&, const CRect& rect, int, CDC*) {
    EXPECT_EQ(context.GetClipArea()->GetBBox(), rect);
    context.Rectangle(rect);
    context.SuspendDrawCount(false); // as brush strokes do
    context.Rectangle(rect);
    return true;
}

// Angles are in hundredths of a degree: a sweep of 36000 in either direction is the whole ellipse,
// and 18000 is half of it.
TEST(Shapes, AnEllipseIsWholeOrASlice) {
    Recorder context;
    context.Ellipse({0, 0, 20000, 10000});
    context.Ellipse({0, 0, 20000, 10000}, 0, -36000);
    context.Ellipse({0, 0, 20000, 10000}, 0, 18000);
    ASSERT_THAT(context.Kinds(), ElementsAre("fill", "fill", "fill"));

    // The box of 20000 by 10000 gives half axes of 10000 and 5000. Areas are compared as ratios,
    // with a tolerance of one in a thousand because the curve is approximated.
    const double whole = std::numbers::pi * 10000 * 5000;
    EXPECT_NEAR(Area(context.calls[0].shape) / whole, 1, 1e-3);
    EXPECT_NEAR(Area(context.calls[1].shape) / whole, 1, 1e-3);
    EXPECT_NEAR(Area(context.calls[2].shape) / whole, 0.5, 1e-3);
    // A slice starts at the centre of the box; a plain arc closed by its chord would cover the
    // same half area but fail here.
    EXPECT_EQ(context.calls[2].shape.points.front(), CPoint(10000, 5000));
}

TEST(Shapes, LinesGoEndToEnd) {
    Recorder context;
    context.MoveTo(1, 2);
    // A line to the current position has no length and leaves no call. That makes four calls in
    // all: two from the LineTo calls below and two from PolyPolyline.
    context.LineTo(1, 2);
    context.LineTo(3, 4);
    context.LineTo(5, 6);
    // The counts cut the array into points 0 to 1 and points 2 to 4, so the second polyline starts
    // at (2, 2) and isn't joined to the first.
    context.PolyPolyline(Points({{0, 0}, {1, 1}, {2, 2}, {3, 3}, {4, 4}}), {2, 3});
    ASSERT_EQ(context.calls.size(), 4u);
    EXPECT_EQ(context.calls[0].shape.points, Points({{1, 2}, {3, 4}}));
    EXPECT_EQ(context.calls[1].shape.points, Points({{3, 4}, {5, 6}}));
    EXPECT_EQ(context.calls[3].shape.points, Points({{2, 2}, {3, 3}, {4, 4}}));
}

// Filling and stroking an open curve are separate calls: the fill gets a closed copy of the points
// and no pen, so the closing edge isn't stroked, while the line keeps the open points. The line
// style decides which of the two comes first. A single curve and a collection of curves must
// behave alike.
TEST(Shapes, OpenShapesAreFilledOnlyOnRequestAndWithoutThePen) {
    const struct {
        bool                     fillOpen, penFirst;
        std::vector<std::string> order;
    } cases[] = {{false, false, {"line"}}, {true, false, {"fill", "line"}}, {true, true, {"line", "fill"}}};

    T2DPolyCurve curves;
    curves.Add(OpenCurve());
    for (const auto& [fillOpen, penFirst, order] : cases)
        for (const bool several : {false, true}) {
            Recorder        context;
            CLineStyleSolid style(5);
            style.SetDrawnBeforeFill(penFirst);
            const CPenSession   pen(&context, nullptr, &style);
            const CBrushSession brush(&context, RGB(1, 2, 3));
            context.SetFillUnclosedCurves(fillOpen);
            several ? context.PolyCurve(curves) : context.Curve(OpenCurve());

            EXPECT_EQ(context.Kinds(), order);
            for (const Call& call : context.calls) {
                EXPECT_EQ(call.pen, call.what == "line");
                EXPECT_EQ(call.shape.points.IsClosed(), call.what == "fill");
            }
        }
}

// Each entry of objects is one call by the host, though it may lead to several drawing calls. The
// limit runs from 0 to the number of entries, so both "nothing is drawn" and "everything is drawn"
// are covered. With a limit of 3, entries 0 to 2 draw and the rest leave no calls, yet the count
// goes on rising to the end.
TEST(ObjectCount, EveryCallOfTheHostIsOneObjectWhateverItIsMadeOf) {
    const PlayerSession player(PlayTwoRectangles);
    const CRect         box(0, 0, 9000, 9000);
    const Resource      missing;
    T2DOutline          outline;
    outline.Add(corner, false);
    outline.Add(box, true);
    // The underline gives a text something to draw besides its letters, which must not count as a
    // further object.
    CGDIFont underlined(u"DejaVu Sans", -1000);
    underlined.lfUnderline = 1;

    const std::function<void(Recorder&)> objects[] = {
        [&](Recorder& on) { on.Rectangle(box); },
        [&](Recorder& on) { on.Ellipse(box, 0, 9000); },
        [&](Recorder& on) { on.Curve(OpenCurve()); },
        [&](Recorder& on) { on.DrawOutline(outline); },
        [&](Recorder& on) {
        // The first part has only a single point; the call still counts as one object.
        on.PolyPolyline(corner, {1, 2});
        },
        [&](Recorder& on) { on.LineTo(1, 2, 3, 4); },
        [&](Recorder& on) { on.TextOutW(CPoint(), u"as outlines"); },
        [&](Recorder& on) { on.TextOutW(box, u"a text of several lines in a box", TextAlign::WordWrap); },
        [&](Recorder& on) { on.DrawBitmapWithMask(nullptr, box, nullptr); },
        [&](Recorder& on) { on.DrawBitmapResource(&missing, box); },
        [&](Recorder& on) { on.PlayMetaFile(std::make_shared<const TovixDC::Emf>(), box); }};

    for (const bool vector : {false, true})
        for (DWORD limit = 0; limit <= std::size(objects); ++limit) {
            Recorder            context;
            const CPenSession   pen(&context, RGB(0, 0, 0), 5.0);
            const CBrushSession brush(&context, RGB(1, 2, 3));
            const CFontSession  font(&context, underlined);
            context.vector = vector;
            context.SetFillUnclosedCurves(true);
            context.SetTruncateDrawCount(limit);

            for (DWORD i = 0; i < std::size(objects); ++i) {
                // Surface marks aren't counted, so this line must not move the count. Its own
                // calls are cleared so that only those of the object are judged.
                context.SurfaceLine(0, 0, 5, 5);
                context.calls.clear();
                objects[i](context);
                EXPECT_EQ(context.GetObjectCount(), i + 1);
                EXPECT_EQ(context.calls.empty(), i >= limit) << "object " << i << " of " << limit;
            }
            // The clip area that the metafile was played in must be gone again, also when the
            // limit kept the metafile from being drawn.
            EXPECT_TRUE(context.GetClipArea()->IsEmpty());
        }
}

// Marks and texts must put back the suspension they found instead of simply ending it; otherwise
// the rectangle at the end would raise the count to 1.
TEST(ObjectCount, MarksAndTextLeaveTheHostsSuspensionInForce) {
    Recorder context;
    context.SuspendDrawCount(true);
    context.SurfaceRectangle({0, 0, 5, 5});
    context.TextOutW(CPoint(), u"text");
    context.Rectangle({0, 0, 5, 5});
    EXPECT_EQ(context.GetObjectCount(), 0u);
}

// The first error is kept and gives a single warning that starts with the page name; the second
// changes neither. While an error stands nothing counts as visible. Render begins afresh and
// clears it, so the next page is drawn.
TEST(Errors, TheFirstOneAbandonsThePage) {
    const Mistakes quiet;
    Recorder       context;
    context.SetPageName(u"Cover");
    context.OnError(RcError::NoBitmap);
    context.OnError(RcError::DrawingFailed);
    EXPECT_EQ(context.GetError(), RcError::NoBitmap);
    EXPECT_EQ(context.Device().GetOutputWarnings(),
              CStringArray{u"Cover: An error occurred and rendering of this page was abandoned"});
    EXPECT_FALSE(context.RectVisible({0, 0, 5, 5}));

    struct Page : CRenderer {
        void Render(CRenderContext* on) override { on->Rectangle({0, 0, 5, 5}); }
    } page;
    context.Render(&page);
    EXPECT_FALSE(context.HadError());
    EXPECT_EQ(context.calls.size(), 1u);

    // An abort by the host outlasts Render, and an error raised after it must not turn it into
    // something that Render would clear. Only after Reset does the page add a second call.
    context.Abort();
    context.OnError(RcError::DrawingFailed);
    context.Render(&page);
    EXPECT_EQ(context.calls.size(), 1u) << "only the host, or Reset, ends the host's own abort";
    context.Reset();
    context.Render(&page);
    EXPECT_EQ(context.calls.size(), 2u);
}

// A device that returns false and one that throws have to end in the same error, with no exception
// reaching the caller.
TEST(ErrorsHostile, ADeviceThatFailsOrRunsOutOfMemoryGivesAnError) {
    const Mistakes              quiet;
    const std::function<bool()> failures[] = {[] { return false; }, []() -> bool { throw std::bad_alloc(); }};
    for (const auto& failure : failures) {
        Recorder            context;
        const CBrushSession brush(&context, RGB(1, 2, 3));
        const CFontSession  font(&context, CGDIFont(u"DejaVu Sans", -100));
        context.SetRCFlag(RC_Flags::VectorText, true);
        context.Device().outcome = failure;
        context.TextOutW(CPoint(), u"abc");
        EXPECT_EQ(context.GetError(), RcError::DrawingFailed);
        // Three letters would give more than one shape, so a single one shows that drawing stopped
        // at the first failure. The fill mode must be back at its default even when an exception
        // cut the text short.
        EXPECT_EQ(context.Device().shapes.size(), 1u);
        EXPECT_EQ(context.GetPolyFillMode(), ALTERNATE);

        context.Reset();
        context.Device().outcome = [] { return true; };
        context.Rectangle({0, 0, 5, 5});
        EXPECT_FALSE(context.HadError());
        // The rectangle is the only object counted, so Reset has also set the count back to zero.
        EXPECT_EQ(context.GetObjectCount(), 1u);
    }
}

// Against three points, {4} asks for too many. {-1, 4} adds up to 3, so each entry must be checked
// and not just the sum. {INT_MAX, INT_MAX, 5} also comes to 3 if the sum wraps at 32 bits. Three
// arrays and three calls make nine mistakes, and a mistake by the caller doesn't put the context
// into the error state.
TEST(ErrorsHostile, CountsThatDoNotFitDrawNothing) {
    Mistakes mistakes;
    Recorder context;
    for (const CArray<int>& counts : {CArray<int>{4}, {-1, 4}, {INT_MAX, INT_MAX, 5}}) {
        context.PolyPolygon(corner, counts);
        context.PolyPolyline(corner, counts);
        context.DrawBitmap(*MakeBitmap(1), {0, 0, 1, 1}, corner, &counts);
    }
    EXPECT_TRUE(context.calls.empty());
    EXPECT_EQ(mistakes.count, 9);
    EXPECT_FALSE(context.HadError());
}

// The mask becomes the alpha of the picture that reaches DoDrawBitmap. In both size combinations
// used here the result has the larger of the two sizes, so neither picture nor mask loses detail.
TEST(Pictures, WithoutPixelsOfItsOwnAContextGetsTheMaskWithinThePicture) {
    struct Listener : Recorder {
        void DoDrawBitmap(const TovixGDI::CBitmap* picture, const CRect&, const CString&) override {
            size    = picture->Size();
            opacity = {picture->GetAlphaAtPixel(0, 0), picture->GetAlphaAtPixel(3, 0)};
        }
        CSize            size;
        std::vector<int> opacity;
    } context;
    // One mask pixel is 100 and the rest are 0, so the two pixels that the listener reads tell a
    // mask that was applied from one that was ignored.
    const auto mask              = Kernel::MakePtr<CMemoryBitmap>(4, 4, 8, Kernel::ColourOrder::Grey);
    *mask->GetBits(CPoint(3, 0)) = 100;

    CLtBitmap opaque(CSize(2, 2), 24), faint(CSize(2, 2), 32);
    faint.Clear(0x80123456);
    faint.SetTransparent(true);
    const CCMYKBitmap inks(8, 8, 32);
    context.DrawBitmapWithMask(&opaque, {0, 0, 50, 50}, mask);
    EXPECT_EQ(context.opacity, (std::vector{0, 100}));
    context.DrawBitmapWithMask(&faint, {0, 0, 50, 50}, mask);
    // The picture's own alpha of 128 is multiplied in: 100 * 128 / 255 is about 50.
    EXPECT_EQ(context.opacity, (std::vector{0, 50}));
    EXPECT_EQ(context.size, CSize(4, 4));
    context.DrawBitmapWithMask(&inks, {0, 0, 50, 50}, mask);
    // Stretched to 8 pixels, the mask has its column 3 at columns 6 and 7. Column 3 of the result
    // comes from mask column 1, which is 0.
    EXPECT_EQ(context.opacity, (std::vector{0, 0}));
    EXPECT_EQ(context.size, CSize(8, 8));
}

TEST(Pictures, AResourceGivesItsPictureItsPreviewOrABox) {
    Recorder context;
    Resource resource;
    resource.picture = MakeBitmap(8);
    resource.preview = MakeBitmap(2);
    context.DrawBitmapResource(&resource, {0, 0, 50, 50});
    context.SetDrawMode(RC_DrawMode::MicroPreview);
    context.DrawBitmapResourceWithMask(&resource, {0, 0, 50, 50}, nullptr);
    // In preview mode a missing preview gives the box, even though the full picture is there.
    resource.preview = nullptr;
    context.DrawBitmapResource(&resource, {0, 0, 50, 50});

    ASSERT_THAT(context.Kinds(), ElementsAre("bitmap", "bitmap", "fill", "line", "line"));
    EXPECT_EQ(context.calls[0].bitmap->Width(), 8);
    EXPECT_EQ(context.calls[0].text, u"photo.png");
    EXPECT_EQ(context.calls[1].bitmap->Width(), 2);
    EXPECT_TRUE(context.calls[2].pen);
    EXPECT_FALSE(context.calls[2].brush) << "the box is hollow";
}

// The box keeps 500 units from each side of the target: 5000 by 4000 becomes 500 to 4500 and 500
// to 3500. The scale of 2 doesn't show in the recorded shape, which is in the coordinates of the
// caller.
TEST(Pictures, WithoutAPlayerAMetafileIsABoxInsideItsClipArea) {
    const PlayerSession none(nullptr);
    Recorder            context;
    context.vector = true;
    context.PushWorldTransform(T2DLtScale(2));
    context.PlayMetaFile(std::make_shared<const TovixDC::Wmf>(), {0, 0, 5000, 4000});
    ASSERT_THAT(context.Kinds(), ElementsAre("fill", "fill", "line", "line"));
    EXPECT_EQ(context.calls[0].shape.GetBBox(), CRect(500, 500, 4500, 3500));
}

// Doubles x over the square of 1000 units
struct Stretch : CWarpMesh {
    Stretch() {
        Create(1, 1, {0, 0, 1000, 1000}, true);
        // Create lays out the nodes, so they can only be moved after it. The source stays 1000
        // wide while the destination becomes 2000.
        TransformNodes(T2DMatrix3x3(T2DLtScale(2, 1)));
    }
};

TEST(Warps, EachMeshActsInTheCoordinatesInWhichItWasPushed) {
    Recorder            context;
    const Stretch       mesh;
    const CBrushSession brush(&context, RGB(1, 2, 3));
    context.PushWorldTransform(T2DLtTranslate(5000, 0));
    const CMeshSession outer(&context, &mesh);
    context.PushWorldTransform(T2DLtTranslate(100, 0));
    const CMeshSession inner(&context, &mesh);
    // A transform pushed and popped after the meshes must not disturb the coordinates remembered
    // for them.
    context.PushWorldTransform(T2DLtScale(7));
    context.PopWorldTransform();

    context.Rectangle({10, 10, 20, 20});
    context.Rectangle({3000, 0, 3010, 10}); // outside the mesh
    ASSERT_EQ(context.Device().shapes.size(), 1u);
    // The inner mesh turns 10 to 20 into 20 to 40, the shift by 100 makes that 120 to 140, and the
    // outer mesh gives 240 to 280. The device still applies the shift of 100, so it is taken off
    // again.
    EXPECT_EQ(context.Device().shapes[0].GetBBox(), CRect(140, 10, 180, 20)); // (2 x + 100) 2 - 100
    EXPECT_FALSE(context.HadError());

    context.PushClipArea(&corner);
    // Clip areas go through both meshes too but end in world coordinates: 0 to 100 becomes 0 to
    // 200, then 100 to 300, then 200 to 600, and the outer shift adds 5000.
    EXPECT_EQ(context.GetClipArea()->GetBBox(), CRect(5200, 0, 5600, 100));
    // With a mesh in force a rectangle isn't ruled out by its unbent position, since the mesh may
    // move it into view.
    EXPECT_TRUE(context.RectVisible({-900, -900, -800, -800}));
    EXPECT_EQ(context.GetMeshStackTransformedArea({0, 0, 1, 1}, true), mesh.GetDestBBox(true));

    // A null mesh switches bending off until it is popped, even with two meshes below it.
    context.PushMesh(nullptr);
    context.Rectangle({10, 10, 20, 20});
    EXPECT_EQ(context.Device().shapes.back().GetBBox(), CRect(10, 10, 20, 20));
    context.PopMesh();
}

// When the fill itself is bent, the gradient is first rendered into a bitmap that already holds
// its transparency, in the colour order of the context.
TEST(Warps, AGradientIsBentAsAPictureThatHasTheTransparencyInIt) {
    for (const RC_ColourOrder order : {RC_ColourOrder::Bgr, RC_ColourOrder::Cmyk}) {
        Recorder context(order);
        Stretch  mesh;
        context.SetViewTransform(T2DLtScale(0.1));
        const CRect         box(100, 100, 500, 300);
        const CMeshSession  warp(&context, &mesh);
        const CBrushSession brush(&context,
                                  *CGDIBrush::CreateLinearFillBrush(box, RGB(255, 0, 0), RGB(0, 0, 255), 99));
        context.Rectangle(box);
        EXPECT_EQ(context.Device().shapes.size(), 1u) << "this mesh bends only outlines";

        mesh.SetWarpFill(true);
        context.Rectangle(box);
        ASSERT_THAT(context.Kinds(), ElementsAre("fill", "fill", "path bitmap"));
        const Call& drawn = context.calls.back();
        EXPECT_EQ(drawn.rect, CRect(200, 100, 1000, 300));
        // The bent box is 800 by 200 units, and at 0.1 pixels a unit that makes 80 by 20 pixels.
        EXPECT_EQ(drawn.bitmap->Size(), CSize(80, 20));
        EXPECT_EQ(drawn.bitmap->IsCMYK(), order == RC_ColourOrder::Cmyk);
        EXPECT_GT(std::abs(*drawn.bitmap->GetBits({0, 10}) - *drawn.bitmap->GetBits({79, 10})), 100);
        EXPECT_EQ(drawn.bitmap->GetAlphaAtPixel(20, 10), 99);
        EXPECT_FALSE(drawn.transparent) << "or it would count twice";
    }
}

TEST(Warps, APictureFillIsBentAsItIs) {
    Recorder context;
    Stretch  mesh;
    // The context can demand a bent fill from a mesh that doesn't ask for it itself.
    context.SetForceWarpFill(true);
    CFillBitmap fill;
    fill.SetBitmapForFill(MakeBitmap(8));
    fill.SetControlsForNonTiling(CRect(0, 0, 100, 100));
    const CTransparencyFlat half(128);
    const CMeshSession      warp(&context, &mesh);
    const CBrushSession     brush(&context, &fill, &half);

    context.Rectangle({0, 0, 100, 100});
    ASSERT_THAT(context.Kinds(), ElementsAre("fill", "path bitmap"));
    EXPECT_EQ(context.calls[1].bitmap->Width(), 200);
    // Unlike the gradient, the picture is passed on without the transparency in it, so the drawing
    // call still has to apply it.
    EXPECT_TRUE(context.calls[1].transparent);
    // Transforms pushed while bending the fill have been popped; one entry is the bottom of the
    // stack.
    EXPECT_EQ(context.GetWorldTransformStackSize(), 1u);
}

} // namespace
