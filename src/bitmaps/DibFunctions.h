#pragma once

#include "platform/pixels/PixelStore.h"

class CPalette;

// Packed DIBs: a header, then a palette or three masks, then the rows. Sizes are in bytes, and -1 for a
// header that no DIB can have.

namespace TovixGDI {

int GetDibSize(const BITMAPINFOHEADER*);
int GetDibSize(int width, int height, int bitsPerPixel, int compression);
int GetCompressedDibSize(const BITMAPINFOHEADER*);
int GetRasterSize(const BITMAPINFOHEADER*); // one row
int GetRasterSize(int width, int bitsPerPixel);
int GetPaletteSize(const BITMAPINFOHEADER*); // or the masks
int GetPaletteSize(int bitsPerPixel, int compression);
int GetPaletteEntries(const BITMAPINFOHEADER*);
int GetPaletteEntries(int bitsPerPixel);

const BYTE* GetDibBits(const BITMAPINFOHEADER*);
BYTE*       GetDibBits(BITMAPINFOHEADER*);

// Blocks of global memory, for FreeDibMem. Null when refused.
BITMAPINFO* AllocDibMem(const BITMAPINFOHEADER*); // zeroed: the caller writes the header
BITMAPINFO* AllocDibMem(int width, int height, int bitsPerPixel, int compression);
BITMAPINFO* CopyDib(const BITMAPINFOHEADER*); // of a block that is as large as its header says
BITMAPINFO* CopyDib(std::span<const BYTE>);   // of bytes that nobody vouches for
BITMAPINFO* DdbToDib(const HBITMAP&, int bitsPerPixel, const CPalette*);
void        FreeDibMem(BITMAPINFO*);

// Is its header sound? A block of global memory must also hold all that the header says.
bool IsValidDibMem(const BITMAPINFO*);

} // namespace TovixGDI
