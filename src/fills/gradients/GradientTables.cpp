/*
 * Turns a list of colour stops into lookup tables in three ways. The tables that follow the stops'
 * curves get a gradient object from the list, reorder its bytes if asked, and sample it entry by
 * entry in Sample; the byte tables then keep the lowest byte of each word. The palettes fetch one
 * value for each stop and mix neighbours with integer weights in MakePalette. The Fill functions
 * leave the sampling to the Kernel table they are given. Nothing is kept here between calls.
 */
#include "src/fills/gradients/GradientTables.h"

#include "platform/base/Verify.h"
#include "src/colour/Colour.h"
#include "src/fills/SpanRows.h"
#include "src/fills/gradients/GradientFill.h"

#include <algorithm>
#include <ranges>
#include <typeinfo>

namespace TovixGDI {

namespace {

// Two bits for each byte of a table's word: the lane of the gradient that goes there
constexpr int lanesSwapped  = 0b11'00'01'10;
// Counted from the lowest two bits, byte 0 takes lane 3 and byte 3 takes lane 0. In lanesSwapped
// only lanes 0 and 2 trade places.
constexpr int lanesReversed = 0b00'01'10'11;

// What the gradient answers for n places, found stop by stop
std::vector<DWORD> Sample(const ColourIntPairs& stops, const CGradientFill& gradient, int n) {
    std::vector<DWORD> table;
    // This must come before the first and last positions are read below, which an empty list would
    // not have.
    if (stops.empty() || n <= 0)
        return table;
    table.reserve(size_t(n) + 1); // for the entry that callers add
    table.resize(n);

    // With one entry the divisor would be 0; 1 puts that entry at place 0. Five entries stand at
    // 0, 0.25, 0.5, 0.75 and 1.
    const int  last    = std::max(n - 1, 1);
    const auto placeOf = [last](int entry) { return double(entry) / last; };
    // A binary search for the first entry, from the given one on, whose place fails the test. It
    // never returns less than it was given, so stops at the same place yield an empty stretch and
    // no entry is written twice.
    const auto endOf   = [&](int entry, auto isBefore) {
        const auto rest = std::views::iota(entry, n);
        return entry + int(std::ranges::partition_point(rest, isBefore, placeOf) - rest.begin());
    };
    const CGradientColPosList& positions = gradient.GetColPosList();
    const SpanRows&            rows      = GetSpanRows();

    // An entry right on the first stop belongs to this stretch. With five entries and stops at 0
    // and 1, entry 0 is filled here, 1 to 3 are mixed, and 4 falls to the last fill.
    int entry = endOf(0, [&](double t) { return t <= positions.front()->GetdPos(); });
    std::fill_n(table.begin(), entry, positions.front()->GetDwordValue());
    for (size_t next = 1; next < positions.size(); ++next) {
        const CGradientColPos &from = *positions[next - 1], &to = *positions[next];
        const int              end = endOf(entry, [&](double t) { return t < to.GetdPos(); });
        for (int count; entry < end; entry += count) {
            double shares[standardEntries];
            count = std::min(end - entry, standardEntries);
            // The exact class is asked for, since a derived one may bend the way in its own
            // GetRangePos. Only plain positions can have their shares worked out a row at a time.
            if (typeid(from) == typeid(CGradientColPos))
                rows.straightShares(entry, count, last, from.GetPos(), to.GetPos(), shares);
            else
                for (int i = 0; i < count; ++i)
                    shares[i] = from.GetRangePos(placeOf(entry + i), to.GetPos());
            rows.mixStops(from.GetDwordValue(), to.GetDwordValue(), shares, count, &table[entry]);
        }
    }
    std::fill(table.begin() + entry, table.end(), positions.back()->GetDwordValue());
    return table;
}

// Each byte is mixed by itself, so they may change places beforehand.
std::vector<DWORD> SampleReordered(const ColourIntPairs& stops, CGradientFill& gradient, int n,
                                   DWORD (*reorder)(DWORD)) {
    // This writes into the gradient's own positions, so a second call with the same gradient and a
    // swap would undo the first.
    if (reorder)
        for (const auto& position : gradient.GetColPosList())
            position->SetDwordValue(reorder(position->GetDwordValue()));
    return Sample(stops, gradient, n);
}

std::vector<BYTE> LowestBytes(const std::vector<DWORD>& words) { return {words.begin(), words.end()}; }

// mix(value of one stop, value of the next, weight of the next from 0 to 255)
template <class Entry, class Value, class Mix>
std::vector<Entry> MakePalette(const ColourIntPairs& stops, int n, Value valueOfStop, Mix mix) {
    std::vector<Entry> values(stops.size());
    for (size_t i = 0; i < stops.size(); ++i)
        values[i] = valueOfStop(int(i));

    std::vector<Entry> palette(stops.empty() ? 0 : std::max(n, 0));
    size_t             from = 0;
    // A single stop is its own neighbour: both indices are 0, the length is 0 and the weight 255
    // gives its value everywhere.
    size_t             to   = stops.size() > 1;
    for (size_t i = 0; i < palette.size(); ++i) {
        const int64_t position = int64_t(i) * GradientEnd / std::max(n - 1, 1);
        // A position right on a stop stays in the stretch that ends there, so of two stops at one
        // place the earlier one gives the value at that place and the later one what follows.
        while (position > stops[to].GetValue() && to + 1 < stops.size())
            from = to++;
        const int64_t start  = stops[from].GetValue();
        const int64_t length = stops[to].GetValue() - start;
        // Rounded down: position 150 between stops at 100 and 300 gives 50 * 255 / 200 = 63. The
        // clamp below holds positions outside the stops at the nearer end.
        const int64_t weight = length == 0 ? 255 : (position - start) * 255 / length;
        palette[i]           = mix(values[from], values[to], DWORD(std::clamp<int64_t>(weight, 0, 255)));
    }
    return palette;
}

DWORD MixWords(DWORD from, DWORD to, DWORD weight) {
    DWORD mixed = 0;
    for (int shift = 0; shift < 32; shift += 8) {
        // At most 255 * 255, so the product in the next step fits a DWORD. From 10 to 20 at weight
        // 128 the sum is 3830, which gives 15, rounded down.
        const DWORD sum = BYTE(from >> shift) * (255 - weight) + BYTE(to >> shift) * weight;
        mixed |= (sum * 257 + 256) >> 16 << shift; // sum / 255
    }
    return mixed;
}

} // namespace

std::vector<DWORD> CreateGradientColourTable(const ColourIntPairs& stops, int n, bool swapRedBlue) {
    return SampleReordered(stops, *stops.GetRGBGradientFill(true), n,
                           swapRedBlue ? SwapKeepingAlpha : nullptr);
}

std::vector<DWORD> CreateGradientKYMCTable(const ColourIntPairs& stops, int n, bool reverse) {
    return SampleReordered(stops, *stops.GetKYMCGradientFill(), n, reverse ? ReverseInks : nullptr);
}

std::vector<BYTE> CreateGradientByteTable(const ColourIntPairs& stops, int n) {
    return LowestBytes(Sample(stops, *stops.GetRGBGradientFill(true), n));
}

std::vector<BYTE> CreateGradientAlphaTable(const ColourIntPairs& stops, int n) {
    return LowestBytes(Sample(stops, *stops.GetAlphaGradientFill(), n));
}

std::vector<DWORD> CreateGradientPaletteRGBA(const ColourIntPairs& stops, int n) {
    const auto colourOf = [&](int i) { return stops.GetRGBA(i); };
    return MakePalette<DWORD>(stops, n, colourOf, MixWords);
}

std::vector<DWORD> CreateGradientPaletteKYMC(const ColourIntPairs& stops, int n) {
    const auto inksOf = [&](int i) { return stops.GetCMYK(i); };
    return MakePalette<DWORD>(stops, n, inksOf, MixWords);
}

std::vector<BYTE> CreateGradientPaletteLevels(const ColourIntPairs& stops, int n) {
    const auto levelOf = [&](int i) { return stops[i].GetColourOrBlack().GetIntensity(); };
    const auto mix     = [](BYTE from, BYTE to, DWORD weight) {
        return BYTE((from * (255 - weight) + to * weight) >> 8);
    };
    return MakePalette<BYTE>(stops, n, levelOf, mix);
}

void FillGradientTableRGB(Kernel::CGradientTable& table, const ColourIntPairs& stops, int n) {
    // The table puts the lanes in order itself, so the gradient's positions need no reordering
    // first.
    if (TC_VERIFY(!stops.empty()))
        table.CreateDwords(*stops.GetRGBGradientFill(true), std::max(n, 2), lanesSwapped);
}

void FillGradientTableKYMC(Kernel::CGradientTable& table, const ColourIntPairs& stops, int n) {
    if (TC_VERIFY(!stops.empty()))
        table.CreateDwords(*stops.GetKYMCGradientFill(), std::max(n, 2), lanesReversed);
}

void FillGradientTableAlpha(Kernel::CGradientTable& table, const ColourIntPairs& stops, int n) {
    if (TC_VERIFY(!stops.empty()))
        table.CreateBytes(*stops.GetAlphaGradientFill(), std::max(n, 2));
}

} // namespace TovixGDI
