/*
 * Builds and draws a picture with a mask that says which of its pixels show. Each source ends up
 * as a CLtBitmap, from which the colours are taken first and the mask second, out of its key
 * colour or its alpha. Both are kept as separate DIBs, and Draw joins them into one 32-bit bitmap
 * for each call. In the mask, light means drawn and dark means left out, so a mask made the other
 * way round has to be inverted on its way in.
 */
#include "src/winmetafile/TransparentBitmap.h"

#include "platform/pixels/PixelServices.h"
#include "src/bitmaps/LtBitmap.h"

namespace TovixGDI {
namespace {

std::unique_ptr<CDiBitmap> AtDepth(const CLtBitmap& bitmap, int bitsPerPixel) {
    auto picture = std::make_unique<CDiBitmap>();
    picture->SetUpi(bitmap.GetSafeXResolution());
    return picture->FromDDBitmap(bitmap.GetHBITMAP(), bitsPerPixel) ? std::move(picture) : nullptr;
}

} // namespace

TOVIX_CLASS_IMPL(CTransparentBitmap, CGDIMetafile::GetThisClass(), 1)

std::unique_ptr<CDiBitmap> CTransparentBitmap::ToDIB(const CLtBitmap& bitmap, bool) {
    return AtDepth(bitmap, 0);
}

void CTransparentBitmap::SetForegroundBitmap(std::unique_ptr<CDiBitmap> picture) {
    foreground = std::move(picture);
    if (foreground)
        SetMeasures(foreground->GetBBox(), foreground->GetUpi(), IsBBoxValid());
}

bool CTransparentBitmap::FromHGlobal(HGLOBAL block, bool copy) {
    CDiBitmap picture;
    return picture.FromHGlobal(block, copy) && FromDIB(picture);
}

// The fourth byte of a DIB's pixel is its alpha here, whatever its header says.
bool CTransparentBitmap::FromDIB(const CDiBitmap& picture) {
    const HBITMAP stored = picture.GetPixels();
    if (!stored)
        return false;
    // This has to come before the bitmap is made from these pixels, because
    // SetTransparentFromAlpha later asks that bitmap whether it has alpha.
    stored->alphaCounts = true;
    CLtBitmap bitmap;
    if (!bitmap.CreateFromHBITMAP(stored))
        return false;
    bitmap.SetResolution(picture.GetUpi(), picture.GetUpi());
    return SetFromLtBitmap(bitmap);
}

bool CTransparentBitmap::SetFromLtBitmap(const CLtBitmap& bitmap, bool) {
    // The old mask goes first, so that a failure below cannot leave it beside a new foreground;
    // without a mask, Draw does nothing.
    mask = nullptr;
    return SetForegroundFromLtBitmap(bitmap) && SetTransparentFromLtBitmap(bitmap);
}

bool CTransparentBitmap::SetForegroundFromLtBitmap(const CLtBitmap& bitmap, bool) {
    // A 32-bit bitmap without a key colour is cut to 24 bits, as its alpha goes into the mask
    // instead.
    SetForegroundBitmap(
        AtDepth(bitmap, bitmap.GetBitsPerPixel() == 32 && !bitmap.IsTransparentIndexed() ? 24 : 0));
    return foreground != nullptr;
}

bool CTransparentBitmap::SetTransparentFromLtBitmap(const CLtBitmap& bitmap, bool) {
    return bitmap.IsTransparentIndexed() ? SetTransparentFromLtBitmapColour(bitmap)
                                         : SetTransparentFromAlpha(bitmap, false);
}

bool CTransparentBitmap::SetTransparentFromAlpha(const CLtBitmap& bitmap, bool invert, bool) {
    if (!bitmap.HasAlphaChannel())
        return false;
    CLtBitmap levels(bitmap.Width(), bitmap.Height(), 8, Kernel::ColourOrder::Grey);
    if (bitmap.IsTransparent())
        Kernel::StripAlpha(levels, bitmap.GetSourceView());
    else
        levels.Clear(RGB(255, 255, 255));
    return SetMask(&levels, invert);
}

bool CTransparentBitmap::SetTransparentFromLtBitmapColour(const CLtBitmap& bitmap, bool) {
    // The temporary mask lives until SetMask returns, and a null one makes it return false.
    return SetMask(bitmap.CreateMaskFromTransparencyIndex(24).get(), true);
}

bool CTransparentBitmap::SetMask(const CLtBitmap* levels, bool invert) {
    if (!levels)
        return false;
    // Works on a copy, so that inverting does not change the caller's levels.
    CLtBitmap deep(levels->Size(), 24);
    Kernel::CopyPixels(deep, *levels);
    if (invert)
        Kernel::InvertPixels(deep);
    mask = ToDIB(deep);
    return mask != nullptr;
}

void CTransparentBitmap::Draw(CDC* dc, const CRect& target) const {
    const HBITMAP colours = foreground ? foreground->GetPixels() : nullptr,
                  levels  = mask ? mask->GetPixels() : nullptr;
    if (!dc || !colours || !levels)
        return;
    const HBITMAP both =
        TovixPixels::PixelStore::Make(colours->width, colours->height, TovixPixels::Layout::Bgr32);
    const HBITMAP shown =
        TovixPixels::PixelStore::Make(colours->width, colours->height, TovixPixels::Layout::Grey8);
    if (!both || !shown)
        return;
    Kernel::CopyPixels(*both, *colours);
    Kernel::CopyPixels(*shown, *levels);
    // A pixel is drawn whole or not at all: level 127 becomes 0 and level 128 becomes 255. The
    // span covers whole strides, so any padding at the row ends is changed too, which does no
    // harm.
    for (BYTE& level : std::span(shown->bits, size_t(shown->stride) * shown->height))
        level = level < 128 ? 0 : 255;
    Kernel::SetAlphaBits(*both, *shown);
    dc->Stretch(target, both, {0, 0, both->width, both->height}, SRCCOPY, true);
}

} // namespace TovixGDI
