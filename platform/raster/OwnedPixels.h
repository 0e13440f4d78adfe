#pragma once

#include "platform/pixels/View.h"

namespace raster {

// A working picture that its view keeps alive; its pixels are not set.
inline pixels::View MakePixels(pixels::Layout layout, int width, int height) {
    const ptrdiff_t               pitch = ptrdiff_t(width) * (pixels::Describe(layout).bitsPerPixel / 8);
    const std::shared_ptr<BYTE[]> bytes = std::make_unique_for_overwrite<BYTE[]>(size_t(pitch) * height);
    return {.layout = layout,
            .width  = width,
            .height = height,
            .bits   = bytes.get(),
            .pitch  = pitch,
            .pin    = bytes};
}

// Any picture as Rgb32, with alpha as it counts
pixels::View CopyAsRgb32(const pixels::View&);

} // namespace raster
