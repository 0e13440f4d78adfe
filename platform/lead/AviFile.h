#pragma once

#include "platform/objects/File.h"
#include "platform/pixels/View.h"

namespace Lead {

// An AVI file with one stream of uncompressed frames. It appears under its name when Close succeeds.
class AviFile {
public:
    ~AviFile();

    bool Open(const CString& path, const pixels::View& firstFrame, int framesPerSecond);

    size_t GetFrameSize() const { return frameSize; } // bytes
    bool   Fits(const pixels::View&) const;           // the first frame's size, depth and palette

    bool Write(const pixels::View&); // false: it does not fit, or the file would pass 2 GB
    bool Close();

private:
    std::vector<BYTE> MakeHead() const;

    CFile             file;
    bool              isOpen = false;
    std::vector<BYTE> format; // a packed bitmap's header and palette
    int               width = 0, height = 0, rate = 0, frameCount = 0;
    size_t            frameSize = 0;
};

} // namespace Lead
