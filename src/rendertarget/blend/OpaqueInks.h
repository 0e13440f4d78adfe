// Normal blending over opaque inks, for AVX2. The pixels are not taken apart: a vector holds the bytes of up
// to six of them, and each byte is mixed by the weight of its pixel. An alpha of 255 mixes with 255 to
// itself.
#pragma once

#include "src/pixelops/Lanes.h"
#include "src/rendertarget/blend/SpanRule.h"

namespace TovixGDI::spans::inks {
namespace {

using namespace lanes;

constexpr int pixelSize = 5, blockLength = 6;

// Where the bytes of so many pixels stand in a vector. A whole block has its first sixteen bytes in one half
// and its last sixteen in the other. A shorter one has its whole words in order, and its last four bytes in
// the last lane. What stands twice is worked out twice, to the same.
struct alignas(32) Plan {
    int32_t pixels[8];         // that each half needs
    int8_t  inks[32];          // where each byte is among those
    int8_t  even[32], odd[32]; // where its weight is among eight words
    int8_t  alphas[32];        // all bits for each alpha
    int32_t words[8];          // all bits for each whole word
};

constexpr Plan MakePlan(int count) {
    const bool whole = count == blockLength;
    const int  bytes = pixelSize * count;

    Plan plan{{0, 1, 2, 3, whole ? 2 : 3, whole ? 3 : 4, 4, count - 1}, {}, {}, {}, {}, {}};
    for (int at = 0; at < 32; ++at) {
        const bool atEnd = at >= (whole ? 16 : 28);
        const bool used  = whole || atEnd || at < bytes / 4 * 4;
        const int  byte = !used ? 0 : atEnd ? bytes - 32 + at : at, pixel = byte / pixelSize;

        int lane = 0;
        while (lane < 3 && plan.pixels[at / 16 * 4 + lane] != pixel)
            ++lane;
        plan.alphas[at]    = int8_t(byte % pixelSize == 4 ? -1 : 0);
        plan.inks[at]      = int8_t((4 * lane + byte % pixelSize) | plan.alphas[at]);
        plan.words[at / 4] = used && !atEnd ? -1 : 0;

        int8_t* const weight = (at % 2 ? plan.odd : plan.even) + at / 2 * 2;
        weight[0]            = int8_t(2 * pixel);
        weight[1]            = -1;
    }
    return plan;
}

constexpr Plan plans[] = {{}, MakePlan(1), MakePlan(2), MakePlan(3), MakePlan(4), MakePlan(5), MakePlan(6)};

TOVIX_INLINE __m256i Vector(const void* from) { return Read<__m256i>(static_cast<const BYTE*>(from)); }

TOVIX_INLINE Ints LoadBlock(const BYTE* from, int count) {
    if (count == blockLength)
        return Ints(_mm256_setr_m128i(Read<__m128i>(from), Read<__m128i>(from + 14)));
    const __m256i words =
        _mm256_maskload_epi32(reinterpret_cast<const int*>(from), Vector(plans[count].words));
    return Ints(_mm256_blend_epi32(words, _mm256_set1_epi32(Read<int>(from + pixelSize * count - 4)), 0x80));
}

TOVIX_INLINE void StoreBlock(BYTE* to, Ints bytes, int count) {
    if (count == blockLength)
        return _mm256_storeu2_m128i(reinterpret_cast<__m128i_u*>(to + 14), reinterpret_cast<__m128i_u*>(to),
                                    __m256i(bytes));
    const int last = bytes[7];
    _mm256_maskstore_epi32(reinterpret_cast<int*>(to), Vector(plans[count].words), __m256i(bytes));
    std::memcpy(to + pixelSize * count - 4, &last, sizeof last);
}

// From the inks of a pixel in each lane to a block of opaque pixels
TOVIX_INLINE Ints Spread(Ints inks, int count) {
    const Plan&   plan   = plans[count];
    const __m256i halves = _mm256_permutevar8x32_epi32(__m256i(inks), Vector(plan.pixels));
    return Ints(_mm256_shuffle_epi8(halves, Vector(plan.inks)) | Vector(plan.alphas));
}

// Eight bytes as words, in both halves
TOVIX_INLINE Words LoadLevels(const BYTE* from) {
    return Words(_mm256_unpacklo_epi8(_mm256_set1_epi64x(Read<int64_t>(from)), __m256i{}));
}

TOVIX_INLINE Words Weigh(Words alpha, Words cover) { return alpha * (cover + 1) >> 8; }

struct Weights {
    Words even, odd;
};

TOVIX_INLINE Weights SpreadWeights(Words levels, int count) {
    return {Words(_mm256_shuffle_epi8(__m256i(levels), Vector(plans[count].even))),
            Words(_mm256_shuffle_epi8(__m256i(levels), Vector(plans[count].odd)))};
}

// False, with nothing done, where the destination is translucent
TOVIX_INLINE bool MixBlock(BYTE* destination, Ints source, Weights weights, int count) {
    const Ints lower = LoadBlock(destination, count);
    if (!_mm256_testc_si256(__m256i(lower), Vector(plans[count].alphas))) [[unlikely]]
        return false;
    const auto mix = [](Words from, Words to, Words weight)
                         TOVIX_INLINE_LAMBDA { return Div255(from * (weight ^ 255) + to * weight); };
    StoreBlock(destination,
               Interleave(mix(EvenBytes(lower), EvenBytes(source), weights.even),
                          mix(OddBytes(lower), OddBytes(source), weights.odd)),
               count);
    return true;
}

// block(its bytes, first, count) along a row until one answers false. Answers how many pixels are done.
template <class Block>
TOVIX_INLINE int ForEachInkBlock(BYTE* start, int length, ptrdiff_t nextRow, Block block) {
    const auto run = [&](int first, int count) TOVIX_INLINE_LAMBDA {
        BYTE* const bytes = start + ptrdiff_t(first) * pixelSize;
        Expect(bytes, nextRow);
        return block(bytes, first, count);
    };
    int first = 0;
    for (; first + blockLength <= length; first += blockLength)
        if (!run(first, blockLength))
            return first;
    const int rest = length - first;
    if (rest >= blockLength)
        __builtin_unreachable();
    return rest <= 0 || run(first, rest) ? length : first;
}

// Both answer how many pixels they have done, and read eight levels or inks from the start of every block.

TOVIX_INLINE int PaintSolid(BYTE* start, const CoverSpan& span, ptrdiff_t nextRow, Ints inks, Words alpha) {
    const auto each = [&](auto block)
                          TOVIX_INLINE_LAMBDA { return ForEachInkBlock(start, span.length, nextRow, block); };
    if (span.covers)
        return each([&](BYTE* bytes, int first, int count) TOVIX_INLINE_LAMBDA {
            const Words weights = Weigh(alpha, LoadLevels(span.covers + first));
            return MixBlock(bytes, Spread(inks, count), SpreadWeights(weights, count), count);
        });
    const Words weight = Weigh(alpha, Words{} + uint16_t(span.cover));
    if (weight[0] != 255)
        return each([&](BYTE* bytes, int, int count) TOVIX_INLINE_LAMBDA {
            return MixBlock(bytes, Spread(inks, count), {weight, weight}, count);
        });
    return each([&](BYTE* bytes, int, int count) TOVIX_INLINE_LAMBDA {
        StoreBlock(bytes, Spread(inks, count), count);
        return true;
    });
}

inline int PaintPlanes(const InkPlanes& given) {
    const InkPlanes span    = given; // a store of bytes might change the original
    const Words     opacity = Words{} + uint16_t(span.opacity), cover = Words{} + uint16_t(span.cover);
    const Words     ofOpaque = Weigh(opacity, cover);
    const bool      hides    = ofOpaque[0] == 255;
    return ForEachInkBlock(span.destination, span.length, span.nextRow,
                           [&](BYTE* bytes, int first, int count) TOVIX_INLINE_LAMBDA {
        const Ints source = Spread(Ints(Vector(span.inks + first)), count);
        if (span.covers || ~Read<uint64_t>(span.alphas + first) << (64 - 8 * count)) {
            const Words weights = Weigh(Div255(LoadLevels(span.alphas + first) * opacity),
                                        span.covers ? LoadLevels(span.covers + first) : cover);
            return MixBlock(bytes, source, SpreadWeights(weights, count), count);
        }
        if (!hides)
            return MixBlock(bytes, source, {ofOpaque, ofOpaque}, count);
        StoreBlock(bytes, source, count);
        return true;
    });
}

} // namespace
} // namespace TovixGDI::spans::inks
