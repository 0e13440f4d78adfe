#include "src/rendertarget/pictures/ReducedPicture.h"

#include "platform/raster/Resample.h"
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

    // In whole boxes, with a margin for the filter; never empty
    const CRect shown = toPicture.ApplyToMaxRect(area);
    const auto  boxes = [](int from, int to, int size, int bits) {
        const int count = ((size - 1) >> bits) + 1;
        const int first = std::clamp((from >> bits) - 4, 0, count - 1);
        return std::pair(first, std::clamp((to >> bits) + 5, first + 1, count));
    };
    const auto [left, right] = boxes(shown.left, shown.right, picture.width, shift.cx);
    const auto [top, bottom] = boxes(shown.top, shown.bottom, picture.height, shift.cy);

    const View reduced  = MakeReduced(picture, right - left, bottom - top);
    const bool readable = picture.layout == reduced.layout && !picture.alpha;
    const View samples =
        readable ? picture
                 : CopyForSampling(picture,
                                   {left << shift.cx, top << shift.cy,
                                    int(std::min<int64_t>(int64_t(right) << shift.cx, picture.width)),
                                    int(std::min<int64_t>(int64_t(bottom) << shift.cy, picture.height))},
                                   SampleExtend::Clamp);
    if (reduced.IsEmpty() || samples.IsEmpty())
        return false;
    ReduceByBoxes(reduced, samples, readable ? CPoint(left, top) : CPoint(), shift);
    picture = reduced;
    toPicture += T2DLtScale(std::ldexp(1, -shift.cx), std::ldexp(1, -shift.cy)) + T2DLtTranslate(-left, -top);
    return true;
}

} // namespace TovixGDI
