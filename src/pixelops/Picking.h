// Single pixels, and questions about all pixels of a bitmap.
#pragma once

#include "platform/pixels/View.h"

#include <optional>

namespace TovixGDI {

// Red lowest, alpha highest; 0 outside the bitmap, and for alpha where the layout has none
DWORD    GetColAtPixel(const TovixPixels::View&, int x, int y);
uint64_t GetCol64AtPixel(const TovixPixels::View&, int x, int y); // 16 bits a channel

// None: outside the bitmap
std::optional<BYTE>  GetAlphaAtPixel(const TovixPixels::View&, int x,
                                     int y); // as stored; 0 in layouts without
std::optional<DWORD> GetValueAtPixel(const TovixPixels::View&, int x, int y); // the first 32 stored bits

enum class TransparencyType {
    Opaque,
    AllOrNothing, // every alpha is 0 or full, or a key colour makes the holes
    Graded
};

// Both go by alpha as it counts: a view without transparency is opaque.
TransparencyType GetTransparencyType(const TovixPixels::View&);

// The alpha that all pixels share, in the layout's own bits; -1 when they differ. Grey8 is taken for a mask.
int GetFlatOpacity(const TovixPixels::View&);

} // namespace TovixGDI
