/*
 * Hands a device context on to both the surface and its device, if there is one, and repeats
 * primitives on the alpha plane before the attached context.
 */
#include "src/render/RenderContextSurface.h"

#include "src/render/Sessions.h"

namespace TovixGDI {

CDC* CRenderContextSurface::AttachDeviceDC(CDC* dc) {
    const CSynchronousRenderSession finished(this);
    // A null dc is only recorded here and the device keeps its own, whereas DetachDeviceDC passes
    // null on too.
    if (dc && GetDevice())
        GetDevice()->AttachDeviceDC(dc);
    return std::exchange(deviceDC, dc);
}

void CRenderContextSurface::DetachDeviceDC(CDC* previous) {
    const CSynchronousRenderSession finished(this);
    if (GetDevice())
        GetDevice()->AttachDeviceDC(previous);
    deviceDC = previous;
}

// The answer is that for the attached device context, which comes last.
bool CRenderContextSurface::DrawOnDCs(const Primitive& primitive) {
    const CSynchronousRenderSession finished(this);
    if (CDC* alpha = GetDrawDeviceToAlpha() ? GetAlphaBitmapDC() : nullptr)
        primitive(*alpha);
    return DeviceMarks::DrawOnDCs(primitive);
}

} // namespace TovixGDI
