// The bitmap render context: shapes, lines and text

#include "platform/base/Verify.h"
#include "platform/geometry/Clip.h"
#include "platform/geometry/Scratch.h"
#include "src/attributes/FineLine.h"
#include "src/devices/BitmapDevice.h"
#include "src/devices/BitmapRC.h"
#include "src/render/DrawingSessions.h"
#include "src/strokes/LineStyleStroke.h"

namespace TovixGDI {

double CBitmapRC::GetDeviceCurveFlatness() const {
    const CLineStyle*  style    = LineStyle();
    const double       inPixels = style && style->IsStroke() ? 1.0 : 0.25;
    const T2DLtGeneral toDevice = GetCurrentTransform();
    if (toDevice.HasInverse())
        return std::max(1.0, GetInverseTransform().ApplyTo(inPixels));
    const double scale = toDevice.GetScale().GetX();
    return scale < 1e-16 ? inPixels * 1e7 : inPixels / scale;
}

std::optional<CRect> CBitmapRC::GetAreaInSight() const {
    if (!GetDevice() || IsMeshApplied()) // without a device, drawing is an error
        return std::nullopt;
    const T2DLtGeneral toDevice = GetCurrentTransform();
    CRect              pixels   = GetDeviceClipRect();
    if (toDevice == lastSight.toDevice && pixels == lastSight.pixels)
        return lastSight.area;
    lastSight = {toDevice, pixels, std::nullopt};
    pixels.InflateRect(2, 2); // hairlines, and the soft rim of every shape
    if (toDevice.HasInverse())
        lastSight.area = toDevice.GetInverse().ApplyToMaxRect(pixels);
    return lastSight.area;
}

bool CBitmapRC::StartLineEndExists() const { return LineStyle()->GetStartLineEnd() != LineEnd::None; }
bool CBitmapRC::FinishLineEndExists() const { return LineStyle()->GetFinishLineEnd() != LineEnd::None; }

// Only plain lines are known to stay near their path.
std::optional<double> CBitmapRC::GetPenReach() const {
    if (!IsValidPen())
        return 0;
    const CLineStyle& style = *LineStyle();
    if (StartLineEndExists() || FinishLineEndExists() || !style.IsSolid() ||
        style.HasValidPressureProfile() || style.HasTaper())
        return std::nullopt;
    const double withCorners = style.GetApproxBBox(CRect(), true).right; // an offset moves them further
    return std::max(style.GetReach() + std::abs(style.GetOffset()), withCorners);
}

bool CBitmapRC::IsOutOfSight(const CRect& boxOfPath) const {
    const std::optional<double> reach = GetPenReach();
    const std::optional<CRect>  sight = !reach || IsValidEdge() ? std::nullopt : GetAreaInSight();
    return sight && (boxOfPath.right + *reach < sight->left || boxOfPath.left - *reach > sight->right ||
                     boxOfPath.bottom + *reach < sight->top || boxOfPath.top - *reach > sight->bottom);
}

double CBitmapRC::GetExpandCurveFlatness() const {
    return LineStyle() && LineStyle()->IsStroke() ? 0 : GetDeviceCurveFlatness();
}

// Outside this logical box, curves need not be followed closely.
std::optional<CRect> CBitmapRC::GetCurveClip() const {
    const std::optional<double> reach = GetPenReach();
    if (!reach || !GetMeshStack().IsEmpty() || IsValidEdge())
        return std::nullopt;
    CRect     clip   = GetInverseTransform().ApplyToMaxRect(GetDeviceClipRect());
    const int margin = ToInt(std::ceil(*reach));
    clip.InflateRect(margin, margin);
    return clip.IsRectEmpty() ? std::nullopt : std::optional(clip);
}

bool CBitmapRC::DrawFineCurves(std::span<const T2DCurve> curves, bool closed) {
    if (IsMeshApplied() || IsValidEdge())
        return false;
    const auto fine = FlattenFinely(curves, CurrentPen(), GetCurrentTransform());
    if (fine)
        DrawShape(fine->points, fine->counts, closed, closed || IsFillUnclosedCurves(), FineLine::perUnit);
    return fine.has_value();
}

void CBitmapRC::DoCurve(const T2DCurve& curve) {
    if (IsOutOfSight(curve.GetApproxBBox()) || DrawFineCurves({&curve, 1}, curve.IsClosed()))
        return;
    const FineShape        fine(this, curve);
    const auto             clip = GetCurveClip();
    Scratch<T2DArrayPoint> points;
    ExpandCurve(*fine, points.Get(), GetLineWidth(CurrentPen()), clip ? &*clip : nullptr);
    DrawShape(*points, *SingleCount(*points), curve.IsClosed(), curve.IsClosed() || IsFillUnclosedCurves());
}

void CBitmapRC::DoPolyCurve(const T2DPolyCurve& curves) {
    if (IsOutOfSight(curves.GetApproxBBox()) || DrawFineCurves(curves.curves, curves.IsClosed()))
        return;
    const FineShape      fine(this, curves);
    const CGDIPen* const edge    = CurrentEdge();
    const bool           hasEdge = edge && !edge->IsNone();
    const auto           clip    = hasEdge ? std::nullopt : GetCurveClip();

    Scratch<T2DPolyPolygon> shape;
    ExpandCurves(*fine, shape.Get(), std::max(GetLineWidth(CurrentPen()), GetLineWidth(edge)),
                 clip ? &*clip : nullptr);
    if (hasEdge && (curves.IsClosed() || shape->counts.size() > 1)) // one open line runs as it was drawn
        shape->Orient(T2DShapeMan::RunsClockwise(*shape));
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

void CBitmapRC::DrawShape(const T2DArrayPoint& points, const CArray<int>& counts, bool closed, bool filled,
                          int pointsPerUnit) {
    if (points.empty() || (pointsPerUnit == 1 && IsOutOfSight(points.GetBBox())))
        return;
    if (!GetDevice())
        return OnError(RcError::NoBitmap);
    const bool stroked  = IsValidPen();
    const bool penFirst = stroked && IsDrawFirstPen();
    if (penFirst)
        Stroke(points, counts, closed, pointsPerUnit);
    if (filled && IsValidBrush()) {
        const auto moved = IsMeshApplied() || IsValidEdge()
                               ? std::nullopt
                               : MoveWithLine(CurrentPen(), points, counts, GetTopWorldTransform(),
                                              GetCurrentTransform(), pointsPerUnit);
        moved ? Fill(moved->points, counts, moved->pointsPerUnit) : Fill(points, counts, pointsPerUnit);
    }
    if (stroked && !penFirst)
        Stroke(points, counts, closed, pointsPerUnit);
}

void CBitmapRC::Fill(const T2DArrayPoint& points, const CArray<int>& counts, int pointsPerUnit) {
    if (pointsPerUnit != 1) {
        const auto              fine = CurrentBrush()->GetTransformed(T2DLtScale(pointsPerUnit), true);
        const CBrushSession     brush(this, *fine);
        const CTransformSession units(this, T2DLtScale(1. / pointsPerUnit));
        return Fill(points, counts, 1);
    }
    const CGDIBrush&   brush = *CurrentBrush();
    const PaintSession paint(*GetDevice(), brush.GetFill(), brush.GetTransparency(), CurrentEdge());
    ProcessPolyPolygon(points, counts);
}

void CBitmapRC::Stroke(const T2DArrayPoint& points, const CArray<int>& counts, bool closed,
                       int pointsPerUnit) {
    const auto fine = IsMeshApplied()
                          ? std::nullopt
                          : MakeFineLine(*CurrentPen(), points, GetCurrentTransform(), pointsPerUnit);
    if (!fine) {
        const int shift = IsMeshApplied() ? 0
                                          : RoundShape::GetShift(*CurrentPen(), GetTopWorldTransform(),
                                                                 GetCurrentTransform());
        if (shift == 0)
            return StrokeInUnits(points, counts, closed);
        T2DArrayPoint moved = points;
        moved.Transform(T2DLtTranslate(shift, shift));
        return StrokeInUnits(moved, counts, closed);
    }
    const CPenSession       pen(this, *fine->pen);
    const CTransformSession units(this, T2DLtScale(1. / FineLine::perUnit));
    StrokeInUnits(fine->points, counts, closed);
}

void CBitmapRC::StrokeInUnits(const T2DArrayPoint& points, const CArray<int>& counts, bool closed) {
    const CGDIPen&     pen = *CurrentPen();
    const PaintSession paint(*GetDevice(), pen.GetFill(), pen.GetTransparency());
    GenerateStroke(points, counts, closed);
}

bool CBitmapRC::FillSmallText(const TextRun& run) {
    CBitmapDevice* const device = GetBitmapDevice();
    if (!device || !IsValidBrush() || IsMeshApplied())
        return false;
    const PaintSession paint(*device, CurrentBrush()->GetFill(), CurrentBrush()->GetTransparency());
    return device->FillSmallText(run, *CurrentFont(), GetDeviceCurveFlatness());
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
