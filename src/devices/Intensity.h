#pragma once

#include "platform/pixels/View.h"
#include "platform/raster/Rasterizer.h"
#include "src/attributes/Modes.h"

#include <utility>

namespace TovixGDI {

// Turns polygons into coverage, by a fill rule and a gamma
class CIntensityGenerator : public CObject {
public:
    // Anti-aliased: the exponent of the covers. Aliased: the least coverage that counts as covered.
    double GetGamma() const { return gamma; }
    void   SetGamma(double value) { gamma = value; }

    TagPolyFillMode GetPolygonFillMode() const { return fillMode; }
    TagPolyFillMode SetPolygonFillMode(TagPolyFillMode mode) { return std::exchange(fillMode, mode); }

    // These add to what an 8-bit mask holds. The transform leads to its pixels.
    void IPolygon(const TovixPixels::View& mask, const CPoint*, int count, const T2DLtGeneral&,
                  TagDrawQuality) const;
    void IPolyPolygon(const TovixPixels::View& mask, const CPoint*, const int* counts, int polygons,
                      const T2DLtGeneral&, TagDrawQuality) const;
    void IPolyDblPolygon(const TovixPixels::View& mask, const T2DDblPoint*, const int* counts, int polygons,
                         const T2DLtGeneral&, TagDrawQuality) const;

    // Leaves the polygons in a rasterizer instead, whose spans need no mask. Counts that do not fit the
    // points end the polygons.
    void Rasterize(Rasterizer&, const CRect& clip, const T2DArrayPoint&, std::span<const int> counts,
                   const T2DLtGeneral&, TagDrawQuality) const;

private:
    void Begin(Rasterizer&, const CRect& clip, TagDrawQuality) const;

    template <class Point>
    void AddToMask(const TovixPixels::View&, const Point*, const int* counts, int polygons,
                   const T2DLtGeneral&, TagDrawQuality) const;

    double          gamma    = 1;
    TagPolyFillMode fillMode = TagPolyFillMode::Alternate;
};

} // namespace TovixGDI
