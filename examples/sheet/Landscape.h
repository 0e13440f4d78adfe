#pragma once

#include "Frame.h"

namespace sheet {

// What stands in for a photograph: a sunset over a mountain lake, in 24 bits. A wider size shows more of it.
// All who ask for one size share the picture: clone it to change it.
CPtr<CLtBitmap> MakeLandscape(CSize pixels);

} // namespace sheet
