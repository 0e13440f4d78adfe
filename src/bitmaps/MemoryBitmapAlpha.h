#pragma once

#include "src/bitmaps/MemoryBitmap.h"

#include <mutex>

namespace TovixGDI {

// A memory bitmap that can have a separate plane of opacities, one byte a pixel
class CMemoryBitmapAlpha : public CMemoryBitmap {
    TOVIX_CLASS(CMemoryBitmapAlpha)

public:
    CMemoryBitmapAlpha() = default;
    explicit CMemoryBitmapAlpha(const CMemoryBitmap&);
    CMemoryBitmapAlpha(const CMemoryBitmapAlpha&);

    // A plane of another size goes.
    bool CreateNoFill(int width, int height, int bitsPerPixel, Order, Origin = {}) override;
    void Initialise() override;

    Kernel::CPtr<CMemoryBitmapAlpha> Clone() const { return CloneAs<CMemoryBitmapAlpha>(); }
    Kernel::CPtr<CMemoryBitmapAlpha> CreateResizedClone(int width, int height,
                                                        ResampleOption::Type option) const {
        return ResizedCloneAs<CMemoryBitmapAlpha>(width, height, option);
    }

    TovixPixels::View   GetView() const override;
    TovixPixels::Layout GetIteratorType() const override;
    int                 GetDataSize() const override;

    void SetClipRect(const CRect&) override;
    void Clear(DWORD colour, const CRect* = nullptr) override; // the plane with the lowest byte

    bool IsTransparent() const override;
    void SetTransparent(bool) override;

    const CBitmap* GetAlpha() const override { return RawGetAlpha(); }
    CBitmap*       GetAlpha(bool create) override; // a new plane is opaque; threads may ask at once
    CMemoryBitmap* RawGetAlpha() const;

    // A memory bitmap is shared, so it comes from MakePtr or new, never a local. Any other is turned grey.
    bool SetAlpha(CBitmap*) override;

    bool  operator==(const CBitmap&) const override;
    DWORD GetChecksum() const override;

    void Serialize(CArchive&) override;
    bool GetProperties(IClassProperty*) const override;
    bool SetProperties(IClassProperty*) override;

protected:
    Kernel::CPtr<CBaseBitmap> CloneBase() const override;
    Kernel::CPtr<CBitmap> CreateResizedCloneBase(int width, int height, ResampleOption::Type) const override;

    void     TransferFromTemp(Kernel::CPtr<CBitmap>) override;
    CBitmap* GetPlane() const override { return RawGetAlpha(); }

    Kernel::CPtr<CMemoryBitmap> ExchangePlane(Kernel::CPtr<CMemoryBitmap>);

private:
    bool Fits(const CMemoryBitmap& plane) const;
    bool TakeStoredPlane(Kernel::CPtr<CMemoryBitmap>);

    mutable std::mutex          planeLock;
    Kernel::CPtr<CMemoryBitmap> plane;
};

} // namespace TovixGDI
