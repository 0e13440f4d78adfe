// Bilinear samples, eight at a time. Neighbours in a row come in one load of eight bytes; plain loads are
// quicker than the gather instruction on most processors.

#include "platform/raster/SamplerKernels.h"

#include <cstring>
#include <immintrin.h>

namespace TovixRaster {
namespace {

using Ints   = int32_t __attribute__((vector_size(32)));
using Words  = int16_t __attribute__((vector_size(32)));
using Longs  = uint64_t __attribute__((vector_size(32)));
using Bytes  = uint8_t __attribute__((vector_size(32)));
using Floats = float __attribute__((vector_size(32)));

// In each half of a vector: the pairs of two samples. `early` has the samples 0, 1, 4 and 5, `late` the
// others, so that unpacking and packing, which keep to their halves, leave all eight in order.
struct Pairs {
    __m256i early, late;

    Ints Left() const { return Ints(_mm256_shuffle_ps(__m256(early), __m256(late), 0x88)); }
    Ints Right() const { return Ints(_mm256_shuffle_ps(__m256(early), __m256(late), 0xDD)); }
};

__m256i Shuffle(__m256i bytes, __m128i order) {
    return _mm256_shuffle_epi8(bytes, _mm256_broadcastsi128_si256(order));
}

[[gnu::always_inline]] inline Pairs LoadPairs(const BYTE* row, const int32_t* offsets) {
    const auto pair = [&](int i) {
        int64_t bytes;
        std::memcpy(&bytes, row + offsets[i], sizeof bytes);
        return _mm256_set1_epi64x(bytes);
    };
    const auto four = [&](int i) {
        return _mm256_blend_epi32(_mm256_blend_epi32(pair(i), pair(i + 1), 0x0C),
                                  _mm256_blend_epi32(pair(i + 4), pair(i + 5), 0xC0), 0xF0);
    };
    return {four(0), four(2)};
}

// 256 times the mix of each pair, less 32768. The weights are bytes: 255 - right, right.
template <int size>
__m256i MixAcross(__m256i pairs, __m256i weights) {
    constexpr char s     = size;
    const __m256i  mixed = Shuffle(
         pairs, _mm_setr_epi8(0, s, 1, s + 1, 2, s + 2, 3, s + 3, 8, s + 8, 9, s + 9, 10, s + 10, 11, s + 11));
    const Words most = Words(_mm256_maddubs_epi16(weights, __m256i(Bytes(mixed) ^ 0x80)));
    return __m256i(most + ((Words(mixed) & 255) - 128));
}

// Four samples as words. The weights are those of all eight; `first` is where the four start in each half.
template <int size, int first>
__m256i MixFour(__m256i top, __m256i bottom, __m256i across, __m256i down) {
    constexpr char a = 4 * first, b = a + 4;
    const __m256i weights = Shuffle(across, _mm_setr_epi8(a, a + 1, a, a + 1, a, a + 1, a, a + 1, b, b + 1, b,
                                                          b + 1, b, b + 1, b, b + 1));
    const __m256i upper = MixAcross<size>(top, weights), lower = MixAcross<size>(bottom, weights);
    const auto    mixDown = [](__m256i both, __m256i by) {
        return __m256i((Ints(_mm256_madd_epi16(both, by)) + 257 * 32768) >> 16);
    };
    return _mm256_packs_epi32(
        mixDown(_mm256_unpacklo_epi16(upper, lower), _mm256_shuffle_epi32(down, 0x55 * first)),
        mixDown(_mm256_unpackhi_epi16(upper, lower), _mm256_shuffle_epi32(down, 0x55 * (first + 1))));
}

// Puts the mix weighted by alpha in place of the plain one where the four alphas differ.
[[gnu::always_inline]] inline __m256i WeighByAlpha(__m256i plain, const Pairs& top, const Pairs& bottom,
                                                   Ints right, Ints down) {
    const Ints corners[] = {top.Left(), top.Right(), bottom.Left(), bottom.Right()};
    const Ints unlike =
        (((corners[0] ^ corners[1]) | (corners[0] ^ corners[2]) | (corners[0] ^ corners[3])) >> 24) != 0;
    if (_mm256_testz_si256(__m256i(unlike), __m256i(unlike)))
        return plain;

    const auto channel = [&](int corner, int index) {
        return __builtin_convertvector(corners[corner] >> 8 * index & 255, Floats);
    };
    const Floats x = __builtin_convertvector(right, Floats), y = __builtin_convertvector(down, Floats);
    const Floats weights[] = {(256 - x) * (256 - y) * channel(0, 3), x * (256 - y) * channel(1, 3),
                              (256 - x) * y * channel(2, 3), x * y * channel(3, 3)};
    const Floats total     = weights[0] + weights[1] + weights[2] + weights[3]; // whole numbers below 2^24
    const Floats scale     = 1 / (total > 0 ? total : 1);

    Ints mixed = Ints(plain) & ~0xFFFFFF;
    for (int index = 0; index < 3; ++index) {
        const Floats sum = weights[0] * channel(0, index) + weights[1] * channel(1, index) +
                           weights[2] * channel(2, index) + weights[3] * channel(3, index);
        mixed |= __builtin_convertvector(sum * scale + 0.5f, Ints) << 8 * index;
    }
    return __m256i((unlike & (total > 0)) ? mixed : Ints(plain));
}

template <int size>
void StoreEight(BYTE* out, __m256i samples) {
    if constexpr (size == 3) {
        const Ints halves =
            Ints(Shuffle(samples, _mm_setr_epi8(0, 1, 2, 4, 5, 6, 8, 9, 10, 12, 13, 14, 0, 0, 0, 0)));
        samples = __m256i(__builtin_shufflevector(halves, halves, 0, 1, 2, 4, 5, 6, 0, 0));
    }
    std::memcpy(out, &samples, 8 * size);
}

// Positions in the order of Pairs: their low halves are the fractions, their high halves the pixels.
Pairs Positions(uint64_t start, uint64_t step) {
    const Longs early = {start, start + step, start + 4 * step, start + 5 * step};
    return {__m256i(early), __m256i(early + 2 * step)};
}

// Where a run of samples lies is worked out first, and their memory asked for: in a turned picture nearly
// every sample has a cache line of its own.
struct Run {
    static constexpr int most = 64;

    alignas(32) int32_t offsets[most];
    Ints right[most / 8], down[most / 8];
};

template <int size>
void Locate(Run& run, const TovixPixels::View& source, const SampleWalk& walk, int count) {
    Pairs      u = Positions(walk.u, walk.du), v = Positions(walk.v, walk.dv);
    const auto advance = [](Pairs& positions, uint64_t step) {
        positions = {__m256i(Longs(positions.early) + 8 * step), __m256i(Longs(positions.late) + 8 * step)};
    };
    for (int i = 0; i < count; i += 8, advance(u, walk.du), advance(v, walk.dv)) {
        const Ints offsets = v.Right() * int32_t(source.pitch) + u.Right() * size;
        std::memcpy(run.offsets + i, &offsets, sizeof offsets);
        run.right[i / 8] = u.Left() >> 24 & 255;
        run.down[i / 8]  = v.Left() >> 24 & 255;
    }
}

template <int size, bool weighted>
void SampleRun(const TovixPixels::View& source, const SampleWalk& walk, int count, BYTE* out) {
    Run run;
    Locate<size>(run, source, walk, count);
    const BYTE *const upper = source.bits, *const lower = source.bits + source.pitch;
    for (int i = 0; i < count; i += 8) {
        const Pairs   top = LoadPairs(upper, run.offsets + i), bottom = LoadPairs(lower, run.offsets + i);
        const Ints    right = run.right[i / 8], down = run.down[i / 8];
        const __m256i across = __m256i((right << 8) | (255 - right)),
                      upDown = __m256i((down << 16) | (256 - down));
        __m256i samples      = _mm256_packus_epi16(MixFour<size, 0>(top.early, bottom.early, across, upDown),
                                                   MixFour<size, 2>(top.late, bottom.late, across, upDown));
        if constexpr (weighted)
            samples = WeighByAlpha(samples, top, bottom, right, down);
        StoreEight<size>(out + i * size, samples);
    }
}

template <int size, bool weighted>
void SampleRuns(const TovixPixels::View& source, SampleWalk& walk, int count, BYTE* out) {
    for (int now; count > 0; count -= now, out += now * size, walk.Advance(now)) {
        now = count < Run::most ? count : Run::most;
        SampleRun<size, weighted>(source, walk, now, out);
    }
}

// ---- Upright pictures: two rows are mixed once, and each sample mixes two neighbours of the result ----

constexpr int     mostAtOnce       = 256; // samples
constexpr int64_t longestLevelStep = int64_t(2) << 32;

__m128i Load(const void* bytes) { return _mm_loadu_si128(static_cast<const __m128i*>(bytes)); }

// 256 times the mix of each two bytes, less 32768; sixteen at least. Answers whether every fourth is the
// same.
bool MixRows(const BYTE* upper, const BYTE* lower, int down, int bytes, int16_t* mixed) {
    using Levels       = uint16_t __attribute__((vector_size(32)));
    const auto alpha   = uint16_t(upper[3]);
    Levels     differs = {};
    const auto mix     = [&](int at) {
        const auto   top    = Levels(_mm256_cvtepu8_epi16(Load(upper + at)));
        const auto   bottom = Levels(_mm256_cvtepu8_epi16(Load(lower + at)));
        const Levels sum    = ((top << 8) + (bottom - top) * uint16_t(down)) ^ 0x8000;
        std::memcpy(mixed + at, &sum, sizeof sum);
        differs |= (top ^ alpha) | (bottom ^ alpha);
    };
    for (int at = 0; at < bytes - 16; at += 16)
        mix(at);
    mix(bytes - 16);
    return !(differs[3] | differs[7] | differs[11] | differs[15]);
}

// False: nothing is done, for the samples lie too close together, or alpha varies and must weigh.
template <int size, bool weighted>
bool SampleLevel(const TovixPixels::View& source, const SampleWalk& walk, int count, BYTE* out) {
    const int from = int(walk.u >> 32), to = int((walk.u + walk.du * (count - 1)) >> 32);
    const int left = from < to ? from : to, bytes = ((from < to ? to : from) - left) * size + 8;

    const BYTE*         upper = source.bits + int(walk.v >> 32) * source.pitch + ptrdiff_t(left) * size;
    alignas(32) int16_t mixed[(2 * mostAtOnce + 2) * size + 8];
    if (bytes < 16 ||
        (!MixRows(upper, upper + source.pitch, int(walk.v >> 24 & 255), bytes, mixed) && weighted))
        return false;

    using Fractions  = uint32_t __attribute__((vector_size(32)));
    constexpr char s = 2 * size;
    const __m128i  zip =
        _mm_setr_epi8(0, 1, s, s + 1, 2, 3, s + 2, s + 3, 4, 5, s + 4, s + 5, 6, 7, s + 6, s + 7);
    const uint64_t du        = walk.du;
    uint64_t       u         = walk.u - (uint64_t(left) << 32);
    Fractions      fractions = uint32_t(u) + Fractions{0, 1, 2, 3, 4, 5, 6, 7} * uint32_t(du);
    for (int i = 0; i < count; i += 8, u += 8 * du, fractions += uint32_t(8 * du)) {
        const Fractions right   = fractions >> 24;
        const auto      weights = __m256i(right << 16 | (256 - right));
        const auto      two     = [&](int sample, __m256i by) { // and the fourth after it
            const __m256i pairs = _mm256_set_m128i(Load(mixed + ((u + (sample + 4) * du) >> 32) * size),
                                                            Load(mixed + ((u + sample * du) >> 32) * size));
            return __m256i((Ints(_mm256_madd_epi16(Shuffle(pairs, zip), by)) + 257 * 32768) >> 16);
        };
        const __m256i early = _mm256_packs_epi32(two(0, _mm256_shuffle_epi32(weights, 0x00)),
                                                 two(1, _mm256_shuffle_epi32(weights, 0x55)));
        const __m256i late  = _mm256_packs_epi32(two(2, _mm256_shuffle_epi32(weights, 0xAA)),
                                                 two(3, _mm256_shuffle_epi32(weights, 0xFF)));
        StoreEight<size>(out + i * size, _mm256_packus_epi16(early, late));
    }
    return true;
}

template <int size, bool weighted>
void SampleEights(const TovixPixels::View& source, SampleWalk& walk, int count, BYTE* out) {
    const bool level = walk.dv == 0 && walk.du + longestLevelStep <= 2 * longestLevelStep;
    if (level && SampleLevel<size, weighted>(source, walk, count, out))
        walk.Advance(count);
    else
        SampleRuns<size, weighted>(source, walk, count, out);
}

} // namespace

int SampleNearestInsideAvx2(const TovixPixels::View& source, SampleWalk walk, int count, BYTE* out) {
    const BYTE* const bits = source.bits;
    count &= ~7;
    for (int done = 0; done < count; done += Run::most, walk.Advance(Run::most)) {
        const int now = count - done < Run::most ? count - done : Run::most;
        Run       run;
        Locate<4>(run, source, walk, now);
        for (int i = 0; i < now; i += 8, out += 32)
            for (int lane = 0; lane < 8; ++lane)
                std::memcpy(out + 4 * lane, bits + run.offsets[i + lane], 4);
    }
    return count;
}

int SampleInsideAvx2(const TovixPixels::View& source, int size, bool weighted, SampleWalk& walk, int count,
                     BYTE* out) {
    if (count < 8)
        return 0;
    const auto sample = size == 3  ? SampleEights<3, false>
                        : weighted ? SampleEights<4, true>
                                   : SampleEights<4, false>;
    for (int done = 0; done < count;) {
        if (count - done < 8) { // the last eight overlap those before
            const int back = 8 - (count - done);
            walk.Advance(-back);
            done -= back;
        }
        const int now = count - done < mostAtOnce ? (count - done) & ~7 : mostAtOnce;
        sample(source, walk, now, out + size_t(done) * size);
        done += now;
    }
    return count;
}

} // namespace TovixRaster
