// Removing the loops that an offset edge makes inside a line's body

#include "platform/geometry/Line.h"
#include "platform/geometry/LineBody.h"
#include "platform/geometry/Winding.h"

#include <algorithm>
#include <optional>

namespace {

constexpr size_t longestLoop = 64; // segments

// Is there ink on both sides of the segment?
bool Surrounds(T2DLineBody& body, T2DDblPoint from, T2DDblPoint to) {
    T2DVector along(from, to);
    if (along.Mod() == 0)
        return true;
    along.Normalize();
    const T2DDblPoint middle = PointBetween(from, to, 0.5);
    const T2DDblSize  aside(along.y / 64, -along.x / 64);
    return body.Holds({middle.x + aside.cx, middle.y + aside.cy}) &&
           body.Holds({middle.x - aside.cx, middle.y - aside.cy});
}

// Of two segments, each without its end
std::optional<T2DDblPoint> Crossing(T2DDblPoint a, T2DDblPoint b, T2DDblPoint c, T2DDblPoint d) {
    const auto   passes   = [](double start, double end) { return start == 0 ? end != 0 : start * end < 0; };
    const double fromSide = T2DWinding::Cross(c, d, a), toSide = T2DWinding::Cross(c, d, b);
    if (!passes(fromSide, toSide) || !passes(T2DWinding::Cross(a, b, c), T2DWinding::Cross(a, b, d)))
        return {};
    return PointBetween(a, b, fromSide / (fromSide - toSide));
}

bool SurroundsLoop(T2DLineBody& body, T2DDblPoint crossing, std::span<const CPoint> loop) {
    T2DDblPoint from = crossing;
    for (const CPoint& to : loop) {
        if (!Surrounds(body, from, to))
            return false;
        from = to;
    }
    return Surrounds(body, from, crossing);
}

} // namespace

void T2DArrayPoint::CleanInnerLoops(const T2DArrayPoint& outline) {
    if (size() < 4 || outline.size() < 3)
        return;
    const T2DArrayPoint&       points = *this;
    std::optional<T2DLineBody> body;
    T2DArrayPoint              kept;
    kept.push_back(front());

    // What is left of segment i starts at `from`. The longest loop goes first, and the shorter ones in it
    // with it.
    T2DDblPoint from = front();
    for (size_t i = 0; i + 1 < size();) {
        T2DDblPoint to   = points[i + 1];
        size_t      next = i + 1;
        for (size_t j = std::min(i + longestLoop, size() - 2); j > i + 1; --j) {
            const auto crossing = Crossing(from, to, points[j], points[j + 1]);
            if (!crossing)
                continue;
            if (!body)
                body.emplace(outline);
            if (SurroundsLoop(*body, *crossing, std::span(points).subspan(i + 1, j - i))) {
                to   = *crossing;
                next = j;
                break;
            }
        }
        kept.push_back(to.Round());
        from = to;
        i    = next;
    }
    *this = std::move(kept);
}
