// Every kind of brush and edge, drawn in every way
#include "tests/strokes/Strokes.h"

#include "platform/base/Processor.h"
#include "src/colour/DrawModes.h"
#include "src/fills/meshes/WarpMesh.h"
#include "src/strokes/BrushEdge.h"
#include "tests/support/Pixels.h"

#include <TovixGDI/RenderTargets.h>

namespace strokes {
namespace {

// Figures with many kinds of brush are drawn along two roads, without and with a render target,
// and their pixels must agree within small limits. MakeKinds supplies the named figures, the
// placements move them through world transforms, and Draw, Compare and GetPaintedBox turn the
// pictures into numbers. Further tests hold the same figures against tiles, warps, draw modes,
// distortions and meshes, and the last ones feed in broken brushes, paths and zooms. Tests that
// change a figure take it from the list by value, so the next kind starts afresh.
struct Kind {
    std::string name;
    Figure      figure;
};

// The position of a kind matters as well as its name: AGradientOnAPressureLineTurnsWithIt takes
// the first one by index. The names also end up in the traces and in the pictures that are shown.
std::vector<Kind> MakeKinds() {
    const CPtr<const CFill> none = CFill::GetNull(), red = MakePtr<CFillSolid>(RGB(200, 30, 30));
    // The join is set on the style that is handed in, not on a copy, so each kind needs a style
    // object of its own.
    const auto              line = [](CPtr<CLineStyle> style, CPtr<const CFill> fill,
                         CLineStyle::JoinStyle join = CLineStyle::Join_Direct) {
        style->SetJoinStyle(join);
        return Figure{.path = MakeZigzag(), .line = style, .penFill = fill};
    };
    // The last point repeats the first. DrawOn asks the path whether it is closed, and draws a
    // polygon if so and an open line if not.
    const auto shape = [&](CPtr<CLineStyle> edge, CLineStyle::JoinStyle join) {
        edge->SetJoinStyle(join);
        // Anticlockwise, which must not matter
        return Figure{
            .path = MakePath(
                {{40.2, 40.4}, {50.7, 140.1}, {120.3, 110.6}, {200.4, 135.2}, {180.1, 35.8}, {40.2, 40.4}}),
            .edge = edge,
            .fill = red};
    };
    // Changes the given style and hands the same one back, so that it can be wrapped around a
    // style inside a call of line. The profile rises from 0 to 1, dips to 0.4 and ends at 0.9, so
    // one stroke has both growing and shrinking parts.
    const auto underPressure = [](CPtr<CLineStyle> style) {
        style->AssignPressureProfile(MakeProfile({{0, 0}, {0.3, 1}, {0.6, 0.4}, {1, 0.9}}, 0.5));
        style->SetLineCap(CLineStyle::Round);
        return style;
    };
    const auto ink = MakeBrush(MakeInk()), colours = MakeBrush(MakeColours()),
               ragged = MakeBrush(MakeInk({128, 32}, true));
    // A brush apart from ink, because the repeat areas are added to the brush itself and the plain
    // ink kinds are to stay without them. The starts are unevenly spaced, first 0.25 and then 0.5
    // apart.
    const auto sliced = MakeBrush(MakeInk({64, 32}));
    for (const double start : {0.0, 0.25, 0.75})
        sliced->GetRepeatAreas().Add(start, 2);

    return {
        {"pressure", line(underPressure(MakePtr<CLineStyleSolid>(24 * unit)), red, CLineStyle::Join_Rounded)},
        {"ink", line(MakeStroke(ink, 24), red)},
        {"ink_pressure", line(underPressure(MakeStroke(ink, 24)), none, CLineStyle::Join_Rounded)},
        {"ink_sliced", line(MakeStroke(sliced, 24), red, CLineStyle::Join_Beveled)},
        {"colours", line(MakeStroke(colours, 24), none, CLineStyle::Join_Rounded)},
        {"recoloured", line(MakeStroke(colours, 24), MakePtr<CFillSolid>(RGB(0, 160, 0), CString(), 150))},
        {"ink_spray", line(underPressure(MakeStroke(MakeSpray(MakeInk({32, 32})), 24)), red)},
        {"colour_spray", line(MakeStroke(MakeSpray(MakeColours({48, 24})), 14), none)},
        {"vector", line(MakeStroke(MakePtr<CStroke_Brush>(), 24), red, CLineStyle::Join_Rounded)},
        {"vector_bevelled",
         line(underPressure(MakeStroke(MakePtr<CStroke_Brush>(), 24)), red, CLineStyle::Join_Beveled)},
        {"outer_half", line(MakeStroke(ragged, 30, false, true), red, CLineStyle::Join_Rounded)},
        {"inner_half_colours", line(MakeStroke(colours, 30, true, false), none, CLineStyle::Join_Beveled)},
        {"inner_edge", shape(MakeStroke(ragged, 30, true, false), CLineStyle::Join_Direct)},
        {"outer_edge", shape(MakeStroke(ragged, 30, false, true), CLineStyle::Join_Rounded)},
        {"colour_edge", shape(MakeStroke(colours, 24), CLineStyle::Join_Beveled)}};
}

// Transforms joined with + apply from left to right: the middle of the paper goes to the origin,
// the transform acts there, and the middle goes back. For the mirror, x = 0 becomes -w/2, then
// w/2, then w, so the left border lands on the right one and the figure stays on the paper.
T2DLtGeneral AboutTheMiddle(const T2DLtGeneral& transform) {
    const T2DLtTranslate toMiddle(paper.cx * unit / 2, paper.cy * unit / 2);
    return toMiddle.GetInverse() + transform + toMiddle;
}

// Other tests pick placements by index, 1 for the turned one and 3 for the one half out of view,
// so new ones belong at the end. Angles are in hundredths of a degree, which makes 3300 a turn of
// 33 degrees. The shift by 110.5 pixels also moves the figure off the pixel grid by half a pixel.
const std::pair<const char*, T2DLtGeneral> placements[] = {
    {"upright", {}},
    {"turned", AboutTheMiddle(T2DLtRotate(3300) + T2DLtScale(0.8))},
    {"mirrored", AboutTheMiddle(T2DLtScale(-1, 1))},
    {"half out of view", T2DLtTranslate(-110.5 * unit, -60 * unit)}};

// The whole paper in logical units. A context created with it maps one pixel to unit logical
// units, which is why coordinates in these tests are pixels times unit.
const CRect logical(0, 0, paper.cx* unit, paper.cy* unit);

// The world of the figure is not applied here. Callers that compare with Draw leave it unset, or
// bring about the same move by other means, as the warp does. The sessions last until the end of
// the function, so the drawing call has to stay in their scope.
void DrawOn(CBitmapRC& context, const Figure& figure) {
    const CPenSession   pen(&context, figure.penFill.get(), figure.transparency.get(), figure.line.get());
    const CBrushSession brush(&context, figure.fill.get(), figure.transparency.get());
    const CEdgeSession  edge(&context, CFill::GetNull(), figure.edge.get());
    figure.path.IsClosed() ? context.Polygon(figure.path) : context.PolyLine(figure.path);
}

void ExpectAlike(const TovixPixels::View& a, const TovixPixels::View& b, double mean, int most) {
    const Difference difference = Compare(a, b);
    // Two blank pictures would agree perfectly, so a minimum of painted pixels has to be there
    // before the limits mean anything.
    EXPECT_GT(difference.painted, 400);
    EXPECT_LE(difference.mean, mean);
    EXPECT_LE(difference.most, most);
}

// On the outline of a shape with an edge the target never anti-aliases. Ink hides that, but for single
// pixels.
void ExpectRoadsAlike(const Figure& figure, bool inks) {
    // Tells apart three cases for the last limit: a figure without a brush edge, one with an ink
    // edge and one with a coloured edge.
    const BrushEdge  edge(figure.edge.get());
    const Difference difference =
        Compare(Draw(figure, {.inks = inks}), Draw(figure, {.target = true, .inks = inks}));
    EXPECT_GT(difference.painted, 400);
    EXPECT_LE(difference.mean, 2);
    // Without an edge no pixel may count as unlike. An ink edge may have 8 such pixels and a
    // coloured one 700, since there the outline that is not anti-aliased shows through.
    EXPECT_LE(difference.unlike, !edge ? 0 : edge.IsInk() ? 8 : 700);
}

} // namespace

TEST(Roads, AgreeOnEveryKind) {
    for (auto [name, figure] : MakeKinds()) {
        test::Show(Draw(figure), "stroke_" + name);
        for (const auto& [placement, world] : placements)
            for (const bool faded : {false, true}) {
                SCOPED_TRACE(name + ", " + placement + (faded ? ", faded" : ""));
                figure.world        = world;
                // Set on both passes, because the figure is kept from one placement to the next:
                // without the 255, the 140 of the faded pass would still be there at the following
                // placement.
                figure.transparency = MakePtr<CTransparencyFlat>(faded ? 140 : 255);
                ExpectRoadsAlike(figure, false);
            }
    }
}

TEST(Roads, AgreeInInks) {
    for (const auto& [name, figure] : MakeKinds()) {
        SCOPED_TRACE(name);
        ExpectRoadsAlike(figure, true);
    }
}

// The tiles are drawn side by side with one brush.
TEST(Roads, ThreadsDrawTilesAsTheWhole) {
    // Here each road is held against itself, once whole and once in tiles, so the mean may differ
    // by 0.02, a hundredth of what ExpectRoadsAlike grants between the two roads.
    for (auto [name, figure] : MakeKinds())
        for (const auto& [placement, world] : placements)
            for (const bool target : {false, true}) {
                SCOPED_TRACE(name + ", " + placement + (target ? ", target" : ""));
                figure.world = world;
                // Each tile has another view transform, so its polygons round differently as floats.
                ExpectAlike(Draw(figure, {.target = target}),
                            Draw(figure, {.target = target, .tilesAcross = 3}), 0.02, 2);
            }
}

TEST(Roads, EveryProcessorGivesTheSameBytes) {
    for (auto [name, figure] : MakeKinds()) {
        figure.world                  = placements[3].second;
        const TovixPixels::View usual = Draw(figure);
        // The switch outlasts this call, so it has to be set back before the next kind draws its
        // usual picture. The check between is an EXPECT, which carries on after a failure; an
        // ASSERT would return and leave the switch off for later tests.
        AllowAvx2(false);
        EXPECT_EQ(Compare(Draw(figure), usual).most, 0) << name;
        AllowAvx2(true);
    }
}

TEST(Roads, TransparentPaperAndWarpsTakeEveryKind) {
    for (auto [name, figure] : MakeKinds()) {
        SCOPED_TRACE(name);
        figure.transparency = MakePtr<CTransparencyFlat>(200);
        CAlphaBitmapRC transparent(paper, logical, RC_ColourOrder::Bgr);
        DrawOn(transparent, figure);
        // Draw gives a picture on white paper, so the transparent one has to be laid on white
        // before the two can be compared.
        transparent.BlendToWhite();
        ExpectAlike(*transparent.GetBitmap(), Draw(figure), 1.5, 5);

        // The same move in two measures. Draw gets it in logical units, 20 and 10 pixels times
        // unit, and the mesh gets it as fractions of its box: 20.0 / paper.cx of the width is 20
        // pixels as well.
        const T2DLtTranslate shift(20 * unit, 10 * unit);
        CWarpMesh            mesh;
        mesh.Create(1, 1, logical, true);
        mesh.TransformNodes(T2DMatrix3x3(T2DLtTranslate(20.0 / paper.cx, 10.0 / paper.cy))); // of its box
        mesh.SetWarpLine(true);
        CBitmapRC warped;
        warped.Create(paper, CBitmapRC::Depth32, logical);
        warped.Clear(0xFFFFFFFF);
        {
            const CMeshSession bent(&warped, &mesh);
            DrawOn(warped, figure);
        }
        // Set after DrawOn, as the mesh has already moved the warped picture. From here on the
        // world gives Draw the same shift.
        figure.world = shift;
        // A warp cuts lines into short pieces, which changes sharp corners a little.
        const CRect bent = GetPaintedBox(*warped.GetBitmap()), moved = GetPaintedBox(Draw(figure));
        // Two opposite corners stand for the whole picture. The shift is about 22 pixels long, the
        // root of 20 * 20 + 10 * 10, so a mesh without effect would leave the top left corner far
        // outside the limit of 6.
        EXPECT_LE(T2DDblPoint(bent.TopLeft()).Distance(moved.TopLeft()), 6);
        EXPECT_LE(T2DDblPoint(bent.BottomRight()).Distance(moved.BottomRight()), 6);
    }
}

TEST(Roads, DrawModesReachEveryKind) {
    const CDrawModeMono greys;
    for (const auto& [name, figure] : MakeKinds()) {
        CBitmapRC opaque;
        opaque.Create(paper, CBitmapRC::Depth32, logical);
        opaque.Clear(0xFFFFFFFF);
        CAlphaBitmapRC transparent(paper, logical, RC_ColourOrder::Bgr);
        // The cast gives both pointers one type, without which the list in braces could not be
        // deduced.
        for (CBitmapRC* context : {&opaque, static_cast<CBitmapRC*>(&transparent)}) {
            context->PushDrawMode(&greys);
            DrawOn(*context, figure);
            context->PopDrawMode();
            // Blending comes after the draw mode is popped and before the pixels are read, so that
            // both contexts are judged as pictures on white.
            if (context == &transparent)
                transparent.BlendToWhite();

            const TovixPixels::View drawn    = *context->GetBitmap();
            // Counts pixels whose three colour bytes are not all equal. The fourth byte of each
            // pixel is left out.
            int                     coloured = 0;
            for (int y = 0; y < paper.cy; ++y)
                for (const BYTE* pixel = drawn.Row(y); pixel < drawn.Row(y) + 4 * paper.cx; pixel += 4)
                    coloured += pixel[0] != pixel[1] || pixel[1] != pixel[2];
            EXPECT_EQ(coloured, 0) << name;
            // White paper counts as grey too, so an empty picture would pass the check before this
            // one.
            EXPECT_NE(GetPaintedBox(drawn), CRect()) << name;
        }
    }
}

TEST(Roads, AStrokeTurnsWithTheWorld) {
    for (auto [name, figure] : MakeKinds()) {
        SCOPED_TRACE(name);
        const TovixPixels::View upright    = Draw(figure),
                                turnedBack = test::Blank(upright.layout, paper.cx, paper.cy);
        // A half turn maps pixels onto whole pixels, so the picture can be turned back by copying
        // alone, without resampling. The pixel at (0, 0) goes to (paper.cx - 1, paper.cy - 1), and
        // every other one likewise.
        figure.world                       = AboutTheMiddle(T2DLtRotate(18000));
        const TovixPixels::View turned     = Draw(figure);
        for (int y = 0; y < paper.cy; ++y)
            for (int x = 0; x < paper.cx; ++x)
                std::copy_n(turned.Row(y) + 4 * x, 4,
                            turnedBack.Row(paper.cy - 1 - y) + 4 * (paper.cx - 1 - x));
        EXPECT_LT(Compare(upright, turnedBack).mean, 0.3);
    }
}

TEST(Roads, AllInkLiesInsideTheBoxes) {
    auto kinds = MakeKinds();
    for (const StrokeBrushController scale : {Controller_Fixed, Controller_Random}) {
        // The texture is eight times as long as it is high and the path is just 40 pixels long, so
        // dabs can reach well beyond the ends of the line. Both boxes have to allow for that.
        const auto wide = MakeSpray(MakeInk({128, 16}));
        wide->SetOverlap(0.1);
        wide->SetScaleController(scale);
        kinds.push_back(
            {"long dabs", {.path = MakePath({{100, 90}, {140, 90}}), .line = MakeStroke(wide, 6)}});
    }
    const auto aligned = MakeStroke(MakeBrush(MakeInk()), 24);
    aligned->SetAlignInner();
    kinds.push_back({"aligned", {.path = MakePath({{50, 90}, {190, 90}}), .line = aligned}});

    for (const auto& [name, figure] : kinds) {
        // In a shape the brush sits on the edge, in the other kinds on the line, so the box is
        // asked of whichever carries the stroke.
        const CLineStyle& style   = figure.edge->IsStroke() ? *figure.edge : *figure.line;
        const CRect       painted = GetPaintedBox(Draw(figure));
        // The first box is worked out from the points of the path, the second from nothing but the
        // bounding box of the path. Both must hold all the paint.
        for (CRect box : {style.GetBBox(figure.path, figure.path.IsClosed()),
                          style.GetApproxBBox(figure.path.GetBBox())}) {
            // From logical units to pixels, then one pixel wider on each side to leave room for
            // rounding and for soft borders.
            box = T2DLtScale(1.0 / unit).ApplyToMaxRect(box);
            box.InflateRect(1, 1);
            // The intersection equals the painted box exactly when that box lies wholly inside the
            // other.
            EXPECT_EQ(Intersection(box, painted), painted) << name;
        }
    }
}

TEST(Roads, PensKeepTheirBlendModeAndGradedTransparency) {
    for (const CPtr<CStroke_Brush>& brush : {MakeBrush(MakeColours()), MakeBrush(MakeInk())}) {
        Figure     figure{.path = MakeZigzag(), .line = MakeStroke(brush, 24), .world = placements[1].second};
        const auto graded = MakePtr<CTransparencyLinear>();
        graded->SetDefaultControls(figure.path.GetBBox());
        figure.penFill                = CFill::GetNull();
        figure.transparency           = graded;
        const TovixPixels::View plain = Draw(figure);
        ExpectAlike(plain, Draw(figure, {.target = true}), 2, 8);

        // A fill without a colour still has a blend mode to pass on. Lighten keeps the lighter
        // value of each channel, and on white that is the paper, so the result must match a figure
        // with neither line nor fill to within 1.
        const auto lightening = MakePtr<CFillNone>();
        lightening->SetBlendMode(Fill::Lighten);
        figure.penFill = lightening;
        for (const bool target : {false, true})
            EXPECT_LE(Compare(Draw(figure, {.target = target}), Draw({.path = figure.path})).most, 1)
                << "nothing is lighter than paper";
    }
}

TEST(Roads, AGradientOfOneColourPaintsLikeThatColour) {
    const CRGBColour                                         blue(RGB(40, 90, 200));
    // Each adjustment is made on the fill as a whole and not on its colours, once for the solid
    // fill and once for the gradient, so both must carry it to the brush in the same way.
    const std::map<std::string, std::function<void(CFill&)>> adjustments = {
        {"blend mode", [](CFill& fill) { fill.SetBlendMode(Fill::Lighten); }},
        {"alpha", [](CFill& fill) { fill.SetAlpha(100); }},
        {"shade", [](CFill& fill) { fill.SetShade(-50); }}};
    for (const CPtr<CStroke_Brush>& brush : {MakeBrush(MakeInk()), MakePtr<CStroke_Brush>()})
        for (const auto& [name, adjust] : adjustments)
            for (const bool target : {false, true}) {
                const auto solid    = MakePtr<CFillSolid>(blue);
                const auto gradient = MakePtr<CFillLinear>();
                // Emptied first, so that the two blue stops at the ends are all the gradient
                // holds.
                gradient->Clear();
                for (const int place : {0, 10000})
                    gradient->Add(blue, place);
                // The two pointers have different types, so the list needs its element type
                // spelled out.
                for (CFill* const fill : std::initializer_list<CFill*>{solid.get(), gradient.get()})
                    adjust(*fill);
                const auto draw = [&](CPtr<const CFill> fill) {
                    return Draw({.path = MakeZigzag(), .line = MakeStroke(brush, 24), .penFill = fill},
                                {.target = target});
                };
                EXPECT_EQ(Compare(draw(solid), draw(gradient)).most, 0)
                    << name << (target ? " on a target" : "");
            }
}

TEST(Roads, AGradientOnAPressureLineTurnsWithIt) {
    Figure     figure = MakeKinds()[0].figure;
    const auto gradient =
        CGDIBrush::CreateLinearFillBrush(figure.path.GetBBox(), RGB(255, 0, 0), RGB(0, 0, 255));
    // The gradient is laid out over the path before the world turns it. Both roads must therefore
    // turn the colours together with the line.
    figure.penFill = gradient->GetFill();
    figure.world   = placements[1].second;
    ExpectAlike(Draw(figure), Draw(figure, {.target = true}), 2, 6);
}

// ---- Edges

TEST(Edges, EatIntoAShapeOrGrowOutOfIt) {
    const auto ragged = MakeBrush(MakeInk({128, 32}, true));
    // Of the brush width of 40, half shows on either side of the outline, here 20 pixels. The top
    // of the shape is at row 40, so the eaten rim fills rows 40 to 59 and the grown one rows 20 to
    // 39.
    Figure     figure{.path = T2DArrayPoint(CRect(40 * unit, 40 * unit, 200 * unit, 140 * unit), true),
                      .fill = CFillSolid::GetStockBlack()};
    for (const bool target : {false, true}) {
        figure.edge                   = MakeStroke(ragged, 40, true, false);
        const TovixPixels::View eaten = Draw(figure, {.target = target});
        figure.edge                   = MakeStroke(ragged, 40, false, true);
        const TovixPixels::View grown = Draw(figure, {.target = target});
        for (int y = 20; y < 40; ++y)
            EXPECT_NEAR(InkAt(eaten, 120, y + 20), InkAt(grown, 120, y), 12) << "the same rim, further out";
        // These columns stay 30 pixels away from the corners at 40 and 200, where the brush goes
        // round a bend.
        for (int x = 70; x < 170; ++x) {
            EXPECT_EQ(InkAt(eaten, x, 40), 0);
            EXPECT_EQ(InkAt(eaten, x, 59), 255);

            EXPECT_EQ(InkAt(grown, x, 39), 255);
            EXPECT_EQ(InkAt(grown, x, 20), 0);
        }
    }
}

TEST(Edges, PaintedIntoAMaskFollowEveryPolygon) {
    const auto mask = MakePtr<CLtBitmap>(paper, 8);
    for (int y = 0; y < paper.cy; ++y)
        std::fill_n(mask->GetBits({0, y}), paper.cx, 0);
    // Two squares in one flat list of ten points, each closed by repeating its first point. The
    // counts {5, 5} given to Generate tell where the first ends, so no stroke runs from one to the
    // other.
    const T2DArrayPoint rings = MakePath({{20, 20},
                                          {100, 20},
                                          {100, 100},
                                          {20, 100},
                                          {20, 20},
                                          {140, 20},
                                          {220, 20},
                                          {220, 100},
                                          {140, 100},
                                          {140, 20}});
    MakeStroke(MakeBrush(MakeInk({128, 32}, true)), 20, false, true)
        ->Generate(mask, T2DLtScale(1.0 / unit), rings, {5, 5});
    // 60 and 180 are the middle columns of the two squares. An outer edge of width 20 covers 10
    // pixels above row 20, so row 18 has ink and row 4 has none. Row 60 is inside, where the mask
    // stays empty because it receives the edge and not the shape.
    for (const int x : {60, 180}) {
        EXPECT_GT(*mask->GetBits({x, 18}), 128) << "just outside";
        EXPECT_EQ(*mask->GetBits({x, 4}), 0);
        EXPECT_EQ(*mask->GetBits({x, 60}), 0);
    }
}

TEST(Edges, OfPicturesClipsAndShapesAreTheSame) {
    const auto              edge = MakeStroke(MakeBrush(MakeInk({128, 32}, true)), 20, true, false);
    const CRect             rect(20 * unit, 20 * unit, 100 * unit, 70 * unit);
    const T2DArrayPoint     outline(rect, true);
    const T2DLtScale        twice(2);
    // The reference for all three comparisons. Doubled by the world, the outline spans 40 to 200
    // by 40 to 140 pixels, and the edge grows with it.
    const TovixPixels::View shape =
        Draw({.path = outline, .edge = edge, .fill = CFillSolid::GetStockBlack(), .world = twice});
    const auto black = MakePtr<CMemoryBitmap>();
    black->Create(8, 8, 24, Kernel::ColourOrder::Bgr);

    const auto onContext = [&](auto draw) {
        CBitmapRC context;
        context.Create(paper, CBitmapRC::Depth32, CRect(0, 0, paper.cx * unit, paper.cy * unit));
        context.Clear(0xFFFFFFFF);
        const CPenSession none(&context, CPenNone());
        draw(context);
        return context.GetBitmap()->GetView();
    };
    ExpectAlike(shape, onContext([&](CBitmapRC& context) {
                    const CTransformSession world(&context, twice);
                    const CEdgeSession      edges(&context, CFill::GetNull(), edge.get());
                    const CBrushSession     plain(&context, CBrushNone());
                    context.DrawBitmap(black.get(), rect);
                }),
                0.1, 2);

    // The edge of a clip has the scale of the push, not that of what is drawn in it.
    ExpectAlike(shape, onContext([&](CBitmapRC& context) {
                    const ClipParameters parameters(edge.get(), 0, ALTERNATE);
                    context.PushWorldTransform(twice);
                    context.PushClipArea(&outline, nullptr, &parameters);
                    context.PopWorldTransform();
                    // The scale of 7 is in force while the rectangle is drawn. If the edge took
                    // its size then, and not at the push, it would be 3.5 times too wide.
                    const CTransformSession world(&context, T2DLtScale(7));
                    const CBrushSession     brush(&context, RGB(0, 0, 0));
                    context.Rectangle(CRect(0, 0, paper.cx * unit, paper.cy * unit));
                    context.PopClipArea();
                }),
                0.1, 2);

    BitmapRenderTarget target;
    target.Create(paper, BitmapRenderPixelFormat::Rgba, BitmapRenderBlendFormat::Opaque);
    target.DrawRectangle(CRect(CPoint(), paper), CGDIBrush::GetStockWhite(), nullptr);
    // One step for two: 1 / unit takes logical units to pixels, and the 2 stands for the world
    // transform of the other pictures. The white ground is painted before it, in plain pixels.
    target.SetViewTransform(T2DLtScale(2.0 / unit));
    const CGDIBrush withEdge(CFill::GetNull(), nullptr, edge.get());
    target.DrawBitmap(black.get(), rect, &withEdge, nullptr, RenderTargetBitmapQuality::Nearest);
    ExpectAlike(shape, *target.Detach(nullptr), 0.1, 2);
}

TEST(Edges, AShapesEdgeLeavesItsLineAlone) {
    const Figure plain{
        .path = MakeZigzag(), .line = MakeStroke(MakeBrush(MakeColours()), 24), .penFill = CFill::GetNull()};
    // The figure has no fill for the edge to work on. At 60 the edge is far wider than the line at
    // 24, so any effect on the line would show at once.
    Figure edged = plain;
    edged.edge   = MakeStroke(MakeBrush(MakeInk({128, 32}, true)), 60, true, false);
    EXPECT_EQ(Compare(Draw(plain), Draw(edged)).most, 0);
}

TEST(Edges, PaintedLinesAndEdgesFollowADistortion) {
    // Moves every point by the same amount, so the expected picture can be had by moving the path
    // and drawing without a distortion.
    struct Shift : RenderTargetDistortion {
        bool IsDistortFills() const override { return true; }
        bool IsDistortLineStyles() const override { return true; }
        void DistortPolyPolygon(T2DPolyPolygon& shape, double) const override {
            shape.Transform(T2DLtTranslate(20 * unit, 10 * unit));
        }
    };
    for (auto [name, figure] : MakeKinds()) {
        SCOPED_TRACE(name);
        BitmapRenderTarget target;
        target.Create(paper, BitmapRenderPixelFormat::Rgba, BitmapRenderBlendFormat::Opaque);
        // The ground comes before the view transform, while the coordinates are still pixels, and
        // before the distortion, which would shift it too.
        target.DrawRectangle(CRect(CPoint(), paper), CGDIBrush::GetStockWhite(), nullptr);
        target.SetViewTransform(T2DLtScale(1.0 / unit));
        target.PushDistortion(MakePtr<Shift>());
        const CGDIPen   pen(figure.penFill.get(), figure.line.get());
        const CGDIBrush brush(figure.fill.get(), nullptr, figure.edge.get());
        target.DrawPolyPolygon(figure.path, {int(figure.path.size())}, figure.path.IsClosed(), &brush, &pen);
        target.PopDistortion();

        // Moved after the drawing on the target, whose own shift came from the distortion. Doing
        // it earlier would shift that picture twice.
        figure.path.Transform(T2DLtTranslate(20 * unit, 10 * unit));
        ExpectAlike(*target.Detach(nullptr), Draw(figure, {.target = true}), 0.05, 3);
    }
}

TEST(Edges, ReachBeyondAGradientThatIsBentAsAPicture) {
    // The nodes stay where Create puts them, so the fill takes the way through the mesh but must
    // come out as if there were none.
    CWarpMesh unbent;
    unbent.Create(1, 1, logical, true);
    unbent.SetWarpFill(true);
    for (auto [name, figure] : MakeKinds()) {
        // Kinds without an edge, or with one that eats in, lay no ink outside the shape, and that
        // ink is what is looked at here.
        if (const BrushEdge edge(figure.edge.get()); !edge || edge.EatsIn())
            continue;
        SCOPED_TRACE(name);
        const auto gradient =
            CGDIBrush::CreateLinearFillBrush(figure.path.GetBBox(), RGB(255, 0, 0), RGB(0, 0, 255));
        figure.fill = gradient->GetFill();
        CBitmapRC context;
        context.Create(paper, CBitmapRC::Depth32, logical);
        context.Clear(0xFFFFFFFF);
        const CMeshSession warp(&context, &unbent);
        DrawOn(context, figure);
        EXPECT_LE(Compare(*context.GetBitmap(), Draw(figure)).mean, 2);
    }
}

// A mesh mostly lies just over its shape, so that all outer ink is beyond it.
TEST(Edges, BeyondAMeshHaveTheColoursOfItsBorder) {
    // Shape, gradient and mesh share this box, so the outer 20 pixels of the edge, half of its 40,
    // lie beyond the mesh on all sides.
    const CRect box(50 * unit, 45 * unit, 190 * unit, 135 * unit);
    const auto  gradient = CGDIBrush::CreateLinearFillBrush(box, RGB(255, 0, 0), RGB(0, 0, 255));
    Figure      figure{.path = {box, true},
                       .edge = MakeStroke(MakeBrush(MakeInk({128, 32}, true)), 40, false, true),
                       .fill = gradient->GetFill()};
    CWarpMesh   mesh;
    mesh.Create(1, 1, box, true);
    mesh.SetWarpFill(true);
    // Takes figure and mesh by reference, so the later calls see the bent mesh and then the black
    // fill without being given them.
    const auto draw = [&](RC_ColourOrder order) {
        CBitmapRC context(order);
        context.Create(paper, CBitmapRC::Depth32, logical);
        // Empty paper is 0 in inks, where no ink is white, and all bits set in the other order.
        context.Clear(order == RC_ColourOrder::Cmyk ? 0 : 0xFFFFFFFF);
        const CMeshSession warp(&context, &mesh);
        DrawOn(context, figure);
        return TovixPixels::View(*context.GetBitmap());
    };
    EXPECT_LE(Compare(draw(RC_ColourOrder::Bgr), Draw(figure)).mean, 2);
    EXPECT_LE(Compare(draw(RC_ColourOrder::Cmyk), Draw(figure, {.inks = true})).mean, 2);

    mesh.SetFromT2DEnvelopeStyle(4);
    const TovixPixels::View bent = draw(RC_ColourOrder::Bgr);
    test::Show(bent, "edge_beyond_a_mesh");
    figure.fill = CFillSolid::GetStockBlack();
    // Comparing bent with itself serves to count its painted pixels. Black needs no colours from
    // the mesh, so if gradient ink beyond the mesh went missing, the two counts would drift apart.
    EXPECT_NEAR(Compare(bent, bent).painted, Compare(draw(RC_ColourOrder::Bgr), bent).painted, 150);
}

// ---- Bad input

TEST(Roads, ASprayThatRunsOutOfDabsWarnsTheHost) {
    const auto spray = MakeSpray(MakeInk({4, 4}), true);
    spray->SetOverlap(0);
    const auto style = MakeStroke(spray, 1);
    CBitmapRC  context;
    context.Create({8, 8}, CBitmapRC::Depth32, {0, 0, 8 * unit, 8 * unit});
    const CPenSession pen(&context, nullptr, style.get());
    // The number is both the choice of line and the expected result: a line across the bitmap
    // gives no warning, one to x = 1000000000 gives one. Both passes share the context, so the
    // second count includes the first.
    for (const size_t warnings : {0, 1}) {
        context.LineTo(0, 4 * unit, warnings ? 1000000000 : 8 * unit, 4 * unit);
        EXPECT_EQ(context.GetDevice()->GetOutputWarnings().size(), warnings);
    }
}

TEST(Roads, HostileZoomsAndPathsEndQuietly) {
    // A path of no length, one that doubles back on itself with repeated points, and a rectangle
    // whose width does not fit an int, next to an ordinary one.
    const std::vector<T2DArrayPoint> paths = {
        MakeZigzag(), MakePath({{50, 50}, {50, 50}}),
        MakePath({{50, 50}, {150, 50}, {50, 50}, {50, 50}, {150, 50.002}}),
        T2DArrayPoint(CRect(INT_MIN, INT_MIN, INT_MAX, INT_MAX), true)};
    // Nothing, a zoom by a million, a shrinking to almost nothing, and a scale that flattens all
    // heights to zero and so has no inverse.
    const T2DLtGeneral worlds[] = {
        {}, T2DLtTranslate(-60.1 * unit, -45.7 * unit) + T2DLtScale(1e6), T2DLtScale(1e-9), T2DLtScale(1, 0)};
    for (auto [name, figure] : MakeKinds())
        for (const T2DArrayPoint& path : paths)
            for (const T2DLtGeneral& world : worlds) {
                SCOPED_TRACE(name);
                figure.path  = path;
                figure.world = world;
                // The addresses differ for all but the first world, so the plain one is drawn
                // without a target and the others on one. There is nothing to compare: the test
                // passes if the calls return.
                Draw(figure, {.target = &world != worlds});
                figure.line->GetBBox(path, false);
            }
}

TEST(Roads, HostileBrushesEndQuietly) {
    const auto heaped = MakeSpray(MakeInk({32, 32}));
    heaped->SetOverlap(0);
    heaped->SetOverlapVariance(1e-3);
    heaped->SetScaleController(Controller_Fixed);
    heaped->SetJitterSize(1e30);

    const auto shredded = MakeBrush(MakeInk());
    shredded->GetRepeatAreas().Add(0, 0);
    shredded->GetRepeatAreas().Add(0.5, INT_MAX);

    const auto crowded = MakeBrush(MakeInk());
    for (int i = 0; i < 4; ++i)
        crowded->GetRepeatAreas().Add(i / 4.0, -3);

    const auto hollow = MakePtr<CStroke_SprayBrush>();
    // One usable texture beside a null one and a bitmap that was not created, so the spray meets
    // gaps among its dabs.
    hollow->ReplaceTextures({MakeInk(), nullptr, MakePtr<CLtBitmap>()});

    for (const CPtr<CStroke_Brush>& brush : std::vector<CPtr<CStroke_Brush>>{
             heaped, shredded, crowded, hollow, MakeBrush(MakePtr<CLtBitmap>()), nullptr})
        for (const bool half : {false, true}) {
            const auto stroke = MakeStroke(brush, 8, true, !half);
            // The points are out of order, two places lie outside 0 to 1, and the values include a
            // huge, a negative and a NaN one.
            stroke->AssignPressureProfile(MakeProfile({{0.7, 1e30}, {-3, 0}, {0.2, NAN}, {9, -4}}));
            Draw({.path = MakeZigzag(), .line = stroke});
            stroke->GetBBox(MakeZigzag(), false);
        }
    // A stroke without a brush has to leave the paper blank, not fall back on a plain line.
    EXPECT_EQ(GetPaintedBox(Draw({.path = MakeZigzag(), .line = MakeStroke(nullptr, 8)})), CRect());
}

} // namespace strokes
