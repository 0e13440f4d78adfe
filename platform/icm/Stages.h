#pragma once

#include "platform/base/Types.h"

#include <array>
#include <functional>
#include <variant>

// The steps of which a colour transform is made, each applied to a block of colours at a time.
// Inner to this folder.

namespace TovixICM {

constexpr int maxChannels = 4;

// Channel by channel, so that the arithmetic runs in vectors. 0 to 1 is the range of every channel.
struct Block {
    static constexpr int capacity = 256;

    alignas(16) float channel[maxChannels][capacity];
    int count;
};

// Not-a-number gives 0.
inline float ClampToUnit(float value) {
    const float positive = value > 0 ? value : 0;
    return positive < 1 ? positive : 1;
}

// A tone curve for each channel. The samples lie at the squares of even steps: densest near black, where a
// gamma curve is steepest.
struct Curves {
    static constexpr int steps = 4096;

    using Function = std::function<float(int channel, float value)>;

    Curves(int channels, const Function&);
    void Apply(Block&) const;

    std::vector<std::vector<float>> samples; // steps + 2: the last one twice
};

struct Matrix {
    void   Apply(Block&) const;
    Matrix Then(const Matrix& next) const;

    double factor[3][3] = {};
    double offset[3]    = {};
};

// A table with three or four inputs, of which the first runs slowest
struct Grid {
    using Node = float __attribute__((vector_size(maxChannels * sizeof(float))));

    void Apply(Block&) const;

    std::vector<int>  points; // along each input, at least 2
    std::vector<Node> nodes;
    bool trilinear = false; // for L*a*b* inputs, whose greys do not lie on the diagonal of a cell
};

// Between the two connection spaces, in the encodings of the ICC specification
struct XyzToLab {
    void Apply(Block&) const;
};

struct LabToXyz {
    void Apply(Block&) const;
};

// Whatever the others cannot express
struct Custom {
    void Apply(Block& block) const { function(block); }

    std::function<void(Block&)> function;
};

using Stage = std::variant<Curves, Matrix, Grid, XyzToLab, LabToXyz, Custom>;

} // namespace TovixICM
