// Small bitmaps of any layout, written and read as stored words.
#pragma once

#include "platform/pixels/ColourRows.h"
#include "platform/pixels/PixelStore.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <random>

namespace test {

using Words = std::vector<uint64_t>;

inline std::vector<TovixPixels::Layout> AllLayouts() {
    std::vector<TovixPixels::Layout> all;
    // Starts at 1, so layout number 0 is left out; later entries of the table join in by
    // themselves.
    for (size_t number = 1; number < std::size(TovixPixels::layoutInfos); ++number)
        all.push_back(TovixPixels::Layout(number));
    return all;
}

inline std::vector<RGBQUAD> PaletteOf(std::initializer_list<COLORREF> colours) {
    std::vector<RGBQUAD> palette(colours.size());
    std::ranges::transform(colours, palette.begin(), TovixPixels::ToQuad);
    return palette;
}

// Rows have no padding, so that the address sanitizer sees every overrun. A view keeps its pixels alive.
inline TovixPixels::View Blank(TovixPixels::Layout layout, int width, int height,
                               std::span<const RGBQUAD> palette = {}) {
    return *TovixPixels::PixelStore::Make(width, height, layout, false, palette, 1);
}

// One word holds one pixel in any layout, row after row. There must be width times height of them,
// or the last rows read past the end.
inline void SetWords(const TovixPixels::View& view, const Words& words) {
    for (int y = 0; y < view.height; ++y)
        TovixPixels::GetStoredRows(view.layout).write(view, 0, y, view.width, &words[size_t(y) * view.width]);
}

inline TovixPixels::View Picture(TovixPixels::Layout layout, const Words& words, int rows = 1,
                                 std::span<const RGBQUAD> palette = {}) {
    // The width follows from the number of words: six in 2 rows make 3 columns. The number should
    // divide evenly, since a remainder is dropped.
    const TovixPixels::View view = Blank(layout, int(words.size()) / rows, rows, palette);
    SetWords(view, words);
    return view;
}

// The counterpart of SetWords: stored values, not colours, so palette indices come back as
// indices.
inline Words WordsOf(const TovixPixels::View& view) {
    Words words(size_t(view.width) * view.height);
    for (int y = 0; y < view.height; ++y)
        TovixPixels::GetStoredRows(view.layout).read(view, 0, y, view.width, &words[size_t(y) * view.width]);
    return words;
}

// With alpha as it counts
inline std::vector<TovixPixels::Colour32> ColoursOf(const TovixPixels::View& view) {
    std::vector<TovixPixels::Colour32> colours(size_t(view.width) * view.height);
    for (int y = 0; y < view.height; ++y)
        TovixPixels::ReadAsSeen(view, 0, y, view.width, &colours[size_t(y) * view.width]);
    return colours;
}

// Random pixels and, where there is one, a random palette
inline TovixPixels::View Noise(TovixPixels::Layout layout, int width, int height, unsigned seed = 1) {
    // A fixed seed gives the same picture each time. The palette is drawn before the pixels even
    // for layouts without one, so the words are the same for all layouts.
    std::mt19937_64      random(seed);
    std::vector<RGBQUAD> palette(256);
    std::ranges::generate(palette, [&] { return TovixPixels::ToQuad(COLORREF(random())); });
    Words words(size_t(width) * height);
    // Passed by reference, because the algorithm would otherwise copy the whole generator state.
    std::ranges::generate(words, std::ref(random));
    return Picture(layout, words, height, palette);
}

// Opaque Rgb32 with what a photograph has: soft shades, hard edges, fine texture and grain
inline TovixPixels::View Photograph(int width, int height) {
    std::mt19937 random(7);
    Words        words;
    for (int row = 0; row < height; ++row)
        for (int column = 0; column < width; ++column) {
            // From 0 to just below 1, with y downwards, so the scene scales with the picture.
            const double x = double(column) / width, y = double(row) / height;
            // Is 1 at (0.7, 0.3) and fades evenly; at a distance of 0.1 it is about 0.67.
            const double sun   = std::exp(-40 * ((x - 0.7) * (x - 0.7) + (y - 0.3) * (y - 0.3)));
            // The horizon stays between 0.45 and 0.65 of the height.
            const double ridge = 0.55 + 0.08 * std::sin(9 * x) + 0.02 * std::sin(37 * x);
            // Positive inside the ball, with 1 at its centre and 0 at its rim, about 0.14 of the
            // width away. The factor 0.56 makes it round in a picture of 4 to 3.
            const double ball  = 1 - 50 * ((x - 0.3) * (x - 0.3) + 0.56 * (y - 0.7) * (y - 0.7));
            const double grass = std::sin(90 * x + 9 * std::sin(23 * y)) * std::sin(70 * y);

            std::array<double, 3> light = {50 + 250 * y + 200 * sun, 110 + 130 * y + 130 * sun,
                                           230 - 120 * y};
            // The ball hides the ground, and the ground hides the sky set above. The high powers
            // keep the green and blue shine near the middle of the ball.
            if (ball > 0)
                light = {110 + 145 * ball, 20 + 200 * std::pow(ball, 6), 40 + 180 * std::pow(ball, 9)};
            else if (y > ridge)
                light = {30 + 110 * x + 25 * grass, 190 - 110 * y + 35 * grass, 20 + 50 * x * y};

            const auto level = [&](int i) {
                // Adds grain from -4 to 4. The clamp is needed: red at the sun's centre reaches
                // 325.
                return std::clamp(int(light[i]) + int(random() % 9) - 4, 0, 255);
            };
            // Separate declarations fix the order in which the channels draw random numbers; as
            // arguments of one call their order would be open.
            const int red = level(0), green = level(1), blue = level(2);
            words.push_back(TovixPixels::Pack<TovixPixels::Colour32>(red, green, blue, 255));
        }
    return Picture(TovixPixels::Layout::Rgb32, words, height);
}

// Per pixel, summed over red, green and blue
inline double MeanSquaredError(const TovixPixels::View& a, const TovixPixels::View& b) {
    // Both views must have the same size, as the second is indexed by the first.
    const auto first = ColoursOf(a), second = ColoursOf(b);
    double     sum = 0;
    for (size_t i = 0; i < first.size(); ++i)
        for (int channel = 0; channel < 3; ++channel)
            sum += std::pow(int(TovixPixels::Channel(first[i], channel)) -
                                int(TovixPixels::Channel(second[i], channel)),
                            2);
    // Divided by pixels, not by channels: a difference of 2 in all three channels gives 12.
    return sum / double(first.size());
}

} // namespace test
