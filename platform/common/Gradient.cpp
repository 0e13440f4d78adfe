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
    for (int before = 0, first = 0, end; before < steps; ++before, first = end) {
        end = before + 1 < steps ? ((before + 1) * tableSteps + steps - 1) / steps : tableSteps + 1;

        unsigned from[4], to[4];
        for (int byte = 0; byte < 4; ++byte) {
            from[byte] = GetLane(samples[before], lanes >> 2 * byte & 3);
            to[byte]   = GetLane(samples[before + 1], lanes >> 2 * byte & 3);
        }
        for (int i = first; i < end; ++i) {
            const unsigned share = i * steps - before * tableSteps;
            const auto     mix   = [&](int byte) {
                return ToByte((from[byte] * tableSteps + (to[byte] - from[byte]) * share) / tableSteps)
                       << 8 * byte;
            };
            table[i] = mix(0) | mix(1) | mix(2) | mix(3);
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
