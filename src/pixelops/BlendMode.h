// The seventeen ways in which paint meets what lies under it.
#pragma once

namespace TovixGDI::Fill {

// The numbers stand in files. All but Erase are the blend modes of ISO 32000-1, 11.3.5.
enum BlendMode : int {
    Normal     = 0,
    Darken     = 1,
    Multiply   = 2,
    ColorBurn  = 3,
    Lighten    = 4,
    Screen     = 5,
    ColorDodge = 6,
    Overlay    = 7,
    SoftLight  = 8,
    HardLight  = 9,
    Difference = 10,
    Exclusion  = 11,
    Hue        = 12,
    Saturation = 13,
    Color      = 14,
    Luminosity = 15,
    Erase      = 16 // leaves paper, and what lies on it: push a blend background first
};

constexpr int BlendModeCount = 17;

// Output devices know these, and get what has another one as a picture.
constexpr bool IsStandard(BlendMode mode) { return mode >= Normal && mode <= Luminosity; }

// Each channel by itself. The others need the colour as a whole.
constexpr bool IsSeparable(BlendMode mode) { return mode < Hue || mode > Luminosity; }

// On the plate of a spot colour the others are Normal (ISO 32000-1, 11.7.4.2).
constexpr bool WorksOnOneInk(BlendMode mode) {
    return IsSeparable(mode) && mode != Difference && mode != Exclusion;
}

// A number from a file or a host as a mode: what names none is Normal.
constexpr BlendMode ValidBlendMode(int mode) {
    return mode >= 0 && mode < BlendModeCount ? BlendMode(mode) : Normal;
}

} // namespace TovixGDI::Fill
