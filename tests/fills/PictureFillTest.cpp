/*
 * Draws picture fills into in-memory maps and compares the pixels with positions worked out from
 * the layout or with pixels copied straight from the source picture. The usual path is a picture
 * from MakePicture or MakeIndexed, a fill laid over one tile by MakePictureFill, a change of
 * settings, then Drawn or a direct Draw, and At or BytesOf to read the result. New maps hold one
 * known byte throughout, so pixels that a fill skipped can be told from those it wrote. The last
 * tests leave fills aside and recolour bitmaps in place.
 */
#include "platform/pixels/PixelRows.h"
#include "platform/pixels/PixelServices.h"
#include "src/fills/pictures/FillBitmapHelper.h"
#include "tests/fills/Samples.h"

namespace test {
namespace {

// The palette indices run 0, 1, 2 and so on from the left and start again after the last entry:
// two entries give 0, 1, 0, 1. The palette must not be empty, since its size is the divisor. The
// row writer packs the indices, so one loop serves 1, 4 and 8 bits per pixel.
CPtr<CLtBitmap> MakeIndexed(int bits, std::vector<RGBQUAD> palette) {
    const auto picture = MakePtr<CLtBitmap>();
    picture->CreateWithPalette(8, 2, bits, palette.data(), int(palette.size()), Order::Bgr, {});
    uint64_t indices[8];
    for (int x = 0; x < 8; ++x)
        indices[x] = x % palette.size();
    for (int y = 0; y < 2; ++y)
        TovixPixels::GetStoredRows(picture->GetIteratorType()).write(*picture, 0, y, 8, indices);
    return picture;
}

TEST(PictureFill, EveryLayoutComesBackAtItsOwnSize) {
    const std::pair<int, Order::Type> layouts[] = {{32, Order::Bgr}, {32, Order::Rgb},  {24, Order::Bgr},
                                                   {24, Order::Rgb}, {16, Order::Bgr},  {48, Order::Rgb},
                                                   {8, Order::Grey}, {32, Order::Cmyk}, {40, Order::Cmyk}};
    for (const auto& [bits, order] : layouts)
        for (int tiles :
             {0, 1, 3}) { // 0: stretched. One tile is read where it lies, several from a converted copy.
            SCOPED_TRACE(testing::Message() << bits << " bits, order " << order << ", tiles " << tiles);
            const auto picture = MakePicture(300, 8, bits, order);
            const auto fill    = MakePictureFill(picture, {0, 0, 300, 8});
            if (tiles == 0)
                fill->SetControlsForNonTiling(CRect(0, 0, 300, 8));

            // Ink pictures are compared in an ink map, so that no change of colour model enters
            // the comparison.
            const Order::Type model    = order == Order::Cmyk ? order : Order::Bgr;
            const auto        expected = MakeMap(300, 8, 32, model);
            // The expected pixels come from the picture itself, so what a 16-bit layout has lost
            // is missing on both sides and the match can be exact.
            Kernel::CopyPixels(*expected, *picture);
            // The stretched case still needs a map of one tile, hence at least 1. Three tiles give
            // a map of 900 by 24, where x = 650 must match picture column 50.
            const int  count = std::max(tiles, 1);
            const auto map   = Drawn(*fill, 300 * count, 8 * count, 32, model);
            for (int y = 0; y < map->Height(); ++y)
                for (int x = 0; x < map->Width(); ++x)
                    ASSERT_EQ(At(*map, x, y), At(*expected, x % 300, y % 8)) << x << ", " << y;
        }
}

TEST(PictureFill, TilesScaleTurnAndMirror) {
    for (int bits : {24, 32}) {
        // The reference has 32 bits in the 24-bit round too, so a widened pixel must also have
        // gained an alpha of 255.
        const auto picture = MakePicture(40, 40, bits), source = MakePicture(40, 40);
        const auto expect = [&](const CFill& fill, int side, auto placeInPicture) {
            const auto map = Drawn(fill, side, side);
            // A tile of 80 holds 40 picture pixels, so each covers 2 by 2 map pixels, and one of
            // those four is checked.
            for (int y = 1; y < side; y += 2)
                for (int x = 1; x < side; x += 2) {
                    const CPoint from = placeInPicture(x, y);
                    ASSERT_EQ(At(*map, x, y), At(*source, from.x, from.y)) << x << ", " << y;
                }
        };
        const auto fill = MakePictureFill(picture, {0, 0, 80, 80});
        // Side 30 stays within the first tile, side 200 runs over two and a half. At x = 85 the
        // picture column is 42 % 40 = 2.
        for (int side : {30, 200})
            expect(*fill, side, [](int x, int y) { return CPoint(x / 2 % 40, y / 2 % 40); });

        fill->SetWantInvertedTiling(true);
        // With mirroring the pattern repeats only after two tiles, which is 80 picture pixels, and
        // its second half runs backwards: at = 85 gives 42, then min(42, 79 - 42) = 37.
        const auto fold = [](int at) { return std::min(at / 2 % 80, 79 - at / 2 % 80); };
        expect(*fill, 200, [&](int x, int y) { return CPoint(fold(x), fold(y)); });

        fill->SetControlsForTiling({40, 40}, {40, 80}, {80, 40}); // a quarter turn
        // The first axis now points down and the second to the right, so picture columns follow y.
        // The top of the picture lies at the end of the second axis, hence 39 - fold(x): x = 79
        // gives row 0. Mirroring is still on, so both coordinates go through fold.
        for (int side : {30, 200})
            expect(*fill, side, [&](int x, int y) { return CPoint(fold(y), 39 - fold(x)); });
    }
}

// What a part that is drawn again must meet. A turn takes another way than an upright picture.
TEST(PictureFill, AMirroredOrTurnedTileLiesWhereAPlainOneDoes) {
    constexpr int last   = 19;
    const auto    source = MakePicture(last + 1, last + 1);
    const auto    fill   = MakePictureFill(source, {0, 0, last + 1, last + 1});
    // The transforms flip about the far edge at 20, not about the last index 19: row 0 spans 0 to
    // 1, lands on 19 to 20 and so becomes row 19. Being off by one would bring in a pixel of the
    // neighbouring tile at the border.
    const std::pair<T2DLtGeneral, CPoint (*)(int, int)> ways[] = {
        {{1, 0, 0, 0, -1, last + 1}, [](int x, int y) { return CPoint(x, last - y); }},
        {{-1, 0, last + 1, 0, 1, 0}, [](int x, int y) { return CPoint(last - x, y); }},
        {{-1, 0, last + 1, 0, -1, last + 1}, [](int x, int y) { return CPoint(last - x, last - y); }},
        {{0, -1, last + 1, 1, 0, 0}, [](int x, int y) { return CPoint(y, last - x); }}};
    for (const auto& [way, placeInPicture] : ways) {
        const auto map = MakeMap(last + 1, last + 1);
        fill->Draw(map.get(), way, nullptr);
        for (int y = 0; y <= last; ++y)
            for (int x = 0; x <= last; ++x) {
                const CPoint from = placeInPicture(x, y);
                ASSERT_EQ(At(*map, x, y), At(*source, from.x, from.y))
                    << &way - &ways[0].first << x << ' ' << y;
            }
    }
}

// Single pixels are made through Prepare and Generate, so a position 30000 out needs no map of
// that width. Each one is made twice, for the whole row and for a narrow area around it, and both
// must give the same red.
TEST(PictureFill, TilesKeepTheirPlaceHoweverFarOutAndWhateverPartIsDrawn) {
    const auto picture = MakePicture(250, 3);
    const auto redAt   = [](const CFill& fill, const T2DLtGeneral& turn, int x, const CRect& area) {
        DWORD colour = 0;
        // Prepare is told which area will be asked for, and Generate then writes one pixel of its
        // top row. In both calls below x lies inside that area.
        fill.Prepare({.transform = turn}, SpanFormat::Bgra, area)->Generate(&colour, nullptr, x, area.top, 1);
        return int(colour >> 16 & 255);
    };
    for (const auto& [tile, width] : {std::pair(4960, 4960), {64, 30000}, {776, 30000}}) {
        const auto fill = MakePictureFill(picture, {0, 0, tile, 30});
        // The shear shifts row 5 by about 5e-7, which is nothing beside the tolerance below, but
        // it keeps the transform from being a plain upright one.
        for (const T2DLtGeneral& turn : {T2DLtGeneral(), T2DLtGeneral(T2DLtShearX(1e-7))})
            for (int x = 0; x < width; x += 7) {
                // For a tile of 776, x = 784 is 8 into the second tile and gives column 8 * 250 /
                // 776 = 2. Row 5 of a tile 30 high falls in picture row 0, the row read below.
                const int column = int(double(x % tile) * 250 / tile);
                const int whole  = redAt(*fill, turn, x, {0, 5, width, 6});
                // Red changes by about 1 from column to column (255 / 250), so a tolerance of 2
                // forgives a slip of one column but not one across a seam, where red drops from
                // 253 to 0.
                ASSERT_NEAR(whole, int(At(*picture, column, 0) >> 16 & 255), 2) << tile << ' ' << x;
                // The narrow area starts at the multiple of 5 at or before x, so its left edge
                // shifts against x: x = 7 asks for 5 to 8, x = 14 for 10 to 15.
                ASSERT_EQ(whole, redAt(*fill, turn, x, {x - x % 5, 5, x + 1, 6})) << tile << ' ' << x;
            }
    }
}

TEST(PictureFillHostile, APictureTooWideFor32BitPositions) {
    constexpr int width           = 1100000;
    const auto    picture         = MakeMap(width, 1, 8);
    // The third pixel from the right is the only one that differs from the rest, so it shows where
    // the picture lands.
    picture->GetBits()[width - 3] = 1;
    const auto fill               = MakePictureFill(picture, {0, 0, width, 2});
    fill->SetWantInvertedTiling(true);
    const auto map = MakeMap(8, 1, 8);
    // This puts the right end of the picture, where the mirrored tile begins, at 3.5 in the map.
    // The mark then spans 0.5 to 1.5 and its mirror image 5.5 to 6.5. They are expected as pixels
    // 1 and 6, whose indices lie equally far from 3.5.
    fill->Draw(map.get(), T2DLtTranslate(3.5 - width, 0), nullptr);
    EXPECT_EQ(BytesOf(*map),
              (std::vector<BYTE>{untouched, 1, untouched, untouched, untouched, untouched, 1, untouched}));
}

TEST(PictureFill, AlphaOfTheFillFadesEveryPictureAndPlacement) {
    for (const auto& [bits, order] : {std::pair(24, Order::Bgr), {8, Order::Grey}, {32, Order::Cmyk}})
        for (const bool tiling : {true, false}) {
            const auto fill = MakePictureFill(MakePicture(4, 4, bits, order), {0, 0, 4, 4});
            if (!tiling)
                fill->SetControlsForNonTiling(CRect(0, 0, 9, 9));
            // This has to be asked before an alpha is set. None of the three layouts carries its
            // own: the fourth byte of a 32-bit ink pixel is an ink.
            EXPECT_FALSE(fill->HasAlphaChannel());
            // The map is 9 wide and the tile 4, so when tiled (8, 8) lies in the third tile across
            // and down. An alpha of 33 is expected back as 32, so an exact return of the value is
            // not part of the contract.
            for (const auto& [alpha, drawn] : {std::pair(128, 128u), std::pair(33, 32u)}) {
                fill->SetAlpha(BYTE(alpha));
                EXPECT_TRUE(fill->HasAlphaChannel());
                EXPECT_EQ(At(*Drawn(*fill, 9, 9), 8, 8) >> 24, drawn) << bits << tiling;
                // Four inks leave no room for alpha in the pixel, so it is read from the separate
                // plane that the last argument of Drawn asks for.
                EXPECT_EQ(At(*Drawn(*fill, 9, 9, 32, Order::Cmyk, true)->GetAlpha(), 8, 8), drawn)
                    << bits << tiling;
            }
        }
}

TEST(PictureFill, AlphaOfThePictureSurvivesEveryConversion) {
    for (const auto& [bits, order] : {std::pair(32, Order::Bgr), std::pair(40, Order::Cmyk)})
        for (bool tiling : {false, true}) {
            const auto picture = MakePicture(6, 6, bits, order);
            Kernel::SetAlpha(*picture, 60);
            // The picture is drawn at twice its size, so (7, 7) shows picture pixel (3, 3). Its
            // alpha has to outlast the scaling as well as the change between light and inks in
            // both directions.
            const auto fill = MakePictureFill(picture, {0, 0, 12, 12});
            if (!tiling)
                fill->SetControlsForNonTiling(CRect(0, 0, 12, 12));
            EXPECT_TRUE(fill->HasAlphaChannel()) << bits;
            EXPECT_EQ(At(*Drawn(*fill, 12, 12), 7, 7) >> 24, 60u) << bits << tiling;
            EXPECT_EQ(At(*Drawn(*fill, 12, 12, 32, Order::Cmyk, true)->GetAlpha(), 7, 7), 60u)
                << bits << tiling;
        }
    // Without an alpha byte the result must be opaque; the fourth ink may not be taken for alpha.
    const auto opaqueInks = MakePictureFill(MakePicture(6, 6, 32, Order::Cmyk), {0, 0, 6, 6});
    EXPECT_EQ(At(*Drawn(*opaqueInks, 6, 6), 3, 3) >> 24, 255u);
}

TEST(PictureFill, PalettesAndTheirTransparentIndex) {
    for (int bits : {1, 4, 8}) {
        const auto picture = MakeIndexed(bits, {{1, 2, 3}, {4, 5, 6}});
        picture->SetTransparentColour(PALETTEINDEX(1));
        picture->SetTransparent(true);
        const auto map = Drawn(*MakePictureFill(picture, {0, 0, 8, 2}), 12, 2);
        // RGBQUAD lists blue first, so {1, 2, 3} reads back as 0xFF030201. With a tile of 8, x =
        // 10 is column 2 and index 0, while x = 11 is column 3 and index 1, the transparent one.
        EXPECT_EQ(At(*map, 10, 1), 0xFF030201) << bits;
        EXPECT_EQ(At(*map, 11, 1) >> 24, 0u) << bits;
    }
}

TEST(PictureFill, AnImposedKeyColourIsLeftOut) {
    const auto fill = MakePictureFill(MakePicture(4, 4, 24), {});
    fill->SetControlsForNonTiling(CRect(0, 0, 4, 4));
    CTransparencyAttributes key;
    // Picture pixel (0, 0) is pure blue and equals the key. Its neighbour (1, 0) has the same blue
    // but a red of 63, so it must stay.
    key.SetTransparencyColour(blue);
    const FillDrawing drawing{.transparencyAttributes = &key};
    // The 24-bit picture has no alpha, yet the key clears some pixels, so the answer depends on
    // the drawing and not on the fill alone.
    EXPECT_TRUE(fill->HasAlphaChannel(drawing));

    const auto map = MakeMap(4, 4);
    fill->Draw_LPF(map.get(), drawing);
    EXPECT_EQ(At(*map, 0, 0) >> 24, 0u);
    EXPECT_EQ(At(*map, 1, 0) >> 24, 255u);
}

// Flips the first byte of each pixel inside the clip rectangle. A second flip restores the old
// byte, so a pixel covered by two bands looks just like one that was missed, and either error
// shows in the comparison. SetClipRect must come before Apply, which has no other limit.
struct Inverter : CFilterParams {
    struct Filter : CImageFilter {
        bool  inBands;
        CRect clip;

        bool CanRunInBands() const override { return inBands; }
        void SetClipRect(const CRect& rect) override { clip = rect; }
        void Apply(CBitmap* bitmap) override {
            for (int y = clip.top; y < clip.bottom; ++y)
                for (int x = clip.left; x < clip.right; ++x)
                    *bitmap->GetBits({x, y}) ^= 255;
        }
    };

    bool inBands = false;

    std::unique_ptr<CImageFilter> CreateFilter() const override {
        auto filter     = std::make_unique<Filter>();
        // The setting is taken over when the filter is made, so changing the parameters affects
        // only filters created later.
        filter->inBands = inBands;
        return filter;
    }
};

TEST(PictureFillThreads, AdjustmentsReachEveryPixelOnceAndNeverThePicture) {
    const auto picture = MakePicture(512, 300);
    const auto before  = BytesOf(*picture);
    const auto fill    = MakePictureFill(picture, {0, 0, 512, 300});

    std::vector<BYTE> expected = before;
    // Byte 0 of each 32-bit pixel, blue in this order, is the one that the filter flips.
    for (size_t i = 0; i < expected.size(); i += 4)
        expected[i] ^= 255;

    Inverter inverter;
    fill->SetImageAdjustments(&inverter);
    // Bit 0 of way allows bands and bit 1 passes the null attributes instead of no pointer, so the
    // four rounds cover each pairing.
    for (int way = 0; way < 4; ++way) {
        inverter.inBands = way & 1;
        fill->SetTransparencyAttributes(way & 2 ? CTransparencyAttributes::GetNull() : nullptr);
        EXPECT_TRUE(BytesOf(*Drawn(*fill, 512, 300)) == expected) << way;
    }
    // The filter writes in place, so the picture keeps its bytes only if the filter was given a
    // copy.
    EXPECT_TRUE(BytesOf(*picture) == before);
}

TEST(PictureFill, GradientRecolouringRunsFromTheFirstStopToTheLast) {
    const auto fill = MakePictureFill(MakeIndexed(8, {{0, 0, 0}, {255, 255, 255}}), {0, 0, 8, 2});
    fill->SetColourIntPairs(MakeStops({{red, 0}, {blue, 10000}}));
    fill->SetGradientRecolour(true);
    // An Rgb map has red in the lowest byte, as a COLORREF does, so the stop colours compare
    // directly. Index 0 is black and takes the first stop, index 1 is white and takes the last.
    const auto map = Drawn(*fill, 2, 1, 32, Order::Rgb);
    EXPECT_EQ(At(*map, 0, 0), 0xFF000000 | red);
    EXPECT_EQ(At(*map, 1, 0), 0xFF000000 | blue);
    // In this state the fill does not even equal itself, so equality cannot tell whether such a
    // fill has changed.
    EXPECT_FALSE(*fill == *fill);
}

TEST(PictureFill, TheHelperKeepsToTheClipRectangle) {
    const auto        picture = MakePicture(4, 4);
    CFillBitmapHelper helper;
    helper.rectangle = CRect(0, 0, 4, 4);
    // These are the centre, the middle of the right side and the middle of the top, so the picture
    // lies upright at its own size.
    helper.centre    = {2, 2};
    helper.radius1   = {4, 2};
    helper.radius2   = {2, 0};
    for (auto pass : {&CFillBitmapHelper::FillTiled, &CFillBitmapHelper::FillBitmap}) {
        const auto map = MakeMap(4, 4);
        // The clip reaches below the map. Columns 1 and 2 of rows 2 and 3 remain, 4 of 16 pixels,
        // so 12 * 4 bytes must stay untouched. The exact count works because no byte of this
        // picture equals the untouched value.
        map->SetClipRect({1, 2, 3, 9});
        EXPECT_TRUE((helper.*pass)(*map, *picture));
        EXPECT_EQ(At(*map, 2, 3), At(*picture, 2, 3));
        EXPECT_EQ(std::ranges::count(BytesOf(*map), untouched), 12 * 4);
    }
}

TEST(PictureFill, ATurnedRectangleBecomesATile) {
    CFillBitmap fill, expected;
    fill.SetControlsForNonTiling(CRect(0, 0, 100, 50));
    fill.Transform(T2DLtScale(-2, 1));
    // Mirroring is kept in the rectangle itself: the right edge moves to 100 * -2 = -200, past the
    // left edge at 0, and the two are not swapped back.
    EXPECT_TRUE(fill.GetNonTilingRect() == T2DDblRect(0, -200, 0, 50));
    // Four edges cannot hold a rotation, so the fill has to change to tile controls. Its axes must
    // match those of a tile laid over the same mirrored rectangle and then turned.
    fill.Transform(T2DLtRotate(9000));
    expected.SetDefaultControls({0, 0, -200, 50});
    EXPECT_TRUE(expected.HasDefaultControls({0, 0, -200, 50}));
    expected.Transform(T2DLtRotate(9000));
    EXPECT_TRUE(fill.IsTiling() && fill.GetRadius1() == expected.GetRadius1() &&
                fill.GetRadius2() == expected.GetRadius2());
}

TEST(PictureFillHostile, WithoutAPictureTheMapIsClearedAndAFrameLeavesItAlone) {
    // Drawn also expects Draw to return true, so a missing picture counts as drawn here. The
    // transparency below clears its map as well but returns false.
    EXPECT_EQ(At(*Drawn(CFillBitmap(), 3, 3), 2, 2), 0u);

    CTransparencyBitmap transparency;
    // A null pointer and a bitmap that was never given a size both count as no picture.
    for (const CPtr<CBitmap>& picture : {CPtr<CBitmap>(), CPtr<CBitmap>(MakePtr<CMemoryBitmap>())}) {
        transparency.SetBitmapForFill(picture);
        const auto map = MakeMap(3, 3, 8);
        EXPECT_FALSE(transparency.Draw(map.get(), {}, nullptr));
        EXPECT_EQ(At(*map, 2, 2), 0u);
    }

    const auto framed = MakePictureFill(MakePicture(3, 3, 32, Order::Cmyk), {0, 0, 3, 3});
    framed->SetParamsForTiledFrame({});
    EXPECT_EQ(At(*Drawn(*framed, 3, 3), 2, 2), untouchedWord);
}

TEST(PictureTransparency, TakesTheGreysMadeWhenThePictureWasSet) {
    const auto transparency =
        MakePictureFill<CTransparencyBitmap>(MakeIndexed(8, {{40, 40, 40}, {255, 255, 255}}), {0, 0, 8, 2});
    // The flag alone does not touch the greys made when the picture was set, so white still reads
    // 255. It becomes 0 only once ConvertToGreyScale has made them anew.
    transparency->SetWhiteTransparent(true);
    EXPECT_EQ(BytesOf(*Drawn(*transparency, 2, 1, 8)), (std::vector<BYTE>{40, 255}));
    transparency->ConvertToGreyScale();
    EXPECT_EQ(At(*Drawn(*transparency, 2, 1, 8), 1, 0), 0u);
}

TEST(Recolouring, EveryLayoutOfLightByItsGrey) {
    const CRGBColour                  colour(RGB(255, 0, 0));
    const std::pair<int, Order::Type> layouts[] = {{16, Order::Bgr}, {24, Order::Rgb}, {32, Order::Bgr},
                                                   {48, Order::Bgr}, {64, Order::Rgb}, {8, Order::Grey}};
    for (const auto& [bits, order] : layouts) {
        const auto picture = MakePicture(16, 16, bits, order);
        const auto before = MakeMap(16, 16, 32, Order::Rgb), after = MakeMap(16, 16, 32, Order::Rgb);
        // This copy must be taken first, as recolouring changes the picture in place.
        Kernel::CopyPixels(*before, *picture);
        ASSERT_TRUE(CReColourBitmapHelper(picture.get(), nullptr, &colour).ReColourBitmap());
        Kernel::CopyPixels(*after, *picture);
        for (int i = 0; i < 16; ++i) {
            // Black turns into the full colour and white stays white. For pure red this means a
            // red channel of 255 throughout, while blue takes the old grey.
            const double grey = WeighRgb(At(*before, i, i)) / 100.0;
            const DWORD  got  = At(*after, i, i);
            // A grey picture can hold only the mean of the three channels: an old grey of 60 gives
            // (255 + 2 * 60) / 3 = 125. The coarser channels of 16-bit pixels need the wider
            // tolerance.
            EXPECT_NEAR(RedOf(got), bits == 8 ? (255 + 2 * grey) / 3 : 255, bits == 16 ? 8 : 2) << bits;
            EXPECT_NEAR(BlueOf(got), bits == 8 ? (255 + 2 * grey) / 3 : grey, bits == 16 ? 9 : 2) << bits;
            EXPECT_GE(got >> 24, 254u) << bits;
        }
    }
}

TEST(Recolouring, InksAndPalettes) {
    const auto inks     = MakeMap(2, 1, 40, Order::Cmyk);
    // Each pixel has four inks and then alpha. The first has no ink and stays bare, the second is
    // full in the fourth ink and becomes full in the first. The alphas 7 and 9 pass through.
    const BYTE pixels[] = {0, 0, 0, 0, 7, 0, 0, 0, 255, 9};
    std::ranges::copy(pixels, inks->GetBits());
    const CCMYKColour cyan(MakeKymc(255, 0, 0, 0));
    CReColourBitmapHelper(inks.get(), nullptr, &cyan).ReColourBitmap();
    EXPECT_EQ(BytesOf(*inks), (std::vector<BYTE>{0, 0, 0, 0, 7, 255, 0, 0, 0, 9}));

    // The transparent entry is the reddest, but no visible pixel may become it.
    const auto indexed = MakeIndexed(4, {{0, 0, 0}, {0, 0, 255}, {0, 0, 200}, {255, 255, 255}});
    indexed->SetTransparentColour(PALETTEINDEX(1));
    indexed->SetTransparent(true);
    const CRGBColour colour(red);
    CReColourBitmapHelper(indexed.get(), nullptr, &colour).ReColourBitmap();
    // Two pixels share a byte, the left one in the high half, so the row starts as 0x01, 0x23.
    // Index 0 is black, turns red and takes entry 2, the nearest visible one; the transparent
    // index 1 stays.
    EXPECT_EQ(indexed->GetBits()[0], 0x21);
    EXPECT_EQ(indexed->GetBits()[1], 0x23);
    // An empty list of stops gives nothing to recolour with, and the call reports that by
    // returning false.
    EXPECT_FALSE(CReColourBitmapHelper(indexed.get(), nullptr, ColourIntPairs()).ReColourBitmap());
}

} // namespace
} // namespace test
