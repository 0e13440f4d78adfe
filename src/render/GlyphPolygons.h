#pragma once

#include "platform/fonts/ShapeText.h"

#include <unordered_map>

namespace TovixGDI {

// The glyphs of one font as polygons, each flattened once
class GlyphPolygons {
public:
    GlyphPolygons(const LOGFONTW& font, double flatness) : font(font), flatness(flatness), size(font) {}

    bool IsFor(const LOGFONTW& other, double otherFlatness) const {
        return flatness == otherFlatness && font == other;
    }

    const fonts::FontSize& GetSize() const { return size; }

    // Appends a glyph of a run whose baseline starts at the origin. It is to be filled by winding.
    void Append(const fonts::GlyphPlace&, CPoint origin, T2DPolyPolygon& out);

private:
    const T2DPolyPolygon& Get(uint32_t glyph);

    LOGFONTW                                     font;
    double                                       flatness;
    fonts::FontSize                              size;
    std::unordered_map<uint32_t, T2DPolyPolygon> glyphs;
    size_t                                       points = 0; // in all of them
};

} // namespace TovixGDI
