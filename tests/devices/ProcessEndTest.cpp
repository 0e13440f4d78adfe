#include "src/devices/BitmapRC.h"
#include "src/render/DrawingSessions.h"

#include <gtest/gtest.h>

#include <chrono>
#include <thread>

namespace TovixGDI {
namespace {

[[noreturn]] void EndWhileThreadsDraw() {
    for (int i = 0; i < 4; ++i)
        std::thread([] {
            for (;;) {
                CBitmapRC page;
                page.Create(CSize(600, 400), CBitmapRC::Depth32, CRect(0, 0, 240000, 160000));
                const CFontSession font(&page, CGDIFont(u"Liberation Sans", -20000));
                page.TextOutW(CPoint(10000, 40000), u"Anna Berg");
                page.Ellipse(CRect(0, 0, 200000, 100000));
            }
        }).detach();
    std::this_thread::sleep_for(std::chrono::milliseconds(500));
    std::exit(0);
}

TEST(ProcessEnd, DoesNoHarmToWhatStillDraws) {
    GTEST_FLAG_SET(death_test_style, "threadsafe");
    for (int i = 0; i < 5; ++i)
        EXPECT_EXIT(EndWhileThreadsDraw(), testing::ExitedWithCode(0), "");
}

} // namespace
} // namespace TovixGDI
