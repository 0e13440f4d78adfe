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

    decltype(&TovixPCD::Open)           PCDopen           = TovixPCD::Open;
    decltype(&TovixPCD::Close)          PCDclose          = TovixPCD::Close;
    decltype(&TovixPCD::GetSize)        PCDgetSize        = TovixPCD::GetSize;
    decltype(&TovixPCD::GetTransform)   PCDgetTransform   = TovixPCD::GetTransform;
    decltype(&TovixPCD::SetTransform)   PCDsetTransform   = TovixPCD::SetTransform;
    decltype(&TovixPCD::GetProgress)    PCDgetProgress    = TovixPCD::GetProgress;
    decltype(&TovixPCD::SetProgress)    PCDsetProgress    = TovixPCD::SetProgress;
    decltype(&TovixPCD::GetAllowance)   PCDgetAllowance   = TovixPCD::GetAllowance;
    decltype(&TovixPCD::SetAllowance)   PCDsetAllowance   = TovixPCD::SetAllowance;
    decltype(&TovixPCD::SetFormat)      PCDsetFormat      = TovixPCD::SetFormat;
    decltype(&TovixPCD::SetResolution)  PCDsetResolution  = TovixPCD::SetResolution;
    decltype(&TovixPCD::GetBlock)       PCDgetBlock       = TovixPCD::GetBlock;
    decltype(&TovixPCD::LoadImage)      PCDloadImage      = TovixPCD::LoadImage;
    decltype(&TovixPCD::GetFormat)      PCDgetFormat      = TovixPCD::GetFormat;
    decltype(&TovixPCD::SetPalette)     PCDsetPalette     = TovixPCD::SetPalette;
    decltype(&TovixPCD::CreatePalette)  PCDcreatePalette  = TovixPCD::CreatePalette;
    decltype(&TovixPCD::FreeBitmap)     PCDfreeBitmap     = TovixPCD::FreeBitmap;
    decltype(&TovixPCD::GetResolution)  PCDgetResolution  = TovixPCD::GetResolution;
    decltype(&TovixPCD::ListResolution) PCDlistResolution = TovixPCD::ListResolution;
    decltype(&TovixPCD::GetCount)       PCDgetCount       = TovixPCD::GetCount;

    decltype(&TovixPCD::overview::Open)          PCDOopen          = TovixPCD::overview::Open;
    decltype(&TovixPCD::overview::Close)         PCDOclose         = TovixPCD::overview::Close;
    decltype(&TovixPCD::overview::GetCount)      PCDOgetCount      = TovixPCD::overview::GetCount;
    decltype(&TovixPCD::overview::SetSelect)     PCDOsetSelect     = TovixPCD::overview::SetSelect;
    decltype(&TovixPCD::overview::SetResolution) PCDOsetResolution = TovixPCD::overview::SetResolution;
    decltype(&TovixPCD::overview::SetFormat)     PCDOsetFormat     = TovixPCD::overview::SetFormat;
    decltype(&TovixPCD::overview::LoadImage)     PCDOloadImage     = TovixPCD::overview::LoadImage;
    decltype(&TovixPCD::overview::GetFriend)     PCDOgetFriend     = TovixPCD::overview::GetFriend;

private:
    struct Progress;

    int16_t WriteBands(PCDphotoHdl, const PCDrect*, CFile&, Progress&) const;
};

} // namespace TovixGDI
