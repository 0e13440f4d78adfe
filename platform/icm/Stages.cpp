#include "platform/icm/Stages.h"

#include <algorithm>
#include <bit>
#include <cmath>

namespace TovixICM {

namespace {

using Node = Grid::Node;

template <class Value>
Value Mix(Value from, Value to, float share) {
    return from + (to - from) * share;
}

// Where the colours of a block lie in a grid: the lowest corner of their cells, and how far into them
struct Cells {
    int   corner[Block::capacity];
    float fraction[maxChannels][Block::capacity];
    int   stride[maxChannels];

    Cells(const Block& block, const std::vector<int>& points) {
        const int count = block.count;
        std::fill_n(corner, count, 0);
        int step = 1;
        for (int axis = int(points.size()) - 1; axis >= 0; --axis) {
            const float last = float(points[axis] - 1);
            for (int i = 0; i < count; ++i) {
                const float place = ClampToUnit(block.channel[axis][i]) * last;
                const int   cell  = int(std::min(place, last - 1));
                fraction[axis][i] = place - float(cell);
                corner[i] += cell * step;
            }
            stride[axis] = step;
            step *= points[axis];
        }
    }
};

// Tetrahedral interpolation along three axes: from the lowest corner of the cell to the highest, one axis at
// a time, beginning with the one along which the colour lies farthest.
struct Tetrahedra {
    int   second[Block::capacity], third[Block::capacity], fourth;
    float high[Block::capacity], middle[Block::capacity], low[Block::capacity];

    Tetrahedra(const Cells& cells, int firstAxis, int count) {
        const int strideX = cells.stride[firstAxis];
        const int strideY = cells.stride[firstAxis + 1];
        const int strideZ = cells.stride[firstAxis + 2];
        const int across  = strideX + strideY + strideZ;
        fourth            = across;
        for (int i = 0; i < count; ++i) {
            const float x       = cells.fraction[firstAxis][i];
            const float y       = cells.fraction[firstAxis + 1][i];
            const float z       = cells.fraction[firstAxis + 2][i];
            const float greater = x > y ? x : y;
            const float lesser  = x > y ? y : x;
            const int   toward  = x > y ? strideX : strideY;
            const float inner   = z > greater ? greater : z;
            high[i]             = z > greater ? z : greater;
            middle[i]           = inner < lesser ? lesser : inner;
            low[i]              = inner < lesser ? inner : lesser;
            second[i]           = z > greater ? strideZ : toward;
            third[i]            = inner < lesser ? strideX + strideY : toward + strideZ;
        }
    }

    Node At(const Node* corner, int i) const {
        const Node a = corner[0], b = corner[second[i]], c = corner[third[i]], d = corner[fourth];
        return a + (b - a) * high[i] + (c - b) * middle[i] + (d - c) * low[i];
    }
};

Node Trilinear(const Node* corner, const Cells& cells, int i) {
    const auto alongZ = [&](const Node* at) { return Mix(at[0], at[1], cells.fraction[2][i]); };
    const auto alongY = [&](const Node* at) {
        return Mix(alongZ(at), alongZ(at + cells.stride[1]), cells.fraction[1][i]);
    };
    return Mix(alongY(corner), alongY(corner + cells.stride[0]), cells.fraction[0][i]);
}

template <class Interpolate>
void FillBlock(Block& block, Interpolate interpolate) {
    for (int i = 0, count = block.count; i < count; ++i) {
        const Node result = interpolate(i);
        for (int channel = 0; channel < maxChannels; ++channel)
            block.channel[channel][i] = result[channel];
    }
}

// CIE L*a*b* under D50. A profile encodes XYZ as shares of nearly 2, L* of 100, and a*, b* from -128 to 127.
constexpr float xyzRange  = 1 + 32767.0f / 32768;
constexpr float white[3]  = {0.9642f / xyzRange, 1 / xyzRange, 0.8249f / xyzRange};
constexpr float knee      = 24.0f / 116;
constexpr float kneeSlope = 841.0f / 108;
constexpr float kneeBase  = 16.0f / 116;

// Unlike the library's, it runs in vectors: a third of the exponent, then two steps of Newton's method.
[[gnu::always_inline]] inline float CubeRoot(float value) {
    constexpr int bias = 709921077;
    float         root = std::bit_cast<float>(int(float(std::bit_cast<int>(value)) * (1.0f / 3)) + bias);
    for (int step = 0; step < 2; ++step)
        root = (2 * root + value / (root * root)) * (1.0f / 3);
    return root;
}

[[gnu::always_inline]] inline float Compress(float share) {
    constexpr float limit = knee * knee * knee;
    const float     root  = CubeRoot(share > limit ? share : limit);
    return share > limit ? root : kneeSlope * share + kneeBase;
}

float Expand(float value) {
    return value > knee ? value * value * value : (value - kneeBase) * (1 / kneeSlope);
}

} // namespace

Curves::Curves(int channels, const Function& function) : samples(channels) {
    for (int channel = 0; channel < channels; ++channel)
        for (int i = 0; i < steps + 2; ++i) {
            const float root = float(std::min(i, steps)) / steps;
            samples[channel].push_back(function(channel, root * root));
        }
}

void Curves::Apply(Block& block) const {
    const int count = block.count;
    for (size_t channel = 0; channel < samples.size(); ++channel) {
        float* values = block.channel[channel];
        int    index[Block::capacity];
        for (int i = 0; i < count; ++i) {
            const float place = std::sqrt(ClampToUnit(values[i])) * steps;
            index[i]          = int(place);
            values[i]         = place - float(index[i]);
        }
        const float* __restrict table = samples[channel].data();
        for (int i = 0; i < count; ++i)
            values[i] = Mix(table[index[i]], table[index[i] + 1], values[i]);
    }
}

void Matrix::Apply(Block& block) const {
    float row[3][4];
    for (int i = 0; i < 3; ++i) {
        std::copy_n(factor[i], 3, row[i]);
        row[i][3] = float(offset[i]);
    }
    for (int i = 0, count = block.count; i < count; ++i) {
        const float a = block.channel[0][i], b = block.channel[1][i], c = block.channel[2][i];
        for (int to = 0; to < 3; ++to)
            block.channel[to][i] = row[to][0] * a + row[to][1] * b + row[to][2] * c + row[to][3];
    }
}

Matrix Matrix::Then(const Matrix& next) const {
    Matrix both;
    for (int row = 0; row < 3; ++row) {
        both.offset[row] = next.offset[row];
        for (int inner = 0; inner < 3; ++inner) {
            both.offset[row] += next.factor[row][inner] * offset[inner];
            for (int column = 0; column < 3; ++column)
                both.factor[row][column] += next.factor[row][inner] * factor[inner][column];
        }
    }
    return both;
}

void Grid::Apply(Block& block) const {
    const Cells cells(block, points);
    const auto  corner = [&, table = nodes.data()](int i) { return table + cells.corner[i]; };
    if (points.size() == 4) {
        const Tetrahedra inner(cells, 1, block.count);
        FillBlock(block, [&](int i) {
            return Mix(inner.At(corner(i), i), inner.At(corner(i) + cells.stride[0], i),
                       cells.fraction[0][i]);
        });
    } else if (trilinear) {
        FillBlock(block, [&](int i) { return Trilinear(corner(i), cells, i); });
    } else {
        const Tetrahedra tetrahedra(cells, 0, block.count);
        FillBlock(block, [&](int i) { return tetrahedra.At(corner(i), i); });
    }
}

void XyzToLab::Apply(Block& block) const {
    for (int i = 0, count = block.count; i < count; ++i) {
        const float x       = Compress(block.channel[0][i] * (1 / white[0]));
        const float y       = Compress(block.channel[1][i] * (1 / white[1]));
        const float z       = Compress(block.channel[2][i] * (1 / white[2]));
        block.channel[0][i] = 1.16f * y - 0.16f;
        block.channel[1][i] = (500 * (x - y) + 128) * (1.0f / 255);
        block.channel[2][i] = (200 * (y - z) + 128) * (1.0f / 255);
    }
}

void LabToXyz::Apply(Block& block) const {
    for (int i = 0, count = block.count; i < count; ++i) {
        const float y       = (block.channel[0][i] + 0.16f) * (1 / 1.16f);
        const float x       = y + (block.channel[1][i] * 255 - 128) * (1.0f / 500);
        const float z       = y - (block.channel[2][i] * 255 - 128) * (1.0f / 200);
        block.channel[0][i] = Expand(x) * white[0];
        block.channel[1][i] = Expand(y) * white[1];
        block.channel[2][i] = Expand(z) * white[2];
    }
}

} // namespace TovixICM
