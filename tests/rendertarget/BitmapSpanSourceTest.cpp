/*
 * Checks the source that turns a picture into spans of pixels, as light, as inks with separate
 * alpha, or as opacity. The tests describe a case as a Sampling, which creates the source for a
 * picture and reads one row from it into 64-bit words, so the three kinds of span can be compared
 * in the same way. Expected rows come from hand-worked values, from the transicc tool, or from the
 * same row fetched in another way. The hostile tests cover what must give no source, and maps with
 * extreme numbers that must still stay inside the picture.
 */
#include "src/rendertarget/pictures/BitmapSpanSource.h"

#include "platform/pixels/CMYKMapper.h"
#include "src/colour/ColOrder.h"
#include "src/colour/GDIColourTransform.h"
#include "tests/rendertarget/PictureTools.h"
#include "tests/support/Profiles.h"

#include <gtest/gtest.h>

using namespace TovixGDI;
using test::Words;
using TovixPixels::Layout;
using TovixPixels::View;
using Mode        = BitmapFillExtendMode;
namespace Quality = RenderTargetBitmapQuality;

namespace {

struct Sampling {
    SpanFormat                 format  = SpanFormat::Rgba;
    Mode                       mode    = Mode::Repeat;
    Quality::Type              quality = Quality::Nearest;
    T2DLtGeneral               map;
    CRect                      area;
    const CGDIColourTransform* transform = nullptr;

    std::unique_ptr<SpanSource> Create(const View& picture) const {
        return CreateBitmapFillSpanConverter(picture, mode, quality, map, {format, {}, area, transform});
    }

    // Each pixel as the bytes of a span, with alpha behind them
    Words Row(const View& picture, int x, int y, int count) const {
        // A span gets just the buffers it has a use for, and null for the other. Rgba carries
        // alpha in the top byte of its colour, so the separate alpha stays 0; Cmyk fills both, and
        // alpha lands in bits 32 to 39; Opacity has no colours.
        std::vector<DWORD> colours(count);
        std::vector<BYTE>  alpha(count);
        Create(picture)->Generate(format == SpanFormat::Opacity ? nullptr : colours.data(),
                                  format == SpanFormat::Rgba ? nullptr : alpha.data(), x, y, count);
        Words words(count);
        for (int i = 0; i < count; ++i)
            words[i] = format == SpanFormat::Opacity ? alpha[i] : colours[i] | uint64_t(alpha[i]) << 32;
        return words;
    }
};

} // namespace

TEST(BitmapSpanSource, EachModeContinuesThePicture) {
    // The row starts at x = -4. Repeat takes -4 modulo 3, index 2, so it begins with 3. Reflect
    // has a period of 6 and runs the second half backwards. The Pow2 modes cut the width of 3 down
    // to 2 and so lose the last level, while the AutoPow2 modes keep the full width.
    const View  levels = test::Picture(Layout::Grey8, {1, 2, 3});
    const Words repeated{3, 1, 2, 3, 1, 2, 3, 1, 2, 3, 1}, mirrored{3, 3, 2, 1, 1, 2, 3, 3, 2, 1, 1};
    const Words held{1, 1, 1, 1, 1, 2, 3, 3, 3, 3, 3};
    const std::pair<Mode, Words> cases[] = {{Mode::Clip, {0, 0, 0, 0, 1, 2, 3, 0, 0, 0, 0}},
                                            {Mode::NoClip, held},
                                            {Mode::Clone, held},
                                            {Mode::Repeat, repeated},
                                            {Mode::RepeatPow2, {1, 2, 1, 2, 1, 2, 1, 2, 1, 2, 1}},
                                            {Mode::RepeatAutoPow2, repeated},
                                            {Mode::Reflect, mirrored},
                                            {Mode::ReflectPow2, {1, 2, 2, 1, 1, 2, 2, 1, 1, 2, 2}},
                                            {Mode::ReflectAutoPow2, mirrored}};
    for (const auto& [mode, expected] : cases)
        EXPECT_EQ(Sampling({SpanFormat::Opacity, mode}).Row(levels, -4, 0, 11), expected) << int(mode);
}

TEST(BitmapSpanSource, EachKindOfPictureReachesEachKindOfSpan) {
    const auto&    mapper = Kernel::CMYKMapper::Current();
    const uint64_t red = ReverseInks(mapper.RgbToKymc(0x0000FF)), light = mapper.CMYKToRgb(10, 20, 30, 40);
    const auto     palette = test::PaletteOf({0x00FF00, 0x0000FF});
    struct Case {
        Layout   layout;
        // Opacity depends on the kind of picture. Grey is taken as the level itself, weakened by
        // alpha if there is one: 200 * 128 / 255 = 100. Coloured pictures count by what their
        // alpha lacks: 0x40 gives 0xFF - 0x40 = 0xBF, and opaque ones give 0. Turned to inks, grey
        // 200 becomes black alone, 255 - 200 = 0x37.
        uint64_t stored, rgba, cmyka, opacity;
    };
    const Case cases[] = {{Layout::Grey8, 200, 0xFFC8C8C8, 0xFF37000000, 200},
                          {Layout::GreyA16, 0x80C8, 0x80C8C8C8, 0x8037000000, 100},
                          {Layout::Pal1, 1, 0xFF0000FF, 0xFF00000000 | red, 0},
                          {Layout::Pal4, 1, 0xFF0000FF, 0xFF00000000 | red, 0},
                          {Layout::Pal8, 1, 0xFF0000FF, 0xFF00000000 | red, 0},
                          {Layout::Bgr24, 0xFF0000, 0xFF0000FF, 0xFF00000000 | red, 0},
                          {Layout::Bgr32, 0x40FF0000, 0x400000FF, 0x4000000000 | red, 0xBF},
                          {Layout::Cmyk32, 0x281E140A, 0xFF000000 | light, 0xFF281E140A, 0},
                          {Layout::Cmyka40, 0x40281E140A, 0x40000000 | light, 0x40281E140A, 0xBF},
                          {Layout::Cmyk32A8, 0x40281E140A, 0x40000000 | light, 0x40281E140A, 0xBF}};
    for (const Case& given : cases)
        for (int quality = 0; quality < sampleFilterCount; ++quality) {
            SCOPED_TRACE(testing::Message() << "layout " << int(given.layout) << ", quality " << quality);
            // One value fills the picture and Reflect leaves no outside, so neither the rotation
            // nor the filter may alter a pixel. Filter weights that did not add up to exactly one
            // would show here.
            const View picture = test::Picture(given.layout, Words(12 * 12, given.stored), 12, palette);
            const auto row     = [&](SpanFormat format) {
                return Sampling{format, Mode::Reflect, Quality::Type(quality), T2DLtRotate(1000)}.Row(
                        picture, -9, 5, 300);
            };
            EXPECT_EQ(row(SpanFormat::Rgba), Words(300, given.rgba));
            EXPECT_EQ(row(SpanFormat::Cmyk), Words(300, given.cmyka));
            EXPECT_EQ(row(SpanFormat::Opacity), Words(300, given.opacity));
        }
}

TEST(BitmapSpanSource, AnIndexBeyondThePaletteIsBlack) {
    const View picture = test::Picture(Layout::Pal8, {1, 200}, 1, test::PaletteOf({0x00FF00, 0x0000FF}));
    EXPECT_EQ(Sampling().Row(picture, 0, 0, 2), (Words{0xFF0000FF, 0xFF000000}));
}

TEST(BitmapSpanSource, ConvertsThroughTheProfilesAsTransiccDoes) {
    const View rgb = test::Noise(Layout::Rgb24, 40, 1), inks = test::Noise(Layout::Cmyk32, 40, 1);
    const auto check =
        [&](const View& picture, int channelsIn, const std::string& from, const std::string& to) {
        const int  channelsOut = 7 - channelsIn;
        const auto transform   = Kernel::MakePtr<CGDIColourTransform>();
        transform->SetLogColSpaceRgb(FromUtf8(test::screenProfile));
        transform->SetLogColSpaceCmyk(FromUtf8(test::pressProfile));
        transform->SetDestinationProfile(FromUtf8(to), channelsOut == 4);

        const Words row = Sampling{.format    = channelsOut == 4 ? SpanFormat::Cmyk : SpanFormat::Rgba,
                                   .transform = transform.get()}
                              .Row(picture, 0, 0, picture.width);
        // The tool reads the stored bytes of the picture directly and answers with one byte per
        // channel, so the loop below takes each word of the row apart from its lowest byte
        // upwards. A difference of 1 is allowed for rounding.
        const auto expected =
            test::Transicc("-t1 -b -i " + from + " -o " + to,
                           {picture.bits, size_t(channelsIn * picture.width)}, channelsIn, channelsOut);
        ASSERT_EQ(expected.size(), channelsOut * row.size());
        for (size_t i = 0; i < expected.size(); ++i)
            EXPECT_NEAR(BYTE(row[i / channelsOut] >> 8 * (i % channelsOut)), expected[i], 1) << to;
    };
    check(rgb, 3, test::screenProfile, test::pressProfile);
    check(inks, 4, test::pressProfile, test::screenProfile);
}

// A large area has the picture converted beforehand, a small one has it gathered.
TEST(BitmapSpanSource, NeitherTheSpanNorTheAreaChangesAPixel) {
    for (const Layout layout : {Layout::Pal4, Layout::Bgr32, Layout::Cmyk32A8, Layout::Rgb64}) {
        View picture             = test::Noise(layout, 31, 22);
        picture.transparentIndex = IsPalette(layout) ? 3 : -1;
        for (int quality = 0; quality < sampleFilterCount; ++quality)
            for (const Mode mode : {Mode::Clip, Mode::Clone, Mode::Repeat, Mode::Reflect}) {
                Sampling sampling{SpanFormat::Cmyk, mode, Quality::Type(quality),
                                  T2DLtRotate(300) + T2DLtScale(0.13)};
                // With the empty default area, the row is fetched in two pieces of 333 and 367
                // pixels, the second starting at -200 + 333 = 133. The row of 700 fetched later,
                // with a large area set, must match them exactly, so a position may not depend on
                // where its span began.
                Words    halves = sampling.Row(picture, -200, 70, 333);
                std::ranges::copy(sampling.Row(picture, 133, 70, 367), std::back_inserter(halves));
                sampling.area = {-200, 0, 500, 100};
                ASSERT_EQ(sampling.Row(picture, -200, 70, 700), halves)
                    << int(layout) << ' ' << quality << ' ' << int(mode);
            }
    }
}

TEST(BitmapSpanSourceHostile, WhatCannotBeSampledGivesNoSource) {
    const View picture = test::Noise(Layout::Bgr32, 3, 3);
    View       flat    = picture;
    flat.height        = 0;
    EXPECT_FALSE(Sampling().Create(flat));
    EXPECT_FALSE(Sampling().Create({}));
    for (const int wrong : {-1, 17}) {
        EXPECT_FALSE(Sampling{.mode = Mode(wrong)}.Create(picture));
        EXPECT_FALSE(Sampling{.quality = Quality::Type(wrong)}.Create(picture));
    }
}

TEST(BitmapSpanSourceHostile, NoMapLeadsOutOfThePicture) {
    const View picture = test::Picture(Layout::Bgr24, Words(9, 0x102030), 3);
    // The picture has one colour and no mode here has an outside, so any other value would have
    // been read from beyond the picture. The starts lie at the ends of int; INT_MAX - 300 leaves
    // just enough room for 300 steps.
    for (const double wild : {0., 1e-300, -3e9, 1e300, double(INFINITY), double(NAN)})
        for (const Mode mode : {Mode::NoClip, Mode::Repeat, Mode::Reflect})
            for (const auto quality : {Quality::Nearest, Quality::Bilinear, Quality::Sinc})
                for (const int x : {INT_MIN, INT_MAX - 300})
                    EXPECT_EQ(Sampling({SpanFormat::Rgba, mode, quality, {wild, 1, wild, -wild, wild, 7}})
                                  .Row(picture, x, x, 300),
                              Words(300, 0xFF302010));
}
