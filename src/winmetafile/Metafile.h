#pragma once

#include "src/winmetafile/MetafilePicture.h"

#include <optional>

class CFile;

#pragma pack(push, 2)
struct METAHEADER { // as files hold it; sizes are in words of 16 bits
    WORD  mtType = 0, mtHeaderSize = 0, mtVersion = 0;
    DWORD mtSize         = 0;
    WORD  mtNoObjects    = 0;
    DWORD mtMaxRecord    = 0;
    WORD  mtNoParameters = 0;
};
#pragma pack(pop)

namespace TovixGDI {

// A Windows metafile. The picture's box is its window until the file sets one.
class CMetafile : public MetafilePicture<HMETAFILE> {
    TOVIX_CLASS(CMetafile)
public:
    static constexpr int WithPlaceableHeader = 1; // the option of ToDisk; the box is written at the origin

    explicit CMetafile(bool = true) {}

    static bool IsMetafile(const CString& path, bool* placeable = nullptr);
    static bool IsMetafile(std::span<const BYTE> head);
    static bool ValidateMetaHeader(const METAHEADER&);

    std::unique_ptr<CGDIMetafile> Clone() const override;

    void Clear(); // no content, and an inch that stands in for the box
    bool GetHeader(METAHEADER*) const;

    bool IsRCCompatible() const override;
    void FillMap(CColourMapper*) const override;
    void GetFonts(std::vector<LOGFONTW>*) const override;

    std::unique_ptr<CDC> CreateDCW(const CRect& box, int unitsPerInch, const CString& fileName,
                                   const CString& description, bool defaultState) override;
    bool                 CloseDC(std::unique_ptr<CDC>) override;

    // Files and blocks of bytes may have a placeable header, which gives box and units.
    bool FromDisk(const CString& path) override;
    bool FromMemory(std::span<const BYTE>) override;
    bool FromResource(std::span<const BYTE>); // box and units stay as they are
    bool FromHandle(HMETAFILE, const CRect* box = nullptr, const WORD* unitsPerInch = nullptr);
    bool FromMetafile(const CMetafile&); // all but the file name

    // The block holds a METAFILEPICT (see Clipboard.h). Both To... give the content away and leave the
    // picture empty; the From... leave the block to the caller.
    HGLOBAL ToHGlobal() override;
    bool    FromHGlobal(HGLOBAL, bool copy) override;
    bool    ToStgMedium(STGMEDIUM*, const FORMATETC* wanted) override;
    bool    FromStgMedium(const STGMEDIUM*) override;

    void Serialize(CArchive&) override;

protected:
    // They read the file from its start, or from the offset, and throw what the file throws.
    bool FromFile(CFile&);
    bool GetAldusMetafile(CFile&);
    bool GetNonAldusMetafile(CFile&, uint64_t offset);
    void SaveAldusHdr(CFile&) const;

    std::vector<BYTE> GetFileBytes(int option) const override;
    void              OnBoxChanged() override;

private:
    bool TakeBits(std::vector<BYTE>);
    void GuessBox();
};

HMETAFILE WithWindow(const HMETAFILE&, const CRect&); // the same records, with that window to start from

std::optional<CSize> GetFirstWindow(const HMETAFILE&); // that its records set

} // namespace TovixGDI
