#pragma once

#include "platform/base/Types.h"

#include <random>
#include <span>

namespace test {

// read(bytes) for damaged copies of a good file: cut short, and with bytes changed. Small files are cut at
// every length; the seed is fixed, so a failure comes back.
template <class Reader>
void ForEachDamaged(std::span<const BYTE> good, int changedCopies, Reader read) {
    for (size_t length = 0; length < good.size(); length += 1 + length / 512)
        read(std::vector<BYTE>(good.begin(), good.begin() + length));

    constexpr BYTE extremes[] = {0, 1, 0x7F, 0x80, 0xFF};
    std::mt19937   random(1);
    for (int i = 0; i < changedCopies && !good.empty(); ++i) {
        std::vector<BYTE> copy(good.begin(), good.end());
        const size_t reach = i % 2 ? copy.size() : std::min<size_t>(copy.size(), 256); // headers come first
        for (int changes = 1 + random() % 3; changes > 0; --changes)
            copy[random() % reach] = random() % 2 ? BYTE(random()) : extremes[random() % std::size(extremes)];
        read(std::move(copy));
    }
}

} // namespace test
