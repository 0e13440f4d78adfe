// Colours that hold colours, as deep as documents go; and results that were plainly wrong
#include "platform/objects/PropertyHelpers.h"
#include "platform/pixels/CMYKMapper.h"

#include <TovixGDI/Colours.h>
#include <TovixGDI/Host.h>

#include <gtest/gtest.h>

using namespace TovixGDI;

namespace {

// One level is the plain red alone and each further level wraps it in a tween, so MakeNested(3) is
// a tween that holds a tween that holds red.
std::unique_ptr<CColour> MakeNested(int levels) {
    std::unique_ptr<CColour> colour = std::make_unique<CRGBColour>(RGB(200, 0, 0));
    while (--levels > 0)
        colour = std::make_unique<CTweenColour>(TCInterpolater(), *colour, CRGBColour(0));
    return colour;
}

// Writing has to stop at a depth that reading can still follow: 128 levels go out and come back,
// while 130 throw during the write.
TEST(DeepColours, AnArchiveRefusesWhatItCouldNotRead) {
    CMemFile file;
    {
        CArchive out(&file, CArchive::store);
        out.WriteObject(MakeNested(128).get());
    }
    file.Seek(0, SEEK_SET);
    EXPECT_TRUE(CArchive(&file, CArchive::load).ReadOwned<CColour>());
    EXPECT_THROW(CArchive(&file, CArchive::store).WriteObject(MakeNested(130).get()), CArchiveException);
}

TEST(DeepColours, ATreeIsNeitherWrittenNorReadCut) {
    const auto session = TCClassPropertySession::Create();
    // A save that fails must leave nothing behind that loads as a shallower colour, which the last
    // check on this same property confirms.
    EXPECT_FALSE(CP_SaveObject(session->CreateProperty("deep"), nullptr, MakeNested(260)));
    ASSERT_TRUE(CP_SaveObject(session->CreateProperty("fits"), nullptr, MakeNested(250)));
    std::unique_ptr<CColour> read;
    EXPECT_TRUE(CP_LoadObject(session->GetFork("fits", false), nullptr, read));
    EXPECT_FALSE(CP_LoadObject(session->GetFork("deep", false), nullptr, read));
}

TEST(PlainInks, DarkColoursPrintDark) {
    using Kernel::PlainKymcToRgb, Kernel::PlainRgbToKymc;
    EXPECT_EQ(PlainKymcToRgb(PlainRgbToKymc(RGB(40, 40, 41))), RGB(40, 40, 41));
    // The brightest channel is 128, so the low byte, which is black, is 255 - 128 = 127.
    EXPECT_EQ(BYTE(PlainRgbToKymc(RGB(0, 0, 128))), 127);
}

TEST(HueTween, TakesATintOnce) {
    TCInterpolater start;
    start.hsl = true;
    const CRGBColour pink(RGB(255, 0, 0), {}, 50), blue(RGB(0, 0, 255));
    // At its start the tween must equal pink as shown, tint included; applying the 50 again would
    // make it paler.
    EXPECT_EQ(pink.MakeTween(&blue, &start)->GetRGB(), pink.GetRGB());
}

} // namespace
