#pragma once

namespace TovixGDI {

// In a CGDIArchive
namespace ColourRecord {
enum Id : int { Mono = 300, Rgb = 301, Cmyk = 302, Pantone = 303, Hsl = 306, Registration = 307 };
}

constexpr int colourClassSchema = 10;

} // namespace TovixGDI
