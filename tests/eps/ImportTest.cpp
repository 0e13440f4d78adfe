// Pages that run through the interpreter
#include "TovixGDI/Colours.h"
#include "TovixGDI/Fills.h"
#include "TovixGDI/Host.h"
#include "TovixGDI/Printing.h"
#include "TovixGDI/RenderTrees.h"
#include "platform/postscript/Interpreter.h"
#include "platform/postscript/PageReader.h"
#include "tests/eps/Samples.h"
#include "tests/support/Damage.h"
#include "tests/support/PageMeasure.h"
#include "tests/support/Pictures.h"
#include "tests/support/Profiles.h"
#include "tests/support/Studio.h"
#include "tests/support/WideDocument.h"

using namespace test;
using testing::ElementsAre, testing::IsEmpty, testing::SizeIs;

namespace {

// Averages the absolute difference of the three low bytes of each pixel, so 0 means equal pictures
// and 255 is the largest result. Views of unequal size return 255 straight away, which fails
// whatever limit a test sets and keeps the loop from reading beyond the smaller view. One pixel
// off by 30 in one channel on a page of 10 by 10 gives 30 / 300 = 0.1.
double GetMeanDifference(const TovixPixels::View& a, const TovixPixels::View& b) {
    if (a.width != b.width || a.height != b.height)
        return 255;
    double sum = 0;
    for (int y = 0; y < a.height; ++y)
        for (int x = 0; x < a.width; ++x)
            for (const int shift : {0, 8, 16})
                sum +=
                    std::abs(int(GetColour(a, x, y) >> shift & 255) - int(GetColour(b, x, y) >> shift & 255));
    return sum / (3. * a.width * a.height);
}

// At 144 dpi: ours and Ghostscript's
std::pair<CPtr<CBitmap>, CPtr<CLtBitmap>> DrawBothWays(const std::string& path, const std::string& shownAs) {
    // Holds Ghostscript's picture until LoadPng has read it below, so it has to outlive both
    // steps.
    const TempFolder folder;
    // Rendering at 576 dpi and scaling down by 4 gives smoothed edges at 144 dpi, which is two
    // pixels to a point. That has to match the scale at which Played draws, as GetMeanDifference
    // answers 255 for pictures of different sizes.
    test::Run("gs -q -dSAFER -dEPSCrop -dLastPage=1 -sDEVICE=png16m -r576 -dDownScaleFactor=4 -o " +
              folder.Path("gs.png") + " '" + path + "'");
    EPSData    data;
    // EPSGetData comes first because it fills data.box, whose size the drawing below needs. Where
    // it or the import fails, a bitmap of one pixel stands in for ours, and a caller then sees a
    // difference of 255 instead of a crash.
    const auto document = EPSGetData(data, FromUtf8(path)) ? Imported(ReadFile(path)) : nullptr;
    const auto ours =
        document ? Played(*document, CRect(CPoint(), data.box.Size())) : MakePtr<CLtBitmap>(CSize(1, 1), 24);
    const auto theirs = LoadPng(folder.Path("gs.png"));
    Show(*ours, shownAs);
    Show(*theirs, shownAs + "-ghostscript");
    return {ours, theirs};
}

// Unpacks a solid ink colour from the lowest byte up as cyan, magenta, yellow and black. A fill
// that is not solid, or a colour that is not of inks, comes out as four zeros, so a test that
// expects ink fails there. The record must have a brush.
std::array<int, 4> InksOf(const TMetafileRecord& record) {
    const auto* const solid = dynamic_cast<const CFillSolid*>(record.brush->GetFill());
    const auto* const inks  = solid ? dynamic_cast<const CCMYKColour*>(solid->GetColour()) : nullptr;
    // With 0 .5 1 .1 setcmykcolor the bytes from the lowest up are 0, 128, 255 and 26, give or
    // take one for rounding.
    const DWORD       value = inks ? inks->GetCMYK() : 0;
    return {int(value & 255), int(value >> 8 & 255), int(value >> 16 & 255), int(value >> 24)};
}

// It is yellow where there is no such ink.
const std::string goldSpace =
    "[/Separation (PANTONE Gold) /DeviceCMYK {0 exch dup 0.3 mul exch dup 0.9 mul exch 0.1 mul}] ";
// The tint procedure turns a tint t into 0, .3t, .9t and .1t, so full gold is 0 .3 .9 .1 in
// process inks. goldSpace is kept apart without the operator so that it can be nested in an
// Indexed space or a shading. It must be defined before this line, since constants of a file are
// initialised in order.
const std::string gold = goldSpace + "setcolorspace ";

} // namespace

// Stored frames were made from that box.
TEST(EpsImport, TheBoxIsThatOfTheMarksUntilThePageIsToFillAFrame) {
    // One program marks less than the page, one a small part of it and one far more (300 by 300
    // points), yet the box has to be that of the page, 72 by 36 points in thousandths of a point.
    for (const std::string program :
         {"/Helvetica findfont 30 scalefont setfont 5 5 moveto (xx) show showpage",
          "60 6 6 6 rectfill showpage", "0 0 300 300 rectfill showpage"}) {
        const auto document = Imported(Program(program));
        ASSERT_TRUE(document);
        EXPECT_EQ(document->GetBBox(), CRect(0, -36000, 72000, 0));
    }
    // The rectangle runs from 60 to 66 across and from 6 to 12 upwards. Y is negative above the
    // base line in the drawing, so its upper edge is -12000 and its lower one -6000.
    constexpr CRect mark(60000, -12000, 66000, -6000);
    const File      file = Program("60 6 6 6 rectfill showpage");
    // Without import settings there is no wish for a page that fills a frame, so both ways in have
    // to give the box of the mark.
    EXPECT_EQ(ImportEPS(file, nullptr, nullptr)->GetBBox(), mark);
    EXPECT_EQ(FilterEPS().LoadTMF(file, nullptr)->GetBBox(), mark);
    EXPECT_EQ(Imported(Program("60 6 6 6 rectfill showpage", {}))->GetBBox(), mark);
}

TEST(EpsImport, EveryKindOfMarkLooksAsGhostscriptDrawsIt) {
    const auto [ours, theirs] = DrawBothWays(Fixture("eps/marks.eps"), "eps-marks");
    // Puts the figure into the test report, where a slow drift shows before it reaches the limit.
    RecordProperty("mean", std::to_string(GetMeanDifference(*ours, *theirs)));
    EXPECT_LT(GetMeanDifference(*ours, *theirs), 2.5);
    // The mean alone hides small faults. On these 800 by 600 pixels a square of 20 by 20 that is
    // wrong by 255 adds just about 0.2 to it, so a second measure with its own limit is needed.
    EXPECT_LT(WrongPixels(*ours, *theirs, 64), 0.2);
}

TEST(EpsImport, RedefinedOperatorsUnevenLinesAndUnusualShadingsLookAsGhostscriptDrawsThem) {
    // axis and ramp leave their dictionaries open, and the bodies below add their own keys and
    // close them. toBlue is a whole function and can be put in as it is.
    const std::string axis     = "<< /ShadingType 2 /Coords [0 0 72 0] /Extend [true true] ";
    const std::string ramp     = "<< /FunctionType 2 /Domain [0 1] /N 1 ";
    // The bodies use parts of this function. With /Domain [.5 1] the axis starts at .5 0 .5 and
    // ends at 0 0 1, and with /Encode [0 .5] it starts at 1 0 0 and ends at .5 0 .5.
    const std::string toBlue   = ramp + "/C0 [1 0 0] /C1 [0 0 1] >> ";
    const std::string triangle = "0 0 moveto 72 0 lineto 36 36 lineto ";
    // The first bodies reach an operator by detours. bind replaces a name by the operator it
    // stands for at that moment, so the inner fill of the third does not call itself, and G of the
    // fourth still fills after F has become empty. The fifth draws its triangle just where show
    // still looks like an operator, and would otherwise leave the page blank. The picture data
    // <1B> is 00 01 10 11 in bits: four pixels with the samples 0, 1, 2 and 3.
    const std::string bodies[] = {
        "true setglobal globaldict /F /fill load put false setglobal " + triangle + "F",
        "/F [ /fill load ] cvx def " + triangle + "F",
        "true setpacking /bd { bind def } bind def /fill { true { 1 0 0 setrgbcolor fill } if 1 pop } bd " +
            triangle + "fill",
        "/F /fill load def /G { F } bind def /F { } def " + triangle + "G",
        "/show load type /operatortype eq /show type /nametype eq and { " + triangle + "fill } if",
        "4 1 scale 3 setlinewidth [9 2] 1 setdash 3 4 12 28 rectstroke",
        "1 setlinecap 1 setlinejoin 5 setlinewidth 9 9 moveto 30 40 40 0 60 25 curveto 60 9 lineto "
        "[2 0 1 .6 0 0] concat stroke",
        axis + "/ColorSpace /DeviceRGB /Domain [.5 1] /Function " + toBlue + ">> shfill",
        axis + "/ColorSpace /DeviceRGB /Function << /FunctionType 3 /Domain [0 1] /Bounds [] " +
            "/Encode [0 .5] /Functions [" + toBlue + "] >> >> shfill",
        axis + "/ColorSpace /DeviceCMYK /Function " + ramp + "/C0 [1 0 0 0] /C1 [0 1 0 0] >> >> shfill",
        gold + "0.4 setcolor " + triangle +
            "fill gsave 20 0 translate 30 20 scale << /ImageType 1 /Width 4 /Height 1 " +
            "/BitsPerComponent 2 /Decode [0 1] /ImageMatrix [4 0 0 1 0 0] /DataSource <1B> >> image grestore",
        "[/Indexed " + goldSpace + "3 <FF804000>] setcolorspace 72 36 scale << " +
            "/ImageType 1 /Width 4 /Height 1 /BitsPerComponent 2 /Decode [0 3] /ImageMatrix [4 0 0 1 0 0] " +
            "/DataSource <1B> >> image",
        "[/Separation (Ink) [/CIEBasedABC << /WhitePoint [0.9505 1 1.089] >>] {1 exch sub dup dup}] "
        "setcolorspace 1 setcolor " +
            triangle + "fill"};
    const TempFolder folder;
    // The one file is overwritten for each body, since Ghostscript needs a path to read. The body
    // is printed with a failure because the name of the picture is the same for them all.
    for (const std::string& body : bodies) {
        WriteFile(folder.Path("in.eps"), Program(body + " showpage"));
        const auto [ours, theirs] = DrawBothWays(folder.Path("in.eps"), "eps-unusual");
        EXPECT_LT(GetMeanDifference(*ours, *theirs), 2.5) << body;
    }
}

// PostScript paints the pixels that a filled shape touches, even if the shape encloses nothing.
// The first rectangle has no height, and the second path goes up and back down on the same line.
TEST(EpsImport, ABoxWithoutAreaIsARule) {
    const auto document = Imported(Program("1 0 0 setrgbcolor 6 10.25 60 0 rectfill "
                                           "20.25 14 moveto 0 20 rlineto 0 0 rlineto 0 -20 rlineto fill"));
    ASSERT_TRUE(document);
    const auto page = Played(*document, {0, 0, 72, 36});
    // There are two pixels to a point and rows count from the top. Row 51 covers the heights from
    // 10 to 10.5 and so holds the rule at 10.25, while row 49, from 11 to 11.5, must stay white.
    // Column 40 covers 20 to 20.5 and holds the upright line at 20.25.
    EXPECT_THAT((std::array{GetColour(*page, 70, 51), GetColour(*page, 70, 49), GetColour(*page, 40, 20)}),
                ElementsAre(red, white, red));
}

// As other programs write regions
TEST(EpsImport, AClipOfRowsWithoutHeightShowsThemAll) {
    // The first clip has lines without height at every .03 points, the second has rows .06 high
    // with gaps of .03 between them and a flat last row, and the third has upright lines without
    // width. Each stands for the same area, from 10 to 60 across and from 6 to 30 upwards.
    const std::string clips[] = {
        "6 .03 30 { 10 exch moveto 50 0 rlineto 0 0 rlineto -50 0 rlineto closepath } for",
        "6 .09 29.97 { 10 exch moveto 50 0 rlineto 0 .06 rlineto -50 0 rlineto closepath } for "
        "10 30 moveto 50 0 rlineto closepath",
        "10 .03 60 { 6 moveto 0 24 rlineto 0 0 rlineto closepath } for"};
    for (const std::string& clip : clips) {
        const auto document = Imported(Program(clip + " eoclip newpath " + redPage));
        ASSERT_TRUE(document) << clip;
        const auto page = Played(*document, {0, 0, 72, 36});
        // At two pixels to a point the area covers the columns 20 to 120 and the rows 12 to 60.
        // These three points lie just inside its corners and in the middle, and the next four lie
        // just outside its four sides.
        EXPECT_THAT(
            (std::array{GetColour(*page, 22, 14), GetColour(*page, 60, 33), GetColour(*page, 117, 57)}),
            testing::Each(red))
            << clip;
        EXPECT_THAT((std::array{GetColour(*page, 17, 33), GetColour(*page, 123, 33), GetColour(*page, 60, 9),
                                GetColour(*page, 60, 62)}),
                    testing::Each(white))
            << clip;
    }
}

// Which takes readers minutes. But where paths meet, a solid area would show a fine line.
TEST(EpsImport, AScanInASpotColourIsASinglePathOnlyWhereItIsSolid) {
    // 16#55 is 01010101, so the mask is columns one pixel wide with gaps between them, and no part
    // is solid. The other run sets the first four bytes of each row, which makes an area 32 pixels
    // (3.2 points) wide. Just that run may give a single path.
    for (const bool solid : {false, true}) {
        const auto scan =
            Imported(Program("[/Separation (Blue) /DeviceCMYK {dup 0 0}] setcolorspace 1 setcolor "
                             "72 36 scale 720 360 true [720 0 0 -360 0 360] { 90 string 0 1 89 { 1 "
                             "index exch 16#55 put } for " +
                             std::string(solid ? "dup 0 <FFFFFFFF> putinterval " : "") + "} imagemask"),
                     Kernel::ColourOrder::Cmyk);
        ASSERT_TRUE(scan);
        EXPECT_EQ(RecordsOf<TMRPolyCurve>(*scan).size() == 1, solid);
    }
}

TEST(EpsImport, StripsNarrowerThanAPixelAreOneGradientAndWiderStripesStayThemselves) {
    // These are 240 strips of .3 points, and at x the colour is red x/72 and blue 1 - x/72. At two
    // pixels to a point a strip is .6 pixels wide.
    const auto strips =
        Imported(Program("0 .3 71.9 { dup 72 div dup 0 exch 1 exch sub setrgbcolor 0 .3 36 rectfill } for"));
    ASSERT_TRUE(strips);
    // The 240 fills have to become one record with a gradient, or edges would show between them at
    // some scales.
    ASSERT_THAT(RecordsOf<TMRPolyCurve>(*strips), SizeIs(1));
    // The gradient must hold at scales other than that of the import. At x = 36, for example, red
    // should be 127 and blue 128, within 5 levels, whether a strip is .3 or 1.5 pixels wide.
    for (const int pixelsPerPoint : {1, 2, 5}) {
        const auto page = Played(*strips, {0, 0, 72, 36}, pixelsPerPoint);
        for (const int x : {3, 36, 68}) {
            const COLORREF colour = GetColour(*page, x * pixelsPerPoint, 9);
            EXPECT_NEAR(colour & 255, x * 255 / 72, 5);
            EXPECT_NEAR(colour >> 16, 255 - x * 255 / 72, 5);
        }
    }

    // Twelve stripes of 6 points alternate between black and red. They are far wider than a pixel,
    // so merging them would change the picture, and they have to stay twelve records.
    const auto flag = Imported(Program("0 1 11 { dup 2 mod 0 0 setrgbcolor 6 mul 0 6 36 rectfill } for"));
    EXPECT_THAT(RecordsOf<TMRPolyCurve>(*flag), SizeIs(12));
}

TEST(EpsImport, RingsNarrowerThanAPixelAreOneRoundGradient) {
    // ring adds a polygon of 36 corners around (36, 18) with the radius on the stack. Step i uses
    // the radius (200 - i) * .09 and a second ring .09 further in, and eofill leaves the band
    // between them. The last step has no room for an inner ring and fills a small disc. Green is 1
    // - i/200, which is the radius divided by 18.
    const auto document = Imported(Program(
        "/ring { 0 10 350 { 1 index 1 index cos mul 36 add 2 index 3 -1 roll sin mul 18 add "
        "first { moveto /first false def } { lineto } ifelse } for closepath pop } def "
        "0 1 199 { dup 200 div dup 1 exch sub 0 setrgbcolor newpath 200 exch sub .09 mul dup /first true def "
        "ring .09 sub dup .05 gt { /first true def ring } { pop } ifelse eofill } for"));
    ASSERT_TRUE(document);
    ASSERT_THAT(RecordsOf<TMRPolyCurve>(*document), SizeIs(1));
    for (const int pixelsPerPoint : {1, 4}) {
        const auto page = Played(*document, {0, 0, 72, 36}, pixelsPerPoint);
        for (const int fromCentre : {1, 6, 12, 16}) {
            const COLORREF colour = GetColour(*page, (36 + fromCentre) * pixelsPerPoint, 18 * pixelsPerPoint);
            // Green rises by about 14 levels per point outwards, so at 6 points from the centre 85
            // is expected. The tolerance shrinks as pixels get smaller: 20 levels at one pixel to
            // a point, 8 at four.
            EXPECT_NEAR(colour >> 8 & 255, fromCentre * 255 / 18, 16 / pixelsPerPoint + 4);
            EXPECT_EQ(colour >> 16, 0u);
        }
    }
}

TEST(EpsImport, AnErrorInTheProgramIsLogged) {
    std::string   log;
    // Collects what the import reports. The same string serves three imports, so it has to be
    // emptied after the first; the second must leave it empty, which is why no clearing is needed
    // before the third.
    const Setting logging(Host().log, [&](std::string_view text) { log += text; });
    // The error comes after the red page has been drawn, so there is still a document.
    EXPECT_TRUE(Imported(Program(redPage + " nosuchoperator 0 setgray 0 0 9 9 rectfill")));
    EXPECT_THAT(log, testing::HasSubstr("undefined in nosuchoperator"));
    log.clear();
    EXPECT_TRUE(Imported(Program(redPage)));
    EXPECT_EQ(log, "");
    // A page comment is all that differs from the program before, which logged nothing. It
    // announces a page that the program then does not finish with showpage.
    EXPECT_TRUE(Imported(Program("%%Page: 1 1\n" + redPage)));
    EXPECT_THAT(log, testing::HasSubstr("ends before its page does"));
}

TEST(EpsImport, ThePageArrivesAsADrawing) {
    const auto document = Imported(ReadFile(Fixture("eps/marks.eps")));
    ASSERT_TRUE(document);
    // 400 by 300 points in thousandths, with the page standing on the base line.
    EXPECT_EQ(document->GetBBox(), CRect(0, -300000, 400000, 0));

    // Text has to arrive as text, in the order in which it is drawn and with the accented letter
    // as one character.
    std::vector<CString> texts;
    for (const TMRText* record : RecordsOf<TMRText>(*document))
        texts.push_back(record->text);
    EXPECT_THAT(texts, ElementsAre(u"Plain text", u"Café"));

    // A shading must become a gradient fill of its own kind. Had it been turned into a picture or
    // into many strips, these counts would not both be 1.
    int linear = 0, elliptical = 0;
    for (const TMRPolyCurve* record : RecordsOf<TMRPolyCurve>(*document)) {
        const CFill* const fill = record->brush ? record->brush->GetFill() : nullptr;
        linear += dynamic_cast<const CFillLinear*>(fill) != nullptr;
        elliptical += dynamic_cast<const CFillEllipse*>(fill) != nullptr;
    }
    EXPECT_EQ(linear, 1);
    EXPECT_EQ(elliptical, 1);
    // The page is 400 points wide and would be 800 pixels at two to a point. A bitmap of that
    // width would mean that the whole page had been drawn as a picture.
    for (const TMRBitmap* record : RecordsOf<TMRBitmap>(*document))
        EXPECT_LT(record->bitmap->Width(), 800); // which the page has
}

TEST(EpsImport, InksArriveAsInks) {
    // Three ways to give colour stand side by side, each 24 points wide: inks, a grey and a
    // picture of one pixel. .4 setgray means .6 of black, which is 153 of 255.
    const auto document = Imported(
        Program("0 0.5 1 0.1 setcmykcolor 0 0 24 36 rectfill 0.4 setgray 24 0 24 36 rectfill 48 0 translate "
                "24 36 scale 1 1 8 [1 0 0 1 0 0] <c8003250> false 4 colorimage"),
        Kernel::ColourOrder::Cmyk);
    ASSERT_TRUE(document);
    const auto shapes = RecordsOf<TMRPolyCurve>(*document);
    ASSERT_THAT(shapes, SizeIs(2));
    // Half and a tenth of 255 are 127.5 and 25.5, and either rounding is allowed.
    const auto near = [](int level) {
        return testing::AllOf(testing::Ge(level - 1), testing::Le(level + 1));
    };
    EXPECT_THAT(InksOf(*shapes[0]), ElementsAre(0, near(128), 255, near(26)));
    EXPECT_THAT(InksOf(*shapes[1]), ElementsAre(0, 0, 0, near(153)));

    const auto bitmap =
        PlayTMetaFileToBitmap(document.get(), {72, 36}, Kernel::ColourOrder::Cmyk, false, false);
    const TovixPixels::View plates = bitmap->GetView();
    // The bitmap has one pixel to a point and four bytes to a pixel, in the order cyan, magenta,
    // yellow, black. Pixel 12 lies in the first area, pixel 60 in the picture.
    EXPECT_THAT(std::span(plates.Row(18) + 4 * 12, 4), ElementsAre(0, near(128), 255, near(26)));
    // The samples c8 00 32 50 have to come through exactly, as nothing needs converting.
    EXPECT_THAT(std::span(plates.Row(18) + 4 * 60, 4), ElementsAre(200, 0, 50, 80));
}

TEST(EpsImport, ASpotColourStaysOne) {
    const std::string program =
        gold + "0.8 setcolor 0 0 24 36 rectfill 1 setcolor 6 setlinewidth 30 0 moveto 30 36 "
               "lineto stroke 0 0 0 1 setcmykcolor 40 0 10 36 rectfill "
               "[/Separation /All /DeviceCMYK {dup dup dup}] setcolorspace 60 0 9 9 rectfill";
    // The names and tints have to survive whether the document is made for a screen or for inks.
    for (const auto order : {Kernel::ColourOrder::Bgr, Kernel::ColourOrder::Cmyk}) {
        const auto document = Imported(Program(program), order);
        ASSERT_TRUE(document);
        std::vector<std::tuple<CString, int, bool>> colours;
        for (const TMRPolyCurve* const record : RecordsOf<TMRPolyCurve>(*document)) {
            // A stroke arrives with an empty brush, and its colour is then in the pen.
            const CFill* const fill =
                record->brush->IsNone() ? record->pen->GetFill() : record->brush->GetFill();
            const CColour& colour = *dynamic_cast<const CFillSolid&>(*fill).GetColour();
            colours.emplace_back(colour.GetRealName(), colour.GetTint(), colour.IsSpotColour());
        }
        // GetTint counts in percent away from full ink, so .8 setcolor gives 20 and 1 setcolor
        // gives 0. /All counts as a spot colour without a name, and the black from setcmykcolor
        // does not.
        EXPECT_THAT(colours,
                    ElementsAre(std::tuple(u"PANTONE Gold", 20, true), std::tuple(u"PANTONE Gold", 0, true),
                                std::tuple(u"", 0, false), std::tuple(u"", 0, true)));
        const auto marks = RecordsOf<TMRPolyCurve>(*document).back();
        EXPECT_TRUE(marks->brush->GetFill()->GetLastColour()->IsRegistration());
    }
}

// For Black k and Lagoon l the procedure leaves 0 0 l k, so Lagoon shows as yellow where it has no
// ink of its own.
const std::string mixed = "[/DeviceN [/Black /Lagoon] /DeviceCMYK {0 0 4 2 roll exch}] setcolorspace ";

// Programs in stripes of 6 points, and what each of them has on the plates: cyan, magenta, yellow, black,
// Lagoon, PANTONE Gold. Ghostscript's own separation has the same.
using Stripes = std::vector<std::pair<std::string, std::array<int, 6>>>;

// Draws the stripes beside each other on one page and makes the six separations of it in two ways:
// by playing the document into a bitmap under a draw mode, and from a recorded render tree. Both
// must have the expected amount of each ink. The page has room for 12 stripes of 6 points.
void ExpectPlates(const Stripes& stripes) {
    std::string body;
    // The gsave and grestore keep colour, overprinting and scale of one program from reaching the
    // next. The step of 6 points stands outside them so that it adds up.
    for (const auto& [program, inks] : stripes)
        body += "gsave " + program + " grestore 6 0 translate\n";
    const auto document = Imported(Program(body), Kernel::ColourOrder::Cmyk);
    ASSERT_TRUE(document);
    // Recorded once without a draw mode, so that the same tree can be separated for each plate
    // below. The scale turns thousandths of a point into one pixel per point.
    TreeRenderTarget recorded;
    recorded.BeginDraw();
    recorded.SetDeviceClipRect({0, 0, 72, 36});
    recorded.SetViewTransform(T2DLtScale(1. / 1000));
    document->Play(&recorded, {0, 0, 72'000, 36'000});
    recorded.EndDraw();
    CCMYKColour spots[] = {CCMYKColour(0, u"Lagoon"), CCMYKColour(0, u"PANTONE Gold")};
    for (CCMYKColour& spot : spots)
        spot.SetIsSpotColour(true);
    // Plates 0 to 3 are the process inks, 4 is Lagoon and 5 is PANTONE Gold, in the order of the
    // expected numbers. Both modes are built in each round, and the remainders just keep the index
    // valid for the one that is not used.
    for (int plate = 0; plate < 6; ++plate) {
        // The cast relies on the process colours being numbered cyan, magenta, yellow, black from
        // 0. The spot colours are named to the process plates as excluded, since a gold stripe is
        // expected to leave nothing there.
        CDrawModeSepCMYK process(CDrawModeSepCMYK::SepColour(plate % 4));
        for (const CCMYKColour& spot : spots)
            process.AddExcludedColour(&spot);
        const CDrawModeSepSpot spot(spots[plate % 2]);
        // The cast gives both branches the common base type, so mode refers to one of the two
        // objects themselves. They must live until the replay below is done.
        const CDrawMode&       mode = plate < 4 ? static_cast<const CDrawMode&>(process) : spot;
        CBitmapRC              page;
        page.Create({72, 36}, CBitmapRC::Depth32, CRect(0, -36'000, 72'000, 0));
        page.PushDrawMode(&mode);
        document->Play(&page, document->GetBBox());
        page.PopDrawMode();
        const auto replayed = GetRenderTreeSeparation(recorded.GetTree(), {}, {}, &mode);
        // Samples the middle of each stripe, at column 6i + 3 and half the height. A plate is
        // white where it has no ink, so the amount is 255 minus the pixel: .2 of an ink gives a
        // pixel of 204 and an amount of 51.
        for (size_t i = 0; i < stripes.size(); ++i)
            for (const CBitmap* const drawn : {page.GetBitmap().get(), replayed.get()})
                EXPECT_NEAR(255 - BYTE(GetColour(*drawn, int(6 * i + 3), 18)), stripes[i].second[plate], 2)
                    << stripes[i].first << " on plate " << plate
                    << (drawn == replayed.get() ? " of the recorded page" : "");
    }
}

// The pieces can be joined without further blanks. onePixel leaves its dictionary open for the
// decoding and the data, and blackPicture completes it with a pixel of pure black.
const std::string stripe       = " 0 0 6 36 rectfill ",
                  onePixel     = "6 36 scale << /ImageType 1 /Width 1 /Height 1 "
                                 "/BitsPerComponent 8 /ImageMatrix [1 0 0 1 0 0] ",
                  blackPicture = "/DeviceCMYK setcolorspace " + onePixel +
                                 "/Decode [0 1 0 1 0 1 0 1] /DataSource <000000FF> >> image ";

TEST(EpsImport, MixedInksAndThoseThatOverprintAreEachOnTheirPlate) {
    const std::string magenta = "0 1 0 0 setcmykcolor" + stripe, over = "true setoverprint ";
    // Without overprinting, a colour clears the plates it does not use: gold over magenta leaves
    // gold alone. With it the other plates stay. setcmykcolor concerns all four process plates,
    // though, so cyan as 1 0 0 0 still clears the magenta below, unless setoverprintmode makes the
    // zeros leave their plates alone, as in the black stripe after it.
    ExpectPlates(
        {{mixed + ".2 .5 setcolor" + stripe, {0, 0, 0, 51, 128, 0}},
         {mixed + ".2 .5 setcolor 6 setlinewidth 3 0 moveto 3 36 lineto stroke", {0, 0, 0, 51, 128, 0}},
         {magenta + gold + "1 setcolor" + stripe, {0, 0, 0, 0, 0, 255}},
         {magenta + gold + "1 setcolor " + over + stripe, {0, 255, 0, 0, 0, 255}},
         {gold + "1 setcolor" + stripe + over + "0 0 0 1 setcmykcolor" + stripe, {0, 0, 0, 255, 0, 255}},
         {gold + "1 setcolor" + stripe + over + "0 setgray 6 setlinewidth 3 0 moveto 3 36 lineto stroke",
          {0, 0, 0, 255, 0, 255}},
         {gold + "1 setcolor" + stripe + magenta + over + "1 0 0 0 setcmykcolor" + stripe,
          {255, 0, 0, 0, 0, 0}},
         {magenta + over + "true setoverprintmode 0 0 0 1 setcmykcolor" + stripe, {0, 255, 0, 255, 0, 0}},
         {gold + "1 setcolor" + stripe + over + blackPicture, {0, 0, 0, 255, 0, 255}},
         {magenta + over + gold + onePixel + "/Decode [0 1] /DataSource <66> >> image ",
          {0, 255, 0, 0, 0, 102}}});
}

// Cyan and a spot colour lie side by side beneath some of them, and both where that overprints.
TEST(EpsImport, WhatOverprintsReplacesItsOwnInks) {
    // panel covers the whole stripe with gold. patch covers the heights 9 to 27 and so the middle,
    // where ExpectPlates looks; away ends at 9 and does not reach it.
    const std::string cyan = "1 0 0 0 setcmykcolor" + stripe, over = "true setoverprint ",
                      panel = gold + "1 setcolor" + stripe, patch = gold + "1 setcolor 0 9 6 18 rectfill ",
                      away = gold + "1 setcolor 0 0 6 9 rectfill ", magenta = "0 1 0 0 setcmykcolor";
    // An ink that overprints replaces its own amount and does not add to it: .4 of gold over full
    // gold gives 102, and a tint of 0 removes the gold but keeps the cyan beneath. An empty list
    // of amounts means zero on the six plates. Where gold lies under only a part, as with patch
    // and away, magenta has to clear the cyan and yet keep the gold in just that part.
    ExpectPlates(
        {{panel + over + ".4 setcolor" + stripe, {0, 0, 0, 0, 0, 102}},
         {panel + over + "0 setcolor /Helvetica-Bold findfont 40 scalefont setfont -2.6 4 moveto (I) show",
          {}},
         {cyan + over + panel + "0 setcolor" + stripe, {255, 0, 0, 0, 0, 0}},
         {mixed + ".5 1 setcolor" + stripe + over + "0 .4 setcolor" + stripe, {0, 0, 0, 0, 102, 0}},
         {panel + mixed + "1 1 setcolor " + over + stripe + ".2 0 setcolor" + stripe, {0, 0, 0, 51, 0, 255}},
         {cyan + patch + over + magenta + stripe, {0, 255, 0, 0, 0, 255}},
         {cyan + away + over + magenta + stripe, {0, 255, 0, 0, 0, 0}},
         {cyan + over + patch + magenta + stripe, {0, 255, 0, 0, 0, 255}},
         {cyan + patch + over + magenta + " 6 setlinewidth 3 0 moveto 3 36 lineto stroke",
          {0, 255, 0, 0, 0, 255}},
         {cyan + gold + "6 setlinewidth 3 9 moveto 3 27 lineto stroke " + over + magenta + stripe,
          {0, 255, 0, 0, 0, 255}},
         {cyan + patch + over + blackPicture, {0, 0, 0, 255, 0, 255}}});
}

TEST(EpsImport, NamesOfSpotColoursMayBeInTheCodePageOfOlderPrograms) {
    // PostScript itself resolves these octal escapes. The first is the single byte FC, which is ü
    // in Latin-1 but not valid UTF-8, and the second is the pair C3 BC, which is ü in UTF-8. Both
    // must give the same name.
    for (const std::string name : {"Gr\\374n", "Gr\\303\\274n"}) {
        const auto document = Imported(
            Program("[/Separation (" + name + ") /DeviceCMYK {0 exch 0 0}] setcolorspace 0 0 9 9 rectfill"));
        ASSERT_TRUE(document);
        EXPECT_EQ(RecordsOf<TMRPolyCurve>(*document).at(0)->brush->GetFill()->GetLastColour()->GetRealName(),
                  u"Grün");
    }
}

TEST(EpsImport, ShortDashesOfThickLinesStay) {
    // The line is 36 points thick and so fills the height of the page, while its dashes are just
    // .1 points long and repeat every 6 points.
    const auto document =
        Imported(Program("36 setlinewidth [.1 5.9] 0 setdash 0 18 moveto 72 18 lineto stroke"));
    ASSERT_TRUE(document);
    const auto page = Played(*document, {0, 0, 72, 36}, 10);
    // At ten pixels to a point a dash is one pixel wide and the next starts 60 pixels later. So
    // the columns 0, 60, 120 and so on must be dark and the ones between them light.
    for (int x = 0; x < 720; ++x)
        EXPECT_EQ((GetColour(*page, x, 180) & 255) < 100, x % 60 == 0) << x;
}

TEST(EpsImport, TheLogTellsOfPicturesThatHideWhatTheyShouldOverprint) {
    // under is magenta with a gold picture overprinting it. The gsave around the picture keeps its
    // scale and its overprinting from what follows.
    const std::string over  = "true setoverprint ",
                      under = "0 1 0 0 setcmykcolor" + stripe + "gsave " + over + gold + onePixel +
                              "/Decode [0 1] /DataSource <66> >> image grestore ";
    // The message is due where a picture should overprint that ground. It must not come if the
    // picture does not overprint, nor if it stands at 9 to 15 points, beside the stripe that ends
    // at 6. The first entry is spelled as a pair because the others take their type from it.
    for (const auto& [program, isTold] : {std::pair(under + over + blackPicture, true),
                                          {under + blackPicture, false},
                                          {under + over + "9 0 translate " + blackPicture, false}}) {
        std::string   log;
        const Setting logging(Host().log, [&](std::string_view text) { log += text; });
        EXPECT_TRUE(Imported(Program(program), Kernel::ColourOrder::Cmyk));
        EXPECT_EQ(log.find("overprint") != log.npos, isTold) << log;
    }
}

TEST(EpsImport, SpotColoursOfOlderProgramsStandOnTheirPlates) {
    // Gives the gold by its name with the same process inks that the Separation space has at full
    // tint, so it must land on the same plate.
    const std::string metal = "0 .3 .9 .1 (PANTONE Gold) findcmykcustomcolor ";
    // The tint goes to the named plate and not to the inks that describe it: .8 of gold is 204
    // there and nothing elsewhere. Black is a process ink and lands on its own plate, and All
    // lands on the six. setseparationgray and the pictures count lightness, so .8 leaves .2 of ink
    // (51), and the sample 33, which is also .2, leaves .8 (204).
    ExpectPlates(
        {{metal + ".8 setcustomcolor" + stripe, {0, 0, 0, 0, 0, 204}},
         {"1 .8 0 (PANTONE Gold) findrgbcustomcolor 1 setcustomcolor" + stripe, {0, 0, 0, 0, 0, 255}},
         {"0 0 0 1 (Black) findcmykcustomcolor .4 setcustomcolor" + stripe, {0, 0, 0, 102, 0, 0}},
         {"1 1 1 1 (All) findcmykcustomcolor 1 setcustomcolor" + stripe, {255, 255, 255, 255, 255, 255}},
         {".8 setseparationgray" + stripe, {51, 51, 51, 51, 51, 51}},
         {"6 36 scale 1 1 8 [1 0 0 1 0 0] {<33>} " + metal + "customcolorimage", {0, 0, 0, 0, 0, 204}},
         {"6 36 scale 1 1 8 [1 0 0 1 0 0] {<33>} separationimage", {204, 204, 204, 204, 204, 204}}});
}

TEST(EpsImport, ASpotColourIsKeptInPalettesPatternsAndWhateverDescribesIt) {
    // /None has to leave no ink at all. Entry 2 of the palette 00 55 AA FF is AA, or 170. The
    // shading runs upwards and is sampled at half its length, beyond the bound at .25, so the
    // second function applies, whose table is 66 throughout and gives 102. In the palette of
    // process inks, entry 1 is 33 00 00 66, which is 51 of cyan and 102 of black.
    ExpectPlates(
        {{"[/Separation /None /DeviceGray {1 exch sub}] setcolorspace 1 setcolor" + stripe, {}},
         {"[/DeviceN [/None] /DeviceGray {1 exch sub}] setcolorspace 1 setcolor" + stripe, {}},
         {"[/Indexed " + goldSpace + "3 <0055AAFF>] setcolorspace 2 setcolor" + stripe, {0, 0, 0, 0, 0, 170}},
         {"0 0 6 36 rectclip << /ShadingType 2 /Coords [0 0 0 36] /ColorSpace " + goldSpace +
              "/Function << /FunctionType 3 /Domain [0 1] /Bounds [.25] /Encode [0 1 0 1] /Functions [<< "
              "/FunctionType 2 /N 1 /Domain [0 1] >> << /FunctionType 0 /Domain [0 1] /Range [0 1] /Size [2] "
              "/BitsPerSample 8 /DataSource <6666> >>] >> >> shfill",
          {0, 0, 0, 0, 0, 102}},
         {"[/Indexed /DeviceCMYK 1 <00000000 33000066>] setcolorspace 1 setcolor" + stripe,
          {51, 0, 0, 102, 0, 0}},
         {"[/Separation /Lagoon [/CIEBasedABC << /WhitePoint [0.9505 1 1.089] >>] {1 exch sub dup dup}] "
          "setcolorspace .4 setcolor" +
              stripe,
          {0, 0, 0, 0, 102, 0}},
         {"<< /PatternType 1 /PaintType 1 /TilingType 1 /BBox [0 0 9 9] /XStep 9 /YStep 9 /PaintProc { pop " +
              gold +
              "1 setcolor 0 0 9 9 rectfill } >> matrix makepattern setpattern 6 setlinewidth "
              "3 0 moveto 3 36 lineto stroke",
          {0, 0, 0, 0, 0, 255}}});
}

// What becomes a clipped picture beside them changes nothing.
TEST(EpsImport, TheLogNamesSpotColoursThatAPictureMixesWithOtherInks) {
    // These keys are shared by two kinds of picture, so the image type and the decoding are added
    // where they are used.
    const std::string pixels = "/Width 1 /Height 1 /BitsPerComponent 8 /ImageMatrix [1 0 0 1 0 0] ";
    const std::string ramp   = "<< /ShadingType 2 /ColorSpace /DeviceCMYK /Coords [18 0 36 0] /Function << "
                               "/FunctionType 2 /Domain [0 1] /N 1 /C0 [1 0 0 0] /C1 [0 1 0 0] >> >> ";
    std::string       log;
    const Setting     logging(Host().log, [&](std::string_view text) { log += text; });
    // From left to right: the same mixed picture drawn twice up to 18 points, a clipped shading to
    // 27, a pattern of that shading to 36, a masked picture to 54, and a plain fill of Lagoon to
    // 72.
    const auto        document = Imported(
               Program("2 {" + mixed + "gsave 18 36 scale << /ImageType 1 " + pixels +
                       "/Decode [0 1 0 1] /DataSource <4080> >> image grestore} repeat gsave 18 0 9 36 rectclip " +
                       ramp + "shfill grestore gsave << /PatternType 2 /Shading " + ramp +
                       ">> matrix makepattern setpattern 27 0 moveto 9 0 rlineto 0 36 rlineto fill grestore "
                              "gsave 36 0 translate 18 36 scale /DeviceCMYK setcolorspace << /ImageType 4 /MaskColor [0 0 "
                              "0 0] " +
                       pixels + "/Decode [0 1 0 1 0 1 0 1] /DataSource <40800000> >> image grestore " + mixed +
                       "0 1 setcolor 54 0 18 36 rectfill"),
               Kernel::ColourOrder::Cmyk);
    ASSERT_TRUE(document);
    EXPECT_THAT(log, testing::HasSubstr("Lagoon"));
    // Two pictures mix the same ink, but its name may be logged just once. The check before is
    // needed too, since find and rfind also agree when nothing is found.
    EXPECT_EQ(log.find("Lagoon"), log.rfind("Lagoon"));
    // Black is the other ink of the mixture, but as a process ink it loses nothing in a picture of
    // process inks.
    EXPECT_THAT(log, testing::Not(testing::HasSubstr("Black")));
    // The fill after the pictures has to keep its spot colour, so that a picture that mixes Lagoon
    // does not spoil it for the rest of the page.
    const auto shapes = RecordsOf<TMRPolyCurve>(*document);
    ASSERT_FALSE(shapes.empty());
    EXPECT_EQ(shapes.back()->brush->GetFill()->GetLastColour()->GetRealName(), u"Lagoon");
}

TEST(EpsImport, InksOfTheProcessThatAreNamedAsSeparationsStandOnTheirOwnPlates) {
    // Turns a tint k into 0 0 0 k. The Yellow case likewise ends as 0 0 y 0, and the one of Cyan
    // and Black as c 0 0 k, so each should equal the setcmykcolor written beside it.
    const std::string black = "/DeviceCMYK {0 0 0 4 -1 roll}] ", paint = "0 0 72 36 rectfill ";
    const std::pair<std::string, std::string> cases[] = {
        {"[/Separation /Black " + black + "setcolorspace 1 setcolor ", "0 0 0 1"},
        {"[/Separation (Black) " + black + "setcolorspace .2 setcolor ", "0 0 0 .2"},
        {"[/Indexed [/Separation /Black " + black + "1 <00ff>] setcolorspace 1 setcolor ", "0 0 0 1"},
        {"[/Separation /Yellow /DeviceCMYK {0 0 3 -1 roll 0}] setcolorspace 1 setcolor ", "0 0 1 0"},
        {"[/DeviceN [/Cyan /Black] /DeviceCMYK {0 0 3 -1 roll}] setcolorspace 1 .4 setcolor ", "1 0 0 .4"}};
    // Each case is painted twice over the page, first by name and then in plain process inks.
    // Record 2i therefore has to match record 2i + 1, and the count is checked before the records
    // are paired.
    std::string page;
    for (const auto& [named, inks] : cases)
        page += named + paint + inks + " setcmykcolor " + paint;
    for (const auto order : {Kernel::ColourOrder::Bgr, Kernel::ColourOrder::Cmyk}) {
        const auto document = Imported(Program(page), order);
        ASSERT_TRUE(document);
        const auto shapes = RecordsOf<TMRPolyCurve>(*document);
        ASSERT_THAT(shapes, SizeIs(2 * std::size(cases)));
        for (size_t i = 0; i < std::size(cases); ++i) {
            // Compares inks where the document has them and RGB otherwise, both packed into one
            // number whose bytes are then compared one at a time.
            const auto colour = [&](size_t index) {
                const CColour& colour =
                    *dynamic_cast<const CFillSolid&>(*shapes[index]->brush->GetFill()).GetColour();
                return order == Kernel::ColourOrder::Cmyk ? dynamic_cast<const CCMYKColour&>(colour).GetCMYK()
                                                          : colour.GetRGB();
            };
            for (const int shift : {0, 8, 16, 24})
                EXPECT_NEAR(colour(2 * i) >> shift & 255, colour(2 * i + 1) >> shift & 255, 1)
                    << cases[i].first;
        }
    }
}

TEST(EpsImport, NeutralPixelsOfAPhotographAreMadeOfAllInksLikeTheirNeighbours) {
    // The two pixels are 80 80 80 and 80 80 82, a pure grey and its almost equal neighbour. If
    // greys went to black ink alone, as is usual for drawn greys, the first would stand out as a
    // speck.
    const auto document =
        Imported(Program("72 36 scale /DeviceRGB setcolorspace << /ImageType 1 /Width 2 /Height 1 "
                         "/BitsPerComponent 8 /Decode [0 1 0 1 0 1] /ImageMatrix [2 0 0 1 0 0] "
                         "/DataSource <808080 808082> >> image"),
                 Kernel::ColourOrder::Cmyk);
    ASSERT_TRUE(document);
    const auto pictures = RecordsOf<TMRBitmap>(*document);
    ASSERT_THAT(pictures, SizeIs(1));
    const BYTE* const pixels = pictures[0]->bitmap->GetView().Row(0);
    // Each pixel has four bytes, one per ink, and the second pixel starts at 4.
    for (int ink = 0; ink < 4; ++ink)
        EXPECT_NEAR(pixels[ink], pixels[4 + ink], 5) << ink;
}

// Whether Ghostscript converts them or we do, and on a page that arrives as one picture
TEST(EpsImport, ColoursAreLikeThoseOfBrushesBesideThem) {
    // Uses the same two profiles for both directions, and the flag chooses which of them is the
    // target. The brushes and the import then have one common definition of the right colour.
    struct : WideDocument {
        CPtr<const CGDIColourTransform> GetWorkingTransform(bool inks, const CString&) const override {
            const auto transform = MakePtr<CGDIColourTransform>();
            transform->SetLogColSpaceRgb(u"WideGamutRGB.icc");
            transform->SetLogColSpaceCmyk(u"ps_cmyk.icc");
            transform->SetDestinationProfile(inks ? u"ps_cmyk.icc" : u"WideGamutRGB.icc", inks);
            return transform;
        }
    } colours;
    const std::string
        picture = " 72 36 scale 1 1 8 [1 0 0 1 0 0] ",
        box     = " 0 0 72 36 rectfill",
        ramp    = "/ShadingType 2 /Coords [0 0 72 0] /Function << /FunctionType 2 /Domain [0 1] /N 1 ";
    // Cells of .1 by .1 points are 720 by 360 on this page, or 259,200, so the pattern is drawn as
    // one picture. Each program has to define setInks before it.
    const std::string tooManyCells =
        " << /PatternType 1 /PaintType 1 /TilingType 1 /BBox [0 0 .1 .1] /XStep .1 /YStep .1 /PaintProc "
        "{ pop setInks 0 0 .1 .1 rectfill } >> matrix makepattern setpattern 0 0 72 36 rectfill";
    // Every program in a list shows one colour in another way. CC 66 00 33 is .8 .4 0 .2 in bytes,
    // and 33 99 66 is .2 .6 .4. The colours are given in the other kind than the document's, so
    // that a conversion is needed in each case.
    const struct {
        Kernel::ColourOrder::Type order;
        std::vector<std::string>  programs; // of one colour
    } cases[] = {{Kernel::ColourOrder::Bgr,
                  {".8 .4 0 .2 setcmykcolor" + box, picture + "<CC660033> false 4 colorimage",
                   "<< /ColorSpace /DeviceCMYK " + ramp + "/C0 [.8 .4 0 .2] /C1 [.8 .4 0 .2] >> >> shfill",
                   "[/Separation (Sea) /DeviceCMYK { dup .8 mul exch dup .4 mul exch .2 mul 0 exch }] "
                   "setcolorspace 1 setcolor" +
                       box,
                   "/setInks { .8 .4 0 .2 setcmykcolor } def" + tooManyCells}},
                 {Kernel::ColourOrder::Cmyk,
                  {".2 .6 .4 setrgbcolor" + box, picture + "<339966> false 3 colorimage",
                   "<< /ColorSpace /DeviceRGB " + ramp + "/C0 [.2 .6 .4] /C1 [.2 .6 .4] >> >> shfill",
                   "/setInks { .2 .6 .4 setrgbcolor } def" + tooManyCells}}};
    for (const auto& [order, programs] : cases) {
        const bool inks   = order == Kernel::ColourOrder::Cmyk;
        const auto brush  = colours.GetWorkingTransform(inks, {});
        // Converts the colour directly, without PostScript, to have the value a brush would get.
        // The numbers are the same as in the programs: 51, 153 and 102 for .2 .6 .4.
        DWORD      wanted = 0;
        ASSERT_TRUE(inks ? brush->TransformRGBColour(RGB(51, 153, 102), &wanted, COLOR_CMYK)
                         : brush->TransformCMYKColour(0xCC660033, &wanted, COLOR_RGB));
        tagImportInfo wishes;
        wishes.SetColourManager(&colours);
        wishes.SetColourOrder(order);
        for (const std::string& program : programs) {
            SCOPED_TRACE(program);
            const auto document = ImportEPS(Program(program), &wishes, nullptr);
            ASSERT_TRUE(document);
            const auto        page  = PlayTMetaFileToBitmap(document.get(), {72, 36}, order, false, false);
            const auto        view  = page->GetView();
            // Picks the pixel in the middle of the page. Its size in bytes depends on the layout:
            // four for inks, three for Bgr24 and four for the other RGB layout.
            const BYTE* const pixel = view.Row(18) + 36 * (inks                                        ? 4
                                                           : view.layout == TovixPixels::Layout::Bgr24 ? 3
                                                                                                       : 4);
            // Bytes in the bitmap start with cyan or with blue. In wanted, cyan is the highest of
            // four bytes and blue the highest of three, so the shift starts at 24 or 16 and falls
            // by 8.
            for (int i = 0; i < (inks ? 4 : 3); ++i)
                EXPECT_NEAR(pixel[i], wanted >> (inks ? 24 - 8 * i : 16 - 8 * i) & 255, 3) << i;
        }
    }
}

TEST(EpsImport, WorkingInksThatNothingLeadsIntoKeepNoFileFromBeingDrawn) {
    // Breaks the name of the B2A0 table, which leads from the connection space into the inks, so
    // the profile still opens as a file but lacks that way in. The search must find the name,
    // since its result is written to without a check.
    struct : WideDocument {
        HPROFILE GetWorkingCMYKProfile() const override {
            File              profile                   = ReadFile(otherPress);
            const std::string into                      = "B2A0";
            *std::ranges::search(profile, into).begin() = 'x';
            return TovixICM::OpenMemory(profile);
        }
    } colours;
    tagImportInfo wishes;
    wishes.SetColourManager(&colours);
    // Both kinds of document are tried, and each has to be drawn in spite of such a profile.
    for (const auto order : {Kernel::ColourOrder::Bgr, Kernel::ColourOrder::Cmyk}) {
        wishes.SetColourOrder(order);
        EXPECT_TRUE(ImportEPS(Program(redPage), &wishes, nullptr));
    }
}

TEST(EpsImport, AProfileInTheCommentsLeadsIntoTheWorkingSpace) {
    // Offers just a working RGB space and no ready transform, so the conversion has to come from
    // the two profiles: the one in the file and this one.
    struct : IColourManager {
        bool                            IsCMYKDocument() const override { return false; }
        CPtr<const CGDIColourTransform> GetWorkingTransform(bool, const CString&) const override {
            return nullptr;
        }
        HPROFILE GetWorkingRGBProfile() const override {
            return CColourProfile::OpenProfile(Kernel::RefRawData::Load(FromUtf8(wideProfile)));
        }
    } colours;
    std::string hex;
    // Writes the profile as hexadecimal digits, 32 bytes to a line. The first byte and each 32nd
    // after it start a new line with a percent sign, which keeps the data a PostScript comment.
    for (int count = 0; const BYTE byte : ReadFile(screenProfile))
        hex += FormatA(count++ % 32 ? "%02X" : "\n%% %02X", byte);
    const File file = Program("%%BeginICCProfile: (screen) -1 Hex" + hex + "\n%%EndICCProfile\n" + redPage);

    FilterEPS     filter;
    tagImportInfo wishes;
    wishes.SetColourManager(&colours);
    // Imports anew at each call and reads wishes by reference, so the setting changed further down
    // takes effect.
    const auto colour = [&] {
        return GetColour(*Played(*filter.LoadTMF(file, &wishes), {0, 0, 72, 36}), 9, 9);
    };
    const BYTE     pure[]    = {255, 0, 0};
    // Has Little CMS convert pure red from the screen's profile to the wide one with relative
    // colorimetric intent, as an independent answer to compare with.
    const auto     wanted    = Transicc("-t1 -i" + screenProfile + " -o" + wideProfile, pure, 3, 3);
    const COLORREF converted = colour();
    for (int channel = 0; channel < 3; ++channel)
        EXPECT_NEAR(converted >> 8 * channel & 255, wanted.at(channel), 2);
    // With the profile ignored, the red must come through unconverted, which also shows that the
    // difference above came from the comments.
    wishes.SetIgnoreICCProfile(true);
    EXPECT_EQ(colour(), red);
}

TEST(EpsImport, FilesOfOtherPrograms) {
    const TempFolder folder;
    // Input for fig2dev: a circle, a filled polygon and a line of text.
    WriteFile(folder.Path("in.fig"),
              AsFile("#FIG 3.2\nLandscape\nCenter\nInches\nLetter\n100\nSingle\n-2\n1200 2\n"
                     "1 3 0 2 1 4 50 -1 20 0 1 0 1500 1500 900 900 1500 1500 2400 1500\n"
                     "2 1 1 3 2 7 40 -1 -1 6 0 0 -1 0 0 3\n300 300 3600 600 2700 2700\n"
                     "4 0 0 30 -1 0 24 0 4 255 900 2500 1500 Figure\\001\n"));
    WriteFile(
        folder.Path("in.svg"),
        AsFile("<svg xmlns='http://www.w3.org/2000/svg' width='200pt' height='100pt' viewBox='0 0 200 100'>"
               "<linearGradient id='g'><stop stop-color='gold'/><stop offset='1' "
               "stop-color='navy'/></linearGradient>"
               "<rect width='200' height='100' rx='20' fill='url(#g)'/><circle cx='60' cy='50' r='30' "
               "fill='none' "
               "stroke='red' stroke-width='6'/><text x='100' y='60' font-size='30' "
               "fill='white'>Logo</text></svg>"));
    // The names label the pictures and the figures in the report. Each command writes out.eps into
    // the folder it runs in, replacing the one before it.
    const std::pair<const char*, const char*> makers[] = {
        {"plot", "gnuplot -e \"set term postscript eps color; set output 'out.eps'; plot sin(x), cos(x) with "
                 "points\""},
        {"surface",
         "gnuplot -e \"set term epscairo; set output 'out.eps'; set isosamples 20; splot x*y with pm3d\""},
        {"figure", "fig2dev -L eps in.fig out.eps"},
        {"logo", "rsvg-convert -f eps -o out.eps in.svg"},
        {"photo", "convert rose: eps3:out.eps"}};
    for (const auto& [name, command] : makers) {
        SCOPED_TRACE(name);
        // The commands use relative names, so they have to run inside the folder. A program that
        // fails ends the test here, before an old out.eps could be compared in its place.
        ASSERT_EQ(test::Run("cd " + folder.Path() + " && " + command).status, 0);
        const auto [ours, theirs] = DrawBothWays(folder.Path("out.eps"), std::string("eps-") + name);
        RecordProperty(name, std::to_string(GetMeanDifference(*ours, *theirs)));
        // The limit is twice that of the tests with their own programs, and the second measure
        // looks for ink in places where the other picture has none.
        EXPECT_LT(GetMeanDifference(*ours, *theirs), 5);
        EXPECT_LT(GetStrayInk(ours->GetHBITMAP(), theirs->GetHBITMAP()), 0.05);
    }
}

TEST(EpsImport, OnlyTheFirstPageOfWhatIsPostScript) {
    // This lacks the %! at the start, so it is not taken for PostScript. The next one is, but just
    // sets a clip and draws nothing, and that gives no document either.
    EXPECT_FALSE(Imported(AsFile(redPage)));
    EXPECT_FALSE(Imported(Program("0 0 10 10 rectclip")));
    // The second page would reach to 200 points in both directions, so the box shows whether it
    // has been let in.
    const auto first = Imported(AsFile("%!\n" + redPage + "showpage 0 0 200 200 rectfill showpage"));
    ASSERT_TRUE(first);
    EXPECT_EQ(first->GetBBox(), CRect(0, -36000, 72000, 0));
}

TEST(EpsImport, TheBoxIsThePageWhereverItStands) {
    // From -100 to 2000 and from -100 to 1000 is 2100 by 1100 points. Filling the clip path marks
    // whatever area the page has, so a page that misses part of the box gives a smaller size.
    const std::string box = "%%BoundingBox: -100 -100 2000 1000\n", everything = "clippath fill\n";
    // The second text puts its box at the end of the file, and the header just says so.
    for (const std::string& text :
         {"%!\n" + box + everything,
          "%!PS-Adobe-3.0 EPSF-3.0\n%%BoundingBox: (atend)\n" + everything + "%%Trailer\n" + box}) {
        const auto document = Imported(AsFile(text));
        ASSERT_TRUE(document);
        EXPECT_EQ(document->GetBBox().Size(), CSize(2100000, 1100000));
    }
}

TEST(EpsImport, HostileProgramsAreContained) {
    // outside has a file that the programs try to reach, and scratch takes the temporary files of
    // the import, so both can be listed afterwards.
    const TempFolder outside, scratch;
    WriteFile(outside.Path("secret"), AsFile("secret"));
    // Kept to be put back at the end. If the variable was not set, it is /tmp afterwards.
    const std::string before = getenv("TMPDIR") ? getenv("TMPDIR") : "/tmp";
    setenv("TMPDIR", scratch.Path().c_str(), 1);

    // Each is an error, which keeps the red and never gets to the black.
    for (const std::string& attempt :
         {"(" + outside.Path("secret") + ") (r) file pop", "(" + outside.Path("new") + ") (w) file pop",
          "(%pipe%touch " + outside.Path("new") + ") (r) file pop",
          "(" + outside.Path("secret") + ") deletefile", std::string("nonsense")}) {
        SCOPED_TRACE(attempt);
        const auto document = Imported(Program(redPage + attempt + " 0 setgray 0 0 72 36 rectfill"));
        ASSERT_TRUE(document);
        EXPECT_EQ(GetColour(*Played(*document, {0, 0, 72, 36}), 9, 9), red);
    }

    // SetTimeLimit hands back the former limit, which is restored for the tests that follow. The
    // endless loop must end with no document.
    const int limit = TovixPostScript::SetTimeLimit(1);
    EXPECT_FALSE(Imported(Program("{} loop")));
    TovixPostScript::SetTimeLimit(limit);

    // Restored before the folders are listed. The listing of outside must have its one file and no
    // other: it was not deleted and nothing new was made. scratch must be empty, even after the
    // program that ran out of time.
    setenv("TMPDIR", before.c_str(), 1);
    EXPECT_THAT(test::Run("ls " + outside.Path()).output, "secret\n");
    EXPECT_THAT(test::Run("ls -A " + scratch.Path()).output, IsEmpty());
}

TEST(EpsImport, CellsLeaveNoSeamsAndStayInsideThePicture) {
    // The cells start .25 points to the right of the origin, so the last of them runs from 60.25
    // to 70.25 and has to be cut at 65.
    const auto document = Imported(Program(
        "<< /PatternType 1 /PaintType 1 /TilingType 1 /BBox [0 0 10 10] /XStep 10 /YStep 10 /PaintProc { pop "
        "1 0 0 setrgbcolor 0 0 10 10 rectfill 0 setgray 1 1 8 2 rectfill } >> [1 0 0 1 .25 0] makepattern "
        "setpattern 0 0 65 36 rectfill"));
    ASSERT_TRUE(document);
    // Works the box out again from the records, so that a cell sticking out of the rectangle would
    // show.
    document->GetRecords().CalculateBounds();
    EXPECT_EQ(document->GetBBox(), CRect(0, -36000, 65000, 0));
    const auto page = Played(*document, {0, 0, 72, 36});
    // Column 30 and row 68 are 15 points across and just under 2 up, which is inside the black bar
    // of the second cell.
    EXPECT_EQ(GetColour(*page, 30, 68), RGB(0, 0, 0));
    // Row 60 lies just below 6 points, above the bars. It crosses each joint between cells up to
    // the edge at 65 points, and a seam would show there as a lighter pixel.
    for (int x = 0; x < 130; ++x)
        ASSERT_EQ(GetColour(*page, x, 60), red) << x;
}

TEST(EpsImport, StripesRunThroughTheCellsOfAPattern) {
    // The stripes fill half of each cell of 10 points, and the cells are shifted by .3 so that
    // their joints fall between pixels.
    for (const bool upright : {true, false}) {
        const auto document = Imported(
            Program("<< /PatternType 1 /PaintType 1 /TilingType 1 /BBox [0 0 10 10] /XStep 10 /YStep 10 "
                    "/PaintProc { pop 1 0 0 setrgbcolor 0 0 " +
                    std::string(upright ? "5 10" : "10 5") +
                    " rectfill } >> [1 0 0 1 .3 .3] makepattern setpattern 0 0 72 36 rectfill"));
        ASSERT_TRUE(document);
        const auto page = Played(*document, {0, 0, 72, 36});
        // Follows a stripe and a gap across the joints. Column 46 is at 23 points, 2.7 into a cell
        // that starts at 20.3 and so within the 5 that are red; column 56 is 7.7 into it and must
        // be white. Rows 65 and 55 do the same for the level stripes.
        for (int i = 1; i < 71; ++i) {
            ASSERT_EQ(upright ? GetColour(*page, 46, i) : GetColour(*page, i, 65), red) << upright << i;
            ASSERT_EQ(upright ? GetColour(*page, 56, i) : GetColour(*page, i, 55), white) << upright << i;
        }
    }
}

TEST(EpsImport, AShadingHasNoDarkRim) {
    // Both ends of this ramp have full red, as do the corners of the triangle below. A pixel with
    // less red can come just from an edge blended with something dark.
    const std::string ramp = "/Function << /FunctionType 2 /Domain [0 1] /N 1 /C0 [1 1 0] /C1 [1 .5 0] >> ";
    for (const std::string& shading :
         {"/ShadingType 3 /Coords [36 18 0 36 18 15.3] " + ramp,
          std::string("/ShadingType 4 /DataSource [0 10 2 1 0 0  0 61 9 1 1 0  0 33 34 1 0 0] ")}) {
        const auto document = Imported(Program("<< /ColorSpace /DeviceRGB " + shading + ">> shfill"));
        ASSERT_TRUE(document);
        // A rim can appear at one scale and vanish at another, so several are tried. The radius of
        // 15.3 also puts the edge of the circle between pixels.
        for (const int pixelsPerPoint : {1, 3, 8}) {
            const auto page = Played(*document, {0, 0, 72, 36}, pixelsPerPoint);
            int        dark = 0;
            for (int y = 0; y < 36 * pixelsPerPoint; ++y)
                for (int x = 0; x < 72 * pixelsPerPoint; ++x)
                    dark += (GetColour(*page, x, y) & 255) < 250; // its red is full, as the paper's
            EXPECT_EQ(dark, 0) << shading << pixelsPerPoint;
        }
    }
}

TEST(EpsImport, AShadingKeepsItsSharpChanges) {
    const std::string half  = "<< /FunctionType 2 /Domain [0 1] /N 1 /C0 [1 0 0] /C1 [1 0 0] >> ";
    const std::string other = "<< /FunctionType 2 /Domain [0 1] /N 1 /C0 [0 0 1] /C1 [0 0 1] >> ";
    // Two constant functions meet at .5, so the colour jumps from red to blue halfway. The axis
    // rises by 9 over 72 points, which makes the edge lean by an eighth of a pixel per row.
    const auto document     = Imported(Program("<< /ColorSpace /DeviceRGB /ShadingType 2 /Coords [0 0 72 9] "
                                                   "/Extend [true true] /Function << /FunctionType 3 /Domain [0 1] "
                                                   "/Bounds [.5] /Encode [0 1 0 1] /Functions [" +
                                               half + other + "] >> >> shfill showpage"));
    ASSERT_TRUE(document);
    constexpr int pixelsPerPoint = 4;
    const auto    page           = Played(*document, {0, 0, 72, 36}, pixelsPerPoint);
    int           left           = 0; // of the change, in each row
    // Finds the first column in each row that is no longer red. From one row to the next it may
    // move by one pixel at most, so a ragged or stepped edge fails. The first row looked at has
    // none to compare with.
    for (int y = 1; y < 36 * pixelsPerPoint - 1; ++y) {
        int x = 0;
        while (x < 72 * pixelsPerPoint && (GetColour(*page, x, y) & 255) > 127)
            ++x;
        if (y > 1) {
            ASSERT_LE(std::abs(x - left), 1) << y;
        }
        left = x;
    }
}

TEST(EpsImport, WhatGoesBackTooFarKeepsThePage) {
    // There is one gsave, so the second grestore goes back beyond what the program itself has
    // saved, as grestoreall may do too. The place and clip of the page must survive that, and so
    // must the red drawn afterwards.
    for (const std::string back : {"grestoreall ", "grestore grestore "}) {
        const auto document = Imported(Program("gsave 9 9 translate " + back + redPage));
        ASSERT_TRUE(document);
        document->GetRecords().CalculateBounds();
        EXPECT_EQ(document->GetBBox(), CRect(0, -36000, 72000, 0));
    }
}

// As files for printers do, and all of cairo's
TEST(EpsImport, AProgramThatSetsItsOwnPageStaysWithinTheBox) {
    // The box starts at 67 46 and is 72 by 36 points. A start that resets the matrix or the page
    // size would move the marks away from it or cut them off.
    const auto program = [](const std::string& start) {
        return Program(
            start + " 1 0 0 setrgbcolor 67 46 40 20 rectfill 0 setgray /Times-Roman findfont 12 scalefont "
                    "setfont 70 68 moveto (Page) show 110 46 29 36 rectclip << /ShadingType 2 /ColorSpace "
                    "/DeviceRGB /Coords [110 0 139 0] /Function << /FunctionType 2 /Domain [0 1] /N 1 "
                    "/C0 [0 0 1] /C1 [1 1 0] >> /Extend [true true] >> shfill showpage",
            "%%BoundingBox: 67 46 139 82\n");
    };
    const auto drawn  = [](const File& file) { return Played(*Imported(file), {0, 0, 72, 36}); };
    // The other way in, which draws straight into a bitmap of a given size: 144 by 72, the page at
    // two pixels to a point.
    const auto fitted = [](const File& file) { return FilterEPS().Load(file, CSize(144, 72), nullptr); };

    const auto plain = drawn(program("")), plainFitted = fitted(program(""));
    // Column 1 and row 70 lie in the red rectangle at the lower left. Without these checks two
    // blank pictures would count as equal below.
    ASSERT_EQ(GetColour(*plain, 1, 70), red);
    ASSERT_EQ(GetColour(*plainFitted, 1, 70), red);
    for (const std::string start :
         {"<< /PageSize [300 200] >> setpagedevice", "<< /PageSize [30 20] >> setpagedevice",
          "<< /HWResolution [300 300] >> setpagedevice", "a4", "initgraphics",
          "matrix defaultmatrix setmatrix", "<< /Duplex true /Policies << /PageSize 3 >> >> setpagedevice"}) {
        EXPECT_LT(GetMeanDifference(*drawn(program(start)), *plain), 0.5) << start;
        if (!start.starts_with("<< /HWR")) { // which asks for another size in pixels
            EXPECT_LT(GetMeanDifference(*fitted(program(start)), *plainFitted), 0.5) << start;
        }
    }

    const auto document = Imported(Program("<< /PageSize [300 200] >> setpagedevice " + redPage, ""));
    ASSERT_TRUE(document); // without a box, the page is as large as it says
    EXPECT_EQ(GetColour(*Played(*document, {0, 0, 72, 36}), 9, 9), red);
}

TEST(EpsImport, APatternOfTooManyCellsGivesOnePicture) {
    // 720 by 360 cells would be 259,200 shapes. They have to become one bitmap over the whole
    // page, at two pixels to a point, and leave no paths.
    const auto document = Imported(Program(
        "<< /PatternType 1 /PaintType 1 /TilingType 1 /BBox [0 0 .1 .1] /XStep .1 /YStep .1 /PaintProc "
        "{ pop 1 0 0 setrgbcolor 0 0 .1 .1 rectfill } >> matrix makepattern setpattern 0 0 72 36 rectfill"));
    ASSERT_TRUE(document);
    EXPECT_THAT(RecordsOf<TMRPolyCurve>(*document), IsEmpty());
    ASSERT_THAT(RecordsOf<TMRBitmap>(*document), SizeIs(1));
    EXPECT_EQ(RecordsOf<TMRBitmap>(*document)[0]->bitmap->Size(), CSize(144, 72));
    EXPECT_EQ(GetColour(*Played(*document, {0, 0, 72, 36}), 9, 9), red);
}

TEST(EpsImport, HostilePagesOfTheChild) {
    // Reads one page into a new driver and plays whatever has arrived, even if the reading broke
    // off. Close has to be sent before the document is fetched. The result tells whether the whole
    // page could be read.
    const auto read = [](const File& pdf) {
        EPSDriver                   driver;
        stPS_CONFIG                 config{EPSDriver::Callback, &driver};
        TovixPostScript::DeviceLink device(config);
        T2DDblRect                  box;
        device.StartPage();
        const bool whole = TovixPostScript::ReadPage(pdf, device, box);
        device.Send(TovixPostScript::Close);
        if (const auto document = driver.GetMetaFile())
            PlayTMetaFileToBitmap(document.get(), {16, 16}, Kernel::ColourOrder::Bgr, false, false);
        return whole;
    };
    const File good = ReadFile(Fixture("eps/plain.pdf"));
    // The intact page has to be read in full, or the damaged ones would show nothing. What read
    // returns for those is not compared with anything here.
    ASSERT_TRUE(read(good));
    ForEachDamaged(good, 600, read);

    const TempFolder folder;
    WriteFile(folder.Path("a.eps"), Program(gold + "1 setcolor 0 0 9 9 rectfill"));
    // Without compression the page content and the colour space stand in the file as plain bytes,
    // so damage reaches them directly and not just the packed data.
    test::Run("gs -q -dSAFER -dEPSCrop -sDEVICE=pdfwrite -dCompatibilityLevel=1.3 -dCompressPages=false -o " +
              folder.Path("a.pdf") + " " + folder.Path("a.eps"));
    const File spot = ReadFile(folder.Path("a.pdf"));
    // Makes sure that the intact file has a spot colour to chart, so that the loop below starts
    // from one that exercises this code.
    ASSERT_FALSE(TovixPostScript::MakeTintChart(spot).empty());
    // The chart is made from the damaged page and then read back against that same page, so both
    // steps meet the damage.
    ForEachDamaged(spot, 300, [](const File& pdf) {
        TovixPostScript::ReadTintChart(pdf, AsFile(TovixPostScript::MakeTintChart(pdf)), false);
    });
}
