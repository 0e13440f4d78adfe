// Gives every pixel of a bitmap a new colour by its lightness, in the bitmap's own layout.
#pragma once

#include "platform/base/Types.h"

namespace TovixGDI {

class CBitmap;
class CColour;
class CDrawMode;
class CGDIColourTransform;
class ColourIntPairs;

class CReColourBitmapHelper {
public:
    // Black becomes the colour, white stays white. The transform may be null. On the colour's own plate the
    // picture becomes what that prints, and needs to pass the draw mode no more.
    CReColourBitmapHelper(CBitmap*, const CGDIColourTransform*, const CColour*, const CDrawMode* = nullptr);

    // Black becomes the first stop, white the last.
    CReColourBitmapHelper(CBitmap*, const CGDIColourTransform*, const ColourIntPairs&);

    // A palette stays as it is, and so do the pixels of its transparent index.
    // False: there are no pixels or no stops, and nothing has changed.
    bool ReColourBitmap() const;

private:
    CBitmap*           bitmap;
    std::vector<DWORD> table;     // by lightness: red, green, blue, alpha; or cyan, magenta, yellow, black
    std::vector<BYTE>  opacities; // of inks, by lightness
};

} // namespace TovixGDI
