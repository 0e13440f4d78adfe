#pragma once

#include "src/rendertarget/IRenderTarget.h"

namespace TovixGDI {

struct DiscretePen {
    enum Style : int { None, Solid, Dotted, Dashed, DotDash };

    int      width  = 1; // lines are one pixel wide whatever it says
    COLORREF colour = 0;
    int      style  = Solid;
};

struct DiscreteBrush {
    enum Style : int { None, Solid };

    COLORREF colour = 0;
    int      style  = Solid;
};

// Opaque marks in whole pixels, placed in world units and limited by the device clip rectangle alone.
// False: there is no RGBA bitmap.
class IDiscreteRenderTarget : public virtual IRenderUnknown {
public:
    // Lines leave out their last pixel, and each starts its pattern afresh.
    virtual bool DiscreteLine(CPoint from, CPoint to, const DiscretePen&)        = 0;
    virtual bool DiscreteHLine(int y, int x1, int x2, const DiscretePen&)        = 0;
    virtual bool DiscreteVLine(int x, int y1, int y2, const DiscretePen&)        = 0;
    virtual bool DiscretePolyLine(const T2DArrayPoint&, const DiscretePen&)      = 0;
    virtual bool DiscretePolyPolyline(const T2DPolyPolygon&, const DiscretePen&) = 0;

    // Right and bottom are included. Only solid pens draw.
    virtual bool DiscreteEllipse(const CRect&, const DiscretePen&, const DiscreteBrush&)   = 0;
    virtual bool DiscreteRectangle(const CRect&, const DiscretePen&, const DiscreteBrush&) = 0;

    virtual bool DiscreteSetPixel(int x, int y, COLORREF) = 0;
};

} // namespace TovixGDI
