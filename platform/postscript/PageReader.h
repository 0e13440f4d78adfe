#pragma once

#include "platform/geometry/Point.h"
#include "platform/postscript/DeviceLink.h"

namespace postscript {

// Sends the first page of a plain PDF, as Ghostscript writes it for us, to an open device. The program can
// forge any of it. False: it is damaged, holds what a device has no command for, or asks for more work than
// is allowed; some of it may have been sent. The page's box is told as soon as it is known.
bool ReadPage(std::span<const BYTE> pdf, const DeviceLink&, T2DDblRect& pageBox);

} // namespace postscript
