// A print job through a CPrinterRC, on paper of the size of a MixedPage
#pragma once

#include "platform/print/Printer.h"
#include "src/print/PrinterRC.h"
#include "tests/support/Files.h"
#include "tests/support/MixedPage.h"

namespace test {

inline TCPrinter SmallPrinter() {
    TCPrinter small;
    small.printer = {.dpi = {288, 288}, .paper = {1600, 1200}, .margins = {8, 12, 4, 4}};
    return small;
}

// A host that is a function
template <class Drawing>
struct Drawn : MixedPage {
    Drawing drawing;
    explicit Drawn(Drawing drawing) : drawing(drawing) {}
    void Render(TovixGDI::CRenderContext* context) override { drawing(*context); }
};

// Application units address the whole sheet. Without a queue, the job goes to the file of Path().
struct PrintJob {
    explicit PrintJob(const TCPrinter& device = SmallPrinter(), const T2DLtGeneral& view = {},
                      const CString& title = u"A test")
        : dc(device.CreatePrinterDC()) {
        const TovixDC::Printer& printer = device.printer;
        context.Create(CRect(0, 0, dc->GetDeviceCaps(HORZRES), dc->GetDeviceCaps(VERTRES)));
        context.AttachDeviceDC(dc.get());
        context.SetViewTransform(view + T2DLtScale(printer.dpi.cx / 72000.) +
                                 T2DLtTranslate(-printer.margins.left, -printer.margins.top));
        context.SetRCFlag(TovixGDI::RC_Flags::PostScript, true);
        const DOCINFOW document{title, printer.queue.empty() ? folder.Name("job.ps") : CString()};
        started = dc->StartDocW(&document) > 0;
    }

    bool Print(TovixGDI::CRenderer& page) {
        context.StartPage();
        context.Render(&page);
        return context.EndPage() > 0;
    }

    std::string Path() const { return folder.Path("job.ps"); }
    std::string Text() const {
        const auto bytes = ReadFile(Path());
        return {bytes.begin(), bytes.end()};
    }

    const TempFolder           folder;
    const std::unique_ptr<CDC> dc;
    TovixGDI::CPrinterRC       context;
    bool                       started;
};

} // namespace test
