// What files of other programs, and files that change while they are read, have shown
#include "Tools.h"
#include "platform/base/ByteWriter.h"
#include "platform/common/Compress.h"
#include "platform/pixels/ColourRows.h"
#include "tests/support/Damage.h"

#include <map>
#include <sys/resource.h>
#include <thread>
#include <unistd.h>

namespace TovixIMG {
namespace {

// One row, uncompressed
File MakeTiff(int width, int photometric, int bits, int samples, const std::vector<WORD>& values,
              std::map<int, int> tags = {}, const std::vector<WORD>& colourMap = {}) {
    ByteWriter out;
    // The directory goes behind the pixels and the colour map, so its offset adds both to the
    // eight bytes of the header: four pixels of three 8-bit samples put it at 8 + 12 = 20.
    out.U16(0x4949).U16(42).U32(8 + values.size() * bits / 8 + 2 * colourMap.size());
    for (const WORD value : values)
        bits == 8 ? out.U8(value) : out.U16(value);
    for (const WORD value : colourMap)
        out.U16(value);
    const int bytes = int(values.size()) * bits / 8;
    // insert leaves a tag alone that is there already, so what the caller passes wins over these
    // values. The map also sorts by tag number, the order TIFF demands of a directory.
    tags.insert(
        {{256, width}, {257, 1}, {258, bits}, {262, photometric}, {273, 8}, {277, samples}, {279, bytes}});
    if (!colourMap.empty())
        tags[320] = 8 + bytes;
    out.U16(tags.size());
    // Type 3 is a 16-bit number. A single one fits into the value field itself, low byte first;
    // the entries of a colour map don't, so there the field holds their offset.
    for (const auto& [tag, value] : tags)
        out.U16(tag).U16(3).U32(tag == 320 ? colourMap.size() : 1).U32(value);
    return out.U32(0).bytes;
}

TEST(RareFiles, TiffSamplesAreReadAsImageMagickReadsThem) {
    std::vector<WORD> map(3 * 256);
    // Red rises with the index, green falls, and blue rises twice as fast over the first half and
    // is zero after it. Index 40 means red 40, green 215 and blue 81, because the odd i of each
    // pair writes blue last.
    for (int i = 0; i < 256; ++i)
        map[i] = map[256 + (255 - i)] = map[512 + i / 2] = WORD(257 * i);
    const std::pair<const char*, File> files[] = {
        {"L*a*b*", MakeTiff(4, 8, 8, 3, {255, 0, 0, 128, 0, 0, 140, 60, 40, 120, 20, 256 - 35})},
        {"wide L*a*b*", MakeTiff(2, 8, 16, 3, {0xFFFF, 0, 0, 0x8000, 0xD800, 0x2000})},
        {"signed", MakeTiff(4, 1, 16, 1, {0x8000, 0xFFFF, 0, 0x7FFF}, {{339, 2}})},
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
        TovixPixels::Colour32 row[4];
        TovixPixels::ReadAsSeen(picture->view, 0, 0, picture->view.width, row);
        for (size_t i = 0; i < wanted.size(); ++i)
            EXPECT_NEAR(TovixPixels::Channel(row[i / 4], i % 4), wanted[i], 3) << i;
    }
}

// ImageMagick's versions disagree about the first two.
TEST(RareFiles, TheFourthSampleOfATiffFileIsWhatItsTagSays) {
    using Pixels                          = std::vector<TovixPixels::Colour32>;
    // Both lists describe the same colours: 200 * 128 / 255 is stored as 100. The way back gives
    // 100 * 255 / 128 = 199, so the premultiplied file is expected with red 0xC7, not 0xC8.
    // Without the tag the fourth sample counts as plain alpha; with the value 0 it is ignored.
    const std::vector<WORD> premultiplied = {10, 20, 30, 255, 100, 50, 25, 128},
                            plain         = {10, 20, 30, 255, 200, 100, 50, 128};
    const struct {
        const char* what;
        File        file;
        Pixels      expected; // red in the low byte
    } cases[] = {{"untold", MakeTiff(2, 2, 8, 4, plain), {0xFF1E140A, 0x803264C8}},
                 {"premultiplied", MakeTiff(2, 2, 8, 4, premultiplied, {{338, 1}}), {0xFF1E140A, 0x803264C7}},
                 {"alpha", MakeTiff(2, 2, 8, 4, plain, {{338, 2}}), {0xFF1E140A, 0x803264C8}},
                 {"no alpha", MakeTiff(2, 2, 8, 4, plain, {{338, 0}}), {0xFF1E140A, 0xFF3264C8}}};
    for (const auto& [what, file, expected] : cases)
        EXPECT_EQ(ColoursOf(tiff.Decode(file).value().view), expected) << what;
}

TEST(RareFiles, AChunkGetsNoMemoryForALengthThatIsNotThere) {
    File file = Encoded(png, {NewPixels({Layout::Bgr24, 1, 1})});
    // Keeps the 8 bytes of the signature and the 25 of the header chunk. The chunk added next
    // claims 0x7FFFFFFF bytes and brings two.
    file.resize(33);
    file.insert(file.end(), {0x7F, 0xFF, 0xFF, 0xFF, 'p', 'C', 'A', 'L', 0, 0});
    rusage before, after;
    getrusage(RUSAGE_SELF, &before);
    EXPECT_FALSE(png.Probe(file));
    getrusage(RUSAGE_SELF, &after);
    // ru_maxrss is the highest use so far and never falls, so the difference shows how far the
    // probe pushed that peak.
    EXPECT_LT(after.ru_maxrss - before.ru_maxrss, 100'000); // KB
}

TEST(RareFiles, AFileThatIsShortenedMeanwhileKeepsItsBytes) {
    const TempFolder folder;
    WriteFile(folder.Path("in"), File(1 << 20, 7));
    const Source source(folder.Name("in"));
    // This has to come between opening and reading. A plain mapping of the file would raise a bus
    // error below, as its pages would have no file behind them any more.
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

// One row of two pixels, a plane after another. ImageMagick writes none of these kinds; the colour of L*a*b*
// is its own.
File MakePsd(int mode, int depth, int compression, File planes, const File& resources = {},
             const File& layers = {}) {
    const auto big = [](DWORD number) { return __builtin_bswap32(number); };
    ByteWriter out;
    // The seventh zero is the high byte of the channel count. A plane of two pixels takes depth /
    // 4 bytes, so 6 bytes at depth 8 make 3 channels. The count lands in byte 13 and the low byte
    // of the width in byte 21, where the test below patches them.
    out.U32(0x53504238).U16(0x100).Zeros(7).U8(planes.size() * 4 / depth).U32(big(1)).U32(big(2));
    out.U32(big(depth << 16 | mode))
        .U32(0)
        .U32(big(resources.size()))
        .Bytes(resources)
        .U32(big(layers.size()))
        .Bytes(layers)
        .U8(0)
        .U8(compression);
    // Kinds 2 and 3 are zipped here, but the differences of kind 3 must be in the planes already.
    return out.Bytes(compression >= 2 ? Deflate(planes) : planes).bytes;
}

TEST(HostilePsd, RareModesAndZipAreReadAlsoWhenDamaged) {
    // The resource says that the merged picture is not a real one, and the layer section counts
    // one layer. It takes both to make the decoder doubt the merged pixels.
    const File layersOnly = {'8', 'B', 'I', 'M', 4, 0x21, 0, 0, 0, 0, 0, 6, 0, 0, 0, 1, 0, 0};
    const File oneLayer   = {0, 0, 0, 2, 0, 1};
    // Differences add up along a row and wrap: 200 and 100 mean 200 and 44. At 16 bits whole words
    // are added, 0x40FF + 0x3F81 = 0x8080. For floats single bytes are added, and the first bytes
    // of both pixels stand together, then the second ones: 3F 3F 00 80 reads as 0.5 and 1.0.
    // Floats are linear light, so 0.5 shows as 0xBC.
    const struct {
        const char* what;
        File        file;
        Layout      layout;
        Words       pixels; // opaque, red in the low byte
    } cases[] = {
        {"L*a*b*", MakePsd(9, 8, 0, {255, 153, 128, 158, 128, 88}), Layout::Bgr24, {0xFFFFFF, 0xD680A2}},
        {"deep L*a*b*",
         MakePsd(9, 16, 0, {0, 0, 153, 153, 128, 0, 158, 0, 128, 0, 88, 0}),
         Layout::Bgr48,
         {0, 0xD680A2}},
        {"one ink", MakePsd(7, 8, 0, {10, 20}), Layout::Grey8, {0x0A0A0A, 0x141414}},
        {"two inks", MakePsd(7, 8, 0, {10, 20, 30, 40}), Layout::Bgr24, {0xFF1E0A, 0xFF2814}},
        {"three inks", MakePsd(7, 8, 0, {1, 2, 3, 4, 5, 6}), Layout::Bgr24, {0x050301, 0x060402}},
        {"a half, and more than white",
         MakePsd(1, 32, 0, {0x3F, 0, 0, 0, 0x40, 0, 0, 0}),
         Layout::Grey16,
         {0xBCBCBC, 0xFFFFFF}},
        {"zip", MakePsd(3, 8, 2, {1, 2, 3, 4, 5, 6}), Layout::Bgr24, {0x050301, 0x060402}},
        {"differences", MakePsd(3, 8, 3, {10, 10, 200, 100, 5, 0}), Layout::Bgr24, {0x05C80A, 0x052C14}},
        {"deep differences",
         MakePsd(1, 16, 3, {0x40, 0xFF, 0x3F, 0x81}),
         Layout::Grey16,
         {0x414141, 0x808080}},
        {"differences of floats",
         MakePsd(1, 32, 3, {0x3F, 0, 0xC1, 0x80, 0x80, 0, 0, 0}),
         Layout::Grey16,
         {0xBCBCBC, 0xFFFFFF}},
        {"merged after all",
         MakePsd(1, 8, 0, {255, 9}, layersOnly, oneLayer),
         Layout::Grey8,
         {0xFFFFFF, 0x090909}},
        {"no layers that could be missing",
         MakePsd(1, 8, 0, {255, 0}, layersOnly),
         Layout::Grey8,
         {0xFFFFFF, 0}},
        {"red and white",
         MakePsd(3, 8, 0, {255, 255, 0, 255, 0, 255}, layersOnly, oneLayer),
         Layout::Bgr24,
         {0x0000FF, 0xFFFFFF}}};

    const Codec&  psd   = LibPsd::GetCodec();
    const int64_t limit = Codec::GetPixelLimit();
    // The limit is static, hence shared with other tests, and is put back below. The low value
    // keeps damaged sizes from asking for large pictures.
    Codec::SetPixelLimit(1 << 16);
    for (auto [what, file, layout, pixels] : cases) {
        SCOPED_TRACE(what);
        const Picture read = psd.Decode(file).value_or(Picture());
        ASSERT_EQ(int(read.view.layout), int(layout));
        EXPECT_LE(Difference(read, {test::Picture(Layout::Rgb24, pixels)}), 2);
        // Damage that keeps the length may change the picture and just has to be survived. A
        // shortened file must be refused or give the same picture.
        ForEachDamaged(file, 300, [&, size = file.size()](const File& bad) {
            const auto part = psd.Decode(bad);
            EXPECT_FALSE(part && bad.size() < size && Difference(*part, read));
        });
    }
    Codec::SetPixelLimit(limit);
    // An all-white merged picture that is marked as not real, with a layer beside it, is refused.
    // The same pixels without the mark are accepted further down. In between, two dark pixels of
    // twenty still count as empty and three do not.
    EXPECT_FALSE(psd.Decode(MakePsd(1, 8, 0, {255, 255}, layersOnly, oneLayer)));
    for (const size_t black : {2, 3}) { // of twenty pixels: words on white, or a picture
        File greys(20, 255);
        std::fill_n(greys.begin() + 5, black, 0);
        File file = MakePsd(1, 8, 0, greys, layersOnly, oneLayer);
        file[13]  = 1; // channel
        file[21]  = 20;
        EXPECT_EQ(psd.Decode(file).has_value(), black > 2);
    }
    EXPECT_TRUE(psd.Decode(MakePsd(1, 8, 0, {255, 255}, {}, oneLayer)));

    // A run that goes on behind the row, as some programs write it
    File tooLong   = MakePsd(1, 8, 1, {0, 2, 0xC1, 77});
    // The row is said to take 2 bytes, and 0xC1 repeats the next one 257 - 193 = 64 times where
    // two pixels are due. The surplus has to be dropped.
    tooLong[13]    = 1; // channel
    const auto run = psd.Decode(tooLong);
    ASSERT_TRUE(run);
    EXPECT_THAT(ColoursOf(run->view), testing::ElementsAre(0xFF4D4D4D, 0xFF4D4D4D));
}

} // namespace
} // namespace TovixIMG
