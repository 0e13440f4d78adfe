#pragma once

#include "src/oldfilters/FileFilter.h"

namespace TovixGDI {

// Kind "S": the flattened picture of a photo editor's document. Abandoned: it is too old, and was not
// converted.
class CFileFilterLumvex : public CFileFilter {
public:
    int FileImport(const CString& path, Imported&, TCProgress*, const int*) override;
};

} // namespace TovixGDI
