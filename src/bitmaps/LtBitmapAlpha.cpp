/*
 * Answers whether a bitmap is transparent, and moves that knowledge between its two forms: a key,
 * which is a colour or a palette entry, and an alpha channel. IsTransparent looks at the pixels
 * once and caches the answer. The setters overwrite that answer, and NoteAlphaChange makes the
 * next call look again. Whoever sets alpha first makes room for it, then writes the levels, and
 * marks the bitmap transparent last. Masks and the separate alpha copy are derived from this state
 * and come back null when there is nothing transparent to derive them from.
 */
#include "platform/base/Numbers.h"
#include "platform/base/Verify.h"
#include "platform/common/Bands.h"
#include "platform/pixels/Greys.h"
#include "platform/pixels/PixelServices.h"
#include "src/bitmaps/LtBitmap.h"
#include "src/bitmaps/MemoryBitmap.h"
#include "src/pixelops/Alpha.h"
#include "src/pixelops/Keys.h"

#include <span>

// CLtBitmap: transparent colours, alpha and masks

namespace TovixGDI {

using namespace Kernel::ColourOrder;
using Kernel::CPtr;

namespace {

constexpr COLORREF Black = 0, White = 0xFFFFFF;
constexpr auto     TopFirst = Kernel::BitmapOrigin::Top;

// colour = change(colour, alpha) for pixels of four bytes, the last of which is alpha
template <class Change>
void ChangeColours(const TovixPixels::View& view, Change change) {
    // Other layouts are left as they are, without a report to the caller.
    if (view.layout != TovixPixels::Layout::Bgr32 && view.layout != TovixPixels::Layout::Rgb32)
        return;
    // Each band writes only its own rows. Opaque pixels are skipped, which also keeps them exact:
    // shifting by 8 divides by 256, so 255 * 255 >> 8 would darken white to 254.
    ParallelRows(view.height, view.width, [&](int top, int bottom) {
        for (int y = top; y < bottom; ++y)
            for (BYTE *pixel = view.Row(y), *end = pixel + size_t(4) * view.width; pixel != end; pixel += 4)
                if (const unsigned alpha = pixel[3]; alpha != 255)
                    for (BYTE& colour : std::span(pixel, 3))
                        colour = BYTE(change(colour, alpha));
    });
}

} // namespace

bool CLtBitmap::IsTransparent() const {
    // An empty bitmap answers false but leaves the question open, so pixels that arrive later are
    // still looked at.
    if (!transparencyKnown && IsValid()) {
        const int  depth    = GetBitsPerPixel();
        // Where alpha is in order, 0 throughout means invisible, not unset. One look at the first
        // alpha byte covers that case: if it is 0 the answer is already yes, and if not, the bytes
        // are not all 0 and the general scan can decide.
        const auto hasAlpha = [&](const TovixPixels::View& view) {
            return (depth == 32 && alphaIsInOrder && view.bits[3] == 0) || Kernel::IsAlphaTransparent(view);
        };
        // The answer is stored before the flag that announces it, so a thread that sees the flag
        // also finds the answer. Two threads may both do the scan, and they store the same result.
        transparent       = !IsCMYK() && (depth <= 8 ? hasTransparentColour : hasAlpha(CBitmap::GetView()));
        transparencyKnown = true;
    }
    return transparencyKnown && transparent;
}

void CLtBitmap::SetTransparent(bool value) {
    transparent       = value;
    transparencyKnown = true;
}

// The old answer may stay in transparent, since it counts only together with transparencyKnown.
void CLtBitmap::NoteAlphaChange() {
    alphaIsInOrder    = true;
    transparencyKnown = false;
}

void CLtBitmap::SetPalTransparent(bool value) {
    hasTransparentColour = value;
    transparencyKnown    = true;
}

void CLtBitmap::SetTransparentColour(const COLORREF& colour) {
    hasTransparentColour = true;
    transparentColour    = colour;
    SetTransparent(true);
}

void CLtBitmap::CopyTransparency(const CLtBitmap& other) {
    transparencyKnown    = other.transparencyKnown.load();
    transparent          = other.transparent.load();
    alphaIsInOrder       = other.alphaIsInOrder.load();
    hasTransparentColour = other.hasTransparentColour;
    transparentColour    = other.transparentColour;
}

// The old colour stays in transparentColour; the getters ask hasTransparentColour before they read
// it.
void CLtBitmap::ForgetTransparency() {
    transparencyKnown    = false;
    transparent          = false;
    alphaIsInOrder       = false;
    hasTransparentColour = false;
}

// When the answer is false, the caller's colour is left untouched.
bool CLtBitmap::GetTransparencyColour(COLORREF& colour) const {
    if (!hasTransparentColour)
        return false;
    if (int index; !IsEntry(transparentColour))
        colour = transparentColour & White;
    else if (GetTransparencyIndex(index))
        colour = GetPaletteColour(index);
    else
        return false;
    return true;
}

// A number may have been set for a longer palette.
bool CLtBitmap::GetTransparencyIndex(int& index) const {
    if (!hasTransparentColour)
        return false;
    if (!IsEntry(transparentColour))
        return GetColourIndex(transparentColour, index);
    // PALETTEINDEX(5) is 0x01000005: the high byte marks an entry and the low byte is its number.
    // With 16 entries 5 passes, with 4 it is refused.
    if (BYTE(transparentColour) >= Shape()->palette.size())
        return false;
    index = BYTE(transparentColour);
    return true;
}

// Only level 0 turns black; a level of 1 is white already. Without transparency GetAlpha gives
// null, and so does this.
CPtr<CLtBitmap> CLtBitmap::CreateMaskFromAlpha(int bitsPerPixel) const {
    const CBitmap*        levels = GetAlpha();
    const CPtr<CLtBitmap> mask   = levels ? Make(Width(), Height(), bitsPerPixel, Bgr, TopFirst) : nullptr;
    return mask && MaskFromKeyValue(*mask, *levels, {0, Black, White}) ? mask : nullptr;
}

CPtr<CLtBitmap> CLtBitmap::CreateMaskFromTransparencyIndex(int bitsPerPixel) const {
    const CPtr<CLtBitmap> mask =
        hasTransparentColour ? Make(Width(), Height(), bitsPerPixel, Bgr, TopFirst) : nullptr;
    if (!mask)
        return nullptr;
    if (int index; GetTransparencyIndex(index))
        MaskFromKeyValue(*mask, *this, {DWORD(index), White, Black});
    else if (!HasPalette()) // a colour that no entry has is nowhere, and a new mask is black
        MaskFromKeyColour(*mask, *this, {transparentColour, White, Black});
    return mask;
}

const CBitmap* CLtBitmap::GetAlpha() const { return RefreshAlpha(true); }
CBitmap*       CLtBitmap::GetAlpha(bool create) { return RefreshAlpha(create); }

// The result belongs to this bitmap. A later call rewrites its levels, and may replace or drop it,
// so callers should not hold the pointer across calls.
CBitmap* CLtBitmap::RefreshAlpha(bool wanted) const {
    const std::lock_guard guard(alphaLock);
    const bool            hasRoom = GetBitsPerPixel() == 32 || GetColourOrder() == GreyAlpha;
    if (!wanted || !hasRoom || !IsTransparent())
        alpha = nullptr;
    else if (!alpha || alpha->Size() != Size() || alpha->GetBitsPerPixel() != 8)
        alpha = Make(Width(), Height(), 8, Bgr, TopFirst);
    // This runs for a reused copy too, because the pixels may have changed since the last call.
    if (alpha)
        Kernel::StripAlpha(*alpha, *this);
    return alpha.get();
}

// Null and other kinds of bitmap fail both casts and are refused by the second overload.
bool CLtBitmap::SetAlpha(CBitmap* levels) {
    if (const auto* ours = dynamic_cast<const CLtBitmap*>(levels))
        return SetBitmapAlpha(ours);
    return SetBitmapAlpha(dynamic_cast<const CMemoryBitmap*>(levels));
}

// A transparent colour turns into alpha on the way. Greys without a palette stay greys, which a press prints
// in black ink.
bool CLtBitmap::MakeRoomForAlpha() {
    const TovixPixels::LayoutInfo& layout = Describe(GetIteratorType());
    if (layout.alpha)
        return true;
    if (layout.model == TovixPixels::Model::Cmyk)
        return SetColourDepth(40);
    const bool isWide = layout.bitsPerChannel > 8;
    if (layout.model != TovixPixels::Model::Grey)
        return SetColourDepth(isWide ? 64 : 32);

    // The deeper picture is finished on the side, so a failure up to here leaves this one as it
    // was. The key is moved while it is still set here, and forgotten only afterwards.
    const CPtr<CLtBitmap> deeper = Make(Width(), Height(), isWide ? 32 : 16, GreyAlpha, GetBitmapOrigin());
    if (!deeper || !Kernel::CopyPixels(*deeper, *this))
        return false;
    if (hasTransparentColour)
        MoveKeyInto(*deeper);
    hasTransparentColour = false;
    TransferFromTemp(deeper);
    return true;
}

bool CLtBitmap::SetBitmapAlpha(const CLtBitmap* levels) {
    if (!levels || !MakeRoomForAlpha() || !Kernel::SetAlphaBits(*this, *levels))
        return false;
    SetTransparent(true);
    return true;
}

bool CLtBitmap::SetBitmapAlpha(const CMemoryBitmap* levels) {
    // Depth and size are checked before room is made, so unsuitable levels do not change the depth
    // of this bitmap.
    if (!TC_VERIFY(levels && levels->GetBitsPerPixel() == 8) || levels->Size() != Size() ||
        !MakeRoomForAlpha() || !Kernel::SetAlphaBits(*this, *levels))
        return false;
    SetTransparent(true);
    return true;
}

bool CLtBitmap::SetBitmapAlphaFade(const CLtBitmap* other, BYTE fade, const CRect* rect) {
    if (!other || !MakeRoomForAlpha())
        return false;
    // The qualifier is needed: inside the class the plain name finds the member and hides the free
    // function.
    TovixGDI::SetBitmapAlphaFade(*this, *other, {fade, rect});
    SetTransparent(true);
    return true;
}

void CLtBitmap::AlphaToTargetColour(COLORREF colour) {
    if (GetBitsPerPixel() == 32 && IsTransparent()) {
        Kernel::BlendMatteWithAlpha(*this, colour);
        SetTransparent(false);
    }
}

// 200 at alpha 128 becomes 200 * 128 >> 8 = 100. The fraction is dropped, so 201 gives 100 too,
// and Demultiply brings both back as 200.
void CLtBitmap::Premultiply() {
    ChangeColours(*this, [](unsigned colour, unsigned opacity) { return colour * opacity >> 8; });
}

// Alpha 0 leaves the colour alone, as there is nothing to divide by. The limit catches colours
// brighter than their alpha allows: 200 at alpha 100 would give 512.
void CLtBitmap::Demultiply() {
    ChangeColours(*this, [](unsigned colour, unsigned opacity) {
        return opacity ? std::min((colour << 8) / opacity, 255u) : colour;
    });
}

// The colour bytes in the order in which they are stored
DWORD CLtBitmap::GetAsRGBA(BYTE* out) const {
    // Rows are packed without a gap: 100 by 50 pixels need 400 * 50 = 20000 bytes. A null buffer
    // only asks for that number.
    const ptrdiff_t pitch = ptrdiff_t(4) * Width();
    if (out && IsValid()) {
        const TovixPixels::View to{IsRGB() ? TovixPixels::Layout::Rgb32 : TovixPixels::Layout::Bgr32, Width(),
                                   Height(), out, pitch};
        Kernel::CopyPixels(to, GetSourceView());
        // Alpha that nobody has set may be 0 throughout, and a reader would then see nothing.
        if (!IsTransparent())
            Kernel::SetAlpha(to, 255);
    }
    return Clamp<DWORD>(pitch * Height());
}

} // namespace TovixGDI
