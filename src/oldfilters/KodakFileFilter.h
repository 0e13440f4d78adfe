#pragma once

#include "src/acquire/PhotoCDLib.h"
#include "src/oldfilters/FileFilter.h"

namespace TovixGDI {

// Photo CD pictures, at the largest size that they have. No descriptor makes one: the host derives from it.
// An import may also answer a code of CPhotoCDLib's export.
class CFileFilterKodak : public CFileFilter {
public:
    int FileImport(const CString& path, Imported&, TCProgress*, const int*) override;

protected:
    // For a disc's "Overview.pcd": the name of a file among its images. False: the user chose none.
    virtual bool ChooseOverviewImage(CPhotoCDLib&, const CString& path, CString& name) = 0;

private:
    static int OnProgress(int16_t done, int16_t total, void* progress);
};

} // namespace TovixGDI
