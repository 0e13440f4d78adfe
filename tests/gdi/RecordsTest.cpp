// Files put together record by record, most of them asking for more time or memory than their bytes are worth

#include "platform/gdi/Records.h"
#include "platform/base/ByteWriter.h"
#include "platform/gdi/Shapes.h"
#include "tests/gdi/Scene.h"

#include <gtest/gtest.h>

#include <random>

using namespace gdi::emf;

namespace {

using Fields = std::vector<int64_t>;

// An enhanced metafile in the pixels of the scene, record by record
class File {
public:
    File() {
        out.bytes = gdi::Bits(gdi::FinishEmf(*gdi::RecordEmf(sceneFrame)));
        out.bytes.resize(gdi::OpenEmf(out.bytes)->records[0].size);
    }

    File& Add(Record type, const Fields& fields = {}) {
        out.U32(type).U32(recordHeadSize + 4 * fields.size());
        for (const int64_t field : fields)
            out.U32(field);
        return *this;
    }

    // Random points within that distance of the origin
    File& AddPoints(Record type, int count, int reach) {
        Fields fields{0, 0, 0, 0, count};
        for (int i = 0; i < 2 * count; ++i)
            fields.push_back(int64_t(random() % (2u * reach)) - reach);
        return Add(type, fields);
    }

    // A clip of many points whose edges do not cross
    File& AddSawClip(int teeth) {
        Fields fields{0, 0, 0, 0, teeth + 1, 300, 0};
        for (int i = 0; i < teeth; ++i)
            fields.insert(fields.end(), {i % 2 * 9, i});
        return Add(BeginPath).Add(Polygon, fields).Add(EndPath).Add(SelectClipPath, {RGN_COPY});
    }

    File& UsePen(int style, int width, const Fields& dashes = {}) {
        Fields fields{1, 0, 0, 0, 0, PS_GEOMETRIC | style, width, BS_SOLID, 0, 0, int64_t(dashes.size())};
        fields.insert(fields.end(), dashes.begin(), dashes.end());
        return Add(ExtCreatePen, fields).Add(SelectObject, {1});
    }

    HENHMETAFILE Open() const { return gdi::OpenEmf(out.bytes); }

    bool Play(const HBITMAP& page = MakePage({48, 36})) const {
        return gdi::Play(Open(), {0, 0, page->width, page->height}, *CDC(page).Sink());
    }

private:
    ByteWriter   out;
    std::mt19937 random{1};
};

} // namespace

// Those named CostlyFiles alone run until an allowance is spent, which takes too long under the sanitizers.
TEST(CostlyFiles, LargeClipsCannotBeCopiedOrKeptWithoutEnd) {
    for (const bool saving : {false, true})
        for (const int changes : {100, saving ? 220 : 20000}) {
            File file;
            file.AddSawClip(10000);
            for (int i = 0; i < changes; ++i)
                file.Add(saving ? SaveDC : SetArcDirection, {1}).Add(OffsetClipRgn, {0, 0});
            EXPECT_EQ(file.Play(), changes == 100) << saving;
        }

    File unbalanced; // the same clip, however often it is saved, is there once
    unbalanced.AddSawClip(10000);
    for (int i = 0; i < 20000; ++i)
        unbalanced.Add(SaveDC);
    EXPECT_TRUE(unbalanced.Play());
}

TEST(CostlyFilesHostile, ClipsWhoseEdgesAllCrossAreRefused) {
    for (const int points : {100, 20000}) {
        File clipped;
        clipped.AddSawClip(10).Add(BeginPath).AddPoints(Polygon, points, 100000).Add(EndPath);
        EXPECT_EQ(clipped.Add(SelectClipPath, {RGN_OR}).Play(), points == 100);
    }

    Fields stacked{1, RGN_DIFF, 32, 1, 3000, 0, 0, 0, 0, 0};
    for (int i = 0; i < 3000; ++i)
        stacked.insert(stacked.end(), {i, 0, 5000 + i, 100});
    EXPECT_FALSE(File().Add(ExtSelectClipRgn, stacked).Play());
}

TEST(CostlyFiles, PilesOfClipsEnd) {
    for (const int bars : {20, 1000}) { // each bar crosses half of the others
        File grid;
        for (int i = 0; i < bars; ++i)
            grid.Add(ExcludeClipRect, {32 * i, 0, 32 * i + 16, 1000000})
                .Add(ExcludeClipRect, {0, 32 * i, 1000000, 32 * i + 16});
        EXPECT_EQ(grid.Play(), bars == 20);
    }
}

TEST(CostlyFilesHostile, HugeCurvesPensAndDashesStayWithinBounds) {
    File curves;
    curves.AddPoints(PolyBezier, 30001, 1 << 30);
    gdi::Play(curves.Open(), sceneBox, *CDC(MakePage()).Sink(),
              {.see = [](const gdi::Op& op, const gdi::State&) {
                  for (const gdi::Figure& figure : gdi::Flatten(op.path, {}, 0.1))
                      EXPECT_LT(figure.points.size(), 500000u); // not a thousand for each cubic
                  return true;
              }});

    for (const int style : {PS_SOLID, PS_DOT, PS_USERSTYLE}) {
        const HBITMAP page = MakePage({16, 12});
        File          file;
        file.UsePen(style, 1 << 24, Fields(5000, 1 << 12)).AddPoints(Polyline, 20000, 1000);
        EXPECT_TRUE(file.Play(page));
        EXPECT_EQ(GetInkBox(page), CRect(0, 0, 16, 12));
    }
}

TEST(CostlyFiles, WideningAgainAndAgainEnds) {
    File widened; // each time multiplies the pieces
    widened.UsePen(PS_SOLID, 50).Add(BeginPath).AddPoints(Polyline, 20, 1000).Add(EndPath);
    for (int i = 0; i < 30; ++i)
        widened.Add(WidenPath);
    EXPECT_FALSE(widened.Play());
}

TEST(CostlyFilesHostile, PicturesCostWhatTheirBytesAreWorth) {
    // Run lengths that end at once, under a header of 6000 x 6000 pixels
    const Fields blank{0,       0,  0,  0,  0,    0,    0,       0, 6000, 6000, 80, 44, 124, 4, 0,
                       SRCCOPY, 99, 99, 40, 6000, 6000, 0x80001, 1, 4,    0,    0,  1,  0,   0, 0x100};
    File         pictures;
    EXPECT_TRUE(pictures.Add(StretchDibits, blank).Play());
    EXPECT_FALSE(pictures.Add(StretchDibits, blank).Play());

    const auto  recording = gdi::RecordEmf(sceneFrame);
    const XFORM turned    = T2DLtRotate(4500).GetXForm();
    recording->SetWorldTransform(&turned);
    recording->Stretch({0, 0, 20000, 1}, MakePage({20000, 1}, pixels::Layout::Pal1), {0, 0, 20000, 1});
    EXPECT_LT(gdi::Bits(gdi::FinishEmf(*recording)).size(), 2000000u);
}

TEST(Metafile, AWidenedPathIsItsLineAtAnyScale) {
    File file;
    file.UsePen(PS_JOIN_MITER, 8).Add(SelectObject, {gdi::stockObjectBit | BLACK_BRUSH});
    file.Add(BeginPath).Add(Rectangle, {44, 44, 340, 244}).Add(EndPath).Add(WidenPath).Add(FillPath);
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
    file.Add(ExtTextOutW, {0, 0, 0, 0, GM_COMPATIBLE, 0, 0, 20, 20, 1, 76, 0, 0, 0, 0, 0, 0, 'H'});
    const HBITMAP page = MakePage();
    EXPECT_TRUE(file.Play(page));
    EXPECT_NEAR(GetInkBox(page).Height(), 11, 2);
}
