#pragma once

#include "platform/gdi/Shapes.h"

namespace TovixDC {

// Whole pixels, each in or out: what a shape covers without anti-aliasing. A pixel is in it once, however
// often it was met, so drawing twice by exclusive-or undoes exactly.
class PixelSet {
public:
    struct Run {
        int y, left, right;
    };

    PixelSet() = default;
    explicit PixelSet(std::vector<Run>); // in any order, overlapping or not

    // The pixels of `within` whose centres lie inside
    PixelSet(const Figures&, T2DFill, const CRect& within);
    PixelSet(const Clip&, const T2DLtGeneral&, const CRect& within);

    PixelSet operator&(const PixelSet&) const;
    PixelSet operator-(const PixelSet&) const;

    const std::vector<Run>& GetRuns() const { return runs; } // row by row, left to right
    std::vector<CRect>      GetRects() const;                // equal runs of neighbouring rows joined

    // function(x, y, count) for the runs, cut to fit row buffers
    template <class Function>
    void ForEachPiece(int longest, Function function) const {
        for (const Run& run : runs)
            for (int x = run.left; x < run.right; x += longest)
                function(x, run.y, std::min(longest, run.right - x));
    }

private:
    std::vector<Run> runs;
};

// Gathers runs in any order. However often a pixel comes, the memory stays in proportion to the set's.
class PixelGatherer {
public:
    void     Add(const PixelSet::Run&);
    PixelSet Finish() { return PixelSet(std::move(runs)); }

private:
    std::vector<PixelSet::Run> runs;
    size_t                     limit = 1 << 16; // at which they are next joined
};

} // namespace TovixDC
