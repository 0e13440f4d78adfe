#pragma once

#include "platform/codecs/Reader.h"

// What the boxes around a JPEG 2000 stream say. OpenJPEG tells some of it only after decoding, and some
// never.

namespace TovixIMG {

struct Jp2Description {
    enum Space : DWORD { Unknown, Cmyk = 12, Sycc = 18 };

    DWORD space          = Unknown;
    int   paletteColumns = 0, paletteBits = 0; // a palette turns one component into so many
};

bool IsJp2(Bytes file);

Jp2Description ReadJp2Header(Bytes file, Header&); // the header gets profile and resolution

// Gives a file that OpenJPEG wrote its resolution and profile.
void CompleteJp2Header(std::vector<BYTE>& file, const Picture&, Bytes profile);

} // namespace TovixIMG
