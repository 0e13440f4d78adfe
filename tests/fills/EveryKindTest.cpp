// What holds for all kinds alike
#include "platform/base/Processor.h"
#include "platform/common/Bands.h"
#include "platform/pixels/PixelServices.h"
#include "src/colour/ColourAttributes.h"
#include "src/colour/DrawMode.h"
#include "src/fills/gradients/GradientTables.h"
#include "tests/fills/Samples.h"
#include "tests/support/Pictures.h"

#include <limits>

#include <set>

namespace test {
namespace {

// Draws and compares the sample fills and transparencies, asking the same things of different
// kinds. The MakeEvery... helpers supply fresh objects, which the tests draw into memory maps and
// then compare by pixel, by raw bytes or through the object's own getters. MapKind describes the
// map for such a drawing: bits per pixel, byte order and whether a separate alpha plane is wanted.
// Tests that change a fill do so on their own samples or on clones, so they don't depend on one
// another for the state of a fill.
struct MapKind {
    int         bits;
    Order::Type order;
    bool        plane = false;
};

// Order matters: the swatch test loops over all four, one sheet row each, and
// ExtremeSizesAndPlaces picks entries 0 and 3 by index for its 32 and 8 bit maps.
constexpr MapKind mapKinds[] = {{32, Order::Bgr}, {32, Order::Rgb}, {32, Order::Cmyk, true}, {8, Order::Bgr}};

// Compares byte by byte and returns the largest gap, so a carry between channels can't distort it:
// 0x102030 against 0x122F30 gives 15, from 0x2F - 0x20. The bytes are promoted to int before the
// subtraction, so a negative gap survives until abs.
int Difference(DWORD a, DWORD b) {
    int most = 0;
    for (int shift = 0; shift < 32; shift += 8)
        most = std::max(most, std::abs(BYTE(a >> shift) - BYTE(b >> shift)));
    return most;
}

TEST(EveryKind, SwatchesInEveryKindOfMap) {
    const auto    all = MakeEveryKind();
    // Cells are 100 pixels with a gap of 4, 14 kinds across. Each strip takes four rows, one per
    // map kind, so eight rows hold 28 kinds; more would need a taller sheet.
    CMemoryBitmap sheet(14 * 104, 8 * 104, 32, Order::Bgr);
    sheet.Clear(white);
    for (int i = 0; i < std::ssize(all); ++i)
        for (int kind = 0; kind < 4; ++kind) {
            const auto map =
                Drawn(*all[i], 100, 100, mapKinds[kind].bits, mapKinds[kind].order, mapKinds[kind].plane);
            // A few bytes may equal the marker by chance, since a colour can contain that value,
            // so the limit is a tenth of the map and not zero.
            EXPECT_LT(std::ranges::count(BytesOf(*map), untouched), map->GetTotalBytes() / 10)
                << NameOf(*all[i]);
            // Kind 15 in map 2, for example, goes to column 1 and row 1 * 4 + 2 = 6, which is the
            // point (104, 624).
            const CRect place(CPoint(i % 14 * 104, (i / 14 * 4 + kind) * 104), CSize(100, 100));
            Kernel::CopyPixels(sheet, *map, nullptr, &place);
        }
    Kernel::SetAlpha(sheet, 255);
    Show(sheet, "fill-swatches");
}

// The 32 bit Bgr map is the reference for colour and alpha, and the Cmyk map with a plane is the
// reference for the inks. An ASSERT ends the whole test at the first wrong pixel, and the trace
// tells which fill it was.
TEST(EveryKind, EachMapGetsItsOwnByteOrder) {
    for (const auto& fill : MakeEveryFill()) {
        SCOPED_TRACE(NameOf(*fill));
        // An alpha other than 255 shows whether the value really reaches the fourth byte, the
        // planes and the fifth byte of the 40 bit map.
        fill->SetAlpha(200);
        const auto bgr    = Drawn(*fill, 100, 100, 32, Order::Bgr, true),
                   rgb    = Drawn(*fill, 100, 100, 32, Order::Rgb);
        const auto narrow = Drawn(*fill, 100, 100, 24, Order::Bgr);
        const auto planar = Drawn(*fill, 100, 100, 32, Order::Cmyk, true),
                   inked  = Drawn(*fill, 100, 100, 40, Order::Cmyk);
        for (int y = 0; y < 100; y += 3)
            for (int x = 0; x < 100; x += 3) {
                const DWORD colour = At(*bgr, x, y);
                ASSERT_EQ(At(*rgb, x, y), SwapKeepingAlpha(colour));
                // A 24 bit pixel has no alpha, so the mask takes the top byte off the reference.
                ASSERT_EQ(At(*narrow, x, y), colour & white);
                ASSERT_EQ(At(*inked, x, y), At(*planar, x, y));
                ASSERT_EQ(At(*bgr->GetAlpha(), x, y), colour >> 24);
                ASSERT_EQ(At(*planar->GetAlpha(), x, y), colour >> 24);
                // A 40 bit pixel holds four ink bytes and then alpha, hence index 4.
                ASSERT_EQ(inked->GetBits({x, y})[4], colour >> 24);
            }
    }
}

// Between equal stops any blend must give the same colour, so one exact value fits all shapes,
// smooth or not.
TEST(EveryKind, StopsOfOneColourGiveThatColour) {
    const CCMYKColour inks(MakeKymc(10, 60, 110, 160));
    const CRGBColour  orange(RGB(250, 130, 10), {}, 0, 77);
    for (const auto& fill : MakeEveryFill()) {
        auto* gradient = dynamic_cast<CFillGradient*>(fill.get());
        if (!gradient || fill->GetFillType() == Fill::Bitmap)
            continue;
        for (bool smooth : {false, true}) {
            fill->SetSmoothDraw(smooth);
            // The stops are changed in place, so the loop must bind by reference. The inks set
            // further down replace the orange, which is why it is set anew for each smooth
            // setting.
            for (CColourIntPair& stop : gradient->GetColourIntPairs())
                stop.SetColour(orange);
            // From the top byte down: alpha 77 is 4D, then 250, 130 and 10 are FA, 82 and 0A.
            EXPECT_EQ(At(*Drawn(*fill, 70, 70), 60, 40), 0x4DFA820Au) << NameOf(*fill);
            for (CColourIntPair& stop : gradient->GetColourIntPairs())
                stop.SetColour(inks);
            EXPECT_EQ(At(*Drawn(*fill, 70, 70, 32, Order::Cmyk), 60, 40), 0xA06E3C0Au) << NameOf(*fill);
        }
    }
}

// Multiplying by 0x010101 copies a level into three bytes, 0x80 becoming 0x808080, so it can be
// compared with the deep pixel once its alpha is masked off. Rounding may differ by up to 3
// levels.
TEST(EveryKind, ALevelIsTheSameInShallowAndDeepMaps) {
    for (const auto& transparency : MakeEveryTransparency()) {
        const auto shallow = Drawn(*transparency, 100, 100, 8), deep = Drawn(*transparency, 100, 100);
        int        most = 0;
        for (int y = 0; y < 100; ++y)
            for (int x = 0; x < 100; ++x)
                most = std::max(most, Difference(At(*shallow, x, y) * 0x010101, At(*deep, x, y) & white));
        EXPECT_LE(most, 3) << NameOf(*transparency);
    }
}

// Also covers the tails of the vector loops, and both instruction sets.
TEST(EveryKind, APixelDoesNotDependOnItsSpan) {
    constexpr int width = 700;
    for (const auto& fill : MakeEveryKind())
        for (SpanFormat format : {SpanFormat::Bgra, SpanFormat::Cmyk, SpanFormat::Opacity})
            for (double scale : {0.3, 7.0}) {
                // The small scale is drawn plain and the large one smooth. The row follows the
                // scale, int(45 * 0.3) = 13 and 45 * 7 = 315, and both lie inside the prepared
                // height of 400.
                const FillDrawing drawing{.transform = T2DLtScale(scale), .smooth = scale > 1};
                const auto        draw = [&](bool cut) {
                    const auto         source = fill->Prepare(drawing, format, {-20, 0, width - 20, 400});
                    std::vector<DWORD> colours(width);
                    std::vector<BYTE>  alpha(width);
                    // Cut spans grow by one: 1, 2, 3 and so on up to 36, which reaches x = 666,
                    // and the last is trimmed to 34. The step moves x before n is computed, so n
                    // never runs past the width and is 0 when the loop ends.
                    for (int x = 0, n = cut ? 1 : width; x < width; x += n, n = std::min(n + 1, width - x))
                        source->Generate(format == SpanFormat::Opacity ? nullptr : &colours[x],
                                         format == SpanFormat::Bgra ? nullptr : &alpha[x], x - 20,
                                         int(45 * scale), n);
                    return std::pair(colours, alpha);
                };
                // The uncut run without AVX2 is the reference for both later runs. The switch
                // outlives the lambda calls, so it must be set before each group, and the test
                // leaves AVX2 allowed.
                AllowAvx2(false);
                const auto whole = draw(false);
                AllowAvx2(true);
                EXPECT_EQ(draw(false), whole) << NameOf(*fill);
                EXPECT_EQ(draw(true), whole) << NameOf(*fill);
            }
}

// Both maps come from the same MakeMap call arguments, so even bytes that neither drawing writes
// have to agree.
TEST(EveryKindThreads, BandsGiveTheSameBytes) {
    for (const auto& fill : MakeEveryKind()) {
        const int  bits = fill->IsTransparency() ? 8 : 32;
        const auto one = MakeMap(500, 400, bits), many = MakeMap(500, 400, bits);
        EXPECT_TRUE(fill->Draw(one.get(), T2DLtScale(4.5), nullptr));
        EXPECT_TRUE(fill->Draw_LPF(many.get(), T2DLtScale(4.5), nullptr));
        EXPECT_TRUE(BytesOf(*one) == BytesOf(*many)) << NameOf(*fill);
    }
}

// The using line keeps the base's other Process overloads visible, which the override would
// otherwise hide. The channels are changed in place, 250 becoming 5, and there is no state, so one
// object can serve several drawings at once.
struct Negative : CDrawMode {
    using CDrawMode::Process;
    void Process(BYTE* r, BYTE* g, BYTE* b, const CGDIColourTransform*, const CColour*, const CColour*,
                 int) const override {
        for (BYTE* channel : {r, g, b})
            *channel = 255 - *channel;
    }
};

TEST(EveryKindThreads, WhatADrawingImposesActsAsTheFillsOwnAndLeavesNoTrace) {
    const CRGBColour        tint(green);
    const Negative          negative;
    const CColourAttributes brighter(40, 10);
    // The first entry imposes nothing and serves as the control. The others point at the locals
    // above, which must outlive the drawing.
    const FillDrawing       drawings[] = {
              {}, {.recolour = &tint}, {.drawMode = &negative}, {.colourAttributes = &brighter}};

    for (const auto& fill : MakeEveryFill()) {
        std::vector<BYTE> imposed[4];
        // One fill is drawn with four different settings side by side, so settings kept in the
        // fill itself could leak from one drawing to another. Each body writes only its own
        // element of imposed, so no lock is needed.
        ParallelFor(4, [&](int i) {
            const auto map = MakeMap(60, 60);
            fill->Draw_LPF(map.get(), drawings[i]);
            imposed[i] = BytesOf(*map);
        });
        for (int i = 0; i < 4; ++i) {
            const auto own = fill->Clone();
            own->SetReColour(drawings[i].recolour);
            own->SetDrawMode(drawings[i].drawMode);
            own->SetColourAttributes(drawings[i].colourAttributes);
            EXPECT_TRUE(imposed[i] == BytesOf(*Drawn(*own->CloneWithAdjustments(), 60, 60)))
                << NameOf(*fill) << i;
            // Only the empty drawing may match the plain fill. The other three must differ, or the
            // comparison with the clone would prove nothing.
            EXPECT_EQ(imposed[i] == BytesOf(*Drawn(*fill, 60, 60)), i == 0) << NameOf(*fill) << i;
        }
    }
}

TEST(EveryKind, CopiesAreEqualAndKindsAreNot) {
    const auto all = MakeEveryKind();
    for (const auto& fill : all) {
        SCOPED_TRACE(NameOf(*fill));
        // Exactly one match means the fill equals itself and no other sample.
        EXPECT_EQ(std::ranges::count_if(all, [&](const auto& other) { return *other == *fill; }), 1);
        EXPECT_TRUE(*fill->Clone() == *fill);
        EXPECT_EQ(fill->Clone()->GetHash(), fill->GetHash());
        EXPECT_EQ(NameOf(*fill->CloneGDI()), NameOf(*fill));
        EXPECT_FALSE(fill->GetTypeAsString().empty());

        const auto moved = fill->Clone();
        // The mapping doubles and shifts by 4, so (5, 5) goes to (14, 14). A solid fill has no
        // place to move and stays equal; the others differ, but only in their placement.
        moved->Transform(CRect(0, 0, 10, 10), CRect(4, 4, 24, 24));
        EXPECT_EQ(*moved == *fill, fill->IsSolid());
        EXPECT_TRUE(moved->IsUntransformedEqual(fill.get()));
    }
}

TEST(EveryKind, ACircleNeedsOnlyItsCentreAndOneOfItsPoints) {
    const CPoint controls[] = {{10, 20}, {40, 60}};
    CFillRadial  listed, called;
    listed.SetControls(T2DArrayPoint(controls, 2));
    called.SetControls(T2DDblPoint(controls[0]), T2DDblPoint(controls[1]));
    EXPECT_TRUE(listed == called);
    // The radius is kept as the given point on the circle, not as a length, which would be 50
    // here.
    EXPECT_EQ(listed.GetRadius1(), T2DDblPoint(40, 60));
}

TEST(EveryKind, ControlsComeBackAndTooFewChangeNothing) {
    for (const auto& fill : MakeEveryKind()) {
        T2DArrayPoint controls, back;
        fill->GetControls(&controls);
        controls.Transform(T2DLtTranslate(5, -9));
        fill->SetControls(controls);
        const CPoint single(1, 1);
        // One point is too few, so this call must leave the moved controls as they were.
        fill->SetControls(T2DArrayPoint(&single, 1));
        fill->GetControls(&back);
        EXPECT_TRUE(back == controls) << NameOf(*fill);
    }
}

TEST(EveryKind, HasItsNumberAndItsName) {
    // The position is the fill type's number, so the order must follow the enumeration.
    const CString     stored[] = {u"Tween",  u"Linear", u"Radial",  u"Three Colour", u"Four Colour",
                                  u"Plasma", u"Square", u"Ellipse", u"Conical",      u"Bitmap"};
    std::set<int>     shapes;
    std::set<CString> names;
    for (const auto& fill : MakeEveryKind()) {
        const size_t shape = fill->GetFillType();
        if (fill->IsSolid()) {
            EXPECT_EQ(fill->GetTypeAsString(), u"Solid");
            continue;
        }
        shapes.insert(int(shape));
        names.insert(fill->GetTypeAsString());
        if (shape < std::size(stored)) {
            EXPECT_EQ(fill->GetTypeAsString(), stored[shape]) << NameOf(*fill);
        }
    }
    EXPECT_GE(shapes.size(), std::size(stored));
    // Several samples of one type add one entry to each set. Two types sharing a name would leave
    // fewer names than shapes.
    EXPECT_EQ(names.size(), shapes.size());
}

TEST(EveryKind, TakesControlsAndColoursFromItsOwnKindAndControlsFromNoOther) {
    const auto controlsOf = [](const CFill& fill) {
        T2DArrayPoint controls;
        fill.GetControls(&controls);
        return controls;
    };
    const auto all = MakeEveryKind();
    for (const auto& fill : all) {
        SCOPED_TRACE(NameOf(*fill));
        const auto other = fill->Clone();
        // Controls and alpha are first moved away from the fill's, so that SetFrom below has
        // something to restore.
        other->SetDefaultControls({3, 5, 700, 900});
        other->SetAlpha(9);
        const auto placed = controlsOf(*other);
        // Radial controls offered to an ellipse are left out, so this loop makes no demand on that
        // pair.
        for (const auto& stranger : all)
            if (stranger->GetFillType() != fill->GetFillType() &&
                !(fill->GetFillType() == Fill::Ellipse && stranger->GetFillType() == Fill::Radial))
                other->SetControls(stranger.get());
        EXPECT_TRUE(controlsOf(*other) == placed);

        other->SetFrom(fill.get());
        EXPECT_TRUE(controlsOf(*other) == controlsOf(*fill));
        EXPECT_EQ(other->GetAlpha(), fill->GetAlpha());
        EXPECT_EQ(other->GetLastColour()->GetRGB(), fill->GetLastColour()->GetRGB());
    }
}

TEST(EveryKindHostile, FlatOrWildTransformsWriteNothing) {
    T2DLtGeneral ontoALine = T2DLtRotate(3000);
    // The second row becomes 0.3 times the first, so the determinant is 0 and the plane collapses
    // onto a line.
    ontoALine.m21          = 0.3 * ontoALine.m11;
    ontoALine.m22          = 0.3 * ontoALine.m12;

    const auto fresh = BytesOf(*MakeMap(40, 40));
    for (const auto& fill : MakeEveryKind()) {
        const bool needsArea = fill->GetFillType() != Fill::Shapeless &&
                               fill->GetFillType() != Fill::Linear && fill->GetFillType() != Fill::Conical;
        // A Draw that returns false also counts as not left alone, so the kinds that need area
        // must report success while writing nothing.
        const auto isLeftAlone = [&](const T2DLtGeneral& transform) {
            const auto map = MakeMap(40, 40);
            return fill->Draw(map.get(), transform, nullptr) && BytesOf(*map) == fresh;
        };
        EXPECT_EQ(isLeftAlone(ontoALine), needsArea) << NameOf(*fill);
        EXPECT_EQ(isLeftAlone(T2DLtScale(0)), needsArea) << NameOf(*fill);
        for (double wild :
             {std::numeric_limits<double>::quiet_NaN(), std::numeric_limits<double>::infinity()})
            EXPECT_EQ(isLeftAlone(T2DLtTranslate(wild, 0)), !fill->IsSolid()) << NameOf(*fill);
    }
}

// Squaring 1e300 overflows a double and squaring 1e-300 gives 0, so the scales reach both ends.
// Drawing only has to succeed here; no pixels are compared.
TEST(EveryKindHostile, ExtremeSizesAndPlaces) {
    for (const auto& fill : MakeEveryKind())
        for (double scale : {1e-300, 1e-12, 1e-3, 1.0, 1e7, 1e30, 1e300})
            for (double away : {0.0, -2e9, 1e15, 1e300})
                for (const MapKind& kind : {mapKinds[0], mapKinds[3]}) {
                    const FillDrawing drawing{.transform = T2DLtScale(scale) + T2DLtTranslate(away, -away),
                                              .smooth    = away < 0};
                    EXPECT_TRUE(fill->Draw_LPF(MakeMap(19, 2, kind.bits).get(), drawing)) << NameOf(*fill);

                    T2DOutline  outline;
                    BandColours colours;
                    const auto  moved = fill->Clone();
                    moved->Transform(drawing.transform);
                    // The box is 4,000,000,000 wide, more than a 32 bit int can hold. Whatever
                    // comes back, each outline needs its own colour.
                    moved->GetPolyPolygons(&outline, colours, CRect(-2000000000, 0, 2000000000, 9), 4, false,
                                           nullptr);
                    EXPECT_EQ(outline.GetSize(), std::ssize(colours));
                }
}

TEST(EveryKindHostile, NoStopsIsTransparentAndAStopWithoutColourIsBlack) {
    for (const auto& fill : MakeEveryFill()) {
        auto* gradient = dynamic_cast<CFillGradient*>(fill.get());
        if (!gradient || fill->GetFillType() == Fill::Bitmap)
            continue;
        SCOPED_TRACE(NameOf(*fill));
        gradient->Clear();
        EXPECT_TRUE(fill->Prepare({}, SpanFormat::Bgra, {0, 0, 9, 9})->IsBlank());
        EXPECT_EQ(fill->GetAlpha(), 255);

        gradient->Add(CColourIntPair());
        // Three and four colour fills stay transparent with a single stop; the others show it as
        // opaque black.
        const bool needsMore =
            fill->GetFillType() == Fill::ThreeColour || fill->GetFillType() == Fill::FourColour;
        EXPECT_EQ(At(*Drawn(*fill, 60, 60), 50, 50), needsMore ? 0 : 0xFF000000);
        EXPECT_TRUE(*fill->CloneGDI() == *fill);
    }
}

} // namespace
} // namespace test
