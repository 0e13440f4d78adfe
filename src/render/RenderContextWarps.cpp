// Shapes and pictures under the mesh stack
#include "platform/base/Verify.h"
#include "platform/geometry/Fit.h"
#include "platform/raster/Plane.h"
#include "src/bitmaps/Bitmap.h"
#include "src/colour/ColourAttributes.h"
#include "src/colour/ColourChain.h"
#include "src/colour/DrawMode.h"
#include "src/colour/RegistrationColour.h"
#include "src/fills/FillSolid.h"
#include "src/fills/SpanMaps.h"
#include "src/fills/meshes/BentBorder.h"
#include "src/fills/meshes/FillDiscreteMesh.h"
#include "src/fills/meshes/WarpMesh.h"
#include "src/fills/pictures/FillBitmap.h"
#include "src/fills/pictures/PictureInks.h"
#include "src/pixelops/Lanes.h"
#include "src/pixelops/TransparencyAttributes.h"
#include "src/render/BorrowingSessions.h"
#include "src/render/RenderContext.h"
#include "src/strokes/BrushEdge.h"

#include <algorithm>
#include <optional>
#include <vector>

namespace TovixGDI {
namespace {

bool IsPainted(const CFill* fill) { return fill && !fill->IsNone(); }
bool Varies(const CFill* fill) { return IsPainted(fill) && !fill->IsSolid(); }

// The picture of a fill that shows just that picture, upright over the box
Kernel::CPtr<const CBitmap> GetPlainPicture(const CDevice& device, const CRect& box) {
    const auto* fill   = dynamic_cast<const CFillBitmap*>(device.GetFill());
    const auto  bitmap = fill ? fill->GetBitmapForFill() : nullptr;
    const auto* keys   = device.GetTransparencyAttributes();
    return bitmap && bitmap->GetBitsPerPixel() >= 24 && fill->ShowsPlainlyOver(box) &&
                   !(keys && keys->IsTransparent())
               ? bitmap
               : nullptr;
}

// A rectangle grown to whole pixels. Pictures over such rectangles are not blurred by a shift, and the same
// in every tile.
CRect GrowToPixels(const CRect& rect, const T2DLtGeneral& toPixels) {
    const T2DLtGeneral grid = GetUprightGrid(toPixels);
    if (rect.IsRectEmpty() || !grid.HasInverse())
        return rect;
    CRect grown = grid.GetInverse().ApplyToDRect(grid.ApplyToMaxRect(rect)).Round();
    grown.UnionRect(grown, rect);
    return grown;
}

// A fill's colours with the opacities of a transparency
class FadedSource : public SpanSource {
public:
    FadedSource(const SpanSource& fill, bool fillHasAlpha, const SpanSource* transparency)
        : colours(fill), hasAlpha(fillHasAlpha), opacities(transparency) {}

    void Generate(DWORD* out, BYTE* alpha, int x, int y, int count) const override {
        colours.Generate(out, alpha, x, y, count);
        ForEachPiece(out, alpha, x, count, [&](DWORD* words, BYTE* plane, int left, int n) {
            BYTE levels[spanPiece];
            if (opacities)
                opacities->Generate(nullptr, levels, left, y, n);
            for (int i = 0; i < n; ++i) {
                BYTE& level = plane ? plane[i] : reinterpret_cast<BYTE*>(words + i)[3];
                level       = BYTE(lanes::Div255((hasAlpha ? level : 255) * (opacities ? levels[i] : 255)));
            }
        });
    }

private:
    const SpanSource& colours;
    bool              hasAlpha;
    const SpanSource* opacities;
};

// A bent gradient, or a colour that fades, is a picture, in which no plate knows its colours again. So they
// pass the plate's mode before; null where nothing has to.
const CDrawMode* GetModeForStops(const CDevice& device, const CFill* fill) {
    const CDrawMode* const mode = device.GetDrawMode();
    return mode && fill && !dynamic_cast<const CFillBitmap*>(fill) ? mode->GetBlendingMode() : nullptr;
}

// A fill over a logical rectangle, before its colours are changed
FillDrawing DescribeFill(const CDevice& device, const CRect& rect, const CRect& shapeBox,
                         const T2DLtGeneral& toPixels) {
    const auto* const keys = device.GetTransparencyAttributes();
    return {.transform              = {CRect(CPoint(), CWarpMesh::GetPictureSize(rect, toPixels)), rect},
            .transparencyAttributes = keys && keys->IsTransparent() ? keys : nullptr,
            .smooth                 = device.GetSmoothDraw(),
            .filter                 = device.GetResampleFilter(),
            .shape                  = shapeBox};
}

// With its transparency; null when they cannot be had
Kernel::CPtr<CBitmap> Paint(const CFill* fill, const CFill* transparency, const FillDrawing& drawing,
                            SpanFormat format, CSize size) {
    const CRect area(CPoint(), size);
    const auto  colours = IsPainted(fill) ? fill->Prepare(drawing, format, area) : MakeBlankSource();
    const auto  opacities =
        IsPainted(transparency)
             ? transparency->Prepare(
                   {.transform = drawing.transform, .filter = drawing.filter, .shape = drawing.shape},
                   SpanFormat::Opacity, area)
             : nullptr;
    const auto map = CreateSpanMap(format, size, true);
    if (!map || !colours || (IsPainted(transparency) && !opacities))
        return nullptr;
    const FadedSource faded(*colours, colours->IsBlank() || fill->HasAlphaChannel(drawing), opacities.get());
    return DrawSpans(*map, faded, {format, area}) ? map : nullptr;
}

// A gradient as the device would draw it, in colours that are to be changed no more: its stops are, as where
// it is not bent.
Kernel::CPtr<CBitmap> PaintFinished(const CDevice& device, bool cmyk, const CRect& rect,
                                    const CRect& shapeBox, const T2DLtGeneral& toPixels) {
    const auto* const attributes = device.GetColourAttributes();
    FillDrawing       drawing    = DescribeFill(device, rect, shapeBox, toPixels);
    drawing.colourTransform      = device.GetColourTransform();
    drawing.recolour             = device.GetReColour();
    drawing.drawMode             = device.GetDrawMode() ? device.GetDrawMode()->GetBlendingMode() : nullptr;
    drawing.colourAttributes     = attributes && attributes->IsSet() ? attributes : nullptr;
    return Paint(device.GetFill(), device.GetTransparency(), drawing,
                 cmyk ? SpanFormat::Cmyk : SpanFormat::Bgra, CWarpMesh::GetPictureSize(rect, toPixels));
}

// What else the device does to colours is left for the drawing of the bent picture.
Kernel::CPtr<CBitmap> PaintUnfinished(const CDevice& device, const CFill* fill, bool cmyk, const CRect& rect,
                                      const CRect& shapeBox, const T2DLtGeneral& toPixels) {
    // Colours that the transform would convert once more when the picture is drawn cannot be made by it here.
    // Pictures keep theirs until then, since the brush may take their shades; but grey ones are black ink.
    const CGDIColourTransform* const managed     = device.GetColourTransform();
    const auto                       model       = cmyk ? COLOR_CMYK : COLOR_RGB;
    const auto* const                pictureFill = dynamic_cast<const CFillBitmap*>(fill);
    const auto                       picture     = pictureFill ? pictureFill->GetBitmapForFill() : nullptr;
    const bool                       again       = (picture && !IsGreyPicture(picture->GetSourceView())) ||
                       ColourChain(managed, model, model).IsManaged();
    const CDrawMode* const plate    = GetModeForStops(device, fill);
    const bool             light    = plate && plate->IsSpot(); // greys, which the registration colour prints
    const CColour* const   recolour = plate ? device.GetReColour() : nullptr;
    const auto             isOfInks = [&] {
        return (picture && pictureFill->ShowsInks()) ||
               (recolour ? recolour->IsCMYKPreferred() : fill->IsCMYKPreferred());
    };
    const bool inks = !light && (again && fill ? isOfInks() : cmyk);

    FillDrawing drawing     = DescribeFill(device, rect, shapeBox, toPixels);
    drawing.colourTransform = again ? nullptr : managed;
    drawing.recolour        = recolour;
    drawing.drawMode        = plate;
    if (plate)
        drawing.colourAttributes = device.GetColourAttributes();
    return Paint(fill, device.GetTransparency(), drawing, inks ? SpanFormat::Cmyk : SpanFormat::Bgra,
                 CWarpMesh::GetPictureSize(rect, toPixels));
}

// For a fill whose colours are made first, and then changed by the context. What the context changes replaces
// the fill's own changes, and brightness comes before recolouring: under a brightness, a fill's own
// recolouring is the context's while this lives.
class FillInSteps : Session {
public:
    FillInSteps(CRenderContextStack& context, const CFill* fill)
        : recolour(&context, fill && context.CurrentColourAttributes() && !context.CurrentReColour()
                                 ? fill->GetReColour()
                                 : nullptr),
          first(fill) {
        if (!fill || (!context.CurrentReColour() && !context.CurrentColourAttributes()))
            return;
        plain = fill->CloneWithAdjustments();
        if (context.CurrentReColour())
            plain->SetReColour(nullptr);
        if (context.CurrentColourAttributes())
            plain->SetColourAttributes(nullptr);
        first = plain.get();
    }

    const CFill* GetFirst() const { return first; }

private:
    BorrowingSession<CColour, &CRenderContextStack::PushReColour, &CRenderContextStack::PopReColour> recolour;
    Kernel::CPtr<CFill>                                                                              plain;
    const CFill*                                                                                     first;
};

// For a picture that has its shade and adjustments in it
class UnadjustedSession : Session {
public:
    explicit UnadjustedSession(CRenderContextStack& context) : context(context) {
        context.PushShade(0);
        context.PushImageAdjustments(nullptr);
    }

    ~UnadjustedSession() {
        context.PopImageAdjustments();
        context.PopShade();
    }

private:
    CRenderContextStack& context;
};

// For a fill whose colours the page does not change
class UnchangedSession : Session {
public:
    explicit UnchangedSession(CRenderContextStack& context) : context(context) {
        context.PushReColour(nullptr);
        context.PushColourAttributes(nullptr);
    }

    ~UnchangedSession() {
        context.PopColourAttributes();
        context.PopReColour();
    }

private:
    CRenderContextStack& context;
};

// For a picture whose colours are to stay as they are
class FinishedSession : Session {
public:
    FinishedSession(CRenderContextStack& context, CDevice& device)
        : unchanged(context), device(device), managed(device.GetState().colourTransform) {
        device.SetColourTransform(nullptr);
    }

    ~FinishedSession() { device.SetColourTransform(managed.get()); }

private:
    const UnchangedSession                        unchanged;
    CDevice&                                      device;
    const Kernel::CPtr<const CGDIColourTransform> managed;
};

} // namespace

// visit(mesh, toMesh) from the top of the stack down to the first entry that is no warp, while it answers
// true. toMesh: all the world transforms that were pushed since the mesh.
template <class Visitor>
void CRenderContext::ForEachWarpMesh(Visitor visit) const {
    auto         world = GetWorldStack().begin();
    T2DLtGeneral toMesh;
    for (const MeshTransformPair& pair : GetMeshStack()) {
        const auto* mesh = dynamic_cast<const CWarpMesh*>(pair.mesh);
        if (!mesh)
            return;
        for (int i = 0; i < pair.transforms && world != GetWorldStack().end(); ++i, ++world)
            toMesh += world->own;
        if (!visit(*mesh, toMesh))
            return;
    }
}

// The way of a picture through one mesh
struct CRenderContext::PictureWarp {
    const CWarpMesh* mesh;
    T2DLtGeneral     toMesh;
    CRect            from, to; // what is needed of the picture before and after
};

// The innermost first. Each is cut to what the one before brings, and to what the one after needs.
std::vector<CRenderContext::PictureWarp> CRenderContext::PlanPictureWarps(CRect source, CRect target) const {
    std::vector<PictureWarp> warps;
    const auto               bend = [](const CRect& area, const CWarpMesh& mesh, const T2DLtGeneral& toMesh) {
        CRect     bent = mesh.GetDestBBox(area, toMesh.GetInverse());
        const int slack = std::max(bent.Width(), bent.Height()) / 8; // those bounds go by few points
        bent.InflateRect(slack, slack);
        return bent;
    };
    ForEachWarpMesh([&](const CWarpMesh& mesh, const T2DLtGeneral& toMesh) {
        if (!forceWarpFill && !mesh.GetWarpFill()) { // the shape moves, and its fill stays
            source.UnionRect(source, bend(source, mesh, toMesh));
            return true;
        }
        if (!warps.empty())
            source = bend(source, *warps.back().mesh, warps.back().toMesh);
        warps.push_back({&mesh, toMesh, source, {}});
        return true;
    });
    for (auto warp = warps.rbegin(); warp != warps.rend(); ++warp) {
        warp->to = target;
        target =
            Intersection(warp->from, warp->mesh->GetSourceArea(target, warp->toMesh, GetRasterTransform()));
        warp->from = target = GrowToPixels(target, GetRasterTransform());
    }
    return warps;
}

void CRenderContext::ApplyMeshStack(T2DArrayPoint* points, CArray<int>* counts) const {
    BendPath(points, counts, GetWarpAccuracy());
}

void CRenderContext::BendPath(T2DArrayPoint* points, CArray<int>* counts, double accuracy) const {
    if (!IsMeshApplied() || !TC_VERIFY(points))
        return;
    ForEachWarpMesh([&](const CWarpMesh& mesh, const T2DLtGeneral& toMesh) {
        if (!mesh.Reaches(*points, toMesh)) {
            points->clear();
            if (counts)
                *counts = {0};
            return false;
        }
        // In our units, which may be finer than those of the mesh
        mesh.ApplyTo(points, counts, std::min(accuracy, toMesh.ApplyTo(accuracy)), toMesh);
        return true;
    });
    if (accuracy > 0)
        T2DGeometry::Thin(points, counts, GetRasterTransform().GetInverse().ApplyTo(1.0 / 128));
}

Kernel::CPtr<CBitmap> CRenderContext::ApplyMeshStack(const CBitmap* bitmap, const CRect& source,
                                                     const CRect& target) {
    if (!IsMeshApplied() || !TC_VERIFY(bitmap))
        return nullptr;
    CRect upright = source;
    upright.NormalizeRect();
    return WarpPicture(*bitmap, source, PlanPictureWarps(upright, target));
}

Kernel::CPtr<CBitmap> CRenderContext::WarpPicture(const CBitmap& bitmap, CRect rect,
                                                  const std::vector<PictureWarp>& warps) const {
    Kernel::CPtr<CBitmap> warped;
    for (const PictureWarp& warp : warps) {
        warped = warp.mesh->ApplyToRect(warped ? warped.get() : &bitmap, std::exchange(rect, warp.to),
                                        warp.to, warp.toMesh, GetRasterTransform());
        if (!warped)
            break;
    }
    return warped;
}

double CRenderContext::GetWarpAccuracy() const { return GetInverseTransform().ApplyTo(1.0); }

bool CRenderContext::DoAllWarpsBendFills() const {
    bool all = true;
    ForEachWarpMesh([&](const CWarpMesh& mesh, const T2DLtGeneral&) {
        return all = forceWarpFill || mesh.GetWarpFill();
    });
    return all;
}

bool CRenderContext::BitmapDrawRequiresWarping() const {
    if (!IsMeshApplied())
        return false;
    bool required = forceWarpFill;
    ForEachWarpMesh([&](const CWarpMesh& mesh, const T2DLtGeneral&) {
        required = required || mesh.GetWarpFill();
        return !required;
    });
    return required;
}

CRect CRenderContext::GetMeshStackTransformedArea(const CRect& area, bool warped, CPoint* offset) const {
    CRect result = area;
    if (area.IsRectEmpty())
        return result;
    ForEachWarpMesh([&](const CWarpMesh& mesh, const T2DLtGeneral& toMesh) {
        const CRect other  = warped ? mesh.GetSrcBBox() : mesh.GetDestBBox(true);
        const CRect mapped = (toMesh.GetInverse() + GetCurrentTransform()).ApplyTo(other, false);
        result             = warped ? mesh.GetDestBBox(true) : mesh.GetSrcBBox();
        if (offset)
            *offset = CPoint() + (mapped.TopLeft() - result.TopLeft());
        return true;
    });
    return result;
}

T2DPolyPolygon CRenderContext::ProcessClipArea(const T2DArrayPoint* points, const CArray<int>* counts) {
    T2DPolyPolygon area = CRenderContextSurface::ProcessClipArea(points, counts);
    if (!IsMeshApplied())
        return area;
    area = T2DPolyPolygon(area.points, area.counts, true);
    ApplyMeshStack(&area.points, &area.counts);
    return area;
}

// A shape's fill on its way through the warps, as a picture
class CRenderContext::FillWarp {
public:
    FillWarp(const CRenderContext& owner, const CRect& box, const T2DPolyPolygon& warped)
        : context(owner), source(box), target(warped.GetBBox()) {
        // Ink beyond the mesh has the colours of the fill's border, and so has a shape where a mesh that
        // leaves fills as they are has moved it out of one that another has bent. But a mesh gradient ends
        // where it ends.
        const CDevice& device = *context.GetDevice();
        spreads = !dynamic_cast<const CFillDiscreteMesh*>(device.GetFill()) && !context.DoAllWarpsBendFills();
        if (BrushEdge edge(device.GetEdge() ? device.GetEdge()->GetLineStyle() : nullptr);
            edge && !edge.EatsIn()) {
            edge.Follow(warped.points, warped.counts);
            target.UnionRect(target, edge.GetBounds());
            const int reach =
                ToInt(2 * device.GetEdge()->GetLineStyle()->GetWidth()); // the warp may squeeze it
            source.InflateRect(reach, reach);
            spreads = true;
        }
        if (const CRect clip = device.GetDeviceClipRect(); !clip.IsRectEmpty())
            target = Intersection(target, context.GetInverseTransform().ApplyToMaxRect(clip));
        target = GrowToPixels(target, context.GetRasterTransform());
    }

    // A picture that lies over `whole` is bent as it is; any other fill is painted over GetSource().
    void Plan(const std::optional<CRect>& whole) {
        picture = whole;
        warps   = context.PlanPictureWarps(source, target);
        if (spreads)
            opaque = CreateSpanMap(SpanFormat::Opacity, {1, 1}, false);
        const auto grid = GetUprightGrid(context.GetRasterTransform());
        if (!opaque || !grid.HasInverse())
            return;
        const CRect shown  = target;
        const auto  planOn = [&](const CRect& pixels) {
            target.UnionRect(shown, grid.GetInverse().ApplyToDRect(pixels).Round());
            warps = context.PlanPictureWarps(source, target);
        };
        planOn(WithBorder(grid.ApplyToMaxRect(shown), [&](const CRect& pixels) {
            planOn(pixels);
            const auto reached = BendAlone(*opaque);
            return reached ? SpreadBorder(*reached, *reached) : -1;
        }));
    }

    // Null: that failed.
    Kernel::CPtr<CBitmap> Bend(const CBitmap& fill) const {
        const auto bent = BendAlone(fill), reached = bent && opaque ? BendAlone(*opaque) : nullptr;
        if (reached)
            SpreadBorder(*bent, *reached);
        return bent;
    }

    const CRect& GetTarget() const { return target; }
    CRect        GetSource() const { return warps.empty() ? CRect() : warps.front().from; }

private:
    Kernel::CPtr<CBitmap> BendAlone(const CBitmap& fill) const {
        const CRect from = GetSource();
        return from.IsRectEmpty() ? nullptr : context.WarpPicture(fill, picture.value_or(from), warps);
    }

    const CRenderContext&    context;
    CRect                    source, target;
    bool                     spreads;
    std::optional<CRect>     picture;
    std::vector<PictureWarp> warps;
    Kernel::CPtr<CBitmap>    opaque; // none: the border does not spread
};

void CRenderContext::ProcessWarpedPolyPolygon(const T2DArrayPoint& points, const CArray<int>& counts) {
    T2DPolyPolygon warped(points, counts, true);
    ApplyMeshStack(&warped.points, &warped.counts);
    if (warped.IsEmpty())
        return;

    CDevice& device = *GetDevice();
    if ((!Varies(device.GetFill()) && !Varies(device.GetTransparency())) || !BitmapDrawRequiresWarping()) {
        if (!device.PolyPolygon(warped.points, warped.counts))
            OnError(RcError::DrawingFailed);
        return;
    }

    const CRect box = points.GetBBox();
    FillWarp    warp(*this, box, warped);
    if (warp.GetTarget().IsRectEmpty())
        return;
    const auto picture = Varies(device.GetTransparency()) ? nullptr : GetPlainPicture(device, box);
    warp.Plan(picture ? std::optional(box) : std::nullopt);
    if (warp.GetSource().IsRectEmpty())
        return;
    if (!picture)
        DrawWarpedFill(warp, box, warped);
    else if (const auto bent = warp.Bend(*picture))
        DrawWarpedBitmap(*bent, warp.GetTarget(), warped, device.GetTransparency());
}

void CRenderContext::DrawWarpedFill(const FillWarp& warp, const CRect& box, const T2DPolyPolygon& warped) {
    CDevice&   device = *GetDevice();
    const auto draw   = [&](const Kernel::CPtr<CBitmap>& painted) {
        if (const auto bent = painted ? warp.Bend(*painted) : nullptr)
            DrawWarpedBitmap(*bent, warp.GetTarget(), warped, nullptr);
        else
            OnError(RcError::DrawingFailed);
    };
    const bool  inks = IsCMYK() || device.IsCMYK(); // as the plate that an RGB page shows
    const CRect from = warp.GetSource();
    if (!IsPlate(device.GetDrawMode()) && !dynamic_cast<const CFillBitmap*>(device.GetFill())) {
        const auto            painted = PaintFinished(device, inks, from, box, GetRasterTransform());
        const FinishedSession asItIs(*this, device);
        draw(painted);
        return;
    }

    std::optional<UnchangedSession> ofMesh;
    if (dynamic_cast<const CFillDiscreteMesh*>(device.GetFill()))
        ofMesh.emplace(*this);
    const FillInSteps steps(*this, device.GetFill());
    const auto painted = PaintUnfinished(device, steps.GetFirst(), inks, from, box, GetRasterTransform());

    std::optional<UnchangedSession>  asPainted;
    static const CRegistrationColour onThisPlate;
    const CDrawMode* const           plate = GetModeForStops(device, steps.GetFirst());
    if (plate)
        asPainted.emplace(*this);
    const BorrowingSession<CColour, &CRenderContextStack::PushReColour, &CRenderContextStack::PopReColour>
        inItsInk(this, plate && plate->IsSpot() ? &onThisPlate : nullptr);
    draw(painted);
}

// A picture takes blend mode and transparency from the brush, but this one may stand for the pen's paint, and
// may have the transparency in it already.
void CRenderContext::DrawWarpedBitmap(const CBitmap& bitmap, const CRect& rect, const T2DPolyPolygon& shape,
                                      const CFill* transparency) {
    const CFill* const fill   = GetDevice()->GetFill();
    const auto         noFill = Kernel::MakePtr<CFillNone>();
    if (fill)
        noFill->SetBlendMode(fill->GetBlendMode());

    // A picture fill that is neither the brush's nor the pen's stands for a picture, which the brush may
    // recolour.
    const CFill* const ofBrush = CurrentBrush()->GetFill();
    const auto* const  frame   = dynamic_cast<const CFillBitmap*>(ofBrush);
    const bool recoloured = GetRCFlag(RC_Flags::RecolourBitmaps) && dynamic_cast<const CFillBitmap*>(fill) &&
                            fill != ofBrush && !(CurrentPen() && fill == CurrentPen()->GetFill()) &&
                            !(frame && frame->IsFramedBitmap());
    const CBrushSession     brush(this, recoloured ? ofBrush : noFill.get(), transparency);
    const UnadjustedSession unadjusted(*this);
    DoDrawBitmapInPath(bitmap, rect, shape.points, &shape.counts);
}

} // namespace TovixGDI
