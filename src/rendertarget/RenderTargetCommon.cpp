#include "src/rendertarget/RenderTargetCommon.h"

#include "platform/base/Host.h"
#include "platform/base/Verify.h"
#include "platform/geometry/Scratch.h"
#include "src/attributes/Brush.h"
#include "src/attributes/FineLine.h"
#include "src/attributes/Modes.h"
#include "src/attributes/PartedCurves.h"
#include "src/attributes/Pen.h"
#include "src/colour/GDIColourTransform.h"
#include "src/render/DrawingSessions.h"
#include "src/text/Font.h"
#include "src/text/PictureName.h"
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

bool RenderTargetCommon::DrawPartedCurves(const T2DPolyCurve& curves, const CGDIBrush* brush,
                                          const CGDIPen* pen) {
    return DrawInParts(
        curves, IsFillUnclosedCurves(), pen && pen->IsDrawnBeforeFill(),
        [&](const T2DPolyCurve& filled) { DrawPolyCurve(&filled, brush, nullptr); },
        [&](const T2DPolyCurve& lines) { DrawPolyCurve(&lines, nullptr, pen); });
}

void RenderTargetCommon::DrawInUnits(const T2DLtGeneral& toPlace, const CGDIBrush* brush, const CGDIPen* pen,
                                     const Drawing& draw) {
    const T2DLtGeneral toUnits   = toPlace.GetInverse();
    const auto         fineBrush = brush ? brush->GetTransformed(toUnits, true) : nullptr;
    const auto         finePen   = pen ? InUnits(*pen, toUnits) : nullptr;
    PushWorldTransform({}); // the space of a distortion, if it is the first one in it
    PushWorldTransform(toPlace);
    const AtScopeEnd back([&] {
        PopWorldTransform();
        PopWorldTransform();
    });
    draw(fineBrush.get(), finePen.get());
}

void RenderTargetCommon::DrawEllipse(CRect rect, const CGDIBrush* brush, const CGDIPen* pen, TCAngle start,
                                     TCAngle sweep) {
    T2DCurve curve;
    if (AreUnitsVisible(GetWorldToDeviceTransform()) && RoundShape::Fits(rect)) {
        AppendEllipseOrPie(curve, RoundShape::InFineUnits(rect), start, sweep);
        DrawInUnits(RoundShape::ToFine().GetInverse(), brush, pen,
                    [&](const CGDIBrush* fill, const CGDIPen* line) { DrawCurve(curve, fill, line); });
        return;
    }
    AppendEllipseOrPie(curve, rect, start, sweep);
    DrawCurve(curve, brush, pen);
}

// Under a turn the name stands upright in the middle.
void RenderTargetCommon::DrawPictureBoxAsShapes(const CRect& box, const CString& name, bool cross) {
    constexpr double                 fineUnits = 16; // to the pixel: lines are rounded to whole units
    const double                     pixel     = GetDeviceToWorldTransform().ApplyTo(1.0);
    const T2DLtGeneral               world     = GetWorldTransform();
    const RenderTargetTransformStack before    = transforms;
    if (!(pixel > 0))
        return;
    if (pixel < fineUnits) {
        const T2DLtScale finer(2 * fineUnits / pixel);
        SetWorldTransform(finer.GetInverse() + world);
        DrawPictureBoxAsShapes(finer.ApplyToMaxRect(box), name, cross);
        transforms = before;
        return;
    }
    if (cross) {
        const CGDIPen pen(RGB(0, 0, 0), pixel);
        CRect         rim = box; // the line lies inside, on whole pixels where the box does
        rim.DeflateRect(RoundHalfUp(pixel / 2), RoundHalfUp(pixel / 2));
        DrawRectangle(rim, CGDIBrush::GetNull(), &pen);
        DrawLine(rim.TopLeft(), rim.BottomRight(), &pen);
        DrawLine({rim.right, rim.top}, {rim.left, rim.bottom}, &pen);
    }
    if (name.empty())
        return;
    const bool upright = GetWorldToDeviceTransform().GetRotation().GetAngle().Get() % 9000 == 0;
    SetWorldTransform({});
    DrawPictureLabel(world.ApplyToMaxRect(box), name, upright);
    transforms = before;
}

void RenderTargetCommon::DrawPictureLabel(CRect box, const CString& label, bool upright) {
    constexpr int    leastPoints = 9, usualPixels = 12;
    constexpr double finestPress = 2400; // a page that seems finer has the host's own units, such as pixels
    const double     inch = TCUnit::GetAppUpi(), pixel = GetDeviceToWorldTransform().ApplyTo(1.0);
    const int        height = std::max(inch <= finestPress * pixel ? int(inch) * leastPoints / 72 : 0,
                                std::min(RoundHalfUp(usualPixels * pixel), box.Height() / 2));
    box.DeflateRect(height / 2, height / 2);
    if (box.IsRectEmpty())
        return;

    const CGDIFont  font(u"Arial", -height, 1);
    const CGDIBrush ink(RGB(0, 0, 0));
    const CString   text = font.ApplyPathEllipsis(GetShownPictureName(label), box.Width());
    const unsigned flags = upright ? TextAlign::Left | TextAlign::Top : TextAlign::Centre | TextAlign::Middle;
    const CPoint   at    = upright ? box.TopLeft() : box.CenterPoint();

    PushClipArea(T2DPolyPolygon(box), {});
    DrawRectangle(CalculateDrawTextBBox(at, text, {}, &font, flags, -1, false), CGDIBrush::GetStockWhite(),
                  CGDIPen::GetNull());
    DrawTextPos(at, text, {}, &ink, CGDIPen::GetNull(), &font, nullptr, flags, false);
    PopClipArea();
}

void RenderTargetCommon::DrawAlignedText(CPoint point, const CString& text, const CWordArray& glyphs,
                                         const CGDIBrush* brush, const CGDIPen* pen, const CGDIFont& font,
                                         const CDWordArray* widths, unsigned flags, bool ansi) {
    const TextRun run{point, text, &glyphs, widths, {}, ansi};
    const CPoint  origin = GetTextOrigin(point, GetNominalBox(run, font), flags, font);
    const auto    draw   = [&](const CGDIBrush* fill, const CGDIPen* line) {
        DrawTextPos(origin, text, glyphs, fill, line, &font, widths, TextAlign::Baseline | TextAlign::Left,
                         ansi);
    };
    if (!EnlargedText::IsNeededFor(font))
        return draw(brush, pen);
    const EnlargedText large(run, font);
    const T2DDblPoint  start = GetTextOrigin(large, GetNominalBox(large.GetRun(), large.font), flags);
    DrawInUnits(T2DLtTranslate(start.x - origin.x, start.y - origin.y), brush, pen, draw);
}

CRect RenderTargetCommon::CalculateDrawTextBBox(CPoint point, const CString& text, const CWordArray& glyphs,
                                                const CGDIFont* font, unsigned flags, int wrapWidth,
                                                bool ansi) {
    return font ? GetAlignedTextBox(point, font->GetNominalBBox(text, &glyphs, wrapWidth, ansi), flags, *font)
                : CRect();
}

// Glyphs and widths belong to the whole text, so they do not go with a part of it.
void RenderTargetCommon::DrawTextBBox(const CRect& box, const CString& text, const CWordArray& glyphs,
                                      const CGDIBrush* brush, const CGDIPen* pen, const CGDIFont* font,
                                      const CDWordArray* widths, unsigned flags, bool ansi) {
    if (!font)
        return;
    constexpr unsigned inBox = TextAlign::Ellipsis | TextAlign::WordWrap;
    for (const TextLine& line : LayOutInBox(text, *font, box, flags))
        DrawTextPos(line.at, line.text, line.text == text ? glyphs : CWordArray(), brush, pen, font,
                    flags & inBox ? nullptr : widths, flags & ~inBox, ansi);
}

} // namespace TovixGDI
