// Compiled once for each kind of processor
#pragma once

#include "src/pixelops/Lanes.h"
#include "src/rendertarget/PaintRows.h"
#include "src/rendertarget/blend/PixelAccess.h"

namespace TovixGDI {
namespace {

using namespace lanes;

// In 256ths of the gradient; not-a-number lies beyond the end.
template <bool distance>
TOVIX_INLINE Floats Places(const GradientRow& row, Floats steps) {
    // The sum of squares can overflow to infinity or turn out not-a-number; both are settled by
    // the clamp below, so nothing is checked here.
    Floats place = steps * row.du + row.u;
    if constexpr (distance) {
        const Floats v = steps * row.dv + row.v;
        place          = place * place + v * v;
        for (int lane = 0; lane < laneCount; ++lane)
            place[lane] = __builtin_sqrtf(place[lane]);
    }
    // The comparison is written so that not-a-number fails it and becomes 256; turned round, as
    // place > 256 ? 256 : place, it would let not-a-number through to Truncate.
    place = place < 256 ? place : Floats{} + 256;
    // A distance cannot be negative, so only lines need the lower limit.
    return distance ? place : place > 0 ? place : Floats{};
}

// One pair in each lane, to be mixed by that lane's share.
struct Neighbours {
    Ints from, to;
};

// The words of a vector's worth of entries, and of the entries after them
TOVIX_INLINE Neighbours Gather(const DWORD* words, const int32_t* entries) {
    const auto at = [&](int entry)
                        TOVIX_INLINE_LAMBDA { return reinterpret_cast<const BYTE*>(words + entry); };
#ifdef __AVX2__
    // In a large gradient they lie close together: loaded at once, they are shuffled into place.
    const int  lowest = entries[0] < entries[7] ? entries[0] : entries[7];
    // Offsets from the lesser of the two outer entries. Distances may dip between them, near the
    // centre; such an offset is negative, has high bits set and so fails the test for 0 to 7.
    const Ints within = Read<Ints>(reinterpret_cast<const BYTE*>(entries)) - lowest;
    if (NoneOf(within & ~7)) {
        const auto pick = [&](const BYTE* loaded) TOVIX_INLINE_LAMBDA {
            return Ints(_mm256_permutevar8x32_epi32(Read<__m256i>(loaded), __m256i(within)));
        };
        // Eight words are loaded from lowest and eight from lowest + 1. At the last entry, 256,
        // the second load ends with word 264, which is why a ramp has 256 + 9 words.
        return {pick(at(lowest)), pick(at(lowest + 1))};
    }

    // One load of 64 bits brings an entry and its successor together.
    const auto pair = [&](int i)
                          TOVIX_INLINE_LAMBDA { return _mm256_set1_epi64x(Read<int64_t>(at(entries[i]))); };
    const auto four = [&](int i) TOVIX_INLINE_LAMBDA {
        return __m256(_mm256_blend_epi32(_mm256_blend_epi32(pair(i), pair(i + 1), 0x0C),
                                         _mm256_blend_epi32(pair(i + 4), pair(i + 5), 0xC0), 0xF0));
    };
    // early holds the pairs of lanes 0, 1, 4 and 5, late those of 2, 3, 6 and 7. The shuffles work
    // within each half of 128 bits, so this order is what brings the lanes out as 0 to 7: 0x88
    // takes the first word of each pair, 0xDD the second.
    const __m256 early = four(0), late = four(2);
    return {Ints(_mm256_shuffle_ps(early, late, 0x88)), Ints(_mm256_shuffle_ps(early, late, 0xDD))};
#else
    Neighbours found;
    for (int lane = 0; lane < laneCount; ++lane) {
        found.from[lane] = Read<int>(at(entries[lane]));
        found.to[lane]   = Read<int>(at(entries[lane] + 1));
    }
    return found;
#endif
}

// from + (to - from) share / 256 in each channel, rounded down
TOVIX_INLINE Ints MixWords(Ints from, Ints to, Ints share) {
    // A difference may be negative, but the sum equals from (256 - share) + to share, at most 255
    // * 256 = 65280, so it comes out right in 16 bits. From 200 to 100 with share 64: 51200 - 6400
    // = 44800, and 44800 / 256 gives 175.
    const Words weight = ForBothChannels(share);
    const Words even   = (EvenBytes(from) << 8) + (EvenBytes(to) - EvenBytes(from)) * weight;
    const Words odd    = (OddBytes(from) << 8) + (OddBytes(to) - OddBytes(from)) * weight;
    // The odd channels belong in the high byte, where their result already stands; only the even
    // ones are shifted down.
    return Ints(even >> 8 | (odd & 0xFF00));
}

// Takes each word as a single number, so it suits words that hold one level and not four packed
// channels. The share runs from 0 to 1 here.
TOVIX_INLINE Ints MixLevels(Ints from, Ints to, Floats share) {
    return Truncate(ToFloats(to - from) * share + ToFloats(from));
}

TOVIX_INLINE void Store(DWORD* out, Ints words, int count) {
    StorePixels(reinterpret_cast<BYTE*>(out), words, count);
}
TOVIX_INLINE void Store(BYTE* out, Ints words, int count) { StoreBytes(out, words & 255, count); }

// The share comes in 256ths for both ways of mixing.
template <bool inSteps>
TOVIX_INLINE Ints Between(Ints from, Ints to, Floats share) {
    return inSteps ? MixWords(from, to, Truncate(share)) : MixLevels(from, to, share / 256);
}

// The entries of a piece are found first. In one loop, the look-ups would wait for the roots.
template <bool distance, bool inSteps, class Out>
TOVIX_INLINE void AlongRamp(const GradientWords gradient, const GradientRow row, int length, Out* out) {
    // A multiple of the lane count, so that the last block of a piece, which is written as a whole
    // vector, stays within both arrays.
    constexpr int       piece = 256;
    alignas(32) int32_t entries[piece];
    Floats              shares[piece / laneCount]; // negative before a line's start

    // Runs on from piece to piece without a new start: every piece but the last is full, as in
    // 256, 256 and 88 for a length of 600.
    Floats steps = ToFloats(LaneNumbers() + row.first);
    for (int now; length > 0; length -= now, out += now) {
        now = length < piece ? length : piece;
        for (int block = 0; block * laneCount < now; ++block, steps += laneCount) {
            const Floats place = Places<distance>(row, steps);
            const Ints   entry = Truncate(place);
            // Place 100.25 gives entry 100 and share 64: three quarters of word 100 and one
            // quarter of word 101. At place 256 the share is 0.
            const Floats share = (place - ToFloats(entry)) * 256;
            std::memcpy(entries + block * laneCount, &entry, sizeof entry);
            // Places has raised everything before the start to 0, so 0 itself counts as before it
            // too. Distances have no such side.
            shares[block] = distance ? share : place > 0 ? share : Floats{} - 1;
        }
        ForEachBlock(now, [&](size_t first, int count) TOVIX_INLINE_LAMBDA {
            const Neighbours found = Gather(gradient.words, entries + first);
            const Floats     share = shares[first / laneCount];
            const Ints       mixed = Between<inSteps>(found.from, found.to, share);
            Store(out + first, distance ? mixed : share < 0 ? All(int(gradient.before)) : mixed, count);
        });
    }
}

// With only two words the place, from 0 to 256, is itself the share, and 256 yields exactly the
// last word. A line before its start then takes the first word; gradient.before counts for ramps
// alone.
template <bool distance, bool inSteps, class Out>
void Gradient(const GradientWords& gradient, const GradientRow& givenRow, int length, Out* out) {
    const GradientRow row = givenRow; // a store of bytes might change the original
    if (gradient.isRamp)
        return AlongRamp<distance, inSteps>(gradient, row, length, out);

    // Both words are read before the first store, so output that overlaps them does no harm.
    const Ints start = All(int(gradient.words[0])), end = All(int(gradient.words[1]));
    Floats     steps = ToFloats(LaneNumbers() + row.first);
    ForEachBlock(length, [&](ptrdiff_t first, int count) TOVIX_INLINE_LAMBDA {
        Store(out + first, Between<inSteps>(start, end, Places<distance>(row, steps)), count);
        steps += laneCount;
    });
}

// For example, alpha 128 at level 128 gives 16384 / 255, so 64. With levels given, the single
// level is ignored.
TOVIX_INLINE Ints Faded(Ints alphas, const BYTE* levels, BYTE level, int first, int count) {
    return Div255(Times(alphas, levels ? LoadBytes(levels + first, count) : All(level)));
}

inline void FadeColours(DWORD* colours, const BYTE* levels, BYTE level, int length) {
    ForEachBlock(length, [&](int first, int count) TOVIX_INLINE_LAMBDA {
        const Ints  words = LoadPixels(reinterpret_cast<const BYTE*>(colours + first), count);
        // Unsigned, because an alpha from 128 up reaches the sign bit when shifted by 24. The
        // other three bytes stay unmultiplied.
        const Uints alpha = Uints(Faded(Channel(words, 3), levels, level, first, count));
        Store(colours + first, (words & ~fourthByte) | Ints(alpha << 24), count);
    });
}

inline void FadeAlphas(BYTE* alphas, const BYTE* levels, BYTE level, int length) {
    ForEachBlock(length, [&](int first, int count) TOVIX_INLINE_LAMBDA {
        StoreBytes(alphas + first, Faded(LoadBytes(alphas + first, count), levels, level, first, count),
                   count);
    });
}

inline void JoinInks(const DWORD* inks, const BYTE* alphas, int length, BYTE* pixels) {
    using spans::Cmyka;
    // Inks and alphas advance by one element for each pixel, the output by Cmyka::size bytes.
    ForEachBlock(length, [&](int first, int count) TOVIX_INLINE_LAMBDA {
        Cmyka::Store(pixels + first * Cmyka::size,
                     LoadPixels(reinterpret_cast<const BYTE*>(inks + first), count),
                     LoadBytes(alphas + first, count), count);
    });
}

// The order must follow the members of PaintRows. In each pair, index 0 is the line and 1 the
// distance. The unnamed namespace gives every file that includes this its own functions; shared
// ones could be merged by the linker, and AVX2 code would then run on processors without it.
constexpr PaintRows paintRows{{&Gradient<false, true, DWORD>, &Gradient<true, true, DWORD>},
                              {&Gradient<false, true, BYTE>, &Gradient<true, true, BYTE>},
                              {&Gradient<false, false, BYTE>, &Gradient<true, false, BYTE>},
                              &FadeColours,
                              &FadeAlphas,
                              &JoinInks};

} // namespace
} // namespace TovixGDI
