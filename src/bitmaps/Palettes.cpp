/*
 * Builds colour tables for bitmaps of 1 to 8 bits a pixel and turns them into CPalette objects and
 * back. The functions that return a palette fill a local table of 256 with their namesake and wrap
 * as many entries as the depth allows. The reserved byte of an entry travels along as the
 * palette's flags, so the mark of a transparent entry survives the way there and back.
 */
#include "src/bitmaps/Palettes.h"

#include "platform/base/Verify.h"
#include "platform/gdi/Objects.h"

#include <algorithm>

namespace TovixGDI {

namespace {

constexpr int MostEntries = 256;

constexpr RGBQUAD Entry(int red, int green, int blue, BYTE mark = 0) {
    return {BYTE(blue), BYTE(green), BYTE(red), mark};
}

// A COLORREF has red in its lowest byte, an RGBQUAD has blue first: 0x0000FF becomes the entry 0,
// 0, 255.
constexpr RGBQUAD Transparent(COLORREF colour) {
    return Entry(colour & 255, colour >> 8 & 255, colour >> 16 & 255, TransparentEntry);
}

// Bit 0 is blue, 1 green, 2 red, 3 bright; 7 and 8 are the two greys.
constexpr RGBQUAD BasicColour(int index) {
    // By the rule below, 7 would be the grey of 128 and 8 would be black a second time, hence the
    // two exceptions.
    if (index == 7)
        return Entry(192, 192, 192);
    if (index == 8)
        return Entry(128, 128, 128);
    // For example 4 gives dark red (128, 0, 0) and 12, which is 8 + 4, bright red (255, 0, 0).
    const int level = index & 8 ? 255 : 128;
    return Entry(index & 4 ? level : 0, index & 2 ? level : 0, index & 1 ? level : 0);
}

int CountEntries(int bitsPerPixel) {
    return TC_VERIFY(bitsPerPixel >= 1 && bitsPerPixel <= 8) ? 1 << bitsPerPixel : 0;
}

} // namespace

const std::array<RGBQUAD, 256>& GetStandardPalette() {
    static constexpr auto palette = [] {
        std::array<RGBQUAD, MostEntries> entries;
        auto                             next = entries.begin();
        for (int i = 0; i < 16; ++i)
            *next++ = BasicColour(i);
        // Red changes slowest and blue fastest; 51 is 255 / 5, so i = 215 ends at white, in entry
        // 231.
        for (int i = 0; i < 216; ++i)
            *next++ = Entry(i / 36 * 51, i / 6 % 6 * 51, i % 6 * 51);
        // 256 - 16 - 216 leaves 24 entries, the greys 8, 18 and so on up to 238.
        for (int grey = 8; next != entries.end(); grey += 10)
            *next++ = Entry(grey, grey, grey);
        return entries;
    }();
    return palette;
}

bool IsGreyRamp(std::span<const RGBQUAD> palette) {
    if (palette.size() != MostEntries)
        return false;
    for (int i = 0; i < MostEntries; ++i)
        if (TovixPixels::ToColour(palette[i]) != RGB(i, i, i))
            return false;
    return true;
}

std::unique_ptr<CPalette> PaletteFromRGBQUAD(const RGBQUAD* table, int count) {
    if (!table || count <= 0)
        return nullptr;
    LOGPALETTE description;
    for (const RGBQUAD& entry : std::span(table, count))
        description.palPalEntry.push_back({entry.rgbRed, entry.rgbGreen, entry.rgbBlue, entry.rgbReserved});
    auto palette = std::make_unique<CPalette>();
    return palette->CreatePalette(&description) ? std::move(palette) : nullptr;
}

int RGBQUADFromCPalette(RGBQUAD* table, const CPalette* palette) {
    PALETTEENTRY entries[MostEntries];
    const int    count = palette ? palette->GetPaletteEntries(0, MostEntries, entries) : 0;
    for (int i = 0; i < count; ++i) {
        const PALETTEENTRY& entry = entries[i];
        // Other flags of the palette are dropped, as they would be taken for marks of the table.
        table[i] = Entry(entry.peRed, entry.peGreen, entry.peBlue, entry.peFlags & TransparentEntry);
    }
    // The table needs room for 256 entries whatever the palette's size; for a null palette all of
    // them are marked as beyond the end.
    std::fill(table + count, table + MostEntries, Entry(0, 0, 0, EntryBeyondTheEnd));
    return count;
}

// The transparent entry costs one grey and the others spread over the rest: with 4 bits, 15 greys
// in steps of 255 / 14, from 0 to 255. Entries past the depth's count are left untouched.
void CreateGrayPalette(RGBQUAD* table, int bitsPerPixel, COLORREF transparent, bool useTransparent) {
    int greys = CountEntries(bitsPerPixel);
    if (greys && useTransparent) {
        *table++ = Transparent(transparent);
        --greys;
    }
    for (int i = 0; i < greys; ++i) {
        // With 1 bit and a transparent colour a single grey is left; the maximum avoids a division
        // by zero and makes it black.
        const int grey = i * 255 / std::max(greys - 1, 1);
        table[i]       = Entry(grey, grey, grey);
    }
}

std::unique_ptr<CPalette> CreateGrayPalette(int bitsPerPixel, COLORREF transparent, bool useTransparent) {
    RGBQUAD table[MostEntries];
    CreateGrayPalette(table, bitsPerPixel, transparent, useTransparent);
    return PaletteFromRGBQUAD(table, CountEntries(bitsPerPixel));
}

void CreateWebsafePalette(RGBQUAD* table, int bitsPerPixel, COLORREF transparent, bool useTransparent) {
    const int count = CountEntries(bitsPerPixel);
    if (count >= 16)
        std::copy_n(GetStandardPalette().begin(), count, table);
    else if (count)
        CreateGrayPalette(table, bitsPerPixel, 0, false);
    // Here the colour replaces entry 0, which is black in both tables, and the other entries keep
    // their places.
    if (count && useTransparent)
        table[0] = Transparent(transparent);
    std::fill(table + count, table + MostEntries, Entry(0, 0, 0, EntryBeyondTheEnd));
}

std::unique_ptr<CPalette> CreateWebsafePalette(int bitsPerPixel, COLORREF transparent, bool useTransparent) {
    RGBQUAD table[MostEntries];
    CreateWebsafePalette(table, bitsPerPixel, transparent, useTransparent);
    return PaletteFromRGBQUAD(table, CountEntries(bitsPerPixel));
}

// The middle of the widest gap between the colours taken as numbers
COLORREF FindUnusedColour(const RGBQUAD* table, int count) {
    // Both ends of the range are put in, so an empty table gives 0x7FFFFF. Even 256 colours leave
    // a gap of more than 65000, so its middle is none of them.
    std::vector<COLORREF> used{0, 0xFFFFFF};
    for (int i = 0; i < count; ++i)
        used.push_back(TovixPixels::ToColour(table[i]));
    std::ranges::sort(used);

    COLORREF start = 0, widest = 0;
    for (size_t i = 1; i < used.size(); ++i)
        if (used[i] - used[i - 1] > widest) {
            start  = used[i - 1];
            widest = used[i] - start;
        }
    return start + widest / 2;
}

} // namespace TovixGDI
