#pragma once

#include "platform/raster/Cells.h"

#include <bit>
#include <cstring>

namespace raster {

// An area as a cover. Winding: its size, up to full. Even-odd: it rises and falls again.
template <bool evenOdd>
[[gnu::always_inline]] inline BYTE CoverOf(uint32_t area) {
    const int32_t level = int32_t(area) >> areaBits;
    int           cover = level < 0 ? -level : level;
    if constexpr (evenOdd) {
        cover &= 2 * subpixels - 1;
        cover = cover > subpixels ? 2 * subpixels - cover : cover;
    }
    return BYTE(cover > 255 ? 255 : cover);
}

// Turns a band's cells into spans and clears them. The kernel gives
//   static uint64_t GetTouched(flags): a bit for each of 64 flags;
//   static uint64_t Sum<evenOdd>(cells, groups, area, covers): sums up to four groups on from `area` into
//   covers, clears them, and answers a bit for each cell that was not 0.
template <class Kernel, bool evenOdd>
class SpanTaker {
public:
    SpanTaker(const CellBand& band, const SpanStore& store) : band(band), store(store) {}

    SpanStore Take() {
        const int groups = band.pitch >> groupBits;
        for (int row = 0; row < band.bottom - band.top; ++row) {
            cells = band.cells + size_t(row) * band.pitch;
            y     = store.origin.y + band.top + row;
            x     = 0;
            area  = 0;
            if (band.touched)
                TakeTouched(band.touched + size_t(row) * groups, groups);
            else
                TakeGroups(0, groups);
            AddRun(band.width, area);
        }
        if (band.touched)
            std::memset(band.touched, 0, size_t(band.bottom - band.top) * groups);
        return store;
    }

private:
    [[gnu::always_inline]] void TakeTouched(const BYTE* flags, int groups) {
        for (int base = 0; base < groups; base += 64) {
            uint64_t touched = Kernel::GetTouched(flags + base);
            if (groups - base < 64)
                touched &= (uint64_t(1) << (groups - base)) - 1;
            touched |= touched << 1 & touched >> 1; // a gap of one group is not worth a run
            while (touched) {
                const int first = std::countr_zero(touched);
                TakeGroups(base + first, std::countr_one(touched >> first));
                touched &= touched + (uint64_t(1) << first);
            }
        }
    }

    // The cover changes only from the first cell that is not 0 to the last; before and after it runs on.
    [[gnu::always_inline]] void TakeGroups(int firstGroup, int groups) {
        const int      start = firstGroup * groupSize, size = groups * groupSize;
        const uint32_t before = area;
        int            first = band.width, last = 0;
        for (int done = 0; done < size; done += 64) {
            const int      now     = size - done < 64 ? size - done : 64;
            const uint64_t changes = Kernel::template Sum<evenOdd>(cells + start + done, now / groupSize,
                                                                   area, store.covers + done);
            if (changes) {
                const int lowest = start + done + std::countr_zero(changes);
                first            = lowest < first ? lowest : first;
                last             = start + done + 63 - std::countl_zero(changes);
            }
        }
        if (first == band.width && area == before)
            return;
        AddRun(first, before);
        *store.spans = {store.origin.x + band.left + first, last - first, store.covers + (first - start), 255,
                        y};
        store.spans += last > first;
        store.covers += size;
        x = last;
    }

    [[gnu::always_inline]] void AddRun(int end, uint32_t runArea) {
        if (runArea == 0)
            return;
        const BYTE cover = CoverOf<evenOdd>(runArea);
        *store.spans     = {store.origin.x + band.left + x, end - x, nullptr, cover, y};
        store.spans += cover != 0 && end > x;
    }

    const CellBand band;
    SpanStore      store;

    // In the row
    uint32_t* cells = nullptr;
    uint32_t  area  = 0;
    int       x = 0, y = 0; // the spans reach to x
};

template <class Kernel>
void TakeSpansWith(const CellBand& band, SpanStore& store) {
    store = store.evenOdd ? SpanTaker<Kernel, true>(band, store).Take()
                          : SpanTaker<Kernel, false>(band, store).Take();
}

} // namespace raster
