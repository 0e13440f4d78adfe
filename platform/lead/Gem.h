#pragma once

#include "platform/codecs/Libraries.h"

// GEM pictures: up to sixteen colours, a plane after another in each row

namespace Lead {

bool IsGem(TovixIMG::Bytes head);

const TovixIMG::Codec& GetGemCodec(); // reads

// One bit a pixel is written black on white. Null: more than four, or too large.
TovixIMG::RawData EncodeGem(const TovixIMG::Picture&);

} // namespace Lead
