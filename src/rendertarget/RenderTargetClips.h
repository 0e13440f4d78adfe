#pragma once

#include "platform/geometry/Clip.h"
#include "platform/raster/Coverage.h"
#include "platform/raster/Plane.h"
#include "src/rendertarget/RenderTargetRasterizer.h"

#include <algorithm>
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
    // here: it fades through a group.
    void PushHardArea(const T2DPolyPolygon&, T2DFill, const T2DLtGeneral& toDevice);
    void PushSoftArea(const CRect& bounds);
    bool PopArea(); // true: it was a soft one

    size_t CountAreas() const { return areas.size(); }
    bool   HasSoftArea() const { return std::ranges::any_of(areas, &ClipAreaStackEntry::isSoft); }

    CRect LimitToAreas(CRect) const; // to the box of each

    // Of what the hard areas have in common, good within that box. Null: their boxes say all.
    const Coverage* GetCoverage(const CRect& within);

    // The same times the masks of the newest soft areas
    const Coverage* GetCoverage(const CRect& within, std::span<const Plane> masks);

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
        bool                   isSoft = false;

        // With that many masks, and that part of the shape
        Coverage faded;
        size_t   masks = 0;
        CRect    covered;
    };

    ClipAreaStackEntry& PushEntry(const CRect& bounds);

    std::vector<CRect>               rects;
    std::optional<Kernel::CRectList> disjointRects;
    std::vector<ClipAreaStackEntry>  areas;
};

} // namespace TovixGDI
