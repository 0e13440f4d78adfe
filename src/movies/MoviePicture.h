#pragma once

#include "platform/geometry/Transform.h"
#include "platform/pixels/View.h"
#include "platform/swf/Pixels.h"

#include <map>

namespace TovixGDI::player {

// A picture of a movie. What shows it smaller gets a copy that is halved as often as it can be without being
// smaller than what is shown. The copies stay, for most movies draw a picture many times.
class MoviePicture {
public:
    explicit MoviePicture(TovixSWF::Pixels);

    int64_t GetPixelCount() const { return int64_t(pixels.size.cx) * pixels.size.cy; }

    TovixPixels::View GetFor(T2DLtGeneral& toPicture); // which then leads into that copy

private:
    TovixPixels::View GetHalved(CSize times);

    TovixSWF::Pixels                                 pixels;
    std::map<std::pair<int, int>, TovixPixels::View> copies; // by how often width and height are halved
};

} // namespace TovixGDI::player
