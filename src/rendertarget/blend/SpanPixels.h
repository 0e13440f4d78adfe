// The pixels that the render target draws with and into. Alpha is straight.
#pragma once

#include "src/pixelops/Cmyka8.h"

namespace TovixGDI {

// A colour in a span. Bitmaps hold the same as blue, green, red, alpha.
struct rgba8 {
    BYTE r = 0, g = 0, b = 0, a = 0;

    bool operator==(const rgba8&) const = default;
};

using agg::cmyka8; // the same in spans and in bitmaps

namespace BitmapRenderPixelFormat {
enum Type : int { Unknown = -1, Rgba, Cmyka, Indexed, Grey }; // only Rgba and Cmyka can be drawn on
}

namespace BitmapRenderBlendFormat {
enum Type : int { Opaque, Alpha }; // whether the alpha of the destination means anything
}

// How the objects of a transparency group meet each other and what lies under the group
namespace EBackdropMode {
enum Type : int { Plain, NonIsolated, Knockout, NonIsolatedKnockout, Copy };
}

} // namespace TovixGDI
