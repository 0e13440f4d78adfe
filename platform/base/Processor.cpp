#include "platform/base/Processor.h"

#include <atomic>

namespace {

std::atomic<bool> avx2Allowed{true};

} // namespace

bool UseAvx2() {
#ifdef __x86_64__
    static const bool present = (__builtin_cpu_init(), __builtin_cpu_supports("x86-64-v3"));
#else
    constexpr bool present = false;
#endif
    return present && avx2Allowed.load(std::memory_order_relaxed);
}

void AllowAvx2(bool allow) { avx2Allowed = allow; }
