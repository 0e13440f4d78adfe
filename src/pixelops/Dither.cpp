#include "src/pixelops/Dither.h"

#include "platform/base/GlobalMemory.h"
#include "platform/base/Verify.h"
#include "platform/pixels/PixelRows.h"
#include "platform/pixels/PixelServices.h"
#include "src/bitmaps/Bitmap.h"
#include "src/pixelops/ErrorDiffusion.h"

#include <cstring>

namespace TovixGDI {

using namespace pixels;

namespace {

// Each channel goes to a multiple of 4, whatever the target holds: up where its two low bits exceed the
// threshold. Of an 8 x 8 Bayer matrix those two bits see only the 2 x 2 pattern.
template <class Colour>
void StepOrdered(Colour* colours, int count, int x, int y) {
    constexpr unsigned thresholds[2][2] = {{0, 2}, {3, 1}};
    constexpr int      lowBits          = sizeof(Colour) * 2 - 8;
    const unsigned     even = thresholds[y & 1][0], odd = thresholds[y & 1][1];
    for (int i = 0; i < count; ++i) {
        const unsigned raise = 3 - ((x + i) & 1 ? odd : even);
        const auto     step  = [&](int channel) {
            return std::min(((Channel(colours[i], channel) >> lowBits) + raise) & ~3u, 255u) << lowBits;
        };
        colours[i] = Pack<Colour>(step(0), step(1), step(2), Channel(colours[i], 3));
    }
}

bool DitherOrdered(const View& to, const View& from) {
    return WithWorkingColour(
        to, from, [&]<class Colour>(Colour) { return ColourPass<Colour>(to, from, StepOrdered<Colour>); });
}

// A DIB of 16 bits without masks is 5-5-5, which no layout covers: it is filled as 5-6-5 and repacked.
void DitherInto555(std::span<BYTE> packed, const PixelStore& shape, const View& from, DitherMode mode) {
    PixelStore rows = shape;
    rows.layout     = Layout::Rgb16;
    rows.bits       = packed.data() + DibRowsOffset(packed);
    rows.stride     = (shape.width + 1) / 2 * 4;
    const CRect area(0, 0, from.width, from.height);
    if (DitherPixels(rows, from, mode))
        ChangeStored(rows, &area, [](uint64_t word) { return (word >> 6) << 5 | (word & 31); });
}

bool Is555(std::span<const BYTE> packed) {
    BITMAPINFOHEADER header;
    std::memcpy(&header, packed.data(), std::min(sizeof header, packed.size()));
    return header.biSize >= sizeof header && header.biBitCount == 16 && header.biCompression == 0;
}

} // namespace

bool DitherPixels(const View& to, const View& from, DitherMode mode) {
    if (!TC_VERIFY(mode >= DitherMode::None && mode <= DitherMode::FloydSteinberg))
        return false;
    const Model model     = Describe(to.layout).model;
    const bool  unchanged = (model == Model::Palette || model == Model::Cmyk) && HaveSameStoredForm(to, from);
    if (mode == DitherMode::Ordered && !unchanged)
        return DitherOrdered(to, from);
    if (mode == DitherMode::FloydSteinberg && !unchanged && (model == Model::Palette || model == Model::Grey))
        return DiffuseErrors(to, from);
    return Kernel::ConvertPixels(to, from);
}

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
