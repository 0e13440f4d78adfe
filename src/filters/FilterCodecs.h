#pragma once

#include "src/bitmaps/PictureCodecs.h"

namespace TovixGDI {

// What bitmaps use while a manager is published. The built-in codecs come first, for they give back exactly
// what was stored; the filters serve the formats that have none.
const IPictureCodecs& CodecsThenFilters();

} // namespace TovixGDI
