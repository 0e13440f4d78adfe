// Conversion, palettes and sampling beside memcpy, pixman and libimagequant.
#include "tests/support/Pixels.h"
#include "bench/support/Measure.h"
#include "platform/pixels/PixelServices.h"
#include "src/pixelops/Dither.h"
#include "src/pixelops/PaletteBuild.h"
#include "src/pixelops/PictureSampler.h"

#include <libimagequant.h>
#include <pixman.h>

#include <cstring>

using namespace TovixGDI;
using TovixPixels::Layout;
using TovixPixels::View;

namespace {

// BlurredError divides both sizes by 4, so they have to stay multiples of 4 (3000 / 4 = 750, 2000
// / 4 = 500). The label in TimeAndScale spells out the 8 of manyThreads and has to change with it.
constexpr int width = 3000, height = 2000, manyThreads = 8;

struct Format {
    const char*          name;
    Layout               layout;
    pixman_format_code_t pixman;
};

// pixman names channels from the highest bits of a pixel down, so on a little-endian machine
// PIXMAN_b8g8r8 has red at the lowest address. That is why the names in each pair run in opposite
// directions.
constexpr Format rgb24{"RGB24", Layout::Rgb24, PIXMAN_b8g8r8}, bgr24{"BGR24", Layout::Bgr24, PIXMAN_r8g8b8},
    rgb32{"RGB32", Layout::Rgb32, PIXMAN_a8b8g8r8}, bgr32{"BGR32", Layout::Bgr32, PIXMAN_a8r8g8b8};

// One picture as both libraries see it
struct Picture {
    // The pixman image borrows the memory of the view and neither copies nor frees it, so a
    // conversion by one library is at once visible to the other.
    explicit Picture(const Format& format, const View& content = {})
        : view(test::Blank(format.layout, width, height)),
          image(pixman_image_create_bits(format.pixman, width, height, reinterpret_cast<uint32_t*>(view.bits),
                                         int(view.pitch)),
                pixman_image_unref) {
        Kernel::CopyPixels(view, content);
    }

    // PIXMAN_OP_SRC replaces the target without blending. A transform, filter or repeat mode set
    // on the source image takes effect here, which is how Sampling uses it.
    void TakeFrom(const Picture& source) const {
        pixman_image_composite32(PIXMAN_OP_SRC, source.image.get(), nullptr, image.get(), 0, 0, 0, 0, 0, 0,
                                 width, height);
    }

    // Must stay declared before image, whose initialiser reads the bits and pitch.
    View                            view;
    std::shared_ptr<pixman_image_t> image;
};

// Counts whole rows with their padding and needs a positive pitch, as a negative one would turn
// into a huge size_t.
size_t SizeOf(const View& view) { return size_t(view.pitch) * view.height; }

// Only ever goes from true to false; main turns it into the exit code.
bool allBytesAgree = true;

// Answers the time on one thread.
template <class Work>
double TimeAndScale(const std::string& what, const View& result, Work work) {
    const double            alone = bench::Time(work);
    const std::vector<BYTE> bytes(result.bits, result.bits + SizeOf(result));
    // Without clearing, a threaded run that skipped some rows would still find the right bytes
    // left there by the first run.
    std::memset(result.bits, 0, bytes.size());
    const double together = bench::Time(work, manyThreads);
    const bool   same     = std::memcmp(bytes.data(), result.bits, bytes.size()) == 0;
    allBytesAgree &= same;
    bench::Report(what + (same ? ", 8 threads" : ", 8 threads: OTHER BYTES"), together, "ours on 1", alone);
    return alone;
}

void Conversions(const View& photograph) {
    for (const Format& from : {rgb24, bgr24, rgb32, bgr32})
        for (const Format& to : {rgb24, bgr24, rgb32, bgr32}) {
            if (from.layout == to.layout)
                continue;
            const Picture     source(from, photograph), target(to);
            const std::string what = std::string(from.name) + " into " + to.name;
            const double      ours =
                TimeAndScale(what, target.view, [&] { Kernel::CopyPixels(target.view, source.view); });

            // As many bytes read and written in all
            const size_t      bytes = (SizeOf(source.view) + SizeOf(target.view)) / 2;
            std::vector<BYTE> here(bytes, 1), there(bytes);
            bench::Report(what, ours, "memcpy", bench::Time([&] {
                              std::memcpy(there.data(), here.data(), bytes);
                              // Tells the compiler that the copied bytes may be read; otherwise it
                              // could drop the memcpy as having no effect.
                              asm volatile("" : : "r"(there.data()) : "memory");
                          }));
            bench::Report(what, ours, "pixman", bench::Time([&] { target.TakeFrom(source); }));
        }
}

// The error that is left when the eye blurs 4 x 4 pixels into one
double BlurredError(const View& a, const View& b) {
    const auto reduce = [](const View& view) {
        const View full  = test::Blank(Layout::Rgb24, width, height),
                   small = test::Blank(Layout::Rgb24, width / 4, height / 4);
        // Palette indices cannot be averaged, so both pictures become true colour first.
        Kernel::CopyPixels(full, view);
        // Starts at 2 and steps by 4, so output column 1 samples at 2 + 4 = 6, the middle of
        // source columns 4 to 7.
        PictureSampler(full, {2, 2, 4, 0, 0, 4}, {.filter = FilterType::Box})
            .Fill(small, CRect(0, 0, width, height));
        return small;
    };
    return test::MeanSquaredError(reduce(a), reduce(b));
}

void Palettes(const View& photograph) {
    const std::shared_ptr<liq_attr> settings(liq_attr_create(), liq_attr_destroy);
    // liq_image_create_rgba is given no pitch and keeps pointing at the pixels, so the photograph
    // must have 4-byte pixels in rows without gaps. Each timed run makes a new image, and that
    // cost counts as libimagequant's.
    const auto                      theirImage = [&] {
        return std::shared_ptr<liq_image>(
            liq_image_create_rgba(settings.get(), photograph.bits, width, height, 0), liq_image_destroy);
    };

    // Both are filled by the timed runs below and used by the rest of the function, so choosing
    // the palettes has to come first.
    std::vector<RGBQUAD>        ourPalette;
    std::shared_ptr<liq_result> result;
    bench::Compare(
        "Choosing 256 colours", [&] { ourPalette = GatherPalette(photograph, 8); }, "libimagequant",
        [&] { result.reset(liq_quantize_image(settings.get(), theirImage().get()), liq_result_destroy); });

    const View ours   = test::Blank(Layout::Pal8, width, height, ourPalette);
    View       theirs = test::Blank(Layout::Pal8, width, height);
    for (const auto& [what, mode] : {std::pair("Nearest of 256 colours", DitherMode::None),
                                     {"Floyd-Steinberg into 256 colours", DitherMode::FloydSteinberg}}) {
        // 0 switches error diffusion off and 1 applies it fully, to match our two modes. It has to
        // be set before the remapping.
        liq_set_dithering_level(result.get(), mode == DitherMode::None ? 0 : 1);
        const double time =
            TimeAndScale(what, ours, [&, mode = mode] { DitherPixels(ours, photograph, mode); });
        bench::Report(what, time, "libimagequant", bench::Time([&] {
                          // libimagequant writes rows of 3000 indices end to end, which fits the
                          // view only while its pitch equals the width.
                          liq_write_remapped_image(result.get(), theirImage().get(), theirs.bits,
                                                   SizeOf(theirs));
                      }));

        std::vector<RGBQUAD> theirPalette;
        // Read after the remapping, because libimagequant may still adjust the palette while it
        // remaps.
        const liq_palette*   palette = liq_get_palette(result.get());
        for (const liq_color& entry : std::span(palette->entries, palette->count))
            theirPalette.push_back({entry.b, entry.g, entry.r, 0});
        theirs.palette = theirPalette;
        // Dithering usually raises the error of single pixels and lowers the blurred one, so
        // neither number can judge both modes.
        std::printf("    squared error %.1f against %.1f; blurred %.1f against %.1f\n",
                    test::MeanSquaredError(ours, photograph), test::MeanSquaredError(theirs, photograph),
                    BlurredError(ours, photograph), BlurredError(theirs, photograph));
    }
}

void Sampling(const View& photograph) {
    // Steps are in source pixels per target pixel, so 0.37 enlarges. The turned one moves by the
    // root of 0.6² + 0.2², about 0.63, and so enlarges as well.
    const std::pair<const char*, SamplePlacement> placements[] = {
        {"enlarged", {1, 1, 0.37, 0, 0, 0.37}},
        {"slightly reduced", {1, 1, 1.03, 0, 0, 1.03}},
        {"turned", {700, 10, 0.6, 0.2, -0.2, 0.6}},
    };
    for (const Format& format : {bgr32, bgr24})
        for (const auto& [how, at] : placements) {
            const Picture              source(format, photograph), target(bgr32);
            // pixman also maps target to source, so the placement goes in without being inverted.
            const pixman_f_transform_t exact = {
                {{at.uPerColumn, at.uPerRow, at.u}, {at.vPerColumn, at.vPerRow, at.v}, {0, 0, 1}}};
            // Rounds to 16.16 fixed point: 0.37 becomes 24248 / 65536, which is off by about 0.015
            // pixels after 3000 columns.
            pixman_transform_t transform;
            pixman_transform_from_pixman_f_transform(&transform, &exact);
            pixman_image_set_transform(source.image.get(), &transform);
            pixman_image_set_filter(source.image.get(), PIXMAN_FILTER_BILINEAR, nullptr, 0);
            // The reduced placement runs over the edge, as column 2999 samples at 1 + 2999 x 1.03
            // = 3090. Padding repeats the border pixels there instead of giving transparent ones.
            pixman_image_set_repeat(source.image.get(), PIXMAN_REPEAT_PAD);

            const PictureSampler sampler(source.view, at, {.smooth = true});
            const std::string    what = std::string("Bilinear, ") + format.name + ' ' + how;
            const double         ours = TimeAndScale(what, target.view,
                                                     [&] { sampler.Fill(target.view, CRect(0, 0, width, height)); });
            bench::Report(what, ours, "pixman", bench::Time([&] { target.TakeFrom(source); }));
        }
}

} // namespace

int main() {
    const View photograph = test::Photograph(width, height);
    Conversions(photograph);
    Palettes(photograph);
    Sampling(photograph);
    // Slowness never fails the program; only a threaded result that differs from the one on a
    // single thread does.
    return allBytesAgree ? 0 : 1;
}
