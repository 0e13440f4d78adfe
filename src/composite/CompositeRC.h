#pragma once

#include "src/attributes/Brush.h"
#include "src/attributes/Pen.h"
#include "src/colour/InkPictureLog.h"
#include "src/composite/CompositeDevice.h"
#include "src/composite/CoverageRC.h"
#include "src/devices/AlphaBitmapRC.h"
#include "src/render/StateCopy.h"
#include "src/rendertree/output/ShapeWay.h"

#include <functional>
#include <unordered_map>

namespace TovixGDI {

struct PictureLimit;
struct TextRun;

// The render context of devices that write documents and movies. What its device cannot draw it imitates with
// what the device can: fill and line apart, lines as polygons, gradients as bands, and last of all bitmaps.
//
// Draw pages through Render. Where the device has no alpha, or an object has a blend mode, the page up to
// that object is flattened: CRenderer::Render is entered again from inside the drawing call, with a bitmap
// render context. So a renderer must draw on the context that it is given, make the same calls each time,
// leave the view transform alone, and should stop once AbortDraw answers true.
//
// A page may be rendered in several goes, marks after the content, say. But what is flattened must come in
// the same one as that which it lies on: of an earlier one it shows nothing, and a warning tells so.
class CCompositeRC : public CCoverageRC {
public:
    explicit CCompositeRC(RC_ColourOrder order) : CCoverageRC(order) {}

    bool Create(std::unique_ptr<CDevice>) override; // false unless it is a CCompositeDevice

    CCompositeDevice*       GetCompositeDevice();
    const CCompositeDevice* GetCompositeDevice() const;

    // Borrowed; null: the defaults. The device is given its own.
    virtual void             SetPDFSettings(const CompositeSettings*);
    const CompositeSettings* GetPDFSettings() const { return pdfSettings; }

    virtual double GetDeviceDpi() const = 0; // units of device space to the inch
    double         GetThinnestLine() const override { return GetDeviceDpi() / 300; }
    double         GetDashUnit() const override { return GetDeviceDpi() / 96; }
    double         GetDeviceCurveFlatness() const override { return GetVisibleFlatness(GetDeviceDpi()); }
    bool           AllowSubsampled() const override { return false; }
    bool           SetFillUnclosedCurves(bool) override;
    bool           IsValidPen() const override; // and wider than nothing
    bool           NeedVectorText(const CString&, const CWordArray* glyphs) const override;
    void           OutputWarning(const CString&) const;

    // ---- Pages

    void         Render(CRenderer*) override;
    void         Reset() override;
    virtual void RenderContents(CRenderContext*); // the page of the last Render, if its renderer still lives

    void PushBrush(const CGDIBrush*) override;
    void PushPen(const CGDIPen*) override;
    void PushReColour(const CColour*) override;

    // ---- Clips. An area without points is pushed too, and hides everything.

    void         PushClip(const CClip*) override;
    const CClip* PopClip() override;
    void         PushClipArea(const T2DArrayPoint*, const CArray<int>* counts = nullptr,
                              const ClipParameters* = nullptr) override;
    void         PushClipCurveArea(const T2DPolyCurve&, const ClipParameters* = nullptr) override;

    void PlayMetaFileFromHandle(const MetafileHandle&, const CRect&, const CString& name,
                                int options) override;

    // ---- Steps of an object, which devices may call too. Rectangles are logical, and a resolution that is
    // not above 0 is that of the settings.

    void LineStylePolyPolygon(const T2DArrayPoint&, const CArray<int>& counts) override;
    void StrokePolyCurve(const T2DPolyCurve&);

    // The shape alone, with brush, pen and edge, as a bitmap with alpha
    void DrawAsAlpha(const T2DPolyCurve&);
    void DrawAsAlpha(const T2DArrayPoint&, const CArray<int>& counts);
    void DrawWithAlphaTransparency(const IPictureResource*, const CRect&);

    virtual CSize GetTransparentBitmapSize(const CRect&, double dpi) const;
    CRect         CutToShown(CRect) const; // with a rim
    CRect         CutPlaceToShown(const CRect& onDevice) const;

    // Around a place of a picture that is made for the output, whose readers would blur what lies between
    // their own pixels
    virtual CRect AlignToPixels(const CRect& onDevice) const { return onDevice; }

    // Whether what has that mode becomes one picture with what lies beneath it. Else the device blends it.
    virtual bool FlattensBlendMode(Fill::BlendMode) const;

    // A brush or pen, by its blend mode
    bool IsFlattened(const auto& paint) const {
        return !paint.IsNone() && !GetRCFlag(RC_Flags::IgnoreBlendModes) &&
               FlattensBlendMode(paint.GetBlendMode());
    }

    // A transparent bitmap over the rectangle, upright in device space, with our drawing state but for the
    // clips; that state must stay pushed while it lives. Null: the rectangle has no pixels, or an error.
    std::unique_ptr<CAlphaBitmapRC> MakeAlphaRC(const CRect&, double dpi);
    bool DestroyAlphaRC(std::unique_ptr<CAlphaBitmapRC>); // false: it had an error, which is ours now

    // The brush over the rectangle, upright in device space, in the pixels of GetRasterTransform: its fill,
    // or its fill with its transparency. Null: less than 2 pixels a side, or an error.
    Kernel::CPtr<CBitmap> MakeFillBitmap(const CRect&);
    Kernel::CPtr<CBitmap> MakeFillTransBitmap(const CRect&);

protected:
    using ColourSpace  = CompositeSettings::ColourSpace;
    using Transparency = CompositeSettings::Transparency;

    const CompositeSettings& GetSettingsInForce() const { return CompositeSettings::OrDefaults(pdfSettings); }

    void DoCurve(const T2DCurve&) override;
    void DoPolyCurve(const T2DPolyCurve&) override;
    void DoPolygon(const T2DArrayPoint&) override;
    void DoPolyPolygon(const T2DArrayPoint&, const CArray<int>& counts) override;
    void DoPolyLine(const T2DArrayPoint&) override;
    void DoPolyPolyline(const T2DArrayPoint&, const CArray<int>& counts) override;

    void PreProcessTextOut(CPoint, const CString&, const CWordArray* glyphs, const CDWordArray* advances,
                           const CRect&, bool ansi) override;
    void ProcessTextOut(CPoint, const CString&, const CWordArray* glyphs, const CDWordArray* advances,
                        const CRect&, bool ansi) override;

    void DoDrawBitmap(const CBitmap*, const CRect&, const CString& name) override; // as a resource
    void DoDrawBitmapResource(const IPictureResource&, const CBitmap&, const CRect&) override;
    void DoDrawBitmapInPath(const CBitmap&, const CRect&, const T2DArrayPoint&, const CArray<int>*) override;
    void DoDrawOutlineBitmap(const CBitmap*, COutlineGenerator*) override;
    void DoDrawTiledFrame(const CBitmap*, const CRect&, const CString& name, const CFrameParams&) override;
    void DoDrawTiledBorder(const IPictureTube&, const CRect&, const float* sides, unsigned size,
                           Texture::CTextureBase*, RC_BorderFlags) override;

    double GetDpiOfPictureBoxes() const override;
    double GetVisiblePixels() const override { return GetPixelsOfDocuments(GetDeviceDpi()); }

    // True: the output shows nothing of a layer that begins so, and neither may what is flattened now.
    virtual bool IsLayerOutOfSight(const CString& /*name*/, bool /*visible*/) const { return false; }

    // In device space; empty: that is not known.
    virtual CRect GetShownArea() const { return GetDeviceClipRect(); }

    virtual PictureLimit GetPictureLimit() const; // of those who read the output

    // Are pictures that are made now of inks? Where the output takes both, what is inks already stays so.
    virtual bool PaintsInInks() const;

    // What strokes curves for the device may be less able than it: false, and the line's outline is filled.
    virtual bool CanStroke(const T2DPolyCurve&) const { return true; }

    // What the device is given for a shape in place of that brush or pen; good until the next call
    virtual const CGDIBrush* GetBrushForDevice(const CGDIBrush* brush) { return brush; }
    virtual const CGDIPen*   GetPenForDevice(const CGDIPen* pen) { return pen; }

    virtual RoadRules GetRoadRules(bool isCurve) const;

    // ---- What the drawing state asks for

    bool MaySetText() const; // if the device has the font
    bool HasEdge() const { return IsValidEdge(); }
    bool HasPaperTexture() const { return GetStacks().paperTextures.Top().fill != nullptr; }
    bool IsTransparentBrush() const;
    bool IsTransparentPen() const;
    bool CanDeviceSetTextBrushPenAndEdge(const CGDIBrush*, const CGDIPen*) const;

    bool         BlendsOnDevice(Fill::BlendMode) const;
    bool         IsBitmapBlending() const;
    bool         HasConversionToTransparency() const;
    bool         NeedsAlphaTransparency(const CBitmap*) const;
    bool         IsRecolouredByBrush() const;
    bool         HasConversions(const CBitmap*) const;
    bool         IsCompatible(const CBitmap*, const CompositeSettings*) const;
    virtual bool IsCompatibleColourSpace(const CBitmap*) const;

    double GetBitmapDpi(const CBitmap*, const CRect&) const; // 0 for a rectangle without area
    CRect  FindAlphaClipRect(const CBitmap*) const;          // its pixels that can show

    // ---- Imitations

    void FillPolyCurve(const T2DPolyCurve&);
    void FillPolyPolygon(const T2DArrayPoint&, const CArray<int>& counts, bool gradientAsBitmap);
    void DrawBitmapAsFill(const CBitmap&, const CRect&);

    // What lies beneath the last addition to the coverage
    struct Ground {
        bool isWhole      = false; // something larger that was drawn in this Render
        bool isFromBefore = false; // anything that was drawn before it
    };
    Ground GetGround() const;

    // The page so far, over the rectangle. Null as for MakeAlphaRC.
    Kernel::CPtr<CBitmap> GetWithFlattenedTransparency(const CRect&, double dpi, bool whiteBackground);

    static void MakeIntoMask(CBitmap* plane); // full wherever it is not 0

private:
    template <class Base>
    class Flattening;
    class FlatteningAhead;
    struct FlatPart { // of the page as it is after an object
        PlatedPicture picture;
        CRect         onDevice;
    };
    using FlatParts = std::unordered_map<DWORD, FlatPart>; // by the number of objects drawn
    class Shape;
    struct Picture;
    struct Raster { // the pixels over a rectangle, and which of them are made now
        CSize whole;
        CRect part;
        CRect onDevice{}; // empty: the rectangle's own
        CRect GetWhole() const { return {CPoint(-part.left, -part.top), whole}; } // from the part's corner
    };
    using Drawing = std::function<void(CAlphaBitmapRC&)>;
    using Making  = std::function<Kernel::CPtr<CBitmap>()>;

    const CGDIPen* GetPenToDraw() const;
    bool           IsFlattenedInOne() const override;
    bool           ClipsLines() const override;
    Transparency   GetDeviceTransparency() const;
    bool           HasFeatheredClip() const;
    bool           HasClipWithStroke() const; // for its edge

    ShapeWay FindWay(const Shape&, const CGDIBrush&, const CGDIPen&) const;
    void     DrawShape(const Shape&);
    void     DrawNatively(const Shape&, const CGDIBrush*, const CGDIPen*);
    void     DrawFill(const Shape&, ShapeWay::Paint);
    void     DrawLine(const Shape&, const ShapeWay&);
    bool     DrawTextNatively(const TextRun&); // false: the device has not, so outlines must
    bool     DoesOverlapOfLinesShow(const TextRun&) const;
    void     FillOrStrokeText(const TextRun&, bool fill);
    void     SolidFillPolyPolygon(const T2DArrayPoint&, const CArray<int>& counts, const CGDIBrush*);
    void     GradientFillPolyPolygon(const T2DArrayPoint&, const CArray<int>& counts);
    void     BitmapFill(const Shape&);
    bool     PaintFill(const CFill&, CBitmap&, const CRect&);

    T2DPolyPolygon ApplyWarp(const Shape&) const;
    CRect          GetLineStyleBBox(const Shape&) const;
    CRect          GetShownBox(const Shape&) const;
    bool           IsFillFlattened(const CGDIBrush&) const; // also because of its edge
    void           DrawAsAlpha(const Shape&);
    void           PlaceAsAlpha(const CRect&, Fill::BlendMode, const Drawing&);
    void           DrawAsTransparent(const Shape&);
    void           DrawWhereItShows(const CRect&, const Drawing&);
    void           DrawInside(const Shape&, const std::function<void()>&);

    void                    WarnOfCoarseness(double share) const;
    Raster                  PlanRaster(CSize) const;
    bool                    CreateOver(CBitmapRC&, const CRect&, double dpi);
    bool                    Succeeded(const CBitmapRC&);
    void                    StartGo();
    void                    WarnOfLostGround(const CRect&) const;
    static void             LeaveHoles(CBitmap&, CBitmap* coverage);
    Kernel::CPtr<CBitmap>   RenderToAlpha(const CRect&, double dpi, const Drawing&);
    bool                    MaskByCoverage(CBitmap&, const CRect&, double dpi, const Drawing&);
    Kernel::CPtr<CBitmap>   Flatten(const CRect&, double dpi, const Drawing& mask);
    void                    NotePlates(bool needed);
    bool                    IsAfterRender() const;
    DWORD                   GetDrawnBefore() const; // on this page, before the last Reset
    PlatePasses             PlanPasses();
    PlatedPicture           MakeOnPlates(const PlatePasses&, const Making&);
    void                    FlattenAhead(const CRect& onDevice);
    std::optional<FlatPart> TakeFlattened(const CRect&);
    void                    PlaceOnDevice(const PlatedPicture&, const CRect&);
    void                    SendPicture(PlatedPicture, const CRect&, const T2DLtGeneral&);
    void                    PlaceMade(const CRect&, double dpi, const Making&, const Shape* inside = nullptr);
    void                    PlaceWhole(const CRect& onDevice, const Making&, const Shape* inside);
    CSize                   LimitToSettings(CSize, const CRect& onDevice) const;
    bool PlaceInBands(const CRect&, double dpi, const Making&, const Shape* inside = nullptr);
    Kernel::CPtr<CBitmap> ToBlackInk(Kernel::CPtr<CBitmap>) const;

    void DrawWithTransparency(const Picture&);
    void DrawWithAlphaTransparency(const Picture&);
    void DrawWithFlattenedTransparency(const Picture&);
    void DrawWithConversions(const Picture&);
    void DrawDirectly(const CBitmap*, const CRect&, const CColour* recolour, const IPictureResource*);

    std::vector<bool>         clipsOnDevice;       // of each clip: has the device been given it?
    Kernel::Living<CRenderer> renderer;            // of the last Render
    bool                      hasRendered = false; // ever
    bool                      isRendering = false; // it has not ended
    bool                      isAlone     = false; // nor does anything else lie on the page
    const CompositeSettings*  pdfSettings = nullptr;
    PageStart                 pageStart;
    int                       pageNumber = 0, renderedPage = -1; // whole; -1: none since Create
    DWORD                     drawnBefore = 0, drawnByRenderer = 0;
    size_t                    pageCovers = 0, goCovers = 0; // the coverage from before this page, and this go
    bool                      pageBlends  = false;          // a blend mode has been pushed since
    bool                      needsPlates = false;          // a spot or registration colour was ever pushed
    const CDrawMode*          passMode    = nullptr;        // of the pass that is being drawn
    std::optional<Raster>     band;                         // of the picture that is being made in bands
    FlatParts                 flatParts;                    // made ahead
    int                       flattened = 0;                // shapes of this go
    InkPictureLog             inkPictures;
};

} // namespace TovixGDI
