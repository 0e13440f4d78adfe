/*
 * Gives a bitmap a second, 8-bit bitmap of opacities and takes it along when the pixels are
 * copied, resized, cleared, compared and stored. planeLock guards the pointer to that plane in
 * RawGetAlpha, ExchangePlane and GetAlpha, not the opacities behind it. SetAlpha accepts a memory
 * bitmap without looking at its size, so Fits decides at the time of use whether GetView and
 * GetIteratorType let the plane count. A plane out of storage is checked sooner, by
 * TakeStoredPlane.
 */
#include "src/bitmaps/MemoryBitmapAlpha.h"

#include "platform/base/Verify.h"
#include "platform/common/Compress.h"
#include "platform/objects/Archive.h"
#include "platform/objects/PropertyHelpers.h"

#include <utility>

namespace TovixGDI {

using namespace Kernel::ColourOrder;
using Kernel::CPtr;

TOVIX_CLASS_IMPL(CMemoryBitmapAlpha, CMemoryBitmap::GetThisClass(), 10)

CMemoryBitmapAlpha::CMemoryBitmapAlpha(const CMemoryBitmap& colours) : CMemoryBitmap(colours) {}

// The mutex cannot be copied, so the compiler could not supply this constructor. The plane is
// cloned, so that a change to one bitmap's opacities leaves the other's alone.
CMemoryBitmapAlpha::CMemoryBitmapAlpha(const CMemoryBitmapAlpha& other)
    : IPropHandler(), CMemoryBitmap(other) {
    if (const CMemoryBitmap* theirs = other.RawGetAlpha())
        plane = theirs->Clone();
}

CPtr<Kernel::CBaseBitmap> CMemoryBitmapAlpha::CloneBase() const {
    return Kernel::MakePtr<CMemoryBitmapAlpha>(*this);
}

// The result does not own the plane, and the lock is gone when the caller gets it. It holds good
// only while something keeps the plane, such as this bitmap until the next exchange.
CMemoryBitmap* CMemoryBitmapAlpha::RawGetAlpha() const {
    const std::lock_guard guard(planeLock);
    return plane.get();
}

CPtr<CMemoryBitmap> CMemoryBitmapAlpha::ExchangePlane(CPtr<CMemoryBitmap> next) {
    const std::lock_guard guard(planeLock);
    return std::exchange(plane, std::move(next));
}

// A plane may be larger than the bitmap: 10 x 10 pixels accept one of 12 x 10 but not one of 9 x
// 10, whose rows would be read past their end.
bool CMemoryBitmapAlpha::Fits(const CMemoryBitmap& candidate) const {
    return candidate.GetBitsPerPixel() == 8 && candidate.Width() >= Width() && candidate.Height() >= Height();
}

bool CMemoryBitmapAlpha::CreateNoFill(int width, int height, int bitsPerPixel, Order order, Origin origin) {
    const bool created = CMemoryBitmap::CreateNoFill(width, height, bitsPerPixel, order, origin);
    // Size() has to be the new one here, so this follows the base's work. A plane of the same size
    // stays, with its old opacities, even if the depth changed.
    if (plane && plane->Size() != Size())
        ExchangePlane(nullptr);
    return created;
}

void CMemoryBitmapAlpha::Initialise() {
    CMemoryBitmap::Initialise();
    ExchangePlane(nullptr);
}

TovixPixels::Layout CMemoryBitmapAlpha::GetIteratorType() const {
    const TovixPixels::Layout layout = CMemoryBitmap::GetIteratorType();
    const CMemoryBitmap*      alpha  = layout == TovixPixels::Layout::Cmyk32 ? RawGetAlpha() : nullptr;
    return alpha && Fits(*alpha) ? TovixPixels::Layout::Cmyk32A8 : layout;
}

TovixPixels::View CMemoryBitmapAlpha::GetView() const {
    TovixPixels::View    view  = CMemoryBitmap::GetView();
    const CMemoryBitmap* alpha = RawGetAlpha();
    if (view.IsEmpty() || !alpha || !Fits(*alpha))
        return view;

    const HBITMAP opacities = alpha->GetHBITMAP();
    view.alpha              = opacities->bits;
    view.alphaPitch         = opacities->stride;
    // The pin now carries both the base's own pin and the plane's handle; the handle alone would
    // let go of the pixels.
    view.pin = std::make_shared<std::pair<std::shared_ptr<const void>, HBITMAP>>(view.pin, opacities);
    return view;
}

int CMemoryBitmapAlpha::GetDataSize() const {
    const CMemoryBitmap* alpha = RawGetAlpha();
    return Clamp<int>(int64_t(GetTotalBytes()) + (alpha ? alpha->GetDataSize() : 0));
}

void CMemoryBitmapAlpha::SetClipRect(const CRect& rect) {
    CMemoryBitmap::SetClipRect(rect);
    if (plane)
        plane->SetClipRect(rect);
}

void CMemoryBitmapAlpha::Clear(DWORD colour, const CRect* rect) {
    CMemoryBitmap::Clear(colour, rect);
    if (CMemoryBitmap* alpha = RawGetAlpha())
        alpha->Clear(colour, rect);
}

bool CMemoryBitmapAlpha::IsTransparent() const {
    // CMYK fills 32 bits with its four inks, so it needs 40 to have an opacity in the pixel. The
    // format decides, not the opacities: 32 bits full of 255 still count as transparent.
    return GetBitsPerPixel() == (IsCMYK() ? 40 : 32) || GetColourOrder() == GreyAlpha || RawGetAlpha();
}

void CMemoryBitmapAlpha::SetTransparent(bool transparent) {
    if (transparent)
        GetAlpha(true);
    else
        SetAlpha(nullptr);
}

CBitmap* CMemoryBitmapAlpha::GetAlpha(bool create) {
    CMemoryBitmap* existing = RawGetAlpha();
    if (existing || !create || !Shape())
        return existing;

    // Made and filled outside the lock, so no thread sees uncleared opacities. The second look at
    // plane lets the first of two threads win; the other drops its own and returns the same one.
    const auto made = Kernel::MakePtr<CMemoryBitmap>(Width(), Height(), 8, Bgr);
    made->Clear(255);
    const std::lock_guard guard(planeLock);
    if (!plane)
        plane = made;
    return plane.get();
}

bool CMemoryBitmapAlpha::SetAlpha(CBitmap* alpha) {
    // This bitmap given as its own plane goes through ConvertToGrayScale and gets a grey copy,
    // because holding itself it would never be freed. A failed conversion leaves the old plane in
    // place.
    CPtr<CMemoryBitmap> next = alpha == this ? nullptr : dynamic_cast<CMemoryBitmap*>(alpha);
    if (alpha && !next) {
        next = Kernel::MakePtr<CMemoryBitmap>();
        if (!next->ConvertToGrayScale(alpha, 0, 255, false))
            return false;
    }
    ExchangePlane(std::move(next));
    return true;
}

void CMemoryBitmapAlpha::TransferFromTemp(CPtr<CBitmap> temporary) {
    auto* other = dynamic_cast<CMemoryBitmapAlpha*>(temporary.get());
    if (!other)
        return;
    CMemoryBitmap::TransferFromTemp(temporary);
    // The inner call puts in the temporary's plane and returns ours, which the outer call hands to
    // the temporary: a swap.
    other->ExchangePlane(ExchangePlane(other->plane));
}

CPtr<CBitmap> CMemoryBitmapAlpha::CreateResizedCloneBase(int width, int height,
                                                         ResampleOption::Type option) const {
    const auto clone = boost::static_pointer_cast<CMemoryBitmapAlpha>(CreateBlank(width, height));
    if (!TC_VERIFY(clone))
        return nullptr;
    if (const CMemoryBitmap* alpha = RawGetAlpha()) {
        clone->plane = alpha->CreateResizedClone(width, height, option);
        if (!TC_VERIFY(clone->plane))
            return nullptr;
    }
    clone->Resample(this, option);
    return clone;
}

bool CMemoryBitmapAlpha::operator==(const CBitmap& other) const {
    if (!CMemoryBitmap::operator==(other))
        return false;
    const CMemoryBitmap* mine   = RawGetAlpha();
    const CMemoryBitmap* theirs = dynamic_cast<const CMemoryBitmapAlpha&>(other).RawGetAlpha();
    return mine == theirs || (mine && theirs && mine->operator==(*theirs));
}

DWORD CMemoryBitmapAlpha::GetChecksum() const {
    const DWORD          colours = CMemoryBitmap::GetChecksum();
    const CMemoryBitmap* alpha   = RawGetAlpha();
    if (!alpha)
        return colours;
    const DWORD opacities = alpha->CBitmap::GetChecksum();
    // Goes on from the checksum of the colours with the plane's as four more bytes, so a bitmap
    // without a plane keeps the base's value.
    return ~TCCRC32::DataCRC32(&opacities, sizeof opacities, ~colours);
}

// Whoever draws trusts the plane to cover the pixels, and a ring of planes would never be freed.
bool CMemoryBitmapAlpha::TakeStoredPlane(CPtr<CMemoryBitmap> stored) {
    const auto* nested = dynamic_cast<const CMemoryBitmapAlpha*>(stored.get());
    if (stored && (stored == this || stored->Size() != Size() || stored->GetBitsPerPixel() < 8 ||
                   (nested && nested->RawGetAlpha())))
        return false;
    ExchangePlane(std::move(stored));
    return true;
}

void CMemoryBitmapAlpha::Serialize(CArchive& archive) {
    TCFF::SerializeSchema(archive, 10, 10);
    // The pixels come first, because on loading the stored plane is compared with their size.
    CMemoryBitmap::Serialize(archive);
    if (archive.IsStoring())
        archive.WriteObject(RawGetAlpha());
    else if (!TakeStoredPlane(archive.ReadShared<CMemoryBitmap>()))
        AfxThrowArchiveException(CArchiveException::genericException);
}

bool CMemoryBitmapAlpha::GetProperties(IClassProperty* node) const {
    return CMemoryBitmap::GetProperties(node) && CP_SaveObject(node, "alpha", plane);
}

bool CMemoryBitmapAlpha::SetProperties(IClassProperty* node) {
    if (!CMemoryBitmap::SetProperties(node))
        return false;
    CPtr<CMemoryBitmap> stored;
    // If nothing is loaded under "alpha" this still succeeds and leaves the plane alone.
    return !CP_LoadObject(node, "alpha", stored) || TakeStoredPlane(stored);
}

} // namespace TovixGDI
