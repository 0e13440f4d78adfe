#pragma once

#include "src/colour/InkGrey.h"
#include "src/fills/Fill.h"

namespace TovixGDI {

// The fill with its greys in those inks that the blend mode needs, its own or that of the group in which it
// is painted: see InkGrey. Null: it is right as it is.
Kernel::CPtr<CFill> MakeNeutralInInks(const CFill&, Fill::BlendMode, BurntPaper);

} // namespace TovixGDI
