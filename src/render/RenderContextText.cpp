// Placing text, and drawing it as outlines
#include "platform/base/Numbers.h"
#include "platform/fonts/TextOutline.h"
#include "src/render/GlyphPolygons.h"
#include "src/render/RenderContext.h"
#include "src/render/Scratch.h"
#include "src/render/Sessions.h"
#include "src/render/WordWrap.h"

#include <algorithm>
#include <cmath>

namespace TovixGDI {
namespace {

constexpr size_t fontsKept = 16;

CRect Moved(CRect box, CPoint by) {
    box.OffsetRect(by.x, by.y);
    return box;
}

bool OnlyMoves(const T2DLtGeneral& transform) {
    constexpr double noise = 1e-9;
    return std::abs(transform.m11 - 1) < noise && std::abs(transform.m22 - 1) < noise &&
           std::abs(transform.m12) < noise && std::abs(transform.m21) < noise;
}

// Does it matter not, whether shapes that overlap are painted one by one or together?
bool CoversPlainly(const CGDIBrush& brush) {
    return brush.GetFill()->IsSolid() && !brush.IsTransparent() && !brush.GetFill()->HasAlphaChannel() &&
           brush.GetBlendMode() == Fill::Normal;
}

template <class Element>
std::span<const Element> SpanOf(const std::vector<Element>* array) {
    return array ? std::span(*array) : std::span<const Element>();
}

class WindingSession : Session {
public:
    explicit WindingSession(CRenderContext& context)
        : context(context), previous(context.SetPolyFillMode(WINDING)) {}
    ~WindingSession() { context.SetPolyFillMode(previous); }

private:
    CRenderContext& context;
    int             previous;
};

} // namespace

CPoint CRenderContext::GetOffsetForAlignment(CPoint point, const CRect& box, unsigned align) {
    int64_t x = point.x, y = point.y;
    if (align & TextAlign::Right)
        x -= box.right;
    if (align & TextAlign::Centre)
        x -= box.Width() / 2;
    if (align & TextAlign::Top)
        y -= box.top;
    if (align & TextAlign::Bottom)
        y -= box.bottom;
    if (align & TextAlign::Middle)
        y += int64_t(box.Height() / 2) - box.bottom;
    return CPoint(Clamp<int>(x), Clamp<int>(y));
}

// Measuring takes longer than laying out flattened glyphs, which have no use for the box.
bool CRenderContext::NeedsNominalBox(const CString& text, const CWordArray* glyphs, unsigned align) const {
    using namespace TextAlign;
    return align & (Right | Centre | Top | Bottom | Middle) || !WantsFlatText() ||
           !NeedVectorText(text, glyphs);
}

void CRenderContext::TextOutW(CPoint point, const CString& text, unsigned align, bool ansi) {
    if (text.empty())
        return;
    DrawAsObject([&] {
        const CRect  box    = NeedsNominalBox(text, nullptr, align)
                                  ? CurrentFont()->GetNominalBBox(text, nullptr, 0, ansi)
                                  : CRect();
        const CPoint origin = GetOffsetForAlignment(point, box, align);
        PreProcessTextOut(origin, text, nullptr, nullptr, Moved(box, origin), ansi);
    });
}

void CRenderContext::TextOutW(CPoint point, const CString& text, const CDWordArray& advances,
                              const CRect* clip, unsigned align, bool ansi) {
    TextOutW(point, text, nullptr, advances, clip, align, ansi);
}

void CRenderContext::TextOutW(CPoint point, const CString& text, const CWordArray* glyphs,
                              const CDWordArray& advances, const CRect* clip, unsigned align, bool ansi) {
    if (text.empty() && SpanOf(glyphs).empty())
        return;
    DrawAsObject([&] {
        const CDWordArray* given = advances.empty() ? nullptr : &advances;
        if (clip && align & (TextAlign::Baseline | TextAlign::Left)) {
            PreProcessTextOut(point, text, glyphs, given, *clip, ansi);
            return;
        }
        CRect box = NeedsNominalBox(text, glyphs, align)
                        ? CurrentFont()->GetNominalBBox(text, glyphs, 0, ansi)
                        : CRect();
        box.right = std::max(box.right, SumOfAdvances(advances));

        const CPoint origin = GetOffsetForAlignment(point, box, align);
        PreProcessTextOut(origin, text, glyphs, given, clip ? *clip : Moved(box, origin), ansi);
    });
}

void CRenderContext::TextOutW(const CRect& rect, const CString& text, unsigned align, bool ansi) {
    if (text.empty())
        return;
    DrawAsObject([&] {
        if (align & TextAlign::Ellipsis)
            TextOutCut(rect, text, align);
        else if (align & TextAlign::WordWrap)
            TextOutWrapped(rect, text, align, ansi);
        else
            TextOutW(rect.TopLeft(), text, align, ansi);
    });
}

// Room for the dots is always left, and then three more characters give way to them.
void CRenderContext::TextOutCut(const CRect& rect, const CString& text, unsigned align) {
    const CString   dots = u"...";
    const CGDIFont& font = *CurrentFont();

    int64_t room    = int64_t(rect.Width()) - font.GetNominalBBox(dots).Width();
    size_t  fitting = 0;
    while (fitting < text.size() && (room -= font.GetCharWidth(text[fitting])) >= 0)
        ++fitting;
    if (fitting <= dots.size() && text.size() > dots.size())
        return;

    CString shown = text;
    if (fitting < text.size())
        shown = LeftOf(text, std::max(fitting, dots.size()) - dots.size()) + dots;

    CPoint at = rect.TopLeft();
    if (align & TextAlign::CentreCutText)
        at.Offset(rect.Width() / 2 - font.GetNominalBBox(shown).Width() / 2, 0);
    TextOutW(at, shown, align, font.ThroughCodePage(shown) == shown);
}

void CRenderContext::TextOutWrapped(const CRect& rect, const CString& text, unsigned align, bool ansi) {
    CStringArray     lines;
    std::vector<int> widths;
    WordWrapText(text, CurrentFont(), lines, widths, rect);

    CPoint at = rect.TopLeft();
    for (const CString& line : lines) {
        TextOutW(at, line, align & ~TextAlign::WordWrap, ansi);
        at.Offset(0, CurrentFont()->GetNominalBBox(line).Height());
    }
}

// ---- Measuring

CRect CRenderContext::TextOutBBox(CPoint point, const CString& text, const CDWordArray& advances,
                                  unsigned align, bool ansi) const {
    const CRect box = CurrentFont()->GetNominalBBox(text, ansi, &advances);
    return Moved(box, GetOffsetForAlignment(point, box, align));
}

CRect CRenderContext::TextOutBBox(CPoint point, int wrapWidth, const CString& text, unsigned align,
                                  bool ansi) const {
    const CRect box = CurrentFont()->GetNominalBBox(text, nullptr, wrapWidth, ansi);
    return Moved(box, GetOffsetForAlignment(point, box, align));
}

CRect CRenderContext::TextOutBBox(CPoint point, const CString& text, unsigned align, bool ansi) const {
    return TextOutBBox(point, -1, text, align, ansi);
}

CSize CRenderContext::GetTextExtent(const CString& text) const {
    return GetStacks().fonts.CanPop() && IsDeviceDCAttached() ? CurrentFont()->GetTextExtent(text) : CSize();
}

bool CRenderContext::GetTextMetricsW(TEXTMETRICW& metrics) const {
    metrics = {};
    if (!GetStacks().fonts.CanPop() || !IsDeviceDCAttached())
        return false;
    CurrentFont()->GetTextMetricsW(metrics);
    return true;
}

// ---- Outlines

bool CRenderContext::NeedVectorText(const CString&, const CWordArray*) const {
    const CFill* fill = CurrentBrush()->GetFill();
    return flags & RC_Flags::VectorText || !OnlyMoves(GetCurrentTransform()) || IsValidPen() ||
           !fill->IsSolid() || fill->HasAlphaChannel() || GetTopMesh() ||
           (GetDevice() && GetDevice()->HasFeatheredClipArea()) || GetStacks().paperTextures.Top().fill ||
           !std::ranges::all_of(GetStacks().edges, &CGDIPen::IsNone);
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
    const Uncounted      parts(*this);
    const WindingSession winding(*this);
    const CGDIFont&      font      = *CurrentFont();
    const CString        converted = ansi ? font.ThroughCodePage(text) : CString();
    const CString&       shown     = ansi ? converted : text;

    if (WantsFlatText() && !IsValidPen() && !IsValidEdge()) {
        FillFlatText(origin, shown, glyphs, advances);
    } else {
        T2DPolyPolyCurve outline;
        T2DOutlineTextScaled(font).GetOutlineApp(&outline, origin, shown, glyphs, advances, nullptr, ansi);
        DrawOutline(outline);
    }
    if (font.lfUnderline || font.lfStrikeOut)
        DrawTextUnderlineAndStrikeout(origin, text, advances, ansi);
}

GlyphPolygons& CRenderContext::GetGlyphPolygons() {
    const CGDIFont& font     = *CurrentFont();
    const double    flatness = GetDeviceCurveFlatness();

    auto found =
        std::ranges::find_if(recentFonts, [&](const auto& kept) { return kept->IsFor(font, flatness); });
    if (found == recentFonts.end()) {
        if (recentFonts.size() == fontsKept)
            recentFonts.pop_back();
        found = recentFonts.insert(recentFonts.end(), std::make_unique<GlyphPolygons>(font, flatness));
    }
    std::rotate(recentFonts.begin(), found, found + 1);
    return *recentFonts.front();
}

void CRenderContext::FillFlatText(CPoint origin, const CString& text, const CWordArray* glyphs,
                                  const CDWordArray* advances) {
    GlyphPolygons& font     = GetGlyphPolygons();
    const bool     together = CoversPlainly(*CurrentBrush()) && !IsMeshApplied();

    Scratch<T2DPolyPolygon> shape;
    const auto              fillShape = [&] {
        if (!shape->IsEmpty())
            PolyPolygon(*shape);
        shape->RemoveAll();
    };
    for (const fonts::GlyphPlace& place :
         fonts::ShapeText(font.GetSize(), text, SpanOf(glyphs), SpanOf(advances))) {
        font.Append(place, origin, *shape);
        if (!together)
            fillShape();
    }
    fillShape();
}

void CRenderContext::DrawTextUnderlineAndStrikeout(CPoint origin, const CString& text,
                                                   const CDWordArray* advances, bool ansi) {
    const CGDIFont&    font = *CurrentFont();
    OUTLINETEXTMETRICW metrics;
    if (!font.GetOutlineTextMetricsW(metrics))
        return;
    const int width = advances ? SumOfAdvances(*advances) : font.GetTextExtent(text, ansi).cx;

    const T2DLtGeneral alongBaseline =
        T2DLtRotate(fonts::FontSize(font).turn) + T2DLtTranslate(origin.x, origin.y);
    const auto drawBar = [&](int position, int thickness) {
        T2DArrayPoint bar(CRect(CPoint() - CSize(0, position), CSize(width, thickness)), true);
        bar.Transform(alongBaseline);
        Polygon(bar);
    };
    if (font.lfUnderline)
        drawBar(metrics.otmsUnderscorePosition, metrics.otmsUnderscoreSize);
    if (font.lfStrikeOut)
        drawBar(metrics.otmsStrikeoutPosition, metrics.otmsStrikeoutSize);
}

} // namespace TovixGDI
