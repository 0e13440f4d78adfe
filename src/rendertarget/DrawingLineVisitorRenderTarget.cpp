/*
 * Fills the polygons of a line on any render target with a brush made from the pen, and passes
 * fill mode and clip on to that target. Without a target the calls do nothing.
 */
#include "src/rendertarget/DrawingLineVisitorRenderTarget.h"

#include "src/attributes/FineLine.h"
#include "src/rendertarget/IRenderTarget.h"

namespace TovixGDI {

CGDIBrush GetBrushOf(const CGDIPen* pen) {
    return pen ? CGDIBrush(pen->GetFill(), pen->GetTransparency()) : CGDIBrush();
}

int ExchangeFillMode(IRenderTarget& target, int mode) {
    using namespace RenderTargetFillMode;
    // Must be read before the new mode replaces it.
    const T2DFill former = GetFillRule(target.GetPolygonFillMode());
    target.SetPolygonFillMode(mode == Alternate ? Alternate : Winding);
    return int(former);
}

int CDrawingLineVisitorRenderTarget::SetFillMode(int mode) {
    // Without a target the mode asked for comes back, so restoring it later is harmless.
    return target ? ExchangeFillMode(*target, mode) : mode;
}

void CDrawingLineVisitorRenderTarget::FillPolygons(const T2DPolyPolygon& area) {
    if (!target)
        return;
    const CGDIBrush brush = GetBrushOf(pen);
    target->DrawPolyPolygon(area.points, area.counts, true, &brush, nullptr);
}

void CDrawingLineVisitorRenderTarget::ClipTo(const T2DPolyPolygon* area) {
    // A null area pops the clip that an earlier call pushed.
    if (target)
        area ? target->PushClipArea(*area, {}) : target->PopClipArea();
}

bool CDrawingLineVisitorRenderTarget::ShowsOverlaps() const { return pen && TovixGDI::ShowsOverlaps(*pen); }

} // namespace TovixGDI
