#include "src/render/DrawingLineRendererRC.h"

#include "platform/base/Resources.h"
#include "platform/base/TextIds.h"
#include "src/attributes/FineLine.h"
#include "src/render/Device.h"
#include "src/render/RenderContext.h"
#include "src/render/Sessions.h"

namespace TovixGDI {

int DrawingLineRendererRC::SetPolyFillMode(int mode) { return context->SetPolyFillMode(mode); }

void DrawingLineRendererRC::LineStylePolyPolygon(const T2DArrayPoint&    points,
                                                 const std::vector<int>& counts) {
    context->LineStylePolyPolygon(points, counts);
}

void DrawingLineRendererRC::ClipTo(const T2DPolyPolygon* area) {
    if (context->ClipsLines())
        area ? context->PushClipArea(&area->points, &area->counts) : context->PopClipArea();
}

std::optional<CRect> DrawingLineRendererRC::GetVisibleArea() const {
    CRect              pixels   = context->GetDeviceClipRect();
    const T2DLtGeneral toDevice = context->GetCurrentTransform();
    if (pixels.IsRectEmpty() || !toDevice.HasInverse() || context->IsVector() || context->IsMeshApplied())
        return std::nullopt;
    pixels.InflateRect(1, 1);
    return toDevice.GetInverse().ApplyToMaxRect(pixels);
}

void DrawingLineRendererRC::WarnOfUnfinishedLine() {
    if (const CDevice* device = GetDevice())
        device->OutputWarning(LoadLocalisedString(TextId::UnfinishedLine));
}

bool DrawingLineRendererRC::ShowsOverlaps() const {
    return CurrentPen() && TovixGDI::ShowsOverlaps(*CurrentPen());
}

const CGDIPen*   DrawingLineRendererRC::CurrentPen() const { return context->CurrentPen(); }
void             DrawingLineRendererRC::PushPen(const CGDIPen* pen) { context->PushPen(pen); }
const CGDIPen*   DrawingLineRendererRC::PopPen() { return context->PopPen(); }
void             DrawingLineRendererRC::PushBrush(const CGDIBrush* brush) { context->PushBrush(brush); }
const CGDIBrush* DrawingLineRendererRC::PopBrush() { return context->PopBrush(); }
void             DrawingLineRendererRC::PushReColour(const CColour* colour) { context->PushReColour(colour); }
const CColour*   DrawingLineRendererRC::PopReColour() { return context->PopReColour(); }

void DrawingLineRendererRC::PushWorldTransform(const T2DLtGeneral& transform) {
    context->PushWorldTransform(transform);
}

T2DLtGeneral DrawingLineRendererRC::PopWorldTransform() { return context->PopWorldTransform(); }
T2DLtGeneral DrawingLineRendererRC::GetTopWorldTransform() const { return context->GetTopWorldTransform(); }
T2DLtGeneral DrawingLineRendererRC::GetViewTransform() const { return context->GetViewTransform(); }
T2DLtGeneral DrawingLineRendererRC::GetCurrentTransform() const { return context->GetCurrentTransform(); }
T2DLtGeneral DrawingLineRendererRC::GetRasterTransform() const { return context->GetRasterTransform(); }

unsigned DrawingLineRendererRC::GetWorldTransformStackSize() const {
    return context->GetWorldTransformStackSize();
}

void DrawingLineRendererRC::PolyPolygon(const T2DArrayPoint& points, const std::vector<int>& counts) {
    context->PolyPolygon(points, counts);
}

void DrawingLineRendererRC::ProcessPolygon(const T2DArrayPoint& points) { context->ProcessPolygon(points); }

void DrawingLineRendererRC::DrawBitmap(const CBitmap* bitmap, const CRect& rect, const CString& name) {
    context->DrawBitmap(bitmap, rect, name);
}

void DrawingLineRendererRC::IncrementTruncateDrawCount() { context->IncrementTruncateDrawCount(); }
void DrawingLineRendererRC::DecrementTruncateDrawCount() { context->DecrementTruncateDrawCount(); }
void DrawingLineRendererRC::SuspendDrawCount(bool suspend) { context->SuspendDrawCount(suspend); }

void DrawingLineRendererRC::DrawBitmap(const CBitmap* bitmap, COutlineGenerator* generator, const CRect&) {
    context->DrawBitmap(bitmap, generator);
}

void DrawingLineRendererRC::BlendBitmap(const CBitmap* bitmap, const CRect& rect,
                                        Texture::SourceSampler sampler) {
    const CSynchronousRenderSession inOrder(context);
    if (CDevice* device = GetDevice())
        device->BlendBitmap(bitmap, rect, sampler);
}

bool DrawingLineRendererRC::BlendBitmapAsPoly(const CBitmap* bitmap, const CRect&, const CRect& rect) {
    const CSynchronousRenderSession inOrder(context);
    return GetDevice() && GetDevice()->BlendBitmapAsPoly(bitmap, rect, Texture::Smooth);
}

bool DrawingLineRendererRC::ApplyClipping(CRect& rect) const {
    return GetDevice() && GetDevice()->ApplyClipping(rect);
}
bool DrawingLineRendererRC::AlphaDestination() const {
    return GetDevice() && GetDevice()->AlphaDestination();
}
CRect DrawingLineRendererRC::GetFrameClipRect() const { return context->GetFrameClipRect(); }

CDevice*     DrawingLineRendererRC::GetDevice() const { return context->GetDevice(); }
const CFill* DrawingLineRendererRC::GetDeviceFill() const {
    return GetDevice() ? GetDevice()->GetFill() : nullptr;
}

const CFill* DrawingLineRendererRC::GetDeviceTransparency() const {
    return GetDevice() ? GetDevice()->GetTransparency() : nullptr;
}

void DrawingLineRendererRC::SetDeviceFill(const CFill* fill) {
    if (CDevice* device = GetDevice())
        device->SetFill(fill);
}

void DrawingLineRendererRC::SetDeviceTransparency(const CFill* transparency) {
    if (CDevice* device = GetDevice())
        device->SetTransparency(transparency);
}

void DrawingLineRendererRC::SetTextureBase(Texture::CTextureBase* texture, bool) {
    if (texture != context->GetTextureBase())
        context->SetTextureBase(std::unique_ptr<Texture::CTextureBase>(texture));
}

Texture::CTextureBase* DrawingLineRendererRC::GetTextureBase() const { return context->GetTextureBase(); }

} // namespace TovixGDI
