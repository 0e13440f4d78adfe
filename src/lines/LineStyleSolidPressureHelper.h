#pragma once

#include "platform/raster/Texture.h"
#include "src/lines/LineStyle.h"

struct T2DLEPolygon;

namespace TovixGDI {

// Has it a pressure profile under which it stays opaque? Then its outline tells all.
bool VariesInWidthAlone(const CLineStyle&);

// Of such lines, to be filled by winding. They have their width in the space that the transform leads to.
T2DPolyPolygon GetPressureOutline(const CLineStyle&, const T2DLtGeneral&, const T2DArrayPoint&,
                                  const CArray<int>& counts, bool closed, double resolution);

// Draws a solid line whose width and opacity follow its pressure profile: as shaded polygons in a mask,
// through which the pen paints.
class CLineStyleSolidPressureHelper : public TCObject {
public:
    using Polygons = std::vector<Texture::CPolygon>;

    // A drawing visitor draws, a measuring one gets the box. Without a visitor the polygons are the result.
    void Generate(const CLineStyle&, CLineStyleVisitor*, const CPoint*, int count, bool closed,
                  double resolution);

    // The same, in the space that the transform leads to. False: there is nothing to see.
    bool Expand(const CLineStyle&, const T2DLtGeneral&, const CPoint*, int count, bool closed,
                double resolution);

    // In device pixels when the line was drawn, else in its own units
    const Polygons&   GetOuterPolygons() const { return outerPolygons; }
    const Polygons&   GetInnerPolygons() const { return innerPolygons; }
    const T2DDblRect& GetBounds() const { return bounds; }

private:
    void Shade(const std::vector<T2DLEPolygon>&, bool outer, bool flatEnds, double halfWidth,
               const CPressureProfile&);

    Polygons   outerPolygons, innerPolygons;
    T2DDblRect bounds;
};

} // namespace TovixGDI
