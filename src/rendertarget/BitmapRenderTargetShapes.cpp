// Filling and outlining
#include "platform/base/Verify.h"
#include "platform/geometry/Clip.h"
#include "platform/geometry/Counts.h"
#include "platform/geometry/Scratch.h"
#include "src/attributes/Brush.h"
#include "src/attributes/FineLine.h"
#include "src/attributes/Pen.h"
#include "src/colour/DrawMode.h"
#include "src/colour/GDIColourTransform.h"
#include "src/fills/NeutralFill.h"
#include "src/fills/Transparency.h"
#include "src/lines/DrawingLineVisitor.h"
#include "src/lines/LineStyleChain.h"
#include "src/render/DrawingSessions.h"
#include "src/rendertarget/BitmapRenderTarget.h"
#include "src/rendertarget/DrawingLineRendererRT.h"
#include "src/rendertarget/Replaced.h"
#include "src/rendertarget/SpanConvMask8.h"
#include "src/strokes/BrushEdge.h"
#include "src/strokes/LineStyleStroke.h"

namespace TovixGDI {
namespace {

// How far from its path a pen can paint. Nothing: what it paints here depends on the path elsewhere.
std::optional<double> GetReach(const CGDIPen* pen) {
    if (!pen || pen->IsNone())
        return 0;
    const CLineStyle& style = *pen->GetLineStyle();
    if (!style.IsSolid() || pen->HasLineEnds() || style.HasValidPressureProfile() || style.GetTaper() ||
        style.GetOffset() != 0)
        return std::nullopt;
    return style.GetReach();
}

bool HasPicture(const CGDIBrush& brush) {
    const auto isPicture = [](const CFill* fill) { return fill && fill->GetFillType() == Fill::Bitmap; };
    return isPicture(brush.GetFill()) || isPicture(brush.GetTransparency());
}

template <class Curve, class Points>
void Expand(const Curve& curve, Points& out, double flatness, double width, const CRect* limit) {
    constexpr double finest = 0.001;
    if (flatness > finest)
        curve.ExpandToDevice(&out, flatness, width, limit && !limit->IsRectEmpty() ? limit : nullptr);
    else
        curve.ExpandToDevice(&out, 1, width, nullptr);
}

} // namespace

// ---- Filling

RenderTargetRasterizer& BitmapRenderTarget::ResetRenderer(Fill::BlendMode given) {
    const Fill::BlendMode mode = GetBlendModeThrough(drawMode, given);
    ArrangeSoftClips(mode);
    NotePixelsChange();
    RenderTargetRasterizer& renderer = GetCurrentRenderer();
    renderer.Reset(
        mode,
        {effectiveClipRect, clips.GetDisjointRects(), clips.GetCoverage(effectiveClipRect, softClipsAside)},
        multithreaded);
    renderer.GetRasterizer().SetFill(GetFillRule(GetPolygonFillMode()));
    renderer.SetGamma(GetIntensityGamma());
    return renderer;
}

RenderTargetRasterizer& BitmapRenderTarget::ResetRenderer(Fill::BlendMode mode, const BrushEdge& edge) {
    RenderTargetRasterizer& renderer = ResetRenderer(mode);
    if (edge.EatsIn()) // or specks of the outline stay beside the ink
        renderer.GetRasterizer().SetThreshold(edge.GetThreshold());
    else if (edge)
        renderer.SetGamma(0);
    return renderer;
}

void BitmapRenderTarget::GetFillBBox(RenderTargetRasterizer& renderer, CRect& pixels) const {
    pixels = Intersection(renderer.GetFillBBox(), effectiveClipRect);
}

FillSpanRequest BitmapRenderTarget::GetFillRequest(const CRect& area) const {
    const bool inks   = pixelFormat == BitmapRenderPixelFormat::Cmyka;
    const bool ofSpot = drawMode && drawMode->IsSpot(); // the greys of such a plate pass no profile
    const auto blends = std::ranges::find_if(groups.rbegin(), groups.rend(), [](const auto& group) {
        return group.options.blendMode != Fill::Normal;
    });
    return {.format          = inks ? SpanFormat::Cmyk : SpanFormat::Rgba,
            .transform       = GetCurrentTransform(),
            .area            = area,
            .colourTransform = ofSpot ? nullptr : ForSurface(GetColourTransform(), inks),
            .drawMode        = drawMode,
            .blendMode       = blends != groups.rend() ? blends->options.blendMode : modeOfOthers};
}

SpanPaint BitmapRenderTarget::MakePaint(const CGDIBrush& brush, const CRect& area,
                                        const T2DDblRect& shape) const {
    FillSpanRequest request = GetFillRequest(area);
    if (brush.GetBlendMode() != Fill::Normal)
        request.blendMode = brush.GetBlendMode();
    const BurntPaper paper =
        modeOfOthers == Fill::Normal ? BurntPaper::TurnsBlack : BurntPaper::DependsOnReader;
    const auto           neutral = request.format == SpanFormat::Cmyk
                                       ? MakeNeutralInInks(*brush.GetFill(), request.blendMode, paper)
                                       : nullptr;
    const CFill* const   fill    = neutral ? neutral.get() : brush.GetFill();
    const CColour* const colour  = fill->IsSolid() ? fill->GetLastColour() : nullptr;
    request.shape                = shape;
    if (colour && drawMode &&
        !(drawsText ? drawMode->CanDrawText(*colour) : drawMode->CanDrawColour(*colour)))
        return {};

    SpanPaint paint =
        colour ? SpanPaint(GetSpanColour(*colour, request.format, request.colourTransform, request.drawMode))
               : SpanPaint(CreateFillSpanConverter(fill, request));
    AddTransparency(paint, brush.GetTransparency(), area, shape);
    return paint;
}

void BitmapRenderTarget::AddTransparency(SpanPaint& paint, const CFill* transparency, const CRect& area,
                                         const T2DDblRect& shape, bool smooth) const {
    if (!transparency || transparency->IsNone() || paint.IsEmpty())
        return;
    if (const auto* const flat = dynamic_cast<const CTransparencyFlat*>(transparency))
        return paint.AddOpacity(flat->GetLevel());
    FillSpanRequest request = GetFillRequest(area);
    request.format          = SpanFormat::Opacity;
    request.colourTransform = nullptr; // for levels are no colours
    request.drawMode        = nullptr;
    request.smooth          = smooth;
    request.shape           = shape;
    paint.AddOpacity(CreateFillSpanConverter(transparency, request));
}

void BitmapRenderTarget::OutputDevicePolyPolygon(const T2DArrayPoint& points, const CArray<int>& counts,
                                                 const CGDIBrush* brush) {
    FillPolygons(points, counts, brush, GetCurrentTransform());
}

void BitmapRenderTarget::FillPolygons(const T2DArrayPoint& points, const CArray<int>& counts,
                                      const CGDIBrush* brush, const T2DLtGeneral& toDevice) {
    if (HasSupressedBrush() || !brush || brush->IsNone() || !TC_VERIFY(CountsFit(points, counts)))
        return;
    BrushEdge               edge(brush->GetEdge());
    RenderTargetRasterizer& renderer = ResetRenderer(brush->GetBlendMode(), edge);
    T2DDblRect              box;
    if (HasDistortions()) {
        T2DPolyPolygon bent(points, counts, true);
        DistortPolyPolygon(bent);
        edge.Follow(bent.points, bent.counts);
        renderer.GetRasterizer().Add(bent, toDevice);
        box = bent.GetBBox();
    } else {
        edge.Follow(points, counts);
        const CPoint* ring = points.data();
        for (const int count : counts)
            renderer.GetRasterizer().Add(std::exchange(ring, ring + count), count, toDevice);
        if (HasPicture(*brush))
            box = points.GetBBox();
    }

    if (const CRect area = renderer.GetFillBBox(); !area.IsRectEmpty()) {
        const T2DLtGeneral toFill = toDevice + GetCurrentInverseTransform();
        SpanPaint          paint  = MakePaint(*brush, area, box.IsEmpty() ? box : toFill.ApplyToDRect(box));
        AddInnerBrushEdgeSpanConverter(paint, edge, area);
        AddBlendTexture(paint, GetViewTransform(), area);
        renderer.Render(paint);
    }
    OutputOuterBrushEdge(edge, brush);
}

// ---- Edges

void BitmapRenderTarget::AddInnerBrushEdgeSpanConverter(SpanPaint& paint, const BrushEdge& edge,
                                                        const CRect& area) const {
    if (!edge.EatsIn() || paint.IsEmpty())
        return;
    const Plane left(area);
    for (int y = area.top; y < area.bottom; ++y)
        std::fill_n(left.At(area.left, y), area.Width(), 255);
    edge.Apply(left, GetCurrentTransform(), false);
    paint.AddOpacity(std::make_unique<SpanConvMask8>(left.view, area.TopLeft()));
}

void BitmapRenderTarget::OutputOuterBrushEdge(const BrushEdge& edge, const CGDIBrush* brush) {
    if (!edge || edge.EatsIn())
        return;
    if (const LineBitmap painted = edge.Paint(GetCurrentTransform(), effectiveClipRect))
        OutputDeviceBitmap(painted.bitmap.get(), painted.rect, brush, true);
}

// ---- Polygons

const CLineStyle* BitmapRenderTarget::GetLineStyle(const CGDIPen* pen) {
    return pen ? pen->GetLineStyle() : nullptr;
}

bool BitmapRenderTarget::IsDrawFirstPen(const CGDIPen* pen) {
    return pen && !pen->IsNone() && pen->IsDrawnBeforeFill();
}

bool BitmapRenderTarget::DrawsPen(const CGDIPen* pen) const {
    return pen && !pen->IsNone() && !HasSupressedPen();
}

// Draws what is bent, or has an edge, in finer units where its own can be seen, or turn its line.
template <class Shape, class Draw>
void BitmapRenderTarget::InFineUnits(const Shape& shape, const CGDIBrush* brush, const CGDIPen* pen,
                                     Draw draw) {
    if (!(AreUnitsVisible(GetCurrentTransform()) ||
          TurnsShortPieces(pen, shape, GetDeviceCurveFlatness(pen))) ||
        !FitsFineUnits(shape.GetBBox()))
        return draw(shape, brush, pen);
    const T2DLtScale toFine(FineLine::perUnit);
    Shape            fine = shape;
    fine.Transform(toFine);
    DrawInUnits(toFine.GetInverse(), brush, pen,
                [&](const CGDIBrush* fill, const CGDIPen* line) { draw(fine, fill, line); });
}

void BitmapRenderTarget::DrawPolyPolygon(const T2DArrayPoint& points, const CArray<int>& counts, bool closed,
                                         const CGDIBrush* brush, const CGDIPen* pen) {
    const auto draw = [&](const T2DArrayPoint& shape, const CGDIBrush* fill, const CGDIPen* line) {
        DrawShape(shape, counts, closed, fill, line, 1);
    };
    HasDistortions() ? InFineUnits(points, brush, pen, draw) : draw(points, brush, pen);
}

void BitmapRenderTarget::DrawShape(const T2DArrayPoint& points, const CArray<int>& counts, bool closed,
                                   const CGDIBrush* brush, const CGDIPen* pen, int pointsPerUnit) {
    const bool penFirst = IsDrawFirstPen(pen);
    if (penFirst)
        Stroke(points, counts, closed, pen, pointsPerUnit);
    const bool mayMove = !HasDistortions() && brush && !brush->HasEdge() && CountsFit(points, counts);
    const auto moved   = mayMove ? MoveWithLine(pen, points, counts, GetTopWorldTransform(),
                                                GetCurrentTransform(), pointsPerUnit)
                                 : std::nullopt;
    FillPolygons(moved ? moved->points : points, counts, brush,
                 T2DLtScale(1. / (moved ? moved->pointsPerUnit : pointsPerUnit)) + GetCurrentTransform());
    if (pen && !penFirst)
        Stroke(points, counts, closed, pen, pointsPerUnit);
}

void BitmapRenderTarget::DrawPolyPolyline(const T2DArrayPoint& points, const CArray<int>& counts,
                                          const CGDIPen* pen) {
    DrawPolyPolygonLine(points, counts, false, pen);
}

void BitmapRenderTarget::DrawLine(CPoint from, CPoint to, const CGDIPen* pen) {
    const CPoint ends[] = {from, to};
    DrawPolyPolygonLine(T2DArrayPoint(ends, 2), {2}, false, pen);
}

void BitmapRenderTarget::DrawPolyPolygonLine(const T2DArrayPoint& points, const CArray<int>& counts,
                                             bool closed, const CGDIPen* pen) {
    const auto draw = [&](const T2DArrayPoint& path, const CGDIBrush*, const CGDIPen* line) {
        Stroke(path, counts, closed, line, 1);
    };
    HasDistortions() ? InFineUnits(points, nullptr, pen, draw) : draw(points, nullptr, pen);
}

void BitmapRenderTarget::Stroke(const T2DArrayPoint& points, const CArray<int>& counts, bool closed,
                                const CGDIPen* pen, int pointsPerUnit) {
    if (!DrawsPen(pen) || points.empty() || !TC_VERIFY(CountsFit(points, counts)))
        return;
    if (GetBlendModeThrough(drawMode, pen->GetBlendMode()) == Fill::Erase)
        PutSoftClipsAside(); // also where nothing of it shows
    if (effectiveClipRect.IsRectEmpty())
        return;
    const auto fine =
        HasDistortions() ? std::nullopt : MakeFineLine(*pen, points, GetCurrentTransform(), pointsPerUnit);
    if (!fine) {
        const int shift =
            HasDistortions() ? 0 : RoundShape::GetShift(*pen, GetTopWorldTransform(), GetCurrentTransform());
        if (shift == 0)
            return StrokeInUnits(points, counts, closed, pen);
        T2DArrayPoint moved = points;
        moved.Transform(T2DLtTranslate(shift, shift));
        return StrokeInUnits(moved, counts, closed, pen);
    }
    const RenderTargetTransformStack given = transforms;
    const AtScopeEnd                 restore([&] { transforms = given; });
    transforms.SetTransform(T2DLtScale(1. / FineLine::perUnit) + GetWorldTransform());
    StrokeInUnits(fine->points, counts, closed, fine->pen.get());
}

void BitmapRenderTarget::StrokeInUnits(const T2DArrayPoint& points, const CArray<int>& counts, bool closed,
                                       const CGDIPen* pen) {
    if (!texturer)
        texturer = std::make_unique<Texture::CTextureBase>();
    const auto renderer = Kernel::MakePtr<DrawingLineRendererRT>(this, pen);
    renderer->SetTextureBase(texturer.get(), true);
    renderer->SetMultithreadingHint(multithreaded);

    const auto generate = [&](const T2DArrayPoint& path, const CArray<int>& pathCounts) {
        // The line comes back as areas to be filled.
        const Replaced      brushes(*this, &IRenderTarget::HasSupressedBrush, &IRenderTarget::SetSupressBrush,
                                    false);
        CDrawingLineVisitor visitor(renderer);
        pen->GetLineStyle()->Generate(path, pathCounts, closed, &visitor, GetDeviceCurveFlatness(pen));
        visitor.Flush();
    };
    const RenderTargetDistortion* distortion =
        HasDistortions() ? distortions.back().distortion.get() : nullptr;
    if (!distortion || (distortion->IsDistortLineStyles() && !IsPaintedIntoBitmap(*pen->GetLineStyle())))
        return generate(points, counts);

    // The path has been through all of them, so the line passes through none.
    T2DPolyPolygon bent(points, counts, closed);
    IsLaidByPoints(*pen->GetLineStyle()) ? DistortPolyPolygon(bent, 0) : DistortPolyPolygon(bent);
    std::vector<DistortionEntry> aside = std::exchange(distortions, {});
    try {
        generate(bent.points, bent.counts);
    } catch (...) {
        distortions = std::move(aside);
        throw;
    }
    distortions = std::move(aside);
}

// ---- Curves

double BitmapRenderTarget::GetDeviceCurveFlatness(const CGDIPen* pen) const {
    const double pixels = pen && pen->GetLineStyle()->IsStroke() ? 1 : 0.25;
    if (GetCurrentTransform().HasInverse())
        return std::max(GetCurrentInverseTransform().ApplyTo(pixels), 1.0);
    const double scale = GetCurrentTransform().GetScale().GetX();
    return scale < 1e-10 ? pixels * 1e6 : pixels / scale;
}

double BitmapRenderTarget::GetExpandCurveFlatness(const CGDIPen* pen) const {
    return pen && pen->GetLineStyle()->IsStroke() ? 0 : GetDeviceCurveFlatness(pen);
}

void BitmapRenderTarget::GetDeviceCurveAttributes(const CGDIPen* pen, CRect& limit) const {
    const std::optional<double> reach   = GetReach(pen);
    const std::optional<CRect>  visible = reach ? GetVisibleArea() : std::nullopt;
    limit                               = visible.value_or(CRect());
    if (visible) {
        const int margin = Clamp<int>(std::ceil(*reach));
        limit.InflateRect(margin, margin);
    }
}

// An edge is laid along the whole outline.
CRect BitmapRenderTarget::GetCurveLimit(const CGDIBrush* brush, const CGDIPen* pen) const {
    CRect limit;
    if (!brush || !brush->HasEdge())
        GetDeviceCurveAttributes(pen, limit);
    return limit;
}

void BitmapRenderTarget::ExpandCurve(const T2DCurve& curve, T2DArrayPoint& points, const CGDIPen* pen,
                                     double width, const CRect* limit) const {
    Expand(curve, points, GetExpandCurveFlatness(pen), width, limit);
}

void BitmapRenderTarget::ExpandCurves(const T2DPolyCurve& curves, T2DPolyPolygon& polygons,
                                      const CGDIPen* pen, double width, const CRect* limit) const {
    Expand(curves, polygons, GetExpandCurveFlatness(pen), width, limit);
}

void BitmapRenderTarget::DrawExpandedCurves(const T2DArrayPoint& points, const CArray<int>& counts,
                                            bool closed, const CGDIBrush* brush, const CGDIPen* pen,
                                            int pointsPerUnit) {
    if (closed || IsFillUnclosedCurves())
        DrawShape(points, counts, closed, brush, pen, pointsPerUnit);
    else
        Stroke(points, counts, false, pen, pointsPerUnit);
}

bool BitmapRenderTarget::DrawFineCurves(std::span<const T2DCurve> curves, bool closed, const CGDIBrush* brush,
                                        const CGDIPen* pen) {
    if (HasDistortions() || (brush && brush->HasEdge()))
        return false;
    const auto fine = FlattenFinely(curves, pen, GetCurrentTransform());
    if (fine)
        DrawExpandedCurves(fine->points, fine->counts, closed, brush, pen, FineLine::perUnit);
    return fine.has_value();
}

int BitmapRenderTarget::DrawPolyCurve(const T2DPolyCurve* given, const CGDIBrush* brush, const CGDIPen* pen) {
    const auto draw = [&](const T2DPolyCurve& curves, const CGDIBrush* fill, const CGDIPen* line) {
        Scratch<T2DPolyPolygon> polygons;
        const CRect             limit = GetCurveLimit(fill, line);
        ExpandCurves(curves, *polygons, line, GetLineWidth(line), &limit);
        if (fill && fill->HasEdge() && (curves.IsClosed() || polygons->counts.size() > 1))
            // For the edge, which follows holes the other way round. The line keeps the direction of the
            // whole.
            polygons->Orient(T2DShapeMan::RunsClockwise(*polygons));
        DrawExpandedCurves(polygons->points, polygons->counts, curves.IsClosed(), fill, line, 1);
    };
    if (given && !DrawPartedCurves(*given, brush, pen) &&
        !DrawFineCurves(given->curves, given->IsClosed(), brush, pen))
        InFineUnits(*given, brush, pen, draw);
    return Success;
}

void BitmapRenderTarget::DrawCurve(const T2DCurve& given, const CGDIBrush* brush, const CGDIPen* pen) {
    const auto draw = [&](const T2DCurve& curve, const CGDIBrush* fill, const CGDIPen* line) {
        Scratch<T2DArrayPoint> points;
        const CRect            limit = GetCurveLimit(fill, line);
        ExpandCurve(curve, *points, line, GetLineWidth(line), &limit);
        DrawExpandedCurves(*points, *SingleCount(*points), curve.IsClosed(), fill, line, 1);
    };
    if (!DrawFineCurves({&given, 1}, given.IsClosed(), brush, pen))
        InFineUnits(given, brush, pen, draw);
}

} // namespace TovixGDI
