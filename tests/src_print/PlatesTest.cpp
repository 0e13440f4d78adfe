// What each plate of a press gets of a page, from contexts and from render trees
#include "tests/src_print/Plates.h"
#include "src/bitmaps/CMYKBitmap.h"
#include "src/colour/CMYKColour.h"
#include "src/colour/ColourAttributes.h"
#include "src/colour/DrawModes.h"
#include "src/colour/GDIColourTransform.h"
#include "src/colour/RGBColour.h"
#include "src/colour/RegistrationColour.h"
#include "src/devices/BitmapRC.h"
#include "src/fills/gradients/FillLinear.h"
#include "src/fills/meshes/WarpMesh.h"
#include "src/fills/pictures/FillBitmap.h"
#include "src/render/DrawingSessions.h"
#include "src/rendertree/TreeBitmaps.h"
#include "src/rendertree/TreeRenderTarget.h"
#include "tests/support/Pictures.h"
#include "tests/support/WideDocument.h"

#include <gmock/gmock.h>

namespace {

using namespace test;
using Kernel::MakePtr;
using ColourSpace  = RenderTreeDeviceSettings::ColourSpace;
using Transparency = RenderTreeDeviceSettings::Transparency;

// Draws small pages of known colours, takes them apart into plates and compares pixels at chosen
// points. A process ink is selected by CDrawModeSepCMYK and a spot colour by CDrawModeSepSpot; a
// spot colour stays off a process plate only if it was added there as excluded. Printed plates and
// Bgr bitmaps hold light, where 0 is full ink, while Cmyk bitmaps hold ink, where 255 is full.
// Contexts draw these pages in thousandths of a point, but MixedPage boxes and pixel positions are
// in whole points.
TEST(Plates, ProcessPlatesAreTheChannelsOfThePageInInks) {
    const auto inks = MakePtr<CCMYKBitmap>(120, 90, 32);
    // The lowest byte comes first in memory, so a pixel holds cyan y, magenta 200 - x, yellow 2y
    // and black 2x. At x 10, y 5 that is 5, 190, 10 and 20. With x up to 119 and y up to 89 no
    // term exceeds 238, so none spills into its neighbour.
    for (int y = 0; y < 90; ++y)
        for (int x = 0; x < 120; ++x)
            reinterpret_cast<DWORD*>(inks->GetView().Row(y))[x] =
                DWORD(x * 2) << 24 | y * 2 << 16 | (200 - x) << 8 | y;

    MixedPage page;
    page.AddBox({20, 20, 200, 100}, 0).brush   = BrushOf(CCMYKColour(0xC8642810));
    page.AddOval({150, 50, 300, 130}, 0).brush = BrushOf(CCMYKColour(0x0080FF40));
    page.AddPicture({20, 150, 140, 240}, inks);
    // The matrix negates x, so this box from -380 to -260 lands mirrored at 260 to 380.
    page.AddPicture({-380, 150, -260, 240}, inks).transform = T2DLtGeneral(-1, 0, 0, 0, 1, 0);
    // This half-transparent oval lies partly over the box, the other oval and the first picture,
    // so it has to be mixed with what each of them left in the inks.
    page.AddOval({100, 80, 230, 200}, 0).brush              = BrushOf(CCMYKColour(0x20E00060), 128);

    // The page drawn into an ink bitmap without a draw mode is the reference: the plate of an ink
    // has to be the negative of that channel.
    CBitmapRC direct(RC_ColourOrder::Cmyk);
    direct.Create(MixedPage::points, CBitmapRC::Depth32, MixedPage::paper);
    direct.Render(&page);
    const auto channels = direct.DetachCMYKBitmap();

    for (const int ink : {0, 1, 2, 3}) {
        CLtBitmap wanted(400, 300, 24, Kernel::ColourOrder::Bgr);
        // Here x counts bytes, three to a pixel, while the channels have four: byte 7 belongs to
        // pixel 2 and reads channel byte 8 + ink. Ink is turned into light, so 200 of an ink
        // becomes 55.
        for (int y = 0; y < 300; ++y)
            for (int x = 0; x < 1200; ++x)
                wanted.GetView().Row(y)[x] = 255 - channels->GetView().Row(y)[x / 3 * 4 + ink];
        Show(wanted, "plate-" + std::to_string(ink));
        for (const bool tree : {false, true}) {
            const CDrawModeSepCMYK plate(CDrawModeSepCMYK::SepColour(ink), 15, 0);
            const auto printed = tree ? PrintPlateOfTree(page, plate, ColourSpace::Cmyk, Transparency::None)
                                      : PrintPlate(page, plate);
            Show(*printed, "plate-" + std::to_string(ink) + (tree ? "-tree" : "-context"));
            EXPECT_LE(WrongPixels(*printed, wanted, 3), 0.3) << ink << tree; // light and ink round apart
            EXPECT_LE(WrongPixels(*printed, wanted), 0.05) << ink << tree;
        }
    }
}

TEST(Plates, SpotColoursOverprintAndRegistration) {
    // The value has full magenta and half yellow, so the colour would show on those two plates if
    // excluding it failed.
    CCMYKColour spot(0x00FF8000, u"Logo");
    spot.SetIsSpotColour(true);
    MixedPage page;
    page.AddBox({20, 20, 380, 100}, 0).brush   = BrushOf(CCMYKColour(0xFF000000));
    page.AddBox({40, 40, 80, 140}, 0).brush    = BrushOf(CCMYKColour(0x000000FF));
    page.AddBox({140, 40, 180, 140}, 0).brush  = BrushOf(spot);
    page.AddBox({240, 200, 280, 240}, 0).brush = BrushOf(CRegistrationColour());

    // Levels of light, one row for each plate. On the cyan plate the black still shows 0, because
    // it overprints the cyan, while the spot colour shows 255, because it knocks the cyan out. The
    // registration mark is 0 in each row.
    const int greys[5][4] = {// of the cyan, the black on it, the spot colour on it, the mark
                             {0, 0, 255, 0},
                             {255, 255, 255, 0},
                             {255, 255, 255, 0},
                             {255, 0, 255, 0},
                             {255, 255, 0, 0}};
    for (const bool tree : {false, true})
        for (int ink = 0; ink < 5; ++ink) {
            CDrawModeSepCMYK process(CDrawModeSepCMYK::SepColour(ink), 45, 0);
            process.AddExcludedColour(&spot);
            // Ink 3 is black. It overprints only on the cyan, magenta and yellow plates, and its
            // own plate prints it as usual.
            if (ink < 3)
                process.AddOverPrintProcess(3);
            const CDrawModeSepSpot own(spot);
            // The cast gives both arms the common type CDrawMode, so that plate refers to the
            // chosen object itself. For ink 4 the process mode is not used.
            const CDrawMode&       plate = ink < 4 ? static_cast<const CDrawMode&>(process) : own;
            const auto   printed = tree ? PrintPlateOfTree(page, plate, ColourSpace::Cmyk, Transparency::None)
                                        : PrintPlate(page, plate);
            const CPoint places[] = {{300, 60}, {60, 60}, {160, 60}, {260, 220}};
            // Multiplying by 0x010101 repeats the grey in all three colour bytes, so 255 becomes
            // 0xFFFFFF.
            for (int i = 0; i < 4; ++i)
                EXPECT_EQ(At(*printed, places[i].x, places[i].y), greys[ink][i] * 0x010101u)
                    << "plate " << ink << ", place " << i << ", tree " << tree;
        }
}

// It has a plate of its own to be on, and knocks out what lies beneath it.
TEST(Plates, ASpotColourDoesNotOverprintWithAProcessInkThatItLooksLike) {
    CCMYKColour noir(0x000000FF, u"Noir");
    noir.SetIsSpotColour(true);
    const CCMYKColour cyan(0xFF000000), black(0x000000FF);
    CDrawModeSepCMYK  ofCyan(CDrawModeSepCMYK::SepCyan);
    CDrawModeSepSpot  own(noir);
    // Black is made to overprint once by its ink number and once as a colour. Both modes are
    // copied afresh in each round, so the two settings do not add up.
    for (const bool byColour : {false, true}) {
        CDrawModeSepCMYK process(ofCyan);
        CDrawModeSepSpot spot(own);
        process.AddExcludedColour(&noir);
        for (CDrawModeSep* const plate : std::initializer_list<CDrawModeSep*>{&process, &spot})
            byColour ? plate->AddOverPrintColour(&black) : plate->AddOverPrintProcess(3);
        for (const CDrawMode* const plate : std::initializer_list<const CDrawMode*>{&process, &spot}) {
            CBitmapRC page(RC_ColourOrder::Cmyk);
            page.Create(CSize(2, 1), CBitmapRC::Depth32);
            page.Clear(0);
            page.PushDrawMode(plate);
            // Pixel 0 gets cyan and then the spot colour, pixel 1 gets cyan and then process black
            // of the same value. The list type is spelled out because the two pointers differ in
            // constness, which rules out deduction.
            for (const CColour* const colour : std::initializer_list<const CColour*>{&cyan, &noir}) {
                const CBrushSession brush(&page, colour);
                page.Rectangle(CRect(0, 0, 1, 1));
            }
            for (const CColour* const colour : {&cyan, &black}) {
                const CBrushSession brush(&page, colour);
                page.Rectangle(CRect(1, 0, 2, 1));
            }
            page.PopDrawMode();
            const BYTE* const inks = page.GetBitmap()->GetView().Row(0);
            // The plate is read from the first byte of each four-byte pixel. On the cyan plate
            // pixel 0 is knocked out to 0 and pixel 1 keeps its 255 beneath the overprinting
            // black. On the spot plate it is the other way round.
            EXPECT_EQ(inks[0], plate == &spot ? 255 : 0) << byColour;
            EXPECT_EQ(inks[4], plate == &spot ? 0 : 255) << byColour;
        }
    }
}

// A tint of 0 is the full colour, 50 prints at half strength and 100 fades to bare paper, while
// -50 darkens the colour and still prints in full on the spot plate. All tints carry one name and
// so belong to one plate.
CCMYKColour MakePink(short tint = 0) {
    CCMYKColour pink(0x30FF1000, u"Hot pink", tint);
    pink.SetIsSpotColour(true);
    return pink;
}

// A plate with a label for the way it was made, which goes into failure messages.
struct Printed {
    const char*           road;
    Kernel::CPtr<CBitmap> plate;
};

// Makes the same plate four times: three are jobs that Ghostscript draws, and the last is the
// recorded tree rendered to a bitmap without a job. All four are read as light, so one expected
// value serves them all.
std::vector<Printed> PrintOnEveryRoad(MixedPage& page, const CDrawMode& plate) {
    return {
        {"context", PrintPlate(page, plate)},
        {"tree in RGB", PrintPlateOfTree(page, plate, ColourSpace::Rgb, Transparency::None)},
        {"tree in inks", PrintPlateOfTree(page, plate, ColourSpace::Cmyk, Transparency::Strip)},
        {"tree as a bitmap", GetRenderTreeSeparation(page.Record().get(), MixedPage::points, {}, &plate)}};
}

TEST(Plates, ASpotColourIsOnItsOwnPlateAlone) {
    const CCMYKColour pink = MakePink(), pale = MakePink(100), half = MakePink(50), dark = MakePink(-50);
    // The same area as the first box of the page, in thousandths of a point, so that the gradient
    // runs from edge to edge of what it fills.
    const CRect       graded(20'000, 20'000, 100'000, 60'000);
    CFillLinear       fading;
    fading.SetControls(CGDIBrush::CreateLinearFillBrush(graded, 0, 0)->GetFill());
    fading.GetColourIntPairs().front().SetColour(pink);
    fading.GetColourIntPairs().back().SetColour(pale);
    const CFillSolid solid(pink);
    const auto       grey = MakePtr<CLtBitmap>(CSize(80, 40), 24);
    // Integer division makes grey bands whose steps lie between the points measured later. Columns
    // 10 to 29 get 1 * 64 + 30 = 94, so column 20 is in the middle of its band; columns 40 and 60
    // get 158 and 222. The last ten columns wrap round to 30 and are not measured.
    for (int x = 0; x < 80; ++x)
        for (int y = 0; y < 40; ++y)
            std::fill_n(grey->GetView().Row(y) + 3 * x, 3, BYTE((x + 10) / 20 * 64 + 30));

    MixedPage page;
    page.AddBox({20, 20, 100, 60}, 0).brush  = MakePtr<CGDIBrush>(&fading, nullptr);
    page.AddBox({120, 20, 200, 60}, 0).brush = BrushOf(pink, 128);
    page.AddBox({220, 20, 300, 60}, 0).brush = BrushOf(half);
    // White in the transparency is opaque and black is clear. A quarter of the way along three
    // quarters of the ink remain, which leaves about 64 of light.
    page.AddBox({20, 80, 100, 120}, 0).brush = MakePtr<CGDIBrush>(
        &solid, CGDIBrush::CreateLinearFillBrush({20'000, 80'000, 100'000, 120'000}, 0xFFFFFF, 0)->GetFill());
    page.AddBox({120, 80, 200, 120}, 0).brush        = BrushOf(dark);
    page.AddPicture({220, 80, 300, 120}, grey).brush = BrushOf(pink);
    page.AddBox({20, 140, 100, 180}, 0).brush        = BrushOf(CCMYKColour(0xFF000000));
    // Half-transparent pink takes away half of the cyan beneath it and adds half of its own ink,
    // so both plates show 127 here.
    page.AddBox({20, 140, 100, 180}, 0).brush        = BrushOf(pink, 128);
    page.AddBox({120, 140, 200, 180}, 0).brush       = BrushOf(CCMYKColour(0x00640000)); // no spot colour

    // Expected light. The spot plate has a value for each quarter point, as gradients and the
    // picture change from left to right, while the process plates are even across each object.
    const struct {
        const char* object;
        CPoint      corner;
        int         spot[3], cyan, magenta;
    } objects[] = {{"gradient", {20, 20}, {64, 129, 193}, 255, 255},
                   {"half transparent", {120, 20}, {127, 127, 127}, 255, 255},
                   {"half tint", {220, 20}, {127, 127, 127}, 255, 255},
                   {"fading", {20, 80}, {65, 130, 192}, 255, 255},
                   {"darkened", {120, 80}, {0, 0, 0}, 255, 255},
                   {"picture", {220, 80}, {94, 158, 222}, 255, 255},
                   {"veil over cyan", {20, 140}, {127, 127, 127}, 127, 255},
                   {"another pink", {120, 140}, {255, 255, 255}, 255, 155}};

    // Magenta is the telling process plate: pink has 255 of it, so a spot object that leaked there
    // would be far darker than the expected 255.
    for (const int ink : {0, 1, 4}) {
        CDrawModeSepCMYK process{CDrawModeSepCMYK::SepColour(ink)};
        process.AddExcludedColour(&pink);
        const CDrawModeSepSpot own(pink);
        const CDrawMode&       plate = ink < 4 ? static_cast<const CDrawMode&>(process) : own;
        for (const Printed& printed : PrintOnEveryRoad(page, plate)) {
            Show(*printed.plate, FormatA("spot-%d-%s", ink, printed.road));
            for (const auto& object : objects)
                for (const int quarter : {1, 2, 3}) {
                    const int wanted = ink == 4   ? object.spot[quarter - 1]
                                       : ink == 0 ? object.cyan
                                                  : object.magenta;
                    // The points lie 20, 40 and 60 into a box 80 wide, at half its height. One
                    // byte is enough because plates are grey.
                    const int got =
                        BYTE(At(*printed.plate, object.corner.x + 20 * quarter, object.corner.y + 20));
                    EXPECT_NEAR(got, wanted, 4)
                        << object.object << " on plate " << ink << ", " << printed.road << ", at " << quarter;
                }
        }
    }
}

// Draws one plate on screen rather than in print. The background is bare paper in either order,
// which is 0 as ink and 0xFFFFFF as light. Callers must read the result to match: the first byte
// of a Cmyk pixel is the amount of ink, whichever plate it is, and a Bgr pixel is light.
Kernel::CPtr<CBitmap> ShowPlate(MixedPage& page, const CDrawMode& plate, RC_ColourOrder order) {
    CBitmapRC context(order);
    context.Create(MixedPage::points, CBitmapRC::Depth32, MixedPage::paper);
    context.Clear(order == RC_ColourOrder::Cmyk ? 0 : 0xFFFFFF);
    context.PushDrawMode(&plate);
    context.Render(&page);
    context.PopDrawMode();
    return context.GetBitmap();
}

TEST(Plates, BitmapsShowWhatIsPrinted) {
    const CRect       box(0, 0, 20'000, 20'000);
    const CCMYKColour cyan(0xC8000000), purple(0xFF640000), yellow(0x0000FF00), black(0x000000FF);
    // These two are blended in the cases below. For Difference their light is subtracted: cyan 200
    // and 20 are 55 and 235 of light, which differ by 180, so 75 of ink is expected. For Hue,
    // Saturation and Color the black stays the 20 of the ground, and for Luminosity it becomes the
    // 10 of the colour above.
    const CCMYKColour ground(0xC81E0014), above(0x14B4780A), process(0x30FF1000);
    const CCMYKColour pink = MakePink(), half = MakePink(50);
    // The first has the value of pink under another name and the second the name of pink with two
    // inks off by one. Only the second belongs on the pink plate; the other, not being excluded,
    // prints in process inks.
    CCMYKColour       varnish(0x30FF1000, u"Varnish"), rounded(0x31FE1000, u"Hot pink");
    varnish.SetIsSpotColour(true);
    rounded.SetIsSpotColour(true);
    const auto dark = MakePtr<CLtBitmap>(CSize(8, 8), 24);
    dark->Clear(0);
    // Light of 128 leaves 127 of ink when recoloured in the full spot colour, and about 64 when
    // recoloured in its half tint.
    const auto grey = MakePtr<CLtBitmap>(CSize(8, 8), 24);
    grey->Clear(0x808080);

    using Colours    = std::vector<const CColour*>;
    // Fills the same box with each colour in turn and gives the blend mode to the topmost alone.
    // The top one is found by comparing pointers, so listing one object twice would blend it both
    // times. The colours are kept as pointers and must outlive the returned function.
    const auto paint = [&](Colours colours, Fill::BlendMode last = Fill::Normal) {
        return [=](CRenderContext& context) {
            for (const CColour* colour : colours) {
                CFillSolid fill(*colour);
                fill.SetBlendMode(colour == colours.back() ? last : Fill::Normal);
                const CBrushSession brush(&context, &fill, nullptr);
                context.Rectangle(box);
            }
        };
    };
    // The picture and the colour are held by reference and must still exist when the page is
    // drawn, which happens several times for each plate.
    const auto recolour = [&](const CBitmap& picture, const CColour& colour) {
        return [&, box](CRenderContext& context) {
            context.PushReColour(&colour);
            context.DrawBitmap(&picture, box);
            context.PopReColour();
        };
    };
    // A shade of 40 leaves 60 percent of the black, 255 * 0.6 = 153. It is then no longer the full
    // black that overprints, so the yellow beneath is knocked out to 0 instead of staying at 255.
    const auto lightened = [&](CRenderContext& context) {
        paint({&yellow})(context);
        context.PushShade(40);
        paint({&black})(context);
        context.PopShade();
    };
    // Expected ink for cyan, magenta, yellow, black and pink, in the order of the loop over the
    // plates. Hue keeps the lightness of what lies beneath, which is bare paper on the process
    // plates when the ground is pink, so that row is 0 throughout.
    const struct {
        const char*                          page;
        std::function<void(CRenderContext&)> draw;
        int                                  inks[5]; // the last is pink
    } cases[] = {
        {"a picture recoloured in an ink", recolour(*dark, cyan), {200, 0, 0, 0, 0}},
        {"a picture recoloured in two inks", recolour(*dark, purple), {255, 100, 0, 0, 0}},
        {"a picture recoloured in a spot colour", recolour(*grey, pink), {0, 0, 0, 0, 127}},
        {"a picture recoloured in its tint", recolour(*grey, half), {0, 0, 0, 0, 64}},
        {"Hue", paint({&ground, &above}, Fill::Hue), {0, 118, 74, 20, 0}},
        {"Saturation", paint({&ground, &above}, Fill::Saturation), {176, 40, 16, 20, 0}},
        {"Color", paint({&ground, &above}, Fill::Color), {0, 118, 75, 20, 0}},
        {"Luminosity", paint({&ground, &above}, Fill::Luminosity), {247, 77, 47, 10, 0}},
        {"Difference", paint({&ground, &above}, Fill::Difference), {75, 105, 135, 245, 0}},
        {"Hue over a spot colour", paint({&pink, &above}, Fill::Hue), {0, 0, 0, 0, 0}},
        {"what overprints", paint({&yellow, &black}), {0, 0, 255, 255, 0}},
        {"what would, had it not been lightened", lightened, {0, 0, 0, 153, 0}},
        {"a process colour of the same value", paint({&process}), {48, 255, 16, 0, 0}},
        {"a spot colour of another name", paint({&varnish}), {48, 255, 16, 0, 0}},
        {"one of that name, rounded", paint({&rounded}), {0, 0, 0, 0, 255}},
        {"a picture recoloured in that one", recolour(*grey, rounded), {0, 0, 0, 0, 127}},
    };
    // The cases stand side by side, each moved 20 points further, so case 3 covers x from 60 to 80
    // and is measured in its middle at 70.
    Drawn page([&](CRenderContext& context) {
        for (int i = 0; i < std::ssize(cases); ++i) {
            context.PushWorldTransform(T2DLtTranslate(i * 20'000, 0));
            cases[i].draw(context);
            context.PopWorldTransform();
        }
    });
    for (int ink = 0; ink < 5; ++ink) {
        CDrawModeSepCMYK process{CDrawModeSepCMYK::SepColour(ink)};
        process.AddExcludedColour(&pink);
        // Only the yellow plate needs overprinting black, because the two cases that test it have
        // yellow beneath the black.
        if (ink == 2)
            process.AddOverPrintProcess(3);
        const CDrawModeSepSpot own(pink);
        const CDrawMode&       plate = ink < 4 ? static_cast<const CDrawMode&>(process) : own;

        const auto inInks  = ShowPlate(page, plate, RC_ColourOrder::Cmyk),
                   inRgb   = ShowPlate(page, plate, RC_ColourOrder::Bgr);
        const auto onPaper = PrintPlate(page, plate);
        for (int i = 0; i < std::ssize(cases); ++i) {
            const int x = 20 * i + 10, wanted = cases[i].inks[ink];
            // The Cmyk bitmap gives ink directly. The other two results are light and are turned
            // round before they are compared with the same number.
            EXPECT_NEAR(inInks->GetView().Row(10)[4 * x], wanted, 2) << cases[i].page << ", plate " << ink;
            EXPECT_NEAR(255 - BYTE(At(*inRgb, x, 10)), wanted, 2) << cases[i].page << ", plate " << ink;
            EXPECT_NEAR(255 - BYTE(At(*onPaper, x, 10)), wanted, 2)
                << cases[i].page << ", printed plate " << ink;
        }
    }
}

// A colour transform that leads to the inks of a CMYK profile. The tests that use it check that
// such a profile does not alter the strength of a spot plate.
Kernel::CPtr<CGDIColourTransform> MakePress() {
    auto press = MakePtr<CGDIColourTransform>();
    press->SetLogColSpaceRgb(u"sRGB.icc");
    press->SetLogColSpaceCmyk(u"default_cmyk.icc");
    press->SetDestinationProfile(u"default_cmyk.icc", true);
    return press;
}

// They are drawn in light there, whatever profile leads to the inks of the page.
TEST(Plates, ABitmapInInksShowsSpotPlatesLikeOneInRgb) {
    const auto press = MakePress();
    CRGBColour rouge(RGB(200, 40, 90), u"Rouge");
    rouge.SetIsSpotColour(true);
    CCMYKColour black(0x000000FF, u"Black");
    black.SetIsSpotColour(true);
    const auto grey = MakePtr<CLtBitmap>(CSize(8, 8), 24);
    grey->Clear(0x808080);

    // One spot colour is defined in RGB and one in inks, so the result must not hang on how the
    // colour is given.
    for (const CColour* spot : {static_cast<const CColour*>(&rouge), static_cast<const CColour*>(&black)}) {
        Drawn                  page([&](CRenderContext& context) {
            context.SetColourTransform(press.get());
            // Pushing null for black keeps this call paired with the pop below.
            context.PushReColour(spot == &rouge ? spot : nullptr); // a black plate takes all pictures
            context.DrawBitmap(grey.get(), MixedPage::paper);
            context.PopReColour();
        });
        const CDrawModeSepSpot plate(*spot);
        const auto             inInks = ShowPlate(page, plate, RC_ColourOrder::Cmyk);
        // The picture has 128 of light, so 127 of ink is expected in one order and 128 of light in
        // the other. Byte 40 is the first of pixel 10.
        EXPECT_NEAR(inInks->GetView().Row(10)[40], 127, 2);
        EXPECT_NEAR(BYTE(At(*ShowPlate(page, plate, RC_ColourOrder::Bgr), 10, 10)), 128, 2);
    }
}

// There is no fixed number to meet here. A plate drawn straight from a context and one drawn from
// a recorded tree must agree within 2 for a picture in light and for two in inks.
TEST(Plates, ARecolouredPictureIsAsStrongOnPlatesOfRecordedPagesWithAProfile) {
    const auto             press = MakePress();
    const CCMYKColour      pink  = MakePink();
    const CDrawModeSepSpot plate(pink);
    // The left half is drawn as a bitmap and the right half as a bitmap fill, since the two are
    // recoloured by different means.
    const CRect            left(0, 0, 200'000, 300'000), right(200'000, 0, 400'000, 300'000);
    const auto             light = MakePtr<CLtBitmap>(CSize(8, 8), 24);
    const auto             cyan = MakePtr<CCMYKBitmap>(8, 8, 32), black = MakePtr<CCMYKBitmap>(8, 8, 32);
    light->Clear(0x4080C0);
    for (int y = 0; y < 8; ++y)
        for (int x = 0; x < 8; ++x) {
            cyan->GetView().Row(y)[4 * x]      = 200;
            black->GetView().Row(y)[4 * x + 3] = 128;
        }
    for (const Kernel::CPtr<CBitmap>& picture :
         {Kernel::CPtr<CBitmap>(light), Kernel::CPtr<CBitmap>(cyan), Kernel::CPtr<CBitmap>(black)}) {
        CFillBitmap fill;
        fill.SetBitmapForFill(picture);
        fill.SetControlsForNonTiling(right);
        fill.SetReColour(&pink);

        // In the context the left picture takes its colour from the pushed recolouring, and the
        // right one from the fill itself.
        Drawn            page([&](CRenderContext& context) {
            context.SetColourTransform(press.get());
            context.PushReColour(&pink);
            context.DrawBitmap(picture.get(), left);
            context.PopReColour();
            const CBrushSession brush(&context, &fill, nullptr);
            context.Rectangle(right);
        });
        // Records the same two halves with the same transform. The tree is taken after EndDraw,
        // when the recording is finished.
        TreeRenderTarget recorder;
        recorder.BeginDraw();
        recorder.SetColourTransform(press.get());
        // The recorder has no page units of its own here, so this scale turns thousandths of a
        // point into points: 200'000 becomes 200.
        recorder.SetViewTransform(T2DLtScale(0.001));
        recorder.SetDeviceClipRect(CRect(CPoint(), MixedPage::points));
        recorder.DrawBitmap(picture.get(), left, BrushOf(pink).get(), nullptr,
                            RenderTargetBitmapQuality::Nearest);
        const CGDIBrush filled(&fill, nullptr);
        recorder.DrawRectangle(right, &filled, nullptr);
        recorder.EndDraw();

        const auto shown = ShowPlate(page, plate, RC_ColourOrder::Cmyk);
        const auto drawn = GetRenderTreeSeparation(recorder.GetTree(), {}, {}, &plate);
        // One point in the middle of each half. The tree gives light and the context gives ink, so
        // the first is turned round.
        for (const int x : {100, 300})
            EXPECT_NEAR(255 - BYTE(At(*drawn, x, 100)), shown->GetView().Row(100)[4 * x], 2)
                << (picture == light ? "light" : "inks") << " at " << x;
    }
}

TEST(Plates, APictureInInksThatIsRecolouredPrintsAsStronglyWithAProfile) {
    const auto inks = MakePtr<CCMYKBitmap>(8, 8, 32);
    for (int y = 0; y < 8; ++y)
        for (int x = 0; x < 8; ++x)
            inks->GetView().Row(y)[4 * x + 3] = 128;
    // The picture holds only black, 128 of 255, and that amount is expected on the spot plate
    // unchanged.
    MixedPage page;
    page.AddPicture({0, 0, 400, 300}, inks).brush = BrushOf(MakePink());
    const WideDocument     colours;
    const auto             transform = colours.GetWorkingTransform(true, {});
    const CDrawModeSepSpot plate(MakePink());
    // The context gets its colour management from the transform set here, just before the page is
    // drawn. The tree gets it from the colour manager passed to the device.
    Drawn                  managed([&](CRenderContext& context) {
        context.SetColourTransform(transform.get());
        page.Render(&context);
    });
    EXPECT_NEAR(255 - BYTE(At(*PrintPlate(managed, plate), 200, 150)), 128, 2);
    EXPECT_NEAR(255 - BYTE(At(*PrintPlateOfTree(page, plate, ColourSpace::Rgb, Transparency::None, &colours),
                              200, 150)),
                128, 2);
}

// The box reaches 10 points past each edge of the 400 by 300 page, so no bare paper remains around
// it.
TEST(Plates, APageThatIsCoveredToItsEdgesHasSpotPlates) {
    MixedPage page;
    page.AddBox({-10, -10, 410, 310}, 0).brush = BrushOf(MakePink(50));
    const CDrawModeSepSpot plate(MakePink());
    const auto drawn = GetRenderTreeSeparation(page.Record().get(), MixedPage::points, {}, &plate);
    // Stops the test if no bitmap came back, since the next line dereferences it.
    ASSERT_TRUE(drawn);
    EXPECT_NEAR(BYTE(At(*drawn, 200, 150)), 127, 1);
}

TEST(Plates, WhatIsRecolouredPrintsAsThatColourAlone) {
    CCMYKColour dark(0x000000FF, u"Dark");
    dark.SetIsSpotColour(true);
    const CCMYKColour cyan(0xFF000000);
    // The spot colour is drawn while everything is recoloured in cyan. The cyan plate must be
    // solid although the spot colour is excluded from it, and the spot plate must stay empty.
    Drawn             page([&](CRenderContext& context) {
        context.PushReColour(&cyan);
        const CBrushSession brush(&context, &dark);
        context.Rectangle({20'000, 20'000, 100'000, 60'000});
        context.PopReColour();
    });
    CDrawModeSepCMYK  process;
    process.AddExcludedColour(&dark);
    EXPECT_EQ(At(*PrintPlate(page, process), 60, 40), 0u);
    EXPECT_EQ(At(*PrintPlate(page, CDrawModeSepSpot(dark)), 60, 40), 0xFFFFFFu);
}

// Its value may be off by rounding. Process colours print on process plates, whatever they are named.
TEST(Plates, ASpotColourFindsItsPlateByName) {
    // The first is a spot colour with the name of pink but other amounts of ink. The second is
    // almost equal to the first but has another name, and the third has both the value and the
    // name of pink without being a spot colour.
    CCMYKColour rounded(0x01C96400, MakePink().GetName()), other(0x00C86400, u"Other"),
        process(MakePink().GetUntintedKYMC(), MakePink().GetName());
    rounded.SetIsSpotColour(true);
    other.SetIsSpotColour(true);
    const CColour* const colours[] = {&rounded, &other, &process};
    Drawn                page([&](CRenderContext& context) {
        for (int i = 0; i < 3; ++i) {
            const CBrushSession brush(&context, colours[i]);
            context.Rectangle({i * 100'000, 0, i * 100'000 + 100'000, 100'000});
        }
    });
    CDrawModeSepCMYK     magenta(CDrawModeSepCMYK::SepMagenta);
    const CCMYKColour    pink = MakePink();
    magenta.AddExcludedColour(&pink);
    const auto own = PrintPlate(page, CDrawModeSepSpot(pink)), inks = PrintPlate(page, magenta);
    for (int i = 0; i < 3; ++i) {
        // Only the first square may be solid on the pink plate, and only that one may be bare on
        // the magenta plate. The second still has 200 of magenta there, so it is not bare.
        EXPECT_EQ(BYTE(At(*own, i * 100 + 50, 50)) == 0, i == 0) << i;
        EXPECT_EQ(BYTE(At(*inks, i * 100 + 50, 50)) == 255, i == 0) << i;
    }
}

// Warped gradients and a picture recoloured by a gradient each mix colours between two stops. The
// share of pink in the mixture has to go to its plate, and none of its magenta to the process
// plates.
TEST(Plates, TintsOfASpotColourStayOnItsPlateWhereAGradientBecomesPixels) {
    const CCMYKColour pink = MakePink(), pale = MakePink(100), cyan(0xFF000000);
    const CRect       bent(20'000, 20'000, 100'000, 60'000), mixed(20'000, 80'000, 100'000, 120'000);
    const CRect       recoloured(120'000, 20'000, 200'000, 60'000);
    Drawn             page([&](CRenderContext& context) {
        for (const CRect& box : {bent, mixed}) {
            CFillLinear gradient;
            gradient.SetControls(CGDIBrush::CreateLinearFillBrush(box, 0, 0)->GetFill());
            gradient.GetColourIntPairs().front().SetColour(pink);
            // The first gradient fades from pink to paper, the second from pink to cyan. Halfway
            // along, both have half of the pink, and only the second has half of the cyan.
            gradient.GetColourIntPairs().back().SetColour(box == bent ? pale : cyan);
            CWarpMesh mesh;
            mesh.SetSrcBBox(box);
            mesh.SetFromT2DEnvelopeStyle(3);
            mesh.SetWarpFill(true);
            const CBrushSession brush(&context, &gradient, nullptr);
            context.PushMesh(&mesh);
            context.Rectangle(box);
            context.PopMesh();
        }
        const auto grey = MakePtr<CLtBitmap>(CSize(8, 4), 24);
        // Light of 128 picks the middle of the recolouring gradient, between pink at 0 and its
        // empty tint at the end, so the pink plate shows about 127.
        grey->Clear(0x808080);
        CFillBitmap picture;
        picture.SetBitmapForFill(grey);
        picture.SetControlsForNonTiling(recoloured);
        picture.Clear();
        picture.Add(pink, 0);
        picture.Add(pale, GradientEnd);
        picture.SetGradientRecolour(true);
        const CBrushSession brush(&context, &picture, nullptr);
        context.Rectangle(recoloured);
    });

    CDrawModeSepCMYK process(CDrawModeSepCMYK::SepCyan), magenta(CDrawModeSepCMYK::SepMagenta);
    process.AddExcludedColour(&pink);
    magenta.AddExcludedColour(&pink);
    const CDrawModeSepSpot own(pink);
    const struct {
        // A reference, so that the mode keeps its derived type and is not copied.
        const CDrawMode& plate;
        int              bent, mixed, recoloured;
    } cases[] = {{process, 255, 127, 255}, {magenta, 255, 255, 255}, {own, 127, 127, 127}};
    for (const auto& wanted : cases) {
        const auto inInks = ShowPlate(page, wanted.plate, RC_ColourOrder::Cmyk);
        // Turns the ink of the Cmyk bitmap into light, so that all three results can be compared
        // with one level.
        const auto shown  = [&](int x, int y) { return 255 - inInks->GetView().Row(y)[4 * x]; };
        const auto inRgb  = ShowPlate(page, wanted.plate, RC_ColourOrder::Bgr);
        const auto paper  = PrintPlate(page, wanted.plate);
        for (const auto& [place, level] : {std::pair(CPoint(60, 40), wanted.bent),
                                           {CPoint(60, 100), wanted.mixed},
                                           {CPoint(160, 40), wanted.recoloured}}) {
            const CString& name = wanted.plate.GetName();
            EXPECT_NEAR(shown(place.x, place.y), level, 6) << ToUtf8(name) << " in inks, " << place.x;
            EXPECT_NEAR(BYTE(At(*inRgb, place.x, place.y)), level, 6) << ToUtf8(name) << ", " << place.x;
            EXPECT_NEAR(BYTE(At(*paper, place.x, place.y)), level, 6)
                << ToUtf8(name) << " printed, " << place.x;
        }
    }
}

TEST(Plates, ErasingReachesDownToTheBlendBackground) {
    const CCMYKColour cyan(0xFF000000), magenta(0x00FF0000);
    const auto        eraser = MakePtr<CFillSolid>(RGB(0, 0, 0));
    eraser->SetBlendMode(Fill::Erase);
    Drawn page([&](CRenderContext& context) {
        const auto fill = [&](const CGDIBrush& brush, const CRect& rect) {
            const CBrushSession session(&context, brush);
            context.Rectangle(rect);
        };
        fill(CGDIBrush(&cyan), {20'000, 20'000, 100'000, 60'000});
        // From here on the eraser can remove only what is painted before the matching pop. The
        // magenta covers the whole cyan box, and its right half is then erased.
        context.PushBlendBackground({});
        fill(CGDIBrush(&magenta), {20'000, 20'000, 100'000, 60'000});
        fill(CGDIBrush(eraser.get(), nullptr), {60'000, 20'000, 100'000, 60'000});
        context.PopBlendBackground(false);
    });
    for (const int ink : {0, 1}) {
        const auto plate = PrintPlate(page, CDrawModeSepCMYK{CDrawModeSepCMYK::SepColour(ink)});
        // At x 80 the magenta is gone and the cyan shows again. At x 40 the magenta remains and
        // has knocked the cyan out.
        EXPECT_EQ(At(*plate, 80, 40), ink == 0 ? 0u : 0xFFFFFFu) << ink;
        EXPECT_EQ(At(*plate, 40, 40), ink == 0 ? 0xFFFFFFu : 0u) << ink;

        const CDrawModeSepCMYK mode{CDrawModeSepCMYK::SepColour(ink)};
        const auto             shown = ShowPlate(page, mode, RC_ColourOrder::Bgr);
        EXPECT_EQ(At(*shown, 80, 40), ink == 0 ? 0u : 0xFFFFFFu) << ink;
        EXPECT_EQ(At(*shown, 40, 40), ink == 0 ? 0xFFFFFFu : 0u) << ink;
    }
}

// The colour of the object beneath, what is blended with it, and the inks of both together
TEST(Plates, WhatIsFlattenedIsBlendedInInks) {
    const auto picture = MakePtr<CCMYKBitmap>(20, 20, 32);
    picture->Clear(0x1EC89664); // 100 150 200 30
    const auto tiles = MakePtr<CFillBitmap>();
    tiles->SetBitmapForFill(picture);
    tiles->SetControlsForNonTiling({220'000, 20'000, 300'000, 60'000});

    MixedPage  page;
    const auto hued = MakePtr<CFillSolid>(RGB(60, 140, 200));
    hued->SetBlendMode(Fill::Color);
    page.AddBox({20, 20, 100, 60}, RGB(220, 120, 60));
    page.AddBox({20, 20, 100, 60}, 0).brush  = MakePtr<CGDIBrush>(hued.get(), nullptr);
    page.AddBox({120, 20, 200, 60}, 0).brush = BrushOf(CCMYKColour(0xFF000000), 128); // its paper stays white
    // The oval has curved edges, so the picture in inks is clipped by a shape and not only placed
    // in a box.
    page.AddOval({220, 20, 300, 60}, 0).brush = MakePtr<CGDIBrush>(tiles.get(), nullptr);

    // The reference is again the page drawn in inks without a draw mode. Each of the four ways,
    // the tree in RGB included, must come within 1 of its channels.
    CBitmapRC direct(RC_ColourOrder::Cmyk);
    direct.Create(MixedPage::points, CBitmapRC::Depth32, MixedPage::paper);
    direct.Render(&page);
    const auto channels = direct.DetachCMYKBitmap();
    for (const int ink : {0, 1, 2, 3})
        for (const Printed& printed :
             PrintOnEveryRoad(page, CDrawModeSepCMYK{CDrawModeSepCMYK::SepColour(ink)}))
            for (const CPoint place : {CPoint(60, 40), {160, 40}, {260, 40}, {10, 10}})
                EXPECT_NEAR(BYTE(At(*printed.plate, place.x, place.y)),
                            255 - channels->GetView().Row(place.y)[4 * place.x + ink], 1)
                    << printed.road << ", plate " << ink << ", at " << place.x;
}

// Black overprints only while it is full black. A brightness of 50 lightens it, so it knocks the
// cyan out and leaves white; at 0 and -50 it stays full and the cyan beneath remains.
TEST(Plates, BlackThatIsBrightenedKnocksOut) {
    const CRect      page(0, 0, 90, 30);
    CDrawModeSepCMYK plate(CDrawModeSepCMYK::SepCyan);
    plate.AddOverPrintProcess(3);
    CBitmapRC context;
    ASSERT_TRUE(context.Create(page.Size(), CBitmapRC::Depth32));
    context.PushDrawMode(&plate);
    const auto fill = [&](const CCMYKColour& colour, const CRect& box) {
        const CBrushSession brush(&context, &colour);
        context.Rectangle(box);
    };
    fill(CCMYKColour(MakeKymc(255, 0, 0, 0)), page);
    for (const int brightness : {0, 50, -50}) {
        const CColourAttributes attributes(brightness, 0);
        context.PushColourAttributes(&attributes);
        fill(CCMYKColour(MakeKymc(0, 0, 0, 255)), CRect(30, 0, 60, 30));
        EXPECT_EQ(context.GetBitmap()->GetColAtPixel(45, 15) & 0xFFFFFF, brightness > 0 ? 0xFFFFFFu : 0u);
        context.PopColourAttributes();
        // Covers the page in cyan again for the next round, after the attributes are popped so
        // that they do not change this cyan.
        fill(CCMYKColour(MakeKymc(255, 0, 0, 0)), page);
    }
}

TEST(Plates, ANegativeIsThatOfTheFinishedPage) {
    MixedPage  page;
    const auto shadow = MakePtr<CFillSolid>(RGB(128, 128, 128));
    // Multiply tells the right order from the wrong one. In red, 200 times 128 is 100 of light,
    // whose negative is 155. Inverting both objects first would give 55 times 127, which is only
    // 27.
    shadow->SetBlendMode(Fill::Multiply);
    page.AddBox({20, 20, 200, 100}, RGB(200, 100, 50));
    page.AddBox({40, 40, 180, 80}, 0).brush     = MakePtr<CGDIBrush>(shadow.get(), nullptr);
    page.AddOval({220, 120, 300, 180}, 0).brush = BrushOf(CRGBColour(RGB(60, 140, 200)), 128); // over paper
    const auto picture                          = MakePtr<CLtBitmap>(CSize(8, 6), 24);
    picture->Clear(RGB(220, 160, 40));
    page.AddPicture({220, 20, 300, 80}, picture);
    const auto direct = page.DrawInContext();
    for (const Printed& printed : PrintOnEveryRoad(page, CDrawModeInvert())) {
        // The labels are compared as strings, since comparing the character pointers would compare
        // addresses.
        if (printed.road != std::string("context") && printed.road != std::string("tree in RGB"))
            continue; // inks multiply otherwise
        // The points are the plain box, the multiplied box, the picture, the half-transparent oval
        // and bare paper. The shifts pick each colour byte in turn, as this page is not grey.
        for (const CPoint place : {CPoint(30, 30), {100, 60}, {260, 50}, {260, 150}, {300, 200}})
            for (const int shift : {0, 8, 16})
                EXPECT_NEAR(BYTE(At(*printed.plate, place.x, place.y) >> shift),
                            255 - BYTE(At(*direct, place.x, place.y) >> shift), 2)
                    << printed.road << place.x << ' ' << shift;
    }
}

} // namespace
