#include "platform/codecs/Quarantine.h"
#include "platform/common/Bands.h"
#include "tests/codecs/Tools.h"
#include "tests/support/Damage.h"

#include <unistd.h>

#include <csignal>

namespace TovixIMG {
namespace {

class LowLimit {
public:
    explicit LowLimit(int64_t pixels) { Codec::SetPixelLimit(pixels); }
    ~LowLimit() { Codec::SetPixelLimit(before); }

private:
    int64_t before = Codec::GetPixelLimit();
};

// Whatever is answered has the size that was probed; what a cut file gives is whole, or says that it is not.
void ExpectSurvivesDamage(const Codec& codec, const File& good, int changedCopies) {
    const LowLimit limit(1 << 16);
    const Picture  whole = codec.Decode(good).value();
    int            turn  = 0;
    ForEachDamaged(good, changedCopies, [&](const File& bad) {
        const bool isCut = bad.size() < good.size();
        const int  level = isCut ? 0 : ++turn % 3;
        const auto info  = codec.Probe(bad);
        const auto read  = codec.Decode(bad, {.keepPalette = turn % 4 < 2, .subsampling = level});
        if (&codec == &gif)
            codec.DecodeFrames(bad);
        if (!read)
            return;
        EXPECT_EQ(read->view.width, std::max(info.value().width >> level, 1));
        if (isCut && read->loss.empty()) {
            EXPECT_EQ(Difference(*read, whole), 0) << bad.size() << " of " << good.size();
        }
    });
}

class HostileFiles : public testing::TestWithParam<const Codec*> {};

TEST_P(HostileFiles, OursCutAndChanged) {
    const Codec& codec = *GetParam();
    for (const Layout layout : {Layout::Pal4, Layout::Bgr32, Layout::Cmyk32}) {
        if (&codec == &hdp && layout != Layout::Bgr32) // each file costs a process
            continue;
        SCOPED_TRACE(int(layout));
        const ExportOptions options{.interlace = layout == Layout::Bgr32, .rotation = Orientation::TurnHalf};
        ExpectSurvivesDamage(codec, Encoded(codec, {Noise(layout, 11, 9), {}, 72, 72}, options),
                             &codec == &hdp ? 120 : 600);
    }
}

TEST_P(HostileFiles, ThePixelLimitHoldsBeforeMemoryIsTaken) {
    const Codec&   codec = *GetParam();
    const File     file  = Encoded(codec, {Noise(Layout::Grey8, 10, 10)});
    const LowLimit limit(99);
    EXPECT_TRUE(codec.Probe(file));
    EXPECT_FALSE(codec.Decode(file, {.subsampling = 1}, [](const View&) {
        ADD_FAILURE();
        return View();
    }));
    EXPECT_TRUE(codec.DecodeFrames(file).empty());
    Codec::SetPixelLimit(100);
    EXPECT_TRUE(codec.Decode(file));
}

INSTANTIATE_TEST_SUITE_P(, HostileFiles, testing::ValuesIn(allCodecs),
                         [](const auto& test) { return NameOf(*test.param); });

TEST(HostileForeignFiles, CutAndChanged) {
    const Workshop shop;
    for (const std::string making : {"-define tiff:tile-geometry=16x16 -interlace plane -compress LZW TIFF:",
                                     "-depth 12 TIFF:",
                                     "-colorspace YCbCr TIFF:",
                                     "-compress JPEG TIFF:",
                                     "-monochrome -compress Group4 TIFF:",
                                     "-colors 30 -compress RLE BMP3:",
                                     "-define bmp:subtype=RGB555 BMP:",
                                     "-dispose previous -page +2+2 -size 4x4 xc:red -page +5+1 xc:blue GIF:",
                                     "PCX:",
                                     "-colors 30 PCX:",
                                     "-monochrome PCX:",
                                     "SUN:",
                                     "-colors 30 SUN:",
                                     "ppm:- | pnmtorast -quiet -rle >",
                                     "-compress RLE TGA:",
                                     "-colors 30 TGA:",
                                     "-depth 5 -compress RLE TGA:",
                                     "-alpha set -compress RLE PSD:",
                                     "-colorspace CMYK -depth 16 PSD:",
                                     "-colors 30 PSD:",
                                     "-alpha set JP2:",
                                     "-depth 16 J2K:"}) {
        SCOPED_TRACE(making);
        shop.Run("convert rose: -resize 18x12! -strip " + making + "file");
        const File file = shop.Get("file");
        ExpectSurvivesDamage(*Codec::Recognise(file), file, 500);
    }
}

TEST(HostileForeignFiles, AnAnimationsFramesCountTogether) {
    const Workshop shop;
    shop.Run("convert -size 10x10 xc:red -size 1x1 xc:blue xc:lime a.gif");
    const LowLimit limit(299);
    EXPECT_TRUE(gif.DecodeFrames(shop.Get("a.gif")).empty());
    Codec::SetPixelLimit(300);
    EXPECT_EQ(gif.DecodeFrames(shop.Get("a.gif")).size(), 3u);
}

TEST(HostileWork, StaysInQuarantine) {
    const auto before = std::signal(SIGCHLD, SIG_IGN); // as servers have it: no exit status comes back
    EXPECT_FALSE(RunQuarantined(1, 1, [](BYTE*) { return std::raise(SIGSEGV) == 0; }));
    EXPECT_FALSE(RunQuarantined(1, 1, [](BYTE*) -> bool { std::abort(); }));
    EXPECT_FALSE(RunQuarantined(1, 0.02, [](volatile BYTE* block) {
        while (!*block) {
        }
        return true;
    }));
    EXPECT_FALSE(RunQuarantined(1, 1, [](volatile BYTE* block) {
        while (!*block)
            pause();
        return true;
    }));
    const auto block = RunQuarantined(3, 1, [](BYTE* bytes) { return (bytes[2] = 7) != 0; });
    EXPECT_TRUE(block && block.get()[2] == 7);
    std::signal(SIGCHLD, before);
}

void UseAtOnce(const std::vector<const Codec*>& codecs) {
    const Picture picture{Noise(Layout::Bgr24, 15, 15)};
    ParallelFor(24, [&](int i) {
        const Codec& codec = *codecs[i % codecs.size()];
        const auto   read  = codec.Decode(Encoded(codec, picture, BestQuality(codec)));
        EXPECT_LE(Difference(read.value_or(Picture()), picture), LossOf(codec));
    });
}

TEST(CodecThreads, ShareNothing) { UseAtOnce({&png, &jpeg, &tiff, &gif, &bmp}); }

// Not for the thread sanitizer, which does not support a fork among running threads.
TEST(Quarantine, WorksWhileOthersAllocate) { UseAtOnce({&hdp, &png}); }

} // namespace
} // namespace TovixIMG
