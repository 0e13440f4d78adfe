#include "platform/geometry/Fit.h"

#include "platform/geometry/Cubic.h"
#include "platform/geometry/Line.h"
#include "platform/geometry/Winding.h"

#include <algorithm>
#include <cmath>
#include <numbers>
#include <optional>
#include <utility>

namespace {

using Point = T2DDblPoint; // also for directions

constexpr double cornerCosine = 0.8191520442889918; // of 35 degrees

Point  Sum(Point a, Point b, double times = 1) { return {a.x + times * b.x, a.y + times * b.y}; }
Point  Difference(Point a, Point b) { return Sum(a, b, -1); }
double Dot(Point a, Point b) { return a.x * b.x + a.y * b.y; }

Point Direction(Point from, Point to) { return Sum({}, Difference(to, from), 1 / from.Distance(to)); }

// The way that a path takes through a point. Nothing: it has a corner there.
std::optional<Point> GetTangent(Point before, Point at, Point after) {
    const Point in = Direction(before, at), out = Direction(at, after);
    return Dot(in, out) < cornerCosine ? std::nullopt : std::optional(Direction({}, Sum(in, out)));
}

// One cubic along a run of points, by least squares. Its tangents are given, their lengths are sought.
class CubicFit {
public:
    CubicFit(std::span<const Point> run, Point startTangent, Point endTangent)
        : tangents{startTangent, Difference({}, endTangent)}, control{run.front(), {}, {}, run.back()} {
        for (size_t i = 1; i < run.size(); ++i)
            length += run[i - 1].Distance(run[i]);

        // Long edges get points of their own, or the cubic would bulge between their ends.
        double passed = 0;
        for (size_t i = 1; i < run.size(); ++i) {
            const double edge  = run[i - 1].Distance(run[i]);
            const int    steps = 1 + int(edge / length * leastSamples);
            for (int step = 0; step < steps; ++step)
                samples.push_back({PointBetween(run[i - 1], run[i], double(step) / steps),
                                   (passed + edge * step / steps) / length, 2 * step < steps ? i - 1 : i});
            passed += edge;
        }
        samples.push_back({run.back(), 1, run.size() - 1});
    }

    bool ComesWithin(double tolerance) {
        for (int round = 0; round < mostRounds; ++round) {
            Solve();
            const double error = MeasureError();
            if (error <= tolerance)
                return true;
            if (!(error < length / 8))
                break;
            MoveParameters();
        }
        return false;
    }

    CPoint GetControl(int index) const { return control[index].Round(); }
    size_t GetWorstVertex() const { return worstVertex; }

private:
    static constexpr int leastSamples = 32, mostRounds = 6;

    struct Sample {
        Point  at;
        double t;
        size_t vertex; // the nearest
    };

    void Solve() {
        double aa = 0, ab = 0, bb = 0, ar = 0, br = 0;
        for (const auto& [at, t, vertex] : samples) {
            const double s = 1 - t, first = 3 * s * s * t, second = 3 * s * t * t;
            const Point  rest = Difference(at, PointBetween(control[0], control[3], second + t * t * t));
            aa += first * first;
            ab += first * second * Dot(tangents[0], tangents[1]);
            bb += second * second;
            ar += first * Dot(tangents[0], rest);
            br += second * Dot(tangents[1], rest);
        }
        const double determinant = aa * bb - ab * ab;
        double       a = (ar * bb - br * ab) / determinant, b = (br * aa - ar * ab) / determinant;
        if (!(a > 0 && b > 0 && a < length && b < length))
            a = b = length / 3;
        control[1] = Sum(control[0], tangents[0], a);
        control[2] = Sum(control[3], tangents[1], b);
    }

    // At the samples, and half way between them
    double MeasureError() {
        const T2DCubic cubic(control);
        double         worst = -1;
        for (size_t i = 1; i < samples.size(); ++i) {
            const Sample &before = samples[i - 1], &sample = samples[i];
            const double  error = std::max(
                 cubic.At(sample.t).Distance(sample.at),
                 T2DStraightLine(before.at, sample.at).SegmentDistance(cubic.At((before.t + sample.t) / 2)));
            if (error > worst) {
                worst       = error;
                worstVertex = sample.vertex;
            }
        }
        return worst;
    }

    // A step towards the foot of each sample on the cubic; they keep their order.
    void MoveParameters() {
        const T2DCubic cubic(control);
        for (size_t i = 1; i + 1 < samples.size(); ++i) {
            double&     t     = samples[i].t;
            const Point speed = Sum(Sum(cubic.c, cubic.b, 2 * t), cubic.a, 3 * t * t);
            if (Dot(speed, speed) > 0)
                t += Dot(Difference(samples[i].at, cubic.At(t)), speed) / Dot(speed, speed);
            t = std::clamp(t, samples[i - 1].t, 1.0);
        }
    }

    Point               tangents[2]; // both lead into the cubic
    Point               control[4];
    double              length = 0;
    std::vector<Sample> samples;
    size_t              worstVertex = 0;
};

// The run has no corners.
void FitRun(T2DCurve& out, std::span<const Point> run, Point startTangent, Point endTangent,
            double tolerance) {
    const T2DStraightLine chord(run.front(), run.back());
    if (run.size() == 2 || std::ranges::all_of(run, [&](Point at) { return chord.SegmentDistance(at) < 1; }))
        return out.AddLine(run.back().Round());

    size_t cut;
    if (CubicFit fit(run, startTangent, endTangent); fit.ComesWithin(tolerance))
        return out.AddCubic(fit.GetControl(1), fit.GetControl(2), run.back().Round());
    else // not too near an end, which keeps the recursion shallow
        cut = std::clamp(fit.GetWorstVertex(), 1 + run.size() / 4, run.size() - 2 - (run.size() - 2) / 4);

    const Point tangent = *GetTangent(run[cut - 1], run[cut], run[cut + 1]);
    FitRun(out, run.first(cut + 1), startTangent, tangent, tolerance);
    FitRun(out, run.subspan(cut), tangent, endTangent, tolerance);
}

// The ways on which a line from one point passes all later ones within the tolerance
class Aim {
public:
    Aim(Point from, double tolerance) : start(from), tolerance(tolerance) {}

    // Can the line end there? It then has to pass that point too. Beyond its end it passes none.
    bool Reaches(Point point) {
        const double distance = start.Distance(point);
        if (distance < farthest)
            return false;
        farthest = distance;
        if (distance <= tolerance)
            return true;
        const double direction = std::atan2(point.y - start.y, point.x - start.x);
        const double margin    = std::asin(tolerance / distance);
        if (!std::exchange(aims, true))
            middle = direction;
        const double turn = std::remainder(direction - middle, 2 * std::numbers::pi);
        if (turn < least || turn > most)
            return false;
        least = std::max(least, turn - margin);
        most  = std::min(most, turn + margin);
        return true;
    }

private:
    Point  start;
    double tolerance, farthest = 0;
    bool   aims   = false;
    double middle = 0, least = -std::numbers::pi, most = std::numbers::pi; // turns from the middle
};

void ThinPolygon(std::span<const CPoint> polygon, double tolerance, T2DArrayPoint& out) {
    if (polygon.empty())
        return;
    out.push_back(polygon[0]);
    Aim aim(polygon[0], tolerance);
    for (size_t i = 1; i < polygon.size(); ++i)
        if (!aim.Reaches(polygon[i])) {
            out.push_back(polygon[i - 1]);
            aim = Aim(polygon[i - 1], tolerance);
            aim.Reaches(polygon[i]);
        }
    if (polygon.size() > 1)
        out.push_back(polygon.back());
}

} // namespace

void T2DGeometry::FitCurve(T2DCurve* out, std::span<const CPoint> polygon, bool closed, double tolerance) {
    *out = {};
    if (polygon.empty())
        return;
    std::vector<Point> path(polygon.begin(), polygon.end());
    if (closed)
        path.push_back(path.front());
    path.erase(std::unique(path.begin(), path.end()), path.end());
    out->StartCurve(polygon.front());

    const size_t last      = path.size() - 1;
    const auto   tangentAt = [&](size_t i) -> std::optional<Point> {
        if (i > 0 && i < last)
            return GetTangent(path[i - 1], path[i], path[i + 1]);
        return closed ? GetTangent(path[last - 1], path[0], path[1]) : std::nullopt;
    };
    const double within = 0.95 * tolerance - 1; // for what lies between the samples, and for rounding
    for (size_t first = 0, end = 1; end <= last; ++end)
        if (end == last || !tangentAt(end)) {
            FitRun(*out, std::span(path).subspan(first, end - first + 1),
                   tangentAt(first).value_or(Direction(path[first], path[first + 1])),
                   tangentAt(end).value_or(Direction(path[end - 1], path[end])), within);
            first = end;
        }
    out->SetIsClosed(closed);
}

void T2DGeometry::Thin(T2DArrayPoint* points, std::vector<int>* counts, double tolerance) {
    std::span<const CPoint> rest = *points;
    T2DArrayPoint           kept;
    const auto              thin = [&](int count) {
        const auto   polygon = rest.first(std::min<size_t>(std::max(count, 0), rest.size()));
        const size_t before  = kept.size();
        rest                 = rest.subspan(polygon.size());
        ThinPolygon(polygon, tolerance, kept);
        return int(kept.size() - before);
    };
    if (counts)
        std::ranges::transform(*counts, counts->begin(), thin);
    else
        thin(int(rest.size()));
    *points = std::move(kept);
}

void T2DGeometricLineOperations::Split(const T2DPolyPolygon& lines, const T2DPolyPolygon& area, T2DFill rule,
                                       T2DPolyPolygon* out) {
    // All that a point or a segment can meet lies in the rows that it passes through. There are as many rows
    // as leave an edge in two of them on average, but not more than points.
    using Edge               = std::pair<CPoint, CPoint>;
    const CRect       box    = lines.GetBBox();
    const double      height = double(box.bottom) - box.top + 1;
    double            rises  = height;
    std::vector<Edge> edges;
    area.ForEachPolygon([&](std::span<const CPoint> ring) {
        for (size_t i = 0, before = ring.size() - 1; i < ring.size(); before = i++) {
            const auto [top, bottom] = std::minmax(ring[before].y, ring[i].y);
            if (bottom < box.top || top > box.bottom)
                continue;
            edges.emplace_back(ring[before], ring[i]);
            rises += std::min(double(bottom) - top, height);
        }
    });
    std::vector<std::vector<Edge>> rows(1 +
                                        std::min(lines.points.size(), size_t(edges.size() * height / rises)));

    const auto rowAt = [&](double y) {
        return size_t(std::clamp((y - box.top) / height * rows.size(), 0.0, rows.size() - 1.0));
    };
    for (const Edge& edge : edges)
        for (size_t row = rowAt(std::min(edge.first.y, edge.second.y));
             row <= rowAt(std::max(edge.first.y, edge.second.y)); ++row)
            rows[row].push_back(edge);

    const auto isInside = [&](Point point) {
        int winding = 0;
        for (const auto& [from, to] : rows[rowAt(point.y)])
            winding += T2DWinding::OfEdge(from, to, point);
        return rule == T2DFill::Winding ? winding != 0 : winding % 2 != 0;
    };
    // Where along it the segment may pass in or out, from 0 to 1; some places repeat
    const auto getCrossings = [&](Point from, Point to) {
        std::vector<double> cuts{0, 1};
        for (size_t row = rowAt(std::min(from.y, to.y)); row <= rowAt(std::max(from.y, to.y)); ++row)
            for (const auto& [start, end] : rows[row]) {
                const double a = T2DWinding::Cross(start, end, from);
                const double b = T2DWinding::Cross(start, end, to);
                if (a * b < 0 && T2DWinding::Cross(from, to, start) * T2DWinding::Cross(from, to, end) <= 0)
                    cuts.push_back(a / (a - b));
            }
        std::ranges::sort(cuts);
        return cuts;
    };

    out->RemoveAll();
    lines.ForEachPolygon([&](std::span<const CPoint> line) {
        bool drawing = false;
        for (size_t i = 1; i < line.size(); ++i) {
            const auto at   = [&](double t) { return PointBetween(line[i - 1], line[i], t); };
            const auto cuts = getCrossings(line[i - 1], line[i]);
            for (size_t k = 1; k < cuts.size(); ++k) {
                const CPoint from = at(cuts[k - 1]).Round(), to = at(cuts[k]).Round();
                if (from == to)
                    continue;
                const bool continues = std::exchange(drawing, isInside(at((cuts[k - 1] + cuts[k]) / 2)));
                if (!drawing)
                    continue;
                if (!continues) {
                    out->points.push_back(from);
                    out->counts.push_back(1);
                }
                out->points.push_back(to);
                ++out->counts.back();
            }
        }
    });
}
