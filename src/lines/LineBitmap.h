#pragma once

#include "src/bitmaps/MemoryBitmap.h"
#include "src/lines/DrawingLineRenderer.h"
#include "src/lines/OutlineGenerator.h"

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

// Puts a painted line onto the page.
using PlaceLine = void (*)(IDrawingLineRenderer&, const LineBitmap&, COutlineGenerator&);

void PlaceMask(IDrawingLineRenderer&, const LineBitmap&, COutlineGenerator&);

// The paint of several paths, for one object. Where they meet, a translucent line is as light as elsewhere.
class GatheredPaint {
public:
    void Add(const LineBitmap&, PlaceLine);
    void Place(IDrawingLineRenderer&); // all at once; then it is empty

private:
    void Merge();

    std::vector<LineBitmap> parts;
    CRect                   box;
    int64_t                 pixels = 0; // of the parts
    PlaceLine               place  = nullptr;
};

// At once, or with the object's other paths
void PlaceOrGather(IDrawingLineRenderer&, const LineBitmap&, COutlineGenerator&, PlaceLine);

} // namespace TovixGDI
