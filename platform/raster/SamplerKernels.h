#pragma once

#include "platform/pixels/View.h"

// The inside of SampleRow

namespace raster {

// Unsigned, so that stepping far away wraps round instead of being undefined
struct SampleWalk {
    uint64_t u, v, du, dv;

    [[gnu::always_inline]] void Advance(int steps) {
        u += du * steps;
        v += dv * steps;
    }
};

// Bilinear samples of 3 or 4 bytes, eight at a time; answers how many were made. The positions name the left
// top of four pixels. Those lie inside the source, and so do eight bytes from each left one on. No offset
// from row 0 exceeds 31 bits. Weighted: the fourth byte is an alpha that counts.
int SampleInsideAvx2(const pixels::View& source, int size, bool weighted, SampleWalk, int count, BYTE* out);

} // namespace raster
