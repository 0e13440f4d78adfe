#include "platform/common/Memory.h"

#include "platform/objects/FileName.h"

#include <algorithm>
#include <condition_variable>
#include <mutex>
#include <sys/resource.h>
#include <thread>
#include <unistd.h>
#include <unordered_map>

namespace {

// As far as this process may use it
size_t GetMachineMemory() {
    static const size_t bytes = [] {
        const size_t all = size_t(sysconf(_SC_PHYS_PAGES)) * size_t(sysconf(_SC_PAGE_SIZE));
        rlimit       limit;
        return getrlimit(RLIMIT_AS, &limit) == 0 ? std::min<size_t>(all, limit.rlim_cur) : all;
    }();
    return bytes;
}

thread_local bool inCallback = false;

} // namespace

struct MemoryManager::State {
    using Sizes = std::vector<std::pair<size_t, IDisposable*>>;

    std::mutex                                        mutex;
    std::condition_variable                           released;
    std::unordered_map<IDisposable*, std::thread::id> attached; // with the thread that is calling it back
    size_t                                            budget = GetMachineMemory() / 2;
    size_t  unmeasured   = 0; // bytes asked for since all were last measured
    CString disposalPath = TCFileName::GetTempPathName(true);

    // call(object) without our lock, unless the object has gone or another thread is at it
    template <class Call>
    void Visit(IDisposable* object, Call call) {
        std::unique_lock lock(mutex);
        const auto       found = attached.find(object);
        if (found == attached.end() || found->second != std::thread::id())
            return;
        found->second = std::this_thread::get_id();
        lock.unlock();

        inCallback = true;
        try {
            call(*object);
        } catch (const std::exception&) { // it keeps its memory; the others may still give theirs
        }
        inCallback = false;

        lock.lock();
        if (const auto still = attached.find(object);
            still != attached.end() && still->second == std::this_thread::get_id())
            still->second = {};
        released.notify_all();
    }

    Sizes MeasureAll() {
        Sizes sizes;
        {
            const std::lock_guard lock(mutex);
            for (const auto& [object, caller] : attached)
                sizes.emplace_back(0, object);
        }
        for (auto& entry : sizes)
            Visit(entry.second, [&](IDisposable& object) { entry.first = object.Measure(); });
        return sizes;
    }

    // The largest first, and first those that go without force
    bool Free(size_t wanted, Sizes sizes) {
        std::ranges::sort(sizes, std::greater());
        size_t freed = 0;
        for (const bool force : {false, true})
            for (const auto& [size, candidate] : sizes)
                if (freed < wanted && size > 0)
                    Visit(candidate, [&](IDisposable& object) {
                        const size_t before = object.Measure();
                        if (before > 0 && object.CanDispose(force)) {
                            object.Dispose(force);
                            freed += before - std::min(before, object.Measure());
                        }
                    });
        return freed >= wanted;
    }

    // Measuring calls every object, so small requests are gathered until they are worth it.
    bool IsWorthMeasuring(size_t bytes) {
        constexpr size_t      sharesOfBudget = 1024;
        const std::lock_guard lock(mutex);
        const bool            worth = std::max(bytes, unmeasured + bytes) >= budget / sharesOfBudget;
        unmeasured                  = worth ? 0 : unmeasured + bytes;
        return worth;
    }

    void MakeRoom(size_t bytes) {
        if (IsWorthMeasuring(bytes))
            KeepWithinBudget(bytes);
    }

    void KeepWithinBudget(size_t bytes) {
        Sizes sizes = MeasureAll();
        for (const auto& [size, object] : sizes)
            bytes += size;
        std::unique_lock lock(mutex);
        const size_t     excess = bytes - std::min(bytes, budget);
        lock.unlock();
        if (excess)
            Free(excess, std::move(sizes));
    }
};

MemoryManager::MemoryManager() : state(std::make_unique<State>()) {}
MemoryManager::~MemoryManager() = default;

MemoryManager& MemoryManager::GetInstance() {
    static MemoryManager& manager = *new MemoryManager; // never destroyed: static bitmaps detach at exit
    return manager;
}

std::unique_ptr<BYTE[]> MemoryManager::ManagedAllocate(size_t bytes) noexcept try {
    if (bytes > GetMachineMemory())
        return nullptr;
    GetInstance().MakeRoom(bytes);
    try {
        return std::make_unique_for_overwrite<BYTE[]>(bytes);
    } catch (const std::bad_alloc&) {
        GetInstance().EmergencyManageMemory(bytes);
        return std::make_unique_for_overwrite<BYTE[]>(bytes);
    }
} catch (const std::bad_alloc&) {
    return nullptr;
}

void MemoryManager::Attach(IDisposable* object) {
    const std::lock_guard lock(state->mutex);
    state->attached.try_emplace(object);
}

void MemoryManager::Detach(IDisposable* object) {
    std::unique_lock lock(state->mutex);
    state->released.wait(lock, [&] {
        const auto found = state->attached.find(object);
        return found == state->attached.end() || found->second == std::thread::id() ||
               found->second == std::this_thread::get_id();
    });
    state->attached.erase(object);
}

bool MemoryManager::EmergencyManageMemory(size_t bytes) {
    return !inCallback && state->Free(bytes, state->MeasureAll());
}

void MemoryManager::MakeRoom(size_t bytes) {
    if (!inCallback)
        state->MakeRoom(bytes);
}

void MemoryManager::SetBudget(size_t bytes) {
    {
        const std::lock_guard lock(state->mutex);
        state->budget = bytes;
    }
    if (!inCallback)
        state->KeepWithinBudget(0);
}

size_t MemoryManager::GetBudget() const {
    const std::lock_guard lock(state->mutex);
    return state->budget;
}

void MemoryManager::SetDisposalPath(const CString& folder) {
    const std::lock_guard lock(state->mutex);
    state->disposalPath = folder;
}

CString MemoryManager::GetDisposalPath() const {
    const std::lock_guard lock(state->mutex);
    return state->disposalPath;
}
