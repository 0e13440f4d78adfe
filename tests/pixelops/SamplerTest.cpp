/*
 * Checks how pictures are stretched, turned, smoothed and reduced while they are copied into
 * another layout. A placement says which point of the source belongs to each target pixel;
 * PictureSampler joins it with the source and the options, and Fill then writes one rectangle of
 * the target. The results are held against plain copies, pixman, or numbers that follow from the
 * pattern. The last tests go through CBitmapSampler, which is told its bitmaps and its transform
 * before Sample draws, and which can share one target among threads in bands.
 */
#include "platform/base/Processor.h"
#include "platform/common/Bands.h"
#include "platform/pixels/Greys.h"
#include "platform/pixels/PixelRows.h"
#include "platform/pixels/PixelServices.h"
#include "src/bitmaps/BitmapSampler.h"
#include "src/bitmaps/CMYKBitmap.h"
#include "src/bitmaps/LtBitmap.h"
#include "src/bitmaps/MemoryBitmapAlpha.h"
#include "src/pixelops/TransparencyAttributes.h"
#include "tests/support/Pictures.h"
#include "tests/support/Pixels.h"

#include <gtest/gtest.h>
#include <pixman.h>

using namespace TovixGDI;
using namespace TovixPixels;
using namespace test;
using enum Layout;

namespace {

// Fits the whole source into a box of the given size at the origin, which the transform then
// moves, turns or mirrors.
SamplePlacement Stretched(const View& source, double width, double height, const T2DLtGeneral& transform = {},
                          FilterType filter = FilterType::Nearest) {
    return SamplePlacement::Fit(source.width, source.height, {0, width, 0, height}, transform, filter);
}

// The target is passed by value, but a View only refers to its pixels, so the one returned shows
// what Fill has written.
View Sampled(const View& source, const SamplePlacement& placement, const SampleOptions& options,
             View target) {
    PictureSampler(source, placement, options).Fill(target, CRect(0, 0, target.width, target.height));
    return target;
}

// Works on its own copy of the view, so the caller's view keeps its transparent index.
View WithHole(View view, int index) {
    view.transparentIndex = index;
    return view;
}

View Converted(const View& view, Layout layout) {
    const View copy = Blank(layout, view.width, view.height);
    Kernel::CopyPixels(copy, view);
    return copy;
}

} // namespace

TEST(Sampler, IdentityCopiesBetweenAllLayouts) {
    for (const Layout from : AllLayouts())
        for (const Layout to : AllLayouts()) {
            // The target gets the palette of the source, as the same index would otherwise mean
            // another colour.
            const View source = Noise(from, 19, 3), expected = Blank(to, 19, 3, source.palette);
            if (HoldsOnlyGreys(expected) && Describe(from).model != Model::Grey)
                WithWorkingColour(expected, source,
                                  [&]<class Colour>(Colour) { // samplers take the plain mean
                    return ColourPass<Colour>(
                        expected, source, CommonArea(expected, source), [](Colour*, int, int, int) {},
                        ReadAsSeen<Colour>);
                });
            else
                Kernel::CopyPixels(expected, source);
            const View target =
                Sampled(source, Stretched(source, 19, 3), {}, Blank(to, 19, 3, source.palette));
            // Colours are compared instead of stored words, so two indices of the same colour
            // count as equal.
            ASSERT_EQ(ColoursOf(target), ColoursOf(expected)) << int(from) << " to " << int(to);
        }
}

// The source has the rows 1 2 3 and 4 5 6, so each result shows where every pixel went.
TEST(Sampler, EdgesMeetInMirroredTurnedAndThinPlacements) {
    const View source = Picture(Grey8, {1, 2, 3, 4, 5, 6}, 2);
    const auto placed = [&](int width, int height, const T2DLtGeneral& transform) {
        return WordsOf(Sampled(source, Stretched(source, 3, 2, transform), {}, Blank(Grey8, width, height)));
    };
    // The transform reads x' = -x + 3 and y' = y. The centre of the first target pixel, 0.5, comes
    // from 2.5, which lies in the third source pixel.
    EXPECT_EQ(placed(3, 2, {-1, 0, 3, 0, 1, 0}), (Words{3, 2, 1, 6, 5, 4}));
    EXPECT_EQ(placed(3, 2, {1, 0, 0, 0, -1, 2}), (Words{4, 5, 6, 1, 2, 3}));
    // Exchanges x and y, so the columns of the source become the rows of the target.
    EXPECT_EQ(placed(2, 3, {0, 1, 0, 1, 0, 0}), (Words{1, 4, 2, 5, 3, 6}));
    // Squeezed into a single column the picture shows its first column, 1 and 4, and not the
    // middle one.
    EXPECT_EQ(placed(1, 2, T2DLtScale(1.0 / 3, 1)), (Words{1, 4}));
    EXPECT_EQ(placed(3, 1, T2DLtScale(1, 0.5)), (Words{1, 2, 3}));
}

TEST(Sampler, SmoothingAgreesWithPixmanToTheVeryEdges) {
    const View            source = Photograph(40, 30);
    // Enlarges about four times with a slight slant and starts outside the source, so the edges
    // are tested too. The numbers are all multiples of 1/32, which the 16.16 fixed point of pixman
    // holds exactly.
    const SamplePlacement at{-2.25, -3, 0.25, 0.0625, -0.03125, 0.375};
    const View            theirs = Blank(Rgb32, 200, 100);

    const auto image = [](const View& view) {
        // Pixman names the channels from the highest bits down, so a8b8g8r8 has red in the lowest
        // byte, as Rgb32 does.
        return pixman_image_create_bits(PIXMAN_a8b8g8r8, view.width, view.height,
                                        reinterpret_cast<uint32_t*>(view.bits), int(view.pitch));
    };
    const auto               fixed = [](double value) { return pixman_double_to_fixed(value); };
    pixman_image_t *         from = image(source), *to = image(theirs);
    // Pixman applies its matrix to pixel centres, while u and v already belong to the centre of
    // the first target pixel. Half a step in each direction is therefore taken off, or everything
    // would be shifted.
    const pixman_transform_t transform = {
        {{fixed(at.uPerColumn), fixed(at.uPerRow), fixed(at.u - (at.uPerColumn + at.uPerRow) / 2)},
         {fixed(at.vPerColumn), fixed(at.vPerRow), fixed(at.v - (at.vPerColumn + at.vPerRow) / 2)},
         {0, 0, pixman_fixed_1}}};
    pixman_image_set_transform(from, &transform);
    pixman_image_set_filter(from, PIXMAN_FILTER_BILINEAR, nullptr, 0);
    // Beyond the edges the outermost pixels go on, as they do in the sampler.
    pixman_image_set_repeat(from, PIXMAN_REPEAT_PAD);
    pixman_image_composite32(PIXMAN_OP_SRC, from, nullptr, to, 0, 0, 0, 0, 0, 0, 200, 100);
    // The images only refer to the memory of the views, so the result stays readable after they
    // are released.
    pixman_image_unref(from);
    pixman_image_unref(to);

    const auto expected = ColoursOf(theirs);
    for (const Layout layout : {Rgb32, Bgr24, Rgb48, Bgr64}) {
        // Source and target differ in channel order or depth, so colours are compared, and one
        // level of difference is allowed for rounding.
        const auto ours =
            ColoursOf(Sampled(Converted(source, layout), at, {.smooth = true}, Blank(Bgr32, 200, 100)));
        for (size_t i = 0; i < ours.size(); ++i)
            for (int channel = 0; channel < 4; ++channel)
                ASSERT_NEAR(Channel(ours[i], channel), Channel(expected[i], channel), 1)
                    << int(layout) << ' ' << i;
    }
}

TEST(Sampler, HostileUprightStepsGiveTheSameBytesWithAndWithoutVectors) {
    const View opaque          = Converted(Noise(Rgb24, 700, 3), Rgb32);
    // Byte 3 of a pixel is its alpha. One pixel in the middle of the second row gets its own, so
    // that a row cannot be judged by its first pixels alone.
    opaque.Row(1)[4 * 350 + 3] = 9;
    for (const View& source : {Noise(Bgr24, 700, 3), Noise(Rgb32, 700, 3), opaque, Noise(Cmyk32, 700, 1)})
        for (const double step : {0.0, 0.004, 0.37, 1.0, 1.03, 2.0, 2.01, -0.6, -2.0})
            for (const int width : {8, 13, 600}) {
                // Upright means that rows and columns do not mix, hence the two zeros. Forward
                // steps begin at or left of 2, backward ones at 703.3, beyond the 700 columns. The
                // seven rows run from -0.9 to 3.3 and so pass both the top and the bottom edge.
                const SamplePlacement at{step < 0 ? 703.3 : 2 - step * 4.1, -0.9, step, 0, 0, 0.7};
                // This switch outlasts the call. Vectors are on again before the comparison, so a
                // failure there does not leave them off for later tests.
                AllowAvx2(false);
                const View plain = Sampled(source, at, {.smooth = true}, Blank(source.layout, width, 7));
                AllowAvx2(true);
                const View fast = Sampled(source, at, {.smooth = true}, Blank(source.layout, width, 7));
                ASSERT_TRUE(WordsOf(fast) == WordsOf(plain))
                    << int(source.layout) << ' ' << step << ' ' << width;
            }
}

TEST(Sampler, EachKindOfSourceHasItsOwnRules) {
    // Position 1 is the border between the first two pixels, so smoothing takes half of each. With
    // halved, every target pixel covers two source pixels, the first one 0 to 2.
    const SamplePlacement between{1, 0.5}, each{}, halved{1, 0.5, 2};
    const SampleOptions   smooth{.smooth = true}, box{.filter = FilterType::Box};
    // Pixels under the key add to the mean only as missing alpha: red and 20 give 0x7F000014, half
    // covered but still of colour 20.
    const SampleOptions   keyedBox{.filter = FilterType::Box, .keyColour = 0x0000FF};
    const auto            palette = PaletteOf({0x11, 0x22, 0x33});
    const struct {
        View            source;
        SamplePlacement placement;
        // In Pal1 a key index takes the place of the transparent index of the source; in Pal4 and
        // Pal8 both of them are clear. Targets without alpha show such pixels in their own colour.
        SampleOptions   options;
        Layout          to;
        // The number of words is also the width of the target. Colours are mixed by their alpha:
        // opaque red and clear black give 0x800000FF, a red that is not darkened, and a fully
        // clear result turns white.
        Words           expected;
    } cases[] = {
        // Smoothing
        {Picture(Rgb32, {0xFF0000FF, 0}), between, smooth, Rgb32, {0x800000FF, 0x00FFFFFF}},
        {Picture(Rgb64, {0xFF0000000000FF00, 0}), between, smooth, Rgb32, {0x800000FF, 0x00FFFFFF}},
        {Picture(Rgb64, {0xFFFF000000000001, 0}),
         between,
         smooth,
         Rgb64,
         {0x8000000000000001, 0xFF00FF00FF00}},
        {Picture(Grey16, {0, 201}), between, smooth, GreyA32, {0xFFFF0065}},
        {Picture(Cmyka40, {0xFF000000C8, 0}), between, smooth, Cmyk32A8, {0x8000000064}},
        {Picture(Cmyk32, {0xC8000000, 0}), between, smooth, Rgb32, {0xFF9B9B9B}},
        {Picture(Rgb24, {0, 200}), between, smooth, Rgb24, {100}},
        {Picture(Rgb24, {0, 200}), between, {.smooth = true, .resized = false}, Rgb24, {200}},
        {Picture(Grey8, {0, 200}), between, smooth, Grey8, {200}},
        {Picture(Pal2, {0, 3}), between, smooth, Grey8, {128}},
        // Keys and holes
        {WithHole(Picture(Pal1, {0, 1}, 1, palette), 1), each, {}, Rgb32, {0xFF000011, 0}},
        {WithHole(Picture(Pal1, {0, 1}, 1, palette), 1), each, {.keyIndex = 0}, Rgb32, {0, 0xFF000022}},
        {WithHole(Picture(Pal1, {0, 1}, 1, palette), 1), each, {}, Rgb24, {0x11, 0x22}},
        {WithHole(Picture(Pal4, {0, 1}, 1, palette), 1), each, {.keyIndex = 0}, Rgb24, {0x11, 0x22}},
        {WithHole(Picture(Pal1, {1, 1}, 1, palette), 1), halved, box, Rgb24, {0x22}},
        {WithHole(Picture(Pal4, {0, 1, 2}, 1, palette), 1),
         each,
         {.keyIndex = 0},
         Rgb32,
         {0, 0x22, 0xFF000033}},
        {WithHole(Picture(Pal8, {0, 1, 2}, 1, palette), 1),
         each,
         {.keyIndex = 0},
         Rgb32,
         {0x11, 0x22, 0xFF000033}},
        {Picture(Pal8, {0, 1}, 1, palette), each, {.keyColour = 0x22}, Rgb32, {0xFF000011, 0x22}},
        {WithHole(Picture(Grey8, {64, 65}), 64), each, {}, Bgr32, {0x404040, 0xFF414141}},
        {Picture(GreyA16, {0x4080}), each, {}, Cmyk32A8, {0x407F000000}},
        {Picture(Bgr16, {0xFFFF, 0}), each, {.keyColour = 0xFFFFFF}, Bgr32, {0xF8FCF8, 0xFF000000}},
        {Picture(Bgr24, {0xFF0000, 5}), each, {.smooth = true, .keyColour = 0xFF}, Bgr32, {0, 0xFF000005}},
        {Picture(Bgr24, {0xFF0000, 5}), each, {.keyColour = 0xFF}, Bgr24, {0xFF0000, 5}},
        {Picture(Rgb48, {0xFF12, 0x0500}), each, {.keyColour = 0xFF}, Rgb32, {0xFF, 0xFF000005}},
        {Picture(Rgb48, {0xFF12, 0x0500}), between, {.smooth = true, .keyColour = 0xFF}, Rgb32, {0xFF000005}},
        {Picture(Cmyk32, {7, 8}), each, {.keyColour = 7}, Cmyk32A8, {7, 0xFF00000008}},
        // Boxes
        {Picture(Rgb24, {10, 21, 30, 50}), halved, box, Rgb32, {0xFF000010, 0xFF000028}},
        {Picture(Rgb24, {0xFF, 20, 0xFF, 0xFF}), halved, keyedBox, Rgb32, {0x7F000014, 0xFF}},
        {Picture(Rgb24, {10, 21}),
         {0.5, 0.5, 0.6},
         {.smooth = true, .filter = FilterType::Box},
         Rgb24,
         {10, 17}},
    };
    for (const auto& item : cases)
        EXPECT_EQ(WordsOf(Sampled(item.source, item.placement, item.options,
                                  Blank(item.to, int(item.expected.size()), 1))),
                  item.expected)
            << "case " << &item - cases;
}

TEST(Sampler, FiltersTurnFineStripesIntoGrey) {
    Words stripes(400 * 40);
    // The width is even, so the white pixels stand below each other as columns. Reading one pixel
    // in eight would find a single colour throughout.
    for (size_t i = 0; i < stripes.size(); i += 2)
        stripes[i] = 0xFFFFFF;
    const View source = Picture(Rgb24, stripes, 40);
    for (const FilterType filter : {FilterType::Box, FilterType::Lanczos3}) {
        const Words greys = WordsOf(
            Sampled(source, Stretched(source, 50, 5, {}, filter), {.filter = filter}, Blank(Grey8, 50, 5)));
        // The outer columns are left out, as the filter meets the edge there. Word 100 starts the
        // middle one of the five rows.
        for (int x = 2; x < 48; ++x)
            EXPECT_NEAR(greys[100 + x], 128, 12);
    }
}

// Faxes and newspapers have two colours. Neither they nor a key may keep a picture from being averaged.
TEST(Sampler, FineScreensTurnIntoGreyHoweverMuchTheyAreReduced) {
    constexpr int size = 600;
    Words         screen(size * size), halves(size * size);
    for (int i = 0; i < size * size; ++i) {
        // White falls on one pixel in three along each row and each column, so the mean is 255 / 3
        // = 85.
        screen[i] = (i / size + i % size) % 3 ? 0 : 0xFFFFFF;
        halves[i] = i % 2 ? 0x0000FF : 0x804020;
    }
    for (const Layout layout : {Pal1, Pal8, Rgb24, Grey8, Cmyk32A8})
        for (const bool keyed : {false, true})
            for (const int reduced : {50, 37, 20}) {
                const View    source = Converted(Picture(Rgb24, screen, size), layout);
                SampleOptions options{.filter = FilterType::Triangle};
                if (keyed)
                    options.keyColour = 0x123456;
                const View seen = Sampled(source, Stretched(source, reduced, reduced, {}, options.filter),
                                          options, Blank(Grey8, reduced, reduced));
                for (int x = 0; x < reduced; ++x)
                    ASSERT_NEAR(seen.Row(9)[x], 85, 6) << int(layout) << ' ' << keyed << ' ' << reduced;
            }

    const View source = Picture(Rgb24, halves, size);
    const View seen   = Sampled(source, Stretched(source, 30, 30, {}, FilterType::Triangle),
                                {.filter = FilterType::Triangle, .keyColour = 0x0000FF}, Blank(Rgb32, 30, 30));
    // Half of the pixels lie under the key. They take half of the alpha away but must not tint the
    // rest, which keeps exactly 0x804020.
    EXPECT_NEAR(WordsOf(seen)[100] >> 24, 127, 2);
    EXPECT_EQ(WordsOf(seen)[100] & 0xFFFFFF, 0x804020u);
}

// Those of a scan were lost where they lay between two of the pixels that were averaged.
TEST(Sampler, ThinLinesOfReducedPicturesKeepTheirInk) {
    constexpr int width = 8, height = 200;
    for (const Layout layout : {Pal1, Grey8, Rgb24, Bgr32, Cmyk32})
        for (const double reduced : {48., 80., 117.})
            for (int line = 20; line < 50; ++line) {
                Words page(width * height, 0xFFFFFF);
                std::fill_n(page.begin() + line * width, width, 0);
                const View source = Converted(Picture(Rgb24, page, height), layout);
                const View seen =
                    Sampled(source, Stretched(source, width, reduced, {}, FilterType::Triangle),
                            {.filter = FilterType::Triangle}, Blank(Grey8, width, int(reduced)));
                int ink = 0;
                for (int y = 0; y < seen.height; ++y)
                    ink += 255 - seen.Row(y)[4];
                // Averaging may spread a line over several rows, but their darkness together has
                // to match its share of the height: reduced to 48 rows, 255 * 48 / 200 = 61.
                ASSERT_NEAR(ink, 255 * reduced / height, 5) << int(layout) << ' ' << reduced << ' ' << line;
            }
}

TEST(Sampler, ATurnedPictureIsReducedWithoutStairs) {
    constexpr int size = 200;
    Words         halves(size * size);
    // Black on the left and white on the right, so there is one straight edge in the middle.
    for (int i = 0; i < size * size; ++i)
        halves[i] = i % size < size / 2 ? 0 : 0xFFFFFF;
    // Angles are counted in hundredths of a degree.
    const TCAngle turn(1200);
    const double  reduced = 110, sine = std::sin(0.2094), cosine = std::cos(0.2094); // 12 degrees
    for (const Layout layout : {Rgb24, Bgr32, Cmyk32})
        for (const FilterType filter : {FilterType::Box, FilterType::Triangle}) {
            const View source = Converted(Picture(Rgb24, halves, size), layout);
            const View seen   = Sampled(
                  source,
                  Stretched(source, reduced, reduced, T2DLtRotate(turn) + T2DLtTranslate(0, 30), filter),
                  {.smooth = true, .filter = filter}, Blank(Grey8, 150, 150));
            double worst = 0;
            // This square lies inside the turned picture and clear of its outer borders, so the
            // edge in the middle is the only one it meets.
            for (int y = 40; y < 90; ++y)
                for (int x = 40; x < 90; ++x) {
                    // Turns the pixel centre back: y - 29.5 is y + 0.5 less the shift of 30. What
                    // remains is the distance from the edge, in target pixels.
                    const double beyond = (x + 0.5) * cosine - (y - 29.5) * sine - reduced / 2; // the edge
                    // The ideal edge climbs from 0 to 255 within 1.5 pixels. A hard step would be
                    // wrong by about 127 right beside the edge, well above the limit of 60.
                    worst               = std::max(worst,
                                                   std::abs(seen.Row(y)[x] - 255 * std::clamp(beyond / 1.5 + 0.5, 0., 1.)));
                }
            EXPECT_LT(worst, 60) << int(layout) << ' ' << int(filter);
        }
}

TEST(Sampler, PackedTargetsKeepWhatLiesOutsideTheRectangle) {
    const View target = Picture(Pal1, Words(10, 1));
    // The rectangle is cut to the single row of the target, which leaves columns 3 to 5. Pal1
    // packs eight pixels into a byte, so their neighbours in the same byte have to survive the
    // writing.
    PictureSampler(Picture(Pal1, {0}), {}, {}).Fill(target, CRect(3, -5, 6, 5));
    EXPECT_EQ(WordsOf(target), (Words{1, 1, 1, 0, 0, 0, 1, 1, 1, 1}));
}

TEST(Sampler, HostilePlacementsShowOnlyTheSource) {
    // The width of this rectangle does not fit into an int, so it has to be cut to the target
    // before anything is calculated from it.
    const CRect everywhere(INT32_MIN, INT32_MIN, INT32_MAX, INT32_MAX);
    for (const Layout layout : AllLayouts())
        for (const double wild : {0.0, 1e-300, 1e9, -1e300, double(INFINITY), double(NAN)})
            for (const FilterType filter : {FilterType::Nearest, FilterType::Box, FilterType::Lanczos3}) {
                const View source = Converted(Picture(Grey8, Words(6, 0), 2), layout);
                for (const SamplePlacement& at :
                     {SamplePlacement{wild, -wild, wild, 1, -wild, wild}, Stretched(source, wild, 9)}) {
                    const View target = Picture(Rgb24, Words(1200, 1), 2);
                    PictureSampler(source, at, {.smooth = true, .filter = filter}).Fill(target, everywhere);
                    // The source is black and the target starts as 1, so both a pixel left out and
                    // one read from outside the source would show.
                    ASSERT_TRUE(WordsOf(target) == Words(1200, 0)) << int(layout) << ' ' << wild;
                }
            }
}

// A band must come out as if it had been cut from the whole drawing, or seams would show between
// the threads.
TEST(BitmapSampler, BandsOnThreadsEqualASingleRun) {
    const T2DLtGeneral transform = T2DLtRotate(1200) + T2DLtTranslate(-9, 40);
    for (const auto& [depth, filter] : {std::pair(24, FilterType::Nearest),
                                        {24, FilterType::Box},
                                        {24, FilterType::Lanczos3},
                                        {48, FilterType::Nearest}}) {
        CLtBitmap source(1400, 300, depth, Kernel::ColourOrder::Bgr);
        Kernel::CopyPixels(source, Photograph(1400, 300));
        CLtBitmap whole(600, 120, 32, Kernel::ColourOrder::Bgr),
            banded(600, 120, 32, Kernel::ColourOrder::Bgr);

        std::unique_ptr<CBitmapSampler> samplers[4];
        // A reference, because the fourth sampler is recognised by its address. It draws the whole
        // picture for comparison, while the other three share one target.
        for (auto& sampler : samplers) {
            sampler = CBitmapSampler::CreateSampler(&source);
            sampler->SetFilterType(filter);
            sampler->SetBitmapInfo(&sampler == &samplers[3] ? &whole : &banded, &source);
            sampler->SetSmoothDrawMode(true);
            // Comes after the filter, the bitmaps and smoothing are set and before the threads
            // start; on the threads each sampler gets only its transform and its band.
            if (&sampler != &samplers[3])
                sampler->PrepareForParallel();
        }
        ParallelFor(4, [&](int i) {
            // The bands are 40 rows high and do not overlap, so no two threads write the same row.
            // The empty rectangle makes the fourth sampler draw everything.
            samplers[i]->SetTransformInfo({0, 600, 0, 120}, transform,
                                          i == 3 ? CRect() : CRect(0, 40 * i, 600, 40 * i + 40));
            samplers[i]->Sample();
        });
        EXPECT_TRUE(WordsOf(banded) == WordsOf(whole));
        Show(whole, "sampled-" + std::to_string(depth) + '-' + std::to_string(int(filter)));
    }
}

TEST(BitmapSampler, AKeyGivesACmykTargetItsPlane) {
    CCMYKBitmap source(2, 1, 32);
    SetWords(source, {7, 8});
    CMemoryBitmapAlpha target;
    target.Create(2, 1, 32, Kernel::ColourOrder::Cmyk, Kernel::BitmapOrigin::Top);
    CTransparencyAttributes attributes;
    attributes.SetTransparencyColour(7);

    const auto sampler = CBitmapSampler::CreateSampler(&source);
    sampler->SetBitmapInfo(&target, &source);
    sampler->SetTransformInfo({0, 2, 0, 1}, {}, {});
    sampler->SetTransparencyAttributes(&attributes);
    sampler->Sample();
    // The inks are copied under the key as well; only the alpha tells that pixel 7 is clear.
    EXPECT_EQ(WordsOf(target), (Words{7, 0xFF00000008}));

    CCMYKBitmap plain(2, 1, 32); // which has none: the pixel under the key stays
    SetWords(plain, {5, 5});
    // The same sampler goes on to another target, and its transform and attributes are set again
    // before the next Sample.
    sampler->SetBitmapInfo(&plain, &source);
    sampler->SetTransformInfo({0, 2, 0, 1}, {}, {});
    sampler->SetTransparencyAttributes(&attributes);
    sampler->Sample();
    EXPECT_EQ(WordsOf(plain), (Words{5, 8}));
}
