#include "src/rendertarget/pictures/ReducedPicture.h"

#include "platform/raster/Resample.h"
#include "platform/raster/ResamplePart.h"
#include "src/fills/pictures/ReducedTile.h"
#include "src/pixelops/ReducedCopies.h"
#include "src/rendertarget/pictures/BitmapSpanSource.h"

#include <algorithm>
#include <cmath>

namespace TovixGDI {

using TovixPixels::View;

bool ReduceWhatShows(View& picture, T2DLtGeneral& toPicture, const CRect& area) {
    // Upright ones get a pixel for each that is drawn. The others are mixed once more, and keep finer ones.
    constexpr double   longestStep = 1.25;
    const T2DLtGeneral drawn       = T2DLtScale(IsTurnedFreely(toPicture) ? 1 / longestStep : 1) + toPicture;
    const CSize        given(picture.width, picture.height),
        size = GetReducedSize(picture, drawn, IsTurnedFreely(toPicture) ? 1 : longestStep);
    if (size == given)
        return false;
    const T2DLtGeneral toReduced =
        toPicture + T2DLtScale(double(size.cx) / given.cx, double(size.cy) / given.cy);

    // With a margin for the filter; never empty
    const CRect shown = toReduced.ApplyToMaxRect(area);
    const auto  part  = [](int64_t from, int64_t to, int length) {
        constexpr int margin = 5;
        const int     first  = int(std::clamp<int64_t>(from - margin, 0, length - 1));
        return std::pair(first, int(std::clamp<int64_t>(to + margin, first + 1, length)));
    };
    const auto [left, right] = part(shown.left, shown.right, size.cx);
    const auto [top, bottom] = part(shown.top, shown.bottom, size.cy);

    const auto make = [&] {
        const View reduced = MakeReduced(picture, right - left, bottom - top);
        const bool inPlace = picture.layout == reduced.layout && !picture.alpha;
        const auto read    = [&](const CRect& needed) {
            return inPlace ? GetPart(picture, needed) : CopyForSampling(picture, needed, SampleExtend::Clamp);
        };
        return ResamplePart(reduced, {left, top}, size, given, read, true) ? reduced : View();
    };
    const View reduced = GetReducedCopy(picture, {size, {left, top, right, bottom}, true}, make);
    if (reduced.IsEmpty())
        return false;
    picture   = reduced;
    toPicture = toReduced + T2DLtTranslate(-left, -top);
    return true;
}

} // namespace TovixGDI
