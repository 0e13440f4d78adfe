// The loops behind SpanRows.h, written so that the compiler vectorises them. Each of the two sources that
// include this file compiles them for its own instruction set.
#pragma once

#include "src/fills/SpanRows.h"

namespace TovixGDI {
namespace {

// The library's own would be shared between the two instruction sets.
template <class T>
T Least(T a, T b) {
    return a < b ? a : b;
}

template <class T>
T Most(T a, T b) {
    return a > b ? a : b;
}

template <class T>
T Magnitude(T value) {
    return Most(value, -value);
}

void FillRow(DWORD* out, int count, DWORD colour) {
    for (int i = 0; i < count; ++i)
        out[i] = colour;
}

void StraightSharesRow(int first, int count, int last, int from, int to, double* shares) {
    // Positions are in ten-thousandths of the gradient. Entry 51 of 255 lies at 2000, which
    // between stops at 1000 and 3000 is a share of 0.5. The two stops must not coincide, as their
    // distance is the divisor.
    for (int i = 0; i < count; ++i)
        shares[i] = (double(first + i) / last * 10000 - from) / (double(to) - from);
}

void MixStopsRow(DWORD from, DWORD to, const double* shares, int count, DWORD* __restrict out) {
    for (int i = 0; i < count; ++i) {
        const auto channel = [&](int shift) {
            // Works in 128ths and adds 64 to round to nearest: from 0 to 255 with a share of 0.5
            // gives 16320, then 16384 >> 7 = 128. Shares must stay within 0 to 1, or a channel
            // spills into its neighbours.
            const int a = BYTE(from >> shift), b = BYTE(to >> shift);
            return DWORD(int((b - a) * 128 * shares[i] + a * 128) + 64) >> 7 << shift;
        };
        out[i] = channel(0) | channel(8) | channel(16) | channel(24);
    }
}

// Indices are not checked against the table's size, so they have to be valid already. With BYTE as
// Out, the lowest byte of the entry is kept.
template <class Out>
void LookUpRow(const DWORD* table, int, const int32_t* indices, int count, Out* __restrict out) {
    for (int i = 0; i < count; ++i)
        out[i] = Out(table[indices[i]]);
}

// The nearest entry of a smooth table for a position from 0 to 32768
int32_t SmoothIndex(int32_t position) { return (position + 4) >> 3; }

// Back and forth between 0 and the top
template <DWORD top>
int32_t Fold(DWORD distance) {
    // Fold<255>(300) has phase 300 and returns 510 - 300 = 210. The distance is unsigned, so
    // callers remove the sign first.
    const int32_t phase = distance % (2 * top);
    return Least<int32_t>(phase, 2 * top - phase);
}

// The standard road cuts the fraction off: 255 << 10 gives entry 255. The smooth one rounds: 1 <<
// 20 becomes 32768, then entry 4096.
template <bool smooth>
void LineRow(int32_t position, int32_t step, int count, int32_t* indices) {
    for (int i = 0; i < count; ++i, position += step)
        indices[i] = smooth ? SmoothIndex(position >> 5) : position >> 10;
}

template <bool smooth>
void MirroredLineRow(int32_t position, int32_t step, int count, int32_t* indices) {
    for (int i = 0; i < count; ++i, position += step) {
        // Taking the magnitude first makes both sides of the start alike: -300 << 10 folds to
        // entry 210, just as 300 << 10 does.
        const int32_t distance = Magnitude(position);
        indices[i] = smooth ? SmoothIndex(Fold<0x8000>(distance >> 5)) : Fold<255>(distance >> 10);
    }
}

template <bool smooth, bool mirrored>
void LongLineRow(int64_t position, int64_t step, int bits, int count, int32_t* indices) {
    for (int i = 0; i < count; ++i, position += step) {
        // Drops the extra bits first, so that the rest matches the short lines. What remains must
        // fit 32 bits, and a negative position would turn into a huge one.
        const auto along = int32_t(uint64_t(position) >> bits);
        if (smooth)
            indices[i] = SmoothIndex(mirrored ? Fold<0x8000>(along >> 5) : along >> 5);
        else
            indices[i] = mirrored ? Fold<255>(along >> 10) : along >> 10;
    }
}

template <class Real, class Index>
void ForPlaneRow(const PlaneRow<Real>& given, int count, int32_t* indices, Index indexAt) {
    // Stores through indices cannot touch this local copy, so the loop need not read it again.
    // Each pixel is worked out from its own number rather than by adding steps, so errors do not
    // pile up along the row.
    const PlaneRow<Real> row = given;
    for (int i = 0; i < count; ++i) {
        const Real along = Real(row.first + i);
        indices[i]       = indexAt(row.u + along * row.du, row.v + along * row.dv);
    }
}

// The distance that leads to the entry for the outside
constexpr float Outside(bool smooth) { return smooth ? smoothEntries * 8 : standardEntries; }

template <bool smooth>
void EllipseRow(const PlaneRow<float>& row, int count, int32_t* indices) {
    ForPlaneRow(row, count, indices, [](float u, float v) {
        constexpr float radius   = smooth ? 32768 : 255;
        const float     square   = u * u + v * v;
        const float     root     = __builtin_sqrtf(square);
        // The choice is made before the conversion, as a far pixel's root might not fit an
        // int32_t. Outside leads to the extra entry: 256, or on the smooth road 32776, which
        // SmoothIndex turns into 4097.
        const int32_t   distance = int32_t(square <= radius * radius ? root : Outside(smooth));
        return smooth ? SmoothIndex(distance) : distance;
    });
}

void SquareRow(const PlaneRow<float>& row, int count, int32_t* indices) {
    ForPlaneRow(row, count, indices, [](float u, float v) {
        // Halves round upwards on both sides of the centre.
        const auto distance = [](float along) {
            // Adding 256.5 keeps the sum positive, so that cutting off its fraction rounds down:
            // 2.5 gives 3, while -2.5 gives -2 and so 2.
            return Magnitude(int32_t((Magnitude(along) <= 255 ? along : Outside(false)) + 256.5f) - 256);
        };
        return Most(distance(u), distance(v));
    });
}

void SmoothSquareRow(const PlaneRow<float>& row, int count, int32_t* indices) {
    ForPlaneRow(row, count, indices, [](float u, float v) {
        const float distance = Most(Magnitude(u), Magnitude(v));
        // Everything below 32769 is cut to at most 32768, which is still the last regular entry,
        // 4096.
        return SmoothIndex(int32_t(distance < 32769 ? distance : Outside(true)));
    });
}

template <bool tiled>
int32_t CornerCoordinate(double along) {
    // The bound keeps the shifted sum within an int32_t, and the shift keeps it positive, so
    // halves round upwards. Tiled, 300 becomes 210 and -7 becomes 7; clamped, they become 255 and
    // 0.
    constexpr int32_t far     = (1 << 30) - 1;
    const double      bounded = Least<double>(Most<double>(along, -far), far);
    const int32_t     rounded = int32_t(bounded + (far + 0.5)) - far;
    return tiled ? Fold<255>(Magnitude(rounded)) : Least(Most(rounded, 0), 255);
}

template <bool tiled>
void TriangleRow(const PlaneRow<double>& row, int count, int32_t* places) {
    ForPlaneRow(row, count, places, [](double u, double v) {
        // Beyond the long edge a point is mirrored in it, or slides diagonally onto it.
        const int32_t column = CornerCoordinate<tiled>(u);
        const int32_t line   = CornerCoordinate<tiled>(v);
        const int32_t excess = Most(column + line - 255, 0);
        const int32_t back   = tiled ? excess : (excess + 1) >> 1;
        return (line - back) * 256 + column - back;
    });
}

template <bool tiled>
void ParallelogramRow(const PlaneRow<double>& row, int count, int32_t* places) {
    ForPlaneRow(row, count, places, [](double u, double v) {
        return CornerCoordinate<tiled>(v) * 256 + CornerCoordinate<tiled>(u);
    });
}

void MixCornersRow(const CornerRow* rows, const int32_t* places, int count, DWORD* __restrict out) {
    for (int i = 0; i < count; ++i) {
        // Undoes the packing of places, line * 256 + column, so rows needs an element for each
        // line that can occur. The shift by 16 below only cuts off, so any rounding has to be part
        // of start already.
        const CornerRow& row    = rows[places[i] >> 8];
        const int32_t    column = places[i] & 255;

        DWORD mixed = 0;
        for (int channel = 0; channel < 4; ++channel)
            mixed |= DWORD(BYTE((row.start[channel] + column * row.step[channel]) >> 16)) << 8 * channel;
        out[i] = mixed;
    }
}

void TileRow(DWORD start, const DWORD* offsets, DWORD period, DWORD tile, int count,
             int32_t* __restrict pixels) {
    for (int i = 0; i < count; ++i) {
        const DWORD sum = start + offsets[i];
        const DWORD position =
            Least(sum, sum - period); // below the period the difference wraps to a large number
        // Mirrors the second half of a doubled period: with a tile of 4096, position 5000 becomes
        // 3191 and so pixel 3. In a plain tile the position lies below the tile's length and is
        // always the smaller term.
        pixels[i] = Least(position, 2 * tile - 1 - position) >> 10;
    }
}

// The designators must keep the order in which SpanRows declares its members. One left out would
// be a null pointer.
constexpr SpanRows plainLoops = {
    .fill             = FillRow,
    .straightShares   = StraightSharesRow,
    .mixStops         = MixStopsRow,
    .lookUp           = LookUpRow<DWORD>,
    .lookUpBytes      = LookUpRow<BYTE>,
    .line             = {LineRow<false>, LineRow<true>},
    .mirroredLine     = {MirroredLineRow<false>, MirroredLineRow<true>},
    .longLine         = {LongLineRow<false, false>, LongLineRow<true, false>},
    .longMirroredLine = {LongLineRow<false, true>, LongLineRow<true, true>},
    .ellipse          = {EllipseRow<false>, EllipseRow<true>},
    .square           = {SquareRow, SmoothSquareRow},
    .triangle         = {TriangleRow<false>, TriangleRow<true>},
    .parallelogram    = {ParallelogramRow<false>, ParallelogramRow<true>},
    .mixCorners       = MixCornersRow,
    .tilePixels       = TileRow,
};

} // namespace
} // namespace TovixGDI
