#pragma once

#include <TovixGDI/Filters.h>

namespace sheet {

// Resources load through the published manager, which this one is while it lives.
struct PublishedFilters : TovixGDI::FilterManager {
    PublishedFilters() { SetInstance(this); }
    ~PublishedFilters() override { SetInstance(previous); }

    FilterManager* const previous = GetInstance();
};

} // namespace sheet
