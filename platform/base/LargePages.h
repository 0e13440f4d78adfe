#pragma once

#include "platform/base/Types.h"

#include <memory>
#include <sys/mman.h>
#include <vector>

// Writing a large block for the first time is mostly page faults, unless its pages are large. Ask for few
// only where all of the block is going to be written.
inline void AskForLargePages(void* block, size_t bytes, int least = 4) {
    constexpr size_t largePage = 2 << 20;
    if (bytes >= least * largePage && std::align(largePage, largePage, block, bytes))
        madvise(block, bytes / largePage * largePage, MADV_HUGEPAGE);
}

// For so many bytes that come at once, as from a file
inline void ReserveToFill(std::vector<BYTE>& bytes, size_t count) {
    bytes.reserve(count);
    AskForLargePages(bytes.data(), bytes.capacity(), 1);
}
