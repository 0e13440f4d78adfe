// Thin marks: on the device context if there is one, else as shapes in a pen of the same width in pixels
#include "platform/base/Numbers.h"
#include "src/render/DeviceSessions.h"
#include "src/render/RenderContext.h"

#include <cmath>

namespace TovixGDI {

double CRenderContext::OneLogicalPixel() const {
    // Ten pixels are converted instead of one, so that rounding to whole units costs less, and the
    // length of the vector is taken because a rotation spreads it over both axes. Dividing by 10.5
    // keeps the result just under a pixel: at 15 units a pixel it is 150 / 10.5 = 14.3.
    CSize tenPixels(10, 0);
    DPtoLP(&tenPixels);
    return std::hypot(tenPixels.cx, tenPixels.cy) / 10.5;
}

template <class Drawing>
bool CRenderContext::DrawMarkWithPen(Drawing drawing) {
    const Uncounted   mark(*this);
    // The pen lasts only as long as drawing runs, so drawing must finish its work inside the call.
    const CPenSession pen(this, *CurrentSurfacePen()->GetPen(OneLogicalPixel()));
    drawing();
    return true;
}

CPoint CRenderContext::SnapToPixel(CPoint point, int shift) const {
    // The way to device pixels and back drops the fraction of a pixel. At 15 units a pixel, 37
    // becomes pixel 2 and then 30; a shift of 7 moves it to 37, near the middle of that pixel. The
    // shift is in logical units.
    LPtoDP(point);
    DPtoLP(point);
    return point + CSize(shift, shift);
}

bool CRenderContext::SurfaceRectangle(const CRect& rect) {
    const CSurfaceBrush& brush = *CurrentSurfaceBrush();
    if (IsDeviceDCAttached()) {
        const CDevicePenSession   selectedPen(GetDeviceDC(), CurrentSurfacePen()->GetCPen());
        const CDeviceBrushSession selectedBrush(GetDeviceDC(), brush.GetCBrush());
        return DeviceRectangle(rect);
    }
    return DrawMarkWithPen([&] {
        // A surface brush without a GDI brush means no fill, so the null brush takes its place.
        const CBrushSession pushed(this, brush.GetCBrush() ? brush : *CGDIBrush::GetNull());
        // Without a pen the corners stay on the pixel borders. With one, both move by the same
        // amount, so the size is kept: at 15 units a pixel the shift is 7 - 1 = 6.
        const int           shift = CurrentSurfacePen()->IsNone() ? 0 : ToInt(OneLogicalPixel() / 2) - 1;
        Rectangle(CRect(SnapToPixel(rect.TopLeft(), shift), SnapToPixel(rect.BottomRight(), shift)));
    });
}

bool CRenderContext::SurfaceLine(int x1, int y1, int x2, int y2) {
    if (IsDeviceDCAttached()) {
        const CDevicePenSession selectedPen(GetDeviceDC(), CurrentSurfacePen()->GetCPen());
        return DeviceLine(x1, y1, x2, y2);
    }
    return DrawMarkWithPen([&] {
        const int shift = ToInt(OneLogicalPixel() / 2);
        LineTo(SnapToPixel(CPoint(x1, y1), shift), SnapToPixel(CPoint(x2, y2), shift));
    });
}

bool CRenderContext::SurfacePolyPolyline(const T2DPolyPolygon& lines) {
    if (IsDeviceDCAttached()) {
        const CDevicePenSession selectedPen(GetDeviceDC(), CurrentSurfacePen()->GetCPen());
        return DevicePolyPolyline(lines);
    }
    // Unlike in SurfaceLine, the points are drawn as given, without snapping.
    return DrawMarkWithPen([&] { PolyPolyline(lines); });
}

bool CRenderContext::SurfacePolyCurve(const T2DPolyCurve& curves) {
    if (IsDeviceDCAttached()) {
        const CDevicePenSession   selectedPen(GetDeviceDC(), CurrentSurfacePen()->GetCPen());
        const CDeviceBrushSession selectedBrush(GetDeviceDC(), CurrentSurfaceBrush()->GetCBrush());
        DevicePolyCurve(curves);
        return true;
    }
    return DrawMarkWithPen([&] { PolyCurve(curves); });
}

// Without a device context it is a line in the surface pen, from one side of its pixel to the other.
bool CRenderContext::SurfaceSetPixel(int x, int y, COLORREF colour) {
    if (IsDeviceDCAttached())
        return DeviceSetPixel(x, y, colour);
    CPoint pixel(x, y);
    // Must come before the session below, which changes the transform that LPtoDP uses.
    LPtoDP(pixel);
    constexpr int           side = 10; // in units of its own, since a turned pixel may lie between whole ones
    // The inverse cancels the current transform, so the line is placed in device pixels, a tenth
    // of a pixel to the unit. For pixel (7, 3) it runs from (7, 3.5) to (8, 3.5), through the
    // middle of the pixel.
    const CTransformSession units(this, T2DLtScale(1. / side) + T2DLtTranslate(pixel.x, pixel.y) +
                                            GetInverseTransform());
    return DrawMarkWithPen([&] {
        T2DArrayPoint line;
        line.assign({{0, side / 2}, {side, side / 2}});
        PolyLine(line);
    });
}

} // namespace TovixGDI
