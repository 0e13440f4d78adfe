#include "src/lines/LineStyleHelper.h"

#include "platform/geometry/Clip.h"
#include "src/lines/LineEndFactory.h"
#include "src/lines/LineStyleCalligraphic.h"
#include "src/lines/LineStyleDashed.h"
#include "src/lines/LineStyleSolid.h"
#include "src/lines/OutlineLineVisitor.h"
#include "src/lines/Step.h"

#include <cmath>
#include <numbers>

namespace TovixGDI {
namespace {

constexpr size_t mostPointsToCut = 4096; // a coast of 20,000 would take a third of a second

// A path that crosses itself has no two sides. One that does not turns once, all the way round.
bool CrossesItself(std::span<const CPoint> ring) {
    double angle = 0;
    Step   last;
    for (size_t i = 0; i <= ring.size(); ++i) { // and on to where it began
        const Step step = Step::Between(ring[i % ring.size()], ring[(i + 1) % ring.size()]);
        if (step.Dot(step) == 0)
            continue;
        if (last.Dot(last) != 0)
            angle += std::atan2(last.Cross(step), last.Dot(step));
        last = step;
    }
    return std::abs(RoundHalfUp(angle / (2 * std::numbers::pi))) != 1;
}

double GetWidthToInner(const CLineStyle& style) {
    return style.GetWidth() * (style.GetInnerWidthScalar() - style.GetOuterWidthScalar());
}

bool IsOnOneSide(const CLineStyle& style) {
    return style.IsAlignInner() != style.IsAlignOuter() && GetWidthToInner(style) != 0 &&
           style.IsMultiStyleNone() && HasEdges(style);
}

// A line that lies on one side of a closed shape stays there, also where that is narrower than the line.
T2DPolyPolygon GetOwnSide(const CLineStyle& style, T2DPolyPolygon rims, bool toInner) {
    if (rims.points.size() < 4 || rims.points.size() > mostPointsToCut)
        return {};
    bool crossed = false;
    rims.ForEachPolygon([&](std::span<const CPoint> rim) { crossed = crossed || CrossesItself(rim); });
    if (crossed)
        return {};
    if (T2DShapeMan::RunsClockwise(rims) != toInner)
        rims += T2DPolyPolygon(style.GetApproxBBox(rims.GetBBox(), true));
    return rims;
}

// How near a line that is offset comes to its own path; below 0 it reaches across
double GetDistance(const CLineStyle& style) {
    const double back     = style.GetOffset() < 0 ? style.GetOuterWidthScalar() : style.GetInnerWidthScalar();
    const double thinLine = style.IsMultiStyleNone() ? 0 : 0.25;
    return std::abs(style.GetOffset()) - std::abs(style.GetWidth()) * (back + thinLine);
}

// Leaves out what lies nearer to the rims than that, as the line beside one of them has no room there.
T2DPolyPolygon LeaveRoom(T2DPolyPolygon area, const T2DPolyPolygon& rims, double distance) {
    CLineStyleSolid wide(2 * distance);
    wide.SetJoinStyle(CLineStyle::Join_Rounded);
    COutlineLineVisitor near;
    wide.Generate(rims.points, rims.counts, true, &near, distance / 100);

    const CRect    everywhere = area.GetBBox();
    T2DPolyPolygon far;
    T2DShapeMan::Intersect(near.GetOutline(), T2DFill::Winding, everywhere, T2DFill::EvenOdd, &far);
    far += T2DPolyPolygon(everywhere);
    if (!T2DShapeMan::Intersect(area, T2DFill::EvenOdd, far, T2DFill::EvenOdd, &area))
        return CRect(everywhere.TopLeft(), everywhere.TopLeft()); // has no room at all
    return area;
}

} // namespace

bool HasEdges(const CLineStyle& style) {
    return (style.IsSolid() && !style.HasValidPressureProfile()) ||
           style.IsKindOf(CLineStyleDashed::GetThisClass()) ||
           style.IsKindOf(CLineStyleCalligraphic::GetThisClass());
}

RimsOfShape::RimsOfShape(const CLineStyle& style, const T2DArrayPoint& points,
                         const std::vector<int>& counts) {
    const double offset   = style.GetOffset();
    const bool   isOffset = std::abs(offset) > CLineStyle::epsilon;
    if (points.size() > mostPointsToCut ||
        !(isOffset ? HasEdges(style) && GetDistance(style) > 1 : counts.size() > 1 && IsOnOneSide(style)))
        return;
    rims = T2DPolyPolygon(points, counts, true);
    rims.Orient(T2DShapeMan::RunsClockwise(rims));
    area = GetOwnSide(style, rims, isOffset ? offset < 0 : GetWidthToInner(style) > 0);
    if (isOffset && !area.IsEmpty())
        area = LeaveRoom(std::move(area), rims, GetDistance(style) - 1);
}

bool CLineStyleHelper::Init(const CPoint* points, int count, bool isClosed) {
    if (!visitor || !points || count <= 0)
        return false;

    closed = isClosed;
    path   = {points, size_t(count)};
    if (std::abs(style.GetOffset()) > CLineStyle::epsilon) {
        style.ApplyOffset(points, count, closed, changedPath);
        path = changedPath;
    } else if (closed && path.front() != path.back()) {
        changedPath.assign(path.begin(), path.end());
        changedPath.AddClose();
        path = changedPath;
    }
    visitor->LimitTo(
        closed && IsOnOneSide(style)
            ? GetOwnSide(style, T2DArrayPoint(path.data(), int(path.size())), GetWidthToInner(style) > 0)
            : T2DPolyPolygon());
    return !path.empty();
}

void CLineStyleHelper::ProcessLineEnds() {
    const bool hasEnds =
        style.GetStartLineEnd() != LineEnd::None || style.GetFinishLineEnd() != LineEnd::None;
    if (closed || path.size() < 2 || !hasEnds)
        return;

    if (!style.IsInternalEnds()) {
        CMetaFileLineEnds::ProcessExternal(visitor, path.data(), int(path.size()), style);
        return;
    }
    T2DArrayPoint shortened(path.data(), int(path.size()));
    if (CMetaFileLineEnds::ProcessInternal(visitor, &shortened, style)) {
        changedPath = std::move(shortened);
        path        = changedPath;
    }
}

} // namespace TovixGDI
