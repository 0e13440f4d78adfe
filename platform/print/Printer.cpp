#include "platform/print/Printer.h"

#include "platform/print/PostScriptSink.h"

#include <algorithm>

TovixDC::Caps TovixDC::Printer::GetCaps() const {
    Caps caps;
    caps.dpi         = dpi;
    caps.paper       = paper;
    caps.offset      = margins.TopLeft();
    caps.pixels      = CSize(Clamp<int>(int64_t(paper.cx) - margins.left - margins.right),
                             Clamp<int>(int64_t(paper.cy) - margins.top - margins.bottom));
    caps.millimetres = CSize(RoundHalfUp(caps.pixels.cx * 25.4 / std::max(dpi.cx, 1)),
                             RoundHalfUp(caps.pixels.cy * 25.4 / std::max(dpi.cy, 1)));
    caps.printer     = true;
    return caps;
}

std::unique_ptr<CDC> TCPrinter::CreatePrinterDC(bool) const {
    const TovixDC::Caps caps = printer.GetCaps();
    if (std::min({caps.dpi.cx, caps.dpi.cy, caps.pixels.cx, caps.pixels.cy}) < 1)
        return nullptr;
    return std::make_unique<CDC>(std::make_unique<TovixDC::PostScriptSink>(printer), caps);
}
