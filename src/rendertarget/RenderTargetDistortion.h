#pragma once

#include "platform/geometry/Polygon.h"
#include "platform/objects/RefCount.h"

namespace TovixGDI {

// Bends what a render target draws while it is pushed
class RenderTargetDistortion : public Kernel::CRefCount {
public:
    virtual bool IsDistortFills() const      = 0;
    virtual bool IsDistortLineStyles() const = 0; // false: lines follow the bent path and keep their width

    virtual void DistortPolyPolygon(T2DPolyPolygon&, double accuracy) const = 0; // world units
};

} // namespace TovixGDI
