#pragma once

#include "platform/base/Types.h"

namespace TovixGDI {

class CBitmap;

// Between sRGB (0 to 255), CIE XYZ (white has Y = 1) and CIE L*u*v* (L* 0 to 100), under D65
class RGBLUVConversions {
public:
    RGBLUVConversions() = delete;

    // In place
    static void RGBtoXYZ(float& r, float& g, float& b);
    static void XYZtoRGB(float& x, float& y, float& z); // clamped, but not rounded

    static void     RGBtoL(float r, float g, float b, float& lightness);
    static void     RGBtoLUV(float r, float g, float b, float& lightness, float& u, float& v);
    static void     RGBtoLUV(COLORREF, float* luv);
    static COLORREF LUVtoRGB(const float* luv); // no channel gets above 254

    // Whole bitmaps of any layout. The caller's array has an entry for each pixel, top row first, without
    // padding: three floats, one float, or a byte of 0 to 255. Normalising stretches each component over 0 to
    // 1, and gives 0 where it is the same everywhere. The ranges are the least and the greatest L*, then u*,
    // then v*, before normalising.
    static void ConvertRGBtoLUV(const CBitmap*, float* luv, bool normalise, float* ranges = nullptr);
    static void ConvertRGBToL(const CBitmap*, float* lightness, bool normalise);
    static void ConvertRGBToL(const CBitmap*, BYTE* lightness);
    static void ConvertLUVtoRGB(CBitmap*, const float* luv); // alpha stays
};

} // namespace TovixGDI
