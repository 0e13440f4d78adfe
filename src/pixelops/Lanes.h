// Several pixels at once, one in each lane of a vector: eight in files named *Avx2.cpp, else four.
// A comparison gives a mask and ?: chooses by it, so that formulas read as they would for one pixel.
// All of it is local to the including file: builds for different processors must not share code.
#pragma once

#include "platform/base/Types.h"

#include <cstdint>
#include <cstring>
#include <stddef.h>

#ifdef __AVX2__
#include <immintrin.h>
#elif defined __SSE2__
#include <emmintrin.h>
#endif

// With a sanitizer's checks in every copy, inlining by force takes many times as long to compile.
#if defined __SANITIZE_ADDRESS__ || defined __SANITIZE_THREAD__
#define TOVIX_INLINE inline
#define TOVIX_INLINE_LAMBDA
#else
#define TOVIX_INLINE [[gnu::always_inline]] inline
#define TOVIX_INLINE_LAMBDA __attribute__((always_inline))
#endif

namespace TovixGDI::lanes {
namespace {

#ifdef __AVX2__
constexpr int laneCount = 8;
#else
constexpr int     laneCount = 4;
#endif

using Ints   = int32_t __attribute__((vector_size(4 * laneCount)));
using Uints  = uint32_t __attribute__((vector_size(4 * laneCount)));
using Floats = float __attribute__((vector_size(4 * laneCount)));
using Shorts = int16_t __attribute__((vector_size(4 * laneCount)));
using Words  = uint16_t __attribute__((vector_size(4 * laneCount))); // two channels of each pixel

// ---- Arithmetic

TOVIX_INLINE Ints All(int value) { return Ints{} + value; }

#ifdef __AVX2__
TOVIX_INLINE Ints LaneNumbers() { return Ints{0, 1, 2, 3, 4, 5, 6, 7}; }
#else
TOVIX_INLINE Ints LaneNumbers() { return Ints{0, 1, 2, 3}; }
#endif

TOVIX_INLINE bool NoneOf(Ints values) {
#ifdef __AVX2__
    return _mm256_testz_si256(__m256i(values), __m256i(values));
#elif defined __SSE2__
    return _mm_movemask_epi8(__m128i(values == 0)) == 0xFFFF;
#else
    return !(values[0] | values[1] | values[2] | values[3]);
#endif
}

// For values within 16 bits, for which every processor has one instruction
TOVIX_INLINE Ints Min(Ints a, Ints b) { return Ints(Shorts(a) < Shorts(b) ? Shorts(a) : Shorts(b)); }
TOVIX_INLINE Ints Max(Ints a, Ints b) { return Ints(Shorts(a) > Shorts(b) ? Shorts(a) : Shorts(b)); }

// Likewise; b must not be negative.
TOVIX_INLINE Ints Times(Ints a, Ints b) {
#ifdef __AVX2__
    return Ints(_mm256_madd_epi16(__m256i(a), __m256i(b)));
#elif defined __SSE2__
    return Ints(_mm_madd_epi16(__m128i(a), __m128i(b)));
#else
    return a * b;
#endif
}

TOVIX_INLINE Floats ToFloats(Ints values) { return __builtin_convertvector(values, Floats); }
TOVIX_INLINE Ints   Truncate(Floats values) { return __builtin_convertvector(values, Ints); }

// Dividends stay below 2^24, so the truncated float quotient is the integer quotient.
TOVIX_INLINE Ints Quotient(Ints dividend, Ints divisor) {
    return Truncate(ToFloats(dividend) / ToFloats(divisor));
}

TOVIX_INLINE Ints SquareRoot(Ints values) {
    Floats roots = ToFloats(values);
    for (int lane = 0; lane < laneCount; ++lane)
        roots[lane] = __builtin_sqrtf(roots[lane]);
    return Truncate(roots);
}

// The upper 16 bits of each product
TOVIX_INLINE Words HighProduct(Words a, Words b) {
#ifdef __AVX2__
    return Words(_mm256_mulhi_epu16(__m256i(a), __m256i(b)));
#elif defined __SSE2__
    return Words(_mm_mulhi_epu16(__m128i(a), __m128i(b)));
#else
    using Wide = uint32_t __attribute__((vector_size(8 * laneCount)));
    return __builtin_convertvector(__builtin_convertvector(a, Wide) * __builtin_convertvector(b, Wide) >> 16,
                                   Words);
#endif
}

// A product of two bytes by 255, rounded
template <class Value>
TOVIX_INLINE Value Div255(Value product) {
    return (product + (product >> 8) + 128) >> 8;
}

// The same, truncated
template <class Value>
TOVIX_INLINE Value Floor255(Value product) {
    return ((product << 8) + product + 256) >> 16;
}

TOVIX_INLINE Words Floor255(Words product) { return HighProduct(product + 1, Words{} + 257); }

// A product of three bytes by 255 * 255, rounded
template <class Value>
TOVIX_INLINE Value Div255Sq(Value product) {
    return (product + (product >> 7) + 32768) >> 16;
}

// ---- Four-byte pixels

constexpr int fourthByte = int(0xFF000000);

TOVIX_INLINE Ints Channel(Ints pixels, int index) { return Ints(Uints(pixels) >> (8 * index)) & 255; }

TOVIX_INLINE Ints Pack(Ints first, Ints second, Ints third, Ints fourth) {
    return first | second << 8 | third << 16 | Ints(Uints(fourth) << 24);
}

// Where 16 bits are enough, a pixel is worked in two halves: its even bytes and its odd ones.
TOVIX_INLINE Words EvenBytes(Ints pixels) { return Words(pixels) & 255; }
TOVIX_INLINE Words OddBytes(Ints pixels) { return Words(pixels) >> 8; }
TOVIX_INLINE Ints  Interleave(Words even, Words odd) { return Ints(even | odd << 8); }
TOVIX_INLINE Words ForBothChannels(Ints value) { return Words(Uints(value) | Uints(value) << 16); }

TOVIX_INLINE Words FourthForBothChannels(Ints pixels) {
#ifdef __AVX2__
    const Ints order = Ints{0, 4, 8, 12, 0, 4, 8, 12} * 0x10001 + int(0x80038003);
    return Words(_mm256_shuffle_epi8(__m256i(pixels), __m256i(order)));
#else
    return ForBothChannels(Channel(pixels, 3));
#endif
}

// ---- Memory. Of `count` items as many are moved as there are lanes; no byte behind them is touched.

// A hint that memory so far on is about to be written; it need not exist.
TOVIX_INLINE void Expect(const BYTE* from, ptrdiff_t ahead) {
    __builtin_prefetch(reinterpret_cast<const void*>(reinterpret_cast<uintptr_t>(from) + ahead), 1);
}

template <class Value>
TOVIX_INLINE Value Read(const BYTE* from) {
    Value value;
    std::memcpy(&value, from, sizeof value);
    return value;
}

#ifdef __AVX2__
TOVIX_INLINE __m256i FirstLanes(int count) { return __m256i(LaneNumbers() < count); }
#endif

TOVIX_INLINE Ints LoadPixels(const BYTE* from, int count) {
    if (count >= laneCount)
        return Read<Ints>(from);
#ifdef __AVX2__
    return Ints(_mm256_maskload_epi32(reinterpret_cast<const int*>(from), FirstLanes(count)));
#else
    return Ints{Read<int>(from), count > 1 ? Read<int>(from + 4) : 0, count > 2 ? Read<int>(from + 8) : 0};
#endif
}

TOVIX_INLINE void StorePixels(BYTE* to, Ints pixels, int count) {
    if (count >= laneCount) {
        std::memcpy(to, &pixels, sizeof pixels);
        return;
    }
#ifdef __AVX2__
    _mm256_maskstore_epi32(reinterpret_cast<int*>(to), FirstLanes(count), __m256i(pixels));
#else
    for (int lane = 0; lane < count; ++lane) {
        const int pixel = pixels[lane];
        std::memcpy(to + 4 * lane, &pixel, 4);
    }
#endif
}

// One to eight bytes, by reads that overlap
TOVIX_INLINE uint64_t ReadFewBytes(const BYTE* from, int count) {
    if (count >= 4)
        return Read<uint32_t>(from) | uint64_t(Read<uint32_t>(from + count - 4)) << 8 * (count - 4);
    return from[0] | from[count / 2] << 8 * (count / 2) | from[count - 1] << 8 * (count - 1);
}

// One byte into each lane; lanes without one hold 0.
TOVIX_INLINE Ints LoadBytes(const BYTE* from, int count) {
#ifdef __AVX2__
    const uint64_t bytes = count >= laneCount ? Read<uint64_t>(from) : ReadFewBytes(from, count);
    return Ints(_mm256_cvtepu8_epi32(_mm_cvtsi64_si128(int64_t(bytes))));
#else
    const int bytes = count >= laneCount ? Read<int>(from) : int(ReadFewBytes(from, count));
#ifdef __SSE2__
    return Ints(_mm_unpacklo_epi16(_mm_unpacklo_epi8(_mm_cvtsi32_si128(bytes), __m128i{}), __m128i{}));
#else
    return (All(bytes) >> Ints{0, 8, 16, 24}) & 255;
#endif
#endif
}

TOVIX_INLINE void StoreBytes(BYTE* to, Ints values, int count) {
#ifdef __AVX2__
    const __m128i  words = _mm_packs_epi32(_mm256_castsi256_si128(__m256i(values)),
                                           _mm256_extracti128_si256(__m256i(values), 1));
    const uint64_t bytes = _mm_cvtsi128_si64(_mm_packus_epi16(words, words));
#else
    const uint32_t bytes = values[0] | values[1] << 8 | values[2] << 16 | uint32_t(values[3]) << 24;
#endif
    if (count >= laneCount)
        std::memcpy(to, &bytes, sizeof bytes);
    else
        for (int lane = 0; lane < count; ++lane)
            to[lane] = BYTE(bytes >> 8 * lane);
}

// block(first, count) along a row. Short bodies are worth compiling twice: for whole blocks and for the rest.
template <class Block>
TOVIX_INLINE void ForEachBlock(int length, Block block) {
    int first = 0;
    for (; first + laneCount <= length; first += laneCount)
        block(first, laneCount);
    const int rest = length & (laneCount - 1);
    if (rest > 0)
        block(first, rest);
}

} // namespace
} // namespace TovixGDI::lanes
