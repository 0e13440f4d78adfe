#include "platform/objects/ReadRequest.h"

#include "platform/base/Verify.h"
#include "platform/objects/FileHead.h"

std::nullptr_t ReadRequest::Refuse(const CString& name, const std::string& cause) const {
    if (!outer)
        TCTraceError(FormatA("%s is not imported: %s", NameOf(name), cancelled ? "it was cancelled" : cause));
    return nullptr;
}

std::nullptr_t ReadRequest::RefuseFile(const CString& path, const std::string& cause) const {
    const std::string unreadable = WhyUnreadable(path);
    return Refuse(path, unreadable.empty() ? cause : unreadable);
}

CString ReadRequest::FindName(const CString& name) {
    const ReadRequest* request = name.empty() ? innermost : nullptr;
    while (request && request->subject.empty())
        request = request->outer;
    return request ? request->subject : name;
}

std::string ReadRequest::NameOf(const CString& name) {
    const CString found = FindName(name);
    return found.empty() ? "A picture" : ToUtf8(found);
}
