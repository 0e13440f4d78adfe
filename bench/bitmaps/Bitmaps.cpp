// Quarter turns, mirrors and thumbnails of a 24-megapixel picture, beside pixman

#include "bench/support/Measure.h"
#include "src/bitmaps/LtBitmap.h"
#include "src/pixelops/Turns.h"

#include <pixman.h>

#include <random>
#include <thread>

using namespace TovixGDI;

namespace {

// Times quarter turns, mirrors and thumbnails of CLtBitmap against pixman doing the same work, at
// 32 and 24 bits, first with one thread and then with as many as the machine reports. Measure
// fills a picture with noise and gives each operation a pair of closures. The pixman side works
// through state kept on the source image: Place sets its transform, AverageBoxes its filter, and
// Copy composites with whatever was set last. So each Place has to come before the comparison that
// relies on it, and the filter, which nothing resets, comes last.
constexpr int Width = 6000, Height = 4000;

using Image = std::unique_ptr<pixman_image_t, pixman_bool_t (*)(pixman_image_t*)>;

// With null bits pixman allocates the pixels itself and leaves them uncleared, so a new target
// costs no needless clearing. Bits that are passed in are only borrowed, and their owner must
// outlive the image.
Image MakeImage(pixman_format_code_t format, int width, int height, BYTE* bits = nullptr, int stride = 0) {
    return {
        pixman_image_create_bits_no_clear(format, width, height, reinterpret_cast<uint32_t*>(bits), stride),
        pixman_image_unref};
}

// The target's (x, y) lies at (xx x + xy y + dx, yx x + yy y + dy) in the source.
void Place(const Image& source, double xx, double xy, double dx, double yx, double yy, double dy) {
    const pixman_f_transform exact{{{xx, xy, dx}, {yx, yy, dy}, {0, 0, 1}}};
    pixman_transform_t       fixed;
    pixman_transform_from_pixman_f_transform(&fixed, &exact);
    pixman_image_set_transform(source.get(), &fixed);
}

void Copy(const Image& to, const Image& from) {
    // The extent is the target's, so a source whose transform swaps or shrinks the axes still
    // fills it exactly.
    pixman_image_composite32(PIXMAN_OP_SRC, from.get(), nullptr, to.get(), 0, 0, 0, 0, 0, 0,
                             pixman_image_get_width(to.get()), pixman_image_get_height(to.get()));
}

// Every source pixel counts, as it does in our thumbnails; a box is the cheapest such filter.
void AverageBoxes(const Image& source, double scale) {
    const pixman_fixed_t                                   step = pixman_double_to_fixed(scale);
    int                                                    count;
    // pixman allocates the weights with malloc, hence std::free. The image takes its own copy of
    // them, so they may go when this function returns.
    const std::unique_ptr<pixman_fixed_t, void (*)(void*)> weights(
        pixman_filter_create_separable_convolution(&count, step, step, PIXMAN_KERNEL_IMPULSE,
                                                   PIXMAN_KERNEL_IMPULSE, PIXMAN_KERNEL_BOX,
                                                   PIXMAN_KERNEL_BOX, 1, 1),
        std::free);
    pixman_image_set_filter(source.get(), PIXMAN_FILTER_SEPARABLE_CONVOLUTION, weights.get(), count);
    // Boxes that reach past the border then average repeated edge pixels instead of transparent
    // black.
    pixman_image_set_repeat(source.get(), PIXMAN_REPEAT_PAD);
}

void Measure(int depth, pixman_format_code_t format, int threads) {
    CLtBitmap    picture(Width, Height, depth, Kernel::ColourOrder::Bgr);
    std::mt19937 random(1);
    std::generate_n(picture.GetBits(), picture.GetTotalBytes(), [&] { return BYTE(random()); });
    picture.SetTransparent(false);

    // turning is the bitmap that gets turned in place, so picture keeps its 6000 x 4000 shape for
    // the later measurements. theirs lends its pixels to source and must live as long.
    CLtBitmap   theirs(picture), turning(picture);
    const Image source   = MakeImage(format, Width, Height, theirs.GetBits(), theirs.GetBytesPerLine());
    const Image mirrored = MakeImage(format, Width, Height);
    const Image turned   = MakeImage(format, Height, Width);
    const auto  compare  = [&](const char* what, auto ours, auto peer) {
        const std::string title =
            what + (", " + std::to_string(depth)) + " bits, threads: " + std::to_string(threads);
        bench::Compare(title, ours, "pixman (one thread)", peer, threads);
    };

    const CLtBitmap ready(Height, Width, depth, Kernel::ColourOrder::Bgr);
    // The target's (x, y) reads the source's (y, Height - x), so its top left pixel comes from the
    // bottom left: a turn to the right.
    Place(source, 0, 1, 0, -1, 0, Height);
    compare(
        "quarter turn into new memory", [&] { turning.RotateRight90(); },
        [&] { Copy(MakeImage(format, Height, Width), source); });
    compare(
        "quarter turn into ready memory", [&] { RotateRight90(ready, picture); },
        [&] { Copy(turned, source); });

    // pixman cannot mirror in place, and is given its target ready.
    Place(source, -1, 0, Width, 0, 1, 0);
    compare(
        "mirror left to right", [&] { picture.FlipH(); }, [&] { Copy(mirrored, source); });
    // Row centres map from y to Height - y, so 0.5 reads 3999.5, the last row.
    Place(source, 1, 0, 0, 0, -1, Height);
    compare(
        "mirror top to bottom", [&] { picture.FlipV(); }, [&] { Copy(mirrored, source); });

    constexpr int Shrink = 20;
    const CSize   box(Width / Shrink, Height / Shrink);
    Place(source, Shrink, 0, 0, 0, Shrink, 0);
    AverageBoxes(source, Shrink);
    compare(
        "thumbnail 300 x 200", [&] { picture.GenerateThumbnail(box, false); },
        [&] { Copy(MakeImage(PIXMAN_a8r8g8b8, box.cx, box.cy), source); });
}

} // namespace

int main() {
    for (const int threads : {1, int(std::thread::hardware_concurrency())}) {
        Measure(32, PIXMAN_x8r8g8b8, threads);
        Measure(24, PIXMAN_r8g8b8, threads);
    }
}
