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

// Along an axis of an upright picture, both edges to the nearest whole pixels, unless nothing would be left
// between them
void SnapEdges(double& origin, double& along, double& across) {
    const double first = std::floor(origin + 0.5), last = std::floor(along + 0.5);
    if (first == last)
        return;
    origin = across = first;
    along           = last;
}

// Taken so far from the corners of target pixels
SamplePlacement Place(const T2DLtGeneral& toSource, double inside) {
    const T2DDblPoint first = toSource.ApplyTo(T2DDblPoint(inside, inside));
    return {first.x, first.y, toSource.m11, toSource.m21, toSource.m12, toSource.m22};
}

// Where three corners of the source land
struct Corners {
    T2DDblPoint origin, right, down;

    Corners(const T2DDblRect& rect, const T2DLtGeneral& transform)
        : origin(transform.ApplyTo(T2DDblPoint(rect.left, rect.top))),
          right(transform.ApplyTo(T2DDblPoint(rect.right, rect.top))),
          down(transform.ApplyTo(T2DDblPoint(rect.left, rect.bottom))) {}

    T2DLtGeneral FromSource(int width, int height) const {
        const double perWidth = 1.0 / width, perHeight = 1.0 / height;
        return T2DLtGeneral((right.x - origin.x) * perWidth, (down.x - origin.x) * perHeight, origin.x,
                            (right.y - origin.y) * perWidth, (down.y - origin.y) * perHeight, origin.y);
    }
};

constexpr SamplePlacement nowhere{0, 0, 0, 0, 0, 0};

} // namespace

double SamplePlacement::GetLongestStep() const {
    return std::max(std::hypot(uPerColumn, vPerColumn), std::hypot(uPerRow, vPerRow));
}

SamplePlacement SamplePlacement::Cover(int sourceWidth, int sourceHeight, const T2DDblRect& rect,
                                       const T2DLtGeneral& transform) {
    if (sourceWidth <= 0 || sourceHeight <= 0)
        return nowhere;
    const T2DLtGeneral forward = Corners(rect, transform).FromSource(sourceWidth, sourceHeight);
    return forward.HasInverse() ? Place(forward.GetInverse(), 0.5) : nowhere;
}

SamplePlacement SamplePlacement::Fit(int sourceWidth, int sourceHeight, const T2DDblRect& rect,
                                     const T2DLtGeneral& transform, FilterType filter) {
    SamplePlacement placement = nowhere;
    if (sourceWidth <= 0 || sourceHeight <= 0)
        return placement;

    Corners corners(rect, transform);
    auto& [origin, right, down] = corners;
    if (corners.FromSource(sourceWidth, sourceHeight).HasInverse()) {
        const SamplePlacement covering = Cover(sourceWidth, sourceHeight, rect, transform);
        const bool            turned   = covering.vPerColumn != 0 || covering.uPerRow != 0;
        if (turned || filter == FilterType::Lanczos3 ||
            (filter != FilterType::Nearest && covering.GetLongestStep() > 1))
            return covering;
        SnapEdges(origin.x, right.x, down.x);
        SnapEdges(origin.y, down.y, right.y);
    }

    PullIn(origin.x, right.x, down.x);
    PullIn(origin.y, down.y, right.y);
    const T2DLtGeneral forward = corners.FromSource(sourceWidth, sourceHeight);
    if (forward.HasInverse())
        return Place(forward.GetInverse(), 0);

    // One pixel wide or high: the first column or row of the source
    Project(origin, forward.m11, forward.m21, placement.u, placement.uPerColumn, placement.uPerRow);
    Project(origin, forward.m12, forward.m22, placement.v, placement.vPerColumn, placement.vPerRow);
    return placement;
}

} // namespace TovixGDI
