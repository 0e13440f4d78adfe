#pragma once

#include "src/rendertree/output/RenderTreeDevice.h"

#include <optional>

class CDC;
struct LOGFONTW;

namespace TovixDC {
struct State;
}

namespace TovixGDI {

class CLineStyle;

// Draws a render tree on a device context: a printer's, a metafile's or a bitmap's. The bleed box becomes the
// context's window, and is mapped onto the viewport (device pixels) unless that is empty.
//
// In compatible mode, which is for Windows metafiles, the context gets no world transform, no curves, no
// clips but rectangles, only round pens, and coordinates of at most 16000. The settings' noPolygonClipping
// brings the first and the third of these. A device context has neither alpha nor inks: in the settings Alpha
// counts as None, and Spot as Grayscale.
class DcRenderTreeDevice : public RenderTreeDevice {
public:
    // Context and settings are borrowed; null settings are the defaults.
    DcRenderTreeDevice(CDC*, bool compatible, const RenderTreeDeviceSettings*, const CRect& bleedBox,
                       const CRect& viewport = {});
    ~DcRenderTreeDevice() override;

    // The window for a page, from the origin; with the limit, scaled down to a side of at most 16000
    static void CalculateDeviceRect(CRect& window, int* windowUpi, const CRect& page, int upi, bool limit);

    const RenderTreeDeviceSettings* GetSettings() const override;
    CRect                           GetBleedBox() override { return bleedBox; }

    bool                       SupportsPolyCurve(const T2DPolyCurve*) const override;
    bool                       SupportsText(const CGDIFont*, const CString&, const CWordArray& glyphs,
                                            const T2DLtGeneral&) const override;
    DevicePenBrushAction::Type GetPenBrushAction(const CGDIBrush*, const CGDIPen*, bool closed,
                                                 bool text) override;
    DeviceBitmapAction::Type   GetBitmapAction(const CBitmap*, const CRect&, const CGDIBrush*) override;

    void SetWorldTransform(const T2DLtGeneral&) override;
    void SetPolyFillMode(RenderTargetFillMode::Type) override;
    void SetBrush(const CGDIBrush* given) override { brush = given; }
    void SetPen(const CGDIPen* given) override { pen = given; }
    void SetColourManager(const IColourManager*) override;

    using RenderTreeDevice::PushPolyPolygonClip;
    bool PushPolyPolygonClip(const CPoint*, const int* counts, int polygons) override;
    bool PushPolyCurveClip(const T2DPolyCurve*) override;
    bool PopClip() override;

    void BeginDraw() override;
    void EndDraw() override; // gives the context its pen, brush and font back

    using RenderTreeDevice::DrawPolyPolygon;
    bool DrawTextW(const CGDIFont*, const CPoint&, const CString&, const CWordArray& glyphs,
                   const CDWordArray& widths, bool ansi) override;
    bool DrawPolyCurve(const T2DPolyCurve*) override;
    bool DrawPolyPolygon(const CPoint*, const int* counts, int polygons, bool closed) override;
    bool DrawBitmap(const CBitmap*, const CRect&, const IPictureResource*) override;

protected:
    DcRenderTreeDevice(); // for kinds that call Init later

    void Init(CDC*, bool compatible, const RenderTreeDeviceSettings*, const CRect& bleedBox,
              const CRect& viewport);
    CDC* GetDC() const { return dc; }

    // Takes up the colour manager's transforms, through which all colours reach the context.
    void ApplyDocRgbSpace();

    std::optional<COLORREF> GetRgbColour(const CFill*) const; // nothing: none, or not on this plate

    static CDWordArray TransformWidths(const CDWordArray&, double factor); // roundings do not add up

private:
    bool TransformsItself() const { return compatible || GetSettings()->noPolygonClipping; }
    bool CanUseExtLogPen(const CLineStyle&) const;

    bool NeedsRaster(const CAttributeBundle&) const; // for a fill in one colour, or in bands of them
    DevicePenBrushAction::Type GetLineStyleAction(const CLineStyle&, bool closed, bool text) const;

    bool ApplyBrush(); // both false: nothing will show
    bool ApplyPen();
    void ApplyWorldTransform();

    T2DPolyDblCurve MakePath(const CPoint*, const int* counts, int polygons, bool closed) const;
    T2DPolyDblCurve MakePath(const T2DPolyCurve&) const;
    bool            PushClipPath(const T2DPolyDblCurve&);

    void TransformFont(LOGFONTW&, const CGDIFont&, const T2DLtGeneral::Polar&) const;
    bool DrawStrippedBitmap(const CBitmap& converted, const CBitmap& source, const CRect&);

    CDC*                             dc       = nullptr;
    const RenderTreeDeviceSettings*  settings = nullptr;
    mutable RenderTreeDeviceSettings inForce; // where those given ask for what no context has
    bool                             compatible = false;
    CRect                            bleedBox, deviceRect, viewport;

    T2DLtGeneral worldTransform;
    T2DLtGeneral deviceTransform; // what the context is not told: onto its window, or the identity

    const CGDIBrush* brush = nullptr;
    const CGDIPen*   pen   = nullptr;
    int              clips = 0;

    Kernel::CPtr<const CGDIColourTransform> rgbTransform, cmykTransform;
    std::unique_ptr<TovixDC::State>         found; // at BeginDraw
};

} // namespace TovixGDI
