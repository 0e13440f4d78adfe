// From polygons back to curves and to fewer points, and the parts of lines that lie in an area
#pragma once

#include "platform/geometry/Clip.h"
#include "platform/geometry/Curve.h"

namespace T2DGeometry {

// Lines and cubics that stay within the tolerance of a polygon's edges, in place of what `out` held. They
// start where it does, and keep its corners: turns of more than 35 degrees.
void FitCurve(T2DCurve* out, std::span<const CPoint>, bool closed, double tolerance);

// Drops the points of polygons that lie within the tolerance of the lines between those that stay. Each keeps
// its first and its last. Without counts the points are one polygon.
void Thin(T2DArrayPoint*, std::vector<int>* counts, double tolerance);

} // namespace T2DGeometry

namespace T2DGeometricLineOperations {

// The pieces of open lines inside an area, in their order and direction. `out` is another than `lines`.
void Split(const T2DPolyPolygon& lines, const T2DPolyPolygon& area, T2DFill, T2DPolyPolygon* out);

} // namespace T2DGeometricLineOperations
