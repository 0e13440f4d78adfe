#include "src/render/GlyphPolygons.h"

#include <algorithm>

namespace TovixGDI {
namespace {

constexpr size_t mostPoints = 1 << 18;

} // namespace

const T2DPolyPolygon& GlyphPolygons::Get(uint32_t glyph) {
    if (const auto found = glyphs.find(glyph); found != glyphs.end())
        return found->second;

    T2DPolyDblCurve outline;
    size.Outline(glyph, {}, {}, &outline);

    T2DPolyPolygon   polygons;
    T2DArrayDblPoint ring;
    for (const T2DDblCurve& contour : outline.curves) {
        contour.ExpandToDevice(&ring, flatness, 0, nullptr);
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

} // namespace TovixGDI
