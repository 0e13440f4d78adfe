#pragma once

#include "platform/gdi/Shapes.h"

#include <functional>

// What a pen leaves along a shape

namespace TovixDC {

inline bool IsNull(const Pen& pen) { return (pen.style & PS_STYLE_MASK) == PS_NULL; }

// Up to one and a half pixels wide: drawn pixel by pixel
bool IsThin(const Pen&, const T2DLtGeneral& toDevice);

// A pen is round in logical units. Is it so on the device as well, but for a share of its width?
bool IsRound(const T2DLtGeneral& toDevice, double share);

// Lengths on and off, in pixels for a cosmetic pen and logical for a geometric one; none: solid
std::vector<double> GetDashes(const Pen&);

// The middle line in device pixels, cut into the dashes of a geometric pen
Figures GetPenTrack(const State&, const T2DPolyDblCurve&);

// Rings in device pixels that cover the line when filled by winding. Those of a very long line come in
// several batches, until `take` answers false.
void OutlinePen(const State&, const T2DPolyDblCurve&, const std::function<bool(const Figures&)>& take);

} // namespace TovixDC
