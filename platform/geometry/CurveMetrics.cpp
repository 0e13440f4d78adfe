// Finding points on curves: by length, and by x

#include "platform/geometry/Cubic.h"
#include "platform/geometry/Line.h"

T2DCurveMetrics::T2DCurveMetrics(const CPoint* path, int count, bool closed) : closed(closed) {
    Append(path, count);
}

T2DCurveMetrics::T2DCurveMetrics(const T2DCurve& curve, bool closed) : closed(closed) {
    const std::vector<CPoint>& path = curve.points;
    for (size_t i = 0; i < path.size(); ++i) {
        if (i > 0 && T2DNodeKind::StartsCubic(curve.kinds, i, path.size())) {
            const T2DCubic cubic({path[i - 1], path[i], path[i + 1], path[i + 2]});
            const int      steps = cubic.GetSteps(0.25, 1000);
            for (int step = 1; step < steps; ++step)
                AddPoint(cubic.At(double(step) / steps));
            i += 2;
        }
        nodes.push_back(int(points.size()));
        AddPoint(path[i]);
    }
    Close();
}

void T2DCurveMetrics::AddPoint(T2DDblPoint point) {
    distances.push_back(points.empty() ? 0 : distances.back() + points.back().Distance(point));
    points.push_back(point);
}

void T2DCurveMetrics::Close() {
    closingAdded = closed && !points.empty() && points.front() != points.back();
    if (closingAdded) {
        nodes.push_back(int(points.size()));
        AddPoint(points.front());
    }
}

void T2DCurveMetrics::Append(const CPoint* path, int count) {
    if (closingAdded) {
        nodes.pop_back();
        points.pop_back();
        distances.pop_back();
    }
    for (int i = 0; path && i < count; ++i) {
        nodes.push_back(int(points.size()));
        AddPoint(path[i]);
    }
    Close();
}

void T2DCurveMetrics::RemoveZeroLengthSegments() {
    // The last of equal nodes stays: it may be the one that closes the path.
    const auto kept =
        std::unique(nodes.rbegin(), nodes.rend(), [&](int a, int b) { return distances[a] == distances[b]; });
    nodes.erase(nodes.begin(), kept.base());
}

double T2DCurveMetrics::GetLength(int segment) const {
    if (segment < 0)
        return distances.empty() ? 0 : distances.back();
    return size_t(segment) + 1 < nodes.size() ? distances[nodes[segment + 1]] - distances[nodes[segment]] : 0;
}

bool T2DCurveMetrics::GetDistanceAtNode(int node, double* distance) const {
    const bool known = size_t(node) < nodes.size();
    *distance        = known ? distances[nodes[node]] : node < 0 ? 0 : GetLength();
    return known;
}

bool T2DCurveMetrics::GetDataAtDistance(CPoint* point, double* angle, double distance, bool) const {
    const double length = GetLength();
    T2DDblPoint  found  = points.empty() ? T2DDblPoint() : points.front();
    double       turn   = 0;
    if (length > 0) {
        // Both searches pass over segments without length.
        distance          = std::min(std::max(0.0, distance), length);
        const auto   next = distance < length ? std::ranges::upper_bound(distances, distance)
                                              : std::ranges::lower_bound(distances, distance);
        const size_t end  = next - distances.begin();
        found = PointBetween(points[end - 1], points[end], (distance - next[-1]) / (next[0] - next[-1]));
        turn  = T2DVector(points[end - 1], points[end]).ClockwiseAngle();
    }
    if (point)
        *point = found.Round();
    if (angle)
        *angle = turn;
    return length > 0;
}

T2DDblCurveMetrics::T2DDblCurveMetrics(const T2DArrayDblPoint& path, bool closed) : points(path) {
    if (closed && !points.empty() && points.front() != points.back())
        points.push_back(points.front());
    ascending = std::ranges::is_sorted(points, {}, &T2DDblPoint::x);
}

T2DDblCurveMetrics::T2DDblCurveMetrics(const T2DDblCurve& curve, double tolerance) {
    curve.ExpandAdaptive(&points, tolerance);
    ascending = std::ranges::is_sorted(points, {}, &T2DDblPoint::x);
}

T2DDblPoint T2DDblCurveMetrics::GetPointAtParam(double x) const {
    T2DDblPoint point;
    GetDataAtParam(&point, x);
    return point;
}

void T2DDblCurveMetrics::GetDataAtParam(T2DDblPoint* point, double x, double* tangent) const {
    T2DDblPoint found = points.empty() ? T2DDblPoint() : points.front();
    double      angle = 0;
    if (points.size() > 1) {
        // The first segment that reaches x, else the last
        const auto    before = [x](T2DDblPoint candidate) { return candidate.x < x; };
        const auto    next   = ascending ? std::partition_point(points.begin() + 1, points.end() - 1, before)
                                         : std::find_if_not(points.begin() + 1, points.end() - 1, before);
        const T2DLine segment(next[-1], next[0]);
        if (x > segment.a.x)
            found = x < segment.b.x
                        ? segment.GetParametricPoint((x - segment.a.x) / (segment.b.x - segment.a.x))
                        : segment.b;
        angle = tangent ? segment.GetAngle() : 0;
    }
    if (point)
        *point = found;
    if (tangent)
        *tangent = angle;
}

void T2DBezCurve::SetCubic(T2DDblPoint start, T2DDblPoint control1, T2DDblPoint control2, T2DDblPoint end) {
    control[0] = start;
    control[1] = control1;
    control[2] = control2;
    control[3] = end;
}

// Halves the range of t until it holds x and y within the tolerance, then follows its chord.
double T2DBezCurve::EvaluateYFromX(double x, double tolerance) const {
    const double sense = control[3].x < control[0].x ? -1 : 1;
    if (!(sense * x > sense * control[0].x))
        return control[0].y;
    if (sense * x >= sense * control[3].x)
        return control[3].y;

    const T2DCubic cubic(control);
    T2DDblPoint    low = control[0], high = control[3];
    double         t = 0;
    for (double step = 0.5; step > 1e-15 && !(low.Distance(high) <= tolerance); step /= 2) {
        const T2DDblPoint middle = cubic.At(t + step);
        if (sense * middle.x < sense * x) {
            low = middle;
            t += step;
        } else {
            high = middle;
        }
    }
    return PointBetween(low, high, (x - low.x) / (high.x - low.x)).y;
}
