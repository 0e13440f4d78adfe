#pragma once

#include "platform/base/Types.h"

namespace agg {

// Four inks and straight alpha, as a 40-bit pixel holds them
struct cmyka8 {
    BYTE c = 0, m = 0, y = 0, k = 0, a = 0;

    bool operator==(const cmyka8&) const = default;
};

static_assert(sizeof(cmyka8) == 5);

} // namespace agg
