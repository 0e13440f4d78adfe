#pragma once

#include "platform/base/Types.h"

#include <bit>
#include <span>

// Little-endian numbers into bytes. A number gives its low bits, so signed ones come out in two's complement.
struct ByteWriter {
    std::vector<BYTE> bytes;

    ByteWriter& U8(int64_t value) { return Low(value, 1); }
    ByteWriter& U16(int64_t value) { return Low(value, 2); }
    ByteWriter& U32(int64_t value) { return Low(value, 4); }
    ByteWriter& F32(float value) { return U32(std::bit_cast<uint32_t>(value)); }

    ByteWriter& Bytes(std::span<const BYTE> more) {
        bytes.insert(bytes.end(), more.begin(), more.end());
        return *this;
    }

    ByteWriter& Zeros(size_t count) {
        bytes.resize(bytes.size() + count);
        return *this;
    }

    ByteWriter& PadTo(size_t multiple) {
        while (bytes.size() % multiple)
            U8(0);
        return *this;
    }

private:
    ByteWriter& Low(int64_t value, int count) {
        for (int i = 0; i < count; ++i)
            bytes.push_back(BYTE(value >> 8 * i));
        return *this;
    }
};
