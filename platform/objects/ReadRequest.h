#pragma once

#include "platform/base/Text.h"

#include <cstddef>
#include <string>
#include <utility>

// Hosts get null for every cause, so the log tells which it was. What fails on behalf of another request,
// like the load of an import, is told by that one alone: each names its own. A probe is a request that does
// not refuse.
class ReadRequest {
public:
    // A subject is what a picture without a name is called.
    explicit ReadRequest(const CString& subject = {})
        : subject(subject), outer(std::exchange(innermost, this)) {
        if (!outer)
            cancelled = false;
    }
    ReadRequest(const ReadRequest&) = delete;
    ~ReadRequest() { innermost = outer; }

    std::nullptr_t Refuse(const CString& name, const std::string& cause) const; // the name may be empty

    // Of a file whose content nobody knew: why that could not be read, or else the cause
    std::nullptr_t RefuseFile(const CString& path, const std::string& cause) const;

    static void Cancel() { cancelled = true; } // the user did, while a filter asked him

protected:
    static std::string NameOf(const CString&);
    static CString     FindName(const CString&); // empty: there is none

private:
    const CString            subject;
    const ReadRequest* const outer;

    static inline thread_local const ReadRequest* innermost = nullptr;
    static inline thread_local bool               cancelled = false;
};
