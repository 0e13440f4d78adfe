/*
 * Ends processes that still have drawing to do and expects exit code 0. Each case is a death test
 * in the threadsafe style, which runs the test binary anew, so the child does not inherit threads
 * or drawing state from earlier tests. One child exits while four detached threads draw; the other
 * draws again in a static destructor.
 */
#include "src/devices/BitmapRC.h"
#include "src/render/DrawingSessions.h"
#include "tests/support/MixedPage.h"
#include "tests/support/PageMeasure.h"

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

// As a document of static life does when it saves its preview in its destructor
[[noreturn]] void DrawWhenMainHasEnded() {
    static struct Document {
        test::MixedPage             page  = test::MixedPage::Make();
        const Kernel::CPtr<CBitmap> shown = page.DrawInContext();

        ~Document() {
            // A mismatch leaves by _exit, as std::exit must not be called again while it runs
            // destructors.
            for (const auto& late : {page.DrawInContext(), page.DrawInTarget()})
                if (test::WrongPixels(*late, *shown) > 0.05)
                    _exit(1);
        }
    } document;
    std::exit(0);
}

TEST(ProcessEnd, LeavesDrawingToStaticObjects) {
    GTEST_FLAG_SET(death_test_style, "threadsafe");
    EXPECT_EXIT(DrawWhenMainHasEnded(), testing::ExitedWithCode(0), "");
}

TEST(ProcessEnd, DoesNoHarmToWhatStillDraws) {
    GTEST_FLAG_SET(death_test_style, "threadsafe");
    // Each exit catches the threads at a different point.
    for (int i = 0; i < 5; ++i)
        EXPECT_EXIT(EndWhileThreadsDraw(), testing::ExitedWithCode(0), "");
}

} // namespace
} // namespace TovixGDI
