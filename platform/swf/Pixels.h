#pragma once

#include "platform/swf/Records.h"

namespace TovixIMG {
struct Picture;
}

namespace TovixSWF {

// Blue, green, red and straight alpha; the top row first, rows without gaps
struct Pixels {
    CSize size;
    Bytes bgra;
};

// Nothing: it is damaged, empty, or has more pixels than the caller allows.
std::optional<Pixels> Unpack(const Bitmap&, int64_t mostPixels);

Pixels ReadPixels(const TovixIMG::Picture&); // any layout, as it is seen

void Premultiply(Pixels&);
void Unpremultiply(Pixels&); // the first gives back what this was given

// Without loss but that of premultiplying; with a quality from 1 to 100 as a JPEG, where that is smaller
Bitmap Pack(Pixels, int quality = 0);

} // namespace TovixSWF
