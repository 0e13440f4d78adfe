#pragma once

#include "platform/base/Rect.h"
#include "platform/pixels/View.h"

namespace TovixGDI {

// Pixels of whole bytes, placed on a device's target and addressed by the target's coordinates
struct Plane {
    Plane() = default;
    Plane(TovixPixels::View pixels, CPoint origin)
        : view(std::move(pixels)), rect(origin, CSize(view.width, view.height)),
          pixelSize(TovixPixels::Describe(view.layout).bitsPerPixel / 8) {}

    // A new one, all 0, of 8 bits or of any layout without a plane of its own. Throws when there is no
    // memory.
    explicit Plane(const CRect&, TovixPixels::Layout = TovixPixels::Layout::Grey8);

    explicit operator bool() const { return view.bits; }

    BYTE* At(int x, int y) const { return view.Row(y - rect.top) + ptrdiff_t(x - rect.left) * pixelSize; }

    // The rows of a small shape lie far apart in memory. They are fetched while its covers are worked out.
    // Inline: the compiler drops calls of functions that only give hints.
    [[gnu::always_inline]] void ExpectSmallPart(const CRect& part) const {
        constexpr int widest = 128, tallest = 128, cacheLine = 64;
        if (part.Width() > widest || part.Height() > tallest)
            return;
        const int last = pixelSize * part.Width() - 1;
        for (int y = part.top; y < part.bottom; ++y)
            for (int offset = 0; offset < last + cacheLine; offset += cacheLine)
                __builtin_prefetch(At(part.left, y) + std::min(offset, last), 1);
    }

    TovixPixels::View view;
    CRect             rect;
    int               pixelSize = 0;
};

inline CRect Intersection(const CRect& a, const CRect& b) {
    CRect common;
    common.IntersectRect(a, b);
    return common;
}

} // namespace TovixGDI
