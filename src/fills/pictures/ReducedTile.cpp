/*
 * Shrinks pictures that are drawn much smaller than they are. GetReducedSize turns the step
 * through the picture into a size, MakeReduced allocates it, and ReduceTile resamples into it and
 * then adjusts the transform and the picture together.
 */
#include "src/fills/pictures/ReducedTile.h"

#include "platform/pixels/PixelStore.h"
#include "platform/raster/Resample.h"
#include "platform/raster/Sampler.h"

#include <algorithm>
#include <cmath>

namespace TovixGDI {

using TovixPixels::View;

bool IsTurnedFreely(const T2DLtGeneral& transform) {
    // A turn by a quarter passes the first test, but one more quarter makes it a half or none,
    // which fails the second.
    const T2DLtGeneral quarterTurn(0, 1, 0, -1, 0, 0);
    return transform.IsRotateOrShear() && (transform + quarterTurn).IsRotateOrShear();
}

View MakeReduced(const View& picture, int width, int height) {
    const HBITMAP store =
        TovixPixels::PixelStore::Make(width, height, GetSampledLayout(picture, SampleExtend::Clamp));
    if (!store)
        return {};
    View made        = *store;
    made.alphaCounts = picture.HasTransparency();
    return made;
}

CSize GetReducedSize(const View& picture, const T2DLtGeneral& toPicture, double longestStep) {
    const auto count = [&](int pixels, double along, double across) {
        const double step = std::hypot(along, across);
        // With a longest step of 2, 1000 pixels at a step of 4 become 250; at a step of 2 they
        // stay 1000.
        return step > longestStep ? std::max(RoundHalfUp(pixels / step), 1) : pixels;
    };
    return {count(picture.width, toPicture.m11, toPicture.m12),
            count(picture.height, toPicture.m21, toPicture.m22)};
}

bool ReduceTile(View& picture, T2DLtGeneral& toPicture, double longestStep) {
    const CSize size = GetReducedSize(picture, toPicture, longestStep);
    const View  reduced =
        size == CSize(picture.width, picture.height) ? View() : MakeReduced(picture, size.cx, size.cy);
    if (reduced.IsEmpty())
        return false;
    ResampleBitmap(reduced, picture, ResampleOption::Smooth);
    // Appended while the old width and height are still known, so it must precede the change of
    // picture.
    toPicture += T2DLtScale(double(size.cx) / picture.width, double(size.cy) / picture.height);
    picture = reduced;
    return true;
}

} // namespace TovixGDI
