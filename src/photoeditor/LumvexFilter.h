#pragma once

#include "src/filters/Filter.h"

namespace TovixGDI {

class FilterManager;

// The flattened picture of a photo editor's document. Files must have the extension "lvx"; one that is too
// old may start the editor, as a LumvexResource does. The newer form's picture comes as it is, whatever the
// import info wishes.
class FilterLumvex : public Filter {
public:
    FilterLumvex();

    bool GetInfo(Bytes, ImageInfo&, tagImportInfo*, DefaultImportInfo*) override;
    bool GetInfo(const CString& path, ImageInfo&, tagImportInfo*, DefaultImportInfo*) override;

    bool                  Load(Bytes, CBitmap&, tagImportInfo*, DefaultImportInfo*) override { return false; }
    Kernel::CPtr<CBitmap> Load(Bytes, tagImportInfo*, DefaultImportInfo*) override;
    Kernel::CPtr<CBitmap> Load(const CString& path, tagImportInfo*, DefaultImportInfo*) override;

    // The preview that the file holds, at its own size
    using Filter::GetPreview;
    void         GetPreview(const CString& path, Previews&, const CSize&, tagImportInfo*) override;
    virtual void GetPreviewFromStorage(const CString& path, Previews&, const CSize&);
    virtual void GetPreviewFromArchive(const CString& path, Previews&, const CSize&);

private:
    Kernel::CPtr<CBitmap> Finish(const Kernel::CPtr<CBitmap>&, tagImportInfo*) const;
};

void LumvexRegisterFilters(FilterManager*);

} // namespace TovixGDI
