// Shapes, from the host's calls to the device
#include "platform/base/Verify.h"
#include "platform/geometry/Clip.h"
#include "platform/geometry/Scratch.h"
#include "src/attributes/PartedCurves.h"
#include "src/fills/meshes/WarpMesh.h"
#include "src/lines/DrawingLineVisitor.h"
#include "src/lines/LineStyleChain.h"
#include "src/render/DrawingLineRendererRC.h"
#include "src/render/DrawingSessions.h"
#include "src/strokes/LineStyleStroke.h"

#include <cmath>

namespace TovixGDI {
namespace {

// Without a flatness, curves are flattened to one logical unit.
template <class Curves, class Points>
void Flatten(const Curves& curves, Points* out, double flatness, double strokeWidth, const CRect* clip) {
    // A negative flatness is passed on with its sign; only values within 0.001 of zero take the
    // second branch. That branch also drops the clip, so a caller that passes one cannot count on
    // clipped output.
    if (std::abs(flatness) > 0.001)
        curves.ExpandToDevice(out, flatness, strokeWidth, clip);
    else
        curves.ExpandToDevice(out, 1, strokeWidth, nullptr);
}

// Takes 64 bits so that callers can add two coordinates first: 2000000000 + 2000000000 does not
// fit an int, but its half does. Division cuts towards zero, so -3 gives -1.
int HalfOf(int64_t value) { return int(value / 2); }

} // namespace

// Under a mesh, draw gets a temporary that lives only until draw returns, so it must not keep a
// reference to the shape. Without a mesh the caller's own shape is passed, uncopied.
template <class Shape, class Drawing>
void CRenderContext::DrawShapeAsObject(const Shape& shape, Drawing draw) {
    DrawAsObject([&] {
        if (IsMeshApplied())
            draw(*FineShape(this, shape));
        else
            draw(shape);
    });
}

void CRenderContext::Curve(const T2DCurve& given) {
    DrawShapeAsObject(given, [&](const T2DCurve& curve) { DoCurve(curve); });
}

void CRenderContext::PolyCurve(const T2DPolyCurve& given) {
    DrawShapeAsObject(given, [&](const T2DPolyCurve& curves) {
        // Each part switches off what the other one draws: fill runs with a null pen and line with
        // a null brush. Without that, a curve handed to both would be stroked or filled twice.
        const auto fill = [&](const T2DPolyCurve& filled) {
            const CPenSession noPen(this, *CGDIPen::GetNull());
            DoPolyCurve(filled);
        };
        const auto line = [&](const T2DPolyCurve& lines) {
            const CBrushSession noBrush(this, *CGDIBrush::GetNull());
            DoPolyCurve(lines);
        };
        // DrawInParts does the drawing itself through fill and line when it returns true. Only
        // when it returns false, or when the context is a vector one and it is not asked at all,
        // do the curves go to DoPolyCurve whole, with pen and brush as they stand.
        if (IsVector() || !DrawInParts(curves, IsFillUnclosedCurves(), IsDrawFirstPen(), fill, line))
            DoPolyCurve(curves);
    });
}

void CRenderContext::Polygon(const T2DArrayPoint& given) {
    DrawShapeAsObject(given, [&](const T2DArrayPoint& points) { DoPolygon(points); });
}

void CRenderContext::PolyPolygon(const T2DArrayPoint& given, const CArray<int>& counts) {
    DrawShapeAsObject(given, [&](const T2DArrayPoint& points) {
        // Counts that do not fit the points draw nothing. DoPolyPolygon and what follows it step
        // through the points by these counts, so the check has to come first.
        if (TC_VERIFY(CountsFit(points, counts)))
            DoPolyPolygon(points, counts);
    });
}

void CRenderContext::PolyLine(const T2DArrayPoint& given) {
    DrawShapeAsObject(given, [&](const T2DArrayPoint& points) { DoPolyLine(points); });
}

// Open, also where the curve is not. What only records lines takes points, unless whole units may be seen.
void CRenderContext::PolyLine(const T2DCurve& curve) {
    if (GetVisiblePixels() == 0 && !HasFewUnits(curve.GetApproxBBox()))
        return PolyLine(curve.GetPoints());
    T2DCurve line = curve;
    // The flag is cleared before the tests, so the closing side has to be added as a line of its
    // own. Points (0,0), (10,0), (10,10) get a line back to (0,0); if the last point already is
    // (0,0), nothing is added and no side of zero length arises.
    if (std::exchange(line.closed, false) && !line.points.empty() &&
        line.points.front() != line.points.back())
        line.AddLine(line.points.front());
    DrawShapeAsObject(line, [&](const T2DCurve& open) {
        // DoCurve may fill an open curve too, when fillUnclosedCurves is set and the brush is
        // valid. The null brush keeps this call to the line alone.
        const CBrushSession noBrush(this, *CGDIBrush::GetNull());
        DoCurve(open);
    });
}

void CRenderContext::PolyPolyline(const T2DArrayPoint& given, const CArray<int>& counts) {
    DrawShapeAsObject(given, [&](const T2DArrayPoint& points) {
        if (TC_VERIFY(CountsFit(points, counts)))
            DoPolyPolyline(points, counts);
    });
}

void CRenderContext::DrawOutline(const T2DPolyPolyCurve& outline) {
    // The objects nest: PolyCurve opens one of its own inside this one. The outer one makes the
    // whole outline a single object, however many curves it has. Null entries are skipped.
    DrawAsObject([&] {
        for (const auto& curves : outline.curves)
            if (curves)
                PolyCurve(*curves);
    });
}

void CRenderContext::DrawOutline(const T2DOutline& outline) {
    DrawAsObject([&] {
        for (const T2DOutline::Item& item : outline.items)
            DrawPolygons(item.polygons, item.closed);
    });
}

void CRenderContext::Rectangle(const CRect& rect) {
    Scratch<T2DArrayPoint> corners;
    corners->AppendRect(rect, true);
    Polygon(*corners);
}

void CRenderContext::Ellipse(const CRect& rect, TCAngle start, TCAngle sweep) {
    if (!IsCoarse(rect) || !RoundShape::Fits(rect))
        return EllipseInUnits(rect, start, sweep);
    // The rectangle is scaled up and the units are scaled down by the inverse, so the ellipse
    // keeps its place and size while its halves are cut in much smaller steps. The session must
    // last until EllipseInUnits has drawn.
    DrawAsObject([&] {
        const UnitsSession units(this, RoundShape::ToFine().GetInverse());
        EllipseInUnits(RoundShape::InFineUnits(rect), start, sweep);
    });
}

void CRenderContext::EllipseInUnits(const CRect& rect, TCAngle start, TCAngle sweep) {
    // Halves are whole units: from 0 to 5 the centre is 2 and the radius 2, so the curve ends at
    // 4. This is the loss that Ellipse keeps small by passing coarse rectangles in finer units.
    const CPoint centre(HalfOf(int64_t(rect.left) + rect.right), HalfOf(int64_t(rect.top) + rect.bottom));
    const CSize  radii(HalfOf(int64_t(rect.right) - rect.left), HalfOf(int64_t(rect.bottom) - rect.top));
    // Only a sweep of exactly 36000, in either direction, gives a plain ellipse. Any other, say
    // 9000, becomes a slice: the curve starts at the centre, runs along the arc and is closed back
    // to the centre.
    const bool   slice = sweep.Get() != 36000 && sweep.Get() != -36000;

    T2DCurve curve;
    if (slice)
        curve.AddLine(centre);
    curve.AppendEllipse(radii, start, sweep, centre, false);
    if (slice)
        curve.AddClose();
    Curve(curve);
}

void CRenderContext::LineTo(CPoint from, CPoint to) {
    // The current point moves even if the line has no length and nothing is drawn, so this comes
    // before the early return.
    currentPoint = to;
    if (from == to)
        return;
    Scratch<T2DArrayPoint> ends;
    ends->assign({from, to});
    PolyLine(*ends);
}

// ---- For kinds that draw no curves

// The pixels of a metafile may be as fine as its window has units.
double CRenderContext::GetPixelsOfDocuments(double dpi) {
    constexpr double finestDpi = 1200;
    // Up to 1200 dpi the result is 1; at 2400 it is 0.5. The inner maximum keeps a dpi of zero
    // from being a divisor and gives 1 as well.
    return std::min(finestDpi / std::max(dpi, 1.0), 1.0);
}

double CRenderContext::GetVisibleFlatness(double dpi) const {
    constexpr double least = 1, inPixels = 0.25, finest = 7200;
    const double     scale = GetMeanScale(GetVisibleTransform());
    const double     unit  = GetMeanScale(GetCurrentTransform()) / dpi; // inches
    // The coarsest flatness is 10 units, or 1/7200 inch where that is more units. A quarter of a
    // pixel then limits it. With 10 as the coarsest, a visible scale of 0.1 makes 1 pixel, too
    // much, so the result is 0.25 / 0.1 = 2.5; at 0.01 it is 0.1 pixel and 10 stays; at 1 the
    // least value, 1, applies. A scale of zero fails the comparison, so it is never divided by.
    const double     most  = unit > 0 ? std::max(1 / (finest * unit), 10.0) : 10;
    return scale * most > inPixels ? std::max(inPixels / scale, least) : most;
}

void CRenderContext::ExpandCurve(const T2DCurve& curve, T2DArrayPoint* out, double strokeWidth,
                                 const CRect* clip) const {
    Flatten(curve, out, GetExpandCurveFlatness(), strokeWidth, clip);
}

void CRenderContext::ExpandCurves(const T2DPolyCurve& curves, T2DPolyPolygon* out, double strokeWidth,
                                  const CRect* clip) const {
    Flatten(curves, out, GetExpandCurveFlatness(), strokeWidth, clip);
}

// The line stays open. If it is to be filled as well, a closed copy is, without a pen.
template <class Stroke, class FillClosed>
void CRenderContext::DrawOpenShape(Stroke stroke, FillClosed fillClosed) {
    if (!fillUnclosedCurves) {
        stroke();
        return;
    }
    // Read once, so that both places where the stroke may run go by the same answer and the line
    // is drawn at most once.
    const bool penFirst = IsDrawFirstPen();
    if (penFirst)
        stroke();
    if (IsValidBrush()) {
        // The null pen keeps the closing side of the filled copy from being stroked. It ends with
        // this block, so the IsValidPen below asks about the real pen again.
        const CPenSession noPen(this, *CGDIPen::GetNull());
        fillClosed();
    }
    if (!penFirst && IsValidPen())
        stroke();
}

void CRenderContext::DoCurve(const T2DCurve& curve) {
    const FineShape        fine(this, curve);
    Scratch<T2DArrayPoint> points;
    ExpandCurve(*fine, points.Get(), GetLineWidth(CurrentPen()));
    if (curve.IsClosed()) {
        DoPolygon(*points);
        return;
    }
    DrawOpenShape([&] { DoPolyLine(*points); },
                  [&] {
        // A copy, because the stroke uses the same points and runs after the fill when the pen
        // comes last. Closing them in place would close the line too.
        T2DArrayPoint closed = *points;
        closed.AddClose();
        DoPolygon(closed);
    });
}

void CRenderContext::DoPolyCurve(const T2DPolyCurve& curves) {
    const FineShape         fine(this, curves);
    Scratch<T2DPolyPolygon> polygons;
    // Pen and edge may both follow these polygons, so the wider of the two is the stroke width
    // given to the expansion.
    ExpandCurves(*fine, polygons.Get(), std::max(GetLineWidth(CurrentPen()), GetLineWidth(CurrentEdge())));
    if (IsValidEdge() && (curves.IsClosed() || polygons->counts.size() > 1))
        polygons->Orient(T2DShapeMan::RunsClockwise(*polygons)); // an edge follows holes the other way round
    DrawPolygons(*polygons, curves.IsClosed());
}

void CRenderContext::DrawPolygons(const T2DPolyPolygon& polygons, bool closed) {
    // Open polygons have their counts checked before either lambda runs, as the closed copy for
    // the fill is built from the same points and counts.
    if (closed)
        PolyPolygon(polygons);
    else if (TC_VERIFY(CountsFit(polygons.points, polygons.counts)))
        DrawOpenShape([&] { PolyPolyline(polygons); },
                      [&] { PolyPolygon(T2DPolyPolygon(polygons.points, polygons.counts, true)); });
}

void CRenderContext::DoPolyPolyline(const T2DArrayPoint& points, const CArray<int>& counts) {
    Scratch<T2DArrayPoint> line;
    // Counts {3, 2} take points 0 to 2, then 3 and 4. There is no check here: counts that add up
    // to more than the points would run past the end, so callers must test them first, as
    // PolyPolyline does.
    auto                   first = points.begin();
    for (const int count : counts) {
        line->assign(first, first + count);
        DoPolyLine(*line);
        first += count;
    }
}

// ---- Lines

void CRenderContext::GenerateStroke(const T2DArrayPoint& points, const CArray<int>& counts, bool closed) {
    const auto* const warp = dynamic_cast<const CWarpMesh*>(GetTopMesh());
    // The line is generated straight from the points if no warp mesh is on top, or if the warp
    // bends lines itself and the style is not painted into a bitmap. In the other cases the path
    // is bent first and the line laid along the result.
    if (!warp || (warp->GetWarpLine() && !IsPaintedIntoBitmap(*CurrentPen()->GetLineStyle()))) {
        GenerateLine(points, counts, closed);
        return;
    }
    T2DPolyPolygon warped(points, counts, closed);
    BendPath(&warped.points, &warped.counts,
             IsLaidByPoints(*CurrentPen()->GetLineStyle()) ? 0 : GetWarpAccuracy());
    if (warped.IsEmpty())
        return;
    // The points are bent already, so the mesh is suspended while the line is generated; otherwise
    // it would bend them a second time.
    const UnwarpedSession unwarped(*this);
    GenerateLine(warped.points, warped.counts, closed);
}

// The objects of a chain have lines of their own, so the visitor is taken while it is in use.
void CRenderContext::GenerateLine(const T2DArrayPoint& points, const CArray<int>& counts, bool closed) {
    std::optional<CEdgeSession> plain; // the edge is the shape's, not that of what its line is made of
    if (IsValidEdge())
        plain.emplace(this, *CGDIPen::GetNull());

    // While a line is being generated spareVisitor is empty, so a nested call makes its own
    // visitor. When the outer call ends, its visitor replaces the one the nested call left. If
    // Generate throws, the spare stays empty and the next call makes a new one.
    auto visitor = std::move(spareVisitor);
    if (!visitor)
        visitor = std::make_unique<CDrawingLineVisitor>(Kernel::MakePtr<DrawingLineRendererRC>(this));
    CurrentPen()->GetLineStyle()->Generate(points, counts, closed, visitor.get(), GetDeviceCurveFlatness());
    // Flush comes first, so that the limits still hold for what it puts out. They are cleared
    // before the visitor is stored, so that the next line starts without them.
    visitor->Flush();
    visitor->RestrictOutput(0); // a dashed line leaves out pieces that are too short for it
    visitor->LimitTo({});
    spareVisitor = std::move(visitor);
}

// ---- To the device

void CRenderContext::ProcessPolygon(const T2DArrayPoint& points) {
    ProcessPolyPolygon(points, *SingleCount(points));
}

void CRenderContext::ProcessPolyPolygon(const T2DArrayPoint& points, const CArray<int>& counts) {
    CDevice* device = GetDevice();
    // The mesh is only asked about when there is a device. Without one, or when the device refuses
    // the polygons, the failure is reported through OnError.
    if (device && IsMeshApplied())
        ProcessWarpedPolyPolygon(points, counts);
    else if (!device || !device->PolyPolygon(points, counts))
        OnError(RcError::DrawingFailed);
}

void CRenderContext::PushClipCurveArea(const T2DPolyCurve& curves, const ClipParameters* parameters) {
    PushFlatClipArea(curves, GetVisibleTransform(), GetExpandCurveFlatness(), parameters);
}

void CRenderContext::PushFlatClipArea(const T2DPolyCurve& curves, const T2DLtGeneral& toPixels,
                                      double flatness, const ClipParameters* parameters) {
    if (const auto fine = FlattenFinely(curves.curves, nullptr, toPixels)) {
        const ScaledClipParameters scaled(parameters, FineLine::perUnit);
        // The points from FlattenFinely are perUnit times too large, and this session scales them
        // back. The clip parameters are lengths in the same units and are scaled with them; null
        // parameters stay null. The session must be in force when the area is pushed.
        const CTransformSession    units(this, T2DLtScale(1. / FineLine::perUnit));
        PushClipArea(&fine->points, &fine->counts, parameters ? &scaled : nullptr);
        return;
    }
    Scratch<T2DPolyPolygon> polygons;
    Flatten(curves, polygons.Get(), flatness, 0, nullptr);
    PushClipArea(&polygons->points, &polygons->counts, parameters);
}

} // namespace TovixGDI
