#pragma once

#include "platform/fonts/FontFace.h"

namespace TovixFonts {

// Its codes are signs, not letters: by the character set, or by a face that is known for them, whatever
// character set a program wrote beside it.
bool IsSymbolFont(const LOGFONTW&);

} // namespace TovixFonts
