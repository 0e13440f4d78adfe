// What the tests of both roads' blending share. Needs the package pixman-1.
#pragma once

#include "platform/base/Types.h"
#include "src/pixelops/BlendMode.h"

#include <pixman.h>

#include <algorithm>
#include <cstdlib>
#include <random>
#include <vector>

namespace test {

using Bytes = std::vector<BYTE>;

// Of ten bytes, `ends` are 0 or 255.
inline Bytes RandomBytes(std::mt19937& random, int count, unsigned ends = 4) {
    Bytes bytes(count);
    for (BYTE& byte : bytes)
        byte = BYTE(random() % 10 < ends ? random() % 2 * 255 : random());
    return bytes;
}

struct ByteDifference {
    double mean = 0;
    int    most = 0;
};

inline ByteDifference Differ(const Bytes& a, const Bytes& b) {
    ByteDifference difference;
    for (size_t i = 0; i < a.size(); ++i) {
        difference.mean += std::abs(a[i] - b[i]) / double(a.size());
        difference.most = std::max(difference.most, std::abs(a[i] - b[i]));
    }
    return difference;
}

// These modes divide by small numbers: one level in gives many levels out.
inline bool MagnifiesRoundings(int mode) {
    using namespace TovixGDI::Fill;
    return mode == ColorBurn || mode == ColorDodge || mode >= Hue;
}

// By blend mode, Erase last
inline constexpr pixman_op_t pixmanOperators[] = {
    PIXMAN_OP_OVER,       PIXMAN_OP_DARKEN,         PIXMAN_OP_MULTIPLY,    PIXMAN_OP_COLOR_BURN,
    PIXMAN_OP_LIGHTEN,    PIXMAN_OP_SCREEN,         PIXMAN_OP_COLOR_DODGE, PIXMAN_OP_OVERLAY,
    PIXMAN_OP_SOFT_LIGHT, PIXMAN_OP_HARD_LIGHT,     PIXMAN_OP_DIFFERENCE,  PIXMAN_OP_EXCLUSION,
    PIXMAN_OP_HSL_HUE,    PIXMAN_OP_HSL_SATURATION, PIXMAN_OP_HSL_COLOR,   PIXMAN_OP_HSL_LUMINOSITY,
    PIXMAN_OP_OUT_REVERSE};

// One row of premultiplied pixels over another
inline void BlendWithPixman(int mode, Bytes& destination, Bytes source) {
    const int  length = int(destination.size() / 4);
    const auto image  = [&](Bytes& bytes) {
        return pixman_image_create_bits(PIXMAN_a8r8g8b8, length, 1, reinterpret_cast<uint32_t*>(bytes.data()),
                                         4 * length);
    };
    pixman_image_t* from = image(source);
    pixman_image_t* to   = image(destination);
    pixman_image_composite32(pixmanOperators[mode], from, nullptr, to, 0, 0, 0, 0, 0, 0, length, 1);
    pixman_image_unref(from);
    pixman_image_unref(to);
}

} // namespace test
