#pragma once

#include "platform/raster/Plane.h"
#include "src/lines/LineBitmap.h"

namespace TovixGDI {

class CLineStyle;
class CLineStyleStroke;
class CStroker;

// A brush stroke along the outline of a shape or a clip area. Both roads paint it here, and only combine it
// with their shape. Ink eats into the shape or adds to it; colours are drawn over it.
class BrushEdge {
public:
    explicit BrushEdge(const CLineStyle*); // borrowed

    explicit operator bool() const { return style; } // false: the style is no stroke with a texture

    bool IsInk() const;
    bool EatsIn() const; // ink on the inner side: where it is painted, the shape goes

    // From where on a pixel belongs to the shape, so that no soft rim shows beside the ink
    double GetThreshold() const { return EatsIn() ? 0.9 : 0.1; }

    // Either way round, closed or not. Logical units.
    void  Follow(const T2DArrayPoint&, const std::vector<int>& counts);
    CRect GetBounds() const;

    // What lies in an area of the device; nothing when that is none of it. Throws when there is no memory.
    LineBitmap Paint(const T2DLtGeneral& toDevice, const CRect& area) const;

    // Ink, into the covers of the shape
    void Apply(const Plane& covers, const T2DLtGeneral& toDevice, bool mayAdd) const;

private:
    CStroker Stroke(std::span<const CPoint>) const;

    const CLineStyleStroke* style   = nullptr;
    const CBitmap*          texture = nullptr;
    // Blocks are made again when they are painted: those of all polygons together could fill any memory.
    T2DPolyPolygon          outline;
    std::vector<T2DDblRect> boxes; // of each polygon's blocks
};

} // namespace TovixGDI
