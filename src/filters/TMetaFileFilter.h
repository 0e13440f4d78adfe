#pragma once

#include "src/filters/Filter.h"

namespace TovixGDI {

class FilterManager;

// Imports the library's own metafiles, as documents or as bitmaps at their own resolution. Import infos are
// not used, and only files are probed.
class TMetaFileFilter : public Filter {
public:
    TMetaFileFilter() { importsAsMetafile = true; }

    bool CanConvertToRaster() const override { return true; }
    bool ForceShowOnOpenBitmap() const override { return true; }

    bool GetInfo(Bytes, ImageInfo&, tagImportInfo*, DefaultImportInfo*) override { return false; }
    bool GetInfo(const CString& path, ImageInfo&, tagImportInfo*, DefaultImportInfo*) override;

    bool                  Load(Bytes, CBitmap&, tagImportInfo*, DefaultImportInfo*) override { return false; }
    Kernel::CPtr<CBitmap> Load(Bytes, tagImportInfo*, DefaultImportInfo*) override;
    Kernel::CPtr<CBitmap> Load(const CString& path, tagImportInfo*, DefaultImportInfo*) override;

    std::unique_ptr<TMetaFile> LoadTMF(Bytes, tagImportInfo*) override;
    std::unique_ptr<TMetaFile> LoadTMF(const CString& path, tagImportInfo*) override;

    // From the thumbnail that the file holds
    using Filter::GetPreview;
    virtual void GetPreview(const CString& path, Previews&, const CSize& box);
    void GetPreview(const CString& path, Previews& previews, const CSize& box, tagImportInfo*) override {
        GetPreview(path, previews, box);
    }
};

void TMFRegisterFilters(FilterManager*);

} // namespace TovixGDI
