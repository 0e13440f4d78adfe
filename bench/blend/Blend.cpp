// The span tables beside pixman: every blend mode over an opaque page, in each build, on one thread
#include "bench/support/Measure.h"
#include "platform/base/Processor.h"
#include "src/rendertarget/blend/BlendSpanTable.h"
#include "tests/support/Blending.h"

#include <memory>

using namespace TovixGDI;
using test::Bytes;

namespace {

// Times the span functions of each blend mode against pixman's operator for that mode, on 2000 x
// 250 pixels over an opaque page. Inputs makes the random page, picture and covers once. For each
// mode Measure runs one plain colour through covers and one picture without them, with AVX2 where
// the processor has it and then without. AllowAvx2 has to be called before Measure, which fetches
// the span table anew each time.
constexpr int width = 2000, height = 250;

// Indexed by the mode number, so the order must follow the Fill constants from Normal up to the
// one before Erase.
constexpr const char* modeNames[] = {
    "Normal",    "Darken",    "Multiply",   "ColorBurn", "Lighten", "Screen",     "ColorDodge", "Overlay",
    "SoftLight", "HardLight", "Difference", "Exclusion", "Hue",     "Saturation", "Color",      "Luminosity"};

using Image = std::unique_ptr<pixman_image_t, decltype(&pixman_image_unref)>;

Image MakeImage(Bytes& bytes, pixman_format_code_t format) {
    auto* bits = reinterpret_cast<uint32_t*>(bytes.data());
    // The row length follows from the buffer: 8000 bytes at four bytes a pixel, 2000 for the
    // covers. The image only borrows the bytes.
    return {pixman_image_create_bits(format, width, height, bits, int(bytes.size() / height)),
            pixman_image_unref};
}

struct Inputs {
    // Stays first: members are initialised in the order of declaration, and the buffers below draw
    // from it.
    std::mt19937 random{1};
    Bytes        page          = test::RandomBytes(random, 4 * width * height, 0);
    Bytes        picture       = test::RandomBytes(random, 4 * width * height, 0);
    Bytes        covers        = test::RandomBytes(random, width* height, 0);
    // pixman wants colours already multiplied by alpha. This starts as a plain copy of picture,
    // and the constructor scales it.
    Bytes        premultiplied = picture;

    Inputs() {
        for (size_t i = 0; i < page.size(); ++i) {
            // i | 3 is the alpha byte of the pixel that holds byte i: 4 to 7 all give 7.
            page[i | 3] = 255;
            // Alpha itself stays as it is. A colour byte of 200 under an alpha of 128 becomes
            // 25600 / 255 = 100.
            if (i % 4 != 3)
                premultiplied[i] = BYTE(picture[i] * picture[i | 3] / 255);
        }
    }
};

void Measure(Inputs& inputs, int mode, bool solid, const std::string& build) {
    constexpr rgba8          colour{200, 100, 50, 255};
    // pixman's channels have 16 bits, and the factor 257 takes 255 exactly to 65535.
    constexpr pixman_color_t pixmanColour{200 * 257, 100 * 257, 50 * 257, 65535};

    // Each side blends into its own copy, so inputs.page is unchanged for the next mode.
    Bytes       ourPage = inputs.page, theirPage = inputs.page;
    const Image target = MakeImage(theirPage, PIXMAN_a8r8g8b8);
    const Image mask   = MakeImage(inputs.covers, PIXMAN_a8);
    const Image source = solid ? Image(pixman_image_create_solid_fill(&pixmanColour), pixman_image_unref)
                               : MakeImage(inputs.premultiplied, PIXMAN_a8r8g8b8);

    const BlendSpans& spans = GetBlendSpanTableRGBA(EBackdropMode::Plain)[mode];
    const auto        ours  = [&] {
        for (int at = 0; at < width * height; at += width)
            if (solid)
                spans.blend_solid_hspan(nullptr, &ourPage[4 * at], &colour, &inputs.covers[at], 0, width);
            else
                spans.blend_color_hspan_cover(nullptr, &ourPage[4 * at], &inputs.picture[4 * at], width, 255);
    };
    const auto theirs = [&] {
        pixman_image_composite32(test::pixmanOperators[mode], source.get(), solid ? mask.get() : nullptr,
                                 target.get(), 0, 0, 0, 0, 0, 0, width, height);
    };
    bench::Compare(std::string(modeNames[mode]) + (solid ? ", colour with covers, " : ", picture, ") + build,
                   ours, "pixman", theirs);
}

} // namespace

int main() {
    Inputs     inputs;
    const bool hasAvx2 = UseAvx2();
    for (const bool avx2 : {true, false}) {
        if (avx2 && !hasAvx2)
            continue;
        AllowAvx2(avx2);
        for (int mode = Fill::Normal; mode < Fill::Erase; ++mode)
            for (const bool solid : {true, false})
                Measure(inputs, mode, solid, avx2 ? "AVX2" : "portable");
    }
}
