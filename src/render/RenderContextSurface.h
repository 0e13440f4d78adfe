#pragma once

#include "src/attributes/DeviceMarks.h"
#include "src/render/RenderContextStack.h"

namespace TovixGDI {

// The middle layer of every render context: the device contexts that its marks are drawn on
class CRenderContextSurface : public CRenderContextStack, public DeviceMarks {
public:
    virtual CDC* AttachDeviceDC(CDC*);          // answers the previous one ...
    virtual void DetachDeviceDC(CDC* previous); // ... which comes back here
    virtual CDC* GetDeviceDC() const { return deviceDC; }
    virtual bool IsDeviceDCAttached() const { return deviceDC != nullptr; }

    // The device contexts of a render context's own bitmap and alpha plane. While drawing to alpha is on,
    // every primitive is repeated on the second.
    virtual CDC* GetBitmapDC() { return nullptr; }
    virtual CDC* GetAlphaBitmapDC() { return nullptr; }
    virtual bool SetDrawDeviceToAlpha(bool) { return false; } // answers the previous value
    virtual bool GetDrawDeviceToAlpha() const { return false; }

private:
    CDC*         GetMarkedDC() const final { return deviceDC; }
    T2DLtGeneral GetToDevice() const final { return GetCurrentTransform(); }
    T2DLtGeneral GetFromDevice() const final { return GetInverseTransform(); }
    bool         DrawOnDCs(const Primitive&) final;

    CDC* deviceDC = nullptr;
};

} // namespace TovixGDI
