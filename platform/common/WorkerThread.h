#pragma once

#include "platform/base/Types.h"

#include <condition_variable>
#include <mutex>
#include <thread>

// A thread that runs Go. A derived class ends it in its own destructor: Go must not outlive its object.
class TCWorkerThread {
public:
    static constexpr DWORD Forever = 0xFFFFFFFF;

    TCWorkerThread() = default;
    virtual ~TCWorkerThread();

    bool Start(); // false: it is running already, or the system has no thread to give
    void Abort(); // only asks; Go looks at IsAborting
    bool IsAborting() const;
    bool WaitUntilFinished(DWORD milliseconds = Forever); // false: it is still running

protected:
    virtual void Go() = 0; // must not throw

    void Sleep(DWORD milliseconds); // Abort wakes it

private:
    mutable std::mutex      mutex;
    std::condition_variable changed;
    bool                    running = false, aborting = false;
    std::thread             thread;
};
