// A picture as the colours or opacities of spans
#pragma once

#include "platform/raster/Sampler.h"
#include "src/rendertarget/FillSpanSources.h"
#include "src/rendertarget/RenderTargetOptions.h"

namespace TovixGDI {

// What lies beyond the picture, on both axes
enum class BitmapFillExtendMode : int {
    Clip,   // nothing: it is transparent
    NoClip, // is not asked for; a filter that reaches there finds the nearest pixel
    Clone,  // the nearest pixel
    Repeat,
    RepeatPow2, // of as much of the picture as has powers of two for its sides
    RepeatAutoPow2,
    Reflect,
    ReflectPow2, // likewise
    ReflectAutoPow2
};

// The picture may have any layout and is kept alive; `pixelsToPicture` takes device pixels to its own. The
// request's transform has no say. Colours are filtered in the picture's model and then converted; greys
// become black ink. As an Opacity source a grey picture gives its levels, any other the inverse of its alpha.
// A picture that is only moved by whole pixels is copied, whatever the quality.
//
// Null: the picture is empty, or the mode or the quality is none.
std::unique_ptr<SpanSource> CreateBitmapFillSpanConverter(const TovixPixels::View& picture,
                                                          BitmapFillExtendMode,
                                                          RenderTargetBitmapQuality::Type,
                                                          const T2DLtGeneral& pixelsToPicture,
                                                          const FillSpanRequest&);

// A part of a picture, which may reach beyond it, in the layout of its samples. Empty: no memory.
TovixPixels::View CopyForSampling(const TovixPixels::View& picture, const CRect& part, SampleExtend);

} // namespace TovixGDI
