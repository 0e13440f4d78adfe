#pragma once

#include "src/fills/meshes/WarpMesh.h"
#include "src/rendertarget/RenderTargetDistortion.h"

namespace TovixGDI {

// A warp mesh for render targets and render trees. The mesh is shared, and must not change while something is
// drawn through it. Its source box lies in the distortion's own space, so to keep that the space in which the
// distortion is pushed, push an identity next. Without a mesh nothing is bent.
class WarpMeshDistortion : public RenderTargetDistortion {
public:
    explicit WarpMeshDistortion(Kernel::CPtr<const CWarpMesh> warp) : mesh(std::move(warp)) {}

    bool IsDistortFills() const override { return mesh && mesh->GetWarpFill(); }
    bool IsDistortLineStyles() const override { return mesh && mesh->GetWarpLine(); }

    void DistortPolyPolygon(T2DPolyPolygon& shape, double accuracy) const override {
        DistortFrom({}, shape, accuracy);
    }
    void DistortFrom(const T2DLtGeneral& toOwnSpace, T2DPolyPolygon&, double accuracy) const override;

    Kernel::CPtr<CBitmap> DistortBitmap(Kernel::CPtr<const CBitmap>, const CRect& world,
                                        const T2DLtGeneral& toOwnSpace, const T2DLtGeneral& worldToDevice,
                                        CRect& device, const CRect* clip) const override;
    Kernel::CPtr<CBitmap> DistortBitmap(const CBitmap*, const CRect& world, const CRect& bent,
                                        const T2DLtGeneral& toDevice, const T2DLtGeneral& toOwnSpace,
                                        const CRect* clip, bool opaque,
                                        const T2DLtGeneral* extra) const override;

    CRect GetDestBBox(const CRect&, const T2DLtGeneral&) const override;
    CRect GetDestBBox() const override;

    std::optional<CRect> GetSourceArea(const CRect&        device,
                                       const T2DLtGeneral& deviceToOwnSpace) const override;

private:
    Kernel::CPtr<const CWarpMesh> mesh;
};

} // namespace TovixGDI
