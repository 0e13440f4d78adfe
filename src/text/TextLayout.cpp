#include "src/text/TextLayout.h"

#include "platform/base/PerThread.h"
#include "platform/base/Resources.h"
#include "platform/base/Text.h"
#include "platform/base/TextIds.h"
#include "platform/fonts/EmbeddedFont.h"
#include "platform/fonts/ShapeText.h"
#include "platform/fonts/TextOutline.h"
#include "src/attributes/Modes.h"
#include "src/text/WordWrap.h"

#include <algorithm>
#include <cstring>

namespace TovixGDI {

namespace {

std::vector<TovixFonts::GlyphPlace> PlaceLetters(const TextRun& run, const CGDIFont& font,
                                                 const TovixFonts::FontSize& size) {
    return TovixFonts::ShapeText(size, run.ansi ? font.ThroughCodePage(run.text) : run.text,
                                 TovixFonts::AllOf(run.glyphs), TovixFonts::AllOf(run.advances));
}

// Finding the face of a text takes as long as drawing a letter, so each thread keeps those of its last fonts.
const TovixFonts::FontSize& FindSize(const LOGFONTW& font) {
    struct Known {
        LOGFONTW             font;
        TovixFonts::FontSize size;
    };
    constexpr size_t      mostKept   = 8;
    std::vector<Known>&   last       = PerThread<std::vector<Known>>();
    thread_local uint64_t embeddings = 0;
    if (const uint64_t now = TovixFonts::GetEmbeddings(); now != embeddings || last.size() > mostKept) {
        last.clear();
        embeddings = now;
    }
    for (const Known& known : last)
        if (std::memcmp(&known.font, &font, sizeof font) == 0)
            return known.size;
    return last.emplace_back(font, TovixFonts::FontSize(font)).size;
}

} // namespace

bool HasAllAdvances(const TextRun& run) {
    const auto glyphs = TovixFonts::AllOf(run.glyphs);
    return TovixFonts::AllOf(run.advances).size() >= (glyphs.empty() ? run.text.size() : glyphs.size());
}

CRect GetNominalBox(const TextRun& run, const CGDIFont& font) {
    if (TovixFonts::AllOf(run.advances).empty())
        return font.GetNominalBBox(run.text, run.glyphs, 0, run.ansi);
    CRect box = font.GetNominalBBox(run.text, run.ansi, run.advances);
    if (!HasAllAdvances(run))
        box.right = RoundHalfUp(TovixFonts::WidthOf(PlaceLetters(run, font, TovixFonts::FontSize(font))));
    return box;
}

CRect WidenToLetters(CRect box, const TextRun& run, const CGDIFont& font) {
    if (TovixFonts::AllOf(run.advances).empty())
        return box;
    box.NormalizeRect(); // advances may lead to the left
    const TovixFonts::FontSize size(font);
    for (const TovixFonts::GlyphPlace& place : PlaceLetters(run, font, size)) {
        box.left  = std::min(box.left, RoundHalfUp(place.x));
        box.right = std::max(box.right, RoundHalfUp(place.x + size.Advance(place.glyph)));
    }
    return box;
}

CPoint GetTextOrigin(CPoint point, const CRect& box, unsigned align, const CGDIFont& font) {
    T2DDblPoint start;
    if (align & TextAlign::Right)
        start.x -= box.right;
    if (align & TextAlign::Centre)
        start.x -= box.Width() / 2;
    if (align & TextAlign::Top)
        start.y -= box.top;
    if (align & TextAlign::Bottom)
        start.y -= box.bottom;
    if (align & TextAlign::Middle)
        start.y += box.Height() / 2 - double(box.bottom);
    if (font.lfEscapement != 0)
        start = T2DLtRotate(TovixFonts::TurnOf(font)).ApplyTo(start);
    return T2DDblPoint(point.x + start.x, point.y + start.y).Round();
}

T2DDblPoint GetTextOrigin(const EnlargedText& text, const CRect& box, unsigned align) {
    return text.toPlace.ApplyTo(T2DDblPoint(GetTextOrigin({}, box, align, text.font)));
}

CPoint GetAlignmentPoint(const CRect& box, unsigned align) {
    const CPoint centre = box.CenterPoint();
    return {align & TextAlign::Right    ? box.right
            : align & TextAlign::Centre ? centre.x
                                        : box.left,
            align & TextAlign::Bottom   ? box.bottom
            : align & TextAlign::Middle ? centre.y
                                        : box.top};
}

CRect GetTextBox(CPoint origin, const CRect& nominalBox, const CGDIFont& font) {
    CRect box = nominalBox;
    if (font.lfEscapement != 0)
        box = T2DLtRotate(TovixFonts::TurnOf(font)).ApplyToMaxRect(box);
    box.OffsetRect(origin.x, origin.y);
    return box;
}

CRect GetAlignedTextBox(CPoint point, const CRect& box, unsigned align, const CGDIFont& font) {
    return GetTextBox(GetTextOrigin(point, box, align, font), box, font);
}

CRect GetInkBox(const TextRun& run, const CGDIFont& font) {
    CRect     box   = WidenToLetters(GetNominalBox(run, font), run, font);
    const int reach = box.Height() / 4;
    box.InflateRect(reach, reach);
    box = GetTextBox(run.origin, box, font);
    box.UnionRect(box, run.rect);
    return box;
}

std::optional<TextLine> CutText(const CString& text, const CGDIFont& font, const CRect& box, unsigned align) {
    TextLine line{box.TopLeft(), font.ApplyEllipsis(text, box.Width())};
    if (line.text.empty())
        return std::nullopt;
    if (align & TextAlign::CentreCutText)
        line.at.Offset(box.Width() / 2 - font.GetNominalBBox(line.text).Width() / 2, 0);
    return line;
}

std::vector<TextLine> WrapText(const CString& text, const CGDIFont& font, const CRect& box) {
    CStringArray     texts;
    std::vector<int> widths;
    WordWrapText(text, &font, texts, widths, box);

    std::vector<TextLine> lines;
    CPoint                at = box.TopLeft();
    for (const CString& line : texts) {
        lines.push_back({at, line});
        at.Offset(0, font.GetNominalBBox(line).Height());
    }
    return lines;
}

std::vector<TextLine> LayOutInBox(const CString& text, const CGDIFont& font, const CRect& box,
                                  unsigned align) {
    if (align & TextAlign::WordWrap && !(align & TextAlign::Ellipsis))
        return WrapText(text, font, box);
    const CPoint at = GetAlignmentPoint(box, align);
    if (!(align & TextAlign::Ellipsis))
        return {{at, text}};
    const std::optional<TextLine> line = CutText(text, font, box, align);
    if (!line)
        return {};
    return {{{align & TextAlign::CentreCutText ? line->at.x : at.x, at.y}, line->text}};
}

CString DescribeMissingText(const TextRun& run, const CGDIFont& font) {
    if (TovixFonts::IsMissing(font))
        return LoadLocalisedString(TextId::NoFont);
    if (!TovixFonts::AllOf(run.glyphs).empty())
        return {};
    const TovixFonts::FontSize& size   = FindSize(font);
    char32_t                    letter = TovixFonts::FindMissing(size, run.text);
    if (letter != 0 && run.ansi)
        letter = TovixFonts::FindMissing(size, font.ThroughCodePage(run.text));
    if (letter == 0)
        return {};
    const TovixFonts::FontFace::Ptr face = size.face; // the host's log may draw text
    TovixFonts::TellOfMissing(*face, letter);
    return Format(LoadLocalisedString(TextId::LettersMissing), face->fullName);
}

std::vector<T2DArrayPoint> GetTextBars(const TextRun& run, const CGDIFont& font) {
    if (!font.lfUnderline && !font.lfStrikeOut)
        return {};
    OUTLINETEXTMETRICW metrics;
    if (!font.GetOutlineTextMetricsW(metrics))
        return {};
    const int          width = GetNominalBox(run, font).Width();
    const T2DLtGeneral alongBaseline =
        T2DLtRotate(TovixFonts::TurnOf(font)) + T2DLtTranslate(run.origin.x, run.origin.y);
    std::vector<T2DArrayPoint> bars;
    const auto                 addBar = [&](int position, int thickness) {
        CRect bar(CPoint() - CSize(0, position), CSize(width, thickness));
        bar.NormalizeRect();
        bars.emplace_back(bar, true).Transform(alongBaseline);
    };
    if (font.lfUnderline)
        addBar(metrics.otmsUnderscorePosition, metrics.otmsUnderscoreSize);
    if (font.lfStrikeOut)
        addBar(metrics.otmsStrikeoutPosition, metrics.otmsStrikeoutSize);
    return bars;
}

Kernel::CPtr<T2DPolyPolyCurve> GetTextCurves(const TextRun& run, const CGDIFont& font,
                                             const T2DLtGeneral* after) {
    const auto curves = Kernel::MakePtr<T2DPolyPolyCurve>();
    T2DOutlineTextScaled(font).GetOutlineApp(curves.get(), run.origin,
                                             run.ansi ? font.ThroughCodePage(run.text) : run.text, run.glyphs,
                                             run.advances, after, run.ansi);
    for (T2DArrayPoint& bar : GetTextBars(run, font)) {
        if (after)
            bar.Transform(*after);
        curves->Add(Kernel::MakePtr<T2DPolyCurve>());
        curves->curves.back()->AddCurves(bar, nullptr);
    }
    return curves;
}

T2DPolyCurve GetTextCurve(const TextRun& run, const CGDIFont& font) {
    const auto   pieces = GetTextCurves(run, font);
    T2DPolyCurve whole;
    for (const auto& piece : pieces->curves)
        std::ranges::move(piece->curves, std::back_inserter(whole.curves));
    return whole;
}

} // namespace TovixGDI
