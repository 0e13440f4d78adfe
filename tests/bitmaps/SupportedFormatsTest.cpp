/*
 * Checks how ReturnSupported and CloneToSupported bring a bitmap into one of the formats in a bit
 * mask, and what becomes of transparency, greys and resolution on the way. Calls with two true
 * flags expect alpha to be kept where the format can hold it; calls with two false ones expect the
 * clear parts to be laid on the background colour, the last argument. BlackAndHole serves several
 * tests as their source.
 */
#include "src/bitmaps/SupportedFormats.h"
#include "platform/pixels/PixelServices.h"
#include "src/bitmaps/LtBitmap.h"
#include "src/bitmaps/MemoryBitmapAlpha.h"
#include "tests/support/Pixels.h"

#include <gtest/gtest.h>

using namespace TovixGDI;
using namespace test;
using Kernel::MakePtr;
namespace F = Kernel::SupportedFormat;

namespace {

// Both pixels have colour 0, so alpha alone tells them apart. The resolution differs by axis, so
// that a mix-up shows.
Kernel::CPtr<CLtBitmap> BlackAndHole() {
    const auto bitmap = MakePtr<CLtBitmap>(2, 1, 32, Kernel::ColourOrder::Rgb);
    SetWords(*bitmap, {0xFF000000, 0});
    bitmap->SetTransparent(true);
    bitmap->SetResolution(300, 150);
    return bitmap;
}

} // namespace

TEST(SupportedFormats, AnAcceptedBitmapIsSharedOrCloned) {
    const auto source = BlackAndHole();
    EXPECT_EQ(ReturnSupported(source.get(), F::Rgb32 | F::Bgr24, true, true, 0), source);
    EXPECT_FALSE(ReturnSupported(source.get(), F::None, true, true, 0));
    const auto clone = CloneToSupported(source.get(), F::Rgb32, true, true, 0);
    EXPECT_NE(clone, source);
    EXPECT_EQ(WordsOf(*clone), WordsOf(*source));
}

TEST(SupportedFormats, EveryFormatCanBeMadeAndKeepsAlphaIfItCan) {
    for (const auto layout : AllLayouts()) {
        const auto result = ReturnSupported(BlackAndHole().get(), GetFormat(layout), true, true, 0);
        ASSERT_TRUE(result);
        EXPECT_TRUE(Kernel::GetImageType(*result) & GetFormat(layout));
        const auto colours = ColoursOf(result->GetSourceView());
        EXPECT_EQ(colours[0], 0xFF000000) << int(layout);
        // The mask keeps alpha and the top 5, 6 and 5 bits of the colour, since a 16-bit layout
        // cannot hold more. Without alpha the hole is expected white, though the last argument is
        // 0.
        EXPECT_EQ(colours[1] & 0xFFF8FCF8, Kernel::HasAlpha(GetFormat(layout)) ? 0 : 0xFFF8FCF8)
            << int(layout);
        EXPECT_EQ(result->GetSafeYResolution(), 150);
    }
}

TEST(SupportedFormats, TransparencyPrefersAlphaOrMeetsTheBackground) {
    const auto source = BlackAndHole();
    EXPECT_EQ(Kernel::GetImageType(*ReturnSupported(source.get(), F::Rgb24 | F::GreyA16, true, true, 0)),
              F::GreyA16);
    const auto flat = ReturnSupported(source.get(), F::Bgr32, false, false, RGB(1, 2, 3));
    // RGB(1, 2, 3) has red lowest, a Bgr32 word has blue lowest, hence 0xFF010203.
    EXPECT_EQ(WordsOf(*flat), (Words{0xFF000000, 0xFF010203}));
    EXPECT_FALSE(flat->IsTransparent());
}

TEST(SupportedFormats, ASeparatePlaneIsHonoured) {
    const auto source = MakePtr<CMemoryBitmapAlpha>();
    source->Create(2, 1, 24, Kernel::ColourOrder::Bgr, Kernel::BitmapOrigin::Top);
    SetWords(*source, {0x112233, 0x112233});
    SetWords(*source->GetAlpha(true), {255, 0});
    // The first pixel only changes from blue lowest to red lowest; the second has 0 in the plane
    // and so becomes the background 9.
    EXPECT_EQ(WordsOf(*ReturnSupported(source.get(), F::Rgb24, false, false, 9)), (Words{0x332211, 9}));
}

TEST(SupportedFormats, ALocalBitmapIsCopied) {
    CLtBitmap local(2, 1, 24, Kernel::ColourOrder::Bgr);
    SetWords(local, {0x112233, 0x445566});
    // The format is accepted as it is, yet a counted pointer to an object on the stack must not be
    // handed out, so a copy is due.
    const auto held = ReturnSupported(&local, F::Bgr24, true, true, 0);
    EXPECT_NE(held.get(), &local);
    EXPECT_EQ(WordsOf(*held), WordsOf(local));
}

// Red, green, blue, yellow, cyan and magenta
TEST(SupportedFormats, GreysAreAsLightAsTheirColoursLook) {
    // The seventh pixel is clear and not compared; it gives the transparent round something to cut
    // out.
    const Words colours{0xFFFF0000, 0xFF00FF00, 0xFF0000FF, 0xFFFFFF00, 0xFF00FFFF, 0xFFFF00FF, 0};
    const auto  source = MakePtr<CLtBitmap>(7, 1, 32, Kernel::ColourOrder::Bgr);
    SetWords(*source, colours);
    for (const bool cutOut : {false, true})
        for (const auto format : {F::Grey8, F::GreyA16, F::Grey16, F::Pal8}) {
            source->SetTransparent(cutOut);
            const auto greys =
                ColoursOf(ReturnSupported(source.get(), format, true, true, 0)->GetSourceView());
            const unsigned expected[] = {77, 150, 28, 227, 179, 105};
            for (int i = 0; i < 6; ++i)
                EXPECT_EQ(greys[i] & 255, expected[i]) << format << " " << i;
        }
}

TEST(SupportedFormats, ATransparentColourMeetsTheBackgroundToo) {
    const auto keyed   = MakePtr<CLtBitmap>(2, 1, 24, Kernel::ColourOrder::Bgr);
    const auto indexed = MakePtr<CLtBitmap>(2, 1, 8, Kernel::ColourOrder::Bgr);
    SetWords(*keyed, {0, 0xFF00FF});
    // Without a palette of its own the bitmap takes index 5 as a very dark grey, so only a heeded
    // key can turn it white.
    SetWords(*indexed, {0, 5});
    keyed->SetTransparentColour(RGB(255, 0, 255));
    indexed->SetTransparentColour(PALETTEINDEX(5));
    for (const auto& source : {keyed, indexed})
        for (const auto format : {F::Rgb24, F::Grey8, F::Cmyk32, F::Bgr48, F::Pal4}) {
            const auto flat = ReturnSupported(source.get(), format, false, false, RGB(255, 255, 255));
            EXPECT_TRUE(Kernel::GetImageType(*flat) & format);
            EXPECT_FALSE(flat->IsTransparent());
            const auto colours = ColoursOf(flat->GetSourceView());
            EXPECT_EQ(colours[0] & 0xFFFFFF, 0u) << format;
            EXPECT_EQ(colours[1] & 0xFFFFFF, 0xFFFFFFu) << format;
        }
}

TEST(SupportedFormats, ATransparentIndexBecomesAlphaHoweverItWasNamed) {
    for (const COLORREF named : {RGB(7, 7, 7), PALETTEINDEX(7)}) {
        const auto source = MakePtr<CLtBitmap>(2, 1, 8, Kernel::ColourOrder::Bgr);
        SetWords(*source, {7, 8});
        source->SetTransparentColour(named);
        const auto result = ReturnSupported(source.get(), F::Bgr32, true, true, 0);
        // Alpha becomes 0 but the colour below it stays 0x070707, whether the key came as a colour
        // or as an index.
        EXPECT_EQ(WordsOf(*result), (Words{0x00070707, 0xFF080808}));
        EXPECT_TRUE(result->IsTransparent());
    }
}
