#pragma once

#include "platform/base/Host.h"

#include <set>

namespace test {

// The keys that the host reports as held, while it lives
struct Keyboard {
    std::set<UINT> down;

    explicit Keyboard(std::set<UINT> keys) : down(std::move(keys)) {
        Host().keyDown = [this](int key) { return down.contains(key); };
    }
    ~Keyboard() { Host().keyDown = nullptr; }
};

} // namespace test
