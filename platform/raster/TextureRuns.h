#pragma once

#include "platform/base/Types.h"

#include <cstddef>

// The texturer's own loops for what brush strokes need. Their rows are short and many, so sampling and
// blending are one step, without a word about borders or layouts.

namespace Texture {

// A bilinear source whose bytes lie less than 2^31 from row 0, and whose rows have 8 bytes at least
struct RunSource {
    const BYTE* bits  = nullptr;
    int32_t     pitch = 0, width = 0, height = 0;
    uint32_t    setBits = 0; // in every pixel: the alpha of a source that has none
};

// The values are those of pixel 0, which may lie far to the left; u and v count source pixels from the centre
// of the first.
struct Run {
    BYTE* out;
    int   first, count;
    int   room; // so many pixels from `out` on may be read, and written back as they were
    float u, v, opacity;
    float du, dv, dOpacity;
};

struct RunLoops {
    using Loop = void (*)(const RunSource&, const Run&);

    Loop greatestOpacity; // without a source
    Loop greatestInk, addInk;
    Loop overColours; // 32 bits onto 32 bits in the same order, both with alpha
};

const RunLoops& GetRunLoops();
const RunLoops& GetRunLoopsAvx2();

} // namespace Texture
