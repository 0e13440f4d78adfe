/*
 * Dithers one bitmap into another or into a packed DIB in global memory, and lays transparent
 * pictures onto a matte colour. For a DIB the pixels must land in the caller's memory, so Dither
 * writes through the store only when it shares those rows, and sends 5-5-5 DIBs through
 * DitherInto555.
 */
#include "src/bitmaps/BitmapDither.h"

#include "platform/base/GlobalMemory.h"
#include "platform/pixels/PixelRows.h"
#include "platform/pixels/PixelServices.h"
#include "src/bitmaps/Bitmap.h"

#include <cstring>

namespace TovixGDI {

using namespace TovixPixels;

namespace {

// A DIB of 16 bits without masks is 5-5-5, which no layout covers: it is filled as 5-6-5 and repacked.
void DitherInto555(std::span<BYTE> packed, const PixelStore& shape, const View& from, DitherMode mode) {
    PixelStore rows = shape;
    rows.layout     = Layout::Rgb16;
    rows.bits       = packed.data() + DibRowsOffset(packed);
    // DIB rows are padded to 4 bytes: 5 pixels of 2 bytes take 12, not 10.
    rows.stride     = (shape.width + 1) / 2 * 4;
    const CRect area(0, 0, from.width, from.height);
    // Drops the lowest green bit and moves red and the rest of green down by one: 0xFFFF becomes
    // 0x7FFF. Blue, the low five bits, stays.
    if (DitherPixels(rows, from, mode))
        ChangeStored(rows, &area, [](uint64_t word) { return (word >> 6) << 5 | (word & 31); });
}

// The header is copied out, so the packed bytes need no alignment.
bool Is555(std::span<const BYTE> packed) {
    BITMAPINFOHEADER header;
    std::memcpy(&header, packed.data(), std::min(sizeof header, packed.size()));
    return header.biSize >= sizeof header && header.biBitCount == 16 && header.biCompression == 0;
}

} // namespace

void Dither(CBitmap* to, const CBitmap* from, int, int mode) {
    if (to && from)
        DitherPixels(*to, *from, DitherMode(mode));
}

void Dither(void* packedDib, const CBitmap* from, int, int mode) {
    const auto handle = static_cast<HGLOBAL>(packedDib);
    if (!handle || !from)
        return;
    const std::span packed(static_cast<BYTE*>(GlobalLock(handle)), GlobalSize(handle));
    const HBITMAP   store = PixelStore::FromDib(packed, {}, false);
    if (store && !store->owner) // its rows are those of the DIB, not an unpacked copy
        DitherPixels(*store, *from, DitherMode(mode));
    else if (store && Is555(packed))
        DitherInto555(packed, *store, *from, DitherMode(mode));
}

void RemoveAlpha(CBitmap* bitmap, COLORREF matte) {
    if (bitmap)
        Kernel::BlendMatteWithAlpha(bitmap->GetSourceView(), matte);
}

} // namespace TovixGDI
