#pragma once

#include "platform/geometry/Polygon.h"
#include "src/lines/LineEnd.h"

namespace TovixGDI {

inline constexpr double lineEndUnitsPerWidth = 3000;

// Closed polygons that fill alike by either rule; none for a type that has no shape.
T2DPolyPolygon DrawLineEnd(LineEnd::Type);

} // namespace TovixGDI
