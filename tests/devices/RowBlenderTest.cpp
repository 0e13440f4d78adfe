/*
 * Blends rows of random bytes and holds the result against three others: plain integer formulas,
 * the same row blended pixel by pixel without AVX2, and pixman. AllRules lists the combinations to
 * try, and Rows owns the buffers from which a run is made for a rule. Blending overwrites the
 * destination, so a copy of the Rows is taken beforehand, either as the input to reckon from or as
 * the second row to blend. The last test has single pixels with answers worked out by hand.
 */
#include "src/devices/RowBlender.h"

#include "platform/base/Processor.h"
#include "tests/support/Blending.h"

#include <gtest/gtest.h>

#include <cstring>

using namespace TovixGDI;
using test::Bytes;
using test::RandomBytes;
using TovixPixels::Model;

namespace {

// Everything that a run can read, each row exactly as long as the run
struct Rows {
    Rows(std::mt19937& random, int length)
        : destination(RandomBytes(random, 4 * length)), alpha(RandomBytes(random, length)),
          background(RandomBytes(random, 4 * length)), fill(RandomBytes(random, 4 * length)),
          fillAlpha(RandomBytes(random, length)), opacities(RandomBytes(random, length)),
          covers(RandomBytes(random, length)) {}

    // Null tells the blender that an input is absent. Light carries a fill's alpha in the fourth
    // byte of each pixel, so only inks need the separate row. The pointers lead into this object's
    // vectors, so a copy needs a run of its own.
    BlendRun Run(const BlendRule& rule) {
        return {.length           = int(covers.size()),
                .destination      = destination.data(),
                .destinationAlpha = rule.destinationAlpha ? alpha.data() : nullptr,
                .background       = background.data(),
                .fill             = rule.solid ? nullptr : fill.data(),
                .fillAlpha        = rule.fillAlpha && rule.model == Model::Cmyk ? fillAlpha.data() : nullptr,
                .opacities        = rule.transparency == TransparencyKind::Map ? opacities.data() : nullptr,
                .covers           = covers.data()};
    }

    Bytes destination, alpha, background, fill, fillAlpha, opacities, covers;
};

// Gives 2 * 3 * 3 * 2 = 36 rules for a mode. Source 0 is a solid colour, 1 a row of fill, and 2 a
// row of fill with its own alpha.
std::vector<BlendRule> AllRules(Fill::BlendMode mode) {
    std::vector<BlendRule> rules;
    for (const Model model : {Model::Bgr, Model::Cmyk})
        for (const auto kind : {TransparencyKind::None, TransparencyKind::Constant, TransparencyKind::Map})
            for (const int source : {0, 1, 2})
                for (const bool plane : {false, true})
                    rules.push_back({model, mode, kind, 179, source == 0, 0xFF3C8A05, source == 2, plane});
    return rules;
}

// x / 255 rounded down, exact for 0 to 65025: 254 gives 0, 255 gives 1 and 65025 gives 255.
int D(int x) { return (x * 257 + 256) >> 16; }

// One channel without an alpha plane, in plain integers
int Expected(const BlendRule& rule, int d, int s, int c, int o) {
    // Rows of fill and solid colours round differently, and the test asks for equal bytes. Steps
    // divide by 256: from 0 to 255 at cover 254 they give 253, where D gives 254.
    const bool steps = rule.fillAlpha || (!rule.solid && rule.mode != Fill::Erase);
    if (c == 0 || o == 0)
        return d;
    if (rule.transparency == TransparencyKind::None)
        return c == 255 ? s : steps ? d + ((s - d) * c >> 8) : D(d * (255 - c) + s * c);
    if (steps)
        return c == 255 ? d + ((s - d) * o >> 8) : d + ((s - d) * o * c >> 16);
    if (rule.transparency == TransparencyKind::Constant)
        return c == 255 ? D(d * (255 - o) + s * o) : d + ((s - d) * o * c >> 16);
    if (c == 255)
        return D(d * (255 - o) + s * o);
    // The division rounds towards zero, while the shift rounds down, so the two can differ by one
    // where the source is darker than the destination.
    return rule.mode == Fill::Erase ? d + ((s - d) * o * c >> 16) : d + (s - d) * o * c / 65025;
}

// Source over a destination that is not premultiplied, e being the source's alpha. With d = 200, s
// = 0 and both alphas 128, the mix is 49 and the joint alpha 191, so the result is 49 * 255 / 191
// = 65. An empty destination returns early, which also keeps the divisor from being 0.
int ExpectedOver(int d, int lowerAlpha, int s, int e) {
    if (e == 0 || e == 255 || lowerAlpha == 0)
        return e == 0 ? d : s;
    return D(D(d * lowerAlpha) * (255 - e) + s * e) * 255 / (D((255 - lowerAlpha) * e) + lowerAlpha);
}

// The fill's own alpha is multiplied into the cover first, and the opacity comes after. Erasing
// with an alpha plane must leave the colours alone and lower only the alpha.
void ExpectPixel(const BlendRule& rule, const Rows& before, const Rows& after, int x) {
    const bool cmyk   = rule.model == Model::Cmyk;
    const bool erases = rule.mode == Fill::Erase;
    const int  own    = !rule.fillAlpha ? 255 : cmyk ? before.fillAlpha[x] : before.fill[4 * x + 3];
    const int  c      = D(own * before.covers[x]);
    const int  o      = rule.transparency == TransparencyKind::None  ? 255
                        : rule.transparency == TransparencyKind::Map ? before.opacities[x]
                                                                     : rule.opacity;
    for (int i = 0; i < (cmyk ? 4 : 3); ++i) {
        const int d = before.destination[4 * x + i];
        const int s = erases       ? before.background[4 * x + i]
                      : rule.solid ? BYTE(rule.colour >> 8 * i)
                                   : before.fill[4 * x + i];
        if (erases && rule.destinationAlpha)
            ASSERT_EQ(after.destination[4 * x + i], d);
        else
            ASSERT_EQ(after.destination[4 * x + i], rule.destinationAlpha
                                                        ? ExpectedOver(d, before.alpha[x], s, D(o * c))
                                                        : Expected(rule, d, s, c, o));
    }
    if (rule.destinationAlpha && erases) {
        // This formula is in real numbers while the blender rounds at each step, hence the
        // tolerance. The other checks are exact.
        ASSERT_NEAR(after.alpha[x], before.alpha[x] * (1 - o * c / 65025.), 2.5);
    } else if (rule.destinationAlpha) {
        ASSERT_EQ(after.alpha[x], before.alpha[x] + D((255 - before.alpha[x]) * D(o * c)));
    }
}

TEST(RowBlender, VectorsGiveWhatPlainIntegersGive) {
    // No multiple of 8 or 16, so a row ends in pixels that do not fill a vector.
    constexpr int length = 5003;
    std::mt19937  random(1);
    for (const Fill::BlendMode mode : {Fill::Normal, Fill::Erase})
        for (BlendRule rule : AllRules(mode)) {
            rule.opacity = BYTE(random());
            const Rows before(random, length);
            Rows       after = before;
            RowBlender(rule).Blend(after.Run(rule));
            // An ASSERT in ExpectPixel returns only from there, so the loop has to look for
            // failures itself.
            for (int x = 0; x < length && !HasFailure(); ++x)
                ExpectPixel(rule, before, after, x);
        }
}

// One row is blended a pixel at a time without AVX2, its twin in a single call with it. The checks
// come after AVX2 is allowed again, so a failure does not leave it off for other tests.
TEST(RowBlenderHostile, AnyLengthAndProcessorGiveTheSame) {
    std::mt19937 random(2);
    for (int mode = 0; mode < Fill::BlendModeCount; ++mode)
        for (const BlendRule& rule : AllRules(Fill::BlendMode(mode)))
            for (int length = 1; length < 20; length += 1 + int(random() % 3)) {
                Rows       single(random, length);
                const bool oneCover = random() % 3 == 0;
                if (oneCover)
                    single.covers.assign(length, single.covers[0]);
                Rows whole = single;

                AllowAvx2(false);
                for (int x = 0; x < length; ++x)
                    RowBlender(rule).Blend(single.Run(rule).Part(x, 1));
                AllowAvx2(true);
                BlendRun run = whole.Run(rule);
                // One cover for the whole run must equal a row filled with it, so the pointer is
                // taken away and its first value put in its place.
                if (oneCover)
                    run.cover = *std::exchange(run.covers, nullptr);
                RowBlender(rule).Blend(run);

                ASSERT_EQ(whole.destination, single.destination) << "mode " << mode;
                ASSERT_EQ(whole.alpha, single.alpha) << "mode " << mode;
            }
}

Bytes Blended(Model model, int mode, Bytes destination, const Bytes& fill) {
    RowBlender({.model = model, .mode = Fill::BlendMode(mode), .solid = false})
        .Blend({.length = int(fill.size() / 4), .destination = destination.data(), .fill = fill.data()});
    return destination;
}

// Light as inks without black, and back
Bytes Complement(Bytes pixels) {
    // Swapping the outer channels and inverting undoes itself, so the same function serves both
    // ways.
    for (size_t i = 0; i < pixels.size(); i += 4)
        std::swap(pixels[i], pixels[i + 2]);
    for (BYTE& byte : pixels)
        byte = BYTE(255 - byte);
    return pixels;
}

TEST(RowBlender, ModesAgreeWithPixmanInLightAndInInks) {
    std::mt19937 random(3);
    for (int mode = Fill::Normal; mode < Fill::Erase; ++mode) {
        Rows rows(random, 8000);
        // Opaque alpha also means no black once complemented, since 255 becomes 0.
        for (size_t i = 3; i < rows.fill.size(); i += 4)
            rows.fill[i] = rows.destination[i] = 255;
        Bytes theirs = rows.destination;
        test::BlendWithPixman(mode, theirs, rows.fill);

        Bytes inks =
            Complement(Blended(Model::Cmyk, mode, Complement(rows.destination), Complement(rows.fill)));
        // The fourth byte holds alpha in light but black in inks, so it is set aside before the
        // two are compared.
        for (size_t i = 3; i < inks.size(); i += 4)
            inks[i] = 255;
        const Bytes light = Blended(Model::Bgr, mode, rows.destination, rows.fill);
        EXPECT_LE(test::Differ(light, theirs).most, mode >= Fill::Hue ? 8 : 2) << "mode " << mode;
        EXPECT_EQ(inks, light) << "mode " << mode;
    }
}

TEST(RowBlender, WorkedPixels) {
    const auto paint = [](const BlendRule& rule, Bytes pixel, BlendRun run = {}) {
        run.length      = 1;
        run.destination = pixel.data();
        RowBlender(rule).Blend(run);
        return pixel;
    };
    // Burning with 0 leaves only full light, so 254 falls to 0. Dodging with 255 is the reverse:
    // only 0 stays dark.
    EXPECT_EQ(Blended(Model::Bgr, Fill::ColorBurn, {255, 254, 0, 9}, {0, 0, 0, 9}), Bytes({255, 0, 0, 255}));
    EXPECT_EQ(Blended(Model::Bgr, Fill::ColorDodge, {0, 1, 255, 9}, Bytes(4, 255)),
              Bytes({0, 255, 255, 255}));
    // Red has a luminosity of 0.3 * 255, about 77, and a grey that takes it stays grey.
    EXPECT_EQ(Blended(Model::Rgb, Fill::Luminosity, Bytes(4, 9), {255, 0, 0, 0}), Bytes({77, 77, 77, 255}));
    // A grey fill has no hue to give, and black stays at the destination's 7, not the fill's 50.
    EXPECT_EQ(Blended(Model::Cmyk, Fill::Hue, {90, 90, 90, 7}, {90, 90, 90, 50}), Bytes({90, 90, 90, 7}));
    // A mode beyond the known ones acts as Normal.
    EXPECT_EQ(Blended(Model::Bgr, 99, Bytes(4, 9), {1, 2, 3, 4}), Bytes({1, 2, 3, 255}));

    const Bytes grey(4, 200);
    EXPECT_EQ(paint({}, grey, {.cover = 1}), Bytes({199, 199, 199, 255}))
        << "a colour marks its edges opaque";
    EXPECT_EQ(paint({.transparency = TransparencyKind::Constant, .opacity = 0}, grey), grey);
    EXPECT_EQ(paint({.mode = Fill::Erase}, grey), grey) << "no background";

    const BlendRule multiply{.mode = Fill::Multiply, .colour = 0x808080, .destinationAlpha = true};
    const BYTE      opaque = 255;
    BYTE            alpha  = 0;
    EXPECT_EQ(paint(multiply, grey, {.destinationAlpha = &alpha}), Bytes({128, 128, 128, 200}))
        << "over paper";
    // Multiply meets a mix of background and destination, weighted by the destination's alpha. At
    // 128 that is about 150, and 150 * 128 / 255 gives 75; at 0 only the background's 100 counts,
    // giving 50.
    const Bytes dark(4, 100);
    for (const auto& [opacity, wanted] : {std::pair<BYTE, BYTE>{0, 50}, {128, 75}, {255, 100}}) {
        alpha = opacity;
        EXPECT_EQ(paint(multiply, grey,
                        {.destinationAlpha = &alpha, .background = dark.data(), .alphaBackground = &opaque}),
                  Bytes({wanted, wanted, wanted, 200}))
            << int(opacity);
    }
}

} // namespace
