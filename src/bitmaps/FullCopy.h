#pragma once

#include "src/bitmaps/Bitmap.h"

namespace TovixGDI {

// A clone, or a bitmap of 32 bits where the clone would lose the alpha. Throws when there is no memory.
Kernel::CPtr<const CBitmap> MakeFullCopy(const CBitmap&);

} // namespace TovixGDI
