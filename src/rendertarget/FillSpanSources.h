// The span sources by which a render target draws fills and transparencies
#pragma once

#include "platform/geometry/Transform.h"
#include "src/pixelops/BlendMode.h"
#include "src/rendertarget/SpanPaint.h"

namespace TovixGDI {

class CColour;
class CDrawMode;
class CFill;
class CFillBitmap;
class CFillFractal;
class CFillGradient;
class CGDIColourTransform;

struct FillSpanRequest {
    SpanFormat                 format;    // Rgba or Cmyk for a fill, Opacity for a transparency
    T2DLtGeneral               transform; // from the fill's coordinates to pixels
    CRect                      area;      // holds every span that will be asked for
    const CGDIColourTransform* colourTransform = nullptr;
    const CDrawMode*           drawMode        = nullptr;
    bool                       fromGrey        = false; // of a picture: black ink alone is made of it
    bool                       smooth          = false; // a picture of levels that is enlarged
    T2DDblRect                 shape;                   // as in FillDrawing
    Fill::BlendMode blendMode = Fill::Normal; // of the paint, or of its group: greys in inks go by it
};

// Of a fill of any kind. Null: it cannot be drawn.
std::unique_ptr<SpanSource> CreateFillSpanConverter(const CFill*, const FillSpanRequest&);

// The kinds that the render target draws in its own way; all others bring their source along.
std::unique_ptr<SpanSource> CreateGradientSpanSource(const CFillGradient&, const FillSpanRequest&);
std::unique_ptr<SpanSource> CreatePlasmaSpanSource(const CFillFractal&, const FillSpanRequest&);
std::unique_ptr<SpanSource> CreateBitmapFillSpanSource(const CFillBitmap&, const FillSpanRequest&);

// For Opacity the colour is 0 and the alpha is its grey level.
SpanColour GetSpanColour(const CColour&, SpanFormat, const CGDIColourTransform*, const CDrawMode* = nullptr);

// A source of that colour everywhere
std::unique_ptr<SpanSource> CreateSolidSpanSource(SpanColour, SpanFormat);

} // namespace TovixGDI
