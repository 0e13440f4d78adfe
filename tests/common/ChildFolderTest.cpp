/*
 * Runs small shell scripts through ChildFolder and checks what the child can see, what its limits
 * do and what remains afterwards. A test puts input files into the folder, runs a script, then
 * reads the exit status and the file "out", which receives the script's output. An empty status
 * means that the child did not end by itself with an exit code. Some tests change signals, limits
 * or the environment of the whole test process, and these must be put back for the tests that
 * follow.
 */
#include "platform/common/ChildFolder.h"

#include "platform/objects/ReadRequest.h"
#include "tests/support/Files.h"

#include <gmock/gmock.h>

#include <csignal>
#include <filesystem>
#include <sys/resource.h>
#include <sys/wait.h>
#include <unistd.h>

namespace {

std::optional<int> RunScript(ChildFolder& folder, const std::string& script,
                             ChildFolder::Limits limits = {}) {
    return folder.Run(std::array<std::string, 3>{"sh", "-c", script}, limits,
                      std::array<std::string, 1>{"GIVEN=1"});
}

// The marker "(none)" keeps a file that cannot be fetched apart from an empty one.
std::string GetText(const ChildFolder& folder, const char* name) {
    const auto bytes = folder.Get(name);
    return bytes ? std::string(bytes->GetData(), bytes->GetData() + bytes->GetSize()) : "(none)";
}

TEST(ChildFolder, AChildSeesItsFolderAndNothingOfTheHost) {
    std::string path;
    {
        ChildFolder folder;
        path = folder.GetPath();
        setenv("SECRET", "1", true);
        ASSERT_TRUE(folder.Put("in", std::array<BYTE, 2>{'h', 'i'}));
        EXPECT_EQ(
            RunScript(folder,
                      "cat in; echo \"$SECRET,$GIVEN,$TMPDIR\"; mkdir d; ln -s /etc/passwd d/l; exit 3"),
            3);
        // cat prints "hi" without a line end, and the empty SECRET puts a comma straight after it,
        // giving "hi,1," and then the path.
        EXPECT_EQ(GetText(folder, "out"), "hi,1," + path + '\n');
        // A link is not followed when fetching, and the check after the scope shows that removing
        // the folder does not delete the link's target either.
        EXPECT_EQ(GetText(folder, "d/l"), "(none)");
    }
    EXPECT_FALSE(std::filesystem::exists(path));
    EXPECT_TRUE(std::filesystem::exists("/etc/passwd"));
}

TEST(ChildFolder, LimitsAndMissingProgramsGiveNoStatus) {
    ChildFolder folder;
    EXPECT_EQ(RunScript(folder, "sleep 100", {.seconds = 1}), std::nullopt);
    // exec puts head in the shell's place, so passing 1000 bytes ends the child itself. A shell in
    // between could report that as an ordinary exit code.
    EXPECT_EQ(RunScript(folder, "exec head -c 9000 /dev/zero", {.fileSize = 1000}), std::nullopt);
    EXPECT_EQ(folder.Run(std::array<std::string, 1>{"not-installed"}, {}), std::nullopt);
    RunScript(folder, "ulimit -d; ulimit -v", {.memory = 1 << 30}); // address space is not memory
    // ulimit counts in units of 1024 bytes, so 1 << 30 bytes shows as 1048576.
    EXPECT_EQ(GetText(folder, "out"), "1048576\nunlimited\n");
}

TEST(ChildFolder, AllChildrenOfARequestShareOneTime) {
    // While this lives, runs draw on one allowance even from different folders. The first uses up
    // its second, so the next fails although its script would end at once; the default limits
    // leave time again.
    const ReadRequest request;
    ChildFolder       first, second;
    EXPECT_EQ(RunScript(first, "sleep 100", {.seconds = 1}), std::nullopt);
    EXPECT_EQ(RunScript(second, "exit 0", {.seconds = 1}), std::nullopt);
    EXPECT_EQ(second.GetFailure(), "sh took longer than 1 seconds");
    EXPECT_EQ(RunScript(second, "exit 0"), 0);
}

TEST(ChildFolder, ItsStatusCountsThoughTheHostCollectsAllChildren) {
    // With SIGCHLD ignored the system discards the status of ended children, and a plain waitpid
    // in the host would find nothing.
    const auto before = std::signal(SIGCHLD, SIG_IGN);
    {
        ChildFolder folder;
        EXPECT_EQ(RunScript(folder, "exit 3"), 3);
        EXPECT_EQ(RunScript(folder, "kill -SEGV $$"), std::nullopt);
        EXPECT_EQ(RunScript(folder, "sleep 100", {.seconds = 1}), std::nullopt);
    }
    std::signal(SIGCHLD, before);
}

TEST(ChildFolder, AChildAndWhatItStartedEndWithTheHost) {
    const test::TempFolder place;
    const std::string      started = place.Path("started"),
                      script       = "sleep 100 & echo $! $$ > " + started + "; wait";
    // Set before the fork so that the child process makes its folder inside place, where ls can
    // find it.
    setenv("TMPDIR", place.Path().c_str(), true);
    const pid_t host = fork();
    if (host == 0) {
        ChildFolder folder;
        RunScript(folder, script);
        // _exit keeps the forked copy from running further tests or the destructor of place.
        _exit(0);
    }
    unsetenv("TMPDIR");
    // Waits up to ten seconds for the script to write both process ids, so that the kill cannot
    // come before there is anything to end.
    EXPECT_EQ(test::Run("for i in $(seq 100); do [ -s " + started + " ] && break; sleep 0.1; done; ls -d " +
                        place.Path("tovix-*"))
                  .status,
              0);
    // SIGKILL leaves the host no chance to clean up, so its children must end without its help.
    kill(host, SIGKILL);
    waitpid(host, nullptr, 0);
    // Succeeds once neither process is listed, or only as a zombie (Z), which has already ended.
    const std::string wait = "for i in $(seq 100); do ps -o stat= -p $(tr ' ' , < " + started +
                             ") | grep -qv Z || exit 0; sleep 0.1; done; exit 1";
    EXPECT_EQ(test::Run(wait).status, 0);
}

TEST(ChildFolder, AChildOpensFilesThoughItsHostMayOpenFew) {
    ChildFolder folder;
    rlimit      usual{};
    ASSERT_EQ(getrlimit(RLIMIT_NOFILE, &usual), 0);
    const rlimit few{32, usual.rlim_max};
    ASSERT_EQ(setrlimit(RLIMIT_NOFILE, &few), 0);
    RunScript(folder, "ulimit -n");
    // Put back before the check, since the limit of 32 holds for the whole test process.
    setrlimit(RLIMIT_NOFILE, &usual);
    EXPECT_EQ(GetText(folder, "out"), std::to_string(std::min<rlim_t>(usual.rlim_max, 1024)) + '\n');
}

} // namespace
