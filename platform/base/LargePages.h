#pragma once

#include <cstddef>
#include <memory>
#include <sys/mman.h>

// Writing a large block for the first time is mostly page faults, unless its pages are large.
inline void AskForLargePages(void* block, size_t bytes) {
    constexpr size_t largePage = 2 << 20;
    if (bytes >= 4 * largePage && std::align(largePage, largePage, block, bytes))
        madvise(block, bytes / largePage * largePage, MADV_HUGEPAGE);
}
