#pragma once

#include "platform/base/Processor.h"
#include "platform/pixels/View.h"

#include <algorithm>
#include <random>

// A picture whose memory ends with its last pixel, so that a sanitizer sees every read beyond it
struct Picture {
    std::vector<BYTE> bytes;
    TovixPixels::View view;
    int               size; // of a pixel

    Picture(TovixPixels::Layout layout, int width, int height, BYTE fill = 0)
        : size(TovixPixels::Describe(layout).bitsPerPixel / 8) {
        bytes.assign(size_t(width) * height * size, fill);
        view = {layout, width, height, bytes.data(), ptrdiff_t(width) * size};
    }
    Picture(Picture&&) = default;

    BYTE* At(int x, int y) const { return view.Row(y) + x * size; }

    static Picture Noise(TovixPixels::Layout layout, int width, int height) {
        Picture      picture(layout, width, height);
        std::mt19937 random(7);
        std::ranges::generate(picture.bytes, [&] { return BYTE(random()); });
        return picture;
    }
};

inline int LargestDifference(const std::vector<BYTE>& a, const std::vector<BYTE>& b) {
    int largest = a.size() == b.size() ? 0 : 256;
    for (size_t i = 0; i < std::min(a.size(), b.size()); ++i)
        largest = std::max(largest, std::abs(a[i] - b[i]));
    return largest;
}

// What make() gives with the portable code
template <class Make>
auto WithoutAvx2(Make make) {
    AllowAvx2(false);
    auto made = make();
    AllowAvx2(true);
    return made;
}
