#pragma once

#include "src/bitmaps/MemoryPicture.h"
#include "src/pixelops/Cmyka8.h"

namespace TovixGDI {

// Four inks in 32 bits, or four inks and alpha in 40. Alpha that it is given goes into the pixels at once. A
// part is cut out by CreateInstance, CreateNoFill, CopyBitsFrom and SetProfile: CreateFromBaseBitmap of a
// CLtBitmap makes RGB of it, by a plain formula.
class CCMYKBitmap : public CMemoryPicture {
    TOVIX_CLASS(CCMYKBitmap)

public:
    CCMYKBitmap() = default;
    CCMYKBitmap(int width, int height, int bitsPerPixel); // every byte 0; throws when there is no memory
    CCMYKBitmap(const CCMYKBitmap&) = default;

    // Four bytes an entry, cyan first. Indices beyond the entries get no ink.
    bool  CreateFromPalette(const CBitmap* indices, const BYTE* palette, int entries);
    bool  CreateFromCMYKA(int width, int height, const BYTE* pixels);
    DWORD GetAsCMYKA(BYTE* out) const; // answers the bytes needed

    Kernel::CPtr<CCMYKBitmap> Clone() const { return CloneAs<CCMYKBitmap>(); }
    Kernel::CPtr<CCMYKBitmap> CreateResizedClone(int width, int height, ResampleOption::Type option) const {
        return ResizedCloneAs<CCMYKBitmap>(width, height, option);
    }

    DWORD GetColAtPixel(int x, int y) const override; // cyan lowest; outside, the nearest pixel

    using CMemoryPicture::Clear;
    bool Clear(const agg::cmyka8&, const CRect* = nullptr);

    const CBitmap* GetAlpha() const override { return nullptr; }
    CBitmap*       GetAlpha(bool create) override;
    bool           SetAlpha(CBitmap*) override; // null: opaque
    void           SetTransparent(bool) override;
    bool           ConvertTo40BPP();

    void PaintToDevice(CDC*, int x, int y, int width, int height, int fromX, int fromY) const override;
    using CBitmap::PaintToDevice;

    bool IsInvertJpegs() const { return invertJpegs; }
    void SetInvertJpegs(bool value) { invertJpegs = value; }
    bool CheckOriginalRequired() const override;
    bool operator==(const CBitmap&) const override;

    void Serialize(CArchive&) override;
    bool GetProperties(IClassProperty*) const override;
    bool SetProperties(IClassProperty*) override; // always 40 bits, full of alpha where there was none

protected:
    Kernel::CPtr<CBaseBitmap> CloneBase() const override;
    Kernel::CPtr<CBitmap> CreateResizedCloneBase(int width, int height, ResampleOption::Type) const override;

    bool ConvertTo40BPP(const CBitmap* alpha);

private:
    bool invertJpegs = true;
};

// The same under another name, which archives hold
class CCMYKBitmapTiff : public CCMYKBitmap {
    TOVIX_CLASS(CCMYKBitmapTiff)

public:
    void Serialize(CArchive&) override;

protected:
    Kernel::CPtr<CBaseBitmap> CloneBase() const override;
};

} // namespace TovixGDI
