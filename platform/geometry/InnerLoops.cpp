// Removing the loops that an offset edge makes inside a line's body

#include "platform/geometry/Line.h"
#include "platform/geometry/LineBody.h"
#include "platform/geometry/Winding.h"

#include <algorithm>
#include <optional>

namespace {

// A loop may be of any length: how many segments it has depends on how finely its curve was flattened. An
// edge that needs more tests than these, as a scribble does, keeps its longest loops from there on.
constexpr size_t testsPerSegment = 32;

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

// How many segments before each one have no ink on one side
std::vector<size_t> CountOpen(const T2DArrayPoint& points, T2DLineBody& body) {
    std::vector<size_t> open{0};
    for (size_t i = 0; i + 1 < points.size(); ++i)
        open.push_back(open.back() + !Surrounds(body, points[i], points[i + 1]));
    return open;
}

// The distance along the path at which each point lies: what is far away by air cannot be near on foot.
std::vector<double> GetDistances(const T2DArrayPoint& points) {
    std::vector<double> distances{0};
    for (size_t i = 1; i < points.size(); ++i)
        distances.push_back(distances.back() + T2DVector(points[i - 1], points[i]).Mod());
    return distances;
}

void CleanPath(T2DArrayPoint& points, std::optional<T2DLineBody>& body, const T2DArrayPoint& outline) {
    const std::vector<double> distances = GetDistances(points);
    T2DArrayPoint             kept;
    kept.push_back(points.front());

    // What is left of segment i starts at `from`. The longest loop goes first, and the shorter ones in it
    // with it.
    std::vector<size_t> open; // once it is needed
    const size_t        last      = points.size() - 2;
    size_t              testsLeft = testsPerSegment * points.size();
    T2DDblPoint         from      = points.front();
    for (size_t i = 0; i + 1 < points.size();) {
        T2DDblPoint to   = points[i + 1];
        size_t      next = i + 1;
        for (size_t j = testsLeft > 0 ? last : std::min(i + testsPerSegment, last); j > i + 1;) {
            testsLeft -= testsLeft > 0;
            if (const auto crossing = Crossing(from, to, points[j], points[j + 1])) {
                if (!body)
                    body.emplace(outline);
                if (open.empty())
                    open = CountOpen(points, *body);
                if (open[j] == open[i + 1] && Surrounds(*body, *crossing, points[i + 1]) &&
                    Surrounds(*body, points[j], *crossing)) {
                    to   = *crossing;
                    next = j;
                    break;
                }
            }
            const double reach = distances[j] - T2DLine(from, to).SegmentDistance(points[j]) + 1;
            const auto   start = distances.begin();
            j                  = std::upper_bound(start + i + 2, start + j, reach) - start - 1;
        }
        kept.push_back(to.Round());
        from = to;
        i    = next;
    }
    points = std::move(kept);
}

// Cut open in the middle of a segment
T2DArrayPoint CutRing(const T2DArrayPoint& ring, size_t segment) {
    T2DArrayPoint path;
    const CPoint  cut = PointBetween(T2DDblPoint(ring[segment]), ring[segment + 1], 0.5).Round();
    path.push_back(cut);
    path.insert(path.end(), ring.begin() + segment + 1, ring.end() - 1);
    path.insert(path.end(), ring.begin(), ring.begin() + segment + 1);
    path.push_back(cut);
    return path;
}

// The longest segment; with a body, of those that are not inside
std::optional<size_t> ChooseCut(const T2DArrayPoint& ring, T2DLineBody* body) {
    std::optional<size_t> longest;
    const auto            length = [&](size_t i) { return T2DVector(ring[i], ring[i + 1]).Mod(); };
    for (size_t i = 0; i + 1 < ring.size(); ++i)
        if ((!longest || length(i) > length(*longest)) && !(body && Surrounds(*body, ring[i], ring[i + 1])))
            longest = i;
    return longest;
}

// A loop at the first corner of a ring lies at both its ends, so the ring is cut elsewhere. Where that cut
// turns out to lie in a loop, what is left is cut once more.
void CleanRing(T2DArrayPoint& ring, std::optional<T2DLineBody>& body, const T2DArrayPoint& outline) {
    const CPoint start = ring.front();
    auto         cut   = ChooseCut(ring, nullptr);
    for (int round = 0; round < 2 && cut; ++round) {
        const CPoint  from = ring[*cut], to = ring[*cut + 1];
        T2DArrayPoint path   = CutRing(ring, *cut);
        const size_t  before = path.size();
        CleanPath(path, body, outline);
        if (path.size() != before && path.size() >= 5) { // there were loops, and not only these
            // It starts where it did, or at what is left of that corner: dashes are counted from there.
            const auto nearest = std::min_element(path.begin() + 1, path.end() - 1, [&](CPoint a, CPoint b) {
                return T2DVector(start, a).Mod() < T2DVector(start, b).Mod();
            });
            ring.assign(nearest, path.end() - 1);
            ring.insert(ring.end(), path.begin() + 1, nearest + 1);
        }
        if (!body)
            body.emplace(outline);
        cut = Surrounds(*body, from, to) ? ChooseCut(ring, &*body) : std::nullopt;
    }
}

} // namespace

void T2DArrayPoint::CleanInnerLoops(const T2DArrayPoint& outline) {
    if (size() < 4 || outline.size() < 3)
        return;
    std::optional<T2DLineBody> body;
    if (IsClosed())
        CleanRing(*this, body, outline);
    else
        CleanPath(*this, body, outline);
}
