#pragma once

#include "src/bitmaps/PictureCodecs.h"

namespace TovixGDI {

// A bitmap as a child of a property tree: a picture file and what it holds. A session that streams gets a
// quarter of each side, which is enlarged again when it is read.
bool AddImageProperty(IClassProperty*, const char* name, const CBitmap&, const GUID& format, int compression,
                      int bitsPerPixel = -1, const IPictureCodecs& = IPictureCodecs::Current());
Kernel::CPtr<CBitmap> GetImageProperty(const IClassProperty*, const char* name, int subsampling = 0,
                                       const IPictureCodecs& = IPictureCodecs::Current());

} // namespace TovixGDI
