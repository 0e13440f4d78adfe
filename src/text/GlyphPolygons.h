#pragma once

#include "platform/fonts/ShapeText.h"
#include "src/text/TextRun.h"

#include <unordered_map>

namespace TovixGDI {

// The glyphs of one font as polygons, each flattened once
class GlyphPolygons {
public:
    GlyphPolygons(const LOGFONTW& font, double flatness) : font(font), flatness(flatness), size(font) {}

    bool IsFor(const LOGFONTW& other, double otherFlatness) const {
        return flatness == otherFlatness && font == other;
    }

    // All glyphs of the run as one shape, to be filled by winding
    void Append(const TextRun&, T2DPolyPolygon& out);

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
    // Text with its bars as one shape, to be filled by winding: no darker where translucent glyphs meet
    void Append(const TextRun&, const CGDIFont&, double flatness, T2DPolyPolygon& out);

private:
    GlyphPolygons& Get(const LOGFONTW&, double flatness);

    std::vector<std::unique_ptr<GlyphPolygons>> fonts; // the last one used comes first
};

} // namespace TovixGDI
