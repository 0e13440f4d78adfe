// Shapes, lines and text on a render target
#include "platform/gdi/DeviceContext.h"
#include "tests/lines/LineTools.h"
#include "tests/rendertarget/Target.h"

#include <numbers>

using namespace test;

namespace {

const CGDIBrush blackBrush;

// Each case draws on a fresh 40 by 40 page where 100 units make a pixel, and the expected area is
// in pixels. The box from 500 to 3500 becomes 30 pixels wide, so its inscribed circle has radius
// 15.
TEST(TargetShapes, CoverTheirAreas) {
    constexpr double circle = std::numbers::pi * 15 * 15;
    const CRect      box(500, 500, 3500, 3500);
    // Three points without a closing edge. Closed by the fill, they bound a triangle of 20 by 20 /
    // 2 = 200 pixels; otherwise nothing is filled.
    T2DCurve         open;
    open.AddPolyline(Path({{0, 0}, {2000, 0}, {0, 2000}}).data(), 3);
    // The same rectangle twice in the same direction. Every inside point is enclosed twice, so the
    // alternate rule leaves it empty, while the winding rule fills 30 * 30 = 900 pixels.
    T2DArrayPoint twice(box, true);
    twice.AppendRect(box, true);

    const std::pair<std::function<void(Target&)>, double> cases[] =
        {
            {[&](Target& t) {
        // Runs from 0.5 to 10.25 across and 0.5 to 10.5 down, 9.75 * 10 = 97.5 pixels, so partly
        // covered edge pixels must count in proportion.
        t.Paint({50, 50, 1025, 1050});
             },
             97.5},
            {[&](Target& t) { t.DrawEllipse(box, &blackBrush, nullptr, 0, 36000); }, circle},
            {[&](Target& t) { t.DrawEllipse(box, &blackBrush, nullptr, 4500, 9000); }, circle / 4},
            {[&](Target& t) { t.DrawCurve(open, &blackBrush, nullptr); }, 0},
            {[&](Target& t) { t.SetFillUnclosedCurves(true), t.DrawCurve(open, &blackBrush, nullptr); }, 200},
            {[&](Target& t) { t.DrawPolygon(twice, &blackBrush, nullptr); }, 0},
            {[&](Target& t) {
        t.SetPolygonFillMode(RenderTargetFillMode::Winding);
        t.DrawPolygon(twice, &blackBrush, nullptr);
             },
             900},
                                                          {[&](Target& t) {
        // Shifted by 0.3 pixel: the edge columns are covered 0.7 and 0.3, which still add up to
        // one, so a gamma of 0 must leave coverage linear.
        t.SetIntensityGamma(0), t.Paint({30, 0, 1030, 1000});
                                                           },
                                                           100},
        {[&](Target& t) {
        // Covers half of one column 40 pixels high. Gamma 2 squares the coverage, so each pixel
        // holds 0.25 instead of 0.5 and the total is 10, not 20.
        t.SetIntensityGamma(2), t.Paint({0, 0, 50, 4000});
         },
         10},
        };
    for (const auto& [draw, area] : cases) {
        Target target;
        target.SetViewTransform(T2DLtScale(0.01));
        draw(target);
        // The tolerance is relative, so the cases that expect 0 must leave the page wholly
        // untouched.
        EXPECT_NEAR(target.GetInkedArea(), area, area * 0.02);
    }
}

// The pen is 4 wide and centred on the rectangle's edge at 10, so it spans 8 to 12. Pixel 9 sees
// the pen alone, 11 sees pen and brush overlap, and 20 sees the brush alone.
TEST(TargetShapes, PenAndBrushComeInOrderUnlessSuppressed) {
    const Pixel red{0, 0, 255, 255};
    const struct {
        bool  penFirst, noBrush, noPen;
        Pixel outside, rim, inside;
    } cases[] = {{false, false, false, red, red, black},
                 {true, false, false, red, black, black},
                 {false, true, false, red, red, white},
                 {false, false, true, white, black, black}};
    for (const auto& [penFirst, noBrush, noPen, outside, rim, inside] : cases) {
        CLineStyleSolid style(4);
        // When the pen goes first, the brush then covers the inner half of its stroke, which turns
        // pixel 11 from red to black.
        style.SetDrawnBeforeFill(penFirst);
        const CFillSolid fill(RGB(255, 0, 0));
        const CGDIPen    pen(&fill, &style);
        Target           target;
        target.SetSupressBrush(noBrush);
        target.SetSupressPen(noPen);
        target.DrawRectangle({10, 10, 30, 30}, &blackBrush, &pen);
        EXPECT_EQ((std::vector{target.At(9, 20), target.At(11, 20), target.At(20, 20)}),
                  (std::vector{outside, rim, inside}));
        EXPECT_EQ(target.HasSupressedBrush(), noBrush);
    }
}

// Beside the plain road of the lines' own tests
TEST(TargetLines, EveryKindDrawsWithEveryJoinCapAndEnd) {
    const auto kinds = MakeEveryKind();
    // The contact sheet has one row per kind. Only even variants below 24 are copied, so 75 *
    // variant advances by a full 150 pixel column and fills twelve of them.
    Target     sheet({150 * 12, 70 * 6});
    for (size_t kind = 0; kind < kinds.size(); ++kind)
        for (int variant = 0; variant < LineEnd::typeCount + 11; ++variant) {
            CLineStyle& style = *kinds[kind];
            // The join changes with each variant and the cap with every third, so the first twelve
            // variants run through all pairs of 3 joins and 4 caps. The style object is shared by
            // all variants of a kind, so all three settings must be made anew each time.
            style.SetJoinStyle(CLineStyle::JoinStyle(variant % 3));
            style.SetLineCap(CLineStyle::LineCap(variant / 3 % 4));
            // From variant 12 on, the end types count up from 1; the last variant, typeCount + 10,
            // gives typeCount - 1.
            style.SetFinishLineEnd(variant < 12 ? LineEnd::None : LineEnd::Type(variant - 11));
            const CGDIPen pen(CFillSolid::GetStockBlack(), &style);
            const auto    path = Path({{15000, 50000}, {50000, 18000}, {70000, 50000}, {95000, 35000}});

            Canvas expected(150, 70);
            expected.Draw(style, path);
            Target target({150, 70});
            target.SetViewTransform(T2DLtScale(1. / Canvas::unit));
            target.DrawPolyPolyline(path, {int(path.size())}, &pen);

            // Guards against two blank pictures passing as equal.
            ASSERT_GT(expected.GetInkedArea(), 100);
            // The page starts white and the pen is black, so 255 minus the first byte is the ink,
            // comparable with the canvas to within two levels.
            const TovixPixels::View view = target.View();
            for (int y = 0; y < 70; ++y)
                for (int x = 0; x < 150; ++x)
                    ASSERT_NEAR(255 - view.Row(y)[4 * x], expected.At(x, y), 2) << kind << ' ' << variant;
            if (variant % 2 == 0 && variant < 24)
                sheet.BlendCompatibleBitmap(target.GetBitmap(), CPoint(75 * variant, 70 * int(kind)),
                                            Fill::Normal, 255);
        }
    Show(sheet.View(), "target-lines");
}

TEST(TargetLines, TheVisitorDrawsOnAnyTargetAndLeavesItsFillMode) {
    const CGDIPen pen(COLORREF(0), 4, 51);
    // The path crosses itself at (10, 10), where a stroke painted piece by piece would be blended
    // twice.
    const auto    crossing = Path({{0, 10}, {30, 10}, {30, 30}, {10, 30}, {10, 0}});
    Target        direct, visited;
    direct.DrawPolyPolyline(crossing, {int(crossing.size())}, &pen);

    CDrawingLineVisitorRenderTarget visitor(&visited, &pen);
    pen.GetLineStyle()->Generate(crossing, false, &visitor, 1);
    // Alpha 51 is a fifth, so one coat of black leaves 255 * 0.8 = 204. A second coat at the
    // crossing would leave about 163.
    EXPECT_EQ(visited.At(10, 10)[0], 204);
    EXPECT_EQ(Distance(direct.View(), visited.View()), 0);
    // The visitor must hand the target back in the default mode, or later polygons would fill
    // differently.
    EXPECT_EQ(visited.GetPolygonFillMode(), RenderTargetFillMode::Alternate);
}

TEST(TargetLines, TheRendererFillsWithThePenOnTop) {
    const CGDIPen         first(COLORREF(0), 1), second(RGB(0, 0, 255), 1);
    Target                target;
    DrawingLineRendererRT renderer(&target, &first);
    // The pen given to the constructor is not on the stack, so there is nothing to pop, and it
    // stays in use as the fallback.
    EXPECT_EQ(renderer.PopPen(), nullptr);
    renderer.PushPen(&second);
    renderer.PushWorldTransform(T2DLtTranslate(20, 0));
    renderer.ProcessPolygon({CRect(0, 0, 5, 5), true});
    EXPECT_EQ(renderer.PopWorldTransform().m13, 20);
    EXPECT_EQ(renderer.PopPen(), &second);
    // With pen and transform both popped, the same polygon lands at the origin in the first pen's
    // black.
    renderer.ProcessPolygon({CRect(0, 0, 5, 5), true});
    // Pixels are stored blue first, so RGB(0, 0, 255) reads as 255, 0, 0.
    EXPECT_EQ(target.At(22, 2), (Pixel{255, 0, 0, 255}));
    EXPECT_EQ(target.At(2, 2), black);
}

TEST(TargetLines, TheRendererDrawsPicturesThroughThePensTransparency) {
    const CGDIPen         pen(COLORREF(0), 1, 51);
    Target                target, picture({2, 2});
    DrawingLineRendererRT renderer(&target, &pen);
    picture.PaintAll();
    renderer.DrawBitmap(picture.GetBitmap().get(), {0, 0, 10, 10}, {});
    // The 2 by 2 picture is stretched over 100 pixels and drawn at the pen's alpha of 51 / 255,
    // which gives 20 pixels of ink.
    EXPECT_NEAR(target.GetInkedArea(), 20, 1e-6);
    renderer.BlendBitmap(picture.GetBitmap().get(), {20, 0, 30, 10}, {});
    // BlendBitmap takes no notice of the pen's alpha: it adds the full 100 pixels to the earlier
    // 20.
    EXPECT_NEAR(target.GetInkedArea(), 120, 1e-6);
}

TEST(TargetShapes, CurvesAreFlattenedFinelyAsFarAsTheirPenReaches) {
    // The using declarations make the inherited members callable from the test.
    struct Derived : Target {
        using Target::ExpandCurve, Target::GetDeviceCurveAttributes, Target::GetFillBBox,
            Target::ResetRenderer;
    } target;
    const CGDIPen wide(COLORREF(0), 20);
    CRect         bare, reached;
    target.GetDeviceCurveAttributes(nullptr, bare);
    target.GetDeviceCurveAttributes(&wide, reached);
    EXPECT_EQ(Intersection(bare, CRect(0, 0, 40, 40)), CRect(0, 0, 40, 40));
    // Half of the 20 wide pen lies on either side of a curve, so curves up to 10 units outside the
    // page can still leave ink on it.
    EXPECT_LE(reached.left, bare.left - 10);

    T2DCurve circle;
    // A circle of radius 100,000 whose leftmost point touches the page at (0, 0). The two quarters
    // meeting there need fine flattening; the other two stay far to the right.
    AppendEllipseOrPie(circle, {0, -100'000, 200'000, 100'000}, 0, 36000);
    T2DArrayPoint all, visible;
    target.ExpandCurve(circle, all, nullptr, 0, nullptr);
    target.ExpandCurve(circle, visible, nullptr, 0, &bare);
    EXPECT_LT(visible.size(), 0.6 * all.size()); // two of its quarters

    RenderTargetRasterizer& renderer  = target.ResetRenderer(Fill::Normal);
    const CPoint            corners[] = {{10, 20}, {90, 20}, {90, 90}, {10, 90}};
    renderer.GetRasterizer().Add(corners, 4, {});
    target.GetFillBBox(renderer, reached);
    // The polygon reaches to 90, but the box is cut at the 40 by 40 page.
    EXPECT_EQ(reached, CRect(10, 20, 40, 40));
}

TEST(TargetShapes, ADistortionBendsPathsAndMayKeepLinesTheirWidth) {
    struct Stretch : RenderTargetDistortion {
        bool lines = false;

        bool IsDistortFills() const override { return true; }
        // Decides whether the finished outline of a line is bent, width included, or just the path
        // it follows.
        bool IsDistortLineStyles() const override { return lines; }
        void DistortPolyPolygon(T2DPolyPolygon& polygons, double) const override {
            polygons.Transform(T2DLtScale(1, 3));
        }
    };
    for (const bool lines : {false, true}) {
        const auto stretch = Kernel::MakePtr<Stretch>();
        stretch->lines     = lines;
        const CGDIPen pen(COLORREF(0), 2);
        Target        target;
        target.PushDistortion(stretch);
        target.PushWorldTransform({});
        target.PushWorldTransform(T2DLtTranslate(0, 2)); // acts before the distortion
        // The line at y 2 moves to 4 and is stretched to 12. With its outline bent too, 3 to 5
        // becomes 9 to 15, an area of 60; otherwise it keeps its width of 2, from 11 to 13, an
        // area of 20.
        target.DrawLine({0, 2}, {10, 2}, &pen);
        EXPECT_EQ(target.GetInkedArea(), lines ? 60 : 20);
        EXPECT_EQ(target.At(5, 11), black);
        // Fills are bent in both rounds: 8 to 10 moves to 10 to 12 and stretches to 30 to 36, so
        // row 30 is the first black one.
        target.Paint({20, 8, 30, 10});
        EXPECT_EQ(target.At(25, 30), black);
        EXPECT_EQ(target.At(25, 29), white);
    }
}

// Ten units to the pixel
struct Text : Target {
    CGDIFont font{u"DejaVu Sans", -200};

    Text() : Target({200, 80}) { SetViewTransform(T2DLtScale(0.1)); }

    // Draws with the object's own font, so changes to font must come before the call. This name
    // hides Target::At, so pixels of a Text cannot be read by a plain At(x, y).
    Text& At(CPoint point, const CString& text, const CWordArray& glyphs = {}, const CGDIPen* pen = nullptr,
             const CDWordArray* widths = nullptr) {
        DrawTextPos(point, text, glyphs, &blackBrush, pen, &font, widths, 0, false);
        return *this;
    }

    Text& In(const CRect& box, const CString& text, unsigned flags) {
        DrawTextBBox(box, text, GlyphsOf(text), &blackBrush, nullptr, &font, nullptr, flags, false);
        return *this;
    }

    // Looks up one glyph per UTF-16 unit, so it suits only text without surrogate pairs.
    CWordArray GlyphsOf(const CString& text) const {
        CWordArray glyphs;
        for (const char16_t letter : text)
            glyphs.push_back(WORD(font.GetGlyphID(letter)));
        return glyphs;
    }
};

TEST(TargetText, GlyphsWidthsPensAndBars) {
    const CPoint origin(100, 300);
    Text         plain;
    plain.At(origin, u"Hog");
    EXPECT_GT(plain.GetInkedArea(), 100);
    EXPECT_EQ(plain.GetPolygonFillMode(), RenderTargetFillMode::Alternate);
    // Glyph numbers alone, with an empty string, must give the same picture as the text.
    EXPECT_EQ(Distance(Text().At(origin, {}, plain.GlyphsOf(u"Hog")).View(), plain.View()), 0);

    // Both pens are 20 units, or two pixels, wide, but the first has alpha 0 and must add no ink
    // of its own.
    const CGDIPen unseen(COLORREF(0), 20, 0), seen(COLORREF(0), 20);
    EXPECT_NEAR(Text().At(origin, u"Hog", {}, &unseen).GetInkedArea(), plain.GetInkedArea(),
                5); // longer chords
    EXPECT_GT(Text().At(origin, u"Hog", {}, &seen).GetInkedArea(), 1.5 * plain.GetInkedArea());

    // The widths replace the font's own advances: the second letter starts at 100 + 500 = 600 and
    // the bar is 500 + 700 = 1200 long.
    const CDWordArray widths{500, 700};
    Text              barred;
    barred.font.lfUnderline = true;
    barred.At(origin, u"Ho", {}, nullptr, &widths);
    OUTLINETEXTMETRICW metrics;
    ASSERT_TRUE(barred.font.GetOutlineTextMetricsW(metrics));
    Text expected;
    expected.At(origin, u"H").At({600, 300}, u"o");
    expected.Paint(
        {CPoint(100, 300 - metrics.otmsUnderscorePosition), CSize(1200, metrics.otmsUnderscoreSize)});
    EXPECT_LT(Distance(barred.View(), expected.View()), 50); // its bar is not rounded to whole units

    const CDWordArray first{500};
    Text              aligned;
    aligned.DrawTextPos({1500, 300}, u"Ho", {}, &blackBrush, nullptr, &aligned.font, &first, TextAlign::Right,
                        false);
    // Only the first letter has a given width, so the second takes the font's. Right alignment at
    // 1500 therefore starts the text at 1500 - 500 - the width of the o.
    const int start = 1000 - aligned.font.GetCharWidth(u'o');
    EXPECT_LT(Distance(aligned.View(), Text().At({start, 300}, u"Ho", {}, nullptr, &first).View()), 50);
}

TEST(TargetText, ADerivedTargetDrawsOutlinesAndBarsApart) {
    struct Derived : Text {
        using Text::OutputTextAsVector, Text::OutputTextUnderlineAndStrikeout;
    } outlines, bars;
    const CPoint origin(103, 304);
    Text         expected, boxed;
    expected.font.lfStrikeOut  = true;
    const CGDIFont* const font = &expected.font;
    expected.At(origin, u"Hog");

    outlines.SetGlyphRunsEnabled(true);
    outlines.OutputTextAsVector(origin, u"Hog", {}, nullptr, {}, &blackBrush, nullptr, font, false);
    bars.At(origin, u"Hog");
    // The target's own font has no strikeout, so At draws bare letters and this call, given the
    // struck out font, adds the bar.
    bars.OutputTextUnderlineAndStrikeout(origin, u"Hog", {}, nullptr, &blackBrush, nullptr, font, false);
    boxed.OutputText({}, u"Hog", {}, nullptr, {origin, CSize(900, 200)}, &blackBrush, nullptr, font, false);
    for (const Text* drawn : std::initializer_list<const Text*>{&outlines, &bars, &boxed})
        EXPECT_LT(Distance(drawn->View(), expected.View()), 50); // where bars cross letters
}

TEST(TargetText, IsCutWrappedAndMeasured) {
    Text        text;
    const int   line = text.font.GetNominalBBox(u"x").Height();
    // Wide enough for seven letters, the dots and 20 units more, yet the expected cut keeps six
    // letters.
    const CRect box(100, 300, 100 + text.font.GetTextExtent(u"abcdefg...").cx + 20, 800);
    EXPECT_EQ(Distance(Text().In(box, u"abcdefghijklm", TextAlign::Ellipsis).View(),
                       Text().At(box.TopLeft(), u"abcdef...").View()),
              0);
    // A box too narrow for the shortened text stays empty, rather than letting letters spill out.
    EXPECT_EQ(Text().In({100, 300, 400, 800}, u"abcdefg", TextAlign::Ellipsis).GetInkedArea(), 0);
    EXPECT_EQ(Distance(Text().In(box, u"first second", TextAlign::WordWrap).View(),
                       Text().At({100, 300}, u"first").At({100, 300 + line}, u"second").View()),
              0);

    const CRect placed = text.CalculateDrawTextBBox({1000, 50}, u"Hog", {}, &text.font,
                                                    TextAlign::Centre | TextAlign::Top, 0, false);
    EXPECT_EQ(placed.top, 50);
    EXPECT_NEAR(placed.CenterPoint().x, 1000, 1);
}

TEST(TargetText, TinyWordsBecomePaleBars) {
    Target            target;
    // Six widths of 5 units, one for each character of the text that is accepted below.
    const CDWordArray widths(6, 5);
    const auto        draw = [&](int height, const CString& text) {
        const CGDIFont font(u"DejaVu Sans", height);
        return Target::OutputTinyTextAsBlocks({}, text, {}, &widths, {0, 10, 40, 14}, target.GetBitmapDC(),
                                                     {}, &font);
    };
    // A height of 4 is too large to count as tiny, and a text with more characters than widths is
    // refused. Both calls return false and must leave the page white for the pixel checks below.
    EXPECT_FALSE(draw(-4, u" ab  c"));
    EXPECT_FALSE(draw(-3, u"too long for its widths"));
    EXPECT_TRUE(draw(-3, u" ab  c"));
    // Samples the middle of each 5 pixel cell. The letters stand in cells 1, 2 and 5, hence x of
    // 7, 12 and 27; there a quarter of black leaves 191, while spaces and the cells past the text
    // stay white.
    for (int x = 2; x < 40; x += 5)
        EXPECT_EQ(target.At(x, 12)[0], x == 7 || x == 12 || x == 27 ? 191 : 255) << x;
}

} // namespace
