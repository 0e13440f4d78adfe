#pragma once

#include "platform/raster/TextureRuns.h"

#include <cstring>

#ifdef __AVX2__
#include <immintrin.h>
#endif

// Compiled twice, once for AVX2; both give the same bytes.

namespace Texture {
namespace {

using Ints   = int32_t __attribute__((vector_size(32)));
using Floats = float __attribute__((vector_size(32)));

constexpr int  lanes = 8;
constexpr Ints steps = {0, 1, 2, 3, 4, 5, 6, 7};

[[gnu::always_inline]] inline Floats ToFloats(Ints values) { return __builtin_convertvector(values, Floats); }
[[gnu::always_inline]] inline Ints   ToInts(Floats values) { return __builtin_convertvector(values, Ints); }
[[gnu::always_inline]] inline Ints   Least(Ints values, int most) { return values < most ? values : most; }
[[gnu::always_inline]] inline Floats Channel(Ints pixels, int index) {
    return ToFloats(pixels >> 8 * index & 255);
}

// From 0 to `most`; not-a-number gives 0.
[[gnu::always_inline]] inline Floats Held(Floats values, float most) {
    values = values > 0 ? values : 0;
    return values < most ? values : most;
}

[[gnu::always_inline]] inline Ints Gather(const BYTE* base, Ints offsets) {
#ifdef __AVX2__
    return Ints(_mm256_i32gather_epi32(reinterpret_cast<const int*>(base), __m256i(offsets), 1));
#else
    int32_t words[lanes];
    for (int i = 0; i < lanes; ++i)
        std::memcpy(words + i, base + offsets[i], sizeof *words);
    Ints all;
    std::memcpy(&all, words, sizeof all);
    return all;
#endif
}

// Eight pixels of one byte or of four
template <int size>
[[gnu::always_inline]] inline Ints Load(const BYTE* from) {
    Ints pixels;
    if constexpr (size == 4) {
        std::memcpy(&pixels, from, sizeof pixels);
    } else {
#ifdef __AVX2__
        pixels = Ints(_mm256_cvtepu8_epi32(_mm_loadl_epi64(reinterpret_cast<const __m128i*>(from))));
#else
        for (int i = 0; i < lanes; ++i)
            pixels[i] = from[i];
#endif
    }
    return pixels;
}

template <int size>
[[gnu::always_inline]] inline void Store(BYTE* to, Ints pixels) {
    if constexpr (size == 4) {
        std::memcpy(to, &pixels, sizeof pixels);
    } else {
#ifdef __AVX2__
        const __m128i words = _mm_packus_epi32(_mm256_castsi256_si128(__m256i(pixels)),
                                               _mm256_extracti128_si256(__m256i(pixels), 1));
        _mm_storel_epi64(reinterpret_cast<__m128i*>(to), _mm_packus_epi16(words, words));
#else
        for (int i = 0; i < lanes; ++i)
            to[i] = BYTE(pixels[i]);
#endif
    }
}

// The four pixels around each of eight places
struct Corners {
    [[gnu::always_inline]] Corners(const RunSource& source, const Run& run, Floats at) {
        const Floats u = Held(run.u + run.du * at, float(source.width - 1)),
                     v = Held(run.v + run.dv * at, float(source.height - 1));
        const Ints row = Least(ToInts(v), source.height - 1);
        left           = Least(ToInts(u), source.width - 2);
        top            = row * source.pitch;
        bottom         = row < source.height - 1 ? top + source.pitch : top;
        right          = u - ToFloats(left);
        down           = v - ToFloats(row);
    }

    Ints   left, top, bottom; // a column, and the offsets of two rows
    Floats right, down;       // weights
};

// paint(pixels, place in the row, opacity) for eight pixels at a time. Beyond the run the opacity is 0.
template <int size, class Paint>
[[gnu::always_inline]] inline void ForEachEight(const Run& run, Paint paint) {
    for (int done = 0; done < run.count; done += lanes) {
        const Floats at      = ToFloats(steps + (run.first + done));
        const Floats opacity = steps < run.count - done ? Held(run.opacity + run.dOpacity * at, 1) : 0;
        BYTE* const  out     = run.out + done * size;
        const bool   fits    = run.room - done >= lanes;

        BYTE last[lanes * size];
        if (!fits) {
            std::memset(last, 0, sizeof last);
            std::memcpy(last, out, (run.room - done) * size);
        }
        Store<size>(fits ? out : last, paint(Load<size>(fits ? out : last), at, opacity));
        if (!fits)
            std::memcpy(out, last, (run.room - done) * size);
    }
}

[[gnu::always_inline]] inline Floats SampleInk(const RunSource& source, const Corners& corners) {
    const Ints word = Least(corners.left, source.width - 4), shift = (corners.left - word) * 8;
    const auto row = [&](Ints offsets) {
        const Ints pair = Gather(source.bits, offsets + word) >> shift;
        return Channel(pair, 0) + (Channel(pair, 1) - Channel(pair, 0)) * corners.right;
    };
    const Floats upper = row(corners.top);
    return upper + (row(corners.bottom) - upper) * corners.down;
}

[[gnu::always_inline]] inline Ints Greater(Ints below, Floats ink) {
    const Ints level = ToInts(ink + 0.5f);
    return level > below ? level : below;
}

void GreatestOpacity(const RunSource&, const Run& given) {
    const Run run = given; // which no byte written can change
    ForEachEight<1>(run, [](Ints below, Floats, Floats opacity) { return Greater(below, opacity * 255); });
}

template <bool adds>
void PaintInk(const RunSource& givenSource, const Run& given) {
    const RunSource source = givenSource;
    const Run       run    = given;
    ForEachEight<1>(run, [&](Ints below, Floats at, Floats opacity) {
        const Floats ink = SampleInk(source, {source, run, at}) * opacity;
        return adds ? below + ToInts(ToFloats(255 - below) * ink * (1 / 255.f) + 0.5f) : Greater(below, ink);
    });
}

void OverColours(const RunSource& givenSource, const Run& given) {
    const RunSource source = givenSource;
    const Run       run    = given;
    ForEachEight<4>(run, [&](Ints below, Floats at, Floats opacity) {
        const Corners corners(source, run, at);
        const auto    gather = [&](Ints row, int column) {
            return Gather(source.bits + 4 * column, row + corners.left * 4) | int32_t(source.setBits);
        };
        const Ints topLeft = gather(corners.top, 0), topRight = gather(corners.top, 1);
        const Ints bottomLeft = gather(corners.bottom, 0), bottomRight = gather(corners.bottom, 1);

        // What each of the five gives, in levels of alpha
        const Floats lower = opacity * corners.down, upper = opacity - lower, left = 1 - corners.right;
        const Floats ofTopLeft     = upper * left * Channel(topLeft, 3),
                     ofTopRight    = upper * corners.right * Channel(topRight, 3);
        const Floats ofBottomLeft  = lower * left * Channel(bottomLeft, 3),
                     ofBottomRight = lower * corners.right * Channel(bottomRight, 3);
        const Floats alpha         = (ofTopLeft + ofTopRight) + (ofBottomLeft + ofBottomRight);
        const Floats ofBelow = Channel(below, 3) * (1 - alpha * (1 / 255.f)), total = alpha + ofBelow;

        const Ints   shows = alpha >= 0.5f;
        const Floats scale = 1 / (shows ? total : 1);
        const auto   mix   = [&](int i) {
            const Floats sum =
                (ofTopLeft * Channel(topLeft, i) + ofTopRight * Channel(topRight, i)) +
                (ofBottomLeft * Channel(bottomLeft, i) + ofBottomRight * Channel(bottomRight, i));
            return ToInts((sum + ofBelow * Channel(below, i)) * scale + 0.5f) << 8 * i;
        };
        return shows ? mix(0) | mix(1) | mix(2) | ToInts(total + 0.5f) << 24 : below;
    });
}

constexpr RunLoops runLoops{GreatestOpacity, PaintInk<false>, PaintInk<true>, OverColours};

} // namespace
} // namespace Texture
