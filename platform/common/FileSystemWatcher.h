#pragma once

#include "platform/base/Types.h"

#include <functional>
#include <thread>

// Calls back, on a thread of its own, after files in a folder or its subfolders have appeared, gone or been
// written. Several changes may come as one call. The callback must not destroy its watcher.
class TCFileSystemWatcher {
public:
    TCFileSystemWatcher(const CString& folder, std::function<void()> changed);
    TCFileSystemWatcher(const CStringArray&   folders,
                        std::function<void()> changed); // missing ones are left out
    ~TCFileSystemWatcher();                             // waits for a running call

    TCFileSystemWatcher(const TCFileSystemWatcher&)            = delete;
    TCFileSystemWatcher& operator=(const TCFileSystemWatcher&) = delete;

    bool IsWatching() const { return thread.joinable(); } // false: no folder is there, or the system refused

private:
    bool WatchFolders() const;
    void Run() const;

    std::vector<std::string> roots;
    std::function<void()>    onChange;
    int                      changes;
    int                      stop;
    std::thread              thread;
};
