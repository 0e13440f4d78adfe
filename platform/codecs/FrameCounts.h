#pragma once

#include "platform/codecs/Codec.h"

// Without decoding any. A damaged file has as many as are found before the damage, but at least one.

namespace TovixIMG {

int CountGifFrames(const ReadAt&);
int CountTiffPages(const ReadAt&);

} // namespace TovixIMG
