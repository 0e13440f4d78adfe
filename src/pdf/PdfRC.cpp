#include "src/pdf/PdfRC.h"

#include "platform/base/Verify.h"
#include "platform/gdi/DeviceContext.h"

namespace TovixGDI {

CPdfRC::CPdfRC(RC_ColourOrder order) : CCompositeRC(order), memoryDC(std::make_unique<CDC>()) {}

CPdfRC::~CPdfRC() = default;

bool CPdfRC::Create(const CRect& page, PDF_s* handle) {
    return TC_VERIFY(handle && Create(std::make_unique<CPDFDevice>(
                                   page, handle, GetColourOrder() == RC_ColourOrder::Cmyk)));
}

bool CPdfRC::Create(std::unique_ptr<CDevice> device) {
    if (!dynamic_cast<CPDFDevice*>(device.get()) || !CCompositeRC::Create(std::move(device)))
        return false;
    AttachDeviceDC(memoryDC.get());
    SetPageRect(Device().GetCurrentPageSize());
    if (const CompositeSettings* const settings = CCompositeRC::GetPDFSettings())
        Device().SetPDFSettings(settings);
    Device().SetFontMap(GetFontMap());
    Device().SetPolyFillMode(GetPolyFillMode());
    return true;
}

CPDFDevice& CPdfRC::Device() {
    if (!GetDevice())
        throw CPDFException("The render context has not been created");
    return *GetPDFDevice();
}

void CPdfRC::SetPDFSettings(const CompositeSettings* settings) {
    CCompositeRC::SetPDFSettings(settings);
    if (GetDevice())
        Device().SetPDFSettings(settings);
}

const PDFSettings* CPdfRC::GetPDFSettings() const {
    return dynamic_cast<const PDFSettings*>(CCompositeRC::GetPDFSettings());
}

T2DLtGeneral CPdfRC::GetRasterTransform() const {
    return T2DLtScale(GetSettingsInForce().GetRasterDpi() / GetDeviceDpi()) + GetCurrentTransform();
}

RC_PicMode CPdfRC::SetPicMode(RC_PicMode mode) {
    return CCompositeRC::SetPicMode(mode == RC_PicMode::Whole ? RC_PicMode::Records : mode);
}

void CPdfRC::Reset() {
    CCompositeRC::Reset();
    if (GetDevice())
        Device().Reset();
}

void CPdfRC::SetObjectCallback(void (*function)(void*), void* argument) {
    callback         = function;
    callbackArgument = argument;
}

bool CPdfRC::AbortDraw() const {
    if (CCompositeRC::AbortDraw())
        return true;
    if (callback)
        callback(callbackArgument);
    return false;
}

} // namespace TovixGDI
