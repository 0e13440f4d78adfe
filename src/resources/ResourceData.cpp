/*
 * Owns a block of bytes with its size and reads or writes it in archives. Set is where a block
 * comes in, by copy or by handover, and Detach gives it away.
 */
#include "src/resources/ResourceData.h"

#include "platform/common/Compress.h"
#include "platform/objects/Archive.h"

#include <algorithm>

namespace TovixGDI {

TOVIX_CLASS_IMPL(ResourceData, nullptr, 1)

ResourceData::ResourceData(int count)
    : buffer(count > 0 ? new char[count] : nullptr), size(std::max(count, 0)) {}

void ResourceData::Set(char* bytes, int count, bool copy) {
    count = bytes ? std::max(count, 0) : 0;
    if (copy) {
        // The copy is complete before the old buffer goes, so the bytes may lie within that
        // buffer.
        ResourceData made(count);
        std::copy_n(bytes, count, made.GetData());
        bytes = made.Detach();
    }
    // Resetting to the pointer already owned would delete it; in that case only the size changes.
    if (bytes != buffer.get())
        buffer.reset(bytes);
    size = count;
}

char* ResourceData::Detach() {
    size = 0;
    return buffer.release();
}

DWORD ResourceData::GetChecksum() const { return TCCRC32::DataCRC32(GetData(), size); }

bool ResourceData::operator==(const ResourceData& other) const {
    return size == other.size && std::equal(GetData(), GetData() + size, other.GetData());
}

void ResourceData::Serialize(CArchive& archive) {
    TCFF::SerializeSchema(archive, 0, 1);
    if (archive.IsStoring()) {
        archive << size;
    } else {
        // The stored count is brought into the range of int. The new block is not cleared, as the
        // bytes read below fill it.
        const int count = Clamp<int>(archive.ReadCount(1));
        Set(ResourceData(count).Detach(), count, false);
    }
    if (size)
        TCFF::SerializeBuffer(archive, GetData(), size);
}

} // namespace TovixGDI
