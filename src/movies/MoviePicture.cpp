/*
 * Keeps one picture at full size together with copies of it whose width and height are halved
 * separately, each made when first asked for. A caller hands its transform to GetFor, which reads
 * from it how far apart the sampled pixels lie, gets the fitting copy from GetHalved and rescales
 * the transform to that copy. The first copy is a view into the pixel data itself, so that data
 * must stay unchanged as long as the object lives.
 */
#include "src/movies/MoviePicture.h"

#include "platform/raster/Resample.h"
#include "src/fills/pictures/ReducedTile.h"
#include "src/pixelops/PictureSampler.h"

#include <algorithm>
#include <cmath>

namespace TovixGDI::player {

using TovixPixels::View;

MoviePicture::MoviePicture(TovixSWF::Pixels given) : pixels(std::move(given)) {
    copies[{0, 0}] = {TovixPixels::Layout::Bgr32, pixels.size.cx, pixels.size.cy, pixels.bgra.data(),
                      ptrdiff_t(4) * pixels.size.cx};
}

View MoviePicture::GetFor(T2DLtGeneral& toPicture) {
    const auto count = [](double along, double across) {
        const double step = std::hypot(along, across); // from one pixel to the next
        return step >= 2 && std::isfinite(step) ? std::min(std::ilogb(step), 15) : 0;
    };
    // A step of 5 pixels gives two halvings and leaves a step of about 1.25.
    const View copy = GetHalved({count(toPicture.m11, toPicture.m12), count(toPicture.m21, toPicture.m22)});
    // The real sizes count, as halves are rounded up: 5 pixels become 3, a factor of 0.6. This
    // also keeps the transform right when GetHalved returns a larger copy.
    toPicture += T2DLtScale(double(copy.width) / pixels.size.cx, double(copy.height) / pixels.size.cy);
    return copy;
}

// Each from the one before, so that all of them together cost little more than the picture.
View MoviePicture::GetHalved(CSize times) {
    // The reference outlives the insertions of the recursion below, as a std::map does not move
    // its elements.
    View& copy = copies[{times.cx, times.cy}];
    if (copy.IsEmpty()) {
        const bool  across = times.cx >= times.cy;
        const View  larger = GetHalved({times.cx - across, times.cy - !across});
        const CRect whole(0, 0, ((pixels.size.cx - 1) >> times.cx) + 1,
                          ((pixels.size.cy - 1) >> times.cy) + 1);
        copy = MakeReduced(larger, whole.right, whole.bottom);
        if (copy.IsEmpty()) // no memory
            return larger;
        if ((across ? larger.width : larger.height) % 2 == 0) // which is quicker
            ReduceByBoxes(copy, larger, {}, {across, !across});
        else
            PictureSampler(
                larger,
                SamplePlacement::Cover(larger.width, larger.height, T2DDblRect(whole), T2DLtGeneral()),
                {.filter = FilterType::Box})
                .Fill(copy, whole);
    }
    return copy;
}

} // namespace TovixGDI::player
