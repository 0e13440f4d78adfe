#include "platform/objects/ReadRequest.h"

#include "platform/base/PerThread.h"
#include "platform/objects/FileHead.h"

#include <atomic>
#include <utility>

ReadRequest::ReadRequest(const CString& given) : subject(given), outer(std::exchange(innermost, this)) {
    static std::atomic<unsigned> count;
    if (!outer) {
        knownCause           = nullptr;
        PerThread<Helpers>() = {++count, 0, {}};
    }
}

ReadRequest::Helpers* ReadRequest::GetHelpers() { return innermost ? &PerThread<Helpers>() : nullptr; }

std::nullptr_t ReadRequest::Refuse(const CString& name, const std::string& cause) const {
    if (!outer)
        LogFailure(FindName(name), "A picture", "is not imported", knownCause ? knownCause : cause);
    return nullptr;
}

std::nullptr_t ReadRequest::RefuseFile(const CString& path, const std::string& cause) const {
    const std::string unreadable = WhyUnreadable(path);
    return Refuse(path, unreadable.empty() ? cause : unreadable);
}

void ReadRequest::TellLoss(const CString& name, const std::string& loss) {
    LogFailure(FindName(name), "A picture", "is not imported whole", loss);
}

std::string ReadRequest::GetSubject(const char* unnamed) {
    const CString name = FindName({});
    return name.empty() ? unnamed : ToUtf8(name);
}

CString ReadRequest::FindName(const CString& name) {
    const ReadRequest* request = name.empty() ? innermost : nullptr;
    while (request && request->subject.empty())
        request = request->outer;
    return request ? request->subject : name;
}
