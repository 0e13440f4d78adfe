// Text in scripts that join their letters, or run from right to left, on the pages of both roads
#include "platform/fonts/FontFace.h"
#include "src/text/WordWrap.h"

#include <TovixGDI/Devices.h>
#include <TovixGDI/RenderTargets.h>
#include <TovixGDI/RenderTrees.h>

#include <gmock/gmock.h>

#include <algorithm>
#include <iterator>
#include <vector>

using namespace TovixGDI;

namespace {

// The third argument of CGDIFont comes from charSet, and text is a sentence that the face in the
// same row must cover in full. Two tests pick rows by number, scripts[0] for the English line and
// scripts[2] for the Hebrew one, so new rows belong at the end.
const struct Script {
    const char*     name;
    const char16_t* face;
    BYTE            charSet;
    const char16_t* text;
} scripts[] = {
    {"English", u"Liberation Serif", 0, u"All human beings are born free & equal in dignity and in rights"},
    {"Greek", u"DejaVu Sans", 161, u"Όλοι οι άνθρωποι γεννιούνται ελεύθεροι και ίσοι στην αξιοπρέπεια"},
    {"Hebrew", u"DejaVu Sans", 177, u"כל בני האדם נולדו בני חורין ושווים בערכם ובזכויותיהם"},
    {"Arabic", u"DejaVu Sans", 178, u"يولد جميع الناس أحرارا متساوين في الكرامة والحقوق"},
    {"Hindi", u"Lohit Devanagari", 0, u"सभी मनुष्यों को गौरव और अधिकारों के मामले में जन्मजात स्वतन्त्रता"},
    {"Urdu", u"Nafees", 0, u"تمام انسان آزاد اور حقوق و عزت کے اعتبار سے برابر پیدا ہوئے ہیں"},
    {"Urdu that leans", u"Noto Nastaliq Urdu", 0,
     u"تمام انسان آزاد اور حقوق و عزت کے اعتبار سے برابر پیدا ہوئے ہیں"},
    {"Japanese", u"MotoyaLCedar", 128,
     u"すべての人間は、 生まれながらに して自由で、 尊厳と 権利とに ついて平等である。"},
};

// Nastaliq comes only with a hundred other faces, so it is tried where somebody has it.
std::vector<Script> GetInstalledScripts() {
    std::vector<Script> installed;
    // A face counts as installed if Family gives anything but an empty result for it. On a machine
    // without these faces the callers loop over fewer rows, or over none, and still pass.
    std::ranges::copy_if(scripts, std::back_inserter(installed), [](const Script& script) {
        return !TovixFonts::FontFace::Family(script.face).empty();
    });
    return installed;
}

// A page of a context at `units` to the pixel
template <class Draw>
Kernel::CPtr<CBitmap> DrawPage(CSize pixels, double units, Draw draw) {
    // The page is white before anything is drawn, which lets the helpers below measure ink as the
    // distance from 255. The view transform shrinks by 1 / units: at 750 units to the pixel, a
    // coordinate of 7500 lands on pixel 10.
    CBitmapRC page;
    page.Create(pixels, CBitmapRC::Depth32);
    page.Clear(0xFFFFFFFF);
    page.SetViewTransform(T2DLtScale(1 / units));
    // The sessions for brush and font that a caller opens inside draw end with its scope, hence
    // before the bitmap is detached from the page.
    draw(page);
    return page.DetachBitmap();
}

// Byte 1 of four is green in RGBA as well as in BGRA, so one read serves bitmaps of contexts and
// of render targets. It is enough for black or grey on white, where the colours agree. Nothing is
// checked here: x and y have to lie on the page.
BYTE GreyAt(const TovixPixels::View& page, int x, int y) { return page.Row(y)[4 * x + 1]; }

// In whole black pixels
double GetInk(const TovixPixels::View& page) {
    // Grey pixels count by their darkness: 255 adds nothing, 0 adds 1 and 127 adds 128 / 255,
    // about 0.5.
    double ink = 0;
    for (int y = 0; y < page.height; ++y)
        for (int x = 0; x < page.width; ++x)
            ink += (255 - GreyAt(page, x, y)) / 255.0;
    return ink;
}

// In per cent of the ink that is wanted
double GetWrongInk(const TovixPixels::View& got, const TovixPixels::View& wanted) {
    // Differences add up in both directions, so ink that has moved counts twice, where it is
    // missing and where it lies now. With 200 pixels of ink wanted, differences worth 5 give 2.5.
    // Both pages need the same size, and the wanted one needs some ink because the sum is divided
    // by it.
    double wrong = 0;
    for (int y = 0; y < wanted.height; ++y)
        for (int x = 0; x < wanted.width; ++x)
            wrong += std::abs(GreyAt(got, x, y) - GreyAt(wanted, x, y)) / 255.0;
    return 100 * wrong / GetInk(wanted);
}

// Draws one line from x = 200 on a page of 400 pixels and on one of 1600, and compares the 400
// columns that both have. The narrow page cuts the line, which must not shift or reshape the
// letters that remain, even where the reading starts at the far end.
TEST(Scripts, LinesThatLeaveThePageKeepTheirPlace) {
    for (const Script& script : GetInstalledScripts()) {
        CGDIFont   font(script.face, -30, script.charSet);
        const auto draw = [&](int width) {
            return DrawPage({width, 60}, 1, [&](CRenderContext& page) {
                const CBrushSession ink(&page, RGB(0, 0, 0));
                const CFontSession  lettering(&page, font);
                CDWordArray         widths;
                font.GetWidths(&widths, script.text);
                // The font's own widths go in as explicit advances, so the layout follows the
                // array and not a measurement made while drawing.
                page.TextOutW(CPoint(200, 40), script.text, widths, nullptr, 0, false);
            });
        };
        const auto cut = draw(400), whole = draw(1600);
        // Counts pixels that differ, by however little; a grey that is off by 1 fails the test.
        double     wrong = 0;
        for (int y = 0; y < 60; ++y)
            for (int x = 0; x < 400; ++x)
                wrong += GreyAt(*cut, x, y) != GreyAt(*whole, x, y);
        EXPECT_EQ(wrong, 0) << script.name;
    }
}

// On every road: without a word where nothing is missing, and where something is, once for a font
TEST(Scripts, FontsThatLackLettersAreTold) {
    // Draws the text twice on a context, on a bitmap target and into a recorder, then wants the
    // same list of warnings from the three. As the callers expect at most one entry after two
    // drawings, a repeated drawing must not repeat its warning.
    const auto getWarnings = [](const CGDIFont& font, const CString& text) {
        // Nine pixels each way are enough, since only the warnings are looked at.
        CBitmapRC page;
        page.Create(CSize(9, 9), CBitmapRC::Depth32);
        const CFontSession lettering(&page, font);
        BitmapRenderTarget target;
        target.Create(CSize(9, 9), BitmapRenderPixelFormat::Rgba, BitmapRenderBlendFormat::Opaque);
        target.BeginDraw();
        TreeRenderTarget recorder;
        recorder.BeginDraw();
        const CGDIBrush black(RGB(0, 0, 0));
        for (int i = 0; i < 2; ++i) {
            page.TextOutW(CPoint(1, 8), text);
            for (IRenderTarget* const road :
                 {static_cast<IRenderTarget*>(&target), static_cast<IRenderTarget*>(&recorder)})
                road->DrawTextPos({1, 8}, text, {}, &black, nullptr, &font, nullptr, 0, false);
        }
        CStringArray given;
        EXPECT_EQ(target.EndDraw(given), BitmapRenderTarget::Success);
        // A second round on the same target ends with the plain EndDraw, whose result must be
        // Success although letters may be missing.
        target.BeginDraw();
        target.DrawTextPos({1, 8}, text, {}, &black, nullptr, &font, nullptr, 0, false);
        EXPECT_EQ(target.EndDraw(), BitmapRenderTarget::Success) << "a box for a letter is no fault";
        recorder.EndDraw();
        EXPECT_EQ(page.GetDevice()->GetOutputWarnings(), given);
        EXPECT_EQ(recorder.GetTree()->GetOutputWarnings(), given);
        return given;
    };
    for (const Script& script : GetInstalledScripts())
        EXPECT_TRUE(getWarnings(CGDIFont(script.face, -9, script.charSet), script.text).empty())
            << script.name;
    const CGDIFont serif(u"Liberation Serif", -9);
    // Line ends, tabs, joiners, selectors and special blanks or hyphens must not be told as
    // missing. The comparison with text[0] == 0x1100 turns into a count: 0 entries for the first
    // three texts and 1 for the last, which starts with Korean letters.
    for (const CString text : {u"line\r\nend\ttab", u"soft\u00ADhyphen\u200D\uFE0F\u2003\uFEFF",
                               u"non\u2011breaking", u"\u1100\u1161 a\u0301"})
        EXPECT_EQ(getWarnings(serif, text).size(), text[0] == 0x1100) << ToUtf8(text);
    // Two letters are missing, and still there is one message, which names the face.
    EXPECT_THAT(getWarnings(serif, u"Tokyo 東京"),
                testing::ElementsAre(
                    u"The font Liberation Serif lacks letters of the text, and boxes stand for them."));
}

// Heads and tails of slanted letters reach past their advances, and this is where a bitmap of a
// letter could be cut too small. The same 48 pixel letters are drawn at 1 and at 100 units to the
// pixel; if one of the pages lost such a part, the ratio of their ink would leave the 2 per cent
// around 1.
TEST(Scripts, LettersKeepWhatLiesBeyondTheirCells) {
    for (const char16_t* const face : {u"Liberation Serif", u"Z003"})
        for (const CString text : {u"jf", u"Q", u"y"}) {
            const auto draw = [&](int units) {
                return DrawPage({120, 120}, units, [&](CRenderContext& page) {
                    CGDIFont font(face, -48 * units);
                    font.lfItalic = 1;
                    const CBrushSession ink(&page, RGB(0, 0, 0));
                    const CFontSession  lettering(&page, font);
                    // The point leaves 40 pixels to the left and 50 below the baseline, so the
                    // edge of the page takes no part of the letter.
                    page.TextOutW(CPoint(40 * units, 70 * units), text);
                });
            };
            EXPECT_NEAR(GetInk(*draw(1)) / GetInk(*draw(100)), 1, 0.02);
        }
}

TEST(Scripts, LettersAreWholeWhereAdvancesAreMissingOrTight) {
    CGDIFont font(u"Liberation Sans", -18);
    font.lfUnderline   = 1;
    const CString text = u"Spring sale now";
    CDWordArray   full;
    font.GetWidths(&full, text);
    // Sets the first three advances to 20 and leaves the rest at the font's widths. The short list
    // {20, 20, 20} below must then draw the same page: letters past the end of a list take their
    // width from the font. The underline is compared along with them.
    std::fill_n(full.begin(), 3, 20);
    const auto draw = [&](const CDWordArray& advances) {
        return DrawPage({250, 30}, 1, [&](CRenderContext& page) {
            const CBrushSession ink(&page, RGB(0, 0, 0));
            const CFontSession  lettering(&page, font);
            page.TextOutW(CPoint(10, 20), text, advances, nullptr, 0, false);
        });
    };
    const auto wanted = draw(full);
    EXPECT_EQ(GetWrongInk(*draw({20, 20, 20}), *wanted), 0);

    // From here on only letters are compared, without a bar that could tell one last advance from
    // another.
    font.lfUnderline = 0;
    full[0]          = 60;
    const auto loose = draw(full);
    // No letter follows the last one, so its advance moves nothing. With 0 in its place the w must
    // still appear whole and not be clipped to a cell without width.
    full.back()      = 0;
    EXPECT_EQ(GetWrongInk(*draw(full), *loose), 0);
}

// Joined letters overlap each other, and the bars overlap the letters. Half black laid once on
// white gives 255 * 127 / 255 = 127, but laid twice it gives about 63, so the darkest pixel shows
// whether any spot was painted more than once.
TEST(Scripts, TranslucentLettersAndBarsAreEven) {
    for (const Script& script : GetInstalledScripts()) {
        CGDIFont font(script.face, -30, script.charSet);
        font.lfUnderline = font.lfStrikeOut = 1;
        const CGDIBrush half(RGB(0, 0, 0), 128);

        const auto         context = DrawPage({900, 60}, 1, [&](CRenderContext& page) {
            const CBrushSession ink(&page, half);
            const CFontSession  lettering(&page, font);
            page.TextOutW(CPoint(10, 40), script.text);
        });
        BitmapRenderTarget target;
        target.Create({900, 60}, BitmapRenderPixelFormat::Rgba, BitmapRenderBlendFormat::Opaque);
        target.Clear(CRGBColour(RGB(255, 255, 255)));
        target.BeginDraw();
        target.DrawTextPos(CPoint(10, 40), script.text, {}, &half, nullptr, &font, nullptr, 0, false);
        target.EndDraw();

        for (const auto& page : {context, target.Detach(nullptr)}) {
            // Starting from white makes an empty page fail too, as 255 is not within 1 of 127.
            BYTE darkest = 255;
            for (int y = 0; y < 60; ++y)
                for (int x = 0; x < 900; ++x)
                    darkest = std::min(darkest, GreyAt(*page, x, y));
            EXPECT_NEAR(darkest, 127, 1) << script.name;
        }
    }
}

TEST(Scripts, SmallLettersInCoarseUnitsKeepTheirStrokes) {
    for (const double zoom : {1.0, 1.25, 2.0}) {
        const auto draw = [&](int units) {
            // At a zoom of 1.25 and 1 unit, the page has 625 by 50 pixels with 0.8 units to each,
            // and the font of 16 units stands 20 pixels high. Font and position grow with units,
            // so the picture stays the same while the grid of whole coordinates gets finer.
            return DrawPage(CSize(500 * zoom, 40 * zoom), units / zoom, [&](CRenderContext& page) {
                const CBrushSession ink(&page, RGB(0, 0, 0));
                const CFontSession  lettering(&page, CGDIFont(u"Liberation Serif", -16 * units));
                page.TextOutW(CPoint(10 * units, 30 * units), scripts[0].text);
            });
        };
        // With 1000 units the rounding of positions to whole units no longer shows, so this page
        // is the measure for the two coarse ones.
        const auto         wanted = draw(1000);
        BitmapRenderTarget target;
        target.Create(wanted->Size(), BitmapRenderPixelFormat::Rgba, BitmapRenderBlendFormat::Opaque);
        target.Clear(CRGBColour(RGB(255, 255, 255)));
        target.SetViewTransform(T2DLtScale(zoom));
        target.BeginDraw();
        const CGDIFont font(u"Liberation Serif", -16);
        target.DrawTextPos(CPoint(10, 30), scripts[0].text, {}, CGDIBrush::GetStockBlack(), nullptr, &font,
                           nullptr, 0, false);
        target.EndDraw();
        EXPECT_LT(GetWrongInk(*draw(1), *wanted), 5); // small letters lie at eighths of a pixel
        EXPECT_LT(GetWrongInk(*target.Detach(nullptr), *wanted), 3);
    }
}

// Small letters are kept as they look at eighths of a pixel. A gamma, if only of nearly 1, has them drawn as
// outlines.
TEST(Scripts, SmallTextLooksLikeItsOutlinesAndTheSameInEveryTile) {
    // 37 does not divide 600: sixteen tiles cover 592 columns and the last one has 8. The edges of
    // tiles therefore cut the text at ever new places.
    constexpr int width = 600, height = 36, tileWidth = 37;
    // Goes through the whole table, installed or not. Each page is compared with another that uses
    // the same font, so the face itself does not matter.
    for (const Script& script : scripts) {
        CGDIFont font(script.face, -12000, script.charSet);
        font.lfStrikeOut = 1;
        const CGDIBrush half(RGB(0, 0, 0), 128);
        // At 750 units to the pixel this is about (3.13, 26.67), so the text starts between
        // pixels; the font of 12000 units is 16 pixels high.
        const CPoint    at(2345, 20000);

        const auto onContext = [&](double gamma) {
            return DrawPage({width, height}, 750, [&](CRenderContext& page) {
                const CBrushSession ink(&page, half);
                const CFontSession  lettering(&page, font);
                page.SetIntensityGamma(gamma);
                page.TextOutW(at, script.text);
            });
        };
        const auto onTarget = [&](double gamma, int left, int right) {
            BitmapRenderTarget target;
            target.Create({right - left, height}, BitmapRenderPixelFormat::Rgba,
                          BitmapRenderBlendFormat::Opaque);
            target.Clear(CRGBColour(RGB(255, 255, 255)));
            // Scales first and then moves by whole pixels, so column left of the full page becomes
            // column 0 of the tile.
            target.SetViewTransform(T2DLtScale(1.0 / 750) + T2DLtTranslate(-left, 0));
            target.SetIntensityGamma(gamma);
            target.DrawTextPos(at, script.text, {}, &half, nullptr, &font, nullptr, 0, false);
            return target.Detach(nullptr);
        };
        constexpr double outlined = 1.00001;
        const auto       target   = onTarget(1, 0, width);
        for (const auto& [got, wanted] :
             {std::pair(onContext(1), onContext(outlined)), {target, onTarget(outlined, 0, width)}}) {
            int most = 0;
            for (int y = 0; y < height; ++y)
                for (int x = 0; x < width; ++x)
                    most = std::max(most, std::abs(GreyAt(*got, x, y) - GreyAt(*wanted, x, y)));
            // Proves that the comparison means something: if the gamma did not lead to another way
            // of drawing, both pages would be equal and the limits below would hold for nothing.
            EXPECT_GT(most, 0) << script.name;
            EXPECT_LE(most, 18) << script.name; // at half opacity
            EXPECT_NEAR(GetInk(*got) / GetInk(*wanted), 1, 0.003) << script.name;
        }
        for (int left = 0; left < width; left += tileWidth) {
            const int  right = std::min(left + tileWidth, width);
            // Letters that straddle an edge are drawn once for each tile they touch. Both halves
            // must fall on the same eighth of a pixel as on the full page, or the seams would
            // show; hence the exact comparison.
            const auto tile  = onTarget(1, left, right);
            for (int y = 0; y < height; ++y)
                for (int x = left; x < right; ++x)
                    ASSERT_EQ(GreyAt(*tile, x - left, y), GreyAt(*target, x, y)) << script.name << ' ' << x;
        }
    }
}

TEST(Scripts, WrappedAndCutLinesFillTheirBox) {
    for (const Script& script : GetInstalledScripts()) {
        const CGDIFont font(script.face, -12000, script.charSet);
        const int      lineHeight = font.GetNominalBBox({}).Height(), blank = font.GetTextExtent(u" ").cx;
        // From 10 to 20.5 times the font's height, in 19 steps, which moves the breaks through the
        // words.
        for (int width = 120'000; width < 250'000; width += 7'000) {
            CStringArray     lines;
            std::vector<int> widths;
            WordWrapText(script.text, &font, lines, widths, {0, 0, width, 0});
            int widest = 0;
            for (size_t i = 0; i < lines.size(); ++i) {
                const bool isLast = i + 1 == lines.size();
                const int  shown  = font.GetTextExtent(lines[i]).cx;
                widest            = std::max(widest, shown);
                // The width told for a line includes the blank at which it was broken, though the
                // line's text does not. The last line has no such blank.
                EXPECT_NEAR(widths[i], shown + (isLast ? 0 : blank), 1);
                EXPECT_LE(widths[i], width);
                if (isLast)
                    continue;
                const CString next   = lines[i + 1].substr(0, lines[i + 1].find(u' '));
                // True where the next line is the last and has just one word. No blank follows
                // that word, so none may be counted when asking whether it would have fitted.
                const bool    ends   = i + 2 == lines.size() && next == lines[i + 1];
                const int     joined = font.GetTextExtent(lines[i] + u' ' + next).cx;
                // Wrapping must be greedy. At a width of 120'000, a joined line of 118'000 with a
                // blank of 3'000 comes to 121'000, so the word was right to move on; as the last
                // word of the text it would have had to stay.
                EXPECT_GT(joined + (ends ? 0 : blank), width - 1);
            }
            // The box wraps the text by the same rules, but its width is that of the widest line
            // without the trailing blanks.
            EXPECT_EQ(font.GetNominalBBox(script.text, nullptr, width).Size(),
                      CSize(widest, lineHeight * int(lines.size())));
            const int cut = font.GetTextExtent(font.ApplyEllipsis(script.text, width)).cx;
            EXPECT_LE(cut, width) << script.name;
            // Cutting may waste at most 2.5 font heights. This also needs every sentence to be
            // longer than that limit at the greatest width.
            EXPECT_GT(cut, width - 30'000) << script.name;
        }
    }
}

TEST(Scripts, DotsStandWhereTheLineEnds) {
    const CGDIFont font(u"DejaVu Sans", -30);
    const auto     page  = DrawPage({300, 60}, 1, [&](CRenderContext& on) {
        const CBrushSession ink(&on, RGB(0, 0, 0));
        const CFontSession  lettering(&on, font);
        // The Hebrew line is too long for the 250 pixels of the box. As it runs from right to
        // left, its end and therefore the dots belong at the left edge.
        on.TextOutW(CRect(20, 40, 270, 60), scripts[2].text, TextAlign::Ellipsis);
    });
    const auto     inked = [&](int left, int right) { // above the dots
        int count = 0;
        for (int y = 15; y < 34; ++y)
            for (int x = left; x < right; ++x)
                count += GreyAt(*page, x, y) < 128;
        return count;
    };
    // No letter may stand over the dots, while the 70 columns at the right must hold the beginning
    // of the sentence.
    EXPECT_EQ(inked(20, 20 + font.GetTextExtent(u"...").cx), 0);
    EXPECT_GT(inked(200, 270), 50);
}

TEST(Scripts, TurnedTextIsAlignedAlongItsBaseline) {
    const CSize size = CGDIFont(u"DejaVu Sans", -30).GetTextExtent(u"HHH");
    // One round draws the text, the other the box that TextOutBBox promises for it, and both have
    // to fill the same place.
    for (const bool measured : {false, true}) {
        const auto page = DrawPage({300, 300}, 1, [&](CRenderContext& on) {
            CGDIFont font(u"DejaVu Sans", -30);
            font.lfEscapement = 900;
            const CBrushSession ink(&on, RGB(0, 0, 0));
            const CFontSession  lettering(&on, font);
            if (measured)
                on.Rectangle(on.TextOutBBox(CPoint(150, 150), u"HHH", TextAlign::Right | TextAlign::Top));
            else
                on.TextOutW(CPoint(150, 150), u"HHH", TextAlign::Right | TextAlign::Top);
        });
        // Turned inside out, so that the first dark pixel sets all four sides.
        CRect      ink(300, 300, 0, 0);
        for (int y = 0; y < 300; ++y)
            for (int x = 0; x < 300; ++x)
                if (GreyAt(*page, x, y) < 128)
                    ink = {std::min<int>(ink.left, x), std::min<int>(ink.top, y),
                           std::max<int>(ink.right, x + 1), std::max<int>(ink.bottom, y + 1)};
        // It is read upwards and ends at the point, so all of it lies below and to the right.
        const CRect wanted(150, 150, 150 + size.cy, 150 + size.cx);
        CRect       both;
        both.UnionRect(ink, wanted);
        // The union equals the wanted box only if no ink lies outside it.
        EXPECT_EQ(both, wanted);
        // Letters may fall short by the blank beside the outer strokes, a measured box by no more
        // than rounding. A page without ink fails here, since its height stays at -300.
        EXPECT_NEAR(ink.Height(), size.cx, measured ? 1 : 7);
    }
}

} // namespace
