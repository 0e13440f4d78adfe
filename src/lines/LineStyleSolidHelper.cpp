#include "src/lines/LineStyleSolidHelper.h"

#include "platform/base/Verify.h"
#include "platform/geometry/Seen.h"

#include <algorithm>
#include <numbers>

namespace TovixGDI {
namespace {

constexpr double pi               = std::numbers::pi;
constexpr double quarterTurn      = pi / 2;
constexpr int    mostQuarterSteps = 256; // a radius of 50,000 resolutions is still right within a quarter

Step Turn(double angle) { return {std::cos(angle), std::sin(angle)}; }

CPoint Truncated(CPoint start, Step step) {
    return {ToInt(start.x + std::trunc(step.x)), ToInt(start.y + std::trunc(step.y))};
}

// Of two stretches, not of the endless lines: those of a nib may meet far outside anything that it touched.
std::optional<CPoint> Crossing(CPoint start1, CPoint end1, CPoint start2, CPoint end2) {
    const Step   first       = Step::Between(start1, end1);
    const Step   second      = Step::Between(start2, end2);
    const double denominator = first.Cross(second);
    if (denominator == 0)
        return std::nullopt;

    const Step   apart       = Step::Between(start1, start2);
    const double alongFirst  = apart.Cross(second) / denominator;
    const double alongSecond = apart.Cross(first) / denominator;
    if (alongFirst < 0 || alongFirst > 1 || alongSecond < 0 || alongSecond > 1)
        return std::nullopt;
    return (first * alongFirst).From(start1);
}

struct ThinLines {
    int outer = 0, inner = 0;
};

ThinLines GetThinLines(CLineStyle::MultiStyle multiStyle, int width) {
    switch (multiStyle) {
    case CLineStyle::Multi_ThickInner:
        return {width / 4, width / 2};
    case CLineStyle::Multi_ThickOuter:
        return {width / 2, width / 4};
    case CLineStyle::Multi_ThickInnerOuter:
        return {width / 2, width / 2};
    case CLineStyle::Multi_ThinInnerOuter:
        return {width / 4, width / 4};
    default:
        TC_VERIFY(multiStyle == CLineStyle::Multi_None);
        return {};
    }
}

template <class Iterator>
Iterator FindOther(CPoint than, Iterator from, Iterator end) {
    return std::find_if(from, end, [than](CPoint point) { return point != than; });
}

// In a bend that is tighter than half the line, the edge on the inside runs backwards, across the line. So it
// begins behind all corners that take it back to where it began; or nearly there, if a stretch beside the
// corner is too short for it. After a quarter turn it may come back.
template <class Iterator>
Iterator SkipTightEnd(Iterator start, Iterator end, double aside) {
    Iterator corner = FindOther(*start, start, end);
    if (corner == end)
        return start;
    Step   ahead      = Step::Between(*start, *corner);
    double roomBefore = ahead.Length();
    ahead             = ahead / roomBefore;
    for (Step unit = ahead; unit.Dot(ahead) > 0;) {
        const Iterator next = FindOther(*corner, corner, end);
        if (next == end)
            break;
        const Step   after     = Step::Between(*corner, *next);
        const double room      = after.Length() / 2; // the rest is for the next corner
        const Step   unitAfter = after / after.Length();
        const double turn      = unit.Cross(unitAfter) * aside;
        if (turn > 0) {
            // From the corner to where the edges cross. Without room for that they turn about the corner,
            // which takes them back by half the line at most.
            const double back    = turn / (1 + unit.Dot(unitAfter));
            const bool   hasRoom = back <= std::min(room, roomBefore);
            const Step   crossing =
                unit.Inward() * aside - unit * (hasRoom ? back : std::min(back, std::abs(aside)));
            const double least = hasRoom ? 0 : std::abs(aside) / 4;
            if (ahead.Dot(Step::Between(*start, *corner) + crossing) <= least) {
                start = corner;
                ahead = unitAfter;
            }
        }
        roomBefore = start == corner ? after.Length() : room;
        unit       = unitAfter;
        corner     = next;
    }
    return start;
}

// What a thin line runs along
std::span<const CPoint> CutTightEnds(std::span<const CPoint> path, double aside) {
    const auto first = SkipTightEnd(path.begin(), path.end(), aside);
    const auto last  = SkipTightEnd(path.rbegin(), path.rend(), -aside).base();
    return first < last ? std::span(first, last) : std::span<const CPoint>();
}

// Takes from the pull what is used up by the first stretches, and answers where the next one begins, into
// which the rest reaches.
template <class Iterator>
Iterator SkipPulled(Iterator start, Iterator end, double& pull) {
    for (Iterator next = FindOther(*start, start, end); FindOther(*next, next, end) != end;
         next          = FindOther(*start, start, end)) {
        const double length = Step::Between(*start, *next).Length();
        if (pull < length)
            break;
        pull -= length;
        start = next;
    }
    return start;
}

// For who draws the two edges one after the other
class OneEdge final : public CLineStyleVisitor {
public:
    OneEdge(CLineStyleVisitor& whole, bool isInner) : whole(whole), isInner(isInner) {}

    void AddInnerPoint(const CPoint& point) override {
        if (isInner)
            whole.AddInnerPoint(point);
    }
    void AddOuterPoint(const CPoint& point) override {
        if (!isInner)
            whole.AddOuterPoint(point);
    }
    void VisitObject(const T2DLtGeneral&, const CChain&, int) override {}
    void VisitOutline(const T2DOutline&) override {}

private:
    CLineStyleVisitor& whole;
    const bool         isInner;
};

} // namespace

CLineStyleSolidHelper::CLineStyleSolidHelper(const CLineStyle& style, CLineStyleVisitor* visitor,
                                             double resolution)
    : CLineStyleHelper(style, visitor, resolution), width(style.GetWidth()),
      innerWidth(width * style.GetInnerWidthScalar()), outerWidth(width * style.GetOuterWidthScalar()) {
    if (resolution > 0) {
        stepsByWidth = std::clamp(ToInt(width / (8 * resolution)), 0, mostQuarterSteps);

        // A chord of angle a strays r a^2 / 8 from its arc; a quarter of the resolution is allowed.
        const double radius = std::max({std::abs(innerWidth), std::abs(outerWidth), std::abs(width) / 2});
        stepsByFlatness     = std::fmin(quarterTurn * std::sqrt(radius / (2 * resolution)), mostQuarterSteps);
        quarterSteps        = std::max({stepsByWidth, ToInt(std::ceil(stepsByFlatness)), 2});
    }
    if (HasRoundCaps())
        capTurn = Turn(-quarterTurn / quarterSteps);
}

void CLineStyleSolidHelper::Generate(const CPoint* points, int count, bool isClosed) {
    if (!(std::abs(width) > CLineStyle::epsilon) || !Init(points, count, isClosed))
        return;
    if (!closed)
        taper = style.GetTaper();
    ProcessLineEnds();
    // Of long lines each stripe of a page outlines its own part; thin ones cost many times as much.
    if (!taper && (HasThinLines() || path.size() > 256))
        KeepSeen();
    if (Outline())
        visitor->Flush();
}

void CLineStyleSolidHelper::GenerateCalligraphic(const CPoint* points, int count, bool isClosed,
                                                 T2DDblSize nibOffset) {
    if (!Init(points, count, isClosed))
        return;
    nib = Step{nibOffset.cx, nibOffset.cy} * 2;
    ProcessLineEnds();
    if (Outline())
        visitor->Flush();
}

void CLineStyleSolidHelper::GenerateSegment(std::span<const CPoint> piece, bool isClosed) {
    path   = piece;
    closed = isClosed;
    StraightenEnds();
    if (std::abs(width) > CLineStyle::epsilon)
        Outline();
}

std::span<const CPoint> CLineStyleSolidHelper::Straighten(std::span<const CPoint> piece) {
    path   = piece;
    closed = false;
    StraightenEnds();
    return path;
}

bool CLineStyleSolidHelper::Outline() {
    if (!HasLength(path))
        return false;
    SetUpVisitor();
    if (!closed && (HasThinLines() || taper))
        OutlineEdges();
    else
        Trace(path);
    visitor->ClosePolygon(closed);
    return true;
}

// Each from where it really begins
void CLineStyleSolidHelper::OutlineEdges() {
    auto alongInner = path, alongOuter = path;
    if (HasThinLines()) {
        alongInner = CutTightEnds(path, innerWidth);
        alongOuter = CutTightEnds(path, -outerWidth);
    }
    if (!taper && alongInner.size() == path.size() && alongOuter.size() == path.size())
        return Trace(path);

    const auto trace = [&](std::span<const CPoint> along, bool isInner) {
        if (!HasLength(along))
            return;
        OneEdge               edge(*visitor, isInner);
        CLineStyleSolidHelper tracer(style, &edge, resolution);
        if (taper)
            along = tracer.PullEnds(along, *taper, isInner);
        tracer.Trace(along);
    };
    trace(alongInner, true);
    trace(alongOuter, false);
}

// A taper is measured along the path, which may be a curve of many short stretches. Answers those that are
// left for this edge.
std::span<const CPoint> CLineStyleSolidHelper::PullEnds(std::span<const CPoint>  points,
                                                        const CLineStyle::Taper& pulls, bool isInner) {
    const auto [atStart, atEnd] = isInner ? std::pair(pulls[0], pulls[1]) : std::pair(pulls[2], pulls[3]);
    double     startLeft = atStart, endLeft = atEnd;
    const auto first = SkipPulled(points.begin(), points.end(), startLeft);
    const auto last  = SkipPulled(points.rbegin(), std::reverse_iterator(first), endLeft).base();

    const double atFirst = atStart - startLeft, atLast = atEnd - endLeft;
    taper = {pulls[0] - atFirst, pulls[1] - atLast, pulls[2] - atFirst, pulls[3] - atLast};
    return {first, last};
}

void CLineStyleSolidHelper::Trace(std::span<const CPoint> points) {
    auto next = FindOther(points.front(), points.begin(), points.end());
    // Around the inside of a corner the edges cross some way from it. The first and the last stretch of a
    // thin line have all their length for that.
    const bool hasThinEnds = !closed && HasThinLines();
    Segment    before      = MakeSegment(points.front(), *next);
    if (hasThinEnds)
        before.share = 1;
    if (taper) {
        before.innerStart = (before.unit * (*taper)[0]).From(before.innerStart);
        before.outerStart = (before.unit * (*taper)[2]).From(before.outerStart);
    }
    if (!closed)
        StartCap(before);

    for (++next; next != points.end(); ++next) {
        if (*next == before.to)
            continue;
        Segment after = MakeSegment(before.to, *next);
        if (hasThinEnds && FindOther(*next, next, points.end()) == points.end())
            after.share = 1;
        Join(before, after);
        before = after;
    }

    if (taper) {
        before.innerEnd = (before.unit * -(*taper)[1]).From(before.innerEnd);
        before.outerEnd = (before.unit * -(*taper)[3]).From(before.outerEnd);
    }
    if (closed)
        Join(before, MakeSegment(before.to, *FindOther(before.to, points.begin(), points.end())));
    else
        EndCap(before);
}

void CLineStyleSolidHelper::KeepSeen() {
    std::optional<CRect> area  = visitor->GetVisibleArea();
    const double         reach = style.GetReach();
    if (!area || !std::isfinite(reach))
        return;
    const int margin = ToInt(std::ceil(reach));
    area->InflateRect(margin, margin);
    T2DShapeMan::AssignSeen(straightened, path, *area);
    path = straightened;
}

// A piece of a curve can begin or end a unit or so from one of its points. Rounding turns such a stretch by
// any angle, and a wide line would take that for a corner.
void CLineStyleSolidHelper::StraightenEnds() {
    if (closed || path.size() < 3 || path.front() == path.back())
        return;
    const auto isAwayFrom = [shortest = std::abs(width) / 100](CPoint end) {
        return [=](CPoint point) { return Step::Between(end, point).Length() >= shortest; };
    };
    const auto bends = path.subspan(1, path.size() - 2);
    const auto first = std::ranges::find_if(bends, isAwayFrom(path.front()));
    const auto last  = std::find_if(bends.rbegin(), bends.rend(), isAwayFrom(path.back())).base();
    if (first == bends.begin() && last == bends.end())
        return;

    straightened.assign(1, path.front());
    if (first < last)
        straightened.insert(straightened.end(), first, last);
    straightened.push_back(path.back());
    path = straightened;
}

void CLineStyleSolidHelper::SetUpVisitor() {
    const ThinLines thin = GetThinLines(style.GetMultiStyle(), RoundHalfUp(width));
    visitor->OuterLine(thin.outer);
    visitor->InnerLine(thin.inner);
    visitor->SetJoin(style.GetJoinStyle(), CLineStyle::defaultMiterLimit);
    visitor->SetLineCap(style.GetLineCap());
    visitor->SetResolution(resolution);

    // Generous: memory that is never touched costs less than moving what is there.
    const size_t perCorner =
        style.GetJoinStyle() == CLineStyle::Join_Rounded ? std::min(quarterSteps + 3, 16) : 3;
    visitor->ExpectPoints(path.size() * perCorner + GetPointsPerCap());
}

inline CLineStyleSolidHelper::Segment CLineStyleSolidHelper::MakeSegment(CPoint from, CPoint to) const {
    const Step step = Step::Between(from, to);
    const Step unit = step / step.Length();

    Step toInner = unit.Inward() * innerWidth;
    Step toOuter = unit.Inward() * -outerWidth;
    if (nib) {
        const Step across = step.Cross(*nib) >= 0 ? *nib : -*nib;
        toInner           = across * style.GetInnerWidthScalar();
        toOuter           = across * -style.GetOuterWidthScalar();
    }

    return {from, to, step, unit, toInner.From(from), toInner.From(to), toOuter.From(from), toOuter.From(to)};
}

inline void CLineStyleSolidHelper::Add(Side side, CPoint point) {
    if (side == Side::Inner)
        visitor->AddInnerPoint(point);
    else
        visitor->AddOuterPoint(point);
}

// --- Caps ---

bool CLineStyleSolidHelper::HasRoundCaps() const {
    return HasCaps() &&
           (style.GetLineCap() == CLineStyle::Round || style.GetLineCap() == CLineStyle::Projecting);
}

void CLineStyleSolidHelper::StartCap(const Segment& first) {
    if (HasRoundCaps()) {
        RoundCap(first.innerStart, first.outerStart, first.unit, {-1, 0});
    } else if (HasCaps() && style.GetLineCap() == CLineStyle::Extended) {
        const Step back = first.unit * (-width / 2);
        visitor->AddInnerPoint(back.From(first.innerStart));
        visitor->AddOuterPoint(back.From(first.outerStart));
    }
    visitor->AddInnerPoint(first.innerStart);
    visitor->AddOuterPoint(first.outerStart);
}

void CLineStyleSolidHelper::EndCap(const Segment& last) {
    visitor->AddInnerPoint(last.innerEnd);
    visitor->AddOuterPoint(last.outerEnd);
    if (HasRoundCaps()) {
        RoundCap(last.innerEnd, last.outerEnd, last.unit, {0, 1});
    } else if (HasCaps() && style.GetLineCap() == CLineStyle::Extended) {
        const Step ahead = last.unit * (width / 2);
        visitor->AddInnerPoint(ahead.From(last.innerEnd));
        visitor->AddOuterPoint(ahead.From(last.outerEnd));
    }
}

// A quarter circle on each side. `from` is where the inner one starts: x along the path, y to the inner side.
void CLineStyleSolidHelper::RoundCap(CPoint inner, CPoint outer, Step unit, Step from) {
    const Step toCentre = Step::Between(inner, outer) / 2;
    Step       spoke    = from * (width / 2);
    for (int i = 0; i <= quarterSteps; ++i, spoke = spoke.Turned(capTurn)) {
        const Step along  = toCentre + unit * spoke.x;
        const Step across = unit.Inward() * spoke.y;
        visitor->AddInnerPoint((along + across).From(inner));
        visitor->AddOuterPoint((along - across).From(inner));
    }
}

// --- Joins ---

inline void CLineStyleSolidHelper::Join(const Segment& before, const Segment& after) {
    if (nib)
        NibJoin(before, after);
    else if (style.GetJoinStyle() == CLineStyle::Join_Rounded && style.IsMultiStyleNone())
        RoundJoin(before, after);
    else
        DirectJoin(before, after);
}

void CLineStyleSolidHelper::DirectJoin(const Segment& before, const Segment& after) {
    // The mean of the two inner normals is as long as the cosine of half the turn; the miter is its inverse.
    const Step   mean        = (before.unit + after.unit).Inward() / 2;
    const double meanSquared = mean.Dot(mean);
    const double turn        = before.step.Cross(after.step);

    if (turn == 0 || meanSquared * width * width / 4 < 1e-9) { // straight on, or straight back
        visitor->AddInnerPoint(before.innerEnd);
        visitor->AddOuterPoint(before.outerEnd);
        if (after.innerStart != before.innerEnd)
            visitor->AddInnerPoint(after.innerStart);
        if (after.outerStart != before.outerEnd)
            visitor->AddOuterPoint(after.outerStart);
        return;
    }

    const CPoint corner  = after.from;
    const Side   inside  = turn > 0 ? Side::Inner : Side::Outer;
    const Side   outside = turn > 0 ? Side::Outer : Side::Inner;
    const auto   miter   = [&](Side side) {
        return mean * ((side == Side::Inner ? innerWidth : -outerWidth) / meanSquared);
    };
    // Nudged, lest a miter that is whole but for its last digit lose a unit by truncation. A line of less
    // than two units would lose all its width: its corners are rounded as its edges are.
    const auto tip = [&](Step step) {
        return std::abs(width) < 2 ? step.From(corner) : Truncated(corner, step * (1 + 1e-12));
    };

    // Where the edges do not cross within half of both segments, whose other halves are for their other
    // corners, they pivot on the corner, which winding hides.
    const Step crossing = miter(inside);
    if ((before.step * before.share + crossing).Dot(before.step) > 0 &&
        (after.step * after.share - crossing).Dot(after.step) > 0) {
        Add(inside, tip(crossing));
    } else {
        Add(inside, before.End(inside));
        Add(inside, corner);
        Add(inside, after.Start(inside));
    }

    const double limit = style.GetMiter();
    if (style.GetJoinStyle() == CLineStyle::Join_Beveled || limit * limit * meanSquared < 1) {
        Add(outside, before.End(outside));
        Add(outside, after.Start(outside));
    } else {
        Add(outside, tip(miter(outside)));
    }
}

void CLineStyleSolidHelper::RoundJoin(const Segment& before, const Segment& after) {
    const double turn  = before.step.Cross(after.step);
    const double ahead = before.step.Dot(after.step);
    if (turn == 0 && ahead > 0)
        return;
    if (after.innerStart == before.innerEnd && after.outerStart == before.outerEnd) {
        visitor->AddInnerPoint(before.innerEnd);
        visitor->AddOuterPoint(before.outerEnd);
        return;
    }

    const CPoint corner  = after.from;
    const Side   inside  = turn >= 0 ? Side::Inner : Side::Outer;
    const Side   outside = turn >= 0 ? Side::Outer : Side::Inner;
    const double radius  = turn >= 0 ? -outerWidth : innerWidth;
    const CPoint leaving = before.End(inside), entering = after.Start(inside);
    if (radius == 0) // nothing to round; and no other half of the line hides where the edges pass each other
        return DirectJoin(before, after);

    Arc(outside, corner, before.unit.Inward() * radius, turn == 0 ? pi : std::atan2(turn, ahead));
    Add(inside, leaving);
    if (corner != leaving)
        Add(inside, corner);
    if (corner != entering)
        Add(inside, entering);
}

inline int CLineStyleSolidHelper::GetArcSteps(double angle) const {
    if (!(resolution > 0))
        return 4;
    const double quarters      = std::abs(angle) / quarterTurn;
    const int    tensOfDegrees = int(quarters * 9 + 0.9999999999);
    return std::max({stepsByWidth * tensOfDegrees / 9, int(stepsByFlatness * quarters) + 1, 2});
}

inline void CLineStyleSolidHelper::Arc(Side side, CPoint centre, Step from, double angle) {
    const int  steps = GetArcSteps(angle);
    const Step turn  = Turn(angle / steps);

    CPoint last = from.From(centre);
    Add(side, last);
    for (int i = 0; i < steps; ++i) {
        from               = from.Turned(turn);
        const CPoint point = from.From(centre);
        if (point != last)
            Add(side, point);
        last = point;
    }
}

void CLineStyleSolidHelper::NibJoin(const Segment& before, const Segment& after) {
    for (const Side side : {Side::Inner, Side::Outer}) {
        const auto crossing =
            Crossing(before.Start(side), before.End(side), after.Start(side), after.End(side));
        if (!crossing)
            continue;
        const Side other = side == Side::Inner ? Side::Outer : Side::Inner;
        Add(side, *crossing);
        Add(other, before.End(other));
        Add(other, after.Start(other));
        return;
    }
    visitor->AddOuterPoint(before.outerEnd);
    visitor->AddInnerPoint(before.innerEnd);
    visitor->AddInnerPoint(after.innerStart);
    visitor->AddOuterPoint(after.outerStart);
}

} // namespace TovixGDI
