#include "platform/codecs/Quarantine.h"

#include "platform/pixels/PixelStore.h"

#include <fcntl.h>
#include <poll.h>
#include <sys/time.h>
#include <sys/wait.h>
#include <unistd.h>

#include <cerrno>
#include <climits>
#include <csignal>
#include <ctime>

namespace TovixIMG {

namespace {

// The first byte through the pipe; after Done comes the block. The exit status would not do, because a host
// that reaps all children takes it away.
enum class Verdict : uint8_t { Failed, Done, Stalled };

constexpr int childsPipe = 3; // its only open file

// Set in the child only
clock_t timeAtLastTick;
int     idleTicks;

void Send(const void* data, size_t count) {
    for (auto* bytes = static_cast<const uint8_t*>(data); count > 0;) {
        const ssize_t sent = write(childsPipe, bytes, count);
        if (sent <= 0)
            _exit(1);
        bytes += sent;
        count -= sent;
    }
}

// A child that merely waits for its turn on a busy machine still gets some time between two ticks.
void CheckProgress(int) {
    constexpr clock_t least = CLOCKS_PER_SEC / 2000;
    const clock_t     now   = std::clock();
    idleTicks               = now - timeAtLastTick < least ? idleTicks + 1 : 0;
    timeAtLastTick          = now;
    if (idleTicks == 4) {
        const Verdict stalled = Verdict::Stalled;
        Send(&stalled, sizeof stalled);
        _exit(1);
    }
}

timeval ToTime(double seconds) {
    return {time_t(seconds), suseconds_t((seconds - double(time_t(seconds))) * 1e6)};
}

// None of the host's signal handlers may run here, and a crash leaves neither a core file nor a message.
void LeaveHostBehind(int pipe, double seconds) {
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
    dup2(pipe, childsPipe);
    close_range(0, childsPipe - 1, 0);
    close_range(childsPipe + 1, ~0u, 0);

    const itimerval allowance{{}, ToTime(seconds)}, ticks{ToTime(0.1), ToTime(0.1)};
    setitimer(ITIMER_PROF, &allowance, nullptr);
    setitimer(ITIMER_REAL, &ticks, nullptr);
}

[[noreturn]] void BeChild(int pipe, std::span<uint8_t> block, double seconds,
                          const QuarantinedWork& work) noexcept {
    LeaveHostBehind(pipe, seconds);
    const Verdict verdict = work(block.data()) ? Verdict::Done : Verdict::Failed;
    std::signal(SIGALRM, SIG_IGN); // from now on it may wait for its parent
    Send(&verdict, sizeof verdict);
    if (verdict == Verdict::Done)
        Send(block.data(), block.size());
    _exit(0);
}

// The parent's view of a child
class Child {
public:
    Child(pid_t process, int readingEnd) : id(process), pipe(readingEnd), ended(process < 0) {}
    Child(const Child&)            = delete;
    Child& operator=(const Child&) = delete;

    ~Child() {
        close(pipe);
        while (!ended && waitpid(id, nullptr, 0) < 0 && errno == EINTR) {
        }
    }

    // The pipe alone does not tell of the child's death: a process forked by another thread may hold it open.
    bool Receive(void* data, size_t count) {
        constexpr int milliseconds = 100;
        for (auto* bytes = static_cast<uint8_t*>(data); count > 0;) {
            if (pollfd waiting{pipe, POLLIN}; poll(&waiting, 1, ended ? 0 : milliseconds) <= 0) {
                if (ended)
                    return false;
                ended = waitpid(id, nullptr, WNOHANG) != 0;
                continue;
            }
            const ssize_t received = read(pipe, bytes, count);
            if (received <= 0)
                return false;
            bytes += received;
            count -= received;
        }
        return true;
    }

private:
    pid_t id;
    int   pipe;
    bool  ended;
};

// A pipe is faster than shared memory, which has no large pages.
Verdict Attempt(std::span<uint8_t> block, double seconds, const QuarantinedWork& work) {
    constexpr int pipeBytes = 1 << 20;
    int           ends[2];
    if (pipe2(ends, O_CLOEXEC) != 0)
        return Verdict::Failed;
    fcntl(ends[0], F_SETPIPE_SZ, pipeBytes);

    const pid_t process = fork();
    if (process == 0)
        BeChild(ends[1], block, seconds, work);
    close(ends[1]);

    Child   child(process, ends[0]);
    Verdict verdict;
    if (!child.Receive(&verdict, sizeof verdict))
        return Verdict::Failed;
    return verdict == Verdict::Done && !child.Receive(block.data(), block.size()) ? Verdict::Failed : verdict;
}

} // namespace

// With an allocator that does not prepare for fork, as the sanitizers' do not, a child can be born with a
// lock that another thread held. That is not the work's fault, so it gets another chance.
std::shared_ptr<uint8_t> RunQuarantined(size_t bytes, double seconds, const QuarantinedWork& work) {
    const HBITMAP store =
        bytes <= INT_MAX ? TovixPixels::PixelStore::Make(int(bytes), 1, TovixPixels::Layout::Grey8) : nullptr;
    if (!store)
        return nullptr;
    constexpr int mostAttempts = 4;
    Verdict       verdict      = Verdict::Stalled;
    for (int i = 0; i < mostAttempts && verdict == Verdict::Stalled; ++i)
        verdict = Attempt({store->bits, bytes}, seconds, work);
    return verdict == Verdict::Done ? std::shared_ptr<uint8_t>(store, store->bits) : nullptr;
}

} // namespace TovixIMG
