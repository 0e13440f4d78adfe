#pragma once

#include "platform/raster/CoverSpan.h"
#include "platform/raster/EdgeList.h"

// The inside of the rasterizer.
//
// A band of rows has a cell for each pixel. An edge adds to a cell how much more of that pixel lies to its
// right than of the pixel before, so the running sum along a row is the covered area, and nothing is ever
// sorted. Where an edge meets the border of a row or a pixel, the place is rounded down to a subpixel; all
// else is exact.

namespace TovixRaster {

constexpr int areaBits  = subpixelBits + 1; // a subpixel of height over a whole pixel counts 1 << areaBits
constexpr int groupBits = 4;
constexpr int groupSize = 1 << groupBits; // cells that share a flag and a cache line

// Vector loops may go this far beyond what a band uses of any array; to cells they add 0.
constexpr int arraySlack = 64;

constexpr int widestUnflagged   = 63; // a row's changes fit one word
constexpr int groupsBetweenRows = 2;  // in a flagged band; never touched, so no run reaches into the next row

// Cells and flags are all 0 before AddEdges and after TakeSpans. What lies beside the band is pressed onto
// its sides, so each row sums to 0.
struct CellBand {
    uint32_t* cells;
    BYTE*     touched; // a flag for each group; null: the band is so narrow that all are read
    int       pitch;   // in cells: whole groups, and more than the width
    int       width;
    int       left, top, bottom; // in pixels from the origin of the edges
};

// Where the spans of a band go. There is room for the worst case.
struct SpanStore {
    CoverSpan* spans;
    BYTE*      covers;
    uint16_t*  changes;   // for each group summed, a bit for each cell that was not 0
    uint32_t*  groups;    // the touched ones
    uint32_t*  runStarts; // in `groups`
    CPoint     origin;
    bool       evenOdd;
};

// An edge from the top down, x counted from the band's left side
struct FallingEdge {
    int32_t x0, y0, x1, y1;
    int     sign; // -1: it ran upwards

    [[gnu::always_inline]] FallingEdge(const Edge& edge, const CellBand& band) {
        const int32_t rising =
            -int32_t(edge.y1 < edge.y0); // swapped without a branch, which nobody could predict
        const int32_t swapX = (edge.x0 ^ edge.x1) & rising, swapY = (edge.y0 ^ edge.y1) & rising;
        x0   = (edge.x0 ^ swapX) - band.left * subpixels;
        x1   = (edge.x1 ^ swapX) - band.left * subpixels;
        y0   = edge.y0 ^ swapY;
        y1   = edge.y1 ^ swapY;
        sign = rising | 1;
    }
};

void AddEdge(const CellBand&, const FallingEdge&);

void AddEdges(const CellBand&, std::span<const Edge>);
void AddEdgesAvx2(const CellBand&, std::span<const Edge>);

// Both answer the end of the spans.
CoverSpan* TakeSpans(const CellBand&, const SpanStore&);
CoverSpan* TakeSpansAvx2(const CellBand&, const SpanStore&);

} // namespace TovixRaster
