#pragma once

#include "platform/lead/Lead.h"
#include "src/pixelops/Dither.h"

// The one way in which the older filters bring pictures to a depth, a palette and a transparent colour

namespace TovixGDI {

inline constexpr COLORREF leadKeyColour = RGB(127, 0, 127);

struct Reduction {
    int                  bitsPerPixel = 24;  // from 9 to 31: 24; more: 32, with alpha
    int                  colours      = 256; // at most
    std::vector<RGBQUAD> palette;            // empty: one that is made for all frames together
    DitherMode           dither = DitherMode::None;

    std::optional<COLORREF> matte;

    // Below 32 bits what is transparent gets the key colour, in the first or the last entry of a palette.
    enum Key { NoKey, FirstEntry, LastEntry } key = NoKey;
    DitherMode transparencyDither                 = DitherMode::None;
};

std::vector<RGBQUAD> GetFixedPalette(int bitsPerPixel);

// The frames get new pixels; those that they had are not touched. False: they are as they were.
bool Reduce(std::span<LeadBitmap> frames, const Reduction&);

// Its steps

void BlendOntoMatte(const TovixPixels::View&, COLORREF matte); // 32 bits; alpha stays

TovixPixels::View MaskFromAlpha(const TovixPixels::View& alpha8,
                                DitherMode); // one bit, set where it is transparent

// The key may be a PALETTEINDEX. False: the mask is not of the bitmap's size.
bool PaintKey(LeadBitmap&, const TovixPixels::View& mask, COLORREF key);

} // namespace TovixGDI
