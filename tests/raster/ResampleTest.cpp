/*
 * Compares bitmap resizing with Pillow, which runs in a Python process and exchanges raw pixels
 * through files, and checks how clear pixels, flat pictures and parts of a picture come out. The
 * blur at the end is measured against ramps computed from its weights, and against itself for
 * parts and for work in place. Each test builds its own pictures.
 */
#include "platform/raster/Resample.h"

#include "platform/raster/ResamplePart.h"
#include "tests/raster/TestPictures.h"
#include "tests/support/Files.h"

#include <gtest/gtest.h>

#include <cmath>
#include <cstring>

using TovixPixels::Layout;

namespace {

std::vector<BYTE> ResizedByPillow(const Picture& source, const char* mode, CSize size, const char* filter) {
    const test::TempFolder folder;
    // The bytes go over as they are, without a header, so the rows have to be packed: Pillow takes
    // size and mode from the command and expects no padding.
    test::WriteFile(folder.Path("in"), source.bytes);
    const auto pair    = [](int a, int b) { return "(" + std::to_string(a) + "," + std::to_string(b) + ")"; };
    const auto outcome = test::Run(
        "cd " + folder.Path() +
        " && /usr/bin/python3 -c \"from PIL import Image; open('out','wb').write(Image.frombytes('" + mode +
        "'," + pair(source.view.width, source.view.height) + ",open('in','rb').read()).resize(" +
        pair(size.cx, size.cy) + ",Image.Resampling." + filter + ").tobytes())\"");
    EXPECT_EQ(outcome.status, 0) << outcome.output;
    return test::ReadFile(folder.Path("out"));
}

TEST(Resample, IsWithinOneLevelOfPillow) {
    const struct {
        Layout      layout;
        const char* mode;
        CSize       size;
        bool        smooth;
    } cases[] = {{Layout::Rgb24, "RGB", {47, 31}, true},
                 {Layout::Rgb24, "RGB", {700, 450}, true},
                 {Layout::Grey8, "L", {1, 400}, true},
                 {Layout::Cmyk32, "CMYK", {299, 7}, true},
                 {Layout::Rgb24, "RGB", {128, 512}, false}};
    for (const auto& [layout, mode, size, smooth] : cases) {
        const Picture source = Picture::Noise(layout, 301, 203), target(layout, size.cx, size.cy);
        ResampleBitmap(target.view, source.view, smooth ? ResampleOption::Smooth : ResampleOption::Nearest);
        // As a number smooth is 1 or 0: the smooth filter may differ by one level, the nearest
        // pixel not at all.
        EXPECT_LE(LargestDifference(target.bytes,
                                    ResizedByPillow(source, mode, size, smooth ? "BILINEAR" : "NEAREST")),
                  smooth)
            << mode << size.cx;
    }
}

TEST(Resample, ClearPixelsLendNoColourInAnyWayOfKeepingAlpha) {
    Picture rgba(Layout::Rgb32, 2, 1), onePixel(Layout::Bgr32, 1, 1);
    rgba.bytes = {255, 255, 255, 0, 10, 20, 30, 200};
    // Colours are weighted by alpha: (255 * 0 + 10 * 200) / 200 is 10, where a plain mean would
    // give about 132. The alpha itself is the mean of 0 and 200.
    ResampleBitmap(onePixel.view, rgba.view, ResampleOption::Smooth);
    EXPECT_EQ(onePixel.bytes, (std::vector<BYTE>{30, 20, 10, 100}));

    Picture inks(Layout::Cmyk32A8, 2, 1), oneInk(Layout::Cmyk32A8, 1, 1);
    BYTE    alphas[] = {0, 200}, alpha = 0;
    inks.bytes        = {255, 255, 255, 255, 10, 20, 30, 40};
    inks.view.alpha   = alphas;
    oneInk.view.alpha = &alpha;
    ResampleBitmap(oneInk.view, inks.view, ResampleOption::Smooth);
    EXPECT_EQ(oneInk.bytes, (std::vector<BYTE>{10, 20, 30, 40}));
    EXPECT_EQ(alpha, 100);
}

TEST(ResampleHostile, AFlatPictureStaysFlatInEveryLayoutAndSize) {
    for (int layout = int(Layout::Pal8); layout <= int(Layout::GreyA32); ++layout)
        for (const CSize size : {CSize(1, 1), CSize(3, 40), CSize(50, 2)})
            for (const auto option : {ResampleOption::Nearest, ResampleOption::Smooth}) {
                Picture source(Layout(layout), 13, 11, 0x5A), target(Layout(layout), size.cx, size.cy);
                Picture sourcePlane(Layout::Grey8, 13, 11, 99), targetPlane(Layout::Grey8, size.cx, size.cy);
                // This layout keeps its alpha in a plane of its own, which needs memory and a
                // pitch on both sides.
                if (Layout(layout) == Layout::Cmyk32A8) {
                    source.view.alpha      = sourcePlane.view.bits;
                    source.view.alphaPitch = 13;
                    target.view.alpha      = targetPlane.view.bits;
                    target.view.alphaPitch = size.cx;
                }
                ResampleBitmap(target.view, source.view, option);
                EXPECT_EQ(std::ranges::count(target.bytes, 0x5A), std::ssize(target.bytes))
                    << layout << " " << option;
                // With an empty view on either side there is nothing to compare; the calls just
                // have to return.
                ResampleBitmap(target.view, {}, option);
                ResampleBitmap({}, source.view, option);
            }
}

TEST(Resample, APartHasThePixelsOfTheWhole) {
    for (const auto& [layout, side] :
         {std::pair(Layout::Rgb32, 301), {Layout::Rgb48, 77}, {Layout::Grey8, 5000}}) {
        const CSize   size(side, side), reduced(60, 140);
        // The part starts at 20, 50 and ends at 50, 140, on the lower edge of the whole, so it has
        // a border on one side and neighbours on the others.
        const Picture source = Picture::Noise(layout, side, side), whole(layout, reduced.cx, reduced.cy),
                      part(layout, 30, 90);
        ResampleBitmap(whole.view, source.view, ResampleOption::Smooth);
        EXPECT_TRUE(ResamplePart(part.view, {20, 50}, reduced, size,
                                 [&](const CRect& needed) { return GetPart(source.view, needed); }));
        const TovixPixels::View same = GetPart(whole.view, {20, 50, 50, 140});
        for (int y = 0; y < 90; ++y)
            ASSERT_EQ(std::memcmp(part.view.Row(y), same.Row(y), size_t(RowBytes(layout, 30))), 0)
                << int(layout) << ' ' << y;
    }
}

Picture Blurred(const Picture& mask, int width) {
    Picture    result(Layout::Grey8, mask.view.width, mask.view.height);
    CConvolver convolver;
    convolver.SetGaussian(width);
    EXPECT_TRUE(convolver.Convolve(result.view, mask.view, {0, 0, mask.view.width, mask.view.height}));
    return result;
}

TEST(Convolver, ACornerBecomesTheProductOfTwoRampsAsWideAsAsked) {
    Picture corner(Layout::Grey8, 330, 310);
    for (int y = 150; y < 310; ++y)
        std::memset(corner.At(170, y), 255, 160);
    for (const int width : {0, 1, 4, 9, 22, 60, 256}) {
        // The share of the weights that falls on white, where inside is the distance from the
        // first white pixel. At width 4 the weights are 0.135, 0.607, 1, 0.607 and 0.135, so a
        // distance of 0 gives 1.742 / 2.484, about 0.70, and 2 gives 1.
        const auto ramp = [&](int inside) {
            double sum = 0, total = 0;
            for (int tap = -width / 2; tap <= width / 2; ++tap) {
                // Widths 0 and 1 leave tap 0 alone. Its weight is set to 1 directly, as width 0
                // would otherwise divide zero by zero.
                const double weight = tap ? std::exp(-8.0 * tap * tap / width / width) : 1;
                total += weight;
                sum += inside + tap >= 0 ? weight : 0;
            }
            return sum / total;
        };
        const Picture blurred = Blurred(corner, width);
        for (int y = 0; y < 310; y += 3)
            for (int x = 0; x < 330; ++x) {
                // The white runs to the right and lower borders, and the ramps go on as if it
                // continued, so the blur has to repeat the border pixels there.
                const double expected = 255 * ramp(x - 170) * ramp(y - 150);
                ASSERT_NEAR(*blurred.At(x, y), expected, expected == 0 || expected == 255 ? 0 : 1)
                    << width << " " << x << " " << y;
            }
    }
}

TEST(ConvolverHostile, APartOrInPlaceEqualsTheWhole) {
    const Picture mask = Picture::Noise(Layout::Grey8, 150, 90), whole = Blurred(mask, 30),
                  part(Layout::Grey8, 70, 20);
    CConvolver convolver;
    convolver.SetGaussian(30);
    ASSERT_TRUE(convolver.Convolve(part.view, mask.view, {80, 5, 150, 25}));
    for (int y = 0; y < 20; ++y)
        EXPECT_EQ(std::memcmp(part.At(0, y), whole.At(80, 5 + y), 70), 0);
    // Refused are a part wider than the target, one whose width overflows int, and a target of
    // another layout.
    EXPECT_FALSE(convolver.Convolve(part.view, mask.view, {0, 0, 71, 20}));
    EXPECT_FALSE(convolver.Convolve(part.view, mask.view, {INT32_MIN, 0, INT32_MAX, 20}));
    EXPECT_FALSE(convolver.Convolve(Picture(Layout::Bgr32, 150, 90).view, mask.view, {0, 0, 150, 90}));
    // Source and target are the same memory. This has to follow the other uses of mask, which it
    // overwrites; whole was made beforehand.
    ASSERT_TRUE(convolver.Convolve(mask.view, mask.view, {0, 0, 150, 90}));
    EXPECT_TRUE(mask.bytes == whole.bytes);
    EXPECT_EQ(Blurred(Picture(Layout::Grey8, 2, 2, 255), INT32_MAX).bytes, std::vector<BYTE>(4, 255));
}

} // namespace
