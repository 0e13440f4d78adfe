/*
 * Checks two searches for what can be seen in a bitmap: CBitmapStripper covers it with rectangles,
 * and FindAlphaBounds finds a single one around it, by alpha or by a key colour. WithVisible makes
 * bitmaps that are clear except in given areas, and StripsOf and BoundsOf run the searches and
 * require success. Rectangles leave out their right and bottom edges.
 */
#include "platform/pixels/PixelServices.h"
#include "tests/bitmaps/Samples.h"

#include <random>

// Strips and bounds around what is visible

namespace TovixGDI {
namespace {

CPtr<CLtBitmap> WithVisible(CSize size, const std::vector<CRect>& areas, BYTE alpha = 255, int depth = 32,
                            CBitmap::Order order = Bgr) {
    const auto bitmap = MakePtr<CLtBitmap>();
    // SetAlpha below touches only the areas, so the tests rely on this call leaving 0 elsewhere.
    bitmap->CreateNoFill(size.cx, size.cy, depth, order, Bottom);
    for (const CRect& area : areas)
        Kernel::SetAlpha(*bitmap, alpha, &area);
    bitmap->SetTransparent(true);
    return bitmap;
}

std::vector<CRect> StripsOf(const CPtr<CLtBitmap>& bitmap, const CBitmapStripper& stripper = {}) {
    Kernel::CRectList strips;
    EXPECT_TRUE(stripper.GetStrips(strips, bitmap));
    return strips;
}

// Eight clear columns, 4 to 11, are bridged; nine, 4 to 12, part the strips. A strip starts one
// pixel further left and up where there is room: column 13 becomes 12, row 1 becomes 0.
TEST(Stripper, BridgesSmallGapsAndJoinsStrips) {
    EXPECT_THAT(StripsOf(WithVisible({20, 3}, {{0, 1, 4, 2}, {12, 1, 15, 2}})),
                ElementsAre(CRect(0, 0, 15, 2)));
    EXPECT_THAT(StripsOf(WithVisible({20, 3}, {{0, 1, 4, 2}, {13, 1, 16, 2}})),
                ElementsAre(CRect(0, 0, 4, 2), CRect(12, 0, 16, 2)));

    const auto square = WithVisible({40, 40}, {{10, 10, 30, 30}});
    EXPECT_THAT(StripsOf(square), ElementsAre(CRect(9, 9, 30, 30)));
    CBitmapStripper stripper;
    // The rows 10 to 29 now fall into bands of 8, 8 and 4; each strip begins a row early, so
    // neighbours share a row.
    stripper.SetJoinVertically(false);
    EXPECT_THAT(StripsOf(square, stripper),
                ElementsAre(CRect(9, 9, 30, 18), CRect(9, 17, 30, 26), CRect(9, 25, 30, 30)));

    const auto tee = WithVisible({60, 4}, {{0, 0, 60, 2}, {28, 2, 32, 4}});
    EXPECT_THAT(StripsOf(tee, stripper), ElementsAre(CRect(0, 0, 60, 4)));
    stripper.SetAdaptiveSizing(true);
    EXPECT_THAT(StripsOf(tee, stripper), ElementsAre(CRect(0, 0, 60, 2), CRect(27, 1, 32, 4)));
}

TEST(Stripper, TheThresholdMeansTheSameInEveryDepth) {
    CBitmapStripper stripper;
    stripper.SetStripSize(1);
    stripper.SetTransparencyThreshold(100);
    for (const auto& [depth, order] :
         {std::pair(32, Bgr), {64, Rgb}, {40, Cmyk}, {16, GreyAlpha}, {32, GreyAlpha}}) {
        const CRect spot(2, 0, 3, 1);
        EXPECT_THAT(StripsOf(WithVisible({4, 4}, {spot}, 100, depth, order), stripper), ElementsAre());
        EXPECT_THAT(StripsOf(WithVisible({4, 4}, {spot}, 101, depth, order), stripper), ElementsAre(spot));
    }
    EXPECT_THAT(StripsOf(WithVisible({4, 4}, {}, 255, 24)), ElementsAre());
    Kernel::CRectList strips;
    EXPECT_FALSE(stripper.GetStrips(strips, MakeLt(1, 1, 24, {0})));
}

TEST(Stripper, CoversEveryVisiblePixel) {
    std::mt19937 random(3);
    for (int round = 0; round < 200; ++round) {
        std::vector<CRect> areas(1 + random() % 60);
        for (CRect& area : areas)
            area = CRect(CPoint(random() % 70, random() % 70), CSize(1 + random() % 10, 1 + random() % 10));
        CBitmapStripper stripper;
        stripper.SetStripSize(round % 10 == 9 ? INT_MAX : round % 10 - 1);
        stripper.SetAdaptiveSizing(random() & 1);
        stripper.SetJoinVertically(random() & 1);

        const auto bitmap = WithVisible({80, 80}, areas);
        for (const CRect& strip : StripsOf(bitmap, stripper)) {
            ASSERT_TRUE(strip.left >= 0 && strip.top >= 0 && strip.right <= 80 && strip.bottom <= 80);
            Kernel::SetAlpha(*bitmap, 0, &strip);
        }
        // Clearing alpha under each strip must leave no word but 0; a pixel that the strips missed
        // would keep its alpha.
        ASSERT_THAT(WordsOf(*bitmap), testing::Each(0u)) << round;
    }
}

CRect BoundsOf(const CBitmap& bitmap, std::optional<COLORREF> key = {}) {
    AlphaBoundsScan scan{.noKey = !key, .key = key.value_or(0)};
    EXPECT_TRUE(FindAlphaBounds(&bitmap, scan));
    return scan.bounds;
}

TEST(AlphaBounds, ByAlpha) {
    // Left and top lie beyond right and bottom: that is what a search leaves which met no visible
    // pixel. Alpha 1 still counts as invisible, 2 does not.
    const CRect nothing(9, 9, 0, 0);
    for (const auto& [depth, order] : {std::pair(32, Bgr), {64, Rgb}, {40, Cmyk}, {16, GreyAlpha}})
        EXPECT_EQ(BoundsOf(*WithVisible({9, 9}, {{5, 1, 6, 2}, {2, 7, 3, 8}}, 2, depth, order)),
                  CRect(2, 1, 6, 8));
    EXPECT_EQ(BoundsOf(*WithVisible({9, 9}, {{0, 0, 9, 9}}, 1)), nothing);
    EXPECT_EQ(BoundsOf(*WithVisible({9, 9}, {}, 255, 24)), nothing);

    AlphaBoundsScan untouched{.bounds = nothing};
    EXPECT_FALSE(FindAlphaBounds(MakeLt(1, 1, 32, {0}, Kymc).get(), untouched));
    EXPECT_EQ(untouched.bounds, nothing);
}

TEST(AlphaBounds, ByKey) {
    // Entries 0 and 2 are both red. Red as a key hides both and leaves column 1; index 0 as a key
    // leaves columns 1 and 2, and so does red once the bitmap has a transparent index of its own.
    const auto indexed = MakeIndexed(4, 1, 4, {0xFF, 0xFF00, 0xFF}, {0, 1, 2, 0});
    EXPECT_EQ(BoundsOf(*indexed, 0xFF), CRect(1, 0, 2, 1));
    EXPECT_EQ(BoundsOf(*indexed, PALETTEINDEX(0)), CRect(1, 0, 3, 1));
    indexed->SetTransparentColour(PALETTEINDEX(0));
    EXPECT_EQ(BoundsOf(*indexed, 0xFF), CRect(1, 0, 3, 1));
    // The fourth byte takes part in the comparison, so only the middle pixel differs from the key.
    EXPECT_EQ(BoundsOf(*MakeLt(3, 1, 32, {0x00FF0000, 0xFFFF0000, 0x00FF0000}), 0xFF), CRect(1, 0, 2, 1));
    EXPECT_EQ(BoundsOf(*MakeLt(2, 1, 48, {0xFFFF00000000, 0xFFFF}), 0xFF), CRect(1, 0, 2, 1));
}

} // namespace
} // namespace TovixGDI
