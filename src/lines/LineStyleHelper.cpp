#include "src/lines/LineStyleHelper.h"

#include "platform/geometry/Fit.h"
#include "platform/geometry/MovedRims.h"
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

constexpr size_t mostPointsToCut       = 4096; // more would take the time of their square
constexpr size_t mostPointsOnOneSide   = 32768;
constexpr size_t mostPointsToCutDashes = 1024; // of double lines, which are cut to two lines that take longer

// Before a line is cut, a long outline loses the points that make no difference within a part of its
// flatness.
void ThinToCut(T2DArrayPoint& points, std::vector<int>* counts, double resolution) {
    if (points.size() > 1000 && resolution > 0)
        T2DGeometry::Thin(&points, counts, resolution / 8);
}

// A path that crosses itself has no two sides. One that does not turns once, all the way round. At the tip of
// a curve, whole units can leave steps that go back and forth: they tell no direction.
bool CrossesItself(std::span<const CPoint> ring) {
    if (ring.empty())
        return false;
    const CRect  box      = T2DArrayPoint(ring.data(), int(ring.size())).GetBBox();
    const double shortest = std::max(box.Width(), box.Height()) / 1000.;
    double       angle    = 0;
    CPoint       from     = ring.front();
    Step         first, last;
    const auto   turn = [&](Step step) {
        if (last.Dot(last) != 0)
            angle += std::atan2(last.Cross(step), last.Dot(step));
        last = step;
    };
    for (const CPoint& to : ring) {
        const Step step = Step::Between(from, to);
        if (step.Length() <= shortest)
            continue;
        if (first.Dot(first) == 0)
            first = step;
        turn(step);
        from = to;
    }
    if (const Step back = Step::Between(from, ring.front()); back.Length() > shortest)
        turn(back);
    turn(first);
    return std::abs(RoundHalfUp(angle / (2 * std::numbers::pi))) != 1;
}

double GetWidthToInner(const CLineStyle& style) {
    return style.GetWidth() * (style.GetInnerWidthScalar() - style.GetOuterWidthScalar());
}

bool IsAligned(const CLineStyle& style) {
    return style.IsAlignInner() != style.IsAlignOuter() && GetWidthToInner(style) != 0;
}

bool IsOnOneSide(const CLineStyle& style) {
    return IsAligned(style) && style.IsMultiStyleNone() && HasEdges(style);
}

bool IsDashed(const CLineStyle& style) { return style.IsKindOf(CLineStyleDashed::GetThisClass()); }

bool IsDouble(const CLineStyle& style) {
    return !style.IsMultiStyleNone() && HasEdges(style) && (style.IsSolid() || IsDashed(style));
}

using Turn = CLineStyleVisitor::Turn;

// A flat box that has been bent goes forth and back on nearly the same way. Which side is the inner one would
// depend on how its points are rounded.
bool IsFlat(const T2DPolyPolygon& rims) {
    constexpr double thinnest = 1e-4; // to its length
    const CRect      box      = rims.GetBBox();
    const double     length   = std::hypot(box.Width(), box.Height());
    return std::abs(T2DShapeMan::GetWoundArea(rims)) <= thinnest * length * length;
}

Turn GetTurn(const T2DPolyPolygon& rims, size_t mostPoints = mostPointsToCut) {
    if (rims.points.size() < 4 || rims.points.size() > mostPoints || IsFlat(rims))
        return Turn::Unknown;
    bool crossed = false;
    rims.ForEachPolygon([&](std::span<const CPoint> rim) { crossed = crossed || CrossesItself(rim); });
    if (crossed)
        return Turn::Unknown;
    return T2DShapeMan::RunsClockwise(rims) ? Turn::Clockwise : Turn::Anticlockwise;
}

// The edges of a double line are moved rims. Loops that turn the other way would get lost with them, and so
// would places that the path goes round twice.
Turn GetTurnOfEdges(const T2DPolyPolygon& rims) {
    const Turn turn = GetTurn(rims);
    if (turn == Turn::Unknown)
        return turn;
    const double area = std::abs(T2DShapeMan::GetWoundArea(rims));
    const double enclosed =
        std::abs(T2DShapeMan::GetWoundArea(T2DShapeMan::GetMovedShape(rims, turn == Turn::Clockwise)));
    return std::abs(area - enclosed) <= area / 1000 ? turn : Turn::Unknown;
}

size_t GetMostPointsOnOneSide(const CLineStyleVisitor* visitor) {
    return visitor && visitor->ClipsToLimit() ? SIZE_MAX : mostPointsOnOneSide;
}

// A line that lies on one side of a closed shape stays there, also where that is narrower than the line.
T2DPolyPolygon GetOwnSide(const CLineStyle& style, T2DPolyPolygon rims, bool toInner,
                          const CLineStyleVisitor* visitor) {
    const Turn turn = GetTurn(rims, GetMostPointsOnOneSide(visitor));
    if (turn == Turn::Unknown)
        return {};
    if ((turn == Turn::Clockwise) != toInner)
        rims += T2DPolyPolygon(style.GetApproxBBox(rims.GetBBox(), true));
    return rims;
}

bool HasDashesToCut(const CLineStyle& style, const T2DPolyPolygon& rims) {
    return IsDashed(style) && rims.points.size() <= mostPointsToCutDashes;
}

// What a path goes round that crosses itself, such as a star drawn in one stroke. Empty if it also goes round
// something the other way, since there its inner side is outside.
T2DPolyPolygon GetWoundShape(const T2DPolyPolygon& rim, bool clockwise) {
    if (rim.counts.size() != 1 || rim.points.size() > mostPointsToCut || IsFlat(rim) ||
        T2DShapeMan::RunsClockwise(rim) != clockwise)
        return {};
    const T2DPolyPolygon otherWay = T2DShapeMan::GetMovedShape(rim, !clockwise);
    const double         least    = std::abs(T2DShapeMan::GetWoundArea(rim)) / 1000;
    return std::abs(T2DShapeMan::GetWoundArea(otherWay)) > least ? T2DPolyPolygon()
                                                                 : T2DShapeMan::GetMovedShape(rim, clockwise);
}

// One of the two thin lines of a double line. They come back as lines without thin ones.
class ThinLine final : public COutlineLineVisitor {
public:
    explicit ThinLine(bool isInner) : isInner(isInner) {}

    void OuterLine(int width) override {
        isThin = width == 0;
        COutlineLineVisitor::OuterLine(width);
    }
    void AddInnerPoint(const CPoint& point) override {
        if (isThin || isInner)
            COutlineLineVisitor::AddInnerPoint(point);
    }
    void AddOuterPoint(const CPoint& point) override {
        if (isThin || !isInner)
            COutlineLineVisitor::AddOuterPoint(point);
    }

private:
    const bool isInner;
    bool       isThin = false;
};

// The dashes of a double line keep to where its lines would run without gaps.
CLineStyleVisitor::Limit GetLimitOfDashes(const CLineStyle& style, const T2DPolyPolygon& rims,
                                          double resolution) {
    CLineStyleSolid solid;
    solid.SetMasked(style, ~DWORD(CLineStyle::Mask_Offset));
    const auto getLine = [&](bool isInner) {
        ThinLine line(isInner);
        solid.Generate(rims.points, rims.counts, true, &line, resolution);
        const CRect    everywhere = line.GetOutline().GetBBox();
        T2DPolyPolygon area;
        T2DShapeMan::Intersect(line.GetOutline(), T2DFill::Winding, everywhere, T2DFill::EvenOdd, &area);
        return area.IsEmpty() ? CRect(rims.points[0], rims.points[0]) : area; // it has no room at all
    };
    return {getLine(true), getLine(false)};
}

// How near a line that is offset comes to its own path; below 0 it reaches across
double GetDistance(const CLineStyle& style) {
    const double back     = style.GetOffset() < 0 ? style.GetOuterWidthScalar() : style.GetInnerWidthScalar();
    const double thinLine = style.IsMultiStyleNone() ? 0 : 0.25;
    return std::abs(style.GetOffset()) - std::abs(style.GetWidth()) * (back + thinLine);
}

// Where a line beside the rims has room: beyond its own near edge, all the way round.
T2DPolyPolygon GetRoomBeside(const T2DPolyPolygon& rims, const CLineStyle& style) {
    const Turn turn = GetTurn(rims);
    if (turn == Turn::Unknown)
        return {};

    // From the moved path back to that edge, and a little further, since both are rounded
    const double    back = 1.002 * (std::abs(style.GetOffset()) - GetDistance(style)) + 2;
    CLineStyleSolid toEdge;
    toEdge.SetJoinStyle(style.GetJoinStyle(), style.GetMiter());
    toEdge.SetOffset(std::copysign(back, -style.GetOffset()));
    T2DPolyPolygon edges;
    rims.ForEachPolygon([&](std::span<const CPoint> rim) {
        const T2DArrayPoint path(rim.data(), int(rim.size()));
        const T2DArrayPoint edge = toEdge.ApplyOffset(style.ApplyOffset(path, true), true);
        if (!edge.empty())
            edges += edge;
    });

    const bool     clockwise = turn == Turn::Clockwise;
    T2DPolyPolygon room      = T2DShapeMan::GetMovedShape(edges, clockwise);
    const bool     inwards   = style.GetOffset() < 0;
    if (clockwise != inwards)
        room += T2DPolyPolygon(style.GetApproxBBox(rims.GetBBox(), true));
    return room.IsEmpty() ? CRect(rims.points[0], rims.points[0]) : room;
}

} // namespace

bool HasEdges(const CLineStyle& style) {
    return (style.IsSolid() && !style.HasValidPressureProfile()) ||
           style.IsKindOf(CLineStyleDashed::GetThisClass()) ||
           style.IsKindOf(CLineStyleCalligraphic::GetThisClass());
}

RimsOfShape::RimsOfShape(const CLineStyle& style, const T2DArrayPoint& points, const std::vector<int>& counts,
                         double resolution, const CLineStyleVisitor* visitor) {
    const double offset   = style.GetOffset();
    const bool   isOffset = std::abs(offset) > CLineStyle::epsilon, isDouble = !isOffset && IsDouble(style);
    const bool   isOnOneSide = !isOffset && !isDouble && IsOnOneSide(style);
    if (!(isOffset ? HasEdges(style) && GetDistance(style) > 1
                   : counts.size() > 1 && (isDouble || isOnOneSide)))
        return;
    rims = T2DPolyPolygon(points, counts, true);
    ThinToCut(rims.points, &rims.counts, resolution);
    if (rims.points.size() > (isOnOneSide ? GetMostPointsOnOneSide(visitor) : mostPointsToCut))
        return;
    const auto given = rims.points;
    rims.Orient(T2DShapeMan::RunsClockwise(rims));
    if (isDouble) {
        if (IsAligned(style) || rims.points == given) // else each rim has its own inner side
            turn = GetTurnOfEdges(rims);
        if (turn != Turn::Unknown && HasDashesToCut(style, rims))
            limit = GetLimitOfDashes(style, rims, resolution);
        return;
    }
    limit.area =
        isOffset ? GetRoomBeside(rims, style) : GetOwnSide(style, rims, GetWidthToInner(style) > 0, visitor);
}

bool CLineStyleHelper::Init(const CPoint* points, int count, bool isClosed) {
    if (!visitor || !points || count <= 0)
        return false;

    closed = isClosed;
    path   = {points, size_t(count)};
    if (std::abs(style.GetOffset()) > CLineStyle::epsilon) {
        style.ApplyOffset(points, count, closed, changedPath);
        path = changedPath;
    } else if (closed) {
        changedPath.assign(path.begin(), path.end());
        if (IsOnOneSide(style) || IsDouble(style))
            ThinToCut(changedPath, nullptr, resolution);
        changedPath.AddClose();
        path = changedPath;
    }
    FindLimits();
    return !path.empty();
}

bool CLineStyleHelper::HasSides() const {
    return IsOnOneSide(style) || IsDouble(style) || std::abs(style.GetOffset()) > CLineStyle::epsilon;
}

void CLineStyleHelper::FindLimits() {
    CLineStyleVisitor::Limit limit;
    Turn                     turn = Turn::Unknown;
    if (closed && (IsOnOneSide(style) || IsDouble(style))) {
        const T2DArrayPoint rim(path.data(), int(path.size()));
        if (IsDouble(style))
            turn = GetTurnOfEdges(rim);
        else if (limit.area = GetOwnSide(style, rim, GetWidthToInner(style) > 0, visitor);
                 limit.area.IsEmpty())
            limit.area = GetWoundShape(rim, GetWidthToInner(style) > 0);
        if (turn != Turn::Unknown && HasDashesToCut(style, rim))
            limit = GetLimitOfDashes(style, rim, resolution);
    }
    visitor->SetTurn(turn);
    visitor->LimitTo(std::move(limit));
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
