/*
 * Keeps pictures as four ink bytes a pixel, or five with alpha, and holds opacity in the pixels
 * and not in a separate plane. SetAlpha, SetTransparent and SetProperties lead to ConvertTo40BPP
 * when there is opacity to store: it widens the pixels if need be, lets go of the plane and writes
 * the opacities. Serialize reads older schemas too, so the order of its fields is fixed.
 */
#include "src/bitmaps/CMYKBitmap.h"

#include "platform/base/Verify.h"
#include "platform/objects/Archive.h"
#include "platform/objects/PropertyHelpers.h"
#include "platform/pixels/PixelRows.h"
#include "platform/pixels/PixelServices.h"
#include "src/bitmaps/PictureCodecs.h"

#include <cstring>

namespace TovixGDI {

using Kernel::CPtr;
using Kernel::ColourOrder::Cmyk;

TOVIX_CLASS_IMPL(CCMYKBitmap, CMemoryBitmapAlpha::GetThisClass(), 10)
TOVIX_CLASS_IMPL(CCMYKBitmapTiff, CCMYKBitmap::GetThisClass(), 10)

CCMYKBitmap::CCMYKBitmap(int width, int height, int bitsPerPixel) {
    RequirePixels(Create(width, height, bitsPerPixel, Cmyk), width, height);
}

CPtr<Kernel::CBaseBitmap> CCMYKBitmap::CloneBase() const { return Kernel::MakePtr<CCMYKBitmap>(*this); }
CPtr<Kernel::CBaseBitmap> CCMYKBitmapTiff::CloneBase() const {
    return Kernel::MakePtr<CCMYKBitmapTiff>(*this);
}

bool CCMYKBitmap::CreateFromPalette(const CBitmap* indices, const BYTE* palette, int entries) {
    // Indices of more than 8 bits are refused, as they could reach past the table of 256 inks
    // below.
    const HBITMAP from = indices && indices->GetBitsPerPixel() <= 8 ? indices->GetHBITMAP() : nullptr;
    if (!from || !palette || !CreateNoFill(from->width, from->height, 32, Cmyk))
        return false;

    DWORD     inks[256] = {};
    const int usable    = 1 << Describe(from->layout).bitsPerPixel;
    // With 4-bit indices usable is 16: 20 entries copy 16, and -1 copies none. What is not copied
    // stays 0.
    std::memcpy(inks, palette, std::clamp(entries, 0, usable) * sizeof(DWORD));
    return TovixPixels::StoredPass(*GetHBITMAP(), *from,
                                   [&](uint64_t, uint64_t index) { return inks[index]; });
}

bool CCMYKBitmap::CreateFromCMYKA(int width, int height, const BYTE* pixels) {
    if (!pixels || !CreateNoFill(width, height, 40, Cmyk))
        return false;
    // The caller must supply GetTotalBytes() bytes, laid out as the rows of the store are; no
    // length is passed that could be checked.
    std::memcpy(GetBits(), pixels, GetTotalBytes());
    return true;
}

DWORD CCMYKBitmap::GetAsCMYKA(BYTE* out) const {
    const ptrdiff_t pitch = ptrdiff_t(Width()) * sizeof(agg::cmyka8);
    if (out && Shape())
        Kernel::CopyPixels({TovixPixels::Layout::Cmyka40, Width(), Height(), out, pitch}, *GetHBITMAP());
    // The size is answered for a null buffer too, so a caller can ask first and allocate
    // afterwards.
    return Clamp<DWORD>(pitch * Height());
}

DWORD CCMYKBitmap::GetColAtPixel(int x, int y) const {
    DWORD inks = 0;
    // Below 32 bits there are no four ink bytes to read and the answer is 0. At 40 bits the alpha
    // byte is left out.
    if (GetBitsPerPixel() >= 32)
        std::memcpy(&inks, GetBits(CPoint(std::clamp(x, 0, Width() - 1), std::clamp(y, 0, Height() - 1))),
                    sizeof inks);
    return inks;
}

bool CCMYKBitmap::Clear(const agg::cmyka8& colour, const CRect* rect) {
    if (!TC_VERIFY(GetBitsPerPixel() == 32 || GetBitsPerPixel() == 40))
        return false;
    const BYTE pixel[] = {colour.c, colour.m, colour.y, colour.k, colour.a};
    CRect      area    = GetClipRect();
    // A rectangle wholly outside the clip area fills nothing and still counts as success.
    if (area.IntersectRect(area, rect ? *rect : area))
        FillBytes(area, pixel);
    return true;
}

// No plane is handed out, since opacity lies in the pixels; asking for one to be made trips the
// check.
CBitmap* CCMYKBitmap::GetAlpha(bool create) {
    TC_VERIFY(!create);
    return nullptr;
}

bool CCMYKBitmap::SetAlpha(CBitmap* alpha) {
    if (alpha)
        return ConvertTo40BPP(alpha);
    // Nothing here narrows the pixels: a picture of 40 bits keeps its depth and becomes opaque.
    ExchangePlane(nullptr);
    SetAlphaToValue(255);
    return true;
}

void CCMYKBitmap::SetTransparent(bool transparent) {
    if (transparent)
        ConvertTo40BPP();
    else
        SetAlpha(nullptr);
}

bool CCMYKBitmap::ConvertTo40BPP() { return ConvertTo40BPP(RawGetAlpha()); }

bool CCMYKBitmap::ConvertTo40BPP(const CBitmap* alpha) {
    const TovixPixels::View opacities =
        alpha ? alpha->GetView() : TovixPixels::View(); // pinned: it may be our plane
    if (GetBitsPerPixel() != 40) {
        const auto deeper = Kernel::MakePtr<CCMYKBitmap>();
        // Ink orders that IsKYMC reports are carried over; any other becomes Cmyk.
        if (!deeper->CreateNoFill(Width(), Height(), 40, IsKYMC() ? GetColourOrder() : Cmyk))
            return false;
        // The inks must be copied before TransferFromTemp, which puts the deeper pixels in place
        // of these.
        Kernel::CopyPixels(*deeper->GetHBITMAP(), *GetHBITMAP());
        TransferFromTemp(deeper);
    }
    ExchangePlane(nullptr);
    return !alpha || Kernel::SetAlphaBits(*GetHBITMAP(), opacities);
}

CPtr<CBitmap> CCMYKBitmap::CreateResizedCloneBase(int width, int height, ResampleOption::Type option) const {
    const CPtr<CBitmap> clone = CMemoryPicture::CreateResizedCloneBase(width, height, option);
    // The base class does not know invertJpegs, so it is set here. The cast relies on the clone
    // being of this class.
    if (clone)
        static_cast<CCMYKBitmap&>(*clone).invertJpegs = invertJpegs;
    return clone;
}

void CCMYKBitmap::PaintToDevice(CDC*, int, int, int, int, int, int) const {
    TC_VERIFY(!"inks cannot be painted on a device");
}

bool CCMYKBitmap::CheckOriginalRequired() const { return GetContainerFormat() != ContainerFormat::Psd; }

bool CCMYKBitmap::operator==(const CBitmap& other) const {
    const auto* inks = dynamic_cast<const CCMYKBitmap*>(&other);
    return inks && invertJpegs == inks->invertJpegs && CMemoryPicture::operator==(other);
}

void CCMYKBitmap::Serialize(CArchive& archive) {
    const int schema = TCFF::SerializeSchema(archive, 0, 2);
    CMemoryPicture::Serialize(archive);
    // Archives of schema 0 or 1 end here, so the missing fields get fixed values. Reading on would
    // eat into whatever follows in the archive.
    if (schema < 2) {
        SetResolution(0, 0);
        invertJpegs = true;
        return;
    }
    // These four bytes hold nothing but have their place in the stream; without them the
    // resolution would be read from the wrong position.
    DWORD reserved = 0;
    TCFF::Serialize(archive, reserved);
    TCFF::Serialize(archive, xResolution);
    TCFF::Serialize(archive, yResolution);
    TCFF::Serialize(archive, invertJpegs);
}

void CCMYKBitmapTiff::Serialize(CArchive& archive) {
    int schema = 2;
    TCFF::SerializeSchema(archive, schema);
    CCMYKBitmap::Serialize(archive);
    // Older archives have two more bytes after the base data. They are read and dropped so that
    // the next object starts at the right place.
    if (schema < 2) {
        int16_t unused = 0;
        TCFF::Serialize(archive, unused);
    }
}

bool CCMYKBitmap::GetProperties(IClassProperty* node) const {
    if (!CMemoryPicture::GetProperties(node))
        return false;
    CP_SaveTypeDefault(node, "isInvertJPegs", invertJpegs, true);
    return true;
}

bool CCMYKBitmap::SetProperties(IClassProperty* node) {
    if (!CMemoryPicture::SetProperties(node))
        return false;
    CP_LoadTypeDefault(node, "isInvertJPegs", invertJpegs, true);
    // The base class may have loaded the opacities as a plane; they are moved into the pixels.
    return !RawGetAlpha() || ConvertTo40BPP();
}

} // namespace TovixGDI
