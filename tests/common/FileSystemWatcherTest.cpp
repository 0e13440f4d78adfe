/*
 * Checks that a watcher calls back once for each change in a folder tree, including folders made
 * after it started. The callback releases a semaphore, and the test waits on it after each step.
 */
#include "platform/common/FileSystemWatcher.h"

#include "tests/support/Files.h"

#include <gtest/gtest.h>

#include <filesystem>
#include <semaphore>

namespace {

using namespace std::chrono_literals;

TEST(FileSystemWatcherThreads, SeesChangesAlsoInFoldersMadeLater) {
    const test::TempFolder    folder;
    // Declared before the watcher and so destroyed after it, because the callback uses it.
    std::counting_semaphore<> calls(0);
    const TCFileSystemWatcher watcher(folder.Name(), [&] { calls.release(); });
    ASSERT_TRUE(watcher.IsWatching());

    // Each of these is one event.
    std::filesystem::create_directory(folder.Path("inner"));
    ASSERT_TRUE(calls.try_acquire_for(10s));
    // A link appears in a single step, whereas creating and writing a file could give several
    // events.
    std::filesystem::create_symlink("nowhere", folder.Path("inner/file"));
    ASSERT_TRUE(calls.try_acquire_for(10s));
    std::filesystem::remove(folder.Path("inner/file"));
    ASSERT_TRUE(calls.try_acquire_for(10s));
    EXPECT_FALSE(calls.try_acquire_for(20ms));

    EXPECT_FALSE(TCFileSystemWatcher(folder.Name("missing"), [] {}).IsWatching());
}

} // namespace
