#pragma once

#include "src/strokes/StrokeVisitorFilled.h"

namespace TovixGDI {

// Bends the shapes of a vector brush along a stroke: the polygons map the unit square onto the page, piece by
// piece. It works in logical units.
class CStrokeVisitor_Vector : public CStrokeVisitor_Filled {
public:
    CStrokeVisitor_Vector(IDrawingLineRenderer* renderer, const CStroke& stroke)
        : CStrokeVisitor_Filled(renderer, stroke) {}

    void Output() const override;

    using CStrokeVisitor_Filled::AddPoint;

protected:
    // The polygons on one side of the centre line, and the one that was used last
    struct Strip {
        std::vector<const Texture::CPolygon*> polygons;
        size_t                                index = 0;
    };

    void SortPolygons(Strip& upperStrip, Strip& lowerStrip) const;

    // Walks along the strip to the point, which is in the unit square. Where the way from `previous` passes
    // from one polygon into the next, a point is added.
    bool FindContainingPolygon(Strip&, const T2DDblPoint&, const T2DDblPoint* previous) const;
    bool DetermineIntersection(const T2DDblPoint& a, const T2DDblPoint& b, const Texture::CPolygon&,
                               bool forward, T2DDblPoint& out) const;
    void AddPoint(const T2DDblPoint&, const Texture::CPolygon&) const;

private:
    void AddCurve(const T2DArrayDblPoint&, Strip (&strips)[2]) const;
    void AddPointOfPiece(const T2DDblPoint&, const Texture::CPolygon&) const;
    void AddPointOfTriangle(const T2DDblPoint&, const Texture::CPolygon&) const;

    mutable T2DArrayPoint points;        // of the shape that is being bent
    mutable int64_t       stepsLeft = 0; // a shape from a file can cross every polygon again and again
};

} // namespace TovixGDI
