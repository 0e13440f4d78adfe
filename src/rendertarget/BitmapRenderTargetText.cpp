// Text, as outlines and as glyph runs
#include "platform/fonts/TextOutline.h"
#include "platform/gdi/DeviceContext.h"
#include "src/attributes/Brush.h"
#include "src/attributes/Modes.h"
#include "src/attributes/Pen.h"
#include "src/colour/Colour.h"
#include "src/rendertarget/BitmapRenderTarget.h"
#include "src/rendertarget/Replaced.h"
#include "src/text/Font.h"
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

// Glyphs and widths belong to the whole text, so they do not go with a part of it.
void BitmapRenderTarget::DrawTextBBox(const CRect& box, const CString& text, const CWordArray& glyphs,
                                      const CGDIBrush* brush, const CGDIPen* pen, const CGDIFont* font,
                                      const CDWordArray* widths, unsigned flags, bool ansi) {
    if (!font)
        return;
    const auto drawLine = [&](const TextLine& line) {
        DrawTextPos(line.at, line.text, line.text == text ? glyphs : CWordArray(), brush, pen, font, nullptr,
                    flags & ~TextAlign::WordWrap, ansi);
    };
    if (flags & TextAlign::Ellipsis) {
        if (std::optional<TextLine> line = CutText(text, *font, box, flags)) {
            if (!(flags & TextAlign::CentreCutText))
                line->at = GetAlignmentPoint(box, flags);
            drawLine(*line);
        }
    } else if (flags & TextAlign::WordWrap) {
        std::ranges::for_each(WrapText(text, *font, box), drawLine);
    } else {
        DrawTextPos(GetAlignmentPoint(box, flags), text, glyphs, brush, pen, font, widths, flags, ansi);
    }
}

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
        origin = GetTextOrigin(origin, font->GetNominalBBox(text, ansi, widths), flags);
    if (CheckNeedToOutputTextAsVector(brush, pen))
        return OutputTextAsVector(origin, text, glyphs, widths, {}, brush, pen, font, ansi);

    if (brush && (!widths || SumDWordArrayAlgorithm(*widths) != 0)) {
        // The text holds over glyph numbers, and those count as far as they have widths.
        const size_t count   = !text.empty() ? 0
                               : widths      ? std::min(glyphs.size(), widths->size())
                                             : glyphs.size();
        const auto   winding = UseWinding(*this);
        FillGlyphs(origin, ansi ? font->ThroughCodePage(text) : text,
                   {glyphs.begin(), glyphs.begin() + count}, widths, *brush, *font, true);
    }
    OutputTextUnderlineAndStrikeout(origin, text, glyphs, widths, brush, pen, font, ansi);
}

void BitmapRenderTarget::OutputTextAsVector(CPoint origin, const CString& text, const CWordArray& glyphs,
                                            const CDWordArray* widths, const CRect&, const CGDIBrush* brush,
                                            const CGDIPen* pen, const CGDIFont* font, bool ansi) {
    if (!font)
        return;
    const auto    winding = UseWinding(*this);
    const CString shown   = ansi ? font->ThroughCodePage(text) : text;
    if (DrawsPen(pen)) {
        T2DPolyPolyCurve outline;
        T2DOutlineTextScaled(*font).GetOutlineApp(&outline, origin, shown, &glyphs, widths, nullptr, ansi);
        DrawPolyPolyCurve(&outline, brush, pen);
    } else if (brush) {
        FillGlyphs(origin, shown, glyphs, widths, *brush, *font, false);
    }
    OutputTextUnderlineAndStrikeout(origin, text, glyphs, widths, brush, pen, font, ansi);
}

void BitmapRenderTarget::OutputTextUnderlineAndStrikeout(CPoint origin, const CString&         text,
                                                         const CWordArray&, const CDWordArray* widths,
                                                         const CGDIBrush* brush, const CGDIPen* pen,
                                                         const CGDIFont* font, bool ansi) {
    if (!font)
        return;
    for (const T2DArrayPoint& bar : GetTextBars(origin, text, *font, widths, ansi))
        DrawPolygon(bar, brush, pen);
}

bool BitmapRenderTarget::CheckNeedToOutputTextAsVector(const CGDIBrush* brush, const CGDIPen* pen) const {
    if (IsDrawTextAsVector() || !directWriteEnabled || (pen && !pen->IsNone()) ||
        (brush && brush->HasEdge()) || HasDistortions())
        return true;
    const T2DLtGeneral::Polar parts = GetCurrentTransform().PolarDecompose();
    return !parts.flip.IsIdentity() || !parts.turn2.IsIdentity();
}

void BitmapRenderTarget::FillGlyphs(CPoint origin, const CString& text, const CWordArray& glyphs,
                                    const CDWordArray* widths, const CGDIBrush& brush, const CGDIFont& font,
                                    bool asRun) {
    if (!recentFonts)
        recentFonts = std::make_unique<RecentGlyphPolygons>();
    const T2DDblPoint    start = GetCurrentTransform().ApplyTo(T2DDblPoint(origin));
    const T2DLtTranslate ontoPixel(std::floor(start.x + 0.5) - start.x, std::floor(start.y + 0.5) - start.y);
    const bool together = asRun || (brush.CoversPlainly() && !HasDistortions() && !InBlendTexture());
    recentFonts->Get(font, GetDeviceCurveFlatness(nullptr))
        .ForEachShape(origin, text, &glyphs, widths, together, [&](const T2DPolyPolygon& shape) {
            if (asRun)
                FillPolygons(shape.points, shape.counts, &brush, GetCurrentTransform() + ontoPixel);
            else
                DrawPolyPolygon(shape.points, shape.counts, true, &brush, nullptr);
        });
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
