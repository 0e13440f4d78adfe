#pragma once

#include <algorithm>
#include <cstdint>
#include <exception>
#include <vector>

namespace TovixIMG {

// A file that a C library writes into memory
struct Output {
    std::vector<uint8_t> bytes;
    uint64_t             position = 0;     // may lie beyond the end
    bool                 failed   = false; // for libraries that do not pass a failure on

    // False: no memory
    bool Write(const void* data, size_t count) noexcept try {
        const uint8_t* from = static_cast<const uint8_t*>(data);
        bytes.resize(std::max(bytes.size(), position));
        const size_t over = std::min(count, bytes.size() - position);
        std::copy_n(from, over, bytes.begin() + position);
        bytes.insert(bytes.end(), from + over, from + count);
        position += count;
        return true;
    } catch (const std::exception&) {
        failed = true;
        return false;
    }
};

} // namespace TovixIMG
