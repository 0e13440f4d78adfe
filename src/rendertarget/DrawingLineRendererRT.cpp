/*
 * Carries out the line renderer's calls on a bitmap render target. Areas that make up a line are
 * filled with a brush built from the current pen, while PolyPolygon prefers the brush pushed last.
 * Pens and brushes are stacked here, whereas clip areas and world transforms are stacked in the
 * target, so each push needs its pop before the target is used for something else.
 */
#include "src/rendertarget/DrawingLineRendererRT.h"

#include "platform/geometry/Scratch.h"
#include "src/attributes/FineLine.h"
#include "src/rendertarget/BitmapRenderTarget.h"
#include "src/rendertarget/DrawingLineVisitorRenderTarget.h"

namespace TovixGDI {

int DrawingLineRendererRT::SetPolyFillMode(int mode) { return ExchangeFillMode(target, mode); }

void DrawingLineRendererRT::LineStylePolyPolygon(const T2DArrayPoint&    points,
                                                 const std::vector<int>& counts) {
    // The brush is built anew for each call, so a pushed pen takes effect at once. No pen goes
    // along, as the area already is the line.
    const CGDIBrush brush = GetBrushOf(pen);
    target.DrawPolyPolygon(points, counts, points.IsClosed(), &brush, nullptr);
}

void DrawingLineRendererRT::ClipTo(const T2DPolyPolygon* area) {
    // A null area takes back the clip pushed last, so calls with and without an area must pair up.
    area ? target.PushClipArea(*area, {}) : target.PopClipArea();
}

std::optional<CRect> DrawingLineRendererRT::GetVisibleArea() const { return target.GetVisibleArea(); }

bool DrawingLineRendererRT::ShowsOverlaps() const { return pen && TovixGDI::ShowsOverlaps(*pen); }

const CGDIPen* DrawingLineRendererRT::PopPen() {
    if (formerPens.empty())
        return nullptr;
    // Answers the pen that was current and brings back the one before it. With no push left the
    // answer is null and the constructor's pen stays current.
    const CGDIPen* const popped = std::exchange(pen, formerPens.back());
    formerPens.pop_back();
    return popped;
}

const CGDIBrush* DrawingLineRendererRT::PopBrush() {
    // Once the last brush is gone, PolyPolygon fills with the pen again.
    if (brushes.empty())
        return nullptr;
    const CGDIBrush* const popped = brushes.back();
    brushes.pop_back();
    return popped;
}

void DrawingLineRendererRT::PushWorldTransform(const T2DLtGeneral& transform) {
    target.PushWorldTransform(transform);
}

T2DLtGeneral DrawingLineRendererRT::PopWorldTransform() {
    // Read before the pop, which takes it off the target's stack.
    const T2DLtGeneral top = target.GetTopWorldTransform();
    target.PopWorldTransform();
    return top;
}

T2DLtGeneral DrawingLineRendererRT::GetTopWorldTransform() const { return target.GetTopWorldTransform(); }
T2DLtGeneral DrawingLineRendererRT::GetViewTransform() const { return target.GetViewTransform(); }
T2DLtGeneral DrawingLineRendererRT::GetCurrentTransform() const { return target.GetWorldToDeviceTransform(); }
unsigned     DrawingLineRendererRT::GetWorldTransformStackSize() const {
        // This is no depth: it is 1 when the current transform changes anything and 0 when it does
        // not.
        return !GetCurrentTransform().IsIdentity();
}

void DrawingLineRendererRT::PolyPolygon(const T2DArrayPoint& points, const std::vector<int>& counts) {
    // With a pushed brush the polygons are closed, filled with it and outlined with the pen.
    // Without one they are treated as part of the line.
    if (brushes.empty())
        LineStylePolyPolygon(points, counts);
    else
        target.DrawPolyPolygon(points, counts, true, brushes.back(), pen);
}

void DrawingLineRendererRT::ProcessPolygon(const T2DArrayPoint& points) {
    // Takes the pen's fill even while a brush is pushed, unlike PolyPolygon.
    LineStylePolyPolygon(points, *SingleCount(points));
}

void DrawingLineRendererRT::DrawBitmap(const CBitmap* bitmap, const CRect& rect, const CString&) {
    const CGDIBrush* const pushed = brushes.empty() ? nullptr : brushes.back();
    // Only a transparency is passed on, with a null fill: that of the pushed brush, else that of
    // the pen, else none.
    const CGDIBrush        brush(CFill::GetNull(), pushed ? pushed->GetTransparency()
                                                   : pen  ? pen->GetTransparency()
                                                          : nullptr);
    target.DrawBitmap(bitmap, rect, &brush, nullptr, RenderTargetBitmapQuality::Nearest);
}

void DrawingLineRendererRT::DrawBitmap(const CBitmap* bitmap, COutlineGenerator* generator,
                                       const CRect& rect) {
    // Here the pen's fill counts too, and a pushed brush does not.
    const CGDIBrush brush = GetBrushOf(pen);
    target.DrawOutlineBitmap(bitmap, generator, rect, &brush);
}

void DrawingLineRendererRT::BlendBitmap(const CBitmap* bitmap, const CRect& rect, Texture::SourceSampler) {
    target.DrawBitmap(bitmap, rect, nullptr, pen, RenderTargetBitmapQuality::Nearest);
}

bool DrawingLineRendererRT::BlendBitmapAsPoly(const CBitmap* bitmap, const CRect&, const CRect& rect) {
    const CGDIBrush brush = GetBrushOf(pen);
    target.DrawDeviceBitmap(bitmap, rect, &brush);
    return true;
}

bool DrawingLineRendererRT::ApplyClipping(CRect& rect) const {
    // Narrows the caller's rect in place and answers whether anything of it is left.
    return rect.IntersectRect(rect, target.GetDeviceClipRect());
}

bool DrawingLineRendererRT::AlphaDestination() const {
    return target.GetAlphaFormat() == BitmapRenderBlendFormat::Alpha;
}

void DrawingLineRendererRT::SetTextureBase(Texture::CTextureBase* other, bool shared) {
    // Setting the same texture again must stop here, since resetting the owner to the pointer it
    // already holds would delete the texture in use. A changed shared flag is ignored then as
    // well.
    if (other == texture)
        return;
    texture = other;
    // Unless shared, the texture now belongs to this renderer. One owned before is deleted here.
    ownTexture.reset(shared ? nullptr : other);
}

} // namespace TovixGDI
