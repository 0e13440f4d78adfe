/*
 * Checks the conversion between screen colours and the four inks, by formula and by tables read
 * from a file. The made-up tables hold numbers that follow from the grid position, so each
 * expected result can be worked out. A test writes them to a temporary folder and names them with
 * SetFile; the first conversion after that loads them. A test that gives the shared mapper a table
 * has to take it away again, because the pixel rows convert through the same object.
 */
#include "platform/common/Bands.h"
#include "src/pixelops/CMYK_Mapper.h"
#include "src/pixelops/PictureSampler.h"
#include "tests/support/Files.h"
#include "tests/support/Pixels.h"

#include <gtest/gtest.h>

using namespace TovixGDI;
using Kernel::PackKymc;

namespace {

// 86 * 86 * 86 points of 4 inks, to which the second table adds 35 * 35 * 35 * 35 points of 3
// colours, 4501875 bytes.
constexpr size_t oneTable = 2544224, twoTables = 7046099;

// Inks: three times the grid numbers of red, green and blue, and that of red again. Colours: 7 times those of
// C, M, Y.
std::vector<BYTE> Tables() {
    std::vector<BYTE> bytes;
    // Grid points lie 3 apart, so the last one, 85, is exactly 255 and fits a byte. Blue runs
    // fastest.
    for (int i = 0; i < 86 * 86 * 86; ++i)
        for (const int number : {i / 86 / 86, i / 86 % 86, i % 86, i / 86 / 86})
            bytes.push_back(BYTE(3 * number));
    // Here the points lie 255 / 34 = 7.5 apart. Black runs fastest but does not enter the stored
    // colours.
    for (int i = 0; i < 35 * 35 * 35 * 35; ++i)
        for (const int number : {i / 35 / 35 / 35, i / 35 / 35 % 35, i / 35 % 35})
            bytes.push_back(BYTE(7 * number));
    return bytes;
}

} // namespace

TEST(Mapper, TheSingleOneServesThePixelRows) {
    EXPECT_EQ(&Kernel::CMYKMapper::Current(), CCMYK_Mapper::Instance());
}

TEST(Mapper, WithoutAccurateBlackHeavyInkIsDarker) {
    CCMYK_Mapper mapper;
    EXPECT_EQ(mapper.CMYKToRgb(0, 0, 0, 233), RGB(22, 22, 22));
    mapper.SetAccurateBlack(false);
    EXPECT_EQ(mapper.CMYKToRgb(0, 0, 0, 232), RGB(23, 23, 23));
    EXPECT_EQ(mapper.CMYKToRgb(0, 0, 0, 233), RGB(21, 21, 21));
}

TEST(Mapper, TablesAreLoadedOnceByWhicheverOfTheThreadsComesFirst) {
    const test::TempFolder folder;
    test::WriteFile(folder.Path("tables"), Tables());
    CCMYK_Mapper mapper;
    mapper.SetFile(folder.Name("tables"));
    ParallelFor(4, [&](int) {
        EXPECT_EQ(mapper.RgbToKymc(RGB(255, 3, 0)), PackKymc(255, 3, 0, 255));
        EXPECT_EQ(mapper.RgbToKymc(RGB(254, 4, 8)), PackKymc(254, 4, 8, 253)); // black by the least third
        EXPECT_EQ(mapper.RgbToKymc(RGB(254, 4, 9)), PackKymc(254, 4, 9, 252));
        EXPECT_EQ(mapper.CMYKToRgb(255, 7, 15, 255), RGB(238, 3, 14)); // 14/15 of a step counts as 14/30
    });
    ASSERT_TRUE(mapper.Save(folder.Name("copy")));
    EXPECT_EQ(test::ReadFile(folder.Path("copy")).size(), twoTables);
}

TEST(Mapper, ItsTableLeavesSampledGreysOnTheBlackPlate) {
    using TovixPixels::Layout;
    const test::TempFolder folder;
    test::WriteFile(folder.Path("tables"), Tables());
    CCMYK_Mapper::Instance()->SetFile(folder.Name("tables"));

    const auto sampled = [](Layout layout, uint64_t word) {
        const TovixPixels::View inks = test::Blank(Layout::Cmyka40, 1, 1);
        PictureSampler(test::Picture(layout, {word}), {}, {}).Sample(0, 0, 1, inks);
        return test::WordsOf(inks)[0];
    };
    EXPECT_EQ(sampled(Layout::Grey8, 0x30), 0xFFCF000000u);
    EXPECT_EQ(sampled(Layout::GreyA16, 0x4030), 0x40CF000000u);
    EXPECT_EQ(sampled(Layout::Rgb24, 0x303030), 0xFF30303030u);
    // The shared mapper outlives this test. The checks above do not return early, so this line is
    // reached even when one fails.
    CCMYK_Mapper::Instance()->SetFile({});
}

TEST(Mapper, HostileFilesLeaveTheFormulasOrTheOldTable) {
    const test::TempFolder  folder;
    const std::vector<BYTE> zeros(oneTable + 1);
    test::WriteFile(folder.Path("a"), std::span(zeros).first(oneTable - 1));
    CCMYK_Mapper mapper;
    mapper.SetFile(folder.Name("a"));
    // Naming a file reads nothing yet; the failure shows only after the first conversion.
    EXPECT_TRUE(mapper.CreatedOK());
    EXPECT_EQ(mapper.RgbToKymc(0), 255);
    EXPECT_FALSE(mapper.CreatedOK());
    EXPECT_FALSE(mapper.Save(folder.Name("b")));

    // One byte more than the first table is accepted, but it brings no second one.
    test::WriteFile(folder.Path("a"), zeros);
    EXPECT_EQ(mapper.RgbToKymc(0), 255); // not tried again until it is named again
    mapper.SetFile(folder.Name("a"));
    EXPECT_EQ(mapper.RgbToKymc(0), 0);
    EXPECT_EQ(mapper.KymcToRgb(0), 0xFFFFFF);
    EXPECT_FALSE(mapper.Create(folder.Name("missing")));
    // A failed Create keeps the table in use: the formula would give 255.
    EXPECT_EQ(mapper.RgbToKymc(0), 0);
}
