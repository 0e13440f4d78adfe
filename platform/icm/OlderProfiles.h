#pragma once

#include "platform/icm/Profile.h"

namespace TovixICM {

// For files whose readers know only profiles of version 2
int      Version(const HPROFILE&); // the major one; 0 of a null profile
HPROFILE SrgbOfVersion2();

} // namespace TovixICM
