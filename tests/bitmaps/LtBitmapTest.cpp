/*
 * Tests the main bitmap class: palettes, transparency by key, by index and by alpha, depth
 * changes, masks, runs, resizing, turning and the ways in and out through handles, packed DIBs and
 * files in memory. Small bitmaps are built from literal pixel words with MakeLt or MakeIndexed,
 * changed by one or two calls, and compared as raw words or as colours. The two forms order their
 * channels differently, so a literal must be read by the helper that it goes with. A good part of
 * the tests guards one promise: clear pixels stay clear and visible ones stay visible, whichever
 * form the transparency takes.
 */
#include "platform/gdi/Objects.h"
#include "platform/objects/RawData.h"
#include "src/bitmaps/Copies.h"
#include "tests/bitmaps/Samples.h"
#include "tests/support/Pictures.h"

#include <thread>

namespace TovixGDI {
namespace {

// A COLORREF has red in its lowest byte, while a 24-bit or 32-bit word in Bgr order has blue
// there. Red is therefore 0x0000FF here but 0xFF0000 as a pixel word. ColoursOf answers in
// COLORREF order with alpha in the top byte.
constexpr COLORREF Red = RGB(255, 0, 0), Green = RGB(0, 255, 0), Blue = RGB(0, 0, 255), White = 0xFFFFFF;

TEST(LtBitmap, PalettesAtCreation) {
    const RGBQUAD given[16]  = {{1, 2, 3}, {4, 5, 6}, {7, 8, 9}, {9, 9, 9}};
    // Each case is depth, colours offered, colours in use. No count means a full palette, 20
    // colours for 4 bits are cut to 16, and depths above 8 get no palette at all.
    const int     cases[][3] = {{4, 3, 3}, {4, 0, 16}, {4, 20, 16}, {1, 0, 2}, {16, 0, 0}, {24, 3, 0}};
    for (const auto& [depth, count, inUse] : cases) {
        CLtBitmap bitmap;
        ASSERT_TRUE(bitmap.CreateNoFill(2, 2, depth, given, count, Bgr, Top));
        EXPECT_EQ(bitmap.GetPaletteSize(), inUse);
        EXPECT_EQ(bitmap.Clone()->GetPaletteSize(), inUse);
        // RGBQUAD lists blue first, so {4, 5, 6} is RGB(6, 5, 4). The first index past the end
        // must give 0.
        EXPECT_EQ(bitmap.GetPaletteColour(1), inUse ? RGB(6, 5, 4) : 0);
        EXPECT_EQ(bitmap.GetPaletteColour(inUse), 0u);
    }

    CLtBitmap grey;
    EXPECT_EQ(grey.GetBitsPerPixel(), -1);
    ASSERT_TRUE(grey.Create(1, 1, 0, Bgr, Top));
    EXPECT_THAT(WordsOf(grey), ElementsAre(255));
    EXPECT_TRUE(grey.RequiresPalette());
    // The arguments are colours, count and first entry. One entry set anywhere is enough to end
    // the need for a palette.
    EXPECT_TRUE(grey.SetPalette(given, 1, 9));
    EXPECT_FALSE(grey.RequiresPalette());
}

TEST(LtBitmap, APaletteGoesOutToADeviceAndComesBack) {
    const auto source = MakeIndexed(5, 1, 4, {Red, Green, Blue}, {2, 1, 0, 1, 2});
    CLtBitmap  bitmap;
    ASSERT_TRUE(bitmap.CreateToSpec(source.get()) && bitmap.CopyBitsFrom(source.get()));
    // Five pixels of 4 bits need 3 bytes, padded to 4.
    EXPECT_EQ(bitmap.GetBytesPerLine(), 4);
    ASSERT_TRUE(bitmap.SetPalette(source->GetCPalette().get()));
    EXPECT_EQ(ColoursOf(bitmap), ColoursOf(*source));

    ASSERT_TRUE(bitmap.SetPalette(CreateWebsafePalette(4, White, true).get()));
    EXPECT_EQ(bitmap.GetPaletteColour(0), White);
    EXPECT_EQ(bitmap.GetPaletteColour(12), Red);
}

TEST(LtBitmap, IsMadeFromAFileInMemory) {
    const auto source = MakeLt(2, 1, 24, {0x010203, 0x040506});
    const auto file =
        IPictureCodecs::Current().Save(*source, ContainerFormat::Tiff, CLtBitmap::DefaultCompression);
    CLtBitmap bitmap;
    ASSERT_TRUE(bitmap.Create(file, GUID()));
    EXPECT_EQ(ColoursOf(bitmap), ColoursOf(*source));
    EXPECT_EQ(bitmap.GetContainerFormat(), ContainerFormat::Tiff);
    // Six bytes are less than the eight of a TIFF header, so the same data cut short must fail.
    EXPECT_FALSE(bitmap.Create(MakePtr<Kernel::RefRawData>(file->GetData(), 6), ContainerFormat::Tiff));
}

TEST(LtBitmapHostile, PalettesTakeNoMoreThanTheyHold) {
    const auto           bitmap = MakeLt(1, 1, 1, {0});
    std::vector<RGBQUAD> many(300, RGBQUAD{1, 2, 3});
    // A 1-bit palette has entries 0 and 1, so starting at -1 or 2 is refused, as is a negative
    // count. Too many colours are no error: of 300 from entry 1 on, one is taken and the rest
    // ignored.
    EXPECT_FALSE(bitmap->SetPalette(many.data(), 1, -1));
    EXPECT_FALSE(bitmap->SetPalette(many.data(), 1, 2));
    EXPECT_FALSE(bitmap->SetPalette(many.data(), -1, 0));
    EXPECT_TRUE(bitmap->SetPalette(many.data(), 300, 1));
    EXPECT_EQ(bitmap->GetPaletteColour(1), RGB(3, 2, 1));
    bitmap->SetInverseGreyscalePalette();
    EXPECT_EQ(bitmap->GetPaletteColour(0), White);
    EXPECT_EQ(bitmap->GetPaletteColour(1), 0u);
}

TEST(LtBitmap, SupportedDepths) {
    // The depth is changed in place and goes up to the next of 1, 4, 8, 24 and 32. Both 0 and 48,
    // which lie outside that range, end at 24.
    for (auto [depth, supported] : {std::pair(1, 1), {2, 4}, {5, 8}, {16, 24}, {25, 32}, {0, 24}, {48, 24}}) {
        CLtBitmap::UpdateToSupportedBitmapDepth(depth);
        EXPECT_EQ(depth, supported);
    }
}

TEST(LtBitmap, InksWithAlphaArriveAsColoursWithAlpha) {
    CCMYKBitmap inks(2, 1, 40);
    // The top byte is alpha and the one below it black ink. So the first pixel is half clear with
    // no ink, which is white, and the second is opaque black.
    SetWords(inks, {0x8000000000, 0xFFFF000000});
    const CLtBitmap bitmap(inks, true);
    EXPECT_EQ(bitmap.GetIteratorType(), Layout::Bgr32);
    EXPECT_THAT(ColoursOf(bitmap), ElementsAre(0x80FFFFFF, 0xFF000000));
}

TEST(LtBitmap, AHandleIsCopiedUprightWithItsPalette) {
    // Stored bottom-up with different rows, so that a copy that comes out upside down does not
    // match.
    const auto source = MakeLt(1, 2, 8, {1, 2}, Bgr, Bottom);
    source->SetInverseGreyscalePalette();
    CLtBitmap copy;
    ASSERT_TRUE(copy.CreateFromHBITMAP(source->CreateAsHBITMAP()));
    EXPECT_EQ(ColoursOf(copy), ColoursOf(*source));
    EXPECT_EQ(ColoursOf(*WinToLtBitmap(LtToWinBitmap(source.get()).get())), ColoursOf(*source));
    EXPECT_FALSE(LtToWinBitmap(MakePtr<CLtBitmap>().get()));
}

TEST(LtBitmap, SimpleGreyScaleMakesEachIndexItsLevel) {
    const auto bitmap = MakeIndexed(2, 1, 8, {0x101010, 0xF0F0F0, Green}, {1, 0});
    const auto before = ColoursOf(*bitmap);
    EXPECT_TRUE(bitmap->MakeSimpleGreyScale(true));
    // Inverted, the levels 0xF0 and 0x10 become the indices 255 - 0xF0 = 0x0F and 255 - 0x10 =
    // 0xEF. The palette is inverted with them, so the colours stay the same. Green does no harm as
    // long as no pixel uses it, but a pixel that does makes the call fail.
    EXPECT_THAT(WordsOf(*bitmap), ElementsAre(0x0F, 0xEF));
    EXPECT_EQ(ColoursOf(*bitmap), before);
    EXPECT_FALSE(MakeIndexed(1, 1, 8, {Green}, {0})->MakeSimpleGreyScale(false));
}

TEST(LtBitmap, SwappingTheOrderKeepsTheColours) {
    const auto bitmap = MakeLt(1, 1, 24, {0x010203});
    bitmap->SwapColourOrder();
    EXPECT_TRUE(bitmap->IsRGB());
    // The channels change places in memory and the order flag changes with them; one without the
    // other would turn red into blue.
    EXPECT_THAT(WordsOf(*bitmap), ElementsAre(0x030201));
}

TEST(LtBitmap, TransparencyIsLookedForOnceAndNotBeforeItIsAskedFor) {
    const auto bitmap    = MakeLt(2, 1, 32, {0xFF000000, 0xFF000000});
    // This writes the first pixel's alpha byte behind the bitmap's back, before the first
    // question. IsTransparent then looks and keeps its answer, even after all alpha is set to 255,
    // until SetTransparencyChecked(false) makes it look again.
    bitmap->GetBits()[3] = 0x80;
    EXPECT_TRUE(bitmap->IsTransparent());
    bitmap->SetAlphaToValue(255);
    EXPECT_TRUE(bitmap->IsTransparent());
    bitmap->SetTransparencyChecked(false);
    EXPECT_FALSE(bitmap->IsTransparent());
    EXPECT_FALSE(bitmap->GetView().alphaCounts);
    EXPECT_EQ(bitmap->GetAlphaAtPixel(-1, 0), 255);

    // In 64-bit pixels the alpha is the top 16 bits, so 0x8000 is about half clear.
    EXPECT_TRUE(MakeLt(2, 1, 64, {0xFFFF000000000000, 0x8000000000000000})->IsTransparent());
    EXPECT_FALSE(MakeLt(2, 1, 64, {0, 0})->IsTransparent()); // nobody has set it
}

TEST(LtBitmap, FadingEndsTheAnswerThatItIsOpaque) {
    const auto bitmap = MakeLt(1, 1, 32, {0xFF000000});
    EXPECT_FALSE(bitmap->IsTransparent());
    // A kept answer of opaque must not outlive a fade, or the new alpha would be ignored. This is
    // the opposite case to the kept answer of transparent, which may stay.
    bitmap->SetAlphaToValue(100);
    EXPECT_TRUE(bitmap->IsTransparent());
    EXPECT_EQ(bitmap->GetAlphaAtPixel(0, 0), 100);
}

TEST(LtBitmap, KeysBecomeMasksAndAlpha) {
    const std::vector<COLORREF> palette = {Red, Green, Red};
    const struct {
        CPtr<CLtBitmap> bitmap;
        COLORREF        key;
        Words           holes;
    } cases[] = {{MakeIndexed(3, 1, 8, palette, {0, 1, 2}), PALETTEINDEX(2), {0, 0, 1}},
                 {MakeIndexed(3, 1, 2, palette, {0, 1, 2}), Green, {0, 1, 0}},
                 {MakeIndexed(3, 1, 4, palette, {0, 1, 2}), RGB(254, 0, 0), {0, 0, 0}},
                 {MakeIndexed(3, 1, 2, palette, {0, 1, 2}), PALETTEINDEX(6), {0, 0, 0}},
                 {MakeLt(3, 1, 24, {0xFFFFFF, 0, 0x0000FF}), 0xFFFFFFFF, {1, 0, 0}},
                 {MakeLt(3, 1, 24, {0xFF0000, 0, 0x0000FF}), Red, {1, 0, 0}}};
    for (const auto& [bitmap, key, holes] : cases) {
        SCOPED_TRACE(bitmap->GetBitsPerPixel());
        std::vector<DWORD> expected = ColoursOf(*bitmap);
        // Without a key there is nothing to make a mask from.
        EXPECT_FALSE(bitmap->CreateMaskFromTransparencyIndex(1));
        bitmap->SetTransparentColour(key);
        EXPECT_EQ(WordsOf(*bitmap->CreateMaskFromTransparencyIndex(1)), holes);
        for (int x = 0; x < 3; ++x) {
            EXPECT_EQ(bitmap->GetAlphaAtPixel(x, 0), holes[x] ? 0 : 255);
            // Clear pixels become white with an alpha of 0, which in 32 bits takes over the work
            // of the key.
            expected[x] = holes[x] ? White : expected[x];
        }

        ASSERT_TRUE(bitmap->SetColourDepth(32));
        EXPECT_FALSE(bitmap->IsTransparentIndexed());
        EXPECT_EQ(ColoursOf(*bitmap), expected);
        // This mask has the opposite sense to the one above: 1 stands for opaque here and for
        // clear there.
        EXPECT_THAT(WordsOf(*bitmap->CreateMaskFromAlpha(1)), ElementsAre(!holes[0], !holes[1], !holes[2]));
    }
}

TEST(LtBitmap, DepthChanges) {
    const auto bitmap = MakeLt(4, 1, 24, {0xFF0000, 0x00FF00, 0x0000FF, 0x00FF00});
    const auto before = ColoursOf(*bitmap);
    // The changes follow one another on the same bitmap, so a loss at one depth would show at the
    // next ones too. Three colours fit even the four entries of 2 bits.
    for (const int depth : {32, 64, 48, 2, 4, 8, 24}) {
        ASSERT_TRUE(bitmap->SetColourDepth(depth, nullptr, 2)) << depth;
        EXPECT_EQ(ColoursOf(*bitmap), before) << depth;
    }
    EXPECT_FALSE(bitmap->SetColourDepth(12));
    EXPECT_FALSE(MakeLt(1, 1, 8, {0})->SetColourDepth(4));
    EXPECT_FALSE(CLtBitmap().SetColourDepth(8));

    const auto grey = MakeLt(1, 1, 8, {0x40}, Grey);
    // For a grey bitmap 16 bits means a level and its alpha, so it can go there and back without
    // turning into colours.
    for (const auto& [depth, layout] :
         {std::pair(16, Layout::GreyA16), {8, Layout::Grey8}, {32, Layout::Bgr32}}) {
        ASSERT_TRUE(grey->SetColourDepth(depth));
        EXPECT_EQ(grey->GetIteratorType(), layout);
        EXPECT_THAT(ColoursOf(*grey), ElementsAre(0xFF404040));
    }
}

TEST(LtBitmap, WhatIsClearGetsAnEntryOfItsOwnInAnotherPalette) {
    constexpr COLORREF Magenta = RGB(255, 0, 255);
    const struct {
        std::vector<COLORREF> palette;
        int                   depth;
        Words                 words;
        int                   clear; // -1: there is none
    } cases[] = {{{Magenta, Red, Green}, 4, {1, 2, 0}, 0},
                 {{Magenta, Red, Magenta, Green}, 4, {1, 3, 2}, 2}, // its old one
                 {{Red, Green, Red, Green}, 2, {0, 1, 2}, 2},
                 {{Red, Green, Red, Green}, 8, {0, 1, 2}, 2},
                 {{Red, Green}, 1, {0, 1, 0}, -1}};
    for (const auto& [palette, depth, words, clear] : cases) {
        // The source has 4 bits when the target has 8, so that the depth really changes in each
        // case.
        const auto bitmap = MakeIndexed(3, 1, depth == 8 ? 4 : 8, {Red, Green, Magenta}, {0, 1, 2});
        bitmap->SetTransparentColour(PALETTEINDEX(2));
        // The palette belongs to a temporary bitmap, which lives just long enough for this call.
        ASSERT_TRUE(bitmap->SetColourDepth(depth, MakeIndexed(1, 1, depth, palette, {0})->GetPalette()));
        int index = -1;
        EXPECT_EQ(bitmap->GetTransparencyIndex(index), clear >= 0);
        EXPECT_EQ(bitmap->IsTransparent(), clear >= 0);
        EXPECT_EQ(index, clear);
        EXPECT_EQ(WordsOf(*bitmap), words);
    }
}

TEST(LtBitmap, ACutOutStaysOneInAPaletteThatIsMadeForIt) {
    for (const auto& [depth, soft] : {std::pair(8, true), {4, true}, {8, false}, {4, false}, {1, false}}) {
        SCOPED_TRACE(std::to_string(depth) + (soft ? " with a soft edge" : ", black on white"));
        Words words(64 * 64, 0xFFFFFF); // paper, and what runs out into it
        for (int i = 0; i < 64 * 64; ++i)
            if (const int x = i % 64 - 32, shade = soft ? 254 - x * 3 : 0; x >= 0)
                words[i] = soft ? shade * 0x010100 + shade - i / 64 : 0;
        const auto bitmap = MakeLt(64, 64, 24, words);
        bitmap->SetTransparentColour(RGB(255, 255, 255));
        ASSERT_TRUE(bitmap->SetColourDepth(depth));
        EXPECT_TRUE(bitmap->IsTransparentIndexed());
        for (const RGBQUAD& entry : std::span(bitmap->GetPalette(), bitmap->GetPaletteSize()))
            EXPECT_EQ(entry.rgbReserved, 0);
        for (int i = 0; i < 64 * 64; ++i)
            ASSERT_EQ(bitmap->GetAlphaAtPixel(i % 64, i / 64), i % 64 < 32 ? 0 : 255) << i;
    }
}

TEST(LtBitmap, APaletteIsMadeOfAllPixelsWhateverTheirAlpha) {
    // Two bits make four entries. The extra colour is put first, and the pixel's colour counts
    // although its alpha is 0.
    RGBQUAD palette[4];
    EXPECT_EQ(CLtBitmap::BuildQuantizedPalette(2, palette, MakeLt(1, 1, 32, {0x00010203}).get(), Red, true),
              4);
    EXPECT_EQ(TovixPixels::ToColour(palette[0]), Red);
    EXPECT_EQ(TovixPixels::ToColour(palette[1]), RGB(1, 2, 3));
}

TEST(LtBitmap, DithersOnlyWhenAsked) {
    // Mode 0 takes the nearest colour, so dark grey gives no white at all. Mode 2 dithers: 0x40 is
    // a quarter of white, so about 64 of the 256 pixels should be white, give or take 16.
    for (const auto& [mode, least, most] : {std::tuple(0, 0, 0), {2, 48, 80}}) {
        const auto bitmap = MakeLt(16, 16, 24, Words(256, 0x404040));
        ASSERT_TRUE(bitmap->SetColourDepth(1, TovixPixels::GreyPalette(1).data(), mode));
        EXPECT_THAT(std::ranges::count(WordsOf(*bitmap), 1u),
                    testing::AllOf(testing::Ge(least), testing::Le(most)));
    }
}

TEST(LtBitmap, AlphaGoesInAndOut) {
    const auto levels = MakeLt(2, 1, 8, {0x0F, 0xF0});
    for (const auto& [name, sample] : MakeSamples(2, 1))
        if (auto* bitmap = dynamic_cast<CLtBitmap*>(sample.get())) {
            SCOPED_TRACE(name);
            const auto before = ColoursOf(*bitmap);
            ASSERT_TRUE(bitmap->SetAlpha(levels.get()));
            EXPECT_THAT(ColoursOf(*bitmap),
                        ElementsAre((before[0] & White) | 0x0F000000, (before[1] & White) | 0xF0000000));
        }

    const auto bitmap = MakeLt(2, 1, 24, {0, 0});
    EXPECT_FALSE(bitmap->GetAlpha());
    // A mask of another size is refused.
    EXPECT_FALSE(bitmap->SetAlpha(MakePtr<CMemoryBitmap>(3, 1, 8, Grey).get()));
    ASSERT_TRUE(bitmap->SetBitmapAlphaFade(levels.get(), 0x3C));
    // Level and fade are combined bit by bit: 0x0F & 0x3C is 0x0C and 0xF0 & 0x3C is 0x30.
    // Multiplying them would give other numbers.
    EXPECT_THAT(WordsOf(*bitmap->GetAlpha()), ElementsAre(0x0C, 0x30));
    BYTE bytes[8];
    EXPECT_EQ(bitmap->GetAsRGBA(bytes), 8u);
    EXPECT_THAT(bytes, ElementsAre(0, 0, 0, 0x0C, 0, 0, 0, 0x30));

    bitmap->AlphaToTargetColour(Red);
    // Black with alpha 0x0C lets 255 - 12 = 243 = 0xF3 of the red through, and with 0x30 it lets
    // 207 = 0xCF through. The result is opaque and has no alpha any more.
    EXPECT_THAT(ColoursOf(*bitmap), ElementsAre(0xFF0000F3, 0xFF0000CF));
    EXPECT_FALSE(bitmap->GetAlpha());
}

TEST(LtBitmap, GreysStayGreysUnderAMask) {
    const auto mask = MakePtr<CMemoryBitmap>(2, 1, 8, Grey);
    mask->ClearBitmapBits(nullptr, 100, false);
    const auto grey = MakePtr<CMonoBitmap>(2, 1, 8, Grey);
    grey->Clear(0x505050);
    for (const CPtr<CBitmap>& picture : {CPtr<CBitmap>(grey), CPtr<CBitmap>(MakeLt(2, 1, 8, {0x50, 0x50}))}) {
        const auto masked = CopyWithMask(*picture, *mask, false);
        // The mask's 100 is the 0x64 in the colours below. Both kinds of grey picture must take
        // the grey layout with alpha rather than grow to 32 bits.
        EXPECT_EQ(masked->GetIteratorType(), TovixPixels::Layout::GreyA16);
        EXPECT_THAT(ColoursOf(*masked), ElementsAre(0x64505050, 0x64505050));
        EXPECT_THAT(WordsOf(*masked->GetAlpha()), ElementsAre(100, 100));
    }

    // A host that gives alpha to a palette writes four bytes a pixel then.
    for (const auto& [order, depth] : {std::pair(Bgr, 32), {Grey, 16}}) {
        const auto bitmap = MakeLt(2, 1, 8, {0x50, 0x50}, order);
        ASSERT_TRUE(bitmap->SetAlpha(mask.get()));
        EXPECT_EQ(bitmap->GetBitsPerPixel(), depth);
    }
}

TEST(LtBitmap, PremultiplyingLeavesOpaquePixelsAlone) {
    const auto bitmap = MakeLt(3, 1, 32, {0x803264C8, 0xFF3264C8, 0x003264C8});
    bitmap->Premultiply();
    // With alpha 0x80 the channels 50, 100 and 200 become 25, 50 and 100. A fully clear pixel
    // loses its colour for good, so Demultiply leaves it 0.
    EXPECT_THAT(WordsOf(*bitmap), ElementsAre(0x80193264, 0xFF3264C8, 0));
    bitmap->Demultiply();
    EXPECT_THAT(WordsOf(*bitmap), ElementsAre(0x803264C8, 0xFF3264C8, 0));
}

TEST(LtBitmap, Runs) {
    using Run        = std::pair<int, int>;
    const auto first = [](const CBitmap& bitmap, int x, int y = 0) {
        Run run;
        EXPECT_EQ(bitmap.GetNextStartEnd(x, y, run.first, run.second), run.first);
        return run;
    };
    const Run none(-1, -1);
    // A run is given as its first pixel and the one after its last. At 8 bits the single 0 between
    // the fives does not end it, but at 1 bit it does.
    EXPECT_EQ(first(*MakeLt(7, 1, 8, {0, 5, 0, 5, 5, 0, 0}), 0), Run(1, 5));
    EXPECT_EQ(first(*MakeLt(7, 1, 1, {0, 1, 0, 1, 1, 0, 0}), 0), Run(1, 2));
    EXPECT_EQ(first(*MakeLt(2, 2, 24, {White, 0, 0, White}, Bgr, Bottom), 0, 1), Run(0, 1));
    // A search that begins inside a run starts the run there, not at its true beginning, and the
    // end may equal the width.
    EXPECT_EQ(first(*MakeLt(300, 1, 4, Words(300, 3)), 70), Run(70, 300));
    for (const CPoint outside : {CPoint(1, 0), CPoint(0, 1), CPoint(0, -1)})
        EXPECT_EQ(first(*MakeLt(1, 1, 8, {1}), outside.x, outside.y), none);

    Run        run;
    // The run is made of pixels that are not Red. A channel may be 3 off and still count as Red,
    // so 0xFC passes and 0xFB, 4 off, does not. The alpha 0x77 plays no part.
    const auto nearlyRed = MakeLt(3, 1, 32, {0xFC0000, 0xFB0000, 0x77FF0003});
    nearlyRed->GetNextStartEndCol(0, 0, run.first, run.second, Red);
    EXPECT_EQ(run, Run(1, 2));
    const auto indexed = MakeIndexed(5, 1, 2, {Red, Green, Blue, Red}, {3, 0, 1, 2, 3});
    // Entries 0 and 3 are both Red, so both count as the colour to skip, and the run holds the
    // indices 1 and 2.
    indexed->GetNextStartEndCol(0, 0, run.first, run.second, Red);
    EXPECT_EQ(run, Run(2, 4));
    // Here the indices 3 and 2 are skipped, whatever their colours, so Red at index 0 belongs to
    // the run.
    indexed->GetNextStartEndPal(0, 0, run.first, run.second, 3, 2);
    EXPECT_EQ(run, Run(1, 3));
}

TEST(LtBitmap, ResizedIndicesKeepTheirHolesAndGetNoNewOnes) {
    // The transparent entry is the very grey that black and white mix to.
    const auto bitmap = MakeIndexed(6, 1, 4, {0x808080, 0, White}, {0, 0, 1, 2, 1, 2});
    bitmap->SetTransparentColour(PALETTEINDEX(0));
    const auto clone = bitmap->CreateResizedClone(24, 1, ResampleOption::Smooth);
    ASSERT_TRUE(clone->HasSamePalette(bitmap.get()));
    // The two clear pixels cover 8 of the 24, but only the first 6 stay clear; the 2 next to the
    // picture are opaque. Further right, mixed greys must not land on the clear entry although it
    // matches them best.
    for (int x = 0; x < 24; ++x)
        EXPECT_EQ(clone->GetAlphaAtPixel(x, 0), x < 6 ? 0 : 255) << x;
}

TEST(LtBitmap, GreysAreMixedWhenResized) {
    for (const auto order : {Grey, Bgr})
        EXPECT_THAT(
            WordsOf(*MakeLt(2, 1, 8, {0, 200}, order)->CreateResizedClone(1, 1, ResampleOption::Smooth)),
            ElementsAre(100));
}

TEST(LtBitmap, Trims) {
    const auto bitmap = MakeLt(3, 2, 8, {1, 2, 3, 4, 5, 6}, Bgr, Bottom);
    // A rectangle without width is refused and leaves the bitmap as it was for the next call.
    EXPECT_FALSE(bitmap->Trim(CRect(1, 1, 1, 2)));
    ASSERT_TRUE(bitmap->Trim(CRect(1, 1, 3, 2)));
    EXPECT_THAT(WordsOf(*bitmap), ElementsAre(5, 6));
    // The rectangle reaches one column to the left and one row below. What is new is filled with
    // 255, the 5 moves to the right and the 6 is cut off.
    ASSERT_TRUE(bitmap->Trim(CRect(-1, 0, 1, 2)));
    EXPECT_THAT(WordsOf(*bitmap), ElementsAre(255, 5, 255, 255));
}

TEST(LtBitmap, TurnsByAnyAngleTheWayItTurnsByQuarters) {
    const auto  bitmap = MakeLt(100, 100, 24, Words(10000, 0));
    const CRect top(0, 0, 100, 20);
    bitmap->Clear(Red, &top);
    const auto nearly = bitmap->Clone(), half = bitmap->Clone();
    // Angles are hundredths of a degree, clockwise. 9000 takes the red strip from the top to the
    // right edge, and 8990, which is no quarter turn, must agree with it in direction.
    ASSERT_TRUE(bitmap->Rotate(9000) && nearly->Rotate(8990) && half->Rotate(4500));
    EXPECT_EQ(bitmap->GetColAtPixel(90, 50), Red);
    EXPECT_EQ(nearly->GetColAtPixel(90, 50), Red);
    // The diagonal of a square of 100 is 141.4, so the turned bitmap is about 142 wide.
    EXPECT_NEAR(half->Width(), 142, 1);
    EXPECT_EQ(half->GetColAtPixel(3, 3), White);
    test::Show(*half, "bitmap-turned");

    ASSERT_TRUE(bitmap->Rotate(-9000));
    EXPECT_EQ(bitmap->GetColAtPixel(50, 10), Red);
    EXPECT_EQ(half->GetStoredRotation(), 4500);
    CLtBitmap empty;
    EXPECT_FALSE(empty.Rotate(9000));
    EXPECT_EQ(empty.GetStoredRotation(), 0);
}

TEST(LtBitmap, NewCornersAreTransparentOrWhiteInAnyPalette) {
    const auto corner = [](CLtBitmap& bitmap) {
        EXPECT_TRUE(bitmap.Rotate(4500));
        EXPECT_EQ(bitmap.GetAlphaAtPixel(bitmap.Width() / 2, bitmap.Height() / 2), 255);
        // Red only marks that the corner is clear; otherwise the corner's own colour comes back.
        // The centre must stay opaque in both cases.
        return bitmap.GetAlphaAtPixel(0, 0) ? ColoursOf(bitmap)[0] & White : Red;
    };
    const auto dark = MakeIndexed(20, 20, 4, {0x201010, 0x102010}, Words(400, 1));
    EXPECT_EQ(corner(*dark), White);
    // The palette had two dark colours and room for more, so White was added as the third rather
    // than replaced by the nearest dark one.
    EXPECT_EQ(dark->GetPaletteSize(), 3);
    ASSERT_TRUE(dark->Trim(CRect(-1, 0, 20, 20)));
    EXPECT_EQ(ColoursOf(*dark)[0] & White, White);

    // One bit has no room for White, so the new corners must take the clear entry. The keyed
    // bitmap has no palette, and its corners take the key colour.
    const auto indexed = MakeIndexed(20, 20, 1, {0x201010, 0x102010}, Words(400, 1));
    const auto keyed   = MakeLt(20, 20, 24, Words(400, 0x102010));
    indexed->SetTransparentColour(PALETTEINDEX(0));
    keyed->SetTransparentColour(RGB(255, 0, 255));
    EXPECT_EQ(corner(*indexed), Red);
    EXPECT_EQ(corner(*keyed), Red);
}

TEST(LtBitmap, AResizedKeyStaysAKeyAndTintsNothing) {
    const auto bitmap = MakeLt(4, 1, 24, {0xFF00FF, 0xFF00FF, 0x0000FF, 0x0000FF});
    bitmap->SetTransparentColour(RGB(255, 0, 255));
    const Words words = WordsOf(*bitmap->CreateResizedClone(16, 1, ResampleOption::Smooth));
    // Only the pure key or pure blue may occur. A mixture of the two would no longer match the key
    // and would show as a purple edge. As with the indices, 6 of the 8 pixels stay clear.
    for (int x = 0; x < 16; ++x)
        EXPECT_EQ(words[x], x < 6 ? 0xFF00FFu : 0x0000FFu) << x;
}

// A page of thin lines, as a fax or a scanner gives it
TEST(LtBitmap, APageOfTwoColoursStaysLegibleWhenItShrinks) {
    const auto page = MakeIndexed(64, 64, 1, {White, 0}, Words(64 * 64, 0));
    // Eight lines of one pixel on 64 rows make 1/8 ink. Taking each fourth row alone would find no
    // line or, starting at row 2, ink in half the rows, so only real averaging passes.
    for (int y = 2; y < 64; y += 8) {
        const CRect line(0, y, 64, y + 1);
        page->Clear(0, &line);
    }
    const auto ink = [](const CBitmap& bitmap) {
        double sum = 0;
        for (const DWORD colour : ColoursOf(bitmap))
            sum += 255 - (colour & 255);
        return sum / 255 / bitmap.Width() / bitmap.Height();
    };
    const auto paper = MakePtr<CLtBitmap>(16, 16, 24, Bgr);
    page->PaintToDevice(paper->GetBitmapDC(), CRect(0, 0, 16, 16), CRect(0, 0, 64, 64));
    const MipMap map(page, {8, 8}, ResampleOption::Smooth);
    // The three ways to shrink are the thumbnail, level 2 of the mipmap, where 64 has been halved
    // twice to 16, and painting to a device. They must agree on how dark the page is.
    for (const CPtr<CBitmap>& small : {CPtr<CBitmap>(page->GenerateThumbnail(CSize(16, 16), false)),
                                       map.GetBitmap(2), CPtr<CBitmap>(paper)}) {
        ASSERT_EQ(small->Size(), CSize(16, 16));
        EXPECT_NEAR(ink(*small), 1 / 8.0, 0.02);
    }
}

TEST(LtBitmap, APackedDibLiesOnWhite) {
    const auto alpha = MakeLt(2, 1, 32, {0xFF0000FF, 0x00123456});
    const auto keyed = MakeLt(2, 1, 24, {0x0000FF, 0xFF00FF});
    const auto entry = MakeIndexed(2, 1, 8, {Blue, 0x123456}, {0, 1});
    keyed->SetTransparentColour(RGB(255, 0, 255));
    entry->SetTransparentColour(PALETTEINDEX(1));
    for (const auto& bitmap : {alpha, keyed, entry})
        for (const int depth : {-1, 8, 24, 32}) {
            const HGLOBAL block = bitmap->CreateAsDib(depth);
            CLtBitmap     pasted;
            ASSERT_TRUE(pasted.CreateFromHglobal(block));
            GlobalFree(block);
            EXPECT_EQ(ColoursOf(pasted)[0] & White, Blue) << depth;
            EXPECT_EQ(ColoursOf(pasted)[1] & White, White) << depth;
        }
}

TEST(LtBitmap, ThumbnailsKeepAlphaOrLieOnWhite) {
    const auto bitmap = MakeIndexed(4, 2, 8, {Red, Blue}, {0, 0, 1, 1, 0, 0, 1, 1});
    bitmap->SetTransparentColour(Blue);
    for (const bool keepAlpha : {true, false}) {
        const auto thumbnail = bitmap->GenerateThumbnail(CSize(16, 16), keepAlpha);
        // The picture of 4 by 2 becomes 16 by 8 and lies in rows 4 to 11. So (1, 8) is red, (1, 1)
        // is outside the picture, and (14, 8) is in the half that the key makes clear.
        EXPECT_EQ(thumbnail->GetColAtPixel(1, 8), 0xFF000000 | Red);
        for (const CPoint empty : {CPoint(1, 1), CPoint(14, 8)}) {
            EXPECT_EQ(thumbnail->GetAlphaAtPixel(empty.x, empty.y), keepAlpha ? 0 : 255);
            EXPECT_TRUE(keepAlpha || thumbnail->GetColAtPixel(empty.x, empty.y) == 0xFFFFFFFF);
        }
    }
}

TEST(LtBitmapThreads, ManyResampleOneSource) {
    const auto source = MakePtr<CLtBitmap>(64, 64, 32, Bgr);
    FillWithNoise(*source);
    std::vector<DWORD> sums(4);
    {
        // The inner block ends by joining the threads, so the sums are complete when they are
        // compared. Each thread writes its own element, and the vector already has its full size,
        // so the references stay valid.
        std::vector<std::jthread> threads;
        for (DWORD& sum : sums)
            threads.emplace_back(
                [&] { sum = source->CreateResizedClone(20, 20, ResampleOption::Smooth)->GetChecksum(); });
    }
    EXPECT_THAT(sums, testing::Each(sums[0]));
}

} // namespace
} // namespace TovixGDI
