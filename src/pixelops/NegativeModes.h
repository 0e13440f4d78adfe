// What blend modes become in a negative, where all light is turned round.
#pragma once

#include "src/pixelops/BlendMode.h"

namespace TovixGDI::Fill {

// For these no mode does it. They are blended like the others, but no host and no file names them.
constexpr BlendMode NegativeSoftLight  = BlendMode(BlendModeCount);
constexpr BlendMode NegativeDifference = BlendMode(BlendModeCount + 1);
constexpr BlendMode NegativeExclusion  = BlendMode(BlendModeCount + 2);

constexpr int BlendFunctionCount = BlendModeCount + 3;

constexpr BlendMode ValidBlendFunction(int mode) {
    return mode >= 0 && mode < BlendFunctionCount ? BlendMode(mode) : Normal;
}

constexpr BlendMode InNegative(BlendMode mode) {
    switch (mode) {
    case Darken:
        return Lighten;
    case Lighten:
        return Darken;
    case Multiply:
        return Screen;
    case Screen:
        return Multiply;
    case ColorBurn:
        return ColorDodge;
    case ColorDodge:
        return ColorBurn;
    case SoftLight:
        return NegativeSoftLight;
    case Difference:
        return NegativeDifference;
    case Exclusion:
        return NegativeExclusion;
    default: // the others treat light and dark alike
        return mode;
    }
}

} // namespace TovixGDI::Fill
