#include "platform/base/Verify.h"
#include "platform/gdi/DeviceContext.h"
#include "platform/pixels/PixelServices.h"
#include "src/bitmaps/DibFunctions.h"
#include "src/bitmaps/LtBitmap.h"

#include <cstring>

// CLtBitmap on device contexts, and as a packed DIB

namespace TovixGDI {

using Kernel::CPtr;

namespace {

// Cuts the source rectangle down to the picture, and the target in proportion. False: nothing is left.
bool ClipToPicture(CRect& to, CRect& from, CSize picture) {
    to.NormalizeRect();
    from.NormalizeRect();
    const CRect asked = from;
    if (to.IsRectEmpty() || !from.IntersectRect(asked, CRect(CPoint(), picture)))
        return false;
    const double xScale = double(to.Width()) / asked.Width(), yScale = double(to.Height()) / asked.Height();
    const CSize  shift(RoundHalfUp((double(from.left) - asked.left) * xScale),
                       RoundHalfUp((double(from.top) - asked.top) * yScale));
    to = CRect(to.TopLeft() + shift,
               CSize(RoundHalfUp(from.Width() * xScale), RoundHalfUp(from.Height() * yScale)));
    return !to.IsRectEmpty();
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

void CLtBitmap::ResetBitmapDC() {
    if (context)
        context->SelectBitmap(nullptr);
}

void CLtBitmap::DeleteBitmapDC() { context = nullptr; }

void CLtBitmap::PaintToDevice(CDC* dc, const CRect& to, const CRect& from) const {
    PaintToDevice(dc, to.left, to.top, to.Width(), to.Height(), from.left, from.top, from.Width(),
                  from.Height());
}

// That part of the picture at another size, smoothed; null when there is no memory
CPtr<CLtBitmap> CLtBitmap::ResizePart(const CRect& part, CSize size) const {
    if (part == CRect(0, 0, Width(), Height()))
        return CreateResizedClone(size.cx, size.cy, ResampleOption::Smooth);
    const auto cut = boost::static_pointer_cast<CLtBitmap>(CreateBlank(part.Width(), part.Height()));
    if (!cut || !cut->CopyBitsFrom(this, part))
        return nullptr;
    cut->CopyTransparency(*this);
    cut->SetTransparent(IsTransparent());
    return cut->Resize(size.cx, size.cy, ResampleOption::Smooth) ? cut : nullptr;
}

// A device only repeats and drops pixels, so what shrinks is resampled first.
void CLtBitmap::StretchToDevice(CDC* dc, int x, int y, int width, int height, int fromX, int fromY,
                                int fromWidth, int fromHeight, DWORD flags) const {
    CRect to(CPoint(x, y), CSize(width, height)), from(CPoint(fromX, fromY), CSize(fromWidth, fromHeight));
    if (!dc || !ClipToPicture(to, from, Size()))
        return;
    if (GetBitsPerPixel() >= 32 && (flags & PaintWithoutAlpha)) {
        const CPtr<CLtBitmap> opaque = Clone();
        if (opaque && opaque->SetColourDepth(24))
            opaque->PaintToDevice(dc, to, from);
        return;
    }

    const bool whole   = CSize(fromWidth, fromHeight) == Size();
    const bool grows   = to.Width() > from.Width() && to.Height() > from.Height();
    const bool shrinks = to.Width() < from.Width() || to.Height() < from.Height();
    if (to.Size() != from.Size() && whole && !grows && GetBitsPerPixel() == 32 && IsTransparent()) {
        StretchBlendToDevice(dc, to.left, to.top, to.Width(), to.Height(), from.left, from.top, from.Width(),
                             from.Height(), 255, false);
    } else if (const CPtr<CLtBitmap> shrunk = shrinks ? ResizePart(from, to.Size()) : nullptr) {
        dc->Stretch(to, shrunk->GetHBITMAP(), CRect(CPoint(), to.Size()));
    } else {
        dc->Stretch(to, GetHBITMAP(), from);
    }
}

void CLtBitmap::StretchBlendToDevice(CDC* dc, int x, int y, int width, int height, int fromX, int fromY,
                                     int fromWidth, int fromHeight, BYTE opacity, bool ignoreAlpha) const {
    CRect to(CPoint(x, y), CSize(width, height)), from(CPoint(fromX, fromY), CSize(fromWidth, fromHeight));
    if (!dc || !ClipToPicture(to, from, Size()))
        return;
    if (to.Size() == from.Size())
        return BlendToDevice(dc, to.left, to.top, to.Width(), to.Height(), from.left, from.top, opacity,
                             ignoreAlpha);
    const CPtr<CLtBitmap> resized = ResizePart(from, to.Size());
    if (TC_VERIFY(resized))
        resized->BlendToDevice(dc, to.left, to.top, to.Width(), to.Height(), 0, 0, opacity, ignoreAlpha);
}

HGLOBAL CLtBitmap::CreateAsDib(int bitsPerPixel) const {
    CPtr<CLtBitmap> converted;
    if (bitsPerPixel != -1 && bitsPerPixel != GetBitsPerPixel()) {
        RGBQUAD    table[256];
        const bool fewer = bitsPerPixel <= 8 && bitsPerPixel < GetBitsPerPixel();
        if (fewer && !BuildQuantizedPalette(bitsPerPixel, table, this))
            return nullptr;
        converted = Clone();
        if (!converted)
            return nullptr;
        if (IsMono() && GetBitsPerPixel() <= 8)
            converted->SetColourOrder(Kernel::ColourOrder::Bgr); // or 16 bits would be grey and alpha
        if (!converted->SetColourDepth(bitsPerPixel, fewer ? table : nullptr))
            return nullptr;
    }

    const HBITMAP           store  = (converted ? *converted : *this).GetHBITMAP();
    const std::vector<BYTE> packed = store ? store->ToDib() : std::vector<BYTE>();
    const HGLOBAL           block  = packed.empty() ? nullptr : GlobalAlloc(packed.size());
    if (block)
        std::memcpy(GlobalLock(block), packed.data(), packed.size());
    return block;
}

HBITMAP CLtBitmap::CreateHBitmap(const BITMAPINFO& info, BYTE*& bits) {
    const auto*              head  = reinterpret_cast<const BYTE*>(&info);
    const pixels::PixelStore shape = pixels::DescribeDib({head, GetDibBits(&info.bmiHeader)});
    const HBITMAP            made  = pixels::PixelStore::Make(shape.width, shape.height, shape.layout,
                                                              info.bmiHeader.biHeight > 0, shape.palette);
    bits                           = made ? made->bits : nullptr;
    return made;
}

HBITMAP CLtBitmap::CreateHBitmap(const BITMAPINFO& info, void* section) {
    BYTE* bits;
    return section ? nullptr : CreateHBitmap(info, bits);
}

HBITMAP CLtBitmap::CreateAsHBITMAP() const {
    const CPtr<CLtBitmap> copy = Clone();
    return copy ? copy->GetHBITMAP() : nullptr;
}

} // namespace TovixGDI
