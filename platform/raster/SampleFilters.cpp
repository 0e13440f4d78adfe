// The tables of the filters, and their sums for any processor

#include "platform/base/Processor.h"
#include "platform/raster/SamplerKernels.h"

#include <agg_image_filters.h>

#include <algorithm>
#include <cmath>

namespace TovixRaster {
namespace {

template <class Kernel>
FilterTable MakeTable(const Kernel& kernel) {
    FilterTable table{.taps = 2 * int(std::ceil(kernel.radius())), .phases = {}};
    const int   before = table.taps / 2 - 1;
    for (int phase = 0; phase < 256; ++phase) {
        double exact[mostTaps], sum = 0;
        for (int tap = 0; tap < table.taps; ++tap)
            sum += exact[tap] = kernel.calc_weight(std::abs(tap - before - phase / 256.0));

        int16_t* const weights = table.phases[phase].of;
        int            rest    = 1 << weightBits;
        for (int tap = 0; tap < table.taps; ++tap)
            rest -= weights[tap] = int16_t(std::lround(exact[tap] / sum * (1 << weightBits)));
        weights[before + phase / 128] += int16_t(rest); // the nearest pixel takes what rounding left
    }
    return table;
}

template <class Kernel>
const FilterTable& TableOf() {
    static const FilterTable table = MakeTable(Kernel());
    return table;
}

template <int size, int taps>
struct Filter {
    static constexpr int alpha = size - 1;

    static const BYTE* PixelAt(const Window& window, int column, int row) {
        return window.first + row * window.pitch + column * size;
    }

    static void Sum(const Window& window, BYTE* out) {
        constexpr int rowShift = weightBits - rowFractionBits, lastShift = weightBits + rowFractionBits;

        int totals[size] = {};
        for (int row = 0; row < taps; ++row) {
            int sums[size] = {};
            for (int column = 0; column < taps; ++column)
                for (int channel = 0; channel < size; ++channel)
                    sums[channel] += window.across->of[column] * PixelAt(window, column, row)[channel];
            for (int channel = 0; channel < size; ++channel)
                totals[channel] +=
                    window.down->of[row] * ((sums[channel] + (1 << (rowShift - 1))) >> rowShift);
        }
        for (int channel = 0; channel < size; ++channel)
            out[channel] = BYTE(std::clamp((totals[channel] + (1 << (lastShift - 1))) >> lastShift, 0, 255));
    }

    static bool IsOpaque(const Window& window) {
        BYTE all = 255;
        for (int row = 0; row < taps; ++row)
            for (int column = 0; column < taps; ++column)
                all &= PixelAt(window, column, row)[alpha];
        return all == 255;
    }

    // The colours again, each pixel counting as much as it is seen
    static void WeighByAlpha(const Window& window, BYTE* out) {
        float totals[size] = {};
        for (int row = 0; row < taps; ++row) {
            int sums[size] = {};
            for (int column = 0; column < taps; ++column) {
                const BYTE* const pixel  = PixelAt(window, column, row);
                const int         weight = window.across->of[column] * pixel[alpha];
                for (int channel = 0; channel < alpha; ++channel)
                    sums[channel] += weight * pixel[channel];
                sums[alpha] += weight;
            }
            for (int channel = 0; channel < size; ++channel)
                totals[channel] += float(window.down->of[row]) * float(sums[channel]);
        }
        for (int channel = 0; channel < alpha; ++channel)
            out[channel] = BYTE(std::clamp(totals[channel] / totals[alpha] + 0.5f, 0.f, 255.f));
    }

    static void Apply(const Window* windows, int count, bool weighted, BYTE* out) {
        for (const Window& window : std::span(windows, count)) {
            Sum(window, out);
            if (size >= 4 && weighted && out[alpha] != 0 && !IsOpaque(window))
                WeighByAlpha(window, out);
            out += size;
        }
    }
};

} // namespace

const FilterTable& GetFilterTable(SampleFilter filter) {
    using namespace agg;
    constexpr const FilterTable& (*tables[])() = {
        TableOf<image_filter_bilinear>,   TableOf<image_filter_bicubic>,  TableOf<image_filter_spline16>,
        TableOf<image_filter_spline36>,   TableOf<image_filter_kaiser>,   TableOf<image_filter_quadric>,
        TableOf<image_filter_catrom>,     TableOf<image_filter_gaussian>, TableOf<image_filter_bessel>,
        TableOf<image_filter_mitchell>,   TableOf<image_filter_sinc64>,   TableOf<image_filter_lanczos64>,
        TableOf<image_filter_blackman64>, TableOf<image_filter_hanning>,  TableOf<image_filter_hamming>,
        TableOf<image_filter_hermite>};
    static_assert(std::size(tables) == sampleFilterCount - 1);
    return tables[int(filter) - 1]();
}

WindowFilter GetWindowFilter(int size, int taps) {
#ifdef __x86_64__
    if (UseAvx2())
        return GetWindowFilterAvx2(size, taps);
#endif
    return ChooseWindowFilter<Filter>(size, taps);
}

} // namespace TovixRaster
