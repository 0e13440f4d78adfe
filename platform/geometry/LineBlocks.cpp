// A line of changing width, cut into pieces that can be shaded
#include "platform/geometry/Line.h"
#include "platform/geometry/Winding.h"

#include <algorithm>
#include <numbers>

namespace {

using std::numbers::pi;

constexpr int mostWedges = 256; // of one arc

T2DDblPoint Along(T2DDblPoint from, T2DDblSize direction, double length) {
    return {from.x + direction.cx * length, from.y + direction.cy * length};
}

// A place on the centre line
struct Station {
    T2DDblPoint centre;
    double      pressure, halfWidth;
};

void AddBlocks(const Station& from, const Station& to, T2DDblSize normal, T2DLEPolygons& outer,
               T2DLEPolygons& inner) {
    const auto edge = [&](const Station& at, int side) {
        return Along(at.centre, normal, side * at.halfWidth);
    };
    outer.push_back({{from.centre, edge(from, 1), edge(to, 1), to.centre}, 4, from.pressure, to.pressure});
    inner.push_back({{edge(from, -1), from.centre, to.centre, edge(to, -1)}, 4, from.pressure, to.pressure});
}

// The angle from one rim point to the other; above 0 it turns clockwise on the page.
double GetSweep(T2DDblPoint centre, T2DDblPoint from, T2DDblPoint to) {
    const T2DVector a(centre, from), b(centre, to);
    return std::atan2(a.x * b.y - a.y * b.x, a.x * b.x + a.y * b.y);
}

// Clockwise for the outer side, else the other way round
void AddWedges(T2DDblPoint centre, T2DDblPoint from, T2DDblPoint to, double sweep, double tolerance,
               bool outer, double pressure, T2DLEPolygons& out) {
    const double first = centre.Distance(from), last = centre.Distance(to);
    const int steps = std::clamp(ToInt(std::ceil(sweep * std::sqrt(std::max(first, last) / (8 * tolerance)))),
                                 1, mostWedges);
    const double start = T2DVector(centre, from).AntiClockwiseAngle();
    for (int step = 1; step <= steps; ++step) {
        const double      share = double(step) / steps, angle = start + (outer ? sweep : -sweep) * share;
        const T2DDblPoint rim =
            step == steps ? to
                          : Along(centre, {std::cos(angle), std::sin(angle)}, Between(first, last, share));
        out.push_back({{from, outer ? rim : centre, outer ? centre : rim}, 3, pressure, pressure});
        from = rim;
    }
}

} // namespace

void T2DLineExpander::GenerateBlocks(const T2DArrayDblPoint& points, bool closed, double halfWidth,
                                     T2DLEPolygons* outer, T2DLEPolygons* inner) const {
    T2DArrayDblPoint even;
    even.assign({{0, 1}, {1, 1}});
    GenerateBlocksWithPressure(points, closed, even, halfWidth, outer, inner);
}

void T2DLineExpander::GenerateBlocksWithPressure(const T2DArrayDblPoint& points, bool closed,
                                                 const T2DArrayDblPoint& profile, double halfWidth,
                                                 T2DLEPolygons* outer, T2DLEPolygons* inner) const {
    outer->clear();
    inner->clear();
    T2DArrayDblPoint path = points;
    if (closed && !path.empty())
        path.push_back(path.front());
    path.erase(std::unique(path.begin(), path.end()), path.end());

    double length = 0;
    for (size_t i = 1; i < path.size(); ++i)
        length += path[i - 1].Distance(path[i]);
    if (!(length > 0) || !std::isfinite(length) || profile.empty())
        return;

    const T2DDblCurveMetrics pressures(profile, false);
    const auto               station = [&](T2DDblPoint centre, double pressure) {
        return Station{centre, pressure, halfWidth * std::max(widthOffset + widthScale * pressure, 0.0)};
    };
    const auto addCap = [&](const Station& end, T2DDblSize normal, bool start) {
        Station beyond = end;
        beyond.centre  = Along(end.centre, {-normal.cy, normal.cx}, start ? -end.halfWidth : end.halfWidth);
        if (closed || cap == Flat)
            return;
        if (cap != Round && cap != Projecting)
            return AddBlocks(start ? beyond : end, start ? end : beyond, normal, *outer, *inner);
        for (const bool isOuter : {true, false}) {
            const T2DDblPoint side = Along(end.centre, normal, isOuter ? end.halfWidth : -end.halfWidth);
            AddWedges(end.centre, start ? beyond.centre : side, start ? side : beyond.centre, pi / 2,
                      tolerance, isOuter, end.pressure, isOuter ? *outer : *inner);
        }
    };

    Station last   = station(path[0], pressures.GetPointAtParam(0).y);
    double  passed = 0;
    auto    next   = profile.begin();
    for (size_t i = 1; i < path.size(); ++i) {
        const double     segment = path[i - 1].Distance(path[i]), end = passed + segment;
        const T2DDblSize normal((path[i].y - path[i - 1].y) / segment, (path[i - 1].x - path[i].x) / segment);
        const auto       reach = [&](const Station& to) {
            AddBlocks(std::exchange(last, to), to, normal, *outer, *inner);
        };
        if (i == 1)
            addCap(last, normal, true);
        for (double before = passed; next != profile.end() && next->x * length < end; ++next)
            if (const double at = next->x * length; at > before) {
                reach(station(PointBetween(path[i - 1], path[i], (at - passed) / segment), next->y));
                before = at;
            } else if (at == before) { // a step in the profile
                last = station(last.centre, next->y);
            }
        reach(station(path[i], pressures.GetPointAtParam(end / length).y));
        if (i + 1 == path.size())
            addCap(last, normal, false);
        passed = end;
    }
}

T2DLEPolygons T2DLineExpander::JoinBlocks(bool outer, const T2DLEPolygons& blocks, bool closed) const {
    const int startEdge = outer ? 1 : 0, endEdge = outer ? 2 : 3, endCentre = outer ? 3 : 2;

    T2DLEPolygons joined;
    joined.reserve(blocks.size());
    const auto joinLastTo = [&](T2DDblPoint& to) {
        const T2DDblPoint centre = joined.back().points[endCentre];
        T2DDblPoint&      from   = joined.back().points[endEdge];
        if (from == to || from == centre || to == centre)
            return;
        double sweep = GetSweep(centre, from, to) * (outer ? 1 : -1);
        if (sweep < 1e-9 - pi) // a line that turns straight back is open on both sides
            sweep = pi;
        if (sweep <= 0)
            return;

        const double stretch = 1 / std::cos(sweep / 2), radius = centre.Distance(from);
        if (radius * (stretch - 1) <= tolerance || (join == Mitred && stretch <= std::min(miterLimit, 1e4))) {
            const double turn = std::tan(sweep / 2) * (outer ? 1 : -1), ratio = centre.Distance(to) / radius;
            const T2DVector  normal(centre, from);
            const T2DDblSize miter(normal.x - normal.y * turn, normal.y + normal.x * turn);
            from = Along(centre, miter, 1);
            to   = std::abs(ratio - 1) < 1e-9 ? from : Along(centre, miter, ratio);
        } else {
            AddWedges(centre, from, to, sweep, join == Rounded ? tolerance : HUGE_VAL, outer,
                      joined.back().endPressure, joined);
        }
    };

    for (T2DLEPolygon block : blocks) {
        if (!joined.empty() && joined.back().count == 4 && block.count == 4)
            joinLastTo(block.points[startEdge]);
        joined.push_back(block);
    }
    if (closed && joined.size() > 1 && joined.front().count == 4 && joined.back().count == 4) {
        T2DDblPoint start = joined.front().points[startEdge];
        joinLastTo(start);
        joined.front().points[startEdge] = start;
    }
    return joined;
}

T2DLineExpander::Shape T2DLineExpander::EnsureConvex(const T2DLEPolygon& polygon, bool) {
    double area = 0;
    for (int i = 2; i < std::min(polygon.count, 4); ++i)
        area += T2DWinding::Cross(polygon.points[0], polygon.points[i - 1], polygon.points[i]);
    return !(area > 1e-9) ? NoArea : polygon.count == 3 ? Wedge : Block;
}
