// A page with something of everything that outputs find hard, for render contexts and render targets alike
#pragma once

#include "src/attributes/Brush.h"
#include "src/attributes/Pen.h"
#include "src/bitmaps/LtBitmap.h"
#include "src/render/RenderContext.h"
#include "src/rendertarget/IRenderTarget.h"
#include "src/rendertree/RenderTree.h"
#include "src/text/Font.h"

namespace test {

// In application units, 1000 to the point
struct MixedPage : TovixGDI::CRenderer {
    static constexpr CSize points{400, 300};
    static constexpr CRect paper{0, 0, 400'000, 300'000};

    // One drawing call: the first of these that it has
    struct Item {
        Kernel::CPtr<const TovixGDI::CBitmap> picture; // over the box
        CString                               text;    // from the box's left bottom, as tall as the box
        Kernel::CPtr<T2DPolyCurve>            curve;
        T2DPolyPolygon                        polygons; // lines, unless they are closed

        CRect                                   box;
        Kernel::CPtr<const TovixGDI::CGDIBrush> brush;
        Kernel::CPtr<const TovixGDI::CGDIPen>   pen;
        T2DLtGeneral                            transform;
        bool                                    winding = false, underline = false;
        Kernel::CPtr<T2DPolyCurve>              clip;
        int                                     feather = 0;
    };

    std::vector<Item>                                    items;
    Kernel::CPtr<const TovixGDI::RenderTargetDistortion> distortion; // of all, on render targets

    // Gradients, holes, dashes with arrow heads, text, a clip, a palette picture and a turned one; then,
    // unless it is to be opaque, translucent shapes and text, a blend mode, a soft clip and an alpha picture
    static MixedPage Make(bool opaque = false);

    // Boxes in points
    static Kernel::CPtr<T2DPolyCurve> Oval(const CRect&);
    Item&                             AddOval(const CRect&, COLORREF, BYTE opacity = 255);
    Item&                             AddBox(const CRect&, COLORREF, BYTE opacity = 255);
    Item&                             AddPicture(const CRect&, Kernel::CPtr<const TovixGDI::CBitmap>);

    // Of 8 bits with a palette, 24 bits, or 32 with graded alpha
    static Kernel::CPtr<TovixGDI::CLtBitmap> MakePicture(int bitsPerPixel);

    void Render(TovixGDI::CRenderContext*) override;
    void Draw(TovixGDI::IRenderTarget&) const;

    // On white, a pixel to the point; the transform, in application units, comes first.
    Kernel::CPtr<TovixGDI::CBitmap> DrawInContext(const T2DLtGeneral& view = {});
    Kernel::CPtr<TovixGDI::CBitmap> DrawInTarget(const T2DLtGeneral& view = {}) const;

    Kernel::CPtr<TovixGDI::RenderTree> Record(const T2DLtGeneral& world = {}) const; // at 96 dpi
};

} // namespace test
