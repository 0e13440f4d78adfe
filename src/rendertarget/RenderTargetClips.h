#pragma once

#include "platform/geometry/Clip.h"
#include "platform/raster/Coverage.h"
#include "src/rendertarget/RenderTargetRasterizer.h"

#include <optional>

namespace TovixGDI {

// The clip rectangles and clip areas of a render target, in device pixels
class RenderTargetClips {
public:
    void                      PushRect(const CRect&);
    void                      PopRect();
    const std::vector<CRect>& GetRects() const { return rects; } // the oldest first

    // Their union; null when none is pushed
    const Kernel::CRectList* GetDisjointRects();

    // A hard area cuts at its outline; upright rectangles, on whole pixels. Of a soft one only the box counts
    // here: it fades through a group, which has that many others under it.
    void PushHardArea(const T2DPolyPolygon&, T2DFill, const T2DLtGeneral& toDevice);
    void PushSoftArea(const CRect& bounds, size_t groupsUnder);

    // Answers the groups under a soft one.
    std::optional<size_t> PopArea();

    size_t CountAreas() const { return areas.size(); }

    CRect LimitToAreas(CRect) const; // to the box of each

    // Of what the hard areas have in common, good within that box. Null: their boxes say all.
    const Coverage* GetCoverage(const CRect& within);

private:
    struct Shape {
        T2DPolyPolygon polygons; // in the rasterizer's units: 1/256 pixel
        T2DFill        rule;
        Coverage       coverage;
        CRect          covered; // the part that the coverage was made for
    };

    // Each holds for itself and all before it.
    struct ClipAreaStackEntry {
        CRect                  bounds;
        std::shared_ptr<Shape> shape;
        std::optional<size_t>  groupsUnder;
    };

    ClipAreaStackEntry& PushEntry(const CRect& bounds);

    std::vector<CRect>               rects;
    std::optional<Kernel::CRectList> disjointRects;
    std::vector<ClipAreaStackEntry>  areas;
};

} // namespace TovixGDI
