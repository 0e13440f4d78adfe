#include "platform/common/Bands.h"

#include <tbb/global_control.h>
#include <tbb/parallel_for.h>
#include <tbb/task_arena.h>

#include <atomic>
#include <exception>
#include <mutex>
#include <sched.h>
#include <thread>
#include <vector>

namespace bands {

#ifdef __SANITIZE_THREAD__

// The installed TBB is not instrumented, so the sanitizer would see races in every loop: plain threads
// instead.
void Run(int count, void (*call)(void*, int), void* function) {
    std::atomic<int>   next = 0;
    std::exception_ptr thrown;
    std::mutex         mutex;
    const auto         work = [&] {
        try {
            for (int i; (i = next.fetch_add(1, std::memory_order_relaxed)) < count;)
                call(function, i);
        } catch (...) {
            const std::lock_guard lock(mutex);
            thrown = std::current_exception();
        }
    };
    std::vector<std::jthread> threads;
    for (int i = std::min(count, GetMostThreads()); i > 0; --i)
        threads.emplace_back(work);
    threads.clear();
    if (thrown)
        std::rethrow_exception(thrown);
}

#else

void Run(int count, void (*call)(void*, int), void* function) {
    // Isolated: a waiting thread must not take up an outer task and meet its own locks.
    tbb::this_task_arena::isolate([&] {
        tbb::parallel_for(
            0, count, [&](int i) { call(function, i); }, tbb::simple_partitioner{});
    });
}

#endif

int GetMostThreads() {
    const size_t allowed = tbb::global_control::active_value(tbb::global_control::max_allowed_parallelism);
    return int(std::min<size_t>(tbb::this_task_arena::max_concurrency(), allowed));
}

} // namespace bands

int Kernel::GetNumberOfCPUsWithAffinity() {
    cpu_set_t usable;
    if (sched_getaffinity(0, sizeof usable, &usable) == 0)
        return CPU_COUNT(&usable);
    return int(std::max(1u, std::thread::hardware_concurrency()));
}
