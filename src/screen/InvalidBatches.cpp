#include "src/screen/InvalidBatches.h"

namespace TovixGDI {

TovixDC::Region InvalidBatch::GetRegion() const {
    T2DPolyPolygon boxes;
    for (const CRect& rect : pixels)
        boxes += T2DPolyPolygon(rect);
    return MakeRegion(boxes, {}, T2DFill::Winding);
}

std::vector<InvalidBatch> MakeBatches(const InvalidAreas&                                     areas,
                                      const std::function<CRect(const CRect&, const CRect&)>& toPixels) {
    std::vector<InvalidBatch> batches(1);
    for (const CInvalidArea& invalid : areas) {
        InvalidBatch& batch = batches.back();
        batch.area |= invalid.area;
        const CRect pixels = toPixels(invalid.area, batch.area);
        if (pixels.IsRectEmpty())
            continue;
        batch.pixels.push_back(pixels);
        if (!invalid.combineWithNext)
            batches.emplace_back();
    }
    if (batches.back().pixels.empty())
        batches.pop_back();
    return batches;
}

CRect ToNearestPixels(const CRect& area, const T2DLtGeneral& view) {
    CRect pixels = view.ApplyTo(area, false);
    pixels.NormalizeRect();
    return pixels;
}

} // namespace TovixGDI
