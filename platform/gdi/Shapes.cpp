#include "platform/gdi/Shapes.h"

#include "platform/geometry/Cubic.h"
#include "platform/geometry/Winding.h"

#include <algorithm>
#include <cmath>
#include <utility>

namespace TovixDC {

namespace {

constexpr double reach    = 1 << 30;
constexpr int    fullTurn = 36000, quarterTurn = fullTurn / 4;

// The tolerance, or the coarser one at which the shape's cubics give a bearable number of points
double GetBearableTolerance(const T2DPolyDblCurve& shape, const T2DLtGeneral& transform, double tolerance) {
    constexpr size_t alwaysAllowed = 1 << 17, allowedPerPoint = 8, mostAdded = 1 << 22;
    constexpr size_t fewPoints = 256; // no cubic gives more than a thousand
    const size_t     points    = CountPoints(shape);
    if (points < fewPoints)
        return tolerance;
    const double allowed = double(points + std::min(alwaysAllowed + allowedPerPoint * points, mostAdded));
    for (;;) {
        double steps = 0;
        for (const T2DDblCurve& curve : shape.curves) {
            const auto at = [&](size_t i) { return transform.ApplyTo(curve.points[i]); };
            for (size_t i = 1; i < curve.points.size(); ++i)
                if (T2DNodeKind::StartsCubic(curve.kinds, i, curve.points.size())) {
                    steps +=
                        T2DCubic({at(i - 1), at(i), at(i + 1), at(i + 2)}).GetSteps(tolerance, INT32_MAX);
                    i += 2;
                }
        }
        if (steps <= allowed)
            return tolerance;
        tolerance *= 2 * (steps / allowed) * (steps / allowed); // steps go with the inverse root
    }
}

struct TooIntricate {}; // never leaves this file

// The clipper's time and memory go with the pairs of edges that share rows, and above all with those that
// cross: both may be the square of what a file holds.
void RequireBearable(const T2DPolyPolygon& a, const T2DPolyPolygon& b) {
    struct Edge {
        CPoint upper, lower;

        bool Parts(const Edge& other) const {
            return T2DWinding::Cross(upper, lower, other.upper) *
                       T2DWinding::Cross(upper, lower, other.lower) <
                   0;
        }

        // Level ones on top of each other cost as much as crossing ones.
        bool Meets(const Edge& other) const {
            if (upper.y != lower.y || other.upper.y != other.lower.y)
                return Parts(other) && other.Parts(*this);
            return std::max(upper.x, lower.x) > std::min(other.upper.x, other.lower.x) &&
                   std::min(upper.x, lower.x) < std::max(other.upper.x, other.lower.x);
        }
    };
    std::vector<Edge> edges;
    for (const T2DPolyPolygon* polygons : {&a, &b})
        polygons->ForEachPolygon([&](std::span<const CPoint> ring) {
            for (size_t i = 0, before = ring.size() - 1; i < ring.size(); before = i++)
                edges.push_back(ring[before].y < ring[i].y ? Edge{ring[before], ring[i]}
                                                           : Edge{ring[i], ring[before]});
        });
    std::ranges::sort(edges, {}, [](const Edge& edge) { return edge.upper.y; });

    constexpr size_t mostPairs = 1 << 24, mostCrossings = 1 << 16;
    size_t           pairs = 0, crossings = 0;
    for (auto edge = edges.begin(); edge != edges.end(); ++edge) {
        for (auto other = edge + 1; other != edges.end() && other->upper.y <= edge->lower.y; ++other, ++pairs)
            crossings += edge->Meets(*other);
        if (pairs > mostPairs || crossings > mostCrossings)
            throw TooIntricate();
    }
}

// One even-odd polygon in whole pixels for all that lies in every region
T2DPolyPolygon Merge(std::span<const Region> regions) {
    T2DPolyPolygon merged(T2DDblRect(-reach, reach, -reach, reach).Round());
    for (const Region& region : regions) {
        T2DPolyPolygon next;
        for (const Figure& figure : Flatten(region.path, {}, 0.25)) {
            for (const T2DDblPoint point : figure.points)
                next.points.push_back(point.Round());
            next.counts.push_back(int(figure.points.size()));
        }
        RequireBearable(merged, next);
        if (!T2DShapeMan::Intersect(merged, T2DFill::EvenOdd, next, region.rule, &merged))
            return {};
    }
    return merged;
}

Region MergeRegions(std::span<const Region> regions) {
    const T2DPolyPolygon merged = Merge(regions);
    Region               region;
    const CPoint*        next = merged.points.data();
    for (const int count : merged.counts)
        region.path.Add(MakeFigure({std::exchange(next, next + count), size_t(count)}, true));
    return region;
}

// What lies in just one of the two
Region Toggle(Region a, Region b) {
    for (Region* region : {&a, &b})
        if (region->rule != T2DFill::EvenOdd)
            *region = MergeRegions({region, 1});
    a.path.curves.insert(a.path.curves.end(), b.path.curves.begin(), b.path.curves.end());
    return a;
}

Region Complement(Region region) {
    return Toggle(std::move(region), {MakeBox({-reach, reach, -reach, reach})});
}

Clip Only(Region region) { return std::make_shared<const std::vector<Region>>(1, std::move(region)); }

// Keeps the list short, however many clips a file piles up.
Clip Intersect(const Clip& clip, Region region) {
    constexpr size_t longestList = 8;
    if (!clip)
        return Only(std::move(region));
    std::vector<Region> all = *clip;
    if (T2DDblRect last, added; !all.empty() && GetBox(all.back(), last) && GetBox(region, added)) {
        const T2DDblRect common = last & added;
        all.back().path         = common.IsEmpty() ? T2DPolyDblCurve() : MakeBox(common);
    } else {
        all.push_back(std::move(region));
    }
    return all.size() > longestList ? Only(MergeRegions(all))
                                    : std::make_shared<const std::vector<Region>>(std::move(all));
}

} // namespace

T2DDblCurve MakeFigure(std::span<const CPoint> points, bool closed) {
    T2DDblCurve figure;
    figure.points.reserve(points.size() + closed);
    figure.kinds.reserve(points.size() + closed);
    figure.points.assign(points.begin(), points.end());
    figure.kinds.assign(points.size(), T2DNodeKind::onCurve);
    if (closed && !points.empty())
        figure.AddClose();
    return figure;
}

T2DPolyDblCurve MakeShape(T2DDblCurve figure) {
    T2DPolyDblCurve shape;
    shape.Add(std::move(figure));
    return shape;
}

T2DPolyDblCurve MakeBox(const T2DDblRect& box) {
    const T2DDblPoint corners[] = {
        {box.left, box.top}, {box.right, box.top}, {box.right, box.bottom}, {box.left, box.bottom}};
    T2DDblCurve figure;
    figure.AddPolyline(corners, 4);
    figure.AddClose();
    return MakeShape(std::move(figure));
}

T2DPolyDblCurve MakeRoundBox(const CRect& rect, CSize corner) {
    T2DDblRect box(rect);
    box.NormalizeRect();
    const T2DDblSize  radii(std::min(std::abs(double(corner.cx)), box.right - box.left) / 2,
                            std::min(std::abs(double(corner.cy)), box.bottom - box.top) / 2);
    const T2DDblRect  inner(box.left + radii.cx, box.right - radii.cx, box.top + radii.cy,
                            box.bottom - radii.cy);
    const T2DDblPoint centres[] = {{inner.right, inner.top},
                                   {inner.right, inner.bottom},
                                   {inner.left, inner.bottom},
                                   {inner.left, inner.top}};
    T2DDblCurve       figure;
    for (int i = 0; i < 4; ++i)
        figure.AppendEllipse(radii, i * quarterTurn, quarterTurn, centres[i], i == 3);
    return MakeShape(std::move(figure));
}

bool MakeFigures(std::span<const CPoint> points, std::span<const BYTE> kinds, CPoint position,
                 T2DPolyDblCurve* out) {
    out->Add(MakeFigure({&position, 1}, false));
    for (size_t i = 0; i < points.size(); ++i) {
        const int kind = kinds[i] & ~PT_CLOSEFIGURE;
        if (kind == PT_MOVETO) {
            out->Add(MakeFigure(points.subspan(i, 1), false));
            continue;
        }
        if (out->curves.back().closed)
            out->Add(MakeFigure(points.subspan(i - 1, 1), false));
        T2DDblCurve& figure = out->curves.back();
        if (kind == PT_LINETO) {
            figure.AddLine(points[i]);
        } else if (kind == PT_BEZIERTO && i + 2 < points.size()) {
            figure.AddCubic(points[i], points[i + 1], points[i + 2]);
            i += 2;
        } else {
            return false;
        }
        if (kinds[i] & PT_CLOSEFIGURE)
            figure.AddClose();
    }
    return true;
}

T2DPolyDblCurve MakeArc(const State& state, const CRect& box, CPoint start, CPoint end, ArcKind kind) {
    const T2DDblPoint centre((double(box.left) + box.right) / 2, (double(box.top) + box.bottom) / 2);
    const T2DDblSize  radii(std::abs(box.right - centre.x), std::abs(box.bottom - centre.y));

    // From the top, clockwise, on the circle that the ellipse is a picture of
    const auto angleOf = [&](CPoint ray) {
        return TCAngle::FromRadians(std::atan2((ray.x - centre.x) * radii.cy, (centre.y - ray.y) * radii.cx))
            .Get();
    };
    const T2DLtScale upright   = state.GetUpright();
    const bool       clockwise = state.arcsClockwise != (upright.GetX() != upright.GetY());
    const int        onward    = (angleOf(end) - angleOf(start) + 2 * fullTurn) % fullTurn;
    const int        sweep     = clockwise ? (onward ? onward : fullTurn) : onward - fullTurn;

    T2DDblCurve figure;
    if (kind == ArcKind::Pie)
        figure.StartCurve(centre);
    figure.AppendEllipse(radii, angleOf(start), sweep, centre, kind != ArcKind::Open);
    return MakeShape(std::move(figure));
}

size_t CountPoints(const T2DPolyDblCurve& shape) {
    size_t count = 0;
    for (const T2DDblCurve& curve : shape.curves)
        count += curve.points.size();
    return count;
}

size_t CountPoints(const Clip& clip) {
    size_t count = 0;
    if (clip)
        for (const Region& region : *clip)
            count += CountPoints(region.path);
    return count;
}

Figures Flatten(const T2DPolyDblCurve& shape, const T2DLtGeneral& transform, double tolerance) {
    tolerance       = GetBearableTolerance(shape, transform, std::max(tolerance, 1e-12));
    const auto held = [](double value) { return value > -reach ? std::min(value, reach) : -reach; };
    Figures    figures;
    for (const T2DDblCurve& curve : shape.curves) {
        Figure figure{{}, curve.closed};
        curve.ExpandAdaptive(&figure.points, tolerance, &transform);
        if (figure.points.size() < 2)
            continue;
        for (T2DDblPoint& point : figure.points)
            point = {held(point.x), held(point.y)};
        if (figure.closed && figure.points.back() != figure.points.front())
            figure.points.push_back(figure.points.front());
        figures.push_back(std::move(figure));
    }
    return figures;
}

T2DPolyDblCurve ToCurves(const Figures& figures) {
    T2DPolyDblCurve shape;
    for (const Figure& figure : figures) {
        T2DDblCurve& curve = shape.curves.emplace_back();
        curve.AddPolyline(figure.points.data(), int(figure.points.size()));
        if (figure.closed)
            curve.AddClose();
    }
    return shape;
}

std::optional<T2DPolyDblCurve> Unite(const Region& region) try {
    return MergeRegions({&region, 1}).path;
} catch (const TooIntricate&) {
    return std::nullopt;
}

// What lies deeper inside is still there when the whole is moved by the thickness, whichever way.
std::optional<T2DPolyDblCurve> GetInnerFrame(const T2DPolyDblCurve& rectangles, CSize thickness) try {
    const Region        whole{rectangles, T2DFill::Winding};
    std::vector<Region> moved;
    for (const double x : {-1, 0, 1})
        for (const double y : {-1, 0, 1})
            moved.emplace_back(whole).path.Transform(T2DLtTranslate(x * thickness.cx, y * thickness.cy));
    return Unite(Toggle(whole, MergeRegions(moved)));
} catch (const TooIntricate&) {
    return std::nullopt;
}

std::optional<Clip> CombineClip(const Clip& clip, Region region, int mode) try {
    switch (mode) {
    case RGN_AND:
        return Intersect(clip, std::move(region));
    case RGN_DIFF:
        return Intersect(clip, Complement(std::move(region)));
    case RGN_XOR:
        return Only(clip ? Toggle(MergeRegions(*clip), std::move(region)) : Complement(std::move(region)));
    case RGN_OR: {
        if (!clip)
            return clip;
        const Region outside[] = {Complement(MergeRegions(*clip)), Complement(std::move(region))};
        const Region either    = Complement(MergeRegions(outside));
        return Only(MergeRegions({&either, 1}));
    }
    default:
        return Only(std::move(region));
    }
} catch (const TooIntricate&) {
    return std::nullopt;
}

Clip MoveClip(const Clip& clip, T2DDblSize by) {
    if (!clip)
        return nullptr;
    auto moved = std::make_shared<std::vector<Region>>(*clip);
    for (Region& region : *moved)
        region.path.Transform(T2DLtTranslate(by.cx, by.cy));
    return moved;
}

bool GetBox(const Region& region, T2DDblRect& box) {
    const Figures figures = Flatten(region.path, {}, 0.25);
    box                   = figures.empty() ? T2DDblRect() : T2DDblRect(reach, -reach, reach, -reach);
    double twiceArea      = 0;
    bool   upright        = true;
    for (const Figure& figure : figures) {
        T2DDblPoint last = figure.points.back();
        for (const T2DDblPoint point : figure.points) {
            box     = {std::min(box.left, point.x), std::max(box.right, point.x), std::min(box.top, point.y),
                       std::max(box.bottom, point.y)};
            upright = upright && (point.x == last.x || point.y == last.y);
            twiceArea += (point.x - last.x) * (point.y + last.y);
            last = point;
        }
    }
    const double twiceBox = 2 * (box.right - box.left) * (box.bottom - box.top);
    return figures.size() <= 1 && upright && std::abs(std::abs(twiceArea) - twiceBox) <= 1e-9 * twiceBox;
}

} // namespace TovixDC
