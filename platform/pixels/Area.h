#pragma once

#include "platform/base/Rect.h"
#include "platform/pixels/View.h"

namespace TovixPixels {

// A rectangle of a source and its place in a target
struct Area {
    int toX = 0, toY = 0;
    int fromX = 0, fromY = 0;
    int width = 0, height = 0;

    bool IsEmpty() const { return width <= 0 || height <= 0; }
};

// What lies inside both bitmaps when the top left corners of the rectangles meet. No rectangle: everything.
Area CommonArea(const View& to, const View& from, const CRect* fromRect = nullptr,
                const CRect* toRect = nullptr);

} // namespace TovixPixels
