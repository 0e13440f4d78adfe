#pragma once

#include "src/bitmaps/LtBitmap.h"
#include "src/winmetafile/Metafile.h"

namespace TovixGDI {

struct EpsStructure;

// What an EPS file tells of itself
class EPSData {
public:
    EPSData() = default;
    EPSData(const EPSData& other) { Copy(other); }
    EPSData& operator=(const EPSData& other) { return Copy(other), *this; }
    virtual ~EPSData() = default;

    void Copy(const EPSData&); // with previews of its own

    // The metafile if the file names one, whether it loads or not; else the TIFF picture, in 24 bits. True:
    // there is a preview.
    bool LoadPreview(const EpsStructure&);

    DWORD postscriptOffset = 0, postscriptLength = 0;
    CRect box; // in points, as "%%BoundingBox:" has it: top is the lower edge

    Kernel::CPtr<CLtBitmap>    bitmap;
    std::unique_ptr<CMetafile> metafile;
};

// False: it has no handshake or no box. Offset and length are set even then. No PostScript is run.
bool EPSGetData(EPSData&, std::span<const BYTE> file);
bool EPSGetData(EPSData&, const CString& path);

} // namespace TovixGDI
