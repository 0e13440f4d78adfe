// The blend functions B(backdrop, source) of ISO 32000-1, 11.3.5, on bytes of light.
// Both drawing roads build on them; each adds its own few departures.
#pragma once

#include "src/pixelops/Lanes.h"
#include "src/pixelops/NegativeModes.h"

namespace TovixGDI::lanes {
namespace {

// ---- Separable modes: each channel by itself

TOVIX_INLINE Ints BlendScreen(Ints backdrop, Ints source) {
    return backdrop + source - Div255(Times(backdrop, source));
}

TOVIX_INLINE Ints BlendColorDodge(Ints backdrop, Ints source) {
    const Ints lightened = Quotient(Times(backdrop, All(255)), Max(255 - source, All(1)));
    return (source == 255) | (lightened > 255) ? All(255) : lightened;
}

TOVIX_INLINE Ints BlendHardLight(Ints backdrop, Ints source) {
    return source < 128 ? Div255(Times(backdrop, 2 * source))
                        : BlendScreen(backdrop, (2 * source - 255) & 255);
}

TOVIX_INLINE Ints BlendSoftLight(Ints backdrop, Ints source) {
    // D(x): ((16 x - 12) x + 4) x up to a quarter, from there on the root
    const Ints cubic    = Div255Sq((Times(16 * backdrop - 12 * 255, backdrop) + 4 * 255 * 255) * backdrop);
    const Ints raised   = backdrop <= 64 ? cubic : SquareRoot(256 * backdrop);
    const Ints strength = 2 * source - 255;
    const Ints darker   = backdrop - Div255Sq(-strength * Times(255 - backdrop, backdrop));
    const Ints lighter  = backdrop + Div255(Times(raised - backdrop, Max(strength, All(0))));
    return source < 128 ? darker : lighter;
}

TOVIX_INLINE Ints BlendExclusion(Ints backdrop, Ints source) {
    const Ints twice = Times(2 * backdrop, source); // beyond 255 * 255 Div255 would be too small
    return backdrop + source - (twice < 255 * 255 ? Div255(twice) : Quotient(twice + 127, All(255)));
}

template <Fill::BlendMode mode>
TOVIX_INLINE Ints BlendChannel(Ints backdrop, Ints source) {
    static_assert(Fill::IsSeparable(mode));
    switch (int(mode)) {
    case Fill::Darken:
        return Min(backdrop, source);
    case Fill::Multiply:
        return Div255(Times(backdrop, source));
    case Fill::ColorBurn:
        return 255 - BlendColorDodge(255 - backdrop, 255 - source);
    case Fill::Lighten:
        return Max(backdrop, source);
    case Fill::Screen:
        return BlendScreen(backdrop, source);
    case Fill::ColorDodge:
        return BlendColorDodge(backdrop, source);
    case Fill::Overlay:
        return BlendHardLight(source, backdrop);
    case Fill::SoftLight:
        return BlendSoftLight(backdrop, source);
    case Fill::HardLight:
        return BlendHardLight(backdrop, source);
    case Fill::Difference:
        return Max(backdrop, source) - Min(backdrop, source);
    case Fill::Exclusion:
        return BlendExclusion(backdrop, source);
    case Fill::NegativeSoftLight:
        return 255 - BlendSoftLight(255 - backdrop, 255 - source);
    case Fill::NegativeDifference:
        return 255 - BlendChannel<Fill::Difference>(backdrop, source); // of the complements, it is the same
    case Fill::NegativeExclusion:
        return 255 - BlendExclusion(255 - backdrop, 255 - source);
    default:
        return source;
    }
}

// ---- Non-separable modes: the colour as a whole

struct Light {
    Ints red, green, blue;
};

TOVIX_INLINE Ints Least(const Light& colour) { return Min(Min(colour.red, colour.green), colour.blue); }
TOVIX_INLINE Ints Most(const Light& colour) { return Max(Max(colour.red, colour.green), colour.blue); }
TOVIX_INLINE Ints Sat(const Light& colour) { return Most(colour) - Least(colour); }

// 30, 59 and 11 per cent, to the nearest; no channel is negative
TOVIX_INLINE Ints Lum(const Light& colour) {
    const Ints sum = Times(colour.red, All(30)) + Times(colour.green, All(59)) + Times(colour.blue, All(11));
    return Times(sum + 50, All(5243)) >> 19;
}

TOVIX_INLINE Light SetSat(const Light& colour, Ints saturation) {
    const Ints least   = Least(colour);
    const Ints range   = Max(Sat(colour), All(1));
    const auto stretch = [&](Ints value) TOVIX_INLINE_LAMBDA {
        return Quotient(Times(value - least, saturation), range);
    };
    return {stretch(colour.red), stretch(colour.green), stretch(colour.blue)};
}

// Pulls a shifted colour towards its luminosity until it fits. Its channels lie at most 255 apart, so it
// never sticks out at both ends.
TOVIX_INLINE Light BlendClipColor(const Light& colour, Ints luminosity) {
    const Ints least     = Least(colour);
    const Ints most      = Most(colour);
    const Ints below     = least < 0;
    const Ints sticksOut = below | (most > 255);
    const Ints room      = below ? luminosity : 255 - luminosity;
    const Ints reach     = Max(below ? luminosity - least : most - luminosity, All(1));
    const auto pull      = [&](Ints value) TOVIX_INLINE_LAMBDA {
        return sticksOut ? luminosity + Quotient(Times(value - luminosity, room), reach) : value;
    };
    return {pull(colour.red), pull(colour.green), pull(colour.blue)};
}

TOVIX_INLINE Light SetLum(const Light& colour, Ints luminosity) {
    const Ints shift = luminosity - Lum(colour);
    return BlendClipColor({colour.red + shift, colour.green + shift, colour.blue + shift}, luminosity);
}

template <Fill::BlendMode mode>
TOVIX_INLINE Light BlendLight(const Light& backdrop, const Light& source) {
    switch (mode) {
    case Fill::Hue:
        return SetLum(SetSat(source, Sat(backdrop)), Lum(backdrop));
    case Fill::Saturation:
        return SetLum(SetSat(backdrop, Sat(source)), Lum(backdrop));
    case Fill::Color:
        return SetLum(source, Lum(backdrop));
    default:
        return SetLum(backdrop, Lum(source));
    }
}

// ---- Whole colours as pixels store them: blue, green, red, or cyan, magenta, yellow, black

template <int count>
struct Channels {
    Ints value[count];

    TOVIX_INLINE Ints&       operator[](int index) { return value[index]; }
    TOVIX_INLINE const Ints& operator[](int index) const { return value[index]; }
};

// The colour whose channel i is channel(i)
template <int count, class Function>
TOVIX_INLINE Channels<count> EachChannel(Function channel) {
    if constexpr (count == 3)
        return {{channel(0), channel(1), channel(2)}};
    else
        return {{channel(0), channel(1), channel(2), channel(3)}};
}

template <int count>
TOVIX_INLINE Channels<count> Unpack(Ints pixels) {
    return EachChannel<count>([&](int i) TOVIX_INLINE_LAMBDA { return Channel(pixels, i); });
}

// Three channels take their fourth byte from `others`.
template <int count>
TOVIX_INLINE Ints Pack(const Channels<count>& colour, Ints others) {
    return Pack(colour[0], colour[1], colour[2], count == 4 ? colour[count - 1] : Channel(others, 3));
}

template <Fill::BlendMode mode>
TOVIX_INLINE Channels<3> BlendNonSeparable(const Channels<3>& backdrop, const Channels<3>& source) {
    const Light light =
        BlendLight<mode>({backdrop[2], backdrop[1], backdrop[0]}, {source[2], source[1], source[0]});
    return {{light.blue, light.green, light.red}};
}

// Cyan, magenta and yellow go by their complements; black comes with the luminosity (11.3.5.3).
template <Fill::BlendMode mode>
TOVIX_INLINE Channels<4> BlendNonSeparable(const Channels<4>& backdrop, const Channels<4>& source) {
    const Light light = BlendLight<mode>({255 - backdrop[0], 255 - backdrop[1], 255 - backdrop[2]},
                                         {255 - source[0], 255 - source[1], 255 - source[2]});
    const Ints  black = mode == Fill::Luminosity ? source[3] : backdrop[3];
    return {{255 - light.red, 255 - light.green, 255 - light.blue, black}};
}

} // namespace
} // namespace TovixGDI::lanes
