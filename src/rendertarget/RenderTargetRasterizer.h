#pragma once

#include "platform/common/RectList.h"
#include "platform/raster/Plane.h"
#include "platform/raster/Rasterizer.h"
#include "src/rendertarget/SpanPaint.h"
#include "src/rendertarget/blend/BlendSpanTable.h"

class Coverage;

namespace TovixGDI {

// Where one drawing call may paint, in device pixels. The pointers are borrowed; null sets no limit.
struct RenderClip {
    CRect                    box;
    const Kernel::CRectList* rects = nullptr;
    const Coverage*          area  = nullptr;
};

// The renderer: takes a path and a paint to the pixels of a target or of a group. For each drawing call:
// Reset, add the path, Render. All coordinates are device pixels. Unattached, it draws nothing.
class RenderTargetRasterizer {
public:
    // The pixels are BGRA or CMYKA, as the table is. A backdrop lies on the same rectangle, and so does a
    // shape of 8 bits, which takes up what is covered, whatever its opacity. `prepare` is called before each
    // part is painted, and told whether that looks at the backdrop.
    using Preparation = std::function<void(const CRect&, bool seesBackdrop)>;
    void AttachBitmap(Plane, const BlendSpanTable&, Plane backdrop = {}, Plane shape = {},
                      Preparation prepare = {});
    void DetachBitmaps();

    const Plane& GetPixels() const { return target; }

    // Forgets the path. In bands, large shapes are shared between threads.
    void Reset(Fill::BlendMode, const RenderClip&, bool inBands);
    void SetGamma(double); // 0: no anti-aliasing

    Rasterizer& GetRasterizer() { return rasterizer; }
    CRect       GetFillBBox() const { return rasterizer.GetBounds(); } // of the path, inside the clip's box
    bool        HasClipArea() const { return clip.area; }

    void Render(const SpanPaint&);

    // Covers of 8 bits instead of the path
    void RenderCovers(const SpanPaint&, const Plane& covers);

    // The covers are multiplied by a mask of 8 bits; beyond it they are 0.
    void RenderMasked(const SpanPaint&, const Plane& mask);

    // Pixels of the target's own layout, within the clip's box and rectangles but whatever its area. Their
    // alpha is their shape, unless they come with one.
    void BlendBitmap(const Plane&, BYTE opacity, const Plane& itsShape = {});
    void BlendBitmapMasked(const Plane&, const Plane& mask, BYTE opacity, const Plane& itsShape = {});

    // Around all that was drawn since it was attached
    const CRect& GetPaintedBox() const { return painted; }
    void         NotePainted(const CRect& rect) { painted.UnionRect(painted, rect); }

private:
    class Painter;

    template <class Function>
    void ForEachPart(CRect, Function);

    void Render(const SpanPaint&, const CRect& bounds, const Plane* mask);
    void Blend(const Plane&, const Plane* mask, BYTE opacity, const Plane& itsShape);

    template <class Levels>
    void AddToShape(int x, int y, int length, Levels levelAt) const;

    const BYTE* BackdropAt(int x, int y) const { return backdrop ? backdrop.At(x, y) : nullptr; }

    Plane                 target, backdrop, shape;
    const BlendSpanTable* table = nullptr;
    Preparation           prepare;
    CRect                 painted;

    // Of the drawing call
    const BlendSpans* operations = nullptr;
    RenderClip        clip;
    bool              seesBackdrop = false;
    bool              inBands      = false;
    Rasterizer        rasterizer;
};

} // namespace TovixGDI
