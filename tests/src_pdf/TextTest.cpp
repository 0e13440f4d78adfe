/*
 * Checks that text arrives in a PDF looking right, readable as text, and with its fonts embedded
 * as the settings ask. A test changes the settings first, then publishes a page through a render
 * context or as a recorded tree; Look, Ask and Source then speak of the latest publication. The
 * picture is compared with the same drawing made directly, while pdffonts and pdftotext tell what
 * is inside. Tests that depend on which fonts the system has are run again in a process of their
 * own, under a font configuration written beforehand.
 */
#include "platform/base/Resources.h"
#include "platform/common/Bands.h"
#include "platform/fonts/EmbeddedFont.h"
#include "src/devices/BitmapRC.h"
#include "src/fills/meshes/WarpMesh.h"
#include "src/lines/LineStyleSolid.h"
#include "src/render/DrawingSessions.h"
#include "src/winmetafile/EnhMetafile.h"
#include "src/winmetafile/Metafile.h"
#include "tests/src_pdf/Publication.h"
#include "tests/support/Pictures.h"

#include <atomic>
#include <cstdlib>
#include <fstream>
#include <regex>
#include <thread>
#include <unistd.h>

namespace {

using namespace test;
using testing::AllOf;
using testing::HasSubstr;
using testing::Not;
using namespace std::string_view_literals;

struct PdfText : Publication {
    // y counts points and becomes thousandths here, while the font's height is given in
    // thousandths already. The left edge is fixed at 20 points, so callers stack their lines by y
    // alone.
    static void Write(CRenderContext& context, const CGDIFont& face, int y, const CString& text) {
        const CBrushSession brush(&context, *CGDIBrush::GetStockBlack());
        const CFontSession  font(&context, face);
        context.TextOutW(CPoint(20'000, y * 1000), text);
    }

    // An installed Type 1 font, whose twin in OpenType is installed too, as one that nobody has
    static std::vector<BYTE> Renamed(const std::string& font, const std::string& name) {
        const auto        bytes = ReadFile("/usr/share/fonts/type1/urw-base35/" + font + ".t1");
        const std::string file(bytes.begin(), bytes.end());
        // The clear text of a Type 1 font ends at this word and encrypted bytes follow, so names
        // are replaced in front of it and the rest is appended untouched. For a file without the
        // word, the second substr would throw.
        const size_t      secret = file.find("eexec");
        std::string       head   = std::regex_replace(file.substr(0, secret), std::regex(font), name);
        // The replacement above reaches the PostScript name. The full and family names can be
        // spelled otherwise, such as Nimbus Roman for NimbusRoman-Regular, so they need a pattern
        // of their own.
        head = std::regex_replace(head, std::regex(R"((/F(ull|amily)Name )\([^)]*\))"), "$1(" + name + ")") +
               file.substr(secret);
        return {head.begin(), head.end()};
    }

    // For what a process reads only once. False: this one has had the test run by another.
    static bool RunsAlone(const std::string& environment) {
        // The variable marks the child, which goes on with the test. Without it the child would
        // start a child in turn, and so on without end.
        if (getenv("TOVIX_TEST_ALONE"))
            return true;
        const testing::TestInfo& test = *testing::UnitTest::GetInstance()->current_test_info();
        // The program starts itself again through its own pid, since /proc/self would mean
        // whichever process looks it up. The filter picks this one test, and the closing line of
        // gtest proves that it ran and passed.
        const Outcome            outcome =
            test::Run(FormatA("TOVIX_TEST_ALONE=1 %s /proc/%d/exe --gtest_filter=%s.%s", environment,
                              getpid(), test.test_suite_name(), test.name()));
        EXPECT_THAT(outcome.output, HasSubstr("[  PASSED  ] 1 test"));
        return false;
    }
};

TEST_F(PdfText, LooksAsOnTheScreenAndReadsBack) {
    settings.embedFonts         = true;
    settings.excludeCommonFonts = false;
    Drawing page([](CRenderContext& context) {
        // As in a LOGFONT, a negative height measures the em of the letters and a positive one the
        // whole cell; the page has both. wide is copied before its width is set, so sans keeps its
        // proportions.
        CGDIFont sans(u"DejaVu Sans", -20'000), serif(u"Nimbus Roman", 26'000), wide = sans;
        wide.lfWidth      = 18'000;
        serif.lfStrikeOut = true;
        Write(context, sans, 30, u"Latin (é) Ελληνικά Кириллица  ");
        Write(context, serif, 60, u"Compact fonts – “quoted”");
        Write(context, wide, 90, u"Wide q\u0323\u0301 שלום");
        Write(context, CGDIFont(u"Standard Symbols PS", -20'000, 2), 120, u"ab\uF067");
        {
            const CBrushSession brush(&context, CGDIBrush(RGB(200, 0, 0)));
            const CFontSession  font(&context, sans);
            const CWordArray    glyphs{WORD(sans.GetGlyphID('G')), WORD(sans.GetGlyphID('l')),
                                    WORD(sans.GetGlyphID('y'))};
            // The glyphs come with question marks for text, so the Gly that is read back below has
            // to be found by way of the glyphs. The advances place them at 20, 36 and 43 points.
            context.TextOutW({20'000, 150'000}, u"???", &glyphs, {16'000, 7000, 12'000}, nullptr, 0, false);
            context.TextOutW({120'000, 150'000}, u"spaced", CDWordArray(6, 30'000), nullptr, 0, false);
            const CPenSession pen(&context, CGDIPen(RGB(0, 0, 200), 700));
            context.TextOutW(CPoint(320'000, 150'000), u"Pen");
        }
        const CTransformSession turned(&context, T2DLtScale(-1.5, 1) + T2DLtRotate(1500) +
                                                     T2DLtTranslate(300'000, 200'000));
        Write(context, sans, 0, u"Mirrored");
    });
    Publish(page);
    Show(*Look(), "pdf-text");
    EXPECT_LE(WrongPixels(*Look(), *page.DrawInContext()), 0.05);
    EXPECT_LE(WrongPixels(*Ghostscript(path, 72, 1, 8), *page.DrawInContext()), 0.05);
    EXPECT_THAT(Ask("pdftotext -raw %s -"), AllOf(HasSubstr("Latin (é) Ελληνικά Кириллица"),
                                                  HasSubstr("Compact fonts – “quoted”"), HasSubstr("Gly")));
    // The plus sign ends the tag of a subset. The three words at the end say that the font is
    // embedded, is a subset, and has a map back to Unicode, on which copying relies.
    EXPECT_THAT(Ask("pdffonts %s"),
                AllOf(HasSubstr("+DejaVuSans CID TrueType Identity-H yes yes yes"),
                      HasSubstr("+NimbusRoman-Regular CID Type 0C Identity-H yes yes yes")));
    EXPECT_TRUE(warnings.empty());

    settings.convertTextToOutlines = true;
    Publish(page);
    EXPECT_THAT(Source(), Not(HasSubstr("/Font")));
}

TEST_F(PdfText, BlanksToWriteOnKeepTheirLine) {
    CGDIFont underlined(u"DejaVu Sans", -40'000), struck = underlined;
    underlined.lfUnderline = struck.lfStrikeOut = true;
    // Blanks have no ink of their own, so the underline and the strike-out are what the comparison
    // sees.
    const CString blanks(20, u' ');
    Drawing       page([&](CRenderContext& context) {
        Write(context, underlined, 50, blanks);
        Write(context, struck, 100, blanks);
    });
    Publish(page);
    const auto direct = page.DrawInContext(); // a missing thin line shows from this side
    EXPECT_LE(WrongPixels(*direct, *Look()), 0.05);

    PublishTree([&](IRenderTarget& target) {
        const CGDIBrush black(RGB(0, 0, 0));
        target.DrawTextPos({20'000, 50'000}, blanks, {}, &black, nullptr, &underlined, nullptr, 0, false);
        target.DrawTextPos({20'000, 100'000}, blanks, {}, &black, nullptr, &struck, nullptr, 0, false);
    });
    EXPECT_LE(WrongPixels(*direct, *Look()), 0.05);
}

TEST_F(PdfText, MixedDirectionsAndJoinedLettersCopyOutWhole) {
    settings.embedFonts           = true;
    settings.excludeCommonFonts   = false;
    // Arabic and Hebrew run from the right, Arabic letters join, and the last line has letters
    // that fonts like to join as well as accents that are characters of their own. They must come
    // back in reading order and as the same characters.
    constexpr const char* lines[] = {"The word العربية is Arabic.",
                                     "المدينة الكبيرة",
                                     "Łódź, Αθήνα и Київ",
                                     "שלום",
                                     "हिन्दी में क्षेत्र", // which the font lacks
                                     "office e\u0301te\u0301"};
    Publish([&](CRenderContext& context) {
        for (int y = 30; const char* line : lines)
            Write(context, CGDIFont(u"DejaVu Sans", -20'000), std::exchange(y, y + 30), FromUtf8(line));
    });
    // Poppler marks the directions, and counts a blank between two to either.
    const auto pack = [](const std::string& text) {
        // Direction marks and blanks are stripped from both sides of the comparison, which
        // therefore checks the letters and their order but not the spacing.
        return std::regex_replace(text, std::regex("\u202A|\u202B|\u202C|\\s"), "");
    };
    const std::string text = pack(Ask("pdftotext -layout %s -"));
    for (const char* line : lines)
        EXPECT_THAT(text, HasSubstr(pack(line)));

    Publish([&](CRenderContext& context) { // whose vowel signs hang below their letters
        Write(context, CGDIFont(u"Lohit Devanagari", -20'000), 30, u"नमस्ते दुनिया कृपया");
    });
    for (const char* const how : {"pdftotext %s -", "pdftotext -raw %s -"})
        EXPECT_THAT(Ask(how), HasSubstr("नमस्ते दुनिया कृपया"));
}

// In readers, too, the letters of Arabic overlap, and bars cross them.
TEST_F(PdfText, TranslucentTextIsEven) {
    CGDIFont barred(u"DejaVu Sans", -40'000);
    barred.lfUnderline = barred.lfStrikeOut = 1;
    const CString   text                    = u"أحرارا متساوين";
    // Black at 128 of 255 leaves 127 of white paper. Where two letters, or a letter and a bar,
    // were painted one over the other, that would be halved again to about 63, and the darkest
    // pixel would tell.
    const CGDIBrush half(RGB(0, 0, 0), 128);
    settings.pdfVersion   = PDFSettings::Pdf15;
    settings.transparency = PDFSettings::Transparency::Alpha;

    const auto expectEven = [&] {
        EXPECT_THAT(Ask("pdffonts %s"), HasSubstr("DejaVuSans"));
        for (const auto& page : {Look(), Ghostscript(path, 72, 1, 4)}) {
            const TovixPixels::View view    = page->GetView();
            BYTE                    darkest = 255;
            for (int y = 0; y < view.height; ++y)
                for (int x = 0; x < view.width; ++x)
                    darkest = std::min(darkest, BYTE(page->GetColAtPixel(x, y)));
            EXPECT_NEAR(darkest, 127, 2);
        }
    };
    Publish([&](CRenderContext& context) {
        const CBrushSession brush(&context, half);
        const CFontSession  font(&context, barred);
        context.TextOutW(CPoint(50'000, 100'000), text);
    });
    expectEven();
    PublishTree([&](IRenderTarget& target) {
        target.DrawTextPos(CPoint(50'000, 100'000), text, {}, &half, nullptr, &barred, nullptr, 0, false);
    });
    expectEven();
}

TEST_F(PdfText, TranslucentTextStaysShapesUnderAWarp) {
    settings.pdfVersion   = PDFSettings::Pdf15;
    settings.transparency = PDFSettings::Transparency::Alpha;
    const auto arch       = Kernel::MakePtr<CWarpMesh>();
    arch->SetSrcBBox(MixedPage::paper);
    arch->SetFromT2DEnvelopeStyle(3);
    Drawing page([&](CRenderContext& context) {
        const CMeshSession  bent(&context, arch.get());
        const CBrushSession half(&context, CGDIBrush(RGB(0, 0, 0), 128));
        const CFontSession  font(&context, CGDIFont(u"DejaVu Sans", -60'000));
        context.TextOutW(CPoint(30'000, 100'000), u"Bent words");
    });
    Publish(page);
    // A picture of the words could look right as well, so the source has to show that none was
    // used.
    EXPECT_THAT(Source(), Not(HasSubstr("/Image")));
    EXPECT_LE(WrongPixels(*Look(), *page.DrawInContext()), 0.05);
}

TEST_F(PdfText, TheLineOfStretchedLettersIsStretchedToo) {
    const T2DLtGeneral wide = T2DLtScale(2, 0.5) + T2DLtTranslate(20'000, 150'000);
    const CGDIFont     font(u"Liberation Sans", -150'000);
    // The pen is 12 points wide before the transform. Stretched by 2 across and by 0.5 down, it
    // must give strokes of 24 points on the upright parts of the letters and of 6 on the level
    // ones; a line of even width would not match.
    const CGDIPen      pen(RGB(0, 0, 200), 12'000.);
    const CGDIBrush    brush(RGB(250, 200, 0));
    Drawing            page([&](CRenderContext& context) {
        const CTransformSession stretched(&context, wide);
        const CPenSession       line(&context, pen);
        const CBrushSession     fill(&context, brush);
        const CFontSession      lettering(&context, font);
        context.TextOutW({0, 0}, u"Oh");
    });
    const auto         direct = page.DrawInContext();
    Publish(page);
    Show(*Look(), "pdf-stretched");
    EXPECT_LE(WrongPixels(*Look(), *direct), 0.05);
    PublishTree([&](IRenderTarget& target) {
        target.PushWorldTransform(wide);
        target.DrawTextPos({0, 0}, u"Oh", {}, &brush, &pen, &font, nullptr, 0, false);
        target.PopWorldTransform();
    });
    Show(*Look(), "pdf-tree-stretched");
    EXPECT_LE(WrongPixels(*Look(), *direct), 0.05);
}

TEST_F(PdfText, OutlinesInCoarseUnitsKeepTheirStrokes) {
    // With units of 1 a coordinate is a whole point and the transform multiplies by 1000; with
    // 1000 the coordinates are thousandths and the transform is 1. The page is the same, so a
    // measure rounded to whole units would show. The two calls compared may run in either order,
    // as each reads its own picture before it returns.
    const auto inContext = [&](int units) { // to the point
        Publish([&](CRenderContext& context) {
            const CTransformSession page(&context, T2DLtScale(1000.0 / units));
            const CBrushSession     brush(&context, *CGDIBrush::CreateLinearFillBrush(
                                                        {0, 0, 300 * units, 0}, RGB(255, 0, 0), RGB(0, 0, 255)));
            const CFontSession      font(&context, CGDIFont(u"Liberation Serif", -14 * units));
            context.TextOutW(CPoint(20 * units, 100 * units), u"Letters in the colours of a gradient");
        });
        return Look();
    };
    EXPECT_LE(WrongPixels(*inContext(1), *inContext(1000)), 0.05);

    const auto inTree = [&](int units) {
        PublishTree([&](IRenderTarget& target) {
            CGDIFont font(u"DejaVu Sans", -14 * units); // whose italic is made up
            font.lfItalic = 1;
            target.PushWorldTransform(T2DLtScale(1000.0 / units));
            target.DrawTextPos(CPoint(20 * units, 100 * units), u"Slanted letters", {},
                               CGDIBrush::GetStockBlack(), nullptr, &font, nullptr, 0, false);
            target.PopWorldTransform();
        });
        return Look();
    };
    EXPECT_LE(WrongPixels(*inTree(1), *inTree(1000)), 0.05);

    const auto getUnderline = [&](int units) {
        Publish([&](CRenderContext& context) {
            const CTransformSession page(&context, T2DLtScale(1000.0 / units));
            CGDIFont                font(u"DejaVu Sans", -14 * units);
            font.lfUnderline = 1;
            const CBrushSession brush(&context, *CGDIBrush::GetStockBlack());
            const CFontSession  lettering(&context, font);
            context.TextOutW(CPoint(20 * units, 100 * units), u"Underlined");
        });
        std::smatch       found;
        const std::string source = Source();
        // A rectangle is written as x, y, width and height before re, so the number caught is the
        // height, the thickness of the underline. found points into source, which must stay alive
        // until the number has been read.
        EXPECT_TRUE(std::regex_search(source, found, std::regex(R"(([\d.]+) re\sf)")));
        return std::stod(found[1]);
    };
    EXPECT_NEAR(getUnderline(1), getUnderline(1000), 0.02);
}

TEST_F(PdfText, FontsAreEmbeddedAsTheSettingsAsk) {
    // Puts the font on the list of common ones, which takes effect in the third case, where
    // exclude is set along with embed.
    TCAppRegistry::Instance().GetRegistry(0).Set("PDF Settings\\ExcludedFonts", "Liberation Serif",
                                                 CString());
    // The blank before a name rules out the tag of a subset, so named and whole cannot match a
    // line that has one.
    const char *named  = " LiberationSerif TrueType WinAnsi no no",
               *subset = "+LiberationSerif CID TrueType Identity-H yes yes",
               *whole  = " LiberationSerif CID TrueType Identity-H yes no";
    // With embedding off, plain text refers to the font by name, but the Ω lies outside WinAnsi
    // and brings a subset all the same. With embedding on, exclusion leads back to the name, and
    // the whole font replaces the subset if subsetting is off or the limit is 0.
    const struct {
        bool            embed, exclude, subset;
        int             limit;
        const char16_t* text;
        const char*     listed;
    } cases[] = {{false, false, true, 100, u"Grüße €", named}, {false, false, true, 100, u"Ωmega", subset},
                 {true, true, true, 100, u"Grüße €", named},   {true, false, true, 100, u"Grüße €", subset},
                 {true, false, false, 100, u"Grüße €", whole}, {true, false, true, 0, u"Grüße €", whole}};
    for (const auto& item : cases) {
        settings.embedFonts         = item.embed;
        settings.excludeCommonFonts = item.exclude;
        settings.subsetFonts        = item.subset;
        settings.subsetLimit        = item.limit;
        Drawing page([&](CRenderContext& context) {
            Write(context, CGDIFont(u"Liberation Serif", -60'000), 80, item.text);
        });
        Publish(page);
        EXPECT_THAT(Ask("pdffonts %s"), HasSubstr(item.listed)) << &item - cases;
        EXPECT_THAT(Ask("pdftotext %s -"), HasSubstr(ToUtf8(item.text)));
        EXPECT_LE(WrongPixels(*Look(), *page.DrawInContext()), 0.05);
        // listed is compared by address, which works because the table stores the very pointers
        // declared above. A whole font takes the file over 50'000 bytes; a subset or a name does
        // not.
        EXPECT_EQ(std::filesystem::file_size(path) > 50'000, item.listed == whole);
    }
}

TEST_F(PdfText, SignsAreEmbeddedWhateverTheSettingsSay) {
    settings.embedFonts = false;
    Drawing page([](CRenderContext& context) {
        // Charset 2 is the one for symbols. DejaVu Sans supplies the signs of the missing
        // Wingdings, which a reader could not know from the name, so the font has to be embedded
        // although the setting is off.
        Write(context, CGDIFont(u"Wingdings", -40'000, 2), 60, u"l n ü"); // which is not installed
        Write(context, CGDIFont(u"D050000L", -40'000), 130, u"nl4u6");
    });
    Publish(page);
    EXPECT_THAT(Ask("pdffonts %s"), AllOf(HasSubstr("+DejaVuSans CID TrueType Identity-H yes"),
                                          HasSubstr("+D050000L CID Type 0C Identity-H yes")));
    for (const auto& shown : {Look(), Ghostscript(path, 72, 1, 8)})
        EXPECT_LE(WrongPixels(*shown, *page.DrawInContext()), 0.05);
}

TEST_F(PdfText, TextThatItsFontTurnsCanBeSearched) {
    CGDIFont turned(u"DejaVu Sans", -20'000), small(u"DejaVu Sans", -200);
    turned.lfUnderline  = 1;
    // Escapement counts tenths of a degree: 900 stands upright, and the 300 below climbs by 30
    // degrees.
    turned.lfEscapement = 900;
    small.lfEscapement  = 300;
    CFont lettering;
    lettering.CreateFontIndirectW(small.GetFont());
    std::unique_ptr<CGDIMetafile> charts[] = {std::make_unique<CEnhMetafile>(),
                                              std::make_unique<CMetafile>()};
    for (const auto& chart : charts) {
        // The 4000 units will fill a square of 200 points, 20 to a point, so the font's height of
        // 200 units makes letters of 10 points.
        auto dc = chart->CreateDCW({0, 0, 4000, 4000}, 1440, {}, {}, false);
        dc->SelectObject(&lettering);
        dc->ExtTextOut(500, 2000, 0, nullptr, chart->IsEnhanced() ? u"Million" : u"EUR");
        ASSERT_TRUE(chart->CloseDC(std::move(dc)));
    }
    Drawing page([&](CRenderContext& context) {
        Write(context, turned, 150, u"Upright");
        // left grows before it is used, so the charts lie at 100 and 150 points.
        for (int left = 50'000; const auto& chart : charts)
            context.PlayMetaFile(chart.get(), CRect(CPoint(left += 50'000, 0), CSize(200'000, 200'000)));
    });
    Publish(page);
    Show(*Look(), "pdf-turned-text");
    EXPECT_LE(WrongPixels(*Look(), *page.DrawInContext()), 0.05);
    EXPECT_THAT(Ask("pdftotext %s -"), AllOf(HasSubstr("Upright"), HasSubstr("Million"), HasSubstr("EUR")));

    PublishTree([&](IRenderTarget& target) {
        const CGDIBrush black(RGB(0, 0, 0));
        target.DrawTextPos({20'000, 150'000}, u"Upright", {}, &black, nullptr, &turned, nullptr,
                           TextAlign::Baseline | TextAlign::Left, false);
    });
    EXPECT_THAT(Ask("pdftotext %s -"), HasSubstr("Upright"));
    // page holds the charts as well, so the tree, which has just the one word, needs a drawing of
    // its own to be compared with.
    Drawing alone([&](CRenderContext& context) { Write(context, turned, 150, u"Upright"); });
    EXPECT_LE(WrongPixels(*Look(), *alone.DrawInContext()), 0.05);
}

// The font was made with fontTools: two stems, which are wider in the instances Semi Bold and Black.
TEST_F(PdfText, InstancesOfAVariableFontAreTextInTheirOwnWeight) {
    // The stream is a temporary that closes at the end of this statement, so the file is complete
    // before another process reads it. It lists just the folder of the fixtures, which keeps
    // installed fonts out of the match.
    std::ofstream(folder.Path("fonts.conf"))
        << FormatA("<fontconfig><dir>%s</dir><cachedir>%s</cachedir></fontconfig>", Fixture("fonts/fixtures"),
                   folder.Path("cache"));
    if (!RunsAlone("FONTCONFIG_FILE=" + folder.Path("fonts.conf")))
        return;
    CGDIFont font(u"Stems", -100'000);
    // At a size of 100 points an H advances by 50, 58 or 70 points, depending on the instance. As
    // the weight is found in the font itself, no emboldening may be added on top.
    for (const auto& [weight, width] : {std::pair(400, 50'000), {600, 58'000}, {900, 70'000}}) {
        font.lfWeight = weight;
        EXPECT_EQ(font.GetTextExtent(u"H").cx, width);
        EXPECT_EQ(TovixFonts::FontSize(font).face->weight, weight);
        EXPECT_EQ(TovixFonts::FontSize(font).bolden, 0);
    }
    unsetenv("FONTCONFIG_FILE"); // it has been read; the readers get the usual fonts

    Drawing page([&](CRenderContext& context) {
        for (const int weight : {600, 900}) {
            // font is captured by reference and still has weight 900 from the loop above, so the
            // drawing sets the weight before each line.
            font.lfWeight = weight;
            Write(context, font, weight == 600 ? 90 : 190, u"HH");
        }
    });
    for (const bool embed : {false, true}) {
        settings.embedFonts = embed;
        Publish(page);
        EXPECT_TRUE(warnings.empty());
        EXPECT_THAT(Ask("pdffonts %s"), AllOf(HasSubstr("+StemsSemiBold CID TrueType Identity-H yes"),
                                              HasSubstr("+StemsBlack CID TrueType Identity-H yes")));
        EXPECT_THAT(Ask("pdftotext %s -"), testing::ContainsRegex("HH\\s+HH"));
        for (const auto& shown : {Look(), Ghostscript(path, 72, 1, 8)})
            EXPECT_LE(WrongPixels(*shown, *page.DrawInContext()), 0.05);
    }
}

// What only tells how a letter is drawn is no text, and a placeholder is none either.
TEST_F(PdfText, SmallCapitalsAreCopiedAsTheLettersTheyStandFor) {
    Publish([](CRenderContext& context) {
        const CGDIFont font(u"DejaVu Sans", -40'000);
        CWordArray     glyphs;
        // The sv suffix leaves out the closing zero, which the bare literal would hand to the loop
        // as a seventh glyph.
        for (const char16_t shown : u"E\u1D1C\u1D0B\uF001id"sv)
            glyphs.push_back(WORD(font.GetGlyphID(shown)));
        const CBrushSession brush(&context, *CGDIBrush::GetStockBlack());
        const CFontSession  lettering(&context, font);
        // Text and glyphs complete each other here. The small capitals and the glyph of the
        // private code take u, k and l from the text, while the question marks give way to the i
        // and d that their glyphs stand for.
        context.TextOutW({20'000, 60'000}, u"Eukl??", &glyphs, {}, nullptr, 0, false);
    });
    EXPECT_THAT(Ask("pdftotext %s -"), HasSubstr("Euklid"));
}

TEST_F(PdfText, AFontThatMayNotBeEmbeddedGoesAsCurvesWithAWarning) {
    std::vector<BYTE> file                 = ReadFile(Fixture("fonts/fixtures/stems.ttf"));
    // The table's entry in the directory of the font holds its offset in bytes 8 to 11. The last
    // two are enough as long as the table starts within the first 64 KB.
    const BYTE* const entry                = std::ranges::search(file, std::string_view("OS/2")).data();
    file[(entry[10] << 8 | entry[11]) + 9] = 2; // below the table's start: what its maker allows
    // This object has to outlive the publishing, as a document's font is found by its name just
    // while it exists.
    const TCEmbeddedFont font(file);
    Publish([](CRenderContext& context) { Write(context, CGDIFont(u"Stems", -40'000), 120, u"H"); });
    EXPECT_THAT(Source(), Not(HasSubstr("/Font")));
    EXPECT_THAT(warnings, testing::ElementsAre(
                              u"Font Stems Regular can't be embedded - Text will be output as curves"));
}

TEST_F(PdfText, NoOtherFontStandsInWhereFillOrLineGoesAsOutlines) {
    const auto fade =
        CGDIBrush::CreateLinearFillBrush(CRect(0, 0, 400'000, 200'000), RGB(255, 0, 80), RGB(255, 220, 0));
    const CLineStyleSolid line(1500);
    const CGDIPen         black(RGB(0, 0, 0), 1500), faded(fade->GetFill(), &line);
    const CGDIBrush       red(RGB(200, 0, 0));
    // The cases hold references, so the brushes and pens above must live as long. inTwoForms marks
    // a gradient in the fill or in the line, which makes that one go as outlines while the other
    // can stay text.
    const struct {
        const CGDIBrush& brush;
        const CGDIPen&   pen;
        bool             inTwoForms;
    } cases[] = {{*fade, black, true}, {red, faded, true}, {red, black, false}};
    for (const auto& item : cases) {
        Drawing page([&](CRenderContext& context) {
            const CPenSession   pen(&context, item.pen);
            const CBrushSession brush(&context, item.brush);
            const CFontSession  font(&context, CGDIFont(u"URW Gothic", -120'000));
            context.TextOutW(CPoint(20'000, 180'000), u"Sale");
        });
        Publish(page);
        // In two forms the font must be embedded, or the letters a reader puts in its place would
        // not fit the outlines. With plain colours it is just named; a reader may then choose
        // other letters, so the picture is not compared.
        EXPECT_THAT(Ask("pdffonts %s"), HasSubstr(item.inTwoForms ? "yes yes" : "no no")) << &item - cases;
        EXPECT_THAT(Ask("pdftotext %s -"), HasSubstr("Sale"));
        const auto seen = Look();
        Show(*seen, FormatA("pdf-headline%d", int(&item - cases)));
        if (item.inTwoForms) {
            EXPECT_LE(WrongPixels(*seen, *page.DrawInContext()), 0.05) << &item - cases;
        }
    }
}

TEST_F(PdfText, AMissingStyleGoesAsCurvesWithAWarning) {
    CGDIFont symbols(u"Standard Symbols PS", -40'000, 2);
    symbols.lfWeight    = FW_BOLD;
    symbols.lfItalic    = true;
    CGDIFont turned     = symbols;
    turned.lfEscapement = 100;
    Drawing    page([&](CRenderContext& context) {
        Write(context, symbols, 50, u"abc");
        Write(context, turned, 150, u"abc");
    });
    // One warning is expected although two fonts are used, as they differ in nothing but their
    // escapement and share family and style.
    const auto warned = testing::ElementsAre(u"Font Standard Symbols PS with style Bold, Italic can't be "
                                             u"found - Text will be output as curves");
    Open();
    device->BeginPage(MixedPage::paper);
    // A caller may ask and then draw the text in another way, so the question alone must leave no
    // warning behind.
    EXPECT_FALSE(device->IsFontSupported(&symbols, u"abc", nullptr));
    EXPECT_TRUE(device->GetOutputWarnings().empty()) << "it was only asked";
    device->EndPage();
    Close();

    PublishTree([&](IRenderTarget& target) {
        const CGDIBrush black(RGB(0, 0, 0));
        for (const CGDIFont* const font : {&symbols, &turned})
            target.DrawTextPos({50'000, 50'000}, u"abc", {}, &black, nullptr, font, nullptr,
                               TextAlign::Baseline | TextAlign::Left, false);
    });
    EXPECT_THAT(device->GetOutputWarnings(), warned);

    Publish(page);
    EXPECT_THAT(warnings, warned);
    EXPECT_THAT(Source(), Not(HasSubstr("/Font")));
    EXPECT_LE(WrongPixels(*Look(), *page.DrawInContext()), 0.05);

    settings.fontWarnings = false;
    Publish(page);
    EXPECT_TRUE(warnings.empty());

    CString metrics, outlines;
    // DejaVuSans is no Type 1 font, so it has no such files. For NimbusSans-Bold the name stands
    // in the clear text near the start of the outlines, and 200 bytes are enough to find it.
    EXPECT_FALSE(device->GetPostscriptFontFiles(u"DejaVuSans", metrics, outlines));
    ASSERT_TRUE(device->GetPostscriptFontFiles(u"NimbusSans-Bold", metrics, outlines));
    EXPECT_THAT(test::Run("head -c 200 " + ToUtf8(outlines)).output, HasSubstr("NimbusSans-Bold"));
}

TEST_F(PdfText, FontsThatADocumentBringsAreSetAndEmbedded) {
    settings.embedFonts         = true;
    settings.excludeCommonFonts = false;
    const auto pageIn           = [](const CString& serif, const CString& signs) {
        // The strings are captured by value, because the drawing runs after pageIn has returned,
        // when its arguments may be gone.
        return Drawing([=](CRenderContext& context) {
            Write(context, CGDIFont(serif, -40'000), 60, u"Grüße, Ærø – fjord");
            Write(context, CGDIFont(signs, -40'000, 2), 130, u"abg\uF070");
        });
    };
    // The installed fonts have the same outlines as their renamed copies below, so this picture is
    // the measure for both.
    const auto twins = pageIn(u"Nimbus Roman", u"Standard Symbols PS").DrawInContext();
    {
        // The braces bound the life of the two fonts: after them, Fjord must no longer be found.
        const TCEmbeddedFont serif(Renamed("NimbusRoman-Regular", "Fjord")),
            signs(Renamed("StandardSymbolsPS", "Runes"));
        Drawing page = pageIn(u"Fjord", u"Runes");
        Publish(page);
        Show(*Look(), "pdf-type1");
        EXPECT_LE(WrongPixels(*page.DrawInContext(), *twins, 8), 0.01);
        // The pictures are compared both ways, since a stroke that one of them lacks may show from
        // one side alone.
        for (const auto& shown : {Look(), Ghostscript(path, 72, 1, 8)})
            EXPECT_LE(WrongPixels(*shown, *twins) + WrongPixels(*twins, *shown, 64), 0.05);
        EXPECT_THAT(Ask("pdffonts %s"),
                    AllOf(HasSubstr("+Fjord CID Type 0C Identity-H yes yes yes"), HasSubstr("+Runes CID")));
        EXPECT_THAT(Ask("pdftotext %s -"), HasSubstr("Grüße, Ærø – fjord"));
        settings.embedFonts = false; // no reader could have them
        Publish(page);
        EXPECT_THAT(Ask("pdffonts %s"), AllOf(HasSubstr("+Fjord CID"), HasSubstr("+Runes CID")));
        settings.embedFonts = true;
    }
    EXPECT_NE(TovixFonts::FontFace::Match(CGDIFont(u"Fjord", 10))->family, u"Fjord");

    // Beside an installed one of its name
    CGDIFont             font(u"DejaVu Sans", -40'000);
    const auto           installed = TovixFonts::FontFace::Match(font);
    const TCEmbeddedFont own(ReadFile(ToUtf8(installed->file)));
    EXPECT_EQ(TovixFonts::FontFace::Match(font), installed);
    // Under the same name an installed font comes before the document's own, until this flag asks
    // for the embedded one.
    font.lfClipPrecision = CLIP_EMBEDDED;
    EXPECT_EQ(TovixFonts::FontFace::Match(font), own.GetFace());
    Publish([&](CRenderContext& context) { Write(context, font, 60, u"Own"); });
    EXPECT_THAT(Ask("pdffonts %s"), HasSubstr("+DejaVuSans CID TrueType Identity-H yes yes yes"));
}

TEST_F(PdfText, OfTwoFontsWithOneNameAThreadFindsItsOwnAndThenTheLatest) {
    const CGDIFont       font(u"Fjord", 10);
    const auto           match = [&] { return TovixFonts::FontFace::Match(font); };
    const TCEmbeddedFont own(Renamed("NimbusRoman-Regular", "Fjord"));
    EXPECT_EQ(match(), own.GetFace());
    std::thread([&] {
        EXPECT_EQ(match(), own.GetFace());
        const TCEmbeddedFont bold(Renamed("NimbusRoman-Bold", "Fjord"));
        EXPECT_EQ(match(), bold.GetFace());
        // The tasks of ParallelFor must see the fonts of the thread that started them, unlike the
        // plain thread further down, which finds the regular one. They may run at the same time,
        // hence the atomic count and a single check after them.
        std::atomic<int> others = 0;
        ParallelFor(1000, [&](int) { others += match() != bold.GetFace(); });
        EXPECT_EQ(others, 0);

        const TCEmbeddedFont latest(Renamed("NimbusRoman-Bold", "Fjord"));
        EXPECT_EQ(match(), latest.GetFace());
        std::thread([&] { EXPECT_EQ(match(), own.GetFace()); }).join(); // the only one that is not bold
    }).join();
    // bold and latest have ended with the function of their thread, so the outer one finds its own
    // as before.
    EXPECT_EQ(match(), own.GetFace());
}

TEST_F(PdfText, WhereNoFontIsInstalledThePageSaysSo) {
    // This configuration names no folder, so there is not even a substitute to be matched.
    std::ofstream(folder.Path("fonts.conf")) << "<fontconfig/>";
    if (!RunsAlone("FONTCONFIG_FILE=" + folder.Path("fonts.conf")))
        return;
    const auto    write = [](CRenderContext& context) { Write(context, CGDIFont(u"Arial", -9000), 9, u"A"); };
    const CString told  = LoadLocalisedString(21025);
    Publish(write);
    EXPECT_THAT(warnings, testing::ElementsAre(told));

    // The same drawing goes to a bitmap, whose device has to give the same single warning as the
    // PDF.
    CBitmapRC page;
    ASSERT_TRUE(page.Create(CSize(40, 40), CBitmapRC::Depth32));
    write(page);
    EXPECT_THAT(page.GetDevice()->GetOutputWarnings(), testing::ElementsAre(told));
}

TEST_F(PdfText, InstalledType1FontsAreEmbeddedButForTheCommonOnes) {
    WriteFile(folder.Path("Fjord.t1"), Renamed("NimbusRoman-Regular", "Fjord"));
    WriteFile(folder.Path("Arial.t1"), Renamed("NimbusSans-Regular", "Arial"));
    // A Type 1 font has its kerning in a separate file of metrics, which lies beside it under the
    // same name. The kerning of A and V below proves that it was read.
    std::filesystem::copy("/usr/share/fonts/type1/urw-base35/NimbusRoman-Regular.afm",
                          folder.Path("Fjord.afm"));
    std::ofstream(folder.Path("fonts.conf")) << FormatA(
        "<fontconfig><dir>%s</dir><cachedir>%s</cachedir></fontconfig>", folder.Path(), folder.Path("cache"));
    if (!RunsAlone("FONTCONFIG_FILE=" + folder.Path("fonts.conf")))
        return;

    EXPECT_LT(TovixFonts::FontFace::Match(CGDIFont(u"Fjord", 10))->Kerning('A', 'V'), -50);
    unsetenv("FONTCONFIG_FILE"); // it has been read; the readers get the usual fonts

    settings.embedFonts = true;
    Publish([](CRenderContext& context) {
        Write(context, CGDIFont(u"Fjord", -40'000), 60, u"Rare");
        Write(context, CGDIFont(u"Arial", -40'000), 130, u"Common");
    });
    // Fjord is embedded as a subset, whereas Arial counts as a common font and stays a mere name,
    // though embedding is on. excludeCommonFonts is not set here, so it has the value that the
    // fixture starts with.
    EXPECT_THAT(Ask("pdffonts %s"),
                AllOf(HasSubstr("+Fjord CID Type 0C Identity-H yes"), HasSubstr(" Arial Type 1 WinAnsi no")));
    CStringArray common;
    TCAppRegistry::Instance().GetRegistry(0).GetValueNameList("PDF Settings\\ExcludedFonts", &common,
                                                              nullptr);
    EXPECT_THAT(common, AllOf(testing::SizeIs(10), testing::Contains(u"Times New Roman Bold Italic")));
}

TEST_F(PdfText, AFieldTakesAType1FontByItsPostScriptName) {
    Open();
    device->BeginPage(MixedPage::paper);
    // Here -1 says that the font is not known yet. Once its PostScript name has been added, the
    // same call gives the number that goes into the options of the field, so the order of these
    // calls matters.
    EXPECT_EQ(device->FormLoadFont(u"Z003-MediumItalic"), -1);
    device->AddToUPRFile({.font = {}, .name = u"Z003-MediumItalic", .file = {}});
    device->FormTextField(
        u"name", Points(20, 20, 380, 80),
        Format(u"value=Žofie fontsize=40 linewidth=0 font=%d", device->FormLoadFont(u"Z003-MediumItalic")));
    Close();
    EXPECT_THAT(Source(), AllOf(HasSubstr("/BaseFont /Z003-MediumItalic"), HasSubstr("/Subtype /Type1C")));
    const auto shown = Look();
    Show(*shown, "pdf-type1-field");
    EXPECT_GT(WrongPixels(*shown, *MixedPage().DrawInContext()), 0.3);
}

TEST_F(PdfText, HostileFontsOfADocumentAreRefusedOrDrawn) {
    const std::vector<BYTE> sound = Renamed("D050000L", "Fjord");
    // Each round flips bits at a spacing of its own: round 7 starts at byte 679 and goes on in
    // steps of 5400. Each fourth round also cuts the file, to nothing in round 0 and to half in
    // round 12.
    for (size_t i = 0; i < 24; ++i) {
        std::vector<BYTE> file = sound;
        for (size_t at = i * 97; at < file.size(); at += 500 + 700 * i)
            file[at] ^= 0x55;
        file.resize(i % 4 ? file.size() : file.size() * i / 24);
        const TCEmbeddedFont font(file);
        // Nothing is asserted about the damaged fonts: they may be refused or drawn, so long as
        // the program carries on. Of those accepted, rounds 7, 15 and 23 are drawn too, whose
        // files keep their full length.
        if (font.GetFace() && i % 8 == 7)
            Publish(
                [](CRenderContext& context) { Write(context, CGDIFont(u"Fjord", -40'000), 60, u"abcxyz"); });
    }
    std::vector<BYTE> cut = ReadFile(ToUtf8(TovixFonts::FontFace::Match(CGDIFont(u"DejaVu Sans", 10))->file));
    EXPECT_TRUE(TCEmbeddedFont(cut).GetFace());
    cut.resize(cut.size() - 4); // three may be padding
    // The length is halved from nearly the whole file down to a single byte, and then 1 / 2 gives
    // the 0 that ends the loop.
    for (; !cut.empty(); cut.resize(cut.size() / 2))
        EXPECT_FALSE(TCEmbeddedFont(cut).GetFace()) << "it would lack letters";

    constexpr size_t stamp = 28; // the last table of the file
    cut = ReadFile(ToUtf8(TovixFonts::FontFace::Match(CGDIFont(u"Liberation Sans", 10))->file));
    // Letters can be drawn without the table that this cut removes, so the font is accepted. The
    // second cut of 28 bytes goes into what lies before it, and the font is refused.
    cut.resize(cut.size() - stamp);
    EXPECT_TRUE(TCEmbeddedFont(cut).GetFace());
    cut.resize(cut.size() - stamp);
    EXPECT_FALSE(TCEmbeddedFont(cut).GetFace());
}

} // namespace
