#include "src/screen/ColourRC.h"

#include "src/devices/ColourDevice.h"
#include "src/screen/ScreenRC.h"

namespace TovixGDI {

CColourRC::CColourRC() { CBitmapRC::SetRasterDpi(CScreenRC::dotsPerInch); }

std::unique_ptr<CBitmapDevice> CColourRC::NewBitmapDevice() const {
    return std::make_unique<CColourDevice>();
}

void CColourRC::SetRect(const CRect& rect) { Create(rect.Size(), Depth32); }

void CColourRC::SetTarget(CPoint pixel) {
    if (auto* const device = dynamic_cast<CColourDevice*>(GetDevice())) {
        device->GetPickedColours().Clear();
        device->SetPickPoint(pixel);
    }
}

CPickedColourStack* CColourRC::GetColourStack() {
    auto* const device = dynamic_cast<CColourDevice*>(GetDevice());
    return device ? &device->GetPickedColours() : nullptr;
}

} // namespace TovixGDI
