#pragma once

#include "platform/gdi/Objects.h"
#include "src/render/Sessions.h"

#include <optional>

// Objects that select pens and brushes into device contexts for the length of a scope

namespace TovixGDI {

// A null pen or brush selects the one that draws nothing; a number selects that stock object.
template <class Object, int stockNull>
class DeviceObjectSession : Session {
public:
    [[nodiscard]] DeviceObjectSession(CDC*, Object*);
    [[nodiscard]] DeviceObjectSession(CDC*, int stockObject);
    ~DeviceObjectSession();

private:
    CDC*                   dc;
    decltype(Object::data) previous;
};

using CDevicePenSession   = DeviceObjectSession<CPen, NULL_PEN>;
using CDeviceBrushSession = DeviceObjectSession<CBrush, NULL_BRUSH>;

// On the device context that is attached to a render context. A null pen or brush changes nothing.
class CDeviceSession : Session {
public:
    [[nodiscard]] CDeviceSession(CRenderContextSurface*, CPen*, CBrush*, int rop2);
    ~CDeviceSession();

private:
    CRenderContextSurface* context;
    int                    previousRop2;
    CPen                   previousPen;
    CBrush                 previousBrush;
};

// What is drawn twice is gone.
class CDeviceXorSession : public CDeviceSession {
public:
    [[nodiscard]] CDeviceXorSession(CRenderContextSurface* context, CPen* pen, CBrush* brush)
        : CDeviceSession(context, pen, brush, R2_NOTXORPEN) {}
};

// On the device context of a render context's bitmap, and their white likes on that of its alpha plane.
// A null pen or brush changes nothing.
class CGenericDeviceSession : Session {
public:
    [[nodiscard]] CGenericDeviceSession(CRenderContextSurface*, CPen*, CBrush*);
    virtual ~CGenericDeviceSession() = default;

private:
    std::optional<CDevicePenSession>   colourPen, alphaPen;
    std::optional<CDeviceBrushSession> colourBrush, alphaBrush;
};

} // namespace TovixGDI
