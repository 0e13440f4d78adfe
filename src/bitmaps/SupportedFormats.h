// A bitmap in one of the formats that a consumer accepts.
#pragma once

#include "platform/objects/RefCount.h"
#include "platform/pixels/Formats.h"

namespace TovixGDI {

class CBitmap;

// The source itself when its format is among them, or a copy when nobody counts it; else a new bitmap in the
// nearest format; null when there is none. A transparent source, also one with a transparent colour, keeps
// its alpha if that is asked for and possible (if not possible it is laid onto white), and is otherwise laid
// onto the background.
Kernel::CPtr<const CBitmap> ReturnSupported(const CBitmap* source, Kernel::SupportedFormat::Type formats,
                                            bool makeOpaque, bool keepAlpha, COLORREF background);

// The same, but never the source itself
Kernel::CPtr<CBitmap> CloneToSupported(const CBitmap* source, Kernel::SupportedFormat::Type formats,
                                       bool makeOpaque, bool keepAlpha, COLORREF background);

} // namespace TovixGDI
