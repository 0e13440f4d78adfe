#pragma once

#include "src/rendertarget/BitmapRenderTarget.h"
#include "src/rendertarget/IDeviceRenderTarget.h"

namespace TovixGDI {

// A render target over an RGBA bitmap that has a device context, so that marks can be drawn on it too
class BitmapDeviceRenderTarget : public BitmapRenderTarget, public IDeviceRenderTarget {
public:
    // What Create and Attach answer here, beside Success
    enum Failure : int { UnsupportedFormat = 1, NotAttached = 2, NoDeviceContext = 3 };

    int Create(CSize size) {
        return Create(size, BitmapRenderPixelFormat::Rgba, BitmapRenderBlendFormat::Opaque);
    }
    int Create(CSize, BitmapRenderPixelFormat::Type, BitmapRenderBlendFormat::Type) override;
    int Attach(Kernel::CPtr<CBitmap>, BitmapRenderBlendFormat::Type) override; // only as opaque

    void PushTransformStack() override { BitmapRenderTarget::PushTransformStack(); }
    void PopTransformStack() override { BitmapRenderTarget::PopTransformStack(); }
    CDC* GetDevice() override { return GetMarkedDC(); }

    using DeviceMarks::DeviceAlign;
    void DeviceAlign(CPoint&, const T2DLtGeneral& toDevice) const override;

protected:
    bool CreateCompatibleBitmap(CSize, Kernel::CPtr<CBitmap>&, BitmapRenderPixelFormat::Type) const override;

private:
    CDC*         GetMarkedDC() const override;
    T2DLtGeneral GetToDevice() const override { return GetWorldToDeviceTransform(); }
    T2DLtGeneral GetFromDevice() const override { return GetDeviceToWorldTransform(); }
};

} // namespace TovixGDI
