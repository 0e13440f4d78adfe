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
    EXPECT_EQ(WordsOf(*flat), (Words{0xFF000000, 0xFF010203}));
    EXPECT_FALSE(flat->IsTransparent());
}

TEST(SupportedFormats, ASeparatePlaneIsHonoured) {
    const auto source = MakePtr<CMemoryBitmapAlpha>();
    source->Create(2, 1, 24, Kernel::ColourOrder::Bgr, Kernel::BitmapOrigin::Top);
    SetWords(*source, {0x112233, 0x112233});
    SetWords(*source->GetAlpha(true), {255, 0});
    EXPECT_EQ(WordsOf(*ReturnSupported(source.get(), F::Rgb24, false, false, 9)), (Words{0x332211, 9}));
}

TEST(SupportedFormats, ATransparentIndexBecomesAlphaHoweverItWasNamed) {
    for (const COLORREF named : {RGB(7, 7, 7), PALETTEINDEX(7)}) {
        const auto source = MakePtr<CLtBitmap>(2, 1, 8, Kernel::ColourOrder::Bgr);
        SetWords(*source, {7, 8});
        source->SetTransparentColour(named);
        const auto result = ReturnSupported(source.get(), F::Bgr32, true, false, 0);
        EXPECT_EQ(WordsOf(*result), (Words{0x00070707, 0xFF080808}));
        EXPECT_TRUE(result->IsTransparent());
    }
}
