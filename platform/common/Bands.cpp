#include "platform/common/Bands.h"

#include "platform/base/ProcessEnd.h"
#include "platform/common/AskingThread.h"
#include "platform/common/StartedLoop.h"

#include <tbb/global_control.h>
#include <tbb/task_arena.h>

#include <atomic>
#include <chrono>
#include <condition_variable>
#include <exception>
#include <mutex>
#include <sched.h>
#include <thread>
#include <utility>

// The threads are our own, because TBB's end the process when one of them cannot start the next. Of TBB there
// remain the limits that a host sets there.

namespace bands {
namespace {

// Belongs to the thread that asks for it. That thread works on no other loop while it waits, so it never
// meets its own locks, and a loop ends even when no other thread comes.
struct Loop {
    void (*const call)(void*, int);
    void* const function;
    const int   count, threads;

    const unsigned     asking = AskingThread::Get();
    std::atomic<int>   next = 0, helpers = 0;
    std::atomic_flag   failed;
    std::exception_ptr thrown;
    Loop*              older = nullptr;

    void Work() noexcept {
        try {
            for (int i; (i = next.fetch_add(1, std::memory_order_relaxed)) < count;)
                call(function, i);
        } catch (...) {
            next = count;
            if (!failed.test_and_set())
                thrown = std::current_exception();
        }
    }
};

thread_local int threadsOfHelpedLoop = 0;

// Loops follow one another closely, and waking a thread takes longer than many of them.
template <class Condition>
bool ComesSoon(Condition holds) {
    using Clock    = std::chrono::steady_clock;
    const auto end = Clock::now() + std::chrono::microseconds(200);
    while (!holds()) {
        if (Clock::now() > end)
            return false;
        std::this_thread::yield();
    }
    return true;
}

class Pool {
public:
    static Pool& Instance() {
        static Pool& pool = *new Pool; // never destroyed: its threads sleep until the process ends
        return pool;
    }

    void Offer(Loop& loop) {
        {
            const std::lock_guard lock(mutex);
            StartThreads(loop.threads - 1);
            loop.older = std::exchange(newest, &loop);
            ++offers;
        }
        offered.notify_all();
    }

    void Withdraw(Loop& loop) {
        std::unique_lock lock(mutex);
        Loop**           link = &newest;
        while (*link != &loop)
            link = &(*link)->older;
        *link = loop.older;
        lock.unlock();

        const auto isLeft = [&] { return loop.helpers == 0; };
        if (ComesSoon(isLeft))
            return;
        lock.lock();
        left.wait(lock, isLeft);
    }

private:
    void StartThreads(int wanted) noexcept try {
        for (; started < wanted; ++started)
            std::thread([this, number = started + 1] { Serve(number); }).detach();
    } catch (const std::exception&) { // those that there are do the work
    }

    // A loop for n threads gets the first n - 1, so that nested loops keep to the limit together.
    Loop* FindWork(int number) const {
        Loop* loop = newest;
        while (loop && (number >= loop->threads || loop->next >= loop->count))
            loop = loop->older;
        return loop;
    }

    [[noreturn]] void Serve(int number) {
        for (std::unique_lock lock(mutex);;) {
            if (Loop* const loop = FindWork(number)) {
                ++loop->helpers;
                lock.unlock();
                threadsOfHelpedLoop = loop->threads;
                AskingThread::Set(loop->asking);
                loop->Work();
                lock.lock();
                if (--loop->helpers == 0) // it may be gone at once
                    left.notify_all();
            } else {
                const auto isNew = [this, seen = offers.load()] { return offers != seen; };
                lock.unlock();
                ComesSoon(isNew);
                lock.lock();
                offered.wait(lock, isNew);
            }
        }
    }

    std::mutex              mutex;
    std::condition_variable offered, left;
    std::atomic<unsigned>   offers  = 0;
    Loop*                   newest  = nullptr;
    int                     started = 0;
};

} // namespace

void Run(int count, void (*call)(void*, int), void* function) {
    Loop       loop{call, function, count, count > 1 ? GetMostThreads() : 1};
    const bool shared = loop.threads > 1;
    if (shared)
        Pool::Instance().Offer(loop);
    loop.Work();
    if (shared)
        Pool::Instance().Withdraw(loop);
    if (loop.thrown)
        std::rethrow_exception(loop.thrown);
}

int GetMostThreads() {
    if (threadsOfHelpedLoop)
        return threadsOfHelpedLoop;
    // TBB's limits go when the process ends. What still draws then gets no help.
    static std::mutex                  mutex;
    static bool                        isEnding = false;
    [[maybe_unused]] static const bool ends     = AtProcessEnd([] {
        const std::lock_guard lock(mutex);
        isEnding = true;
    });
    const std::lock_guard              lock(mutex);
    if (isEnding)
        return 1;
    const size_t allowed = tbb::global_control::active_value(tbb::global_control::max_allowed_parallelism);
    return int(std::min<size_t>(tbb::this_task_arena::max_concurrency(), allowed));
}

} // namespace bands

struct StartedLoop::State {
    State(int count, std::function<void(int)> body)
        : function(std::move(body)), loop{[](void* state, int index) {
        static_cast<State*>(state)->function(index);
                                          },
                                          this, count, bands::GetMostThreads()} {
        if (loop.threads > 1)
            bands::Pool::Instance().Offer(loop);
    }

    void End() {
        if (!std::exchange(ended, true) && loop.threads > 1)
            bands::Pool::Instance().Withdraw(loop);
    }

    std::function<void(int)> function;
    bands::Loop              loop;
    bool                     ended = false;
};

StartedLoop::StartedLoop(int count, std::function<void(int)> function)
    : state(std::make_unique<State>(count, std::move(function))) {}

StartedLoop::~StartedLoop() {
    state->loop.next = state->loop.count;
    state->End();
}

void StartedLoop::Finish() {
    state->loop.Work();
    state->End();
    if (state->loop.thrown)
        std::rethrow_exception(state->loop.thrown);
}

int Kernel::GetNumberOfCPUsWithAffinity() {
    cpu_set_t usable;
    if (sched_getaffinity(0, sizeof usable, &usable) == 0)
        return CPU_COUNT(&usable);
    return int(std::max(1u, std::thread::hardware_concurrency()));
}
