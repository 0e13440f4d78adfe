#pragma once

#include "platform/gdi/Sink.h"

namespace TovixGDI {

// Polygons as a region of a device context, their corners rounded to whole pixels
TovixDC::Region MakeRegion(const T2DPolyPolygon&, const T2DLtGeneral& toDevice = {},
                           T2DFill = T2DFill::EvenOdd);

} // namespace TovixGDI
