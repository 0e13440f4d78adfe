#pragma once

#include "platform/objects/File.h"
#include "platform/pixels/View.h"

#include <span>
#include <vector>

namespace Lead {

// An AVI file with one stream of frames. It appears under its name when Close succeeds.
class AviFile {
public:
    enum Compressor : int { Uncompressed, MotionJpeg };

    ~AviFile();

    // The quality is that of JPEG, from 1 to 100.
    bool Open(const CString& path, const TovixPixels::View& firstFrame, int framesPerSecond,
              Compressor = Uncompressed, int quality = 85);

    size_t GetFrameSize() const { return frameSize; } // bytes, uncompressed
    bool   Fits(const TovixPixels::View&) const;      // the first frame's size, depth and palette

    bool Write(const TovixPixels::View&); // false: it does not fit, or the file would pass 2 GB
    bool Close();

private:
    std::vector<BYTE> MakeHead() const;
    bool              HasFormat(std::span<const BYTE> packed) const;
    DWORD             GetChunkName() const;

    CFile              file;
    bool               isOpen = false;
    std::vector<BYTE>  format; // a packed bitmap's header and palette
    int                width = 0, height = 0, rate = 0, quality = 0;
    Compressor         compressor = Uncompressed;
    std::vector<DWORD> lengths; // of the frames so far
    size_t             frameSize = 0, movieSize = 0;
};

} // namespace Lead
