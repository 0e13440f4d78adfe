#include "platform/codecs/Quarantine.h"

#include <sys/mman.h>
#include <sys/time.h>
#include <sys/wait.h>
#include <unistd.h>

#include <cerrno>
#include <csignal>
#include <ctime>

namespace TovixIMG {

namespace {

// It stands in shared memory, because a host that reaps all children takes the exit status away.
enum class Verdict : uint64_t { Failed, Done = 0x5AFE600DD04EC0DE, Stalled = 0x57A11ED057A11ED0 };

// Set in the child only
volatile Verdict* ownVerdict;
clock_t           timeAtLastTick;
int               idleTicks;

// A child that merely waits for its turn on a busy machine still gets some time between two ticks.
void CheckProgress(int) {
    constexpr clock_t least = CLOCKS_PER_SEC / 2000;
    const clock_t     now   = std::clock();
    idleTicks               = now - timeAtLastTick < least ? idleTicks + 1 : 0;
    timeAtLastTick          = now;
    if (idleTicks == 4) {
        *ownVerdict = Verdict::Stalled;
        _exit(1);
    }
}

timeval ToTime(double seconds) {
    return {time_t(seconds), suseconds_t((seconds - double(time_t(seconds))) * 1e6)};
}

// None of the host's signal handlers may run here, and a crash leaves neither a core file nor a message.
void LeaveHostBehind(double seconds) {
    sigset_t blocked;
    sigfillset(&blocked);
    const auto handle = [&](int signal, void (*handler)(int)) {
        std::signal(signal, handler);
        sigdelset(&blocked, signal);
    };
    for (const int fatal : {SIGSEGV, SIGBUS, SIGILL, SIGFPE, SIGABRT, SIGTRAP, SIGTERM, SIGPROF})
        handle(fatal, [](int) { _exit(1); });
    handle(SIGALRM, CheckProgress);
    sigprocmask(SIG_SETMASK, &blocked, nullptr);
    close_range(0, ~0u, 0);

    const itimerval allowance{{}, ToTime(seconds)}, ticks{ToTime(0.1), ToTime(0.1)};
    setitimer(ITIMER_PROF, &allowance, nullptr);
    setitimer(ITIMER_REAL, &ticks, nullptr);
}

Verdict Attempt(std::shared_ptr<uint8_t>& block, size_t bytes, double seconds, const QuarantinedWork& work) {
    const size_t verdictAt = (bytes + sizeof(Verdict) - 1) / sizeof(Verdict) * sizeof(Verdict);
    const size_t size      = verdictAt + sizeof(Verdict);
    void* const  mapped    = mmap(nullptr, size, PROT_READ | PROT_WRITE, MAP_SHARED | MAP_ANONYMOUS, -1, 0);
    if (mapped == MAP_FAILED)
        return Verdict::Failed;
    block.reset(static_cast<uint8_t*>(mapped), [size](void* own) { munmap(own, size); });
    volatile Verdict* const verdict = reinterpret_cast<Verdict*>(block.get() + verdictAt);

    const pid_t child = fork();
    if (child == 0) {
        ownVerdict = verdict;
        LeaveHostBehind(seconds);
        const bool done = [&]() noexcept { return work(block.get()); }();
        *verdict        = done ? Verdict::Done : Verdict::Failed;
        _exit(0);
    }
    while (child > 0 && waitpid(child, nullptr, 0) < 0 && errno == EINTR) {
    }
    return *verdict;
}

} // namespace

// With an allocator that does not prepare for fork, as the sanitizers' do not, a child can be born with a
// lock that another thread held. That is not the work's fault, so it gets another chance.
std::shared_ptr<uint8_t> RunQuarantined(size_t bytes, double seconds, const QuarantinedWork& work) {
    constexpr int            mostAttempts = 4;
    std::shared_ptr<uint8_t> block;
    Verdict                  verdict = Verdict::Stalled;
    for (int i = 0; i < mostAttempts && verdict == Verdict::Stalled; ++i)
        verdict = Attempt(block, bytes, seconds, work);
    return verdict == Verdict::Done ? block : nullptr;
}

} // namespace TovixIMG
