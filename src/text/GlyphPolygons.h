#pragma once

#include "platform/fonts/ShapeText.h"

#include <functional>
#include <unordered_map>

namespace TovixGDI {

// The glyphs of one font as polygons, each flattened once
class GlyphPolygons {
public:
    GlyphPolygons(const LOGFONTW& font, double flatness) : font(font), flatness(flatness), size(font) {}

    bool IsFor(const LOGFONTW& other, double otherFlatness) const {
        return flatness == otherFlatness && font == other;
    }

    // fill(shape) for each glyph, or once for all together. Shapes are to be filled by winding.
    void ForEachShape(CPoint origin, const CString&, const CWordArray* glyphs, const CDWordArray* advances,
                      bool together, const std::function<void(const T2DPolyPolygon&)>& fill);

private:
    void Append(const fonts::GlyphPlace&, CPoint origin, T2DPolyPolygon& out);

    const T2DPolyPolygon& Get(uint32_t glyph);

    LOGFONTW                                     font;
    double                                       flatness;
    fonts::FontSize                              size;
    std::unordered_map<uint32_t, T2DPolyPolygon> glyphs;
    size_t                                       points = 0; // in all of them
};

// Those of the last few fonts
class RecentGlyphPolygons {
public:
    GlyphPolygons& Get(const LOGFONTW&, double flatness);

private:
    std::vector<std::unique_ptr<GlyphPolygons>> fonts; // the last one used comes first
};

} // namespace TovixGDI
