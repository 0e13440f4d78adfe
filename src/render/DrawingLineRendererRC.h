#pragma once

#include "src/lines/DrawingLineRenderer.h"

namespace TovixGDI {

class CRenderContext;

// Lines draw back into a render context through this. The render context outlives it.
class DrawingLineRendererRC : public IDrawingLineRenderer {
public:
    explicit DrawingLineRendererRC(CRenderContext* context) : context(context) {}

    int                  SetPolyFillMode(int mode) override;
    void                 LineStylePolyPolygon(const T2DArrayPoint&, const std::vector<int>& counts) override;
    void                 ClipTo(const T2DPolyPolygon*) override;
    std::optional<CRect> GetVisibleArea() const override;

    const CGDIPen*   CurrentPen() const override;
    bool             ShowsOverlaps() const override;
    void             PushPen(const CGDIPen*) override;
    const CGDIPen*   PopPen() override;
    void             PushBrush(const CGDIBrush*) override;
    const CGDIBrush* PopBrush() override;
    void             PushReColour(const CColour*) override;
    const CColour*   PopReColour() override;

    void         PushWorldTransform(const T2DLtGeneral&) override;
    T2DLtGeneral PopWorldTransform() override;
    T2DLtGeneral GetTopWorldTransform() const override;
    unsigned     GetWorldTransformStackSize() const override;
    T2DLtGeneral GetViewTransform() const override;
    T2DLtGeneral GetCurrentTransform() const override;
    T2DLtGeneral GetRasterTransform() const override;

    void PolyPolygon(const T2DArrayPoint&, const std::vector<int>& counts) override;
    void ProcessPolygon(const T2DArrayPoint&) override;
    void DrawBitmap(const CBitmap*, const CRect&, const CString& name) override;

    void IncrementTruncateDrawCount() override;
    void DecrementTruncateDrawCount() override;
    void SuspendDrawCount(bool) override;
    void WarnOfUnfinishedLine() override;

    void  DrawBitmap(const CBitmap*, COutlineGenerator*, const CRect&) override;
    void  BlendBitmap(const CBitmap*, const CRect&, Texture::SourceSampler) override;
    bool  BlendBitmapAsPoly(const CBitmap*, const CRect& unused, const CRect&) override;
    bool  ApplyClipping(CRect&) const override;
    bool  AlphaDestination() const override;
    CRect GetFrameClipRect() const override;

    CDevice*     GetDevice() const override;
    const CFill* GetDeviceFill() const override;
    const CFill* GetDeviceTransparency() const override;
    void         SetDeviceFill(const CFill*) override;
    void         SetDeviceTransparency(const CFill*) override;

    void SetTextureBase(Texture::CTextureBase*, bool shared) override; // the render context owns it anyway
    Texture::CTextureBase* GetTextureBase() const override;

private:
    CRenderContext* context;
};

} // namespace TovixGDI
