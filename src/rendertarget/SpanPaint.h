#pragma once

#include "src/fills/SpanSource.h"

#include <memory>
#include <vector>

namespace TovixGDI {

// One colour as span sources give it: red or cyan is the lowest byte. RGB colours leave the fourth one 0.
struct SpanColour {
    DWORD colour = 0;
    BYTE  alpha  = 255;

    DWORD GetRgba() const { return colour | DWORD(alpha) << 24; }
};

// What one drawing call paints with: a colour or a source of colours, and whatever lowers their alpha.
// Sources of colours are Rgba or Cmyk, as the target is; they may be asked from several threads at once.
class SpanPaint {
public:
    static constexpr int longestSpan = 1024;

    SpanPaint() = default; // paints nothing
    explicit SpanPaint(SpanColour colour) : solid(colour), hasSolid(true) {}
    explicit SpanPaint(std::unique_ptr<SpanSource> colours); // null or blank: paints nothing

    // Each multiplies the alpha: (t + (t >> 8) + 128) >> 8 with t = opacity * alpha.
    void AddOpacity(BYTE level);
    void AddOpacity(std::unique_ptr<SpanSource> levels); // null changes nothing

    // After all of them every pixel is laid on white paper, and is opaque.
    void AddMatte() { matte = true; }

    bool              IsEmpty() const { return !hasSolid && !source; }
    const SpanColour* GetSolid() const { return hasSolid && opacities.empty() && !matte ? &solid : nullptr; }

    // For a caller that can apply a last, even opacity more cheaply: `Generate` leaves it out when told so.
    BYTE GetLastOpacity() const { return opacities.empty() && !matte ? opacity : 255; }

    // As a span source would, for at most `longestSpan` pixels. Alpha is null for RGBA and only then.
    void Generate(DWORD* colours, BYTE* alpha, int x, int y, int count, bool withLastOpacity = true) const;

private:
    SpanColour                               solid;
    bool                                     hasSolid = false, matte = false;
    std::unique_ptr<SpanSource>              source;
    std::vector<std::unique_ptr<SpanSource>> opacities;
    BYTE                                     opacity = 255; // of the source, before the others
};

} // namespace TovixGDI
