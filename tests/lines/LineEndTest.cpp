/*
 * Checks the shapes at the ends of lines: where they lie against the path, how they fill and meet
 * the line, and how their types map to older resource numbers. Geometry comes from a Recorder,
 * which notes what a style generates, and pixels from a Canvas, which rasterizes it. The last two
 * tests go wider: one draws shared styles from several threads, the other lays out styles, joins
 * and caps on a sheet.
 */
#include "tests/lines/LineTools.h"

#include <thread>

namespace test {
namespace {

TEST(LineEnds, LieBeyondThePathOrWithinIt) {
    CLineStyleSolid style(10);
    style.SetLineEnd(CLineStyle::Mask_StartLineEnd | CLineStyle::Mask_FinishLineEnd,
                     LineEnd::TriangularArrowFilled);
    // The doubled first point makes a segment of zero length, which must not decide the direction
    // of the start arrow.
    const Points path = {{0, 0}, {0, 0}, {20, 0}, {200, 0}, {200, 200}};

    const Recorder external(style, path);
    ASSERT_EQ(external.calls, "OOSCF");
    // At width 10 the head reaches 50 beyond the path and 25 to each side. It also laps 3 units
    // over the line, so the two share no bare edge.
    EXPECT_EQ(external.outlines[0].GetBBox(), CRect(-50, -25, 3, 25));
    EXPECT_EQ(external.outlines[1].GetBBox(), CRect(175, 197, 225, 250));
    EXPECT_EQ(Recorder(style, path, true).calls, "SCF");

    style.SetIsInternalEnds(true);
    style.SetEndScale(200);
    const Recorder internal(style, path);
    ASSERT_EQ(internal.calls, "OOSCF");
    // Scale 200 doubles the head to 100 by 100. Turned inward it covers the path from 0, and the
    // line starts at 100, so the path point at 20 vanishes.
    EXPECT_EQ(internal.outlines[0].GetBBox(), CRect(0, -50, 106, 50));
    EXPECT_EQ(internal.outlines[1].GetBBox(), CRect(150, 94, 250, 200));
    EXPECT_EQ(internal.inner, (Points{{100, 5}, {195, 5}, {195, 100}}));

    // Two heads of 100 need 200 units but the path has 150, so both are dropped and the line keeps
    // its full length.
    const Recorder tooShort(style, {{0, 0}, {150, 0}});
    EXPECT_EQ(tooShort.calls, "SCF");
    EXPECT_EQ(tooShort.inner, (Points{{0, 5}, {150, 5}}));
}

TEST(LineEnds, EveryShapeMeetsTheLineAndFillsAlikeByBothRules) {
    Canvas sheet(1080, 700);
    for (int value = 1; value <= LineEnd::halfArrow; ++value) {
        if (value >= LineEnd::typeCount && value != LineEnd::halfArrow)
            continue;
        CLineStyleSolid style(14000);
        style.SetFinishLineEnd(LineEnd::Type(value));
        // Six columns and seven rows give 42 cells, and higher values share the last. Value 8
        // gives cell 7, in column 1 of row 1, where the line ends at (230'000, 152'000).
        const int    cell = std::min(value - 1, 41);
        const CPoint at(cell % 6 * 180'000 + 50'000, cell / 6 * 100'000 + 52'000);
        sheet.Draw(style, {{at.x - 40'000, at.y}, at});

        Canvas evenOdd(180, 120), winding(180, 120);
        winding.fillMode = 2;
        evenOdd.Draw(style, {{0, 60'000}, {40'000, 60'000}});
        winding.Draw(style, {{0, 60'000}, {40'000, 60'000}});
        EXPECT_NEAR(evenOdd.GetInkedArea(), winding.GetInkedArea(), 2) << value;
        // The line alone inks 40 * 14 = 560 pixels; the end must add more than four squares of the
        // line's width, for 1344 in total.
        EXPECT_GT(evenOdd.GetInkedArea(), (40 + 4 * 14) * 14) << value;
        EXPECT_GT(evenOdd.At(40, 55) + evenOdd.At(40, 64), 400) << value; // no gap at the line's corners
    }
    sheet.Show("line-ends");
}

TEST(LineEnds, LeaveNoSeamWhereTheLineStopsWithinAPixel) {
    for (int value = 1; value < LineEnd::typeCount; ++value) {
        CLineStyleSolid style(4000);
        style.SetFinishLineEnd(LineEnd::Type(value));
        Canvas canvas(80, 40);
        // The line stops halfway through pixel 30. Two half covers laid one after the other would
        // leave about 190 of 255, so the end has to lap over the line to reach 250.
        canvas.Draw(style, {{0, 20'000}, {30'500, 20'000}});
        EXPECT_GE(canvas.At(30, 20), 250) << value;
    }
}

TEST(LineEnds, OldNumbersLeadBackToTheirTypes) {
    for (int value = 0; value < LineEnd::typeCount; ++value)
        EXPECT_EQ(LineEndResourceToType(LineEndTypeToResource(LineEnd::Type(value))), value);
    EXPECT_EQ(LineEndTypeToResource(LineEnd::Diamond), 2004);
    EXPECT_EQ(LineEndResourceToType(2059), LineEnd::None);
    EXPECT_TRUE(CLineEndFactory::Instance().GetMetaFileLineEnd(LineEnd::Type(-1))->GetOutline().IsEmpty());
}

TEST(LineThreads, ShareStylesAndLineEnds) {
    const auto styles = MakeEveryKind();
    for (const auto& style : styles)
        style->SetFinishLineEnd(LineEnd::Scissors);

    std::vector<std::vector<BYTE>> pictures(4);
    {
        // The threads join when this block ends, so the pictures are complete before they are
        // compared.
        std::vector<std::jthread> threads;
        for (auto& picture : pictures)
            threads.emplace_back([&] {
                Canvas canvas(200, 100);
                for (const auto& style : styles)
                    canvas.Draw(*style, {{5000, 5000}, {130'000, 60'000}});
                picture = canvas.ink;
            });
    }
    EXPECT_THAT(pictures, testing::Each(pictures[0]));
}

// For the eye; checked is only that each line shows and stays within its box.
TEST(Gallery, EveryKindWithEveryJoinAndCap) {
    const auto styles = MakeEveryKind();
    Canvas     sheet(1320, 150 * int(styles.size()));
    for (size_t row = 0; row < styles.size(); ++row) {
        CLineStyle& style = *styles[row];
        for (int column = 0; column < 6; ++column) {
            style.SetJoinStyle(CLineStyle::JoinStyle(column % 3));
            style.SetLineCap(CLineStyle::LineCap(column % 3));
            style.SetFinishLineEnd(column == 2 ? LineEnd::CurvedFilledArrow : LineEnd::None);
            // Row 5 is the CAD style, by the order in which MakeEveryKind returns its kinds.
            style.SetWidth(row == 5 ? 3000 : column == 2 ? 7000 : 12000);

            Points path = {
                {20'000, 120'000}, {50'000, 35'000}, {90'000, 120'000}, {130'000, 50'000}, {170'000, 60'000}};
            if (column >= 3) {
                const int    steps  = column == 3 ? 5 : 240;
                const double petals = column == 5 ? 0.35 : 0;
                path.clear();
                for (int i = 0; i <= steps; ++i) {
                    // The remainder brings the last point back to exactly the first, so these
                    // closed paths repeat their start.
                    const double angle  = 2 * M_PI * (i % steps) / steps;
                    const double radius = 60'000 * (1 - petals + petals * std::cos(4 * angle));
                    path.push_back(
                        T2DDblPoint(110'000 + radius * std::sin(angle), 75'000 - radius * std::cos(angle))
                            .Round());
                }
            }

            Canvas cell(220, 150);
            cell.Draw(style, path, column >= 3);
            EXPECT_GT(cell.GetInkedArea(), 200);
            CRect     box   = style.GetBBox(path.data(), int(path.size()), column >= 3);
            const int slack = style.IsMultiStyleNone() ? 1500 : 9000; // it leaves out the thin lines' miters
            box.InflateRect(slack, slack);
            for (int y = 0; y < 150; ++y)
                for (int x = 0; x < 220; ++x) {
                    ASSERT_TRUE(!cell.At(x, y) || box.PtInRect(CPoint(x * 1000 + 500, y * 1000 + 500)))
                        << row << ' ' << column;
                    sheet.ink[(row * 150 + y) * 1320 + column * 220 + x] = cell.At(x, y);
                }
        }
    }
    sheet.Show("line-styles");
}

} // namespace
} // namespace test
