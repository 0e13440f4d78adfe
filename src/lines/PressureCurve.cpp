/*
 * Flattens a pressure curve at the line's real size, where the tolerance has its meaning, then
 * scales the points back to the curve's own units.
 */
#include "src/lines/PressureCurve.h"

#include "src/lines/LineStyle.h"

namespace TovixGDI {

T2DArrayDblPoint FlattenPressureCurve(const T2DDblCurve& curve, double length, double halfWidth,
                                      double resolution, double range) {
    constexpr double epsilon = CLineStyle::epsilon;
    if (!(std::abs(length) > epsilon && std::abs(halfWidth) > epsilon))
        return {};

    T2DDblCurve scaled = curve;
    scaled.Transform(T2DLtScale(length, halfWidth));
    T2DArrayDblPoint points;
    // A smaller range allows coarser steps: 0.5 doubles the tolerance against 1. The lower bounds
    // keep it above zero and finite.
    scaled.ExpandAdaptive(&points, 2 * std::max(resolution, 0.0001) / std::max(range, epsilon));
    std::erase_if(points, [](T2DDblPoint point) { return !point.IsFinite(); });
    points.Clean(1, 0);

    for (size_t i = 0; i < points.size(); ++i) {
        points[i] = {points[i].x / length, points[i].y / halfWidth};
        // The neighbour is already adjusted, so a run of equal x climbs by epsilon each time.
        if (i > 0 && std::abs(points[i].x - points[i - 1].x) <= epsilon)
            points[i].x = points[i - 1].x + epsilon;
    }
    return points;
}

} // namespace TovixGDI
