// What a host draws, seen in the pixels of a bitmap
#include "TovixGDI/Devices.h"
#include "platform/gdi/Metafile.h"
#include "platform/pixels/PixelServices.h"
#include "src/colour/CMYKColour.h"
#include "src/fills/FillSolid.h"
#include "src/fills/gradients/FillLinear.h"
#include "src/lines/LineStyleCAD.h"
#include "src/lines/LineStyleCalligraphic.h"
#include "src/lines/LineStyleChain.h"
#include "src/lines/LineStyleDashed.h"
#include "tests/support/Pictures.h"
#include "tests/support/Recorder.h"

#include <cmath>
#include <numbers>

using namespace test;
using std::numbers::pi;

namespace {

constexpr int  px = 100; // logical units
// In pixels, unlike most coordinates given to a page; At converts them.
const CRect    wholePage(0, 0, 600, 400);
// A negative height asks for the size of the characters without the internal leading, here 40
// pixels.
const CGDIFont sans(u"DejaVu Sans", -40 * px);

CPoint At(int x, int y) { return {x * px, y * px}; }
CRect  At(const CRect& pixels) { return {At(pixels.left, pixels.top), At(pixels.right, pixels.bottom)}; }

// A bitmap of 600 by 400 pixels whose logical units are a hundredth of a pixel. It can measure its
// own ink, so the tests can compare areas and boxes instead of stored pictures.
class Page : public CBitmapRC {
public:
    explicit Page(RC_ColourOrder order = RC_ColourOrder::Bgr) : CBitmapRC(order) {
        Create(wholePage.Size(), Depth32, At(wholePage));
        // Blank paper is zero in inks but white in RGB.
        Clear(IsCMYK() ? 0 : 0xFFFFFF);
        // Black must consist of the black ink alone, the one channel that ForEachLevel reads on
        // such a page.
        if (IsCMYK())
            black.SetColour(CCMYKColour(0xFF));
    }

    // In pixels that are fully black
    double Ink(const CRect& area = wholePage) const {
        // Partly covered pixels count by their level, so the sum of a smooth shape comes close to
        // its true area.
        double sum = 0;
        ForEachLevel(area, [&](CPoint, int level) { sum += level / 255.0; });
        return sum;
    }

    CRect InkBox(const CRect& area = wholePage) const {
        CRect box;
        ForEachLevel(area, [&](CPoint at, int level) {
            // Fainter levels are ignored, so the thin fringe of a smooth edge does not widen the
            // box. Right and bottom are exclusive, as each pixel adds a square of one by one.
            if (level > 8)
                box.UnionRect(box, CRect(at, CSize(1, 1)));
        });
        return box;
    }

    // The sum of all differences, in fully black pixels. Both pages have the same size and are
    // walked in the same order, so the levels pair up one by one.
    double Difference(const Page& other) const {
        std::vector<int> levels;
        ForEachLevel(wholePage, [&](CPoint, int level) { levels.push_back(level); });
        double sum  = 0;
        auto   next = levels.begin();
        other.ForEachLevel(wholePage, [&](CPoint, int level) { sum += std::abs(level - *next++) / 255.0; });
        return sum;
    }

    void Show(const std::string& name) const {
        test::Show(*GetBitmap(), "render-" + name + (IsCMYK() ? "-cmyk" : ""));
    }

    // Belongs to the page because sessions push its address; it has to outlive them.
    CFillSolid black;

private:
    // Calls the function with a darkness from 0 to 255, row by row. In RGB just the green byte
    // counts, so pure red or blue is as dark as black. The area is not clipped and must lie on the
    // page.
    template <class Function>
    void ForEachLevel(const CRect& area, Function function) const {
        const TovixPixels::View view = GetBitmap()->GetView();
        const bool              inks = IsCMYK();
        for (int y = area.top; y < area.bottom; ++y)
            for (int x = area.left; x < area.right; ++x)
                function(CPoint(x, y), inks ? view.Row(y)[4 * x + 3] : 255 - view.Row(y)[4 * x + 1]);
    }
};

// GetParam gives the colour order, and each test starts with a blank page of its own.
class OnPages : public testing::TestWithParam<RC_ColourOrder> {
protected:
    Page page{GetParam()};
};

INSTANTIATE_TEST_SUITE_P(RgbAndCmyk, OnPages, testing::Values(RC_ColourOrder::Bgr, RC_ColourOrder::Cmyk));

// One square, drawn with the host's own brush
class Squares : public CChain {
public:
    explicit Squares(const CFill* fill) : CChain(200), brush(fill, nullptr) {}

    int                     GetSize() const override { return 1; }
    // The clone is rebuilt from the fill alone, which is enough because the box is the same for
    // all Squares.
    std::unique_ptr<CChain> BaseClone() const override { return std::make_unique<Squares>(brush.GetFill()); }
    CRect                   GetVisibleBox(const T2DLtGeneral& transform, int) const override {
        return transform.ApplyTo(box, true);
    }

    void DrawObject(Kernel::CPtr<IDrawingLineRenderer>& on, const T2DLtGeneral& placement,
                    int) const override {
        on->PushWorldTransform(placement);
        // Without the null pen the square would also get an outline from whatever pen is in force.
        // What is pushed here is popped in reverse order, which leaves the renderer as it was.
        on->PushPen(CGDIPen::GetNull());
        on->PushBrush(&brush);
        // Five points, since the closed rectangle repeats its first corner.
        on->PolyPolygon(T2DArrayPoint(box, true), {5});
        on->PopBrush();
        on->PopPen();
        on->PopWorldTransform();
    }

private:
    CRect     box{-50, -50, 50, 50};
    CGDIBrush brush;
};

TEST_P(OnPages, LinesOfEveryStyleLeaveTheirArea) {
    CLineStyleSolid plain(10 * px), round(10 * px), twin(10 * px), arrow(4 * px);
    round.SetLineCap(CLineStyle::Round);
    twin.SetMultiStyle(CLineStyle::Multi_ThinInnerOuter);
    arrow.SetFinishLineEnd(LineEnd::TriangularArrowFilled);
    const CLineStyleDashed       dashed(10 * px, 300, 100);
    const CLineStyleCalligraphic nib(10 * px);
    const Squares                squares(&page.black);
    const CLineStyleChain        chain(10 * px, &squares);
    CLineStyleCAD                cad;
    cad.AddDash(0.5);
    cad.AddSpace(0.25);
    cad.AddDot();
    cad.AddSpace(0.25);
    cad.SetWidth(4 * px);

    const struct {
        const CLineStyle& style;
        // A plain line has 400 * 10 = 4000 pixels. Two round caps add at most a full disc of
        // radius 5, 25 * pi or about 79, and dashes of 300 with gaps of 100 leave three quarters,
        // 3000.
        double            least, most; // for a line of 400 pixels
    } cases[] = {{plain, 3999, 4001},  {round, 4070, 4000 + 25 * pi},
                 {twin, 2000, 3000},   {arrow, 1620, 1900},
                 {dashed, 2999, 3001}, {nib, 2815, 2840},
                 {chain, 1990, 2110},  {cad, 850, 1050}};

    // Every style gets a band of 50 pixels, so the eight of them fill the height of 400.
    int y = 25;
    for (const auto& [style, least, most] : cases) {
        SCOPED_TRACE(y);
        const CPenSession pen(&page, &page.black, &style);
        page.LineTo(At(20, y), At(420, y));
        // Ends 20 pixels to the right of the measured area, so it does not count as ink of the
        // line.
        page.Ellipse(At({480, y - 15, 580, y + 15}));
        EXPECT_THAT(page.Ink({0, y - 25, 460, y + 25}),
                    testing::AllOf(testing::Ge(least), testing::Le(most)));
        // The middle of the ellipse, which a brush would have filled.
        EXPECT_EQ(page.Ink({525, y - 2, 535, y + 2}), 0) << "there is no brush";
        y += 50;
    }
    // One line and one ellipse per style, however many pieces a style is made of.
    EXPECT_EQ(page.GetObjectCount(), 2 * std::size(cases));
    // The pen is drawn with a fill, which must not stay behind on the device.
    EXPECT_EQ(page.GetDevice()->GetFill(), nullptr);
    page.Show("lines");
}

TEST_P(OnPages, ThePenGoesOverOrUnderTheBrush) {
    for (const bool under : {false, true}) {
        CLineStyleSolid style(10 * px);
        style.SetDrawnBeforeFill(under);
        const CPenSession   pen(&page, &page.black, &style);
        // White on white paper leaves no ink, but it hides whatever part of the pen it covers.
        const CBrushSession white(&page, RGB(255, 255, 255));
        page.Rectangle(At({100, 100, 200, 200}));
        // The line lies half inside the square of 100, so it spans 110 * 110 minus 90 * 90 = 4000
        // pixels. Drawn first, it loses its inner half to the brush and keeps 12100 - 10000 =
        // 2100.
        EXPECT_NEAR(page.Ink(), 110 * 110 - (under ? 100 * 100 : 90 * 90), 1);
    }
}

TEST_P(OnPages, TextLiesInItsBoxAndHasTheAreaOfItsOutlines) {
    const CString text = u"Quick jäger, 1789";
    // Receives the same text as shapes, whose exact area is then the measure for the pixels.
    Recorder      outlines;
    for (CRenderContext* on :
         {static_cast<CRenderContext*>(&page), static_cast<CRenderContext*>(&outlines)}) {
        const CBrushSession brush(on, &page.black, nullptr);
        const CFontSession  font(on, sans);
        on->SetRCFlag(RC_Flags::VectorText, true);
        on->TextOutW(At(300, 200), text, TextAlign::Centre);
    }

    double area = 0;
    for (const Call& glyph : outlines.calls)
        area += Area(glyph.shape) / (px * px);
    EXPECT_NEAR(page.Ink() / area, 1, 0.02);

    // The text is centred on the point, but the box is asked for from its left end, hence the step
    // back by half the extent.
    CRect box =
        sans.GetBBox(At(300, 200) - CSize(sans.GetTextExtent(text).cx / 2, 0), text, nullptr, nullptr, false);
    page.LPtoMaxDP(box);
    const CRect ink = page.InkBox();
    EXPECT_NEAR(ink.top, box.top, 1);
    EXPECT_NEAR(ink.right, box.right, 1);
    EXPECT_NEAR(ink.bottom, box.bottom, 1);
}

TEST_P(OnPages, DeviceTextLooksLikeOutlines) {
    Page outlines(GetParam());
    // Without the usual view transform a logical unit is a pixel, so sizes below are not
    // multiplied by px. Both pages need this for a fair comparison.
    outlines.SetViewTransform({});
    // The sole difference between the two pages: this one draws the letters as shapes.
    outlines.SetRCFlag(RC_Flags::VectorText, true);
    page.SetViewTransform({});

    CGDIFont underlined(u"DejaVu Sans", -100);
    underlined.lfUnderline = 1;
    for (Page* on : {&page, &outlines}) {
        const CBrushSession     brush(on, &on->black, nullptr);
        const CFontSession      font(on, underlined);
        const CTransformSession moved(on, T2DLtTranslate(30, 50));
        on->TextOutW(CPoint(0, 100), u"Hill");
        // One advance for each of the four letters, so the spacing is given and not taken from the
        // font.
        on->TextOutW(CPoint(0, 250), u"Hill", {120, 90, 90, 90}, nullptr, 0, false);
        // Set after the first two words, so that it cuts only the last.
        const CClipSession clip(on, CRect(0, 0, 400, 400));
        on->TextOutW(CPoint(300, 100), u"Hill");
    }
    // Two blank pages would also look alike, so there has to be enough ink first.
    EXPECT_GT(outlines.Ink(), 9000);
    // Edges of letters may be smoothed differently, so up to 15 percent of the ink may differ.
    EXPECT_LT(page.Difference(outlines), 0.15 * outlines.Ink());
    page.Show("device-text");
}

TEST(Page, TextInBoxesTurnedAndPainted) {
    Page                page;
    const CFontSession  font(&page, CGDIFont(u"Liberation Serif", -20 * px));
    const CBrushSession brush(&page, RGB(0, 0, 0));
    const CString       text = u"The quick brown fox jumps over the lazy dog, again and again and again.";

    // InkBox sees all that was drawn so far. The three texts measured or drawn here therefore need
    // this order, with the second box wholly to the right of the first.
    page.TextOutW(At({20, 10, 220, 120}), text, TextAlign::WordWrap | TextAlign::Top);
    EXPECT_THAT(page.InkBox().right, testing::AllOf(testing::Gt(170), testing::Le(220)));
    EXPECT_THAT(page.InkBox().bottom, testing::AllOf(testing::Gt(70), testing::Le(110)));
    // The text is far too long for one line of 200 pixels. The cut version must nearly fill the
    // box without leaving it.
    page.TextOutW(At({300, 10, 500, 40}), text, TextAlign::Ellipsis | TextAlign::Top);
    EXPECT_THAT(page.InkBox().right, testing::AllOf(testing::Gt(450), testing::Le(500)));

    CGDIFont bold(u"DejaVu Serif", -70 * px);
    bold.lfWeight    = 700;
    bold.lfStrikeOut = 1;
    const CFontSession large(&page, bold);
    {
        // Angles are in hundredths of a degree, so this is 15 degrees. The turn comes first and
        // the move second, which puts the text's origin at (30, 370).
        const CTransformSession turned(&page, T2DLtRotate(1500) + T2DLtTranslate(30 * px, 370 * px));
        const CBrushSession     gradient(
                &page, *CGDIBrush::CreateLinearFillBrush(At({0, -70, 400, 0}), RGB(255, 0, 0), RGB(0, 0, 255)));
        const CPenSession outline(&page, RGB(0, 0, 0), 1.5 * px);
        page.TextOutW(CPoint(), u"Gradient");
    }
    // Mixes a script that runs from right to left with Greek and Cyrillic letters in one call.
    const CFontSession  arabic(&page, CGDIFont(u"DejaVu Sans", -60 * px));
    const CBrushSession half(&page, RGB(0, 0, 0), 128);
    page.TextOutW(At(300, 150), u"سلام λж");
    // Red and blue contain no green, so the gradient counts as full ink all along.
    EXPECT_GT(page.Ink({0, 200, 600, 400}), 5000);
    // One for each TextOutW, also where the text was wrapped into several lines.
    EXPECT_EQ(page.GetObjectCount(), 4u);
    page.Show("text");
}

TEST_P(OnPages, TransformsNestAndKeepAreas) {
    const CBrushSession     brush(&page, &page.black, nullptr);
    const CTransformSession moved(&page, T2DLtTranslate(300 * px, 200 * px));
    {
        const CTransformSession turned(&page, T2DLtRotate(9000));
        const CTransformSession stretched(&page, T2DLtScale(3, 1));
        page.Rectangle(At({0, 0, 50, 20}));
    }
    // The innermost transform works first: 50 by 20 is stretched to 150 by 20, then turned
    // anticlockwise to 20 wide and 150 high above the origin, and last moved to (300, 200).
    EXPECT_EQ(page.InkBox(), CRect(300, 50, 320, 200));

    // A shear and a mirroring both keep the area, so the ellipse must still have pi * 60 * 40,
    // about 7540 pixels.
    const CTransformSession sheared(&page, T2DLtShearX(0.7) + T2DLtScale(-1, 1));
    page.Ellipse(At({0, 20, 120, 100}));
    EXPECT_NEAR(page.Ink({0, 200, 600, 400}), pi * 60 * 40, 60);

    // From here on coordinates are pixels of the bitmap, and the transforms still pushed have no
    // effect on them.
    page.SetMapMode(false);
    page.Rectangle({500, 10, 510, 20});
    EXPECT_EQ(page.InkBox({400, 0, 600, 100}), CRect(500, 10, 510, 20));
}

TEST_P(OnPages, ClipsOfEveryKindHoldTogetherAndGoAgain) {
    const CBrushSession brush(&page, &page.black, nullptr);
    T2DPolyCurve        ring;
    // One circle inside the other gives a ring, whose hole depends on the alternate fill mode in
    // force when it is pushed.
    for (const int radius : {150, 50}) {
        T2DCurve circle;
        circle.AppendEllipse(CSize(radius * px, radius * px), 0, 36000, CPoint(), true);
        ring.Add(circle);
    }
    {
        // The transform ends before anything is drawn, yet the clip must stay where it was placed.
        const CTransformSession centred(&page, T2DLtTranslate(200 * px, 200 * px));
        page.PushClipCurveArea(ring);
    }
    const T2DArrayPoint right(At({200, 0, 600, 400}), true);
    page.PushClipArea(&right);
    {
        // A clip of the other kind, which has to cut together with the two areas.
        const CClipSession top(&page, CRect(0, 0, 600, 200));
        page.SetPolyFillMode(WINDING); // of the shape; the ring keeps its hole
        page.Rectangle(At(wholePage));
    }
    const double quarter = page.Ink();
    // Right of and above the ring's centre a quarter of it remains, pi * (22500 - 2500) / 4 or
    // about 15708 pixels.
    EXPECT_NEAR(quarter, pi * (150 * 150 - 50 * 50) / 4, 40);
    EXPECT_EQ(page.InkBox(), CRect(200, 50, 350, 200));

    page.PopClipArea();
    page.PopClipArea();
    page.Rectangle(At({0, 390, 10, 400}));
    // This small square lies outside all three former clips, so its full 100 pixels show that none
    // is left.
    EXPECT_NEAR(page.Ink(), quarter + 100, 0.01);

    const T2DArrayPoint  soft(At({420, 100, 560, 300}), true);
    // The soft border lies within the area: no ink at its edge, half of it 10 pixels inside and
    // all of it from 20 pixels on.
    const ClipParameters feathered(nullptr, 20 * px, ALTERNATE);
    page.PushClipArea(&soft, nullptr, &feathered);
    page.Rectangle(At(wholePage));
    EXPECT_NEAR(page.Ink({490, 200, 491, 201}), 1, 0.01);
    EXPECT_NEAR(page.Ink({430, 200, 431, 201}), 0.5, 0.15);
    EXPECT_NEAR(page.Ink({380, 0, 415, 400}), 0, 1);
    page.Show("clips");
}

TEST_P(OnPages, WhatCannotBeShownIsAHollowCrossedBox) {
    const CBrushSession brush(&page, &page.black, nullptr);
    page.DrawBitmap(nullptr, At({20, 20, 280, 180}),
                    u"C:\\Documents\\Holidays\\The beach on the twelfth day.png");
    // A metafile without content cannot be played and gets a box too.
    page.PlayMetaFile(std::make_shared<const TovixDC::Emf>(), At({320, 20, 580, 180}));
    {
        const CTransformSession turned(&page, T2DLtRotate(2000) + T2DLtTranslate(150 * px, 280 * px));
        page.DrawPictureBox(At({0, 0, 200, 100}), u"turned.png", true);
    }
    page.Show("picture-boxes");

    const CRect first = page.InkBox({0, 0, 300, 200});
    EXPECT_NEAR(first.left, 20, 1);
    // The frame's last line lies in pixel row 180, and the bottom of an InkBox is exclusive.
    EXPECT_NEAR(first.bottom, 181, 1);
    EXPECT_GT(page.Ink({148, 98, 153, 103}), 2) << "the cross";
    // Below the middle, between the two diagonals and the frame.
    EXPECT_EQ(page.Ink({140, 140, 160, 170}), 0) << "hollow";
    EXPECT_EQ(page.Ink({110, 24, 190, 42}) > 10, !page.IsCMYK()) << "the name needs a device context";
    EXPECT_NEAR(page.InkBox({300, 0, 600, 200}).left, 330, 1);
    EXPECT_EQ(page.GetObjectCount(), 3u);
}

// Fails when the drawing is already under way, as the spans are prepared, and not when the brush
// is pushed.
class NoMemoryFill : public CFillLinear {
public:
    std::unique_ptr<SpanSource> Prepare(const FillDrawing&, SpanFormat, const CRect&) const override {
        throw std::bad_alloc();
    }
};

// Uses brush, dashed pen, font and caption in one go. It serves both as bad input, with wild
// places or transforms, and as the sample by which a page proves to be in order again. The dashes
// are declared before the pen session, so they outlive it.
void DrawEverything(Page& page, const CRect& where) {
    const CLineStyleDashed dashes(3 * px, 200, 100);
    const CBrushSession    brush(&page, &page.black, nullptr);
    const CPenSession      pen(&page, &page.black, &dashes);
    const CFontSession     font(&page, sans);
    page.Rectangle(where);
    page.Ellipse(where, 1000, 20000);
    page.LineTo(where.TopLeft(), where.BottomRight());
    page.TextOutW(where.TopLeft(), u"Next", TextAlign::Top);
    page.DrawPictureBox(where, u"name", true);
}

TEST(PageHostile, AfterBadInputNothingShowsAndTheNextObjectIsRight) {
    const Mistakes quiet;
    const CRect    good = At({100, 100, 300, 250});
    const struct {
        const char*                what;
        // Whether the page has to report an error. Most bad input is simply ignored and reports
        // none.
        bool                       error;
        std::function<void(Page&)> does;
    } cases[] = {{"pops without pushes", false,
                  [](Page& on) {
        // Nothing was pushed, so all of these meet an empty stack.
        on.PopBrush(), on.PopPen(), on.PopEdge(), on.PopFont(), on.PopClip(), on.PopClipArea();
        on.PopWorldTransform(), on.PopMesh(), on.PopPaperTexture(), on.PopShade(), on.PopDrawMode();
        on.PopBlendBackground(false);
                  }},
                 {"null attributes", false,
                  [&](Page& on) {
        // Apart from the clip area these are not popped again, so Reset has to clear them before
        // the next drawing.
        on.PushBrush(nullptr), on.PushPen(nullptr), on.PushEdge(nullptr), on.PushFont(nullptr);
        on.PushClip(nullptr), on.PushClipArea(nullptr), on.PushPaperTexture(nullptr, 0), on.PushMesh(nullptr);
        on.PushReColour(nullptr), on.PushColourAttributes(nullptr), on.PushDrawMode(nullptr);
        on.Rectangle(good);
        on.TextOutW(good.TopLeft(), u"unseen");
        on.PopClipArea(); // null hides everything
                  }},
      {"empty shapes", false,
       [](Page& on) {
        // A visible brush and a wide pen are in force, so any point drawn by mistake would leave
        // ink.
        const CBrushSession brush(&on, &on.black, nullptr);
        const CPenSession   pen(&on, RGB(0, 0, 0), 500.0);
        on.Polygon({}), on.PolyLine(T2DArrayPoint()), on.Curve({}), on.PolyCurve({});
        // The counts contradict the points: none for one point, two polygons of length 0, then
        // five points announced where there are none, which must not be read.
        on.PolyPolygon(Points({{1, 1}}), {}), on.PolyPolygon(Points({{1, 1}}), {0, 0}),
            on.PolyPolygon({}, {5});
       }},
        {"far off the page", false,
         [](Page& on) {
        // So close to the largest integer that adding a line width or rounding up would overflow.
        DrawEverything(on, {INT_MAX - 9000, INT_MAX - 9000, INT_MAX, INT_MAX});
        // The height does not fit into an int, while the right side ends 9000 pixels to the left
        // of the page.
        DrawEverything(on, {INT_MIN, INT_MIN, -900000, INT_MAX});
         }},
        {"transforms without an inverse", false,
         [&](Page& on) {
        for (const double scale : {0.0, 1e-30, 1e30, std::nan("")}) {
            // The scale works first and the move after it, so what shrinks to a point ends up 5
            // pixels above and to the left of the page. With 1e30 the shapes land far beyond the
            // other side.
            const CTransformSession wild(&on, T2DLtScale(scale) + T2DLtTranslate(-500, -500));
            DrawEverything(on, good);
        }
         }},
        {"no memory for a fill", true,
         [&](Page& on) {
        // The exception is thrown inside Rectangle and must be caught by the page, which then
        // remembers the error.
        const auto          fill = Kernel::MakePtr<NoMemoryFill>();
        const CBrushSession brush(&on, fill.get(), nullptr);
        on.Rectangle(good);
         }},
        {"a clip with nothing but a soft edge", false, [&](Page& on) {
             const T2DArrayPoint  area(good, true);
             // The soft border is far wider than the area, so no pixel gets near full strength and
             // none shows.
             const ClipParameters feathered(nullptr, INT_MAX, ALTERNATE);
             const CBrushSession  brush(&on, &on.black, nullptr);
             on.PushClipArea(&area, nullptr, &feathered);
             on.Rectangle(good);
             on.PopClipArea();
         }}};

    for (const RC_ColourOrder order : {RC_ColourOrder::Bgr, RC_ColourOrder::Cmyk}) {
        // Drawn once on an untouched page, as the measure for all cases of this colour order.
        Page expected(order);
        DrawEverything(expected, good);
        for (const auto& [what, error, does] : cases) {
            SCOPED_TRACE(what);
            Page page(order);
            does(page);
            // Checked before Reset, so the bad input itself must leave no mark.
            EXPECT_EQ(page.Ink(), 0);
            EXPECT_EQ(page.HadError(), error);

            // Has to remove leftover attributes and clips as well; otherwise the next drawing
            // would differ from the expected one.
            page.Reset();
            DrawEverything(page, good);
            EXPECT_EQ(page.Difference(expected), 0);
        }
    }
}

TEST(PageHostile, AShapeAsLargeAsThePlaneCoversThePage) {
    Page                page;
    const CBrushSession brush(&page, RGB(0, 0, 0));
    // Width and height exceed the range of an int, and the page lies almost at the centre. All
    // 240000 pixels must come out fully black.
    page.Ellipse({INT_MIN, INT_MIN, INT_MAX, INT_MAX});
    EXPECT_EQ(page.Ink(), 600 * 400);
}

} // namespace
