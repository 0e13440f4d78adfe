#pragma once

namespace TovixGDI {

// In the string table
namespace ColourText {
enum Id : unsigned {
    Mono            = 2,
    Registration    = 3,
    Rgb             = 4,
    Hsl             = 5,
    Cmyk            = 6,
    NormalPrint     = 7,
    NameWithTint    = 39,
    RgbBlend        = 447,
    CmykBlend       = 448,
    FirstStoredName = 563,
    FirstShownName  = 588
};
}

// In a CGDIArchive
namespace ColourRecord {
enum Id : int { Mono = 300, Rgb = 301, Cmyk = 302, Pantone = 303, Hsl = 306, Registration = 307 };
}

constexpr int colourClassSchema = 10;

} // namespace TovixGDI
