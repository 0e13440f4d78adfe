// The cells without unpredictable branches: edges are cut into the pieces that lie in one row, seven at a
// time, and gathered. Steep pieces are then worked out eight at a time, flat ones eight pixels at a time.
// Divisions are made in floating point, for ranges in which that is exact.

#include "platform/raster/CellSpans.h"

#include <immintrin.h>

namespace TovixRaster {
namespace {

using Ints   = int32_t __attribute__((vector_size(32)));
using Floats = float __attribute__((vector_size(32)));

constexpr Ints lanes = {0, 1, 2, 3, 4, 5, 6, 7};

Ints Load(const void* from) { return Ints(_mm256_loadu_si256(static_cast<const __m256i*>(from))); }
void Store(void* to, Ints value) { _mm256_storeu_si256(static_cast<__m256i*>(to), __m256i(value)); }
Ints All(int32_t value) { return Ints(_mm256_set1_epi32(value)); }
Ints Min(Ints a, Ints b) { return a < b ? a : b; }
Ints Max(Ints a, Ints b) { return a > b ? a : b; }
Ints Abs(Ints a) { return Ints(_mm256_abs_epi32(__m256i(a))); }
Ints WithSign(Ints a, Ints sign) { return Ints(_mm256_sign_epi32(__m256i(a), __m256i(sign))); }
Ints Next(Ints a) { return __builtin_shufflevector(a, a, 1, 2, 3, 4, 5, 6, 7, 7); }
Ints Last(Ints a) { return __builtin_shufflevector(a, a, 7, 7, 7, 7, 7, 7, 7, 7); }

// Each lane's left neighbour; the first lane gets that of `carry`.
Ints Previous(Ints a, Ints carry) { return __builtin_shufflevector(a, carry, 8, 0, 1, 2, 3, 4, 5, 6); }

// The first below 2^15 and not negative, the second within 16 bits
Ints Product(Ints a, Ints b) { return Ints(_mm256_madd_epi16(__m256i(a), __m256i(b))); }

// Exact for divisors up to `widestPiece` and quotients up to 256
constexpr int widestPiece = 1 << 14;
Ints          Quotient(Ints a, Ints b) {
             return __builtin_convertvector(__builtin_convertvector(a, Floats) / __builtin_convertvector(b, Floats),
                                   Ints);
}

struct Pieces {
    static constexpr int most = 256;

    alignas(32) int32_t xTop[most + 16], xBottom[most + 16];
    alignas(32) int32_t height[most + 16]; // below 0: the edge ran upwards
    alignas(32) int32_t row[most + 16];    // its first cell
};

// Pieces no wider than a pixel: they cross one border at most, and change three cells.
template <bool flagged>
void AddSteep(const CellBand& band, Pieces& pieces, int count) {
    // They are filled up with pieces that add nothing.
    Store(pieces.xTop + count, Ints{});
    Store(pieces.xBottom + count, Ints{});
    Store(pieces.height + count, Ints{});
    Store(pieces.row + count, Ints{});
    for (int i = 0; i < count; i += 8) {
        const Ints xTop = Load(pieces.xTop + i), xBottom = Load(pieces.xBottom + i),
                   rise     = Load(pieces.height + i);
        const Ints leftmost = Min(xTop, xBottom), width = Abs(xTop - xBottom), height = Abs(rise);
        const Ints low = leftmost & (subpixels - 1), high = low + width, border = Min(high, All(subpixels));
        const Ints bias = (xTop > xBottom) & (width - 1);
        const Ints share =
            high > subpixels ? Quotient(Product(border - low, height) + bias, Max(width, All(1))) : height;
        const Ints first = WithSign(Product(share, 2 * subpixels - low - border), rise);
        const Ints third = WithSign(Product(height - share, high - border), rise);
        Store(pieces.xTop + i, first);
        Store(pieces.xBottom + i, rise * (1 << areaBits) - first - third);
        Store(pieces.height + i, third);
        Store(pieces.row + i, Load(pieces.row + i) + (leftmost >> subpixelBits));
    }
    uint32_t* const cells   = band.cells;
    BYTE* const     touched = band.touched;
    for (int i = 0; i < count; ++i) {
        const size_t cell = uint32_t(pieces.row[i]);
        cells[cell] += pieces.xTop[i];
        cells[cell + 1] += pieces.xBottom[i];
        cells[cell + 2] += pieces.height[i];
        if constexpr (flagged)
            touched[cell >> groupBits] = touched[(cell + 2) >> groupBits] = 1;
    }
}

template <bool flagged>
void AddFlat(const CellBand& band, const Pieces& pieces, int count) {
    uint32_t* const cells   = band.cells;
    BYTE* const     touched = band.touched;
    for (int i = 0; i < count; ++i) {
        const int    xTop = pieces.xTop[i], xBottom = pieces.xBottom[i];
        const int    leftmost = xTop < xBottom ? xTop : xBottom, size = xTop + xBottom - 2 * leftmost;
        const int    start = leftmost & (subpixels - 1);
        size_t       cell  = size_t(pieces.row[i]) + (leftmost >> subpixelBits);
        const size_t last  = cell + ((start + size + subpixels - 1) >> subpixelBits);

        // Measured from the piece's left end. An upright piece is given a width for the division alone.
        const Ints rise = All(pieces.height[i]), height = Abs(rise), width = All(size),
                   divisor = Max(width, All(1));
        const Ints bias    = (All(xTop) > All(xBottom)) & (width - 1);
        Ints       side    = lanes * subpixels - start, shareCarry{}, coveredCarry{};
        for (; cell <= last; cell += 8, side += 8 * subpixels) {
            const Ints from = Min(Max(side, Ints{}), width), to = Min(side + subpixels, divisor);
            const Ints share   = Quotient(Product(to, height) + bias, divisor);
            const Ints covered = (share << areaBits) - Product(share - Previous(share, shareCarry),
                                                               from + Min(to, width) - 2 * side);
            Store(cells + cell,
                  Ints(_mm256_add_epi32(__m256i(Load(cells + cell)),
                                        __m256i(WithSign(covered - Previous(covered, coveredCarry), rise)))));
            shareCarry   = Last(share);
            coveredCarry = Last(covered);
            if constexpr (flagged)
                touched[cell >> groupBits] = 1;
        }
        if constexpr (flagged)
            touched[last >> groupBits] = 1;
    }
}

template <bool flagged>
void AddAll(const CellBand& given, std::span<const Edge> edges) {
    const CellBand band = given;
    const int      top = band.top * subpixels, bottom = band.bottom * subpixels;
    const uint32_t right   = uint32_t(band.width) * subpixels;
    const Ints     rowStep = lanes * band.pitch;

    Pieces pieces[2]; // steep, flat
    int    counts[2] = {};
    for (const Edge& stored : edges) {
        FallingEdge edge(stored, band);
        const int   from = edge.y0 > top ? edge.y0 : top, to = edge.y1 < bottom ? edge.y1 : bottom;
        if (from >= to)
            continue;
        const int64_t dy = int64_t(edge.y1) - edge.y0;
        if ((uint32_t(edge.x0) > right) | (uint32_t(edge.x1) > right)) [[unlikely]] {
            const bool before = edge.x0 <= 0 && edge.x1 <= 0,
                       beyond = edge.x0 >= int(right) && edge.x1 >= int(right);
            if (!before && !beyond) {
                AddEdge(band, edge);
                continue;
            }
            edge.x0 = edge.x1 = before ? 0 : int(right); // beside the band only its height counts
        }
        const int dx = edge.x1 - edge.x0, across = dx < 0 ? -dx : dx;
        if (((across >= widestPiece) & (across >= dy * (widestPiece / subpixels - 1))) |
            (dy * right >> 48 != 0)) [[unlikely]] {
            AddEdge(band, edge);
            continue;
        }

        // Half the least step of the fraction keeps the product's error from crossing a whole number.
        const double  perY  = 1.0 / double(dy);
        const __m256d slope = _mm256_set1_pd(dx * perY), start = _mm256_set1_pd(edge.x0 + 0.5 * perY);
        const auto    xAt = [&](__m128i down) {
            return _mm256_cvttpd_epi32(_mm256_fmadd_pd(_mm256_cvtepi32_pd(down), slope, start));
        };

        const bool flat  = (across > dy) & (across > subpixels);
        Pieces&    out   = pieces[flat];
        int        count = counts[flat];
        int        row   = from >> subpixelBits;
        for (const int end = ((to - 1) >> subpixelBits) + 1; row < end; row += 7) {
            const Ints    ys   = Min(Max((row + lanes) * subpixels, All(from)), All(to));
            const __m256i down = __m256i(ys - edge.y0);
            const Ints    xs   = Ints(
                     _mm256_set_m128i(xAt(_mm256_extracti128_si256(down, 1)), xAt(_mm256_castsi256_si128(down))));
            Store(out.xTop + count, xs);
            Store(out.xBottom + count, Next(xs));
            Store(out.height + count, WithSign(Next(ys) - ys, All(edge.sign)));
            Store(out.row + count, rowStep + (row - band.top) * band.pitch);
            count += end - row < 7 ? end - row : 7;
            if (count >= Pieces::most) [[unlikely]] {
                flat ? AddFlat<flagged>(band, out, count) : AddSteep<flagged>(band, out, count);
                count = 0;
            }
        }
        counts[flat] = count;
    }
    AddFlat<flagged>(band, pieces[1], counts[1]);
    AddSteep<flagged>(band, pieces[0], counts[0]);
}

struct Avx2Kernel {
    static uint64_t TakeTouched(BYTE* flags) {
        const auto half = [&](int at) {
            return uint64_t(uint32_t(_mm256_movemask_epi8(_mm256_slli_epi16(__m256i(Load(flags + at)), 7))));
        };
        const uint64_t bits = half(0) | half(32) << 32;
        Store(flags, Ints{});
        Store(flags + 32, Ints{});
        return bits;
    }

    static __m256i RunningSums(__m256i cells) {
        cells                = _mm256_add_epi32(cells, _mm256_slli_si256(cells, 4));
        cells                = _mm256_add_epi32(cells, _mm256_slli_si256(cells, 8));
        const __m256i halves = _mm256_shuffle_epi32(cells, 0xFF);
        return _mm256_add_epi32(cells, _mm256_permute2x128_si256(halves, halves, 0x08));
    }

    template <bool evenOdd>
    static __m256i Covers(__m256i areas) {
        Ints level = Abs(Ints(areas) >> areaBits);
        if constexpr (evenOdd)
            level = subpixels - Abs((level & (2 * subpixels - 1)) - subpixels);
        return __m256i(level);
    }

    template <bool evenOdd>
    uint16_t Sum(uint32_t* cells, BYTE* covers) {
        const auto halves = [&](int at) {
            return __m256(_mm256_loadu2_m128i(reinterpret_cast<__m128i_u*>(cells + at + 8),
                                              reinterpret_cast<__m128i_u*>(cells + at)));
        };
        const __m256 a = halves(0), b = halves(4);
        Store(cells, Ints{});
        Store(cells + 8, Ints{});

        // Only the sums of pairs need to run on; the next group waits for one addition.
        const __m256i even = __m256i(_mm256_shuffle_ps(a, b, 0x88)),
                      odd  = __m256i(_mm256_shuffle_ps(a, b, 0xDD));
        const __m256i sums = RunningSums(_mm256_add_epi32(even, odd)), upToOdd = _mm256_add_epi32(sums, area);
        area = _mm256_add_epi32(area, __m256i(Last(Ints(sums))));
        const __m256i levels =
            _mm256_packs_epi32(Covers<evenOdd>(_mm256_sub_epi32(upToOdd, odd)), Covers<evenOdd>(upToOdd));
        const __m256i bytes =
            _mm256_shuffle_epi8(_mm256_packus_epi16(levels, levels), _mm256_set1_epi64x(0x0703060205010400));
        _mm_storeu_si128(reinterpret_cast<__m128i*>(covers),
                         _mm256_castsi256_si128(_mm256_permute4x64_epi64(bytes, 0x08)));

        const __m256i  unchanged = _mm256_cmpeq_epi16(_mm256_packs_epi32(__m256i(a), __m256i(b)), __m256i{});
        const unsigned bits =
            _mm256_movemask_epi8(_mm256_packs_epi16(unchanged, unchanged)); // each byte twice
        return uint16_t(~bits >> 8);
    }

    __m256i area{};
};

} // namespace

void AddEdgesAvx2(const CellBand& band, std::span<const Edge> edges) {
    band.touched ? AddAll<true>(band, edges) : AddAll<false>(band, edges);
}

CoverSpan* TakeSpansAvx2(const CellBand& band, const SpanStore& store) {
    return TakeSpansWith<Avx2Kernel>(band, store);
}

} // namespace TovixRaster
