// Cloud-like maps by midpoint displacement. The edges wrap, so a map tiles without seams. Documents hold only
// seed and grain and expect these very pictures: every constant and the order of the random draws are fixed.
#pragma once

#include "platform/base/Types.h"

#include <memory>

namespace TovixGDI {

class CBitmap;

struct PlasmaSettings {
    int seed  = 0;
    int grain = 40; // roughness

    bool operator==(const PlasmaSettings&) const = default;
};

// Fill a bitmap of 8 bits a pixel and at least 2 by 2 pixels; false for any other.
bool GeneratePlasmaMap(const PlasmaSettings&, CBitmap*);         // 0 to 254
bool GeneratePlasmaMapUnscaled(const PlasmaSettings&, CBitmap*); // 0 to 255

// A square map, row by row. Each thread remembers the last small one.
std::shared_ptr<const std::vector<BYTE>> GetPlasma(const PlasmaSettings&, int side, bool scaled);

} // namespace TovixGDI
