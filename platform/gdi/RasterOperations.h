#pragma once

#include "platform/base/Types.h"

// A raster operation is a truth table over the bits of pattern, source and target, in bits 16 to 23 of its
// code.

namespace TovixDC {

constexpr uint64_t Rop3(DWORD code, uint64_t pattern, uint64_t source, uint64_t target) {
    uint64_t result = 0;
    for (int row = 0; row < 8; ++row)
        if (code >> (16 + row) & 1)
            result |=
                (row & 4 ? pattern : ~pattern) & (row & 2 ? source : ~source) & (row & 1 ? target : ~target);
    return result;
}

constexpr bool UsesSource(DWORD code) { return (code >> 2 ^ code) & 0x330000; }
constexpr bool UsesPattern(DWORD code) { return (code >> 4 ^ code) & 0x0F0000; }
constexpr bool UsesTarget(DWORD code) { return (code >> 1 ^ code) & 0x550000; }

// An R2_ code, less 1, is the table over pen and target.
constexpr DWORD ToRop3(int rop2) {
    const DWORD table = DWORD(rop2) - 1;
    return ((table & 3) * 0x05 | (table >> 2 & 3) * 0x50) << 16;
}

constexpr int ToRop2(DWORD code) { return int((code >> 16 & 3) | (code >> 20 & 3) << 2) + 1; }

} // namespace TovixDC
