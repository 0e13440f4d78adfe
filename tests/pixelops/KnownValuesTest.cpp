// Single pixels through every pass, worked out by hand. Stored files and hosts rely on these roundings.
#include "include/TovixGDI/PixelOperations.h"
#include "tests/support/Pixels.h"

#include <gtest/gtest.h>

using namespace TovixGDI;
using namespace test;
using TovixPixels::View;
using enum TovixPixels::Layout;

namespace {

using Pass = std::function<bool(const View& to, const View& from)>;

// The mode is captured by value because the returned lambda outlives this call. Ordered rounding
// depends on the place of a pixel: a 2 by 2 square of grey 130 becomes 132 on one diagonal and 128
// on the other. The plain pass just cuts low bits off, so red 0xFF, green 0x80 and blue 8 become
// 31, 32 and 1 in Rgb16.
Pass Dithering(DitherMode mode) {
    return [=](const View& to, const View& from) { return DitherPixels(to, from, mode); };
}

// Pixels of the key colour become white, the others black. A grey source is compared by the mean
// of the key: with RGB(1, 2, 3) the grey 2 matches and the grey 3 does not.
Pass ColourMask(DWORD key) {
    return [=](const View& to, const View& from) { return MaskFromKeyColour(to, from, {key, 0xFFFFFF, 0}); };
}

// Compares the stored number instead of the colour, so the alpha counts too: with key 5 the Bgr32
// pixel 5 matches and 0xFF000005 does not.
Pass ValueMask(DWORD key) {
    return [=](const View& to, const View& from) { return MaskFromKeyValue(to, from, {key, 0xFFFFFF, 0}); };
}

// The source serves as a mask: where it is black the target gets the colour, translated into its
// own layout, and elsewhere it keeps its pixel. In Bgr24 the colour 0x332211 is therefore stored
// as 0x112233.
Pass PutColour(DWORD colour) {
    return [=](const View& to, const View& from) { return ReplaceKeyColour(to, from, {0, colour}); };
}

// Like PutColour, but the number goes into the target untranslated: 0x332211 stays 0x332211 in
// Bgr24.
Pass PutValue(DWORD value) {
    return [=](const View& to, const View& from) { return ReplaceKeyValue(to, from, {0, value}); };
}

// Pixels under the key get alpha 0 and turn white, or lose their ink in CMYK; the others keep
// their colour and become opaque. Full alpha in a 16-bit target depends on the depth of the
// source: 0xFF00 from Pal8, but 0xFFFF from Grey16.
Pass KeyAlpha(uint64_t key) {
    return [=](const View& to, const View& from) { return SetAlphaFromKeyColour(to, from, {key}); };
}

// The new alpha is the lowest channel of the source combined with the fade bit by bit, not
// multiplied by it: 0xAB with fade 0x0F gives 0x0B, and 127 with fade 0x80 gives 0. The colours of
// the target stay.
Pass Fade(BYTE fade) {
    return [=](const View& to, const View& from) { return SetBitmapAlphaFade(to, from, {fade}); };
}

// A transparent index outranks the key. Both indices of Indexed have the colour 0x0A0B0C, yet when
// index 1 is the transparent one, only its pixel gets alpha 0; without such an index both do.
Pass Keyed(DWORD key) {
    return [=](const View& to, const View& from) { return ConvertWithColourKey(to, from, {.key = key}); };
}

// Blends by the alpha of the source and drops the fraction. For halfCovered over 0x204080 red is
// (255 * 128 + 128 * 127) / 255 = 191.7, kept as 191. Targets that have an alpha become opaque.
Pass Over(COLORREF background) {
    return [=](const View& to, const View& from) { return ConvertOverBackground(to, from, background); };
}

const Pass plain = Dithering(DitherMode::None), ordered = Dithering(DitherMode::Ordered),
           diffused = Dithering(DitherMode::FloydSteinberg);
// Heavy black in the source darkens the target and leaves its alpha: black 232 changes nothing
// yet, 233 takes white to 0xF9 and 255 takes it to 0.
const Pass darken   = [](const View& to, const View& from) { return ScaleBitmapForBlackInk(to, from); };
// The comma makes the pass report success whatever SpreadBorder returns, so here only the pixels
// are tested. Target pixels where the source has alpha 0 take over the colour of a covered
// neighbour: 7, 8, 9 with only the first one covered becomes 7, 7, 7.
const Pass spread   = [](const View& to, const View& from) { return SpreadBorder(to, from), true; };

// Entries 1 and 2 share one colour, which shows whether a pass goes by the index or by the colour.
// A transparent index of -1 stands for none.
View Indexed(const Words& words, int transparent) {
    View view             = Picture(Pal8, words, 1, PaletteOf({0, 0x0A0B0C, 0x0A0B0C}));
    view.transparentIndex = transparent;
    return view;
}

} // namespace

TEST(KnownValues, EveryPass) {
    const View blackThenWhite = Picture(Pal1, {0, 1});
    // The lowest byte of Rgb32 is red, so this is red 0xFF, green 0, blue 0x10 and alpha 0x80.
    const View halfCovered    = Picture(Rgb32, {0x801000FF});
    const struct {
        Pass  pass;
        // The source comes first here, although a pass takes the target first. Targets made by
        // Picture already hold pixels, often 9, so that the expected words also show what a pass
        // has to leave alone.
        View  from, to;
        // Stored words, not colours, so the order of the channels and the alpha are tested as
        // well. Example for Grey16: channels 10, 20 and 31 give (10 + 20 + 31) * 256 / 3 = 5205,
        // with the fraction dropped.
        Words expected;
    } cases[] = {
        {plain, Picture(Rgb16, {0xFFFF}), Blank(Rgb32, 1, 1), {0x00F8FCF8}},
        {plain, Picture(Rgb16, {0xFFFF}), Blank(Rgb48, 1, 1), {0xF800FC00F800}},
        {plain, Picture(Bgr16, {0xF800}), Blank(Rgb24, 1, 1), {0xF80000}},
        {plain, Picture(Rgb64, {0x800156AB340012FF}), Blank(Rgb32, 1, 1), {0x80563412}},
        {plain, Picture(Rgb32, {0xFF0880FF}), Blank(Rgb16, 1, 1), {0xFC01}},
        {plain, Picture(Rgb32, {0xFF0880FF}), Blank(Bgr16, 1, 1), {0x0C1F}},
        {plain, Picture(Rgb24, {0x1F140A, 0xFFFFFF, 1}), Blank(Grey16, 3, 1), {5205, 65280, 85}},
        {plain, Picture(Rgb24, {0xFEFFFF}), Blank(Grey8, 1, 1), {254}},
        {plain, Picture(Rgb48, {0xFFFFFFFFFFFF, 0x10001}), Blank(Grey16, 2, 1), {65535, 0}},
        {plain, Picture(GreyA32, {0xFF001234}), Blank(Rgb32, 1, 1), {0xFF121212}},
        {plain, Indexed({1, 2}, -1), Blank(Rgb32, 2, 1), {0x000A0B0C, 0x000A0B0C}},
        {plain, Indexed({1, 2}, 1), Blank(Rgb32, 2, 1), {0x000A0B0C, 0xFF0A0B0C}},
        {plain, blackThenWhite, Blank(Pal4, 2, 1, PaletteOf({9, 9, 0xFFFFFF, 0})), {3, 2}},
        {plain, Picture(Rgb32, {0x01FFFFFF}), Blank(Pal1, 1, 1), {1}}, // alpha 1 marks no index
        {plain,
         Picture(Rgb24, {0, 0x808080, 0xFF, 0xFF0000}),
         Blank(Cmyk32, 4, 1),
         {0xFF000000, 0x7F000000, 0xB3FF00, 0x80FF}},
        {plain, Picture(Cmyk32, {0x640000C8, 0}), Blank(Rgb24, 2, 1), {0x9B9B00, 0xFFFFFF}},
        {plain, Picture(Cmyk32, {0x11223344}), Blank(Cmyka40, 1, 1), {0x11223344}},
        {plain, Picture(Rgb24, {RGB(155, 205, 205)}), Blank(Cmyk32, 1, 1), {0x32000032}},
        {plain, Picture(Rgb16, {0x1234}), Blank(Bgr16, 1, 1), {0xA222}},
        {plain, Picture(Rgb48, {0x07FF8000FFFF}), Blank(Bgr16, 1, 1), {0x041F}},
        {plain, Picture(GreyA32, {0xFEDC1234}), Blank(Rgb64, 1, 1), {0xFEDC123412341234}},

        {ordered, Picture(Grey8, {130, 130, 130, 130}, 2), Blank(Grey8, 2, 2), {132, 128, 128, 132}},
        {ordered, Picture(Grey8, {255, 255, 255, 255}, 2), Blank(Grey8, 2, 2), {255, 255, 252, 255}},
        {ordered, Picture(Rgb24, {255, 255}, 2), Blank(Grey8, 1, 2), {85, 84}},
        {ordered, Picture(Rgb32, {0x55000081}), Blank(Bgr32, 1, 1), {0x55840000}},
        {ordered, Picture(Rgb64, {0x12340000000081FF}), Blank(Rgb64, 1, 1), {0x1234000000008400}},
        {ordered, Picture(Rgb24, Words(4, RGB(1, 1, 2)), 2), Blank(Grey16, 2, 2), {1024, 0, 0, 341}},
        {ordered, Picture(Grey8, {7, 7}, 2), Blank(Bgr16, 1, 2), {0x0841, 0x0020}},
        {ordered, Picture(Grey16, {0xFFFF, 0xFFFF}, 2), Blank(Grey16, 1, 2), {0xFF00, 0xFC00}},

        {diffused, Picture(Rgb24, {0x808080, 0xFFFFFF}), Blank(Rgb16, 2, 1), {0x8410, 0xFFFF}},
        {diffused,
         Picture(Rgb32, {0x800000FF, 0x401E140A, 0x99323232}),
         Blank(GreyA16, 3, 1),
         {0x8055, 0x401C, 0x9932}},
        {diffused, Picture(Grey8, {0x80, 1, 255}), Blank(Grey16, 3, 1), {0x8000, 0x0100, 0xFF00}},
        {diffused, Picture(GreyA16, {0x2010}), Blank(GreyA32, 1, 1), {0x20001000}},
        {diffused, Picture(Grey16, {0x1234}), Blank(Grey16, 1, 1), {0x1234}},

        {ColourMask(RGB(1, 2, 3)), Picture(Grey8, {2, 3}), Blank(Grey8, 2, 1), {255, 0}},
        {ColourMask(0), Picture(GreyA16, {0, 0xFF00}), Blank(Rgb16, 2, 1), {0xFFFF, 0}},
        {ColourMask(0x0A0B0C), Indexed({1, 2}, -1), Blank(Pal1, 2, 1), {1, 0}},
        {ColourMask(PALETTEINDEX(2)), Indexed({1, 2}, -1), Blank(Pal1, 2, 1), {0, 1}},
        {ColourMask(0x17), Picture(Rgb16, {2 << 11, 3 << 11}), Blank(GreyA16, 2, 1), {0x00FF, 0}},
        {ColourMask(0x80), Picture(Rgb48, {0x8000, 0x8001}), Blank(Bgr48, 2, 1), {0xFF00FF00FF00, 0}},
        {ColourMask(0xFFFFFF), Picture(Grey16, {0xFF00, 0xFFFF}), Blank(Cmyka40, 2, 1), {0xFFFFFF, 0}},
        {ValueMask(5), Picture(Bgr32, {5, 0xFF000005}), Blank(Bgr24, 2, 1), {0xFFFFFF, 0}},
        {ValueMask(5), Picture(Rgb48, {5, 0x500}), Blank(Grey8, 2, 1), {255, 0}},

        {PutColour(RGB(16, 32, 48)), blackThenWhite, Picture(Grey8, {9, 9}), {32, 9}},
        {PutColour(PALETTEINDEX(5)), blackThenWhite, Picture(Grey8, {9, 9}), {1, 9}},
        {PutColour(0xFF7F00FF), blackThenWhite, Picture(GreyA16, {9, 9}), {0xFF7F, 9}},
        {PutColour(PALETTEINDEX(0x35)), Picture(Pal1, {1, 0}), Picture(Pal4, {8, 8}), {8, 5}},
        {PutColour(0x332211), blackThenWhite, Picture(Bgr24, {9, 9}), {0x112233, 9}},
        {PutColour(0x803264C8), blackThenWhite, Picture(Bgr16, {9, 9}), {0x3339, 9}},
        {PutColour(0x80302010), blackThenWhite, Picture(Bgr64, {9, 9}), {0x8000100020003000, 9}},
        {PutColour(0xFF7F00FF), blackThenWhite, Picture(Cmyk32A8, {0xFF00000009, 9}), {0xFF7F00FF, 9}},
        {PutValue(0x332211), blackThenWhite, Picture(Bgr24, {9, 9}), {0x332211, 9}},
        {PutValue(7), blackThenWhite, Picture(Cmyka40, {0xFF00000009, 9}), {7, 9}},

        {KeyAlpha(3), Picture(Pal8, {3, 4}), Picture(Rgb32, {9, 9}), {0x00FFFFFF, 0xFF000009}},
        {KeyAlpha(3), Picture(Pal8, {3, 4}), Picture(Cmyk32A8, {9, 9}), {0, 0xFF00000009}},
        {KeyAlpha(3), Picture(Pal8, {3, 4}), Picture(GreyA32, {9, 9}), {0xFF00, 0xFF000009}},
        {KeyAlpha(3), Picture(Grey16, {3, 4}), Picture(GreyA32, {9, 9}), {0xFFFF, 0xFFFF0009}},

        {Fade(0x80), Picture(Grey8, {200, 127}), Picture(Rgb32, {9, 9}), {0x80000009, 9}},
        {Fade(0x0F), Picture(Bgr24, {0x1122AB}), Picture(Cmyka40, {9}), {0x0B00000009}},
        {Fade(255), Picture(Rgb48, {0x12FF}), Picture(GreyA16, {9}), {0x1209}},
        {Fade(255), Picture(Grey16, {200 << 8}), Picture(GreyA32, {9}), {51200u << 16 | 9}},

        {SetAlphaFromCoverage,
         Picture(Bgr32, {0, 7 << 24}),
         Picture(Bgr32, {0x801E140A, 0x801E140A}),
         {0x001E140A, 0xFF1E140A}},
        {SetAlphaFromCoverage, Picture(GreyA32, {255 << 16, 256 << 16}), Blank(GreyA16, 2, 1), {0, 0xFF00}},
        {SetAlphaFromCoverage, Picture(GreyA32, {1 << 16}), Blank(Rgb64, 1, 1), {0xFFFF000000000000}},
        {ClipMaskSubtract, Picture(Rgb24, {150, 0xFFFF32}), Picture(Grey8, {100, 200}), {0, 150}},

        {spread, Picture(Bgr32, {0xFF000000, 0, 0}), Picture(Cmyk32, {7, 8, 9}), {7, 7, 7}},
        {spread, Picture(Cmyka40, {0xFF00000000, 0xFF00000000, 0xFE}), Picture(Rgb24, {7, 8, 9}), {7, 8, 8}},

        {Keyed(0x0A0B0C), Indexed({1, 2}, 1), Blank(Rgb64, 2, 1), {0x0A000B000C00, 0xFF000A000B000C00}},
        {Keyed(0x0A0B0C), Indexed({1, 2}, -1), Blank(Bgr32, 2, 1), {0x0C0B0A, 0x0C0B0A}},
        {Keyed(0x070707), Picture(GreyA16, {0x0007, 0x8007}), Blank(GreyA16, 2, 1), {0x0007, 0xFF07}},
        {Keyed(0x121212), Picture(Grey16, {0x1234, 0x1334}), Blank(GreyA32, 2, 1), {0x1234, 0xFFFF1334}},
        {Keyed(1),
         Picture(Grey8, {255}),
         Picture(Cmyka40, {9, 9, 9, 9}, 2),
         {0xFF00000000, 0xFF000000, 0xFF000000, 0xFF000000}},

        {Over(0x204080), halfCovered, Blank(Rgb32, 1, 1), {0xFF000000 | RGB(191, 31, 23)}},
        {Over(0x204080), halfCovered, Blank(GreyA16, 1, 1), {0xFF00 | 81}},
        {Over(0x204080), halfCovered, Blank(Rgb16, 1, 1), {0xB8E2}},
        {Over(PALETTEINDEX(5)), Picture(Rgb32, {0, 0xFE000100}), Blank(Rgb24, 2, 1), {5, 0}},
        {Over(0xFFFFFF), Picture(Rgb24, {0x030201}), Blank(Rgb64, 1, 1), {0xFFFF030002000100}},
        {Over(0xC0C0C0), Picture(GreyA32, {0x1234C000}), Blank(Grey16, 1, 1), {0xC000}},
        {Over(0x3264), Picture(Rgb32, {0x80000AC8}), Blank(Rgb48, 1, 1), {0x1D009600}},
        {Over(0xFFFFFF),
         Picture(Cmyka40, {0xFF40302010, 0x0040302010}),
         Blank(Cmyk32, 2, 1),
         {0x40302010, 0}},

        {darken,
         Picture(Cmyk32, {232u << 24, 233u << 24, 255u << 24}),
         Picture(Bgr32, Words(3, 0x80FFFFFF)),
         {0x80FFFFFF, 0x80F9F9F9, 0x80000000}},
        {darken, Picture(Cmyka40, {253u << 24}), Picture(Rgb24, {0xFFC864}), {0x564422}},
        {darken, Picture(Cmyk32, {250u << 24}), Picture(Rgb16, {0x8080}), {0x4646}},
        {darken,
         Picture(Cmyk32, {233u << 24, 243u << 24}),
         Picture(Rgb64, {~0ull, 0x12FF}),
         {0xFF00F900F900F900, 0x0F00}},
    };
    // The reference is needed: the number of a case is the distance of its address from the start
    // of the table, which a copy would not have.
    for (const auto& item : cases) {
        EXPECT_TRUE(item.pass(item.to, item.from)) << "case " << &item - cases;
        EXPECT_EQ(WordsOf(item.to), item.expected) << "case " << &item - cases;
    }
}

TEST(KnownValues, PickingAndClassifying) {
    // From the top: alpha 0x8001, blue 0x56AB, green 0x3400, red 0x12FF.
    const View wide = Picture(Rgb64, {0x800156AB340012FF});
    // Each channel gives its high byte without rounding, so red 0x12FF becomes 0x12.
    EXPECT_EQ(GetColAtPixel(wide, 0, 0), 0x80563412);
    EXPECT_EQ(GetCol64AtPixel(wide, 0, 0), 0x800156AB340012FF);
    // Widening shifts by 8 and does not repeat the byte: 255 becomes 0xFF00. The missing alpha
    // reads as 0.
    EXPECT_EQ(GetCol64AtPixel(Picture(Grey8, {255}), 0, 0), 0xFF00FF00FF00);
    // Places outside the picture read as 0, here to the right and below with a negative row.
    EXPECT_EQ(GetColAtPixel(wide, 1, 0), 0);
    EXPECT_EQ(GetAlphaAtPixel(wide, 0, 0), 0x80);
    // A layout without alpha answers 0 here, although GetTransparencyType calls such a picture
    // opaque.
    EXPECT_EQ(GetAlphaAtPixel(Picture(Rgb24, {0xFFFFFF}), 0, 0), 0);
    // Only the lower 32 bits of a 64-bit pixel fit into the result.
    EXPECT_EQ(GetValueAtPixel(wide, 0, 0), 0x340012FF);
    EXPECT_FALSE(GetValueAtPixel(wide, 0, -1));

    EXPECT_EQ(GetTransparencyType(Picture(Rgb32, {0xFF000000, 0})), TransparencyType::AllOrNothing);
    // One alpha strictly between nothing and full is enough to make the picture graded.
    EXPECT_EQ(GetTransparencyType(Picture(Rgb32, {0, 0x80000000})), TransparencyType::Graded);
    EXPECT_EQ(GetTransparencyType(Picture(GreyA16, {0xFF00})), TransparencyType::Opaque);
    EXPECT_EQ(GetTransparencyType(Picture(Rgb24, {0})), TransparencyType::Opaque);
    EXPECT_EQ(GetTransparencyType(Indexed({1, 2}, 1)), TransparencyType::AllOrNothing);
    // Only the alphas have to agree; the colours of these two pixels differ.
    EXPECT_EQ(GetFlatOpacity(Picture(Bgr32, {77 << 24, 77 << 24 | 1})), 77);
    // A 16-bit alpha is returned in its own range and not reduced to 8 bits.
    EXPECT_EQ(GetFlatOpacity(Picture(Rgb64, {40000ull << 48})), 40000);
    // Two different greys have no common opacity, hence -1, while a coloured picture without alpha
    // counts as 255.
    EXPECT_EQ(GetFlatOpacity(Picture(Grey8, {5, 6})), -1);
    EXPECT_EQ(GetFlatOpacity(Picture(Rgb24, {0})), 255);
}

TEST(KnownValues, RectanglesWithUpwardYAreMirrored) {
    const View  to = Blank(GreyA16, 2, 3);
    // Rows -1 to -2 are mirrored to 1 to 2, and columns 5 to 1 are put in order and cut to the
    // width of 2. What remains is the single pixel in column 1 of row 1, the fourth word.
    const CRect upward(5, -1, 1, -2), empty(1, 1, 1, 2);
    EXPECT_TRUE(SetBitmapAlphaFade(to, Picture(Grey8, Words(6, 255), 3), {255, &upward}));
    EXPECT_EQ(WordsOf(to), (Words{0, 0, 0, 0xFF00, 0, 0}));
    EXPECT_FALSE(SetBitmapAlphaFade(to, to, {255, &empty}));
    // The target has no alpha to write to, so the fade is refused.
    EXPECT_FALSE(SetBitmapAlphaFade(Blank(Rgb24, 2, 3), to, {255}));
}

// Keyed is not in this list because it also writes beyond the source, as its 2 by 2 target in the
// table above shows.
TEST(EveryPass, HostileSizesChangeTheCommonAreaOnly) {
    const Pass passes[] = {plain,        ordered,      diffused,    ColourMask(0),
                           ValueMask(1), PutColour(9), PutValue(9), KeyAlpha(1),
                           Fade(255),    Over(0),      darken,      SetAlphaFromCoverage};
    for (const auto from : AllLayouts())
        for (const auto to : AllLayouts())
            for (const Pass& pass : passes) {
                const View  target = Noise(to, 3, 3, 2);
                const Words before = WordsOf(target);
                // The two sources share 3 by 2 and 2 by 3 pixels with the target. Together they
                // leave out just the last corner, word 8. The results are not checked, since some
                // pairs of layouts are refused, such as a fade into Rgb24.
                pass(target, Noise(from, 9, 2));
                pass(target, Noise(from, 2, 9));
                EXPECT_FALSE(pass(target, {}));
                EXPECT_FALSE(pass({}, target));
                ASSERT_EQ(WordsOf(target)[8], before[8])
                    << int(from) << " to " << int(to) << ", " << &pass - passes;
            }
}

TEST(EveryPass, KeysAndFadesFindTheirPixelsInEveryLayout) {
    for (const auto from : AllLayouts())
        for (const auto to : AllLayouts()) {
            // A word of zeros is found by the key 0 in each layout, even in CMYK, where it means
            // no ink.
            const View source = Picture(from, {0, ~0ull, 0});
            const View mask = Blank(to, 3, 1), replaced = Blank(to, 3, 1), faded = Blank(to, 3, 1);
            MaskFromKeyColour(mask, source, {0, 0xFFFFFF, 0});
            ReplaceKeyColour(replaced, source, {0, 0xFFFFFF});
            const uint64_t white = GetStoredForm(mask, 0xFFFFFF);
            // The masks start out as zeros, so a white stored as 0 could not be told from a pixel
            // that was never written.
            ASSERT_NE(white, 0);
            ASSERT_EQ(WordsOf(mask), (Words{white, 0, white}));
            // The middle pixel does not match and keeps the 0 of the blank target, which makes the
            // replaced picture equal to the mask.
            ASSERT_EQ(WordsOf(replaced), WordsOf(mask));

            // Fade 1 lets only the lowest bit through, so the full pixel gets alpha 1 and the
            // empty ones 0. That 1 equals true, and one comparison serves layouts with and without
            // alpha.
            ASSERT_EQ(SetBitmapAlphaFade(faded, source, {1}), Describe(to).alpha);
            ASSERT_EQ(GetAlphaAtPixel(faded, 1, 0), Describe(to).alpha);
            ASSERT_EQ(GetAlphaAtPixel(faded, 2, 0), 0);
        }
}
