// Shapes and pictures under the mesh stack
#include "platform/base/Verify.h"
#include "platform/pixels/PixelServices.h"
#include "src/bitmaps/CMYKBitmap.h"
#include "src/bitmaps/MemoryBitmapAlpha.h"
#include "src/fills/FillSolid.h"
#include "src/fills/meshes/WarpMesh.h"
#include "src/fills/pictures/FillBitmap.h"
#include "src/render/RenderContext.h"
#include "src/render/Sessions.h"

namespace TovixGDI {
namespace {

bool IsPainted(const CFill* fill) { return fill && !fill->IsNone(); }
bool Varies(const CFill* fill) { return IsPainted(fill) && !fill->IsSolid(); }

// Edges count: the box of a level line has no area.
bool Touch(const CRect& a, const CRect& b) {
    return a.left <= b.right && b.left <= a.right && a.top <= b.bottom && b.top <= a.bottom;
}

// The picture of a picture fill, if it can be warped as it is
Kernel::CPtr<const CBitmap> GetTrueColourBitmap(const CFill* fill) {
    const auto* pictureFill = dynamic_cast<const CFillBitmap*>(fill);
    const auto  bitmap      = pictureFill ? pictureFill->GetBitmapForFill() : nullptr;
    return bitmap && bitmap->GetBitsPerPixel() >= 24 ? bitmap : nullptr;
}

bool PaintOpacities(CBitmap& bitmap, const CFill& transparency, const T2DLtGeneral& toPixels) {
    const auto plane = Kernel::MakePtr<CMemoryBitmap>();
    if (!plane->Create(bitmap.Width(), bitmap.Height(), 8, Kernel::ColourOrder::Bgr,
                       Kernel::BitmapOrigin::Top) ||
        !transparency.Draw_LPF(plane.get(), toPixels, nullptr))
        return false;
    return bitmap.IsCMYK() ? bitmap.SetAlpha(plane.get()) : Kernel::SetAlphaBits(bitmap, *plane);
}

// A device's fill and transparency over some of its pixels; null when they cannot be had
Kernel::CPtr<CBitmap> Paint(const CDevice& device, bool cmyk, const CRect& pixels,
                            const T2DLtGeneral& scale) {
    Kernel::CPtr<CBitmap> bitmap;
    if (cmyk)
        bitmap = Kernel::MakePtr<CCMYKBitmap>();
    else
        bitmap = Kernel::MakePtr<CMemoryBitmapAlpha>();
    const auto order = cmyk ? Kernel::ColourOrder::Cmyk : Kernel::ColourOrder::Bgr;
    if (!bitmap->Create(pixels.Width(), pixels.Height(), 32, order, Kernel::BitmapOrigin::Top))
        return nullptr;

    const T2DLtGeneral toPixels = scale + T2DLtTranslate(-double(pixels.left), -double(pixels.top));
    if (IsPainted(device.GetFill()) && !device.GetFill()->Draw_LPF(bitmap.get(), toPixels, nullptr))
        return nullptr;
    if (IsPainted(device.GetTransparency()) && !PaintOpacities(*bitmap, *device.GetTransparency(), toPixels))
        return nullptr;
    return bitmap;
}

} // namespace

// visit(mesh, toMesh, fromMesh) from the top of the stack down to the first entry that is no warp, while it
// answers true. toMesh: the world transforms that were pushed while the mesh was on top; fromMesh: the
// inverse of each of them, in the same order.
template <class Visitor>
void CRenderContext::ForEachWarpMesh(Visitor visit) const {
    auto world = GetWorldStack().begin();
    for (const MeshTransformPair& pair : GetMeshStack()) {
        const auto* mesh = dynamic_cast<const CWarpMesh*>(pair.mesh);
        if (!mesh)
            return;
        T2DLtGeneral toMesh, fromMesh;
        for (int i = 0; i < pair.transforms && world != GetWorldStack().end(); ++i, ++world) {
            toMesh += world->own;
            fromMesh += world->own.GetInverse();
        }
        if (!visit(*mesh, toMesh, fromMesh))
            return;
    }
}

void CRenderContext::ApplyMeshStack(T2DArrayPoint* points, CArray<int>* counts) const {
    if (!IsMeshApplied() || !TC_VERIFY(points))
        return;
    ForEachWarpMesh([&](const CWarpMesh& mesh, const T2DLtGeneral& toMesh, const T2DLtGeneral&) {
        points->Transform(toMesh);
        if (points->empty() || !Touch(points->GetBBox(), mesh.GetSrcBBox())) {
            points->clear();
            if (counts)
                *counts = {0};
            return false;
        }
        mesh.ApplyTo(points, counts, GetWarpAccuracy());
        points->Transform(toMesh.GetInverse());
        return true;
    });
}

Kernel::CPtr<CBitmap> CRenderContext::ApplyMeshStack(const CBitmap* bitmap, const CRect& source,
                                                     const CRect& target) {
    Kernel::CPtr<CBitmap> warped;
    if (!IsMeshApplied() || !TC_VERIFY(bitmap))
        return warped;
    ForEachWarpMesh([&](const CWarpMesh& mesh, const T2DLtGeneral& toMesh, const T2DLtGeneral& fromMesh) {
        if (!forceWarpFill && !mesh.GetWarpFill())
            return true;
        const CBitmap* current = warped ? warped.get() : bitmap;
        const bool     opaque  = !current->GetAlpha() && !current->HasAlphaChannel();
        CRect          landed  = target;
        warped = mesh.ApplyTo(current, source, landed, GetRasterTransform() + fromMesh, toMesh, nullptr,
                              opaque, nullptr);
        return warped != nullptr;
    });
    return warped;
}

double CRenderContext::GetWarpAccuracy() const { return GetInverseTransform().ApplyTo(1.0); }

bool CRenderContext::BitmapDrawRequiresWarping() const {
    if (!IsMeshApplied())
        return false;
    bool required = forceWarpFill;
    ForEachWarpMesh([&](const CWarpMesh& mesh, const T2DLtGeneral&, const T2DLtGeneral&) {
        required = required || mesh.GetWarpFill();
        return !required;
    });
    return required;
}

CRect CRenderContext::GetMeshStackTransformedArea(const CRect& area, bool warped, CPoint* offset) const {
    CRect result = area;
    if (area.IsRectEmpty())
        return result;
    ForEachWarpMesh([&](const CWarpMesh& mesh, const T2DLtGeneral&, const T2DLtGeneral& fromMesh) {
        const CRect other  = warped ? mesh.GetSrcBBox() : mesh.GetDestBBox(true);
        const CRect mapped = (GetCurrentTransform() + fromMesh).ApplyTo(other, false);
        result             = warped ? mesh.GetDestBBox(true) : mesh.GetSrcBBox();
        if (offset)
            *offset = CPoint() + (mapped.TopLeft() - result.TopLeft());
        return true;
    });
    return result;
}

T2DPolyPolygon CRenderContext::ProcessClipArea(const T2DArrayPoint* points, const CArray<int>* counts) {
    T2DPolyPolygon area = CRenderContextSurface::ProcessClipArea(points, counts);
    ApplyMeshStack(&area.points, &area.counts);
    return area;
}

void CRenderContext::ProcessWarpedPolyPolygon(const T2DArrayPoint& points, const CArray<int>& counts) {
    T2DPolyPolygon warped(points, counts);
    ApplyMeshStack(&warped.points, &warped.counts);
    if (warped.IsEmpty())
        return;

    CDevice& device = *GetDevice();
    if ((!Varies(device.GetFill()) && !Varies(device.GetTransparency())) || !BitmapDrawRequiresWarping()) {
        if (!device.PolyPolygon(warped.points, warped.counts))
            OnError(RcError::DrawingFailed);
        return;
    }

    const CRect        source = points.GetBBox();
    const T2DLtGeneral scale  = GetCurrentTransform().GetScale();
    const CRect        pixels = scale.ApplyTo(source, false);
    if (pixels.IsRectEmpty())
        return;

    if (const auto picture = GetTrueColourBitmap(device.GetFill());
        picture && !Varies(device.GetTransparency())) {
        const auto bent = ApplyMeshStack(picture.get(), source, warped.GetBBox());
        if (!bent)
            return;
        // The bent picture is upright on the device.
        const T2DLtGeneral rotation = GetCurrentTransform().GetRotation();
        warped.Transform(rotation);
        const CTransformSession upright(this, rotation.GetInverse());
        DrawWarpedBitmap(*bent, warped, device.GetTransparency());
        return;
    }

    const auto painted = Paint(device, IsCMYK(), pixels, scale);
    const auto bent    = painted ? ApplyMeshStack(painted.get(), source, warped.GetBBox()) : nullptr;
    if (bent)
        DrawWarpedBitmap(*bent, warped, nullptr);
    else
        OnError(RcError::DrawingFailed);
}

// A picture takes blend mode and transparency from the brush, but this one may stand for the pen's paint, and
// may have the transparency in it already.
void CRenderContext::DrawWarpedBitmap(const CBitmap& bitmap, const T2DPolyPolygon& shape,
                                      const CFill* transparency) {
    const auto noFill = Kernel::MakePtr<CFillNone>();
    if (const CFill* fill = GetDevice()->GetFill())
        noFill->SetBlendMode(fill->GetBlendMode());
    const CBrushSession brush(this, noFill.get(), transparency);
    DoDrawBitmapInPath(bitmap, shape.GetBBox(), shape.points, &shape.counts);
}

} // namespace TovixGDI
