#pragma once

#include "platform/raster/Cells.h"

#include <bit>
#include <cstring>

// From cells to spans, in three flat loops whose branches can be predicted: list the touched groups, sum them
// into covers, and describe what came out. Every row sums to 0, so the sum needs to know nothing of rows.
//
// The kernel gives
//   static uint64_t TakeTouched(flags): clears 64 flags and answers a bit for each;
//   uint16_t Sum<evenOdd>(cells, covers): sums one group on into covers, clears it, and answers a bit for
//   each cell that was not 0.

namespace TovixRaster {

static_assert(std::endian::native == std::endian::little);

// The places of the lowest and the highest bit that is set, without a branch for there being none
[[gnu::always_inline]] inline int Lowest(uint64_t bits) { return __builtin_ctzll(bits | uint64_t(1) << 63); }
[[gnu::always_inline]] inline int Highest(uint64_t bits) { return __builtin_clzll(bits | 1) ^ 63; }

template <class Kernel, bool evenOdd>
class SpanTaker {
public:
    SpanTaker(const CellBand& band, const SpanStore& store)
        : band(band), store(store), groupsInRow(band.pitch >> groupBits), rows(band.bottom - band.top) {}

    CoverSpan* Take() const { return band.touched ? DescribeRuns(SumTouched(ListTouched())) : TakeAll(); }

private:
    // A narrow band has one span a row, from its first change of cover to its last.
    CoverSpan* TakeAll() const {
        Kernel kernel;
        for (int group = 0; group < rows * groupsInRow; ++group)
            store.changes[group] = kernel.template Sum<evenOdd>(band.cells + group * groupSize,
                                                                store.covers + group * groupSize);

        CoverSpan* out = store.spans;
        for (int row = 0; row < rows; ++row) {
            uint64_t changes;
            std::memcpy(&changes, store.changes + row * groupsInRow, sizeof changes);
            changes &= ~uint64_t(0) >> (64 - band.pitch);
            const int last = Highest(changes), first = Lowest(changes | (changes == 0));
            *out = {store.origin.x + band.left + first, last - first, store.covers + row * band.pitch + first,
                    255, store.origin.y + band.top + row};
            out += last > first;
        }
        return out;
    }

    int ListTouched() const {
        int count = 0;
        for (int base = 0; base < rows * groupsInRow; base += 64) {
            uint64_t touched = Kernel::TakeTouched(band.touched + base);
            if (!touched)
                continue;
            touched |= touched << 1 & touched >> 1; // a gap of one group is not worth a run
            uint32_t* out = store.groups + count;
            count += std::popcount(touched);
            do // three at a time; those too many are written over
                for (int i = 0; i < 3; ++i, touched &= touched - 1)
                    *out++ = base + Lowest(touched);
            while (touched);
        }
        return count;
    }

    // Answers the number of runs of neighbouring groups.
    int SumTouched(int count) const {
        Kernel   kernel;
        int      runs = 0;
        uint32_t next = ~uint32_t(0);
        for (int i = 0; i < count; ++i) {
            const uint32_t group  = store.groups[i];
            store.changes[i]      = kernel.template Sum<evenOdd>(band.cells + size_t(group) * groupSize,
                                                            store.covers + i * groupSize);
            store.runStarts[runs] = i;
            runs += group != next;
            next = group + 1;
        }
        store.runStarts[runs] = count;
        return runs;
    }

    // The cover changes only from a run's first cell that is not 0 to its last; from there it holds up to the
    // next.
    CoverSpan* DescribeRuns(int runs) const {
        constexpr int  scale   = 40;
        const uint64_t inverse = (uint64_t(1) << scale) / groupsInRow + 1;
        const int      left = store.origin.x + band.left, top = store.origin.y + band.top;

        CoverSpan* out   = store.spans;
        int        x     = 0;
        BYTE       cover = 0;
        for (int run = 0; run < runs; ++run) {
            const int begin = store.runStarts[run], end = store.runStarts[run + 1];
            const int row     = int(store.groups[begin] * inverse >> scale),
                      start   = (store.groups[begin] - row * groupsInRow) * groupSize;
            const int skipped = Lowest(store.changes[begin] | 1u << groupSize) % groupSize,
                      first   = start + skipped;
            const int reached = start + (end - 1 - begin) * groupSize + Highest(store.changes[end - 1]);
            const int last    = reached < band.width ? reached : band.width;
            if (cover != 0 && first > x) // inside and outside take turns, which is foreseen
                *out++ = {left + x, first - x, nullptr, cover, top + row};
            if (last > first)
                *out++ = {left + first, last - first, store.covers + begin * groupSize + skipped, 255,
                          top + row};
            x     = last;
            cover = store.covers[end * groupSize - 1];
        }
        return out;
    }

    const CellBand  band;
    const SpanStore store;
    const int       groupsInRow, rows;
};

template <class Kernel>
[[gnu::flatten]] CoverSpan* TakeSpansWith(const CellBand& band, const SpanStore& store) {
    return store.evenOdd ? SpanTaker<Kernel, true>(band, store).Take()
                         : SpanTaker<Kernel, false>(band, store).Take();
}

} // namespace TovixRaster
