/*
 * Checks the small value types against exact results: random numbers, angles, gradients, splines,
 * interpolation, matrices, rectangle lists, compression and progress. Each test builds its own
 * objects and compares them with figures worked out beforehand or with a plain count. The progress
 * tests go furthest into shared state, since children pass their movement to a parent and the
 * host's taskbar hook is global.
 */
#include "platform/common/Values.h"
#include "platform/base/Host.h"
#include "platform/common/Compress.h"
#include "platform/common/Gradient.h"
#include "platform/common/Interpolater.h"
#include "platform/common/Matrix.h"
#include "platform/common/Progress.h"
#include "platform/common/RectList.h"
#include "platform/common/Spline.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <memory>
#include <tuple>

namespace {

// Rising in the lowest lane, falling in the next, 10 and 20 in the others
struct Ramp : Kernel::CGradient {
    WORD     GetSingleValueFixed(double t) const override { return WORD(RoundHalfUp(t * 255 * 128)); }
    // Each 16-bit lane holds a value with 7 fractional bits, so 10 is stored as 1280. The largest,
    // 255 * 128 = 32640, still fits its lane and cannot spill into the next.
    uint64_t GetQuadValueFixed(double t) const override {
        return GetSingleValueFixed(t) | uint64_t(GetSingleValueFixed(1 - t)) << 16 | 10ull * 128 << 32 |
               20ull * 128 << 48;
    }
    Kernel::CPtr<CGradient> MakeClone() const override { return Kernel::MakePtr<Ramp>(); }
};

} // namespace

TEST(Values, RandomNumbersAndQuarterTurnsAreExact) {
    TCRandom random(1);
    // The sequence that the Windows C runtime's rand gives after srand(1).
    for (const int expected : {41, 18467, 6334})
        EXPECT_EQ(random(), expected);
    // Angles are in hundredths of a degree, so -9000 is a quarter turn back. Quarter turns are
    // compared exactly, where a sine of a rounded pi would leave a small remainder.
    EXPECT_EQ(TCAngle(-9000).Sin(), -1);
    EXPECT_EQ(TCAngle(27000).Cos(), 0);
    EXPECT_NEAR(TCAngle(-15000).Sin(), -0.5, 1e-15);
}

TEST(Gradient, TableOfARampIsTheRampWhateverTheSamples) {
    for (const int samples : {2, 7, 256, 100000}) {
        Kernel::CGradientTable bytes, words;
        bytes.CreateBytes(Ramp(), samples);
        words.CreateDwords(Ramp(), samples, 27);
        for (DWORD i = 0; i < 256; ++i) {
            ASSERT_EQ(bytes.GetByteValue(i / 255.), i);
            // Here 0x8000 stands for 1, and the lowest lane ends in the highest byte. For i = 51
            // the position is 6554 and the result 0x33CC0A14.
            ASSERT_EQ(words.GetDwordValue(MulDiv(i, 0x8000, 255)), i << 24 | (255 - i) << 16 | 10 << 8 | 20);
        }
    }
}

TEST(Spline, AgreesWithSciPysMonotoneCubic) {
    Kernel::CSpline spline;
    // The knots come out of order, so the spline has to sort them by x. Beyond the ends it holds
    // the outer values: 0 at -1 and 0.9 at 7.
    for (const auto& [x, y] : {std::pair{3., 5.}, {0, 0}, {6, 0.9}, {1, 2}, {2.5, 2.2}, {5, 1}})
        spline.AddKnot(x, y);
    for (const auto& [x, y] : {std::pair{-1., 0.},
                               {0.3, 0.819034336283},
                               {1, 2},
                               {1.7, 2.08892348357},
                               {2.8, 4.02926451613},
                               {4.1, 2.74812019231},
                               {5.6, 0.918584615385},
                               {7, 0.9}})
        EXPECT_NEAR(spline.Interpolate(x), y, 1e-10) << x;
}

TEST(Interpolater, TakesTheShorterWayRoundAndRoundsHalvesUp) {
    // 15 lies a quarter of the way from 10 to 30. Between -2 and 0 that is -1.5, which rounds up
    // to -1. From 10 to 290 the way back is 80 instead of 280, and a quarter of it leads to -10,
    // which is 350.
    const TCInterpolater quarter(10, 15, 30);
    EXPECT_EQ(quarter.Between(-2, 0), -1);
    EXPECT_EQ(quarter.BetweenMod(10, 290, 360), 350);
    EXPECT_EQ(quarter.BetweenColour(0xFF000000, 0x000064FF), 0xBF001940);
    EXPECT_EQ(quarter.CloneInverted()->AsTransparency(), 191);
}

TEST(Matrix, InvertsOrSaysThatItCannot) {
    // The first element is 0, so elimination has to exchange rows before it can divide.
    const auto inverse = Kernel::CMatrix<3>{{0, 1, 2, 1, 0, 3, 4, -3, 8}}.Inverse(1e-12);
    ASSERT_TRUE(inverse);
    const double expected[] = {-4.5, 7, -1.5, -2, 4, -1, 1.5, -2, 0.5};
    for (int i = 0; i < 9; ++i)
        EXPECT_NEAR(inverse->d[i], expected[i], 1e-12);
    // The determinant is 0.1, far above 1e-12. The matrix counts as singular only when the
    // tolerance is taken relative to the size of its elements.
    EXPECT_FALSE((Kernel::CMatrix<2>{{1e6, 2e6, 2e6, 4e6 + 1e-7}}.Inverse(1e-12)));
}

TEST(RectList, CoversEachPointOfTheUnionOnce) {
    TCRandom           random(1);
    Kernel::CRectList  list;
    std::vector<CRect> added;
    // Sizes may be 0, so empty rectangles are added too. Corners reach 29 + 11 = 40 at most, which
    // the 42 by 42 grid below covers.
    for (int i = 0; i < 30; ++i)
        list.AddUnion(
            added.emplace_back(CPoint(random() % 30, random() % 30), CSize(random() % 12, random() % 12)));
    for (int i = 0; i < 42 * 42; ++i) {
        const auto holds = [&](const CRect& rect) { return rect.PtInRect({i % 42, i / 42}); };
        // The right side is 0 or 1, so a point held by two rectangles of the list fails as surely
        // as one that is missed.
        ASSERT_EQ(std::ranges::count_if(list, holds), std::ranges::any_of(added, holds));
    }
}

TEST(Compression, HostileLengthsFail) {
    const std::string text(1000, 'a');
    const auto        packed = TCCompressorZLib().CompressAlloc(text.data(), text.size());
    std::string       out(1001, 0);
    for (const size_t length : {0, 999, 1000, 1001})
        EXPECT_EQ(TCCompressorZLib::Expand(out.data(), length, packed->GetData(), packed->GetSize()),
                  length == 1000);
    // A zlib stream ends with a checksum. Without its last byte the expansion must fail even
    // though all 1000 bytes could have been written.
    EXPECT_FALSE(TCCompressorZLib::Expand(out.data(), 1000, packed->GetData(), packed->GetSize() - 1));
    EXPECT_EQ(TCCRC32::DataCRC32("123456789", 9), 0xCBF43926);
}

TEST(Progress, ASubRangeMovesItsParentByItsWholeWeight) {
    TCProgress progress;
    progress.SetRange(0, 120, 12, false);
    progress.StepIt();
    {
        // The sub-range stands for 3 of the parent's steps of 12. The parent stays at 12 while it
        // runs, and gets all 36 at its end although only 1 of 4 was done.
        const ProgressSubRange tiles(&progress, 3, 4);
        progress.OffsetPos(1);
        EXPECT_EQ(progress.GetPos(), 12);
    }
    EXPECT_EQ(progress.GetPos(), 48);

    // Both calls return whether it was disabled before. Complete in between has no effect, so the
    // position is still 48.
    EXPECT_FALSE(progress.Disable(false));
    progress.Complete();
    EXPECT_TRUE(progress.Enable(false));
    EXPECT_EQ(progress.GetPos(), 48);
    // 48 + INT32_MAX does not fit an int, so the sum has to be limited to the range without
    // overflowing.
    progress.OffsetPos(INT32_MAX);
    EXPECT_EQ(progress.GetPos(), 120);
}

TEST(Progress, CallsReachTheInnermostChild) {
    TCProgress progress, child;
    progress.SetRange(0, 120, 12, false);
    progress.AttachChild(&child, 5);
    progress.SetPercentRange(false);
    progress.SetPos(50);
    EXPECT_EQ(child.GetPos(), 50);
    EXPECT_EQ(progress.GetPos(), 0);

    TCProgress grandchild;
    child.AttachChild(&grandchild, 20);
    // Called on the child, these go on to the grandchild, which begins at 10 and steps to 15.
    // Detaching through the outermost likewise removes the grandchild, whose 20 steps of 1 take
    // the child from 50 to 70.
    child.SetLower(10);
    child.SetUpper(30);
    child.SetStep(5);
    child.Begin();
    child.StepIt();
    EXPECT_EQ(grandchild.GetPos(), 15);
    progress.DetachChild(true);
    EXPECT_EQ(child.GetPos(), 70);
}

TEST(Progress, TheTaskbarFollows) {
    using Shown = std::tuple<int, uint64_t, uint64_t>;
    Shown shown;
    Host().taskbar = [&](int state, uint64_t done, uint64_t total) { shown = {state, done, total}; };
    {
        TCProgress progress;
        // The taskbar counts from the lower end: position 14 is shown as 4, and two more steps of
        // 4 extend the total from 20 to 28.
        progress.SetRange(10, 30, 4, true);
        progress.StepIt();
        progress.ExtendRange(2);
        EXPECT_EQ(shown, Shown(2, 4, 28));
        progress.Disable(true);
        EXPECT_EQ(shown, Shown(8, 4, 28));
    }
    EXPECT_EQ(std::get<0>(shown), 0);
    // The hook holds a reference to the local `shown`, so it must not stay behind.
    Host().taskbar = nullptr;
}

TEST(Progress, AChildThatGoesDetachesItselfThroughItsParent) {
    struct Bar : TCProgress {
        int shown = 0;

        void DetachChild(bool complete) override {
            TCProgress::DetachChild(complete);
            shown = GetPos();
        }
    } bar;
    bar.SetRange(0, 100, 10, false);
    // The child is destroyed at the end of this statement. Its destructor must reach the
    // overridden DetachChild, or `shown` would stay 0 instead of 3 steps of 10.
    bar.AttachChild(std::make_unique<TCProgress>().get(), 3);
    EXPECT_EQ(bar.shown, 30);
}
