#include "platform/common/ChildFolder.h"

#include "platform/base/Text.h"
#include "platform/objects/FileName.h"
#include "platform/objects/ReadRequest.h"

#include <chrono>
#include <csignal>
#include <cstdlib>
#include <fcntl.h>
#include <ftw.h>
#include <poll.h>
#include <ranges>
#include <spawn.h>
#include <sys/resource.h>
#include <sys/stat.h>
#include <sys/syscall.h>
#include <sys/wait.h>
#include <unistd.h>

namespace {

constexpr const char* systemFolders = "/usr/bin:/bin";
constexpr const char* noPlace       = "there is no place for temporary files";
constexpr const char* exitCode      = "exit-code";

// Empty: not installed. Folders that are not absolute would mean the child's own.
std::string FindProgram(const std::string& name, std::string_view folders) {
    const auto isProgram = [](const std::string& file) {
        struct stat status;
        return file.starts_with('/') && stat(file.c_str(), &status) == 0 && S_ISREG(status.st_mode) &&
               access(file.c_str(), X_OK) == 0;
    };
    if (name.find('/') != name.npos)
        return isProgram(name) ? name : "";
    for (const auto folder : std::views::split(folders, ':'))
        if (const std::string file = std::string(folder.begin(), folder.end()) + '/' + name;
            !folder.empty() && isProgram(file))
            return file;
    return {};
}

std::vector<char*> AsPointers(std::vector<std::string>& texts) {
    std::vector<char*> pointers;
    for (std::string& text : texts)
        pointers.push_back(text.data());
    pointers.push_back(nullptr);
    return pointers;
}

// In a process group of its own. 0: failed.
pid_t Spawn(const std::string& folder, std::vector<std::string> command,
            std::vector<std::string> environment) {
    const std::vector<char*> arguments = AsPointers(command), variables = AsPointers(environment);

    posix_spawn_file_actions_t files;
    posix_spawnattr_t          attributes;
    sigset_t                   none, all;
    sigemptyset(&none);
    sigfillset(&all);
    posix_spawn_file_actions_init(&files);
    posix_spawnattr_init(&attributes);
    posix_spawnattr_setsigmask(&attributes, &none);
    posix_spawnattr_setsigdefault(&attributes, &all);
    posix_spawnattr_setflags(&attributes,
                             POSIX_SPAWN_SETSID | POSIX_SPAWN_SETSIGMASK | POSIX_SPAWN_SETSIGDEF);

    constexpr int anew  = O_WRONLY | O_CREAT | O_TRUNC | O_NOFOLLOW;
    pid_t         child = 0;
    const bool    failed =
        posix_spawn_file_actions_addchdir_np(&files, folder.c_str()) ||
        posix_spawn_file_actions_addopen(&files, STDIN_FILENO, "/dev/null", O_RDONLY, 0) ||
        posix_spawn_file_actions_addopen(&files, STDOUT_FILENO, "out", anew, 0600) ||
        posix_spawn_file_actions_addopen(&files, STDERR_FILENO, "err", anew, 0600) ||
        posix_spawn_file_actions_addopen(&files, STDERR_FILENO + 1, exitCode, anew, 0600) ||
        posix_spawn_file_actions_addclosefrom_np(&files, STDERR_FILENO + 2) ||
        posix_spawn(&child, arguments[0], &files, &attributes, arguments.data(), variables.data());
    posix_spawnattr_destroy(&attributes);
    posix_spawn_file_actions_destroy(&files);
    return failed ? 0 : child;
}

// The keeper of a program: it notes the exit code, which a host that collects all children would take from
// us, and ends the group that it leads, also when the host has ended. A hang-up is for the program alone.
constexpr char keeper[] =
    "trap 'kill -KILL 0' TERM; \"$@\" 3>&- & trap '' HUP; wait $!; echo $? >&3; kill -KILL 0";

using Clock = std::chrono::steady_clock;

enum class Ending { Own, Stopped, Late };

// Until the keeper has ended. Once a host has collected it, its number may be somebody else's.
Ending AwaitEnd(pid_t child, Clock::time_point end, const std::function<bool()>& goesOn) {
    constexpr std::chrono::seconds farewell(5); // for a scanner to come to rest

    pollfd     watched{int(syscall(SYS_pidfd_open, child, 0)), POLLIN}; // without one, poll only sleeps
    const auto ask = [&](int options) {
        siginfo_t ended{};
        int       answer;
        do
            answer = watched.fd < 0 ? waitid(P_PID, child, &ended, WEXITED | options)
                                    : waitid(P_PIDFD, watched.fd, &ended, WEXITED | options);
        while (answer < 0 && errno == EINTR);
        return answer == 0 && !ended.si_pid; // it runs
    };
    const auto finish = [&](bool runs) {
        if (runs) {
            kill(-child, SIGKILL);
            ask(0);
        }
        if (watched.fd >= 0)
            close(watched.fd);
    };
    Ending ending = Ending::Own;
    bool   runs   = true;
    try {
        while ((runs = ask(WNOHANG)) && Clock::now() < end) {
            if (goesOn && !goesOn() && ending == Ending::Own) {
                ending = Ending::Stopped;
                end    = std::min(end, Clock::now() + farewell);
                kill(-child, SIGHUP);
            }
            poll(&watched, 1, watched.fd < 0 ? 2 : goesOn ? 20 : 100);
        }
    } catch (...) { // from the host
        finish(true);
        throw;
    }
    finish(runs);
    return runs && ending == Ending::Own ? Ending::Late : ending;
}

std::string GetPlace() {
    const char* const given = getenv("TMPDIR");
    return given && *given == '/' ? std::string(given) + '/' : ToUtf8(TCFileName::GetTempPathName(false));
}

} // namespace

ChildFolder::ChildFolder() : path(GetPlace() + "tovix-XXXXXX") {
    if (!mkdtemp(path.data()))
        path.clear();
}

ChildFolder::~ChildFolder() {
    const auto removeOne = [](const char* name, const struct stat*, int, FTW*) {
        return std::remove(name), 0;
    };
    if (!path.empty())
        nftw(path.c_str(), removeOne, 16, FTW_DEPTH | FTW_PHYS);
}

bool ChildFolder::Put(const char* name, std::span<const BYTE> bytes) {
    const bool stored =
        !path.empty() && TCFileName(FromUtf8(path + '/' + name)).Save(bytes.data(), bytes.size());
    if (!stored)
        failure = noPlace;
    return stored;
}

Kernel::CPtr<Kernel::RefRawData> ChildFolder::Get(const char* name) const {
    const std::string file = path + '/' + name;
    struct stat       status;
    const bool        regular = !path.empty() && lstat(file.c_str(), &status) == 0 && S_ISREG(status.st_mode);
    return regular ? Kernel::RefRawData::Load(FromUtf8(file)) : nullptr;
}

std::optional<int> ChildFolder::Run(std::span<const std::string> arguments, const Limits& limits,
                                    std::span<const std::string> environment) {
    const char* const given   = getenv("PATH");
    const std::string folders = given ? given : systemFolders;
    const std::string program = arguments.empty() ? "" : FindProgram(arguments[0], folders);
    const std::string limiter = FindProgram("prlimit", systemFolders);
    const std::string binder  = FindProgram("setpriv", systemFolders); // of the same package
    const auto        helpers = ReadRequest::GetHelpers();
    const auto        fail    = [&](const std::string& cause) {
        failure = cause;
        if (helpers)
            helpers->failure = cause;
        return std::nullopt;
    };
    if (path.empty())
        return fail(noPlace);
    if (program.empty() || limiter.empty() || binder.empty())
        return fail((program.empty() && !arguments.empty() ? arguments[0] : "prlimit") + " is not installed");

    // Not the host's, which may be low: a page whose fonts cannot be opened ends at its first text.
    constexpr rlim_t usualFiles = 1024;
    rlimit           files{};
    getrlimit(RLIMIT_NOFILE, &files);

    std::vector<std::string> command = {
        binder,
        "--pdeathsig=TERM",
        "/bin/sh",
        "-c",
        keeper,
        "sh",
        binder,
        "--pdeathsig=KILL",
        limiter,
        "--core=0",
        "--cpu=" + std::to_string(limits.seconds + 1), // the clock comes first and is told
        "--data=" + std::to_string(limits.memory),     // what it reserves is free
        "--fsize=" + std::to_string(limits.fileSize),
        "--nofile=" + std::to_string(std::min(files.rlim_max, usualFiles)) + ':',
        "--",
        program};
    command.insert(command.end(), arguments.begin() + 1, arguments.end());
    std::vector<std::string> variables = {"PATH=" + folders, "HOME=" + path, "TMPDIR=" + path};
    variables.insert(variables.end(), environment.begin(), environment.end());

    const std::string tooLong =
        arguments[0] + " took longer than " + std::to_string(limits.seconds) + " seconds";
    const auto start = Clock::now();
    const auto spent = std::chrono::duration<double>(helpers ? helpers->seconds : 0);
    const auto end =
        start + std::chrono::seconds(limits.seconds) - std::chrono::duration_cast<Clock::duration>(spent);
    if (start >= end)
        return fail(helpers && !helpers->failure.empty() ? helpers->failure : tooLong);
    const pid_t child = Spawn(path, std::move(command), std::move(variables));
    if (!child)
        return fail(arguments[0] + " cannot be started");
    const Ending ending = AwaitEnd(child, end, limits.goesOn);
    if (helpers)
        helpers->seconds += std::chrono::duration<double>(Clock::now() - start).count();
    if (ending != Ending::Own)
        return fail(ending == Ending::Late ? tooLong : arguments[0] + " was stopped");

    constexpr int killed = 128; // and the signal's number
    const auto    code   = Get(exitCode);
    const int     status =
        code && code->GetSize()
                ? std::atoi(std::string(code->GetData(), code->GetData() + code->GetSize()).c_str())
                : killed;
    if (status >= killed && status <= killed + SIGRTMAX)
        return fail(arguments[0] + " crashed, or went beyond its limits");
    return status;
}
