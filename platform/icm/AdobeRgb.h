#pragma once

#include "platform/icm/Profile.h"

namespace TovixICM {

HPROFILE AdobeRgb(); // for pictures that only name it

} // namespace TovixICM
