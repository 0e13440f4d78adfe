/*
 * Turns rows of table indices or packed corner places into pixels with AVX2, eight lookups or two
 * mixed pixels at a time. The rest of a row, and whole rows whose table has fewer than eight
 * entries, go to the plain loops. The function set at the end copies the plain one and replaces
 * three entries.
 */
#include "src/fills/SpanRowLoops.h"

#include <immintrin.h>

namespace TovixGDI {

namespace {

__m256i Load(const void* from) { return _mm256_loadu_si256(static_cast<const __m256i*>(from)); }

// Eight pixels of a large gradient mostly lie within eight entries of each other: those are loaded at once
// and shuffled into place, which is several times faster than gathering.
__m256i LookUpEight(const DWORD* table, int size, const int32_t* indices) {
    // The cap at size - 8 keeps the load inside the table: with 256 entries and indices from 250
    // to 255, base is 248 and the offsets are 2 to 7.
    const int     base   = Least(Least(indices[0], indices[7]), size - 8);
    const __m256i wanted = Load(indices);
    const __m256i within = _mm256_sub_epi32(wanted, _mm256_set1_epi32(base));
    // A bit above the lowest three means an offset below 0 or over 7, so inner indices outside the
    // range of the two ends are caught too.
    if (_mm256_testz_si256(within, _mm256_set1_epi32(~7)))
        return _mm256_permutevar8x32_epi32(Load(table + base), within);
    const auto at = [&](int i) {
        return int(table[DWORD(indices[i])]);
    }; // as fast as the gathering instruction, or faster
    return _mm256_setr_epi32(at(0), at(1), at(2), at(3), at(4), at(5), at(6), at(7));
}

void LookUpWords(const DWORD* table, int size, const int32_t* indices, int count, DWORD* out) {
    int i = 0;
    for (; size >= 8 && i + 8 <= count; i += 8)
        _mm256_storeu_si256(reinterpret_cast<__m256i*>(out + i), LookUpEight(table, size, indices + i));
    LookUpRow(table, size, indices + i, count - i, out + i);
}

// The lowest byte of each of eight words
__m128i Narrow(__m256i words) {
    // Byte shuffles stay within a 128-bit half, so each half gathers its own four bytes before the
    // unpacking joins them.
    const __m256i lowest = _mm256_shuffle_epi8(words, _mm256_set1_epi32(0x0C080400));
    return _mm_unpacklo_epi32(_mm256_castsi256_si128(lowest), _mm256_extracti128_si256(lowest, 1));
}

void LookUpBytes(const DWORD* table, int size, const int32_t* indices, int count, BYTE* out) {
    int i = 0;
    for (; size >= 8 && i + 8 <= count; i += 8)
        _mm_storel_epi64(reinterpret_cast<__m128i*>(out + i), Narrow(LookUpEight(table, size, indices + i)));
    LookUpRow(table, size, indices + i, count - i, out + i);
}

void MixCorners(const CornerRow* rows, const int32_t* places, int count, DWORD* out) {
    int i = 0;
    for (; i + 2 <= count; i += 2) {
        // Place 0x0305 is row 3, column 5. A row's lower half holds four starts, its upper half
        // four steps.
        const __m256i a      = Load(rows + (places[i] >> 8));
        const __m256i b      = Load(rows + (places[i + 1] >> 8));
        const __m256i starts = _mm256_permute2x128_si256(a, b, 0x20);
        const __m256i steps  = _mm256_permute2x128_si256(a, b, 0x31);
        const __m256i columns =
            _mm256_setr_m128i(_mm_set1_epi32(places[i] & 255), _mm_set1_epi32(places[i + 1] & 255));
        // There are sixteen fraction bits: start 100 << 16 and step 1 << 15 make 102.5 in column
        // 5, stored as 102.
        const __m256i mixed = _mm256_add_epi32(starts, _mm256_mullo_epi32(steps, columns));
        _mm_storel_epi64(reinterpret_cast<__m128i*>(out + i), Narrow(_mm256_srli_epi32(mixed, 16)));
    }
    MixCornersRow(rows, places + i, count - i, out + i);
}

} // namespace

constinit const SpanRows spanRowsAvx2 = [] {
    SpanRows rows    = plainLoops;
    rows.lookUp      = LookUpWords;
    rows.lookUpBytes = LookUpBytes;
    rows.mixCorners  = MixCorners;
    return rows;
}();

} // namespace TovixGDI
