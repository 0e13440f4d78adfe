#pragma once

#include "src/rendertarget/IRenderTarget.h"

namespace TovixGDI {

class CColour;

// The bitmap behind a render target
class IBitmapRenderTarget : public virtual IRenderUnknown {
public:
    enum Result : int { Success = 0, NoBitmap = 1, UnsupportedBitmap = 3 };

    // A new bitmap is white or without ink, at alpha 0; opaque inks at 255. Attached ones keep theirs beneath
    // what is translucent. Attaching forgets open groups and the device clip rectangle. It takes bitmaps of
    // 32 bits, and of 40 in inks with alpha; any other is UnsupportedBitmap: it stays attached, but nothing
    // is drawn on it. Pictures come with 24 bits as a rule: see SetColourDepth.
    virtual int Create(CSize, BitmapRenderPixelFormat::Type, BitmapRenderBlendFormat::Type) = 0;
    virtual int Attach(Kernel::CPtr<CBitmap>, BitmapRenderBlendFormat::Type)                = 0;
    virtual int Resize(CSize) = 0; // a new bitmap of the same formats

    // Through the transform, which is only for what was drawn without one. Null: no memory, the bitmap stays.
    // The page knows the profile that its colours have passed, as it does after EndDraw().
    virtual Kernel::CPtr<CBitmap> Detach(const CGDIColourTransform*) = 0;

    // Replaces pixels, whatever the clips and groups
    virtual void Clear(const CColour&, const CRect& pixels) = 0;
    virtual void Clear(const CColour&)                      = 0;

    virtual Kernel::CPtr<const CBitmap>   GetBitmap() const      = 0;
    virtual const Kernel::CPtr<CBitmap>&  GetBitmap()            = 0;
    virtual BitmapRenderPixelFormat::Type GetPixelFormat() const = 0;
    virtual BitmapRenderBlendFormat::Type GetAlphaFormat() const = 0;

    virtual void                SetBackdropMode(EBackdropMode::Type) = 0; // from the next attaching on
    virtual EBackdropMode::Type GetBackdropBlendMode() const         = 0;

    // Lays the bitmap over an opaque RGBA one. Of CMYKA pixels only the chosen channels count.
    enum Channels : BYTE { Cyan = 1, Magenta = 2, Yellow = 4, Black = 8, Inks = 15, Alpha = 16, All = 31 };
    virtual bool BlendOnto(Kernel::CPtr<CBitmap> destination, BYTE channels, const CGDIColourTransform*) = 0;

    // As a grey bitmap of the same size. Of one that has not 8 bits, RGBA pixels take the index or the low
    // byte, unscaled.
    virtual bool GetCopyOfAlphaChannel(Kernel::CPtr<CBitmap>&) const = 0;
    virtual bool SetAlphaChannel(const Kernel::CPtr<CBitmap>&)       = 0;
};

} // namespace TovixGDI
