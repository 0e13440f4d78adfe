// Files put together record by record, most of them asking for more time or memory than their bytes are worth

#include "platform/gdi/Records.h"
#include "platform/base/ByteWriter.h"
#include "platform/gdi/Shapes.h"
#include "tests/gdi/Scene.h"

#include <gtest/gtest.h>

#include <random>

using namespace TovixDC::emf;

namespace {

using Fields = std::vector<int64_t>;

// An enhanced metafile in the pixels of the scene, record by record
class File {
public:
    // An empty recording is finished and cut back to its first record, the header, so the frame is
    // the scene's own. The totals in that header stay those of the empty recording, since Add only
    // appends.
    File() {
        out.bytes = TovixDC::Bits(TovixDC::FinishEmf(*TovixDC::RecordEmf(sceneFrame)));
        out.bytes.resize(TovixDC::OpenEmf(out.bytes)->records[0].size);
    }

    // Fields are kept in 64 bits so that -1 and 0x8000000F fit the same list, and each takes four
    // bytes in the record. The size in the head is worked out from the list: a Rectangle with its
    // four fields has recordHeadSize + 16.
    File& Add(Record type, const Fields& fields = {}) {
        out.U32(type).U32(recordHeadSize + 4 * fields.size());
        for (const int64_t field : fields)
            out.U32(field);
        return *this;
    }

    // Random points within that distance of the origin
    File& AddPoints(Record type, int count, int reach) {
        // Four zeros for the bounds, then the count, as the poly records begin.
        Fields fields{0, 0, 0, 0, count};
        // Each number lies from -reach to reach - 1. The remainder is made signed before reach is
        // taken off, as an unsigned difference would wrap round instead of going below zero.
        for (int i = 0; i < 2 * count; ++i)
            fields.push_back(int64_t(random() % (2u * reach)) - reach);
        return Add(type, fields);
    }

    // A clip of many points whose edges do not cross
    File& AddSawClip(int teeth) {
        // The first point, 300, 0, closes the shape on the right. The others zigzag down the left
        // side: 0, 0, then 9, 1, then 0, 2, then 9, 3. One step down per point keeps the edges
        // apart, so cost comes from their number and not from crossings.
        Fields fields{0, 0, 0, 0, teeth + 1, 300, 0};
        for (int i = 0; i < teeth; ++i)
            fields.insert(fields.end(), {i % 2 * 9, i});
        // The polygon is caught between BeginPath and EndPath instead of being drawn, and RGN_COPY
        // then puts it in place of the clip there was.
        return Add(BeginPath).Add(Polygon, fields).Add(EndPath).Add(SelectClipPath, {RGN_COPY});
    }

    // Makes a black geometric pen in slot 1 and selects it. The dashes and their count are written
    // for every style, so a solid pen can carry them too.
    File& UsePen(int style, int width, const Fields& dashes = {}) {
        Fields fields{1, 0, 0, 0, 0, PS_GEOMETRIC | style, width, BS_SOLID, 0, 0, int64_t(dashes.size())};
        fields.insert(fields.end(), dashes.begin(), dashes.end());
        return Add(ExtCreatePen, fields).Add(SelectObject, {1});
    }

    HENHMETAFILE Open() const { return TovixDC::OpenEmf(out.bytes); }

    // The scene is fitted to the whole page. The usual page here is 48 x 36, an eighth of the
    // scene each way, so that painting adds little to what a costly file takes. The temporary CDC
    // lives until the full expression ends, and so through the playing.
    bool Play(const HBITMAP& page = MakePage({48, 36})) const {
        return TovixDC::Play(Open(), {0, 0, page->width, page->height}, *CDC(page).Sink());
    }

private:
    ByteWriter   out;
    // The seed is fixed, so each new File gives the same points in the same order and a failure
    // can be repeated.
    std::mt19937 random{1};
};

} // namespace

// Those named CostlyFiles alone run until an allowance is spent, which takes too long under the sanitizers.
TEST(CostlyFiles, LargeClipsCannotBeCopiedOrKeptWithoutEnd) {
    // Two ways to spend: with saving, each level keeps a clip that was moved after the one before
    // was saved; without it, one clip is moved again and again. The offset is 0, 0, so the shape
    // never changes.
    for (const bool saving : {false, true})
        for (const int changes : {100, saving ? 220 : 20000}) {
            File file;
            file.AddSawClip(10000);
            for (int i = 0; i < changes; ++i)
                file.Add(saving ? SaveDC : SetArcDirection, {1}).Add(OffsetClipRgn, {0, 0});
            // A hundred changes must pass both ways. For the larger counts false is the wanted
            // answer: playing has to give up.
            EXPECT_EQ(file.Play(), changes == 100) << saving;
        }

    File unbalanced; // the same clip, however often it is saved, is there once
    unbalanced.AddSawClip(10000);
    // No offset comes between these saves, so the levels can share one clip. A copy for each would
    // come to 20000 x 10001, about 200 million points.
    for (int i = 0; i < 20000; ++i)
        unbalanced.Add(SaveDC);
    EXPECT_TRUE(unbalanced.Play());
}

TEST(CostlyFilesHostile, ClipsWhoseEdgesAllCrossAreRefused) {
    // The work grows with the pairs of edges that may cross: 100 points have 100 x 97 / 2 = 4850
    // pairs that are not neighbours, 20000 have about 200 million.
    for (const int points : {100, 20000}) {
        File clipped;
        clipped.AddSawClip(10).Add(BeginPath).AddPoints(Polygon, points, 100000).Add(EndPath);
        // RGN_OR has to join the new path to the clip already there, which is why a small saw clip
        // is set first.
        EXPECT_EQ(clipped.Add(SelectClipPath, {RGN_OR}).Play(), points == 100);
    }

    // Rectangle i runs from x = i to 5000 + i, so all 3000 share the strip from 2999 to 5000. Each
    // overlaps each other one, about 4.5 million pairs from 48000 bytes of coordinates.
    Fields stacked{1, RGN_DIFF, 32, 1, 3000, 0, 0, 0, 0, 0};
    for (int i = 0; i < 3000; ++i)
        stacked.insert(stacked.end(), {i, 0, 5000 + i, 100});
    EXPECT_FALSE(File().Add(ExtSelectClipRgn, stacked).Play());
}

TEST(CostlyFiles, PilesOfClipsEnd) {
    for (const int bars : {20, 1000}) { // each bar crosses half of the others
        File grid;
        // Upright and level bars, 16 wide with gaps of 16, are long enough for each upright one to
        // meet each level one: 400 crossings for 20 of each kind, a million for 1000.
        for (int i = 0; i < bars; ++i)
            grid.Add(ExcludeClipRect, {32 * i, 0, 32 * i + 16, 1000000})
                .Add(ExcludeClipRect, {0, 32 * i, 1000000, 32 * i + 16});
        EXPECT_EQ(grid.Play(), bars == 20);
    }
}

TEST(CostlyFilesHostile, HugeCurvesPensAndDashesStayWithinBounds) {
    File curves;
    // One start and three points for each of 10000 cubics, so the bound of 500000 below allows 50
    // points a cubic on average.
    curves.AddPoints(PolyBezier, 30001, 1 << 30);
    // The observer flattens each path itself with a tolerance of 0.1, so the number of points is
    // checked and not merely that playing comes to an end.
    TovixDC::Play(curves.Open(), sceneBox, *CDC(MakePage()).Sink(),
                  {.see = [](const TovixDC::Op& op, const TovixDC::State&) {
                      for (const TovixDC::Figure& figure : TovixDC::Flatten(op.path, {}, 0.1))
                          EXPECT_LT(figure.points.size(), 500000u); // not a thousand for each cubic
                      return true;
                  }});

    for (const int style : {PS_SOLID, PS_DOT, PS_USERSTYLE}) {
        const HBITMAP page = MakePage({16, 12});
        File          file;
        // The page is 1/24 of the scene, yet the pen is still about 699,000 pixels wide on it. A
        // piece of the line therefore inks the whole page, which the ink box below confirms.
        file.UsePen(style, 1 << 24, Fields(5000, 1 << 12)).AddPoints(Polyline, 20000, 1000);
        EXPECT_TRUE(file.Play(page));
        EXPECT_EQ(GetInkBox(page), CRect(0, 0, 16, 12));
    }
}

TEST(CostlyFiles, WideningAgainAndAgainEnds) {
    File widened; // each time multiplies the pieces
    widened.UsePen(PS_SOLID, 50).Add(BeginPath).AddPoints(Polyline, 20, 1000).Add(EndPath);
    // WidenPath puts the outline of the stroke in place of the path, and the next one widens that
    // outline. If 19 segments no more than doubled each time, 30 rounds would still make 20
    // billion.
    for (int i = 0; i < 30; ++i)
        widened.Add(WidenPath);
    EXPECT_FALSE(widened.Play());
}

TEST(CostlyFilesHostile, PicturesCostWhatTheirBytesAreWorth) {
    // Run lengths that end at once, under a header of 6000 x 6000 pixels
    const Fields blank{0,       0,  0,  0,  0,    0,    0,       0, 6000, 6000, 80, 44, 124, 4, 0,
                       SRCCOPY, 99, 99, 40, 6000, 6000, 0x80001, 1, 4,    0,    0,  1,  0,   0, 0x100};
    // Add leaves its record in the file, so the second Play meets two such pictures. The 36
    // million pixels of one are within the allowance, the 72 million of two are not.
    File         pictures;
    EXPECT_TRUE(pictures.Add(StretchDibits, blank).Play());
    EXPECT_FALSE(pictures.Add(StretchDibits, blank).Play());

    const auto  recording = TovixDC::RecordEmf(sceneFrame);
    // Turned by 45 degrees, the strip of 20000 x 1 has bounds of about 14142 x 14142. Even at one
    // bit a pixel these would fill 25 million bytes, so the limit of 2 million fails if the
    // recording stores the bounds as a picture.
    const XFORM turned    = T2DLtRotate(4500).GetXForm();
    recording->SetWorldTransform(&turned);
    recording->Stretch({0, 0, 20000, 1}, MakePage({20000, 1}, TovixPixels::Layout::Pal1), {0, 0, 20000, 1});
    EXPECT_LT(TovixDC::Bits(TovixDC::FinishEmf(*recording)).size(), 2000000u);
}

TEST(Metafile, AWidenedPathIsItsLineAtAnyScale) {
    File file;
    file.UsePen(PS_JOIN_MITER, 8).Add(SelectObject, {TovixDC::stockObjectBit | BLACK_BRUSH});
    // Half the pen, 4, goes to each side of the rectangle: the outline reaches from 40, 40 to 344,
    // 248 and leaves a hole from 48, 48 to 336, 240. FillPath must keep that hole, so the middle
    // of the page stays white.
    file.Add(BeginPath).Add(Rectangle, {44, 44, 340, 244}).Add(EndPath).Add(WidenPath).Add(FillPath);
    // At an eighth the expected box is 5, 5, 43, 31, without fractions, so both scales can be
    // compared exactly.
    for (const int reduction : {1, 8}) {
        const HBITMAP page = MakePage({sceneBox.right / reduction, sceneBox.bottom / reduction});
        EXPECT_TRUE(file.Play(page));
        EXPECT_EQ(GetInkBox(page), T2DLtScale(1.0 / reduction).ApplyTo(CRect(40, 40, 344, 248), false));
        EXPECT_EQ(GetPixel(page, page->width / 2, page->height / 2), RGB(255, 255, 255));
    }
}

TEST(Metafile, AFontWithoutAHeightHasTheUsualOne) {
    File file;
    file.Add(CreateFont, {1, 0, 0, 0, 0, 0, 0, 0, 0}).Add(SelectObject, {1});
    // The text begins 76 bytes into the record: 8 of head and 17 fields of 4.
    file.Add(ExtTextOutW, {0, 0, 0, 0, GM_COMPATIBLE, 0, 0, 20, 20, 1, 76, 0, 0, 0, 0, 0, 0, 'H'});
    const HBITMAP page = MakePage();
    EXPECT_TRUE(file.Play(page));
    EXPECT_NEAR(GetInkBox(page).Height(), 11, 2);
}

// ---- What files of other programs hold

namespace {

constexpr int64_t one = 0x3F800000; // as a float
// The six numbers of a transform that changes nothing, for records that carry one for their
// source.
const Fields      unmoved{one, 0, 0, one, 0, 0};

Fields operator+(Fields a, const Fields& b) {
    a.insert(a.end(), b.begin(), b.end());
    return a;
}

// Bits and planes share a field: 32 bits give 32 << 16 | 1. The last zeros leave the number of
// colours at its default, so a picture of one bit has two of them.
Fields DibHeader(int width, int height, int bits) {
    return {40, width, height, bits << 16 | 1, 0, 0, 0, 0, 0, 0};
}

// Red, then green; and a mask that is set for the first
const Fields twoPixels = DibHeader(2, 1, 32) + Fields{0xFF0000, 0x00FF00},
             firstSet  = DibHeader(2, 1, 1) + Fields{0x80};

// These have red in the lowest byte, while the pixels of a 32-bit picture have blue there:
// 0xFF0000 is red in twoPixels but blue here.
constexpr COLORREF red = 0xFF, green = 0xFF00, blue = 0xFF0000, white = 0xFFFFFF;

} // namespace

// Each file is played directly and again after conversion to the older format, and the listed
// pixels must have the same colours on both pages.
TEST(Metafile, RarerRecordsAreDrawnAndSurviveConversion) {
    // The parentheses matter: they make four zeros, where braces would make one field that holds
    // 4.
    const Fields bounds(4), box{0, 0, 40, 40};
    const struct {
        const char*                              name;
        // Offsets count from the start of the record, head included. For "key colour" 25 fields
        // come before the picture, so its header lies at 8 + 25 x 4 = 108 and its pixels 40 bytes
        // on, at 148.
        File                                     file;
        // In "mask", 2 x 1 units become 40 x 40 pixels, so x = 10 sees the first source pixel and
        // x = 30 the second. The operation's top byte works where the mask is clear, the next
        // where it is set: 0xCCAA0000 copies green and leaves the first half white. In "gradient
        // triangle", 90, 90 is equally far from the three corners by weight, a third of 255 each,
        // 0x55.
        std::vector<std::pair<CPoint, COLORREF>> pixels;
    } cases[] = {
        {"palette",
         File()
             .Add(CreateBrush, {1, BS_SOLID, 0x01000001, 0})
             .Add(CreatePalette, {2, 0x20300, red, green})
             .Add(SelectPalette, {2})
             .Add(SelectObject, {1})
             .Add(Rectangle, box),
         {{{20, 20}, green}}},
        {"restored palette",
         File()
             .Add(CreatePalette, {1, 0x10300, red})
             .Add(CreatePalette, {2, 0x10300, green})
             .Add(SelectPalette, {1})
             .Add(SaveDC)
             .Add(SelectPalette, {2})
             .Add(SaveDC)
             .Add(SelectPalette, {0x8000000F})
             .Add(SetPixel, {5, 5, 0x01000000})
             .Add(RestoreDC, {-1})
             .Add(SetPixel, {15, 5, 0x01000000})
             .Add(RestoreDC, {1})
             .Add(SetPixel, {25, 5, 0x01000000}),
         {{{5, 5}, 0}, {{15, 5}, green}, {{25, 5}, red}}},
        {"mono brush",
         File()
             .Add(CreateMonoBrush, Fields{1, 2, 32, 40, 72, 4} + DibHeader(8, 1, 1) + Fields{0})
             .Add(SelectObject, {1})
             .Add(SetTextColour, {blue})
             .Add(Rectangle, box),
         {{{20, 20}, blue}}},
        {"indices",
         File()
             .Add(CreatePalette, {2, 0x20300, red, green})
             .Add(SelectPalette, {2})
             .Add(StretchDibits, bounds + Fields{0, 0, 0, 0, 2, 1, 80, 44, 124, 4, 1, SRCCOPY, 40, 40} +
                                     DibHeader(2, 1, 1) + Fields{0x00000001, 0x80}),
         {{{10, 20}, red}, {{30, 20}, green}}},
        {"gradient box",
         File().Add(GradientFill, bounds + Fields{2, 1, 0, 0, 0, 0xFF00, 0, 380, 40, 0, 0xFF00, 0, 1}),
         {{{0, 20}, red}, {{190, 20}, 0x800080}, {{379, 20}, blue}, {{10, 50}, white}}},
        {"gradient triangle",
         File().Add(GradientFill, bounds + Fields{3, 1, 2, 0, 0, 0xFF00, 0, 270, 0, 0xFF000000, 0, 0, 270, 0,
                                                  0xFF00, 0, 1, 2}),
         {{{90, 90}, 0x555555}, {{1, 1}, red}, {{200, 200}, white}}},
        {"key colour",
         File().Add(TransparentBlt, bounds + box + Fields{green, 0, 0} + unmoved +
                                        Fields{0, 0, 108, 40, 148, 8, 2, 1} + twoPixels),
         {{{10, 20}, red}, {{30, 20}, white}}},
        {"mask",
         File()
             .Add(SetWorldTransform, {0x41A00000, 0, 0, 0x42200000, 0, 0}) // 20 by 40
             .Add(MaskBlt, bounds + Fields{0, 0, 2, 1, 0xCCAA0000, 0, 0} + unmoved +
                               Fields{0, 0, 128, 40, 168, 8, 0, 0, 2, 176, 40, 216, 4} + twoPixels +
                               firstSet),
         {{{10, 20}, white}, {{30, 20}, green}}},
        {"inverting mask",
         File()
             .Add(SetWorldTransform, {0x41A00000, 0, 0, 0x42200000, 0, 0})
             .Add(MaskBlt, bounds + Fields{0, 0, 2, 1, 0xAA660000, 0, 0} + unmoved +
                               Fields{0, 0, 128, 40, 168, 8, 0, 0, 2, 176, 40, 216, 4} + twoPixels +
                               firstSet),
         {{{10, 20}, white ^ red}, {{30, 20}, white}}},
        {"turned picture",
         File().Add(PlgBlt, bounds + Fields{40, 0, 40, 40, 20, 0, 0, 0, 2, 1} + unmoved +
                                Fields{0, 0, 140, 40, 180, 8, 0, 0, 0, 0, 0, 0, 0} + twoPixels),
         {{{30, 8}, red}, {{30, 32}, green}}},
        {"pixel", File().Add(SetPixel, {7, 9, blue}), {{{7, 9}, blue}, {{9, 9}, white}}},
        {"damage before", File().Add(Polygon, {0}).Add(SetPixel, {7, 9, blue}), {{{7, 9}, blue}}}};

    for (const auto& [name, file, pixels] : cases) {
        SCOPED_TRACE(name);
        const HBITMAP direct = MakePage(), converted = MakePage();
        const bool    sound    = name != std::string("damage before");
        // It starts opposite to sound, so a conversion that never sets it fails the check below,
        // except in the two slanted cases, which expect false anyway.
        bool          complete = !sound;
        EXPECT_EQ(file.Play(direct), sound);
        // Even the damaged file must convert into one that plays to its end.
        EXPECT_TRUE(TovixDC::Play(TovixDC::ToWmf(file.Open(), &complete), sceneBox, *CDC(converted).Sink()));
        const bool slanted =
            name == std::string("gradient triangle") || name == std::string("turned picture");
        EXPECT_EQ(complete, sound && !slanted); // its edges become steps
        // The channels are compared one by one with 5 to spare, since the middle of a gradient
        // from 0 to 255 may round to either side of 127.5.
        for (const HBITMAP& page : {direct, converted})
            for (const auto& [at, colour] : pixels)
                for (const int shift : {0, 8, 16})
                    EXPECT_NEAR(BYTE(GetPixel(page, at.x, at.y) >> shift), BYTE(colour >> shift), 5)
                        << at.x << ',' << at.y << (page == direct ? "" : " converted");
    }
}

TEST(Metafile, EveryKindOfTextRecordWrites) {
    const Fields head{0, 0, 0, 0, GM_COMPATIBLE, 0, 0};
    // Ten fields for one text. After the head, one of them ends at 8 + 28 + 40 = 76; with a count
    // and two of them the characters begin at 120. Both texts of a PolyTextOut name that offset
    // and so share one string.
    const auto   textAt = [](int x, int offset) { return Fields{x, 20, 2, offset, 0, 0, 0, 0, 0, 0}; };
    const auto   play   = [](const File& file) {
        const HBITMAP page = MakePage();
        EXPECT_TRUE(file.Play(page));
        return page;
    };
    // Two characters in one field: 16 bits each in wide, 8 bits each in narrow.
    constexpr int wide = 'H' | 'i' << 16, narrow = 'H' | 'i' << 8;
    const HBITMAP wanted = play(File()
                                    .Add(ExtTextOutW, head + textAt(10, 76) + Fields{wide})
                                    .Add(ExtTextOutW, head + textAt(90, 76) + Fields{wide}));
    // Without ink from the second text, which starts at x = 90, the comparisons below could
    // succeed between pages that lack it.
    ASSERT_GT(GetInkBox(wanted).right, 95);
    // In SmallTextOut, 0x300 means narrow characters and no rectangle, so the text follows at
    // once. With 0 the four fields of a rectangle come first and the characters are wide.
    for (const File& file :
         {File().Add(PolyTextOutW, head + Fields{2} + textAt(10, 120) + textAt(90, 120) + Fields{wide}),
          File().Add(PolyTextOutA, head + Fields{2} + textAt(10, 120) + textAt(90, 120) + Fields{narrow}),
          File()
              .Add(SmallTextOut, {10, 20, 2, 0x300, GM_COMPATIBLE, 0, 0, narrow})
              .Add(SmallTextOut, {90, 20, 2, 0, GM_COMPATIBLE, 0, 0, 0, 0, 0, 0, wide})})
        EXPECT_EQ(GetMeanDifference(play(file), wanted), 0);
}
