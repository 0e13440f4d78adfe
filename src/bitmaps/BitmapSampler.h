// Fills a rectangle of one bitmap from another that a transform places over it.
#pragma once

#include "src/pixelops/PictureSampler.h"

namespace TovixGDI {

class CBitmap;
class CGDIColourTransform;
class CTransparencyAttributes;

// CreateSampler, SetBitmapInfo, then the settings in any order, then Sample. One thread uses a sampler at a
// time; samplers for bands of one target may run side by side, each after its PrepareForParallel.
class CBitmapSampler {
public:
    using FilterType = TovixGDI::FilterType;

    static std::unique_ptr<CBitmapSampler> CreateSampler(const CBitmap* source);

    virtual ~CBitmapSampler() = default;

    // Neither bitmap is owned. Resets every setting but the filter type.
    void SetBitmapInfo(CBitmap* target, const CBitmap* source);

    // The source is stretched over the rectangle, which the transform takes into target pixels. An empty area
    // stands for the target's clip rectangle.
    void SetTransformInfo(const T2DDblRect& rect, const T2DLtGeneral& transform, const CRect& area);

    void SetTransparencyAttributes(const CTransparencyAttributes*); // null changes nothing
    void SetTransparency(bool honour) { settings.transparency = honour; }
    void SetSmoothDrawMode(bool smooth) { settings.options.smooth = smooth; }
    void SetFilterType(FilterType type) { filter = type; }
    void SetColourTransform(const CGDIColourTransform* transform) { settings.colourTransform = transform; }

    bool                       IsTransparency() const { return settings.transparency; }
    bool                       IsSmoothDrawMode() const { return settings.options.smooth; }
    FilterType                 GetFilterType() const { return filter; }
    const CGDIColourTransform* ColourTransform() const { return settings.colourTransform; }

    bool InGrid(int column) const; // of the source
    bool InGrid(int column, int row) const;
    bool SupportedDest(int bytesPerPixel) const; // every size that a layout has

    // The area will be a band of the clip rectangle; a CMYK target gets its alpha plane.
    void PrepareForParallel();
    void Sample();

private:
    struct Settings {
        CBitmap*                   target          = nullptr;
        const CBitmap*             source          = nullptr;
        const CGDIColourTransform* colourTransform = nullptr;
        CRect                      area;
        T2DDblRect                 rect;
        T2DLtGeneral               transform;
        SampleOptions              options;
        bool                       transparency = true;
        bool                       isBand       = false;
    };

    PictureSampler MakeSampler() const;
    void           ProvideAlphaPlane();

    Settings   settings;
    FilterType filter = FilterType::Nearest;
};

} // namespace TovixGDI
