// The driver as a host may call it, with what the interpreter never sends
#include "TovixGDI/Fills.h"
#include "TovixGDI/LineStyles.h"
#include "tests/eps/Samples.h"

using namespace test;
using namespace TovixPostScript;
using testing::ElementsAre, testing::SizeIs;

namespace {

// In thousandths of a point with y upwards, so the sides are 20 points long. The first point is
// repeated to give ClosePath its own, and there is one operation for each of the five points.
constexpr CPoint square[]   = {{0, 0}, {20000, 0}, {20000, 20000}, {0, 20000}, {0, 0}};
constexpr BYTE   outlined[] = {MoveTo, LineTo, LineTo, LineTo, ClosePath};
constexpr CRect  squareInPoints(0, 0, 20, 20);

// Being a driver itself, the fixture lets a test call the do functions directly, on a page that is
// already open.
struct Driver : testing::Test, EPSDriver {
    Driver() { Open(); }

    void Open() {
        stPSDEVCAP caps;
        doOpen(&caps);
    }

    // The page can be fetched only after doClose. It then belongs to the caller, and is null if
    // nothing was drawn.
    std::unique_ptr<TMetaFile> Close() {
        doClose();
        return GetMetaFile();
    }
};

} // namespace

TEST_F(Driver, DashesArePercentsOfTheWidth) {
    // An empty array stands for a style that is not dashed.
    const auto spacing = [&](int width, std::vector<float> dashes, float phase) {
        const stPSDVLINE  line{{}, width, dashes, phase};
        const auto        style  = GetLineStyle(&line);
        const auto* const dashed = dynamic_cast<const CLineStyleDashed*>(style.get());
        return dashed ? dashed->GetSegmentSpacing() : CWordArray();
    };
    EXPECT_THAT(spacing(1000, {3000, 500}, 0), ElementsAre(300, 50));
    // A phase of 1 swaps the dash and the gap.
    EXPECT_THAT(spacing(1000, {3000, 500}, 1), ElementsAre(50, 300));
    // Rounded to the nearest: 8000 / 6000 is 133.3 percent and 4000 / 6000 is 66.7.
    EXPECT_THAT(spacing(6000, {8000, 4000}, 0), ElementsAre(133, 67));
    // 3000 times the width would be 300000 percent, which is cut to the largest WORD.
    EXPECT_THAT(spacing(1, {3000, 1}, 0), ElementsAre(65535, 100));
    // No percentage can be taken of a width of zero, so the line stays solid.
    EXPECT_THAT(spacing(0, {3000, 500}, 0), ElementsAre());
}

TEST_F(Driver, ATurnedShadingTurnsTheWayOfItsMatrix) {
    // The matrix takes (x, y) to (-y, x), so the axis to the right turns upwards: black lies at
    // the bottom and red at the top.
    const PSDVSHADE shade{{square, outlined},
                          0,
                          {.coords = {0, 0, 20000, 0}, .from = {0, 0, 0}, .to = {1, 0, 0}},
                          {0, 1, -1, 0, 0, 0}};
    EXPECT_EQ(doShade(&shade), 0);
    const auto page = Played(*Close(), squareInPoints);
    // Green and blue are zero along the way, so the whole colour as a number is its red byte.
    EXPECT_GT(test::GetColour(*page, 20, 1), 230u);
    EXPECT_LT(test::GetColour(*page, 20, 38), 25u);
}

TEST_F(Driver, AShadingWithoutAPathFillsTheClip) {
    const PSDVSHADE shade{{}, 0, {PSDVSHADE::Shading::Radial, {0, 0, 0, 5000, 0, 9000}}};
    // With neither path nor clip there is nothing to fill, and 1 tells so.
    EXPECT_EQ(doShade(&shade), 1);

    // The first area runs past the five points and the second starts before them. The box below is
    // that of the third alone, so the other two were dropped.
    const stPSDVCLIP::SubPath areas[] = {
        {.firstPoint = 3, .pointCount = 99}, {.firstPoint = -1, .pointCount = 2}, {.pointCount = 5}};
    const int        rules[] = {0, 0, 0};
    const stPSDVCLIP clip{{square, outlined}, areas, rules};
    doClip(&clip);
    EXPECT_EQ(doShade(&shade), 0);
    const auto document = Close();
    EXPECT_EQ(document->GetBBox(), CRect(0, -20000, 20000, 0));
    EXPECT_TRUE(
        dynamic_cast<const CFillConical*>(RecordsOf<TMRPolyPolygon>(*document).at(0)->brush->GetFill()));
}

TEST_F(Driver, AGlyphOfTheTransparentColourStillShows) {
    const BYTE      inked[] = {1, 0, 0, 0};
    const PSDVGLYPH glyph{2, 2, inked, 0, 20000, 20000, 20000, 192, 192, 192};
    doGlyph(&glyph);
    const auto page = Played(*Close(), squareInPoints);
    // The first of the four cells is the inked one, and it appears at the lower left; the cell
    // diagonally opposite stays white.
    EXPECT_EQ(test::GetColour(*page, 2, 37), RGB(192, 192, 192));
    EXPECT_EQ(test::GetColour(*page, 37, 2), white);
}

TEST_F(Driver, HostileBlocksAreIgnored) {
    // Among the depths are negative and odd ones, and 1 << 30, which times a width of 3 no longer
    // fits 32 bits.
    for (const bool inks : {false, true})
        for (const int depth : {-1, 0, 1, 7, 8, 24, 32, 1 << 30}) {
            SetCMYK(inks);
            Open();
            const PSDVIMGS start{3, 2, {square[0], square[1], square[3]}, depth, 1};
            doImgStr(&start);
            // Five rows for a height of two, some too short and some too long. Getting through
            // them is the whole test.
            for (const size_t length : {0, 1, 12, 12, 100}) {
                const File     bytes(length, 0x55);
                const PSDVIMGR row{bytes};
                doImgRow(&row);
            }
            doImgEnd();
            if (const auto document = Close())
                Played(*document, squareInPoints);
        }

    Open();
    PSDVFONT unknown{PSDVFONT::Select, 7};
    PSDVCHAR letter{u'a'};
    doFont(&unknown);
    EXPECT_EQ(doChar(&letter), 1);
    // 100 by 100 cells would take 10000 bytes of ink, while five are given.
    const PSDVGLYPH unfilled{100, 100, outlined, 0, 0, 10, 10};
    doGlyph(&unfilled);
    EXPECT_FALSE(Close());
}

TEST_F(Driver, ACopyHasTheFontsButNoPage) {
    PSDVFONT font{PSDVFONT::Define, 0, "Courier"};
    ASSERT_EQ(doFont(&font), 0);
    // The font was defined in the first driver only, so selecting number 0 here works just because
    // the copy took it over.
    EPSDriver copy(*this);
    font.request = PSDVFONT::Select;
    font.matrix  = {1, 0, 0, 10000.f / 101333, 0, 0};
    copy.doFont(&font);
    PSDVCHAR letter{u'a'};
    EXPECT_EQ(copy.doChar(&letter), 0);
    // A letter of Courier is 0.6 of its size wide: 10000 gives 6000, with some room for rounding.
    EXPECT_NEAR(letter.advanceX, 6000, 10);

    const stPSDVPOLY shape{{square, outlined}};
    // The copy was not opened itself, so the shape has no page to go to.
    copy.doPoly(&shape);
    EXPECT_FALSE(copy.GetMetaFile());
}
