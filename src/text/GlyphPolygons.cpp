#include "src/text/GlyphPolygons.h"

#include "src/text/TextLayout.h"

#include <algorithm>

namespace TovixGDI {
namespace {

constexpr size_t mostPoints = 1 << 18;
constexpr size_t fontsKept  = 16;

// Chords lie inside their curve: at the flatness that suits large shapes, small round letters would look
// thin.
constexpr double finerForGlyphs = 0.4;

} // namespace

const T2DPolyPolygon& GlyphPolygons::Get(uint32_t glyph) {
    if (const auto found = glyphs.find(glyph); found != glyphs.end())
        return found->second;

    T2DPolyDblCurve outline;
    size.Outline(glyph, {}, {}, &outline);

    T2DPolyPolygon   polygons;
    T2DArrayDblPoint ring;
    for (const T2DDblCurve& contour : outline.curves) {
        contour.ExpandToDevice(&ring, flatness * finerForGlyphs, 0, nullptr);
        for (const T2DDblPoint point : ring)
            polygons.points.push_back(point.Round());
        polygons.counts.push_back(int(ring.size()));
    }

    if (points > mostPoints) {
        glyphs.clear();
        points = 0;
    }
    points += polygons.points.size();
    return glyphs[glyph] = std::move(polygons);
}

void GlyphPolygons::Append(const fonts::GlyphPlace& place, CPoint origin, T2DPolyPolygon& out) {
    const T2DPolyPolygon& polygons = Get(place.glyph);

    T2DDblPoint offset(place.x, place.y);
    if (size.turn.Get() != 0)
        offset = T2DLtRotate(size.turn).ApplyTo(offset);
    const CSize shift = T2DDblPoint(origin.x + offset.x, origin.y + offset.y).Round() - CPoint();

    const size_t first = out.points.size();
    out.points.resize(first + polygons.points.size());
    std::ranges::transform(polygons.points, out.points.begin() + first,
                           [shift](CPoint point) { return point + shift; });
    out.counts.insert(out.counts.end(), polygons.counts.begin(), polygons.counts.end());
}

void GlyphPolygons::Append(const TextRun& run, T2DPolyPolygon& out) {
    for (const fonts::GlyphPlace& place :
         fonts::ShapeText(size, run.text, fonts::AllOf(run.glyphs), fonts::AllOf(run.advances)))
        Append(place, run.origin, out);
}

GlyphPolygons& RecentGlyphPolygons::Get(const LOGFONTW& font, double flatness) {
    auto found = std::ranges::find_if(fonts, [&](const auto& kept) { return kept->IsFor(font, flatness); });
    if (found == fonts.end()) {
        if (fonts.size() == fontsKept)
            fonts.pop_back();
        found = fonts.insert(fonts.end(), std::make_unique<GlyphPolygons>(font, flatness));
    }
    std::rotate(fonts.begin(), found, found + 1);
    return *fonts.front();
}

void RecentGlyphPolygons::Append(const TextRun& run, const CGDIFont& font, double flatness,
                                 T2DPolyPolygon& out) {
    GlyphPolygons& polygons = Get(font, flatness);
    if (run.ansi)
        polygons.Append({run.origin, font.ThroughCodePage(run.text), run.glyphs, run.advances, {}, false},
                        out);
    else
        polygons.Append(run, out);
    for (const T2DArrayPoint& bar : GetTextBars(run, font))
        out += bar;
}

} // namespace TovixGDI
