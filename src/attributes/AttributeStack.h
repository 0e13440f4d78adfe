#pragma once

#include <algorithm>
#include <cstddef>
#include <cstdint>
#include <utility>
#include <vector>

namespace TovixGDI {

// A stack that survives a careless caller: it always has a top, and a pop too many changes nothing.
template <class T>
class AttributeStack {
public:
    explicit AttributeStack(T topWhenEmpty = {}) : whenEmpty(std::move(topWhenEmpty)) {}

    void Push(T value) { entries.push_back(std::move(value)); }

    // Null, or 0, when there is nothing to pop
    T Pop() {
        if (!CanPop())
            return T{};
        T top = std::move(entries.back());
        entries.pop_back();
        if (entries.size() <= ofHost)
            ofHost = SIZE_MAX;
        return top;
    }

    // What has been pushed so far cannot be popped.
    void Seal() { sealed = entries.size(); }

    void Clear() {
        entries.clear();
        sealed = 0;
        ofHost = SIZE_MAX;
    }

    // What lies above so many was left by a renderer, and may have ended with it.
    void NoteLeftovers(size_t above) {
        if (entries.size() > above)
            ofHost = std::min(ofHost, above);
    }
    bool IsTopOfHost() const { return CanPop() && entries.size() <= ofHost; }

    const T& Top() const { return entries.empty() ? whenEmpty : entries.back(); }
    bool     CanPop() const { return entries.size() > sealed; }
    bool     IsEmpty() const { return entries.empty(); }
    size_t   Size() const { return entries.size(); }

    // From the top down
    auto begin() const { return entries.rbegin(); }
    auto end() const { return entries.rend(); }
    auto begin() { return entries.rbegin(); }
    auto end() { return entries.rend(); }

private:
    std::vector<T> entries;
    size_t         sealed = 0;
    size_t         ofHost = SIZE_MAX; // at most
    T              whenEmpty;
};

} // namespace TovixGDI
