#pragma once

#include "platform/objects/FFSummaryInfo.h"
#include "src/bitmaps/LtBitmap.h"
#include "src/winmetafile/GDIMetafile.h"

namespace TovixGDI {

// The summary of a host's document. A storage keeps its picture thumbnail, a property tree neither thumbnail.
class CSummaryInformation : public TCObject, public TCFFSummaryInfo {
    TOVIX_CLASS(CSummaryInformation)
public:
    using TCFFSummaryInfo::TCFFSummaryInfo;
    CSummaryInformation() = default;
    CSummaryInformation& operator=(const CSummaryInformation&); // afterwards it has no picture thumbnail

    void ReInit() override;
    void Update(); // as new, by the same author and application

    void GetCreationTime(CTime& time) const { time = created; }
    void GetSaveTime(CTime& time) const { time = saved; }
    void GetPrintTime(CTime& time) const { time = printed; }

    // A CMetafile or a CDiBitmap; other kinds are not written.
    CGDIMetafile* GetThumbNail() const { return thumbnail.get(); }
    void          SetThumbNail(std::unique_ptr<CGDIMetafile> picture) { thumbnail = std::move(picture); }
    std::unique_ptr<CGDIMetafile> DetachThumbNail() { return std::move(thumbnail); }

    const Kernel::CPtr<CLtBitmap>& GetThumbnailLt() const { return bitmapThumbnail; }
    void SetThumbnailLt(Kernel::CPtr<CLtBitmap> bitmap) { bitmapThumbnail = std::move(bitmap); }

    void WriteThumbNail(TCPropertySection*) const override;
    void LoadImagePreview(int32_t clipboardFormat, std::span<const BYTE>) override;

    void Serialize(CArchive&) override; // it has no such form
    bool GetProperties(IClassProperty*) const override;
    bool SetProperties(IClassProperty*) override;

private:
    std::unique_ptr<CGDIMetafile> thumbnail;
    Kernel::CPtr<CLtBitmap>       bitmapThumbnail;
};

} // namespace TovixGDI
