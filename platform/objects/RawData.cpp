#include "platform/objects/RawData.h"

#include "platform/base/LargePages.h"
#include "platform/objects/Archive.h"

#include <algorithm>
#include <fcntl.h>
#include <sys/mman.h>
#include <unistd.h>

namespace Kernel {

namespace {

int CreateUnnamed(const CString& folder) {
    std::string path = TCSafeAnsiFilenameRead(folder);
    int         file = open(path.c_str(), O_TMPFILE | O_RDWR | O_CLOEXEC, 0600);
    if (file < 0 && errno == EOPNOTSUPP) { // not every file system has them
        path += "/.tovix-XXXXXX";
        if ((file = mkostemp(path.data(), O_CLOEXEC)) >= 0)
            unlink(path.c_str());
    }
    return file;
}

// Written, not copied into the mapping: there a full disk would be a signal. No descriptor stays open.
std::span<BYTE> MapCopy(std::span<const BYTE> bytes, const CString& folder) {
    const int file = bytes.empty() ? -1 : CreateUnnamed(folder);
    if (file < 0)
        return {};
    size_t done = 0;
    while (done < bytes.size()) {
        const ssize_t count = write(file, bytes.data() + done, bytes.size() - done);
        if (count <= 0 && errno != EINTR)
            break;
        done += std::max<ssize_t>(count, 0);
    }
    void* const address =
        done == bytes.size() ? mmap(nullptr, done, PROT_READ | PROT_WRITE, MAP_SHARED, file, 0) : MAP_FAILED;
    close(file);
    return address == MAP_FAILED ? std::span<BYTE>() : std::span(static_cast<BYTE*>(address), done);
}

} // namespace

RefRawData::RefRawData(size_t size) {
    ReserveToFill(bytes, size);
    bytes.resize(size);
}
RefRawData::RefRawData(std::vector<BYTE>&& taken) : bytes(std::move(taken)) {}

RefRawData::RefRawData(const void* data, size_t size)
    : bytes(static_cast<const BYTE*>(data), static_cast<const BYTE*>(data) + size) {}

RefRawData::RefRawData(const RefRawData& other) : RefRawData(other.GetData(), other.GetSize()) {}
RefRawData::~RefRawData() { Replace({}); }

RefRawData& RefRawData::operator=(const RefRawData& other) {
    Replace({other.GetData(), other.GetData() + other.GetSize()});
    return *this;
}

void RefRawData::Replace(std::vector<BYTE>&& inMemory, std::span<BYTE> mapping) {
    if (IsFlushed())
        munmap(mapped.data(), mapped.size());
    bytes  = std::move(inMemory);
    mapped = mapping;
}

CPtr<RefRawData> RefRawData::Load(const CString& path) try {
    CFile            file(path, CFile::modeRead);
    CPtr<RefRawData> block = MakePtr<RefRawData>(file.GetLength());
    return file.Read(block->GetData(), block->GetSize()) == block->GetSize() ? block : nullptr;
} catch (const CFileException&) {
    return nullptr;
}

std::span<const BYTE> RefRawData::GetBytes() const { return IsFlushed() ? mapped : std::span(bytes); }

BYTE*       RefRawData::GetData() { return IsFlushed() ? mapped.data() : bytes.data(); }
const BYTE* RefRawData::GetData() const { return GetBytes().data(); }
size_t      RefRawData::GetSize() const { return GetBytes().size(); }
size_t      RefRawData::GetMaxSize() const { return bytes.capacity() + mapped.size(); }
size_t      RefRawData::Measure() const { return bytes.capacity(); }

bool RefRawData::operator==(const RefRawData& other) const {
    return this == &other ||
           (GetSize() == other.GetSize() && std::equal(GetData(), GetData() + GetSize(), other.GetData()));
}

// A process has only some 65,000 mappings.
bool RefRawData::CanDispose(bool) const { return bytes.size() >= 64 << 10; }

bool RefRawData::FlushToDisk(const CString& folder) {
    if (const std::span<BYTE> mapping = MapCopy(bytes, folder); !mapping.empty())
        Replace({}, mapping);
    return IsFlushed();
}

CPtr<RefRawData> RefRawData::CopyToDisk(const CString& folder) const {
    CPtr<RefRawData> copy = MakePtr<RefRawData>(0);
    copy->mapped          = MapCopy(GetBytes(), folder);
    return copy->IsFlushed() ? copy : nullptr;
}

void RefRawData::ReleasePages() const {
    if (IsFlushed())
        madvise(mapped.data(), mapped.size(), MADV_DONTNEED); // what was changed is in the file
}

void RefRawData::Serialize(CArchive& archive) {
    if (archive.IsStoring()) {
        if (GetSize() > UINT32_MAX)
            AfxThrowArchiveException(CArchiveException::genericException);
        archive << DWORD(GetSize());
        archive.Write(GetData(), GetSize());
    } else {
        std::vector<BYTE> read(archive.ReadCount(1));
        archive.ReadAll(read.data(), read.size());
        Replace(std::move(read));
    }
}

} // namespace Kernel
