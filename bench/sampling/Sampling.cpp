// The spans of a picture fill, four megapixels of them, beside the stock filters of Anti-Grain Geometry
#include "bench/support/Measure.h"
#include "platform/pixels/PixelServices.h"
#include "src/rendertarget/pictures/BitmapSpanSource.h"
#include "tests/support/Pixels.h"

#include <agg_image_accessors.h>
#include <agg_pixfmt_gray.h>
#include <agg_pixfmt_rgb.h>
#include <agg_pixfmt_rgba.h>
#include <agg_span_image_filter_gray.h>
#include <agg_span_image_filter_rgb.h>
#include <agg_span_image_filter_rgba.h>
#include <agg_span_interpolator_linear.h>

using namespace TovixGDI;
using TovixPixels::Layout;
using TovixPixels::View;
namespace Quality = RenderTargetBitmapQuality;

namespace {

// One row is one span: a run makes 4000 calls of 1000 pixels, and the row buffers below hold just
// that much.
constexpr int width = 1000, height = 4000;

// The parameters do not depend on Format or Filter, so all instances share one function type and
// Measure can choose among them at run time.
template <class Format, template <class, class> class Filter>
void DrawStock(const View& picture, const T2DLtGeneral& map, agg::image_filter_lut& table) {
    using Accessor     = agg::image_accessor_wrap<Format, agg::wrap_mode_repeat, agg::wrap_mode_repeat>;
    using Interpolator = agg::span_interpolator_linear<>;

    agg::rendering_buffer          rows(picture.bits, picture.width, picture.height, int(picture.pitch));
    Format                         format(rows);
    Accessor                       accessor(format);
    // AGG takes sx, shy, shx, sy, tx, ty, hence m21 before m12. Its interpolator leads from output
    // pixels to picture pixels, so a scale below 1 enlarges the picture.
    agg::trans_affine              matrix(map.m11, map.m21, map.m12, map.m22, map.m13, map.m23);
    Interpolator                   interpolator(matrix);
    Filter<Accessor, Interpolator> filter(accessor, interpolator, table);

    typename Format::color_type span[width];
    for (int y = 0; y < height; ++y) {
        filter.generate(span, 0, y, width);
        asm volatile("" : : "r"(span) : "memory"); // as if they were used
    }
}

void Measure(const std::string& what, const View& picture, const T2DLtGeneral& map, Quality::Type quality,
             agg::image_filter_lut& table) {
    // The converter is built within the timed work, as DrawStock builds its filter; only AGG's
    // weight table is made beforehand.
    const auto ours = [&] {
        const auto source = CreateBitmapFillSpanConverter(picture, BitmapFillExtendMode::Repeat, quality, map,
                                                          {SpanFormat::Rgba, {}, {0, 0, width, height}});
        DWORD      span[width];
        for (int y = 0; y < height; ++y)
            source->Generate(span, nullptr, 0, y, width);
    };
    // Whatever is neither Bgr32 nor Bgr24 is read as one byte a pixel, so the only other layout to
    // pass here is Grey8.
    const auto stock =
        picture.layout == Layout::Bgr32   ? DrawStock<agg::pixfmt_bgra32, agg::span_image_filter_rgba>
        : picture.layout == Layout::Bgr24 ? DrawStock<agg::pixfmt_bgr24, agg::span_image_filter_rgb>
                                          : DrawStock<agg::pixfmt_gray8, agg::span_image_filter_gray>;
    bench::Compare(what, ours, "AGG", [&] { stock(picture, map, table); });
}

View Opaque(Layout layout, int side) {
    const View noise = test::Noise(layout, side, side);
    Kernel::SetAlpha(noise, 255);
    return noise;
}

} // namespace

int main() {
    // At 0.7 an upright span of 1000 pixels crosses 700 of the picture, the photo's whole width,
    // and 4000 rows go down 2800, four repeats.
    const T2DLtGeneral upright = T2DLtScale(0.7), turned = T2DLtRotate(2500) + upright;
    const View         photo = Opaque(Layout::Bgr32, 700);

    agg::image_filter_lut bicubic{agg::image_filter_bicubic()};
    Measure("bicubic, 32 bits, upright", photo, upright, Quality::Bicubic, bicubic);
    Measure("bicubic, 32 bits, turned", photo, turned, Quality::Bicubic, bicubic);
    // This noise does not go through Opaque, so it keeps its own alpha.
    Measure("bicubic, 32 bits, turned, alpha all over", test::Noise(Layout::Bgr32, 700, 700), turned,
            Quality::Bicubic, bicubic);
    // A span is 700 picture pixels long, about 22 tile lengths, so wrapping at the edges weighs
    // far more than with the photo.
    Measure("bicubic, 32 bits, turned, tiles of 32 pixels", Opaque(Layout::Bgr32, 32), turned,
            Quality::Bicubic, bicubic);
    Measure("bicubic, 24 bits, turned", Opaque(Layout::Bgr24, 700), turned, Quality::Bicubic, bicubic);
    Measure("bicubic, grey, turned", Opaque(Layout::Grey8, 700), turned, Quality::Bicubic, bicubic);

    // The radius sets the work of AGG: Lanczos of radius 4 weighs 8 x 8 pixels for one result,
    // bicubic 4 x 4 and bilinear 2 x 2.
    agg::image_filter_lut lanczos{agg::image_filter_lanczos(4)}, bilinear{agg::image_filter_bilinear()};
    Measure("Lanczos, 32 bits, turned", photo, turned, Quality::Lanczos, lanczos);
    Measure("bilinear, 32 bits, turned", photo, turned, Quality::Bilinear, bilinear);
}
