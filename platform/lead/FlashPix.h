// FlashPix: a compound file that holds one picture at several sizes, each cut into tiles
#pragma once

#include "platform/codecs/Codec.h"

namespace Lead {

// It reads the source picture at its full size, without the turns and crops that a file may note beside it,
// and writes plain tiles. Any compound file has its signature.
const TovixIMG::Codec& GetFlashPixCodec();

} // namespace Lead
