#include "src/render/DrawingSessions.h"
#include "tests/src_pdf/Publication.h"
#include "tests/support/Pictures.h"

namespace {

using namespace test;
using testing::AllOf;
using testing::HasSubstr;
using testing::Not;

struct PdfText : Publication {
    static void Write(CRenderContext& context, const CGDIFont& face, int y, const CString& text) {
        const CBrushSession brush(&context, *CGDIBrush::GetStockBlack());
        const CFontSession  font(&context, face);
        context.TextOutW(CPoint(20'000, y * 1000), text);
    }
};

TEST_F(PdfText, LooksAsOnTheScreenAndReadsBack) {
    settings.embedFonts         = true;
    settings.excludeCommonFonts = false;
    Drawing page([](CRenderContext& context) {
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
    EXPECT_THAT(Ask("pdffonts %s"),
                AllOf(HasSubstr("+DejaVuSans CID TrueType Identity-H yes yes yes"),
                      HasSubstr("+NimbusRoman-Regular CID Type 0C Identity-H yes yes yes")));
    EXPECT_TRUE(warnings.empty());

    settings.convertTextToOutlines = true;
    Publish(page);
    EXPECT_THAT(Source(), Not(HasSubstr("/Font")));
}

TEST_F(PdfText, FontsAreEmbeddedAsTheSettingsAsk) {
    TCAppRegistry::Instance().GetRegistry(0).Set("PDF Settings\\ExcludedFonts", "Liberation Serif",
                                                 CString());
    const char *named  = " LiberationSerif TrueType WinAnsi no no",
               *subset = "+LiberationSerif CID TrueType Identity-H yes yes",
               *whole  = " LiberationSerif CID TrueType Identity-H yes no";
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
        EXPECT_EQ(std::filesystem::file_size(path) > 50'000, item.listed == whole);
    }
}

TEST_F(PdfText, AMissingStyleGoesAsCurvesWithAWarning) {
    CGDIFont symbols(u"Standard Symbols PS", -40'000, 2), turned(u"DejaVu Sans", -40'000);
    symbols.lfWeight    = FW_BOLD;
    symbols.lfItalic    = true;
    turned.lfEscapement = 100;
    Drawing page([&](CRenderContext& context) {
        Write(context, symbols, 50, u"abc");
        Write(context, turned, 150, u"abc");
    });
    Publish(page);
    EXPECT_THAT(warnings, testing::ElementsAre(u"Font Standard Symbols PS with style Bold, Italic can't be "
                                               u"found - Text will be output as curves"));
    EXPECT_THAT(Source(), Not(HasSubstr("/Font")));
    EXPECT_LE(WrongPixels(*Look(), *page.DrawInContext()), 0.05);

    settings.fontWarnings = false;
    Publish(page);
    EXPECT_TRUE(warnings.empty());

    CString metrics, outlines;
    EXPECT_FALSE(device->GetPostscriptFontFiles(u"DejaVuSans", metrics, outlines));
    ASSERT_TRUE(device->GetPostscriptFontFiles(u"NimbusSans-Bold", metrics, outlines));
    EXPECT_THAT(test::Run("head -c 200 " + ToUtf8(outlines)).output, HasSubstr("NimbusSans-Bold"));
}

} // namespace
