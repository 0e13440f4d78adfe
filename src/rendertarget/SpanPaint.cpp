/*
 * Produces the pixels of a span in a fixed order: the source or the solid colour, then the even
 * opacity, then each source of levels, and last the white paper. An even level is folded into a
 * single number as long as no source of levels has been added; after that it joins their queue.
 */
#include "src/rendertarget/SpanPaint.h"

#include "src/fills/SpanMaps.h"
#include "src/pixelops/Lanes.h"
#include "src/rendertarget/PaintRows.h"

namespace TovixGDI {
namespace {

// Paper is white light, or no ink.
void LayOnPaper(DWORD* colours, BYTE* alpha, int count) {
    // A colour of 0 at level 128 becomes 127 in RGB, as paper adds 127 * 255; an ink of 200
    // becomes 100.
    for (int i = 0; i < count; ++i) {
        const unsigned level = alpha ? std::exchange(alpha[i], 255) : colours[i] >> 24;
        const unsigned paper = alpha ? 0 : (255 - level) * 255;
        DWORD          mixed = 0;
        for (int shift = 0; shift < 32; shift += 8)
            mixed |= DWORD(lanes::Div255((colours[i] >> shift & 255) * level + paper)) << shift;
        colours[i] = alpha ? mixed : mixed | 0xFF000000;
    }
}

} // namespace

SpanPaint::SpanPaint(std::unique_ptr<SpanSource> colours) {
    if (colours && !colours->IsBlank())
        source = std::move(colours);
}

void SpanPaint::AddOpacity(BYTE level) {
    if (level == 255)
        return;
    // Folded into the colour, so that GetSolid can still offer the paint as one colour.
    if (opacities.empty() && hasSolid)
        solid.alpha = BYTE(lanes::Div255(solid.alpha * level));
    else if (opacities.empty() && opacity == 255)
        opacity = level;
    else
        AddOpacity(MakeFlatSource(0, level));
}

void SpanPaint::AddOpacity(std::unique_ptr<SpanSource> levels) {
    if (levels)
        opacities.push_back(std::move(levels));
}

void SpanPaint::Generate(DWORD* colours, BYTE* alpha, int x, int y, int count, bool withLastOpacity) const {
    if (source)
        source->Generate(colours, alpha, x, y, count);
    else
        FillSpan(colours, alpha, count, alpha ? solid.colour : solid.GetRgba(), solid.alpha);

    const auto fade = [&](const BYTE* levels) {
        if (alpha)
            GetPaintRows().fadeAlphas(alpha, levels, opacity, count);
        else
            GetPaintRows().fadeColours(colours, levels, opacity, count);
    };
    // Left out if the caller applies it and no step follows; GetLastOpacity answers 255 in the
    // other cases.
    if (opacity != 255 && (withLastOpacity || !opacities.empty() || matte))
        fade(nullptr);
    for (const auto& transparency : opacities) {
        BYTE levels[longestSpan];
        transparency->Generate(nullptr, levels, x, y, count);
        fade(levels);
    }
    if (matte)
        LayOnPaper(colours, alpha, count);
}

} // namespace TovixGDI
