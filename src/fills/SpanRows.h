// The inner loops of the span sources. A shape is only "pixel to table index"; one look-up serves them all.
// Each loop exists for any processor and for AVX2, with the same results.
#pragma once

#include "platform/base/Types.h"

namespace TovixGDI {

// The tables of gradients have 256 entries, or 4097 on the smooth road. One more follows for the outside.
constexpr int standardEntries = 256;
constexpr int smoothEntries   = 4097;

// A row through a shape's own plane: pixel i lies at (u + (first + i) du, v + (first + i) dv). The pixel that
// is counted from is the same for all spans, so that the roundings are.
template <class Real>
struct PlaneRow {
    Real u, v, du, dv;
    int  first;
};

// Four channels in 16.16 fixed point along one row of a corner fill's square of colours
struct CornerRow {
    int32_t start[4], step[4];
};

struct SpanRows {
    void (*fill)(DWORD* out, int count, DWORD colour);

    // Entries of a gradient's table between two stops, rounded as its look-up rounds them; the shares are
    // those of `to`. Straight: of the entries from `first` on, of which the one numbered `last` is the
    // gradient's end.
    void (*straightShares)(int first, int count, int last, int fromPosition, int toPosition, double* shares);
    void (*mixStops)(DWORD from, DWORD to, const double* shares, int count, DWORD* out);

    // out[i] = table[indices[i]]
    void (*lookUp)(const DWORD* table, int size, const int32_t* indices, int count, DWORD* out);
    void (*lookUpBytes)(const DWORD* table, int size, const int32_t* indices, int count, BYTE* out);

    // Each pair is for the standard road and the smooth one.
    // A line runs from 0 to 255 << 10, or to 1 << 20; mirrored, it goes back and forth on both sides.
    using Line = void (*)(int32_t position, int32_t step, int count, int32_t* indices);
    Line line[2], mirroredLine[2];

    // The same where positions and steps have so many bits more, for lines of many pixels. Positions from 0
    // on.
    using LongLine = void (*)(int64_t position, int64_t step, int bits, int count, int32_t* indices);
    LongLine longLine[2], longMirroredLine[2];

    // The shape ends at a distance of 255 from the origin, or of 32768.
    using Plane = void (*)(const PlaneRow<float>&, int count, int32_t* indices);
    Plane ellipse[2], square[2];

    // Places (u, v) from 0 to 255, as v * 256 + u. Each pair is for clamping and for tiling.
    using Corners = void (*)(const PlaneRow<double>&, int count, int32_t* places);
    Corners triangle[2], parallelogram[2];
    void (*mixCorners)(const CornerRow* rows, const int32_t* places, int count, DWORD* out);

    // The pixels of a tile at start + offsets[i], in 22.10 fixed point. Both terms lie below the period,
    // which is the tile's length, or twice that for mirrored tiles, and at most 1 << 31.
    void (*tilePixels)(DWORD start, const DWORD* offsets, DWORD period, DWORD tile, int count,
                       int32_t* pixels);
};

const SpanRows& GetSpanRows();

extern const SpanRows spanRowsAvx2;

} // namespace TovixGDI
