/*
 * Lets outside programs such as ImageMagick, Pillow and OpenJPEG make files, decodes them, and
 * compares the pixels with what another program sees. The ForeignFiles fixture lays out rgb.png
 * and rgba.png; a test lists commands as Cases, and ExpectRead runs each, then checks recognition,
 * layout, Probe and pixels. Where a form is hard to come by, the test builds the bytes itself and
 * states the pixels it expects. ExpectRead writes to one name per codec, so the file of the last
 * case remains for the steps that follow.
 */
#include "platform/base/ByteWriter.h"
#include "platform/codecs/Conversion.h"
#include "tests/codecs/HdPhotoSamples.h"
#include "tests/codecs/Tools.h"
#include "tests/support/Profiles.h"

// What others write, read by us

namespace TovixIMG {
namespace {

class ForeignFiles : public testing::Test {
protected:
    ForeignFiles() {
        // The order matters: rgb.png is written first, then the photo's own greys become its
        // alpha, in place, for rgba.png. Alpha thus varies all over the picture. At 45 pixels, a
        // row of one bit each ends within a byte.
        const View photo = Photograph(45, 37);
        shop.Put("rgb.png", Encoded(png, {In(Layout::Bgr24, photo)}));
        Kernel::SetAlphaBits(photo, In(Layout::Grey8, photo));
        shop.Put("rgba.png", Encoded(png, {photo}));
    }

    // One command and what must come of it. The name is appended as it is, so making has to end in
    // a blank, or in a prefix such as PNG8: that sets the format.
    struct Case {
        std::string making; // the name of the file is appended
        Layout      layout;
        int         tolerance = 0;
        std::string seenAs    = {}; // where ImageMagick cannot tell
    };

    // For each case the command runs, the file is decoded, and the same file, or what seenAs
    // names, is read by ImageMagick for comparison. seenAs may carry options after the name, as in
    // the Targa test.
    void ExpectRead(const Codec& codec, const std::vector<Case>& cases) const {
        const std::string name = "a." + NameOf(codec);
        for (const auto& [making, layout, tolerance, seenAs] : cases) {
            SCOPED_TRACE(making);
            shop.Run(making + name);
            const File    file = shop.Get(name);
            const Picture read = codec.Decode(file).value_or(Picture());
            EXPECT_EQ(Codec::Recognise(file), &codec);
            EXPECT_EQ(int(read.view.layout), int(layout));
            if (read.view.IsEmpty())
                continue;
            EXPECT_EQ(codec.Probe(file).value().bitsPerPixel, Describe(layout).bitsPerPixel);
            EXPECT_LE(Difference(read, {shop.See(seenAs.empty() ? name : seenAs, read.view)}), tolerance);
        }
    }

    // Leaves what it wrote as pillow.png too.
    static std::string Pillow(const std::string& mode, const std::string& options = {}) {
        // The picture starts from rgba.png if the mode ends in A, else from rgb.png. The file name
        // appended later arrives as sys.argv[1]; pillow.png is saved from the same converted
        // picture and serves as the reference. Without options the call ends in a comma, which
        // Python allows.
        return "/usr/bin/python3 -c 'import sys, PIL.Image as I; p = I.open(\"" +
               std::string(mode.ends_with('A') ? "rgba" : "rgb") + ".png\").convert(\"" + mode +
               "\"); p.save(\"pillow.png\"); p.save(sys.argv[1], " + options + ")' ";
    }

    // Behind the head: of linear light
    File WithGamma(const std::string& name) const {
        constexpr BYTE gamma[] = {0, 0, 0, 4, 'g', 'A', 'M', 'A', 0, 1, 0x86, 0xA0, 0x31, 0xE8, 0x96, 0x5F};
        File           file    = shop.Get(name);
        // 33 is the 8 bytes of the PNG signature plus the 25 of the header chunk. The gamma has to
        // stand before the palette and the pixels.
        file.insert(file.begin() + 33, std::begin(gamma), std::end(gamma));
        return file;
    }

    const Workshop    shop;
    const std::string rgb = "convert rgb.png ", rgba = "convert rgba.png ";
    // Writes few.png in the midst of the command, with the colours already reduced, so that what a
    // later program in the pipe makes can be checked against it.
    const std::string keep  = "-depth 8 -write few.png "; // ImageMagick 7 alone would write 16 bits.
    const std::string keyed = rgb + "-fill red -draw 'rectangle 3,3 9,9' -transparent red ";
};

TEST_F(ForeignFiles, Png) {
    const std::string grey = "-colorspace Gray ", type = "-define png:color-type=";
    // One transparent colour leaves the layout with a palette; a palette with many degrees of
    // alpha does not fit that and becomes Bgr32. Grey with alpha is GreyA16, and colours of 16
    // bits with transparency are Bgr64.
    ExpectRead(png, {{rgb + "-monochrome ", Layout::Pal1},
                     {rgb + grey + "-depth 2 ", Layout::Pal2},
                     {rgb + "-colors 13 -interlace PNG -define png:bit-depth=4 " + type + "3 ", Layout::Pal4},
                     {keyed + "PNG8:", Layout::Pal8},
                     {rgba + "-colors 40 -type PaletteAlpha ", Layout::Bgr32},
                     {keyed + type + "2 ", Layout::Bgr24},
                     {keyed + "PNG48:", Layout::Bgr64, 1},
                     {rgba + grey, Layout::GreyA16},
                     {rgba + "-interlace PNG PNG64:", Layout::Bgr64, 1}});
}

// As scanners and renderers store them. A light picture has levels enough for that. ImageMagick 7 does not
// write the chunk that tells.
TEST_F(ForeignFiles, APngOfLinearLightIsAsLightAsItWasMeant) {
    const std::string light = "-channel RGB +level 40%,100% +channel -depth 8 ", linear = "-colorspace RGB ";
    for (const auto& [making, toLinear] : {std::pair(rgb + light, linear),
                                           {rgb + light, linear + "-depth 16 "},
                                           {rgba + light, linear},
                                           {keyed + light, linear + "-define png:color-type=2 "},
                                           {rgb + light + "-colors 13 PNG8:", linear},
                                           {rgb + light + "-colorspace Gray ", "-colorspace LinearGray "}}) {
        SCOPED_TRACE(making + toLinear);
        shop.Run(making + "usual.png");
        shop.Run("convert usual.png " + toLinear + "-define png:exclude-chunk=gAMA linear.png");
        const auto usual = png.Decode(shop.Get("usual.png")), read = png.Decode(WithGamma("linear.png"));
        ASSERT_TRUE(usual && read);
        EXPECT_LE(Difference(*read, *usual), 4);
    }

    shop.Run(
        "convert -size 1x1 xc:black xc:'#555555' xc:'#aaaaaa' xc:white +append -colorspace Gray -depth 2 "
        "-define png:exclude-chunk=gAMA few.png");
    // The stored levels are thirds of full light. With an exponent of 1 / 2.2, a third becomes 255
    // * (1 / 3) ^ (1 / 2.2) = 155, which is 0x9B, and two thirds become 212, 0xD4. The result is
    // not rounded back to the four levels of two bits.
    EXPECT_THAT(ColoursOf(png.Decode(WithGamma("few.png")).value().view),
                testing::ElementsAre(0xFF000000, 0xFF9B9B9B, 0xFFD4D4D4, 0xFFFFFFFF));
}

TEST_F(ForeignFiles, Pcx) {
    ExpectRead(LibPCX::GetCodec(), {{rgb, Layout::Bgr24},
                                    {rgb + "-compress None ", Layout::Bgr24},
                                    {rgba, Layout::Bgr32},
                                    {rgb + "-colors 100 ", Layout::Pal8},

                                    {Pillow("RGB"), Layout::Bgr24, 0, "pillow.png"},
                                    {Pillow("P"), Layout::Pal8, 0, "pillow.png"},
                                    {Pillow("L"), Layout::Pal8, 0, "pillow.png"},
                                    {Pillow("1"), Layout::Pal1, 0, "pillow.png"}});
    // ppmtopcx can spread the same four colours over two or three planes or pack the pixels; each
    // form is expected as Pal4.
    const std::string few = rgb + "-colors 4 " + keep + "ppm:- | ppmtopcx -quiet ";
    ExpectRead(
        LibPCX::GetCodec(),
        {{few + "-planes 2 > ", Layout::Pal4, 0, "few.png"},
         {few + "-planes 3 > ", Layout::Pal4, 0, "few.png"},
         {few + "-packed > ", Layout::Pal4, 0, "few.png"},
         {rgb + "-colors 16 " + keep + "ppm:- | ppmtopcx -quiet > ", Layout::Pal4, 0, "few.png"},
         {rgb + "-colors 16 " + keep + "ppm:- | ppmtopcx -quiet -packed > ", Layout::Pal4, 0, "few.png"}});
}

TEST_F(ForeignFiles, AProgressiveJpegMayLackItsEndMarkerAndIsCoarserWithoutAScan) {
    shop.Run(rgb + "-interlace JPEG a.jpg");
    const File    whole = shop.Get("a.jpg");
    const Codec&  jpeg  = LibJPEG::GetCodec();
    const Picture read  = jpeg.Decode(whole).value();
    // The last two bytes are the end marker. Without them no pixel is missing, so there is no loss
    // to report.
    const auto    cut   = jpeg.Decode(Bytes(whole).first(whole.size() - 2));
    ASSERT_TRUE(cut);
    EXPECT_EQ(Difference(*cut, read), 0);
    EXPECT_EQ(cut->loss, "");

    const ImportOptions eighth{.subsampling = 3};
    const Picture       small = jpeg.Decode(whole, eighth).value();
    int                 scans = 0;
    // Starts behind the two bytes that open a JPEG. In packed data a byte 0xFF is followed by 0 or
    // a restart marker, so there 0xFF 0xDA can only be the start of a scan. The first scan is
    // skipped, as a cut before it would leave no pixels. The count rises only where both bytes
    // match, because && stops early.
    for (size_t at = 2; at + 1 < whole.size(); ++at)
        if (whole[at] == 0xFF && whole[at + 1] == 0xDA && ++scans > 1)
            for (const int within : {-5, 0, 5}) { // a table, no place at all, the scan's own header
                const auto coarser = jpeg.Decode(Bytes(whole).first(at + within), eighth);
                ASSERT_TRUE(coarser) << scans << ' ' << within;
                EXPECT_NE(coarser->loss, "");
                EXPECT_LT(Difference(*coarser, small), 50) << scans << ' ' << within;
            }
    EXPECT_GT(scans, 5);
}

// The rows that are there are right, and the last ones grey.
TEST_F(ForeignFiles, CutFilesGiveTheRowsThatTheyHave) {
    // Half the bytes need not hold half the rows, so only the first 160 of 500 are taken as sure
    // and only the last 100 as gone.
    constexpr int height = 500, sound = 160;
    shop.Run("convert -seed 2 -size 200x500 plasma:red-blue a.png; convert a.png a.jpg;"
             "convert a.png -interlace PNG woven.png;"
             "/usr/bin/python3 -c 'from PIL import Image; "
             "Image.open(\"a.png\").convert(\"RGB\").save(\"a.tif\")'");
    // Interlaced rows are spread over the whole file, so a cut one has no complete top part; only
    // the note of a loss is checked.
    EXPECT_NE(png.Decode(Bytes(shop.Get("woven.png")).first(20'000)).value_or(Picture()).loss, "");
    const File small = shop.Get("rgb.png"); // less than what is read at once
    ASSERT_LT(small.size(), 8192u);
    const Picture most = png.Decode(Bytes(small).first(small.size() * 3 / 4)).value_or(Picture());
    ASSERT_FALSE(most.view.IsEmpty());
    EXPECT_EQ(Difference({RowsOf(most.view, 0, 20)}, {RowsOf(png.Decode(small)->view, 0, 20)}), 0);
    for (const auto& [codec, name] : {std::pair(&jpeg, "a.jpg"), {&png, "a.png"}, {&tiff, "a.tif"}}) {
        SCOPED_TRACE(name);
        const File    file  = shop.Get(name);
        const Picture whole = codec->Decode(file).value();
        EXPECT_EQ(whole.loss, "");
        const auto cut = codec->Decode(Bytes(file).first(file.size() / 2));
        ASSERT_TRUE(cut);
        EXPECT_NE(cut->loss, "");
        EXPECT_EQ(Difference({RowsOf(cut->view, 0, sound)}, {RowsOf(whole.view, 0, sound)}), 0);
        const View rest = RowsOf(cut->view, height - 100, 100);
        EXPECT_THAT(ColoursOf(rest), testing::Each(TovixPixels::Colour32(0xFF808080)));
    }
}

TEST_F(ForeignFiles, SunRaster) {
    const std::string runs = " | pnmtorast -quiet -rle > ";
    ExpectRead(LibRAS::GetCodec(),
               {{rgb, Layout::Bgr24},
                {rgba, Layout::Bgr32},
                {rgb + "-colors 100 ", Layout::Pal8},
                {rgb + "-colorspace Gray " + keep + "pgm:-" + runs, Layout::Pal8, 0, "few.png"},
                {rgb + "ppm:-" + runs, Layout::Bgr24, 0, "rgb.png"},
                {rgb + "-colors 9 " + keep + "ppm:-" + runs, Layout::Pal8, 0, "few.png"},
                {rgb + "-resize 40x37! -monochrome " + keep + "pbm:-" + runs, Layout::Pal1, 0, "few.png"}});
}

TEST_F(ForeignFiles, Targa) {
    std::vector<Case> cases = {{Pillow("1"), Layout::Pal1, 0, "pillow.png"}};
    // The option behind the name is passed on to ImageMagick, so that its picture is turned as the
    // file says before the two are compared.
    for (const std::string packing : {"-compress None ", "-compress RLE "})
        cases.insert(cases.end(),
                     {{rgb + packing, Layout::Bgr24, 0, "a.tga -auto-orient"},
                      {rgba + packing, Layout::Bgr32, 0, "a.tga -auto-orient"},
                      {rgb + packing + "-depth 5 ", Layout::Bgr24, 1, "a.tga -auto-orient"},
                      {rgb + packing + "-colors 100 ", Layout::Pal8, 0, "a.tga -auto-orient"},
                      {rgb + packing + "-colorspace Gray ", Layout::Grey8, 0, "a.tga -auto-orient"}});
    for (const std::string options : {"orientation=1", "orientation=-1, rle=True"})
        for (const auto& [mode, layout] : {std::pair("RGB", Layout::Bgr24),
                                           {"RGBA", Layout::Bgr32},
                                           {"P", Layout::Pal8},
                                           {"L", Layout::Grey8},
                                           {"LA", Layout::GreyA16}})
            cases.push_back({Pillow(mode, options), layout, 0, "pillow.png"});
    ExpectRead(LibTGA::GetCodec(), cases);
}

TEST(Targa, StartsFromTheRightWithAShiftedMapAndRunsAcrossRows) {
    ByteWriter file;
    file.U8(0).U8(1).U8(9).U16(5).U16(2).U8(24).U32(0).U16(3).U16(2).U8(8).U8(0x10);
    // 0x83 repeats index 5 four times and so runs on into the second row; 1 announces two single
    // indices, 6 and 5. The map starts at 5, so 5 is its first entry, blue, and 6 is red. The rows
    // 5 5 5 and 5 6 5 are stored from the bottom, which puts the one with red on top.
    file.U8(255).U16(0).U16(0).U8(255).U8(0x83).U8(5).U8(1).U8(6).U8(5);
    constexpr DWORD blue = 0xFFFF0000, red = 0xFF0000FF;
    EXPECT_THAT(ColoursOf(LibTGA::GetCodec().Decode(file.bytes).value().view),
                testing::ElementsAre(blue, red, blue, blue, blue, blue));

    // Indices of two bytes
    file = {};
    // The map starts at 300, too far for an index of one byte; 301 is its second entry, red.
    file.U8(0).U8(1).U8(1).U16(300).U16(2).U8(24).U32(0).U16(2).U16(1).U8(16).U8(0);
    file.U8(255).U16(0).U16(0).U8(255).U16(301).U16(300);
    EXPECT_THAT(ColoursOf(LibTGA::GetCodec().Decode(file.bytes).value().view),
                testing::ElementsAre(red, blue));
}

// Many programs fill in the count of bits of alpha badly.
TEST(Targa, AlphaCountsUnlessItIsNothingAnywhere) {
    // Makes a picture of 2 x 1 pixels. For kind 1 the bytes begin with a map of two entries of 32
    // bits, followed by the two indices.
    const auto make = [](int kind, int bits, int descriptor, std::initializer_list<int> bytes) {
        const bool mapped = kind == 1;
        ByteWriter file;
        file.U8(0)
            .U8(mapped)
            .U8(kind)
            .U16(0)
            .U16(mapped ? 2 : 0)
            .U8(mapped ? 32 : 0)
            .U32(0)
            .U16(2)
            .U16(1)
            .U8(bits);
        file.U8(descriptor);
        for (const int byte : bytes)
            file.U8(byte);
        return ColoursOf(LibTGA::GetCodec().Decode(file.bytes).value().view);
    };
    constexpr DWORD red = 0xFF0000FF, green = 0xFF00FF00;
    // The fourth bytes, 0 and 255, are taken as alpha whatever the descriptor says of it.
    for (const int descriptor : {0x20, 0x28})
        EXPECT_THAT(make(2, 32, descriptor, {0, 0, 0, 0, 0, 0, 255, 255}), testing::ElementsAre(0u, red));
    // Here the fourth bytes are 0 throughout, which would hide everything, so the picture is
    // opaque even though the descriptor announces alpha.
    EXPECT_THAT(make(2, 32, 0x28, {0, 255, 0, 0, 0, 0, 255, 0}), testing::ElementsAre(green, red));
    EXPECT_THAT(make(1, 8, 0x20, {0, 0, 0, 0, 0, 0, 255, 255, 0, 1}), testing::ElementsAre(0u, red));
    EXPECT_THAT(make(1, 8, 0x28, {0, 255, 0, 0, 0, 0, 255, 0, 0, 1}), testing::ElementsAre(green, red));
    // At 16 bits the topmost bit is the alpha. It is 0 in both pixels at first, so both are
    // opaque; then 0xFC00 has it and 0x03E0 lacks it, so green is clear. In the last case the
    // descriptor announces none, and the bit is ignored.
    EXPECT_THAT(make(2, 16, 0x21, {0, 0x7C, 0xE0, 3}), testing::ElementsAre(red, green));
    EXPECT_THAT(make(2, 16, 0x21, {0, 0xFC, 0xE0, 3}), testing::ElementsAre(red, green & 0xFFFFFF));
    EXPECT_THAT(make(2, 16, 0x20, {0, 0xFC, 0xE0, 3}), testing::ElementsAre(red, green));
}

TEST_F(ForeignFiles, Psd) {
    std::vector<Case> cases;
    for (const std::string packing : {"-compress None ", "-compress RLE "}) {
        const std::string opaque = rgb + packing, merged = "a.psd[0]";
        cases.insert(cases.end(),
                     {{opaque, Layout::Bgr24, 0, merged},
                      {opaque + "-depth 16 ", Layout::Bgr48, 1, merged},
                      {rgba + packing + "PSB:", Layout::Bgr32, 0, "rgba.png"},
                      {opaque + "-colorspace Gray ", Layout::Grey8, 0, merged},
                      {opaque + "-colorspace Gray -depth 16 ", Layout::Grey16, 1, merged},
                      {opaque + "-colors 100 " + keep, Layout::Pal8, 0, "few.png"},
                      {opaque + "-monochrome -depth 1 ", Layout::Pal1, 0, merged},
                      {opaque + "-colorspace CMYK ", Layout::Cmyk32, 0, merged},
                      {opaque + "-colorspace CMYK -depth 16 ", Layout::Cmyk32, 1, merged},
                      {opaque + "+level 45%,100% -alpha set -channel A -fx '0.6+i/w/3' +channel ",
                       Layout::Bgr32, 2, merged},
                      {rgba + packing, Layout::Bgr32, 0, "rgba.png"}});
    }
    ExpectRead(LibPsd::GetCodec(), cases);

    shop.Run(rgb + "-density 300x150 -units PixelsPerInch -profile " + screenProfile + " a.psd");
    const Info info = LibPsd::GetCodec().Probe(shop.Get("a.psd")).value();
    EXPECT_EQ(CSize(info.xResolution, info.yResolution), CSize(300, 150));
    EXPECT_EQ(info.profile->GetSize(), ReadFile(screenProfile).size());
}

TEST_F(ForeignFiles, Jpeg2000) {
    const std::string pack = " && opj_compress -n 4 -i ";
    // A raw file has no header, so -F gives its size and samples: tail keeps the last 45 * 37 =
    // 1665 bytes, which are the pixels. The offset by 3 and 5 must not move the picture. For
    // signed samples half the range is added first, so the reader must shift them back to match
    // few.png.
    ExpectRead(j2k, {{rgb + "JP2:", Layout::Bgr24, 0, "rgb.png"},
                     {rgba + "JP2:", Layout::Bgr32, 0, "rgba.png"},
                     {rgb + "J2K:", Layout::Bgr24},
                     {rgb + "-colorspace Gray J2K:", Layout::Grey8},
                     {rgba + "-colorspace Gray " + keep + "JP2:", Layout::GreyA16, 1, "few.png"},
                     {rgb + "-depth 16 J2K:", Layout::Bgr48, 1},
                     {rgb + "-depth 12 a.ppm" + pack + "a.ppm -t 16,16 -o ", Layout::Bgr48, 1, "a.ppm"},
                     {rgb + "-colorspace Gray -depth 4 a.pgm && tail -c 1665 a.pgm > a.raw" + pack +
                          "a.raw -F 45,37,1,4,u -d 3,5 -o ",
                      Layout::Grey8, 0, "a.pgm"},
                     {rgb + "-colorspace Gray " + keep + "-evaluate AddModulus 32896 -depth 8 gray:a.raw" +
                          pack + "a.raw -F 45,37,1,8,s -o ",
                      Layout::Grey8, 0, "few.png"}});

    // Halved colour differences, as OpenJPEG's own program shows them
    shop.Run(rgb + "rgb:- | head -c 2376 > a.raw" + pack +
             "a.raw -F 44,36,3,8,u@1x1:2x2:2x2 -o a.j2k && opj_decompress -i a.j2k -o seen.png");
    // The raw bytes are one plane of 44 x 36 and two of 22 x 18: 1584 + 2 * 396 = 2376. They were
    // cut from another arrangement of colours, so the reference is what opj_decompress shows, not
    // rgb.png.
    const Picture halved = j2k.Decode(shop.Get("a.j2k")).value();
    EXPECT_LE(Difference(halved, {shop.See("seen.png", halved.view)}), 2);

    shop.Run(rgb + "-resize 200x130! a.ppm" + pack + "a.ppm -o a.jp2");
    // The four resolutions asked for with -n allow three halvings, so level 5 goes further than
    // the file itself does; the widths are 100, 25 and 6.
    for (const int level : {1, 3, 5})
        EXPECT_EQ(j2k.Decode(shop.Get("a.jp2"), {.subsampling = level}).value().view.width, 200 >> level);
    const View half = j2k.Decode(shop.Get("a.jp2"), {.subsampling = 1}).value().view;
    EXPECT_LT(MeanSquaredError(half, shop.See("a.ppm -scale 50%", half)), 100);
}

TEST(Jpeg2000, OursIsReadByOthersAtTheQualityItAimsFor) {
    const Workshop shop;
    const Picture  photo{In(Layout::Bgr24, Photograph(201, 151)), {}, 300, 72};
    size_t         before = SIZE_MAX;
    for (const int index : {0, 1, 6, 9, 13}) {
        const File file = Encoded(j2k, photo, {.compression = index});
        shop.Put("a.jp2", file);
        shop.Run("opj_decompress -i a.jp2 -o a.ppm");
        const double error = MeanSquaredError(photo.view, shop.See("a.ppm", photo.view)) / 3;
        // Index 0 loses nothing, so the error is 0 and must not reach the division below. The
        // others aim for a signal-to-noise ratio in decibels that falls as the step grows: a step
        // of 1 would mean 50, one of 101 would mean 25, give or take 2.
        if (index == 0)
            EXPECT_EQ(error, 0);
        else
            EXPECT_NEAR(10 * std::log10(255 * 255 / error), 25 + (101 - compressionSteps[index]) / 4.0, 2)
                << index;
        EXPECT_LT(file.size(), before);
        before = file.size();
        EXPECT_EQ(j2k.Probe(file).value().xResolution, 300);
        EXPECT_EQ(j2k.Probe(file).value().yResolution, 72);
    }
    const Picture dot{Noise(Layout::Bgr32, 1, 1)};
    const RawData profile = Kernel::MakePtr<Kernel::RefRawData>(ReadFile(screenProfile));
    const File    tagged  = Encoded(j2k, dot, {.profile = profile});
    EXPECT_EQ(Difference(j2k.Decode(tagged).value(), dot), 0);
    EXPECT_TRUE(*j2k.Probe(tagged).value().profile == *profile);
}

TEST_F(ForeignFiles, Jpeg) {
    ExpectRead(jpeg, {{rgb + "-sampling-factor 2x2 ", Layout::Bgr24},
                      {rgb + "-interlace JPEG ", Layout::Bgr24},
                      {rgb + "-colorspace Gray ", Layout::Grey8},
                      {rgb + "-colorspace CMYK ", Layout::Cmyk32}});

    // a.jpg is still the one with inks from the last case. InvertPixels works in place, and
    // afterwards the inks as stored must equal those that Decode gives by default.
    const View asStored = jpeg.Decode(shop.Get("a.jpg"), {.invertCmykJpegs = false}).value().view;
    Kernel::InvertPixels(asStored);
    EXPECT_EQ(Difference({asStored}, jpeg.Decode(shop.Get("a.jpg")).value()), 0);
}

TEST_F(ForeignFiles, ACamerasExifBlock) {
    const BYTE exif[] = {
        0xFF, 0xE1, 0,    82,   'E', 'x', 'i', 'f', 0, 0, 'M', 'M', 0,   42, 0, 0, 0, 8, // to the first table
        0,    2,    0x01, 0x12, 0,   3,   0,   0,   0, 1, 0,   8,   0,   0,              // orientation
        0x87, 0x69, 0,    4,    0,   0,   0,   1,   0, 0, 0,   38,  0,   0,  0, 0,       // to the camera's
        0,    1,    0xA0, 0x05, 0,   4,   0,   0,   0, 1, 0,   0,   0,   56, 0, 0, 0, 0, // to the rules
        0,    1,    0,    1,    0,   2,   0,   0,   0, 4, 'R', '0', '3', 0,  0, 0, 0, 0};
    File file = Encoded(jpeg, {Noise(Layout::Bgr24, 4, 4)});
    // The block goes behind the two bytes that open the file, ahead of what the encoder wrote.
    file.insert(file.begin() + 2, std::begin(exif), std::end(exif));
    const Info info = jpeg.Probe(file).value();
    EXPECT_EQ(info.rotation, Orientation::TurnLeft);
    EXPECT_EQ(info.colourSpace, Info::AdobeRgb);
    EXPECT_EQ(Info::GetColourSpace(Info::GetColourSpaceName(info.colourSpace)), Info::AdobeRgb);
    EXPECT_EQ(Info::GetColourSpace(u"Some press"), Info::FromProfile);
}

TEST_F(ForeignFiles, Tiff) {
    const std::string tiles = "-define tiff:tile-geometry=16x32 ", planes = "-interlace plane ";
    // Deep and floating samples of 12 to 64 bits come out as Bgr48, where a difference of 1 is
    // allowed. An extra channel of unspecified meaning is not taken as alpha, so that file gives
    // Bgr24. For the file with JPEG inside, ImageMagick is told to turn its colours into sRGB
    // before they are compared.
    ExpectRead(
        tiff, {{rgb + "-monochrome -compress Group4 ", Layout::Pal1},
               {rgb + "-monochrome -depth 1 " + tiles, Layout::Pal1},
               {rgb + "-colorspace Gray -depth 4 ", Layout::Pal4},
               {rgb + "-colors 200 -type Palette -compress LZW ", Layout::Pal8, 1},
               {rgb + "-colorspace Gray -define quantum:polarity=min-is-white ", Layout::Grey8},
               {rgba + "-colorspace Gray ", Layout::GreyA16},
               {rgb + "-compress Zip -define tiff:rows-per-strip=5 TIFF64:", Layout::Bgr24},
               {rgba + tiles + planes, Layout::Bgr32},
               {rgba + "-define tiff:alpha=unspecified ", Layout::Bgr24, 0, "rgb.png"},
               {rgb + "-depth 16 -define tiff:endian=msb " + tiles, Layout::Bgr48, 1},
               {rgb + "-depth 12 ", Layout::Bgr48, 1},
               {rgb + "-depth 32 -define quantum:format=floating-point -compress Zip ", Layout::Bgr48, 1},
               {rgb + "-depth 16 -define quantum:format=floating-point ", Layout::Bgr48, 1},
               {rgb + "-depth 64 -define quantum:format=floating-point " + planes, Layout::Bgr48, 1},
               {rgb + "-colorspace CMYK " + planes, Layout::Cmyk32},
               {rgba + "-colorspace CMYK -depth 16 ", Layout::Cmyka40, 1},
               {rgb + "b.tif && tiffcp -c jpeg:100 -r 16 b.tif ", Layout::Bgr24, 0, "a.tif -colorspace sRGB"},
               {rgb + "-colorspace YCbCr ", Layout::Bgr24, 3, "rgb.png"}});
}

TEST(ForeignTiffs, OfFiveInksTheProcessInksAreRead) {
    const auto read = [](std::string_view names) {
        ByteWriter file;
        file.U8('I').U8('I').U16(42).U32(8).U16(11);
        // Entries have to be written in rising order of id, as TIFF wants them. In this byte order
        // a word in a field of four bytes sits in its first two, so U32 serves for both types.
        const auto tag = [&](int id, int type, int count, DWORD value) {
            file.U16(id).U16(type).U32(count).U32(value);
        };
        // end is the first byte behind the directory: 8 for the file header, 2 for the count, 11
        // entries of 12 and 4 for the next offset, 146 in all. There follow 10 bytes of sample
        // sizes, five inks and a 0 that lets the names start at an even offset, end + 16.
        constexpr int word = 3, dword = 4, text = 2, end = 8 + 2 + 11 * 12 + 4;
        tag(256, word, 1, 1);
        tag(257, word, 1, 1);
        tag(258, word, 5, end);
        tag(259, word, 1, 1);
        tag(262, word, 1, 5);
        tag(273, dword, 1, end + 10);
        tag(277, word, 1, 5);
        tag(278, word, 1, 1);
        tag(279, dword, 1, 5);
        tag(332, word, 1, 2);
        tag(333, text, int(names.size()), end + 16);
        file.U32(0).U16(8).U16(8).U16(8).U16(8).U16(8);
        file.U8(10).U8(20).U8(30).U8(40).U8(50).U8(0);
        file.Bytes({reinterpret_cast<const BYTE*>(names.data()), names.size()});
        return tiff.Decode(file.bytes);
    };
    using namespace std::string_view_literals;
    // The suffix sv keeps the zeros between the names; as a plain C string the list would end
    // after Cyan.
    const auto picture = read("Cyan\0Magenta\0Yellow\0Black\0Orange\0"sv);
    ASSERT_TRUE(picture);
    EXPECT_EQ(int(picture->view.layout), int(Layout::Cmyk32));
    // Cyan is lowest in the word: 10, 20, 30 and 40 are 0x0A, 0x14, 0x1E and 0x28. The fifth ink,
    // 50, is dropped, and loss must mention it.
    EXPECT_THAT(WordsOf(picture->view), testing::ElementsAre(0x281E140Au));
    EXPECT_THAT(picture->loss, testing::HasSubstr("(1)"));
    EXPECT_FALSE(read("Red\0Green\0Blue\0Black\0Orange\0"sv));
}

TEST_F(ForeignFiles, Bmp) {
    ExpectRead(bmp, {{rgb + "-monochrome ", Layout::Pal1},
                     {rgb + "-colors 16 BMP2:", Layout::Pal4},
                     {rgb + "-colors 200 -compress RLE BMP3:", Layout::Pal8},
                     {rgb + "-define bmp:subtype=RGB565 ", Layout::Bgr24, 1},
                     {rgb + "-define bmp:subtype=RGB555 ", Layout::Bgr24, 1},
                     {rgba, Layout::Bgr32},
                     {rgb + "-profile /usr/share/color/icc/sRGB.icc ", Layout::Bgr24}});

    // The file of the last case is still there, with its profile. Without the 14 bytes of the file
    // header it is a bitmap as it lies in memory, and must decode alike.
    const File file = shop.Get("a.bmp");
    EXPECT_TRUE(bmp.Probe(file).value().profile);
    EXPECT_EQ(Difference(bmp.Decode(Bytes(file).subspan(14)).value(), bmp.Decode(file).value()), 0);
}

TEST(ForeignBitmaps, AnUnusedFourthByteAGapAndTheBriefestHeader) {
    ByteWriter out;
    // The pixels are said to start 6 bytes behind the header of 16, so the gap has to be skipped.
    // The fourth byte is 0 in both pixels and must not become alpha.
    out.U8('B').U8('M').U32(0).U32(0).U32(14 + 16 + 6);
    out.U32(16).U32(2).U32(1).U16(1).U16(32).Zeros(6).U32(0x112233).U32(0x445566);
    EXPECT_EQ(WordsOf(bmp.Decode(out.bytes).value().view), (Words{0xFF112233, 0xFF445566}));
}

// Programs that draw into a bitmap leave it in some pixels.
TEST(ForeignBitmaps, TheFourthByteIsNoAlphaWhereColoursWouldVanish) {
    const auto read = [](DWORD first, DWORD second, bool hasMask = false) {
        ByteWriter out;
        out.U8('B').U8('M').U32(0).U32(0).U32(14 + 56 + 8);
        out.U32(56).U32(2).U32(1).U16(1).U16(32).U32(hasMask ? 3 : 0).Zeros(20);
        out.U32(0xFF0000).U32(0xFF00).U32(0xFF).U32(hasMask ? 0xFF000000 : 0).U32(first).U32(second);
        out.bytes[10] = 14 + 56;
        return WordsOf(bmp.Decode(out.bytes).value().view);
    };
    // 0x112233 with a fourth byte of 0 would vanish if that byte were alpha, so it is ignored in
    // both pixels. Where the pixel with 0 is black or white, alpha counts, 0x80 included. If the
    // header has a mask for alpha, it is believed in spite of the colours.
    EXPECT_EQ(read(0x112233, 0xFF445566), (Words{0xFF112233, 0xFF445566}));
    EXPECT_EQ(read(0, 0x80445566), (Words{0, 0x80445566}));
    EXPECT_EQ(read(0xFFFFFF, 0x80445566), (Words{0xFFFFFF, 0x80445566}));
    EXPECT_EQ(read(0x112233, 0xFF445566, true), (Words{0x112233, 0xFF445566}));
}

TEST_F(ForeignFiles, HdPhoto) {
    const auto encode = [](const std::string& options) {
        return "-compress none b.tif && JxrEncApp -i b.tif " + options + " -o ";
    };
    ExpectRead(hdp, {{rgb + encode("-c 9 -q 0.4 -d 1"), Layout::Bgr24},
                     {rgb + encode("-c 9 -q 0.8 -f -U 2 2"), Layout::Bgr24},
                     {rgba + encode("-c 22 -a 2"), Layout::Bgr32, 0, "rgba.png"},
                     {rgba + encode("-c 22 -a 3"), Layout::Bgr32, 0, "rgba.png"},
                     {rgb + "-monochrome -depth 1 " + encode("-c 1"), Layout::Grey8, 0, "b.tif"},
                     {rgb + "-depth 16 " + encode("-c 10"), Layout::Bgr48, 0, "rgb.png"}});
}

// What jxrlib's program cannot be fed. Fixed and floating point hold linear light: a half is level 188.
TEST(ForeignHdPhoto, RarePixelFormats) {
    // 0x7C10 holds 31 and 16 as red and blue, times 8: 0xF8 and 0x80. In the premultiplied pixel
    // alpha is 0x33, so 0x33 becomes 255, 0x20 becomes 32 * 255 / 51 = 160 and 0x10 becomes 80.
    // With a shared exponent of 0x81, 0x80 means 1 and 0x40 a half, thus 0xFF and 0xBC.
    const struct {
        BYTE              format;
        std::vector<WORD> pixel;
        uint64_t          expected;
    } cases[] = {{0x09, {0x7C10}, 0xF80080},                                  // 5-5-5
                 {0x0A, {0xF810}, 0xF80080},                                  // 5-6-5
                 {0x0E, {0x2233, 0x0011}, 0x112233},                          // a spare byte
                 {0x10, {0x2010, 0x3333}, 0x33FFA050},                        // premultiplied
                 {0x11, {0, 0x3F00}, 188},                                    // grey, float
                 {0x12, {0x2000, 0x1000, 0}, 0xFFBC00},                       // fixed
                 {0x14, {0x0200, 0x3FF0}, 0xFF0080},                          // ten bits
                 {0x19, {0, 0x3F80, 0, 0x3F00, 0, 0, 0, 0x3F80}, 0xFFFFBC00}, // float with alpha
                 {0x1F, {0x1111, 0x2222, 0x3333, 0x4444}, 0x44332211},        // deep inks
                 {0x2D, {0x1111, 0x2222, 0x3333, 0x4444, 0x5555}, 0x5544332211},
                 {0x3B, {0x3C00, 0x3800, 0}, 0xFFBC00}, // half
                 {0x3D, {0x4080, 0x8100}, 0xFFBC00}};   // a shared exponent
    for (const auto& [format, pixel, expected] : cases) {
        const File file = MakeFlatHdPhoto(format, pixel, 40);
        // Level 2 halves each side twice: 40 x 40 = 1600 pixels become 100, as the product binds
        // before the shift. The picture is one flat colour, so a reduction may not change the
        // value.
        for (const int level : {0, 2}) {
            const View view = hdp.Decode(file, {.subsampling = level}).value_or(Picture()).view;
            EXPECT_THAT(WordsOf(view),
                        testing::AllOf(testing::SizeIs(1600 >> 2 * level), testing::Each(expected)))
                << "format " << int(format) << ", level " << level;
        }
    }
}

TEST_F(ForeignFiles, Gif) {
    // In the last two cases the frame is smaller than its screen and set off by 7 and 5, so the
    // border is clear. The keyed picture has a clear index for it and keeps its palette; the one
    // without becomes Bgr32.
    ExpectRead(gif, {{rgb + "-interlace GIF ", Layout::Pal8},
                     {keyed + "-repage 60x50+7+5 ", Layout::Pal8, 0, "a.gif -coalesce"},
                     {rgb + "-colors 99 \\( +clone -background none -extent 60x50-7-5 -write clear.png "
                            "+delete \\) -repage 60x50+7+5 ",
                      Layout::Bgr32, 1, "clear.png"}});
}

TEST_F(ForeignFiles, AnAnimationGivesWhatEachStepShows) {
    // The frames differ in what happens to them afterwards: they stay, give way to what was there
    // before, or have their area cleared. A wrong disposal therefore shows in the frames behind
    // it. -coalesce writes each step whole, which is the form DecodeFrames gives.
    shop.Run(
        "convert -dispose none rgb.png -dispose previous -page +3+4 -size 10x9 xc:red "
        "-dispose background -page +20+9 \\( rose: -resize 20x20 \\) "
        "-dispose none -page +25+12 \\( xc:none -fill blue -draw 'line 0,0 9,9' \\) -interlace GIF a.gif "
        "&& convert a.gif -coalesce step%d.png");
    const std::vector<Frame> frames = gif.DecodeFrames(shop.Get("a.gif"));
    ASSERT_EQ(frames.size(), 4u);
    for (size_t i = 0; i < frames.size(); ++i)
        EXPECT_EQ(Difference(frames[i], {shop.See("step" + std::to_string(i) + ".png", frames[i].view)}), 0)
            << i;
}

} // namespace
} // namespace TovixIMG
