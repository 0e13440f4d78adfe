#pragma once

#include "src/devices/BitmapRC.h"

namespace TovixGDI {

// Gives a device its paint for one step of an object, and takes it away however the step ends
class CBitmapRC::PaintSession {
public:
    PaintSession(CDevice& device, const CFill* fill, const CFill* transparency, const CGDIPen* edge = nullptr)
        : device(device), previousFill(device.GetFill()), previousTransparency(device.GetTransparency()),
          previousEdge(device.GetEdge()) {
        device.SetTransparency(transparency);
        device.SetFill(fill);
        device.SetEdge(edge);
    }

    PaintSession(const PaintSession&) = delete;

    ~PaintSession() {
        device.SetEdge(previousEdge);
        device.SetFill(previousFill);
        device.SetTransparency(previousTransparency);
    }

private:
    CDevice&       device;
    const CFill*   previousFill;
    const CFill*   previousTransparency;
    const CGDIPen* previousEdge;
};

} // namespace TovixGDI
