// Photo CD pictures. ImageMagick's `convert` decodes them: without it they open, and give no pixels.
#pragma once

#include "platform/base/GlobalMemory.h"
#include "platform/base/Types.h"
#include "platform/pixels/Formats.h"

#include <span>
#include <vector>

struct PCDrect {
    int16_t top = 0, left = 0, bottom = 0, right = 0;
};

using PCDphotoHdl    = struct PCDphotoRec*;
using PCDoverviewHdl = struct PCDoverviewRec*;
using PCDprogress    = int (*)(int16_t done, int16_t total, void* data);

// All answer a status. A photo is for one thread.
namespace TovixPCD {

enum : int16_t { Done = 0, BadArgument = -1, NoPhoto = -2, Undecodable = -3, NoMemory = -4 };

// Formats. The last is the one at first; the others have a byte a pixel.
constexpr int grey = 1, indexed = 2, blueGreenRed = 11;

int16_t Open(const char* path, PCDphotoHdl*);
int16_t Close(PCDphotoHdl);

// 1 is 192 x 128, 3 at first, and 5 is 3072 x 2048. A file that lacks one gives its largest.
int16_t SetResolution(PCDphotoHdl, int);
int16_t GetResolution(PCDphotoHdl, int*);
int16_t ListResolution(PCDphotoHdl, std::vector<int>*); // those that the file has
int16_t GetCount(PCDphotoHdl, int*);                    // of them

int16_t SetFormat(PCDphotoHdl, int);
int16_t GetFormat(PCDphotoHdl, int*);

// Up to 256 colours, for the indexed format. Until one is set, that has the picture's own best.
int16_t SetPalette(PCDphotoHdl, std::span<const RGBQUAD>);
int16_t CreatePalette(PCDphotoHdl, std::span<RGBQUAD>); // fills it with the best so many, and sets nothing

// Of the upright picture: 4 exchanges rows and columns, then 2 mirrors left and right, and 1 top and bottom.
int16_t GetTransform(PCDphotoHdl, int*);
int16_t SetTransform(PCDphotoHdl, int);

int16_t GetProgress(PCDphotoHdl, PCDprogress*, void** data);
int16_t SetProgress(PCDphotoHdl, PCDprogress, void* data);

// The bytes that a caller should read at a time, for all photos
int16_t GetAllowance(int32_t*);
int16_t SetAllowance(int32_t);

int16_t GetSize(PCDphotoHdl, PCDrect*);
int16_t GetBlock(PCDphotoHdl, const PCDrect*, BYTE* rows, int32_t rowSize); // the bottom one first

// A packed DIB, for the caller to free. No rectangle: the whole picture. One of zeros: its header and palette
// alone.
int16_t LoadImage(PCDphotoHdl, const PCDrect*, HGLOBAL*);
int16_t FreeBitmap(HGLOBAL);

// A disc's overview file has all its pictures in resolution 1, and in no other. They count from 1, which is
// selected at first.
namespace overview {

int16_t Open(const char* path, PCDoverviewHdl*);
int16_t Close(PCDoverviewHdl);
int16_t GetCount(PCDoverviewHdl, int*);
int16_t SetSelect(PCDoverviewHdl, int);
int16_t SetResolution(PCDoverviewHdl, int);
int16_t SetFormat(PCDoverviewHdl, int);
int16_t LoadImage(PCDoverviewHdl, const PCDrect*, HGLOBAL*);
int16_t GetFriend(PCDoverviewHdl, CString* name); // the selected picture's own file, among the disc's images

} // namespace overview

} // namespace TovixPCD
