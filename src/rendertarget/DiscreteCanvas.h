#pragma once

#include "platform/raster/Plane.h"

namespace TovixGDI {

// Opaque marks in whole BGRA pixels, in device coordinates. What lies outside the clip costs nothing.
class DiscreteCanvas {
public:
    DiscreteCanvas(const Plane& pixels, const CRect& clip)
        : pixels(pixels), clip(Intersection(clip, pixels.rect)) {}

    // Without the last pixel. The style is that of a DiscretePen.
    void Line(CPoint from, CPoint to, COLORREF, int style);

    // Both corners are included, in whichever order they come.
    void Bar(int64_t left, int64_t top, int64_t right, int64_t bottom, COLORREF);
    void Frame(const CRect&, COLORREF);

    void Ellipse(CPoint centre, int64_t radiusX, int64_t radiusY, COLORREF, bool filled);

    const CRect& GetPaintedBox() const { return painted; }

private:
    const Plane& pixels;
    const CRect  clip;
    CRect        painted;
};

} // namespace TovixGDI
