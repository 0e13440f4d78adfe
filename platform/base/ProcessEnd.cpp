#include "platform/base/ProcessEnd.h"

// The linker gives the first name to the C library's function, and the second to the calls that the compiler
// makes for the destructors of static objects: g++ has no -fno-c++-static-destructors.
extern "C" {
extern void* __dso_handle;
int          __real___cxa_atexit(void (*)(void*), void*, void*);
int          __wrap___cxa_atexit(void (*)(void*), void*, void*) { return 0; }
}

bool AtProcessEnd(void (*end)()) {
    const auto call = [](void* function) { reinterpret_cast<void (*)()>(function)(); };
    return __real___cxa_atexit(call, reinterpret_cast<void*>(end), &__dso_handle) == 0;
}
