// Tables of n values, evenly spaced along a list of stops, with the list's processing applied. They are empty
// for an empty list or a count below 1; a single entry is the value at the start.
#pragma once

#include "platform/base/Types.h"

namespace Kernel {
class CGradientTable;
}

namespace TovixGDI {

class ColourIntPairs;

// These follow the stops' curves.
std::vector<DWORD> CreateGradientColourTable(const ColourIntPairs&, int n, bool swapRedBlue); // RGBA
std::vector<DWORD> CreateGradientKYMCTable(const ColourIntPairs&, int n, bool reverse);       // to C, M, Y, K
std::vector<BYTE>  CreateGradientByteTable(const ColourIntPairs&, int n);                     // red, or grey
std::vector<BYTE>  CreateGradientAlphaTable(const ColourIntPairs&, int n);

// These run straight from stop to stop in integers, and keep the end colours beyond the end stops.
std::vector<DWORD> CreateGradientPaletteRGBA(const ColourIntPairs&, int n);
std::vector<DWORD> CreateGradientPaletteKYMC(const ColourIntPairs&, int n);   // bytes C, M, Y, K
std::vector<BYTE>  CreateGradientPaletteLevels(const ColourIntPairs&, int n); // of grey stops; 254 at most

// From at least two samples. An empty list is a mistake and changes nothing.
void FillGradientTableRGB(Kernel::CGradientTable&, const ColourIntPairs&, int n);  // bytes B, G, R, A
void FillGradientTableKYMC(Kernel::CGradientTable&, const ColourIntPairs&, int n); // bytes C, M, Y, K
void FillGradientTableAlpha(Kernel::CGradientTable&, const ColourIntPairs&, int n);

// RGBA to BGRA and back
constexpr DWORD SwapKeepingAlpha(DWORD word) {
    return (word & 0xFF00FF00) | (word >> 16 & 0xFF) | (word & 0xFF) << 16;
}

} // namespace TovixGDI
