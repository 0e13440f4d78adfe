/*
 * Limits the general bitmap target to RGBA bitmaps whose device context can be had, and snaps
 * world points to pixel centres. The base class makes and attaches the bitmap; GetDevice then
 * decides whether the call has succeeded.
 */
#include "src/rendertarget/BitmapDeviceRenderTarget.h"

#include "platform/base/Verify.h"
#include "src/bitmaps/Bitmap.h"

namespace TovixGDI {

int BitmapDeviceRenderTarget::Create(CSize size, BitmapRenderPixelFormat::Type format,
                                     BitmapRenderBlendFormat::Type blend) {
    if (format != BitmapRenderPixelFormat::Rgba)
        return UnsupportedFormat;
    if (BitmapRenderTarget::Create(size, format, blend) != Success)
        return NotAttached;
    return GetDevice() ? int(Success) : NoDeviceContext;
}

int BitmapDeviceRenderTarget::Attach(Kernel::CPtr<CBitmap> attached, BitmapRenderBlendFormat::Type blend) {
    if (blend != BitmapRenderBlendFormat::Opaque)
        return UnsupportedFormat;
    if (BitmapRenderTarget::Attach(std::move(attached), blend) != Success)
        return NotAttached;
    // A bitmap that the base class took but that is not RGBA fails here, through GetMarkedDC, and
    // stays attached.
    return GetDevice() ? int(Success) : NoDeviceContext;
}

bool BitmapDeviceRenderTarget::CreateCompatibleBitmap(CSize size, Kernel::CPtr<CBitmap>& made,
                                                      BitmapRenderPixelFormat::Type format) const {
    made = TC_VERIFY(format == BitmapRenderPixelFormat::Rgba) ? MakeBitmap(size, format, true) : nullptr;
    return made != nullptr;
}

// Never kept: it goes with its bitmap.
CDC* BitmapDeviceRenderTarget::GetMarkedDC() const {
    return GetPixelFormat() == BitmapRenderPixelFormat::Rgba ? GetBitmapDC() : nullptr;
}

void BitmapDeviceRenderTarget::DeviceAlign(CPoint& point, const T2DLtGeneral& toDevice) const {
    const CPoint pixel = toDevice.ApplyTo(point);
    // Goes back from the pixel's centre, not its corner: at a scale of 0.1, pixel 5 gives 5.5 and
    // so world 55.
    point              = toDevice.GetInverse().ApplyTo(T2DDblPoint(pixel.x + 0.5, pixel.y + 0.5)).Round();
}

} // namespace TovixGDI
