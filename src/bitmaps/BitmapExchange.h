#pragma once

#include "src/bitmaps/LtBitmap.h"

class CBitmap;

// Copies between our bitmaps and those of the device contexts. Null when there are no pixels or no memory.

namespace TovixGDI {

std::unique_ptr<::CBitmap> LtToWinBitmap(const CLtBitmap*);
Kernel::CPtr<CLtBitmap>    WinToLtBitmap(const ::CBitmap*); // 24 bits a pixel

} // namespace TovixGDI
