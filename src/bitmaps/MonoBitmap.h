#pragma once

#include "src/bitmaps/MemoryPicture.h"

#include <optional>

namespace TovixGDI {

// A grey bitmap with rows padded to four bytes, a resolution, and perhaps a transparent colour. Archives keep
// neither of these two; property trees keep the resolution. Only old files have a plane of opacities.
class CMonoBitmap : public CMemoryPicture {
    TOVIX_CLASS(CMonoBitmap)

public:
    CMonoBitmap() = default;
    CMonoBitmap(int width, int height, int bitsPerPixel, Order, Origin = {}); // black; throws without memory
    explicit CMonoBitmap(const CBitmap*);                                     // empty when Copy fails
    CMonoBitmap(const CMonoBitmap&);

    // 8 bits a pixel: the mean of the source pixel's bytes, which makes a negative of inks. ReturnSupported
    // gives greys as light as their colours look. CreateFromBaseBitmap makes none: it keeps depth, colours
    // and greys, and takes twice the depth for transparency that no grey can stand for.
    bool CreateFromBaseBitmap(const Kernel::CBaseBitmap*) override;
    bool Copy(const CBitmap*);
    bool Copy(const CMonoBitmap*); // as it is, but without the plane

    Kernel::CPtr<CMonoBitmap> Clone() const { return CloneAs<CMonoBitmap>(); }
    Kernel::CPtr<CMonoBitmap> CreateResizedClone(int width, int height, ResampleOption::Type option) const {
        return ResizedCloneAs<CMonoBitmap>(width, height, option);
    }
    bool Resize(int width, int height, ResampleOption::Type) override;

    TovixPixels::View GetView() const override;
    int               GetPadTo() const override { return 4; }
    int               GetBytesPerLine() const { return GetWidthBytes(); }
    bool              IsMono() const override { return true; }

    void SetTransparentColour(const COLORREF& colour) override { transparentColour = colour; }
    bool GetTransparencyColour(COLORREF&) const override;
    bool IsTransparent() const override { return transparentColour || Describe(GetIteratorType()).alpha; }

    // It goes into the pixels, which get twice as deep; a transparent colour goes. Null: opaque.
    bool SetAlpha(CBitmap*) override;

    // A mask of the transparent colour, refreshed by every call; false drops it.
    const CBitmap* GetAlpha() const override { return RefreshMask(true); }
    CBitmap*       GetAlpha(bool refresh) override { return RefreshMask(refresh); }

    DWORD GetColAtPixel(int x, int y) const override;

    bool GetProperties(IClassProperty*) const override;
    bool SetProperties(IClassProperty*) override;

protected:
    Kernel::CPtr<CBaseBitmap> CloneBase() const override;
    Kernel::CPtr<CBitmap> CreateResizedCloneBase(int width, int height, ResampleOption::Type) const override;

private:
    bool     CopyAroundEntry(const Kernel::CBaseBitmap&);
    CBitmap* RefreshMask(bool wanted) const;

    std::optional<COLORREF>           transparentColour;
    mutable Kernel::CPtr<CMonoBitmap> mask;
};

} // namespace TovixGDI
