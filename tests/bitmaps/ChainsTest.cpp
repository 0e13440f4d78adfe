/*
 * Draws one scene twice for each seed, in a layout picked by the generator and in 32-bit Bgr, then
 * puts both through the same four random steps. After each step the size, the resolution and the
 * look of the two must still agree. The generator is seeded, so the story printed with a failure
 * names the seed and the steps that replay it. Looks are compared over a coloured ground, which
 * makes holes and partial alpha count as well as colours.
 */
#include "platform/base/Numbers.h"
#include "platform/gdi/DeviceContext.h"
#include "platform/pixels/ColourRows.h"
#include "platform/pixels/PixelServices.h"
#include "src/bitmaps/Copies.h"
#include "src/bitmaps/SupportedFormats.h"
#include "tests/bitmaps/Samples.h"

#include <array>
#include <functional>
#include <random>

// What hosts do with pictures comes in chains. A picture in any layout must go through them as the same
// picture does in 32 bits: with its lines, its greys, its holes and its size on paper.

namespace TovixGDI {
namespace {

namespace Format = Kernel::SupportedFormat;

constexpr CSize    PictureSize(96, 64);
constexpr COLORREF Ground = RGB(120, 200, 250), Magenta = RGB(248, 0, 248), White = RGB(255, 255, 255);

// A disc with thin lines on paper, or on nothing; by entries of the palette below
const std::vector<COLORREF> colours{Magenta, RGB(250, 250, 240), RGB(200, 40, 40), RGB(20, 30, 60)};

// The lines come first and so cross the disc, which has radius 20 around (60, 30): (60, 27) is in
// a line row and gives 3, (60, 30) gives 2. The rest is entry 0 for a hole or 1 for paper.
uint64_t EntryAt(int x, int y, bool cutOut) {
    if (y % 8 == 3 && x > 8 && x < 88)
        return 3;
    return (x - 60) * (x - 60) + (y - 30) * (y - 30) < 400 ? 2 : cutOut ? 0 : 1;
}

CPtr<CBitmap> MakePicture(Layout layout, bool cutOut) {
    Words entries;
    for (int y = 0; y < PictureSize.cy; ++y)
        for (int x = 0; x < PictureSize.cx; ++x)
            entries.push_back(EntryAt(x, y, cutOut));
    // Layouts without a palette start from 8-bit indices too, so that each variant comes from the
    // same entries.
    const int  depth   = IsPalette(layout) ? Describe(layout).bitsPerPixel : 8;
    const auto indexed = MakeIndexed(PictureSize.cx, PictureSize.cy, depth, colours, entries);
    // The two resolutions differ so that a turn which forgets to swap them is noticed.
    indexed->SetResolution(300, 150);
    if (cutOut)
        indexed->SetTransparentColour(PALETTEINDEX(0));
    if (IsPalette(layout))
        return indexed;

    const auto direct = MakePtr<CLtBitmap>(PictureSize, 32);
    Kernel::CopyPixels(*direct, indexed->GetSourceView());
    direct->SetTransparent(cutOut);
    direct->SetResolution(300, 150);
    // Opaque pictures, and layouts with alpha or another colour model, come straight from the
    // 32-bit copy. What is left is a cut-out Bgr picture without alpha, which needs a key colour.
    if (!cutOut || Describe(layout).alpha || Describe(layout).model != TovixPixels::Model::Bgr)
        return CloneToSupported(direct.get(), GetFormat(layout), true, true, White);

    const auto keyed = MakePtr<CLtBitmap>(PictureSize, Describe(layout).bitsPerPixel);
    // Holes are filled with Magenta, which the scene uses nowhere else, and Magenta is then made
    // the key.
    Kernel::CopyPixels(*keyed, *CloneToSupported(direct.get(), Format::Bgr24, true, false, Magenta));
    keyed->SetResolution(300, 150);
    keyed->SetTransparentColour(Magenta);
    return keyed;
}

// On a coloured ground
std::vector<DWORD> LookOf(const CBitmap& bitmap) {
    std::vector<DWORD> look = ColoursOf(bitmap);
    for (int y = 0, i = 0; y < bitmap.Height(); ++y)
        for (int x = 0; x < bitmap.Width(); ++x, ++i) {
            const unsigned alpha = bitmap.GetAlphaAtPixel(x, y);
            // Ordinary blending with the ground: a channel of 200 at alpha 128 over 120 gives (200
            // * 128 + 120 * 127) / 255 = 160. At alpha 0 only the ground is left, so the colour
            // stored under a hole does not matter.
            const auto     mix   = [&](int channel) {
                return (TovixPixels::Channel(look[i], channel) * alpha +
                        TovixPixels::Channel(Ground, channel) * (255 - alpha)) /
                       255;
            };
            look[i] = RGB(mix(0), mix(1), mix(2));
        }
    return look;
}

// The mean difference of their colours, or of their lightness when one of them has nothing else
double Differ(const CBitmap& a, const CBitmap& b, bool inGreys) {
    // Both bitmaps must have the same size, since the loop runs by the first; the test asserts
    // this before it calls here.
    const std::vector<DWORD> first = LookOf(a), second = LookOf(b);
    double                   sum = 0;
    for (size_t i = 0; i < first.size(); ++i) {
        std::array<int, 3> change;
        for (int channel = 0; channel < 3; ++channel)
            change[channel] =
                int(TovixPixels::Channel(first[i], channel)) - int(TovixPixels::Channel(second[i], channel));
        const auto [red, green, blue] = change;
        // In greys, opposite changes may cancel out, as they do in lightness: (30, -10, 0) counts
        // as 3.1, but as 13.3 in colours.
        sum += inGreys ? std::abs(0.3 * red + 0.59 * green + 0.11 * blue)
                       : (std::abs(red) + std::abs(green) + std::abs(blue)) / 3.0;
    }
    return sum / double(first.size());
}

struct Step {
    std::string                                        name;
    std::function<CPtr<CBitmap>(const CPtr<CBitmap>&)> apply;
};

template <class Change>
auto InPlace(Change change) {
    // Holds the change by value, because the step outlives the call that makes it, and works on a
    // clone, so the caller's bitmap stays as it was.
    return [change](const CPtr<CBitmap>& bitmap) {
        const CPtr<CLtBitmap> copy = AsLtBitmap(bitmap->Clone());
        change(*copy);
        return CPtr<CBitmap>(copy);
    };
}

Step ChooseStep(std::mt19937& random, CSize size) {
    // Drawn before the step is chosen and captured by value, so that picture and model get the
    // same turn or format.
    const int number = int(random() % 8);
    // Scaling, case 0, is offered only while both sides exceed 40, which keeps repeated scaling
    // from wearing the picture down to nothing. Otherwise the choice runs from 1 to 8, where 8 is
    // the default branch.
    switch (size.cx > 40 && size.cy > 40 ? random() % 9 : 1 + random() % 8) {
    case 0:
        return {"scaled", [=](const auto& bitmap) {
                    return CreateScaledCopy(*bitmap, {size.cx * 2 / 3, size.cy / 2}, ResampleOption::Smooth);
                }};
    case 1:
        return {"upright from " + std::to_string(number + 1), [=](const CPtr<CBitmap>& bitmap) {
                    const CPtr<CBitmap> turned = bitmap->Clone();
                    turned->ExifRotate(TovixIMG::Orientation(number + 1));
                    return turned;
                }};
    case 2:
        return {"turned freely", InPlace([=](CLtBitmap& bitmap) {
                    bitmap.IsTransparent(); // or the new corners would decide it
                    bitmap.Rotate(1000 * (number + 1));
                })};
    case 3:
        return {"copied", [](const auto& bitmap) { return MakePtr<CLtBitmap>(*bitmap, false); }};
    case 4:
        return {"through the clipboard", InPlace([](CLtBitmap& bitmap) {
                    const HGLOBAL block = bitmap.CreateAsDib();
                    EXPECT_TRUE(bitmap.CreateFromHglobal(block));
                    // Reading the block does not take it over, so it is freed here.
                    GlobalFree(block);
                })};
    case 5:
        return {"painted", [](const CPtr<CBitmap>& bitmap) {
                    const auto page = MakePtr<CLtBitmap>(bitmap->Size(), 24);
                    page->Clear(White);
                    AsLtBitmap(bitmap)->PaintToDevice(page->GetBitmapDC(), CRect({}, page->Size()),
                                                      CRect({}, page->Size()));
                    // The new page knows nothing of the source's resolution, which the test
                    // compares after the step.
                    page->SetDotsPerInch(bitmap->GetDotsPerInch());
                    return page;
                }};
    case 6:
        return {"stored", InPlace([](CLtBitmap& bitmap) {
                    CLtBitmap read;
                    EXPECT_TRUE(FromXml(read, ToXml(bitmap)));
                    EXPECT_TRUE(bitmap.CreateFromLtBitmap(&read));
                })};
    case 7:
        return {"resized", [=](const CPtr<CBitmap>& bitmap) {
                    const CSize wider(size.cx * 3 / 2, size.cy);
                    if (bitmap->IsTransparentIndexed()) // its holes would get hard edges
                        return CreateScaledCopy(*bitmap, wider, ResampleOption::Smooth);
                    return bitmap->CreateResizedClone(wider.cx, wider.cy, ResampleOption::Smooth);
                }};
    default:
        constexpr Format::Type formats[] = {Format::Bgr24,  Format::Rgb32,   Format::Bgr48,   Format::Bgr64,
                                            Format::Cmyk32, Format::Cmyka40, Format::GreyA16, Format::Grey8};
        return {"in format " + std::to_string(formats[number]), [=](const CPtr<CBitmap>& bitmap) {
                    const bool keyed = bitmap->IsTransparentIndexed(); // and would stay so in its own format
                    // The key becomes real alpha first, so that the conversion sees holes and not
                    // a colour.
                    const CPtr<CBitmap> source = keyed ? CopyWithAlpha(*bitmap) : bitmap;
                    return CloneToSupported(source.get(), formats[number], true, true, White);
                }};
    }
}

constexpr unsigned seeds = 400;

TEST(Chains, APictureInAnyLayoutGoesThroughThemAsItDoesInColours) {
    for (unsigned seed = 1; seed <= seeds; ++seed) {
        std::mt19937 random(seed);
        const auto   layout = Layout(1 + random() % int(Layout::GreyA32));
        const bool   cutOut = random() % 2;
        // One bit cannot hold the four entries of the scene.
        if (layout == Layout::Pal1 || layout == Layout::Cmyk32A8)
            continue;
        CPtr<CBitmap> picture = MakePicture(layout, cutOut), model = MakePicture(Layout::Bgr32, cutOut);
        ASSERT_TRUE(picture && model);
        std::string story = "seed " + std::to_string(seed) + ", layout " + std::to_string(int(layout)) +
                            (cutOut ? ", cut out" : "");
        if (!cutOut && picture->IsTransparent())
            continue;                            // its class never calls itself opaque
        // The model loses its holes in the same way, on white, or the two would differ from the
        // start.
        if (cutOut && !picture->IsTransparent()) // it lost its hole at its making
            model = CloneToSupported(model.get(), Format::Bgr24, true, true, White);

        bool inGreys = picture->IsMono();
        for (int i = 0; i < 4; ++i) {
            const Step step = ChooseStep(random, picture->Size());
            story += ", " + step.name;
            picture = step.apply(picture);
            model   = step.apply(model);
            ASSERT_TRUE(picture && model) << story;
            // Once grey, the picture never gets its colours back, even in a later colour format,
            // so the flag is never reset.
            inGreys = inGreys || picture->IsMono();
            ASSERT_EQ(picture->Size(), model->Size()) << story;
            EXPECT_NEAR(picture->GetSafeXResolution(), model->GetSafeXResolution(), 2) << story;
            EXPECT_NEAR(picture->GetSafeYResolution(), model->GetSafeYResolution(), 2) << story;
            // The limit is a mean over the picture, in steps of 0 to 255, so a few badly placed
            // edge pixels pass while a lost hole or line pattern should not.
            ASSERT_LT(Differ(*picture, *model, inGreys), 12) << story; // few colours have hard edges
        }
    }
}

} // namespace
} // namespace TovixGDI
