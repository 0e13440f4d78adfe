#pragma once

#include "platform/print/Printer.h"
#include "src/rendertree/output/DcRenderTreeDevice.h"

namespace TovixGDI {

// Prints render trees. Application units address the whole sheet, from its corner. Between StartPage and
// EndPage a DeviceRenderTreeVisitor draws the page; one that it abandons ends the job.
class PrinterRenderTreeDevice : public DcRenderTreeDevice {
public:
    PrinterRenderTreeDevice(const TCPrinter*, const RenderTreeDeviceSettings*); // the settings are borrowed

    bool IsOpen() const { return context != nullptr; }
    bool CanStretchDibs() const;

    // From now on a page with a plate for its draw mode starts with this procedure set, unless the path is
    // empty, and stands between the plate's header and footer.
    void SetIsPostscript(const CString& procedureSet);
    bool IsPostscript() const { return postScript; }

    // False: the job has failed, and nothing of it is sent.
    void SetAbortProc(std::function<bool()> goesOn);
    bool StartDocW(const DOCINFOW*);
    bool StartPage(); // throws when the procedure set cannot be read
    bool EndPage();
    bool EndDoc();
    void AbortDoc();

    void OnPageAbandoned() override { AbortDoc(); }

    CRect GetShownArea() override { return GetBleedBox(); }

private:
    const class CDrawModeSep* GetPlate() const;

    std::unique_ptr<CDC> context;
    bool                 postScript = false;
    CString              procedureSet;
};

} // namespace TovixGDI
