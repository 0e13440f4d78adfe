/*
 * Compares colour translation with the output of transicc, allowing a difference of one level,
 * then tests pixel formats, strides, overlap, refusals and sharing between threads. Load and
 * Relative prepare a transform, Samples supplies the input and Translate runs it as a single row
 * of bytes. The tests of formats and strides take what Translate returns as their yardstick, so
 * they depend on the comparisons with transicc for its correctness.
 */
#include "platform/icm/Transform.h"

#include "tests/support/Profiles.h"

#include <gtest/gtest.h>

#include <random>
#include <thread>

namespace {

using Levels = std::vector<BYTE>;

// An empty path gives a null profile, which is how ExpectLikeTransicc tells Make that there is no
// proof.
HPROFILE Load(const std::string& path) {
    return path.empty() ? nullptr : TovixICM::OpenMemory(test::ReadFile(path));
}

// Whatever is not CMYK counts as three channels, so a grey profile must not get this far.
int Channels(const HPROFILE& profile) {
    return TovixICM::Space(profile) == TovixICM::Signature("CMYK") ? 4 : 3;
}

HTRANSFORM Relative(const HPROFILE& from, const HPROFILE& to) {
    return TovixICM::Make(from, to, nullptr, LCS_GM_IMAGES, NORMAL_MODE | USE_RELATIVE_COLORIMETRIC);
}

// The corners of the space, every grey, and a scattering
Levels Samples(int channels, int scattered = 1500) {
    Levels levels;
    // Each bit of corner switches one channel: with three channels, corner 5 gives 255, 0, 255.
    // Three channels make 8 corners, 256 greys and 1500 scattered pixels, 1764 in all.
    for (int corner = 0; corner < 1 << channels; ++corner)
        for (int channel = 0; channel < channels; ++channel)
            levels.push_back(corner >> channel & 1 ? 255 : 0);
    for (int grey = 0; grey < 256; ++grey)
        levels.insert(levels.end(), channels, BYTE(grey));
    // The fixed seed gives the same samples on each run, so a failure can be repeated.
    std::mt19937 random(7);
    for (int i = 0; i < scattered * channels; ++i)
        levels.push_back(BYTE(random()));
    return levels;
}

Levels Translate(const HTRANSFORM& transform, const Levels& levels, int channelsIn, int channelsOut) {
    // BM_BGRTRIPLETS has red in its first byte and BM_KYMCQUADS has cyan there, so levels are
    // written as red, green, blue or as cyan, magenta, yellow, black.
    const auto format = [](int channels) { return channels == 4 ? BM_KYMCQUADS : BM_BGRTRIPLETS; };
    const int  count  = int(levels.size()) / channelsIn;
    Levels     result(count * channelsOut);
    // All pixels form one row, so no padding between rows comes into play.
    EXPECT_TRUE(TovixICM::Bitmap(transform, levels.data(), format(channelsIn), count, 1, 0, result.data(),
                                 format(channelsOut), 0));
    return result;
}

// The options must ask transicc for the same thing that intent and flags ask of Make. Nothing here
// checks that they agree, so change them together.
void ExpectLikeTransicc(const std::string& from, const std::string& to, const std::string& options,
                        DWORD intent, DWORD flags, const std::string& proof = {}) {
    SCOPED_TRACE(from + " to " + to + ' ' + options);
    const HPROFILE source = Load(from), destination = Load(to);
    const int      in = Channels(source), out = Channels(destination);
    const Levels   levels = Samples(in);
    const Levels   ours =
        Translate(TovixICM::Make(source, destination, Load(proof), intent, flags), levels, in, out);
    const auto theirs = test::Transicc(options + " -i" + from + " -o" + to, levels, in, out);
    ASSERT_EQ(ours.size(), theirs.size());
    double worst = 0;
    // Keeps the worst difference and reports it once, instead of failing for thousands of samples.
    for (size_t i = 0; i < ours.size(); ++i)
        worst = std::max(worst, std::abs(ours[i] - theirs[i]));
    EXPECT_LE(worst, 1);
}

TEST(Transform, EveryInstalledProfileAgreesWithTransicc) {
    int compared = 0;
    for (const auto& entry : std::filesystem::recursive_directory_iterator(test::profileFolder)) {
        const HPROFILE profile = entry.is_regular_file() ? Load(entry.path()) : nullptr;
        const DWORD    kind    = TovixICM::Class(profile);
        // Leaves out other classes of profile and those that Relative refuses, such as the grey
        // one in this folder.
        if ((kind != TovixICM::Signature("mntr") && kind != TovixICM::Signature("prtr")) ||
            !Relative(profile, Load(test::screenProfile)))
            continue;
        ExpectLikeTransicc(entry.path(), test::screenProfile, "-t1 -b", 0, USE_RELATIVE_COLORIMETRIC);
        ExpectLikeTransicc(test::screenProfile, entry.path(), "-t1 -b", 0, USE_RELATIVE_COLORIMETRIC);
        ++compared;
    }
    // Guards against a pass in which nearly everything was skipped.
    EXPECT_GE(compared, 25);
}

TEST(Transform, IntentsAndProofsAgreeWithTransicc) {
    // transicc numbers the intents as ICC does: 0 perceptual, 1 relative, 2 saturation, 3
    // absolute.
    for (const auto& [intent, option] :
         {std::pair(LCS_GM_IMAGES, "-t0"), std::pair(LCS_GM_GRAPHICS, "-t1"),
          std::pair(LCS_GM_BUSINESS, "-t2"), std::pair(LCS_GM_ABS_COLORIMETRIC, "-t3")}) {
        ExpectLikeTransicc(test::wideProfile, test::pressProfile, option, intent, NORMAL_MODE);
        ExpectLikeTransicc(test::pressProfile, test::wideProfile, option, intent, BEST_MODE);
    }
    ExpectLikeTransicc(test::pressProfile, test::otherPress, "-t1 -b", 0, USE_RELATIVE_COLORIMETRIC);
    // Both ends are the same profile, so a change in the colours comes from the proof between
    // them.
    ExpectLikeTransicc(test::screenProfile, test::screenProfile, "-t1 -b -m1 -p" + test::pressProfile, 0,
                       USE_RELATIVE_COLORIMETRIC, test::pressProfile);
}

TEST(Transform, BlackAndWhiteOnThePress) {
    // The rows have room for four words because CMYK needs them; for RGB the last one is not used.
    const WORD rgb[][4] = {{0, 0, 0}, {65535, 65535, 65535}};
    WORD       inks[2][4];
    const auto transform = Relative(TovixICM::Srgb(), TovixICM::DefaultCmyk());
    ASSERT_TRUE(TovixICM::Colours(transform, rgb, 2, COLOR_RGB, inks, COLOR_CMYK));
    const double black[] = {72.3, 67.7, 67.1, 88.6};
    // 65535 / 655.35 is 100, so the inks are compared as percentages: 72.3 stands for about 47382.
    for (int ink = 0; ink < 4; ++ink)
        EXPECT_NEAR(inks[0][ink] / 655.35, black[ink], 0.05);
    EXPECT_EQ(Translate(transform, {255, 255, 255}, 3, 4), Levels(4, 0)); // no dots on the paper
    EXPECT_EQ(Translate(Relative(TovixICM::DefaultCmyk(), TovixICM::Srgb()), Levels(4, 0), 4, 3),
              Levels(3, 255));
    // The transform takes RGB, so calling its input CMYK must fail although the buffers are large
    // enough.
    EXPECT_FALSE(TovixICM::Colours(transform, rgb, 2, COLOR_CMYK, inks, COLOR_CMYK));
}

TEST(Transform, GamutCheckMarksWhatThePressCannotPrint) {
    const auto   check = TovixICM::Make(TovixICM::Srgb(), TovixICM::Srgb(), TovixICM::DefaultCmyk(),
                                        LCS_GM_GRAPHICS, ENABLE_GAMUT_CHECKING);
    // Pure green lies outside the press's range and is replaced by the mark, 127 in each channel.
    // The second colour can be printed and comes back nearly unchanged, as source and destination
    // are the same.
    const Levels shown = Translate(check, {0, 255, 0, 200, 160, 140}, 3, 3);
    EXPECT_EQ(Levels(shown.begin(), shown.begin() + 3), Levels(3, 127));
    EXPECT_NEAR(shown[3], 200, 3);
    EXPECT_NEAR(shown[5], 140, 3);
}

TEST(Transform, EveryFormatGivesTheSameColourAndKeepsItsOtherBytes) {
    struct Format {
        BMFORMAT         format;
        std::vector<int> places; // of the channels' high bytes
    };
    const std::vector<Format> rgb{{BM_RGBTRIPLETS, {2, 1, 0}}, {BM_xRGBQUADS, {2, 1, 0}},
                                  {BM_xBGRQUADS, {0, 1, 2}},   {BM_BGR48, {5, 3, 1}},
                                  {BM_RGB48, {1, 3, 5}},       {BM_BGRA64, {5, 3, 1}},
                                  {BM_RGBA64, {1, 3, 5}}};
    const std::vector<Format> inks{
        {BM_KYMCQUADS, {0, 1, 2, 3}}, {BM_CMYKQUADS, {3, 2, 1, 0}}, {BM_KYMCA40, {0, 1, 2, 3}}};

    // Formats of 6 and 8 bytes hold 16 bits for each channel, while the 5 bytes of BM_KYMCA40 are
    // still single ones.
    const auto isWide = [](const Format& format) { return TovixICM::BytesPerPixel(format.format) > 5; };
    const auto pack   = [&](const Format& format, const Levels& levels) {
        const size_t channels = format.places.size(), size = TovixICM::BytesPerPixel(format.format);
        // The filler stays in bytes that belong to no channel. The result buffer starts with it
        // too, so a translation that writes to such a byte is noticed.
        Levels       pixels(levels.size() / channels * size, 0xA5);
        for (size_t i = 0; i < levels.size(); ++i) {
            const size_t place = i / channels * size + format.places[i % channels];
            // A wide channel gets the level in both bytes, the low one just before the high one:
            // 200 becomes 0xC8C8, the same share of the full range. In a narrow format both writes
            // hit the same byte.
            pixels[place] = pixels[place - isWide(format)] = levels[i];
        }
        return pixels;
    };
    const auto check = [&](const HTRANSFORM& transform, const Format& from, const Format& to) {
        SCOPED_TRACE(testing::Message() << std::hex << from.format << " to " << to.format);
        const int    in = int(from.places.size()), out = int(to.places.size());
        const Levels levels   = Samples(in, 100);
        const Levels expected = pack(to, Translate(transform, levels, in, out));
        Levels       result(expected.size(), 0xA5);
        ASSERT_TRUE(TovixICM::Bitmap(transform, pack(from, levels).data(), from.format,
                                     int(levels.size()) / in, 1, 0, result.data(), to.format, 0));
        // Wide results are compared in their high bytes alone, 1, 3, 5 and so on. The bool serves
        // as tolerance: one level if either side is wide, otherwise an exact match.
        for (size_t i = isWide(to); i < result.size(); i += 1 + isWide(to))
            ASSERT_NEAR(result[i], expected[i], isWide(from) || isWide(to)) << i;
    };
    // Seven formats by three, in both directions, come to 42 checks.
    for (const Format& light : rgb)
        for (const Format& ink : inks) {
            check(Relative(TovixICM::Srgb(), TovixICM::DefaultCmyk()), light, ink);
            check(Relative(TovixICM::DefaultCmyk(), TovixICM::Srgb()), ink, light);
        }
}

TEST(Transform, StridesAndOverlaps) {
    // 301 pixels of 3 bytes take 903, which padding to a multiple of 4 makes 904. Ink rows of 1204
    // bytes need none.
    constexpr int width = 301, height = 450, rgbStride = 904, inkStride = 4 * width; // enough for two bands
    const HTRANSFORM transform = Relative(TovixICM::Srgb(), TovixICM::DefaultCmyk());

    Levels rgb = Samples(3, rgbStride * height / 3), expected;
    for (int y = 0; y < height; ++y) {
        // Takes 903 bytes of each row and skips the padding byte, so expected holds the rows as
        // they come out one at a time.
        const auto   row  = rgb.begin() + y * rgbStride;
        const Levels inks = Translate(transform, Levels(row, row + 3 * width), 3, 4);
        expected.insert(expected.end(), inks.begin(), inks.end());
    }

    Levels inks(expected.size());
    ASSERT_TRUE(TovixICM::Bitmap(transform, rgb.data(), BM_BGRTRIPLETS, width, height, 0, inks.data(),
                                 BM_KYMCQUADS, 0));
    EXPECT_TRUE(inks == expected) << "rows padded to 4";

    inks.assign(inks.size(), 0);
    // Both pointers start at the last row and both strides are negative, so each row still lands
    // in its own place and the result is the same.
    ASSERT_TRUE(TovixICM::Bitmap(transform, &rgb[(height - 1) * rgbStride], BM_BGRTRIPLETS, width, height,
                                 -rgbStride, &inks[(height - 1) * inkStride], BM_KYMCQUADS, -inkStride));
    EXPECT_TRUE(inks == expected) << "upwards";

    // Has to come last because it overwrites rgb. The inks of row 0 fill bytes 0 to 1203 while row
    // 1 of the source starts at 904, so writing from front to back would destroy pixels not yet
    // read.
    rgb.resize(expected.size());
    ASSERT_TRUE(TovixICM::Bitmap(transform, rgb.data(), BM_BGRTRIPLETS, width, height, 0, rgb.data(),
                                 BM_KYMCQUADS, 0));
    EXPECT_TRUE(rgb == expected) << "growing in place";
}

TEST(TransformHostile, RefusesWhatItCannotDo) {
    // The two handles are obtained separately, so comparing handles would not be enough. With a
    // proof between them, equal ends are accepted, as the tests above show.
    EXPECT_FALSE(Relative(TovixICM::DefaultCmyk(), Load(test::pressProfile))); // into itself, by its bytes
    EXPECT_FALSE(Relative(nullptr, TovixICM::Srgb()));
    EXPECT_FALSE(Relative(TovixICM::Srgb(), Load(test::profileFolder + "Gray.icc")));

    const HTRANSFORM transform = Relative(TovixICM::Srgb(), TovixICM::DefaultCmyk());
    DWORD            pixel     = 0x01020304;
    // Each of these five calls has one thing wrong: the input format, a missing format, a negative
    // width, null pixels and a null transform.
    EXPECT_FALSE(TovixICM::Bitmap(transform, &pixel, BM_KYMCQUADS, 1, 1, 0, &pixel, BM_KYMCQUADS, 0));
    EXPECT_FALSE(TovixICM::Bitmap(transform, &pixel, BM_NONE, 1, 1, 0, &pixel, BM_KYMCQUADS, 0));
    EXPECT_FALSE(TovixICM::Bitmap(transform, &pixel, BM_xRGBQUADS, -1, 1, 0, &pixel, BM_KYMCQUADS, 0));
    EXPECT_FALSE(TovixICM::Bitmap(transform, nullptr, BM_xRGBQUADS, 1, 1, 0, &pixel, BM_KYMCQUADS, 0));
    EXPECT_FALSE(TovixICM::Bitmap(nullptr, &pixel, BM_xRGBQUADS, 1, 1, 0, &pixel, BM_KYMCQUADS, 0));
    // The pixel is source and target at once, so this shows that no refused call wrote to it.
    EXPECT_EQ(pixel, 0x01020304u);
}

TEST(TransformThreads, IsBuiltOnceAndShared) {
    const Levels            levels = Samples(4);
    // Sized before the threads start, so each one writes to its own element and no lock is needed.
    std::vector<HTRANSFORM> transforms(4);
    std::vector<Levels>     results(4);
    {
        // Leaving the block joins the threads, which must happen before the results are read.
        std::vector<std::jthread> threads;
        for (int i = 0; i < 4; ++i)
            threads.emplace_back([&, i] {
                // Each thread loads its own profiles, so a shared transform has to be found by
                // their contents.
                transforms[i] = Relative(Load(test::pressProfile), Load(test::wideProfile));
                results[i]    = Translate(transforms[i], levels, 4, 3);
            });
    }
    for (int i = 1; i < 4; ++i) {
        // Compares the pointers, so four equal but separate transforms would fail.
        EXPECT_EQ(transforms[i], transforms[0]);
        EXPECT_EQ(results[i], results[0]);
    }
    const std::weak_ptr<const TovixICM::Transform> kept = transforms[0];
    transforms.clear();
    // The test has given up its handles, so the library itself must be keeping the transform for
    // the next caller.
    EXPECT_FALSE(kept.expired());
}

} // namespace
