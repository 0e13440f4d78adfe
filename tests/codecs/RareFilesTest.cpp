// What files of other programs, and files that change while they are read, have shown
#include "Tools.h"
#include "platform/base/ByteWriter.h"
#include "platform/pixels/ColourRows.h"

#include <sys/resource.h>
#include <thread>
#include <unistd.h>

namespace TovixIMG {
namespace {

// One row, uncompressed
File MakeTiff(int width, int photometric, int bits, int samples, const std::vector<WORD>& values,
              std::map<int, int> tags = {}, const std::vector<WORD>& colourMap = {}) {
    ByteWriter out;
    out.U16(0x4949).U16(42).U32(8 + values.size() * bits / 8 + 2 * colourMap.size());
    for (const WORD value : values)
        bits == 8 ? out.U8(value) : out.U16(value);
    for (const WORD value : colourMap)
        out.U16(value);
    const int bytes = int(values.size()) * bits / 8;
    tags.insert(
        {{256, width}, {257, 1}, {258, bits}, {262, photometric}, {273, 8}, {277, samples}, {279, bytes}});
    if (!colourMap.empty())
        tags[320] = 8 + bytes;
    out.U16(tags.size());
    for (const auto& [tag, value] : tags)
        out.U16(tag).U16(3).U32(tag == 320 ? colourMap.size() : 1).U32(value);
    return out.U32(0).bytes;
}

TEST(RareFiles, TiffSamplesAreReadAsImageMagickReadsThem) {
    std::vector<WORD> map(3 * 256);
    for (int i = 0; i < 256; ++i)
        map[i] = map[256 + (255 - i)] = map[512 + i / 2] = WORD(257 * i);
    const std::pair<const char*, File> files[] = {
        {"L*a*b*", MakeTiff(4, 8, 8, 3, {255, 0, 0, 128, 0, 0, 140, 60, 40, 120, 20, 256 - 35})},
        {"wide L*a*b*", MakeTiff(2, 8, 16, 3, {0xFFFF, 0, 0, 0x8000, 0xD800, 0x2000})},
        {"signed", MakeTiff(4, 1, 16, 1, {0x8000, 0xFFFF, 0, 0x7FFF}, {{339, 2}})},
        {"untold alpha", MakeTiff(2, 2, 8, 4, {10, 20, 30, 255, 200, 100, 50, 128})},
        {"palette and alpha", MakeTiff(2, 3, 8, 2, {40, 255, 200, 128}, {{338, 2}}, map)}};
    const TempFolder folder;
    for (const auto& [name, file] : files) {
        SCOPED_TRACE(name);
        WriteFile(folder.Path("in.tif"), file);
        ASSERT_EQ(
            test::Run("cd " + folder.Path() + " && convert in.tif -colorspace sRGB -depth 8 rgba:out").status,
            0);
        const File wanted  = ReadFile(folder.Path("out"));
        const auto picture = tiff.Decode(file);
        ASSERT_TRUE(picture);
        pixels::Colour32 row[4];
        pixels::ReadAsSeen(picture->view, 0, 0, picture->view.width, row);
        for (size_t i = 0; i < wanted.size(); ++i)
            EXPECT_NEAR(pixels::Channel(row[i / 4], i % 4), wanted[i], 3) << i;
    }
}

TEST(RareFiles, AChunkGetsNoMemoryForALengthThatIsNotThere) {
    File file = Encoded(png, {NewPixels({Layout::Bgr24, 1, 1})});
    file.resize(33);
    file.insert(file.end(), {0x7F, 0xFF, 0xFF, 0xFF, 'p', 'C', 'A', 'L', 0, 0});
    rusage before, after;
    getrusage(RUSAGE_SELF, &before);
    EXPECT_FALSE(png.Probe(file));
    getrusage(RUSAGE_SELF, &after);
    EXPECT_LT(after.ru_maxrss - before.ru_maxrss, 100'000); // KB
}

TEST(RareFiles, AFileThatIsShortenedMeanwhileKeepsItsBytes) {
    const TempFolder folder;
    WriteFile(folder.Path("in"), File(1 << 20, 7));
    const Source source(folder.Name("in"));
    ASSERT_EQ(truncate(folder.Path("in").c_str(), 0), 0);
    EXPECT_EQ(std::ranges::count(Bytes(source), 7), 1 << 20);
}

TEST(RareFiles, AProbeOfALargeFileFindsWhatLiesBeyondItsHead) {
    const TempFolder folder;
    for (const auto& [codec, name] :
         {std::pair(&png, "in.png"), {&jpeg, "in.jpg"}, {&tiff, "in.tif"}, {&bmp, "in.bmp"}}) {
        SCOPED_TRACE(name);
        ASSERT_EQ(test::Run("convert -size 500x400 xc: +noise Random -depth 8 -orient RightTop -profile "
                            "/usr/share/color/icc/sRGB.icc " +
                            folder.Path(name))
                      .status,
                  0);
        const auto whole = codec->Probe(ReadFile(folder.Path(name))),
                   head  = codec->ProbeFile(folder.Name(name));
        ASSERT_TRUE(whole && head);
        EXPECT_EQ(head->width, 500);
        EXPECT_EQ(head->rotation, whole->rotation);
        EXPECT_EQ(bool(head->profile), bool(whole->profile));
    }
}

} // namespace
} // namespace TovixIMG
