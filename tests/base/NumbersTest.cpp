/*
 * Pins down the edge cases of number conversion, rectangles, message boxes and global memory, with
 * expected values given by hand or worked out in wider arithmetic. The host test swaps callbacks
 * in the shared Host() and must reset them at the end, or later tests would still call them.
 */
#include "platform/base/GlobalMemory.h"
#include "platform/base/Host.h"
#include "platform/base/Verify.h"

#include <gtest/gtest.h>

#include <cmath>
#include <random>
#include <thread>

TEST(Numbers, HostileValuesRoundAndSaturate) {
    const struct {
        double value;
        // Ties in halfUp go towards plus infinity, so -2.5 gives -2, while halfEven takes -3.5 to
        // -4.
        int    towardZero, halfUp, halfEven;
    } cases[] = {{2.5, 2, 3, 2},
                 {3.5, 3, 4, 4},
                 {-2.5, -2, -2, -2},
                 {-3.5, -3, -3, -4},
                 {-0.7, 0, -1, -1},
                 {NAN, 0, 0, 0},
                 {1e300, INT32_MAX, INT32_MAX, INT32_MAX},
                 {-INFINITY, INT32_MIN, INT32_MIN, INT32_MIN}};
    for (const auto& c : cases) {
        EXPECT_EQ(ToInt(c.value), c.towardZero) << c.value;
        EXPECT_EQ(RoundHalfUp(c.value), c.halfUp) << c.value;
        EXPECT_EQ(RoundHalfEven(c.value), c.halfEven) << c.value;
    }
    EXPECT_EQ(Clamp<BYTE>(-1), 0);
    EXPECT_EQ(Clamp<int>(UINT64_MAX), INT32_MAX);
    EXPECT_EQ(Clamp<int64_t>(9.3e18), INT64_MAX);
}

TEST(Numbers, MulDivAgreesWithWideArithmetic) {
    std::mt19937 random(1);
    // The random shift mixes small and large magnitudes, so zero divisors and results that fit
    // both turn up.
    const auto   any = [&] { return int32_t(random()) >> random() % 32; };
    for (int i = 0; i < 100000; ++i) {
        const int32_t     a = any(), b = any(), c = any();
        // A zero divisor is given 1e10, which is out of range and so expects -1, like an overflow.
        const long double exact = c ? std::round(static_cast<long double>(int64_t(a) * b) / c) : 1e10;
        ASSERT_EQ(MulDiv(a, b, c), exact >= INT32_MIN && exact <= INT32_MAX ? int32_t(exact) : -1)
            << a << " " << b << " " << c;
    }
}

TEST(Rectangles, UnionsLeaveFlatOnesOutAndBoundsCountThem) {
    // The second rectangle has no height, so a union skips it, but bounds include it.
    const CRect square(0, 0, 10, 10), level(20, 5, 30, 5);
    CRect       result(1, 1, 2, 2);
    EXPECT_FALSE(result.IntersectRect(square, CRect(10, 0, 20, 10)));
    EXPECT_EQ(result, CRect());
    result.UnionRect(level, square);
    EXPECT_EQ(result, square);

    TCRect bounds;
    EXPECT_EQ((bounds |= level).Get(), level);
    EXPECT_EQ((bounds |= CRect()).Get(), level);
    TCRect points;
    EXPECT_EQ(((points |= CPoint(0, 0)) |= CPoint(4, 5)).Get(), CRect(0, 0, 4, 5));

    CRect plane(INT32_MIN, INT32_MIN, INT32_MAX, INT32_MAX);
    plane.InflateRect(5, 5);
    // The true width exceeds an int and is capped.
    EXPECT_EQ(plane.Width(), INT32_MAX);
    EXPECT_FALSE(plane.IsRectEmpty());
}

TEST(Host, IsAskedOnTheMainThreadOnlyAndLogsAPlaceTenTimes) {
    int logged = 0;
    Host().log = [&](std::string_view) { ++logged; };
    for (int i = 0; i < 20; ++i)
        EXPECT_FALSE(TC_VERIFY(i < 0));
    EXPECT_EQ(logged, 10);

    Host().ask = [](const CString&, int, unsigned) { return IDCANCEL; };
    EXPECT_EQ(AfxMessageBox(u"Go on?", 4), IDCANCEL);
    std::jthread([] {
        // Off the main thread the callback is not asked, or this would be IDCANCEL.
        EXPECT_EQ(AfxMessageBox(u"Go on?", 4), IDYES);
        EXPECT_EQ(AfxMessageBox(u"Overwrite?", 4, 18), IDNO);
    }).join();
    Host() = {};
}

TEST(GlobalMemory, HostileHandlesAreNoBlocks) {
    const HGLOBAL block = GlobalAlloc(100);
    EXPECT_EQ(GlobalSize(GlobalHandle(GlobalLock(block))), 100u);
    GlobalFree(block);
    // Freeing a block twice must do no harm.
    GlobalFree(block);
    EXPECT_EQ(GlobalLock(block), nullptr);
    EXPECT_EQ(GlobalHandle(&block), nullptr);
}
