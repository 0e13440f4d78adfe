#pragma once

#include "src/filters/FormatIds.h"
#include "src/oldfilters/FileFilter.h"

namespace TovixGDI {

// An older filter that hands its work to the published manager's filter of a format. It imports packed
// bitmaps, and of pictures it exports only a CLtBitmapFile.
class CFileFilterBridge : public CFileFilter {
public:
    int FileImport(const CString& path, Imported&, TCProgress*, const int* subsampling) override;
    int FileExport(const CString& path, LeadBitmap&, TCProgress*, const CExportOptions*) override;
    int FileExport(const CString& path, const CGDIMetafile*, TCProgress*, const CExportOptions*) override;

protected:
    struct Row {
        GUID format;
        bool subsamples = false, forces96Dpi = false;
        enum { Nothing, ByQuality, PicturesByDepth } exports = Nothing;
    };

    explicit CFileFilterBridge(const Row& own) : row(own) {}

private:
    bool SaveByQuality(const CString& path, const Kernel::CPtr<const CLtBitmap>&,
                       const CExportOptions&) const;

    Row row;
};

// Kinds "H" and "+"
class CFileFilterHDPhoto : public CFileFilterBridge {
public:
    CFileFilterHDPhoto() : CFileFilterBridge({FormatId::HdPhoto, true, false, Row::ByQuality}) {}
};

// Kind "J"
class CFileFilterJPEG : public CFileFilterBridge {
public:
    CFileFilterJPEG() : CFileFilterBridge({FormatId::Jpeg, true, false, Row::ByQuality}) {}
};

// Kind "P"
class CFileFilterPNG : public CFileFilterBridge {
public:
    CFileFilterPNG() : CFileFilterBridge({FormatId::Png, false, false, Row::PicturesByDepth}) {}
};

// Kind "B"
class CFileFilterPSP : public CFileFilterBridge {
public:
    CFileFilterPSP() : CFileFilterBridge({FormatId::Psp, false, true}) {}
};

// Kind "2"
class CFileFilterJ2K : public CFileFilterBridge {
public:
    CFileFilterJ2K() : CFileFilterBridge({FormatId::Jpeg2000}) {}
};

// These two have no letter: the host makes them.

class CFileFilterPSD : public CFileFilterBridge {
public:
    CFileFilterPSD() : CFileFilterBridge({FormatId::Psd, false, true}) {}
};

class CFileFilterTIFF : public CFileFilterBridge {
public:
    CFileFilterTIFF() : CFileFilterBridge({FormatId::Tiff}) {}
};

} // namespace TovixGDI
