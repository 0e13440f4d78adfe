#pragma once

#include <TovixGDI/Filters.h>

namespace sheet {

// Resources load through the published manager and point at its filters, so it must outlive them.
inline TovixGDI::FilterManager& PublishFilters() {
    struct Published : TovixGDI::FilterManager {
        Published() { SetInstance(this); }
    };
    static auto& manager = *new Published;
    return manager;
}

} // namespace sheet
