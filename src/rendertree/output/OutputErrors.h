/*
 * Names the causes for which a page is given up, as constants that pair a number with a text.
 */
#pragma once

// Why a tree's page was abandoned: the number that OnError gets, and what the log says
namespace TovixGDI::OutputError {

// The text tells causes apart where the number does not, so a report needs both. It points to a
// string literal, which nobody has to free.
struct Cause {
    int         number;
    const char* reason;
};

inline constexpr Cause RasterRefused{237, "the device refused a raster"};
inline constexpr Cause NoPlate{324, "no memory for a plate"};
inline constexpr Cause FillRefused{351, "the device refused a filled shape"};
inline constexpr Cause BentShapeRefused{362, "the device refused a bent shape"};
inline constexpr Cause TextRefused{365, "the device refused text"};
inline constexpr Cause CurveRefused{367, "the device refused a curve"};
// This shares 367 with CurveRefused, so code that gets just the number cannot tell a refused curve
// from a lack of memory.
inline constexpr Cause NoGreyCopy{367, "no memory for a picture in greys"};
inline constexpr Cause PolygonRefused{369, "the device refused a polygon"};
inline constexpr Cause NoBlackCopy{383, "no memory for a picture in black ink"};
inline constexpr Cause ClipNotPopped{390, "the device did not pop a clip"};
inline constexpr Cause NoRgbCopy{401, "no memory for a picture in RGB"};
inline constexpr Cause NoCmykCopy{415, "no memory for a picture in CMYK"};
// Three causes share 430: no memory for the page, none for a raster, and a raster that is too
// large.
inline constexpr Cause NoMemory{430, "no memory for the page"};
inline constexpr Cause NoTarget{430, "no memory for a raster"};
inline constexpr Cause RasterTooLarge{430, "a raster would be too large"};
inline constexpr Cause ReplayFailed{441, "a raster could not be drawn in full"};
inline constexpr Cause PictureRefused{670, "the device refused a picture"};
inline constexpr Cause PieceRefused{705, "the device refused a piece of a picture"};
inline constexpr Cause NoPiece{716, "no memory for a piece of a picture"};

} // namespace TovixGDI::OutputError
