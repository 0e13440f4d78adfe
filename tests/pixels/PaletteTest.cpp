/*
 * Checks the search for the nearest palette entry and the choice of a palette for a picture. The
 * finder has to return the same index as a plain search through the whole palette. The quantizer
 * is fed one colour at a time and then writes its table, which is judged by the colours it holds,
 * by the entries the finder picks from it, or by its error beside Pillow's.
 */
#include "platform/pixels/PaletteFinder.h"
#include "platform/pixels/PixelServices.h"
#include "tests/support/Files.h"
#include "tests/support/Pixels.h"

#include <gtest/gtest.h>

#include <set>

using namespace TovixPixels;
using namespace test;

namespace {

// Squared distance over the three channels, at most 3 * 255 * 255 = 195075. min_element returns
// the first of equals, so ties go to the lowest index.
int SearchAll(std::span<const RGBQUAD> palette, int red, int green, int blue) {
    const auto distance = [&](const RGBQUAD& entry) {
        const int r = entry.rgbRed - red, g = entry.rgbGreen - green, b = entry.rgbBlue - blue;
        return r * r + g * g + b * b;
    };
    return int(std::ranges::min_element(palette, {}, distance) - palette.begin());
}

std::vector<RGBQUAD> Quantise(const View& picture, unsigned count) {
    Kernel::CQuantizer quantizer(count, 8);
    for (const Colour32 colour : ColoursOf(picture))
        quantizer.AddColour(colour, 0);
    // The odd filling shows up in the results if SetColourTable leaves an entry unwritten. The
    // call receives only a pointer, so the vector must already have count entries.
    std::vector<RGBQUAD> palette(count, RGBQUAD{1, 2, 3, 4});
    quantizer.SetColourTable(palette.data());
    return palette;
}

} // namespace

TEST(PaletteFinder, AgreesWithAFullSearch) {
    std::mt19937 random(3);
    // Scattered, crowded into a corner, and on a coarse grid with repeats and ties
    for (const COLORREF bits : {0xFFFFFFu, 0x0F1F0Fu, 0xC0C0C0u})
        for (const size_t size : {1, 2, 5, 16, 255, 256}) {
            // On the grid of 0xC0C0C0 each channel has four values, which makes 64 colours, so
            // palettes of 255 and 256 must contain repeats.
            std::vector<RGBQUAD> palette(size);
            std::ranges::generate(palette, [&] { return ToQuad(random() & bits); });
            PaletteFinder find(palette);
            for (int i = 0; i < 60000; ++i) {
                // In turn: colours from anywhere, colours drawn like the palette's own, and coarse
                // ones that often lie equally far from several entries.
                const COLORREF masks[] = {0xFFFFFF, bits, 0xE0E0E0};
                const COLORREF colour  = random() & masks[i % 3];
                // Indices are compared and not distances, so the finder must also settle ties as
                // the full search does. The masks clear the top byte, which is why blue needs no
                // mask of its own.
                ASSERT_EQ(find(colour), SearchAll(palette, colour & 255, colour >> 8 & 255, colour >> 16));
            }
        }
    // An empty palette gives index 0.
    EXPECT_EQ(PaletteFinder({})(0x123456), 0);
}

TEST(Quantizer, KeepsFewColoursExactlyAndWritesEveryEntry) {
    for (const unsigned count : {1, 3, 256}) {
        Words words;
        // Sixteen steps in red times sixteen in blue give 256 distinct colours. They occur from 1
        // to 301 times, so rare ones must survive beside frequent ones.
        for (unsigned i = 0; i < count; ++i)
            words.insert(words.end(), 1 + i % 7 * 50, 0x404040 + i % 16 + (i / 16 << 16));
        std::set<uint64_t> found, expected(words.begin(), words.end());
        for (const RGBQUAD& entry : Quantise(Picture(Layout::Rgb24, words), 256))
            found.insert(ToColour(entry));
        // Entries left over must be written as black.
        if (count < 256)
            expected.insert(0);
        EXPECT_EQ(found, expected);
    }
}

TEST(Quantizer, EvenColoursKeepTheirsBesideSoftEdges) {
    constexpr uint64_t red = 0x1400C8, cream = 0xDCF0FA;
    for (const size_t ink : {400, 0}) // without any, the lines are thin
        for (const unsigned count : {2, 16}) {
            Words words(3000, cream);
            words.insert(words.end(), ink, red);
            // Part 0 is pure cream and part 255 pure red, so even without ink red occurs once.
            for (int part = 0; part < 256; ++part)
                words.push_back(TovixPixels::Pack<Colour32>((0xC8 * part + 0xFA * (255 - part)) / 255,
                                                            0xF0 * (255 - part) / 255,
                                                            (0x14 * part + 0xDC * (255 - part)) / 255, 0));
            std::set<uint64_t> found;
            for (const RGBQUAD& entry : Quantise(Picture(Layout::Rgb24, words), count))
                found.insert(ToColour(entry));
            EXPECT_TRUE(found.contains(cream)) << count;
            // Red may be missing only when there is no ink and more than two entries are asked
            // for. With just two, it must be there even for thin lines.
            EXPECT_TRUE(found.contains(red) || (count > 2 && !ink)) << count << " " << ink;
        }
}

TEST(Quantizer, LightColoursDoNotTurnIntoPaperBesideABlackOne) {
    // The first blue is nearer to white than to black: 127² + 115² + 95² = 38379 against 128² +
    // 140² + 160² = 61584. With pure white and pure black as the two entries it would turn into
    // paper, so the darker entry has to move towards the blues.
    constexpr uint64_t white = 0xFFFFFF, black = 0, blues[] = {0xA08C80, 0xA08C82, 0xA08C84};
    Words              words(3000, white);
    words.insert(words.end(), 900, black);
    for (const uint64_t blue : blues)
        words.insert(words.end(), 500, blue);
    const auto    palette = Quantise(Picture(Layout::Rgb24, words), 2);
    PaletteFinder choose(palette);
    for (const uint64_t blue : blues)
        EXPECT_EQ(choose(blue), choose(black));
}

TEST(Quantizer, ErrsLessThanPillowsMedianCut) {
    const TempFolder folder;
    for (const View& picture :
         {Photograph(256, 192), Noise(Layout::Rgb32, 256, 192)}) // the bins of noise coarsen
        for (const unsigned count : {16, 256}) {
            // The copy into Pal8 gives each pixel an entry of our palette, without dithering, as
            // dither=0 does on the other side.
            const View ours = Blank(Layout::Pal8, 256, 192, Quantise(picture, count));
            Kernel::CopyPixels(ours, picture);

            WriteFile(folder.Path("in"), {picture.bits, 256 * 192 * 4});
            const Outcome outcome = test::Run(
                "cd " + folder.Path() +
                " && /usr/bin/python3 -c \"from PIL import Image; open('out','wb').write(" +
                "Image.frombytes('RGBA',(256,192),open('in','rb').read()).convert('RGB').quantize(" +
                std::to_string(count) + ",dither=0).convert('RGB').tobytes())\"");
            ASSERT_EQ(outcome.status, 0) << outcome.output;
            std::vector<BYTE> bytes = ReadFile(folder.Path("out"));
            // Pillow's result is three bytes per pixel without padding, hence rows of 768 bytes.
            // The view only points into bytes, which must live through the comparison.
            EXPECT_LT(MeanSquaredError(ours, picture),
                      MeanSquaredError({Layout::Rgb24, 256, 192, bytes.data(), 256 * 3}, picture))
                << count;
        }
}
