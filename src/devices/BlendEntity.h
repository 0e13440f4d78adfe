#pragma once

#include "platform/raster/Rasterizer.h"
#include "platform/raster/Texture.h"
#include "src/devices/ClipMap.h"
#include "src/devices/RowBlender.h"
#include "src/fills/SpanSource.h"

namespace TovixGDI {

// The bitmaps that a device draws into, and those that blending looks at
struct BlendTarget {
    Plane colour;
    Plane alpha;           // may be missing, like the next two
    Plane alphaBackground; // what blend modes see where the alpha plane is 0
    Plane background;      // what erasing reveals
};

struct PaperTexture {
    std::unique_ptr<SpanSource> source;
    bool                        opaque  = false; // else it lets the paint through only where it is high
    bool                        squared = false; // a transparent paper is multiplied in twice
    BYTE                        opacity = 255;
};

// One shape or picture, prepared. It holds all that its blending reads, so the drawing state may change or go
// while it waits, and any number of threads may blend different parts of it.
//
// The covers go span by span through the sources into the target: nothing is the size of the whole shape.
class CBitmapDeviceBlendEntity {
public:
    struct Picture {
        pixels::View      source;
        Texture::CPolygon polygon;
        Texture::COptions options;
    };

    // Everything but the outline, whose memory is used again
    struct Content {
        BlendTarget        target;
        CRect              area;      // nothing outside it is touched
        std::vector<CRect> clipRects; // none: no limit; they do not overlap

        Plane covers; // in place of the outline
        Plane mask;   // multiplies the covers as far as it reaches

        std::shared_ptr<const ClipMap> clip;
        PaperTexture                   paper;
        std::unique_ptr<SpanSource>    fill;         // null: the rule's colour
        std::unique_ptr<SpanSource>    transparency; // null: the rule's opacity
        RowBlender                     blender;

        std::unique_ptr<Picture> picture; // in place of all from the covers on
    };

    Rasterizer outline;
    Content    content;

    void Blend() const; // in bands, if it is large
    void Blend(const CRect& part) const;

private:
    void BlendThroughCopy(const CRect& part) const;
    void BlendInto(const BlendTarget&, const CRect& part) const;
};

} // namespace TovixGDI
