#pragma once

#include "platform/common/RectList.h"
#include "src/bitmaps/Bitmap.h"

namespace TovixGDI {

// Covers what is visible of a bitmap with few rectangles, so that a device need send only those.
class CBitmapStripper : public CObject {
public:
    void SetStripSize(int pixels) { stripSize = pixels; }            // a strip's height, and the widest gap
    void SetTransparencyThreshold(BYTE alpha) { threshold = alpha; } // visible above it
    void SetAdaptiveSizing(bool value) { adaptiveSizing = value; }   // only rows of like width make a strip
    void SetJoinVertically(bool value) { joinVertically = value; }   // strips of like width become one

    // False for a bitmap that is not transparent. A layout without alpha has no strips.
    bool GetStrips(Kernel::CRectList&, const Kernel::CPtr<const CBitmap>&) const;

private:
    int  stripSize      = 8;
    BYTE threshold      = 0;
    bool adaptiveSizing = false;
    bool joinVertically = true;
};

} // namespace TovixGDI
