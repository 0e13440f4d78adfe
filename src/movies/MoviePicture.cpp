#include "src/movies/MoviePicture.h"

#include "platform/raster/Resample.h"
#include "src/fills/pictures/ReducedTile.h"

#include <algorithm>

namespace TovixGDI::player {

using TovixPixels::View;

MoviePicture::MoviePicture(TovixSWF::Pixels given) : pixels(std::move(given)) {
    copies[{0, 0}] = {TovixPixels::Layout::Bgr32, pixels.size.cx, pixels.size.cy, pixels.bgra.data(),
                      ptrdiff_t(4) * pixels.size.cx};
}

View MoviePicture::GetFor(T2DLtGeneral& toPicture) {
    const View copy = GetHalved(CountHalvings(toPicture));
    toPicture += T2DLtScale(double(copy.width) / pixels.size.cx, double(copy.height) / pixels.size.cy);
    return copy;
}

// Each from the one before, so that all of them together cost little more than the picture.
View MoviePicture::GetHalved(CSize times) {
    View& copy = copies[{times.cx, times.cy}];
    if (copy.IsEmpty()) {
        const bool across = times.cx >= times.cy;
        const View larger = GetHalved({times.cx - across, times.cy - !across});
        copy              = MakeReduced(larger, std::max(pixels.size.cx >> times.cx, 1),
                                        std::max(pixels.size.cy >> times.cy, 1));
        if (copy.IsEmpty()) // no memory
            return larger;
        ResampleBitmap(copy, larger, ResampleOption::Smooth);
    }
    return copy;
}

} // namespace TovixGDI::player
