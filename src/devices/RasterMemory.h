#pragma once

#include "platform/base/Rect.h"
#include "platform/common/Memory.h"

#include <algorithm>
#include <cmath>

namespace TovixGDI {

// How many pixels of a page may be drawn at once for a device that cannot draw them itself, with all copies
// that are made on the way
inline int64_t GetMostRasterPixels() {
    constexpr int bytesPerPixel = 12;
    return std::max<int64_t>(MemoryManager::GetInstance().GetBudget() / 2 / bytesPerPixel, 1);
}

// The largest picture that something takes. One that is coarser than asked for is better than none.
struct PictureLimit {
    double pixels;
    int    side;

    double Fit(CSize& size) const { // answers what is left of the resolution
        const double share = std::min(std::sqrt(pixels / (double(size.cx) * size.cy)),
                                      double(side) / std::max(size.cx, size.cy));
        if (!(share < 1))
            return 1;
        const auto shrunk = [&](int length) { return std::max(int(length * share), std::min(length, 2)); };
        size              = {shrunk(size.cx), shrunk(size.cy)}; // movies drop what is a pixel thin
        return share;
    }
};

// How many rows to draw at once where a large picture may come in bands: all, unless it is large. Small bands
// are also quicker, since fresh memory costs more than what is drawn in it.
inline int GetBandHeight(CSize whole) {
    constexpr int64_t mostWhole = 64 << 20, mostInBand = 8 << 20; // pixels
    const int64_t     most = GetMostRasterPixels();
    if (int64_t(whole.cx) * whole.cy <= std::min(most, mostWhole))
        return whole.cy;
    return int(std::max<int64_t>(std::min(most, mostInBand) / whole.cx, 1));
}

} // namespace TovixGDI
