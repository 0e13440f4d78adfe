/*
 * Checks the mask blending functions on bitmaps one row high, small enough to work out each
 * expected byte by hand. Make packs a byte list into a bitmap, a blend changes the target in
 * place, and BytesOf turns the result back into a list to compare. Expected values are rounded
 * down, so a change of rounding in a blend shows up here.
 */
#include "src/devices/Blend.h"

#include "src/bitmaps/MemoryBitmap.h"
#include "src/colour/CMYKColour.h"
#include "src/colour/RGBColour.h"

#include <gtest/gtest.h>

#include <tuple>

using namespace TovixGDI;

namespace {

using Bytes = std::vector<BYTE>;

// One row
CMemoryBitmap Make(int depth, const Bytes& bytes, CBitmap::Order order = Kernel::ColourOrder::Bgr) {
    // The width follows from the byte count: 12 bytes make 3 pixels at 32 bits and 12 at 8. The
    // count must fill whole pixels, as the copy below has no bound of its own.
    CMemoryBitmap bitmap(int(bytes.size() * 8 / depth), 1, depth, order);
    std::ranges::copy(bytes, bitmap.GetBits());
    return bitmap;
}

Bytes BytesOf(const CBitmap& bitmap) { return {bitmap.GetBits(), bitmap.GetBits() + bitmap.GetTotalBytes()}; }

TEST(Blend, AWideMaskIsInvertedAndIgnoresTheMode) {
    const auto source = Make(32, {10, 20, 30, 40, 10, 20, 30, 40});
    auto       narrow = Make(32, Bytes(8, 128));
    auto       wide   = narrow;
    Blend32NT(narrow, source, Make(8, {255, 0}), Fill::Multiply);
    Blend32NT(wide, source, Make(32, {0, 9, 9, 9, 255, 9, 9, 9}), Fill::Multiply);
    // Multiply gives 10 * 128 / 255 = 5 under mask 255; mask 0 keeps the 128s.
    EXPECT_EQ(BytesOf(narrow), Bytes({5, 10, 15, 255, 128, 128, 128, 128}));
    // Only the first byte of each wide mask pixel counts, so the 9s do nothing. Here 0 copies the
    // source, fourth byte included, and 255 keeps the target.
    EXPECT_EQ(BytesOf(wide), Bytes({10, 20, 30, 40, 128, 128, 128, 128}));
}

TEST(Blend, ColoursArriveInTheOrderOfThePixels) {
    const CRect one(0, 0, 1, 1);
    auto        light = Make(32, Bytes(4, 0));
    auto        inks  = Make(32, Bytes(4, 0), Kernel::ColourOrder::Cmyk);
    BlendColourWithMask(light, CRGBColour(RGB(1, 2, 3)), 255, Make(8, {255}), nullptr, one, one,
                        Fill::Normal);
    BlendColourWithMask(inks, CCMYKColour(MakeKymc(1, 2, 3, 4)), 255, Make(8, {255}), nullptr, one, one,
                        Fill::Normal);
    EXPECT_EQ(BytesOf(light), Bytes({3, 2, 1, 0}));
    EXPECT_EQ(BytesOf(inks), Bytes({1, 2, 3, 4}));
}

TEST(Blend, Flattening) {
    const CRGBColour white(0xFFFFFF);
    const auto       alpha  = Make(8, {0, 128, 255});
    auto             whole  = Make(32, Bytes(12, 1));
    auto             masked = whole;
    const CRect      all    = whole.GetClipRect();
    BlendToColour(whole, alpha, white, nullptr);
    BlendToColourMasked(masked, alpha, Make(8, {0, 1, 0}), white, all, all, all);
    // Alpha 128 leaves (1 * 128 + 255 * 127) / 255 = 127, and the fourth byte is cleared.
    EXPECT_EQ(BytesOf(whole), Bytes({255, 255, 255, 0, 127, 127, 127, 0, 1, 1, 1, 0}));
    // A mask value of 1 already selects its pixel in full; unselected pixels keep even their
    // fourth byte.
    EXPECT_EQ(BytesOf(masked), Bytes({1, 1, 1, 1, 127, 127, 127, 0, 1, 1, 1, 1}));
}

TEST(Blend, PuttingBehind) {
    auto front = Make(32, Bytes(12, 0));
    auto alpha = Make(8, {255, 0, 128});
    Blend_FillAlpha_DstTransInv(front, alpha, front.GetClipRect(), Make(32, Bytes(12, 200)),
                                Make(8, {90, 90, 128}), front.GetClipRect());
    EXPECT_EQ(BytesOf(front), Bytes({0, 0, 0, 0, 200, 200, 200, 0, 65, 65, 65, 0}));
    // Two alphas of 128 join as 255 - 127 * 127 / 255 = 191, and the back supplies about a third
    // of the colour, 65 of 200.
    EXPECT_EQ(BytesOf(alpha), Bytes({255, 90, 191}));
}

TEST(Blend, Masks) {
    auto mask = Make(8, {0, 255, 128});
    MultiplyMask(mask, Make(8, {200, 200, 200}));
    EXPECT_EQ(BytesOf(mask), Bytes({0, 200, 100}));
    BlendPaperTexture(mask, Make(8, {255, 255, 128}), 128, mask.GetClipRect(), mask.GetClipRect());
    // This starts from the mask left by the multiplication above: 100 * 128 / 255 = 50, then the
    // texture's 128 halves it to 25.
    EXPECT_EQ(BytesOf(mask), Bytes({0, 100, 25}));

    auto grey = Make(32, Bytes(8, 9));
    BlendMaskToGrey(grey, Make(32, Bytes(8, 0)), Make(8, {0, 128}));
    EXPECT_EQ(BytesOf(grey), Bytes({9, 9, 9, 9, 127, 127, 127, 9}));
}

TEST(Blend, ATargetTakesLightAndShade) {
    const auto fill     = Make(32, {0, 0, 0, 128, 64, 64, 64, 255});
    auto       screened = Make(32, {0, 0, 255, 255, 0, 0, 255, 255});
    auto       lit      = screened;
    Blend32Fill32Bitmap(screened, fill, false);
    Blend32Fill32Bitmap(lit, fill, true);
    // Screening with black changes no colour, yet the fill's fourth byte still replaces the
    // target's.
    EXPECT_EQ(BytesOf(screened), Bytes({0, 0, 255, 128, 64, 64, 255, 255}));
    // A dark fill multiplies at double strength: 2 * 64 * 255 / 255 = 128.
    EXPECT_EQ(BytesOf(lit), Bytes({0, 0, 0, 128, 0, 0, 128, 255}));
}

TEST(BlendHostile, OnlyWhatAllBitmapsHaveIsTouched) {
    const auto  source = Make(32, {1, 1, 1, 1, 2, 2, 2, 2, 3, 3, 3, 3});
    const auto  mask   = Make(8, {255, 255});
    const CRect large(0, 0, 1000, 1000);
    auto        target = Make(32, Bytes(12, 0));

    Blend32NT(target, source, mask, CRect(5, 0, 1, 1), large, large, Fill::Normal);
    Blend32NT(target, source, mask, CRect(INT32_MIN, INT32_MIN, INT32_MAX, INT32_MAX), large, large,
              Fill::Normal);
    Blend32NT(target, mask, mask, Fill::Normal);
    Blend32NT(target, CMemoryBitmap(), mask, Fill::Normal);
    EXPECT_EQ(BytesOf(target), Bytes(12, 0));

    Blend32NT(target, source, mask, CRect(-1, 0, 1000, 1000), large, large, Fill::Normal);
    // Starting at -1 puts source pixel 1 on target pixel 0. The mask is two pixels wide, so
    // nothing follows.
    EXPECT_EQ(BytesOf(target), Bytes({2, 2, 2, 255, 0, 0, 0, 0, 0, 0, 0, 0}));
}

TEST(Blend, RampsScaleEachChannelInItsPlace) {
    DWORD table[256];
    MakeColourRamp(table, 0x77FF8001);
    EXPECT_EQ(std::tuple(table[0], table[128], table[255]), std::tuple(0u, 0x804000u, 0xFF8001u));
    MakeColourRampKYMC(table, 0x77FF8001);
    // The top byte is scaled here too, 0x77 * 128 / 255 = 0x3B, where the plain ramp leaves it
    // zero.
    EXPECT_EQ(std::tuple(table[128], table[255]), std::tuple(0x3B804000u, 0x77FF8001u));
    MakeColourRamp(nullptr, 0);
}

} // namespace
