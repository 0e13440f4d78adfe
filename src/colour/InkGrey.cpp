#include "src/colour/InkGrey.h"

#include "src/colour/ColourChain.h"

namespace TovixGDI {
namespace {

// A KYMC word
template <class BlackInkOf>
DWORD GetInks(GreyRule rule, BYTE level, BlackInkOf blackInkOf) {
    constexpr BYTE half = 128;
    if (rule == GreyRule::BlackInk)
        return blackInkOf(level);
    if (rule == GreyRule::Burning)
        return MakeKymc(254, 254, 254, 255);
    if (rule == GreyRule::HardLight && level < half)
        return MakeKymc(half, half, half, BYTE(half + blackInkOf(BYTE(2 * level)) / 2));
    return (255u - level) * 0x01010101;
}

} // namespace

GreyRule GetGreyRule(Fill::BlendMode mode, BYTE level, BurntPaper paper) {
    switch (mode) {
    case Fill::ColorBurn:
        return level == 0 && paper != BurntPaper::Stays ? GreyRule::BlackInk : GreyRule::AllInks;
    case Fill::Lighten:
    case Fill::Screen:
    case Fill::ColorDodge:
    case Fill::Overlay:
    case Fill::SoftLight:
    case Fill::Difference:
    case Fill::Exclusion:
        return GreyRule::AllInks;
    case Fill::HardLight:
        return GreyRule::HardLight;
    default:
        return GreyRule::BlackInk;
    }
}

DWORD InkGrey::_GetKYMC(const CGDIColourTransform* transform) const {
    if (rule == GreyRule::Mixed)
        return ColourChain(transform, COLOR_RGB, COLOR_CMYK)(GetRGB());
    return GetInks(rule, RedOf(GetRGB()),
                   [&](BYTE level) { return BlackOf(CRGBColour(level * 0x010101u).GetKYMC(transform)); });
}

GreyInks GetInksOfGreyPicture(Fill::BlendMode mode, BurntPaper paper) {
    GreyInks inks;
    for (int level = 0; level < 256; ++level)
        inks[level] = ReverseInks(GetInks(GetGreyRule(mode, BYTE(level), paper), BYTE(level),
                                          [](BYTE light) { return BYTE(255 - light); }));
    return inks;
}

GreyInks GetInksOfGreyColours(Fill::BlendMode mode, const CGDIColourTransform* transform) {
    GreyInks inks;
    for (int level = 0; level < 256; ++level)
        inks[level] =
            InkGrey(BYTE(level), GetGreyRule(mode, BYTE(level), BurntPaper::Stays), 255).GetCMYK(transform);
    return inks;
}

} // namespace TovixGDI
