#pragma once

#include "platform/pixels/View.h"

// Reading and writing runs of pixels. Nothing is clipped here but what gather is asked for.

namespace TovixPixels {

// Working colours: red lowest, then green, blue, alpha. A layout without alpha reads 0 there.
using Colour32 = uint32_t; // 8 bits each
using Colour64 = uint64_t; // 16 bits each; only layouts with 16-bit channels have these rows

template <class Colour>
constexpr unsigned Channel(Colour colour, int index) {
    constexpr int bits = sizeof(Colour) * 2;
    return unsigned(colour >> index * bits) & ((1u << bits) - 1);
}

template <class Colour>
constexpr Colour Pack(unsigned red, unsigned green, unsigned blue, unsigned alpha) {
    constexpr int bits = sizeof(Colour) * 2;
    return Colour(red) | Colour(green) << bits | Colour(blue) << 2 * bits | Colour(alpha) << 3 * bits;
}

template <class Colour>
constexpr unsigned fullChannel = Channel(~Colour(0), 0);

template <class Colour>
constexpr Colour alphaBits = Pack<Colour>(0, 0, 0, fullChannel<Colour>);

// Each channel times 256, and back to its high byte
constexpr Colour64 Widen(Colour32 c) {
    return Pack<Colour64>(Channel(c, 0), Channel(c, 1), Channel(c, 2), Channel(c, 3)) << 8;
}

constexpr Colour32 Narrow(Colour64 c) {
    return Pack<Colour32>(Channel(c, 0) >> 8, Channel(c, 1) >> 8, Channel(c, 2) >> 8, Channel(c, 3) >> 8);
}

// Row buffers on the stack hold so many pixels.
constexpr int runLength = 512;

// One layout's rows as colours
template <class Colour>
struct ColourRows {
    void (*read)(const View&, int x, int y, int count, Colour*);
    void (*write)(const View&, int x, int y, int count, const Colour*);
    void (*gather)(const View&, const int* xs, const int* ys, int count, Colour*); // outside the bitmap: 0
};

// One layout's rows as they are stored, a word a pixel
struct StoredRows {
    void (*read)(const View&, int x, int y, int count, uint64_t*);
    void (*write)(const View&, int x, int y, int count, const uint64_t*);
    void (*gather)(const View&, const int* xs, const int* ys, int count, uint64_t*); // outside the bitmap: 0
    uint64_t alpha;                                                                  // the bits that hold it
};

// Null entries: the layout has no such rows.
template <class Colour>
const ColourRows<Colour>& GetColourRows(Layout);
const StoredRows&         GetStoredRows(Layout);

// A colour as the layout stores it. Inks take the word as it is; palettes understand PALETTEINDEX.
uint64_t GetStoredForm(const View&, Colour32);

// The word that writing a colour leaves: inks through the mapper, palettes by the nearest entry
template <class Colour>
uint64_t Encode(const View&, Colour);

// Colours with alpha as it counts: full where the view has no transparency, else from the plane, the pixel
// or the transparent index. Colour64 only for layouts with 16-bit channels.
template <class Colour>
void ReadAsSeen(const View&, int x, int y, int count, Colour*);

// The same for scattered pixels, which all lie inside the bitmap
template <class Colour>
void GatherAsSeen(const View&, const int* xs, const int* ys, int count, Colour*);

// Do the stored words of one mean the same colours in the other? Inks may differ in how they keep alpha.
bool HaveSameStoredForm(const View&, const View&);

} // namespace TovixPixels
