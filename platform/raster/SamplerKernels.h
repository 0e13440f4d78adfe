#pragma once

#include "platform/raster/Sampler.h"

// The inside of SampleRow

namespace TovixRaster {

// Unsigned, so that stepping far away wraps round instead of being undefined
struct SampleWalk {
    uint64_t u, v, du, dv;

    [[gnu::always_inline]] void Advance(int steps) {
        u += du * steps;
        v += dv * steps;
    }
};

// The corners are left top, right top, left bottom, right bottom.
template <int size>
void MixCorners(const BYTE (&corners)[4][size], int right, int down, bool weighted, BYTE* out) {
    const int  weights[] = {(256 - right) * (256 - down), right * (256 - down), (256 - right) * down,
                            right * down};
    const auto sumOf     = [&](int channel) {
        return weights[0] * corners[0][channel] + weights[1] * corners[1][channel] +
               weights[2] * corners[2][channel] + weights[3] * corners[3][channel];
    };
    for (int channel = 0; channel < size; ++channel)
        out[channel] = BYTE((sumOf(channel) + 32768) >> 16);

    constexpr int alpha = size - 1;
    const auto    like  = [&](int corner) { return corners[corner][alpha] == corners[0][alpha]; };
    if (!weighted || (like(1) && like(2) && like(3)) || sumOf(alpha) == 0)
        return;
    const float scale = 1 / float(sumOf(alpha));
    for (int channel = 0; channel < alpha; ++channel) {
        float sum = 0;
        for (int corner = 0; corner < 4; ++corner)
            sum += float(weights[corner] * corners[corner][alpha]) * float(corners[corner][channel]);
        out[channel] = BYTE(sum * scale + 0.5f);
    }
}

// Bilinear samples of 3 or 4 bytes, eight at a time; answers how many were made, and leaves the walk behind
// them. (A copy of it would wait for the numbers that have just been written, which is long for the short
// rows of a warped picture.) The positions name the left top of four pixels. Those lie inside the source, and
// so do eight bytes from each left one on. No offset from row 0 exceeds 31 bits. Weighted: the fourth byte is
// an alpha that counts.
int SampleInsideAvx2(const TovixPixels::View& source, int size, bool weighted, SampleWalk&, int count,
                     BYTE* out);

// Likewise the nearest pixels of 4 bytes, all of which lie inside the source
int SampleNearestInsideAvx2(const TovixPixels::View& source, SampleWalk, int count, BYTE* out);

// ---- Filters with a table of weights ----

constexpr int mostTaps   = 8;
constexpr int weightBits = 14;

// For the pixels of one side of a window. They add up to exactly 1 << weightBits.
struct alignas(16) TapWeights {
    int16_t of[mostTaps];
};

// The phase is how far a sample lies past the centre of the last pixel of the window's first half, in 1/256.
struct FilterTable {
    int        taps; // 2, 4, 6 or 8
    TapWeights phases[256];
};

const FilterTable& GetFilterTable(SampleFilter); // not Nearest

// The square of pixels that one sample is made of
struct Window {
    const BYTE*       first;
    ptrdiff_t         pitch;
    const TapWeights *across, *down;
};

// So many pixels behind each row of a window must be readable.
constexpr int WindowSlack(int size) { return size == 3 || size == 5 ? 2 : 0; }

// Rows are summed first and kept with this many fraction bits, so that they fit 16.
constexpr int rowFractionBits = 6;

// A sample from each window of pixels of 1, 3, 4 or 5 bytes. Weighted: the last byte is an alpha that counts.
using WindowFilter = void (*)(const Window*, int count, bool weighted, BYTE* out);

WindowFilter GetWindowFilter(int size, int taps);
WindowFilter GetWindowFilterAvx2(int size, int taps);

// Filter<size, taps>::Apply
template <template <int, int> class Filter>
WindowFilter ChooseWindowFilter(int size, int taps) {
    const auto ofSize = [taps]<int bytes>() {
        constexpr WindowFilter filters[] = {Filter<bytes, 2>::Apply, Filter<bytes, 4>::Apply,
                                            Filter<bytes, 6>::Apply, Filter<bytes, 8>::Apply};
        return filters[taps / 2 - 1];
    };
    return size == 1   ? ofSize.template   operator()<1>()
           : size == 3 ? ofSize.template operator()<3>()
           : size == 4 ? ofSize.template operator()<4>()
                       : ofSize.template operator()<5>();
}

} // namespace TovixRaster
