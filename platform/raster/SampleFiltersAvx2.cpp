// The sums of the filters for two windows at once: one in each half of a vector, a channel in each lane.

#include "platform/raster/SamplerKernels.h"

#include <cstring>
#include <immintrin.h>

namespace TovixRaster {
namespace {

using Ints   = int32_t __attribute__((vector_size(32)));
using Floats = float __attribute__((vector_size(32)));

// The first bytes, over and over
template <int bytes>
[[gnu::always_inline]] inline __m256i Broadcast(const void* from) {
    if constexpr (bytes > 8) {
        return _mm256_broadcastsi128_si256(_mm_loadu_si128(static_cast<const __m128i*>(from)));
    } else {
        int64_t word = 0;
        std::memcpy(&word, from, bytes > 4 ? 8 : bytes);
        return bytes > 4 ? _mm256_set1_epi64x(word) : _mm256_set1_epi32(int32_t(word));
    }
}

template <int bytes>
[[gnu::always_inline]] inline __m256i LoadHalves(const void* low, const void* high) {
    return _mm256_blend_epi32(Broadcast<bytes>(low), Broadcast<bytes>(high), 0xF0);
}

// Lane n takes the byte first + n * step as its low word, and the one `next` further on as its high word.
template <int first, int step, int next>
[[gnu::always_inline]] inline __m256i Spread(__m256i bytes) {
    constexpr Ints low   = first + step * Ints{0, 1, 2, 3, 0, 1, 2, 3};
    constexpr Ints order = low | (low + next) << 16 | int(0x80008000);
    return _mm256_shuffle_epi8(bytes, __m256i(order));
}

// One weight in every lane, with its sign
template <int tap>
[[gnu::always_inline]] inline Floats WeightOf(__m256i weights) {
    const Ints pair = Ints(_mm256_shuffle_epi32(weights, 0x55 * (tap / 2)));
    return __builtin_convertvector((tap % 2 ? pair : Ints(_mm256_slli_epi32(__m256i(pair), 16))) >> 16,
                                   Floats);
}

// step<0>(), step<stride>() ... below end
template <int end, int stride, int index = 0, class Step>
[[gnu::always_inline]] inline void Unroll(Step step) {
    if constexpr (index < end) {
        step.template operator()<index>();
        Unroll<end, stride, index + stride>(step);
    }
}

template <int size, int taps>
class Filter {
public:
    static void Apply(const Window* windows, int count, bool weighted, BYTE* out) {
        for (int i = 0; i < count; i += 2) {
            const int second = i + 1 < count ? i + 1 : i;
            Filter(windows[i], windows[second]).Sample(weighted, out + i * size, out + second * size);
        }
    }

private:
    static constexpr int alpha   = size - 1;
    static constexpr int perLoad = size < 5 && taps % 4 == 0 ? 4 : 2; // pixels

    struct Sums {
        Ints    first, fifth; // channels
        __m256i common;       // the bits that all loads have
    };

    Filter(const Window& a, const Window& b)
        : low(a), high(b), across(LoadHalves<16>(a.across, b.across)), down(LoadHalves<16>(a.down, b.down)) {}

    // The load that holds a pixel
    [[gnu::always_inline]] __m256i Load(int column, int row) const {
        const int offset = column / perLoad * perLoad * size;
        return LoadHalves<perLoad * size>(low.first + row * low.pitch + offset,
                                          high.first + row * high.pitch + offset);
    }

    [[gnu::always_inline]] Sums SumRow(int row) const {
        const Ints half = Ints{} + (1 << (weightBits - rowFractionBits - 1));
        Sums       sums{half, half, _mm256_set1_epi8(-1)};
        Unroll<taps, 2>([&]<int column>() __attribute__((always_inline)) {
            constexpr int at      = column % perLoad * size;
            const __m256i pixels  = Load(column, row);
            const __m256i weights = _mm256_shuffle_epi32(across, 0x55 * (column / 2));
            sums.first += Ints(_mm256_madd_epi16(Spread<at, 1, size>(pixels), weights));
            sums.fifth += Ints(_mm256_madd_epi16(Spread<at + alpha, 0, size>(pixels), weights));
            sums.common &= pixels;
        });
        return sums;
    }

    [[gnu::always_inline]] static Ints MixRows(Ints upper, Ints lower, __m256i weights) {
        constexpr int shift = weightBits - rowFractionBits;
        const __m256i both =
            _mm256_blend_epi16(__m256i(upper >> shift), _mm256_slli_epi32(__m256i(lower), 16 - shift), 0xAA);
        return Ints(_mm256_madd_epi16(both, weights));
    }

    [[gnu::always_inline]] Sums Sum() const {
        constexpr int shift = weightBits + rowFractionBits;
        const Ints    half  = Ints{} + (1 << (shift - 1));
        Sums          sums{half, half, _mm256_set1_epi8(-1)};
        Unroll<taps, 2>([&]<int row>() __attribute__((always_inline)) {
            const Sums    upper = SumRow(row), lower = SumRow(row + 1);
            const __m256i weights = _mm256_shuffle_epi32(down, 0x55 * (row / 2));
            sums.first += MixRows(upper.first, lower.first, weights);
            sums.fifth += MixRows(upper.fifth, lower.fifth, weights);
            sums.common &= upper.common & lower.common;
        });
        return {sums.first >> shift, sums.fifth >> shift, sums.common};
    }

    // The colours again, each pixel counting as much as it is seen
    [[gnu::always_inline]] Ints WeighByAlpha() const {
        Floats colours = {}, seen = {};
        Unroll<taps, 1>([&]<int row>() __attribute__((always_inline)) {
            // Products are lowered by 32768 to fit signed words; the sum starts with what that takes from it.
            Ints rowColours = Ints{} + (32768 << weightBits), rowSeen = {};
            Unroll<taps, 2>([&]<int column>() __attribute__((always_inline)) {
                constexpr int at       = column % perLoad * size;
                const __m256i pixels   = Load(column, row);
                const __m256i weights  = _mm256_shuffle_epi32(across, 0x55 * (column / 2));
                const __m256i alphas   = Spread<at + alpha, 0, size>(pixels);
                const __m256i products = _mm256_mullo_epi16(Spread<at, 1, size>(pixels), alphas);
                rowColours += Ints(_mm256_madd_epi16(products ^ _mm256_set1_epi16(INT16_MIN), weights));
                rowSeen += Ints(_mm256_madd_epi16(alphas, weights));
            });
            const Floats weight = WeightOf<row>(down);
            colours += weight * __builtin_convertvector(rowColours, Floats);
            seen += weight * __builtin_convertvector(rowSeen, Floats);
        });
        return Ints(_mm256_cvttps_epi32(colours / seen + 0.5f));
    }

    // All ones in the halves that are seen and have a pixel that is not opaque
    [[gnu::always_inline]] static Ints NeedsWeighing(const Sums& sums) {
        Ints alphas = Ints(Spread<alpha, 0, size>(sums.common));
        if constexpr (perLoad == 4)
            alphas &= Ints(Spread<2 * size + alpha, 0, size>(sums.common));
        const Ints level = size == 5 ? sums.fifth : Ints(_mm256_shuffle_epi32(__m256i(sums.first), 0xFF));
        return (alphas != 0x00FF00FF) & (level > 0);
    }

    [[gnu::always_inline]] void Sample(bool weighted, BYTE* lowOut, BYTE* highOut) const {
        Sums sums = Sum();
        if constexpr (size >= 4) {
            const Ints isColour = Ints{0, 1, 2, 3, 0, 1, 2, 3} < alpha;
            if (const Ints needed = NeedsWeighing(sums) & isColour;
                weighted && !_mm256_testz_si256(__m256i(needed), __m256i(needed)))
                sums.first = needed ? WeighByAlpha() : sums.first;
        }
        const __m256i words =
            _mm256_packs_epi32(__m256i(sums.first), __m256i(size == 5 ? sums.fifth : Ints{}));
        const __m256i bytes     = _mm256_packus_epi16(words, words);
        const int64_t samples[] = {bytes[0], bytes[2]};
        std::memcpy(lowOut, &samples[0], size);
        std::memcpy(highOut, &samples[1], size);
    }

    Window  low, high;
    __m256i across, down;
};

} // namespace

WindowFilter GetWindowFilterAvx2(int size, int taps) { return ChooseWindowFilter<Filter>(size, taps); }

} // namespace TovixRaster
