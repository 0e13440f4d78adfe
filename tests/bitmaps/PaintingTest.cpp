/*
 * Draws through the device contexts that bitmaps hand out and compares the stored pixel words
 * afterwards. In these words blue is the lowest byte, so RGB(0, 0, 9) is expected as 9. A context
 * stays tied to its bitmap even when an operation replaces the pixels, and it has to be deleted
 * before the palette can be changed.
 */
#include "platform/gdi/DeviceContext.h"
#include "tests/bitmaps/Samples.h"

namespace TovixGDI {
namespace {

constexpr uint64_t Paper = 0xFFFFFF;

CPtr<CLtBitmap> MakePaper(int width, int height) {
    return MakeLt(width, height, 24, Words(width * height, Paper));
}

TEST(Painting, TheContextDrawsIntoTheBitmapAndFollowsItsPixels) {
    const auto bitmap = MakePaper(2, 1);
    CDC*       dc     = bitmap->GetBitmapDC();
    dc->SetPixelV(CPoint(1, 0), RGB(1, 2, 3));
    ASSERT_TRUE(bitmap->RotateRight90());
    dc->SetPixelV(CPoint(0, 0), RGB(4, 5, 6));
    EXPECT_THAT(WordsOf(*bitmap), ElementsAre(0x040506, 0x010203));

    // The pointer stays valid after the reset but no longer draws into the bitmap; the next
    // GetBitmapDC returns the same one.
    bitmap->ResetBitmapDC();
    dc->SetPixelV(CPoint(0, 0), 0);
    EXPECT_EQ(WordsOf(*bitmap)[0], 0x040506u);
    EXPECT_EQ(bitmap->GetBitmapDC(), dc);

    const auto indexed = MakeLt(1, 1, 8, {0});
    indexed->GetBitmapDC();
    EXPECT_FALSE(indexed->SetPalette(TovixPixels::GreyPalette(1).data(), 2, 0));
    indexed->DeleteBitmapDC();
    EXPECT_TRUE(indexed->SetPalette(TovixPixels::GreyPalette(1).data(), 2, 0));
}

TEST(Painting, OnlyWhatLiesInThePictureIsPaintedAndInItsPlace) {
    const auto source = MakeIndexed(2, 1, 4, {RGB(0, 0, 1), RGB(0, 0, 2)}, {0, 1});
    const auto paper  = MakePaper(8, 2);
    // A source x of -1 puts the first pixel in column 1 and leaves column 0 unpainted. In the
    // second call four source columns cover eight, so pixel 0 fills columns 2 and 3 and pixel 1
    // fills 4 and 5.
    source->PaintToDevice(paper->GetBitmapDC(), 0, 0, 8, 1, -1, 0);
    source->PaintToDevice(paper->GetBitmapDC(), CRect(0, 1, 8, 2), CRect(-1, 0, 3, 1));
    EXPECT_THAT(WordsOf(*paper), ElementsAre(Paper, 1, 2, Paper, Paper, Paper, Paper, Paper, //
                                             Paper, Paper, 1, 1, 2, 2, Paper, Paper));
}

TEST(Painting, AShrunkPartIsSmoothedAndStaysInItsRectangle) {
    const auto source = MakeLt(4, 2, 24, {9, 9, 0, 200, 9, 9, 0, 200}, Bgr, Bottom);
    const auto paper  = MakePaper(3, 1);
    // The chosen part holds 0 and 200 in both rows, which average to 100. Any share of the 9s
    // beside it would change that.
    source->PaintToDevice(paper->GetBitmapDC(), CRect(1, 0, 2, 1), CRect(2, 0, 4, 2));
    EXPECT_THAT(WordsOf(*paper), ElementsAre(Paper, 100, Paper));
}

TEST(Painting, AlphaCountsUnlessItIsIgnored) {
    const auto source = MakeLt(2, 2, 32, Words(4, 0x33000000));
    const auto paper  = MakePaper(4, 1);
    CDC*       dc     = paper->GetBitmapDC();
    // Black with alpha 0x33, or 51, over white leaves 255 - 51 = 204, which is 0xCC. The last call
    // also passes 0x33 as an overall alpha; multiplying the two would give about 0xF5 instead.
    source->StretchToDevice(dc, 0, 0, 1, 1, 0, 0, 2, 2, 0);
    source->StretchToDevice(dc, 1, 0, 1, 1, 0, 0, 2, 2, CLtBitmap::PaintWithoutAlpha);
    source->PaintToDevice(dc, 2, 0, 1, 1, 0, 0);
    source->StretchBlendToDevice(dc, 3, 0, 1, 1, 0, 0, 2, 2, 0x33, true);
    EXPECT_THAT(WordsOf(*paper), ElementsAre(0xCCCCCC, 0, 0xCCCCCC, 0xCCCCCC));
}

TEST(Painting, WhatWasCutOutStaysAwayAtEverySize) {
    const auto alpha = MakeLt(2, 1, 32, {0xFF000009, 0x00123456});
    const auto keyed = MakeLt(2, 1, 24, {9, 0xFF00FF});
    const auto entry = MakeIndexed(2, 1, 4, {RGB(0, 0, 9), 0x123456}, {0, 1});
    keyed->SetTransparentColour(RGB(255, 0, 255));
    entry->SetTransparentColour(PALETTEINDEX(1));
    for (const auto& bitmap : {alpha, keyed, entry}) {
        const auto paper = MakePaper(6, 1);
        bitmap->PaintToDevice(paper->GetBitmapDC(), CRect(0, 0, 2, 1), CRect(0, 0, 2, 1));
        bitmap->PaintToDevice(paper->GetBitmapDC(), CRect(2, 0, 6, 1), CRect(0, 0, 2, 1));
        EXPECT_THAT(WordsOf(*paper), ElementsAre(9, Paper, 9, 9, Paper, Paper));
    }
}

TEST(Painting, APlateOnASection) {
    CDib plate;
    ASSERT_TRUE(plate.CreateFromChannel(MakeLt(2, 1, 8, {255, 0x20}).get(), 0));
    CDibSection section;
    EXPECT_FALSE(section.GetBitmapDC());
    ASSERT_TRUE(section.Create(3, 1, 24, Bgr, Top));
    // The plate's values act as ink: 255 prints black, and 0x20 prints 255 - 32 = 223, or 0xDF.
    // The third pixel keeps the white that a new 24-bit section starts with.
    plate.PaintToDevice(section.GetBitmapDC(), 0, 0, 2, 1, 0, 0);
    EXPECT_THAT(WordsOf(section), ElementsAre(0, 0xDFDFDF, Paper));

    CDibSection copy(section);
    copy.GetBitmapDC()->SetPixelV(CPoint(2, 0), 0);
    EXPECT_EQ(WordsOf(section)[2], Paper);
    ASSERT_TRUE(section.Create(1, 1, 32, Cmyk, Top));
    EXPECT_THAT(WordsOf(section), ElementsAre(0));
}

TEST(Painting, ADerivedBitmapPrintsPartOfADibAndASectionTakesTheHostsMemory) {
    struct Printing : CDib {
        using CDib::PrintStretchToDevice;
    };
    DWORD            memory[4] = {};
    CAlphaDibSection section;
    ASSERT_TRUE(section.Create(4, 1, 32, Bgr, Top));
    CDC* const dc = section.GetBitmapDC();
    // The context was taken before the memory is exchanged and has to follow it. The array is
    // declared ahead of the section, so it still exists when the section is destroyed.
    section.SetData(reinterpret_cast<BYTE*>(memory));

    const BITMAPINFO info{{.biWidth = 2, .biHeight = 2, .biBitCount = 24}};
    const BYTE       bottomFirst[] = {1, 0, 0, 2, 0, 0, 0, 0, 3, 0, 0, 4, 0, 0, 0, 0};
    // A positive biHeight means that the bottom row comes first, and rows are padded from 6 to 8
    // bytes. Source position 1, 0 counts from the top, so it finds the 4 and stretches it over
    // columns 1 and 2.
    Printing().PrintStretchToDevice(dc, &info, bottomFirst, 1, 0, 2, 1, 1, 0, 1, 1);
    // The mask also sets the top byte to 0, which is the alpha found below once the section is
    // made transparent.
    for (DWORD& pixel : memory)
        pixel &= Paper;
    EXPECT_THAT(memory, ElementsAre(0, 4, 4, 0));

    EXPECT_EQ(section.GetAlphaAtPixel(0, 0), 255);
    section.SetTransparent(true);
    EXPECT_EQ(section.GetAlphaAtPixel(0, 0), 0);
}

} // namespace
} // namespace TovixGDI
