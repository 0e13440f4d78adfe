#pragma once

#include "platform/base/Rect.h"
#include "platform/icm/Transform.h"
#include "platform/objects/RefCount.h"
#include "platform/pixels/View.h"

namespace TovixGDI {

class CBitmap;
class CGDIColourTransform;
class CLtBitmap;

// The one way from a colour model to a device's, taken by single colours, spans and whole pictures alike:
//   1. the transform, if there is one from this source to a device of that model;
//   2. otherwise the CMYK mapper between the two models, and no change within one;
//   3. from inks to RGB, the darkening of full black, once, unless black is to be accurate.
// Cheap to make, and good for many threads.
class ColourChain {
public:
    // The transform may be null. A space replaces the working space, for pictures that bring their own.
    ColourChain(const CGDIColourTransform*, COLORTYPE source, COLORTYPE destination,
                const LOGCOLORSPACEW* space = nullptr);

    // Between the colours of two pictures or files. RGB without a profile is sRGB; where inks have none, the
    // CMYK mapper stands in. Within one model nothing changes.
    ColourChain(const HPROFILE& from, COLORTYPE source, const HPROFILE& to, COLORTYPE destination);

    bool              IsManaged() const { return bool(transform); }
    const HTRANSFORM& GetHTransform() const { return transform; }

    // RGB and KYMC words. In place allowed. The highest byte of an RGB word is ignored and comes out as 0,
    // unless nothing is to be done.
    DWORD operator()(DWORD colour) const;
    void  Convert(const DWORD* in, DWORD* out, int count) const;

    // Into the top left corner, between any layouts of the two models; greys and palettes count as RGB. Alpha
    // is carried over. The views may be of one bitmap.
    bool Convert(const TovixPixels::View& to, const TovixPixels::View& from,
                 const CRect* fromRect = nullptr) const;

private:
    // The first two steps
    void Translate(const DWORD* in, DWORD* out, int count) const;
    bool Translate(const TovixPixels::View& to, const TovixPixels::View& from, const CRect* fromRect) const;

    HTRANSFORM transform;
    COLORTYPE  sourceType;
    COLORTYPE  destinationType;
    bool       darkenBlack = false;
};

// A picture in inks in the RGB of that profile, or a screen's, with its alpha. Null: no memory.
Kernel::CPtr<CLtBitmap> CopyInRGB(const CBitmap& inks, const HPROFILE& rgb = nullptr);

} // namespace TovixGDI
