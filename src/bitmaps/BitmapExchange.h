#pragma once

#include "src/bitmaps/LtBitmap.h"

namespace gdi {
class CBitmap;
}

// Copies between our bitmaps and those of the device contexts. Null when there are no pixels or no memory.

namespace TovixGDI {

std::unique_ptr<gdi::CBitmap> LtToWinBitmap(const CLtBitmap*);
Kernel::CPtr<CLtBitmap>       WinToLtBitmap(const gdi::CBitmap*); // 24 bits a pixel

} // namespace TovixGDI
