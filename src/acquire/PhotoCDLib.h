#pragma once

#include "platform/scan/PhotoCd.h"

class CFile;

namespace TovixGDI {

// The way to Photo CD pictures. Its entries are called directly, and say in platform/scan/PhotoCd.h what they
// do.
class CPhotoCDLib {
public:
    enum : int16_t { NotCreated = 2, WriteFailed = 5, NoMemory = 12 };

    // The overview file of the first mounted disc; the user is asked for the right disc while it is not
    // there. False: no disc is mounted, and the path is unchanged.
    static bool GetCDdrive(CString* path, const char* mountTable = "/proc/mounts");

    // The photo, or that part of it, as a BMP file, which appears only when complete. The photo's progress
    // function is told of it. Answers 0, one of the three codes above, or an entry's status.
    int16_t PCDIexport(PCDphotoHdl, const PCDrect*, const char* unusedFormat, const char* path) const;

    decltype(&pcd::Open)           PCDopen           = pcd::Open;
    decltype(&pcd::Close)          PCDclose          = pcd::Close;
    decltype(&pcd::GetSize)        PCDgetSize        = pcd::GetSize;
    decltype(&pcd::GetTransform)   PCDgetTransform   = pcd::GetTransform;
    decltype(&pcd::SetTransform)   PCDsetTransform   = pcd::SetTransform;
    decltype(&pcd::GetProgress)    PCDgetProgress    = pcd::GetProgress;
    decltype(&pcd::SetProgress)    PCDsetProgress    = pcd::SetProgress;
    decltype(&pcd::GetAllowance)   PCDgetAllowance   = pcd::GetAllowance;
    decltype(&pcd::SetAllowance)   PCDsetAllowance   = pcd::SetAllowance;
    decltype(&pcd::SetFormat)      PCDsetFormat      = pcd::SetFormat;
    decltype(&pcd::SetResolution)  PCDsetResolution  = pcd::SetResolution;
    decltype(&pcd::GetBlock)       PCDgetBlock       = pcd::GetBlock;
    decltype(&pcd::LoadImage)      PCDloadImage      = pcd::LoadImage;
    decltype(&pcd::GetFormat)      PCDgetFormat      = pcd::GetFormat;
    decltype(&pcd::SetPalette)     PCDsetPalette     = pcd::SetPalette;
    decltype(&pcd::CreatePalette)  PCDcreatePalette  = pcd::CreatePalette;
    decltype(&pcd::FreeBitmap)     PCDfreeBitmap     = pcd::FreeBitmap;
    decltype(&pcd::GetResolution)  PCDgetResolution  = pcd::GetResolution;
    decltype(&pcd::ListResolution) PCDlistResolution = pcd::ListResolution;
    decltype(&pcd::GetCount)       PCDgetCount       = pcd::GetCount;

    decltype(&pcd::overview::Open)          PCDOopen          = pcd::overview::Open;
    decltype(&pcd::overview::Close)         PCDOclose         = pcd::overview::Close;
    decltype(&pcd::overview::GetCount)      PCDOgetCount      = pcd::overview::GetCount;
    decltype(&pcd::overview::SetSelect)     PCDOsetSelect     = pcd::overview::SetSelect;
    decltype(&pcd::overview::SetResolution) PCDOsetResolution = pcd::overview::SetResolution;
    decltype(&pcd::overview::SetFormat)     PCDOsetFormat     = pcd::overview::SetFormat;
    decltype(&pcd::overview::LoadImage)     PCDOloadImage     = pcd::overview::LoadImage;
    decltype(&pcd::overview::GetFriend)     PCDOgetFriend     = pcd::overview::GetFriend;

private:
    struct Progress;

    int16_t WriteBands(PCDphotoHdl, const PCDrect*, CFile&, Progress&) const;
};

} // namespace TovixGDI
