#pragma once

#include "platform/base/Text.h"

#include <cstddef>
#include <string>

// Hosts get null for every cause, so the log tells which it was. What fails on behalf of another request,
// like the load of an import, is told by that one alone: each names its own. A probe is a request that does
// not refuse.
class ReadRequest {
public:
    ReadRequest() {
        if (depth++ == 0)
            cancelled = false;
    }
    ReadRequest(const ReadRequest&) = delete;
    ~ReadRequest() { --depth; }

    std::nullptr_t Refuse(const CString& name, const std::string& cause) const; // the name may be empty

    // Of a file whose content nobody knew: why that could not be read, or else the cause
    std::nullptr_t RefuseFile(const CString& path, const std::string& cause) const;

    static void Cancel() { cancelled = true; } // the user did, while a filter asked him

protected:
    static std::string WhyUnopened(const CString& path); // empty: it is there to be read

private:
    static inline thread_local int  depth     = 0;
    static inline thread_local bool cancelled = false;
};
