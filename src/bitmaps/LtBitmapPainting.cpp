/*
 * Paints a bitmap onto device contexts and exports it as a packed DIB or a handle. Both stretch
 * methods clip their rectangles to the picture first, then blend either the bitmap itself or a
 * prepared copy of the part. The export works on a clone whenever it has to change anything, so
 * the bitmap itself keeps its depth and transparency. The bitmap's own device context is made on
 * first request and kept.
 */
#include "platform/base/Verify.h"
#include "platform/gdi/DeviceContext.h"
#include "platform/pixels/PixelServices.h"
#include "src/bitmaps/Copies.h"
#include "src/bitmaps/DibFunctions.h"
#include "src/bitmaps/LtBitmap.h"
#include "src/pixelops/Keys.h"

#include <cstring>

// CLtBitmap on device contexts, and as a packed DIB

namespace TovixGDI {

using Kernel::CPtr;

namespace {

constexpr COLORREF White = 0xFFFFFF;

// Cuts the source rectangle down to the picture, and the target in proportion. False: nothing is left.
bool ClipToPicture(CRect& to, CRect& from, CSize picture) {
    to.NormalizeRect();
    from.NormalizeRect();
    // The scale must come from the rectangle as it was asked for, so it is kept before the cut.
    const CRect asked = from;
    if (to.IsRectEmpty() || !from.IntersectRect(asked, CRect(CPoint(), picture)))
        return false;
    // Take a source from -50 to 150 in a picture 100 wide, and a target from 10 to 110. The scale
    // is 0.5 and the source becomes 0 to 100. The target moves by 50 * 0.5 = 25 and is 50 wide: 35
    // to 85.
    const double xScale = double(to.Width()) / asked.Width(), yScale = double(to.Height()) / asked.Height();
    const CSize  shift(RoundHalfUp((double(from.left) - asked.left) * xScale),
                       RoundHalfUp((double(from.top) - asked.top) * yScale));
    to = CRect(to.TopLeft() + shift,
               CSize(RoundHalfUp(from.Width() * xScale), RoundHalfUp(from.Height() * yScale)));
    // A thin remainder can round to no pixels at all.
    return !to.IsRectEmpty();
}

void Blend(CDC* dc, const CRect& to, const CBitmap& picture, const CRect& from, BYTE opacity = 255,
           bool ignoreAlpha = false) {
    // Naming the base class bypasses the virtual call. Otherwise CLtBitmap's override, which
    // itself ends here, would call itself without end.
    picture.CBitmap::StretchBlendToDevice(dc, to.left, to.top, to.Width(), to.Height(), from.left, from.top,
                                          from.Width(), from.Height(), opacity, ignoreAlpha);
}

} // namespace

CDC* CLtBitmap::GetBitmapDC() {
    if (!IsValid())
        return nullptr;
    allowHBitmap = true;
    if (!context)
        context = std::make_unique<CDC>(GetHBITMAP());
    else if (!context->Pixels())
        context->SelectBitmap(GetHBITMAP());
    return context.get();
}

// The CDC object survives without pixels, so a pointer from GetBitmapDC stays valid, and the next
// GetBitmapDC selects the pixels again. DeleteBitmapDC destroys the object.
void CLtBitmap::ResetBitmapDC() {
    if (context)
        context->SelectBitmap(nullptr);
}

void CLtBitmap::DeleteBitmapDC() { context = nullptr; }

void CLtBitmap::PaintToDevice(CDC* dc, const CRect& to, const CRect& from) const {
    PaintToDevice(dc, to.left, to.top, to.Width(), to.Height(), from.left, from.top, from.Width(),
                  from.Height());
}

// That part of the picture, smoothed to another size, as a device can blend it; null when there is no memory
CPtr<CBitmap> CLtBitmap::CopyPart(const CRect& part, CSize size) const {
    if (part == CRect(0, 0, Width(), Height()))
        return CreateScaledCopy(*this, size, ResampleOption::Smooth);
    const auto cut = boost::static_pointer_cast<CLtBitmap>(CreateBlank(part.Width(), part.Height()));
    if (!cut || !cut->CopyBitsFrom(this, part))
        return nullptr;
    cut->CopyTransparency(*this);
    // The part takes over the answer for the whole picture. Cut from a clear corner, its alpha is
    // 0 throughout, and a fresh scan could take that for alpha that nobody has set.
    cut->SetTransparent(IsTransparent());
    return CreateScaledCopy(*cut, size, ResampleOption::Smooth);
}

// A device only repeats and drops pixels, so what shrinks is resampled first. It knows alpha, but no keys.
void CLtBitmap::StretchToDevice(CDC* dc, int x, int y, int width, int height, int fromX, int fromY,
                                int fromWidth, int fromHeight, DWORD flags) const {
    CRect to(CPoint(x, y), CSize(width, height)), from(CPoint(fromX, fromY), CSize(fromWidth, fromHeight));
    if (!dc || !ClipToPicture(to, from, Size()))
        return;
    // The clone has 24 bits and so cannot enter this branch again. When it cannot be made, nothing
    // is painted.
    if (GetBitsPerPixel() >= 32 && (flags & PaintWithoutAlpha)) {
        const CPtr<CLtBitmap> opaque = Clone();
        if (opaque && opaque->SetColourDepth(24))
            opaque->PaintToDevice(dc, to, from);
        return;
    }

    // One shrinking side is enough: 400 by 300 onto 100 by 600 is resampled to 100 by 600. A
    // picture with a key that only grows is copied at its source size, and the device enlarges it.
    const bool          shrinks = to.Width() < from.Width() || to.Height() < from.Height();
    const CSize         size    = shrinks ? to.Size() : from.Size();
    const CPtr<CBitmap> copy    = shrinks || hasTransparentColour ? CopyPart(from, size) : nullptr;
    // Without memory for the copy the bitmap is painted directly, which is rougher and ignores the
    // key.
    if (copy)
        Blend(dc, to, *copy, CRect(CPoint(), size));
    else
        Blend(dc, to, *this, from);
}

void CLtBitmap::StretchBlendToDevice(CDC* dc, int x, int y, int width, int height, int fromX, int fromY,
                                     int fromWidth, int fromHeight, BYTE opacity, bool ignoreAlpha) const {
    CRect to(CPoint(x, y), CSize(width, height)), from(CPoint(fromX, fromY), CSize(fromWidth, fromHeight));
    if (!dc || !ClipToPicture(to, from, Size()))
        return;
    // Unlike in StretchToDevice, every change of size is resampled here, enlarging too, and a
    // missing copy means that nothing is painted.
    if (to.Size() == from.Size() && (!hasTransparentColour || ignoreAlpha))
        return Blend(dc, to, *this, from, opacity, ignoreAlpha);
    const CPtr<CBitmap> copy = CopyPart(from, to.Size());
    if (TC_VERIFY(copy))
        Blend(dc, to, *copy, CRect(CPoint(), to.Size()), opacity, ignoreAlpha);
}

void CLtBitmap::LayOnWhite() {
    const TovixPixels::View view = *this;
    COLORREF                key;
    // With a palette it is enough to make one entry white; no pixel is touched.
    if (int index; IsPalette(view.layout) && GetTransparencyIndex(index)) {
        const RGBQUAD white = TovixPixels::ToQuad(White);
        SetPalette(&white, 1, index);
    } else if (!Describe(view.layout).alpha && GetTransparencyColour(key)) {
        ReplaceKeyColour(view, view, {key, White});
    } else {
        // For inks 0 means no ink, which is the white of the paper.
        Kernel::BlendMatteWithAlpha(view, IsInk(view.layout) ? 0 : White);
    }
    // This comes last because the getters above still need the key.
    hasTransparentColour = false;
    SetTransparent(false);
}

HGLOBAL CLtBitmap::CreateAsDib(int bitsPerPixel) const {
    const bool            changes = bitsPerPixel != -1 && bitsPerPixel != GetBitsPerPixel();
    // With the same depth and nothing transparent there is no copy, and the bitmap's own store is
    // packed.
    const CPtr<CLtBitmap> copy    = changes || IsTransparent() ? Clone() : nullptr;
    if (!copy && (changes || IsTransparent()))
        return nullptr;
    // White goes in before the palette is built, so that the palette is chosen from the colours
    // that will be seen.
    if (IsTransparent())
        copy->LayOnWhite();
    if (changes) {
        RGBQUAD    table[256];
        // Only a step down to a palette needs chosen colours: 24 to 8 bits builds a table, 4 to 8
        // does not.
        const bool fewer = bitsPerPixel <= 8 && bitsPerPixel < GetBitsPerPixel();
        if (fewer && !BuildQuantizedPalette(bitsPerPixel, table, copy.get()))
            return nullptr;
        if (IsMono() && GetBitsPerPixel() <= 8)
            copy->SetColourOrder(Kernel::ColourOrder::Bgr); // or 16 bits would be grey and alpha
        if (!copy->SetColourDepth(bitsPerPixel, fewer ? table : nullptr))
            return nullptr;
    }

    // Most readers take no alpha, so the colours lie on white already; the others still find it.
    if (IsTransparent())
        Kernel::CopyAlpha(*copy, *this);
    const HBITMAP           store = (copy ? *copy : *this).GetHBITMAP();
    const std::vector<BYTE> packed =
        store ? TovixPixels::ToDib(*store, 0, TovixPixels::ToDotsPerMetre(resolution)) : std::vector<BYTE>();
    const HGLOBAL block = packed.empty() ? nullptr : GlobalAlloc(packed.size());
    if (block)
        std::memcpy(GlobalLock(block), packed.data(), packed.size());
    return block;
}

HBITMAP CLtBitmap::CreateHBitmap(const BITMAPINFO& info, BYTE*& bits) {
    const auto*                   head  = reinterpret_cast<const BYTE*>(&info);
    const TovixPixels::PixelStore shape = TovixPixels::DescribeDib({head, GetDibBits(&info.bmiHeader)});
    // A positive height in a DIB header means that the bottom row comes first.
    const HBITMAP made = TovixPixels::PixelStore::Make(shape.width, shape.height, shape.layout,
                                                       info.bmiHeader.biHeight > 0, shape.palette);
    // The pointer leads into the new bitmap and is good only as long as that lives.
    bits               = made ? made->bits : nullptr;
    return made;
}

HBITMAP CLtBitmap::CreateHBitmap(const BITMAPINFO& info, void* section) {
    BYTE* bits;
    return section ? nullptr : CreateHBitmap(info, bits);
}

HBITMAP CLtBitmap::CreateAsHBITMAP() const {
    const CPtr<CLtBitmap> copy = Clone();
    // The clone ends here, but the handle shares its store and keeps the pixels alive.
    return copy ? copy->GetHBITMAP() : nullptr;
}

} // namespace TovixGDI
