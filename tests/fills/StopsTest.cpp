/*
 * Checks gradient colour stops and what is made from them: ordered lists, tables and palettes of a
 * given length, and lookups that answer for a position from 0 to 1. Stop values count
 * ten-thousandths of the way, so 5000 is the position 0.5. A test builds a list, passes it to a
 * table function or asks it for a lookup, and compares the answers with worked numbers. Tables and
 * lookups are also held against each other on random lists.
 */
#include "src/fills/gradients/GradientFill.h"
#include "src/fills/gradients/GradientTables.h"
#include "tests/fills/Samples.h"

#include <cmath>
#include <random>

namespace test {
namespace {

using Listed = std::vector<std::pair<COLORREF, int>>;

Listed List(const ColourIntPairs& stops) {
    Listed listed;
    for (const CColourIntPair& stop : stops)
        listed.emplace_back(stop.GetColour()->GetRGB(), stop.GetValue());
    return listed;
}

TEST(Stops, AreKeptInOrder) {
    ColourIntPairs stops = MakeStops({{blue, 10000}, {red, 0}, {green, 2500}});
    EXPECT_EQ(stops.Add({CRGBColour(white), 2500}), 2);
    const CRGBColour wanted(white);
    EXPECT_EQ(stops.Find(2500, &wanted), 2);
    EXPECT_EQ(stops.Find(0, &wanted), -1);
    // Green leaves 2500 for 9000 and is sorted in again behind white. Reversing turns a value v
    // into 10000 - v, which puts blue first at 0, and blue is then deleted.
    stops.Move(1, 9000);
    stops.Reverse();
    stops.Delete(0);
    EXPECT_EQ(List(stops), (Listed{{green, 1000}, {white, 7500}, {red, 10000}}));
}

TEST(Stops, BlackToWhiteGivesEveryLevelOnce) {
    const ColourIntPairs stops   = MakeStops({{0, 0}, {white, 10000}});
    const auto           colours = CreateGradientColourTable(stops, 256, true);
    const auto           levels  = CreateGradientByteTable(stops, 256);
    for (DWORD i = 0; i < 256; ++i) {
        ASSERT_EQ(colours.at(i), 0xFF000000 | i * 0x010101);
        ASSERT_EQ(levels.at(i), i);
    }
    EXPECT_EQ(CreateGradientPaletteRGBA(stops, 256)[128], 0xFF7F7F7F);
    // Fixed values carry seven bits of fraction: 127.5 x 128 = 16320.
    EXPECT_EQ(stops.GetRGBGradientFill(false)->GetSingleValueFixed(0.5), 16320);
    EXPECT_EQ(stops.GetGreyLevels(), 255);
}

TEST(Stops, TablesHoldWhatTheLookupAnswers) {
    std::mt19937 random(1);
    for (int round = 0; round < 400; ++round) {
        ColourIntPairs stops;
        for (int i = 0; i <= round % 6; ++i) {
            // Odd rounds spread the values from -500 to 10499, beyond both ends. Even rounds draw
            // from six multiples of 2000, so several stops often share a value.
            CColourIntPair stop(CRGBColour(random() & 0xFFFFFF, {}, 0, short(random() % 256)),
                                round % 2 ? int(random() % 11000) - 500 : int(random() % 6) * 2000);
            if (random() % 5 == 0)
                stop.SetBezier({0.1, 0.6}, {0.7, 0.9});
            stops.Add(stop);
        }
        // At least 2 entries, as the positions below divide by n - 1.
        const int  n      = round % 4 ? 256 : 2 + int(random() % 1200);
        const auto table  = CreateGradientColourTable(stops, n, false);
        const auto lookup = stops.GetRGBGradientFill(true);
        for (int i = 0; i < n; ++i)
            ASSERT_EQ(table[i], lookup->GetQuadValueDword(double(i) / (n - 1))) << round << ", entry " << i;
    }
}

TEST(Stops, TheLastColourStandsAtTheEndButInPalettes) {
    const ColourIntPairs stops = MakeStops({{0, 2000}, {RGB(200, 0, 0), 8000}});
    // The table stretches the last segment to its last entry, although the stop lies at 8000: from
    // entry 1 to entry 5 red climbs by 200 / 4 = 50.
    EXPECT_EQ(CreateGradientByteTable(stops, 6), (std::vector<BYTE>{0, 0, 50, 100, 150, 200}));

    std::vector<BYTE> reds;
    std::ranges::transform(CreateGradientPaletteRGBA(stops, 6), std::back_inserter(reds), RedOf);
    // The palette keeps the stop at 8000. Entry 2 lies at 4000, a third of the way from 2000, and
    // 200 / 3 is cut to 66; entries 4 and 5 both have the full 200.
    EXPECT_EQ(reds, (std::vector<BYTE>{0, 0, 66, 133, 200, 200}));
}

TEST(StopsHostile, TablesOfFewStopsOrEntries) {
    EXPECT_TRUE(CreateGradientColourTable({}, 256, false).empty());
    EXPECT_TRUE(CreateGradientPaletteKYMC({}, 256).empty());
    const ColourIntPairs two = MakeStops({{red, 0}, {blue, 10000}});
    EXPECT_TRUE(CreateGradientAlphaTable(two, -3).empty());
    EXPECT_EQ(CreateGradientColourTable(two, 1, false), std::vector<DWORD>{0xFF000000 | red});
    EXPECT_EQ(CreateGradientPaletteRGBA(two, 1), std::vector<DWORD>{0xFF000000 | red});
    EXPECT_EQ(CreateGradientPaletteRGBA(MakeStops({{green, 300}}), 3),
              std::vector<DWORD>(3, 0xFF000000 | green));
    // An empty list still hands out a lookup, and that answers 0, whereas MakeColourForValue has
    // no colour to give.
    EXPECT_EQ(ColourIntPairs().GetRGBGradientFill(true)->GetQuadValueDword(0.5), 0u);
    EXPECT_FALSE(ColourIntPairs().MakeColourForValue(5));
}

TEST(Stops, ABezierShapesItsSegment) {
    ColourIntPairs stops = MakeStops({{0, 0}, {white, 5000}, {0, 10000}});
    stops[0].SetBezier({0.6, 0.1}, {0.9, 0.4});
    const auto gradient = stops.GetRGBGradientFill(false);
    for (double s = 0.1; s < 1; s += 0.2) {
        // One coordinate of a cubic curve from 0 to 1 with the control values a and b. For s = 0.5
        // it gives x = 0.6875 and y = 0.3125; the segment fills half the gradient, so the lookup
        // is asked at 0.34375 and should answer about 80.
        const auto cubic = [s](double a, double b) {
            return 3 * (1 - s) * s * ((1 - s) * a + s * b) + s * s * s;
        };
        EXPECT_NEAR(gradient->GetSingleValueByte(cubic(0.6, 0.9) / 2), 255 * cubic(0.1, 0.4), 1.5);
    }
    EXPECT_NEAR(gradient->GetSingleValueByte(0.75), 127.5, 0.5);
    EXPECT_NEAR(gradient->Clone()->GetSingleValueByte(0.25), 127.5, 0.5); // copies are straight

    Kernel::CSpline near;
    // GetSpline answers false and yet fills the spline, whose seven knots follow the curve within
    // one level.
    EXPECT_FALSE(stops[0].GetSpline(near));
    EXPECT_EQ(near.GetKnotCount(), 7u);
    stops[0].SetSpline(near);
    EXPECT_NEAR(stops.GetRGBGradientFill(false)->GetSingleValueByte(0.25), gradient->GetSingleValueByte(0.25),
                1);

    // In the middle of the segment this curve reaches 3.875 times white, so the level has to be
    // held at 255.
    stops[0].SetBezier({0.1, 5}, {0.9, 5});
    EXPECT_EQ(stops.GetRGBGradientFill(false)->GetSingleValueByte(0.25), 255); // no overshoot
}

TEST(Stops, AColourBetweenKeepsTheKindOfItsNeighbours) {
    const auto between = [](const CColour& from, const CColour& to) {
        ColourIntPairs stops;
        stops.Add({from, 0});
        stops.Add({to, 10000});
        stops[1].SetAlpha(0);
        const auto colour = stops.MakeColourForValue(5000);
        // Halfway from opaque to alpha 0, 127.5 is cut to 127. The alpha is then made opaque again
        // to compare the colours alone.
        EXPECT_EQ(colour->GetAlpha(), 127);
        colour->SetAlpha(255);
        return colour->Clone();
    };
    EXPECT_TRUE(*between(CMonoColour(0), CMonoColour(200)) == CMonoColour(100));
    EXPECT_TRUE(*between(CCMYKColour(0x20400000), CCMYKColour(0x00000080)) == CCMYKColour(0x10200040));
    EXPECT_TRUE(*between(CMonoColour(0), CRGBColour(0x204060)) == CRGBColour(0x102030));
}

TEST(Stops, TweensOfUnequalListsHaveEveryPosition) {
    const TCInterpolater halfWay(0, 1, 2);
    ColourIntPairs       tween;
    tween.SetTween(MakeStops({{0, 0}, {200, 10000}}), MakeStops({{20, 0}, {0, 5000}, {100, 10000}}),
                   &halfWay);
    // The shorter list is asked for its colour at 5000, which is 100, and halfway to 0 that makes
    // 50.
    EXPECT_EQ(List(tween), (Listed{{10, 0}, {50, 5000}, {150, 10000}}));
    tween.SetTween(MakeStops({{0, 0}, {200, 4000}}), MakeStops({{20, 2000}, {100, 10000}}), &halfWay);
    // With equal counts the stops pair up by index, and their values move too: 0 and 2000 meet at
    // 1000, 4000 and 10000 at 7000.
    EXPECT_EQ(List(tween), (Listed{{10, 1000}, {150, 7000}}));
}

TEST(Stops, CornerFillsFitAListToTheirCorners) {
    const auto fitted = [](CFillGradient&& fill, const ColourIntPairs& stops) {
        fill.ReSetColourIntPairs(stops);
        return List(fill.GetColourIntPairs());
    };
    const ColourIntPairs two   = MakeStops({{1, 0}, {2, 10000}}),
                         three = MakeStops({{1, 0}, {2, 5000}, {3, 10000}});
    const ColourIntPairs five  = MakeStops({{1, 0}, {2, 10}, {3, 20}, {4, 30}, {5, 10000}});
    EXPECT_EQ(fitted(CFillThreeColour(), two), (Listed{{1, 0}, {2, 5000}, {2, 10000}}));
    // The middle corner takes 4, which the list has around 5000, and not the third stop, which
    // lies at 20.
    EXPECT_EQ(fitted(CFillThreeColour(), five), (Listed{{1, 0}, {4, 5000}, {5, 10000}}));
    EXPECT_EQ(fitted(CFillFourColour(), two), (Listed{{1, 0}, {1, 3333}, {2, 6666}, {2, 10000}}));
    EXPECT_EQ(fitted(CFillFourColour(), three), (Listed{{1, 0}, {2, 3333}, {2, 6666}, {3, 10000}}));
    EXPECT_EQ(fitted(CFillFourColour(), MakeStops({{1, 0}})).size(), 4u);
    EXPECT_EQ(fitted(CFillThreeColour(), {}).size(), 3u);
}

TEST(Stops, LookupsWithTransparencyTakeColourAndAlphaApart) {
    using Mixed                  = CGradientFillWithTransparencyMixed;
    const ColourIntPairs colours = MakeStops({{0, 0}, {0x204060, 10000}}),
                         greys   = MakeStops({{0xC8C8C8, 0}, {0, 10000}});
    // At 0.5 this lookup answers 0x40010203, half of the value given here. The mixed fills take
    // the alpha or the colour from it and the other part from the stops, where the grey 0xC8
    // becomes the alpha 0x64 halfway.
    const auto other = MakePtr<CGradientFill>(std::make_unique<CGradientColPos>(0, 0), 0x80020406);
    EXPECT_EQ(CGradientFillWithTransparency(colours, greys).GetQuadValueDword(0.5), 0x64102030u);
    EXPECT_EQ(Mixed(colours, other, Mixed::ColourFromStops).GetQuadValueDword(0.5), 0x40102030u);
    EXPECT_EQ(Mixed(greys, other, Mixed::AlphaFromStops).GetQuadValueDword(0.5), 0x64010203u);
}

} // namespace
} // namespace test
