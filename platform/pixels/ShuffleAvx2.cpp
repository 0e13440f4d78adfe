#include "platform/pixels/Shuffle.h"

#include <immintrin.h>

namespace TovixPixels {

namespace {

__m128i Load(const BYTE* bytes) { return _mm_loadu_si128(reinterpret_cast<const __m128i*>(bytes)); }
void    Store(BYTE* bytes, __m128i value) { _mm_storeu_si128(reinterpret_cast<__m128i*>(bytes), value); }

} // namespace

// Each load and store covers sixteen bytes, more than its pixels may fill: the next store mends the surplus,
// and the loops stop while both rows still have that much left.
int ShuffleAvx2(const Shuffle& plan, BYTE* to, const BYTE* from, int count) {
    const __m256i   source   = _mm256_broadcastsi128_si256(Load(plan.source));
    const __m256i   fill     = _mm256_broadcastsi128_si256(Load(plan.fill));
    const int       pixels   = plan.pixels;
    const ptrdiff_t toStep   = pixels * plan.toSize;
    const ptrdiff_t fromStep = pixels * plan.fromSize;
    const int       smaller  = plan.toSize < plan.fromSize ? plan.toSize : plan.fromSize;
    const int       last     = count - (16 + smaller - 1) / smaller;

    int done = 0;
    for (; done + pixels <= last; done += 2 * pixels, to += 2 * toStep, from += 2 * fromStep) {
        const __m256i read    = _mm256_set_m128i(Load(from + fromStep), Load(from));
        const __m256i written = _mm256_or_si256(_mm256_shuffle_epi8(read, source), fill);
        if (toStep == 16) {
            _mm256_storeu_si256(reinterpret_cast<__m256i*>(to), written);
        } else {
            Store(to, _mm256_castsi256_si128(written));
            Store(to + toStep, _mm256_extracti128_si256(written, 1));
        }
    }
    return done;
}

} // namespace TovixPixels
