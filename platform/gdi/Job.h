// Print jobs, as device contexts see them
#pragma once

#include "platform/gdi/Sink.h"

struct DOCINFOW {
    struct Text : CString { // also from a null pointer
        Text() = default;
        Text(CString text) : CString(std::move(text)) {}
        Text(const char16_t* text) : CString(text ? text : u"") {}
    };

    Text lpszDocName;
    Text lpszOutput; // with one: that file instead of the queue
};

// Escapes. The last two carry a count of 16 bits, and then so many bytes.
constexpr int QUERYESCSUPPORT = 8, PASSTHROUGH = 19, POSTSCRIPT_PASSTHROUGH = 4115;

constexpr int RC_BITMAP64 = 8, RC_STRETCHDIB = 0x2000; // of RASTERCAPS

namespace TovixDC {

// A sink with documents and pages. Nothing of a job leaves it before EndDoc, and nothing at all after a
// failure.
struct JobSink : Sink {
    virtual bool StartDoc(const DOCINFOW&) = 0;
    virtual bool StartPage()               = 0;
    virtual bool EndPage()                 = 0;
    virtual bool EndDoc()                  = 0;
    virtual void AbortDoc()                = 0;

    virtual bool TakesRaw() const           = 0;
    virtual bool Raw(std::span<const BYTE>) = 0; // PostScript
};

} // namespace TovixDC
