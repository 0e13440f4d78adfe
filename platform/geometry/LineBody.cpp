#include "platform/geometry/LineBody.h"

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
    : T2DRingBoxes(ring), ring(ring), testsLeft(testsForAnyRing + testsPerEdge * std::ssize(ring)) {}

bool T2DLineBody::Holds(T2DDblPoint point) {
    size_t length = 1;
    for (size_t i = 0; i < levels.size(); ++i)
        length *= perBox;
    return testsLeft > 0 && WindingOf(levels.size(), 0, length, point) != 0;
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
