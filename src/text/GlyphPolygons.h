#pragma once

#include "platform/fonts/ShapeText.h"
#include "platform/raster/Plane.h"
#include "src/text/TextRun.h"

#include <optional>
#include <unordered_map>

namespace TovixGDI {

// Text as what it covers of the pixels
struct TextCovers {
    Plane covers; // may reach beyond the clip; missing where nothing shows
    CRect box;    // of all its letters and bars, in the units of the text
};

// The glyphs of one font as polygons, each flattened once
class GlyphPolygons {
public:
    GlyphPolygons(const LOGFONTW& font, double flatness) : font(font), flatness(flatness), size(font) {}

    bool IsFor(const LOGFONTW& other, double otherFlatness) const {
        return flatness == otherFlatness && font == other;
    }

    // All glyphs of the run as one shape, to be filled by winding
    void Append(const TextRun&, T2DPolyPolygon& out);

    // The same as covers, for small upright letters
    bool       CanRender(const T2DLtGeneral& toDevice) const;
    TextCovers Render(const TextRun&, std::span<const T2DArrayPoint> bars, const T2DLtGeneral& toDevice,
                      const CRect& clip);

private:
    struct Glyph {
        T2DPolyPolygon polygons;
        CRect          box;
    };

    // function(number, glyph, where its origin lies)
    template <class Function>
    void ForEachGlyph(const TextRun&, Function);

    const Glyph& Get(uint32_t glyph);
    const Plane& GetCovers(uint32_t number, const Glyph&, CSize eighths);

    LOGFONTW                            font;
    double                              flatness;
    TovixFonts::FontSize                size;
    std::unordered_map<uint32_t, Glyph> glyphs;
    size_t                              points = 0; // in all of them

    T2DLtScale                          scale;      // of the next two
    std::unordered_map<uint64_t, Plane> covers;     // by glyph and place within the pixel
    size_t                              pixels = 0; // in all of them
};

// Those of the last few fonts
class RecentGlyphPolygons {
public:
    static RecentGlyphPolygons& OfThread(); // pages, tiles and windows come and go

    // Text with its bars as one shape, to be filled by winding: no darker where translucent glyphs meet
    void Append(const TextRun&, const CGDIFont&, double flatness, T2DPolyPolygon& out);

    // The same for the small upright text that pages are full of. Its letters are kept as they look at
    // eighths of a pixel, so each may lie a sixteenth beside its place. Nothing: it is another kind of text.
    std::optional<TextCovers> Render(const TextRun&, const CGDIFont&, double flatness,
                                     const T2DLtGeneral& toDevice, const CRect& clip);

private:
    GlyphPolygons& Get(const LOGFONTW&, double flatness);

    std::vector<std::unique_ptr<GlyphPolygons>> fonts; // the last one used comes first
    uint64_t                                    embeddings = 0;
};

} // namespace TovixGDI
