#include "platform/objects/FileHead.h"

#include "platform/base/Text.h"
#include "platform/base/Verify.h"
#include "platform/objects/File.h"
#include "platform/objects/FileName.h"

std::vector<BYTE> ReadFileHead(const CString& path, size_t most) try {
    CFile             file;
    std::vector<BYTE> head(most);
    head.resize(file.Open(path, CFile::modeRead) ? file.Read(head.data(), most) : 0);
    return head;
} catch (const CFileException&) {
    return {};
}

std::string WhyUnreadable(const CString& path) try {
    const TCFileName name(path);
    if (!name.Exists())
        return "there is no such file";
    if (!name.IsRegularFile())
        return "it is no regular file";
    CFile file;
    BYTE  first;
    return !file.Open(path, CFile::modeRead) ? "it cannot be opened"
           : file.Read(&first, 1)            ? ""
                                             : "it is empty";
} catch (const CFileException&) {
    return "it cannot be read";
}

void LogFailure(const CString& name, const char* unnamed, const char* failure, const std::string& cause) {
    TCTraceError(FormatA("%s %s: %s", name.empty() ? unnamed : ToUtf8(name), failure, cause));
}
