// Printers. Every job is PostScript, which CUPS converts for those that speak something else.
#pragma once

#include "platform/gdi/DeviceContext.h"
#include "platform/gdi/Job.h"

#include <optional>

namespace TovixDC {

struct Printer {
    std::string queue, media; // as CUPS names them; no queue: the default one

    CSize dpi{600, 600};
    CSize paper{4960, 7016};           // device pixels
    CRect margins{100, 100, 100, 100}; // device pixels, from each side

    bool postScript = true; // false: raw PostScript is refused

    // With the queue's own paper and resolution; empty: the default queue. Nothing: there is none.
    static std::optional<Printer> Find(const std::string& queue);

    Caps GetCaps() const;
};

} // namespace TovixDC

class TCPrinter {
public:
    virtual ~TCPrinter() = default;

    // Its origin is the corner of the printable area. Null: the printer has no resolution, or no such area.
    virtual std::unique_ptr<CDC> CreatePrinterDC(bool = true) const;

    TovixDC::Printer printer;
};
