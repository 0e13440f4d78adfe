#include "platform/geometry/LineBody.h"

#include "platform/geometry/Line.h"
#include "platform/geometry/Winding.h"

#include <algorithm>

namespace {

constexpr int64_t testsForAnyRing = 1 << 23;
constexpr int64_t testsPerEdge    = 128;

CRect Joined(const CRect& a, const CRect& b) { // also where one has no area
    return {std::min(a.left, b.left), std::min(a.top, b.top), std::max(a.right, b.right),
            std::max(a.bottom, b.bottom)};
}

bool Reaches(const CRect& box, T2DDblPoint point) {
    return box.left <= point.x && point.x <= box.right && box.top <= point.y && point.y <= box.bottom;
}

} // namespace

T2DRingBoxes::T2DRingBoxes(const T2DArrayPoint& ring) {
    std::vector<CRect> parts;
    parts.reserve(ring.size());
    for (size_t i = 0; i < ring.size(); ++i) {
        const CPoint end = ring[i + 1 < ring.size() ? i + 1 : 0];
        parts.push_back(Joined({ring[i], ring[i]}, {end, end}));
    }
    while (parts.size() > 1) {
        std::vector<CRect> wholes;
        for (size_t i = 0; i < parts.size(); ++i) {
            if (i % perBox == 0)
                wholes.push_back(parts[i]);
            wholes.back() = Joined(wholes.back(), parts[i]);
        }
        levels.push_back(wholes);
        parts = std::move(wholes);
    }
}

T2DLineBody::T2DLineBody(const T2DArrayPoint& ring)
    : T2DRingBoxes(ring), ring(ring), testsLeft(testsForAnyRing + testsPerEdge * std::ssize(ring)) {
    // What is no longer than the line is wide may lead back round a corner, where winding leaves small holes.
    // So may all of a rugged coast, which has hundreds of sides.
    constexpr double mostSides = 256;
    double           area = 0, length = 0;
    for (size_t i = 0; i < ring.size(); ++i) {
        area += T2DWinding::Cross(ring[0], At(i), At(i + 1)) / 2;
        length += T2DDblPoint(At(i)).Distance(At(i + 1));
    }
    width    = 2 * std::abs(area) / length;
    longSide = std::max(width, length / mostSides);
}

bool T2DLineBody::Holds(T2DDblPoint point) {
    size_t length = 1;
    for (size_t i = 0; i < levels.size(); ++i)
        length *= perBox;
    return testsLeft > 0 && WindingOf(levels.size(), 0, length, point) != 0;
}

bool T2DLineBody::SurroundsMiddle(T2DDblPoint from, T2DDblPoint to, double aside) {
    T2DVector along(from, to);
    if (along.Mod() == 0)
        return true;
    along.Normalize();
    const T2DDblPoint middle = PointBetween(from, to, 0.5);
    const T2DDblSize  step(along.y * aside, -along.x * aside);
    return Holds({middle.x + step.cx, middle.y + step.cy}) && Holds({middle.x - step.cx, middle.y - step.cy});
}

// The side of a star that is drawn in one stroke may be buried in its middle and open at both ends.
bool T2DLineBody::Surrounds(T2DDblPoint from, T2DDblPoint to) {
    if (!SurroundsMiddle(from, to))
        return false;
    if (!(from.Distance(to) > longSide))
        return true;

    std::vector<double> crossings; // with the outline, as shares of the way
    T2DDblRect          area(from.x, to.x, from.y, to.y);
    area.NormalizeRect();
    FindLast(area, 0, ring.size() - 1, [&](size_t i) {
        using T2DWinding::Cross;
        const T2DDblPoint a = At(i), b = At(i + 1);
        const double      fromSide = Cross(a, b, from), toSide = Cross(a, b, to);
        if (fromSide * toSide < 0 && Cross(from, to, a) * Cross(from, to, b) <= 0)
            crossings.push_back(fromSide / (fromSide - toSide));
        return --testsLeft <= 0;
    });
    crossings.push_back(1);
    std::ranges::sort(crossings);
    constexpr double least = 1.0 / 32; // next to where edges cross they may seem open
    double           start = 0;
    for (const double end : crossings) {
        if (end - start > least &&
            !SurroundsMiddle(PointBetween(from, to, start), PointBetween(from, to, end), GetRounding()))
            return false;
        start = end;
    }
    return true;
}

// Past a point that its box does not reach, a stretch winds as the straight line between its ends does.
int T2DLineBody::WindingOf(size_t level, size_t first, size_t length, T2DDblPoint point) {
    const size_t last = std::min(first + length, ring.size());
    if (level == 0 || !Reaches(levels[level - 1][first / length], point))
        return T2DWinding::OfEdge(At(first), At(last), point);
    testsLeft -= perBox;
    const size_t part    = length / perBox;
    int          winding = 0;
    for (; first < last; first += part)
        winding += level == 1 ? T2DWinding::OfEdge(ring[first], At(first + 1), point)
                              : WindingOf(level - 1, first, part, point);
    return winding;
}
