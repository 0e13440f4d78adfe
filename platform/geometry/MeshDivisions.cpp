// How finely a net's curves are cut for drawing
#include "platform/geometry/Cubic.h"
#include "platform/geometry/MeshPatch.h"

namespace {

constexpr int mostSteps = 256;

void Refine(T2DMesh_Divisions& list, double steps) {
    const int wanted = std::clamp(ToInt(std::ceil(steps)), 1, mostSteps);
    if (size_t(wanted) >= list.size())
        list = T2DMesh_Net::MakeDivisions(wanted);
}

} // namespace

T2DMesh_Divisions T2DMesh_Net::MakeDivisions(int steps) {
    T2DMesh_Divisions list{0};
    for (int i = 1; i <= steps; ++i)
        list.push_back(double(i) / steps);
    return list;
}

void T2DMesh_Net::PerformCurvatureDivisions(T2DMesh_Divisions& list, const T2DMesh_Curve& curve,
                                            const T2DMatrix3x3& toPixels, int quality) {
    T2DMesh_Curve mapped = curve;
    mapped.Transform(toPixels);
    const double tolerance = s_nCurveHeight[std::clamp(quality, 0, 10)] + 0.25;
    Refine(list, T2DCubic(mapped.points).GetSteps(tolerance, mostSteps));
}

void T2DMesh_Net::PerformParametricDivisions(T2DMesh_Divisions& list, double difference) const {
    if (const double limit = GetMaxParametricDiff(); limit > 0)
        Refine(list, difference / limit);
}

void T2DMesh_Net::CalculateSegmentLengths(const T2DMesh_Divisions& list, std::vector<double>& lengths,
                                          const T2DMesh_Curve& curve, const T2DMatrix3x3& toPixels) {
    lengths.resize(list.empty() ? 0 : list.size() - 1);
    T2DDblPoint from = toPixels.LinearMult(curve.points[0]);
    for (size_t i = 0; i < lengths.size(); ++i) {
        const T2DDblPoint to = toPixels.LinearMult(curve.Evaluate(list[i + 1]));
        lengths[i]           = std::max(lengths[i], std::exchange(from, to).Distance(to));
    }
}

// A patch with straight borders may still be twisted, and its values may differ in ways that nobody measured:
// so there is always a step for 8 pixels, up to 16 of them. The last digits of a length must not decide, for
// they differ from tile to tile.
void T2DMesh_Net::PerformLengthDivisions(T2DMesh_Divisions& list, const std::vector<double>& lengths) const {
    const double length = lengths.empty() ? 0 : std::ranges::max(lengths) * lengths.size() - 1e-4;
    Refine(list, std::min(length / 8, 16.0));
    if (const double limit = GetMaxSegmentLength(); limit > 0)
        Refine(list, length / limit);
}

double T2DMesh_Net::ExtendQuadratic(const T2DDblPoint& a, const T2DDblPoint& b, const T2DDblPoint& c,
                                    double x) {
    const auto term = [x](const T2DDblPoint& own, const T2DDblPoint& p, const T2DDblPoint& q) {
        return own.y * (x - p.x) * (x - q.x) / ((own.x - p.x) * (own.x - q.x));
    };
    return term(a, b, c) + term(b, a, c) + term(c, a, b);
}
