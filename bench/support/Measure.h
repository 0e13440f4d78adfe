#pragma once

#include <tbb/global_control.h>

#include <algorithm>
#include <chrono>
#include <cstdio>
#include <ctime>
#include <fstream>
#include <malloc.h>
#include <string>

namespace bench {

// The time that the process has worked, which a busy machine does not lengthen
struct ProcessorClock {
    static std::chrono::duration<double> now() {
        return std::chrono::duration<double>(double(std::clock()) / CLOCKS_PER_SEC);
    }
};

// The best of several runs, in milliseconds, with that many threads at most
template <class Clock = std::chrono::steady_clock, class Work>
double Time(Work work, int threads = 1) {
    const tbb::global_control limit(tbb::global_control::max_allowed_parallelism, threads);

    double best = 1e300, spent = 0;
    for (int run = 0; run < 3 || (spent < 500 && run < 50); ++run) {
        const auto start = Clock::now();
        work();
        const double taken = std::chrono::duration<double, std::milli>(Clock::now() - start).count();
        best               = std::min(best, taken);
        spent += taken;
    }
    return best;
}

// One line of the table; last, how many times faster ours is
inline void Report(const std::string& what, double ours, const std::string& peer, double theirs) {
    std::printf("%-58s %9.2f ms   %-22s %9.2f ms   x%.2f\n", what.c_str(), ours, peer.c_str(), theirs,
                theirs / ours);
    std::fflush(stdout);
}

template <class Ours, class Theirs>
void Compare(const std::string& what, Ours ours, const std::string& peer, Theirs theirs, int threads = 1) {
    Report(what, Time(ours, threads), peer, Time(theirs, threads));
}

// The most that the process has held since the last call, in megabytes
inline int TakePeakMemory() {
    std::ifstream status("/proc/self/status");
    int           kilobytes = 0;
    for (std::string word; status >> word;)
        if (word == "VmHWM:")
            status >> kilobytes;
    malloc_trim(0);
    std::ofstream("/proc/self/clear_refs") << 5;
    return kilobytes / 1024;
}

} // namespace bench
