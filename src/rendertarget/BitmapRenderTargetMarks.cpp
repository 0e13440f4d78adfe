// Marks in whole pixels
#include "src/rendertarget/BitmapRenderTarget.h"
#include "src/rendertarget/DiscreteCanvas.h"

namespace TovixGDI {

// draw(canvas) on the pixels of the open group or of the target
template <class Function>
bool BitmapRenderTarget::DrawDiscrete(Function draw) {
    // False means that nothing was drawn; the public methods below pass it on.
    if (!bitmap || pixelFormat != BitmapRenderPixelFormat::Rgba)
        return false;
    // First, since it may change the open group and so the renderer and the pixels that the canvas
    // gets.
    OpenSoftClips();
    NotePixelsChange();
    // The canvas writes to the pixels directly, so the renderer's own call to PrepareGroup doesn't
    // happen. What will be painted isn't known yet, hence the whole device clip.
    if (IsDrawingOnTransparencyGroup())
        PrepareGroup(groups.size() - 1, deviceClipRect);
    RenderTargetRasterizer& renderer = GetCurrentRenderer();
    DiscreteCanvas          canvas(renderer.GetPixels(), deviceClipRect);
    draw(canvas);
    // Without this, CloseGroup would leave the marks out, as it blends only the painted box.
    renderer.NotePainted(canvas.GetPaintedBox());
    return true;
}

bool BitmapRenderTarget::DiscreteLine(CPoint from, CPoint to, const DiscretePen& pen) {
    return DrawDiscrete([&](DiscreteCanvas& canvas) {
        canvas.Line(GetCurrentTransform().ApplyTo(from), GetCurrentTransform().ApplyTo(to), pen.colour,
                    pen.style);
    });
}

bool BitmapRenderTarget::DiscreteHLine(int y, int x1, int x2, const DiscretePen& pen) {
    return DiscreteLine({x1, y}, {x2, y}, pen);
}

bool BitmapRenderTarget::DiscreteVLine(int x, int y1, int y2, const DiscretePen& pen) {
    return DiscreteLine({x, y1}, {x, y2}, pen);
}

bool BitmapRenderTarget::DiscretePolyLine(const T2DArrayPoint& points, const DiscretePen& pen) {
    // The canvas here stays unused, since each line opens its own and notes what it painted. The
    // outer call still gives the result when there are fewer than two points.
    return DrawDiscrete([&](DiscreteCanvas&) {
        for (size_t i = 1; i < points.size(); ++i)
            DiscreteLine(points[i - 1], points[i], pen);
    });
}

bool BitmapRenderTarget::DiscretePolyPolyline(const T2DPolyPolygon& lines, const DiscretePen& pen) {
    return DrawDiscrete([&](DiscreteCanvas&) {
        lines.ForEachPolygon([&](std::span<const CPoint> line) {
            DiscretePolyLine(T2DArrayPoint(line.data(), int(line.size())), pen);
        });
    });
}

bool BitmapRenderTarget::DiscreteEllipse(const CRect& rect, const DiscretePen& pen,
                                         const DiscreteBrush& brush) {
    const CRect   box     = GetCurrentTransform().ApplyTo(rect, false);
    const CPoint  centre  = GetCurrentTransform().ApplyTo(rect.CenterPoint());
    // Measured from the transformed centre, as a distance, so a mirrored box works too. In 64
    // bits, as the difference may exceed an int. A rect from 0 to 11 has its centre at 5 and a
    // radius of 6.
    const int64_t radiusX = std::abs(int64_t(box.right) - centre.x);
    const int64_t radiusY = std::abs(int64_t(box.bottom) - centre.y);
    return DrawDiscrete([&](DiscreteCanvas& canvas) {
        // Filled before it is outlined, so the pen stays on top.
        if (brush.style == DiscreteBrush::Solid)
            canvas.Ellipse(centre, radiusX, radiusY, brush.colour, true);
        if (pen.style == DiscretePen::Solid)
            canvas.Ellipse(centre, radiusX, radiusY, pen.colour, false);
    });
}

bool BitmapRenderTarget::DiscreteRectangle(const CRect& rect, const DiscretePen& pen,
                                           const DiscreteBrush& brush) {
    const CRect box = GetCurrentTransform().ApplyTo(rect, false);
    return DrawDiscrete([&](DiscreteCanvas& canvas) {
        // A Bar includes both corners, as DiscreteSetPixel relies on: a box of (0, 0, 10, 6) fills
        // 11 x 7 pixels.
        if (brush.style == DiscreteBrush::Solid)
            canvas.Bar(box.left, box.top, box.right, box.bottom, brush.colour);
        if (pen.style == DiscretePen::Solid)
            canvas.Frame(box, pen.colour);
    });
}

bool BitmapRenderTarget::DiscreteSetPixel(int x, int y, COLORREF colour) {
    const CPoint pixel = GetCurrentTransform().ApplyTo(CPoint(x, y));
    // Equal corners make a single pixel, whatever the scale of the transform.
    return DrawDiscrete(
        [&](DiscreteCanvas& canvas) { canvas.Bar(pixel.x, pixel.y, pixel.x, pixel.y, colour); });
}

} // namespace TovixGDI
