/*
 * Passes shapes, bitmaps and boxes on to the warp mesh. Each method also settles what holds
 * without a mesh: shapes and given boxes come back as they were, while bitmaps come back null.
 */
#include "src/rendertarget/WarpMeshDistortion.h"

#include "platform/geometry/Fit.h"

namespace TovixGDI {

void WarpMeshDistortion::DistortFrom(const T2DLtGeneral& toOwnSpace, T2DPolyPolygon& polygons,
                                     double accuracy) const {
    if (!mesh)
        return;
    // What the mesh does not reach is emptied, not left unbent, so a caller has to expect a shape
    // without points.
    if (!mesh->Reaches(polygons.points, toOwnSpace)) {
        polygons.RemoveAll();
        return;
    }
    mesh->ApplyTo(&polygons.points, &polygons.counts, accuracy, toOwnSpace);
    // The thinning gets a quarter of the accuracy given to the bending: 0.1 for 0.4.
    T2DGeometry::Thin(&polygons.points, &polygons.counts, accuracy / 4);
}

Kernel::CPtr<CBitmap> WarpMeshDistortion::DistortBitmap(Kernel::CPtr<const CBitmap> picture,
                                                        const CRect& world, const T2DLtGeneral& toOwnSpace,
                                                        const T2DLtGeneral& worldToDevice, CRect& device,
                                                        const CRect* clip) const {
    // Without a mesh `device` stays as it was, and the null does not stand for the unbent picture.
    return mesh ? mesh->ApplyToBmp(std::move(picture), world, toOwnSpace, worldToDevice, device, clip)
                : nullptr;
}

Kernel::CPtr<CBitmap> WarpMeshDistortion::DistortBitmap(const CBitmap* picture, const CRect& world,
                                                        const CRect& bent, const T2DLtGeneral& toDevice,
                                                        const T2DLtGeneral& toOwnSpace, const CRect* clip,
                                                        bool opaque, const T2DLtGeneral* extra) const {
    // The mesh works on a box of its own, so `bent` stays as the caller gave it.
    CRect copy = bent;
    return mesh ? mesh->ApplyTo(picture, world, copy, toDevice, toOwnSpace, clip, opaque, extra) : nullptr;
}

CRect WarpMeshDistortion::GetDestBBox(const CRect& rect, const T2DLtGeneral& transform) const {
    return mesh ? mesh->GetDestBBox(rect, transform) : rect;
}

// With no mesh there is no box to start from, hence the empty one.
CRect WarpMeshDistortion::GetDestBBox() const { return mesh ? mesh->GetDestBBox(true) : CRect(); }

std::optional<CRect> WarpMeshDistortion::GetSourceArea(const CRect&        device,
                                                       const T2DLtGeneral& toOwnSpace) const {
    return mesh ? mesh->GetSourceArea(device, toOwnSpace, {}) : device;
}

} // namespace TovixGDI
