#pragma once

#include "platform/pixels/View.h"

#include <cairo.h>

namespace test {

// Over all of a view of 32 bits, blue first. The pattern is used up.
inline void PaintWithCairo(const TovixPixels::View& view, cairo_pattern_t* pattern) {
    cairo_surface_t* const surface = cairo_image_surface_create_for_data(view.bits, CAIRO_FORMAT_ARGB32,
                                                                         view.width, view.height, view.pitch);
    cairo_t* const         context = cairo_create(surface);
    cairo_set_source(context, pattern);
    cairo_paint(context);
    cairo_destroy(context);
    cairo_surface_destroy(surface);
    cairo_pattern_destroy(pattern);
}

} // namespace test
