#pragma once

#include "platform/geometry/Polygon.h"

namespace T2DShapeMan {

double GetWoundArea(const T2DPolyPolygon&); // above 0 where it is enclosed clockwise, as seen on the page

// What the rims of a shape enclose after they were moved. Where there was no room for that, they ran past
// each other, or themselves, and go round the other way. Parts that are thinner than that are left out.
T2DPolyPolygon GetMovedShape(const T2DPolyPolygon& rims, bool clockwise, double thinnest = 0);

} // namespace T2DShapeMan
