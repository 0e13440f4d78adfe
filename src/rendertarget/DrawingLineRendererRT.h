/*
 * Declares the line renderer that draws on a bitmap render target, with the state it keeps between
 * calls: a current pen with its predecessors, a stack of brushes, and a texture that it may own.
 * Drawing calls read the top of these stacks when they are made, so pushes and pops must enclose
 * the drawing they are meant for.
 */
#pragma once

#include "src/lines/DrawingLineRenderer.h"

namespace TovixGDI {

class BitmapRenderTarget;

// Lines on a render target: areas filled with the fill and transparency of the current pen. What the objects
// of chains draw takes a brush that they push. The target, the pens and the brushes must outlive its use.
class DrawingLineRendererRT : public IDrawingLineRenderer {
public:
    // The target is dereferenced at once and must not be null. The pen may be null.
    DrawingLineRendererRT(BitmapRenderTarget* target, const CGDIPen* pen) : target(*target), pen(pen) {}

    int  SetPolyFillMode(int mode) override;
    void LineStylePolyPolygon(const T2DArrayPoint&, const std::vector<int>& counts) override;

    void                 ClipTo(const T2DPolyPolygon*) override;
    std::optional<CRect> GetVisibleArea() const override;

    const CGDIPen* CurrentPen() const override { return pen; }
    bool           ShowsOverlaps() const override;
    // The former pen is stacked even when it is null, so that PopPen restores exactly what was
    // there.
    void           PushPen(const CGDIPen* other) override { formerPens.push_back(std::exchange(pen, other)); }
    const CGDIPen* PopPen() override;

    void             PushBrush(const CGDIBrush* brush) override { brushes.push_back(brush); }
    const CGDIBrush* PopBrush() override;

    void         PushWorldTransform(const T2DLtGeneral&) override;
    T2DLtGeneral PopWorldTransform() override;
    T2DLtGeneral GetTopWorldTransform() const override;
    unsigned     GetWorldTransformStackSize() const override;
    T2DLtGeneral GetViewTransform() const override;
    T2DLtGeneral GetCurrentTransform() const override;
    // Rasters get no transform of their own.
    T2DLtGeneral GetRasterTransform() const override { return GetCurrentTransform(); }

    void PolyPolygon(const T2DArrayPoint&, const std::vector<int>& counts) override;
    void ProcessPolygon(const T2DArrayPoint&) override;
    void DrawBitmap(const CBitmap*, const CRect&, const CString& name) override;

    void DrawBitmap(const CBitmap*, COutlineGenerator*, const CRect&) override;
    void BlendBitmap(const CBitmap*, const CRect&, Texture::SourceSampler) override;
    bool BlendBitmapAsPoly(const CBitmap*, const CRect&, const CRect&) override;
    bool ApplyClipping(CRect&) const override;
    bool AlphaDestination() const override;

    void                   SetTextureBase(Texture::CTextureBase*, bool shared) override;
    Texture::CTextureBase* GetTextureBase() const override { return texture; }

    // The hint is only kept for whoever asks; nothing in this class acts on it.
    void SetMultithreadingHint(bool on) override { multithreaded = on; }
    bool GetMultithreadingHint() const override { return multithreaded; }

private:
    BitmapRenderTarget&                    target;
    // The current pen, which is not in formerPens.
    const CGDIPen*                         pen;
    // Empty until the first push; the constructor's pen then lies at the bottom.
    std::vector<const CGDIPen*>            formerPens;
    // The last one is in force. While there is none, the pen supplies the fill.
    std::vector<const CGDIBrush*>          brushes;
    bool                                   multithreaded = true;
    // The texture in use, whether owned or not.
    Texture::CTextureBase*                 texture       = nullptr;
    // Either null or the same pointer as texture, which it deletes when another is set or the
    // renderer ends.
    std::unique_ptr<Texture::CTextureBase> ownTexture;
};

} // namespace TovixGDI
