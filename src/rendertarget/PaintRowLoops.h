// Compiled once for each kind of processor
#pragma once

#include "src/pixelops/Lanes.h"
#include "src/rendertarget/PaintRows.h"

namespace TovixGDI {
namespace {

using namespace lanes;

// In 256ths of the gradient; not-a-number lies beyond the end.
template <bool distance>
TOVIX_INLINE Floats Places(const GradientRow& row, Floats steps) {
    Floats place = steps * row.du + row.u;
    if constexpr (distance) {
        const Floats v = steps * row.dv + row.v;
        place          = place * place + v * v;
        for (int lane = 0; lane < laneCount; ++lane)
            place[lane] = __builtin_sqrtf(place[lane]);
    }
    place = place < 256 ? place : Floats{} + 256;
    return distance ? place : place > 0 ? place : Floats{};
}

TOVIX_INLINE Ints Gather(const DWORD* words, Ints indices) {
    Ints found;
    for (int lane = 0; lane < laneCount; ++lane)
        found[lane] = int(words[indices[lane]]);
    return found;
}

// from + (to - from) share / 256 in each channel, rounded down
TOVIX_INLINE Ints MixWords(Ints from, Ints to, Ints share) {
    const Words weight = ForBothChannels(share);
    const Words even   = (EvenBytes(from) << 8) + (EvenBytes(to) - EvenBytes(from)) * weight;
    const Words odd    = (OddBytes(from) << 8) + (OddBytes(to) - OddBytes(from)) * weight;
    return Ints(even >> 8 | (odd & 0xFF00));
}

TOVIX_INLINE Ints MixLevels(Ints from, Ints to, Floats share) {
    return Truncate(ToFloats(to - from) * share + ToFloats(from));
}

TOVIX_INLINE void Store(DWORD* out, Ints words, int count) {
    StorePixels(reinterpret_cast<BYTE*>(out), words, count);
}
TOVIX_INLINE void Store(BYTE* out, Ints words, int count) { StoreBytes(out, words & 255, count); }

template <bool distance, bool inSteps, class Out>
void Gradient(const GradientWords& gradient, const GradientRow& givenRow, int length, Out* out) {
    const GradientRow  row   = givenRow; // a store of bytes might change the original
    const DWORD* const words = gradient.words;
    const auto         each  = [&](auto mix) TOVIX_INLINE_LAMBDA {
        Floats steps = ToFloats(LaneNumbers() + row.first);
        ForEachBlock(length, [&](ptrdiff_t first, int count) TOVIX_INLINE_LAMBDA {
            Store(out + first, mix(Places<distance>(row, steps)), count);
            steps += laneCount;
        });
    };
    const auto between = [](Ints from, Ints to, Floats share) TOVIX_INLINE_LAMBDA {
        return inSteps ? MixWords(from, to, Truncate(share)) : MixLevels(from, to, share / 256);
    };

    const Ints start = All(int(words[0])), end = All(int(words[1])), before = All(int(gradient.before));
    if (gradient.isRamp)
        each([&](Floats place) TOVIX_INLINE_LAMBDA {
            const Ints entry = Truncate(place);
            const Ints mixed =
                between(Gather(words, entry), Gather(words + 1, entry), (place - ToFloats(entry)) * 256);
            return distance ? mixed : place > 0 ? mixed : before;
        });
    else
        each([&](Floats place) TOVIX_INLINE_LAMBDA { return between(start, end, place); });
}

TOVIX_INLINE Ints Faded(Ints alphas, const BYTE* levels, BYTE level, int first, int count) {
    return Div255(Times(alphas, levels ? LoadBytes(levels + first, count) : All(level)));
}

inline void FadeColours(DWORD* colours, const BYTE* levels, BYTE level, int length) {
    ForEachBlock(length, [&](int first, int count) TOVIX_INLINE_LAMBDA {
        const Ints  words = LoadPixels(reinterpret_cast<const BYTE*>(colours + first), count);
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

constexpr PaintRows paintRows{{&Gradient<false, true, DWORD>, &Gradient<true, true, DWORD>},
                              {&Gradient<false, true, BYTE>, &Gradient<true, true, BYTE>},
                              {&Gradient<false, false, BYTE>, &Gradient<true, false, BYTE>},
                              &FadeColours,
                              &FadeAlphas};

} // namespace
} // namespace TovixGDI
