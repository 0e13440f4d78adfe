// Small render contexts to draw on, and ways to look at them
#pragma once

#include "src/devices/BitmapRC.h"
#include "src/render/Sessions.h"
#include "tests/support/Pictures.h"

#include <cstring>

namespace test {

// Copying the bytes avoids an unaligned or wrongly typed read. Nothing checks x and y, so they
// must lie inside the view.
inline DWORD PixelAt(const TovixPixels::View& view, int x, int y) {
    DWORD pixel;
    std::memcpy(&pixel, view.Row(y) + 4 * x, 4);
    return pixel;
}

// Goes row by row, so bytes beyond the width don't count. The size comes from a alone; b must be
// at least as large.
inline bool SamePixels(const TovixPixels::View& a, const TovixPixels::View& b) {
    for (int y = 0; y < a.height; ++y)
        if (std::memcmp(a.Row(y), b.Row(y), 4 * size_t(a.width)) != 0)
            return false;
    return true;
}

// The view is taken by value, so the caller's alphaCounts stays as it was.
inline void ShowOpaque(TovixPixels::View view, const std::string& name) {
    view.alphaCounts = false;
    Show(view, name);
}

// As 0xRRGGBB
inline DWORD ColourAt(const TovixGDI::CBitmapRC& context, int x, int y) {
    return PixelAt(*context.GetBitmap(), x, y) & 0xFFFFFF;
}

// White, a pixel to the unit
struct Canvas : TovixGDI::CBitmapRC {
    explicit Canvas(int size = 40, int threads = 1) : CBitmapRC(TovixGDI::RC_ColourOrder::Bgr, threads) {
        Create(CSize(size, size), Depth32);
        Clear(0xFFFFFF);
    }

    DWORD At(int x, int y) const { return ColourAt(*this, x, y); }
};

template <class... Brush>
void Paint(TovixGDI::CRenderContext& context, const CRect& rect, const Brush&... brush) {
    // Needs a name: an unnamed session would be destroyed before Rectangle runs.
    const TovixGDI::CBrushSession session(&context, brush...);
    context.Rectangle(rect);
}

} // namespace test
