// The bitmap render context: shapes, lines and text

#include "platform/base/Verify.h"
#include "platform/geometry/Scratch.h"
#include "src/devices/BitmapDevice.h"
#include "src/devices/BitmapRCPaint.h"
#include "src/fills/meshes/WarpMesh.h"
#include "src/lines/DrawingLineVisitor.h"
#include "src/render/DrawingLineRendererRC.h"
#include "src/render/Sessions.h"

namespace TovixGDI {
namespace {

// Hides the meshes for the length of a scope
class UnwarpedSession : Session {
public:
    explicit UnwarpedSession(CRenderContextStack& context) : context(context) { context.PushMesh(nullptr); }
    ~UnwarpedSession() { context.PopMesh(); }

private:
    CRenderContextStack& context;
};

double WidthOf(const CGDIPen* pen) { return pen ? pen->GetLineStyle()->GetWidth() : 0; }

} // namespace

double CBitmapRC::GetDeviceCurveFlatness() const {
    const CLineStyle*  style    = LineStyle();
    const double       inPixels = style && style->IsStroke() ? 1.0 : 0.25;
    const T2DLtGeneral toDevice = GetCurrentTransform();
    if (toDevice.HasInverse())
        return std::max(1.0, GetInverseTransform().ApplyTo(inPixels));
    const double scale = toDevice.GetScale().GetX();
    return scale < 1e-16 ? inPixels * 1e7 : inPixels / scale;
}

// Outside this logical box, curves need not be followed closely.
std::optional<CRect> CBitmapRC::GetCurveClip() const {
    if (!GetMeshStack().IsEmpty())
        return std::nullopt;
    CRect clip = GetInverseTransform().ApplyToMaxRect(GetDeviceClipRect());
    if (IsValidPen()) {
        const CLineStyle& style = *CurrentPen()->GetLineStyle();
        if (CurrentPen()->HasLineEnds() || !style.IsSolid())
            return std::nullopt;
        const int reach = ToInt(std::ceil(style.GetReach() + std::abs(style.GetOffset())));
        clip.InflateRect(reach, reach);
    }
    return clip.IsRectEmpty() ? std::nullopt : std::optional(clip);
}

void CBitmapRC::DoCurve(const T2DCurve& curve) {
    const auto             clip = GetCurveClip();
    Scratch<T2DArrayPoint> points;
    ExpandCurve(curve, points.Get(), WidthOf(CurrentPen()), clip ? &*clip : nullptr);
    DrawShape(*points, *SingleCount(*points), curve.IsClosed(), curve.IsClosed() || IsFillUnclosedCurves());
}

void CBitmapRC::DoPolyCurve(const T2DPolyCurve& curves) {
    const CGDIPen* const edge    = CurrentEdge();
    const bool           hasEdge = edge && !edge->IsNone();
    const auto           clip    = hasEdge ? std::nullopt : GetCurveClip();

    Scratch<T2DPolyPolygon> shape;
    ExpandCurves(curves, shape.Get(), std::max(WidthOf(CurrentPen()), WidthOf(edge)),
                 clip ? &*clip : nullptr);
    if (hasEdge)
        shape->Orient(1);
    DrawShape(shape->points, shape->counts, curves.IsClosed(), curves.IsClosed() || IsFillUnclosedCurves());
}

void CBitmapRC::DoPolygon(const T2DArrayPoint& points) {
    DrawShape(points, *SingleCount(points), true, true);
}

void CBitmapRC::DoPolyPolygon(const T2DArrayPoint& points, const CArray<int>& counts) {
    DrawShape(points, counts, true, true);
}

void CBitmapRC::DoPolyLine(const T2DArrayPoint& points) {
    DrawShape(points, *SingleCount(points), false, false);
}

void CBitmapRC::DoPolyPolyline(const T2DArrayPoint& points, const CArray<int>& counts) {
    DrawShape(points, counts, false, false);
}

void CBitmapRC::LineStylePolyPolygon(const T2DArrayPoint& points, const CArray<int>& counts) {
    ProcessPolyPolygon(points, counts);
}

void CBitmapRC::DrawShape(const T2DArrayPoint& points, const CArray<int>& counts, bool closed, bool filled) {
    if (points.empty() || !TC_VERIFY(GetDevice()))
        return;
    const bool stroked  = IsValidPen();
    const bool penFirst = stroked && IsDrawFirstPen();
    if (penFirst)
        Stroke(points, counts, closed);
    if (filled && IsValidBrush()) {
        const CGDIBrush&   brush = *CurrentBrush();
        const PaintSession paint(*GetDevice(), brush.GetFill(), brush.GetTransparency(), CurrentEdge());
        ProcessPolyPolygon(points, counts);
    }
    if (stroked && !penFirst)
        Stroke(points, counts, closed);
}

void CBitmapRC::Stroke(const T2DArrayPoint& points, const CArray<int>& counts, bool closed) {
    const CGDIPen&     pen = *CurrentPen();
    const PaintSession paint(*GetDevice(), pen.GetFill(), pen.GetTransparency());

    const auto* const warp = dynamic_cast<const CWarpMesh*>(GetTopMesh());
    if (!warp || warp->GetWarpLine()) {
        GenerateLine(*pen.GetLineStyle(), points, counts, closed);
        return;
    }

    // The centre line is warped, and the line keeps its width.
    T2DPolyPolygon warped(points, counts);
    ApplyMeshStack(&warped.points, &warped.counts);
    if (warped.IsEmpty())
        return;
    const UnwarpedSession unwarped(*this);
    GenerateLine(*pen.GetLineStyle(), warped.points, warped.counts, closed);
}

// The objects of a chain have lines of their own, so the visitor is taken while it is in use.
void CBitmapRC::GenerateLine(const CLineStyle& style, const T2DArrayPoint& points, const CArray<int>& counts,
                             bool closed) {
    auto visitor = std::move(spareVisitor);
    if (!visitor)
        visitor = std::make_unique<CDrawingLineVisitor>(Kernel::MakePtr<DrawingLineRendererRC>(this));
    style.Generate(points, counts, closed, visitor.get(), GetDeviceCurveFlatness());
    visitor->Flush();
    spareVisitor = std::move(visitor);
}

void CBitmapRC::ProcessTextOut(CPoint position, const CString& text, const CWordArray* glyphs,
                               const CDWordArray* advances, const CRect& rect, bool ansi) {
    CBitmapDevice* const device = GetBitmapDevice();
    if (!device || !IsValidBrush())
        return;
    const PaintSession paint(*device, CurrentBrush()->GetFill(), CurrentBrush()->GetTransparency());
    if (!device->ProcessTextOut(position, text, glyphs, advances, rect, ansi))
        OnError(RcError::DrawingFailed);
}

} // namespace TovixGDI
