/*
 * Brings an optional rectangle into order and clamps it to the view.
 */
#include "src/pixelops/WorkingArea.h"

#include <algorithm>

namespace TovixGDI {

CRect GetWorkingRect(const TovixPixels::View& view, const CRect* rect) {
    if (!rect)
        return CRect(0, 0, view.width, view.height);
    // Only a top and bottom that are both at most zero change sign: -10 to -4 becomes rows 4 to
    // 10, while -5 to 5 becomes 0 to 5.
    const int64_t sign   = rect->top <= 0 && rect->bottom <= 0 ? -1 : 1;
    const auto    inside = [](int64_t value, int size) {
        return int(std::clamp<int64_t>(value, 0, std::max(size, 0)));
    };

    const int x0 = inside(rect->left, view.width), x1 = inside(rect->right, view.width);
    const int y0 = inside(sign * rect->top, view.height), y1 = inside(sign * rect->bottom, view.height);
    return CRect(std::min(x0, x1), std::min(y0, y1), std::max(x0, x1), std::max(y0, y1));
}

} // namespace TovixGDI
