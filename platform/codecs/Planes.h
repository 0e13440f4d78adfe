#pragma once

#include "platform/base/Types.h"

namespace TovixIMG {

// One channel's bytes into their places in a row of pixels
inline void Spread(BYTE* first, int bytesPerPixel, const BYTE* plane, int count) {
    for (int x = 0; x < count; ++x)
        first[size_t(x) * bytesPerPixel] = plane[x];
}

} // namespace TovixIMG
