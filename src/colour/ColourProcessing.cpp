/*
 * Applies brightness, contrast, recolouring, shade and draw mode to single colours, and
 * brightness, contrast and shade to bitmaps. Single colours go through Processing, built for one
 * call, whose paths Rgb for light and Kymc for ink take the steps in the same order. Bitmaps go
 * through MapChannels, which makes a table from a function of one byte and runs the clip rectangle
 * through it. For brightness, contrast and shade, ink counts as inverted light, so lighter means
 * less ink.
 */
#include "src/colour/ColourProcessing.h"

#include "platform/pixels/PixelRows.h"
#include "platform/pixels/PixelServices.h"
#include "src/bitmaps/Bitmap.h"
#include "src/colour/DrawMode.h"

namespace TovixGDI {

namespace {

// byte = function(byte) for the first channels of every pixel in the clip rectangle
template <int channels, class Function>
void MapChannels(CBitmap* bitmap, Function function) {
    const TovixPixels::View view       = bitmap ? bitmap->GetView() : TovixPixels::View();
    const int               pixelBytes = int(TovixPixels::RowBytes(view.layout, 1));
    // A palette index of one byte is less than the 3 or 4 channels asked for and stays as it is;
    // 16-bit channels would not fit a table of 256 levels.
    if (pixelBytes < channels || TovixPixels::IsWide(view.layout))
        return;

    BYTE table[256];
    for (int level = 0; level < 256; ++level)
        table[level] = BYTE(function(BYTE(level)));

    const CRect clip = bitmap->GetClipRect();
    ForRuns(view, CommonArea(view, view, &clip, &clip),
            [&](const TovixPixels::View&, const TovixPixels::Area& run) {
        BYTE*       pixel = view.Row(run.toY) + RowBytes(view.layout, run.toX);
        BYTE* const end   = pixel + run.width * pixelBytes;
        // One table serves all the channels, so their order does not matter. Bytes after them are
        // stepped over: with 4 bytes and 3 channels the fourth keeps its value.
        for (const int step = pixelBytes; pixel != end; pixel += step)
            for (int channel = 0; channel < channels; ++channel)
                pixel[channel] = table[pixel[channel]];
    });
}

int InRange(int shade) { return std::clamp(shade, -100, 100); }

// The arguments of one run through the chain
struct Processing {
    const CColourAttributes*   attributes;
    const CColour&             colour;
    const CColour*             recolour;
    const CDrawMode*           drawMode;
    int                        shade;
    const CGDIColourTransform* transform;

    // own may refer to the object that spot keeps alive, so spot must be declared, and thus
    // initialised, first. Without a linked spot, own is the colour itself.
    const std::unique_ptr<const CColour> spot = colour.GetLinkedSpot();
    const CColour&                       own  = spot ? *spot : colour;

    DWORD Rgb() const {
        const DWORD rgb = own.GetRGB(transform);
        BYTE        red = RedOf(rgb), green = GreenOf(rgb), blue = BlueOf(rgb);
        if (attributes && attributes->IsSet())
            for (BYTE* channel : {&red, &green, &blue})
                *channel = CColourAttributesHelper(*attributes).ApplyChannel(*channel);
        // For a plate the result is a grey: the lightness, tinted as the recolouring is, then
        // shaded and repeated in three bytes, so 0x40 becomes 0x404040. Recolouring and draw mode
        // are skipped.
        if (IsForItsPlate(drawMode, recolour)) {
            const int  tint  = std::clamp<int>(recolour->NewAsUnlinked()->GetTint(), 0, 100);
            const BYTE light = CColour::GetTintedColour(BYTE(Kernel::GreyLevel(red, green, blue)), tint);
            return CColour::GetTintedColour(light, InRange(shade)) * 0x010101;
        }
        if (recolour)
            ReColourRGB(*recolour, transform, &red, &green, &blue);
        ShadeRGB(shade, &red, &green, &blue);
        if (drawMode)
            drawMode->Process(&red, &green, &blue, transform, recolour, &own, shade);
        return RGB(red, green, blue);
    }

    // Of a colour in light that is recoloured only the shade counts: four inks would make too much of it.
    DWORD GetOwnInks() const {
        if (!recolour || own.IsCMYKPreferred())
            return own.GetKYMC(transform);
        // The darkness goes into the lowest byte and the other inks stay 0: white gives 255 - 255
        // = 0, black 255.
        const DWORD rgb = own.GetRGB();
        return 255 - Kernel::GreyLevel(RedOf(rgb), GreenOf(rgb), BlueOf(rgb));
    }

    DWORD Kymc() const {
        // Rgb returns a grey here, so its red byte is enough: light of 0x40 becomes 0xBF in all
        // four inks. The cast comes first because 255 * 0x01010101 does not fit an int.
        if (IsForItsPlate(drawMode, recolour))
            return DWORD(255 - RedOf(Rgb())) * 0x01010101;
        const DWORD kymc = GetOwnInks();
        BYTE cyan = CyanOf(kymc), magenta = MagentaOf(kymc), yellow = YellowOf(kymc), black = BlackOf(kymc);
        if (attributes && attributes->IsSet())
            for (BYTE* ink : {&cyan, &magenta, &yellow, &black})
                *ink = CColourAttributesHelper(*attributes).ApplyInk(*ink);
        if (recolour)
            ReColourKYMC(*recolour, transform, &cyan, &magenta, &yellow, &black);
        ShadeKYMC(shade, &cyan, &magenta, &yellow, &black);
        if (drawMode)
            drawMode->Process(&cyan, &magenta, &yellow, &black, transform, recolour, &own, shade);
        return MakeKymc(cyan, magenta, yellow, black);
    }
};

} // namespace

CColourAttributesHelper::CColourAttributesHelper(const CColourAttributes& attributes)
    : brightness(attributes.GetBrightness()), contrast(attributes.GetContrast()) {}

CColourAttributesHelper::CColourAttributesHelper(CBitmap* target, int newBrightness, int newContrast)
    : bitmap(target), brightness(newBrightness), contrast(newContrast) {}

// Contrast turns about the middle grey.
BYTE CColourAttributesHelper::ApplyChannel(BYTE level) const {
    // 64 bits, since contrast has no limit. Contrast 64 makes the scale 384: level 192 becomes 288
    // - 64 = 224, level 64 becomes 96 - 64 = 32, and 128 stays 128. Brightness is added before the
    // clamp.
    const int64_t scale = 256 + 2 * int64_t(contrast);
    return BYTE(std::clamp<int64_t>((level * scale >> 8) - contrast + brightness, 0, 255));
}

// With brightness 20 and no contrast, ink of 100 is light of 155, which becomes 175 and leaves 80
// of ink.
BYTE CColourAttributesHelper::ApplyInk(BYTE ink) const { return 255 - ApplyChannel(255 - ink); }

void CColourAttributesHelper::Apply() const {
    if (bitmap && bitmap->IsCMYK())
        ApplyCMYK();
    else
        ApplyRGB();
}

void CColourAttributesHelper::ApplyRGB() const {
    MapChannels<3>(bitmap, [this](BYTE level) { return ApplyChannel(level); });
}

void CColourAttributesHelper::ApplyCMYK() const {
    MapChannels<4>(bitmap, [this](BYTE ink) { return ApplyInk(ink); });
}

void CShadeHelper::Apply() const {
    if (!bitmap || shade == 0)
        return;
    const bool inks        = bitmap->IsCMYK();
    // Darkening takes light towards 0 but ink towards 255. Shade -40 keeps 60 percent: light of
    // 200 becomes 120, while ink of 200 lacks 55, keeps 33 of that gap and becomes 222.
    const bool towardsZero = (shade < 0) != inks;
    const int  kept        = 100 - std::abs(InRange(shade));
    const auto shaded      = [=](BYTE level) {
        return towardsZero ? level * kept / 100 : 255 - (255 - level) * kept / 100;
    };
    if (inks)
        MapChannels<4>(bitmap, shaded);
    else
        MapChannels<3>(bitmap, shaded);
}

void ShadeRGB(int shade, BYTE* red, BYTE* green, BYTE* blue) {
    for (BYTE* channel : {red, green, blue})
        *channel = CColour::GetTintedColour(*channel, InRange(shade));
}

// The sign is turned because a lighter shade must take ink away.
void ShadeKYMC(int shade, BYTE* cyan, BYTE* magenta, BYTE* yellow, BYTE* black) {
    for (BYTE* ink : {cyan, magenta, yellow, black})
        *ink = CColour::GetTintedColour(*ink, -InRange(shade));
}

int GetShadeOfFullInk(const CColourAttributes* attributes, int shade) {
    if (!attributes || !attributes->IsSet())
        return shade;
    // Full ink goes through both steps to see what is left. Brightness 51 without contrast or
    // shade leaves 204, which is 80 percent, so the answer is 20. Full ink cannot grow, so this
    // result is never below 0.
    const BYTE left =
        CColour::GetTintedColour(CColourAttributesHelper(*attributes).ApplyInk(255), -InRange(shade));
    return 100 - left * 100 / 255;
}

void ReColourRGB(const CColour& colour, const CGDIColourTransform* transform, BYTE* red, BYTE* green,
                 BYTE* blue) {
    const DWORD rgb = colour.GetRGB(transform);
    int         r = RedOf(rgb), g = GreenOf(rgb), b = BlueOf(rgb);
    // Recolour takes the new colour in r, g and b and leaves the result there, so the channels are
    // written from them afterwards.
    Kernel::Recolour(*red, *green, *blue, r, g, b);
    *red   = BYTE(r);
    *green = BYTE(g);
    *blue  = BYTE(b);
}

void ReColourKYMC(const CColour& colour, const CGDIColourTransform* transform, BYTE* cyan, BYTE* magenta,
                  BYTE* yellow, BYTE* black) {
    const DWORD kymc = colour.GetKYMC(transform);
    int         c = CyanOf(kymc), m = MagentaOf(kymc), y = YellowOf(kymc), k = BlackOf(kymc);
    Kernel::Recolour(*cyan, *magenta, *yellow, *black, c, m, y, k);
    *cyan    = BYTE(c);
    *magenta = BYTE(m);
    *yellow  = BYTE(y);
    *black   = BYTE(k);
}

std::unique_ptr<CRGBColour> CreateProcessedRGBColour(const CColourAttributes* attributes,
                                                     const CColour& colour, const CColour* recolour,
                                                     const CDrawMode* drawMode, int shade,
                                                     const CGDIColourTransform* transform) {
    // The struct refers to the arguments and lasts until this statement ends; the new colour takes
    // just the finished word.
    return std::make_unique<CRGBColour>(
        Processing{attributes, colour, recolour, drawMode, shade, transform}.Rgb());
}

std::unique_ptr<CCMYKColour> CreateProcessedCMYKColour(const CColourAttributes* attributes,
                                                       const CColour& colour, const CColour* recolour,
                                                       const CDrawMode* drawMode, int shade,
                                                       const CGDIColourTransform* transform) {
    return std::make_unique<CCMYKColour>(
        Processing{attributes, colour, recolour, drawMode, shade, transform}.Kymc());
}

DWORD GetProcessedColourValue(const CColourAttributes* attributes, const CGDIColourTransform* transform,
                              bool cmyk, const CColour& colour, const CColour* recolour,
                              const CDrawMode* drawMode, int shade) {
    // transform is the second parameter here but the last value in this list.
    const Processing processing{attributes, colour, recolour, drawMode, shade, transform};
    return cmyk ? processing.Kymc() : processing.Rgb();
}

} // namespace TovixGDI
