#pragma once

#include "platform/common/Interpolater.h"

namespace TovixGDI {

// The child "interpolate" of every stored tween. Reading leaves the pointer alone when it answers false.
void PutInterpolateProperty(IClassProperty*, const Kernel::CPtr<TCInterpolater>&);
bool GetInterpolateProperty(IClassProperty*, Kernel::CPtr<TCInterpolater>&);

} // namespace TovixGDI
