/*
 * Checks two layers above the codecs: the ImportOptions, which steer the layout and size that
 * Decode gives, and the fronts such as LibPNG and LibTiff, which move pictures between CBitmap
 * objects and files in memory or on disk. Many pictures are encoded first and then read back, so
 * that writer and reader are tried together; Workshop supplies a directory and outside programs
 * where a file must come from others or be seen by them.
 */
#include "TovixGDI/Bitmaps.h"
#include "tests/codecs/Tools.h"

// Import options, and the fronts between bitmaps and files

namespace TovixIMG {
namespace {

using namespace TovixGDI;

TEST(ImportOptions, ChooseTheLayout) {
    Picture       indexed{Noise(Layout::Pal4, 6, 4)}, keyed{Noise(Layout::Bgr24, 6, 4)};
    // plain is copied before indexed gets its transparent index, so it stays without one.
    const Picture plain = indexed, deep{Noise(Layout::Bgr64, 6, 4)}, grey{Noise(Layout::Grey16, 6, 4)};
    indexed.view.transparentIndex = 2;
    keyed.keyColour               = ColoursOf(keyed.view)[1] & 0xFFFFFF;

    // Dropping the palette gives 24 bits, or 32 where an index is transparent. makeOpaque leaves
    // the layout alone, and forceAlpha does not add alpha to the grey picture.
    const struct {
        Picture       picture;
        ImportOptions options;
        Layout        layout;
    } cases[] = {{plain, {.keepPalette = false}, Layout::Bgr24},
                 {plain, {.forceAlpha = true}, Layout::Bgr32},
                 {indexed, {.keepPalette = false}, Layout::Bgr32},
                 {indexed, {.makeOpaque = true}, Layout::Pal4},
                 {keyed, {.forceAlpha = true}, Layout::Bgr32},
                 {keyed, {.makeOpaque = true}, Layout::Bgr24},
                 {deep, {.allow16Bits = false}, Layout::Bgr32},
                 {deep, {.makeOpaque = true}, Layout::Bgr64},
                 {grey, {.allow16Bits = false, .forceAlpha = true}, Layout::Grey8}};
    for (const auto& [picture, options, layout] : cases) {
        const Picture read = png.Decode(Encoded(png, picture), options).value();
        EXPECT_EQ(read.view.layout, layout);
        EXPECT_EQ(Difference(read, options.makeOpaque ? Picture{Opaque(picture.view)} : picture), 0)
            << int(layout);
    }
}

TEST(ImportOptions, HiddenColoursDoNotBleedIntoAReduction) {
    const Picture keyed{test::Picture(Layout::Bgr24, {0xFF00FF, 0x204060, 0xFF00FF, 0x406080}, 2), 0xFF00FF};
    // Only the two visible pixels are averaged: 0x20 and 0x40 give 0x30, likewise 0x50 and 0x70,
    // and alpha is half, 0x80. The magenta of the key would otherwise tint the result.
    EXPECT_EQ(WordsOf(png.Decode(Encoded(png, keyed), {.subsampling = 1}).value().view), Words{0x80305070});

    // The four greys are 0, 85, 170 and 255. Indices adding up to 2 average 170 / 4 = 42.5, so 43;
    // those adding up to 6 give 510 / 4 = 127.5, so 128.
    const View indices = test::Picture(Layout::Pal2, {0, 0, 1, 1, 0, 2, 1, 3}, 2);
    EXPECT_EQ(WordsOf(png.Decode(Encoded(png, {indices}), {.subsampling = 1}).value().view),
              (Words{43, 128})); // greys, and no longer indices of these four
}

TEST(Fronts, FillBitmapsOfEveryClass) {
    const auto expectLoads = [](CBitmap&& bitmap, Layout layout) {
        const Picture picture{Noise(layout, 9, 5), {}, 200, 100};
        const File    file = Encoded(tiff, picture);
        ASSERT_TRUE(LibTiff::Load(file.data(), file.size(), &bitmap));
        EXPECT_EQ(bitmap.GetIteratorType(), layout);
        EXPECT_EQ(Difference(PictureOf(bitmap), picture), 0) << int(layout);
        EXPECT_EQ(bitmap.GetYResolution(), 100);
    };
    for (const Layout layout : {Layout::Pal4, Layout::Grey8, Layout::Bgr32, Layout::Bgr64, Layout::Cmyka40})
        expectLoads(CLtBitmap(), layout);
    for (const Layout layout : {Layout::Cmyk32, Layout::Cmyka40})
        expectLoads(CCMYKBitmap(), layout);
    for (const Layout layout : {Layout::Grey8, Layout::Grey16, Layout::GreyA16})
        expectLoads(CMonoBitmap(), layout);

    // This class has no palettes, so it gets the greys.
    const File file = Encoded(png, {test::Picture(Layout::Pal8, {1, 0}, 1, PaletteOf({0x202020, 0x909090}))});
    CMemoryBitmap plain;
    ASSERT_TRUE(LibPNG::Load(file.data(), file.size(), &plain));
    EXPECT_EQ(WordsOf(plain), (Words{0x90, 0x20}));
}

TEST(Fronts, TellTheBitmapWhatIsTransparent) {
    const auto load = [](const Picture& picture) {
        const File file   = Encoded(png, picture);
        const auto bitmap = Kernel::MakePtr<CLtBitmap>();
        EXPECT_TRUE(LibPNG::Load(file.data(), file.size(), bitmap.get()));
        return bitmap;
    };
    COLORREF key = 0;
    EXPECT_TRUE(load({Noise(Layout::Bgr24, 2, 2), RGB(1, 2, 3)})->GetTransparencyColour(key));
    EXPECT_EQ(key, RGB(1, 2, 3));
    // Having alpha is not enough: where it is 255 throughout, the bitmap counts as opaque.
    EXPECT_TRUE(load({Blank(Layout::Bgr32, 2, 2)})->IsTransparent());
    EXPECT_FALSE(load({Opaque(Blank(Layout::Bgr32, 2, 2))})->IsTransparent());
}

TEST(Fronts, NamedFilesAreWholeOrAbsent) {
    const Workshop shop;
    CLtBitmap      original(30, 20, 24, Kernel::ColourOrder::Bgr), empty, read;
    Kernel::CopyPixels(original, Photograph(30, 20));
    ASSERT_TRUE(LibPNG::Save(&original, shop.Name("a.png")));
    // Both failures must leave a.png as it was and no half-written file beside it, which the
    // listing and the comparison below show.
    EXPECT_FALSE(LibPNG::Save(&empty, shop.Name("a.png")));
    EXPECT_FALSE(LibPNG::Save(&original, shop.Name("nowhere/a.png")));
    EXPECT_EQ(shop.Run("ls -A"), "a.png\n");

    Info info;
    ASSERT_TRUE(LibPNG::GetInfo(shop.Name("a.png"), info));
    EXPECT_EQ(std::tuple(info.width, info.height, info.bitsPerPixel), std::tuple(30, 20, 24));
    ASSERT_TRUE(LibPNG::Load(shop.Name("a.png"), &read));
    EXPECT_TRUE(read == original);

    // A picture cut off at 60 bytes, a pipe without a writer, which would block a plain open, and
    // an empty file.
    shop.Run("head -c 60 a.png > cut.png && mkfifo pipe && touch nothing");
    for (const char* name : {"cut.png", "pipe", "nothing", "absent", "."}) {
        EXPECT_FALSE(LibPNG::Load(shop.Name(name), &empty)) << name;
        EXPECT_FALSE(empty.IsValid());
    }
    EXPECT_FALSE(LibJPEG::Load(shop.Name("a.png"), &empty));
}

TEST(Fronts, AnyPictureBecomesAFax) {
    const Workshop shop;
    CLtBitmap      bitmap(4, 1, 32, Kernel::ColourOrder::Bgr);
    // Dark blue and the grey 0x70 turn black, the light yellow white; the clear pixel turns white,
    // not the black it hides.
    SetWords(bitmap, {0xFF000060, 0xFFE0E040, 0x00000000, 0xFF707070});
    ASSERT_TRUE(LibTiff::SaveCCITT(&bitmap, shop.Name("a.tif")));
    EXPECT_THAT(shop.Run("tiffinfo a.tif"), HasSubstr("CCITT Group 4"));
    EXPECT_EQ(WordsOf(shop.See("a.tif", bitmap)), (Words{0xFF000000, 0xFFFFFFFF, 0xFFFFFFFF, 0xFF000000}));
}

TEST(Fronts, AnAnimationFillsAList) {
    const Workshop shop;
    shop.Run("convert -size 8x6 xc:red xc:blue a.gif");
    Bitmaps frames{Kernel::MakePtr<CLtBitmap>()};
    ASSERT_TRUE(LibGif::Load(shop.Name("a.gif"), frames, {.subsampling = 1}));
    ASSERT_EQ(frames.size(), 2u);
    EXPECT_TRUE(dynamic_cast<CLtBitmap*>(frames[1].get()));
    // Halved, 8 x 6 becomes 4 x 3, so 12 pixels; blue sits just below alpha, since red is lowest.
    EXPECT_EQ(ColoursOf(*frames[1]), std::vector<DWORD>(12, 0xFFFF0000));
}

} // namespace
} // namespace TovixIMG
