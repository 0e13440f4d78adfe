#pragma once

#include "platform/base/Text.h"

#include <cstddef>
#include <string>

// Hosts get null for every cause, so the log tells which it was. What fails on behalf of another request,
// like the load of an import, is told by that one alone: each names its own. A probe is a request that does
// not refuse.
class ReadRequest {
public:
    // A subject is what a picture without a name is called.
    explicit ReadRequest(const CString& subject = {});
    ReadRequest(const ReadRequest&) = delete;
    ~ReadRequest() { innermost = outer; }

    std::nullptr_t Refuse(const CString& name, const std::string& cause) const; // the name may be empty

    // Of a file whose content nobody knew: why that could not be read, or else the cause
    std::nullptr_t RefuseFile(const CString& path, const std::string& cause) const;

    static void TellLoss(const CString& name, const std::string& loss); // of what is imported all the same

    // For other words about it: the name of what is being read, or what it is called without one
    static std::string GetSubject(const char* unnamed);

    // The cause that is told in place of all others: who reads the content knows best.
    static void Explain(const char* cause) { knownCause = cause; }

    static void Cancel() { Explain(cancelled); } // the user did, while a filter asked him
    static bool IsCancelled() { return knownCause == cancelled; }

    // The outside programs that worked for the outermost request
    struct Helpers {
        unsigned    request = 0; // its number
        double      seconds = 0; // that they all took
        std::string failure;     // to run, of the last that did: "gs is not installed"
    };
    static Helpers* GetHelpers(); // null: there is no request

protected:
    static CString FindName(const CString&); // empty: there is none

private:
    const CString            subject;
    const ReadRequest* const outer;

    static inline thread_local const ReadRequest* innermost  = nullptr;
    static inline thread_local const char*        knownCause = nullptr;

    static constexpr char cancelled[] = "it was cancelled";
};
