#pragma once

#include "src/attributes/Brush.h"
#include "src/rendertree/output/RenderTreeDevice.h"

namespace TovixGDI {

class CPDFDevice;

// Hands what a visitor sends to a PDF device, which it borrows
class PdfRenderTreeDevice : public RenderTreeDevice {
public:
    explicit PdfRenderTreeDevice(CPDFDevice* device) : pdf(device) {}

    const RenderTreeDeviceSettings* GetSettings() const override;
    CRect                           GetBleedBox() override;
    CRect                           GetShownArea() override;

    bool                       TakesInks() const override { return true; }
    bool                       SupportsText(const CGDIFont*, const CString&, const CWordArray& glyphs,
                                            const T2DLtGeneral&) const override;
    void                       CheckFontWarnings(const CGDIFont*) const override;
    IPlateDevice*              GetPlateDevice() override;
    IOverprint*                GetOverprint() override;
    void                       CheckPaintWarnings(const CGDIBrush*, const CGDIPen*) override;
    DevicePenBrushAction::Type GetPenBrushAction(const CGDIBrush*, const CGDIPen*, bool closed,
                                                 bool text) override;
    bool                       CutsPictures() const override;
    DeviceBitmapAction::Type   GetBitmapAction(const CBitmap*, const CRect&, const CGDIBrush*) override;

    void OutputWarning(const CString&) override; // to the PDF device, which the host asks

    void BeginDraw() override;

    void SetWorldTransform(const T2DLtGeneral&) override;
    void SetPolyFillMode(RenderTargetFillMode::Type) override;
    void SetBrush(const CGDIBrush*) override;
    void SetPen(const CGDIPen*) override;
    void SetColourManager(const IColourManager*) override; // and loads the profiles
    void SetDrawMode(const CDrawMode*) override;

    // Those of the PDF device, whoever gave it its colour manager
    Kernel::CPtr<const CGDIColourTransform> GetDocRgbTransform() const override;
    Kernel::CPtr<const CGDIColourTransform> GetDocCmykTransform() const override;

    using RenderTreeDevice::PushPolyPolygonClip;
    bool PushPolyPolygonClip(const CPoint*, const int* counts, int polygons) override;
    bool PushPolyCurveClip(const T2DPolyCurve*) override;
    bool PopClip() override;

    using RenderTreeDevice::DrawPolyPolygon;
    bool DrawTextW(const CGDIFont*, const CPoint&, const CString&, const CWordArray& glyphs,
                   const CDWordArray& widths, bool ansi) override;
    bool DrawPolyCurve(const T2DPolyCurve*) override;
    bool DrawPolyPolygon(const CPoint*, const int* counts, int polygons, bool closed) override;
    bool DrawBitmap(const CBitmap*, const CRect&, const IPictureResource*) override;
    void SetDrawingText(bool) override;
    bool BlendsPictures(Fill::BlendMode) const override;
    bool SetPictureBlendMode(Fill::BlendMode) override;
    void SetSmoothPictures(bool) override;
    int  GetMostDpi() const override;
    std::unique_ptr<BandedPicture> StartPicture(CSize, const CRect&) override;

private:
    bool MaySetText() const { return !(GetSettings() && GetSettings()->convertTextToOutlines); }
    bool MayClip() const;

    CPDFDevice*                   pdf;
    Kernel::CPtr<const CGDIBrush> placed; // the last one, if its gradient had to change
};

} // namespace TovixGDI
