#include "src/rendertarget/pictures/ReducedPicture.h"

#include "platform/raster/Resample.h"
#include "platform/raster/ResamplePart.h"
#include "src/fills/pictures/ReducedTile.h"
#include "src/rendertarget/pictures/BitmapSpanSource.h"

#include <algorithm>
#include <cmath>

namespace TovixGDI {

using TovixPixels::View;

bool ReduceWhatShows(View& picture, T2DLtGeneral& toPicture, const CRect& area) {
    const CSize shift = CountHalvings(toPicture);
    if (shift == CSize())
        return false;

    // As on render contexts: whole boxes keep edges sharp, but turn the fine stripes of thumbnails into
    // bands.
    constexpr int      largestBox  = 8;
    constexpr double   longestStep = 1.5;
    const CSize        given(picture.width, picture.height);
    const bool         filtered = std::max(std::hypot(toPicture.m11, toPicture.m12),
                                           std::hypot(toPicture.m21, toPicture.m22)) > largestBox;
    const CSize        size     = filtered ? GetReducedSize(picture, toPicture, longestStep)
                                           : CSize(((given.cx - 1) >> shift.cx) + 1, ((given.cy - 1) >> shift.cy) + 1);
    const T2DLtGeneral toReduced =
        toPicture + (filtered ? T2DLtScale(double(size.cx) / given.cx, double(size.cy) / given.cy)
                              : T2DLtScale(std::ldexp(1, -shift.cx), std::ldexp(1, -shift.cy)));

    // With a margin for the filter; never empty
    const CRect shown = toReduced.ApplyToMaxRect(area);
    const auto  part  = [](int64_t from, int64_t to, int length) {
        constexpr int margin = 5;
        const int     first  = int(std::clamp<int64_t>(from - margin, 0, length - 1));
        return std::pair(first, int(std::clamp<int64_t>(to + margin, first + 1, length)));
    };
    const auto [left, right] = part(shown.left, shown.right, size.cx);
    const auto [top, bottom] = part(shown.top, shown.bottom, size.cy);

    const View reduced = MakeReduced(picture, right - left, bottom - top);
    const bool inPlace = picture.layout == reduced.layout && !picture.alpha;
    const auto read    = [&](const CRect& needed) {
        return inPlace ? GetPart(picture, needed) : CopyForSampling(picture, needed, SampleExtend::Clamp);
    };
    if (filtered) {
        if (!ResamplePart(reduced, {left, top}, size, given, read))
            return false;
    } else {
        const auto end = [](int boxes, int bits, int length) {
            return int(std::min<int64_t>(int64_t(boxes) << bits, length));
        };
        const View samples = read({left << shift.cx, top << shift.cy, end(right, shift.cx, given.cx),
                                   end(bottom, shift.cy, given.cy)});
        if (reduced.IsEmpty() || samples.IsEmpty())
            return false;
        ReduceByBoxes(reduced, samples, {}, shift);
    }
    picture   = reduced;
    toPicture = toReduced + T2DLtTranslate(-left, -top);
    return true;
}

} // namespace TovixGDI
