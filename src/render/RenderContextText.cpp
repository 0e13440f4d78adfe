// Placing text, and drawing it as outlines
#include "platform/geometry/Scratch.h"
#include "src/render/DrawingSessions.h"
#include "src/text/EnlargedText.h"
#include "src/text/GlyphPolygons.h"
#include "src/text/TextLayout.h"

#include <algorithm>
#include <cmath>

namespace TovixGDI {
namespace {

// Ignores the translation: a shift by 50 passes, while a scale of 2 or a quarter turn fails. The
// tolerance absorbs the rounding left by multiplied transforms.
bool OnlyMoves(const T2DLtGeneral& transform) {
    constexpr double noise = 1e-9;
    return std::abs(transform.m11 - 1) < noise && std::abs(transform.m22 - 1) < noise &&
           std::abs(transform.m12) < noise && std::abs(transform.m21) < noise;
}

CRect GetEm(CPoint origin, const CGDIFont& font) {
    // Widened before abs, because the lowest int has no positive counterpart; Clamp brings the
    // result back into range.
    const int height = Clamp<int>(std::abs(int64_t(font.lfHeight)));
    return {origin, CSize(height, height)};
}

// The alignments whose start depends on the size of the text, so that it has to be measured first.
constexpr unsigned measuredAlignments =
    TextAlign::Right | TextAlign::Centre | TextAlign::Top | TextAlign::Bottom | TextAlign::Middle;

// From a whole origin to where text that is aligned to the run's really starts
T2DLtTranslate GetRestOfAlignment(CPoint origin, const TextRun& run, unsigned align, const CGDIFont& font) {
    // Measured on the enlarged run, where the start keeps its fraction: a true start of 10.4
    // against an origin of 10 leaves 0.4 to move by.
    const EnlargedText large(run, font);
    const T2DDblPoint  start = GetTextOrigin(large, GetNominalBox(large.GetRun(), large.font), align);
    return {start.x - origin.x, start.y - origin.y};
}

} // namespace

CPoint CRenderContext::GetOffsetForAlignment(CPoint point, const CRect& box, unsigned align) const {
    return GetTextOrigin(point, box, align, *CurrentFont());
}

// By a generous box, whatever the alignment: no glyph reaches three font heights from its baseline.
bool CRenderContext::IsTextOutOfSight(CPoint point, size_t length, const CDWordArray* advances) const {
    const CGDIFont& font = *CurrentFont();
    // The box below is upright and knows only the font's size, so turned text, and text with a
    // line or edge that may reach further, counts as visible.
    if (font.lfHeight == 0 || font.lfEscapement != 0 || IsValidPen() || IsValidEdge())
        return false;
    const std::optional<CRect> sight = GetAreaInSight();
    if (!sight)
        return false;
    const double height = 3 * std::abs(double(font.lfHeight));
    // Four letters are added as a margin. With lfHeight -100, lfWidth 0 and 10 letters, height is
    // 300 and width 300 * 14 = 4200.
    double       width  = std::max(height, 6 * std::abs(double(font.lfWidth))) * (double(length) + 4);
    if (advances)
        for (const DWORD advance : *advances)
            width += std::abs(double(int32_t(advance)));
    // The width counts to both sides of the point, since the alignment is not known here. In
    // doubles, the sums cannot overflow as ints would.
    return point.y + height < sight->top || point.y - height > sight->bottom ||
           point.x + width < sight->left || point.x - width > sight->right;
}

// Measuring takes longer than laying out flattened glyphs, which have no use for the box.
bool CRenderContext::NeedsNominalBox(const CString& text, const CWordArray* glyphs, unsigned align) const {
    // The box can be left out only if no alignment needs it and the text goes to
    // ProcessVectorTextOut, which ignores its rectangle.
    return align & measuredAlignments || !WantsFlatText() || !NeedVectorText(text, glyphs);
}

void CRenderContext::TextOutW(CPoint point, const CString& text, unsigned align, bool ansi) {
    TextOutW(point, text, nullptr, {}, nullptr, align, ansi);
}

void CRenderContext::TextOutW(CPoint point, const CString& text, const CDWordArray& advances,
                              const CRect* box, unsigned align, bool ansi) {
    TextOutW(point, text, nullptr, advances, box, align, ansi);
}

void CRenderContext::TextOutW(CPoint point, const CString& text, const CWordArray* glyphs,
                              const CDWordArray& advances, const CRect* box, unsigned align, bool ansi) {
    // Glyphs alone are enough to draw, so an empty text ends the call only when there are no
    // glyphs either.
    if (text.empty() && TovixFonts::AllOf(glyphs).empty())
        return;
    DrawAsObject([&] {
        const CDWordArray* given = advances.empty() ? nullptr : &advances;
        // Tested before the warning and the measuring, so text out of sight costs neither. The
        // longer of text and glyphs keeps the estimate generous.
        if (IsTextOutOfSight(point, std::max(text.size(), TovixFonts::AllOf(glyphs).size()), given))
            return;
        const TextRun run{point, text, glyphs, given, {}, ansi};
        if (const CString lost = DescribeMissingText(run, *CurrentFont()); !lost.empty() && GetDevice())
            GetDevice()->OutputWarning(lost);
        // With the caller's box and one of these flags, the point already is the origin, and
        // nothing is measured.
        if (box && align & (TextAlign::Baseline | TextAlign::Left)) {
            PreProcessTextOut(point, text, glyphs, given, *box, ansi);
            return;
        }
        const CGDIFont&             font     = *CurrentFont();
        const bool                  measured = NeedsNominalBox(text, glyphs, align);
        const CRect                 nominal  = measured ? GetNominalBox(run, font) : CRect();
        const CPoint                origin   = GetOffsetForAlignment(point, nominal, align);
        // Declared outside the condition because the shift must last until PreProcessTextOut has
        // drawn. It makes up for the fraction that a whole origin loses where the em is coarse.
        std::optional<UnitsSession> between;
        if (align & measuredAlignments && IsCoarse(GetEm(origin, font)))
            between.emplace(this, GetRestOfAlignment(origin, run, align, font));
        // The caller's box wins over the measured one; it stays empty only where NeedsNominalBox
        // found no use for it.
        const CRect covered = box        ? *box
                              : measured ? GetTextBox(origin, WidenToLetters(nominal, run, font), font)
                                         : CRect();
        PreProcessTextOut(origin, text, glyphs, given, covered, ansi);
    });
}

void CRenderContext::TextOutW(const CRect& rect, const CString& text, unsigned align, bool ansi) {
    if (text.empty())
        return;
    DrawAsObject([&] {
        const CGDIFont& font = *CurrentFont();
        if (align & TextAlign::Ellipsis) {
            // The cut line may differ from the text, so the caller's ansi does not hold for it: it
            // is set only if the line passes through the font's code page unchanged. Without a
            // line, nothing is drawn.
            if (const std::optional<TextLine> line = CutText(text, font, rect, align))
                TextOutW(line->at, line->text, align, font.ThroughCodePage(line->text) == line->text);
        } else if (align & TextAlign::WordWrap) {
            // Each line comes with its own position, so the wrap flag has done its work and is
            // taken out.
            for (const TextLine& line : WrapText(text, font, rect))
                TextOutW(line.at, line.text, align & ~TextAlign::WordWrap, ansi);
        } else {
            // Aligned about the top left corner; the width and height of the rectangle play no
            // part.
            TextOutW(rect.TopLeft(), text, align, ansi);
        }
    });
}

// ---- Measuring

CRect CRenderContext::TextOutBBox(CPoint point, const CString& text, const CDWordArray& advances,
                                  unsigned align, bool ansi) const {
    return GetAlignedTextBox(point,
                             GetNominalBox({point, text, nullptr, &advances, {}, ansi}, *CurrentFont()),
                             align, *CurrentFont());
}

CRect CRenderContext::TextOutBBox(CPoint point, int wrapWidth, const CString& text, unsigned align,
                                  bool ansi) const {
    return GetAlignedTextBox(point, CurrentFont()->GetNominalBBox(text, nullptr, wrapWidth, ansi), align,
                             *CurrentFont());
}

CRect CRenderContext::TextOutBBox(CPoint point, const CString& text, unsigned align, bool ansi) const {
    return TextOutBBox(point, -1, text, align, ansi);
}

CSize CRenderContext::GetTextExtent(const CString& text) const {
    // Without a pushed font or an attached device context there is nothing to measure with, and
    // the size is zero.
    return GetStacks().fonts.CanPop() && IsDeviceDCAttached() ? CurrentFont()->GetTextExtent(text) : CSize();
}

bool CRenderContext::GetTextMetricsW(TEXTMETRICW& metrics) const {
    // Cleared first, so that a caller who ignores a false answer reads zeros.
    metrics = {};
    if (!GetStacks().fonts.CanPop() || !IsDeviceDCAttached())
        return false;
    CurrentFont()->GetTextMetricsW(metrics);
    return true;
}

// ---- Outlines

bool CRenderContext::IsTextPlain() const {
    // Plain means one opaque colour with no line, texture, mesh or feathered clip. Every edge on
    // the stack has to be none, not just the top one. The brush must have a fill, which is used
    // unchecked.
    const CFill* fill = CurrentBrush()->GetFill();
    return !(flags & RC_Flags::VectorText) && !IsValidPen() && fill->IsSolid() && !fill->HasAlphaChannel() &&
           !GetTopMesh() && !(GetDevice() && GetDevice()->HasFeatheredClipArea()) &&
           !GetStacks().paperTextures.Top().fill && std::ranges::all_of(GetStacks().edges, &CGDIPen::IsNone);
}

bool CRenderContext::NeedVectorText(const CString&, const CWordArray*) const {
    // Escapement counts tenths of a degree, so 3600 is a full turn and leaves 0, while 900 leaves
    // 900 and needs outlines.
    const bool turned = CurrentFont()->lfEscapement % 3600 != 0; // device text turns only with the transform
    return turned || !OnlyMoves(GetCurrentTransform()) || !IsTextPlain();
}

void CRenderContext::PreProcessTextOut(CPoint origin, const CString& text, const CWordArray* glyphs,
                                       const CDWordArray* advances, const CRect& rect, bool ansi) {
    if (NeedVectorText(text, glyphs))
        ProcessVectorTextOut(origin, text, glyphs, advances, rect, ansi);
    else
        ProcessTextOut(origin, text, glyphs, advances, rect, ansi);
}

void CRenderContext::ProcessVectorTextOut(CPoint origin, const CString& text, const CWordArray* glyphs,
                                          const CDWordArray* advances, const CRect&, bool ansi) {
    const Uncounted       parts(*this);
    // Under the winding rule, contours of a letter that overlap in the same direction stay filled;
    // the alternate rule would leave holes there.
    const FillModeSession winding(*this, WINDING);
    InFineUnits({origin, text, glyphs, advances, {}, ansi}, [&](const TextRun& run) { DrawTextShape(run); });
}

void CRenderContext::InFineUnits(const TextRun& run, const std::function<void(const TextRun&)>& draw) {
    if (!EnlargedText::IsNeededFor(*CurrentFont()))
        return draw(run);
    // Declared before both sessions and so destroyed after them, as the font session is given its
    // font. The font and the units have to change together, or the enlarged run would come out at
    // the wrong size.
    const EnlargedText enlarged(run, *CurrentFont());
    const CFontSession font(this, enlarged.font);
    const UnitsSession units(this, enlarged.toPlace);
    draw(enlarged.GetRun());
}

// As one shape, or its translucent letters would be darker where they meet. Only a line goes round each.
void CRenderContext::DrawTextShape(const TextRun& run) {
    const CGDIFont& font = *CurrentFont();
    if (IsValidPen() || IsValidEdge()) {
        const auto letters = GetTextCurves(run, font);
        // One pass will do if the line goes on top, if there is nothing to fill, or if the outline
        // is flattened in one. Otherwise all lines are drawn first and all fills after them.
        if (!IsDrawFirstPen() || !IsValidBrush() || IsFlattenedInOne())
            return DrawOutline(*letters);
        { // behind all letters, or it would cover the one before
            const CBrushSession onlyLine(this, *CGDIBrush::GetNull());
            DrawOutline(*letters);
        }
        // The block above has ended, so the real brush is back for the fills.
        const CPenSession onlyFill(this, *CGDIPen::GetNull());
        DrawOutline(*letters);
    } else if (WantsFlatText()) {
        // True means that the text is already drawn; otherwise it goes on as polygons, flattened
        // as finely as the device needs.
        if (FillSmallText(run))
            return;
        Scratch<T2DPolyPolygon> shape;
        RecentGlyphPolygons::OfThread().Append(run, font, GetDeviceCurveFlatness(), *shape);
        if (!shape->IsEmpty())
            PolyPolygon(*shape);
    } else if (const T2DPolyCurve shape = GetTextCurve(run, font); !shape.IsEmpty()) {
        PolyCurve(shape);
    }
}

void CRenderContext::DrawTextUnderlineAndStrikeout(CPoint origin, const CString& text,
                                                   const CDWordArray* advances, bool ansi) {
    // The bars are filled as ordinary polygons, so they take the current brush and pen as other
    // shapes do.
    for (const T2DArrayPoint& bar : GetTextBars({origin, text, nullptr, advances, {}, ansi}, *CurrentFont()))
        Polygon(bar);
}

} // namespace TovixGDI
