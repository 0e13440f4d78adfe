#pragma once

#include "platform/lead/Lead.h"

// The formats that no library here draws. Outside programs turn them into pictures.

namespace Lead {

FormatNumber IdentifyConverted(Bytes head);

// Its pixels are shared, and not to be changed. Nothing: no such format, its program is not installed, or
// that made nothing of the file.
std::optional<TovixIMG::Picture> Convert(FormatNumber, Bytes file);

} // namespace Lead
