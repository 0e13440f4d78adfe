#include "src/print/PrinterRenderTreeDevice.h"

#include "platform/base/Verify.h"
#include "src/print/DrawModeSep.h"
#include "src/print/PassThrough.h"

#include <algorithm>

namespace TovixGDI {

PrinterRenderTreeDevice::PrinterRenderTreeDevice(const TCPrinter*                printer,
                                                 const RenderTreeDeviceSettings* given) {
    std::unique_ptr<CDC> dc = printer ? printer->CreatePrinterDC(true) : nullptr;
    if (!dc)
        return;
    const auto  ask = [&](int x, int y) { return CSize(dc->GetDeviceCaps(x), dc->GetDeviceCaps(y)); };
    const CSize dpi = ask(LOGPIXELSX, LOGPIXELSY), paper = ask(PHYSICALWIDTH, PHYSICALHEIGHT);
    if (std::min({dpi.cx, dpi.cy, paper.cx, paper.cy}) < 1)
        return;

    const double upi = TCUnit::GetAppUpi();
    const CRect  sheet(0, 0, RoundHalfEven(upi * paper.cx / dpi.cx), RoundHalfEven(upi * paper.cy / dpi.cy));
    dc->m_bPrinting = true;
    Init(dc.get(), false, given, sheet, CRect(CPoint() - ask(PHYSICALOFFSETX, PHYSICALOFFSETY), paper));
    context = std::move(dc);
}

bool PrinterRenderTreeDevice::CanStretchDibs() const {
    return context && context->GetDeviceCaps(RASTERCAPS) & RC_STRETCHDIB;
}

void PrinterRenderTreeDevice::SetIsPostscript(const CString& path) {
    postScript   = true;
    procedureSet = path;
}

void PrinterRenderTreeDevice::SetAbortProc(std::function<bool()> goesOn) {
    if (context)
        context->SetAbortProc(std::move(goesOn));
}

const CDrawModeSep* PrinterRenderTreeDevice::GetPlate() const {
    return postScript && context ? dynamic_cast<const CDrawModeSep*>(GetDrawMode()) : nullptr;
}

bool PrinterRenderTreeDevice::StartDocW(const DOCINFOW* document) {
    return context && context->StartDocW(document) > 0;
}

bool PrinterRenderTreeDevice::StartPage() {
    if (const CDrawModeSep* const plate = GetPlate()) {
        if (!procedureSet.empty())
            PassFileThrough(*context, PASSTHROUGH, procedureSet);
        context->PassThrough(PASSTHROUGH, "\n" + plate->PsPageHeader());
    }
    ApplyDocRgbSpace();
    if (GetDrawMode() && GetDrawMode()->CanSeparate() && !GetColourManager())
        TCTraceError(plainInksText, false);
    return context && context->StartPage() >= 0;
}

bool PrinterRenderTreeDevice::EndPage() {
    if (const CDrawModeSep* const plate = GetPlate())
        context->PassThrough(PASSTHROUGH, plate->PsPageFooter());
    return context && context->EndPage() >= 0;
}

bool PrinterRenderTreeDevice::EndDoc() { return context && context->EndDoc() >= 0; }

void PrinterRenderTreeDevice::AbortDoc() {
    if (context)
        context->AbortDoc();
}

} // namespace TovixGDI
