#include "src/colour/InterpolateProperty.h"

#include "platform/objects/PropertyHelpers.h"

namespace TovixGDI {

constexpr const char* key = "interpolate";

void PutInterpolateProperty(IClassProperty* node, const Kernel::CPtr<TCInterpolater>& interpolater) {
    CP_SaveObject(node, key, interpolater);
}

bool GetInterpolateProperty(IClassProperty* node, Kernel::CPtr<TCInterpolater>& interpolater) {
    return CP_LoadObject(node, key, interpolater);
}

} // namespace TovixGDI
