/*
 * Pins down the arithmetic and identity of the colour classes without any profiles: tints, channel
 * words, names, equality, blends, shades, and the mapper and picked-colour stack built on them.
 * Most tests construct colours and compare their words, where RGB has red in the lowest byte and
 * KYMC has black there. References and tweens are tested for following the colour they point to,
 * so the order in which a palette entry is changed and read matters. Many expected values depend
 * on truncation, and a change of rounding shows up here first.
 */
#include "src/devices/PickedColour.h"
#include "tests/colour/Samples.h"

#include <gmock/gmock.h>

using namespace TovixGDI;
using test::At;
using test::PaletteColour;

namespace {

constexpr DWORD red = 0x0000FF, blue = 0xFF0000;

TEST(Colour, Tints) {
    EXPECT_EQ(CColour::GetTintedRGB(0x12406480, 0), 0x12406480u);
    // The step towards white or black is truncated, not the result. For 64 the step is 191 * 50 /
    // 100 = 95, giving 159; for 65 at -50 it is 32, leaving 33. A tint of 0 returns the word with
    // its top byte, while 100 clears that byte.
    EXPECT_EQ(CColour::GetTintedRGB(RGB(64, 100, 255), 50), RGB(159, 177, 255));
    EXPECT_EQ(CColour::GetTintedRGB(RGB(65, 100, 0), -50), RGB(33, 50, 0));
    EXPECT_EQ(CColour::GetTintedRGB(0x12406480, 100), 0xFFFFFFu);
    EXPECT_EQ(CColour::GetTintedKYMC(0x10203040, 100), 0u);
    EXPECT_EQ(CColour::GetTintedKYMC(0x10203040, -100), 0xFFFFFFFFu);

    // The second tint covers its percentage of the way left from the first to +100 or -100. From
    // 50, going 50% up adds 25 and gives 75; going 50% down covers 75 of the 150 steps to -100 and
    // gives -25.
    for (const auto [first, onTop, both] :
         {std::array<short, 3>{50, 50, 75}, {50, -50, -25}, {-50, 50, 25}, {13, 100, 100}, {13, -100, -100}})
        EXPECT_EQ(CColour::CombineTints(first, onTop), both);
}

TEST(Colour, WordsAndNamesOfEveryKind) {
    CRegistrationColour halfRegistration;
    halfRegistration.SetTint(50);
    const CRGBColour darkRed(red, u"Red", -50);

    // The reference members keep their temporaries alive only because the array is initialised
    // with braces. In the palette row the tints act one after the other: darkRed's 255 falls to
    // 128 at -50, then rises by 63 to 191. A tween with an ink colour at one end is blended in
    // inks, so a fifth of the way from no ink to black is K=51.
    const struct {
        const CColour& colour;
        DWORD          rgb, kymc;
        CString        name;
    } cases[] = {
        {CRGBColour(red), red, MakeKymc(0, 255, 179, 0), u"R=255 G=0 B=0"},
        {CRGBColour(0), 0, 255, u"R=0 G=0 B=0"}, // black ink alone, at full strength
        {CRGBColour(0x808080), 0x808080, 127, u"R=128 G=128 B=128"},
        {CRGBColour(0, u"Black", 20), 0x333333, 204, u"Black tint +20%"},
        {CMonoColour(100, 50), 0xB1B1B1, 78, u"Mono(100) tint +50%"},
        {CMonoColour(CRGBColour(red)), 0x4D4D4D, 178, u"Mono(77)"},
        {CCMYKColour(MakeKymc(128, 1, 2, 0)), RGB(127, 254, 253), MakeKymc(128, 1, 2, 0),
         u"C=50 M=0 Y=1 K=0"},
        {CCMYKColour(), 0xFFFFFF, 0, u"C=0 M=0 Y=0 K=0"},
        {halfRegistration, 0, 0x80808080, u"Registration tint +50%"},
        {CHSLColour(240, 1, 0.5), blue, MakeKymc(255, 128, 0, 0), u"H=240 S=100 L=50"},
        {CPantoneColour(test::Swatch(u"Process 1", true)), RGB(200, 30, 60), MakeKymc(25, 0, 100, 0),
         u"Process 1"},
        {PaletteColour(&darkRed, 50), RGB(191, 127, 127), CRGBColour(RGB(191, 127, 127)).GetKYMC(),
         u"Red tint +50%"},
        {PaletteColour(nullptr), 0, 255, u""},
        {CTweenColour(At(0.2), CRGBColour(red), CRGBColour(blue)), RGB(204, 0, 51),
         CRGBColour(RGB(204, 0, 51)).GetKYMC(), u"Blend(204,0,51)"},
        {CTweenColour(At(0.2), CCMYKColour(), CRGBColour(0)), 0xCCCCCC, 51, u"Blend(0,0,0,51)"},
        {CTweenColour(), 0, 255, u"Blend(0,0,0)"},
    };
    for (const auto& [colour, rgb, kymc, name] : cases) {
        SCOPED_TRACE(testing::PrintToString(name));
        EXPECT_EQ(colour.Get(ColOrder::RGB), rgb);
        EXPECT_EQ(colour.Get(ColOrder::KYMC), kymc);
        EXPECT_EQ(colour.GetNameWithTint(), name);
        EXPECT_TRUE(*colour.Clone() == colour);
        EXPECT_EQ(colour.CloneGDI()->GetRGB(), rgb);
        EXPECT_TRUE(colour.CloneGDI()->IsGDIColour());
        // Compares each pair, because colours of different kinds must differ even when their words
        // agree. CRGBColour(0), the palette colour without a target and the empty tween all give
        // RGB 0 and black 255.
        for (const auto& other : cases)
            EXPECT_EQ(colour == other.colour, &colour == &other.colour);
    }
    EXPECT_EQ(CRGBColour(0x123456).Get(ColOrder::BGR), 0x563412u);
    // An order outside the known ones is answered with the inks reversed, cyan lowest.
    EXPECT_EQ(CCMYKColour(0x12345678).Get(ColOrder::Ord(-7)), 0x78563412u);
    // The intensity leaves out the tint: the shown grey is 100 + 77 = 177, but 100 is returned.
    EXPECT_EQ(CMonoColour(100, 50).GetIntensity(), 100);
    EXPECT_EQ(CRGBColour(red).GetIntensity(), 76);
}

TEST(Colour, CopiesAndNames) {
    CRGBColour colour(red, u"Red", 10, 99);
    colour.SetDeviceCol();
    colour.SetSchemeIndex(3);
    // Copy construction drops the device flag but keeps the scheme index, whereas assignment
    // leaves the target's index at -1. Equality does not look at the index, so the assigned colour
    // still counts as equal.
    EXPECT_FALSE(CRGBColour(colour).IsDeviceCol());
    EXPECT_EQ(CRGBColour(colour).GetSchemeIndex(), 3);

    CRGBColour assigned;
    assigned = colour;
    EXPECT_TRUE(assigned == colour);
    EXPECT_EQ(assigned.GetSchemeIndex(), -1);

    // This is the text an unnamed red gets anyway, so it counts as having no real name. That is
    // enough to make == fail, while EqualColour ignores names.
    colour.SetName(u"R=255 G=0 B=0");
    EXPECT_EQ(colour.GetRealName(), u"");
    EXPECT_FALSE(assigned == colour);
    EXPECT_TRUE(assigned.EqualColour(&colour));
}

TEST(HSLColour, ConvertsBothWaysByTruncating) {
    // Going to HSL and back may lose a level per channel, since the way back truncates: 10 becomes
    // 9 and 30 becomes 29.
    EXPECT_EQ(CHSLColour(RGB(10, 200, 30)).GetRGB(), RGB(9, 200, 29));
    EXPECT_EQ(CHSLColour(RGB(128, 128, 128)).GetRGB(), RGB(128, 128, 128));
    EXPECT_EQ(CHSLColour(RGB(0, 255, 255)).GetHue(), 180);
    EXPECT_EQ(CHSLColour(359.9, 0.5, 0.25).GetName(), u"H=359 S=50 L=25");
    // Hues wrap around the circle in both directions: 720 is two full turns and ends at red, and
    // -90 is 270.
    EXPECT_EQ(CHSLColour(720, 1, 0.5).GetRGB(), red);
    EXPECT_EQ(CHSLColour(-90, 1, 0.5).GetRGB(), CHSLColour(270, 1, 0.5).GetRGB());

    const CHSLColour pink(RGB(200, 60, 130)); // as Python's colorsys has it
    // Red is the largest channel, so the hue is 60 * (60 - 130) / (200 - 60) = -30, which wraps to
    // 330. The saturation is 140 / (510 - 260) = 0.56.
    EXPECT_NEAR(pink.GetHue(), 330, 1e-9);
    EXPECT_NEAR(pink.GetSat(), 0.56, 1e-9);
    EXPECT_NEAR(pink.GetLum(), 0.5098039215686274, 1e-9);
}

TEST(HSLColourHostile, WildValuesAreAnsweredAtOnce) {
    // Taking off 360 at a time would never finish for 1e300 or infinity, and NaN fails every range
    // check. A lightness of 1 is white whatever the hue, so the first result can be exact.
    for (const double wild : {1e300, -1e300, double(INFINITY), double(NAN)}) {
        EXPECT_EQ(CHSLColour(wild, 1, 1).GetRGB(), 0xFFFFFFu);
        EXPECT_LE(CHSLColour(10, wild, wild).GetRGB(), 0xFFFFFFu);
        EXPECT_FALSE(CHSLColour(wild, wild, wild).GetName().empty());
    }
}

TEST(RefColour, AnswersForItsTarget) {
    CCMYKColour ink(0x40000000, u"Sky", 50);
    ink.SetIsSpotColour(true);
    const PaletteColour reference(&ink, 20), broken(nullptr);

    EXPECT_TRUE(reference.IsSpotColour() && reference.IsCMYKPreferred() && !reference.CanSetIsSpotColour());
    EXPECT_TRUE(reference.IsReallyKindOf(CCMYKColour::GetThisClass()));
    EXPECT_EQ(reference.GetColourName(), u"Sky");
    // Equality looks through the reference from both sides, and the extra tint of 20 on the
    // reference does not count.
    EXPECT_TRUE(ink.EqualColour(&reference) && reference.EqualColour(&ink) &&
                reference.EqualColour(&reference));
    // Unlinking merges both tints into one: from 50, 20% of the remaining 50 adds 10 and makes 60.
    EXPECT_EQ(reference.NewAsUnlinked()->GetTint(), 60);
    EXPECT_EQ(reference.NewAsUnlinked()->GetName(), u"Sky");

    // A reference without a target has nothing to unlink and equals no other colour, so callers
    // have to expect a null result from NewAsUnlinked.
    EXPECT_FALSE(broken.NewAsUnlinked() || broken.EqualColour(&ink) || ink.EqualColour(&broken));
    EXPECT_TRUE(broken.CanSetIsSpotColour());
}

TEST(Tween, TheEndsDecideTheKind) {
    const CRGBColour    entry(red);
    const PaletteColour reference(&entry);
    // All rows are taken at 0.2. Ends with the same base colour keep it and blend only tint and
    // the fourth value; different ones have their tints worked in first, so red to blue at tint
    // 100 runs towards white and gives 255, 51, 51. Red to green by hue is a fifth of 120 degrees,
    // 24. A palette reference at one end keeps the result a live CTweenColour.
    const struct {
        const CColour &from, &to;
        bool           byHue;
        const CColour& expected;
    } cases[] = {
        {CRGBColour(red, u"A", 0, 0), CRGBColour(red, u"B", 50, 100), false, CRGBColour(red, u"", 10, 20)},
        {CRGBColour(red, u"A"), CRGBColour(red, u"A", 50), true, CRGBColour(red, u"A", 10)},
        {CRGBColour(red), CRGBColour(blue, u"", 100, 5), false, CRGBColour(RGB(255, 51, 51), u"", 0, 205)},
        {CRGBColour(0), CCMYKColour(MakeKymc(100, 0, 0, 0)), false, CCMYKColour(MakeKymc(20, 0, 0, 204))},
        {CRGBColour(red), CRGBColour(0x00FF00), true, CHSLColour(24, 1, 0.5)},
        {CHSLColour(100, 1, 0.5), CHSLColour(200, 1, 0.5, u"", 50), true, CHSLColour(120, 1, 0.5, u"", 10)},
        {CMonoColour(0), CMonoColour(100, 50), false, CMonoColour(20, 10)},
        {reference, CRGBColour(blue), false, CTweenColour(At(0.2), reference, CRGBColour(blue))},
    };
    for (const auto& [from, to, byHue, expected] : cases) {
        const TCInterpolater place = At(0.2, byHue);
        const auto           tween = from.MakeTween(&to, &place);
        EXPECT_TRUE(*tween == expected) << testing::PrintToString(tween->GetNameWithTint());
        // Without a second colour or a place there is no tween, and the result is null.
        EXPECT_FALSE(from.MakeTween(nullptr, &place) || from.MakeTween(&to, nullptr));
    }
}

TEST(Tween, OnlyBetweenTintsOfASpotColourItIsOne) {
    CCMYKColour pink(0x30FF1000, u"Hot pink");
    pink.SetIsSpotColour(true);
    const PaletteColour  swatch(&pink), half(&pink, 50);
    const CCMYKColour    cyan(0xFF000000);
    const TCInterpolater place = At(0.5);
    EXPECT_FALSE(swatch.MakeTween(&cyan, &place)->IsSpotColour());
    EXPECT_EQ(swatch.GetName(), u"Hot pink");
    // The casts give both pointers one type; without them the braced list could not be deduced.
    for (const CColour* const end :
         {static_cast<const CColour*>(&half), static_cast<const CColour*>(&pink)}) {
        const auto tween = swatch.MakeTween(end, &place);
        const auto spot  = tween->GetLinkedSpot();
        ASSERT_TRUE(spot && tween->IsSpotColour());
        EXPECT_EQ(spot->GetName(), u"Hot pink");
        // Halfway between the untinted swatch and the half tint is 25. The spot colour itself has
        // no tint, so that blend stays at 0.
        EXPECT_EQ(spot->GetTint(), end == &half ? 25 : 0);
    }
}

TEST(Tween, FollowsThePaletteUntilUnlinked) {
    CRGBColour         entry(red);
    const CTweenColour tween(At(0.2), PaletteColour(&entry), CRGBColour(0));
    // Has to be taken before the entry changes. The tween then follows the entry to blue, 255 *
    // 0.8 = 204, while the unlinked copy stays red.
    const auto         frozen = tween.NewAsUnlinked();
    entry.SetRGB(blue);
    EXPECT_EQ(tween.GetRGB(), RGB(0, 0, 204));
    EXPECT_EQ(frozen->GetRGB(), RGB(204, 0, 0));
    EXPECT_FALSE(tween == CTweenColour(At(0.3), PaletteColour(&entry), CRGBColour(0)));

    struct Lister : CColourVisitor {
        void VisitColour(CColour* colour) override { seen.push_back(colour->GetRuntimeClassName()); }
        void VisitRGBColour(CRGBColour*) override { seen.push_back("rgb"); }

        std::vector<std::string> seen;
    } lister;
    // The inner tween is not reported itself; its ends are, from first to last, followed by the
    // outer end. The reference is visited as a reference and not as the red or blue it points to.
    CTweenColour(At(0), tween, CMonoColour()).Accept(&lister);
    EXPECT_THAT(lister.seen, testing::ElementsAre("CRefColour", "rgb", "CMonoColour"));
}

TEST(Shades, AreRecognisedWithTheirAmounts) {
    constexpr int no    = -1;
    const auto    light = [](DWORD base, BYTE r, BYTE g, BYTE b) {
        int amount = no;
        // The returned flag is ignored: an amount still at -1 shows that the shade was not
        // recognised, so a refusal must leave the variable untouched.
        CRGBColour(base).HasAShadeOf(r, g, b, &amount);
        return amount;
    };
    EXPECT_EQ(light(blue, 128, 128, 255), 128);
    EXPECT_EQ(light(blue, 128, 131, 255), no);
    EXPECT_EQ(light(blue, 0, 0, 252), no);
    EXPECT_EQ(light(blue, 255, 255, 255), no);
    EXPECT_EQ(light(0xFFFFFF, 254, 254, 254), 0);

    const auto ink = [](BYTE c, BYTE m, BYTE y, BYTE k) {
        int amount = no;
        CCMYKColour(MakeKymc(100, 200, 0, 0)).HasAShadeOf(c, m, y, k, &amount);
        return amount;
    };
    // The amount counts up to 255 for the full colour, so half of each ink is 127 after
    // truncation. The inks have to shrink together: 60 and 100 are 60% and 50% of the base and do
    // not match.
    EXPECT_EQ(ink(50, 100, 0, 0), 127);
    EXPECT_EQ(ink(100, 200, 0, 0), 255);
    EXPECT_EQ(ink(50, 100, 0, 2), no);
    EXPECT_EQ(ink(60, 100, 0, 0), no);
    EXPECT_EQ(ink(0, 0, 0, 0), no);

    const CRGBColour full(blue), black(0);
    EXPECT_TRUE(CRGBColour(blue, u"", 40).IsAShadeOf(&full));
    EXPECT_FALSE(CMonoColour(128).IsAShadeOf(&black)); // of another kind
}

TEST(ColourMapper, ReplacesMergesAndCompares) {
    const CRGBColour  plainRed(red);
    const CCMYKColour ink(0x11223344);
    CColourMapper     mapper;
    mapper.PushBack(red, &ink);
    // The top byte of the key is ignored, so this replaces the entry for red instead of adding
    // one. Red mapped to plain red makes the mapper a default one again.
    mapper.PushBack(0x02000000 | red, &plainRed);
    EXPECT_TRUE(mapper.GetCount() == 1 && mapper.IsDefault());

    CColourMapper other = mapper;
    EXPECT_TRUE(other == mapper);
    other.PushBack(red, &ink);
    EXPECT_FALSE(other == mapper || other.IsDefault());
    // The result of Merge does not tell whether an entry changed: red ends up with the other
    // mapper's ink, as the lookup below shows. Blue, which only the other mapper has, is still not
    // found after the second merge.
    EXPECT_FALSE(mapper.Merge(&other));
    other.PushBack(blue, &ink);
    EXPECT_TRUE(mapper.Merge(&other));

    const CColour* found = nullptr;
    EXPECT_FALSE(mapper.LookupRGBColour(blue, found));
    ASSERT_TRUE(mapper.LookupRGBColour(0xFF000000 | red, found));
    EXPECT_TRUE(*found == ink);
}

TEST(PickedColours, LieOnTheBackgroundByOpacityAndCoverage) {
    CPickedColourStack stack;
    stack.SetBackgroundColour(CRGBColour(blue, u"Sea"));
    EXPECT_EQ(stack.GetBlended()->GetName(), u"Sea");
    EXPECT_EQ(stack.GetBlendedCMYK()->GetKYMC(), CRGBColour(blue).GetKYMC());

    // Opacity and coverage multiply: 128/255 * 128/255 is about a quarter, so red reaches 64 and
    // the blue behind it keeps 191.
    stack.Add(new CPickedColour(new CRGBColour(red), 128, 128));
    // An entry without a colour must be skipped. At full opacity and coverage it would otherwise
    // hide all that lies below it.
    stack.Add(new CPickedColour(nullptr, 255, 255));
    const CPickedColourStack copy = stack;
    // The copy has to keep its own entries and background when the original is cleared; the
    // emptied stack falls back to white, not to the blue it had.
    stack.Clear();
    const DWORD mixed = copy.GetBlended()->GetRGB();
    EXPECT_NEAR(RedOf(mixed), 64, 1);
    EXPECT_NEAR(BlueOf(mixed), 191, 1);
    EXPECT_EQ(stack.GetBlendedRGB()->GetRGB(), 0xFFFFFFu);
}

} // namespace
