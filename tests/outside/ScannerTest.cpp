// SANE's test devices

#include "platform/base/Text.h"
#include "tests/support/Scanning.h"
#include "tests/support/Workshop.h"

#include <gtest/gtest.h>

namespace test {
namespace {

TEST(Scanner, TheTestFeederScansItsPages) {
    const Workshop shop;
    const Variable settings("SANE_CONFIG_DIR", ToUtf8(shop.Name("")));
    shop.Run("echo test > dll.conf; printf 'mode Color\\ntest-picture \"Color pattern\"\\n"
             "scan-source \"Automatic Document Feeder\"\\n' > test.conf;"
             "scanimage -d test:1 --resolution 150 --format=pnm > theirs.pnm");

    ScanningHost host;
    const auto   sources = host.GetDatasources();
    ASSERT_EQ(sources.size(), 2u);
    host.SetDatasource(sources[1]);
    const std::vector<int> resolutions = host.GetSupportedDPIValues();
    ASSERT_EQ(resolutions.size(), 1200u);
    EXPECT_EQ(resolutions.front(), 1);

    ASSERT_EQ(host.Scan(-1, 150), 10u);
    EXPECT_EQ(std::tuple(host.info.ImageWidth, host.info.ImageLength, host.info.XResolution),
              std::tuple(472, 590, 150));
    EXPECT_EQ(Difference({host.pages[9]}, {shop.See("theirs.pnm", host.pages[9])}), 0);
    EXPECT_EQ(host.GetStatus().ConditionCode, TWCC_SUCCESS);
    EXPECT_EQ(host.Scan(3, 20), 3u);

    for (const auto& [mode, depth] : {std::pair("depth 1", 1), {"depth 16", 8}}) { // grey, from the glass
        shop.Run(FormatA("printf 'test-picture Grid\\n%s\\n' > test.conf", mode));
        EXPECT_EQ(host.Scan(-1, 30), 1u);
        EXPECT_EQ(host.info.BitsPerPixel, depth);
    }
}

} // namespace
} // namespace test
