#pragma once

#include "platform/pixels/Formats.h"

#include <array>
#include <memory>
#include <span>

class CPalette;

namespace TovixGDI {

// In the reserved byte of an entry
constexpr BYTE TransparentEntry  = 1;
constexpr BYTE EntryBeyondTheEnd = 2;

// The 16 basic colours, a cube of 6 x 6 x 6, and 24 greys
const std::array<RGBQUAD, 256>& GetStandardPalette();

bool IsGreyRamp(std::span<const RGBQUAD>); // 256 entries, each the grey of its index

std::unique_ptr<CPalette> PaletteFromRGBQUAD(const RGBQUAD*, int count);         // null without entries
int                       RGBQUADFromCPalette(RGBQUAD* all256, const CPalette*); // answers those in use

// For 1 to 8 bits a pixel. With useTransparent, entry 0 is that colour.
void CreateGrayPalette(RGBQUAD*, int bitsPerPixel, COLORREF transparent, bool useTransparent);
void CreateWebsafePalette(RGBQUAD* all256, int bitsPerPixel, COLORREF transparent, bool useTransparent);
std::unique_ptr<CPalette> CreateGrayPalette(int bitsPerPixel, COLORREF transparent, bool useTransparent);
std::unique_ptr<CPalette> CreateWebsafePalette(int bitsPerPixel, COLORREF transparent, bool useTransparent);

COLORREF FindUnusedColour(const RGBQUAD*, int count);

} // namespace TovixGDI
