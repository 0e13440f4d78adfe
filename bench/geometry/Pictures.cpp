/*
 * Times three kinds of work on pictures: reducing beside pixman, texturing a turned picture beside
 * cairo, and blurring at two widths beside each other. Noise makes the pixels for all of them. The
 * pixman images and cairo surfaces are wrapped around the memory of our views without a copy, so
 * the views must last as long as they do. They are set up ahead of the timing, and only the
 * drawing calls are measured.
 */
#include "bench/geometry/Benchmarks.h"

#include "platform/geometry/Transform.h"
#include "platform/pixels/PixelStore.h"
#include "platform/raster/Resample.h"
#include "platform/raster/Texture.h"

#include <cairo.h>
#include <pixman.h>

using TovixPixels::Layout;
using TovixPixels::View;

namespace {

// Opaque
View Noise(Layout layout, int width, int height) {
    const View       view = *TovixPixels::PixelStore::Make(width, height, layout);
    // Starts from the default seed on each call, so equal layouts and sizes give equal pictures.
    std::minstd_rand dice;
    for (int y = 0; y < height; ++y)
        for (ptrdiff_t i = 0; i < view.pitch; ++i)
            view.Row(y)[i] = layout == Layout::Bgr32 && i % 4 == 3 ? 255 : BYTE(dice() >> 8);
    return view;
}

void MeasureResizing() {
    const View source = Noise(Layout::Bgr32, 6000, 4000), target = Noise(Layout::Bgr32, 1500, 1000);
    const auto wrap = [](const View& view) {
        return pixman_image_create_bits(PIXMAN_a8r8g8b8, view.width, view.height,
                                        reinterpret_cast<uint32_t*>(view.bits), int(view.pitch));
    };
    pixman_image_t *const from = wrap(source), *const to = wrap(target);
    // Pixman's transform leads from target to source, so reducing 6000 x 4000 to 1500 x 1000 takes
    // a scale of 4, not of a quarter.
    const pixman_fixed_t step = pixman_int_to_fixed(4);
    pixman_transform_t   scale;
    pixman_transform_init_scale(&scale, step, step);
    int                   count    = 0;
    // An impulse to reconstruct and a linear kernel to sample make a plain triangle, stretched by
    // the step to 8 source pixels across. The last two numbers are bits: 16 positions between
    // pixels in each direction.
    pixman_fixed_t* const triangle = pixman_filter_create_separable_convolution(
        &count, step, step, PIXMAN_KERNEL_IMPULSE, PIXMAN_KERNEL_IMPULSE, PIXMAN_KERNEL_LINEAR,
        PIXMAN_KERNEL_LINEAR, 4, 4);
    pixman_image_set_transform(from, &scale);
    pixman_image_set_filter(from, PIXMAN_FILTER_SEPARABLE_CONVOLUTION, triangle, count);
    // Repeats the edge pixels, so that the triangle does not mix in transparent black where it
    // reaches beyond the picture.
    pixman_image_set_repeat(from, PIXMAN_REPEAT_PAD);

    bench::Compare(
        "resize 24 to 1.5 megapixels, triangle filter",
        [&] { ResampleBitmap(target, source, ResampleOption::Smooth); }, "pixman separable",
        [&] {
        pixman_image_composite32(PIXMAN_OP_SRC, from, nullptr, to, 0, 0, 0, 0, 0, 0, target.width,
                                 target.height);
        });
    // The caller owns the filter's values. Pixman_image_set_filter has made its own copy.
    std::free(triangle);
    pixman_image_unref(from);
    pixman_image_unref(to);
}

void MeasureTexturing(const std::string& what, Layout layout, double zoom) {
    const View         source = Noise(layout, 1200, 900), page = Noise(Layout::Bgr32, 2480, 3508);
    const T2DLtGeneral place = T2DLtScale(zoom) + T2DLtRotate(-2500) + T2DLtTranslate(700, 300);
    Texture::CPolygon  quad{.n = 4};
    // Goes round the picture from its top left: (u, v) is (0, 1), (1, 1), (1, 0), (0, 0). As v
    // runs upwards, 1 - v turns it into a row: corner 2, with u = 1 and v = 0, is the point (1200,
    // 900) before it is placed.
    for (int i = 0; i < 4; ++i) {
        const float       u = i == 1 || i == 2, v = i < 2;
        const T2DDblPoint at = place.ApplyTo(T2DDblPoint(u * source.width, (1 - v) * source.height));
        quad.v[i]            = {u, v, 1, 1, float(at.x), float(at.y)};
    }

    const View colours =
        Noise(Layout::Bgr32, source.width, source.height); // cairo has no pixels of three bytes
    const auto wrap = [](const View& view, cairo_format_t format) {
        return cairo_image_surface_create_for_data(view.bits, format, view.width, view.height,
                                                   int(view.pitch));
    };
    // With RGB24 cairo ignores the fourth byte, so beside our 24-bit picture it has no alpha to
    // handle either.
    cairo_surface_t* const from =
        wrap(colours, layout == Layout::Bgr32 ? CAIRO_FORMAT_ARGB32 : CAIRO_FORMAT_RGB24);
    cairo_surface_t* const to      = wrap(page, CAIRO_FORMAT_RGB24);
    cairo_t* const         context = cairo_create(to);
    // Cairo lists a matrix by columns: xx, yx, xy, yy, then the offset.
    const cairo_matrix_t   matrix{place.m11, place.m21, place.m12, place.m22, place.m13, place.m23};
    cairo_set_matrix(context, &matrix);
    // Must follow cairo_set_matrix, as a source is fixed to the matrix in force when it is set.
    cairo_set_source_surface(context, from, 0, 0);
    cairo_pattern_set_filter(cairo_get_source(context), CAIRO_FILTER_BILINEAR);
    cairo_rectangle(context, 0, 0, source.width, source.height);

    bench::Compare(
        what,
        [&] {
        Texture::Draw(page, nullptr, {&quad, 1}, &source, {.smoothEdges = true, .opaqueTarget = true});
        },
        "cairo bilinear", [&] { cairo_fill_preserve(context); });
    cairo_destroy(context);
    cairo_surface_destroy(from);
    cairo_surface_destroy(to);
}

void MeasureBlur() {
    const View mask = Noise(Layout::Grey8, 2000, 2000);
    // Returns a task for Compare to run later. The width is copied into it because the parameter
    // is gone by then. Setting up the Gaussian is part of the measured time, and the mask is
    // blurred in place.
    const auto blur = [&](int width) {
        return [&, width] {
            CConvolver convolver;
            convolver.SetGaussian(width);
            convolver.Convolve(mask, mask, {0, 0, mask.width, mask.height});
        };
    };
    bench::Compare("blur 4 megapixels, 128 wide", blur(128), "the same, 24 wide", blur(24));
}

} // namespace

void MeasurePictures() {
    MeasureResizing();
    MeasureTexturing("texture a turned picture, 32 bits, enlarged", Layout::Bgr32, 1.5);
    MeasureTexturing("texture a turned picture, 24 bits, enlarged", Layout::Bgr24, 1.5);
    MeasureTexturing("texture a turned picture, 32 bits, reduced", Layout::Bgr32, 0.7);
    MeasureBlur();
}
