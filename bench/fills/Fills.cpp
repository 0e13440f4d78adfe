// Fills over 4 megapixels beside cairo's patterns
#include "TovixGDI/Fills.h"
#include "bench/support/Measure.h"
#include "src/bitmaps/MemoryBitmap.h"
#include "src/colour/RGBColour.h"

#include <cairo.h>

#include <cstring>
#include <random>

using namespace TovixGDI;

namespace {

// Times painting fills into one shared 2048 x 2048 bitmap, beside cairo painting a like pattern
// or, where cairo has none, beside memcpy of as many bytes. CompareGradient and CompareTiles set
// up both sides with the same stops or tile size and the same transform, which Placed translates
// for cairo. TimeOurs, TimeCairo and TimeCopying all write to the bitmap from GetMap, each over
// what the last one left. At the end the preparation of a gradient is timed by itself.
constexpr int side = 2048;
const CRect   whole(0, 0, side, side);

using Pattern = std::unique_ptr<cairo_pattern_t, decltype(&cairo_pattern_destroy)>;
using Surface = std::unique_ptr<cairo_surface_t, decltype(&cairo_surface_destroy)>;

CMemoryBitmap& GetMap() {
    // Static, so that the 16 MB are allocated once and not within a measurement.
    static CMemoryBitmap map(side, side, 32, Kernel::ColourOrder::Bgr);
    return map;
}

// The surface borrows the bitmap's pixels and assumes rows of 4 * width bytes, so it suits only
// 32-bit bitmaps, which must outlive it.
Surface SurfaceOver(CBitmap& bitmap) {
    return {cairo_image_surface_create_for_data(bitmap.GetBits(), CAIRO_FORMAT_ARGB32, bitmap.Width(),
                                                bitmap.Height(), 4 * bitmap.Width()),
            cairo_surface_destroy};
}

Pattern Placed(cairo_pattern_t* pattern, const T2DLtGeneral& toPixels) {
    // cairo's pattern matrix leads from the target to the pattern, the opposite way to toPixels,
    // hence the inverse.
    const T2DLtGeneral   m = toPixels.GetInverse();
    // cairo lists a matrix by columns, so m21 comes before m12.
    const cairo_matrix_t matrix{m.m11, m.m21, m.m12, m.m22, m.m13, m.m23};
    cairo_pattern_set_matrix(pattern, &matrix);
    return {pattern, cairo_pattern_destroy};
}

double TimeOurs(const CFill& fill, const T2DLtGeneral& toPixels = {}, int threads = 1) {
    return bench::Time([&] { fill.Draw_LPF(&GetMap(), toPixels, nullptr); }, threads);
}

double TimeCairo(const Pattern& pattern) {
    const Surface target  = SurfaceOver(GetMap());
    cairo_t*      context = cairo_create(target.get());
    // SOURCE replaces the pixels, so cairo spends no time blending with what an earlier
    // measurement left.
    cairo_set_operator(context, CAIRO_OPERATOR_SOURCE);
    cairo_set_source(context, pattern.get());
    const double taken = bench::Time([&] { cairo_paint(context); });
    cairo_destroy(context);
    return taken;
}

double TimeCopying() {
    const std::vector<BYTE> from(size_t(4) * side * side, 1);
    return bench::Time([&] { std::memcpy(GetMap().GetBits(), from.data(), from.size()); });
}

void CompareGradient(const std::string& name, CFillGradient&& fill, cairo_pattern_t* theirs,
                     const T2DLtGeneral& toPixels) {
    // Takes ownership of theirs. The stops added below through the raw pointer still reach the
    // same pattern.
    const Pattern pattern = Placed(theirs, toPixels);
    fill.Clear();
    // Our stops count in ten-thousandths and cairo's from 0 to 1, so 4000 becomes 0.4.
    for (const auto& [value, rgb] :
         {std::pair(0, RGB(255, 0, 40)), {4000, RGB(250, 240, 0)}, {10000, RGB(0, 60, 200)}}) {
        fill.Add(CRGBColour(rgb), value);
        cairo_pattern_add_color_stop_rgb(theirs, value / 1e4, RedOf(rgb) / 255.0, GreenOf(rgb) / 255.0,
                                         BlueOf(rgb) / 255.0);
    }
    // Measured once and used for both reports, since smoothness is a setting of our fill alone.
    const double cairo = TimeCairo(pattern);
    bench::Report(name, TimeOurs(fill, toPixels), "cairo", cairo);
    fill.SetSmoothDraw(true);
    bench::Report(name + ", smooth", TimeOurs(fill, toPixels), "cairo", cairo);
}

void CompareTiles(const std::string& name, int bits, const T2DLtGeneral& toPixels) {
    constexpr int tile    = 300;
    const auto    picture = Kernel::MakePtr<CMemoryBitmap>(tile, tile, bits, Kernel::ColourOrder::Bgr);
    CMemoryBitmap theirs(tile, tile, 32, Kernel::ColourOrder::Bgr);
    // The generator is created anew for each bitmap, so both get the same sequence of bytes. At 24
    // bits these form other pixels than cairo's 32-bit tile has, which does not matter for the
    // timing.
    for (CBitmap* bitmap : {static_cast<CBitmap*>(picture.get()), static_cast<CBitmap*>(&theirs)})
        std::generate_n(bitmap->GetBits(), bitmap->GetTotalBytes(), std::minstd_rand());

    CFillBitmap fill;
    fill.SetBitmapForFill(picture);
    fill.SetDefaultControls({0, 0, tile, tile});
    // The temporary surface goes at the end of this statement, but the pattern holds its own
    // reference. The pixels belong to theirs, which is declared earlier and so outlives the
    // pattern.
    const Pattern pattern = Placed(cairo_pattern_create_for_surface(SurfaceOver(theirs).get()), toPixels);
    cairo_pattern_set_extend(pattern.get(), CAIRO_EXTEND_REPEAT);
    cairo_pattern_set_filter(pattern.get(), CAIRO_FILTER_NEAREST);

    const double ours = TimeOurs(fill, toPixels);
    bench::Report(name, ours, "cairo, nearest", TimeCairo(pattern));
    // Without scaling, the work comes down to repeating the tile's pixels, so a plain copy is a
    // fair yardstick.
    if (toPixels.IsIdentity())
        bench::Report(name, ours, "memcpy", TimeCopying());
}

} // namespace

int main() {
    // cairo's patterns are laid out in a square of 1000 units, which this scale fits to the
    // bitmap.
    const T2DLtGeneral fitted = T2DLtScale(side / 1000.0);
    const T2DLtGeneral turned = T2DLtScale(2.2, 1.3) + T2DLtRotate(-2500) + T2DLtTranslate(300, -50);
    // A function and not a pattern, because CompareGradient destroys the one it is given.
    const auto         line   = [] { return cairo_pattern_create_linear(0, 500, 1000, 500); };
    const auto         circle = [] { return cairo_pattern_create_radial(500, 500, 0, 500, 500, 500); };
    CompareGradient("linear, level", CFillLinear(), line(), fitted);
    CompareGradient("linear, upright", CFillLinear(), line(), T2DLtRotate(-9000) + fitted);
    CompareGradient("linear, slanted", CFillLinear(), line(), turned);
    CompareGradient("radial", CFillRadial(), circle(), fitted);
    CompareGradient("elliptical", CFillEllipse(), circle(), turned);

    CompareTiles("tiles of 32 bits, unscaled", 32, {});
    CompareTiles("tiles of 24 bits, unscaled", 24, {});
    CompareTiles("tiles, enlarged", 32, T2DLtScale(1.7));
    CompareTiles("tiles, reduced", 32, T2DLtScale(0.6));
    CompareTiles("tiles, turned", 32, turned);

    // Cairo has none of these.
    const double copying = TimeCopying();
    bench::Report("square", TimeOurs(CFillSquare(), fitted), "memcpy", copying);
    bench::Report("conical", TimeOurs(CFillConical(), fitted), "memcpy", copying);
    bench::Report("three colours", TimeOurs(CFillThreeColour(), fitted), "memcpy", copying);
    bench::Report("four colours", TimeOurs(CFillFourColour(), fitted), "memcpy", copying);
    bench::Report("plasma", TimeOurs(CFillFractal(), fitted), "memcpy", copying);
    bench::Report("conical, 8 threads", TimeOurs(CFillConical(), fitted, 8), "one thread",
                  TimeOurs(CFillConical(), fitted));

    // What a small shape pays before its first pixel
    for (bool smooth : {false, true}) {
        CTransparencyRadial fill;
        // A thousand calls that take 5 milliseconds take 5 microseconds each, so the figure is
        // printed without conversion.
        const double        taken = bench::Time([&] {
            for (int i = 0; i < 1000; ++i)
                fill.Prepare({.smooth = smooth}, SpanFormat::Bgra, whole);
        });
        std::printf("preparing a gradient%s: %.1f microseconds\n", smooth ? ", smooth" : "", taken);
    }
}
