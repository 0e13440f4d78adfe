#pragma once

#include "src/filters/Filter.h"

namespace TovixGDI {

class FilterManager;

// How a picture tube is cut into cells
struct PSPTubeInfo {
    WORD    version  = 0; // this, the step and the placement are only kept for the host
    int32_t stepSize = 0, cellsAcross = 0, cellsDown = 0, cellCount = -1, placementMode = 0;
    int32_t selectionMode = 0; // 1: at random; else in turn
};

// Paint Shop Pro pictures and tubes of 24 bits, from version 4 on: their raster layers, hidden ones too, in
// one bitmap with alpha. Import infos are not looked at, and there is no encoder.
class FilterPSP : public Filter {
public:
    FilterPSP();

    bool GetInfo(Bytes, ImageInfo&, tagImportInfo*, DefaultImportInfo*) override;
    bool GetInfo(const CString& path, ImageInfo&, tagImportInfo*, DefaultImportInfo*) override;

    bool                  Load(Bytes, CBitmap&, tagImportInfo*, DefaultImportInfo*) override { return false; }
    Kernel::CPtr<CBitmap> Load(Bytes, tagImportInfo*, DefaultImportInfo*) override;
    Kernel::CPtr<CBitmap> Load(const CString& path, tagImportInfo*, DefaultImportInfo*) override;

    // Of that file, or of the last that this thread has read. Null: it is no tube. Good until the thread's
    // next read.
    const PSPTubeInfo* GetTubeInfo(const CString& path) override;
    const PSPTubeInfo* GetTubeInfo() override;
};

void PSPRegisterFilters(FilterManager*);

} // namespace TovixGDI
