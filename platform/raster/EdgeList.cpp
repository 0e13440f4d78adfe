#include "platform/raster/EdgeList.h"

#include "platform/geometry/Cubic.h"
#include "platform/geometry/Curve.h"

#include <bit>
#include <climits>

namespace TovixRaster {
namespace {

// Edges lie within this square round the origin. Paths are cut to it, not to the clip, which therefore has no
// say in any cover.
constexpr int    reachInPixels = (1 << 22) - 2;
constexpr double reach         = double(reachInPixels) * subpixels;

constexpr RECT nothing{INT_MAX, INT_MAX, INT_MIN, INT_MIN};

// An x and a y, worked on together
using DoublePair = double __attribute__((vector_size(16)));
using WholePair  = int32_t __attribute__((vector_size(8)));

DoublePair Least(DoublePair a, DoublePair b) { return a < b ? a : b; }
DoublePair Greatest(DoublePair a, DoublePair b) { return a > b ? a : b; }

WholePair RoundNear(DoublePair place) {
    constexpr int32_t positive = 1 << 30; // where cutting off is rounding down
    return __builtin_convertvector(place + (positive + 0.5), WholePair) - positive;
}

// Small enough to be squared
T2DDblPoint Tamed(T2DDblPoint point) {
    return {std::clamp(point.x, -1e100, 1e100), std::clamp(point.y, -1e100, 1e100)};
}

// Presses what lies beyond the reach in x onto its border, which keeps the winding inside, and swaps the
// axes.
std::vector<T2DDblPoint> FoldAndSwap(const std::vector<T2DDblPoint>& ring) {
    std::vector<T2DDblPoint> folded;
    for (size_t i = 0, before = ring.size() - 1; i < ring.size(); before = i++) {
        const T2DDblPoint from = ring[before], to = ring[i];
        const double      first = from.x < to.x ? -reach : reach;
        for (const double border : {first, -first}) {
            if ((from.x < border) == (to.x < border))
                continue;
            const T2DDblPoint near = std::abs(from.x) < std::abs(to.x) ? from : to; // has the better digits
            folded.emplace_back(Tamed({0, near.y + (border - near.x) / (to.x - from.x) * (to.y - from.y)}).y,
                                border);
        }
        folded.emplace_back(to.y, std::clamp(to.x, -reach, reach));
    }
    return folded;
}

int OriginFor(int low, int high) {
    return low > 0 && high > reachInPixels ? low : high < 0 && low < -reachInPixels ? high : 0;
}

} // namespace

void EdgeList::Reset(const CRect& area) {
    origin           = {OriginFor(area.left, area.right), OriginFor(area.top, area.bottom)};
    const auto place = [](int64_t pixel, int zero) {
        return int32_t(std::clamp<int64_t>(pixel - zero, -reachInPixels, reachInPixels) * subpixels);
    };
    clip   = {place(area.left, origin.x), place(area.top, origin.y), place(area.right, origin.x),
              place(area.bottom, origin.y)};
    extent = nothing;
    count  = 0;
}

CRect EdgeList::GetBounds() const {
    if (count == 0)
        return {};
    const RECT box{std::max(extent.left, clip.left) >> subpixelBits,
                   std::max(extent.top, clip.top) >> subpixelBits,
                   (std::min(extent.right, clip.right) + subpixels - 1) >> subpixelBits,
                   (std::min(extent.bottom, clip.bottom) + subpixels - 1) >> subpixelBits};
    if (box.left >= box.right || box.top >= box.bottom)
        return {};
    return {box.left + origin.x, box.top + origin.y, box.right + origin.x, box.bottom + origin.y};
}

T2DLtGeneral EdgeList::ToSubpixels(const T2DLtGeneral& map) const {
    return {map.m11 * subpixels, map.m12 * subpixels, (map.m13 - origin.x) * subpixels,
            map.m21 * subpixels, map.m22 * subpixels, (map.m23 - origin.y) * subpixels};
}

// False: a point is out of reach or not a number, and nothing was added.
template <class PointAt>
bool EdgeList::AddNearRing(size_t points, PointAt pointAt) {
    if (points < 3)
        return true;
    if (edges.size() < count + points)
        edges.resize(count + points +
                     std::min<size_t>(count, 4096)); // what it reserves beyond stays untouched

    constexpr DoublePair farthest = {reach, reach};
    DoublePair           low = farthest, high = -farthest;
    auto                 strayed = low < high; // none so far
    const auto           place   = [&](size_t i) {
        const DoublePair exact = pointAt(i), held = Least(Greatest(exact, -farthest), farthest);
        strayed |= held != exact;
        low  = Least(low, held);
        high = Greatest(high, held);
        return RoundNear(held);
    };

    Edge*     out  = edges.data() + count;
    WholePair from = place(points - 1);
    for (size_t i = 0; i < points; ++i) {
        const WholePair to = place(i);
        *out               = std::bit_cast<Edge>(__builtin_shufflevector(from, to, 0, 1, 2, 3));
        out += from[1] != to[1];
        from = to;
    }
    if (strayed[0] || strayed[1])
        return false;
    const WholePair first = RoundNear(low), last = RoundNear(high);
    CommitRing(out - edges.data(), {first[0], first[1], last[0], last[1]});
    return true;
}

// Edges beside the clip stay: they open and close what lies between them.
void EdgeList::CommitRing(size_t end, const RECT& box) {
    if (box.right <= clip.left || box.left >= clip.right || box.bottom <= clip.top || box.top >= clip.bottom)
        return;
    if (box.top < clip.top || box.bottom > clip.bottom) {
        const auto isIdle = [&](const Edge& edge) {
            return std::max(edge.y0, edge.y1) <= clip.top || std::min(edge.y0, edge.y1) >= clip.bottom;
        };
        end = std::remove_if(edges.begin() + count, edges.begin() + end, isIdle) - edges.begin();
    }
    count  = end;
    extent = {std::min(extent.left, box.left), std::min(extent.top, box.top),
              std::max(extent.right, box.right), std::max(extent.bottom, box.bottom)};
}

T2DDblPoint* EdgeList::ExtendRing(size_t points) {
    if (ring.size() < ringCount + points)
        ring.resize(2 * (ringCount + points));
    ringCount += points;
    return ring.data() + ringCount - points;
}

void EdgeList::CloseRing() {
    if (AddNearRing(ringCount, [points = ring.data()](size_t i) {
            return DoublePair{points[i].x, points[i].y};
        }))
        return;
    std::vector<T2DDblPoint> far;
    for (const T2DDblPoint& point : std::span(ring).first(ringCount))
        if (!std::isnan(point.x) && !std::isnan(point.y))
            far.push_back(Tamed(point));
    far = FoldAndSwap(FoldAndSwap(far));
    AddNearRing(far.size(), [&](size_t i) { return DoublePair{far[i].x, far[i].y}; });
}

template <class Point>
void EdgeList::AddRing(std::span<const Point> points, const T2DLtGeneral& toDevice) {
    const T2DLtGeneral map = ToSubpixels(toDevice);
    const DoublePair   byX = {map.m11, map.m21}, byY = {map.m12, map.m22}, move = {map.m13, map.m23};
    if (!AddNearRing(points.size(),
                     [=](size_t i) { return byX * double(points[i].x) + byY * double(points[i].y) + move; }))
        AddCurve(points, {}, toDevice, 1);
}

template <class Point>
void EdgeList::AddCurve(std::span<const Point> points, std::span<const BYTE> kinds,
                        const T2DLtGeneral& toDevice, double tolerance) {
    const T2DLtGeneral map = ToSubpixels(toDevice);
    const auto         at  = [&](size_t i) { return map.ApplyTo(T2DDblPoint(points[i])); };
    ringCount              = 0;
    for (size_t i = 0; i < points.size(); ++i) {
        if (i > 0 && T2DNodeKind::StartsCubic(kinds, i, points.size())) {
            AddCubic({ring[ringCount - 1], at(i), at(i + 1), at(i + 2)}, tolerance * subpixels);
            i += 2;
        } else {
            *ExtendRing(1) = at(i);
        }
    }
    CloseRing();
}

// All but its start. A long cubic is halved, so that only its visible pieces cost anything.
void EdgeList::AddCubic(const T2DDblPoint (&control)[4], double tolerance) {
    constexpr int  mostSteps = 128, fewSteps = 8;
    const T2DCubic cubic(control);
    int            steps = cubic.GetSteps(tolerance, mostSteps);
    if (steps > fewSteps && T2DCubic::IsBeyondOneSide(control, CRect(clip)))
        steps = 1;

    if (steps == mostSteps) {
        const auto middle = [](T2DDblPoint a, T2DDblPoint b) {
            return T2DDblPoint((a.x + b.x) / 2, (a.y + b.y) / 2);
        };
        const T2DDblPoint p[] = {Tamed(control[0]), Tamed(control[1]), Tamed(control[2]), Tamed(control[3])};
        if (std::ranges::all_of(p, &T2DDblPoint::IsFinite)) {
            const T2DDblPoint first = middle(p[0], p[1]), between = middle(p[1], p[2]),
                              last   = middle(p[2], p[3]);
            const T2DDblPoint before = middle(first, between), after = middle(between, last);
            AddCubic({p[0], first, before, middle(before, after)}, tolerance);
            AddCubic({middle(before, after), after, last, p[3]}, tolerance);
            return;
        }
        steps = 1;
    }

    const double       step = 1.0 / steps;
    T2DDblPoint* const out  = ExtendRing(steps);
    for (int i = 1; i < steps; ++i)
        out[i - 1] = cubic.At(i * step);
    out[steps - 1] = control[3];
}

template void EdgeList::AddRing(std::span<const CPoint>, const T2DLtGeneral&);
template void EdgeList::AddRing(std::span<const T2DDblPoint>, const T2DLtGeneral&);
template void EdgeList::AddCurve(std::span<const CPoint>, std::span<const BYTE>, const T2DLtGeneral&, double);
template void EdgeList::AddCurve(std::span<const T2DDblPoint>, std::span<const BYTE>, const T2DLtGeneral&,
                                 double);

} // namespace TovixRaster
