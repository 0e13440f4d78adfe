// Pixels of the render target, from memory into lanes and back
#pragma once

#include "src/pixelops/BlendFunctions.h"

namespace TovixGDI::spans {
namespace {

using namespace lanes;

// A block of pixels taken apart: a vector for each channel, with lane n of each belonging to pixel
// n.
template <int channelCount>
struct Pixels {
    Channels<channelCount> colour;
    Ints                   alpha;
};

struct Rgba {
    static constexpr int channelCount = 3;
    static constexpr int size         = 4;
    using Block                       = Pixels<channelCount>;

    // Channels keep their order in memory, so colour[0] is blue for a bitmap but red for a span
    // colour until FromColours swaps them. Alpha is the fourth byte.
    TOVIX_INLINE static Block Split(Ints pixels) { return {Unpack<3>(pixels), Channel(pixels, 3)}; }
    TOVIX_INLINE static Block Repeat(const BYTE* pixel) { return Split(All(Read<int>(pixel))); }
    TOVIX_INLINE static Block Load(const BYTE* from, int count) { return Split(LoadPixels(from, count)); }

    TOVIX_INLINE static void Store(BYTE* to, const Block& block, int count) {
        StorePixels(to, Pack(block.colour[0], block.colour[1], block.colour[2], block.alpha), count);
    }

    // Colours have red first, bitmaps blue.
    TOVIX_INLINE static Block FromColours(const Block& block) {
        return {{{block.colour[2], block.colour[1], block.colour[0]}}, block.alpha};
    }
};

// Five bytes, four inks and then alpha, do not fit a lane of 32 bits. So inks and alpha travel in
// two vectors, and pixel n starts at byte 5n.
struct Cmyka {
    static constexpr int channelCount = 4;
    static constexpr int size         = 5;
    using Block                       = Pixels<channelCount>;

    TOVIX_INLINE static Block Repeat(const BYTE* pixel) {
        return {Unpack<4>(All(Read<int>(pixel))), All(pixel[4])};
    }

    TOVIX_INLINE static Block Load(const BYTE* from, int count) {
        Ints inks{}, alpha{};
        // A full block may be read with wide loads, as they stay within its pixels. A shorter one
        // goes pixel by pixel to read nothing past its end, and its unused lanes stay 0.
        if (count >= laneCount)
            LoadWhole(from, inks, alpha);
        else
            LoadEach(from, inks, alpha, count);
        return {Unpack<4>(inks), alpha};
    }

    TOVIX_INLINE static void Store(BYTE* to, const Block& block, int count) {
        Store(to, Pack(block.colour, Ints{}), block.alpha, count);
    }

    // For inks that are already packed, four bytes to a lane. Alpha must lie within 0 to 255,
    // since StoreWhole relies on its upper bytes being 0.
    TOVIX_INLINE static void Store(BYTE* to, Ints inks, Ints alpha, int count) {
        if (count >= laneCount)
            StoreWhole(to, inks, alpha);
        else
            StoreEach(to, inks, alpha, count);
    }

    TOVIX_INLINE static Block FromColours(const Block& block) { return block; }

private:
    TOVIX_INLINE static void LoadEach(const BYTE* from, Ints& inks, Ints& alpha, int count) {
        for (int lane = 0; lane < count; ++lane) {
            inks[lane]  = Read<int>(from + size * lane);
            alpha[lane] = from[size * lane + 4];
        }
    }

    TOVIX_INLINE static void StoreEach(BYTE* to, Ints inks, Ints alpha, int count) {
        for (int lane = 0; lane < count; ++lane) {
            const int pixel = inks[lane];
            // Copied as bytes because most pixels are not aligned for an int: the second starts at
            // byte 5.
            std::memcpy(to + size * lane, &pixel, 4);
            to[size * lane + 4] = BYTE(alpha[lane]);
        }
    }

#ifdef __AVX2__
    // Each half of a vector takes four pixels: their bytes 0 to 15 (the head) or 4 to 19 (the tail).
    static constexpr char none = -1;

    // The shuffle cannot move bytes between the halves, so both use the same order on their own
    // four pixels. An index of none gives 0, which lets two shuffles be joined with an or.
    TOVIX_INLINE static Ints Shuffle(Ints bytes, __m128i order) {
        return Ints(_mm256_shuffle_epi8(__m256i(bytes), _mm256_broadcastsi128_si256(order)));
    }

    TOVIX_INLINE static Ints LoadHalves(const BYTE* from) {
        return Ints(_mm256_setr_m128i(Read<__m128i>(from), Read<__m128i>(from + 4 * size)));
    }

    TOVIX_INLINE static void LoadWhole(const BYTE* from, Ints& inks, Ints& alpha) {
        const Ints head = LoadHalves(from);
        const Ints tail = LoadHalves(from + 4);
        // The head holds the inks of three pixels, at bytes 0, 5 and 10. Those of the fourth,
        // bytes 15 to 18, run over its end and come from the tail, where they are bytes 11 to 14.
        inks = Shuffle(head, _mm_setr_epi8(0, 1, 2, 3, 5, 6, 7, 8, 10, 11, 12, 13, none, none, none, none)) |
               Shuffle(tail, _mm_setr_epi32(none, none, none, 0x0E0D0C0B));
        // Alphas are bytes 4, 9, 14 and 19, so 0, 5, 10 and 15 of the tail. The zero bytes of each
        // index fetch tail byte 0 as well, which the mask removes.
        alpha = Shuffle(tail, _mm_setr_epi32(0, 5, 10, 15)) & 255;
    }

    TOVIX_INLINE static void StoreWhole(BYTE* to, Ints inks, Ints alpha) {
        const Ints head =
            Shuffle(inks, _mm_setr_epi8(0, 1, 2, 3, none, 4, 5, 6, 7, none, 8, 9, 10, 11, none, 12)) |
            Shuffle(alpha, _mm_setr_epi8(1, 1, 1, 1, 0, 1, 1, 1, 1, 4, 1, 1, 1, 1, 8, 1)); // byte 1 holds 0
        // What the head leaves over of each fourth pixel: its last three inks, then alpha. The
        // shift must be unsigned, or a last ink of 128 and more would fill the alpha byte with
        // ones.
        const Ints last     = Ints(Uints(inks) >> 8 | Uints(alpha) << 24);
        const int  rests[2] = {last[3], last[7]};
        // The halves cover bytes 0 to 15 and 20 to 35, the two copies below 16 to 19 and 36 to 39.
        // Together that is exactly eight pixels, with nothing written beyond.
        _mm256_storeu2_m128i(reinterpret_cast<__m128i_u*>(to + 4 * size), reinterpret_cast<__m128i_u*>(to),
                             __m256i(head));
        std::memcpy(to + 16, &rests[0], 4);
        std::memcpy(to + 36, &rests[1], 4);
    }
#else
    TOVIX_INLINE static void LoadWhole(const BYTE* from, Ints& inks, Ints& alpha) {
        inks  = Ints{Read<int>(from), Read<int>(from + 5), Read<int>(from + 10), Read<int>(from + 15)};
        alpha = Ints{from[4], from[9], from[14], from[19]};
    }

    TOVIX_INLINE static void StoreWhole(BYTE* to, Ints inks, Ints alpha) {
        StoreEach(to, inks, alpha, laneCount);
    }
#endif
};

} // namespace
} // namespace TovixGDI::spans
