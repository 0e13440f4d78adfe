// Soft edges. An area loses a rim of half the feather and is then blurred, so that it fades out towards its
// outline. Feathers are in pixels.
#pragma once

#include "platform/geometry/Clip.h"
#include "platform/raster/Plane.h"
#include "src/lines/LineStyle.h"

#include <functional>

class Rasterizer;

namespace TovixGDI {

// The mask holds the area's coverage. It comes out right from half a feather inside its own border on.
void FeatherMask(const Plane& mask, const T2DPolyPolygon& outline, T2DFill, const T2DLtGeneral& toDevice,
                 int feather, CLineStyle::JoinStyle ofRim);

// Leaves an area in a rasterizer that is reset to a clip.
using AddArea = std::function<void(Rasterizer&, const CRect& clip, const T2DLtGeneral& toDevice)>;

// A mask that is right within the rectangle, whose size alone decides the cost. Throws when there is no
// memory.
Plane MakeFeatheredMask(const T2DPolyPolygon& outline, T2DFill, const AddArea&, const T2DLtGeneral& toDevice,
                        int feather, CLineStyle::JoinStyle ofRim, const CRect&);

} // namespace TovixGDI
