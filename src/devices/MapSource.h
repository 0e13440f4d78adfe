#pragma once

#include "platform/raster/Plane.h"
#include "src/fills/SpanSource.h"

namespace TovixGDI {

class CBitmap;
class CGDIColourTransform;

// The pixels of a bitmap as a fill, one to one
class MapSource : public SpanSource {
public:
    // What is not in the model of the target is converted. Spans must lie within the bitmap as it is placed.
    MapSource(const CBitmap&, CPoint origin, TovixPixels::Model target, const CGDIColourTransform*);

    void Generate(DWORD* colours, BYTE* alpha, int x, int y, int count) const override;

private:
    Plane map;
};

} // namespace TovixGDI
