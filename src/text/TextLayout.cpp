#include "src/text/TextLayout.h"

#include "src/attributes/Modes.h"
#include "src/text/Font.h"
#include "src/text/WordWrap.h"

namespace TovixGDI {

CPoint GetTextOrigin(CPoint point, const CRect& box, unsigned align) {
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

CPoint GetAlignmentPoint(const CRect& box, unsigned align) {
    const CPoint centre = box.CenterPoint();
    return {align & TextAlign::Right    ? box.right
            : align & TextAlign::Centre ? centre.x
                                        : box.left,
            align & TextAlign::Bottom   ? box.bottom
            : align & TextAlign::Middle ? centre.y
                                        : box.top};
}

CRect GetAlignedTextBox(CPoint point, const CString& text, const CGDIFont& font, unsigned align,
                        int wrapWidth, bool ansi) {
    CRect        box    = font.GetNominalBBox(text, nullptr, wrapWidth, ansi);
    const CPoint origin = GetTextOrigin(point, box, align);
    box.OffsetRect(origin.x, origin.y);
    return box;
}

// Room for the dots is always left, and then three more characters give way to them.
std::optional<TextLine> CutText(const CString& text, const CGDIFont& font, const CRect& box, unsigned align) {
    const CString dots = u"...";

    int64_t room    = int64_t(box.Width()) - font.GetNominalBBox(dots).Width();
    size_t  fitting = 0;
    while (fitting < text.size() && (room -= font.GetCharWidth(text[fitting])) >= 0)
        ++fitting;
    if (fitting <= dots.size() && text.size() > dots.size())
        return std::nullopt;

    TextLine line{box.TopLeft(), text};
    if (fitting < text.size())
        line.text = LeftOf(text, std::max(fitting, dots.size()) - dots.size()) + dots;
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

std::vector<T2DArrayPoint> GetTextBars(CPoint origin, const CString& text, const CGDIFont& font,
                                       const CDWordArray* advances, bool ansi) {
    if (!font.lfUnderline && !font.lfStrikeOut)
        return {};
    OUTLINETEXTMETRICW metrics;
    if (!font.GetOutlineTextMetricsW(metrics))
        return {};
    const int width = advances ? SumOfAdvances(*advances) : font.GetTextExtent(text, ansi).cx;

    const T2DLtGeneral alongBaseline =
        T2DLtRotate(fonts::FontSize(font).turn) + T2DLtTranslate(origin.x, origin.y);
    std::vector<T2DArrayPoint> bars;
    const auto                 addBar = [&](int position, int thickness) {
        bars.emplace_back(CRect(CPoint() - CSize(0, position), CSize(width, thickness)), true)
            .Transform(alongBaseline);
    };
    if (font.lfUnderline)
        addBar(metrics.otmsUnderscorePosition, metrics.otmsUnderscoreSize);
    if (font.lfStrikeOut)
        addBar(metrics.otmsStrikeoutPosition, metrics.otmsStrikeoutSize);
    return bars;
}

} // namespace TovixGDI
