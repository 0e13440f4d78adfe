#include "platform/common/FileSystemWatcher.h"

#include "platform/objects/File.h"

#include <poll.h>
#include <sys/eventfd.h>
#include <sys/inotify.h>
#include <system_error>
#include <unistd.h>

#include <filesystem>

namespace fs = std::filesystem;

TCFileSystemWatcher::TCFileSystemWatcher(const CString& folder, std::function<void()> changed)
    : TCFileSystemWatcher(CStringArray{folder}, std::move(changed)) {}

TCFileSystemWatcher::TCFileSystemWatcher(const CStringArray& folders, std::function<void()> changed)
    : onChange(std::move(changed)), changes(inotify_init1(IN_NONBLOCK | IN_CLOEXEC)),
      stop(eventfd(0, EFD_CLOEXEC)) {
    for (const CString& folder : folders)
        roots.push_back(TCSafeAnsiFilenameRead(folder));
    try {
        if (changes >= 0 && stop >= 0 && WatchFolders())
            thread = std::thread([this] { Run(); });
    } catch (const std::system_error&) { // as for folders that cannot be watched
    }
}

TCFileSystemWatcher::~TCFileSystemWatcher() {
    if (thread.joinable()) {
        eventfd_write(stop, 1);
        thread.join();
    }
    for (const int descriptor : {changes, stop})
        if (descriptor >= 0)
            close(descriptor);
}

// The system watches no subfolders by itself. Naming a folder a second time does no harm.
bool TCFileSystemWatcher::WatchFolders() const {
    const auto watch = [this](const fs::path& folder) {
        constexpr uint32_t events = IN_CREATE | IN_DELETE | IN_MOVE | IN_MODIFY | IN_MOVE_SELF | IN_ONLYDIR;
        return inotify_add_watch(changes, folder.c_str(), events) >= 0;
    };
    bool any = false;
    for (const std::string& root : roots) {
        any |= watch(root);
        std::error_code                  error, ignored;
        fs::recursive_directory_iterator entry(root, fs::directory_options::skip_permission_denied, error);
        for (; !error && entry != fs::end(entry); entry.increment(error))
            if (entry->is_directory(ignored))
                watch(entry->path());
    }
    return any;
}

void TCFileSystemWatcher::Run() const {
    for (;;) {
        pollfd waiting[] = {{stop, POLLIN}, {changes, POLLIN}};
        if ((poll(waiting, std::size(waiting), -1) < 0 && errno != EINTR) || waiting[0].revents)
            return;
        char events[16384];
        if (read(changes, events, sizeof events) > 0) {
            WatchFolders(); // new subfolders first, so that nothing slips between the call and the watch
            onChange();
        }
    }
}
