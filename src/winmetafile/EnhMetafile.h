#pragma once

#include "src/winmetafile/MetafilePicture.h"

struct ENHMETAHEADER { // as files hold it; what an older, shorter header lacks is 0
    DWORD iType = 0, nSize = 0;
    RECT  rclBounds, rclFrame; // in pixels; in 0.01 mm
    DWORD dSignature = 0, nVersion = 0, nBytes = 0, nRecords = 0;
    WORD  nHandles = 0, sReserved = 0;
    DWORD nDescription = 0, offDescription = 0, nPalEntries = 0;
    SIZE  szlDevice, szlMillimeters;
    DWORD cbPixelFormat = 0, offPixelFormat = 0, bOpenGL = 0;
    SIZE  szlMicrometers;
};

namespace TovixGDI {

// An enhanced metafile. Read from a handle, a file or bytes, its box is its frame, in 0.01 mm.
class CEnhMetafile : public MetafilePicture<HENHMETAFILE> {
    TOVIX_CLASS(CEnhMetafile)
public:
    static bool IsEnhMetafile(const CString& path);
    static bool IsEnhMetafile(std::span<const BYTE> head);

    std::unique_ptr<CGDIMetafile> Clone() const override;

    void Clear(); // no content, and the box is no longer valid
    bool GetHeader(ENHMETAHEADER*) const;

    bool IsEnhanced() const override { return true; }
    bool IsRCCompatible() const override;
    void FillMap(CColourMapper*) const override;
    void GetFonts(std::vector<LOGFONTW>*) const override;

    // The context's window is the box.
    std::unique_ptr<CDC> CreateDCW(const CRect& box, int unitsPerInch, const CString& fileName,
                                   const CString& description, bool defaultState) override;
    bool                 CloseDC(std::unique_ptr<CDC>) override;

    // The first two refuse what could not be converted to a Windows metafile.
    bool FromHEnhMetafile(const HENHMETAFILE&, bool copy = true);
    bool FromDisk(const CString& path) override;
    bool FromMemory(std::span<const BYTE>) override;
    bool FromMetafile(const CEnhMetafile&);

    virtual bool ToDiskAsWMF(const CString& /*path*/, int /*option*/) { return false; } // see TovixDC::ToWmf

    // The block holds the bytes of the file. The picture keeps its content, and the caller the block.
    HGLOBAL ToHGlobal() override;
    bool    FromHGlobal(HGLOBAL, bool copy) override;
    bool    ToStgMedium(STGMEDIUM*, const FORMATETC* wanted) override;
    bool    FromStgMedium(const STGMEDIUM*) override;

    void Serialize(CArchive&) override;
    void StoreMetafile(CArchive&) const; // all but the schema
    void LoadMetafile(CArchive&);

private:
    bool Take(HENHMETAFILE);
};

} // namespace TovixGDI
