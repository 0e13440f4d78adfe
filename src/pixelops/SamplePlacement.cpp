#include "src/pixelops/PictureSampler.h"

#include <algorithm>
#include <cmath>

namespace TovixGDI {

namespace {

// Along one axis, moves the far edge of the placed picture one target pixel in. The origin is where the
// source's first pixel lands, `along` the end of the edge that usually follows this axis, `across` the other.
void PullIn(double& origin, double& along, double& across) {
    if (origin > along) {
        origin -= 1;
        across -= 1;
    } else if (across > origin) {
        across -= 1;
    } else if (along == origin) {
        origin -= 1;
        along -= 1;
    } else {
        along -= 1;
    }
}

// The position along one edge of a picture that has no extent along the other
void Project(T2DDblPoint origin, double dx, double dy, double& start, double& perColumn, double& perRow) {
    const double squared = dx * dx + dy * dy;
    if (!(squared > 0))
        return;
    perColumn = dx / squared;
    perRow    = dy / squared;
    start     = -(origin.x * perColumn + origin.y * perRow);
}

// Taken so far from the corners of target pixels
SamplePlacement Place(const T2DLtGeneral& toSource, double inside) {
    const T2DDblPoint first = toSource.ApplyTo(T2DDblPoint(inside, inside));
    return {first.x, first.y, toSource.m11, toSource.m21, toSource.m12, toSource.m22};
}

} // namespace

double SamplePlacement::GetLongestStep() const {
    return std::max(std::hypot(uPerColumn, vPerColumn), std::hypot(uPerRow, vPerRow));
}

SamplePlacement SamplePlacement::Fit(int sourceWidth, int sourceHeight, const T2DDblRect& rect,
                                     const T2DLtGeneral& transform, FilterType filter) {
    SamplePlacement placement{0, 0, 0, 0, 0, 0};
    if (sourceWidth <= 0 || sourceHeight <= 0)
        return placement;

    T2DDblPoint origin = transform.ApplyTo(T2DDblPoint(rect.left, rect.top));
    T2DDblPoint right  = transform.ApplyTo(T2DDblPoint(rect.right, rect.top));
    T2DDblPoint down   = transform.ApplyTo(T2DDblPoint(rect.left, rect.bottom));

    const auto fromSource = [&] {
        const double perWidth = 1.0 / sourceWidth, perHeight = 1.0 / sourceHeight;
        return T2DLtGeneral((right.x - origin.x) * perWidth, (down.x - origin.x) * perHeight, origin.x,
                            (right.y - origin.y) * perWidth, (down.y - origin.y) * perHeight, origin.y);
    };
    if (const T2DLtGeneral forward = fromSource(); forward.HasInverse()) {
        const SamplePlacement covering = Place(forward.GetInverse(), 0.5);
        const bool            turned   = covering.vPerColumn != 0 || covering.uPerRow != 0;
        if (turned || filter == FilterType::Lanczos3 ||
            (filter != FilterType::Nearest && covering.GetLongestStep() > 1))
            return covering;
    }

    PullIn(origin.x, right.x, down.x);
    PullIn(origin.y, down.y, right.y);
    const T2DLtGeneral forward = fromSource();
    if (forward.HasInverse())
        return Place(forward.GetInverse(), 0);

    // One pixel wide or high: the first column or row of the source
    Project(origin, forward.m11, forward.m21, placement.u, placement.uPerColumn, placement.uPerRow);
    Project(origin, forward.m12, forward.m22, placement.v, placement.vPerColumn, placement.vPerRow);
    return placement;
}

} // namespace TovixGDI
