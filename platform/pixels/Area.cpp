#include "platform/pixels/Area.h"

#include <algorithm>

namespace TovixPixels {

namespace {

struct Side {
    int64_t start, end, size; // of the rectangle; of the bitmap
};

struct Overlap {
    int to = 0, from = 0, length = 0;
};

Overlap Meet(Side to, Side from) {
    const int64_t first = std::max({int64_t(0), -to.start, -from.start});
    const int64_t last =
        std::min(std::min(to.end, to.size) - to.start, std::min(from.end, from.size) - from.start);
    if (last <= first)
        return {};
    return {int(to.start + first), int(from.start + first), int(last - first)};
}

} // namespace

Area CommonArea(const View& to, const View& from, const CRect* fromRect, const CRect* toRect) {
    if (to.IsEmpty() || from.IsEmpty())
        return {};
    const RECT    target = toRect ? RECT(*toRect) : RECT{0, 0, to.width, to.height};
    const RECT    source = fromRect ? RECT(*fromRect) : RECT{0, 0, from.width, from.height};
    const Overlap x = Meet({target.left, target.right, to.width}, {source.left, source.right, from.width});
    const Overlap y = Meet({target.top, target.bottom, to.height}, {source.top, source.bottom, from.height});
    return {x.to, y.to, x.from, y.from, x.length, y.length};
}

} // namespace TovixPixels
