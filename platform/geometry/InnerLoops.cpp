// Removing the loops that an offset edge makes inside a line's body

#include "platform/geometry/Line.h"
#include "platform/geometry/Winding.h"

#include <algorithm>
#include <optional>

namespace {

constexpr size_t longestLoop = 64; // segments

// A ring whose edges are filed by level strips, so that many points can be tested quickly
class Body {
public:
    explicit Body(const T2DArrayPoint& ring) : ring(ring), box(ring.GetBBox()) {
        double climb = 1;
        for (size_t i = 0; i < ring.size(); ++i)
            climb += std::abs(double(ring[i].y) - Next(i).y);
        // Strips as high as the mean edge: an edge lies in two or three.
        stripHeight = std::max(1.0, climb / ring.size());
        strips.resize(StripOf(box.bottom) + 1);
        for (size_t i = 0; i < ring.size(); ++i) {
            const size_t last = StripOf(std::max(ring[i].y, Next(i).y));
            for (size_t strip = StripOf(std::min(ring[i].y, Next(i).y)); strip <= last; ++strip)
                strips[strip].push_back(uint32_t(i));
        }
    }

    // Is there ink on both sides of the segment?
    bool Surrounds(T2DDblPoint from, T2DDblPoint to) const {
        T2DVector along(from, to);
        if (along.Mod() == 0)
            return true;
        along.Normalize();
        const T2DDblPoint middle = PointBetween(from, to, 0.5);
        const T2DDblSize  aside(along.y / 64, -along.x / 64);
        return Holds({middle.x + aside.cx, middle.y + aside.cy}) &&
               Holds({middle.x - aside.cx, middle.y - aside.cy});
    }

private:
    CPoint Next(size_t i) const { return ring[i + 1 < ring.size() ? i + 1 : 0]; }
    size_t StripOf(double y) const { return size_t((y - box.top) / stripHeight); }

    bool Holds(T2DDblPoint point) const {
        if (point.y < box.top || point.y > box.bottom)
            return false;
        int winding = 0;
        for (const uint32_t i : strips[StripOf(point.y)])
            winding += T2DWinding::OfEdge(ring[i], Next(i), point);
        return winding != 0;
    }

    const T2DArrayPoint&               ring;
    CRect                              box;
    double                             stripHeight;
    std::vector<std::vector<uint32_t>> strips;
};

// Of two segments, each without its end
std::optional<T2DDblPoint> Crossing(T2DDblPoint a, T2DDblPoint b, T2DDblPoint c, T2DDblPoint d) {
    const auto   passes   = [](double start, double end) { return start == 0 ? end != 0 : start * end < 0; };
    const double fromSide = T2DWinding::Cross(c, d, a), toSide = T2DWinding::Cross(c, d, b);
    if (!passes(fromSide, toSide) || !passes(T2DWinding::Cross(a, b, c), T2DWinding::Cross(a, b, d)))
        return {};
    return PointBetween(a, b, fromSide / (fromSide - toSide));
}

bool SurroundsLoop(const Body& body, T2DDblPoint crossing, std::span<const CPoint> loop) {
    T2DDblPoint from = crossing;
    for (const CPoint& to : loop) {
        if (!body.Surrounds(from, to))
            return false;
        from = to;
    }
    return body.Surrounds(from, crossing);
}

} // namespace

void T2DArrayPoint::CleanInnerLoops(const T2DArrayPoint& outline) {
    if (size() < 4 || outline.size() < 3)
        return;
    const T2DArrayPoint& points = *this;
    std::optional<Body>  body;
    T2DArrayPoint        kept;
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
