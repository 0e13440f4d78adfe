// Removing the loops that an offset edge makes inside a line's body

#include "platform/geometry/Line.h"
#include "platform/geometry/LineBody.h"
#include "platform/geometry/Winding.h"

#include <algorithm>
#include <functional>
#include <optional>

namespace {

// A loop may be of any length: how many segments it has depends on how finely its curve was flattened. An
// edge that needs more tests than these, as a scribble does, keeps its longer loops from there on.
constexpr size_t testsPerSegment = 256;
constexpr size_t nearSegments    = 32;

// Of two segments, each without its end
std::optional<T2DDblPoint> Crossing(T2DDblPoint a, T2DDblPoint b, T2DDblPoint c, T2DDblPoint d) {
    const auto   passes   = [](double start, double end) { return start == 0 ? end != 0 : start * end < 0; };
    const double fromSide = T2DWinding::Cross(c, d, a), toSide = T2DWinding::Cross(c, d, b);
    if (!passes(fromSide, toSide) || !passes(T2DWinding::Cross(a, b, c), T2DWinding::Cross(a, b, d)))
        return {};
    return PointBetween(a, b, fromSide / (fromSide - toSide));
}

void CleanPath(T2DArrayPoint& points, std::optional<T2DLineBody>& body, const T2DArrayPoint& outline) {
    const T2DRingBoxes boxes(points);
    T2DArrayPoint      kept;
    kept.push_back(points.front());

    // The next segment that has no ink on one side, as far as it was looked for: no loop goes past it.
    size_t     open       = 0;
    bool       found      = false;
    const auto isEnclosed = [&](size_t first, size_t end) {
        if (open < first) {
            open  = first;
            found = false;
        }
        while (!found && open < end) {
            found = !body->Surrounds(points[open], points[open + 1]);
            open += !found;
        }
        return open >= end;
    };

    // What is left of segment i starts at `from`. The longest loop goes first, and the shorter ones in it
    // with it.
    const size_t last      = points.size() - 2;
    size_t       testsLeft = testsPerSegment * points.size();
    T2DDblPoint  from      = points.front();
    for (size_t i = 0; i + 1 < points.size();) {
        T2DDblPoint to   = points[i + 1];
        size_t      next = i + 1;
        T2DDblRect  area(from.x, to.x, from.y, to.y);
        area.NormalizeRect();
        boxes.FindLast(area, i + 2, testsLeft > 0 ? last : std::min(i + nearSegments, last), [&](size_t j) {
            testsLeft -= testsLeft > 0;
            const auto crossing = Crossing(from, to, points[j], points[j + 1]);
            if (!crossing)
                return false;
            if (!body)
                body.emplace(outline);
            if (!isEnclosed(i + 1, j) || !body->Surrounds(*crossing, points[i + 1]) ||
                !body->Surrounds(points[j], *crossing))
                return false;
            to   = *crossing;
            next = j;
            return true;
        });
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

// The longest segment; with a body, of those whose middle is not inside
std::optional<size_t> ChooseCut(const T2DArrayPoint& ring, T2DLineBody* body) {
    std::optional<size_t> longest;
    const auto            length = [&](size_t i) { return T2DVector(ring[i], ring[i + 1]).Mod(); };
    for (size_t i = 0; i + 1 < ring.size(); ++i)
        if ((!longest || length(i) > length(*longest)) &&
            !(body && body->SurroundsMiddle(ring[i], ring[i + 1])))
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
        if (!body->SurroundsMiddle(from, to))
            return;
        cut = ChooseCut(ring, &*body);
    }
    const auto isInside = [&](CPoint from, CPoint to) {
        return body->SurroundsMiddle(from, to, body->GetRounding()) && body->Surrounds(from, to);
    };
    if (!cut && std::ranges::adjacent_find(ring, std::not_fn(isInside)) == ring.end())
        ring.clear(); // all of it lies in the ink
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
