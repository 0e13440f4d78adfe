#pragma once

#include "src/bitmaps/Bitmap.h"

namespace TovixGDI {

// The plainest bitmap: rows without padding, the top one first, no palette. Eight bits a pixel are grey.
class CMemoryBitmap : public CBitmap {
    TOVIX_CLASS(CMemoryBitmap)

public:
    // All but the first throw when there is no memory. New pixels are not cleared.
    CMemoryBitmap() = default;
    CMemoryBitmap(int width, int height, int bitsPerPixel, Order);
    CMemoryBitmap(int width, int height, const CBitmap* model); // of its depth and colour order
    CMemoryBitmap(const CMemoryBitmap&);

    // The origin has no say.
    bool Create(int width, int height, int bitsPerPixel, Order, Origin = {}) override; // every byte 0
    bool CreateNoFill(int width, int height, int bitsPerPixel, Order, Origin = {}) override;
    bool CreateFromBaseBitmap(const Kernel::CBaseBitmap*) override; // of its depth, 32 for 40

    virtual void Initialise(); // empty again
    virtual int  GetPadTo() const { return 1; }

    Kernel::CPtr<CMemoryBitmap> Clone() const { return CloneAs<CMemoryBitmap>(); }
    Kernel::CPtr<CMemoryBitmap> CreateResizedClone(int width, int height, ResampleOption::Type option) const {
        return ResizedCloneAs<CMemoryBitmap>(width, height, option);
    }

    TovixPixels::Layout GetIteratorType() const override;
    bool                IsTransparent() const override { return GetBitsPerPixel() == 32; }

    void Clear(DWORD colour, const CRect* = nullptr) override; // as ClearBitmapBits, opaque

    // An empty bitmap takes the source's size first. The two numbers have no say.
    virtual bool ConvertToGrayScale(const CBitmap* source, int, int, bool invert);

    void Serialize(CArchive&) override;
    bool GetProperties(IClassProperty*) const override;
    bool SetProperties(IClassProperty*) override;

protected:
    TovixPixels::Layout ChooseLayout(int bitsPerPixel, Order) const override;

    bool CreateCopy(const Kernel::CBaseBitmap&, int bitsPerPixel, Order, bool keepsKey);

    Kernel::CPtr<CBaseBitmap> CloneBase() const override;
    Kernel::CPtr<CBitmap> CreateResizedCloneBase(int width, int height, ResampleOption::Type) const override;

private:
    void SerializeStore(CArchive&) const;
    void SerializeLoad(CArchive&);
    bool CreateFromStored(int width, int height, int bitsPerPixel, int order, std::span<const BYTE> packed);
};

} // namespace TovixGDI
