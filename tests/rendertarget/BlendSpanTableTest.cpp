/*
 * Checks the tables of blending functions for pixels of four bytes (light) and five (inks), picked
 * by format, backdrop mode, blend mode and kind of row. The plain bitmap row for light is first
 * compared with pixman; that row then serves as the reference for the other cells, and inks are
 * translated into light to use it. Further tests compare long spans with single pixels, with and
 * without AVX2, and the short paths with the general functions. Results are mostly compared
 * premultiplied, because colour under a low alpha hardly shows.
 */
#include "src/rendertarget/blend/BlendSpanTable.h"

#include "platform/base/Processor.h"
#include "tests/support/Blending.h"

#include <gtest/gtest.h>

using namespace TovixGDI;
using spans::Row;
using test::Bytes;
using test::RandomBytes;

namespace {

constexpr int opaqueTable = 5; // after the backdrop modes

const BlendSpanTable& Table(int pixelSize, int table) {
    return *GetBlendSpanTable(pixelSize == 5 ? BitmapRenderPixelFormat::Cmyka : BitmapRenderPixelFormat::Rgba,
                              table == opaqueTable ? BitmapRenderBlendFormat::Opaque
                                                   : BitmapRenderBlendFormat::Alpha,
                              EBackdropMode::Type(table));
}

// Hides that the four functions order their arguments differently: two take cover before length,
// the other two length before cover. Both are numbers, so a swap would compile. Colours and Solid
// use the single cover when there are no covers, Bitmap knows the single one alone, and Masked
// multiplies the two.
void Blend(const BlendSpans& spans, Row row, const BYTE* backdrop, BYTE* destination, const BYTE* source,
           const BYTE* covers, BYTE cover, int length) {
    if (row == Row::Colours)
        spans.blend_color_hspan(backdrop, destination, source, covers, cover, length);
    else if (row == Row::Solid)
        spans.blend_solid_hspan(backdrop, destination, source, covers, cover, length);
    else if (row == Row::Bitmap)
        spans.blend_color_hspan_cover(backdrop, destination, source, length, cover);
    else
        spans.blend_color_hspan_alpha(backdrop, destination, source, covers, length, cover);
}

void SetAlpha(Bytes& pixels, int pixelSize, BYTE alpha) {
    for (size_t i = pixelSize - 1; i < pixels.size(); i += pixelSize)
        pixels[i] = alpha;
}

// Weights each colour by its alpha, rounded to the nearest: 200 at alpha 128 gives (25600 + 127) /
// 255 = 100. At alpha 0 the colours become 0, so rows that differ just in invisible colour compare
// as equal.
Bytes Premultiplied(Bytes pixels, int pixelSize = 4) {
    for (size_t i = 0; i < pixels.size(); i += pixelSize)
        for (int channel = 0; channel < pixelSize - 1; ++channel)
            pixels[i + channel] = BYTE((pixels[i + channel] * pixels[i + pixelSize - 1] + 127) / 255);
    return pixels;
}

TEST(BlendSpanTable, AgreesWithPixman) {
    constexpr int length = 16384;
    std::mt19937  random(1);
    for (const bool opaque : {true, false})
        for (int mode = Fill::Normal; mode < Fill::Erase; ++mode) {
            SCOPED_TRACE(testing::Message() << "mode " << mode << ", opaque " << opaque);
            Bytes       ours   = RandomBytes(random, 4 * length, 0);
            const Bytes source = RandomBytes(random, 4 * length, 0);
            if (opaque)
                SetAlpha(ours, 4, 255);
            // Has to be taken before our row is blended, since both sides must start from the same
            // pixels. The table works on straight colours, pixman on premultiplied ones.
            Bytes theirs = Premultiplied(ours);

            test::BlendWithPixman(mode, theirs, Premultiplied(source));
            GetBlendSpanTableRGBA(EBackdropMode::Plain)[mode].blend_color_hspan_cover(
                nullptr, ours.data(), source.data(), length, 255);

            const auto difference = test::Differ(Premultiplied(ours), theirs);
            EXPECT_LT(difference.mean, 0.6);
            EXPECT_LE(difference.most, test::MagnifiesRoundings(mode) ? 255 : 3);
        }
}

// Three objects are drawn straight onto the page and also into an empty group that sees the page
// as its backdrop; the group is then laid on the page. Both must look alike, so the group may hold
// the objects' share alone and not the page a second time. The limit of 8 allows for the roundings
// of four blends.
TEST(BlendSpanTable, ANonIsolatedGroupLooksAsIfItWereNotThere) {
    constexpr int length = 2000;
    std::mt19937  random(2);
    for (const int size : {4, 5})
        for (const int pageAlpha : {0, 128, 255})
            for (int mode = Fill::Normal; mode < Fill::Erase; ++mode) {
                if (test::MagnifiesRoundings(mode) && mode != Fill::Color && mode != Fill::Luminosity)
                    continue;
                Bytes page = RandomBytes(random, size * length);
                SetAlpha(page, size, BYTE(pageAlpha));
                Bytes direct = page;
                Bytes group(page.size());
                for (const int objectMode : {int(Fill::Normal), mode, int(Fill::Multiply)}) {
                    const Bytes colours = RandomBytes(random, size * length);
                    const Bytes covers  = RandomBytes(random, length);
                    Table(size, EBackdropMode::Plain)[objectMode].blend_color_hspan(
                        nullptr, direct.data(), colours.data(), covers.data(), 0, length);
                    Table(size, EBackdropMode::NonIsolated)[objectMode].blend_color_hspan(
                        page.data(), group.data(), colours.data(), covers.data(), 0, length);
                }
                Table(size, EBackdropMode::Plain)[Fill::Normal].blend_color_hspan_cover(
                    nullptr, page.data(), group.data(), length, 255);

                EXPECT_LE(test::Differ(Premultiplied(page, size), Premultiplied(direct, size)).most, 8)
                    << size << " bytes, page alpha " << pageAlpha << ", mode " << mode;
            }
}

// One pixel as the cell that pixman vouches for blends it. Inks are lights in the negative; black blends as a
// grey does.
Bytes ByThePlainBitmapRow(int mode, const Bytes& under, const Bytes& over) {
    const auto blend = [&](Bytes pixel, const Bytes& source) {
        Table(4, EBackdropMode::Plain)[mode].blend_color_hspan_cover(nullptr, pixel.data(), source.data(), 1,
                                                                     255);
        return pixel;
    };
    if (under.size() == 4)
        return blend(under, over);
    // An ink of 200 is a light of 255 - 200 = 55. The order 2, 1, 0 puts the first ink where red
    // is stored, which matters to modes that weigh the channels differently, such as Luminosity.
    // Black goes in three times as a grey and is read back from one of them.
    const auto light = [&](const Bytes& inks, int first, int second, int third) {
        return Bytes{BYTE(~inks[first]), BYTE(~inks[second]), BYTE(~inks[third]), inks[4]};
    };
    const Bytes colour = blend(light(under, 2, 1, 0), light(over, 2, 1, 0));
    const Bytes key    = blend(light(under, 3, 3, 3), light(over, 3, 3, 3));
    return {BYTE(~colour[2]), BYTE(~colour[1]), BYTE(~colour[0]), BYTE(~key[0]), colour[3]};
}

// The greatest difference from that, for a random pixel
int DistanceOfCell(std::mt19937& random, int size, int table, int mode, Row row) {
    using namespace EBackdropMode;
    const bool knocksOut = table == Knockout || table == NonIsolatedKnockout;
    const bool looksBack = table == NonIsolated || table == NonIsolatedKnockout;
    // A partly covered knockout keeps part of what was there, which a single blend of the
    // reference cell cannot express, so cover is full for those tables. Alpha starts at 1, since a
    // knockout by a clear source is a case of its own.
    const BYTE cover = knocksOut ? 255 : BYTE(random()), alpha = BYTE(1 + random() % 255);
    Bytes      pixel = RandomBytes(random, size), source = RandomBytes(random, size);
    Bytes      backdrop = RandomBytes(random, size);
    backdrop.back()     = 255;
    // The opaque table expects a page with full alpha, and a non-isolated group starts out empty.
    // The other tables get a random alpha.
    if (table == opaqueTable || table == NonIsolated)
        pixel.back() = table == opaqueTable ? 255 : 0;

    // The reference gets coverage as part of the alpha: 200 at cover 128 becomes (25600 + 127) /
    // 255 = 100. The cell under test gets the two apart, so the alpha is put back further down.
    source.back()        = BYTE((alpha * cover + 127) / 255);
    // What the source meets depends on the table: the backdrop if it looks back, nothing if it
    // knocks out, otherwise the pixel itself. Looking back is tested first, as one table does
    // both.
    const Bytes expected = ByThePlainBitmapRow(mode,
                                               looksBack   ? backdrop
                                               : knocksOut ? Bytes(size)
                                                           : pixel,
                                               source);

    source.back() = alpha;
    // For light, these two rows take red first while the bitmap rows take blue first. Without the
    // swap, red and blue would be exchanged against the reference.
    if (size == 4 && (row == Row::Colours || row == Row::Solid))
        std::swap(source[0], source[2]);
    Blend(Table(size, table)[mode], row, backdrop.data(), pixel.data(), source.data(), &cover,
          row == Row::Bitmap ? cover : 255, 1);
    // A group that looks back stores its own share alone. It is laid over the backdrop here,
    // because the expected pixel already contains that.
    if (looksBack)
        pixel = ByThePlainBitmapRow(Fill::Normal, backdrop, pixel);
    return test::Differ(Premultiplied(pixel, size), Premultiplied(expected, size)).most;
}

TEST(BlendSpanTable, EveryCellOfEveryTableBlendsByItsMode) {
    std::mt19937 random(5);
    for (const int size : {4, 5})
        for (const int table : {0, 1, 2, 3, opaqueTable})
            for (int mode = Fill::Normal; mode < Fill::Erase; ++mode)
                for (int row = 0; row < spans::rowCount; ++row) {
                    int most = 0;
                    for (int round = 0; round < 100; ++round)
                        most = std::max(most, DistanceOfCell(random, size, table, mode, Row(row)));
                    EXPECT_LE(most, 3)
                        << size << " bytes, table " << table << ", mode " << mode << ", row " << row;
                }
}

// The rows are exactly as long as the span, so that the sanitizer sees any step beyond them.
void ExpectSpanEqualsSinglePixels(std::mt19937& random, int size, int table, int mode, Row row, int length) {
    const Bytes backdrop = RandomBytes(random, size * length);
    const Bytes source   = RandomBytes(random, size * (row == Row::Solid ? 1 : length));
    const Bytes mask     = RandomBytes(random, length);
    const BYTE* covers   = random() % 4 ? mask.data() : nullptr;
    const BYTE  cover    = RandomBytes(random, 1)[0];
    Bytes       before   = RandomBytes(random, size * length);
    if (random() % 2)
        SetAlpha(before, size, 255);

    // The reference is made pixel by pixel without AVX2, so that no wide step takes part. A solid
    // row has one source pixel, which therefore does not move along with x.
    Bytes single = before;
    AllowAvx2(false);
    for (int x = 0; x < length; ++x)
        Blend(Table(size, table)[mode], row, &backdrop[size * x], &single[size * x],
              &source[row == Row::Solid ? 0 : size * x], covers ? covers + x : nullptr, cover, 1);

    // Both ways must match the reference to the byte, not nearly. Going from false to true leaves
    // AVX2 allowed for later tests when nothing fails.
    for (const bool avx2 : {false, true}) {
        AllowAvx2(avx2);
        Bytes whole = before;
        Blend(Table(size, table)[mode], row, backdrop.data(), whole.data(), source.data(), covers, cover,
              length);
        ASSERT_EQ(whole, single) << size << " bytes, table " << table << ", mode " << mode << ", row "
                                 << int(row);
    }
}

TEST(BlendSpanTableHostile, EveryCellGivesTheSameAtAnyLengthOnAnyProcessor) {
    std::mt19937 random(3);
    for (const int size : {4, 5})
        for (int table = 0; table <= opaqueTable; ++table)
            for (int mode = 0; mode < Fill::BlendModeCount; ++mode)
                for (int row = 0; row < spans::rowCount; ++row)
                    for (int length = 0; length < 26 && !HasFailure(); ++length)
                        ExpectSpanEqualsSinglePixels(random, size, table, mode, Row(row), length);
}

// The destination is exactly as long as the span; the other rows have the slack that short paths may read.
TEST(BlendSpanTableHostile, TheShortPathsOfInksGiveTheTablesBytes) {
    std::mt19937 random(4);
    for (int round = 0; round < 6000 && !HasFailure(); ++round) {
        const int         length = 1 + round % 20, room = length + CoverSpan::slack;
        // The table is drawn from the opaque one and the first two backdrop modes, which need not
        // all have short paths. BlendsSolidSpans tells whether the chosen one has, and the checks
        // below depend on it.
        const BlendSpans& spans = Table(5, random() % 2 ? opaqueTable : random() % 2)[Fill::Normal];
        const Bytes       mask = RandomBytes(random, room), colour = RandomBytes(random, 5);
        const BYTE* const covers = random() % 2 ? mask.data() : nullptr;
        const BYTE        cover = RandomBytes(random, 1)[0], opacity = RandomBytes(random, 1)[0];

        Bytes before = RandomBytes(random, 5 * length);
        SetAlpha(before, 5, 255);
        const bool opaque = random() % 4;
        // In about one round in four, a single pixel gets a random alpha. That can make a short
        // path stop before the end, which is allowed then.
        if (!opaque)
            before[5 * (random() % length) + 4] = BYTE(random());

        Bytes general = before, quick = before;
        if (spans.BlendsSolidSpans()) {
            const CoverSpan span{0, length, covers, cover};
            spans.blend_solid_hspan(nullptr, general.data(), colour.data(), covers, cover, length);
            spans.BlendSolidSpans({quick.data(), 0, 0, 0, colour.data(), &span, 1});
            EXPECT_EQ(quick, general) << round;
        }

        const Bytes         alphas = random() % 2 ? RandomBytes(random, room) : Bytes(room, 255);
        std::vector<DWORD>  inks(room);
        std::vector<cmyka8> joined(length);
        for (int i = 0; i < length; ++i) {
            const DWORD word = inks[i] = DWORD(random());
            // Multiplies alpha by opacity and divides by 255 with shifts alone: 255 * 255 = 65025
            // gives (65025 + 254 + 128) >> 8 = 255, so full stays full. The general function needs
            // this product in the fifth byte, while the planes get the two factors apart.
            const int   product        = alphas[i] * opacity;
            joined[i]                  = {BYTE(word), BYTE(word >> 8), BYTE(word >> 16), BYTE(word >> 24),
                                          BYTE((product + (product >> 8) + 128) >> 8)};
        }
        general = quick = before;
        // The short path answers how many pixels it has finished. The general function then blends
        // exactly that many, so the bytes after them must be untouched in both rows.
        const int done  = spans.BlendInkPlanes(
             {quick.data(), inks.data(), alphas.data(), covers, length, cover, opacity, 0});
        spans.blend_color_hspan(nullptr, general.data(), joined.data(), covers, cover, done);
        EXPECT_EQ(quick, general) << round;
        // Stopping early is excused by a pixel that is not opaque or by a table without short
        // paths. Otherwise the whole span must be done.
        EXPECT_TRUE(done == length || !opaque || !spans.BlendsSolidSpans());
    }
}

TEST(BlendSpanTable, WorkedPixels) {
    using namespace EBackdropMode;
    const struct {
        const char*     what;
        int             table;
        Fill::BlendMode mode;
        Row             row;
        // Four-byte sources in Colours and Solid rows have red first, destinations have blue
        // first. In the first case the mask makes the source alpha 128, and the new alpha is 128 +
        // 128 * 127 / 255 = 192. The source weighs 128 / 192, so blue goes from 100 two thirds of
        // the way to 255, which is 203.
        Bytes           destination, source;
        // Where both count, the number of roundings matters. For alpha 131, mask 130 and opacity
        // 1, the whole product is 0.26 and rounds to 0 at once. Rounded after each step, 130 / 255
        // becomes 1 and 131 / 255 becomes 1 again, so a trace is left. Normal rounds once, Darken
        // twice.
        BYTE            mask, opacity;
        // Left out in most cases, where it is empty and may not be read. The knockout that has one
        // multiplies 50 by 100 / 255 to 20 and ignores the 9 in the pixel.
        Bytes           expected, backdrop;
    } cases[] = {
        // clang-format off
        {"translucent", Plain, Fill::Normal, Row::Solid, {100, 50, 200, 128}, {0, 255, 255, 255}, 128, 0, {203, 186, 66, 192}},
        {"three terms", Plain, Fill::Darken, Row::Colours, {200, 100, 50, 100}, {100, 100, 100, 200}, 255, 0, {109, 99, 77, 222}},
        {"one rounding", Plain, Fill::Normal, Row::Masked, {9, 9, 9, 0}, {1, 2, 3, 131}, 130, 1, {9, 9, 9, 0}},
        {"two roundings", Plain, Fill::Darken, Row::Masked, {9, 9, 9, 0}, {1, 2, 3, 131}, 130, 1, {1, 2, 3, 1}},
        {"large products", Plain, Fill::Exclusion, Row::Bitmap, {146, 76, 0, 255}, {224, 229, 255, 255}, 0, 255, {113, 169, 255, 255}},
        {"cubic and root", Plain, Fill::SoftLight, Row::Bitmap, {64, 65, 100, 255}, {255, 255, 0, 255}, 0, 255, {128, 128, 39, 255}},
        {"inks", Plain, Fill::Normal, Row::Colours, {0, 10, 200, 255, 128}, {255, 100, 0, 255, 128}, 255, 0, {170, 70, 66, 255, 192}},
        {"inks darkened", Plain, Fill::Darken, Row::Colours, {0, 10, 200, 255, 128}, {255, 100, 0, 255, 128}, 255, 0, {170, 69, 133, 254, 192}},
        {"inks knocked out", Knockout, Fill::SoftLight, Row::Colours, {100, 100, 100, 100, 255}, {200, 200, 200, 200, 255}, 128, 0, {150, 150, 150, 150, 255}},
        {"inks burnt", Plain, Fill::ColorBurn, Row::Bitmap, {100, 0, 200, 255, 255}, {128, 255, 0, 64, 255}, 0, 255, {200, 255, 200, 255, 255}},
        {"inks dodged", Plain, Fill::ColorDodge, Row::Bitmap, {100, 255, 50, 0, 255}, {128, 0, 255, 200, 255}, 0, 255, {0, 0, 50, 0, 255}},
        {"inks overlaid", Plain, Fill::Overlay, Row::Bitmap, {60, 200, 127, 128, 255}, {200, 100, 255, 0, 255}, 0, 255, {94, 188, 254, 1, 255}},
        {"inks in soft light", Plain, Fill::SoftLight, Row::Bitmap, {200, 100, 50, 0, 255}, {60, 180, 255, 30, 255}, 0, 255, {166, 125, 90, 0, 255}},
        {"inks excluded", Plain, Fill::Exclusion, Row::Bitmap, {200, 100, 50, 0, 255}, {60, 180, 255, 30, 255}, 0, 255, {89, 116, 50, 224, 255}},
        {"hue of blue", Plain, Fill::Hue, Row::Solid, {50, 100, 200, 255}, {0, 0, 255, 255}, 255, 0, {255, 109, 109, 255}},
        {"saturation of blue", Plain, Fill::Saturation, Row::Solid, {50, 100, 200, 255}, {0, 0, 255, 255}, 255, 0, {0, 84, 250, 255}},
        {"luminosity of blue", Plain, Fill::Luminosity, Row::Solid, {50, 100, 200, 255}, {0, 0, 255, 255}, 255, 0, {0, 19, 56, 255}},
        {"grey of three inks", Plain, Fill::Hue, Row::Solid, {100, 100, 100, 30, 255}, {100, 100, 100, 90, 255}, 255, 0, {100, 100, 100, 30, 255}},
        {"black with luminosity", Plain, Fill::Luminosity, Row::Solid, {9, 80, 200, 30, 255}, {9, 80, 200, 90, 255}, 255, 0, {9, 80, 200, 90, 255}},
        {"alpha kept", opaqueTable, Fill::Normal, Row::Colours, {10, 20, 30, 7}, {255, 0, 0, 254}, 255, 0, {0, 0, 254, 7}},
        {"alpha set", opaqueTable, Fill::Normal, Row::Colours, {10, 20, 30, 0}, {255, 0, 0, 255}, 255, 0, {0, 0, 255, 255}},
        {"nothing to erase", opaqueTable, Fill::Erase, Row::Solid, {1, 2, 3, 200}, {0, 0, 0, 255}, 255, 0, {1, 2, 3, 200}},
        {"erased", Plain, Fill::Erase, Row::Colours, {1, 2, 3, 4, 200}, {9, 9, 9, 9, 128}, 255, 0, {1, 2, 3, 4, 100}},
        {"copied", Copy, Fill::Normal, Row::Colours, {9, 9, 9, 200}, {1, 2, 3, 255}, 0, 0, {3, 2, 1, 0}},
        {"not copied", Copy, Fill::Normal, Row::Solid, {9, 9, 9, 200}, {1, 2, 3, 255}, 255, 0, {9, 9, 9, 200}},
        {"outside the mask", Knockout, Fill::Multiply, Row::Masked, {9, 9, 9, 200}, {1, 2, 3, 255}, 0, 255, {9, 9, 9, 200}},
        {"clear bitmap", Knockout, Fill::Normal, Row::Bitmap, {9, 9, 9, 200}, {1, 2, 3, 0}, 0, 255, {9, 9, 9, 200}},
        {"clear shape", Knockout, Fill::Normal, Row::Solid, {9, 9, 9, 200}, {1, 2, 3, 0}, 255, 0, {9, 9, 9, 0}},
        {"backdrop outlives knockout", NonIsolatedKnockout, Fill::Multiply, Row::Colours, {9, 9, 9, 255}, {100, 100, 100, 255}, 255, 0, {20, 39, 78, 255}, {50, 100, 200, 255}},
        // clang-format on
    };
    // Some neighbouring cases differ on purpose. The opaque table leaves alpha 7 under a source of
    // 254 but writes 255 under one of 255. A clear bitmap leaves a knocked-out pixel alone, while
    // a clear shape takes its alpha to 0. Copy turns coverage into alpha, so a mask of 0 still
    // writes the colour. Erasing at 128 leaves 200 * 127 / 255 = 100.
    for (const auto& c : cases) {
        Bytes pixel = c.destination;
        Blend(Table(int(pixel.size()), c.table)[c.mode], c.row, c.backdrop.data(), pixel.data(),
              c.source.data(), &c.mask, c.opacity, 1);
        EXPECT_EQ(pixel, c.expected) << c.what;
    }
}

// Comparing addresses shows that a number out of range gives the very same entry or table as the
// plain one, so callers need no check for modes. An unknown pixel format is different: it gives
// null, which a caller has to test before using the table.
TEST(BlendSpanTableHostile, UnknownNumbersChooseWhatIsPlain) {
    const BlendSpanTable& plain = GetBlendSpanTableCMYKA(EBackdropMode::Plain);
    for (const int number : {-1, Fill::BlendFunctionCount, INT32_MAX, INT32_MIN}) {
        EXPECT_EQ(&plain[number], &plain[Fill::Normal]);
        EXPECT_EQ(&GetBlendSpanTableCMYKA(EBackdropMode::Type(number)), &plain);
        EXPECT_FALSE(GetBlendSpanTable(BitmapRenderPixelFormat::Type(number), BitmapRenderBlendFormat::Alpha,
                                       EBackdropMode::Plain));
    }
}

} // namespace
