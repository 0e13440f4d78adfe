/*
 * Tests how fonts measure text, wrap and shorten it, and how a compositor splits wanted advances
 * into spacings and adjustments. Nearly all expected values are sums of the few font units defined
 * below, which hold because the shared font has as many logical units as its em square. They
 * depend on DejaVu Sans being installed; with a substitute font the numbers would not match.
 */
#include "tests/support/Recorder.h"

using namespace test;

namespace {

// At this height a logical unit is a unit of the font file, whose tables hold the numbers below.
const CGDIFont sans(u"DejaVu Sans", -2048);
constexpr int  ascent = 1901, descent = 483;
constexpr int  widthOfH = 1540, widthOfI = 569, widthOfSpace = 651, widthOfDot = 651;

TEST(Font, MeasuresAreThoseOfTheFontFileAtAnySize) {
    EXPECT_EQ(sans.GetNominalBBox(u"Hi"), CRect(0, -ascent, widthOfH + widthOfI, descent));
    // The height is 100 times 2048, so each measure must be exactly 100 times as large, with no
    // rounding on the way.
    EXPECT_EQ(CGDIFont(u"DejaVu Sans", -204800).GetTextExtent(u"Hi"),
              CSize(100 * (widthOfH + widthOfI), 100 * (ascent + descent)));
    // A positive height is that of the whole cell, ascent plus descent, while a negative one is
    // that of the em. So 2384 here gives the same font as -2048.
    EXPECT_EQ(CGDIFont(u"DejaVu Sans", ascent + descent).GetTextExtent(u"H").cx, widthOfH);

    CDWordArray advances;
    EXPECT_TRUE(sans.GetWidths(&advances, u"H i"));
    EXPECT_EQ(advances, (CDWordArray{widthOfH, widthOfSpace, widthOfI}));

    const CWordArray glyphs{WORD(sans.GetGlyphID(u'i')), WORD(sans.GetGlyphID(u'H'))};
    EXPECT_TRUE(sans.GetWidths(advances, glyphs));
    EXPECT_EQ(advances, (CDWordArray{widthOfI, widthOfH}));
    // When glyphs are given they are measured and the text is not.
    EXPECT_EQ(sans.GetNominalBBox(u"ignored", &glyphs).right, widthOfH + widthOfI);
    EXPECT_FALSE(sans.GetWidths(advances, {}));
    // Glyph 0 stands for a character that the font lacks.
    EXPECT_EQ(sans.GetGlyphID(u'\u4E00'), 0);

    ABC parts;
    EXPECT_TRUE(sans.GetCharABCWidthsW(u'H', u'H', &parts));
    // The space before, the ink and the space after add up to the advance: 201 + 1138 + 201 =
    // 1540.
    EXPECT_EQ(std::tuple(parts.abcA, parts.abcB, parts.abcC), std::tuple(201, 1138u, 201));
    EXPECT_EQ(sans.GetFontWidth(-2048), 1038);
}

TEST(Font, ItsDeviceContextMeasuresAtMost1024High) {
    // Fonts above 1024 are measured at 1024 and scaled up, so the scale is the height divided by
    // 1024, as in 3000 / 1024 = 2.9296875. The sign of the height is kept. One unit of rounding in
    // the small font grows with the scale, hence the tolerance below.
    for (const auto& [height, scale] : {std::pair{-1024, 1.0}, {2048, 2.0}, {-3000, 2.9296875}}) {
        CGDIFont font;
        font.CreatePointFont(height, u"DejaVu Sans");
        CGDIFontDC dc(font);
        EXPECT_EQ(dc.GetScale(), scale);
        EXPECT_EQ(dc.State().font->lfHeight, height < 0 ? -1024 : 1024);
        EXPECT_NEAR(CGDIFont(dc.State().font.get()).GetTextExtent(u"Hi").cx * scale,
                    CGDIFont(u"DejaVu Sans", height).GetTextExtent(u"Hi").cx, scale);
    }
}

TEST(Font, AWrappedBoxGrowsUpwards) {
    // "HH HH" is 6811 wide and the limit 4620, so each word gets its own line. The bottom stays at
    // the descent and the top rises to 483 - 3 * 2384 = -6669.
    const CRect box = sans.GetNominalBBox(u"HH HH HH", nullptr, 3 * widthOfH);
    EXPECT_EQ(box, CRect(0, descent - 3 * (ascent + descent), 2 * widthOfH, descent));
}

TEST(Font, TheApproximateBoxHoldsTheInk) {
    const CPoint      origin(10, 20);
    const CDWordArray advances{2000, 3000, 4000, 5000};
    const CRect       ink = sans.GetBBox(origin, u"HH  ", nullptr, &advances, false);
    // The second H starts at 2000 and its ink ends 201 + 1138 = 1339 further on. The spaces after
    // it have no ink, so their advances don't count.
    EXPECT_EQ(ink, CRect(10, 20 - 1493 - 1, 10 + 2000 + 1339, 20));
    EXPECT_EQ(sans.GetBBox(origin, u"", nullptr, nullptr, false), CRect(origin, origin));

    const CRect approximate = sans.GetApproxBBox(origin, u"HH  ", nullptr, &advances, false);
    CRect       both;
    both.UnionRect(approximate, ink);
    // A union equals one of its parts only if that part contains the other.
    EXPECT_EQ(both, approximate);
    // The last letter now starts after the advances 3000 and 4000 as well, so the right side moves
    // by 7000.
    EXPECT_EQ(sans.GetApproxBBox(origin, u"HH H", nullptr, &advances, false).right, approximate.right + 7000);
}

TEST(Font, AnsiTextLosesWhatItsCodePageLacks) {
    EXPECT_EQ(sans.ThroughCodePage(u"é€λ"), u"é€?");
    // The charset 161 is Greek, whose code page has the lambda but no Cyrillic letters.
    EXPECT_EQ(CGDIFont(u"DejaVu Sans", 1, 161).ThroughCodePage(u"λж"), u"λ?");
    EXPECT_EQ(sans.GetTextExtent(u"Ж", true), sans.GetTextExtent(u"?"));
}

TEST(Font, TextsAndPathsAreShortened) {
    constexpr int dots = 3 * widthOfDot;
    EXPECT_EQ(sans.ApplyEllipsis(u"HHHHHH", 6 * widthOfH), u"HHHHHH");
    // Three letters and the dots would fill this width exactly, yet only two are kept. With room
    // for just one letter and the dots, the result is empty and not bare dots.
    EXPECT_EQ(sans.ApplyEllipsis(u"HHHHHH", 3 * widthOfH + dots), u"HH...");
    EXPECT_EQ(sans.ApplyEllipsis(u"HHHHHH", widthOfH + dots), u"");

    const CString path  = u"C:\\Pictures\\" + CString(400, u'x') + u"\\cat.png";
    const int     width = sans.GetTextExtent(u"C:\\Pictures\\...\\cat.png").cx;
    const CString cut   = sans.ApplyPathEllipsis(path, width);
    EXPECT_TRUE(cut.ends_with(u"cat.png") && cut.find(u"...") != CString::npos);
    EXPECT_LE(sans.GetTextExtent(cut).cx, width);
}

TEST(WordWrap, BreaksAtSpacesOnly) {
    constexpr int word = widthOfH + widthOfSpace;
    // A line that breaks at a space includes that space in its width, and so needs room for it: "H
    // H H" in the width of "H H" puts only "H" on the first line. The last line has no such space.
    // A word wider than the limit is not split but starts a new line, even if this leaves an empty
    // one before it.
    const struct {
        CString          text;
        int              width;
        CStringArray     lines;
        std::vector<int> widths;
    } cases[] = {{u"   ", 5000, {}, {}},
                 {u"  H   H ", word + widthOfH, {u"H H"}, {word + widthOfH}},
                 {u"H H", word + widthOfH - 1, {u"H", u"H"}, {word, widthOfH}},
                 {u"H H H", word + widthOfH, {u"H", u"H H"}, {word, word + widthOfH}},
                 {u"HHH H", 2 * widthOfH, {u"", u"HHH", u"H"}, {0, 2 * widthOfH + word, widthOfH}},
                 {u"H HHH H", word, {u"H", u"HHH", u"H"}, {word, 2 * widthOfH + word, widthOfH}}};
    for (const auto& expected : cases) {
        // The old contents must be gone afterwards, even when the text gives no lines.
        CStringArray     lines{u"old"};
        std::vector<int> widths{1};
        WordWrapText(expected.text, &sans, lines, widths, {100, 0, 100 + expected.width, 0});
        EXPECT_EQ(lines, expected.lines);
        EXPECT_EQ(widths, expected.widths);
    }
    EXPECT_EQ(sans.GetNominalBBox(u"H H H", nullptr, word + widthOfH).Width(), word + widthOfH);
    // A word that can't be broken makes the box wider than its limit.
    EXPECT_EQ(sans.GetNominalBBox(u"H HHH", nullptr, word).Width(), 3 * widthOfH);
}

// Records the compositor's calls in order: c and w for the spacings, brackets for text, and plain
// numbers for adjustments.
class Composed : public CTextAttributeCompositor {
public:
    std::string log;

private:
    void SetCharSpacing(int spacing) override { log += "c" + std::to_string(spacing) + ' '; }
    void SetWordSpacing(int spacing) override { log += "w" + std::to_string(spacing) + ' '; }
    void TextOutW(const CString& text) override { log += '[' + std::string(text.begin(), text.end()) + "] "; }

    void TextOutEx(const CString& text, const CDWordArray& adjustments) override {
        TextOutW(text);
        // Adjustments are stored unsigned, and the cast brings back negative ones such as -7.
        for (const DWORD adjustment : adjustments)
            log += std::to_string(int(adjustment)) + ' ';
    }
};

TEST(TextAttributeCompositor, KernedAdvancesNeedNoAdjustment) {
    const CString text = u"AVATAR";
    CDWordArray   wanted;
    sans.GetWidths(&wanted, text);
    // Each letter but the last is moved by the kerning with its right neighbour. With kerning
    // switched on this is what the compositor expects, so nothing is left to adjust.
    for (size_t i = 0; i + 1 < text.size(); ++i)
        wanted[i] += sans.GetKerning(text[i], text[i + 1]);
    for (const bool kerning : {true, false}) {
        Composed composed;
        composed.SetFont(&sans);
        composed.SetKerning(kerning);
        composed.Process(text, wanted);
        EXPECT_EQ(composed.log == "c0 [AVATAR] ", kerning) << composed.log;
    }
}

TEST(TextAttributeCompositor, SpacingsTakeWhatIsCommonAndAdjustmentsTheRest) {
    // Deltas are added to the natural widths. In the second case 20 is common to all letters and
    // the spaces have 50 more, hence c20 and w50. A deviation of 7 is written out at an accuracy
    // of 5 and dropped at 7. With deltasOnly, spacings aren't used at all.
    const struct {
        CString          text;
        std::vector<int> deltas;
        int              accuracy;
        bool             deltasOnly;
        std::string      log;
    } cases[] = {{u"Hi H", {0, 0, 0, 0}, 0, false, "c0 [Hi H] "},
                 {u"Hi H i", {20, 20, 70, 20, 70, 20}, 0, false, "c20 w50 [Hi H i] "},
                 {u"H i", {0, 30, 0}, 0, false, "c0 w30 [H i] "},
                 {u"HiHi", {0, 0, -7, 0}, 5, false, "c0 [HiHi] 0 0 -7 0 "},
                 {u"HiHi", {0, 0, -7, 0}, 7, false, "c0 [HiHi] "},
                 {u"HHii", {5, 5, 9, 9}, 0, false, "c5 [HH] c9 [ii] "},
                 {u"H H H H H", {0, 4, 0, 4, 0, 8, 0, 8, 0}, 0, false, "c0 w4 [H H H] w8 [ H H] "},
                 {u"Hi", {20, 3}, 5, true, "[Hi] 20 0 "}};
    for (const auto& [text, deltas, accuracy, deltasOnly, log] : cases) {
        CDWordArray wanted;
        sans.GetWidths(&wanted, text);
        for (size_t i = 0; i < wanted.size(); ++i)
            wanted[i] += deltas[i];

        Composed composed;
        composed.SetFont(&sans);
        composed.SetAccuracy(accuracy);
        composed.SetDeltasOnly(deltasOnly);
        composed.Process(text, wanted);
        EXPECT_EQ(composed.log, log);
    }

    // No font is set, and one advance is given for two letters. Nothing may be output, and exactly
    // one mistake must be reported.
    Mistakes mistakes;
    Composed composed;
    composed.Process(u"Hi", {1});
    EXPECT_EQ(composed.log, "");
    EXPECT_EQ(mistakes.count, 1);
}

} // namespace
