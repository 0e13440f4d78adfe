#pragma once

#include "platform/pixels/Formats.h"

namespace Kernel {

// Is any format of the set of that kind?
bool HasPalette(SupportedFormat::Type);
bool IsMONO(SupportedFormat::Type); // grey
bool IsCMYK(SupportedFormat::Type);

int                   BitsPerPixel(SupportedFormat::Type);          // of a set: the most; 0 for an empty one
SupportedFormat::Type NearestNonAlphaFormat(SupportedFormat::Type); // the same colours without alpha

// The format of that depth whose colours are nearest to the order. None: no format is so deep.
SupportedFormat::Type GetTypeFromBitsPerPixel(int bitsPerPixel, ColourOrder::Type);

} // namespace Kernel
