#include "platform/common/WorkerThread.h"

#include "platform/common/AskingThread.h"

TCWorkerThread::~TCWorkerThread() {
    Abort();
    if (thread.joinable())
        thread.join();
}

bool TCWorkerThread::Start() {
    const std::lock_guard lock(mutex);
    if (running)
        return false;
    if (thread.joinable())
        thread.join();
    try {
        aborting = false;
        thread   = std::thread([this, asking = AskingThread::Get()] {
            AskingThread::Set(asking);
            Go();
            const std::lock_guard ending(mutex);
            running = false;
            changed.notify_all();
        });
    } catch (const std::system_error&) {
        return false;
    }
    return running = true;
}

void TCWorkerThread::Abort() {
    const std::lock_guard lock(mutex);
    aborting = true;
    changed.notify_all();
}

bool TCWorkerThread::IsAborting() const {
    const std::lock_guard lock(mutex);
    return aborting;
}

bool TCWorkerThread::WaitUntilFinished(DWORD milliseconds) {
    std::unique_lock lock(mutex);
    const auto       finished = [this] { return !running; };
    if (milliseconds == Forever)
        changed.wait(lock, finished);
    return changed.wait_for(lock, std::chrono::milliseconds(milliseconds), finished);
}

void TCWorkerThread::Sleep(DWORD milliseconds) {
    std::unique_lock lock(mutex);
    changed.wait_for(lock, std::chrono::milliseconds(milliseconds), [this] { return aborting; });
}
