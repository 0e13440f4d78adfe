#pragma once

#include "platform/raster/CoverSpan.h"
#include "platform/raster/Plane.h"

#include <algorithm>
#include <cstring>
#include <utility>

namespace TovixGDI {

// batch(spans) for what a part of 8-bit covers holds, less most of its blanks
template <class Batch>
void SweepCovers(const Plane& covers, const CRect& part, Batch batch) {
    constexpr int atOnce =
        16; // looked at; fewer would make spans that cost more than the blanks between them
    static_assert(atOnce <= CoverSpan::slack);

    const int  width = part.Width();
    CoverSpan  spans[64];
    CoverSpan* out = spans;
    for (int y = part.top; y < part.bottom; ++y) {
        const BYTE* const row     = covers.At(part.left, y);
        const auto        isBlank = [row](int x) {
            uint64_t halves[2];
            std::memcpy(halves, row + x, atOnce);
            return (halves[0] | halves[1]) == 0;
        };
        for (int x = 0, first; x < width;) {
            while (x < width && isBlank(x))
                x += atOnce;
            for (first = x; x < width && !isBlank(x);)
                x += atOnce;
            if (first >= width)
                continue;
            *out++ = {part.left + first, std::min(x, width) - first, row + first, 255, y};
            if (out == std::end(spans))
                batch(std::span<const CoverSpan>(spans, std::exchange(out, spans)));
        }
    }
    if (out != spans)
        batch(std::span<const CoverSpan>(spans, out));
}

} // namespace TovixGDI
