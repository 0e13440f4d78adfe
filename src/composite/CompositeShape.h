// Inner to this folder.
#pragma once

#include "src/composite/CompositeRC.h"
#include "src/lines/LineStyle.h"

namespace TovixGDI {

// A view of a curve, or of polygons with their counts
class CCompositeRC::Shape {
public:
    // The shape holds only the address of the curve, so the curve must outlive it. Whether it is
    // closed is read once, here, from the curve itself.
    Shape(const T2DPolyCurve& curve) : curve(&curve), closed(curve.IsClosed()) {}
    Shape(const T2DArrayPoint& points, const CArray<int>& counts, bool closed = true)
        : points(&points), counts(&counts), closed(closed) {}

    CRect GetBBox() const { return curve ? curve->GetBBox() : points->GetBBox(); }
    CRect GetBBox(const CLineStyle& style) const {
        return curve ? style.GetBBox(*curve) : style.GetBBox(*points, *counts, closed);
    }

    void DrawOn(CRenderContext& context) const {
        if (curve)
            context.PolyCurve(*curve);
        else if (closed)
            context.PolyPolygon(*points, *counts);
        else
            context.PolyPolyline(*points, *counts);
    }

    // For polygons the closed flag travels as an argument, where a render context has a separate
    // call for each case; a curve goes alone in both.
    bool DrawOn(CCompositeDevice& device) const {
        return curve ? device.PolyCurve(*curve)
                     : device.PolyPolygon(points->data(), counts->data(), int(counts->size()), closed);
    }

    // Either this is set, or points and counts both are: the methods test only this one and rely
    // on the other two when it is null.
    const T2DPolyCurve* const  curve  = nullptr;
    const T2DArrayPoint* const points = nullptr;
    const CArray<int>* const   counts = nullptr;
    const bool                 closed;
};

} // namespace TovixGDI
