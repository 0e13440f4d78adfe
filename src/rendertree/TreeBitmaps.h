#pragma once

#include "src/bitmaps/Bitmap.h"

namespace TovixGDI {

class AbortFlag;
class CDrawMode;
class RenderTree;

// An area of the page, in its units, stretched over a bitmap with alpha. A size without width stands for that
// of the tree's device rectangle, an area without width for its view rectangle. Null: no memory, or aborted.
Kernel::CPtr<CBitmap> GetRenderTreeBitmap(const RenderTree*, CSize, CRect area, bool cmyk,
                                          AbortFlag* = nullptr);

// One plate of the whole view rectangle, whatever the area says; of an aborted replay, what was drawn so far.
// A mode that takes no plate out of inks processes them instead. Null: no memory. Plates are shown and saved
// black where they print; in its bytes, that of a process ink counts ink, by its palette.
Kernel::CPtr<CBitmap> GetRenderTreeSeparation(const RenderTree*, CSize, const CRect& area, const CDrawMode*,
                                              AbortFlag* = nullptr);

} // namespace TovixGDI
