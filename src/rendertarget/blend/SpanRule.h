// What a cell of a blend table consists of: a compositor, and the rule that sets it apart from its kin.
#pragma once

#include "platform/raster/CoverSpan.h"
#include "src/pixelops/NegativeModes.h"

namespace TovixGDI::spans {

enum class Row : BYTE {
    Colours, // a colour and a cover for each pixel
    Solid,   // one colour, a cover for each pixel
    Bitmap,  // pixels in the destination's byte order, one opacity
    Masked   // the same through a mask
};

constexpr int rowCount = 4;

// How the source alpha is weighted by the cover
enum class Weight : BYTE {
    Rounded,
    PlusOne, // (cover + 1) * alpha / 256
    Truncated,
    Triple // opacity * mask * alpha with one rounding
};

struct Rule {
    Row    row          = Row::Colours;
    Weight weight       = Weight::Rounded;
    bool   knocksOut    = false; // the cover first takes away what the group holds
    bool   overBackdrop = false; // the mode sees the group over its backdrop copy
    bool   opaque       = false; // the destination counts as opaque whatever its alpha says

    constexpr bool TakesColours() const { return row == Row::Colours || row == Row::Solid; }
};

struct Span {
    const BYTE* backdrop;
    BYTE*       destination;
    const BYTE* source;
    const BYTE* covers; // null: `cover` throughout
    int         length;
    int         cover;       // for masked rows the opacity
    ptrdiff_t   nextRow = 0; // from the destination on; pages outgrow the caches, so it is fetched meanwhile
};

// All spans of a shape in one colour. Their covers may be read beyond their end.
struct SolidSpans {
    BYTE*            bits; // the pixel (left, top)
    ptrdiff_t        pitch;
    int              left, top;
    const void*      colour;
    const CoverSpan* spans;
    size_t           count;
};

// Colours of ink as span sources give them. All three rows may be read for eight items beyond their end.
struct InkPlanes {
    BYTE*        destination;
    const DWORD* inks;
    const BYTE*  alphas;
    const BYTE*  covers; // null: `cover` throughout
    int          length;
    BYTE         cover;
    BYTE         opacity; // multiplies the alphas first
    ptrdiff_t    nextRow;
};

using InkCompositor   = int (*)(const InkPlanes&);
using Compositor      = void (*)(const Rule&, const Span&);
using ShapeCompositor = void (*)(const Rule&, const SolidSpans&);

// The compositors of one pixel format, built for one kind of processor
struct Compositors {
    Compositor      modes[Fill::BlendFunctionCount];
    Compositor      copy;
    Compositor      plainNormal[rowCount]; // short paths, where there are any: Normal without knockout
    ShapeCompositor plainNormalShape;      // may be null
    InkCompositor   plainNormalInks;       // likewise
};

extern const Compositors portableCompositors[2]; // by BitmapRenderPixelFormat
extern const Compositors avx2Compositors[2];

} // namespace TovixGDI::spans
