// A net that can be scanned into a bitmap. It has no values of its own: derived classes give each junction up
// to five channels, which are mixed over the patches.
#pragma once

#include "platform/geometry/Mesh.h"
#include "platform/objects/FieldsFwd.h"

#include <concepts>

namespace Kernel {
class CBaseBitmap;
}

namespace TovixGDI {

// With channels, any other number draws nothing.
enum Render_Interpolator : int {
    Interpolator_Bilinear       = 0,
    Interpolator_Bicubic        = 1, // of the sixteen junctions around a patch
    Interpolator_BicubicCorners = 2, // of its four corners; the extrapolator makes up the others
    Interpolator_Texture        = 3  // for warps
};

// What the bicubic interpolators take for a neighbour that is missing
enum Render_Extrapolator : int {
    Extrapolator_Repeat    = 0,
    Extrapolator_Linear    = 1,
    Extrapolator_Quadratic = 2,
    Extrapolator_Mirror    = 3,
    Extrapolator_Zero      = 4,
    Extrapolator_Mean      = 5
};

class CBitmapMesh : public T2DMesh_Net {
    TOVIX_CLASS(CBitmapMesh)
public:
    static constexpr int s_nSchema = 1;

    CBitmapMesh() = default;
    CBitmapMesh(const CBitmapMesh&);

    // Through any base, as much is taken as the two classes have in common.
    virtual CBitmapMesh&      operator=(const CBitmapMesh&);
    CBitmapMesh&              operator=(const T2DMesh_Net&) override;
    Kernel::CPtr<T2DMesh_Net> Clone() const override;
    virtual bool              operator==(const CBitmapMesh&) const;
    bool                      operator!=(const CBitmapMesh& other) const { return !(*this == other); }

    // Draws the net with its unit square over the rectangle, then through the transform, within the bitmap's
    // clip rectangle. Pixels outside the patches stay as they are. One thread at a time may scan one mesh.
    void Scan(Kernel::CBaseBitmap&, const CRect&, const T2DLtBase* = nullptr) const;

    int                        GetQuality() const { return quality; } // 0 coarse to 10 fine
    void                       SetQuality(int value) { quality = value; }
    Render_Interpolator        GetInterpolator() const { return interpolator; }
    void                       SetInterpolator(Render_Interpolator value) { interpolator = value; }
    Render_Extrapolator        GetExtrapolator() const { return extrapolator; }
    void                       SetExtrapolator(Render_Extrapolator value) { extrapolator = value; }
    const Kernel::CBaseBitmap* GetSrcBitmap() const { return sourceBitmap; }
    void                       SetSrcBitmap(const Kernel::CBaseBitmap* borrowed) { sourceBitmap = borrowed; }

    virtual DWORD GetClearValue() const { return 0xFF0077; }

    // Red, green, blue and alpha; after a scan into inks: black, yellow, magenta, cyan and alpha
    virtual int GetSamplesDimension() const { return 0; }

    void Serialize(CArchive&) override;
    bool GetProperties(IClassProperty*) const override;
    bool SetProperties(IClassProperty*) override;

protected:
    bool IsCmyk() const { return cmyk; } // the bitmap of the last Scan

    bool IsEqualButForValues(const CBitmapMesh&) const;

    // Not when a side of the unit square comes out shorter than a pixel
    static bool IsWorthScanning(const T2DMatrix3x3& toPixels);

    virtual void ScanAdaptive(Kernel::CBaseBitmap&, const T2DMatrix3x3& toPixels) const;
    virtual void OnStartPatch(T2DMesh_Node*, Mesh_Direction, const T2DMatrix3x3&) const {
    } // of those that may show

private:
    static const TovixFields::List<CBitmapMesh>& Fields();

    Render_Interpolator        interpolator = Interpolator_BicubicCorners;
    Render_Extrapolator        extrapolator = Extrapolator_Mirror;
    int                        quality      = 10;
    mutable bool               cmyk         = false;
    const Kernel::CBaseBitmap* sourceBitmap = nullptr;
};

// For hosts. Throws at an object of another class. The mesh lasts as long as the archive, unless it is held.
template <std::derived_from<CArchive> Archive, std::derived_from<CBitmapMesh> Kind>
Archive& operator>>(Archive& archive, Kind*& mesh) {
    mesh = dynamic_cast<Kind*>(archive.ReadObject(Kind::GetThisClass()));
    return archive;
}

} // namespace TovixGDI
