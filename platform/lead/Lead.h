#pragma once

#include "platform/codecs/Libraries.h"

// Picture files by the format numbers of the older filters. Nothing is shared, so any thread may call.

// A bitmap, or a frame of an animation. Copies share the pixels. Its transparent colour is the view's index,
// or the picture's key colour.
using LeadBitmap     = TovixIMG::Frame;
using LeadBitmapList = std::vector<LeadBitmap>;

namespace Lead {

using TovixIMG::Bytes;
using TovixIMG::RawData;

enum Result : int { NotRecognised = -146, Damaged = -9, Done = 1 };

enum FormatNumber : int {
    Unknown          = 0,
    Pcx              = 1, // only read
    Gif              = 2,
    Tiff             = 3,
    Targa            = 4, // only read
    Bmp              = 6,
    Jpeg             = 10,
    TiffLzw          = 17,
    Gem              = 52,
    Wpg              = 54,
    Pict             = 56,
    SunRaster        = 57, // only read
    Dxf              = 58,
    Avi              = 59,
    Cgm              = 62,
    Png              = 75,
    Psd              = 76,
    FlashPix         = 80,
    BmpRuns          = 84, // of 4 and 8 bits; others are written plain
    TiffCmyk         = 85,
    TiffCmykLzw      = 86,
    TiffPackBits     = 87,
    TiffCmykPackBits = 88,
    JpegLossy        = 98,
    Dwg              = 124,
    Drw              = 136,
    Hpgl             = 137,
    J2k              = 163,
    Jp2              = 164
};

struct FileInfo : TovixIMG::ImportLib::Info {
    FormatNumber format     = Unknown;
    int          frameCount = 1;
    bool         hasAlpha   = false;
};

// By the first bytes alone, of which so many are enough. By them any compound file is FlashPix.
constexpr size_t headSize = 4096;
FormatNumber     Identify(Bytes head);

// Drawings are converted by outside programs, on white, at 300 dpi or up to 4800 pixels wide or high. Without
// its program a format is not recognised.
Result GetInfo(Bytes file, FileInfo&);
Result Load(Bytes file, LeadBitmap&);         // as deep as the file has it, but for 16 bits a channel
Result LoadList(Bytes file, LeadBitmapList&); // what an animation shows, step by step

// With 24 bits alpha is dropped, and with 8 or fewer the bitmap has its palette already. The quality factor
// of the lossy formats runs from 2 to 255, the worst; 0 is the best that they have. Null: it cannot be saved
// so.
RawData Save(const LeadBitmap&, int format, int bitsPerPixel, int qualityFactor, bool interlace = false);

} // namespace Lead
