#pragma once

#include <cerrno>
#include <new>

// For an error of the system at opening what is there: short of descriptors or memory, it must not pass for
// missing, or something else would stand in for it.
inline void ThrowIfShort(int error) {
    if (error == EMFILE || error == ENFILE || error == ENOMEM)
        throw std::bad_alloc();
}
