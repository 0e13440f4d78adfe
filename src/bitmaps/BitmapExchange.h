#pragma once

#include "src/bitmaps/LtBitmap.h"

namespace TovixDC {
class CBitmap;
}

// Copies between our bitmaps and those of the device contexts. Null when there are no pixels or no memory.

namespace TovixGDI {

std::unique_ptr<TovixDC::CBitmap> LtToWinBitmap(const CLtBitmap*);
Kernel::CPtr<CLtBitmap>           WinToLtBitmap(const TovixDC::CBitmap*); // 24 bits a pixel

} // namespace TovixGDI
