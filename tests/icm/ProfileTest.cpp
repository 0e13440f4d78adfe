/*
 * Tests how colour profiles are opened, listed, installed and removed, and how broken ones are
 * turned away. The folder tests fill folders taken from test::OwnProfileFolders with known
 * profiles and look at them through TovixICM. The hostile ones ask for names that lead elsewhere
 * or alter the bytes of a good profile, and mostly expect an empty handle.
 */
#include "platform/icm/Transform.h"
#include "tests/support/Damage.h"
#include "tests/support/Profiles.h"

#include <gmock/gmock.h>

#include <sys/resource.h>

namespace {

namespace fs = std::filesystem;
using testing::ElementsAre;
using TovixICM::Signature;

// Writes the highest byte first, as ICC profiles store numbers: 0x01020304 becomes 1, 2, 3, 4.
// Four bytes must exist from at onwards.
void PutNumber(std::vector<BYTE>& bytes, size_t at, DWORD value) {
    for (int i = 0; i < 4; ++i)
        bytes[at + i] = BYTE(value >> (24 - 8 * i));
}

TEST(Profile, KeepsItsBytesAndTellsWhatItIs) {
    const HPROFILE press = TovixICM::DefaultCmyk();
    EXPECT_TRUE(std::ranges::equal(TovixICM::Bytes(press), test::ReadFile(test::pressProfile)));
    EXPECT_EQ(TovixICM::Class(press), Signature("prtr"));
    EXPECT_EQ(TovixICM::Space(press), Signature("CMYK"));
    EXPECT_EQ(TovixICM::Space(TovixICM::Srgb()), Signature("RGB "));

    const std::vector<BYTE> white = TovixICM::Tag(press, Signature("wtpt"));
    // An XYZ tag has four bytes for its type, four reserved and three numbers of four, which makes
    // 20.
    ASSERT_EQ(white.size(), 20u);
    EXPECT_EQ(TovixICM::ReadNumber(white.data()), Signature("XYZ "));
    EXPECT_TRUE(TovixICM::Tag(press, Signature("none")).empty());
    EXPECT_TRUE(TovixICM::Tag(nullptr, Signature("wtpt")).empty());
}

TEST(ProfileFolders, ListInstallAndUninstall) {
    const test::OwnProfileFolders folders;
    fs::create_directory(folders.Shared("vendor"));
    // The subfolder and the capitals test that the search goes deeper and ignores case in the
    // extension. The two files after the next one must stay out of the list: one has the wrong
    // extension, the other is 500 zero bytes.
    fs::copy(test::pressProfile, folders.Shared("vendor/Press.ICM"));
    fs::copy(test::screenProfile, folders.Shared("screen.icc"));
    fs::copy(test::screenProfile, folders.Shared("screen.bak"));
    test::WriteFile(folders.Shared("broken.icc"), std::vector<BYTE>(500));

    EXPECT_THAT(TovixICM::List(0, 0), ElementsAre(u"screen.icc", u"Press.ICM"));
    EXPECT_THAT(TovixICM::List(Signature("prtr"), 0), ElementsAre(u"Press.ICM"));
    EXPECT_THAT(TovixICM::List(0, Signature("RGB ")), ElementsAre(u"screen.icc"));
    EXPECT_TRUE(TovixICM::Open(u"press.icm"));
    EXPECT_FALSE(TovixICM::DefaultCmyk());

    // The user's profile hides the shared one of its name, and only his can go.
    fs::copy(test::wideProfile, folders.Elsewhere("screen.icc"));
    ASSERT_TRUE(TovixICM::Install(FromUtf8(folders.Elsewhere("screen.icc"))));
    EXPECT_FALSE(TovixICM::Install(FromUtf8(folders.Shared("broken.icc"))));
    // Two files now bear the name screen.icc, yet it is listed once.
    EXPECT_THAT(TovixICM::List(0, 0), ElementsAre(u"screen.icc", u"Press.ICM"));
    // The size tells which of the two was opened, so this relies on the wide and screen profiles
    // differing in length.
    EXPECT_EQ(TovixICM::Bytes(TovixICM::Open(u"screen.icc")).size(), fs::file_size(test::wideProfile));
    EXPECT_TRUE(TovixICM::Uninstall(u"screen.icc"));
    EXPECT_FALSE(TovixICM::Uninstall(u"screen.icc"));
    // With the user's copy gone the shared one shows again, so Open must not answer from what it
    // found earlier.
    EXPECT_EQ(TovixICM::Bytes(TovixICM::Open(u"screen.icc")).size(), fs::file_size(test::screenProfile));
}

TEST(ProfileFolders, AProfileThatCannotBeOpenedForNowIsNotMissing) {
    ASSERT_TRUE(TovixICM::Open(u"sRGB.icc"));
    rlimit usual{};
    ASSERT_EQ(getrlimit(RLIMIT_NOFILE, &usual), 0);
    // A soft limit of 0 makes each new open fail. The hard limit stays as it was, otherwise the
    // usual one could not be restored below.
    const rlimit none{0, usual.rlim_max};
    ASSERT_EQ(setrlimit(RLIMIT_NOFILE, &none), 0);
    // An empty handle would say that no such profile exists, so a passing shortage has to throw.
    // EXPECT rather than ASSERT lets the test go on to restore the limit.
    EXPECT_THROW(TovixICM::Open(u"sRGB.icc"), std::bad_alloc);
    setrlimit(RLIMIT_NOFILE, &usual);
}

TEST(ProfileHostile, NamesLeadNowhereOutsideTheFolders) {
    const test::OwnProfileFolders folders;
    fs::create_directories(folders.User());
    fs::copy(test::screenProfile, folders.Elsewhere("secret.icc"));
    fs::copy(test::screenProfile, folders.Shared("shared.icc"));
    fs::create_directory_symlink(folders.Shared(), folders.User("link"));
    // This link leads back to its own folder, so a search that followed it blindly would never
    // end.
    fs::create_directory_symlink(folders.User(), folders.User("circle"));

    // Absolute paths, steps upwards with either slash, a device that can be read without end, a
    // bare parent folder and an empty name.
    for (const std::string& name : {folders.Elsewhere("secret.icc"), folders.User("../../../secret.icc"),
                                    std::string("../../../secret.icc"), std::string("..\\..\\..\\secret.icc"),
                                    std::string("/dev/zero"), std::string(".."), std::string()}) {
        EXPECT_FALSE(TovixICM::Open(FromUtf8(name))) << name;
        EXPECT_FALSE(TovixICM::Uninstall(FromUtf8(name))) << name;
    }
    // An absolute path is accepted when it leads into a profile folder, so what counts is where
    // the name ends up.
    EXPECT_TRUE(TovixICM::Open(FromUtf8(folders.Shared("shared.icc"))));
    EXPECT_FALSE(TovixICM::Uninstall(u"shared.icc"));
    EXPECT_TRUE(fs::exists(folders.Elsewhere("secret.icc")) && fs::exists(folders.Shared("shared.icc")));

    LOGCOLORSPACEW endless{.lcsCSType = LCS_CALIBRATED_RGB};
    // Fills the whole array and leaves no terminating zero, so the name has to be bounded by the
    // array's size.
    std::ranges::fill(endless.lcsFilename, u'x');
    EXPECT_FALSE(TovixICM::Make(endless, TovixICM::Srgb(), nullptr, 0));
}

TEST(ProfileHostile, LyingSizesAreRefused) {
    const std::vector<BYTE> good      = test::ReadFile(test::screenProfile);
    // The ICC header takes 128 bytes and the tag count follows. The first tag entry starts at 132
    // with its signature, then its offset at 136 and its size at 140.
    constexpr size_t        wholeSize = 0, tagCount = 128, firstOffset = 136, firstSize = 140;
    for (const size_t at : {wholeSize, tagCount, firstOffset, firstSize})
        for (const DWORD lie : {DWORD(good.size() + 1), 0x7FFFFFFFu, 0xFFFFFFFFu}) {
            // One byte too many catches a wrong comparison, and the two huge values catch sums
            // that overflow.
            std::vector<BYTE> bytes = good;
            PutNumber(bytes, at, lie);
            EXPECT_FALSE(TovixICM::OpenMemory(bytes)) << at << ' ' << lie;
        }
}

TEST(ProfileHostile, DamagedOnesTranslateOrAreRefused) {
    int translated = 0;
    for (const auto& [path, format] : {std::pair(test::profileFolder + "LStar-RGB.icc", BM_xRGBQUADS),
                                       std::pair(test::otherPress, BM_KYMCQUADS)})
        test::ForEachDamaged(test::ReadFile(path), 200, [&, format = format](std::vector<BYTE> bytes) {
            const HPROFILE profile   = TovixICM::OpenMemory(std::move(bytes));
            DWORD          pixels[4] = {0, 0xFFFFFFFF, 0x12345678, 0xFF00FF00};
            // A refused profile leaves Make or Bitmap without success and adds 0. The pixels are
            // translated in place.
            translated +=
                TovixICM::Bitmap(TovixICM::Make(profile, TovixICM::Srgb(), nullptr, LCS_GM_IMAGES, 0), pixels,
                                 format, 4, 1, 0, pixels, BM_xRGBQUADS, 0);
            // The way back need not succeed, it just has to return, so its result is not counted.
            TovixICM::Bitmap(
                TovixICM::Make(TovixICM::Srgb(), profile, nullptr, LCS_GM_IMAGES, USE_RELATIVE_COLORIMETRIC),
                pixels, BM_xRGBQUADS, 4, 1, 0, pixels, format, 0);
        });
    // Without this the test would also pass if all damaged profiles were refused.
    EXPECT_GT(translated, 100);
}

} // namespace
