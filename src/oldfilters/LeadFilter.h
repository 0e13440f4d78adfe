#pragma once

#include "src/filters/Filter.h"

namespace TovixGDI {

class FilterManager;

// The filter of one rare format. Any of them gives the information of all these formats, and loads only its
// own.
class FilterLeadTools : public Filter {
public:
    int        IsFilterLeadTools() const override { return 1; }
    bool       CanSubsample() const override { return true; }
    void       GetCompressionTypes(CString&) const override {}
    ExportCaps GetExportCaps() const override;
    CString    GetExportDialogTitle() const override;

    virtual int GetLeadFormat() const { return leadFormat; }

    bool GetInfo(Bytes, ImageInfo&, tagImportInfo*, DefaultImportInfo*) override;
    bool GetInfo(const CString& path, ImageInfo&, tagImportInfo*, DefaultImportInfo*) override;

    bool                  Load(Bytes, CBitmap&, tagImportInfo*, DefaultImportInfo*) override { return false; }
    Kernel::CPtr<CBitmap> Load(Bytes, tagImportInfo*, DefaultImportInfo*) override;
    Kernel::CPtr<CBitmap> Load(const CString& path, tagImportInfo*, DefaultImportInfo*) override;

    using Filter::GetPreview;
    void GetPreview(const CString& path, Previews&, const CSize& box,
                    tagImportInfo*) override; // of the fitted size

    bool Save(RawData& file, const CBitmap*, const tagExportInfo*) override; // only a CLtBitmap
    bool Save(const CString& path, const CBitmap*, const tagExportInfo*) override;
};

void LTRegisterFilters(FilterManager*);

} // namespace TovixGDI
