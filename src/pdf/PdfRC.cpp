/*
 * Draws pages into a PDF by setting a CPDFDevice behind the composite render context. What is set
 * before Create stays in the base class and is handed to the device there; later changes to the
 * PDF settings are passed on at once. Calls that go through Device() throw until Create has
 * succeeded. While a page is rendered, openLayers follows the layers that have begun, and in a
 * file without layers it decides whether an object is left out.
 */
#include "src/pdf/PdfRC.h"

#include "platform/base/Verify.h"
#include "platform/gdi/DeviceContext.h"
#include "src/attributes/FineLine.h"

#include <algorithm>

namespace TovixGDI {

CPdfRC::CPdfRC(RC_ColourOrder order) : CCompositeRC(order), memoryDC(std::make_unique<CDC>()) {}

CPdfRC::~CPdfRC() = default;

bool CPdfRC::Create(const CRect& page, PDF_s* handle) {
    return TC_VERIFY(handle && Create(std::make_unique<CPDFDevice>(
                                   page, handle, GetColourOrder() == RC_ColourOrder::Cmyk)));
}

bool CPdfRC::Create(std::unique_ptr<CDevice> device) {
    // Refusing every other kind of device here is what lets Device() rely on GetPDFDevice() once a
    // device exists.
    if (!dynamic_cast<CPDFDevice*>(device.get()) || !CCompositeRC::Create(std::move(device)))
        return false;
    openLayers.clear(); // the page before has ended with them
    AttachDeviceDC(memoryDC.get());
    SetPageRect(Device().GetCurrentPageSize());
    // Looks idle, but a device now exists: if no transform was set, this call puts in the
    // document's colours.
    SetColourTransform(GetColourTransform());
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

void CPdfRC::SetColourTransform(const CGDIColourTransform* transform) {
    CCompositeRC::SetColourTransform(transform || !GetDevice() ? transform : Device().GetDocumentColours());
}

const PDFSettings* CPdfRC::GetPDFSettings() const {
    return dynamic_cast<const PDFSettings*>(CCompositeRC::GetPDFSettings());
}

T2DLtGeneral CPdfRC::GetRasterTransform() const {
    // Scales by the ratio of raster to device resolution: 600 over 300 gives 2.
    return T2DLtScale(GetSettingsInForce().GetRasterDpi() / GetDeviceDpi()) + GetCurrentTransform();
}

RC_PicMode CPdfRC::SetPicMode(RC_PicMode mode) {
    return CCompositeRC::SetPicMode(mode == RC_PicMode::Whole ? RC_PicMode::Records : mode);
}

void CPdfRC::Render(CRenderer* page) {
    if (GetDevice()) {
        if (GetViewTransform() == T2DLtGeneral()) // else the host has placed the page itself
            Device().CheckPagePlace();
        Device().CheckInks();
    }
    const size_t depth = openLayers.size();
    try {
        CCompositeRC::Render(page);
    } catch (...) {
        // An exception skips the EndLayer calls that were due. Only layers begun during this call
        // are closed; those open before it are left to the caller.
        while (openLayers.size() > depth)
            EndLayer();
        throw;
    }
}

void CPdfRC::Reset() {
    CCompositeRC::Reset();
    openLayers.clear();
    if (GetDevice())
        Device().Reset();
}

bool CPdfRC::LacksLayers() const { return GetDevice() && !GetPDFDevice()->HasLayers(); }

// Of a file without layers only those are open that are hidden, or lie in a hidden one.
bool CPdfRC::IsLeftOut() const { return !openLayers.empty() && LacksLayers(); }

bool CPdfRC::BeginLayer(const CString& name, bool visible, bool other) {
    // Has to be asked before the new layer joins openLayers, as it concerns the layers around it.
    const bool leftOut = IsLeftOut() || (!visible && LacksLayers());
    const bool begun   = CCompositeRC::BeginLayer(name, visible, other) || leftOut;
    // A layer that is left out is still entered and reported as begun, so that its EndLayer
    // removes the right entry.
    if (begun)
        openLayers.emplace_back(name, visible);
    return begun;
}

bool CPdfRC::EndLayer() {
    if (!openLayers.empty())
        openLayers.pop_back();
    return CCompositeRC::EndLayer();
}

bool CPdfRC::DrawObject() const { return CCompositeRC::DrawObject() && !IsLeftOut(); }

CRect CPdfRC::GetShownArea() const {
    return GetDevice() && GetPDFDevice()->IsMoved() ? CRect() : CCompositeRC::GetShownArea();
}

// What is flattened within a hidden layer shows only when that does.
bool CPdfRC::IsLayerOutOfSight(const CString& name, bool visible) const {
    // If a hidden layer of the same name is already open, the drawing lies within it and is not
    // out of sight.
    return !visible && GetDevice() &&
           (LacksLayers() || (GetPDFDevice()->GetLayerHandle(name) >= 0 &&
                              std::ranges::count(openLayers, std::pair(name, false)) == 0));
}

bool CPdfRC::CanStroke(const T2DPolyCurve& curves) const {
    return !IsWiderThanBends(*CurrentPen(), curves.curves, GetCurrentTransform());
}

// A process plate is taken from colours that have been changed as inks.
bool CPdfRC::PaintsInInks() const {
    return (CurrentDrawMode() && CurrentDrawMode()->CanSeparate()) || CCompositeRC::PaintsInInks();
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
