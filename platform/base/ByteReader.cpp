#include "platform/base/ByteReader.h"

#include <bit>
#include <cmath>
#include <cstring>

static_assert(std::endian::native == std::endian::little,
              "files and pixels are copied as they lie in memory");

namespace {

template <class T>
T Next(ByteReader& reader) {
    T value = 0;
    if (const BYTE* from = reader.Take(sizeof value))
        std::memcpy(&value, from, sizeof value);
    return value;
}

} // namespace

ByteReader ByteReader::Part(size_t offset, size_t length) const {
    const bool fits = offset <= bytes.size() && length <= bytes.size() - offset;
    ByteReader part(fits ? bytes.subspan(offset, length) : std::span<const BYTE>());
    part.bad = bad || !fits;
    return part;
}

uint8_t  ByteReader::U8() { return Next<uint8_t>(*this); }
uint16_t ByteReader::U16() { return Next<uint16_t>(*this); }
int16_t  ByteReader::I16() { return Next<int16_t>(*this); }
uint32_t ByteReader::U32() { return Next<uint32_t>(*this); }
int32_t  ByteReader::I32() { return Next<int32_t>(*this); }

float ByteReader::F32() {
    const float value = Next<float>(*this);
    bad               = bad || !std::isfinite(value);
    return bad ? 0 : value;
}
