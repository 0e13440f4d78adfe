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

template <class T>
T Finite(T value, bool& bad) {
    bad = bad || !std::isfinite(value);
    return bad ? 0 : value;
}

} // namespace

std::span<const BYTE> ByteReader::Block(size_t count) {
    const BYTE* start = Take(count);
    return {start, start ? count : 0};
}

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

uint16_t ByteReader::BigU16() { return __builtin_bswap16(U16()); }
uint32_t ByteReader::BigU32() { return __builtin_bswap32(U32()); }

float  ByteReader::F32() { return Finite(Next<float>(*this), bad); }
double ByteReader::F64() { return Finite(Next<double>(*this), bad); }
