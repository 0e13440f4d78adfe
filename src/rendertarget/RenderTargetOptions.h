// The choices and option records of render targets
#pragma once

#include "platform/geometry/Clip.h"
#include "platform/pixels/BaseBitmap.h"
#include "platform/raster/Sampler.h"
#include "src/fills/Fill.h"
#include "src/pixelops/BlendMode.h"
#include "src/rendertarget/blend/SpanPixels.h"

namespace TovixGDI {

namespace RenderTargetFillMode {
enum Type : BYTE { Alternate = 1, Winding = 2 }; // every other value counts as Alternate
}

constexpr T2DFill GetFillRule(RenderTargetFillMode::Type mode) {
    return mode == RenderTargetFillMode::Winding ? T2DFill::Winding : T2DFill::EvenOdd;
}

namespace RenderTargetTextQuality {
enum Type : BYTE { Default }; // only kept: outlines look the same at every quality
}

// The filter that pictures are sampled with. Bicubic is the B-spline, which softens.
namespace RenderTargetBitmapQuality {
using Type = SampleFilter;
using enum SampleFilter;
} // namespace RenderTargetBitmapQuality

struct RenderTargetClipAreaOptions {
    RenderTargetFillMode::Type fillMode     = RenderTargetFillMode::Alternate;
    int                        featherWidth = 0; // of the soft edge, which lies inside; world units. What is
                                                 // drawn fades there as one, and anew after what erases.
    CRect bounds{};                              // around the area, in world units; empty: not known
};

// The fill's levels lower the alpha of all that is drawn. For a picture take a CTransparencyBitmap or one of
// greys: an opaque picture of colours, or with a palette, hides everything. The shade of a picture fill, 1 to
// 255, is a further opacity; with 0, as it starts, the texture does nothing. World transforms leave it as it
// is.
struct RenderTargetBlendTextureOptions {
    Kernel::CPtr<const CFill> fill{};
    int                       matteToWhite = 0; // 1: what shows through the texture is white
};

struct RenderTargetTransparencyGroupOptions {
    // Eight bits a pixel, from the left top of the rectangle that the group is pushed with. Beyond it nothing
    // shows.
    Kernel::CPtr<Kernel::CBaseBitmap> mask{};

    Fill::BlendMode blendMode   = Fill::Normal;
    BYTE            opacity     = 255;
    bool            knockout    = false; // each object replaces those before it
    bool            isolated    = false; // blend modes do not see what lies under the group
    bool            useBackdrop = true;  // false: as if isolated

    bool SeesBackdrop() const { return useBackdrop && !isolated; }

    EBackdropMode::Type GetBackdropMode() const {
        if (knockout)
            return SeesBackdrop() ? EBackdropMode::NonIsolatedKnockout : EBackdropMode::Knockout;
        return SeesBackdrop() ? EBackdropMode::NonIsolated : EBackdropMode::Plain;
    }
};

} // namespace TovixGDI
