// Inner to this folder.
#pragma once

#include "platform/base/Types.h"

class CDC;

namespace TovixGDI {

constexpr const char* plainInksText =
    "A plate without a colour manager: RGB colours get the inks of a plain formula";

// A stretch of a file, read whole before any of it is sent; a length of -1 is the rest. Throws when it cannot
// be read.
bool PassFileThrough(CDC&, int escape, const CString& path, int64_t offset = 0, int64_t length = -1);

} // namespace TovixGDI
