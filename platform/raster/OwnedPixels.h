#pragma once

#include "platform/pixels/View.h"

namespace TovixRaster {

// A working picture that its view keeps alive; its pixels are not set.
inline TovixPixels::View MakePixels(TovixPixels::Layout layout, int width, int height) {
    const ptrdiff_t               pitch = ptrdiff_t(width) * (TovixPixels::Describe(layout).bitsPerPixel / 8);
    const std::shared_ptr<BYTE[]> bytes = std::make_unique_for_overwrite<BYTE[]>(size_t(pitch) * height);
    return {.layout = layout,
            .width  = width,
            .height = height,
            .bits   = bytes.get(),
            .pitch  = pitch,
            .pin    = bytes};
}

// Any picture as Rgb32, with alpha as it counts
TovixPixels::View CopyAsRgb32(const TovixPixels::View&);

} // namespace TovixRaster
