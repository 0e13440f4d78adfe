/*
 * Checks colour conversion between screen and press profiles against transicc, the command line
 * tool of Little CMS, and against fixed values where no reference run is needed. A colour is asked
 * for its RGB or ink word through a CGDIColourTransform, Levels splits that word into channel
 * bytes, and ExpectLikeTransicc has the tool convert the same input. Later tests go below the
 * colour classes to raw pixel rows, profile texts and the enumerator that watches the profile
 * folders. CCMYK_Mapper and CColourProfileEnumerator are singletons, so a test that switches
 * something on them has to switch it back.
 */
#include "tests/colour/Samples.h"
#include "tests/support/Profiles.h"

#include <gmock/gmock.h>

#include <semaphore>

using namespace TovixGDI;
using testing::ElementsAre;

namespace {

namespace fs = std::filesystem;

// Takes the lowest byte first, which is red in an RGB word and cyan in a CMYK word. With three
// channels the resize drops the top byte: 0x4060A0 becomes A0, 60, 40.
std::vector<BYTE> Levels(DWORD word, int channels) {
    std::vector<BYTE> levels{BYTE(word), BYTE(word >> 8), BYTE(word >> 16), BYTE(word >> 24)};
    levels.resize(channels);
    return levels;
}

void ExpectLikeTransicc(const std::string& from, const std::vector<BYTE>& in, const std::string& to,
                        const std::vector<BYTE>& out) {
    // Intent 1 is relative colorimetric and -b turns on black point compensation, so the
    // transforms under test have to work with equivalent settings. Rounding may differ by one
    // level per channel, and Pointwise also fails if the channel counts differ.
    const auto theirs = test::Transicc("-t1 -b -i" + from + " -o" + to, in, int(in.size()), int(out.size()));
    EXPECT_THAT(out, testing::Pointwise(testing::DoubleNear(1), theirs)) << from << " to " << to;
}

TEST(ColourManagement, ColoursAgreeWithTransicc) {
    const auto press = test::ToPress(), otherPress = test::ToOtherPress(), screen = test::ToWideScreen();
    // Each word is read twice, as RGB without its top byte and as KYMC with cyan on top and black
    // lowest. 0x000000FF is therefore pure red as light but black ink alone as ink, the case
    // singled out below.
    for (const DWORD word : {0x000000FFu, 0x3080C010u, 0xFFFFFF00u, 0x80FE0203u}) {
        const CRGBColour  light(word & 0xFFFFFF, u"", 10);
        const CCMYKColour ink(word, u"", 10);
        // These levels already include the tint of 10, and transicc starts from them. The results
        // agree only if the colour is tinted before it is converted, not after.
        const auto        rgb = Levels(light.GetRGB(), 3), cmyk = Levels(ink.GetCMYK(), 4);
        ExpectLikeTransicc(test::screenProfile, rgb, test::pressProfile, Levels(light.GetCMYK(&press), 4));
        ExpectLikeTransicc(test::screenProfile, rgb, test::wideProfile, Levels(light.GetRGB(&screen), 3));
        ExpectLikeTransicc(test::pressProfile, cmyk, test::wideProfile, Levels(ink.GetRGB(&screen), 3));
        if (word == 255) // black text stays black text on any press
            EXPECT_EQ(ink.GetKYMC(&otherPress), ink.GetKYMC());
        else
            ExpectLikeTransicc(test::pressProfile, cmyk, test::otherPress,
                               Levels(ink.GetCMYK(&otherPress), 4));

        // Inks for their own press stay, and a device of the other model leaves it to the mapper.
        EXPECT_EQ(ink.GetKYMC(&press), ink.GetKYMC());
        EXPECT_EQ(ink.GetRGB(&press), ink.GetRGB());
        EXPECT_EQ(light.GetKYMC(&screen), light.GetKYMC());
    }
}

TEST(ColourManagement, OneTransformHasSurfacesOfBothModels) {
    const auto press = test::ToPress(), otherPress = test::ToOtherPress(), screen = test::ToWideScreen();
    const CRGBColour  light(RGB(200, 30, 40));
    const CCMYKColour ink(MakeKymc(60, 160, 200, 40));
    EXPECT_EQ(&press.For(true), &press);
    // For(true) gives the ink side of a transform and For(false) the RGB side. The wide screen's
    // ink side has to give the same inks as the press, which means that both rest on the same CMYK
    // profile.
    EXPECT_EQ(light.GetKYMC(&screen.For(true)), light.GetKYMC(&press));
    EXPECT_EQ(ink.GetKYMC(&screen.For(true)), ink.GetKYMC());
    EXPECT_EQ(light.GetRGB(&press.For(false)), light.GetRGB());
    // On its RGB side even the other press shows inks as the sRGB screen would, starting from the
    // document's own press profile and not from the device that was named.
    ExpectLikeTransicc(test::pressProfile, Levels(ink.GetCMYK(), 4), test::screenProfile,
                       Levels(ink.GetRGB(&otherPress.For(false)), 3));

    // And back to the device that was named
    EXPECT_EQ(light.GetRGB(&screen.For(true).For(false)), light.GetRGB(&screen));
    EXPECT_EQ(ink.GetKYMC(&otherPress.For(false).For(true)), ink.GetKYMC(&otherPress));

    // For(true) is called once before the profile name changes. A counterpart kept from that first
    // call would go on converting afterwards, and the last check would fail.
    CGDIColourTransform changed = test::ToWideScreen();
    EXPECT_NE(light.GetKYMC(&changed.For(true)), light.GetKYMC());
    changed.SetLogColSpaceCmyk(u"NOTAPROFILE");
    EXPECT_EQ(light.GetKYMC(&changed.For(true)), light.GetKYMC()) << "a document without inks of its own";
}

TEST(ColourManagement, GreysDeviceColoursAndSwatches) {
    const auto press = test::ToPress(), screen = test::ToWideScreen();
    EXPECT_EQ(CRGBColour(0).GetKYMC(&press), 255u);
    EXPECT_EQ(CRGBColour(0xFFFFFF).GetKYMC(&press), 0u);
    // The whole word has to lie between 120 and 160. A single level of yellow would already add
    // 256, so this also proves that the grey is printed with black ink alone.
    EXPECT_NEAR(CMonoColour(128).GetKYMC(&press), 140, 20);
    EXPECT_NE(CColour::BGRtoCMYK(0x808080, &press) & 0xFFFFFF, 0u); // pixels get all four inks

    CRGBColour device(0x2040FF);
    EXPECT_NE(device.GetRGB(&screen), 0x2040FFu);
    // A device colour is already in the screen's own values, so the screen must leave it alone. A
    // press still converts it like an ordinary colour.
    device.SetDeviceCol();
    EXPECT_EQ(device.GetRGB(&screen), 0x2040FFu);
    EXPECT_EQ(device.GetKYMC(&press), CRGBColour(0x2040FF).GetKYMC(&press));

    const CPantoneColour spot(test::Swatch(u"Spot", false)), process(test::Swatch(u"Process", true));
    // A spot swatch keeps its inks because it is printed with an ink of its own. A process swatch
    // is converted from its RGB value like any other colour.
    EXPECT_EQ(spot.GetKYMC(&press), spot.GetKYMC());
    EXPECT_EQ(process.GetRGB(&screen), CRGBColour(RGB(200, 30, 60)).GetRGB(&screen));
}

TEST(ColourManagement, FullBlackIsDarkenedOnceUnlessAccurate) {
    auto       screen = test::ToWideScreen();
    // Captures the transform by reference, so the calls after SetAccurateBlack and
    // SetLogColSpaceCmyk see the changed settings.
    const auto shown  = [&](BYTE black) { return int(RedOf(CCMYKColour(black).GetRGB(&screen))); };
    const int  at90 = shown(232), at96 = shown(245);
    EXPECT_GT(shown(255), 25);
    screen.SetAccurateBlack(false);
    EXPECT_EQ(shown(232), at90);
    // Darkening starts somewhere above level 232 (91% black). Level 245 (96%) keeps 79% of its
    // lightness and 255 ends at zero.
    EXPECT_EQ(shown(245), at96 * 79 / 100);
    EXPECT_EQ(shown(255), 0);

    screen.SetLogColSpaceCmyk(u"missing.icc"); // the mapper stands in
    EXPECT_EQ(shown(245), 10 * 79 / 100);
    // Now the transform and the mapper both ask for darkening, but it may happen only once. Black
    // 245 leaves 255 - 245 = 10, and 10 * 79 / 100 is 7; a second pass would give 5.
    CCMYK_Mapper::Instance()->SetAccurateBlack(false);
    EXPECT_EQ(shown(245), 10 * 79 / 100);
    // The mapper is shared by the whole process, so tests that run later would get darkened blacks
    // without this reset.
    CCMYK_Mapper::Instance()->SetAccurateBlack(true);
}

TEST(ColourManagement, WhenThereIsATransform) {
    CGDIColourTransform transform;
    DWORD               word = 7;
    EXPECT_FALSE(transform.HasRgbTransform() || transform.HasCmykTransform());
    // With no profile set there is nothing to do within one model: the calls return false and
    // leave the 7 in place. Going from RGB to inks still succeeds below, with the same inks that
    // CRGBColour gives for red without a transform.
    EXPECT_FALSE(transform.TransformRGBColour(255, &word, COLOR_RGB) ||
                 transform.TransformCMYKColour(1, &word, COLOR_CMYK));
    EXPECT_EQ(word, 7u);
    EXPECT_TRUE(transform.TransformRGBColour(255, &word, COLOR_CMYK));
    EXPECT_EQ(word, MakeKymc(0, 255, 179, 0));

    // The name is spelled in another case than elsewhere in these tests and still has to be found.
    transform.SetDestinationProfile(u"widegamutrgb.ICC", false);
    EXPECT_TRUE(transform.HasTransform(BM_RGBTRIPLETS, BM_xRGBQUADS));
    EXPECT_FALSE(transform.HasTransform(BM_RGBTRIPLETS, BM_KYMCQUADS) ||
                 transform.HasTransform(BM_KYMCA40, BM_xRGBQUADS));

    transform.SetLogColSpaceRgb(u"widegamutrgb.ICC");
    EXPECT_FALSE(transform.HasRgbTransform()) << "into itself";
    // Source and destination are the same here, yet a target profile makes a transform necessary,
    // because the colours have to pass through the press to be proofed.
    transform.SetTargetProfile(u"default_cmyk.icc");
    EXPECT_TRUE(transform.HasRgbTransform()) << "but proofed";
    transform.SetTargetProfile(u"");
    transform.SetLogColSpaceRgb(u"");
    EXPECT_TRUE(transform.HasRgbTransform()) << "from sRGB again";

    // A press named as if it were a screen
    transform.SetDestinationProfile(u"default_cmyk.icc", false);
    EXPECT_EQ(CRGBColour(0x123456).GetRGB(&transform), 0x123456u);
    EXPECT_FALSE(transform.HasRgbTransform());
}

TEST(ColourManagement, APicturesOwnSpaceAndIntent) {
    const auto     press = test::ToPress();
    LOGCOLORSPACEW wide;
    CColourSpaceTransform::InitLogColourSpace(&wide, u"WideGamutRGB.icc", LCS_GM_IMAGES);
    DWORD kymc = 0;
    ASSERT_TRUE(press.TransformBitmapColour(0x4060A0, &wide, &kymc, COLOR_RGB, COLOR_CMYK));
    // TransformBitmapColour returns cyan in the top byte, while Levels starts at the lowest, so
    // the word is reversed to line up with transicc's channel order.
    ExpectLikeTransicc(test::wideProfile, Levels(0x4060A0, 3), test::pressProfile,
                       Levels(ReverseInks(kymc), 4));
    // The same colour space asked for twice has to give the same handle, so a picture does not pay
    // for building a new transform on each call.
    EXPECT_EQ(press.GetTransform(false, &wide)->GetHTransform(),
              press.GetTransform(false, &wide)->GetHTransform());

    // An intent that was chosen wins over the flag for relative colours: the paper gets its own tone.
    CColourSpaceTransform paper;
    paper.SetLogColSpace(u"default_cmyk.icc", LCS_GM_IMAGES);
    paper.SetDestinationProfile(TovixICM::Srgb());
    DWORD rgb = 0;
    // CMYK 0 is paper without ink. The word is left at white here, so the absolute intent below
    // cannot pass on a stale value: its red has to come out under 240.
    EXPECT_TRUE(paper.TransformColour(0, &rgb, COLOR_CMYK, COLOR_RGB) && rgb == 0xFFFFFF);
    paper.SetLogColSpace(u"default_cmyk.icc", LCS_GM_ABS_COLORIMETRIC);
    EXPECT_TRUE(paper.TransformColour(0, &rgb, COLOR_CMYK, COLOR_RGB) && RedOf(rgb) < 240);

    const auto       screen   = test::ToWideScreen();
    const auto       rgbToRgb = screen.GetTransform(false, nullptr);
    const CRGBColour named(255, u"Red", 20);
    // The result is a plain colour: the tint of 20 is worked into the RGB value and the name is
    // gone. A CMYK colour does not fit an RGB transform and comes back unchanged, name included.
    EXPECT_TRUE(*rgbToRgb->TransformColour(named) == CRGBColour(named.GetRGB(&screen)));
    EXPECT_TRUE(*rgbToRgb->TransformColour(CCMYKColour(5, u"Ink")) == CCMYKColour(5, u"Ink"));
}

TEST(ColourManagement, RectanglesOfRawRows) {
    const auto         press = test::ToPress();
    std::vector<DWORD> pixels(4 * 3, 0x2040FF);
    BYTE* const        bytes = reinterpret_cast<BYTE*>(pixels.data());
    // The pixels hold blue in the lowest byte, unlike a COLORREF, so the expected inks come from
    // BGRtoCMYK.
    const DWORD        old = 0x2040FF, ink = CColour::BGRtoCMYK(old, &press);

    std::vector<DWORD> target(3 * 2);
    BYTE* const        targetBytes = reinterpret_cast<BYTE*>(target.data());
    // Two rows starting at row 1 would need three, and the target has two. The call must refuse
    // before it writes anything, since the zeros checked further down would show a partial copy.
    EXPECT_FALSE(press.TransformBitmapRect2CMYK(bytes, nullptr, BM_xRGBQUADS, 0, 0, 2, 2, 16, targetBytes, 1,
                                                1, 12, 2));
    EXPECT_TRUE(press.TransformBitmapRect2CMYK(bytes, nullptr, BM_xRGBQUADS, 0, 0, 2, 1, 16, targetBytes, 1,
                                               1, 12, 2));
    EXPECT_THAT(target, ElementsAre(0, 0, 0, 0, ink, ink));

    // Without a target the rectangle is converted in place. Column 2, row 1, two by two, in rows
    // of four pixels, touches indexes 6, 7, 10 and 11.
    EXPECT_TRUE(
        press.TransformBitmapRect2CMYK(bytes, nullptr, BM_xRGBQUADS, 2, 1, 2, 2, 16, nullptr, 0, 0, 0, 0));
    EXPECT_THAT(pixels, ElementsAre(old, old, old, old, old, old, ink, ink, old, old, ink, ink));
    EXPECT_FALSE(press.TransformBitmap2BGR(bytes, nullptr, 1, 1, bytes, BM_xRGBQUADS, BM_xRGBQUADS));
    // An empty rectangle succeeds although the same call for one pixel is refused, because there
    // is nothing left to convert.
    EXPECT_TRUE(press.TransformBitmap2BGR(bytes, nullptr, 0, 1, bytes, BM_xRGBQUADS, BM_xRGBQUADS));
}

TEST(ColourProfile, Texts) {
    const auto data  = Kernel::RefRawData::Load(FromUtf8(test::screenProfile));
    bool       valid = false;
    EXPECT_EQ(CColourProfile::GetDescription(data, &valid), u"sRGB");
    EXPECT_TRUE(valid);
    EXPECT_EQ(CColourProfile::GetDescription(CColourProfile::Data(), &valid), u"");
    EXPECT_FALSE(valid);
    EXPECT_TRUE(*CColourProfile::GetProfile(CColourProfile::OpenProfile(data)) == *data);
    EXPECT_TRUE(
        CColourProfile::IsMatchingProfile(CColourProfile::OpenProfile(data), TovixICM::Open(u"sRGB.icc")));
    // The built-in sRGB profile and the sRGB.icc file are different profiles to this comparison,
    // however alike their colours, and two null profiles do not match either.
    EXPECT_FALSE(CColourProfile::IsMatchingProfile(TovixICM::Srgb(), TovixICM::Open(u"sRGB.icc")));
    EXPECT_FALSE(CColourProfile::IsMatchingProfile(nullptr, nullptr));

    // GetSomeDescription falls back on the file name, without its extension for this profile and
    // whole for a file that is not there.
    EXPECT_EQ(CColourProfile::GetSomeDescription(u"WideGamutRGB.icc"), u"WideGamutRGB"); // of version 4
    EXPECT_EQ(CColourProfile::GetDescription(u"WideGamutRGB.icc"), u"Wide Gamut RGB");
    EXPECT_EQ(CColourProfile::GetSomeDescription(u"missing.icc"), u"missing.icc");
}

TEST(ColourProfileHostile, ATextLongerThanItsElementIsNone) {
    std::vector<BYTE> bytes   = test::ReadFile(test::screenProfile);
    const auto        element = TovixICM::Tag(TovixICM::OpenMemory(bytes), TovixICM::Signature("desc"));
    // The count is a big-endian number in bytes 8 to 11 of the element, so 0x0F in byte 10 claims
    // at least 3840 characters. The profile still opens, which leaves GetDescription to compare
    // the count with the element's size.
    std::ranges::search(bytes, element)[10] = 0x0F; // the count
    const HPROFILE profile                  = TovixICM::OpenMemory(bytes);
    ASSERT_TRUE(profile);
    EXPECT_EQ(CColourProfile::GetDescription(profile), u"");
}

TEST(ProfileEnumeratorThreads, ListsFollowTheFolders) {
    const test::OwnProfileFolders folders;
    fs::copy(test::screenProfile, folders.Shared("screen.icc"));
    fs::copy(test::pressProfile, folders.Shared("press.icc"));
    std::vector<BYTE> inkjet = test::ReadFile(test::screenProfile);
    // Bytes 12 to 15 of an ICC header hold the device class. This turns a copy of the sRGB profile
    // into a printer profile that still has RGB channels, so EnumPrinters lists it with false but
    // not with true.
    std::ranges::copy(std::string("prtr"), inkjet.begin() + 12);
    test::WriteFile(folders.Elsewhere("inkjet.icm"), inkjet);

    auto&                     profiles = CColourProfileEnumerator::Instance();
    // The callback refers to this semaphore, so monitoring has to stop before the test leaves this
    // scope.
    std::counting_semaphore<> notices(0);
    ASSERT_TRUE(profiles.StartMonitorICCDirectory([&] { notices.release(); }));

    const CString press = CColourProfile::GetDescription(u"press.icc");
    CStringArray  list;
    EXPECT_TRUE(profiles.EnumPrinters(list, false));
    EXPECT_THAT(list, ElementsAre(press, u"press.icc"));
    EXPECT_EQ(profiles.GetProfileFromDescription(u"sRGB"), u"screen.icc");
    EXPECT_EQ(profiles.GetDescriptionFromProfile(u"press.icc"), press);
    EXPECT_EQ(profiles.GetProfileFromDescription(u"press.icc"), u"");

    EXPECT_TRUE(CColourProfile::InstallProfile(FromUtf8(folders.Elsewhere("inkjet.icm"))));
    // One notice may arrive before the list is complete, so the list is read again after each. It
    // starts as one pair of description and file name; a wait that runs out after ten seconds ends
    // the loop and lets the check below report it.
    while (list.size() == 2 && notices.try_acquire_for(std::chrono::seconds(10)))
        profiles.EnumPrinters(list, false);
    EXPECT_THAT(list, ElementsAre(u"sRGB", u"inkjet.icm", press, u"press.icc"));
    profiles.EnumPrinters(list, true);
    EXPECT_THAT(list, ElementsAre(press, u"press.icc"));

    profiles.StopMonitorICCDirectory();
    EXPECT_TRUE(CColourProfile::UninstallProfile(u"inkjet.icm"));
    // Monitoring has stopped and no notice will come, so EnumPrinters has to find out by itself
    // that the profile is gone.
    profiles.EnumPrinters(list, false);
    EXPECT_THAT(list, ElementsAre(press, u"press.icc"));
}

} // namespace
