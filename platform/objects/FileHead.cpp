#include "platform/objects/FileHead.h"

#include "platform/objects/File.h"

std::vector<BYTE> ReadFileHead(const CString& path, size_t most) try {
    CFile             file;
    std::vector<BYTE> head(most);
    head.resize(file.Open(path, CFile::modeRead) ? file.Read(head.data(), most) : 0);
    return head;
} catch (const CFileException&) {
    return {};
}
