#pragma once

#include "platform/raster/Coverage.h"
#include "platform/raster/Plane.h"
#include "src/render/DeviceState.h"

namespace TovixGDI {

class BrushEdge;

// What a stack of clip areas lets through, in device pixels. It is made once for all shapes under the same
// stack, and never changes.
class ClipMap {
public:
    // All else that a map depends on
    struct Conditions {
        T2DLtGeneral   viewTransform;
        CRect          target;
        TagDrawQuality quality = TagDrawQuality::Normal;
        double         gamma   = 1;

        bool operator==(const Conditions&) const = default;
    };

    // Null without areas. What `earlier` knows of the same areas is used again.
    static std::shared_ptr<const ClipMap> For(const std::shared_ptr<const ClipArea>&, const Conditions&,
                                              const std::shared_ptr<const ClipMap>& earlier);

    ClipMap(std::shared_ptr<const ClipArea>, const Conditions&, std::shared_ptr<const ClipMap> below);
    ~ClipMap();

    // What is let through is the product of the two.
    const Coverage* GetSharpPart() const { return sharp.get(); } // null: no area has a sharp edge
    const Plane&    GetFeatheredPart() const { return feathered; }

    const CRect& GetBounds() const { return bounds; } // inside the feathered part, if there is one

    void Render(const Plane& cleared) const; // that product, in 8 bits

private:
    void AddSharpArea();
    void AddSoftArea(int feather, const BrushEdge&); // one or the other, or both
    void Rasterize(Rasterizer&, const CRect& clip, const T2DLtGeneral&, TagDrawQuality, double gamma) const;

    std::shared_ptr<const ClipArea> area;
    Conditions                      conditions;
    T2DLtGeneral                    toDevice; // from the area's units
    std::shared_ptr<const ClipMap>  below;
    size_t                          level = 0; // how many lie below

    std::shared_ptr<const Coverage> sharp;
    Plane                           feathered;
    CRect                           bounds;
};

} // namespace TovixGDI
