// Pages whose units are as coarse as pixels look as those of fine units do, in every paint
#include "tests/publication/Roads.h"
#include "tests/support/LineKinds.h"
#include "tests/support/PageMeasure.h"
#include "tests/support/Pictures.h"

#include "src/lines/LineStyleCAD.h"
#include "src/lines/LineStyleCalligraphic.h"
#include "src/lines/LineStyleDashed.h"
#include "src/render/DrawingSessions.h"

#include <TovixGDI/Devices.h>
#include <TovixGDI/Printing.h>
#include <TovixGDI/WinMetafiles.h>

#include <gtest/gtest.h>

namespace test {
namespace {

// Both RenderOn and Draw end in Write, a template, so a context and a target get the same calls.
// Positions are multiplied by units and the world transform divides by units again, so the page
// measures the same whatever the units; what differs is the rounding to whole units.
class Lettering : public Page {
public:
    explicit Lettering(int unitsToThePoint) : units(unitsToThePoint) {}

    void RenderOn(CRenderContext& context) override {
        RenderPart(context, [&](auto& on) { Write(on); });
    }
    void Draw(TargetPage& target) override { Write(target); }

private:
    template <class Context>
    void Write(Context& on) {
        const CGDIBrush black(RGB(0, 0, 0)), veiled(RGB(0, 0, 0), 128);
        const auto      gradient =
            CGDIBrush::CreateLinearFillBrush({0, 0, points * units, 0}, RGB(220, 0, 0), RGB(0, 0, 220));
        // Widths go in as doubles and positions as whole units. At one unit to the point the thin
        // pen is 0.4 wide, at a thousand it is 400.
        const CGDIPen line(RGB(0, 120, 0), 0.4 * units),
            ink(CFillSolid::GetStockBlack(), MakeInkStroke(3. * units).get());
        const CGDIFont serif(u"Liberation Serif", -13 * units);
        int            y    = 0;
        // Each call moves y down by 22 before it writes, so the first four lines stand at 22, 44,
        // 66 and 88 points. The pen is the null pen unless one is given, which leaves letters that
        // are filled but not outlined.
        const auto     text = [&](const CGDIBrush& brush, const CGDIPen& pen = *CGDIPen::GetNull()) {
            on.PushBrush(&brush);
            on.PushPen(&pen);
            on.TextOutW(CPoint(12 * units, (y += 22) * units), u"Letters of fine serifs, set");
            on.PopPen();
            on.PopBrush();
        };
        // The factor 1. makes the division one of doubles, so that a thousand units to the point
        // do not round the scale.
        on.PushWorldTransform(T2DLtScale(1. * point / units));
        on.PushFont(&serif);
        text(black);
        text(veiled);
        text(*gradient);
        text(black, line);

        // An edge is neither brush nor pen, so the lambda cannot set it and its steps are written
        // out here. The y it moves is the same one, now 110, and the bent lines below go on from
        // there.
        on.PushBrush(&black);
        on.PushEdge(&ink);
        on.TextOutW(CPoint(12 * units, (y += 22) * units), u"Letters of fine serifs, set");
        on.PopEdge();
        on.PopBrush();

        const auto arch = MakePtr<CWarpMesh>();
        // The bent area starts at the last line's y of 110 and ends at 190. The three lines that
        // follow stand at 132, 154 and 176, so their positions lie within it.
        arch->SetSrcBBox(CRect(10 * units, y * units, 190 * units, 190 * units));
        arch->SetFromT2DEnvelopeStyle(3);
        on.PushMesh(arch.get());
        text(black);
        text(*gradient);
        text(black, line);
        on.PopMesh();
        on.PopFont();
        on.PopWorldTransform();
    }

    int units;
};

// Derived pages give their shapes in DrawShapes, in whole units, and leave the scaling to
// RenderOn. A length that is not multiplied by units would come out a thousand times smaller on
// the fine page than on the coarse one.
class Shapes : public Page {
public:
    explicit Shapes(int unitsToThePoint) : units(unitsToThePoint) {}

    void RenderOn(CRenderContext& context) override {
        RenderPart(context, [&](auto& on) {
            // The session is a local with a name, so that the scale holds until DrawShapes has
            // returned.
            const CTransformSession toPage(&on, T2DLtScale(1. * point / units));
            DrawShapes(on);
        });
    }

protected:
    int units;

private:
    virtual void DrawShapes(CRenderContext&) = 0;
};

// A grid of four by four, where the column chooses the brush and the row the pen. The last cell of
// the first row has neither, so nothing shows there.
class Rounds : public Shapes {
public:
    using Shapes::Shapes;

private:
    void DrawShapes(CRenderContext& on) override {
        // Cells are 48 points apart and boxes 40 wide, which leaves 8 between them for the lines.
        // The last column runs from 149 to 189.
        const auto box = [&](int column, int row) {
            const int left = 5 + 48 * column, top = 5 + 48 * row;
            return CRect(left * units, top * units, (left + 40) * units, (top + 40) * units);
        };
        const CGDIBrush red(RGB(200, 0, 0)), veiled(RGB(0, 0, 0), 100);
        // The gradient is laid over the box of column 2, so it has to stay at index 2 of the
        // brushes. The rows below use it with the controls of the first row.
        const auto gradient = CGDIBrush::CreateLinearFillBrush(box(2, 0), RGB(220, 220, 0), RGB(0, 0, 220));
        const CGDIPen    line(RGB(0, 0, 200), 3. * units), hairline(RGB(0, 0, 0), 0.5 * units);
        CLineStyleDashed dashes(2. * units, 300, 200);
        const CGDIPen    dashed(CFillSolid::GetStockBlack(), &dashes);
        const CGDIBrush* brushes[] = {&red, &veiled, gradient.get(), CGDIBrush::GetNull()};
        const CGDIPen*   pens[]    = {CGDIPen::GetNull(), &line, &hairline, &dashed};
        for (int row = 0; row < 4; ++row)
            for (int column = 0; column < 4; ++column) {
                const CBrushSession brush(&on, *brushes[column]);
                const CPenSession   pen(&on, *pens[row]);
                // Odd rows draw a part of the ellipse. Angles count 36000 to the full turn, so
                // these two are 30 and 250 degrees.
                if (row % 2)
                    on.Ellipse(box(column, row), 3000, 25000);
                else
                    on.Ellipse(box(column, row));
            }
    }
};

// Five widths from half a point to seven, each on a slanted line and on the outline of a
// rectangle. Slanted and level edges are both needed, as they round differently.
class Lines : public Shapes {
public:
    using Shapes::Shapes;

private:
    void DrawShapes(CRenderContext& on) override {
        int top = 40;
        for (const double width : {0.5, 1., 2., 3., 7.}) {
            CLineStyleSolid style(width * units);
            style.SetLineCap(CLineStyle::Round);
            const CPenSession pen(&on, CGDIPen(CFillSolid::GetStockBlack(), &style));
            on.LineTo(CPoint(10 * units, top * units), CPoint(90 * units, (top - 25) * units));
            on.Polygon(T2DArrayPoint(CRect(110 * units, (top - 25) * units, 190 * units, top * units), true));
            // The baselines are 40, 76, 112, 148 and 184, and each shape reaches 25 up from its
            // own. So the widest line, of seven points, still keeps clear of the shape above it.
            top += 36;
        }
    }
};

// Each kind of fill is drawn in a wide, a middling and a narrow box. All are 40 high, so the
// narrow one is taller than it is wide. The boxes start at 5, 100 and 165 points from the left.
class Gradients : public Shapes {
public:
    using Shapes::Shapes;

private:
    void DrawShapes(CRenderContext& on) override {
        const CPtr<CFill> kinds[] = {MakePtr<CFillLinear>(), MakePtr<CFillEllipse>(), MakePtr<CFillConical>(),
                                     MakePtr<CFillSquare>()};
        int               top     = 5;
        for (const auto& fill : kinds) {
            int left = 5;
            for (const int width : {90, 60, 20}) {
                const CRect box(left * units, top * units, (left + width) * units, (top + 40) * units);
                // One fill object serves three boxes, so its controls are set anew for each before
                // the brush is made. Otherwise the second box would show the colours as they were
                // laid out for the first.
                fill->SetDefaultControls(box);
                const CBrushSession brush(&on, fill.get(), nullptr);
                on.Rectangle(box);
                left += width + 5;
            }
            top += 48;
        }
    }
};

// What the host's own points do not tell exactly
template <class Part>
class Between : public Page {
public:
    explicit Between(int unitsToThePoint) : units(unitsToThePoint) {}

    // Contexts and targets share DrawScaled. A Part needs no more than a static template Draw that
    // takes the surface and the units.
    void RenderOn(CRenderContext& context) override {
        RenderPart(context, [&](auto& on) { DrawScaled(on); });
    }
    void Draw(TargetPage& target) override { DrawScaled(target); }

private:
    template <class Context>
    void DrawScaled(Context& on) {
        on.PushWorldTransform(T2DLtScale(1. * point / units));
        // The part has to pop whatever it pushes, so that the stacks are as they were when the
        // transform is taken off.
        Part::Draw(on, units);
        on.PopWorldTransform();
    }

    int units;
};

// Small circles of eight sizes, where half a unit is a large part of the radius: a circle of 5
// points that is off by half a point is off by a tenth of its width. The rows show a filled
// circle, a filled part of one, a circle with a line and a line alone.
struct Buttons {
    template <class Context>
    static void Draw(Context& on, int units) {
        const CGDIBrush blue(RGB(0, 60, 160));
        const CGDIPen   line(RGB(0, 0, 0), 2. * units);
        int             left = 4;
        for (const int size : {5, 7, 9, 12, 13, 16, 21, 28}) {
            // The lambda holds left and size by reference, so it gives the boxes of this step of
            // the loop. From 4 the circles move on by their size and 6, to 15, 28, 43 and so on,
            // and the last ends at 157.
            const auto box = [&](int top) {
                return CRect(left * units, top * units, (left + size) * units, (top + size) * units);
            };
            on.PushBrush(&blue);
            on.PushPen(CGDIPen::GetNull());
            on.Ellipse(box(5));
            on.Ellipse(box(45), 3000, 20000);
            // This pen goes on top of the null pen and the null brush below on top of the blue
            // one. That is why two pens and two brushes are popped at the end, in the reverse
            // order.
            on.PushPen(&line);
            on.Ellipse(box(85));
            on.PushBrush(CGDIBrush::GetNull());
            on.Ellipse(box(125));
            on.PopBrush();
            on.PopPen();
            on.PopPen();
            on.PopBrush();
            left += size + 6;
        }
    }
};

// Text that is set from its right end or its centre starts where its measured width puts it. If
// widths were rounded to coarse units, the error would add up over the digits and the whole amount
// would move.
struct Amounts {
    template <class Context>
    static void Draw(Context& on, int units) {
        using namespace TextAlign;
        const CGDIBrush black(RGB(0, 0, 0));
        const CGDIFont  font(u"Liberation Sans", -9 * units);
        CGDIFont        turned = font;
        // The escapement of a font counts tenths of a degree, so this text rises by 30 degrees.
        // The font is a copy, and the level one stays as it was.
        turned.lfEscapement    = 300;
        on.PushBrush(&black);
        on.PushPen(CGDIPen::GetNull());
        int y = 12;
        for (const char16_t* amount : {u"1.50", u"12.75", u"117.31", u"1 234.56", u"11 111.11", u"7.40"}) {
            int x = 60;
            on.PushFont(&font);
            for (const unsigned align : {Right | Baseline, Centre | Bottom, Centre | Middle, Right | Top}) {
                on.TextOutW(CPoint(x * units, y * units), amount, align);
                x += 44;
            }
            on.PopFont();
            on.PushFont(&turned);
            // The six turned amounts stand side by side near the foot of the page. Their y of 12,
            // 36 and so on up to 132 becomes an x of 42 to 162.
            on.TextOutW(CPoint((y + 30) * units, 190 * units), amount, Right | Baseline);
            on.PopFont();
            y += 24;
        }
        on.PopPen();
        on.PopBrush();
    }
};

// Level lines with five kinds of ends, then a rectangle in a double line, first at a width of 2
// points and then at 4. At one unit to the point, the parts of such thin lines are fractions of a
// unit.
struct Ends {
    template <class Context>
    static void Draw(Context& on, int units) {
        int y = 10;
        for (const int width : {2, 4}) {
            for (const auto end : {LineEnd::RoundFilled, LineEnd::RoundSeeThrough, LineEnd::TriangularArrow,
                                   LineEnd::SemiCircleFilled, LineEnd::Diamond}) {
                CLineStyleSolid arrow(1. * width * units);
                arrow.SetFinishLineEnd(end);
                const CGDIPen pen(CFillSolid::GetStockBlack(), &arrow);
                on.PushPen(&pen);
                on.LineTo(CPoint(10 * units, y * units), CPoint(70 * units, y * units));
                on.PopPen();
                y += 18;
            }
            CLineStyleSolid twin(1. * width * units);
            twin.SetMultiStyle(CLineStyle::Multi_ThinInnerOuter);
            const CGDIPen pen(CFillSolid::GetStockBlack(), &twin);
            on.PushBrush(CGDIBrush::GetNull());
            on.PushPen(&pen);
            // Five steps of 18 have brought y from 10 to 100, so the first rectangle reaches from
            // 20 to 80, beside the arrows of its width. The second time y is 190 and it reaches
            // from 110 to 170.
            on.Rectangle(CRect(100 * units, (y - 80) * units, 190 * units, (y - 20) * units));
            on.PopPen();
            on.PopBrush();
        }
    }
};

// Everything that is made of points before it is drawn
class Outlines : public Shapes {
public:
    using Shapes::Shapes;

private:
    // The same pitch of 48 as in Rounds but with boxes of 38, as lines of up to 8 points have to
    // fit in between.
    CRect Box(int column, int row) const {
        const int left = 6 + 48 * column, top = 6 + 48 * row;
        return CRect(left * units, top * units, (left + 38) * units, (top + 38) * units);
    }

    void DrawShapes(CRenderContext& on) override {
        const auto inner = MakePtr<CLineStyleSolid>(5. * units), outer = MakePtr<CLineStyleSolid>(3. * units),
                   twin = MakePtr<CLineStyleSolid>(8. * units), arrows = MakePtr<CLineStyleSolid>(2. * units);
        inner->SetAlignInner();
        outer->SetAlignOuter();
        outer->SetJoinStyle(CLineStyle::Join_Rounded);
        twin->SetMultiStyle(CLineStyle::Multi_ThickInner);
        arrows->SetFinishLineEnd(LineEnd::TriangularArrowFilled);
        const auto dashes = MakePtr<CLineStyleDashed>(3. * units, 300, 200);
        dashes->SetAlignInner();
        const CPtr<CLineStyle> styles[] = {inner,
                                           outer,
                                           twin,
                                           MakePtr<CLineStyleCalligraphic>(5. * units),
                                           dashes,
                                           arrows,
                                           MakeSwellingLine(5. * units)};
        // Counts the cells through both loops. The seven styles take places 0 to 6, and the fills
        // go on at 7, which is column 3 of row 1, and end at 9, column 1 of row 2.
        int                    place    = 0;
        for (const auto& style : styles) {
            const CRect       box = Box(place % 4, place / 4);
            const CPenSession pen(&on, CGDIPen(CFillSolid::GetStockBlack(), style.get()));
            // An ellipse is closed and has no end to carry an arrow, so this style gets an open
            // curve. Its control points are the two other corners of the box, which bends it like
            // an S.
            if (style == arrows) {
                T2DCurve wave;
                wave.StartCurve(box.TopLeft());
                wave.AddCubic(CPoint(box.right, box.top), CPoint(box.left, box.bottom), box.BottomRight());
                on.PolyLine(wave);
            } else {
                on.Ellipse(box);
            }
            ++place;
        }
        for (const CPtr<CFill>& fill :
             {CPtr<CFill>(MakePtr<CFillConical>()), CPtr<CFill>(MakePtr<CFillSquare>()),
              CPtr<CFill>(MakePtr<CFillEllipse>())}) {
            const CRect box = Box(place % 4, place / 4);
            fill->SetDefaultControls(box);
            const CBrushSession brush(&on, fill.get(), nullptr);
            on.Ellipse(box);
            ++place;
        }
    }
};

// Each clip area is made visible by filling the whole page through it, so the outline that is
// compared is that of the clip and not of a drawn shape.
class Crops : public Shapes {
public:
    using Shapes::Shapes;

    // The world's units are coarse too. What is recorded has no view.
    void RenderOn(CRenderContext& context) override {
        // A recorder takes the scale as a world transform, as the other pages do. Any other
        // context gets it in its view, put in front of what the view already does.
        if (dynamic_cast<TovixMetaFileRC*>(&context))
            return Shapes::RenderOn(context);
        context.SetViewTransform(T2DLtScale(1. * point / units) + context.GetViewTransform());
        RenderPart(context, [&](auto& on) { DrawShapes(on); });
    }

private:
    void DrawShapes(CRenderContext& on) override {
        // Gives a circle as a clip area. Centre and radius are both multiplied by finer, so a
        // caller that passes it must also set a transform that divides by it.
        const auto disc = [&](int x, int y, int radius, int finer = 1) {
            T2DPolyCurve area;
            T2DCurve     circle;
            circle.AppendEllipse(T2DDblSize(radius * units * finer, radius * units * finer), 0, 36000,
                                 CPoint(x * units * finer, y * units * finer), true);
            area.Add(circle);
            return area;
        };
        const CBrushSession red(&on, RGB(200, 0, 0));
        const CRect         all(0, 0, points * units, points * units);
        on.PushClipCurveArea(disc(50, 50, 40));
        on.Rectangle(all);
        // This disc is pushed while the first is still in force. They reach from 10 to 90 and from
        // 40 to 120 points across, so they have 40 to 90 in common at their middle.
        on.PushClipCurveArea(disc(80, 50, 40));
        // This brush stays until the end of the method, so the soft disc and the eight small ones
        // are blue too.
        const CBrushSession blue(&on, RGB(0, 0, 200));
        on.Rectangle(all);
        on.PopClipArea();
        on.PopClipArea();

        const ClipParameters soft(nullptr, 6 * units, ALTERNATE);
        on.PushClipCurveArea(disc(150, 50, 30), &soft);
        on.Rectangle(all);
        on.PopClipArea();

        // Given in finer units
        constexpr int finer = 64;
        // Coarse units now have 64 steps each for the clip's points. The second disc, at 42, 150
        // with a radius of 4, is given as 2688, 9600 and 256 at one unit to the point. The
        // rectangle is multiplied too, or it would cover a small corner of the page.
        on.PushWorldTransform(T2DLtScale(1. / finer));
        for (int i = 0; i < 8; ++i) {
            on.PushClipCurveArea(disc(20 + 22 * i, 150, 3 + i, finer));
            on.Rectangle(CRect(0, 0, points * units * finer, points * units * finer));
            on.PopClipArea();
        }
        on.PopWorldTransform();
    }
};

// A grid of straight lines and a circle, pushed through a mesh. A bent line has to be cut into
// points before it is drawn, and points rounded to coarse units would make its width uneven.
class Bent : public Shapes {
public:
    using Shapes::Shapes;

private:
    void DrawShapes(CRenderContext& on) override {
        const auto arch = MakePtr<CWarpMesh>();
        arch->SetSrcBBox(CRect(10 * units, 10 * units, 190 * units, 190 * units));
        arch->SetFromT2DEnvelopeStyle(1);
        on.PushMesh(arch.get());
        {
            // The sessions stand in blocks of their own so that pens and brushes are gone before
            // the mesh is popped.
            const CPenSession thin(&on, RGB(0, 0, 0), 1. * units);
            for (int at = 10; at <= 190; at += 20) {
                on.LineTo(10 * units, at * units, 190 * units, at * units);
                on.LineTo(at * units, 10 * units, at * units, 190 * units);
            }
        }
        {
            const CPenSession   wide(&on, RGB(0, 0, 200), 5. * units);
            const CBrushSession pale(&on, RGB(200, 220, 255));
            on.Ellipse({40 * units, 40 * units, 160 * units, 160 * units});
        }
        on.PopMesh();
    }
};

// A picture and a tiled frame side by side, once with the fill bent along and once with the
// outline bent alone. The picture has one colour, so differences between two pages come from the
// outlines.
class BentPictures : public Shapes {
public:
    using Shapes::Shapes;

private:
    void DrawShapes(CRenderContext& on) override {
        const auto picture = MakePtr<CLtBitmap>(CSize(12, 12), 24);
        picture->Clear(RGB(40, 60, 170));
        CFrameParams frame;
        // The middle 4 by 4 pixels of the 12 by 12 are left out, which makes a frame with sides of
        // 4. The scale in logicalUnits turns a pixel of the picture into a point of the page at
        // either fineness.
        frame.portal       = {4, 4, 8, 8};
        frame.cutoutCentre = true;
        frame.logicalUnits = T2DLtScale(units, units);
        int top            = 10;
        for (const bool bendsFills : {true, false}) {
            const CRect box(10 * units, top * units, 90 * units, (top + 80) * units);
            const CRect other(box.left + 100 * units, box.top, box.right + 100 * units, box.bottom);
            CWarpMesh   arch;
            arch.SetSrcBBox(box);
            arch.SetFromT2DEnvelopeStyle(2);
            arch.SetWarpFill(bendsFills);
            {
                // The session holds the address of the mesh, so it has to end before the mesh is
                // given the source box of the frame.
                const CMeshSession bent(&on, &arch);
                on.DrawBitmap(picture.get(), box);
            }
            arch.SetSrcBBox(other);
            const CMeshSession bent(&on, &arch);
            on.DrawTiledFrame(picture.get(), other, {}, frame);
            top += 95;
        }
    }
};

// On each road, a unit of a point gives what a unit of its thousandth does. The limit is in per cent.
template <class Drawing>
void ExpectNoUnitsToShow(const std::string& roads, const std::string& name, double limit = 0.1) {
    for (const Way& way : MakeWays(roads)) {
        // The page in thousandths is the measure and the one in whole points is tested. Both go
        // down the same road, so what a road does to its pictures by itself does not count.
        Drawing    fine(1000), coarse(1);
        const auto wanted = way.got(fine), got = way.got(coarse);
        // Expected and not asserted, so that both pictures are still shown after a failure and the
        // remaining roads are tried.
        EXPECT_LE(WrongPixels(*got, *wanted), limit) << way.name;
        Show(*got, "coarse-" + name + way.name);
        Show(*wanted, "fine-" + name + way.name);
    }
}

TEST(CoarseUnits, CirclesAreRoundOnEveryRoad) {
    constexpr double halves = 1; // by half a unit bitmaps place lines elsewhere
    ExpectNoUnitsToShow<Rounds>("screen|own|pdf|tree-pdf|ps|tree-ps|wmf|emf", "rounds-", halves);
}

// Names are joined by bars, as MakeWays takes them. The pages made with Between share this list,
// and the other tests write out their own.
constexpr char everyRoad[] = "threads|target|screen|own|pdf|tree-pdf|ps|tree-ps|wmf|emf";

TEST(CoarseUnits, SmallCirclesFillTheirBoxesOnEveryRoad) {
    ExpectNoUnitsToShow<Between<Buttons>>(everyRoad, "buttons-");
}

// As the frame round the same box does
TEST(CoarseUnits, ThinCirclesAreCrispWhereUnitsArePixels) {
    constexpr CRect page(0, 0, 12, 12), box(2, 2, 9, 9);
    const CGDIPen   line(RGB(0, 0, 0), 1.);
    const auto      draw = [&](CRenderContext& on) {
        const CPenSession   pen(&on, line);
        const CBrushSession brush(&on, *CGDIBrush::GetNull());
        on.Ellipse(box);
    };
    TovixMetaFileRC recorder;
    // One drawing goes three ways: straight to a bitmap, through a recording that is played, and
    // to a render target, which takes the pen as an argument.
    draw(recorder);
    const auto recorded = recorder.DetachMetaFile();

    CBitmapRC drawn, played;
    for (CBitmapRC* const context : {&drawn, &played}) {
        context->Create(page.Size(), CBitmapRC::Depth32);
        context->Clear(0xFFFFFFFF);
    }
    draw(drawn);
    // Played into its own bounds, the recording keeps its size, and a unit stays a pixel.
    recorded->Play(&played, recorded->GetBBox());
    BitmapRenderTarget target;
    target.Create(page.Size(), BitmapRenderPixelFormat::Rgba, BitmapRenderBlendFormat::Opaque);
    target.Clear(CRGBColour(0xFFFFFFFF));
    target.DrawEllipse(box, nullptr, &line, 0, 36000);

    for (const auto& bitmap : {drawn.DetachBitmap(), played.DetachBitmap(), target.Detach(nullptr)}) {
        // Column 5 runs through the top and the bottom of the circle. The box reaches from 2 to 9,
        // and the line has to fill rows 2 and 9 and leave rows 1 and 10 white. Black on white has
        // equal channels, so green is enough.
        EXPECT_LT(GreenOf(bitmap->GetColAtPixel(5, 2)), 40);
        EXPECT_EQ(GreenOf(bitmap->GetColAtPixel(5, 1)), 255);
        EXPECT_LT(GreenOf(bitmap->GetColAtPixel(5, 9)), 40);
        EXPECT_EQ(GreenOf(bitmap->GetColAtPixel(5, 10)), 255);
    }
}

// So each picture is its own mirror image, but for the rounding of curves.
TEST(CoarseUnits, AThinLineLiesOnTheBorderOfWhatItSurrounds) {
    // The middle pixel of 25 is 12, and a pixel at x has its mirror image at 24 - x. So 4 and 20,
    // the borders of the box, are each other's image. A line that ended at 19 on the far side
    // would break this.
    constexpr int   side = 25;
    constexpr CRect box(4, 4, 20, 20);
    const CGDIPen   line(RGB(0, 0, 0), 1.);
    const CGDIBrush red(RGB(255, 0, 0));
    T2DPolyPolygon  diamond;
    // The first corner is given again at the end to close the shape, which is why the count is 5
    // for four corners.
    for (const CPoint corner : {CPoint(12, 4), CPoint(20, 12), CPoint(12, 20), CPoint(4, 12), CPoint(12, 4)})
        diamond.points.push_back(corner);
    diamond.counts = {5};

    const std::function<void(CRenderContext&)> onContext[] = {
        [&](CRenderContext& on) { on.Ellipse(box); },
        [&](CRenderContext& on) { on.PolyPolygon(diamond); },
    };
    // The same shapes in the same order as above, since one index picks from both lists. Targets
    // take brush and pen with each call, contexts from the sessions in draw.
    const std::function<void(IRenderTarget&)> onTarget[] = {
        [&](IRenderTarget& on) { on.DrawEllipse(box, &red, &line, 0, 36000); },
        [&](IRenderTarget& on) { on.DrawPolyPolygon(diamond.points, diamond.counts, true, &red, &line); },
    };
    for (size_t shape = 0; shape < std::size(onContext); ++shape) {
        const auto draw = [&](CRenderContext& on) {
            const CPenSession   pen(&on, line);
            const CBrushSession brush(&on, red);
            onContext[shape](on);
        };
        TovixMetaFileRC recorder;
        draw(recorder);
        const auto recorded = recorder.DetachMetaFile();

        CBitmapRC drawn, played;
        for (CBitmapRC* const context : {&drawn, &played}) {
            context->Create({side, side}, CBitmapRC::Depth32);
            context->Clear(0xFFFFFFFF);
        }
        draw(drawn);
        recorded->Play(&played, recorded->GetBBox());
        BitmapRenderTarget target;
        target.Create({side, side}, BitmapRenderPixelFormat::Rgba, BitmapRenderBlendFormat::Opaque);
        target.Clear(CRGBColour(0xFFFFFFFF));
        onTarget[shape](target);

        int road = 0;
        for (const auto& bitmap : {drawn.DetachBitmap(), played.DetachBitmap(), target.Detach(nullptr)}) {
            // Road 0 is the bitmap drawn on directly, 1 the played recording and 2 the target.
            SCOPED_TRACE(FormatA("shape %d on road %d", int(shape), road++));
            constexpr int rounding = 24;
            for (int y = 0; y < side; ++y)
                for (int x = 0; x < side; ++x) {
                    const COLORREF one   = bitmap->GetColAtPixel(x, y),
                                   other = bitmap->GetColAtPixel(side - 1 - x, side - 1 - y);
                    // Paper is white, the fill red and the line black. Red tells the line from the
                    // other two and green tells the paper from them, so blue would add nothing.
                    ASSERT_NEAR(RedOf(one), RedOf(other), rounding) << x << ", " << y;
                    ASSERT_NEAR(GreenOf(one), GreenOf(other), rounding) << x << ", " << y;
                }
        }
    }
}

TEST(CoarseUnits, AlignedTextEndsWhereItShouldOnEveryRoad) {
    ExpectNoUnitsToShow<Between<Amounts>>(everyRoad, "amounts-");
}

TEST(CoarseUnits, LevelLinesKeepTheirEndsAndDoubleLinesOnEveryRoad) {
    ExpectNoUnitsToShow<Between<Ends>>(everyRoad, "ends-");
}

TEST(CoarseUnits, LinesKeepTheirWidthOnEveryRoad) {
    ExpectNoUnitsToShow<Lines>("pdf|tree-pdf|ps|tree-ps|wmf|emf", "lines-");
}

// Which is more or less ink, though no pixel is far from where it should be.
TEST(CoarseUnits, HairlinesKeepTheirWidthInPostScript) {
    // Made smaller by 20, a thin line becomes a grey that depends on its width. The 3 allowed are
    // about 1.2 per cent of the range from black to white.
    constexpr int tile = 20;
    for (const Way& way : MakeWays("ps|tree-ps")) {
        Lines      fine(1000), coarse(1);
        const auto wanted = ScaledDown(*way.got(fine), tile), got = ScaledDown(*way.got(coarse), tile);
        for (int y = 0; y < wanted->Height(); ++y)
            for (int x = 0; x < wanted->Width(); ++x)
                ASSERT_NEAR(GreenOf(got->GetColAtPixel(x, y)), GreenOf(wanted->GetColAtPixel(x, y)), 3)
                    << way.name << ": " << x << ", " << y;
    }
}

TEST(CoarseUnits, GradientsKeepTheirColoursOnEveryRoad) {
    ExpectNoUnitsToShow<Gradients>("screen|own|pdf|pdf-press|tree-pdf|tree-pdf-press|ps|tree-ps|wmf|emf",
                                   "gradients-");
}

TEST(CoarseUnits, OutlinesFollowTheirCurvesOnEveryRoad) {
    constexpr double halves = 0.3; // by half a unit bitmaps place odd lines elsewhere
    ExpectNoUnitsToShow<Outlines>("threads|screen|own|pdf|pdf-mask|pdf-press|tree-pdf|ps|tree-ps|wmf|emf",
                                  "outlines-", halves);
}

TEST(CoarseUnits, ClipAreasAreRoundOnEveryRoad) {
    ExpectNoUnitsToShow<Crops>(
        "threads|target|screen|own|own-target|pdf|pdf-press|tree-pdf|ps|tree-ps|wmf|emf", "crops-");
}

// Their own units are those of the window, which has as many as the page.
TEST(CoarseUnits, WindowsMetafilesOfPagesInPixelsStayRound) {
    const auto draw = [](CRenderContext& on) {
        const CPenSession   pen(&on, RGB(0, 0, 200), 3.);
        const CBrushSession brush(&on, RGB(255, 220, 0));
        on.Ellipse({10, 10, 90, 60});
    };
    constexpr CRect page(0, 0, 100, 70);
    constexpr int   larger = 6, dpi = 96;
    // The page of 100 by 70 is compared at 600 by 420, where a step of one page unit is six pixels
    // long.
    const CSize     size(larger * page.right, larger * page.bottom);
    CBitmapRC       wanted;
    wanted.Create(size, CBitmapRC::Depth32, page);
    wanted.Clear(0xFFFFFFFF);
    RenderPart(wanted, draw);

    CMetafile    older;
    CEnhMetafile newer;
    // Both kinds are handled through their common base, so the same steps make and play the old
    // format and the new.
    for (CGDIMetafile* file : {static_cast<CGDIMetafile*>(&older), static_cast<CGDIMetafile*>(&newer)}) {
        CRect       window;
        int         unitsPerInch = 0;
        // The page is handed over in eighths of a pixel with eight times the resolution. It keeps
        // its size in inches, as 800 at 768 to the inch is as much as 100 at 96.
        const CRect inEighths(0, 0, 8 * page.Width(), 8 * page.Height());
        CWindowsMetaFileRC::CalculateDevRect(&window, &unitsPerInch, inEighths, 8 * dpi);
        auto               recording = file->CreateDCW(window, unitsPerInch, {}, {}, false);
        CWindowsMetaFileRC context;
        ASSERT_TRUE(context.InitOnDC(recording.get(), window, unitsPerInch, dpi, page));
        RenderPart(context, draw);
        // The file can be played once its device context is closed, so this has to come before
        // PlayMetaFileToBitmap.
        ASSERT_TRUE(file->CloseDC(std::move(recording)));
        const auto played = PlayMetaFileToBitmap(file, size);
        Show(*played, file == &older ? "coarse-window-wmf" : "coarse-window-emf");
        constexpr double halves = 1; // by half a unit bitmaps place lines elsewhere
        // Both are brought down to 200 by 140 first, which evens out the pixels along the edges.
        EXPECT_LE(WrongPixels(*ScaledDown(*played, 3), *ScaledDown(*wanted.GetBitmap(), 3)), halves);
    }
}

TEST(CoarseUnits, BentLinesKeepTheirWidthOnEveryRoad) {
    ExpectNoUnitsToShow<Bent>("threads|target|screen|own|pdf|tree-pdf|ps|tree-ps|wmf|emf", "bent-");
}

// Steps of a unit are seen where the page is shown larger.
TEST(CoarseUnits, BentPicturesKeepASmoothOutline) {
    // The page is drawn straight into a bitmap with 8 pixels to the point. Steps touch few pixels
    // of so large a picture, so the limit is a tenth of the usual one.
    constexpr int larger = 8, side = larger * Page::points;
    const auto    draw = [](int units) {
        CBitmapRC context;
        context.Create(CSize(side, side), CBitmapRC::Depth32, Page::paper);
        context.Clear(0xFFFFFFFF);
        BentPictures(units).RenderOn(context);
        return context.DetachBitmap();
    };
    const auto wanted = draw(1000), got = draw(1);
    Show(*got, "coarse-pictures");
    EXPECT_LE(WrongPixels(*got, *wanted), 0.01);
}

TEST(CoarseUnits, TechnicalLinesKeepTheirPattern) {
    constexpr int points = Page::points;
    const auto    draw   = [](int units) {
        CBitmapRC page;
        // Here the bitmap's own mapping does the scaling, with points * units across the same
        // number of pixels, and no transform is pushed.
        page.Create(CSize(points, points), CBitmapRC::Depth32, CRect(0, 0, points * units, points * units));
        page.Clear(0xFFFFFFFF);
        CLineStyleCAD line;
        line.AddDash(1);
        line.AddText(u"Gas", 0, 0, 0, 0.002 * units); // 20 pixels high
        line.AddSpace(2);
        // The scale and the width grow with the units, so that the pattern has the same size on
        // the page for both.
        line.SetScale(20. * units / CLineStyleCAD::patternUnit);
        line.SetWidth(5 * units);
        const CPenSession pen(&page, CFillSolid::GetStockBlack(), &line);
        page.LineTo(20 * units, 30 * units, 180 * units, 170 * units);
        return page.DetachBitmap();
    };
    EXPECT_LE(WrongPixels(*draw(1), *draw(1000)), 0.5);
}

TEST(CoarseUnits, TextKeepsItsStrokesOnEveryRoad) {
    ExpectNoUnitsToShow<Lettering>("target|screen|own|pdf|tree-pdf|tree-pdf-mask|ps|tree-ps|wmf|emf",
                                   "text-");
}

} // namespace
} // namespace test
