// A mesh that bends what is drawn under it, as render contexts see it.
#pragma once

#include "platform/geometry/Mesh.h"
#include "platform/geometry/Polygon.h"

namespace TovixGDI {

class CBitmap;

class CWarpMesh : public T2DMesh_Net {
public:
    // Are fills and transparencies bent as pictures, or only their outlines?
    bool GetWarpFill() const { return warpFill; }
    void SetWarpFill(bool warp) { warpFill = warp; }

    // True: the finished outline of a line is bent. False: its centre line is, and it keeps its width.
    bool GetWarpLine() const { return warpLine; }
    void SetWarpLine(bool warp) { warpLine = warp; }

    virtual CRect GetSrcBBox() const                = 0; // what the mesh covers, before bending
    virtual CRect GetDestBBox(bool normalise) const = 0; // the same, bent

    // Bends polygons in place, and adds points where lines must curve. Without counts the points are one
    // polygon. Accuracy: the logical size of a device pixel.
    virtual void ApplyTo(T2DArrayPoint*, std::vector<int>* counts, double accuracy) const = 0;

    // The picture that lies over sourceRect, bent, and where it lands. Null: nothing results.
    virtual Kernel::CPtr<CBitmap> ApplyTo(const CBitmap* source, const CRect& sourceRect, CRect& destRect,
                                          const T2DLtGeneral& toWarp, const T2DLtGeneral& toDevice,
                                          const CRect* clip, bool opaque,
                                          const T2DLtGeneral* extra) const = 0;

private:
    bool warpFill = false;
    bool warpLine = true;
};

} // namespace TovixGDI
