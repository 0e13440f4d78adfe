#pragma once

#include "platform/codecs/Codec.h"
#include "platform/codecs/Output.h"

#include <algorithm>
#include <csetjmp>
#include <cstring>

// What the C libraries call back. No exception may pass through them.

namespace TovixIMG {

inline bool StartsWith(Bytes bytes, std::string_view signature) {
    return bytes.size() >= signature.size() && !std::memcmp(bytes.data(), signature.data(), signature.size());
}

struct Input {
    Bytes    bytes;
    uint64_t position = 0; // may lie beyond the end

    // Short at the end
    size_t Read(void* to, size_t count) noexcept {
        if (position >= bytes.size())
            return 0;
        count = std::min(count, bytes.size() - position);
        std::memcpy(to, bytes.data() + position, count);
        position += count;
        return count;
    }
};

// For libraries that leave by longjmp when they fail: false then. No destructors run on that way, so the
// steps may own nothing while they call the library.
template <class Steps>
[[gnu::noinline]] bool Guarded(std::jmp_buf& wayOut, Steps steps) {
    if (setjmp(wayOut))
        return false;
    steps();
    return true;
}

} // namespace TovixIMG
