/*
 * Checks formatting, encodings, parsing and localised strings against outside references where
 * there are some: snprintf for formats, the iconv command for code pages, literals for the rest.
 * Wide and narrow formatting get the same input, with UTF-8 as the bridge between them. The
 * localisation test is one sequence over shared state: the table that SetLocalisedStrings loads
 * stays in force until another load succeeds, so its blocks depend on their order.
 */
#include "platform/base/Text.h"
#include "platform/base/Host.h"
#include "platform/base/Resources.h"
#include "tests/support/Files.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <random>

namespace {

// Pairs each format with each value. T must suit all the formats of a call, because the same pair
// also goes to snprintf, which does not check it.
template <class T>
void ExpectAsPrintf(std::initializer_list<const char*> formats, std::initializer_list<T> values) {
    for (const char* format : formats)
        for (const T value : values) {
            // The longest result is 1e300 under %f: 301 digits, the point and six decimals make
            // 308 characters.
            char expected[512];
            std::snprintf(expected, sizeof expected, format, value);
            EXPECT_EQ(FormatA(format, value), expected) << format;
            EXPECT_EQ(ToUtf8(Format(FromUtf8(format), value)), expected) << format;
        }
}

std::vector<BYTE> AsBytes(std::string_view text) { return {text.begin(), text.end()}; }

} // namespace

TEST(Format, PrintsAsPrintfDoes) {
    ExpectAsPrintf<int>({"%d", "<%5i>", "%-5d|", "%+05d", "%u", "%x", "%#010X", "%.3d", "100%% %d"},
                        {0, 7, -42, INT32_MIN});
    ExpectAsPrintf<double>({"%f", "%lf", "%.0f", "%12.3e", "%g", "%-+9.2f|"},
                           {0., 0.5, -1234.5678, 1e300, 1e-7});
    ExpectAsPrintf<const char*>({"%s", "[%6s]", "[%-6s]", "%.2s"}, {"", "abc"});
}

TEST(Format, HostileFormatsPrintAsTheyStand) {
    EXPECT_EQ(FormatA("%s %d %n %", 1), "%s %d %n %");
    // A placeholder of the wrong type prints itself but still uses up its argument: %d takes
    // "text", so %s gets the wide one.
    EXPECT_EQ(FormatA("%d %s", "text", u"wide \u00e9"), "%d wide \u00e9");
    EXPECT_EQ(FormatA("%s", static_cast<const char*>(nullptr)), "");
    EXPECT_LT(FormatA("%99999999999.99999999999f", 1e308).size(), 10000u);
    EXPECT_EQ(FormatMessage(u"%2 of %1, 5%% %3", {u"a%2", u"b"}), u"b of a%2, 5% %3");
}

TEST(Encodings, HostileTextsSurviveOrAreReplaced) {
    std::mt19937 random(1);
    for (int i = 0; i < 2000; ++i) {
        CString text;
        for (int k = 0; k < 6; ++k)
            text += char16_t(random() % 2 ? 0xD800 + random() % 0x800 : random());
        // Half of the units are surrogates, mostly unpaired, and even these must come back
        // unchanged.
        ASSERT_EQ(FromUtf8(ToUtf8(text)), text);
    }
    EXPECT_EQ(ToUtf8(u"a\u00f1\u20ac\U0001F600"), "a\u00f1\u20ac\U0001F600");
    // Each malformed run gives one U+FFFD: an overlong form, a cut sequence, a stray continuation
    // byte and a value above U+10FFFF.
    EXPECT_EQ(FromUtf8("\xC0\xAF-\xE2\x82-\x80-\xF7\xBF\xBF\xBF"), u"\uFFFD-\uFFFD-\uFFFD-\uFFFD");
    EXPECT_EQ(TCSafeAnsiFilenameRead(CString(u"a.png\0.txt", 10)), "");
}

TEST(Encodings, CodePagesAgreeWithIconv) {
    const std::tuple<int, const char*, CString> cases[] = {{0, "CP1252", u"Stra\u00dfe \u20ac"},
                                                           {204, "CP1251", u"\u041f\u0440\u0438"},
                                                           {128, "CP932", u"\u65e5\u672ca"},
                                                           {77, "MACINTOSH", u"\u00e9\u2020"},
                                                           {177, "CP1255", u"\u05e9\u05dc\u05d5\u05dd"},
                                                           {134, "CP936", CString(700, u'\u4e2d')}};
    for (const auto& [charset, name, text] : cases) {
        const std::string expected =
            test::Run("printf %s '" + ToUtf8(text) + "' | iconv -f UTF-8 -t " + name).output;
        // Starts as true, so the check below proves that the call resets it.
        bool lossy = true;
        EXPECT_EQ(ToCodePage(text, CharsetToCodePage(charset), &lossy), expected) << name;
        EXPECT_FALSE(lossy);
        EXPECT_EQ(FromCodePage(expected, CharsetToCodePage(charset)), text) << name;
    }
    bool lossy = false;
    EXPECT_EQ(ToCodePage(u"a\U0001F600b\u4e2d", 1252, &lossy), "a?b?");
    EXPECT_TRUE(lossy);
}

TEST(Text, SplitsComparesAndParses) {
    EXPECT_EQ(CompareNoCase(u"\u00c4rger", u"\u00e4RGER"), 0);
    EXPECT_LT(CompareNoCase(u"a", u"AB"), 0);
    EXPECT_EQ(Trim(u" \t a b \n"), u"a b");
    EXPECT_EQ(Tokenize(u";;a;,b;", u";,"), (CStringArray{u"a", u"b"}));

    // INT32_MIN stands for "no number": after 12 and -3, neither the x, nor a value beyond 32
    // bits, nor the end yields one.
    TCParseStringList list(u"12, -3 x,99999999999");
    for (const int expected : {12, -3, INT32_MIN, INT32_MIN, INT32_MIN})
        EXPECT_EQ(list.GetNextLong(), expected);

    GUID id;
    ASSERT_TRUE(GuidFromText(u"{1b7cfaf4-713F-473C-BBCD-6137425FAEAF}", id));
    EXPECT_EQ(id.a, 0x1B7CFAF4u);
    EXPECT_EQ(GuidText(id), u"{1B7CFAF4-713F-473C-BBCD-6137425FAEAF}");
    EXPECT_FALSE(GuidFromText(u"{1B7CFAF4-713F-473C-BBCD-6137425FAEAG}", id));
}

TEST(LocalisedStrings, ATranslationCountsOnlyWithTheSamePlaceholders) {
    const test::TempFolder folder;
    // Mixes a byte order mark, both line ends, an escaped newline and a line without an equals
    // sign. Entry 2 offers %s where the built-in text has %d, so the built-in one stays.
    test::WriteFile(folder.Path("de.txt"), AsBytes("\xEF\xBB\xBF"
                                                   "588=Schwarz\\n\u00e4\r\n2=Grau %s\nnonsense\n"
                                                   "604=10% Schwarz\n605=%20 Siyah"));
    ASSERT_TRUE(SetLocalisedStrings(folder.Name("de.txt")));
    EXPECT_EQ(LoadLocalisedString(588), u"Schwarz\n\u00e4");
    EXPECT_EQ(LoadLocalisedString(2), u"Mono(%d)");
    EXPECT_EQ(LoadLocalisedString(604), u"10% Schwarz");
    EXPECT_EQ(LoadLocalisedString(605), u"%20 Siyah");

    std::string log;
    Host().log = [&](std::string_view line) { log.append(line).append("|"); };
    test::WriteFile(folder.Path("es.txt"), AsBytes("# colours\n588=Negro\n589 = Blanco\n2=Gris"));
    ASSERT_TRUE(SetLocalisedStrings(folder.Name("es.txt")));
    Host().log = nullptr;
    EXPECT_EQ(std::ranges::count(log, '|'), 2) << log;
    for (const char* const line : {"line 3 ", "line 4 "})
        EXPECT_NE(log.find(line), log.npos) << log;
    ASSERT_TRUE(SetLocalisedStrings(folder.Name("de.txt")));

    test::WriteFile(folder.Path("latin.txt"), AsBytes("588=Gr\xFCn"));
    // The length is explicit because the text holds zero bytes, at which a plain literal would
    // end.
    test::WriteFile(folder.Path("wide.txt"), AsBytes(std::string_view("5\0008\0008\0=\0x\0", 10)));
    for (const char* refused : {"none.txt", "latin.txt", "wide.txt"})
        EXPECT_FALSE(SetLocalisedStrings(folder.Name(refused))) << refused;
    EXPECT_EQ(LoadLocalisedString(588), u"Schwarz\n\u00e4");

    SetLocalisedStrings({});
    EXPECT_EQ(LoadLocalisedString(588), u"Black");
    EXPECT_EQ(LoadLocalisedString(562), u"Failed to create PDF:\n\n%s");
    EXPECT_EQ(LoadLocalisedString(999999), u"");
}
