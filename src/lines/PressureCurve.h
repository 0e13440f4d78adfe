#pragma once

#include "platform/geometry/Curve.h"

namespace TovixGDI {

// A pressure curve as points whose x never repeats, fine enough for a line of that length and half width.
// `range`: by how much the pressure can change the width. Empty: the line has no length or no width.
T2DArrayDblPoint FlattenPressureCurve(const T2DDblCurve&, double length, double halfWidth, double resolution,
                                      double range);

} // namespace TovixGDI
