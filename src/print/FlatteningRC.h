// Inner to this folder.
#pragma once

#include "src/colour/DrawMode.h"
#include "src/devices/AlphaBitmapRC.h"
#include "src/devices/BitmapDevice.h"
#include "src/rendertree/output/OutputColours.h"

namespace TovixGDI {

// A bitmap render context for what a printer is sent as a picture: it draws through the blending mode of the
// draw mode, in all inks for a process plate, and is finished as a whole. Another mode that is pushed on it
// works as on any context.
template <class Base>
class FlatteningRC : public Base {
public:
    explicit FlatteningRC(const CDrawMode* mode)
        : Base(mode && mode->CanSeparate() ? RC_ColourOrder::Cmyk : RC_ColourOrder::Bgr), mode(mode) {}

    void PushDrawMode(const CDrawMode* pushed) override {
        Base::PushDrawMode(pushed);
        TellDevice();
    }

    const CDrawMode* PopDrawMode() override {
        const CDrawMode* const popped = Base::PopDrawMode();
        TellDevice();
        return popped;
    }

    // In the printer's colours, or as a plate. Null: there is no memory.
    Kernel::CPtr<CBitmap> Finish() { return Finish(this->GetBitmap()); }
    Kernel::CPtr<CBitmap> Finish(Kernel::CPtr<CBitmap> drawn) {
        return mode ? FinishBlended(*mode, drawn, this->GetColourTransform()) : drawn;
    }

private:
    void TellDevice() {
        CBitmapDevice* const device = this->GetBitmapDevice();
        if (!mode || this->CurrentDrawMode() != mode || !device)
            return;
        device->ShowPlateOf(nullptr);
        device->SetDrawMode(mode->GetBlendingMode());
    }

    const CDrawMode* const mode;
};

} // namespace TovixGDI
