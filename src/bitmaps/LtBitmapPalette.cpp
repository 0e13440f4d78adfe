/*
 * Reads, replaces and builds the colour table of a CLtBitmap and converts its pixels between
 * depths. The table sits in the store that Shape() gives, while coloursUsed says how many of its
 * entries count, so the two must change together. SetColourDepth chooses an order and a table,
 * fills a second bitmap, carries transparency over as alpha or as a palette entry, and then takes
 * the result with TransferFromTemp. Until that call this bitmap is still the source, so whatever
 * depends on the old pixels or key has to be worked out before it.
 */
#include "platform/base/Verify.h"
#include "platform/gdi/DeviceContext.h"
#include "platform/pixels/PixelRows.h"
#include "platform/pixels/PixelServices.h"
#include "src/bitmaps/Copies.h"
#include "src/bitmaps/LtBitmap.h"
#include "src/bitmaps/Palettes.h"
#include "src/pixelops/Dither.h"
#include "src/pixelops/Keys.h"
#include "src/pixelops/PaletteBuild.h"

#include <algorithm>
#include <cstring>

// CLtBitmap: palettes and changes of depth

namespace TovixGDI {

using namespace Kernel::ColourOrder;
using Kernel::CPtr;

namespace {

// Grey and GreyAlpha change into each other between 8 and 16 bits, so greys stay greys. Inks are
// given up at 8 bits or fewer, and an order that has no layout at the new depth falls back to Bgr.
CBitmap::Order OrderAtDepth(CBitmap::Order order, int bitsPerPixel) {
    if (order == Grey && bitsPerPixel == 16)
        return GreyAlpha;
    if (order == GreyAlpha && bitsPerPixel == 8)
        return Grey;
    const bool inksLost = (order == Cmyk || order == Kymc) && bitsPerPixel <= 8;
    return inksLost || TovixPixels::GetLayout(bitsPerPixel, order) == TovixPixels::Layout::None ? Bgr : order;
}

} // namespace

RGBQUAD* CLtBitmap::GetPalette() const { return coloursUsed ? Shape()->palette.data() : nullptr; }
int      CLtBitmap::GetPaletteSize() const { return coloursUsed; }

bool CLtBitmap::RequiresPalette() const {
    return GetBitsPerPixel() == 8 ? IsGreyRamp(Shape()->palette) : GetBitsPerPixel() < 8;
}

// An index outside the used entries gives 0, which is also black, so the result alone does not
// reveal a bad index.
COLORREF CLtBitmap::GetPaletteColour(int index) const {
    return index >= 0 && index < coloursUsed ? TovixPixels::ToColour(GetPalette()[index]) : 0;
}

// The match is exact and the lowest matching index wins. Without a match, index keeps the value it
// had.
bool CLtBitmap::GetColourIndex(const COLORREF& colour, int& index) const {
    for (int i = 0; i < coloursUsed; ++i)
        if (GetPaletteColour(i) == colour) {
            index = i;
            return true;
        }
    return false;
}

std::unique_ptr<CPalette> CLtBitmap::GetCPalette() const {
    return PaletteFromRGBQUAD(GetPalette(), coloursUsed);
}

bool CLtBitmap::SetPalette(const RGBQUAD* colours, int count, int first) {
    if (!TC_VERIFY(HasPalette()) || context)
        return false;
    const int entries = int(Shape()->palette.size());
    if (!colours || count < 0 || first < 0 || first >= entries)
        return false;
    // The count is cut to the room that is left: with 16 entries, first 10 and count 10, six are
    // copied and coloursUsed becomes 16.
    count = std::min(count, entries - first);
    // The regions may overlap, as when a caller passes part of this same table, hence memmove.
    std::memmove(GetPalette() + first, colours, count * sizeof(RGBQUAD));
    // Replacing a few entries at the front must not shorten the used part.
    coloursUsed = std::max(coloursUsed, first + count);
    return true;
}

bool CLtBitmap::SetPalette(const CPalette* palette) {
    RGBQUAD table[256];
    return palette && SetPalette(table, RGBQUADFromCPalette(table, palette), 0);
}

void CLtBitmap::SetGreyScalePalette() {
    const std::span<const RGBQUAD> greys = TovixPixels::GreyPalette(GetBitsPerPixel());
    SetPalette(greys.data(), int(greys.size()), 0);
}

void CLtBitmap::SetInverseGreyscalePalette() {
    if (!HasPalette())
        return;
    // This comes before the call below because GetPalette returns null while coloursUsed is 0.
    coloursUsed = int(Shape()->palette.size());
    GetInverseGrayscalePalette(GetPalette(), coloursUsed);
}

// Turns each index into the green level of its entry and makes the table a ramp. With invert, both
// are flipped, so the picture looks the same: green 200 is stored as 55, and entry 55 then holds
// 200. False can also mean that the work was done but some pixel's colour was not a grey.
bool CLtBitmap::MakeSimpleGreyScale(bool invert) {
    if (!allocated || GetBitsPerPixel() != 8)
        return false;
    const HBITMAP           store = GetHBITMAP();
    const TovixPixels::View view  = *store;
    const BYTE              flip  = invert ? 255 : 0;
    // The key must be translated while the old table is still there; the loop at the end
    // overwrites it.
    if (int index; GetTransparencyIndex(index))
        transparentColour = PALETTEINDEX(store->palette[index].rgbGreen ^ flip);

    bool grey = true;
    for (int y = 0; y < view.height; ++y)
        for (BYTE& pixel : std::span(view.Row(y), view.width)) {
            const RGBQUAD entry = store->palette[pixel];
            grey                = grey && entry.rgbBlue == entry.rgbGreen && entry.rgbGreen == entry.rgbRed;
            pixel               = entry.rgbGreen ^ flip;
        }

    coloursUsed = 256;
    for (int i = 0; i < coloursUsed; ++i) {
        RGBQUAD& entry = store->palette[i];
        entry.rgbBlue = entry.rgbGreen = entry.rgbRed = BYTE(i ^ flip);
    }
    return grey;
}

// Greys, inks and indices have no red and blue to exchange.
void CLtBitmap::SwapColourOrder() {
    if (!IsBGR() && !IsRGB())
        return;
    if (GetBitsPerPixel() > 8)
        Kernel::SwapColourOrder(*this);
    SetColourOrder(IsBGR() ? Rgb : Bgr);
}

// Returns the number of entries written, 0 if there is no source or no table could be gathered.
// Otherwise the table is filled up to its full size, 16 entries for 4 bits, so out needs room for
// that many.
int CLtBitmap::BuildQuantizedPalette(int bitsPerPixel, RGBQUAD* out, const CBitmap* source,
                                     COLORREF reservedColour, bool reserve) {
    if (!source)
        return 0;
    TovixPixels::View pixels = source->GetSourceView();
    pixels.alphaCounts       = false; // each pixel counts
    auto table = GatherPalette(pixels, bitsPerPixel, reserve ? std::optional(reservedColour) : std::nullopt);
    if (!table.empty())
        table.resize(size_t(1) << bitsPerPixel);
    std::ranges::copy(table, out);
    return int(table.size());
}

// The pixels of the transparent colour become white holes in a bitmap that has alpha.
void CLtBitmap::MoveKeyInto(const CLtBitmap& deeper) const {
    const TovixPixels::View from = *this;
    // With a palette the key is an index; without one it is the stored form of transparentColour.
    // A palette that has no transparent entry leaves the alpha of the deeper bitmap as it is.
    if (int index; GetTransparencyIndex(index))
        SetAlphaFromKeyColour(deeper, from, {uint64_t(index)});
    else if (!HasPalette())
        SetAlphaFromKeyColour(deeper, from, {TovixPixels::GetStoredForm(from, transparentColour)});
}

// Gives the entry that stands for transparency in the shallow copy, or nothing if this bitmap has
// no key or no entry could be set apart. The value of old stays -1 when the key is not an index.
std::optional<BYTE> CLtBitmap::SetClearApart(const CLtBitmap& shallow) const {
    const auto key    = FindKey(*this, *this);
    COLORREF   colour = 0;
    int        old    = -1;
    if (!key || !GetTransparencyColour(colour))
        return {};
    GetTransparencyIndex(old);
    return TovixGDI::SetClearApart(shallow, *this, *key,
                                   {shallow.GetPalette(), size_t(shallow.GetPaletteSize())}, colour, old);
}

bool CLtBitmap::SetColourDepth(int bitsPerPixel, const RGBQUAD* colours, int ditherMode) {
    const int current = GetBitsPerPixel();
    if (!allocated || bitsPerPixel == current)
        return allocated;
    if (bitsPerPixel < 1)
        return false;
    const Order order    = OrderAtDepth(GetColourOrder(), bitsPerPixel);
    const bool  indexed  = IsPalette(TovixPixels::GetLayout(bitsPerPixel, order));
    const bool  reducing = bitsPerPixel < current && bitsPerPixel <= 8;
    // True when indices move to a deeper palette layout, as from 4 to 8 bits, and the caller gave
    // no colours. The old table and the old indices then serve as they are.
    const bool  widening = indexed && !colours && !reducing;

    RGBQUAD table[256];
    // Without given colours a table is quantized from the pixels, which requires a source deeper
    // than 8 bits: going from 8 to 4 with null colours returns false.
    if (widening)
        std::ranges::copy(Shape()->palette, table);
    else if (indexed && !colours &&
             (!TC_VERIFY(current > 8) || !BuildQuantizedPalette(bitsPerPixel, table, this)))
        return false;
    const CPtr<CLtBitmap> result = Make(Width(), Height(), bitsPerPixel, order, GetBitmapOrigin(),
                                        !indexed  ? nullptr
                                        : colours ? colours
                                                  : table);
    if (!result)
        return false;

    // Alpha that does not count travels too: it may be switched on again.
    const TovixPixels::View from      = *this;
    TovixPixels::View       to        = *result;
    const bool              fromAlpha = Describe(from.layout).alpha, getsAlpha = Describe(to.layout).alpha;
    const bool              hadAlpha = fromAlpha && IsTransparent();
    to.alphaCounts                   = !fromAlpha || hadAlpha;

    // Under a longer palette every index stays what it is, the transparent one too.
    const auto keep = [](uint64_t, uint64_t index) { return index; };
    if (widening ? !TovixPixels::StoredPass(to, from, keep)
                 : !DitherPixels(to, from, reducing ? DitherMode(ditherMode) : DitherMode::None))
        return false;

    // Fresh alpha starts opaque; MoveKeyInto then cuts the holes, so it has to come second.
    if (getsAlpha && !fromAlpha)
        result->SetAlphaToValue(255);
    if (getsAlpha && hasTransparentColour)
        MoveKeyInto(*result);

    // Only 32 bits of colours can be looked at later; any other alpha must be declared now.
    const bool staysTransparent = getsAlpha && (hasTransparentColour || hadAlpha);
    if (hasTransparentColour && !widening) {
        auto entry = bitsPerPixel <= 8 ? SetClearApart(*result) : std::nullopt;
        if (!entry && indexed && !colours &&
            bitsPerPixel > 1) { // once more, with an entry that no pixel gets
            COLORREF clear = 0;
            GetTransparencyColour(clear);
            const int count = BuildQuantizedPalette(bitsPerPixel, table, this, clear, true);
            // The reserved entry comes first in the table and is rotated to the end. At 4 bits it
            // moves from 0 to 15, and the view's palette is then cut to 15 entries, so that
            // dithering cannot choose it for an opaque pixel.
            std::rotate(table, table + 1, table + count);
            table[count - 1].rgbReserved = 0;
            result->SetPalette(table, count, 0);
            to.palette = to.palette.first(count - 1);
            if (!DitherPixels(to, from, DitherMode(ditherMode)))
                return false;
            entry = SetClearApart(*result);
        }
        // Above 8 bits no entry was sought, so the colour key ends here and alpha, where the
        // layout has it, takes over. This is the first change to this bitmap: the failures above
        // leave it as it was.
        hasTransparentColour = entry.has_value();
        transparentColour    = PALETTEINDEX(entry.value_or(0));
    }
    TransferFromTemp(result);
    transparent       = staysTransparent;
    transparencyKnown = staysTransparent || (getsAlpha && fromAlpha);
    return true;
}

} // namespace TovixGDI
