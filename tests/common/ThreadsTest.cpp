/*
 * Runs the parallel loops and the memory manager under one thread and under many, and checks what
 * must hold on any schedule. The loop tests count visits per index in plain ints, which is enough
 * because an index belongs to one call alone. The manager tests use blocks that attach themselves
 * when made and detach when destroyed, so a block can be disposed of just as long as it lives.
 */
#include "platform/common/Bands.h"
#include "platform/common/Memory.h"
#include "platform/common/StartedLoop.h"

#include <gtest/gtest.h>
#include <tbb/global_control.h>

#include <atomic>
#include <thread>

namespace {

struct Block final : MemoryManager::IDisposable {
    // Atomic because a disposal started on one thread may empty a block that belongs to another.
    std::atomic<size_t> size;
    bool                needsForce;

    explicit Block(size_t bytes, bool stubborn = false) : size(bytes), needsForce(stubborn) {
        MemoryManager::GetInstance().Attach(this);
    }
    ~Block() { MemoryManager::GetInstance().Detach(this); }

    bool   CanDispose(bool force) const override { return force || !needsForce; }
    DWORD  GetChecksum() const override { return 0; }
    size_t Measure() const override { return size; }
    void   Dispose(bool) override {
        EXPECT_TRUE(MemoryManager::ManagedAllocate(100000)); // must not start disposing again
        size = 0;
    }
};

} // namespace

TEST(BandsThreads, AStartedLoopIsWholeWhenFinishedAndMayBeGivenUp) {
    for (const int threads : {1, 8}) {
        const tbb::global_control limit(tbb::global_control::max_allowed_parallelism, threads);
        std::vector<int>          met(1000), meanwhile(1000);
        StartedLoop               loop(1000, [&](int i) { ++met[i]; });
        ParallelFor(1000, [&](int i) { ++meanwhile[i]; });
        loop.Finish();
        EXPECT_EQ(met, std::vector<int>(1000, 1));
        EXPECT_EQ(meanwhile, met);

        EXPECT_THROW(StartedLoop(9, [](int) { throw std::bad_alloc(); }).Finish(), std::bad_alloc);
        std::atomic<int> running = 0;
        // The temporary goes at the end of this statement without Finish. Its destructor has to
        // wait for the bodies in progress, which still use `running` by reference.
        StartedLoop(1000, [&](int) {
            ++running;
            std::this_thread::yield();
            --running;
        });
        EXPECT_EQ(running, 0);
    }
}

TEST(BandsThreads, MeetEachRowOnceHoweverManyThereAre) {
    for (const int threads : {1, 8}) {
        const tbb::global_control limit(tbb::global_control::max_allowed_parallelism, threads);
        for (const int rows : {0, 1, 2, 1001}) {
            std::vector<int> met(rows);
            ParallelRows(rows, 100000, [&](int top, int bottom) {
                ParallelFor(bottom - top, [&](int i) { ++met[top + i]; });
            });
            EXPECT_EQ(met, std::vector<int>(rows, 1));
        }
    }
}

TEST(BandsThreads, LetAnExceptionOut) {
    const auto fail = [](int i) {
        if (i % 7 == 3)
            throw std::out_of_range("row");
    };
    EXPECT_THROW(ParallelFor(100, fail), std::out_of_range);
}

TEST(MemoryManager, DisposesTheLargestFirstAndUsesForceLast) {
    MemoryManager& manager = MemoryManager::GetInstance();
    const size_t   usual   = manager.GetBudget();
    Block          small(100), large(300), stubborn(500, true);
    manager.SetBudget(1000);
    // 900 + 100 just fits the budget of 1000. One byte more does not, so the 300 go and 600
    // remain. Under a budget of 550 the 100 go next, since the 500 need force.
    EXPECT_TRUE(MemoryManager::ManagedAllocate(100));
    EXPECT_EQ(small.size + large.size + stubborn.size, 900u);
    EXPECT_TRUE(MemoryManager::ManagedAllocate(101));
    EXPECT_EQ(small.size + large.size + stubborn.size, 600u);
    manager.SetBudget(550);
    EXPECT_EQ(small.size + large.size + stubborn.size, 500u);
    // Even with force only 500 bytes can be had, so the request fails although the stubborn block
    // is emptied.
    EXPECT_FALSE(manager.EmergencyManageMemory(601));
    EXPECT_EQ(stubborn.size, 0u);
    EXPECT_FALSE(MemoryManager::ManagedAllocate(SIZE_MAX));
    // The manager is shared by the whole process, so the budget must be put back for later tests.
    manager.SetBudget(usual);
}

TEST(MemoryManagerThreads, NeverCallsAnObjectThatHasGone) {
    ParallelFor(8, [](int) {
        for (int i = 0; i < 300; ++i) {
            // Each thread owns 1000 bytes but asks for 5000, so the manager reaches for blocks
            // that other threads are just destroying.
            const auto block = std::make_unique<Block>(1000);
            MemoryManager::GetInstance().EmergencyManageMemory(5000);
        }
    });
}
