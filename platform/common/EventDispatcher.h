#pragma once

#include <functional>
#include <map>
#include <mutex>

// A list of listeners that any thread may change or tell. They are called without a lock, so a listener may
// change the list; one that another thread has just removed can still be told once.
template <class... Arguments>
class TCEventDispatcher {
public:
    using Listener = std::function<void(Arguments...)>;

    // Answers the number by which it is removed.
    int AddListener(Listener listener) {
        const std::lock_guard lock(mutex);
        listeners.emplace(++lastNumber, std::move(listener));
        return lastNumber;
    }

    void RemoveListener(int number) {
        const std::lock_guard lock(mutex);
        listeners.erase(number);
    }

    // In the order in which they were added
    void Dispatch(Arguments... arguments) const {
        std::unique_lock lock(mutex);
        const auto       told = listeners;
        lock.unlock();
        for (const auto& entry : told)
            entry.second(arguments...);
    }

private:
    mutable std::mutex      mutex;
    std::map<int, Listener> listeners;
    int                     lastNumber = 0;
};
