#pragma once

#include "platform/objects/RefCount.h"

#include <atomic>

namespace TovixGDI {

// Through it those who record and replay a page ask each other to stop. Any thread may use it.
class AbortFlag : public Kernel::CRefCount {
public:
    bool IsAborting() const { return Value().load(std::memory_order_relaxed) != running; }
    void Abort() { SetAbort(true); }
    void SetAbort(bool abort) { Value().store(abort ? asked : running, std::memory_order_relaxed); }

    // A recording that takes too long aborts in a way of its own, which can be taken back without wiping an
    // abort that somebody asked for.
    void SetOverrun() { Change(running, overrun); }
    void ClearOverrun() { Change(overrun, running); }

    volatile int* GetPtr() { return &value; } // for code that polls it: not 0 while aborting

private:
    static constexpr int running = 0, asked = 1, overrun = 2;

    std::atomic_ref<int> Value() const { return std::atomic_ref(value); }
    void Change(int from, int to) { Value().compare_exchange_strong(from, to, std::memory_order_relaxed); }

    mutable int value = running;
};

} // namespace TovixGDI
