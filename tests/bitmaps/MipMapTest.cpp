/*
 * Tests the chain of halved copies that a MipMap keeps, and a button that cuts its states from one
 * strip. Two of the tests store bitmaps through RecordingCodecs, whose files are a single byte: an
 * index into the bitmaps saved so far. Such a file means something only to the object that wrote
 * it, so writing and reading must both happen while that object lives.
 */
#include "tests/bitmaps/Samples.h"

// Chains and strips of bitmaps

namespace TovixGDI {
namespace {

CPtr<CLtBitmap> Noise(int width, int height) {
    const auto bitmap = MakePtr<CLtBitmap>(width, height, 24, Bgr);
    FillWithNoise(*bitmap);
    return bitmap;
}

TEST(MipMap, HalvesDownToTheSmallestAndUsesWhatIsReady) {
    // Each side is halved and rounded up, so 25 by 15 becomes 13 by 8. A bitmap that is already at
    // the limit still yields one size, its own.
    EXPECT_THAT(
        MipMap::CalculateRequiredSubMapSizes({100, 60}, {0, 0}),
        ElementsAre(CSize(50, 30), CSize(25, 15), CSize(13, 8), CSize(7, 4), CSize(4, 2), CSize(2, 1)));
    EXPECT_THAT(MipMap::CalculateRequiredSubMapSizes({1, 1}, {1, 1}), ElementsAre(CSize(1, 1)));

    const auto ready = Noise(25, 15);
    // Halving 100 by 60 gives 50 by 30, then 25 by 15, so the ready bitmap fits level 2 and is
    // used as it is, while 49 by 30 is a pixel too narrow for level 1.
    MipMap     map(Noise(100, 60), {Noise(49, 30), nullptr, ready}, {10, 10}, ResampleOption::Smooth);
    EXPECT_EQ(map.GetMaxMipMapLevel(), 3u);
    EXPECT_EQ(map.GetSize(1), CSize(50, 30));
    EXPECT_EQ(map.GetLtBitmap(2), ready);
    EXPECT_EQ(map.GetSize(99), CSize(13, 8));
    EXPECT_NE(map.Clone()->GetBitmap(2), ready);
    EXPECT_FALSE(map.SetBitmap(ready, 1));
    EXPECT_TRUE(map.SetBitmap(Noise(25, 15), 2));

    EXPECT_THROW(MipMap(nullptr, {1, 1}, ResampleOption::Smooth), std::exception);
    EXPECT_FALSE(MipMap().GetBitmap({5, 5}, MipMap::Get::Nearest));
}

TEST(MipMap, ChoosesALevel) {
    const MipMap map(Noise(100, 60), MipMap::DefaultSmallestSubMapSize, ResampleOption::Smooth);
    // 75 by 45 lies midway between levels 0 and 1, and nearest takes the larger. 0 by 9 is empty
    // and gets the last level. 65536 squared is 2 to the power of 32, which would wrap to 0 in 32
    // bits, yet the original must be chosen.
    const struct {
        CSize    wanted;
        unsigned levels[3]; // nearest, largest, smallest
    } cases[] = {{{50, 30}, {1, 1, 1}},       {{75, 45}, {0, 0, 1}},
                 {{73, 1}, {1, 0, 1}},        {{1, 16}, {2, 1, 2}},
                 {{1, 1}, {6, 6, 6}},         {{0, 9}, {6, 6, 6}},
                 {{65536, 65536}, {0, 0, 0}}, {{INT_MAX, INT_MAX}, {0, 0, 0}}};
    for (const auto& [wanted, levels] : cases)
        for (int rule = 0; rule < 3; ++rule)
            EXPECT_EQ(map.GetBitmap(wanted, MipMap::Get::Value(rule))->Size(), map.GetSize(levels[rule]))
                << wanted.cx << " rule " << rule;
    EXPECT_FALSE(map.GetBitmap({5, 5}, MipMap::Get::Value(3)));

    const MipMap coarse(Noise(100, 60), {30, 30}, ResampleOption::Smooth);
    EXPECT_EQ(coarse.GetBitmap({5, 3}, MipMap::Get::Nearest)->Size(), CSize(50, 30));
}

TEST(MipMap, StoresTheOriginalWithoutLossAndRelabelsNothing) {
    const RecordingCodecs codecs;
    const auto            original = Noise(8, 8);
    original->SetContainerFormat(ContainerFormat::HdPhoto);
    const MipMap map(original, {2, 2}, ResampleOption::Smooth);
    MipMap       read;
    ASSERT_TRUE(FromXml(read, ToXml(map)));

    // 8 by 8 halves to 4 by 4 and 2 by 2, hence one lossless request for the original and then two
    // lossy ones.
    const std::pair lossy(ContainerFormat::HdPhoto, 30);
    EXPECT_THAT(codecs.requests, ElementsAre(std::pair(ContainerFormat::Png, 10002), lossy, lossy));
    EXPECT_EQ(original->GetContainerFormat(), ContainerFormat::HdPhoto);
    EXPECT_EQ(map.GetLtBitmap(1)->GetSerializeQuality(), 10002);
    ASSERT_EQ(read.GetMaxMipMapLevel(), 2u);
    EXPECT_EQ(WordsOf(*read.GetOriginalBitmap()), WordsOf(*original));
}

TEST(ButtonBitmap, CutsStatesFromASharedStrip) {
    const RecordingCodecs codecs;
    const auto            strip = MakeIndexed(3, 1, 8, {0xFF, 0xFF00, 0xFF0000}, {0, 1, 2});
    strip->SetTransparentColour(PALETTEINDEX(2));
    // This is the first save, so the byte is 0. It is static so that the address given to
    // AddResource outlives the test.
    static const BYTE file = *codecs.Save(*strip, ContainerFormat::Png, 0)->GetData();

    CButtonBitmap button(7003, u"PNG");
    EXPECT_FALSE(button.IsLoaded());
    AddResource(nullptr, 7003, "PNG", {&file, 1});
    ASSERT_TRUE(button.Load(7003, u"PNG"));
    auto& cache = CSharedResourceBitmap::GetInstance();
    EXPECT_EQ(cache.GetBitmap(7003, u"PNG"), cache.GetBitmap(7003, u"PNG"));

    using State = CButtonBitmap::State::Value;
    EXPECT_EQ(button.GetBitmapSize(), CSize(1, 1));
    EXPECT_THAT(ColoursOf(*button.GetBitmap(State(1))), ElementsAre(0xFF00FF00));
    EXPECT_EQ(button.GetBitmap(State(2))->GetAlphaAtPixel(0, 0), 0);
    EXPECT_FALSE(button.GetBitmap(State(3)));
}

} // namespace
} // namespace TovixGDI
