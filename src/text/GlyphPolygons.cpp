#include "src/text/GlyphPolygons.h"

#include "platform/base/PerThread.h"
#include "platform/fonts/EmbeddedFont.h"
#include "platform/raster/Rasterizer.h"
#include "src/text/TextLayout.h"

#include <algorithm>
#include <cstring>

namespace TovixGDI {
namespace {

constexpr size_t mostPoints = 1 << 18;
constexpr size_t fontsKept  = 16;

// Chords lie inside their curve: at the flatness that suits large shapes, small round letters would look
// thin.
constexpr double finerForGlyphs = 0.4;

constexpr size_t mostKeptPixels = 1 << 20;

// Covers are added up eight at a time, so the rows of letters end in blanks.
constexpr int pixelsAtOnce = 8;

using Eight = BYTE __attribute__((vector_size(pixelsAtOnce)));

Plane MakeCovers(const Rasterizer& rasterizer) {
    CRect box = rasterizer.GetBounds();
    box.right += -box.Width() & (pixelsAtOnce - 1);
    const Plane covers(box);
    rasterizer.Render(box, covers.view.bits, covers.view.pitch);
    return covers;
}

void AddCovers(const Plane& text, const Plane& piece, CSize shift) {
    for (int y = piece.rect.top; y < piece.rect.bottom; ++y) {
        const BYTE* in  = piece.At(piece.rect.left, y);
        BYTE*       out = text.At(piece.rect.left + shift.cx, y + shift.cy);
        for (int x = 0; x < piece.rect.Width(); x += pixelsAtOnce, in += pixelsAtOnce, out += pixelsAtOnce) {
            Eight added, sum;
            std::memcpy(&added, in, sizeof added);
            std::memcpy(&sum, out, sizeof sum);
            sum += added;
            sum |= Eight(sum < added);
            std::memcpy(out, &sum, sizeof sum);
        }
    }
}

// function(run) with the text that is drawn
template <class Function>
auto ThroughCodePage(const TextRun& run, const CGDIFont& font, Function function) {
    if (!run.ansi)
        return function(run);
    const CString text = font.ThroughCodePage(run.text);
    return function(TextRun{run.origin, text, run.glyphs, run.advances, {}, false});
}

// To the nearest eighth of a pixel. What is a tie but for its last digits must not depend on the tile.
int ToEighths(double place) {
    constexpr double fine = 1 << 16;
    return RoundHalfUp(std::round(place * fine) / (fine / 8));
}

} // namespace

const GlyphPolygons::Glyph& GlyphPolygons::Get(uint32_t glyph) {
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
    const CRect box      = polygons.GetBBox();
    return glyphs[glyph] = {std::move(polygons), box};
}

template <class Function>
void GlyphPolygons::ForEachGlyph(const TextRun& run, Function function) {
    for (const TovixFonts::GlyphPlace& place : TovixFonts::ShapeText(
             size, run.text, TovixFonts::AllOf(run.glyphs), TovixFonts::AllOf(run.advances))) {
        T2DDblPoint offset(place.x, place.y);
        if (size.turn.Get() != 0)
            offset = T2DLtRotate(size.turn).ApplyTo(offset);
        function(place.glyph, Get(place.glyph),
                 T2DDblPoint(run.origin.x + offset.x, run.origin.y + offset.y).Round());
    }
}

void GlyphPolygons::Append(const TextRun& run, T2DPolyPolygon& out) {
    ForEachGlyph(run, [&](uint32_t, const Glyph& glyph, CPoint origin) {
        const T2DPolyPolygon& polygons = glyph.polygons;
        const size_t          first    = out.points.size();
        out.points.resize(first + polygons.points.size());
        std::ranges::transform(polygons.points, out.points.begin() + first,
                               [shift = origin - CPoint()](CPoint point) { return point + shift; });
        out.counts.insert(out.counts.end(), polygons.counts.begin(), polygons.counts.end());
    });
}

bool GlyphPolygons::CanRender(const T2DLtGeneral& toDevice) const {
    constexpr double tallest = 48; // pixels to the em
    const double     em      = size.face->unitsPerEm;
    return size.turn.Get() == 0 && !toDevice.IsRotateOrShear() && toDevice.m11 > 0 && toDevice.m22 > 0 &&
           em * size.x * toDevice.m11 <= tallest && em * size.y * toDevice.m22 <= tallest;
}

const Plane& GlyphPolygons::GetCovers(uint32_t number, const Glyph& glyph, CSize eighths) {
    const auto [found, isNew] = covers.try_emplace(uint64_t(number) << 6 | eighths.cy << 3 | eighths.cx);
    Plane& kept               = found->second;
    if (isNew) {
        const T2DLtGeneral place = scale + T2DLtTranslate(eighths.cx / 8.0, eighths.cy / 8.0);
        Rasterizer         rasterizer(place.ApplyToMaxRect(glyph.box));
        rasterizer.Add(glyph.polygons, place);
        kept = MakeCovers(rasterizer);
        pixels += kept.view.pitch * kept.view.height;
    }
    return kept;
}

TextCovers GlyphPolygons::Render(const TextRun& run, std::span<const T2DArrayPoint> bars,
                                 const T2DLtGeneral& toDevice, const CRect& clip) {
    if (const T2DLtScale wanted(toDevice.m11, toDevice.m22); !(wanted == scale) || pixels > mostKeptPixels) {
        scale  = wanted;
        pixels = 0;
        covers.clear();
    }

    struct Piece {
        const Plane& covers;
        CSize        shift;
    };
    std::vector<Piece> pieces;
    CRect              area, box;
    const auto         add = [&](const Plane& covers, CSize shift) {
        const CRect lies(covers.rect.TopLeft() + shift, covers.rect.Size());
        if (Intersection(lies, clip).IsRectEmpty())
            return;
        area.UnionRect(area, lies);
        pieces.push_back({covers, shift});
    };
    ForEachGlyph(run, [&](uint32_t number, const Glyph& glyph, CPoint origin) {
        if (glyph.polygons.IsEmpty())
            return;
        box.UnionRect(box, CRect(glyph.box.TopLeft() + (origin - CPoint()), glyph.box.Size()));
        const T2DDblPoint place = toDevice.ApplyTo(T2DDblPoint(origin));
        const int         x = ToEighths(place.x), y = ToEighths(place.y);
        add(GetCovers(number, glyph, {x & 7, y & 7}), {x >> 3, y >> 3});
    });
    std::vector<Plane> coversOfBars;
    coversOfBars.reserve(bars.size()); // they stay in place
    for (const T2DArrayPoint& bar : bars) {
        box.UnionRect(box, bar.GetBBox());
        Rasterizer rasterizer(clip);
        rasterizer.Add(bar.data(), int(bar.size()), toDevice);
        add(coversOfBars.emplace_back(MakeCovers(rasterizer)), {});
    }
    const Plane text(area);
    for (const Piece& piece : pieces)
        AddCovers(text, piece.covers, piece.shift);
    return {text, box};
}

RecentGlyphPolygons& RecentGlyphPolygons::OfThread() { return PerThread<RecentGlyphPolygons>(); }

GlyphPolygons& RecentGlyphPolygons::Get(const LOGFONTW& font, double flatness) {
    if (const uint64_t now = TovixFonts::GetEmbeddings(); now != embeddings) {
        fonts.clear();
        embeddings = now;
    }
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
    ThroughCodePage(run, font, [&](const TextRun& text) { Get(font, flatness).Append(text, out); });
    for (const T2DArrayPoint& bar : GetTextBars(run, font))
        out += bar;
}

std::optional<TextCovers> RecentGlyphPolygons::Render(const TextRun& run, const CGDIFont& font,
                                                      double flatness, const T2DLtGeneral& toDevice,
                                                      const CRect& clip) {
    GlyphPolygons& polygons = Get(font, flatness);
    if (!polygons.CanRender(toDevice))
        return std::nullopt;
    return ThroughCodePage(run, font, [&](const TextRun& text) {
        return polygons.Render(text, GetTextBars(run, font), toDevice, clip);
    });
}

} // namespace TovixGDI
