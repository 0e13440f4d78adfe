#pragma once

#include "platform/geometry/Polygon.h"
#include "platform/geometry/Transform.h"
#include "src/bitmaps/Bitmap.h"

namespace TovixGDI {

// Bends what a render target draws while it is pushed. Its own space is the world after the first transform
// that is pushed inside it, or the world as it stands while there is none.
class RenderTargetDistortion : public Kernel::CRefCount {
public:
    virtual bool IsDistortFills() const      = 0; // the pictures of DrawBitmap; a brush never bends
    virtual bool IsDistortLineStyles() const = 0; // false: lines follow the bent path and keep their width

    virtual void DistortPolyPolygon(T2DPolyPolygon&, double accuracy) const = 0; // world units

    // Polygons of another space, from which a transform leads into the distortion's own. Small letters come
    // in units much finer than those, and lose their strokes if they are rounded in between.
    virtual void DistortFrom(const T2DLtGeneral& toOwnSpace, T2DPolyPolygon& shape, double accuracy) const {
        shape.Transform(toOwnSpace);
        DistortPolyPolygon(shape, accuracy);
        shape.Transform(toOwnSpace.GetInverse());
    }

    // A picture that fills a world rectangle, bent, in device pixels; `device` becomes the rectangle that it
    // covers. `toOwnSpace` leads from the world into the distortion's space. What lies
    // outside the clip, if there is one, is not needed. Null: it cannot be done, or, if `device` has become
    // empty, nothing of it shows.
    virtual Kernel::CPtr<CBitmap> DistortBitmap(Kernel::CPtr<const CBitmap>, const CRect& /*world*/,
                                                const T2DLtGeneral& /*toOwnSpace*/,
                                                const T2DLtGeneral& /*worldToDevice*/, CRect& /*device*/,
                                                const CRect* /*clip*/) const {
        return nullptr;
    }

    // The same, but the result is upright in the world and lies exactly over `bent`, a world rectangle.
    // `toDevice` leads on from the distortion's space, and only tells how fine the result must be.
    virtual Kernel::CPtr<CBitmap> DistortBitmap(const CBitmap*, const CRect& /*world*/, const CRect& /*bent*/,
                                                const T2DLtGeneral& /*toDevice*/,
                                                const T2DLtGeneral& /*toOwnSpace*/, const CRect* /*clip*/,
                                                bool /*opaque*/, const T2DLtGeneral* /*extra*/) const {
        return nullptr;
    }

    // The bounds of a rectangle, bent. Both lie in the space to which the transform leads from the
    // distortion's own.
    virtual CRect GetDestBBox(const CRect& rect, const T2DLtGeneral&) const { return rect; }
    virtual CRect GetApproxDestBBox(const CRect& rect, const T2DLtGeneral& transform) const {
        return GetDestBBox(rect, transform);
    }

    // Of all that it can produce, in its own space; empty: it does not know.
    virtual CRect GetDestBBox() const { return {}; }

    // The pixels whose content it bends into these; none: it does not know.
    virtual std::optional<CRect> GetSourceArea(const CRect& /*device*/,
                                               const T2DLtGeneral& /*deviceToOwnSpace*/) const {
        return std::nullopt;
    }
};

} // namespace TovixGDI
