#pragma once

#include "platform/geometry/Polygon.h"
#include "platform/geometry/Transform.h"
#include "src/bitmaps/Bitmap.h"

namespace TovixGDI {

// Bends what a render target draws while it is pushed
class RenderTargetDistortion : public Kernel::CRefCount {
public:
    virtual bool IsDistortFills() const      = 0;
    virtual bool IsDistortLineStyles() const = 0; // false: lines follow the bent path and keep their width

    virtual void DistortPolyPolygon(T2DPolyPolygon&, double accuracy) const = 0; // world units

    // A picture that fills a world rectangle, bent, in device pixels; `device` becomes the rectangle that it
    // covers. `sincePush` is the product of the world transforms pushed after the distortion. What lies
    // outside the clip, if there is one, is not needed. Null: it cannot be done.
    virtual Kernel::CPtr<CBitmap> DistortBitmap(Kernel::CPtr<const CBitmap>, const CRect& /*world*/,
                                                const T2DLtGeneral& /*sincePush*/,
                                                const T2DLtGeneral& /*worldToDevice*/, CRect& /*device*/,
                                                const CRect* /*clip*/) const {
        return nullptr;
    }
};

} // namespace TovixGDI
