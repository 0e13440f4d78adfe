/*
 * Checks the operations on whole pictures: copying with alpha and clipping, changes in place,
 * splitting into channels and joining them again, and conversions of colour. Most tests run a
 * table of small pictures written as one word per pixel and compare the words afterwards. The
 * returned bool is often checked too, since it tells whether there was anything to do. The last
 * test measures a bitmap object instead of a view.
 */
#include "platform/pixels/PixelServices.h"
#include "src/bitmaps/MemoryBitmap.h"
#include "tests/support/Pixels.h"

#include <gtest/gtest.h>

using namespace Kernel;
using namespace test;
using enum TovixPixels::Layout;

TEST(CopyPixels, AlphaArrivesAsItIsSeen) {
    BYTE plane     = 0x33;
    // Four ways in which a source can state its alpha: a transparent index in grey, the same in a
    // palette, a separate plane, and a fourth byte that does not count. The view keeps only a
    // pointer to plane.
    View keyedGrey = Picture(Grey8, {7}), indexed = Picture(Pal8, {7}),
         withPlane             = Picture(Bgr24, {0x010203});
    View unused                = Picture(Rgb32, {0x00030201});
    keyedGrey.transparentIndex = indexed.transparentIndex = 7;
    withPlane.alpha                                       = &plane;
    unused.alphaCounts                                    = false;

    // A source without alpha arrives opaque. Going from 8 to 16 bits shifts, so 0x01 becomes
    // 0x0100, but the alpha is filled to 0xFFFF. The unused byte becomes 0xFF in Bgr32, yet a copy
    // to its own layout keeps it as 0.
    const struct {
        View                from;
        TovixPixels::Layout to;
        uint64_t            expected;
    } cases[] = {
        {Picture(Rgb24, {0x030201}), Bgr32, 0xFF010203},
        {Picture(Rgb24, {0x030201}), Rgb64, 0xFFFF030002000100},
        {Picture(Rgb24, {0x030303}), GreyA32, 0xFFFF0300},
        {Picture(Cmyk32, {0x04030201}), Cmyk32A8, 0xFF04030201},
        {Picture(Cmyka40, {0x0504030201}), Cmyk32A8, 0x0504030201},
        {Picture(Rgb64, {0x1234000300020001}), Bgr64, 0x1234000100020003},
        {keyedGrey, Rgb32, 0x00070707},
        {indexed, GreyA16, 0x0007},
        {withPlane, Bgr32, 0x33010203},
        {unused, Bgr32, 0xFF010203},
        {unused, Rgb32, 0x00030201},
    };
    for (const auto& item : cases) {
        const View to = Blank(item.to, 1, 1);
        EXPECT_TRUE(CopyPixels(to, item.from));
        EXPECT_EQ(WordsOf(to)[0], item.expected) << &item - cases;
    }
}

TEST(CopyPixels, EqualPalettesKeepRepeatedColoursApart) {
    // Entries 1 and 2 are equal, and so are 0 and 3. A search by colour would merge them and give
    // 0 1 1 0, so with equal palettes the indices themselves must be copied.
    const auto palette = PaletteOf({0, 0xFF, 0xFF, 0});
    const View to      = Blank(Pal4, 4, 1, palette);
    CopyPixels(to, Picture(Pal2, {3, 2, 1, 0}, 1, palette));
    EXPECT_EQ(WordsOf(to), (Words{3, 2, 1, 0}));
}

TEST(CopyPixels, HostileRectanglesChangeTheCommonAreaOrNothing) {
    // The source is 3 wide and 2 high, the target 2 by 2. Clipping one rectangle shifts the other:
    // from (-1, -1) the first source pixel lands at (1, 1), and towards (-2, -1) the target's
    // first pixel comes from (2, 1), which is 6. The extreme rectangles would overflow if their
    // widths were taken in 32 bits.
    const struct {
        CRect from, to;
        Words expected;
    } cases[] = {
        {{1, 0, 3, 2}, {0, 0, 9, 9}, {2, 3, 5, 6}},
        {{-1, -1, 9, 9}, {0, 0, 9, 9}, {0, 0, 0, 1}},
        {{0, 0, 9, 9}, {-2, -1, 9, 9}, {6, 0, 0, 0}},
        {{0, 0, INT32_MAX, INT32_MAX}, {1, 0, INT32_MAX, 1}, {0, 1, 0, 0}},
        {{INT32_MIN, INT32_MIN, INT32_MAX, INT32_MAX}, {0, 0, 2, 2}, {0, 0, 0, 0}},
        {{2, 2, 0, 0}, {0, 0, 2, 2}, {0, 0, 0, 0}},
    };
    for (const auto layout : {Pal4, Grey8, Bgr24, Cmyk32A8})
        for (const auto& item : cases) {
            const View to = Blank(layout, 2, 2);
            // The result is true only if some pixel was copied, and an expectation of four zeros
            // stands for none.
            EXPECT_EQ(CopyPixels(to, Picture(layout, {1, 2, 3, 4, 5, 6}, 2), &item.from, &item.to),
                      item.expected != Words(4));
            EXPECT_EQ(WordsOf(to), item.expected) << &item - cases;
        }
    EXPECT_FALSE(CopyPixels({}, Blank(Rgb24, 1, 1)));
}

TEST(CopyPixels, OverlappingAreasOfOneBitmap) {
    const View  view = Picture(Grey8, {1, 2, 3, 4, 5, 6, 7, 8, 9}, 3);
    const CRect to(1, 1, 3, 3);
    // Copying row by row from the top would read the middle row after it had changed and end in 7
    // 4 1. The 5 in the last place shows that the old pixels were used.
    CopyPixels(view, view, nullptr, &to);
    EXPECT_EQ(WordsOf(view), (Words{1, 2, 3, 4, 1, 2, 7, 4, 5}));
}

TEST(Services, ChangeBitmapsInPlace) {
    // Reaches past the one-row pictures below, so it also tests clipping. The first pixel must
    // stay as it was.
    const CRect second(1, 0, 5, 5);
    const auto  clear = [&](const View& view) { return ClearImage(view, 0x8000FF10, &second); };
    const auto  matte = [](const View& view) { return BlendMatteWithAlpha(view, RGB(255, 0, 100)); };
    const auto  grey  = [](const View& view) { return MakeGreyscale(view, view); };
    const auto  alpha = [&](const View& view) { return SetAlpha(view, 0x80, &second); };
    // With alpha 0x33, a fifth, green 255 over the matte gives red 204, green 51 and blue 80, or
    // 0xFFCC3350. Grey of pure red is 0x4D, and in CMYK the same red becomes black ink of 255 - 77
    // = 0xB2. Clearing and setting alpha widen a byte by repeating it, so 0x80 becomes 0x8080.
    // Inverting leaves alpha alone.
    const struct {
        std::function<bool(const View&)> change;
        TovixPixels::Layout              layout;
        Words                            before, after;
    } cases[] = {
        {clear, Bgr32, {1, 1, 1}, {1, 0x8010FF00, 0x8010FF00}},
        {clear, Rgb48, {1, 1}, {1, 0x0000FFFF1010}},
        {clear, Pal2, {3, 3}, {3, 1}},
        {clear, Cmyka40, {1, 1}, {1, 0x8000FF10}},
        {matte, Bgr32, {0x00123456, 0xFF123456, 0x3300FF00}, {0xFFFF0064, 0xFF123456, 0xFFCC3350}},
        {matte, GreyA32, {0x00001234, 0xFFFF1234}, {0xFFFF5858, 0xFFFF1234}},
        {matte, Cmyk32A8, {0x0011111111}, {0xFF006400FF}},
        {matte, Bgr24, {5}, {5}},
        {grey, Rgb32, {0x400000FF, 0x0000FF00}, {0x404D4D4D, 0x00969696}},
        {grey, Cmyka40, {0x7700FFFF00}, {0x77B2000000}},
        {alpha, Rgb64, {1, 1}, {1, 0x8080000000000001}},
        {alpha, Cmyk32A8, {1, 1}, {1, 0x8000000001}},
        {SwapColourOrder, Rgb16, {0xF801}, {0x081F}},
        {SwapColourOrder, Bgr64, {0x0004000300020001}, {0x0004000100020003}},
        {InvertPixels, GreyA16, {0x1001}, {0x10FE}},
        {InvertPixels, Pal1, {0, 1}, {1, 0}},
    };
    for (const auto& item : cases) {
        const View view = Picture(item.layout, item.before);
        // The matte on Bgr24 finds no alpha to blend with, so it must change nothing and return
        // false.
        EXPECT_EQ(item.change(view), item.before != item.after);
        EXPECT_EQ(WordsOf(view), item.after) << &item - cases;
    }
}

TEST(Services, AlphaAndChannelsGoOutAndComeBack) {
    for (const auto layout : AllLayouts()) {
        const View original = Noise(layout, 600, 3), rebuilt = Blank(layout, 600, 3);
        const View mask    = Blank(IsWide(layout) ? Grey16 : Pal8, 600, 3);
        int        channel = 0;
        // StripChannel fails at the first channel that does not exist, which ends the loop and
        // leaves their number in channel, such as 24 / 8 = 3 for Rgb24.
        for (; StripChannel(mask, original, channel); ++channel)
            ReplaceChannel(rebuilt, mask, channel);
        EXPECT_EQ(channel, Describe(layout).bitsPerPixel / Describe(layout).bitsPerChannel);

        // The loop has already restored alpha as one of the channels. Setting it to 0 makes sure
        // that what is compared below came through StripAlpha and SetAlphaBits.
        SetAlpha(rebuilt, 0);
        EXPECT_TRUE(StripAlpha(mask, original));
        EXPECT_EQ(SetAlphaBits(rebuilt, mask), Describe(layout).alpha);
        // Where no channel could be taken out, rebuilt is still blank and there is nothing to
        // compare.
        EXPECT_TRUE(!channel || WordsOf(rebuilt) == WordsOf(original)) << int(layout);

        const View other = Blank(Bgr32, 600, 3);
        CopyAlpha(other, original);
        // The last of 600 * 3 = 1800 pixels. Its colour must still be 0, as only alpha is copied.
        EXPECT_EQ(ColoursOf(other)[1799], ColoursOf(original)[1799] & 0xFF000000);
    }
}

TEST(Services, AlphaIsInUseUnlessAllOfItIsFullOrZero) {
    // Zero throughout counts as a byte nobody filled in, not as an invisible picture. A mixture of
    // 0 and full is real alpha, even when the two lie in different rows.
    EXPECT_FALSE(IsAlphaTransparent(Picture(Bgr32, {1, 2})));
    EXPECT_FALSE(IsAlphaTransparent(Picture(GreyA32, {0xFF000000, 0xFFFF0000})));
    EXPECT_TRUE(IsAlphaTransparent(Picture(Bgr32, {0, 0xFF000000}, 2)));
    EXPECT_TRUE(IsAlphaTransparent(Picture(Cmyk32A8, {0x8000000000})));
    // Alpha does not count as ink, so 0x11 there does no harm, while a single step of yellow below
    // does.
    EXPECT_TRUE(IsKOnly(Picture(Cmyka40, {0x11FF000000})));
    EXPECT_FALSE(IsKOnly(Picture(Cmyk32, {0, 0x00010000})));
}

TEST(Services, HueSaturationAndLightnessComeBack) {
    EXPECT_EQ(RGBToHSL(RGB(0, 255, 255)), (std::array{180.0, 1.0, 0.5}));
    // The step is odd, so the lowest byte passes through all its values while some 16800 colours
    // are tried.
    for (COLORREF colour = 0; colour <= 0xFFFFFF; colour += 997)
        ASSERT_EQ(HSLToRGB(RGBToHSL(colour)), colour);

    int red = 200, green = 0, blue = 255;
    // Black moves to 51 and white stays, so a channel v becomes 51 + v * 204 / 255, and 200 gives
    // 211.
    Recolour(51, 51, 51, red, green, blue);
    EXPECT_EQ(RGB(red, green, blue), RGB(211, 51, 255));
}

TEST(BaseBitmap, MeasuresFollowFromTheShape) {
    TovixGDI::CMemoryBitmap bitmap;
    ASSERT_TRUE(bitmap.Create(8, 2, 48, ColourOrder::Rgb, BitmapOrigin::Top));
    EXPECT_EQ(GetImageType(bitmap), SupportedFormat::Rgb48);
    EXPECT_EQ(bitmap.GetNumChannels(), 3);
    // One row of 8 pixels at 6 bytes, then 3 pixels more. With the origin at the top, later rows
    // lie at higher addresses.
    EXPECT_EQ(bitmap.GetBits(CPoint(3, 1)) - bitmap.GetBits(), 8 * 6 + 3 * 6);
    // 8 by 2 grows five times to 40 by 10 and is centred, with (40 - 10) / 2 = 15 above it.
    EXPECT_EQ(bitmap.GetThumbnailRect(CSize(40, 40)), CRect(0, 15, 40, 25));
    // Rows of 5 bytes are padded to 8, and 3 * 8 = 24. A size too large for 64 bits is reported as
    // INT64_MAX instead of wrapping.
    EXPECT_EQ(CBaseBitmap::GetBytesNeeded(5, 3, 8, 4), 24);
    EXPECT_EQ(CBaseBitmap::GetBytesNeeded(INT32_MAX, INT32_MAX, 64, 4), INT64_MAX);
}
