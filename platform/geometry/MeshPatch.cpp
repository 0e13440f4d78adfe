#include "platform/geometry/MeshPatch.h"

#include "platform/geometry/Cubic.h"

namespace {

T2DDblSize GetSlope(const T2DMesh_Curve& curve, double t) {
    const T2DCubic c(curve.points);
    return {(3 * c.a.x * t + 2 * c.b.x) * t + c.c.x, (3 * c.a.y * t + 2 * c.b.y) * t + c.c.y};
}

double Dot(T2DDblSize a, T2DDblSize b) { return a.cx * b.cx + a.cy * b.cy; }
double Cross(T2DDblSize a, T2DDblSize b) { return a.cx * b.cy - a.cy * b.cx; }

bool IsNear(T2DDblPoint point, const T2DDblRect& box, double tolerance) {
    return point.x >= box.left - tolerance && point.x <= box.right + tolerance &&
           point.y >= box.top - tolerance && point.y <= box.bottom + tolerance;
}

// The step of a parameter that makes up most of a miss
double GetStep(T2DDblSize slope, T2DDblSize miss) {
    return slope.SqrLength() > 0 ? Dot(slope, miss) / slope.SqrLength() : 0;
}

} // namespace

bool T2DMesh_Curve::Set(const T2DMesh_Node* node, Mesh_Direction direction) {
    if (!node || !node->IsJunction() || !node->GetNode(direction))
        return false;
    for (T2DDblPoint& point : points) {
        point = node->GetPosition();
        node  = node->GetNode(direction);
    }
    return true;
}

void T2DMesh_Curve::Transform(const T2DMatrix3x3& matrix) {
    for (T2DDblPoint& point : points)
        point = matrix.LinearMult(point);
}

// In this form the ends come out to the bit, so that neighbours meet.
T2DDblPoint T2DMesh_Curve::Evaluate(double t) const {
    const double s = 1 - t, a = s * s * s, b = 3 * s * s * t, c = 3 * s * t * t, d = t * t * t;
    return {a * points[0].x + b * points[1].x + c * points[2].x + d * points[3].x,
            a * points[0].y + b * points[1].y + c * points[2].y + d * points[3].y};
}

T2DDblRect T2DMesh_Curve::GetBBox(double) const {
    T2DDblRect     box = GetBoxAround(std::array{points[0], points[3]});
    const T2DCubic cubic(points);
    for (const auto axis : {&T2DDblPoint::x, &T2DDblPoint::y}) {
        // The roots of the slope, a t^2 + 2 b t + c
        const double a = 3 * cubic.a.*axis, b = cubic.b.*axis, c = cubic.c.*axis;
        const double q = -(b + std::copysign(std::sqrt(b * b - a * c), b));
        for (const double t : {q / a, c / q})
            if (t > 0 && t < 1)
                box |= Evaluate(t);
    }
    return box;
}

bool T2DMesh_Curve::IsNearLine(double tolerance) const {
    return points[1].Distance(PointBetween(points[0], points[3], 1.0 / 3)) <= tolerance &&
           points[2].Distance(PointBetween(points[0], points[3], 2.0 / 3)) <= tolerance;
}

std::array<T2DMesh_Curve, 2> T2DMesh_Curve::Split(double t) const {
    std::array   halves{*this, *this};
    T2DDblPoint* rest = halves[1].points;
    for (int level = 1; level < 4; ++level) {
        for (int i = 0; i < 4 - level; ++i)
            rest[i] = PointBetween(rest[i], rest[i + 1], t);
        halves[0].points[level] = rest[0];
    }
    return halves;
}

bool T2DMesh_Curve::IsPointOnCurve2(T2DDblPoint point, double& t, double tolerance) const {
    if (!IsNear(point, GetBoxAround(points), tolerance))
        return false;

    // Each dip among the samples is followed down: a curve may pass the point twice.
    constexpr int samples = 32;
    const auto    missAt  = [&](double at) { return Evaluate(std::clamp(at, 0.0, 1.0)).Distance(point); };
    double        least   = HUGE_VAL;
    for (int i = 0; i <= samples; ++i) {
        double at = double(i) / samples, miss = missAt(at);
        if (miss > missAt(at - 1.0 / samples) || miss > missAt(at + 1.0 / samples))
            continue;
        for (double step = 0.5 / samples; step > 1e-13; step /= 2)
            for (const double tried : {at - step, at + step})
                if (const double triedMiss = missAt(tried); triedMiss < miss) {
                    at   = std::clamp(tried, 0.0, 1.0);
                    miss = triedMiss;
                }
        if (miss < least) {
            least = miss;
            t     = at;
        }
    }
    return least <= tolerance;
}

Mesh_Direction T2DMesh_Patch::GetCrossDirection(Mesh_Direction direction) {
    constexpr Mesh_Direction clockwise[] = {Mesh_PrevRow, Mesh_NextRow, Mesh_NextCol, Mesh_PrevCol};
    return clockwise[direction & 3];
}

bool T2DMesh_Patch::Set(const T2DMesh_Node* node, Mesh_Direction along) {
    const Mesh_Direction across = GetCrossDirection(along);
    T2DMesh_Curve        top, left;
    if (!top.Set(node, along) || !left.Set(node, across))
        return false;
    const T2DMesh_Curve bottom(node->GetJunction(across), along), right(node->GetJunction(along), across);

    rows[0] = top;
    rows[3] = bottom;
    for (int row = 1; row < 3; ++row) {
        const auto down = [&](int column) {
            return PointBetween(top.points[column], bottom.points[column], row / 3.0);
        };
        rows[row].points[0] = left.points[row];
        rows[row].points[3] = right.points[row];
        for (int column = 1; column < 3; ++column) {
            const T2DDblPoint a       = down(column),
                              b       = PointBetween(left.points[row], right.points[row], column / 3.0);
            const T2DDblPoint corners = PointBetween(down(0), down(3), column / 3.0);
            rows[row].points[column]  = {a.x + b.x - corners.x, a.y + b.y - corners.y};
        }
    }
    return true;
}

void T2DMesh_Patch::Transform(const T2DMatrix3x3& matrix) {
    for (T2DMesh_Curve& row : rows)
        row.Transform(matrix);
}

T2DMesh_Patch T2DMesh_Patch::Transposed() const {
    T2DMesh_Patch result;
    for (int row = 0; row < 4; ++row)
        for (int column = 0; column < 4; ++column)
            result.rows[column].points[row] = rows[row].points[column];
    return result;
}

T2DMesh_Curve T2DMesh_Patch::GetCurveAtU(double u) const {
    T2DMesh_Curve curve;
    for (int row = 0; row < 4; ++row)
        curve.points[row] = rows[row].Evaluate(u);
    return curve;
}

T2DMesh_Curve T2DMesh_Patch::GetCurveAtV(double v) const { return Transposed().GetCurveAtU(v); }

T2DDblRect T2DMesh_Patch::GetMinMaxBox() const {
    T2DDblRect box = GetBoxAround(rows[0].points);
    for (int row = 1; row < 4; ++row)
        box |= GetBoxAround(rows[row].points);
    return box;
}

T2DDblQuad T2DMesh_Patch::GetQuad() const {
    return {rows[0].points[0], rows[0].points[3], rows[3].points[3], rows[3].points[0]};
}

int T2DMesh_Patch::IsNearQuad(double tolerance) const {
    const auto straight = [&](const T2DMesh_Patch& patch) {
        return patch.rows[0].IsNearLine(tolerance) && patch.rows[3].IsNearLine(tolerance);
    };
    return straight(*this) + 2 * straight(Transposed());
}

std::array<T2DMesh_Patch, 4> T2DMesh_Patch::Subdivide(double u, double v) const {
    // Transposed, so that two such cuts leave the quarters as the whole lay
    const auto cut = [](const T2DMesh_Patch& patch, double t) {
        T2DMesh_Patch first, second;
        for (int row = 0; row < 4; ++row) {
            const auto halves = patch.rows[row].Split(t);
            first.rows[row]   = halves[0];
            second.rows[row]  = halves[1];
        }
        return std::array{first.Transposed(), second.Transposed()};
    };
    const auto sides = cut(*this, u), left = cut(sides[0], v), right = cut(sides[1], v);
    return {left[0], right[0], left[1], right[1]};
}

bool T2DMesh_Patch::GetParametricPosition(T2DDblPoint point, double& u, double& v, double tolerance,
                                          bool) const {
    if (!IsNear(point, GetMinMaxBox(), tolerance))
        return false;

    struct Start {
        double miss, u, v;
    };
    constexpr int                  side = 9, tries = 4;
    std::array<Start, side * side> starts;
    for (int i = 0; i < side; ++i) {
        const T2DMesh_Curve curve = GetCurveAtU(i / (side - 1.0));
        for (int j = 0; j < side; ++j) {
            const double miss    = curve.Evaluate(j / (side - 1.0)).SqrDistance(point);
            starts[i * side + j] = {miss == miss ? miss : HUGE_VAL, i / (side - 1.0), j / (side - 1.0)};
        }
    }
    std::ranges::partial_sort(starts, starts.begin() + tries, {}, &Start::miss);

    // Newton's steps; where they would leave the patch, or it is flat, along one parameter at a time
    for (const Start& start : std::span(starts).first(tries)) {
        u = start.u;
        v = start.v;
        for (int round = 0; round < 30; ++round) {
            const T2DMesh_Curve down = GetCurveAtU(u);
            const T2DDblPoint   at   = down.Evaluate(v);
            const T2DDblSize    miss(point.x - at.x, point.y - at.y);
            const T2DDblSize    alongU = GetSlope(GetCurveAtV(v), u), alongV = GetSlope(down, v);
            double              du     = Cross(miss, alongV) / Cross(alongU, alongV);
            double              dv     = Cross(alongU, miss) / Cross(alongU, alongV);
            const auto          leaves = [](double t, double step) {
                return (t == 0 && step < 0) || (t == 1 && step > 0);
            };
            const bool flat = !std::isfinite(du + dv);
            if (flat ? round % 2 : leaves(u, du))
                std::tie(du, dv) = std::pair(0.0, GetStep(alongV, miss));
            else if (flat || leaves(v, dv))
                std::tie(du, dv) = std::pair(GetStep(alongU, miss), 0.0);
            if (!std::isfinite(du + dv) || (!flat && std::abs(du) + std::abs(dv) < 1e-14))
                break;
            u = std::clamp(u + du, 0.0, 1.0);
            v = std::clamp(v + dv, 0.0, 1.0);
        }
        if (Evaluate(u, v).Distance(point) <= tolerance)
            return true;
    }
    return false;
}
