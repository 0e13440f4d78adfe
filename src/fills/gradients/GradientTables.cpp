#include "src/fills/gradients/GradientTables.h"

#include "platform/base/Verify.h"
#include "src/colour/Colour.h"
#include "src/fills/gradients/GradientFill.h"

#include <algorithm>

namespace TovixGDI {

namespace {

// Two bits for each byte of a table's word: the lane of the gradient that goes there
constexpr int lanesSwapped  = 0b11'00'01'10;
constexpr int lanesReversed = 0b00'01'10'11;

template <class Entry, class Value>
std::vector<Entry> Sample(const ColourIntPairs& stops, int n, Value valueAt) {
    std::vector<Entry> table(stops.empty() ? 0 : std::max(n, 0));
    for (size_t i = 0; i < table.size(); ++i)
        table[i] = valueAt(double(i) / std::max(n - 1, 1));
    return table;
}

// mix(value of one stop, value of the next, weight of the next from 0 to 255)
template <class Entry, class Value, class Mix>
std::vector<Entry> MakePalette(const ColourIntPairs& stops, int n, Value valueOfStop, Mix mix) {
    std::vector<Entry> values(stops.size());
    for (size_t i = 0; i < stops.size(); ++i)
        values[i] = valueOfStop(int(i));

    std::vector<Entry> palette(stops.empty() ? 0 : std::max(n, 0));
    size_t             from = 0;
    size_t             to   = stops.size() > 1;
    for (size_t i = 0; i < palette.size(); ++i) {
        const int64_t position = int64_t(i) * GradientEnd / std::max(n - 1, 1);
        while (position > stops[to].GetValue() && to + 1 < stops.size())
            from = to++;
        const int64_t start  = stops[from].GetValue();
        const int64_t length = stops[to].GetValue() - start;
        const int64_t weight = length == 0 ? 255 : (position - start) * 255 / length;
        palette[i]           = mix(values[from], values[to], DWORD(std::clamp<int64_t>(weight, 0, 255)));
    }
    return palette;
}

DWORD MixWords(DWORD from, DWORD to, DWORD weight) {
    DWORD mixed = 0;
    for (int shift = 0; shift < 32; shift += 8) {
        const DWORD sum = BYTE(from >> shift) * (255 - weight) + BYTE(to >> shift) * weight;
        mixed |= (sum * 257 + 256) >> 16 << shift; // sum / 255
    }
    return mixed;
}

} // namespace

std::vector<DWORD> CreateGradientColourTable(const ColourIntPairs& stops, int n, bool swapRedBlue) {
    const auto gradient = stops.GetRGBGradientFill(true);
    return Sample<DWORD>(stops, n, [&](double t) {
        const DWORD colour = gradient->GetQuadValueDword(t);
        return swapRedBlue ? SwapKeepingAlpha(colour) : colour;
    });
}

std::vector<DWORD> CreateGradientKYMCTable(const ColourIntPairs& stops, int n, bool reverse) {
    const auto gradient = stops.GetKYMCGradientFill();
    return Sample<DWORD>(stops, n, [&](double t) {
        const DWORD inks = gradient->GetQuadValueDword(t);
        return reverse ? ReverseInks(inks) : inks;
    });
}

std::vector<BYTE> CreateGradientByteTable(const ColourIntPairs& stops, int n) {
    const auto gradient = stops.GetRGBGradientFill(true);
    return Sample<BYTE>(stops, n, [&](double t) { return gradient->GetSingleValueByte(t); });
}

std::vector<BYTE> CreateGradientAlphaTable(const ColourIntPairs& stops, int n) {
    const auto gradient = stops.GetAlphaGradientFill();
    return Sample<BYTE>(stops, n, [&](double t) { return gradient->GetSingleValueByte(t); });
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
