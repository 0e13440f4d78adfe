/*
 * Pictures are encoded by our codecs, and both our own decoder and outside programs must find the
 * same pixels in the files. The parametrised suite runs once for each entry of allCodecs; its
 * fixture decodes a file right away, but collects files and expected pictures so that ImageMagick
 * sees them together when the test ends. Some tests put files into the workshop themselves and
 * read what a command prints. The single tests at the end cover what differs by format: depth,
 * compression, orientation and limits.
 */
#include "tests/codecs/Tools.h"
#include "tests/support/Profiles.h"

// What we write, read by us and by others

namespace TovixIMG {
namespace {

RawData ProfileAt(const std::string& path) { return Kernel::MakePtr<Kernel::RefRawData>(ReadFile(path)); }

class EveryCodec : public testing::TestWithParam<const Codec*> {
protected:
    // Members are initialised in this order, and caps and name read codec, so it has to stay in
    // front of them.
    const Codec&      codec = *GetParam();
    const ExportCaps& caps  = codec.GetFormat().caps;
    const std::string name  = "picture." + NameOf(codec);
    const Workshop    shop;

    // Others look at all the files when the test ends.
    Picture ExpectComesBack(const Picture& given, const Picture& expected, const ExportOptions& options) {
        const File    file = Encoded(codec, given, options);
        const Picture read = codec.Decode(file).value();
        EXPECT_EQ(Codec::Recognise(file), &codec);
        EXPECT_LE(Difference(read, expected), LossOf(codec));

        // The number is the count so far, so the first PNG file is 0picture.png and a test can
        // name a later one itself. Entry i here belongs to entry i of expectations.
        written.push_back({std::to_string(written.size()) + name, read.view});
        expectations.push_back(expected);
        shop.Put(written.back().name, file);
        return read;
    }

    // ImageMagick rounds 16 bits where we cut them, so it may be a level off.
    void TearDown() override {
        // Tests that don't go through ExpectComesBack leave nothing to look at.
        if (written.empty())
            return;
        const std::vector<View> seen = shop.SeeAll(written);
        for (size_t i = 0; i < seen.size(); ++i)
            EXPECT_LE(Difference({seen[i]}, expectations[i]), LossOf(codec) + IsWide(written[i].model.layout))
                << written[i].name;
        if (&codec == &png)
            shop.Run("pngcheck *.png");
        if (&codec == &tiff) {
            // Without its first letter the word matches in both spellings, Warning and warning.
            EXPECT_THAT(shop.Run("tiffinfo -D *.tif"), testing::Not(HasSubstr("arning")));
        }
    }

private:
    std::vector<Workshop::Sight> written;
    std::vector<Picture>         expectations;
};

// Few enough pixels for a palette to hold them all
TEST_P(EveryCodec, EveryLayoutComesBack) {
    const bool holdsAlpha = caps.transparentFormats & Formats::Bgr32;
    for (const Layout layout : AllLayouts()) {
        SCOPED_TRACE(int(layout));
        View view = Noise(layout, 19, 11);
        if (Describe(layout).alpha && IsWide(layout)) // alpha so faint that rounding decides is no test
            Kernel::SetAlphaBits(view, In(Layout::Grey8, Photograph(19, 11)));
        // A codec without alpha would blend the picture onto white, and it could not come back
        // equal to itself. So there the alpha is declared to mean nothing.
        view.alphaCounts   = holdsAlpha;
        const Picture read = ExpectComesBack({view}, {view}, BestQuality(codec));

        // What the format offers must come back in the same layout. Palettes are held to their
        // colours alone, which were compared above.
        const bool offered = (GetFormat(layout) & caps.AllSupportedFormats()) && layout != Layout::Cmyk32A8;
        if (offered && !IsPalette(layout)) {
            EXPECT_EQ(read.view.layout, layout);
        }
    }
}

TEST_P(EveryCodec, OddShapesAndInterlacedRowsComeBack) {
    ExportOptions options = BestQuality(codec);
    options.interlace     = true;
    for (const auto& [width, height] : {std::pair(1, 1), {1, 37}, {250, 1}, {16, 16}}) {
        View upwards  = Noise(Layout::Bgr24, width, height);
        // The same pixels from the last row up: row 0 is now the former last one, and each further
        // row lies before it in memory. A codec that takes the pitch for positive fails here.
        upwards.bits  = upwards.Row(height - 1);
        upwards.pitch = -upwards.pitch;
        ExpectComesBack({upwards}, {upwards}, options);
    }
    if (caps.interlace) {
        // Files are numbered from 0, so 3 is the 16 by 16 picture.
        EXPECT_NE(shop.Run("identify -format %[interlace] 3" + name), "None");
    }
}

TEST_P(EveryCodec, TransparentIndicesColoursAndPlanesSurviveOrShow) {
    Picture index{Noise(Layout::Pal4, 9, 7)}, grey{Noise(Layout::Grey8, 9, 7)},
        key{Noise(Layout::Bgr24, 9, 7)};
    index.view.transparentIndex = 3;
    // Grey value and key colour are taken from pixels of the noise, so at least one pixel is
    // transparent. The assertion in the loop makes sure that this shows.
    grey.view.transparentIndex  = grey.view.bits[5];
    key.keyColour               = ColoursOf(key.view)[4] & 0xFFFFFF;
    for (const Picture& picture : {index, grey, key}) {
        SCOPED_TRACE(int(picture.view.layout));
        const Picture showing{Opaque(picture.view)};
        ASSERT_EQ(Difference(picture, showing), 255);
        // A format without transparency shows the colours of the hidden pixels, whereas the plane
        // of opacities tested below is blended onto white.
        ExpectComesBack(picture, caps.transparentFormats ? picture : showing, BestQuality(codec));
        EXPECT_EQ(codec.CanHold(picture),
                  caps.transparentFormats && (&codec != &gif || picture.view.layout != Layout::Bgr24));
    }

    // Static because the expected picture points to it and is compared again in TearDown, when the
    // locals of this test are gone.
    static BYTE opacities[] = {255, 0};
    View        planar      = test::Picture(Layout::Bgr24, {0x102030, 0x405060});
    planar.alpha            = opacities;
    const View onWhite      = test::Picture(Layout::Bgr24, {0x102030, 0xFFFFFF});
    ExpectComesBack({planar}, {caps.transparentFormats ? planar : onWhite}, BestQuality(codec));
}

TEST_P(EveryCodec, AlphaIsBlendedOntoWhiteOrDroppedOnRequest) {
    const View    view    = test::Picture(Layout::Bgr32, {0x00112233, 0x80000000, 0xFF445566});
    ExportOptions options = BestQuality(codec);
    options.transparent   = false;
    // Black with alpha 0x80 on white gives 255 - 128 = 127, hence 0x7F7F7F.
    ExpectComesBack({view}, {test::Picture(Layout::Bgr24, {0xFFFFFF, 0x7F7F7F, 0x445566})}, options);

    options.transparent      = true;
    options.sourceHadNoAlpha = true;
    EXPECT_FALSE(ExpectComesBack({view}, {Opaque(view)}, options).HasTransparency());
}

TEST_P(EveryCodec, ResolutionProfileAndOrientationSurvive) {
    for (const Layout layout : {Layout::Bgr24, Layout::Cmyk32}) {
        ExportOptions options;
        options.profile  = ProfileAt(IsInk(layout) ? pressProfile : wideProfile);
        options.rotation = Orientation::TurnRight;
        const File file  = Encoded(codec, {Noise(layout, 8, 5), {}, 300, 150}, options);
        const Info info  = codec.Probe(file).value();
        EXPECT_EQ(std::pair(info.width, info.height), std::pair(8, 5));
        shop.Put(name, file);

        // A press profile describes inks. Where the file holds the CMYK picture in other colours,
        // the profile must be left out.
        const bool keepsProfile =
            caps.profile && (!IsInk(layout) || info.colourOrder == Kernel::ColourOrder::Cmyk);
        EXPECT_EQ(info.profile && *info.profile == *options.profile, keepsProfile);
        EXPECT_EQ(info.colourSpace, keepsProfile ? Info::FromProfile : Info::Srgb);
        EXPECT_EQ(info.rotation, caps.profile ? Orientation::TurnRight : Orientation::Upright);
        EXPECT_EQ(info.GetRotSwap(), caps.profile);
        EXPECT_EQ(std::pair(info.xResolution, info.yResolution),
                  &codec == &gif ? std::pair(0, 0) : std::pair(300, 150));
        if (&codec == &gif || &codec == &hdp)
            continue;

        // PNG counts pixels per metre: 300 per inch are stored as 11811, which comes back as not
        // quite 300, so the numbers are rounded.
        EXPECT_EQ(shop.Run("convert " + name + " -units PixelsPerInch -format " +
                           "'%[fx:round(resolution.x)] %[fx:round(resolution.y)]' info:"),
                  "300 150");
        if (keepsProfile) {
            shop.Run("convert " + name + " found.icc");
            EXPECT_TRUE(Kernel::RefRawData(shop.Get("found.icc")) == *options.profile);
        }
        if (&codec == &jpeg || &codec == &tiff) {
            EXPECT_EQ(shop.Run("identify -format %[orientation] " + name), "RightTop");
        }
    }
}

// Against ImageMagick's mean of boxes. JPEG and HD Photo reduce in their own way, which comes near.
TEST_P(EveryCodec, ReducedLoadsHaveTheExactSizeAndTheMeanColours) {
    constexpr int width = 203, height = 141;
    const File    file = Encoded(codec, {In(Layout::Bgr24, Photograph(width, height))}, BestQuality(codec));
    shop.Put("full.png", Encoded(png, codec.Decode(file).value()));
    std::vector<Workshop::Sight> levels;
    for (int level = 1; level <= 5; ++level) {
        const View small = codec.Decode(file, {.keepPalette = false, .subsampling = level}).value().view;
        // At level 3 the 203 by 141 pixels become 25 by 17. The reference is cropped to 200 by 136
        // before scaling, because what does not fill a box of 8 is left out.
        ASSERT_EQ(std::pair(small.width, small.height), std::pair(width >> level, height >> level));

        const auto size = [&](int scale) {
            return std::to_string(small.width * scale) + "x" + std::to_string(small.height * scale);
        };
        levels.push_back(
            {"full.png -crop " + size(1 << level) + "+0+0 +repage -scale " + size(1) + "!", small});
    }
    const std::vector<View> means = shop.SeeAll(levels);
    for (size_t i = 0; i < means.size(); ++i)
        EXPECT_LE(MeanSquaredError(levels[i].model, means[i]), &codec == &hdp ? 80 : 4) << levels[i].name;

    // 3 >> 3 would leave no row at all, so the height is held at 1.
    const View least =
        codec.Decode(Encoded(codec, {Noise(Layout::Bgr24, 40, 3)}), {.subsampling = 3}).value().view;
    EXPECT_EQ(std::pair(least.width, least.height), std::pair(5, 1));
}

TEST_P(EveryCodec, AFlatColourOfAnyLayoutStaysWhenReduced) {
    for (const Layout layout : codec.GetFormat().layouts) {
        const View flat = Noise(layout, 67, 50);
        // The mean of equal pixels is that same pixel. 67 by 50 does not divide into whole boxes,
        // so anything read from beyond the edge would tint the result.
        SetWords(flat, Words(67 * 50, 0x9182736455463729));
        const File file = Encoded(codec, {flat}, BestQuality(codec));
        for (const int level : {2, 5}) {
            View expected   = flat;
            expected.width  = flat.width >> level;
            expected.height = flat.height >> level;
            EXPECT_LE(Difference(codec.Decode(file, {.subsampling = level}).value(), {expected}),
                      &codec == &hdp ? 2 : LossOf(codec))
                << "layout " << int(layout) << ", level " << level;
        }
    }
}

// The extension becomes part of the test's name, so it has to consist of letters and digits and to
// differ from the others.
INSTANTIATE_TEST_SUITE_P(, EveryCodec, testing::ValuesIn(allCodecs),
                         [](const auto& test) { return NameOf(*test.param); });

TEST(Writing, DeepChannelsKeepAllTheirBits) {
    const Workshop shop;
    for (const Codec* codec : {&png, &tiff, &hdp})
        for (const Layout layout : {Layout::Grey16, Layout::Bgr48, Layout::Bgr64}) {
            const View view = Noise(layout, 7, 5);
            const File file = Encoded(*codec, {view}, BestQuality(*codec));
            EXPECT_EQ(WordsOf(codec->Decode(file).value().view), WordsOf(view)) << NameOf(*codec);
            EXPECT_EQ(codec->Probe(file).value().bitsPerChannel, 16);
            shop.Put(std::to_string(int(layout)) + "." + NameOf(*codec), file);
        }
    // The file names are layout numbers, so this compares the two files of one layout. AE counts
    // the pixels that differ.
    EXPECT_EQ(shop.Run("compare -metric AE 16.png 16.tif null:"), "0");
}

TEST(Writing, CompressionsAreThoseAskedFor) {
    const Workshop shop;
    const Picture  photo{In(Layout::Bgr24, Photograph(160, 120))};
    for (const auto& [code, name] :
         {std::pair(LibTiff::Uncompressed, "None"), {LibTiff::Lzw, "LZW"}, {LibTiff::PackBits, "PackBits"}}) {
        shop.Put("a.tif", Encoded(tiff, photo, {.compression = code}));
        EXPECT_THAT(shop.Run("tiffinfo a.tif"), HasSubstr(std::string("Compression Scheme: ") + name));
        EXPECT_EQ(Difference({shop.See("a.tif", photo.view)}, photo), 0);
    }
    EXPECT_FALSE(tiff.Encode(photo, {.compression = 12345}));

    shop.Put("a.jpg", Encoded(jpeg, photo, {.compression = 71}));
    EXPECT_EQ(shop.Run("identify -format %Q a.jpg"), "71");

    // The number means something else to each codec: a scheme for TIFF, a quality for JPEG, an
    // effort for PNG, where 0 leaves the pixels unpacked, and for HD Photo a loss that grows with
    // it.
    const auto size = [&](const Codec& codec, int compression) {
        return Encoded(codec, photo, {.compression = compression}).size();
    };
    EXPECT_GT(size(png, 0), 160u * 120 * 3);
    EXPECT_LT(size(png, 9), size(png, 1));
    EXPECT_LT(size(hdp, 30), size(hdp, 0));
    EXPECT_LT(size(hdp, 80), size(hdp, 30) / 3);
    EXPECT_LT(MeanSquaredError(hdp.Decode(Encoded(hdp, photo)).value().view, photo.view), 20);
}

// HD Photo has numbers of its own, whose bits say: turn right, then mirror left and right, top and bottom.
TEST(Writing, EveryOrientationMeansTheSameInEveryFormat) {
    const Workshop               shop;
    const Picture                picture{Noise(Layout::Bgr24, 35, 20)};
    std::vector<Workshop::Sight> sights;
    for (int number = 1; number <= 8; ++number) {
        const std::string name = std::to_string(number);
        for (const Codec* codec : {&png, &jpeg, &tiff, &hdp}) {
            ExportOptions options = BestQuality(*codec);
            options.rotation      = Orientation(number);
            const File file       = Encoded(*codec, picture, options);
            EXPECT_EQ(codec->Probe(file).value().rotation, options.rotation);
            EXPECT_LE(Difference(codec->Decode(file).value(), picture), LossOf(*codec));
            shop.Put(name + "." + NameOf(*codec), file);
        }
        const File tagged = shop.Get(name + ".wdp");
        // The directory entry that holds the orientation: tag, type and a count of one, low bytes
        // first. The byte behind it is the number itself.
        const BYTE tag[]  = {0x02, 0xBC, 4, 0, 1, 0, 0, 0};
        const int  turn   = *std::ranges::search(tagged, tag).end();
        sights.push_back({name + ".tif -auto-orient", picture.view});
        // 1.tif is upright, so turning it as the bits say must look the same as the file of this
        // number turned by its own TIFF tag. Sights therefore come in pairs, and the loop below
        // steps by two.
        sights.push_back({std::string("1.tif") + (turn & 4 ? " -rotate 90" : "") +
                              (turn & 2 ? " -flop" : "") + (turn & 1 ? " -flip" : ""),
                          picture.view});
    }
    const std::vector<View> seen = shop.SeeAll(sights);
    for (size_t i = 0; i < seen.size(); i += 2)
        EXPECT_EQ(Difference({seen[i]}, {seen[i + 1]}), 0) << sights[i].name;
    EXPECT_EQ(
        shop.Run("/usr/bin/python3 -c \"from PIL import Image; print(Image.open('7.png').getexif()[274])\""),
        "7\n");
}

TEST(Writing, IndicesBeyondAShortPaletteStillMakeAValidFile) {
    const Workshop shop;
    // Index 9 needs ten entries, though the palette given has two; PNG forbids indices beyond the
    // palette.
    shop.Put("a.png", Encoded(png, {test::Picture(Layout::Pal8, {0, 1, 9}, 1, PaletteOf({0xFF, 0xFF00}))}));
    EXPECT_THAT(shop.Run("pngcheck -v a.png"), HasSubstr("10 palette entries"));
}

TEST(Writing, WhatAFormatCannotMeasureIsRefused) {
    // Both formats store a side in 16 bits, which end at 65535.
    for (const Codec* codec : {&jpeg, &gif})
        EXPECT_FALSE(codec->Encode({Blank(Layout::Grey8, 70000, 1)}));
    for (const Codec* codec : allCodecs)
        EXPECT_FALSE(codec->Encode({}));
}

} // namespace
} // namespace TovixIMG
