#pragma once

#include "platform/geometry/Clip.h"
#include "platform/raster/Coverage.h"
#include "platform/raster/Plane.h"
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

    // A hard area cuts at its outline; upright rectangles, on whole pixels. A soft one is a mask, beyond
    // which nothing shows.
    void PushHardArea(const T2DPolyPolygon&, T2DFill, const T2DLtGeneral& toDevice);
    void PushSoftArea(const Plane& mask);
    void PopArea();

    size_t CountAreas() const { return areas.size(); }

    CRect LimitToAreas(CRect) const; // to the box of each

    // Of what the areas have in common, good within that box. Null: their boxes say all.
    const Coverage* GetCoverage(const CRect& within);

private:
    struct Shape {
        std::optional<T2DPolyPolygon>   polygons; // of the hard areas, in the rasterizer's units: 1/256 pixel
        T2DFill                         rule = T2DFill::EvenOdd;
        std::shared_ptr<const Coverage> soft; // of the soft areas
        Coverage                        coverage;
        CRect                           covered; // the part that the coverage was made for
    };

    // Each holds for itself and all before it.
    struct ClipAreaStackEntry {
        CRect                  bounds;
        std::shared_ptr<Shape> shape;
    };

    ClipAreaStackEntry& PushEntry(const CRect& bounds);

    std::vector<CRect>               rects;
    std::optional<Kernel::CRectList> disjointRects;
    std::vector<ClipAreaStackEntry>  areas;
};

} // namespace TovixGDI
