/*
 * Checks how PSP pictures are read and how PSPBitmapResource cuts pictures into tiles, which serve
 * one after another as a tube or as the nine parts of a border. PspFile describes a picture by its
 * fields and its Write gives the bytes, which go to the import filters or straight into a
 * resource. The cells of MakeTube carry their number in red, so GetCell can tell from the pixels
 * alone which tile came out. What layers look like together is held against colours worked out by
 * hand and against ImageMagick. The last tests turn to threads, damaged bytes and grids that do
 * not fit.
 */
#include "TovixGDI/PictureTubes.h"
#include "platform/codecs/Codec.h"
#include "tests/support/Damage.h"
#include "tests/support/PspFile.h"
#include "tests/support/Studio.h"

#include <thread>

namespace test {
namespace {

using TovixPixels::Colour32;
using TovixPixels::Layout;
using TovixPixels::Pack;

// Picture gets the height but no width, which has to follow from the width * height words.
TovixPixels::View Plain(int width, int height, Colour32 colour) {
    return Picture(Layout::Rgb32, Words(width * height, colour), height);
}

// Cell i is red 20 i, with a clear left top pixel.
PspFile MakeTube(CSize cells, CSize cell) {
    // The picture is one column wider than its cells need. Five cells of 10 make 51 pixels, and 51
    // / 5 must still give tiles of 10.
    PspFile file{.size = {cells.cx * cell.cx + 1, cells.cy * cell.cy}, .compression = 1, .cells = cells};
    // Red has to fit into a byte, so 13 cells are the limit: the last would have 240.
    for (int i = 0; i < cells.cx * cells.cy; ++i) {
        Words words(cell.cx * cell.cy, Pack<Colour32>(20 * i, 0, 200, 255));
        words[0] = 0;
        // Cells go row by row: in a grid of 5 by 2 with cells of 10 by 6, cell 7 lies at (20, 6).
        file.layers.push_back(
            {Picture(Layout::Rgb32, words, cell.cy), {i % cells.cx * cell.cx, i / cells.cx * cell.cy}});
    }
    return file;
}

// Reads the last pixel, because the first is clear. A red of 140 means cell 7, and -1 stands for
// no tile at all.
int GetCell(const CBitmap* tile) { return tile ? TovixPixels::Channel(ColoursOf(*tile).back(), 0) / 20 : -1; }

struct Tubes : Studio {
    CPtr<CBitmap> Load(const PspFile& file) { return filters.Load(file.Write(), FormatId::Psp, true, 0); }
};

TEST_F(Tubes, EachCompressionGivesThePixelsInTheirPlace) {
    const TovixPixels::View photo = Photograph(50, 30);
    for (const int compression : {0, 1, 2}) {
        // The photo begins three rows above the picture and so loses them. The white layer of type
        // 4 covers everything and must not be drawn. The small layer lies beside the photo, on
        // nothing.
        const PspFile file{
            .size        = {60, 40},
            .layers      = {{.picture = photo, .at = {15, -3}, .hasAlpha = false},
                            {.picture = Plain(60, 40, ~0u), .type = 4},
                            {.picture = Plain(4, 4, Pack<Colour32>(1, 2, 3, 200)), .at = {2, 30}, .opacity = 128}},
            .compression = compression};
        Put("a.PSPImage", file.Write());
        const auto loaded = filters.Load(Name("a.PSPImage"));
        ASSERT_TRUE(loaded);
        const auto colours = ColoursOf(loaded->GetSourceView());
        // Pixel (59, 7) of the picture is (44, 10) of the photo: 59 - 15 and 7 + 3.
        EXPECT_EQ(colours[7 * 60 + 59], ColoursOf(photo)[10 * 50 + 44]);
        // The last pixel of the small layer, at (5, 33). Its alpha of 200 at an opacity of 128
        // gives 200 * 128 / 255, about 100, and the colour stays as it was.
        EXPECT_EQ(colours[33 * 60 + 5], Pack<Colour32>(1, 2, 3, 100));
        // The first row below the photo, which ends at -3 + 30 = 27. It would be white if the
        // layer of type 4 had been drawn.
        EXPECT_EQ(colours[27 * 60 + 59], 0u);

        ImageInfo image;
        ASSERT_TRUE(filters.GetInfo(Name("a.PSPImage"), image));
        EXPECT_EQ(std::tuple(image.format, image.width, image.height, image.xResolution),
                  std::tuple(FormatId::Psp, 60, 40, 254));
        EXPECT_FALSE(filters.ImportFilterFromGuid(FormatId::Psp)->GetTubeInfo());
    }
    // A version of 3, a depth of 8 and a compression of 3 must each lead to no bitmap.
    EXPECT_FALSE(Load({.size = {4, 4}, .version = 3}));
    EXPECT_FALSE(Load({.size = {4, 4}, .depth = 8}));
    EXPECT_FALSE(Load({.size = {4, 4}, .layers = {{Plain(4, 4, 0)}}, .compression = 3}));
}

TEST_F(Tubes, TwoLayersAgreeWithImageMagick) {
    Words noise = WordsOf(Noise(Layout::Rgb32, 48, 32));
    for (uint64_t& word : noise)
        word |= 0xFF010101; // what burning white with black gives is a matter of definition
    const TovixPixels::View           under = Photograph(48, 32), over = Picture(Layout::Rgb32, noise, 32);
    // Each number of a mode stands beside the operator of ImageMagick that should give the same
    // picture. 200 expects what 0 does: an unknown mode just covers.
    const std::pair<int, std::string> modes[] = {{0, "Over"},       {1, "Darken"},      {2, "Lighten"},
                                                 {7, "Multiply"},   {8, "Screen"},      {10, "Overlay"},
                                                 {11, "HardLight"}, {13, "Difference"}, {14, "ColorDodge"},
                                                 {15, "ColorBurn"}, {16, "Exclusion"},  {200, "Over"}};
    // Both layers pass through the reader by themselves first, so the other program starts from
    // the same pixels that the blending sees.
    filters.Save(Load({.size = {48, 32}, .layers = {{under}}}).get(), Name("under.png"));
    filters.Save(Load({.size = {48, 32}, .layers = {{over}}}).get(), Name("over.png"));
    std::vector<Sight> sights;
    for (const auto& [mode, name] : modes)
        sights.push_back({"under.png over.png -alpha off -compose " + name + " -composite", under});
    const std::vector<TovixPixels::View> theirs = SeeAll(sights);
    // The pictures come back in the order of sights, which is that of modes; the index ties the
    // two together.
    for (size_t i = 0; i < theirs.size(); ++i)
        EXPECT_LE(Difference({*Load({.size   = {48, 32},
                                     .layers = {{under}, {.picture = over, .mode = modes[i].first}}})},
                             {theirs[i]}),
                  2)
            << modes[i].second;
}

TEST_F(Tubes, RangesMaskALayerAndDissolvingPicksItsPixels) {
    const Colour32 white = ~0u, black = Pack<Colour32>(0, 0, 0, 255);
    Words          ramp;
    for (const int red : {10, 60, 100, 200, 240})
        ramp.push_back(Pack<Colour32>(red, 0, 0, 255));
    std::vector<BYTE> ranges;
    // Eight groups of four bytes, of which only the fourth restricts anything. Its values let the
    // layer rise from nothing at 20 to full at 100, hold until 200 and vanish beyond.
    for (int i = 0; i < 8; ++i) // the backdrop's red
        ranges.insert(ranges.end(), {BYTE(i == 3 ? 20 : 0), BYTE(i == 3 ? 100 : 0), BYTE(i == 3 ? 200 : 255),
                                     BYTE(i == 3 ? 200 : 255)});
    std::vector<int> greens;
    for (const Colour32 colour :
         ColoursOf(*Load({.size = {5, 1},
         .layers = {{Picture(Layout::Rgb32, ramp)}, {.picture = Plain(5, 1, white), .ranges = ranges}}})))
        greens.push_back(TovixPixels::Channel(colour, 1));
    // The backdrop has no green and the layer has 255, so green shows how much of the layer is
    // left. The red of 60 gives (60 - 20) / (100 - 20), a half, and so 127; 200 is still inside
    // and 240 is out.
    EXPECT_THAT(greens, testing::ElementsAre(0, 127, 255, 255, 0));

    const auto dissolved =
        ColoursOf(*Load({.size   = {100, 100},
                         .layers = {{Plain(100, 100, black)},
                                    {.picture = Plain(100, 100, white), .mode = 9, .opacity = 64}}}));
    // An opacity of 64 keeps about a quarter of the 10000 pixels. The next check wants each pixel
    // to be wholly white or wholly black, with no mixture between.
    EXPECT_NEAR(std::ranges::count(dissolved, white), 2500, 200);
    EXPECT_EQ(std::ranges::count(dissolved, white) + std::ranges::count(dissolved, black), 10000);

    CPSPLayer canvas, layer;
    canvas.CreateBitmap(2, 1, 77);
    layer.CreateBitmap(2, 1);
    canvas.flags |= CPSPLayer::AlphaProtected;
    // The area reaches past both bitmaps and must be clipped, and the first pixel stays untouched.
    // With its alpha protected the second takes the white of the layer but keeps its own 0x4D,
    // which is 77.
    layer.BlendInto(1, 0, 9, 9, &canvas);
    EXPECT_THAT(WordsOf(*canvas.DetachBitmap()), testing::ElementsAre(0x4D4D4D4D, 0x4DFFFFFF));
}

TEST_F(Tubes, ATubeLoadsTwiceAndSurvivesATree) {
    Put("a.tub", MakeTube({5, 2}, {10, 6}).Write());
    // 0 and 1 are the flag of the Create that takes a name, and 2 gives the bytes of the file.
    for (const int how : {0, 1, 2}) {
        const auto tube = MakePtr<PSPBitmapResource>(&document);
        ASSERT_TRUE(how == 2 ? tube->Create(Get("a.tub"), nullptr)
                             : tube->Create(Name("a.tub"), how, nullptr));
        EXPECT_EQ(tube->GetNumberOfTiles(), 10u);
        const CBitmap* const tile = tube->GetBitmapTileAtIndex(7);
        tube->Unload();
        // A tile that was handed out has to outlive Unload at the same address, because callers
        // hold on to the bare pointer.
        EXPECT_EQ(tube->GetBitmapTileAtIndex(7), tile);
        EXPECT_TRUE(tube->GetBitmap(true));
        EXPECT_EQ(std::tuple(tile->Size(), GetCell(tile), tile->GetAlphaAtPixel(0, 0)),
                  std::tuple(CSize(10, 6), 7, 0));
        EXPECT_FALSE(tube->GetBitmapTileAtIndex(10));

        // Thirteen turns through ten cells come round to 0, 1 and 2. The last choice, cell 2, is
        // saved with the tube and expected after opening.
        for (int turn = 0; turn < 13; ++turn) {
            tube->SetBitmapSelectionIndex(tube->GenerateBitmapSelectionIndex());
            EXPECT_EQ(GetCell(tube->GetBitmap().get()), turn % 10);
        }
        Save({tube->Clone()});
        const auto opened = Open<PSPBitmapResource>().at(0);
        EXPECT_TRUE(*opened == *tube);
        EXPECT_EQ(GetCell(opened->GetBitmapTileAtIndex(9)), 9);
        EXPECT_EQ(GetCell(opened->GetBitmap().get()), 2);
        // An index past the last tile falls back to the first.
        opened->SetBitmapSelectionIndex(99);
        EXPECT_EQ(GetCell(opened->GetBitmap().get()), 0);
        *opened = PSPBitmapResource();
        // Without a picture there is nothing to choose from, which -1 tells.
        EXPECT_EQ(opened->GenerateBitmapSelectionIndex(), -1);
    }

    PspFile file   = MakeTube({4, 1}, {4, 4});
    file.selection = 1;
    PSPBitmapResource random;
    random.Create(file.Write(), nullptr);
    std::vector<int> picked(40);
    std::ranges::generate(picked, [&] { return random.GenerateBitmapSelectionIndex(); });
    // Counting through the cells would never give the same one twice in a row, so a repeated
    // neighbour shows that the choice is random. Forty picks make it very unlikely that one of
    // four cells stays out.
    EXPECT_NE(std::ranges::adjacent_find(picked), picked.end());
    EXPECT_THAT(std::set(picked.begin(), picked.end()), testing::ElementsAre(0, 1, 2, 3));
}

TEST_F(Tubes, OtherPicturesAreCutInNineAndKeepTheirLayout) {
    PutPhoto("a.png", 31, 30);
    // One picture each with four inks, with a transparent colour and with one bit to the pixel, to
    // show that cutting does not convert them.
    Run("convert a.png -colorspace cmyk inks.tif; convert a.png -fill red -draw 'point 10,10' -colors 12 "
        "-fuzz 30% -transparent red keyed.gif;"
        "convert a.png -type bilevel bits.png; convert a.png -crop 2x9+0+0 thin.png");
    for (const char* name : {"a.png", "inks.tif", "keyed.gif", "bits.png"}) {
        SCOPED_TRACE(name);
        PSPBitmapResource border;
        ASSERT_TRUE(border.Create(Name(name), true, nullptr));
        const CBitmap* const middle = border.GetBitmapTileAtIndex(4);
        const auto           whole  = border.GetOverallBitmap();
        const auto seen = ColoursOf(whole->GetSourceView()), part = ColoursOf(middle->GetSourceView());
        EXPECT_EQ(middle->GetIteratorType(), whole->GetIteratorType());
        // Thirds of 31 by 30 are 10 by 10, so the middle tile starts at (10, 10). For i = 23 the
        // pixel is row 12, column 13 of the whole picture.
        for (int i = 0; i < 100; ++i)
            ASSERT_EQ(part.at(i), seen[(10 + i / 10) * 31 + 10 + i % 10]);
    }
    PSPBitmapResource thin;
    // A third of two columns is none, so such a picture cannot be a border.
    EXPECT_FALSE(thin.Create(Name("thin.png"), true, nullptr));
    EXPECT_TRUE(thin.GetDelayLoad());
}

TEST_F(Tubes, ABorderOfABitmapIsDrawnAfterOpening) {
    const auto picture = Load(MakeTube({3, 3}, {10, 10}));
    const auto made    = MakePtr<PSPBitmapResource>();
    // The picture is 31 by 30. Edges of 20 and 20 do not fit into it together, and an edge of 0 is
    // refused as well.
    EXPECT_FALSE(made->CreateFromBitmap(picture.get(), 20, 20, 5, 5));
    EXPECT_FALSE(made->CreateFromBitmap(picture.get(), 0, 5, 5, 5));
    ASSERT_TRUE(made->CreateFromBitmap(picture.get(), 10, 11, 10, 10));
    Save({made});
    const auto border = Open<PSPBitmapResource>().at(0);
    EXPECT_EQ(border->GetEdgeWidths()[1], 11);

    CBitmapRC context;
    context.Create({90, 90}, CBitmapRC::Depth32);
    context.Clear(0xFFFFFFFF);
    const float sides[] = {1 / 3.f, 1 / 3.f, 1 / 3.f, 1 / 3.f};
    context.DrawTiledBorder(*border, {0, 0, 90, 90}, sides, 20, nullptr,
                            BorderFlags::AllSides | BorderFlags::SinglePieces);
    const auto       drawn = ColoursOf(*context.GetBitmap());
    std::vector<int> reds;
    // Looks at 10, 45 and 80 in both directions, once in each part of the border. The red numbers
    // the parts as it does cells, and the centre stays at the page's 255 because nothing is drawn
    // there.
    for (int i = 0; i < 9; ++i)
        reds.push_back(TovixPixels::Channel(drawn[(10 + i / 3 * 35) * 90 + 10 + i % 3 * 35], 0));
    EXPECT_THAT(reds, testing::ElementsAre(0, 20, 40, 60, 255, 100, 120, 140, 160));
}

TEST_F(Tubes, ThreadsEachLearnOfTheirOwnTube) {
    std::vector<std::jthread> threads;
    // Each thread reads a tube with a count of its own. If what the filter learned about a tube
    // were shared, a thread would now and then get the count of another. The jthreads join as the
    // vector goes, before the test ends.
    for (const int cells : {2, 3, 4, 5})
        threads.emplace_back([cells, file = MakeTube({cells, 1}, {4, 4}).Write()] {
            for (int i = 0; i < 50; ++i) {
                PSPBitmapResource tube;
                tube.Create(file, nullptr);
                EXPECT_EQ(tube.GetNumberOfTiles(), unsigned(cells));
            }
        });
}

TEST_F(Tubes, HostileFilesAndGridsAreRefusedOrRead) {
    // The limit holds for the whole process, so it is kept here and set again below; otherwise
    // later tests would run with 65536 pixels.
    const int64_t limit = TovixIMG::Codec::GetPixelLimit();
    TovixIMG::Codec::SetPixelLimit(1 << 16);
    FilterPSP filter;
    PspFile   file = MakeTube({2, 1}, {5, 4});
    file.layers[1].ranges.assign(32, 9);
    // The loop counts in the field of the file itself, so every Write in the body uses the next
    // compression.
    for (file.compression = 0; file.compression < 3; ++file.compression)
        ForEachDamaged(file.Write(), 1500, [&](const std::vector<BYTE>& bytes) {
            ImageInfo image;
            filter.GetInfo(bytes, image, nullptr, nullptr);
            // Nothing is expected of the result, as damaged bytes may be refused or read. Those
            // that do load go on through cutting and choosing, where a wrong grid would do its
            // harm.
            if (filter.Load(bytes, nullptr, nullptr)) {
                PSPBitmapResource tube;
                tube.Create(bytes, nullptr);
                tube.GenerateBitmapSelectionIndex();
            }
        });
    TovixIMG::Codec::SetPixelLimit(limit);

    PutPhoto("a.png", 9, 9);
    // A grid without rows still ends in at least nine tiles. More cells than pixels, or an edge
    // wider than the picture, leave none.
    for (const auto& [grid, tiles] : {std::pair(R"(GridWidth="2" GridHeight="0")", true),
                                      {R"(GridWidth="65535" GridHeight="65535")", false},
                                      {R"(EdgeWidthsValid="1" EdgeWidths="60000 1 1 1 1")", false}}) {
        // The last index is the greatest int. Adding 1 to it would overflow, so the choice of the
        // next tile must bring it into range first.
        const auto tube = FromXml<PSPBitmapResource>(FormatA(
            R"(<a _class="PSPBitmapResource" Embedded="0" LastTubeIndex="2147483647" FileName="%s" %s/>)",
            Name("a.png"), grid));
        EXPECT_EQ(tube->GenerateBitmapSelectionIndex() >= 0, tiles);
        EXPECT_EQ(tube->GetBitmapTileAtIndex(8) != nullptr, tiles);
    }
}

} // namespace
} // namespace test
