// Colours that files hold in models for which there is no layout. Both become sRGB, in place.
#pragma once

#include "platform/pixels/View.h"

namespace TovixIMG {

// Lightness stands where red will, with a* and b* behind it. Its white becomes that of sRGB.
enum class LabAxes { Signed, Offset }; // by half their range
void ConvertLab(const TovixPixels::View&, LabAxes);

void ConvertLinearLight(const TovixPixels::View&); // of 16 bits a channel

} // namespace TovixIMG
