#pragma once

#include "platform/geometry/Curve.h"
#include "src/colour/GDIColourTransform.h"
#include "src/rendertarget/RenderTargetOptions.h"
#include "src/rendertree/output/PlatedPicture.h"
#include "src/rendertree/output/RenderTreeDeviceSettings.h"

namespace TovixGDI {

class CBitmap;
class CDrawMode;
class CGDIBrush;
class CGDIFont;
class CGDIPen;
class IPictureResource;

// How a shape or text is to reach a device: a sum of these. Raster holds over the others.
namespace DevicePenBrushAction {
using Type = unsigned;
enum : Type {
    Native         = 1,
    Raster         = 2,
    Apart          = 4,  // fill and line in two calls
    EndsAsPolygons = 8,  // the device draws the body of the line
    LineAsPolygons = 16, // ends and body
    Bands          = 32  // a gradient as polygons of one colour each
};
} // namespace DevicePenBrushAction

// The same for a picture. With anything but Native alone it arrives converted, and in tiles if it is huge.
namespace DeviceBitmapAction {
using Type = unsigned;
enum : Type { Native = 1, Raster = 2, Convert = 4, Separate = 8, Recolour = 16 /* by the brush */ };
} // namespace DeviceBitmapAction

// What a DeviceRenderTreeVisitor sends a render tree to. Points are in the node's own units; the world
// transform leads from there to application units. False: the device has not done it.
class RenderTreeDevice {
public:
    virtual ~RenderTreeDevice() = default;

    virtual const RenderTreeDeviceSettings* GetSettings() const = 0;
    virtual CRect                           GetBleedBox()       = 0; // the page, in application units
    virtual CRect GetShownArea() { return {}; } // likewise, beyond which nothing shows; empty: not known

    // ---- What it can do

    virtual bool          TakesInks() const { return false; }           // others are given light alone
    virtual bool          SupportsPolyCurve(const T2DPolyCurve*) const; // unless the settings expand curves
    virtual bool          SupportsText(const CGDIFont*, const CString&, const CWordArray& glyphs,
                                       const T2DLtGeneral&) const = 0;
    virtual void          CheckFontWarnings(const CGDIFont*) const {} // for all text that it may set as text
    virtual IPlateDevice* GetPlateDevice() { return nullptr; }        // null: it keeps no spot colours
    virtual IOverprint*   GetOverprint() { return nullptr; }          // null: everything knocks out
    virtual void          CheckPaintWarnings(const CGDIBrush*, const CGDIPen*) {
    } // for what it gets as bands or raster
    virtual DevicePenBrushAction::Type GetPenBrushAction(const CGDIBrush*, const CGDIPen*, bool closed,
                                                         bool text) = 0;
    virtual bool                       CutsPictures() const { return false; } // by sharp shapes, for Raster
    virtual DeviceBitmapAction::Type   GetBitmapAction(const CBitmap*, const CRect&, const CGDIBrush*) = 0;

    // ---- State. Brush and pen are borrowed, and good for the next drawing call only.

    virtual void SetWorldTransform(const T2DLtGeneral&)      = 0;
    virtual void SetPolyFillMode(RenderTargetFillMode::Type) = 0; // for clips too
    virtual void SetBrush(const CGDIBrush*)                  = 0;
    virtual void SetPen(const CGDIPen*)                      = 0;
    void         SetNullBrush();
    void         SetNullPen();

    // Both borrowed; null: none
    virtual void          SetColourManager(const IColourManager* manager) { colourManager = manager; }
    virtual void          SetDrawMode(const CDrawMode* mode) { drawMode = mode; }
    const IColourManager* GetColourManager() const { return colourManager; }
    const CDrawMode*      GetDrawMode() const { return drawMode; }

    // From the document's colours into the output's RGB or its inks; null without a colour manager
    virtual Kernel::CPtr<const CGDIColourTransform> GetDocRgbTransform() const;
    virtual Kernel::CPtr<const CGDIColourTransform> GetDocCmykTransform() const;

    // ---- Clips. A push that is refused is not popped.

    virtual bool PushPolyPolygonClip(const CPoint*, const int* counts, int polygons) = 0;
    bool         PushPolyPolygonClip(const T2DPolyPolygon&);
    virtual bool PushPolyCurveClip(const T2DPolyCurve*) = 0;
    virtual bool PopClip()                              = 0;

    // ---- Drawing

    virtual void BeginDraw() {}
    virtual void EndDraw() {}
    virtual void OnPageAbandoned() {} // after EndDraw: an error or an abort has left the page incomplete

    virtual void        OutputWarning(const CString&);
    const CStringArray& GetOutputWarnings() const { return warnings; } // unless it is passed on

    // From the start of the baseline. Glyphs and widths may be empty.
    virtual bool DrawTextW(const CGDIFont*, const CPoint&, const CString&, const CWordArray& glyphs,
                           const CDWordArray& widths, bool ansi)                              = 0;
    virtual bool DrawPolyCurve(const T2DPolyCurve*)                                           = 0;
    virtual bool DrawPolyPolygon(const CPoint*, const int* counts, int polygons, bool closed) = 0;
    bool         DrawPolyPolygon(const T2DPolyPolygon&);

    // The resource, which may be null, is that of the picture that the bitmap was made of.
    virtual bool DrawBitmap(const CBitmap*, const CRect&, const IPictureResource*) = 0;

    // Do the shapes that follow belong to text?
    virtual void SetDrawingText(bool) {}

    virtual bool BlendsPictures(Fill::BlendMode) const { return false; } // with the page

    // By which the pictures that follow are blended into the page. False: by none, and they are drawn as
    // before.
    virtual bool SetPictureBlendMode(Fill::BlendMode) { return false; }

    // Are the pictures that follow to be smoothed where they are enlarged?
    virtual void SetSmoothPictures(bool) {}

    // To which it would downsample a finer opaque picture that comes whole; 0: it keeps all pixels
    virtual int GetMostDpi() const { return 0; }

    // Over a rectangle in application units. Null: the device takes only whole pictures.
    virtual std::unique_ptr<BandedPicture> StartPicture(CSize, const CRect&) { return nullptr; }

private:
    const CDrawMode*      drawMode      = nullptr;
    const IColourManager* colourManager = nullptr;
    CStringArray          warnings;
};

} // namespace TovixGDI
