#pragma once

#include "platform/pixels/Formats.h"

#include <memory>

class CPalette;

namespace TovixGDI {

// In the reserved byte of an entry
constexpr BYTE TransparentEntry  = 1;
constexpr BYTE EntryBeyondTheEnd = 2;

constexpr COLORREF ColourOf(RGBQUAD entry) { return RGB(entry.rgbRed, entry.rgbGreen, entry.rgbBlue); }

std::unique_ptr<CPalette> PaletteFromRGBQUAD(const RGBQUAD*, int count);         // null without entries
int                       RGBQUADFromCPalette(RGBQUAD* all256, const CPalette*); // answers those in use

// For 1 to 8 bits a pixel. With useTransparent, entry 0 is that colour.
void CreateGrayPalette(RGBQUAD*, int bitsPerPixel, COLORREF transparent, bool useTransparent);
void CreateWebsafePalette(RGBQUAD* all256, int bitsPerPixel, COLORREF transparent, bool useTransparent);
std::unique_ptr<CPalette> CreateGrayPalette(int bitsPerPixel, COLORREF transparent, bool useTransparent);
std::unique_ptr<CPalette> CreateWebsafePalette(int bitsPerPixel, COLORREF transparent, bool useTransparent);

COLORREF FindUnusedColour(const RGBQUAD*, int count);

} // namespace TovixGDI
