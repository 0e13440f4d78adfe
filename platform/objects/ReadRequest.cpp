#include "platform/objects/ReadRequest.h"

#include "platform/base/Verify.h"
#include "platform/objects/File.h"
#include "platform/objects/FileName.h"

std::nullptr_t ReadRequest::Refuse(const CString& name, const std::string& cause) const {
    if (depth == 1)
        TCTraceError(FormatA("%s is not imported: %s", name.empty() ? "A picture" : ToUtf8(name),
                             cancelled ? "it was cancelled" : cause));
    return nullptr;
}

std::nullptr_t ReadRequest::RefuseFile(const CString& path, const std::string& cause) const {
    const std::string unopened = WhyUnopened(path);
    return Refuse(path, unopened.empty() ? cause : unopened);
}

std::string ReadRequest::WhyUnopened(const CString& path) {
    const TCFileName name(path);
    if (!name.Exists())
        return "there is no such file";
    if (!name.IsRegularFile())
        return "it is no regular file";
    CFile file;
    return file.Open(path, CFile::modeRead) ? "" : "it cannot be opened";
}
