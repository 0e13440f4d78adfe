/*
 * Checks solid fills, fills that draw nothing or only shade, the carrying of colours from one kind
 * to another, and tweens between two fills. Tweens are reached in two ways: some tests build a
 * CFillTween and draw it, others ask one fill for a tween towards another through MakeTween, which
 * can give back a simple kind. An interpolator tells how far the mix has gone, with the first fill
 * at its start and the second at its end.
 */
#include "src/colour/ColourVisitor.h"
#include "tests/fills/Samples.h"

namespace test {
namespace {

// The arguments are start, place and end, so (0, 1, 4) is a quarter of the way.
const TCInterpolater quarter(0, 1, 4), halfWay(0, 1, 2);

TEST(Solid, BytesInEachMap) {
    const CFillSolid fill(red, {}, 128);
    // The colour is stored at full strength beside its alpha and is not multiplied by it: red
    // stays FF under an alpha of 0x80.
    EXPECT_EQ(At(*Drawn(fill, 3, 3), 2, 2), 0x80FF0000);
    CFillSolid inks(CCMYKColour(MakeKymc(1, 2, 3, 4)));
    inks.SetAlpha(9);
    // The ink map holds four ink bytes per pixel, the first argument of MakeKymc lowest, and the
    // alpha of 9 goes to the plane.
    const auto map = Drawn(inks, 3, 3, 32, Order::Cmyk, true);
    EXPECT_EQ(At(*map, 2, 2), 0x04030201u);
    EXPECT_EQ(At(*map->GetAlpha(), 2, 2), 9u);
    EXPECT_EQ(At(*Drawn(CTransparencyFlat(7), 3, 3), 2, 2), 0x07070707u);
}

TEST(Solid, ItsShadeIsTheTintAndCountsOnce) {
    CFillSolid fill;
    fill.SetShade(50);
    EXPECT_EQ(fill.GetColour()->GetTint(), 50);
    // 0x7F is half of 255, one application of 50. If the shade were applied both as shade and as
    // tint, the bytes would move on from there.
    EXPECT_EQ(At(*Drawn(fill, 1, 1), 0, 0), 0xFF7F7F7F);
}

TEST(None, OnlyShadesWhatIsThere) {
    EXPECT_EQ(At(*Drawn(*CFill::GetNull(), 2, 2), 1, 1), untouchedWord);
    EXPECT_EQ(At(*Drawn(*CTransparency::GetNull(), 2, 2), 1, 1), untouchedWord);
    const auto none = LoseShadeFill(MakePtr<CFillShade>(-100));
    EXPECT_TRUE(none->IsNone());
    // The shade takes the colour bytes to black, but the alpha already in the map stays 0x5A.
    EXPECT_EQ(At(*Drawn(*none, 2, 2), 1, 1), 0x5A000000u);
    // A fill with no shade fill to lose is handed back as the same object, not as a copy.
    EXPECT_EQ(LoseShadeFill(none), none);
}

TEST(Shade, PaintsAsTheNoneFillThatItBecomes) {
    const CFillShade shade(-100);
    const auto       map = MakeMap(2, 2);
    EXPECT_TRUE(shade.Clone()->Preview(map.get()));
    EXPECT_EQ(At(*map, 1, 1), 0x5A000000u);
    EXPECT_EQ(shade.GetType(), Fill::Invalid);
    EXPECT_EQ(shade.GetAlpha(), 255);
}

TEST(SetFrom, CarriesColoursBetweenKinds) {
    CFillSolid solid(red, {}, 99);
    solid.SetBlendMode(Fill::Multiply);
    CFillConical gradient;
    gradient.SetFrom(&solid);
    // The solid colour becomes the first stop and white the last, and both take over its alpha of
    // 99. That leaves enough in the gradient to get an equal solid fill back.
    EXPECT_EQ(gradient.GetColourIntPairs().GetRGBA(0), 99u << 24 | red);
    EXPECT_EQ(gradient.GetColourIntPairs().GetRGBA(1), 99u << 24 | white);

    CFillSolid back;
    back.SetFrom(&gradient);
    EXPECT_TRUE(back == solid);
}

TEST(Visitors, ReachEveryColour) {
    struct Greener : CColourReplaceVisitor {
        int  seen = 0;
        void VisitColour(CColour*) override { ++seen; }
        void Replace(std::unique_ptr<CColour>& colour) override {
            colour = std::make_unique<CRGBColour>(green);
        }
    } visitor;
    CFillThreeColour three;
    CFillSolid       solid;
    // The cast selects the visit that only looks at colours. The tween passes it on to both ends:
    // three corner colours and one solid make 4.
    CFillTween(&halfWay, &three, &solid).Accept(static_cast<CColourVisitor*>(&visitor));
    EXPECT_EQ(visitor.seen, 4);
    for (CFill* fill : std::initializer_list<CFill*>{&three, &solid}) {
        // Passed as its own type, the visitor replaces the colours instead, so each fill then
        // draws pure green.
        fill->Accept(&visitor);
        EXPECT_EQ(At(*Drawn(*fill, 1, 1), 0, 0), 0xFF00FF00);
    }
}

TEST(Tween, MixesBytesTowardsTheFirst) {
    const struct {
        int first, second, share, mixed;
    } cases[] = {{0, 255, 0, 0},       {0, 255, 255, 255},   {0, 255, 128, 128},
                 {200, 100, 128, 150}, {100, 200, 128, 150}, {255, 0, 1, 254}};
    for (const auto [first, second, share, mixed] : cases) {
        const TCInterpolater place(0, share, 255);
        const auto           drawn = [&](short firstAlpha, short secondAlpha) {
            const CFillSolid a(RGB(first, 0, 0), {}, firstAlpha), b(RGB(second, 0, 0), {}, secondAlpha);
            const CFillTween tween(&place, &a, &b);
            // Light and ink maps keep alpha in different places but must agree on it. The last of
            // 300 pixels is read, so the whole length of the row has to be mixed.
            EXPECT_EQ(At(*Drawn(tween, 300, 1, 32, Order::Cmyk, true)->GetAlpha(), 299, 0),
                                At(*Drawn(tween, 300, 1), 299, 0) >> 24);
            return At(*Drawn(tween, 300, 1), 299, 0);
        };
        EXPECT_EQ(drawn(255, 255), 0xFF000000 | mixed << 16);
        // Two equal alphas must come through unchanged (60 is 0x3C) and must not alter how the
        // colours mix. The next line gives the alphas the same numbers as the colours and expects
        // the same result.
        EXPECT_EQ(drawn(60, 60), 0x3C000000u | mixed << 16);
        EXPECT_EQ(drawn(short(first), short(second)) >> 24, DWORD(mixed));
    }
}

// What lies under a clear pixel of a picture never shows. All else mixes whatever its opacity.
TEST(Tween, ClearPixelsLendNoColour) {
    const auto picture = MakePtr<CLtBitmap>(4, 4, 32, Order::Bgr);
    for (int y = 0; y < 4; ++y)
        for (int x = 0; x < 4; ++x)
            std::memcpy(picture->GetView().Row(y) + 4 * x, x < 2 ? "\0\xFF\0\0" : "\0\xFF\0\x55", 4);
    picture->SetTransparent(true);
    const auto       green = MakePictureFill(picture, {0, 0, 4, 4});
    const CFillSolid plain(RGB(255, 0, 0)), faint(RGB(0, 255, 0), {}, 0x55);
    const auto       inks = [](const CFill& fill, int x) {
        const auto map = Drawn(fill, 4, 4, 32, Order::Cmyk, true);
        return std::pair(At(*map, x, 1), At(*map->GetAlpha(), x, 1));
    };
    const DWORD redInks = inks(plain, 0).first;
    // Both directions are tried, as the clear pixel may be on either side. The colour must then be
    // wholly that of the plain fill, while alpha still lands halfway between 0 and 255.
    for (const auto& fill : {green->MakeTween(&plain, &halfWay), plain.MakeTween(green.get(), &halfWay)}) {
        EXPECT_EQ(At(*Drawn(*fill, 4, 4), 1, 1) & 0xFFFFFF, 0xFF0000u);
        EXPECT_NEAR(At(*Drawn(*fill, 4, 4), 1, 1) >> 24, 127, 1);
        EXPECT_EQ(inks(*fill, 1).first, redInks);
    }
    const CFillConical level;
    const auto         gradient = level.Clone();
    gradient->SetFrom(&faint);
    // Green must come out at half of 255 despite the low opacity. Weighting by alpha would give
    // 255 * 85 / (85 + 255), about 64. The gradient runs from green to white, so its green channel
    // is 255 everywhere.
    for (const CFill* third : std::initializer_list<const CFill*>{green.get(), &faint, gradient.get()})
        EXPECT_NEAR(At(*Drawn(*third->MakeTween(&plain, &halfWay), 4, 4), 3, 1) >> 8 & 255, 127, 1);
}

TEST(Tween, AFillThatDrawsNothingCountsAtItsOwnEndOnly) {
    const CFillSolid     plain(RGB(255, 0, 0));
    const TCInterpolater start(0, 0, 255), end(0, 255, 255);
    const auto           drawn = [](const CFill& from, const CFill& to, const TCInterpolater& place) {
        return At(*Drawn(CFillTween(&place, &from, &to), 1, 1), 0, 0);
    };
    const CFill& nothing = *CFill::GetNull();
    // Up to the halfway point the colour is purely that of the fill that draws; the mask leaves
    // out alpha, which may fade. Only at the far end does the map look as the empty fill leaves
    // it.
    for (const TCInterpolater& place : {start, halfWay})
        EXPECT_EQ(drawn(plain, nothing, place) & 0xFFFFFF, 0xFF0000u);
    for (const TCInterpolater& place : {halfWay, end})
        EXPECT_EQ(drawn(nothing, plain, place) & 0xFFFFFF, 0xFF0000u);
    EXPECT_EQ(drawn(plain, nothing, end), At(*Drawn(nothing, 1, 1), 0, 0));
    EXPECT_EQ(drawn(nothing, plain, start), At(*Drawn(nothing, 1, 1), 0, 0));
}

TEST(Tween, SimpleKindsMeetWhereTheInterpolaterSays) {
    const CFillSolid dark(RGB(0, 0, 0)), light(RGB(200, 200, 200));
    const auto       level = [](const CPtr<CFill>& fill) { return BYTE(At(*Drawn(*fill, 1, 1), 0, 0)); };
    EXPECT_EQ(level(dark.MakeTween(&light, &quarter)), 50);
    // In a tween made this way the none fill counts as level 255: a quarter from black gives 64,
    // and a quarter towards black gives 191. This differs from the CFillTween above, where it
    // lends no colour.
    EXPECT_NEAR(level(dark.MakeTween(CFill::GetNull(), &quarter)), 64, 1);
    EXPECT_NEAR(level(CFill::GetNull()->MakeTween(&dark, &quarter)), 191, 1);

    const CFillLinear gradient; // black at the origin
    // The gradient keeps its kind on whichever side it stands, and its black at the origin mixes
    // as a solid would: 200 / 4 = 50 one way, 200 - 50 = 150 the other.
    EXPECT_EQ(level(gradient.MakeTween(&light, &quarter)), 50);
    EXPECT_EQ(level(light.MakeTween(&gradient, &quarter)), 150);
    EXPECT_EQ(NameOf(*light.MakeTween(&gradient, &quarter)), "CFillLinear");

    const CTransparencyFlat clear(0);
    const auto              flat = CTransparency::GetNull()->MakeTween(&clear, &quarter);
    EXPECT_EQ(NameOf(*flat), "CTransparencyFlat");
    EXPECT_NEAR(level(flat), 191, 1);
}

TEST(Tween, EveryKindReachesOneColourAtItsEnd) {
    const TCInterpolater    start(0, 0, 1), end(0, 1, 1);
    const CFillSolid        solid(RGB(10, 200, 90));
    const CTransparencyFlat flat(70);
    for (const auto& fill : MakeEveryKind()) {
        SCOPED_TRACE(NameOf(*fill));
        T2DArrayPoint whole; // a square's tween moves in whole units
        fill->GetControls(&whole);
        fill->SetControls(whole);

        const CFill& plain = fill->IsTransparency() ? flat : solid;
        const int    bits  = fill->IsTransparency() ? 8 : 32;
        // Both references are drawn after the controls were rounded, so they show the fill that
        // the tweens start from.
        const auto   own = BytesOf(*Drawn(*fill, 40, 40, bits)), even = BytesOf(*Drawn(plain, 40, 40, bits));
        const auto   shows = [&](const CPtr<CFill>& tween, const std::vector<BYTE>& wanted) {
            // One step of difference per byte is allowed for rounding; the lengths must match
            // exactly.
            return std::ranges::equal(BytesOf(*Drawn(*tween, 40, 40, bits)), wanted,
                                        [](int a, int b) { return std::abs(a - b) <= 1; });
        };
        EXPECT_TRUE(shows(fill->MakeTween(&plain, &start), own));
        EXPECT_TRUE(shows(fill->MakeTween(&plain, &end), even));
        EXPECT_TRUE(shows(plain.MakeTween(fill.get(), &start), even));
    }
}

TEST(Tween, CornerFillsOfOneKind) {
    CFillThreeColour from, to;
    to.SetControls({100, 1000}, {-1100, 1000}, {100, 200}); // its first axis points the other way
    to.SetTiled(true);
    const auto three = boost::static_pointer_cast<CFillThreeColour>(from.MakeTween(&to, &halfWay));
    EXPECT_TRUE(three->IsTiled());
    EXPECT_EQ(three->GetCentre().Round(), CPoint(50, 1000));
    // Averaging the points would give about -50 and nearly flatten the shape. Instead the length
    // is averaged and the direction of the second fill is kept: 1000 and 1200 give 1100, and 50 -
    // 1100 = -1050.
    EXPECT_EQ(three->GetHorizontal().Round(), CPoint(-1050, 1000));

    CFillFourColour four, other;
    other.SetDefaultControls({0, 0, 9, 9});
    other.ReSetColourIntPairs(MakeStops({{white, 0}, {white, 3333}, {white, 6666}, {white, 10000}}));
    const auto between = boost::static_pointer_cast<CFillFourColour>(four.MakeTween(&other, &halfWay));
    EXPECT_EQ(between->GetTopRight().Round(), CPoint(505, 0));
    // Green and blue go halfway from 0 to 255, and 127.5 rounds up to 128.
    EXPECT_EQ(between->GetFirstColour()->GetRGB(), RGB(255, 128, 128));
}

TEST(Tween, ShapesDoNotFoldThroughTheirCentre) {
    // A half turn about (500, 500) sends each point to the opposite side, so averaging point by
    // point would drop them all onto that centre. The tween is expected to have the turned layout
    // instead.
    const T2DLtGeneral halfTurn = T2DLtTranslate(-500, -500) + T2DLtScale(-1) + T2DLtTranslate(500, 500);
    for (const CPtr<CFill>& fill :
         std::initializer_list<CPtr<CFill>>{MakePtr<CFillLinear>(), MakePtr<CFillEllipse>(),
                                            MakePtr<CFillSquare>(), MakePtr<CFillFractal>()}) {
        const auto turned = fill->Clone();
        turned->Transform(halfTurn);
        T2DArrayPoint expected, got;
        turned->GetControls(&expected);
        fill->MakeTween(turned.get(), &halfWay)->GetControls(&got);
        EXPECT_TRUE(got == expected) << NameOf(*fill);
    }

    CFillConical from, to;
    // The arms have lengths of 141.4 and 424.3, with a mean of 283. They point down left and up
    // left, so the direction between them is straight left, giving (10 - 283, 0).
    from.SetControls({0, 0}, {-100, 100});
    to.SetControls({20, 0}, {-280, -300});
    T2DArrayPoint got;
    from.MakeTween(&to, &halfWay)->GetControls(&got);
    EXPECT_TRUE(got[0] == CPoint(10, 0) && got[1] == CPoint(10 - 283, 0));
}

TEST(TweenHostile, AnIncompleteOneDrawsNothing) {
    const CFillSolid solid;
    // The loop takes copies, since elements of an initializer list are constant and the setters
    // below change the tween. They must cope with the absent ends or interpolator, and a clone
    // must still match in hash and equality.
    for (CFillTween tween :
         {CFillTween(), CFillTween(&halfWay, &solid, nullptr), CFillTween(nullptr, &solid, &solid)}) {
        const auto map = MakeMap(2, 2);
        EXPECT_FALSE(tween.Draw(map.get(), {}, nullptr));
        EXPECT_EQ(At(*map, 0, 0), untouchedWord);
        tween.SetShade(5);
        tween.Transform(T2DLtScale(2));
        tween.SetFrom(&tween);
        EXPECT_EQ(tween.Clone()->GetHash(), tween.GetHash());
        EXPECT_TRUE(*tween.Clone() == tween);
    }
}

} // namespace
} // namespace test
