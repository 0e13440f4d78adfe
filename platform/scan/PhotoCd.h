// Photo CD pictures. ImageMagick's `convert` decodes them: without it they open, and give no pixels.
#pragma once

#include "platform/base/GlobalMemory.h"
#include "platform/base/Types.h"

struct PCDrect {
    int16_t top = 0, left = 0, bottom = 0, right = 0;
};

using PCDphotoHdl = struct PCDphotoRec*;
using PCDprogress = int (*)(int16_t done, int16_t total, void* data);

// All answer a status. A photo is for one thread.
namespace pcd {

enum : int16_t { Done = 0, BadArgument = -1, NoPhoto = -2, Undecodable = -3 };

constexpr int blueGreenRed = 11; // the only format

int16_t Open(const char* path, PCDphotoHdl*);
int16_t Close(PCDphotoHdl);

// 1 is 192 x 128, 3 at first, and 5 is 3072 x 2048. A file that lacks one gives its largest.
int16_t SetResolution(PCDphotoHdl, int);
int16_t SetFormat(PCDphotoHdl, int);

// Of the upright picture: 4 exchanges rows and columns, then 2 mirrors left and right, and 1 top and bottom.
int16_t GetTransform(PCDphotoHdl, int*);
int16_t SetTransform(PCDphotoHdl, int);

int16_t GetProgress(PCDphotoHdl, PCDprogress*, void** data);
int16_t SetProgress(PCDphotoHdl, PCDprogress, void* data);

// The bytes that a caller should read at a time, for all photos
int16_t GetAllowance(int32_t*);
int16_t SetAllowance(int32_t);

int16_t GetSize(PCDphotoHdl, PCDrect*);
int16_t LoadImage(PCDphotoHdl, const void* unused, HGLOBAL* header); // of a DIB, for the caller to free
int16_t GetBlock(PCDphotoHdl, const PCDrect*, BYTE* rows, int32_t rowSize); // the bottom one first

} // namespace pcd
