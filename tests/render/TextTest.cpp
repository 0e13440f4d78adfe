/*
 * Checks where text is placed, when it has to be drawn as shapes, and what reaches a device
 * context. Writing records the calls that TextOutW makes with one font of known metrics, so
 * positions can be given as sums of ascent, descent and widths. DeviceText drives CText directly,
 * setting position, clip, font and text before Draw, into a sink that keeps the last run. The
 * final test feeds both paths with extreme sizes, advances and characters.
 */
#include "platform/gdi/DeviceContext.h"
#include "platform/geometry/Mesh.h"
#include "src/fills/FillSolid.h"
#include "tests/support/Recorder.h"

using namespace test;
using testing::ElementsAre;

namespace {

// A negative height is that of the em and not of the cell. The metrics below hold for this height
// only; the ellipsis is three dots of 651 each.
const CGDIFont sans(u"DejaVu Sans", -2048);
constexpr int  ascent = 1901, descent = 483, widthOfH = 1540, widthOfDots = 3 * 651;

class Writing : public testing::Test {
protected:
    // Joins the boxes of all calls recorded so far, so calls has to be cleared before a new
    // measurement.
    CRect Ink() const {
        TCRect ink;
        for (const Call& call : context.calls)
            ink |= call.shape.GetBBox();
        return ink.Get();
    }

    // Stays above the two sessions, which are given its address and are destroyed before it.
    Recorder      context;
    CBrushSession brush{&context, RGB(0, 0, 0)};
    CFontSession  font{&context, sans};
};

TEST_F(Writing, AlignmentMovesOriginAndBoxTogether) {
    using namespace TextAlign;
    // y grows downwards and the origin is on the baseline. For Middle it goes to 2384 / 2 - 483 =
    // 709, so the box runs from 709 - 1901 = -1192 to 1192, evenly around the point.
    const std::pair<unsigned, CPoint> cases[] = {
        {0, {0, 0}},
        {Right | Top, {-widthOfH, ascent}},
        {Centre | Middle, {-widthOfH / 2, (ascent + descent) / 2 - descent}},
        {Bottom, {0, -descent}}};
    for (const auto& [align, origin] : cases) {
        context.TextOutW(CPoint(), u"H", align);
        const CRect box(origin + CSize(0, -ascent), CSize(widthOfH, ascent + descent));
        EXPECT_EQ(context.calls.back().origin, origin);
        EXPECT_EQ(context.calls.back().rect, box);
        EXPECT_EQ(context.TextOutBBox(CPoint(), u"H", align), box);
    }

    const CRect clip(1, 2, 3, 4);
    // The width is the advance of 5000, not the glyph's 1540, and the recorded rectangle is the
    // clip instead of the box. With Baseline added, the next call leaves the origin in place;
    // without a clip the same flags do move it, as the next test shows.
    context.TextOutW(CPoint(), u"H", {5000}, &clip, Right, false);
    EXPECT_EQ(context.calls.back().origin, CPoint(-5000, 0));
    EXPECT_EQ(context.calls.back().rect, clip);
    context.TextOutW(CPoint(), u"H", {5000}, &clip, Right | Baseline, false);
    EXPECT_EQ(context.calls.back().origin, CPoint());
    EXPECT_EQ(context.TextOutBBox(CPoint(), u"H", {100}, Right, false).left, -100);
}

TEST_F(Writing, IsAlignedByTheRoomThatItsAdvancesTake) {
    using namespace TextAlign;
    // Advances count as they are, even when smaller than the glyphs: 100 + 200 = 300. Where they
    // run out, the font's own widths go on: 100 + 2 * 1540 = 3180.
    const struct {
        CString     text;
        CDWordArray advances;
        int         width;
    } cases[] = {{u"HH", {100, 1700}, 1800}, {u"HH", {100, 200}, 300}, {u"HHH", {100}, 100 + 2 * widthOfH}};
    for (const auto& [text, advances, width] : cases) {
        context.TextOutW(CPoint(), text, advances, nullptr, Right | Baseline, false);
        EXPECT_EQ(context.calls.back().origin, CPoint(-width, 0));
        EXPECT_EQ(context.TextOutBBox(CPoint(), text, advances, Right | Baseline, false),
                  CRect(-width, -ascent, 0, descent));
        context.TextOutW(CPoint(), text, advances, nullptr, Centre | Baseline, false);
        EXPECT_EQ(context.calls.back().origin, CPoint(-width / 2, 0));
    }
}

TEST_F(Writing, AnEllipsisTakesThePlaceOfWhatIsCut) {
    // In the first case the dots take 1953 of 9653 units and leave 7700, exactly five letters, yet
    // four are shown: cut text has to be narrower than its room. With room for just one letter
    // nothing is drawn, not even dots, while uncut text may fill the width exactly.
    const struct {
        CString      text;
        int          width;
        CStringArray shown;
    } cases[] = {{u"HHHHHHHHHHH", 5 * widthOfH + widthOfDots, {u"HHHH..."}},
                 {u"HHHHHHHHHHH", widthOfH + widthOfDots, {}},
                 {u"HHHHH", 5 * widthOfH, {u"HHHHH"}}};
    for (const auto& [text, width, shown] : cases) {
        context.calls.clear();
        context.TextOutW(CRect(0, 0, width, 9), text, TextAlign::Ellipsis);
        EXPECT_EQ(context.Texts(), shown);
    }
    // Relies on the last case having drawn something; with the empty case last there would be no
    // call to look at.
    EXPECT_TRUE(context.calls.back().ansi);

    context.TextOutW(CRect(0, 0, 10000, 9), u"H", TextAlign::Ellipsis | TextAlign::CentreCutText);
    EXPECT_EQ(context.calls.back().origin, CPoint(5000 - widthOfH / 2, 0));
    context.TextOutW(CRect(0, 0, 10000, 9), u"Жук", TextAlign::Ellipsis);
    EXPECT_FALSE(context.calls.back().ansi) << "it would come out as question marks";
}

TEST_F(Writing, WrappedLinesGoDownByTheirHeight) {
    // Three letters take 4620 of the 5990 units and five would need 7700, so the line breaks after
    // the third and drops the space there. The second line starts far below the rectangle's
    // bottom, whose height does not limit the lines.
    context.TextOutW(CRect(10, 20, 6000, 30), u"HH H HH", TextAlign::WordWrap | TextAlign::Top);
    ASSERT_EQ(context.Texts(), (CStringArray{u"HH H", u"HH"}));
    EXPECT_EQ(context.calls[0].rect.TopLeft(), CPoint(10, 20));
    EXPECT_EQ(context.calls[1].rect.TopLeft(), CPoint(10, 20 + ascent + descent));
}

TEST(VectorText, IsNeededForAllButPlainUnscaledText) {
    const CGDIPen       pen(RGB(0, 0, 0), 1);
    const CFillSolid    translucent(RGB(0, 0, 0), {}, 100);
    const CGDIBrush     translucentBrush(&translucent, nullptr);
    const auto          gradient = CGDIBrush::CreateLinearFillBrush({0, 0, 9, 9}, RGB(0, 0, 0), RGB(9, 9, 9));
    const T2DMesh_Net   mesh;
    const T2DArrayPoint area(CRect(0, 0, 9, 9), true);
    const ClipParameters soft(nullptr, 2, ALTERNATE);

    // Each entry alone has to be enough. The edge entry puts null on top of a pen, so looking only
    // at the topmost edge would miss it.
    const std::function<void(Recorder&)> reasons[] = {
        [&](Recorder& on) { on.SetRCFlag(RC_Flags::VectorText, true); },
        [&](Recorder& on) { on.PushPen(&pen); },
        [&](Recorder& on) { on.PushBrush(gradient.get()); },
        [&](Recorder& on) { on.PushBrush(&translucentBrush); },
        [&](Recorder& on) { on.PushMesh(&mesh); },
        [&](Recorder& on) { on.PushClipArea(&area, nullptr, &soft); },
        [&](Recorder& on) { on.PushPaperTexture(&translucent, 0); },
        [&](Recorder& on) { on.PushEdge(&pen), on.PushEdge(nullptr); },
        [&](Recorder& on) { on.SetViewTransform(T2DLtScale(1.01)); },
        [&](Recorder& on) { on.PushWorldTransform(T2DLtScale(-1, 1)); },
        [&](Recorder& on) { on.PushWorldTransform(T2DLtRotate(100)); }};
    for (const auto& reason : reasons) {
        // A new context for each reason, so that none is helped by an earlier one.
        Recorder context;
        context.PushBrush(CGDIBrush::GetStockBlack());
        context.PushWorldTransform(T2DLtTranslate(3, 4));
        context.PushClipArea(&area);
        EXPECT_FALSE(context.NeedVectorText(u"H", nullptr));
        reason(context);
        EXPECT_TRUE(context.NeedVectorText(u"H", nullptr)) << "reason " << &reason - reasons;
    }
}

TEST_F(Writing, GlyphsFlattenedOnceAreThoseOfTheCurves) {
    context.SetRCFlag(RC_Flags::VectorText, true);
    CGDIFont turned     = sans;
    turned.lfEscapement = 300;
    turned.lfItalic     = 1;
    // The first font comes back after the turned one, so outlines kept from one font and used for
    // the other would show in the ink.
    for (const CGDIFont& each : {sans, turned, sans}) {
        const CFontSession pushed(&context, each);
        const auto         write = [&](bool flat) {
            context.flatText = flat;
            context.calls.clear();
            context.TextOutW(CPoint(100, 200), u"Ogo fi", {2000, 1000, 3000, 900, 800, 700}, nullptr, 0,
                                     false);
            double area = 0;
            for (const Call& call : context.calls) {
                area += Area(call.shape);
                EXPECT_EQ(call.fillMode, WINDING);
            }
            return std::pair(area, Ink());
        };
        const auto [curvedArea, curvedInk] = write(false);
        const auto [flatArea, flatInk]     = write(true);
        // Straight pieces only approach the curves, hence a tolerance of 0.3 percent in area and 2
        // units at each side.
        EXPECT_NEAR(flatArea / curvedArea, 1, 0.003);
        EXPECT_NEAR(flatInk.left, curvedInk.left, 2);
        EXPECT_NEAR(flatInk.top, curvedInk.top, 2);
        EXPECT_NEAR(flatInk.right, curvedInk.right, 2);
        EXPECT_NEAR(flatInk.bottom, curvedInk.bottom, 2);
    }
    EXPECT_EQ(context.GetPolyFillMode(), ALTERNATE);
}

TEST_F(Writing, BarsFollowTheAdvancesAndTheBaseline) {
    context.SetRCFlag(RC_Flags::VectorText, true);
    CGDIFont barred    = sans;
    barred.lfUnderline = barred.lfStrikeOut = 1;
    OUTLINETEXTMETRICW metrics;
    ASSERT_TRUE(barred.GetOutlineTextMetricsW(metrics));
    {
        const CFontSession pushed(&context, barred);
        // A space has no outline, so the one call holds nothing but the bars, underline first.
        // Their length is the advance of 3000.
        context.TextOutW(CPoint(100, 0), u" ", {3000}, nullptr, 0, false);
        ASSERT_EQ(context.calls.size(), 1u);
        const T2DPolyPolygon& bars = context.calls[0].shape;
        ASSERT_EQ(bars.counts.size(), 2u);
        const CRect underline = bars.points.GetPolygon(0, bars.counts).GetBBox();
        // The metric counts upwards from the baseline and y downwards, hence the minus sign.
        EXPECT_EQ(underline, CRect(CPoint(100, -metrics.otmsUnderscorePosition),
                                   CSize(3000, metrics.otmsUnderscoreSize)));
        EXPECT_GT(underline.top, 0);
        EXPECT_LT(bars.points.GetPolygon(1, bars.counts).GetBBox().bottom, 0);
    }
    // In tenths of a degree: a quarter turn sends the baseline straight up, so the bar's 3000
    // units go into the height.
    barred.lfEscapement = 900;
    const CFontSession pushed(&context, barred);
    context.calls.clear();
    context.TextOutW(CPoint(100, 0), u" ", {3000}, nullptr, 0, false);
    EXPECT_EQ(Ink().top, -3000);
}

TEST_F(Writing, TheRenderContextMeasuresOnlyWithADeviceContext) {
    TEXTMETRICW metrics;
    EXPECT_EQ(context.GetTextExtent(u"H"), CSize());
    EXPECT_FALSE(context.GetTextMetricsW(metrics));

    CDC measuring;
    context.AttachDeviceDC(&measuring);
    EXPECT_EQ(context.GetTextExtent(u"H"), CSize(widthOfH, ascent + descent));
    EXPECT_TRUE(context.GetTextMetricsW(metrics));
    EXPECT_EQ(metrics.tmAscent, ascent);
}

// Text through a device context

class DeviceText : public testing::Test {
protected:
    struct Runs : TovixDC::Sink {
        bool Shape(const TovixDC::State&, const T2DPolyDblCurve&, bool, bool) override { return true; }
        bool Picture(const TovixDC::State&, const TovixDC::Image&) override { return true; }
        bool Text(const TovixDC::State& state, const TovixDC::TextRun& run) override {
            // Copies the font itself, since the state holds only a pointer to it and the tests
            // look at it after drawing.
            font = *state.font;
            last = run;
            return true;
        }

        LOGFONTW         font;
        TovixDC::TextRun last;
    };

    const Runs& Draw(const T2DLtGeneral& transform, const CString& text, const CDWordArray& advances,
                     const CRect& clip = {-9999, -9999, 9999, 9999}) {
        const CGDIFont font(u"DejaVu Sans", -100);
        // The cast holds because dc is built with a Runs below. Emptying last makes text held back
        // by the clip show as an empty string.
        Runs&          runs = static_cast<Runs&>(*dc.Sink());
        runs.last           = {};

        CText run(&dc, transform);
        run.SetPosAttribute({5, 6});
        run.SetTextClippingAttributes(clip, CRect(0, -100, SumOfAdvances(advances), 30), CPoint());
        run.SetFontAttributes(cache, &font, TextQuality::Aliased);
        run.SetTextAttributes(text, nullptr, &advances);
        run.Draw();
        return runs;
    }

    CDC                    dc{std::make_unique<Runs>(), TovixDC::Caps()};
    std::shared_ptr<CFont> cache;
};

TEST_F(DeviceText, TheTransformGoesIntoFontAndAdvances) {
    const Runs& runs = Draw(T2DLtScale(0.5), u"abc", {3, 3, 3});
    // End positions are rounded, not the advances: 1.5, 3 and 4.5 become 2, 3 and 5, which leaves
    // 2, 1 and 2. Rounding each 1.5 would add up to 6 instead of 5.
    EXPECT_EQ(runs.last.advances, (CDWordArray{2, 1, 2}));
    EXPECT_EQ(runs.last.at, T2DDblPoint(5, 6));
    EXPECT_EQ(std::tuple(runs.font.lfHeight, runs.font.lfWidth, runs.font.lfQuality), std::tuple(-50, 0, 3));

    // Holding the old font as well keeps its address from being reused, so the later comparison
    // cannot match by chance.
    const auto kept = cache;
    Draw(T2DLtScale(0.5), u"d", {3});
    EXPECT_EQ(cache, kept);

    // Unequal scales need a width of their own, where the equal ones left it at 0. The rotation is
    // in hundredths of a degree and comes to 123 tenths.
    Draw(T2DLtScale(1, 2) + T2DLtRotate(1234), u"d", {3});
    EXPECT_NE(cache, kept);
    EXPECT_EQ(std::tuple(runs.font.lfHeight, runs.font.lfWidth, runs.font.lfEscapement),
              std::tuple(-200, 51, 123));

    Draw(T2DLtScale(0.001), u"d", {3});
    EXPECT_EQ(runs.font.lfHeight, -1) << "0 would be twelve points";
    EXPECT_EQ(dc.State().textAlign, 0);
}

TEST_F(DeviceText, TextThatMissesTheClipIsNotDrawnAndOtherTextIsWhole) {
    const CDWordArray tens(12, 10);
    // The clip is ten units wide in a text of 120, yet the whole text is passed on. The second
    // clip lies below the text box, which ends at 30, so nothing reaches the sink.
    EXPECT_EQ(Draw({}, u"abcdefghijkl", tens, {45, -99, 55, 99}).last.text, u"abcdefghijkl");
    EXPECT_EQ(Draw({}, u"abcdefghijkl", tens, {0, 500, 99, 600}).last.text, u"");
}

TEST(TextHostile, AdvancesAndGlyphsOfAnyLengthAndValue) {
    const Mistakes   quiet;
    const CWordArray noSuchGlyphs{0xFFFF, 0, 40000};
    const CRect      everything(INT_MIN, INT_MIN, INT_MAX, INT_MAX);
    // INT_MIN has no positive counterpart in an int. The advances are too few for the text, add up
    // beyond 32 bits, or are negative when read as int.
    for (const int height : {0, 1, -2048, INT_MAX, INT_MIN})
        for (const CDWordArray& advances :
             {CDWordArray{7}, CDWordArray(50, INT_MAX), CDWordArray(3, 0x80000000)}) {
            Recorder context;
            CGDIFont font(u"DejaVu Sans", height);
            font.lfUnderline = 1;
            const CFontSession  pushedFont(&context, font);
            const CBrushSession brush(&context, RGB(0, 0, 0));
            context.SetRCFlag(RC_Flags::VectorText, true);
            context.flatText = true;

            const CPoint far(INT_MAX, INT_MIN);
            // The text ends in half a surrogate pair, and x has no room left for adding an
            // advance.
            context.TextOutW(far, u"l \xD800", advances, nullptr, 0xEE, true);
            context.TextOutW(far, u"", &noSuchGlyphs, advances, nullptr, 0, false);
            context.TextOutW(everything, u"l l", TextAlign::WordWrap);
            context.TextOutW(everything, u"lllll", TextAlign::Ellipsis | TextAlign::CentreCutText);
            font.GetApproxBBox(far, u"l ", nullptr, &advances, false);
            font.GetBBox(far, u"l ", nullptr, &advances, false);
            EXPECT_FALSE(context.HadError());

            CDC                    measuring;
            std::shared_ptr<CFont> cache;
            // Takes the path through a device context, with a scale of 3 on top of the extreme
            // advances; returning from Draw is all that is asked of it.
            CText                  run(&measuring, T2DLtScale(3));
            run.SetTextClippingAttributes({0, 0, 5, 5}, everything, far);
            run.SetFontAttributes(cache, &font, TextQuality::Screen);
            run.SetTextAttributes(u"abc", nullptr, &advances);
            run.Draw();
        }
}

} // namespace
