// The names of the kinds of fills, as users see them.
#pragma once

#include "platform/base/Resources.h"

namespace TovixGDI::Fill {

// Numbers in the string table
enum class Name : unsigned {
    Gradient    = 528,
    Linear      = 530,
    Ellipse     = 531,
    Conical     = 532,
    Square      = 544,
    Plasma      = 545,
    ThreeColour = 546,
    FourColour  = 547,
    Bitmap      = 548,
    Mesh        = 552,
    Tween       = 553,
    Radial      = 555
};

inline CString LoadName(Name name) { return LoadLocalisedString(unsigned(name)); }

} // namespace TovixGDI::Fill
