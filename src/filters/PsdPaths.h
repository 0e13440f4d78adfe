#pragma once

#include "platform/geometry/Curve.h"

#include <optional>

namespace TovixGDI {

// The path that Photoshop's resources name for clipping, in pixels of a picture of that size
std::optional<T2DPolyDblCurve> ReadClippingPath(std::span<const BYTE> resources, CSize picture);

} // namespace TovixGDI
