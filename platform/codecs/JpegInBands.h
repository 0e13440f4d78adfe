#pragma once

#include "platform/codecs/Picture.h"

#include <memory>

namespace TovixIMG {

// The JPEG file of a picture that is too large to hold. Inks are inverted in it, as programs expect.
class JpegInBands {
public:
    static constexpr int longestSide = 65'500;

    JpegInBands(const TovixPixels::View& whole, int quality); // reads no pixels
    ~JpegInBands();

    // The next piece of the file, for the next rows from the top; the last rows complete it. Throws when
    // there is no memory.
    std::vector<BYTE> Add(const TovixPixels::View& rows);

private:
    struct Writing;
    std::unique_ptr<Writing> writing;
};

} // namespace TovixIMG
