// Text, as outlines and as glyph runs
#include "platform/fonts/EmbeddedFont.h"
#include "platform/gdi/DeviceContext.h"
#include "platform/geometry/Scratch.h"
#include "src/attributes/Brush.h"
#include "src/attributes/Modes.h"
#include "src/attributes/Pen.h"
#include "src/colour/Colour.h"
#include "src/render/DrawingSessions.h"
#include "src/rendertarget/BitmapRenderTarget.h"
#include "src/rendertarget/Replaced.h"
#include "src/text/EnlargedText.h"
#include "src/text/GlyphPolygons.h"
#include "src/text/TextLayout.h"

#include <algorithm>
#include <numeric>

namespace TovixGDI {
namespace {

// The contours of a glyph may overlap.
Replaced<RenderTargetFillMode::Type> UseWinding(IRenderTarget& target) {
    return {target, &IRenderTarget::GetPolygonFillMode, &IRenderTarget::SetPolygonFillMode,
            RenderTargetFillMode::Winding};
}

} // namespace

void BitmapRenderTarget::OutputText(CPoint, const CString& text, const CWordArray& glyphs,
                                    const CDWordArray* widths, const CRect& box, const CGDIBrush* brush,
                                    const CGDIPen* pen, const CGDIFont* font, bool ansi) {
    DrawTextBBox(box, text, glyphs, brush, pen, font, widths, TextAlign::Baseline | TextAlign::Left, ansi);
}

void BitmapRenderTarget::DrawTextPos(CPoint origin, const CString& text, const CWordArray& glyphs,
                                     const CGDIBrush* brush, const CGDIPen* pen, const CGDIFont* font,
                                     const CDWordArray* widths, unsigned flags, bool ansi) {
    if (!font || (text.empty() && glyphs.empty()))
        return;
    if (flags & ~(TextAlign::Baseline | TextAlign::Left))
        return DrawAlignedText(origin, text, glyphs, brush, pen, *font, widths, flags, ansi);
    if (CheckNeedToOutputTextAsVector(brush, pen))
        return OutputTextAsVector(origin, text, glyphs, widths, {}, brush, pen, font, ansi);

    // The text holds over glyph numbers, and those count as far as they have widths.
    const size_t count = !text.empty() ? 0 : widths ? std::min(glyphs.size(), widths->size()) : glyphs.size();
    const CWordArray shown(glyphs.begin(), glyphs.begin() + count);
    if (!widths || SumDWordArrayAlgorithm(*widths) != 0)
        DrawTextShape({origin, text, &shown, widths, {}, ansi}, brush, nullptr, *font, true);
}

void BitmapRenderTarget::OutputTextAsVector(CPoint origin, const CString& text, const CWordArray& glyphs,
                                            const CDWordArray* widths, const CRect&, const CGDIBrush* brush,
                                            const CGDIPen* pen, const CGDIFont* font, bool ansi) {
    if (font)
        DrawTextShape({origin, text, &glyphs, widths, {}, ansi}, brush, pen, *font, false);
}

void BitmapRenderTarget::OutputTextUnderlineAndStrikeout(CPoint origin, const CString& text,
                                                         const CWordArray& glyphs, const CDWordArray* widths,
                                                         const CGDIBrush* brush, const CGDIPen* pen,
                                                         const CGDIFont* font, bool ansi) {
    if (!font)
        return;
    for (const T2DArrayPoint& bar : GetTextBars({origin, text, &glyphs, widths, {}, ansi}, *font))
        DrawPolygon(bar, brush, pen);
}

bool BitmapRenderTarget::CheckNeedToOutputTextAsVector(const CGDIBrush* brush, const CGDIPen* pen) const {
    if (IsDrawTextAsVector() || !directWriteEnabled || (pen && !pen->IsNone()) ||
        (brush && brush->HasEdge()) || HasDistortions())
        return true;
    const T2DLtGeneral::Polar parts = GetCurrentTransform().PolarDecompose();
    return !parts.flip.IsIdentity() || !parts.turn2.IsIdentity();
}

void BitmapRenderTarget::DrawTextShape(const TextRun& run, const CGDIBrush* brush, const CGDIPen* pen,
                                       const CGDIFont& font, bool asRun) {
    const AtScopeEnd ended([&, outer = std::exchange(drawsText, true)] { drawsText = outer; });
    if (const CString lost = DescribeMissingText(run, font); !lost.empty())
        OutputWarning(lost, TovixFonts::IsMissing(font));
    const auto winding = UseWinding(*this);
    if (!EnlargedText::IsNeededFor(font))
        return OutputTextShape(run, brush, pen, font, asRun);
    const EnlargedText enlarged(run, font);
    const auto         largeBrush = brush ? enlarged.Enlarge(*brush) : nullptr;
    const auto         largePen   = pen ? enlarged.Enlarge(*pen) : nullptr;
    PushWorldTransform({}); // the space of a distortion, if it is the first one in it
    PushWorldTransform(enlarged.toPlace);
    const AtScopeEnd back([&] {
        PopWorldTransform();
        PopWorldTransform();
    });
    OutputTextShape(enlarged.GetRun(), largeBrush.get(), largePen.get(), enlarged.font, asRun);
}

// As one shape, or its translucent letters would be darker where they meet. Only a line goes round each.
void BitmapRenderTarget::OutputTextShape(const TextRun& run, const CGDIBrush* brush, const CGDIPen* pen,
                                         const CGDIFont& font, bool asRun) {
    if (DrawsPen(pen)) {
        const auto letters = GetTextCurves(run, font);
        if (!brush || !IsDrawFirstPen(pen))
            return DrawPolyPolyCurve(letters.get(), brush, pen);
        DrawPolyPolyCurve(letters.get(), nullptr, pen); // behind all, or it would cover the letter before
        return DrawPolyPolyCurve(letters.get(), brush, nullptr);
    }
    if (!brush)
        return;
    T2DLtGeneral toDevice = GetCurrentTransform();
    if (asRun) {
        const T2DDblPoint start = toDevice.ApplyTo(T2DDblPoint(run.origin));
        toDevice += T2DLtTranslate(std::floor(start.x + 0.5) - start.x, std::floor(start.y + 0.5) - start.y);
    }
    if (FillSmallText(run, *brush, font, toDevice))
        return;
    Scratch<T2DPolyPolygon> shape;
    RecentGlyphPolygons::OfThread().Append(run, font, GetDeviceCurveFlatness(nullptr), *shape);
    if (!shape->IsEmpty())
        FillPolygons(shape->points, shape->counts, brush, toDevice);
}

// False: it is another kind of text, or to be drawn in another way.
bool BitmapRenderTarget::FillSmallText(const TextRun& run, const CGDIBrush& brush, const CGDIFont& font,
                                       const T2DLtGeneral& toDevice) {
    if (HasSupressedBrush() || brush.IsNone() || brush.HasEdge() || HasDistortions() ||
        GetIntensityGamma() != 1)
        return false;
    const std::optional<TextCovers> text = RecentGlyphPolygons::OfThread().Render(
        run, font, GetDeviceCurveFlatness(nullptr), toDevice, effectiveClipRect);
    if (!text)
        return false;
    RenderTargetRasterizer& renderer = ResetRenderer(brush.GetBlendMode());
    if (const CRect area = Intersection(text->covers.rect, effectiveClipRect); !area.IsRectEmpty()) {
        SpanPaint paint = MakePaint(brush, area, text->box);
        AddBlendTexture(paint, GetViewTransform(), area);
        renderer.RenderCovers(paint, text->covers);
    }
    return true;
}

bool BitmapRenderTarget::OutputTinyTextAsBlocks(CPoint origin, const CString& text, const CWordArray&,
                                                const CDWordArray* widths, const CRect& box, CDC* dc,
                                                const T2DLtGeneral& toDevice, const CGDIFont* font) {
    constexpr double tallest = 3; // pixels
    if (!widths || !dc || !font || widths->size() < text.size() ||
        std::abs(font->lfHeight * toDevice.GetScale().GetX()) > tallest)
        return false;

    const auto     pale = [](BYTE channel) { return BYTE(channel + (255 - channel) * 75 / 100); };
    const COLORREF ink  = dc->GetTextColor();
    CBrush         brush(RGB(pale(RedOf(ink)), pale(GreenOf(ink)), pale(BlueOf(ink))));
    const int      saved = dc->SaveDC();
    dc->SelectObject(&brush);
    dc->SelectStockObject(NULL_PEN);

    int wordStart = origin.x, x = origin.x;
    for (size_t i = 0; i <= text.size(); ++i) {
        const bool wordEnds = i == text.size() || text[i] == u' ';
        if (wordEnds && x != wordStart) {
            T2DArrayPoint corners;
            toDevice.ApplyTo(&corners, CRect(wordStart, box.top, x, box.bottom));
            dc->Polygon(corners.data(), int(corners.size()));
        }
        if (i < text.size())
            x = SaturatedSum(x, int32_t((*widths)[i]));
        if (wordEnds)
            wordStart = x;
    }
    dc->RestoreDC(saved);
    return true;
}

DWORD BitmapRenderTarget::SumDWordArrayAlgorithm(const CDWordArray& values) {
    return std::accumulate(values.begin(), values.end(), DWORD(0));
}

} // namespace TovixGDI
