/*
 * Checks font matching, glyph measures, shaping and outlines, partly against fixed numbers and
 * partly against hb-shape, cairo and FreeType given the same input. `Font` describes a font,
 * `FontFace::Match` finds its face, `FontSize` adds scale, turn and made-up styles, and
 * `ShapeText` places the glyphs; `InkBox` and `Sheet` then reduce the outlines to a box or a grey
 * mask. The numbers depend on the installed fonts, chiefly Liberation and DejaVu, and one case
 * needs the hb-shape tool. Heights of -2048 recur because these faces have 2048 units per em,
 * which makes one unit one pixel.
 */
#include "platform/fonts/ShapeText.h"

#include "platform/base/Text.h"
#include "platform/common/Bands.h"
#include "platform/fonts/FontEngine.h"
#include "platform/fonts/TextOutline.h"
#include "platform/objects/Variant.h"
#include "platform/raster/Rasterizer.h"
#include "tests/support/Files.h"
#include "tests/support/Pictures.h"

#include <cairo.h>
#include <freetype/freetype.h>
#include <gtest/gtest.h>

#include <numeric>
#include <sys/resource.h>

using namespace TovixFonts;

namespace {

const CString latin = u"Waffle office, AVAST 123 éßç", arabic = u"السَّلَامُ عليكم ورحمة الله";

LOGFONTW Font(std::u16string_view name, int height, int weight = 0, bool italic = false) {
    LOGFONTW font{.lfHeight = height, .lfWeight = weight, .lfItalic = italic};
    // Copies 32 characters at most and adds no terminator; shorter names end in the zeros left by
    // the initializer.
    name.copy(font.lfFaceName, std::size(font.lfFaceName));
    return font;
}

struct Sheet {
    int               width, height;
    // Sized from `width` and `height`, so it has to be declared after them. `Sheet{900, 330}` thus
    // starts with a zeroed mask.
    std::vector<BYTE> mask = std::vector<BYTE>(size_t(width) * height);

    // The font is in hundredths of a pixel.
    void Write(const LOGFONTW& font, CPoint start, const CString& text) {
        T2DPolyPolyCurve glyphs;
        // The start is given in pixels and multiplied to match the font, so 10 becomes 1000; the
        // scale of 0.01 below brings both back.
        T2DOutlineTextScaled(font).GetOutlineApp(&glyphs, {100 * start.x, 100 * start.y}, text, nullptr,
                                                 nullptr, nullptr, false);
        Rasterizer rasterizer({0, 0, width, height});
        for (const auto& glyph : glyphs.curves)
            rasterizer.Add(*glyph, T2DLtScale(0.01));
        rasterizer.Render({0, 0, width, height}, mask.data(), width);
    }
};

CRect InkBox(const FontSize& size, const CString& text) {
    T2DPolyDblCurve outline;
    for (const GlyphPlace& glyph : ShapeText(size, text))
        size.Outline(glyph.glyph, {glyph.x, glyph.y}, {}, &outline);
    // Starts from the first curve's box, since an empty rectangle could pull the origin in. Text
    // without ink, such as a space, makes `at(0)` throw.
    T2DDblRect box = outline.curves.at(0).GetBBox();
    for (const T2DDblCurve& curve : outline.curves)
        box |= curve.GetBBox();
    return box.Round();
}

TEST(FontFace, StandsInForItsMetricTwinWithTheSameMeasures) {
    const FontFace::Ptr face = FontFace::Match(Font(u"Arial", 0));
    EXPECT_TRUE(face->family == u"Liberation Sans" && face->psName == u"LiberationSans");
    EXPECT_EQ(face->average, 904);
    EXPECT_EQ((std::vector{face->unitsPerEm, face->ascent, face->descent, face->lineGap, face->weight}),
              (std::vector{2048, 1854, 434, 67, 400}));
    EXPECT_EQ(face->Advance(face->Glyph('H')), 1479);
    // Measures of the face count y upwards from the baseline, unlike `InkBox`, where the same H
    // reaches from -1409 to 0.
    EXPECT_EQ(face->Box(face->Glyph('H')), CRect(168, 0, 1312, 1409));
    EXPECT_TRUE(FontFace::Match(Font(u"arial", 0, 700, true))->psName == u"LiberationSans-BoldItalic");

    EXPECT_EQ(FontFace::Family(u"Times New Roman").size(), 4u);
    EXPECT_EQ(FontFace::Family(u"Arial").at(0), face);
    EXPECT_FALSE(FontFace::Family(u"Helvetica").empty());
    EXPECT_TRUE(FontFace::Family(u"Nobody Has This").empty());
    LOGFONTW missing         = Font(u"Nobody Has This", 0);
    missing.lfPitchAndFamily = 1;
    EXPECT_TRUE(FontFace::Match(missing)->fixed);
}

TEST(FontFace, SymbolsHaveTwoCodesAndComeThroughTheSymbolEncoding) {
    const FontFace::Ptr plain = FontFace::Match(Font(u"DejaVu Sans", 0));
    FontSize            size(Font(u"Symbol", 0)); // as where no such face is installed
    size.face = LoadFace(ToUtf8(plain->file), 0, Symbols::Greek);
    // Symbol fonts repeat their codes in the private area from U+F000, so 0x70 and U+F070 are both
    // the p key, which shows π.
    for (const char32_t code : {U'p', U'\uF070'})
        EXPECT_EQ(size.face->Glyph(code), plain->Glyph(U'π'));
    // The text is looked up by code, not by meaning: U+00A5 is a yen sign in Unicode but infinity
    // in the Symbol encoding.
    EXPECT_EQ(ShapeText(size, u"\u00A5").at(0).glyph, plain->Glyph(U'∞'));
}

TEST(FontFace, SignsAreFoundByTheirCodesAndByWhatTheyAre) {
    const FontFace::Ptr greek = FontFace::Match(Font(u"Standard Symbols PS", 0));
    ASSERT_EQ(greek->family, u"Standard Symbols PS");
    // Glyph 0 means missing, so without this check the next comparison would also hold if neither
    // were found.
    EXPECT_NE(greek->Glyph('a'), 0u);
    EXPECT_EQ(greek->Glyph(U'α'), greek->Glyph('a'));
    EXPECT_EQ(greek->Glyph(U'∑'), greek->Glyph(0xE5));
    EXPECT_EQ(greek->Glyph(U'я'), 0u);
    const auto shaped = ShapeText(FontSize(Font(u"Standard Symbols PS", 0)), u"aα");
    EXPECT_EQ(shaped.at(0).glyph, shaped.at(1).glyph);
    EXPECT_EQ(shaped.at(0).advance, shaped.at(1).advance);
    EXPECT_EQ(FontFace::Match(Font(u"D050000L", 0))->Glyph(U'✂'),
              FontFace::Match(Font(u"D050000L", 0))->Glyph('"'));
}

TEST(FontFace, AFaceThatIsKnownForItsSignsNeedsNoCharacterSet) {
    for (const auto& [name, code] :
         {std::pair(u"Wingdings", U'l'), {u"MT Extra", U'l'}, {u"webdings", U'n'}}) {
        LOGFONTW font        = Font(name, 0);
        // 2 is `SYMBOL_CHARSET`. The glyph found with it is the measure for the ANSI, default and
        // Japanese sets tried below.
        font.lfCharSet       = 2;
        const uint32_t glyph = FontFace::Match(font)->Glyph(code);
        for (const BYTE charSet : {0, 1, 128})
            EXPECT_EQ((font.lfCharSet = charSet, FontFace::Match(font)->Glyph(code)), glyph);
    }
}

TEST(FontFace, WhatStandsInForAMissingFaceHasTheLettersOfItsCharacterSet) {
    LOGFONTW font  = Font(u"MS Mincho", 0);
    font.lfCharSet = 128;
    // 128 is the Japanese character set, so whatever replaces the missing face must contain this
    // kanji.
    EXPECT_NE(FontFace::Match(font)->Glyph(U'測'), 0u);
    font           = Font(u"Liberation Sans", 0);
    font.lfCharSet = 128;
    // A face that is installed wins over the character set, even one that does not suit it.
    EXPECT_EQ(FontFace::Match(font)->family, u"Liberation Sans");
}

// As where none of these faces is installed. 0 is drawn as an empty box.
TEST(FontFace, SignsOfMissingSymbolFacesAreNeverOtherLetters) {
    const FontFace::Ptr                                   plain   = FontFace::Match(Font(u"DejaVu Sans", 0));
    // Each row holds a face, a code and the sign expected for it; 0 stands for a code that must
    // stay without a glyph.
    const std::tuple<const char16_t*, char32_t, char32_t> cases[] = {
        {u"Webdings", 'n', U'●'},     {u"webdings", U'\uF034', U'▶'}, {u"Wingdings 2", 'P', U'✓'},
        {u"Wingdings 3", '}', U'▶'},  {u"MT Extra", '&', U'˙'},       {u"MT Extra", 'A', 0},
        {u"Nobody Has This", 'n', 0}, {u"Nobody Has This", ' ', ' '}, {u"Arial", 'n', 'n'}};
    for (const auto& [name, code, sign] : cases) {
        LOGFONTW font            = Font(name, 0);
        font.lfCharSet           = 2;
        const FontFace::Ptr face = FontFace::Match(font);
        const bool          own  = face->family == u"Liberation Sans";
        // Glyph numbers mean something only within one face. The expected sign is therefore looked
        // up in Liberation Sans where that was matched, as for Arial, and otherwise in DejaVu
        // Sans.
        EXPECT_EQ(face->Glyph(code), sign ? (own ? FontFace::Match(Font(name, 0)) : plain)->Glyph(sign) : 0)
            << ToUtf8(name) << " " << char(code);
    }
}

TEST(FontSize, HeightWidthAndTurn) {
    EXPECT_EQ(InkBox(FontSize(Font(u"Arial", -2048)), u"H"), CRect(168, -1409, 1312, 0));
    // A positive height is that of the cell, ascent plus descent, while a negative one is that of
    // the em. 1854 + 434 = 2288 therefore gives the same em of 2048.
    EXPECT_EQ(InkBox(FontSize(Font(u"Arial", 1854 + 434)), u"H"), CRect(168, -1409, 1312, 0));
    EXPECT_DOUBLE_EQ(FontSize(Font(u"Arial", 0)).y * 2048, 12000);
    LOGFONTW font = Font(u"Arial", -2048);
    // Half the average width of 904, so x is halved and y is not: 168 becomes 84 and 1312 becomes
    // 656.
    font.lfWidth  = 452;
    EXPECT_EQ(InkBox(FontSize(font), u"H"), CRect(84, -1409, 656, 0));
    // The angle is in tenths of a degree, so this is a quarter turn. A point (x, y) goes to (y,
    // -x): x from 84 to 656 becomes y from -656 to -84.
    font.lfEscapement = 900; // upwards
    EXPECT_EQ(InkBox(FontSize(font), u"H"), CRect(-1409, -656, 0, -84));
}

TEST(FontSize, AMissingStyleIsMadeUp) {
    FontSize size(Font(u"Arial", -2048, 700, true));
    // The bold italic face is installed, so nothing may be added to it.
    EXPECT_TRUE(size.bolden == 0 && size.slant == 0);
    size        = FontSize(Font(u"Arial", -2048));
    size.bolden = 80;
    // Emboldening widens both ink and advance: the second H starts at 1479 + 80, and its right
    // edge lies 1312 + 80 further on.
    EXPECT_EQ(InkBox(size, u"HH"), CRect(168, -1409, 1479 + 80 + 1312 + 80, 0));
    size.slant = 0.2;
    // The slant shifts the top of the H by 0.2 * 1409 = 281.8, rounded to 282.
    EXPECT_EQ(InkBox(size, u"H").right, 1312 + 80 + 282);
}

TEST(ShapeText, GlyphsClustersAndAdvancesAreThoseOfTheShapingTool) {
    for (const CString& text : {latin, arabic, CString(u"e\u0301\u0323 x\u00ADy fi")}) {
        const FontSize         size(Font(u"DejaVu Sans", -2048));
        const test::TempFolder folder;
        const std::string      bytes = ToUtf8(text);
        test::WriteFile(folder.Path("text"), std::vector<BYTE>(bytes.begin(), bytes.end()));
        // Kerning and optional ligatures are switched off in the tool, because `ShapeText` is
        // expected to leave them out; joining of Arabic letters stays on.
        const test::Outcome tool =
            test::Run("hb-shape --no-glyph-names --features=-kern,-liga,-clig,-calt,-dlig --text-file=" +
                      folder.Path("text") + " '" + ToUtf8(size.face->file) + "'");
        std::string ours;
        double      pen = 0;
        for (const GlyphPlace& glyph : ShapeText(size, text)) {
            // Rebuilds the tool's own notation, glyph=cluster@dx,dy+advance. The tool counts
            // characters and `unit` counts UTF-16 units, which agree because no text here has
            // surrogate pairs.
            ours += FormatA("%s%d=%d", ours.empty() ? "[" : "|", int(glyph.glyph), glyph.unit);
            // The tool leaves a zero offset out and counts y upwards, hence the condition and the
            // minus sign.
            if (glyph.x != pen || glyph.y != 0)
                ours += FormatA("@%d,%d", int(glyph.x - pen), int(-glyph.y));
            ours += FormatA("+%d", int(glyph.advance));
            pen += glyph.advance;
        }
        EXPECT_EQ(ours + "]\n", tool.output);
    }
}

TEST(ShapeText, RunsComeInDrawingOrderAndTakeTheGivenWidths) {
    const FontSize                   size(Font(u"DejaVu Sans", -1000));
    // One width per UTF-16 unit. The emoji takes two, 300 + 7, b moves the pen back by 50, and c
    // and d, which have none, fall back to their natural advance.
    const CDWordArray                widths{100, 200, 300, 7, 400, 500, 600, DWORD(-50)};
    std::vector<std::pair<int, int>> places;
    for (const GlyphPlace& glyph : ShapeText(size, u"aא\U0001F600ב12bcd", {}, widths))
        places.emplace_back(glyph.unit, RoundHalfUp(glyph.x));
    const int c = RoundHalfUp(size.Advance(size.face->Glyph('c')));
    // The Hebrew part runs right to left, but its digits keep their order: 1 and 2 come first at
    // 100 and 600, then ב at 1200, the emoji at 1600 and א at 1600 + 307 = 1907. After its 200, b
    // stands at 2107 and c at 2057.
    EXPECT_EQ(places, (decltype(places){{0, 0},
                                        {5, 100},
                                        {6, 600},
                                        {4, 1200},
                                        {2, 1600},
                                        {1, 1907},
                                        {7, 2107},
                                        {8, 2057},
                                        {9, 2057 + c}}));

    const WORD given[] = {40, 41};
    // When glyph numbers are given, the text is not shaped; the second glyph follows the first by
    // `widths[0]`.
    EXPECT_EQ(ShapeText(size, u"unread", given, widths).at(1).x, 100);
}

TEST(ShapeText, NaturalWidthsDoNotDrift) {
    const FontSize    size(Font(u"Arial", -13));
    const CString     text(100, u'i');
    const CDWordArray widths = NaturalWidths(size, text);
    // The sum is rounded, not the single widths: 100 * 2.888 gives 289, whereas rounding each to 3
    // would give 300.
    EXPECT_EQ(std::accumulate(widths.begin(), widths.end(), 0), 289); // 2.888 each
    EXPECT_EQ(NaturalWidths(FontSize(Font(u"DejaVu Sans", -13)), u"e\u0301\u0323"), (CDWordArray{8, 0, 0}));

    // Vowel signs: one that takes room, and one that stands before its letter
    const FontSize    hindi(Font(u"Lohit Devanagari", -1000));
    const CDWordArray syllables = NaturalWidths(hindi, u"याकि"), letter = NaturalWidths(hindi, u"य");
    EXPECT_EQ(syllables[0], letter[0]);
    EXPECT_GT(syllables[1], 100u);
    // This vowel sign is drawn before the letter at unit 2 although it follows it in the text, and
    // its own unit gets no width.
    EXPECT_EQ(syllables[3], 0u);
}

TEST(TextOutline, LeavesTheInkThatCairoLeaves) {
    Sheet ours{1200, 120}, theirs{1200, 120};
    ours.Write(Font(u"Liberation Serif", -8000), {10, 80}, latin);

    // cairo draws straight into the mask. This works because the row length of 1200 is a multiple
    // of four, as cairo requires for this format.
    cairo_surface_t* surface =
        cairo_image_surface_create_for_data(theirs.mask.data(), CAIRO_FORMAT_A8, 1200, 120, 1200);
    cairo_t*              context = cairo_create(surface);
    cairo_font_options_t* options = cairo_font_options_create();
    // Hinting would move cairo's outlines and advances to the pixel grid, while ours are left
    // unhinted.
    cairo_font_options_set_hint_style(options, CAIRO_HINT_STYLE_NONE);
    cairo_font_options_set_hint_metrics(options, CAIRO_HINT_METRICS_OFF);
    cairo_set_font_options(context, options);
    cairo_select_font_face(context, "Liberation Serif", CAIRO_FONT_SLANT_NORMAL, CAIRO_FONT_WEIGHT_NORMAL);
    cairo_set_font_size(context, 80);
    cairo_move_to(context, 10, 80);
    cairo_text_path(context, ToUtf8(latin).c_str());
    cairo_fill(context);
    cairo_font_options_destroy(options);
    cairo_destroy(context);
    // Has to come before the mask is read, since cairo may hold drawing back until the surface is
    // flushed or finished.
    cairo_surface_destroy(surface);

    double ink = 0, difference = 0;
    for (size_t i = 0; i < ours.mask.size(); ++i) {
        ink += theirs.mask[i];
        difference += std::abs(ours.mask[i] - theirs.mask[i]);
    }
    // The two rasterizers round edges differently, so the summed difference may reach 2% of
    // cairo's ink.
    EXPECT_LT(difference, 0.02 * ink);
}

TEST(TextOutline, PolygonsStandUpright) {
    T2DTextOutline maker;
    T2DOutline     outline;
    // Without a selected font there is no outline, and the call says so. A lone space below is
    // reported the same way.
    EXPECT_FALSE(maker.GetOutline(&outline, u"H", nullptr, 4));
    maker.SelectFont(Font(u"Arial", -2048));
    EXPECT_FALSE(maker.GetOutline(&outline, u" ", nullptr, 4));
    EXPECT_TRUE(maker.GetOutline(&outline, u"H H", nullptr, 4));
    EXPECT_EQ(outline.GetSize(), 2);
    // Here y grows upwards, so the box starts at 0. Its right edge is the advance of H, 1479, plus
    // that of the space, 569, plus the ink of the second H, 1312.
    EXPECT_EQ(outline.GetBBox(), CRect(168, 0, 1479 + 569 + 1312, 1409));
}

TEST(FontsThreads, ManyThreadsWriteTheSameSheet) {
    std::vector<Sheet> sheets(4, Sheet{900, 330});
    // Each thread has its own sheet, so only what lies behind the font calls is shared. As all
    // write the same texts in the same order, any difference between the masks points to that.
    ParallelFor(4, [&](int i) {
        sheets[i].Write(Font(u"Times New Roman", -6000), {10, 60}, latin);
        sheets[i].Write(Font(u"DejaVu Sans", -6000), {10, 140}, arabic);
        sheets[i].Write(Font(u"DejaVu Sans", -5000), {10, 220}, u"Room (غرفة رقم 12) שלום");
        sheets[i].Write(Font(u"DejaVu Math TeX Gyre", -6000, 700, true), {10, 300}, u"Bold, slanted: Wag 38");
    });
    test::Show({TovixPixels::Layout::Grey8, 900, 330, sheets[0].mask.data(), 900}, "text-outlines");
    for (const Sheet& sheet : sheets)
        EXPECT_TRUE(sheet.mask == sheets[0].mask);
}

TEST(FontsHostile, BrokenTextAndDescriptionsStillDraw) {
    // Empty text, lone surrogates, a zero and line breaks among direction marks, embeddings nested
    // deeper than the 125 levels Unicode allows, and 300 accents without a letter.
    const CString texts[] = {u"",
                             {0xD800},
                             {0xDC00, 0xD800, 'a', 0xDBFF},
                             {0, '\n', 0x202E, 'a', 0x2067, 0x5D0, '\n', ')'},
                             CString(300, 0x202B),
                             CString(300, 0x301)};
    for (const int number : {INT32_MIN, INT32_MAX, -1, 0}) {
        LOGFONTW font{number, number, number, number, number, 255, 255, 255, BYTE(number == 0 ? 2 : 255),
                      255,    255,    255,    255};
        // All 32 characters are lone high surrogates and no terminator follows, so the name must
        // not be read past its array.
        std::ranges::fill(font.lfFaceName, char16_t(0xD800 + (number & 1))); // and no end
        LOGFONTW read;
        LOGFONTW ended       = font;
        // The variant is expected to return the name cut to 31 characters and a terminator.
        ended.lfFaceName[31] = 0;
        EXPECT_TRUE(CVariant(font).To(read) && read == ended);

        const CWordArray  glyphs{0xFFFF, 0, 40};
        // Shorter than the glyphs and most of the texts, and at both ends of the signed range.
        const CDWordArray widths{0x80000000, 0x7FFFFFFF};
        T2DPolyPolyCurve  out;
        for (const CString& text : texts) {
            // Broken text still has to yield exactly one width per unit, because callers index the
            // widths by unit.
            EXPECT_EQ(NaturalWidths(FontSize(font), text).size(), text.size());
            T2DOutlineTextScaled(font).GetOutlineApp(
                &out, {number, number}, text, text.empty() ? &glyphs : nullptr, &widths, nullptr, false);
        }
        EXPECT_FALSE(out.IsEmpty());
    }
}

} // namespace

TEST(FontFace, KerningPairsAreThoseThatFreeTypeFinds) {
    const auto face = FontFace::Match(Font(u"Liberation Sans", -100));
    FT_Library library;
    FT_Face    peer;
    ASSERT_EQ(FT_Init_FreeType(&library), 0);
    ASSERT_EQ(FT_New_Face(library, ToUtf8(face->file).c_str(), 0, &peer), 0);
    for (char32_t first = '!'; first <= '~'; ++first)
        for (char32_t second = '!'; second <= '~'; ++second) {
            FT_Vector pair;
            // Unscaled values are in font units, like those of `Kerning`, and need no size set on
            // the FreeType face.
            FT_Get_Kerning(peer, face->Glyph(first), face->Glyph(second), FT_KERNING_UNSCALED, &pair);
            ASSERT_EQ(face->Kerning(first, second), pair.x) << char(first) << char(second);
        }
    FT_Done_FreeType(library);
    // Guards the loop above, which would also pass if both sides found no kerning at all.
    EXPECT_EQ(face->Kerning('A', 'V'), -152);
}

TEST(FontFace, AFileThatCannotBeOpenedForAMomentIsNotReplacedForEver) {
    // Has to come before the limit is lowered, as reading the list opens files itself.
    FontFace::Match(Font(u"Arial", 0)); // the list of fonts
    rlimit usual{};
    ASSERT_EQ(getrlimit(RLIMIT_NOFILE, &usual), 0);
    const LOGFONTW wanted = Font(u"Liberation Mono", 0, 700, true);
    // Only the soft limit drops to 0. With the hard limit kept, the process may raise it again
    // afterwards.
    const rlimit   none{0, usual.rlim_max};
    ASSERT_EQ(setrlimit(RLIMIT_NOFILE, &none), 0);
    try {
        FontFace::Match(wanted);
    } catch (const std::bad_alloc&) {
    }
    setrlimit(RLIMIT_NOFILE, &usual);
    EXPECT_TRUE(FontFace::Match(wanted)->psName == u"LiberationMono-BoldItalic");
}

TEST(FontFace, AMissingSymbolFaceIsReadByItsOwnCodes) {
    const auto match = [](std::u16string_view name) {
        LOGFONTW font  = Font(name, -100);
        font.lfCharSet = 2;
        return FontFace::Match(font);
    };
    const auto dingbats = match(u"Wingdings"), other = match(u"No such symbols");
    for (const auto& [code, sign] : {std::pair(U'l', U'●'), {U'n', U'■'}, {U'q', U'❑'}, {0xF0FC, U'✓'}}) {
        EXPECT_EQ(dingbats->Glyph(code), dingbats->Glyph(sign));
        // The comparison above would also hold if both codes led to the missing glyph 0.
        EXPECT_NE(dingbats->Glyph(code), 0u);
    }
    // A symbol face of unknown name must not be taken for Symbol, in whose encoding l is λ.
    EXPECT_NE(other->Glyph('l'), other->Glyph(U'λ'));
}
