#include "platform/common/AskingThread.h"

#include <atomic>

namespace {

thread_local unsigned asking = 0; // not known yet

} // namespace

unsigned AskingThread::Get() {
    static std::atomic<unsigned> last = 0;
    if (asking == 0)
        asking = ++last;
    return asking;
}

void AskingThread::Set(unsigned other) { asking = other; }
