/*
 * Collects points in pairs, one on each side of the centre line, into an outer and an inner list,
 * and joins the two into one ring to be filled. A cap that finds both lists empty is taken for the
 * start of the stroke, so the start cap has to come before points and joins. Filling reads the
 * lists without changing them.
 */
#include "src/strokes/StrokeVisitorOutline.h"

#include "platform/base/Verify.h"
#include "platform/geometry/Clip.h"
#include "src/strokes/Vertices.h"

#include <algorithm>
#include <numbers>

namespace TovixGDI {

void CStrokeVisitor_Outline::AddOuterPoint(const T2DDblPoint& point) {
    ExtendBBox(point);
    outer.push_back(point);
}

void CStrokeVisitor_Outline::AddInnerPoint(const T2DDblPoint& point) {
    ExtendBBox(point);
    inner.push_back(point);
}

void CStrokeVisitor_Outline::AddCrossSection(T2DDblPoint centre, T2DDblSize normal) {
    AddOuterPoint(Moved(centre, normal));
    AddInnerPoint(Moved(centre, normal, -1));
}

void CStrokeVisitor_Outline::AddPoint(const T2DDblPoint& centre, const T2DDblSize& normal, const double&,
                                      const double&, const double&) {
    AddCrossSection(centre, normal);
}

void CStrokeVisitor_Outline::AddJoin(const CLineStyle::JoinStyle&, const T2DDblSize&,
                                     const T2DDblPoint& point, const T2DDblSize&, const T2DDblSize& miter,
                                     const double& t, const double&, const double&, const double&,
                                     const double&, const double&) {
    AddCrossSection(point, miter);
    // The last join of a closed stroke lies on its first point. Its mitred pair replaces the
    // provisional one from the start cap, so that both ends of the lists meet in the same corner.
    if (IsClosed() && t == 1) {
        outer.front() = outer.back();
        inner.front() = inner.back();
    }
}

void CStrokeVisitor_Outline::AddCap(const CLineStyle::LineCap& cap, const T2DDblPoint& a,
                                    const T2DDblPoint& b, const double&) {
    if (a == b)
        return;
    const bool        start     = outer.empty() && inner.empty();
    const T2DDblPoint base      = start ? a : b;
    const double      halfWidth = GetDestWidthAtParam(start ? 0 : 1);
    const T2DDblSize  normal    = GetNormal(a, b, halfWidth);

    if (IsClosed()) {
        if (start)
            AddCrossSection(base, normal); // until the last join shows where the corner is
        return;
    }
    // The lists run from start to end, so the base comes before the cap's own points at the end
    // and after them at the start.
    if (!start)
        AddCrossSection(base, normal);
    if (cap == CLineStyle::Extended)
        AddCrossSection(T2DVector(start ? b : a, base).Project(base.Round(), halfWidth / a.Distance(b)),
                        normal);
    else if (cap == CLineStyle::Round)
        AddRoundCap(base, normal, start, halfWidth);
    if (start)
        AddCrossSection(base, normal);
}

void CStrokeVisitor_Outline::AddRoundCap(const T2DDblPoint& base, const T2DDblSize& normal, bool start,
                                         double halfWidth) {
    constexpr int mostSteps = 10000;
    using std::numbers::pi;

    // A half width of 8 at a resolution of 0.5 gives 4 steps, hence 3 points between the sides.
    // The sides themselves come from the base's cross section.
    const int    steps = std::clamp(ToInt(std::ceil(std::sqrt(halfWidth / GetResolution()))), 1, mostSteps);
    // At the start the arc runs from the inner side to the outer one, at the end the other way,
    // which keeps the ring's direction.
    const double first = std::atan2(normal.cy, normal.cx) + (start ? pi : 0);
    T2DDblPoint  last  = Moved(base, normal, start ? -1 : 1);
    for (int step = 1; step < steps; ++step) {
        const T2DDblPoint point = Moved(base, GetWholeOffset(halfWidth, first + pi * step / steps));
        if (std::exchange(last, point) != point)
            AddOuterPoint(point);
    }
}

T2DArrayDblPoint CStrokeVisitor_Outline::GetOutline() const {
    T2DArrayDblPoint ring = outer;
    // Reversed, so that the ring turns round at the stroke's end instead of crossing back to its
    // start.
    ring.insert(ring.end(), inner.rbegin(), inner.rend());
    return ring;
}

void CStrokeVisitor_Outline::Output() const {
    IDrawingLineRenderer* const through = GetRenderContext();
    if (!TC_VERIFY(through))
        return;
    T2DArrayPoint ring;
    for (const T2DDblPoint& point : GetOutline())
        ring.push_back(point.Round());
    // Winding keeps a stroke filled where it overlaps itself in the same sense of rotation.
    const int former = through->SetPolyFillMode(int(T2DFill::Winding));
    through->ProcessPolygon(ring);
    through->SetPolyFillMode(former);
}

} // namespace TovixGDI
