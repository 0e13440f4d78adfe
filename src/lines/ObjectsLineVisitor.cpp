#include "src/lines/ObjectsLineVisitor.h"

#include "platform/geometry/Clip.h"
#include "platform/geometry/LineBody.h"
#include "platform/geometry/MovedRims.h"
#include "src/lines/LineStyleSolid.h"
#include "src/lines/LineStyleSolidHelper.h"
#include "src/lines/Step.h"

#include <algorithm>
#include <utility>

namespace TovixGDI {
namespace {

// All of it lies near its start. That its ends lie near each other is not enough: it may have gone round.
bool IsShorterThan(const T2DArrayPoint& edge, int length) {
    return !edge.empty() && std::all_of(edge.rbegin(), edge.rend(), [&](CPoint point) {
        return Step::Between(edge.front(), point).Length() + 0.5 < length;
    });
}

// A point of an edge always lies on the body's outline: it is inside when the body covers all around it.
bool IsBuried(CPoint point, T2DLineBody& body) {
    constexpr Step probes[] = {{1.5, 0.5}, {-0.5, 1.5}, {-1.5, -0.5}, {0.5, -1.5}};
    return std::ranges::all_of(probes, [&](Step probe) {
        return body.Holds({point.x + probe.x, point.y + probe.y});
    });
}

// Where the stretch between them comes out of the body
CPoint FindExit(CPoint buried, CPoint open, T2DLineBody& body) {
    for (CPoint half; (half = PointBetween(buried, open, 0.5).Round()) != buried && half != open;)
        (IsBuried(half, body) ? buried : open) = half;
    return open;
}

// At the ends of a wide line an edge can fold back into the line's own body. That of a path which comes back
// to its start, or crosses itself there, begins where it leaves the body.
void RemoveTailBack(T2DArrayPoint& edge, T2DLineBody& body) {
    auto start = edge.begin();
    for (; start != edge.end() && IsBuried(*start, body); ++start) {
        if (start + 1 == edge.end())
            continue;
        // A sharp corner has the body almost all around it, so the stretch to it is asked as well.
        const CPoint half = PointBetween(*start, start[1], 0.5).Round();
        const bool   soon = !IsBuried(half, body);
        if (soon || !IsBuried(start[1], body)) {
            *start = FindExit(*start, soon ? half : start[1], body);
            break;
        }
    }
    edge.erase(edge.begin(), start);
}

void RemoveTailBacks(T2DArrayPoint& edge, T2DLineBody& body) {
    for (int end = 0; end < 2; ++end) {
        std::ranges::reverse(edge); // the last end first
        RemoveTailBack(edge, body);
    }
}

} // namespace

void CObjectsLineVisitor::ExpectPoints(size_t count) {
    inner.reserve(2 * count + 1); // becomes the whole polygon
    outer.reserve(count);
}

void CObjectsLineVisitor::LimitTo(Limit value) {
    if (!inRims)
        limit = std::move(value);
}

void CObjectsLineVisitor::SetTurn(Turn value) {
    if (!inRims)
        turn = value;
}

void CObjectsLineVisitor::BeginRims(Limit area, Turn value) {
    limit  = std::move(area);
    turn   = value;
    inRims = true;
}

void CObjectsLineVisitor::EndRims() {
    GenerateRims();
    inRims = false;
    Flush();
    limit = {};
    turn  = Turn::Unknown;
}

void CObjectsLineVisitor::ClosePolygon(bool closed) {
    if (closed) {
        outer.AddClose();
        inner.AddClose();
    }
    if (outerLineWidth != 0 && innerLineWidth != 0)
        GenerateMultipleLines(closed);
    else
        GenerateSingleLine();
}

void CObjectsLineVisitor::GenerateSingleLine() {
    if (!IsShorterThan(inner, restriction)) {
        inner.AppendReverse(outer);
        inner.AddClose();
        if (isOuterLine && !limit.outerArea.IsEmpty())
            Append(outerLines, std::move(inner));
        else
            VisitPolygon(std::move(inner));
    }
    inner.clear();
    outer.clear();
}

void CObjectsLineVisitor::GenerateMultipleLines(bool closed) {
    if (closed && turn != Turn::Unknown) {
        Append(innerRims, std::exchange(inner, {}));
        Append(outerRims, std::exchange(outer, {}));
        if (!inRims)
            GenerateRims();
        return;
    }
    T2DArrayPoint innerEdge = std::exchange(inner, {});
    T2DArrayPoint outerEdge = std::exchange(outer, {});
    T2DArrayPoint body      = innerEdge;
    body.AppendReverse(outerEdge);
    body.AddClose();

    innerEdge.CleanInnerLoops(body);
    outerEdge.CleanInnerLoops(body);
    if (closed) {
        innerEdge.AddClose();
        outerEdge.AddClose();
    } else if (!body.empty()) {
        T2DLineBody filled(body);
        RemoveTailBacks(innerEdge, filled);
        RemoveTailBacks(outerEdge, filled);
    }

    // The edges come back through this visitor as single lines, which set both widths to 0.
    const int innerWidth = innerLineWidth, outerWidth = outerLineWidth;
    GenerateMultipleLine(innerEdge, innerWidth, closed);
    isOuterLine = true;
    GenerateMultipleLine(outerEdge, outerWidth, closed);
    isOuterLine    = false;
    innerLineWidth = innerWidth;
    outerLineWidth = outerWidth;
}

void CObjectsLineVisitor::GenerateRims() {
    const int innerWidth = innerLineWidth, outerWidth = outerLineWidth;
    for (const auto& [rims, width] : {std::pair(&innerRims, innerWidth), {&outerRims, outerWidth}}) {
        isOuterLine = rims == &outerRims;
        // Where there is just no room, the rims of a ring cross each other again and again, as rounding has
        // it.
        const double thinnest = width / 10.;
        T2DShapeMan::GetMovedShape(std::exchange(*rims, {}), turn == Turn::Clockwise, thinnest)
            .ForEachPolygon([&](std::span<const CPoint> rim) {
                GenerateMultipleLine(T2DArrayPoint(rim.data(), int(rim.size())), width, true);
            });
    }
    isOuterLine    = false;
    innerLineWidth = innerWidth;
    outerLineWidth = outerWidth;
}

void CObjectsLineVisitor::GenerateMultipleLine(const T2DArrayPoint& edge, int width, bool closed) {
    if (IsShorterThan(edge, restriction))
        return;
    CLineStyleSolid thinLine(width);
    thinLine.SetJoinStyle(join);
    thinLine.SetLineCap(cap);
    CLineStyleSolidHelper(thinLine, this, resolution).GenerateSegment(edge, closed);
}

void CObjectsLineVisitor::Append(T2DPolyPolygon& to, T2DArrayPoint&& polygon) {
    if (polygon.empty())
        return;
    to.counts.push_back(int(polygon.size()));
    if (to.points.empty() && to.points.capacity() <= polygon.capacity())
        to.points.swap(polygon);
    else
        to.points.insert(to.points.end(), polygon.begin(), polygon.end());
}

bool CObjectsLineVisitor::CutToLimit(T2DPolyPolygon& line) {
    if (!IsLimited())
        return true;
    const auto cut = [this](T2DPolyPolygon& lines, const T2DPolyPolygon& area) {
        constexpr size_t many = 4096;
        if (lines.IsEmpty())
            return true;
        auto within = T2DShapeMan::IntersectInPieces(lines, T2DFill::Winding, area, T2DFill::EvenOdd,
                                                     area.points.size() > many ? 0.5 : 3, GetVisibleArea());
        if (!within)
            return false;
        lines = *std::move(within);
        std::ranges::reverse(lines.points); // pieces have their rims the other way round
        std::ranges::reverse(lines.counts);
        return true;
    };
    const bool isCut = cut(line, limit.area);
    if (limit.outerArea.IsEmpty())
        return isCut;
    cut(outerLines, limit.outerArea);
    line += std::exchange(outerLines, {});
    return true; // each of the two would need a clip of its own
}

} // namespace TovixGDI
