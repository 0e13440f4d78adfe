#pragma once

#include "src/bitmaps/MemoryBitmap.h"
#include "src/lines/DrawingLineRenderer.h"

namespace TovixGDI {

// The cleared pixels into which a line is painted before it goes onto the page: a mask, or colours with their
// alpha. Only what can show of the line's box is there.
struct LineBitmap {
    // The box is in device pixels. Throws when there is no memory.
    LineBitmap(const IDrawingLineRenderer&, const T2DDblRect& box, bool mask);
    LineBitmap(const CRect&, bool mask);

    explicit operator bool() const { return bitmap != nullptr; } // false: nothing can show

    bool IsMask() const { return bitmap->GetBitsPerPixel() == 8; }
    void Fade(BYTE opacity) const; // of colours

    // From device pixels to its own
    T2DLtGeneral GetPlacement() const { return T2DLtTranslate(-double(rect.left), -double(rect.top)); }

    CRect                       rect;
    Kernel::CPtr<CMemoryBitmap> bitmap;
};

} // namespace TovixGDI
