/*
 * Builds tiny bitmaps from literal pixel words, applies an operation and compares what comes out
 * with values that can be worked out by hand. WordsOf gives the stored pixels in picture order,
 * top row first, whichever row memory starts with; ColoursOf gives their look, with alpha in the
 * top byte and red in the lowest. Many of the tests follow transparency, which may sit in a key
 * colour, a palette entry, a separate plane or the pixels themselves, and must survive copies from
 * one form to another.
 */
#include "platform/geometry/Point.h"
#include "tests/bitmaps/Samples.h"

#include <zlib.h>

#include <thread>

// CBitmap's own operations, and the bitmaps that live in plain memory

namespace TovixGDI {
namespace {

TEST(Bitmap, ClearsWriteTheBytesOfTheWordAsTheyStand) {
    const struct {
        int            depth;
        CBitmap::Order order;
        DWORD          colour;
        bool           transparent;
        // Grey takes the low byte and 24 bits drop the top one. An opaque clear sets alpha to FF
        // in 32-bit Bgr and 40-bit Cmyk, a transparent one to 0, while 32-bit Cmyk keeps all four
        // bytes as ink. At 48 bits each byte is doubled, 0x33 to 0x3333.
        uint64_t       pixel;
    } cases[] = {{8, Grey, 0x336699, false, 0x99},          {24, Bgr, 0x77336699, false, 0x336699},
                 {24, Rgb, 0x808080, false, 0x808080},      {32, Bgr, 0x336699, false, 0xFF336699},
                 {32, Bgr, 0xFF336699, true, 0x00336699},   {32, Cmyk, 0xF1020304, true, 0xF1020304},
                 {40, Cmyk, 0, false, 0xFF00000000},        {40, Cmyk, 0xF1020304, true, 0xF1020304},
                 {48, Bgr, 0x336699, false, 0x333366669999}};
    for (const auto& [depth, order, colour, transparent, pixel] : cases) {
        CMemoryBitmap bitmap;
        ASSERT_TRUE(bitmap.Create(3, 2, depth, order));
        bitmap.SetClipRect(CRect(1, 0, 3, 2));
        // The clip leaves columns 1 and 2. The first rectangle misses them, so nothing is done and
        // the call says so; the second shares column 1 with them, the one that changes.
        const CRect outside(0, 0, 1, 2), left(0, 0, 2, 2);
        EXPECT_FALSE(bitmap.ClearBitmapBits(&outside, colour, transparent));
        EXPECT_TRUE(bitmap.ClearBitmapBits(&left, colour, transparent));
        EXPECT_THAT(WordsOf(bitmap), ElementsAre(0, pixel, 0, 0, pixel, 0)) << depth;
    }
}

TEST(Bitmap, FullBlackInkSurvivesAClear) {
    CCMYKBitmap inks(1, 1, 32);
    // The top byte is black ink here, not opacity, so it must not be masked off as it is for Bgr.
    inks.Clear(0xFF000000);
    EXPECT_EQ(inks.GetColAtPixel(5, -5), 0xFF000000);
}

TEST(Bitmap, ScrollsInThePictureWhicheverRowComesFirst) {
    for (const auto origin : {Top, Bottom}) {
        const auto bitmap = MakeLt(3, 3, 24, {1, 2, 3, 4, 5, 6, 7, 8, 9}, Bgr, origin);
        EXPECT_FALSE(bitmap->ScrollBitmapBits(0, 0));
        EXPECT_FALSE(bitmap->ScrollBitmapBits(3, 0));
        // Cells that nothing moves into keep their old value: the rows become 1 2 3, 4 1 2 and 7 4
        // 5. Both row orders must agree, although the safe direction for the overlapping copy
        // differs between them.
        EXPECT_TRUE(bitmap->ScrollBitmapBits(1, 1));
        EXPECT_THAT(WordsOf(*bitmap), ElementsAre(1, 2, 3, 4, 1, 2, 7, 4, 5));
        EXPECT_TRUE(bitmap->ScrollBitmapBits(-1, -1));
        EXPECT_THAT(WordsOf(*bitmap), ElementsAre(1, 2, 3, 4, 5, 2, 7, 4, 5));
    }
}

TEST(Bitmap, CopiesBitsBetweenRowOrdersAndPalettes) {
    const auto from = MakeLt(3, 2, 4, {1, 2, 3, 4, 5, 6}, Bgr, Bottom);
    const auto to   = MakeIndexed(2, 2, 4, {0xFF, 0xFF00}, {0, 0, 0, 0});
    // Indices are copied as numbers, without matching the palettes. The right two columns of 1 2 3
    // / 4 5 6 are 2 3 / 5 6.
    EXPECT_TRUE(to->CopyBitsFrom(from.get(), CRect(1, 0, 3, 2)));
    EXPECT_THAT(WordsOf(*to), ElementsAre(2, 3, 5, 6));
    // With two rectangles the first is the target. It is cut to the single pixel (1, 1), which
    // receives the source's top left pixel, 1.
    EXPECT_TRUE(to->CopyBitsFrom(from.get(), CRect(1, 1, 9, 9), CRect(0, 0, 3, 2)));
    EXPECT_THAT(WordsOf(*to), ElementsAre(2, 3, 5, 1));
    // Without a target rectangle the part must fit, and 3 columns do not fit into 2; the next call
    // fails on the differing depth.
    EXPECT_FALSE(to->CopyBitsFrom(from.get(), CRect(0, 0, 3, 2)));
    EXPECT_FALSE(to->CopyBitsFrom(MakeLt(2, 2, 8, {1, 2, 3, 4}).get()));
}

TEST(Bitmap, ChecksumIsZlibsOverShapeAndPixelsWithoutPadding) {
    const auto    bitmap  = MakeLt(1, 2, 24, {0x030201, 0x060504});
    const auto    clone   = bitmap->Clone();
    // Width, height, depth, colour order and row order, then the rectangle of the whole picture;
    // the checksum runs over these before the pixels.
    const int32_t shape[] = {1, 2, 24, Bgr, Top, 0, 0, 1, 2};
    const BYTE    rows[]  = {1, 2, 3, 4, 5, 6};
    // A row of three bytes is padded to four, so byte 3 belongs to no pixel and must change
    // neither checksum nor equality.
    bitmap->GetBits()[3]  = 0x55;
    EXPECT_EQ(bitmap->GetChecksum(),
              DWORD(~crc32(crc32(0, reinterpret_cast<const BYTE*>(shape), sizeof shape), rows, sizeof rows)));
    EXPECT_TRUE(*bitmap == *clone);
    // Equality covers more than pixels: a different container format is enough to make two bitmaps
    // unequal.
    clone->SetContainerFormat(ContainerFormat::Gif);
    EXPECT_FALSE(*bitmap == *clone);
}

TEST(Bitmap, GreyRamps) {
    RGBQUAD table[16];
    CBitmap::GetGrayscalePalette(table, 16);
    // Sixteen greys lie 255 / 15 = 17 apart, so entry 2 is 34.
    EXPECT_EQ(TovixPixels::ToColour(table[2]), RGB(34, 34, 34));
    CBitmap::GetInverseGrayscalePalette(table, 3);
    // The middle of three is 127.5, cut to 127.
    EXPECT_THAT((std::vector{table[0].rgbRed, table[1].rgbRed, table[2].rgbRed}), ElementsAre(255, 127, 0));
    EXPECT_TRUE(MakeLt(1, 1, 4, {0})->IsGrayscalePalette());
    EXPECT_FALSE(MakeIndexed(1, 1, 4, {0, 0x010000}, {0})->IsGrayscalePalette());
}

TEST(Bitmap, LuminanceWeighsByColourInEveryOrder) {
    const struct {
        int            depth;
        CBitmap::Order order;
        // Pure red in each layout. For inks that is full magenta and yellow without cyan or black;
        // at 48 bits the low bytes 12, 34 and 56 must not sway the result.
        uint64_t       red;
    } cases[] = {
        {24, Bgr, 0xFF0000},    {24, Rgb, 0x0000FF},    {32, Bgr, 0x12FF0000}, {48, Bgr, 0xFF1200340056},
        {32, Cmyk, 0x00FFFF00}, {32, Kymc, 0x00FFFF00}, {8, Grey, 76}};
    for (const auto& [depth, order, red] : cases) {
        const auto bitmap = MakeLt(1, 1, depth, {red}, order);
        EXPECT_THAT(WordsOf(*bitmap->CreateLuminanceBitmap(false)), ElementsAre(76)) << depth << " " << order;
        // The argument inverts the result: 255 - 76 = 179.
        EXPECT_THAT(WordsOf(*bitmap->CreateLuminanceBitmap(true)), ElementsAre(179));
    }
    // Full cyan leaves green and blue, about 178.5 of 255, which is cut to 178 and so is one less
    // than the inverted red.
    EXPECT_THAT(WordsOf(*MakeLt(1, 1, 32, {0xFF}, Cmyk)->CreateLuminanceBitmap(false)), ElementsAre(178));
    EXPECT_FALSE(MakeLt(1, 1, 16, {0})->CreateLuminanceBitmap(false));
}

TEST(Bitmap, ChannelsGoOutAndIn) {
    const auto bitmap = MakeLt(2, 1, 48, {0x333322221111, 0x666655554444});
    const auto green  = bitmap->GetChannel(1);
    EXPECT_EQ(green->GetIteratorType(), Layout::Grey16);
    // Channel 0 is the lowest word. Putting channel 1 into channel 2 turns 3333 2222 1111 into
    // 2222 2222 1111 with all 16 bits kept.
    bitmap->SetChannel(2, green.get());
    EXPECT_THAT(WordsOf(*bitmap), ElementsAre(0x222222221111, 0x555555554444));
    EXPECT_FALSE(bitmap->GetChannel(3));
    EXPECT_FALSE(bitmap->GetChannel(-1));
}

TEST(MemoryBitmap, TakesAnyBitmapBlueFirstAndTopRowFirst) {
    CMemoryBitmapAlpha bitmap;
    ASSERT_TRUE(bitmap.CreateFromBaseBitmap(MakeLt(1, 2, 24, {0x010203, 0x040506}, Rgb, Bottom).get()));
    // Rows follow each other without padding in this class, so two rows of one pixel take 6 bytes,
    // not 8.
    EXPECT_THAT(std::vector(bitmap.GetBits(), bitmap.GetBits() + bitmap.GetDataSize()),
                ElementsAre(1, 2, 3, 4, 5, 6));

    bitmap.SetClipRect(CRect(0, 1, 1, 2));
    // The pointer follows the clip rectangle: its top left pixel is in row 1, whose first byte is
    // 4.
    EXPECT_EQ(*bitmap.GetBitmapBitsPtr(), 4);
    bitmap.SetTransparent(true);
    bitmap.Initialise();
    EXPECT_FALSE(bitmap.GetBits() || bitmap.RawGetAlpha());
}

TEST(MemoryBitmap, TurnsGreyAndInverts) {
    const auto    source = MakeLt(2, 1, 24, {0x404040, 0xFFFFFF});
    CMemoryBitmap grey;
    ASSERT_TRUE(grey.ConvertToGrayScale(source.get(), 0, 0, true));
    EXPECT_EQ(grey.GetColourOrder(), Bgr);
    // Grey and then inverted: 255 - 0x40 = 0xBF, and white becomes 0.
    EXPECT_THAT(WordsOf(grey), ElementsAre(0xBF, 0));

    CMemoryBitmap packed(3, 1, 1, Bgr);
    ASSERT_TRUE(packed.ConvertToGrayScale(source.get(), 0, 0, true));
    // The source is only two pixels wide; the third pixel, which it does not reach, ends as 1, as
    // an inverted zero would.
    EXPECT_THAT(WordsOf(packed), ElementsAre(1, 0, 1));
}

TEST(MemoryBitmapAlpha, ThePlaneComesAndGoes) {
    CMemoryBitmapAlpha bitmap;
    ASSERT_TRUE(bitmap.Create(2, 1, 24, Bgr));
    const auto without = bitmap.Clone();
    // With false the getter only looks and makes no plane.
    EXPECT_FALSE(bitmap.GetAlpha(false));

    bitmap.SetTransparent(true);
    EXPECT_THAT(WordsOf(*bitmap.GetAlpha()), ElementsAre(255, 255));
    // A plane that is opaque throughout still counts as a difference, in equality and in the
    // checksum.
    EXPECT_FALSE(bitmap == *without);
    EXPECT_NE(bitmap.GetChecksum(), without->GetChecksum());

    ASSERT_TRUE(bitmap.SetAlpha(MakeLt(2, 1, 24, {0x101010, 0x808080}).get()));
    EXPECT_EQ(bitmap.GetAlphaAtPixel(1, 0), 0x80);

    const auto shared = MakePtr<CMemoryBitmap>(2, 1, 8, Grey);
    ASSERT_TRUE(bitmap.SetAlpha(shared.get()));
    // An 8-bit grey bitmap of the right size is taken as the plane itself, not copied, so the
    // caller and the bitmap then share it.
    EXPECT_EQ(bitmap.GetAlpha(), shared.get());

    ASSERT_TRUE(bitmap.Create(9, 9, 24, Bgr));
    EXPECT_FALSE(bitmap.IsTransparent()) << "a plane that no longer covers the pixels";
}

TEST(MemoryBitmapAlpha, ColoursThatCannotBeSeenDoNotBleedWhenResized) {
    CMemoryBitmapAlpha bitmap;
    ASSERT_TRUE(bitmap.Create(2, 1, 24, Bgr));
    SetWords(bitmap, {0xFF0000, 0x0000FF});
    SetWords(*bitmap.GetAlpha(true), {200, 0});
    ASSERT_TRUE(bitmap.Resize(1, 1, ResampleOption::Smooth));
    // Alpha is the mean of 200 and 0, 100 or 0x64. Colour is weighted by alpha, so the hidden blue
    // adds nothing and the red stays full; a plain mean would give purple.
    EXPECT_THAT(ColoursOf(bitmap), ElementsAre(0x640000FF));
}

TEST(MemoryBitmapAlphaThreads, AllWhoAskAtOnceGetTheSamePlane) {
    CMemoryBitmapAlpha bitmap;
    ASSERT_TRUE(bitmap.Create(300, 300, 24, Bgr));
    std::vector<CBitmap*> planes(4);
    {
        // Leaving this block joins the threads, so the pointers are complete when they are
        // compared. Each thread writes an element of its own.
        std::vector<std::jthread> threads;
        for (CBitmap*& plane : planes)
            threads.emplace_back([&] { plane = bitmap.GetAlpha(true); });
    }
    EXPECT_THAT(planes, testing::Each(bitmap.RawGetAlpha()));
}

TEST(MonoBitmap, Resolutions) {
    // The plain getter cuts off the fraction. The safe one rounds, with halves going to the even
    // number (150.5 to 150, 151.5 to 152), and gives 96 for zero, negative values and NaN.
    const std::tuple<float, int, int> cases[] = {{0, 0, 96},         {-3, -3, 96},       {NAN, 0, 96},
                                                 {150.5f, 150, 150}, {151.5f, 151, 152}, {150.9f, 150, 151}};
    for (const auto& [stored, plain, safe] : cases) {
        CMonoBitmap bitmap;
        bitmap.SetXResolution(stored);
        EXPECT_EQ(bitmap.GetXResolution(), plain);
        EXPECT_EQ(bitmap.GetSafeXResolution(), safe);
    }
}

TEST(MonoBitmap, CopiesAnyBitmapAsGreys) {
    // The greys are not weighted as in a luminance bitmap, which would give about 0x1D for
    // 0x102030. Sixteen bits keep their high byte, and an index is looked up in its palette, where
    // entry 0 is white.
    const std::pair<CPtr<CBitmap>, uint64_t> cases[] = {{MakeLt(1, 1, 32, {0xFF102030}), 0x20},
                                                        {MakeLt(1, 1, 32, {0xA0102030}, Rgb), 0x40},
                                                        {MakeLt(1, 1, 16, {0x80FF}, Grey), 0x80},
                                                        {MakeIndexed(1, 1, 1, {0xFFFFFF, 0}, {0}), 255}};
    for (const auto& [source, level] : cases)
        EXPECT_THAT(WordsOf(CMonoBitmap(source.get())), ElementsAre(level));
    EXPECT_THAT(WordsOf(CMonoBitmap(MakeLt(1, 2, 8, {1, 2}, Grey, Bottom).get())), ElementsAre(1, 2));
}

TEST(MonoBitmap, ItsAlphaIsItsTransparentColour) {
    CMonoBitmap bitmap(3, 1, 8, Grey);
    SetWords(bitmap, {7, 8, 7});
    EXPECT_FALSE(bitmap.GetAlpha());
    bitmap.SetTransparentColour(RGB(7, 7, 7));
    // The plane is worked out from the key: pixels equal to 7 get 0, the others 255.
    EXPECT_THAT(WordsOf(*bitmap.GetAlpha()), ElementsAre(0, 255, 0));
    EXPECT_EQ(bitmap.GetAlphaAtPixel(1, 0), 255);
    EXPECT_TRUE(CMonoBitmap(bitmap).IsTransparent());
}

TEST(MonoBitmap, CopiesByAnyClassKeepItsHolesGreysAndResolution) {
    const auto keyed = MakePtr<CMonoBitmap>(2, 1, 8, Grey), faded = MakePtr<CMonoBitmap>(2, 1, 16, GreyAlpha);
    SetWords(*keyed, {7, 9});
    keyed->SetTransparentColour(RGB(7, 7, 7));
    // Here the high byte is alpha and the low byte is grey: a clear 7 and a half-clear 9, the
    // first looking like the keyed pixel.
    SetWords(*faded, {0x0007, 0x8009});
    for (const auto& source : {keyed, faded}) {
        source->SetResolution(200.5f, 100.f);
        const auto seen = ColoursOf(*source);
        for (const CPtr<CBitmap>& copy : {source->CreateInstance(), CPtr<CBitmap>(MakePtr<CLtBitmap>()),
                                          CPtr<CBitmap>(source->Clone())}) {
            // The clone arrives filled; the other two are empty, so their width of 0 sends them on
            // to be filled here.
            ASSERT_TRUE(copy->Width() || copy->CreateFromBaseBitmap(source.get()));
            EXPECT_TRUE(copy->IsTransparent());
            EXPECT_EQ(ColoursOf(*copy), seen);
            // Grey bitmaps keep the fraction of 200.5; the other classes may hold whole numbers.
            EXPECT_NEAR(copy->GetDotsPerInch().cx, 200.5, copy->IsMono() ? 0 : 0.5);
        }
    }

    // An entry that is clear may be as light as another.
    const auto indexed = MakeIndexed(2, 1, 8, {RGB(9, 9, 9), RGB(9, 9, 9)}, {0, 1});
    // Both entries have the same colour, so a key by colour or grey level would clear both pixels.
    // Just the second may become clear.
    indexed->SetTransparentColour(PALETTEINDEX(1));
    CMonoBitmap greys;
    ASSERT_TRUE(greys.CreateFromBaseBitmap(indexed.get()));
    EXPECT_EQ(greys.GetBitsPerPixel(), 8);
    EXPECT_EQ(ColoursOf(greys)[0], 0xFF090909);
    EXPECT_EQ(ColoursOf(greys)[1] >> 24, 0u);

    // Colours stay colours.
    const auto red = MakeLt(2, 1, 24, {0xFF0000, 0x00FF00});
    red->SetTransparentColour(RGB(0, 255, 0));
    for (const CPtr<CBitmap>& copy :
         {CPtr<CBitmap>(MakePtr<CMonoBitmap>()), CPtr<CBitmap>(MakePtr<CCMYKBitmap>())}) {
        ASSERT_TRUE(copy->CreateFromBaseBitmap(red.get()));
        EXPECT_EQ(ColoursOf(*copy)[0], 0xFF0000FF);
        EXPECT_EQ(ColoursOf(*copy)[1] >> 24, 0u);
    }
    const auto redEntry = MakeIndexed(2, 1, 8, {RGB(255, 0, 0), 0}, {0, 1});
    redEntry->SetTransparentColour(PALETTEINDEX(1));
    CCMYKBitmap ofEntries;
    ASSERT_TRUE(ofEntries.CreateFromBaseBitmap(redEntry.get()));
    EXPECT_EQ(ColoursOf(ofEntries)[0], ColoursOf(*redEntry)[0]);

    CMemoryBitmapAlpha planar;
    ASSERT_TRUE(planar.CreateFromBaseBitmap(red.get()));
    EXPECT_EQ(planar.GetBitsPerPixel(), 24);
    planar.SetTransparent(true);
    // The plane starts from the key that came along with the copy, not as opaque throughout.
    EXPECT_THAT(WordsOf(*planar.GetAlpha()), ElementsAre(255, 0));
}

TEST(MonoBitmap, AnAlphaThatItIsGivenReachesEveryCopy) {
    for (const auto& [depth, level] : {std::pair(8, 0x40), {16, 0x4040}}) {
        CMonoBitmap bitmap(2, 1, depth, Grey);
        SetWords(bitmap, Words(2, level));
        ASSERT_TRUE(bitmap.SetAlpha(MakeLt(2, 1, 8, {0, 0x80}, Grey).get()));
        CLtBitmap   colours;
        CMonoBitmap turned(bitmap);
        // A right turn puts the left pixel on top, so the clear one is still first and the
        // half-clear one last, as the checks below need.
        ASSERT_TRUE(colours.CreateFromBaseBitmap(&bitmap) && turned.RotateRight90());
        for (const CPtr<CBitmap>& copy :
             {CPtr<CBitmap>(bitmap.Clone()), CPtr<CBitmap>(colours.Clone()),
              CPtr<CBitmap>(bitmap.CreateResizedClone(4, 2, ResampleOption::Nearest)),
              CPtr<CBitmap>(turned.Clone())}) {
            EXPECT_TRUE(copy->IsTransparent());
            const auto seen = ColoursOf(*copy);
            EXPECT_EQ(seen.front() >> 24, 0u);
            EXPECT_EQ(seen.back(), 0x80404040u);
        }
        bitmap.SetAlpha(nullptr);
        EXPECT_THAT(ColoursOf(bitmap), ElementsAre(0xFF404040, 0xFF404040));
    }
}

TEST(CMYKBitmap, AlphaGoesIntoThePixels) {
    CCMYKBitmap bitmap(2, 1, 32);
    SetWords(bitmap, {0x04030201, 0x08070605});
    BYTE bytes[10];
    EXPECT_EQ(bitmap.GetAsCMYKA(bytes), 10u);
    EXPECT_THAT(bytes, ElementsAre(1, 2, 3, 4, 255, 5, 6, 7, 8, 255));

    ASSERT_TRUE(bitmap.SetAlpha(MakeLt(2, 1, 8, {0x10, 0x20}).get()));
    // Setting an alpha widens the pixels from 32 to 40 bits, with alpha above black. Switching
    // transparency off afterwards must give the same bitmap as opaque CMYKA bytes do.
    EXPECT_THAT(WordsOf(bitmap), ElementsAre(0x1004030201, 0x2008070605));
    bitmap.SetTransparent(false);
    CCMYKBitmap opaque;
    ASSERT_TRUE(opaque.CreateFromCMYKA(2, 1, bytes));
    EXPECT_TRUE(bitmap == opaque);

    // Reaches beyond the bitmap and is cut to its second pixel.
    const CRect right(1, 0, 5, 5);
    EXPECT_TRUE(bitmap.Clear(agg::cmyka8{0, 0, 0, 255, 9}, &right));
    EXPECT_THAT(WordsOf(bitmap), ElementsAre(0xFF04030201, 0x09FF000000));
}

TEST(CMYKBitmapHostile, IndicesBeyondThePaletteGetNoInk) {
    const std::vector<BYTE> palette = {0, 0, 0, 0, 1, 2, 3, 4, 5, 6, 7, 8};
    CCMYKBitmap             bitmap;
    ASSERT_TRUE(bitmap.CreateFromPalette(MakeLt(3, 1, 4, {2, 1, 15}).get(), palette.data(), 3));
    // Entries are four bytes each: index 2 reads 5 6 7 8. Index 15 lies past the three entries and
    // must give 0 instead of reading on.
    EXPECT_THAT(WordsOf(bitmap), ElementsAre(0x08070605, 0x04030201, 0));
    EXPECT_FALSE(bitmap.CreateFromPalette(MakeLt(1, 1, 24, {0}).get(), palette.data(), 3));
}

TEST(MonoBitmap, ACloneKnowsTheFormatThatItCameFrom) {
    CMonoBitmap bitmap(4, 4, 8, Kernel::ColourOrder::Grey);
    bitmap.SetContainerFormat(ContainerFormat::Png);
    EXPECT_EQ(bitmap.Clone()->GetContainerFormat(), ContainerFormat::Png);
}

TEST(CMYKBitmap, AResizedCloneKeepsItsSizeOnPaper) {
    CCMYKBitmap bitmap(100, 10, 32);
    bitmap.SetResolution(300, 300);
    const auto clone = bitmap.CreateResizedClone(50, 20, ResampleOption::Smooth);
    // Half the columns at half the resolution, and twice the rows at twice, cover the same paper:
    // 100 / 300 = 50 / 150 and 10 / 300 = 20 / 600.
    EXPECT_EQ(CSize(clone->GetXResolution(), clone->GetYResolution()), CSize(150, 600));
    EXPECT_TRUE(bitmap.CheckOriginalRequired());
    bitmap.SetContainerFormat(ContainerFormat::Psd);
    EXPECT_FALSE(bitmap.CheckOriginalRequired());
}

} // namespace
} // namespace TovixGDI
