#include "src/colour/HSLColour.h"

#include "platform/base/Resources.h"
#include "platform/base/Text.h"
#include "platform/base/TextIds.h"
#include "platform/common/Interpolater.h"
#include "platform/objects/Archive.h"
#include "platform/objects/Fields.h"
#include "platform/pixels/CMYKMapper.h"
#include "src/colour/ColourVisitor.h"

#include <algorithm>
#include <cmath>

namespace TovixGDI {

TOVIX_CLASS_IMPL(CHSLColour, CColour::GetThisClass(), colourClassSchema)

// The formulas truncate, so the order of their operations decides the last level of stored colours. That is
// why they are not those of Kernel::HSLToRGB, which rounds.
namespace {

// Into 0 to 360; whole turns forwards end at 360.
double WrapHue(double hue) {
    if (hue >= 0 && hue <= 360)
        return hue;
    const double rest = std::isfinite(hue) ? std::fmod(hue, 360) : 0;
    return rest < 0 || (rest == 0 && hue > 0) ? rest + 360 : rest;
}

double ShareAtHue(double least, double most, double hue) {
    hue = WrapHue(hue);
    if (hue < 60)
        return least + (most - least) * (hue * (1.0 / 60));
    if (hue < 180)
        return most;
    if (hue < 240)
        return least + (most - least) * ((240 - hue) * (1.0 / 60));
    return least;
}

} // namespace

CHSLColour::CHSLColour(double degrees, double sat, double lum, CString colourName, short colourTint)
    : ValueColour(std::move(colourName), colourTint), hue(degrees), saturation(sat), lightness(lum) {}

CHSLColour::CHSLColour(DWORD rgb, CString colourName, short colourTint)
    : ValueColour(std::move(colourName), colourTint) {
    CHSLColour::SetRGB(rgb);
}

void CHSLColour::Set(double degrees, double sat, double lum) {
    hue        = degrees;
    saturation = sat;
    lightness  = lum;
}

DWORD CHSLColour::GetUntintedRGB() const {
    const double most =
        lightness <= 0.5 ? lightness * (1 + saturation) : lightness + saturation - lightness * saturation;
    const double least = 2 * lightness - most;
    const auto   level = [&](double turn) {
        return BYTE(ToInt((saturation == 0 ? lightness : ShareAtHue(least, most, hue + turn)) * 255));
    };
    return RGB(level(120), level(0), level(-120));
}

DWORD CHSLColour::GetUntintedKYMC() const {
    return Kernel::CMYKMapper::Current().RgbToKymc(GetUntintedRGB());
}

void CHSLColour::SetRGB(DWORD rgb) {
    const double red   = RedOf(rgb) * (1.0 / 255);
    const double green = GreenOf(rgb) * (1.0 / 255);
    const double blue  = BlueOf(rgb) * (1.0 / 255);
    const double most  = std::max({red, green, blue});
    const double least = std::min({red, green, blue});
    const double range = most - least;

    Set(0, 0, (most + least) * 0.5);
    if (range == 0)
        return;
    saturation = range / (lightness < 0.5 ? most + least : 2 - most - least);

    double sixths = 4 + (red - green) / range;
    if (red == most)
        sixths = (green - blue) / range;
    else if (green == most)
        sixths = 2 + (blue - red) / range;
    hue = WrapHue(sixths * 60);
}

std::unique_ptr<CColour> CHSLColour::MakeTween(const CColour* other, const TCInterpolater* place) const {
    const auto* end = dynamic_cast<const CHSLColour*>(other);
    if (!end || !place || !place->hsl)
        return CColour::MakeTween(other, place);
    return MakeHueTween(*end, *place, short(place->Between(tint, end->tint)));
}

std::unique_ptr<CHSLColour> CHSLColour::MakeHueTween(const CHSLColour& end, const TCInterpolater& place,
                                                     short tweenTint) const {
    const auto [degrees, sat, lum] =
        place.BetweenHSL({GetHue(), GetSat(), GetLum()}, {end.GetHue(), end.GetSat(), end.GetLum()});
    return std::make_unique<CHSLColour>(degrees, sat, lum, CString(), tweenTint);
}

void CHSLColour::Accept(CColourVisitor* visitor) { visitor->VisitHSLColour(this); }

CString CHSLColour::GetDisplayName() const {
    return Format(LoadLocalisedString(TextId::HslColour), ToInt(GetHue()), ToInt(GetSat() * 100),
                  ToInt(GetLum() * 100));
}

void CHSLColour::SerializeValue(CArchive& archive) {
    TCFF::Serialize(archive, hue);
    TCFF::Serialize(archive, saturation);
    TCFF::Serialize(archive, lightness);
}

const TovixFields::List<CHSLColour>& CHSLColour::Fields() {
    using TovixFields::Field;
    static const TovixFields::List<CHSLColour> list{Field(&CHSLColour::hue, "hue").Always(),
                                                    Field(&CHSLColour::saturation, "sat").Always(),
                                                    Field(&CHSLColour::lightness, "lum").Always()};
    return list;
}

} // namespace TovixGDI
