// A palette chosen from a picture's own colours.
#pragma once

#include "platform/pixels/View.h"

#include <optional>

namespace TovixGDI {

// As many entries as all pixels need, transparent ones too, and at most 2^bitsPerPixel. A reserved colour
// becomes entry 0, marked by 1 in its fourth byte. Empty: the source has no layout, or the depth is not 1
// to 8.
std::vector<RGBQUAD> GatherPalette(const TovixPixels::View& source, int bitsPerPixel,
                                   std::optional<COLORREF> reserved = {});

} // namespace TovixGDI
