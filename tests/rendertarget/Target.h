// Small render targets to draw on, and ways to look at them
#pragma once

#include "src/colour/RGBColour.h"
#include "src/fills/Transparency.h"
#include "tests/support/Pictures.h"

#include <TovixGDI/RenderTargets.h>

#include <gtest/gtest.h>

namespace test {

using namespace TovixGDI;
using BitmapRenderPixelFormat::Cmyka, BitmapRenderPixelFormat::Rgba;

inline constexpr BitmapRenderPixelFormat::Type bothFormats[] = {Rgba, Cmyka};

using Pixel = std::vector<int>; // as it is stored: blue, green, red or the four inks, then alpha

inline const Pixel white{255, 255, 255, 255}, black{0, 0, 0, 255};

inline Pixel PixelOf(const TovixPixels::View& view, int x, int y) {
    const Plane plane(view, {});
    return {plane.At(x, y), plane.At(x + 1, y)};
}

// The greatest difference of any byte
inline int Distance(const TovixPixels::View& a, const TovixPixels::View& b) {
    int most = 0;
    for (int y = 0; y < a.height; ++y)
        for (int i = 0; i < TovixPixels::RowBytes(a.layout, a.width); ++i)
            most = std::max(most, std::abs(a.Row(y)[i] - b.Row(y)[i]));
    return most;
}

inline CRGBColour Translucent(COLORREF colour, int alpha) { return CRGBColour(colour, {}, 0, short(alpha)); }

inline CGDIBrush Blending(COLORREF colour, Fill::BlendMode mode, int alpha = 255) {
    CFillSolid fill(Translucent(colour, alpha));
    fill.SetBlendMode(mode);
    return CGDIBrush(&fill, nullptr);
}

inline T2DArrayPoint Path(std::initializer_list<CPoint> points) {
    return T2DArrayPoint(points.begin(), int(points.size()));
}

// White, a pixel to the unit
struct Target : BitmapRenderTarget {
    explicit Target(CSize size = {40, 40}, BitmapRenderPixelFormat::Type format = Rgba,
                    BitmapRenderBlendFormat::Type blend = BitmapRenderBlendFormat::Alpha) {
        EXPECT_EQ(Create(size, format, blend), Success);
        Clear(CRGBColour(0xFFFFFF));
    }

    TovixPixels::View View() const { return GetBitmap()->GetView(); }
    Pixel             At(int x, int y) const { return PixelOf(View(), x, y); }

    void Paint(const CRect& rect, const CGDIBrush& brush = {}) { DrawRectangle(rect, &brush, nullptr); }
    void PaintAll(const CGDIBrush& brush = {}) { Paint(GetVisibleArea().value(), brush); }

    // Of black on a white RGBA page, in pixels
    double GetInkedArea() const {
        const TovixPixels::View view = View();
        double                  area = 0;
        for (int y = 0; y < view.height; ++y)
            for (int x = 0; x < view.width; ++x)
                area += 1 - view.Row(y)[4 * x] / 255.0;
        return area;
    }
};

} // namespace test
