/*
 * Bitmaps are converted, shaded and redrawn, and the results are mostly held against what the same
 * step does to a single colour. Noise makes repeatable sources, WordAt reads a pixel as one RGB or
 * KYMC word, AsColour computes the word it should become, and ExpectLikeColours compares the two
 * over a rectangle. Other tests compare with transicc, with published L*u*v* figures or with
 * numbers worked out by hand. They also watch what must not change, such as alpha, pixels outside
 * the clip and depths that a helper does not handle.
 */
#include "platform/pixels/ColourRows.h"
#include "platform/pixels/PixelServices.h"
#include "src/bitmaps/CMYKBitmap.h"
#include "src/bitmaps/LtBitmap.h"
#include "src/bitmaps/MemoryBitmapAlpha.h"
#include "src/bitmaps/MonoBitmap.h"
#include "tests/colour/Samples.h"
#include "tests/support/Pictures.h"
#include "tests/support/Profiles.h"

#include <gmock/gmock.h>

#include <climits>
#include <cstring>
#include <random>

using namespace TovixGDI;
using namespace Kernel::ColourOrder;
using testing::ElementsAre;
using testing::FloatNear;
using TovixPixels::View;

namespace {

using Bitmap = Kernel::CPtr<CBitmap>;

// Full of noise; the bottom row first where the class allows it
Bitmap Noise(int bitsPerPixel, CBitmap::Order order, int width = 13, int height = 7) {
    const Bitmap bitmap = order == Cmyk || order == Grey ? Bitmap(Kernel::MakePtr<CMemoryBitmap>())
                                                         : Bitmap(Kernel::MakePtr<CLtBitmap>());
    EXPECT_TRUE(bitmap->CreateNoFill(width, height, bitsPerPixel, order, Kernel::BitmapOrigin::Bottom));
    // Seeded by the arguments, so equal calls give equal noise. A test that needs a target unlike
    // its source asks for another width; the height does not count.
    std::mt19937 random(bitsPerPixel + order + width);
    std::generate_n(bitmap->GetBits(), bitmap->GetTotalBytes(), [&] { return BYTE(random()); });
    for (RGBQUAD& entry :
         std::span(bitmap->GetPalette(), bitmap->GetPalette() ? bitmap->GetPaletteSize() : 0))
        entry = TovixPixels::ToQuad(DWORD(random()));
    return bitmap;
}

TovixPixels::Colour32 Seen(const View& view, int x, int y) {
    TovixPixels::Colour32 colour;
    TovixPixels::ReadAsSeen(view, x, y, 1, &colour);
    return colour;
}

BYTE AlphaAt(const CBitmap& bitmap, int x, int y) { return BYTE(Seen(bitmap.GetSourceView(), x, y) >> 24); }

// An RGB or a KYMC word
DWORD WordAt(const View& view, int x, int y) {
    if (!IsInk(view.layout))
        return Seen(view, x, y) & 0xFFFFFF;
    // Inks are read raw, since reading them as seen would turn them into RGB. Memory holds cyan,
    // magenta, yellow, black; in the word cyan is the high byte and black the low one.
    const BYTE* ink = view.Row(y) + RowBytes(view.layout, x);
    return MakeKymc(ink[0], ink[1], ink[2], ink[3]);
}

// What a single colour of the pixel's value becomes
DWORD AsColour(DWORD word, bool fromInks, bool toInks, const CGDIColourTransform* transform) {
    if (fromInks)
        return CCMYKColour(word).Get(toInks ? ColOrder::KYMC : ColOrder::RGB, transform);
    // BGRtoCMYK wants blue in the low byte and returns the inks in the opposite order, hence a
    // swap before it and a reversal after it.
    return toInks ? ReverseInks(CColour::BGRtoCMYK(SwapRedAndBlue(word), transform))
                  : CRGBColour(word).GetRGB(transform);
}

void ExpectLikeColours(const CBitmap& result, const CBitmap& source, const CGDIColourTransform* transform,
                       const CRect& rect) {
    // A rectangle may begin outside the source. Those pixels are skipped but keep their place:
    // with left = -2 and top = -1, pixel 0, 0 of the source is expected at 2, 1 of the result.
    for (int y = std::max(rect.top, 0); y < rect.bottom; ++y)
        for (int x = std::max(rect.left, 0); x < rect.right; ++x) {
            const CPoint to(x - rect.left, y - rect.top);
            ASSERT_EQ(WordAt(result, to.x, to.y),
                      AsColour(WordAt(source, x, y), source.IsCMYK(), result.IsCMYK(), transform))
                << x << ", " << y;
            if (Describe(result.GetView().layout).alpha) {
                ASSERT_EQ(AlphaAt(result, to.x, to.y), AlphaAt(source, x, y)) << x << ", " << y;
            }
        }
}

std::vector<std::optional<CGDIColourTransform>> EveryManagement() {
    // The cases differ in whether there is a transform at all, which profiles it has and whether
    // accurate black is on. The mapper is a transform that was given no profiles.
    auto darkened = test::ToWideScreen();
    darkened.SetAccurateBlack(false);
    CGDIColourTransform darkenedMapper;
    darkenedMapper.SetAccurateBlack(false);
    return {std::nullopt,   test::ToWideScreen(), darkened,
            darkenedMapper, test::ToPress(),      test::ToOtherPress()};
}

TEST(BitmapConversion, PixelsNeverDisagreeWithColours) {
    using Kind = std::pair<int, CBitmap::Order>;
    for (const auto& management : EveryManagement())
        for (const auto& [bits, order] : {Kind{4, Bgr},
                                          {8, Bgr},
                                          {8, Grey},
                                          {16, Bgr},
                                          {24, Rgb},
                                          {24, Bgr},
                                          {32, Bgr},
                                          {32, Cmyk},
                                          {40, Cmyk}})
            for (const auto& [toBits, toOrder] :
                 {Kind{24, Bgr}, {32, Bgr}, {32, Rgb}, {32, Cmyk}, {40, Cmyk}})
                for (const CRect& rect : {CRect(0, 0, 13, 7), CRect(3, 2, 11, 6), CRect(-2, -1, 9, 5)}) {
                    SCOPED_TRACE(testing::Message() << bits << '/' << order << " to " << toBits << '/'
                                                    << toOrder << " from x = " << rect.left);
                    const CGDIColourTransform* transform = management ? &*management : nullptr;

                    // Width 14 gives the target a seed of its own. With the same seed, a target of
                    // the source's depth and order would start out equal to it, and a conversion
                    // that does nothing would pass.
                    const Bitmap source = Noise(bits, order), result = Noise(toBits, toOrder, 14);
                    result->Convert(transform, source.get(), &rect);
                    // A target that starts as Rgb ends up as Bgr.
                    ASSERT_EQ(result->GetColourOrder(), toOrder == Cmyk ? Cmyk : Bgr);
                    ExpectLikeColours(*result, *source, transform, rect);
                }
}

TEST(BitmapConversionThreads, InPlace) {
    const CRect all(0, 0, 400, 330);
    for (const auto& management : EveryManagement()) {
        const CGDIColourTransform* transform = management ? &*management : nullptr;
        for (const auto order : {Bgr, Rgb, Cmyk}) {
            SCOPED_TRACE(order);
            const Bitmap original = Noise(32, order, all.right, all.bottom);
            // Each change starts from a fresh copy. Ten columns are compared, but over all 330
            // rows, so a band of rows that is left out or done twice would show.
            const auto   check    = [&](auto change, CBitmap::Order after) {
                const Bitmap bitmap = original->Clone();
                change(*bitmap);
                EXPECT_EQ(bitmap->GetColourOrder(), after);
                ExpectLikeColours(*bitmap, *original, transform, CRect(0, 0, 10, all.bottom));
            };
            check([&](CBitmap& bitmap) { bitmap.TargetAsCMYKA(transform); }, Cmyk);
            // Source and target are the same bitmap here, so no pixel may be overwritten before it
            // has been read.
            check([&](CBitmap& bitmap) { bitmap.ConvertBGRA(transform, &bitmap); }, Bgr);
            if (order != Cmyk)
                check([&](CBitmap& bitmap) { bitmap.TargetAsBGRA(transform); }, order);
        }
    }
}

TEST(BitmapConversion, ClipRectanglesPalettesAndPlanes) {
    const auto screen = test::ToWideScreen(), press = test::ToPress();

    const Bitmap original = Noise(32, Bgr), clipped = original->Clone();
    // Right and bottom are exclusive: 4, 2 is the last pixel inside, 4, 3 lies below the rectangle
    // and 1, 1 to the left of it.
    clipped->SetClipRect(CRect(2, 1, 5, 3));
    clipped->TargetAsBGRA(&screen);
    EXPECT_EQ(WordAt(*clipped, 4, 2), AsColour(WordAt(*original, 4, 2), false, false, &screen));
    EXPECT_EQ(WordAt(*clipped, 4, 3), WordAt(*original, 4, 3));
    EXPECT_EQ(WordAt(*clipped, 1, 1), WordAt(*original, 1, 1));

    const Bitmap indexed = Noise(4, Bgr), managed = Noise(4, Bgr, 30);
    managed->Convert(&screen, indexed.get());
    ExpectLikeColours(*managed, *indexed, &screen, indexed->GetClipRect());

    CMemoryBitmapAlpha planar;
    planar.Create(13, 7, 32, Cmyk);
    planar.GetAlpha(true);
    planar.Convert(&press, original.get());
    ExpectLikeColours(planar, *original, &press, original->GetClipRect());

    const Bitmap greyAlpha = Noise(16, GreyAlpha), expanded = Noise(32, Bgr);
    expanded->ConvertFrom16Bit(greyAlpha.get());
    const BYTE* pair = greyAlpha->GetBits(CPoint(5, 2));
    // The grey byte goes to blue, green and red, and the second byte to alpha.
    EXPECT_THAT(std::vector(expanded->GetBits(CPoint(5, 2)), expanded->GetBits(CPoint(6, 2))),
                ElementsAre(pair[0], pair[0], pair[0], pair[1]));
}

// Hue across, lightness down: as it is, and as the press would print it
TEST(BitmapConversion, AChartAgreesWithTransiccBothWays) {
    CMemoryBitmap chart(72, 36, 24, Rgb), proof(72, 36, 24, Bgr);
    CCMYKBitmap   inks(72, 36, 32);
    for (int y = 0; y < 36; ++y)
        for (int x = 0; x < 72; ++x) {
            // 72 columns of 5 degrees go once round the hues, and 36 rows lead from black to
            // white. The low three bytes of the word are red, green and blue, which is the chart's
            // order in memory.
            const DWORD rgb = CHSLColour(x * 5, 1, y / 35.0).GetRGB();
            std::memcpy(chart.GetBits(CPoint(x, y)), &rgb, 3);
        }
    const auto press = test::ToPress(), screen = test::ToDevice(FromUtf8(test::screenProfile), false);
    inks.Convert(&press, &chart);
    proof.Convert(&screen, &inks);
    test::Show(proof, "colour-proof");
    Kernel::SwapColourOrder(proof);

    // Takes the rows with whatever pads them. 72 pixels make 216 or 288 bytes, both multiples of
    // four, so no padding gets between the pixels that transicc is given.
    const auto bytes = [](const CBitmap& bitmap) {
        return std::vector(bitmap.GetBits(), bitmap.GetBits() + bitmap.GetTotalBytes());
    };
    const auto near = [](const std::vector<double>& theirs) {
        return testing::Pointwise(testing::DoubleNear(1), theirs);
    };
    // -t1 asks for the relative colorimetric intent and -b for black point compensation. The
    // second run starts from our inks, not from transicc's, so that deviations of the first step
    // don't add up.
    EXPECT_THAT(bytes(inks),
                near(test::Transicc("-t1 -b -i" + test::screenProfile + " -o" + test::pressProfile,
                                    bytes(chart), 3, 4)));
    EXPECT_THAT(bytes(proof),
                near(test::Transicc("-t1 -b -i" + test::pressProfile + " -o" + test::screenProfile,
                                    bytes(inks), 4, 3)));
}

// Turns every channel into its opposite.
struct Negative : CDrawMode {
    using CDrawMode::Process;

    void Process(BYTE* red, BYTE* green, BYTE* blue, const CGDIColourTransform*, const CColour*,
                 const CColour*, int) const override {
        for (BYTE* channel : {red, green, blue})
            *channel = 255 - *channel;
    }

    void Process(BYTE* cyan, BYTE* magenta, BYTE* yellow, BYTE* black, const CGDIColourTransform* transform,
                 const CColour*, const CColour*, int) const override {
        // Seven arguments choose the overload for three channels; black is then turned separately.
        Process(cyan, magenta, yellow, transform, nullptr, nullptr, 0);
        *black = 255 - *black;
    }
};

TEST(Processing, StepsComeInTheirOrder) {
    // The setting 64 stretches around 128 by 1 + 64 / 128 = 1.5, and 10 is added: 100 becomes 128
    // - 42 + 10 = 96, and 250 is cut at 255. Next comes the colour: 96, 138, 255 is as light as
    // grey 138, which red turns into 255, 138, 138. Then the shade of -50 halves this to 128, 69,
    // 69. The draw mode comes last and gives 127, 186, 186.
    const CColourAttributes attributes(10, 64);
    const CRGBColour        colour(RGB(100, 128, 250)), red(255);
    const Negative          negative;
    EXPECT_EQ(GetProcessedColourValue(&attributes, nullptr, false, colour, nullptr, nullptr, 0),
              RGB(96, 138, 255));
    EXPECT_EQ(GetProcessedColourValue(&attributes, nullptr, false, colour, &red, nullptr, 0),
              RGB(255, 138, 138));
    EXPECT_TRUE(*CreateProcessedRGBColour(&attributes, colour, &red, &negative, -50, nullptr) ==
                CRGBColour(RGB(127, 186, 186)));

    // More ink is darker, so the 10 is subtracted here: 155 becomes 128 + 40.5 - 10, rounded to
    // 159. Shade 50 halves the inks to 80, 59, 0 and 128, and the negative again comes last.
    const CCMYKColour ink(MakeKymc(155, 127, 5, 255), u"Ink");
    EXPECT_EQ(GetProcessedColourValue(&attributes, nullptr, true, ink, nullptr, nullptr, 0),
              MakeKymc(159, 117, 0, 255));
    EXPECT_TRUE(*CreateProcessedCMYKColour(&attributes, ink, nullptr, &negative, 50, nullptr) ==
                CCMYKColour(~MakeKymc(80, 59, 0, 128)));
}

TEST(ProcessingHostile, ExtremeSettingsSaturate) {
    // Sums with INT_MAX can overflow and INT_MIN has no positive counterpart, so results have to
    // be held in range: white for these attributes, and full inks for a shade far below -100.
    const CColourAttributes wild(INT_MAX, INT_MIN);
    EXPECT_EQ(GetProcessedColourValue(&wild, nullptr, false, CRGBColour(0x101010), nullptr, nullptr, 0),
              0xFFFFFFu);
    EXPECT_EQ(GetProcessedColourValue(nullptr, nullptr, true, CCMYKColour(5), nullptr, nullptr, INT_MIN),
              0xFFFFFFFFu);
    for (const int bits : {1, 8, 16, 48}) { // left alone
        const Bitmap bitmap = Noise(bits, Bgr), before = bitmap->Clone();
        CShadeHelper(bitmap.get(), INT_MIN).Apply();
        CColourAttributesHelper(bitmap.get(), 50, 50).ApplyCMYK();
        EXPECT_TRUE(*bitmap == *before);
    }
}

TEST(Processing, BitmapsChangeInsideTheirClipAndKeepTheirAlpha) {
    using Kind = std::pair<int, CBitmap::Order>;
    const CColourAttributes attributes(-20, 30);
    const CRect             clip(2, 1, 9, 4);
    for (const auto& [bits, order] : {Kind{24, Bgr}, {32, Bgr}, {32, Cmyk}, {40, Cmyk}}) {
        const Bitmap original = Noise(bits, order);
        const Bitmap adjusted = original->Clone(), black = original->Clone(), white = original->Clone();
        for (const Bitmap& bitmap : {adjusted, black, white})
            bitmap->SetClipRect(clip);
        CColourAttributesHelper(adjusted.get(), -20, 30).Apply();
        CShadeHelper(black.get(), -100).Apply();
        CShadeHelper(white.get(), 100).Apply();

        const bool inks = order == Cmyk;
        for (int y = 0; y < 7; ++y)
            for (int x = 0; x < 13; ++x) {
                const bool  inside = clip.PtInRect(CPoint(x, y));
                const DWORD word   = WordAt(*original, x, y);
                const auto  colour = inks ? CCMYKColour(word).Clone() : CRGBColour(word).Clone();
                // Each bitmap tests one helper alone: the attributes with no shade, then the two
                // ends of the shade with no attributes. Outside the clip the original word is
                // expected.
                for (const auto& [bitmap, used, shade] :
                     {std::tuple(adjusted, &attributes, 0), {black, nullptr, -100}, {white, nullptr, 100}}) {
                    ASSERT_EQ(WordAt(*bitmap, x, y),
                              inside ? GetProcessedColourValue(used, nullptr, inks, *colour, nullptr, nullptr,
                                                               shade)
                                     : word);
                    ASSERT_EQ(AlphaAt(*bitmap, x, y), AlphaAt(*original, x, y));
                }
            }
    }
}

TEST(DrawMode, WalksEveryLayout) {
    using Kind = std::pair<int, CBitmap::Order>;
    for (const auto& [bits, order] :
         {Kind{4, Bgr}, {8, Grey}, {24, Bgr}, {32, Rgb}, {64, Bgr}, {32, Cmyk}, {40, Cmyk}}) {
        const Bitmap original = Noise(bits, order), bitmap = original->Clone();
        // The base class changes no colour, so this tests the walk itself: reading and writing
        // back must not lose a bit.
        CDrawMode().ProcessBlended(bitmap.get(), nullptr);
        EXPECT_TRUE(*bitmap == *original) << bits;
        Negative().ProcessBlended(bitmap.get(), nullptr);
        for (const CPoint at : {CPoint(0, 0), CPoint(12, 6)}) {
            // A byte and its negative differ in all eight bits, so the words differ in 24 bits for
            // RGB and in 32 for four inks.
            EXPECT_EQ(WordAt(*bitmap, at.x, at.y) ^ WordAt(*original, at.x, at.y),
                      order == Cmyk ? ~0u : 0xFFFFFF)
                << bits;
            EXPECT_EQ(AlphaAt(*bitmap, at.x, at.y), AlphaAt(*original, at.x, at.y));
        }
    }
}

TEST(DrawMode, ATransparentColourKeepsItsPixelsAndGainsNoOthers) {
    // Chosen to collide with the key after drawing. Red is as light as 0.3 * 255 = 77 and so
    // equals the second colour once both are grey, while the third one turns into red when
    // inverted. If transparency were found by comparing colours afterwards, these pixels would
    // vanish too. In the grey bitmap 0xEF, the negative of 0x10, plays the same part.
    constexpr COLORREF key = RGB(255, 0, 0), asLightAsKey = RGB(77, 77, 77), opposite = RGB(0, 255, 255);
    RGBQUAD            entries[] = {TovixPixels::ToQuad(key), TovixPixels::ToQuad(asLightAsKey),
                                    TovixPixels::ToQuad(opposite)};
    const auto         screen    = test::ToWideScreen();
    const auto         alphas    = [](const CBitmap& bitmap) {
        return std::vector{bitmap.GetAlphaAtPixel(0, 0), bitmap.GetAlphaAtPixel(1, 0),
                           bitmap.GetAlphaAtPixel(2, 0)};
    };
    const BYTE indices[] = {0, 1, 2, 0};
    CLtBitmap  indexed;
    ASSERT_TRUE(indexed.Create(3, 1, 8, indices, entries, 3, Bgr, {}));
    const auto direct = indexed.Clone();
    ASSERT_TRUE(direct->SetColourDepth(24));
    CMonoBitmap grey(3, 1, 8, Grey);
    std::memcpy(grey.GetBits(), "\x10\x20\xEF", 3);
    indexed.SetTransparentColour(key);
    direct->SetTransparentColour(key);
    grey.SetTransparentColour(0x101010);

    const CDrawModeInvert negative;
    const CDrawModeMono   mono;
    for (const CBitmap* original : std::initializer_list<CBitmap*>{&indexed, direct.get(), &grey})
        for (const CDrawMode* mode : std::initializer_list<const CDrawMode*>{&negative, &mono}) {
            const Bitmap bitmap = original->Clone();
            mode->ProcessBlended(bitmap.get(), nullptr);
            EXPECT_THAT(alphas(*bitmap), ElementsAre(0, 255, 255))
                << original->GetRuntimeClassName() << original->GetBitsPerPixel()
                << mode->GetRuntimeClassName();
        }

    indexed.Convert(&screen, &indexed);
    // The transform alters the key's own palette entry, yet the first pixel has to stay
    // transparent.
    EXPECT_NE(indexed.GetPaletteColour(0), key);
    EXPECT_THAT(alphas(indexed), ElementsAre(0, 255, 255));
}

TEST(DrawMode, GreysOfPalettesAndInks) {
    const Bitmap indexed = Noise(4, Bgr), inks = Noise(32, Cmyk);
    indexed->GetPalette()[3] = TovixPixels::ToQuad(RGB(255, 0, 0));
    for (const Bitmap& bitmap : {indexed, inks})
        CDrawModeMono().ProcessBlended(bitmap.get(), nullptr);
    EXPECT_EQ(TovixPixels::ToColour(indexed->GetPalette()[3]), RGB(77, 77, 77));
    // Inks are reduced to black alone, not to a grey mixed from cyan, magenta and yellow.
    EXPECT_TRUE(Kernel::IsKOnly(*inks));
}

TEST(DrawMode, CountsInksAndAdmitsWhatItCannotKnow) {
    const CCMYKColour         sky(0x40000000, u"Sky");
    const test::PaletteColour pale(&sky, 40), broken(nullptr);
    const Bitmap              picture = Noise(24, Bgr);

    CDrawModeColourCount count;
    count.FindDarkest(true);
    GetProcessedColourValue(nullptr, nullptr, true, pale, nullptr, &count, 0);
    // Registration colour takes no slot of its own: slot 1 is still empty below.
    GetProcessedColourValue(nullptr, nullptr, true, CRegistrationColour(), nullptr, &count, 0);
    EXPECT_TRUE(*count.GetUsedCol(0) == CCMYKColour(0x40000000, u"Sky", 40));
    // Full sky is darker than its shade of 40, so with FindDarkest it takes over that slot instead
    // of opening another.
    count.Process(picture.get(), nullptr, &sky);
    EXPECT_TRUE(*count.GetUsedCol(0) == sky);
    EXPECT_FALSE(count.GetUsedCol(1) || count.UnknownColsUsed());
    EXPECT_ANY_THROW(count.GetUsedCol(-1));

    CDrawModeColourCount ofPicture(count);
    // A picture drawn without a colour is reported as unknown, and so is a palette colour that
    // refers to none. The latter leaves the number of used colours at 1.
    ofPicture.ProcessBlended(picture.get(), nullptr);
    GetProcessedColourValue(nullptr, nullptr, false, broken, nullptr, &count, 0);
    EXPECT_TRUE(ofPicture.UnknownColsUsed() && count.UnknownColsUsed());
    EXPECT_EQ(count.UsedColours(), 1);
}

// Each of them needs a plate.
TEST(DrawMode, CountsColoursThatOnlyLookAlikeApart) {
    // Six colours make three plates. A spot colour is told by its name, so twin and rounded are
    // one in spite of another shade and slightly different inks, and swatch counts as other. named
    // is not a spot colour and falls together with process.
    const CCMYKColour process(0x00FF0000), named(0x00FF0000, u"Rose");
    CCMYKColour twin(0x00FF0000, u"Twin"), other(0x00FF0000, u"Other"), rounded(0x01FE0000, u"Twin", 30);
    for (CColour* const spot : {&twin, &other, &rounded})
        spot->SetIsSpotColour(true);
    const test::PaletteColour swatch(&other, 20);
    CDrawModeColourCount      count;
    for (const CColour* const colour :
         std::initializer_list<const CColour*>{&process, &twin, &other, &named, &rounded, &swatch})
        GetProcessedColourValue(nullptr, nullptr, true, *colour, nullptr, &count, 0);
    ASSERT_EQ(count.UsedColours(), 3);
    EXPECT_FALSE(count.GetUsedCol(0)->IsSpotColour());
    EXPECT_EQ(count.GetUsedCol(1)->GetName(), u"Twin");
    EXPECT_EQ(count.GetUsedCol(2)->GetName(), u"Other");
}

TEST(BitmapConversion, ATransformFillsOnlyTheRectangleAndLeavesAlpha) {
    const auto   press = test::ToPress(), screen = test::ToWideScreen();
    const Bitmap light = Noise(24, Rgb), inks = Noise(40, Cmyk), before = inks->Clone();
    // Of the target rectangle just the corner at 11, 1 matters. Source pixel 3, 3 therefore
    // arrives at 12, 1, and the third pixel would land at x = 13, outside the 13 columns.
    const CRect  from(2, 3, 5, 4), to(11, 1, 0, 0);
    ASSERT_TRUE(press.TransformBitmap(light.get(), inks.get(), &from, &to));

    DWORD kymc = 0, rgb = 0;
    ASSERT_TRUE(press.TransformRGBColour(WordAt(*light, 3, 3), &kymc, COLOR_CMYK));
    EXPECT_EQ(inks->GetBits({12, 1})[3], BlackOf(kymc));
    EXPECT_EQ(inks->GetBits({12, 1})[0], CyanOf(kymc));
    EXPECT_EQ(AlphaAt(*inks, 12, 1), AlphaAt(*before, 12, 1));
    EXPECT_EQ(WordAt(*inks, 0, 2), WordAt(*before, 0, 2)) << "the third pixel has no place";
    EXPECT_FALSE(screen.TransformBitmap(light.get(), inks.get()));

    // Reversed so that cyan is the first byte in memory. The result arrives in the same variable
    // with blue in the low byte, hence the swap in the comparison.
    DWORD pixel = ReverseInks(kymc);
    ASSERT_TRUE(screen.TransformCMYKColour(kymc, &rgb, COLOR_RGB));
    ASSERT_TRUE(screen.TransformBitmapRect2BGR(reinterpret_cast<BYTE*>(&pixel), nullptr, BM_KYMCQUADS, 0, 0,
                                               1, 1, 4, nullptr, 0, 0, 0, 0));
    EXPECT_EQ(SwapRedAndBlue(pixel), rgb);
}

TEST(Luv, PublishedValuesAndBack) {
    const struct {
        COLORREF           rgb;
        std::vector<float> luv;
    } cases[] = {{0xFFFFFF, {100, 0, 0}},
                 {0, {0, 0, 0}},
                 {0x0000FF, {53.24f, 175.01f, 37.76f}},
                 {0x00FF00, {87.73f, -83.08f, 107.40f}},
                 {0xFF0000, {32.30f, -9.41f, -130.34f}},
                 {0x0A0A0A, {2.74f, 0, 0}}};
    for (const auto& [rgb, published] : cases) {
        std::vector<float> luv(3), fromFloats(3);
        RGBLUVConversions::RGBtoLUV(rgb, luv.data());
        RGBLUVConversions::RGBtoLUV(RedOf(rgb), GreenOf(rgb), BlueOf(rgb), fromFloats[0], fromFloats[1],
                                    fromFloats[2]);
        EXPECT_THAT(luv, testing::Pointwise(FloatNear(0.06f), published));
        EXPECT_EQ(luv, fromFloats);
        // The way back clears the lowest bit of each channel, so 0xFFFFFF returns as 0xFEFEFE.
        EXPECT_EQ(RGBLUVConversions::LUVtoRGB(luv.data()), rgb & 0xFEFEFE);
    }
}

TEST(LuvHostile, WildValuesGiveAColour) {
    for (const float wild : {0.0f, -50.0f, 1e30f, INFINITY, NAN})
        for (const auto& luv : {std::array{wild, 5.0f, 5.0f}, {50, wild, wild}})
            EXPECT_LE(RGBLUVConversions::LUVtoRGB(luv.data()), 0xFEFEFEu);
}

TEST(Luv, Bitmaps) {
    const Bitmap bitmap = Noise(24, Bgr, 2, 2);
    // Copied low byte first into blue, green, red, so 0xFF0000 is red. Its lightness of 53.24 is
    // scaled from 100 to 255 and gives the 136 below.
    const DWORD  bgr[]  = {0xFFFFFF, 0, 0xFF0000, 0x808080};
    for (int i = 0; i < 4; ++i)
        std::memcpy(bitmap->GetBits(CPoint(i % 2, i / 2)), &bgr[i], 3);

    BYTE  bytes[4];
    float lightness[4], luv[12], ranges[6];
    RGBLUVConversions::ConvertRGBToL(bitmap.get(), bytes);
    EXPECT_THAT(bytes, ElementsAre(255, 0, 136, 137));
    RGBLUVConversions::ConvertRGBtoLUV(bitmap.get(), luv, true, ranges);
    // Smallest and largest value of each component in turn. The values themselves are spread over
    // 0 to 1 by them: luv[7] is u* of the third pixel, red, which has the largest in the picture.
    EXPECT_THAT(ranges, testing::Pointwise(FloatNear(0.06f), {0.0f, 100.0f, 0.0f, 175.01f, 0.0f, 37.76f}));
    EXPECT_THAT((std::array{luv[0], luv[3], luv[7]}), ElementsAre(1, 0, 1));

    // A single colour makes each range zero wide; the result has to be 0 and not a division by
    // that width.
    bitmap->Clear(0x808080);
    RGBLUVConversions::ConvertRGBToL(bitmap.get(), lightness, true);
    EXPECT_THAT(lightness, testing::Each(0));

    for (const int bits : {32, 64}) {
        const Bitmap       original = Noise(bits, Bgr), result = original->Clone();
        std::vector<float> values(13 * 7 * 3);
        RGBLUVConversions::ConvertRGBtoLUV(original.get(), values.data(), false);
        // Inverted first, so that the pixels can match only if they are really written back.
        Kernel::InvertPixels(*result);
        RGBLUVConversions::ConvertLUVtoRGB(result.get(), values.data());
        // i / 4 is the pixel, and 52 is the number of channels in a row of 13. Colours may be off
        // by one, as the way back clears the lowest bit; alpha, where i % 4 is 3, gets a tolerance
        // of 0.
        for (int i = 0; i < 13 * 7 * 4; ++i)
            ASSERT_NEAR(TovixPixels::Channel(Seen(result->GetSourceView(), i / 4 % 13, i / 52), i % 4),
                        TovixPixels::Channel(Seen(original->GetSourceView(), i / 4 % 13, i / 52), i % 4),
                        i % 4 < 3);
    }
}

} // namespace
