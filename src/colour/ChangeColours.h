#pragma once

#include "platform/pixels/PixelRows.h"
#include "src/bitmaps/Bitmap.h"

namespace TovixGDI {

// Before the colours of a palette change: a transparent entry that is named by its colour would be lost.
inline void PinTransparentIndex(CBitmap& bitmap) {
    if (int index; bitmap.IsTransparent() && bitmap.GetTransparencyIndex(index))
        bitmap.SetTransparentColour(PALETTEINDEX(index));
}

// rgb = function(rgb, x, y) for every pixel, from several threads. Alpha stays, and so do all 16 bits of a
// channel whose pixel the function leaves as it is.
template <class Function>
void ChangeColours(const TovixPixels::View& view, Function function) {
    using namespace TovixPixels;
    WithWorkingColour(view, view, [&]<class Colour>(Colour) {
        return ColourPass<Colour>(view, view, [&](Colour* colours, int count, int x, int y) {
            for (int i = 0; i < count; ++i) {
                constexpr bool wide = std::is_same_v<Colour, Colour64>;
                const Colour32 before =
                    (wide ? Narrow(colours[i]) : Colour32(colours[i])) & ~alphaBits<Colour32>;
                const Colour32 after = function(before, x + i, y);
                if (after != before)
                    colours[i] = (colours[i] & alphaBits<Colour>) |
                                 Colour(wide ? Widen(after) | Widen(after) >> 8 : after);
            }
        });
    });
}

} // namespace TovixGDI
