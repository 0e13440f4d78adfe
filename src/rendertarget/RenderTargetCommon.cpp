#include "src/rendertarget/RenderTargetCommon.h"

#include "platform/base/Verify.h"
#include "platform/geometry/Scratch.h"
#include "src/colour/GDIColourTransform.h"
#include "src/text/TextLayout.h"

namespace TovixGDI {

RenderTargetCommon::RenderTargetCommon()  = default;
RenderTargetCommon::~RenderTargetCommon() = default;

void RenderTargetCommon::PushBlendTexture(const RenderTargetBlendTextureOptions& texture) {
    blendTextures.push_back(texture);
}

void RenderTargetCommon::PopBlendTexture() {
    if (InBlendTexture())
        blendTextures.pop_back();
}

const RenderTargetBlendTextureOptions& RenderTargetCommon::GetCurrentBlendTexture() const {
    static const RenderTargetBlendTextureOptions none;
    return InBlendTexture() ? blendTextures.back() : none;
}

void RenderTargetCommon::SetColourTransform(const CGDIColourTransform* transform) {
    colourTransform = HoldColourTransform(transform);
}

void RenderTargetCommon::SetAttributesFrom(const IRenderTarget* other) {
    if (!TC_VERIFY(other))
        return;
    SetFillUnclosedCurves(other->IsFillUnclosedCurves());
    SetPolygonFillMode(other->GetPolygonFillMode());
    SetTextOutputQuality(other->GetTextOutputQuality());
    SetIntensityGamma(other->GetIntensityGamma());
    SetSupressBrush(other->HasSupressedBrush());
    SetSupressPen(other->HasSupressedPen());
    SetDrawTextAsVector(other->IsDrawTextAsVector());
    SetColourTransform(other->GetColourTransform());
}

void RenderTargetCommon::DrawOutline(const T2DOutline& outline, const CGDIBrush* brush, const CGDIPen* pen) {
    for (const T2DOutline::Item& item : outline.items)
        DrawPolyPolygon(item.polygons.points, item.polygons.counts, item.closed, brush, pen);
}

void RenderTargetCommon::DrawPolyPolyCurve(const T2DPolyPolyCurve* shapes, const CGDIBrush* brush,
                                           const CGDIPen* pen) {
    if (!shapes)
        return;
    for (const auto& curves : shapes->curves)
        DrawPolyCurve(curves.get(), brush, pen);
}

void RenderTargetCommon::DrawPolygon(const T2DArrayPoint& points, const CGDIBrush* brush,
                                     const CGDIPen* pen) {
    DrawPolyPolygon(points, *SingleCount(points), points.size() > 2, brush, pen);
}

void RenderTargetCommon::DrawRectangle(const CRect& rect, const CGDIBrush* brush, const CGDIPen* pen) {
    Scratch<T2DArrayPoint> corners;
    corners->AppendRect(rect, true);
    DrawPolygon(*corners, brush, pen);
}

void AppendEllipseOrPie(T2DCurve& curve, const CRect& rect, TCAngle start, TCAngle sweep) {
    constexpr int wholeTurn = 36000;
    const bool    pie       = sweep.Get() != wholeTurn;
    const CPoint  centre    = rect.CenterPoint();
    const CSize radii(int((int64_t(rect.right) - rect.left) / 2), int((int64_t(rect.bottom) - rect.top) / 2));

    if (pie)
        curve.AddLine(centre);
    curve.AppendEllipse(radii, start, sweep, centre, false);
    if (pie)
        curve.AddClose();
}

void RenderTargetCommon::DrawEllipse(CRect rect, const CGDIBrush* brush, const CGDIPen* pen, TCAngle start,
                                     TCAngle sweep) {
    T2DCurve curve;
    AppendEllipseOrPie(curve, rect, start, sweep);
    DrawCurve(curve, brush, pen);
}

CRect RenderTargetCommon::CalculateDrawTextBBox(CPoint point, const CString& text, const CWordArray&,
                                                const CGDIFont* font, unsigned flags, int wrapWidth,
                                                bool ansi) {
    return font ? GetAlignedTextBox(point, text, *font, flags, wrapWidth, ansi) : CRect();
}

} // namespace TovixGDI
