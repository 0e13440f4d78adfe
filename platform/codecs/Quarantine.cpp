#include "platform/codecs/Quarantine.h"

#include <sys/mman.h>
#include <sys/time.h>
#include <sys/wait.h>
#include <unistd.h>

#include <cerrno>
#include <cmath>
#include <csignal>

namespace TovixIMG {

namespace {

// None of the host's signal handlers may run here, and a crash leaves neither a core file nor a message.
void LeaveHostBehind(double seconds) {
    sigset_t blocked;
    sigfillset(&blocked);
    sigdelset(&blocked, SIGTERM);
    std::signal(SIGTERM, SIG_DFL);
    for (const int fatal : {SIGSEGV, SIGBUS, SIGILL, SIGFPE, SIGABRT, SIGTRAP, SIGPROF, SIGALRM}) {
        std::signal(fatal, [](int) { _exit(1); });
        sigdelset(&blocked, fatal);
    }
    sigprocmask(SIG_SETMASK, &blocked, nullptr);
    close_range(0, ~0u, 0);

    // The clock on the wall is for a child that waits for ever. It must not run out on a busy machine.
    double          whole;
    const double    fraction = std::modf(seconds, &whole);
    const itimerval processorTime{{}, {time_t(whole), suseconds_t(fraction * 1e6)}};
    setitimer(ITIMER_PROF, &processorTime, nullptr);
    alarm(unsigned(60 + 20 * seconds));
}

} // namespace

std::shared_ptr<uint8_t> RunQuarantined(size_t bytes, double seconds,
                                        const std::function<bool(uint8_t*)>& work) {
    // The verdict stands behind the block, because a host that reaps all children takes the exit status away.
    constexpr uint64_t success   = 0x5AFE'600D'D04E'C0DE;
    const size_t       verdictAt = (bytes + sizeof success - 1) / sizeof success * sizeof success;
    const size_t       size      = verdictAt + sizeof success;

    void* const mapped = mmap(nullptr, size, PROT_READ | PROT_WRITE, MAP_SHARED | MAP_ANONYMOUS, -1, 0);
    if (mapped == MAP_FAILED)
        return nullptr;
    const std::shared_ptr<uint8_t> block(static_cast<uint8_t*>(mapped),
                                         [size](void* own) { munmap(own, size); });
    volatile uint64_t&             verdict = *reinterpret_cast<uint64_t*>(block.get() + verdictAt);

    const pid_t child = fork();
    if (child == 0) {
        LeaveHostBehind(seconds);
        const bool done = [&]() noexcept { return work(block.get()); }();
        verdict         = done ? success : 0;
        _exit(0);
    }
    while (child > 0 && waitpid(child, nullptr, 0) < 0 && errno == EINTR) {
    }
    return verdict == success ? block : nullptr;
}

} // namespace TovixIMG
