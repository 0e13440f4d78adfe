#pragma once

#include "platform/icm/Transform.h"

namespace TovixGDI {

class CBitmap;
class CGDIColourTransform;

// Lets the bitmap of a page know the profile that its colours have passed, so that files have it; sRGB needs
// none. A bitmap that came with a profile of its own keeps that.
class PageProfile {
public:
    void Note(CBitmap& page, const CGDIColourTransform*);

private:
    HPROFILE noted;
};

} // namespace TovixGDI
