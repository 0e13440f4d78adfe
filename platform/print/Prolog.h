#pragma once

#include <string_view>

namespace TovixDC {

// What every job starts with: the sink's own procedures, and a small procedure set, "tovixdict", for screens,
// traps and the colours of placed EPS. A host's set, sent with each page, takes the place of that one.
extern const std::string_view prolog;

} // namespace TovixDC
