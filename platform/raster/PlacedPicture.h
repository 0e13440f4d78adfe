#pragma once

#include "platform/geometry/Transform.h"
#include "platform/raster/Sampler.h"

// A picture under an affine map, sampled at the centres of device pixels. Positions are whole numbers:
// nothing drifts, and a pixel does not depend on the row that it is asked for in.
class PlacedPicture {
public:
    static constexpr int longestRow = 1024;

    // The picture is kept alive. The map leads from device pixels into it.
    PlacedPicture(const TovixPixels::View&, SampleRule, const T2DLtGeneral& toPicture);

    // The device pixels from (x, y) on, at most `longestRow`, as SampleRow gives them
    void Sample(int x, int y, int count, BYTE* out) const;

    const TovixPixels::View& GetPicture() const { return picture; }

private:
    // One coordinate in the picture, as start + x * perColumn + y * perRow
    class Axis {
    public:
        // The period is that of the repetition, in pixels; 0: none
        Axis(double atOrigin, double alongRow, double alongColumn, double repetition);

        int64_t GetStep() const { return int64_t(perColumn); }
        int64_t At(int x, int y) const;

    private:
        int64_t    period;
        __int128_t start, perColumn, perRow;
    };

    TovixPixels::View picture;
    SampleRule        rule;
    Axis              u, v;
};
