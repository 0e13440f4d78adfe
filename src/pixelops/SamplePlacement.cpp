#include "src/pixelops/PictureSampler.h"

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

} // namespace

SamplePlacement SamplePlacement::Fit(int sourceWidth, int sourceHeight, const T2DDblRect& rect,
                                     const T2DLtGeneral& transform) {
    SamplePlacement placement{0, 0, 0, 0, 0, 0};
    if (sourceWidth <= 0 || sourceHeight <= 0)
        return placement;

    T2DDblPoint origin = transform.ApplyTo(T2DDblPoint(rect.left, rect.top));
    T2DDblPoint right  = transform.ApplyTo(T2DDblPoint(rect.right, rect.top));
    T2DDblPoint down   = transform.ApplyTo(T2DDblPoint(rect.left, rect.bottom));
    PullIn(origin.x, right.x, down.x);
    PullIn(origin.y, down.y, right.y);

    const double       perWidth = 1.0 / sourceWidth, perHeight = 1.0 / sourceHeight;
    const T2DLtGeneral forward((right.x - origin.x) * perWidth, (down.x - origin.x) * perHeight, origin.x,
                               (right.y - origin.y) * perWidth, (down.y - origin.y) * perHeight, origin.y);
    if (forward.HasInverse()) {
        const T2DLtGeneral back = forward.GetInverse();
        return {back.m13, back.m23, back.m11, back.m21, back.m12, back.m22};
    }

    // One pixel wide or high: the first column or row of the source
    Project(origin, forward.m11, forward.m21, placement.u, placement.uPerColumn, placement.uPerRow);
    Project(origin, forward.m12, forward.m22, placement.v, placement.vPerColumn, placement.vPerRow);
    return placement;
}

} // namespace TovixGDI
