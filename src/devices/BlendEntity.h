#pragma once

#include "platform/objects/Object.h"
#include "platform/objects/RefCount.h"
#include "platform/raster/Rasterizer.h"
#include "platform/raster/Texture.h"
#include "src/devices/ClipMap.h"
#include "src/devices/PlateSurface.h"
#include "src/devices/RowBlender.h"
#include "src/fills/SpanSource.h"

namespace TovixGDI {

// The bitmaps that a device draws into, and those that blending looks at
struct BlendTarget {
    Plane colour;
    Plane alpha;            // may be missing, like the next two
    Plane background;       // what erasing reveals, and blend modes see through the alpha plane
    Plane alphaBackground;  // its alpha, for these
    bool  ownAlpha = false; // the fourth bytes of RGB pixels are their opacities

    std::shared_ptr<const PlateSurface> plate; // which the colours show; null: they are drawn on themselves
};

struct PaperTexture {
    std::shared_ptr<const SpanSource> source;
    bool                              opaque  = false; // else it lets the paint through only where it is high
    BYTE                              opacity = 255;
};

// One shape or picture, prepared. It holds all that its blending reads, so the drawing state may change or go
// while it waits, and any number of threads may blend different parts of it.
//
// The covers go span by span through the sources into the target: nothing is the size of the whole shape.
class CBitmapDeviceBlendEntity : public CObject, public Kernel::CRefCount {
public:
    struct Picture {
        TovixPixels::View source;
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

        std::shared_ptr<const ClipMap>    clip;
        PaperTexture                      paper;
        std::shared_ptr<const SpanSource> fill;         // null: the rule's colour
        std::shared_ptr<const SpanSource> transparency; // null: the rule's opacity
        RowBlender                        blender;

        std::shared_ptr<const Picture> picture; // in place of all from the covers on
    };

    Rasterizer outline;
    Content    content;

    // What was drawn afterwards into the same entity, as a shape's edge is
    std::vector<Kernel::CPtr<CBitmapDeviceBlendEntity>> later;

    CRect GetArea() const; // of all

    void Blend() const; // in bands, if it is large
    void Blend(const CRect& part) const;

private:
    void BlendThroughCopy(const CRect& part) const;
    void BlendBesideAlpha(const CRect& part) const;
    void BlendInto(const BlendTarget&, const CRect& part) const;
};

class CBitmapDeviceBlender : public CObject, public Kernel::CRefCount {
public:
    // At once. The job that prepares it must have ended.
    void BlendEntity(const Kernel::CPtr<CBitmapDeviceBlendEntity>& entity) const {
        if (entity)
            entity->Blend();
    }
};

} // namespace TovixGDI
