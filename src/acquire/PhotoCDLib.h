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

    decltype(&pcd::Open)          PCDopen          = pcd::Open;
    decltype(&pcd::Close)         PCDclose         = pcd::Close;
    decltype(&pcd::GetSize)       PCDgetSize       = pcd::GetSize;
    decltype(&pcd::GetTransform)  PCDgetTransform  = pcd::GetTransform;
    decltype(&pcd::SetTransform)  PCDsetTransform  = pcd::SetTransform;
    decltype(&pcd::GetProgress)   PCDgetProgress   = pcd::GetProgress;
    decltype(&pcd::SetProgress)   PCDsetProgress   = pcd::SetProgress;
    decltype(&pcd::GetAllowance)  PCDgetAllowance  = pcd::GetAllowance;
    decltype(&pcd::SetAllowance)  PCDsetAllowance  = pcd::SetAllowance;
    decltype(&pcd::SetFormat)     PCDsetFormat     = pcd::SetFormat;
    decltype(&pcd::SetResolution) PCDsetResolution = pcd::SetResolution;
    decltype(&pcd::GetBlock)      PCDgetBlock      = pcd::GetBlock;
    decltype(&pcd::LoadImage)     PCDloadImage     = pcd::LoadImage;

    // These are not to be had here, and null.
    using Entry = void (*)();
    Entry PCDgetFormat{}, PCDsetPalette{}, PCDcreatePalette{}, PCDfreeBitmap{}, PCDgetResolution{},
        PCDlistResolution{}, PCDgetCount{}, PCDOopen{}, PCDOclose{}, PCDOsetSelect{}, PCDOloadImage{},
        PCDOgetCount{}, PCDOgetFriend{}, PCDOsetResolution{}, PCDOsetFormat{};

private:
    struct Progress;

    int16_t WriteBands(PCDphotoHdl, const PCDrect*, CFile&, Progress&) const;
};

} // namespace TovixGDI
