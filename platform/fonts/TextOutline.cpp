#include "platform/fonts/TextOutline.h"

#include "platform/fonts/ShapeText.h"

namespace {

// function(outline in whole units) for each glyph that leaves ink
template <class Function>
void ForEachGlyph(const TovixFonts::FontSize& size, std::span<const TovixFonts::GlyphPlace> glyphs,
                  const T2DLtGeneral& map, Function function) {
    T2DPolyDblCurve exact;
    for (const TovixFonts::GlyphPlace& place : glyphs) {
        exact.curves.clear();
        size.Outline(place.glyph, {place.x, place.y}, map, &exact);
        if (exact.IsEmpty())
            continue;
        const auto outline = Kernel::MakePtr<T2DPolyCurve>();
        outline->curves.reserve(exact.curves.size());
        for (T2DDblCurve& contour : exact.curves) {
            T2DCurve& rounded = outline->curves.emplace_back();
            rounded.points.reserve(contour.points.size());
            for (const T2DDblPoint& point : contour.points)
                rounded.points.push_back(point.Round());
            rounded.kinds  = std::move(contour.kinds);
            rounded.closed = true;
        }
        function(outline);
    }
}

} // namespace

T2DOutlineTextScaled::T2DOutlineTextScaled(const LOGFONTW& font) : size(font) {}

void T2DOutlineTextScaled::GetOutlineApp(T2DPolyPolyCurve* out, CPoint start, const CString& text,
                                         const CWordArray* glyphs, const CDWordArray* widths,
                                         const T2DLtGeneral* transform, bool) const {
    const T2DLtGeneral map = T2DLtTranslate(start.x, start.y) + (transform ? *transform : T2DLtGeneral());
    ForEachGlyph(size,
                 TovixFonts::ShapeText(size, text, TovixFonts::AllOf(glyphs), TovixFonts::AllOf(widths)), map,
                 [&](const Kernel::CPtr<T2DPolyCurve>& outline) { out->Add(outline); });
}

bool T2DTextOutline::GetOutline(T2DOutline* out, const CString& text, const T2DLtGeneral* transform,
                                int tolerance) const {
    if (!size)
        return false;
    const int          before = out->GetSize();
    const T2DLtGeneral map    = T2DLtScale(1, -1) + (transform ? *transform : T2DLtGeneral());
    ForEachGlyph(*size, TovixFonts::ShapeText(*size, text), map,
                 [&](const Kernel::CPtr<T2DPolyCurve>& outline) {
        T2DPolyPolygon polygons;
        outline->ExpandAdaptive(&polygons, std::max(tolerance, 1));
        out->Add(std::move(polygons), true);
    });
    return out->GetSize() > before;
}
