#include "platform/geometry/Polygon.h"

#include "platform/geometry/Line.h"
#include "platform/geometry/Winding.h"

#include <algorithm>
#include <numbers>

namespace {

constexpr int wholeTurn = 36000;

CRect BoxOf(std::span<const CPoint> points) {
    if (points.empty())
        return {};
    RECT box{points[0].x, points[0].y, points[0].x, points[0].y};
    for (const CPoint& point : points)
        box = {std::min(box.left, point.x), std::min(box.top, point.y), std::max(box.right, point.x),
               std::max(box.bottom, point.y)};
    return box;
}

bool IsRing(std::span<const CPoint> points) { return points.size() > 1 && points.front() == points.back(); }

// Chords within a quarter of a unit, 8 to 360 for a whole turn
int ChordsOfArc(double radius, int sweep) {
    const double perTurn = std::clamp(std::numbers::pi * std::sqrt(2 * radius), 8.0, 360.0);
    if (std::abs(sweep) == wholeTurn)
        return 4 * int(std::ceil(perTurn / 4)); // so that it touches its box on all sides
    return std::max(1, int(std::ceil(perTurn * std::abs(sweep) / wholeTurn)));
}

// A whole turn gives `count` different points and the first again; an arc `count` points with both its ends.
void AppendArc(T2DArrayPoint& out, T2DDblPoint centre, T2DDblSize radii, int start, int sweep, int count) {
    sweep             = std::clamp(sweep, -wholeTurn, wholeTurn);
    const bool whole  = std::abs(sweep) == wholeTurn;
    const int  chords = count < 1 ? ChordsOfArc(std::max(std::abs(radii.cx), std::abs(radii.cy)), sweep)
                        : whole   ? count
                                  : std::max(1, count - 1);
    for (int i = 0; i <= chords; ++i) {
        const double hundredths = start % wholeTurn + double(sweep) * (whole ? i % chords : i) / chords;
        const auto   turn       = T2DLtRotate::Radians(hundredths * 2 * std::numbers::pi / wholeTurn);
        out.push_back(T2DDblPoint(centre.x + radii.cx * turn.m12, centre.y - radii.cy * turn.m11).Round());
    }
}

// Writes the points that stay from `out` on, which may be where they stand; answers their end. The first and
// the last point stay, so a ring stays closed.
template <class Point>
Point* CleanPoints(std::span<const Point> points, int mode, double tolerance, Point* out) {
    Point* const first = out;
    for (size_t i = 0; i < points.size(); ++i) {
        const Point point = points[i];
        if (out > first && T2DDblPoint(out[-1]).Distance(point) <= std::max(tolerance, 0.0)) {
            if (i + 1 == points.size() && out - first > 1)
                out[-1] = point;
            continue;
        }
        // The distance from the segment, not from the endless line: the tip of a spike is no point between.
        if (mode >= 2 && out - first > 1 &&
            T2DLine(out[-2], point).SegmentDistance(out[-1]) <= tolerance / 10 + 1e-9)
            --out;
        *out++ = point;
    }
    return out;
}

// Above 0 for a ring that runs clockwise on the page
double TwiceArea(std::span<const CPoint> ring) {
    double sum = 0;
    for (size_t i = 2; i < ring.size(); ++i)
        sum += T2DWinding::Cross(ring[0], ring[i - 1], ring[i]);
    return sum;
}

bool IsOnRing(std::span<const CPoint> ring, T2DDblPoint point) {
    for (size_t i = 0, before = ring.size() - 1; i < ring.size(); before = i++)
        if (T2DWinding::Cross(ring[before], ring[i], point) == 0 &&
            T2DLine(ring[before], ring[i]).SegmentDistance(point) < 1e-6)
            return true;
    return false;
}

// Rings may touch: the first point that is not on the outer one decides.
bool Encloses(std::span<const CPoint> outer, std::span<const CPoint> inner) {
    for (const double along : {0.0, 0.5})
        for (size_t i = 0; i < inner.size(); ++i) {
            const T2DDblPoint point = PointBetween(inner[i], inner[(i + 1) % inner.size()], along);
            if (!IsOnRing(outer, point))
                return T2DWinding::OfRing(outer, point) & 1;
        }
    return false;
}

} // namespace

T2DArrayPoint::T2DArrayPoint(const CRect& rect, bool closed) { AppendRect(rect, closed); }

T2DArrayPoint::T2DArrayPoint(const CPoint* points, int count) {
    if (points && count > 0)
        assign(points, points + count);
}

void T2DArrayPoint::AppendRect(const CRect& rect, bool closed) {
    const CPoint corners[] = {{rect.left, rect.top},
                              {rect.right, rect.top},
                              {rect.right, rect.bottom},
                              {rect.left, rect.bottom},
                              {rect.left, rect.top}};
    insert(end(), corners, corners + (closed ? 5 : 4));
}

void T2DArrayPoint::AppendReverse(const T2DArrayPoint& other) {
    const size_t count = other.size(); // it may be this array
    resize(size() + count);
    std::reverse_copy(other.begin(), other.begin() + count, end() - count);
}

void T2DArrayPoint::AddClose(int first) {
    if (size_t(first) < size() && (*this)[first] != back())
        push_back((*this)[first]);
}

void T2DArrayPoint::AppendEllipse(const CRect& rect, int count) {
    const T2DDblRect box(rect);
    AppendArc(*this, {(box.left + box.right) / 2, (box.top + box.bottom) / 2},
              {std::abs(box.right - box.left) / 2, std::abs(box.bottom - box.top) / 2}, 0, wholeTurn, count);
}

void T2DArrayPoint::AppendEllipse(int rx, int ry, TCAngle start, TCAngle sweep, int count, int cx, int cy,
                                  bool close) {
    const int first = int(size());
    AppendArc(*this, CPoint(cx, cy), CSize(rx, ry), start.Get(), sweep.Get(), count);
    if (close)
        AddClose(first);
}

void T2DArrayPoint::Clean(int mode, int tolerance, std::vector<int>* counts) {
    std::span<const CPoint> rest = *this;
    CPoint*                 out  = data();
    if (counts) {
        for (int& count : *counts) {
            const size_t  taken = std::min<size_t>(std::max(count, 0), rest.size());
            CPoint* const next  = CleanPoints(rest.first(taken), mode, tolerance, out);
            count               = int(next - out);
            out                 = next;
            rest                = rest.subspan(taken);
        }
    }
    resize(CleanPoints(rest, mode, tolerance, out) - data());
}

void T2DArrayPoint::Transform(const T2DLtGeneral& transform) { transform.ApplyTo(data(), int(size())); }

bool T2DArrayPoint::IsRect() const {
    if (size() != 4 && !(size() == 5 && IsClosed()))
        return false;
    const CPoint* p = data();
    return (p[0].y == p[1].y && p[1].x == p[2].x && p[2].y == p[3].y && p[3].x == p[0].x) ||
           (p[0].x == p[1].x && p[1].y == p[2].y && p[2].x == p[3].x && p[3].y == p[0].y);
}

bool  T2DArrayPoint::IsPointInside(CPoint point) const { return T2DWinding::OfRing(*this, point) & 1; }
CRect T2DArrayPoint::GetBBox() const { return BoxOf(*this); }

T2DArrayPoint T2DArrayPoint::GetPolygon(int index, const std::vector<int>& counts) const {
    if (size_t(index) >= counts.size())
        return {};
    int64_t first = 0;
    for (int i = 0; i < index; ++i)
        first += counts[i];
    if (first < 0 || first + std::max(counts[index], 0) > std::ssize(*this))
        return {};
    return {data() + first, counts[index]};
}

void T2DArrayDblPoint::Clean(int mode, double tolerance) {
    resize(CleanPoints<T2DDblPoint>(*this, mode, tolerance, data()) - data());
}

void T2DArrayDblPoint::Transform(const T2DLtGeneral& transform) {
    const T2DLtGeneral map = transform;
    for (T2DDblPoint& point : *this)
        point = map.ApplyTo(point);
}

T2DPolyPolygon::T2DPolyPolygon(const CRect& rect) : points(rect, true), counts{5} {}

T2DPolyPolygon::T2DPolyPolygon(const T2DArrayPoint& polygon) : points(polygon) {
    if (!points.empty())
        counts.push_back(int(points.size()));
}

T2DPolyPolygon::T2DPolyPolygon(const T2DArrayPoint& all, const std::vector<int>& sizes, bool close) {
    points.reserve(all.size() + (close ? sizes.size() : 0));
    auto next = all.begin();
    for (const int size : sizes) {
        const ptrdiff_t taken = std::min<ptrdiff_t>(size, all.end() - next);
        if (taken <= 0)
            continue;
        const int first = int(points.size());
        points.insert(points.end(), next, next + taken);
        if (close)
            points.AddClose(first);
        counts.push_back(int(points.size()) - first);
        next += taken;
    }
}

T2DPolyPolygon& T2DPolyPolygon::operator+=(const T2DPolyPolygon& other) {
    if (&other == this)
        return *this += T2DPolyPolygon(other);
    points.insert(points.end(), other.points.begin(), other.points.end());
    counts.insert(counts.end(), other.counts.begin(), other.counts.end());
    return *this;
}

void T2DPolyPolygon::RemoveAll() {
    points.clear();
    counts.clear();
}

void T2DPolyPolygon::Orient(int direction) {
    struct Ring {
        std::span<const CPoint> points;
        CRect                   box;
    };
    std::vector<Ring> rings;
    ForEachPolygon([&](std::span<const CPoint> ring) {
        if (ring.size() > 2)
            rings.push_back({ring, BoxOf(ring)});
    });
    std::ranges::sort(rings, {}, [](const Ring& ring) { return ring.box.left; });
    std::vector<const Ring*> reaching; // of those that begin no later, the ones that reach this ring
    size_t                   next = 0;
    for (const Ring& ring : rings) {
        if (next < rings.size() && rings[next].box.left == ring.box.left)
            std::erase_if(reaching, [&](const Ring* other) { return other->box.right < ring.box.left; });
        for (; next < rings.size() && rings[next].box.left == ring.box.left; ++next)
            reaching.push_back(&rings[next]);
        bool clockwise = direction == 1;
        for (const Ring* other : reaching)
            if (other != &ring && other->box.right >= ring.box.right && other->box.top <= ring.box.top &&
                other->box.bottom >= ring.box.bottom && Encloses(other->points, ring.points))
                clockwise = !clockwise;
        const double area = TwiceArea(ring.points);
        if (clockwise ? area < 0 : area > 0) {
            const auto first = points.begin() + (ring.points.data() - points.data());
            std::reverse(first, first + ring.points.size());
        }
    }
}

void T2DPolyPolygon::Clean() {
    points.Clean(1, 0, &counts);
    std::erase(counts, 0);
}

void T2DPolyPolygon::Transform(const T2DLtGeneral& transform) { points.Transform(transform); }

bool T2DPolyPolygon::IsClosed() const {
    bool closed = !IsEmpty();
    ForEachPolygon([&](std::span<const CPoint> polygon) { closed = closed && IsRing(polygon); });
    return closed;
}

bool T2DPolyPolygon::IsRect() const { return counts.size() == 1 && points.IsRect(); }

void T2DOutline::Add(T2DPolyPolygon polygons, bool closed) { items.push_back({std::move(polygons), closed}); }
void T2DOutline::AddRect(const CRect& rect) { Add(rect, true); }
void T2DOutline::SetSize(int size) { items.resize(std::max(size, 0)); }

void T2DOutline::Transform(const T2DLtGeneral& transform) {
    for (Item& item : items)
        item.polygons.Transform(transform);
}

bool T2DOutline::IsEmpty() const {
    return std::ranges::all_of(items, [](const Item& item) { return item.polygons.IsEmpty(); });
}

CRect T2DOutline::GetBBox() const {
    T2DArrayPoint corners;
    for (const Item& item : items)
        if (!item.polygons.IsEmpty())
            corners.AppendRect(item.polygons.GetBBox(), false);
    return corners.GetBBox();
}
