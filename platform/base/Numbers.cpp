#include "platform/base/Numbers.h"

#include <cstdlib>

int32_t MulDiv(int32_t a, int32_t b, int32_t c) {
    if (c == 0)
        return -1;
    const int64_t product = int64_t(a) * b, divisor = std::abs(int64_t(c));
    const int64_t size   = (std::abs(product) + divisor / 2) / divisor;
    const int64_t result = (product < 0) != (c < 0) ? -size : size;
    return result == int32_t(result) ? int32_t(result) : -1;
}
