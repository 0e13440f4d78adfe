// The drawing interface of the second road. Unlike a render context it keeps no pens, brushes or fonts: each
// call brings its own, and null means none. Coordinates are world units unless said otherwise.
// Pushes and pops nest; a pop without a push does nothing. One thread at a time.
#pragma once

#include "platform/geometry/Curve.h"
#include "src/rendertarget/RenderTargetDistortion.h"
#include "src/rendertarget/RenderTargetOptions.h"

namespace TovixGDI {

class CBitmap;
class CFrameParams;
class CGDIBrush;
class CGDIColourTransform;
class CGDIFont;
class CGDIPen;
class IPictureResource;

// An object has one count, through whichever of its interfaces it is held.
class IRenderUnknown : public Kernel::CRefCount {};

class IRenderTarget : public virtual IRenderUnknown {
public:
    // Transforms: the world transforms, the last pushed first, then the view transform

    virtual void         SetViewTransform(const T2DLtGeneral&)   = 0;
    virtual T2DLtGeneral GetViewTransform() const                = 0;
    virtual void         SetWorldTransform(const T2DLtGeneral&)  = 0; // the next push replaces it
    virtual T2DLtGeneral GetWorldTransform() const               = 0;
    virtual void         PushWorldTransform(const T2DLtGeneral&) = 0;
    virtual void         PopWorldTransform()                     = 0;
    virtual T2DLtGeneral GetTopWorldTransform() const            = 0;
    virtual T2DLtGeneral GetRasterTransform() const              = 0;
    virtual T2DLtGeneral GetWorldToDeviceTransform() const       = 0;
    virtual T2DLtGeneral GetDeviceToWorldTransform() const       = 0;

    // Clips. Areas narrow each other; rectangles, in pixels, add up.

    virtual void  PushClipArea(const T2DPolyPolygon&, const RenderTargetClipAreaOptions&) = 0;
    virtual void  PushClipArea(const T2DPolyCurve*, const RenderTargetClipAreaOptions&)   = 0;
    virtual void  PopClipArea()                                                           = 0;
    virtual void  PushClipRect(const CRect&)                                              = 0;
    virtual void  PopClipRect()                                                           = 0;
    virtual void  SetDeviceClipRect(const CRect&)                                         = 0;
    virtual CRect GetDeviceClipRect() const                                               = 0;
    virtual bool  IsRectInClip(const CRect&) const = 0; // could anything in it show?

    // Groups. Rectangles are in pixels; an empty one means all that is visible.

    virtual void PushTransparencyGroup(const CRect&, const RenderTargetTransparencyGroupOptions&) = 0;
    virtual void PopTransparencyGroup()                                                           = 0;
    virtual void PushBlendBackground(const CRect&) = 0; // a group that Erase cannot reach under
    virtual void PopBlendBackground(bool)          = 0;

    // These tell the page's structure. Only in PDF is a layer hidden that is not visible: others draw it.
    virtual void PushSimpleGroup()                                  = 0;
    virtual void PopSimpleGroup()                                   = 0;
    virtual void PushLayer(const CString& name, bool visible, bool) = 0;
    virtual void PopLayer()                                         = 0;

    // Paper textures. The current one is the last pushed; with none pushed, it has no fill.
    virtual void PushBlendTexture(const RenderTargetBlendTextureOptions&) = 0;
    virtual void PopBlendTexture()                                        = 0;
    virtual bool InBlendTexture() const                                   = 0;

    virtual const RenderTargetBlendTextureOptions& GetCurrentBlendTexture() const = 0;

    virtual void PushDistortion(Kernel::CPtr<const RenderTargetDistortion>) = 0;
    virtual void PopDistortion()                                            = 0;
    virtual bool HasDistortions() const                                     = 0;

    // Attributes

    virtual void                          SetFillUnclosedCurves(bool)                         = 0;
    virtual bool                          IsFillUnclosedCurves() const                        = 0;
    virtual void                          SetPolygonFillMode(RenderTargetFillMode::Type)      = 0;
    virtual RenderTargetFillMode::Type    GetPolygonFillMode() const                          = 0;
    virtual void                          SetTextOutputQuality(RenderTargetTextQuality::Type) = 0;
    virtual RenderTargetTextQuality::Type GetTextOutputQuality() const                        = 0;

    // Of coverage; 0: no anti-aliasing, except of clip areas, brush strokes, ragged edges and lines with a
    // pressure profile. Lines thinner than a pixel may then vanish. Answers the former.
    virtual double SetIntensityGamma(double) = 0;
    virtual double GetIntensityGamma() const = 0;

    virtual void SetSupressBrush(bool)      = 0;
    virtual bool HasSupressedBrush() const  = 0;
    virtual void SetSupressPen(bool)        = 0;
    virtual bool HasSupressedPen() const    = 0;
    virtual void SetDrawTextAsVector(bool)  = 0;
    virtual bool IsDrawTextAsVector() const = 0;

    // Only recorded pages heed it: as they are replayed, polygons and their lines come to lie on whole
    // pixels.
    virtual void PushPixelAligned()     = 0;
    virtual void PopPixelAligned()      = 0;
    virtual bool IsPixelAligned() const = 0;

    virtual void                       SetColourTransform(const CGDIColourTransform*) = 0;
    virtual const CGDIColourTransform* GetColourTransform() const                     = 0;

    virtual void SetAttributesFrom(const IRenderTarget*) = 0; // all of these but the pixel alignment

    // Shapes. Results are 0 for success. Of one DrawPolyCurve, fine lines that lie on each other add up.

    virtual int BeginDraw() = 0;
    virtual int EndDraw()   = 0;

    virtual void DrawOutline(const T2DOutline&, const CGDIBrush*, const CGDIPen*)             = 0;
    virtual void DrawPolyPolyCurve(const T2DPolyPolyCurve*, const CGDIBrush*, const CGDIPen*) = 0;
    virtual int  DrawPolyCurve(const T2DPolyCurve*, const CGDIBrush*, const CGDIPen*)         = 0;
    virtual void DrawCurve(const T2DCurve&, const CGDIBrush*, const CGDIPen*)                 = 0;
    virtual void DrawPolygon(const T2DArrayPoint&, const CGDIBrush*, const CGDIPen*)          = 0;
    virtual void DrawRectangle(const CRect&, const CGDIBrush*, const CGDIPen*)                = 0;
    virtual void DrawLine(CPoint from, CPoint to, const CGDIPen*)                             = 0;

    // From the top, clockwise; less than a whole turn gives a pie.
    virtual void DrawEllipse(CRect, const CGDIBrush*, const CGDIPen*, TCAngle start, TCAngle sweep) = 0;

    // Open or closed matters to the pen alone.
    virtual void DrawPolyPolygon(const T2DArrayPoint&, const CArray<int>& counts, bool closed,
                                 const CGDIBrush*, const CGDIPen*)                                 = 0;
    virtual void DrawPolyPolyline(const T2DArrayPoint&, const CArray<int>& counts, const CGDIPen*) = 0;
    virtual void DrawPolyPolygonLine(const T2DArrayPoint&, const CArray<int>& counts, bool closed,
                                     const CGDIPen*)                                               = 0;

    // Pictures take no pen. The brush adds its transparency, and its fill, unless CFillNone, recolours.

    virtual int  DrawBitmap(const CBitmap*, const CRect&, const CGDIBrush*, const CGDIPen*,
                            RenderTargetBitmapQuality::Type)                       = 0;
    virtual void DrawTiledFrame(const CBitmap*, const CRect&, const CString& name, const CFrameParams&,
                                const CGDIBrush*, RenderTargetBitmapQuality::Type) = 0;
    virtual void DrawPictureBox(const CRect&, const CString& text, bool cross)     = 0; // for a missing one

    virtual void DrawBitmapResource(const IPictureResource*, const CRect&, const CGDIBrush*,
                                    RenderTargetBitmapQuality::Type)                       = 0;
    virtual void DrawTiledFrameResource(const IPictureResource*, const CRect&, const CFrameParams&,
                                        const CGDIBrush*, RenderTargetBitmapQuality::Type) = 0;

    // Text. The flags are those of TextAlign. Glyphs, where there are any, stand for the text; widths may be
    // null. ansi: the text goes through the font's code page.

    // Wrapped lines are aligned as one block here, while DrawTextBBox aligns the first and goes on below it.
    // To fill the box, draw them from its top, with TextAlign::Top.
    virtual CRect CalculateDrawTextBBox(CPoint, const CString&, const CWordArray& glyphs, const CGDIFont*,
                                        unsigned flags, int wrapWidth, bool ansi) = 0;

    // The flags align one line within the box or cut it; wrapped ones are aligned to its left top, so Centre
    // and Right lead out of it. Without any, the top of the box is the first baseline.
    virtual void DrawTextBBox(const CRect&, const CString&, const CWordArray&     glyphs, const CGDIBrush*,
                              const CGDIPen*, const CGDIFont*, const CDWordArray* widths, unsigned flags,
                              bool ansi) = 0;

    // The point is the start of the baseline, unless the flags say otherwise.
    virtual void DrawTextPos(CPoint, const CString&, const CWordArray&           glyphs, const CGDIBrush*,
                             const CGDIPen*, const CGDIFont*, const CDWordArray* widths, unsigned flags,
                             bool ansi) = 0;
};

} // namespace TovixGDI
