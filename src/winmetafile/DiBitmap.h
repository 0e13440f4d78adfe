#pragma once

#include "src/winmetafile/GDIMetafile.h"

class CFile;

namespace TovixGDI {

class CDiBInfo;

// A picture that is a packed DIB: a header of 40 bytes, the colour table and the rows. Other headers are
// converted when they are read, to one of 108 bytes where there is alpha. Copies share the pixels, which
// never change. Its box is in pixels.
class CDiBitmap : public CGDIMetafile {
    TOVIX_CLASS(CDiBitmap)
public:
    CDiBitmap() = default;
    CDiBitmap(const CDiBitmap& other) : CDiBitmap() { *this = other; }
    CDiBitmap& operator=(const CDiBitmap&); // pixels, box and units

    std::unique_ptr<CGDIMetafile> Clone() const override;

    bool              HasContent() const override { return dib != nullptr; }
    const BITMAPINFO* LockBitmapInfo() const; // null without content
    void              UnlockBitmapInfo() const {}

    std::span<const BYTE> GetPacked() const;
    HBITMAP               GetPixels() const; // not to be changed; null without content

    // With a header of 40 bytes in any case, as archives and thumbnails have it. Alpha stays in the fourth
    // bytes, where few look for it.
    CDiBitmap OnWhite() const;

    void SetUpiFromHeader();
    void SetUpiAndBBoxFromHeader();

    // Loading. Without copy, a block of global memory belongs to the picture once it has been accepted.

    using CGDIMetafile::FromMemory;
    bool FromMemory(std::span<const BYTE> packed, bool copy);
    bool FromHGlobal(HGLOBAL packed, bool copy) override;
    bool FromDisk(const CString& path) override;
    bool FromFile(CFile&); // a BMP file from where it stands; throws what the file throws
    bool FromDDBitmap(const HBITMAP&, int bitsPerPixel, const CPalette* = nullptr);

    // The picture of a whole stretching record of either kind of metafile. The box is the record's source.
    bool FromMf(std::span<const BYTE> record);
    bool FromEmf(std::span<const BYTE> record);

    // Saving. The first three write a BMP file; the others give the pixels away and leave the picture empty.

    bool         ToDisk(const CString& path, int = 0, void* = nullptr) const override;
    bool         ToFile(CFile&) const;
    virtual bool ToMemory(Kernel::CPtr<Kernel::RefRawData>&) const;
    HGLOBAL      ToHGlobal() override;
    bool         ToStgMedium(STGMEDIUM*, const FORMATETC* wanted) override;

    // A packed DIB of 32 bits with a header of 108 bytes in place of 40, which says that the fourth bytes are
    // alpha
    static std::vector<BYTE> NameAlpha(std::span<const BYTE> packed);

    // Drawing into it, on white. With 1 bit the context is black and white; with 0 the picture gets 32.

    void SetWantedBitsPerPixel(int bits) { wantedBits = bits; }

    using CGDIMetafile::CreateDCW;
    virtual std::unique_ptr<CDC> CreateDCW(const CRect& box, int unitsPerInch, const CString& = {},
                                           const CString& = {});
    bool                         CloseDC(std::unique_ptr<CDC>) override;

    // Drawing it: all stretch its box over the target, or over itself.

    void PlayMetaFile(CRenderContext*) const override;
    void Draw(CDC* dc, const CRect& target) const override { DrawNormal(dc, target); }
    void DrawBanded(CDC* dc, const CRect& target) const { DrawNormal(dc, target); }
    void DrawNormal(CDC*, const CRect& target) const;

    // Each pixel of the target rectangle takes the one that the transform brings there, if there is one. Both
    // blocks hold their rectangle's rows from the bottom up.
    static void TransformBits(const BYTE* source, const CRect& sourceRect, int sourceStride, BYTE* target,
                              const CRect& targetRect, int targetStride, int bitsPerPixel,
                              const T2DLtGeneral&);

    void Serialize(CArchive&) override;
    bool ToRaw(Kernel::CPtr<Kernel::RefRawData>& bytes) const override { return ToMemory(bytes); }
    bool FromRaw(const Kernel::CPtr<Kernel::RefRawData>&) override;

protected:
    const char* GetExtension() const override { return "bmp"; }

    // The bounds of the transformed picture go unscaled to the target's left top, on black; or are stretched
    // over the target, on white.
    void DrawTransformedBanded(CDC*, const CRect& target, const T2DLtGeneral&) const;
    void DrawTransformedBanded2(CDC*, const CRect& target, const T2DLtGeneral&) const;

private:
    bool Take(std::span<const BYTE> packed, std::span<const BYTE> rows = {});
    void DrawTransformed(CDC*, const CRect& place, const T2DLtGeneral&, int groundBrush) const;

    std::shared_ptr<CDiBInfo> dib;
    int                       wantedBits = 0;
};

// The same under other names, by which a stored picture remembers where it came from: an imported file, and a
// flattened document of the photo editor

class CResourceBitmap : public CDiBitmap {
    TOVIX_CLASS(CResourceBitmap)
public:
    using CDiBitmap::operator=;
};

class CLumvexBitmap : public CDiBitmap {
    TOVIX_CLASS(CLumvexBitmap)
public:
    using CDiBitmap::operator=;
};

} // namespace TovixGDI
