#pragma once

#include "platform/base/Types.h"

// The modes of render contexts and devices. Hosts may pass other numbers; those are handed on.

namespace TovixGDI {

enum class RC_ColourOrder : int { Rgb = 0, Bgr = 1, Cmyk = 2 };

// The kind of drawing pass
enum class RC_DrawMode : int { Normal = 0, Preview = 2, QuickPreview = 3, MicroPreview = 5, Screen = 6 };

// How pictures are shown
enum class RC_PicMode : int {
    Records = 1, // a metafile record by record, as drawing calls
    Box     = 2, // a placeholder
    Whole   = 3  // a metafile in one piece, with hard edges; not with RGB profiles, nor under effects
};

enum class RC_BitmapSmoothing : int { None = 0, Smooth = 1 };

// Only Aliased is told apart by the bitmap devices.
enum class TagDrawQuality : int { Aliased = 1, Normal = 8, Best = 16 };

// The devices' numbers. Render contexts and clip parameters use ALTERNATE and WINDING.
enum class TagPolyFillMode : int { Alternate = 0, Winding = 1 };

// For text that a device context draws, which takes a page whose logical units are pixels. Elsewhere text is
// filled outlines, and always anti-aliased. ClearType looks like Antialiased.
namespace TextQuality {
enum Type : int { Antialiased = 0, ClearType = 1, Screen = 2, Aliased = 3 };
}

namespace RcError {
enum Type : int { None = 0, DrawingFailed = 1, NoBitmap = 2 };
}

namespace RC_Flags {
enum : DWORD {
    PostScript       = 0x1, // the printer takes it
    Separation       = 0x2, // one plate is being printed
    PictureBoxes     = 0x4, // placeholders for all pictures
    NullPen          = 0x10,
    NullBrush        = 0x20,
    VectorText       = 0x40,
    Flattening       = 0x100,
    Text             = 0x200, // its letters are being drawn, and their lines
    NullEdge         = 0x4000,
    RecolourBitmaps  = 0x8000, // by the fill of the brush
    IgnoreBlendModes = 0x20000
};
}

// Where a text goes, relative to its point. In a rectangle, render targets align a line within it; render
// contexts, and both for wrapped lines, start from its left top, so Centre and Right lead out of it. There,
// give the point itself: rect.CenterPoint(), say, or one for each line that WordWrapText returns.
//
// A line runs from left to right as a whole, so a full stop that ends a Hebrew or Arabic one stands at its
// right. U+200F before and after the text takes it to the left.
namespace TextAlign {
enum : unsigned {
    Baseline      = 0x01,
    Bottom        = 0x02,
    Middle        = 0x04,
    Top           = 0x08,
    Left          = 0x10,
    Centre        = 0x20,
    Right         = 0x40,
    Ellipsis      = 0x100, // these three for text in a rectangle
    CentreCutText = 0x200, // with Ellipsis, without Centre: amid the rectangle's width, on both
    WordWrap      = 0x400  // by WordWrapText, which leaves out indents and all but one of several spaces
};
}

} // namespace TovixGDI
