// SANE's test devices

#include "platform/base/Text.h"
#include "tests/support/Scanning.h"
#include "tests/support/Workshop.h"

#include <gtest/gtest.h>

namespace test {
namespace {

// As a real one is used: nothing is prepared for us.
TEST(Scanner, TheTestDeviceScansInColourAndFromItsFeeder) {
    const Workshop shop;
    // SANE looks for dll.conf in this folder, and the file written next names just the test
    // backend, so scanners attached to the machine stay out.
    const Variable settings("SANE_CONFIG_DIR", ToUtf8(shop.Name("")));
    shop.Run("echo test > dll.conf;"
             "scanimage -d test:1 --mode Color --resolution 150 --format=pnm > theirs.pnm");

    ScanningHost host;
    const auto   sources = host.GetDatasources();
    ASSERT_EQ(sources.size(), 2u);
    // The second source is test:1, the device that scanimage has just read.
    host.SetDatasource(sources[1]);
    const std::vector<int> resolutions = host.GetSupportedDPIValues();
    ASSERT_EQ(resolutions.size(), 1200u);
    EXPECT_EQ(resolutions.front(), 1);

    ASSERT_EQ(host.Scan(-1, 150), 1u);
    // 80 by 100 mm at 150 dpi are 472.4 by 590.6 pixels, cut to whole ones.
    EXPECT_EQ(std::tuple(host.info.ImageWidth, host.info.ImageLength, host.info.XResolution),
              std::tuple(472, 590, 150));
    EXPECT_EQ(host.info.PixelType, TWPT_RGB);
    EXPECT_EQ(Difference({host.pages[0]}, {shop.See("theirs.pnm", host.pages[0])}), 0);
    EXPECT_EQ(host.GetStatus().ConditionCode, TWCC_SUCCESS);

    // Three pages are taken when three are asked for; asking for thirty ends with the ten that
    // there are.
    EXPECT_EQ(host.Scan(3, 20), 3u);
    EXPECT_EQ(host.Scan(30, 20), 10u) << "all that lie in the feeder";
}

} // namespace
} // namespace test
