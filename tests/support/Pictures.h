#pragma once

#include "platform/pixels/View.h"

#include <string>

namespace test {

// Leaves pictures/<name>.png in the build folder, for a person to look at.
void Show(const TovixPixels::View&, const std::string& name);

} // namespace test
