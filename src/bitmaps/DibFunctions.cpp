/*
 * Works out from a header alone how many bytes each part of a packed DIB takes, and allocates,
 * copies, checks and frees such DIBs in global memory. The sizes build on one another: a row, then
 * the rows, then the palette or masks, then the sum behind the header. A size that is negative or
 * does not fit an int becomes -1, and the -1 passes through the later sums until an allocation
 * answers null for it. Blocks are handed out as locked pointers, from which FreeDibMem finds the
 * handle again.
 */
#include "src/bitmaps/DibFunctions.h"

#include "platform/base/GlobalMemory.h"
#include "platform/gdi/Objects.h"
#include "src/bitmaps/LtBitmap.h"
#include "src/bitmaps/Palettes.h"

#include <climits>
#include <cstring>

namespace TovixGDI {

namespace {

constexpr int   HeaderSize = sizeof(BITMAPINFOHEADER);
constexpr int   MasksSize  = 3 * sizeof(DWORD);
constexpr DWORD BitFields  = 3;

// Sizes are worked out in 64 bits and narrowed here, so that an overflow shows as -1 and not as
// some smaller, believable size.
int Checked(int64_t size) { return size >= 0 && size <= INT_MAX ? int(size) : -1; }

int Sum(int a, int b) { return a < 0 || b < 0 ? -1 : Checked(int64_t(a) + b); }

// A bit count out of range becomes 0xFFFF, which GetRasterSize refuses. A bare cast to WORD could
// make it valid: 65544 would turn into 8. biSize stays 0, which GetRowsOffset counts as 40 bytes.
BITMAPINFOHEADER MakeHeader(int width, int height, int bitsPerPixel, int compression) {
    return {.biWidth       = width,
            .biHeight      = height,
            .biBitCount    = WORD(bitsPerPixel < 0 || bitsPerPixel > 64 ? 0xFFFF : bitsPerPixel),
            .biCompression = DWORD(compression)};
}

// The later, longer headers hold the masks themselves.
int GetRowsOffset(const BITMAPINFOHEADER* header) {
    const bool hasMasks = header->biBitCount == 16 || header->biBitCount == 32;
    const int  palette  = GetPaletteSize(header);
    const int  length   = Checked(std::max<DWORD>(header->biSize, HeaderSize));
    // With masks, a 40-byte header has its rows at 52, but a 108-byte one has them at 108: adding
    // the 12 bytes there would skip pixels.
    return hasMasks && length >= 0 ? std::max(length, HeaderSize + palette) : Sum(length, palette);
}

int GetRowsSize(const BITMAPINFOHEADER* header) {
    const int row = GetRasterSize(header);
    // The height is negative when the top row comes first. It is widened before abs, as the lowest
    // int has no positive counterpart.
    return row < 0 ? -1 : Checked(row * std::abs(int64_t(header->biHeight)));
}

BITMAPINFO* Allocate(int size) {
    const HGLOBAL block = size < 0 ? nullptr : GlobalAlloc(size);
    return block ? static_cast<BITMAPINFO*>(GlobalLock(block)) : nullptr;
}

// Run lengths are as long as the header says; plain rows as long as their shape says.
int GetStoredSize(const BITMAPINFOHEADER* header) {
    const bool plain = header->biCompression == 0 || header->biCompression == BitFields;
    return plain ? GetDibSize(header) : GetCompressedDibSize(header);
}

BITMAPINFO* CopyBytes(const void* bytes, int size) {
    BITMAPINFO* copy = Allocate(size);
    if (copy)
        std::memcpy(static_cast<void*>(copy), bytes, size);
    return copy;
}

} // namespace

int GetRasterSize(int width, int bitsPerPixel) {
    if (width < 0 || bitsPerPixel < 0 || bitsPerPixel > 64)
        return -1;
    // Rows are padded to 4 bytes: 3 pixels of 24 bits are 72 bits, and (72 + 31) / 32 * 4 gives 12
    // bytes.
    return Checked((int64_t(width) * bitsPerPixel + 31) / 32 * 4);
}

int GetRasterSize(const BITMAPINFOHEADER* header) {
    return GetRasterSize(header->biWidth, header->biBitCount);
}

int GetPaletteEntries(int bitsPerPixel) {
    return bitsPerPixel >= 1 && bitsPerPixel < 16 ? 1 << bitsPerPixel : 0;
}

int GetPaletteEntries(const BITMAPINFOHEADER* header) {
    // A count of 0 means the full table of the depth, 256 entries for 8 bits. A 24-bit header may
    // state a count as well, and its entries then lie before the rows.
    return header->biClrUsed ? Checked(header->biClrUsed) : GetPaletteEntries(header->biBitCount);
}

int GetPaletteSize(const BITMAPINFOHEADER* header) {
    if (header->biBitCount == 16 || header->biBitCount == 32)
        return header->biCompression == BitFields ? MasksSize : 0;
    // An entry count of -1 gives -4 here, which Checked turns back into -1.
    return Checked(int64_t(sizeof(RGBQUAD)) * GetPaletteEntries(header));
}

int GetPaletteSize(int bitsPerPixel, int compression) {
    const BITMAPINFOHEADER header = MakeHeader(0, 0, bitsPerPixel, compression);
    return GetPaletteSize(&header);
}

int GetDibSize(const BITMAPINFOHEADER* header) { return Sum(GetRowsOffset(header), GetRowsSize(header)); }

int GetDibSize(int width, int height, int bitsPerPixel, int compression) {
    const BITMAPINFOHEADER header = MakeHeader(width, height, bitsPerPixel, compression);
    return GetDibSize(&header);
}

int GetCompressedDibSize(const BITMAPINFOHEADER* header) {
    return header->biSizeImage ? Sum(GetRowsOffset(header), Checked(header->biSizeImage))
                               : GetDibSize(header);
}

const BYTE* GetDibBits(const BITMAPINFOHEADER* header) {
    const int offset = GetRowsOffset(header);
    return offset < 0 ? nullptr : reinterpret_cast<const BYTE*>(header) + offset;
}

// Without as_const this overload would pick itself and never end.
BYTE* GetDibBits(BITMAPINFOHEADER* header) { return const_cast<BYTE*>(GetDibBits(&std::as_const(*header))); }

BITMAPINFO* AllocDibMem(const BITMAPINFOHEADER* header) { return Allocate(GetDibSize(header)); }

BITMAPINFO* AllocDibMem(int width, int height, int bitsPerPixel, int compression) {
    return Allocate(GetDibSize(width, height, bitsPerPixel, compression));
}

BITMAPINFO* CopyDib(const BITMAPINFOHEADER* header) {
    if (!header)
        return nullptr;
    // The size of a global block limits what its header may claim, so such a header takes the
    // checked way. Other memory is taken at its header's word and must be that large.
    if (const HGLOBAL block = GlobalHandle(header))
        return CopyDib(std::span(reinterpret_cast<const BYTE*>(header), GlobalSize(block)));
    return CopyBytes(header, GetStoredSize(header));
}

BITMAPINFO* CopyDib(std::span<const BYTE> bytes) {
    BITMAPINFOHEADER header;
    if (bytes.size() < sizeof header)
        return nullptr;
    std::memcpy(&header, bytes.data(), sizeof header);
    const int size = GetStoredSize(&header);
    // Bytes after the stated size are left out of the copy; too few bytes give null.
    return size >= 0 && size_t(size) <= bytes.size() ? CopyBytes(bytes.data(), size) : nullptr;
}

void FreeDibMem(BITMAPINFO* dib) {
    if (dib)
        GlobalFree(GlobalHandle(dib));
}

bool IsValidDibMem(const BITMAPINFO* dib) {
    const HGLOBAL block = dib ? GlobalHandle(dib) : nullptr;
    // The block must hold a whole header before GetStoredSize may read one.
    if (!dib || (block && GlobalSize(block) < HeaderSize))
        return false;
    const int size = GetStoredSize(&dib->bmiHeader);
    return size >= 0 && (!block || size_t(size) <= GlobalSize(block));
}

BITMAPINFO* DdbToDib(const HBITMAP& handle, int bitsPerPixel, const CPalette* palette) {
    CLtBitmap bitmap;
    if (!bitmap.CreateFromHBITMAP(handle))
        return nullptr;
    // The depth is only ever lowered: a request for 24 bits leaves an 8-bit bitmap as it is.
    if (bitsPerPixel > 0 && bitsPerPixel < bitmap.GetBitsPerPixel()) {
        RGBQUAD table[256];
        if (palette)
            RGBQUADFromCPalette(table, palette);
        else if (bitsPerPixel <= 8)
            CreateWebsafePalette(table, bitsPerPixel, 0, false);
        if (!bitmap.SetColourDepth(bitsPerPixel, table))
            return nullptr;
    }
    const HGLOBAL block = bitmap.CreateAsDib();
    return block ? static_cast<BITMAPINFO*>(GlobalLock(block)) : nullptr;
}

} // namespace TovixGDI
