/*
 * Checks dithering between pixel layouts and into packed bitmaps in global memory, and the
 * gathering of palettes. Pictures are built as views, dithered, and read back as raw words or as
 * colours. They are then held against the original, against a plain serial model of error
 * diffusion, against the mean or the error of the whole picture, or against literal bytes. The
 * model has to match index by index, so its rounding and clamping are part of what is tested.
 */
#include "platform/base/GlobalMemory.h"
#include "platform/pixels/PaletteFinder.h"
#include "platform/pixels/PixelServices.h"
#include "src/bitmaps/BitmapDither.h"
#include "src/bitmaps/LtBitmap.h"
#include "src/pixelops/PaletteBuild.h"
#include "tests/support/Pictures.h"
#include "tests/support/Pixels.h"

#include <gtest/gtest.h>

#include <cstring>

using namespace TovixGDI;
using namespace TovixPixels;
using namespace test;
using enum Layout;

namespace {

constexpr DitherMode modes[] = {DitherMode::None, DitherMode::Ordered, DitherMode::FloydSteinberg};

// Floyd and Steinberg as the textbook has it: each pixel pushes its error on.
Words DiffuseByTheBook(const View& picture, std::span<const RGBQUAD> palette) {
    // One entry for each pixel, row by row: its colour plus the errors that it has received so
    // far.
    std::vector<std::array<int, 3>> levels;
    for (const Colour32 colour : ColoursOf(picture))
        levels.push_back({int(Channel(colour, 0)), int(Channel(colour, 1)), int(Channel(colour, 2))});

    PaletteFinder find(palette);
    Words         indices;
    for (int y = 0; y < picture.height; ++y)
        for (int x = 0; x < picture.width; ++x) {
            const auto level = levels[y * picture.width + x];
            indices.push_back(find.Find(level[0], level[1], level[2]));
            // The shares are sixteenths and add up to 16: right, below right, below left and
            // below. They reach only pixels that have not been chosen yet.
            for (const auto& [dx, dy, share] : {std::array{1, 0, 7}, {1, 1, 1}, {-1, 1, 3}, {0, 1, 5}}) {
                // Error that would leave the picture is dropped and not given to the other
                // neighbours.
                if (x + dx < 0 || x + dx >= picture.width || y + dy >= picture.height)
                    continue;
                for (int channel = 0; channel < 3; ++channel) {
                    const int error =
                        level[channel] - int(Channel(ToColour(palette[indices.back()]), channel));
                    int& next = levels[(y + dy) * picture.width + x + dx][channel];
                    // The division cuts towards zero, so an error of -10 with a share of 3 gives
                    // -30 / 16 = -1. The sum is clamped after each contribution, not once at the
                    // end, which can change the index that is found.
                    next      = std::clamp(next + share * error / 16, 0, 255);
                }
            }
        }
    return indices;
}

} // namespace

TEST(Dither, EveryLayoutIntoEveryOtherInAllModes) {
    // Black and white alone, so even a layout of one bit can hold the colours; the alpha values
    // vary independently of them.
    const View original =
        Picture(Rgb32, {0x40000000, 0x80FFFFFF, 0xC0FFFFFF, 0x20000000, 0xFF000000, 0x10FFFFFF}, 2);
    const auto expected = ColoursOf(original);
    for (const Layout from : AllLayouts())
        for (const Layout to : AllLayouts())
            for (const DitherMode mode : modes) {
                const View source = Blank(from, 3, 2), target = Blank(to, 3, 2);
                Kernel::CopyPixels(source, original);
                ASSERT_TRUE(DitherPixels(target, source, mode));

                const auto colours = ColoursOf(target);
                for (size_t i = 0; i < colours.size(); ++i) {
                    // A source without alpha leaves 0 in a target that has it, while a target
                    // without alpha reads back as 255.
                    const unsigned alpha = Describe(from).alpha ? Channel(expected[i], 3) : 0;
                    ASSERT_EQ(Channel(colours[i], 3), Describe(to).alpha ? alpha : 255);
                    // Layouts with few bits cannot reach full white: five bits give 248, which is
                    // 7 short and within the tolerance.
                    for (int channel = 0; channel < 3; ++channel)
                        ASSERT_NEAR(Channel(colours[i], channel), Channel(expected[i], channel), 12)
                            << int(from) << " to " << int(to) << " in mode " << int(mode);
                }
            }
}

TEST(Dither, EqualInksAndPalettesStayAsTheyAre) {
    for (const Layout layout : {Cmyk32, Cmyka40, Cmyk32A8, Pal2})
        for (const DitherMode mode : modes) {
            // The palette holds each colour twice. A search for the nearest colour would merge the
            // equal entries, so unchanged words show that the indices were copied.
            const auto palette = PaletteOf({5, 5, 6, 6});
            const View source  = Picture(layout, WordsOf(Noise(layout, 16, 1)), 2, palette);
            const View target  = Blank(layout, 8, 2, palette);
            DitherPixels(target, source, mode);
            EXPECT_EQ(WordsOf(target), WordsOf(source));
        }
}

TEST(Dither, DiffusionOnThreadsEqualsTheTextbook) {
    // A single column and a single row leave most neighbours missing; the wide and the large
    // picture give threads something to divide.
    for (const auto& [width, height, layout] :
         {std::tuple(1, 9, Pal1), {9, 1, Pal2}, {1025, 20, Pal8}, {803, 500, Pal4}}) {
        const View picture = Photograph(width, height);
        const auto palette = GatherPalette(picture, Describe(layout).bitsPerPixel);
        const View target  = Blank(layout, width, height, palette);
        DitherPixels(target, picture, DitherMode::FloydSteinberg);
        EXPECT_TRUE(WordsOf(target) == DiffuseByTheBook(picture, palette)) << width;
    }
}

TEST(Dither, DiffusionKeepsTheMeanOfAGrey) {
    for (const uint64_t grey : {40, 128, 200}) {
        const View target = Blank(Pal1, 100, 100);
        DitherPixels(target, Picture(Grey8, Words(10000, grey), 100), DitherMode::FloydSteinberg);
        // The share of ones times 255 is the mean level: a grey of 128 needs about 5020 of 10000
        // pixels. The tolerance of 4 levels is about 157 pixels.
        EXPECT_NEAR(std::ranges::count(WordsOf(target), 1) * 255.0 / 10000, grey, 4);
    }
}

TEST(Dither, APhotographGainsWithEveryDepth) {
    const View picture = Photograph(400, 300), sheet = Blank(Rgb24, 1200, 300);
    // The start is high enough for the first depth to pass; after that each depth must have less
    // than a quarter of the error before it.
    double     error = 1e9;
    int        left  = 0;
    for (const Layout layout : {Pal1, Pal4, Pal8}) {
        const View target = Blank(layout, 400, 300, GatherPalette(picture, Describe(layout).bitsPerPixel));
        DitherPixels(target, picture, DitherMode::FloydSteinberg);
        EXPECT_LT(MeanSquaredError(target, picture), error / 4);
        error = MeanSquaredError(target, picture);

        const CRect place(left, 0, left + 400, 300);
        Kernel::CopyPixels(sheet, target, nullptr, &place);
        left += 400;
    }
    Show(sheet, "dithered");
}

TEST(GatherPalette, ReservesEntryZeroAndRefusesWhatItCannotDo) {
    // The third argument is the reserved colour, which takes one of the two entries and leaves one
    // for the white pixel. White of 5, 6 and 5 bits reads as 31 * 8 = 248, 63 * 4 = 252 and 248.
    const auto palette = GatherPalette(Picture(Rgb16, {0xFFFF}), 1, 0x7F007F);
    ASSERT_EQ(palette.size(), 2);
    EXPECT_EQ(ToColour(palette[0]), 0x7F007F);
    EXPECT_EQ(palette[0].rgbReserved, 1);
    EXPECT_EQ(ToColour(palette[1]), RGB(248, 252, 248));
    // More than eight bits and an empty picture both give an empty palette.
    EXPECT_TRUE(GatherPalette(Blank(Rgb24, 1, 1), 9).empty());
    EXPECT_TRUE(GatherPalette({}, 8).empty());
}

TEST(Dither, HostileModesAndPackedHeadersWriteNothing) {
    CLtBitmap source(2, 2, 24, Kernel::ColourOrder::Rgb);
    SetWords(source, {0xFFFFFF, 0x0000FF, 0x00FF00, 0xFF0000});

    // The eight bytes behind the header, after dithering into them
    const auto rowsAfter = [&](const BITMAPINFOHEADER& header, int mode) {
        // Eight bytes take two rows of four: one pixel of 24 bits padded from three bytes, or two
        // pixels of 16 bits.
        const HGLOBAL handle = GlobalAlloc(sizeof header + 8);
        auto* const   bytes  = static_cast<BYTE*>(GlobalLock(handle));
        std::memcpy(bytes, &header, sizeof header);
        Dither(handle, &source, 0, mode);
        uint64_t rows;
        std::memcpy(&rows, bytes + sizeof header, 8);
        GlobalFree(handle);
        return rows;
    };
    // A positive height stores the bottom row first. The lower half of the number is therefore the
    // green pixel of the second source row, and the upper half the white one of the first.
    EXPECT_EQ(rowsAfter({.biWidth = 1, .biHeight = 2, .biBitCount = 24}, 0), 0x00FFFFFF0000FF00);
    // A negative height stores the top row first: white 7FFF and red 7C00 fill the lower half,
    // green 03E0 and blue 001F the upper.
    EXPECT_EQ(rowsAfter({.biWidth = 2, .biHeight = -2, .biBitCount = 16}, 2), 0x001F03E07C007FFF);
    // Two rows of two pixels need 2 * 8 = 16 bytes, twice what the block has, so nothing may be
    // written. The same goes for eight bits, whose palette would not fit, and for mode 3, which is
    // none of the three modes.
    EXPECT_EQ(rowsAfter({.biWidth = 2, .biHeight = 2, .biBitCount = 24}, 0), 0);
    EXPECT_EQ(rowsAfter({.biWidth = 1, .biHeight = 1, .biBitCount = 8}, 0), 0);
    EXPECT_EQ(rowsAfter({.biWidth = 1, .biHeight = 2, .biBitCount = 24}, 3), 0);
}

TEST(Dither, BetweenBitmapsAndOntoAMatte) {
    CLtBitmap source(2, 1, 32, Kernel::ColourOrder::Bgr), target(2, 1, 24, Kernel::ColourOrder::Rgb);
    // The same colour once opaque and once fully transparent: the first must keep it, the second
    // must become the matte. Source and target also store their channels in opposite orders.
    SetWords(source, {0xFF010203, 0x00010203});
    source.SetTransparent(true);
    RemoveAlpha(&source, RGB(9, 8, 7));
    Dither(&target, &source, 0, 0);
    EXPECT_EQ(WordsOf(target), (Words{RGB(1, 2, 3), RGB(9, 8, 7)}));
}
