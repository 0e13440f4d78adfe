#pragma once

#include "src/rendertarget/ColourRamp.h"

#include <optional>

namespace TovixGDI {

// Recolours, fades and shades the spans of a picture. Black takes the new colour; white stays white.
class BitmapFillSpanGenerator : public SpanSource {
public:
    // Both sources give that format, Rgba or Cmyk. The alpha of the colours fades the picture.
    BitmapFillSpanGenerator(std::unique_ptr<SpanSource> picture, std::unique_ptr<SpanSource> colours,
                            SpanFormat);

    void SetPictureInLight() { light = true; } // it gives Rgba, whose shades inks take on

    void SetAlphaOnly() { alphaOnly = true; } // the picture keeps its colours
    void SetShade(int);                       // from -100, black, to 100, white

    // In place of the colours: black takes the first stop, white the last. Without stops there is no ramp.
    void SetRecolourRamp(const ColourIntPairs&, const CGDIColourTransform*);

    void Generate(DWORD* colours, BYTE* alpha, int x, int y, int count) const override;

private:
    template <bool inks>
    void Apply(DWORD* colours, BYTE* alpha, int x, int y, int count) const;

    std::unique_ptr<SpanSource> picture, tint;
    SpanFormat                  format;
    bool                        light;

    bool                                 alphaOnly = false;
    std::optional<ColourRamp>            ramp;
    std::optional<std::array<BYTE, 256>> shadeTable;
};

} // namespace TovixGDI
