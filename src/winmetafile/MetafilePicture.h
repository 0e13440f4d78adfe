#pragma once

#include "src/winmetafile/GDIMetafile.h"

namespace TovixGDI {

// What the two kinds of metafile picture have in common. A handle is a shared value that never changes, so
// copies cost nothing.
template <class Handle>
class MetafilePicture : public CGDIMetafile {
public:
    const Handle& GetHandle() const { return handle; }
    void          Close() { handle = nullptr; } // box and units stay

    int  GetDataSize() const override { return handle ? Clamp<int>(handle->bytes.size()) : 0; }
    bool HasContent() const override { return handle != nullptr; }

    void PlayMetaFile(CRenderContext*) const override;
    void Draw(CDC*, const CRect& target) const override;

    bool ToDisk(const CString& path, int option = 0, void* = nullptr) const override;
    bool ToRaw(Kernel::CPtr<Kernel::RefRawData>&) const override;
    bool FromRaw(const Kernel::CPtr<Kernel::RefRawData>&) override;

protected:
    static constexpr int hundredthsOfMillimetre = 2540; // to the inch

    virtual std::vector<BYTE> GetFileBytes(int /*option*/) const { return handle->bytes; }

    bool HasOwnUnits() const override { return IsBBoxValid(); }

    // The start of a file; none when it is shorter or cannot be read
    static std::vector<BYTE> ReadHead(const CString& path, size_t size);

    // Box, units and bytes in an archive
    void              StoreBits(CArchive&, int unitsPerInch) const;
    std::vector<BYTE> LoadBits(CArchive&);

    bool FinishRecording(Handle, int fileOption = 0);

    Handle  handle;
    CString recordedFile; // between CreateDCW and CloseDC
};

extern template class MetafilePicture<HMETAFILE>;
extern template class MetafilePicture<HENHMETAFILE>;

} // namespace TovixGDI
