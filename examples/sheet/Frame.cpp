#include "Frame.h"

#include <TovixGDI/Metafiles.h>

#include <algorithm>
#include <stdexcept>

namespace sheet {
namespace {

constexpr char16_t sans[] = u"Liberation Sans";

} // namespace

void Require(bool success, const std::string& failure) {
    if (!success)
        throw std::runtime_error(failure);
}

CSize InPixels(const CRect& area) { return {area.Width() / pixel, area.Height() / pixel}; }

CPoint PointIn(const CRect& area, double x, double y) { return T2DDblPoint(x, y).GetMappedPoint(area); }

CRect CutTop(CRect& area, int height, int gap) {
    const CRect strip(area.TopLeft(), CSize(area.Width(), height));
    area.top = strip.bottom + gap;
    return strip;
}

std::vector<CRect> Split(const CRect& area, int columns, int rows, int gap) {
    const auto  whole = [](int length) { return length / pixel * pixel; };
    const CSize size(whole((area.Width() + gap) / columns - gap), whole((area.Height() + gap) / rows - gap));

    // What is left over goes into the gaps, so that the last cells reach the edges.
    const auto offset = [&](int room, int index, int count) {
        return whole(room * index / std::max(count - 1, 1));
    };
    std::vector<CRect> cells;
    for (int row = 0; row < rows; ++row)
        for (int column = 0; column < columns; ++column)
            cells.emplace_back(CPoint(area.left + offset(area.Width() - size.cx, column, columns),
                                      area.top + offset(area.Height() - size.cy, row, rows)),
                               size);
    return cells;
}

CGDIFont MakeFont(const CString& face, int size, bool bold) {
    CGDIFont font(face, -size); // below 0: the size of the em
    font.lfWeight = bold ? FW_BOLD : FW_NORMAL;
    return font;
}

void Write(CRenderContext& page, CPoint onBaseline, const CString& text, const TextStyle& style) {
    const CFontSession  font(&page, MakeFont(sans, style.size, style.bold));
    const CBrushSession brush(&page, style.colour);
    page.TextOutW(onBaseline, text, TextAlign::Baseline | style.align);
}

void WriteWrapped(CRenderContext& page, const CRect& box, const CString& text, int size) {
    const CGDIFont   font = MakeFont(sans, size);
    CStringArray     lines;
    std::vector<int> widths;
    WordWrapText(text, &font, lines, widths, box);

    CPoint onBaseline(box.CenterPoint().x, box.top + size);
    for (const CString& line : lines) {
        Write(page, onBaseline, line, {.size = size, .align = TextAlign::Centre});
        onBaseline.y += size + 2 * pixel;
    }
}

CRect DrawHeading(CRenderContext& page, CRect panel, const CString& title, const CString& remark) {
    auto* const contents = dynamic_cast<Contents*>(page.GetAppContext());
    if (contents && std::ranges::count(contents->panels, panel, &Contents::Panel::area) == 0)
        contents->panels.push_back({title, panel});

    FillBox(page, CutTop(panel, pixel), silver);
    const int baseline = CutTop(panel, 27 * pixel, 12 * pixel).bottom;
    Write(page, {panel.left, baseline}, title, {.size = 21 * pixel, .bold = true});
    Write(page, {panel.right, baseline}, remark,
          {.size = 15 * pixel, .colour = muted, .align = TextAlign::Right});
    return panel;
}

CRect DrawCaption(CRenderContext& page, const CRect& cell, const CString& text) {
    Write(page, {cell.CenterPoint().x, cell.bottom - 3 * pixel}, text, {.align = TextAlign::Centre});
    return AboveCaption(cell);
}

CRect AboveCaption(CRect cell) {
    cell.bottom -= 22 * pixel;
    return cell;
}

void FillBox(CRenderContext& page, const CRect& box, COLORREF colour) {
    const CBrushSession brush(&page, colour);
    page.Rectangle(box);
}

void DrawChequers(CRenderContext& page, const CRect& area) {
    constexpr int side = 8 * pixel;
    for (int row = 0; row * side < area.Height(); ++row)
        for (int column = 0; column * side < area.Width(); ++column) {
            CRect square(area.TopLeft() + CSize(column * side, row * side), CSize(side, side));
            square.IntersectRect(square, area);
            FillBox(page, square, (row + column) % 2 ? white : silver);
        }
}

CRect FitInto(const CRect& area, CSize size) {
    ScaleSizeToFit(size, area.Size(), true);
    return {area.CenterPoint() - CSize(size.cx / 2, size.cy / 2), size};
}

} // namespace sheet
