#include "platform/objects/RawData.h"

#include "platform/objects/Archive.h"

namespace Kernel {

RefRawData::RefRawData(size_t size) : bytes(size) {}
RefRawData::RefRawData(std::vector<BYTE>&& taken) : bytes(std::move(taken)) {}

RefRawData::RefRawData(const void* data, size_t size)
    : bytes(static_cast<const BYTE*>(data), static_cast<const BYTE*>(data) + size) {}

CPtr<RefRawData> RefRawData::Load(const CString& path) try {
    CFile            file(path, CFile::modeRead);
    CPtr<RefRawData> block = MakePtr<RefRawData>(file.GetLength());
    return file.Read(block->GetData(), block->GetSize()) == block->GetSize() ? block : nullptr;
} catch (const CFileException&) {
    return nullptr;
}

BYTE*       RefRawData::GetData() { return bytes.data(); }
const BYTE* RefRawData::GetData() const { return bytes.data(); }
size_t      RefRawData::GetSize() const { return bytes.size(); }
size_t      RefRawData::GetMaxSize() const { return bytes.capacity(); }
size_t      RefRawData::Measure() const { return bytes.capacity(); }
bool RefRawData::operator==(const RefRawData& other) const { return bytes == other.bytes; }

void RefRawData::Serialize(CArchive& archive) {
    if (archive.IsStoring()) {
        if (bytes.size() > UINT32_MAX)
            AfxThrowArchiveException(CArchiveException::genericException);
        archive << DWORD(bytes.size());
        archive.Write(bytes.data(), bytes.size());
    } else {
        std::vector<BYTE> read(archive.ReadCount(1));
        archive.ReadAll(read.data(), read.size());
        bytes = std::move(read);
    }
}

} // namespace Kernel
