/*
 * Checks mirroring, quarter turns and rotation by angle, mostly against a second route to the same
 * pixels. The exact turns are compared with a plain pixel by pixel rearrangement, and
 * RotateNearest with a quarter turn followed by a conversion. Mirrors and half turns work in
 * place, while quarter turns write to a second view with width and height exchanged.
 */
#include "src/pixelops/Turns.h"
#include "platform/geometry/Transform.h"
#include "platform/pixels/PixelServices.h"
#include "tests/support/Pixels.h"

#include <gtest/gtest.h>

using namespace TovixGDI;
using namespace TovixPixels;
using namespace test;

namespace {

// The pixels of the view, each taken from where source(x, y) says
template <class Source>
Words Rearranged(const View& view, int width, int height, Source source) {
    // A copy, so the result does not depend on the view's later changes. width and height are
    // those of the result, and may differ from the view's.
    const Words old = WordsOf(view);
    Words       words;
    for (int y = 0; y < height; ++y)
        for (int x = 0; x < width; ++x)
            words.push_back(old[source(x, y).second * view.width + source(x, y).first]);
    return words;
}

} // namespace

TEST(Turns, HostileSizesOfEveryLayoutAreMirroredAndTurned) {
    for (const Layout layout : AllLayouts())
        for (const auto& size : {std::pair(1, 1), {3, 2}, {4, 5}, {1031, 3}, {2, 67}}) {
            const int  w = size.first, h = size.second;
            const View view = Noise(layout, w, h), turned = Blank(layout, h, w);

            // The expectation has to be built before the flip, which overwrites the view. Each
            // later step starts from what the previous one left.
            Words expected = Rearranged(view, w, h, [&](int x, int y) { return std::pair(x, h - 1 - y); });
            ASSERT_TRUE(FlipV(view) && WordsOf(view) == expected);
            expected = Rearranged(view, w, h, [&](int x, int y) { return std::pair(w - 1 - x, y); });
            ASSERT_TRUE(FlipH(view) && WordsOf(view) == expected);
            // Reversing the words sends (x, y) to (w - 1 - x, h - 1 - y), which is a half turn.
            std::ranges::reverse(expected);
            ASSERT_TRUE(Rotate180(view) && WordsOf(view) == expected);

            // In a 3 by 2 picture the new top left pixel comes from (2, 0), the old top right one.
            expected = Rearranged(view, h, w, [&](int x, int y) { return std::pair(w - 1 - y, x); });
            ASSERT_TRUE(RotateLeft90(turned, view) && WordsOf(turned) == expected);
            std::ranges::reverse(expected);
            ASSERT_TRUE(RotateRight90(turned, view) && WordsOf(turned) == expected);
            // One row too many, so the target no longer has the exchanged size and is refused.
            ASSERT_FALSE(RotateLeft90(Blank(layout, h, w + 1), view));
        }
    EXPECT_FALSE(FlipH({}));
}

TEST(Turns, AnyAngleAgreesWithQuarterTurnsBetweenAllLayouts) {
    for (const Layout from : AllLayouts())
        for (const Layout to : AllLayouts()) {
            const View source = Noise(from, 5, 3), turned = Blank(from, 3, 5, source.palette);
            const View expected = Blank(to, 3, 5, source.palette), target = Blank(to, 3, 5, source.palette);
            RotateRight90(turned, source);
            Kernel::ConvertPixels(expected, turned);
            // Angles are hundredths of a degree and run counter-clockwise, so 27000 equals a
            // quarter turn to the right.
            ASSERT_TRUE(RotateNearest(target, source, 36000 - 9000));
            ASSERT_EQ(WordsOf(target), WordsOf(expected)) << int(from) << " to " << int(to);
        }
}

TEST(Turns, BeyondTheSourceLiesWhiteWithoutAlpha) {
    // White depends on the layout: no ink in CMYK, index 15 in Pal4, and 0xFF00 or 0xFFFF in
    // GreyA32 depending on the depth of the source.
    const std::tuple<Layout, Layout, uint64_t> cases[] = {{Layout::Bgr32, Layout::Bgr32, 0xFFFFFF},
                                                          {Layout::Cmyka40, Layout::Cmyka40, 0},
                                                          {Layout::Rgb24, Layout::GreyA32, 0xFF00},
                                                          {Layout::Rgb48, Layout::GreyA32, 0xFFFF},
                                                          {Layout::Grey8, Layout::Pal4, 15}};
    for (const auto& [from, to, white] : cases) {
        // Filled with 1, so a corner that was skipped would not pass for white.
        const View target = Picture(to, Words(49, 1), 7);
        RotateNearest(target, Noise(from, 5, 5), 4500);
        EXPECT_EQ(WordsOf(target)[0], white);
    }
}

TEST(Turns, BandsOnThreadsMeet) {
    // Neither 701 nor 601 is a multiple of 8, so the rows of one-bit pixels end inside a byte. The
    // turns add up to 90 + 90 + 180 = 360 degrees.
    const View  view = Noise(Layout::Pal1, 701, 601), turned = Blank(Layout::Pal1, 601, 701, view.palette);
    const Words before = WordsOf(view);
    RotateLeft90(turned, view);
    RotateNearest(view, turned, 9000);
    Rotate180(view);
    EXPECT_TRUE(WordsOf(view) == before);
}
