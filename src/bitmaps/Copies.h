#pragma once

#include "src/bitmaps/Bitmap.h"

// Copies that keep what a clone or a resized clone would lose

namespace TovixGDI {

class CLtBitmap;

// A clone, or a bitmap with alpha in its pixels where the clone would lose it. Throws when there is no
// memory.
Kernel::CPtr<const CBitmap> MakeFullCopy(const CBitmap&);

// A bitmap that nobody counts, a member or a local, would be deleted by its first holder: it is copied.
// Throws when there is no memory for that.
Kernel::CPtr<const CBitmap> ShareOrCopy(const CBitmap&);

// The stored word that means transparent in a bitmap without alpha
std::optional<uint64_t> FindKey(const CBitmap&, const TovixPixels::View&);

// What has the key in `from` gets an entry of `to` that no other pixel has: one of the colour, if it can be,
// and of these the old one. None: all are taken.
std::optional<BYTE> SetClearApart(const TovixPixels::View& to, const TovixPixels::View& from, uint64_t key,
                                  std::span<const RGBQUAD> entries, COLORREF colour, int old);

// Its colours, with its transparency as alpha, that of a key colour or of an entry too. An opaque one comes
// without alpha, and a palette of greys as greys. Null when there is no memory.
Kernel::CPtr<CLtBitmap> CopyWithAlpha(const CBitmap&);

// The pixels to draw. Where a colour is transparent and the picture has no room to say so, those of a copy.
TovixPixels::View GetDrawnPixels(const CBitmap&);

// The picture, whose opacities a mask of 8 bits lessens. Both are stretched to the larger size, smoothly or
// not; inks stay inks. Throws when there is no memory.
Kernel::CPtr<CBitmap> CopyWithMask(const CBitmap&, const CBitmap& mask, bool smooth);

// Fills a bitmap of the source's layout, palette and key, but of another size. Indices and keys cannot be
// mixed: their colours are, and then go back into what they were. False when there is no memory.
bool ResizeThroughColours(const CBitmap& to, const CBitmap& from, ResampleOption::Type);

// At another size, to be looked at. Pictures with indices or a key change as by CopyWithAlpha, and all others
// keep their layout. Null when there is no memory.
Kernel::CPtr<CBitmap> CreateScaledCopy(const CBitmap&, CSize, ResampleOption::Type);

// Each pixel is a mean. Indices have none: their copy has greys, or colours. Null: no memory.
Kernel::CPtr<CBitmap> HalvePicture(const CBitmap&, int times);

// At that depth: -1 is its own, which it also keeps where it cannot have the other.
Kernel::CPtr<CBitmap> AtDepth(const Kernel::CPtr<CBitmap>&, int bitsPerPixel);

} // namespace TovixGDI
