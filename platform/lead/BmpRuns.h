#pragma once

#include "platform/codecs/Libraries.h"

namespace Lead {

// A plain BMP file of ours with its rows as runs. Only 4 and 8 bits have such a form: others stay as they
// are.
TovixIMG::RawData PackBmp(const TovixIMG::RawData& plain);

} // namespace Lead
