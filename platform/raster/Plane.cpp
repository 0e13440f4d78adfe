#include "platform/raster/Plane.h"

#include "platform/raster/CoverSpan.h"

namespace TovixGDI {

Plane::Plane(const CRect& area, TovixPixels::Layout layout)
    : rect(area), pixelSize(TovixPixels::Describe(layout).bitsPerPixel / 8) {
    if (area.IsRectEmpty())
        return;
    const int64_t pitch = (int64_t(area.right) - area.left) * pixelSize;
    const int64_t rows  = int64_t(area.bottom) - area.top;
    if (pitch > INT32_MAX / rows)
        throw std::bad_alloc();

    // With slack, rows may serve as the covers of spans.
    const auto bytes = std::make_shared<BYTE[]>(pitch * rows + CoverSpan::slack);
    view             = {.layout = layout,
                        .width  = area.Width(),
                        .height = area.Height(),
                        .bits   = bytes.get(),
                        .pitch  = pitch};
    view.pin         = bytes;
}

} // namespace TovixGDI
