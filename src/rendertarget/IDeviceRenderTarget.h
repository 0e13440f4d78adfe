#pragma once

#include "src/attributes/DeviceMarks.h"
#include "src/rendertarget/IRenderTarget.h"

namespace TovixGDI {

// Marks on the device context of a render target's bitmap, placed in world units. They know nothing of the
// target's clips and groups.
class IDeviceRenderTarget : public virtual IRenderUnknown, public DeviceMarks {
public:
    virtual void PushTransformStack() = 0;
    virtual void PopTransformStack()  = 0;
    virtual CDC* GetDevice()          = 0; // null: nothing is attached
};

} // namespace TovixGDI
