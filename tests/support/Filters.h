#pragma once

#include "src/filters/FilterManager.h"

namespace test {

// A manager that is published while it lives
struct Filters : TovixGDI::FilterManager {
    Filters() { SetInstance(this); }
};

} // namespace test
