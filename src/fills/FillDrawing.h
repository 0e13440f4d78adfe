// What a fill is told for one drawing. Fills are shared between devices and threads, so whatever a device
// imposes travels here and never changes the fill.
#pragma once

#include "platform/geometry/Transform.h"
#include "platform/objects/RefCount.h"
#include "src/pixelops/FilterType.h"

#include <optional>

namespace TovixGDI {

class CColour;
class CColourAttributes;
class CDrawMode;
class CGDIColourTransform;
class CTransparencyAttributes;

// All is borrowed, and needed only until CFill::Prepare or CFill::Draw returns.
struct FillDrawing {
    T2DLtGeneral               transform; // from the fill's coordinates to pixels
    const CGDIColourTransform* colourTransform = nullptr;

    // Each takes the place of the fill's own setting; null or empty leaves that in force.
    const CColour*                 recolour               = nullptr;
    const CDrawMode*               drawMode               = nullptr;
    const CColourAttributes*       colourAttributes       = nullptr;
    const CTransparencyAttributes* transparencyAttributes = nullptr;
    std::optional<int>             shade;
    std::optional<bool>            smooth;
    std::optional<FilterType>      filter;
    T2DDblRect shape; // the box of what is filled, in the fill's coordinates; empty: not known
};

// The adjustments in force for a drawing: the fill's own, under those imposed. Owns nothing.
struct CFillAttributes : Kernel::CRefCount {
    int                            shade                  = 0;
    const CColour*                 recolour               = nullptr;
    const CGDIColourTransform*     colourTransform        = nullptr;
    const CDrawMode*               drawMode               = nullptr;
    const CColourAttributes*       colourAttributes       = nullptr;
    const CTransparencyAttributes* transparencyAttributes = nullptr;
};

} // namespace TovixGDI
