/*
 * Checks the functions that read and write rows of pixels in each layout, and the lookup of
 * layouts and formats. Known bytes are read as colours, single bits are written next to others,
 * and positions outside a view are gathered. Whole conversions are then compared with and without
 * AVX2, and with Little CMS. The format tests need no pixels and check which layout or format is
 * chosen.
 */
#include "platform/base/Processor.h"
#include "platform/pixels/PixelServices.h"
#include "tests/support/Pixels.h"

#include <gtest/gtest.h>
#include <lcms2.h>

#include <cstring>

using namespace TovixPixels;
using namespace test;
using enum Layout;

TEST(Rows, BytesInMemoryReadAsColours) {
    // Colours hold red in the lowest byte and alpha in the highest. Of 16 bit channels the upper
    // byte counts, so 10 20 reads as 0x20. CMYK gives 255 - (ink + black), not below 0: the second
    // Cmyka40 pixel is 60 70 80 90 A0, so red is 255 - 0xF0 = 0x0F, while green and blue end at 0.
    // Indices without a palette read as even steps of grey: 1 is 0x11 of 15 steps and 0x55 of 3.
    const struct {
        Layout   layout;
        Colour32 first, second;
    } cases[] = {
        {Grey8, 0x00101010, 0x00202020},  {GreyA16, 0x20101010, 0x40303030},
        {Grey16, 0x00202020, 0x00404040}, {GreyA32, 0x40202020, 0x80606060},
        {Rgb16, 0x00800020, 0x00800440},  {Bgr16, 0x00200080, 0x00400480},
        {Rgb24, 0x00302010, 0x00605040},  {Bgr24, 0x00102030, 0x00405060},
        {Rgb32, 0x40302010, 0x80706050},  {Bgr32, 0x40102030, 0x80506070},
        {Rgb48, 0x00604020, 0x00C0A080},  {Bgr48, 0x00204060, 0x0080A0C0},
        {Rgb64, 0x80604020, 0x00E0C0A0},  {Bgr64, 0x80204060, 0x00A0C0E0},
        {Cmyk32, 0x008F9FAF, 0x000F1F2F}, {Cmyka40, 0x508F9FAF, 0xA000000F},
        {Pal8, 0x00101010, 0x00202020},   {Pal4, 0x00111111, 0x00000000},
        {Pal2, 0x00000000, 0x00555555},
    };
    // The bytes run 0x10, 0x20 and so on up to 0xF0. The sixteenth wraps to 0, which is the alpha
    // of the second pixel in Rgb64 and Bgr64.
    BYTE bytes[16];
    for (int i = 0; i < 16; ++i)
        bytes[i] = BYTE(0x10 * (i + 1));
    for (const auto& [layout, first, second] : cases) {
        Colour32 colours[2];
        GetColourRows<Colour32>(layout).read({layout, 2, 1, bytes}, 0, 0, 2, colours);
        EXPECT_EQ(colours[0], first) << int(layout);
        EXPECT_EQ(colours[1], second) << int(layout);
    }
}

TEST(Rows, PackedPixelsBeginAtTheHighestBitAndSpareTheirNeighbours) {
    BYTE           bytes[] = {0x1F, 0xFF};
    const View     view{Pal1, 16, 1, bytes};
    // Only the lowest bit of a word counts, so 0xFE writes a 0. The first write turns 00011111
    // into 10111111, which is 0xBF. The second clears the bit at x = 9 alone and leaves 0xBF as
    // well.
    const uint64_t words[] = {1, 0xFE, 1};
    GetStoredRows(Pal1).write(view, 0, 0, 3, words);
    GetStoredRows(Pal1).write(view, 9, 0, 1, words + 1);
    EXPECT_EQ(bytes[0], 0xBF);
    EXPECT_EQ(bytes[1], 0xBF);
}

TEST(Rows, HostileIndicesAndPositionsReadAsBlack) {
    // Index 200 lies beyond the two entries and reads as opaque black, unlike positions outside
    // the view, which read as 0 with no alpha.
    EXPECT_EQ(ColoursOf(Picture(Pal8, {1, 200}, 1, PaletteOf({1, 2}))),
              (std::vector<Colour32>{0xFF000002, 0xFF000000}));
    for (const Layout layout : AllLayouts()) {
        const View view = Noise(layout, 3, 2);
        // The first five pairs each miss the 3 by 2 view, on every side and at the extremes of
        // int. The last is its bottom right pixel, and shows that bad neighbours do not disturb a
        // good position.
        const int  xs[] = {-1, 3, 0, 0, INT32_MIN, 2}, ys[] = {0, 0, -1, 2, INT32_MAX, 1};
        Colour32   gathered[6], last;
        GetColourRows<Colour32>(layout).gather(view, xs, ys, 6, gathered);
        GetColourRows<Colour32>(layout).read(view, 2, 1, 1, &last);
        EXPECT_EQ(std::count(gathered, gathered + 5, 0u), 5);
        EXPECT_EQ(gathered[5], last);
    }
}

TEST(Rows, HostileLengthsGiveTheSameBytesWithAndWithoutVectors) {
    for (const Layout from : AllLayouts())
        for (const Layout to : AllLayouts())
            for (const int width : {1, 15, 16, 17, 18, 19, 23, 31, 32, 33, 47, 50, 513}) {
                const View source = Noise(from, width, 1), fast = Blank(to, width, 1),
                           plain = Blank(to, width, 1);
                // The switch outlasts the call, so it has to be on again before the fast copy, and
                // each round leaves it on for the tests that follow.
                AllowAvx2(false);
                Kernel::CopyPixels(plain, source);
                AllowAvx2(true);
                Kernel::CopyPixels(fast, source);
                ASSERT_EQ(WordsOf(fast), WordsOf(plain)) << int(from) << " to " << int(to) << ", " << width;
            }
}

TEST(Rows, PackAsLittleCmsDoes) {
    // Layouts are compared only within a family of the same colour model and depth, so a
    // conversion merely reorders channels and adds or drops alpha.
    const std::vector<std::pair<Layout, cmsUInt32Number>> families[] = {
        {{Rgb24, TYPE_RGB_8}, {Bgr24, TYPE_BGR_8}, {Rgb32, TYPE_RGBA_8}, {Bgr32, TYPE_BGRA_8}},
        {{Rgb48, TYPE_RGB_16}, {Bgr48, TYPE_BGR_16}, {Rgb64, TYPE_RGBA_16}, {Bgr64, TYPE_BGRA_16}},
        {{Grey8, TYPE_GRAY_8}, {GreyA16, TYPE_GRAYA_8}},
        {{Grey16, TYPE_GRAY_16}, {GreyA32, TYPE_GRAYA_16}},
        {{Cmyk32, TYPE_CMYK_8}, {Cmyka40, TYPE_CMYKA_8}},
    };
    constexpr int width = 77;
    for (const auto& family : families)
        for (const auto& [from, fromType] : family)
            for (const auto& [to, toType] : family) {
                const View source = Noise(from, width, 1), ours = Blank(to, width, 1),
                           theirs = Blank(to, width, 1);
                Kernel::ConvertPixels(ours, source);

                // Alpha is copied only if both sides have it. Otherwise Little CMS leaves the
                // target's extra channel untouched, so ConvertPixels has to end with the blank's
                // value there too.
                const bool          bothAlpha = Describe(from).alpha && Describe(to).alpha;
                const cmsHTRANSFORM transform =
                    cmsCreateTransform(nullptr, fromType, nullptr, toType, INTENT_PERCEPTUAL,
                                       cmsFLAGS_NULLTRANSFORM | (bothAlpha ? cmsFLAGS_COPY_ALPHA : 0));
                ASSERT_TRUE(transform);
                cmsDoTransform(transform, source.bits, theirs.bits, width);
                cmsDeleteTransform(transform);
                EXPECT_EQ(WordsOf(ours), WordsOf(theirs)) << int(from) << " to " << int(to);
            }
}

TEST(Formats, LayoutsAreFoundByDepthAndOrderAndByFormat) {
    for (const Layout layout : AllLayouts()) {
        // Cmyk32A8 shares its depth, colour order and format with Cmyk32, so the lookup can only
        // return the plain one.
        const Layout expected = layout == Cmyk32A8 ? Cmyk32 : layout;
        EXPECT_EQ(GetLayout(Describe(layout).bitsPerPixel, GetColourOrder(layout)), expected);
        EXPECT_EQ(GetLayout(GetFormat(layout)), expected);
        EXPECT_EQ(Kernel::HasAlpha(GetFormat(layout)), Describe(expected).alpha);
    }
    EXPECT_EQ(GetLayout(24, Kernel::ColourOrder::Cmyk), None);
}

TEST(Formats, TheNearestKeepsColourThenAlphaThenDepth) {
    namespace F              = Kernel::SupportedFormat;
    // Each row gives the wanted format, the mask on offer and the answer. Bgr16 beats GreyA16 for
    // Rgb32, so colour outranks alpha. Bgr32 beats Rgb48 for Rgb64, so alpha outranks depth. Bgr64
    // beats Rgb24 for Rgb48, because an alpha that is not needed costs less than lost depth.
    const F::Type cases[][3] = {
        {F::Rgb32, F::GreyA16 | F::Bgr16, F::Bgr16},
        {F::Rgb64, F::Rgb48 | F::Bgr32, F::Bgr32},
        {F::Rgb48, F::Rgb24 | F::Bgr64, F::Bgr64},
        {F::Rgb24, F::Bgr24 | F::Rgb32 | F::Rgb48 | F::Cmyk32, F::Bgr24},
        {F::Cmyk32, F::Rgb24 | F::Cmyka40, F::Cmyka40},
        {F::Grey8, F::Pal8 | F::Bgr24 | F::Pal1, F::Pal8},
        {F::Pal4, F::Pal1 | F::Bgr24 | F::Bgr16, F::Bgr24},
        {F::Pal4, F::Pal1, F::Pal1},
        {F::Bgr24, F::Pal4, F::Pal4},
        {F::Bgr24, F::Type(0x8), F::None},
    };
    for (const auto& [format, mask, nearest] : cases)
        EXPECT_EQ(Kernel::NearestSupportedFormat(format, mask), nearest) << format << " in " << mask;
}
