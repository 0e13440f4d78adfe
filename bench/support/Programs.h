// Beside a peer that is a program: both sides in processor time, on one thread, less the program's start
#pragma once

#include "bench/support/Measure.h"

#include <sys/resource.h>
#include <unistd.h>

#include <filesystem>

namespace bench {

// The least of three runs, in milliseconds of user and system time. The work must return something
// that tests true on success; a failure throws rather than yielding a time.
template <class Work>
double ProcessorTime(int whose, Work work) {
    // For children the system counts only those that have ended and been waited for, as
    // std::system does, so a command's whole cost lies between two readings.
    const auto now = [&] {
        rusage usage;
        getrusage(whose, &usage);
        return (usage.ru_utime.tv_sec + usage.ru_stime.tv_sec) * 1e3 +
               (usage.ru_utime.tv_usec + usage.ru_stime.tv_usec) / 1e3;
    };
    double best = 1e300;
    for (int run = 0; run < 3; ++run) {
        const double start = now();
        if (!work())
            throw std::runtime_error("a job failed");
        best = std::min(best, now() - start);
    }
    return best;
}

inline bool Run(const std::string& command) { return std::system((command + " >/dev/null").c_str()) == 0; }

struct Peer {
    std::string name, idle;

    // The idle command is measured anew at each call and its best time taken off.
    double Time(const std::string& command) const {
        return ProcessorTime(RUSAGE_CHILDREN, [&] { return Run(command); }) -
               ProcessorTime(RUSAGE_CHILDREN, [&] { return Run(idle); });
    }
};

template <class Ours>
void Compare(const std::string& what, Ours ours, const Peer& peer, const std::string& command) {
    const tbb::global_control limit(tbb::global_control::max_allowed_parallelism, 1);
    Report(what, ProcessorTime(RUSAGE_SELF, ours), peer.name, peer.Time(command));
}

// A temporary one, in which the benchmark and its peers work
class WorkingFolder {
public:
    WorkingFolder() {
        // mkdtemp writes the real name over the X's in path, which chdir and the destructor then
        // use.
        if (!mkdtemp(path.data()) || chdir(path.c_str()))
            throw std::runtime_error("no temporary folder");
        // The programs started later inherit these limits; the TBB limit in Compare holds for this
        // process alone.
        setenv("VIPS_CONCURRENCY", "1", true);
        setenv("MAGICK_THREAD_LIMIT", "1", true);
    }
    ~WorkingFolder() { std::filesystem::remove_all(path); }

private:
    std::string path = std::filesystem::temp_directory_path() / "bench-XXXXXX";
};

} // namespace bench
