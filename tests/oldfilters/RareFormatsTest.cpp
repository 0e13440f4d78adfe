/*
 * Checks picture formats that are seldom met, GEM, PICT, WPG, HPGL and FlashPix, against what
 * independent programs make of the same files. Inputs come from command line tools or are put
 * together byte by byte here, then go through the manager by name and by bytes alone, and the
 * pixels are compared. Where a format can hold tiles or records of several kinds, helpers build
 * the smallest file that shows one. The hostile tests take such good files, cut and change them,
 * and load the results under a lowered pixel limit where sizes could grow; that limit is global
 * and has to be put back.
 */
#include "platform/base/ByteWriter.h"
#include "platform/lead/PictPhotos.h"
#include "platform/lead/PictRecords.h"
#include "platform/objects/FFSummaryInfo.h"
#include "src/resources/BitmapResource.h"
#include "tests/oldfilters/Tools.h"
#include "tests/support/Damage.h"
#include "tests/support/Pictures.h"

namespace TovixGDI {
namespace {

// Load is the common path of these tests: it demands that name and content lead to the same format
// and size, and throws if any way fails, so callers may use the result without checking it for
// null.
class RareFormats : public WithFileFilters {
protected:
    // By its name, and by its bytes alone
    CPtr<CBitmap> Load(const std::string& name, const GUID& format) const {
        ImageInfo  image;
        // The second call has no file name to go by, so the format has to be recognised from the
        // bytes.
        const auto named = Manager().Load(shop.Name(name)), unnamed = Manager().Load(shop.Get(name), nullptr);
        if (!named || !unnamed || !Manager().GetInfo(shop.Get(name), image))
            throw std::runtime_error("not loaded: " + name);
        EXPECT_EQ(unnamed->GetContainerFormat(), format);
        EXPECT_EQ(image.format, format);
        EXPECT_EQ(CSize(image.width, image.height), named->Size());
        Show(named->GetSourceView(), "rare-" + name);
        return named;
    }
};

using HostileRareFormats = RareFormats;

// A box of an inch on a page of two
std::vector<BYTE> MakeWpg() {
    ByteWriter file;
    file.U32(0x435057FF).U32(16).U8(1).U8(0x16).U8(1).U8(0).U32(0);
    // Each record is a byte for its type, a byte for its length and so many bytes of data: 6 for
    // the three words here, 8 for the four of the box. At 1200 units an inch the page of 2400 is
    // two inches and the box of 1200 is one.
    file.U8(0x0F).U8(6).U16(1).U16(2400).U16(2400).U8(1).U8(2).U8(1).U8(4);
    return file.U8(7).U8(8).U16(600).U16(600).U16(1200).U16(1200).U8(0x10).U8(0).bytes;
}

// Both files come from the same dithered pixels, so a.pbm is the answer for a.img. A width of 75
// leaves 5 unused bits in the last of 10 bytes per row, and the rectangle gives whole rows of one
// colour.
const std::string makeGem = "convert rose: -resize 75x40! -monochrome -fill white -draw 'rectangle 0,20 "
                            "75,30' -write a.pbm pbm:- | pbmtogem > a.img";

TEST_F(RareFormats, GemIsWhatNetpbmReadsAndWrites) {
    shop.Run(makeGem);
    const auto loaded = Load("a.img", FormatId::Gem);
    EXPECT_EQ(Difference(PictureOf(*loaded), {shop.See("a.pbm", *loaded)}), 0);

    // Saved from 24 bits, the picture has to be brought back to two colours without changing a
    // pixel, for cmp fails at the first byte that differs.
    ASSERT_TRUE(Manager().Save(BitmapOf(*loaded, 24).get(), shop.Name("ours.img")));
    shop.Run("gemtopnm ours.img > ours.pbm && cmp a.pbm ours.pbm");

    // Black is what is darker than middle grey, not the darker one of the best two colours.
    shop.Run("convert -size 8x8 xc:bisque xc:lightblue xc:silver +append light.png");
    ASSERT_TRUE(Manager().Save(Manager().Load(shop.Name("light.png")).get(), shop.Name("light.img")));
    // Three squares of 8 pixels side by side make the 24 of the white picture.
    shop.Run(
        "gemtopnm light.img > light.pbm && convert -size 24x8 xc:white white.pbm && cmp light.pbm white.pbm");

    // Sixteen colours, with their palette; and without it those of the desktop
    LeadBitmap few = HandleOf(*photo);
    // This changes the bitmap in place, so the comparison below is with the reduced colours and
    // not with the photo.
    ASSERT_EQ(FixedColorResBitmap(few, nullptr, 4, ColourResFlag::OptimisedPalette), Lead::Done);
    ASSERT_TRUE(LTSaveImage(few, shop.Name("few.img"), Lead::Gem, -1, 0));
    EXPECT_EQ(Difference(PictureOf(*Load("few.img", FormatId::Gem)), few), 0);

    auto bare = shop.Get("few.img");
    // Byte 3 holds the header's length in words of two bytes. All after the first 16 bytes is cut
    // out, which takes the palette away, and then the length becomes 8 words. The erasing has to
    // come first, as it needs the old length.
    bare.erase(bare.begin() + 16, bare.begin() + 2 * bare[3]);
    bare[3] = 8;
    shop.Put("bare.img", bare);
    shop.Run("gemtopnm bare.img > bare.ppm");
    EXPECT_EQ(Difference(PictureOf(*Load("bare.img", FormatId::Gem)), {shop.See("bare.ppm", *photo)}), 0);
}

TEST_F(RareFormats, ConvertersDrawThem) {
    ASSERT_TRUE(Manager().Save(photo.get(), shop.Name("photo.png")));
    shop.Run("convert photo.png PICT:a.pct && " + Plot("hpgl", "a.hgl"));
    shop.Put("a.wpg", MakeWpg());

    EXPECT_EQ(Difference(PictureOf(*Load("a.pct", FormatId::Pict)), PictureOf(*photo)), 0);
    const double ink = InkShare(*Load("a.hgl", FormatId::Hpgl));
    // A plot is thin lines on an empty page: some ink must be there, but not a filled area.
    EXPECT_TRUE(ink > 0.002 && ink < 0.2) << ink;
    const auto box = Load("a.wpg", FormatId::Wpg);
    EXPECT_EQ(box->Size(), CSize(600, 600));
    EXPECT_EQ(box->GetXResolution(), 300);
    // One square inch of the four on the page is filled, a quarter.
    EXPECT_NEAR(InkShare(*box), 0.25, 0.02);

    Filter::Previews previews;
    Manager().GetPreview(shop.Name("a.wpg"), previews, {40, 30});
    // A square page in a frame of 40 by 30 is limited by the lower side and keeps its shape.
    EXPECT_EQ(previews.at(0)->Size(), CSize(30, 30));
    CFileFilter::Imported picture;
    EXPECT_EQ(CFilterLeadTools().FileImport(shop.Name("a.hgl"), picture, nullptr, nullptr),
              FileFilterResult::Done);

    // Copied into a string, because the pointer from getenv may not survive the setenv that
    // follows.
    const std::string searchPath = std::getenv("PATH");
    // With just the working folder on the path no converter can be found, so all three files have
    // to fail, the last one with a message naming its tool.
    setenv("PATH", shop.Run("printf %s $PWD").c_str(), true);
    std::string log;
    Host().log = [&](std::string_view text) { log += text; };
    for (const char* name : {"a.pct", "a.wpg", "a.hgl"})
        EXPECT_FALSE(Manager().Load(shop.Name(name))) << name;
    // The callback refers to the local log and must not outlive it.
    Host().log = nullptr;
    EXPECT_THAT(log, testing::EndsWith("a.hgl is not imported: hp2xx is not installed"));
    // The full path is needed, since ln itself can no longer be found. Once the link exists the
    // plot loads again, so the earlier failure must not be remembered.
    shop.Run("/bin/ln -s /usr/bin/hp2xx hp2xx");
    EXPECT_TRUE(Manager().Load(shop.Name("a.hgl")));
    setenv("PATH", searchPath.c_str(), true);
    EXPECT_TRUE(Manager().Load(shop.Name("a.wpg")));
}

TEST_F(RareFormats, PlotsNeedNothingBetweenTheirCommands) {
    for (const std::string text :
         {"INSP1PA0,0PD4000,0,4000,3000PU;", "IN\nSP1\nPA0,0\nPD 4000,0,4000,3000\nPU\n"}) {
        shop.Put("a.plt", std::vector<BYTE>(text.begin(), text.end()));
        const auto loaded = Load("a.plt", FormatId::Hpgl);
        ASSERT_TRUE(loaded) << text;
        EXPECT_NEAR(double(loaded->Width()) / loaded->Height(), 4. / 3, 0.05);
        // 4000 units at 40 to the millimetre are 100 mm; pixels divided by pixels per inch, times
        // 25.4, must give the same.
        EXPECT_NEAR(25.4 * loaded->Width() / loaded->GetXResolution(), 100, 1); // 40 units are one
    }
    // The first two are prose that happens to begin with a command, the third is made of commands
    // but moves no pen to draw a line.
    for (const std::string text :
         {"INPUT the PA1 and PU2 pins", "IN PARIS; at the PUB; PD", "INSP1LBwords;"}) {
        shop.Put("a.plt", std::vector<BYTE>(text.begin(), text.end()));
        EXPECT_FALSE(Manager().Load(shop.Name("a.plt"))) << text;
    }
}

// A size, a box of so many pixels, and the beginning of version 2
ByteWriter BeginPict(int width, int height) {
    // The writer puts the low byte first while PICT wants the high one first, so numbers are
    // swapped here and the constants are written already swapped: 0x1100 becomes the bytes 00 11.
    const auto big = [](int number) { return __builtin_bswap16(uint16_t(number)); };
    ByteWriter file;
    file.Zeros(518).U16(big(height)).U16(big(width)).U16(0x1100).U16(0xFF02).U16(0x000C);
    return file.Zeros(24);
}

TEST_F(RareFormats, APhotographInsideAPictIsWhatItShows) {
    ASSERT_TRUE(Manager().Save(photo.get(), shop.Name("photo.png")));
    const auto png = shop.Get("photo.png");
    const auto big = [](size_t number) { return __builtin_bswap32(uint32_t(number)); };
    ByteWriter record;
    // An identity matrix in fixed point: 1 << 16 is one for the two scales, 1 << 30 is one for the
    // last element, which has 30 bits of fraction.
    record.U16(0).U32(big(1 << 16)).Zeros(12).U32(big(1 << 16)).Zeros(12).U32(big(1 << 30));
    // The description's length counts its own four bytes: 4 + 82 = 86. The PNG follows directly.
    record.Zeros(30).U32(big(86)).Zeros(82).Bytes(png);
    ByteWriter file = BeginPict(photo->Width(), photo->Height());
    file.U16(0x1E00)
        .U16(0x0082)
        .U32(big(record.bytes.size()))
        .Bytes(record.bytes)
        .Zeros(record.bytes.size() % 2);
    file.U16(0xFF00);
    shop.Put("photo.pct", file.bytes);
    EXPECT_EQ(Difference(PictureOf(*Load("photo.pct", FormatId::Pict)), PictureOf(*photo)), 0);

    // After the PNG come two bytes of the end record and perhaps one of padding, so these 8 bytes
    // begin one or two before the PNG and wipe at least 6 bytes of its signature.
    std::ranges::fill(std::span(file.bytes).subspan(file.bytes.size() - png.size() - 4, 8), 0);
    shop.Put("photo.pct", file.bytes); // of a kind that nobody knows
    EXPECT_FALSE(Manager().Load(shop.Name("photo.pct")));
}

TEST_F(RareFormats, OthersAreLeftAlone) {
    shop.Run("convert rose: TGA:file; echo AC1015 and more > a.dwg");
    ImageInfo image;
    EXPECT_TRUE(Manager().GetInfo(shop.Name("file"), image) && image.format == FormatId::Targa);
    EXPECT_FALSE(Manager().ImportFilterFromGuid(FormatId::Psd)->IsFilterLeadTools());

    CFileFilter::Imported picture;
    // The name alone is enough for this answer; loading then looks at the content and refuses.
    EXPECT_TRUE(Manager().CanImport(u"a.dwg"));
    EXPECT_FALSE(Manager().Load(shop.Name("a.dwg")));
    EXPECT_EQ(CFilterLeadTools().FileImport(shop.Name("a.dwg"), picture, nullptr, nullptr),
              FileFilterResult::NotRecognised);

    // FlashPix files are compound documents as well, so a document of another kind must be told
    // apart by more than its container.
    shop.Run("gsf createole letter.doc a.dwg");
    EXPECT_EQ(CFilterLeadTools().FileImport(shop.Name("letter.doc"), picture, nullptr, nullptr),
              FileFilterResult::NotRecognised);
    EXPECT_EQ(CFilterLeadTools().FileImport(shop.Name("file"), picture, nullptr, nullptr),
              FileFilterResult::Done);
}

// As a.png
const std::string readFlashPix =
    "/usr/bin/python3 -c 'import PIL.Image as I; I.open(\"a.fpx\").save(\"a.png\")'";

// Pillow cuts tiles that stick out of the picture wrongly, so it gets none.
TEST_F(RareFormats, FlashPixIsWhatPillowReads) {
    const auto even = BitmapOf(Photograph(192, 128), 24);
    even->SetResolution(150, 150);
    ASSERT_TRUE(Manager().Save(even.get(), shop.Name("a.fpx")));
    shop.Run(readFlashPix);
    EXPECT_EQ(Difference(PictureOf(*even), {shop.See("a.png", *even)}), 0);
    // 192 pixels at 150 per inch are 1.28 inches, stored as a float. The three resolutions are
    // 192, 96 and 48 wide, the last one fitting into a single tile of 64.
    EXPECT_EQ(shop.Run("exiftool -s3 -FileType -NumberOfResolutions -DefaultDisplayWidth -VisibleOutputs "
                       "-Warning a.fpx"),
              "FPX\n3\n1.27999997138977\n1\n");
    EXPECT_EQ(Load("a.fpx", FormatId::FlashPix)->GetXResolution(), 150);

    // A document keeps no such file, but a PNG of all its pixels.
    const auto odd = BitmapOf(Photograph(131, 67), 24);
    ASSERT_TRUE(Manager().Save(odd.get(), shop.Name("odd.fpx")));
    FilterManagerImportOptions reduced;
    // A reduced picture is asked for, yet what the resource keeps must still have all the pixels.
    reduced.subsamplingIndex = 1;
    const auto resource      = Manager().Import(nullptr, shop.Name("odd.fpx"), true, {}, &reduced);
    EXPECT_EQ(resource->GetFormat(), FormatId::Png);
    EXPECT_EQ(Difference(PictureOf(*odd),
                         PictureOf(*Manager().Load(BytesOf(resource->GetResourceData()), nullptr))),
              0);

    for (const LeadBitmap& handle : {HandleOf(*Fading()), LeadBitmap{{Noise(Layout::Grey8, 65, 3)}}}) {
        ASSERT_TRUE(LTSaveImage(handle, shop.Name("other.fpx"), Lead::FlashPix, -1, 0));
        EXPECT_LE(Difference(handle, PictureOf(*Load("other.fpx", FormatId::FlashPix))), 1);
    }
}

// One tile, as cameras wrote them: a JPEG stream whose tables stand apart. Or one of a single colour.
std::vector<BYTE> MakeFlashPix(std::initializer_list<DWORD> channels, DWORD packing, DWORD details,
                               Filter::Bytes jpeg = {}) {
    const auto id = [](DWORD first) {
        return GUID{first, 0xC154, 0x11CE, {0x85, 0x53, 0, 0xAA, 0, 0xA1, 0xF9, 0x5B}};
    };
    ByteWriter tables, tile, names, head;
    tables.U16(0xD8FF), tile.Zeros(28).U16(0xD8FF);
    // Starts behind the two bytes of the start marker. A segment's length counts its own two bytes
    // but not the marker's, hence the 2 added; the scan at 0xDA takes all the rest with its
    // compressed data. Quantisation and Huffman tables go to the shared stream, application data
    // and remarks from 0xE0 up are dropped. An empty JPEG skips the loop and leaves a tile without
    // data.
    for (size_t at = 2, length; at < jpeg.size(); at += length) {
        const BYTE marker = jpeg[at + 1];
        length            = marker == 0xDA ? jpeg.size() - at : 2 + (jpeg[at + 2] << 8 | jpeg[at + 3]);
        if (marker < 0xE0)
            (marker == 0xDB || marker == 0xC4 ? tables : tile).Bytes(jpeg.subspan(at, length));
    }
    tables.U16(0xD9FF);
    // The length covers what follows it: two numbers, 8 bytes, and 4 for each channel. Three
    // channels give 20.
    names.U32(8 + 4 * channels.size()).U32(1).U32(channels.size());
    for (const DWORD channel : channels)
        names.U32(channel);
    // Behind 28 bytes of stream header come nine numbers, 36 bytes, which is both the header's
    // length and the place where the tile table begins. Its one entry has 16 bytes: offset, size,
    // packing and details. The size leaves out the 28 bytes that the tile's own stream starts
    // with.
    head.Zeros(28).U32(36).U32(64).U32(64).U32(1).U32(64).U32(64).U32(channels.size()).U32(36).U32(16);
    head.U32(0).U32(tile.bytes.size() - 28).U32(packing).U32(details);

    TCPropertySection contents;
    contents.SetNumber(0x01000000, 1), contents.SetNumber(0x01000002, 64), contents.SetNumber(0x01000003, 64);
    contents.Set(0x02000002, contents.Blob, names.bytes);
    contents.Set(0x03050001, contents.Blob, ByteWriter().U32(tables.bytes.size()).Bytes(tables.bytes).bytes);
    TCFFStorage storage;
    storage.Create();
    storage.SetClass({}, id(0x56616700));
    storage.WriteStream("Data Object Store 000001/\005Image Contents", contents.Write(id(0x56616400)));
    storage.WriteStream("Data Object Store 000001/Resolution 0000/Subimage 0000 Header", head.bytes);
    storage.WriteStream("Data Object Store 000001/Resolution 0000/Subimage 0000 Data", tile.bytes);
    return storage.ToBytes();
}

TEST_F(HostileRareFormats, FlashPixTilesOfEveryKindAlsoCutAndChanged) {
    const auto square = BitmapOf(Photograph(64, 64), 24);
    ASSERT_TRUE(Manager().Save(square.get(), shop.Name("square.jpg"), -1, 20));
    const auto jpeg = shop.Get("square.jpg");
    const auto grey = TovixIMG::LibJPEG::GetCodec().Encode({In(Layout::Grey8, *square)});

    // What is stored of inks is their negative: here the colours, and full opacity.
    Words inks = WordsOf(Photograph(64, 64));
    for (uint64_t& pixel : inks)
        pixel ^= 0xFFFFFFFF;
    const auto negative =
        TovixIMG::LibJPEG::GetCodec().Encode({test::Picture(Layout::Cmyk32, inks, 64)}, {.compression = 100});
    const auto clear = Manager().Load(
        MakeFlashPix({0x38000, 0x38001, 0x38002, 0x37FFE}, 2, 0x05011100, BytesOf(negative)), nullptr);
    EXPECT_LE(Difference(PictureOf(*clear), PictureOf(*square)), 4);

    const int64_t limit = TovixIMG::Codec::GetPixelLimit();
    // 65536 pixels are plenty for tiles of 64 by 64, while a damaged size cannot make the decoder
    // ask for huge memory.
    TovixIMG::Codec::SetPixelLimit(1 << 16);
    for (const auto& good : {MakeFlashPix({0x30000, 0x30001, 0x30002}, 2, 0x05012200, jpeg),
                             MakeFlashPix({0x20000, 0x20001, 0x20002}, 2, 0x05002200, jpeg),
                             MakeFlashPix({0x10000}, 2, 0x05001100, BytesOf(grey))}) {
        shop.Put("a.fpx", good);
        shop.Run(readFlashPix);
        const auto loaded = Manager().Load(good, nullptr);
        ASSERT_TRUE(loaded);
        EXPECT_LE(Difference(PictureOf(*loaded), {shop.See("a.png", *square)}), 2);
        // Nothing is expected of the result: a damaged file may load or not, as long as the call
        // returns.
        ForEachDamaged(good, 500, [&](const std::vector<BYTE>& bad) {
            Manager().Load(bad, FormatId::FlashPix, true, 0);
        });
    }
    TovixIMG::Codec::SetPixelLimit(limit);

    // Opacity first, and the colours multiplied by it
    const auto plain =
        Manager().Load(MakeFlashPix({0x37FFE, 0x38000, 0x38001, 0x38002}, 1, 0x00408080), nullptr);
    // The bytes of 0x00408080, lowest first, are opacity 0x80 and colours 0x80, 0x40 and 0.
    // Divided by the opacity these become 0xFF, 0x80 (64 * 255 / 128, rounded up) and 0.
    EXPECT_EQ(Seen(*plain, 63, 63), 0x800080FFu);
}

// Of any depth: drawings may follow them.
TEST_F(RareFormats, PixelsOfAPictAreNotTakenForItsEnd) {
    for (const std::string making : {"", "-monochrome", "-colors 30 -type Palette", "-alpha set"}) {
        shop.Run("convert rose: -resize 40x30! " + making + " PICT:a.pct");
        auto           file   = shop.Get("a.pct");
        // A line record of 8 bytes, put in before the two bytes that end the file. The walk
        // reaches it only if the length of the pixels before it was worked out correctly for that
        // depth.
        constexpr BYTE line[] = {0, 0x22, 0, 9, 0, 9, 5, 5};
        file.insert(file.end() - 2, std::begin(line), std::end(line));
        std::vector<int> seen;
        Lead::ForEachPictRecord(file,
                                [&](int opcode, TovixIMG::Bytes) { return seen.push_back(opcode), true; });
        // The end record isn't reported, so the last opcode seen is the added line and the one
        // before it the pixels.
        ASSERT_GE(seen.size(), 2u) << making;
        EXPECT_TRUE(Lead::IsPictPixels(seen.end()[-2])) << making;
        EXPECT_TRUE(Lead::IsPictDrawing(seen.back())) << making;
        EXPECT_EQ(Lead::GetPictSize(file), CSize(40, 30));
    }
}

TEST_F(HostileRareFormats, PictCutAndChanged) {
    shop.Run("convert rose: -resize 20x10! -colors 30 PICT:a.pct");
    ByteWriter file = BeginPict(20, 10);
    // The tools don't write these two records, so they are made here: one with 30 bytes of data,
    // its length in four bytes, and a comment with 4 bytes, its length in two.
    file.U16(0x0082).U32(0x1E000000).Zeros(30).U16(0xA100).U16(0).U16(0x0400).Zeros(4).U16(0xFF00);
    for (const auto& good : {shop.Get("a.pct"), file.bytes})
        ForEachDamaged(good, 1500, [](const std::vector<BYTE>& bad) { Lead::PictPhotos photos(bad); });
}

TEST_F(HostileRareFormats, GemCutAndChanged) {
    const int64_t limit = TovixIMG::Codec::GetPixelLimit();
    TovixIMG::Codec::SetPixelLimit(1 << 16);
    shop.Run(makeGem);
    Lead::RawData colours;
    ASSERT_TRUE(LTSaveImage(HandleOf(*photo), colours, Lead::Gem, 4, 0));
    for (const auto& good :
         {shop.Get("a.img"), std::vector(BytesOf(colours).begin(), BytesOf(colours).end())})
        ForEachDamaged(good, 1500, [&](const std::vector<BYTE>& bad) {
            // The last argument alternates with the length of the file, so both values meet
            // damaged input.
            const auto loaded = Manager().Load(bad, FormatId::Gem, true, bad.size() % 2);
            // A file that was merely changed may still load, but one that was cut short must not
            // pass as a whole picture.
            EXPECT_FALSE(loaded && bad.size() < good.size()) << bad.size();
        });
    TovixIMG::Codec::SetPixelLimit(limit);
}

} // namespace
} // namespace TovixGDI
