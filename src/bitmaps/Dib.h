#pragma once

#include "platform/base/GlobalMemory.h"
#include "platform/base/Resources.h"
#include "src/bitmaps/Bitmap.h"

namespace TovixGDI {

class CLtBitmap;

// A device-independent bitmap as resources, metafiles and the clipboard hold it
class CDib : public CBitmap {
    TOVIX_CLASS(CDib)

public:
    CDib() = default;
    CDib(const CDib&); // with pixels of its own; throws when there is no memory

    // Every byte 0. Eight bits a pixel are an ink plate: grey to the pixel operations, while a device paints
    // 0 as white and 255 as black.
    bool Create(int width, int height, int bitsPerPixel, Order, Origin) override;
    bool CreateNoFill(int width, int height, int bitsPerPixel, Order, Origin) override;

    // That part of a packed DIB, counted from its top. The rows follow the palette unless they are given.
    // Without copy, a whole picture stays in the caller's memory if its rows are of a kind that we work on.
    bool Create(std::span<const BYTE> packed, const CRect& part, bool copy, std::span<const BYTE> rows = {});
    bool Create(HINSTANCE, const ResourceName&); // a resource of type "BITMAP": a packed DIB
    bool CreateFromChannel(const CBitmap* source, int byteOfPixel);

    // The caller keeps the pixels. The palette or the masks follow the header.
    bool Attach(const BITMAPINFO&, BYTE* bits);
    void Detach();
    void Initialise() { Detach(); }

    Kernel::CPtr<CDib> Clone() const { return CloneAs<CDib>(); }
    Kernel::CPtr<CDib> CreateResizedClone(int width, int height, ResampleOption::Type option) const {
        return ResizedCloneAs<CDib>(width, height, option);
    }

    TovixPixels::View   GetView() const override;
    TovixPixels::Layout GetIteratorType() const override;
    RGBQUAD*            GetPalette() const override;
    int                 GetPaletteSize() const override;
    void                SetResolution(int x, int y) override;
    int                 GetXResolution() const override;
    int                 GetYResolution() const override;
    DWORD               GetColAtPixel(int x, int y) const override;
    bool                IsTransparent() const override { return hasAlpha; }
    const BYTE*         Seek() const { return GetBits(); }

    // The packed form as it is now: header, palette or masks, rows. Good until the next call; null when
    // empty.
    using CBitmap::GetBitmapInfo;
    const BITMAPINFO*       GetBitmapInfo() const;
    const BITMAPINFOHEADER* GetBitmapInfoHeader() const;
    int                     GetDibSize() const;

    void SetMonoBitsOn(int, int, int) {} // a DIB has no runs of bits to set

    virtual CDC* GetBitmapDC(); // only sections have one

    void StretchToDevice(CDC*, int x, int y, int width, int height, int fromX, int fromY, int fromWidth,
                         int fromHeight, DWORD flags) const override;

    // Property trees keep it as a CLtBitmap, archives only its clip rectangle and colour order.
    Kernel::CPtr<CLtBitmap> GetStoredForm() const;
    const char*             GetOutputRuntimeClassName() const override;
    bool                    GetProperties(IClassProperty*) const override;
    void                    Serialize(CArchive&) override;

protected:
    Kernel::CPtr<CBaseBitmap> CloneBase() const override;
    Kernel::CPtr<CBitmap> CreateResizedCloneBase(int width, int height, ResampleOption::Type) const override;

    TovixPixels::Layout ChooseLayout(int bitsPerPixel, Order) const override;

    bool CreateLike(const CBitmap& model, int width, int height) override;
    bool CreateWhole(std::span<const BYTE> packed, std::span<const BYTE> rows, bool copy);

    bool hasAlpha = false;

private:
    bool                      inkPlate = false;
    mutable std::vector<BYTE> packedForm;
};

// A copy of a packed DIB that the caller holds, such as one from the clipboard. Its alpha counts if the
// header has a mask for it. Of 16 bits a pixel it makes 24, in which white is white.
class CMemoryDIB : public CDib {
    TOVIX_CLASS(CMemoryDIB)

public:
    bool FromHGlobal(HGLOBAL);
    bool FromResourceHGlobal(std::span<const BYTE> resource);

private:
    bool Widen();
};

} // namespace TovixGDI
