// How light the inks of a press look
#pragma once

#include "platform/icm/Transform.h"

#include <array>

namespace TovixICM {

// Into sRGB, with solid black as light as it prints. Null: it leads into no inks.
HTRANSFORM MakeProof(const HTRANSFORM& toInks);

// For each grey level the black ink that shows, alone, the tone of all the inks that the transform mixes for
// it. Solid black ink is lighter than those, so the darkest greys move closer together, but stay apart.
using GreyTable = std::array<BYTE, 256>;

const GreyTable* GetBlackInkOfGreys(const HTRANSFORM& toInks); // null: it leads from no RGB into no inks
GreyTable        MakeBlackInkOfGreys(const HTRANSFORM& toInks);

} // namespace TovixICM
