// The colour management of the sheet: colours are those of a screen, inks those of an offset press.
#pragma once

#include "Frame.h"

#include <TovixGDI/Colours.h>

namespace sheet {

enum class Destination { Screen, Press };

CPtr<CGDIColourTransform> MakeColourTransform(Destination);

} // namespace sheet
