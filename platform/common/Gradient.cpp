#include "platform/common/Gradient.h"

#include <algorithm>
#include <array>

namespace Kernel {

namespace {

constexpr int tableSteps = 4096;

unsigned GetLane(uint64_t lanes, int index) { return lanes >> 16 * index & 0xFFFF; }
DWORD    ToByte(unsigned fixed) { return std::min((fixed + 64) >> 7, 255u); }

// Spreads the samples linearly over the table, and rounds once.
template <class Sampler>
std::vector<DWORD> Tabulate(int count, int lanes, Sampler sample) {
    const int             steps = std::clamp(count - 1, 1, tableSteps);
    std::vector<uint64_t> samples(steps + 1);
    for (int i = 0; i <= steps; ++i)
        samples[i] = sample(double(i) / steps);

    std::vector<DWORD> table(tableSteps + 1);
    for (int i = 0; i <= tableSteps; ++i) {
        const int      before = std::min(i * steps / tableSteps, steps - 1);
        const unsigned share  = i * steps - before * tableSteps;
        for (int byte = 0; byte < 4; ++byte) {
            const int      lane  = lanes >> 2 * byte & 3;
            const unsigned mixed = GetLane(samples[before], lane) * (tableSteps - share) +
                                   GetLane(samples[before + 1], lane) * share;
            table[i] |= ToByte(mixed / tableSteps) << 8 * byte;
        }
    }
    return table;
}

} // namespace

BYTE CGradient::GetSingleValueByte(double t) const { return BYTE(ToByte(GetSingleValueFixed(t))); }

DWORD CGradient::GetQuadValueDword(double t) const {
    const uint64_t lanes = GetQuadValueFixed(t);
    DWORD          word  = 0;
    for (int i = 0; i < 4; ++i)
        word |= ToByte(GetLane(lanes, i)) << 8 * i;
    return word;
}

void CGradientTable::CreateDwords(const CGradient& gradient, int n, int lanes) {
    table = Tabulate(n, lanes, [&](double t) { return gradient.GetQuadValueFixed(t); });
}

void CGradientTable::CreateBytes(const CGradient& gradient, int n) {
    constexpr int lanesInOrder = 0b11'10'01'00;
    table = Tabulate(n, lanesInOrder, [&](double t) { return gradient.GetSingleValueFixed(t); });
}

} // namespace Kernel
