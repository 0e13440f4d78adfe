#pragma once

#include "platform/gdi/Regions.h"
#include "src/render/RenderContextStack.h"

#include <functional>

namespace TovixGDI {

// Invalid areas that are drawn together
struct InvalidBatch {
    TCRect             area;   // around them, on the page
    std::vector<CRect> pixels; // of each; none is empty

    TovixDC::Region GetRegion() const;
};

// toPixels(area, around it and those before it in its batch). An area without pixels ends no batch.
std::vector<InvalidBatch> MakeBatches(const InvalidAreas&,
                                      const std::function<CRect(const CRect&, const CRect&)>& toPixels);

CRect ToNearestPixels(const CRect&, const T2DLtGeneral& view); // never mirrored

} // namespace TovixGDI
